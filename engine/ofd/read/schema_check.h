// Runs a caller's check over the XML parts of any package.
#ifndef ENGINE_OFD_READ_SCHEMA_CHECK_H
#define ENGINE_OFD_READ_SCHEMA_CHECK_H

#include "engine/fitz/mupdf.h"

// The name as OFD writes it when parts may have such a root element, in whatever case it was given; else
// null.
const char *ofd_part_root(const char *name);

// root: of the entry's root element, or null when OFD knows no such part. Above 0: the entry fails.
typedef int kw_xml_schema_check_fn(
    const char *data, int length, const char *root, const char *entry, void *user);
// New bytes: the names of the failing entries, each followed by ";". What cannot be read fails, too.
fz_buffer *kw_check_schema_inside_zip(
    fz_context *ctx, fz_archive *archive, kw_xml_schema_check_fn *check, void *user);

#endif
