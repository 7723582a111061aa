#include "engine/pdf/docinfo.h"

#include "engine/fitz/identifiers.h"

#include <cstring>
#include <unordered_set>

bool pdf_get_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, std::string *value)
{
    char *text = nullptr;
    int64_t date = 0;
    fz_var(text);
    fz_var(date);
    fz_try(ctx)
    {
        pdf_obj *info = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info));
        pdf_obj *entry = pdf_dict_gets(ctx, info, name);
        if (pdf_is_string(ctx, entry))
            text = fz_strdup(ctx, pdf_to_text_string(ctx, entry));
        if (text && strstr(name, "Date"))
            date = pdf_parse_date(ctx, text);
    }
    fz_catch(ctx) fz_warn(ctx, "%s cannot be read: %s", name, fz_caught_message(ctx));
    if (text)
        *value = date > 0 ? ofd_format_time(date) : text;
    fz_free(ctx, text);
    return text != nullptr;
}

namespace {

const int deepest = 16, mostFonts = 10000;

struct Walk {
    std::vector<pdf_page_font> *fonts;
    std::unordered_set<int> seen; // numbers of fonts, forms and shared resources
    bool isNew(fz_context *ctx, pdf_obj *object)
    {
        return !pdf_is_indirect(ctx, object) || seen.insert(pdf_to_num(ctx, object)).second;
    }
};

void addFont(fz_context *ctx, pdf_document *pdf, pdf_obj *object, Walk *walk)
{
    const char *name = pdf_dict_get_name(ctx, object, PDF_NAME(BaseFont));
    const bool marked = strlen(name) > 7 && name[6] == '+';
    walk->fonts->push_back({ name + (marked ? 7 : 0), false, nullptr });
    pdf_page_font &added = walk->fonts->back();
    fz_try(ctx)
    {
        pdf_font_desc *font = pdf_load_font(ctx, pdf, nullptr, object);
        added.embedded = font->is_embedded;
        added.font = fz_keep_font(ctx, font->font);
        pdf_drop_font(ctx, font);
    }
    fz_catch(ctx) fz_warn(ctx, "the font %s cannot be read: %s", name, fz_caught_message(ctx));
}

void addFonts(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, Walk *walk, int depth)
{
    if (depth > deepest || !walk->isNew(ctx, resources))
        return;
    pdf_obj *fonts = pdf_dict_get(ctx, resources, PDF_NAME(Font));
    for (int i = 0; i < pdf_dict_len(ctx, fonts) && walk->fonts->size() < mostFonts; ++i) {
        pdf_obj *font = pdf_dict_get_val(ctx, fonts, i);
        if (pdf_is_dict(ctx, font) && walk->isNew(ctx, font))
            addFont(ctx, pdf, font, walk);
    }
    pdf_obj *forms = pdf_dict_get(ctx, resources, PDF_NAME(XObject));
    for (int i = 0; i < pdf_dict_len(ctx, forms); ++i) {
        pdf_obj *form = pdf_dict_get_val(ctx, forms, i);
        if (walk->isNew(ctx, form))
            addFonts(ctx, pdf, pdf_dict_get(ctx, form, PDF_NAME(Resources)), walk, depth + 1);
    }
}

} // namespace

void pdf_list_fonts(fz_context *ctx, pdf_document *pdf, std::vector<pdf_page_font> *fonts)
{
    Walk *walk = new Walk{ fonts, {} };
    fz_try(ctx)
    {
        const int pages = pdf_count_pages(ctx, pdf);
        for (int i = 0; i < pages; ++i) {
            pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i);
            addFonts(ctx, pdf, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), walk, 0);
        }
    }
    fz_always(ctx) delete walk;
    fz_catch(ctx) fz_rethrow(ctx);
}
