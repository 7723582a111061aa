#include "engine/fitz/pdf_words.h"

#include <cctype>
#include <sys/random.h>
#include <utility>

namespace {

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
        if (token->length == kw_pdf_longest_name)
            token->beginning = kw_pdf_add_sum(token->sum, word);
    }
    void finish()
    {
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

// Answers false where it takes more.
bool readShort(kw_pdf_text &text, kw_pdf_token *token, bool all)
{
    const unsigned char *const bytes = text.wideAhead(kw_pdf_longest_name + 8), *at = bytes;
    if (!bytes)
        return false;
    const unsigned char *const last = bytes + std::min(text.left(), kw_pdf_longest_name);
    uint64_t number = 0;
    for (; at != last && *at >= '0' && *at <= '9'; ++at)
        number = number * 10 + uint64_t(*at - '0');
    const bool isNumber = token->kind == KW_PLAIN_WORD && at != bytes && at - bytes < 18
        && (at == last || kw_pdf_kind_of(char(*at)) != KW_PDF_REGULAR);
    if (isNumber && !all) {
        token->number = int64_t(number);
        token->length = size_t(at - bytes);
        text.skip(token->length);
        return true;
    }
    while (at != last && kw_pdf_kind_of(char(*at)) == KW_PDF_REGULAR && *at != '#')
        ++at;
    const size_t length = size_t(at - bytes);
    if (length == kw_pdf_longest_name || (at != last && *at == '#'))
        return false;
    token->number = isNumber ? int64_t(number) : -1;
    Summing(token).addAll(bytes, length);
    text.skip(length);
    return true;
}

void readRegular(kw_pdf_text &text, kw_pdf_token *token, bool all)
{
    if (readShort(text, token, all))
        return;
    Summing sum(token);
    bool isNumber = token->kind == KW_PLAIN_WORD;
    int64_t number = 0;
    for (int byte = text.peek(); kw_pdf_is_regular(byte); byte = text.peek()) {
        text.next();
        isNumber = isNumber && isdigit(byte) && token->length < 17;
        number = isNumber ? number * 10 + byte - '0' : -1;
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
    }
    sum.finish();
    token->number = isNumber ? number : -1;
}

void readString(kw_pdf_text &text, kw_pdf_token *token, bool all)
{
    Summing sum(token);
    for (int depth = 1, byte = text.next(); byte != EOF; byte = text.next()) {
        if (all)
            sum.add(byte);
        if (byte == '\\') {
            byte = text.next();
            if (all && byte != EOF)
                sum.add(byte);
        } else {
            depth += int(byte == '(') - int(byte == ')');
            if (!depth)
                break;
        }
    }
    sum.finish();
}

void readDigits(kw_pdf_text &text, kw_pdf_token *token, bool all)
{
    Summing sum(token);
    for (int byte = text.next(); byte != '>' && byte != EOF; byte = text.next())
        if (all)
            sum.add(byte);
    sum.finish();
}

} // namespace

uint64_t kw_pdf_new_sum_key()
{
    uint64_t random = 0;
    return getrandom(&random, sizeof random, 0) ? random | 1 : 1;
}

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
        if (byte == '%')
            while (byte != '\r' && byte != '\n' && byte != EOF)
                byte = text.next();
        else if (kw_pdf_is_blank(byte))
            text.next();
        else
            return;
    }
}

bool kw_pdf_read_word(kw_pdf_text &text, kw_pdf_token *token, bool all)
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
    if (kw_pdf_is_regular(byte)) {
        const std::string_view last = "endobj"; // often the next object follows without a blank
        static const uint64_t endobj = kw_pdf_sum_of(KW_PLAIN_WORD, last);
        token->kind = KW_PLAIN_WORD;
        if (byte == 'e' && text.ahead(last.size()) == last) {
            token->sum = endobj;
            token->length = last.size();
            text.skip(last.size());
        } else {
            readRegular(text, token, all);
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
        readRegular(text, token, all);
    } else if (byte == '(') {
        token->kind = KW_STRING;
        readString(text, token, all);
    } else if (byte == '<' || byte == '>') {
        const bool twice = text.peek() == byte;
        token->kind = !twice ? byte == '<' ? KW_DIGITS : KW_STRAY
            : byte == '<'    ? KW_OPEN_DICT
                             : KW_CLOSE_DICT;
        if (twice)
            text.next();
        else if (byte == '<')
            readDigits(text, token, all);
    }
    return byte != EOF;
}
