// OFD packages: what the table's functions have them do.
#include "engine/convert/package_copy.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/ofd/edit/import_pages.h"
#include "engine/ofd/edit/outline_edit.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/sign/damage.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/run/fonts.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/seen_pages.h"
#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/write/old_content.h"
#include "engine/ofd/write/save.h"
#include "engine/pdf/make_ofd.h"
#include "engine/pdf/page_edges.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/library.h"
#include "engine/table/page_list.h"
#include "engine/table/print_job.h"
#include "engine/ofd/write/page_area.h"

namespace {

// Builds a table entry from one engine function and the member that holds the opened package, so
// record() can fill a slot without a hand-written wrapper. The functions written out below are
// those that convert arguments, combine calls or translate results.
template <auto function> constexpr auto package = kwpw_own<&kwpw_document::ofd, function>::call;

// The cast goes by address alone, so super has to stay the first member of ofd_document. Nothing
// is checked here: the caller must know that the document is a package, as importPages does by
// asking its type first.
ofd_document *packageOf(fz_document *doc) { return reinterpret_cast<ofd_document *>(doc); }

// Claims the opened document for this table. When nothing is open or the type is another one, it
// returns false and leaves doc->ofd untouched.
bool take(kwpw_document *doc)
{
    if (!doc->doc || doc->type != KWPW_TYPE_OFD)
        return false;
    const kwpw_defaults defaults = kwpw_get_defaults();
    doc->ofd = packageOf(doc->doc);
    // The way back to the handle and the two defaults are set before ofd_begin_use, so that they
    // are already in place when the use begins.
    doc->ofd->handle = doc;
    doc->ofd->hide_annots = defaults.hide_annots;
    doc->ofd->hidden_keyword = defaults.hide_keyword;
    ofd_begin_use(doc->ofd);
    return true;
}

// Counterpart of take. The use has to end while doc->ofd still points to the package; afterwards
// the pointer is cleared, but doc->doc is not dropped here.
void leave(kwpw_document *doc)
{
    ofd_end_use(doc->ctx, doc->ofd);
    doc->ofd = nullptr;
}

int findTwoFacedPage(fz_context *ctx, kwpw_document *doc)
{
    return ofd_find_two_faced_page(ctx, doc->ofd, nullptr).value;
}

int save(fz_context *ctx, kwpw_document *doc, const char *file, bool own)
{
    // What was opened as a stream does not know its file.
    if (own)
        doc->ofd->file_name = doc->file_name;
    // The date is renewed before either way of saving, so the written package carries it.
    ofd_renew_mod_date(ctx, doc->ofd);
    // With own set, file is not looked at and the package goes back to the name set above. The
    // result code of both ways passes through kwpw_written.
    return kwpw_written(
        doc, own ? ofd_save_document(ctx, doc->ofd) : ofd_save_document_as(ctx, doc->ofd, file));
}

kwpw_rights rights(kwpw_document *doc) { return { ofd_get_permissions(doc->ctx, doc->ofd) }; }

int openRights(fz_context *ctx, kwpw_document *doc, const char *password)
{
    const int code = ofd_document_property_verify(ctx, doc->ofd, password);
    // Two codes are translated into those of the table. The others, success among them, go through
    // unchanged.
    return code == OFD_ERROR_WRONG_PASSWORD ? KWPW_WRONG_PASSWORD
        : code == OFD_ERROR_NO_PASSWORD     ? KWPW_NO_PASSWORD
                                            : code;
}

// ---- pages ----

fz_page *loadPage(fz_context *ctx, fz_document *doc, int page)
{
    // MuPDF's own list of open pages knows nothing of a package's page edits.
    return &ofd_load_page(ctx, packageOf(doc), page - 1)->super;
}

// The cast holds for pages that loadPage handed out, since those are the super of an ofd_page.
kwpw_text *readText(fz_context *ctx, fz_page *page)
{
    return ofd_page_read_text(ctx, reinterpret_cast<ofd_page *>(page));
}

int pageNumber(fz_context *, kwpw_document *, const kwpw_page *page) { return page->ofd->fix->number; }

// The rectangle is the return value, so a failure can't be returned as a code and is thrown
// instead.
fz_rect pageBox(fz_context *ctx, kwpw_document *doc, int page, int kind)
{
    ofd_box box;
    const int code = ofd_get_page_box(ctx, doc->ofd, kind, page, &box);
    fz_rect rect = ofd_box_rect(box);
    // A page of 0 or less skips the transform and keeps the box as it was read. If reading the box
    // failed, its own code is thrown; if reading gave 0 but the transform failed,
    // OFD_ERROR_GENERIC is.
    if (code || (page > 0 && ofd_transform_page_rect(ctx, doc->ofd, page, &rect)))
        ofd_throw(ctx, code ? code : OFD_ERROR_GENERIC, "there is no box %d of page %d", kind, page);
    return rect;
}

int getCrop(fz_context *ctx, kwpw_document *doc, int page, kwpw_crop *crop)
{
    ofd_box outer, inner;
    int code = ofd_get_page_box(ctx, doc->ofd, BOX_BLEED, page, &outer);
    // The second box is read only if the first one was, so the first error is the one returned.
    // The caller's crop is filled in after both succeeded and stays as it was otherwise.
    code = code ? code : ofd_get_page_box(ctx, doc->ofd, BOX_PHYSICAL, page, &inner);
    if (code)
        return code;
    crop->whole = ofd_box_rect(outer);
    crop->shown = ofd_box_rect(inner);
    crop->turns = ofd_quarter_turns(ctx, doc->ofd, page);
    return 0;
}

int getRotation(fz_context *ctx, kwpw_document *doc, int page)
{
    return int(ofd_get_page_rotation(ctx, doc->ofd, page));
}

int setRotation(fz_context *ctx, kwpw_document *doc, int page, int degrees)
{
    return ofd_set_page_rotation(ctx, doc->ofd, page, float(degrees));
}

// The box is in millimetres and goes on as it is; the PDF table has to turn the same box into
// points.
int insertPage(fz_context *ctx, kwpw_document *doc, int position, ofd_box box)
{
    return ofd_insert_empty_page(ctx, doc->ofd, position, box);
}

// Other documents become a package first, whose pages are then taken over like those of any other. So do
// pages where masks or edges hide something, without that.
kwpw_result importPages(kwpw_document *doc, fz_document *source, kwpw_document_type type,
    const std::vector<int> &pages, int position, int flags)
{
    // Within this function the name hides the take above. Position and flags are the same for each
    // way of importing; only the package and the page list differ.
    const auto take = [&](ofd_document *package, const std::vector<int> &which) {
        return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
            return ofd_import_pages(ctx, doc->ofd, package, which, position, flags);
        });
    };
    bool asTheyAre = type == KWPW_TYPE_OFD;
    // Asked only of packages, because packageOf would be a wrong cast for another type.
    if (asTheyAre)
        kwpw_guard(doc, __func__,
            [&](fz_context *ctx) { asTheyAre = !kw_hides_something(ctx, packageOf(source), pages); });
    // The short way: an unsigned package that hides nothing on these pages is read directly. An
    // empty list goes on to ofd_import_pages here, while the ways below, which build a package
    // first, refuse it.
    if (asTheyAre && packageOf(source)->signatures.empty())
        return take(packageOf(source), pages);
    if (pages.empty())
        return KWPW_FAILED;
    ofd_document *made = nullptr;
    const kwpw_result converted = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // A signed package that hides nothing is copied whole without its seals. Otherwise a new
        // package is made that holds just the asked pages. If the call breaks off, made stays null
        // and the guard's result is returned.
        made = asTheyAre ? ofd_new_unsealed_copy(ctx, packageOf(source))
                         : ofd_new_document_of_pages(ctx, source, pages, kwpw_making());
    });
    if (!made)
        return converted;
    // The unsealed copy still has the page numbers of its source, so the list holds for it. A
    // package made of pages is numbered afresh: asked for pages 3, 7 and 9, it has three pages,
    // and the list has to cover those three.
    const kwpw_result taken = take(made, asTheyAre ? pages : kwpw_parse_pages(nullptr, int(pages.size())));
    // The made package belongs to this function and may go only after its pages were taken over.
    fz_drop_document(doc->ctx, &made->super);
    return taken;
}

