// The manager's operations from file to file. The engine opens the files itself; any thread may call.
#include <QDateTime>
#include <QFileInfo>
#include <QThread>
#include <QUrlQuery>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/KWProgress.h"
#include "document/IKWDocument.h"
#include "document/manager/KWDocManager.h"
#include "document/model/KWDocName.h"
#include "document/model/KWEngine.h"

// The engine calls this with the pointer given to watchProgress, so the KWProgress must live until
// watching ends. The return value is the answer whether to stop.
static int takeStep(void *user, int done, int total)
{
    auto *progress = static_cast<KWProgress *>(user);
    if (total > 0) { // else it only asks whether to go on
        progress->total = total;
        progress->done = done;
    }
    return progress->stopped;
}

// Null ends the watching.
void watchProgress(KWProgress *progress)
{
    kwEngine()->watch_progress(progress ? takeStep : nullptr, progress);
}

// Kept by thread, like the damage below: operations may run on several at once, and each caller
// asks for the reason of its own.
static thread_local bool isForbidden = false; // what mayExport answered last

// A refusal is told first: the operation then never reached the engine, whose last failure would
// speak of something else. The result is a null string if nothing failed.
QString lastFileFailure()
{
    if (isForbidden)
        return QStringLiteral("其中有文档不允许导出");
    kwpw_result result = KWPW_OK;
    const QString cause = QString::fromUtf8(kwEngine()->get_last_failure(&result));
    return result == KWPW_OK ? QString() : failureReason(result, cause);
}

// Why the last operation on this thread was incomplete; the next one to reach finished()
// overwrites it.
static thread_local QString fileDamage;

QString lastFileDamage() { return fileDamage; }

// Logs how an operation on two files ended.
static bool finished(const char *name, const QString &source, const QString &target, kwpw_result result)
{
    // The engine has done its work by now, since its call is an argument of this one. An old
    // refusal must be cleared before lastFileFailure is asked below, or it would hide the engine's
    // reason.
    isForbidden = false; // not all operations ask
    const QString call = QStringLiteral("%1(%2,%3) ").arg(QLatin1String(name), source, target);
    fileDamage = result == KWPW_INCOMPLETE ? lastFileFailure() : QString();
    if (result == KWPW_OK)
        KW_DEBUG(KWLogFileOperator, call + QStringLiteral("success"));
    else
        KW_INFO(KWLogFileOperator, call + QStringLiteral("fail: ") + lastFileFailure());
    // An incomplete result counts as success for the caller, though the log calls it a failure;
    // lastFileDamage tells the cause.
    return result == KWPW_OK || result == KWPW_INCOMPLETE;
}

// Whoever names neither pages nor one document of a package gets all its documents.
static bool takesAll(const QString &source, const QString &pages)
{
    // For a plain a.ofd, empty pages, "all" or "*" give true and "1-3" gives false. A name that
    // chooses one document of a package gives false whatever the pages.
    return plainDocName(source) == source
        && (pages.isEmpty() || pages.startsWith(QLatin1Char('*')) || pages == QLatin1String("all"));
}

bool KWDocManager::convertToOfd(const QString &source, const QString &target, const QString &pages)
{
    // The right is asked first; without it the engine is not called and no target is written.
    return mayExport(source, takesAll(source, pages))
        && finished("convertToOfd", source, target,
            kwEngine()->convert_to_ofd(
                source.toUtf8().constData(), target.toUtf8().constData(), pages.toUtf8().constData()));
}

bool KWDocManager::checkDocument(const QString &path)
{
    return kwEngine()->check_document(path.toUtf8().constData()) == 0;
}

bool KWDocManager::OFD2PDF(
    const QString &source, const QString &target, int embedFonts, const QString &pages, float dpi)
{
    return documentConvert(
               source, target, QStringLiteral("ofd"), QStringLiteral("pdf"), embedFonts, pages, dpi)
        == 0;
}

// Gives 0 when done, even if incomplete, 2 for an encrypted source, and 1 for a refusal or another
// failure.
int KWDocManager::documentConvert(const QString &source, const QString &target, const QString &sourceSuffix,
    const QString &targetSuffix, int embedFonts, const QString &pages, float dpi)
{
    if (!mayExport(source, takesAll(source, pages)))
        return 1;
    const kwpw_result result = kwEngine()->document_convert_file(source.toUtf8().constData(),
        target.toUtf8().constData(), sourceSuffix.toUtf8().constData(), targetSuffix.toUtf8().constData(),
        embedFonts, pages.toUtf8().constData(), dpi);
    if (finished("documentConvert", source, target, result))
        return 0;
    return result == KWPW_ENCRYPTED ? 2 : 1;
}

