/*
 * Draws a button from a few flags that the mouse handlers and setters change, each change asking
 * for a repaint. Mouse and keyboard both end in click(), which flips the checked state and then
 * emits the signal. That flip happens on every click, so an owner who wants a plain push button
 * has to set the state back or ignore it.
 */
#include "ui/widgets/KWButton.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QStyle>

#include "ui/widgets/KWTools.h"

KWButton::KWButton(const QString &text, QWidget *parent)
    : QWidget(parent)
    , m_text(text)
{
    setCursor(Qt::PointingHandCursor);
    // Reached by Tab only: a click leaves the focus in the field where the user was typing.
    setFocusPolicy(Qt::TabFocus);
    setFont(themeFont(14));
    setButtonSize(60, 30);
}

void KWButton::setText(const QString &text)
{
    m_text = text;
    update();
}

void KWButton::setButtonSize(int width, int height)
{
    m_size = QSize(dpiScaled(width), dpiScaled(height));
    resize(m_size);
    // As the minimum too, so that a layout can't squeeze the button below its size.
    setMinimumSize(m_size);
    updateGeometry();
}

void KWButton::setBackgroundColor(const QColor &color)
{
    m_background = color;
    update();
}

void KWButton::setStateIcon(const QString &svg, int width, int height, int state)
{
    // The state is an index into the four pictures; others are dropped.
    if (state < 0 || state > 3)
        return;
    m_icons[state] = svgPixmap(themeFile(svg), dpiScaled(width), dpiScaled(height));
    update();
}

void KWButton::setHighlightEnabled(bool enabled)
{
    m_highlight = enabled;
    update();
}

void KWButton::setChecked(bool checked)
{
    m_checked = checked;
    update();
}

void KWButton::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const int radius = dpiScaled(3);
    const bool active = isEnabled() && (m_hovered || m_pressed || m_checked);
    painter.setPen(hasFocus() ? QPen(QColor(0x3B, 0x86, 0xF5)) : QPen(Qt::NoPen));
    painter.setBrush(m_highlight && active ? QColor(0xEE, 0xEE, 0xEE) : m_background);
    painter.drawRoundedRect(QRectF(rect()).adjusted(.5, .5, -.5, -.5), radius, radius);

    // Pressed wins over checked, and checked over hovered: a checked button under the pointer
    // shows picture 3, and picture 2 while it is held down.
    const int state = m_pressed ? 2 : m_checked ? 3 : m_hovered ? 1 : 0;
    const QPixmap &icon = m_icons[state].isNull() ? m_icons[0] : m_icons[state];
    if (!icon.isNull()) {
        // The pixmap counts device pixels: 48 of them at a ratio of 2 take 24 on the widget, and
        // centring needs the latter.
        const QSize size = icon.size() / icon.devicePixelRatio();
        painter.setOpacity(isEnabled() ? 1 : 0.4);
        painter.drawPixmap(
            QStyle::alignedRect(layoutDirection(), Qt::AlignCenter, size, rect()).topLeft(), icon);
        painter.setOpacity(1);
    }
    // White text needs a ground that is both fairly opaque and not light. The default white has
    // lightness 255 and gets dark text; a transparent colour does too, whatever its lightness.
    const bool dark = m_background.alpha() > 128 && m_background.lightness() < 190;
    painter.setPen(!isEnabled() ? QColor(0xA0, 0xA0, 0xA0)
            : dark              ? QColor(Qt::white)
                                : QColor(0x33, 0x33, 0x33));
    painter.drawText(rect(), Qt::AlignCenter, m_text);
}

void KWButton::mousePressEvent(QMouseEvent *event)
{
    m_pressed = event->button() == Qt::LeftButton;
    update();
}

void KWButton::mouseReleaseEvent(QMouseEvent *event)
{
    // Letting go outside the button takes the press back, as users expect.
    const bool hit = m_pressed && event->button() == Qt::LeftButton && rect().contains(event->pos());
    m_pressed = false;
    update();
    if (hit)
        click();
}

void KWButton::enterEvent(QEvent *)
{
    m_hovered = true;
    update();
}

void KWButton::leaveEvent(QEvent *)
{
    m_hovered = false;
    update();
}

void KWButton::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        click();
    else
        QWidget::keyPressEvent(event);
}

void KWButton::click()
{
    // Receivers already see the new state in isChecked(). Nothing follows the signal, so they may
    // delete the button.
    setChecked(!m_checked);
    emit clicked(this);
}
