#ifndef UI_STAMP_KWADDSEALDIALOG_H
#define UI_STAMP_KWADDSEALDIALOG_H

#include "ui/stamp/StampList.h"
#include "ui/widgets/KWDialog.h"

class QLabel;
class QLineEdit;

// Makes an entry for the list of pre-seals: from a picture file, or from a seal of the installed providers.
class KW_EXPORT KWAddSealDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWAddSealDialog(QWidget *parent);

    StampRecord record() const; // name, id, widthMM, heightMM
    QPixmap picture() const { return m_picture; }
    void accept() override;

private:
    void onBtnAddSeal();
    void onBtnExportSeal();
    void setPicture(const QPixmap &picture, bool fromProvider);

    QPixmap m_picture;
    QLabel *m_preview;
    QLineEdit *m_name, *m_id, *m_width, *m_height;
};

#endif
