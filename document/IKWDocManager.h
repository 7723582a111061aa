#ifndef DOCUMENT_IKWDOCMANAGER_H
#define DOCUMENT_IKWDOCMANAGER_H

#include "base/KWExport.h"
#include <QObject>
#include <QSizeF>
#include <QStringList>

struct KWProgress;
class IKWDocComplianceCheck_Ofd;
class IKWDocument;
class IKWGlobalManager;
class IKWHttpFile;

// A file that is being opened beside the window's thread. Who deletes it waits for it no longer.
class KW_EXPORT KWOpening : public QObject {
    Q_OBJECT
public:
    virtual bool isDone() const = 0;
    // Once it is done: an open document that lives in the same file, by whatever name; null.
    virtual IKWDocument *sameFile() const = 0;
    virtual IKWDocument *take(int *result) = 0; // the same, as IKWDocManager::open() answers; once

signals:
    void done();
};

// Opens, creates and closes documents, and works from file to file. The operations from convertToOfd on may
// be called on any thread. Page lists are "1,3,5-8"; empty or beginning with "*" means all.
class KW_EXPORT IKWDocManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocManager(QObject *parent)
        : QObject(parent)
    {
    }

    enum OpenResult {
        UnknownFormat = 0, // or damaged
        NothingCame = 1,   // from the address
        NoFileName = 2,    // of the download
        CannotLoad = 3,
        NoSuchFile = 4,
        Encrypted = 5, // it shows nothing before its encryptManager() has opened it
        Opened = 6,
        TooLarge = 7, // what comes from the address
    };

    // By any name of its file: a link to it, or a relative path.
    virtual IKWDocument *findDocument(const QString &name) = 0;
    // One that came as bytes under this name, which may be that of a file: the two have nothing in common.
    virtual IKWDocument *findStream(const QString &name) = 0;
    // An open document that lives in this file, whichever of the package it shows.
    virtual IKWDocument *documentIn(const QString &path, IKWDocument *except = nullptr) = 0;
    // A document of the caller's own, who closes it. result: an OpenResult; null is allowed. Where the file
    // is open already, the new document may be read but not changed: two would write over each other.
    virtual IKWDocument *open(const QString &name, int *result) = 0;
    virtual KWOpening *beginOpening(const QString &path) = 0; // the same, and goes on at once; no address
    virtual void breakOffOpening() = 0;                       // ends a download that open() waits for
    virtual QString lastReason() = 0;                         // why nothing came from an address, for users
    virtual IKWDocument *openByStream(const QString &name, const QByteArray &data, int *result) = 0;
    // OfdDocument or PdfDocument; it has one blank page
    virtual IKWDocument *newDocument(int kind, QSizeF pageSizeMM) = 0;
    virtual IKWHttpFile *createHttpFile(QObject *parent) = 0;
    virtual IKWDocComplianceCheck_Ofd *createComplianceCheck(QObject *parent) = 0;
    virtual void close(IKWDocument *document) = 0;
    virtual QString engineVersion() = 0;

    virtual bool convertToOfd(const QString &source, const QString &target, const QString &pages) = 0;
    virtual bool checkDocument(const QString &path) = 0; // opens and holds forms
    virtual bool OFD2PDF(
        const QString &source, const QString &target, int embedFonts, const QString &pages, float dpi)
        = 0;
    // 0 done, 1 failed, 2 the source is encrypted
    virtual int documentConvert(const QString &source, const QString &target, const QString &sourceSuffix,
        const QString &targetSuffix, int embedFonts, const QString &pages, float dpi)
        = 0;
    // one document of all pages
    virtual bool docConvertFromMutilFile(
        const QString &target, const QString &sourceKind, const QStringList &sources)
        = 0;
    // negative position: at the end
    virtual bool combineOfd(const QString &source, const QString &target, const QString &pages, int position)
        = 0;
    virtual bool converToGraySeal(const QString &source, const QString &target) = 0;
    virtual bool exportImageResources(const QString &path, const QString &folder, const QString &pages) = 0;
    virtual int filePageCount(const QString &path, bool allDocuments = false) = 0;
    // Whether others may take its content: it permits that and may be read today, or its password was given.
    // The operations here ask it themselves.
    // A package may hold several documents: the first or the open one is asked, or all.
    virtual bool mayExport(const QString &path, bool allDocuments = false) = 0;
    // What its author keeps readers from, for users; so does a package that its pages went into.
    virtual QString forbiddenIn(const QString &path) = 0;
    // The last day on which the file may be read; invalid: there is none.
    virtual QDate lastDayOf(const QString &path) = 0;
    virtual bool documentSplit(
        const QString &source, const QString &target, const QString &sourceSuffix, const QString &pages)
        = 0;
};

// Long operations that this thread begins from now on, on documents or files, tell it how far they are, and
// fail once it is stopped. Null: no more.
KW_EXPORT void watchProgress(KWProgress *progress);

// Why this thread's last operation from file to file failed, for users; empty when it is not known.
KW_EXPORT QString lastFileFailure();

// What its source lacked, for users: the file was made all the same. Hosts get this for a failure.
KW_EXPORT QString lastFileDamage();

// Makes the one manager on first use; always 0.
extern "C" KW_EXPORT int KW_CreateDocInstane(void **out, IKWGlobalManager *global);
// Closes all documents and unloads the engine; always 0.
extern "C" KW_EXPORT int KW_DestroyDocInstane(void *);

#endif
