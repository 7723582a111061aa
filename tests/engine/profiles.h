// Colour profiles, and pictures that bring one along.
#ifndef TESTS_ENGINE_PROFILES_H
#define TESTS_ENGINE_PROFILES_H

#include <lcms2.h>
#include <string>
#include <zlib.h>

// Takes the profile over.
inline std::string bytesOf(cmsHPROFILE profile)
{
    // The first call, without a buffer, tells the length, and the second one fills the string.
    // Closing comes last, and the handle is of no use to the caller afterwards.
    cmsUInt32Number length = 0;
    cmsSaveProfileToMem(profile, nullptr, &length);
    std::string bytes(length, 0);
    cmsSaveProfileToMem(profile, &bytes[0], &length);
    cmsCloseProfile(profile);
    return bytes;
}

inline std::string screenProfile(const cmsCIExyYTRIPLE &colors, double gamma)
{
    const cmsCIExyY white = { 0.3127, 0.3290, 1 };
    // All three channels share one curve. The profile has its own copy, so the curve can be freed
    // before the bytes are made.
    cmsToneCurve *const curve = cmsBuildGamma(nullptr, gamma), *const curves[] = { curve, curve, curve };
    cmsHPROFILE profile = cmsCreateRGBProfile(&white, &colors, curves);
    cmsFreeToneCurve(curve);
    return bytesOf(profile);
}

// A part of a PNG file.
inline std::string pngPart(const std::string &nameAndContent)
{
    // PNG numbers have four bytes, the highest first.
    const auto number = [](uLong value) {
        return std::string{ char(value >> 24), char(value >> 16), char(value >> 8), char(value) };
    };
    const auto bytes = reinterpret_cast<const Bytef *>(nameAndContent.data());
    // The length leaves out the four letters of the name, but the checksum covers them.
    return number(nameAndContent.size() - 4) + nameAndContent
        + number(crc32(0, bytes, uInt(nameAndContent.size())));
}

inline std::string pngWithProfile(std::string png, const std::string &profile)
{
    std::string packed(compressBound(profile.size()), 0);
    uLongf length = packed.size();
    compress(reinterpret_cast<Bytef *>(&packed[0]), &length, reinterpret_cast<const Bytef *>(profile.data()),
        profile.size());
    // 8 bytes of signature and 25 of IHDR make 33, and the profile has to stand before the image
    // data. The seven bytes are the chunk's name, a profile called "a", its closing zero and the
    // zero for deflate.
    return png.insert(33, pngPart(std::string("iCCPa\0\0", 7) + packed.substr(0, length)));
}

#endif
