#include "engine/pdf/docinfo.h"

#include "engine/fitz/identifiers.h"
#include "engine/mupdf/document_state.h"
#include "engine/pdf/save.h"
#include "engine/pdf/xmp.h"

#include <cstring>
#include <ctime>

bool kw_pdf_get_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, std::string *value)
{
    char *text = nullptr;
    int64_t date = 0;
    fz_var(text);
    fz_var(date);
    fz_try(ctx)
    {
        pdf_obj *info = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info));
        pdf_obj *entry = pdf_dict_gets(ctx, info, name);
        if (!entry && !strcmp(name, "Creator"))
            entry = pdf_dict_get(ctx, info, PDF_NAME(Producer));
        if (pdf_is_string(ctx, entry))
            text = fz_strdup(ctx, pdf_to_text_string(ctx, entry));
        else if (!strcmp(name, "CreatorVersion")) // programs do not tell theirs, but that of the format
            text = fz_asprintf(ctx, "PDF %g", double(pdf_version(ctx, pdf)) / 10);
        if (text && strstr(name, "Date"))
            date = pdf_parse_date(ctx, text);
    }
    fz_catch(ctx) fz_warn(ctx, "%s cannot be read: %s", name, fz_caught_message(ctx));
    if (text)
        *value = date > 0 ? ofd_format_time(date) : text;
    fz_free(ctx, text);
    return text != nullptr;
}

// The dictionary, made when missing.
static pdf_obj *infoOf(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *info = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info));
    if (!pdf_is_dict(ctx, info)) {
        pdf_obj *made = pdf_add_new_dict(ctx, pdf, 4);
        fz_try(ctx) pdf_dict_put(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info), made);
        fz_always(ctx) pdf_drop_obj(ctx, made);
        fz_catch(ctx) fz_rethrow(ctx);
        info = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info));
    }
    return info;
}

void kw_pdf_set_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, const char *value)
{
    pdf_obj *info = infoOf(ctx, pdf);
    if (pdf_dict_gets(ctx, info, name))
        kw_pdf_delete_for_good(ctx, pdf);
    pdf_dict_puts_drop(ctx, info, name, pdf_new_text_string(ctx, value));
    kw_pdf_set_xmp(ctx, pdf, name, value);
}

void kw_pdf_copy_doc_info(fz_context *ctx, pdf_document *pdf, fz_document *source)
{
    for (const char *name : { "Title", "Author", "Subject", "Keywords", "CreationDate" }) {
        char key[32], value[4096] = "";
        snprintf(key, sizeof key, "info:%s", name);
        if (fz_lookup_metadata(ctx, source, key, value, sizeof value) < 2)
            continue;
        pdf_obj *info = infoOf(ctx, pdf);
        const int64_t date = strcmp(name, "CreationDate") ? 0 : ofd_parse_time(value);
        if (date) // of a package
            pdf_dict_put_date(ctx, info, PDF_NAME(CreationDate), date);
        else
            pdf_dict_puts_drop(ctx, info, name, pdf_new_text_string(ctx, value));
    }
}

void kw_pdf_renew_mod_date(fz_context *ctx, pdf_document *pdf)
{
    if (!pdf_has_unsaved_changes(ctx, pdf) || kw_pdf_is_signed(ctx, pdf))
        return;
    const time_t now = time(nullptr);
    tm utc = {};
    char text[32] = "";
    strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", gmtime_r(&now, &utc));
    kw_pdf_run_unrepaired(
        ctx, pdf, [&] { pdf_dict_put_date(ctx, infoOf(ctx, pdf), PDF_NAME(ModDate), now); });
    kw_pdf_set_xmp(ctx, pdf, "ModDate", text);
}
