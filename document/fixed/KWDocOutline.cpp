/*
 * Mirrors the engine's outline as a tree of QObjects and writes edits back to it. The constructor
 * and follow() call each other down the levels: follow() matches children to engine items by
 * pointer, so known entries keep their identity, and constructs the new ones. Edits go to the
 * engine first; the entries change and contentChanged() is called only when it succeeded. After
 * letGo() an entry has neither item nor document, which the editing methods test before they use
 * either.
 */
#include "document/fixed/KWDocOutline.h"

#include <algorithm>

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

KWDocOutline::KWDocOutline(KWFixedDocument *document, kwpw_outline *item, QObject *parent)
    : IKWDocOutline(parent)
    , m_document(document)
    , m_item(item)
{
    // The root's parent is the manager, so the cast gives null and its depth stays 0; a top-level
    // entry gets 1.
    if (parentEntry())
        m_depth = parentEntry()->m_depth + 1;
    follow();
}

void KWDocOutline::update()
{
    int page = 0, x = 0, y = 0;
    if (!m_stale || !m_item)
        return;
    // Cleared before the call, so a failure is not retried on each page() or position(); the
    // former values stay until follow() marks the entry stale again.
    m_stale = false;
    if (kwEngine()->outline_get_dest(m_document->d->handle(), m_item, &page, &x, &y) == KWPW_OK) {
        m_page = page;
        m_position = QPoint(x, y);
    }
}

bool KWDocOutline::follow()
{
    const kwpw_ops *engine = kwEngine();
    m_stale = true;
    if (m_item) {
        m_title = QString::fromUtf8(engine->outline_get_title(m_item));
        m_expanded = engine->outline_is_expanded(m_item) != 0;
    }
    // Tested after the title is read, so an entry at depth 64 still shows, but its children are
    // not read.
    if (m_depth == 64) // nobody nests so deep but to do harm
        return false;
    // The old list is used up as matches are found; what remains in it has left the engine's tree.
    // With A, B, C here and A, C, D in the engine, A and C are kept, D is constructed, B is let go
    // and the result is true.
    QList<KWDocOutline *> before;
    before.swap(m_children);
    bool changed = false;
    for (kwpw_outline *item = m_item ? engine->outline_first_child(m_item)
                                     : engine->outline_first(m_document->d->handle());
         item; item = engine->outline_next(item)) {
        const auto known = std::find_if(before.begin(), before.end(),
            [item](const KWDocOutline *child) { return child->m_item == item; });
        if (known == before.end()) {
            m_children.append(new KWDocOutline(m_document, item, this));
            changed = true;
            continue;
        }
        m_children.append(*known);
        before.erase(known);
        changed |= m_children.last()->follow();
    }
    for (KWDocOutline *gone : before)
        gone->letGo();
    return changed || !before.isEmpty();
}

void KWDocOutline::letGo()
{
    m_item = nullptr;
    m_document = nullptr;
    for (KWDocOutline *child : m_children)
        child->letGo();
    m_children.clear();
    deleteLater();
}

int KWDocOutline::indexInParent()
{
    KWDocOutline *parent = parentEntry();
    return parent ? parent->m_children.indexOf(this) : -1;
}

IKWDocOutline *KWDocOutline::adopt(kwpw_result result, kwpw_outline *item, int index)
{
    if (result != KWPW_OK || !item)
        return nullptr;
    KWDocOutline *entry = new KWDocOutline(m_document, item, this);
    m_children.insert(index, entry);
    m_document->contentChanged();
    return entry;
}

IKWDocOutline *KWDocOutline::addDown(const QString &title)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addDown%1 start").arg(kwLengthOf(title)));
    // The root has no item either, so it is the document that tells a root in use from one let go.
    if (!m_document || title.isEmpty())
        return nullptr;
    kwpw_document *document = m_document->d->handle();
    const QByteArray text = title.toUtf8();
    kwpw_outline *item = nullptr;
    const kwpw_result result = m_item
        ? kwEngine()->outline_add_child(document, text.constData(), m_item, &item)
        : kwEngine()->outline_add(document, text.constData(), &item);
    return adopt(result, item, m_children.size());
}

IKWDocOutline *KWDocOutline::addNext(const QString &title)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addNext%1 start").arg(kwLengthOf(title)));
    if (!m_item || title.isEmpty())
        return nullptr;
    kwpw_outline *item = nullptr;
    const kwpw_result result = kwEngine()->outline_insert_after(
        m_document->d->handle(), title.toUtf8().constData(), m_item, &item);
    // With this entry at 2, the new one goes to 3; addPrev() would put it at 2 and push this one
    // to 3.
    return parentEntry()->adopt(result, item, indexInParent() + 1);
}

IKWDocOutline *KWDocOutline::addPrev(const QString &title)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addPrev%1 start").arg(kwLengthOf(title)));
    if (!m_item || title.isEmpty())
        return nullptr;
    kwpw_outline *item = nullptr;
    const kwpw_result result = kwEngine()->outline_insert_before(
        m_document->d->handle(), title.toUtf8().constData(), m_item, &item);
    return parentEntry()->adopt(result, item, indexInParent());
}

bool KWDocOutline::rename(const QString &title)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("rename%1").arg(kwLengthOf(title)));
    if (!m_item || title.isEmpty()
        || kwEngine()->outline_rename(m_document->d->handle(), title.toUtf8().constData(), m_item) != KWPW_OK)
        return false;
    m_title = title;
    m_document->contentChanged();
    return true;
}

bool KWDocOutline::moveTo(IKWDocOutline *parent, int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("moveTo(%1)").arg(index));
    auto *target = qobject_cast<KWDocOutline *>(parent);
    if (!m_item || !target || target->m_document != m_document || index < 0)
        return false;
    // The index counts the target's children without this entry. Moving A of A, B, C, D to 2
    // leaves B, C, D, so next is D and the order becomes B, C, A, D. An index past the end gives
    // no next and is cut to the end of the list.
    QList<KWDocOutline *> siblings = target->m_children;
    siblings.removeOne(this);
    KWDocOutline *next = siblings.value(index);
    if (kwEngine()->outline_move(
            m_document->d->handle(), m_item, target->m_item, next ? next->m_item : nullptr)
        != KWPW_OK)
        return false;
    parentEntry()->m_children.removeOne(this);
    target->m_children.insert(qMin(index, siblings.size()), this);
    // parentEntry() and ownership go by the QObject parent, so it must follow the list.
    setParent(target);
    m_document->contentChanged();
    return true;
}

bool KWDocOutline::relocate(int page, QPointF point)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("relocate(%1,%2,%3)").arg(page).arg(point.x()).arg(point.y()));
    if (!m_item
        || kwEngine()->outline_relocate(m_document->d->handle(), m_item, page, int(point.x()), int(point.y()))
            != KWPW_OK)
        return false;
    m_page = page;
    m_position = point.toPoint();
    m_stale = false;
    m_document->contentChanged();
    return true;
}

bool KWDocOutline::remove()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("remove() start"));
    if (!m_item || kwEngine()->outline_delete(m_document->d->handle(), m_item) != KWPW_OK)
        return false;
    // letGo() clears m_document, so it is kept here for the call after it.
    KWFixedDocument *document = m_document;
    parentEntry()->m_children.removeOne(this);
    letGo();
    document->contentChanged();
    return true;
}
