/*
 * Finds and reads theme files, turns lengths for 96 dpi into those of this screen, and sets up how
 * the widgets of the whole program behave. Lengths go through dpiScaled(), which joins the
 * screen's dpi with textPercent; prepareWindows() sets the latter, so sizes computed before it
 * count with 100 percent. Names of theme files go through themeFileOf(), which falls back to the
 * built-in folder. Program-wide behaviour sits in event filters owned by the application object,
 * while filters for a single widget are children of that widget and go with it.
 */
#include "ui/widgets/KWTools.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QFile>
#include <QFontDatabase>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QRegularExpression>
#include <QScreen>
#include <QStyledItemDelegate>
#include <QSvgRenderer>
#include <QTimer>
#include <QToolTip>

#include "base/IKWGlobalManager.h"
#include "base/IKWThemeManager.h"
#include "ui/widgets/AccessibleNames.h"
#include "ui/widgets/Composed.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/SlipGuard.h"
#include "ui/widgets/TextColours.h"

namespace {

const QString builtInTheme = QStringLiteral(":/resources/theme/default/");
const int usualPoints = 12; // up to this size of the desktop's font windows stay as they are
// Written by prepareWindows() alone, which keeps it between 100 and 200.
int textPercent = 100;
const QString screenFont = QStringLiteral("微软雅黑");

IKWTheme *themeOf(IKWGlobalManager *manager)
{
    IKWThemeManager *themes = manager ? manager->themeManager() : nullptr;
    return themes ? themes->currentTheme() : nullptr;
}

QString themeFileOf(IKWGlobalManager *manager, const QString &name)
{
    // An empty name passes this test and, without a theme, gives the built-in folder itself;
    // readStyleSheet() asks for the folder that way.
    if (name.startsWith(':') || QDir::isAbsolutePath(name))
        return name;
    IKWTheme *theme = themeOf(manager);
    return theme ? theme->resourceFile(name) : builtInTheme + name;
}

// Tips carry names from documents: what looks like markup there is none, and shows no pictures.
// Lists to choose from look alike everywhere.
class OneLook : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // Polish comes before a widget is first shown, when its class can normally be told, so
        // widgets need not be registered here one by one.
        if (event->type() != QEvent::Polish)
            return false;
        if (watched->inherits("QTipLabel"))
            static_cast<QLabel *>(watched)->setTextFormat(Qt::PlainText);
        else if (auto *choice = qobject_cast<QComboBox *>(watched))
            polish(choice);
        else if (auto *line = qobject_cast<QLineEdit *>(watched))
            connect(
                line, &QLineEdit::textEdited, line, [line] { dropLineEnd(line); }, Qt::QueuedConnection);
        return false;
    }

private:
    // A password or a number that was copied from a table or a message brings the end of its line along.
    static void dropLineEnd(QLineEdit *line)
    {
        const auto isEnd = [](QChar sign) { return sign == QLatin1Char('\n') || sign == QLatin1Char('\r'); };
        // Runs through a queued connection, once the field has finished its own edit. It looks
        // only before the cursor, where pasting leaves it: "123" with a carriage return and a line
        // feed loses both in two rounds. Line ends elsewhere stay.
        while (line->cursorPosition() > 0 && isEnd(line->text().at(line->cursorPosition() - 1)))
            line->backspace();
    }
    static void polish(QComboBox *choice)
    {
        // A delegate that is a QStyledItemDelegate already, or derived from it, is kept; a new one
        // belongs to the box.
        if (!qobject_cast<QStyledItemDelegate *>(choice->itemDelegate())) // Qt's own knows no style sheet
            choice->setItemDelegate(new QStyledItemDelegate(choice));
        loadStyleSheet(choice->view(), QStringLiteral("qss/choices.qss"));
    }
};

// Ctrl+Y does again what was taken back, also on desktops where Qt knows only Ctrl+Shift+Z for that.
class RedoKey : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        const auto *key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event) : nullptr;
        // Keys also pass through the window object, which is no widget and is left out here. Where
        // the desktop itself takes Ctrl+Y for redo, the key goes on unchanged.
        if (!key || !watched->isWidgetType() || key->key() != Qt::Key_Y
            || key->modifiers() != Qt::ControlModifier || key->matches(QKeySequence::Redo))
            return false;
        // This event passes through the application's filters as well; its key is Z, so the test
        // above lets it through and there is no endless round.
        QKeyEvent redo(QEvent::KeyPress, Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
        QApplication::sendEvent(watched, &redo);
        // Hands the answer back, so that Ctrl+Y counts as taken only when the redo was.
        event->setAccepted(redo.isAccepted());
        return true;
    }
};

