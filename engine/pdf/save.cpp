#include "engine/pdf/save.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/packed_image.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/shelf.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/pdf/asked_resources.h"
#include "engine/pdf/cut_fonts.h"
#include "engine/pdf/damage.h"
#include "engine/pdf/lost_pages.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/packed_file.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/replaced.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

namespace {

void copyBytes(fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t offset, int64_t length)
{
    const int file = kw_steady_descriptor(pdf->file);
    if (file >= 0)
        return kw_write_from_file(ctx, out, file, offset, size_t(length));
    unsigned char block[1 << 14];
    fz_seek(ctx, pdf->file, offset, SEEK_SET);
    while (length > 0) {
        const size_t got = fz_read(ctx, pdf->file, block, size_t(std::min<int64_t>(length, sizeof block)));
        if (!got)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the document's file ends early");
        fz_write_data(ctx, out, block, got);
        length -= int64_t(got);
    }
}

void copyOriginal(fz_context *ctx, pdf_document *pdf, fz_output *out)
{
    fz_seek(ctx, pdf->file, 0, SEEK_END);
    copyBytes(ctx, pdf, out, 0, fz_tell(ctx, pdf->file));
}

struct SignedParts {
    int count;    // of signatures
    int64_t last; // where the last of them ends
    bool forget;  // what they cover
};

void findSigned(fz_context *ctx, pdf_obj *field, void *found, pdf_obj **type)
{
    pdf_obj *value = pdf_dict_get(ctx, field, PDF_NAME(V)),
            *range = pdf_dict_get(ctx, value, PDF_NAME(ByteRange));
    if (!pdf_name_eq(ctx, type[0], PDF_NAME(Sig)) || !value)
        return;
    const auto parts = static_cast<SignedParts *>(found);
    ++parts->count;
    parts->last = std::max(parts->last,
        pdf_to_int64(ctx, pdf_array_get(ctx, range, 2)) + pdf_to_int64(ctx, pdf_array_get(ctx, range, 3)));
    if (parts->forget)
        pdf_dict_del(ctx, value, PDF_NAME(ByteRange));
}

SignedParts findSigned(fz_context *ctx, pdf_document *pdf, bool forget = false)
{
    SignedParts found = { 0, 0, forget };
    pdf_obj *names[2] = { PDF_NAME(FT), nullptr }, *type[2] = { nullptr, nullptr };
    pdf_obj *fields = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields");
    pdf_walk_tree(ctx, fields, PDF_NAME(Kids), findSigned, nullptr, &found, names, type);
    return found;
}

// Where the last signature ends, also when the form no longer lists it; 0 without one.
int64_t lastSignedEnd(fz_context *ctx, pdf_document *pdf, bool forget = false)
{
    SignedParts found = findSigned(ctx, pdf, forget);
    const bool more = forget || (found.last > 0 && found.last < pdf->file_size);
    const int count = more ? pdf_count_pages(ctx, pdf) : 0;
    for (int page = 0; page < count; ++page) {
        pdf_obj *annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, page), PDF_NAME(Annots));
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
            pdf_obj *annot = pdf_array_get(ctx, annots, i),
                    *type = pdf_dict_get_inheritable(ctx, annot, PDF_NAME(FT));
            findSigned(ctx, annot, &found, &type);
        }
    }
    return found.last;
}

// Behind the last signature nothing needs its old bytes: what was taken away there must not come to light
// when somebody cuts the file at an earlier end.
void append(fz_context *ctx, pdf_document *pdf, fz_output *out)
{
    const int64_t end = lastSignedEnd(ctx, pdf);
    kw_with_new<std::vector<int>>(ctx, [=](std::vector<int> *same) {
        int first = kw_pdf_stored_length(pdf);
        const int64_t table = end > 0 && end <= pdf->file_size
            ? kw_pdf_change_since(ctx, pdf, end, &first, same)
            : 0;
        if (table)
            copyBytes(ctx, pdf, out, 0, end);
        else
            copyOriginal(ctx, pdf, out);
        kw_pdf_append_used(ctx, pdf, out, table ? table : pdf->startxref, first, same);
    });
}

