// The last gate of a copy for others, which knows nothing of how it was made: it unpacks the finished file
// and looks for what masks cover, in texts, names, descriptions and the letters of fonts.
#ifndef ENGINE_CONVERT_READ_BACK_H
#define ENGINE_CONVERT_READ_BACK_H

#include "engine/records/covered_text.h"

#include <set>

// Pieces of what masks cover on pages that leave their document, as letters are compared. Only those that no
// page there shows all the same, and that stand nowhere by chance.
using kw_secrets = std::set<std::u32string>;
// `paper`: of masks that cover what is printed. It may raise.
void kw_add_secrets(fz_context *ctx, fz_document *source, const std::vector<int> &pages, kw_secrets *secrets,
    bool paper = false);

// Raises, with a reason for the user, when a PDF document, a package of any kind or a text has one of them.
// `written`: all of it, by a kw_write_fn that is about to end.
void kw_read_back(fz_context *ctx, fz_output *written, const kw_secrets &secrets);
void kw_read_back(fz_context *ctx, fz_stream *file, const kw_secrets &secrets);

// What was written is read once, before anybody hears that it is there: all pictures of a package, and pages
// of a PDF document where one is large. Raises when a page cannot be read.
void kw_read_pictures_back(fz_context *ctx, fz_output *written, bool package);

#endif
