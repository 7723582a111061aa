#include "engine/mupdf/color_profile.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <lcms2.h>

namespace {

const int unseen = 6; // of 255; scanners name a gamma of 2.2, which is nearly that of screens

const cmsUInt32Number byComponents[] = { 0, TYPE_GRAY_8, 0, TYPE_RGB_8, TYPE_CMYK_8 };

cmsHTRANSFORM newTransform(cmsHPROFILE from, cmsUInt32Number format)
{
    cmsHPROFILE screen = cmsCreate_sRGBProfile();
    const cmsHTRANSFORM transform = from && screen
        ? cmsCreateTransform(from, format, screen, TYPE_RGB_8, INTENT_RELATIVE_COLORIMETRIC,
            cmsFLAGS_NOCACHE | cmsFLAGS_BLACKPOINTCOMPENSATION)
        : nullptr; // without a cache threads can share it
    if (screen)
        cmsCloseProfile(screen);
    return transform;
}

void throughProfile(const fz_colorspace *space, const unsigned char *from, unsigned char *rgb, size_t count)
{
    cmsDoTransform(cmsHTRANSFORM(space->u.icc.profile), from, rgb, cmsUInt32Number(count));
}

void showLab(const fz_colorspace *, const unsigned char *from, unsigned char *rgb, size_t count)
{
    static const cmsHTRANSFORM transform = [] {
        cmsHPROFILE lab = cmsCreateLab4Profile(nullptr);
        const cmsHTRANSFORM made = newTransform(lab, TYPE_Lab_8);
        cmsCloseProfile(lab);
        return made;
    }();
    cmsDoTransform(transform, from, rgb, cmsUInt32Number(count));
}

// What cyan, magenta and yellow leave of white paper, by the bits 4, 2 and 1. Black ink alone is black, and
// its shades are gray: letters would be printed with dots else.
const float inks[8][3] = { { 255, 255, 255 }, { 255, 242, 0 }, { 236, 0, 140 }, { 237, 28, 36 },
    { 0, 174, 239 }, { 0, 166, 80 }, { 46, 49, 146 }, { 54, 54, 57 } };

void showInks(const fz_colorspace *, const unsigned char *from, unsigned char *rgb, size_t count)
{
    for (; count > 0; --count, from += 4, rgb += 3) {
        const float cyan = from[0] / 255.f, magenta = from[1] / 255.f, yellow = from[2] / 255.f;
        const float light = 1 - from[3] / 255.f;
        for (int i = 0; i < 3; ++i) {
            float left[4];
            for (int pair = 0; pair < 4; ++pair)
                left[pair] = inks[pair * 2][i] + (inks[pair * 2 + 1][i] - inks[pair * 2][i]) * yellow;
            const float none = left[0] + (left[1] - left[0]) * magenta;
            const float full = left[2] + (left[3] - left[2]) * magenta;
            rgb[i] = (unsigned char)((none + (full - none) * cyan) * light + 0.5f);
        }
    }
}

bool changesNothing(cmsHTRANSFORM transform, int components)
{
    const int steps = 6, count = components == 1 ? steps : steps * steps * steps;
    for (int i = 0; i < count; ++i) {
        const int step = 255 / (steps - 1);
        const unsigned char rgb[3] = { (unsigned char)(i % steps * step),
            (unsigned char)(i / steps % steps * step), (unsigned char)(i / steps / steps * step) };
        unsigned char shown[3];
        cmsDoTransform(transform, rgb, shown, 1);
        for (int k = 0; k < 3; ++k)
            if (std::abs(shown[k] - rgb[components == 1 ? 0 : k]) > unseen)
                return false;
    }
    return true;
}

// Takes the profile over.
fz_colorspace *newSpace(fz_context *ctx, cmsHPROFILE profile, int components)
{
    static const enum fz_colorspace_type types[] = { FZ_COLORSPACE_NONE, FZ_COLORSPACE_GRAY,
        FZ_COLORSPACE_NONE, FZ_COLORSPACE_RGB, FZ_COLORSPACE_CMYK };
    const cmsHTRANSFORM transform = newTransform(profile, byComponents[components]);
    if (profile)
        cmsCloseProfile(profile);
    if (!transform)
        return nullptr;
    if (components < 4 && changesNothing(transform, components)) {
        cmsDeleteTransform(transform);
        return fz_keep_colorspace(ctx, components == 1 ? fz_device_gray(ctx) : fz_device_rgb(ctx));
    }
    fz_colorspace *space = nullptr;
    fz_try(ctx) space = fz_new_colorspace(ctx, types[components], 0, components, "profile");
    fz_catch(ctx)
    {
        cmsDeleteTransform(transform);
        fz_rethrow(ctx);
    }
    space->u.icc.profile = static_cast<fz_icc_profile *>(transform); // the library never looks at it
    space->key_storable.storable.drop = kw_drop_profile_space;
    return space;
}

cmsToneCurve *newCurve(double gamma) { return cmsBuildGamma(nullptr, gamma > 0 ? gamma : 1); }

} // namespace

