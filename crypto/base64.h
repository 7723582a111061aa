// Base64 of RFC 4648, whatever alphabet the engine's callers have chosen for their own texts. Plain C++,
// nothing raises.
#ifndef CRYPTO_BASE64_H
#define CRYPTO_BASE64_H

#include <cstddef>
#include <string>
#include <vector>

std::string base64_standard_encode(const unsigned char *data, size_t length);
// Blanks and line ends between the digits are skipped.
bool base64_standard_decode(const char *text, std::vector<unsigned char> *data);

#endif
