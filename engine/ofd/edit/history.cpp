/*
 * Keeps earlier states of the package's parts, for undo and redo and for one page's content. While
 * a snapshot records, ofd_record_part copies a part into it before the part is changed; snapshots
 * can nest, linked by outer from doc->recording. A history step holds one snapshot from before and
 * one from after, and undo or redo puts the parts of one of them back. Steps are begun and ended
 * in pairs, and undo and redo are refused in between. Page contents are kept on a stack of their
 * own, apart from the steps.
 */
#include "engine/ofd/edit/history.h"

#include "engine/ofd/edit/unit_objects.h"

#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/write/deleted_page.h"

#include <algorithm>
#include <utility>

// A part as it stood.
struct ofd_kept_part {
    std::string path;
    ofd_entry *copy; // null: it was not in the cache
};

struct ofd_snapshot {
    std::vector<ofd_kept_part> parts; // each path once
    fz_archive *archive;              // kept: it has what was not in the cache, also after saving
    ofd_snapshot *outer;              // records, too; of a page that was kept: what was kept before
};

struct ofd_history_step {
    ofd_snapshot *before, *after; // the latter once the step has ended
};

// Steps below current are done and those from current on are undone. With five steps and two of
// them undone, current is 3, and redo would take steps[3].
struct ofd_history {
    int limit = 1;
    int current = 0; // steps that are done
    bool open = false;
    std::vector<ofd_history_step> steps;
    ofd_snapshot *content = nullptr; // one page's, as it was kept last
};

namespace {

ofd_snapshot *newSnapshot(fz_context *ctx, const ofd_document *doc)
{
    return new ofd_snapshot{ {}, doc->archive ? fz_keep_archive(ctx, doc->archive) : nullptr, nullptr };
}

void dropSnapshot(fz_context *ctx, ofd_snapshot *snapshot)
{
    if (!snapshot)
        return;
    for (const ofd_kept_part &part : snapshot->parts)
        ofd_drop_entry(ctx, part.copy);
    fz_drop_archive(ctx, snapshot->archive);
    delete snapshot;
}

// Goes down the whole chain of outer. dropSnapshot leaves outer alone, because in a recording it
// belongs to somebody else.
void dropContents(fz_context *ctx, ofd_snapshot *last)
{
    while (last)
        dropSnapshot(ctx, std::exchange(last, last->outer));
}

// Null when there is no memory for it. Bytes are never changed in place, so both may hold them.
ofd_entry *copyOf(fz_context *ctx, const ofd_entry *entry)
{
    // Trees are edited in place and need a real copy, while buffers are just shared. Whether the
    // entry is cached, and the resources found in it, are not carried over.
    ofd_entry *copy = new ofd_entry;
    copy->path = entry->path;
    copy->state = entry->state;
    copy->encrypted_path = entry->encrypted_path;
    copy->xml = entry->xml ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    copy->bytes = entry->bytes ? fz_keep_buffer(ctx, entry->bytes) : nullptr;
    copy->stored = entry->stored ? fz_keep_buffer(ctx, entry->stored) : nullptr;
    return copy;
}

void save(fz_context *ctx, ofd_document *doc, ofd_snapshot *snapshot, const std::string &path)
{
    const auto same = [&](const ofd_kept_part &part) { return part.path == path; };
    // The first copy stays, since it shows the part before its first change. A later one would
    // already hold some of what is to be undone.
    if (std::any_of(snapshot->parts.begin(), snapshot->parts.end(), same))
        return;
    const auto cached = doc->entry_index.find(path);
    snapshot->parts.push_back(
        { path, cached == doc->entry_index.end() ? nullptr : copyOf(ctx, cached->second) });
}

// A part that was not in the cache is read again when it is next needed, from where it was.
void restoreUncached(fz_context *ctx, ofd_document *doc, const ofd_snapshot &from, const std::string &path)
{
    // The archive is still the one of that time, so it is enough to forget the cached entry.
    if (from.archive == doc->archive) {
        if (ofd_entry *entry = ofd_lookup_entry(doc, path.c_str())) {
            ofd_forget_entry(ctx, doc, entry);
            ofd_drop_entry(ctx, entry);
        }
        return;
    }
    // The archive was replaced since, so the part has to come from the old one. The variable is
    // set inside fz_try, and without fz_var its value could be lost when an error jumps out.
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        // Part paths start with a slash and names in the archive do not: "/Doc_0/data.xml" is
        // looked up as "Doc_0/data.xml".
        if (from.archive && fz_has_archive_entry(ctx, from.archive, path.c_str() + 1))
            bytes = fz_read_archive_entry(ctx, from.archive, path.c_str() + 1);
    }
    fz_catch(ctx) fz_warn(ctx, "%s cannot be put back: %s", path.c_str(), fz_caught_message(ctx));
    if (!bytes) {
        ofd_delete_entry(ctx, doc, path.c_str());
    } else if (ofd_is_xml_name(path.c_str())) {
        // Parsing leaves the bytes with this function, so it drops them; in the branch below they
        // are handed on.
        ofd_drop_entry(ctx,
            ofd_put_xml_entry(
                ctx, doc, nullptr, path.c_str(), ofd_parse_bytes(ctx, bytes->data, bytes->len)));
        fz_drop_buffer(ctx, bytes);
    } else {
        ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, path.c_str(), bytes));
    }
}

