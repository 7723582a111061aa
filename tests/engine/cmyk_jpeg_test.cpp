/*
 * Makes a JPEG in four inks with libjpeg, converts it to a PDF through the engine's table and
 * checks that both show the same yellow.
 */
#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/picture.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <jpeglib.h>

// Photos from print shops: yellow, as ink that is there or is not.
static std::string yellowPhoto()
{
    jpeg_compress_struct jpeg = {};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char *bytes = nullptr;
    unsigned long length = 0;
    // As bytes is null, libjpeg allocates the memory itself. Destroying the compressor does not
    // release it, so it is freed by hand once it has been copied.
    jpeg_mem_dest(&jpeg, &bytes, &length);
    jpeg.image_width = jpeg.image_height = 96;
    jpeg.input_components = 4;
    jpeg.in_color_space = JCS_CMYK;
    jpeg_set_defaults(&jpeg);
    jpeg_start_compress(&jpeg, TRUE);
    std::string row;
    // Here 255 means no ink and 0 full ink, so just the third, yellow, is printed. The length is
    // given because the pixel holds a zero byte.
    for (int x = 0; x < 96; ++x)
        row += std::string("\xff\xff\0\xff", 4);
    JSAMPROW rows[] = { reinterpret_cast<unsigned char *>(&row[0]) };
    while (jpeg.next_scanline < jpeg.image_height)
        jpeg_write_scanlines(&jpeg, rows, 1);
    jpeg_finish_compress(&jpeg);
    const std::string file(reinterpret_cast<char *>(bytes), length);
    jpeg_destroy_compress(&jpeg);
    free(bytes);
    return writeFile("yellow.jpg", file);
}

TEST(CmykJpeg, KeepsItsColoursInAPdf)
{
    const std::string photo = yellowPhoto(), pdf = testFolder() + "/yellow.pdf";
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    ASSERT_EQ(ops->document_convert_file(photo.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    EXPECT_EQ(Picture(photo).at(12, 12), "990");
    EXPECT_EQ(Picture(pdf).at(12, 12), "990");
}