// What is granted, once more under the document's key: readers compare it with what stands there in plain.
// MuPDF never reads it.
void sealPermissions(fz_context *ctx, pdf_crypt *crypt, unsigned char sealed[16])
{
    const unsigned granted = unsigned(pdf_crypt_permissions(ctx, crypt));
    unsigned char plain[16], start[16] = {};
    fz_memrnd(ctx, plain, sizeof plain);
    for (int i = 0; i < 4; ++i) {
        plain[i] = static_cast<unsigned char>(granted >> (8 * i));
        plain[4 + i] = 0xff;
    }
    memcpy(plain + 8, pdf_crypt_encrypt_metadata(ctx, crypt) ? "Tadb" : "Fadb", 4);
    fz_aes aes;
    if (fz_aes_setkey_enc(&aes, pdf_crypt_key(ctx, crypt), 256))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the protection cannot be written");
    fz_aes_crypt_cbc(&aes, FZ_AES_ENCRYPT, sizeof plain, start, plain, sealed);
}

// MuPDF takes the strings of the protection for encrypted ones when it reads them again, as after a repair:
// nobody would open what is saved then. Puts back those that the document was opened with.
void restoreProtection(fz_context *ctx, pdf_document *pdf)
{
    pdf_crypt *crypt = kw_pdf_crypt(pdf);
    pdf_obj *trailer = pdf_trailer(ctx, pdf);
    pdf_obj *known = pdf_resolve_indirect_chain(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Encrypt)));
    if (!crypt || !pdf_is_dict(ctx, known))
        return;
    const size_t length = pdf_crypt_revision(ctx, crypt) < 5 ? 32 : 48;
    unsigned char permissions[16] = {};
    if (length == 48)
        sealPermissions(ctx, crypt, permissions);
    const struct {
        pdf_obj *key;
        const unsigned char *bytes;
        size_t length;
    } strings[] = { { PDF_NAME(O), pdf_crypt_owner_password(ctx, crypt), length },
        { PDF_NAME(U), pdf_crypt_user_password(ctx, crypt), length },
        { PDF_NAME(OE), pdf_crypt_owner_encryption(ctx, crypt), 32 },
        { PDF_NAME(UE), pdf_crypt_user_encryption(ctx, crypt), 32 },
        { PDF_NAME(Perms), permissions, sizeof permissions } };
    pdf_obj *own = pdf_copy_dict(ctx, known); // within the trailer nothing is encrypted
    fz_try(ctx)
    {
        for (const auto &string : strings)
            if (pdf_dict_get(ctx, own, string.key))
                pdf_dict_put_string(
                    ctx, own, string.key, reinterpret_cast<const char *>(string.bytes), string.length);
        pdf_dict_put(ctx, trailer, PDF_NAME(Encrypt), own);
    }
    fz_always(ctx) pdf_drop_obj(ctx, own);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A file that is read anew after it was opened may turn out to have lost its list of pages. They still show,
// from memory, but could not be found in what is written.
void checkPages(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *pages = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages");
    if (!pdf_is_array(ctx, pdf_dict_get(ctx, pages, PDF_NAME(Kids)))
        || pdf_dict_get_int(ctx, pages, PDF_NAME(Count)) != pdf_count_pages(ctx, pdf))
        ofd_throw(ctx, OFD_ERROR_DAMAGED, "文件已损坏，保存会丢失页面，请导出为新的文件");
}

// Who opens the file needs no password, and nobody has the one that would lift this.
void forbid(fz_context *ctx, int permissions, pdf_write_options *options)
{
    unsigned char secret[32];
    fz_memrnd(ctx, secret, sizeof secret);
    for (size_t i = 0; i < sizeof secret; ++i)
        fz_snprintf(options->opwd_utf8 + 2 * i, 3, "%02x", secret[i]);
    options->do_encrypt = PDF_ENCRYPT_AES_256;
    options->permissions = permissions;
}

