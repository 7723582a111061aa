// Signing: adds one signature to the active document. Nothing of the package changes before all is signed, so
// a signing that fails leaves it as it was.
#ifndef ENGINE_OFD_SIGN_SIGN_H
#define ENGINE_OFD_SIGN_SIGN_H

#include "engine/ofd/sign/place.h"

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

#endif
