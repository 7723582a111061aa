/*
 * Wraps OpenSSL's block coder and does around it what that leaves to the caller: sizing the
 * buffers, dropping blanks and cutting off the padding.
 */
#include "crypto/base64.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <openssl/evp.h>

std::string base64_standard_encode(const unsigned char *data, size_t length)
{
    // The coder also writes a closing zero: 4 bytes need 8 digits and that one, 9 in all, and
    // resize() drops it again.
    std::string text((length + 2) / 3 * 4 + 1, '\0');
    text.resize(size_t(EVP_EncodeBlock(reinterpret_cast<unsigned char *>(text.data()), data, int(length))));
    return text;
}

bool base64_standard_decode(const char *text, std::vector<unsigned char> *data)
{
    std::string digits = text ? text : "";
    const auto isBlank = [](char c) { return strchr(" \t\r\n", c) != nullptr; };
    digits.erase(std::remove_if(digits.begin(), digits.end(), isBlank), digits.end());
    // With nothing but "====", npos + 1 wraps to 0, so padding is 4 and the text is refused.
    const size_t end = digits.find_last_not_of('=') + 1, padding = digits.size() - end;
    if (digits.empty() || digits.size() % 4 || padding > 2 || digits.size() > INT_MAX)
        return false;
    std::vector<unsigned char> decoded(digits.size() / 4 * 3);
    const int length = EVP_DecodeBlock(
        decoded.data(), reinterpret_cast<const unsigned char *>(digits.data()), int(digits.size()));
    if (length < 0)
        return false;
    // The decoder counts padding as zero bytes: "QQ==" gives 3, less 2 leaves 1.
    decoded.resize(size_t(length) - padding);
    // The caller's data changes only here, so a failure leaves it as it was.
    data->swap(decoded);
    return true;
}
