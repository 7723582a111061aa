#include "engine/fitz/pdf_walk.h"

#include "engine/fitz/pdf_names.h"

#include <array>
#include <string>
#include <utility>

namespace {

const struct {
    uint64_t obj = kw_pdf_sum_of(KW_PLAIN_WORD, "obj"), endobj = kw_pdf_sum_of(KW_PLAIN_WORD, "endobj"),
             stream = kw_pdf_sum_of(KW_PLAIN_WORD, "stream"),
             endstream = kw_pdf_sum_of(KW_PLAIN_WORD, "endstream"),
             xref = kw_pdf_sum_of(KW_PLAIN_WORD, "xref"), trailer = kw_pdf_sum_of(KW_PLAIN_WORD, "trailer"),
             startxref = kw_pdf_sum_of(KW_PLAIN_WORD, "startxref"), r = kw_pdf_sum_of(KW_PLAIN_WORD, "R"),
             yes = kw_pdf_sum_of(KW_PLAIN_WORD, "true"), no = kw_pdf_sum_of(KW_PLAIN_WORD, "false"),
             nothing = kw_pdf_sum_of(KW_PLAIN_WORD, "null");
} kw_pdf_words;

uint64_t name(const char *text) { return kw_pdf_sum_of(KW_NAME, text); }
const struct { // of the entries that say how an object is to be read
    uint64_t length = name("Length"), file = name("F"), type = name("Type"), pack = name("ObjStm"),
             extends = name("Extends"), linearized = name("Linearized"), all = name("L"), rights = name("P"),
             subtype = name("Subtype"), filter = name("Filter"), flate = name("FlateDecode"),
             shortFlate = name("Fl"), matrix = name("Matrix");
    const uint64_t boxes[5] = { name("BBox"), name("Rect"), name("MediaBox"), name("CropBox"),
        name("TrimBox") };
} names;

// ---- values ----

struct Facts { // that the entries of an object's dictionary tell
    int64_t length = -1, length_holder = 0, file_length = -1;
    bool is_pack = false, is_outside = false, is_linearized = false, leads_elsewhere = false;
    bool has_sum = false;
};

struct Value {
    const kw_pdf_tables &tables;
    const int64_t packPlace; // 0: that of the words is their place in the file
    const int64_t largest;   // number: a place in the file may need more than 32 bits
    kw_pdf_findings *findings;
    Facts facts = {};
    struct Level {
        bool is_dict, awaits_key;
        size_t first;                                  // of its pairs
        uint64_t key;                                  // whose value it is
        int64_t items = 0;                             // of a list
        int words = 0;                                 // since the latest key
        bool refers = false, is_named = false;         // "/Arial Bold": many programs write such names
        bool is_typed = false, has_other_case = false; // "/title" is a slip, but not "/contents" of a page
        bool isWhole(size_t pairs) const               // each key has one value
        {
            return !is_dict || pairs == first || is_named || words == 1 || (words == 3 && refers);
        }
    };
    struct Pair {
        uint64_t key;
        int64_t begin, end; // of the value
    };
    static const int deepest = 1000, shortest = 99;
    kw_pdf_text *text = nullptr;
    int64_t number = 0;
    uint64_t latestKey = 0;
    bool counts = false, differs = false;
    std::vector<Level> open = {};
    std::vector<Pair> pairs = {};
    kw_pdf_token before[2] = {}; // the last two words
    uint64_t key = 0;            // of the object, whose value follows
    bool isClosed = false;       // and it was a whole list or dictionary
    int strays = 0;              // words behind that

    // Up to a word that ends it, or to the next object: that is the answer. `object`: its number, 0 for a
    // trailer. What does not count is only passed.
    kw_pdf_token read(kw_pdf_text &from, int64_t object, bool is_counted)
    {
        text = &from;
        number = object;
        counts = is_counted;
        facts = {};
        open.clear();
        pairs.clear();
        key = latestKey = 0;
        isClosed = false;
        strays = 0;
        before[0] = before[1] = {};
        kw_pdf_token token;
        while (kw_pdf_read_word(from, &token) && !endsObject(token)) {
            take(token);
            if (token.kind == KW_DIGITS && from.place() - token.place > shortest)
                findings->strings.emplace_back(token.place, from.place());
        }
        const int ofNext = token.sum == kw_pdf_words.obj ? 2 : 0; // numbers
        noteTorn((!isWhole() && !pairs.empty()) || strays > ofNext);
        if (token.kind != KW_NO_WORD && token.sum != kw_pdf_words.endobj && token.sum != kw_pdf_words.stream)
            from.go(token.place);
        return token;
    }

