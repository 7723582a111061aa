/*
 * Reads the picture of a seal, judges the signature behind it, and draws both picture and mark
 * onto pages. ofd_seal_picture does the reading and judging once and leaves its result in the
 * signature's picture, crossed and doubtful, so it has to run before the two flags are read. On a
 * page, ofd_run_page_seals goes through the stamps; each picture or mark becomes a small
 * annotation in XML that draw runs and then drops. For copies without signatures the same XML is
 * built, but put moves its objects into the page's layer instead, and the signatures are cleared
 * last.
 */
#include "engine/ofd/sign/seal_picture.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/paper.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/annot_run.h"
#include "engine/ofd/run/context.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/page_ids.h"
#include "engine/ofd/write/save.h"
#include "engine/records/find_out.h"
#include "engine/records/seal_mark.h"

#include <algorithm>
#include <cstring>

// A seal may bring its picture as a document of one page. Its own seals are not drawn.
static fz_image *drawFirstPage(fz_context *ctx, fz_document *seal)
{
    ofd_page *const page = ofd_load_page(ctx, ofd_document_from_fz_document(seal), 0);
    if (!page)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal's document has no page");
    return kw_with(ctx, &page->super, fz_drop_page, [=](fz_page *shown) {
        return kw_new_drawn_image(ctx, ofd_bound_page(ctx, shown), [=](fz_device *device, fz_matrix matrix) {
            ofd_run_page_contents(ctx, shown, device, matrix, nullptr);
            ofd_run_page_annots(ctx, shown, device, matrix, nullptr);
        });
    });
}

// The bytes are copied into a buffer that is dropped on the way out; an image made from a buffer
// keeps its own reference to it. A package is told by the four bytes that begin a ZIP file, and
// all else is left to the image decoder.
fz_image *ofd_new_seal_picture(fz_context *ctx, der_bytes picture)
{
    return kw_with(ctx, fz_new_buffer_from_copied_data(ctx, picture.data, picture.size), fz_drop_buffer,
        [=](fz_buffer *bytes) {
            // The size is tested first, so memcmp never reads beyond a shorter picture.
            const bool isPackage = picture.size > 4 && memcmp(picture.data, "PK\3\4", 4) == 0;
            return isPackage ? kw_with(ctx, &ofd_open_document_with_buffer(ctx, bytes)->super,
                       fz_drop_document, [=](fz_document *seal) { return drawFirstPage(ctx, seal); })
                             : fz_new_image_from_buffer(ctx, bytes);
        });
}

// Null when they are none.
static fz_image *readPicture(fz_context *ctx, der_bytes picture)
{
    // This null is the answer both for a seal without bytes and for one whose reading fails, so
    // drawing a page goes on without the picture.
    fz_image *const none = nullptr;
    return kw_find_out(ctx, "what a seal looks like", none, [=] {
        return picture.size ? ofd_new_seal_picture(ctx, picture) : none;
    }).value;
}

fz_image *ofd_seal_picture(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    // A null picture is remembered like any other, so a seal that could not be read is not tried
    // again at each drawing. The caller gets no reference of its own and must not drop the result.
    if (signature->picture_read)
        return signature->picture;
    ofd_signature_files files;
    der_bytes type, data;
    // Nobody checks a seal that lies beside a plain signature.
    if (signature->plain || ofd_read_signature_files(ctx, doc, signature->path, &files))
        return nullptr;
    // This returns before picture_read is set, as does the case above, so that the next call looks
    // again.
    if (files.signed_value.empty() && (doc->progressive || doc->encryption_state != KWPW_UNPROTECTED))
        return nullptr; // it may still come
    // From here on the result is final. It is set ahead of the steps below, so one that raises is
    // not repeated either: later calls then return null.
    signature->picture_read = true;
    // Without this anybody could list a "signature" that paints over the page.
    const bool isMissing = files.signed_value_path.empty(),
               isWrong = !isMissing && ofd_is_value_wrong(ctx, doc, *signature, files);
    // Both flags are only ever raised here, so what an earlier check found stays. A missing value
    // makes the signature doubtful, a wrong one makes it crossed, and in both cases the picture is
    // withheld.
    signature->doubtful = signature->doubtful || isMissing;
    signature->crossed = signature->crossed || isWrong;
    if (isMissing || isWrong || !ses_read_picture(der_from(files.seal), &type, &data))
        return nullptr;
    signature->picture = readPicture(ctx, data);
    return signature->picture;
}

