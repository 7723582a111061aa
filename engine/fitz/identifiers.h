// Identifiers and dates that a package carries. Plain C++: these never raise.
#ifndef ENGINE_FITZ_IDENTIFIERS_H
#define ENGINE_FITZ_IDENTIFIERS_H

#include <cstdint>
#include <string>

// A random identifier in the layout of a version-4 UUID: 32 hexadecimal digits, with or without the dashes.
std::string ofd_new_random_id(bool dashes);
std::string ofd_format_date(int64_t seconds); // "2024-03-01" in local time; empty when that is no date

#endif
