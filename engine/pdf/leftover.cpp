/*
 * Writes a PDF again with only the objects that its trailer still leads to, copying the bytes of
 * unchanged ones. findStored measures the objects in the file, findUsed follows references from
 * the trailer, and sortOutMembers decides which object streams can stay whole; each needs what the
 * one before it left in the shared `leftover`. Only then does writing begin: header, copied runs,
 * a fresh table, and the changes behind it. Until that point a failure merely answers false.
 */
#include "engine/pdf/leftover.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/packed_image.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"

#include <algorithm>
#include <cstring>

namespace {

// An object that stands by itself in the file, and was not changed.
struct stored_object {
    int64_t begin = 0, end = 0; // with the white space behind it; no end: it is not what the table says
    int64_t content = 0;        // of a stream whose length another object knows
    int length_holder = 0;
    size_t first_name = 0, last_name = 0; // in leftover::names
};

// findLeftover gives the vectors that go by number the length of the document's table, so an
// object's number is its index. `names` is one long list, of which each stored object owns the
// slice from first_name up to last_name.
struct leftover {
    std::vector<stored_object> stored; // by number, as all that follow
    std::vector<int> in_order;         // those that are stored, as they follow each other in the file
    std::vector<int> names;            // the numbers that stored objects name
    std::vector<bool> used;
    std::vector<int> open;       // used, and not yet followed
    std::vector<int> members;    // of each stream of objects, how many are used as they are
    std::vector<int64_t> places; // in the new file
};

// That is 1,048,576. findUsed compares it with the sum of the stream buffers that changed objects
// hold in memory; exactly this much still passes.
const int64_t mostAdded = 1 << 20; // bytes that writing anew would pack

bool isChanged(fz_context *ctx, pdf_document *pdf, int number)
{
    return pdf_xref_is_incremental(ctx, pdf, number);
}

// MuPDF marks an object at a place of its own in the file with 'n' and a member of an object
// stream with 'o'; for the latter `ofs` is the number of that stream, not a place. 0 stands for no
// entry.
char typeOf(fz_context *ctx, pdf_document *pdf, int number)
{
    const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
    return entry ? entry->type : 0;
}

// From behind the word "stream" to behind "endobj".
bool passStream(fz_context *ctx, pdf_document *pdf, int64_t length)
{
    fz_stream *file = pdf->file;
    // The data begins behind the line's end: one byte for a lone line feed, two for a carriage
    // return with a line feed. A byte too few or too many here would shift the end that `length`
    // leads to.
    int next = fz_read_byte(ctx, file);
    while (next == ' ')
        next = fz_read_byte(ctx, file);
    if (next == '\r' && fz_peek_byte(ctx, file) == '\n')
        fz_read_byte(ctx, file);
    const int64_t begin = fz_tell(ctx, file);
    // An unknown length comes as -1 and is refused here. Subtracting `begin` rather than adding it
    // to `length` keeps a huge length from overflowing.
    if (length < 0 || length > pdf->file_size - begin)
        return false;
    fz_seek(ctx, file, begin + length, SEEK_SET);
    // This proves the length: with a wrong one the next words are hardly these two, and the object
    // gets no end.
    return pdf_lex(ctx, file, &pdf->lexbuf.base) == PDF_TOK_ENDSTREAM
        && pdf_lex(ctx, file, &pdf->lexbuf.base) == PDF_TOK_ENDOBJ;
}

int64_t lengthIn(fz_context *ctx, pdf_document *pdf, int number)
{
    // Anything but an integer becomes -1, which passStream refuses. Loading may move the file's
    // position, so the caller has to seek again afterwards.
    pdf_obj *length = pdf_load_object(ctx, pdf, number);
    const int64_t value = pdf_is_int(ctx, length) ? pdf_to_int64(ctx, length) : -1;
    pdf_drop_obj(ctx, length);
    return value;
}

// Finds the object's end and notes whom it names, without making anything of it.
bool passObject(fz_context *ctx, pdf_document *pdf, leftover *left, int number)
{
    stored_object *object = &left->stored[size_t(number)];
    fz_stream *file = pdf->file;
    pdf_lexbuf *word = &pdf->lexbuf.base;
    // The object must open with its own number, a generation and "obj". A table that points
    // elsewhere is found out here, and the object's `end` stays 0.
    if (pdf_lex(ctx, file, word) != PDF_TOK_INT || word->i != number
        || pdf_lex(ctx, file, word) != PDF_TOK_INT || pdf_lex(ctx, file, word) != PDF_TOK_OBJ)
        return false;
    // For "/Length 12 0 R" the name sets sinceLength to 0, 12 makes it 1 and is first taken for
    // the length, 0 makes it 2, and R makes it 3: now lastButOne is 12, the holder. "/Length 512"
    // ends with length 512 and no holder. Starting at 9 keeps numbers before any such name from
    // counting.
    int64_t length = -1, last = 0, lastButOne = 0;
    int depth = 0, sinceLength = 9; // words since the stream's length was announced
    for (;;) {
        const pdf_token token = pdf_lex(ctx, file, word);
        ++sinceLength;
        switch (token) {
        case PDF_TOK_INT:
            lastButOne = last;
            last = word->i;
            if (sinceLength == 1)
                length = last;
            break;
        case PDF_TOK_R:
            // Numbers outside the table are left out, so whatever stands in `names` can index the
            // vectors that go by number.
            if (lastButOne > 0 && lastButOne < int64_t(left->used.size()))
                left->names.push_back(int(lastButOne));
            if (sinceLength == 3 && lastButOne > 0 && lastButOne < int64_t(left->used.size()))
                object->length_holder = int(lastButOne);
            break;
        case PDF_TOK_NAME:
            // Only at depth 1, in the object's own dictionary: a "Length" in a nested one says
            // nothing about this stream.
            if (depth == 1 && strcmp(word->scratch, "Length") == 0)
                sinceLength = 0;
            break;
        case PDF_TOK_OPEN_DICT:
        case PDF_TOK_OPEN_ARRAY:
            ++depth;
            break;
        case PDF_TOK_CLOSE_DICT:
        case PDF_TOK_CLOSE_ARRAY:
            --depth;
            break;
        case PDF_TOK_REAL:
        case PDF_TOK_STRING:
        case PDF_TOK_TRUE:
        case PDF_TOK_FALSE:
        case PDF_TOK_NULL:
            break;
        case PDF_TOK_STREAM:
            object->content = fz_tell(ctx, file);
            // With a holder, the length can't be looked up yet, since the holder itself may not
            // have been checked. The answer is false for now, and findStored resumes from
            // `content`.
            return !object->length_holder && passStream(ctx, pdf, length);
        case PDF_TOK_ENDOBJ:
            return depth == 0;
        default:
            return false;
        }
    }
}

int64_t passWhite(fz_context *ctx, fz_stream *file)
{
    // Taking the white space along lets an object's end meet the next one's begin, which is how
    // copyUsed recognises neighbours. An object that closes at 120 with one line feed behind it
    // ends at 121, where the next may begin.
    for (int next = fz_peek_byte(ctx, file); next == '\n' || next == '\r' || next == ' ';
         next = fz_peek_byte(ctx, file))
        fz_read_byte(ctx, file);
    return fz_tell(ctx, file);
}

// An object that is not what the table says must not be loaded: MuPDF would read the whole file anew and
// forget what was changed.
bool mayLoad(fz_context *ctx, pdf_document *pdf, const leftover *left, int number)
{
    // A member is read out of its stream, so it is the stream that must have been checked. For
    // other objects it is the object itself. Changed objects pass without a look at the file.
    const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
    const bool member = entry && entry->type == 'o';
    const int64_t holder = member ? entry->ofs : number;
    return isChanged(ctx, pdf, number)
        || (holder > 0 && holder < int64_t(left->stored.size()) && left->stored[size_t(holder)].end);
}

// Reads the file once from its begin to its end.
bool findStored(fz_context *ctx, pdf_document *pdf, leftover *left)
{
    for (int number = 1; number < int(left->stored.size()); ++number) {
        if (isChanged(ctx, pdf, number) || typeOf(ctx, pdf, number) != 'n')
            continue;
        const int64_t place = pdf_get_xref_entry(ctx, pdf, number)->ofs;
        // Objects skipped here keep an `end` of 0, so mayLoad refuses them if anything leads to
        // them.
        if (place <= 0)
            continue;
        left->stored[size_t(number)].begin = place;
        left->in_order.push_back(number);
    }
    const auto begin = [left](int number) { return left->stored[size_t(number)].begin; };
    std::sort(
        left->in_order.begin(), left->in_order.end(), [&](int a, int b) { return begin(a) < begin(b); });
    // The first pass measures whatever can be measured without loading another object. Names are
    // noted even for an object that fails, as its slice is closed either way.
    for (const int number : left->in_order) {
        stored_object *object = &left->stored[size_t(number)];
        object->first_name = left->names.size();
        fz_seek(ctx, pdf->file, object->begin, SEEK_SET);
        if (passObject(ctx, pdf, left, number))
            object->end = passWhite(ctx, pdf->file);
        object->last_name = left->names.size();
    }
    // The second pass settles streams whose length is held elsewhere, now that the holders have
    // been checked. It also compares neighbours in file order: if one object reaches from 100 to
    // 300 and the next begins at 250, the whole attempt is given up. Objects without an end don't
    // count.
    int64_t passed = 0;
    for (const int number : left->in_order) {
        stored_object *object = &left->stored[size_t(number)];
        if (object->content && object->length_holder && mayLoad(ctx, pdf, left, object->length_holder)) {
            const int64_t length = lengthIn(ctx, pdf, object->length_holder);
            // lengthIn may have left the file's position somewhere else.
            fz_seek(ctx, pdf->file, object->content, SEEK_SET);
            if (passStream(ctx, pdf, length))
                object->end = passWhite(ctx, pdf->file);
        }
        if (object->end && object->begin < passed)
            return false; // one within another
        passed = std::max(passed, object->end);
    }
    return true;
}

void followLoaded(fz_context *ctx, pdf_document *pdf, leftover *left, int number)
{
    pdf_obj *object = pdf_load_object(ctx, pdf, number);
    fz_try(ctx) kw_pdf_follow(ctx, object, 0, &left->used, &left->open);
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx) fz_rethrow(ctx);
}

