#ifndef UI_WINDOW_NAVIVIEWS_H
#define UI_WINDOW_NAVIVIEWS_H

#include "ui/panel/KWNaviPanel.h"

// The navigation panel of a document's window, with the views that this kind of document has.
KW_EXPORT KWNaviPanel *newNaviPanel(
    IKWDocViewScene *scene, QWidget *window, const QList<int> &indexes = { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9 });

#endif
