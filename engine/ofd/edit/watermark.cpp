/*
 * Builds a watermark annotation out of OFD XML objects. The text or picture is first added to the
 * document as a resource and measured; then the annotation is created, emptied, and filled with
 * either one placed object or a path over the whole page whose pattern repeats that object. Places
 * are worked out on the page as shown and taken to the page itself through the inverse of its
 * matrix. Both ways rely on the measured size, so the width must be final before either of them
 * runs.
 */
#include "engine/ofd/edit/watermark.h"

#include "engine/fitz/font_rules.h"
#include "engine/fitz/text_advances.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/add_resource.h"

#include <algorithm>
#include <numeric>

namespace {

void put(fz_context *ctx, ofd_xml *element, const char *name, std::initializer_list<float> values)
{
    kw_xml_set_attribute(ctx, element, name, ofd_numbers_text(values).c_str());
}

void putMatrix(fz_context *ctx, ofd_xml *element, fz_matrix m)
{
    put(ctx, element, "CTM", { m.a, m.b, m.c, m.d, m.e, m.f });
}

// What the watermark shows, from 0, 0 on.
struct Content {
    // A reference, so the watermark must outlive the content made from it.
    const ofd_watermark &mark;
    int resource;
    // In millimetres before the watermark's scale, which the matrices add later.
    float width, height;
    std::vector<float> advances;
};

Content contentOf(fz_context *ctx, ofd_document *doc, const ofd_watermark &mark)
{
    Content content = { mark, -1, mark.width, mark.height, {} };
    if (mark.text) {
        content.resource = ofd_add_font_resource(ctx, doc, mark.font, false, false);
        content.advances = kw_text_advances(ctx, mark.font, mark.text);
        // The advances come for a font size of 1: one of 0.5 at size 10 becomes 5 mm.
        for (float &advance : content.advances)
            advance *= mark.font_size;
        content.width = std::accumulate(content.advances.begin(), content.advances.end(), 0.0f);
        // At size 10 the line is 12 mm high, and addContent puts the baseline at 9.6 mm.
        content.height = 1.2f * mark.font_size;
    } else {
        content.resource = ofd_add_image_resource(ctx, doc, mark.picture);
    }
    return content;
}

ofd_xml *newObject(fz_context *ctx, ofd_document *doc, ofd_xml *parent, const char *tag)
{
    const std::string id = std::to_string(ofd_take_unit_id(ctx, doc));
    return kw_xml_append_child(ctx, parent, tag, kw_xml_new_attribute(ctx, "ID", id.c_str()));
}

// The matrix takes the content to the box of its parent.
void addContent(fz_context *ctx, ofd_document *doc, ofd_xml *parent, const Content &content, fz_matrix matrix)
{
    // The matrix must put the content's corner at 0, 0: only x1 and y1 of the box are written, as
    // its width and height. Both callers with a turned or scaled content see to that beforehand,
    // or pass the identity.
    const ofd_watermark &mark = content.mark;
    ofd_xml *object = newObject(ctx, doc, parent, mark.text ? "TextObject" : "ImageObject");
    const fz_rect box = fz_transform_rect(fz_make_rect(0, 0, content.width, content.height), matrix);
    put(ctx, object, "Boundary", { 0, 0, box.x1, box.y1 });
    // A picture fills a square of 1 by 1, so its matrix must also stretch it: 40 by 20 mm under
    // the identity gives 40 0 0 20 0 0. A text has its size from Size instead.
    putMatrix(ctx, object, mark.text ? matrix : fz_pre_scale(matrix, content.width, content.height));
    // From 0..1 to 0..255, rounded: 0.5 gives 127.5, and with the added half 128.
    put(ctx, object, "Alpha", { float(int(fz_clamp(mark.opacity, 0, 1) * 255 + 0.5f)) });
    const std::string resource = std::to_string(content.resource);
    kw_xml_set_attribute(ctx, object, mark.text ? "Font" : "ResourceID", resource.c_str());
    if (!mark.text)
        return;
    put(ctx, object, "Size", { mark.font_size });
    ofd_xml *color = kw_xml_append_child(ctx, object, "FillColor", nullptr);
    put(ctx, color, "Value", { float(mark.color[1]), float(mark.color[2]), float(mark.color[3]) });
    put(ctx, color, "Alpha", { float(mark.color[0]) });
    ofd_xml *code = kw_xml_append_child(ctx, object, "TextCode", nullptr);
    put(ctx, code, "X", { 0 });
    put(ctx, code, "Y", { 0.96f * mark.font_size }); // in the middle of its line
    std::string advances;
    // DeltaX holds the steps between letters, so the last advance is left out: 5, 6, 5 becomes "5
    // 6", and a single letter gets none.
    for (size_t i = 0; i + 1 < content.advances.size(); ++i) {
        advances += i ? " " : "";
        ofd_append_number(&advances, content.advances[i]);
    }
    if (!advances.empty() && !kw_changes_shape(mark.text))
        kw_xml_set_attribute(ctx, code, "DeltaX", advances.c_str());
    kw_xml_set_text(ctx, code, mark.text);
}

// From a place on the page as shown to the page itself.
fz_matrix toPage(const ofd_page *page) { return fz_invert_matrix(page->fix->matrix); }

// Where the middle of the content goes on a page of that length.
float middle(int side, float length, float size)
{
    // On a length of 210 with a size of 40 the middle lies at 20, 105 or 190 for side -1, 0 or 1,
    // so the content touches the edge from inside.
    return side < 0 ? size / 2 : side > 0 ? length - size / 2 : length / 2;
}

void showOnce(fz_context *ctx, ofd_page *page, ofd_xml *appearance, const Content &content, fz_rect shown)
{
    // The order is that of ofd_watermark::position, and y grows downwards: -1 is left or top. The
    // corners follow as top left, bottom left, top right, bottom right.
    static const struct {
        int x, y;
    } sides[] = { { 0, 0 }, { -1, 0 }, { 0, -1 }, { 1, 0 }, { 0, 1 }, { -1, -1 }, { -1, 1 }, { 1, -1 },
        { 1, 1 } };
    const ofd_watermark &mark = content.mark;
    // A position outside 0 to 8 counts as the centre.
    const auto side = sides[mark.position >= 0 && mark.position <= 8 ? mark.position : 0];
    const float x = middle(side.x, shown.x1, content.width * mark.scale) + mark.offset.x;
    const float y = middle(side.y, shown.y1, content.height * mark.scale) + mark.offset.y;
    // What is put in front works first on the content: its middle goes to 0, 0, then it is scaled,
    // turned and moved to x, y. So it turns about its own middle, and the offset is not turned
    // with it.
    fz_matrix matrix = fz_pre_rotate(fz_translate(x, y), mark.rotation);
    matrix = fz_pre_translate(
        fz_pre_scale(matrix, mark.scale, mark.scale), -content.width / 2, -content.height / 2);
    matrix = fz_concat(matrix, toPage(page));
    const fz_rect box = fz_transform_rect(fz_make_rect(0, 0, content.width, content.height), matrix);
    // The appearance lies on the page, but its object counts from the appearance's corner, so that
    // corner is taken off the matrix again below.
    put(ctx, appearance, "Boundary", { box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 });
    addContent(ctx, page->doc, appearance, content, fz_concat(matrix, fz_translate(-box.x0, -box.y0)));
}

void showAllOver(fz_context *ctx, ofd_page *page, ofd_xml *appearance, const Content &content, fz_rect shown)
{
    const ofd_watermark &mark = content.mark;
    // On a page turned by a quarter, width and height change places here: 210 by 297 as shown is
    // 297 by 210 of the page itself.
    const fz_rect area = fz_transform_rect(shown, toPage(page));
    const float width = area.x1 - area.x0, height = area.y1 - area.y0;
    put(ctx, appearance, "Boundary", { area.x0, area.y0, width, height });
    ofd_xml *path = newObject(ctx, page->doc, appearance, "PathObject");
    put(ctx, path, "Boundary", { 0, 0, width, height });
    kw_xml_set_attribute(ctx, path, "Stroke", "false");
    kw_xml_set_attribute(ctx, path, "Fill", "true");
    ofd_xml *pattern = kw_xml_append_child(
        ctx, kw_xml_append_child(ctx, path, "FillColor", nullptr), "Pattern", nullptr);
    const std::string outline = "M 0 0 L " + ofd_numbers_text({ width, 0 }) + " L "
        + ofd_numbers_text({ width, height }) + " L " + ofd_numbers_text({ 0, height }) + " C";
    ofd_set_child_text(ctx, path, "AbbreviatedData", outline.c_str());

    // Texts in a row would read as one without a blank between them.
    const float blank = mark.text ? 0.4f * mark.font_size : 0;
    put(ctx, pattern, "Width", { content.width });
    put(ctx, pattern, "Height", { content.height });
    // The steps are scaled with the pattern's matrix, so the gap is divided by the scale first: 10
    // mm at scale 2 is written as 5 and shows as 10.
    put(ctx, pattern, "XStep", { content.width + blank + mark.gap.x / mark.scale });
    put(ctx, pattern, "YStep", { content.height + mark.gap.y / mark.scale });
    const fz_matrix matrix = fz_pre_scale(fz_rotate(mark.rotation), mark.scale, mark.scale);
    // Scale, rotation and the way to the page all sit in the pattern's matrix; its cell is
    // therefore written with the identity.
    putMatrix(ctx, pattern, fz_concat(fz_concat(matrix, toPage(page)), fz_translate(-area.x0, -area.y0)));
    addContent(
        ctx, page->doc, kw_xml_append_child(ctx, pattern, "CellContent", nullptr), content, fz_identity);
}

} // namespace