bool KWDocManager::docConvertFromMutilFile(
    const QString &target, const QString &sourceKind, const QStringList &sources)
{
    // For a.ofd and b.pdf this is 12 bytes, two names of five with a zero after each. The size
    // must be passed along, because a zero does not mark the end of the list.
    QByteArray files; // each path with its zero byte
    for (const QString &source : sources) {
        // One refused source ends the whole operation before anything is written.
        if (!mayExport(source, true))
            return false;
        files += source.toUtf8() + '\0';
    }
    return finished("docConvertFromMutilFile", sources.join(QLatin1Char(';')), target,
        kwEngine()->document_convert_files(target.toUtf8().constData(),
            QFileInfo(target).suffix().toUtf8().constData(), sourceKind.toUtf8().constData(),
            files.constData(), files.size()));
}

bool KWDocManager::combineOfd(
    const QString &source, const QString &target, const QString &pages, int position)
{
    return mayExport(source)
        && finished("combineOfd", source, target,
            kwEngine()->combine_ofd(target.toUtf8().constData(), source.toUtf8().constData(),
                pages.toUtf8().constData(), position));
}

bool KWDocManager::converToGraySeal(const QString &source, const QString &target)
{
    return mayExport(source, true)
        && finished("converToGraySeal", source, target,
            kwEngine()->convert_to_gray_seal(source.toUtf8().constData(), target.toUtf8().constData()));
}

bool KWDocManager::exportImageResources(const QString &path, const QString &folder, const QString &pages)
{
    return mayExport(path)
        && finished("exportImageResources", path, folder,
            kwEngine()->export_page_images(
                path.toUtf8().constData(), folder.toUtf8().constData(), "", pages.toUtf8().constData()));
}

// An encrypted file counts 0 pages. The first document of a package is current after opening, so
// the loop starts with the second: three of 4, 2 and 5 pages give 11 with allDocuments and 4
// without. Those that cannot be switched to add nothing, and a negative count is taken as 0.
int KWDocManager::filePageCount(const QString &path, bool allDocuments)
{
    kwpw_document *document = nullptr;
    kwEngine()->open_document(path.toUtf8().constData(), &document, 0);
    const bool isProtected = kwEngine()->document_encrypt_type(document) > 0;
    int count = isProtected ? 0 : qMax(0, kwEngine()->count_pages(document));
    const int bodies = allDocuments && !isProtected ? kwEngine()->count_doc_bodies(document) : 1;
    for (int body = 1; body < bodies; ++body)
        if (kwEngine()->switch_doc(document, body) == KWPW_OK)
            count += qMax(0, kwEngine()->count_pages(document));
    kwEngine()->close_document(document);
    return count;
}

// Empty if nothing is forbidden, and also if the file cannot be opened. Lacking either the right
// to edit or the one to annotate gives the first word; if printing is forbidden as well, the two
// are joined.
QString KWDocManager::forbiddenIn(const QString &path)
{
    kwpw_document *document = nullptr;
    QStringList all;
    if (kwEngine()->open_document(path.toUtf8().constData(), &document, 0) == KWPW_OK) {
        if (!kwEngine()->get_perm_edit(document) || !kwEngine()->get_perm_annot(document))
            all.append(QStringLiteral("批注"));
        if (!kwEngine()->get_perm_print(document))
            all.append(QStringLiteral("打印"));
    }
    kwEngine()->close_document(document);
    return all.join(QStringLiteral("和"));
}

// The caller chooses the engine function by a pointer to member, which lets the start and the end
// of the period share this code. The buffer is zeroed and its last byte withheld, so the text
// always ends.
static QDate dayOf(kwpw_document *document, int (*kwpw_ops::*end)(kwpw_document *, char *, int))
{
    char text[30] = {};
    (kwEngine()->*end)(document, text, sizeof text - 1);
    return timeOfPeriod(QString::fromUtf8(text)).date();
}

QDate KWDocManager::lastDayOf(const QString &path)
{
    kwpw_document *document = nullptr;
    kwEngine()->open_document(path.toUtf8().constData(), &document, 0);
    const QDate last = dayOf(document, &kwpw_ops::get_perm_valid_end);
    kwEngine()->close_document(document);
    return last;
}

// Needs both the right to export and a period that holds now.
static bool isExportable(kwpw_document *document)
{
    return kwEngine()->get_perm_export(document) != 0
        && KWValidPeriod{ dayOf(document, &kwpw_ops::get_perm_valid_start),
               dayOf(document, &kwpw_ops::get_perm_valid_end) }
               .holds();
}

