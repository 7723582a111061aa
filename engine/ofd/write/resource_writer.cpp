/*
 * Gives the pictures and fonts of a document their IDs in an OFD package, writes their files and
 * lists them in its resources. Pictures go into the zip when they are first asked for, and a
 * digest of their content lets equal ones share an ID. Fonts are only gathered at first: spans are
 * joined where one font can serve them, and the plan of each font collects its letters and glyphs.
 * So ofd_write_fonts has to come after the text, when the plans are complete. All of this shares
 * one ofd_resource_writer, which owns the gathered fonts until ofd_drop_resource_writer.
 */
#include "engine/ofd/write/resource_writer.h"

#include "engine/fitz/combine_image.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_list.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/letter_shape.h"
#include "engine/fitz/util.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// ---- pictures ----

void addDigest(fz_md5 *md5, const void *data, size_t length)
{
    fz_md5_update(md5, static_cast<const unsigned char *>(data), length);
}

// Takes the bytes as they lie in memory, so it is for plain numbers, not for structs with padding
// or pointers.
template <class Value> void addValue(fz_md5 *md5, const Value &value)
{
    addDigest(md5, &value, sizeof value);
}

// The sizes go in first, or pictures of 2 by 8 and 8 by 2 with the same bytes would count as one.
// Rows are added singly to leave out the padding between them, which may hold anything.
void addPixels(fz_md5 *md5, const fz_pixmap *pixels)
{
    for (const int value : { pixels->w, pixels->h, int(pixels->n), int(pixels->alpha) })
        addValue(md5, value);
    for (int y = 0; y < pixels->h; ++y)
        addDigest(md5, pixels->samples + ptrdiff_t(y) * pixels->stride, size_t(pixels->w) * pixels->n);
}

// What tells one picture from another, without decoding it where it is stored packed.
void addImage(fz_context *ctx, fz_md5 *md5, fz_image *image)
{
    // With stored bytes, the digest takes these and what decides how they are read. Without them
    // only the decoded pixels can tell.
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    if (!stored) {
        fz_pixmap *pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
        addPixels(md5, pixels);
        fz_drop_pixmap(ctx, pixels);
        return;
    }
    // One bit for each: a picture with a colour key and a decode array, but no stencil, gives 2 +
    // 4 = 6.
    const int flags = image->imagemask | image->use_colorkey << 1 | image->use_decode << 2;
    for (const int value : { image->w, image->h, int(image->bpc), int(image->n), flags, stored->params.type })
        addValue(md5, value);
    // The arrays have two numbers for each channel and are added only when in use, as they mean
    // nothing otherwise.
    if (image->use_colorkey)
        addDigest(md5, image->colorkey, sizeof(int) * 2 * image->n);
    if (image->use_decode)
        addDigest(md5, image->decode, sizeof(float) * 2 * image->n);
    if (const fz_colorspace *colors = image->colorspace) {
        addValue(md5, colors->type);
        addDigest(md5, colors->name, strlen(colors->name));
        // The same indexes with another palette are another picture. `high` is the last index, so
        // 15 over RGB makes 16 * 3 = 48 bytes.
        if (colors->type == FZ_COLORSPACE_INDEXED)
            addDigest(md5, colors->u.indexed.lookup,
                size_t(colors->u.indexed.high + 1) * size_t(colors->u.indexed.base->n));
    }
    addDigest(md5, stored->buffer->data, stored->buffer->len);
}

// The place of the ID that belongs to the digest; 0 is none yet.
int *find(ofd_resource_writer *resources, fz_md5 *md5)
{
    unsigned char digest[16];
    fz_md5_final(md5, digest);
    // A digest that is new gets an entry of 0 here. It stays 0 if writing the file raises, so the
    // next call for this picture tries again.
    return &resources->images[std::string(reinterpret_cast<char *>(digest), 16)];
}

