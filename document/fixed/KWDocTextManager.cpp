/*
 * Searches, reads and selects the text of pages, handing it out as lists of characters with their
 * rectangles. A search keeps its state in m_hit and the members beside it: searchStart begins or
 * continues, step moves on and crosses pages through searchFrom, and searchEnd frees the hits.
 * Selection works on texts kept in m_selectedTexts, which stay loaded until the anchor moves or
 * the pages end. Masks are applied to results and never to these kept texts, so new masks take
 * effect at once.
 */
#include "document/fixed/KWDocTextManager.h"

#include <algorithm>

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

// Reads up to count glyphs, beginning with the one numbered first. It ends early if the engine
// runs out of glyphs.
static stTextChars readCharacters(int number, kwpw_page *page, kwpw_text *text, int first, int count)
{
    const kwpw_ops *engine = kwEngine();
    stTextChars characters;
    characters.reserve(count);
    kwpw_char *glyph = engine->text_get_glyph(page, text, first);
    for (int i = 0; glyph && i < count; ++i, glyph = engine->text_next_glyph(page, text, glyph)) {
        stTextChar character;
        float left = 0, top = 0, width = 0, height = 0;
        if (engine->text_glyph_geometry(
                page, glyph, &character.code, &left, &top, &width, &height, &character.objectId)
            != KWPW_OK)
            continue;
        character.page = number;
        // Counts skipped glyphs, too, so that the index stays the engine's own number. If first is
        // 5 and the second glyph has no geometry, the indexes run 5, 7, 8; position in the list
        // and index then differ.
        character.index = first + i;
        character.rect = QRectF(double(left), double(top), double(width), double(height));
        character.turn = engine->text_glyph_turn(page, glyph);
        characters.append(character);
    }
    return characters;
}

static stTextChars hitCharacters(int number, kwpw_page *page, kwpw_text *text, kwpw_hit *hit)
{
    int start = 0, length = 0;
    if (kwEngine()->search_hit_range(hit, &start, &length) != KWPW_OK)
        return stTextChars();
    stTextChars characters = readCharacters(number, page, text, start, length);
    // A hit is numbered from 0 on its own, not by its place on the page.
    for (int i = 0; i < characters.size(); ++i)
        characters[i].index = i;
    return characters;
}

// Between the texts of two pages.
static void appendSeparator(stTextChars *characters, int page)
{
    // The list must not be empty, since the separator is a copy of its last character. After one
    // ending at x 90 with top 20 and height 12 it becomes a strip 1 wide at 90, 20, with the next
    // index.
    stTextChar separator = characters->last();
    separator.rect = QRectF(separator.rect.right(), separator.rect.top(), 1, separator.rect.height());
    separator.page = page;
    separator.code = 13;
    ++separator.index;
    characters->append(separator);
}

KWDocTextManager::KWDocTextManager(KWFixedDocument *document)
    : IKWDocTextManager(document)
    , m_document(document)
{
    // Hits and kept texts refer to the pages, so both are given up before these are used no more.
    connect(document, &KWFixedDocument::pagesEnd, this, [this] {
        searchEnd();
        releaseTextCache();
    });
}

void KWDocTextManager::setMasks(const QVector<stDispMask> &masks)
{
    const std::lock_guard<std::mutex> lock(m_lock);
    m_masks = masks;
}

// They are of one page.
stTextChars KWDocTextManager::besideMasks(stTextChars characters)
{
    if (characters.isEmpty())
        return characters;
    // The rectangles are copied under the lock, which is free again while the characters are
    // tested.
    QVector<QRectF> covered;
    {
        const std::lock_guard<std::mutex> lock(m_lock);
        for (const stDispMask &mask : qAsConst(m_masks))
            if (mask.page == characters.first().page)
                covered.append(mask.rect);
    }
    // The centre decides. A character from x 10 to 20 stays beside a mask that begins at 16, as
    // its centre is 15, but goes if the mask begins at 14 and covers its height.
    const auto isCovered = [&covered](const stTextChar &character) {
        return std::any_of(covered.cbegin(), covered.cend(),
            [&](const QRectF &rect) { return rect.contains(character.rect.center()); });
    };
    if (!covered.isEmpty())
        characters.erase(std::remove_if(characters.begin(), characters.end(), isCovered), characters.end());
    return characters;
}

