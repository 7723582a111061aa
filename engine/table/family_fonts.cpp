// The fonts that a package declares, or a PDF document uses.
#include "engine/fitz/font_rules.h"
#include "engine/fitz/text_advances.h"
#include "engine/ofd/run/fonts.h"
#include "engine/ofd/write/fonts_subset.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"

#include <ft2build.h>
#include FT_FREETYPE_H

// Stands before the three calls that reach a document's fonts through its kind: first_font,
// next_font and count_fonts. The walk gives kwpw_font pointers, and the getters read single facts
// from them, partly from the declared strings and partly from base, the loaded fitz font, which
// may be null. kwpw_get_doc_font_info takes the same walk and the same getters to write everything
// as XML. A null document gets no warning, as there is no context to warn in.
static bool hasFonts(kwpw_document *doc, const char *operation)
{
    const bool has = kwpw_has(doc, &kwpw_kind::first_font);
    if (doc && !has)
        fz_warn(doc->ctx, "[KWPW][%s] Warning: no interface", operation);
    return has;
}

// The face is borrowed from the font's base and must not be freed. Null stands for a missing
// document, font, base or face alike, so callers need one test.
static FT_Face faceOf(const kwpw_document *doc, const kwpw_font *font)
{
    return doc && font && font->base ? static_cast<FT_Face>(font->base->ft_face) : nullptr;
}

static const char *charsetName(FT_Encoding encoding)
{
    static const struct {
        FT_Encoding encoding;
        const char *name;
    } names[] = {
        { FT_ENCODING_MS_SYMBOL, "symbol" },
        { FT_ENCODING_UNICODE, "unicode" },
        { FT_ENCODING_SJIS, "shiftjis" },
        { FT_ENCODING_PRC, "GB系列" },
        { FT_ENCODING_BIG5, "big5" },
        { FT_ENCODING_WANSUNG, "wansung " },
        { FT_ENCODING_JOHAB, "johab" },
        { FT_ENCODING_ADOBE_STANDARD, "adobe standard" },
        { FT_ENCODING_ADOBE_EXPERT, "adobe expert" },
        { FT_ENCODING_ADOBE_CUSTOM, "adobe custom" },
        { FT_ENCODING_ADOBE_LATIN_1, "latin-1" },
        { FT_ENCODING_OLD_LATIN_2, "latin-2" },
        { FT_ENCODING_APPLE_ROMAN, "MacRoman" },
    };
    for (const auto &row : names)
        if (row.encoding == encoding)
            return row.name;
    // Encodings outside the table, such as FT_ENCODING_NONE, end here, so the answer is never
    // null.
    return "unsupported";
}

kwpw_font *kwpw_font_get_font(kwpw_document *doc)
{
    return hasFonts(doc, __func__) ? kwpw_ask<kwpw_font *>(doc, __func__, nullptr, &kwpw_kind::first_font)
                                   : nullptr;
}

int kwpw_font_get_font_count(kwpw_document *doc)
{
    return hasFonts(doc, __func__) ? kwpw_ask(doc, __func__, 0, &kwpw_kind::count_fonts) : 0;
}

// The result is the first font of a chain to be walked with kwpw_font_next, not an array of *count
// elements.
kwpw_font *kwpw_get_font_list(kwpw_document *doc, int *count)
{
    if (count)
        *count = kwpw_font_get_font_count(doc);
    return kwpw_font_get_font(doc);
}

kwpw_font *kwpw_font_next(kwpw_document *doc, kwpw_font *font)
{
    return font && hasFonts(doc, __func__)
        ? kwpw_ask<kwpw_font *>(doc, __func__, nullptr, &kwpw_kind::next_font, font)
        : nullptr;
}

const char *kwpw_font_get_name(kwpw_document *doc, kwpw_font *font)
{
    return doc && font && font->base ? fz_font_name(doc->ctx, font->base) : nullptr;
}

// The declared family wins, then the declared name, and only when both are empty the family inside
// the font program. A font declared with nothing but the name "SimSun" therefore has the family
// "SimSun". The text belongs to the font or its face.
const char *kwpw_font_get_family(kwpw_document *doc, kwpw_font *font)
{
    if (!doc || !font)
        return nullptr;
    if (!font->family.empty() || !font->name.empty())
        return font->family.empty() ? font->name.c_str() : font->family.c_str();
    const FT_Face face = faceOf(doc, font);
    return face ? face->family_name : nullptr;
}

const char *kwpw_font_get_type(kwpw_document *doc, kwpw_font *font)
{
    return doc && font ? kw_font_format_name(font->base) : nullptr;
}

const char *kwpw_font_get_style(kwpw_document *doc, kwpw_font *font)
{
    return doc && font ? kw_font_style_name(font->base) : nullptr;
}

// Null when the face has no charmap selected; kwpw_get_doc_font_info then leaves the attribute
// out.
const char *kwpw_font_get_charset(kwpw_document *doc, kwpw_font *font)
{
    const FT_Face face = faceOf(doc, font);
    return face && face->charmap ? charsetName(face->charmap->encoding) : nullptr;
}

int kwpw_font_is_missing(kwpw_document *doc, kwpw_font *font)
{
    if (!doc || !font)
        return KWPW_BAD_ARGUMENT;
    // A font without a base counts as missing, whatever its own flag says.
    return !font->base || font->missing;
}

