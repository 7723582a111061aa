// Two states of a document are compared from their roots down, by the table of entries.h: it says what a
// difference means. An object that has several parts to play is compared in each of them. It is what they say
// that counts, never where it stands in the file: programs write objects anew without changing them.
#include "engine/pdf/sign_changes.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/document_state.h"
#include "engine/ofd/sign/sign.h"
#include "engine/pdf/beginning.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/names_in_drawing.h"
#include "engine/pdf/sign_records.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <unordered_set>

namespace {

// ---- what signatures let others do with the document (DocMDP, FieldMDP) ----

struct sign_rights {
    bool certifies = false;       // it says what may follow
    bool closes = false;          // nothing may, not even a signature that shows
    bool takes_comments = true;   // else fields may be filled in, and signatures added
    std::vector<pdf_obj *> locks; // each for some fields, or all others, or simply all
};
using search = std::pair<int, sign_rights *>; // of that signature, or of all

void readPermission(fz_context *ctx, pdf_obj *stated, sign_rights *rights)
{
    const int nothing = 1, comments = 3; // 2: fields and signatures
    const int permission = stated ? pdf_to_int(ctx, stated) : 2;
    rights->certifies = true;
    rights->closes = rights->closes || permission == nothing;
    rights->takes_comments = rights->takes_comments && permission == comments;
}

void readLock(fz_context *ctx, pdf_obj *lock, sign_rights *rights)
{
    rights->locks.push_back(lock);
    if (pdf_obj *stated = pdf_dict_get(ctx, lock, PDF_NAME(P)))
        readPermission(ctx, stated, rights);
}

// The value says it, and the field may have said it before it was signed.
void readField(fz_context *ctx, pdf_obj *field, void *user, pdf_obj **)
{
    const auto [wanted, rights] = *static_cast<search *>(user);
    const int id = kw_pdf_signature_field_id(ctx, field);
    if (!id || (wanted && id != wanted))
        return;
    pdf_obj *references = pdf_dict_get(
        ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(V)), PDF_NAME(Reference));
    for (int i = 0; i < pdf_array_len(ctx, references); ++i) {
        pdf_obj *reference = pdf_array_get(ctx, references, i),
                *method = pdf_dict_get(ctx, reference, PDF_NAME(TransformMethod)),
                *parameters = pdf_dict_get(ctx, reference, PDF_NAME(TransformParams));
        if (pdf_name_eq(ctx, method, PDF_NAME(DocMDP)))
            readPermission(ctx, pdf_dict_get(ctx, parameters, PDF_NAME(P)), rights);
        else if (pdf_name_eq(ctx, method, PDF_NAME(FieldMDP)))
            readLock(ctx, parameters, rights);
    }
    pdf_obj *lock = pdf_dict_get_inheritable(ctx, field, PDF_NAME(Lock));
    if (lock)
        readLock(ctx, lock, rights);
}

void readRights(fz_context *ctx, pdf_document *pdf, int id, sign_rights *rights)
{
    search wanted = { id, rights };
    pdf_obj *fields = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields");
    pdf_walk_tree(ctx, fields, PDF_NAME(Kids), readField, nullptr, &wanted, nullptr, nullptr);
}

// Of one signature, or of all.
template <class Is> bool ask(fz_context *ctx, pdf_document *pdf, int id, const Is &is)
{
    return kw_with_new<sign_rights>(ctx, [=](sign_rights *rights) {
        readRights(ctx, pdf, id, rights);
        return is(*rights);
    });
}

using name_set = std::set<std::string, std::less<>>; // asked without a copy

struct object_pair { // one object, where both states have it in the same bytes
    pdf_obj *old, *now;
    kw_pdf_kind kind;
    kw_pdf_use use;
};

struct comparison {
    pdf_document *old, *now;
    const kw_pdf_value_judge *judge;
    int64_t end;                   // of the old state
    bool same_file;                // the document is as its file is
    std::unordered_set<int> pages; // only these are, whatever else calls itself one
    std::unordered_set<uint64_t> seen; // pairs that were found the same, or are being compared
    std::vector<uint64_t> fresh;       // since the last result
    std::vector<object_pair> open;     // still to be compared
    std::vector<pdf_obj *> held;
    std::unordered_set<int> drawings;     // of the old state
    std::unordered_set<int> own_drawings; // of the field that is compared
    name_set new_names;                   // of resources
    sign_rights rights;
    int page;         // that is compared
    int changed_page; // from 1
    std::vector<int> commented_pages;
};

