// The updater's log, which the setting Log switches on. No secret goes into it.
#ifndef PROGRAMS_YPLATFORMUPDATE_YLOG_H
#define PROGRAMS_YPLATFORMUPDATE_YLOG_H

#include <QString>

class yLog {
public:
    static yLog &instance();

    void init(const QString &path); // before it nothing is written; a file of 20 MB is begun anew
    // From any thread. `function` is what the compiler calls it.
    void write(const char *level, const char *function, int line, const QString &text);

private:
    QString m_path;
};

#define Y_DEBUG(text) yLog::instance().write("DEBUG", __PRETTY_FUNCTION__, __LINE__, text)
#define Y_ERROR(text) yLog::instance().write("ERROR", __PRETTY_FUNCTION__, __LINE__, text)

// Tells when a function begins and ends.
class LogSpan {
public:
    LogSpan(const char *function, int line)
        : m_function(function)
        , m_line(line)
    {
        yLog::instance().write("DEBUG", m_function, m_line, QStringLiteral(" start"));
    }
    ~LogSpan() { yLog::instance().write("DEBUG", m_function, m_line, QStringLiteral(" end")); }
    LogSpan(const LogSpan &) = delete;
    LogSpan &operator=(const LogSpan &) = delete;

private:
    const char *const m_function;
    const int m_line;
};

#define Y_SPAN const LogSpan span(__PRETTY_FUNCTION__, __LINE__)

#endif