    bool isWhole() const { return open.empty(); }

    void doubt(const char *rule) { findings->doubt(rule, number); }

    bool endsObject(kw_pdf_token &token)
    {
        if (token.kind != KW_PLAIN_WORD || token.number >= 0 || token.length < 3)
            return false;
        if (token.sum == kw_pdf_words.obj && before[0].number >= 0) {
            token.place = before[0].place;
            return true;
        }
        for (const uint64_t word : { kw_pdf_words.endobj, kw_pdf_words.stream, kw_pdf_words.endstream,
                 kw_pdf_words.xref, kw_pdf_words.trailer, kw_pdf_words.startxref })
            if (token.sum == word)
                return true;
        return false;
    }

    void take(const kw_pdf_token &token)
    {
        const bool awaitsKey = !open.empty() && open.back().is_dict && open.back().awaits_key;
        noteTorn(token.has_strays);
        strays += isClosed && open.empty();
        switch (token.kind) {
        case KW_OPEN_DICT:
        case KW_OPEN_LIST:
            addWord(token);
            if (open.size() >= deepest)
                return doubt("对象的嵌套过深");
            open.push_back({ token.kind == KW_OPEN_DICT, true, pairs.size(), awaitsValue() ? latestKey : 0 });
            return;
        case KW_CLOSE_DICT:
            while (open.size() > 1 && !open.back().is_dict) // was not closed
                open.pop_back();
            [[fallthrough]];
        case KW_CLOSE_LIST:
            if (!open.empty())
                close(token.place);
            break;
        case KW_NAME:
            findings->long_names = findings->long_names || (counts && token.length > kw_pdf_longest_name);
            if (awaitsKey)
                return addKey(token);
            [[fallthrough]];
        default:
            checkWord(token, awaitsKey);
            addWord(token);
        }
        if (!open.empty())
            open.back().awaits_key = true;
        before[0] = std::exchange(before[1], token);
    }

    void addWord(const kw_pdf_token &token)
    {
        if (open.empty())
            return;
        Level &here = open.back();
        here.items += token.sum == kw_pdf_words.r ? -1 : 1; // three words name an object
        here.is_named = here.is_dict
            && (here.words++ ? here.is_named : token.kind == KW_NAME && !tellsKind(latestKey));
        here.refers = token.sum == kw_pdf_words.r;
    }

    bool awaitsValue() const { return !open.empty() && open.back().is_dict && open.back().words == 1; }

    // Of numbers that belong together none is missing, and none is two: "1 0 0 1  0" for "1 0 0 1 0 0".
    static bool hasItsNumbers(const Level &list)
    {
        if (list.key == names.matrix) // of a place, or of colours
            return list.items == 6 || list.items == 9;
        return list.items == 4
            || std::find(std::begin(names.boxes), std::end(names.boxes), list.key) == std::end(names.boxes);
    }

    static bool tellsKind(uint64_t key) { return key == names.type || key == names.subtype; }

