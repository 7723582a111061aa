// MuPDF unpacks the JPEG 2000 pictures of PDF documents and forgets the bytes (stored_jpx.cpp).
#ifndef ENGINE_MUPDF_STORED_JPX_H
#define ENGINE_MUPDF_STORED_JPX_H

// Whether pictures that this thread loads keep them. It costs time where they are only shown.
void kw_keep_jpx_bytes(bool keep);

#endif
