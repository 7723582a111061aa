/*
 * Finds which entries of a resource list a drawing really uses, and cuts the list down to these.
 * Names found in a drawing go into Asked; follow() looks them up and reads the forms and Type 3
 * letters behind them, until no name is open. newAsked() then copies the list with only the names
 * asked for, and keepAsked() puts such lists into all parts that a page leads to. JBIG2 scans are
 * handled alongside: one that must not keep the shared list of signs is decoded and stored again
 * without it. Shared lists are replaced, not edited, as other parts may still need them.
 */
#include "engine/pdf/asked_resources.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/tiff_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/names_in_drawing.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

namespace {

// The names that a drawing asks for, those included that forms and letters in it leave to its resources: they
// may have none of their own, or lack there what stands outside (form_resources.cpp).
struct Asked {
    struct Name {
        std::string name;
        pdf_obj *own; // the resources of the form that asks, where it has such
    };
    // The null key holds the names asked of the outer resources, the ones being cut down. It is
    // there from the start, so newListed can use at() even for a drawing without names.
    std::unordered_map<pdf_obj *, kw_pdf_names> names{ { nullptr, {} } }; // by these
    std::vector<Name> open;                                               // which may be forms and letters
    std::vector<pdf_obj *> apart;                                         // those with resources of their own
    std::unordered_set<int> known;                                        // of them

    bool add(const char *name, pdf_obj *own)
    {
        // Each name is opened once for each resource list. This ends the search where forms draw
        // one another in a circle.
        const bool isNew = names[own].insert(name).second;
        if (isNew)
            open.push_back({ name, own });
        return isNew;
    }
};

void addDrawing(fz_context *ctx, pdf_document *pdf, pdf_obj *drawing, pdf_obj *own, Asked *asked)
{
    fz_stream *stream = pdf_open_contents_stream(ctx, pdf, drawing);
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        bytes = kw_read_drawing(ctx, stream);
        // Any name counts, whatever operator it belongs to. At worst an entry too many is kept,
        // never one too few for that.
        kw_pdf_find_names(ctx, bytes, [=](const char *name) {
            asked->add(name, own);
            return false;
        });
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void addLetters(fz_context *ctx, pdf_document *pdf, pdf_obj *font, pdf_obj *own, Asked *asked)
{
    // Only Type 3 fonts have CharProcs, drawings of their own for each letter. For other fonts,
    // and for null, the loop has nothing to do.
    pdf_obj *letters = pdf_dict_get(ctx, font, PDF_NAME(CharProcs));
    for (int i = 0; i < pdf_dict_len(ctx, letters); ++i)
        if (pdf_is_stream(ctx, pdf_dict_get_val(ctx, letters, i)))
            addDrawing(ctx, pdf, pdf_dict_get_val(ctx, letters, i), own, asked);
}

void addPart(fz_context *ctx, pdf_document *pdf, pdf_obj *part, pdf_obj *own, Asked *asked)
{
    // A form is a stream, and a font is a plain dictionary whose letters are the streams.
    if (pdf_is_stream(ctx, part))
        addDrawing(ctx, pdf, part, own, asked);
    else
        addLetters(ctx, pdf, part, own, asked);
}

bool isListed(fz_context *ctx, pdf_obj *resources, const char *name)
{
    // Looks through the lists of all kinds, because a bare name doesn't tell whether it means a
    // font, a form or something else.
    for (int i = 0; i < pdf_dict_len(ctx, resources); ++i)
        if (pdf_dict_gets(ctx, pdf_dict_get_val(ctx, resources, i), name))
            return true;
    return false;
}

void follow(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, Asked *asked)
{
    while (!asked->open.empty()) {
        const Asked::Name &next = asked->open.back();
        pdf_obj *const own = next.own, *const lists = own ? own : resources;
        const char *const name = next.name.c_str();
        // A name that the form's own resources lack is asked of the outer ones. The new entry lies
        // on top and is dealt with first; when this one comes up again, add() answers false and it
        // is taken off below.
        if (own && !isListed(ctx, own, name) && asked->add(name, nullptr))
            continue;
        // Both lookups come before pop_back, which destroys the string that `name` points into.
        pdf_obj *const object = pdf_dict_gets(ctx, pdf_dict_get(ctx, lists, PDF_NAME(XObject)), name),
                       *const font = pdf_dict_gets(ctx, pdf_dict_get(ctx, lists, PDF_NAME(Font)), name);
        asked->open.pop_back();
        const bool isForm = pdf_is_stream(ctx, object)
            && pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Form));
        for (pdf_obj *part : { isForm ? object : nullptr, font }) {
            // Parts with resources of their own are put aside, for they seldom need the outer
            // ones. The others draw with the same lists as the form they stand in, so their names
            // go under the same `own`.
            if (pdf_dict_get(ctx, part, PDF_NAME(Resources)))
                asked->apart.push_back(part);
            else
                addPart(ctx, pdf, part, own, asked);
        }
    }
}

