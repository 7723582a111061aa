#include "engine/fitz/pdf_walk.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <memory>
#include <utility>

namespace {

const struct {
    uint64_t obj = kw_pdf_sum_of(KW_PLAIN_WORD, "obj"), endobj = kw_pdf_sum_of(KW_PLAIN_WORD, "endobj"),
             stream = kw_pdf_sum_of(KW_PLAIN_WORD, "stream"),
             endstream = kw_pdf_sum_of(KW_PLAIN_WORD, "endstream"),
             xref = kw_pdf_sum_of(KW_PLAIN_WORD, "xref"), trailer = kw_pdf_sum_of(KW_PLAIN_WORD, "trailer"),
             startxref = kw_pdf_sum_of(KW_PLAIN_WORD, "startxref"), r = kw_pdf_sum_of(KW_PLAIN_WORD, "R"),
             f = kw_pdf_sum_of(KW_PLAIN_WORD, "f");
} kw_pdf_words;

// ---- values ----

struct Facts { // that the entries of an object's dictionary tell
    int64_t length = -1, length_holder = 0, count = -1, first = -1, size = -1, file_length = -1;
    int64_t before = 1, beside = 1; // where other tables stand
    bool is_pack = false, is_outside = false, is_linearized = false;
    bool is_filtered = false, is_flate = false, has_parameters = false;
};

class Value {
public:
    Value(const kw_pdf_tables &listed, kw_pdf_findings *found)
        : tables(listed)
        , findings(found)
    {
    }

    Facts facts;
    int64_t head = 0; // where the next object begins, should it end with the word for that
    bool long_twins = false;

    // Of that object; 0: of a trailer. Answers the last word: of an object of the file the one behind it.
    // What does not count is only passed.
    kw_pdf_token read(kw_pdf_text &text, int64_t number, bool is_object, bool counts)
    {
        const int64_t begin = text.place();
        describes = number && number == tables.info;
        all = twins = long_twins = false;
        kw_pdf_token last = readOnce(text, is_object, counts);
        if (twins || long_twins) { // then their values are compared
            text.go(begin);
            all = true;
            long_twins = false;
            last = readOnce(text, is_object, counts);
        }
        return last;
    }

    bool isWhole() const { return open.empty(); }

private:
    struct Level {
        bool is_dict, awaits_key;
        size_t first; // of its pairs
        uint64_t sum;
    };
    struct Pair {
        uint64_t key, beginning, value;
        int64_t named; // the object that is its value
        int words;     // of the value
        bool is_text;
    };
    struct Number {
        int64_t value, place;
    };

    kw_pdf_token readOnce(kw_pdf_text &text, bool is_object, bool counts)
    {
        facts = {};
        open.clear();
        pairs.clear();
        key = nullptr;
        numbers[0] = numbers[1] = { -1, 0 };
        kw_pdf_token token;
        while (kw_pdf_read_word(text, &token, all)) {
            if (token.kind == KW_PLAIN_WORD && endsObject(token))
                break;
            take(token, counts);
            if (token.kind == KW_DIGITS && text.place() - token.place > shortest)
                findings->strings.push_back({ token.place, text.place() });
            if (!is_object && open.empty())
                break;
        }
        return token;
    }

    bool endsObject(const kw_pdf_token &token)
    {
        if (token.number >= 0 || token.length < 3)
            return false;
        if (token.sum == kw_pdf_words.obj)
            head = numbers[0].place;
        for (const uint64_t word : { kw_pdf_words.endobj, kw_pdf_words.stream, kw_pdf_words.endstream,
                 kw_pdf_words.xref, kw_pdf_words.trailer, kw_pdf_words.startxref })
            if (token.sum == word)
                return true;
        return token.sum == kw_pdf_words.obj && numbers[0].value >= 0;
    }

