/*
 * Turns the text of attributes and elements into numbers, identifiers, matrices, points and truth
 * values. Text without a readable number gives 0 instead of an error, while a fallback is used
 * only when the attribute itself is missing. ofd_parse_float also reports where it stopped, which
 * lets ofd_parse_point read on from there.
 */
#include "engine/ofd/read/values.h"

#include "engine/ofd/read/geometry.h"

#include <cmath>
#include <cstring>
#include <strings.h>

static bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
static bool isDigit(char c) { return c >= '0' && c <= '9'; }

float ofd_parse_float(const char *text, const char **end)
{
    const char *p = text;
    while (isSpace(*p))
        ++p;
    const bool negative = *p == '-';
    if (*p == '-' || *p == '+')
        ++p;
    // The digits are gathered as one whole number and the decimals are counted in exponent:
    // "12.5e1" becomes 125 with -1, then the written power makes that 0, and the result is 125.
    double value = 0;
    int exponent = 0;
    bool any = false;
    for (; isDigit(*p); ++p, any = true)
        value = value * 10 + (*p - '0');
    if (*p == '.') {
        for (++p; isDigit(*p); ++p, any = true, --exponent)
            value = value * 10 + (*p - '0');
    }
    // A lone sign or point is no number; the end goes back to the start, before any blanks that
    // were skipped.
    if (!any) {
        if (end)
            *end = text;
        return 0;
    }
    if (*p == 'e' || *p == 'E') {
        // The "e" belongs to the number only when digits follow. In "5em" the end stays at "em".
        const char *q = p + 1;
        const bool down = *q == '-';
        if (*q == '-' || *q == '+')
            ++q;
        if (isDigit(*q)) {
            // It stops growing from 1000 on, so a long row of digits cannot overflow the int; 9999
            // is the most it reaches.
            int power = 0;
            for (; isDigit(*q); ++q)
                power = power < 1000 ? power * 10 + (*q - '0') : power;
            exponent += down ? -power : power;
            p = q;
        }
    }
    static const double powers[] = { 1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9 };
    // Dividing by an exact power of ten rounds once, where multiplying by 0.1 would bring in the
    // error of 0.1 itself.
    if (exponent < 0 && exponent > -10)
        value /= powers[-exponent];
    else if (exponent)
        value *= std::pow(10.0, exponent);
    // What is larger than any page only leads arithmetic astray.
    if (!(value < 1e9))
        value = 1e9;
    if (end)
        *end = p;
    return float(negative ? -value : value);
}

float ofd_float_attribute(ofd_xml *element, const char *name, float fallback)
{
    const char *text = fz_xml_att(element, name);
    return text ? ofd_parse_float(text, nullptr) : fallback;
}

int ofd_int_attribute(ofd_xml *element, const char *name, int fallback)
{
    const char *text = fz_xml_att(element, name);
    return text ? fz_atoi(text) : fallback;
}

int ofd_name_number(const char *name)
{
    // Null and empty names give 0, the same as the name "0".
    if (!name || !name[strspn(name, "0123456789")])
        return name ? fz_atoi(name) : 0;
    // An FNV-1a hash of the bytes. Dropping two bits and setting bit 30 keeps the result positive
    // and at least 1073741824.
    uint32_t number = 2166136261u;
    for (; *name; ++name)
        number = (number ^ uint8_t(*name)) * 16777619u;
    return int(number >> 2 | 1u << 30); // beyond the numbers that documents count with
}

std::string ofd_plain_id(const char *id)
{
    std::string plain = ofd_text(id);
    plain.erase(0, plain.find_first_not_of(" \t\r\n"));
    // For text of blanks alone the first erase empties it, and npos + 1 wraps to 0, which is still
    // a valid position here.
    plain.erase(plain.find_last_not_of(" \t\r\n") + 1);
    const bool isNumber = plain.find_first_not_of("0123456789") == plain.npos;
    // Zeros alone leave an empty text, so "0" and "000" come out like a blank identifier.
    return isNumber ? plain.substr(std::min(plain.find_first_not_of('0'), plain.size())) : plain;
}

fz_matrix ofd_parse_ctm(const char *text)
{
    float v[6] = { 1, 0, 0, 1, 0, 0 };
    ofd_parse_numbers(text, v, 6);
    return fz_make_matrix(v[0], v[1], v[2], v[3], v[4], v[5]);
}

const char *ofd_parse_point(const char *text, fz_point *out)
{
    out->x = out->y = 0;
    // One comma at most is passed after each number: "10, 20 30" gives 10 and 20 and answers "30".
    // Where there is no number only blanks and a comma are passed, so a caller that loops must
    // check that the text moved on.
    for (float *value : { &out->x, &out->y }) {
        *value = ofd_parse_float(text, &text);
        while (isSpace(*text))
            ++text;
        if (*text == ',')
            ++text;
    }
    return text;
}

// Some programs write "True" and "False", and some put an element's text on a line of its own.
bool ofd_is_word(const char *text, const char *word)
{
    while (text && isSpace(*text))
        ++text;
    const size_t length = strlen(word);
    if (!text || strncasecmp(text, word, length) != 0)
        return false;
    for (text += length; isSpace(*text);)
        ++text;
    // Only blanks may follow, so "true1" is not "true".
    return !*text;
}

// Null or any other text is neither true nor false. Callers choose the default by which of the two
// they ask.
bool ofd_is_true(const char *text) { return ofd_is_word(text, "true") || ofd_is_word(text, "1"); }
bool ofd_is_false(const char *text) { return ofd_is_word(text, "false") || ofd_is_word(text, "0"); }
