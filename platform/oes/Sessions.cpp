// What the provider says about itself and its errors.
#include <cstring>

#include "platform/oes/Exports.h"

// Serves both calls of a caller: with out null it only reports the size, then it copies. For 3
// bytes of data a null out sets the length to 3; a buffer of 2 is refused and its length stays 2.
// A null length means that the value isn't wanted, which is no error.
int give(const QByteArray &data, void *out, int *length)
{
    if (!length)
        return SoftOk;
    if (out && *length < data.size())
        return SoftBufferTooSmall;
    if (out)
        memcpy(out, data.constData(), size_t(data.size()));
    *length = data.size();
    return SoftOk;
}

static const QByteArray provider = QByteArrayLiteral("ymarkcloud"),
                        providerVersion = QByteArrayLiteral("4.0");

int OES_GetProviderInfo(OES_OUT(name), OES_OUT(company), OES_OUT(version), OES_OUT(extend))
{
    return firstOf(
        { GIVE(name, provider), GIVE(company, provider), GIVE(version, providerVersion), GIVE(extend, {}) });
}

int OESV4_GetProviderInfo(OES_OUT(name), OES_OUT(company), OES_OUT(version), OES_OUT(extend))
{
    return OES_GetProviderInfo(
        name, name_len, company, company_len, version, version_len, extend, extend_len);
}

int OESV4_GetProtocolVersion(OES_OUT(version)) { return GIVE(version, providerVersion); }

int OESV4_OpenSession(void **session)
{
    // Each session gets the same address, which only has to be non-null. Nothing is allocated, so
    // closing has nothing to free.
    static char one; // sessions hold nothing
    if (!session)
        return SoftBadArgument;
    *session = &one;
    return SoftOk;
}

int OESV4_CloseSession(void *) { return SoftOk; }

int OES_GetErrMessage(unsigned long code, OES_OUT(message))
{
    const unsigned long raised = 0x10000000;
    // Codes are taken with or without the offset: 0x10000005 and 5 both ask for the text of error
    // 5.
    const auto number = (unsigned int)(code >= raised ? code - raised : code);
    return GIVE(message, core().errorText(number));
}

int OESV4_GetErrMessage(void *, unsigned long code, OES_OUT(message))
{
    return OES_GetErrMessage(code, message, message_len);
}

int OES_GetSignType() { return 0; } // with a PIN
