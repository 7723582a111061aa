/*
 * Finds what a PDF has lost: an end that was cut off, sectors full of zeros, torn objects, names
 * that lead nowhere, and streams whose sums or words are wrong. The searches append to a list of
 * losses. For pages, a Walk first gathers the streams they need; forTornStreams then tests these,
 * with a quick look first and in full where doubt remains. `begin` has to run before pages are
 * walked, since it sizes `seen` and marks the pages in it. The same walk serves to pack torn
 * streams anew.
 */
#include "engine/pdf/damage.h"

#include "engine/fitz/below.h"
#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/faxes.h"
#include "engine/mupdf/places.h"
#include "engine/mupdf/stored_streams.h"
#include "engine/mupdf/wrong_sums.h"
#include "engine/pdf/plain_words.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <string_view>

namespace {

// ---- the end of the file ----

std::string bytesAt(fz_context *ctx, const pdf_document *pdf, int64_t begin, int64_t end)
{
    std::string bytes(size_t(end - begin), '\0');
    size_t got = 0;
    fz_var(got);
    fz_try(ctx)
    {
        fz_seek(ctx, pdf->file, begin, SEEK_SET);
        got = fz_read(ctx, pdf->file, reinterpret_cast<unsigned char *>(&bytes[0]), bytes.size());
    }
    fz_catch(ctx) fz_warn(ctx, "cannot read the end of the file: %s", fz_caught_message(ctx));
    // An error leaves `got` at 0, so the text handed back may be shorter than the range, or empty.
    bytes.resize(got);
    return bytes;
}

// Where the last whole state of the file ends, when objects stand behind it; else -1.
int64_t findCutOff(fz_context *ctx, const pdf_document *pdf)
{
    // Goes backwards through the file. One that had to be repaired is searched to its start; in
    // another one the last 1024 bytes must hold the word, or the answer is -1.
    const int64_t piece = 1 << 16, overlap = 16, near = 1024; // where a table's place is looked for
    bool objects = false;
    for (int64_t end = pdf->file_size; end > 0;) {
        const int64_t begin = std::max<int64_t>(end - (pdf->repair_attempted ? piece : near), 0);
        const std::string bytes = bytesAt(ctx, pdf, begin, end);
        size_t last = bytes.rfind("startxref");
        if (last == bytes.npos)
            last = bytes.rfind("trailer");
        // What stands behind the table counts, or the whole piece where it has none. The blank
        // keeps "endobj" from matching.
        objects = objects || bytes.find(" obj", last == bytes.npos ? 0 : last) != bytes.npos;
        if (last != bytes.npos)
            return objects ? begin + int64_t(last) : -1;
        if (!pdf->repair_attempted)
            return -1;
        // The next piece takes in the first 16 bytes of this one again, so a word across the
        // border, such as the 9 letters of "startxref", is still found.
        end = begin ? begin + overlap : 0;
    }
    return objects ? 0 : -1;
}

// ---- lost sectors ----

// Whether objects stand around what follows this text; it stays as it was where the text doesn't say.
void followObjects(std::string_view text, bool *isAmongThem)
{
    // Adding 1 turns npos into 0, so a missing word loses against one that was found. "stream" is
    // also found within "endstream": with that at 20 and "endobj" at 30, `stream` is 24 and
    // `object` 31, and objects go on. Without the "endobj" they would not.
    const size_t object = text.rfind("endobj") + 1, stream = text.rfind("stream") + 1,
                 end = text.rfind("%%EOF") + 1; // 0: none
    if (object || stream || end)
        *isAmongThem = object > std::max(stream, end);
}

// Whether sectors of a disk came back empty: between objects, where no program writes zeros, or anywhere with
// something else right before and behind them. What was lost may have stood beside zeros of its own, a few.
bool lacksSector(fz_context *ctx, const pdf_document *pdf)
{
    // A multiple of 512, so sectors keep their borders from piece to piece. The flags outlive a
    // piece because a run of zeros may go on in the next.
    const int64_t piece = 1 << 20;
    const std::string nothing(512, '\0');
    const std::string_view few(nothing.data(), 3); // Windows leaves 2054 zeros in photos
    bool isAmongObjects = false, isLost = false, isBehindBytes = false;
    for (int64_t begin = 0; begin < pdf->file_size; begin += piece) {
        const std::string bytes = bytesAt(ctx, pdf, begin, std::min(begin + piece, pdf->file_size));
        const std::string_view text = bytes;
        size_t known = 0;
        for (size_t at = 0; at + nothing.size() <= text.size(); at += nothing.size()) {
            if (text[at] || text.substr(at, nothing.size()) != nothing) {
                // A run of empty sectors ends here. It counts when the sector before it did not
                // end in three zeros and this one does not begin with three. If bytes 512 to 1535
                // are zeros, with something else at 511 and 1536, the answer comes at 1536.
                if (isLost && text.substr(at, few.size()) != few)
                    return true;
                isLost = false;
                isBehindBytes = text.substr(at + nothing.size() - few.size(), few.size()) != few;
                continue;
            }
            isLost = isLost || isBehindBytes;
            isBehindBytes = false;
            followObjects(text.substr(known, at - known), &isAmongObjects);
            known = at;
            if (isAmongObjects)
                return true;
        }
        followObjects(text.substr(known), &isAmongObjects);
    }
    return false;
}

// ---- objects ----

void findTornObjects(fz_context *ctx, pdf_document *pdf, kw_losses *found)
{
    kw_with_new<kw_pdf_findings>(ctx, [=](kw_pdf_findings *findings) {
        kw_pdf_walk_through(ctx, pdf, findings);
        if (findings->has_torn_words)
            found->push_back({ KW_PAGES_LACK, "有内容已损坏", "文件结构" });
        if (findings->has_other_lengths && pdf->repair_attempted) // its places are wrong, too
            found->push_back({ KW_PAGES_LACK, "的长度与记载不符，可能在传输中被改动", "文件内容" });
    });
}

// ---- what pages name ----

struct Stream {
    int number, page;        // the first that needs it; 0: it holds other objects
    bool is_drawing = false; // without a sum: only its words can tell
    int64_t length = 0;      // that was unpacked here
};

// What one search gathers. `seen` is indexed by object number and keeps shared parts from being
// followed twice, so their streams stand here once, under the first page. `open` is a stack of
// numbers still to be looked into. `texts[i]` belongs to `streams[i]`, but just for the streams in
// front.
struct Walk {
    pdf_document *pdf;
    int page;         // whose parts are being followed
    bool is_contents; // these are what it draws
    std::vector<bool> seen;
    std::vector<int> open;
    std::vector<Stream> streams;
    std::vector<kw_pdf_stored_text> texts; // of those in front, which can be looked at together
    std::vector<size_t> suspects;          // among these
};

// What a page draws is known by the way it was reached, a form by its BBox. A filter rules both
// out, for then the bytes are not yet words.
bool isPlainDrawing(fz_context *ctx, pdf_obj *stream, bool is_contents)
{
    return (is_contents || pdf_dict_get(ctx, stream, PDF_NAME(BBox)))
        && !pdf_dict_geta(ctx, stream, PDF_NAME(Filter), PDF_NAME(F));
}

// Goes on from what is open; answers whether something was not there.
bool lacksBelow(fz_context *ctx, Walk *walk)
{
    bool lacks = false;
    fz_var(lacks);
    // A missing object does not end the loop: the streams behind the others are wanted too.
    while (!walk->open.empty()) {
        const int number = walk->open.back();
        walk->open.pop_back();
        pdf_obj *name = pdf_new_indirect(ctx, walk->pdf, number, 0);
        fz_try(ctx)
        {
            pdf_obj *object = pdf_resolve_indirect_chain(ctx, name);
            lacks |= pdf_is_null(ctx, object);
            kw_pdf_follow(ctx, object, 0, &walk->seen, &walk->open);
            if (pdf_is_stream(ctx, name))
                walk->streams.push_back({ number, walk->page, isPlainDrawing(ctx, name, walk->is_contents) });
        }
        fz_always(ctx) pdf_drop_obj(ctx, name);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    return lacks;
}

// Marks the pages, and the nodes right above them, as already visited. Otherwise a link or a
// Parent met on the way would draw in other pages, and their parts would be told of the wrong one.
void begin(fz_context *ctx, pdf_document *pdf, Walk *walk)
{
    walk->pdf = pdf;
    walk->seen.resize(size_t(pdf_xref_len(ctx, pdf)) + 1);
    const auto pass = [&](pdf_obj *node) {
        const int number = pdf_to_num(ctx, node);
        if (number > 0 && size_t(number) < walk->seen.size())
            walk->seen[size_t(number)] = true;
    };
    for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i) { // links lead from one to the other
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i);
        pass(page);
        pass(pdf_dict_get(ctx, page, PDF_NAME(Parent)));
    }
}

