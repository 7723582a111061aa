/*
 * Runs the caller's check over the XML parts of an archive and gathers the names of those that
 * fail, each followed by ";". For each part the check gets the text, its length, the name of its
 * root element and the part's name. A part that cannot be read, or whose check raises, counts as
 * failed, and the walk goes on.
 */
#include "engine/ofd/read/schema_check.h"

#include "engine/ofd/read/entry.h"

#include <cctype>
#include <cstring>
#include <strings.h>

// Gives back the list's own spelling, in storage that lasts for the whole run: "page" gives
// "Page".
const char *ofd_part_root(const char *name)
{
    static const char *const roots[] = { "OFD", "Document", "Res", "Annotations", "PageAnnot", "Signatures",
        "Signature", "CustomTags", "Extensions", "Attachments", "DocVersion", "Page" };
    for (const char *root : roots)
        if (strcasecmp(root, name) == 0)
            return root;
    return nullptr;
}

// Found in the text, because broken XML is to be checked, too.
static const char *rootOf(const char *text)
{
    const char *at = strchr(text, '<');
    while (at && (at[1] == '?' || at[1] == '!'))
        at = strchr(at + 1, '<');
    if (!at)
        return nullptr;
    char name[40];
    size_t length = 0;
    for (++at; isalnum((unsigned char)*at) || (*at && strchr("-.:_", *at)); ++at)
        if (*at == ':')
            length = 0;
        else if (length < sizeof(name) - 1)
            name[length++] = *at;
    name[length] = 0;
    return ofd_part_root(name);
}

static bool fails(
    fz_context *ctx, fz_archive *archive, const char *name, kw_xml_schema_check_fn *check, void *user)
{
    fz_buffer *bytes = nullptr;
    bool failed = false;
    fz_var(bytes);
    fz_var(failed);
    fz_try(ctx)
    {
        bytes = fz_read_archive_entry(ctx, archive, name);
        const char *text = fz_string_from_buffer(ctx, bytes);
        const size_t length = fz_buffer_storage(ctx, bytes, nullptr);
        if (length == 0)
            fz_warn(ctx, "[kw_check_schema_inside_zip] %s has 0 length", name);
        // The root is null when its name is not in the list; the check runs all the same, even on
        // an empty part.
        failed = check(text, int(length), rootOf(text), name, user) > 0;
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx)
    {
        fz_warn(ctx, "[kw_check_schema_inside_zip] catch error at kw_xml_schema_check_fn callback");
        failed = true;
    }
    return failed;
}

fz_buffer *kw_check_schema_inside_zip(
    fz_context *ctx, fz_archive *archive, kw_xml_schema_check_fn *check, void *user)
{
    if (!ctx || !archive || !check)
        return nullptr;
    // The caller drops it; when no part fails it holds an empty string.
    fz_buffer *failing = fz_new_buffer(ctx, 1024);
    fz_try(ctx)
    {
        for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
            const char *name = fz_list_archive_entry(ctx, archive, i);
            if (ofd_is_xml_name(name) && fails(ctx, archive, name, check, user)) {
                fz_append_string(ctx, failing, name);
                fz_append_byte(ctx, failing, ';');
            }
        }
        fz_terminate_buffer(ctx, failing);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, failing);
        fz_rethrow(ctx);
    }
    return failing;
}
