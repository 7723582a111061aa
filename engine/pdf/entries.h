// What each entry of a PDF document's dictionaries is for. Whoever compares two states of a document, or
// looks for what its pages draw, goes by this one table.
#ifndef ENGINE_PDF_ENTRIES_H
#define ENGINE_PDF_ENTRIES_H

#include "engine/fitz/mupdf.h"

#include <vector>

enum kw_pdf_use {
    USE_SHOWS,     // on the pages, on paper or in the colours of either
    USE_ASKED,     // the same, where a drawing asks for it by its name
    USE_APART,     // the same, but others may add to it: a rule of its own compares it
    USE_FILLED_IN, // by whoever gets the form
    USE_ATTACHES,  // files
    USE_LEADS,     // somewhere, for those who click
    USE_DESCRIBES, // for programs that search, sort, edit or read aloud; or names what stands above
    USE_PRIVATE,   // the same, but may say anything that nobody sees here
    USE_SIGNS,     // signatures, and what proves them
    USE_UNKNOWN,   // nobody here can tell
};

enum kw_pdf_kind { // of dictionaries, and of lists of them
    KIND_CATALOG,
    KIND_NAMES,  // trees of them
    KIND_WISHES, // how the document wants to be shown
    KIND_PAGE,
    KIND_ANNOT,
    KIND_FIELD, // has all that annotations have, too
    KIND_GROUND,
    KIND_LOOKS,
    KIND_SIGNATURE,
    KIND_OUTLINE,
    KIND_ACTION,
    KIND_EVENTS,
    KIND_RESOURCES,
    KIND_DRAWINGS, // by name
    KIND_DRAWING,  // a page's, a form, a picture or a pattern
    KIND_LETTERS,
    KIND_LETTER, // that is a drawing
    KIND_FONTS,
    KIND_FONT,
    KIND_STATES,
    KIND_STATE, // of graphics
    KIND_MASK,
    KIND_COLOURS,
    KIND_COLOUR,
    KIND_LAYERS,
    KIND_LAYER,
    KIND_LAYER_USE,
    KIND_INK,  // whatever else is painted with
    KIND_DATA, // whatever else is said; pages among it are only named
    KIND_COUNT,
};

struct kw_pdf_entry {
    kw_pdf_use use;
    kw_pdf_kind kind; // of the value
};
kw_pdf_entry kw_pdf_entry_of(kw_pdf_kind owner, const char *key);
// Whether a copy of some pages needs it. What nobody here knows may say what stands on the others.
bool kw_pdf_goes_along(kw_pdf_entry entry);
// Looks that have several states are a dictionary of such.
kw_pdf_kind kw_pdf_kind_of(fz_context *ctx, kw_pdf_kind stated, pdf_obj *object);

struct kw_pdf_part {
    pdf_obj *object;
    kw_pdf_kind kind;
    pdf_obj *resources = nullptr; // that it draws with: its own, else those of what it stands in
};
// Null when it has none itself, or is nothing that draws.
pdf_obj *kw_pdf_own_resources(fz_context *ctx, const kw_pdf_part &part);

// Looks at each object of a document once in each part that it plays, however many others share it.
struct kw_pdf_part_walk {
    std::vector<kw_pdf_part> open;
    std::vector<unsigned> seen; // kinds as bits, by object number
    bool isNew(int number, kw_pdf_kind kind);
};

// Adds what the part shows or leads to, but for plain inks and data. It may raise.
void kw_pdf_walk_on(fz_context *ctx, kw_pdf_part_walk *walk, const kw_pdf_part &part);

// Whether `is(part)` holds for what is open, or anything below it. It may raise.
template <class Is> bool kw_pdf_find_part(fz_context *ctx, kw_pdf_part_walk *walk, const Is &is)
{
    while (!walk->open.empty()) {
        kw_pdf_part part = walk->open.back();
        walk->open.pop_back();
        part.kind = kw_pdf_kind_of(ctx, part.kind, part.object);
        if (!walk->isNew(pdf_to_num(ctx, part.object), part.kind))
            continue;
        if (pdf_obj *own = kw_pdf_own_resources(ctx, part))
            part.resources = own;
        if (part.object && is(part))
            return true;
        kw_pdf_walk_on(ctx, walk, part);
    }
    return false;
}

#endif
