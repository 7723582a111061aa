// Signatures on their way from one copy of a document to another: the three files of a signature as one
// block.
#ifndef ENGINE_OFD_SIGN_EXCHANGE_H
#define ENGINE_OFD_SIGN_EXCHANGE_H

#include "engine/ofd/sign/signatures.h"

// As records: name length, name, data length, data; the lengths are 32-bit little-endian.
int ofd_export_signature_files(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *block);
int ofd_import_signature_files(fz_context *ctx, ofd_document *doc, der_bytes block);

// As a zip file. These may raise.
int ofd_export_signature_zip(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *zip);
int ofd_import_signature_zip(fz_context *ctx, ofd_document *doc, der_bytes zip);

#endif
