/*
 * Looks for dictionaries with two different values for one key, in two ways. The thorough one lets
 * MuPDF's lexer split the stream and writes the words into one text in a uniform form, where keys
 * and values are compared when their dictionary closes. The quick one goes over the bytes itself,
 * keeps only hashes of the keys, and answers KW_GLANCE_UNCLEAR as soon as it meets something it
 * does not judge. It is a template over its source, a stream that may raise or a text that cannot.
 * Both keep a stack of open levels.
 */
#include "engine/fitz/twin_keys.h"

#include "engine/fitz/pdf_bytes.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace {

// Offsets and not pointers, as the text grows and moves while words are added. They hold until the
// outermost level closes, when the text is cleared.
struct entry { // where it stands in the text
    size_t key, value, end;
};

struct level { // a dictionary or a list that is still open
    bool is_dict, awaits_key;
    std::vector<entry> entries;
};

struct reading {
    pdf_lexbuf word;
    std::string text; // of the object, in one form however it was written
    std::vector<level> open;
    bool long_too, twins;
};

// Called after every word, so that the value of the last key grows until the next key comes. Words
// of inner levels reach the outer entry when the inner level has closed.
void closeEntry(reading *all)
{
    if (!all->open.empty() && !all->open.back().entries.empty())
        all->open.back().entries.back().end = all->text.size();
}

// The token comes first, so 1 and 1.0 stay different, while (ab) and <6162> both become a string
// token and 2:ab. The length before a string keeps its bytes from being taken for the words that
// follow.
void addWord(reading *all, pdf_token token)
{
    const pdf_lexbuf &word = all->word;
    all->text += char(token);
    if (token == PDF_TOK_INT)
        all->text += std::to_string(word.i);
    else if (token == PDF_TOK_REAL)
        all->text += std::to_string(word.f);
    else if (token == PDF_TOK_STRING)
        all->text += std::to_string(word.len) + ':' + std::string(word.scratch, word.len);
    else if (token == PDF_TOK_NAME || token == PDF_TOK_KEYWORD)
        all->text += word.scratch;
    all->text += ' ';
}

// A page without such an entry has that of the pages above it, but for some programs it is there and is
// nothing.
bool isLostToOthers(std::string_view key, std::string_view value)
{
    const char *inherited[] = { "MediaBox", "CropBox", "Rotate", "Resources" };
    // A value may be empty, when the dictionary ends right after a key. The substr takes off the
    // token before the name and the blank behind it.
    return !value.empty() && value[0] == char(PDF_TOK_NULL)
        && std::any_of(std::begin(inherited), std::end(inherited),
            [&](const char *name) { return key.substr(1, key.size() - 2) == name; });
}

bool hasTwins(const reading *all, std::vector<entry> &entries)
{
    const size_t longest = 127, besides = 2; // of a name; its token and a blank
    const std::string_view text = all->text;
    const auto keyOf = [&](const entry &one) { return text.substr(one.key, one.value - one.key); };
    const auto valueOf = [&](const entry &one) { return text.substr(one.value, one.end - one.value); };
    if (std::any_of(entries.begin(), entries.end(),
            [&](const entry &one) { return isLostToOthers(keyOf(one), valueOf(one)); }))
        return true;
    // Sorted by key alone. That is enough for the search below: if not all values of one key are
    // equal, some two neighbours among them differ.
    std::sort(
        entries.begin(), entries.end(), [&](const entry &a, const entry &b) { return keyOf(a) < keyOf(b); });
    return std::adjacent_find(entries.begin(), entries.end(), [&](const entry &a, const entry &b) {
        return keyOf(a) == keyOf(b) && valueOf(a) != valueOf(b)
            && (all->long_too || keyOf(a).size() < longest + besides);
    }) != entries.end();
}

void readWord(reading *all, pdf_token token)
{
    const bool ends = token == PDF_TOK_CLOSE_DICT || token == PDF_TOK_CLOSE_ARRAY;
    level *inside = all->open.empty() ? nullptr : &all->open.back();
    const size_t begin = all->text.size();
    // The check comes before the pop, which destroys the entries, and before the closing word is
    // added, which belongs to the value in the level above.
    if (ends && inside) {
        all->twins = all->twins || hasTwins(all, inside->entries);
        all->open.pop_back();
    }
    addWord(all, token);
    if (!ends && inside && inside->is_dict) {
        if (inside->awaits_key && token == PDF_TOK_NAME)
            inside->entries.push_back({ begin, all->text.size(), all->text.size() });
        // After a key, whatever comes next begins its value, even a name; from then on the next
        // name is a key. In /A 1 0 R /B the words 0 and R change nothing, and /B is the next key.
        inside->awaits_key = !inside->awaits_key || token != PDF_TOK_NAME;
    }
    closeEntry(all);
    if (token == PDF_TOK_OPEN_DICT || token == PDF_TOK_OPEN_ARRAY)
        all->open.push_back({ token == PDF_TOK_OPEN_DICT, true, {} });
    if (all->open.empty())
        all->text.clear();
}