// Contents are followed first and by themselves, because is_contents lets lacksBelow take their
// unpacked streams for drawings. Of annotations just the looks are followed.
bool lacksSomething(fz_context *ctx, Walk *walk, pdf_obj *page)
{
    pdf_obj *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    const auto follow = [&](pdf_obj *object) { kw_pdf_follow(ctx, object, 0, &walk->seen, &walk->open); };
    follow(pdf_dict_get(ctx, page, PDF_NAME(Contents)));
    walk->is_contents = true;
    const bool lacks = lacksBelow(ctx, walk);
    walk->is_contents = false;
    follow(pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)));
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
        follow(pdf_dict_get(ctx, pdf_array_get(ctx, annots, i), PDF_NAME(AP)));
    // The walk has to stand before `lacks`: the other way round, a gap in the contents would end
    // the expression, and the streams of resources and annotations would not be gathered.
    return lacksBelow(ctx, walk) || lacks;
}

// ---- what is packed ----

// Photos are read as their smallest size, which takes half the time: their codes are the same.
fz_stream *openStream(fz_context *ctx, pdf_document *pdf, int number)
{
    pdf_obj *const stream = pdf_get_xref_entry(ctx, pdf, number)->obj;
    pdf_obj *filter = pdf_dict_geta(ctx, stream, PDF_NAME(Filter), PDF_NAME(F));
    // Filters are listed in the order in which they are undone, so the last is that of the picture
    // itself: of [ASCII85Decode DCTDecode] it is DCTDecode.
    if (pdf_is_array(ctx, filter))
        filter = pdf_array_get(ctx, filter, pdf_array_len(ctx, filter) - 1);
    const auto is = [=](pdf_obj *one, pdf_obj *other) {
        return pdf_name_eq(ctx, filter, one) || pdf_name_eq(ctx, filter, other);
    };
    const bool isFax = is(PDF_NAME(CCITTFaxDecode), PDF_NAME(CCF));
    if (!isFax && !is(PDF_NAME(DCTDecode), PDF_NAME(DCT)))
        return pdf_open_stream_number(ctx, pdf, number);
    const int height = std::max(pdf_dict_get_int(ctx, stream, PDF_NAME(Height)), 0);
    return kw_with(ctx, pdf_load_compressed_stream(ctx, pdf, number, 0), fz_drop_compressed_buffer,
        [=](fz_compressed_buffer *photo) {
            int smallest = 3;
            if (isFax && photo->params.type == FZ_IMAGE_FAX)
                return kw_open_fax(ctx, photo, height, false);
            return fz_open_image_decomp_stream_from_buffer(ctx, photo, &smallest);
        });
}

