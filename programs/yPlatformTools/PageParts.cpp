#include "programs/yPlatformTools/PageParts.h"

#include <QFrame>
#include <QIcon>
#include <QLabel>
#include <QPushButton>
#include <QToolButton>
#include <QVariant>

#include "ui/widgets/KWTools.h"

QLabel *newHeading(const QString &text)
{
    auto *label = new QLabel(text);
    label->setFont(themeFont(14, QFont::Bold));
    return label;
}

QLabel *newValue(const QString &text)
{
    auto *label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

QPushButton *newLink(const QString &text)
{
    auto *button = new QPushButton(text);
    button->setProperty("isLink", true);
    button->setCursor(Qt::PointingHandCursor);
    return button;
}

QToolButton *newRefreshButton(const QString &toolTip)
{
    auto *button = new QToolButton;
    button->setIcon(QIcon(themeFile(QStringLiteral("SignDialog/refresh2.svg"))));
    button->setToolTip(toolTip);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::TabFocus); // no frame round it after a click
    button->setCursor(Qt::PointingHandCursor);
    return button;
}

QFrame *newColumnLine()
{
    auto *line = new QFrame;
    line->setFixedWidth(1);
    line->setStyleSheet(QStringLiteral("background: #E1E4EA;"));
    return line;
}