// ---- on a page, drawn as stamp annotations that no file holds ----

static ofd_xml *newAnnot(fz_context *ctx, const char *type, const ofd_box &box, const std::string &objects)
{
    // Nothing is escaped here, so `objects` and `type` must be well-formed already. The callers
    // build them from literals and numbers; text from a document must not be passed in as it is.
    const std::string xml = "<ofd:Annot ID=\"0\" Subtype=\"None\" Type=\"" + std::string(type)
        + "\"><ofd:Appearance Boundary=\"" + ofd_box_text(box) + "\">" + objects + "</ofd:Appearance></ofd:Annot>";
    return ofd_parse_bytes(ctx, reinterpret_cast<const unsigned char *>(xml.data()), xml.size());
}

// The last argument says where the image comes from: by default it is the one that draw hands over
// in the annotation, while addSeal passes a ResourceID for an image stored in the document.
static ofd_xml *newPicture(
    fz_context *ctx, const ofd_page_signature &stamp, const char *picture = "SealAnnot=\"true\"")
{
    const ofd_box &box = stamp.box, &clip = stamp.clip;
    // This turns the unit square about its own centre. Turning comes before scaling, so at 90
    // degrees a picture in a box of 40 by 20 still fills those 40 by 20.
    const fz_matrix turn = fz_pre_translate(
        fz_pre_rotate(fz_translate(0.5f, 0.5f), float(stamp.turned)), -0.5f, -0.5f);
    // The object's coordinates start at the corner of its boundary, which is the clip, hence the
    // shift back by the clip's corner. A box of 40 by 40 with a clip at 5, 0 and no turn gives the
    // CTM 40 0 0 40 -5 0.
    const fz_matrix matrix = fz_concat(
        fz_concat(turn, fz_scale(box.w, box.h)), fz_translate(-clip.x, -clip.y));
    return newAnnot(ctx, "Stamp", box,
        "<ofd:ImageObject " + std::string(picture) + " CTM=\""
            + ofd_numbers_text({ matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f })
            + "\" Boundary=\"" + ofd_box_text(clip) + "\"/>");
}

// `attributes` has to end the opening tag itself and may add the colour elements after it. The
// path comes without its last " C", which is added here.
static std::string pathObject(const ofd_box &shown, const std::string &attributes, const std::string &path)
{
    return "<ofd:PathObject Stroke=\"true\" Boundary=\"" + ofd_box_text({ 0, 0, shown.w, shown.h }) + "\" "
        + attributes + "<ofd:AbbreviatedData>" + path + " C</ofd:AbbreviatedData></ofd:PathObject>";
}

// What the page shows of the seal: there the mark stands.
static ofd_box boxOnPage(fz_context *ctx, ofd_document *doc, const ofd_page_signature &stamp)
{
    const ofd_box shown = ofd_stamp_shown_box(&stamp);
    ofd_box sheet;
    if (ofd_get_page_box(ctx, doc, BOX_PHYSICAL, ofd_stamp_page(doc, &stamp), &sheet))
        return shown;
    // A seal at x 190, 40 wide, on a sheet 210 wide is marked in the 20 that lie on the sheet. One
    // wholly beside the sheet keeps its full box, as does one whose page box cannot be read, so
    // the mark never gets an empty box.
    const ofd_box part = ofd_rect_box(fz_intersect_rect(ofd_box_rect(shown), ofd_box_rect(sheet)));
    return ofd_box_is_empty(part) ? shown : part;
}