    void checkWord(const kw_pdf_token &token, bool awaits_key)
    {
        const bool isReference = token.sum == kw_pdf_words.r;
        if (key)
            learn(token, isReference);
        const bool isKind = token.kind == KW_NAME && (tellsKind(latestKey) || latestKey == names.filter);
        const bool isOfName = !open.empty() && open.back().is_named;
        noteTorn((token.kind == KW_STRAY && !isOfName)
            || (isKind && kw_pdf_spelling_of(token.sum) == KW_WRONG_BIT)
            || (token.has_letters && !isOfName && !isReference && token.sum != kw_pdf_words.yes
                && token.sum != kw_pdf_words.no && token.sum != kw_pdf_words.nothing));
        if (!counts)
            return;
        const int64_t most = latestKey == names.rights ? UINT32_MAX : largest; // without a sign (7.6.4.2)
        const bool isOdd = token.is_odd && (token.number < 0 || token.number > most);
        findings->careless = findings->careless || isOdd;
        // Before a signature such a slip is an honest program's: "-30.-1" for the width of a letter.
        if (isOdd && (token.number > most || tables.is_late(packPlace + token.place)))
            doubt("数字的写法不合标准，或超出 32 位");
        // An object that is nothing but the name of another one leads on for one program, and nowhere for
        // another.
        if (isReference && (open.empty() || !fits(before[0].number, before[1].number)))
            doubt("引用的对象没有这个版本号，或引用本身不合标准");
        // Behind a value only a key may stand. Some programs leave such a word out.
        if (!isReference && token.number < 0 && awaits_key)
            findings->careless = true;
    }

    void noteTorn(bool is_wrong) // what is packed has a sum
    {
        findings->has_torn_words = findings->has_torn_words
            || (is_wrong && !packPlace && (counts || (!number && tables.repaired)));
    }

    // A name leads to an object with its generation, or nowhere (7.3.10).
    bool fits(int64_t referred, int64_t generation) const
    {
        const int64_t highest = 8388607; // C.2
        if (referred >= int64_t(tables.objects.size()) && referred <= highest)
            findings->named = std::max(findings->named, referred);
        const kw_pdf_listed object = tables.find(referred);
        return !object.place || generation == (object.pack ? 0 : object.generation);
    }

    void addKey(const kw_pdf_token &token)
    {
        if (pairs.size() > open.back().first)
            pairs.back().end = token.place;
        noteTorn(!open.back().isWhole(pairs.size()));
        open.back().words = 0;
        open.back().is_named = false;
        open.back().awaits_key = false;
        latestKey = token.sum;
        const kw_pdf_spelling spelling = kw_pdf_spelling_of(token.sum);
        noteTorn(spelling == KW_WRONG_BIT);
        open.back().is_typed = open.back().is_typed || tellsKind(token.sum);
        open.back().has_other_case = open.back().has_other_case || spelling == KW_OTHER_CASE;
        pairs.push_back({ token.beginning, text->place(), 0 });
        before[0] = before[1] = {};
        if (open.size() != 1)
            return;
        key = token.sum;
        facts.is_outside = facts.is_outside || key == names.file;
        facts.is_linearized = facts.is_linearized || key == names.linearized;
    }

    void close(int64_t end)
    {
        noteTorn(!open.back().isWhole(pairs.size()) || (open.back().is_typed && open.back().has_other_case)
            || !hasItsNumbers(open.back()));
        const auto begin = pairs.begin() + ptrdiff_t(open.back().first);
        if (counts && pairs.end() - begin > 1) {
            pairs.back().end = end;
            std::sort(begin, pairs.end(), [](const Pair &a, const Pair &b) { return a.key < b.key; });
            for (auto pair = begin + 1; pair != pairs.end(); ++pair)
                if (pair->key == pair[-1].key)
                    compare(pair[-1], *pair);
        }
        pairs.resize(open.back().first);
        open.pop_back();
        isClosed = open.empty();
    }

    // Of two values (7.3.7) one program takes this, another that. Nobody sees it where they say the same, or
    // are texts that only describe the document (14.3.3).
    void compare(const Pair &one, const Pair &other)
    {
        static const uint64_t notes[] = { name("Title"), name("Author"), name("Subject"), name("Keywords"),
            name("Creator"), name("Producer"), name("CreationDate"), name("ModDate") };
        findings->careless = true;
        if (differs) // values lie within others: comparing them all could take for ever
            return;
        const std::string first = textOf(one), second = textOf(other);
        const auto isText = [](const std::string &value) {
            return value[0] == '(' || (value[0] == '<' && value[1] != '<');
        };
        const bool isNote = std::count(std::begin(notes), std::end(notes), one.key);
        differs = (first.empty() || first != second) && !(isNote && isText(first) && isText(second));
        if (differs)
            doubt("同一个条目有两个不同的值");
    }

