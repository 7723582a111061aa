// What the document says about itself: title, author, dates.
#ifndef UI_PANEL_DOCSUMMARYPAGE_H
#define UI_PANEL_DOCSUMMARYPAGE_H

#include "ui/panel/DocPropPage.h"

class QLabel;

class DocSummaryPage : public DocPropPage {
    Q_OBJECT
public:
    explicit DocSummaryPage(IKWFixedChildFrame *frame);

protected:
    void load() override;

private:
    QString textOf(const QString &key) const;

    QMap<QString, QLabel *> m_labels; // by property
    QMap<QString, QLineEdit *> m_edits;
};

#endif
