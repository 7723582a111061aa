// The engine's kinds of annotations, as windows name and number them.
#ifndef DOCUMENT_FIXED_KWANNOTKINDS_H
#define DOCUMENT_FIXED_KWANNOTKINDS_H

#include "document/AnnotRecords.h"
#include "engine/table/kwpw_ops.h"

struct KWAnnotKind {
    enAnnotType made; // what windows ask for; AnnotNone: they cannot
    kwpw_annot_kind engineKind;
    const char *name;
    int traits = 0;          // of AnnotTrait
    enAnnotType type = made; // what windows are told of one that is there
};

const KWAnnotKind &kwAnnotKind(int engineKind); // an unknown one is another annotation
kwpw_annot_kind kwEngineKindOf(int annotType);  // KWPW_ANNOT_UNKNOWN for one that no annotation has
bool isWatermark(int engineKind);               // that was made here: the user has a dialog for these

#endif
