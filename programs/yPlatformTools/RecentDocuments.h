// The documents that the user handed to the reader last, newest first, kept in a file.
#ifndef PROGRAMS_YPLATFORMTOOLS_RECENTDOCUMENTS_H
#define PROGRAMS_YPLATFORMTOOLS_RECENTDOCUMENTS_H

#include <functional>

#include <QString>
#include <QVector>

struct RecentDocument {
    QString path, time; // yyyy-MM-dd hh:mm:ss
};

class RecentDocuments {
public:
    explicit RecentDocuments(const QString &file); // one that cannot be read is an empty list

    const QVector<RecentDocument> &entries() const { return m_entries; }
    void add(const QString &path); // as opened now
    void remove(const QString &path);
    void clear();

private:
    void read();
    void change(const std::function<void()> &operation);
    void append(const RecentDocument &document);
    void save() const;

    const QString m_file;
    QVector<RecentDocument> m_entries;
};

#endif
