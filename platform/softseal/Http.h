// HTTP for all of the platform's libraries.
#ifndef PLATFORM_SOFTSEAL_HTTP_H
#define PLATFORM_SOFTSEAL_HTTP_H

#include "base/http/Http.h"

KW_EXPORT int askHttp(
    const HttpExchange &exchange); // exchangeHttp(), whose library the first one to ask loads

#endif