// One that is not called wrong is in doubt. Where the seal itself is not shown, a frame tells its place.
static ofd_xml *newMark(fz_context *ctx, const ofd_box &shown, bool wrong, bool framed)
{
    // The frame runs half a unit inside the box, so its line, 0.5 wide, is not cut off at the
    // boundary: in a box of 40 by 40 it goes from 0.5 to 39.5 and its ink from 0.25 to 39.75.
    const float width = 0.5f, right = shown.w - width, bottom = shown.h - width;
    const std::string frame = "M " + ofd_numbers_text({ width, width }) + " L "
        + ofd_numbers_text({ right, width }) + " L " + ofd_numbers_text({ right, bottom }) + " L "
        + ofd_numbers_text({ width, bottom });
    const kw_seal_mark mark = (wrong ? kw_seal_cross : kw_seal_question)(shown.w, shown.h);
    std::string path;
    // A corner that begins an outline first closes the one before it, which gives "M a L b L c C M
    // d L e"; pathObject closes the last. The very first corner must begin an outline, or the path
    // would start with " L ".
    for (int i = 0; i < mark.count; ++i)
        path += (!mark.corners[i].begins ? " L "
                        : i              ? " C M "
                                         : "M ")
            + ofd_numbers_text({ mark.corners[i].at.x, mark.corners[i].at.y });
    const std::string color = ofd_numbers_text({ float(mark.red), float(mark.green), float(mark.blue) });
    return newAnnot(ctx, "Path", shown,
        (framed ? pathObject(shown, "LineWidth=\"0.5\"><ofd:StrokeColor Value=\"255 0 0\"/>", frame) : "")
            + pathObject(shown,
                "Fill=\"true\" LineWidth=\"0.01\" Alpha=\"" + std::to_string(mark.alpha)
                    + "\"><ofd:StrokeColor Value=\"64 64 64\"/><ofd:FillColor Value=\"" + color + "\"/>",
                path));
}

// Takes the element over.
static void draw(fz_context *ctx, ofd_run_context *run, ofd_page *page, ofd_xml *element, fz_image *picture)
{
    // The annotation lives just as long as it is being run, so nothing may keep a pointer to it or
    // to the element. The picture is merely lent: whoever calls drops it, and for marks it is
    // null.
    kw_with(ctx, element, kw_drop_xml_tree, [=](ofd_xml *) {
        kw_with_new<ofd_annot>(ctx, [=](ofd_annot *annot) {
            annot->page = page;
            annot->element = element;
            annot->seal = picture;
            ofd_run_annot(ctx, annot, run);
        });
    });
}

static void drawPicture(fz_context *ctx, ofd_run_context *run, ofd_page *page, ofd_signature *signature,
    const ofd_page_signature *stamp, fz_image *picture)
{
    const bool print = run->usage && strcmp(run->usage, "Print") == 0;
    // Either branch below yields one reference to drop. Keeping the image takes an extra one,
    // because the signature goes on owning its picture.
    const bool gray = print && signature->printing == SEAL_PRINTED_GRAY;
    // What cannot be made gray is not printed at all: in colour it would pass for an original.
    kw_with(ctx, gray ? kw_gray_image(ctx, picture) : fz_keep_image(ctx, picture), fz_drop_image,
        [=](fz_image *shown) { draw(ctx, run, page, newPicture(ctx, *stamp), shown); });
    fz_image *const antifake = readPicture(ctx, der_from(signature->antifake));
    const ofd_box box = ofd_stamp_shown_box(stamp); // it fills what shows of the seal
    if (antifake)
        kw_with(ctx, antifake, fz_drop_image, [=](fz_image *above) {
            // The clip starts at 0, 0 because the box is already the part that shows. For a part
            // of 30 by 40 the CTM without a turn is 30 0 0 40 0 0. It is drawn after the seal and
            // so lies above it.
            draw(ctx, run, page,
                newPicture(ctx, { stamp->owner, stamp->page_id, box, { 0, 0, box.w, box.h }, stamp->turned }),
                above);
        });
}

static void drawSeal(fz_context *ctx, ofd_run_context *run, ofd_page *page, ofd_signature *signature,
    const ofd_page_signature *stamp)
{
    // This must come before the flags are tested below, as the first call may raise them.
    fz_image *const picture = ofd_seal_picture(ctx, page->doc, signature);
    if (picture && !signature->by_annot)
        drawPicture(ctx, run, page, signature, stamp, picture);
    // The frame is left out where an annotation shows the seal. A seal without a picture and
    // without either flag leaves nothing on the page.
    if (!signature->plain && (signature->crossed || signature->doubtful))
        draw(ctx, run, page,
            newMark(
                ctx, boxOnPage(ctx, page->doc, *stamp), signature->crossed, !picture && !signature->by_annot),
            nullptr);
}

// That the annotation shows, or null.
static const ofd_signature *signatureOf(const ofd_annot *annot)
{
    for (const ofd_signature *signature : annot->page->doc->signatures)
        if (signature->by_annot && ofd_is_named_by(signature, annot))
            return signature;
    return nullptr;
}

// An annotation that shows a signature is printed along with the seals, not with the other
// annotations. The 0 names no part, so a seal that must not be printed belongs to none.
int ofd_annot_print_part(const ofd_annot *annot)
{
    const ofd_signature *signature = signatureOf(annot);
    return !signature ? PART_ANNOTS : signature->printing == SEAL_NOT_PRINTED ? 0 : PART_SEALS;
}

