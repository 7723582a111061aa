// What a signature can cover: the parts of a package and their digests.
#ifndef ENGINE_OFD_SIGN_PARTS_H
#define ENGINE_OFD_SIGN_PARTS_H

#include "engine/ofd/document.h"
#include "engine/ofd/sign/provider.h"

// Paths of all parts as saving would write them, changed ones first. The form is that of ofd_entry::path.
std::vector<std::string> ofd_list_parts(fz_context *ctx, ofd_document *doc);
// Whether the archive has two files of one name: programs differ in which of them they read.
bool ofd_has_doubled_parts(fz_context *ctx, ofd_document *doc);
// The parts that the active document's pages are made of: contents, templates and resource files; with files
// also the pictures, fonts and so on that these name, which takes reading them all.
std::vector<std::string> ofd_parts_of_pages(fz_context *ctx, ofd_document *doc, bool files);

// The digest of the bytes that saving writes. Parts of the archive go through in pieces. The provider is only
// asked for methods that the engine does not know. 0, OFD_ERROR_NO_PART or the provider's code.
int ofd_digest_part(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &method,
    const std::string &path, std::string *digest);

#endif
