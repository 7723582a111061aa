#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/picture.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <jpeglib.h>

// All of one colour, stored as it is.
static std::string photo(J_COLOR_SPACE colors, const std::string &pixel)
{
    jpeg_compress_struct jpeg = {};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char *bytes = nullptr;
    unsigned long length = 0;
    jpeg_mem_dest(&jpeg, &bytes, &length);
    jpeg.image_width = jpeg.image_height = 96;
    jpeg.input_components = int(pixel.size());
    jpeg.in_color_space = colors;
    jpeg_set_defaults(&jpeg);
    jpeg_set_colorspace(&jpeg, colors);
    if (colors == JCS_RGB) // only the names of the components tell
        jpeg.write_Adobe_marker = FALSE;
    jpeg_start_compress(&jpeg, TRUE);
    std::string row;
    for (int x = 0; x < 96; ++x)
        row += pixel;
    JSAMPROW rows[] = { reinterpret_cast<unsigned char *>(&row[0]) };
    while (jpeg.next_scanline < jpeg.image_height)
        jpeg_write_scanlines(&jpeg, rows, 1);
    jpeg_finish_compress(&jpeg);
    const std::string file(reinterpret_cast<char *>(bytes), length);
    jpeg_destroy_compress(&jpeg);
    free(bytes);
    return writeFile("photo.jpg", file);
}

// From print shops: yellow, as ink that is there or is not. And from programs that leave the colours alone.
TEST(ColoursOfAJpeg, StayInAPdf)
{
    const std::string yellow = "990", pdf = testFolder() + "/photo.pdf";
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    for (const bool inks : { true, false }) {
        const std::string file = inks ? photo(JCS_CMYK, std::string("\xff\xff\0\xff", 4))
                                      : photo(JCS_RGB, std::string("\xff\xff\0", 3));
        ASSERT_EQ(ops->document_convert_file(file.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
        EXPECT_EQ(Picture(file).at(12, 12), yellow) << inks;
        EXPECT_EQ(Picture(pdf).at(12, 12), yellow) << inks;
    }
}