void followApart(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, Asked *asked)
{
    while (!asked->apart.empty()) {
        pdf_obj *const part = asked->apart.back();
        asked->apart.pop_back();
        // Objects written in place have number 0 and can't be told apart by it, so only numbered
        // ones are remembered.
        const int number = pdf_to_num(ctx, part);
        if (number && !asked->known.insert(number).second)
            continue;
        addPart(ctx, pdf, part, pdf_dict_get(ctx, part, PDF_NAME(Resources)), asked);
        // Must follow each part at once: it may leave names to the outer resources, and may lead
        // to more parts that are put aside.
        follow(ctx, pdf, resources, asked);
    }
}

// Colours say nothing, and pictures may name them, too.
bool isAskedFor(kw_pdf_kind list)
{
    return list != KIND_COLOURS && kw_pdf_entry_of(list, "").use == USE_ASKED;
}

// Of a list that may be as long as the document.
pdf_obj *newListed(fz_context *ctx, pdf_document *pdf, pdf_obj *entries, const Asked *asked)
{
    pdf_obj *found = pdf_new_dict(ctx, pdf, 4);
    // Goes through the names asked for, not through the entries, so the time depends on the
    // drawing and not on a list of thousands. Names that this list doesn't have are passed over.
    fz_try(ctx) for (const std::string &name : asked->names.at(nullptr))
    {
        if (pdf_obj *entry = pdf_dict_gets(ctx, entries, name.c_str()))
            pdf_dict_puts(ctx, found, name.c_str(), entry);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, found);
        fz_rethrow(ctx);
    }
    return found;
}

// The resources themselves when the drawing asks for all of them.
pdf_obj *newAsked(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, const Asked *asked)
{
    // A shallow copy: the lists in it are still the shared ones, and those that are too long are
    // exchanged for new ones below.
    pdf_obj *rest = pdf_copy_dict(ctx, resources);
    bool same = true;
    fz_var(same);
    fz_try(ctx) for (int i = 0; i < pdf_dict_len(ctx, resources); ++i)
    {
        pdf_obj *key = pdf_dict_get_key(ctx, resources, i), *entries = pdf_dict_get_val(ctx, resources, i);
        if (!pdf_is_dict(ctx, entries)
            || !isAskedFor(kw_pdf_entry_of(KIND_RESOURCES, pdf_to_name(ctx, key)).kind))
            continue;
        pdf_obj *left = newListed(ctx, pdf, entries, asked);
        // `left` can hold nothing that `entries` lacks, so comparing lengths is enough. Of 5 fonts
        // with 2 asked for, 2 < 5 and the shorter list is put in; with all 5 the old one stays
        // shared.
        if (pdf_dict_len(ctx, left) < pdf_dict_len(ctx, entries)) {
            same = false;
            pdf_dict_put_drop(ctx, rest, key, left);
        } else {
            pdf_drop_obj(ctx, left);
        }
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, rest);
        fz_rethrow(ctx);
    }
    if (!same)
        return rest;
    pdf_drop_obj(ctx, rest);
    // The same pointer tells callers that nothing was left out. It is a new reference all the
    // same, so they drop the result in either case.
    return pdf_keep_obj(ctx, resources);
}