void restorePart(fz_context *ctx, ofd_document *doc, const ofd_snapshot &from, const ofd_kept_part &part)
{
    if (!part.copy) {
        restoreUncached(ctx, doc, from, part.path);
        return;
    }
    // The snapshot's copy is copied once more, because undo and redo may put the same snapshot
    // back many times.
    ofd_entry *copy = copyOf(ctx, part.copy), *entry = ofd_lookup_entry(doc, part.path.c_str());
    if (!entry) {
        copy->cached = true;
        // This reference is the cache's. The one from copyOf is dropped at the end.
        ++copy->refs;
        doc->entries.push_back(copy);
        doc->entry_index[copy->path] = copy;
    } else { // others hold it
        // The entry has to stay the same object, so only what it holds is exchanged. The old tree
        // and bytes then go with copy.
        std::swap(entry->xml, copy->xml);
        std::swap(entry->bytes, copy->bytes);
        std::swap(entry->stored, copy->stored);
        entry->state = copy->state;
        entry->resources.clear(); // it names elements of the tree that goes
        ofd_drop_entry(ctx, entry);
        entry = nullptr;
    }
    // What was saved meanwhile is no longer in the archive as it was.
    if (from.archive != doc->archive) {
        // Marked as changed, so that it does not pass for what the new archive holds.
        entry = ofd_lookup_entry(doc, part.path.c_str());
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        ofd_drop_entry(ctx, entry);
    }
    ofd_drop_entry(ctx, copy);
}

void restore(fz_context *ctx, ofd_document *doc, const ofd_snapshot &from)
{
    // Recording pauses, so that putting parts back is not itself noted as a change.
    ofd_snapshot *recording = doc->recording;
    doc->recording = nullptr;
    for (const ofd_kept_part &part : from.parts)
        restorePart(ctx, doc, from, part);
    doc->recording = recording;
    // What was read from the parts into the document's body may be out of date now.
    if (!from.parts.empty())
        ofd_read_body_again(ctx, doc);
}

void dropSteps(fz_context *ctx, ofd_history *history, size_t from, size_t to)
{
    for (size_t i = from; i < to; ++i) {
        dropSnapshot(ctx, history->steps[i].before);
        dropSnapshot(ctx, history->steps[i].after);
    }
    history->steps.erase(history->steps.begin() + long(from), history->steps.begin() + long(to));
}

