/*
 * Rebuilds a TrueType font around chosen glyphs, and finds the CFF table of an OpenType file. For
 * the former, the file is split into tables by tag, the wanted glyphs are listed with the
 * components that their outlines name, and outlines, offsets and widths are written anew in that
 * order. A glyph's position in this list is its new number, so these steps must share it. Joining
 * comes last, since the checksum in "head" covers the whole file.
 */
#include "engine/fitz/cut_font.h"

#include "engine/fitz/font_bytes.h"

#include <algorithm>
#include <map>

namespace {

using Tables = std::map<std::string, std::string>; // by their tags

struct Outlines {
    kw_font_bytes data, places;
    int count = 0;
    bool wide = false; // places of four bytes

    // Short entries hold half the offset: 16 stands for byte 32.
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
        // An end before the start, as with 200 and then 120, is ignored, and the outline runs to
        // the end of the data. Equal places give an empty outline.
        return { from, to >= from ? to - from : data.length - from };
    }
};

// Runs `use(place)` on where the outline names each glyph that it is made of.
template <class Use> void eachPart(const kw_font_bytes &outline, const Use &use)
{
    // A negative contour count, 0x8000 or more when read unsigned, marks a glyph made of others.
    // Count and bounding box take the ten bytes before the first component.
    if (outline.length < 10 || outline.at(0, 2) < 0x8000)
        return;
    for (size_t at = 10, more = 0x20; more && at + 4 <= outline.length;) {
        const unsigned flags = outline.at(at, 2);
        use(at + 2);
        // Two arguments follow flags and glyph, as words if bit 0 is set and as bytes otherwise,
        // and then perhaps a scale. Flags 0x21 lead from 10 to 18 and announce another component.
        at += 4 + (flags & 1 ? 4 : 2);
        at += flags & 8 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0;
        more = flags & 0x20;
    }
}

Tables tablesOf(const std::string &file)
{
    const kw_font_bytes font(file);
    Tables tables;
    const size_t count = font.at(4, 2);
    if ((font.at(0, 4) != 0x10000 && file.compare(0, 4, "true") != 0) || 12 + 16 * count > file.size())
        return tables;
    for (size_t record = 12; record < 12 + 16 * count; record += 16) {
        const size_t from = font.at(record + 8, 4);
        // substr would throw for a start beyond the file, so such a table becomes empty, which the
        // caller treats like a missing one. A length that runs past the end is cut.
        tables[file.substr(record, 4)] = from < file.size() ? file.substr(from, font.at(record + 12, 4))
                                                            : std::string();
    }
    return tables;
}

unsigned sumOf(const std::string &bytes)
{
    unsigned sum = 0;
    for (size_t at = 0; at < bytes.size(); at += 4)
        sum += kw_font_bytes(bytes).at(at, 4);
    return sum;
}

// Needs "head" among the tables, with zero in the four bytes at 8. The map yields tags in
// ascending order, as readers may search the directory by halving.
std::string joined(const Tables &tables)
{
    const size_t adjustment = 8; // in "head"
    unsigned most = 1, power = 0;
    for (; 2 * most <= tables.size(); most *= 2)
        ++power;
    std::string all;
    kw_add_number(&all, 0x10000, 4);
    // Hints for that search: 9 tables make `most` 8 and `power` 3, so 9, 128, 3 and 16 are
    // written.
    for (const unsigned value :
        { unsigned(tables.size()), 16 * most, power, 16 * (unsigned(tables.size()) - most) })
        kw_add_number(&all, value, 2);
    all.resize(12 + 16 * tables.size());
    size_t record = 12, head = 0;
    for (const auto &[tag, bytes] : tables) {
        if (tag == "head")
            head = all.size() + adjustment;
        all.replace(record, 4, tag);
        kw_put_number(&all, record + 4, sumOf(bytes), 4);
        kw_put_number(&all, record + 8, unsigned(all.size()), 4);
        kw_put_number(&all, record + 12, unsigned(bytes.size()), 4);
        all += bytes;
        // The directory has the length without this padding, which lets the next table start at a
        // multiple of four.
        all.resize((all.size() + 3) & ~size_t(3));
        record += 16;
    }
    // The sum is taken while the field is still zero, so that the finished file sums to
    // 0xb1b0afba.
    kw_put_number(&all, head, 0xb1b0afba - sumOf(all), 4);
    return all;
}

// The glyphs in their new order, with what they are made of.
struct Order {
    std::vector<int> glyphs;
    std::map<int, int> places; // of each the first

    void add(int glyph)
    {
        places.emplace(glyph, int(glyphs.size()));
        glyphs.push_back(glyph);
    }
};

Order withParts(const Outlines &outlines, const std::vector<int> &wanted)
{
    Order order;
    order.add(0);
    for (const int glyph : wanted)
        order.add(glyph);
    // The list grows while it is walked, so components of components are found too, and the check
    // against `places` ends it even where outlines name each other in a circle. Wanted 5 and 9,
    // with 5 made of 9 and 12, give 0, 5, 9, 12.
    for (size_t i = 0; i < order.glyphs.size(); ++i) {
        const auto [from, length] = outlines.find(order.glyphs[i]);
        const kw_font_bytes outline(outlines.data.data + from, length);
        eachPart(outline, [&](size_t place) {
            const int part = int(outline.at(place, 2));
            if (!order.places.count(part))
                order.add(part);
        });
    }
    return order;
}