int kwpw_font_is_system(kwpw_document *doc, kwpw_font *font)
{
    if (!doc || !font)
        return KWPW_BAD_ARGUMENT;
    // Without a base there is nothing to judge, so the answer is an error code.
    return font->base ? !font->embedded : KWPW_FAILED;
}

// Of no font of no document: the face in which Chinese text shows where none is installed.
kwpw_result kwpw_font_get_data(kwpw_document *doc, kwpw_font *font, const void **data, int *length)
{
    // Only a null document together with a null font asks for the built-in face. One of them alone
    // falls through to the argument check below.
    if (!doc && !font && data && length) {
        int subfont = 0;
        fz_context *const none = nullptr; // it stands in the program
        *data = fz_lookup_cjk_font(none, FZ_ADOBE_GB, length, &subfont);
        return *data ? KWPW_OK : KWPW_NOT_PROVIDED;
    }
    if (!doc || !font || !font->base || !font->base->buffer || !data || !length)
        return KWPW_BAD_ARGUMENT;
    *data = font->base->buffer->data;
    *length = int(font->base->buffer->len);
    // The bytes are borrowed from the font's buffer: the caller must not free them or keep them
    // longer than the font.
    return KWPW_OK;
}

// character: the family that shows this one where the font lacks it; 0: none.
char *kwpw_font_shown_family(const char *family, int bold, int italic, int character)
{
    kw_font_request request;
    request.name = request.family = family;
    request.weight = bold ? 700 : 0;
    request.italic = italic;
    kw_font_match match = FONT_NONE;
    const kw_font_face *face = kw_lookup_font(request, &match);
    // Character 0 skips this. Otherwise a face that lacks the character is replaced by a second
    // lookup, so the family returned may differ from the one asked for.
    if (character && !kw_face_has_character(face, character))
        face = kw_lookup_font_for_character(request, character);
    // The caller gets a new text of its own; null means that no face was found or that it names no
    // family.
    return face && !face->families.empty() ? kwpw_new_text(face->families.front()) : nullptr;
}

int kwpw_font_has_half_letters(const char *family) { return family && kw_has_half_letters(family); }

float kwpw_letter_room(int character) { return kw_letter_room(character); }

static void describeFont(fz_context *ctx, kwpw_document *doc, kwpw_font *font, ofd_xml *list)
{
    ofd_xml *element = kw_xml_append_child(ctx, list, "font", nullptr);
    // The values are gathered first so that null ones can be left out: a font whose face has no
    // charmap gets no font_charset at all, while font_missing and font_system are written for each
    // font.
    const struct {
        const char *name, *value;
    } attributes[] = {
        { "font_family", kwpw_font_get_family(doc, font) },
        { "font_name", kwpw_font_get_name(doc, font) },
        { "font_type", kwpw_font_get_type(doc, font) },
        { "font_charset", kwpw_font_get_charset(doc, font) },
        { "font_missing", kwpw_font_is_missing(doc, font) ? "1" : "0" },
        { "font_system", kwpw_font_is_system(doc, font) ? "1" : "0" },
    };
    for (const auto &attribute : attributes)
        if (attribute.value)
            kw_xml_set_attribute(ctx, element, attribute.name, attribute.value);
}

kwpw_result kwpw_get_doc_font_info(kwpw_document *doc, char **xml, int *length)
{
    if (!doc)
        return KWPW_FAILED;
    if (!xml || !length)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        ofd_xml *list = kw_xml_new_element(ctx, nullptr, "font_list", nullptr);
        if (!list)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "generate xml structure failed");
        for (kwpw_font *font = kwpw_font_get_font(doc); font; font = kwpw_font_next(doc, font))
            describeFont(ctx, doc, font, list);
        // A document without fonts leaves the list without children, and then no text is made. The
        // result is still KWPW_OK, and *xml and *length keep what the caller put there, so they
        // should be set beforehand.
        fz_buffer *text = fz_xml_down(list) ? kw_xml_to_buffer(ctx, list) : nullptr;
        // The text is complete by now, so the tree can go before the hand-over.
        kw_drop_xml_tree(ctx, list);
        if (text)
            *length = kwpw_hand_out(ctx, text, xml);
    });
}

// Embeds the fonts in the open document and then saves it under the path. After a success they
// stay in the open document, too.
kwpw_result kwpw_document_ofd_embedded_font_saveas(kwpw_document *doc, const char *path)
{
    if (!doc || !path || !*path)
        return KWPW_BAD_ARGUMENT;
    ofd_embedded_fonts added;
    kwpw_result result = kwpw_run(doc, __func__, ofd_embed_fonts, &added);
    if (result == KWPW_OK)
        result = kwpw_save_document_as(doc, path);
    // Takes the fonts out again whether embedding or saving failed, so that a failed call does not
    // leave them in the document. The caller still gets the first error, not the result of this
    // step.
    if (result != KWPW_OK)
        kwpw_run(doc, __func__,
            [&](fz_context *ctx, ofd_document *ofd) { ofd_remove_embedded_fonts(ctx, ofd, added); });
    return result;
}

// Every process looks for fonts by itself.
void kwpw_library_export_font_list(const void *, void *) { }