// MuPDF writes no other entries of the trailer, but the objects that they name: the text from which an
// office program has made all pages, the deleted ones, too.
void forgetOthersInTrailer(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *const own[] = { PDF_NAME(Root), PDF_NAME(Info), PDF_NAME(ID), PDF_NAME(Encrypt), PDF_NAME(W),
        PDF_NAME(Index), PDF_NAME(DecodeParms) };
    pdf_obj *const trailer = pdf_trailer(ctx, pdf);
    for (int i = pdf_dict_len(ctx, trailer) - 1; i >= 0; --i) {
        pdf_obj *const key = pdf_dict_get_key(ctx, trailer, i),
                       *const value = pdf_dict_get_val(ctx, trailer, i);
        const bool isOwn = std::any_of(std::begin(own), std::end(own),
            [=](pdf_obj *other) { return pdf_name_eq(ctx, key, other); });
        if (!isOwn && (pdf_is_array(ctx, value) || pdf_is_dict(ctx, value)))
            pdf_dict_del(ctx, trailer, key);
    }
}

// `as_stored`: streams that no filter packs stay so, where the file is in good order.
void writeAnew(fz_context *ctx, pdf_document *pdf, fz_output *out, bool renumber, int permissions = ~0,
    bool as_stored = false)
{
    if (pdf->file) {
        checkPages(ctx, pdf);
        kw_pdf_mark_lost_pages(ctx, pdf);
    }
    restoreProtection(ctx, pdf);
    forgetOthersInTrailer(ctx, pdf);
    pdf_write_options options = pdf_default_write_options;
    options.do_garbage = renumber ? 2 : 1;
    options.do_compress = !(as_stored && pdf->file && kw_pdf_is_in_order(ctx, pdf));
    options.do_compress_images = options.do_compress_fonts = options.do_compress;
    if (permissions != ~0)
        forbid(ctx, permissions, &options);
    kw_pdf_write_anew(ctx, pdf, out, &options);
}

void writeDocument(fz_context *ctx, pdf_document *pdf, fz_output *out)
{
    if (pdf->file && !pdf_has_unsaved_changes(ctx, pdf))
        return copyOriginal(ctx, pdf, out);
    if (pdf->file && kw_pdf_says_less(ctx, pdf))
        kw_pdf_delete_for_good(ctx, pdf);
    if (kw_pdf_is_redacted(pdf)) { // perhaps pages
        kw_pdf_remove_dead_links(ctx, pdf);
        kw_pdf_keep_asked(ctx, pdf);
        if (kw_pdf_has_pages_gone(pdf))
            kw_pdf_run_unrepaired(
                ctx, pdf, [=] { kw_pdf_cut_fonts(ctx, pdf, 0, pdf_count_pages(ctx, pdf)); });
    }
    if (pdf->file && kw_pdf_can_append(ctx, pdf))
        return append(ctx, pdf, out);
    if (pdf->file && !kw_pdf_has_pages_gone(pdf) && kw_pdf_is_signed(ctx, pdf))
        ofd_throw(ctx, OFD_ERROR_DAMAGED, "文件已损坏，保存会使其签章失效");
    writeAnew(ctx, pdf, out, false, ~0, true); // the document goes on being used
}

void checkSteady(fz_context *ctx, const pdf_document *pdf)
{
    if (!kw_is_steady(pdf->file))
        ofd_throw(ctx, OFD_ERROR_FILE_CHANGED, "another program has changed the file");
}