// Continues the running search if text and options are the same, otherwise starts anew; the
// direction alone may change without a restart. With a search begun on page 1 and a hit on page 4,
// asking with 1 or 4 steps on, while 2 starts again there. An empty text returns nothing and
// leaves a running search as it is.
stTextChars KWDocTextManager::searchStart(
    const QString &text, int page, bool wholeWord, bool caseSensitive, bool backward)
{
    KW_DEBUG(KWLogFileOperator,
        QStringLiteral("searchStart(%1,%2,%3,%4) start")
            .arg(page)
            .arg(wholeWord)
            .arg(caseSensitive)
            .arg(backward));
    if (text.isEmpty())
        return stTextChars();
    // Callers ask again with the page they began on, or with the one that shows the hit.
    if (m_hit && text == m_text && wholeWord == m_wholeWord && caseSensitive == m_caseSensitive
        && (page == m_askedPage || page == m_hitPage))
        return step(backward);
    searchEnd();
    m_text = text;
    m_wholeWord = wholeWord;
    m_caseSensitive = caseSensitive;
    m_askedPage = page;
    return searchFrom(page, backward);
}

// Goes page by page in the given direction until one has a hit, without wrapping round at either
// end. The caller must have called searchEnd, since m_hit is overwritten here without being freed.
stTextChars KWDocTextManager::searchFrom(int page, bool backward)
{
    const kwpw_ops *engine = kwEngine();
    for (; page >= 1 && page <= m_document->pageCount(); page += backward ? -1 : 1) {
        kwpw_page *data = m_document->d->shownPageData(page);
        kwpw_text *text = nullptr;
        if (engine->page_load_text(data, &text) != KWPW_OK)
            continue;
        m_hit = engine->search_text(m_document->d->handle(), text, m_text.toUtf8().constData(), m_wholeWord,
            m_caseSensitive, backward);
        m_hitPage = page;
        // The characters are read before the page's text is dropped. The hit itself is kept for
        // step.
        const stTextChars characters = hitCharacters(m_hitPage, data, text, m_hit);
        engine->page_drop_text(data, text);
        if (m_hit)
            return characters;
    }
    return stTextChars();
}

stTextChars KWDocTextManager::step(bool backward)
{
    if (!m_hit)
        return stTextChars();
    const kwpw_ops *engine = kwEngine();
    // Held apart from m_hit: when there is no further hit, the old one is still needed by
    // searchEnd to free them.
    kwpw_hit *next = backward ? engine->search_prev_hit(m_hit) : engine->search_next_hit(m_hit);
    if (!next) {
        const int page = m_hitPage + (backward ? -1 : 1);
        // Frees the hits but leaves text and options, which searchFrom needs for the next page.
        searchEnd();
        return searchFrom(page, backward);
    }
    m_hit = next;
    kwpw_page *data = m_document->d->shownPageData(m_hitPage);
    // searchFrom has dropped the text, so it is loaded again to read the characters of this hit.
    kwpw_text *text = nullptr;
    engine->page_load_text(data, &text);
    const stTextChars characters = hitCharacters(m_hitPage, data, text, m_hit);
    engine->page_drop_text(data, text);
    return characters;
}

void KWDocTextManager::searchEnd()
{
    if (!m_hit)
        return;
    kwEngine()->search_drop_hits(m_document->d->handle(), m_hit);
    m_hit = nullptr;
}

QList<stTextChars> KWDocTextManager::searchAllText(const QString &text, bool wholeWord, bool caseSensitive)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("searchAllText()"));
    QList<stTextChars> hits;
    // Otherwise an equal search still running would be continued from its hit instead of beginning
    // on page 1.
    searchEnd();
    for (stTextChars hit = searchStart(text, 1, wholeWord, caseSensitive, false); !hit.isEmpty();
         hit = step(false))
        hits.append(hit);
    return hits;
}

