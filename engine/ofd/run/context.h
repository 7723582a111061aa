// The state of a running page: what the current object inherits, where it lies and what may be seen of it.
//
// Matrices map an object's own millimetres straight to the device, so paths, glyph positions, line widths and
// dashes stay in millimetres and are handed to the device with the state's matrix.
#ifndef ENGINE_OFD_RUN_CONTEXT_H
#define ENGINE_OFD_RUN_CONTEXT_H

#include "engine/ofd/run/graphic_unit.h"

#include <unordered_set>

struct ofd_gstate {
    fz_matrix matrix;   // object space to device, with the object's own CTM
    fz_matrix position; // the same without that CTM: the Boundary's corner is its origin
    fz_rect clip;       // what may be seen, in device units; empty: nothing is drawn
    int blend;          // FZ_BLEND_NORMAL, FZ_BLEND_MULTIPLY
    ofd_graphic_unit unit;
};

struct ofd_run_context {
    fz_device *dev;
    fz_cookie *cookie; // may be null
    const char *usage; // "View", "Print", ...
    fz_matrix root;    // page space, or an annotation's, to device
    fz_image *seal;    // what an ImageObject with SealAnnot shows
    ofd_gstate *states;
    int capacity, top;
    ofd_xml *nested[64]; // composite units and pattern cells being drawn
    bool again[64];      // of each: it was drawn before, or is drawn many times
    int depth;
    std::unordered_set<ofd_xml *> *drawn; // content that was entered
    int repeated;                         // how many of `again` are set
    int budget;                           // objects that repeated content may still draw
    size_t mesh_points;                   // of the gradients that were drawn
};

// page_matrix maps the page's millimetres to the device. The first state holds it, with nothing visible.
ofd_run_context *ofd_new_run_context(
    fz_context *ctx, fz_device *dev, fz_cookie *cookie, fz_matrix page_matrix, const char *usage);
void ofd_drop_run_context(fz_context *ctx, ofd_run_context *run);

inline ofd_gstate *ofd_state(ofd_run_context *run) { return &run->states[run->top]; }
void ofd_gsave(fz_context *ctx, ofd_run_context *run);
void ofd_grestore(fz_context *ctx, ofd_run_context *run);

// Guards what refers to content elsewhere (composite units, patterns, templates) against running in circles.
// Answers false when the content must be left out; else ofd_leave ends it. repeats: it will be drawn many
// times.
bool ofd_enter(fz_context *ctx, ofd_run_context *run, ofd_xml *content, bool repeats = false);
// Counts an object, or one that costs as much as several. False when the page has drawn enough: what stands
// in the file is always drawn, but what it repeats has a limit that grows with the file.
bool ofd_may_draw(ofd_run_context *run, int objects = 1);
void ofd_leave(ofd_run_context *run);

// Pops a clip without ever raising, so that it may stand in fz_always.
void ofd_pop_clip(fz_context *ctx, ofd_run_context *run);
void ofd_push_rect_clip(fz_context *ctx, ofd_run_context *run, fz_rect rect); // device units
// Cuts what the object covers (device units) off at its Boundary. Most objects stay within and need no clip;
// answers the number of clips to pop.
int ofd_push_boundary_clip(fz_context *ctx, ofd_run_context *run, fz_rect covered);
// Pushes what the object's Clips element says, if it has one; answers the number of clips to pop.
int ofd_push_clips(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *object);
// Whether a mask says what is left to be seen: that of lines, or of several areas.
bool ofd_is_clipped_by_mask(ofd_xml *object);
// A state that blends needs a group round the object; area is in device units. Answers whether one began.
bool ofd_begin_blend(fz_context *ctx, ofd_run_context *run, fz_rect area);
void ofd_end_blend(fz_context *ctx, ofd_run_context *run, bool began); // never raises
// Fills the current clip, which lies in area, with a pattern or shading colour.
void ofd_fill_clip(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    const ofd_color *color, float alpha, fz_rect area);

#endif
