// MuPDF combines the layers that a rule names wrongly, and shows all that has a rule in writing (VE):
// contents are hidden that every other program shows, and the other way round. It draws a text when that
// ends, and hides or shows all of it by the layer that it has come to then. Can go once it does all three.
//
// Of layers that say the same, as two files with a layer "1" give them to one, it hides the first in place of
// the other. They are told apart by their references. Can go once pdf-layer.c compares these.
//
// Where a document has other configurations of its layers beside the usual one, it begins with the first of
// these. Can go once pdf_read_ocg begins with /D. When that raises, the document keeps what is freed.
//
// Letters that draw themselves never end. Can go once MuPDF leaves out the inner one.
#include "engine/mupdf/layer_rules.h"

#include "engine/mupdf/redirect.h"

#include <cstring>
#include <unordered_set>

KW_REDIRECT(pdf_is_ocg_hidden);
KW_REDIRECT(fz_render_t3_glyph_direct);
KW_REDIRECT(pdf_objcmp_resolve);

namespace {

struct Rule {
    fz_context *ctx;
    pdf_document *doc;
    const char *usage;
    int steps; // that are left: rules may name themselves

    bool shows(pdf_obj *layer) const { return !__real_pdf_is_ocg_hidden(ctx, doc, nullptr, usage, layer); }
    bool isTrue(pdf_obj *expression);
    bool isMet(pdf_obj *rule);
};

bool Rule::isTrue(pdf_obj *expression)
{
    if (--steps < 0 || !pdf_is_array(ctx, expression))
        return shows(expression);
    const char *const operation = pdf_array_get_name(ctx, expression, 0);
    if (!strcmp(operation, "Not"))
        return !isTrue(pdf_array_get(ctx, expression, 1));
    const bool all = !strcmp(operation, "And");
    const int count = pdf_array_len(ctx, expression);
    for (int i = 1; i < count && steps >= 0; ++i)
        if (isTrue(pdf_array_get(ctx, expression, i)) != all)
            return !all;
    return all;
}

bool Rule::isMet(pdf_obj *rule)
{
    pdf_obj *const expression = pdf_dict_get(ctx, rule, PDF_NAME(VE));
    if (pdf_array_len(ctx, expression) > 1)
        return isTrue(expression);
    pdf_obj *const layers = pdf_dict_get(ctx, rule, PDF_NAME(OCGs));
    if (!pdf_is_array(ctx, layers)) // a single one: whatever the policy says, all programs go by the layer
        return shows(layers);
    const char *const policy = pdf_dict_get_name(ctx, rule, PDF_NAME(P));
    const bool all = !strncmp(policy, "All", 3), off = !strcmp(policy, "AllOff") || !strcmp(policy, "AnyOff");
    bool none = true;
    for (int i = 0; i < pdf_array_len(ctx, layers); ++i) {
        pdf_obj *const layer = pdf_array_get(ctx, layers, i);
        if (!pdf_is_dict(ctx, layer)) // deleted
            continue;
        none = false;
        if ((shows(layer) != off) != all)
            return !all;
    }
    return none || all;
}

void readOnce(fz_context *ctx, pdf_document *pdf)
{
    fz_try(ctx) pdf_read_ocg(ctx, pdf);
    fz_catch(ctx)
    {
        pdf->ocg = nullptr;
        fz_rethrow(ctx);
    }
}

} // namespace

int kw_pdf_count_layers(fz_context *ctx, pdf_document *pdf)
{
    readOnce(ctx, pdf);
    return pdf_count_layers(ctx, pdf);
}