    std::string textOf(const Pair &pair) // empty when it is long
    {
        const int64_t here = text->place(), longest = 1 << 12;
        text->go(pair.begin);
        std::string value(text->ahead(size_t(std::min(pair.end - pair.begin, longest))));
        text->go(here);
        while (!value.empty() && kw_pdf_is_blank((unsigned char)value.back()))
            value.pop_back();
        value.erase(0, value.find_first_not_of(" \r\n\t"));
        return pair.end - pair.begin > longest ? "" : value;
    }

    // From a word of the value behind `key`.
    void learn(const kw_pdf_token &value, bool is_reference)
    {
        if (is_reference && key == names.length)
            facts.length_holder = before[0].number;
        facts.leads_elsewhere = facts.leads_elsewhere
            || (is_reference && key != names.length && key != names.extends);
        facts.has_sum = facts.has_sum
            || (key == names.filter && (value.sum == names.flate || value.sum == names.shortFlate));
        if (open.size() != 1)
            return;
        const int64_t number = before[1].number < 0 ? value.number : -1; // more than one word is no number
        if (key == names.length)
            facts.length = number;
        if (key == names.all)
            facts.file_length = number;
        if (key == names.type)
            facts.is_pack = value.sum == names.pack;
    }
};

// ---- the file ----

const char unlisted[] = "签章之后追加的对象没有列入交叉引用表";

// "0000000017 00000 n" and two bytes that end the line (7.5.4).
bool isRow(std::string_view row)
{
    const char *const digits = "0123456789";
    return row.size() == 20 && row.find_first_not_of(digits) == 10 && row[10] == ' '
        && row.find_first_not_of(digits, 11) == 16 && row[16] == ' ' && (row[17] == 'n' || row[17] == 'f')
        && kw_pdf_is_blank(row[18]) && kw_pdf_is_blank(row[19]);
}

class Walk {
public:
    Walk(const kw_pdf_read &read, int64_t length, const kw_pdf_tables &listed, kw_pdf_findings *found)
        : size(length)
        , text(read, length)
        , tables(listed)
        , findings(found)
        , value{ listed, 0, std::max<int64_t>(length, INT32_MAX), found }
        , seen(listed.objects.size())
    {
    }

    bool run()
    {
        findings->careless = text.ahead(5) != "%PDF-"; // places may count from there (7.5.2)
        kw_pdf_token word, before[2];
        while (nextWord(&word)) {
            if (word.number >= 0) {
                before[0] = std::exchange(before[1], word);
                continue;
            }
            const bool isObject = word.sum == kw_pdf_words.obj && before[0].number >= 0,
                       isTable = word.sum == kw_pdf_words.xref || word.sum == kw_pdf_words.trailer;
            const int64_t begin = before[0].number >= 0 ? before[0].place : word.place;
            // While a linearized file has the length that it states, the table behind its first object is the
            // latest one, too (annex F).
            if ((isObject || isTable) && std::exchange(isLinearized, false) && !leads(tables.start, begin))
                start = -1;
            if (isObject)
                readObject(before[0].number, before[1].number, begin);
            else if (isTable)
                readTable(word);
            else if (word.sum == kw_pdf_words.startxref && kw_pdf_read_word(text, &word))
                start = start == -1 ? start : word.number;
            // What a signed state of the file begins also ends there (7.5.6).
            const auto end = std::upper_bound(tables.ends.begin(), tables.ends.end(), begin);
            if (end != tables.ends.end() && *end < text.place())
                findings->doubt("签章时没有写完的内容，之后又接着写了下去", 0);
            before[0] = before[1] = {};
            behind = text.place();
        }
        if (!tables.repaired && start != tables.start)
            findings->doubt("文件中有另一份交叉引用表，其他程序可能以它为准", 0);
        findMissing();
        return !text.hasFailed();
    }

private:
    // Objects that were not met stand within others, where nobody has looked at them, or nowhere.
    void findMissing()
    {
        for (size_t number = 1; number < seen.size(); ++number) {
            const kw_pdf_listed &object = tables.objects[number];
            if (seen[number] || !object.place || object.pack)
                continue;
            const auto words = wordsAt(object.place);
            // Such as within a string that has lost its end.
            value.noteTorn(words[2].sum == kw_pdf_words.obj && words[0].number == int64_t(number));
            if (words[2].kind == KW_NO_WORD // perhaps it stands behind all that
                || (words[2].sum == kw_pdf_words.obj
                    && (words[0].number < 0 || words[0].number == int64_t(number))))
                return findings->doubt("对象位于另一个对象之内", int64_t(number));
            findings->lost = int(number);
        }
    }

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

