/*
 * Lets a host drive the reader by name through a widget that holds its main window. call() looks
 * the name up; carryOut() tries this object, then the main window, then a command of the document
 * that document() picks. That is the last one the host opened, or the one that shows if it opened
 * none; while a file it named is not open, m_whyNot says why and most commands are refused.
 * call(), carryOut() and closeFile() keep this state up to date.
 */
#include "automation/server/QuorelReaderAPI.h"

#include <QApplication>
#include <QFileInfo>
#include <QMessageBox>
#include <QResizeEvent>
#include <QStandardPaths>
#include <QTextCodec>
#include <QTimer>

#include "automation/server/ReaderMethods.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "base/KWLog.h"
#include "base/KWMethodCall.h"
#include "base/Version.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWChildFrame.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWMessageBox.h"

QuorelReaderAPI::QuorelReaderAPI()
{
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("utf-8"));
    // After a failure m_reader stays null, no event filter is set and OnPulginCreated never comes.
    if (KWMainFrame_Init("default") != 0) {
        KWMessageBox::tell(this, QStringLiteral("资源加载失败，请确认资源是否完整！"));
        return;
    }
    KWMainFrame_CreateMainWindow(this, true, nullptr, &m_reader);
    m_reader->showTitle(false);
    m_reader->setWindowFlags(Qt::FramelessWindowHint); // alone: a part of this widget, no window
    m_reader->setGeometry(rect());
    relaySignals(staticMetaObject, m_reader, this);
    m_reader->show();
    KW_INFO(KWLogCommon, QStringLiteral("QuorelReaderAPI Constructor."));
    m_reader->setCompositeEnable(QStringLiteral("f_exit"), false);
    qApp->installEventFilter(this);
    // Emitted from the event loop after the constructor has returned, since nobody can be
    // connected before that. If this object goes first, the timer drops the call.
    QTimer::singleShot(100, this, &QuorelReaderAPI::OnPulginCreated);
    kwGlobal()->oesManager()->setSoftType(QStringLiteral("04"));
}

QuorelReaderAPI::~QuorelReaderAPI()
{
    delete m_reader; // while its events still find this object whole
    KW_INFO(KWLogCommon, QStringLiteral("QuorelReaderAPI Destructor."));
}

static KWComponentClass typeWith(const QList<ReaderMethod> &methods)
{
    QStringList declarations;
    for (const ReaderMethod &method : methods)
        declarations.append(method.declaration);
    return KWComponentClass::of(QuorelReaderAPI::staticMetaObject, declarations);
}

KWComponentClass QuorelReaderAPI::type() { return typeWith(readerMethods()); }

static ReaderMethod methodOf(const QString &name)
{
    static const QHash<QString, ReaderMethod> all = [] {
        QHash<QString, ReaderMethod> byName;
        const QList<ReaderMethod> methods = readerMethods() + innerMethods();
        // Members are numbered from 1 in the order of the declarations, so number 1 is methods[0].
        // The table is built once, on first use.
        for (const KWComponentMember &member : typeWith(methods).methods)
            byName.insert(member.name, methods[member.number - 1]);
        return byName;
    }();
    return all.value(name);
}

QVariant QuorelReaderAPI::call(const QString &name, const QVariantList &arguments)
{
    if (name == QLatin1String("getLastMessage"))
        return getLastMessage();
    const HostCall call(this);
    const ReaderMethod method = methodOf(name);
    if (method.document != ReaderMethod::Names)
        return carryOut(name, method, arguments);
    // Opening may let another call in. If that one names a file too, m_named goes from 1 to 2; the
    // first call still has latest = 1 and leaves the state to the second.
    const int latest = ++m_named;
    // Without a name the user chooses, and may stay with what shows.
    const QString path = arguments.value(0).toString();
    if (!path.isEmpty()) {
        m_wanted = path;
        m_whyNot = QStringLiteral("正在打开"); // for calls that come while it asks the user
    }
    const QVariant answer = carryOut(name, method, arguments);
    if (latest == m_named && answer.toBool()) {
        m_whyNot.clear();
        mean(m_reader->currentChildFrame());
    } else if (latest == m_named && !path.isEmpty()) {
        m_whyNot = getLastMessage();
        // A non-empty m_whyNot is what marks the file as not open, so without a message the path
        // takes its place.
        if (m_whyNot.isEmpty())
            m_whyNot = path;
    }
    return answer;
}

