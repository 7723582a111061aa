/*
 * Makes annotations on the pages of a fixed document and looks after its print areas. A new
 * annotation stays in a KWNewAnnot while it gets its box, path, style, date and creator; when a
 * step fails, it is discarded with its holder. Once annot_notify() has succeeded it is released to
 * the document, which is told of the change before addAnnotSuccess goes out. m_style supplies the
 * type and look of what the user draws. Print areas are plain page numbers and rectangles that
 * follow the document's signals.
 */
#include "document/fixed/KWDocAnnotManager.h"

#include <QDateTime>
#include <QPointer>
#include <QSet>

#include "base/KWLog.h"
#include "document/fixed/KWAnnotKinds.h"
#include "document/fixed/KWAnnotObjects.h"
#include "document/fixed/KWAnnotOutline.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/TurnedPlace.h"

// What becomes of an annotation that its KWNewAnnot still holds at the end: it is taken off the
// page.
void KWAnnotDiscard::operator()(kwpw_annot *annot) const { kwEngine()->page_delete_annot(annot); }

KWDocAnnotManager::KWDocAnnotManager(KWFixedDocument *document)
    : IKWDocAnnotManager(document)
    , m_document(document)
{
    connect(document, &KWFixedDocument::pagesEnd, this, [this] { m_annots.clear(); }); // their handles end
    // Print areas hold no handles, so pagesEnd leaves them alone.
    connect(document, &KWFixedDocument::contentEnds, this, [this] { m_printAreas.clear(); });
    connect(document, &IKWDocument::pagesRenumbered, this, [this](const std::function<int(int)> &newNumber) {
        // Backwards, so that a removal doesn't shift the entries still to come. A number below 1
        // drops the area: if 2 becomes 0 and 3 becomes 2, the area of page 3 moves to 2 and that
        // of page 2 goes.
        for (int i = m_printAreas.size() - 1; i >= 0; --i) {
            m_printAreas[i].page = newNumber(m_printAreas[i].page);
            if (m_printAreas[i].page < 1)
                m_printAreas.remove(i);
        }
    });
    connect(document, &IKWDocument::pageTurned, this, [this](int page, int degrees) {
        for (PrintArea &area : m_printAreas) {
            if (area.page == page)
                area.rect = turnedPlace(area.rect, degrees, m_document->pageSize(page));
        }
    });
}

kwpw_page *KWDocAnnotManager::pageData(int page) { return m_document->d->getPageData(page); }

// ---- making one ----

static KWNewAnnot newAnnot(kwpw_page *page, int annotType, const QRectF &box)
{
    // A null page gives a null annotation, which callers treat as failure. One that can't get its
    // box is discarded at once.
    KWNewAnnot annot(page ? kwEngine()->page_create_annot(page, kwEngineKindOf(annotType)) : nullptr);
    if (annot && !kwSetAnnotRect(annot.get(), box))
        annot.reset();
    return annot;
}

KWNewAnnot KWDocAnnotManager::create(int page, int annotType, const QRectF &box)
{
    return newAnnot(pageData(page), annotType, box);
}

KWNewAnnot KWDocAnnotManager::draw(int page, int annotType, const KWAnnotOutline &outline)
{
    // Checked before create(), so points without a figure put nothing on the page.
    if (outline.path.isEmpty())
        return nullptr;
    KWNewAnnot annot = create(page, annotType, outline.box());
    if (annot && kwEngine()->annot_set_path(annot.get(), outline.path.constData()) != KWPW_OK)
        annot.reset();
    return annot;
}

bool KWDocAnnotManager::date(kwpw_annot *annot)
{
    return kwEngine()->annot_set_last_mod_date(annot, QDateTime::currentSecsSinceEpoch(), 0) == KWPW_OK;
}

bool KWDocAnnotManager::sign(kwpw_annot *annot)
{
    // addMasks() doesn't ask for a style, so the creator may be empty here.
    const QString creator = m_style ? m_style->creator : QString();
    return date(annot) && kwEngine()->annot_set_creator(annot, creator.toUtf8().constData()) == KWPW_OK;
}

bool KWDocAnnotManager::applyStyle(kwpw_annot *annot)
{
    // m_style is read without a check, so callers make sure of it first. The stroke takes three
    // parts of the colour; alpha is set apart, as opacity.
    const KWEngineColor color(m_style->color);
    return kwEngine()->annot_set_stroke_color(annot, color.parts, 3) == KWPW_OK
        && kwSetOpacity(annot, m_style->color.alphaF())
        && kwEngine()->annot_set_line_width(annot, float(m_style->linewidth)) == KWPW_OK;
}

