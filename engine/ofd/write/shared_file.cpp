#include "engine/ofd/write/shared_file.h"

#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/entry.h"

namespace {

fz_archive *openFile(fz_context *ctx, const ofd_document *doc)
{
    fz_archive *archive = nullptr;
    fz_var(archive);
    fz_try(ctx) archive = ofd_open_zip_archive(ctx, doc->file_name.c_str());
    fz_catch(ctx) archive = nullptr;
    return archive;
}

bool sameEntry(const ofd_zip_entry *a, const ofd_zip_entry *b)
{
    return a && b ? a->size == b->size && a->crc == b->crc : a == b;
}

// The parts that differ between both archives, with their leading "/".
std::vector<std::string> differences(fz_context *ctx, fz_archive *old, fz_archive *now)
{
    std::vector<std::string> names;
    for (fz_archive *archive : { old, now }) {
        const int count = fz_count_archive_entries(ctx, archive);
        for (int i = 0; i < count; ++i) {
            const ofd_zip_entry *entry = ofd_archive_entry_at(archive, i);
            if (!entry)
                continue;
            const char *name = entry->name.c_str();
            if (!sameEntry(ofd_find_archive_entry(old, name), ofd_find_archive_entry(now, name)))
                names.push_back("/" + entry->name);
        }
    }
    return names;
}

// Whether all that the other window changed lies outside this document and what was changed here.
bool concernsOthers(const ofd_document *doc, const std::vector<std::string> &names)
{
    const std::string &folder = doc->active->folder;
    for (const std::string &name : names) {
        const auto cached = doc->entry_index.find(name);
        const bool changedHere = cached != doc->entry_index.end() && cached->second->state != ENTRY_CLEAN;
        if (name != "/OFD.xml" && (changedHere || !name.compare(0, folder.size(), folder)))
            return false;
    }
    return folder.size() > 1;
}

// The file's OFD.xml with the entry of this document as it is here.
ofd_xml *mergeRoot(fz_context *ctx, ofd_document *doc, ofd_xml *now, ofd_xml *here)
{
    ofd_xml *theirs = ofd_get_doc_body(ctx, doc, now), *ours = ofd_get_doc_body(ctx, doc, here);
    if (!theirs || !ours || !kw_xml_copy_renumbered(ctx, theirs, ours, nullptr, XML_BEFORE))
        return nullptr;
    kw_xml_remove(ctx, theirs);
    return now;
}

} // namespace

void ofd_take_up_saved_file(fz_context *ctx, ofd_document *doc)
{
    if (doc->bodies.size() < 2 || !doc->active || doc->file_name.empty() || doc->encryption)
        return;
    fz_archive *now = openFile(ctx, doc), *old = doc->archive;
    const std::vector<std::string> names = now ? differences(ctx, old, now) : std::vector<std::string>();
    ofd_entry *here = ofd_read_entry_push(ctx, doc, nullptr, "/OFD.xml"), *there = nullptr;
    if (!names.empty() && here && concernsOthers(doc, names)) {
        // Read past the cache, which holds the root as it is here.
        const auto cached = doc->entry_index.find("/OFD.xml");
        doc->archive = now;
        doc->entry_index.erase(cached);
        there = ofd_read_entry(ctx, doc, "/OFD.xml");
        doc->entry_index["/OFD.xml"] = here;
        doc->archive = old;
    }
    const bool changed = here && here->state != ENTRY_CLEAN;
    if (there && (!changed || mergeRoot(ctx, doc, there->xml, here->xml))) {
        std::swap(here->xml, there->xml);
        std::swap(doc->archive, now);
        for (const std::string &name : names) {
            ofd_entry *stale = name == "/OFD.xml" ? nullptr : ofd_lookup_entry(doc, name.c_str());
            if (stale)
                ofd_forget_entry(ctx, doc, stale);
            ofd_drop_entry(ctx, stale);
        }
    }
    ofd_drop_entry(ctx, there);
    ofd_drop_entry(ctx, here);
    fz_drop_archive(ctx, now);
}
