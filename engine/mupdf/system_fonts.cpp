// Installed fonts for the documents that MuPDF itself draws. It asks the functions that are handed to it, but
// not for the text of books: there fz_load_html_font is redirected, and can go once books ask them, too.
#include "engine/fitz/font_list.h"
#include "engine/mupdf/undeclared.h"

#include <cstring>
#include <mupdf/ucdn.h>

extern "C" {
fz_font *__real_fz_load_html_font(fz_context *ctx, kw_html_font_set *set, const char *family, int is_bold,
    int is_italic, int is_small_caps);
fz_font *__wrap_fz_load_html_font(fz_context *ctx, kw_html_font_set *set, const char *family, int is_bold,
    int is_italic, int is_small_caps);
}

static fz_font *loadFace(fz_context *ctx, const kw_font_face *face, int weight, bool italic)
{
    fz_font *font = nullptr;
    fz_try(ctx) font = kw_new_system_font(ctx, face, weight, italic);
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
    return font;
}

// MuPDF's own faces have the exact widths of the standard Latin fonts, and it chooses by the descriptor's
// flags where a name says nothing.
static fz_font *loadByName(fz_context *ctx, const char *name, int bold, int italic, int exact_metrics)
{
    int length = 0;
    kw_font_request request;
    request.name = name;
    request.weight = bold ? 700 : 0;
    request.italic = italic;
    kw_font_match match = FONT_NONE;
    const kw_font_face *face = kw_lookup_font(request, &match);
    if (!face || match < FONT_KIND
        || (exact_metrics && match != FONT_INSTALLED && fz_lookup_base14_font(ctx, name, &length)))
        return nullptr;
    fz_font *font = loadFace(ctx, face, request.weight, italic);
    if (font)
        fz_strlcpy(font->name, name, sizeof font->name);
    return font;
}

static fz_font *loadCjk(fz_context *ctx, const char *name, int ordering, int serif)
{
    kw_font_request request;
    request.name = name;
    request.serif = serif;
    request.script = ordering;
    kw_font_match match = FONT_NONE;
    const kw_font_face *face = kw_lookup_font(request, &match);
    return face ? loadFace(ctx, face, 0, false) : nullptr;
}

// MuPDF keeps one fallback for a script, whatever the style of the text that first needs it.
static fz_font *loadFallback(fz_context *ctx, int script, int language, int serif, int, int)
{
    static const struct {
        int character, collection;
    } samples[] = {
        { 0x4e2d, FZ_ADOBE_GB },
        { 0x3105, FZ_ADOBE_CNS },
        { 0x3042, FZ_ADOBE_JAPAN },
        { 0x30a2, FZ_ADOBE_JAPAN },
        { 0xac00, FZ_ADOBE_KOREA },
    };
    for (const auto &sample : samples) {
        if (ucdn_get_script(uint32_t(sample.character)) != script)
            continue;
        kw_font_request request;
        request.serif = serif;
        request.script = language == FZ_LANG_ja ? int(FZ_ADOBE_JAPAN)
            : language == FZ_LANG_ko            ? int(FZ_ADOBE_KOREA)
            : language == FZ_LANG_zh_Hant       ? int(FZ_ADOBE_CNS)
                                                : sample.collection;
        const kw_font_face *face = kw_lookup_font_for_character(request, sample.character);
        return face ? loadFace(ctx, face, 0, false) : nullptr;
    }
    return nullptr;
}

void kw_install_system_fonts(fz_context *ctx)
{
    kw_look_for_new_fonts();
    fz_install_load_system_font_funcs(ctx, loadByName, loadCjk, loadFallback);
}

// A Chinese face for the text of books, since MuPDF's own has none and no bold fallback.
fz_font *__wrap_fz_load_html_font(
    fz_context *ctx, kw_html_font_set *set, const char *family, int is_bold, int is_italic, int is_small_caps)
{
    const bool serif = !strcmp(family, "serif");
    if (!serif && strcmp(family, "sans-serif") != 0)
        return __real_fz_load_html_font(ctx, set, family, is_bold, is_italic, is_small_caps);
    // The set keeps it under a name that holds the style, since it also answers with faces of another style.
    char name[64];
    fz_snprintf(name, sizeof name, "installed %s %d%d", family, is_bold, is_italic);
    fz_font *font = __real_fz_load_html_font(ctx, set, name, is_bold, is_italic, 0);
    if (font)
        return font;
    kw_font_request request;
    request.name = serif ? "SimSun" : "SimHei";
    request.weight = is_bold ? 700 : 400;
    request.italic = is_italic;
    kw_font_match match = FONT_NONE;
    const kw_font_face *face = kw_lookup_font(request, &match);
    font = face ? loadFace(ctx, face, request.weight, is_italic) : nullptr;
    if (!font)
        return __real_fz_load_html_font(ctx, set, family, is_bold, is_italic, is_small_caps);
    fz_font_flags(font)->is_serif = serif;
    fz_try(ctx) fz_add_html_font_face(ctx, set, name, is_bold, is_italic, 0, "<installed>", font);
    fz_always(ctx) fz_drop_font(ctx, font);
    fz_catch(ctx) fz_rethrow(ctx);
    return font;
}
