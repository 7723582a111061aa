// The fonts and pictures of a package that is being written: each stands in it once.
#ifndef ENGINE_OFD_WRITE_RESOURCE_WRITER_H
#define ENGINE_OFD_WRITE_RESOURCE_WRITER_H

#include "engine/ofd/write/font_file.h"

#include <map>
#include <string>

struct ofd_zip_writer;

struct ofd_written_font {
    int id;
    fz_font *font, *again; // kept; the latter is the same font, loaded once more
    std::string name;
    bool embed;               // else the reader's own font of that name shows the characters
    bool used;                // something of it is seen
    bool named;               // by a text object
    ofd_written_font *fitted; // has its letters in other widths, too; null: none was needed yet
    ofd_font_plan plan;
    std::unordered_map<int, int> glyphs; // number in the source, in the file
    std::unordered_map<int, bool> drawn; // of a font whose letters are drawings: has more than a shape
    float unit;                          // of such letters, in ems
};

// A character of a text object that is being written.
struct ofd_text_code {
    int character;
    double at;     // on its line
    int item, end; // what shows it in the source; 0, 0: it shares the glyph before, or has none
    bool listed;   // the glyph is named by its number
};

// An object on a new page that shows what a custom tag of the source refers to.
struct ofd_tagged_object {
    const void *tag; // the tag's element
    int page, object;
};

struct ofd_resource_writer {
    ofd_zip_writer *zip;  // pictures go there at once, so that memory does not grow with the pages
    std::string folder;   // of resource files in the package: "Doc_0/Res/"
    bool embed_installed; // fonts that the source took from this machine, too
    bool lossy_pixels;    // pictures without stored bytes come from a format with loss
    int *next_id;         // the written document's
    std::vector<ofd_written_font *> fonts;
    std::unordered_map<const fz_font *, ofd_written_font *> known_fonts;
    std::map<std::string, int> images;              // digest, ID
    std::vector<std::pair<int, std::string>> media; // IDs and file names
    std::vector<ofd_text_code> codes;               // kept for its room
    std::vector<fz_text_item> letters;              // the same
    std::vector<float> gaps;                        // likewise
    int page;                                       // that is being written
    std::vector<ofd_tagged_object> tagged;          // of one source
};

inline int ofd_new_id(ofd_resource_writer *resources) { return (*resources->next_id)++; }
// For an object of the page. Who runs a package says by the context's user value which tag refers to that.
inline int ofd_new_object_id(fz_context *ctx, ofd_resource_writer *resources)
{
    const int id = ofd_new_id(resources);
    if (const void *tag = fz_user_context(ctx))
        resources->tagged.push_back({ tag, resources->page, id });
    return id;
}

// All of these may raise. `mask` is a mask that the image does not name itself, or null; mask_id gets 0 when
// the picture needs none.
int ofd_image_id(
    fz_context *ctx, ofd_resource_writer *resources, fz_image *image, fz_image *mask, int *mask_id);
int ofd_stencil_id(
    fz_context *ctx, ofd_resource_writer *resources, fz_image *stencil, const unsigned char color[3]);
int ofd_png_id(fz_context *ctx, ofd_resource_writer *resources, const fz_pixmap *pixels);

ofd_written_font *ofd_font_of(fz_context *ctx, ofd_resource_writer *resources, fz_font *font);
// Whether letters of the text are drawings that no font file can have.
bool ofd_is_drawn(fz_context *ctx, ofd_resource_writer *resources, const fz_text_span *span);
// Browsers spread a font's letters over many small ones, where each is a drawing. Takes such a span and those
// that go on in its line together, as one of a font that has them all; `span` gets the last of them.
ofd_written_font *ofd_join_letters(
    fz_context *ctx, ofd_resource_writer *resources, const fz_text_span **span, fz_text_span *joined);
// Letters that stand in for those of a missing font are made as narrow, each by itself, which makes a span of
// each. Takes such a span and those that go on in its line together, as one of a font whose letters are as
// wide.
ofd_written_font *ofd_join_widths(
    fz_context *ctx, ofd_resource_writer *resources, const fz_text_span **span, fz_text_span *joined);
// The glyph's number in the new file.
int ofd_glyph_of(ofd_written_font *font, int glyph);
// Writes the font files, after the last page.
void ofd_write_fonts(fz_context *ctx, ofd_resource_writer *resources);
// The content of the resource file.
void ofd_put_resources(fz_context *ctx, const ofd_resource_writer *resources, fz_buffer *out);
void ofd_drop_resource_writer(fz_context *ctx, ofd_resource_writer *resources);

#endif