int meaningOf(kw_pdf_use use)
{
    return use == USE_FILLED_IN ? PDF_FILLED_IN
        : use == USE_ATTACHES   ? PDF_ATTACHED
        : use == USE_UNKNOWN    ? PDF_CHANGED_OTHERWISE
                                : PDF_PAGES_CHANGED;
}

// ---- objects ----

bool isMoved(fz_context *ctx, const comparison *all, int number)
{
    const bool isOld = number < pdf_xref_len(ctx, all->old);
    const pdf_xref_entry *old = isOld ? pdf_get_xref_entry(ctx, all->old, number) : nullptr,
                         *now = pdf_get_xref_entry(ctx, all->now, number);
    // The generation is a part of the key, where they are encrypted.
    return !old || !now || old->type != now->type || old->ofs != now->ofs || old->gen != now->gen
        || old->num != now->num;
}

// What packs others depends on no other object: else the file has two readings (pdf_walk.cpp).
bool isTouched(fz_context *ctx, const comparison *all, int number)
{
    if (!all->same_file || isMoved(ctx, all, number))
        return true;
    const pdf_xref_entry *now = pdf_get_xref_entry(ctx, all->now, number);
    return now->type == 'o' && isMoved(ctx, all, int(now->ofs));
}

pdf_obj *inOldState(fz_context *ctx, comparison *all, pdf_obj *now)
{
    all->held.push_back(nullptr);
    return all->held.back() = pdf_new_indirect(ctx, all->old, pdf_to_num(ctx, now), pdf_to_gen(ctx, now));
}

bool sameBytes(fz_context *ctx, const comparison *all, pdf_obj *older, pdf_obj *newer)
{
    const int old = pdf_to_num(ctx, older), now = pdf_to_num(ctx, newer);
    if (old == now && !isTouched(ctx, all, now)
        && pdf_dict_get_int(ctx, older, PDF_NAME(Length)) == pdf_dict_get_int(ctx, newer, PDF_NAME(Length)))
        return true;
    const auto textOf = [](const fz_buffer *bytes) { // a repair adds the end of the line
        std::string_view text(reinterpret_cast<const char *>(bytes->data), bytes->len);
        for (int i = 0; i < 2 && !text.empty() && (text.back() == '\r' || text.back() == '\n'); ++i)
            text.remove_suffix(1);
        return text;
    };
    return kw_with(
        ctx, pdf_load_raw_stream_number(ctx, all->old, old), fz_drop_buffer, [=](fz_buffer *first) {
            return kw_with(ctx, pdf_load_raw_stream_number(ctx, all->now, now), fz_drop_buffer,
                [=](fz_buffer *second) { return textOf(first) == textOf(second); });
        });
}

// Whoever signs may lock fields and comments: that shows nowhere.
bool differsInLocksAlone(fz_context *ctx, const object_pair &pair, pdf_obj *key)
{
    const bool ofField = pdf_name_eq(ctx, key, PDF_NAME(Ff));
    pdf_obj *const now = pdf_dict_get(ctx, pair.now, key);
    if ((pair.kind != KIND_FIELD && pair.kind != KIND_ANNOT)
        || (!ofField && !pdf_name_eq(ctx, key, PDF_NAME(F))) || (now && !pdf_is_int(ctx, now)))
        return false;
    const int locks = ofField ? 1
                              : PDF_ANNOT_IS_READ_ONLY | PDF_ANNOT_IS_LOCKED | PDF_ANNOT_IS_LOCKED_CONTENTS;
    return !((pdf_dict_get_int(ctx, pair.old, key) ^ pdf_dict_get_int(ctx, pair.now, key)) & ~locks);
}

