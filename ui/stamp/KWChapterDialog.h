/*
 * Declares a date stamp as plain data, the function that draws it, and the dialog that fills one
 * in from its fields.
 */
#ifndef UI_STAMP_KWCHAPTERDIALOG_H
#define UI_STAMP_KWCHAPTERDIALOG_H

#include <QDate>

#include "ui/widgets/KWDialog.h"

class ColorBox;
class IKWMainWindow;
class QCheckBox;
class QDateEdit;
class QLineEdit;
class StampShelf;

struct DateStamp { // a ruled box with a text, a number and a day
    // 0 and 2 run the content down the left side, 0 in larger type; 1 runs it along the top.
    int model = 0; // 0, 1, 2
    // The number is a text, so zeros in front are kept.
    QString content, number;
    QDate date;
    QColor color;
};
KW_EXPORT QPixmap drawDateStamp(const DateStamp &stamp);

class KW_EXPORT KWChapterDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWChapterDialog(IKWMainWindow *window);

    QPixmap stampPixmap(bool *sign) const;
    void accept() override;

private:
    void onUpdateImage();

    StampShelf *m_models;
    QLineEdit *m_content, *m_number;
    QDateEdit *m_date;
    ColorBox *m_color;
    QCheckBox *m_sign;
    QPixmap m_picture;
};

#endif
