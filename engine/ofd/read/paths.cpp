/*
 * Turns locations written in XML into the paths under which the package holds its parts, and finds
 * free names for new parts. A location is joined to its folder and cleaned, then looked up as
 * written, then in other letter case, and at last from other folders. ofd_has_part decides at
 * these steps and knows of changes that are in the cache alone. The functions for page lists,
 * annotations and attachments build on that lookup.
 */
#include "engine/ofd/read/paths.h"

#include "engine/fitz/util.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

// Most paths are clean as they stand.
static bool isClean(const std::string &path)
{
    if (path.size() < 2 || path[0] != '/' || path.back() == '/')
        return false;
    // Names such as "/.x" fail here too; they take the long way and come out unchanged.
    for (size_t i = 0; i + 1 < path.size(); ++i) {
        if (path[i] == '\\' || (path[i] == '/' && (path[i + 1] == '/' || path[i + 1] == '.')))
            return false;
    }
    return path.back() != '\\';
}

// For example, "/Doc_0/./Pages/../Res\a.xml" becomes "/Doc_0/Res/a.xml".
std::string ofd_clean_path(const std::string &path)
{
    if (isClean(path))
        return path;
    const bool rooted = !path.empty() && (path[0] == '/' || path[0] == '\\');
    std::vector<std::string> segments;
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find_first_of("/\\", start), path.size());
        const std::string segment = path.substr(start, end - start);
        start = end + 1;
        if (segment.empty() || segment == ".")
            continue;
        // A ".." with nothing left to remove is dropped at the root and kept in a relative path:
        // "/../a" gives "/a", while "../a" stays.
        if (segment == ".." && !segments.empty() && segments.back() != "..")
            segments.pop_back();
        else if (segment != ".." || !rooted)
            segments.push_back(segment);
    }
    std::string clean;
    for (const std::string &segment : segments)
        clean += (clean.empty() && !rooted ? "" : "/") + segment;
    return clean.empty() ? (rooted ? "/" : ".") : clean;
}

// Blanks around the location are cut, as XML text may have line breaks there. A location that
// begins with a separator ignores the folder; a null or blank one gives the folder itself without
// its last "/": "/Doc_0/" gives "/Doc_0".
std::string ofd_resolve_path(const std::string &folder, const char *location)
{
    const char *blanks = " \t\r\n", *begin = location ? location + strspn(location, blanks) : "";
    size_t length = strlen(begin);
    while (length && strchr(blanks, begin[length - 1]))
        --length;
    std::string path;
    if (*begin != '/' && *begin != '\\') {
        path = folder;
        if (path.empty() || path.back() != '/')
            path += '/';
    }
    return ofd_clean_path(path.append(begin, length));
}

std::string ofd_path_folder(const std::string &path) { return path.substr(0, path.rfind('/') + 1); }

std::vector<std::string> ofd_archive_parts(fz_context *ctx, ofd_document *doc)
{
    std::vector<std::string> parts;
    const int count = doc->archive ? fz_count_archive_entries(ctx, doc->archive) : 0;
    for (int i = 0; i < count; ++i) {
        if (const ofd_zip_entry *entry = ofd_archive_entry_at(doc->archive, i))
            parts.push_back("/" + entry->name);
    }
    return parts;
}

bool ofd_has_part(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    if (path.empty())
        return false;
    // The cache goes first, since a part deleted there may still lie in the archive.
    const auto cached = doc->entry_index.find(path);
    if (cached != doc->entry_index.end())
        return cached->second->state != ENTRY_DELETED;
    return ofd_has_archive_entry(ctx, doc, path.c_str()) || ofd_is_protected_part(doc, path.c_str());
}

std::string ofd_find_part(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    if (path.empty() || ofd_has_part(ctx, doc, path))
        return path;
    const ofd_zip_entry *entry = ofd_find_archive_entry_folded(doc->archive, path.c_str());
    const std::string actual = entry ? "/" + entry->name : ofd_find_protected_part(doc, path);
    // Asked again because the entry found may be deleted in the cache; an empty name fails as
    // well.
    if (ofd_has_part(ctx, doc, actual))
        return actual;
    const std::string root = "/OFD.xml"; // has this name since the package was opened, whatever it had before
    return !strcasecmp(path.c_str(), root.c_str()) && ofd_has_part(ctx, doc, root) ? root : path;
}

