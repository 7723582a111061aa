// What a signature can cover: the parts of a package and their digests.
#ifndef ENGINE_OFD_SIGN_PARTS_H
#define ENGINE_OFD_SIGN_PARTS_H

#include "crypto/der.h"
#include "engine/ofd/package.h"
#include "engine/ofd/sign/provider.h"

// Paths of all parts as saving would write them, changed ones first. The form is that of ofd_entry::path.
std::vector<std::string> ofd_list_parts(fz_context *ctx, ofd_document *doc);
// Whether the archive has two files of one name: programs differ in which of them they read.
bool ofd_has_doubled_parts(fz_context *ctx, ofd_document *doc);
// The archive's own name for a part, whichever of its names is given.
std::string ofd_part_name(ofd_document *doc, const std::string &path);
// All that the active document's pages are made of: contents, annotations, templates, resource files, and the
// pictures and fonts that these name. Some may be missing in the package.
std::vector<std::string> ofd_parts_of_pages(fz_context *ctx, ofd_document *doc);
// Whether the part can be opened as a document: OFD.xml alone decides which of them is shown.
bool ofd_is_document_root(fz_context *ctx, ofd_document *doc, const std::string &path);

// Digests answer 0 or the provider's code, which is only asked for methods that the engine does not know.
int ofd_digest_bytes(ofd_provider *provider, const std::string &method, der_bytes bytes, std::string *digest);
// Of the bytes that saving writes; also OFD_ERROR_NO_PART. Parts of the archive go through in pieces.
int ofd_digest_part(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &method,
    const std::string &path, std::string *digest);

#endif