// The flags are taken as they stand; nothing is judged here. A signature shown by an annotation
// must have a stamp by now, since the first one gives the place of the mark.
void ofd_run_annot_mark(fz_context *ctx, ofd_run_context *run, ofd_annot *annot)
{
    const ofd_signature *signature = signatureOf(annot);
    if (signature && (signature->crossed || signature->doubtful))
        draw(ctx, run, annot->page,
            newMark(ctx, boxOnPage(ctx, annot->page->doc, signature->stamps.front()), signature->crossed,
                false),
            nullptr);
}

void ofd_run_page_seals(fz_context *ctx, ofd_document *doc, ofd_run_context *run, ofd_page *page)
{
    const bool print = run->usage && strcmp(run->usage, "Print") == 0;
    for (size_t i = 0; i < doc->signatures.size(); ++i) {
        ofd_signature *signature = doc->signatures[i];
        // This skips the mark as well as the picture.
        if (print && signature->printing == SEAL_NOT_PRINTED)
            continue;
        for (size_t k = 0; k < signature->stamps.size(); ++k)
            if (signature->stamps[k].page_id == page->fix->id
                && ofd_stamp_page(doc, &signature->stamps[k]) == page->fix->number) // several may share an ID
                drawSeal(ctx, run, page, signature, &signature->stamps[k]);
    }
}

// ---- in copies without signatures ----

// As ink: what was white lets the text below through, in every program.
static fz_image *inkOf(fz_context *ctx, fz_image *picture)
{
    // The longer side is asked for in the picture's own pixels up to this limit: 600 for a picture
    // of 600 by 400, but 2400 for one of 3000 by 1500.
    const float longest = 2400;
    const fz_matrix own = fz_scale(float(picture->w), float(picture->h));
    return kw_on_paper(
        ctx, fz_transform_rect(fz_unit_rect, own), std::min(longest, std::max(own.a, own.d)),
        [=](fz_device *device, fz_matrix matrix) {
            fz_fill_image(ctx, device, picture, fz_concat(own, matrix), 1, fz_default_color_params);
        },
        [=](const fz_pixmap *paper, fz_matrix) {
            fz_pixmap *ink = fz_new_pixmap(ctx, fz_device_rgb(ctx), paper->w, paper->h, nullptr, 1);
            // The paper is read as three bytes a pixel without gaps between rows, and the ink is
            // written as four, the last being alpha.
            for (int i = 0; i < paper->w * paper->h; ++i) {
                const unsigned char *from = paper->samples + 3 * i,
                                    white = std::min({ from[0], from[1], from[2] });
                unsigned char *to = ink->samples + 4 * i;
                // Colours in a pixmap are stored multiplied by alpha, so taking the white share
                // off each is all it needs. A pixel of 255, 200, 200 has a white share of 200 and
                // becomes 55, 0, 0 with alpha 55; laid on white it adds up to 255, 200, 200 again.
                // Pure white becomes fully transparent.
                for (int color = 0; color < 3; ++color)
                    to[color] = (unsigned char)(from[color] - white);
                to[3] = (unsigned char)(255 - white);
            }
            return kw_with(ctx, ink, fz_drop_pixmap,
                [=](fz_pixmap *pixels) { return fz_new_image_from_pixmap(ctx, pixels, nullptr); });
        });
}

// Null without a picture, or when it cannot be written.
static fz_buffer *pngOf(fz_context *ctx, fz_image *picture, bool gray)
{
    fz_buffer *const none = nullptr;
    return !picture ? none : kw_find_out(ctx, "what a seal looks like", none, [=] {
        // Gray pictures don't pass through inkOf; addSeal makes them translucent with an Alpha
        // instead.
        return kw_with(
            ctx, (gray ? kw_gray_image : inkOf)(ctx, picture), fz_drop_image, [=](fz_image *shown) {
                return fz_new_buffer_from_image_as_png(ctx, shown, fz_default_color_params);
            });
    }).value;
}

