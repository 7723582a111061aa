// What was changed in a PDF document after a signature. Two states of it are compared from their roots down:
// whatever differs must stand where others may change something, and an object that has several parts to play
// is compared in each of them. It is what they say that counts, never where it stands in the file: programs
// write objects anew without changing them.
#include "engine/fitz/below.h"
#include "engine/fitz/errors.h"
#include "engine/pdf/beginning.h"
#include "engine/pdf/sign_looks.h"
#include "engine/pdf/sign_rights.h"
#include "engine/pdf/sign_verify.h"
#include "engine/pdf/two_faces.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <set>
#include <tuple>

namespace {

enum role {
    SAID, // what leads back to pages, fields and the whole document is left out: they are compared themselves
    DRAWN,     // every key can be the name of something that is painted
    RESOURCES, // of a drawing, by kind
    NAMES,     // the resources of one kind, to which others may add what no drawing asks for
};

struct object_pair {
    pdf_obj *old, *now;
    role as;
};

using page_places = std::map<int, int>;      // by object number
using compared = std::tuple<int, int, role>; // numbers of two objects

struct comparison {
    pdf_document *old, *now;
    const char *password;
    const kw_pdf_value_judge *judge;
    int64_t end;                       // of the old state
    bool same_file;                    // the document is as its file is
    page_places old_pages, pages;      // only these are pages, whatever else calls itself one
    std::map<int, comparison *> later; // with the states of later signatures; null: not good
    std::set<compared> seen;           // were found the same, or are being compared
    std::vector<compared> fresh;       // since the last result
    std::vector<object_pair> open;     // still to be compared
    std::set<std::string> new_names;   // of resources
    kw_pdf_sign_rights rights;
    // Object numbers, on the page that is compared. What is drawn anew has changed in nothing else.
    std::vector<int> comments, changed, drawn_anew;
    int found; // kw_pdf_change
};

comparison *newComparison(
    pdf_document *now, const char *password, const kw_pdf_value_judge *judge, int64_t end, bool same_file)
{
    auto *all = new comparison{};
    all->now = now;
    all->password = password;
    all->judge = judge;
    all->end = end;
    all->same_file = same_file;
    return all;
}

bool isOneOf(fz_context *ctx, pdf_obj *key, const std::initializer_list<const char *> &names)
{
    const char *name = pdf_to_name(ctx, key);
    return std::any_of(names.begin(), names.end(), [name](const char *one) { return !strcmp(name, one); });
}

bool leadsBack(fz_context *ctx, pdf_obj *dict, pdf_obj *key)
{
    return pdf_name_eq(ctx, key, PDF_NAME(Parent)) || pdf_name_eq(ctx, key, PDF_NAME(P))
        || pdf_name_eq(ctx, key, PDF_NAME(StructParent)) || pdf_name_eq(ctx, key, PDF_NAME(StructParents))
        || (pdf_name_eq(ctx, key, PDF_NAME(Data)) && pdf_dict_get(ctx, dict, PDF_NAME(TransformMethod)));
}

role roleOf(fz_context *ctx, role owner, pdf_obj *key, pdf_obj *value)
{
    if (isOneOf(ctx, key, { "DR", "Resources" }) && owner <= DRAWN)
        return RESOURCES;
    if (owner == SAID)
        return isOneOf(ctx, key, { "AP", "OC", "MK" }) ? DRAWN : SAID;
    return owner == RESOURCES && pdf_is_dict(ctx, value) ? NAMES : DRAWN;
}

// A repair corrects the length that a stream states: its bytes are compared.
bool isCompared(fz_context *ctx, pdf_obj *dict, pdf_obj *key, role as)
{
    return pdf_name_eq(ctx, key, PDF_NAME(Length)) ? !pdf_is_stream(ctx, dict)
                                                   : as != SAID || !leadsBack(ctx, dict, key);
}

int countKeys(fz_context *ctx, pdf_obj *dict, role as)
{
    int count = 0;
    for (int i = 0; i < pdf_dict_len(ctx, dict); ++i)
        count += isCompared(ctx, dict, pdf_dict_get_key(ctx, dict, i), as);
    return count;
}

bool sameBytes(fz_context *ctx, comparison *all, pdf_obj *older, pdf_obj *newer)
{
    const int old = pdf_to_num(ctx, older), now = pdf_to_num(ctx, newer);
    const pdf_xref_entry *before = pdf_get_xref_entry(ctx, all->old, old),
                         *after = pdf_get_xref_entry(ctx, all->now, now);
    // The generation is a part of the key, where they are encrypted.
    if (all->same_file && before && after && before->type == 'n' && after->type == 'n'
        && before->ofs == after->ofs && before->num == after->num && before->gen == after->gen
        && pdf_dict_get_int(ctx, older, PDF_NAME(Length)) == pdf_dict_get_int(ctx, newer, PDF_NAME(Length)))
        return true;
    fz_buffer *first = nullptr, *second = nullptr;
    bool same = false;
    fz_var(first);
    fz_var(second);
    fz_try(ctx)
    {
        first = pdf_load_raw_stream_number(ctx, all->old, old);
        second = pdf_load_raw_stream_number(ctx, all->now, now);
        unsigned char *a = nullptr, *b = nullptr;
        const size_t length = fz_buffer_storage(ctx, first, &a);
        same = length == fz_buffer_storage(ctx, second, &b) && memcmp(a, b, length) == 0;
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, first);
        fz_drop_buffer(ctx, second);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

// Whether a layer is hidden is listed by its reference: a copy of it would be seen.
bool isOtherLayer(fz_context *ctx, pdf_obj *old, pdf_obj *now)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, old, PDF_NAME(Type)), PDF_NAME(OCG))
        && (pdf_to_num(ctx, old) != pdf_to_num(ctx, now) || pdf_to_gen(ctx, old) != pdf_to_gen(ctx, now));
}

