// Which characters the codes of a font stand for (ISO 32000-2, 9.10.3).
#ifndef ENGINE_FITZ_TEXT_MAP_H
#define ENGINE_FITZ_TEXT_MAP_H

#include "engine/fitz/mupdf.h"

// One character as UTF-16, in hexadecimal digits.
inline void kw_append_utf16(fz_context *ctx, fz_buffer *out, unsigned character)
{
    if (character > 0xffff)
        fz_append_printf(ctx, out, "%04x", 0xd7c0 + (character >> 10));
    fz_append_printf(ctx, out, "%04x", character > 0xffff ? 0xdc00 | (character & 0x3ff) : character);
}

// A new ToUnicode map. `each(add)` calls add(code, text) for each letter; those without text are left out.
template <class Each> fz_buffer *kw_pdf_new_text_map(fz_context *ctx, bool two_bytes, const Each &each)
{
    fz_buffer *const map = fz_new_buffer(ctx, 1024);
    fz_try(ctx)
    {
        fz_append_string(ctx, map,
            "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
            "/CIDSystemInfo <</Registry(Adobe)/Ordering(UCS)/Supplement 0>> def\n"
            "/CMapName /Adobe-Identity-UCS def\n/CMapType 2 def\n1 begincodespacerange\n");
        fz_append_string(ctx, map, two_bytes ? "<0000> <FFFF>\n" : "<00> <FF>\n");
        fz_append_string(ctx, map, "endcodespacerange\n");
        each([=](int code, const auto &text) {
            if (text.empty())
                return;
            fz_append_printf(
                ctx, map, two_bytes ? "1 beginbfchar\n<%04x> <" : "1 beginbfchar\n<%02x> <", code);
            for (const char32_t character : text)
                kw_append_utf16(ctx, map, character);
            fz_append_string(ctx, map, ">\nendbfchar\n");
        });
        fz_append_string(ctx, map, "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n");
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, map);
        fz_rethrow(ctx);
    }
    return map;
}

#endif
