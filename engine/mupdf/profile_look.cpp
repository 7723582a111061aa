/*
 * Turns pixels with a colour profile into red, green and blue for a screen, by tables made when
 * the profile first comes. `of` finds a look among the latest ones or has `read` build it, under
 * one lock. `read` fills one of two tables: `light` for three components whose light adds up, or
 * `mixtures`, a grid of corners between which `mix` interpolates. `show` goes by which table is
 * filled. The test for a plain profile runs `show` itself, so it has to come after the tables.
 * Once handed out, a look is const and its tables stay as they are.
 */
#include "engine/mupdf/profile_look.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <list>
#include <mutex>

namespace {

const int unseen = 9; // of 255; scanners name a gamma of 2.2, which is nearly that of screens

// Takes over `screen` and closes it whether or not a transform comes out, so callers can pass a
// profile made on the spot; `from` stays theirs. Null when either profile is null or lcms cannot
// join them.
cmsHTRANSFORM newTransform(cmsHPROFILE from, cmsUInt32Number format, cmsHPROFILE screen,
    cmsUInt32Number shown, cmsUInt32Number flags)
{
    const cmsHTRANSFORM transform = from && screen
        ? cmsCreateTransform(from, format, screen, shown, INTENT_RELATIVE_COLORIMETRIC,
            flags | cmsFLAGS_NOCACHE | cmsFLAGS_BLACKPOINTCOMPENSATION)
        : nullptr; // without a cache threads can share it
    if (screen)
        cmsCloseProfile(screen);
    return transform;
}

// The screen's colours before it makes them brighter.
cmsHPROFILE newLinearScreen()
{
    const cmsCIExyY white = { 0.3127, 0.3290, 1 };
    const cmsCIExyYTRIPLE colors = { { 0.64, 0.33, 1 }, { 0.30, 0.60, 1 }, { 0.15, 0.06, 1 } };
    // A gamma of 1 leaves the output proportional to light, so that what the components give can
    // be added up. shownLight puts the curve of the screen back on.
    cmsToneCurve *curve = cmsBuildGamma(nullptr, 1);
    cmsToneCurve *const curves[] = { curve, curve, curve };
    cmsHPROFILE screen = curve ? cmsCreateRGBProfile(&white, &colors, curves) : nullptr;
    cmsFreeToneCurve(curve);
    return screen;
}

const int brightest = 8191; // steps of light, fine enough for the darkest colours

const unsigned char *shownLight()
{
    static const std::array<unsigned char, brightest + 1> shown = [] {
        std::array<unsigned char, brightest + 1> table;
        for (int i = 0; i <= brightest; ++i) {
            const double part = double(i) / brightest;
            // The curve of sRGB. Where it is steepest, a step of light moves the result by 12.92 *
            // 255 / 8191, about 0.4 of a level, so none of the 256 levels is skipped.
            const double value = part <= 0.0031308 ? part * 12.92 : 1.055 * std::pow(part, 1 / 2.4) - 0.055;
            table[size_t(i)] = (unsigned char)(value * 255 + 0.5);
        }
        return table;
    }();
    return shown.data();
}

constexpr int cellsFor(int components) // along each side
{
    // Gray gets a corner for each of its 256 values. Three components get 33 * 33 * 33 = 35937
    // corners, four get 13 * 13 * 13 * 13 = 28561: more cells cost memory and time in
    // readMixtures.
    return components == 1 ? 255 : components == 3 ? 32 : 12;
}

struct Place {
    int cell;
    float rest; // how far the value lies on the way to the next one
};

template <int cells> const Place *places()
{
    static const std::array<Place, 256> table = [] {
        std::array<Place, 256> made;
        for (int value = 0; value < 256; ++value) {
            // The cap keeps 255 in the last cell, as its far corner: of 32 cells it gets cell 31
            // and rest 1, not cell 32, which has no next corner. 100 gives 3200 / 255, so cell 12
            // and rest 0.55.
            const int cell = std::min(value * cells / 255, cells - 1);
            made[size_t(value)] = { cell, float(value * cells) / 255 - float(cell) };
        }
        return made;
    }();
    return table.data();
}

} // namespace

cmsHTRANSFORM kw_new_screen_transform(cmsHPROFILE profile, cmsUInt32Number format)
{
    return newTransform(profile, format, cmsCreate_sRGBProfile(), TYPE_RGB_8, 0);
}

