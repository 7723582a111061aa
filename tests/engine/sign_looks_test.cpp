// What signatures of PDF documents show: their values say nothing of that.
#include "engine/pdf/sign_looks.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"

namespace {

// A ring with a bar that leans to one side, so that it looks different when it is turned or mirrored.
std::string ring(int red, int lean)
{
    const TestContext ctx;
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), 200, 200, nullptr, 0);
    fz_clear_pixmap_with_value(ctx, pixels, 0xff);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x) {
            const int far = (x - 100) * (x - 100) + (y - 100) * (y - 100);
            const bool bar = far < 70 * 70 && abs(100 + (y - 60) * lean / 4 - x) < 12 && y < 130;
            if ((far < 95 * 95 && far > 80 * 80) || bar) {
                pixels->samples[y * pixels->stride + 3 * x] = (unsigned char)red;
                pixels->samples[y * pixels->stride + 3 * x + 1]
                    = pixels->samples[y * pixels->stride + 3 * x + 2] = 0;
            }
        }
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

// The later one of two signers answers for his picture, but the text below it was there before.
TEST(SignLooks, OpaquePicturesHideTextAndInkDoesNot)
{
    const std::string text = "0 g 20 30 60 4 re f 30 20 1 1 re f"; // with a decimal point
    const auto file = [&](const std::string &mode, const std::string &drawing) {
        const auto stream = [](const std::string &entries, const std::string &content) {
            return "<<" + entries + "/Length " + std::to_string(content.size()) + ">>stream\n" + content
                + "\nendstream";
        };
        const std::string objects[] = { "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>",
            "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 100 100]>>",
            "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 6 0 R/Annots[4 0 R]>>",
            "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/F 4/Rect[10 10 50 50]/V 5 0 R/AP<</N 7 0 R>>>>",
            "<</Type/Sig/SubFilter/any/Contents<00>>>", stream("", text),
            stream("/Type/XObject/Subtype/Form/BBox[0 0 40 40]/Resources<</ExtGState<</G<</BM/" + mode
                    + ">>>>>>",
                "/G gs " + drawing) };
        std::string bytes = "%PDF-1.7\n";
        for (const std::string &object : objects)
            bytes += std::to_string(&object - objects + 1) + " 0 obj\n" + object + "\nendobj\n";
        return writeFile("looks.pdf", bytes + "trailer<</Root 1 0 R>>\n%%EOF\n");
    };
    const auto hides = [](const std::string &path) {
        Signed document(path);
        kwpw_document *doc = document;
        kwpw_get_sign_list(doc);
        return kw_pdf_hides_content(doc->ctx, doc->pdf, doc->pdf_signatures.at(0));
    };
    EXPECT_EQ(hides(file("Normal", "1 1 1 rg 0 0 40 40 re f")), 1);
    EXPECT_EQ(hides(file("Normal", "1 1 1 rg 15 5 10 10 re f")), 1) << "a sum is another one without it";
    EXPECT_EQ(hides(file("Normal", "1 0.9 0.9 rg 0 0 40 9 re f")), 0) << "beside the text";
    EXPECT_EQ(hides(file("Multiply", "1 0.9 0.9 rg 0 0 40 40 re f")), 0);
}
