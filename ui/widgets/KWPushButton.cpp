#include "ui/widgets/KWPushButton.h"

#include <QVariant>

#include "ui/widgets/KWTools.h"

namespace {

QString rgba(const QColor &color)
{
    return QStringLiteral("background-color: rgba(%1, %2, %3, %4);")
        .arg(color.red())
        .arg(color.green())
        .arg(color.blue())
        .arg(color.alpha());
}

} // namespace

KWPushButton::KWPushButton(QWidget *parent)
    : QPushButton(parent)
{
    setProperty("theme", QStringLiteral("primary"));
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::TabFocus); // no frame round it after a click
    addRule(QString(), QStringLiteral("border: 0px solid #D9D9D9; min-width: 0; min-height: 0; padding: 0;"));
    addRule(QStringLiteral(":focus"), QStringLiteral("border: 1px solid #3B86F5;"));
}

void KWPushButton::setThemeSize(int width, int height)
{
    const QString rule = QStringLiteral(
        "min-width: %1px; max-width: %1px; min-height: %2px; max-height: %2px;");
    addRule(QString(), rule.arg(dpiScaled(width)).arg(dpiScaled(height)));
}

void KWPushButton::setThemePadding(int left, int top, int right, int bottom)
{
    const QString rule = QStringLiteral("padding: %1px %2px %3px %4px;");
    addRule(QString(),
        rule.arg(dpiScaled(top)).arg(dpiScaled(right)).arg(dpiScaled(bottom)).arg(dpiScaled(left)));
}

void KWPushButton::setThemeBackground(const QColor &color) { addRule(QString(), rgba(color)); }

void KWPushButton::setThemeHoverBackground(const QColor &color)
{
    addRule(QStringLiteral(":hover"), rgba(color));
}

void KWPushButton::setThemeDisabledBackground(const QColor &color)
{
    addRule(QStringLiteral(":disabled"), rgba(color));
}

void KWPushButton::setThemeBorderWidth(int width)
{
    addRule(QString(), QStringLiteral("border-width: %1px;").arg(dpiScaled(width)));
}

void KWPushButton::setThemeBorderRadius(int radius)
{
    addRule(QString(), QStringLiteral("border-radius: %1px;").arg(dpiScaled(radius)));
}

void KWPushButton::addRule(const QString &state, const QString &declarations)
{
    setStyleSheet(
        styleSheet() + QStringLiteral("KWPushButton[theme=\"primary\"]%1 { %2 }\n").arg(state, declarations));
}