// The list of signs that a scan shares with others, or null.
pdf_obj *signsOf(fz_context *ctx, pdf_obj *object)
{
    // DecodeParms is a dictionary, or an array with one for each filter. MuPDF's calls give null
    // or 0 for the wrong type, so both forms can be tried in turn.
    pdf_obj *parameters = pdf_is_dict(ctx, object) ? pdf_dict_get(ctx, object, PDF_NAME(DecodeParms))
                                                   : nullptr;
    pdf_obj *signs = pdf_dict_get(ctx, parameters, PDF_NAME(JBIG2Globals));
    for (int i = 0; !signs && i < pdf_array_len(ctx, parameters); ++i)
        signs = pdf_dict_get(ctx, pdf_array_get(ctx, parameters, i), PDF_NAME(JBIG2Globals));
    return signs;
}

bool sharesSigns(fz_context *ctx, pdf_obj *part) { return pdf_is_stream(ctx, part) && signsOf(ctx, part); }

// As a fax, which has a few times the size. Null where that doesn't suit, as for grey that is made of dots.
fz_buffer *newFax(fz_context *ctx, fz_buffer *rows, int width, int height)
{
    // Only one bit for each pixel will do, with rows filled up to whole bytes: 10 pixels by 3 rows
    // take 2 * 3 = 6 bytes. Grey or coloured rows have another length and are turned down.
    if (width <= 0 || height <= 0 || rows->len != size_t(width + 7) / 8 * size_t(height))
        return nullptr;
    const auto turn = [rows] { // white is 1 in a PDF document, and 0 in a fax
        std::transform(rows->data, rows->data + rows->len, rows->data,
            [](unsigned char bits) { return static_cast<unsigned char>(~bits); });
    };
    // There is room for an eighth of the rows and 64 bytes more, so 8000 bytes may become 1064 at
    // most. A length of 0 from kw_pack_fax counts as a refusal.
    fz_buffer *fax = fz_new_buffer(ctx, rows->len / 8 + 64);
    turn();
    fax->len = kw_pack_fax(rows->data, width, height, fax->data, fax->cap);
    if (fax->len)
        return fax;
    // The caller packs the same rows in another way now, so they must be as they were. After a
    // success they stay turned and must not be used again.
    turn();
    fz_drop_buffer(ctx, fax);
    return nullptr;
}

void keepOwnSigns(fz_context *ctx, pdf_document *pdf, pdf_obj *picture)
{
    // The stream is loaded decoded, with the help of the shared signs, so the pixels can stand
    // without them.
    kw_with(ctx, pdf_load_stream(ctx, picture), fz_drop_buffer,
        [=](fz_buffer *rows) { kw_pdf_put_rows(ctx, pdf, picture, rows); });
}
using Numbers = std::unordered_set<int>;

// The lists of signs that scans used which no page shows any more, or not as the file has them.
void findLeftSigns(fz_context *ctx, pdf_document *pdf, const Numbers &shown, Numbers *left)
{
    for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number) {
        if (shown.count(number))
            continue;
        // An object that cannot be read costs a warning and not the whole run, hence the try
        // inside the loop.
        pdf_obj *object = pdf_keep_obj(ctx, kw_pdf_stored_object(ctx, pdf, number));
        fz_var(object);
        fz_try(ctx)
        {
            if (!object)
                object = pdf_load_object(ctx, pdf, number);
            // Say scans 12 and 40 share list 7 and only 12 is shown: 40 brings 7 into `left`, and
            // keepOwnSignsOf then stores 12 anew. Had both been shown, 7 would not be there and 12
            // would stay as it is.
            if (pdf_obj *signs = signsOf(ctx, object))
                left->insert(pdf_to_num(ctx, signs));
        }
        fz_always(ctx) pdf_drop_obj(ctx, object);
        fz_catch(ctx) fz_warn(ctx, "an object cannot be read: %s", fz_caught_message(ctx));
    }
}

void keepOwnSignsOf(fz_context *ctx, pdf_document *pdf, int number, const Numbers &left)
{
    pdf_obj *scan = pdf_new_indirect(ctx, pdf, number, 0);
    fz_try(ctx) if (left.count(pdf_to_num(ctx, signsOf(ctx, scan)))) keepOwnSigns(ctx, pdf, scan);
    fz_always(ctx) pdf_drop_obj(ctx, scan);
    fz_catch(ctx) fz_rethrow(ctx);
}

