/*
 * Does for a document what needs no knowledge of its kind. Opening sets the names, then
 * rememberFile() keeps a stamp of the file that foreignFile() later compares to notice changes
 * from outside. Hidden pages are kept by number under a lock, and hiddenPageImage() draws the
 * notice in their place. The last functions bring a page onto a print sheet as a picture.
 */
#include "document/model/KWDocument.h"

#include <QPainter>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "document/KWPng.h"
#include "document/KWShownFont.h"
#include "document/model/KWDocName.h"
#include "document/model/KWEngine.h"
#include "engine/table/page_list.h"

KWDocument::KWDocument(QObject *parent)
    : IKWDocument(parent)
{
}

KWDocument::~KWDocument() = default;

void KWDocument::endContent()
{
    emit pagesEnd();
    emit contentEnds();
}

void KWDocument::close()
{
    // The order counts: managers drop their handles while the content is still there, and
    // release() then takes it away.
    endContent();
    release();
}

bool KWDocument::openLocalFile(const QString &path)
{
    m_filePath = m_localFilePath = path;
    m_cloudFileName.clear();
    m_cloudFile = false;
    return true;
}

void KWDocument::learnRealNames()
{
    // The real name keeps the choice of a document, the real file drops it: two documents of one
    // package differ in the first and agree in the second.
    m_realName = realDocName(m_filePath);
    m_realFile = realDocName(plainDocName(m_localFilePath));
}

void KWDocument::rememberFile(const QByteArray &stamp)
{
    learnRealNames();
    m_fileStamp = stamp.isEmpty() ? fileStamp(plainDocName(m_localFilePath)) : stamp;
}

QByteArray KWDocument::foreignFile()
{
    // An address and a temporary document have no file of the user's to watch, and while saving,
    // the changes are our own.
    if (m_cloudFile || m_temporary || m_saving)
        return {};
    const QByteArray now = fileStamp(plainDocName(m_localFilePath));
    // isOvertaken() is asked only when the stamps differ. The new stamp is the answer, an empty
    // one means nothing to report.
    return now == m_fileStamp || !isOvertaken() ? QByteArray() : now;
}

bool KWDocument::openCloudFile(const QString &url, const QString &fileName)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("openCloudFile(%1, %2)").arg(url, fileName));
    m_filePath = m_localFilePath = url;
    m_cloudFileName = fileName;
    m_cloudFile = true;
    m_downloadFinished = false;
    return true;
}

bool KWDocument::setTemporaryName(const QString &name, const QString &path)
{
    m_filePath = name;
    // Without a path only the shown name changes, and the content still comes from the former
    // file.
    if (!path.isEmpty())
        m_localFilePath = path;
    m_temporary = true;
    learnRealNames();
    return true;
}

void KWDocument::setDocumentReadOnly(bool on)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("setDocumentReadOnly(%1)").arg(on));
    m_readOnly = on;
}

void KWDocument::changeDocStatus(bool modified)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("changeDocStatus(%1)").arg(modified));
    m_modified = modified;
    // Adds 1 for true and 0 for false, so the counter never falls when the document is marked
    // unmodified.
    m_changes += modified;
    emit docModified(modified);
}

void KWDocument::setScale(float zoom)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("setScale(%1)").arg(double(zoom)));
    // Written as a negation so that NaN is turned away too, along with zero and negative zooms.
    if (!(zoom > 0) || zoom == m_scale)
        return;
    m_scale = zoom;
    emit scaleChanged(zoom);
}

void KWDocument::setRotate(int degrees)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("setRotate(%1)").arg(degrees));
    // The remainder of a negative number is negative in C++, hence the added 360: -90 becomes 270,
    // and 450 becomes 90. An angle such as 45 is then ignored.
    const int rotation = (degrees % 360 + 360) % 360;
    if (rotation % 90 != 0 || rotation == m_rotation)
        return;
    m_rotation = rotation;
    emit rotateChanged(rotation);
}

QVector<int> KWDocument::parsePageDesc(const QString &pages)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("parsePageDesc(%1)").arg(pages));
    QVector<int> result;
    if (pages.isEmpty()) // a field without a word names no page
        return result;
    // Read once, since another thread may change it: the parser and the vector must go by the same
    // count. Pages count from 1, so the vector has one place more and place 0 is unused.
    const int count = m_pageCount;
    QVector<bool> named(count + 1);
    for (int page : kwpw_parse_pages(pages.toUtf8().constData(), count, true)) {
        // Pages 3, 1, 3 come out as 3, 1: each once, in the order of first mention.
        if (!named[page])
            result.append(page);
        named[page] = true;
    }
    return result;
}

