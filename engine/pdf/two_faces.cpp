/*
 * Finds the first page of a PDF that may look different on screen than on paper, or here than in
 * other programs. The search first looks at the actions of the whole document, then reads the
 * layers once, then takes page after page. For a page, the resources and the parts of its
 * annotations are put on the walk's open list, and isOdd judges the parts that the walk hands it.
 * One record of layers, colours and profiles serves all pages, so what they share need not be
 * judged again. Two smaller questions, about one annotation and about actions that show or hide,
 * use a walk of their own.
 */
#include "engine/pdf/two_faces.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/two_shapes.h"
#include "engine/mupdf/color_profile.h"
#include "engine/pdf/sign_looks.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>

namespace {

// Compares whole names, case included. MuPDF gives an empty name for a missing one, so a list can
// hold "" to match that.
bool isOneOf(const char *name, const std::initializer_list<const char *> &names)
{
    return std::any_of(names.begin(), names.end(), [name](const char *one) { return !strcmp(name, one); });
}

// Lives as long as the search through one document. readLayers has to fill the layers before a
// page is judged; the colours and profiles grow from page to page.
struct looks {
    kw_pdf_part_walk walk;
    // off: hidden when the document opens. changing: named by an event that can switch them by
    // zoom, language or user.
    std::unordered_set<int> off, changing;   // layers, by number
    std::set<std::string> colours, profiles; // as they are written, and by name
};

// ---- layers (8.11) ----

void addNumbers(fz_context *ctx, pdf_obj *list, std::unordered_set<int> *numbers)
{
    // pdf_to_num gives the number of the reference, without which a layer could not be found again
    // in the sets.
    for (int i = 0; i < pdf_array_len(ctx, list); ++i)
        numbers->insert(pdf_to_num(ctx, pdf_array_get(ctx, list, i)));
}

// Some are seen at some sizes of the page alone, or by some people (8.11.4.4).
void readLayers(fz_context *ctx, pdf_document *pdf, looks *all)
{
    // Without layers these are null, and null has length 0 and no entries, so both sets stay empty
    // with no further test.
    pdf_obj *layers = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties"),
            *settings = pdf_dict_get(ctx, layers, PDF_NAME(D)), *events = pdf_dict_gets(ctx, settings, "AS");
    // Here all layers start hidden but for those in ON. With layers 5, 6 and 7 and ON naming 6,
    // off holds 5 and 7.
    if (pdf_name_eq(ctx, pdf_dict_gets(ctx, settings, "BaseState"), PDF_NAME(OFF))) {
        addNumbers(ctx, pdf_dict_get(ctx, layers, PDF_NAME(OCGs)), &all->off);
        pdf_obj *shown = pdf_dict_get(ctx, settings, PDF_NAME(ON));
        for (int i = 0; i < pdf_array_len(ctx, shown); ++i)
            all->off.erase(pdf_to_num(ctx, pdf_array_get(ctx, shown, i)));
    }
    // Comes after ON has been taken out, so a layer in both lists counts as hidden.
    addNumbers(ctx, pdf_dict_get(ctx, settings, PDF_NAME(OFF)), &all->off);
    for (int i = 0; i < pdf_array_len(ctx, events); ++i) {
        pdf_obj *event = pdf_array_get(ctx, events, i), *reasons = pdf_dict_gets(ctx, event, "Category"),
                *affected = pdf_dict_get(ctx, event, PDF_NAME(OCGs));
        bool changes = false;
        // View and Print need no event here: isTwoFacedLayer compares those two states straight
        // from the layer's usage.
        for (int k = 0; k < pdf_array_len(ctx, reasons); ++k)
            changes = changes || isOneOf(pdf_array_get_name(ctx, reasons, k), { "Zoom", "Language", "User" });
        // isNew is asked only once the event counts, so a list that also belongs to an event of
        // another category is still read.
        if (changes && all->walk.isNew(pdf_to_num(ctx, affected), KIND_LAYERS)) // many may share them
            addNumbers(ctx, affected, &all->changing);
    }
}

bool isTwoFacedLayer(fz_context *ctx, const looks *all, pdf_obj *layer)
{
    pdf_obj *usage = pdf_dict_gets(ctx, layer, "Usage");
    if (!usage)
        return false;
    const int number = pdf_to_num(ctx, layer);
    // What the usage says for this state goes first, and the document's default fills in only
    // where it says neither ON nor OFF. With layer 12 in off, PrintState ON and no ViewState, it
    // is hidden on screen but not on paper, so the two differ. If neither state is given, both
    // follow the default and agree.
    const auto isHidden = [&](const char *state) {
        const char *said = pdf_to_name(ctx, pdf_dict_getp(ctx, usage, state));
        return !strcmp(said, "OFF") || (strcmp(said, "ON") != 0 && all->off.count(number));
    };
    // A changing layer counts only if its own usage also has something to change by; the event
    // alone is not enough.
    return isHidden("View/ViewState") != isHidden("Print/PrintState")
        || (all->changing.count(number)
            && (pdf_dict_gets(ctx, usage, "Zoom") || pdf_dict_gets(ctx, usage, "Language")
                || pdf_dict_gets(ctx, usage, "User")));
}

// ---- drawings ----

bool isBox(fz_context *ctx, pdf_obj *box)
{
    // Anything that is no array has length 0, so a missing box fails here too.
    bool is = pdf_array_len(ctx, box) == 4;
    for (int i = 0; i < 4 && is; ++i)
        is = pdf_is_number(ctx, pdf_array_get(ctx, box, i));
    return is;
}

// Printers get another one in its place (8.9.5.4).
bool hasPrintedPicture(fz_context *ctx, pdf_obj *picture)
{
    pdf_obj *others = pdf_dict_gets(ctx, picture, "Alternates");
    for (int i = 0; i < pdf_array_len(ctx, others); ++i)
        if (pdf_to_bool(ctx, pdf_dict_gets(ctx, pdf_array_get(ctx, others, i), "DefaultForPrinting")))
            return true;
    return false;
}

// Packed in a way that nobody knows (7.4), or without its size, its colours or number of bits (8.9.5.1).
bool isOddPicture(fz_context *ctx, pdf_obj *picture)
{
    pdf_obj *filters = pdf_dict_get(ctx, picture, PDF_NAME(Filter));
    // The entry may be one name or a list of them; a single name is read as a list of one.
    const int count = pdf_is_array(ctx, filters) ? pdf_array_len(ctx, filters) : filters ? 1 : 0;
    bool saysItself = pdf_dict_get_bool(ctx, picture, PDF_NAME(ImageMask)),
         hasSize = pdf_dict_get_int(ctx, picture, PDF_NAME(Width)) > 0
        && pdf_dict_get_int(ctx, picture, PDF_NAME(Height)) > 0;
    for (int i = 0; i < count; ++i) {
        const char *name = pdf_to_name(
            ctx, pdf_is_array(ctx, filters) ? pdf_array_get(ctx, filters, i) : filters);
        // These filters unpack to pixels and know the colours and bits themselves; those below
        // give back plain bytes.
        const bool ofPictures = isOneOf(name, { "DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode" });
        if (!ofPictures
            && !isOneOf(name,
                { "FlateDecode", "LZWDecode", "RunLengthDecode", "ASCIIHexDecode", "ASCII85Decode",
                    "Crypt" }))
            return true;
        // Only the last filter yields the pixels. FlateDecode then DCTDecode says itself;
        // DCTDecode then FlateDecode does not, and needs both entries in the dictionary.
        saysItself = saysItself || (ofPictures && i == count - 1);
        // JPEG 2000 data carries its own width and height, so the dictionary may leave them out.
        hasSize = hasSize || !strcmp(name, "JPXDecode");
    }
    if (!hasSize)
        return true;
    return !saysItself
        && !(pdf_is_number(ctx, pdf_dict_get(ctx, picture, PDF_NAME(BitsPerComponent)))
            && pdf_dict_get(ctx, picture, PDF_NAME(ColorSpace)));
}

// Here a picture is left out when its mask is none (8.9.5.1). Others show it without.
bool hasOddMask(fz_context *ctx, pdf_obj *picture)
{
    // A stream passes as a dictionary too, so a good mask gets as far as the second test, while no
    // mask at all is not odd.
    pdf_obj *const mask = pdf_dict_get(ctx, picture, PDF_NAME(SMask));
    return pdf_is_dict(ctx, mask)
        && !(pdf_is_stream(ctx, mask) && pdf_dict_geta(ctx, mask, PDF_NAME(Width), PDF_NAME(W)));
}

// Printers may know another language than screens, and a form without a box has no size (8.10.2).
bool isOddDrawing(fz_context *ctx, pdf_obj *drawing)
{
    if (!pdf_is_stream(ctx, drawing))
        return false;
    // Whatever is not an image is judged as a form, so a drawing without a subtype needs a box as
    // well.
    return pdf_name_eq(ctx, pdf_dict_get(ctx, drawing, PDF_NAME(Subtype)), PDF_NAME(Image))
        ? hasPrintedPicture(ctx, drawing) || hasOddMask(ctx, drawing) || isOddPicture(ctx, drawing)
        : pdf_dict_gets(ctx, drawing, "Subtype2") || !isBox(ctx, pdf_dict_get(ctx, drawing, PDF_NAME(BBox)));
}

// The same may be written on every page, and stand in many copies.
bool isNewColour(fz_context *ctx, looks *all, pdf_obj *colours)
{
    char text[256];
    size_t length = 0;
    // References are printed as numbers, not followed, so two arrays that name the same profile
    // object give the same text. MuPDF allocates when 256 bytes are too few, and only then is
    // there something to free.
    char *written = pdf_sprint_obj(ctx, text, sizeof text, &length, colours, 1, 0);
    const bool isNew = all->colours.emplace(written, length).second;
    if (written != text)
        fz_free(ctx, written);
    return isNew;
}

// Profiles that make paper of ink, which few programs go by (8.6.5).
bool isOddColour(fz_context *ctx, looks *all, pdf_obj *colours)
{
    const size_t most = 200; // profiles: each takes a while, and honest documents have a few
    // A palette is judged by the colours that its entries are written in: [/Indexed [/ICCBased 9 0
    // R] 255 ...] is taken as [/ICCBased 9 0 R].
    if (isOneOf(pdf_array_get_name(ctx, colours, 0), { "Indexed", "I" }))
        colours = pdf_array_get(ctx, colours, 1);
    if (!isOneOf(pdf_array_get_name(ctx, colours, 0), { "CalGray", "CalRGB", "ICCBased" })
        || !isNewColour(ctx, all, colours))
        return false;
    fz_colorspace *space = nullptr;
    fz_try(ctx) space = pdf_load_colorspace(ctx, colours);
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // then nobody uses them
    // A profile is counted and tested once for each name, even if several arrays lead to it. The
    // 201st makes the document odd by its number alone, without being tested.
    const bool odd = kw_profile_of(space) && all->profiles.insert(space->name).second
        && (all->profiles.size() > most || kw_hides_colors(space));
    fz_drop_colorspace(ctx, space);
    return odd;
}

// A font file that cannot be unpacked or read counts as having one shape; only a lack of memory is
// passed on to the caller.
bool hasTwoShapes(fz_context *ctx, pdf_obj *file)
{
    fz_buffer *bytes = nullptr;
    bool found = false;
    // MuPDF leaves a try block by a long jump. Without these two lines, values set inside could be
    // lost, and the buffer with them.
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

// Letters of most fonts are known by their names. Where their codes count, MuPDF may take another table of
// the font file than it should (9.6.5.4).
bool goesByCodes(fz_context *ctx, pdf_obj *font)
{
    const int symbolic = 4, other = 32;
    // With flags of 4 the font is symbolic alone and goes by codes; with 32, or 36 where both bits
    // are set, it does not, if it has an encoding.
    const int flags = pdf_dict_get_int(
        ctx, pdf_dict_get(ctx, font, PDF_NAME(FontDescriptor)), PDF_NAME(Flags));
    return !pdf_dict_get(ctx, font, PDF_NAME(Encoding)) || (flags & (symbolic | other)) == symbolic;
}

// Of no kind that there is (9.5), or with two shapes for a letter.
bool isOddFont(fz_context *ctx, looks *all, pdf_obj *font)
{
    const char *kind = pdf_dict_get_name(ctx, font, PDF_NAME(Subtype));
    if (!isOneOf(kind, { "Type0", "Type1", "MMType1", "Type3", "TrueType" }))
        return true;
    pdf_obj *file = pdf_dict_getp(ctx, font, "FontDescriptor/FontFile2");
    // The cheap tests stand first, as the last one unpacks the whole file. isNew comes after
    // goesByCodes, so a file shared with a font that goes by names is still looked at for this
    // one.
    return !strcmp(kind, "TrueType") && goesByCodes(ctx, font) && pdf_is_stream(ctx, file)
        && all->walk.isNew(pdf_to_num(ctx, file), KIND_INK) && hasTwoShapes(ctx, file);
}

// Functions that change all colours are left out here (10.5).
bool changesColours(fz_context *ctx, pdf_obj *state)
{
    // A plain name, such as Identity, is no function and passes. An array counts without a look at
    // what is in it.
    for (const char *name : { "TR", "TR2" }) {
        pdf_obj *function = pdf_dict_gets(ctx, state, name);
        if (pdf_is_dict(ctx, function) || pdf_is_array(ctx, function))
            return true;
    }
    return false;
}

// Others leave out a mask that is no group (11.6.5.2), and show what it hides here.
bool isOddMask(fz_context *ctx, pdf_obj *mask)
{
    // A state can also name None as its mask, which is no dictionary and so not odd.
    return pdf_is_dict(ctx, mask) && !pdf_is_dict(ctx, pdf_dict_getp(ctx, mask, "G/Group"));
}

// Called for each part that the walk offers; kinds without a test of their own answer false.
bool isOdd(fz_context *ctx, looks *all, const kw_pdf_part &part)
{
    switch (part.kind) {
    case KIND_DRAWING:
        return isOddDrawing(ctx, part.object);
    case KIND_COLOUR:
        return isOddColour(ctx, all, part.object);
    case KIND_FONT:
        // A font that is no dictionary is passed over first, since isOddFont would take its
        // missing subtype for an unknown kind.
        return pdf_is_dict(ctx, part.object) && isOddFont(ctx, all, part.object);
    case KIND_STATE:
        return changesColours(ctx, part.object);
    case KIND_MASK:
        return isOddMask(ctx, part.object);
    case KIND_LAYER:
        return isTwoFacedLayer(ctx, all, part.object);
    default:
        return false;
    }
}

// ---- annotations (12.5) ----

bool isOnPaperAlone(fz_context *ctx, pdf_obj *annot)
{
    // Print is 4, Hidden 2 and NoView 32: flags of 36 are on paper alone, 4 is on both, and 38 is
    // on neither.
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    return (flags & PDF_ANNOT_IS_PRINT) && !(flags & PDF_ANNOT_IS_HIDDEN)
        && (flags & (PDF_ANNOT_IS_NO_VIEW | PDF_ANNOT_IS_TOGGLE_NO_VIEW))
        && !fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect)));
}