// Later signers put what their pictures need into resources that they find. Some colour spaces work without
// being asked for.
bool addsNames(fz_context *ctx, comparison *all, const object_pair &pair)
{
    if (pair.as != RESOURCES && pair.as != NAMES)
        return false;
    for (int i = 0; i < pdf_dict_len(ctx, pair.now); ++i) {
        pdf_obj *key = pdf_dict_get_key(ctx, pair.now, i), *added = pdf_dict_get_val(ctx, pair.now, i);
        if (pdf_dict_get(ctx, pair.old, key))
            continue;
        if (pair.as == NAMES)
            all->new_names.insert(pdf_to_name(ctx, key));
        for (int k = 0; pair.as == RESOURCES && k < pdf_dict_len(ctx, added); ++k)
            all->new_names.insert(pdf_to_name(ctx, pdf_dict_get_key(ctx, added, k)));
    }
    const std::initializer_list<const char *> general = { "DefaultGray", "DefaultRGB", "DefaultCMYK",
        "DeviceGray", "DeviceRGB", "DeviceCMYK" };
    return std::none_of(
        general.begin(), general.end(), [all](const char *name) { return all->new_names.count(name); });
}

bool sameDict(fz_context *ctx, comparison *all, const object_pair &pair)
{
    pdf_obj *old = pair.old, *now = pair.now;
    if (pdf_is_stream(ctx, old) != pdf_is_stream(ctx, now)
        || (pdf_is_stream(ctx, old) && !sameBytes(ctx, all, old, now)))
        return false;
    if (countKeys(ctx, old, pair.as) != countKeys(ctx, now, pair.as) && !addsNames(ctx, all, pair))
        return false;
    for (int i = 0; i < pdf_dict_len(ctx, old); ++i) {
        pdf_obj *key = pdf_dict_get_key(ctx, old, i), *value = pdf_dict_get(ctx, now, key);
        if (!isCompared(ctx, old, key, pair.as))
            continue;
        if (!value)
            return false;
        all->open.push_back({ pdf_dict_get_val(ctx, old, i), value, roleOf(ctx, pair.as, key, value) });
    }
    return true;
}

// One step: what lies inside is put on the list.
bool sameObject(fz_context *ctx, comparison *all, const object_pair &pair)
{
    pdf_obj *old = pair.old, *now = pair.now;
    const int oldNumber = pdf_to_num(ctx, old), number = pdf_to_num(ctx, now);
    if (isOtherLayer(ctx, old, now))
        return false;
    if (oldNumber && number) {
        const compared both = { oldNumber, number, pair.as };
        if (!all->seen.insert(both).second)
            return true;
        all->fresh.push_back(both);
    }
    if (pair.as == SAID) {
        const auto page = all->old_pages.find(oldNumber), other = all->pages.find(number);
        if (page != all->old_pages.end() && other != all->pages.end())
            return page->second == other->second;
    }
    if (pdf_is_dict(ctx, old) && pdf_is_dict(ctx, now))
        return sameDict(ctx, all, pair);
    if (pdf_is_array(ctx, old) && pdf_is_array(ctx, now)) {
        const int length = pdf_array_len(ctx, old);
        for (int i = 0; i < length; ++i)
            all->open.push_back({ pdf_array_get(ctx, old, i), pdf_array_get(ctx, now, i), pair.as });
        return length == pdf_array_len(ctx, now);
    }
    if (pair.as == SAID && pdf_is_number(ctx, old) && pdf_is_number(ctx, now)) // some programs round places
        return std::fabs(pdf_to_real(ctx, old) - pdf_to_real(ctx, now)) < 0.006f;
    return pdf_objcmp_resolve(ctx, old, now) == 0;
}

