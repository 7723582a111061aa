// The application object of every program with windows.
#ifndef UI_WIDGETS_KWAPPLICATION_H
#define UI_WIDGETS_KWAPPLICATION_H

#include <QApplication>

#include "base/KWExport.h"

// Prefers X11, which Wayland desktops serve as well: only there a program places its own windows, keeps them
// above those that they belong to, and moves the pointer. What it starts chooses for itself.
class KW_EXPORT X11First {
protected:
    X11First();
    void settle(); // once the application object stands

private:
    const bool m_chosen;
};

class KWApplication : private X11First, public QApplication {
public:
    KWApplication(int &argc, char **argv)
        : QApplication(argc, argv)
    {
        settle();
    }
};

// For what the user has just asked for in another program. Desktops refuse who was last used long ago.
KW_EXPORT void bringToFront(QWidget *window);

#endif
