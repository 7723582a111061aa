// The window of the platform tool: a button for each page, and one page at a time.
#ifndef PROGRAMS_YPLATFORMTOOLS_MAINWINDOW_H
#define PROGRAMS_YPLATFORMTOOLS_MAINWINDOW_H

#include "ui/widgets/KWDialog.h"

class ChildFrame;
class QButtonGroup;
class QVBoxLayout;

class MainWindow : public KWDialog {
    Q_OBJECT
public:
    MainWindow(); // the bridge must be loaded

    // Adds the pages of every library in the folder (ChildFrameExt.h).
    void LoadExtPages(const QString &folder);

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void addPage(ChildFrame *page);
    void showPage(const QString &name);
    void activate(int index);

    QWidget *m_area;
    QVBoxLayout *m_bar;
    QButtonGroup *m_buttons; // by the index of their page
    QList<ChildFrame *> m_pages;
};

#endif