// What is not packed has nothing that could be wrong.
bool hasSum(fz_context *ctx, pdf_document *pdf, int number)
{
    pdf_obj *const stream = pdf_get_xref_entry(ctx, pdf, number)->obj,
                   *const filters = pdf_dict_geta(ctx, stream, PDF_NAME(Filter), PDF_NAME(F));
    const bool several = pdf_is_array(ctx, filters);
    // A single name goes through the loop once; a missing filter matches nothing. One match in a
    // list is enough.
    for (int i = several ? pdf_array_len(ctx, filters) : 1; i-- > 0;) {
        pdf_obj *const filter = several ? pdf_array_get(ctx, filters, i) : filters;
        for (pdf_obj *one : { PDF_NAME(FlateDecode), PDF_NAME(Fl), PDF_NAME(DCTDecode), PDF_NAME(DCT),
                 PDF_NAME(CCITTFaxDecode), PDF_NAME(CCF) })
            if (pdf_name_eq(ctx, filter, one))
                return true;
    }
    return false;
}

// Only a wrong sum counts: others read past a missing one, and past the last bytes.
bool hasWrongSum(fz_context *ctx, pdf_document *pdf, int number, int64_t *length)
{
    fz_stream *stream = nullptr;
    fz_var(stream);
    // Taking it also clears it, so what an earlier stream left behind is not counted against this
    // one.
    kw_take_wrong_sum();
    fz_try(ctx)
    {
        stream = openStream(ctx, pdf, number);
        const size_t piece = 1 << 12;
        for (const bool any = hasSum(ctx, pdf, number); any && fz_available(ctx, stream, piece);) {
            kw_spend(ctx, 16);
            // Throws away what the buffer holds, so that the next fz_available has to unpack more.
            // Nobody needs the bytes, but a sum can be compared only once they are unpacked.
            stream->rp = stream->wp;
            *length = fz_tell(ctx, stream);
        }
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx)
    {
        // Lack of memory, data yet to come or spent resources say nothing about the file, so they
        // are raised. After another error the stream is torn only if a wrong sum was noticed;
        // being unreadable is not enough.
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
        if (ofd_caught(ctx) == OFD_ERROR_RESOURCE)
            fz_rethrow(ctx); // nobody knows
        fz_warn(ctx, "stream %d cannot be read: %s", number, fz_caught_message(ctx));
    }
    return kw_take_wrong_sum();
}

