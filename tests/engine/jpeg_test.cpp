/*
 * Checks that JPEG pictures keep their colours on the way into a PDF and that large ones do not
 * pile up in memory. The first tests write small pictures of one colour with libjpeg, convert them
 * and look at one pixel. The LargePhotos fixture pads such a picture to 9 MB for each of twelve
 * pages and compares the raw streams of the PDF with the bytes that went in. One of its tests
 * drives the PDF maker directly, the other converts through the table under a limit on file sizes.
 */
#include "engine/fitz/replace_file.h"
#include "engine/ofd/read/open.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/save.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/picture.h"

#include <csignal>
#include <cstdio>
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <sys/resource.h>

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
    // For RGB input the defaults would store YCbCr. Naming the input's own colour space again
    // keeps the samples unconverted.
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
    // jpeg_mem_dest allocated this buffer because it was given a null pointer, and destroying the
    // compressor does not free it.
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
        // The CMYK samples are stored inverted, so 255 means no ink and 0 means full ink: ff ff 00
        // ff is yellow alone. The lengths are given because a zero byte would otherwise end the
        // string.
        const std::string file = inks ? photo(JCS_CMYK, std::string("\xff\xff\0\xff", 4))
                                      : photo(JCS_RGB, std::string("\xff\xff\0", 3));
        ASSERT_EQ(ops->document_convert_file(file.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
        EXPECT_EQ(Picture(file).at(12, 12), yellow) << inks;
        EXPECT_EQ(Picture(pdf).at(12, 12), yellow) << inks;
    }
}

