// Resources by ID: the page's resource files first, then the document's. What is built from them is kept
// for the next user of the same ID.
#ifndef ENGINE_OFD_RUN_RESOURCES_H
#define ENGINE_OFD_RUN_RESOURCES_H

#include "engine/ofd/package.h"

struct ofd_res {
    ofd_xml *element; // null: not found. Belongs to the resource file, which stays cached
    const char *base; // folder that file names in the element are relative to
    bool of_page;     // found in the page's own files
    bool missing;     // a file where it may stand has not arrived yet
    ofd_page *page;   // that it was searched for
};

// list is "Fonts", "DrawParams", "MultiMedias", "ColorSpaces" or "CompositeGraphicUnits". page may be null.
// A found result's base is valid until the next search. Raises when a file has not arrived yet.
ofd_res ofd_find_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *list, const char *id);
// The same, but it never raises.
ofd_res ofd_look_up_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *list, const char *id);
// Bytes of a package part named in a resource; null when it is missing. The caller drops them.
fz_buffer *ofd_read_res_file(fz_context *ctx, ofd_document *doc, const char *base, const char *name);

// A kind of built resource, described once as a static constant. build may raise, or answer null for a
// resource that cannot be used; neither is remembered.
struct ofd_res_kind {
    const char *list;
    void *(*build)(fz_context *ctx, ofd_document *doc, const ofd_res *res);
    void (*drop)(fz_context *ctx, void *built);
    size_t (*size)(fz_context *ctx, void *built); // of what is large and quickly built again; else null
};
// The built resource, or null. It belongs to the document.
void *ofd_load_res(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const ofd_res_kind *kind, const char *id);

// Forgets what was built: call it after a change of a resource file and when the document is dropped, never
// while a page runs.
void ofd_drop_resources(fz_context *ctx, ofd_document *doc);
// Forgets what only this page used, its resource and annotation files included, when it is dropped.
void ofd_drop_page_resources(fz_context *ctx, ofd_page *page);
// Forgets large ones when there are too many. Called after a page has run.
void ofd_trim_resources(fz_context *ctx, ofd_document *doc);

struct ofd_colorspace {
    int components = 3; // 1 gray, 3 RGB, 4 CMYK
    int bits = 8;
    int palette_size = 0;
    float (*palette)[4] = nullptr; // normalised
};

ofd_xml *ofd_load_draw_param(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id);
ofd_xml *ofd_load_composite_unit(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id);
const ofd_colorspace *ofd_load_colorspace(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id);
// The first colour space of the public resources whose palette has that entry, else the first of all.
const ofd_colorspace *ofd_load_palette_colorspace(fz_context *ctx, ofd_document *doc, int index);
// Belongs to the document: keep it for longer than the current object. Null when it cannot be read.
fz_image *ofd_load_image_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id);
// The media file's bytes, which the caller drops; its name is copied to name (size bytes) when given.
fz_buffer *ofd_load_multimedia(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id, char *name, size_t size);

#endif
