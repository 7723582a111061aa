// Whether a zip file says the same from its first byte on, as downloads are read, as by its directory:
// APPNOTE.TXT 4.3.6 has one record follow the other, the parts first, and the directory name each of them.
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/zip_records.h"

#include <algorithm>
#include <unistd.h>
#include <zlib.h>

namespace {

const unsigned char partMark[] = { 0x50, 0x4b, 0x03, 0x04 };

class Walk {
public:
    Walk(fz_context *ctx, fz_archive *archive)
        : ctx(ctx)
        , archive(archive)
        , index(kw_index_of(archive))
    {
    }

    ofd_zip_walk found;

    bool run()
    {
        if (read(0, 960).find("%PDF-") != std::string_view::npos) // under another name it opens here as that
            return false;
        std::vector<const ofd_zip_entry *> order;
        for (const ofd_zip_entry &entry : index->entries)
            order.push_back(&entry);
        std::sort(order.begin(), order.end(),
            [](const ofd_zip_entry *a, const ofd_zip_entry *b) { return a->offset < b->offset; });
        uint64_t at = index->prefix;
        for (const ofd_zip_entry *entry : order)
            if (!passLeftovers(&at, uint64_t(entry->offset)) || !passPart(&at, *entry))
                return false;
        if (!passLeftovers(&at, index->directory) || !passDirectory(&at))
            return false;
        for (const ofd_zip_entry &entry : index->entries)
            found.twins = found.twins || isTwin(entry);
        return true;
    }

private:
    // The bytes there, from a block that neighbours share. Fewer where the file ends or cannot be read.
    std::string_view read(uint64_t at, size_t length)
    {
        if (at < blockStart || at + length > blockStart + block.size()) {
            const uint64_t left = index->length - std::min(at, index->length);
            block.resize(size_t(std::min<uint64_t>(left, std::max<size_t>(length, 8192))));
            blockStart = at;
            block.resize(readInto(at));
        }
        return std::string_view(block).substr(size_t(at - blockStart), length);
    }

    size_t readInto(uint64_t at)
    {
        const int file = kw_steady_descriptor(archive->file);
        if (file >= 0) // without what the stream would read ahead each time
            return size_t(std::max<ssize_t>(pread(file, block.data(), block.size(), off_t(at)), 0));
        size_t got = 0;
        fz_var(got);
        fz_try(ctx) got = kw_read_at(
            ctx, archive->file, at, reinterpret_cast<unsigned char *>(block.data()), block.size());
        fz_catch(ctx) fz_warn(ctx, "cannot read the package: %s", fz_caught_message(ctx));
        return got;
    }

    static const unsigned char *bytes(std::string_view text)
    {
        return reinterpret_cast<const unsigned char *>(text.data());
    }

    uint32_t markAt(uint64_t at)
    {
        const std::string_view word = read(at, 4);
        return word.size() == 4 ? kw_le32(bytes(word)) : 0;
    }

    // Answers how long it is without the part's bytes; 0 when none stands there.
    size_t readPartRecord(uint64_t at, ofd_zip_entry *part)
    {
        const std::string_view head = read(at, LOCAL_SIZE);
        if (head.size() != LOCAL_SIZE || kw_le32(bytes(head)) != LOCAL_HEADER)
            return 0;
        const size_t name = kw_le16(bytes(head) + 26), extra = kw_le16(bytes(head) + 28);
        part->flags = uint16_t(kw_le16(bytes(head) + 6));
        part->method = uint16_t(kw_le16(bytes(head) + 8));
        part->compressed_size = kw_le32(bytes(head) + 18);
        part->size = kw_le32(bytes(head) + 22);
        const std::string names(read(at + LOCAL_SIZE, name + extra));
        if (names.size() != name + extra)
            return 0;
        kw_read_zip_name(part, bytes(names), name, extra, part->flags);
        const kw_zip_field large = kw_find_zip_field(bytes(names) + name, extra, 1); // 4.5.3
        size_t place = 0;
        for (uint64_t *size : { &part->size, &part->compressed_size })
            if (*size == 0xffffffff) {
                *size = size_t(large.end - large.at) >= place + 8 ? kw_le64(large.at + place) : 0;
                place += 8;
            }
        return LOCAL_SIZE + name + extra;
    }

