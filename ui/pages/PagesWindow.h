// What the page dialogs need of the window whose pages they work on.
#ifndef UI_PAGES_PAGESWINDOW_H
#define UI_PAGES_PAGESWINDOW_H

class IKWDocument;
class IKWFixedChildFrame;
class IKWMainWindow;
class QLabel;
class QString;

IKWFixedChildFrame *shownFrame(IKWMainWindow *window); // of the current tab; null on the home page
IKWDocument *shownDocument(IKWMainWindow *window);
int shownPageCount(IKWMainWindow *window);

QLabel *dialogHeading(const QString &text); // above a part of a dialog

#endif
