// The signed list of all parts of a package with their digests, which shows when one was added or changed
// behind its back.
#ifndef ENGINE_OFD_SIGN_INTEGRITY_H
#define ENGINE_OFD_SIGN_INTEGRITY_H

#include "engine/ofd/package.h"

struct ofd_provider; // sign/provider.h

// Makes or renews "/OFDEntries.xml" and signs it; both files are written by the next save. 0 or an error
// code, after which the package is as before.
int ofd_do_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &cert_id);
// 0 intact, 2 parts were added or changed, 9 no list, else the code of the signature check.
int ofd_verify_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider);

// Their parts that need no signature. The list is the root of "/OFDEntries.xml".
ofd_xml *ofd_new_filelist(fz_context *ctx);
void ofd_fill_filelist(fz_context *ctx, ofd_document *doc, ofd_xml *root);
int ofd_verify_filelist(fz_context *ctx, ofd_document *doc, ofd_xml *root); // 0, 2 or 7

// Checks the signed value that the entry names in SignedValue or SignedValueLoc against its bytes. The method
// is the OID of the digest.
int ofd_verify_plain_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_entry *entry, const char *method);

// Signatures whose files lie in the package though no list names them: somebody may have taken them out of
// the list, so that nobody checks them. Some programs also leave the files of revoked ones behind.
int ofd_count_unlisted_signatures(fz_context *ctx, ofd_document *doc);

#endif
