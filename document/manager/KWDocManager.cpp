/*
 * Sets up the engine with the one manager of the process, and has that manager open, find and
 * close documents. A local file, an address and plain bytes differ in how the document gets its
 * content; then finishOpening logs the result and either keeps the document under its name or
 * drops it. Reading a file or bytes goes on beside the window, while an address is awaited in a
 * nested event loop, during which other calls may come in. Closing takes a document out of the map
 * first and frees its content afterwards.
 */
#include "document/manager/KWDocManager.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QEventLoop>
#include <QFile>
#include <QFileInfo>
#include <QGuiApplication>
#include <QPointer>
#include <QThread>
#include <QUrl>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "base/PictureReader.h"
#include "base/ProcessFolder.h"
#include "document/BesideWindow.h"
#include "document/fixed/SignatureProvider.h"
#include "document/image/EnginePicture.h"
#include "document/manager/KWFileOpening.h"
#include "document/manager/OpenedFile.h"
#include "document/model/KWDocName.h"
#include "document/model/KWHttpFile.h"
#include "document/ofd/KWDocComplianceCheck_Ofd.h"
#include "document/pdf/KWDocument_Pdf.h"

static KWDocManager *s_manager = nullptr;

// May be called again: the manager is made once, and later calls hand out the same one. The engine
// is loaded before the first use of kwEngine(), and left folders are cleared before the manager
// exists.
int KW_CreateDocInstane(void **out, IKWGlobalManager *global)
{
    if (global)
        setKwGlobal(global);
    // Without a place for the manager nothing is loaded; the global manager given above stays set.
    if (!out)
        return 0;
    const QString logs = global ? global->userLogPath() : QString();
    loadEngine((logs.isEmpty() ? QDir::tempPath() : logs) + QStringLiteral("/QuorelReadLog"));
    kwEngine()->set_seal_judge(judgeSeal);
    setPictureReader(readEnginePicture);
    if (!s_manager) {
        removeLeftFolders();
        s_manager = new KWDocManager;
    }
    *out = static_cast<IKWDocManager *>(s_manager);
    return 0;
}

// Answers 0 in either case. If an opening still runs after the patience of awaitOpenings, manager
// and engine both stay. Otherwise the manager goes first, with the documents that are its
// children, and the engine after it.
int KW_DestroyDocInstane(void *)
{
    if (s_manager && !s_manager->awaitOpenings())
        return 0; // what reads there needs the engine until the process ends
    delete s_manager;
    s_manager = nullptr;
    setPictureReader(nullptr);
    unloadEngine();
    return 0;
}

namespace {

// "open:a.ofd fail(format error)".
void logResult(const char *operation, const QString &name, int result)
{
    // The result code is the index, so the order here must follow the values of the codes, and a
    // new code needs its text here too.
    const char *ends[] = { "fail(format error)", "fail(url error or filename empty)",
        "fail(url error or filename empty)", "fail(load error)", "fail(file doesn't exist)", "encrypt", "end",
        "fail(too large)" };
    const QString text = QStringLiteral("%1:%2 %3")
                             .arg(QLatin1String(operation), name, QLatin1String(ends[result]));
    if (result == IKWDocManager::Opened)
        KW_DEBUG(KWLogFileOperator, text);
    else
        KW_INFO(KWLogFileOperator, text);
}

// Not those that came from an address or as bytes, whatever they are called.
bool hasFile(IKWDocument *document) { return !document->isCloudFile(); }

// Of a document that has its bytes.
int resultOf(IKWDocument *document)
{
    if (static_cast<KWDocument *>(document)->isLocked()) // the pages of some can be counted all the same
        return IKWDocManager::Encrypted;
    return document->pageCount() > 0 ? IKWDocManager::Opened : IKWDocManager::CannotLoad;
}

} // namespace

KWDocManager::KWDocManager()
    : IKWDocManager(nullptr)
{
}

KWDocManager::~KWDocManager() { waitForEnds(); }

// The name as given is tried first. After that the real names are compared, so that a file opened
// under another spelling of its path is found as well. Streams take no part in that second search;
// they are found by their exact name.
IKWDocument *KWDocManager::findDocument(const QString &name)
{
    if (IKWDocument *document = m_documents.value(name))
        return document;
    const QString real = realDocName(name);
    for (KWDocument *document : qAsConst(m_documents)) {
        if (hasFile(document) && document->realName() == real)
            return document;
    }
    return nullptr;
}

