// The tables that show a profile's colours quickly say the same as the profile.
#include "tests/engine/profiles.h"

#include "engine/mupdf/profile_look.h"

#include <gtest/gtest.h>
#include <cmath>
#include <cstdlib>

namespace {

// Its primaries lie wider apart than those of sRGB and its gamma is lower, so the colours have to
// change on their way to the screen.
std::string wideScreen()
{
    return screenProfile({ { 0.68, 0.32, 1 }, { 0.21, 0.71, 1 }, { 0.15, 0.06, 1 } }, 1.8);
}

// With a gamma of 3 a half gives 0.5 * 0.5 * 0.5 = 0.125 of the light, clearly darker than on an
// sRGB screen.
std::string darkGray()
{
    cmsToneCurve *const curve = cmsBuildGamma(nullptr, 3);
    cmsHPROFILE profile = cmsCreateGrayProfile(cmsD50_xyY(), curve);
    cmsFreeToneCurve(curve);
    return bytesOf(profile);
}

// Lightness and colour by a table, where each component does something else to them.
std::string withTable(cmsColorSpaceSignature colors, int components)
{
    cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    // Version 2 stores Lab in another encoding than version 4, which is why the table below is
    // filled with cmsFloat2LabEncodedV2.
    cmsSetProfileVersion(profile, 2.1);
    cmsSetDeviceClass(profile, cmsSigOutputClass);
    cmsSetColorSpace(profile, colors);
    cmsSetPCS(profile, cmsSigLabData);
    // Five entries for each component, so 125 for RGB and 625 for CMYK. They start out empty and
    // are filled by the sampling below.
    cmsStage *table = cmsStageAllocCLut16bit(nullptr, 5, cmsUInt32Number(components), 3, nullptr);
    // The function can capture nothing, so the count comes through the pointer. It has to be asked
    // before in[3] is read, since with three components there is no fourth value.
    const auto mix = [](const cmsUInt16Number in[], cmsUInt16Number out[], void *count) {
        const double black = *static_cast<int *>(count) == 4 ? in[3] / 65535. : 0, cyan = in[0] / 65535.,
                     magenta = in[1] / 65535., yellow = in[2] / 65535.;
        // Full cyan alone gives L = 100 * 0.6 = 60, a = -50 and b = -40. Full black makes all
        // three 0.
        const cmsCIELab lab = { 100 * (1 - black) * (1 - cyan * 0.4) * (1 - magenta * 0.5),
            (magenta - cyan) * 50 * (1 - black), (yellow * 70 - cyan * 40) * (1 - black) };
        cmsFloat2LabEncodedV2(out, &lab);
        return 1;
    };
    cmsStageSampleCLut16bit(table, mix, &components, 0);
    cmsPipeline *pipeline = cmsPipelineAlloc(nullptr, cmsUInt32Number(components), 3);
    // The pipeline takes the stage over, so freeing the pipeline later is enough. The profile
    // keeps its own copy of what is written as a tag.
    cmsPipelineInsertStage(pipeline, cmsAT_END, table);
    cmsWriteTag(profile, cmsSigAToB0Tag, pipeline);
    cmsWriteTag(profile, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    cmsPipelineFree(pipeline);
    return bytesOf(profile);
}

} // namespace

TEST(ProfileLook, SaysWhatTheProfileSays)
{
    // Each case has the format that fits its number of components. The two made of curves have to
    // come within 1, while those with a table may stray further.
    const struct {
        const char *name;
        std::string profile;
        int components;
        cmsUInt32Number format;
        int most; // of 255; what is steep lies between the entries of a table
    } cases[] = { { "screen", wideScreen(), 3, TYPE_RGB_8, 1 }, { "gray", darkGray(), 1, TYPE_GRAY_8, 1 },
        { "table", withTable(cmsSigRgbData, 3), 3, TYPE_RGB_8, 12 },
        { "inks", withTable(cmsSigCmykData, 4), 4, TYPE_CMYK_8, 20 } };
    for (const auto &c : cases) {
        cmsHPROFILE profile = cmsOpenProfileFromMem(c.profile.data(), cmsUInt32Number(c.profile.size())),
                    screen = cmsCreate_sRGBProfile();
        // Without its optimizations Little CMS works out each colour by the full steps and not
        // from tables of its own, so this can serve as the measure.
        const cmsHTRANSFORM exact = cmsCreateTransform(profile, c.format, screen, TYPE_RGB_8,
            INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_BLACKPOINTCOMPENSATION);
        const auto look = ProfileLook::of(c.profile.data(), c.profile.size(), c.components);
        ASSERT_TRUE(exact && look) << c.name;
        EXPECT_FALSE(look->changesNothing()) << c.name;
        int worst = 0;
        for (int i = 0; i < 9999; ++i) {
            // The components move at different speeds, so the 9999 samples spread over the whole
            // space. The first steps by 7 and meets all 256 values; the last rises by one every 39
            // samples. Profiles with fewer components read just the first bytes.
            const unsigned char from[4] = { (unsigned char)(i * 7), (unsigned char)(i * 31 / 3),
                (unsigned char)(i * 101 / 7), (unsigned char)(i / 39) };
            unsigned char shown[3], said[3];
            look->show(from, shown, 1);
            cmsDoTransform(exact, from, said, 1);
            for (int k = 0; k < 3; ++k)
                worst = std::max(worst, std::abs(shown[k] - said[k]));
        }
        // The largest difference in a single component counts, not the average, so one bad colour
        // is enough to fail.
        EXPECT_LE(worst, c.most) << c.name;
        cmsDeleteTransform(exact);
        cmsCloseProfile(profile);
        cmsCloseProfile(screen);
    }
}

// A gray curve with one entry for each shade of 8 bits, close to gamma 2.2: shade 128 gets about
// 14386 of 65535. The given shade is turned to black. For 0 that changes nothing, since its entry
// is 0 anyway.
std::string grayWithout(cmsUInt16Number value)
{
    cmsUInt16Number light[256];
    for (int i = 0; i < 256; ++i)
        light[i] = i == value ? 0 : cmsUInt16Number(std::pow(i / 255., 2.2) * 65535);
    cmsToneCurve *const curve = cmsBuildTabulatedToneCurve16(nullptr, 256, light);
    cmsHPROFILE profile = cmsCreateGrayProfile(cmsD50_xyY(), curve);
    cmsFreeToneCurve(curve);
    return bytesOf(profile);
}

// What is written with that shade on white would be read elsewhere, and not here.
TEST(ProfileLook, MissesNoShadeThatAloneLooksOtherwise)
{
    // First the plain curve, which is near enough to the screen's to count as no change, then the
    // one where 254, almost white, comes out black. Looking at a few shades instead of all would
    // miss it.
    for (const bool odd : { false, true }) {
        const std::string profile = grayWithout(odd ? 254 : 0);
        const auto look = ProfileLook::of(profile.data(), profile.size(), 1);
        ASSERT_TRUE(look);
        EXPECT_EQ(look->changesNothing(), !odd);
    }
}

// There may be as many as take minutes to prepare.
TEST(ProfileLook, LeavesStepsOutThatOtherEntriesMakeNeedless)
{
    const std::string plain = wideScreen();
    // The profile is opened again from its bytes to add an entry, while the curves and primaries
    // that describe the same colours stay in it.
    cmsHPROFILE profile = cmsOpenProfileFromMem(plain.data(), cmsUInt32Number(plain.size()));
    cmsPipeline *steps = cmsPipelineAlloc(nullptr, 3, 3);
    // A matrix of zeros turns every colour to black, so the result shows whether these steps were
    // used.
    const double black[9] = {};
    cmsPipelineInsertStage(steps, cmsAT_BEGIN, cmsStageAllocMatrix(nullptr, 3, 3, black, nullptr));
    ASSERT_TRUE(cmsWriteTag(profile, cmsSigDToB1Tag, steps));
    cmsPipelineFree(steps);
    const std::string bytes = bytesOf(profile);
    const auto look = ProfileLook::of(bytes.data(), bytes.size(), 3);
    ASSERT_TRUE(look);
    const unsigned char white[3] = { 255, 255, 255 };
    unsigned char shown[3];
    look->show(white, shown, 1);
    // White must stay white, give or take one for rounding.
    EXPECT_GE(shown[1], 254);
}
