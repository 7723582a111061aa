#include "platform/softseal/Http.h"

#include "platform/softseal/Neighbour.h"

int askHttp(const HttpExchange &exchange)
{
    static const auto ask = neighbourFunction<decltype(&exchangeHttp)>("libKWHttp.so", "exchangeHttp");
    return ask ? ask(exchange, nullptr) : 0;
}
