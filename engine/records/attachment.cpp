/*
 * Splits a path into the name and format of an attachment, frees attachments, and joins both parts
 * to a file name again.
 */
#include "engine/records/attachment.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

kwpw_attachment *ofd_new_attachment(fz_context *ctx, const char *path, fz_buffer *content)
{
    const char *slash = strrchr(path, '/');
    const char *name = slash ? slash + 1 : path;
    // Backslashes separate folders, too: "a/b\c.txt" gives "c.txt".
    if (const char *other = strrchr(name, '\\'))
        name = other + 1;
    // The first point counts, not the last: "a.tar.gz" becomes "a" and "tar.gz".
    const char *point = *name ? strchr(name + 1, '.') : nullptr; // ".profile" has no ending
    kwpw_attachment *attachment = new kwpw_attachment;
    attachment->name = point ? std::string(name, size_t(point - name)) : name;
    attachment->format = point ? point + 1 : "";
    attachment->content = content;
    // Rounded down: 2500 bytes give 2, and fewer than 1024 give 0.
    attachment->size = int(fz_buffer_storage(ctx, content, nullptr) / 1024);
    return attachment;
}

void ofd_drop_attachment(fz_context *ctx, kwpw_attachment *attachment)
{
    if (attachment) {
        fz_drop_buffer(ctx, attachment->content);
        pdf_drop_obj(ctx, attachment->file);
    }
    delete attachment;
}

std::string ofd_attachment_file_name(const std::string &name, const std::string &format)
{
    // Some programs write the ending into the name, too.
    const std::string ending = "." + format;
    // The minimum keeps the subtraction from wrapping below zero when the name is shorter than the
    // ending.
    const size_t start = name.size() - std::min(ending.size(), name.size());
    // A size of 1 is the bare point of an empty format. With "pdf", "scan.PDF" stays and "scan"
    // becomes "scan.pdf".
    return ending.size() == 1 || !strcasecmp(name.c_str() + start, ending.c_str()) ? name : name + ending;
}
