// A device that writes what is drawn as the content of an OFD page. It is run with a matrix to millimetres,
// the page's corner at 0, 0, so every number it gets is one of the file.
//
// No function of it raises: MuPDF would switch the device off for the rest of the page and go on. What cannot
// be written is left out, counted and reported; the lack of memory or room ends the page afterwards.
#ifndef ENGINE_OFD_WRITE_DEVICE_H
#define ENGINE_OFD_WRITE_DEVICE_H

#include "engine/fitz/mupdf.h"

struct ofd_resource_writer; // resource_writer.h
struct ofd_backdrop;        // device_backdrop.cpp

const float OFD_MM = 25.4f / 72; // of a point

// Content may nest without end; below this everything is written as it comes.
const int OFD_DEEPEST_GROUP = 16;

enum ofd_clip_kind { CLIP_NONE, CLIP_PATH, CLIP_STROKE, CLIP_TEXT, CLIP_STROKED_TEXT };

// A clip or group that is open. It holds for what is drawn until it ends, with those below it.
struct ofd_clip {
    int kind;
    bool exact;       // `rect` says all, or another clip below it does
    fz_rect rect;     // of this clip and all below it that are rectangles
    fz_rect bounds;   // nothing outside shows
    fz_buffer *shape; // else: the Path element from behind its Boundary on
    // What it was given, for the pictures that are drawn within it.
    fz_path *path;
    fz_text *text;
    fz_stroke_state *stroke;
    fz_matrix ctm;
    int even_odd;
};

// A group that is recorded until it ends, since only then it is known how to write it.
struct ofd_recording {
    fz_display_list *list;
    fz_device *device;
    int depth;                        // clips, masks and groups open in it
    bool blends;                      // with what lies below the group
    bool isolated;                    // only within it, and it has no other effect
    bool masks;                       // holds a mask, or a group of its own kind
    bool overlaps;                    // objects lie on each other
    float alpha;                      // of the group
    int objects, texts;               // the latter unseen
    fz_rect bounds;                   // of all objects
    fz_rect places[16];               // of the first ones
    fz_rect clips[OFD_DEEPEST_GROUP]; // by depth: nothing outside shows
    fz_image *image;                  // of the last object, which the list holds
    fz_matrix image_ctm;
    float image_alpha;
    fz_image *mask; // that the recording began with
    fz_rect area;   // of a pattern, or what a text lets through
    // Of a pattern.
    fz_rect view;
    float x_step, y_step;
    fz_matrix ctm;
    bool tile;
    bool clip;      // what is drawn within a shape that is long to write
    ofd_clip shape; // that one
};

struct ofd_page_device {
    fz_device super;
    ofd_resource_writer *resources;
    fz_buffer *out;   // the objects
    fz_buffer *units; // CompositeGraphicUnit elements that they name
    float width, height;
    int own_blend;   // of all that is drawn here with what lies below it: what holds it says so
    fz_point origin; // of the objects' millimetres on the page: an annotation counts from its own corner
    ofd_clip *clips; // the first one is the page
    int clip_count, clip_room;
    ofd_recording *recording; // null: objects are written at once
    ofd_backdrop *backdrop;   // what was drawn so far, on pages that blend with it
    bool wants_backdrop;      // the page has to be run again with one
    int depth;                // of recordings that are being taken apart
    bool take_apart;          // the next group that begins, or clip
    bool leave_out_clip;      // the next one: whoever shows this content clips it
    float alpha;              // of the group that was taken apart
    const float *color;       // of a drawn letter: replaces the colour that it names
    fz_text *filled;          // the text written last, in case it is also stroked
    fz_matrix filled_ctm;
    size_t filled_at;
    char fill[96];
    size_t line_at, line_end, pen_at, pen_length; // of the line written last, in `out`
    fz_rect line_bounds;
    int lost;  // objects
    int error; // that ends the page
};

fz_device *ofd_new_page_device(fz_context *ctx, ofd_resource_writer *resources, fz_buffer *out,
    fz_buffer *units, float width, float height, bool backdrop);

// ---- between the files of the device ----