bool ofd_is_part_taken(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // Stricter than ofd_has_part: an archived name counts even when its part is deleted, and a
    // name in names_taken counts whatever its number.
    return ofd_has_part(ctx, doc, path) || ofd_has_folded_archive_entry(doc->archive, path.c_str())
        || doc->names_taken.count(kw_ascii_lower(path))
        || !ofd_find_protected_part(doc, path).empty();
}

bool ofd_is_folder_taken(fz_context *ctx, ofd_document *doc, const std::string &folder)
{
    // The folder's last "/" keeps "/Doc_1/" from matching "/Doc_10/a.xml".
    const auto lies = [&folder](const std::string &path) {
        return !strncasecmp(path.c_str(), folder.c_str(), folder.size());
    };
    const std::vector<std::string> archived = ofd_archive_parts(ctx, doc);
    return std::any_of(archived.begin(), archived.end(), lies)
        || std::any_of(doc->entries.begin(), doc->entries.end(),
            [&](const ofd_entry *entry) { return lies(entry->path); });
}

std::string ofd_free_part(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // A point before the last "/" belongs to a folder, so the number then goes at the end:
    // "/a.b/c" becomes "/a.b/c_1", but "/a/c.png" becomes "/a/c_1.png".
    const size_t point = path.rfind('.'),
                 stem = point == path.npos || point < path.rfind('/') ? path.size() : point;
    if (!ofd_is_part_taken(ctx, doc, path))
        return path;
    const auto named = [&](int number) {
        return path.substr(0, stem) + "_" + std::to_string(number) + path.substr(stem);
    };
    // Enters the path into names_taken, so it has to come after the test above. The number kept
    // there spares the next part of this name the search from 1.
    int &last = doc->names_taken[kw_ascii_lower(path)];
    if (!ofd_is_part_taken(ctx, doc, named(last))) // that change was put back
        last = 0;
    while (ofd_is_part_taken(ctx, doc, named(++last))) { }
    return named(last);
}

// With folder "/Doc_0/", the location "Doc_0/Res/a.png" first gives "/Doc_0/Doc_0/Res/a.png"; if
// that is missing in other letter case too, "/Doc_0/Res/a.png" is tried. When nothing is found the
// first path comes back, so callers still have to ask ofd_has_part.
std::string ofd_part_path(fz_context *ctx, ofd_document *doc, const std::string &folder, const char *location)
{
    const std::string path = ofd_resolve_path(folder, location);
    if (ofd_has_part(ctx, doc, path)) // as nearly always
        return path;
    const std::string part = ofd_find_part(ctx, doc, path);
    if (folder.size() <= 1 || ofd_has_part(ctx, doc, part))
        return part;
    // Some programs write the path from the package's root without its leading "/".
    const std::string rooted = ofd_resolve_path("/", location);
    return ofd_has_part(ctx, doc, rooted) ? rooted : path;
}

// A base from BaseLoc lacks the last "/", the file's own folder has it; ofd_resolve_path takes
// both.
std::string ofd_resource_base(const std::string &file, ofd_xml *root)
{
    const char *location = fz_xml_att(root, "BaseLoc");
    const std::string folder = ofd_path_folder(file);
    return location && *location ? ofd_resolve_path(folder, location) : folder;
}

std::string ofd_resource_part(fz_context *ctx, ofd_document *doc, const std::string &base, const char *name)
{
    const std::string path = ofd_part_path(ctx, doc, base, name);
    if (!doc->active || ofd_has_part(ctx, doc, path))
        return path;
    const std::string &folder = doc->active->folder;
    // Meant for a folder written twice: with folder "/Doc_0/" and base "/Doc_0/Doc_0/Res" the
    // second try is in "/Doc_0/Res". Taking size() - 1 keeps the leading "/" and needs a folder
    // that is not empty.
    const bool inside = !base.compare(0, folder.size(), folder);
    for (const std::string &other : { folder, inside ? base.substr(folder.size() - 1) : folder }) {
        const std::string part = ofd_part_path(ctx, doc, other, name);
        if (ofd_has_part(ctx, doc, part))
            return part;
    }
    return path;
}

