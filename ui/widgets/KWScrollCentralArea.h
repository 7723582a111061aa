// A page that scrolls: the frame of long dialog pages.
#ifndef UI_WIDGETS_KWSCROLLCENTRALAREA_H
#define UI_WIDGETS_KWSCROLLCENTRALAREA_H

#include <QScrollArea>

#include "base/KWExport.h"

class KW_EXPORT KWScrollCentralArea : public QScrollArea {
    Q_OBJECT
public:
    explicit KWScrollCentralArea(QWidget *parent = nullptr);
};

#endif
