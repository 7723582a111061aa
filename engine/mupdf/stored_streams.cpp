/*
 * Reads streams straight from the file and unpacks them with libdeflate, so that the threads need
 * no MuPDF context. First kw_pdf_add_stored notes where each stream lies, which does need one.
 * Then kw_pdf_find_unusual lets threads draw texts from a shared counter; each joins the parts of
 * a text in a Reader of its own, asks the caller's function about it and sets a flag. The flags
 * become a list of indexes at the end.
 */
#include "engine/mupdf/stored_streams.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/share_work.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <libdeflate.h>
#include <memory>
#include <unistd.h>

namespace {

class Room { // is not filled with zeros, which would take as long as reading
public:
    // Keeps the first bytes.
    char *grow(size_t kept, size_t length)
    {
        // Growing moves the bytes, so earlier pointers and views into this room end here.
        if (kept + length > size) {
            std::unique_ptr<char[]> larger(new char[kept + length]);
            memcpy(larger.get(), bytes.get(), kept);
            bytes = std::move(larger);
            size = kept + length;
        }
        return bytes.get() + kept;
    }
    const char *begin() const { return bytes.get(); }

private:
    std::unique_ptr<char[]> bytes{ new char[1] };
    size_t size = 1;
};

struct Work {
    const fz_stream *file;
    const std::vector<kw_pdf_stored_text> &texts;
    const std::function<bool(size_t, std::string_view)> &isUsual;
    // Not vector<bool>, which packs neighbours into one byte that two threads could then write at
    // once.
    std::vector<char> unusual;
    std::atomic<size_t> next{ 0 };
};

class Reader {
public:
    explicit Reader(const fz_stream *stream)
        : file(stream)
    {
    }
    ~Reader() { libdeflate_free_decompressor(unpacker); }
    Reader(const Reader &) = delete;
    Reader &operator=(const Reader &) = delete;

    // After false the text is incomplete; look() then does not ask about it.
    bool read(const kw_pdf_stored_text &parts)
    {
        length = 0;
        return std::all_of(parts.begin(), parts.end(), [&](const kw_pdf_stored_stream &part) {
            // MuPDF goes on to the word that ends it, whatever length is stated.
            const std::string_view found = bytesAt(part.begin, part.length + strlen("\r\nendstream"));
            // Fewer bytes than stated means that the file ended or could not be read.
            if (found.size() < part.length || !kw_pdf_ends_stream(found.substr(part.length))
                || (part.packed && !unpack(found.data(), part.length)))
                return false;
            if (!part.packed) {
                found.copy(plain.grow(length, part.length), part.length);
                length += part.length;
            }
            *plain.grow(length++, 1) = '\r'; // nothing goes on in the next part (7.8.2); no string may hold
                                             // it
            return true;
        });
    }
    std::string_view text() const { return { plain.begin(), length }; }

private:
    const fz_stream *const file;
    // One for each Reader, since two threads must not use the same one at once.
    libdeflate_decompressor *const unpacker = libdeflate_alloc_decompressor();
    Room piece, plain;
    int64_t begin = 0; // of the piece, in the file
    size_t count = 0;  // bytes there
    size_t length = 0; // of the text

    // Of many short ones in a row most stand in the piece that was read last.
    std::string_view bytesAt(int64_t place, size_t size)
    {
        const size_t least = 1 << 15;
        // Reads anew unless the piece holds the whole range. With 32768 bytes from 1000 on, 200
        // bytes at 5000 are there, but 200 at 33700 would end at 33900, past 33768.
        if (place < begin || place + int64_t(size) > begin + int64_t(count)) {
            const size_t wanted = std::max(size, least);
            begin = place;
            // pread leaves the descriptor's position alone, so threads can share it. An error
            // counts as 0 bytes, which gives an empty view.
            count = size_t(std::max<ssize_t>(
                pread(kw_steady_descriptor(file), piece.grow(0, wanted), wanted, place), 0));
        }
        return std::string_view(piece.begin(), count).substr(size_t(place - begin), size);
    }

