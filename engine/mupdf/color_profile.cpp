/*
 * Makes MuPDF colour spaces from ICC profiles and from calibrated values, and turns bytes of their
 * pixels into red, green and blue. Calibrated values are first written out as a profile; both ways
 * then meet in newSpace, which hangs a ProfileLook and the profile's bytes on the space. The drop
 * function of such a space frees both and also serves as its mark: the pointer is compared before
 * anything casts the profile field. Lab and inks without a profile have fixed conversions.
 */
#include "engine/mupdf/color_profile.h"

#include "engine/mupdf/profile_look.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

using Look = std::shared_ptr<const ProfileLook>;

// The library never looks at it.
Look *lookOf(const fz_colorspace *space) { return reinterpret_cast<Look *>(space->u.icc.profile); }

// Must get none but spaces marked by kw_drop_profile_space, as the cast in lookOf checks nothing.
void throughProfile(const fz_colorspace *space, const unsigned char *from, unsigned char *rgb, size_t count)
{
    (*lookOf(space))->show(from, rgb, count);
}

void showLab(const fz_colorspace *, const unsigned char *from, unsigned char *rgb, size_t count)
{
    // Made at the first use and kept. C++ lets one thread build it while others wait, which
    // matters because showRows calls this from several. The Lab profile may be closed once the
    // transform exists.
    static const cmsHTRANSFORM transform = [] {
        cmsHPROFILE lab = cmsCreateLab4Profile(nullptr);
        const cmsHTRANSFORM made = kw_new_screen_transform(lab, TYPE_Lab_8);
        cmsCloseProfile(lab);
        return made;
    }();
    cmsDoTransform(transform, from, rgb, cmsUInt32Number(count));
}

void showInks(const fz_colorspace *, const unsigned char *from, unsigned char *rgb, size_t count)
{
    // What cyan, magenta and yellow leave of white paper, by the bits 4, 2 and 1. Black ink alone is black,
    // and its shades are gray: letters would be printed with dots else.
    static const kw_light inks[8] = { { 255, 255, 255 }, { 255, 242, 0 }, { 236, 0, 140 }, { 237, 28, 36 },
        { 0, 174, 239 }, { 0, 166, 80 }, { 46, 49, 146 }, { 54, 54, 57 } };
    // Full cyan and magenta without yellow give 4 + 2 = 6, the dark blue. Shares between mix the
    // eight corners, and black then dims the result: at 128 of 255 about half of the light is
    // left.
    const int steps[] = { 4, 2, 1 };
    kw_show_each<4>(from, rgb, count, [&](const unsigned char *ink) {
        const float parts[] = { float(ink[0]) / 255, float(ink[1]) / 255, float(ink[2]) / 255 };
        return kw_between<3>(inks, steps, parts) * (1 - float(ink[3]) / 255);
    });
}

// The space has room for one plain pointer, so the shared pointer itself lives on the heap.
// Whoever deletes it gives up one share of the look.
Look *newLook(const void *icc, size_t length, int components)
{
    const Look look = ProfileLook::of(icc, length, components);
    return look ? new Look(look) : nullptr;
}

