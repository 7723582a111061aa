/*
 * Takes out of pictures what a page doesn't show, and out of photos what doesn't draw them. Seen
 * parts are fractions of a picture; toPixels turns them into pixels, and then either the unseen
 * blocks of a JPEG are zeroed among its coefficients or the unseen bytes of unpacked rows. Photos
 * take another path: their first bytes choose a reader, which walks the file piece by piece and
 * gathers in one string what may stay. A reader that can't follow the file returns false, and the
 * caller gets null.
 */
#include "engine/fitz/seen_picture.h"

#include "engine/fitz/font_bytes.h"

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <jpeglib.h>
#include <map>

namespace {

// Rounds outwards: of 102 pixels, 0.25 to 0.5 becomes 24 to 52. A part that begins at 0 gives -1,
// so whoever indexes with the result must clamp it.
fz_rect toPixels(fz_rect part, int width, int height)
{
    const float more = 1; // readers mix the colours at an edge
    return { std::floor(part.x0 * float(width)) - more, std::floor(part.y0 * float(height)) - more,
        std::ceil(part.x1 * float(width)) + more, std::ceil(part.y1 * float(height)) + more };
}

struct Copier {
    jpeg_decompress_struct from;
    jpeg_compress_struct to;
    jpeg_error_mgr errors;
    jmp_buf failed;
    unsigned char *bytes; // of malloc
    unsigned long length;
    std::vector<fz_rect> seen; // in pixels
};

// Its colours are told block by block.
void blank(Copier *copier, jvirt_barray_ptr *parts)
{
    jpeg_decompress_struct *const from = &copier->from;
    for (int i = 0; i < from->num_components; ++i) {
        const jpeg_component_info &info = from->comp_info[i];
        // Pixels under one block: 8 where a component has the highest sampling factor, 16 where it
        // has 1 and the highest is 2.
        const float across = float(DCTSIZE * from->max_h_samp_factor) / float(info.h_samp_factor),
                    down = float(DCTSIZE * from->max_v_samp_factor) / float(info.v_samp_factor);
        for (JDIMENSION y = 0; y < info.height_in_blocks; ++y) {
            JBLOCKROW const row = *from->mem->access_virt_barray(
                reinterpret_cast<j_common_ptr>(from), parts[i], y, 1, TRUE);
            for (JDIMENSION x = 0; x < info.width_in_blocks; ++x) {
                const fz_rect block = { float(x) * across, float(y) * down, float(x + 1) * across,
                    float(y + 1) * down };
                // A block that overlaps a part at all stays whole; one that only meets its edge
                // doesn't. With no parts every block is zeroed, which decodes to the middle of the
                // sample range.
                if (std::none_of(copier->seen.begin(), copier->seen.end(), [&](const fz_rect &part) {
                        return part.x0 < block.x1 && part.x1 > block.x0 && part.y0 < block.y1
                            && part.y1 > block.y0;
                    }))
                    memset(row[x], 0, sizeof row[x]);
            }
        }
    }
}

// Nothing in here raises an engine error, for it leaves by a jump of its own.
bool copySeen(Copier *copier, const fz_buffer *file, const kw_seen_parts &seen)
{
    jpeg_decompress_struct *const from = &copier->from;
    jpeg_compress_struct *const to = &copier->to;
    from->err = to->err = jpeg_std_error(&copier->errors);
    // libjpeg expects this not to return. The jump skips destructors, so what needs one lives in
    // the Copier on the heap, not in a local variable of copySeen.
    copier->errors.error_exit = [](j_common_ptr common) {
        jpeg_error_mgr *const errors = common->err;
        longjmp(
            reinterpret_cast<Copier *>(reinterpret_cast<char *>(errors) - offsetof(Copier, errors))->failed,
            1);
    };
    copier->errors.output_message = [](j_common_ptr) {};
    // Must stand before the first call that can fail. The structs start zeroed, so destroying one
    // that was never created does nothing.
    if (setjmp(copier->failed)) {
        jpeg_destroy_compress(to);
        jpeg_destroy_decompress(from);
        return false;
    }
    jpeg_create_decompress(from);
    jpeg_create_compress(to);
    jpeg_mem_src(from, file->data, file->len);
    jpeg_save_markers(from, JPEG_APP0 + 2, 0xffff); // a profile of its colours
    jpeg_read_header(from, TRUE);
    for (const fz_rect &part : seen)
        copier->seen.push_back(toPixels(part, int(from->image_width), int(from->image_height)));
    jvirt_barray_ptr *const parts = jpeg_read_coefficients(from);
    jpeg_copy_critical_parameters(from, to);
    blank(copier, parts);
    to->optimize_coding = TRUE;
    if (from->progressive_mode)
        jpeg_simple_progression(to);
    jpeg_mem_dest(to, &copier->bytes, &copier->length);
    jpeg_write_coefficients(to, parts);
    for (jpeg_saved_marker_ptr marker = from->marker_list; marker; marker = marker->next)
        if (marker->data_length > 12 && !memcmp(marker->data, "ICC_PROFILE", 12))
            jpeg_write_marker(to, marker->marker, marker->data, marker->data_length);
    // Only here are the coefficients coded, out of arrays that `from` owns, so it must not be
    // finished or destroyed earlier.
    jpeg_finish_compress(to);
    jpeg_finish_decompress(from);
    jpeg_destroy_compress(to);
    jpeg_destroy_decompress(from);
    return true;
}

// ---- what stands beside the picture ----

struct Bytes : kw_font_bytes { // of which parts are kept
    std::string kept;