    void take(const kw_pdf_token &token, bool counts)
    {
        switch (token.kind) {
        case KW_OPEN_DICT:
        case KW_OPEN_LIST:
            if (open.size() == deepest)
                findings->ambiguous = true;
            else
                open.push_back({ token.kind == KW_OPEN_DICT, true, pairs.size(), uint64_t(token.kind) });
            break;
        case KW_CLOSE_DICT:
            while (open.size() > 1 && !open.back().is_dict) // was not closed
                addValue(close(counts));
            [[fallthrough]];
        case KW_CLOSE_LIST:
            if (!open.empty())
                addValue(close(counts));
            break;
        case KW_NAME:
            findings->long_names = findings->long_names || (counts && token.length > kw_pdf_longest_name);
            if (!open.empty() && open.back().is_dict && open.back().awaits_key)
                return addKey(token);
            [[fallthrough]];
        default:
            if (key && open.size() == 1)
                learn(token);
            const bool isReference = token.sum == kw_pdf_words.r;
            // An object that is nothing but a name leads on for one program, and nowhere for another.
            if (counts && isReference && (open.empty() || !fits(numbers[0].value, numbers[1].value)))
                findings->ambiguous = true;
            // Behind a value only a key may stand. Some programs leave such a word out.
            if (counts && !isReference && token.number < 0 && !open.empty() && open.back().is_dict
                && open.back().awaits_key)
                findings->careless = true;
            addValue(token.sum, isReference ? numbers[0].value : 0,
                token.kind == KW_STRING || token.kind == KW_DIGITS);
        }
        numbers[0] = numbers[1];
        numbers[1] = { token.number, token.place };
    }

    // A name leads to an object with its generation, or nowhere (7.3.10).
    bool fits(int64_t number, int64_t generation) const
    {
        const int64_t highest = 8388607; // C.2
        if (number >= int64_t(tables.objects.size()) && number <= highest)
            findings->named = std::max(findings->named, number);
        if (number <= 0 || number >= int64_t(tables.objects.size()))
            return true;
        const kw_pdf_listed &object = tables.objects[size_t(number)];
        return !object.place || generation == (object.pack ? 0 : object.generation);
    }

    void addKey(const kw_pdf_token &token)
    {
        Level &level = open.back();
        level.awaits_key = false;
        pairs.push_back({ token.sum, token.beginning, 0, 0, 0, false });
        if (open.size() == 1)
            key = findKey(token);
        numbers[0] = numbers[1] = { -1, 0 };
    }

    void addValue(uint64_t sum, int64_t named = 0, bool is_text = false)
    {
        if (open.empty())
            return;
        Level &level = open.back();
        level.awaits_key = true;
        if (!all)
            return;
        if (!level.is_dict || pairs.size() == level.first) {
            level.sum = kw_pdf_add_sum(level.sum, sum);
            return;
        }
        Pair &pair = pairs.back();
        pair.value = kw_pdf_add_sum(pair.value, sum);
        pair.named = ++pair.words == 3 ? named : 0;
        pair.is_text = pair.words == 1 && is_text;
    }

    // Of two values (7.3.7) one program takes this, another that. Nobody sees it where they say the same, or
    // are texts that only describe the document: what leads further may be a part of pages, too.
    void noteTwins(const Pair &one, const Pair &other)
    {
        static const uint64_t words[] = { kw_pdf_sum_of(KW_NAME, "Title"), kw_pdf_sum_of(KW_NAME, "Author"),
            kw_pdf_sum_of(KW_NAME, "Subject"), kw_pdf_sum_of(KW_NAME, "Keywords"),
            kw_pdf_sum_of(KW_NAME, "Creator"), kw_pdf_sum_of(KW_NAME, "Producer"),
            kw_pdf_sum_of(KW_NAME, "CreationDate"), kw_pdf_sum_of(KW_NAME, "ModDate") };
        if (describes && one.is_text && other.is_text
            && std::count(std::begin(words), std::end(words), one.key))
            findings->careless = true;
        else if (one.named > 0 && other.named > 0)
            findings->twins.emplace_back(one.named, other.named);
        else
            findings->ambiguous = true;
    }