bool KWDocument::visiblePages(const QString &pages, bool visible, const QString &prohibitText)
{
    KW_DEBUG(KWLogFileOperator,
        QStringLiteral("visiblePages(%1,%2,%3)").arg(pages).arg(visible).arg(prohibitText));
    if (m_pageCount == 0)
        return false;
    const QVector<int> named = parsePageDesc(pages);
    if (!visible && named.isEmpty()) // who hides a page that is not there has hidden none
        return false;
    std::lock_guard<std::mutex> lock(m_hiddenLock);
    for (int page : named) {
        // Removed first in both cases, so a page hidden twice is listed once.
        m_hiddenPages.removeOne(page);
        if (!visible)
            m_hiddenPages.append(page);
    }
    // One notice serves all hidden pages, and each call that gets here replaces it, also one that
    // shows pages.
    m_prohibitText = prohibitText;
    return true;
}

void KWDocument::hidePage(int page)
{
    std::lock_guard<std::mutex> lock(m_hiddenLock);
    if (!m_hiddenPages.contains(page))
        m_hiddenPages.append(page);
}

QVector<int> KWDocument::hiddenPages()
{
    std::lock_guard<std::mutex> lock(m_hiddenLock);
    return m_hiddenPages;
}

void KWDocument::renumberHiddenPages(const std::function<int(int)> &newNumber)
{
    std::lock_guard<std::mutex> lock(m_hiddenLock);
    // 0 stands for a page that is gone. The callback runs under the lock and must not ask for
    // hidden pages itself, as the mutex is not recursive.
    for (int &page : m_hiddenPages)
        page = newNumber(page);
    m_hiddenPages.removeAll(0);
}

bool KWDocument::hiddenPageImage(int page, const QRectF &area, double zoom, QImage *image)
{
    QString text;
    {
        // Held only to look and copy the text, so threads that draw do not wait for each other's
        // painting.
        std::lock_guard<std::mutex> lock(m_hiddenLock);
        if (!m_hiddenPages.contains(page))
            return false;
        text = m_prohibitText;
    }
    // True with an untouched image: the page is hidden, but there is no notice to draw.
    if (text.isEmpty())
        return true;
    *image = QImage((area.size() * zoom).toSize(), QImage::Format_RGB32);
    if (image->isNull())
        return true;
    image->fill(Qt::white);
    QPainter painter(image);
    QFont font = shownFont(QStringLiteral("宋体"));
    // 70 points at 96 pixels per inch: 93 pixels at zoom 1. At least 1, because Qt refuses a pixel
    // size of 0.
    font.setPixelSize(qMax(1, qRound(70 * 96 / 72.0 * zoom)));
    painter.setFont(font);
    painter.setPen(QColor(0, 0, 0, 127));
    // The text is centred on the whole page, not on the area, so parts drawn separately fit
    // together. An area that begins at x = 100 puts the page at -200 with zoom 2.
    const QRectF wholePage((-area.topLeft()) * zoom, QSizeF(pageSize(page)) * zoom);
    painter.drawText(wholePage, Qt::AlignCenter | Qt::TextDontClip, text);
    return true;
}

kwpw_sheets *KWDocument::newSheets(const QByteArray &path)
{
    return kwEngine()->new_sheets(nullptr, path.constData());
}

// A picture keeps its own pixels, unless there are far more than paper can show.
bool KWDocument::addToSheet(
    kwpw_sheets *sheets, int page, const KWPrintPageParams &params, const QRectF &place)
{
    KWPrintPageParams own = params;
    // At 90 or 270 degrees the height of the clip lies across the place.
    const bool turned = int(params.rotation) % 180;
    const double across = turned ? params.clip.height() : params.clip.width();
    const double finest = 600 / 72.0;
    // At most 600 pixels per inch of paper: on a place 72 points wide, a clip 2400 across is
    // scaled by 0.25, one of 300 keeps scale 1. The inner qMax guards against dividing by an empty
    // clip.
    own.scale = float(qMin(1.0, finest * place.width() / qMax(1.0, across)));
    // Drawn upright and turned afterwards, or the rotation would count twice.
    own.rotation = 0;
    const QImage picture = printPage(page, own).transformed(QTransform().rotate(double(-params.rotation)));
    return addPictureToSheet(sheets, picture, docType() == JpegPicture ? "JPG" : "PNG", place);
}

static QByteArray packed(const QImage &picture, const char *format)
{
    return kwPacked(picture, format, !qstrcmp(format, "JPG") ? 95 : 80); // of a PNG: quickly packed
}

bool KWDocument::addPictureToSheet(
    kwpw_sheets *sheets, const QImage &picture, const char *format, const QRectF &place)
{
    QByteArray bytes = packed(picture, format ? format : "PNG");
    // Without a format both packings are made and the smaller one wins; a failed JPG is empty and
    // leaves the PNG in place.
    const QByteArray photo = format ? QByteArray() : packed(picture, "JPG");
    if (!photo.isEmpty() && photo.size() < bytes.size())
        bytes = photo;
    const float box[4] = { float(place.left()), float(place.top()), float(place.right()),
        float(place.bottom()) };
    // Bytes that could not be packed never reach the engine, and the caller gets false.
    return !bytes.isEmpty()
        && kwEngine()->sheets_add_picture(sheets, bytes.constData(), bytes.size(), box) == KWPW_OK;
}