    // A piece that reaches past the end is cut there: of 100 bytes, 90 to 120 adds ten. `to` must
    // not be below `from`, or the difference wraps around.
    void keep(size_t from, size_t to)
    {
        if (from < length)
            kept.append(reinterpret_cast<const char *>(data) + from, std::min(to, length) - from);
    }
    bool begins(size_t at, const char *text, size_t count) const
    {
        return at + count <= length && !memcmp(data + at, text, count);
    }
};

bool readJpeg(Bytes *file)
{
    bool drawn = false;
    file->keep(0, 2);
    for (size_t at = 2; at + 2 <= file->length && file->data[at] == 0xff;) {
        const unsigned marker = file->data[at + 1];
        if (marker == 0xff) { // filling
            ++at;
            continue;
        }
        size_t end = at + 2;
        const bool stands = marker == 1 || (marker >= 0xd0 && marker <= 0xd9); // by itself
        if (!stands)
            end += file->at(at + 2, 2);
        // The first APP segment, with the JFIF head, and number 14, where Adobe's tells how
        // colours are coded, stay. So does a profile; its name follows two bytes of marker and two
        // of length.
        const bool profile = marker == 0xe2 && file->begins(at + 4, "ICC_PROFILE", 12),
                   described = marker == 0xfe || (marker > 0xe0 && marker < 0xf0 && marker != 0xee);
        drawn |= marker == 0xda;
        // Among the pixels, ff 00 is a plain ff and ff d0 to ff d7 are restart marks, so neither
        // ends them: d3 & f8 is d0, but d9 & f8 is d8.
        if (marker == 0xda) // the pixels, up to the next marker
            while (end + 1 < file->length
                && (file->data[end] != 0xff || !file->data[end + 1] || (file->data[end + 1] & 0xf8) == 0xd0))
                ++end;
        if (!described || profile)
            file->keep(at, end);
        if (marker == 0xd9)
            return true; // other pictures may follow
        at = end;
    }
    return drawn;
}

// Chunks are copied whole, so their checksums stay valid. Only the end chunk makes a success: a
// file cut short before it is refused, and what follows it is dropped.
bool readPng(Bytes *file)
{
    file->keep(0, 8);
    for (size_t at = 8; at + 12 <= file->length;) {
        const size_t end = at + 12 + file->at(at, 4);
        bool told = false;
        for (const char *kind : { "tEXt", "zTXt", "iTXt", "eXIf", "tIME" })
            told |= file->begins(at + 4, kind, 4);
        if (!told)
            file->keep(at, end);
        if (file->begins(at + 4, "IEND", 4))
            return true;
        at = end;
    }
    return false;
}

bool readJpeg2000(Bytes *file)
{
    for (size_t at = 0; at + 8 <= file->length;) {
        // A length of 0 means up to the end of the file. Others below 8 couldn't even hold the
        // head of the box and are taken alike, except 1, which is refused.
        const size_t stated = file->at(at, 4), end = stated >= 8 ? at + stated : file->length;
        if (stated == 1) // longer than such a file is
            return false;
        bool told = false;
        for (const char *kind : { "xml ", "uuid", "uinf" })
            told |= file->begins(at + 4, kind, 4);
        if (!told)
            file->keep(at, end);
        at = end;
    }
    return true;
}

// Behind its head and the colours of all its pictures, a GIF is a row of blocks.
bool readGif(Bytes *file)
{
    // The low three bits give the size of a table of three-byte colours: 7 makes 3 << 8, 768
    // bytes.
    const auto colours = [=](size_t flags) {
        return file->at(flags, 1) & 0x80 ? size_t(3) << ((file->at(flags, 1) & 7) + 1) : 0;
    };
    size_t at = 13 + colours(10);
    file->keep(0, at);
    while (at < file->length) {
        const unsigned block = file->data[at], kind = file->at(at + 1, 1);
        if (block == 0x3b) { // the end
            file->keep(at, at + 1);
            return true;
        }
        if (block != 0x21 && block != 0x2c)
            return false;
        // An extension has two bytes before its data; a picture has ten, its own colours and a
        // byte for the code size. Then both go on in pieces, each behind its length, until a
        // length of 0.
        size_t end = block == 0x21 ? at + 2 : at + 11 + colours(at + 9);
        for (; file->at(end, 1); end += 1 + file->at(end, 1)) { }
        // A remark, or what a program has written there, unless it repeats the pictures.
        if (block == 0x2c || (kind != 0xfe && kind != 0xff) || file->begins(at + 3, "NETSCAPE2.0", 11))
            file->keep(at, end + 1);
        at = end + 1;
    }
    return false;
}

// Of a TIFF only what draws its first picture keeps its bytes: nobody sees the others, and one may be the whole
// photo.
bool readTiff(Bytes *file)
{
    // Must stay in ascending order for the binary search. A tag that isn't listed falls away.
    static const unsigned drawing[] = { 254, 256, 257, 258, 259, 262, 266, 273, 274, 277, 278, 279, 282, 283,
        284, 292, 293, 296, 301, 317, 318, 319, 320, 322, 323, 324, 325, 332, 334, 338, 339, 347, 529, 530,
        531, 532, 34675 };
    static const size_t sizes[] = { 0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8 }; // of the types of values
    const size_t row = 12;
    const bool little = file->begins(0, "II", 2);
    // 2a 00 in a little-endian file and 00 2a in a big-endian one both give 42. Reads the
    // original, not what is kept.
    const auto read = [=](size_t at, size_t size) {
        unsigned value = 0;
        for (size_t i = 0; i < size; ++i)
            value = value << 8 | file->at(at + (little ? size - 1 - i : i), 1);
        return value;
    };
    bool whole = true;
    // One piece out of bounds clears `whole`, and from then on nothing more is copied.
    const auto keep = [&](size_t from, size_t length, size_t to) {
        whole &= from <= file->length && length <= file->length - from && to + length <= file->length;
        if (whole)
            file->kept.replace(to, length, reinterpret_cast<const char *>(file->data) + from, length);
    };
    struct Values {
        size_t count = 0, size = 0, at = 0;
    };
    std::map<unsigned, Values> all;
    // Places in a TIFF count from the start of the file, so pixels and values must stay where they
    // are; the rest remains zero.
    file->kept.assign(file->length, '\0');
    keep(0, 8, 0);
    const size_t list = read(4, 4), count = read(list, 2);
    size_t end = list + 2;
    for (size_t at = end; at < list + 2 + row * count && whole; at += row) {
        const unsigned tag = read(at, 2), type = read(at + 2, 2);
        if (!std::binary_search(std::begin(drawing), std::end(drawing), tag))
            continue;
        Values values = { read(at + 4, 4), type < std::size(sizes) ? sizes[type] : 0, at + 8 };
        whole &= values.size > 0;
        // Entries close up over the dropped ones, in their old order. The link to the next list
        // isn't copied: zeros behind the last entry say that there is none.
        keep(at, row, end);
        end += row;
        // Two shorts, four bytes, fit into the entry itself; three need six, so the entry holds
        // their place instead.
        if (values.count * values.size > 4) {
            values.at = read(at + 8, 4);
            keep(values.at, values.count * values.size, values.at);
        }
        all[tag] = values;
    }
    for (const auto &[places, lengths] : { std::pair(273u, 279u), { 324u, 325u } }) {
        const Values from = all[places], length = all[lengths];
        whole &= from.count == length.count;
        for (size_t i = 0; i < from.count && whole; ++i) {
            const size_t start = read(from.at + i * from.size, from.size);
            keep(start, read(length.at + i * length.size, length.size), start);
        }
    }
    const size_t kept = (end - list - 2) / row;
    for (size_t i = 0; i < 2 && whole; ++i)
        file->kept[list + i] = char(kept >> 8 * (little ? i : 1 - i));
    const unsigned withinJpeg = 6; // of old, with pixels that these lists don't name
    return whole && all[273].count + all[324].count && read(all[259].at, 2) != withinJpeg;
}

} // namespace

