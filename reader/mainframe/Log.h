// The logger: one XML record a line, one file a day.
#ifndef READER_MAINFRAME_LOG_H
#define READER_MAINFRAME_LOG_H

#include <QFile>
#include <QMutex>

#include "base/ILog.h"

class Log : public ILog {
    Q_OBJECT
public:
    // Categories that are written: "all", or numbers joined by ",".
    Log(const QString &folder, const QString &infoCategories, const QString &debugCategories,
        QObject *parent);

    void info(int category, const QString &text) override;
    void debug(int category, const QString &text) override;
    QString filePath() override;

private:
    struct Categories {
        explicit Categories(const QString &list);
        bool has(int category) const { return all || numbers.contains(category); }
        bool all;
        QList<int> numbers;
    };

    void write(const QString &text);

    const QString m_folder, m_user;
    const Categories m_info, m_debug;
    QMutex m_mutex; // guards the file
    QFile m_file;
};

#endif
