// Feeds damaged seals, signed values and timestamps to the readers of engine/crypto, for libFuzzer. Start it with a
// folder of sound ones.
#include "crypto/timestamp.h"

#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t length)
{
    const der_bytes bytes = { data, length };
    ses_seal seal;
    ses_signature signature;
    timestamp_info stamp;
    der_bytes type, picture;
    ses_read_seal(bytes, &seal);
    ses_read_picture(ses_find_seal(bytes), &type, &picture);
    if (ses_read_signature(bytes, &signature))
        ses_verify(signature, signature.hash);
    timestamp_verify(bytes, bytes, &stamp);
    return 0;
}
