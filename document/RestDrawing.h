// Drawing is quicker with decoded pictures and freed memory at hand. Who draws nothing for a while gives most
// of both back, of all documents; any thread may call.
#ifndef DOCUMENT_RESTDRAWING_H
#define DOCUMENT_RESTDRAWING_H

#include "base/KWExport.h"

KW_EXPORT void restDrawing();

#endif