// An empty list is as good as none, but for what holds without it: a page's resources for a drawing, or a
// border.
bool isEmptyForNone(fz_context *ctx, kw_pdf_kind kind, pdf_obj *old, pdf_obj *now)
{
    static const kw_pdf_kind others[] = { KIND_RESOURCES, KIND_INK, KIND_DATA, KIND_MASK, KIND_COLOUR,
        KIND_LAYER };
    pdf_obj *const one = old ? old : now;
    return (!old || !now) && std::count(std::begin(others), std::end(others), kind)
        && (pdf_is_dict(ctx, one) || pdf_is_array(ctx, one)) && !pdf_dict_len(ctx, one)
        && !pdf_array_len(ctx, one);
}

// Answers what can be told at once.
int openEntry(
    fz_context *ctx, comparison *all, const object_pair &owner, bool isStream, pdf_obj *key, pdf_obj *now)
{
    const kw_pdf_entry entry = kw_pdf_entry_of(owner.kind, pdf_to_name(ctx, key));
    if (entry.use == USE_APART || entry.use == USE_LEADS || entry.use == USE_DESCRIBES
        || entry.use == USE_PRIVATE || entry.use == USE_SIGNS
        || differsInLocksAlone(ctx, owner, key)
        // A repair corrects the length that a stream states: its bytes are compared.
        || (isStream && pdf_name_eq(ctx, key, PDF_NAME(Length))))
        return 0;
    pdf_obj *old = owner.old == owner.now ? now : pdf_dict_get(ctx, owner.old, key);
    if (!old && pdf_is_null(ctx, now)) // which is as good as no entry (7.3.9)
        return 0;
    if (!old && entry.use == USE_ASKED) {
        all->new_names.insert(pdf_to_name(ctx, key));
        return 0;
    }
    const kw_pdf_use use = owner.use != USE_SHOWS ? owner.use
        : entry.use == USE_ASKED                  ? USE_SHOWS
                                                  : entry.use;
    all->open.push_back({ old, now, entry.kind, use });
    return isEmptyForNone(ctx, entry.kind, old, now) ? meaningOf(use) : 0;
}

// The dictionaries are those that the pair refers to: looking for them again and again takes long in a file
// of many revisions.
int compareDicts(fz_context *ctx, comparison *all, const object_pair &pair, object_pair dicts)
{
    const bool isStream = pdf_is_stream(ctx, pair.now);
    if (pdf_is_stream(ctx, pair.old) != isStream || (isStream && !sameBytes(ctx, all, pair.old, pair.now)))
        return meaningOf(pair.use);
    int found = 0;
    for (int i = 0; i < pdf_dict_len(ctx, dicts.now); ++i)
        found |= openEntry(ctx, all, dicts, isStream, pdf_dict_get_key(ctx, dicts.now, i),
            pdf_dict_get_val(ctx, dicts.now, i));
    for (int i = 0; dicts.old != dicts.now && i < pdf_dict_len(ctx, dicts.old); ++i)
        if (!pdf_dict_get(ctx, dicts.now, pdf_dict_get_key(ctx, dicts.old, i)))
            found |= openEntry(ctx, all, dicts, isStream, pdf_dict_get_key(ctx, dicts.old, i), nullptr);
    return found;
}

// Whether a layer is hidden is listed by its reference: a copy of it would be seen.
bool isOtherLayer(fz_context *ctx, const object_pair &pair, pdf_obj *dict)
{
    return pair.old != pair.now && pdf_name_eq(ctx, pdf_dict_get(ctx, dict, PDF_NAME(Type)), PDF_NAME(OCG))
        && (pdf_to_num(ctx, pair.old) != pdf_to_num(ctx, pair.now)
            || pdf_to_gen(ctx, pair.old) != pdf_to_gen(ctx, pair.now));
}

// An object that stands in the same bytes in both states is read once.
void joinPair(fz_context *ctx, comparison *all, object_pair *pair)
{
    const int number = pdf_to_num(ctx, pair->now);
    if (!number || number != pdf_to_num(ctx, pair->old)
        || pdf_to_gen(ctx, pair->old) != pdf_to_gen(ctx, pair->now))
        return;
    pdf_obj *length = pdf_dict_get(ctx, pdf_resolve_indirect_chain(ctx, pair->now), PDF_NAME(Length));
    const bool touched = isTouched(ctx, all, number)
        || (pdf_is_indirect(ctx, length) && isTouched(ctx, all, pdf_to_num(ctx, length)));
    pair->old = !touched ? pair->now : pair->old == pair->now ? inOldState(ctx, all, pair->now) : pair->old;
}

