// The entries of any zip file, read, replaced and saved.

#include "engine/fitz/replace_file.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/read/schema_check.h"
#include "engine/table/kwpw_functions.h"
#include "engine/table/library.h"

#include "engine/fitz/errors.h"

#include <map>

// An archive on disk with a layer of entries in memory over it. It owns the context, the archive,
// the failing buffer and one reference to the bytes of each entry; kwpw_zip_close releases them.
struct kwpw_zip {
    struct Entry {
        fz_buffer *bytes;
        // True for bytes that were put and not yet saved to the zip's own path, false for those
        // merely read. Only changed entries replace anything when saving.
        bool changed;
    };
    fz_context *ctx = nullptr;
    std::string path;
    fz_archive *archive = nullptr;
    fz_buffer *failing = nullptr;         // of the last schema check
    std::map<std::string, Entry> entries; // read or put, by name without "/"
};

static std::string keyOf(const char *name)
{
    // "//a/b" becomes "a/b", so both spellings share one entry. A name of slashes alone becomes
    // empty, which reading and putting refuse.
    while (*name == '/')
        ++name;
    return name;
}

// Takes over the caller's reference to bytes. The earlier buffer of that name is dropped, which
// ends the life of a pointer that kwpw_zip_read_entry gave out for it.
static void keep(kwpw_zip *zip, const char *name, fz_buffer *bytes, bool changed)
{
    const auto [at, added] = zip->entries.try_emplace(keyOf(name), kwpw_zip::Entry{ nullptr, false });
    fz_drop_buffer(zip->ctx, at->second.bytes);
    at->second = { bytes, changed };
}

// Reads the file's directory anew; the old one stays when that fails.
static int openArchive(kwpw_zip *zip)
{
    fz_archive *archive = nullptr;
    // Set inside fz_try and read after it, so fz_var keeps the value from being lost in a longjmp.
    fz_var(archive);
    fz_try(zip->ctx) archive = ofd_open_zip_archive(zip->ctx, zip->path.c_str());
    fz_catch(zip->ctx) return ofd_caught(zip->ctx);
    fz_drop_archive(zip->ctx, zip->archive);
    zip->archive = archive;
    return 0;
}

kwpw_zip *kwpw_zip_open(const char *path)
{
    if (!path)
        return nullptr;
    const auto zip = new kwpw_zip;
    zip->path = path;
    zip->ctx = kwpw_new_context();
    if (zip->ctx && openArchive(zip) == 0)
        return zip;
    // Also reached without a context, which kwpw_zip_close allows for.
    kwpw_zip_close(zip);
    return nullptr;
}

void kwpw_zip_close(kwpw_zip *zip)
{
    if (!zip)
        return;
    if (zip->ctx) {
        for (const auto &[name, entry] : zip->entries)
            fz_drop_buffer(zip->ctx, entry.bytes);
        fz_drop_buffer(zip->ctx, zip->failing);
        fz_drop_archive(zip->ctx, zip->archive);
        // The context goes last, as each of the drops above needs it.
        fz_drop_context(zip->ctx);
    }
    delete zip;
}

const char *kwpw_zip_check_schema(kwpw_zip *zip, kwpw_schema_fn check, void *user)
{
    if (!zip || !check)
        return nullptr;
    fz_buffer *failing = nullptr;
    fz_var(failing);
    const char *text = nullptr;
    fz_var(text);
    fz_try(zip->ctx)
    {
        // The check runs on the archive as it was last opened; entries that were put but not saved
        // are not seen by it.
        failing = kw_check_schema_inside_zip(zip->ctx, zip->archive, check, user);
        text = fz_string_from_buffer(zip->ctx, failing);
    }
    fz_catch(zip->ctx)
    {
        fz_drop_buffer(zip->ctx, failing);
        return nullptr;
    }
    // The text returned lies within this buffer, so it lasts until the next check that succeeds or
    // until the zip is closed. A check that raises leaves the earlier result alone.
    fz_drop_buffer(zip->ctx, zip->failing);
    zip->failing = failing;
    return text;
}

