#ifndef ENGINE_RECORDS_ATTACHMENT_H
#define ENGINE_RECORDS_ATTACHMENT_H

#include "engine/fitz/mupdf.h"

#include <string>

// One file attached to a document.
struct kwpw_attachment {
    std::string name, format; // the file's name up to its first point, and what follows it
    std::string created, modified, usage;
    int id = 0;   // by which links name it; 0: none does
    int size = 0; // kilobytes
    bool visible = true;
    // Films are attached, too: what a document holds is read when it is asked for, from its part or file.
    fz_buffer *content = nullptr;
    std::string part;
    pdf_obj *file = nullptr;
};

// From the last part of a path. Takes the content over.
kwpw_attachment *ofd_new_attachment(fz_context *ctx, const char *path, fz_buffer *content);
void ofd_drop_attachment(fz_context *ctx, kwpw_attachment *attachment);
std::string ofd_attachment_file_name(const std::string &name, const std::string &format);
inline std::string ofd_attachment_file_name(const kwpw_attachment *attachment)
{
    return ofd_attachment_file_name(attachment->name, attachment->format);
}

enum ofd_attachment_conflict { ATTACHMENT_KEEP_OLD = 0, ATTACHMENT_REPLACE = 1, ATTACHMENT_RENAME = 2 };

#endif
