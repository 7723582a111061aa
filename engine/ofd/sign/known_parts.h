// What signing and checking read of package parts: their digests, and what they say of other parts. Every
// signature asks the same of the same parts, so the answers are kept for as long as the archive is the same
// one. Parts that were changed since it was read are read anew each time.
#ifndef ENGINE_OFD_SIGN_KNOWN_PARTS_H
#define ENGINE_OFD_SIGN_KNOWN_PARTS_H

#include "crypto/der.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/package.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/provider.h"
#include "engine/records/findings.h"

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
    bool is_root = false;     // it can be opened as a document: OFD.xml alone decides which of them is shown
    bool substitutes = false; // it may have pictures that printers get others for
    bool tells_printing = false;
    bool is_far = false;                     // its numbers are so long that a part of some place may be lost
    int letter = 0;                          // kw_xml_letter
    std::vector<std::string> page_resources; // the files that a page or template names, as it names them
};
// Holds as long as the archive, or the statement.
const ofd_part_facts &ofd_facts_of(
    fz_context *ctx, ofd_document *doc, const std::string &path, ofd_part_facts &&room = ofd_part_facts());
// Whether it may have annotations for one of screen and paper.
bool ofd_has_one_sided_annots(fz_context *ctx, ofd_document *doc, const std::string &path);
// What the archive's file says beside its directory.
const ofd_zip_walk &ofd_walk_archive(fz_context *ctx, ofd_document *doc);

// Whether all parts are those of the archive. The files of an unpacked package can change at any time, so
// nothing is kept of them.
bool ofd_is_as_archived(const ofd_document *doc);
// Where ofd_list_shown_parts keeps its list, for the document with that root.
struct ofd_shown_list {
    std::string root;
    ofd_shown_parts parts;
    std::vector<std::string> trees; // those that have to be XML
    bool searched = false;
    kw_findings readings; // what others may read in them
};
ofd_shown_list *ofd_kept_shown_list(fz_context *ctx, ofd_document *doc);
// Where answers are kept that cost much, by the question and the parts that it is about.
using ofd_kept_answers = std::unordered_map<std::string, bool>;
ofd_kept_answers *ofd_keep_answers(fz_context *ctx, ofd_document *doc);
// What a signature states of the parts that it covers, by their names. Null while it may change.
struct ofd_stated_digest {
    std::string method, value;
};
using ofd_stated_digests = std::unordered_map<std::string, ofd_stated_digest>;
ofd_stated_digests *ofd_keep_stated_digests(
    fz_context *ctx, ofd_document *doc, const std::string &signature_path);

#endif