// Takes the file over.
int writeFile(fz_context *ctx, ofd_resource_writer *resources, fz_buffer *file, const char *suffix)
{
    // The ID also names the file, such as 7.png, which keeps names apart within the folder.
    const int id = ofd_new_id(resources);
    char name[40];
    snprintf(name, sizeof name, "%d.%s", id, suffix);
    fz_try(ctx)
    {
        // The zip needs the path with the folder, while the list of media below keeps the bare
        // name.
        char path[128];
        snprintf(path, sizeof path, "%s%s", resources->folder.c_str(), name);
        ofd_write_zip_entry(ctx, resources->zip, path, file);
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx) fz_rethrow(ctx);
    // Reached only when the entry was written, so a file that failed is not listed.
    resources->media.emplace_back(id, name);
    return id;
}

// The form of the file is chosen by ofd_new_picture_file, which also sets the suffix; writeFile
// then drops the buffer.
int writeImage(fz_context *ctx, ofd_resource_writer *resources, fz_image *image)
{
    const char *suffix = nullptr;
    fz_buffer *file = ofd_new_picture_file(ctx, image, resources->lossy_pixels, &suffix);
    return writeFile(ctx, resources, file, suffix);
}

// The digest is made on each call, but the file only on the first one for this content.
int imageId(fz_context *ctx, ofd_resource_writer *resources, fz_image *image)
{
    fz_md5 md5;
    fz_md5_init(&md5);
    addImage(ctx, &md5, image);
    int *const id = find(resources, &md5);
    if (!*id)
        *id = writeImage(ctx, resources, image);
    return *id;
}

} // namespace