// Enter presses the button that has the keys, as it does in dialogs, where Qt sees to it. A mark of work under
// way is no such place: an Enter that was meant for what went before must not end the work.
class EnterKey : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        const auto *key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event) : nullptr;
        // A key that is held down repeats, and each repeat would click again.
        if (!key || (key->key() != Qt::Key_Return && key->key() != Qt::Key_Enter) || key->isAutoRepeat())
            return false;
        auto *button = qobject_cast<QAbstractButton *>(watched);
        if (!button || qobject_cast<QDialog *>(button->window())
            || qobject_cast<KWBusyMark *>(button->parentWidget()))
            return false;
        event->accept();
        button->click();
        return true;
    }
};

// Notes the pointer's place from events that reach the program anyway and takes none of them away.
// pointerPlace() makes the single instance; the application object must exist by then, as it
// becomes the owner.
class PointerWatch : public QObject {
public:
    PointerWatch()
        : QObject(qApp)
    {
        qApp->installEventFilter(this);
    }
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        const int farAway = -100000;
        switch (event->type()) {
        case QEvent::Leave:
            // Widgets get a Leave, too, when the pointer merely goes from one to the next. Only
            // that of a QWindow says that it has left the window.
            if (watched->isWindowType())
                place = QPoint(farAway, farAway);
            break;
        case QEvent::Enter:
            // An Enter that is a plain QEvent carries no position; the cast fails then and the
            // last place stays.
            if (const auto *enter = dynamic_cast<QEnterEvent *>(event))
                place = enter->globalPos();
            break;
        case QEvent::MouseMove:
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
            place = static_cast<QMouseEvent *>(event)->globalPos();
            break;
        default:
            break;
        }
        return false;
    }

    // In screen coordinates. QCursor::pos() is asked once here, to have a start before the first
    // event.
    QPoint place = QCursor::pos();
};

// The style sheets are made for light windows; a dark desktop would put white text on them.
void useLightColours()
{
    // Fusion takes its colours from the palette, where a desktop's own style may not.
    QApplication::setStyle(QStringLiteral("Fusion"));
    const QColor text(0x33, 0x33, 0x33), accent(0x3B, 0x86, 0xF5), faint(0xA0, 0xA0, 0xA0);
    QPalette palette(QColor(0xF5, 0xF6, 0xF8));
    palette.setColor(QPalette::Base, Qt::white);
    palette.setColor(QPalette::ToolTipBase, Qt::white);
    for (QPalette::ColorRole role :
        { QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText }) {
        // Without a group this sets the colour for the disabled state, too, so the faint one has
        // to follow it.
        palette.setColor(role, text);
        palette.setColor(QPalette::Disabled, role, faint);
    }
    // Replaces what the loop has just set for this role, so it must stay below it.
    palette.setColor(QPalette::ToolTipText, QColor(quietText)); // also the tip's border
    palette.setColor(QPalette::Highlight, accent);
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, QColor(linkText));
    QApplication::setPalette(palette);
    // Tips have a palette of their own, which the application's does not replace.
    QToolTip::setPalette(palette);
}

// Null when the file is missing.
QString readStyleSheet(IKWGlobalManager *manager, const QString &file)
{
    QFile source(themeFileOf(manager, file));
    if (!source.open(QIODevice::ReadOnly))
        return QString();
    QString text = QString::fromUtf8(source.readAll());
    text.replace(QStringLiteral("resources_path/"), themeFileOf(manager, QString()));

    static const QRegularExpression length(QStringLiteral("KW_POINT\\[(\\d+)\\]"));
    // Empty but not null: an empty file then still gives a sheet, while null tells
    // loadStyleSheet() that there was no file.
    QString scaled = QStringLiteral("");
    int end = 0;
    for (auto it = length.globalMatch(text); it.hasNext();) {
        const QRegularExpressionMatch match = it.next();
        scaled += text.mid(end, match.capturedStart() - end);
        // "KW_POINT[16]" becomes "24" at 144 dpi and usual text size; a unit behind the bracket is
        // copied with the text that follows.
        scaled += QString::number(dpiScaled(match.captured(1).toInt()));
        end = match.capturedEnd();
    }
    return scaled + text.mid(end);
}

} // namespace