void kw_pdf_read_layers(fz_context *ctx, pdf_document *pdf)
{
    pdf_drop_ocg(ctx, pdf);
    pdf->ocg = nullptr;
    pdf_obj *const properties = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties"),
                   *const usual = pdf_dict_get(ctx, properties, PDF_NAME(D)),
                   *const layers = pdf_dict_get(ctx, properties, PDF_NAME(OCGs));
    if (pdf_array_len(ctx, pdf_dict_get(ctx, properties, PDF_NAME(Configs))) == 0)
        return;
    const bool hides = pdf_name_eq(ctx, pdf_dict_get(ctx, usual, PDF_NAME(BaseState)), PDF_NAME(OFF));
    pdf_obj *const others = pdf_dict_get(ctx, usual, hides ? PDF_NAME(ON) : PDF_NAME(OFF));
    auto *const listed = new std::unordered_set<int>;
    fz_try(ctx)
    {
        for (int i = 0; i < pdf_array_len(ctx, others); ++i)
            listed->insert(pdf_to_num(ctx, pdf_array_get(ctx, others, i)));
        for (int i = 0; i < kw_pdf_count_layers(ctx, pdf); ++i)
            pdf_enable_layer(
                ctx, pdf, i, hides == bool(listed->count(pdf_to_num(ctx, pdf_array_get(ctx, layers, i)))));
    }
    fz_always(ctx) delete listed;
    fz_catch(ctx) fz_rethrow(ctx);
}

int __wrap_pdf_is_ocg_hidden(
    fz_context *ctx, pdf_document *doc, pdf_obj *resources, const char *usage, pdf_obj *layer)
{
    readOnce(ctx, doc);
    if (pdf_is_name(ctx, layer))
        layer = pdf_dict_get(ctx, pdf_dict_get(ctx, resources, PDF_NAME(Properties)), layer);
    if (!pdf_name_eq(ctx, pdf_dict_get(ctx, layer, PDF_NAME(Type)), PDF_NAME(OCMD)))
        return __real_pdf_is_ocg_hidden(ctx, doc, resources, usage, layer);
    if (!usage || !pdf_count_layers(ctx, doc))
        return false;
    Rule rule = { ctx, doc, usage, 5000 };
    return !rule.isMet(layer) && rule.steps >= 0;
}

int __wrap_pdf_objcmp_resolve(fz_context *ctx, pdf_obj *a, pdf_obj *b)
{
    const bool isLayer = pdf_is_indirect(ctx, a) && pdf_is_indirect(ctx, b)
        && pdf_name_eq(ctx, pdf_dict_get(ctx, a, PDF_NAME(Type)), PDF_NAME(OCG));
    return isLayer ? pdf_objcmp(ctx, a, b) : __real_pdf_objcmp_resolve(ctx, a, b);
}

static thread_local pdf_processor *layered = nullptr; // the one that has come to a layer last

// Letters that are being drawn, one within the other.
struct Letter {
    const fz_font *font;
    int glyph;
    const Letter *outer;
};
static thread_local const Letter *drawn = nullptr;

static bool isDrawn(const fz_font *font, int glyph)
{
    const Letter *letter = drawn;
    while (letter && (letter->font != font || letter->glyph != glyph))
        letter = letter->outer;
    return letter;
}

void __wrap_fz_render_t3_glyph_direct(fz_context *ctx, fz_device *device, fz_font *font, int glyph,
    fz_matrix matrix, void *state, fz_default_colorspaces *colors)
{
    pdf_processor *const before = layered;
    if ((before && before->hidden) || isDrawn(font, glyph))
        return;
    const Letter letter = { font, glyph, drawn };
    layered = nullptr;
    drawn = &letter;
    fz_try(ctx) __real_fz_render_t3_glyph_direct(ctx, device, font, glyph, matrix, state, colors);
    fz_always(ctx)
    {
        layered = before;
        drawn = letter.outer;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_part_text_by_layers(pdf_processor *processor)
{
    static const auto drawText = processor->op_ET; // and no more: the next letters stand where they would
    static const auto begin = processor->op_BDC;
    static const auto end = processor->op_EMC;
    static const auto drop = processor->drop_processor;
    processor->op_BDC = [](fz_context *ctx, pdf_processor *own, const char *tag, pdf_obj *raw,
                            pdf_obj *properties) {
        if (!strcmp(tag, "OC")) {
            drawText(ctx, own);
            layered = own;
        }
        begin(ctx, own, tag, raw, properties);
    };
    processor->op_EMC = [](fz_context *ctx, pdf_processor *own) {
        if (own->hidden == 1) // the hidden layer ends here
            drawText(ctx, own);
        end(ctx, own);
    };
    processor->drop_processor = [](fz_context *ctx, pdf_processor *own) {
        layered = layered == own ? nullptr : layered;
        drop(ctx, own);
    };
}
