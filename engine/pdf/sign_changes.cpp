// What was changed in a PDF document after a signature. Revisions of a file are compared by what they show,
// never by where it stands in the file: programs write objects anew without changing them.
#include "engine/fitz/errors.h"
#include "engine/pdf/sign_verify.h"

#include <set>
#include <utility>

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

using object_pair = std::pair<pdf_obj *, pdf_obj *>;

struct comparison {
    pdf_document *old, *now;
    bool same_file;                     // the document is as its file is
    std::set<std::pair<int, int>> seen; // numbers of objects that were compared, or are being
    std::vector<object_pair> open;      // still to be compared
};

// These lead back to pages, which are compared for themselves.
bool leadsBack(fz_context *ctx, pdf_obj *key)
{
    return pdf_name_eq(ctx, key, PDF_NAME(Parent)) || pdf_name_eq(ctx, key, PDF_NAME(P))
        || pdf_name_eq(ctx, key, PDF_NAME(StructParent)) || pdf_name_eq(ctx, key, PDF_NAME(StructParents));
}

int countKeys(fz_context *ctx, pdf_obj *dict)
{
    int count = 0;
    for (int i = 0; i < pdf_dict_len(ctx, dict); ++i)
        count += !leadsBack(ctx, pdf_dict_get_key(ctx, dict, i));
    return count;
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

// One step: what lies inside is put on the list.
bool sameObject(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    const int oldNumber = pdf_to_num(ctx, old), number = pdf_to_num(ctx, now);
    if (oldNumber && number && !all->seen.insert({ oldNumber, number }).second)
        return true;
    if (pdf_is_dict(ctx, old) && pdf_is_dict(ctx, now)) {
        if (pdf_name_eq(ctx, pdf_dict_get(ctx, old, PDF_NAME(Type)), PDF_NAME(Page)))
            return pdf_name_eq(ctx, pdf_dict_get(ctx, now, PDF_NAME(Type)), PDF_NAME(Page));
        if (countKeys(ctx, old) != countKeys(ctx, now) || pdf_is_stream(ctx, old) != pdf_is_stream(ctx, now)
            || (pdf_is_stream(ctx, old) && !sameBytes(ctx, all, oldNumber, number)))
            return false;
        for (int i = 0; i < pdf_dict_len(ctx, old); ++i) {
            pdf_obj *key = pdf_dict_get_key(ctx, old, i), *other = pdf_dict_get(ctx, now, key);
            if (!leadsBack(ctx, key) && !other)
                return false;
            if (!leadsBack(ctx, key))
                all->open.emplace_back(pdf_dict_get_val(ctx, old, i), other);
        }
        return true;
    }
    if (pdf_is_array(ctx, old) && pdf_is_array(ctx, now)) {
        const int length = pdf_array_len(ctx, old);
        for (int i = 0; i < length; ++i)
            all->open.emplace_back(pdf_array_get(ctx, old, i), pdf_array_get(ctx, now, i));
        return length == pdf_array_len(ctx, now);
    }
    return pdf_objcmp_resolve(ctx, old, now) == 0;
}

bool same(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    all->open.assign(1, { old, now });
    while (!all->open.empty()) {
        const object_pair next = all->open.back();
        all->open.pop_back();
        if (!sameObject(ctx, all, next.first, next.second))
            return false;
    }
    return true;
}

bool isSignatureField(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT)), PDF_NAME(Sig));
}
bool isSigned(fz_context *ctx, pdf_obj *annot)
{
    return isSignatureField(ctx, annot) && pdf_dict_get_inheritable(ctx, annot, PDF_NAME(V));
}

pdf_obj *findAnnot(fz_context *ctx, pdf_obj *annots, pdf_obj *wanted, int place)
{
    const int number = pdf_to_num(ctx, wanted);
    if (!number)
        return pdf_array_get(ctx, annots, place);
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
        if (pdf_to_num(ctx, pdf_array_get(ctx, annots, i)) == number)
            return pdf_array_get(ctx, annots, i);
    return nullptr;
}