void kw_drop_profile_space(fz_context *ctx, fz_storable *storable)
{
    const auto space = reinterpret_cast<fz_colorspace *>(storable);
    cmsDeleteTransform(cmsHTRANSFORM(space->u.icc.profile));
    fz_drop_buffer(ctx, space->u.icc.buffer);
    fz_drop_colorspace_imp(ctx, storable);
}

fz_buffer *kw_profile_of(const fz_colorspace *space)
{
    return space && space->key_storable.storable.drop == kw_drop_profile_space ? space->u.icc.buffer
                                                                               : nullptr;
}

fz_colorspace *kw_new_profile_space(fz_context *ctx, const unsigned char *icc, size_t length, int components)
{
    cmsHPROFILE profile = cmsOpenProfileFromMem(icc, cmsUInt32Number(length));
    if (!profile)
        return nullptr;
    const cmsColorSpaceSignature colors = cmsGetColorSpace(profile);
    if (int(cmsChannelsOf(colors)) == components) {
        if (colors == cmsSigLabData) {
            cmsCloseProfile(profile);
            return fz_keep_colorspace(ctx, fz_device_lab(ctx));
        }
        if (colors == cmsSigGrayData || colors == cmsSigRgbData || colors == cmsSigCmykData) {
            fz_colorspace *space = newSpace(ctx, profile, components);
            if (space && !fz_colorspace_is_device(ctx, space))
                space->u.icc.buffer = fz_new_buffer_from_copied_data(ctx, icc, length);
            return space;
        }
    }
    cmsCloseProfile(profile);
    return nullptr;
}

fz_colorspace *kw_new_calibrated_space(
    fz_context *ctx, int components, const double white[3], const double gamma[3], const double matrix[9])
{
    const cmsCIEXYZ whiteXYZ = { white[0], white[1], white[2] };
    if (components == 1) {
        cmsCIExyY point;
        cmsXYZ2xyY(&point, &whiteXYZ);
        cmsToneCurve *curve = newCurve(gamma[0]);
        cmsHPROFILE profile = curve ? cmsCreateGrayProfile(&point, curve) : nullptr;
        cmsFreeToneCurve(curve);
        return newSpace(ctx, profile, 1);
    }
    cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    if (!profile)
        return nullptr;
    cmsSetProfileVersion(profile, 4.3);
    cmsSetDeviceClass(profile, cmsSigDisplayClass);
    cmsSetColorSpace(profile, cmsSigRgbData);
    cmsSetPCS(profile, cmsSigXYZData);
    const cmsTagSignature colorants[] = { cmsSigRedColorantTag, cmsSigGreenColorantTag,
        cmsSigBlueColorantTag },
                          curves[] = { cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag };
    bool written = cmsWriteTag(profile, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    for (int i = 0; i < 3; ++i) {
        const cmsCIEXYZ color = { matrix[i * 3], matrix[i * 3 + 1], matrix[i * 3 + 2] };
        cmsCIEXYZ adapted;
        cmsToneCurve *curve = newCurve(gamma[i]);
        written = written && curve && cmsAdaptToIlluminant(&adapted, &whiteXYZ, cmsD50_XYZ(), &color)
            && cmsWriteTag(profile, colorants[i], &adapted) && cmsWriteTag(profile, curves[i], curve);
        cmsFreeToneCurve(curve);
    }
    if (!written) {
        cmsCloseProfile(profile);
        return nullptr;
    }
    return newSpace(ctx, profile, 3);
}

kw_show_pixels kw_pixels_shown_by(const fz_colorspace *space)
{
    if (!space)
        return nullptr;
    if (space->key_storable.storable.drop == kw_drop_profile_space)
        return throughProfile;
    return space->type == FZ_COLORSPACE_LAB ? showLab
        : space->type == FZ_COLORSPACE_CMYK ? showInks
                                            : nullptr;
}

bool kw_is_no_ink(fz_context *ctx, fz_colorspace *space)
{
    while (fz_colorspace_is_indexed(ctx, space))
        space = space->u.indexed.base;
    if (!fz_colorspace_is_device_n(ctx, space))
        return false;
    for (int i = 0; i < space->n; ++i)
        if (strcmp(fz_colorspace_colorant(ctx, space, i), "None") != 0)
            return false;
    return true;
}
