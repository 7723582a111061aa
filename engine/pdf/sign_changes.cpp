// What was changed in a PDF document after a signature. Revisions of a file are compared by what they show,
// never by where it stands in the file: programs write objects anew without changing them.
#include "engine/fitz/errors.h"
#include "engine/pdf/sign_looks.h"
#include "engine/pdf/sign_verify.h"

#include <map>
#include <set>
#include <tuple>

namespace {

// ---- the beginning of a file as a file of its own ----

struct beginning {
    fz_stream *file;
    int64_t end, position;
    unsigned char bytes[1 << 14];
};

int nextBytes(fz_context *ctx, fz_stream *stream, size_t)
{
    auto *state = static_cast<beginning *>(stream->state);
    const int64_t left = state->end - state->position;
    if (left <= 0)
        return EOF;
    // The whole document reads from the same file.
    fz_seek(ctx, state->file, state->position, SEEK_SET);
    const size_t wanted = left < int64_t(sizeof state->bytes) ? size_t(left) : sizeof state->bytes;
    const size_t count = fz_read(ctx, state->file, state->bytes, wanted);
    if (!count)
        return EOF;
    stream->rp = state->bytes;
    stream->wp = state->bytes + count;
    state->position += int64_t(count);
    stream->pos = state->position;
    return *stream->rp++;
}

void seekTo(fz_context *, fz_stream *stream, int64_t offset, int whence)
{
    auto *state = static_cast<beginning *>(stream->state);
    if (whence == SEEK_END)
        offset += state->end;
    state->position = offset < 0 ? 0 : offset > state->end ? state->end : offset;
    stream->pos = state->position;
    stream->rp = stream->wp = state->bytes;
}

void dropBeginning(fz_context *ctx, void *opaque)
{
    auto *state = static_cast<beginning *>(opaque);
    fz_drop_stream(ctx, state->file);
    fz_free(ctx, state);
}

pdf_document *openBeginning(fz_context *ctx, fz_stream *file, int64_t end)
{
    auto *state = static_cast<beginning *>(fz_calloc(ctx, 1, sizeof(beginning)));
    state->file = fz_keep_stream(ctx, file);
    state->end = end;
    fz_stream *stream = fz_new_stream(ctx, state, nextBytes, dropBeginning); // frees the state if it fails
    stream->seek = seekTo;
    pdf_document *pdf = nullptr;
    fz_var(pdf);
    fz_try(ctx) pdf = pdf_open_document_with_stream(ctx, stream);
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
    return pdf;
}

// ---- comparing ----

struct object_pair {
    pdf_obj *old, *now;
    bool drawn; // belongs to a drawing: there every key can be the name of something that is painted
};

using page_places = std::map<int, int>; // by object number

struct comparison {
    pdf_document *old, *now;
    const char *password;
    const kw_pdf_value_judge *judge;
    int64_t end;                               // of the old state
    bool same_file;                            // the document is as its file is
    page_places old_pages, pages;              // only these are pages, whatever else calls itself one
    std::map<int, comparison *> later;         // with the states of later signatures; null: not good
    std::set<std::tuple<int, int, bool>> seen; // numbers of objects that were compared, or are being
    std::vector<object_pair> open;             // still to be compared
    bool closed = false;                       // its author lets nobody add anything, not even a signature
    bool takes_comments = false;
    std::vector<int> comments = {}; // object numbers, on the page that is compared
    bool commented = false;
    std::set<int> searched = {}; // object numbers, by hasLayers
};

// Outside of drawings these lead back to pages, fields and the whole document, which are compared for
// themselves.
bool leadsBack(fz_context *ctx, pdf_obj *dict, pdf_obj *key)
{
    return pdf_name_eq(ctx, key, PDF_NAME(Parent)) || pdf_name_eq(ctx, key, PDF_NAME(P))
        || pdf_name_eq(ctx, key, PDF_NAME(StructParent)) || pdf_name_eq(ctx, key, PDF_NAME(StructParents))
        || (pdf_name_eq(ctx, key, PDF_NAME(Data)) && pdf_dict_get(ctx, dict, PDF_NAME(TransformMethod)));
}

int countKeys(fz_context *ctx, pdf_obj *dict, bool drawn)
{
    int count = 0;
    for (int i = 0; i < pdf_dict_len(ctx, dict); ++i)
        count += drawn || !leadsBack(ctx, dict, pdf_dict_get_key(ctx, dict, i));
    return count;
}

bool beginsDrawing(fz_context *ctx, pdf_obj *key)
{
    return pdf_name_eq(ctx, key, PDF_NAME(AP)) || pdf_name_eq(ctx, key, PDF_NAME(OC));
}

bool sameBytes(fz_context *ctx, comparison *all, int old, int now)
{
    const pdf_xref_entry *before = pdf_get_xref_entry(ctx, all->old, old),
                         *after = pdf_get_xref_entry(ctx, all->now, now);
    if (all->same_file && before && after && before->type == 'n' && after->type == 'n'
        && before->ofs == after->ofs)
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

// One step: what lies inside is put on the list.
bool sameObject(fz_context *ctx, comparison *all, const object_pair &pair)
{
    pdf_obj *old = pair.old, *now = pair.now;
    const int oldNumber = pdf_to_num(ctx, old), number = pdf_to_num(ctx, now);
    if (isOtherLayer(ctx, old, now))
        return false;
    if (oldNumber && number && !all->seen.insert({ oldNumber, number, pair.drawn }).second)
        return true;
    const auto page = all->old_pages.find(oldNumber), other = all->pages.find(number);
    if (page != all->old_pages.end() && other != all->pages.end())
        return page->second == other->second;
    if (pdf_is_dict(ctx, old) && pdf_is_dict(ctx, now)) {
        if (countKeys(ctx, old, pair.drawn) != countKeys(ctx, now, pair.drawn)
            || pdf_is_stream(ctx, old) != pdf_is_stream(ctx, now)
            || (pdf_is_stream(ctx, old) && !sameBytes(ctx, all, oldNumber, number)))
            return false;
        for (int i = 0; i < pdf_dict_len(ctx, old); ++i) {
            pdf_obj *key = pdf_dict_get_key(ctx, old, i), *value = pdf_dict_get(ctx, now, key);
            if (!pair.drawn && leadsBack(ctx, old, key))
                continue;
            if (!value)
                return false;
            all->open.push_back(
                { pdf_dict_get_val(ctx, old, i), value, pair.drawn || beginsDrawing(ctx, key) });
        }
        return true;
    }
    if (pdf_is_array(ctx, old) && pdf_is_array(ctx, now)) {
        const int length = pdf_array_len(ctx, old);
        for (int i = 0; i < length; ++i)
            all->open.push_back({ pdf_array_get(ctx, old, i), pdf_array_get(ctx, now, i), pair.drawn });
        return length == pdf_array_len(ctx, now);
    }
    return pdf_objcmp_resolve(ctx, old, now) == 0;
}

bool same(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now, bool drawn)
{
    all->open.assign(1, { old, now, drawn });
    while (!all->open.empty()) {
        const object_pair next = all->open.back();
        all->open.pop_back();
        if (!sameObject(ctx, all, next))
            return false;
    }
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
        equal = pdf_is_dict(ctx, old) && same(ctx, all, old, now, false);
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
    all->old = openBeginning(ctx, all->now->file, all->end);
    if (pdf_needs_password(ctx, all->old))
        pdf_authenticate_password(ctx, all->old, all->password);
    if (all->old->repair_attempted)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the signed state of the file is no document");
}

bool isSignatureField(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Widget))
        && pdf_name_eq(ctx, pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT)), PDF_NAME(Sig));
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
    own = new comparison{ nullptr, all->now, all->password, all->judge, end, all->same_file, all->pages,
        all->pages, {}, {}, {} };
    openOld(ctx, own);
    if (!sameNumbered(ctx, own, id)) {
        drop(ctx, own);
        own = nullptr;
    }
    return own;
}

