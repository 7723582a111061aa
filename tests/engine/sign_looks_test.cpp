// What signatures of PDF documents show: their values say nothing of that.
#include "engine/pdf/sign_looks.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"

namespace {

// A ring with a bar that leans to one side, so that it looks different when it is turned or mirrored.
std::string ringPixels(int red, int lean)
{
    std::string pixels;
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x) {
            const int far = (x - 100) * (x - 100) + (y - 100) * (y - 100);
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

// Ten letters of thin strokes in a frame, on transparent ground. Each digit makes a letter of its own.
std::string letters(const std::string &name)
{
    const TestContext ctx;
    const int side = 640;
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), side, side, nullptr, 1);
    fz_clear_pixmap(ctx, pixels);
    const auto fill = [&](int left, int top, int width, int height) {
        for (int y = top; y < top + height; ++y)
            for (int x = left; x < left + width; ++x)
                memcpy(pixels->samples + y * pixels->stride + 4 * x, "\xd7\x10\x18\xff", 4);
    };
    for (const int edge : { 0, side - 18 }) {
        fill(0, edge, side, 18);
        fill(edge, 0, 18, side);
    }
    for (size_t i = 0; i < name.size(); ++i) {
        const int left = 40 + int(i % 5) * 115, top = 100 + int(i / 5) * 250, digit = name[i] - '0';
        for (int stroke = 0; stroke < 4; ++stroke) {
            const int place = (digit * 13 + stroke * 17) % 60;
            stroke % 2 ? fill(left + place, top, 5, 66) : fill(left, top + place, 66, 5);
        }
    }
    fz_buffer *png = fz_new_buffer_from_pixmap_as_png(ctx, pixels, fz_default_color_params);
    fz_drop_pixmap(ctx, pixels);
    return textOf(ctx, png);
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
    for (size_t i = 0; i < objects.size(); ++i)
        bytes += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    return writeFile("looks.pdf", bytes + "trailer<</Root 1 0 R>>\n%%EOF\n");
}

} // namespace

// Offices have them made by the same pattern: only the name tells them apart.
TEST(SignLooks, SealsDifferByALetter)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const auto sealOf = [&](const std::string &name) {
        TestSeal seal;
        seal.picture = letters(name);
        return seal.bytes(provider.maker, provider.signer);
    };
    const std::string own = provider.seal = sealOf("1234567890");
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    for (const auto &[name, answer] : { std::pair("1234567890", "0"), std::pair("1234367890", "partly") }) {
        const std::string shown = sealOf(name);
        Signed document(file.name);
        ASSERT_EQ(kwpw_sign_page(document, provider, shown.data(), int(shown.size()), "1001", 4, 0.31f, 0.52f,
                      42, 42, 1),
            KWPW_OK);
        EXPECT_EQ(document.verify(provider), answer) << name;
    }
    Signed document(file.name);
    ASSERT_EQ(kwpw_sign_cross_page(document, provider, own.data(), int(own.size()), "1001", 4, 0.37f, 42, 42,
                  0, 2, 0, 0, nullptr),
        KWPW_OK);
    EXPECT_EQ(document.verify(provider), "0");
}

TEST(SignLooks, ASealShowsItsOwnPicture)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string own = provider.seal = sealOf(provider, 200, 2);
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    const auto sign = [&](Signed &document, const std::string &shown) {
        EXPECT_EQ(kwpw_sign_page(
                      document, provider, shown.data(), int(shown.size()), "1001", 4, 0.5f, 0.5f, 40, 40, 1),
            KWPW_OK);
        return document.verify(provider);
    };
    for (const int rotation : { 0, 90, 180, 270 }) {
        Signed document(file.name);
        ASSERT_EQ(kwpw_document_set_page_rotation(document, 1, rotation), KWPW_OK);
        EXPECT_EQ(sign(document, own), "0") << rotation;
    }
    Signed document(file.name);
    EXPECT_EQ(kwpw_sign_cross_page(document, provider, own.data(), int(own.size()), "1001", 4, 0.5f, 40, 40,
                  0, 2, 0, 0, nullptr),
        KWPW_OK);
    EXPECT_EQ(document.verify(provider), "0");
    for (const int lean : { -2, 0 }) { // seals of other companies look much alike
        Signed other(file.name);
        EXPECT_EQ(sign(other, sealOf(provider, 200, lean)), "partly") << lean;
    }
}

// The form of the field asks its page for the picture.
TEST(SignLooks, EachPageShowsTheSeal)
{
    const TestProvider provider;
    const std::string seal = sealOf(provider, 200, 2),
                      form = pdfStream(
                          "/Type/XObject/Subtype/Form/BBox[0 0 40 40]", "q 40 0 0 40 0 0 cm /Seal Do Q");
    for (const int lean : { 2, -2 }) {
        const auto picture = [](int number) {
            return pdfStream(
                "/Type/XObject/Subtype/Image/Width 200/Height 200/BitsPerComponent 8/ColorSpace/DeviceRGB",
                ringPixels(200, number));
        };
        const std::string text = readFile(signedForm("", form,
            { picture(2), picture(lean),
                "<</Type/Page/Parent 2 0 R/Resources<</XObject<</Seal 9 0 R>>>>/Annots[11 0 R]>>",
                "<</Type/Annot/Subtype/Widget/FT/Sig/T(b)/F 4/Rect[10 10 50 50]/V 5 0 R/AP<</N 7 0 R>>>>" }));
        Signed document(writeFile("pages.pdf",
            replaced(replaced(text, "/Count 1/Kids[3 0 R]", "/Count 2/Kids[3 0 R 10 0 R]"), "/Resources<<>>",
                "/Resources<</XObject<</Seal 8 0 R>>>>")));
        kwpw_document *doc = document;
        kwpw_get_sign_list(doc);
        EXPECT_EQ(kw_pdf_shows_seal(doc->ctx, doc->pdf, doc->pdf_signatures.at(0), seal).value, lean == 2);
    }
}

