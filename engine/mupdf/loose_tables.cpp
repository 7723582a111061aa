// Tables that MuPDF reads and others give up: these look for the objects from the file's first byte to its
// last, and take for one whatever looks like it, inside of attachments, too.
#include "engine/mupdf/places.h"

#include <algorithm>
#include <cctype>
#include <cstring>

namespace {

// Serves twice: as the overlap of the pieces in hidesLaterObject, and as the distance within which
// comesLater takes two places for the same object.
const size_t mostOdd = 64; // bytes between the words before an object

int64_t readDigits(fz_context *ctx, fz_stream *file) // -1: there are none
{
    int64_t number = -1;
    // Eighteen digits fit into an int64_t without overflow; a longer number is cut there and its
    // other digits stay unread.
    for (int i = 0; i < 18 && isdigit(fz_peek_byte(ctx, file)); ++i)
        number = std::max<int64_t>(number, 0) * 10 + fz_read_byte(ctx, file) - '0';
    return number;
}

// Takes an int so that the -1 at the file's end can be passed in; it is not blank, which ends
// skipBlanks.
bool isBlank(int byte) { return byte == ' ' || byte == '\r' || byte == '\n' || byte == '\t'; }

void skipBlanks(fz_context *ctx, fz_stream *file)
{
    while (isBlank(fz_peek_byte(ctx, file)))
        fz_read_byte(ctx, file);
}

// Letters that match are consumed even when the word as a whole does not, so after false the
// stream may stand inside the word.
bool readWord(fz_context *ctx, fz_stream *file, const char *word)
{
    while (*word && fz_peek_byte(ctx, file) == (unsigned char)*word) {
        fz_read_byte(ctx, file);
        ++word;
    }
    return !*word;
}

// "0000000017 00000 n" and two bytes that end the line.
bool isRow(const unsigned char *row)
{
    const auto isDigit = [](unsigned char byte) { return isdigit(byte) != 0; };
    return std::all_of(row, row + 10, isDigit) && row[10] == ' ' && std::all_of(row + 11, row + 16, isDigit)
        && row[16] == ' ' && (row[17] == 'n' || row[17] == 'f') && isBlank(row[18]) && isBlank(row[19]);
}

// Answers the number behind the last object; -1 for one that is written otherwise than all programs expect.
int64_t readTable(fz_context *ctx, fz_stream *file)
{
    int64_t end = 0;
    if (!readWord(ctx, file, "xref") || !isBlank(fz_peek_byte(ctx, file)))
        return -1;
    for (skipBlanks(ctx, file); isdigit(fz_peek_byte(ctx, file)); skipBlanks(ctx, file)) {
        const int64_t first = readDigits(ctx, file);
        // Exactly one space may part the two numbers: at a second one readDigits finds no digit
        // and answers -1, which fails below.
        if (!readWord(ctx, file, " "))
            return -1;
        const int64_t count = readDigits(ctx, file);
        if (first < 0 || count < 0 || !isBlank(fz_peek_byte(ctx, file)))
            return -1;
        skipBlanks(ctx, file);
        unsigned char row[20];
        for (int64_t i = 0; i < count; ++i)
            if (fz_read(ctx, file, row, sizeof row) != sizeof row || !isRow(row))
                return -1;
        // Parts "0 6" and "10 2" give 12. An empty part does not raise the end, whatever number it
        // begins with.
        end = std::max(end, count ? first + count : 0);
    }
    return readWord(ctx, file, "trailer") ? end : -1;
}

// The value must stand in the dictionary itself; a reference to a number does not count.
bool isNumber(fz_context *ctx, pdf_obj *dict, pdf_obj *key, int64_t least)
{
    pdf_obj *value = pdf_dict_get(ctx, dict, key);
    return !pdf_is_indirect(ctx, value) && pdf_is_int(ctx, value) && pdf_to_int64(ctx, value) >= least;
}

bool isTableStream(fz_context *ctx, pdf_document *pdf, int64_t at)
{
    int number = 0, generation = 0, lost = 0;
    int64_t stream = 0;
    fz_seek(ctx, pdf->file, at, SEEK_SET);
    // Looks at the first byte before parsing, so that only what can begin with an object number
    // reaches the parser.
    if (!isdigit(fz_peek_byte(ctx, pdf->file)))
        return false;
    pdf_obj *dict = pdf_parse_ind_obj(ctx, pdf, pdf->file, &number, &generation, &stream, &lost);
    const bool is = stream && pdf_name_eq(ctx, pdf_dict_get(ctx, dict, PDF_NAME(Type)), PDF_NAME(XRef));
    pdf_drop_obj(ctx, dict);
    return is;
}

bool isStrict(fz_context *ctx, pdf_document *pdf, int64_t at, pdf_obj *trailer)
{
    fz_seek(ctx, pdf->file, at, SEEK_SET);
    // A table stream's rows are not checked here; its 1 only asks for a Size of at least 1. A
    // plain table with objects 0 to 5 gives 6, so a Size of 5 fails.
    const int64_t end = fz_peek_byte(ctx, pdf->file) == 'x' ? readTable(ctx, pdf->file)
        : isTableStream(ctx, pdf, at)                       ? 1
                                                            : -1;
    const auto has = [&](pdf_obj *key) { return pdf_dict_get(ctx, trailer, key) != nullptr; };
    return end >= 0 && isNumber(ctx, trailer, PDF_NAME(Size), std::max<int64_t>(end, 1))
        && (!has(PDF_NAME(Prev)) || isNumber(ctx, trailer, PDF_NAME(Prev), 1))
        && (!has(PDF_NAME(XRefStm))
            || (isNumber(ctx, trailer, PDF_NAME(XRefStm), 1)
                && isTableStream(ctx, pdf, pdf_to_int64(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(XRefStm))))))
        && (!has(PDF_NAME(Encrypt)) || pdf_is_dict(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Encrypt))))
        && pdf_is_indirect(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Root)))
        && pdf_is_dict(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Root)));
}

