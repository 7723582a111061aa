// Checks signatures: the digests of all that they cover, then their signed value.
#ifndef ENGINE_OFD_SIGN_VERIFY_H
#define ENGINE_OFD_SIGN_VERIFY_H

#include "crypto/pdf_value.h"
#include "engine/ofd/package.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/sign/signatures.h"

// 0 when the signature is valid, else a code of verdicts.def; signature->findings tell why. Time, signer and
// timestamp are filled in every case. A provider without a table leaves open whom to trust.
int ofd_verify_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature, int online);

// Reads the signed value and has the provider read the seal, so that the signature can be described before it
// is checked.
int ofd_sign_load_info(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature);

// What a value of either format says of its signer goes to the signature. His certificate is judged for the
// time when he has signed; `since`: when the signature was there, whatever it states.
void ofd_keep_value(ofd_provider *provider, const kw_pdf_value_info &info, ofd_signature *signature);
void ofd_judge_signer(
    ofd_provider *provider, const kw_pdf_value_info &info, int64_t since, ofd_signature *signature);
// What becomes of timestamp_verify's answer: anybody can make a sound timestamp.
int ofd_judge_timestamp(ofd_provider *provider, int state, const timestamp_info &stamp);

// Judges what the checks have added to the signature's findings, for those who draw it, too; answers the
// code.
int ofd_conclude(fz_context *ctx, ofd_signature *signature);

// Whether the signed value belongs to another Signature.xml than that of the given digest, or to another seal
// than that beside it, or was made by nobody. A provider alone knows whom to trust.
bool ofd_is_value_wrong(const ofd_signature_files &files, const std::string &digest);
bool ofd_is_value_wrong(
    fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const ofd_signature_files &files);

// ---- what they cover (coverage.cpp) ----

using ofd_covered_parts = std::unordered_map<std::string, std::string>; // digests by ofd_part_name

// Of the Signature.xml at that path: compares the covered parts with their digests.
void ofd_check_references(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &path,
    ofd_covered_parts *covered, kw_findings *found);
// Whether that is the document shown, and the whole of it. The signature gets what it leaves open.
void ofd_judge_coverage(
    fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered, ofd_signature *signature);
// Why a seal would leave a doubt from its first moment, in words for the user; null when it would not.
const char *ofd_sealing_doubt(fz_context *ctx, ofd_document *doc);
// Whether it states what the part was like.
bool ofd_names_part(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, const std::string &path);
// Pages with annotations that none of the signatures covers, as far as these were checked; answers their
// number.
int ofd_list_open_annots(fz_context *ctx, ofd_document *doc, std::vector<int> *pages);

// The signed list of all parts of a package with their digests, which shows when one was added or changed
// behind its back.

// Makes or renews "/OFDEntries.xml" and signs it; both files are written by the next save. 0 or an error
// code, after which the package is as before.
int ofd_do_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &cert_id);
// 0 intact, 2 parts were added or changed, 9 no list, else the code of the signature check.
int ofd_verify_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider);

// Their parts that need no signature. The list is the root of "/OFDEntries.xml".
ofd_xml *ofd_new_filelist(fz_context *ctx);
void ofd_fill_filelist(fz_context *ctx, ofd_document *doc, ofd_xml *root);
int ofd_verify_filelist(fz_context *ctx, ofd_document *doc, ofd_xml *root); // 0, 2 or 7

// Signatures whose files lie in the package though no list names them: somebody may have taken them out of
// the list, so that nobody checks them. Some programs also leave the files of revoked ones behind.
int ofd_count_unlisted_signatures(fz_context *ctx, ofd_document *doc);

#endif