// Cuts on the page and comes back: a picture of which the window shows the left half gives 0 to
// 0.5. When it is turned, boxes around the corners are taken, so the part may be larger than what
// shows. A matrix that can't be inverted gives an empty part.
fz_rect kw_seen_part(fz_matrix ctm, fz_rect window)
{
    fz_matrix back;
    const fz_rect shown = fz_intersect_rect(fz_transform_rect(fz_unit_rect, ctm), window);
    if (fz_is_empty_rect(shown) || fz_try_invert_matrix(&back, ctm))
        return fz_empty_rect;
    return fz_intersect_rect(fz_transform_rect(shown, back), fz_unit_rect);
}

// Tests a box that reaches a quarter below the baseline: upright at 100, 100 in size 10, it spans
// 97.5 to 110 in height. Touching the window counts as inside.
bool kw_is_letter_beyond(fz_matrix letter, fz_rect window)
{
    const fz_rect about = { 0, -0.25f, 1, 1 }, place = fz_transform_rect(about, letter);
    return place.x1 < window.x0 || place.x0 > window.x1 || place.y1 < window.y0 || place.y0 > window.y1;
}

// One part alone must come this near to all four sides; two halves don't add up. At a width of
// 1000, a start at 0.005 passes, at 0.01 not.
bool kw_is_seen_whole(int width, int height, const kw_seen_parts &seen)
{
    const float unseen = 8; // pixels
    return std::any_of(seen.begin(), seen.end(), [=](const fz_rect &part) {
        return part.x0 * float(width) <= unseen && part.y0 * float(height) <= unseen
            && (1 - part.x1) * float(width) <= unseen && (1 - part.y1) * float(height) <= unseen;
    });
}

