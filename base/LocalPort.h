// Who listens on a port of this machine, which everybody on it may have taken.
#ifndef BASE_LOCALPORT_H
#define BASE_LOCALPORT_H

#include <QtGlobal>

#include "base/KWExport.h"

enum class PortOwner { Nobody, ThisUser, SomebodyElse };

KW_EXPORT PortOwner ownerOfPort(quint16 port);

#endif
