#include "engine/ofd/sign/gray_seals.h"

#include "engine/fitz/paper.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/remove.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/save.h"

#include <algorithm>

static const char alpha[] = "190";

// The document as it is now, on its own. Null when it cannot be written or read again.
static ofd_document *copyOf(fz_context *ctx, ofd_document *doc)
{
    fz_buffer *bytes = ofd_write_document_to_buffer(ctx, doc);
    ofd_document *copy = nullptr;
    fz_var(copy);
    fz_try(ctx) copy = bytes ? ofd_open_document_with_buffer(ctx, bytes) : nullptr;
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) copy = nullptr;
    return copy;
}

// As ink: what was white lets the text below through, in every program.
static fz_image *inkOf(fz_context *ctx, fz_image *picture)
{
    const float longest = 2400, scale = std::min(1.f, longest / float(std::max(picture->w, picture->h)));
    const int width = std::max(1, int(float(picture->w) * scale)),
              height = std::max(1, int(float(picture->h) * scale));
    fz_pixmap *paper = kw_new_paper(ctx, width, height), *ink = nullptr;
    fz_image *result = nullptr;
    fz_var(ink);
    fz_try(ctx)
    {
        kw_draw_on(ctx, paper, [&](fz_device *device) {
            fz_fill_image(
                ctx, device, picture, fz_scale(float(width), float(height)), 1, fz_default_color_params);
        });
        ink = fz_new_pixmap(ctx, fz_device_rgb(ctx), paper->w, paper->h, nullptr, 1);
        const size_t count = size_t(paper->w) * size_t(paper->h);
        for (size_t i = 0; i < count; ++i) {
            const unsigned char *from = paper->samples + 3 * i,
                                white = std::min({ from[0], from[1], from[2] });
            unsigned char *to = ink->samples + 4 * i;
            for (int color = 0; color < 3; ++color)
                to[color] = (unsigned char)(from[color] - white);
            to[3] = (unsigned char)(255 - white);
        }
        result = fz_new_image_from_pixmap(ctx, ink, nullptr);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, ink);
        fz_drop_pixmap(ctx, paper);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

static fz_buffer *pngOf(fz_context *ctx, fz_image *picture, bool gray)
{
    fz_image *shown = nullptr;
    fz_buffer *png = nullptr;
    fz_var(shown);
    fz_var(png);
    fz_try(ctx)
    {
        shown = picture ? (gray ? kw_gray_image : inkOf)(ctx, picture) : nullptr;
        png = shown ? fz_new_buffer_from_image_as_png(ctx, shown, fz_default_color_params) : nullptr;
    }
    fz_always(ctx) fz_drop_image(ctx, shown);
    fz_catch(ctx) png = nullptr;
    return png;
}

// Without a picture the seal is only struck out.
static void addSeal(fz_context *ctx, ofd_document *doc, const ofd_page_signature &stamp, int picture,
    bool gray, bool crossed, bool doubtful)
{
    const fixpage *fix = ofd_find_page(doc, ofd_stamp_page(doc, &stamp));
    ofd_entry *entry = fix ? ofd_read_entry_push(ctx, doc, nullptr, fix->path.c_str()) : nullptr;
    // An empty page may have no Content.
    ofd_xml *content = ofd_ensure_element(ctx, entry ? entry->xml : nullptr, "Content"), *layer = nullptr;
    for (ofd_xml *node = fz_xml_find_down(content, "Layer"); node; node = fz_xml_find_next(node, "Layer"))
        layer = node; // the last one, above the others
    if (content && !layer)
        layer = kw_xml_append_child(ctx, content, "Layer",
            kw_xml_new_attribute(ctx, "ID", std::to_string(ofd_take_unit_id(ctx, doc)).c_str()));
    const ofd_box &box = stamp.box, &clip = stamp.clip;
    const std::string id = std::to_string(ofd_take_unit_id(ctx, doc)), resource = std::to_string(picture),
                      ctm = ofd_numbers_text({ box.w, 0, 0, box.h, -clip.x, -clip.y }),
                      boundary = ofd_numbers_text({ box.x + clip.x, box.y + clip.y, clip.w, clip.h });
    ofd_xml *seal = layer && picture ? kw_xml_append_child(ctx, layer, "ImageObject",
                        kw_xml_new_attribute_list(ctx, 4, "ID", id.c_str(), "CTM", ctm.c_str(), "Boundary",
                            boundary.c_str(), "ResourceID", resource.c_str()))
                                     : nullptr;
    if (seal && gray)
        kw_xml_set_attribute(ctx, seal, "Alpha", alpha);
    if (layer && (crossed || doubtful))
        ofd_put_seal_mark(ctx, doc, layer, stamp, crossed, !picture);
    if (layer)
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
}

int ofd_keep_seal_pictures(fz_context *ctx, ofd_document *doc, const ofd_document *judged, bool gray)
{
    // What was found there has no signature here that could tell.
    for (ofd_signature *signature : doc->signatures)
        for (const ofd_signature *own : judged->signatures)
            if (own->path == signature->path) {
                signature->crossed = own->crossed;
                signature->doubtful = own->doubtful;
            }
    for (const ofd_signature *own : judged->signatures) // an annotation goes on showing it
        if (own->by_annot && (own->crossed || own->doubtful))
            addSeal(ctx, doc, own->stamps.front(), 0, gray, own->crossed, own->doubtful);
    for (ofd_signature *signature : doc->signatures) {
        if (signature->plain || signature->stamps.empty() || signature->by_annot)
            continue;
        fz_buffer *png = pngOf(ctx, ofd_seal_picture(ctx, doc, signature), gray);
        const int picture = png ? ofd_add_image_resource(ctx, doc, png) : 0;
        fz_drop_buffer(ctx, png);
        const bool crossed = signature->crossed || signature->value_state == VALUE_WRONG,
                   marked = crossed || signature->value_state == VALUE_MISSING;
        if (picture < 0 || (!picture && !marked && gray)) // a copy that lacked a seal would not be one
            return OFD_ERROR_RESOURCE;
        for (const ofd_page_signature &stamp : signature->stamps)
            if (picture || marked) // else the document shows none either
                addSeal(ctx, doc, stamp, picture, gray, crossed, picture ? signature->doubtful : !crossed);
    }
    const int code = ofd_update_max_unit_id(ctx, doc);
    return code || doc->signatures.empty() ? code : ofd_clear_signatures(ctx, doc);
}

int ofd_save_with_gray_seals(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_document *copy = copyOf(ctx, doc);
    if (!copy || !copy->active) {
        if (copy)
            fz_drop_document(ctx, &copy->super);
        return OFD_ERROR_RESOURCE;
    }
    int code = ofd_keep_seal_pictures(ctx, copy, doc, true);
    code = code ? code : ofd_save_copy(ctx, copy, path);
    fz_drop_document(ctx, &copy->super);
    return code;
}