bool same(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now, role as)
{
    all->fresh.clear();
    all->open.assign(1, { old, now, as });
    while (!all->open.empty()) {
        const object_pair next = all->open.back();
        all->open.pop_back();
        if (!sameObject(ctx, all, next)) {
            for (const compared &both : all->fresh) // a part of them was not looked into
                all->seen.erase(both);
            return false;
        }
    }
    return true;
}

// Entry by entry, but for some.
bool sameBut(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now,
    const std::initializer_list<const char *> &others)
{
    for (pdf_obj *dict : { old, now })
        for (int i = 0; i < pdf_dict_len(ctx, dict); ++i) {
            pdf_obj *key = pdf_dict_get_key(ctx, dict, i), *before = pdf_dict_get(ctx, old, key),
                    *after = pdf_dict_get(ctx, now, key);
            if (isOneOf(ctx, key, others) || leadsBack(ctx, dict, key) || (dict == now && before))
                continue;
            if (!same(ctx, all, before, after, roleOf(ctx, SAID, key, after)))
                return false;
        }
    return true;
}

using getter = pdf_obj *(fz_context *ctx, pdf_obj *dict, pdf_obj *key);

// `get` is how readers find these entries: in the object alone, or above it, too.
bool sameEntries(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now, getter get, role as,
    const std::initializer_list<pdf_obj *> &keys)
{
    for (pdf_obj *key : keys)
        if (!same(ctx, all, get(ctx, old, key), get(ctx, now, key), as))
            return false;
    return true;
}

bool sameNumbered(fz_context *ctx, comparison *all, int number)
{
    pdf_obj *old = nullptr, *now = nullptr;
    bool equal = false;
    fz_var(old);
    fz_var(now);
    fz_var(equal);
    fz_try(ctx)
    {
        old = pdf_new_indirect(ctx, all->old, number, 0);
        now = pdf_new_indirect(ctx, all->now, number, 0);
        equal = pdf_is_dict(ctx, old) && same(ctx, all, old, now, SAID);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, old);
        pdf_drop_obj(ctx, now);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return equal;
}

void openOld(fz_context *ctx, comparison *all)
{
    all->old = kw_pdf_open_beginning(ctx, all->now->file, all->end, all->password);
    if (all->old->repair_attempted && !all->now->repair_attempted)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the signed state of the file is no document");
}

// ---- signatures that came later ----

pdf_obj *typeOf(fz_context *ctx, pdf_obj *annot) // of a field
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Widget))
        ? pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT))
        : nullptr;
}
bool isSignatureField(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, typeOf(ctx, annot), PDF_NAME(Sig));
}
bool isSigned(fz_context *ctx, pdf_obj *annot)
{
    return isSignatureField(ctx, annot) && pdf_dict_get_inheritable(ctx, annot, PDF_NAME(V));
}

void drop(fz_context *ctx, comparison *all)
{
    if (!all)
        return;
    for (const auto &later : all->later)
        drop(ctx, later.second);
    pdf_drop_document(ctx, all->old);
    delete all;
}

// Null when the signature is not good, or somebody else's.
comparison *findLater(fz_context *ctx, comparison *all, int id)
{
    const auto known = all->later.find(id);
    if (known != all->later.end())
        return known->second;
    comparison *&own = all->later[id];
    const int64_t end = id ? (*all->judge)(id) : 0;
    if (end <= all->end)
        return nullptr;
    own = newComparison(all->now, all->password, all->judge, end, all->same_file);
    own->old_pages = own->pages = all->pages;
    openOld(ctx, own);
    if (!sameNumbered(ctx, own, id)) {
        drop(ctx, own);
        own = nullptr;
    }
    return own;
}

// Some programs draw a picture at its own size where the place for it has none, and the ground of a field
// that has no picture.
bool showsNothing(fz_context *ctx, pdf_obj *annot)
{
    pdf_obj *ground = pdf_dict_get(ctx, annot, PDF_NAME(MK));
    for (int i = 0; i < pdf_dict_len(ctx, ground); ++i)
        if (!pdf_name_eq(ctx, pdf_dict_get_key(ctx, ground, i), PDF_NAME(R)))
            return false;
    return !kw_pdf_is_below(ctx, pdf_dict_get(ctx, annot, PDF_NAME(AP)), [ctx](pdf_obj *object) {
        return pdf_is_stream(ctx, object) && pdf_dict_get_int(ctx, object, PDF_NAME(Length))
            && !fz_is_empty_rect(pdf_dict_get_rect(ctx, object, PDF_NAME(BBox)));
    });
}

