// Remembers what signatures were found good: a document with thirty seals has the same seal and the same
// certificates checked thirty times.
#ifndef CRYPTO_PROVEN_H
#define CRYPTO_PROVEN_H

#include "crypto/der.h"

#include <functional>
#include <initializer_list>

// Whether `check` succeeds. Everything that its answer depends on stands in `facts`: it is not called again
// for the same ones once they were found good.
bool is_proven(std::initializer_list<der_bytes> facts, const std::function<bool()> &check);

#endif