fz_colorspace *newSpace(fz_context *ctx, const void *icc, size_t length, int components)
{
    // Indexed by the number of components. Callers let 1, 3 and 4 through; the other places are
    // fillers.
    static const enum fz_colorspace_type types[] = { FZ_COLORSPACE_NONE, FZ_COLORSPACE_GRAY,
        FZ_COLORSPACE_NONE, FZ_COLORSPACE_RGB, FZ_COLORSPACE_CMYK };
    Look *const look = newLook(icc, length, components);
    if (!look)
        return nullptr;
    // No space will own the look here, so it is deleted at once.
    if ((*look)->changesNothing()) {
        delete look;
        return fz_keep_colorspace(ctx, components == 1 ? fz_device_gray(ctx) : fz_device_rgb(ctx));
    }
    fz_colorspace *space = nullptr;
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        // The buffer does not copy: it points into the string inside the look, which therefore has
        // to outlive it.
        const std::string &profile = (*look)->profile;
        bytes = fz_new_buffer_from_shared_data(
            ctx, reinterpret_cast<const unsigned char *>(profile.data()), profile.size());
        space = fz_new_colorspace(ctx, types[components], 0, components, (*look)->name.c_str());
    }
    fz_catch(ctx)
    {
        // Creating the space is the last step that can throw, so there is no space to drop here,
        // just its two parts.
        fz_drop_buffer(ctx, bytes);
        delete look;
        fz_rethrow(ctx);
    }
    space->u.icc.profile = reinterpret_cast<fz_icc_profile *>(look);
    space->u.icc.buffer = bytes;
    // Set when both fields that it frees are in place. From here on the space counts as one with a
    // profile.
    space->key_storable.storable.drop = kw_drop_profile_space;
    return space;
}

// A power of zero or below makes no usable curve and is taken as 1, which is a straight line.
cmsToneCurve *newCurve(double gamma) { return cmsBuildGamma(nullptr, gamma > 0 ? gamma : 1); }

} // namespace

void kw_drop_profile_space(fz_context *ctx, fz_storable *storable)
{
    const auto space = reinterpret_cast<fz_colorspace *>(storable);
    // The buffer goes before the look that holds its bytes. MuPDF's own function comes last, since
    // it frees the space itself.
    fz_drop_buffer(ctx, space->u.icc.buffer);
    delete lookOf(space);
    fz_drop_colorspace_imp(ctx, storable);
}

fz_buffer *kw_profile_of(const fz_colorspace *space)
{
    // The type would not do as a test: plain device spaces share it, and in other kinds of space
    // the same memory holds other fields.
    return space && space->key_storable.storable.drop == kw_drop_profile_space ? space->u.icc.buffer
                                                                               : nullptr;
}

fz_colorspace *kw_new_profile_space(fz_context *ctx, const unsigned char *icc, size_t length, int components)
{
    // Opened just to learn the kind of colours.
    cmsHPROFILE profile = cmsOpenProfileFromMem(icc, cmsUInt32Number(length));
    if (!profile)
        return nullptr;
    const cmsColorSpaceSignature colors = cmsGetColorSpace(profile);
    cmsCloseProfile(profile);
    // What the file claims must agree with the profile: one for CMYK has four channels, so with 3
    // components it is refused. Otherwise pixels would be read with the wrong step.
    if (int(cmsChannelsOf(colors)) != components)
        return nullptr;
    // Lab needs no look of its own, as showLab serves MuPDF's device space.
    if (colors == cmsSigLabData)
        return fz_keep_colorspace(ctx, fz_device_lab(ctx));
    return colors == cmsSigGrayData || colors == cmsSigRgbData || colors == cmsSigCmykData
        ? newSpace(ctx, icc, length, components)
        : nullptr;
}

