/*
 * Turns chosen pages of a document into another format. A table ties each suffix to a function
 * that makes a whole buffer or to one that writes to an output as it goes; kw_find_format picks
 * the row that kw_convert_to_file and kw_convert then run. Pictures go their own way, one file for
 * each page, while the other formats pass through writeChecked, which writes the result and reads
 * it back. For docx and odt the callbacks of MuPDF's device are replaced page by page, with the
 * originals kept in thread-local variables, so that text comes before pictures.
 */
#include "engine/convert/formats.h"

#include "engine/convert/page_picture.h"
#include "engine/convert/read_back.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/word_pictures.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/write/save.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/docinfo.h"
#include "engine/pdf/form_template.h"
#include "engine/pdf/make_ofd.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/save.h"
#include "engine/pdf/text.h"
#include "engine/pdf/view_preferences.h"
#include "engine/pdf/whole_page.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <strings.h>

// A row sets either `make` or `stream`; makeChecked takes its path by whether `stream` is null.
struct kw_format {
    const char *suffix;
    fz_buffer *(*make)(fz_context *ctx, const kw_conversion &work, const char *format);
    const char *format;  // for `make`
    kw_write_fn *stream; // writes as it goes, in place of make: the result may be large
};

namespace {

// The caller owns the buffer; the page is dropped whether or not drawing raises.
fz_buffer *drawPicture(fz_context *ctx, const kw_conversion &work, int number, const char *format)
{
    // A wish of 3000 gives 2400 dpi; zero or less gives 200.
    const float dpi = work.resolution > 0 ? std::min(work.resolution, 2400.f)
                                          : 200; // small print can be read
    fz_page *page = work.source.load_page(ctx, work.source.doc, number);
    fz_buffer *picture = nullptr;
    fz_var(picture);
    fz_try(ctx) picture = kw_page_picture(ctx, page, format, dpi);
    fz_always(ctx) fz_drop_page(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    return picture;
}

// Serves kw_convert, whose one buffer holds one picture; files go through writePictures, which
// takes several pages.
fz_buffer *makePicture(fz_context *ctx, const kw_conversion &work, const char *format)
{
    if (work.pages.size() != 1)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "a picture shows one page");
    return drawPicture(ctx, work, work.pages[0], format);
}

// Gathers pages, bookmarks, settings and attachments in the maker, and must have them all before
// kw_pdf_finish; only then do bytes go to `out`.
void writePdf(fz_context *ctx, fz_output *out, void *user)
{
    const kw_conversion &work = *static_cast<const kw_conversion *>(user);
    kw_pdf_maker *maker = kw_pdf_new_file_maker(work.making);
    fz_try(ctx)
    {
        kw_pdf_make_pages(ctx, maker, work.source.doc, work.pages);
        kw_pdf_add_bookmarks(ctx, maker, work.source.doc, work.pages);
        // Information about the whole document goes along only when all its pages do.
        if (kw_are_all_pages(ctx, work.source.doc, work.pages))
            kw_pdf_copy_doc_info(ctx, maker->pdf, work.source.doc, maker->covered);
        kw_copy_view_preferences(ctx, work.source.doc, maker->pdf);
        kw_copy_restrictions(work.source, maker);
        // Null for a source that is not a PDF, which leaves `packed` false. It must be set before
        // the maker is finished.
        const pdf_document *const pdf = pdf_document_from_fz_document(ctx, work.source.doc);
        maker->packed = pdf && pdf->has_xref_streams;
        kw_copy_attachments(ctx, work.source, work.pages, maker);
        kw_pdf_finish(ctx, maker);
        kw_pdf_write_made(ctx, out, maker);
        kw_read_pictures_back(ctx, out, false);
    }
    fz_always(ctx)
    {
        // The maker's contents go first, as they need the context; delete then frees the object
        // itself.
        kw_pdf_drop_maker(ctx, maker);
        delete maker;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Forms are small: their package is made in memory.
void writeForm(fz_context *ctx, fz_output *out, void *user)
{
    const kw_conversion &work = *static_cast<const kw_conversion *>(user);
    pdf_document *const form = pdf_document_from_fz_document(ctx, work.source.doc);
    // Made before the try: if this raises, there is nothing to drop yet.
    ofd_document *made = kw_pdf_new_form_template(ctx, form, work.pages, work.making);
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        kw_copy_restrictions(ctx, work.source, made);
        kw_copy_attachments(ctx, work.source, work.pages, made);
        bytes = ofd_write_document_to_buffer(ctx, made);
        // Null becomes an error, so that a form that was not written does not pass for a result.
        if (!bytes)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the form cannot be written");
        fz_write_buffer(ctx, out, bytes);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_document(ctx, &made->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Pages go to the package first. Preferences, restrictions and attachments are then put into the
// document behind the writer, which has to happen before the writer is closed; the pictures are
// read back from the closed package.
void writeOfd(fz_context *ctx, fz_output *out, void *user)
{
    const kw_conversion &work = *static_cast<const kw_conversion *>(user);
    ofd_package_writer *writer = ofd_new_package_writer(ctx, out, work.embed);
    fz_try(ctx)
    {
        ofd_make_pages(ctx, writer, work.source.doc, work.pages, work.making);
        if (kw_are_all_pages(ctx, work.source.doc, work.pages))
            ofd_copy_information(ctx, writer, work.source.doc);
        kw_copy_view_preferences(ctx, work.source.doc, ofd_written_document(writer));
        kw_copy_restrictions(ctx, work.source, ofd_written_document(writer));
        kw_copy_attachments(ctx, work.source, work.pages, ofd_written_document(writer));
        ofd_close_package_writer(ctx, writer);
        kw_read_pictures_back(ctx, out, true);
    }
    fz_always(ctx) ofd_drop_package_writer(ctx, writer);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Whether texts that nobody sees are drawn, too: who reads a scanned page in another form wants them.
void readUnseen(const kw_conversion &work, bool on)
{
    // Sources other than OFD have no such flag and are left alone. Switching off clears the bit
    // whatever it was before, so callers switch it on for each page and off in fz_always.
    if (ofd_document *ofd = ofd_document_from_fz_document(work.source.doc))
        ofd->run_flags = on ? ofd->run_flags | RUN_UNSEEN_TEXT : ofd->run_flags & ~RUN_UNSEEN_TEXT;
}

// As it is copied from the window.
void writeText(fz_context *ctx, fz_output *out, const kw_conversion &work, const kw_covered_text &covered)
{
    for (size_t i = 0; i < work.pages.size(); ++i) {
        kw_step(ctx, int(i), int(work.pages.size()));
        fz_page *page = work.source.load_page(ctx, work.source.doc, work.pages[i]);
        kwpw_text *text = nullptr;
        // `text` is set inside the try and read after a possible longjmp. If the reading raises,
        // it is still null when it is dropped.
        fz_var(text);
        readUnseen(work, true);
        fz_try(ctx)
        {
            text = kw_page_text_out(ctx, page, kw_draws_covered(ctx, covered, work.pages[i]));
            ofd_write_text(ctx, out, text);
        }
        fz_always(ctx)
        {
            readUnseen(work, false);
            ofd_page_drop_text(text);
            fz_drop_page(ctx, page);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// Runs `write(covered)` with what masks cover on the pages.
template <class Write> void writeBesideMasks(fz_context *ctx, const kw_conversion &work, const Write &write)
{
    // What is covered is found for all wanted pages before `write` runs, and is meant for the
    // length of that call only.
    kw_with_new<kw_covered_text>(ctx, [&](kw_covered_text *covered) {
        kw_find_covered_text(ctx, work.source.doc, work.pages, covered);
        write(*covered);
    });
}

void writeText(fz_context *ctx, fz_output *out, void *user)
{
    const kw_conversion &work = *static_cast<const kw_conversion *>(user);
    writeBesideMasks(ctx, work, [&](const kw_covered_text &covered) { writeText(ctx, out, work, covered); });
}

// ---- for word processors ----

void writeInBlack(fz_context *ctx, fz_device *to, const fz_text *text, fz_matrix matrix)
{
    // Clipping and ignored text bring no colour, so black is given. The call goes through the
    // device and thus through writeWordsOf, which notes the end in `latest`.
    const float black = 0;
    fz_fill_text(ctx, to, text, matrix, fz_device_gray(ctx), &black, 0, fz_default_color_params);
}

// MuPDF's
thread_local decltype(fz_device::fill_text) writeWords;
// Device callbacks get no pointer of ours, so the originals are kept per thread; runTextFirst sets
// them for each page.
thread_local decltype(fz_device::fill_image) writeImage;

// Where its last letter stands.
fz_point endOf(const fz_text *text, fz_matrix matrix)
{
    // Only the last span counts. Without one, or with an empty one, the item is zero and the
    // answer is the matrix's origin.
    const fz_text_span *const span = text->tail;
    const fz_text_item last = span && span->len ? span->items[span->len - 1] : fz_text_item();
    return fz_transform_point_xy(last.x, last.y, matrix);
}
// Set by writeWordsOf and compared by writeOutlined; runTextFirst resets it for each page.
thread_local fz_point latest; // of what was written

// Stands in for fill_text: notes where the text ends, then hands everything on unchanged to
// MuPDF's function.
void writeWordsOf(fz_context *ctx, fz_device *to, const fz_text *text, fz_matrix matrix, fz_colorspace *space,
    const float *colour, float alpha, fz_color_params colours)
{
    latest = endOf(text, matrix);
    writeWords(ctx, to, text, matrix, space, colour, alpha, colours);
}

// Bold letters of fonts that have none are filled, and their line drawn besides.
void writeOutlined(fz_context *ctx, fz_device *to, const fz_text *text, const fz_stroke_state *,
    fz_matrix matrix, fz_colorspace *, const float *, float, fz_color_params)
{
    // The same text under the same matrix gives exactly the same end, so equal numbers mean the
    // outline of letters that were just filled, which must not be written twice. Text that is only
    // outlined ends elsewhere and is written.
    const fz_point end = endOf(text, matrix);
    if (end.x != latest.x || end.y != latest.y)
        writeInBlack(ctx, to, text, matrix);
}

// It would store the bytes of a picture as a PDF file packs them, which no word processor reads.
void writeKnownImage(
    fz_context *ctx, fz_device *to, fz_image *image, fz_matrix matrix, float, fz_color_params colours)
{
    // Null when the picture has no compressed bytes. It then becomes a PNG, as do packed forms
    // other than JPEG and PNG.
    const fz_compressed_buffer *packed = fz_compressed_image_buffer(ctx, image);
    const bool isFile = packed
        && (packed->params.type == FZ_IMAGE_JPEG || packed->params.type == FZ_IMAGE_PNG);
    // Keeping the buffer takes a reference, so one drop at the end suits both branches.
    kw_with(ctx,
        isFile ? fz_keep_buffer(ctx, packed->buffer) : fz_new_buffer_from_image_as_png(ctx, image, colours),
        fz_drop_buffer,
        [=](fz_buffer *file) { kw_write_word_picture(ctx, to, file, matrix, writeImage); });
}

// MuPDF's writer puts letters together as they stand on a level page that is read from the left.
bool isReadOtherwise(const kwpw_text *text)
{
    // Letters are counted, not lines: of 101 letters, 51 on turned lines are enough and 50 are
    // not. One letter that changes shape is enough by itself, and a page without text answers
    // false.
    size_t turned = 0;
    for (const ofd_text_line &line : text->lines)
        turned += line.direction.y ? size_t(line.count) : 0;
    return turned > text->chars.size() / 2
        || std::any_of(text->chars.begin(), text->chars.end(),
            [](const kwpw_char &letter) { return kw_changes_shape(letter.code); });
}

// Its lines below each other, each letter behind the one that is read before it.
fz_text *newTextAsRead(fz_context *ctx, const kwpw_text *read)
{
    const float apart = 3; // lines that stand closer would become one
    fz_font *const font = fz_new_base14_font(ctx, "Times-Roman");
    fz_text *text = nullptr;
    fz_point at = { 0, 0 };
    float before = 0; // size of the latest line
    fz_var(text);
    fz_try(ctx)
    {
        text = fz_new_text(ctx);
        // Sets one letter at `at` and moves on by its advance, which the font gives for size 1.
        // The negative size turns the glyph upright, as y runs downwards here. The letter's code
        // goes along, so it is kept even where the font has no glyph for it.
        const auto add = [&](int letter, float size) {
            const int glyph = fz_encode_character(ctx, font, letter);
            fz_show_glyph(ctx, text, font, { size, 0, 0, -size, at.x, at.y }, glyph, letter, 0, 0,
                FZ_BIDI_LTR, FZ_LANG_UNSET);
            at.x += fz_advance_glyph(ctx, font, glyph, 0) * size;
        };
        for (const ofd_text_line &line : read->lines) {
            const fz_rect &box = line.box;
            // A turned line has its letter size in its width. Boxes are in millimetres: 5 mm make
            // 5 * 72 / 25.4, about 14.2 points.
            const float size = (line.direction.y ? box.x1 - box.x0 : box.y1 - box.y0) * 72 / 25.4f;
            // The first line counts as a new one; this also keeps `&line - 1` from reaching before
            // the vector.
            const char *const gap = &line == read->lines.data() ? "\n"
                                                                : ofd_line_gap(read, *(&line - 1), line);
            // With lines of 10 and then 12 points, the first stands at y = 30 and the next 3 * 12
            // lower, at 66. A gap that is no line break becomes one space, and an empty gap joins
            // both lines.
            if (*gap == '\n')
                at = { 0, at.y + apart * std::max(before, size) };
            else if (*gap)
                add(' ', size);
            for (int i = line.first; i < line.first + line.count; ++i)
                add(read->chars[size_t(i)].code, size);
            if (line.count == 1 && read->chars[size_t(line.first)].code == '-')
                add(0x200b, size); // unseen: the writer takes away a dash that ends a line
            before = size;
        }
    }
    // The text's spans hold references of their own to the font.
    fz_always(ctx) fz_drop_font(ctx, font);
    fz_catch(ctx)
    {
        fz_drop_text(ctx, text);
        fz_rethrow(ctx);
    }
    return text;
}

// Null where the writer reads the page itself.
fz_text *newTextOfPage(fz_context *ctx, fz_page *page, bool as_picture)
{
    kwpw_text *const read = kw_page_text_out(ctx, page, as_picture);
    fz_text *text = nullptr;
    fz_var(text);
    fz_try(ctx)
    {
        if (isReadOtherwise(read))
            text = newTextAsRead(ctx, read);
    }
    // newTextAsRead copies the codes and sizes it needs, so what was read can go in either case.
    fz_always(ctx) ofd_page_drop_text(read);
    fz_catch(ctx) fz_rethrow(ctx);
    return text;
}

// MuPDF's writer loses text that comes after a picture: all text goes first.
void runTextFirst(fz_context *ctx, fz_page *page, const fz_text *text, fz_device *to, bool as_picture)
{
    const float black = 0;
    const auto writeMask = to->fill_image_mask;
    // An end left from the page before could hide an outlined text that ends at the same point.
    latest = {};
    // Saved before they are replaced, since the replacements call them.
    writeWords = to->fill_text;
    writeImage = to->fill_image;
    // First pass, text: fitz skips a callback that is null, so no picture reaches the writer yet.
    to->fill_image = nullptr;
    to->fill_image_mask = nullptr;
    to->fill_text = writeWordsOf;
    to->stroke_text = writeOutlined;
    to->clip_text = [](fz_context *c, fz_device *device, const fz_text *words, fz_matrix matrix, fz_rect) {
        writeInBlack(c, device, words, matrix);
    };
    to->clip_stroke_text = [](fz_context *c, fz_device *device, const fz_text *words, const fz_stroke_state *,
                               fz_matrix matrix, fz_rect) { writeInBlack(c, device, words, matrix); };
    to->ignore_text = writeInBlack;
    // A text that was put together beforehand takes the place of the first run over the page.
    if (text)
        fz_fill_text(ctx, to, text, fz_identity, fz_device_gray(ctx), &black, 1, fz_default_color_params);
    else
        kw_run_page_out(ctx, page, to, fz_identity, true, true, as_picture);
    // Second pass, pictures: the text callbacks go, or the words would be written twice.
    to->fill_image = writeKnownImage;
    to->fill_image_mask = writeMask;
    to->fill_text = nullptr;
    to->stroke_text = nullptr;
    to->clip_text = nullptr;
    to->clip_stroke_text = nullptr;
    to->ignore_text = nullptr;
    // Where the page itself was run for its text, its paths have reached the writer already.
    to->fill_path = nullptr; // borders of tables
    to->stroke_path = nullptr;
    kw_run_page_out(ctx, page, to, fz_identity, true, true, as_picture);
}

// Texts with a layout: MuPDF writes them.
fz_buffer *makeOther(
    fz_context *ctx, const kw_conversion &work, const char *format, const kw_covered_text &covered)
{
    fz_buffer *result = fz_new_buffer(ctx, 1 << 14);
    fz_document_writer *writer = nullptr;
    fz_text *text = nullptr;
    const bool forWords = !strcmp(format, "docx") || !strcmp(format, "odt");
    fz_var(writer);
    fz_var(text);
    fz_try(ctx)
    {
        // The writer takes over the output; `result` stays ours and keeps the bytes after the
        // writer is dropped.
        writer = fz_new_document_writer_with_output(ctx, fz_new_output_with_buffer(ctx, result), format, "");
        for (size_t i = 0; i < work.pages.size(); ++i) {
            kw_step(ctx, int(i), int(work.pages.size()));
            fz_page *page = work.source.load_page(ctx, work.source.doc, work.pages[i]);
            readUnseen(work, true);
            fz_try(ctx)
            {
                fz_rect room = fz_bound_page(ctx, page); // what stands beside it is lost
                const bool asPicture = kw_draws_covered(ctx, covered, work.pages[i]);
                text = forWords ? newTextOfPage(ctx, page, asPicture) : nullptr;
                // Lines three sizes apart may reach past the page, so it grows to hold them with
                // 72 points around. Text down to y = 1000 on a page 842 high makes it end at 1072.
                if (text)
                    room = fz_union_rect(
                        room, fz_expand_rect(fz_bound_text(ctx, text, nullptr, fz_identity), 72));
                fz_device *to = fz_begin_page(ctx, writer, room);
                if (forWords)
                    runTextFirst(ctx, page, text, to, asPicture);
                else
                    kw_run_page_out(ctx, page, to, fz_identity, true, true, asPicture);
                fz_end_page(ctx, writer);
            }
            fz_always(ctx)
            {
                readUnseen(work, false);
                fz_drop_text(ctx, text);
                // Otherwise an error on the next page, raised before `text` is set anew, would
                // drop the old text twice.
                text = nullptr;
                fz_drop_page(ctx, page);
            }
            fz_catch(ctx) fz_rethrow(ctx);
        }
        // Closing completes the file and may raise, so it belongs in the try; dropping alone would
        // leave the file unfinished.
        fz_close_document_writer(ctx, writer);
    }
    fz_always(ctx) fz_drop_document_writer(ctx, writer);
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, result);
        fz_rethrow(ctx);
    }
    return result;
}

// Has the signature the table needs, and takes the buffer out of the callback through `made`; the
// caller owns it.
fz_buffer *makeOther(fz_context *ctx, const kw_conversion &work, const char *format)
{
    fz_buffer *made = nullptr;
    writeBesideMasks(
        ctx, work, [&](const kw_covered_text &covered) { made = makeOther(ctx, work, format, covered); });
    return made;
}

// Suffix and format name can differ: jpg is made as "jpeg", ppm as "pnm" and pgm as "gray". The
// types of the members choose among the overloads of writeText and makeOther.
const kw_format formats[] = {
    { "ofd", nullptr, "", writeOfd },
    { "pdf", nullptr, "", writePdf },
    { "png", makePicture, "png", nullptr },
    { "jpg", makePicture, "jpeg", nullptr },
    { "jpeg", makePicture, "jpeg", nullptr },
    { "svg", makePicture, "svg", nullptr },
    { "pnm", makePicture, "pnm", nullptr },
    { "ppm", makePicture, "pnm", nullptr },
    { "pgm", makePicture, "gray", nullptr },
    { "pam", makePicture, "pam", nullptr },
    { "pbm", makePicture, "pbm", nullptr },
    { "pkm", makePicture, "pkm", nullptr },
    { "cbz", makeOther, "cbz", nullptr },
    { "txt", nullptr, "", writeText },
    { "html", makeOther, "html", nullptr },
    { "xhtml", makeOther, "xhtml", nullptr },
    { "docx", makeOther, "docx", nullptr },
    { "odt", makeOther, "odt", nullptr },
};

// Before the first of several files is written.
void checkPages(fz_context *ctx, const kw_conversion &work)
{
    // Each page is recorded and the record dropped: one that cannot be read raises here, not
    // halfway through the files.
    for (int number : work.pages) {
        fz_page *page = work.source.load_page(ctx, work.source.doc, number);
        fz_try(ctx) fz_drop_display_list(ctx, kw_record_whole_page(ctx, page));
        fz_always(ctx) fz_drop_page(ctx, page);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

void writePictures(fz_context *ctx, const kw_conversion &work, const char *path, const char *format)
{
    const char *point = strrchr(path, '.');
    int done = 0;
    // A point counts only behind the last slash. For "a.png" the stem is 1 long, so page 3 of
    // several becomes "a_3.png"; "b.d/a" has no suffix and becomes "b.d/a_3". The number is the
    // page's own, not its place in the list.
    const int stem = int(point && !strchr(point, '/') ? point - path : ptrdiff_t(strlen(path)));
    if (work.pages.size() > 1)
        checkPages(ctx, work);
    for (int number : work.pages) {
        kw_step(ctx, done++, int(work.pages.size()));
        char name[PATH_MAX];
        if (work.pages.size() == 1)
            snprintf(name, sizeof name, "%s", path);
        else
            snprintf(name, sizeof name, "%.*s_%d%s", stem, path, number, path + stem);
        fz_buffer *picture = drawPicture(ctx, work, number, format);
        fz_try(ctx) kw_replace_file_with(ctx, name, picture);
        fz_always(ctx) fz_drop_buffer(ctx, picture);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// A kw_write_fn takes a plain void pointer; the writers here cast it back to const and only read.
void *forWriter(const kw_conversion &work) { return const_cast<kw_conversion *>(&work); }

// What is written, and is read back before anybody gets it.
struct Checked {
    // Referenced, not copied, so the conversion must outlive this.
    const kw_conversion &work;
    kw_write_fn *write; // null: the bytes are there
    // Borrowed from makeChecked, which drops it after use.
    fz_buffer *bytes;
};

// Runs as the callback of kw_replace_file and kw_written_bytes, so an error raised while reading
// back is an error of the writing itself.
void writeChecked(fz_context *ctx, fz_output *out, void *user)
{
    const Checked &file = *static_cast<const Checked *>(user);
    if (file.write)
        file.write(ctx, out, forWriter(file.work));
    else
        fz_write_buffer(ctx, out, file.bytes);
    // Comes after the writing, as kw_read_back needs the whole result in `out`.
    kw_with_new<kw_secrets>(ctx, [&](kw_secrets *secrets) {
        kw_add_secrets(ctx, file.work.source.doc, file.work.pages, secrets);
        kw_read_back(ctx, out, *secrets);
    });
}

// Runs `use(file)`.
template <class Use>
void makeChecked(fz_context *ctx, const kw_conversion &work, const kw_format *format, const Use &use)
{
    // A streamed format is written only when `use` runs the callback; others are made in full
    // first. `file` and its bytes end with this call, so `use` must not keep them.
    Checked file = { work, format->stream, nullptr };
    if (format->stream)
        return use(&file);
    kw_with(ctx, format->make(ctx, work, format->format), fz_drop_buffer, [&](fz_buffer *bytes) {
        file.bytes = bytes;
        use(&file);
    });
}

} // namespace

// Takes off one point at most and answers a place in the same string.
const char *kw_suffix(const char *format) { return *format == '.' ? format + 1 : format; }

// Case does not matter: ".PDF" and "pdf" find the same row. Rows are static and are not freed.
const kw_format *kw_find_format(const char *suffix)
{
    const auto found = std::find_if(std::begin(formats), std::end(formats),
        [&](const kw_format &format) { return !strcasecmp(kw_suffix(suffix), format.suffix); });
    return found == std::end(formats) ? nullptr : found;
}

void kw_convert_to_file(fz_context *ctx, const kw_conversion &work, const kw_format *format, const char *path)
{
    // Pictures are known by their function; they alone may become several files.
    if (format->make == makePicture)
        return writePictures(ctx, work, path, format->format);
    makeChecked(ctx, work, format, [=](Checked *file) { kw_replace_file(ctx, path, writeChecked, file); });
}

void kw_convert_form(fz_context *ctx, const kw_conversion &work, const char *path)
{
    pdf_document *const pdf = pdf_document_from_fz_document(ctx, work.source.doc);
    // A source that is no PDF, or a PDF without a form, becomes an ordinary OFD file.
    Checked file = { work, pdf && kw_pdf_is_form(ctx, pdf) ? writeForm : writeOfd, nullptr };
    kw_replace_file(ctx, path, writeChecked, &file);
}

fz_buffer *kw_convert(fz_context *ctx, const kw_conversion &work, const kw_format *format)
{
    // Raises unless exactly one page is wanted. The caller owns the buffer in either case.
    if (format->make == makePicture)
        return format->make(ctx, work, format->format);
    fz_buffer *bytes = nullptr;
    makeChecked(ctx, work, format, [&](Checked *file) { bytes = kw_written_bytes(ctx, writeChecked, file); });
    return bytes;
}
