/*
 * Gives MuPDF an archive whose parts are looked up in an index in memory; only the reading of a
 * part is left to whoever makes the archive. Names are brought to one clean form both when they
 * are added and when they are sought, so that different spellings of a path meet. A second map
 * without regard to case is filled when first asked for. The ofd_ functions also take archives of
 * other kinds, and answer for them as if they were empty.
 */
#include "engine/fitz/archive_index.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"

#include <algorithm>
#include <cstring>

namespace {

// May be too strict, as with "a./b" or "name.", which costs no more than a needless cleaning.
// Leading slashes are not noticed here: callers see to them.
bool isClean(std::string_view name) // as nearly all are
{
    return name.find("//") == name.npos && name.find("./") == name.npos
        && (name.empty() || name.back() != '.');
}

// Names as MuPDF asks for them: it cleans "a/./b" and "a//b" before it looks a part up.
std::string keyOf(const char *name)
{
    while (*name == '/')
        ++name;
    std::string key = name;
    if (isClean(key))
        return key;
    // fz_cleanname takes the last slash away, which tells a folder from a file: "a//b/" must
    // become "a/b/".
    const bool folder = !key.empty() && key.back() == '/';
    if (!key.empty())
        key.resize(strlen(fz_cleanname(key.data())));
    return folder ? key + "/" : key;
}

std::string foldedKey(const char *name) { return kw_ascii_lower(keyOf(name)); }

struct Archive {
    // Has to stay first, since pointers to fz_archive are cast to Archive and back.
    fz_archive super;
    kw_archive_index *index;
    // A shared index belongs to somebody else and must outlive this archive.
    bool borrows_index;
};

void dropArchive(fz_context *, fz_archive *archive)
{
    if (!reinterpret_cast<Archive *>(archive)->borrows_index)
        delete reinterpret_cast<Archive *>(archive)->index;
}

// Includes hidden entries, so that places here are the same as those in the index.
int countEntries(fz_context *, fz_archive *archive) { return int(kw_index_of(archive)->entries.size()); }

const char *listEntry(fz_context *, fz_archive *archive, int place)
{
    const kw_archive_index *index = kw_index_of(archive);
    return place >= 0 && size_t(place) < index->entries.size() ? index->entries[place].name.c_str() : nullptr;
}

int hasEntry(fz_context *, fz_archive *archive, const char *name)
{
    return kw_index_of(archive)->find(name) != nullptr;
}

// From memory, so that two open entries do not move the file's position under each other.
fz_stream *openEntry(fz_context *ctx, fz_archive *archive, const char *name)
{
    // The stream keeps its own reference to the buffer, so ours can be dropped at once.
    return kw_with(ctx, archive->read_entry(ctx, archive, name), fz_drop_buffer,
        [=](fz_buffer *bytes) { return fz_open_buffer(ctx, bytes); });
}

} // namespace

const ofd_zip_entry *kw_archive_index::find(const char *name)
{
    std::string cleaned;
    std::string_view key = name ? name : "";
    // With nothing but slashes the search gives npos, and the whole name is taken off.
    key.remove_prefix(std::min(key.find_first_not_of('/'), key.size()));
    // `cleaned` owns the text that `key` then looks at; a clean name is sought without a copy.
    if (!isClean(key))
        key = cleaned = keyOf(name);
    const auto found = names.find(key);
    if (found == names.end())
        return nullptr;
    ofd_zip_entry *entry = &entries[found->second];
    // Looking a part up leaves a trace: once it was called by its stored name, ofd_zip_entry_name
    // gives that one from then on.
    entry->called_as_stored |= !entry->stored_name.empty() && key == keyOf(entry->stored_name.c_str());
    return entry;
}

bool kw_archive_index::hasFolded(const char *name)
{
    sortFolded();
    // Also true where several parts share the folded name, for which findFolded gives null.
    return folded.count(foldedKey(name));
}

void kw_archive_index::sortFolded()
{
    // Goes on where the last call stopped, so entries added since are caught up with. Hidden ones
    // are left out, or a mere double would make its name ambiguous.
    for (; foldedCount < entries.size(); ++foldedCount)
        if (!hidden[foldedCount]) {
            const auto [fit, isNew] = folded.emplace(
                foldedKey(entries[foldedCount].name.c_str()), foldedCount);
            // "A.xml" and "a.xml" meet in one key, which SIZE_MAX then marks as ambiguous; a third
            // one leaves it so.
            fit->second = isNew ? foldedCount : SIZE_MAX;
        }
}

