// How the colours of a profile look on a screen, as tables that are quick to use: a photo has 50 million
// pixels. Knows nothing of MuPDF. Can go with color_profile.h.
#ifndef ENGINE_MUPDF_PROFILE_LOOK_H
#define ENGINE_MUPDF_PROFILE_LOOK_H

#include <cstddef>
#include <cstring>
#include <functional>
#include <lcms2.h>
#include <memory>
#include <string>
#include <vector>

using kw_light = float __attribute__((vector_size(16))); // red, green, blue and nothing

// What lies in a cell with so many sides: a step leads from corner to corner along each, and a part of it to
// the place.
template <int sides> kw_light kw_between(const kw_light *corner, const int *steps, const float *parts)
{
    if constexpr (sides == 0)
        return *corner;
    else {
        const kw_light begin = kw_between<sides - 1>(corner, steps + 1, parts + 1);
        const kw_light end = kw_between<sides - 1>(corner + *steps, steps + 1, parts + 1);
        return begin + (end - begin) * *parts;
    }
}

// Paper, letters and areas have many pixels of a kind: these are looked at once.
template <int components, class Show>
void kw_show_each(const unsigned char *from, unsigned char *rgb, size_t count, const Show &show)
{
    for (size_t i = 0; i < count; ++i, from += components, rgb += 3) {
        if (i > 0 && !memcmp(from, from - components, components)) {
            memcpy(rgb, rgb - 3, 3);
            continue;
        }
        const kw_light shown = show(from) + 0.5f;
        for (int k = 0; k < 3; ++k)
            rgb[k] = (unsigned char)shown[k];
    }
}

// Null when there is no such profile.
cmsHTRANSFORM kw_new_screen_transform(cmsHPROFILE profile, cmsUInt32Number format);

class ProfileLook {
public:
    // Of gray, of red, green and blue, or of inks, by the number of components. Pictures with the same
    // profile share it. Null when the profile cannot be used.
    static std::shared_ptr<const ProfileLook> of(const void *icc, size_t length, int components);

    // Any number of threads may ask at once.
    void show(const unsigned char *from, unsigned char *rgb, size_t count) const;
    bool changesNothing() const { return plain; } // that could be seen; then there is nothing to show

    // Whether the check holds for all colours that the tables tell apart, and what is shown of each.
    using Check = std::function<bool(const unsigned char *pixel, const unsigned char *shown)>;
    bool showsAll(const Check &check) const;

    const std::string profile, name; // no other profile has that name
    const int components;

private:
    ProfileLook(std::string profile, int components);
    bool read(cmsHPROFILE from);
    bool readLight(cmsHPROFILE from);
    bool readMixtures(cmsHPROFILE from);
    bool looksPlain() const;
    void addLight(const unsigned char *from, unsigned char *rgb, size_t pixels) const;
    template <int count> void mix(const unsigned char *from, unsigned char *rgb, size_t pixels) const;

    std::vector<kw_light> light;    // of each value of each component, where these add up; or
    std::vector<kw_light> mixtures; // of some values of all components: others lie between them
    bool usable = false, plain = false;
};

#endif