// Ends the recording of a snapshot, and of those that were begun within it and never ended.
void stopRecording(ofd_document *doc, const ofd_snapshot *snapshot)
{
    // With C begun within B and B within A, ending B leaves A recording. A snapshot that is no
    // longer in the chain, having been stopped along with an outer one, changes nothing.
    for (const ofd_snapshot *at = doc->recording; at; at = at->outer)
        if (at == snapshot)
            doc->recording = snapshot->outer;
}

} // namespace

// Has to be called before the part changes. Each snapshot in the chain gets its own copy, so an
// inner one can be put back or dropped without the outer ones losing anything.
void ofd_record_part(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    for (ofd_snapshot *snapshot = doc->recording; snapshot; snapshot = snapshot->outer)
        save(ctx, doc, snapshot, path);
}

// Must be ended with ofd_end_snapshot, which frees it whether or not the parts are put back.
ofd_snapshot *ofd_begin_snapshot(fz_context *ctx, ofd_document *doc)
{
    ofd_snapshot *snapshot = newSnapshot(ctx, doc);
    snapshot->outer = doc->recording;
    doc->recording = snapshot;
    return snapshot;
}

void ofd_end_snapshot(fz_context *ctx, ofd_document *doc, ofd_snapshot *snapshot, bool back)
{
    stopRecording(doc, snapshot);
    if (back)
        restore(ctx, doc, *snapshot);
    dropSnapshot(ctx, snapshot);
}

// ---- one page ----

void ofd_keep_content(fz_context *ctx, ofd_page *page)
{
    ofd_document *doc = page->doc;
    if (!doc->history)
        doc->history = new ofd_history;
    const ofd_snapshot *before = doc->history->content;
    // Only one page's contents are kept at a time. Going on to another page gives up those of the
    // last one without putting them back.
    if (before && before->parts.front().path != page->fix->path)
        ofd_end_content(ctx, doc, false);
    ofd_snapshot *content = newSnapshot(ctx, doc);
    content->outer = doc->history->content;
    doc->history->content = content;
    // The page's own part goes in first; other functions rely on parts.front() being there and
    // naming the page.
    save(ctx, doc, content, page->fix->path);
    if (page->objects)
        for (const ofd_own_unit *unit : page->objects->units)
            save(ctx, doc, content, unit->part);
}

int ofd_end_content(fz_context *ctx, ofd_document *doc, bool back)
{
    ofd_snapshot *content = doc->history ? doc->history->content : nullptr;
    if (!content)
        return back ? int(OFD_ERROR_NO_PART) : 0;
    // Going back takes one level off the stack, while accepting the content gives up the whole
    // stack. With nothing kept, only going back is an error.
    doc->history->content = back ? content->outer : nullptr;
    if (back) {
        ofd_note_deleted_content(ctx, doc, content->parts.front().path); // it may have got new pictures
        for (const ofd_kept_part &part : content->parts)
            restorePart(ctx, doc, *content, part);
        for (const fixpage *page : doc->pages) {
            if (!page->loaded || page->path != content->parts.front().path)
                continue;
            ofd_drop_page_objects(page->loaded); // they point into what was there
            page->loaded->content_stale = true;
        }
        // Cut off, so that dropContents frees this level alone; the outer one is still the
        // history's.
        content->outer = nullptr;
    }
    dropContents(ctx, content);
    return 0;
}

bool ofd_may_come_back(const ofd_document *doc)
{
    return doc->history && (doc->history->content || !doc->history->steps.empty());
}

// ---- history ----

void ofd_history_drop(fz_context *ctx, ofd_document *doc)
{
    // An open step may still be recording, so doc->recording has to be cleared along with the
    // snapshots.
    if (doc->history) {
        dropSteps(ctx, doc->history, 0, doc->history->steps.size());
        dropContents(ctx, doc->history->content);
    }
    delete doc->history;
    doc->history = nullptr;
    doc->recording = nullptr;
}

int ofd_history_set_limit(ofd_document *doc, int limit)
{
    if (!doc || limit <= 0)
        return OFD_ERROR_ARGUMENT;
    if (!doc->history)
        doc->history = new ofd_history;
    // The limit only grows: 20 followed by 5 stays 20.
    doc->history->limit = std::max(doc->history->limit, limit);
    return 0;
}

