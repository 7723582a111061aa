// All that a PDF file or a package holds, unpacked: what other programs could find in it.
#ifndef TESTS_ENGINE_FILE_CONTENT_H
#define TESTS_ENGINE_FILE_CONTENT_H

#include "tests/engine/package_builder.h"

// The file's raw bytes come first and the unpacked contents follow, so a search also meets names
// that stand only in the zip directory. A text that is not found is in neither.
inline std::string contentOf(const std::string &name)
{
    const TestContext ctx;
    std::string found = readFile(name);
    // The last letter tells .ofd from .pdf, so the name must not be empty.
    if (name.back() == 'd') {
        fz_archive *package = fz_open_archive(ctx, name.c_str());
        for (int i = 0; i < fz_count_archive_entries(ctx, package); ++i)
            found += textOf(ctx, fz_read_archive_entry(ctx, package, fz_list_archive_entry(ctx, package, i)));
        fz_drop_archive(ctx, package);
        return found;
    }
    pdf_document *pdf = pdf_open_document(ctx, name.c_str());
    // Object 0 only heads the list of free objects.
    for (int i = 1; i < pdf_count_objects(ctx, pdf); ++i) {
        const char type = pdf_get_xref_entry(ctx, pdf, i)->type;
        // Objects in use lie in the file itself (n) or in an object stream (o).
        if (type != 'n' && type != 'o')
            continue;
        pdf_obj *object = pdf_load_object(ctx, pdf, i);
        size_t length = 0;
        char *words = pdf_sprint_obj(ctx, nullptr, 0, &length, object, 1, 0);
        found.append(words, length);
        if (pdf_obj_num_is_stream(ctx, pdf, i))
            found += textOf(ctx, pdf_load_stream_number(ctx, pdf, i));
        fz_free(ctx, words);
        pdf_drop_obj(ctx, object);
    }
    pdf_drop_document(ctx, pdf);
    return found;
}

#endif