QVariant QuorelReaderAPI::carryOut(
    const QString &name, const ReaderMethod &method, const QVariantList &arguments)
{
    const QByteArray target = (method.target.isEmpty() ? name : method.target).toLatin1();
    // Fixed arguments from the table come first: before {1} and arguments {"a"} give {1, "a"}.
    const QVariantList given = method.before + arguments;
    QVariant answer;
    QString problem;
    if (method.target.isEmpty() && callMethod(this, staticMetaObject, target, given, &answer, &problem))
        return answer;
    if (m_reader && callMethod(m_reader, IKWMainWindow::staticMetaObject, target, given, &answer, &problem))
        return answer;
    IKWChildFrame *const shown = document();
    const QString command = QString::fromLatin1(target);
    const QString path = given.value(0).toString();
    // A save may go ahead although m_whyNot is set, if it names no path, or the wanted path and
    // the shown document has that very path.
    const bool savesItself = method.document == ReaderMethod::Saves && shown
        && (path.isEmpty() || (path == m_wanted && path == shown->infoText(PlainFilePath)));
    // Something shows, but not what the host asked for: the call is refused rather than carried
    // out on the wrong document.
    const bool isOther = m_reader && m_reader->currentChildFrame() && !m_whyNot.isEmpty()
        && method.document != ReaderMethod::GivesUp && !savesItself;
    if (savesItself && !path.isEmpty()) {
        m_whyNot.clear();
        mean(shown);
    }
    if (shown && !isOther && shown->hasCommand(command))
        return shown->invoke(command, given);
    tellHost(this,
        isOther     ? QStringLiteral("没有执行：要求打开的文件没有打开。%1").arg(m_whyNot)
            : shown ? QStringLiteral("这种文档不支持该操作")
            : m_opened.isEmpty() ? QStringLiteral("没有打开的文档")
                                 : QStringLiteral("没有执行：要求打开的文件已被关闭"));
    return method.without;
}

IKWChildFrame *QuorelReaderAPI::document() const
{
    IKWChildFrame *const shown = m_reader ? m_reader->currentChildFrame() : nullptr;
    // The 0 adds no flag; only the answer counts, and on false the document is taken as closed.
    // The result is then null and not the document that shows, so that a call cannot hit another
    // one.
    if (m_whyNot.isEmpty() && !m_opened.isEmpty())
        return m_opened.last() && m_reader->addTabFlags(m_opened.last(), 0) ? m_opened.last().data()
                                                                            : nullptr;
    // What its user has opened by himself is not the host's to close or to give up.
    const bool isHosts = m_opened.contains(shown) || (shown && shown->infoText(PlainFilePath) == m_wanted);
    // Without a reason in m_whyNot the host has nothing open here, and what shows is meant. With
    // one, only a document of the host's is.
    return m_whyNot.isEmpty() || isHosts ? shown : nullptr;
}

void QuorelReaderAPI::mean(IKWChildFrame *opened)
{
    // Closed documents have turned null and drop out. The one meant moves to the end, where
    // document() looks: with A and B open, mean(A) gives B, A, and once A is closed B is meant
    // again.
    m_opened.removeAll(nullptr);
    m_opened.removeAll(opened);
    m_opened.append(opened);
}

bool QuorelReaderAPI::openFile(const QString &path, bool readOnly)
{
    if (!m_reader || !m_reader->WebOpenLocalFile(path) || !m_reader->currentChildFrame())
        return false;
    m_reader->currentChildFrame()->invoke(QStringLiteral("setDocumentReadOnly"), { readOnly });
    return true;
}

bool QuorelReaderAPI::closeFile()
{
    const QPointer<IKWChildFrame> closing = document();
    if (!closing && m_whyNot.isEmpty() && !m_opened.isEmpty()) {
        m_opened.removeLast(); // its user has closed it
        return true;
    }
    if (!closing || !closing->closeTab())
        return false;
    // closeTab() may delete the frame. Then closing and its entry in the list are both null and
    // still match.
    m_opened.removeAll(closing);
    return true;
}

void QuorelReaderAPI::setRibbonXml(const QString &fileType, const QByteArray &xml)
{
    // As text: it ends at a zero byte, and what is no UTF-8 is replaced.
    if (m_reader)
        m_reader->setRibbonXml(fileType.toLower(), QString::fromUtf8(xml.constData()).toUtf8());
}

QString QuorelReaderAPI::getPluginVersion()
{
    KW_INFO(KWLogCommon, QStringLiteral("QuorelReaderAPI call getPluginVersion."));
    return productVersion();
}

