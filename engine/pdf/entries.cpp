/*
 * Tells what an entry is for and of what kind its value is, given the kind of dictionary it stands
 * in, and follows those kinds from part to part of a document. The rows are turned into lookup
 * tables at the first question and stay unchanged from then on. A walk takes a part from its open
 * list, asks whether it is new in its kind, and has what lies below it pushed onto the same list,
 * together with the resources it draws with. The caller pushes the parts to begin with; plain inks
 * and data end a branch.
 */
#include "engine/pdf/entries.h"

#include "engine/fitz/util.h"

#include <string_view>
#include <unordered_map>

namespace {

// One row covers several keys of one owner, divided by spaces. Should a key stand in two rows of
// an owner, the first counts, since emplace keeps what is there; of two "*" rows the last would
// count.
struct row {
    kw_pdf_kind owner;
    const char *keys; // "*": all that no other row names. Without such a row the others are unknown
    kw_pdf_use use;
    kw_pdf_kind kind;
};

// The numbers are sections of ISO 32000-2.
const row rows[] = {
    // 7.7.2
    { KIND_CATALOG, "Pages", USE_APART, KIND_DATA },
    { KIND_CATALOG, "AcroForm", USE_APART, KIND_DATA },
    { KIND_CATALOG, "OCProperties OutputIntents Collection", USE_SHOWS, KIND_INK },
    { KIND_CATALOG, "Names", USE_SHOWS, KIND_NAMES },
    { KIND_CATALOG, "ViewerPreferences", USE_SHOWS, KIND_WISHES },
    { KIND_CATALOG, "OpenAction", USE_UNKNOWN, KIND_ACTION },
    { KIND_CATALOG, "AA", USE_UNKNOWN, KIND_EVENTS },
    { KIND_CATALOG, "AF", USE_ATTACHES, KIND_DATA },
    { KIND_CATALOG, "Outlines", USE_LEADS, KIND_OUTLINE },
    { KIND_CATALOG, "Dests PageLabels Threads", USE_LEADS, KIND_DATA },
    { KIND_CATALOG, "DSS Perms Legal", USE_SIGNS, KIND_DATA },
    { KIND_CATALOG,
        "Type Version Extensions Lang Metadata StructTreeRoot MarkInfo PageMode PageLayout PieceInfo "
        "SpiderInfo DPartRoot",
        USE_DESCRIBES, KIND_DATA },
    // 7.7.4
    { KIND_NAMES, "EmbeddedFiles KWHiddenFiles", USE_ATTACHES, KIND_DATA },
    { KIND_NAMES, "Dests", USE_LEADS, KIND_DATA },
    // 12.2: which part of a page is seen or printed; all else is for the window
    { KIND_WISHES, "ViewArea ViewClip PrintArea PrintClip", USE_UNKNOWN, KIND_DATA },
    { KIND_WISHES, "*", USE_DESCRIBES, KIND_DATA },
    // 12.3.3, 12.6.2 and 12.6.3
    { KIND_OUTLINE, "First Next", USE_LEADS, KIND_OUTLINE },
    { KIND_OUTLINE, "A", USE_LEADS, KIND_ACTION },
    { KIND_OUTLINE, "*", USE_LEADS, KIND_DATA },
    { KIND_ACTION, "Next", USE_SHOWS, KIND_ACTION },
    { KIND_ACTION, "*", USE_SHOWS, KIND_DATA },
    { KIND_EVENTS, "*", USE_SHOWS, KIND_ACTION },

    // 7.7.3
    { KIND_PAGE, "Contents", USE_SHOWS, KIND_DRAWING },
    { KIND_PAGE, "Resources", USE_APART, KIND_RESOURCES },
    { KIND_PAGE, "Annots", USE_APART, KIND_ANNOT },
    { KIND_PAGE, "MediaBox CropBox Rotate", USE_APART, KIND_DATA },
    { KIND_PAGE, "UserUnit Group OutputIntents", USE_SHOWS, KIND_INK },
    { KIND_PAGE, "AA", USE_UNKNOWN, KIND_EVENTS },
    { KIND_PAGE, "AF", USE_ATTACHES, KIND_DATA },
    { KIND_PAGE, "B", USE_LEADS, KIND_DATA },
    { KIND_PAGE,
        "Type Parent Tabs Metadata LastModified PieceInfo StructParents ID Thumb SeparationInfo DPart",
        USE_DESCRIBES, KIND_DATA },

    // 12.5
    { KIND_ANNOT,
        "Type Subtype Rect Contents F AS Border C CA ca BM BS BE IC RC DA Q DS RD L LE LL LLE LLO Cap CO "
        "CP IT CL QuadPoints InkList Vertices Path Sy FS Name T Subj State StateModel RT OverlayText "
        "Repeat RO Measure Dest A AA PA H FT Ff Opt MaxLen Sound Movie",
        USE_SHOWS, KIND_DATA },
    { KIND_ANNOT, "AP", USE_SHOWS, KIND_LOOKS },
    { KIND_ANNOT, "OC", USE_SHOWS, KIND_LAYER },
    { KIND_ANNOT, "MK", USE_SHOWS, KIND_INK },
    { KIND_ANNOT, "V", USE_SHOWS, KIND_SIGNATURE },
    { KIND_ANNOT, "AF", USE_ATTACHES, KIND_DATA },
    { KIND_ANNOT, "3DA 3DB 3DD 3DI 3DU 3DV FixedPrint RichMediaContent RichMediaSettings", USE_SHOWS,
        KIND_DATA },
    { KIND_ANNOT, "P Parent Popup IRT M NM CreationDate Lang", USE_DESCRIBES, KIND_DATA },
    { KIND_ANNOT, "StructParent PieceInfo", USE_PRIVATE, KIND_DATA },
    { KIND_LOOKS, "*", USE_SHOWS, KIND_LOOKS },
    // 12.7.4 and 12.5.6.19: ground and border are the author's, a picture is what somebody has chosen
    { KIND_FIELD, "V RV I TI AS", USE_FILLED_IN, KIND_SIGNATURE },
    { KIND_FIELD, "AP", USE_FILLED_IN, KIND_LOOKS },
    { KIND_FIELD, "MK", USE_SHOWS, KIND_GROUND },
    { KIND_FIELD, "Parent", USE_SHOWS, KIND_FIELD },
    { KIND_FIELD, "Lock SV", USE_SIGNS, KIND_DATA },
    { KIND_FIELD, "Kids TU TM DV", USE_DESCRIBES, KIND_DATA },
    { KIND_GROUND, "I IF", USE_FILLED_IN, KIND_INK },
    // 12.8.1
    { KIND_SIGNATURE, "Data", USE_DESCRIBES, KIND_DATA },
    { KIND_SIGNATURE, "*", USE_SHOWS, KIND_SIGNATURE },

    // 7.8.3
    { KIND_RESOURCES, "XObject Pattern", USE_SHOWS, KIND_DRAWINGS },
    { KIND_RESOURCES, "Font", USE_SHOWS, KIND_FONTS },
    { KIND_RESOURCES, "ExtGState", USE_SHOWS, KIND_STATES },
    { KIND_RESOURCES, "ColorSpace Shading", USE_SHOWS, KIND_COLOURS },
    { KIND_RESOURCES, "Properties", USE_SHOWS, KIND_LAYERS },
    { KIND_RESOURCES, "ProcSet", USE_DESCRIBES, KIND_DATA },
    { KIND_DRAWINGS, "*", USE_ASKED, KIND_DRAWING },
    { KIND_FONTS, "*", USE_ASKED, KIND_FONT },
    { KIND_STATES, "*", USE_ASKED, KIND_STATE },
    { KIND_LAYERS, "*", USE_ASKED, KIND_LAYER },
    // 8.6.5.6: these work without being asked for
    { KIND_COLOURS, "DefaultGray DefaultRGB DefaultCMYK DeviceGray DeviceRGB DeviceCMYK", USE_SHOWS,
        KIND_COLOUR },
    { KIND_COLOURS, "*", USE_ASKED, KIND_COLOUR },
    // 8.7, 8.9.5 and 8.10.2
    { KIND_DRAWING, "Resources", USE_SHOWS, KIND_RESOURCES },
    { KIND_DRAWING, "SMask", USE_SHOWS, KIND_DRAWING },
    { KIND_DRAWING, "ColorSpace", USE_SHOWS, KIND_COLOUR },
    { KIND_DRAWING, "ExtGState", USE_SHOWS, KIND_STATE },
    { KIND_DRAWING, "OC", USE_SHOWS, KIND_LAYER },
    { KIND_DRAWING,
        "Length Filter DecodeParms F FFilter FDecodeParms DL Subtype FormType BBox Matrix Group Width Height "
        "BitsPerComponent Intent ImageMask Mask Decode Interpolate SMaskInData PatternType PaintType "
        "TilingType XStep YStep Shading",
        USE_SHOWS, KIND_INK },
    { KIND_DRAWING, "Type", USE_DESCRIBES, KIND_DATA },
    { KIND_DRAWING, "Name LastModified Metadata PieceInfo StructParent StructParents ID", USE_PRIVATE,
        KIND_DATA },
    { KIND_DRAWING, "AF", USE_ATTACHES, KIND_DATA },
    // 9.5 to 9.9
    { KIND_FONT, "CharProcs", USE_SHOWS, KIND_LETTERS },
    { KIND_LETTERS, "*", USE_SHOWS, KIND_LETTER }, // texts ask for them by codes
    { KIND_LETTER, "*", USE_SHOWS, KIND_INK },
    { KIND_FONT, "Resources", USE_SHOWS, KIND_RESOURCES },
    { KIND_FONT, "Name Metadata", USE_PRIVATE, KIND_DATA },
    { KIND_FONT, "*", USE_SHOWS, KIND_INK },
    // 8.4.5 and 11.6.5.2
    { KIND_STATE, "SMask", USE_SHOWS, KIND_MASK },
    { KIND_STATE, "Font", USE_SHOWS, KIND_FONT },
    { KIND_STATE, "*", USE_SHOWS, KIND_INK },
    { KIND_MASK, "G", USE_SHOWS, KIND_DRAWING },
    { KIND_MASK, "*", USE_SHOWS, KIND_INK },
    // 8.11.2
    { KIND_LAYER, "OCGs VE", USE_SHOWS, KIND_LAYER },
    { KIND_LAYER, "Usage", USE_SHOWS, KIND_LAYER_USE },
    { KIND_LAYER, "Type Name Intent P ActualText Alt E Lang MCID", USE_SHOWS, KIND_INK },
    { KIND_LAYER_USE, "View Print Export Zoom Language PageElement", USE_SHOWS, KIND_INK },

    { KIND_COLOUR, "*", USE_SHOWS, KIND_INK },
    { KIND_INK, "*", USE_SHOWS, KIND_INK },
    { KIND_DATA, "P Parent StructParent StructParents", USE_DESCRIBES, KIND_DATA },
    { KIND_DATA, "*", USE_SHOWS, KIND_DATA },
};

using entries = std::unordered_map<std::string_view, kw_pdf_entry>;

// Both arrays are indexed by the owner's kind. The keys are views, so the text behind them has to
// outlive the table; the literals in `rows` do.
struct table {
    entries named[KIND_COUNT];
    kw_pdf_entry others[KIND_COUNT];