bool findUsed(fz_context *ctx, pdf_document *pdf, leftover *left)
{
    int64_t added = 0;
    // An object is marked as used when it is put on `open`, not when it is taken off, so it gets
    // there once at most and circles of references come to an end.
    kw_pdf_follow(ctx, pdf_trailer(ctx, pdf), 0, &left->used, &left->open);
    while (!left->open.empty()) {
        const int number = left->open.back();
        left->open.pop_back();
        const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
        // A reference to a free or absent object leads nowhere and does no harm to the rest.
        if (!entry || (entry->type != 'n' && entry->type != 'o'))
            continue;
        const bool changed = isChanged(ctx, pdf, number);
        if (changed && entry->stm_buf)
            added += int64_t(fz_buffer_storage(ctx, entry->stm_buf, nullptr));
        if (!mayLoad(ctx, pdf, left, number))
            return false;
        if (changed || entry->type == 'o') {
            // mayLoad has just shown that `ofs` is within the table, so it can be an index here.
            // sortOutMembers compares this count with the stream's own.
            if (!changed)
                ++left->members[size_t(entry->ofs)];
            followLoaded(ctx, pdf, left, number);
            continue;
        }
        // Unchanged objects with a place of their own need no loading: passObject has already
        // noted whom they name.
        const stored_object &object = left->stored[size_t(number)];
        for (size_t i = object.first_name; i < object.last_name; ++i) {
            const int named = left->names[i];
            if (!left->used[size_t(named)]) {
                left->used[size_t(named)] = true;
                left->open.push_back(named);
            }
        }
    }
    return added <= mostAdded;
}

