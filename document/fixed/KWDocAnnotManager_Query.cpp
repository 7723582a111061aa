// Finding annotations and deleting them.
#include "document/fixed/KWDocAnnotManager.h"

#include <algorithm>

#include <QDateTime>

#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/BesideWindow.h"
#include "document/fixed/KWAnnotKinds.h"
#include "document/fixed/KWAnnotObjects.h"
#include "document/fixed/KWFixedDocument.h"

// The engine's 0 or less means that no date is there. The invalid QDateTime keeps that apart from
// the first second of 1970.
QDateTime KWDocAnnotManager::changedAt(kwpw_annot *annot)
{
    const qint64 date = kwEngine()->annot_get_last_mod_date(annot);
    return date > 0 ? QDateTime::fromSecsSinceEpoch(date) : QDateTime();
}

// Copies what the engine says now, so later changes do not show in the result. The handle in it is
// the live one, and the page is taken from the caller instead of being asked for.
stAnnotProp KWDocAnnotManager::describe(kwpw_annot *annot, int page)
{
    const kwpw_ops *engine = kwEngine();
    const KWAnnotKind &kind = kwAnnotKind(engine->annot_get_kind(annot));
    stAnnotProp info;
    info.creator = QString::fromUtf8(engine->annot_get_creator(annot));
    info.remark = QString::fromUtf8(engine->annot_get_remark(annot));
    info.modified = timeToText(changedAt(annot));
    info.typeName = QString::fromUtf8(kind.name);
    info.page = page;
    // Goes by the hidden flag, the one that setAnnotVisable() turns. Whatever is not clearly
    // hidden counts as visible.
    info.visible = engine->annot_is_hidden(annot) != 1;
    info.handle = annot;
    info.annotType = kind.type;
    info.onText = kind.traits & (AnnotTrait::MarksText | AnnotTrait::Revision);
    info.rect = kwAnnotRect(annot);
    return info;
}

// ---- lists ----

QList<stAnnotProp> KWDocAnnotManager::loadAnnot(int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("loadAnnot(%1) start").arg(page));
    QList<stAnnotProp> annots;
    // The engine links the annotations of a page in a chain that ends with null. Watermarks are
    // part of it and are left out here.
    for (kwpw_annot *annot = kwEngine()->page_first_annot(pageData(page)); annot;
         annot = kwEngine()->annot_next(annot))
        if (!isWatermark(kwEngine()->annot_get_kind(annot)))
            annots.append(describe(annot, page));
    KW_DEBUG(KWLogAnnot, QStringLiteral("loadAnnot(%1) end").arg(page));
    return annots;
}

// Holds the document for the whole listing, because the filter below still asks the engine through
// the handles. If the document cannot be had, the list is empty.
QList<stAnnotProp> KWDocAnnotManager::listAnnots(int page)
{
    KWDocumentUse use(m_document->d); // their handles stay meanwhile
    QList<stAnnotProp> annots = use ? loadAnnot(page) : QList<stAnnotProp>();
    const auto isNone = [](const stAnnotProp &annot) {
        return kwEngine()->annot_get_kind(annot.handle) == KWPW_ANNOT_OTHER_WATERMARK;
    };
    // remove_if moves the entries that stay to the front in their order, and erase cuts off the
    // rest.
    annots.erase(std::remove_if(annots.begin(), annots.end(), isNone), annots.end());
    return annots;
}

// The old copy goes first, so a second call does not double it. Each listAnnots() takes the
// document anew, which leaves it free between two pages.
void KWDocAnnotManager::loadAllAnnot()
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("loadAllAnnot() start"));
    m_annots.clear();
    for (int page = 1; page <= m_document->pageCount(); ++page)
        m_annots += listAnnots(page).toVector();
    KW_DEBUG(KWLogAnnot, QStringLiteral("loadAllAnnot() end"));
}

// Goes through the page one by one, watermarks included, and ends at the first match. Without one
// the entry is default-made, and pageOfAnnot() tells that by its handle.
stAnnotProp KWDocAnnotManager::getAnnotInfoById(int page, int id)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("getAnnotInfoById(%1,%2) start").arg(page).arg(id));
    for (kwpw_annot *annot = kwEngine()->page_first_annot(pageData(page)); annot;
         annot = kwEngine()->annot_next(annot))
        if (kwEngine()->annot_get_id(annot) == id)
            return describe(annot, page);
    return stAnnotProp();
}