bool sameValues(fz_context *ctx, pdf_obj *old, pdf_obj *now, kw_pdf_kind kind)
{
    const float unseen = 0.006f;                      // points: programs round places
    if (pdf_is_int(ctx, old) && pdf_is_int(ctx, now)) // MuPDF compares the last 32 bits
        return pdf_to_int64(ctx, old) == pdf_to_int64(ctx, now);
    return old == now
        || (kind == KIND_DATA && pdf_is_number(ctx, old) && pdf_is_number(ctx, now)
                ? std::fabs(pdf_to_real(ctx, old) - pdf_to_real(ctx, now)) < unseen
                : old && now && pdf_objcmp_resolve(ctx, old, now) == 0);
}

// One step: what lies inside is put on the list.
int compareObjects(fz_context *ctx, comparison *all, object_pair pair)
{
    const int old = pdf_to_num(ctx, pair.old), now = pdf_to_num(ctx, pair.now);
    const bool names = pair.kind == KIND_DATA || pair.kind == KIND_ACTION;
    if (names && all->pages.count(now)) // it is compared itself
        return old == now ? 0 : meaningOf(pair.use);
    pair.kind = kw_pdf_kind_of(ctx, pair.kind, pair.now);
    if ((old && now) || !pair.old || !pair.now) { // what one state lacks may lead back to itself, too
        const uint64_t both = uint64_t(old) << 32 | uint64_t(now) << 5 | unsigned(pair.kind);
        if ((old || now) && !all->seen.insert(both).second)
            return 0;
        all->fresh.push_back(both);
    }
    joinPair(ctx, all, &pair);
    const auto objectOf = [ctx](pdf_obj *reference) {
        pdf_obj *object = pdf_resolve_indirect_chain(ctx, reference);
        return pdf_is_null(ctx, object) ? nullptr : object;
    };
    const object_pair found = { objectOf(pair.old), objectOf(pair.now), pair.kind, pair.use };
    if ((pair.kind == KIND_DRAWING || pair.kind == KIND_LETTER) && old && found.old)
        (pair.use == USE_SHOWS ? all->drawings : all->own_drawings).insert(old);
    const auto areBoth = [&](int (*is)(fz_context *, pdf_obj *)) { // what is missing is anything
        return is(ctx, found.old ? found.old : found.now) && is(ctx, found.now ? found.now : found.old);
    };
    if (areBoth(pdf_is_dict))
        return isOtherLayer(ctx, pair, found.old) ? int(PDF_PAGES_CHANGED)
                                                  : compareDicts(ctx, all, pair, found);
    if (!areBoth(pdf_is_array))
        return sameValues(ctx, found.old, found.now, pair.kind) ? 0 : meaningOf(pair.use);
    const int length = pdf_array_len(ctx, found.now);
    for (int i = 0; i < length; ++i)
        all->open.push_back(
            { pdf_array_get(ctx, found.old, i), pdf_array_get(ctx, found.now, i), pair.kind, pair.use });
    return length == pdf_array_len(ctx, found.old) ? 0 : meaningOf(pair.use);
}

// What the differences mean: some of kw_pdf_change.
int compare(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now, kw_pdf_kind kind)
{
    int found = 0;
    all->fresh.clear();
    all->open.assign(1, { old, now, kind, USE_SHOWS });
    while (!all->open.empty() && !(found & PDF_PAGES_CHANGED)) {
        const object_pair next = all->open.back();
        all->open.pop_back();
        found |= compareObjects(ctx, all, next);
    }
    for (const uint64_t both : all->fresh)
        if (found) // a part of them was not looked into, or differs for the next one, too
            all->seen.erase(both);
    return found;
}

// ---- signatures and comments that came later ----

bool isWidget(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Widget));
}
bool isSignatureField(fz_context *ctx, pdf_obj *annot)
{
    return isWidget(ctx, annot)
        && pdf_name_eq(ctx, pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT)), PDF_NAME(Sig));
}
bool isSigned(fz_context *ctx, pdf_obj *annot)
{
    return isSignatureField(ctx, annot) && pdf_dict_get_inheritable(ctx, annot, PDF_NAME(V));
}
bool hasPlace(fz_context *ctx, pdf_obj *annot) // else it shows nothing (12.5.5)
{
    return !fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect)));
}

