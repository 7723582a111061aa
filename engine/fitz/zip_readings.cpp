// Where other programs find other bytes in a zip file than we do. Some begin with another directory, some go
// by the records before the parts themselves, and folders of other systems take different names for one.
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/util.h"
#include "engine/fitz/zip_records.h"

#include <algorithm>
#include <unistd.h>

namespace {

using bytes = std::vector<unsigned char>;

struct reading {
    fz_context *ctx;
    fz_archive *archive;
    const kw_archive_index *index;
    std::set<uint64_t> directories; // where those begin that were looked into
    ofd_other_readings found;
};

// Never raises: shorter where the file ends or cannot be read.
bytes readAt(const reading &all, uint64_t at, uint64_t length)
{
    bytes data(size_t(std::min(length, all.index->length - std::min(at, all.index->length))));
    size_t got = 0;
    fz_var(got);
    const int file = kw_steady_descriptor(all.archive->file);
    if (file >= 0) { // without what the stream would read ahead each time
        data.resize(size_t(std::max<ssize_t>(pread(file, data.data(), data.size(), off_t(at)), 0)));
        return data;
    }
    fz_try(all.ctx) got = kw_read_at(all.ctx, all.archive->file, at, data.data(), data.size());
    fz_catch(all.ctx) fz_warn(all.ctx, "cannot read the package: %s", fz_caught_message(all.ctx));
    data.resize(got);
    return data;
}

// ---- directories ----

void addDirectory(reading *all, uint64_t start, uint64_t end, uint64_t base)
{
    const bytes mark = start < end ? readAt(*all, start, 4) : bytes();
    if (mark.size() != 4 || kw_le32(mark.data()) != CENTRAL_RECORD || !all->directories.insert(start).second)
        return;
    const bytes data = readAt(*all, start, end - start);
    kw_archive_index other;
    kw_read_zip_directory(&other, data.data(), data.size(), base);
    for (const ofd_zip_entry &entry : other.entries) {
        const ofd_zip_entry *own = ofd_find_archive_entry(all->archive, entry.name.c_str());
        if (!other.hidden[entry.place] && (!own || own->offset != entry.offset))
            all->found.names.insert(entry.name);
    }
}

// Offsets count from the file's beginning, or from where the directory has to begin by its size.
void addDirectories(reading *all, uint64_t end, uint64_t directory, uint64_t size)
{
    if (size <= end)
        addDirectory(all, end - size, end, end - size - directory);
    addDirectory(all, directory, end, 0);
}

// Some programs take the last mark, some one whose comment ends with the file, and some the longer record
// before it, whether or not it is asked for.
void addDirectories(reading *all)
{
    const uint64_t length = all->index->length,
                   begin = length - std::min<uint64_t>(length, 0xffff + END_SIZE);
    const bytes tail = readAt(*all, begin, length - begin);
    bool isLast = true;
    for (size_t at = tail.size() < END_SIZE ? 0 : tail.size() - END_SIZE + 1; at-- > 0;) {
        const unsigned char *record = &tail[at];
        if (kw_le32(record) != END_RECORD || (!isLast && kw_le16(record + 20) != tail.size() - at - END_SIZE))
            continue;
        isLast = false;
        const uint64_t place = begin + at;
        addDirectories(all, place, kw_le32(record + 16), kw_le32(record + 12));
        const bytes locator = place < 20 ? bytes() : readAt(*all, place - 20, 20);
        if (locator.size() != 20 || kw_le32(locator.data()) != ZIP64_LOCATOR)
            continue;
        const uint64_t longer = kw_le64(&locator[8]);
        const bytes end = readAt(*all, longer, 56);
        if (end.size() == 56 && kw_le32(end.data()) == ZIP64_END_RECORD)
            addDirectories(all, longer, kw_le64(&end[48]), kw_le64(&end[40]));
    }
}

// ---- records before the parts ----

// Answers where the part's bytes begin; 0 when no record stands there.
uint64_t readRecord(const reading &all, uint64_t at, ofd_zip_entry *found)
{
    const bytes head = readAt(all, at, LOCAL_SIZE);
    if (head.size() != LOCAL_SIZE || kw_le32(head.data()) != LOCAL_HEADER)
        return 0;
    const size_t nameLength = kw_le16(&head[26]), extraLength = kw_le16(&head[28]);
    bytes name = readAt(all, at + LOCAL_SIZE, nameLength + extraLength);
    if (name.size() != nameLength + extraLength)
        return 0;
    name.push_back(0);
    found->flags = uint16_t(kw_le16(&head[6]));
    found->method = uint16_t(kw_le16(&head[8]));
    found->compressed_size = kw_le32(&head[18]);
    found->size = kw_le32(&head[22]);
    kw_read_zip_name(found, name.data(), nameLength, extraLength, found->flags);
    return at + LOCAL_SIZE + nameLength + extraLength;
}

// The sizes may stand behind the part, or in a field for large ones; some programs leave them out.
bool fitsRecord(const ofd_zip_entry &entry, const ofd_zip_entry &found)
{
    const auto fits = [&](uint64_t stated, uint64_t size) {
        return stated == size || stated == 0 || stated == 0xffffffff || found.flags & 8;
    };
    return entry.name == found.name && entry.method == found.method && fits(found.size, entry.size)
        && fits(found.compressed_size, entry.compressed_size);
}

void addUnlisted(reading *all, uint64_t from, uint64_t to)
{
    const unsigned char mark[] = { 0x50, 0x4b, 0x03, 0x04 };
    const size_t pieceSize = 1 << 15;
    while (from < to) {
        const bytes piece = readAt(*all, from, std::min<uint64_t>(to - from, pieceSize));
        const auto at = std::search(piece.begin(), piece.end(), mark, mark + sizeof mark);
        if (at == piece.end()) {
            if (piece.size() < pieceSize)
                return;
            from += pieceSize - sizeof mark + 1;
            continue;
        }
        from += uint64_t(at - piece.begin());
        ofd_zip_entry found = {};
        const ofd_zip_entry *own = readRecord(*all, from, &found)
            ? ofd_find_archive_entry(all->archive, found.name.c_str())
            : nullptr;
        if (!found.name.empty())
            (own && uint64_t(own->offset) > from ? all->found.older : all->found.names).insert(found.name);
        from += sizeof mark;
    }
}

void addRecords(reading *all)
{
    std::vector<const ofd_zip_entry *> order;
    for (const ofd_zip_entry &entry : all->index->entries)
        order.push_back(&entry);
    std::sort(order.begin(), order.end(),
        [](const ofd_zip_entry *a, const ofd_zip_entry *b) { return a->offset < b->offset; });
    uint64_t end = 0;
    for (const ofd_zip_entry *entry : order) {
        const auto at = uint64_t(entry->offset);
        addUnlisted(all, end, at);
        ofd_zip_entry found = {};
        uint64_t begin = readRecord(*all, at, &found);
        if (!begin) // behind a stray word
            begin = readRecord(*all, at + 4, &found);
        if (begin && (at < end || !fitsRecord(*entry, found)))
            all->found.names.insert({ entry->name, found.name });
        end = std::max(end, begin + entry->compressed_size);
    }
    addUnlisted(all, end, all->index->length);
}

// ---- names ----

// As the part is called in a folder that knows no letter case and no points at the end, and that nobody
// leaves.
std::string nameInFolder(const std::string &name)
{
    std::string result;
    for (size_t from = 0; from < name.size();) {
        const size_t end = std::min(name.find('/', from), name.size());
        std::string segment = name.substr(from, end - from);
        segment.erase(segment.find_last_not_of(". ") + 1);
        result += segment.empty() ? "" : "/" + kw_ascii_lower(segment);
        from = end + 1;
    }
    return result;
}

void addTwins(reading *all)
{
    std::unordered_map<std::string, const std::string *> known;
    for (const ofd_zip_entry &entry : all->index->entries) {
        if (all->index->hidden[entry.place] || entry.name.back() == '/')
            continue;
        const auto [first, isNew] = known.emplace(nameInFolder(entry.name), &entry.name);
        if (!isNew)
            all->found.names.insert({ entry.name, *first->second });
    }
}

} // namespace

ofd_other_readings ofd_find_other_readings(fz_context *ctx, fz_archive *archive)
{
    reading all = { ctx, archive, kw_index_of(archive), {}, {} };
    if (!archive || !archive->file || !all.index || all.index->growing || all.index->rebuilt)
        return {};
    const char mark[] = "%PDF-";
    const bytes head = readAt(all, 0, 1024); // there PDF readers look for it
    all.found.is_pdf = std::search(head.begin(), head.end(), mark, mark + sizeof mark - 1) != head.end();
    addDirectories(&all);
    addRecords(&all);
    addTwins(&all);
    return all.found;
}
