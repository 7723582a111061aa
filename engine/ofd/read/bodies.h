// The documents inside a package (DocBody) and their versions.
#ifndef ENGINE_OFD_READ_BODIES_H
#define ENGINE_OFD_READ_BODIES_H

#include "engine/ofd/package.h"

void ofd_parse_ofd_xml(fz_context *ctx, ofd_document *doc, ofd_xml *root); // raises on a malformed one
void ofd_parse(fz_context *ctx, ofd_document *doc);                        // reads the active body

void ofd_drop_bodies(fz_context *ctx, ofd_document *doc); // with all that was read of the active one

// The active body's DocBody in a tree of OFD.xml, or null.
ofd_xml *ofd_get_doc_body(fz_context *ctx, ofd_document *doc, ofd_xml *root);

// Indexes of bodies count from 0.
int ofd_count_doc_bodies(ofd_document *doc);
int set_active_doc(
    fz_context *ctx, ofd_document *doc, int index); // 0 also past the end, which changes nothing
int get_doc_versions(fz_context *ctx, ofd_document *doc, int index, int **out); // a new array (fz_malloc)
int get_doc_default_version(ofd_document *doc, int index);
// The roots of all versions of the active body that are there.
std::vector<std::string> ofd_version_roots(fz_context *ctx, ofd_document *doc);
// Chosen by its Index; set_active_doc makes it effective.
int set_active_version(ofd_document *doc, int index, int version);
char *get_multi_doc_title(fz_context *ctx, ofd_document *doc, int index); // new text (fz_malloc), or null

// Reads the active body again after its parts were put back. Its pages stay the same records. Never raises.
void ofd_read_body_again(fz_context *ctx, ofd_document *doc);

#endif