// A later signature may paint on the page, for its signer answers for what it shows.
int judgeSignature(fz_context *ctx, const comparison *all, pdf_obj *annot)
{
    if (!hasPlace(ctx, annot))
        return 0;
    const int id = kw_pdf_signature_field_id(ctx, annot);
    return id && pdf_to_num(ctx, annot) && (*all->judge)(id) > all->end ? 0 : int(PDF_PAGES_CHANGED);
}

int judgeNewAnnot(fz_context *ctx, comparison *all, pdf_obj *annot)
{
    if (all->rights.closes && hasPlace(ctx, annot))
        return PDF_PAGES_CHANGED;
    if (all->rights.takes_comments && !isWidget(ctx, annot) && !pdf_dict_get(ctx, annot, PDF_NAME(FT)))
        return pdf_to_num(ctx, annot) && kw_pdf_only_hides(ctx, all->now, annot) ? PDF_MASKED : PDF_COMMENTED;
    if (isSigned(ctx, annot))
        return judgeSignature(ctx, all, annot);
    if (!isSignatureField(ctx, annot) || pdf_dict_get(ctx, annot, PDF_NAME(AP)))
        return PDF_PAGES_CHANGED;
    const int ground = pdf_dict_len(ctx, pdf_dict_get(ctx, annot, PDF_NAME(MK)));
    return ground && hasPlace(ctx, annot) ? int(PDF_CHANGED_OTHERWISE) : 0;
}

// ---- names that drawings ask for ----

bool asksFor(fz_context *ctx, pdf_document *pdf, int drawing, const name_set &names)
{
    pdf_obj *object = pdf_load_object(ctx, pdf, drawing);
    const bool picture = pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Image)),
               asks = picture && names.count(pdf_dict_get_name(ctx, object, PDF_NAME(ColorSpace)));
    pdf_drop_obj(ctx, object);
    if (picture || !pdf_obj_num_is_stream(ctx, pdf, drawing))
        return asks;
    return kw_with(ctx, pdf_load_stream_number(ctx, pdf, drawing), fz_drop_buffer, [&](fz_buffer *bytes) {
        return kw_pdf_find_names(ctx, bytes, [&names](const char *name) { return names.count(name); });
    });
}

// Later signers put what their pictures need into resources that they find. But a drawing may have asked for
// a font or a picture that was not there.
bool asksForNewNames(fz_context *ctx, const comparison *all, const std::unordered_set<int> &drawings)
{
    return !all->new_names.empty() && std::any_of(drawings.begin(), drawings.end(), [&](int drawing) {
        return asksFor(ctx, all->old, drawing, all->new_names);
    });
}

// ---- fields ----

pdf_obj *formOf(fz_context *ctx, pdf_document *pdf)
{
    return pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm");
}
bool drawsValues(fz_context *ctx, pdf_document *pdf) // whatever the fields looked like
{
    return pdf_to_bool(ctx, pdf_dict_gets(ctx, formOf(ctx, pdf), "NeedAppearances"));
}

bool isLocked(fz_context *ctx, const comparison *all, pdf_obj *field)
{
    bool locked = false;
    char *const name = all->rights.locks.empty() ? nullptr : pdf_field_name(ctx, field);
    for (pdf_obj *lock : all->rights.locks) {
        const std::string_view action = pdf_dict_get_name(ctx, lock, PDF_NAME(Action));
        pdf_obj *const fields = pdf_dict_get(ctx, lock, PDF_NAME(Fields));
        bool named = false; // itself, or a group above it
        for (int i = 0; i < pdf_array_len(ctx, fields); ++i) {
            const std::string_view one = pdf_array_get_text_string(ctx, fields, i);
            named = named || (!one.compare(0, one.npos, name, strnlen(name, one.size()))
                && (!name[one.size()] || name[one.size()] == '.'));
        }
        locked = locked || action == "All" || action == (named ? "Include" : "Exclude");
    }
    fz_free(ctx, name);
    return locked;
}

