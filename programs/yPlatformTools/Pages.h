// The pages of the platform tool: which there are, in the order of their buttons.
#ifndef PROGRAMS_YPLATFORMTOOLS_PAGES_H
#define PROGRAMS_YPLATFORMTOOLS_PAGES_H

#include <QList>
#include <QString>

class ChildFrame;
class QWidget;

struct ToolPage {
    const char *name, *label;
    ChildFrame *(*make)(const QString &label, const QString &name, QWidget *parent);
};

// What the program was started with; it chooses the pages. "ymaincfg": by the reader.
QString pageArgument();
void setPageArgument(const QString &argument);

QList<ToolPage> chosenPages();
QString firstPage(); // the name of the one to begin with

#endif
