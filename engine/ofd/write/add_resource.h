// Puts fonts and pictures into a package, for objects to refer to by ID.
#ifndef ENGINE_OFD_WRITE_ADD_RESOURCE_H
#define ENGINE_OFD_WRITE_ADD_RESOURCE_H

#include "engine/ofd/package.h"

// Each answers the resource's ID, or -1. What is there already is used again.
int ofd_add_image_resource(fz_context *ctx, ofd_document *doc, fz_buffer *picture); // an encoded one
// Sound, film and the like: type is "Image", "Audio" or "Video", suffix that of the file.
int ofd_add_media_resource(
    fz_context *ctx, ofd_document *doc, fz_buffer *bytes, const char *type, const char *suffix);
int ofd_add_font_resource(fz_context *ctx, ofd_document *doc, const char *name, bool bold, bool italic);
// Gives a Font resource this file. 0, or an error code: 2 when there is no such font.
int ofd_embedded_font_file(fz_context *ctx, ofd_document *doc, int id, fz_buffer *font);

#endif