// A later signature may paint on the page, for its signer answers for what it shows: it must be good, and
// look as it did when it was made. One that shows nothing may be whatever it is.
bool isLaterSignature(fz_context *ctx, comparison *all, pdf_obj *annot)
{
    if (fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect))) && showsNothing(ctx, annot))
        return true;
    comparison *own = findLater(ctx, all, kw_pdf_signature_field_id(ctx, annot));
    const int number = pdf_to_num(ctx, annot);
    return own && number && sameNumbered(ctx, own, number);
}

// ---- comments ----

// Layers can show one thing on the screen and another on paper.
bool hasLayers(fz_context *ctx, pdf_obj *drawing)
{
    return kw_pdf_is_below(ctx, drawing, [&](pdf_obj *object) {
        pdf_obj *type = pdf_dict_get(ctx, object, PDF_NAME(Type));
        return pdf_name_eq(ctx, type, PDF_NAME(OCG)) || pdf_name_eq(ctx, type, PDF_NAME(OCMD));
    });
}

// One that everybody sees: not on paper alone, nor with a layer.
bool isComment(fz_context *ctx, pdf_obj *annot)
{
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    const bool onPaperAlone = (flags & (PDF_ANNOT_IS_NO_VIEW | PDF_ANNOT_IS_TOGGLE_NO_VIEW))
        && !(flags & PDF_ANNOT_IS_HIDDEN);
    if (!pdf_to_num(ctx, annot) || pdf_dict_get(ctx, annot, PDF_NAME(FT))
        || pdf_dict_get(ctx, annot, PDF_NAME(OC)) || onPaperAlone
        || hasLayers(ctx, pdf_dict_get(ctx, annot, PDF_NAME(AP))))
        return false;
    switch (pdf_annot_type_from_string(ctx, pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype)))) {
    case PDF_ANNOT_TEXT:
    case PDF_ANNOT_FREE_TEXT:
    case PDF_ANNOT_LINE:
    case PDF_ANNOT_SQUARE:
    case PDF_ANNOT_CIRCLE:
    case PDF_ANNOT_POLYGON:
    case PDF_ANNOT_POLY_LINE:
    case PDF_ANNOT_HIGHLIGHT:
    case PDF_ANNOT_UNDERLINE:
    case PDF_ANNOT_SQUIGGLY:
    case PDF_ANNOT_STRIKE_OUT:
    case PDF_ANNOT_CARET:
    case PDF_ANNOT_INK:
    case PDF_ANNOT_STAMP:
    case PDF_ANNOT_POPUP:
    case PDF_ANNOT_LINK:
    case PDF_ANNOT_FILE_ATTACHMENT:
        return true;
    default:
        return false;
    }
}

bool mayCome(fz_context *ctx, comparison *all, pdf_obj *annot)
{
    if (all->rights.closes
        && !(fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect))) && showsNothing(ctx, annot)))
        return false;
    if (all->rights.takes_comments && isComment(ctx, annot)) {
        all->comments.push_back(pdf_to_num(ctx, annot));
        return true;
    }
    if (isSigned(ctx, annot))
        return isLaterSignature(ctx, all, annot);
    if (!showsNothing(ctx, annot)) // but only its ground, perhaps
        all->found |= PDF_CHANGED_OTHERWISE;
    return isSignatureField(ctx, annot) && !pdf_dict_get(ctx, annot, PDF_NAME(AP));
}

// ---- fields ----

// Fonts and the like, by kind and name. Later signers may add some, but none that the field has asked for.
bool keepsResources(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now, const char *text_looks)
{
    for (int i = 0; i < pdf_dict_len(ctx, old); ++i) {
        pdf_obj *kind = pdf_dict_get_val(ctx, old, i),
                *other = pdf_dict_get(ctx, now, pdf_dict_get_key(ctx, old, i));
        for (int k = 0; k < pdf_dict_len(ctx, kind); ++k)
            if (!same(ctx, all, pdf_dict_get_val(ctx, kind, k),
                    pdf_dict_get(ctx, other, pdf_dict_get_key(ctx, kind, k)), DRAWN))
                return false;
    }
    pdf_obj *fonts = pdf_dict_get(ctx, old, PDF_NAME(Font)), *others = pdf_dict_get(ctx, now, PDF_NAME(Font));
    for (int i = 0; i < pdf_dict_len(ctx, others); ++i) {
        pdf_obj *name = pdf_dict_get_key(ctx, others, i);
        pdf_obj *type = pdf_dict_get(ctx, pdf_dict_get(ctx, others, name), PDF_NAME(Type));
        // What is no font keeps some programs from writing anything.
        if (!pdf_dict_get(ctx, fonts, name)
            && (strstr(text_looks, pdf_to_name(ctx, name)) || !pdf_name_eq(ctx, type, PDF_NAME(Font))))
            return false;
    }
    return true;
}