// Takes the annotation over: its objects come onto the page.
static void put(fz_context *ctx, ofd_document *doc, ofd_xml *layer, const ofd_box &shown, ofd_xml *annot)
{
    // The boundaries were relative to the annotation and now have to be relative to the page: a
    // mark with 0 0 20 40 gets, say, 190 100 20 40. The CTM can stay, as it counts from the
    // boundary's corner. Each copy needs a new ID, because objects of a page share one numbering
    // with the rest of the document.
    for (ofd_xml *object = fz_xml_down(fz_xml_find_down(annot, "Appearance")); object;
         object = fz_xml_next(object)) {
        ofd_xml *copy = kw_xml_copy(ctx, layer, object);
        kw_xml_set_attribute(ctx, copy, "ID", std::to_string(ofd_take_unit_id(ctx, doc)).c_str());
        kw_xml_set_attribute(ctx, copy, "Boundary", ofd_box_text(shown).c_str());
    }
    kw_drop_xml_tree(ctx, annot);
}

// Without a picture the seal is only marked.
static void addSeal(fz_context *ctx, ofd_document *doc, const ofd_signature &judged,
    const ofd_page_signature &stamp, int picture = 0, bool gray = false)
{
    // If the page is not found or has no layer to write to, nothing is added and nobody is told.
    const fixpage *fix = ofd_find_page(doc, ofd_stamp_page(doc, &stamp));
    ofd_entry *entry = fix ? ofd_read_entry_push(ctx, doc, nullptr, fix->path.c_str()) : nullptr;
    if (ofd_xml *const layer = entry ? ofd_top_layer(ctx, doc, entry->xml) : nullptr) {
        const ofd_box shown = ofd_stamp_shown_box(&stamp);
        // With resource 7 in gray this gives ResourceID="7" Alpha="190", to be pasted into the
        // image's tag.
        const std::string resource = "ResourceID=\"" + std::to_string(picture)
            + (gray ? "\" Alpha=\"190\"" : "\"");
        if (picture)
            put(ctx, doc, layer, shown, newPicture(ctx, stamp, resource.c_str()));
        const ofd_box marked = boxOnPage(ctx, doc, stamp);
        if (judged.crossed || judged.doubtful)
            put(ctx, doc, layer, marked, newMark(ctx, marked, judged.crossed, !picture));
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    }
    ofd_drop_entry(ctx, entry);
}

// `doc` is the copy that gets changed, `judged` the document it was made from. The flags are
// carried over first, because addSeal reads them. After an error the copy may already hold some of
// the seals, so it should be thrown away.
int ofd_keep_seal_pictures(fz_context *ctx, ofd_document *doc, const ofd_document *judged, bool gray)
{
    // What was found there has no signature here that could tell.
    for (ofd_signature *signature : doc->signatures)
        for (const ofd_signature *own : judged->signatures)
            if (own->path == signature->path) {
                signature->crossed = own->crossed;
                signature->doubtful = own->doubtful;
                if (own->by_annot) // which goes on showing it
                    addSeal(ctx, doc, *own, own->stamps.front());
            }
    for (ofd_signature *signature : doc->signatures) {
        if (signature->plain || signature->stamps.empty() || signature->by_annot)
            continue;
        fz_buffer *png = pngOf(ctx, ofd_seal_picture(ctx, doc, signature), gray);
        // 0 stands for no picture and a negative number for an error.
        const int picture = png ? ofd_add_image_resource(ctx, doc, png) : 0;
        fz_drop_buffer(ctx, png);
        // In gray, a seal that has no picture and is merely doubtful ends the whole copy with an
        // error; in colour it is marked and the work goes on.
        if (picture < 0
            || (!picture && !signature->crossed && gray)) // a copy that lacked a seal would not be one
            return OFD_ERROR_RESOURCE;
        for (const ofd_page_signature &stamp : signature->stamps)
            addSeal(ctx, doc, *signature, stamp, picture, gray);
    }
    // By now put has taken all its new IDs, so one update is enough. The signatures go last, since
    // their stamps and seals were needed until here.
    const int code = ofd_update_max_unit_id(ctx, doc);
    return code || doc->signatures.empty() ? code : ofd_clear_signatures(ctx, doc);
}

int ofd_save_with_gray_seals(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_document *const none = nullptr, *const copy = kw_find_out(ctx, "what was written", none, [=] {
        return ofd_open_written_copy(ctx, doc);
    }).value;
    // Without a copy the code is an error, so the save below is never reached with null.
    int code = copy && copy->active ? ofd_keep_seal_pictures(ctx, copy, doc, true) : int(OFD_ERROR_RESOURCE);
    code = code ? code : ofd_save_copy(ctx, copy, path);
    fz_drop_document(ctx, copy ? &copy->super : nullptr);
    return code;
}
