/*
 * Collects what a package has lost as findings, each with a kind, a wording and a place for the
 * user. ofd_find_damage starts with an archive that had to be rebuilt, goes on to parts that are
 * named but not there, then to missing signatures and torn entries, and ends with the paths in
 * doc->lacking. How much is read for the torn entries depends on the search: KW_AT_HAND leaves it
 * at what is known already.
 */
#include "engine/ofd/sign/damage.h"

#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/signatures.h"

#include <algorithm>

namespace {

void findLostPages(fz_context *ctx, ofd_document *doc, kw_losses *found)
{
    for (fixpage *fix : doc->pages) {
        if (ofd_is_page_missing(ctx, doc, fix))
            found->push_back({ KW_PAGES_LACK, "缺失", kw_page_place(fix->number) });
    }
    for (const ofd_template_page &page : doc->templates)
        if (!ofd_has_part(ctx, doc, ofd_part_path(ctx, doc, doc->active->folder, page.base_loc.c_str())))
            found->push_back({ KW_PAGES_LACK, "缺失", "页面模板" });
    // Without an active document the list is empty. The place is the name after the last slash;
    // without a slash rfind gives npos, and npos + 1 is 0, the whole name.
    for (const std::string &file : doc->active ? doc->active->resource_files() : std::vector<std::string>())
        if (!ofd_has_part(ctx, doc, file))
            found->push_back({ KW_PAGES_LACK, "缺失", file.substr(file.rfind('/') + 1) });
}

// Whether OFD.xml names a list of signatures, or this one a signature, that is not there: then nobody can
// tell whether the document was sealed.
bool lacksSignatures(fz_context *ctx, ofd_document *doc)
{
    // One such body is enough. A body whose list names no signature passes the last test, since
    // all_of holds for an empty range.
    return std::any_of(doc->bodies.begin(), doc->bodies.end(), [=](const pagewell *body) {
        const std::vector<std::string> all = ofd_list_signatures(ctx, doc, body);
        return body->lacks_signatures
            || (!body->signatures.empty() && !ofd_tree(ctx, doc, body->signatures).entry)
            || !std::all_of(all.begin(), all.end(),
                [=](const std::string &path) { return ofd_has_part(ctx, doc, path); });
    });
}

void ignoreBytes(void *, const unsigned char *, size_t) { }

// `reads` what nobody has read yet. What was changed or deleted since counts no more. A part that is called
// otherwise in the directory than where it lies seems never to have been there.
void findTorn(fz_context *ctx, ofd_document *doc, bool reads, kw_losses *found)
{
    for (const ofd_zip_entry *part : kw_zip_entries(doc->archive)) {
        fz_try(ctx)
        {
            // Reading a part to its end is what lets its sum be compared, so ofd_is_torn has to be
            // asked after this. A part whose sum is known is not read again.
            if (reads && ofd_sum_of(part) == SUM_UNKNOWN)
                ofd_stream_zip_entry(ctx, doc->archive, part, ignoreBytes, nullptr);
        }
        // Lack of memory and data still to come say nothing about the part, so they end the whole
        // search. After other errors the part is still judged below and the loop goes on.
        fz_catch(ctx)
        {
            fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
            fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
            fz_warn(ctx, "%s cannot be read: %s", part->name.c_str(), fz_caught_message(ctx));
        }
        // The index has its paths with a leading slash, the archive without.
        const auto cached = doc->entry_index.find("/" + part->name);
        if (reads && ofd_is_misnamed(ctx, doc->archive, part))
            found->push_back({ KW_PAGES_LACK, "的名称已损坏", part->name });
        if (ofd_is_torn(part) && (cached == doc->entry_index.end() || cached->second->state == ENTRY_CLEAN))
            found->push_back({ KW_PAGES_LACK, "已损坏", ofd_place_of_part(doc, "/" + part->name) });
    }
}

} // namespace

// The path must not be empty, as substr(1) would throw. For a part that is no page,
// "/Doc_0/Res.xml" gives "Doc_0/Res.xml".
std::string ofd_place_of_part(const ofd_document *doc, const std::string &path)
{
    const auto isIt = [&path](const fixpage *fix) { return fix->path == path; };
    const auto page = std::find_if(doc->pages.begin(), doc->pages.end(), isIt);
    return page == doc->pages.end() ? path.substr(1) : kw_page_place((*page)->number);
}

void ofd_find_damage(fz_context *ctx, ofd_document *doc, kw_damage_search search, kw_losses *found)
{
    // While a document is still arriving, parts may only seem to be lost.
    if (doc->progressive || !doc->archive)
        return;
    if (ofd_archive_is_rebuilt(doc->archive))
        found->push_back({ KW_PAGES_LACK, "缺失，最后的内容可能已丢失", "文件末尾" });
    findLostPages(ctx, doc, found);
    if (lacksSignatures(ctx, doc))
        found->push_back({ KW_REST_LACKS, "缺失，无法确定文件是否签过章", "签章数据" });
    findTorn(ctx, doc, search != KW_AT_HAND, found);
    for (const std::string &path : doc->lacking)
        found->push_back({ KW_SEEN_LACK, "缺失", path.substr(1) });
}
