// What the provider answers under "oes_code" beside the platform's own codes. GetErrorString has their texts.
#ifndef SEAL_PROVIDER_OESCODES_H
#define SEAL_PROVIDER_OESCODES_H

enum OESCode {
    OESOk = 0,
    OESEmptyList = 0x0D003001,
    OESNotMade = 0x0D003004, // a listed seal cannot be read
    OESBadArgument = 0x0D003005,
    OESNoResult = 0x0D003006,
    OESBadReply = 0x0D003007, // of the platform
    OESNoSeal = 0x0D003008,
    OESBadSeal = 0x0D003009,
    OESNoPlatform = 0x0D00300A,
    OESNoSession = 0x0D00300C,
    OESUnknownSeal = 0x0D00300D,
    OESNoCertificate = 0x0D00300F,
    OESBadSignedValue = 0x0D003010,
    OESUnsupported = 0x0D003011,
    OESWrongPin = 0x0D003014,
    OESCertificateEnding = 0x0D003015,
    OESOtherData = 0x0D003016,
    OESOutsidePeriod = 0x0D003017,
    OESCertificateEnded = 0x0D003020,
    OESNoSubject = 0x0D003021,
    OESOnlyPictures = 0x0D003022,
    OESBadCertificate = 0x0D003023,
    OESStatusUnknown = 409,
    OESFutureTime = 413,
};

#endif
