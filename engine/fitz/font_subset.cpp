#include "engine/fitz/font_subset.h"

#include <cstring>
#include <hb-subset.h>

namespace {

struct glyph_device {
    fz_device super;
    kw_shown_glyphs *glyphs;
};

void note(fz_context *ctx, fz_device *device, const fz_text *text)
{
    kw_shown_glyphs &glyphs = *reinterpret_cast<glyph_device *>(device)->glyphs;
    for (const fz_text_span *span = text->head; span; span = span->next) {
        const auto [entry, isNew] = glyphs.try_emplace(span->font);
        if (isNew)
            fz_keep_font(ctx, span->font);
        for (int i = 0; i < span->len; ++i) {
            if (span->items[i].gid >= 0)
                entry->second[span->items[i].gid] = span->items[i].ucs;
        }
    }
}

// Big-endian bytes of a font table. Reading past the end gives zeros.
struct font_bytes {
    unsigned char *data;
    size_t length;

    unsigned at(size_t place, int count) const
    {
        unsigned value = 0;
        for (int i = 0; i < count; ++i)
            value = value << 8 | (place + size_t(i) < length ? data[place + size_t(i)] : 0);
        return value;
    }
    // An INDEX: where its first item begins, and where it ends itself.
    size_t skipIndex(size_t place, size_t *first) const
    {
        const unsigned count = at(place, 2), size = at(place + 2, 1);
        if (count == 0 || size < 1 || size > 4)
            return place + 2;
        const size_t data = place + 2 + size_t(count + 1) * size; // offsets count from 1
        *first = data + 1;
        return data + at(place + 3 + size_t(count) * size, int(size));
    }
};

} // namespace

void kw_drop_shown_glyphs(fz_context *ctx, kw_shown_glyphs *glyphs)
{
    for (const auto &[font, shown] : *glyphs)
        fz_drop_font(ctx, font);
    glyphs->clear();
}

fz_device *kw_new_glyph_device(fz_context *ctx, kw_shown_glyphs *glyphs)
{
    glyph_device *device = fz_new_derived_device(ctx, glyph_device);
    device->glyphs = glyphs;
    device->super.fill_text = [](fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix,
                                  fz_colorspace *, const float *, float,
                                  fz_color_params) { note(ctx, device, text); };
    device->super.stroke_text = [](fz_context *ctx, fz_device *device, const fz_text *text,
                                    const fz_stroke_state *, fz_matrix, fz_colorspace *, const float *, float,
                                    fz_color_params) { note(ctx, device, text); };
    device->super.clip_text = [](fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix,
                                  fz_rect) { note(ctx, device, text); };
    device->super.clip_stroke_text = [](fz_context *ctx, fz_device *device, const fz_text *text,
                                         const fz_stroke_state *, fz_matrix,
                                         fz_rect) { note(ctx, device, text); };
    device->super.ignore_text = [](fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix) {
        note(ctx, device, text);
    };
    return &device->super;
}

fz_buffer *kw_subset_font(
    fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs, const char *table)
{
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, font, &data);
    hb_blob_t *blob = hb_blob_create(
        reinterpret_cast<const char *>(data), unsigned(length), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t *whole = hb_face_create(blob, unsigned(face));
    hb_subset_input_t *input = hb_subset_input_create_or_fail();
    hb_face_t *part = nullptr;
    if (input && hb_face_get_glyph_count(whole) > 0) {
        hb_subset_input_set_flags(input, HB_SUBSET_FLAGS_RETAIN_GIDS | HB_SUBSET_FLAGS_NOTDEF_OUTLINE);
        // Glyphs are placed one by one, so what joins and shifts them is never read.
        for (const char *unused : { "GSUB", "GPOS", "GDEF", "BASE", "VORG", "vhea", "vmtx" })
            hb_set_add(
                hb_subset_input_set(input, HB_SUBSET_SETS_DROP_TABLE_TAG), hb_tag_from_string(unused, -1));
        for (const auto &[glyph, character] : glyphs)
            hb_set_add(hb_subset_input_glyph_set(input), unsigned(glyph));
        part = hb_subset_or_fail(whole, input);
    }
    hb_blob_t *result = nullptr;
    if (part)
        result = table ? hb_face_reference_table(part, hb_tag_from_string(table, -1))
                       : hb_face_reference_blob(part);
    unsigned resultLength = 0;
    const char *bytes = result ? hb_blob_get_data(result, &resultLength) : nullptr;
    fz_buffer *buffer = nullptr;
    fz_var(buffer);
    fz_try(ctx)
    {
        if (resultLength > 0)
            buffer = fz_new_buffer_from_copied_data(
                ctx, reinterpret_cast<const unsigned char *>(bytes), resultLength);
    }
    fz_always(ctx)
    {
        hb_blob_destroy(result);
        hb_face_destroy(part);
        hb_subset_input_destroy(input);
        hb_face_destroy(whole);
        hb_blob_destroy(blob);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return buffer;
}

void kw_number_cff_glyphs(fz_context *ctx, fz_buffer *table)
{
    font_bytes font = {};
    font.length = fz_buffer_storage(ctx, table, &font.data);
    size_t at = 0, unused = 0;
    const size_t dictEnd = font.skipIndex(font.skipIndex(font.at(2, 1), &unused), &at);
    unsigned operand = 0, charset = 0, glyphs = 0;
    bool hasIds = false;
    while (at > 0 && at < dictEnd && at < font.length) {
        const unsigned byte = font.at(at, 1);
        if (byte == 12) { // two-byte operators
            hasIds |= font.at(at + 1, 1) == 30;
            at += 2;
        } else if (byte < 22) {
            if (byte == 15)
                charset = operand;
            else if (byte == 17)
                glyphs = font.at(operand, 2);
            ++at;
        } else if (byte == 30) { // a decimal number ends with a half byte of 15
            while (++at < font.length && (font.data[at] & 15) != 15) { }
            ++at;
        } else if (byte == 28 || byte == 29) {
            operand = font.at(at + 1, byte == 28 ? 2 : 4);
            at += byte == 28 ? 3 : 5;
        } else if (byte < 247) {
            operand = byte - 139;
            ++at;
        } else {
            operand = (byte - 247) * 256 + font.at(at + 1, 1) + 108;
            at += 2;
        }
    }
    // The list of IDs becomes one range, which needs no more room than any other way of writing it.
    if (!hasIds || charset < 3 || glyphs < 4 || size_t(charset) + 5 > font.length)
        return;
    const unsigned others = glyphs - 2; // behind .notdef and the range's first
    const auto high = (unsigned char)(others >> 8), low = (unsigned char)(others & 255);
    const unsigned char shortRange[] = { 1, 0, 1, low }, longRange[] = { 2, 0, 1, high, low };
    if (high)
        memcpy(font.data + charset, longRange, sizeof longRange);
    else
        memcpy(font.data + charset, shortRange, sizeof shortRange);
}