    // Only blanks and comments stand between what was read before and this.
    bool leads(int64_t place, int64_t begin) const { return place >= behind && place <= begin; }

    bool isTable(int64_t begin) const
    {
        const auto found = std::upper_bound(tables.places.begin(), tables.places.end(), begin);
        return found != tables.places.begin() && leads(found[-1], begin);
    }

    void readObject(int64_t number, int64_t generation, int64_t begin)
    {
        const kw_pdf_listed object = tables.find(number);
        const bool isCurrent = object.place && !object.pack && leads(object.place, begin),
                   counts = isCurrent || isTable(begin);
        if (begin < claimed)
            findings->doubt("数据流的长度包括了后面的对象", number);
        if (isCurrent && object.generation != generation)
            findings->doubt("交叉引用表中的版本号与对象的不同", number);
        const kw_pdf_token last = value.read(text, number, counts);
        const Facts facts = value.facts;
        isLinearized = !behind && facts.is_linearized && facts.file_length == size;
        if (last.sum == kw_pdf_words.stream) {
            value.noteTorn(facts.length < 0 && !facts.length_holder); // 7.3.8.2
            readStream(facts, number, counts);
        }
        if (isCurrent)
            seen[size_t(number)] = true;
        if (isCurrent && facts.is_pack
            && (facts.leads_elsewhere
                || (tables.is_late(tables.find(facts.length_holder).place) && !tables.is_late(begin))))
            findings->doubt("打包的对象如何读取，由别处的对象决定", number);
        if (isCurrent && facts.is_pack && tables.is_late(begin))
            findings->late_packs.push_back(int(number));
        if (!counts && begin > object.place && !object.is_free)
            blame(begin, unlisted, number);
    }

    // What is not by the letter, but leaves one reading: behind a signature nobody may write so.
    void blame(int64_t place, const char *rule, int64_t number)
    {
        findings->careless = true;
        if (tables.is_late(place))
            findings->doubt(rule, number);
    }

    // The first words there, as far as they are near: many objects may be said to stand behind the same
    // blanks.
    std::array<kw_pdf_token, 4> wordsAt(int64_t place)
    {
        const int64_t here = text.place();
        std::array<kw_pdf_token, 4> words;
        text.go(place);
        const std::string_view near = text.ahead(99);
        kw_pdf_text head(near, 0, near.size());
        for (kw_pdf_token &word : words)
            kw_pdf_read_word(head, &word);
        text.go(here);
        return words;
    }

    int64_t lengthIn(int64_t number)
    {
        const kw_pdf_listed object = tables.find(number);
        if (!object.place || object.pack)
            return -1;
        const auto words = wordsAt(object.place);
        return words[0].number == number && words[2].sum == kw_pdf_words.obj ? words[3].number : -1;
    }

    // Where its length does not lead to its end, it ends with the first word for that.
    void readStream(const Facts &facts, int64_t number, bool counts)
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
        if (begin >= endlessFrom || !text.find("endstream")) { // it goes on in what is appended to the file
            endlessFrom = std::min(begin, endlessFrom);
            text.go(begin);
            return counts ? findings->doubt("数据流没有结束标记", number) : void();
        }
        const int64_t end = text.place();
        kw_pdf_token last;
        kw_pdf_read_word(text, &last);
        if (counts && !fits) {
            const int64_t there = end - begin - int64_t(std::string_view("endstream").size()), slip = 4;
            blame(tables.find(facts.length_holder).pack ? 0 : begin, "签章之后追加的数据流没有所说的长度",
                number);
            findings->has_other_lengths = findings->has_other_lengths
                || (length > 0 && !facts.has_sum && (length >= there || length < there - slip));
            claimed = length > end - begin ? std::max(claimed, begin + length) : claimed;
        }
        const bool ends = last.sum == kw_pdf_words.endobj || wordsAt(last.place)[2].sum == kw_pdf_words.obj;
        if (counts && (facts.is_outside || (!fits && !ends)))
            findings->doubt("数据流的内容在别处，或在结束标记之后继续", number);
        if (last.sum != kw_pdf_words.endobj && last.kind != KW_NO_WORD)
            text.go(last.place);
    }

