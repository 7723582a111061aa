// A colour from a list, or one of the user's own.
#ifndef UI_STAMP_COLORBOX_H
#define UI_STAMP_COLORBOX_H

#include <QComboBox>

#include "base/KWExport.h"

class KW_EXPORT ColorBox : public QComboBox {
    Q_OBJECT
public:
    using Colors = QVector<QPair<QString, QColor>>;

    // first: what stands above black, red, green and blue.
    ColorBox(const Colors &first, const QColor &chosen);

    QColor color() const { return m_color; }

signals:
    void colorChosen();

private:
    void choose();

    QColor m_color;
};

#endif