// Runs steps that may raise and notes what they could not write.
template <class Steps> void ofd_write_object(fz_context *ctx, ofd_page_device *device, const Steps &steps)
{
    const size_t start = device->out->len;
    fz_try(ctx) steps();
    fz_catch(ctx)
    {
        device->out->len = start;
        ++device->lost;
        const int code = fz_caught(ctx);
        if (code == FZ_ERROR_MEMORY || code == FZ_ERROR_ABORT)
            device->error = code;
        fz_warn(ctx, "an object was left out: %s", fz_caught_message(ctx));
    }
}

inline ofd_clip *ofd_top_clip(ofd_page_device *device) { return &device->clips[device->clip_count - 1]; }
// Takes over what it holds.
void ofd_push_clip(fz_context *ctx, ofd_page_device *device, const ofd_clip &clip);
void ofd_pop_page_clip(fz_context *ctx, ofd_page_device *device);
void ofd_drop_clip(fz_context *ctx, ofd_clip *clip);
// Whether anything on the page could be cut off.
bool ofd_is_clipped(const ofd_page_device *device);
// Writes Clips for an object that covers `bounds` and whose Boundary begins at x, y.
void ofd_put_clips(fz_context *ctx, ofd_page_device *device, fz_rect bounds, float x = 0, float y = 0);
// Gives another device the clips that are open here, and ends them there.
void ofd_open_clips(fz_context *ctx, ofd_page_device *device, fz_device *other);
void ofd_close_clips(fz_context *ctx, ofd_page_device *device, fz_device *other);

void ofd_put_path(fz_context *ctx, fz_buffer *out, const fz_path *path, fz_matrix ctm, int decimals = 3);
void ofd_put_stroke(fz_context *ctx, fz_buffer *out, const fz_stroke_state *stroke, float scale);
// One that is wider one way than the other needs the matrix; else the path is the page's own.
bool ofd_is_pen_round(const fz_stroke_state *stroke, fz_matrix ctm);
// ' Value="255 0 0"' and the alpha.
void ofd_color_text(fz_context *ctx, const ofd_page_device *device, fz_colorspace *colorspace,
    const float *color, float alpha, fz_color_params params, char text[96]);
void ofd_color_bytes(fz_context *ctx, const ofd_page_device *device, fz_colorspace *colorspace,
    const float *color, fz_color_params params, unsigned char rgb[3]);
void ofd_put_boundary(fz_context *ctx, const ofd_page_device *device);
// The outlines of a text as one new path.
fz_path *ofd_new_text_path(fz_context *ctx, const fz_text *text);

enum ofd_text_way { TEXT_FILLED, TEXT_STROKED, TEXT_UNSEEN };
void ofd_write_text(fz_context *ctx, ofd_page_device *device, const fz_text *text, fz_matrix ctm,
    const char *fill, const char *stroke_color, const fz_stroke_state *stroke);

void ofd_write_image(
    fz_context *ctx, ofd_page_device *device, int resource, int mask, fz_matrix ctm, float alpha);
void ofd_write_shade(fz_context *ctx, ofd_page_device *device, fz_shade *shade, fz_matrix ctm, float alpha,
    fz_color_params params);

void ofd_begin_recording(fz_context *ctx, ofd_page_device *device);
void ofd_drop_recording(fz_context *ctx, ofd_recording *recording);
// Writes what was recorded.
void ofd_end_recording(fz_context *ctx, ofd_page_device *device);
void ofd_write_tile(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile);
const float OFD_PICTURE_DPI = 200; // of what has no lines of its own
// The picture of what `draw` draws within the area, with the clips that are open.
void ofd_write_picture(fz_context *ctx, ofd_page_device *device, fz_rect area, float dpi,
    void (*draw)(fz_context *ctx, fz_device *to, const void *what), const void *what, float alpha);

ofd_backdrop *ofd_new_backdrop(fz_context *ctx, float width, float height);
void ofd_drop_backdrop(fz_context *ctx, ofd_backdrop *backdrop);
fz_device *ofd_backdrop_device(ofd_backdrop *backdrop); // gets all that is drawn outside of recordings
// What is drawn between these blends with nothing that was drawn before.
void ofd_begin_isolated(fz_context *ctx, ofd_page_device *device);
void ofd_end_isolated(fz_context *ctx, ofd_page_device *device);
// Draws the list on all that was drawn before and writes what it changed there as a picture.
void ofd_write_blended(fz_context *ctx, ofd_page_device *device, fz_display_list *list, fz_rect area);

#endif
