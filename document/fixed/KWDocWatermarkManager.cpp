/*
 * Writes watermarks into a document through the engine, or keeps them in one of two lists for the
 * screen and for printing. Both lists share one lock, and readers get copies, so that no engine
 * call runs while it is held. Marks written into the open document set its modified flag, while
 * listed ones leave it untouched. The screen's list can also be written into a separate exported
 * file, with its page numbers translated to those of the export.
 */
#include "document/fixed/KWDocWatermarkManager.h"

#include "base/KWLog.h"
#include "document/fixed/KWAnnotKinds.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/KWPng.h"

static bool write(kwpw_document *document, const KWWatermarkParam &param)
{
    const kwpw_ops *engine = kwEngine();
    const QByteArray pages = param.pages.toUtf8(), creator = param.creator.toUtf8();
    // A type that is neither picture nor text reaches no engine call and so ends as a failure.
    kwpw_result result = KWPW_BAD_ARGUMENT;
    if (param.type == PictureMark) {
        const QByteArray file = kwPngOrPhoto(param.image.toImage());
        result = engine->add_picture_watermark(document,
            param.tiled ? KWPW_ANNOT_TILED_WATERMARK : KWPW_ANNOT_PICTURE_WATERMARK, file.constData(),
            file.size(), param.image.width(), param.image.height(), param.alignment, param.offsetX,
            param.offsetY, param.opacity, param.scale, param.rotation, pages.constData(), nullptr,
            creator.constData(), !param.aboveContent);
    } else if (param.type == TextMark) {
        // The engine gets eight hex digits with a fixed FF in front: red goes from "#ff0000"
        // through "FF0000" to "#FFFF0000". HexRgb leaves out the colour's own alpha; transparency
        // travels in param.opacity.
        const QByteArray color = param.color.name(QColor::HexRgb).mid(1).toUpper().prepend("#FF").toUtf8();
        result = engine->add_text_watermark(document,
            param.tiled ? KWPW_ANNOT_TILED_WATERMARK : KWPW_ANNOT_TEXT_WATERMARK,
            param.text.toUtf8().constData(), param.fontName.toUtf8().constData(), param.fontSize,
            param.alignment, param.offsetX, param.offsetY, param.opacity, param.scale, param.rotation,
            color.constData(), pages.constData(), nullptr, creator.constData(), !param.aboveContent);
    }
    return result == KWPW_OK;
}

KWDocWatermarkManager::KWDocWatermarkManager(KWFixedDocument *document)
    : IKWDocWatermarkManager(document)
    , m_document(document)
{
}

bool KWDocWatermarkManager::addWatermark(const KWWatermarkParam &param, int kind)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addWatermark(%1)").arg(kind));
    if (kind == 0) {
        const bool written = write(m_document->d->handle(), param);
        if (written)
            m_document->changeDocStatus(true);
        return written;
    }
    // Whatever is neither 0 nor 1 lands in the print list. The document has not changed, so its
    // status stays as it is.
    std::lock_guard<std::mutex> lock(m_lock);
    (kind == 1 ? m_runtime : m_print).append(param);
    return true;
}

bool KWDocWatermarkManager::writeTraces(const QString &file, const QVector<int> &pages, const QString &target)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_document *copy = nullptr;
    bool done = engine->open_document(file.toUtf8().constData(), &copy, 0) == KWPW_OK;
    // The loop runs over a copy of the list, and each trace is a copy too, so its page range can
    // be rewritten without touching what the screen shows.
    for (KWWatermarkParam trace : runtimeWatermarks()) {
        const QVector<int> marked = m_document->parsePageDesc(trace.pages);
        QStringList numbers;
        // Position i in `pages` is page i + 1 of the file. With pages 3, 5 and 8 exported, a trace
        // meant for 5 and 8 gets "2,3".
        for (int i = 0; i < pages.size(); ++i) {
            if (marked.contains(pages[i]))
                numbers.append(QString::number(i + 1));
        }
        trace.pages = numbers.join(QLatin1Char(','));
        const bool shows = trace.type == PictureMark ? !trace.image.isNull() : !trace.text.isEmpty();
        // A trace that meets none of these pages, or has no picture or text, is passed over and is
        // no failure. After a failure nothing more is written, but the copy is still closed below.
        done = done && (numbers.isEmpty() || !shows || write(copy, trace));
    }
    done = done && engine->save_document_as(copy, target.toUtf8().constData()) == KWPW_OK;
    engine->close_document(copy);
    return done;
}

bool KWDocWatermarkManager::clearWatermark()
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("clearWatermark()"));
    const kwpw_ops *engine = kwEngine();
    if (engine->document_has_watermark(m_document->d->handle()) != 1)
        return false;
    bool deleted = false;
    for (int page = 1; page <= m_document->pageCount(); ++page) {
        kwpw_annot *next = nullptr;
        for (kwpw_annot *annot = engine->page_first_annot(m_document->d->getPageData(page)); annot;
             annot = next) {
            // The successor is read before the deletion, since the annotation can't be asked for
            // it afterwards.
            next = engine->annot_next(annot);
            const int kind = engine->annot_get_kind(annot);
            if ((kind == KWPW_ANNOT_OTHER_WATERMARK || isWatermark(kind))
                && engine->page_delete_annot(annot) == KWPW_OK)
                deleted = true;
        }
    }
    // One deleted mark is enough for success, even if another could not be removed.
    if (deleted)
        m_document->changeDocStatus(true);
    return deleted;
}

void KWDocWatermarkManager::clearRuntimeWatermarks()
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_runtime.clear();
}

void KWDocWatermarkManager::clearPrintWatermarks()
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_print.clear();
}

QList<KWWatermarkParam> KWDocWatermarkManager::runtimeWatermarks()
{
    std::lock_guard<std::mutex> lock(m_lock);
    // The copy is made before the lock is released, so the caller can go through it while others
    // append or clear.
    return m_runtime;
}

QList<KWWatermarkParam> KWDocWatermarkManager::printWatermarks()
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_print;
}
