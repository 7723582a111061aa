// What users and hosts are told about the installation's version.
#ifndef BASE_VERSION_H
#define BASE_VERSION_H

#include <QString>

#include "base/KWExport.h"

KW_EXPORT QString productVersion(); // stands in the CMakeLists.txt of the root

#endif