// Null for a null document. Streams are passed over, since their names say nothing of a file.
IKWDocument *KWDocManager::sameFile(const KWDocument *document) const
{
    for (KWDocument *other : m_documents)
        if (document && other != document && hasFile(other) && other->realName() == document->realName())
            return other;
    return nullptr;
}

// A stream that is called like a file loses the folder: it does not lie there.
static QString streamName(const QString &name)
{
    // If /tmp/a.ofd exists, a stream of that name becomes a.ofd. An address, or a name that no
    // file has, stays as it is.
    return !isWebUrl(name) && QFileInfo::exists(plainDocName(name)) ? QFileInfo(name).fileName() : name;
}

IKWDocument *KWDocManager::findStream(const QString &name)
{
    // A file and a stream can share a name in the map, so all its values are looked at and not
    // just the latest.
    for (KWDocument *document : m_documents.values(streamName(name))) {
        if (!hasFile(document))
            return document;
    }
    return nullptr;
}

IKWDocument *KWDocManager::documentIn(const QString &path, IKWDocument *except)
{
    for (IKWDocument *document : documentsInFile(realDocName(plainDocName(path)))) {
        if (document != except)
            return document;
    }
    return nullptr;
}

QList<IKWDocument *> KWDocManager::documentsInFile(const QString &real) const
{
    QList<IKWDocument *> found;
    for (KWDocument *document : qAsConst(m_documents)) {
        if (hasFile(document) && !document->localFilePath().isEmpty() && document->realFile() == real)
            found.append(document);
    }
    return found;
}

void KWDocManager::keep(const QString &name, KWDocument *document)
{
    m_documents.insert(name, document);
    // The key must follow the name of the document, or lookups by name would miss it. The old key
    // is searched by value, because the signal does not bring it along.
    connect(document, &IKWDocument::rename, this, [this, document] {
        const QString before = m_documents.key(document);
        m_documents.remove(before, document);
        m_documents.insert(document->filePath(), document);
        KW_DEBUG(KWLogFileOperator, QStringLiteral("rename(%1,%2)").arg(before, document->filePath()));
    });
}

IKWDocument *KWDocManager::open(const QString &name, int *result)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("open(%1)").arg(name));
    KWDocument *document = nullptr;
    int code = UnknownFormat;
    if (isWebUrl(name))
        code = openUrl(name, &document);
    else
        workBesideWindow([&] { code = openFile(name, thread(), &document); });
    return finishOpening("open", name, document, code, result);
}

// The thread is listed from before its start until its finished signal, which lets awaitOpenings
// wait for it whatever becomes of the returned opening.
KWOpening *KWDocManager::beginOpening(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("beginOpening(%1)").arg(path));
    auto *opening = new KWFileOpening(this, path);
    QThread *const worker = opening->worker();
    m_openings.append(worker);
    connect(worker, &QThread::finished, this, [this, worker] {
        m_openings.removeOne(worker);
        worker->deleteLater();
    });
    worker->start();
    return opening;
}

bool KWDocManager::awaitOpenings()
{
    const int patience = 2000; // milliseconds
    // One deadline for all: if the first thread takes 1500 ms, the others have 500 ms left
    // together. With no openings the answer is true at once.
    const QDeadlineTimer end(patience);
    return std::all_of(
        m_openings.begin(), m_openings.end(), [&](QThread *worker) { return worker->wait(end); });
}

// The common end of open() and openByStream(). An encrypted document is kept like an opened one,
// so the caller gets a document along with the code Encrypted and must look at both. For other
// codes the document, if there is one, is deleted and null returned.
IKWDocument *KWDocManager::finishOpening(
    const char *operation, const QString &name, KWDocument *document, int code, int *result)
{
    if (result)
        *result = code;
    logResult(operation, name, code);
    if (code == Opened || code == Encrypted) {
        document->setParent(this);
        // A further document of the same file may only be read. Streams are exempt, having no file
        // to share.
        if (hasFile(document) && sameFile(document))
            document->onlyRead();
        keep(name, document);
        return document;
    }
    if (document)
        document->deleteLater();
    return nullptr;
}