// What has no looks of its own is drawn as if with a marker, or in thin lines.
bool isTransparent(fz_context *ctx, pdf_obj *annot, int type)
{
    // Such shapes are mere outlines as long as no inner colour or border is given. With looks of
    // its own, an annotation may paint anything, so it is never taken as transparent.
    const bool isOutline = type == PDF_ANNOT_SQUARE || type == PDF_ANNOT_CIRCLE || type == PDF_ANNOT_INK;
    const auto has = [&](pdf_obj *key) { return pdf_dict_get(ctx, annot, key); };
    return !has(PDF_NAME(AP))
        && (type == PDF_ANNOT_HIGHLIGHT
            || (isOutline && !has(PDF_NAME(IC)) && !has(PDF_NAME(BS)) && !has(PDF_NAME(Border))));
}

// A sheet over the text, but for the notes and signs that reviewers leave.
bool isOnScreenAlone(fz_context *ctx, pdf_obj *annot)
{
    // None of these may be set: flags of 0 show on screen and do not print, while 4 prints as
    // well.
    const int unseen = PDF_ANNOT_IS_PRINT | PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    const int type = pdf_annot_type_from_string(ctx, pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype)));
    switch (type) {
    case PDF_ANNOT_TEXT:
    case PDF_ANNOT_LINK:
    case PDF_ANNOT_POPUP:
    case PDF_ANNOT_FILE_ATTACHMENT:
        return false;
    default:
        // hidesText hands the sheets on by number, so one written directly into the page's list,
        // which has none, cannot be used.
        return pdf_to_num(ctx, annot) && !(pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & unseen)
            && !isTransparent(ctx, annot, type);
    }
}