// A later signature may paint on the page, for its signer answers for what it shows: it must be good, and
// look as it did when it was made. One that shows nothing may be whatever it is.
bool isLaterSignature(fz_context *ctx, comparison *all, pdf_obj *annot)
{
    if (fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect))))
        return true;
    comparison *own = findLater(ctx, all, kw_pdf_signature_field_id(ctx, annot));
    const int number = pdf_to_num(ctx, annot);
    return own && number && sameNumbered(ctx, own, number);
}

// The signature of an author can say what others may do with the document: 1 stands for nothing, 2 for
// filling in and signing, 3 also for comments.
const int saysNothing = 3;

int permissionOf(fz_context *ctx, pdf_document *pdf, int id)
{
    pdf_obj *object = pdf_new_indirect(ctx, pdf, id, 0);
    int permission = saysNothing;
    fz_var(permission);
    fz_try(ctx)
    {
        pdf_obj *value = pdf_dict_get(ctx, object, PDF_NAME(V));
        pdf_obj *references = pdf_dict_get(
            ctx, pdf_is_dict(ctx, value) ? value : object, PDF_NAME(Reference));
        for (int i = 0; i < pdf_array_len(ctx, references); ++i) {
            pdf_obj *reference = pdf_array_get(ctx, references, i),
                    *stated = pdf_dict_getp(ctx, reference, "TransformParams/P");
            if (pdf_name_eq(ctx, pdf_dict_get(ctx, reference, PDF_NAME(TransformMethod)), PDF_NAME(DocMDP)))
                permission = std::min(permission, stated ? pdf_to_int(ctx, stated) : 2);
        }
    }
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx) fz_rethrow(ctx);
    return permission;
}