// Works with hits of its own and leaves the running search alone. hasText is written only if the
// text could be loaded, so the caller has to set it beforehand.
QList<stTextChars> KWDocTextManager::searchPage(
    int page, const QString &text, bool wholeWord, bool caseSensitive, bool *hasText)
{
    const kwpw_ops *engine = kwEngine();
    KWDocumentUse use(m_document->d);
    kwpw_page *data = use && !text.isEmpty() ? m_document->d->shownPageData(page) : nullptr;
    kwpw_text *characters = nullptr;
    QList<stTextChars> hits;
    if (!data || engine->page_load_text(data, &characters) != KWPW_OK)
        return hits;
    if (hasText)
        *hasText = engine->text_count_glyphs(data, characters) > 0;
    kwpw_hit *first = engine->search_text(
        m_document->d->handle(), characters, text.toUtf8().constData(), wholeWord, caseSensitive, false);
    for (kwpw_hit *hit = first; hit; hit = engine->search_next_hit(hit)) {
        const stTextChars found = hitCharacters(page, data, characters, hit);
        // One covered character is enough to leave out the whole hit: of five, four would remain,
        // and the sizes differ.
        if (besideMasks(found).size() == found.size())
            hits.append(found);
    }
    engine->search_drop_hits(m_document->d->handle(), first);
    engine->page_drop_text(data, characters);
    return hits;
}

// Returns the page's text without what masks cover. An empty list can mean a failure, an empty
// page or a hidden one; readable is false only for a failure on a page that is not hidden.
stTextChars KWDocTextManager::getText(int page, bool *readable)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("getText(%1)").arg(page));
    KWDocumentUse use(m_document->d);
    kwpw_page *data = use ? m_document->d->shownPageData(page) : nullptr;
    kwpw_text *text = nullptr;
    const bool read = data && kwEngine()->page_load_text(data, &text) == KWPW_OK;
    if (readable)
        *readable = read || m_document->hiddenPages().contains(page); // nobody is to know of those
    if (!read)
        return stTextChars();
    const stTextChars characters = readCharacters(
        page, data, text, 0, kwEngine()->text_count_glyphs(data, text));
    kwEngine()->page_drop_text(data, text);
    return besideMasks(characters);
}

stTextChars KWDocTextManager::getAllText()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("getAllText()"));
    stTextChars characters;
    const int count = m_document->pageCount();
    for (int page = 1; page <= count; ++page) {
        characters += getText(page);
        // Each page but the last is followed by a separator once there is some text. If page 2 of
        // 3 is empty, two separators stand between the texts of 1 and 3.
        if (page < count && !characters.isEmpty())
            appendSeparator(&characters, page);
    }
    return characters;
}

stTextChars KWDocTextManager::getText(int page, QPoint point, int length, bool backward)
{
    const stTextChars characters = getText(page);
    for (int hit = 0; hit < characters.size(); ++hit) {
        if (!characters[hit].rect.toRect().contains(point))
            continue;
        // Backwards, the character at the point is the last one returned: hit 10 with length 4
        // gives 7 to 10, and hit 1 gives just 0 and 1. Forwards, at least one character is
        // returned and mid stops at the end of the page.
        const int first = backward ? qMax(0, hit - length + 1) : hit;
        return characters.mid(first, backward ? hit - first + 1 : qMax(1, length));
    }
    return stTextChars();
}

// Loads a page's text on first use and keeps it with its page. The reference points into
// m_selectedTexts and is void after releaseTextCache.
const KWDocTextManager::PageText &KWDocTextManager::selectedText(int page)
{
    static const PageText none;
    if (m_document->hiddenPages().contains(page)) // since it was read, perhaps
        return none;
    PageText &kept = m_selectedTexts[page];
    // A page that could not be had is tried again next time. One whose text failed to load is not;
    // it stays empty until the cache is released.
    if (kept.page)
        return kept;
    KWDocumentUse use(m_document->d);
    kept.page = use ? m_document->d->shownPageData(page) : nullptr;
    if (kept.page && kwEngine()->page_load_text(kept.page, &kept.text) == KWPW_OK)
        kept.characters = readCharacters(
            page, kept.page, kept.text, 0, kwEngine()->text_count_glyphs(kept.page, kept.text));
    return kept;
}

