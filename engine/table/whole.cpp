/*
 * Gathers what a document has lost and words it for opening, sealing, copying and checking. look
 * asks the document's kind for what is at hand, search reads all pages, and findFor looks into
 * given pages. They share doc->damage: `found` holds what the kind's finders report, `seen` what
 * reading ran into, and both are forgotten when the number of pages changes. What a finder reports
 * while something was refused is not kept, because the document may be sound. textOf turns the
 * remaining losses into one sentence for the user.
 */
#include "engine/table/whole.h"

#include "engine/fitz/progress.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/whole_page.h"
#include "engine/table/kind.h"
#include "engine/table/page_list.h"

#include <algorithm>
#include <set>

namespace {

// "第 2 页、第 5 页有内容缺失；文件末尾缺失": what fares alike stands together. Without those of that kind.
std::string textOf(const kw_losses &found, int but = -1)
{
    // Five places are named for a rule, then the total: with seven, the text lists five and adds
    // "等 7 处" before the rule.
    const size_t most = 5;
    std::vector<std::string> rules;
    for (const kw_loss &one : found)
        if (one.kind != but && std::find(rules.begin(), rules.end(), one.rule) == rules.end())
            rules.push_back(one.rule);
    std::string text;
    for (const std::string &rule : rules) {
        size_t count = 0;
        for (const kw_loss &one : found) {
            if (one.rule != rule || one.kind == but)
                continue;
            if (count < most)
                text += (count ? "、" : text.empty() ? "" : "；") + one.where;
            ++count;
        }
        text += (count > most ? "等 " + std::to_string(count) + " 处" : "") + rule;
    }
    return text;
}

// Once for each place.
void add(const kw_losses &more, kw_losses *found)
{
    // The first loss known for a place wins; a later one there is dropped even if its rule
    // differs. As `found` grows meanwhile, duplicates within `more` go too.
    for (const kw_loss &one : more)
        if (std::none_of(
                found->begin(), found->end(), [&](const kw_loss &known) { return known.where == one.where; }))
            found->push_back(one);
}

void addKnown(const kwpw_document *doc, kw_losses *found)
{
    add(doc->damage.seen, found);
    // The whole file is blamed only when no exact place is known.
    if (doc->damage.torn && found->empty())
        found->push_back({ KW_PAGES_LACK, "有内容已损坏", "文件" });
}

// Draws nothing, but reads what drawing would.
void readPage(fz_context *ctx, kwpw_document *doc, int number)
{
    fz_page *page = doc->kind->load_page(ctx, doc->doc, number);
    fz_display_list *list = nullptr;
    fz_var(list);
    fz_try(ctx)
    {
        if (pdf_page *pdf = pdf_page_from_fz_page(ctx, page)) { // whose streams are unpacked one by one
            kw_check_printed(ctx, pdf);
        } else {
            list = kw_record_whole_page(ctx, page);
            kw_read_pictures(ctx, list);
        }
    }
    fz_always(ctx)
    {
        fz_drop_display_list(ctx, list);
        fz_drop_page(ctx, page);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    // A wrong sum does not end the reading, so it is asked for afterwards and noted against this
    // page.
    if (kw_take_wrong_sum())
        kwpw_note_damage(doc, { KW_PAGES_LACK, "有内容已损坏", kw_page_place(number) });
}

void tryPage(fz_context *ctx, kwpw_document *doc, int number)
{
    fz_try(ctx) readPage(ctx, doc, number);
    fz_catch(ctx)
    {
        const int code = ofd_caught(ctx);
        // These errors tell of the moment and not of the page, so they end the search. Any other
        // error is noted, and the search goes on with the next page.
        if (kw_was_refused() || code == FZ_ERROR_MEMORY || code == OFD_ERROR_TRY_LATER
            || !kw_may_go_on(0, 0))
            fz_rethrow(ctx); // the page may be sound
        kwpw_note_damage(doc, { KW_PAGES_LACK, "无法读取", kw_page_place(number) });
    }
}

// Pages that came in or went have changed the numbers, and may bring damage of their own.
void follow(kwpw_document *doc)
{
    const int pages = kwpw_count_pages(doc);
    // If page 2 of 10 is deleted, a loss noted for page 5 would now name the wrong page, so
    // everything is forgotten, the finished search too.
    if (doc->damage.pages >= 0 && doc->damage.pages != pages)
        doc->damage = {};
    doc->damage.pages = pages;
}

// Reads no more than is at hand.
void look(kwpw_document *doc)
{
    follow(doc);
    // While the kind's count stays the same there is nothing new to find, which keeps repeated
    // calls cheap.
    if (!kwpw_has(doc, &kwpw_kind::find_damage) || doc->damage.count == doc->kind->count_damage(doc))
        return;
    kw_losses found;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) { doc->kind->find_damage(ctx, doc, KW_AT_HAND, &found); });
    if (!kw_was_refused()) // else it may be sound
        add(found, &doc->damage.found);
    doc->damage.count = doc->kind->count_damage(doc); // looking may have found out
}