// With what the document's file holds, or not at all.
template <class Write> void writeReadable(fz_context *ctx, const pdf_document *pdf, const Write &steps)
{
    const char *const reason = "文件的一部分现在无法读取，未能保存。请检查文件所在的磁盘或网络，然后重试";
    const int before = kw_count_failures(pdf->file);
    fz_try(ctx) steps();
    fz_catch(ctx)
    {
        if (kw_count_failures(pdf->file) == before && fz_caught(ctx) != FZ_ERROR_TRYLATER)
            fz_rethrow(ctx);
        ofd_throw(ctx, OFD_ERROR_DAMAGED, "%s", reason);
    }
    if (kw_count_failures(pdf->file) != before)
        ofd_throw(ctx, OFD_ERROR_DAMAGED, "%s", reason);
}

void write(fz_context *ctx, fz_output *out, void *user)
{
    const auto pdf = static_cast<pdf_document *>(user);
    checkSteady(ctx, pdf);
    if (!kw_pdf_is_mixed_up(pdf))
        writeReadable(ctx, pdf, [=] { writeDocument(ctx, pdf, out); });
    if (kw_pdf_is_mixed_up(pdf))
        ofd_throw(ctx, OFD_ERROR_DAMAGED, "文件已损坏，请重新打开后再修改");
    checkSteady(ctx, pdf); // else the copied bytes may be those of two files
}

void writeWhole(fz_context *ctx, fz_output *out, void *user)
{
    const auto pdf = static_cast<pdf_document *>(user);
    writeReadable(ctx, pdf, [=] { writeAnew(ctx, pdf, out, false); });
}

struct Beginning {
    pdf_document *pdf;
    int64_t end;
};

void writeBeginning(fz_context *ctx, fz_output *out, void *user)
{
    const auto from = static_cast<Beginning *>(user);
    writeReadable(ctx, from->pdf, [=] { copyBytes(ctx, from->pdf, out, 0, from->end); });
}

// The last whole state of a file that is cut off, if it is signed: what was put together from pieces of the
// next one may lack the signatures. Else null.
fz_stream *findSignedState(fz_context *ctx, pdf_document *pdf)
{
    Beginning whole = { pdf, kw_pdf_find_whole_end(ctx, pdf) };
    if (!whole.end)
        return nullptr;
    fz_stream *file = kw_written_file(ctx, writeBeginning, &whole, whole.end);
    pdf_document *state = nullptr;
    bool isSigned = false;
    fz_var(state);
    fz_var(isSigned);
    fz_try(ctx)
    {
        state = pdf_open_document_with_stream(ctx, file);
        isSigned = findSigned(ctx, state).count > 0 && !state->repair_attempted;
    }
    fz_always(ctx) pdf_drop_document(ctx, state);
    fz_catch(ctx) fz_warn(ctx, "no whole state in the file: %s", fz_caught_message(ctx));
    if (isSigned)
        return file;
    fz_drop_stream(ctx, file);
    return nullptr;
}

void writeClosedUp(fz_context *ctx, fz_output *out, void *pdf)
{
    writeAnew(ctx, static_cast<pdf_document *>(pdf), out, true);
}

void writeMade(fz_context *ctx, fz_output *out, void *user)
{
    const auto maker = static_cast<kw_pdf_maker *>(user);
    writeAnew(ctx, maker->pdf, out, false, maker->permissions);
}

void writeFromShelf(fz_context *ctx, fz_output *out, void *maker)
{
    kw_write_from_shelf(ctx, static_cast<kw_pdf_maker *>(maker)->shelf, out, writeMade, maker);
}

} // namespace

bool kw_pdf_is_signed(fz_context *ctx, pdf_document *pdf) { return findSigned(ctx, pdf).count > 0; }

bool kw_pdf_delete_for_good(fz_context *ctx, pdf_document *pdf)
{
    if (kw_pdf_is_signed(ctx, pdf))
        return false;
    kw_pdf_set_redacted(pdf);
    return true;
}

