// Moving and copying pages, and bringing in pages of other files.
#include "engine/ofd/edit/history.h"
#include "engine/ofd/edit/import_pages.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/write/version_files.h"
#include "engine/pdf/copy_outline.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"
#include "engine/table/page_list.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <climits>
#include <cmath>

// Moves and copies pages inside a document and brings in pages of other files. Each change is
// carried out by the document's kind, and a kind without the operation is answered by
// kwpw_why_not_edit. An import runs from importFile, which opens the source, to importPages, which
// checks and inserts, and from there to importOutline. Appending to an OFD document whose page
// list is held by a seal first adds a version, and takes it back if the import fails. The combine
// functions run the same import on a target given by its path.
kwpw_result kwpw_move_page_to(kwpw_document *doc, int from, int to)
{
    if (!doc || !doc->doc || from < 1 || to < 1)
        return KWPW_BAD_ARGUMENT;
    const int count = kwpw_count_pages(doc);
    if (from > count || to > count)
        return KWPW_FAILED;
    if (!kwpw_has(doc, &kwpw_kind::move_page))
        return kwpw_why_not_edit(doc);
    const kwpw_result result = kwpw_run(doc, __func__, &kwpw_kind::move_page, from, to);
    return result == KWPW_OK ? KWPW_OK : KWPW_FAILED;
}

// Puts copies of the listed pages at `to`, in the order of the list. It is all or nothing: when
// one copy fails, those made before it are deleted again. A list that names no page is a failure.
kwpw_result kwpw_copy_pages_to(kwpw_document *doc, const char *pages, int to)
{
    if (!doc || !doc->doc || !pages || to < 1)
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, &kwpw_kind::copy_page))
        return kwpw_why_not_edit(doc);
    const int count = kwpw_count_pages(doc);
    const std::vector<int> numbers = kwpw_parse_pages(pages, count);
    to = std::min(to, count + 1);
    // Copying pages 2 and 4 to position 3: page 2 stands before the target and is copied to 3. By
    // then the old page 4 has become page 5, so the second step copies 5 to 4.
    for (int done = 0; done < int(numbers.size()); ++done) {
        // The copies made so far have moved what stood behind them.
        const int from = numbers[size_t(done)] < to ? numbers[size_t(done)] : numbers[size_t(done)] + done;
        if (kwpw_run(doc, __func__, &kwpw_kind::copy_page, from, to + done) == KWPW_OK)
            continue;
        // The copies stand side by side from `to` on. Each deletion moves the next one up, so
        // deleting at `to` again and again removes them all.
        for (; done > 0; --done)
            kwpw_delete_page(doc, to);
        return KWPW_FAILED;
    }
    return numbers.empty() ? KWPW_FAILED : KWPW_OK;
}

// ---- pages of another file ----

// The top entry of the outline before which those of pages from `position` on belong; null: behind all.
static kwpw_outline *entryBehind(kwpw_document *doc, int position)
{
    // Looks at top entries only and in the order of the outline, not of the pages. Entries without
    // a readable destination are passed over.
    for (kwpw_outline *item = kwpw_outline_first(doc); item; item = kwpw_outline_next(item)) {
        int page = 0;
        if (kwpw_outline_get_dest(doc, item, &page, nullptr, nullptr) == KWPW_OK && page >= position)
            return item;
    }
    return nullptr;
}

// The new pages stand at `position`. Their outline comes along, between what led to the pages beside them.
static void importOutline(
    kwpw_document *doc, fz_document *source, const std::vector<int> &pages, int position)
{
    // Looked up once, before entries are added, so that the new ones cannot be found in its place.
    // The pages are already in: after 3 pages inserted at 5, this seeks the first entry that leads
    // to page 8 or later.
    kwpw_outline *const behind = entryBehind(doc, position + int(pages.size()));
    // Called for each entry to be copied. It returns the new entry so that children can be hung
    // below it. Top entries all go directly before the same neighbour, which keeps their order.
    // The place counts from 0 among the new pages, and a negative one leaves the entry without a
    // new destination.
    const auto add = [&](kwpw_outline *parent, const fz_outline *entry, int place) {
        const char *title = entry->title ? entry->title : "";
        kwpw_outline *added = nullptr;
        if (parent)
            kwpw_outline_add_child(doc, title, parent, &added);
        else if (behind)
            kwpw_outline_insert_before(doc, title, behind, &added);
        else
            kwpw_outline_add(doc, title, &added);
        // A coordinate of an outline entry may be missing, which Fitz marks with a value that is
        // not a number. Converting that to int would be undefined, so it becomes 0.
        const auto px = [doc](float points) {
            return std::isfinite(points) ? int(points * kwpw_scale(doc)) : 0;
        };
        if (added)
            kwpw_guard(doc, __func__, [&](fz_context *ctx) { kw_copy_outline_entry(ctx, entry, added); });
        if (added && place >= 0)
            kwpw_outline_relocate(doc, added, position + place, px(entry->x), px(entry->y));
        return added;
    };
    kw_covered_text covered;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        kw_find_covered_text(ctx, source, pages, &covered);
        kw_with(ctx, kw_load_outline_beside(ctx, covered), fz_drop_outline,
            [&](const fz_outline *outline) { kw_copy_outline(ctx, source, outline, nullptr, pages, add); });
    });
}