const void *kwpw_zip_read_entry(kwpw_zip *zip, const char *name, int *length)
{
    if (!zip || !name || keyOf(name).empty())
        return nullptr;
    // Entries in memory come first, so one that was put is read back in its new form even before
    // saving.
    auto found = zip->entries.find(keyOf(name));
    if (found == zip->entries.end()) {
        fz_buffer *bytes = nullptr;
        fz_var(bytes);
        // The archive is asked with the name as given, leading slashes included; only the key in
        // memory is without them.
        fz_try(zip->ctx) bytes = fz_read_archive_entry(zip->ctx, zip->archive, name);
        fz_catch(zip->ctx) return nullptr;
        // The bytes are kept because the caller gets a pointer into them, not a copy. It holds
        // until the entry is replaced or the zip is closed.
        keep(zip, name, bytes, false);
        found = zip->entries.find(keyOf(name));
    }
    unsigned char *data = nullptr;
    const size_t size = fz_buffer_storage(zip->ctx, found->second.bytes, &data);
    if (length)
        *length = int(size);
    return data;
}

kwpw_result kwpw_zip_put_entry(kwpw_zip *zip, const char *name, const void *data, int length)
{
    // Null data is accepted with a length of 0, and makes an empty entry.
    if (!zip || !name || keyOf(name).empty() || length < 0 || (!data && length))
        return KWPW_BAD_ARGUMENT;
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(zip->ctx) bytes = fz_new_buffer_from_copied_data(
        zip->ctx, static_cast<const unsigned char *>(data), size_t(length));
    fz_catch(zip->ctx) return KWPW_NO_MEMORY;
    keep(zip, name, bytes, true);
    return KWPW_OK;
}

static const kwpw_zip::Entry *findChanged(const kwpw_zip *zip, const ofd_zip_entry *archived)
{
    // An archive entry may be known by two names, and a replacement put under either counts.
    // Entries that were only read are passed over, so that their archived form is copied as it is.
    for (const std::string *name : { &archived->name, &archived->stored_name }) {
        const auto found = zip->entries.find(*name);
        if (found != zip->entries.end() && found->second.changed)
            return &found->second;
    }
    return nullptr;
}

static void writeEntries(fz_context *ctx, kwpw_zip *zip, ofd_zip_writer *writer)
{
    // Entries of the archive keep their order, each replaced or copied raw. With a, b, c archived
    // and b and d put, the result is a, new b, c, d.
    for (int i = 0; i < fz_count_archive_entries(ctx, zip->archive); ++i) {
        const ofd_zip_entry *archived = ofd_archive_entry_at(zip->archive, i);
        if (!archived)
            continue;
        const kwpw_zip::Entry *changed = findChanged(zip, archived);
        if (changed)
            ofd_write_zip_entry(ctx, writer, archived->name.c_str(), changed->bytes);
        else
            ofd_copy_zip_entry_raw(ctx, writer, zip->archive, archived);
    }
    // What is left are the changed entries that the archive does not have, added in the order of
    // the map, which sorts by name.
    for (const auto &[name, entry] : zip->entries)
        if (entry.changed && !ofd_find_archive_entry(zip->archive, name.c_str()))
            ofd_write_zip_entry(ctx, writer, name.c_str(), entry.bytes);
}

static void writeZip(fz_context *ctx, fz_output *out, void *user)
{
    const auto zip = static_cast<kwpw_zip *>(user);
    const char *comment = ofd_zip_comment(zip->archive);
    ofd_zip_writer *writer = ofd_new_zip_writer(ctx, out);
    fz_try(ctx)
    {
        writeEntries(ctx, zip, writer);
        // An empty comment is passed on as null.
        ofd_close_zip_writer(ctx, writer, *comment ? comment : nullptr);
    }
    // The writer is dropped after success and failure alike, and an error then travels on to
    // kw_replace_file.
    fz_always(ctx) ofd_drop_zip_writer(ctx, writer);
    fz_catch(ctx) fz_rethrow(ctx);
}

kwpw_result kwpw_save_zip_as(kwpw_zip *zip, const char *path)
{
    if (!zip || !path)
        return KWPW_BAD_ARGUMENT;
    // The changed marks and the open archive stay as they were, so the zip still stands for its
    // own path and a later kwpw_save_zip writes the same changes there.
    fz_try(zip->ctx) kw_replace_file(zip->ctx, path, writeZip, zip);
    fz_catch(zip->ctx) return ofd_caught(zip->ctx);
    return KWPW_OK;
}

kwpw_result kwpw_save_zip(kwpw_zip *zip)
{
    // A null zip passes a null path and gets KWPW_BAD_ARGUMENT.
    const kwpw_result result = kwpw_save_zip_as(zip, zip ? zip->path.c_str() : nullptr);
    // The file has been replaced, so its directory is read anew before the marks are cleared. If
    // that fails the marks stay, and the answer is still that of the save.
    if (result == KWPW_OK && openArchive(zip) == 0)
        for (auto &[name, entry] : zip->entries)
            entry.changed = false;
    return result;
}