int KWDocAnnotManager::pageOfAnnot(int id, int told)
{
    const int count = m_document->pageCount(), farthest = 300; // each page looked at takes its time
    // A hint outside the document is pulled to its nearest page, so the search begins at a real
    // one.
    told = qBound(1, told, count);
    // Searches outwards from the hint, as a moved annotation is likely near it. With hint 5 of 8
    // pages it looks at 5, then 4 and 6, 3 and 7, 2 and 8, and 1. From 300 pages away on it gives
    // up and returns 0.
    for (int distance = 0; distance < qMin(count, farthest); ++distance)
        for (const int page : { told - distance, told + distance })
            if (page >= 1 && page <= count && getAnnotInfoById(page, id).handle)
                return page;
    return 0;
}

// The other one of two marks that say where a text was moved.
kwpw_annot *KWDocAnnotManager::otherEnd(kwpw_annot *annot)
{
    // Null is welcome here and counts as no type, so deleteAnnot() need not check before it asks.
    const int type = annot ? kwAnnotKind(kwEngine()->annot_get_kind(annot)).type : int(AnnotNone);
    if (type != AnnotMovedOut && type != AnnotMovedIn)
        return nullptr;
    // A missing or unreadable id becomes 0, and then no page is searched.
    const int id = getAnnotParam(annot, QStringLiteral("ConnectID")).toInt();
    // The parameter counts pages from 0 and pageOfAnnot() from 1, hence the one added. It is only
    // a hint: the text may have gone to another page since.
    const int page = id ? pageOfAnnot(id, getAnnotParam(annot, QStringLiteral("index")).toInt() + 1) : 0;
    return page ? getAnnotInfoById(page, id).handle : nullptr;
}

// ---- at a point ----

kwpw_annot *KWDocAnnotManager::at(double x, double y, int page)
{
    kwpw_page *data = pageData(page);
    kwpw_annot *annot = data ? kwEngine()->page_annot_at_point(data, float(x), float(y)) : nullptr;
    return annot && !isWatermark(kwEngine()->annot_get_kind(annot)) ? annot : nullptr;
}

// Both out parameters may be null, and they stay untouched when nothing is found.
kwpw_annot *KWDocAnnotManager::annotAt(double x, double y, int page, QRectF *rect, int *annotType)
{
    kwpw_annot *annot = at(x, y, page);
    if (annot && rect)
        *rect = kwAnnotRect(annot);
    if (annot && annotType)
        *annotType = kwAnnotKind(kwEngine()->annot_get_kind(annot)).type;
    return annot;
}

bool KWDocAnnotManager::annotInfoAt(double x, double y, int page, stAnnotProp *info, bool readOnlyToo)
{
    if (!m_document->d->answersSoon(page)) // asked wherever the pointer goes
        return false;
    kwpw_annot *annot = at(x, y, page);
    if (!annot || (!readOnlyToo && kwEngine()->annot_is_read_only(annot) == 1))
        return false;
    const stAnnotProp found = describe(annot, page);
    // What is not visible is not reported, except for print masks, which must still be found by
    // the pointer. On each refusal info keeps its old content.
    if (kwEngine()->annot_is_visible(annot) != 1 && found.annotType != AnnotPrintMask)
        return false;
    if (info)
        *info = found;
    return true;
}

// Reads the parameter that addPreSealAnnot() writes; with no annotation at the point it is empty.
QString KWDocAnnotManager::sealIdAt(double x, double y, int page)
{
    kwpw_annot *annot = at(x, y, page);
    return annot ? getAnnotParam(annot, QStringLiteral("sealID")) : QString();
}

bool KWDocAnnotManager::hasDisplayMasks()
{
    bool any = false;
    // The lambda writes to a local variable that is returned right after, so this needs
    // workBesideWindow() to come back only when the work is done.
    workBesideWindow([&] { any = kwEngine()->document_has_screen_masks(m_document->d->handle()) == 1; });
    return any;
}

