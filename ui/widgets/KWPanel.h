// A panel that docks beside the document.
#ifndef UI_WIDGETS_KWPANEL_H
#define UI_WIDGETS_KWPANEL_H

#include <QDockWidget>

#include "base/KWExport.h"

class KW_EXPORT KWPanel : public QDockWidget {
    Q_OBJECT
public:
    explicit KWPanel(const QString &title, QWidget *parent = nullptr, Qt::WindowFlags flags = {})
        : QDockWidget(title, parent, flags)
    {
    }

    virtual void refreshPanel() = 0;
};

#endif
