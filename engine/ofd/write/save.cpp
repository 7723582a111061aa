/*
 * Saves a package as a zip, over a file or into bytes. The saves go through write, which readies
 * the document and passes writePackage on as the callback that fills the output: orderOf lists the
 * parts, writePart copies or writes each. The readying touches the document itself, so end has to
 * follow every writing, failed or not. A save that goes on with its file moves the document onto
 * the new archive in goOnWith; copies and bytes leave it on the old one. For a sorted copy, the
 * log kept between ofd_begin_sorted and ofd_end_sorted gives the order.
 */
#include "engine/ofd/write/save.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/fonts_subset.h"
#include "engine/ofd/write/version_files.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/write/shared_file.h"

#include <algorithm>
#include <unordered_set>

namespace {

using Names = std::vector<std::string>;

// A part: what the archive and the cache hold of it, if anything.
struct Part {
    // Null for a part that stands only in the cache.
    const ofd_zip_entry *archived;
    // Null when the cache has nothing of the part, which writePart then takes as clean.
    ofd_entry *cached;
};

// One writing of a package.
struct Package {
    ofd_document *doc;
    bool sorted;
    // Null until writePackage fills it. It lives here and not in a local, so that the cleanup
    // still finds it after a raise has jumped out of the try block.
    const std::vector<Part> *order; // owned
};

// The parts of the read log: those of opening and of the first page, the last one read first; then page by
// page those that no page before had needed.
void addSorted(const Names &log, Names *order)
{
    std::unordered_set<std::string> known;
    Names group;
    // Empty strings in the log are the marks between pages. The step past the end flushes a last
    // group without a mark. Each group is turned round: a, b, mark, b, c, d gives b, a, d, c, as
    // the second b is already known.
    for (size_t i = 0; i <= log.size(); ++i)
        if (i == log.size() || log[i].empty()) {
            order->insert(order->end(), group.rbegin(), group.rend());
            group.clear();
        } else if (known.insert(log[i]).second) {
            group.push_back(log[i]);
        }
}

// Every part once. Parts stay where they stood; new ones follow.
const std::vector<Part> *orderOf(const Package &package)
{
    const ofd_document *doc = package.doc;
    const auto order = new std::vector<Part>;
    const auto cached = ofd_cached_archive_parts(doc);
    std::unordered_set<const void *> known;
    const auto add = [&](const ofd_zip_entry *archived, ofd_entry *entry) {
        // An archived part is known by its archive entry, a new one by its cache entry, so a part
        // reached by several ways keeps the first place it got.
        if (!known.insert(archived ? static_cast<const void *>(archived) : entry).second)
            return;
        const auto found = cached.find(archived);
        order->push_back({ archived, found == cached.end() ? entry : found->second });
    };
    const auto addNamed = [&](const std::string &path) {
        const ofd_zip_entry *archived = ofd_find_archive_entry(doc->archive, path.c_str());
        const auto found = doc->entry_index.find(path);
        // Names of folders are passed over, and so are logged names that neither the archive nor
        // the cache has.
        if (path.back() != '/' && (archived || found != doc->entry_index.end()))
            add(archived, archived ? nullptr : found->second);
    };
    Names log;
    // Needs the read log; kw_save_sorted, which alone asks for sorting, checks that there is one.
    if (package.sorted)
        addSorted(*doc->read_log, &log);
    // The order of these three passes is the order in the file: what the log names, the rest of
    // the archive as it stood, then parts that only the cache has.
    std::for_each(log.begin(), log.end(), addNamed);
    for (const ofd_zip_entry *archived : kw_zip_entries(doc->archive))
        if (archived->name.back() != '/')
            add(archived, nullptr);
    for (const ofd_entry *entry : doc->entries)
        addNamed(entry->path);
    return order;
}

void writePart(fz_context *ctx, ofd_document *doc, ofd_zip_writer *zip, const Part &part)
{
    const auto [archived, entry] = part;
    const int state = entry ? entry->state : int(ENTRY_CLEAN);
    if (state == ENTRY_DELETED || state == ENTRY_DECRYPTED) // of the latter the encrypted form is written
        return;
    const char *const path = entry ? entry->path.c_str() : ofd_zip_entry_name(archived);
    // Raw copying is only right while the archive's bytes still hold: a changed part, or one that
    // is cut, has to be read and packed anew.
    if (archived && state == ENTRY_CLEAN && !ofd_is_cut(doc, path)) {
        ofd_copy_zip_entry_raw(ctx, zip, doc->archive, archived);
        return;
    }
    fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, path);
    if (!bytes)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "cannot write %s", path);
    // A part from the archive keeps the name it has there; only a new one goes by its cache path.
    fz_try(ctx) ofd_write_zip_entry(ctx, zip, archived ? ofd_zip_entry_name(archived) : path, bytes);
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A package with several documents or versions keeps its comment: it may say that there is older content.
const char *commentOf(const ofd_document *doc)
{
    const bool several = doc->bodies.size() > 1 || (doc->active && doc->active->versions.size() > 1);
    const char *comment = several ? ofd_zip_comment(doc->archive) : "";
    return *comment ? comment : nullptr;
}

