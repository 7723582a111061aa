// What signatures of PDF documents show: their values say nothing of that.
#include "engine/pdf/sign_records.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"

namespace {

// A ring with a bar that leans to one side, so that it looks different when it is turned or mirrored.
std::string ringPixels(int red, int lean)
{
    // Three bytes to a pixel, row by row: 200 * 200 * 3 = 120000 bytes, which ring copies as they
    // are.
    std::string pixels;
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x) {
            const int far = (x - 100) * (x - 100) + (y - 100) * (y - 100);
            // The bar's middle moves by lean / 4 per row: with a lean of 2 it is at x = 100 in row
            // 60 and at 130 in row 120. It ends before row 130, so top and bottom differ as well.
            const bool bar = far < 70 * 70 && abs(100 + (y - 60) * lean / 4 - x) < 12 && y < 130;
            const bool ink = (far < 95 * 95 && far > 80 * 80) || bar;
            pixels += ink ? std::string({ char(red), 0, 0 }) : std::string(3, char(0xff));
        }
    return pixels;
}

std::string ring(int red, int lean)
{
    const TestContext ctx;
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), 200, 200, nullptr, 0);
    const std::string drawn = ringPixels(red, lean);
    // Fits because a pixmap without alpha has no gaps between its rows of 600 bytes.
    memcpy(pixels->samples, drawn.data(), drawn.size());
    fz_buffer *png = fz_new_buffer_from_pixmap_as_png(ctx, pixels, fz_default_color_params);
    fz_drop_pixmap(ctx, pixels);
    return textOf(ctx, png);
}

std::string sealOf(const TestProvider &provider, int red, int lean)
{
    TestSeal seal;
    seal.picture = ring(red, lean);
    return seal.bytes(provider.maker, provider.signer);
}

// A page with a signature field of that form; more objects come behind, from number 8 on.
std::string signedForm(
    const std::string &page, const std::string &form, const std::vector<std::string> &more = {})
{
    std::vector<std::string> objects = { "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 100 100]>>",
        "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 6 0 R/Annots[4 0 R]>>",
        "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/F 4/Rect[10 10 50 50]/V 5 0 R/AP<</N 7 0 R>>>>",
        "<</Type/Sig/SubFilter/any/Contents<00>>>", pdfStream("", page), form };
    objects.insert(objects.end(), more.begin(), more.end());
    std::string bytes = "%PDF-1.7\n";
    // Numbers follow from the order in the list, so the references above hold only while nothing
    // is put in between. No table of offsets is written: a reader has to find the objects by their
    // headers.
    for (size_t i = 0; i < objects.size(); ++i)
        bytes += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    return writeFile("looks.pdf", bytes + "trailer<</Root 1 0 R>>\n%%EOF\n");
}

} // namespace

// The later one of two signers answers for his picture, but the text below it was there before.
TEST(SignLooks, OpaquePicturesHideTextAndInkDoesNot)
{
    // The field's rectangle begins at 10 10 and has the form's size, so a patch at 15 5 in the
    // form lies at 25 15 on the page. With 10 by 10 it covers the point at 30 20 but ends below
    // the line, which begins at y = 30.
    const std::string point = " 30 20 1 1 re f", text = "0 g 20 30 60 4 re f" + point;
    const auto file = [&](const std::string &mode, const std::string &drawing,
                          const std::string &below = "") {
        return signedForm(below.empty() ? text : below,
            pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 40 40]/Resources<</ExtGState<</G<</BM/" + mode
                    + ">>>>>>",
                "/G gs " + drawing));
    };
    const auto hides = [](const std::string &path) {
        Signed document(path);
        kwpw_document *doc = document;
        // Called before the list is read, with its result left aside; at(0) would throw if
        // pdf_signatures were empty.
        kwpw_get_sign_list(doc);
        kw_pdf_drawn_page drawn;
        const int page = kw_pdf_hides_content(doc->ctx, doc->pdf, doc->pdf_signatures.at(0), &drawn).value;
        fz_drop_display_list(doc->ctx, drawn.content);
        return page;
    };
    EXPECT_EQ(hides(file("Normal", "1 1 1 rg 0 0 40 40 re f")), 1);
    EXPECT_EQ(hides(file("Normal", "1 1 1 rg 15 5 10 10 re f")), 1) << "a sum is another one without it";
    EXPECT_EQ(hides(file("Normal", "1 0.9 0.9 rg 0 0 40 9 re f")), 0) << "beside the text";
    EXPECT_EQ(hides(file("Normal", "1 g 15 5 10 10 re f", ".6 g" + point)), 1) << "grey";
    // On the page the upright stroke ends at x = 19 and the short one at y = 17; the line begins
    // only at x = 20 and the point at y = 20.
    EXPECT_EQ(hides(file("Normal", "0 g 0 0 9 40 re f 15 5 10 2 re f", text)), 0) << "a pen";
    // Rectangle and BBox grow alike, so the scale stays 1 and the patch keeps its place, while the
    // form reaches far beyond the page.
    const std::string wide = replaced(
        replaced(readFile(file("Normal", "1 g 15 5 10 10 re f")), "[10 10 50 50]", "[10 10 1010 1010]"),
        "[0 0 40 40]", "[0 0 1000 1000]");
    EXPECT_EQ(hides(writeFile("wide.pdf", wide)), 1) << "somewhere on the page";
    EXPECT_EQ(hides(file("Multiply", "1 0.9 0.9 rg 0 0 40 40 re f")), 0);
}

TEST(SignLooks, ACheckThatFailsFindsNothingAndSaysWhy)
{
    const TestContext ctx;
    const auto fail = [&](int code) {
        // The third argument is what value holds after a throw. The true below only gives the
        // lambda its type.
        return kw_find_out(ctx, "anything", false, [&] {
            ofd_throw(ctx, code, "no matter why");
            return true;
        });
    };
    EXPECT_FALSE(fail(OFD_ERROR_GENERIC).value);
    EXPECT_STREQ(fail(OFD_ERROR_GENERIC).untold, "文件中有无法读取的内容");
    EXPECT_STREQ(fail(OFD_ERROR_RESOURCE).untold, "检查用时过长");
    EXPECT_EQ(kw_find_out(ctx, "anything", 0, [] { return 7; }).untold, nullptr);
}

TEST(SignLooks, ASealIsGoodOnASmallPageAndBesideOneOnDarkGround)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    provider.seal = sealOf(provider, 200, 2);
    // Each page is shorter than the seal's 40 mm in at least one direction.
    for (const auto &[width, height] : { std::pair(30, 100), std::pair(100, 30), std::pair(25, 20) }) {
        PackageBuilder package;
        package.size = "0 0 " + std::to_string(width) + " " + std::to_string(height);
        const PdfFile pdf({ "1 g" }, width, height);
        for (const std::string &file : { package.page("").file(), pdf.name }) {
            Signed document(file);
            ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
            EXPECT_EQ(document.verify(provider), "0") << file << width << " " << height;
        }
    }
    for (const int edge : { 328, 370, 398 }) { // of a picture below a part of the second seal
        // The edges are in points, 72 to 25.4 mm: 328 is about 116 mm from the left. The clip at
        // the end is left set and would cut off whatever were drawn after it in the same graphics
        // state.
        const std::string picture = "0.1 0.1 0.4 rg " + std::to_string(edge)
            + " 0 300 842 re f 0 0 1 1 re W n";
        Signed document(PdfFile({ picture }, 210, 297).name);
        ASSERT_EQ(document.sign(provider, 1, 0.3f), KWPW_OK) << document.message();
        ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
        EXPECT_EQ(document.verify(provider), "0 0") << edge;
    }
}