    bool passPart(uint64_t *at, const ofd_zip_entry &entry)
    {
        ofd_zip_entry own = {};
        const size_t stray = markAt(*at) == LOCAL_HEADER ? 0 : 4, head = readPartRecord(*at + stray, &own);
        // The sizes of writers that cannot go back stand behind the bytes (4.3.9).
        const auto fits = [](uint64_t stated, uint64_t size) { return stated == size || stated == 0; };
        const bool isLocked = (own.flags | entry.flags) & 1; // others ask for a password (4.4.4)
        if (!head || isLocked || own.name != entry.name || own.method != entry.method
            || !fits(own.size, entry.size) || !fits(own.compressed_size, entry.compressed_size))
            return false;
        *at += stray + head;
        if ((entry.method || !own.compressed_size) && mayEndEarlier(*at, entry))
            return false;
        *at += entry.compressed_size;
        if (own.flags & 8)
            passSizes(at, entry);
        return true;
    }

    // The sizes behind a part: with or without a mark, in four or eight bytes each.
    void passSizes(uint64_t *at, const ofd_zip_entry &entry)
    {
        const size_t mark = markAt(*at) == 0x08074b50 ? 4 : 0;
        const std::string_view sizes = read(*at + mark, 20);
        if (sizes.size() < 12)
            return;
        const unsigned char *packed = bytes(sizes) + 4;
        const bool isLong = sizes.size() == 20 && kw_le64(packed) == entry.compressed_size
            && kw_le64(packed + 8) == entry.size;
        if (isLong || kw_le32(packed) == uint32_t(entry.compressed_size))
            *at += mark + (isLong ? 20 : 12);
    }

    // Who reads on from a part that is packed or of unknown length finds its end in its bytes: another part
    // may follow there.
    bool mayEndEarlier(uint64_t at, const ofd_zip_entry &entry)
    {
        const size_t step = 1 << 16;
        bool any = false;
        for (uint64_t from = 0; from < entry.compressed_size && !any; from += step) {
            const uint64_t left = entry.compressed_size - from;
            const std::string_view piece = read(at + from, size_t(std::min<uint64_t>(left, step + 3)));
            any = memmem(piece.data(), piece.size(), partMark, sizeof partMark);
        }
        return any && !reachesItsEnd(entry);
    }

    bool reachesItsEnd(const ofd_zip_entry &entry)
    {
        int method = 0;
        fz_buffer *packed = nullptr;
        fz_var(packed);
        fz_try(ctx) packed = ofd_read_zip_entry_raw(ctx, archive, &entry, &method);
        fz_catch(ctx) return false;
        z_stream inflater = {};
        bool whole = false;
        if (method == 8 && inflateInit2(&inflater, -MAX_WBITS) == Z_OK) {
            unsigned char room[1 << 14];
            int result = Z_OK;
            inflater.next_in = packed->data;
            inflater.avail_in = uInt(packed->len);
            while (result == Z_OK) {
                inflater.next_out = room;
                inflater.avail_out = sizeof room;
                result = ::inflate(&inflater, Z_NO_FLUSH);
            }
            whole = result == Z_STREAM_END && inflater.avail_in == 0;
            inflateEnd(&inflater);
        }
        fz_drop_buffer(ctx, packed);
        return whole;
    }

    static bool isRecord(uint32_t mark)
    {
        return mark == LOCAL_HEADER || mark == CENTRAL_RECORD || mark == END_RECORD;
    }