ofd_xml *ofd_find_listed_page(ofd_xml *list, int id)
{
    ofd_xml *page = fz_xml_find_down(list, "Page");
    // An element without PageID counts as 0; the first match wins.
    while (page && ofd_int_attribute(page, "PageID", 0) != id)
        page = fz_xml_find_next(page, "Page");
    return page;
}

bool ofd_list_page_file(fz_context *ctx, ofd_xml *list, int id, const std::string &location)
{
    // An element already there is changed, not joined by a second, since readers stop at the
    // first.
    ofd_xml *page = ofd_find_listed_page(list, id);
    if (!page)
        page = kw_xml_append_child(
            ctx, list, "Page", kw_xml_new_attribute(ctx, "PageID", std::to_string(id).c_str()));
    return ofd_set_child_text(ctx, page, "FileLoc", location.c_str());
}

std::string ofd_get_annotations_path(fz_context *ctx, ofd_document *doc)
{
    // The path of an absent file comes back as it was, so a result that is not empty does not
    // prove that the file is there.
    return doc->active ? ofd_find_part(ctx, doc, doc->active->annotations) : std::string();
}

std::string ofd_listed_page_file(
    fz_context *ctx, ofd_document *doc, const std::string &index, ofd_xml *listed_page)
{
    const char *location = kw_xml_get_text(ofd_named_or_first(listed_page, "FileLoc"));
    std::string path = location ? ofd_part_path(ctx, doc, ofd_path_folder(index), location) : "";
    // In "/Doc_0/Annots/" the location "Annots/Page_0/A.xml" would double "Annots"; taken from the
    // document's folder it fits.
    if (location && !ofd_has_part(ctx, doc, path))
        path = ofd_part_path(ctx, doc, doc->active->folder, location);
    return ofd_has_part(ctx, doc, path) ? path : "";
}

std::string ofd_attachment_part(fz_context *ctx, ofd_document *doc, ofd_xml *attachment)
{
    const char *location = kw_xml_get_text(fz_xml_find_down(attachment, "FileLoc"));
    // Here the path comes back even when the part is missing, where ofd_listed_page_file would
    // give "".
    return location ? ofd_part_path(ctx, doc, ofd_path_folder(doc->active->attachments), location) : "";
}

std::string ofd_page_get_annot_path(fz_context *ctx, ofd_document *doc, const fixpage *fix)
{
    const std::string index = ofd_get_annotations_path(ctx, doc);
    // It stays in the cache: every page that is loaded looks into it.
    ofd_entry *entry = index.empty() ? nullptr : ofd_read_entry_push(ctx, doc, nullptr, index.c_str());
    ofd_xml *page = entry ? ofd_find_listed_page(entry->xml, fix->id) : nullptr;
    const std::string path = ofd_listed_page_file(ctx, doc, index, page);
    // Dropped after the path is made, because page points into this entry's tree.
    ofd_drop_entry(ctx, entry);
    return path;
}

// Pages that the list does not name are absent from the map; those whose file is missing have "".
std::unordered_map<int, std::string> ofd_list_annot_paths(fz_context *ctx, ofd_document *doc)
{
    std::unordered_map<int, std::string> paths;
    const std::string index = ofd_get_annotations_path(ctx, doc);
    ofd_entry *entry = index.empty() ? nullptr : ofd_read_entry_push(ctx, doc, nullptr, index.c_str());
    for (ofd_xml *page = fz_xml_find_down(entry ? entry->xml : nullptr, "Page"); page;
         page = fz_xml_find_next(page, "Page")) {
        const auto [place, isNew] = paths.emplace(ofd_int_attribute(page, "PageID", 0), std::string());
        if (isNew) // of two elements for one page the first counts
            place->second = ofd_listed_page_file(ctx, doc, index, page);
    }
    ofd_drop_entry(ctx, entry);
    return paths;
}
