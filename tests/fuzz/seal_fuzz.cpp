// Feeds damaged seals, signed values, messages, timestamps and certificates to the readers of crypto/, for
// libFuzzer. Start it with a folder of sound ones.
#include "crypto/certificate_fields.h"
#include "crypto/signed_data.h"
#include "crypto/timestamp.h"

#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t length)
{
    const der_bytes bytes = { data, length };
    ses_seal seal;
    ses_signature signature;
    signed_message message;
    certificate_fields fields;
    timestamp_info stamp;
    der_bytes type, picture;
    if (ses_read_seal(bytes, &seal))
        ses_is_listed(seal, seal.maker);
    certificate_read_fields(bytes, &fields);
    if (signed_message_read(bytes, &message))
        signed_message_fits(message, message.content);
    ses_read_picture(ses_find_seal(bytes), &type, &picture);
    if (ses_read_signature(bytes, &signature))
        ses_verify(signature, signature.hash);
    timestamp_verify(bytes, bytes, &stamp);
    return 0;
}
