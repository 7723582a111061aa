// The codes of the seal platform, and their texts.
#ifndef PLATFORM_SOFTSEAL_ERRORTEXT_H
#define PLATFORM_SOFTSEAL_ERRORTEXT_H

#include <QByteArray>

enum SoftError {
    SoftOk = 0,
    SoftBufferTooSmall = 0x0D003004,
    SoftBadArgument = 0x0D003005,
    SoftNoSeal = 0x0D003008,
    SoftBadSeal = 0x0D003009,
    SoftUnknownSeal = 0x0D00300D,
    SoftNoCertificate = 0x0D00300F,
    SoftBadSignedValue = 0x0D003010,
    SoftUnsupported = 0x0D003011,
    SoftWrongPin = 0x0D003014,
    SoftOtherData = 0x0D003016,
    SoftOutsidePeriod = 0x0D003017,
    SoftLocked = 0x0D003019,      // too many wrong PINs
    SoftNoWindow = 0x0D00301A,    // the program that asks the user did not start, or broke down
    SoftKeysDamaged = 0x0D00301B, // their file is missing or cut off
    SoftCancelled = 0x0D003021,
    SoftUntrusted = 0x0D003023,
    SoftUnknownAuthority = 409,
    SoftCertificateExpired = 410,
    SoftMayNotSign = 411, // the certificate is for something else
    SoftCertificateRevoked = 412,
    SoftFutureTime = 413,
    SoftRevokedLater = 414, // than the signer says that he signed, which nothing proves
    SoftUnsureRevoked = 415, // a list says so that may not be genuine
    SoftNotOwner = 2502,
};

QByteArray softErrorText(unsigned int code); // UTF-8, never empty
// Other words for this code, until this thread explains the next one; null ends them. Answers the code.
int softExplain(int code, const QByteArray &words = {});

#endif
