#ifndef DOCUMENT_MANAGER_KWDOCMANAGER_H
#define DOCUMENT_MANAGER_KWDOCMANAGER_H

#include <mutex>

#include <QHash>
#include <QMultiMap>

#include "document/IKWDocManager.h"

class KWDocument;
class KWHttpFile;
class QThread;

// The one manager of a process. It is the parent of its documents.
class KWDocManager : public IKWDocManager {
    Q_OBJECT
public:
    KWDocManager();
    ~KWDocManager() override;

    IKWDocument *findDocument(const QString &name) override;
    IKWDocument *findStream(const QString &name) override;
    IKWDocument *documentIn(const QString &path, IKWDocument *except) override;
    QList<IKWDocument *> documentsInFile(const QString &real) const;
    IKWDocument *sameFile(const KWDocument *document) const; // another one of that name
    IKWDocument *finishOpening(
        const char *operation, const QString &name, KWDocument *document, int code, int *result);
    void giveUp(KWDocument *document); // that this has or not
    bool awaitOpenings();              // false: a drive answers no more
    IKWDocument *open(const QString &name, int *result) override;
    KWOpening *beginOpening(const QString &path) override;
    void breakOffOpening() override;
    QString lastReason() override { return m_lastReason; }
    IKWDocument *openByStream(const QString &name, const QByteArray &data, int *result) override;
    IKWDocument *newDocument(int kind, QSizeF pageSizeMM) override;
    IKWHttpFile *createHttpFile(QObject *parent) override;
    IKWDocComplianceCheck_Ofd *createComplianceCheck(QObject *parent) override;
    void close(IKWDocument *document) override;
    QString engineVersion() override;

    bool convertToOfd(const QString &source, const QString &target, const QString &pages) override;
    bool checkDocument(const QString &path) override;
    bool OFD2PDF(const QString &source, const QString &target, int embedFonts, const QString &pages,
        float dpi) override;
    int documentConvert(const QString &source, const QString &target, const QString &sourceSuffix,
        const QString &targetSuffix, int embedFonts, const QString &pages, float dpi) override;
    bool docConvertFromMutilFile(
        const QString &target, const QString &sourceKind, const QStringList &sources) override;
    bool combineOfd(
        const QString &source, const QString &target, const QString &pages, int position) override;
    bool converToGraySeal(const QString &source, const QString &target) override;
    bool exportImageResources(const QString &path, const QString &folder, const QString &pages) override;
    int filePageCount(const QString &path, bool allDocuments = false) override;
    bool mayExport(const QString &path, bool allDocuments = false) override;
    QString forbiddenIn(const QString &path) override;
    QDate lastDayOf(const QString &path) override;
    bool documentSplit(const QString &source, const QString &target, const QString &sourceSuffix,
        const QString &pages) override;

private:
    bool permitsExport(const QString &path, bool allDocuments);
    int openUrl(const QString &name, KWDocument **document);
    void keep(const QString &name, KWDocument *document);

    QMultiMap<QString, KWDocument *> m_documents; // by the name they were opened under
    int m_newDocuments = 0;
    std::mutex m_grantedLock;
    // What open documents have said of exporting them, by file and by place in their package.
    QHash<QString, QHash<int, bool>> m_granted;
    QHash<QString, QByteArray> m_parts; // stamps of what was cut out of files that were granted
    QList<QThread *> m_openings;        // run, whoever waits for them
    KWHttpFile *m_awaited = nullptr;    // while open() waits for it
    QString m_lastReason;
};

#endif