    bool unpack(const char *bytes, size_t size)
    {
        const size_t most = 64 << 20;
        libdeflate_result code = LIBDEFLATE_INSUFFICIENT_SPACE;
        // The unpacked size is unknown, so the room grows sixfold until it suffices: 1000 packed
        // bytes get 6099, then 36594, and at last 64 MiB, after which most + 1 ends the loop.
        // Where the first guess is already above that, nothing is tried and the stream counts as
        // unreadable.
        for (size_t room = 6 * size + 99; room <= most && code == LIBDEFLATE_INSUFFICIENT_SPACE;
             room = room < most ? std::min(6 * room, most) : most + 1) {
            size_t count = 0;
            // The byte held back is for the '\r' that read() appends, which then needs no larger
            // room.
            code = libdeflate_zlib_decompress(
                unpacker, bytes, size, plain.grow(length, room), room - 1, &count);
            length += code == LIBDEFLATE_SUCCESS ? count : 0;
        }
        return code == LIBDEFLATE_SUCCESS;
    }
};

void look(Work *work)
{
    Reader reader(work->file);
    const size_t count = work->texts.size(), step = std::clamp<size_t>(count / 64, 1, 16); // neighbours
    // fetch_add gives each thread a run of its own: 640 texts go in runs of 10, more than 1024 in
    // runs of 16. Neighbours often lie close together in the file, so one piece can serve several.
    for (size_t begin = work->next.fetch_add(step); begin < count; begin = work->next.fetch_add(step))
        for (size_t i = begin; i < std::min(begin + step, count); ++i)
            work->unusual[i] = !reader.read(work->texts[i]) || !work->isUsual(i, reader.text());
}

bool isPackedAsUsual(fz_context *ctx, pdf_obj *stream, pdf_obj *filter, bool only_unpacks)
{
    // Filters are undone in the order of the array, so for only_unpacks the first one is enough,
    // whatever follows it.
    if (pdf_array_len(ctx, filter) == 1 || (only_unpacks && pdf_is_array(ctx, filter)))
        filter = pdf_array_get(ctx, filter, 0);
    // Parameters may ask for a predictor, which libdeflate does not undo.
    return pdf_name_eq(ctx, filter, PDF_NAME(FlateDecode))
        && (only_unpacks || !pdf_dict_geta(ctx, stream, PDF_NAME(DecodeParms), PDF_NAME(DP)));
}

} // namespace

bool kw_pdf_add_stored(
    fz_context *ctx, pdf_document *pdf, pdf_obj *stream, kw_pdf_stored_text *text, bool only_unpacks)
{
    const int number = pdf_to_num(ctx, stream);
    // A direct object has no entry that tells its place, and the bytes of an encrypted file would
    // have to be decrypted first.
    if (!number || kw_pdf_crypt(pdf) || kw_steady_descriptor(pdf->file) < 0 || !pdf_is_stream(ctx, stream))
        return false;
    const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
    pdf_obj *filter = pdf_dict_geta(ctx, stream, PDF_NAME(Filter), PDF_NAME(F));
    const int64_t length = pdf_dict_get_int(ctx, stream, PDF_NAME(Length));
    // Only type 'n' lies in the file by itself, and with stm_buf the contents are in memory
    // instead. The range must end within the file.
    if (!entry || entry->type != 'n' || entry->stm_buf || entry->stm_ofs <= 0 || length < 0
        || entry->stm_ofs + length > pdf->file_size
        || (filter && !isPackedAsUsual(ctx, stream, filter, only_unpacks)))
        return false;
    text->push_back({ entry->stm_ofs, size_t(length), filter != nullptr });
    return true;
}

bool kw_pdf_has_bytes(fz_context *ctx, pdf_document *pdf, pdf_obj *stream, size_t length)
{
    const pdf_xref_entry *const entry = pdf_get_xref_entry_no_null(ctx, pdf, pdf_to_num(ctx, stream));
    if (!entry->stm_buf && kw_is_sound(pdf->file, entry->stm_ofs, int64_t(length)))
        return true;
    // Unpacks no further than the length asked for; a stream that ends earlier skips fewer bytes
    // and fails.
    return kw_with(ctx, pdf_open_stream(ctx, stream), fz_drop_stream,
        [=](fz_stream *bytes) { return fz_skip(ctx, bytes, length) == length; });
}

std::vector<size_t> kw_pdf_find_unusual(const fz_stream *file, const std::vector<kw_pdf_stored_text> &texts,
    const std::function<bool(size_t, std::string_view)> &isUsual)
{
    Work work = { file, texts, isUsual, std::vector<char>(texts.size()) };
    size_t size = 0;
    for (const kw_pdf_stored_text &text : texts)
        for (const kw_pdf_stored_stream &part : text)
            size += part.length;
    const size_t share = 1 << 17,
                 most = std::clamp(std::thread::hardware_concurrency(), 1u, 8u); // bytes, threads
    const auto lookHere = [&] { look(&work); };
    // Little work is not worth a thread: 300000 bytes make 2 shares of 131072, and 1 is passed on.
    // The lower bound of `most` also covers hardware_concurrency() returning 0 when it does not
    // know.
    kw_share_work(std::clamp<size_t>(size / share, 1, most) - 1, lookHere, lookHere);
    std::vector<size_t> unusual;
    // Going through the flags by index gives a rising order, whichever thread was done first.
    for (size_t i = 0; i < texts.size(); ++i)
        if (work.unusual[i])
            unusual.push_back(i);
    return unusual;
}