int ofd_history_get_limit(const ofd_document *doc)
{
    return !doc ? 0 : doc->history ? doc->history->limit : 1;
}

int ofd_history_get_current(const ofd_document *doc)
{
    return doc && doc->history ? doc->history->current : 0;
}

int ofd_history_get_count(const ofd_document *doc)
{
    return doc && doc->history ? int(doc->history->steps.size()) : 0;
}

int ofd_history_begin_step(fz_context *ctx, ofd_document *doc)
{
    if (!doc || (doc->history && doc->history->open))
        return OFD_ERROR_ARGUMENT;
    if (!doc->history)
        doc->history = new ofd_history;
    ofd_history *history = doc->history;
    // A new step ends the chance to redo, even if it turns out to have changed nothing.
    dropSteps(ctx, history, size_t(history->current), history->steps.size());
    // With a limit of 3 and three steps done, the oldest goes and current falls to 2, then the new
    // step makes it 3 again. Dropping one is enough, because the limit does not shrink.
    if (history->current >= history->limit) {
        dropSteps(ctx, history, 0, 1);
        --history->current;
    }
    history->steps.push_back({ ofd_begin_snapshot(ctx, doc), nullptr });
    ++history->current;
    history->open = true;
    return 0;
}

int ofd_history_end_step(fz_context *ctx, ofd_document *doc)
{
    ofd_history *history = doc ? doc->history : nullptr;
    if (!history || !history->open)
        return OFD_ERROR_ARGUMENT;
    history->open = false;
    ofd_history_step &step = history->steps.back();
    stopRecording(doc, step.before);
    // Parts are recorded when they are read for a change, which may not have come.
    const auto unchanged = [&](const ofd_kept_part &part) {
        const auto now = doc->entry_index.find(part.path);
        const int state = now == doc->entry_index.end() ? int(ENTRY_CLEAN) : now->second->state;
        // A part that was already changed when the step began is kept, since its state cannot tell
        // whether the step changed it further.
        const bool clean = state == ENTRY_CLEAN && (!part.copy || part.copy->state == ENTRY_CLEAN);
        if (clean)
            ofd_drop_entry(ctx, part.copy);
        return clean;
    };
    auto &parts = step.before->parts;
    parts.erase(std::remove_if(parts.begin(), parts.end(), unchanged), parts.end());
    // A step without changes leaves no trace, so undo does not stop at it.
    if (parts.empty()) {
        dropSteps(ctx, history, history->steps.size() - 1, history->steps.size());
        --history->current;
        return 0;
    }
    // Takes the same parts as they are now, for redo to put back.
    step.after = newSnapshot(ctx, doc);
    for (const ofd_kept_part &part : parts)
        save(ctx, doc, step.after, part.path);
    return 0;
}

int ofd_history_undo(fz_context *ctx, ofd_document *doc)
{
    ofd_history *history = doc ? doc->history : nullptr;
    if (!doc || (history && history->open))
        return OFD_ERROR_ARGUMENT;
    if (!history || history->current == 0)
        return HISTORY_NOTHING_DONE;
    // current goes down first, so with three steps done it is steps[2] that is undone.
    restore(ctx, doc, *history->steps[size_t(--history->current)].before);
    return 0;
}

int ofd_history_redo(fz_context *ctx, ofd_document *doc)
{
    ofd_history *history = doc ? doc->history : nullptr;
    if (!doc || (history && history->open))
        return OFD_ERROR_ARGUMENT;
    if (!history || history->steps.empty())
        return HISTORY_NOTHING_UNDONE;
    if (size_t(history->current) == history->steps.size())
        return HISTORY_NOTHING_DONE;
    // The snapshot is there, because only an open step lacks it and that case was turned away
    // above.
    restore(ctx, doc, *history->steps[size_t(history->current++)].after);
    return 0;
}