bool KWDocAnnotManager::hasMasks()
{
    bool any = false;
    workBesideWindow([&] { any = kwEngine()->document_has_masks(m_document->d->handle()) == 1; });
    return any;
}

// Either all signatures of the document or 0; it does not count those that cover annotations. The
// engine is asked only when there are signatures at all.
int KWDocAnnotManager::signaturesOnAnnots()
{
    const int signatures = m_document->signatureCount();
    return signatures && kwEngine()->annots_are_sealed(m_document->d->handle()) ? signatures : 0;
}

// ---- deleting ----

bool KWDocAnnotManager::deleteAnnot(kwpw_annot *annot)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("deleteAnnot() start"));
    QVector<int> pages;
    {
        // Looked up before anything is deleted, since the way to the partner is stored in the
        // annotation itself.
        kwpw_annot *const other = otherEnd(annot);
        KWDocumentUse use(m_document->d); // not while they are listed
        for (kwpw_annot *one : { annot, other }) {
            // The page is asked for first, because the handle is of no use after deleting. If the
            // annotation itself fails or is null, the method ends with nothing deleted; a missing
            // partner or one that will not go is passed over.
            int page = 0;
            if (one && kwEngine()->annot_get_page_no(one, &page) == KWPW_OK
                && kwEngine()->page_delete_annot(one) == KWPW_OK)
                pages.append(page);
            else if (one == annot)
                return false;
        }
    }
    // The document is let go before this, so listeners may list annotations at once.
    m_document->contentChanged();
    for (const int page : qAsConst(pages))
        emit deleteAnnotSuccess(page);
    KW_DEBUG(KWLogAnnot, QStringLiteral("deleteAnnot() end"));
    return true;
}

// Where at() finds nothing or a watermark, it passes null on, and the answer is false.
bool KWDocAnnotManager::deleteAnnot(double x, double y, int page) { return deleteAnnot(at(x, y, page)); }

int KWDocAnnotManager::deleteWhere(int page, const std::function<bool(kwpw_annot *)> &goes)
{
    int deleted = 0;
    // Page 0 widens the range to the whole document; any other number makes it that one page.
    const int first = page ? page : 1, last = page ? page : m_document->pageCount();
    for (int number = first; number <= last; ++number) {
        bool changed = false;
        kwpw_annot *next = nullptr;
        for (kwpw_annot *annot = kwEngine()->page_first_annot(pageData(number)); annot; annot = next) {
            // Taken before deleting, as the chain cannot be followed from an annotation that is
            // gone.
            next = kwEngine()->annot_next(annot);
            changed |= goes(annot) && kwEngine()->page_delete_annot(annot) == KWPW_OK;
        }
        if (!changed)
            continue;
        // A flag, not a count. The signal likewise goes out once for a page, however many
        // annotations it lost.
        deleted = 1;
        m_document->contentChanged();
        emit deleteAnnotSuccess(number);
    }
    return deleted;
}

int KWDocAnnotManager::deleteAnnots(int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("deleteAnnot() All start"));
    // Where the document can be revised, revision marks are kept here and go only through
    // deleteRevise().
    const bool parted = m_document->can(KWDocAbility::Revise);
    const int deleted = deleteWhere(page, [this, parted](kwpw_annot *annot) {
        const int kind = kwEngine()->annot_get_kind(annot);
        // Watermarks, read-only annotations and those with a SignRef stay as well.
        return !isWatermark(kind) && !(parted && isRevision(kwAnnotKind(kind).type))
            && kwEngine()->annot_is_read_only(annot) != 1
            && getAnnotParam(annot, QStringLiteral("SignRef")).isEmpty();
    });
    KW_DEBUG(KWLogAnnot, QStringLiteral("deleteAnnot() All end"));
    return deleted;
}

int KWDocAnnotManager::deleteRevise(int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("deleteRevise() All start"));
    // Goes by the type alone; the read-only flag and SignRef that deleteAnnots() respects are not
    // asked for.
    const int deleted = deleteWhere(page,
        [](kwpw_annot *annot) { return isRevision(kwAnnotKind(kwEngine()->annot_get_kind(annot)).type); });
    KW_DEBUG(KWLogAnnot, QStringLiteral("deleteRevise() All end"));
    return deleted;
}
