/*
 * Mirrors the engine's tree of custom tags as a tree of objects, each loading its own subtree when
 * it is constructed. The root has no engine item and stands for the top level. Additions and
 * removals go to the engine first and are then repeated in m_children, so both trees keep the same
 * order. letGo() cuts a subtree off from the engine and the document before it is deleted.
 */
#include "document/fixed/KWDocCustomTag.h"

#include <algorithm>

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

KWDocCustomTag::KWDocCustomTag(KWFixedDocument *document, kwpw_customtag *item, QObject *parent)
    : IKWDocCustomTag(parent)
    , m_document(document)
    , m_item(item)
{
    // The root's parent is the manager, not a tag, so its depth stays 0. The depth must be set
    // before loadTag(), which uses it to limit the recursion.
    if (parentItem())
        m_depth = parentItem()->m_depth + 1;
    KWDocCustomTag::loadTag();
}

void KWDocCustomTag::loadTag()
{
    const kwpw_ops *engine = kwEngine();
    // Old children are dropped first, so a second load does not double them. Pointers to them must
    // not be kept.
    while (!m_children.isEmpty())
        deleteChild(0);
    // A tag at depth 64 exists but has no name, text or children here.
    if (!m_document || m_depth == 64) // nobody nests so deep but to do harm
        return;
    read();
    for (kwpw_customtag *child = m_item ? engine->customtag_first_child(m_item)
                                        : engine->customtag_first(m_document->d->handle());
         child; child = engine->customtag_next(child))
        m_children.append(new KWDocCustomTag(m_document, child, this));
}

void KWDocCustomTag::read()
{
    if (!m_item)
        return;
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    m_name = QString::fromUtf8(engine->customtag_get_name(m_item));
    char *text = nullptr;
    engine->customtag_get_text(document, m_item, &text);
    m_text = takeText(text);
    int x = 0, y = 0;
    kwpw_highlight *list = nullptr;
    if (engine->customtag_get_pos(document, m_item, &m_page, &x, &y, &list) != KWPW_OK)
        return;
    m_position = QPoint(x, y);
    m_references.clear();
    // A reference whose rectangle cannot be had is left out, so there may be fewer references than
    // highlights.
    for (kwpw_highlight *item = list; item; item = engine->highlight_next(item)) {
        stTextChar reference;
        float left = 0, top = 0, width = 0, height = 0;
        if (engine->highlight_get_rect(
                document, item, &reference.page, nullptr, &reference.objectId, &left, &top, &width, &height)
            != KWPW_OK)
            continue;
        reference.index = -1;
        reference.rect = QRectF(double(left), double(top), double(width), double(height));
        m_references.append(reference);
    }
    engine->highlight_free(list);
    // The first leads to the place that the tag has.
    std::stable_sort(m_references.begin(), m_references.end(),
        [](const stTextChar &a, const stTextChar &b) { return a.page < b.page; });
}

QRect KWDocCustomTag::objectRect()
{
    // value(0) also works without references. The fractions are cut off, not rounded: a left edge
    // of 10.9 becomes 10.
    const QRectF rect = m_references.value(0).rect;
    return QRect(int(rect.x()), int(rect.y()), int(rect.width()), int(rect.height()));
}

void KWDocCustomTag::refresh(int firstPage)
{
    // After a change at page 3, a tag on page 5 is read again and one on page 2 is not. Children
    // are visited in either case, as they may lie on later pages than their parent.
    if (m_page >= firstPage)
        read();
    for (KWDocCustomTag *child : m_children)
        child->refresh(firstPage);
}

void KWDocCustomTag::letGo()
{
    // Pointers are cleared first, so that until deleteLater() takes effect the methods that change
    // the document return early.
    m_item = nullptr;
    m_document = nullptr;
    while (!m_children.isEmpty())
        deleteChild(0);
    deleteLater();
}

void KWDocCustomTag::deleteChild(int index)
{
    // Removes the object from this tree only; the engine's tag is not touched. Taking it out of
    // the list before letGo() is also what ends the loops that call deleteChild(0).
    if (index >= 0 && index < m_children.size())
        m_children.takeAt(index)->letGo();
}

int KWDocCustomTag::indexInParent() { return parentItem() ? parentItem()->m_children.indexOf(this) : -1; }

IKWDocCustomTag *KWDocCustomTag::adopt(kwpw_result result, kwpw_customtag *item, int index)
{
    // Called on the parent of the new tag, whose place among the children must match the one the
    // engine gave it.
    if (result != KWPW_OK || !item)
        return nullptr;
    KWDocCustomTag *tag = new KWDocCustomTag(m_document, item, this);
    m_children.insert(index, tag);
    m_document->contentChanged();
    return tag;
}

IKWDocCustomTag *KWDocCustomTag::addDown(const QString &name)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addDown%1 start").arg(kwLengthOf(name)));
    if (!m_document || name.isEmpty())
        return nullptr;
    kwpw_document *document = m_document->d->handle();
    const QByteArray text = name.toUtf8();
    kwpw_customtag *item = nullptr;
    // The root has no item to add below, so its new child becomes a tag of the top level.
    const kwpw_result result = m_item
        ? kwEngine()->customtag_add_down(document, m_item, text.constData(), &item)
        : kwEngine()->customtag_add(document, text.constData(), &item);
    return adopt(result, item, m_children.size());
}

IKWDocCustomTag *KWDocCustomTag::addNext(const QString &name)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addNext%1 start").arg(kwLengthOf(name)));
    if (!m_item || name.isEmpty())
        return nullptr;
    kwpw_customtag *item = nullptr;
    const kwpw_result result = kwEngine()->customtag_add_next(
        m_document->d->handle(), m_item, name.toUtf8().constData(), &item);
    // A tag with an item has a tag as parent, so parentItem() is not null here. From index 2, the
    // new tag goes to index 3.
    return parentItem()->adopt(result, item, indexInParent() + 1);
}

IKWDocCustomTag *KWDocCustomTag::addPrev(const QString &name)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addPrev%1 start").arg(kwLengthOf(name)));
    if (!m_item || name.isEmpty())
        return nullptr;
    kwpw_customtag *item = nullptr;
    const kwpw_result result = kwEngine()->customtag_add_prev(
        m_document->d->handle(), m_item, name.toUtf8().constData(), &item);
    // The new tag takes this one's index: from index 2, it becomes 2 and this tag moves to 3.
    return parentItem()->adopt(result, item, indexInParent());
}

bool KWDocCustomTag::relocate(int page, int objectId, bool append)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("relocate(%1,%2,%3)").arg(page).arg(objectId).arg(append));
    if (!m_item
        || kwEngine()->customtag_relate_object(m_document->d->handle(), m_item, page, objectId, append)
            != KWPW_OK)
        return false;
    // The engine works out the new page, position and rectangles, so they are read back rather
    // than derived from the arguments.
    read();
    m_document->contentChanged();
    return true;
}

bool KWDocCustomTag::remove()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("remove() start"));
    if (!m_item || kwEngine()->customtag_remove(m_document->d->handle(), m_item) != KWPW_OK)
        return false;
    // Kept in a local variable because deleteChild() calls letGo() on this tag, which sets
    // m_document to null.
    KWFixedDocument *document = m_document;
    parentItem()->deleteChild(indexInParent());
    document->contentChanged();
    return true;
}
