// Package archives: zip files as they are found in practice, zip files that are still being downloaded, and
// folders. All three are used through MuPDF's archive functions (fz_read_archive_entry and so on); a leading
// "/" of a name makes no difference. MuPDF's own zip reader knows neither GBK names nor wrong counts.
#ifndef ENGINE_FITZ_ZIP_READER_H
#define ENGINE_FITZ_ZIP_READER_H

#include "engine/fitz/budget.h"
#include "engine/fitz/mupdf.h"

#include <set>
#include <string>

struct ofd_zip_entry {       // of a folder: name and size
    std::string name;        // UTF-8, without leading "/"
    std::string stored_name; // the bytes in the file, where they read as UTF-8 and as GBK; else empty
    int64_t offset;          // of its local header
    uint64_t compressed_size, size;
    uint32_t crc;
    uint32_t modified;     // date and time as zip files have them; 0 without
    bool called_as_stored; // the document names it as the file has it, not as GBK
    uint16_t flags, method;
    uint32_t place;      // among the archive's parts
    bool compact;        // its header has nothing but its name, and the next one follows its bytes at once
    mutable uint8_t sum; // an ofd_sum_state; threads may read the part side by side
};
// Whether unpacking the part has given the bytes that were packed.
enum ofd_sum_state : uint8_t { SUM_UNKNOWN, SUM_RIGHT, SUM_WRONG };
inline int ofd_sum_of(const ofd_zip_entry *entry) { return __atomic_load_n(&entry->sum, __ATOMIC_RELAXED); }
inline bool ofd_is_torn(const ofd_zip_entry *entry) { return ofd_sum_of(entry) == SUM_WRONG; }
inline void ofd_note_sum(const ofd_zip_entry *entry, bool right)
{
    if (!right && kw_was_refused()) // it may be sound
        return;
    __atomic_store_n(&entry->sum, uint8_t(right ? SUM_RIGHT : SUM_WRONG), __ATOMIC_RELAXED);
}

fz_archive *ofd_open_zip_archive(fz_context *ctx, const char *path);
fz_archive *ofd_open_zip_archive_with_stream(fz_context *ctx, fz_stream *stream); // keeps the stream
// The same for a document that somebody wants to see: where the file's directory is cut off or damaged, the
// parts are looked for one by one.
fz_archive *ofd_open_torn_zip(fz_context *ctx, fz_stream *stream);
// Whether they were: other programs may find others.
bool ofd_archive_is_rebuilt(fz_archive *archive);
// What its file says beside the directory. Never raises.
struct ofd_zip_walk {
    bool proper = true;          // each byte belongs to one record, and the directory names just these
    bool twins = false;          // two parts of one name differ
    std::set<std::string> older; // parts that a program has changed by writing behind the file's end
};
ofd_zip_walk ofd_walk_zip(fz_context *ctx, fz_archive *archive);
fz_archive *ofd_open_folder_archive(fz_context *ctx, const char *path);

// A zip file of which only the beginning has arrived. The stream's buffer holds all received bytes: they end
// at stream->wp, and stream->pos is their number.
fz_archive *ofd_open_progressive_zip(fz_context *ctx, fz_stream *stream);
// Takes up the parts that have arrived completely since the last call. Other archives stay as they are.
void try_ensure_zip_entries(fz_context *ctx, fz_archive *archive);

// Null for names that the archive does not hold.
const ofd_zip_entry *ofd_find_archive_entry(fz_archive *archive, const char *name);
// The same whatever the letter case, where a single one fits: among several their order would decide.
const ofd_zip_entry *ofd_find_archive_entry_folded(fz_archive *archive, const char *name);
bool ofd_has_folded_archive_entry(fz_archive *archive, const char *name); // one or several
// Whether the former has ever found several, so that other programs may read another part.
bool ofd_archive_is_undecided(fz_archive *archive);
// From 0. Null past the end, and for a part that an earlier one of the same name hides.
const ofd_zip_entry *ofd_archive_entry_at(fz_archive *archive, int place);
int ofd_count_zip_entries(fz_archive *archive);
// All others, for a loop: `for (const ofd_zip_entry *entry : kw_zip_entries(archive))`. Null has none.
struct kw_zip_entries {
    struct iterator {
        fz_archive *archive;
        int place, count;
        const ofd_zip_entry *operator*() const { return ofd_archive_entry_at(archive, place); }
        bool operator!=(const iterator &other) const { return place != other.place; }
        iterator &operator++()
        {
            while (++place < count && !**this) { }
            return *this;
        }
    };
    explicit kw_zip_entries(fz_archive *of)
        : archive(of)
        , count(ofd_count_zip_entries(of))
    {
    }
    iterator begin() const { return ++iterator{ archive, -1, count }; }
    iterator end() const { return { archive, count, count }; }
    fz_archive *archive;
    int count;
};
// In UTF-8, of two readings the one that the document uses.
const char *ofd_zip_entry_name(const ofd_zip_entry *entry);
// Where the entry's bytes lie in the file, their method (0 stored, 8 deflated) and their number.
int64_t ofd_find_zip_data(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, int *method, size_t *length);
// Whether some letters of its name are others there: a flipped bit. Programs differ in how they write names,
// not in these. Never raises.
bool ofd_is_misnamed(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry);
// The entry's bytes as the file has them.
fz_buffer *ofd_read_zip_entry_raw(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, int *method);
// Raises OFD_ERROR_FILE_CHANGED when these are no longer the bytes that the directory speaks of.
void ofd_check_zip_entry(fz_context *ctx, const ofd_zip_entry *entry, int method, fz_buffer *raw);
// The entry's unpacked bytes, piece by piece: a large part is never in memory as a whole.
typedef void ofd_take_bytes(void *user, const unsigned char *data, size_t length);
void ofd_stream_zip_entry(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, ofd_take_bytes *take, void *user);
// How the unpacked bytes begin; null where that costs as much as to read them all.
fz_buffer *ofd_read_zip_entry_head(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry);
// The whole of them, of a zip file. Notes a part that is torn; raises where nothing can be made of it.
fz_buffer *ofd_read_zip_entry(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry);
// The same file for another thread, to read entries of this archive from while it is open and nobody looks
// entries up. Null where that is not possible.
fz_archive *ofd_open_second_reader(fz_context *ctx, fz_archive *archive);
const char *ofd_zip_comment(fz_archive *archive); // "" without

#endif
