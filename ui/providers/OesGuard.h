// Puts an OesThread between a provider's entries and all who call them.
#ifndef UI_PROVIDERS_OESGUARD_H
#define UI_PROVIDERS_OESGUARD_H

#include "engine/table/oes_entries.h"

class OesThread;

// Replaces the entries by ones that answer OES_NO_ANSWER where the provider doesn't. The thread lives as long
// as the program. Null when there are too many providers: then they stay as they are.
OesThread *guardProvider(ofd_sign_interface *entries);

#endif