// What a stream of objects needs to be read; the streams that it continues are no part of that.
bool keepLength(fz_context *ctx, pdf_document *pdf, leftover *left, int stream)
{
    // Nothing that findUsed follows needs to lead to an object stream, so an integer that holds
    // its length could be lost. It is marked here if it stands by itself in the file. References
    // to other streams are passed over unmarked; any other kind of object makes the attempt fail.
    const stored_object &object = left->stored[size_t(stream)];
    for (size_t i = object.first_name; i < object.last_name; ++i) {
        const int named = left->names[i];
        if (!mayLoad(ctx, pdf, left, named))
            return false;
        pdf_obj *value = pdf_load_object(ctx, pdf, named);
        const bool isLength = pdf_is_int(ctx, value), isStream = pdf_obj_num_is_stream(ctx, pdf, named);
        pdf_drop_obj(ctx, value);
        if (isLength && left->stored[size_t(named)].end)
            left->used[size_t(named)] = true;
        else if (!isStream)
            return false;
    }
    return true;
}

// A stream of objects stays as it is only when all of them do. What is left of another one counts as changed.
bool sortOutMembers(fz_context *ctx, pdf_document *pdf, leftover *left)
{
    for (int number = 1; number < int(left->members.size()); ++number) {
        const int used = left->members[size_t(number)];
        if (!used)
            continue;
        pdf_obj *stream = pdf_load_object(ctx, pdf, number);
        const int all = pdf_dict_get_int(ctx, stream, PDF_NAME(N));
        pdf_drop_obj(ctx, stream);
        // With an N of 100, the stream is kept if 100 members are in use. With 99 it is dropped,
        // since its bytes would bring the unused one into the new file. This sets the mark as well
        // as clearing it, so a mark left by findUsed doesn't count.
        left->used[size_t(number)] = used == all;
        if (used == all && !keepLength(ctx, pdf, left, number))
            return false;
    }
    for (int number = 1; number < int(left->used.size()); ++number) {
        if (!left->used[size_t(number)] || isChanged(ctx, pdf, number) || typeOf(ctx, pdf, number) != 'o')
            continue;
        // The stream that held this object won't be copied. From here on isChanged is true for it,
        // so copyUsed and newTable pass it over and it is left to the changes written behind.
        if (!left->used[size_t(pdf_get_xref_entry(ctx, pdf, number)->ofs)])
            pdf_xref_ensure_incremental_object(ctx, pdf, number);
    }
    return true;
}

