/*
 * Makes copies of a package in three ways: of all or some pages into a file, as an open document
 * to take pages from, and with its parts in reading order. For chosen pages it opens a written
 * copy and edits that: seals become pictures, pages go or move, then attachments, fonts and
 * information follow, and saving comes last. Each step runs only if the earlier ones gave no code.
 * The source document is changed in passing at most, by embedded fonts or by the sorted mode, and
 * both are ended again before the functions return.
 */
#include "engine/convert/package_copy.h"

#include "engine/convert/choose_pages.h"
#include "engine/convert/source.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/fonts_subset.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/ofd/write/save.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>

namespace {

// Edits of pages may raise.
template <class Edit> int tried(fz_context *ctx, const Edit &edit)
{
    // Stays as the answer when the edit raises, since the assignment is then never reached.
    int code = KWPW_FAILED;
    fz_var(code);
    fz_try(ctx) code = edit();
    fz_catch(ctx) fz_warn(ctx, "the copy cannot be changed: %s", fz_caught_message(ctx));
    return code;
}

int keepPages(fz_context *ctx, ofd_document *doc, const std::vector<int> &pages)
{
    // `kw_keep_pages` works with codes, so both edits go through `tried`, which turns a raise into
    // one.
    const auto remove = [&](int page) { return tried(ctx, [&] { return ofd_delete_page(ctx, doc, page); }); };
    const auto move = [&](int from, int to) {
        return tried(ctx, [&] { return ofd_move_page_to(ctx, doc, from, to) ? KWPW_FAILED : KWPW_OK; });
    };
    return kw_keep_pages(pages, int(doc->pages.size()), KWPW_FAILED, remove, move);
}

// What the document says of itself, with the small picture of its first page.
void removeInformation(fz_context *ctx, ofd_document *doc)
{
    ofd_remove_cover(ctx, doc);
    const ofd_docinfo docinfo(ctx, doc);
    // Looks again after each removal, so an element that occurs several times goes completely.
    for (const char *name : { "Title", "Author", "Subject", "Abstract", "Keywords", "CustomDatas" })
        while (ofd_xml *element = fz_xml_find_down(docinfo.info, name)) {
            kw_xml_remove(ctx, element);
            docinfo.changed();
        }
    const ofd_document_part document(ctx, doc);
    for (const char *name : { "Extensions", "Actions" })
        while (ofd_xml *element = fz_xml_find_down(document.root(), name)) {
            kw_xml_remove(ctx, element);
            document.changed();
        }
}

// What other programs have put into the package without a word of it, or for pages that are gone. Forms have
// files that only they know.
void removeUnnamedParts(fz_context *ctx, ofd_document *doc)
{
    if (ofd_has_forms(ctx, doc))
        return;
    ofd_note_all_resources(ctx, doc);
    ofd_shown_parts named = ofd_list_shown_parts(ctx, doc);
    // The entry file and the version files are added by hand, or the loop below would delete them
    // as unnamed.
    named.emplace("/OFD.xml", PART_CONTENT);
    for (const auto &version : doc->active->versions)
        named.emplace(
            ofd_part_name(doc, ofd_part_path(ctx, doc, "/", version.base_loc.c_str())), PART_CONTENT);
    // Both sides go through `ofd_part_name`, so that the same part is compared in the same form.
    for (const ofd_saved_part &part : ofd_list_parts(ctx, doc))
        if (!named.count(ofd_part_name(doc, part.path())))
            ofd_delete_entry(ctx, doc, part.path().c_str());
}

// Photos go without what a camera has written into them.
void makePhotosPlain(fz_context *ctx, ofd_document *doc)
{
    kw_with_new<std::vector<std::string>>(ctx, [=](std::vector<std::string> *parts) {
        *parts = ofd_readable_parts(ctx, doc);
        for (const std::string &part : *parts) {
            // XML parts give null here and again below; the two are then equal, and dropping null
            // does nothing.
            fz_buffer *const file = ofd_is_xml_name(part.c_str())
                ? nullptr
                : ofd_read_entry_buffer(ctx, doc, part.c_str());
            fz_buffer *const plain = file ? ofd_without_camera_words(ctx, file) : nullptr;
            // A different buffer means that something was taken out, and only then is the part
            // replaced. With the same one the package keeps its entry.
            if (plain != file)
                ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, part.c_str(), plain));
            else
                fz_drop_buffer(ctx, plain);
        }
    });
}

// Those that belonged to the pages that are gone.
int removeAttachments(fz_context *ctx, ofd_document *doc, const std::set<int> &kept)
{
    int code = 0;
    // Backwards, because removing one moves those behind it. Of three, taking out number 1 leaves
    // number 0 where it was, and number 2 has been looked at already. The first code ends the
    // loop.
    for (int i = ofd_count_attachments(ctx, doc); !code && i-- > 0;) {
        kwpw_attachment *attachment = ofd_get_attachment(ctx, doc, i, -1);
        if (attachment && !kept.count(attachment->id))
            code = ofd_remove_attachment(ctx, doc, i);
        ofd_drop_attachment(ctx, attachment);
    }
    return code ? KWPW_FAILED : KWPW_OK;
}

int save(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_renew_mod_date(ctx, doc);
    const int code = ofd_save_document_as(ctx, doc, path);
    // These two codes go to the caller as they are; any other failure to save is answered as
    // `KWPW_IN_USE`.
    return !code || code == OFD_ERROR_FILE_CHANGED || code == OFD_ERROR_UNPACKED ? code : KWPW_IN_USE;
}

