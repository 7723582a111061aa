// Identifiers and dates that a package carries, and what made it. Plain C++: these never raise.
#ifndef ENGINE_FITZ_IDENTIFIERS_H
#define ENGINE_FITZ_IDENTIFIERS_H

#include <cstdint>
#include <string>

constexpr char ofd_engine_version[] = "2.1.0.12_20231109";

// A random identifier in the layout of a version-4 UUID: 32 hexadecimal digits, with or without the dashes.
std::string ofd_new_random_id(bool dashes);
// "2024-03-01" and "2024-03-01 09:30:00", in local time; empty when that is no date.
std::string ofd_format_date(int64_t seconds);
std::string ofd_format_time(int64_t seconds);
// Seconds of either, also with "T" before the time; 0 when it is no date.
int64_t ofd_parse_time(const char *text);

#endif
