// Puts fonts and pictures into a package, for objects to refer to by ID.
#ifndef ENGINE_OFD_WRITE_ADD_RESOURCE_H
#define ENGINE_OFD_WRITE_ADD_RESOURCE_H

#include "engine/ofd/package.h"

// Each answers the resource's ID, or -1. What is there already is used again.
int ofd_add_image_resource(fz_context *ctx, ofd_document *doc, fz_buffer *picture); // an encoded one
int ofd_add_font_resource(fz_context *ctx, ofd_document *doc, const char *name, bool bold, bool italic);

#endif
