/*
 * Gives a caption its least height and grey text, sized through dpiScaled.
 */
#include "ui/widgets/KWInfoLabel.h"

#include "ui/widgets/KWTools.h"

KWInfoLabel::KWInfoLabel(const QString &text, QWidget *parent)
    : QLabel(text, parent)
{
    setMinimumHeight(dpiScaled(24));
    setStyleSheet(QStringLiteral("color: #666666; font-size: %1px;").arg(dpiScaled(14)));
}