TEST(ColoursOfAJpeg, StayWherePagesCutIt)
{
    // The page is 25.4 mm or 72 points wide, while the picture is 200 points wide and starts at
    // -90, so it reaches from -90 to 110 and the page cuts it on all sides. The Decode array turns
    // the inverted ink values round. The way leads through OFD and back to PDF, and the colour
    // must survive both.
    const std::string ofd = testFolder() + "/cut.ofd", back = testFolder() + "/back.pdf",
                      cut = writeFile("cut.pdf",
                          revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
                              { { 3,
                                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 72 72]/Contents 4 0 R/Resources"
                                    "<</XObject<</I 5 0 R>>>>>>" },
                                  { 4, pdfStream("", "q 200 0 0 200 -90 -90 cm /I Do Q") },
                                  { 5,
                                      pdfStream("/Subtype/Image/Width 96/Height 96/BitsPerComponent 8/Filter"
                                                "/DCTDecode/ColorSpace/DeviceCMYK/Decode[1 0 1 0 1 0 1 0]",
                                          readFile(photo(JCS_CMYK, std::string("\xff\xff\0\xff", 4)))) } }));
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    ASSERT_EQ(ops->document_convert_file(cut.c_str(), ofd.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    ASSERT_EQ(ops->document_convert_file(ofd.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    EXPECT_EQ(Picture(cut).at(12, 12), "990");
    EXPECT_EQ(Picture(back).at(12, 12), "990");
}

// A page for each, 9 MB large.
class LargePhotos : public ::testing::Test {
protected:
    static constexpr int count = 12;
    static std::string bytesOf(int number)
    {
        // Encoded once and kept, so later calls differ only in the padding. The same number gives
        // the same bytes again, which expectAllIn relies on.
        static const std::string start = readFile(photo(JCS_RGB, "abc"));
        std::string bytes = start.substr(0, 2);
        // The padding goes right behind the two bytes that start a JPEG. 9 << 4 is 144 segments,
        // each with a marker of 2 bytes and a length of 65535 that counts its own 2 bytes and
        // 65533 letters: 144 * 65537 is 9437328 bytes. The letter differs from page to page, so no
        // two pictures are equal.
        for (int i = 0; i < 9 << 4; ++i) // a part is at most 64 KB long
            bytes += "\xff\xe0\xff\xff" + std::string(0xfffd, char('a' + number));
        return bytes + start.substr(2);
    }
    static PackageBuilder package()
    {
        PackageBuilder package;
        std::string media;
        for (int i = 0; i < count; ++i) {
            const std::string id = std::to_string(i + 10), file = "photo" + id + ".jpg";
            media += "<ofd:MultiMedia ID=\"" + id + "\" Type=\"Image\"><ofd:MediaFile>" + file
                + "</ofd:MediaFile></ofd:MultiMedia>";
            package.part("Doc_0/" + file, bytesOf(i));
            package.page(
                "<ofd:ImageObject ID=\"5\" Boundary=\"0 0 90 90\" CTM=\"90 0 0 90 0 0\" ResourceID=\"" + id
                + "\"/>");
        }
        package.commonData = "<ofd:PublicRes>Res.xml</ofd:PublicRes>";
        return package.part("Doc_0/Res.xml",
            PackageBuilder::root("Res") + "<ofd:MultiMedias>" + media + "</ofd:MultiMedias></ofd:Res>");
    }
    static void expectAllIn(const std::string &name)
    {
        const TestContext ctx;
        fz_document *doc = fz_open_document(ctx, name.c_str());
        pdf_document *pdf = pdf_document_from_fz_document(ctx, doc);
        ASSERT_EQ(pdf_count_pages(ctx, pdf), count);
        for (int i = 0; i < count; ++i) {
            pdf_obj *pictures = pdf_dict_getp(ctx, pdf_lookup_page_obj(ctx, pdf, i), "Resources/XObject");
            ASSERT_EQ(pdf_dict_len(ctx, pictures), 1) << i;
            // The raw stream is the JPEG file itself, undecoded. Comparing inside EXPECT_TRUE
            // keeps a failure from printing megabytes.
            EXPECT_TRUE(
                textOf(ctx, pdf_load_raw_stream(ctx, pdf_dict_get_val(ctx, pictures, 0))) == bytesOf(i))
                << i;
        }
        fz_drop_document(ctx, doc);
    }
    const std::string pdf = testFolder() + "/photos.pdf";
};

TEST_F(LargePhotos, WaitOnTheDiskForTheirPdf)
{
    const TestContext ctx;
    const std::string again = testFolder() + "/photos-again.pdf";
    const std::string package = this->package().file("photos.ofd");
    for (const bool fromPdf : { false, true }) {
        // The first round makes the PDF from the package, the second makes another PDF from that
        // one, so the rounds cannot change places.
        fz_document *source = fromPdf ? fz_open_document(ctx, pdf.c_str())
                                      : &ofd_open_document(ctx, package.c_str())->super;
        const std::string &made = fromPdf ? again : pdf;
        kw_pdf_maker *maker = kw_pdf_new_file_maker(0);
        kw_pdf_make_pages(ctx, maker, source, { 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12 });
        size_t inMemory = 0;
        // Adds up the stream buffers that the unfinished PDF holds itself; shared ones are left
        // out, as their bytes belong to something else. All twelve photos would come to 108 MB,
        // far above the 40 allowed. Object 0 is the head of the free list and is passed over.
        for (int i = 1; i < pdf_xref_len(ctx, maker->pdf); ++i) {
            const fz_buffer *stream = pdf_get_xref_entry(ctx, maker->pdf, i)->stm_buf;
            inMemory += stream && !stream->shared ? stream->len : 0;
        }
        EXPECT_LT(inMemory, 40u << 20) << made;
        kw_replace_file(ctx, made.c_str(), kw_pdf_write_made, maker);
        kw_pdf_drop_maker(ctx, maker);
        delete maker;
        fz_drop_document(ctx, source);
        expectAllIn(made);
    }
}

TEST_F(LargePhotos, NeedNoRoomToWaitIn)
{
    const std::string source = package().file("photos.ofd");
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Writing past the limit raises SIGXFSZ, which would end the process. Ignored, it lets the
    // write fail with an error that the conversion can report.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    const auto convert = [&](rlim_t megabytes) {
        // Only the soft limit is lowered. The hard one stays, so the old value can be set again
        // after the call.
        const rlimit small = { megabytes << 20, limit.rlim_max };
        setrlimit(RLIMIT_FSIZE, &small);
        const kwpw_result result = ops->document_convert_file(
            source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0);
        setrlimit(RLIMIT_FSIZE, &limit);
        return result;
    };
    writeFile("photos.pdf", "old");
    EXPECT_NE(convert(50), KWPW_OK); // not even for the PDF
    // A conversion that fails must leave the file that was there before.
    EXPECT_EQ(readFile(pdf), "old");
    // The photos take a little over 108 MB, so the finished PDF just fits under 110.
    EXPECT_EQ(convert(110), KWPW_OK); // for some of them
    signal(SIGXFSZ, handler);
    expectAllIn(pdf);
}
