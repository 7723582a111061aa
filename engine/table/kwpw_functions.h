// The functions behind the table, for the engine's own files. Each family of slots is one source file that
// defines some of them; one that no file defines does not link.
#ifndef ENGINE_TABLE_KWPW_FUNCTIONS_H
#define ENGINE_TABLE_KWPW_FUNCTIONS_H

#include "engine/table/kwpw_ops.h"

#define KWPW_OP(slot, name, result, arguments) result kwpw_##name arguments;
#define KWPW_GAP(slot, answer)
#include "engine/table/kwpw_ops.def"
#undef KWPW_OP
#undef KWPW_GAP

#endif