    table()
    {
        // This has to come before the rows are read, as a "*" row overwrites it. KIND_DATA also
        // keeps the walk from following an entry that nobody knows.
        for (kw_pdf_entry &each : others)
            each = { USE_UNKNOWN, KIND_DATA };
        for (const row &each : rows)
            for (const std::string_view key : kw_split(each.keys, ' '))
                if (key == "*")
                    others[each.owner] = { each.use, each.kind };
                else
                    named[each.owner].emplace(key, kw_pdf_entry{ each.use, each.kind });
    }
};

// There are 29 kinds, so KIND_DATA, the last of them, takes bit 28 of an `unsigned` in `seen`.
// With a 33rd kind the shift in isNew would leave the number.
static_assert(KIND_COUNT <= 32, "kinds are kept as bits");

// What leads further; a page that is only named does not.
bool isWalked(kw_pdf_entry entry)
{
    // Use and kind must both allow it. A page's Contents (USE_SHOWS, KIND_DRAWING) is followed,
    // its MediaBox (USE_APART, KIND_DATA) is not. The catalog's Pages are data as well, so a walk
    // from the catalog does not reach the pages; whoever wants them has to push them.
    return entry.use != USE_DESCRIBES && entry.use != USE_PRIVATE && entry.use != USE_SIGNS
        && entry.kind != KIND_INK && entry.kind != KIND_DATA && entry.kind != KIND_SIGNATURE;
}

} // namespace

