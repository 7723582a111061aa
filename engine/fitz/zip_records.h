// The records of zip files, for whole files and for downloads.
#ifndef ENGINE_FITZ_ZIP_RECORDS_H
#define ENGINE_FITZ_ZIP_RECORDS_H

#include "engine/fitz/archive_index.h"

enum : uint32_t {
    LOCAL_HEADER = 0x04034b50,
    CENTRAL_RECORD = 0x02014b50,
    END_RECORD = 0x06054b50,
    ZIP64_LOCATOR = 0x07064b50,
    ZIP64_END_RECORD = 0x06064b50,
};
enum { LOCAL_SIZE = 30, CENTRAL_SIZE = 46, END_SIZE = 22 };

inline uint32_t kw_le16(const unsigned char *at) { return at[0] | at[1] << 8; }
inline uint32_t kw_le32(const unsigned char *at) { return kw_le16(at) | kw_le16(at + 2) << 16; }
inline uint64_t kw_le64(const unsigned char *at) { return kw_le32(at) | uint64_t(kw_le32(at + 4)) << 32; }

struct kw_zip_field {
    const unsigned char *at, *end;
};
// Of a record's extra fields the one of this type; nulls without.
kw_zip_field kw_find_zip_field(const unsigned char *extra, size_t length, uint32_t type);

// The name at `at`, with the extra fields behind it.
void kw_read_zip_name(
    ofd_zip_entry *entry, const unsigned char *at, size_t length, size_t extraLength, uint32_t flags);

// Reads the record before a part's bytes. Answers how long it is; 0 when it is not there completely.
size_t kw_read_zip_record(ofd_zip_entry *entry, const unsigned char *at, size_t left);
// Sizes and offset that do not fit 32 bits stand in an extra field, in this order.
void kw_apply_zip64(const unsigned char *extra, size_t length, ofd_zip_entry *entry, uint64_t *offset);

// Reads records for as long as there are any: the count in the end record is often wrong. One stray word
// before a record is passed over.
void kw_read_zip_directory(kw_archive_index *index, const unsigned char *at, size_t length, uint64_t base);

size_t kw_read_at(fz_context *ctx, fz_stream *stream, uint64_t offset, unsigned char *data, size_t length);
// An archive whose parts are read from the stream; somebody has yet to list them.
fz_archive *kw_new_zip_archive(fz_context *ctx, fz_stream *stream, kw_archive_index *shared = nullptr);

#endif