int screenDpi()
{
    const QScreen *screen = QGuiApplication::primaryScreen();
    // Screens that state their size in whole millimetres come out a little beside 96.
    return screen ? qRound(screen->logicalDotsPerInch()) : 96;
}

// 9600 stands for 96 dpi times 100 percent. Dividing once, at the end, loses a fraction only once:
// 30 at 144 dpi and 125 percent is 540000 / 9600, which gives 56.
int dpiScaled(int length) { return length * screenDpi() * textPercent / 9600; }

QRect keptWithin(QRect place, const QRect &room)
{
    // Made smaller first, as qBound() needs a lower limit that does not exceed the upper one. In a
    // room from 0 to 1919 a place 500 wide may then start at 1420 at most.
    place.setSize(place.size().boundedTo(room.size()));
    place.moveLeft(qBound(room.left(), place.left(), room.right() + 1 - place.width()));
    place.moveTop(qBound(room.top(), place.top(), room.bottom() + 1 - place.height()));
    return place;
}

void onScreenResized(QWidget *window, const std::function<void(const QRect &)> &fit)
{
    // The window is the context of each connection, so they end with it. A hidden window is left
    // as it is, and so is one on another screen.
    const auto watch = [window, fit](QScreen *screen) {
        QObject::connect(screen, &QScreen::geometryChanged, window, [window, fit, screen] {
            if (window->isVisible() && window->screen() == screen)
                fit(screen->availableGeometry());
        });
    };
    for (QScreen *screen : QGuiApplication::screens())
        watch(screen);
    // Screens that are plugged in later are watched in the same way.
    QObject::connect(qApp, &QGuiApplication::screenAdded, window, watch);
    // Qt gives it another screen next, but leaves it where the old one was.
    QObject::connect(qApp, &QGuiApplication::screenRemoved, window, [window, fit](const QScreen *screen) {
        // Compared while the old screen still counts as the window's; the timer then waits until
        // the event loop runs again, when the new one is known. It is dropped should the window be
        // deleted before that.
        if (window->isVisible() && window->screen() == screen)
            QTimer::singleShot(0, window, [window, fit] { fit(window->screen()->availableGeometry()); });
    });
}

QPixmap svgPixmap(const QString &file, int width, int height)
{
    QSvgRenderer renderer(file);
    if (!renderer.isValid() || width <= 0 || height <= 0)
        return QPixmap();
    renderer.setAspectRatioMode(Qt::KeepAspectRatio);
    const qreal ratio = qApp->devicePixelRatio();
    // At a ratio of 2 a picture of 14 by 14 is drawn with 28 by 28 pixels. The ratio is set after
    // painting, so that the renderer fills the plain pixels, and from then on the pixmap counts as
    // 14 by 14 again.
    QPixmap pixmap(QSize(width, height) * ratio);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    renderer.render(&painter);
    // The pixmap must not be changed while a painter is still at work on it.
    painter.end();
    pixmap.setDevicePixelRatio(ratio);
    return pixmap;
}

QFont themeFont(int pixels, int weight)
{
    IKWTheme *theme = themeOf(kwGlobal());
    QFont font(theme ? theme->fontFamily() : screenFont);
    // Qt refuses a pixel size of 0, which a small length could come to.
    font.setPixelSize(qMax(1, dpiScaled(pixels)));
    font.setWeight(weight);
    return font;
}

QString themeFile(const QString &name) { return themeFileOf(kwGlobal(), name); }

QString suffixPicture(const QString &suffix)
{
    // The names of the pictures are in small letters: "PDF" looks for pdf.svg.
    const QString picture = themeFile(suffix.toLower() + QStringLiteral(".svg"));
    return QFile::exists(picture) ? picture : themeFile(QStringLiteral("ofd.svg"));
}

void loadStyleSheet(IKWGlobalManager *manager, QWidget *widget, const QString &file)
{
    const QString sheet = readStyleSheet(manager, file);
    if (!widget || sheet.isNull())
        return;
    widget->ensurePolished(); // else Qt goes on with the rules of a sheet that was set before
    widget->setStyleSheet(sheet);
}

