/*
 * Reads, sets and carries over what a document says of itself. It is read from the Info dictionary
 * of the trailer; kw_pdf_set_doc_info writes there and hands the same value to kw_pdf_set_xmp.
 * isCustom parts the usual names from those an author gave, both for handing these over and for
 * removing them. When copying, the usual texts go through kw_hide_covered, while a custom entry
 * that tells something covered is left out whole.
 */
#include "engine/pdf/docinfo.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/mupdf/document_state.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/open.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/save.h"
#include "engine/pdf/xmp.h"

#include <cstring>
#include <ctime>

// A missing Creator is replaced by the Producer, and a version of 17 reads "PDF 1.7". A date that
// cannot be parsed is handed back as it stands. `value` is left alone when the answer is false.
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
        // The trailer holds its own reference by now, so the answer is borrowed: callers must not
        // drop it.
        info = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info));
    }
    return info;
}

static bool isCustom(const char *name)
{
    // The last ones are of packages, and about their own files.
    for (const char *known : { "Title", "Author", "Subject", "Keywords", "Creator", "Producer",
             "CreationDate", "ModDate", "Trapped", "DocID", "Cover", "CreatorVersion" })
        if (!strcmp(name, known))
            return false;
    return *name != 0;
}

// Whoever has emptied all that he sees of it wants nothing else to stay, such as his company's name.
static void forgetOthers(fz_context *ctx, pdf_document *pdf, pdf_obj *info)
{
    for (const char *shown : { "Title", "Author", "Subject", "Keywords" })
        if (pdf_to_str_len(ctx, pdf_dict_gets(ctx, info, shown)) > 2) // two bytes begin a text
            return;
    // From the end, because a deletion moves the entries behind it.
    for (int i = pdf_dict_len(ctx, info) - 1; i >= 0; --i)
        if (isCustom(pdf_to_name(ctx, pdf_dict_get_key(ctx, info, i))))
            pdf_dict_del(ctx, info, pdf_dict_get_key(ctx, info, i));
    pdf_dict_del(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)), PDF_NAME(Metadata));
}

void kw_pdf_set_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, const char *value)
{
    pdf_obj *info = infoOf(ctx, pdf);
    // Asked before the new value is put, for afterwards nobody could tell whether there was an old
    // one.
    if (pdf_dict_gets(ctx, info, name))
        kw_pdf_delete_for_good(ctx, pdf);
    pdf_dict_puts_drop(ctx, info, name, pdf_new_text_string(ctx, value));
    kw_pdf_set_xmp(ctx, pdf, name, value);
    // This has to come after the change: forgetOthers looks at the fields as they are now, and
    // would keep everything if the old text still stood there.
    if (!*value)
        forgetOthers(ctx, pdf, info);
}

static void eachOfPackage(fz_context *ctx, ofd_document *source, kw_take_info *take, void *user)
{
    struct Entry {
        std::string name, value;
    };
    // `take` may raise, which jumps past destructors, so the strings belong to kw_with_new. They
    // are filled anew for each entry: whoever wants to keep them has to copy.
    kw_with_new<Entry>(ctx, [=](Entry *entry) {
        if (ofd_get_doc_info(ctx, source, "Abstract", &entry->value)) // PDF documents have no such field
            take(ctx, user, "Abstract", entry->value.c_str());
        for (int i = 0; ofd_get_custom_data_at(ctx, source, i, &entry->name, &entry->value); ++i)
            if (isCustom(entry->name.c_str()))
                take(ctx, user, entry->name.c_str(), entry->value.c_str());
    });
}

void kw_each_custom_info(fz_context *ctx, fz_document *source, kw_take_info *take, void *user)
{
    if (ofd_document *package = ofd_document_from_fz_document(source))
        eachOfPackage(ctx, package, take, user);
    // A package is no pdf_document, so `info` is null, its length 0, and the loop does not run.
    pdf_document *pdf = pdf_document_from_fz_document(ctx, source);
    pdf_obj *info = pdf ? pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info)) : nullptr;
    for (int i = 0; i < pdf_dict_len(ctx, info); ++i) {
        const char *name = pdf_to_name(ctx, pdf_dict_get_key(ctx, info, i));
        pdf_obj *value = pdf_dict_get_val(ctx, info, i);
        // Names in a PDF are mere bytes, hence the test for UTF-8. Values that are no strings are
        // passed over.
        if (isCustom(name) && kw_is_utf8(name, strlen(name)) && pdf_is_string(ctx, value))
            take(ctx, user, name, pdf_to_text_string(ctx, value));
    }
}

void kw_pdf_copy_doc_info(
    fz_context *ctx, pdf_document *pdf, fz_document *source, const kw_covered_text &covered)
{
    for (const char *name : { "Title", "Author", "Subject", "Keywords", "CreationDate" }) {
        char key[32], value[4096] = "";
        snprintf(key, sizeof key, "info:%s", name);
        const bool isDate = !strcmp(name, "CreationDate");
        // The length counts the closing zero: 1 is an empty text, and a negative one means there
        // is none.
        if (fz_lookup_metadata(ctx, source, key, value, sizeof value) < 2
            || (isDate && !covered.masked.empty())) // what is covered may be that day
            continue;
        if (!isDate)
            kw_hide_covered(ctx, covered, kw_whole_document, value);
        pdf_obj *info = infoOf(ctx, pdf);
        // Where this gives 0, the date is copied as the text it is.
        const int64_t date = isDate ? ofd_parse_time(value) : 0;
        if (date) // of a package
            pdf_dict_put_date(ctx, info, PDF_NAME(CreationDate), date);
        else
            pdf_dict_puts_drop(ctx, info, name, pdf_new_text_string(ctx, value));
    }
    // kw_take_info is a plain function pointer, so the lambda below cannot capture anything; what
    // it needs travels through `user`.
    struct Made {
        pdf_obj *info;
        const kw_covered_text &covered;
    } made = { infoOf(ctx, pdf), covered };
    const auto add = [](fz_context *ctx, void *user, const char *name, const char *value) {
        const Made *made = static_cast<Made *>(user);
        if (!kw_tells_covered(ctx, made->covered, kw_whole_document, value))
            pdf_dict_puts_drop(ctx, made->info, name, pdf_new_text_string(ctx, value));
    };
    kw_each_custom_info(ctx, source, add, &made);
}

void kw_pdf_renew_mod_date(fz_context *ctx, pdf_document *pdf)
{
    if (!pdf_has_unsaved_changes(ctx, pdf) || kw_pdf_is_signed(ctx, pdf))
        return;
    // One moment for both places, so Info and XMP cannot differ by a second. The text for XMP is
    // in UTC, hence its Z.
    const time_t now = time(nullptr);
    tm utc = {};
    char text[32] = "";
    strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", gmtime_r(&now, &utc));
    kw_pdf_run_unrepaired(
        ctx, pdf, [&] { pdf_dict_put_date(ctx, infoOf(ctx, pdf), PDF_NAME(ModDate), now); });
    kw_pdf_set_xmp(ctx, pdf, "ModDate", text);
}
