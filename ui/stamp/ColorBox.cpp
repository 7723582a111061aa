#include "ui/stamp/ColorBox.h"

#include <QColorDialog>
#include <QPointer>

ColorBox::ColorBox(const Colors &first, const QColor &chosen)
    : m_color(chosen)
{
    const Colors all = first
        + Colors{ { QStringLiteral("黑色"), Qt::black }, { QStringLiteral("红色"), Qt::red },
              { QStringLiteral("绿色"), Qt::green }, { QStringLiteral("蓝色"), Qt::blue },
              { QStringLiteral("自定义"), QColor() } };
    for (const auto &color : all) {
        addItem(color.first, color.second);
        if (color.second == chosen)
            setCurrentIndex(count() - 1);
    }
    // Also when the same entry is chosen again.
    connect(this, QOverload<int>::of(&QComboBox::activated), this, &ColorBox::choose);
}

void ColorBox::choose()
{
    const QPointer<ColorBox> alive(this);
    QColor color = currentData().value<QColor>();
    if (!color.isValid())
        color = QColorDialog::getColor(m_color, this, QStringLiteral("颜色"));
    if (!alive || !color.isValid())
        return;
    m_color = color;
    emit colorChosen();
}