static kwpw_result importPages(
    kwpw_document *doc, kwpw_document *file, const char *range, int position, int flags)
{
    fz_document *source = file->doc;
    ofd_document *package = file->ofd;
    if (package ? package->encryption_state != KWPW_UNPROTECTED : fz_needs_password(doc->ctx, source))
        return KWPW_ENCRYPTED;
    kwpw_judge_seals(file, true); // none comes along but as a picture
    int count = 0;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) { count = fz_count_pages(ctx, source); });
    const std::vector<int> pages = kwpw_parse_pages(range, count);
    // The reason was noted on the source, which the caller never sees. It is copied to the target
    // document, where the caller can ask for it.
    if (const kwpw_result refused = kwpw_refuse_pages(file, pages))
        return kwpw_fail(doc, refused, file->last_error);
    // This is what lets callers pass INT_MAX for "behind the last page".
    position = std::clamp(position, 1, kwpw_count_pages(doc) + 1);
    const kwpw_result result = doc->kind->import_pages(doc, source, file->type, pages, position, flags);
    if (result != KWPW_OK)
        return result == KWPW_PAGE_UNREADABLE ? result : kwpw_result(KWPW_CONVERT_FAILED);
    if (!(flags & IMPORT_COMBINE))
        importOutline(doc, source, pages, position);
    return doc->ofd ? kwpw_guard(doc, __func__,
               [&](fz_context *ctx) { kw_copy_restrictions(ctx, kwpw_source(file), doc->ofd); })
                    : KWPW_OK;
}

// The source opens in the context of the document: what belongs to different contexts must not meet.
static kwpw_result importFile(
    kwpw_document *doc, const char *file, const char *pages, int position, int flags)
{
    if (!doc || !doc->doc || !file)
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, &kwpw_kind::import_pages))
        return kwpw_why_not_edit(doc);
    kwpw_document source;
    // The temporary handle only borrows the context, which stays with the target document.
    source.ctx = doc->ctx;
    fz_document *opened = nullptr;
    kwpw_document_type type = KWPW_TYPE_UNKNOWN;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) { opened = kw_open_document(ctx, file, &type); });
    if (!opened)
        return KWPW_FAILED;
    kwpw_set_document(&source, opened, type);
    const kwpw_result result = importPages(doc, &source, pages, position, flags);
    // Empties the temporary handle whatever the import gave, before it goes out of scope.
    kwpw_set_document(&source, nullptr, KWPW_TYPE_UNKNOWN);
    return result;
}

kwpw_result kwpw_insert_page_from_file(kwpw_document *doc, const char *file, const char *pages, int position)
{
    return importFile(doc, file, pages, position, IMPORT_TAGS);
}

static bool isHeld(kwpw_document *doc, const std::string &part)
{
    return kwpw_ask(doc, __func__, false,
        [&part](fz_context *ctx, ofd_document *ofd) { return ofd_is_held(ctx, ofd, { part }); });
}

// Where a seal holds the list of pages, the new ones go into a new version of the document.
kwpw_result kwpw_append_ofd(kwpw_document *doc, const char *file, const char *pages)
{
    pagewell *const body = doc && doc->ofd ? doc->ofd->active : nullptr;
    // The plain way for documents that are not OFD, carry no signatures or whose page list no seal
    // holds.
    if (!body || doc->ofd->signatures.empty() || !isHeld(doc, body->doc_root))
        return importFile(doc, file, pages, INT_MAX, 0);
    // With this part held as well, a version cannot be added, so the call ends before anything is
    // changed.
    if (isHeld(doc, "/OFD.xml"))
        return KWPW_CLOSED;
    // A copy, not a reference: the four fields put back after a failure must have the values from
    // before the version was added.
    const pagewell before = *body;
    ofd_snapshot *snapshot = nullptr;
    kwpw_result result = kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        // Assigned before the version is added. If that step throws, the snapshot is still known
        // and gets ended below; it stays null only when it could not be begun.
        snapshot = ofd_begin_snapshot(ctx, ofd);
        return ofd_add_version(ctx, ofd);
    });
    if (result == KWPW_OK)
        result = importFile(doc, file, pages, INT_MAX, 0);
    if (result == KWPW_OK && doc->doc_version >= 0)
        doc->doc_version = body->versions.back().index; // as copies of it shall show it, too
    if (result != KWPW_OK) {
        body->versions = before.versions;
        body->current_version = before.current_version;
        body->doc_root = before.doc_root;
        body->named_root = before.named_root;
    }
    // Runs after success and failure alike, and its last argument says which it was. Its own
    // outcome does not alter the result.
    kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        if (snapshot)
            ofd_end_snapshot(ctx, ofd, snapshot, result != KWPW_OK);
        return 0;
    });
    return result;
}

kwpw_result kwpw_append_ofd_b(kwpw_document *doc, const char *file, const char *pages)
{
    return kwpw_append_ofd(doc, file, pages);
}

static kwpw_result combine(const char *target, const char *source, const char *pages, int position, int flags)
{
    if (!target || !source)
        return KWPW_BAD_ARGUMENT;
    // A negative position means behind the last page. Zero is no such sign: it ends up as position
    // 1.
    return kwpw_change_file(target, nullptr, [&](kwpw_document *doc) {
        return importFile(doc, source, pages, position < 0 ? INT_MAX : position, flags);
    });
}

kwpw_result kwpw_combine_ofd(const char *target, const char *source, const char *pages, int position)
{
    return combine(target, source, pages, position, IMPORT_TAGS);
}

kwpw_result kwpw_combine_ofd_pages(const char *target, const char *source, const char *pages, int position)
{
    return combine(target, source, pages, position, IMPORT_TAGS | IMPORT_COMBINE);
}