// What the download is called. Where the server says nothing of use, its content tells the kind.
static QString nameOfDownload(const QString &given, const QString &address, const QByteArray &head)
{
    // A name whose kind is known stays as it is. If the name is "download" and the bytes tell pdf,
    // the result is "download.pdf"; without a name, the last part of the address takes its place.
    // If the bytes tell nothing either, an empty name stays empty and openUrl ends with
    // NoFileName.
    const QString suffix = docKindOfName(given) == UnknownDocument ? docSuffixOfBytes(head) : QString();
    if (suffix.isEmpty())
        return given;
    const QString name = given.isEmpty() ? QUrl(address).fileName() : given;
    return (name.isEmpty() ? QStringLiteral("文档") : name) + QLatin1Char('.') + suffix;
}

// Waits until the document shows something: that is its end, but for a package written in reading order. The
// rest of such a package comes in while the user reads.
int KWDocManager::openUrl(const QString &name, KWDocument **document)
{
    QString address = plainDocName(name);
    const QList<QPair<QString, QString>> headers = takeHeaders(&address);
    m_lastReason.clear();
    KWHttpFile *transfer = new KWHttpFile(this);
    // The event loop below can let another open() in. The transfer awaited so far is put aside and
    // restored at the end, so breakOffOpening reaches the innermost one.
    KWHttpFile *outer = m_awaited;
    m_awaited = transfer;
    QPointer<KWHttpFile> alive(transfer);
    QEventLoop loop;
    int result = NothingCame;
    // A signal may come before the loop runs, and quitting a loop that does not run yet has no
    // effect. Hence waiting decides whether it is entered at all. The other flag tells whether the
    // transfer still has something to bring.
    bool waiting = true, loading = true;
    const auto stop = [&](int code) {
        result = code;
        waiting = false;
        loop.quit();
    };
    // The loop is the context of these connections: they hold references to local variables and
    // must end with this call.
    connect(transfer, &KWHttpFile::dataArrived, &loop, [&](const QByteArray &piece) {
        // Once a piece has been refused, later ones must not make a document after all.
        if (!*document && waiting) {
            const QString fileName = nameOfDownload(transfer->fileName(), address, piece);
            if (fileName.isEmpty())
                return stop(NoFileName);
            *document = newForBytes(fileName, piece);
            if (!*document)
                return stop(UnknownFormat);
            (*document)->setParent(this);
            (*document)->openCloudFile(name, fileName);
        }
        if (*document && (*document)->urlAppendData(piece) && (*document)->pageCount() > 0)
            stop(Opened);
    });
    connect(transfer, &KWHttpFile::downloadFinished, &loop, [&] {
        loading = false;
        // Without a document the earlier result stands: NothingCame if no data arrived, or the
        // reason why the first piece was refused.
        if (!*document)
            stop(result);
        else
            stop((*document)->urlDownloadFinished() ? resultOf(*document) : CannotLoad);
    });
    connect(transfer, &KWHttpFile::openURLError, &loop, [&] {
        loading = false;
        m_lastReason = transfer->reason();
        stop(transfer->grewTooLarge() ? TooLarge : NothingCame);
    });
    // The transfer is a child of the manager, so deleting the manager wakes the loop too.
    connect(transfer, &QObject::destroyed, &loop, &QEventLoop::quit);
    transfer->startDownload(address, headers);
    // Only a caller that keeps the user in a modal window can have input go on.
    if (waiting)
        loop.exec(
            QGuiApplication::modalWindow() ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents);
    if (!alive) { // the manager went while this waited, and the document with it
        *document = nullptr;
        return NothingCame;
    }
    m_awaited = outer;
    // Either the transfer has ended or its document is of no use; just a package that is still
    // coming in goes on below.
    if (!loading || result != Opened) {
        transfer->deleteLater();
        return result;
    }
    // From here on the transfer belongs to the document and goes when that is deleted. The
    // connections above end with the loop, so the rest of the data is passed on directly.
    KWDocument *loaded = *document;
    transfer->setParent(loaded);
    connect(transfer, &KWHttpFile::dataArrived, loaded, &IKWDocument::urlAppendData);
    connect(transfer, &KWHttpFile::downloadFinished, loaded, &IKWDocument::urlDownloadFinished);
    connect(transfer, &KWHttpFile::openURLError, loaded, [this, transfer, loaded] {
        m_lastReason = transfer->reason();
        emit loaded->openURLError();
    });
    connect(transfer, &KWHttpFile::downloadFinished, transfer, &QObject::deleteLater);
    connect(transfer, &KWHttpFile::openURLError, transfer, &QObject::deleteLater);
    return Opened;
}

