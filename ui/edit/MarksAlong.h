// Comments that mark words of a line stay on them when the line is edited.
#ifndef UI_EDIT_MARKSALONG_H
#define UI_EDIT_MARKSALONG_H

#include "document/DocumentRecords.h"

class IKWDocAnnotManager;

// `before` as the page had the line, `after` as it has it now; `angle`: of the way in which its letters
// follow each other, in degrees.
void moveMarksAlong(IKWDocAnnotManager *annots, int page, const QList<stTextObjectInfo> &before,
    const QList<stTextObjectInfo> &after, double angle);

#endif