pdf_obj *formOf(fz_context *ctx, pdf_document *pdf)
{
    return pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm");
}
bool drawsValues(fz_context *ctx, pdf_document *pdf) // whatever the fields looked like
{
    return pdf_to_bool(ctx, pdf_dict_gets(ctx, formOf(ctx, pdf), "NeedAppearances"));
}

// The form says how text looks where a field does not say so itself.
bool sameForm(fz_context *ctx, comparison *all, pdf_obj *field)
{
    pdf_obj *old = formOf(ctx, all->old), *now = formOf(ctx, all->now),
            *own = pdf_dict_get_inheritable(ctx, field, PDF_NAME(DA)),
            *general = pdf_dict_get(ctx, old, PDF_NAME(DA));
    const bool hasLooks = !drawsValues(ctx, all->now) && pdf_dict_getp(ctx, field, "AP/N");
    if (pdf_to_int(ctx, pdf_dict_get(ctx, old, PDF_NAME(Q)))
            != pdf_to_int(ctx, pdf_dict_get(ctx, now, PDF_NAME(Q)))
        || (!own && (general || !hasLooks)
            && !same(ctx, all, general, pdf_dict_get(ctx, now, PDF_NAME(DA)), SAID)))
        return false;
    return hasLooks
        || keepsResources(ctx, all, pdf_dict_get(ctx, old, PDF_NAME(DR)),
            pdf_dict_get(ctx, now, PDF_NAME(DR)), pdf_to_text_string(ctx, own ? own : general));
}

bool isLocked(fz_context *ctx, comparison *all, pdf_obj *field)
{
    char *name = pdf_field_name(ctx, field);
    const bool locked = all->rights.locks_field(name);
    fz_free(ctx, name);
    return locked;
}

// Nobody fills these in, but some programs calculate them.
bool isForReading(fz_context *ctx, pdf_obj *field)
{
    const int readOnly = 1;
    pdf_obj *actions = pdf_dict_get_inheritable(ctx, field, PDF_NAME(AA));
    return (pdf_field_flags(ctx, field) & readOnly) && !pdf_dict_get(ctx, actions, PDF_NAME(C));
}

bool mayBeFilled(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    if (all->rights.closes || !pdf_to_num(ctx, now) || isLocked(ctx, all, old)
        || hasLayers(ctx, pdf_dict_get(ctx, now, PDF_NAME(AP))))
        return false;
    all->changed.push_back(pdf_to_num(ctx, now));
    all->found |= PDF_FILLED_IN | (isForReading(ctx, old) ? PDF_CHANGED_OTHERWISE : 0);
    return true;
}

// Whoever signs may lock fields: that shows nowhere.
bool differsBeyondLocks(fz_context *ctx, pdf_obj *old, pdf_obj *now)
{
    const int readOnly = 1,
              fixed = PDF_ANNOT_IS_READ_ONLY | PDF_ANNOT_IS_LOCKED | PDF_ANNOT_IS_LOCKED_CONTENTS;
    const int flags = pdf_dict_get_int(ctx, old, PDF_NAME(F)) ^ pdf_dict_get_int(ctx, now, PDF_NAME(F));
    return (flags & ~fixed) || ((pdf_field_flags(ctx, old) ^ pdf_field_flags(ctx, now)) & ~readOnly);
}