kwpw_annot *KWDocAnnotManager::keep(KWNewAnnot annot, int page, int announcedType)
{
    // On failure annot is still owned here and is discarded with the call, so callers have nothing
    // to undo.
    if (!annot || kwEngine()->annot_notify(annot.get()) != KWPW_OK)
        return nullptr;
    return announce(std::move(annot), page, announcedType);
}

kwpw_annot *KWDocAnnotManager::announce(KWNewAnnot annot, int page, int announcedType)
{
    // Released before the signals go out; from here on, nothing in this function would discard it.
    kwpw_annot *kept = annot.release();
    if (announcedType == AnnotPrintMask || announcedType == AnnotDisplayMask)
        m_document->masksAdded();
    else
        m_document->contentChanged();
    emit addAnnotSuccess(page, announcedType);
    return kept;
}

// ---- what is drawn with the mouse or a pen ----

bool KWDocAnnotManager::addAnnotation(const QVector<QPointF> &points, int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addAnnotation() start"));
    if (points.isEmpty() || !m_style)
        return false;
    const int type = m_style->type;
    const QPointF from = points.first(), to = points.last();
    const QRectF box = QRectF(from, to).normalized();
    KWNewAnnot annot;
    // Masks take no style, so their case leaves this true; a null annot is caught after the
    // switch.
    bool written = true;
    {
        KWDocumentUse use(m_document->d); // nobody draws the page between the steps, which would have to wait
        switch (type) {
        case AnnotPrintMask:
        case AnnotDisplayMask:
            m_document->judgeSeals();
            annot = from == to ? nullptr : kwDrawMask(pageData(page), type, box);
            break;
        case AnnotTextBox:
            annot = points.size() < 2 ? nullptr : writeTextBox(page, box);
            written = bool(annot);
            break;
        case AnnotNoteBox:
            annot = writeNoteBox(page, points);
            written = annot && kwSetOpacity(annot.get(), m_style->color.alphaF());
            break;
        case AnnotIncreaseSpace:
        case AnnotReduceSpace:
        case AnnotMoveBack:
        case AnnotMoveForward:
        case AnnotInsertion:
            // The mark hangs on the first point alone, rounded to whole px.
            annot = drawRevision(page, type, from.toPoint());
            written = annot && applyStyle(annot.get());
            break;
        default:
            // A type that kwShapeOutline() doesn't draw gives an empty outline, hence a null annot
            // and the result false.
            annot = draw(page, type, kwShapeOutline(type, points));
            written = annot && applyStyle(annot.get());
        }
        // The chain stops at the first failure, so the engine is notified only of an annotation
        // that is styled and signed.
        written = annot && written && sign(annot.get()) && kwEngine()->annot_notify(annot.get()) == KWPW_OK;
    }
    if (!written)
        return false;
    // The KWDocumentUse ended with the block above, so listeners don't run within it.
    announce(std::move(annot), page, type);
    KW_DEBUG(KWLogAnnot, QStringLiteral("addAnnotation() end"));
    return true;
}

// Leaves signing and annot_notify() to the caller. The box is the rectangle itself, without the
// room that KWAnnotOutline::box() adds. The fill takes all four parts of the colour, and only a
// print mask is set invisible.
KWNewAnnot kwDrawMask(kwpw_page *page, int maskKind, const QRectF &rect, const QColor &color)
{
    if (maskKind != AnnotPrintMask && maskKind != AnnotDisplayMask && maskKind != AnnotKeywordMask)
        return nullptr;
    const KWEngineColor fill(color);
    KWNewAnnot annot = newAnnot(page, maskKind, rect);
    if (!annot
        || kwEngine()->annot_set_rectangle_path(
               annot.get(), float(rect.left()), float(rect.top()), float(rect.right()), float(rect.bottom()))
            != KWPW_OK
        || kwEngine()->annot_set_fill_color(annot.get(), fill.parts, 4) != KWPW_OK
        || (maskKind == AnnotPrintMask && kwEngine()->annot_set_invisible(annot.get()) != KWPW_OK))
        return nullptr;
    return annot;
}

