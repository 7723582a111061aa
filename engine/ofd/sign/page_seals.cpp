// The seals of a page, drawn as stamp annotations that no file holds.
#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/run/annot_run.h"
#include "engine/ofd/run/context.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/records/seal_mark.h"

#include <cstring>

static std::string textOf(const ofd_box &box) { return ofd_numbers_text({ box.x, box.y, box.w, box.h }); }

// Builds the annotation as text and has it parsed, so the result has the same form as one read
// from a file. The caller owns the returned tree; put and draw both take it over and drop it.
// Objects inside are placed relative to the corner of the box.
static ofd_xml *newAnnot(fz_context *ctx, const char *type, const ofd_box &box, const std::string &objects)
{
    const std::string xml = "<ofd:Annot ID=\"0\" Subtype=\"None\" Type=\"" + std::string(type)
        + "\"><ofd:Appearance Boundary=\"" + textOf(box) + "\">" + objects + "</ofd:Appearance></ofd:Annot>";
    return ofd_parse_bytes(ctx, reinterpret_cast<const unsigned char *>(xml.data()), xml.size());
}

// The matrix takes the unit square of the picture to the seal's box: it turns about the square's
// centre, stretches to the box, then shifts back by the clip's corner, because the object's own
// boundary is the clip. With a box 40 wide and a clip at x 10, 10 wide, the picture runs from -10
// to 30 and the boundary shows its second quarter. Turning comes before stretching, so after a
// quarter turn the picture still fills the box.
static ofd_xml *newPicture(
    fz_context *ctx, const ofd_page_signature &stamp, const char *picture = "SealAnnot=\"true\"")
{
    const ofd_box &box = stamp.box, &clip = stamp.clip;
    const fz_matrix turn = fz_pre_translate(
        fz_pre_rotate(fz_translate(0.5f, 0.5f), float(stamp.turned)), -0.5f, -0.5f);
    const fz_matrix matrix = fz_concat(
        fz_concat(turn, fz_scale(box.w, box.h)), fz_translate(-clip.x, -clip.y));
    return newAnnot(ctx, "Stamp", box,
        "<ofd:ImageObject " + std::string(picture) + " CTM=\""
            + ofd_numbers_text({ matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f })
            + "\" Boundary=\"" + textOf(clip) + "\"/>");
}

// The attributes must also close the start tag and bring the colour elements, since the path data
// follows them directly. The closing C is added here, so a path is handed in with its last outline
// open.
static std::string pathObject(const ofd_box &shown, const std::string &attributes, const std::string &path)
{
    return "<ofd:PathObject Stroke=\"true\" Boundary=\"" + textOf({ 0, 0, shown.w, shown.h }) + "\" "
        + attributes + "<ofd:AbbreviatedData>" + path + " C</ofd:AbbreviatedData></ofd:PathObject>";
}

