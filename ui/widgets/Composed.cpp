#include "ui/widgets/Composed.h"

#include <QApplication>
#include <QGraphicsScene>
#include <QGraphicsTextItem>
#include <QGraphicsView>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QPointer>
#include <QTextCursor>
#include <QTextEdit>

namespace {

struct Held {
    QPointer<QWidget> field;
    QString text;
} held;

class ComposingWatch : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        switch (event->type()) {
        case QEvent::InputMethod:
            if (watched->isWidgetType())
                return receive(static_cast<QWidget *>(watched), static_cast<QInputMethodEvent *>(event));
            break;
        case QEvent::KeyPress: // what came last is taken back first
            if (static_cast<QKeyEvent *>(event)->matches(QKeySequence::Undo))
                takeComposed();
            break;
        case QEvent::Close:
            if (!watched->isWidgetType() || isPassing(static_cast<QWidget *>(watched)))
                break;
            [[fallthrough]];
        case QEvent::MouseButtonPress:
        case QEvent::Shortcut:
        case QEvent::FocusAboutToChange:
            takeComposed();
            break;
        default:
            break;
        }
        return false;
    }

private:
    // Marked text goes when he begins to compose, and the new words come later: both are taken back together.
    bool receive(QWidget *field, QInputMethodEvent *event)
    {
        held = { field, event->preeditString() };
        QTextCursor cursor = textCursor(field);
        if (event->commitString().isEmpty()) {
            if (!held.text.isEmpty() && cursor.hasSelection())
                m_gap = cursor;
            return false;
        }
        const bool fills = !cursor.isNull() && m_gap == cursor && !cursor.hasSelection();
        m_gap = {};
        if (!fills)
            return false;
        cursor.joinPreviousEditBlock();
        static_cast<QObject *>(field)->event(event);
        cursor.endEditBlock();
        return true;
    }

    static QTextCursor textCursor(QWidget *field)
    {
        if (const auto *edit = qobject_cast<QTextEdit *>(field))
            return edit->textCursor();
        const auto *view = qobject_cast<QGraphicsView *>(field);
        const auto *text = view && view->scene()
            ? dynamic_cast<QGraphicsTextItem *>(view->scene()->focusItem())
            : nullptr;
        return text ? text->textCursor() : QTextCursor();
    }

    // A tool tip closes by itself while he types.
    static bool isPassing(const QWidget *window)
    {
        return window->windowType() != Qt::Window && window->windowType() != Qt::Dialog;
    }

    QTextCursor m_gap; // where marked text went, and nothing has come in its place
};

} // namespace

void watchComposing() { qApp->installEventFilter(new ComposingWatch(qApp)); }

bool isComposing() { return held.field && !held.text.isEmpty(); }

// Some input methods hand it over when they are asked to commit, some when they are reset, some never.
void takeComposed()
{
    static bool taking = false;
    if (taking || !isComposing())
        return;
    taking = true;
    QGuiApplication::inputMethod()->commit();
    if (isComposing())
        QGuiApplication::inputMethod()->reset();
    if (isComposing()) {
        QInputMethodEvent seen;
        seen.setCommitString(held.text);
        QCoreApplication::sendEvent(held.field, &seen);
    }
    held = {};
    taking = false;
}