// Gathers all sheets of the page first and asks about them in one call; a page without any is not
// asked about at all.
bool hidesText(fz_context *ctx, pdf_document *pdf, int number, pdf_obj *annots)
{
    return kw_with_new<std::vector<int>>(ctx, [=](std::vector<int> *sheets) {
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
            if (isOnScreenAlone(ctx, pdf_array_get(ctx, annots, i)))
                sheets->push_back(pdf_to_num(ctx, pdf_array_get(ctx, annots, i)));
        return !sheets->empty() && kw_pdf_is_covered_by(ctx, pdf, number, *sheets);
    });
}

// Links, and what is no field, have no picture here, nor has what is invisible only for those who don't know
// its kind (12.5.3).
bool isLeftOutHere(fz_context *ctx, pdf_obj *annot)
{
    const char *kind = pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype));
    // A field may take its type and name from its parent, so both are looked up through the
    // parents before a widget counts as no field.
    return (pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & PDF_ANNOT_IS_INVISIBLE)
        || isOneOf(kind, { "", "Link", "Popup" })
        || (!strcmp(kind, "Widget")
            && !(pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT))
                && pdf_dict_get_inheritable(ctx, annot, PDF_NAME(T))));
}

// More than marks and states: programs give empty pictures to links and fields.
bool draws(fz_context *ctx, pdf_obj *looks)
{
    // The looks are either one stream or a dictionary with a stream for each state. Only streams
    // are followed from there, so this goes one level deep, and one state that draws is enough.
    if (!pdf_is_stream(ctx, looks)) {
        bool any = false;
        for (int i = 0; i < pdf_dict_len(ctx, looks) && !any; ++i) // of its states
            any = pdf_is_stream(ctx, pdf_dict_get_val(ctx, looks, i))
                && draws(ctx, pdf_dict_get_val(ctx, looks, i));
        return any;
    }
    fz_buffer *bytes = pdf_load_stream(ctx, looks);
    const std::string_view text(reinterpret_cast<const char *>(bytes->data), bytes->len);
    bool empty = true;
    // Stops at the first word that is more than a mark. "/Tx BMC q Q EMC" is empty to the end; "q
    // 0 g Q" draws, because of its "0". Two blanks in a row give an empty word, which is skipped.
    for (size_t at = 0, end = 0; at < text.size() && empty; at = end + 1) {
        // After the last word nothing is found, and the minimum turns that into the end of the
        // text.
        end = std::min(text.find_first_of(" \t\r\n\f", at), text.size());
        const std::string_view word = text.substr(at, end - at);
        empty = word.empty() || word == "q" || word == "Q" || word == "/Tx" || word == "BMC" || word == "EMC";
    }
    fz_drop_buffer(ctx, bytes);
    return !empty;
}

