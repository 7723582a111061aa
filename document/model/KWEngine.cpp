/*
 * Holds the process's pointer to the engine's function table and the helpers around it. loadEngine
 * fills the pointer, registers the log callback and the crash folder, and then initialises the
 * library; unloadEngine releases the library before it unloads the engine. The take functions copy
 * a result and free the original through the same table, so they need a loaded engine even when
 * given null.
 */
#include "document/model/KWEngine.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include <QSet>

#include "base/KWLog.h"
#include "document/RestDrawing.h"

static kwpw_ops *s_engine = nullptr;

// A damaged file may complain a million times. What is said again within an operation is left out, and so is
// all that follows a thousand complaints.
static bool isNew(const char *text)
{
    // Each thread has a set of its own, so no lock is needed and one thread's new operation does
    // not clear what another has said.
    static thread_local QSet<QByteArray> said;
    if (strstr(text, "[KWPW]"))
        said.clear(); // an operation speaks
    const int before = said.size(), most = 1000;
    if (before < most)
        said.insert(text);
    // A repeated text leaves the size as it was, and at 1000 nothing is inserted, so both give
    // false.
    return said.size() > before;
}

static void writeLog(const char *format, ...)
{
    // Longer messages are cut to 1023 bytes, and two that differ only after that count as the
    // same.
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (isNew(text))
        KW_INFO(KWLogEngine, QString::fromUtf8(text));
}

const kwpw_ops *kwEngine() { return s_engine; }

void loadEngine(const QString &crashFolder)
{
    if (s_engine)
        return;
    kwpw_load(&s_engine);
    s_engine->set_log_callback(writeLog);
    s_engine->set_crash_dump_folder(crashFolder.toUtf8().constData());
    s_engine->library_init(0, 0); // fonts are listed when a page asks for one, off the window's thread
    s_engine->library_set_option_a(2);
}

void unloadEngine()
{
    if (!s_engine)
        return;
    s_engine->library_release();
    s_engine = nullptr;
    kwpw_unload();
}

void restDrawing()
{
    if (s_engine)
        s_engine->library_rest();
}

QString failureReason(kwpw_result result, const QString &cause)
{
    if (result == KWPW_PAGE_UNREADABLE || result == KWPW_DAMAGED || result == KWPW_INCOMPLETE)
        return cause;
    if (result == KWPW_ENCRYPTED)
        return QStringLiteral("文档已加密，请先输入口令");
    if (result == KWPW_NO_MEMORY)
        return QStringLiteral("内存空间不足");
    if (result == KWPW_OPEN_FAILED)
        return QStringLiteral("格式不符或已损坏");
    static const struct {
        int code;
        const char *text;
    } reasons[] = { { ENOSPC, "磁盘空间不足" }, { EDQUOT, "磁盘配额已用完" }, { EFBIG, "文件过大" },
        { EACCES, "没有写入权限" }, { EPERM, "没有写入权限" }, { EROFS, "磁盘是只读的" },
        { ENOENT, "文件夹不存在" }, { ENOTDIR, "文件夹不存在" }, { EIO, "磁盘读写出错" },
        { ENAMETOOLONG, "文件名过长" }, { EISDIR, "同名的文件夹已存在" }, { ETXTBSY, "其他程序正在修改文件" },
        { EINVAL, "文件名中有这个磁盘不支持的字符" } }; // a stick takes no "?" or ":"
    for (const auto &reason : reasons) {
        // strerror may speak the system's language, so the cause must hold the same wording. The
        // first match wins; a cause without one is logged below.
        if (cause.contains(QString::fromLocal8Bit(strerror(reason.code))))
            return QString::fromUtf8(reason.text);
    }
    KW_INFO(KWLogFileOperator, QStringLiteral("failed: %1").arg(cause));
    return {};
}

QString takeText(char *text)
{
    QString copy = QString::fromUtf8(text);
    kwEngine()->free(text);
    return copy;
}

QByteArray takeBytes(void *data, int length)
{
    // A length of zero gives an empty value, but the block is still freed.
    QByteArray copy = data && length > 0 ? QByteArray(static_cast<char *>(data), length) : QByteArray();
    kwEngine()->free(data);
    return copy;
}

QVector<int> takeNumbers(int *numbers, int count)
{
    QVector<int> copy;
    if (numbers && count > 0)
        copy = QVector<int>(numbers, numbers + count);
    kwEngine()->free(numbers);
    return copy;
}