// Nobody fills these in, but some forms calculate them.
bool isForReading(fz_context *ctx, pdf_obj *field)
{
    const int readOnly = 1;
    pdf_obj *actions = pdf_dict_get_inheritable(ctx, field, PDF_NAME(AA));
    return (pdf_field_flags(ctx, field) & readOnly) && !pdf_dict_get(ctx, actions, PDF_NAME(C));
}

int compareField(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const bool isSeal = isSignatureField(ctx, old);
    if (isSeal && !isSigned(ctx, old) && isSigned(ctx, now)) // its place may have hidden something
        return all->rights.closes ? int(PDF_PAGES_CHANGED)
                                  : judgeSignature(ctx, all, now)
                | (kw_pdf_is_seen(ctx, all->old, all->page, old) ? PDF_CHANGED_OTHERWISE : 0);
    all->own_drawings.clear();
    int found = compare(ctx, all, old, now, KIND_FIELD);
    if (!found && asksForNewNames(ctx, all, all->own_drawings))
        found = PDF_FILLED_IN;
    if (!(found & PDF_FILLED_IN))
        return found;
    return all->rights.closes || !pdf_to_num(ctx, now) || isSeal || isLocked(ctx, all, old)
        ? int(PDF_PAGES_CHANGED)
        : found | (isForReading(ctx, old) ? PDF_CHANGED_OTHERWISE : 0);
}

// The form says how text looks where a field does not say so itself, and has the fonts for what has no looks.
int compareForms(fz_context *ctx, comparison *all)
{
    pdf_obj *const old = formOf(ctx, all->old), *const now = formOf(ctx, all->now);
    const auto differs = [&](pdf_obj *key, kw_pdf_kind kind) {
        return compare(ctx, all, pdf_dict_get(ctx, old, key), pdf_dict_get(ctx, now, key), kind) != 0;
    };
    const bool says = pdf_dict_get(ctx, now, PDF_NAME(DA)), // some signers take that away: nothing looks so
        text = differs(PDF_NAME(DA), KIND_DATA)
        || pdf_dict_get_int(ctx, old, PDF_NAME(Q)) != pdf_dict_get_int(ctx, now, PDF_NAME(Q)),
               any = differs(PDF_NAME(DR), KIND_RESOURCES) || text;
    for (int i = any ? pdf_count_pages(ctx, all->now) - 1 : -1; i >= 0; --i) {
        pdf_obj *const annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, all->now, i), PDF_NAME(Annots));
        for (int k = 0; k < pdf_array_len(ctx, annots); ++k) {
            pdf_obj *const annot = pdf_array_get(ctx, annots, k);
            const bool isField = isWidget(ctx, annot) && !isSignatureField(ctx, annot),
                       isOwn = pdf_dict_get_inheritable(ctx, annot, PDF_NAME(DA));
            if ((isField || isOwn)
                && (!pdf_dict_getp(ctx, annot, "AP/N") || (isField && drawsValues(ctx, all->now))
                    || (text && says && !isOwn)))
                return PDF_PAGES_CHANGED;
        }
    }
    return 0;
}

// ---- pages ----

// Signatures and comments may come, and fields may be filled in. Nothing may go or change its place: each one
// covers those before it.
int compareAnnots(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const int count = pdf_array_len(ctx, old);
    int place = 0, found = 0;
    for (int i = 0; i < pdf_array_len(ctx, now) && !(found & PDF_PAGES_CHANGED); ++i) {
        pdf_obj *before = pdf_array_get(ctx, old, place), *annot = pdf_array_get(ctx, now, i);
        const bool known = place < count && pdf_to_num(ctx, before) == pdf_to_num(ctx, annot);
        found |= !known             ? judgeNewAnnot(ctx, all, annot)
            : isWidget(ctx, before) ? compareField(ctx, all, before, annot)
                                    : compare(ctx, all, before, annot, KIND_ANNOT);
        place += known;
    }
    return place == count ? found : int(PDF_PAGES_CHANGED);
}

