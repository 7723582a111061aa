/*
 * Lists the views a navigation panel can offer and builds a panel from a chosen selection. The
 * table holds functions that make the views, so picking entries creates none of them yet.
 */
#include "ui/window/NaviViews.h"

#include "ui/annot/KWAnnotView.h"
#include "ui/panel/KWAttachedView.h"
#include "ui/panel/KWBookMarkView.h"
#include "ui/panel/KWCustomTagView.h"
#include "ui/panel/KWMapLayerView.h"
#include "ui/panel/KWMultiDocView.h"
#include "ui/panel/KWOutLineView.h"
#include "ui/panel/KWThumbNailView.h"
#include "ui/signing/KWSignatureView.h"

template <class View> static KWPanelView *make(IKWDocViewScene *scene) { return new View(scene, nullptr); }

// Looked up by position, so the number in each row must equal its place.
static const NaviView allViews[] = {
    { 0, "大纲", "outline", make<KWOutLineView> },
    { 1, "缩略图", "thumbnail", make<KWThumbNailView> },
    { 2, "书签", "bookmark", make<KWBookMarkView> },
    { 3, "语义", "customtag", make<KWCustomTagView> },
    { 4, "批注", "annot", make<KWAnnotView> },
    { 5, "图层", "maplayer", make<KWMapLayerView> },
    { 6, "数字签名", "signature", make<KWSignatureView> },
    { 7, "多文档", "multiDoc", make<KWMultiDocView> },
    { 8, "修订", "modify", make<KWModifyView> },
    { 9, "附件", "attached", make<KWAttachedView> },
};

KWNaviPanel *newNaviPanel(IKWDocViewScene *scene, QWidget *window, const QList<int> &indexes)
{
    QVector<NaviView> views;
    // Indexes must lie within the table, 0 to 9. Their order is kept: 1, 0 puts thumbnails before
    // the outline.
    for (int index : indexes)
        views.append(allViews[index]);
    return new KWNaviPanel(scene, window, views);
}
