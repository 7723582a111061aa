// Programs write a wrong ToUnicode map for one font; its encoding tells the characters. MuPDF believes the
// map, and asks nobody. Can go once it prefers the encoding where both speak.
//
// The maps of others name radicals for letters. Can go once MuPDF tells the letters.
#include "engine/fitz/font_rules.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstring>

KW_REDIRECT(pdf_load_to_unicode);
KW_REDIRECT(pdf_lookup_cmap_full);

void __wrap_pdf_load_to_unicode(fz_context *ctx, pdf_document *doc, pdf_font_desc *font, const char **strings,
    char *collection, pdf_obj *cmapstm)
{
    const bool wrong = strings && font->font && !strcmp(fz_font_name(ctx, font->font), "FangSong_GB2312");
    __real_pdf_load_to_unicode(ctx, doc, font, strings, collection, wrong ? nullptr : cmapstm);
}

int __wrap_pdf_lookup_cmap_full(pdf_cmap *map, unsigned code, int *characters)
{
    const int count = __real_pdf_lookup_cmap_full(map, code, characters);
    std::transform(characters, characters + count, characters, kw_radical_letter);
    return count;
}
