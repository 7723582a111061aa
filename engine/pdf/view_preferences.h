// How a document wants to be shown when it is opened, as far as both formats can say it.
#ifndef ENGINE_PDF_VIEW_PREFERENCES_H
#define ENGINE_PDF_VIEW_PREFERENCES_H

#include "engine/ofd/package.h"

void kw_copy_view_preferences(fz_context *ctx, fz_document *source, pdf_document *to);
void kw_copy_view_preferences(fz_context *ctx, fz_document *source, ofd_document *to);

#endif