int ofd_image_id(
    fz_context *ctx, ofd_resource_writer *resources, fz_image *image, fz_image *mask, int *mask_id)
{
    *mask_id = 0;
    // `*mask_id` stays 0 wherever the answer needs no separate mask.
    if (!mask)
        return imageId(ctx, resources, image);
    // Bytes that are kept cannot take up a mask, so the mask becomes a picture of its own with its
    // own ID. It can then be shared by other pictures too.
    if (ofd_keeps_picture_bytes(ctx, image)) {
        *mask_id = imageId(ctx, resources, mask);
        return imageId(ctx, resources, image);
    }
    // Here picture and mask become one file, so the digest covers both: the same picture under
    // another mask is another file.
    fz_md5 md5;
    fz_md5_init(&md5);
    addImage(ctx, &md5, image);
    addImage(ctx, &md5, mask);
    int *const id = find(resources, &md5);
    if (!*id) {
        // Made only when the pair is new, for it costs more than the digest. It is dropped whether
        // or not writing raises.
        fz_image *masked = kw_new_masked_image(ctx, image, mask);
        fz_try(ctx) *id = writeImage(ctx, resources, masked);
        fz_always(ctx) fz_drop_image(ctx, masked);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    return *id;
}

// The colour is part of the PNG, so it is part of the digest: one stencil in red and in blue makes
// two files.
int ofd_stencil_id(
    fz_context *ctx, ofd_resource_writer *resources, fz_image *stencil, const unsigned char color[3])
{
    fz_md5 md5;
    fz_md5_init(&md5);
    addImage(ctx, &md5, stencil);
    addDigest(&md5, color, 3);
    int *const id = find(resources, &md5);
    if (!*id)
        *id = writeFile(ctx, resources, ofd_new_stencil_file(ctx, stencil, color), "png");
    return *id;
}

int ofd_png_id(fz_context *ctx, ofd_resource_writer *resources, const fz_pixmap *pixels)
{
    // Pixels without alpha count as seen from the start, which skips the loops.
    bool seen = !pixels->alpha;
    for (int y = 0; y < pixels->h && !seen; ++y) {
        // Alpha is the last sample of each pixel, so this points at that of the first one in the
        // row.
        const unsigned char *alpha = pixels->samples + ptrdiff_t(y) * pixels->stride + pixels->n - 1;
        for (int x = 0; x < pixels->w && !seen; ++x)
            seen = alpha[x * pixels->n] != 0;
    }
    // Nothing would show, so no file is written, and 0 tells the caller that there is no picture.
    if (!seen)
        return 0;
    fz_md5 md5;
    fz_md5_init(&md5);
    addPixels(&md5, pixels);
    int *const id = find(resources, &md5);
    if (!*id)
        *id = writeFile(ctx, resources, ofd_new_png(ctx, pixels), "png");
    return *id;
}

// ---- fonts ----

namespace {

// Compares content, since the same font may be loaded twice at different addresses. Without a
// buffer, the name, flags, widths and drawing procedures have to be enough.
bool hasSameGlyphs(const fz_font *a, const fz_font *b)
{
    // The same address, or none on both sides, is equal without looking. One missing side is
    // different.
    const auto sameBytes = [](const void *one, const void *other, size_t length) {
        return one == other || (one && other && !memcmp(one, other, length));
    };
    // The negations compare only whether each part is there, so that the code below need test just
    // one of the two fonts.
    if (strcmp(a->name, b->name) || memcmp(&a->flags, &b->flags, sizeof a->flags)
        || a->width_count != b->width_count || a->width_default != b->width_default
        || !a->buffer != !b->buffer || !a->t3procs != !b->t3procs || !a->ft_face != !b->ft_face)
        return false;
    // Fonts whose letters are drawings have 256 places, some of them empty; an empty place must be
    // empty in both.
    for (int i = 0; a->t3procs && i < 256; ++i) {
        const fz_buffer *one = a->t3procs[i], *other = b->t3procs[i];
        if (!one != !other
            || (one && (one->len != other->len || !sameBytes(one->data, other->data, one->len))))
            return false;
    }
    return sameBytes(a->width_table, b->width_table, size_t(a->width_count) * sizeof(short))
        && (!a->buffer
            || (a->buffer->len == b->buffer->len
                && sameBytes(a->buffer->data, b->buffer->data, a->buffer->len)));
}

} // namespace

// Letters that are drawings may be measured in pixels, a hundred to the em: font files have no room for them,
// and some programs leave out text that is much smaller than its letters.
static float unitOf(fz_context *ctx, fz_font *font)
{
    // The longest side of any letter's box. For other fonts the loop does not run, and the unit is
    // 1.
    float largest = 0;
    for (int glyph = 0; font->t3procs && glyph < 256; ++glyph) {
        const fz_rect box = font->t3procs[glyph] ? fz_bound_glyph(ctx, font, glyph, fz_identity)
                                                 : fz_empty_rect;
        if (!fz_is_empty_rect(box) && !fz_is_infinite_rect(box))
            largest = std::max({ largest, box.x1 - box.x0, box.y1 - box.y0 });
    }
    // A size of zero is kept from the logarithm. A largest side of 100 gives log2 = 6.64, so power
    // 7 and unit 128.
    const int power = largest > 0 ? int(std::lround(std::log2(largest))) : 0;
    // Sides of about a quarter to two em are left alone. A power of two divides floats without
    // rounding them.
    return power < -2 || power > 1 ? std::ldexp(1.f, power) : 1;
}

// Holds its own reference to the font. The caller must put the answer into `resources->fonts`,
// from where it is written and at last freed.
static ofd_written_font *newFont(fz_context *ctx, ofd_resource_writer *resources, fz_font *font)
{
    // Measured before anything is allocated, so that an error here leaves nothing behind.
    const float unit = unitOf(ctx, font);
    ofd_written_font *made = new ofd_written_font{};
    made->id = ofd_new_id(resources);
    made->font = fz_keep_font(ctx, font);
    made->name = kw_font_own_name(fz_font_name(ctx, font));
    made->unit = unit;
    return made;
}

// Looks for the same address first, then for a font with the same content, and only then makes a
// new entry. The answer belongs to the writer.
ofd_written_font *ofd_font_of(fz_context *ctx, ofd_resource_writer *resources, fz_font *font)
{
    const auto known = resources->known_fonts.find(font);
    if (known != resources->known_fonts.end())
        return known->second;
    ofd_written_font *found = nullptr;
    // Fonts whose plan has letters were made by joining or fitting. Their glyph numbers are not
    // those of the source, so they cannot stand for it.
    for (ofd_written_font *other : resources->fonts)
        if (other->plan.letters.empty() && hasSameGlyphs(other->font, font))
            found = other;
    if (!found) {
        found = newFont(ctx, resources, font);
        // A font of the system is only named, unless the writer was told to embed these too.
        found->embed = resources->embed_installed || !kw_is_system_font(font);
        resources->fonts.push_back(found);
    } else {
        // A page that was loaded anew may have loaded its fonts anew. One at a time is remembered.
        resources->known_fonts.erase(found->again);
        // The address had to leave `known_fonts` before this. Once the font is freed, another may
        // be loaded at the same place and would be taken for this one.
        fz_drop_font(ctx, found->again);
        found->again = fz_keep_font(ctx, font);
    }
    // The address can serve as a key because a reference is held to the font, in `font` or in
    // `again`.
    resources->known_fonts[font] = found;
    return found;
}

// True if at least one letter gives no outline from kw_new_letter_shape, so that the span cannot
// be written with a font file.
bool ofd_is_drawn(fz_context *ctx, ofd_resource_writer *resources, const fz_text_span *span)
{
    if (!span->font->t3procs)
        return false;
    ofd_written_font *const font = ofd_font_of(ctx, resources, span->font);
    for (int i = 0; i < span->len; ++i) {
        const int glyph = span->items[i].gid;
        // Each glyph is tried once and remembered with its font, since making a shape is costly
        // and letters come back often.
        const auto known = font->drawn.find(glyph);
        bool drawn = known != font->drawn.end() && known->second;
        // A negative glyph has no drawing to try and does not make the span a drawn one.
        if (known == font->drawn.end() && glyph >= 0) {
            fz_path *shape = kw_new_letter_shape(ctx, span->font, glyph, fz_identity);
            drawn = font->drawn[glyph] = !shape;
            fz_drop_path(ctx, shape);
        }
        if (drawn)
            return true;
    }
    return false;
}

// Keeps the letters of several sources apart in one font: glyph 65 of the font with ID 5 is 5 *
// 256 + 65 = 1345. Glyphs of drawn fonts stay below 256, so they leave the ID's bits alone.
static int joinedNumber(const ofd_written_font *source, int glyph) { return source->id << 8 | glyph; }

// Whether readers would find all letters of the span by their characters.
static bool fits(const ofd_written_font *font, const ofd_written_font *source, const fz_text_span *span)
{
    // Only a joined font can qualify, and the unit must agree because its letters were already
    // divided by it.
    if (font->plan.letters.empty() || !font->font->t3procs || font->name != source->name
        || font->unit != source->unit)
        return false;
    for (int i = 0; i < span->len; ++i) {
        const fz_text_item &item = span->items[i];
        // A character can lead to one glyph only. If it is taken, the span fits just when it means
        // that very letter of that source; a character not yet taken is no obstacle.
        const auto taken = font->plan.characters.find(ofd_xml_character(kw_radical_letter(item.ucs)));
        if (item.gid < 0 || taken == font->plan.characters.end())
            continue;
        const auto known = font->glyphs.find(joinedNumber(source, item.gid));
        if (known == font->glyphs.end() || known->second != taken->second)
            return false;
    }
    return true;
}

// Answers its number in the joined font.
static int addLetter(
    fz_context *ctx, ofd_written_font *font, const ofd_written_font *source, fz_font *from, int glyph)
{
    // Letters are kept under this number, so one that comes again is neither drawn nor measured
    // anew.
    const int number = joinedNumber(source, glyph);
    if (!font->plan.letters.count(number)) {
        // Shape and advance shrink by the same unit: with 128, an advance of 64 becomes 0.5.
        // ofd_join_letters enlarges the matrix to make up for it.
        const float width = fz_advance_glyph(ctx, from, glyph, 0) / source->unit, size = 1 / source->unit;
        fz_path *const shape = kw_new_letter_shape(ctx, from, glyph, fz_scale(size, size));
        font->plan.letters[number] = { shape, width, glyph, 1 };
    }
    return number;
}

// Joins spans that follow each other and have drawn letters into one of a common font, and moves
// `*span` to the last one taken. The first span must have `t3procs` and no letter for which
// ofd_is_drawn is true, because the font is needed after the loop. The items of `joined` lie in
// `resources->letters` and hold until the next join.
ofd_written_font *ofd_join_letters(
    fz_context *ctx, ofd_resource_writer *resources, const fz_text_span **span, fz_text_span *joined)
{
    ofd_written_font *font = nullptr;
    *joined = **span;
    resources->letters.clear();
    for (const fz_text_span *at = *span; at; at = at->next) {
        // Compares a to d of the matrices only, since each item has its own position.
        const bool goesOn = at->font->t3procs && at->wmode == joined->wmode
            && !memcmp(&at->trm, &joined->trm, 4 * sizeof(float)) && !ofd_is_drawn(ctx, resources, at);
        ofd_written_font *const source = goesOn ? ofd_font_of(ctx, resources, at->font) : nullptr;
        // Once the font is chosen, each further span has to fit it, and the first that does not
        // ends the run.
        if (!goesOn || (font && !fits(font, source, at)))
            break;
        // Fonts of earlier runs are tried before a new one is made, so that one name does not end
        // in many small files. The first that fits is kept.
        for (ofd_written_font *other : resources->fonts)
            if (!font && fits(other, source, at))
                font = other;
        if (!font) {
            font = newFont(ctx, resources, at->font);
            // These glyph numbers exist only in the file made from the plan, so it must be
            // embedded whatever the settings are.
            font->embed = true;
            resources->fonts.push_back(font);
        }
        for (int i = 0; i < at->len; ++i) {
            fz_text_item item = at->items[i];
            if (item.gid >= 0)
                item.gid = addLetter(ctx, font, source, at->font, item.gid);
            // Items without a glyph are kept as they are, so that their characters are not lost.
            resources->letters.push_back(item);
        }
        *span = at;
    }
    // Undoes the division of the letters by the unit, so that they appear in their old size.
    joined->trm = fz_pre_scale(joined->trm, font->unit, font->unit);
    joined->len = int(resources->letters.size());
    joined->items = resources->letters.data();
    return font;
}

// A letter that is made narrower or wider. Answers its number in the font that has it.
static int addFitted(fz_context *ctx, ofd_written_font *font, fz_font *from, int glyph, float wanted)
{
    // Widths are rounded to 1/400, so that nearly equal ones share a letter.
    const float steps = 400;
    // The limit of 10 gives at most 4000, which fits the 12 bits below.
    const int rounded = int(std::lround(std::clamp(wanted, 0.f, 10.f) * steps));
    // Glyph 65 at width 0.8 has 320 steps and becomes 65 * 4096 + 320 = 266560, so each width of a
    // glyph has its own number.
    const int number = (glyph & 0xffff) << 12 | rounded;
    const float stretch = float(rounded) / steps;
    // No shape is stored here; the entry has the glyph and its stretch instead, and the advance is
    // stretched alike.
    if (!font->plan.letters.count(number))
        font->plan.letters[number] = { nullptr, fz_advance_glyph(ctx, from, glyph, 0) * stretch, glyph,
            stretch };
    return number;
}

// The length of the em along the line, which holds for turned text as well.
static float widthOf(const fz_text_span *span) { return std::hypot(span->trm.a, span->trm.b); }

// Whether the letters differ from those of `first` in nothing but their width, and go on in its line.
static bool goesOnInLine(const fz_text_span *first, const fz_text_span *span)
{
    // Upright writing, drawn fonts and empty spans are left out; the last have no first item to
    // measure from.
    if (span->font != first->font || first->font->t3procs || span->wmode || first->wmode || !span->len
        || !first->len)
        return false;
    const fz_matrix &a = first->trm, &b = span->trm;
    const float height = std::hypot(a.c, a.d), width = widthOf(first), exact = 1e-3f;
    const float x = span->items->x - first->items->x, y = span->items->y - first->items->y;
    // The heights must agree in length and direction, the cross product shows that the lines are
    // parallel, and the dot product that they run the same way. The last test allows an offset of
    // 1% of the height: at width and height 10, a span 0.05 beside the line gives 0.5, below the
    // limit of 1.
    return width > 0 && std::hypot(a.c - b.c, a.d - b.d) < exact * height
        && std::fabs(a.a * b.b - a.b * b.a) < exact * width * widthOf(span) && a.a * b.a + a.b * b.b > 0
        && std::fabs(a.a * y - a.b * x) < 0.01f * width * height;
}

// Joins spans of a line that differ only in how wide their letters are, and moves `*span` to the
// last one taken. Where the widths differ, the letters come from a second font that has them ready
// in each width. As in ofd_join_letters, joined items lie in `resources->letters` until the next
// join.
ofd_written_font *ofd_join_widths(
    fz_context *ctx, ofd_resource_writer *resources, const fz_text_span **span, fz_text_span *joined)
{
    const fz_text_span *const first = *span;
    const float unseen = 0.01f, size = std::hypot(first->trm.c, first->trm.d);
    ofd_written_font *const source = ofd_font_of(ctx, resources, first->font);
    bool differ = false;
    resources->letters.clear();
    for (const fz_text_span *at = first; at && goesOnInLine(first, at); at = at->next) {
        // Differences up to 1% are not worth new letters: widths of 10 and 10.05 are all written
        // with that of the first span.
        differ |= std::fabs(widthOf(at) - widthOf(first)) > unseen * widthOf(first);
        *span = at;
    }
    *joined = *first;
    // Nothing was joined, so `joined` still points at the items of the first span, and its own
    // font serves.
    if (*span == first)
        return source;
    // One fitted font for each source, kept for later lines. It stands in `fonts` like the others,
    // which is how it gets written and freed.
    if (differ && !source->fitted) {
        source->fitted = newFont(ctx, resources, first->font);
        source->fitted->embed = true;
        resources->fonts.push_back(source->fitted);
    }
    for (const fz_text_span *at = first; at != (*span)->next; at = at->next) {
        for (int i = 0; i < at->len; ++i) {
            fz_text_item item = at->items[i];
            // The stretch is relative to the height, so a span of width 8 and height 10 needs
            // letters of 0.8. This goes for the first span too.
            if (differ && item.gid >= 0)
                item.gid = addFitted(ctx, source->fitted, first->font, item.gid, widthOf(at) / size);
            resources->letters.push_back(item);
        }
    }
    if (differ) {
        // The letters have their widths now, so the matrix must have none: its first row gets the
        // length of the height. The factor is measured on `first`, as `joined` changes between
        // these two lines.
        joined->trm.a *= size / widthOf(first);
        joined->trm.b *= size / widthOf(first);
    }
    joined->len = int(resources->letters.size());
    joined->items = resources->letters.data();
    return differ ? source->fitted : source;
}

// Numbers glyphs from 1 in the order they are first used, as 0 is the missing glyph in font files:
// 40, 7, 40 gives 1, 2, 1. Number k is at place k - 1 of `plan.glyphs`.
int ofd_glyph_of(ofd_written_font *font, int glyph)
{
    const auto [place, isNew] = font->glyphs.try_emplace(glyph, int(font->plan.glyphs.size()) + 1);
    if (isNew)
        font->plan.glyphs.push_back(glyph);
    return place->second;
}

// Used for the zip entry and for the list of resources, which must name the same file.
static void fontFileName(const ofd_written_font *font, char name[40])
{
    snprintf(name, 40, "font_%d.otf", font->id);
}

// Builds the file from the plan as it is now; glyphs that are added later would not be in it.
static void writeFont(fz_context *ctx, ofd_resource_writer *resources, const ofd_written_font *font)
{
    fz_buffer *file = ofd_new_font_file(ctx, font->font, font->name.c_str(), font->plan);
    fz_try(ctx)
    {
        char name[40], path[128];
        fontFileName(font, name);
        snprintf(path, sizeof path, "%s%s", resources->folder.c_str(), name);
        ofd_write_zip_entry(ctx, resources->zip, path, file);
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_write_fonts(fz_context *ctx, ofd_resource_writer *resources)
{
    // ofd_put_resources names a font file under the same two conditions. They must stay alike, or
    // the list would point to a file that is not there.
    for (const ofd_written_font *font : resources->fonts)
        if (font->embed && font->used)
            writeFont(ctx, resources, font);
}

void ofd_put_resources(fz_context *ctx, const ofd_resource_writer *resources, fz_buffer *out)
{
    // The element for fonts is left out altogether when no font is named; that for media likewise
    // when there are none.
    const bool any = std::any_of(resources->fonts.begin(), resources->fonts.end(),
        [](const ofd_written_font *font) { return font->named; });
    fz_append_string(ctx, out, any ? "<ofd:Fonts>" : "");
    for (const ofd_written_font *font : resources->fonts) {
        if (!font->named)
            continue;
        fz_append_printf(ctx, out, "<ofd:Font ID=\"%d\" FontName=\"", font->id);
        // Font names come from the document and may hold characters that XML reserves.
        ofd_put_escaped(ctx, out, font->name.c_str());
        fz_append_string(ctx, out, "\" FamilyName=\"");
        ofd_put_escaped(ctx, out, font->name.c_str());
        fz_append_byte(ctx, out, '"');
        // The letters of a font file are as bold and slanted as they were drawn.
        const fz_font_flags_t &flags = font->font->flags;
        if (flags.is_bold || (flags.fake_bold && !font->embed))
            fz_append_string(ctx, out, " Bold=\"true\"");
        if (flags.is_italic || (flags.fake_italic && !font->embed))
            fz_append_string(ctx, out, " Italic=\"true\"");
        if (flags.is_serif)
            fz_append_string(ctx, out, " Serif=\"true\"");
        if (flags.is_mono)
            fz_append_string(ctx, out, " FixedWidth=\"true\"");
        fz_append_byte(ctx, out, '>');
        // A font that is named without a file is left for the reader to find by its name.
        if (font->embed && font->used) {
            char name[40];
            fontFileName(font, name);
            fz_append_printf(ctx, out, "<ofd:FontFile>%s</ofd:FontFile>\n", name);
        }
        fz_append_string(ctx, out, "</ofd:Font>\n");
    }
    fz_append_string(ctx, out, any ? "</ofd:Fonts>\n" : "");
    fz_append_string(ctx, out, resources->media.empty() ? "" : "<ofd:MultiMedias>");
    for (const auto &[id, name] : resources->media)
        fz_append_printf(ctx, out,
            "<ofd:MultiMedia ID=\"%d\" Type=\"Image\"><ofd:MediaFile>%s</ofd:MediaFile>\n</ofd:MultiMedia>\n",
            id, name.c_str());
    fz_append_string(ctx, out, resources->media.empty() ? "" : "</ofd:MultiMedias>\n");
}

// Frees the gathered fonts with both references and the shapes of their letters. `known_fonts` and
// `fitted` only point to entries of `fonts`, so nothing is freed through them.
void ofd_drop_resource_writer(fz_context *ctx, ofd_resource_writer *resources)
{
    for (ofd_written_font *font : resources->fonts) {
        fz_drop_font(ctx, font->font);
        fz_drop_font(ctx, font->again);
        // Fitted letters have no shape, and dropping none does nothing.
        for (const auto &[number, letter] : font->plan.letters)
            fz_drop_path(ctx, letter.shape);
        delete font;
    }
    delete resources;
}