// False where letters share their bytes, and would grow without end.
bool putOutlines(const Outlines &outlines, const Order &order, Tables *tables)
{
    const size_t most = 4 * outlines.data.length + (1 << 20);
    std::string data, places;
    for (const int glyph : order.glyphs) {
        if (data.size() > most)
            return false;
        kw_add_number(&places, unsigned(data.size()), 4);
        const auto [from, length] = outlines.find(glyph);
        std::string outline(reinterpret_cast<const char *>(outlines.data.data) + from, length);
        // The walk reads the old bytes while the copy is changed. at() does not fail, because
        // withParts() has walked the same outlines.
        eachPart(kw_font_bytes(outlines.data.data + from, length), [&](size_t place) {
            kw_put_number(
                &outline, place, unsigned(order.places.at(int(kw_font_bytes(outline).at(place, 2)))), 2);
        });
        data += outline;
        data.resize((data.size() + 3) & ~size_t(3));
    }
    // One entry more than there are glyphs, since a length is the distance to the next entry.
    kw_add_number(&places, unsigned(data.size()), 4);
    (*tables)["glyf"] = data;
    (*tables)["loca"] = places;
    return true;
}

// Of each glyph its width, and where its outline begins.
std::string measures(const std::string &table, size_t count, const std::vector<int> &glyphs)
{
    const kw_font_bytes old(table);
    std::string measures;
    for (const int glyph : glyphs) {
        // Glyphs from `count` on share the last width and have just a side bearing of two bytes
        // behind the pairs. With a count of 3, glyph 5 takes its width from byte 8 and its bearing
        // from byte 16.
        const size_t number = size_t(std::max(glyph, 0)), last = std::min(number, count ? count - 1 : 0);
        kw_add_number(&measures, old.at(4 * last, 2), 2);
        kw_add_number(&measures,
            number < count ? old.at(4 * number + 2, 2) : old.at(4 * count + 2 * (number - count), 2), 2);
    }
    return measures;
}

} // namespace

std::string kw_pack_true_type(
    const std::string &file, const std::vector<int> &glyphs, const std::string &characters)
{
    Tables all = tablesOf(file), tables;
    for (const char *needed : { "head", "hhea", "hmtx", "maxp", "loca", "glyf" })
        if (all[needed].empty() || glyphs.size() > 0xfff0)
            return {};
    for (const char *kept : { "head", "hhea", "maxp", "cvt ", "fpgm", "prep", "OS/2", "name" })
        if (!all[kept].empty())
            tables[kept] = all[kept];
    // Short tables are filled up with zeros, so that the fields written below lie inside them.
    for (const auto &[tag, size] : { std::pair("head", 54), { "hhea", 36 }, { "maxp", 6 } })
        tables[tag].resize(std::max(tables[tag].size(), size_t(size)));
    Outlines outlines;
    outlines.data = kw_font_bytes(all["glyf"]);
    outlines.places = kw_font_bytes(all["loca"]);
    outlines.count = int(kw_font_bytes(all["maxp"]).at(4, 2));
    outlines.wide = kw_font_bytes(all["head"]).at(50, 2);
    const Order order = withParts(outlines, glyphs);
    const unsigned count = unsigned(order.glyphs.size());
    if (!putOutlines(outlines, order, &tables))
        return {};
    tables["hmtx"] = measures(all["hmtx"], kw_font_bytes(all["hhea"]).at(34, 2), order.glyphs);
    // joined() counts on this zero.
    kw_put_number(&tables["head"], 8, 0, 4);
    // putOutlines() writes places of four bytes, whatever the old font had.
    kw_put_number(&tables["head"], 50, 1, 2);
    kw_put_number(&tables["hhea"], 34, count, 2);
    kw_put_number(&tables["maxp"], 4, count, 2);
    tables["post"].assign(32, '\0'); // without names
    kw_put_number(&tables["post"], 0, 0x30000, 4);
    if (!characters.empty())
        tables["cmap"] = characters;
    return joined(tables);
}

std::pair<size_t, size_t> kw_find_cff(const std::string &file)
{
    const kw_font_bytes font(file);
    // The walk stops at the end of the file even if the record count promises more. A table that
    // starts beyond the end is passed over, and one that runs past it is cut.
    if (file.compare(0, 4, "OTTO") == 0)
        for (size_t record = 12; record < std::min<size_t>(12 + 16 * font.at(4, 2), file.size());
             record += 16)
            if (file.compare(record, 4, "CFF ") == 0 && font.at(record + 8, 4) < file.size())
                return { font.at(record + 8, 4),
                    std::min<size_t>(font.at(record + 12, 4), file.size() - font.at(record + 8, 4)) };
    return { 0, 0 };
}
