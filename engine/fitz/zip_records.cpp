/*
 * Decodes the pieces that zip records have in common: names, extra fields, 64-bit sizes and the
 * header before a part. Names pass from kw_read_zip_name through setName to fromRoot, so that
 * entries from the directory and from local headers are called alike.
 */
#include "engine/fitz/zip_records.h"

#include "engine/fitz/util.h"

#include <algorithm>
#include <libdeflate.h>

// From the package's root, as parts are asked for and written.
static std::string fromRoot(std::string name)
{
    std::replace(name.begin(), name.end(), '\\', '/');
    size_t start = 0;
    // Goes one character at a time, so "/./a" becomes "a", while ".rels" and "../a" stay. The
    // string's closing zero ends the loop.
    while (name[start] == '/' || (name[start] == '.' && name[start + 1] == '/'))
        ++start;
    return name.substr(start);
}

// Names are UTF-8 or, by many Chinese programs, GBK without any mark. Two-byte sequences alone can be both:
// such an entry is found under either reading.
static void setName(ofd_zip_entry *entry, std::string name, bool markedUtf8)
{
    name.erase(std::min(name.find('\0'), name.size())); // nobody can ask for more
    const bool utf8 = kw_is_utf8(name.data(), name.size());
    const auto isLong = [](unsigned char c) { return c >= 0xe0; };
    const auto isAscii = [](unsigned char c) { return c < 0x80; };
    // The bytes C4 A3, for example, are one character in UTF-8 and one in GBK. Unmarked, they are
    // converted, and the UTF-8 reading is kept in stored_name.
    const bool sure = utf8
        && (markedUtf8 || std::all_of(name.begin(), name.end(), isAscii)
            || std::any_of(name.begin(), name.end(), isLong));
    std::string converted;
    if (!sure && kw_to_utf8("GB18030", name.data(), name.size(), &converted)) {
        if (utf8)
            entry->stored_name = fromRoot(name);
        name = std::move(converted);
    }
    // Only after the conversion, because the second byte of a GBK character can be a backslash.
    entry->name = fromRoot(std::move(name));
}

// A size beyond the end is cut to what is left. Without a match both pointers are null, so callers
// find a length of 0.
kw_zip_field kw_find_zip_field(const unsigned char *extra, size_t length, uint32_t type)
{
    while (length >= 4) {
        const size_t size = std::min<size_t>(kw_le16(extra + 2), length - 4);
        const unsigned char *at = extra + 4, *const end = at + size;
        if (kw_le16(extra) == type)
            return { at, end };
        extra = end;
        length -= 4 + size;
    }
    return { nullptr, nullptr };
}

// One of the extra fields may say it in UTF-8, for the very bytes of whose CRC it speaks.
void kw_read_zip_name(
    ofd_zip_entry *entry, const unsigned char *at, size_t length, size_t extraLength, uint32_t flags)
{
    const kw_zip_field utf8 = kw_find_zip_field(at + length, extraLength, 0x7075);
    const auto text = [](const unsigned char *from, const unsigned char *to) {
        return std::string(reinterpret_cast<const char *>(from), size_t(to - from));
    };
    // A version byte and four bytes of CRC precede the text. A CRC that does not fit means the
    // name was changed without this field.
    const bool stated = utf8.end - utf8.at > 5 && utf8.at[0] == 1
        && kw_le32(utf8.at + 1) == libdeflate_crc32(0, at, length);
    setName(entry, stated ? text(utf8.at + 5, utf8.end) : text(at, at + length), stated || flags & 0x800);
}

void kw_apply_zip64(const unsigned char *extra, size_t length, ofd_zip_entry *entry, uint64_t *offset)
{
    kw_zip_field field = kw_find_zip_field(extra, length, 1);
    // The field holds only the values that read 0xffffffff, in this order. If just the offset
    // does, it is the first eight bytes.
    for (uint64_t *value : { &entry->size, &entry->compressed_size, offset })
        if (*value == 0xffffffff && field.end - field.at >= 8) {
            *value = kw_le64(field.at);
            field.at += 8;
        }
}

size_t kw_read_zip_record(ofd_zip_entry *entry, const unsigned char *at, size_t left)
{
    if (left < LOCAL_SIZE || kw_le32(at) != LOCAL_HEADER)
        return 0;
    const size_t name = kw_le16(at + 26), extra = kw_le16(at + 28), length = LOCAL_SIZE + name + extra;
    if (left < length)
        return 0;
    entry->flags = uint16_t(kw_le16(at + 6));
    entry->method = uint16_t(kw_le16(at + 8));
    entry->crc = kw_le32(at + 14);
    entry->compressed_size = kw_le32(at + 18);
    entry->size = kw_le32(at + 22);
    // A local header states no offset; 0 keeps the third value from being taken.
    uint64_t none = 0;
    kw_apply_zip64(at + LOCAL_SIZE + name, extra, entry, &none);
    kw_read_zip_name(entry, at + LOCAL_SIZE, name, extra, entry->flags);
    return length;
}

// Moves the stream's position. Fewer bytes than asked for mean that the file ends there, which
// callers must test.
size_t kw_read_at(fz_context *ctx, fz_stream *stream, uint64_t offset, unsigned char *data, size_t length)
{
    fz_seek(ctx, stream, int64_t(offset), SEEK_SET);
    return fz_read(ctx, stream, data, length);
}