fz_buffer *kw_new_seen_jpeg(fz_context *ctx, const fz_buffer *file, const kw_seen_parts &seen)
{
    Copier *const copier = new Copier{};
    fz_buffer *made = nullptr;
    fz_var(made);
    fz_try(ctx)
    {
        if (copySeen(copier, file, seen))
            made = fz_new_buffer_from_copied_data(ctx, copier->bytes, copier->length);
    }
    fz_always(ctx)
    {
        free(copier->bytes);
        delete copier;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return made;
}

void kw_blank_unseen(unsigned char *rows, size_t length, int width, int height, const kw_seen_parts &seen)
{
    // The depth follows from the sizes: 30000 bytes for 100 by 100 pixels make rows of 300 bytes
    // and 24 bits for a pixel.
    const size_t row = length / size_t(std::max(height, 1)), bits = row * 8 / size_t(std::max(width, 1));
    for (int y = 0; y < height; ++y) {
        std::vector<bool> kept(row);
        for (const fz_rect &part : seen) {
            const fz_rect area = toPixels(part, width, height);
            if (float(y) < area.y0 || float(y) >= area.y1)
                continue;
            // Rounds outwards to whole bytes: at one bit, pixels 10 to 20 keep bytes 1 and 2,
            // which hold 8 to 23.
            const size_t from = size_t(std::max(area.x0, 0.f)) * bits / 8,
                         to = (size_t(std::clamp(area.x1, 0.f, float(width))) * bits + 7) / 8;
            std::fill(kept.begin() + long(std::min(from, row)), kept.begin() + long(std::min(to, row)), true);
        }
        for (size_t x = 0; x < row; ++x)
            if (!kept[x])
                rows[size_t(y) * row + x] = 0;
    }
}

fz_buffer *kw_new_plain_photo(fz_context *ctx, fz_buffer *file)
{
    Bytes *const bytes = new Bytes;
    fz_buffer *plain = nullptr;
    fz_var(plain);
    fz_try(ctx)
    {
        bytes->data = file->data;
        bytes->length = file->len;
        static const struct {
            size_t at;
            const char *head;
            bool (*read)(Bytes *file);
        } kinds[] = { { 0, "\xff\xd8", readJpeg }, { 0, "\x89PNG", readPng }, { 4, "jP  ", readJpeg2000 },
            { 0, "GIF8", readGif }, { 0, "II*", readTiff }, { 0, "MM", readTiff } };
        const auto kind = std::find_if(std::begin(kinds), std::end(kinds),
            [=](const auto &one) { return bytes->begins(one.at, one.head, strlen(one.head)); });
        // A kind that isn't listed comes back as it is. A listed one whose reader fails leaves
        // `plain` null.
        if (kind == std::end(kinds))
            plain = fz_keep_buffer(ctx, file);
        else if (kind->read(bytes))
            plain = bytes->kept.size() == file->len && !memcmp(bytes->kept.data(), file->data, file->len)
                ? fz_keep_buffer(ctx, file)
                : fz_new_buffer_from_copied_data(ctx,
                      reinterpret_cast<const unsigned char *>(bytes->kept.data()), bytes->kept.size());
    }
    fz_always(ctx) delete bytes;
    fz_catch(ctx) fz_rethrow(ctx);
    return plain;
}