// Looks for the key among the owner's named ones first and falls back on its "*" row, or on
// USE_UNKNOWN where it has none.
kw_pdf_entry kw_pdf_entry_of(kw_pdf_kind owner, const char *key)
{
    static const table all;
    const entries &named = all.named[owner];
    // Kinds that have just a "*" row, such as KIND_INK, are answered without hashing the key.
    if (named.empty())
        return all.others[owner];
    const auto found = named.find(key);
    // A field's own rows go before those of annotations: its Parent leads to another field, while
    // an annotation's Parent merely describes. Rect has no row under KIND_FIELD, so the second
    // lookup finds it under KIND_ANNOT. That lookup cannot recur again, as its owner is no field.
    return found != named.end() ? found->second
        : owner == KIND_FIELD   ? kw_pdf_entry_of(KIND_ANNOT, key)
                                : all.others[owner];
}

// Goes by the use alone. A page's Metadata is copied, as USE_DESCRIBES is not ruled out here; its
// AF and AA stay behind, being attached and unknown.
bool kw_pdf_goes_along(kw_pdf_entry entry)
{
    return entry.use != USE_PRIVATE && entry.use != USE_ATTACHES && entry.use != USE_UNKNOWN;
}

// A "*" below KIND_LOOKS is KIND_LOOKS again, so AP, its N and the states in that keep the kind
// until a stream is met. That stream is the drawing, and from there the rows for drawings hold.
kw_pdf_kind kw_pdf_kind_of(fz_context *ctx, kw_pdf_kind stated, pdf_obj *object)
{
    return stated == KIND_LOOKS && pdf_is_stream(ctx, object) ? KIND_DRAWING : stated;
}

