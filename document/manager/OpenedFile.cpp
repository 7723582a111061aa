/*
 * Finds out the kind of a file from its suffix and first bytes, makes the matching document and
 * opens it. openFile() turns away what is missing or no plain file, openExisting() then chooses
 * between the picture reader and the engine, and the result goes to the thread that will own it.
 */
#include "document/manager/OpenedFile.h"

#include <QFile>
#include <QFileInfo>

#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/KWDocKinds.h"
#include "document/image/KWDocument_Img.h"
#include "document/model/KWDocName.h"
#include "document/pdf/KWDocument_Pdf.h"

static const int firstPages = 10;

// Many a document bears the suffix of another kind: then its content counts.
static int kindOf(const QString &fileName, const QByteArray &head)
{
    const int named = docKindOfName(fileName);
    // An unknown suffix stays unknown whatever the bytes say. "a.pdf" that begins with PK\3\4
    // gives "ofd" and counts as OfdDocument.
    const QString suffix = named == UnknownDocument ? QString() : docSuffixOfBytes(head);
    return suffix.isEmpty() ? named : docKindOfName(QLatin1Char('.') + suffix);
}

static QByteArray headOf(const QString &path)
{
    QFile file(path);
    // Enough for the longest known start, the five bytes of "%PDF-". A file that cannot be read
    // gives no bytes, so its suffix decides.
    return file.open(QIODevice::ReadOnly) ? file.read(16) : QByteArray();
}

KWDocument *newForBytes(const QString &fileName, const QByteArray &head)
{
    const int kind = kindOf(fileName, head);
    if (isPictureKind(kind))
        return new KWDocument_Img(nullptr);
    if (kind == PdfDocument)
        return new KWDocument_Pdf(nullptr, nullptr);
    return kind == OfdDocument ? new KWFixedDocument(nullptr, nullptr) : nullptr;
}

static int openExisting(const QString &name, const QString &path, KWDocument **document)
{
    if (isPictureKind(kindOf(path, headOf(path)))) {
        *document = new KWDocument_Img(nullptr);
        return (*document)->openLocalFile(name) ? IKWDocManager::Opened : IKWDocManager::CannotLoad;
    }
    const kwpw_ops *engine = kwEngine();
    kwpw_document *handle = nullptr;
    engine->open_document(name.toUtf8().constData(), &handle, 0);
    const int type = engine->document_get_type(handle);
    if (type >= KWPW_TYPE_OFD && type <= KWPW_TYPE_OFD_A) {
        *document = new KWFixedDocument(handle, nullptr);
    } else if (type == KWPW_TYPE_PDF) {
        *document = new KWDocument_Pdf(handle, nullptr);
    } else { // such as a book, whose pages would have to be laid out first
        // No document has taken the handle over, so it is closed here.
        engine->close_document(handle);
        return IKWDocManager::UnknownFormat;
    }
    // A locked document is handed over all the same. The qualified call passes by any override.
    if ((*document)->isLocked()) {
        (*document)->KWDocument::openLocalFile(name); // its names alone
        return IKWDocManager::Encrypted;
    }
    int box[4]; // the engine reads the head of a page once
    for (int page = 1; page <= firstPages && page <= engine->count_pages(handle); ++page)
        engine->get_page_box(handle, page, 0, box);
    return (*document)->openLocalFile(name) ? IKWDocManager::Opened : IKWDocManager::CannotLoad;
}

int openFile(const QString &name, QThread *home, KWDocument **document)
{
    const QString path = plainDocName(name);
    const QFileInfo file(path);
    if (!file.exists())
        return IKWDocManager::NoSuchFile;
    if (!file.isFile()) // a pipe would be waited for
        return IKWDocManager::UnknownFormat;
    // Should the file change during the reading, the older stamp is kept and foreignFile() can
    // notice the difference.
    const QByteArray stamp = fileStamp(path); // before it is read
    const int result = openExisting(name, path, document);
    // There may be a document even with CannotLoad, and the caller owns it then too. Moving comes
    // last, since Qt lets an object be pushed only from the thread it lives in.
    if (*document) {
        (*document)->rememberFile(stamp);
        (*document)->moveToThread(home);
    }
    return result;
}