void copyUsed(fz_context *ctx, pdf_document *pdf, fz_output *out, leftover *left)
{
    // `begin` and `end` bound the current run in the old file, and `place` is where that run
    // starts in the new one. If a run from 1000 starts at 16, an object at 1200 gets the place
    // 216.
    int64_t begin = 0, end = 0, place = 0; // neighbours are copied at once
    for (const int number : left->in_order) {
        const stored_object &object = left->stored[size_t(number)];
        if (!left->used[size_t(number)] || isChanged(ctx, pdf, number))
            continue;
        // A gap closes the run. The line feed keeps the last word of one run from growing together
        // with the first number of the next. At the first object the run is still empty, so
        // nothing but the line feed is written.
        if (object.begin != end) {
            kw_pdf_copy_bytes(ctx, pdf, out, begin, end - begin);
            fz_write_byte(ctx, out, '\n');
            place = fz_tell_output(ctx, out);
            begin = object.begin;
        }
        left->places[size_t(number)] = place + object.begin - begin;
        end = object.end;
    }
    // The last run has no gap behind it to set off its copying.
    kw_pdf_copy_bytes(ctx, pdf, out, begin, end - begin);
    fz_write_byte(ctx, out, '\n');
}

void appendNumber(fz_context *ctx, fz_buffer *table, int64_t number, int bytes)
{
    // Highest byte first; `bytes` is already one less inside the loop. For 258 in two bytes, the
    // shift by 8 gives 1 and the shift by 0 gives 2.
    while (bytes-- > 0)
        fz_append_byte(ctx, table, int(number >> 8 * bytes & 255));
}

void appendDigits(fz_context *ctx, fz_buffer *table, int64_t number, int digits)
{
    // Filled from the right, with zeros in front: 1234 in 5 digits becomes 01234. At most 10
    // digits fit, and the number must not have more than `digits`.
    char text[10];
    for (int i = digits; i-- > 0; number /= 10)
        text[i] = char('0' + number % 10);
    fz_append_data(ctx, table, text, size_t(digits));
}

