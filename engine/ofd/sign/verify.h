// Checks signatures: the digests of all that they cover, then their signed value.
#ifndef ENGINE_OFD_SIGN_VERIFY_H
#define ENGINE_OFD_SIGN_VERIFY_H

#include "crypto/timestamp.h"
#include "engine/ofd/sign/coverage.h"

// 0 when the signature is valid, else a code of verdicts.def; signature->findings tell why. Time, signer and
// timestamp are filled in every case. A provider without a table leaves open whom to trust.
int ofd_verify_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature, int online);

// Reads the signed value and has the provider read the seal, so that the signature can be described before it
// is checked.
int ofd_sign_load_info(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature);

// Time, signer and timestamp, as the signed value has them.
void ofd_describe_signature(
    ofd_provider *provider, const ofd_signature_files &files, ofd_signature *signature);

// What becomes of timestamp_verify's answer: anybody can make a sound timestamp.
int ofd_judge_timestamp(ofd_provider *provider, int state, const timestamp_info &stamp);

// Judges what the checks have added to the signature's findings, for those who draw it, too; answers the
// code.
int ofd_conclude(fz_context *ctx, ofd_signature *signature);

// Whether the signed value belongs to its Signature.xml, whose digest is given, and to the seal beside it.
int ofd_match_signed_value(const ofd_signature_files &files, const std::string &digest);
// The same, and whether the signer has made the value.
ofd_value_state ofd_judge_value(const ofd_signature_files &files, const std::string &digest);
ofd_value_state ofd_judge_value(
    fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const ofd_signature_files &files);

#endif
