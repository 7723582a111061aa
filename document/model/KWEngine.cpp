#include "document/model/KWEngine.h"

#include <cstdarg>
#include <cstdio>

#include "base/KWLog.h"
#include "document/RestDrawing.h"

static kwpw_ops *s_engine = nullptr;

static void writeLog(const char *format, ...)
{
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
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

QString takeText(char *text)
{
    QString copy = QString::fromUtf8(text);
    kwEngine()->free(text);
    return copy;
}

QByteArray takeBytes(void *data, int length)
{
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