// Other programs put the seal's picture anywhere into the field. What else is there must still be noticed.
TEST(SignLooks, ASealMayHaveMarginsButNoCompany)
{
    const TestProvider provider;
    const std::string seal = sealOf(provider, 200, 2), box = "/BBox[0 0 40 40]";
    const auto picture = [](int red, int lean) {
        return pdfStream(
            "/Type/XObject/Subtype/Image/Width 200/Height 200/BitsPerComponent 8/ColorSpace/DeviceRGB",
            ringPixels(red, lean));
    };
    const auto shows = [&](const std::string &entries, const std::string &drawing,
                           const std::string &place = "") {
        const std::string form
            = "/Type/XObject/Subtype/Form/Resources<</XObject<</Own 8 0 R/Other 9 0 R/Broken 12 0 R>>>>",
            path = signedForm("", pdfStream(form + entries, drawing),
                { picture(200, 2), picture(200, -2),
                    "<</Type/Annot/Subtype/Widget/FT/Btn/T(b)/F 4/Rect[" + place + "]/AP<</N 11 0 R>>>>",
                    pdfStream(form + "/BBox[0 0 1 1]", "/Other Do"),
                    pdfStream("/Subtype/Image/Width 200000/Height 200000/BitsPerComponent 8"
                              "/ColorSpace/DeviceRGB/Filter/DCTDecode",
                        "-") });
        Signed document(place.empty()
                ? path
                : writeFile(
                    "covered.pdf", replaced(readFile(path), "/Annots[4 0 R]", "/Annots[4 0 R 10 0 R]")));
        kwpw_document *doc = document;
        kwpw_get_sign_list(doc);
        return kw_pdf_shows_seal(doc->ctx, doc->pdf, doc->pdf_signatures.at(0), seal).value;
    };
    const std::string own = "q 30 0 0 30 5 4 cm /Own Do Q ";
    const struct {
        const char *what;
        std::string entries, drawing;
        bool good;
    } cases[] = {
        { "margins", box, own, true },
        { "a larger box", "/BBox[-10 -5 50 50]", own, true },
        { "a matrix", "/BBox[0 0 40 40]/Matrix[0 2 -2 0 7 9]", own, true },
        { "turned a little", box, "q 27 6 -6 27 8 3 cm /Own Do Q", true },
        { "another picture", box, "q 30 0 0 30 5 4 cm /Other Do Q", false },
        { "another one above", box, own + "q 30 0 0 30 5 4 cm /Other Do Q", false },
        { "another one, and what cannot be drawn", box, "q 40 0 0 40 0 0 cm /Other Do Q /Broken Do", false },
        { "another one above, larger", box, own + "q 40 0 0 40 0 0 cm /Other Do Q", false },
        { "another one below", box, "q 40 0 0 40 0 0 cm /Other Do Q q 29 0 0 29 5 4 cm /Own Do Q", false },
        { "another one beside it", box, "q 28 0 0 28 0 0 cm /Own Do Q q 11 0 0 11 29 29 cm /Other Do Q",
            false },
        { "pale words beside it", box, own + "0.9 g 1 36 38 2 re f", false },
        { "words over it", box, own + "0 g 10 18 20 3 re f", false },
        { "a part of it", box, "5 4 15 30 re W n " + own, false },
        { "a spot, and the page below", box, "q 10 0 0 10 0 0 cm /Own Do Q", false },
        { "outside of the field", box, "q 40 0 0 40 60 60 cm /Own Do Q", false },
    };
    for (const auto &each : cases)
        EXPECT_EQ(shows(each.entries, each.drawing), each.good) << each.what;
    const std::string whole = "q 40 0 0 40 0 0 cm /Own Do Q";
    EXPECT_FALSE(shows(box, whole, "10 10 50 50")) << "a button shows another seal above it";
    EXPECT_TRUE(shows(box, whole, "42 10 80 50")) << "a button touches it";
}

// The later one of two signers answers for his picture, but the text below it was there before.
TEST(SignLooks, OpaquePicturesHideTextAndInkDoesNot)
{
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
        kwpw_get_sign_list(doc);
        return kw_pdf_hides_content(doc->ctx, doc->pdf, doc->pdf_signatures.at(0)).value;
    };
    EXPECT_EQ(hides(file("Normal", "1 1 1 rg 0 0 40 40 re f")), 1);
    EXPECT_EQ(hides(file("Normal", "1 1 1 rg 15 5 10 10 re f")), 1) << "a sum is another one without it";
    EXPECT_EQ(hides(file("Normal", "1 0.9 0.9 rg 0 0 40 9 re f")), 0) << "beside the text";
    EXPECT_EQ(hides(file("Normal", "1 g 15 5 10 10 re f", ".6 g" + point)), 1) << "grey";
    const std::string bar = "0 g 0 0 99 99 re f 1 g" + point;
    EXPECT_EQ(hides(file("Normal", "0 g 15 5 10 10 re f", bar)), 1) << "light on dark";
    EXPECT_EQ(hides(file("Normal", "0 g 0 0 9 40 re f 15 5 10 2 re f", text)), 0) << "a pen";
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
        const std::string picture = "0.1 0.1 0.4 rg " + std::to_string(edge)
            + " 0 300 842 re f 0 0 1 1 re W n";
        Signed document(PdfFile({ picture }, 210, 297).name);
        ASSERT_EQ(document.sign(provider, 1, 0.3f), KWPW_OK) << document.message();
        ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
        EXPECT_EQ(document.verify(provider), "0 0") << edge;
    }
}