// The table of the copied objects, in the form that the document's other tables have.
fz_buffer *newTable(fz_context *ctx, pdf_document *pdf, const leftover *left, int64_t own_place)
{
    const int count = int(left->used.size());
    const bool packed = pdf->has_xref_streams;
    fz_buffer *table = fz_new_buffer(ctx, size_t(count + 1) * 20);
    // A packed table is an object itself and gets one more entry, numbered `count`, with its own
    // place.
    fz_try(ctx) for (int number = 0; number < count + packed; ++number)
    {
        const int64_t place = number < count ? left->places[size_t(number)] : own_place;
        // No entry is taken for number 0, for unused objects and for changed ones; with a place of
        // 0 they are all entered as free.
        const pdf_xref_entry *entry = number && number < count && left->used[size_t(number)]
                && !isChanged(ctx, pdf, number)
            ? pdf_get_xref_entry(ctx, pdf, number)
            : nullptr;
        const bool member = entry && entry->type == 'o';
        const int neverAgain = 65535, generation = entry ? entry->gen : place ? 0 : neverAgain;
        // Nine bytes an entry, in the widths that writePackedTable declares. A member has its
        // stream's number and its index there, which MuPDF keeps in `gen`: 12 and 3 give a 2, then
        // 12 in six bytes, then 3 in two.
        if (packed) {
            appendNumber(ctx, table, member ? 2 : place ? 1 : 0, 1);
            appendNumber(ctx, table, member ? entry->ofs : place, 6);
            appendNumber(ctx, table, generation, 2);
        } else {
            // Readers find plain entries by counting, so each must have exactly 20 bytes: 10
            // digits, a space, 5 digits and the 4 characters at the end.
            appendDigits(ctx, table, place, 10);
            fz_append_byte(ctx, table, ' ');
            appendDigits(ctx, table, generation, 5);
            fz_append_string(ctx, table, place ? " n \n" : " f \n");
        }
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, table);
        fz_rethrow(ctx);
    }
    return table;
}

void writePackedTable(fz_context *ctx, fz_output *out, int number, pdf_obj *trailer, fz_buffer *table)
{
    fz_buffer *packed = kw_new_deflated(ctx, table->data, table->len);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, trailer, PDF_NAME(Type), PDF_NAME(XRef));
        pdf_dict_put(ctx, trailer, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        pdf_dict_put_int(ctx, trailer, PDF_NAME(Length), int64_t(packed->len));
        // The table's own number is the highest, so the size is one more.
        pdf_dict_put_int(ctx, trailer, PDF_NAME(Size), number + 1);
        pdf_obj *widths = pdf_dict_put_array(ctx, trailer, PDF_NAME(W), 3);
        for (const int width : { 1, 6, 2 })
            pdf_array_push_int(ctx, widths, width);
        fz_write_printf(ctx, out, "%d 0 obj\n", number);
        pdf_print_obj(ctx, out, trailer, 1, 0);
        fz_write_string(ctx, out, "\nstream\n");
        fz_write_buffer(ctx, out, packed);
        fz_write_string(ctx, out, "\nendstream\nendobj\n");
    }
    fz_always(ctx) fz_drop_buffer(ctx, packed);
    fz_catch(ctx) fz_rethrow(ctx);
}

void writePlainTable(fz_context *ctx, fz_output *out, int size, pdf_obj *trailer, fz_buffer *table)
{
    pdf_dict_put_int(ctx, trailer, PDF_NAME(Size), size);
    fz_write_printf(ctx, out, "xref\n0 %d\n", size);
    fz_write_buffer(ctx, out, table);
    fz_write_string(ctx, out, "trailer\n");
    pdf_print_obj(ctx, out, trailer, 1, 0);
    fz_write_byte(ctx, out, '\n');
}

// Answers where it stands.
int64_t writeTable(fz_context *ctx, pdf_document *pdf, fz_output *out, const leftover *left)
{
    // Taken before anything is written, as both the packed table's own entry and "startxref" need
    // the place where it begins.
    const int64_t place = fz_tell_output(ctx, out);
    fz_buffer *table = newTable(ctx, pdf, left, place);
    pdf_obj *trailer = nullptr;
    fz_var(trailer);
    fz_try(ctx)
    {
        trailer = pdf_new_dict(ctx, pdf, 9);
        // Only these keys are taken over. A link to an earlier table would give a place in the old
        // file, which means nothing in the new one.
        for (pdf_obj *key : { PDF_NAME(Root), PDF_NAME(Info), PDF_NAME(ID), PDF_NAME(Encrypt) })
            if (pdf_obj *value = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), key))
                pdf_dict_put(ctx, trailer, key, value);
        (pdf->has_xref_streams ? writePackedTable : writePlainTable)(
            ctx, out, int(left->used.size()), trailer, table);
        fz_write_printf(ctx, out, "startxref\n%ld\n%%%%EOF\n", place);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, trailer);
        fz_drop_buffer(ctx, table);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return place;
}

