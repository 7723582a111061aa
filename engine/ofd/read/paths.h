// Names of package parts. A part's path begins with "/" and uses no other separator.
#ifndef ENGINE_OFD_READ_PATHS_H
#define ENGINE_OFD_READ_PATHS_H

#include "engine/ofd/package.h"

// Removes ".", ".." with the segment before it and doubled or trailing "/"; "\" counts as "/". A path that
// begins with "/" never leaves the package; an empty result is ".".
std::string ofd_clean_path(const std::string &path);
// A location written in a part of that folder, as a cleaned path of the package.
std::string ofd_resolve_path(const std::string &folder, const char *location);
std::string ofd_path_folder(const std::string &path); // with its last "/"

// The parts of the archive, each once; what was added since is in the cache alone.
std::vector<std::string> ofd_archive_parts(fz_context *ctx, ofd_document *doc);
// Whether the package has the part, changed and protected parts included.
bool ofd_has_part(fz_context *ctx, ofd_document *doc, const std::string &path);
// The path under which the package has the part: programs write names in other letter case than the
// file's. The path itself when there is no such part.
std::string ofd_find_part(fz_context *ctx, ofd_document *doc, const std::string &path);
// For a new part: the path, or one with a number before its ending. No part bears that name in any letter
// case, not even one that the next saving takes away: older versions and other programs may still look for
// it.
std::string ofd_free_part(fz_context *ctx, ofd_document *doc, const std::string &path);
bool ofd_is_part_taken(fz_context *ctx, ofd_document *doc, const std::string &path);
bool ofd_is_folder_taken(fz_context *ctx, ofd_document *doc, const std::string &folder); // with its last "/"
// Both at once: what nearly every reader of a location wants.
std::string ofd_part_path(
    fz_context *ctx, ofd_document *doc, const std::string &folder, const char *location);

// Where the files lie that the resources of that file, with this root, name: their base.
std::string ofd_resource_base(const std::string &file, ofd_xml *root);
// The part that a resource names, where base is its file's. Some programs write its folder twice or not at
// all. Drawing and the check of signatures must meet the same part, so both ask here.
std::string ofd_resource_part(fz_context *ctx, ofd_document *doc, const std::string &base, const char *name);

// The Page element for that ID in a list of files by page, such as Annotations.xml; or null.
ofd_xml *ofd_find_listed_page(ofd_xml *list, int id);
// The file that this element of the list at that path names, or "".
std::string ofd_listed_page_file(
    fz_context *ctx, ofd_document *doc, const std::string &index, ofd_xml *listed_page);
// Has the list name this file for the page; false without memory.
bool ofd_list_page_file(fz_context *ctx, ofd_xml *list, int id, const std::string &location);
// "/Doc_0/Annots/Annotations.xml", or "" when the document has none.
std::string ofd_get_annotations_path(fz_context *ctx, ofd_document *doc);
// The file of an element of the attachment list; "" when the list does not say.
std::string ofd_attachment_part(fz_context *ctx, ofd_document *doc, ofd_xml *attachment);
// The annotation file of a page, or "".
std::string ofd_page_get_annot_path(fz_context *ctx, ofd_document *doc, const fixpage *fix);
// Those of all pages, by their IDs, for a walk over many: each single question goes through the whole list.
std::unordered_map<int, std::string> ofd_list_annot_paths(fz_context *ctx, ofd_document *doc);

#endif
