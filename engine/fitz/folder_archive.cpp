// Packages that lie unpacked in a folder.
#include "engine/fitz/archive_index.h"
#include "engine/fitz/errors.h"

#include <filesystem>

namespace {

// Walks the folder and puts each regular file into the index under its path relative to that
// folder. An error on opening the folder or on moving to the next entry ends the walk quietly with
// what has been found.
void listFolder(kw_archive_index *index, const char *path)
{
    namespace fs = std::filesystem;
    index->folder = path;
    std::error_code error;
    const auto options = fs::directory_options::skip_permission_denied;
    for (fs::recursive_directory_iterator at(path, options, error), end; !error && at != end;
         at.increment(error)) {
        std::error_code ignored;
        // The folder's own children have depth 0. A directory at depth 65 is still visited but not
        // entered.
        if (at.depth() > 64)
            at.disable_recursion_pending();
        // The status of the link itself is asked for, so a link to a file does not count as
        // regular and is passed over.
        if (!fs::is_regular_file(at->symlink_status(ignored)))
            continue;
        ofd_zip_entry entry = {};
        entry.name = at->path().lexically_relative(path).generic_string();
        entry.size = at->file_size(ignored);
        index->add(std::move(entry));
    }
}

fz_buffer *readFolderEntry(fz_context *ctx, fz_archive *archive, const char *name)
{
    // The path is put together from the name in the index, not from the text asked for.
    const ofd_zip_entry *entry = kw_demand_archive_entry(ctx, archive, name);
    const char *folder = kw_index_of(archive)->folder.c_str();
    return kw_with(ctx, fz_asprintf(ctx, "%s/%s", folder, entry->name.c_str()), fz_free,
        [=](const char *path) { return fz_read_file(ctx, path); });
}

} // namespace

fz_archive *ofd_open_folder_archive(fz_context *ctx, const char *path)
{
    if (!path || !fz_is_directory(ctx, path))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot open folder %s", path ? path : "");
    fz_archive *archive = kw_new_archive(ctx, nullptr, "dir", readFolderEntry);
    listFolder(kw_index_of(archive), path);
    return archive;
}
