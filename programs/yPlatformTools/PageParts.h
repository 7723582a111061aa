// Small parts that the pages of the platform tool have in common. Their looks are in programs/tools.qss.
#ifndef PROGRAMS_YPLATFORMTOOLS_PAGEPARTS_H
#define PROGRAMS_YPLATFORMTOOLS_PAGEPARTS_H

#include <QString>

class QFrame;
class QLabel;
class QPushButton;
class QToolButton;

QLabel *newHeading(const QString &text);    // of a page or a part of it
QLabel *newValue(const QString &text = {}); // plain text from elsewhere, which the user may copy
QPushButton *newLink(const QString &text);
QToolButton *newRefreshButton(const QString &toolTip);
QFrame *newColumnLine(); // between what is chosen from and what it shows

#endif
