/*
 * Looks for things on a PDF page that programs may show differently: in its annotations, pictures,
 * colours, fonts and graphics states. Annotations come first, then a list of resources is worked
 * off, to which each drawing that is no picture adds its own, so nested drawings are reached
 * without deep recursion. The numbers of objects already looked at are kept in a set that belongs
 * to the caller. The search ends at the first odd thing.
 */
#include "engine/pdf/odd_looks.h"

#include "engine/fitz/two_shapes.h"
#include "engine/mupdf/color_profile.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct looks {
    // If the caller passes the same set for several pages, an object is judged only on the first
    // that has it; a later false says nothing about it.
    std::set<int> *seen;
    std::vector<pdf_obj *> resources; // still to be looked at
};

bool isBox(fz_context *ctx, pdf_obj *box)
{
    bool is = pdf_array_len(ctx, box) == 4;
    for (int i = 0; i < 4 && is; ++i)
        is = pdf_is_number(ctx, pdf_array_get(ctx, box, i));
    return is;
}

bool hasOddColours(fz_context *ctx, looks *all, pdf_obj *colours)
{
    // Colours given by name are never odd here. Number 0 means that the array stands inside
    // another object; it cannot be remembered and is examined each time.
    if (!pdf_is_array(ctx, colours)
        || (pdf_to_num(ctx, colours) && !all->seen->insert(pdf_to_num(ctx, colours)).second))
        return false;
    fz_colorspace *space = nullptr;
    fz_try(ctx) space = pdf_load_colorspace(ctx, colours);
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // then nobody uses them
    // The entries of a palette are colours of its base, so the base is what is tested.
    const bool odd = kw_hides_colors(fz_colorspace_is_indexed(ctx, space) ? space->u.indexed.base : space);
    fz_drop_colorspace(ctx, space);
    return odd;
}

// Some programs show a picture without its colours or number of bits, or packed in a way that nobody knows,
// others a hole.
bool isOddPicture(fz_context *ctx, pdf_obj *picture)
{
    const char *known[] = { "FlateDecode", "LZWDecode", "RunLengthDecode", "ASCIIHexDecode", "ASCII85Decode",
        "DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode", "Crypt" };
    pdf_obj *filters = pdf_dict_get(ctx, picture, PDF_NAME(Filter));
    const int count = pdf_is_array(ctx, filters) ? pdf_array_len(ctx, filters) : filters ? 1 : 0;
    const char *last = "";
    for (int i = 0; i < count; ++i) {
        // Every filter must be known by its full name; a short form such as Fl makes the picture
        // odd. The last one is kept, since its output is the picture itself.
        last = pdf_to_name(ctx, pdf_is_array(ctx, filters) ? pdf_array_get(ctx, filters, i) : filters);
        if (std::none_of(
                std::begin(known), std::end(known), [&](const char *one) { return !strcmp(one, last); }))
            return true;
    }
    // Entries 5 to 8 of `known`, from DCTDecode to CCITTFaxDecode, so the order of that list
    // matters. A picture that ends in one of them needs no further entries, nor does an image
    // mask; one with FlateDecode alone needs both its bits and its colours.
    const bool saysItself = std::any_of(
        known + 5, known + 9, [&](const char *one) { return !strcmp(one, last); });
    return !saysItself && !pdf_dict_get_bool(ctx, picture, PDF_NAME(ImageMask))
        && !(pdf_is_number(ctx, pdf_dict_get(ctx, picture, PDF_NAME(BitsPerComponent)))
            && pdf_dict_get(ctx, picture, PDF_NAME(ColorSpace)));
}

// Adds the resources that it has itself.
bool isOddDrawing(fz_context *ctx, looks *all, pdf_obj *drawing)
{
    const int number = pdf_to_num(ctx, drawing);
    // Noted before its parts are followed, so that a soft mask that leads back to its picture ends
    // here instead of going round.
    if (!pdf_is_stream(ctx, drawing) || !all->seen->insert(number).second)
        return false;
    pdf_obj *kind = pdf_dict_get(ctx, drawing, PDF_NAME(Subtype));
    if (pdf_name_eq(ctx, kind, PDF_NAME(Image)))
        return isOddPicture(ctx, drawing)
            || hasOddColours(ctx, all, pdf_dict_get(ctx, drawing, PDF_NAME(ColorSpace)))
            || isOddDrawing(ctx, all, pdf_dict_get(ctx, drawing, PDF_NAME(SMask)));
    // May add null, which does no harm: its dictionaries all have length 0.
    all->resources.push_back(pdf_dict_get(ctx, drawing, PDF_NAME(Resources)));
    return pdf_dict_gets(ctx, drawing, "Subtype2") || !isBox(ctx, pdf_dict_get(ctx, drawing, PDF_NAME(BBox)));
}