bool isTorn(fz_context *ctx, pdf_document *pdf, Stream &stream)
{
    if (!stream.is_drawing)
        return hasWrongSum(ctx, pdf, stream.number, &stream.length);
    return kw_with(ctx, pdf_new_indirect(ctx, pdf, stream.number, 0), pdf_drop_obj,
        [ctx](pdf_obj *drawing) { return kw_pdf_is_drawing_torn(ctx, drawing); });
}

int64_t placeOf(fz_context *ctx, const Walk *walk, const Stream &stream)
{
    return pdf_get_xref_entry(ctx, walk->pdf, stream.number)->stm_ofs;
}

// Tells `each(stream)` of those that are torn.
template <class Each> void forTornStreams(fz_context *ctx, Walk *walk, const Each &each)
{
    size_t usual = 0;
    const fz_stream *const file = walk->pdf->file;
    walk->streams.erase(std::remove_if(walk->streams.begin(), walk->streams.end(),
                            [=](const Stream &one) { return kw_is_sound(file, placeOf(ctx, walk, one)); }),
        walk->streams.end());
    // Moves the streams that kw_pdf_add_stored takes to the front, so that texts[i] goes with
    // streams[i]; what is swapped back was already tried. Of A, B and C, where B is not taken, C
    // changes places with B: the streams are A, C, B, the texts those of A and C, and `usual` is
    // 2.
    for (Stream &stream : walk->streams) {
        walk->texts.emplace_back();
        pdf_obj *name = pdf_new_indirect(ctx, walk->pdf, stream.number, 0);
        const bool stored = kw_pdf_add_stored(ctx, walk->pdf, name, &walk->texts.back(), true);
        pdf_drop_obj(ctx, name);
        if (stored)
            std::swap(stream, walk->streams[usual++]);
        else
            walk->texts.pop_back();
    }
    const auto isUsual = [walk](size_t i, std::string_view text) {
        return !walk->streams[i].is_drawing || !kw_pdf_read_words(text, DRAWN_FORM).torn;
    };
    walk->suspects = kw_pdf_find_unusual(file, walk->texts, isUsual);
    // The rest had no quick look, so each is a suspect. The loop below needs the suspects in
    // ascending order, for it moves on among them only when the next number comes up; these larger
    // ones therefore go to the end.
    while (usual < walk->streams.size())
        walk->suspects.push_back(usual++);
    size_t next = 0;
    for (size_t i = 0; i < walk->streams.size(); ++i) {
        Stream &stream = walk->streams[i];
        const bool isSuspect = next < walk->suspects.size() && walk->suspects[next] == i;
        next += isSuspect;
        if (isSuspect && isTorn(ctx, walk->pdf, stream))
            each(stream);
        else
            kw_note_sound(file, placeOf(ctx, walk, stream), stream.length);
    }
}