    uint64_t close(bool counts)
    {
        const Level level = open.back();
        uint64_t sum = level.sum;
        const auto begin = pairs.begin() + ptrdiff_t(level.first), end = pairs.end();
        for (auto pair = begin; pair != end && all; ++pair)
            sum += kw_pdf_add_sum(pair->key, pair->value);
        const auto differ = [this](const Pair &a, const Pair &b) {
            return a.beginning == b.beginning && (!all || a.value != b.value);
        };
        if (counts && end - begin > 1) {
            std::sort(begin, end, [](const Pair &a, const Pair &b) {
                return a.beginning != b.beginning ? a.beginning < b.beginning : a.key < b.key;
            });
            for (auto pair = std::adjacent_find(begin, end, differ); pair != end;
                 pair = std::adjacent_find(pair + 1, end, differ)) {
                const bool isSame = pair->key == pair[1].key;
                twins = twins || isSame;
                long_twins = long_twins || !isSame;
                if (all && isSame)
                    noteTwins(*pair, pair[1]);
            }
        }
        pairs.resize(level.first);
        open.pop_back();
        return kw_pdf_add_sum(sum, uint64_t(level.is_dict));
    }

    struct Key { // of the entries that say how an object is to be read
        uint64_t sum;
        int64_t Facts::*number;
        bool Facts::*is;            // it is there
        bool Facts::*has = nullptr; // this value
        uint64_t value = 0;
    };
    const Key *findKey(const kw_pdf_token &token)
    {
        const auto name = [](const char *text) { return kw_pdf_sum_of(KW_NAME, text); };
        static const Key all[] = { { name("Length"), &Facts::length, nullptr },
            { name("N"), &Facts::count, nullptr }, { name("First"), &Facts::first, nullptr },
            { name("Size"), &Facts::size, nullptr }, { name("L"), &Facts::file_length, nullptr },
            { name("Prev"), &Facts::before, nullptr }, { name("XRefStm"), &Facts::beside, nullptr },
            { name("F"), nullptr, &Facts::is_outside },
            { name("Linearized"), nullptr, &Facts::is_linearized },
            { name("DecodeParms"), nullptr, &Facts::has_parameters },
            { name("DP"), nullptr, &Facts::has_parameters },
            { name("Filter"), nullptr, &Facts::is_filtered, &Facts::is_flate, name("FlateDecode") },
            { name("Type"), nullptr, nullptr, &Facts::is_pack, name("ObjStm") } };
        for (const Key &each : all)
            if (token.sum == each.sum) {
                if (each.is)
                    facts.*each.is = true;
                return &each;
            }
        return nullptr;
    }

    void learn(const kw_pdf_token &value)
    {
        if (key->number) {
            facts.*key->number = numbers[1].value < 0 ? value.number : -1; // more than one word is no number
            if (key->number == &Facts::length && value.sum == kw_pdf_words.r)
                facts.length_holder = numbers[0].value;
        } else if (key->has) {
            facts.*key->has = value.sum == key->value;
        }
    }

    static const size_t deepest = 1000;
    static const int64_t shortest = 99;
    const kw_pdf_tables &tables;
    kw_pdf_findings *findings;
    std::vector<Level> open;
    std::vector<Pair> pairs;
    Number numbers[2] = {};   // the last two words, where they are some
    const Key *key = nullptr; // whose value follows
    bool all = false;         // the values are summed up, too
    bool twins = false, describes = false;
};

// ---- the file ----

// "0000000017 00000 n" and two bytes that end the line.
bool isRow(std::string_view row)
{
    const auto isDigit = [](char byte) { return byte >= '0' && byte <= '9'; };
    return row.size() == 20 && std::all_of(row.begin(), row.begin() + 10, isDigit) && row[10] == ' '
        && std::all_of(row.begin() + 11, row.begin() + 16, isDigit) && row[16] == ' '
        && (row[17] == 'n' || row[17] == 'f') && kw_pdf_is_blank(row[18]) && kw_pdf_is_blank(row[19]);
}

class Walk {
public:
    Walk(const kw_pdf_read &read, int64_t length, const kw_pdf_tables &listed, kw_pdf_findings *found)
        : size(length)
        , text(read, length)
        , tables(listed)
        , findings(found)
        , value(listed, found)
        , seen(listed.objects.size())
    {
        found->streams.resize(seen.size());
    }