void readAll(fz_context *ctx, fz_stream *stream, reading *all, bool in_first)
{
    int heads = 0;
    // One find settles the answer, so the rest is not read.
    while (!all->twins) {
        const pdf_token token = pdf_lex(ctx, stream, &all->word);
        heads += token == PDF_TOK_OBJ;
        const bool ends = token == PDF_TOK_EOF
            || (in_first
                && (token == PDF_TOK_ERROR || token == PDF_TOK_ENDOBJ || token == PDF_TOK_STREAM
                    || token == PDF_TOK_STARTXREF || heads > 1));
        if (ends)
            return;
        readWord(all, token);
        // Only a dictionary ends the search here; after a list it goes on to the end of the
        // object.
        if (in_first && all->open.empty() && token == PDF_TOK_CLOSE_DICT)
            return;
    }
}

// ---- at a glance ----

bool isBlank(int byte) { return byte != EOF && kw_pdf_kind_of(char(byte)) == KW_PDF_BLANK; }
bool isRegular(int byte) { return byte != EOF && kw_pdf_kind_of(char(byte)) == KW_PDF_REGULAR; }

struct file_bytes {
    fz_context *ctx;
    fz_stream *stream;
    // Takes bytes straight from the stream's buffer and calls MuPDF only when that is used up,
    // which may raise.
    int next() { return stream->rp != stream->wp ? *stream->rp++ : fz_read_byte(ctx, stream); }
    int peek() { return fz_peek_byte(ctx, stream); }
    void back() { fz_unread_byte(ctx, stream); }
};

struct text_bytes { // for which no error jumps
    std::string_view text;
    size_t at;
    int next() { return at < text.size() ? (unsigned char)text[at++] : EOF; }
    int peek() const { return at < text.size() ? (unsigned char)text[at] : EOF; }
    // Only after a byte was really taken: next() does not move at the end of the text.
    void back() { --at; }
};

// The keys of all open levels lie in one vector, those of the innermost last; first_key tells
// where a level's own begin. So a level needs no vector of its own.
template <class Bytes> struct glance {
    struct level {
        bool is_dict, awaits_key;
        size_t first_key;
    };
    Bytes bytes;
    std::vector<level> open;
    std::vector<size_t> keys; // their hashes: what only looks like a twin is looked at closely
    char word[100];
    size_t length; // of the word, of which less may be kept
    bool after_zero;
};

template <class Bytes> int skipBlanks(Bytes &bytes)
{
    int byte = bytes.next();
    while (isBlank(byte))
        byte = bytes.next();
    return byte;
}

// Takes a first byte that is already read and gives back the one that ends the word. The length
// counts on beyond the room in `word`, which is how callers notice a word that was cut.
template <class Bytes> void readWord(glance<Bytes> *all, int byte)
{
    for (all->length = 0; isRegular(byte); byte = all->bytes.next())
        if (all->length++ < sizeof all->word)
            all->word[all->length - 1] = char(byte);
    if (byte != EOF)
        all->bytes.back();
}

template <class Bytes> bool isWord(const glance<Bytes> *all, const char *word)
{
    return all->length == strlen(word) && memcmp(all->word, word, all->length) == 0;
}

// What follows is false when it is not as usual.

template <class Bytes> bool skipString(Bytes &bytes)
{
    for (int depth = 1; depth > 0;) {
        const int byte = bytes.next();
        // The byte after a backslash is swallowed in the condition itself, so escaped parentheses
        // don't count. In (a(b)\)c) the depth goes 1, 2, 1, and the last parenthesis makes it 0.
        if (byte == EOF || (byte == '\\' && bytes.next() == EOF))
            return false;
        depth += int(byte == '(') - int(byte == ')');
    }
    return true;
}

template <class Bytes> bool skipDigits(Bytes &bytes)
{
    int byte = bytes.next();
    while (byte != '>' && byte != EOF)
        byte = bytes.next();
    return byte == '>';
}

template <class Bytes> bool readName(glance<Bytes> *all)
{
    readWord(all, all->bytes.next());
    // With # a name can be written in several ways, and hashes of the raw bytes would not show
    // that two are the same. The length is tested first, since memchr must not go beyond `word`.
    if (all->length > sizeof all->word || memchr(all->word, '#', all->length))
        return false;
    auto *inside = all->open.empty() ? nullptr : &all->open.back();
    if (inside && inside->is_dict && inside->awaits_key)
        all->keys.push_back(std::hash<std::string_view>()({ all->word, all->length }));
    // A name is either a key, after which a value is due, or a value, after which a key is due. In
    // lists the flag has no effect.
    if (inside)
        inside->awaits_key = !inside->awaits_key;
    return true;
}

template <class Bytes> bool openLevel(glance<Bytes> *all, bool is_dict)
{
    all->open.push_back({ is_dict, true, all->keys.size() });
    return true;
}