// A field is written by its whole name, which the groups above it begin.
bool sameName(fz_context *ctx, pdf_obj *old, pdf_obj *now)
{
    char *before = pdf_field_name(ctx, old), *after = nullptr;
    bool same = false;
    fz_var(after);
    fz_try(ctx)
    {
        after = pdf_field_name(ctx, now);
        same = !strcmp(before, after);
    }
    fz_always(ctx)
    {
        fz_free(ctx, after);
        fz_free(ctx, before);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

bool sameGroups(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    int left = 100; // a group may stand above itself
    do {
        old = pdf_dict_get(ctx, old, PDF_NAME(Parent));
        now = pdf_dict_get(ctx, now, PDF_NAME(Parent));
        if (!sameBut(ctx, all, old, now,
                { "Kids", "V", "RV", "I", "TI", "M", "Ff", "FT", "DA", "Q", "Opt", "MaxLen", "AA" }))
            return false;
    } while (old && now && --left > 0);
    return !old && !now;
}

bool sameField(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    if (!sameName(ctx, old, now)
        || !sameBut(ctx, all, old, now,
            { "V", "RV", "AP", "AS", "I", "TI", "M", "MK", "F", "Ff", "FT", "DA", "Q", "Opt", "MaxLen",
                "AA" })
        // Some programs draw fields anew, from what these inherit.
        || !sameEntries(ctx, all, old, now, pdf_dict_get_inheritable, SAID,
            { PDF_NAME(FT), PDF_NAME(DA), PDF_NAME(Q), PDF_NAME(Opt), PDF_NAME(MaxLen), PDF_NAME(AA) })
        || differsBeyondLocks(ctx, old, now) || !sameForm(ctx, all, old))
        return false;
    all->found |= sameGroups(ctx, all, old, now) ? 0 : PDF_CHANGED_OTHERWISE;
    const bool untouched = sameEntries(ctx, all, old, now, pdf_dict_get_inheritable, SAID,
                               { PDF_NAME(V), PDF_NAME(I), PDF_NAME(TI) })
        && same(ctx, all, pdf_dict_gets(ctx, old, "RV"), pdf_dict_gets(ctx, now, "RV"), SAID)
        && sameEntries(ctx, all, old, now, pdf_dict_get, DRAWN, { PDF_NAME(AP), PDF_NAME(AS), PDF_NAME(MK) });
    // Its ground and border are its author's; a picture is what somebody has chosen.
    if (!untouched
        && !sameBut(ctx, all, pdf_dict_get(ctx, old, PDF_NAME(MK)), pdf_dict_get(ctx, now, PDF_NAME(MK)),
            { "I", "IF" }))
        all->found |= PDF_CHANGED_OTHERWISE;
    if (untouched && drawsValues(ctx, all->old) != drawsValues(ctx, all->now))
        all->drawn_anew.push_back(pdf_to_num(ctx, now));
    return untouched || mayBeFilled(ctx, all, old, now);
}

// ---- pages ----

bool sameAnnot(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    if (isSignatureField(ctx, old) && !isSigned(ctx, old) && isSigned(ctx, now)) {
        all->changed.push_back(pdf_to_num(ctx, old));
        return !all->rights.closes && isLaterSignature(ctx, all, now);
    }
    if (typeOf(ctx, old) && !isSignatureField(ctx, old))
        return sameField(ctx, all, old, now);
    return same(ctx, all, old, now, SAID)
        && sameEntries(
            ctx, all, old, now, pdf_dict_get_inheritable, SAID, { PDF_NAME(FT), PDF_NAME(V), PDF_NAME(AA) })
        // Text on the page that has no picture is drawn like that of fields.
        && (!pdf_dict_get(ctx, old, PDF_NAME(DA)) || pdf_dict_getp(ctx, old, "AP/N")
            || sameForm(ctx, all, old));
}

// Signatures may come, and an empty field may be signed. Nothing else may come, go, look different or change
// its place: each one covers those before it.
bool sameAnnots(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const int count = pdf_array_len(ctx, old);
    int place = 0;
    all->comments.clear();
    all->changed.clear();
    all->drawn_anew.clear();
    for (int i = 0; i < pdf_array_len(ctx, now); ++i) {
        pdf_obj *before = pdf_array_get(ctx, old, place), *annot = pdf_array_get(ctx, now, i);
        const bool known = place < count && pdf_to_num(ctx, before) == pdf_to_num(ctx, annot);
        if (!(known ? sameAnnot(ctx, all, before, annot) : mayCome(ctx, all, annot)))
            return false;
        place += known;
    }
    for (int i = 0; i < count; ++i) // one that was there and comes once more is no new comment
        if (std::count(
                all->comments.begin(), all->comments.end(), pdf_to_num(ctx, pdf_array_get(ctx, old, i))))
            return false;
    return place == count;
}

// Fields may look otherwise. But text that they have hidden must not come to light, nor go.
bool hidesOtherwise(fz_context *ctx, comparison *all, int page)
{
    return !all->changed.empty()
        && (kw_pdf_is_covered_by(ctx, all->now, page, all->changed, all->old)
            || kw_pdf_is_covered_by(ctx, all->old, page, all->changed, all->now));
}

// Some programs write down what holds anyway.
bool sameSheet(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const auto shown = [ctx](pdf_obj *page) {
        pdf_obj *box = pdf_dict_get_inheritable(ctx, page, PDF_NAME(CropBox));
        return box ? box : pdf_dict_get_inheritable(ctx, page, PDF_NAME(MediaBox));
    };
    return sameEntries(ctx, all, old, now, pdf_dict_get_inheritable, DRAWN, { PDF_NAME(MediaBox) })
        && same(ctx, all, shown(old), shown(now), DRAWN)
        && pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, old, PDF_NAME(Rotate)))
        == pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, now, PDF_NAME(Rotate)));
}

