/*
 * Cuts the text of a PDF file into words: names, numbers, strings, brackets and plain words.
 * kw_pdf_read_word skips blanks and comments, then fills the caller's token and leaves the text
 * right behind the word. Names and plain words are kept as a keyed sum, not as text, so that they
 * can be compared with what kw_pdf_sum_of gives for a known word. Regular characters first go
 * through a quick reading of eight bytes at a time, and byte by byte where that declines; both
 * have to arrive at the same sums.
 */
#include "engine/fitz/pdf_words.h"

#include <cctype>
#include <string>
#include <sys/random.h>
#include <utility>

namespace {

// Gathers bytes into words of eight, the first byte lowest, and folds each full one into the
// token's sum. Either call add() for each byte and then finish(), or addAll() alone, which
// finishes by itself.
class Summing {
public:
    explicit Summing(kw_pdf_token *one)
        : token(one)
    {
        token->length = 0;
        token->sum = kw_pdf_sum_key * uint64_t(token->kind); // a name is no word with another letter
    }
    void add(int byte)
    {
        word |= uint64_t(byte) << 8 * (token->length & 7);
        if (!(++token->length & 7))
            token->sum = kw_pdf_add_sum(token->sum, std::exchange(word, 0));
        // Names that agree up to this length share their beginning, whatever follows; finish()
        // gives shorter ones their whole sum instead.
        if (token->length == kw_pdf_longest_name)
            token->beginning = kw_pdf_add_sum(token->sum, word);
    }
    void finish()
    {
        // The length goes in last, since a word padded with zero bytes would otherwise have the
        // sum of the shorter one.
        token->sum = kw_pdf_add_sum(kw_pdf_add_sum(token->sum, word), token->length);
        if (token->length < kw_pdf_longest_name)
            token->beginning = token->sum;
    }
    // Does all this for less than the longest name, where as many bytes can be read.
    void addAll(const unsigned char *bytes, size_t length)
    {
        for (; token->length + 8 <= length; token->length += 8) {
            memcpy(&word, bytes + token->length, 8);
            token->sum = kw_pdf_add_sum(token->sum, word);
        }
        // Reads eight bytes even where fewer or none are left, hence the need for spare ones. Of
        // 11 bytes the loop takes 8, and the mask keeps 3 of these. For a multiple of 8 the mask
        // is 0, and finish() adds an empty word just as it does after add().
        memcpy(&word, bytes + token->length, 8);
        word &= (uint64_t(1) << 8 * (length & 7)) - 1;
        token->length = length;
        finish();
    }

private:
    kw_pdf_token *token;
    uint64_t word = 0;
};

int digitOf(int byte) { return isdigit(byte) ? byte - '0' : isxdigit(byte) ? tolower(byte) - 'a' + 10 : -1; }

bool beginsNumber(int byte) { return unsigned(byte - '+') < 15 && byte != ','; }

// By 7.3.3. What only begins so is odd: others take it for another number, or for none.
void readNumber(std::string_view word, kw_pdf_token *token)
{
    static const double units[] = { 1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9 };
    const ptrdiff_t mostDigits = 18, mostAfterPoint = 9;
    const bool isNegative = word[0] == '-', isSigned = isNegative || word[0] == '+';
    const char *at = word.data() + isSigned, *const end = word.data() + word.size(), *const begin = at;
    uint64_t digits = 0;
    for (; at != end && unsigned(*at - '0') < 10; ++at)
        digits = digits * 10 + unsigned(*at - '0');
    const bool isWhole = at == end;
    const char *const point = isWhole || *at != '.' ? at : at++;
    for (; at != end && unsigned(*at - '0') < 10; ++at)
        digits = digits * 10 + unsigned(*at - '0');
    // For "12.50" digits is 1250, after is 2 and count is 4, which gives 1250 / 100 = 12.5.
    // Without a point the difference is -1, so it is raised to 0.
    const ptrdiff_t after = std::max<ptrdiff_t>(at - point - 1, 0), count = point - begin + after;
    token->value = double(digits) / units[std::min(after, mostAfterPoint)];
    // So many digits may have overflowed the sum above, or there is no unit for them, so the text
    // is converted anew.
    if (count >= mostDigits || after > mostAfterPoint)
        token->value = strtod(std::string(begin, at).c_str(), nullptr);
    token->is_odd = at != end || !count || (isWhole && token->value > INT32_MAX);
    token->has_letters = token->is_odd && word.find_first_not_of("0123456789+-.") != word.npos;
    // Stays -1 unless the word is digits alone, and few enough to be exact: "7" can be an object
    // number, "+7" and "7." cannot.
    token->number = !isWhole || isSigned || count >= mostDigits ? -1 : int64_t(digits);
    token->value = isNegative ? -token->value : token->value;
    token->is_number = true;
}

// As many bytes more can be read.
bool hasControls(const unsigned char *bytes, size_t length)
{
    const uint64_t each = ~uint64_t(0) / 255;
    uint64_t found = 0;
    for (size_t i = 0; i < length; i += 8) {
        uint64_t word = 0;
        memcpy(&word, bytes + i, 8);
        const uint64_t here = length - i < 8 ? (uint64_t(1) << 8 * (length - i)) - 1 : ~uint64_t(0);
        // The top bit of a byte stays set where the byte is below 32: 5 - 32 borrows, 65 - 32 does
        // not. A borrow can mark the next higher byte wrongly, but only above a real find, so the
        // answer as a whole holds.
        found |= (word - each * ' ') & ~word & each * 128 & here;
    }
    return found;
}

// Answers false where it takes more.
bool readShort(kw_pdf_text &text, kw_pdf_token *token)
{
    const unsigned char *const bytes = text.wideAhead(kw_pdf_longest_name + 8), *at = bytes;
    if (!bytes)
        return false;
    const unsigned char *const last = bytes + std::min(text.left(), kw_pdf_longest_name);
    while (at != last && kw_pdf_kind_of(char(*at)) == KW_PDF_REGULAR && *at != '#')
        ++at;
    token->length = size_t(at - bytes);
    // Nothing has been skipped yet, so readRegular can start again from the same place.
    if (token->length == kw_pdf_longest_name || (at != last && *at == '#'))
        return false;
    text.skip(token->length);
    token->has_letters = token->kind == KW_PLAIN_WORD;
    if (token->kind == KW_PLAIN_WORD && beginsNumber(*bytes))
        readNumber({ reinterpret_cast<const char *>(bytes), token->length }, token);
    else
        Summing(token).addAll(bytes, size_t(at - bytes));
    token->has_strays = token->kind == KW_NAME && hasControls(bytes, token->length);
    return true;
}

// The slow way decodes #xx in names, so that /A#42 and /AB get one sum and one length. A # without
// two hexadecimal digits counts as itself.
void readRegular(kw_pdf_text &text, kw_pdf_token *token)
{
    if (readShort(text, token))
        return;
    Summing sum(token);
    std::string word;
    for (int byte = text.peek(); kw_pdf_is_regular(byte); byte = text.peek()) {
        text.next();
        if (token->kind == KW_NAME && byte == '#') {
            const std::string_view code = text.ahead(2);
            const int high = code.size() == 2 ? digitOf((unsigned char)code[0]) : -1,
                      low = code.size() == 2 ? digitOf((unsigned char)code[1]) : -1;
            if (high >= 0 && low >= 0) {
                byte = high * 16 + low;
                text.skip(2);
            }
        }
        sum.add(byte);
        if (token->kind == KW_PLAIN_WORD && word.size() < kw_pdf_longest_name)
            word += char(byte);
    }
    sum.finish();
    token->has_letters = !word.empty();
    if (!word.empty() && beginsNumber(word[0]))
        readNumber(word, token);
}

// Stops in front of the '>', which the caller takes.
bool hasOtherThanDigits(kw_pdf_text &text) // up to the end of the string
{
    bool has = false;
    text.pass([&has](unsigned char byte) {
        has = has || (byte != '>' && !isxdigit(byte) && !kw_pdf_is_blank(byte));
        return byte == '>';
    });
    return has;
}

// Starts behind the opening parenthesis. Nested pairs count, so "(a(b)c)" ends at the last one;
// the byte after a backslash is passed unseen, so "\)" closes nothing. Without a closing one it
// runs to the end of the text.
void passString(kw_pdf_text &text)
{
    const auto counts = [](unsigned char byte) { return (byte & ~1) == '(' || byte == '\\'; }; // or ')'
    for (int depth = 1; depth && text.pass(counts);) {
        const int byte = text.next();
        if (byte == '\\')
            text.next();
        else
            depth += byte == '(' ? 1 : -1;
    }
}

} // namespace

