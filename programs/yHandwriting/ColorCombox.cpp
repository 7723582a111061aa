/*
 * Builds a tool button whose menu offers a board of 48 colours and a dialog for others. Both ways
 * end in choose(), which stores the colour, repaints the icon and emits sigColorChanged().
 * SetColor() alone emits nothing, so a caller can set the button without getting its own change
 * back.
 */
#include "programs/yHandwriting/ColorCombox.h"

#include <QColorDialog>
#include <QGridLayout>
#include <QMenu>
#include <QWidgetAction>

#include "ui/widgets/KWTools.h"

static QIcon swatch(const QColor &color)
{
    QPixmap picture(dpiScaled(16), dpiScaled(16));
    picture.fill(color);
    return QIcon(picture);
}

// Six rows of eight: green grows by twos, blue with the row, red with every second column.
static QColor boardColor(int row, int column)
{
    if (row == 0 && column == 1)
        return Qt::red; // black and red come first
    // Takes the dark red that red displaced from the first row; the formula would give pure red
    // here, a second time.
    if (row == 3 && column == 1)
        return QColor(170, 0, 0);
    const int reds[] = { 0, 170, 85, 255 };
    // Row 4, column 5 gives red reds[3] = 255, green 2 * 85 = 170 and blue 255 / 2 = 127.
    return QColor(reds[row / 3 * 2 + column % 2], column / 2 * 85, row % 3 * 255 / 2);
}

ColorCombox::ColorCombox(QWidget *parent)
    : QToolButton(parent)
{
    auto *menu = new QMenu(this);
    auto *board = new QWidget;
    auto *grid = new QGridLayout(board);
    grid->setSpacing(dpiScaled(2));
    for (int i = 0; i < 48; ++i) {
        auto *button = new QToolButton;
        const QColor color = boardColor(i / 8, i % 8);
        button->setIcon(swatch(color));
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this, [=] {
            // A click on a widget inside the menu does not close it by itself.
            menu->close();
            choose(color);
        });
        grid->addWidget(button, i / 8, i % 8);
    }
    auto *colours = new QWidgetAction(menu);
    colours->setDefaultWidget(board);
    menu->addAction(colours);
    menu->addAction(QStringLiteral("其他颜色"), this, [this] {
        const QColor color = QColorDialog::getColor(m_color, this);
        // The colour is invalid when the user cancels the dialog.
        if (color.isValid())
            choose(color);
    });
    setMenu(menu);
    setPopupMode(InstantPopup);
    setToolTip(QStringLiteral("颜色"));
}

void ColorCombox::SetColor(const QColor &color)
{
    m_color = color;
    setIcon(swatch(color));
}

void ColorCombox::choose(const QColor &color)
{
    SetColor(color);
    emit sigColorChanged(color);
}
