// Whether a zip file has the same parts from its first byte on, as downloads are read, as by its directory
// (APPNOTE.TXT 4.3.6).
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/zip_records.h"

#include <algorithm>
#include <libdeflate.h>
#include <memory>
#include <unistd.h>

namespace {

struct Walk {
    fz_context *const ctx;
    fz_archive *const archive;
    const kw_archive_index &index;
    ofd_zip_walk found = {};
    std::string block = {};
    uint64_t start = 0; // of that block
    int ends = 0;       // records that end the file
    bool isEnd = false; // the latest one does

    bool run()
    {
        if (read(0, 960).find("%PDF-") != std::string::npos) // under another name it opens here as that
            return false;
        std::vector<const ofd_zip_entry *> order;
        for (const ofd_zip_entry &entry : index.entries)
            order.push_back(&entry);
        std::sort(order.begin(), order.end(),
            [](const ofd_zip_entry *a, const ofd_zip_entry *b) { return a->offset < b->offset; });
        uint64_t at = index.prefix;
        for (const ofd_zip_entry *entry : order)
            if (!passGap(at, uint64_t(entry->offset)) || !passPart(*entry, &at))
                return false;
        if (!passGap(at, index.length) || !isEnd || ends > 1) // others take another directory
            return false;
        for (const ofd_zip_entry &entry : index.entries)
            if (index.hidden[entry.place] && entry.name.back() != '/')
                found.twins = found.twins
                    || bytesOf(*ofd_find_archive_entry(archive, entry.name.c_str())) != bytesOf(entry);
        return true;
    }

    // The bytes there, from a block that neighbours share. Fewer where the file ends or cannot be read.
    std::string_view read(uint64_t at, uint64_t length)
    {
        const uint64_t end = std::min(at + length, index.length);
        if (at < start || end > start + block.size()) {
            start = std::min(at, index.length);
            block.resize(size_t(std::min(std::max<uint64_t>(length, 1 << 16), index.length - start)));
            const auto to = reinterpret_cast<unsigned char *>(&block[0]);
            const int file = kw_steady_descriptor(archive->file);
            int64_t got = file < 0 ? 0 : pread(file, to, block.size(), off_t(start));
            fz_var(got);
            fz_try(ctx) got = file < 0 ? int64_t(kw_read_at(ctx, archive->file, start, to, block.size()))
                                       : got;
            fz_catch(ctx) fz_warn(ctx, "cannot read the package: %s", fz_caught_message(ctx));
            block.resize(size_t(std::max<int64_t>(got, 0)));
        }
        return std::string_view(block).substr(std::min(size_t(at - start), block.size()), length);
    }

    static size_t readRecord(std::string_view bytes, size_t at, ofd_zip_entry *part)
    {
        return kw_read_zip_record(
            part, reinterpret_cast<const unsigned char *>(bytes.data()) + at, bytes.size() - at);
    }

    // What programs leave that change a file by writing behind its end: older parts and directories. And what
    // stands behind all parts.
    bool passGap(uint64_t from, uint64_t to)
    {
        const std::string gap(from < to ? read(from, to - from) : "");
        for (size_t at = gap.find("PK"); at < gap.size(); at = gap.find("PK", at)) {
            const auto bytes = reinterpret_cast<const unsigned char *>(gap.data()) + at;
            const size_t left = gap.size() - at;
            const uint32_t mark = left < 4 ? 0 : kw_le32(bytes);
            if (mark == END_RECORD && left >= END_SIZE) {
                const uint64_t end = from + at + END_SIZE + kw_le16(bytes + 20);
                isEnd = end == index.length
                    || (to == index.length && end < to
                        && gap.find_first_not_of(padding, size_t(end - from)) == gap.npos);
                ends += isEnd;
            }
            ofd_zip_entry part = {};
            const size_t head = mark == LOCAL_HEADER ? readRecord(gap, at, &part) : 2;
            const ofd_zip_entry *now = head > 2 ? ofd_find_archive_entry(archive, part.name.c_str())
                                                : nullptr;
            if (mark == LOCAL_HEADER
                && (!now || uint64_t(now->offset) <= from + at || (part.flags & 8 && !part.compressed_size)))
                return false;
            if (now)
                found.older.insert(now->name);
            at += head + part.compressed_size;
        }
        return from <= to;
    }

    bool passPart(const ofd_zip_entry &entry, uint64_t *at)
    {
        const uint64_t most = LOCAL_SIZE + 2 * 0xffff + 4; // with a stray word before it
        for (const uint64_t length : { uint64_t(512), most }) {
            const std::string_view bytes = read(uint64_t(entry.offset), length);
            const size_t stray = bytes.compare(0, 4, "PK\3\4") ? 4 : 0;
            ofd_zip_entry own = {};
            const size_t head = bytes.size() > stray ? readRecord(bytes, stray, &own) : 0;
            if (!head)
                continue;
            // The sizes of writers that cannot go back stand behind the bytes (4.3.9).
            const auto fits = [](uint64_t stated, uint64_t size) { return stated == size || stated == 0; };
            *at = uint64_t(entry.offset) + stray + head + entry.compressed_size;
            const int usual = 0x80e; // how it was packed, where its sizes stand, and that names are UTF-8
                                     // (4.4.4)
            return !((own.flags | entry.flags) & ~usual) && own.name == entry.name
                && own.method == entry.method && fits(own.size, entry.size)
                && fits(own.compressed_size, entry.compressed_size)
                && (own.crc == entry.crc || (!own.crc && (own.flags & 8)))
                && ((!entry.method && own.compressed_size)
                    || !mayEndEarlier(*at - entry.compressed_size, entry));
        }
        return false;
    }

    // Who reads on from a part that is packed or of unknown length finds its end in its bytes: another part
    // may follow there.
    bool mayEndEarlier(uint64_t at, const ofd_zip_entry &entry)
    {
        bool any = false;
        const uint64_t step = 1 << 16;
        for (uint64_t from = 0; from < entry.compressed_size && !any; from += step)
            any = read(at + from, std::min(step + 3, entry.compressed_size - from)).find("PK\3\4")
                != std::string::npos;
        if (!any || entry.method != 8)
            return any;
        const std::string_view bytes = read(at, entry.compressed_size);
        size_t length = 0;
        const std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor *)> inflater(
            libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
        const std::unique_ptr<char[]> room(new char[entry.size + 1]);
        return libdeflate_deflate_decompress_ex(
                   inflater.get(), bytes.data(), bytes.size(), room.get(), entry.size, &length, nullptr)
            || length != bytes.size();
    }

    std::string bytesOf(const ofd_zip_entry &entry)
    {
        ofd_zip_entry own = {};
        const size_t head = readRecord(read(uint64_t(entry.offset), LOCAL_SIZE + 2 * 0xffff), 0, &own);
        return std::string(read(uint64_t(entry.offset) + head, entry.compressed_size));
    }

    const std::string_view padding{ "\0\r\n", 3 }; // tapes and transfers fill the last block, or end its line
};

} // namespace

ofd_zip_walk ofd_walk_zip(fz_context *ctx, fz_archive *archive)
{
    const kw_archive_index *index = kw_index_of(archive);
    if (!index || !archive->file || index->growing || index->rebuilt)
        return {};
    Walk walk{ ctx, archive, *index };
    walk.found.proper = walk.run();
    return walk.found;
}
