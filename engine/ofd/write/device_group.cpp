// Groups, masks and long clips. They are recorded until they end. OFD has no blending and no soft masks, so
// what depends on them becomes a picture with alpha; its text is kept, unseen. All else is taken apart into
// plain objects.
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

// ---- recordings ----

void ofd_begin_recording(fz_context *ctx, ofd_page_device *device)
{
    ofd_recording *recording = fz_malloc_struct(ctx, ofd_recording);
    fz_try(ctx)
    {
        // The struct comes zeroed, and writeGroup multiplies by this value: left at 0, a group
        // taken apart would come out unseen.
        recording->alpha = 1;
        recording->bounds = fz_empty_rect;
        recording->clips[0] = fz_infinite_rect;
        recording->list = fz_new_display_list(ctx, fz_infinite_rect);
        recording->device = fz_new_list_device(ctx, recording->list);
    }
    fz_catch(ctx)
    {
        // This works on a half-built recording: fields not reached yet are null, and fitz's drop
        // functions accept null.
        ofd_drop_recording(ctx, recording);
        fz_rethrow(ctx);
    }
    device->recording = recording;
}

void ofd_drop_recording(fz_context *ctx, ofd_recording *recording)
{
    if (!recording)
        return;
    fz_drop_device(ctx, recording->device);
    fz_drop_display_list(ctx, recording->list);
    fz_drop_image(ctx, recording->mask);
    ofd_drop_clip(ctx, &recording->shape);
    fz_free(ctx, recording);
}

namespace {

// ---- the text of pictures ----

struct UnseenText {
    fz_device super;
    ofd_page_device *page;
    const fz_text *last; // which may be filled and stroked; the list holds it
};

void keepText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm)
{
    UnseenText *device = reinterpret_cast<UnseenText *>(super);
    // A text filled and then stroked comes as two calls in a row with the same pointer, and is
    // written once. With another text in between it is written again.
    if (text != device->last)
        ofd_write_text(ctx, device->page, text, ctm, nullptr, nullptr, nullptr);
    device->last = text;
}