void writePackage(fz_context *ctx, fz_output *out, void *user)
{
    const auto package = static_cast<Package *>(user);
    ofd_zip_writer *zip = ofd_new_zip_writer(ctx, out);
    fz_try(ctx)
    {
        package->order = orderOf(*package);
        // Acts on the next entry, so it has to come before the first part is written.
        if (package->sorted)
            ofd_stamp_next_zip_entry(zip);
        for (size_t i = 0; i < package->order->size(); ++i)
            writePart(ctx, package->doc, zip, (*package->order)[i]);
        ofd_close_zip_writer(ctx, zip, commentOf(package->doc));
    }
    fz_always(ctx)
    {
        delete package->order;
        ofd_drop_zip_writer(ctx, zip);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// With a path into that file, without one into new bytes.
fz_buffer *write(fz_context *ctx, ofd_document *doc, const char *path, bool sorted)
{
    // These steps settle which parts there are and what they are called, so they come before
    // encryption and before orderOf looks at the parts.
    ofd_delete_unused_parts(ctx, doc);
    ofd_part_versions(ctx, doc);
    ofd_settle_part_names(ctx, doc);
    if (ofd_has_lost_words(ctx, doc))
        ofd_begin_cut(ctx, doc);
    const int code = ofd_encrypt_parts(ctx, doc);
    if (code)
        ofd_throw(ctx, code, "cannot encrypt the package");
    Package package = { doc, sorted, nullptr };
    // Null is returned for a file too, where it does not mean failure: failures raise.
    if (!path)
        return kw_written_bytes(ctx, writePackage, &package);
    kw_replace_file(ctx, path, writePackage, &package);
    return nullptr;
}

int whyNot(const ofd_document *doc, const char *path)
{
    if (!doc || !path || !*path)
        return OFD_ERROR_ARGUMENT;
    if (ofd_unpacked_folder_length(path))
        return OFD_ERROR_UNPACKED;                     // the name stands for a whole folder
    return doc->progressive ? OFD_ERROR_TRY_LATER : 0; // what has not arrived would be missing
}

int writeFile(fz_context *ctx, ofd_document *doc, const char *path, bool sorted)
{
    int code = 0;
    fz_var(code);
    fz_try(ctx) write(ctx, doc, path, sorted);
    fz_catch(ctx)
    {
        code = ofd_caught(ctx);
        fz_warn(ctx, "cannot save %s: %s", path, fz_caught_message(ctx));
    }
    return code;
}

// The archive holds every part now. When it cannot be opened, or lacks what may come back, the old archive
// and the marks stay: together they are still the document.
bool goOnWith(fz_context *ctx, ofd_document *doc, const char *path)
{
    // Looked at while the writing's marks are still there, since end runs only after this.
    if (doc->cut || !doc->left_out.empty())
        return false;
    fz_archive *archive = nullptr;
    fz_var(archive);
    // The new archive is opened before the old one is let go, so a failure here leaves the
    // document untouched.
    fz_try(ctx) archive = ofd_open_zip_archive(ctx, path);
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot open the saved file again: %s", fz_caught_message(ctx));
        return false;
    }
    ofd_drop_known_parts(ctx, doc);
    fz_drop_archive(ctx, doc->archive);
    doc->archive = archive;
    // Counts down, so that an entry taken out of the list does not shift those still to come.
    for (size_t i = doc->entries.size(); i-- > 0;) {
        ofd_entry *entry = doc->entries[i];
        if (entry->state == ENTRY_DELETED) {
            // The new archive was written without this part, so its mark has nothing left to hide.
            ofd_forget_entry(ctx, doc, entry);
        } else if (entry->state != ENTRY_DECRYPTED) {
            // The new archive holds these bytes now. Marked clean, the part is copied raw by the
            // next save. Decrypted entries keep their state, as the archive has only their
            // encrypted form.
            fz_drop_buffer(ctx, entry->stored);
            entry->stored = nullptr;
            entry->encrypted_path.clear();
            entry->state = ENTRY_CLEAN;
        }
    }
    return true;
}

// After each writing. `moves`: whether the document goes on with what was written.
void end(fz_context *ctx, ofd_document *doc, bool moves)
{
    ofd_encrypt_parts_done(ctx, doc, moves);
    ofd_end_cut(ctx, doc);
    ofd_put_back_left_out(ctx, doc);
}

int saveAndGoOn(fz_context *ctx, ofd_document *doc, const char *path)
{
    int code = whyNot(doc, path);
    if (code)
        return code;
    code = writeFile(ctx, doc, path, false);
    // goOnWith is an argument and so runs before end clears up. When it declines, the code stays
    // 0: the file is written, but the document keeps its old archive.
    end(ctx, doc, code == 0 && goOnWith(ctx, doc, path));
    // Raised rather than returned, and only after end, so that the document is in order again when
    // the caller gets the message.
    if (code == OFD_ERROR_DAMAGED)
        ofd_throw(ctx, code, "文件已损坏，有一部分无法读取，请导出为新的文件");
    return code;
}

int saveCopy(fz_context *ctx, ofd_document *doc, const char *path, bool sorted)
{
    int code = whyNot(doc, path);
    if (code)
        return code;
    code = writeFile(ctx, doc, path, sorted);
    end(ctx, doc, false);
    return code;
}

} // namespace