bool isTwoFacedFont(fz_context *ctx, looks *all, pdf_obj *file)
{
    if (!pdf_is_stream(ctx, file) || !all->seen->insert(pdf_to_num(ctx, file)).second)
        return false;
    fz_buffer *bytes = nullptr;
    bool found = false;
    fz_var(bytes);
    fz_var(found);
    fz_try(ctx)
    {
        bytes = pdf_load_stream(ctx, file);
        found = kw_has_two_shapes(ctx, bytes);
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // then nobody reads it
    return found;
}

// Letters of no kind show here alone.
bool isOddFont(fz_context *ctx, looks *all, pdf_obj *font)
{
    if (pdf_name_eq(ctx, pdf_dict_get(ctx, font, PDF_NAME(Subtype)), PDF_NAME(TrueType))
        && isTwoFacedFont(ctx, all, pdf_dict_getp(ctx, font, "FontDescriptor/FontFile2")))
        return true;
    const char *known[] = { "Type0", "Type1", "MMType1", "Type3", "TrueType" },
               *kind = pdf_dict_get_name(ctx, font, PDF_NAME(Subtype));
    // A dictionary without a kind matches no name and is odd; something that is no dictionary is
    // not.
    return pdf_is_dict(ctx, font) && std::none_of(std::begin(known), std::end(known), [&](const char *one) {
        return !strcmp(one, kind);
    });
}

// Functions that change all colours are left out here.
bool changesColours(fz_context *ctx, pdf_obj *state)
{
    for (const char *name : { "TR", "TR2" }) {
        pdf_obj *function = pdf_dict_gets(ctx, state, name);
        // A name such as Identity is no function and does not count; an array may hold one for
        // each colour.
        if (pdf_is_dict(ctx, function) || pdf_is_array(ctx, function))
            return true;
    }
    return false;
}

bool hasOddResources(fz_context *ctx, looks *all)
{
    while (!all->resources.empty()) {
        pdf_obj *resources = all->resources.back();
        all->resources.pop_back();
        const int number = pdf_to_num(ctx, resources);
        // Resources without a number are not remembered. They still cannot make the loop endless,
        // as the drawing that holds them is noted and adds them once.
        if (number && !all->seen->insert(number).second)
            continue;
        pdf_obj *drawings = pdf_dict_get(ctx, resources, PDF_NAME(XObject)),
                *states = pdf_dict_get(ctx, resources, PDF_NAME(ExtGState)),
                *fonts = pdf_dict_get(ctx, resources, PDF_NAME(Font)),
                *colours = pdf_dict_get(ctx, resources, PDF_NAME(ColorSpace));
        for (int i = 0; i < pdf_dict_len(ctx, colours); ++i)
            if (hasOddColours(ctx, all, pdf_dict_get_val(ctx, colours, i)))
                return true;
        for (int i = 0; i < pdf_dict_len(ctx, fonts); ++i)
            if (isOddFont(ctx, all, pdf_dict_get_val(ctx, fonts, i)))
                return true;
        for (int i = 0; i < pdf_dict_len(ctx, drawings); ++i)
            if (isOddDrawing(ctx, all, pdf_dict_get_val(ctx, drawings, i)))
                return true;
        for (int i = 0; i < pdf_dict_len(ctx, states); ++i)
            if (changesColours(ctx, pdf_dict_get_val(ctx, states, i)))
                return true;
    }
    return false;
}

// Links, and what is no field, have no picture here. What is invisible is so for some programs alone, if they
// know its kind.
bool isLeftOutHere(fz_context *ctx, pdf_obj *annot)
{
    pdf_obj *kind = pdf_dict_get(ctx, annot, PDF_NAME(Subtype));
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    const bool isWidget = pdf_name_eq(ctx, kind, PDF_NAME(Widget));
    return (flags & PDF_ANNOT_IS_INVISIBLE) || pdf_name_eq(ctx, kind, PDF_NAME(Link))
        || pdf_name_eq(ctx, kind, PDF_NAME(Popup)) || !pdf_is_name(ctx, kind)
        || (isWidget
            && !(pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT))
                && pdf_dict_get_inheritable(ctx, annot, PDF_NAME(T))));
}

bool hasOddAnnot(fz_context *ctx, looks *all, pdf_obj *annots)
{
    const int hidden = PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
        pdf_obj *annot = pdf_array_get(ctx, annots, i), *place = pdf_dict_get(ctx, annot, PDF_NAME(Rect)),
                *drawing = pdf_dict_getp(ctx, annot, "AP/N");
        // Passed over are annotations without a normal look, unseen ones and those with an empty
        // place. A place that is not four numbers is not passed over: it makes the annotation odd
        // below.
        if (!drawing || (pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & hidden)
            || (isBox(ctx, place) && fz_is_empty_rect(pdf_to_rect(ctx, place))))
            continue;
        bool odd = !isBox(ctx, place) || isLeftOutHere(ctx, annot) || isOddDrawing(ctx, all, drawing);
        // All states are examined, not just the current one, as another may be chosen later.
        for (int k = 0; !pdf_is_stream(ctx, drawing) && k < pdf_dict_len(ctx, drawing); ++k) // of its states
            odd = odd || isOddDrawing(ctx, all, pdf_dict_get_val(ctx, drawing, k));
        if (odd)
            return true;
    }
    return false;
}

} // namespace

bool kw_pdf_has_odd_looks(fz_context *ctx, pdf_document *pdf, int page, std::set<int> *seen)
{
    pdf_obj *object = pdf_lookup_page_obj(ctx, pdf, page);
    const auto all = new looks{ seen, {} };
    bool odd = false;
    fz_var(odd);
    fz_try(ctx)
    {
        all->resources.push_back(pdf_dict_get_inheritable(ctx, object, PDF_NAME(Resources)));
        // The order matters: the drawings of annotations add their resources to the list that
        // hasOddResources then empties.
        odd = hasOddAnnot(ctx, all, pdf_dict_get(ctx, object, PDF_NAME(Annots))) || hasOddResources(ctx, all);
    }
    fz_always(ctx) delete all;
    fz_catch(ctx) fz_rethrow(ctx);
    return odd;
}
