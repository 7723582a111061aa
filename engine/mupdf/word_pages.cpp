// What becomes a text for word processors. MuPDF lays out each page by itself, and then knows the pictures of
// the last one alone: so all are laid out together, before they are written. It takes pixels for points, and
// tells "docx" no size at all. Can go once its list of pictures grows with each page, and has their places.
#include "engine/fitz/word_pictures.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/time_limit.h"
#include "engine/mupdf/undeclared.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

KW_REDIRECT(extract_process);
KW_REDIRECT(extract_write);
KW_REDIRECT(extract_end);
KW_REDIRECT(extract_zip_write_file);
KW_REDIRECT(extract_span_char_last);

namespace {

struct Waiting {
    kw_extract *pages; // of the latest writer
    int spacing, rotation, images;
};
thread_local Waiting waiting;

struct Size {
    int width, height; // points
};
thread_local std::vector<Size> sizes; // by the pictures' numbers

// Behind the name of each picture stands where it begins, but not where it ends.
std::string withSizes(std::string xml)
{
    const std::string frame = "<wp:docPr ", picture = "r:embed=\"rId", corner = "<a:off x=\"0\" y=\"0\"/>";
    const size_t first = 11; // of the writer's numbers
    for (size_t at = xml.find(frame); at != xml.npos; at = xml.find(frame, at)) {
        const size_t name = xml.find(picture, at), place = xml.find(corner, at);
        if (name == xml.npos || place == xml.npos)
            break;
        const size_t number = strtoul(xml.c_str() + name + picture.size(), nullptr, 10) - first;
        const Size size = number < sizes.size() ? sizes[number] : Size{ 72, 72 };
        const int units = 12700; // in a point
        const std::string extent = " cx=\"" + std::to_string(size.width * units) + "\" cy=\""
            + std::to_string(size.height * units) + "\"/>";
        xml.insert(place + corner.size(), "<a:ext" + extent);
        xml.insert(at, "<wp:extent" + extent);
        at = place + corner.size();
    }
    return xml;
}

} // namespace

void kw_write_word_picture(fz_context *ctx, fz_device *to, fz_buffer *packed, fz_matrix matrix,
    decltype(fz_device::fill_image) write)
{
    const auto points = [](float x, float y) {
        return int(std::clamp(std::hypot(x, y) + 0.5f, 1.f, 10000.f));
    };
    kw_with(ctx, fz_new_image_from_buffer(ctx, packed), fz_drop_image, [=](fz_image *image) {
        image->w = points(matrix.a, matrix.b);
        image->h = points(matrix.c, matrix.d);
        sizes.push_back({ image->w, image->h });
        write(ctx, to, image, matrix, 1, fz_default_color_params);
    });
}

int __wrap_extract_process(kw_extract *pages, int spacing, int rotation, int images)
{
    waiting = { pages, spacing, rotation, images };
    return 0;
}

int __wrap_extract_write(kw_extract *pages, kw_extract_buffer *buffer)
{
    const Waiting &all = waiting;
    kw_grant_memory(1); // what it begins without getting any, it frees all the same
    int failed = all.pages == pages ? __real_extract_process(pages, all.spacing, all.rotation, all.images)
                                    : 0;
    if (!failed)
        failed = __real_extract_write(pages, buffer);
    kw_grant_memory(-1);
    return failed;
}

void __wrap_extract_end(kw_extract **pages)
{
    waiting = {};
    sizes.clear();
    __real_extract_end(pages);
}

int __wrap_extract_zip_write_file(kw_extract_zip *zip, const void *data, size_t size, const char *name)
{
    if (strcmp(name, "word/document.xml") != 0 || sizes.empty())
        return __real_extract_zip_write_file(zip, data, size, name);
    const std::string xml = withSizes(std::string(static_cast<const char *>(data), size));
    return __real_extract_zip_write_file(zip, xml.data(), xml.size(), name);
}

// Who asks whether a line ends with a dash takes that away, and the line with it where it has nothing else, as in
// the cell of a table. So a dash that stands alone is no dash.
kw_extract_letter *__wrap_extract_span_char_last(kw_extract_span *span)
{
    static_assert(sizeof(kw_extract_letter) == 64, "as MuPDF has it");
    static thread_local kw_extract_letter alone;
    if (span->count > 1)
        return __real_extract_span_char_last(span);
    alone = span->count ? *span->letters : kw_extract_letter();
    alone.code = alone.code == '-' || alone.code == 0x2212 ? 0x2010 : alone.code;
    return &alone;
}
