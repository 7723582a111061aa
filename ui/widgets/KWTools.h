// Small functions that every window uses: sizes, pictures and style sheets of the theme, file questions, the
// short notice over a window, fonts and file types.
#ifndef UI_WIDGETS_KWTOOLS_H
#define UI_WIDGETS_KWTOOLS_H

#include <QFont>
#include <QKeySequence>
#include <QPixmap>
#include <QString>
#include <QVector>
#include <functional>

#include "base/KWExport.h"

class QAbstractButton;
class IKWGlobalManager;
class QKeyEvent;
class QLineEdit;
class QMenu;
class QWidget;

// A length at 96 dpi as it is on this screen; more where the desktop's text is larger than usual.
KW_EXPORT int dpiScaled(int length);
KW_EXPORT int screenDpi();                                  // for what is shown as large as on paper
KW_EXPORT QRect keptWithin(QRect place, const QRect &room); // moved, and made smaller when it has to be

// Somebody may go on with his session at a smaller screen. No window stays beyond it: `fit` gets its room.
KW_EXPORT void onScreenResized(QWidget *window, const std::function<void(const QRect &)> &fit);

// The picture at this size in logical pixels, sharp on every screen; null when unreadable.
KW_EXPORT QPixmap svgPixmap(const QString &file, int width, int height);

// The theme's font at a height in pixels at 96 dpi.
KW_EXPORT QFont themeFont(int pixels, int weight = QFont::Normal);

// A file of the current theme, of the built-in one while no theme manager runs. Absolute names and names that
// begin with ":" stay as they are.
KW_EXPORT QString themeFile(const QString &name);
KW_EXPORT QString suffixPicture(const QString &suffix); // of a kind of files; unknown ones get that of OFD

// Gives the widget a style sheet of the theme. "resources_path/" in it becomes the theme's folder and
// "KW_POINT[n]" a length of n pixels at 96 dpi. A missing file changes nothing.
KW_EXPORT void loadStyleSheet(IKWGlobalManager *manager, QWidget *widget, const QString &file);
KW_EXPORT void loadStyleSheet(QWidget *widget, const QString &file);
KW_EXPORT void addStyleSheet(QWidget *widget, const QString &file); // after the one that it has

// Filters are joined by ";;" or line feeds. A name without suffix gets the first one of the chosen filter;
// the question before overwriting is asked for that full name. Empty when cancelled.
KW_EXPORT QString getSaveFileNameWithSuffix(QWidget *parent, const QString &title, const QString &startPath,
    const QString &filters, QString *chosenFilter = nullptr);
KW_EXPORT QString getOpenFileName(
    QWidget *parent, const QString &title, const QString &folder, const QString &filters);
KW_EXPORT QStringList getOpenFileNames(
    QWidget *parent, const QString &title, const QString &folder, const QString &filters);
KW_EXPORT QString getFolder(QWidget *parent, const QString &title, const QString &folder);
// Who never saved or opened a file has no folder yet, and "/" is no place for documents.
KW_EXPORT QString startFolder(const QString &folder);

// A context menu. Show it with popup(): it deletes itself when it closes. exec() would come back to a widget
// that a shortcut or a host may have closed meanwhile.
KW_EXPORT QMenu *newMenu(QWidget *owner);
// Of a button that opens a popup: while that is open nobody tells it that the mouse left.
KW_EXPORT void forgetPointer(QWidget *button);

// What such a field holds from before is one thing, wherever the user has clicked: who types a remembered PIN
// out of habit replaces it. A longer one would be wrong, and the key counts that.
KW_EXPORT void replaceWhole(QLineEdit *pin);

// In event(): the widget hears Escape as a key. Elsewhere in a document's window it gives up the tool on the
// pages.
KW_EXPORT bool keepsEscape(QEvent *event);

// A letter, digit or sign, not a command or a move.
KW_EXPORT bool isTyped(const QKeyEvent *event);

// Under which a shortcut may be known: "+" needs the shift key on many keyboards.
KW_EXPORT QVector<QKeySequence> keysOf(const QKeyEvent *event);

// Only who has chosen the button can use the field, and then types at once. A click on the field chooses it,
// too.
KW_EXPORT void openFieldBy(QAbstractButton *button, QWidget *field);

// A strip in the middle of the widget's window that goes away by itself.
KW_EXPORT void showStatusTip(const QString &text, QWidget *widget);

// Where the pointer was last seen over this program's windows, on the screen; far away when it has left them.
// QCursor::pos() waits for the screen's server, which may stand at the end of a slow line.
KW_EXPORT QPoint pointerPlace();

// Of a surface to write on: each place of the pointer counts while `writes` is true. Else a program that
// falls behind, as at the end of a slow line, hears the latest one alone, and what was written loses its
// shape.
KW_EXPORT void followPen(
    QWidget *surface, const std::function<bool()> &writes = [] { return true; });

// To be called once at program start, after the application object was made: how all windows look and behave,
// whatever the desktop is. Fonts that documents and windows ask for fall back to installed families; colours
// are light, icons sharp, tips plain text. Screen readers get names, Ctrl+Y does again what was taken back,
// and slips of the mouse do nothing (SlipGuard.h).
KW_EXPORT void prepareWindows();

// Makes the program the current user's default for the type ".ofd" or ".pdf".
KW_EXPORT bool registerFileAssociation(
    const QString &suffix, const QString &progId, const QString &iconPath, const QString &programPath);

#endif