// True means odd at once. False may only mean not yet: the layer and looks put on the open list
// are judged later, by the walk in hasTwoFaces.
bool hasOddAnnot(fz_context *ctx, looks *all, pdf_obj *annot)
{
    const int unseen = PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    pdf_obj *place = pdf_dict_get(ctx, annot, PDF_NAME(Rect)), *drawing = pdf_dict_getp(ctx, annot, "AP/N");
    // Has to come before the next test, which would dismiss the same annotation for its NoView
    // flag.
    if (isOnPaperAlone(ctx, annot))
        return true;
    if ((pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & unseen)
        || (isBox(ctx, place) && fz_is_empty_rect(pdf_to_rect(ctx, place))))
        return false;
    // Put there before the looks are asked for, because MuPDF can draw some annotations that have
    // none, and a layer can still hide them.
    all->walk.open.push_back({ pdf_dict_get(ctx, annot, PDF_NAME(OC)), KIND_LAYER });
    if (!drawing)
        return false;
    // It has looks but no proper place to put them, so programs may differ on where they go.
    if (!isBox(ctx, place))
        return true;
    // Other programs may show what is left out here, so it is odd as soon as its looks draw
    // something. They are not walked any further.
    if (isLeftOutHere(ctx, annot))
        return draws(ctx, drawing);
    all->walk.open.push_back({ drawing, KIND_LOOKS });
    return false;
}

