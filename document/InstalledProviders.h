// The seal providers of this machine, for all who check signatures.
#ifndef DOCUMENT_INSTALLEDPROVIDERS_H
#define DOCUMENT_INSTALLEDPROVIDERS_H

#include "base/KWExport.h"
#include "document/SealRecords.h"

KW_EXPORT stOESRefs providerRefs(); // of all that are installed, the current one first

#endif
