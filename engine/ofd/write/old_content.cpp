/*
 * Rewrites a marked zip package with just the files its directory lists, once its last user in
 * this process is done. ofd_begin_use enters the file name in a shared multiset and ofd_end_use
 * takes one entry out. When none is left, writeParts copies the listed entries into the
 * replacement. One mutex guards the multiset and stays locked during the rewrite.
 */
#include "engine/ofd/write/old_content.h"

#include "engine/fitz/replace_file.h"
#include "engine/fitz/zip_reader.h"
#include "engine/fitz/zip_writer.h"

#include <cstring>
#include <mutex>
#include <set>
#include <unistd.h>

static std::mutex usersGuard;
static std::multiset<std::string> users; // the marked files, once for each document that is open

static bool isMarked(fz_archive *archive) { return !strcmp(ofd_zip_comment(archive), "VMX_MULTI_DOC"); }

void ofd_begin_use(ofd_document *doc)
{
    if (!doc->marked_file.empty() || doc->progressive || doc->file_name.empty() || !isMarked(doc->archive))
        return;
    const std::lock_guard<std::mutex> lock(usersGuard);
    doc->marked_file = doc->file_name;
    users.insert(doc->marked_file);
}

static void writeParts(fz_context *ctx, fz_output *out, void *user)
{
    const auto archive = static_cast<fz_archive *>(user);
    ofd_zip_writer *zip = ofd_new_zip_writer(ctx, out);
    fz_try(ctx)
    {
        for (const ofd_zip_entry *entry : kw_zip_entries(archive))
            if (!entry->name.empty() && entry->name.back() != '/')
                ofd_copy_zip_entry_raw(ctx, zip, archive, entry);
        ofd_close_zip_writer(ctx, zip, nullptr);
    }
    fz_always(ctx) ofd_drop_zip_writer(ctx, zip);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_end_use(fz_context *ctx, ofd_document *doc)
{
    const std::string file = std::move(doc->marked_file);
    // A moved-from string has no certain content; clearing it makes a second end return at once.
    doc->marked_file.clear();
    if (file.empty())
        return;
    const std::lock_guard<std::mutex> lock(usersGuard); // nobody begins meanwhile
    const char *path = file.c_str();
    // Erasing by iterator takes out one entry, where erasing by value would drop all: with two
    // documents open on the file, the first end leaves a count of 1 and returns below.
    users.erase(users.find(file));
    if (users.count(file) || access(path, W_OK) != 0)
        return;
    fz_archive *archive = nullptr;
    fz_var(archive);
    fz_try(ctx)
    {
        archive = ofd_open_zip_archive(ctx, path); // as it is now
        if (isMarked(archive))
            kw_replace_file(ctx, path, writeParts, archive);
    }
    fz_always(ctx) fz_drop_archive(ctx, archive);
    fz_catch(ctx) fz_warn(ctx, "old content stays in %s: %s", path, fz_caught_message(ctx));
}
