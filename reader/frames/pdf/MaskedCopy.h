// A copy of a document for people who may not see all of it. A page with masks becomes a picture that
// has them in it, so nothing that lay below them is in the file; nor is anything else but what pages show.
#ifndef READER_FRAMES_PDF_MASKEDCOPY_H
#define READER_FRAMES_PDF_MASKEDCOPY_H

#include "base/KWProgress.h"
#include "reader/frames/pdf/DisplayMasks.h"

// A PDF or OFD file, as the name says. All pages, or no file. On any thread.
bool saveMaskedCopy(
    IKWDocument *document, const QVector<stDispMask> &masks, const QString &path, KWProgress *progress);

#endif
