/*
 * Writes numbers, rectangles, attributes and escaped text to the end of a buffer. Numbers are
 * formed digit by digit in a small array on the stack and appended in one go; attributes and
 * rectangles are built on them, and text goes through one character at a time.
 */
#include "engine/ofd/write/xml_text.h"

#include "engine/fitz/xml_characters.h"

#include <cmath>
#include <cstring>

// Answers the end of the number, which has a blank behind it.
static char *writeNumber(char *at, double number, int decimals)
{
    static const double powers[] = { 1, 10, 100, 1e3, 1e4, 1e5, 1e6, 1e7 };
    // Written as a negation so that NaN, for which every comparison fails, becomes 0 as well. The
    // limit also keeps the product within 64 bits: 1e10 times 1e7 is 1e17.
    if (!(std::fabs(number) < 1e10))
        number = 0;
    int64_t value = std::llround(number * powers[decimals]);
    // Drops zeros at the end: 1.5 with 3 decimals is 1500, then 15 with one decimal left.
    while (decimals > 0 && value % 10 == 0) {
        value /= 10;
        --decimals;
    }
    if (value < 0)
        *at++ = '-';
    uint64_t rest = uint64_t(value < 0 ? -value : value);
    char digits[24];
    int count = 0;
    // Goes on past the last digit until one stands before the point: 0.05 is 5 with two decimals
    // and gives 5, 0, 0, written backwards as "0.05". A plain 0 still gets its one digit.
    while (rest || count <= decimals) {
        digits[count++] = char('0' + rest % 10);
        rest /= 10;
    }
    while (count > 0) {
        if (count == decimals)
            *at++ = '.';
        *at++ = digits[--count];
    }
    *at++ = ' ';
    return at;
}

void ofd_put_number(fz_context *ctx, fz_buffer *out, double number, int decimals)
{
    char text[40];
    fz_append_data(ctx, out, text, size_t(writeNumber(text, number, decimals) - text));
}

void ofd_put_numbers(fz_context *ctx, fz_buffer *out, std::initializer_list<float> numbers, int decimals)
{
    // Room for eight numbers, so no list may be longer.
    char text[8 * 40], *end = text;
    for (const float number : numbers)
        end = writeNumber(end, double(number), decimals);
    fz_append_data(ctx, out, text, size_t(end - text));
}

void ofd_put_rectangle(fz_context *ctx, fz_buffer *out, fz_rect rect)
{
    const fz_point corners[] = { { rect.x0, rect.y0 }, { rect.x1, rect.y0 }, { rect.x1, rect.y1 },
        { rect.x0, rect.y1 } };
    for (const fz_point &corner : corners) {
        fz_append_string(ctx, out, &corner == corners ? "M " : "L ");
        ofd_put_numbers(ctx, out, { corner.x, corner.y });
    }
    fz_append_byte(ctx, out, 'C');
}

void ofd_put_attribute(
    fz_context *ctx, fz_buffer *out, const char *name, std::initializer_list<float> numbers, int decimals)
{
    fz_append_byte(ctx, out, ' ');
    fz_append_string(ctx, out, name);
    fz_append_string(ctx, out, "=\"");
    ofd_put_numbers(ctx, out, numbers, decimals);
    // The blank behind the last number becomes the closing quote, so the list must hold at least
    // one number.
    out->data[out->len - 1] = '"';
}

void ofd_put_attribute(fz_context *ctx, fz_buffer *out, const char *name, int number)
{
    char text[64];
    const int length = snprintf(text, sizeof text, " %s=\"%d\"", name, number);
    fz_append_data(ctx, out, text, size_t(length));
}

int ofd_xml_character(int character)
{
    // Line ends are not kept here; ofd_put_escaped() writes them before it gets this far.
    const bool endsLine = character == '\r' || character == '\n';
    return kw_xml_allows(character) && !endsLine ? character : 0xfffd;
}

void ofd_put_character(fz_context *ctx, fz_buffer *out, int character)
{
    switch (character) {
    case '&':
        fz_append_string(ctx, out, "&amp;");
        break;
    case '<':
        fz_append_string(ctx, out, "&lt;");
        break;
    case '>':
        fz_append_string(ctx, out, "&gt;");
        break;
    case '"':
        fz_append_string(ctx, out, "&quot;");
        break;
    case '\'':
        fz_append_string(ctx, out, "&apos;");
        break;
    default:
        fz_append_rune(ctx, out, ofd_xml_character(character));
    }
}

void ofd_put_escaped(fz_context *ctx, fz_buffer *out, const char *text)
{
    while (*text) {
        int character;
        text += fz_chartorune(&character, text);
        // A pair of CR and LF makes one line end: the first is skipped and the second written.
        if (character == '\r' && *text == '\n')
            continue;
        if (character == '\r' || character == '\n') // one that stays one in attributes, too
            fz_append_string(ctx, out, "&#10;");
        else
            ofd_put_character(ctx, out, character);
    }
}