const ofd_zip_entry *kw_archive_index::findFolded(const char *name)
{
    sortFolded();
    const auto found = name ? folded.find(foldedKey(name)) : folded.end();
    if (found == folded.end())
        return nullptr;
    // Stays set, so that one can ask after any number of searches whether one of them was
    // ambiguous.
    undecided |= found->second == SIZE_MAX;
    return found->second == SIZE_MAX ? nullptr : &entries[found->second];
}

void kw_archive_index::add(ofd_zip_entry entry)
{
    if (entry.name.empty())
        return;
    // Both maps lead to entries by this position, so entries must not be removed or reordered.
    entry.place = uint32_t(entries.size());
    entries.push_back(std::move(entry));
    const ofd_zip_entry &added = entries.back();
    const auto list = [&](const std::string &name) {
        const bool itself = name[0] != '/' && isClean(name);
        // emplace does not replace: a name that is taken stays with its first owner, be it as a
        // name or as a stored name.
        return names.emplace(itself ? name : keys.emplace_back(keyOf(name.c_str())), added.place).second;
    };
    // One flag for each entry, in the same order. A stored name that is taken, in contrast, hides
    // nothing.
    hidden.push_back(!list(added.name)); // of two parts with one name the first counts
    if (!added.stored_name.empty())
        list(added.stored_name);
}

fz_archive *kw_new_archive(fz_context *ctx, fz_stream *stream, const char *format,
    decltype(fz_archive::read_entry) read, kw_archive_index *shared)
{
    Archive *archive = fz_new_derived_archive(ctx, stream, Archive);
    archive->super.format = format;
    archive->super.drop_archive = dropArchive;
    archive->super.count_entries = countEntries;
    archive->super.list_entry = listEntry;
    archive->super.has_entry = hasEntry;
    archive->super.read_entry = read;
    archive->super.open_entry = openEntry;
    archive->index = shared ? shared : new kw_archive_index;
    archive->borrows_index = shared;
    return &archive->super;
}

kw_archive_index *kw_index_of(const fz_archive *archive)
{
    // The drop function serves as the mark of our own archives; without this test the cast would
    // read foreign memory.
    const bool ours = archive && archive->drop_archive == dropArchive;
    return ours ? reinterpret_cast<const Archive *>(archive)->index : nullptr;
}

const ofd_zip_entry *kw_demand_archive_entry(fz_context *ctx, fz_archive *archive, const char *name)
{
    // Only for archives of kw_new_archive, as the index is used without a test. The result is
    // never null.
    const ofd_zip_entry *entry = kw_index_of(archive)->find(name);
    if (!entry)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find named zip archive entry");
    return entry;
}

const ofd_zip_entry *ofd_find_archive_entry(fz_archive *archive, const char *name)
{
    return kw_index_of(archive) ? kw_index_of(archive)->find(name) : nullptr;
}

const ofd_zip_entry *ofd_find_archive_entry_folded(fz_archive *archive, const char *name)
{
    return kw_index_of(archive) ? kw_index_of(archive)->findFolded(name) : nullptr;
}

bool ofd_has_folded_archive_entry(fz_archive *archive, const char *name)
{
    return kw_index_of(archive) && kw_index_of(archive)->hasFolded(name);
}

bool ofd_archive_is_undecided(fz_archive *archive)
{
    return kw_index_of(archive) && kw_index_of(archive)->undecided;
}

bool ofd_archive_is_rebuilt(fz_archive *archive)
{
    return kw_index_of(archive) && kw_index_of(archive)->rebuilt;
}

const ofd_zip_entry *ofd_archive_entry_at(fz_archive *archive, int place)
{
    const kw_archive_index *index = kw_index_of(archive);
    // A hidden entry gives null although ofd_count_zip_entries counts it: a loop has to skip null,
    // not end there.
    return index && place >= 0 && size_t(place) < index->entries.size() && !index->hidden[size_t(place)]
        ? &index->entries[size_t(place)]
        : nullptr;
}

int ofd_count_zip_entries(fz_archive *archive)
{
    return kw_index_of(archive) ? int(kw_index_of(archive)->entries.size()) : 0;
}

const char *ofd_zip_entry_name(const ofd_zip_entry *entry)
{
    return (entry->called_as_stored ? entry->stored_name : entry->name).c_str();
}

const char *ofd_zip_comment(fz_archive *archive)
{
    return kw_index_of(archive) ? kw_index_of(archive)->comment.c_str() : "";
}