// The file's last words say where its last table stands.
bool hasStrictEnd(fz_context *ctx, pdf_document *pdf)
{
    const char mark[] = "startxref";
    unsigned char tail[1024];
    const int64_t begin = std::max<int64_t>(pdf->file_size - int64_t(sizeof tail), 0);
    fz_seek(ctx, pdf->file, begin, SEEK_SET);
    const unsigned char *end = tail + fz_read(ctx, pdf->file, tail, sizeof tail);
    // find_end takes the last mark within the final 1024 bytes. The cast gives both ends of the
    // range one type, which the template needs.
    const unsigned char *at = std::find_end(
        tail, const_cast<unsigned char *>(end), mark, mark + strlen(mark));
    if (at == end)
        return false;
    fz_seek(ctx, pdf->file, begin + (at - tail) + int64_t(strlen(mark)), SEEK_SET);
    skipBlanks(ctx, pdf->file);
    const bool fits = readDigits(ctx, pdf->file) == pdf->startxref;
    skipBlanks(ctx, pdf->file);
    return fits && readWord(ctx, pdf->file, "%%EOF");
}

// Follows the sections as they were chained, each trailer's Prev giving the place of the next, and
// stops at the first that is not strict.
bool areStrict(fz_context *ctx, pdf_document *pdf)
{
    int64_t at = pdf->startxref;
    bool strict = hasStrictEnd(ctx, pdf);
    for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections && strict; ++i) {
        pdf_obj *trailer = pdf->xref_sections[i].trailer;
        strict = isStrict(ctx, pdf, at, trailer);
        at = pdf_to_int64(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Prev)));
    }
    return strict;
}

// ---- what looks like an object ----

// Back over what stands before `end`.
template <class Kind>
const unsigned char *skipBack(const unsigned char *begin, const unsigned char *end, Kind is)
{
    // Looks at the byte before `end`, so the result is the first byte of the run, or `end` itself
    // when nothing fits.
    while (end > begin && is(end[-1]))
        --end;
    return end;
}

// Where its number begins, before the word at `at`; null when there is none. Some programs take "4.0" for 4.
const unsigned char *findNumber(const unsigned char *begin, const unsigned char *at)
{
    // strchr also finds the zero that ends its string, hence the test for a zero byte.
    const auto isDigit = [](unsigned char byte) { return isdigit(byte) || (byte && strchr("+-.", byte)); };
    const auto isSpace = [](unsigned char byte) { return byte <= ' '; };
    // The first round passes the generation, the second the object number: in "12 0 obj" it ends
    // at the 1. "endobj" gives null, as a letter stands before "obj".
    for (int i = 0; i < 2; ++i) {
        const unsigned char *end = skipBack(begin, at, isSpace);
        at = skipBack(begin, end, isDigit);
        if (at == end)
            return nullptr;
    }
    return at;
}

// A table stream is an object too, and need not be listed in any table. Without this check it
// could pass for a later object.
bool isTable(fz_context *ctx, const pdf_document *pdf, int64_t place)
{
    bool is = place == pdf->startxref;
    for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections && !is; ++i)
        for (pdf_obj *key : { PDF_NAME(Prev), PDF_NAME(XRefStm) })
            is = is || place == pdf_to_int64(ctx, pdf_dict_get(ctx, pdf->xref_sections[i].trailer, key));
    return is;
}

// The last one of a number counts for them.
bool comesLater(fz_context *ctx, pdf_document *pdf, const unsigned char *text, int64_t place)
{
    // atoi stops at the blank behind the number, and reads "4.0" as 4.
    const int number = atoi(reinterpret_cast<const char *>(text));
    // With a known place of 1000, a find at 1010 is the same object and one at 5000 comes later. A
    // number outside the table has 0, so a find beyond byte 64 counts.
    const int64_t known = number > 0 && number < pdf_xref_len(ctx, pdf) ? kw_pdf_place_of(ctx, pdf, number)
                                                                        : 0;
    return place > known + int64_t(mostOdd) && !isTable(ctx, pdf, place);
}

bool hidesLaterObject(fz_context *ctx, pdf_document *pdf)
{
    const char word[] = "obj";
    const size_t length = strlen(word);
    unsigned char piece[1 << 15];
    // Each step is 32768 - 64 = 32704 bytes, so the last 64 bytes are read again and a heading cut
    // at the end of a piece can be found in the next.
    for (int64_t from = 0;; from += int64_t(sizeof piece - mostOdd)) {
        fz_seek(ctx, pdf->file, from, SEEK_SET);
        const size_t count = fz_read(ctx, pdf->file, piece, sizeof piece);
        const unsigned char *const end = piece + count;
        for (const unsigned char *at = piece; (at = std::search(at, end, word, word + length)) != end; ++at) {
            const unsigned char *number = findNumber(piece, at);
            if (number && comesLater(ctx, pdf, number, from + (number - piece)))
                return true;
        }
        // A short piece is the file's last. When the file ends exactly with a full piece, one more
        // round reads the rest.
        if (count < sizeof piece)
            return false;
    }
}

} // namespace

// The order saves work: a repaired file skips the check of its tables, and the search through the
// whole file runs only when it was repaired or its tables are not strict. The position of
// pdf->file is not restored.
bool kw_pdf_is_searched_otherwise(fz_context *ctx, pdf_document *pdf, bool repaired)
{
    return (repaired || !areStrict(ctx, pdf)) && hidesLaterObject(ctx, pdf);
}
