
/*
 * Turns the seals of a document into pictures on its pages, marks those found wrong or doubtful,
 * and then removes the signatures. ofd_save_with_gray_seals writes the document to memory, opens
 * that as a copy and lets ofd_keep_seal_pictures change only the copy. The findings come from the
 * judged document, matched by signature path. pngOf makes one picture per signature, in gray or as
 * ink, and addSeal puts it on a page once for each stamp.
 */
#include "engine/fitz/paper.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/signature_entry.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/save.h"
#include "engine/records/find_out.h"

#include <algorithm>

// As ink: what was white lets the text below through, in every program.
static fz_image *inkOf(fz_context *ctx, fz_image *picture)
{
    const float longest = 2400;
    int width = 0, height = 0;
    const fz_rect own = { 0, 0, float(picture->w), float(picture->h) };
    // The longer side is kept up to 2400 pixels: a picture of 800 by 600 asks for 800, one of 3000
    // by 1500 for 2400.
    kw_paper_matrix(own, std::min(longest, std::max(own.x1, own.y1)), &width, &height);
    return kw_with(ctx, kw_new_paper(ctx, width, height), fz_drop_pixmap, [=](fz_pixmap *paper) {
        kw_draw_on(ctx, paper, [=](fz_device *device) {
            // An image fills the unit square, so this scale spreads it over the whole paper.
            fz_fill_image(
                ctx, device, picture, fz_scale(float(width), float(height)), 1, fz_default_color_params);
        });
        // Nothing between here and the kw_with below can raise, so the pixmap cannot leak.
        fz_pixmap *ink = fz_new_pixmap(ctx, fz_device_rgb(ctx), width, height, nullptr, 1);
        for (size_t i = 0; i < size_t(width) * size_t(height); ++i) {
            // The smallest channel is the share of white, which becomes transparency; the rest is
            // colour already multiplied by alpha. (200, 50, 50) has white 50 and gives (150, 0, 0)
            // with alpha 205. Over white paper 50 comes back to each channel, which is the old
            // colour again. Pure white becomes fully transparent.
            const unsigned char *from = paper->samples + 3 * i,
                                white = std::min({ from[0], from[1], from[2] });
            unsigned char *to = ink->samples + 4 * i;
            for (int color = 0; color < 3; ++color)
                to[color] = (unsigned char)(from[color] - white);
            to[3] = (unsigned char)(255 - white);
        }
        return kw_with(ctx, ink, fz_drop_pixmap,
            [=](fz_pixmap *pixels) { return fz_new_image_from_pixmap(ctx, pixels, nullptr); });
    });
}

// Null without a picture, or when it cannot be written.
static fz_buffer *pngOf(fz_context *ctx, fz_image *picture, bool gray)
{
    fz_buffer *const none = nullptr;
    return !picture ? none : kw_find_out(ctx, "what a seal looks like", none, [=] {
        return kw_with(
            ctx, (gray ? kw_gray_image : inkOf)(ctx, picture), fz_drop_image, [=](fz_image *shown) {
                return fz_new_buffer_from_image_as_png(ctx, shown, fz_default_color_params);
            });
    }).value;
}

// Without a picture the seal is only struck out.
static void addSeal(fz_context *ctx, ofd_document *doc, const ofd_page_signature &stamp, int picture,
    bool gray, bool crossed, bool doubtful)
{
    // A stamp whose page or entry is not found passes null on, and the checks of content and layer
    // let it go without a mark.
    const fixpage *fix = ofd_find_page(doc, ofd_stamp_page(doc, &stamp));
    ofd_entry *entry = fix ? ofd_read_entry_push(ctx, doc, nullptr, fix->path.c_str()) : nullptr;
    // An empty page may have no Content.
    ofd_xml *content = ofd_ensure_element(ctx, entry ? entry->xml : nullptr, "Content"), *layer = nullptr;
    for (ofd_xml *node = fz_xml_find_down(content, "Layer"); node; node = fz_xml_find_next(node, "Layer"))
        layer = node; // the last one, above the others
    if (content && !layer)
        layer = kw_xml_append_child(ctx, content, "Layer",
            kw_xml_new_attribute(ctx, "ID", std::to_string(ofd_take_unit_id(ctx, doc)).c_str()));
    if (layer) {
        ofd_put_seal(ctx, doc, layer, stamp, picture, gray, crossed, doubtful);
        // Set only when a seal was put on the page.
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    }
    ofd_drop_entry(ctx, entry);
}

int ofd_keep_seal_pictures(fz_context *ctx, ofd_document *doc, const ofd_document *judged, bool gray)
{
    // What was found there has no signature here that could tell.
    for (ofd_signature *signature : doc->signatures)
        for (const ofd_signature *own : judged->signatures)
            if (own->path == signature->path) {
                // Taken over by path, before the loop below decides on the marks.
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
        // One resource serves all stamps of the signature. 0 stands for no picture, a negative
        // number for one that could not be added.
        const int picture = png ? ofd_add_image_resource(ctx, doc, png) : 0;
        fz_drop_buffer(ctx, png);
        // A wrong value strikes the seal out even when the judged document did not. A missing
        // value also calls for a mark, but not for that one.
        const bool crossed = signature->crossed || signature->value_state == VALUE_WRONG,
                   marked = crossed || signature->value_state == VALUE_MISSING;
        // In a copy that is not gray, a seal with neither picture nor mark is passed over instead.
        // Returning here leaves the seals already added, so the caller has to give up the copy.
        if (picture < 0 || (!picture && !marked && gray)) // a copy that lacked a seal would not be one
            return OFD_ERROR_RESOURCE;
        // Without a picture one of the two marks is still set: a struck-out seal is crossed, one
        // that only lacks its value is doubtful. With a picture the doubt is passed on as found.
        for (const ofd_page_signature &stamp : signature->stamps)
            if (picture || marked) // else the document shows none either
                addSeal(ctx, doc, stamp, picture, gray, crossed, picture ? signature->doubtful : !crossed);
    }
    // Layers and seals took new IDs, and the stored maximum has to include them or later additions
    // could use them again. The signatures go last, since the loop above needs their stamps and
    // pictures.
    const int code = ofd_update_max_unit_id(ctx, doc);
    return code || doc->signatures.empty() ? code : ofd_clear_signatures(ctx, doc);
}

int ofd_save_with_gray_seals(fz_context *ctx, ofd_document *doc, const char *path)
{
    fz_buffer *bytes = ofd_write_document_to_buffer(ctx, doc);
    ofd_document *const none = nullptr;
    ofd_document *const copy = !bytes ? none : kw_find_out(ctx, "what was written", none, [=] {
        return ofd_open_document_with_buffer(ctx, bytes);
    }).value;
    fz_drop_buffer(ctx, bytes);
    // Writing and opening may both have failed; the two cases end in the same code.
    if (!copy || !copy->active) {
        fz_drop_document(ctx, copy ? &copy->super : nullptr);
        return OFD_ERROR_RESOURCE;
    }
    // The document stands in as the judged one, because the findings are in it and not in the copy
    // just opened.
    int code = ofd_keep_seal_pictures(ctx, copy, doc, true);
    // Nothing is saved unless the seals were kept without an error.
    code = code ? code : ofd_save_copy(ctx, copy, path);
    fz_drop_document(ctx, &copy->super);
    return code;
}
