#ifndef UI_STAMP_KWPRESEALDIALOG_H
#define UI_STAMP_KWPRESEALDIALOG_H

#include "document/AnnotRecords.h"
#include "ui/stamp/StampList.h"
#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class QLabel;
class StampShelf;

// The pictures of seals that are put on a page before anybody signs there: chooses one, adds and deletes
// them.
class KW_EXPORT KWPreSealDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWPreSealDialog(IKWMainWindow *window);

    PreSealPlacement selectedSeal() const;
    void accept() override;

public slots:
    void onAddSeal();
    void onDeleteSeal();

private:
    void leaveOutLost(QList<StampRecord> *records) const;
    void updateSealTree(int current);
    void onChosen(int index);

    const StampList m_list;
    QList<StampRecord> m_records;
    StampShelf *m_shelf;
    QLabel *m_facts;
};

#endif
