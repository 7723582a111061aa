// Checks signatures: the digests of all that they cover, then their signed value.
#ifndef ENGINE_OFD_SIGN_VERIFY_H
#define ENGINE_OFD_SIGN_VERIFY_H

#include "crypto/timestamp.h"
#include "engine/ofd/sign/coverage.h"

enum { NO_SIGNED_VALUE = 201 }; // further codes: coverage.h

// 0 when the signature is valid, else a code; signature->verdict has the words for it. Time, signer and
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

bool ofd_is_wrong(int code);                              // not good, and no matter of what could not be told
void ofd_keep_answer(ofd_signature *signature, int code); // for those who draw it
const char *ofd_verify_text(int code);                    // what users read; "" for codes of other operations
// After the text of another doubt: what the provider, which has these words for it, leaves open of the
// signer.
std::string ofd_signer_doubt_too(int code, const std::string &words);

// Whether the signed value belongs to its Signature.xml, whose digest is given, and to the seal beside it.
int ofd_match_signed_value(const ofd_signature_files &files, const std::string &digest);
// The same, and whether the signer has made the value.
ofd_value_state ofd_judge_value(const ofd_signature_files &files, const std::string &digest);
ofd_value_state ofd_judge_value(
    fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const ofd_signature_files &files);

#endif
