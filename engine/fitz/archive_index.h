// What the archives of zip_reader.h have in common: the list of their parts, and what MuPDF calls to look
// into it. For the files that open archives.
#ifndef ENGINE_FITZ_ARCHIVE_INDEX_H
#define ENGINE_FITZ_ARCHIVE_INDEX_H

#include "engine/fitz/zip_reader.h"

#include <deque>
#include <string_view>
#include <unordered_map>
#include <vector>

// What an archive holds, by name. Entries stay where they are while others are added.
struct kw_archive_index {
    std::deque<ofd_zip_entry> entries;
    std::deque<std::string> keys;                       // of names that are not clean
    std::unordered_map<std::string_view, size_t> names; // by those keys, nearly all by the names themselves
    std::vector<bool> hidden;                           // entries whose name an earlier one has
    std::unordered_map<std::string, size_t> folded;     // SIZE_MAX where several fit
    size_t foldedCount = 0;                             // of the entries that were sorted in there
    bool undecided = false;                             // somebody asked for one of several
    bool torn = false;                                  // the file's directory ends before its time
    bool inner = false;   // the directory is that of a file within, its own is gone
    bool rebuilt = false; // from what stands before the parts themselves
    std::string comment;
    std::string folder;                       // of a folder archive
    uint64_t prefix = 0, base = 0;            // where the zip file begins in its file, and offsets count from
    uint64_t directory = 0, directoryEnd = 0; // by its stated size
    uint64_t length = 0;                      // of the file; of a download as far as its parts are taken up
    size_t searched = 0;                      // of the next part there, whose end is still to come
    bool growing = false;

    const ofd_zip_entry *find(const char *name);
    const ofd_zip_entry *findFolded(const char *name);
    bool hasFolded(const char *name);
    void sortFolded();
    void add(ofd_zip_entry entry);
};

// An empty one, or one that shares the list of another archive, which must outlive it.
fz_archive *kw_new_archive(fz_context *ctx, fz_stream *stream, const char *format,
    decltype(fz_archive::read_entry) read, kw_archive_index *shared = nullptr);
kw_archive_index *kw_index_of(const fz_archive *archive); // null for archives of MuPDF's own
// Raises where find() answers null.
const ofd_zip_entry *kw_demand_archive_entry(fz_context *ctx, fz_archive *archive, const char *name);

#endif