    // What a program has left that changed the file by writing behind its end: older parts and directories.
    bool passLeftovers(uint64_t *at, uint64_t to)
    {
        while (*at < to) {
            const std::string_view head = read(*at, CENTRAL_SIZE);
            const auto number = [&](size_t place) {
                return place + 2 > head.size() ? 0 : kw_le16(bytes(head) + place);
            };
            const uint32_t mark = markAt(*at);
            if (mark == LOCAL_HEADER) {
                ofd_zip_entry part = {};
                const size_t length = readPartRecord(*at, &part);
                const ofd_zip_entry *own = ofd_find_archive_entry(archive, part.name.c_str());
                if (!length || !own || uint64_t(own->offset) <= *at
                    || (part.flags & 8 && !part.compressed_size))
                    return false;
                found.older.insert(own->name);
                *at += length + part.compressed_size;
            } else if (mark == CENTRAL_RECORD) {
                *at += CENTRAL_SIZE + number(28) + number(30) + number(32);
            } else if (mark == END_RECORD) {
                *at += END_SIZE + number(20);
            } else if (isRecord(markAt(*at + 4))) { // a stray word, which everybody passes over or refuses
                *at += 4;
            } else {
                return false;
            }
        }
        return *at == to;
    }

    // To the file's end.
    bool passDirectory(uint64_t *at)
    {
        if (!passLeftovers(at, index->directoryEnd))
            return false;
        if (markAt(*at) == ZIP64_END_RECORD) { // also where nobody has to look into it
            const std::string_view end = read(*at, 56);
            if (end.size() != 56 || kw_le64(bytes(end) + 40) != index->directoryEnd - index->directory
                || kw_le64(bytes(end) + 48) != index->directory - index->base)
                return false;
            *at += 12 + kw_le64(bytes(end) + 4);
        }
        *at += markAt(*at) == ZIP64_LOCATOR ? 20 : 0;
        const std::string_view end = read(*at, END_SIZE);
        const auto says = [&](size_t place, uint64_t value) { // the highest number: see above (4.4.1.4)
            const uint32_t stated = kw_le32(bytes(end) + place);
            return stated == value || stated == 0xffffffff;
        };
        return end.size() == END_SIZE && kw_le32(bytes(end)) == END_RECORD
            && says(12, index->directoryEnd - index->directory) && says(16, index->directory - index->base)
            && isPadding(*at + END_SIZE + kw_le16(bytes(end) + 20));
    }

    // Tapes and transfers fill the last block, or end its line.
    bool isPadding(uint64_t at)
    {
        const size_t most = 1 << 16; // where all programs look for the end of a file
        const std::string_view rest = read(at, most);
        return at + rest.size() == index->length
            && rest.find_first_not_of(std::string_view("\0\r\n", 3)) == std::string_view::npos;
    }

    // Another part of the same name, with other bytes. No two share any, so this takes no longer than to read
    // the file.
    bool isTwin(const ofd_zip_entry &entry)
    {
        const ofd_zip_entry *shown = index->hidden[entry.place] && entry.name.back() != '/'
            ? ofd_find_archive_entry(archive, entry.name.c_str())
            : nullptr;
        return shown
            && (shown->size != entry.size || shown->crc != entry.crc || rawBytes(*shown) != rawBytes(entry));
    }

    std::string rawBytes(const ofd_zip_entry &entry)
    {
        int method = 0;
        fz_buffer *raw = nullptr;
        fz_var(raw);
        fz_try(ctx) raw = ofd_read_zip_entry_raw(ctx, archive, &entry, &method);
        fz_catch(ctx) return "unread " + std::to_string(entry.place);
        std::string text(reinterpret_cast<char *>(raw->data), raw->len);
        fz_drop_buffer(ctx, raw);
        return text;
    }

    fz_context *ctx;
    fz_archive *archive;
    const kw_archive_index *index;
    std::string block;
    uint64_t blockStart = 0;
};

} // namespace

ofd_zip_walk ofd_walk_zip(fz_context *ctx, fz_archive *archive)
{
    const kw_archive_index *index = kw_index_of(archive);
    if (!index || !archive->file || index->growing || index->rebuilt)
        return {};
    Walk walk(ctx, archive);
    walk.found.proper = walk.run();
    return walk.found;
}
