#ifndef UI_STAMP_KWAFFIXDIALOG_H
#define UI_STAMP_KWAFFIXDIALOG_H

#include "ui/signing/KWDocViewSignature.h"
#include "ui/stamp/AffixEntry.h"
#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class QCheckBox;
class StampShelf;
class StampSize;

// The user's name stamps: chooses one to be placed, makes and deletes them.
class KW_EXPORT KWAffixDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWAffixDialog(IKWMainWindow *window);

    AffixPlacement affixData() const; // with the date and time of now
    void accept() override;

public slots:
    void onAddAffix();
    void onDeleteAffix();

private:
    void updateAffixTree(int current);
    void onChosen(int index);

    const StampList m_list;
    QList<StampRecord> m_records;
    AffixEntry m_current;
    StampShelf *m_shelf;
    StampSize *m_size;
    QCheckBox *m_sign;
};

#endif
