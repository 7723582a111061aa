// Signing: adds one signature to the active document. Nothing of the package changes before all is signed, so
// a signing that fails leaves it as it was.
#ifndef ENGINE_OFD_SIGN_SIGN_H
#define ENGINE_OFD_SIGN_SIGN_H

#include "engine/ofd/sign/place.h"
#include "engine/ofd/sign/signatures.h"

struct ofd_annot;

struct ofd_sign_request {
    bool plain = false; // a certificate signs the whole package, without seal and stamps
    std::string seal,
        seal_id; // the seal's bytes and the provider's name for it; the certificate's when plain. Newer
                 // providers may keep the bytes until they sign: that does for PDF
    ofd_stamp_list stamps;
    bool clipped = false;       // the stamps show parts of the seal
    ofd_annot *annot = nullptr; // shows the signature in place of stamps
    std::string document_name;  // told to the provider
};

// 0 or an error code; provider->message says why. The new signature is the last of doc->signatures.
int ofd_sign(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request);

// What the provider is told of the document: JSON.
std::string ofd_signing_property(
    const std::string &doc_id, const std::string &document_name, const std::string &entry);

enum {
    DOCUMENT_ENCRYPTED = 17,
    DOCUMENT_CLOSED = 19, // a signature covers what further ones would change
};
const char *ofd_signing_refusal(int code); // in words for the user; null for other codes
const char *ofd_why_not_sign(fz_context *ctx, ofd_document *doc); // the same of the document as it is

// ---- leaving the package ----

// The provider cancels the seal first; when it refuses, nothing changes. Frees the signature.
int ofd_cancel_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature);
// All signatures of the active document, without asking a provider.
int ofd_clear_signatures(fz_context *ctx, ofd_document *doc);

// Signatures on their way from one copy of a document to another: the three files of a signature as one
// block.

// As records: name length, name, data length, data; the lengths are 32-bit little-endian.
int ofd_export_signature_files(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *block);
int ofd_import_signature_files(fz_context *ctx, ofd_document *doc, der_bytes block);

// As a zip file. These may raise.
int ofd_export_signature_zip(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *zip);
int ofd_import_signature_zip(fz_context *ctx, ofd_document *doc, der_bytes zip);

#endif
