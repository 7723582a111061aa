#include "ui/widgets/KWScrollCentralArea.h"

#include "ui/widgets/KWTools.h"

KWScrollCentralArea::KWScrollCentralArea(QWidget *parent)
    : QScrollArea(parent)
{
    setFrameShape(QFrame::NoFrame);
    setWidgetResizable(true);
    setFocusPolicy(Qt::NoFocus); // the fields have it, and scroll into view
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // The page itself stays clear, so that the area's colour shows through it.
    setStyleSheet(
        QStringLiteral("QScrollArea { background: #F5F5F5; } QScrollArea > QWidget > QWidget { background: "
                       "transparent; }"));
    addStyleSheet(this, QStringLiteral("qss/qscrollbar.qss"));
}