template <class Bytes> bool closeLevel(glance<Bytes> *all, bool is_dict)
{
    if (all->open.empty() || all->open.back().is_dict != is_dict)
        return false;
    const auto begin = all->keys.begin() + ptrdiff_t(all->open.back().first_key);
    // Sorts only the keys of this level; they are then taken off, so that those of the level above
    // are last again. Equal hashes of different names merely lead to a closer look.
    std::sort(begin, all->keys.end());
    const bool once = std::adjacent_find(begin, all->keys.end()) == all->keys.end();
    all->keys.erase(begin, all->keys.end());
    all->open.pop_back();
    return once;
}

// A reference ends with an R.
template <class Bytes> bool readPlainWord(glance<Bytes> *all, int byte, bool after_zero)
{
    // A byte that readNext has no case for and that is not regular gives an empty word, and so an
    // unclear answer.
    readWord(all, byte);
    const bool isInDict = !all->open.empty() && all->open.back().is_dict;
    all->after_zero = isWord(all, "0");
    const size_t kept = std::min(all->length, sizeof all->word);
    return all->length > 0 && all->length <= sizeof all->word && !memchr(all->word, '#', kept)
        && (!memchr(all->word, 'R', kept) || (after_zero && isWord(all, "R")))
        && !(isWord(all, "null") && isInDict); // it may hide what a page inherits
}

template <class Bytes> bool readNext(glance<Bytes> *all, int byte)
{
    Bytes &bytes = all->bytes;
    // Cleared for every word, so that only a 0 directly before counts.
    const bool afterZero = std::exchange(all->after_zero, false);
    if (byte == '/')
        return readName(all);
    if (byte == ']')
        return closeLevel(all, false);
    if (byte == '>')
        return bytes.next() == '>' && closeLevel(all, true);
    // What follows is a value or part of one, so a key is due after it. This is set before a new
    // level opens, and thus holds for the outer one when the inner has closed.
    if (!all->open.empty())
        all->open.back().awaits_key = true;
    if (byte == '[')
        return openLevel(all, false);
    if (byte == '(')
        return skipString(bytes);
    if (byte == '<' && bytes.peek() != '<')
        return skipDigits(bytes);
    if (byte == '<')
        return bytes.next() == '<' && openLevel(all, true);
    return readPlainWord(all, byte, afterZero);
}

template <class Bytes>
kw_pdf_glance readAtGlance(glance<Bytes> *all, bool in_first, std::vector<size_t> *begins)
{
    for (;;) {
        const int byte = skipBlanks(all->bytes);
        // Only a text has `at`, and only there `begins` is given. Each word outside all
        // dictionaries and lists adds a place, so 1 0 obj gives three.
        if constexpr (std::is_same_v<Bytes, text_bytes>)
            if (all->open.empty())
                begins->push_back(all->bytes.at - 1);
        if (byte != EOF && !readNext(all, byte))
            return KW_GLANCE_UNCLEAR;
        const bool ends = byte == EOF
            || (in_first && isRegular(byte)
                && (isWord(all, "endobj") || isWord(all, "stream") || isWord(all, "startxref")));
        if (ends)
            return all->open.empty() ? KW_GLANCE_NO_TWINS : KW_GLANCE_UNCLEAR;
        // The outermost level has closed. After a dictionary the thorough search stops here as
        // well; after a list it would go on, so anything but endobj is unclear.
        if (in_first && all->open.empty() && (byte == '>' || byte == ']')) {
            readWord(all, skipBlanks(all->bytes));
            return isWord(all, "endobj") ? KW_GLANCE_PLAIN
                : byte == '>'            ? KW_GLANCE_NO_TWINS
                                         : KW_GLANCE_UNCLEAR;
        }
    }
}

} // namespace

bool kw_pdf_has_twin_keys(fz_context *ctx, fz_stream *stream, bool in_first, bool long_too)
{
    // An error in MuPDF jumps past destructors, so everything that owns memory lives in this one
    // object, which fz_always deletes.
    const auto all = new reading{};
    all->long_too = long_too;
    bool twins = false;
    fz_var(twins);
    pdf_lexbuf_init(ctx, &all->word, PDF_LEXBUF_SMALL);
    fz_try(ctx)
    {
        readAll(ctx, stream, all, in_first);
        twins = all->twins;
    }
    fz_always(ctx)
    {
        pdf_lexbuf_fin(ctx, &all->word);
        delete all;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return twins;
}

kw_pdf_glance kw_pdf_glance_over(std::string_view text, std::vector<size_t> *begins)
{
    glance<text_bytes> all = {};
    all.bytes = { text, 0 };
    // With in_first false the whole text is read, and KW_GLANCE_PLAIN is never the answer.
    return readAtGlance(&all, false, begins);
}

kw_pdf_glance kw_pdf_glance_at(fz_context *ctx, fz_stream *stream, bool in_first)
{
    static thread_local glance<file_bytes> all; // keeps its room: files have thousands of objects
    kw_pdf_glance result = KW_GLANCE_UNCLEAR;
    fz_var(result);
    all.bytes = { ctx, stream };
    // An earlier call may have ended in the middle, by an unclear answer or an error, and left
    // levels and keys behind. Clearing keeps their memory.
    all.open.clear();
    all.keys.clear();
    all.after_zero = false;
    fz_try(ctx) result = readAtGlance(&all, in_first, nullptr);
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}