    bool run()
    {
        checkBeginning();
        kw_pdf_token token;
        int64_t numbers[2] = { -1, -1 }, begins[2] = {};
        for (behind = 0; nextWord(&token);) {
            if (token.number >= 0) {
                numbers[0] = std::exchange(numbers[1], token.number);
                begins[0] = std::exchange(begins[1], token.place);
                continue;
            }
            const int64_t begin = numbers[0] >= 0 ? begins[0] : token.place;
            if (token.sum == kw_pdf_words.obj && numbers[0] >= 0)
                readObject(numbers[0], numbers[1], begin);
            else if (token.sum == kw_pdf_words.xref || token.sum == kw_pdf_words.trailer)
                readTable(token);
            else if (token.sum == kw_pdf_words.startxref)
                readStart();
            checkSignedEnds(begin);
            numbers[0] = numbers[1] = -1;
            behind = text.place();
        }
        checkEnd();
        findMissing();
        return !text.hasFailed();
    }

private:
    // No string begins outside of an object. Acrobat goes on right behind the word for the end.
    bool nextWord(kw_pdf_token *token)
    {
        for (kw_pdf_skip_blanks(text, true); text.ahead(kw_pdf_file_end.size()) == kw_pdf_file_end;
             kw_pdf_skip_blanks(text, true))
            text.skip(kw_pdf_file_end.size());
        if (kw_pdf_is_regular(text.peek()))
            return kw_pdf_read_word(text, token);
        *token = { KW_STRAY, text.place() };
        return text.next() != EOF;
    }

    // Of what was just read.
    void checkSignedEnds(int64_t begin)
    {
        const auto end = std::upper_bound(tables.ends.begin(), tables.ends.end(), begin);
        findings->ambiguous = findings->ambiguous || (end != tables.ends.end() && *end < text.place());
    }

    // Only blanks and comments may stand between them.
    bool leadsTo(int64_t place, int64_t begin)
    {
        if (place == begin || place < behind || place > begin)
            return place == begin;
        const int64_t here = text.place();
        text.go(place);
        kw_pdf_skip_blanks(text);
        const bool leads = text.place() == begin;
        text.go(here);
        return leads;
    }

    bool isTable(int64_t begin)
    {
        const auto found = std::upper_bound(tables.places.begin(), tables.places.end(), begin);
        if (found == tables.places.begin() || !leadsTo(found[-1], begin))
            return false;
        ++tablesSeen;
        return true;
    }

    bool wasListed(int64_t begin) const
    {
        const auto found = std::upper_bound(tables.former.begin(), tables.former.end(), begin);
        return found != tables.former.begin() && found[-1] >= behind;
    }

    void readObject(int64_t number, int64_t generation, int64_t begin)
    {
        const bool isListed = number > 0 && number < int64_t(tables.objects.size());
        const kw_pdf_listed object = isListed ? tables.objects[size_t(number)] : kw_pdf_listed();
        const bool isCurrent = object.place && !object.pack && leadsTo(object.place, begin),
                   counts = isTable(begin) || isCurrent;
        if (begin < claimed)
            findings->ambiguous = true;
        if (isCurrent) {
            seen[size_t(number)] = true;
            findings->ambiguous = findings->ambiguous || object.generation != generation;
        }
        kw_pdf_token last = value.read(text, number, true, counts);
        const Facts facts = value.facts;
        if (!atFirst++ && facts.is_linearized && facts.file_length == size)
            linearizedEnd = -1;
        const bool isHead = last.sum == kw_pdf_words.obj;
        if (last.sum == kw_pdf_words.stream)
            last = readStream(facts, counts, isCurrent ? size_t(number) : 0);
        if (isHead)
            text.go(value.head);
        else if (last.sum != kw_pdf_words.endobj && last.kind != KW_NO_WORD)
            text.go(last.place);
        if (linearizedEnd < 0)
            linearizedEnd = text.place();
        if (isCurrent && facts.is_pack)
            findings->packs.push_back({ int(number), begin, facts.count, facts.first });
        if (value.long_twins || (!counts && object.place <= begin && (object.place || !wasListed(begin))))
            findings->passed_over = text.place();
    }

    int64_t lengthIn(int64_t number)
    {
        const kw_pdf_listed object = number > 0 && number < int64_t(tables.objects.size())
            ? tables.objects[size_t(number)]
            : kw_pdf_listed();
        if (!object.place || object.pack)
            return -1;
        const int64_t here = text.place();
        kw_pdf_token found[4];
        text.go(object.place);
        const std::string_view near = text.ahead(nearby);
        kw_pdf_text head(near, 0, near.size());
        for (kw_pdf_token &word : found)
            kw_pdf_read_word(head, &word);
        text.go(here);
        return found[0].number == number && found[2].sum == kw_pdf_words.obj ? found[3].number : -1;
    }