// Programs write down what holds anyway.
bool sameSheet(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const auto box = [ctx](pdf_obj *page, pdf_obj *key) {
        pdf_obj *own = pdf_dict_get_inheritable(ctx, page, key);
        return own ? own : pdf_dict_get_inheritable(ctx, page, PDF_NAME(MediaBox));
    };
    const auto turn = [ctx](pdf_obj *page) {
        return pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Rotate)));
    };
    for (pdf_obj *key : { PDF_NAME(MediaBox), PDF_NAME(CropBox) })
        if (compare(ctx, all, box(old, key), box(now, key), KIND_INK))
            return false;
    return turn(old) == turn(now);
}

int comparePage(fz_context *ctx, comparison *all, int number)
{
    all->page = number;
    pdf_obj *now = pdf_lookup_page_obj(ctx, all->now, number),
            *old = pdf_lookup_page_obj(ctx, all->old, number);
    if (!old || !now) // other programs may find it
        return PDF_PAGES_CHANGED;
    int found = compare(ctx, all, old, now, KIND_PAGE)
        | compare(ctx, all, pdf_dict_get_inheritable(ctx, old, PDF_NAME(Resources)),
            pdf_dict_get_inheritable(ctx, now, PDF_NAME(Resources)), KIND_RESOURCES);
    if (found & PDF_PAGES_CHANGED || (old != now && !sameSheet(ctx, all, old, now)))
        return PDF_PAGES_CHANGED;
    return found
        | compareAnnots(
            ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Annots)), pdf_dict_get(ctx, now, PDF_NAME(Annots)));
}

// ---- the document ----

// Whoever fills in the other form changes its data, which nobody here reads.
int compareOtherForms(fz_context *ctx, comparison *all)
{
    pdf_obj *const old = pdf_dict_gets(ctx, formOf(ctx, all->old), "XFA"),
                   *const now = pdf_dict_gets(ctx, formOf(ctx, all->now), "XFA");
    return !compare(ctx, all, old, now, KIND_INK)                  ? 0
        : !old || all->rights.closes || !all->rights.locks.empty() ? PDF_PAGES_CHANGED
                                                                   : PDF_FILLED_IN | PDF_CHANGED_OTHERWISE;
}

// A click on new bookmarks must not bring to light what the signer has not seen (12.6.4.11, 12.6.4.13).
int compareOutlines(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    pdf_obj *const outlines = pdf_dict_get(ctx, now, PDF_NAME(Outlines));
    const bool shows = kw_with_new<kw_pdf_part_walk>(ctx, [=](kw_pdf_part_walk *walk) {
        walk->open.push_back({ outlines, KIND_OUTLINE });
        return kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &part) {
            const std::string_view does = pdf_dict_get_name(ctx, part.object, PDF_NAME(S));
            return does == "Hide" || does == "SetOCGState";
        });
    });
    return shows && compare(ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Outlines)), outlines, KIND_DATA)
        ? PDF_CHANGED_OTHERWISE
        : 0;
}

// Else anybody could refer to what another field has signed, and paint his own picture.
int compareSignature(fz_context *ctx, comparison *all, int id)
{
    all->held.push_back(nullptr);
    pdf_obj *now = all->held.back() = pdf_new_indirect(ctx, all->now, id, 0),
            *old = inOldState(ctx, all, now),
            *value = pdf_dict_get(ctx, now, PDF_NAME(V)); // it may stand in the field
    return value ? compare(ctx, all, pdf_dict_get(ctx, old, PDF_NAME(V)), value, KIND_SIGNATURE)
                 : compare(ctx, all, old, now, KIND_SIGNATURE);
}

int comparePages(fz_context *ctx, comparison *all)
{
    const int count = pdf_count_pages(ctx, all->now);
    int found = count == pdf_count_pages(ctx, all->old) ? 0 : PDF_PAGES_CHANGED;
    for (int i = 0; i < count && !found; ++i)
        if (const int number = pdf_to_num(ctx, pdf_lookup_page_obj(ctx, all->now, i)))
            all->pages.insert(number);
    for (int i = 0; i < count && !(found & PDF_PAGES_CHANGED); ++i) {
        const int here = comparePage(ctx, all, i);
        found |= here;
        all->changed_page = here & PDF_PAGES_CHANGED ? i + 1 : 0;
        if (here & PDF_COMMENTED)
            all->commented_pages.push_back(i + 1);
    }
    return found;
}