bool isWhole(const ofd_document *doc, const std::vector<int> &pages)
{
    // Pages count from 1. Of three pages, 1 2 3 is whole, while 1 2 and 1 3 2 are not: order
    // matters as well as number.
    bool same = pages.size() == doc->pages.size();
    for (size_t i = 0; same && i < pages.size(); ++i)
        same = pages[i] == int(i) + 1;
    return same;
}

ofd_document *openCopy(fz_context *ctx, ofd_document *doc, int body)
{
    ofd_document *const copy = ofd_open_written_copy(ctx, doc);
    // Not 0 is failure. The caller never gets this copy then, so it is dropped before the raise.
    if (!set_active_doc(ctx, copy, body))
        return copy;
    fz_drop_document(ctx, &copy->super);
    ofd_throw(ctx, OFD_ERROR_RESOURCE, "the package cannot be read again");
}

// A copy that loses the other pages. It does so before it becomes a file, so that none with all pages is left
// when that fails.
int copyPages(fz_context *ctx, ofd_document *doc, int body, const std::vector<int> &pages,
    std::set<int> *linked, ofd_embedded_fonts *fonts, const char *path)
{
    // Asked of the source, while all pages are there. `linked` receives the numbers of the
    // attachments that may stay.
    const bool all = kw_takes_all_attachments(ctx, &doc->super, pages, linked);
    ofd_document *const copy = openCopy(ctx, doc, body);
    int code = KWPW_OK;
    copy->idle_letters = !isWhole(copy, pages); // of words that went before, too
    // Before `keepPages`, as `isWhole` compares with the pages that the copy has now. Leaving out
    // or moving pages would break the signatures, so only their pictures are kept; with all pages
    // in order the signatures stay.
    if (!copy->signatures.empty() && !isWhole(copy, pages))
        code = ofd_keep_seal_pictures(ctx, copy, doc, false) ? KWPW_FAILED : KWPW_OK;
    code = code ? code : keepPages(ctx, copy, pages);
    if (!code && !all)
        code = tried(ctx, [&] { return removeAttachments(ctx, copy, *linked); });
    // After the pages are gone, or letters that only those used would be embedded too.
    if (!code && fonts) // with the letters of these pages alone
        code = tried(ctx, [&] { return ofd_embed_fonts(ctx, copy, fonts), KWPW_OK; });
    if (!code && !all) {
        removeInformation(ctx, copy);
        ofd_remove_idle_customtags(ctx, copy);
        removeUnnamedParts(ctx, copy);
        // A signature holds digests of the files it covers, so photos are rewritten only where
        // none is left.
        if (copy->signatures.empty())
            makePhotosPlain(ctx, copy);
    }
    code = code ? code : save(ctx, copy, path);
    fz_drop_document(ctx, &copy->super);
    return code;
}

} // namespace

int ofd_copy_package(fz_context *ctx, ofd_document *doc, int body, const std::vector<int> *pages,
    bool embed_fonts, const char *path)
{
    // `added` notes the fonts put into the source itself and is used to take them out again below.
    // `ofPages` belongs to the copy, which is dropped with them.
    ofd_embedded_fonts added, ofPages;
    // Made here and not in `copyPages`, so that it is deleted even when that one raises.
    std::set<int> *linked = new std::set<int>;
    int code = KWPW_CONVERT_FAILED;
    fz_var(code);
    fz_try(ctx)
    {
        // A copy of everything is saved from the source, so the fonts have to be in there first.
        // For chosen pages they go into the copy later.
        if (embed_fonts && !pages)
            ofd_embed_fonts(ctx, doc, &added);
        if (pages)
            code = copyPages(ctx, doc, body, *pages, linked, embed_fonts ? &ofPages : nullptr, path);
        else
            code = ofd_save_copy(ctx, doc, path) ? KWPW_CONVERT_FAILED : KWPW_OK;
    }
    fz_always(ctx) delete linked;
    fz_catch(ctx) fz_warn(ctx, "the package cannot be copied: %s", fz_caught_message(ctx));
    // Behind the catch, so it runs after success and failure alike; `added` is empty when nothing
    // was embedded.
    ofd_remove_embedded_fonts(ctx, doc, added);
    return code;
}

ofd_document *ofd_new_unsealed_copy(fz_context *ctx, ofd_document *doc)
{
    // `openCopy` wants the number of the body, which is its place in the list.
    const auto active = std::find(doc->bodies.begin(), doc->bodies.end(), doc->active);
    ofd_document *const copy = openCopy(ctx, doc, int(active - doc->bodies.begin()));
    if (!ofd_keep_seal_pictures(ctx, copy, doc, false))
        return copy;
    fz_drop_document(ctx, &copy->super);
    ofd_throw(ctx, OFD_ERROR_RESOURCE, "a seal cannot be drawn");
}

int ofd_copy_sorted(fz_context *ctx, ofd_document *doc, const char *path)
{
    int code = 0;
    fz_var(code);
    // Has to be paired with `ofd_end_sorted`, also when a page raises; the saving below still
    // belongs between the two.
    ofd_begin_sorted(doc);
    fz_try(ctx)
    {
        for (int i = 0; i < int(doc->pages.size()); ++i) {
            // What drawing the page reads is what showing it needs.
            fz_page *page = &ofd_load_page(ctx, doc, i)->super;
            // The list is dropped at once, as only the reading it causes matters. A page that
            // cannot be drawn ends the whole copy.
            fz_try(ctx) fz_drop_display_list(ctx, fz_new_display_list_from_page(ctx, page));
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
            // Once for each page and before the next is loaded, so that the parts follow the order
            // of the pages.
            ofd_zip_sorted_entry(doc);
        }
        code = kw_save_sorted(ctx, doc, path);
    }
    fz_always(ctx) ofd_end_sorted(doc);
    fz_catch(ctx) fz_rethrow(ctx);
    return code;
}
