// Programs leave out of a form's resources what the page has already. MuPDF looks there only where the form
// has none at all, and leaves out its pictures and words. Can go once it looks further.
#include "engine/mupdf/form_resources.h"

#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_dict_gets);

static thread_local kw_found_resources *current = nullptr;

static pdf_obj *const kinds[] = { PDF_NAME(XObject), PDF_NAME(Font), PDF_NAME(ExtGState),
    PDF_NAME(ColorSpace), PDF_NAME(Pattern), PDF_NAME(Shading), PDF_NAME(Properties) };

void kw_begin_resources(fz_context *ctx, kw_found_resources *found, pdf_obj *own)
{
    *found = { pdf_keep_obj(ctx, own), current };
    fz_try(ctx)
    {
        for (pdf_obj *kind : kinds) { // what is there, but lacks a name, is asked below
            pdf_obj *const theirs = current && own ? pdf_dict_get(ctx, current->all, kind) : nullptr;
            if (!theirs || pdf_dict_get(ctx, found->all, kind))
                continue;
            if (found->all == own) {
                pdf_obj *const copy = pdf_copy_dict(ctx, own);
                pdf_drop_obj(ctx, found->all);
                found->all = copy;
            }
            pdf_dict_put(ctx, found->all, kind, theirs);
        }
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, found->all);
        fz_rethrow(ctx);
    }
    current = found;
}

void kw_end_resources(fz_context *ctx, kw_found_resources *found)
{
    current = found->outer;
    pdf_drop_obj(ctx, found->all);
}

pdf_obj *__wrap_pdf_dict_gets(fz_context *ctx, pdf_obj *dict, const char *name)
{
    pdf_obj *value = __real_pdf_dict_gets(ctx, dict, name);
    if (value || !dict || !current || !current->outer)
        return value;
    for (pdf_obj *kind : kinds)
        if (pdf_dict_get(ctx, current->all, kind) == dict)
            for (const kw_found_resources *found = current->outer; found && !value; found = found->outer)
                value = __real_pdf_dict_gets(ctx, pdf_dict_get(ctx, found->all, kind), name);
    return value;
}

pdf_obj *kw_find_resource(fz_context *ctx, pdf_obj *kind, const char *name)
{
    return current ? __wrap_pdf_dict_gets(ctx, pdf_dict_get(ctx, current->all, kind), name) : nullptr;
}
