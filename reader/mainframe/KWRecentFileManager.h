// The recent documents in historydocs.xml, which all readers of the user share.
#ifndef READER_MAINFRAME_KWRECENTFILEMANAGER_H
#define READER_MAINFRAME_KWRECENTFILEMANAGER_H

#include "base/IKWRecentFileManager.h"

class KWRecentFileManager : public IKWRecentFileManager {
    Q_OBJECT
public:
    KWRecentFileManager(const QString &file, QObject *parent);

    void addRecentFile(const QString &name, const QString &address, const QString &suffix) override;
    void removeRecentFile(const QString &nameOrPath) override;
    QList<stRecentFile> recentFiles() override;

private:
    void save(const QList<stRecentFile> &files);

    QString m_file;
};

#endif