// False when that was broken off.
bool search(kwpw_document *doc)
{
    kw_losses found;
    // Set by follow, so look has to run before search.
    const int pages = doc->damage.pages;
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        for (int number = 1; number <= pages; ++number) {
            kw_step(ctx, number - 1, pages);
            tryPage(ctx, doc, number);
        }
        doc->kind->find_damage(ctx, doc, KW_ALL, &found);
        kw_refuse_remains(ctx);
    });
    if (!kw_was_refused())
        add(found, &doc->damage.found);
    // A search that was broken off leaves this false, and the next one starts again from page 1;
    // what it found stays, unless something was refused.
    doc->damage.searched = result == KWPW_OK;
    return doc->damage.searched;
}

// What these pages lack, or any may. `result`: whether all of it was found out.
kw_losses findFor(
    kwpw_document *doc, const std::vector<int> &pages, bool copied, kwpw_result *result = nullptr)
{
    if (pages.empty())
        return {};
    look(doc);
    if (!kwpw_has(doc, &kwpw_kind::find_damage)) // pictures and the like: few pages
        kwpw_guard(doc, __func__, [&](fz_context *ctx) {
            // A failure ends this loop, unlike in tryPage; wrong sums met on the way are in `seen`
            // by then.
            for (const int number : pages)
                readPage(ctx, doc, number);
        });
    kw_losses more;
    const kwpw_result end = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // Stored parts are examined only for a copy, since they may have gone along unread.
        if (copied && doc->kind->find_damage)
            doc->kind->find_damage(ctx, doc, KW_STORED, &more);
        if (doc->kind->find_page_damage)
            doc->kind->find_page_damage(ctx, doc, pages, &more);
        kw_refuse_remains(ctx);
    });
    if (result)
        *result = end;
    if (kw_was_refused())
        more.clear();
    add(more, &doc->damage.found);
    kw_losses found = doc->damage.found;
    addKnown(doc, &found);
    // Of 5 pages with 2 and 4 asked for, the places of 1, 3 and 5 are struck out. A loss that
    // names no page, such as one of the whole file, stays, for it may touch any page.
    std::set<std::string> others; // what they lack stays behind
    for (int number = 1; number <= doc->damage.pages; ++number)
        others.insert(kw_page_place(number));
    for (const int number : pages)
        others.erase(kw_page_place(number));
    found.erase(std::remove_if(found.begin(), found.end(),
                    [&](const kw_loss &one) { return others.count(one.where) != 0; }),
        found.end());
    return found;
}

} // namespace

std::string kwpw_damage(kwpw_document *doc)
{
    if (!doc || !doc->doc || (doc->needs_password && !kwpw_is_editable(doc))) // nobody can read it yet
        return {};
    look(doc);
    kw_losses found = doc->damage.found;
    addKnown(doc, &found);
    return textOf(found);
}

