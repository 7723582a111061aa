/*
 * Writes a document anew with its objects packed into compressed streams. Objects are taken by
 * number: those with streams go out at once, the others wait in the Writer until 200 are together
 * or none is left. Each one's Place is noted on the way, and the table made of these is written as
 * the last stream. Places are positions in `out`, so the file has to begin where that begins.
 */
#include "engine/pdf/packed_file.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/font_bytes.h"
#include "engine/fitz/packed_image.h"

#include <string>
#include <vector>

namespace {

// The values go into the table as they are, so their order matters.
enum Kind { IS_FREE, STANDS_ALONE, IS_PACKED }; // as the table has them

struct Place {
    Kind kind = IS_FREE;
    int64_t first = 0; // where it stands, or the number of the stream that has it
    int second = 0;    // its place there
};

struct Writer {
    fz_output *out;
    // Its size is also the next new number. Those never written stay free.
    std::vector<Place> places; // of all objects, by their numbers
    std::vector<int> waiting;  // the objects of the next stream
    std::string heads, bodies; // what it says of them, and they themselves
};

const size_t most = 200; // in one stream: who needs one of them unpacks them all

void addPrinted(fz_context *ctx, pdf_obj *object, std::string *text)
{
    kw_with(ctx, fz_new_buffer(ctx, 256), fz_drop_buffer, [=](fz_buffer *bytes) {
        kw_with(ctx, fz_new_output_with_buffer(ctx, bytes), fz_drop_output, [=](fz_output *out) {
            pdf_print_obj(ctx, out, object, 1, 0);
            // Closing brings what is still held back into the buffer, which is read right after.
            fz_close_output(ctx, out);
        });
        text->append(reinterpret_cast<const char *>(bytes->data), bytes->len).append(1, '\n');
    });
}

void writeStream(fz_context *ctx, Writer *writer, int number, pdf_obj *dict, const fz_buffer *bytes)
{
    // Noted before anything is written, as the place is where the line with the number begins.
    writer->places[size_t(number)] = { STANDS_ALONE, fz_tell_output(ctx, writer->out), 0 };
    // Set from the bytes at hand, whatever the dictionary said. They are written as they are, so
    // its filters must fit them.
    pdf_dict_put_int(ctx, dict, PDF_NAME(Length), int64_t(bytes->len));
    fz_write_printf(ctx, writer->out, "%d 0 obj\n", number);
    pdf_print_obj(ctx, writer->out, dict, 1, 0);
    fz_write_string(ctx, writer->out, "\nstream\n");
    fz_write_data(ctx, writer->out, bytes->data, bytes->len);
    fz_write_string(ctx, writer->out, "\nendstream\nendobj\n");
}

// With a new number, behind all others.
template <class Fill>
void writeOwnStream(
    fz_context *ctx, Writer *writer, pdf_document *pdf, const std::string &bytes, const Fill &fill)
{
    // The caller has to add the place for the new stream first; this takes the last one.
    const int number = int(writer->places.size()) - 1;
    kw_with(ctx, kw_new_deflated(ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size()),
        fz_drop_buffer, [=](const fz_buffer *packed) {
            kw_with(ctx, pdf_new_dict(ctx, pdf, 8), pdf_drop_obj, [=](pdf_obj *dict) {
                pdf_dict_put(ctx, dict, PDF_NAME(Filter), PDF_NAME(FlateDecode));
                fill(dict);
                writeStream(ctx, writer, number, dict, packed);
            });
        });
}

void writeWaiting(fz_context *ctx, Writer *writer, pdf_document *pdf)
{
    if (writer->waiting.empty())
        return;
    // The stream gets the number that is next, so this comes before its own place is added. With
    // places 0 to 9, the objects refer to stream 10, each with its position in it.
    for (size_t i = 0; i < writer->waiting.size(); ++i)
        writer->places[size_t(writer->waiting[i])] = { IS_PACKED, int64_t(writer->places.size()), int(i) };
    writer->places.emplace_back();
    // Where the bodies begin, taken before they are appended. Objects 3 and 7, the first 25 bytes
    // long, give the head "3 0 7 25 " and so 9.
    const int64_t first = int64_t(writer->heads.size());
    writer->heads += writer->bodies;
    writeOwnStream(ctx, writer, pdf, writer->heads, [=](pdf_obj *dict) {
        pdf_dict_put(ctx, dict, PDF_NAME(Type), PDF_NAME(ObjStm));
        pdf_dict_put_int(ctx, dict, PDF_NAME(N), int64_t(writer->waiting.size()));
        pdf_dict_put_int(ctx, dict, PDF_NAME(First), first);
    });
    writer->waiting.clear();
    writer->heads.clear();
    writer->bodies.clear();
}

void writeObject(fz_context *ctx, Writer *writer, pdf_document *pdf, int number)
{
    // Number 0 and free objects keep the place they began with, which is free.
    if (pdf_get_xref_entry(ctx, pdf, number)->type == 'f' || !number)
        return;
    kw_with(ctx, pdf_load_object(ctx, pdf, number), pdf_drop_obj, [=](pdf_obj *object) {
        // An object with a stream can't stand within another stream. Its bytes are copied raw,
        // still packed as they were.
        if (pdf_obj_num_is_stream(ctx, pdf, number))
            return kw_with(ctx, pdf_load_raw_stream_number(ctx, pdf, number), fz_drop_buffer,
                [=](const fz_buffer *bytes) { writeStream(ctx, writer, number, object, bytes); });
        writer->waiting.push_back(number);
        writer->heads.append(std::to_string(number)).append(1, ' ');
        // The offset counts from the first body and must be taken before this one is appended.
        writer->heads.append(std::to_string(writer->bodies.size())).append(1, ' ');
        addPrinted(ctx, object, &writer->bodies);
    });
    if (writer->waiting.size() >= most)
        writeWaiting(ctx, writer, pdf);
}

// The free ones form a chain, which ends where it begins.
std::string tableOf(const std::vector<Place> &places)
{
    // One byte for the kind, eight for the place, two for the rest, as the widths in
    // kw_pdf_write_packed say.
    const size_t row = 11;
    std::string table(places.size() * row, '\0');
    size_t next = 0;
    // Backwards, so that each free one knows the next. With 0, 4 and 7 free, 7 leads to 0, 4 to 7
    // and 0 to 4.
    for (size_t i = places.size(); i-- > 0;) {
        const Place &place = places[i];
        const uint64_t first = place.kind == IS_FREE ? next : uint64_t(place.first);
        kw_put_number(&table, i * row, unsigned(place.kind), 1);
        kw_put_number(&table, i * row + 1, unsigned(first >> 32), 4);
        kw_put_number(&table, i * row + 5, unsigned(first), 4);
        // For a packed object its position in the stream, for others 0, except number 0, which has
        // 65535.
        kw_put_number(&table, i * row + 9, i ? unsigned(place.second) : 0xffff, 2);
        if (place.kind == IS_FREE)
            next = i;
    }
    return table;
}

} // namespace

