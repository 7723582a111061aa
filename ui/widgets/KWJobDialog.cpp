/*
 * Runs a dialog over a job that can be stopped by rejecting it or by closing the window behind it.
 * While work goes on, reject() asks first, then calls stopWork() and sets m_closing; the dialog
 * stays open until closeIfAsked() rejects it for good. If the request came from the window,
 * m_closesWindow makes exec() close that too.
 */
#include "ui/widgets/KWJobDialog.h"

#include <QAbstractNativeEventFilter>
#include <QGuiApplication>
#include <QPointer>
#include <QX11Info>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <xcb/xcb.h>

#include "ui/widgets/KWMessageBox.h"

namespace {

// Qt drops the desktop's request to close a window that has a modal dialog: here it arrives nevertheless.
class CloseRequests : public QAbstractNativeEventFilter {
public:
    CloseRequests(QWidget *window, const std::function<void()> &asked)
        : m_window(window)
        , m_asked(asked)
    {
        // Where nothing is installed the object stays idle. Otherwise the base class's destructor
        // takes the filter out again, so it works only during exec().
        if (!window || QGuiApplication::platformName() != QLatin1String("xcb"))
            return;
        xcb_connection_t *server = QX11Info::connection();
        static const char name[] = "WM_DELETE_WINDOW";
        const auto asking = xcb_intern_atom(server, 0, sizeof name - 1, name);
        if (xcb_intern_atom_reply_t *reply = xcb_intern_atom_reply(server, asking, nullptr)) {
            m_close = reply->atom;
            free(reply);
            qApp->installNativeEventFilter(this);
        }
    }
    bool nativeEventFilter(const QByteArray &, void *message, long *) override
    {
        const auto *event = static_cast<const xcb_client_message_event_t *>(message);
        // The top bit marks an event sent by another client; masked out, 0xa1 counts as 0x21, a
        // client message.
        if ((event->response_type & 0x7f) != XCB_CLIENT_MESSAGE || event->data.data32[0] != m_close
            || !m_window || event->window != m_window->winId())
            return false;
        m_asked();
        return true;
    }

private:
    QPointer<QWidget> m_window;
    std::function<void()> m_asked;
    xcb_atom_t m_close = 0;
};

} // namespace

int KWJobDialog::exec()
{
    const QPointer<QWidget> window = parentWidget() ? parentWidget()->window() : nullptr;
    const auto ask = [this] {
        if (!isWorking())
            return;
        m_closesWindow = true;
        reject();
        // If the user declined, the dialog is still visible and nothing is stopping, so the window
        // stays open.
        m_closesWindow = m_closesWindow && (m_closing || !isVisible());
    };
    const CloseRequests requests(
        window, [this, ask] { QMetaObject::invokeMethod(this, ask, Qt::QueuedConnection); });
    const int answer = KWDialog::exec();
    if (m_closesWindow && window)
        QMetaObject::invokeMethod(window, "close", Qt::QueuedConnection);
    m_closesWindow = m_closing = false;
    return answer;
}

// Without a parent nobody is there to ask: the window has been closed.
void KWJobDialog::reject()
{
    if (isWorking() && parentWidget()) {
        // The question runs an event loop in which this dialog may be deleted; then no member may
        // be touched.
        const QPointer<KWJobDialog> self(this);
        if (m_closing || !KWMessageBox::ask(this, stopQuestion()) || !self)
            return;
        // The work may have ended while the question was open; then there is nothing to stop and
        // the dialog just closes.
        if (isWorking()) {
            m_closing = true;
            return stopWork();
        }
    }
    KWDialog::reject();
}

bool KWJobDialog::closeIfAsked()
{
    if (m_closing)
        KWDialog::reject();
    return m_closing;
}