bool hasTwoFaces(fz_context *ctx, pdf_document *pdf, looks *all, int number)
{
    pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number),
            *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    // Starts the open list anew for this page, while the sets in the record stay. The annotations
    // add to it below, so this has to come first and the walk after them.
    all->walk.open.assign(1, { pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), KIND_RESOURCES });
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
        if (hasOddAnnot(ctx, all, pdf_array_get(ctx, annots, i)))
            return true;
    return kw_pdf_find_part(ctx, &all->walk, [&](const kw_pdf_part &part) { return isOdd(ctx, all, part); })
        || kw_pdf_shows_or_hides(ctx, pdf_dict_get(ctx, page, PDF_NAME(AA)), KIND_EVENTS)
        || hidesText(ctx, pdf, number, annots);
}

} // namespace

// Stricter than the search by page: any layer on the annotation or within its looks is enough,
// whatever its states say, as is being on paper alone.
bool kw_pdf_is_two_faced_annot(fz_context *ctx, pdf_obj *annot)
{
    return isOnPaperAlone(ctx, annot) || kw_with_new<kw_pdf_part_walk>(ctx, [=](kw_pdf_part_walk *walk) {
        walk->open = { { pdf_dict_get(ctx, annot, PDF_NAME(OC)), KIND_LAYER },
            { pdf_dict_get(ctx, annot, PDF_NAME(AP)), KIND_LOOKS } };
        return kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &part) {
            return part.kind == KIND_LAYER
                && isOneOf(pdf_dict_get_name(ctx, part.object, PDF_NAME(Type)), { "OCG", "OCMD" });
        });
    });
}

