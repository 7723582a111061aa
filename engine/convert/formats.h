// The pages of a document as a file of another format.
#ifndef ENGINE_CONVERT_FORMATS_H
#define ENGINE_CONVERT_FORMATS_H

#include "engine/convert/source.h"

#include <vector>

struct kw_conversion {
    kw_source source;
    std::vector<int> pages; // from 1, in the order wanted
    float resolution = 0;   // of pictures; 0: the screen's
    bool embed = true;      // fonts of this machine that the document uses
    int making = 0;         // of packages, as ofd_making says
};

struct kw_format;
const kw_format *kw_find_format(const char *suffix); // with or without its point; null for an unknown one
const char *kw_suffix(const char *format);           // without its point

// These raise, and leave no broken file behind. Of several pages each becomes a picture of its own:
// "a.png" is "a_1.png" and so on.
void kw_convert_to_file(
    fz_context *ctx, const kw_conversion &work, const kw_format *format, const char *path);
// A form template whose fields are those of a PDF form. Elsewhere fields are drawn as they look.
void kw_convert_form(fz_context *ctx, const kw_conversion &work, const char *path);
fz_buffer *kw_convert(fz_context *ctx, const kw_conversion &work, const kw_format *format);

#endif
