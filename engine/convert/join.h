// The pages of several documents as one file.
#ifndef ENGINE_CONVERT_JOIN_H
#define ENGINE_CONVERT_JOIN_H

#include "engine/convert/read_back.h"
#include "engine/convert/source.h"

#include <functional>
#include <vector>

struct kw_joining {
    // Opens the next document, which stays until it is asked again. False behind the last one. Doesn't raise.
    std::function<bool(kw_source *source, std::vector<int> *pages)> next;
    int making = 0; // of packages, as ofd_making says
    kw_secrets secrets;
    int joined = 0; // those whose pages came along; one that cannot be read is left out
};

// As an OFD package or a PDF document, which says of itself what the first one does, but has no wishes for
// its window. Raises, and writes nothing, when no document was joined or the work was to stop: a part of them
// must not pass for the whole.
void kw_join_into_ofd(fz_context *ctx, kw_joining *work, const char *path);
void kw_join_into_pdf(fz_context *ctx, kw_joining *work, const char *path);

#endif