// The kind says how to read the object, as one action or as a dictionary of events. Without an
// object the answer is no.
bool kw_pdf_shows_or_hides(fz_context *ctx, pdf_obj *object, kw_pdf_kind kind)
{
    return object && kw_with_new<kw_pdf_part_walk>(ctx, [=](kw_pdf_part_walk *walk) {
        walk->open.push_back({ object, kind });
        return kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &part) { // 12.6.4.11 and 12.6.4.13
            return part.kind == KIND_ACTION
                && isOneOf(pdf_dict_get_name(ctx, part.object, PDF_NAME(S)), { "Hide", "SetOCGState" });
        });
    });
}

// Answers the page's number counted from 1, or 0 if there is none. What happens on opening the
// document is put down to page 1.
int kw_pdf_find_two_faced_page(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    if (kw_pdf_shows_or_hides(ctx, pdf_dict_gets(ctx, root, "OpenAction"), KIND_ACTION)
        || kw_pdf_shows_or_hides(ctx, pdf_dict_get(ctx, root, PDF_NAME(AA)), KIND_EVENTS))
        return 1;
    return kw_with_new<looks>(ctx, [=](looks *all) {
        // Before the first page, as isTwoFacedLayer relies on both sets being full.
        readLayers(ctx, pdf, all);
        for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i)
            if (hasTwoFaces(ctx, pdf, all, i))
                return i + 1;
        return 0;
    });
}
