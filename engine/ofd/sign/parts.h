// The parts of a package, and which of them make up the document that is shown.
#ifndef ENGINE_OFD_SIGN_PARTS_H
#define ENGINE_OFD_SIGN_PARTS_H

#include "engine/fitz/zip_reader.h"
#include "engine/ofd/package.h"

// A part as saving would write it.
struct ofd_saved_part {
    std::string changed;            // its path, unless
    const ofd_zip_entry *unchanged; // it would be copied from there

    std::string path() const // as in ofd_entry
    {
        return unchanged ? std::string("/") + ofd_zip_entry_name(unchanged) : changed;
    }
};
ofd_saved_part ofd_find_saved_part(ofd_document *doc, const std::string &path);
// Of two names that a part may have, saving writes the one that the document uses. This looks them all up.
void ofd_settle_part_names(fz_context *ctx, ofd_document *doc);
// All of them, those in the cache first.
std::vector<ofd_saved_part> ofd_list_parts(fz_context *ctx, ofd_document *doc);
// The archive's own name for a part. One whose name reads in two ways has that by which it is asked for: who
// signed it under one of them has not signed what the other calls.
std::string ofd_part_name(ofd_document *doc, const std::string &path);

// What a part is to the reader of the document, from what may come later to what was signed.
enum ofd_part_role {
    PART_TAGS,       // what its words mean to programs; also the list of them
    PART_ATTACHMENT, // the same
    PART_ANNOTATION, // the same
    PART_CONTENT,    // Document.xml, templates, resource files, and the pictures and fonts that these name
    PART_PAGE,
};
// All that the active document is made of, by ofd_part_name. A part with several roles has the highest. Some
// may be missing in the package.
using ofd_shown_parts = std::unordered_map<std::string, ofd_part_role>;
// Holds until the next call.
const ofd_shown_parts &ofd_list_shown_parts(fz_context *ctx, ofd_document *doc);

#endif
