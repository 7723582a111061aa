// What signatures cover: whether it is as it was signed, and what of the document they leave open.
#ifndef ENGINE_OFD_SIGN_COVERAGE_H
#define ENGINE_OFD_SIGN_COVERAGE_H

#include "engine/ofd/read/sealed.h"
#include "engine/ofd/sign/provider.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/table/kwpw_ops.h"

using ofd_covered_parts = std::unordered_map<std::string, std::string>; // digests by ofd_part_name

// Of the Signature.xml at that path: compares the covered parts with their digests.
void ofd_check_references(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &path,
    ofd_xml *references, ofd_covered_parts *covered, kw_findings *found);
// Whether that is the document shown, and the whole of it. The signature gets what it leaves open.
void ofd_judge_coverage(
    fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered, ofd_signature *signature);
// Pages with annotations that none of the signatures covers, as far as these were checked; answers their
// number.
int ofd_list_open_annots(fz_context *ctx, ofd_document *doc, std::vector<int> *pages);

#endif