// Layers can show one thing on the screen and another on paper.
bool hasLayers(fz_context *ctx, comparison *all, pdf_obj *drawing)
{
    all->searched.clear();
    all->open.assign(1, { nullptr, drawing, true });
    while (!all->open.empty()) {
        pdf_obj *object = all->open.back().now;
        all->open.pop_back();
        const int number = pdf_to_num(ctx, object);
        if (number && !all->searched.insert(number).second)
            continue;
        pdf_obj *type = pdf_dict_get(ctx, object, PDF_NAME(Type));
        if (pdf_name_eq(ctx, type, PDF_NAME(OCG)) || pdf_name_eq(ctx, type, PDF_NAME(OCMD)))
            return true;
        for (int i = 0; i < pdf_dict_len(ctx, object); ++i)
            all->open.push_back({ nullptr, pdf_dict_get_val(ctx, object, i), true });
        for (int i = 0; i < pdf_array_len(ctx, object); ++i)
            all->open.push_back({ nullptr, pdf_array_get(ctx, object, i), true });
    }
    return false;
}

// One that everybody sees: not on paper alone, nor with a layer.
bool isComment(fz_context *ctx, comparison *all, pdf_obj *annot)
{
    const int unseen = PDF_ANNOT_IS_NO_VIEW | PDF_ANNOT_IS_TOGGLE_NO_VIEW | PDF_ANNOT_IS_HIDDEN;
    if (!pdf_to_num(ctx, annot) || pdf_dict_get(ctx, annot, PDF_NAME(FT))
        || pdf_dict_get(ctx, annot, PDF_NAME(OC)) || (pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & unseen)
        || hasLayers(ctx, all, pdf_dict_get(ctx, annot, PDF_NAME(AP))))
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
        return true;
    default:
        return false;
    }
}

bool mayCome(fz_context *ctx, comparison *all, pdf_obj *annot)
{
    if (all->closed && !fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect))))
        return false;
    if (all->takes_comments && isComment(ctx, all, annot)) {
        all->comments.push_back(pdf_to_num(ctx, annot));
        return true;
    }
    if (isSigned(ctx, annot))
        return isLaterSignature(ctx, all, annot);
    return isSignatureField(ctx, annot) && !pdf_dict_get(ctx, annot, PDF_NAME(AP));
}

// Fonts and the like, by kind and name. Later signers may add some.
bool keepsResources(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    for (int i = 0; i < pdf_dict_len(ctx, old); ++i) {
        pdf_obj *kind = pdf_dict_get_val(ctx, old, i),
                *other = pdf_dict_get(ctx, now, pdf_dict_get_key(ctx, old, i));
        for (int k = 0; k < pdf_dict_len(ctx, kind); ++k)
            if (!same(ctx, all, pdf_dict_get_val(ctx, kind, k),
                    pdf_dict_get(ctx, other, pdf_dict_get_key(ctx, kind, k)), true))
                return false;
    }
    return true;
}

// The form says whether fields show their values, whatever they looked like, and how text looks where a field
// does not say so itself.
bool sameForm(fz_context *ctx, comparison *all, pdf_obj *field)
{
    pdf_obj *old = pdf_dict_getp(ctx, pdf_trailer(ctx, all->old), "Root/AcroForm"),
            *now = pdf_dict_getp(ctx, pdf_trailer(ctx, all->now), "Root/AcroForm");
    const bool drawn = pdf_to_bool(ctx, pdf_dict_gets(ctx, now, "NeedAppearances"));
    if (pdf_to_bool(ctx, pdf_dict_gets(ctx, old, "NeedAppearances")) != drawn)
        return false;
    if (pdf_to_int(ctx, pdf_dict_get(ctx, old, PDF_NAME(Q)))
            != pdf_to_int(ctx, pdf_dict_get(ctx, now, PDF_NAME(Q)))
        || (!pdf_dict_get_inheritable(ctx, field, PDF_NAME(DA))
            && !same(
                ctx, all, pdf_dict_get(ctx, old, PDF_NAME(DA)), pdf_dict_get(ctx, now, PDF_NAME(DA)), false)))
        return false;
    return (!drawn && pdf_dict_getp(ctx, field, "AP/N"))
        || keepsResources(
            ctx, all, pdf_dict_get(ctx, old, PDF_NAME(DR)), pdf_dict_get(ctx, now, PDF_NAME(DR)));
}

