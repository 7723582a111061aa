// A copy of a document for people who may not see all of it. Each page becomes a picture that has the masks
// in it, so nothing that lay below them, or anywhere else in the document, is in the file.
#ifndef READER_FRAMES_PDF_MASKEDCOPY_H
#define READER_FRAMES_PDF_MASKEDCOPY_H

#include "base/KWProgress.h"
#include "reader/frames/pdf/DisplayMasks.h"

// A PDF or OFD file, as the name says. All pages, or no file. On any thread.
bool saveMaskedCopy(
    IKWDocument *document, const QVector<stDispMask> &masks, const QString &path, KWProgress *progress);

#endif
