// Functions of the libraries beside this one that are loaded when somebody first needs them: what these bring
// along takes longer to load than a signature to check, and most processes only check signatures.
#ifndef PLATFORM_SOFTSEAL_NEIGHBOUR_H
#define PLATFORM_SOFTSEAL_NEIGHBOUR_H

#include "base/KWExport.h"

KW_EXPORT void *findInNeighbour(const char *library, const char *name); // null, and a line in the log

template <typename Function> Function neighbourFunction(const char *library, const char *name)
{
    return reinterpret_cast<Function>(findInNeighbour(library, name));
}

#endif
