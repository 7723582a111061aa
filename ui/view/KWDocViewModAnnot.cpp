/*
 * Finds annotations and print areas under the pointer and answers the right click on them. An
 * annotation goes before a print area at the same point: the click on it is passed on as a signal
 * with its type, while a print area gets a menu of its own that can delete it. A document without
 * an annotation manager has neither, so each query checks for null first.
 */
#include "ui/view/KWDocViewModAnnot.h"

#include <QMenu>

#include "document/IKWDocAnnotManager.h"
#include "ui/widgets/KWTools.h"

int KWDocViewModAnnot::under(int page, QPointF point)
{
    IKWDocAnnotManager *annots = document()->annotManager();
    stAnnotProp annot;
    // printAreaAt() answers with an index: 0 is a find, a negative number is none.
    const bool found = annots
        && (annots->annotInfoAt(point.x(), point.y(), page, &annot) || annots->printAreaAt(page, point) >= 0);
    return found ? HandOverItem : HandTool;
}

QString KWDocViewModAnnot::toolTip(int page, QPointF point)
{
    IKWDocAnnotManager *annots = document()->annotManager();
    stAnnotProp annot;
    // Over a link or in the text tool there is no tip, nor for an annotation without a creator; a
    // missing remark just drops its line.
    if (view()->mouseMode() != HandOverItem || !annots
        || !annots->annotInfoAt(point.x(), point.y(), page, &annot) || annot.creator.isEmpty())
        return QString();
    QString text = QStringLiteral("创建者:%1 \r\n").arg(annot.creator);
    if (!annot.remark.isEmpty())
        text += QStringLiteral("备注:%1\r\n").arg(annot.remark);
    return text + QStringLiteral("修改时间:%1").arg(annot.modified);
}

bool KWDocViewModAnnot::mousePress(QMouseEvent *event)
{
    IKWDocAnnotManager *annots = document()->annotManager();
    const int page = view()->pageAt(event->pos());
    // Left presses give false here as well, also on an annotation; under() makes such a place
    // HandOverItem all the same.
    if (event->button() != Qt::RightButton || !annots || page < 1)
        return false;
    const QPointF point = view()->viewportToPagePoint(page, event->pos());
    stAnnotProp annot;
    if (annots->annotInfoAt(point.x(), point.y(), page, &annot)) {
        emit view()->rightAnnotMenu(event->globalPos(), enAnnotType(annot.annotType));
        return true;
    }
    const int area = annots->printAreaAt(page, point);
    if (area >= 0)
        showPrintAreaMenu(area, event->globalPos());
    return area >= 0;
}

void KWDocViewModAnnot::showPrintAreaMenu(int area, QPoint place)
{
    QMenu *menu = newMenu(view());
    // The index is copied, as the menu outlives this call, and the manager is fetched anew on the
    // click. With this layer as context the action does nothing once the layer has gone.
    menu->addAction(QStringLiteral("删除"), this, [this, area] {
        document()->annotManager()->removePrintArea(area);
        view()->viewport()->update();
    });
    menu->popup(place);
}
