// What reaches beyond the edge of a page, or was cropped there: nobody sees it, and it need not go along.
#ifndef ENGINE_FITZ_SEEN_PICTURE_H
#define ENGINE_FITZ_SEEN_PICTURE_H

#include "engine/fitz/mupdf.h"

#include <vector>

// Parts of a picture that are seen, from 0, 0 at its top left to 1, 1.
using kw_seen_parts = std::vector<fz_rect>;

// The part that shows within the window; `ctm` places the picture.
fz_rect kw_seen_part(fz_matrix ctm, fz_rect window);
// Whether a letter that the matrix places and sizes stands outside.
bool kw_is_letter_beyond(fz_matrix letter, fz_rect window);
// Whether nothing worth a word is left out.
bool kw_is_seen_whole(int width, int height, const kw_seen_parts &seen);
// Such a picture with one colour in all other places. A JPEG is not packed anew, so that it looks as before.
// Null when it cannot be read. These raise.
fz_buffer *kw_new_seen_jpeg(fz_context *ctx, const fz_buffer *file, const kw_seen_parts &seen);
void kw_blank_unseen(unsigned char *rows, size_t length, int width, int height, const kw_seen_parts &seen);

// The file of a photo without what the camera and other programs have written into it: place, owner, a small
// preview. The same buffer, with a new reference, when there is nothing; null when nobody can tell.
fz_buffer *kw_new_plain_photo(fz_context *ctx, fz_buffer *file);

#endif