// Signatures may come, and an empty field may be signed. Nothing else may come, go or look different.
bool sameAnnots(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    for (int i = 0; i < pdf_array_len(ctx, old); ++i) {
        pdf_obj *before = pdf_array_get(ctx, old, i), *after = findAnnot(ctx, now, before, i);
        const bool justSigned = isSignatureField(ctx, before) && !isSigned(ctx, before)
            && isSigned(ctx, after);
        if (!after || (!justSigned && !same(ctx, all, before, after)))
            return false;
    }
    for (int i = 0; i < pdf_array_len(ctx, now); ++i) {
        pdf_obj *annot = pdf_array_get(ctx, now, i);
        const bool unsignedPicture = !isSigned(ctx, annot) && pdf_dict_get(ctx, annot, PDF_NAME(AP));
        if (!findAnnot(ctx, old, annot, i) && (!isSignatureField(ctx, annot) || unsignedPicture))
            return false;
    }
    return true;
}

bool samePage(fz_context *ctx, comparison *all, pdf_obj *old, pdf_obj *now)
{
    for (pdf_obj *key : { PDF_NAME(Contents), PDF_NAME(Resources), PDF_NAME(MediaBox), PDF_NAME(CropBox),
             PDF_NAME(Rotate), PDF_NAME(UserUnit) })
        if (!same(ctx, all, pdf_dict_get_inheritable(ctx, old, key), pdf_dict_get_inheritable(ctx, now, key)))
            return false;
    return sameAnnots(
        ctx, all, pdf_dict_get(ctx, old, PDF_NAME(Annots)), pdf_dict_get(ctx, now, PDF_NAME(Annots)));
}

bool sameDocument(fz_context *ctx, comparison *all)
{
    const int count = pdf_count_pages(ctx, all->old);
    if (count != pdf_count_pages(ctx, all->now))
        return false;
    pdf_obj *old = pdf_dict_get(ctx, pdf_trailer(ctx, all->old), PDF_NAME(Root)),
            *now = pdf_dict_get(ctx, pdf_trailer(ctx, all->now), PDF_NAME(Root));
    // Layers decide what is seen.
    if (!same(ctx, all, pdf_dict_get(ctx, old, PDF_NAME(OCProperties)),
            pdf_dict_get(ctx, now, PDF_NAME(OCProperties))))
        return false;
    for (int i = 0; i < count; ++i)
        if (!samePage(ctx, all, pdf_lookup_page_obj(ctx, all->old, i), pdf_lookup_page_obj(ctx, all->now, i)))
            return false;
    return true;
}

// With the page trees at hand: else every page is looked for from the first one on.
bool sameQuickly(fz_context *ctx, comparison *all)
{
    bool same = false;
    fz_var(same);
    pdf_load_page_tree(ctx, all->old);
    pdf_load_page_tree(ctx, all->now);
    fz_try(ctx) same = sameDocument(ctx, all);
    fz_always(ctx) pdf_drop_page_tree(ctx, all->now);
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

} // namespace

bool pdf_changed_since(fz_context *ctx, pdf_document *pdf, const char *password, int64_t end)
{
    const bool edited = pdf_has_unsaved_changes(ctx, pdf);
    if (end >= pdf->file_size && !edited)
        return false;
    comparison *all = new comparison{ nullptr, pdf, !edited, {}, {} };
    bool changed = true;
    fz_var(changed);
    fz_try(ctx)
    {
        all->old = openBeginning(ctx, pdf->file, end);
        if (pdf_needs_password(ctx, all->old))
            pdf_authenticate_password(ctx, all->old, password);
        if (all->old->repair_attempted)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the signed state of the file is no document");
        changed = !sameQuickly(ctx, all);
    }
    fz_always(ctx)
    {
        pdf_drop_document(ctx, all->old);
        delete all;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return changed;
}