// What a program has left in a part for itself, such as the name of the file that it drew, and what nobody
// knows here. A page that was copied has none of that.
void keepKnown(fz_context *ctx, const kw_pdf_part &part)
{
    static const char *const harmless[] = { own_annot_key, "DR", "Open" }; // that only seals have to doubt
    // Form fields are annotations of subtype Widget, but have entries that other annotations
    // don't, so they are judged by a table of their own.
    const bool isField = part.kind == KIND_ANNOT
        && pdf_name_eq(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(Subtype)), PDF_NAME(Widget));
    // Backwards, because each deletion moves the later entries up. For a page the loop starts at 0
    // and does nothing.
    for (int i = part.kind == KIND_PAGE ? 0 : pdf_dict_len(ctx, part.object); i-- > 0;) {
        pdf_obj *const key = pdf_dict_get_key(ctx, part.object, i);
        const char *const name = pdf_to_name(ctx, key);
        if (!kw_pdf_goes_along(kw_pdf_entry_of(isField ? KIND_FIELD : part.kind, name))
            && std::none_of(
                std::begin(harmless), std::end(harmless), [=](auto one) { return !strcmp(one, name); }))
            pdf_dict_del(ctx, part.object, key);
    }
}

// `use(part)` for each that the part leads to.
template <class Use>
void keepAsked(
    fz_context *ctx, pdf_document *pdf, kw_pdf_part_walk *walk, const kw_pdf_part &part, const Use &use)
{
    walk->open.assign(1, part);
    kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &each) {
        pdf_obj *asked = kw_pdf_new_asked_resources(ctx, pdf, each);
        // A page that inherits its resources has none in its own dictionary, so even an uncut list
        // is written there. kw_pdf_keep_asked for all pages relies on this when it clears the
        // parents.
        if (asked && asked != pdf_dict_get(ctx, each.object, PDF_NAME(Resources)))
            pdf_dict_put_drop(ctx, each.object, PDF_NAME(Resources), asked);
        else
            pdf_drop_obj(ctx, asked);
        use(each);
        return false;
    });
}

} // namespace

void kw_pdf_put_rows(fz_context *ctx, pdf_document *pdf, pdf_obj *picture, fz_buffer *rows)
{
    const int width = pdf_dict_get_int(ctx, picture, PDF_NAME(Width)),
              height = pdf_dict_get_int(ctx, picture, PDF_NAME(Height));
    fz_buffer *fax = nullptr;
    fz_var(fax);
    fz_try(ctx)
    {
        fax = newFax(ctx, rows, width, height);
        if (fax) {
            // The 1 says that the bytes are encoded already. Filter and DecodeParms are put
            // afterwards to match them, and the new DecodeParms also drop the link to any JBIG2
            // signs.
            pdf_update_stream(ctx, pdf, picture, fax, 1);
            pdf_dict_put(ctx, picture, PDF_NAME(Filter), PDF_NAME(CCITTFaxDecode));
            pdf_obj *how = pdf_dict_put_dict(ctx, picture, PDF_NAME(DecodeParms), 3);
            // A negative K means Group 4, where each row is coded by the one above it. The decoder
            // needs the true width, as Columns is 1728 by default.
            pdf_dict_put_int(ctx, how, PDF_NAME(K), -1);
            pdf_dict_put_int(ctx, how, PDF_NAME(Columns), width);
            pdf_dict_put_int(ctx, how, PDF_NAME(Rows), height);
        } else {
            kw_pdf_put_packed(ctx, pdf, picture, rows);
        }
    }
    fz_always(ctx) fz_drop_buffer(ctx, fax);
    fz_catch(ctx) fz_rethrow(ctx);
}

