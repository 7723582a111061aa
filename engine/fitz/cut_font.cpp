#include "engine/fitz/cut_font.h"

#include "engine/fitz/character_map.h"
#include "engine/fitz/font_bytes.h"
#include "engine/fitz/mupdf.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

namespace {

// ---- TrueType ----

struct Table {
    std::string tag, bytes;
};

struct Outlines {
    kw_font_bytes data, places;
    int count = 0;
    bool wide = false; // places of four bytes

    unsigned place(int glyph) const
    {
        return wide ? places.at(size_t(glyph) * 4, 4) : places.at(size_t(glyph) * 2, 2) * 2;
    }
    // Readers take what follows for the last one, whatever the table says.
    std::pair<size_t, size_t> find(int glyph) const
    {
        const size_t size = wide ? 4 : 2, from = place(glyph);
        if (glyph < 0 || glyph >= count || (size_t(glyph) + 1) * size > places.length || from >= data.length)
            return { 0, 0 };
        const size_t to = (size_t(glyph) + 2) * size > places.length
            ? data.length
            : std::min<size_t>(place(glyph + 1), data.length);
        return { from, to >= from ? to - from : data.length - from };
    }
};

// With the parts that they are made of.
std::set<int> withParts(const Outlines &outlines, const std::set<int> &glyphs)
{
    std::set<int> all = glyphs;
    all.insert(0);
    std::vector<int> open(all.begin(), all.end());
    while (!open.empty()) {
        const auto [from, length] = outlines.find(open.back());
        open.pop_back();
        if (length < 10 || outlines.data.at(from, 2) < 0x8000)
            continue;
        for (size_t at = from + 10, more = 0x20; more && at + 4 <= from + length;) {
            const unsigned flags = outlines.data.at(at, 2);
            const int part = int(outlines.data.at(at + 2, 2));
            if (all.insert(part).second)
                open.push_back(part);
            at += 4 + (flags & 1 ? 4 : 2);
            at += flags & 8 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0;
            more = flags & 0x20;
        }
    }
    return all;
}

bool cutOutlines(const Outlines &outlines, const std::set<int> &shown, std::string *data, std::string *places)
{
    bool other = false;
    const size_t most = outlines.data.length + shown.size() * 3; // more where letters share their bytes
    for (int glyph = 0; glyph <= outlines.count; ++glyph) {
        if ((!outlines.wide && data->size() > 0x1fffe) || data->size() > most)
            return false;
        kw_add_number(
            places, unsigned(outlines.wide ? data->size() : data->size() / 2), outlines.wide ? 4 : 2);
        const auto [from, length] = outlines.find(glyph);
        if (!shown.count(glyph)) {
            other = other || length > 0;
            continue;
        }
        data->append(reinterpret_cast<const char *>(outlines.data.data) + from, length);
        data->resize((data->size() + 3) & ~size_t(3));
    }
    return other;
}

using Characters = std::map<unsigned, int>; // with their glyphs

const int mostCharacters = 1 << 18; // that a table is read for

bool readCharacters(const kw_font_bytes &map, size_t from, const std::set<int> &shown, Characters *found)
{
    int left = mostCharacters;
    const auto add = [&](unsigned character, unsigned glyph) {
        if (glyph && shown.count(int(glyph)))
            found->emplace(character, int(glyph));
        return --left >= 0;
    };
    if (map.at(from, 2) == 12) {
        const unsigned count = map.at(from + 12, 4);
        for (size_t i = 0, at = from + 16; i < count && at < map.length; ++i, at += 12)
            for (unsigned c = map.at(at, 4), first = c; c <= map.at(at + 4, 4); ++c)
                if (!add(c, map.at(at + 8, 4) + c - first))
                    return false;
        return true;
    }
    const size_t width = map.at(from + 6, 2), ends = from + 14, starts = ends + width + 2,
                 deltas = starts + width, offsets = deltas + width;
    for (size_t i = 0; i < width; i += 2) {
        const unsigned first = map.at(starts + i, 2), delta = map.at(deltas + i, 2),
                       offset = map.at(offsets + i, 2);
        for (unsigned c = first; c <= map.at(ends + i, 2) && offset != 0xffff; ++c) {
            const unsigned listed = offset ? map.at(offsets + i + offset + size_t(c - first) * 2, 2) : c;
            if (!add(c, listed || !offset ? (listed + delta) & 0xffff : 0))
                return false;
        }
    }
    return true;
}

// One of the table "cmap"; empty when it has a form that no document needs, such as that for variants.
std::string newMap(const kw_font_bytes &map, size_t from, const std::set<int> &shown)
{
    const unsigned format = map.at(from, 2);
    if (from >= map.length)
        return {};
    if (format == 0 || format == 6) {
        std::string same(reinterpret_cast<const char *>(map.data) + from,
            std::min<size_t>(map.length - from, format ? 10 + 2 * map.at(from + 8, 2) : 262));
        const int size = format ? 2 : 1;
        for (size_t at = format ? 10 : 6; at + size_t(size) <= same.size(); at += size_t(size))
            if (!shown.count(int(kw_font_bytes(same).at(at, size))))
                kw_put_number(&same, at, 0, size);
        return same;
    }
    Characters characters;
    if ((format != 4 && format != 12) || !readCharacters(map, from, shown, &characters))
        return {};
    const std::vector<kw_character_run> runs = kw_character_runs(characters);
    const size_t mostRuns = 8000; // a font whose texts ask for characters has fewer
    if (format == 12)
        return kw_new_wide_map(runs, map.at(from + 8, 4));
    return runs.size() < mostRuns ? kw_new_narrow_map(runs, map.at(from + 4, 2)) : std::string();
}

void cutCharacters(std::string *table, const std::set<int> &shown)
{
    const kw_font_bytes map(*table);
    const unsigned most = 64; // any font has but a few
    const size_t head = 4, record = 8,
                 end = std::min(head + record * std::min(map.at(2, 2), most), map.length);
    std::string records, maps;
    std::map<unsigned, size_t> places; // several records may lead to the same map
    for (size_t at = head; at + record <= end; at += record) {
        const unsigned from = map.at(at + 4, 4);
        const bool isNew = !places.count(from);
        const std::string cut = isNew ? newMap(map, from, shown) : std::string();
        if (isNew && cut.empty())
            continue;
        places.emplace(from, maps.size());
        maps += cut;
        records.append(*table, at, 4);
        kw_add_number(&records, unsigned(places[from]), 4);
    }
    for (size_t at = 4; at < records.size(); at += record)
        kw_put_number(&records, at, unsigned(head + records.size()) + kw_font_bytes(records).at(at, 4), 4);
    table->resize(2); // the version
    kw_add_number(table, unsigned(records.size() / record), 2);
    *table += records + maps;
}

void cutNames(std::string *table, const std::set<int> &shown)
{
    const size_t header = 34;
    const unsigned known = 258; // every Macintosh has these names
    const kw_font_bytes old(*table);
    if (old.at(0, 4) != 0x20000)
        return;
    const size_t count = old.at(32, 2);
    std::vector<std::string> names;
    for (size_t at = header + 2 * count; at < old.length; at += 1 + old.at(at, 1))
        names.push_back(table->substr(at, 1 + old.at(at, 1)));
    std::string cut = table->substr(0, header), used;
    unsigned next = known;
    for (size_t glyph = 0; glyph < count; ++glyph) {
        const unsigned name = old.at(header + 2 * glyph, 2);
        const bool own = name >= known && name - known < names.size(), seen = shown.count(int(glyph));
        kw_add_number(&cut, !seen ? 0 : own ? next++ : name, 2);
        if (seen && own)
            used += names[name - known];
    }
    *table = cut + used;
}

std::vector<Table> tablesOf(const std::string &file)
{
    const kw_font_bytes font(file);
    std::vector<Table> tables;
    const size_t count = font.at(4, 2);
    const std::string kind = file.substr(0, 4);
    if ((font.at(0, 4) != 0x10000 && kind != "true" && kind != "OTTO") || 12 + 16 * count > file.size())
        return tables;
    for (size_t record = 12; record < 12 + 16 * count; record += 16) {
        const size_t from = font.at(record + 8, 4);
        tables.push_back({ file.substr(record, 4),
            from < file.size() ? file.substr(from, font.at(record + 12, 4)) : std::string() });
    }
    return tables;
}

std::string *find(std::vector<Table> &tables, const char *tag)
{
    for (Table &table : tables)
        if (table.tag == tag)
            return &table.bytes;
    return nullptr;
}

void cutLists(std::vector<Table> &tables, const std::set<int> &shown)
{
    if (std::string *const names = find(tables, "post"))
        cutNames(names, shown);
    if (std::string *const characters = find(tables, "cmap"))
        cutCharacters(characters, shown);
}

unsigned sumOf(const std::string &bytes)
{
    unsigned sum = 0;
    for (size_t at = 0; at < bytes.size(); at += 4)
        sum += kw_font_bytes(bytes).at(at, 4);
    return sum;
}

std::string joined(const std::string &header, std::vector<Table> &tables)
{
    const size_t adjustment = 8; // in "head"
    std::string all = header;
    all.resize(12 + 16 * tables.size());
    size_t record = 12, head = 0;
    for (Table &table : tables) {
        if (table.tag == "head" && table.bytes.size() >= adjustment + 4) {
            kw_put_number(&table.bytes, adjustment, 0, 4);
            head = all.size() + adjustment;
        }
        all.replace(record, 4, table.tag);
        kw_put_number(&all, record + 4, sumOf(table.bytes), 4);
        kw_put_number(&all, record + 8, unsigned(all.size()), 4);
        kw_put_number(&all, record + 12, unsigned(table.bytes.size()), 4);
        all += table.bytes;
        all.resize((all.size() + 3) & ~size_t(3));
        record += 16;
    }
    if (head)
        kw_put_number(&all, head, 0xb1b0afba - sumOf(all), 4);
    return all;
}

// ---- Type 1 ----

const char blanks[] = " \t\r\n";

// Its own cipher, which hides nothing.
std::string cipher(const std::string &text, unsigned key, bool encrypt)
{
    std::string result = text;
    for (char &byte : result) {
        const unsigned char before = (unsigned char)byte, after = (unsigned char)(before ^ key >> 8);
        key = (((encrypt ? after : before) + key) * 52845 + 22719) & 0xffff;
        byte = char(after);
    }
    return result;
}

// A letter may be made of two others, which it names by their standard codes.
void addParts(const std::string &outline, std::vector<std::string> *open)
{
    int last = 0, lastButOne = 0;
    const auto push = [&](int number) {
        lastButOne = last;
        last = number;
    };
    const kw_font_bytes bytes(outline);
    for (size_t at = 0; at < bytes.length; ++at) {
        const int byte = int(bytes.at(at, 1));
        if (byte == 12 && bytes.at(++at, 1) == 6) {
            const char *names[256] = {};
            pdf_load_encoding(names, "StandardEncoding");
            for (const int code : { last, lastButOne })
                if (code >= 0 && code < 256 && names[code])
                    open->push_back(names[code]);
        } else if (byte >= 32 && byte < 247) {
            push(byte - 139);
        } else if (byte >= 247 && byte < 255) {
            const int more = int(bytes.at(++at, 1));
            push(byte < 251 ? (byte - 247) * 256 + more + 108 : -(byte - 251) * 256 - more - 108);
        } else if (byte == 255) {
            push(int(bytes.at(at + 1, 4)));
            at += 4;
        }
    }
}

struct Letter {
    size_t from, to; // with all words that belong to it
    std::string outline;
};

// From behind the list's "begin" to its "end". Empty when it is written otherwise.
std::map<std::string, Letter> readLetters(const std::string &text, size_t at, size_t outlineStart)
{
    std::map<std::string, Letter> letters;
    for (;;) {
        const size_t from = text.find_first_not_of(blanks, at);
        if (from == text.npos || text.compare(from, 3, "end") == 0)
            return from == text.npos ? std::map<std::string, Letter>() : letters;
        const size_t name = text.find_first_of(blanks, from);
        if (text[from] != '/' || name == text.npos)
            return {};
        char *end = nullptr;
        const long length = strtol(text.c_str() + name, &end, 10);
        const size_t word = size_t(end - text.c_str()), read = text.find_first_not_of(blanks, word),
                     begin = read == text.npos ? read : text.find(' ', read);
        if (word == name || begin == text.npos || begin - read > 16 || length < 0
            || size_t(length) >= text.size() - begin)
            return {};
        const size_t after = begin + 1 + size_t(length);
        const std::string behind = text.substr(after, 32); // such as "noaccess def"
        const size_t next = after + std::min(behind.find('/'), behind.find("end"));
        if (next < after || next >= text.size())
            return {};
        at = next;
        const std::string outline = cipher(text.substr(begin + 1, size_t(length)), 4330, false);
        letters[text.substr(from + 1, name - from - 1)] = { from, next,
            outline.substr(std::min(outlineStart, outline.size())) };
    }
}

// "dup 65 /A put", in plain text.
void cutEncoding(std::string *text, const std::set<std::string> &names)
{
    std::string cut;
    size_t done = 0;
    const size_t longest = 160;
    for (size_t at = text->find("/Encoding"); (at = text->find("dup", at)) != text->npos; at += 3) {
        const std::string line = text->substr(at, longest);
        const size_t name = line.find('/'), end = line.find_first_of(blanks, name),
                     put = line.find_first_not_of(blanks, end);
        if (put == line.npos || line.compare(put, 3, "put") != 0
            || names.count(line.substr(name + 1, end - name - 1)))
            continue;
        cut.append(*text, done, at - done);
        done = std::min(text->find_first_not_of(blanks, at + put + 3), text->size());
    }
    *text = cut + text->substr(done);
}

} // namespace