// A name ending in ?docIndex=2 gives 2 if plainDocName cuts that ending off. A plain name, or a
// query without a number, gives 0, the first document.
static int placeInPackage(const QString &name)
{
    const bool chosen = plainDocName(name) != name;
    const QUrlQuery query(chosen ? name.mid(name.lastIndexOf(QLatin1Char('?')) + 1) : QString());
    return query.queryItemValue(QStringLiteral("docIndex")).toInt();
}

// Keeps the answer for lastFileFailure on the same thread, so file operations have to ask here and
// not call permitsExport themselves.
bool KWDocManager::mayExport(const QString &path, bool allDocuments)
{
    isForbidden = !permitsExport(path, allDocuments);
    return !isForbidden;
}

// The word of an open document counts, for the user may have given it a password; it speaks for no other one
// of its package. It is asked on its own thread; others go by what it said there.
bool KWDocManager::permitsExport(const QString &path, bool allDocuments)
{
    const QString file = realDocName(plainDocName(path));
    QHash<int, bool> granted;
    // On other threads the map stays empty here, and what was stored earlier is used below.
    if (QThread::currentThread() == thread()) {
        for (IKWDocument *open : documentsInFile(file)) {
            const int its = placeInPackage(open->localFilePath());
            // If one document of a package is open more than once, all of them must agree: a yes
            // and a no make a no.
            granted[its] = granted.value(its, true) && open->grants(KWRight::Exports) && open->isInPeriod()
                && open->hiddenPages().isEmpty();
        }
    }
    const int place = placeInPackage(path);
    {
        // Guards the two maps and is let go before the engine reads the file, which may take long.
        const std::lock_guard<std::mutex> lock(m_grantedLock);
        if (!granted.isEmpty())
            m_granted[file] = granted;
        granted = m_granted.value(file);
        // A stored no settles it. A stored yes does so if just this document is wanted; with
        // allDocuments the others of the package must still be asked.
        if (granted.contains(place) && !(granted[place] && allDocuments))
            return granted[place];
        // The stamp must still match: a part that has changed since it was cut is asked like other
        // files.
        const auto part = m_parts.constFind(file);
        if (part != m_parts.constEnd() && *part == fileStamp(file))
            return true;
    }
    kwpw_document *document = nullptr;
    const kwpw_result opened = kwEngine()->open_document(path.toUtf8().constData(), &document, 0);
    // What is no such document, or is encrypted, is refused for that.
    const bool canTell = opened == KWPW_OK && kwEngine()->document_encrypt_type(document) <= 0;
    const int count = canTell && allDocuments ? kwEngine()->count_doc_bodies(document) : 1;
    // A file that cannot be judged passes here, so that the operation itself fails and gives the
    // proper reason instead of a refusal.
    bool forbidden = canTell && !granted.value(place) && !isExportable(document);
    // What an open document said goes before what the file says. One that cannot be switched to
    // counts as forbidden, and the first refusal ends the search.
    for (int body = 1; body < count && !forbidden; ++body)
        forbidden = granted.contains(body)
            ? !granted[body]
            : kwEngine()->switch_doc(document, body) != KWPW_OK || !isExportable(document);
    kwEngine()->close_document(document);
    if (forbidden)
        KW_INFO(KWLogFileOperator, QStringLiteral("%1 permits no export").arg(path));
    return !forbidden;
}

bool KWDocManager::documentSplit(
    const QString &source, const QString &target, const QString &sourceSuffix, const QString &pages)
{
    // The order matters: the stamp below has to be taken from the part the engine has just
    // written.
    if (!mayExport(source, takesAll(source, pages))
        || !finished("documentSplit", source, target,
            kwEngine()->split_document(source.toUtf8().constData(), target.toUtf8().constData(),
                sourceSuffix.toUtf8().constData(), pages.toUtf8().constData())))
        return false;
    // Whoever has opened a document's rights has opened those of its parts, which may be cut again.
    const QString whole = realDocName(plainDocName(source)), part = realDocName(plainDocName(target));
    const std::lock_guard<std::mutex> lock(m_grantedLock);
    // An unknown file or place gives false here, and the part is then judged by its own rights. As
    // a part is entered under its own name, parts cut from it are entered too.
    if (m_granted.value(whole).value(placeInPackage(source)) || m_parts.contains(whole))
        m_parts[part] = fileStamp(part);
    return true;
}
