/*
 * Keeps content of a document that does not grant Exports from leaving through the clipboard or by
 * dragging text. A single CopyGate, made by watchCopies(), hears clipboard changes and watches the
 * application's events. Both paths ask keeps(), which finds the document by walking up from the
 * widget concerned. A forbidden copy is cleared after the fact, and a cut is then undone.
 */
#include "ui/view/CopyGate.h"

#include <QApplication>
#include <QChildEvent>
#include <QClipboard>
#include <QDialog>
#include <QDrag>
#include <QKeyEvent>
#include <QMimeData>
#include <QPointer>

#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWTools.h"

namespace {

// The nearest ancestor that decides wins. A dialog is free unless its copiesFreely property is
// false; then the walk goes on to its parent.
IKWDocument *shownBy(QWidget *widget)
{
    for (QWidget *part = widget; part; part = part->parentWidget()) {
        const QVariant free = part->property("copiesFreely");
        if (free.isValid() ? free.toBool() : qobject_cast<QDialog *>(part) != nullptr)
            return nullptr;
        auto *window = qobject_cast<IKWMainWindow *>(part);
        if (auto *view = qobject_cast<IKWDocViewScene *>(part))
            return view->document();
        if (auto *frame = qobject_cast<IKWFixedChildFrame *>(window ? window->currentChildFrame() : part))
            return frame->getDoc();
    }
    return nullptr;
}

bool keeps(QWidget *widget)
{
    IKWDocument *document = shownBy(widget);
    return document && !document->grants(KWRight::Exports);
}

class CopyGate : public QObject {
public:
    CopyGate()
        : QObject(qApp)
    {
        connect(QGuiApplication::clipboard(), &QClipboard::changed, this, &CopyGate::look);
        qApp->installEventFilter(this);
    }
    bool isOpen = false;

protected:
    // Text fields and labels drag what is selected in them.
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // A QDrag is a child of the widget that starts it, so it announces itself here while the
        // button is down.
        if (event->type() != QEvent::ChildAdded || !watched->isWidgetType()
            || !(QGuiApplication::mouseButtons() & Qt::LeftButton))
            return false;
        const QPointer<QObject> child(static_cast<QChildEvent *>(event)->child()); // not yet what it will be
        // Queued, so that the drag is fully constructed and can have its data by then; the
        // QPointer is null if it is gone already.
        QMetaObject::invokeMethod(
            this,
            [child] {
                const auto *drag = qobject_cast<QDrag *>(child);
                if (drag && drag->mimeData() && drag->mimeData()->hasText()
                    && keeps(qobject_cast<QWidget *>(drag->source())))
                    QDrag::cancel();
            },
            Qt::QueuedConnection);
        return false;
    }

private:
    void look(QClipboard::Mode mode)
    {
        QWidget *const from = QApplication::focusWidget();
        if (isOpen || !keeps(from ? from : QApplication::activeWindow()))
            return;
        const QMimeData *data = QGuiApplication::clipboard()->mimeData(mode);
        // The change caused by clear() below comes back to this function and ends here.
        if (!data || data->inherits("QInternalMimeData") || data->formats().isEmpty()) // another program's
            return;
        QGuiApplication::clipboard()->clear(mode);
        // The other modes can change whenever text is merely selected, so they are cleared without
        // a message.
        if (mode != QClipboard::Clipboard)
            return;
        showStatusTip(QStringLiteral("当前文档不允许复制内容"), from);
        // A cut fills the clipboard before it deletes the text, so only a later look can tell it
        // from a copy.
        QMetaObject::invokeMethod(
            this, [field = QPointer<QWidget>(from)] { restoreCut(field); }, Qt::QueuedConnection);
    }
    // What could be pasted nowhere any more stays where it was.
    static void restoreCut(QWidget *field)
    {
        const QVariant selected = field ? field->inputMethodQuery(Qt::ImCurrentSelection) : QVariant();
        // Text still selected means a copy. An empty selection means a cut, which Ctrl+Z takes
        // back.
        if (!selected.isValid() || !selected.toString().isEmpty()) // it was only copied
            return;
        QKeyEvent undo(QEvent::KeyPress, Qt::Key_Z, Qt::ControlModifier);
        QApplication::sendEvent(field, &undo);
    }
};

// The application owns the gate; this pointer turns null when it is deleted.
QPointer<CopyGate> s_gate;

} // namespace

void watchCopies()
{
    if (!s_gate)
        s_gate = new CopyGate;
}

void copyFreely(const QString &text)
{
    watchCopies();
    // look() ignores changes signalled while this is set, so it must enclose setText() and nothing
    // more.
    s_gate->isOpen = true;
    QGuiApplication::clipboard()->setText(text);
    s_gate->isOpen = false;
}