bool kw_cut_true_type(std::string *file, const std::set<int> &glyphs)
{
    std::vector<Table> tables = tablesOf(*file);
    std::string *const head = find(tables, "head"), *const most = find(tables, "maxp"),
                       *const places = find(tables, "loca"), *const data = find(tables, "glyf");
    if (!head || !most || !places || !data)
        return false;
    Outlines outlines;
    outlines.data = kw_font_bytes(*data);
    outlines.places = kw_font_bytes(*places);
    outlines.count = int(kw_font_bytes(*most).at(4, 2));
    outlines.wide = kw_font_bytes(*head).at(50, 2);
    std::string newData, newPlaces;
    if (!cutOutlines(outlines, withParts(outlines, glyphs), &newData, &newPlaces))
        return false;
    cutLists(tables, glyphs);
    *data = newData;
    *places = newPlaces;
    *file = joined(file->substr(0, 12), tables);
    return true;
}

std::pair<size_t, size_t> kw_find_cff(const std::string &file)
{
    const kw_font_bytes font(file);
    if (file.compare(0, 4, "OTTO") == 0)
        for (size_t record = 12; record < 12 + 16 * font.at(4, 2); record += 16)
            if (file.compare(record, 4, "CFF ") == 0 && font.at(record + 8, 4) < file.size())
                return { font.at(record + 8, 4),
                    std::min<size_t>(font.at(record + 12, 4), file.size() - font.at(record + 8, 4)) };
    return { 0, 0 };
}