pdf_obj *kw_pdf_new_asked_resources(fz_context *ctx, pdf_document *pdf, const kw_pdf_part &drawing)
{
    // Anything but a dictionary can't be cut down and is handed back as it is, null included.
    pdf_obj *resources = kw_pdf_own_resources(ctx, drawing);
    if (!pdf_is_dict(ctx, resources))
        return pdf_keep_obj(ctx, resources);
    return kw_with_new<Asked>(ctx, [=](Asked *asked) {
        if (drawing.kind == KIND_FONT)
            addLetters(ctx, pdf, drawing.object, nullptr, asked);
        else
            addDrawing(ctx, pdf,
                drawing.kind == KIND_PAGE ? pdf_dict_get(ctx, drawing.object, PDF_NAME(Contents))
                                          : drawing.object,
                nullptr, asked);
        follow(ctx, pdf, resources, asked);
        pdf_obj *const rest = newAsked(ctx, pdf, resources, asked);
        // The cheap answer comes first. If everything is already asked for, or no part has
        // resources of its own, those parts could add nothing. Otherwise they are read as well,
        // since a name they lack may be one that was just left out.
        if (rest == resources || asked->apart.empty())
            return rest;
        pdf_drop_obj(ctx, rest);
        followApart(ctx, pdf, resources, asked);
        return newAsked(ctx, pdf, resources, asked);
    });
}

bool kw_pdf_lists_unasked(fz_context *ctx, pdf_document *pdf, kw_pdf_part_walk *walk, const kw_pdf_part &part)
{
    walk->open.assign(1, part);
    return kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &each) {
        pdf_obj *asked = kw_pdf_new_asked_resources(ctx, pdf, each);
        pdf_drop_obj(ctx, asked);
        // Only the pointers are compared, so `asked` may be dropped before. A scan with shared
        // signs counts as well, even if its resources are in order.
        return asked != kw_pdf_own_resources(ctx, each) || signsOf(ctx, each.object);
    });
}

void kw_pdf_keep_asked(
    fz_context *ctx, pdf_document *pdf, kw_pdf_part_walk *walk, const kw_pdf_part &part, bool whole)
{
    keepAsked(ctx, pdf, walk, part, [=](const kw_pdf_part &each) {
        if (whole)
            return;
        keepKnown(ctx, each);
        if (sharesSigns(ctx, each.object))
            keepOwnSigns(ctx, pdf, each.object);
    });
}

void kw_pdf_keep_asked(fz_context *ctx, pdf_document *pdf)
{
    // On the heap and deleted in fz_always, because an error leaves fz_try by longjmp, which runs
    // no destructors.
    kw_pdf_part_walk *walk = new kw_pdf_part_walk;
    Numbers *scans = new Numbers, *left = new Numbers;
    fz_try(ctx)
    {
        const int count = pdf_count_pages(ctx, pdf);
        // One walk serves all pages and remembers what it has seen, so a form that many pages draw
        // is not cut down again for each.
        for (int page = 0; page < count; ++page)
            keepAsked(ctx, pdf, walk, { pdf_lookup_page_obj(ctx, pdf, page), KIND_PAGE },
                [=](const kw_pdf_part &each) {
                    if (sharesSigns(ctx, each.object))
                        scans->insert(pdf_to_num(ctx, each.object));
                });
        // Only after the loop above: a parent cleared earlier would leave later pages without the
        // resources they inherit. The limit of 64 ends a chain of parents that runs in a circle.
        for (int page = 0; page < count; ++page) { // each has its own now
            pdf_obj *node = pdf_lookup_page_obj(ctx, pdf, page);
            for (int depth = 0; depth < 64 && (node = pdf_dict_get(ctx, node, PDF_NAME(Parent))); ++depth)
                if (pdf_dict_get(ctx, node, PDF_NAME(Resources)))
                    pdf_dict_del(ctx, node, PDF_NAME(Resources));
        }
        if (!scans->empty())
            kw_pdf_run_unrepaired(ctx, pdf, [=] { findLeftSigns(ctx, pdf, *scans, left); });
        // Scans are stored anew only when `left` is complete, since any object in the document may
        // be the one that names their list.
        for (const int number : *scans)
            keepOwnSignsOf(ctx, pdf, number, *left);
    }
    fz_always(ctx)
    {
        delete walk;
        delete scans;
        delete left;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