bool KWDocAnnotManager::addMasks(const QVector<QPair<int, QRectF>> &places, int maskKind)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addMasks(%1)").arg(places.size()));
    QSet<int> masked;
    // Stays false if work() comes back without having run the steps.
    bool all = false;
    // This manager may be gone when work() returns; its members and signals must not be touched
    // then.
    const QPointer<KWDocAnnotManager> alive(this);
    m_document->work(QStringLiteral("正在添加遮罩"), [&] {
        all = true;
        m_document->judgeSeals();
        for (const auto &place : places) {
            // Rounded to whole px first: a place from (10.1, 20.2) to (10.4, 20.3) shrinks to one
            // point, gets no mask and makes the result false. The remaining places are still
            // tried.
            const QPoint from = place.second.topLeft().toPoint(), to = place.second.bottomRight().toPoint();
            KWNewAnnot mask = from == to
                ? nullptr
                : kwDrawMask(pageData(place.first), maskKind, QRectF(from, to).normalized());
            if (mask && sign(mask.get()) && kwEngine()->annot_notify(mask.get()) == KWPW_OK) {
                mask.release(); // the document's
                masked.insert(place.first);
            } else {
                all = false;
            }
        }
    });
    if (!alive)
        return false;
    if (!masked.isEmpty())
        m_document->masksAdded();
    // One signal for a page however many masks it got, also when others failed: masks on pages 1,
    // 1 and 2 give two signals.
    for (int page : qAsConst(masked))
        emit addAnnotSuccess(page, maskKind);
    return all;
}

bool KWDocAnnotManager::addWacom(const QString &path, const QRectF &rect, int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addWacom() start"));
    if (path.isEmpty() || !m_style)
        return false;
    KWAnnotOutline outline;
    outline.path = path.toUtf8();
    // The path comes ready-made, so points serves only to give box() the corners of rect. Such an
    // outline is not fit for mapped(), which needs a point for each pair of numbers.
    outline.points = rect;
    const KWEngineColor color(m_style->color);
    KWNewAnnot annot = draw(page, AnnotTablet, outline);
    // keep() comes last in the chain, so annot is still held here, and discarded, when an earlier
    // step fails.
    if (!annot || kwEngine()->annot_set_fill_color(annot.get(), color.parts, 3) != KWPW_OK
        || !applyStyle(annot.get()) || !sign(annot.get()) || !keep(std::move(annot), page, AnnotTablet))
        return false;
    KW_DEBUG(KWLogAnnot, QStringLiteral("addWacom() end"));
    return true;
}

bool KWDocAnnotManager::addLinkAnnot(
    const QVector<QPoint> &points, int page, int linkKind, const QString &target, const QString &resource)
{
    // linkKind is the index: 1 gives a URI and takes target, 3 a movie and takes resource. Numbers
    // outside 0 to 4 become KWPW_ACTION_MISSING, with target.
    static const kwpw_action_kind actions[] = { KWPW_ACTION_GOTO, KWPW_ACTION_URI, KWPW_ACTION_SOUND,
        KWPW_ACTION_MOVIE, KWPW_ACTION_GOTOA };
    KW_DEBUG(KWLogAnnot, QStringLiteral("addLinkAnnot() start"));
    if (points.size() < 2 || !m_style || points.first() == points.last())
        return false;
    const int action = linkKind >= 0 && linkKind < 5 ? actions[linkKind] : KWPW_ACTION_MISSING;
    const QByteArray value = (linkKind >= 2 && linkKind <= 4 ? resource : target).toUtf8();
    KWNewAnnot annot = create(page, AnnotLink, QRectF(points.first(), points.last()).normalized());
    if (!annot
        || kwEngine()->annot_set_link_action(annot.get(), action, KWPW_EVENT_CLICK, value.constData())
            != KWPW_OK
        || !date(annot.get()) || kwEngine()->annot_set_creator(annot.get(), "QuorelReader") != KWPW_OK
        || !keep(std::move(annot), page, AnnotLink))
        return false;
    KW_DEBUG(KWLogAnnot, QStringLiteral("addLinkAnnot() end"));
    return true;
}

// ---- print areas ----

QMap<int, QList<QRectF>> KWDocAnnotManager::allPrintAreas()
{
    QMap<int, QList<QRectF>> areas;
    // The map sorts by page; areas of one page keep the order of m_printAreas.
    for (const PrintArea &area : m_printAreas)
        areas[area.page].append(area.rect);
    return areas;
}

int KWDocAnnotManager::printAreaAt(int page, QPointF point)
{
    // Where areas overlap, the first in the list wins. The index holds only until the list
    // changes, as a removal shifts the ones behind it.
    for (int i = 0; i < m_printAreas.size(); ++i)
        if (m_printAreas[i].page == page && m_printAreas[i].rect.contains(point))
            return i;
    return -1;
}

void KWDocAnnotManager::removePrintArea(int index)
{
    // The -1 of printAreaAt() may be passed in as it is and removes nothing.
    if (index >= 0 && index < m_printAreas.size())
        m_printAreas.remove(index);
}
