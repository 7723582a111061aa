/*
 * Makes random identifiers from the system's random source, and turns seconds into local dates and
 * back.
 */
#include "engine/fitz/identifiers.h"

#include <cstdio>
#include <ctime>
#include <sys/random.h>

std::string ofd_new_random_id(bool dashes)
{
    unsigned char bytes[16];
    // Repeated until one call fills all 16 bytes, as a signal can interrupt it.
    while (getrandom(bytes, sizeof bytes, 0) != sizeof bytes) { }
    // Sets the version and variant of the UUID: 0xff becomes 0x4f here and 0xbf below.
    bytes[6] = (bytes[6] & 0x0f) | 0x40;
    bytes[8] = (bytes[8] & 0x3f) | 0x80;
    std::string id;
    for (int i = 0; i < 16; ++i) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", bytes[i]);
        id += digits;
        if (dashes && (i == 3 || i == 5 || i == 7 || i == 9))
            id += '-';
    }
    return id;
}

static std::string format(int64_t seconds, const char *pattern)
{
    const time_t time = seconds;
    tm local;
    char text[64];
    return localtime_r(&time, &local) && strftime(text, sizeof text, pattern, &local) ? text : "";
}

std::string ofd_format_date(int64_t seconds) { return format(seconds, "%Y-%m-%d"); }
std::string ofd_format_time(int64_t seconds) { return format(seconds, "%Y-%m-%d %H:%M:%S"); }

int64_t ofd_parse_time(const char *text)
{
    tm date = {};
    // Three numbers suffice; a missing time stays 00:00:00.
    if (!text
        || sscanf(text, "%d-%d-%d%*[ T]%d:%d:%d", &date.tm_year, &date.tm_mon, &date.tm_mday, &date.tm_hour,
               &date.tm_min, &date.tm_sec)
            < 3)
        return 0;
    // `tm` counts years from 1900 and months from 0; -1 leaves summer time to `mktime`, which also
    // carries over: February 30, 2024 becomes March 1.
    date.tm_year -= 1900;
    date.tm_mon -= 1;
    date.tm_isdst = -1;
    const time_t seconds = mktime(&date);
    return seconds == time_t(-1) ? 0 : int64_t(seconds);
}
