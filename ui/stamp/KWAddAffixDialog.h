#ifndef UI_STAMP_KWADDAFFIXDIALOG_H
#define UI_STAMP_KWADDAFFIXDIALOG_H

#include "ui/stamp/AffixEntry.h"
#include "ui/widgets/KWDialog.h"

class AffixPage;
class KWTinyTabWidget;

// Makes a name stamp: of texts, of a picture file or of what is drawn by hand.
class KW_EXPORT KWAddAffixDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWAddAffixDialog(QWidget *parent);

    AffixEntry currentAffix() const;
    void accept() override;

private:
    KWTinyTabWidget *m_tabs;
    QList<AffixPage *> m_pages;
};

#endif
