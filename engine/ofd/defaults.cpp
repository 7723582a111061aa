// What a document does while no file defines it. Weak, so that the real function wins at link time.

#include "engine/ofd/document.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"
#define WEAK __attribute__((weak)) void

WEAK ofd_drop_history(fz_context *ctx, ofd_document *doc) { }
