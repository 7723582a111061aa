// The logger. KWLog.h has the macros that everybody uses.
#ifndef BASE_ILOG_H
#define BASE_ILOG_H

#include <QObject>
#include <QString>

#include "base/KWExport.h"

// Any thread may call.
class KW_EXPORT ILog : public QObject {
    Q_OBJECT
public:
    explicit ILog(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    // One record when that level is on for the category.
    virtual void info(int category, const QString &text) = 0;
    virtual void debug(int category, const QString &text) = 0;
    virtual QString filePath() = 0; // today's file
};

#endif
