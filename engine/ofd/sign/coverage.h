// What signatures cover: whether it is as it was signed, and what of the document they leave open.
#ifndef ENGINE_OFD_SIGN_COVERAGE_H
#define ENGINE_OFD_SIGN_COVERAGE_H

#include "engine/ofd/read/sealed.h"
#include "engine/ofd/sign/provider.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/table/kwpw_ops.h"

enum {                    // further codes: kwpw_verdict and crypto/ses.h
    PARTLY_COVERED = 202, // neither good nor bad: what is shown may not be what was signed
    OTHER_DOCUMENT = 203, // covers no page of the document shown
    WEAK_DIGEST = 204,    // neither good nor bad: something else may have the same digest
    TEXT_COVERED = 205,   // neither good nor bad: what is signed lies below something that is not
    OTHER_PICTURE = 206,  // the same: the page shows something else than the seal, or hardly any of it
    TWO_FACED = 207,      // the same: paper says something else than the screen
    OTHER_READING = 208,  // the same: other programs may read something else in the file
    UNTOLD = 209,         // the same: a check did not come to its end
    PART_LOCKED = 210,    // the same: what it covers can only be read with a password
};

using ofd_covered_parts = std::unordered_map<std::string, std::string>; // digests by ofd_part_name

// Of the Signature.xml at that path: compares the covered parts with their digests; 0 or the code of the
// first that differs, else PART_LOCKED where one cannot be read yet.
int ofd_check_references(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &path,
    ofd_xml *references, ofd_covered_parts *covered);
// 0, PARTLY_COVERED, OTHER_READING or OTHER_DOCUMENT. The signature gets what it leaves open, should it be
// valid.
int ofd_judge_coverage(
    fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered, ofd_signature *signature);
// Where that is OTHER_DOCUMENT: whether the package offers what is covered as another document or version.
bool ofd_covers_other_version(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered);
// Where that is PARTLY_COVERED: whether it covers a version to which pages were added, or with those.
bool ofd_covers_continued_version(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered);
// Pages with annotations that none of the signatures covers, as far as these were checked; answers their
// number.
int ofd_list_open_annots(fz_context *ctx, ofd_document *doc, std::vector<int> *pages);

#endif