    // Where its length does not lead to its end, it ends with the first word for that. Answers the word
    // behind it. `number`: of the object, if its tables list it.
    kw_pdf_token readStream(const Facts &facts, bool counts, size_t number)
    {
        while (text.peek() == ' ')
            text.next();
        if (text.next() == '\r' && text.peek() == '\n')
            text.next();
        const int64_t begin = text.place(),
                      length = facts.length_holder ? lengthIn(facts.length_holder) : facts.length;
        bool fits = length >= 0 && length <= size - begin;
        if (fits) {
            text.go(begin + length);
            fits = kw_pdf_ends_stream(text.ahead(16));
        }
        if (!fits)
            text.go(begin);
        else if (number && !facts.has_parameters && facts.is_filtered == facts.is_flate)
            findings->streams[number] = { begin, size_t(length), facts.is_flate };
        kw_pdf_token last = { KW_NO_WORD, begin };
        if (begin >= endlessFrom || !text.find("endstream")) { // it goes on in what is appended to the file
            endlessFrom = std::min(begin, endlessFrom);
            findings->ambiguous = findings->ambiguous || counts;
            text.go(begin);
            return last;
        }
        if (!fits && counts) {
            findings->careless = true;
            if (length > text.place() - begin)
                claimed = std::max(claimed, begin + length);
        }
        kw_pdf_read_word(text, &last);
        if (counts && (facts.is_outside || (!fits && last.sum != kw_pdf_words.endobj && !isHead(last))))
            findings->ambiguous = true;
        return last;
    }

    bool isHead(const kw_pdf_token &number)
    {
        kw_pdf_token generation, word;
        const bool is = number.number >= 0 && kw_pdf_read_word(text, &generation) && generation.number >= 0
            && kw_pdf_read_word(text, &word) && word.sum == kw_pdf_words.obj;
        text.go(number.place);
        return is;
    }

    struct Part {
        int64_t begin, end; // numbers of objects
    };

    // Of one that has the form of old. Answers whether it is as all programs expect it.
    bool readParts(
        std::vector<Part> *parts, std::vector<std::pair<int64_t, int64_t>> *rows, kw_pdf_token *token)
    {
        bool strict = kw_pdf_is_blank(text.peek());
        while (kw_pdf_read_word(text, token) && token->number >= 0) {
            const int64_t first = token->number;
            strict = text.peek() == ' ' && strict;
            const int64_t count = kw_pdf_read_word(text, token) ? token->number : -1;
            strict = count >= 0 && kw_pdf_is_blank(text.peek()) && strict;
            kw_pdf_skip_blanks(text);
            if (count > 0)
                parts->push_back({ first, first + count });
            for (int64_t i = 0; i < count; ++i) {
                const std::string_view row = text.ahead(20);
                int64_t place = 0;
                bool isFree = false;
                if (isRow(row)) {
                    isFree = row[17] == 'f';
                    for (size_t digit = 0; rows && digit < 10; ++digit)
                        place = place * 10 + row[digit] - '0';
                    text.skip(row.size());
                } else {
                    strict = false;
                    kw_pdf_read_word(text, token);
                    place = token->number;
                    if (place < 0) {
                        text.go(token->place);
                        break;
                    }
                    kw_pdf_read_word(text, token);
                    kw_pdf_read_word(text, token);
                    isFree = token->sum == kw_pdf_words.f;
                }
                if (rows)
                    rows->push_back({ first + i, isFree ? 0 : place });
            }
        }
        return strict;
    }

    // An object stands in one part of a table only (7.5.4).
    void findTwins(int64_t begin, std::vector<Part> *parts)
    {
        const int64_t here = text.place();
        std::sort(parts->begin(), parts->end(), [](Part a, Part b) { return a.begin < b.begin; });
        if (std::adjacent_find(parts->begin(), parts->end(), [](Part a, Part b) { return a.end > b.begin; })
            == parts->end())
            return;
        std::vector<std::pair<int64_t, int64_t>> rows;
        kw_pdf_token token;
        text.go(begin);
        readParts(parts, &rows, &token);
        text.go(here);
        std::sort(rows.begin(), rows.end());
        for (size_t i = 1; i < rows.size(); ++i)
            if (rows[i].first == rows[i - 1].first && rows[i].second != rows[i - 1].second)
                findings->ambiguous = true;
    }

