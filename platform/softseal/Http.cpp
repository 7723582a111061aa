#include "platform/softseal/Http.h"

#include "platform/softseal/Neighbour.h"

int exchangeHttp(const HttpExchange &exchange)
{
    using Exchange = int (*)(const HttpExchange &);
    static const auto exchangeNow = neighbourFunction<Exchange>("libPlatformHttp.so", "exchangeHttpNow");
    return exchangeNow ? exchangeNow(exchange) : 0;
}