// The key is odd, so multiplying by it keeps different kinds apart. If the system gives no random
// bytes, it is 1.
uint64_t kw_pdf_new_sum_key()
{
    uint64_t random = 0;
    return getrandom(&random, sizeof random, 0) ? random | 1 : 1;
}

// Takes a name without its slash and with any #xx already decoded. It goes byte by byte because
// nothing is known to be readable behind the word.
uint64_t kw_pdf_sum_of(kw_pdf_word_kind kind, std::string_view word)
{
    kw_pdf_token token;
    token.kind = kind;
    Summing sum(&token);
    for (const char byte : word)
        sum.add((unsigned char)byte);
    sum.finish();
    return token.sum;
}

void kw_pdf_skip_blanks(kw_pdf_text &text, bool to_end) // and comments
{
    for (int byte = text.peek();; byte = text.peek()) {
        if (byte == '%' && to_end && text.ahead(kw_pdf_file_end.size()) == kw_pdf_file_end)
            return;
        // Takes the end of the line too; the '\n' of a "\r\n" then goes as a blank.
        if (byte == '%')
            while (byte != '\r' && byte != '\n' && byte != EOF)
                byte = text.next();
        else if (kw_pdf_is_blank(byte))
            text.next();
        else
            return;
    }
}

bool kw_pdf_read_word(kw_pdf_text &text, kw_pdf_token *token)
{
    int byte = text.peek();
    if (byte == ' ' || byte == '\n') { // mostly that is all
        text.next();
        byte = text.peek();
    }
    if (byte == '%' || kw_pdf_is_blank(byte)) {
        kw_pdf_skip_blanks(text, false);
        byte = text.peek();
    }
    token->place = text.place();
    token->number = -1;
    token->sum = 0;
    token->is_number = token->is_odd = token->has_letters = token->has_strays = false;
    if (kw_pdf_is_regular(byte)) {
        const std::string_view last = "endobj"; // often the next object follows without a blank
        // Made at the first call and kept, so kw_pdf_sum_key must be set before and not change
        // afterwards.
        static const uint64_t endobj = kw_pdf_sum_of(KW_PLAIN_WORD, last);
        token->kind = KW_PLAIN_WORD;
        // Splits "endobj12 0 obj" into endobj and 12, which readRegular would take for one word.
        if (byte == 'e' && text.ahead(last.size()) == last) {
            token->sum = endobj;
            token->length = last.size();
            text.skip(last.size());
        } else {
            readRegular(text, token);
        }
        return true;
    }
    text.next();
    token->kind = byte == '[' ? KW_OPEN_LIST
        : byte == ']'         ? KW_CLOSE_LIST
        : byte == EOF         ? KW_NO_WORD
                              : KW_STRAY;
    if (byte == '/') {
        token->kind = KW_NAME;
        readRegular(text, token);
    } else if (byte == '(') {
        token->kind = KW_STRING;
        passString(text);
    } else if (byte == '<' || byte == '>') {
        const bool twice = text.peek() == byte;
        token->kind = !twice ? byte == '<' ? KW_DIGITS : KW_STRAY
            : byte == '<'    ? KW_OPEN_DICT
                             : KW_CLOSE_DICT;
        if (twice)
            text.next();
        else if (byte == '<') {
            token->has_strays = hasOtherThanDigits(text);
            text.next();
        }
    }
    return byte != EOF;
}