bool sameAnnot(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    if (isSignatureField(ctx, old) && !isSigned(ctx, old) && isSigned(ctx, now))
        return !all->closed && isLaterSignature(ctx, all, now);
    if (!same(ctx, all, old, now, false))
        return false;
    // Some programs draw fields anew, from what these inherit.
    for (pdf_obj *key : { PDF_NAME(FT), PDF_NAME(V), PDF_NAME(DA), PDF_NAME(Q), PDF_NAME(Ff), PDF_NAME(Opt),
             PDF_NAME(MaxLen), PDF_NAME(AA) })
        if (!same(ctx, all, pdf_dict_get_inheritable(ctx, old, key), pdf_dict_get_inheritable(ctx, now, key),
                false))
            return false;
    return !pdf_dict_get_inheritable(ctx, old, PDF_NAME(FT)) || isSignatureField(ctx, old)
        || sameForm(ctx, all, old);
}

// Signatures may come, and an empty field may be signed. Nothing else may come, go, look different or change
// its place: each one covers those before it.
bool sameAnnots(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const int count = pdf_array_len(ctx, old);
    int place = 0;
    all->comments.clear();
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

bool samePage(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    if (!old || !now) // other programs may find it
        return false;
    for (pdf_obj *key : { PDF_NAME(Contents), PDF_NAME(Resources), PDF_NAME(MediaBox), PDF_NAME(CropBox),
             PDF_NAME(Rotate), PDF_NAME(UserUnit), PDF_NAME(Group) })
        if (!same(ctx, all, pdf_dict_get_inheritable(ctx, old, key), pdf_dict_get_inheritable(ctx, now, key),
                true))
            return false;
    return sameAnnots(
        ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Annots)), pdf_dict_get(ctx, now, PDF_NAME(Annots)));
}

void listPages(fz_context *ctx, pdf_document *pdf, int count, page_places *places)
{
    for (int i = 0; i < count; ++i)
        places->emplace(pdf_to_num(ctx, pdf_lookup_page_obj(ctx, pdf, i)), i);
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
    // Layers decide what is seen, output intents in which colours, and some programs show another form or an
    // attachment in place of the pages. An attachment may be the original.
    for (const char *path : { "OCProperties", "OutputIntents", "AcroForm/XFA", "Collection",
             "Names/EmbeddedFiles", "Names/KWHiddenFiles", "AF" })
        if (!same(ctx, all, pdf_dict_getp(ctx, old, path), pdf_dict_getp(ctx, now, path), true))
            return false;
    if (!same(ctx, all, pdf_dict_get(ctx, pdf_trailer(ctx, all->old), PDF_NAME(Encrypt)),
            pdf_dict_get(ctx, pdf_trailer(ctx, all->now), PDF_NAME(Encrypt)), true))
        return false;
    for (int i = 0; i < count; ++i) {
        if (!samePage(ctx, all, pdf_lookup_page_obj(ctx, all->old, i), pdf_lookup_page_obj(ctx, all->now, i))
            || (!all->comments.empty() && kw_pdf_is_covered_by(ctx, all->now, i, all->comments)))
            return false;
        all->commented = all->commented || !all->comments.empty();
    }
    return true;
}

} // namespace

kw_pdf_change kw_pdf_changed_since(fz_context *ctx, pdf_document *pdf, const char *password, int id,
    int64_t end, const kw_pdf_value_judge &judge)
{
    const bool edited = pdf_has_unsaved_changes(ctx, pdf);
    if (end >= pdf->file_size && !edited)
        return PDF_UNCHANGED;
    comparison *all = new comparison{ nullptr, pdf, password, &judge, end, !edited, {}, {}, {}, {}, {} };
    kw_pdf_change change = PDF_CHANGED;
    fz_var(change);
    fz_try(ctx)
    {
        openOld(ctx, all);
        const int permission = permissionOf(ctx, all->old, id);
        all->closed = permission == 1;
        all->takes_comments = permission == saysNothing;
        change = !sameDocument(ctx, all, id) ? PDF_CHANGED : all->commented ? PDF_COMMENTED : PDF_UNCHANGED;
    }
    fz_always(ctx) drop(ctx, all);
    fz_catch(ctx) fz_rethrow(ctx);
    return change;
}