void KWDocTextManager::readForSelection(int page)
{
    // Tells the next selection with a new anchor to keep the cache, which would otherwise be
    // thrown away just before use.
    m_readAhead = true;
    selectedText(page);
}

void KWDocTextManager::releaseTextCache()
{
    // Entries without a text have nothing to give back to the engine.
    for (const auto &kept : m_selectedTexts)
        if (kept.second.text)
            kwEngine()->page_drop_text(kept.second.page, kept.second.text);
    m_selectedTexts.clear();
    m_boxSelect = m_readAhead = false;
}

// A drag that begins beside the text selects a rectangle, one that begins on it follows the lines.
// The point 0, 0 counts as beside it; a page without loaded text gives false.
bool KWDocTextManager::startsBox(int page, QPoint point)
{
    if (point.isNull())
        return true;
    const PageText &text = selectedText(page);
    const float place[2] = { float(point.x()), float(point.y()) };
    return text.text && kwEngine()->text_point_on_text(text.page, text.text, place) != 1;
}

stTextChars KWDocTextManager::between(int page, const QPoint *start, const QPoint *end)
{
    const PageText &text = selectedText(page);
    // Gives null for a missing point and otherwise fills the caller's array, which must outlive
    // the call to the engine.
    const auto coordinates = [](const QPoint *point, float place[2]) -> const float * {
        if (!point)
            return nullptr;
        place[0] = float(point->x());
        place[1] = float(point->y());
        return place;
    };
    float from[2], to[2];
    int first = -1, last = -1;
    stTextChars characters;
    if (!text.text
        || kwEngine()->text_select(
               text.page, text.text, coordinates(start, from), coordinates(end, to), &first, &last)
            <= 0)
        return characters;
    // Both ends are included. Indexes are compared, not positions in the list, because skipped
    // glyphs leave gaps.
    for (const stTextChar &character : text.characters)
        if (character.index >= first && character.index <= last)
            characters.append(character);
    return characters;
}

// Called again and again while a selection grows from a fixed start. Cache and kind of selection
// are decided once for each anchor, then reused while only the end moves.
stTextChars KWDocTextManager::getText(
    int startPage, QPoint start, int endPage, QPoint end, bool *boxSelect, const stTextChars &)
{
    if (startPage != m_anchorPage || start != m_anchor) {
        if (!m_readAhead)
            releaseTextCache();
        // Reading ahead counts for one new anchor; the next one clears the cache again. This and
        // the release have to come before startsBox, which fills the cache.
        m_readAhead = false;
        m_anchorPage = startPage;
        m_anchor = start;
        m_boxSelect = startsBox(startPage, start);
    }
    if (boxSelect)
        *boxSelect = m_boxSelect;

    stTextChars characters;
    if (startPage == endPage && m_boxSelect) {
        // The drag may go in any direction: from 50, 80 to 20, 100 the box starts at 20, 80 and is
        // 30 wide and 20 high.
        const QRect box(QPoint(qMin(start.x(), end.x()), qMin(start.y(), end.y())),
            QSize(qAbs(end.x() - start.x()), qAbs(end.y() - start.y())));
        for (const stTextChar &character : selectedText(startPage).characters)
            if (character.rect.toRect().intersects(box))
                characters.append(character);
        return besideMasks(characters);
    }
    if (startPage == endPage)
        return besideMasks(between(startPage, &start, &end));

    // A rectangle spans no pages: from here on the selection flows.
    if (startPage > endPage) {
        std::swap(startPage, endPage);
        std::swap(start, end);
    }
    for (int page = qMax(1, startPage); page <= qMin(endPage, m_document->pageCount()); ++page) {
        // A missing point leaves that side open. From page 3 to 5, page 3 is taken from start, 4
        // whole and 5 up to end.
        const stTextChars part = besideMasks(
            between(page, page == startPage ? &start : nullptr, page == endPage ? &end : nullptr));
        // Skipped before the separator is added, so an empty page between two others leaves one
        // separator, not two.
        if (part.isEmpty())
            continue;
        if (!characters.isEmpty())
            appendSeparator(&characters, page);
        characters += part;
    }
    return characters;
}