// A page may inherit its resources from the nodes above it in the page tree, hence the other
// lookup. Drawings and fonts are asked for their own entry only; what they lack comes from
// `part.resources`.
pdf_obj *kw_pdf_own_resources(fz_context *ctx, const kw_pdf_part &part)
{
    if (part.kind == KIND_PAGE)
        return pdf_dict_get_inheritable(ctx, part.object, PDF_NAME(Resources));
    const bool may = part.kind == KIND_DRAWING || part.kind == KIND_FONT;
    return may ? pdf_dict_get(ctx, part.object, PDF_NAME(Resources)) : nullptr;
}

// Marks the object as seen in this kind and tells whether it was not before. Object 12 met as
// KIND_LOOKS sets bit 7; met later as KIND_DRAWING it is new once more, because other rows apply
// to it then, and sets bit 14. This also ends walks through objects that lead back to themselves.
bool kw_pdf_part_walk::isNew(int number, kw_pdf_kind kind)
{
    // Objects written in place have no number to remember them by. They stand in one spot, so they
    // are reached again only through a numbered one, which stops the walk.
    if (number <= 0)
        return true;
    if (size_t(number) >= seen.size())
        seen.resize(size_t(number) + 1);
    const unsigned bit = 1u << kind;
    const bool known = seen[size_t(number)] & bit;
    seen[size_t(number)] |= bit;
    return !known;
}

void kw_pdf_walk_on(fz_context *ctx, kw_pdf_part_walk *walk, const kw_pdf_part &part)
{
    // The loops need the object itself, while what they push may stay a reference: its number is
    // what isNew goes by.
    pdf_obj *object = pdf_resolve_indirect_chain(ctx, part.object);
    pdf_obj *const own = kw_pdf_own_resources(ctx, part); // who looks at parts may have changed them
    // Passed down to whatever stands below, so that a letter of a font, which has no resources of
    // its own here, is looked at with those of its font.
    pdf_obj *const resources = own ? own : part.resources;
    // A list has the kind of its items: a page's Contents may be one stream or several, and each
    // is a KIND_DRAWING. For a dictionary the length is 0 here, as it is for a list in the next
    // loop.
    for (int i = 0; i < pdf_array_len(ctx, object); ++i)
        walk->open.push_back({ pdf_array_get(ctx, object, i), part.kind, resources });
    for (int i = 0; i < pdf_dict_len(ctx, object); ++i) {
        const kw_pdf_entry entry = kw_pdf_entry_of(
            part.kind, pdf_to_name(ctx, pdf_dict_get_key(ctx, object, i)));
        // The new part gets the kind of the value, not of its owner. Looks that are streams are
        // still KIND_LOOKS at this point; kw_pdf_find_part corrects that when it takes them up.
        if (isWalked(entry))
            walk->open.push_back({ pdf_dict_get_val(ctx, object, i), entry.kind, resources });
    }
}