void findTornStreams(fz_context *ctx, Walk *walk, kw_losses *found)
{
    forTornStreams(ctx, walk, [=](const Stream &torn) {
        found->push_back({ KW_PAGES_LACK, "有内容已损坏",
            torn.page ? kw_page_place(torn.page) : std::string("文件结构") });
    });
}

// The streams that hold other objects. MuPDF reads no further than to the last of these.
void findTornPacks(fz_context *ctx, pdf_document *pdf, kw_losses *found)
{
    kw_with_new<Walk>(ctx, [=](Walk *walk) {
        const int count = pdf_xref_len(ctx, pdf);
        walk->pdf = pdf;
        walk->seen.resize(size_t(count));
        for (int number = 1; number < count; ++number) {
            const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
            // In an entry of type 'o', `ofs` is no place but the number of the stream that holds
            // the object. If 12, 13 and 14 name 7, stream 7 is taken once, with page 0.
            const int64_t pack = entry && entry->type == 'o' ? entry->ofs : 0;
            if (pack <= 0 || pack >= count || walk->seen[size_t(pack)])
                continue;
            walk->seen[size_t(pack)] = true;
            walk->streams.push_back({ int(pack), 0 });
        }
        findTornStreams(ctx, walk, found);
    });
}

// With what can still be read.
void packAnew(fz_context *ctx, pdf_document *pdf, int number)
{
    pdf_obj *stream = pdf_new_indirect(ctx, pdf, number, 0),
            *filter = pdf_dict_get(ctx, stream, PDF_NAME(Filter));
    // A list of one filter means the same as its name. A longer one matches no name below, so that
    // stream stays as it is.
    if (pdf_is_array(ctx, filter) && pdf_array_len(ctx, filter) == 1)
        filter = pdf_array_get(ctx, filter, 0);
    fz_stream *content = nullptr;
    fz_buffer *bytes = nullptr;
    fz_var(content);
    fz_var(bytes);
    fz_try(ctx)
    {
        if (pdf_name_eq(ctx, filter, PDF_NAME(FlateDecode))) {
            int isCut = 0;
            content = pdf_open_stream(ctx, stream);
            // With `isCut` given, fz_read_best hands back what was unpacked before the data went
            // wrong instead of raising.
            bytes = fz_read_best(ctx, content, 0, &isCut, 0);
            kw_pdf_put_packed(ctx, pdf, stream, bytes);
        }
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_stream(ctx, content);
        pdf_drop_obj(ctx, stream);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// At these pages, from 1; null: at all. What some share is told of the first.
void lookAt(fz_context *ctx, pdf_document *pdf, const std::vector<int> *pages, bool unpacks, kw_losses *found)
{
    kw_with_new<Walk>(ctx, [=](Walk *walk) {
        begin(ctx, pdf, walk);
        const int count = pages ? int(pages->size()) : pdf_count_pages(ctx, pdf);
        for (int i = 0; i < count; ++i) {
            walk->page = pages ? (*pages)[size_t(i)] : i + 1;
            pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, walk->page - 1);
            // What is no dictionary counts as missing and is not walked. Elsewhere the walk runs
            // even if gaps will not be told, since it gathers the streams for the test below.
            const bool lacks = !pdf_is_dict(ctx, page) || lacksSomething(ctx, walk, page);
            if (lacks && pdf->repair_attempted)
                found->push_back({ KW_PAGES_LACK, "有内容缺失", kw_page_place(walk->page) });
        }
        if (unpacks)
            findTornStreams(ctx, walk, found);
    });
}

} // namespace