// The same bytes say something else under another key, and under another method for texts or streams.
bool sameProtection(fz_context *ctx, comparison *all)
{
    const auto entries = [ctx](pdf_document *pdf) {
        return pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Encrypt));
    };
    pdf_crypt *old = kw_pdf_crypt(all->old), *now = kw_pdf_crypt(all->now);
    return old && now ? !memcmp(pdf_crypt_key(ctx, old), pdf_crypt_key(ctx, now), 32)
            && !compare(ctx, all, entries(all->old), entries(all->now), KIND_INK)
                      : old == now;
}

int compareDocuments(fz_context *ctx, comparison *all, int id)
{
    pdf_obj *old = pdf_dict_get(ctx, pdf_trailer(ctx, all->old), PDF_NAME(Root)),
            *now = pdf_dict_get(ctx, pdf_trailer(ctx, all->now), PDF_NAME(Root));
    int found = sameProtection(ctx, all) ? 0 : PDF_PAGES_CHANGED;
    if (drawsValues(ctx, all->old) != drawsValues(ctx, all->now)) // programs ask for that who fill in fields
        found |= PDF_FILLED_IN;
    const auto go = [&](auto step) { found |= found & PDF_PAGES_CHANGED ? 0 : step(); };
    go([&] { return comparePages(ctx, all); }); // first: all else only names them
    go([&] { return compareSignature(ctx, all, id); });
    go([&] { return compare(ctx, all, old, now, KIND_CATALOG); });
    go([&] { return asksForNewNames(ctx, all, all->drawings) ? int(PDF_PAGES_CHANGED) : 0; });
    go([&] { return compareForms(ctx, all); });
    go([&] { return compareOtherForms(ctx, all); });
    go([&] { return compareOutlines(ctx, all, old, now); });
    found |= found & PDF_ATTACHED && all->rights.certifies ? PDF_PAGES_CHANGED : 0;
    return all->old->repair_attempted == all->now->repair_attempted ? found : found | PDF_CHANGED_OTHERWISE;
}

// False when the signed bytes are no document: then nothing of this one was signed.
bool openOld(fz_context *ctx, comparison *all, const char *password)
{
    fz_try(ctx) all->old = kw_pdf_open_beginning(ctx, all->now->file, all->end, password);
    fz_catch(ctx)
    {
        if (const int code = fz_caught(ctx); code != FZ_ERROR_GENERIC && code != FZ_ERROR_SYNTAX)
            fz_rethrow(ctx);
        return false;
    }
    return !all->old->repair_attempted || all->now->repair_attempted;
}

} // namespace

int kw_pdf_changed_since(fz_context *ctx, pdf_document *pdf, const char *password, int id, int64_t end,
    const kw_pdf_value_judge &judge, std::vector<int> *pages)
{
    const bool edited = pdf_has_unsaved_changes(ctx, pdf);
    if (end >= pdf->file_size && !edited)
        return 0;
    comparison *const made = new comparison{};
    const auto drop = [](fz_context *context, comparison *all) {
        for (pdf_obj *each : all->held)
            pdf_drop_obj(context, each);
        pdf_drop_document(context, all->old);
        delete all;
    };
    return kw_with(ctx, made, drop, [&](comparison *all) {
        all->now = pdf;
        all->judge = &judge;
        all->end = end;
        all->same_file = !edited;
        if (!openOld(ctx, all, password))
            return int(PDF_PAGES_CHANGED);
        readRights(ctx, all->old, id, &all->rights);
        const int found = compareDocuments(ctx, all, id);
        if (!(found & PDF_PAGES_CHANGED))
            *pages = all->commented_pages;
        else if (all->changed_page)
            pages->assign(1, all->changed_page);
        return found | (all->rights.certifies ? PDF_CERTIFIED : 0);
    });
}

const char *kw_pdf_why_not_sign(fz_context *ctx, pdf_document *pdf)
{
    const bool closed = ask(ctx, pdf, 0, [](const sign_rights &rights) { return rights.closes; });
    return closed ? ofd_signing_refusal(DOCUMENT_CLOSED) : nullptr;
}

bool kw_pdf_opens_form(fz_context *ctx, pdf_document *pdf, int id)
{
    return ask(ctx, pdf, id, [](const sign_rights &rights) { return rights.certifies && !rights.closes; });
}