void printPage(fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie)
{
    // Print flags are mapped bit by bit to parts of the page: PRINT_CONTENT with PRINT_SEALS gives
    // PART_LAYERS with PART_SEALS, and a flag without a counterpart here adds nothing.
    const int parts = (flags & PRINT_CONTENT ? PART_LAYERS : 0)
        | (flags & PRINT_TEMPLATES ? PART_TEMPLATES : 0) | (flags & PRINT_ANNOTS ? PART_ANNOTS : 0)
        | (flags & PRINT_MASKS ? PART_PRINT_MASKS : 0) | (flags & PRINT_SEALS ? PART_SEALS : 0);
    ofd_document *ofd = job->doc->ofd;
    // Resolution and run flags belong to the whole document, not to this run, so they must be put
    // back or later drawing would go on as if for paper. The old flags are read before fz_try and
    // not changed in it, so they are still valid after a jump.
    const int runFlags = ofd->run_flags;
    ofd->output_resolution = int(job->finest); // chooses pictures made for paper
    if (job->plain)
        ofd->run_flags |= RUN_PLAIN_DEVICE;
    fz_try(ctx) ofd_run_page(
        ctx, reinterpret_cast<ofd_page *>(job->page), device, fz_identity, cookie, "Print", parts);
    fz_always(ctx)
    {
        ofd->output_resolution = 0;
        ofd->run_flags = runFlags;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- actions, annotations and attachments ----

ofd_action *clickActions(fz_context *ctx, kwpw_document *, const kwpw_page *page)
{
    return ofd_page_actions(ctx, page->ofd);
}

ofd_page *annotPage(kwpw_page *page) { return page->ofd; }

void linkTarget(fz_context *ctx, kwpw_document *doc, int action, int number, char *target, size_t size)
{
    const std::vector<fixpage *> &pages = doc->ofd->pages;
    // For this action the number belongs to an attachment; for the others it is a page counted
    // from 1, and the target becomes that page's id. Number 3 reads pages[2]. A number outside the
    // list leaves target untouched.
    if (action == KWPW_ACTION_GOTOA)
        ofd_attachment_id(ctx, doc->ofd, number, target, size);
    else if (number > 0 && size_t(number) <= pages.size())
        snprintf(target, size, "%d", pages[size_t(number) - 1]->id);
}

kwpw_attachment *getAttachment(fz_context *ctx, fz_document *doc, int position, bool)
{
    // One engine function serves both searches: here the position is given and -1 stands for the
    // id, in findAttachment it is the other way round.
    return ofd_get_attachment(ctx, packageOf(doc), position, -1);
}

kwpw_attachment *findAttachment(fz_context *ctx, kwpw_document *doc, int id)
{
    return ofd_get_attachment(ctx, doc->ofd, -1, id);
}

fz_buffer *readAttachment(fz_context *ctx, fz_document *doc, const kwpw_attachment *attachment)
{
    return attachment->part.empty() ? nullptr
                                    : ofd_read_entry_buffer(ctx, packageOf(doc), attachment->part.c_str());
}

// ---- outline ----

int outlinePage(fz_context *ctx, kwpw_document *doc, const kwpw_outline *item, fz_point *point)
{
    const ofd_dest *const place = ofd_place_of(ctx, doc->ofd, item->dest);
    // Of the rectangle shown for the destination, the corner x0, y0 becomes the point.
    const fz_rect shown = ofd_shown_place(ctx, doc->ofd, place);
    *point = { shown.x0, shown.y0 };
    return ofd_page_number_from_id(doc->ofd, place->page_id);
}

int setOutlineDest(fz_context *ctx, kwpw_document *doc, kwpw_outline *item, int page, fz_point point)
{
    // A destination is stored by page id, not by number; outlinePage turns the id back into a
    // number.
    const int id = ofd_page_id_from_number(doc->ofd, page);
    return ofd_set_outline_dest(ctx, doc->ofd, item, id, point.x, point.y);
}

int renameOutline(fz_context *ctx, kwpw_document *doc, kwpw_outline *item, const char *title)
{
    return ofd_rename_outline(ctx, doc->ofd, item, title);
}

// ---- signatures ----

const std::vector<ofd_signature *> &signatures(const kwpw_document *doc) { return doc->ofd->signatures; }

bool isLastSignature(const kwpw_document *doc, const ofd_signature *signature)
{
    return ofd_is_last_signature(doc->ofd, signature);
}

fz_matrix stampToPixels(kwpw_document *doc, int page)
{
    fixpage *fix = ofd_find_page(doc->ofd, page);
    // The page is completed before its matrix is read below. A number without a page gives the
    // identity.
    if (fix)
        kwpw_guard(doc, __func__, [&](fz_context *ctx) { ofd_complete_page(ctx, doc->ofd, fix); });
    const float scale = kwpw_px(doc, 1);
    // The scale comes after the page's matrix: if that takes a stamp's corner to 10, 20 and the
    // scale is 4, the pixel is 40, 80.
    return fix ? fz_post_scale(fix->matrix, scale, scale) : fz_identity;
}

ofd_signature *signatureAt(kwpw_document *doc, int page, fz_point point)
{
    // Asked before converting, because stampToPixels answers a missing page with the identity, and
    // pixels would then pass for the package's units.
    if (!ofd_find_page(doc->ofd, page))
        return nullptr;
    point = fz_transform_point(point, fz_invert_matrix(stampToPixels(doc, page)));
    return ofd_find_signature_at(doc->ofd, page, point.x, point.y);
}

int stampPage(const kwpw_document *doc, const ofd_page_signature *stamp)
{
    return ofd_stamp_page(doc->ofd, stamp);
}

ofd_signature_files signatureFiles(fz_context *ctx, kwpw_document *doc, const ofd_signature *signature)
{
    ofd_signature_files files;
    ofd_read_signature_files(ctx, doc->ofd, signature->path, &files);
    return files;
}

// The record starts out zeroed, so slots not named here, such as write_annot, digest_ahead and
// find_page_damage, stay null and has_pdf_pages stays false.
constexpr kwpw_kind record()
{
    kwpw_kind kind = {};
    kind.take = take;
    kind.leave = leave;
    kind.save = save;
    kind.write = package<ofd_write_document_to_buffer>;
    kind.find_damage = package<ofd_find_damage>;
    // Torn parts and lacking ones are added up: 2 torn and 3 lacking give 5.
    kind.count_damage = [](const kwpw_document *doc) {
        return doc->ofd->torn_parts + int(doc->ofd->lacking.size());
    };
    kind.get_info = package<ofd_get_doc_info>;
    kind.set_info = package<ofd_set_doc_info>;
    kind.rights = rights;
    kind.open_rights = openRights;

    kind.load_page = loadPage;
    kind.page_number = pageNumber;
    kind.read_text = readText;
    kind.page_box = pageBox;
    kind.get_crop = getCrop;
    kind.get_rotation = getRotation;
    kind.set_rotation = setRotation;
    kind.insert_page = insertPage;
    kind.delete_page = package<ofd_delete_page>;
    kind.move_page = package<ofd_move_page_to>;
    kind.copy_page = package<ofd_copy_page_to>;
    kind.import_pages = importPages;
    kind.print_page = printPage;

    kind.first_font = package<ofd_first_font>;
    kind.next_font = package<ofd_next_font>;
    kind.count_fonts = package<ofd_count_fonts>;
    kind.click_actions = clickActions;

    kind.annot_page = annotPage;
    kind.has_watermark = package<ofd_has_watermark>;
    kind.links_play_media = true;
    kind.link_target = linkTarget;

    kind.count_attachments = package<ofd_count_attachments>;
    kind.get_attachment = getAttachment;
    kind.find_attachment = findAttachment;
    kind.read_attachment = readAttachment;
    kind.add_attachment = package<ofd_add_attachment>;
    kind.remove_attachment = package<ofd_remove_attachment>;

    kind.outline = package<ofd_load_outline>;
    kind.outline_page = outlinePage;
    kind.add_outline = package<ofd_add_outline>;
    kind.delete_outline = package<ofd_del_outline>;
    kind.move_outline = package<ofd_move_outline_to>;
    kind.rename_outline = renameOutline;
    kind.set_outline_dest = setOutlineDest;

    kind.signatures = signatures;
    kind.is_last_signature = isLastSignature;
    kind.signature_at = signatureAt;
    kind.stamp_page = stampPage;
    kind.stamp_to_pixels = stampToPixels;
    kind.signature_files = signatureFiles;
    kind.why_not_sign = package<ofd_why_not_sign>;
    kind.signature_provider = package<ofd_sign_provider>;
    kind.verify = package<ofd_verify_signature>;
    kind.count_unlisted_signatures = package<ofd_count_unlisted_signatures>;
    kind.find_two_faced_page = findTwoFacedPage;
    kind.sealing_doubt = package<ofd_sealing_doubt>;
    kind.describe = package<ofd_sign_load_info>;

    kind.sheets = package<ofd_package_sheets>;
    kind.sign = package<ofd_sign>;
    kind.cancel_signature = package<ofd_cancel_signature>;
    return kind;
}

} // namespace

// As record() is constexpr, the table can be filled before dynamic initialisation starts, so other
// globals may use it while they are built.
const kwpw_kind kwpw_ofd_kind = record();
