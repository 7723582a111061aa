// The documents that were opened last, newest first.
#ifndef BASE_IKWRECENTFILEMANAGER_H
#define BASE_IKWRECENTFILEMANAGER_H

#include <QList>
#include <QObject>
#include <QString>

#include "base/KWExport.h"
#include "base/KWText.h"

struct stRecentFile {
    QString name, path, suffix, time; // time: yyyy-MM-dd hh:mm:ss
};

inline QStringList recentNames(const QList<stRecentFile> &files) // as lists show them
{
    QList<QPair<QString, QString>> all;
    for (const stRecentFile &file : files)
        all.append({ file.name, file.path });
    return namesApart(all);
}

class KW_EXPORT IKWRecentFileManager : public QObject {
    Q_OBJECT
public:
    explicit IKWRecentFileManager(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    // Replaces the entry of the same path, of the same name when the path is empty.
    virtual void addRecentFile(const QString &name, const QString &path, const QString &suffix) = 0;
    virtual void removeRecentFile(const QString &nameOrPath) = 0; // every match
    virtual QList<stRecentFile> recentFiles() = 0;

signals:
    void recentFileAdd(QString path);
    void recentFileRemove(QString nameOrPath);
};

#endif