QString QuorelReaderAPI::getSystemDir(int type)
{
    if (!m_reader)
        return {};
    return QStandardPaths::writableLocation(type == 1 ? QStandardPaths::HomeLocation
            : type == 2                               ? QStandardPaths::AppDataLocation
                                                      : QStandardPaths::TempLocation);
}

// Gives 0 for a missing file. A double carries sizes beyond the range of an int, exact up to 2^53
// bytes.
double QuorelReaderAPI::getLocalFileSize(const QString &path) { return double(QFileInfo(path).size()); }

void QuorelReaderAPI::setBusyMarkVisible(bool visible, const QString &text)
{
    // Deleting turns the QPointer null, so hiding twice does nothing and a later call can make a
    // new mark. While one shows, another call to show keeps it with its old text.
    if (!visible)
        delete m_busy;
    if (!visible || m_busy || !m_reader)
        return;
    m_busy = new KWBusyMark(text, this); // covers this widget also when it grows
    m_busy->setCancelVisible(false);
    m_busy->setGeometry(rect());
    m_busy->show();
}

bool QuorelReaderAPI::Alert(const QString &text)
{
    if (!m_reader)
        return false;
    if (m_reader->alertBlocking()) {
        KWMessageBox::tell(this, text);
        return true;
    }
    auto *box = new KWMessageBox(this, QStringLiteral("提示"), text);
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->setModal(true);
    box->show();
    return true;
}

static IKWOESManager *providers() { return kwGlobal() ? kwGlobal()->oesManager() : nullptr; }

bool QuorelReaderAPI::asksElsewhere() { return providers() && providers()->asksUser(); }

void QuorelReaderAPI::giveUp()
{
    if (providers())
        providers()->giveUp();
}

bool QuorelReaderAPI::SetFieldByName(const QString &name, const QString &value)
{
    return providers() && providers()->setCustomField(name, value);
}

QString QuorelReaderAPI::GetFieldByName(const QString &name)
{
    return providers() ? providers()->getCustomField(name) : QString();
}

QString QuorelReaderAPI::getAppKey() { return providers() ? providers()->appKey() : QString(); }

void QuorelReaderAPI::setAppKey(const QString &key)
{
    if (providers())
        providers()->setAppKey(key);
}

QString QuorelReaderAPI::getLastMessage() { return lastUnheard(this); }

void QuorelReaderAPI::aboutQt() { QMessageBox::aboutQt(this); }

// find() knows only widgets of this process; for another window it gives null, and this widget
// becomes a window of its own. setParent() also hides it until it is shown again.
void QuorelReaderAPI::setNativeParent(qulonglong window, int) { setParent(QWidget::find(WId(window))); }

bool QuorelReaderAPI::showReader(const QString &text)
{
    if (!text.isEmpty() && m_reader)
        m_reader->show();
    return !text.isEmpty();
}

void QuorelReaderAPI::setPluginVisible(bool visible)
{
    if (!m_reader)
        return;
    KW_INFO(KWLogCommon, QStringLiteral("QuorelReaderAPI call setPluginVisible(%1))").arg(visible));
    m_reader->setVisible(visible);
}

void QuorelReaderAPI::setValidPeriod(const QString &start, const QString &end)
{
    // Goes through call(), so that both properties reach the document that the host means.
    call(QStringLiteral("setDocProperty"), { QStringLiteral("PermsValidPriodStart"), start });
    call(QStringLiteral("setDocProperty"), { QStringLiteral("PermsValidPriodEnd"), end });
}

bool QuorelReaderAPI::openFileByStream(const QString &name, const QString &content)
{
    return m_reader && m_reader->openFileByStream(name, content.toUtf8(), 1);
}

// A dialog of the reader blocks input by itself; no window hears of it.
static bool tellsOfBlocking(const QEvent *event)
{
    return event->type() == QEvent::WindowBlocked || event->type() == QEvent::WindowUnblocked;
}

bool QuorelReaderAPI::event(QEvent *event) { return tellsOfBlocking(event) || QWidget::event(event); }

bool QuorelReaderAPI::eventFilter(QObject *watched, QEvent *event)
{
    // True keeps the event from its receiver. Set on the application, the filter covers other
    // objects as well; event() covers this widget even when the reader did not start.
    return tellsOfBlocking(event) || QWidget::eventFilter(watched, event);
}

void QuorelReaderAPI::resizeEvent(QResizeEvent *event)
{
    if (m_reader)
        m_reader->resize(event->size());
}