void kw_pdf_find_damage(fz_context *ctx, pdf_document *pdf, kw_damage_search search, kw_losses *found)
{
    const bool unpacks = search == KW_ALL; // signatures cover every byte of the file
    if (findCutOff(ctx, pdf) >= 0)
        found->push_back({ KW_PAGES_LACK, "缺失，最后保存的内容可能已丢失", "文件末尾" });
    findTornPacks(ctx, pdf, found);
    const int64_t small = 4 << 20; // takes a few thousandths of a second
    const bool isSmall = search == KW_AT_HAND && pdf->file_size < small;
    if ((unpacks || isSmall) && lacksSector(ctx, pdf))
        found->push_back({ KW_PAGES_LACK, "有一段丢失", "文件" });
    if (pdf->repair_attempted || unpacks || isSmall)
        findTornObjects(ctx, pdf, found);
    if (pdf->repair_attempted || unpacks)
        lookAt(ctx, pdf, nullptr, unpacks, found);
}

void kw_pdf_find_page_damage(
    fz_context *ctx, pdf_document *pdf, const std::vector<int> &pages, kw_losses *found)
{
    lookAt(ctx, pdf, &pages, true, found);
}

bool kw_pdf_is_drawing_torn(fz_context *ctx, pdf_obj *stream)
{
    if (!pdf_is_stream(ctx, stream) || !isPlainDrawing(ctx, stream, true))
        return false;
    return kw_with(ctx, pdf_load_stream(ctx, stream), fz_drop_buffer, [ctx](fz_buffer *drawing) {
        unsigned char *bytes = nullptr;
        const size_t length = fz_buffer_storage(ctx, drawing, &bytes);
        return kw_pdf_read_words({ reinterpret_cast<const char *>(bytes), length }, DRAWN_FORM).torn;
    });
}

int64_t kw_pdf_find_whole_end(fz_context *ctx, const pdf_document *pdf)
{
    const int64_t table = findCutOff(ctx, pdf), longest = 64;
    // Either nothing stands behind the last table, or there is no table that could end a whole
    // state.
    if (table <= 0)
        return 0;
    const std::string words = bytesAt(ctx, pdf, table, std::min(table + longest, pdf->file_size));
    // Line ends behind the mark still belong to the state. With `table` 1000 and the words
    // "startxref\n1234\n%%EOF\r\n7 0 obj", the mark stands at 15 and the answer is 1022. Where
    // nothing else follows, npos is brought down to the end of what was read.
    size_t end = words.find("%%EOF");
    if (end == words.npos)
        return 0;
    end = words.find_first_not_of("\r\n", end + 5);
    return table + int64_t(std::min(end, words.size()));
}

// Just the streams that lacksSomething gathers are wanted here, not its answer. Nothing is
// replaced before the pages are all walked.
void kw_pdf_mend_torn_streams(fz_context *ctx, pdf_document *pdf)
{
    kw_with_new<Walk>(ctx, [=](Walk *walk) {
        begin(ctx, pdf, walk);
        for (walk->page = 1; walk->page <= pdf_count_pages(ctx, pdf); ++walk->page)
            lacksSomething(ctx, walk, pdf_lookup_page_obj(ctx, pdf, walk->page - 1));
        forTornStreams(ctx, walk, [=](const Stream &torn) { packAnew(ctx, pdf, torn.number); });
    });
}