bool samePage(fz_context *ctx, comparison *all, int number)
{
    pdf_obj *old = pdf_lookup_page_obj(ctx, all->old, number),
            *now = pdf_lookup_page_obj(ctx, all->now, number);
    if (!old || !now) // other programs may find it
        return false;
    if (!sameEntries(ctx, all, old, now, pdf_dict_get, DRAWN,
            { PDF_NAME(Contents), PDF_NAME(UserUnit), PDF_NAME(Group) })
        || !sameEntries(ctx, all, old, now, pdf_dict_get_inheritable, RESOURCES, { PDF_NAME(Resources) })
        || !sameSheet(ctx, all, old, now)
        || !sameAnnots(
            ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Annots)), pdf_dict_get(ctx, now, PDF_NAME(Annots)))
        || (!all->comments.empty() && kw_pdf_is_covered_by(ctx, all->now, number, all->comments))
        || (!all->drawn_anew.empty()
            && !kw_pdf_fields_say_the_same(ctx, all->old, all->now, number, all->drawn_anew)))
        return false;
    if (!sameBut(ctx, all, old, now,
            { "Contents", "UserUnit", "Group", "Resources", "MediaBox", "CropBox", "Rotate", "Annots", "Tabs",
                "Metadata", "LastModified" })
        || hidesOtherwise(ctx, all, number))
        all->found |= PDF_CHANGED_OTHERWISE;
    all->found |= all->comments.empty() ? 0 : PDF_COMMENTED;
    all->found |= all->drawn_anew.empty() ? 0 : PDF_FILLED_IN; // programs ask for that when they have
    return true;
}

// ---- the document ----

void listPages(fz_context *ctx, pdf_document *pdf, int count, page_places *places)
{
    for (int i = 0; i < count; ++i)
        if (const int number = pdf_to_num(ctx, pdf_lookup_page_obj(ctx, pdf, i)))
            places->emplace(number, i);
}

// A name behind a slash, as drawings write it: "#46" stands for "F", but "#4" and "#00" for themselves.
std::string readName(const std::string &text, size_t at, size_t end)
{
    std::string name;
    for (; at < end; ++at) {
        const bool coded = text[at] == '#' && end - at > 2 && isxdigit((unsigned char)text[at + 1])
            && isxdigit((unsigned char)text[at + 2]);
        const char code = coded ? char(std::stoi(text.substr(at + 1, 2), nullptr, 16)) : '\0';
        name += code ? code : text[at];
        at += code ? 2 : 0;
    }
    return name;
}

// The last name may go on in the next part of a page's drawing.
bool usesName(fz_buffer *drawing, const std::set<std::string> &names)
{
    const std::string text(reinterpret_cast<const char *>(drawing->data), drawing->len);
    for (size_t at = text.find('/'); at != std::string::npos; at = text.find('/', at)) {
        const size_t end = text.find_first_of(std::string("\0\t\n\f\r ()<>[]{}/%", 16), ++at);
        const std::string name = readName(text, at, std::min(end, text.size()));
        const auto found = names.lower_bound(name);
        if (found != names.end()
            && (*found == name || (end == std::string::npos && found->compare(0, name.size(), name) == 0)))
            return true;
    }
    return false;
}

// A drawing may have asked for a font or a picture that was not there.
bool asksForNewNames(fz_context *ctx, comparison *all)
{
    if (all->new_names.empty())
        return false;
    for (const compared &both : all->seen) {
        const int number = std::get<0>(both);
        if (std::get<2>(both) != DRAWN || !pdf_obj_num_is_stream(ctx, all->old, number))
            continue;
        pdf_obj *object = pdf_load_object(ctx, all->old, number);
        const bool picture = pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Image)),
                   asks = all->new_names.count(pdf_dict_get_name(ctx, object, PDF_NAME(ColorSpace)));
        pdf_drop_obj(ctx, object);
        if (picture && asks)
            return true;
        if (picture)
            continue;
        fz_buffer *drawing = pdf_load_stream_number(ctx, all->old, number);
        const bool uses = usesName(drawing, all->new_names);
        fz_drop_buffer(ctx, drawing);
        if (uses)
            return true;
    }
    return false;
}

// The form that some programs show in place of the pages: its parts by their names. Whoever fills it in
// changes the data.
bool sameOtherForm(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const int length = pdf_array_len(ctx, old);
    if (!length || length != pdf_array_len(ctx, now))
        return same(ctx, all, old, now, DRAWN);
    for (int i = 0; i + 1 < length; i += 2) {
        const char *name = pdf_array_get_text_string(ctx, old, i);
        if (strcmp(name, pdf_array_get_text_string(ctx, now, i)) != 0)
            return false;
        if (same(ctx, all, pdf_array_get(ctx, old, i + 1), pdf_array_get(ctx, now, i + 1), DRAWN))
            continue;
        if ((strcmp(name, "datasets") != 0 && strcmp(name, "form") != 0) || all->rights.closes
            || !all->rights.locks.empty())
            return false;
        all->found |= PDF_FILLED_IN;
    }
    return true;
}

