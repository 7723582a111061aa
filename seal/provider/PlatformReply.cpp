/*
 * Parses a reply once and hands out its code and values on request; null or unparsable text leaves
 * both members empty, which code() and check() report as the failure their caller chose.
 */
#include "seal/provider/PlatformReply.h"

#include <cstdlib>

PlatformReply::PlatformReply(const char *text)
{
    neb::CJsonObject reply;
    if (!text || !reply.Parse(text))
        return;
    m_code = reply("code");
    reply.Get("data", m_data);
}

int PlatformReply::code(int unreadable) const
{
    int number = 0;
    if (m_code == "0")
        return OESOk;
    // A zero in any spelling but "0" is unreadable, so success cannot come from an odd text.
    return readNumber(m_code, &number) && number != 0 ? number : unreadable;
}

int PlatformReply::check(int empty, int unreadable) const
{
    const int refused = code(unreadable);
    if (refused)
        return refused;
    // Missing data and an empty array are different failures.
    return !m_data.IsArray() ? unreadable : count() == 0 ? empty : int(OESOk);
}

std::string PlatformReply::operator()(const char *key, int index) const
{
    return m_data[unsigned(index)](key);
}

bool readNumber(const std::string &text, int *number)
{
    // Text after the number is ignored: "409x" gives 409. Narrowing makes 4294967295 and -1 the
    // same code.
    char *end = nullptr;
    *number = int(strtoll(text.c_str(), &end, 10)); // codes are written with and without a sign
    return end != text.c_str();
}