int ofd_save_document(fz_context *ctx, ofd_document *doc)
{
    // Comes before the writing, which would otherwise replace what others have saved to the same
    // file since.
    if (doc)
        ofd_take_up_saved_file(ctx, doc);
    return saveAndGoOn(ctx, doc, doc ? doc->file_name.c_str() : nullptr);
}

int ofd_save_document_as(fz_context *ctx, ofd_document *doc, const char *path)
{
    const int code = saveAndGoOn(ctx, doc, path);
    // Only after success, so a failed save leaves the document with its former name. Code 0 also
    // means that whyNot has found neither pointer null.
    if (code == 0)
        doc->file_name = path;
    return code;
}

int ofd_save_copy(fz_context *ctx, ofd_document *doc, const char *path)
{
    return saveCopy(ctx, doc, path, false);
}

fz_buffer *ofd_write_document_to_buffer(fz_context *ctx, ofd_document *doc)
{
    // The word only gets past the check for an empty path; no file is written under it.
    if (whyNot(doc, "bytes"))
        return nullptr;
    fz_buffer *buffer = nullptr;
    fz_var(buffer);
    fz_try(ctx) buffer = write(ctx, doc, nullptr, false);
    fz_catch(ctx) fz_warn(ctx, "cannot write the package: %s", fz_caught_message(ctx));
    // Runs after a failure too, as write may have stopped halfway through its preparations.
    end(ctx, doc, false);
    return buffer;
}

ofd_document *ofd_open_written_copy(fz_context *ctx, ofd_document *doc)
{
    fz_buffer *const bytes = ofd_write_document_to_buffer(ctx, doc);
    if (!bytes)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the package cannot be written");
    return kw_with(ctx, bytes, fz_drop_buffer,
        [=](fz_buffer *written) { return ofd_open_document_with_buffer(ctx, written); });
}

void ofd_begin_sorted(ofd_document *doc)
{
    // Drops a log from an earlier run, so that beginning twice starts afresh.
    ofd_end_sorted(doc);
    doc->read_log = new Names;
    // No mark follows these, so they fall into one group with the parts of the first page.
    for (const ofd_entry *entry : doc->entries) // read when the document was opened
        doc->read_log->push_back(entry->path);
}

void ofd_zip_sorted_entry(ofd_document *doc)
{
    if (doc->read_log)
        doc->read_log->emplace_back();
}

int kw_save_sorted(fz_context *ctx, ofd_document *doc, const char *path)
{
    return doc && doc->read_log ? saveCopy(ctx, doc, path, true) : 0;
}

void ofd_end_sorted(ofd_document *doc)
{
    delete doc->read_log;
    // With null here, later marks do nothing and ending twice does no harm.
    doc->read_log = nullptr;
}