    void readTable(const kw_pdf_token &word)
    {
        const bool counts = isTable(word.place);
        const int64_t begin = text.place();
        std::vector<Part> parts;
        bool strict = true;
        kw_pdf_token token = word;
        if (word.sum == kw_pdf_words.xref)
            strict = readParts(&parts, nullptr, &token);
        if (token.sum == kw_pdf_words.trailer)
            value.read(text, 0, false, counts);
        else
            text.go(token.place);
        if (!counts) {
            findings->passed_over = text.place();
            return;
        }
        int64_t end = 1;
        for (const Part &part : parts)
            end = std::max(end, part.end);
        if (!strict || token.sum != kw_pdf_words.trailer || value.facts.before <= 0 || value.facts.beside <= 0
            || value.facts.size < end)
            findings->loose = true;
        findTwins(begin, &parts);
    }

    void readStart()
    {
        kw_pdf_token token;
        kw_pdf_read_word(text, &token);
        start = token.number;
        while (kw_pdf_is_blank(text.peek()))
            text.next();
        hasEnd = text.ahead(kw_pdf_file_end.size()) == kw_pdf_file_end;
    }

    // Places count from the word that begins the file (7.5.2), but most programs that put something before it
    // count from the first byte.
    void checkBeginning()
    {
        const size_t header = text.ahead(1024).find("%PDF-");
        if (!header || header == std::string_view::npos || tables.repaired)
            return;
        kw_pdf_token token;
        text.go(int64_t(header) + tables.start);
        kw_pdf_read_word(text, &token);
        if (token.sum == kw_pdf_words.xref
            || (token.number >= 0 && kw_pdf_read_word(text, &token) && token.number >= 0))
            findings->ambiguous = true;
        text.go(0);
    }

    void checkEnd()
    {
        if (tables.repaired)
            return;
        findings->loose = findings->loose || !hasEnd;
        // While a linearized file has the length that it states, the table behind its first object is the
        // latest one, too (annex F).
        if (start != tables.start || tablesSeen < tables.places.size()
            || (linearizedEnd && !leadsFrom(linearizedEnd, tables.start)))
            findings->ambiguous = true;
    }

    bool leadsFrom(int64_t place, int64_t to)
    {
        int64_t ends[2] = { place, to };
        for (int64_t &end : ends) {
            text.go(end);
            kw_pdf_skip_blanks(text);
            end = text.place();
        }
        return ends[0] == ends[1];
    }

    // Objects that were not met stand within others, or nowhere.
    void findMissing()
    {
        for (size_t number = 1; number < seen.size(); ++number) {
            const kw_pdf_listed &object = tables.objects[number];
            if (seen[number] || !object.place || object.pack)
                continue;
            text.go(object.place);
            const std::string_view near = text.ahead(nearby);
            kw_pdf_text head(near, 0, near.size());
            kw_pdf_token found[3];
            for (kw_pdf_token &word : found)
                kw_pdf_read_word(head, &word);
            if ((found[0].number == int64_t(number) && found[1].number >= 0
                    && found[2].sum == kw_pdf_words.obj)
                || head.peek() == EOF) // perhaps it stands behind all that
                findings->ambiguous = true;
            else
                findings->lost = int(number);
            if (findings->ambiguous && findings->lost)
                return;
        }
    }

    static const size_t nearby = 99; // bytes: many may be said to stand behind the same blanks

    const int64_t size;
    kw_pdf_text text;
    const kw_pdf_tables &tables;
    kw_pdf_findings *findings;
    Value value;
    std::vector<bool> seen; // objects that stand where the tables say
    int64_t behind = 0;     // where the latest object or table ends
    int64_t claimed = 0;    // by the length of a stream that ends before
    int64_t endlessFrom = INT64_MAX, start = -1, linearizedEnd = 0;
    size_t tablesSeen = 0, atFirst = 0;
    bool hasEnd = false;
};

} // namespace