// Over what shows of the seal. One that is not called wrong is in doubt. Where the seal itself is not shown,
// a frame tells its place.
static ofd_xml *newMark(fz_context *ctx, const ofd_page_signature &stamp, bool wrong, bool framed)
{
    const ofd_box shown = ofd_stamp_shown_box(&stamp);
    // The frame's line is 0.5 wide and its middle lies 0.5 inside the edge, so it covers 0.25 to
    // 0.75 and the boundary cuts nothing off. For 30 by 20 the corners are 0.5, 0.5 and 29.5,
    // 19.5.
    const float width = 0.5f, right = shown.w - width, bottom = shown.h - width;
    const std::string frame = "M " + ofd_numbers_text({ width, width }) + " L "
        + ofd_numbers_text({ right, width }) + " L " + ofd_numbers_text({ right, bottom }) + " L "
        + ofd_numbers_text({ width, bottom });
    const kw_seal_mark mark = (wrong ? kw_seal_cross : kw_seal_question)(shown.w, shown.h);
    std::string path;
    // A corner that begins an outline closes the one before it, except the very first. Two
    // triangles give "M a L b L c C M d L e L f", and pathObject adds the last C.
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

// Takes the annotation over: its objects come onto the page.
static void put(fz_context *ctx, ofd_document *doc, ofd_xml *layer, const ofd_box &shown, ofd_xml *annot)
{
    // On the page no Appearance places the objects, so each copy gets a fresh ID and the shown box
    // as its boundary. A picture's matrix counts from the corner of its boundary and so stays
    // right. The copies belong to the layer, which is why the annotation can be dropped
    // afterwards.
    for (ofd_xml *object = fz_xml_down(fz_xml_find_down(annot, "Appearance")); object;
         object = fz_xml_next(object)) {
        ofd_xml *copy = kw_xml_copy(ctx, layer, object);
        kw_xml_set_attribute(ctx, copy, "ID", std::to_string(ofd_take_unit_id(ctx, doc)).c_str());
        kw_xml_set_attribute(ctx, copy, "Boundary", textOf(shown).c_str());
    }
    kw_drop_xml_tree(ctx, annot);
}

// Here the picture is the ID of a resource, and 0 means there is none, in which case the mark
// brings its own frame. The mark is put after the picture so that it lies above it. If a seal is
// both wrong and doubtful, it gets the cross.
void ofd_put_seal(fz_context *ctx, ofd_document *doc, ofd_xml *layer, const ofd_page_signature &stamp,
    int picture, bool gray, bool wrong, bool doubtful)
{
    const ofd_box shown = ofd_stamp_shown_box(&stamp);
    if (picture)
        put(ctx, doc, layer, shown,
            newPicture(ctx, stamp,
                ("ResourceID=\"" + std::to_string(picture) + (gray ? "\" Alpha=\"190\"" : "\"")).c_str()));
    if (wrong || doubtful)
        put(ctx, doc, layer, shown, newMark(ctx, stamp, wrong, !picture));
}

// Takes the element over.
static void draw(fz_context *ctx, ofd_run_context *run, ofd_page *page, ofd_xml *element, fz_image *picture)
{
    // The element has to outlive the annotation that points to it, hence the nesting. The picture
    // is only lent for the call, and null when a mark is drawn.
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
    // Without a usage the page counts as shown, not printed, and the picture keeps its colours.
    const bool print = run->usage && strcmp(run->usage, "Print") == 0;
    const bool gray = print && signature->printing == SEAL_PRINTED_GRAY;
    // What cannot be made gray is not printed at all: in colour it would pass for an original.
    kw_with(ctx, gray ? kw_gray_image(ctx, picture) : fz_keep_image(ctx, picture), fz_drop_image,
        [=](fz_image *shown) { draw(ctx, run, page, newPicture(ctx, *stamp), shown); });
    // Drawn after the seal's picture and so above it. Its clip is its whole box: where 10 of a
    // seal's 40 show at a page's edge, this picture is squeezed into the 10 instead of being cut
    // like the seal.
    fz_image *const antifake = ofd_read_picture(ctx, der_from(signature->antifake));
    const ofd_box box = ofd_stamp_shown_box(stamp); // it fills what shows of the seal
    if (antifake)
        kw_with(ctx, antifake, fz_drop_image, [=](fz_image *above) {
            draw(ctx, run, page,
                newPicture(ctx, { stamp->owner, stamp->page_id, box, { 0, 0, box.w, box.h }, stamp->turned }),
                above);
        });
}

static void drawSeal(fz_context *ctx, ofd_run_context *run, ofd_page *page, ofd_signature *signature,
    const ofd_page_signature *stamp)
{
    fz_image *picture = ofd_seal_picture(ctx, page->doc, signature);
    // Of a wrong seal the picture stays in sight where its signer has put it there, whoever that is.
    if (signature->crossed && signature->value_state != VALUE_SOUND)
        picture = nullptr;
    // A seal shown by an annotation of the document gets its picture from there; drawing it here
    // too would double it.
    if (picture && !signature->by_annot)
        drawPicture(ctx, run, page, signature, stamp, picture);
    const bool wrong = signature->crossed || signature->value_state == VALUE_WRONG;
    // A missing value always raises the question mark, but other doubts do so only while a picture
    // is in sight. The frame in the mark is left for seals with neither a picture nor an
    // annotation.
    const bool doubtful = signature->value_state == VALUE_MISSING || (signature->doubtful && picture);
    if (!signature->plain && (wrong || doubtful))
        draw(ctx, run, page, newMark(ctx, *stamp, wrong, !picture && !signature->by_annot), nullptr);
}

// That the annotation shows, or null.
static const ofd_signature *signatureOf(const ofd_annot *annot)
{
    for (const ofd_signature *signature : annot->page->doc->signatures)
        if (signature->by_annot && ofd_is_named_by(signature, annot))
            return signature;
    return nullptr;
}

// An annotation that shows no signature counts with the ordinary ones. One that does counts with
// the seals, or with nothing, as 0, if its signature is not to be printed.
int ofd_annot_print_part(const ofd_annot *annot)
{
    const ofd_signature *signature = signatureOf(annot);
    return !signature ? PART_ANNOTS : signature->printing == SEAL_NOT_PRINTED ? 0 : PART_SEALS;
}

// The annotation draws the seal itself, so only the mark is added and no frame. It is placed by
// the signature's first stamp, so a signature shown by an annotation must have one.
void ofd_run_annot_mark(fz_context *ctx, ofd_run_context *run, ofd_annot *annot)
{
    const ofd_signature *signature = signatureOf(annot);
    if (signature && (signature->crossed || signature->doubtful))
        draw(ctx, run, annot->page, newMark(ctx, signature->stamps.front(), signature->crossed, false),
            nullptr);
}

void ofd_run_page_seals(fz_context *ctx, ofd_document *doc, ofd_run_context *run, ofd_page *page)
{
    const bool print = run->usage && strcmp(run->usage, "Print") == 0;
    for (size_t i = 0; i < doc->signatures.size(); ++i) {
        ofd_signature *signature = doc->signatures[i];
        if (print && signature->printing == SEAL_NOT_PRINTED)
            continue;
        // The ID alone does not settle the page: the stamp must also resolve to this page's
        // number, or a seal would appear on each page that shares the ID. Signatures are drawn in
        // list order, later ones on top.
        for (size_t k = 0; k < signature->stamps.size(); ++k)
            if (signature->stamps[k].page_id == page->fix->id
                && ofd_stamp_page(doc, &signature->stamps[k]) == page->fix->number) // several may share an ID
                drawSeal(ctx, run, page, signature, &signature->stamps[k]);
    }
}
