// Names and values that the document carries for others: as a free list, and as the fields of an official
// document. Both show the same entries.
#ifndef UI_PANEL_DOCMETADATAPAGE_H
#define UI_PANEL_DOCMETADATAPAGE_H

#include "ui/panel/DocPropPage.h"

class KWPushButton;
class QComboBox;
class QTableWidget;

class DocMetaDataPage : public DocPropPage {
    Q_OBJECT
public:
    explicit DocMetaDataPage(IKWFixedChildFrame *frame);

    KWPushButton *addButton() const { return m_add; } // what Return does here

protected:
    void load() override;

private slots:
    void slotAddDocMetaData();
    void slotRemoveDocMetaData();

private:
    QComboBox *m_name, *m_type;
    QLineEdit *m_value;
    KWPushButton *m_add;
    QTableWidget *m_table;
};

class DocOfficialPage : public DocPropPage {
    Q_OBJECT
public:
    explicit DocOfficialPage(IKWFixedChildFrame *frame);

protected:
    void load() override;

private:
    QVector<QLineEdit *> m_edits;
};

#endif