std::string kwpw_seal_refusal(kwpw_document *doc, bool searches)
{
    if (!kwpw_has(doc, &kwpw_kind::find_damage))
        return {};
    look(doc);
    // A finished search is not repeated until the page count changes. A broken-off one refuses the
    // seal, as nobody knows what the rest holds.
    if (searches && !doc->damage.searched && !search(doc))
        return "无法读取文件的全部内容，不能签章：" + doc->last_error;
    kw_losses found = doc->damage.found;
    addKnown(doc, &found);
    // Losses of the kind KW_REST_LACKS do not stand in the way of a seal.
    const std::string damage = textOf(found, KW_REST_LACKS);
    return damage.empty() ? damage : "文件已损坏，不能签章：" + damage;
}

kwpw_result kwpw_refuse_signing(kwpw_document *doc)
{
    const std::string refusal = kwpw_seal_refusal(doc, true);
    return refusal.empty() ? KWPW_OK : kwpw_fail(doc, KWPW_SIGN_FAILED, refusal);
}

kwpw_result kwpw_tell_damage(kwpw_document *doc, const std::vector<int> &pages, bool copied)
{
    const kw_losses found = findFor(doc, pages, copied);
    return found.empty() ? KWPW_OK : kwpw_fail(doc, KWPW_INCOMPLETE, "原文件已损坏：" + textOf(found));
}

kwpw_result kwpw_refuse_pages(kwpw_document *from, const std::vector<int> &pages)
{
    kwpw_result end = KWPW_OK;
    const kw_losses found = findFor(from, pages, false, &end);
    for (const int number : pages)
        for (const kw_loss &one : found) {
            if (one.where != kw_page_place(number))
                continue;
            // The page is read again so that a failure comes back with its own code and message.
            // If it can be read, the noted loss is the answer.
            const kwpw_result result = kwpw_guard(
                from, __func__, [&](fz_context *ctx) { readPage(ctx, from, number); });
            return result != KWPW_OK ? result : kwpw_fail(from, KWPW_DAMAGED, one.where + one.rule);
        }
    // No loss names one of these pages; a check that was broken off still fails here.
    return end;
}

std::string kwpw_signed_damage(kwpw_document *doc)
{
    kw_losses found;
    if (kwpw_has(doc, &kwpw_kind::find_damage))
        kwpw_guard(
            doc, __func__, [&](fz_context *ctx) { doc->kind->find_damage(ctx, doc, KW_STORED, &found); });
    // Goes through a list of its own and leaves doc->damage alone, so earlier reading cannot
    // change the answer.
    kw_losses once;
    add(found, &once);
    return textOf(once, KW_SEEN_LACK);
}

void kwpw_hand_on_damage(kwpw_document *doc, kwpw_document *copy)
{
    if (doc == copy)
        return;
    look(doc);
    add(doc->damage.found, &copy->damage.found);
    add(doc->damage.seen, &copy->damage.seen);
    copy->damage.torn |= doc->damage.torn;
}

void kwpw_note_damage(kwpw_document *doc, const kw_loss &found)
{
    // Comes first: after a change of the page count, the next look would otherwise throw the new
    // note away with the old ones.
    follow(doc);
    if (!kw_was_refused())
        add({ found }, &doc->damage.seen);
}

const char *kwpw_document_get_damage(kwpw_document *doc)
{
    if (!doc)
        return nullptr;
    // The text lives in the document, so the pointer holds until the next call for the same
    // document rewrites it.
    std::string &text = doc->texts["damage"];
    text = kwpw_damage(doc);
    return text.empty() ? nullptr : text.c_str();
}

kwpw_result kwpw_document_check_pages(kwpw_document *doc, const char *pages)
{
    return doc && doc->doc ? kwpw_tell_damage(doc, kwpw_parse_pages(pages, kwpw_count_pages(doc)))
                           : KWPW_BAD_ARGUMENT;
}

int kwpw_document_is_damaged(kwpw_document *doc) { return !kwpw_damage(doc).empty(); }