void loadStyleSheet(QWidget *widget, const QString &file) { loadStyleSheet(kwGlobal(), widget, file); }

void addStyleSheet(QWidget *widget, const QString &file)
{
    widget->ensurePolished();
    // A missing file adds nothing. Calling this twice with the same file appends its rules twice.
    widget->setStyleSheet(widget->styleSheet() + readStyleSheet(kwGlobal(), file));
}

QMenu *newMenu(QWidget *owner)
{
    auto *menu = new QMenu(owner);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    loadStyleSheet(menu, QStringLiteral("qss/qtmenu.qss"));
    return menu;
}

void forgetPointer(QWidget *button)
{
    // Qt draws a button as hovered while this attribute is set, and clears it only with a Leave.
    button->setAttribute(Qt::WA_UnderMouse, false);
    button->update();
}

void replaceWhole(QLineEdit *pin)
{
    // isModified() is false after setText() and becomes true with the user's first edit. Until
    // then a partial selection, or none, is widened to the whole text. selectAll() sends
    // selectionChanged() and so comes back here, but then both lengths are equal and it ends.
    const auto take = [pin] {
        if (!pin->isModified() && pin->selectionLength() < pin->text().size())
            pin->selectAll();
    };
    QObject::connect(pin, &QLineEdit::textChanged, pin, take);
    QObject::connect(pin, &QLineEdit::selectionChanged, pin, take);
}

bool keepsEscape(QEvent *event)
{
    // Qt asks with ShortcutOverride before it looks for a shortcut; accepting it makes Escape
    // arrive as an ordinary key press.
    const bool is = event->type() == QEvent::ShortcutOverride
        && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape;
    if (is)
        event->accept();
    return is;
}