// Layers decide what is seen, output intents in which colours, and some programs show another form or an
// attachment in place of the pages. An attachment may be the original.
bool sameShown(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    for (const char *path :
        { "OCProperties", "OutputIntents", "Collection", "Names/EmbeddedFiles", "Names/KWHiddenFiles", "AF" })
        if (!same(ctx, all, pdf_dict_getp(ctx, old, path), pdf_dict_getp(ctx, now, path), DRAWN))
            return false;
    return sameOtherForm(
               ctx, all, pdf_dict_getp(ctx, old, "AcroForm/XFA"), pdf_dict_getp(ctx, now, "AcroForm/XFA"))
        && same(ctx, all, pdf_dict_get(ctx, pdf_trailer(ctx, all->old), PDF_NAME(Encrypt)),
            pdf_dict_get(ctx, pdf_trailer(ctx, all->now), PDF_NAME(Encrypt)), DRAWN);
}

// A click on such an entry of the outline brings to light what the signer has not seen. Entries may follow,
// or lie below, themselves.
bool showsOnClick(fz_context *ctx, pdf_obj *entry, int depth, int *left)
{
    for (; pdf_is_dict(ctx, entry); entry = pdf_dict_get(ctx, entry, PDF_NAME(Next)))
        if (depth > 100 || --*left <= 0 || kw_pdf_shows_or_hides(ctx, pdf_dict_get(ctx, entry, PDF_NAME(A)))
            || showsOnClick(ctx, pdf_dict_get(ctx, entry, PDF_NAME(First)), depth + 1, left))
            return true;
    return false;
}

bool sameOutline(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    int left = 1000000;
    return !showsOnClick(ctx, pdf_dict_get(ctx, now, PDF_NAME(First)), 0, &left)
        || same(ctx, all, old, now, SAID);
}

// But for what describes the document, leads through it, or belongs to signatures.
bool sameRest(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    return sameBut(ctx, all, old, now,
               { "OCProperties", "OutputIntents", "Collection", "AF", "AcroForm", "Names", "Version",
                   "Extensions", "Lang", "Metadata", "StructTreeRoot", "MarkInfo", "Outlines", "Dests", "DSS",
                   "Perms", "Legal" })
        && sameBut(ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Names)), pdf_dict_get(ctx, now, PDF_NAME(Names)),
            { "EmbeddedFiles", "KWHiddenFiles", "Dests" });
}

bool sameDocument(fz_context *ctx, comparison *all, int id)
{
    const int count = pdf_count_pages(ctx, all->old);
    if (count != pdf_count_pages(ctx, all->now))
        return false;
    listPages(ctx, all->old, count, &all->old_pages);
    listPages(ctx, all->now, count, &all->pages);
    // Else anybody could refer to what another field has signed, and paint his own picture.
    if (!sameNumbered(ctx, all, id))
        return false;
    pdf_obj *old = pdf_dict_get(ctx, pdf_trailer(ctx, all->old), PDF_NAME(Root)),
            *now = pdf_dict_get(ctx, pdf_trailer(ctx, all->now), PDF_NAME(Root));
    if (!sameShown(ctx, all, old, now))
        return false;
    for (int i = 0; i < count; ++i)
        if (!samePage(ctx, all, i))
            return false;
    if (!sameRest(ctx, all, old, now)
        || !sameOutline(
            ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Outlines)), pdf_dict_get(ctx, now, PDF_NAME(Outlines)))
        || all->old->repair_attempted != all->now->repair_attempted)
        all->found |= PDF_CHANGED_OTHERWISE;
    return !asksForNewNames(ctx, all);
}

} // namespace

int kw_pdf_changed_since(fz_context *ctx, pdf_document *pdf, const char *password, int id, int64_t end,
    const kw_pdf_value_judge &judge)
{
    const bool edited = pdf_has_unsaved_changes(ctx, pdf);
    if (end >= pdf->file_size && !edited)
        return 0;
    comparison *all = newComparison(pdf, password, &judge, end, !edited);
    int found = PDF_PAGES_CHANGED;
    fz_var(found);
    fz_try(ctx)
    {
        openOld(ctx, all);
        kw_pdf_read_sign_rights(ctx, all->old, id, &all->rights);
        if (sameDocument(ctx, all, id))
            found = all->found | (all->rights.certifies ? PDF_CERTIFIED : 0);
    }
    fz_always(ctx) drop(ctx, all);
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}
