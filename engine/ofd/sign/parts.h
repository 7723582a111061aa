// The parts of a package, and which of them make up the document that is shown.
#ifndef ENGINE_OFD_SIGN_PARTS_H
#define ENGINE_OFD_SIGN_PARTS_H

#include "crypto/der.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/package.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/sign/provider.h"
#include "engine/records/findings.h"

#include <optional>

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

// What signing and checking read of package parts: their digests, and what they say of other parts. Every
// signature asks the same of the same parts, so the answers are kept for as long as the archive is the same
// one. Parts that were changed since it was read are read anew each time.

// Digests answer 0 or the provider's code, which is only asked for methods that the engine does not know.
int ofd_digest_bytes(ofd_provider *provider, const std::string &method, der_bytes bytes, std::string *digest);

// Of the bytes that saving writes; also OFD_ERROR_NO_PART. Large parts of the archive go through in pieces.
int ofd_digest_part(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &method,
    const ofd_saved_part &part, std::string *digest);
// Finds the digests of many parts out at once, on several threads: ofd_digest_part has them at hand then.
void ofd_digest_ahead(
    fz_context *ctx, ofd_document *doc, const std::string &method, const std::vector<ofd_saved_part> &parts);

// What an XML part says of others, and how it says it.
struct ofd_part_facts {
    bool is_root = false; // it can be opened as a document: OFD.xml alone decides which of them is shown
    int letter = 0;       // kw_xml_letter
    ofd_noted_values noted;
    std::vector<std::string> page_resources; // the files that a page or template names, as it names them
};
// Holds as long as the archive, or the statement.
const ofd_part_facts &ofd_facts_of(
    fz_context *ctx, ofd_document *doc, const std::string &path, ofd_part_facts &&room = ofd_part_facts());
// What the archive's file says beside its directory.
const ofd_zip_walk &ofd_walk_archive(fz_context *ctx, ofd_document *doc);

// Whether all parts are those of the archive. The files of an unpacked package can change at any time, so
// nothing is kept of them.
bool ofd_is_as_archived(const ofd_document *doc);
struct ofd_kept_answers {
    struct {
        std::string root; // of the document whose parts were listed
        ofd_shown_parts parts;
        std::vector<std::string> trees; // those that have to be XML
        std::optional<kw_findings> readings; // what others may read in them
    } shown;
    struct {
        std::string root; // of the document that is not among them
        std::unordered_set<std::string> parts;
    } others;                                    // version_files.h
    std::unordered_map<std::string, bool> pages; // by the question and the page
};
ofd_kept_answers *ofd_keep_answers(fz_context *ctx, ofd_document *doc);

#endif