bool isTyped(const QKeyEvent *event)
{
    const QString text = event->text();
    // Arrows and the like have no text, while Enter, Tab and the space bar are kept out by the
    // tests of the first character.
    return !text.isEmpty() && text[0].isPrint() && !text[0].isSpace()
        && !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

QVector<QKeySequence> keysOf(const QKeyEvent *event)
{
    // The keypad's mark is dropped, so that its digits match shortcuts given with the ordinary
    // ones.
    const int modifiers = int(event->modifiers() & ~Qt::KeypadModifier);
    QVector<QKeySequence> keys{ QKeySequence(modifiers | event->key()) };
    // A "+" typed with shift gives Shift++ first and then plain +. A key without text, such as
    // Shift+F3, keeps its shift, as there it is a different command.
    if (!event->text().isEmpty())
        keys += QKeySequence((modifiers & ~int(Qt::ShiftModifier)) | event->key());
    return keys;
}

// Belongs to the field and keeps a plain pointer to the button, which therefore must not be
// deleted while the field can still be clicked.
class FieldOpener : public QObject {
public:
    FieldOpener(QAbstractButton *button, QWidget *field)
        : QObject(field)
        , m_button(button)
    {
    }
    bool eventFilter(QObject *field, QEvent *event) override
    {
        // An event filter sees the press before the disabled field drops it.
        if (event->type() == QEvent::MouseButtonPress && !static_cast<QWidget *>(field)->isEnabled())
            m_button->click(); // does nothing where the button is closed, too
        return false;
    }

private:
    QAbstractButton *const m_button;
};

void openFieldBy(QAbstractButton *button, QWidget *field)
{
    field->installEventFilter(new FieldOpener(button, field)); // who fills it in means it
    field->setEnabled(button->isChecked());
    QObject::connect(button, &QAbstractButton::toggled, field, &QWidget::setEnabled);
    // Focus follows clicked(), not toggled(): setChecked() from code enables the field without
    // taking the keys away from elsewhere. On a click toggled() comes first, so the field is
    // enabled by then.
    QObject::connect(button, &QAbstractButton::clicked, field, qOverload<>(&QWidget::setFocus));
}

void showStatusTip(const QString &text, QWidget *widget)
{
    if (!widget)
        return;
    QWidget *window = widget->window();
    // A window shows one notice at a time. Deleting null is allowed, and the timer of an old
    // notice goes with it.
    delete window->findChild<QLabel *>(QStringLiteral("statusTip"), Qt::FindDirectChildrenOnly);
    auto *tip = new QLabel(text, window);
    tip->setObjectName(QStringLiteral("statusTip"));
    tip->setTextFormat(Qt::PlainText);
    tip->setAttribute(Qt::WA_TransparentForMouseEvents);
    tip->setStyleSheet(QStringLiteral("background: #333333; color: white; border-radius: %1px; "
                                      "padding: %2px %3px;")
                           .arg(dpiScaled(4))
                           .arg(dpiScaled(8))
                           .arg(dpiScaled(16)));
    tip->setFont(themeFont(14));
    // The size depends on the padding and the font, so both have to be set before this, and the
    // place can be computed only after it.
    tip->adjustSize();
    tip->move((window->width() - tip->width()) / 2, (window->height() - tip->height()) / 2);
    tip->show();
    tip->raise();
    // In milliseconds, 100 for each character: 35 characters stay for 3500, and up to 20 get the
    // least, 2000.
    QTimer::singleShot(qMax(2000, 100 * text.size()), tip, &QObject::deleteLater); // as long as reading takes
}

// Lets each move of the pointer through while it is over the surface and `writes` says so. The
// attribute holds for the whole program, so merging of moves is switched on again when the pointer
// leaves or the surface is hidden.
class PenFollower : public QObject {
public:
    PenFollower(QWidget *surface, const std::function<bool()> &writes)
        : QObject(surface)
        , m_writes(writes)
    {
    }
    bool eventFilter(QObject *, QEvent *event) override
    {
        const QEvent::Type type = event->type();
        const bool over = type == QEvent::Enter || type == QEvent::MouseMove
            || type == QEvent::MouseButtonPress;
        // `writes` is asked anew at each of these events, so a change of tool counts from the next
        // move on.
        if (over || type == QEvent::Leave || type == QEvent::Hide)
            QCoreApplication::setAttribute(Qt::AA_CompressHighFrequencyEvents, !(over && m_writes()));
        return false;
    }

private:
    const std::function<bool()> m_writes;
};

void followPen(QWidget *surface, const std::function<bool()> &writes)
{
    surface->installEventFilter(new PenFollower(surface, writes));
}

QPoint pointerPlace()
{
    // The application object deletes the watch at its end; the QPointer is null from then on, and
    // the question goes to QCursor.
    static const QPointer<PointerWatch> watch(new PointerWatch);
    return watch ? watch->place : QCursor::pos();
}

void prepareWindows()
{
    // Must be read before the font is replaced below. A desktop font of 15 points gives 125, one
    // of 9 gives 75 and is raised to 100. A font set in pixels reports -1 and ends at 100, too.
    textPercent = qBound(100, qRound(QApplication::font().pointSizeF() * 100 / usualPoints), 200);
    const QStringList sans = { "Noto Sans CJK SC", "Source Han Sans SC", "WenQuanYi Micro Hei",
        "WenQuanYi Zen Hei" };
    const QStringList serif = { "Noto Serif CJK SC", "Source Han Serif SC", "AR PL UMing CN" };
    const QStringList brush = { "AR PL UKai CN", "AR PL KaitiM GB", "cwTeXKai" };
    const QList<QPair<QStringList, QStringList>> table = {
        { { screenFont, "Microsoft YaHei", "黑体", "SimHei" }, sans },
        { { "宋体", "SimSun", "仿宋", "FangSong" }, serif + sans },
        { { "楷体", "KaiTi" }, brush + serif + sans },
    };
    const QStringList installed = QFontDatabase().families();
    for (const auto &row : table) {
        // Keeps the order of preference of the row, so the first installed family is tried first.
        QStringList found;
        for (const QString &family : row.second) {
            if (installed.contains(family))
                found << family;
        }
        for (const QString &name : row.first) {
            if (!installed.contains(name))
                QFont::insertSubstitutions(name, found);
        }
    }
    useLightColours();
    installAccessibleNames();
    guardAgainstSlips();
    watchComposing();
    qApp->installEventFilter(new OneLook(qApp));
    qApp->installEventFilter(new RedoKey(qApp));
    qApp->installEventFilter(new EnterKey(qApp));
    // Comes after the substitutions and after textPercent, since themeFont() builds on both.
    QApplication::setFont(themeFont(12));
    QApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    QApplication::setAttribute(Qt::AA_ForceRasterWidgets); // OpenGL takes 50 MB and a fifth of a second
}
