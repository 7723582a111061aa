// Pictures that are packed as faxes are, which office scanners write.
#ifndef ENGINE_MUPDF_FAXES_H
#define ENGINE_MUPDF_FAXES_H

#include "engine/fitz/mupdf.h"

// The rows of such a picture (FZ_IMAGE_FAX) with that many rows. Where some are damaged they go on behind the
// next mark that ends a row (ISO 32000-2, 7.4.6, DamagedRowsBeforeError). `must_begin`: raises when none can
// be read.
fz_stream *kw_open_fax(fz_context *ctx, const fz_compressed_buffer *picture, int height, bool must_begin);

#endif