// Replays the list into a device with text callbacks alone. Fitz skips callbacks that are null, so
// paths and images pass without effect.
void writeUnseenText(fz_context *ctx, ofd_page_device *page, fz_display_list *list)
{
    UnseenText *device = fz_new_derived_device(ctx, UnseenText);
    fz_device &super = device->super;
    device->page = page;
    super.fill_text = [](fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm,
                          fz_colorspace *, const float *, float,
                          fz_color_params) { keepText(ctx, super, text, ctm); };
    super.stroke_text = [](fz_context *ctx, fz_device *super, const fz_text *text, const fz_stroke_state *,
                            fz_matrix ctm, fz_colorspace *, const float *, float,
                            fz_color_params) { keepText(ctx, super, text, ctm); };
    super.clip_text = [](fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm, fz_rect) {
        keepText(ctx, super, text, ctm);
    };
    super.ignore_text = keepText;
    fz_try(ctx)
    {
        fz_run_display_list(ctx, list, &super, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &super);
    }
    fz_always(ctx) fz_drop_device(ctx, &super);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- groups ----

void drawList(fz_context *ctx, fz_device *to, const void *list)
{
    fz_run_display_list(ctx, static_cast<fz_display_list *>(const_cast<void *>(list)), to, fz_identity,
        fz_infinite_rect, nullptr);
}

// An image drawn through its own mask.
bool isMaskedImage(const ofd_recording &group)
{
    // The masks are compared as pointers: the group's one object must carry the very mask the
    // group was given, so that ImageMask can stand for the group.
    return group.mask && group.objects == 1 && group.image && group.image->mask == group.mask;
}

// Chooses how the group is shown: object by object, as a blend with the backdrop, as an image with
// its mask, or as a picture. After the last three, writeUnseenText adds the text; taken apart, the
// objects go through the device again, text included.
void writeGroup(fz_context *ctx, ofd_page_device *device, ofd_recording *group)
{
    fz_rect area = fz_intersect_rect(group->bounds, ofd_top_clip(device)->bounds);
    if (!fz_is_empty_rect(group->area))
        area = fz_intersect_rect(area, group->area);
    // A blend needs the colours below it. With no backdrop nothing is written and the flag is left
    // for the device's owner: putCellObjects, for one, then gives up its objects for a picture.
    if (group->blends && !device->backdrop) {
        device->wants_backdrop = !fz_is_empty_rect(area);
        return;
    }
    // Alpha given to each object equals alpha for the whole only where objects do not overlap: two
    // at 0.5 cover 0.75 where they meet, the group as a whole 0.5.
    if (group->isolated || (!group->blends && !group->masks && !group->overlaps)) {
        const float before = device->alpha;
        const bool blends = group->blends && !fz_is_empty_rect(area);
        if (blends)
            ofd_begin_isolated(ctx, device);
        // Groups nest, so alphas multiply: 0.5 within 0.5 gives 0.25. The value before is put back
        // for what follows the group.
        device->alpha *= group->alpha;
        device->take_apart = true;
        fz_run_display_list(ctx, group->list, &device->super, fz_identity, fz_infinite_rect, nullptr);
        device->take_apart = false;
        device->alpha = before;
        if (blends)
            ofd_end_isolated(ctx, device);
        return;
    }
    if (group->blends) {
        ofd_write_blended(ctx, device, group->list, area);
    } else {
        // A later group that blends mixes with the backdrop, so it has to hold this group too.
        if (device->backdrop)
            drawList(ctx, ofd_backdrop_device(device->backdrop), group->list);
        if (isMaskedImage(*group)) {
            int mask = 0;
            const int id = ofd_image_id(ctx, device->resources, group->image, group->mask, &mask);
            ofd_write_image(ctx, device, id, mask, group->image_ctm, group->image_alpha);
        } else {
            ofd_write_picture(ctx, device, area, OFD_PICTURE_DPI, drawList, group->list, 1);
        }
    }
    writeUnseenText(ctx, device, group->list);
}

// ---- clips ----

// Puts what is drawn within the clip into a unit of its own; answers its ID.
int makeUnit(fz_context *ctx, ofd_page_device *device, const ofd_recording &clip)
{
    fz_buffer *units = device->units, *content = fz_new_buffer(ctx, 1 << 14);
    const int id = ofd_new_id(device->resources);
    fz_device *to = nullptr;
    fz_var(to);
    fz_try(ctx)
    {
        to = ofd_new_page_device(
            ctx, device->resources, content, units, device->width, device->height, false);
        ofd_page_device *inner = reinterpret_cast<ofd_page_device *>(to);
        inner->leave_out_clip = true;
        // The unit's objects have to look as if the outer device wrote them, so they take over its
        // alpha and colour. The depth goes along to keep counting the nesting.
        inner->depth = device->depth;
        inner->alpha = device->alpha;
        inner->color = device->color;
        fz_run_display_list(ctx, clip.list, to, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, to);
        device->lost += inner->lost;
        device->error = inner->error ? inner->error : device->error;
        // Written only now, in one go: units made during the replay go to the same buffer, and
        // would otherwise stand inside this element.
        fz_append_printf(ctx, units, "<ofd:CompositeGraphicUnit ID=\"%d\"", id);
        ofd_put_attribute(ctx, units, "Width", { device->width });
        ofd_put_attribute(ctx, units, "Height", { device->height });
        fz_append_string(ctx, units, "><ofd:Content>");
        fz_append_buffer(ctx, units, content);
        fz_append_string(ctx, units, "</ofd:Content>\n</ofd:CompositeGraphicUnit>\n");
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, to);
        fz_drop_buffer(ctx, content);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return id;
}

// The clip stands once, at the object that shows the unit. Few objects have it each for themselves, and so do
// those that blend with the page.
void writeClipped(fz_context *ctx, ofd_page_device *device, ofd_recording *clip)
{
    if (clip->blends && !device->backdrop) {
        device->wants_backdrop = true;
        return;
    }
    // Two objects and one text make 3 and are written apart; two and two make 4 and go into a
    // unit.
    if (clip->blends || clip->objects + clip->texts < 4) {
        device->take_apart = true;
        drawList(ctx, &device->super, clip->list);
        device->take_apart = false;
        return;
    }
    if (device->backdrop)
        drawList(ctx, ofd_backdrop_device(device->backdrop), clip->list);
    const int unit = makeUnit(ctx, device, *clip);
    fz_buffer *out = device->out;
    fz_append_string(ctx, out, "<ofd:CompositeObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_id(device->resources));
    ofd_put_boundary(ctx, device);
    ofd_put_attribute(ctx, out, "ResourceID", unit);
    fz_append_byte(ctx, out, '>');
    // The stack takes over what the clip holds, and ofd_push_clip drops it even when it fails. The
    // recording's own is emptied first, or ofd_drop_recording would drop it a second time.
    const ofd_clip shape = clip->shape;
    clip->shape = {};
    ofd_push_clip(ctx, device, shape);
    // ofd_put_clips writes what is on the stack, so the clip stands there just for this call, and
    // comes off after an error, too.
    fz_try(ctx) ofd_put_clips(ctx, device, clip->bounds);
    fz_always(ctx) ofd_pop_page_clip(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
    fz_append_string(ctx, out, "</ofd:CompositeObject>\n");
}

} // namespace

void ofd_end_recording(fz_context *ctx, ofd_page_device *device)
{
    ofd_recording *recording = device->recording;
    // Cleared before the replay, which can go through this same device and begin a recording of
    // its own.
    device->recording = nullptr;
    ++device->depth;
    ofd_write_object(ctx, device, [&] {
        // The list is complete only once its device is closed, so this comes before the replays.
        fz_close_device(ctx, recording->device);
        if (recording->tile)
            ofd_write_tile(ctx, device, *recording);
        else if (recording->clip)
            writeClipped(ctx, device, recording);
        else
            writeGroup(ctx, device, recording);
    });
    --device->depth;
    ofd_drop_recording(ctx, recording);
}