bool kw_pdf_delete_page_for_good(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    if (pdf->file && kw_pdf_is_signed(ctx, pdf)) {
        if (!kw_pdf_can_append(ctx, pdf)
            || !kw_pdf_had_object(ctx, pdf, lastSignedEnd(ctx, pdf), pdf_to_num(ctx, page)))
            return false;
        lastSignedEnd(ctx, pdf, true); // the next signature would be taken for one within these ranges
    }
    kw_pdf_set_redacted(pdf);
    kw_pdf_set_pages_gone(pdf);
    return true;
}

void kw_pdf_replace_file(fz_context *ctx, pdf_document *pdf, const char *path)
{
    kw_replace_file(ctx, path, write, pdf);
}

void kw_pdf_write_anew(fz_context *ctx, pdf_document *pdf, const char *path)
{
    kw_replace_file(ctx, path, writeClosedUp, pdf);
}

void kw_pdf_put_packed(fz_context *ctx, pdf_document *pdf, pdf_obj *stream, const fz_buffer *bytes)
{
    fz_buffer *const packed = kw_new_deflated(ctx, bytes->data, bytes->len);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, stream, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        pdf_dict_del(ctx, stream, PDF_NAME(DecodeParms));
        pdf_update_stream(ctx, pdf, stream, packed, 1);
    }
    fz_always(ctx) fz_drop_buffer(ctx, packed);
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_write_made(fz_context *ctx, fz_output *out, void *user)
{
    const auto maker = static_cast<kw_pdf_maker *>(user);
    pdf_document *const pdf = maker->pdf;
    const int permissions = maker->permissions;
    const int harmless = 1000;
    int unused = 0;
    for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number)
        unused += !pdf_get_xref_entry(ctx, pdf, number)->obj;
    const bool packed = maker->packed && permissions == ~0; // who encrypts them writes them one by one
    if (unused <= harmless && !packed)
        return writeFromShelf(ctx, out, maker);
    // In memory one object may stand in several places, and would get a new number in each.
    const int64_t large = 100 << 20; // nobody knows before
    maker->permissions = ~0;
    fz_stream *file = kw_written_file(ctx, writeFromShelf, maker, large);
    pdf_document *copy = nullptr;
    fz_var(copy);
    fz_try(ctx)
    {
        copy = pdf_open_document_with_stream(ctx, file);
        if (packed)
            kw_pdf_write_packed(ctx, copy, out);
        else
            writeAnew(ctx, copy, out, true, permissions);
    }
    fz_always(ctx)
    {
        pdf_drop_document(ctx, copy);
        fz_drop_stream(ctx, file);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

fz_buffer *kw_pdf_write_to_buffer(fz_context *ctx, pdf_document *pdf)
{
    return kw_written_bytes(ctx, write, pdf);
}

fz_stream *kw_pdf_write_to_stream(fz_context *ctx, pdf_document *pdf)
{
    const bool isCopy = pdf->file && !pdf_has_unsaved_changes(ctx, pdf);
    return kw_with(
        ctx, kw_written_file(ctx, write, pdf, pdf->file_size), fz_drop_stream, [=](fz_stream *written) {
            if (isCopy)
                kw_hand_on_sound(pdf->file, written);
            return fz_keep_stream(ctx, written);
        });
}

fz_stream *kw_pdf_write_anew_to_stream(fz_context *ctx, pdf_document *pdf)
{
    return kw_written_file(ctx, writeWhole, pdf, pdf->file_size);
}

fz_stream *kw_pdf_write_mended_to_stream(fz_context *ctx, pdf_document *pdf)
{
    checkSteady(ctx, pdf);
    fz_stream *const sealed = findSignedState(ctx, pdf);
    if ((sealed || kw_pdf_is_signed(ctx, pdf)) && (!sealed || pdf_has_unsaved_changes(ctx, pdf))) {
        fz_drop_stream(ctx, sealed);
        ofd_throw(ctx, OFD_ERROR_DAMAGED, "文件已损坏，修复会使其签章失效");
    }
    if (sealed)
        return sealed;
    kw_pdf_mend_torn_streams(ctx, pdf);
    return kw_pdf_write_anew_to_stream(ctx, pdf);
}
