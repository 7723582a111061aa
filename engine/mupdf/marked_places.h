#ifndef ENGINE_MUPDF_MARKED_PLACES_H
#define ENGINE_MUPDF_MARKED_PLACES_H

#include "engine/fitz/mupdf.h"

// The corners that this thread is reading: the last entry that it has asked for, if that was QuadPoints.
extern __thread const pdf_obj *kw_pdf_marked_places;

#endif