    void readTable(const kw_pdf_token &word)
    {
        const bool counts = isTable(word.place);
        std::vector<std::pair<int64_t, int64_t>> parts; // numbers of objects
        bool strict = word.sum == kw_pdf_words.xref && kw_pdf_is_blank(text.peek());
        kw_pdf_token next = word, count;
        while (strict && kw_pdf_read_word(text, &next) && next.number >= 0) {
            strict = text.peek() == ' ' && kw_pdf_read_word(text, &count) && count.number >= 0
                && kw_pdf_is_blank(text.peek());
            kw_pdf_skip_blanks(text);
            parts.emplace_back(next.number, next.number + count.number);
            for (int64_t i = 0; i < count.number && strict; ++i) {
                strict = isRow(text.ahead(20));
                text.skip(strict ? 20 : 0);
            }
        }
        while ((next.sum == kw_pdf_words.xref || next.number >= 0
                   || (next.kind == KW_PLAIN_WORD && next.length == 1))
            && kw_pdf_read_word(text, &next)) { }
        std::sort(parts.begin(), parts.end());
        const auto overlap = [](const auto &one, const auto &other) { return one.second > other.first; };
        if (counts && std::adjacent_find(parts.begin(), parts.end(), overlap) != parts.end())
            findings->doubt("交叉引用表两次列出同一个对象", parts.front().first);
        if (counts && (!strict || next.sum != kw_pdf_words.trailer))
            blame(word.place, "签章之后追加的交叉引用表不合标准", 0);
        if (next.sum == kw_pdf_words.trailer)
            value.read(text, 0, counts);
        else if (next.kind != KW_NO_WORD)
            text.go(next.place);
    }

    const int64_t size;
    kw_pdf_text text;
    const kw_pdf_tables &tables;
    kw_pdf_findings *findings;
    Value value;
    std::vector<bool> seen;                     // objects that stand where the tables say
    int64_t behind = 0;                         // where the latest object or table ends
    int64_t claimed = 0;                        // by the length of a stream that ends before
    int64_t endlessFrom = INT64_MAX, start = 0; // -1: others take another table
    bool isLinearized = false;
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
    const int64_t size = int64_t(text.size()), here = tables.find(pack.number).place;
    std::vector<std::pair<int64_t, int64_t>> all = { { size,
        0 } }; // places and numbers; 0: it does not count
    kw_pdf_text heads(text, 0, size_t(std::clamp<int64_t>(pack.first, 0, size)));
    for (int64_t i = 0; i < pack.count; ++i) {
        kw_pdf_token number, place;
        if (!kw_pdf_read_word(heads, &number) || !kw_pdf_read_word(heads, &place) || place.number < 0)
            break;
        const kw_pdf_listed object = tables.find(number.number);
        const bool counts = object.pack == pack.number;
        all.emplace_back(std::clamp<int64_t>(pack.first + place.number, 0, size), counts ? number.number : 0);
        if (!counts && tables.is_late(here) && object.place < here && !object.is_free)
            findings->doubt(unlisted, number.number);
        if (counts && object.generation != i) // 7.5.8.3
            findings->doubt("打包的对象不在交叉引用表所说的位置", number.number);
    }
    std::sort(all.begin(), all.end());
    Value value{ tables, here, INT32_MAX, findings };
    for (size_t i = 0; i + 1 < all.size(); ++i) {
        if (!all[i].second)
            continue;
        kw_pdf_text one(text, size_t(all[i].first), size_t(all[i + 1].first));
        value.read(one, all[i].second, true);
        if (!value.isWhole()) // another one begins within it
            findings->doubt("打包的对象互相重叠", all[i].second);
    }
}