ofd_annot *ofd_add_watermark(fz_context *ctx, ofd_page *page, const ofd_watermark &mark, fz_rect shown)
{
    Content content = contentOf(ctx, page->doc, mark);
    // Checked before the annotation exists, so a missing resource or an empty size leaves none
    // behind. The negated form also refuses a width that is not a number.
    if (content.resource <= 0 || !(content.width > 0 && content.height > 0))
        return nullptr;
    ofd_annot *annot = ofd_create_annot(ctx, page,
        mark.tiled      ? KWPW_ANNOT_TILED_WATERMARK
            : mark.text ? KWPW_ANNOT_TEXT_WATERMARK
                        : KWPW_ANNOT_PICTURE_WATERMARK);
    ofd_xml *appearance = annot ? fz_xml_find_down(annot->element, "Appearance") : nullptr;
    if (!appearance)
        return nullptr;
    while (ofd_xml *object = fz_xml_down(appearance))
        kw_xml_remove(ctx, object);
    // The object is written once just to be measured and then removed. Half the font size is the
    // least width, so the later steps of a pattern cannot shrink to nothing for want of one.
    if (mark.text && kw_changes_shape(mark.text)) { // how wide it is, its letters tell together
        addContent(ctx, page->doc, appearance, content, fz_identity);
        ofd_xml *const written = fz_xml_down(appearance);
        content.width = std::max(ofd_text_width(ctx, page->doc, page, written), mark.font_size / 2);
        kw_xml_remove(ctx, written);
    }
    (mark.tiled ? showAllOver : showOnce)(ctx, page, appearance, content, shown);
    // Every reader sees a watermark, and nobody asks who made it.
    const bool isNamed = mark.creator && *mark.creator;
    kw_xml_set_attribute(ctx, annot->element, "Creator", isNamed ? mark.creator : "QuorelReader");
    ofd_annot_set_parameter(ctx, annot, "BlendMode", mark.multiply ? "MULTIPLY" : "NORMAL");
    ofd_update_max_unit_id(ctx, page->doc);
    return ofd_annot_changed(ctx, annot) ? nullptr : annot;
}