bool kw_pdf_ends_stream(std::string_view text)
{
    const size_t begin = text.find_first_not_of("\r\n");
    return begin <= 2 && text.substr(begin, 9) == "endstream";
}

bool kw_pdf_walk_file(
    const kw_pdf_read &read, int64_t size, const kw_pdf_tables &tables, kw_pdf_findings *findings)
{
    return Walk(read, size, tables, findings).run();
}

void kw_pdf_walk_pack(
    std::string_view text, const kw_pdf_pack &pack, const kw_pdf_tables &tables, kw_pdf_findings *findings)
{
    struct Packed {
        int64_t place, number;
        bool counts;
    };
    std::vector<Packed> all;
    std::vector<int64_t> numbers;
    kw_pdf_text heads(text, 0, size_t(std::clamp<int64_t>(pack.first, 0, int64_t(text.size()))));
    for (int64_t i = 0; i < pack.count; ++i) {
        kw_pdf_token number, place;
        if (!kw_pdf_read_word(heads, &number) || !kw_pdf_read_word(heads, &place) || number.number < 0
            || place.number < 0)
            break;
        const size_t which = size_t(number.number);
        const kw_pdf_listed object = which < tables.objects.size() ? tables.objects[which] : kw_pdf_listed();
        const bool counts = object.pack == pack.number;
        all.push_back({ pack.first + place.number, number.number, counts });
        findings->ambiguous = findings->ambiguous || (counts && object.generation != i); // 7.5.8.3
        if (counts)
            numbers.push_back(number.number);
        else if (object.place && object.place <= pack.place)
            findings->passed_over = pack.place + 1;
    }
    std::sort(numbers.begin(), numbers.end());
    if (std::adjacent_find(numbers.begin(), numbers.end()) != numbers.end())
        findings->ambiguous = true;
    std::sort(all.begin(), all.end(), [](const Packed &a, const Packed &b) { return a.place < b.place; });
    Value value(tables, findings);
    for (size_t i = 0; i < all.size(); ++i) {
        const size_t begin = size_t(std::min<int64_t>(all[i].place, int64_t(text.size())));
        const size_t end = i + 1 < all.size() ? size_t(all[i + 1].place) : text.size();
        if (!all[i].counts)
            continue;
        kw_pdf_text one(text, begin, std::clamp(end, begin, text.size()));
        kw_pdf_token last = value.read(one, all[i].number, false, true);
        if (last.number >= 0 && kw_pdf_read_word(one, &last) && kw_pdf_read_word(one, &last)
            && last.sum == kw_pdf_words.r) // as it is seen above
            findings->ambiguous = true;
        if (!value.isWhole()) // another one begins within it
            findings->ambiguous = true;
        if (value.long_twins)
            findings->passed_over = pack.place + 1;
    }
}

bool kw_pdf_hides_later_object(const kw_pdf_read &read, int64_t size, const kw_pdf_tables &tables)
{
    const size_t odd = 64; // bytes between the words before an object
    const auto isDigit = [](char byte) { return isdigit((unsigned char)byte) || byte == '.' || byte == '+'; };
    const auto isSpace = [](char byte) { return (unsigned char)byte <= ' '; };
    std::vector<unsigned char> piece(1 << 16);
    for (int64_t from = 0; from < size; from += int64_t(piece.size() - odd)) {
        const int64_t count = read(from, piece.data(), piece.size());
        const std::string_view text(
            reinterpret_cast<const char *>(piece.data()), size_t(std::max<int64_t>(count, 0)));
        for (size_t at = text.find("obj"); at != text.npos; at = text.find("obj", at + 1)) {
            size_t begin = at;
            bool isHead = true;
            for (int i = 0; i < 2; ++i) {
                while (begin && isSpace(text[begin - 1]))
                    --begin;
                const size_t end = begin;
                while (begin && isDigit(text[begin - 1]))
                    --begin;
                isHead = isHead && begin != end;
            }
            const int64_t place = from + int64_t(begin);
            const size_t number = isHead ? size_t(atoi(text.data() + begin)) : 0;
            const int64_t known = number < tables.objects.size() ? tables.objects[number].place : 0;
            if (isHead && place > known + int64_t(odd)
                && !std::binary_search(tables.places.begin(), tables.places.end(), place))
                return true;
        }
    }
    return false;
}
