// How MuPDF's processor that draws begins.
#ifndef ENGINE_MUPDF_DRAWER_H
#define ENGINE_MUPDF_DRAWER_H

#include "engine/fitz/mupdf.h"

// The cast below holds only while these fields keep the order and types of MuPDF's own record,
// with `super` at the start.
struct kw_drawer {
    pdf_processor super;
    fz_device *device;
    fz_cookie *cookie;
    fz_default_colorspaces *colors;
    fz_path *path;
    int clip, clip_even_odd;
    pdf_text_object_state text;
};

inline kw_drawer *kw_drawer_of(pdf_processor *processor) { return reinterpret_cast<kw_drawer *>(processor); }

#endif