// `components` must be 1, 3 or 4: the tables have no other layouts.
std::shared_ptr<const ProfileLook> ProfileLook::of(const void *icc, size_t length, int components)
{
    static std::mutex mutex;
    static std::list<std::shared_ptr<const ProfileLook>> known; // the latest first
    const size_t most = 8, longest = 1 << 24;

    if (length > longest)
        return nullptr;
    // Held while a new profile is read, too, so that two threads do not build the same tables
    // twice. Others wait meanwhile, even for profiles that are known.
    const std::lock_guard<std::mutex> lock(mutex);
    const auto found = std::find_if(known.begin(), known.end(), [&](const auto &look) {
        return look->components == components && look->profile.size() == length
            && !memcmp(look->profile.data(), icc, length);
    });
    if (found != known.end())
        known.splice(known.begin(), known, found);
    else {
        const std::shared_ptr<ProfileLook> look(
            new ProfileLook(std::string(static_cast<const char *>(icc), length), components));
        cmsHPROFILE profile = cmsOpenProfileFromMem(icc, cmsUInt32Number(length));
        // One that cannot be used goes into the list as well: the next picture with it gets its
        // null without another try.
        look->usable = profile && look->read(profile);
        if (profile)
            cmsCloseProfile(profile);
        known.push_front(look);
        // The list lets go of the one unused for longest; pictures that still hold it keep it
        // alive. If it comes again later, it is read anew and gets another name.
        if (known.size() > most)
            known.pop_back();
    }
    return known.front()->usable ? known.front() : nullptr;
}

static std::string newName()
{
    static std::atomic<unsigned> last{ 0 };
    return "profile " + std::to_string(++last);
}

ProfileLook::ProfileLook(std::string profile, int components)
    : profile(std::move(profile))
    , name(newName())
    , components(components)
{
}

bool ProfileLook::read(cmsHPROFILE from)
{
    // These may name so many steps that to prepare them takes minutes. What they say, other entries say, too.
    for (const cmsTagSignature steps : { cmsSigDToB0Tag, cmsSigDToB1Tag, cmsSigDToB2Tag, cmsSigDToB3Tag })
        cmsWriteTag(from, steps, nullptr);
    // Profiles of screens and cameras say how much light each component gives.
    const bool addsUp = components == 3 && cmsIsMatrixShaper(from) && !cmsIsTag(from, cmsSigAToB0Tag)
        && !cmsIsTag(from, cmsSigAToB1Tag);
    if (addsUp ? !readLight(from) : !readMixtures(from))
        return false;
    // Must follow the tables, since looksPlain calls show. Inks are left out: their four values
    // cannot be compared with the three shown.
    plain = components < 4 && looksPlain();
    return true;
}

bool ProfileLook::readLight(cmsHPROFILE from)
{
    // Floats may go below 0 and above 1, as they do for colours that the screen cannot show. Such
    // parts have to last until the three components are summed; addLight cuts off the sum.
    const cmsHTRANSFORM linear = newTransform(from, TYPE_RGB_FLT, newLinearScreen(), TYPE_RGB_FLT, 0);
    if (!linear)
        return false;
    const auto lightOf = [&](int component, int value) {
        float parts[3] = {}, shown[3];
        parts[component] = float(value) / 255;
        cmsDoTransform(linear, parts, shown, 1);
        // NaN would pass both comparisons in addLight and end up as an index, so what is not
        // finite counts as 0.
        kw_light sum = {};
        for (int i = 0; i < 3; ++i) // a few times as bright as the screen may be
            sum[i] = std::isfinite(shown[i]) ? std::clamp(shown[i], -9.f, 9.f) * brightest : 0;
        return sum;
    };
    // The light of black is in whatever lightOf returns. Green and blue have it taken away, so
    // that a sum holds it once. Red keeps it and gets 0.5 more, which makes addLight round when it
    // cuts the sum to an int. The order, 256 entries of red, then of green, then of blue, is what
    // addLight counts on.
    const kw_light none = lightOf(0, 0);
    for (int component = 0; component < 3; ++component)
        for (int value = 0; value < 256; ++value)
            light.push_back(lightOf(component, value) - (component ? none : kw_light{} - 0.5f));
    cmsDeleteTransform(linear);
    return true;
}

