#ifndef UI_STAMP_KWSTAMPDIALOG_H
#define UI_STAMP_KWSTAMPDIALOG_H

#include "ui/signing/KWDocViewSignature.h"
#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class QCheckBox;
class StampShelf;
class StampSize;

// Rubber stamps: the pictures of a folder. One is chosen from there, or any picture file for this once.
class KW_EXPORT KWStampDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWStampDialog(IKWMainWindow *window);

    AffixPlacement stampData() const;
    void accept() override;

public slots:
    void onAddStamp();
    void onDeleteStamp();
    void onDirectAddStamp();

private:
    void updateStampTree(const QString &current = QString()); // file name
    void onChosen(int index);
    void acceptPicture(const QPixmap &picture);

    const QString m_folder;
    QStringList m_files;
    QPixmap m_picture;
    StampShelf *m_shelf;
    StampSize *m_size;
    QCheckBox *m_sign;
};

#endif