void kw_pdf_write_packed(fz_context *ctx, pdf_document *pdf, fz_output *out)
{
    kw_with_new<Writer>(ctx, [=](Writer *writer) {
        const int count = pdf_xref_len(ctx, pdf);
        writer->out = out;
        writer->places.resize(size_t(count));
        // The bytes above 127 in the second line tell other programs that the file is binary.
        fz_write_string(ctx, out, "%PDF-1.7\n%\xc2\xb5\xc2\xb6\n");
        for (int number = 0; number < count; ++number)
            writeObject(ctx, writer, pdf, number);
        // The last ones, fewer than 200. It has to come before the table, which needs their
        // places.
        writeWaiting(ctx, writer, pdf);
        const int64_t start = fz_tell_output(ctx, out);
        // The table lists itself too, so its place is added before it is made. Nothing is written
        // in between, so the position stays right.
        writer->places.push_back({ STANDS_ALONE, start, 0 });
        writer->heads = tableOf(writer->places);
        writeOwnStream(ctx, writer, pdf, writer->heads, [=](pdf_obj *dict) {
            pdf_dict_put(ctx, dict, PDF_NAME(Type), PDF_NAME(XRef));
            pdf_dict_put_int(ctx, dict, PDF_NAME(Size), int64_t(writer->places.size()));
            pdf_obj *const widths = pdf_dict_put_array(ctx, dict, PDF_NAME(W), 3);
            for (const int width : { 1, 8, 2 })
                pdf_array_push_int(ctx, widths, width);
            // What the trailer would say stands in this dictionary; keys that the document lacks
            // are left out.
            for (pdf_obj *key : { PDF_NAME(Root), PDF_NAME(Info), PDF_NAME(ID) })
                if (pdf_obj *const value = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), key))
                    pdf_dict_put(ctx, dict, key, value);
        });
        fz_write_printf(ctx, out, "startxref\n%ld\n%%%%EOF\n", start);
    });
}
