// The engine's kinds of annotations, as windows name and number them.
#ifndef DOCUMENT_FIXED_KWANNOTKINDS_H
#define DOCUMENT_FIXED_KWANNOTKINDS_H

#include <QString>

#include "document/AnnotRecords.h"

struct KWAnnotKind {
    int engineKind;
    const char *name;
    enAnnotType type;
};

const KWAnnotKind &kwAnnotKind(int engineKind); // an unknown one is another annotation
int kwEngineKindOf(int annotType);              // -1 for one that no annotation has

inline bool isWatermark(int engineKind) { return engineKind >= 27 && engineKind <= 29; }
inline bool isRevision(int engineKind) { return engineKind >= 36 && engineKind <= 45; }

#endif