// Nothing is written yet: what fails here may still be saved in the other way. Reading an object can show
// that the whole file is damaged.
bool findLeftover(fz_context *ctx, pdf_document *pdf, leftover *left)
{
    bool found = false;
    fz_var(found);
    fz_try(ctx)
    {
        const size_t count = size_t(pdf_xref_len(ctx, pdf));
        left->stored.resize(count);
        left->used.resize(count);
        left->members.resize(count);
        left->places.resize(count);
        found = findStored(ctx, pdf, left) && findUsed(ctx, pdf, left) && sortOutMembers(ctx, pdf, left);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "the document is written anew: %s", fz_caught_message(ctx));
        found = false;
    }
    return found;
}

} // namespace

bool kw_pdf_write_leftover(fz_context *ctx, pdf_document *pdf, fz_output *out)
{
    return kw_pdf_is_in_order(ctx, pdf) && kw_with_new<leftover>(ctx, [=](leftover *left) {
        // Asked a second time because loading objects in between may have made MuPDF repair the
        // file, and then the places found are no longer those of its table.
        if (!findLeftover(ctx, pdf, left) || !kw_pdf_is_in_order(ctx, pdf))
            return false;
        // A version of 17 is written as 1.7. The four high bytes in the comment line tell other
        // programs that the file is binary. From here on a failure raises instead of answering
        // false.
        fz_write_printf(ctx, out, "%%PDF-%d.%d\n%%\xe2\xe3\xcf\xd3\n", pdf->version / 10, pdf->version % 10);
        copyUsed(ctx, pdf, out, left);
        // The argument is evaluated first, so the table of the copied objects is complete before
        // the changes are appended.
        kw_pdf_append_changes(ctx, pdf, out, writeTable(ctx, pdf, out, left), &left->used);
        return true;
    });
}

void kw_pdf_copy_bytes(fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t offset, int64_t length)
{
    const int file = kw_steady_descriptor(pdf->file);
    if (file >= 0)
        return kw_write_from_file(ctx, out, file, offset, size_t(length));
    unsigned char block[1 << 14];
    fz_seek(ctx, pdf->file, offset, SEEK_SET);
    while (length > 0) {
        const size_t got = fz_read(ctx, pdf->file, block, size_t(std::min<int64_t>(length, sizeof block)));
        // Without this, a file shorter than expected would keep the loop going forever, as
        // `length` would no longer shrink.
        if (!got)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the document's file ends early");
        fz_write_data(ctx, out, block, got);
        length -= int64_t(got);
    }
}

void kw_pdf_follow(
    fz_context *ctx, pdf_obj *object, int first, std::vector<bool> *used, std::vector<int> *open)
{
    const int number = pdf_is_indirect(ctx, object) ? pdf_to_num(ctx, object) : 0;
    if (number) {
        // `used` starts at `first`: with a `first` of 50, object 53 has the index 3, while `open`
        // gets the 53.
        if (number >= first && size_t(number - first) < used->size() && !(*used)[size_t(number - first)]) {
            (*used)[size_t(number - first)] = true;
            open->push_back(number);
        }
        // Stops at the reference: the checks below would resolve it and walk on into the named
        // object. So the recursion goes only as deep as one object is nested.
        return;
    }
    for (int i = 0; pdf_is_array(ctx, object) && i < pdf_array_len(ctx, object); ++i)
        kw_pdf_follow(ctx, pdf_array_get(ctx, object, i), first, used, open);
    for (int i = 0; pdf_is_dict(ctx, object) && i < pdf_dict_len(ctx, object); ++i)
        kw_pdf_follow(ctx, pdf_dict_get_val(ctx, object, i), first, used, open);
}