// Until that has taken too long: the profile comes from outside.
bool ProfileLook::readMixtures(cmsHPROFILE from)
{
    const cmsUInt32Number formats[] = { 0, TYPE_GRAY_16, 0, TYPE_RGB_16, TYPE_CMYK_16 };
    const cmsHTRANSFORM exact = newTransform(
        from, formats[components], cmsCreate_sRGBProfile(), TYPE_RGB_16, cmsFLAGS_NOOPTIMIZE);
    if (!exact)
        return false;
    const int cells = cellsFor(components);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    size_t count = 1;
    for (int i = 0; i < components; ++i)
        count *= size_t(cells + 1);
    while (mixtures.size() < count && std::chrono::steady_clock::now() < end) {
        cmsUInt16Number mixed[4], shown[3];
        // The index is read as a number with cells + 1 as its base, the last component changing
        // fastest: with 33 corners a side, 34 is 0, 1, 1. The steps in mix must follow the same
        // order.
        for (int i = components - 1, rest = int(mixtures.size()); i >= 0; --i, rest /= cells + 1)
            mixed[i] = cmsUInt16Number(rest % (cells + 1) * 65535 / cells);
        cmsDoTransform(exact, mixed, shown, 1);
        mixtures.push_back(kw_light{ float(shown[0]), float(shown[1]), float(shown[2]), 0 } / 257);
    }
    cmsDeleteTransform(exact);
    // mix does not check its bounds, so a grid that the clock cut short makes the whole profile
    // unusable.
    return mixtures.size() == count;
}

bool ProfileLook::showsAll(const Check &check) const
{
    const auto holds = [&](const unsigned char *pixel) {
        unsigned char shown[3];
        show(pixel, shown, 1);
        return check(pixel, shown);
    };
    // Components outside the set `mixed` stay at paper: no ink, or full light. Three components
    // have 7 such sets of 256 pixels: each alone, the pairs, and all together.
    const int paper = components == 4 ? 0 : 255;
    for (int mixed = 1; mixed < 1 << components;
         ++mixed) // one value that alone looks otherwise could hide words
        for (int value = 0; value < 256; ++value) {
            unsigned char pixel[4];
            for (int i = 0; i < 4; ++i)
                pixel[i] = (unsigned char)(mixed >> i & 1 ? value : paper);
            if (!holds(pixel))
                return false;
        }
    const int cells = cellsFor(components);
    // For gray the first pass has been through all 256 values, so the grid is left out.
    int count = components == 1 ? 0 : 1;
    for (int i = 0; i < components; ++i)
        count *= cells + 1;
    for (int number = 0; number < count; ++number) {
        unsigned char pixel[4] = {};
        for (int i = 0, rest = number; i < components; ++i, rest /= cells + 1)
            pixel[i] = (unsigned char)(rest % (cells + 1) * 255 / cells);
        if (!holds(pixel))
            return false;
    }
    return true;
}

bool ProfileLook::looksPlain() const
{
    return showsAll([this](const unsigned char *pixel, const unsigned char *shown) {
        // Gray is compared with all three shown values. A difference of 9 passes, one of 10 does
        // not.
        for (int i = 0; i < 3; ++i)
            if (std::abs(shown[i] - pixel[components == 1 ? 0 : i]) > unseen)
                return false;
        return true;
    });
}

void ProfileLook::show(const unsigned char *from, unsigned char *rgb, size_t count) const
{
    // The table decides before the number of components does, as three components may have either.
    if (!light.empty())
        addLight(from, rgb, count);
    else if (components == 1)
        mix<1>(from, rgb, count);
    else if (components == 3)
        mix<3>(from, rgb, count);
    else
        mix<4>(from, rgb, count);
}

void ProfileLook::addLight(const unsigned char *from, unsigned char *rgb, size_t pixels) const
{
    const kw_light *const red = light.data(), *const green = red + 256, *const blue = green + 256;
    const unsigned char *const shown = shownLight();
    const kw_light least = {}, most = least + float(brightest);
    for (; pixels > 0; --pixels, from += 3, rgb += 3) {
        // Single parts may be negative or too bright, so the limits apply to the sum alone. They
        // also keep the index within shownLight's table.
        kw_light sum = red[from[0]] + green[from[1]] + blue[from[2]];
        sum = sum < least ? least : sum;
        sum = sum > most ? most : sum;
        for (int i = 0; i < 3; ++i)
            rgb[i] = shown[int(sum[i])];
    }
}

template <int count> void ProfileLook::mix(const unsigned char *from, unsigned char *rgb, size_t pixels) const
{
    constexpr int cells = cellsFor(count);
    const Place *const place = places<cells>();
    int steps[count];
    // With three components the steps are 1089, 33 and 1, with gray just 1.
    for (int i = count - 1, step = 1; i >= 0; --i, step *= cells + 1)
        steps[i] = step;
    kw_show_each<count>(from, rgb, pixels, [&](const unsigned char *pixel) {
        // Ends at the cell's corner with the lowest index. kw_between goes one step further along
        // each side, which stays in the grid because places() stops at the last cell.
        const kw_light *cell = mixtures.data();
        float rests[count];
        for (int i = 0; i < count; ++i) {
            cell += place[pixel[i]].cell * steps[i];
            rests[i] = place[pixel[i]].rest;
        }
        return kw_between<count>(cell, steps, rests);
    });
}