// Raises the transfer's own failure signal, so the wait in openUrl ends the same way as after a
// broken connection. Does nothing while no address is awaited.
void KWDocManager::breakOffOpening()
{
    if (m_awaited)
        emit m_awaited->openURLError();
}

IKWDocument *KWDocManager::openByStream(const QString &given, const QByteArray &data, int *result)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("openByStream(%1)").arg(given));
    const QString name = streamName(given);
    const QString plain = plainDocName(name);
    const QString fileName = isWebUrl(plain) ? QUrl(plain).fileName() : QFileInfo(plain).fileName();
    KWDocument *document = nullptr;
    int code = UnknownFormat;
    workBesideWindow([&] {
        document = newForBytes(fileName, data);
        if (!document)
            return;
        document->openCloudFile(name, fileName);
        code = document->urlAppendData(data) && document->urlDownloadFinished() ? resultOf(document)
                                                                                : CannotLoad;
        // finishOpening makes the manager its parent, and Qt wants both in one thread. An object
        // can be moved away just from the thread it lives in, so this is done here and not after
        // the work.
        document->moveToThread(thread());
    });
    return finishOpening("openByStream", name, document, code, result);
}

// Null for kinds other than OFD and PDF, or when the engine fails. The engine takes whole
// millimetres: 215.9 by 279.4 becomes 216 by 279.
IKWDocument *KWDocManager::newDocument(int kind, QSizeF pageSizeMM)
{
    kwpw_document *handle = nullptr;
    const bool pdf = kind == PdfDocument;
    if ((kind != OfdDocument && !pdf)
        || kwEngine()->create_document(
               &handle, pdf, 0, 0, qRound(pageSizeMM.width()), qRound(pageSizeMM.height()))
            != KWPW_OK)
        return nullptr;
    KWFixedDocument *document = pdf ? new KWDocument_Pdf(handle, this) : new KWFixedDocument(handle, this);
    document->d->readPageCount();
    // The running number gives new documents distinct keys: new:1, new:2 and so on.
    const QString name = QStringLiteral("new:%1").arg(++m_newDocuments);
    document->setTemporaryName(name, QString());
    keep(name, document);
    return document;
}

IKWHttpFile *KWDocManager::createHttpFile(QObject *parent) { return new KWHttpFile(parent); }

IKWDocComplianceCheck_Ofd *KWDocManager::createComplianceCheck(QObject *parent)
{
    return new KWDocComplianceCheck_Ofd(parent);
}

void KWDocManager::close(IKWDocument *document)
{
    auto *closed = static_cast<KWDocument *>(document);
    const QString name = m_documents.key(closed);
    KW_DEBUG(KWLogFileOperator, QStringLiteral("close(%1)").arg(name));
    // A null document, or one that is not in the map, is left alone; a second close therefore does
    // no harm.
    if (!document || m_documents.remove(name, closed) == 0)
        return;
    // Asked after the removal, or the document would find itself. With the last document of a file
    // goes what was said of exporting it, and the next request has to ask the file again.
    if (documentsInFile(closed->realFile()).isEmpty()) { // its drive may answer no more
        const std::lock_guard<std::mutex> lock(m_grantedLock);
        m_granted.remove(closed->realFile());
    }
    giveUp(closed);
}

// Freeing a long document takes its time, and what is drawn of it ends only at its next step.
void KWDocManager::giveUp(KWDocument *document)
{
    document->endContent();
    endBesideWindow([document] {
        document->release();
        document->deleteLater();
    });
}

QString KWDocManager::engineVersion()
{
    const kwpw_library *library = kwEngine()->library_get();
    return library ? QString::fromLatin1(library->version) : QString();
}