bool kw_replace_cff(std::string *file, const std::string &table, const std::set<int> &glyphs)
{
    std::vector<Table> tables = tablesOf(*file);
    std::string *const old = find(tables, "CFF ");
    if (!old)
        return false;
    cutLists(tables, glyphs);
    *old = table;
    *file = joined(file->substr(0, 12), tables);
    return true;
}

bool kw_cut_type1(std::string *file, const std::set<std::string> &names, size_t lengths[3])
{
    const char ending[] = "closefile";
    const size_t word = file->find("eexec"),
                 secret = word == file->npos ? word : file->find_first_not_of(blanks, word + 5);
    if (secret == file->npos || file->compare(0, 2, "%!") != 0)
        return false;
    std::string text = cipher(file->substr(secret), 55665, false);
    const size_t list = text.find("/CharStrings"),
                 begin = list == text.npos ? list : text.find("begin", list), start = text.find("/lenIV");
    if (begin == text.npos || text.find("/CharStrings", begin) != text.npos)
        return false;
    const std::map<std::string, Letter> letters = readLetters(
        text, begin + 5, start == text.npos ? 4 : size_t(std::max(0, atoi(text.c_str() + start + 6))));
    std::vector<std::string> open(names.begin(), names.end());
    std::set<std::string> shown = { ".notdef" };
    while (!open.empty()) {
        const std::string name = open.back();
        open.pop_back();
        if (shown.insert(name).second && letters.count(name))
            addParts(letters.at(name).outline, &open);
    }
    std::map<size_t, size_t> gone;
    size_t last = begin;
    for (const auto &[name, letter] : letters) {
        last = std::max(last, letter.to);
        if (!shown.count(name))
            gone[letter.from] = letter.to;
    }
    const size_t behind = text.find(ending, last);
    if (gone.empty() || behind == text.npos)
        return false;
    const size_t end = std::min(text.size(), behind + sizeof ending); // and the blank behind that
    const std::string rest = file->substr(secret + end);
    std::string cut;
    size_t at = 0;
    for (const auto &[from, to] : gone) {
        cut.append(text, at, from - at);
        at = to;
    }
    cut.append(text, at, end - at);
    file->resize(secret);
    cutEncoding(file, shown);
    lengths[0] = file->size();
    lengths[1] = cut.size();
    lengths[2] = rest.size();
    *file += cipher(cut, 55665, true) + rest;
    return true;
}