namespace {

// Little CMS wants the white point of a gray profile as chromaticity, not as XYZ. The profile
// keeps its own copy of the curve, which is freed here.
cmsHPROFILE newGrayProfile(const cmsCIEXYZ &white, double gamma)
{
    cmsCIExyY point;
    cmsXYZ2xyY(&point, &white);
    cmsToneCurve *curve = newCurve(gamma);
    cmsHPROFILE profile = curve ? cmsCreateGrayProfile(&point, curve) : nullptr;
    cmsFreeToneCurve(curve);
    return profile;
}

cmsHPROFILE newRgbProfile(const cmsCIEXYZ &white, const double gamma[3], const double matrix[9])
{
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
    // Profiles describe colours as seen under D50, so that is the white written here; the
    // document's own white goes into the adaptation below.
    bool written = cmsWriteTag(profile, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    for (int i = 0; i < 3; ++i) {
        // Three numbers in a row belong to one component: for green, i is 1 and they are matrix[3]
        // to matrix[5].
        const cmsCIEXYZ color = { matrix[i * 3], matrix[i * 3 + 1], matrix[i * 3 + 2] };
        cmsCIEXYZ adapted;
        cmsToneCurve *curve = newCurve(gamma[i]);
        // After the first failure the rest is passed over, but the loop goes on and frees each
        // curve.
        written = written && curve && cmsAdaptToIlluminant(&adapted, &white, cmsD50_XYZ(), &color)
            && cmsWriteTag(profile, colorants[i], &adapted) && cmsWriteTag(profile, curves[i], curve);
        cmsFreeToneCurve(curve);
    }
    if (written)
        return profile;
    cmsCloseProfile(profile);
    return nullptr;
}

} // namespace

// Gray uses the first gamma and no matrix. The result is null if Little CMS cannot build or save
// the profile; errors of MuPDF are thrown on, after both the bytes and the profile are freed.
fz_colorspace *kw_new_calibrated_space(
    fz_context *ctx, int components, const double white[3], const double gamma[3], const double matrix[9])
{
    const cmsCIEXYZ point = { white[0], white[1], white[2] };
    cmsHPROFILE profile = components == 1 ? newGrayProfile(point, gamma[0])
                                          : newRgbProfile(point, gamma, matrix);
    if (!profile)
        return nullptr;
    cmsUInt32Number length = 0;
    void *bytes = nullptr;
    fz_colorspace *space = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        // The first call only asks for the length, the second one writes.
        if (cmsSaveProfileToMem(profile, nullptr, &length)) {
            bytes = fz_malloc(ctx, length);
            if (cmsSaveProfileToMem(profile, bytes, &length))
                space = newSpace(ctx, bytes, length, components);
        }
    }
    fz_always(ctx)
    {
        fz_free(ctx, bytes);
        cmsCloseProfile(profile);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return space;
}

kw_show_pixels kw_pixels_shown_by(const fz_colorspace *space)
{
    if (!space)
        return nullptr;
    // Comes before the types: a space with a CMYK profile has the type CMYK too, and would be
    // shown by the fixed inks.
    if (space->key_storable.storable.drop == kw_drop_profile_space)
        return throughProfile;
    return space->type == FZ_COLORSPACE_LAB ? showLab
        : space->type == FZ_COLORSPACE_CMYK ? showInks
                                            : nullptr;
}

// Compares each pixel that showsAll offers with what a program would show that passes the profile
// over: inks by the fixed table, RGB as it is, gray three times.
bool kw_hides_colors(const fz_colorspace *space)
{
    if (!kw_profile_of(space))
        return false;
    const auto lightOf = [](const unsigned char *rgb) { return (3 * rgb[0] + 6 * rgb[1] + rgb[2]) / 10; };
    return !(*lookOf(space))->showsAll([&](const unsigned char *pixel, const unsigned char *shown) {
        const int paper = 235, pale = 48; // of 255; the oddest profiles of honest programs come to 32
        unsigned char plain[3] = { pixel[0], pixel[0], pixel[0] };
        if (space->n == 4)
            showInks(space, pixel, plain, 1);
        else if (space->n == 3)
            memcpy(plain, pixel, 3);
        const int with = lightOf(shown), without = lightOf(plain);
        // A pixel is in order if neither way is as light as paper, or if both are close. Lights of
        // 250 and 210 pass, as do 100 and 200; 250 and 100 do not, for there one way shows nearly
        // white and the other something dark.
        return std::max(with, without) < paper || std::abs(with - without) <= pale;
    });
}

bool kw_is_no_ink(fz_context *ctx, fz_colorspace *space)
{
    // The entries of a palette are colours of its base, so the base decides.
    while (fz_colorspace_is_indexed(ctx, space))
        space = space->u.indexed.base;
    if (!fz_colorspace_is_device_n(ctx, space))
        return false;
    // One colorant with another name is enough to make it real ink.
    for (int i = 0; i < space->n; ++i)
        if (strcmp(fz_colorspace_colorant(ctx, space, i), "None") != 0)
            return false;
    return true;
}
