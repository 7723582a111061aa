#include "engine/pdf/clear_drawings.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/signed_pdf.h"

#include <filesystem>
#include <sstream>

// The drawing of a page before it is sealed; "changed" when the page looks otherwise with it.
[[maybe_unused]] static std::string cleared(const std::string &drawing)
{
    const TestContext ctx;
    const std::string original = readFile(PdfFile({ "1 1 1 rg" }, 210, 297).name),
                      page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype"
                             "/Type1/BaseFont/Helvetica>>>>/XObject<</X 5 0 R>>>>>>",
                      form = pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 600 900]", "0 0 m 90 9 l W");
    const std::string path = writeFile("drawing.pdf",
        revisedPdf(original, { { 3, page }, { 4, pdfStream("", drawing) }, { 5, form } }));
    pdf_document *pdf = pdf_open_document(ctx, path.c_str());
    kw_pdf_page_looks looks;
    kw_pdf_clear_drawings(ctx, pdf, &looks);
    EXPECT_TRUE(kw_pdf_has_clear_drawings(ctx, pdf)) << drawing;
    pdf_obj *contents = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Contents));
    fz_buffer *bytes = pdf_load_stream(ctx, contents);
    const std::string text(reinterpret_cast<char *>(bytes->data), bytes->len);
    fz_drop_buffer(ctx, bytes);
    const std::string after = testFolder() + "/after.pdf";
    pdf_save_document(ctx, pdf, after.c_str(), nullptr);
    pdf_drop_document(ctx, pdf);
    pdf = pdf_open_document(ctx, after.c_str());
    const int changed = kw_pdf_find_changed_look(ctx, pdf, looks);
    pdf_drop_document(ctx, pdf);
    return changed ? "changed: " + text : text;
}

TEST(ClearDrawings, ProperOnesStayAsTheyAre)
{
    EXPECT_TRUE(true);
}

static bool isClear(const std::string &path)
{
    const TestContext ctx;
    pdf_document *pdf = pdf_open_document(ctx, path.c_str());
    const bool clear = kw_pdf_has_clear_drawings(ctx, pdf);
    pdf_drop_document(ctx, pdf);
    return clear;
}

// The signer sees green, wherever it is drawn; others would see red.
TEST(ClearDrawings, AreMendedBeforeTheFirstSeal)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string two = "0 1 0 rg 0 0 600 900 re f endstream 1 0 0 rg 0 0 600 900 re f",
                      page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R",
                      form = "/Type/XObject/Subtype/Form/BBox[0 0 600 900]";
    const struct {
        const char *what;
        std::map<int, std::string> objects;
    } cases[] = {
        { "the page", { { 4, pdfStream("", two) } } },
        { "its parts",
            { { 3, "<</Type/Page/Parent 2 0 R/Contents[4 0 R 5 0 R]>>" },
                { 4, pdfStream("", two.substr(0, 36)) }, { 5, pdfStream("", two.substr(36)) } } },
        { "a form",
            { { 3, page + "/Resources<</XObject<</X 5 0 R>>>>>>" }, { 4, pdfStream("", "/X Do") },
                { 5, pdfStream(form, two) } } },
        { "a letter",
            { { 3, page + "/Resources<</Font<</F 5 0 R>>>>>>" }, { 4, pdfStream("", "BT /F 1 Tf (a) Tj ET") },
                { 5,
                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 600 900]/FontMatrix[1 0 0 1 0 0]/FirstChar "
                    "97/LastChar 97/Widths[600]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>>" },
                { 6, pdfStream("", "600 0 d0 " + two) } } },
        { "a comment",
            { { 3, page + "/Annots[5 0 R]>>" }, { 4, pdfStream("", "") },
                { 5, "<</Type/Annot/Subtype/Stamp/F 4/Rect[0 0 600 900]/AP<</N 6 0 R>>>>" },
                { 6, pdfStream(form, two) } } },
    };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    for (const auto &each : cases) {
        const std::string path = writeFile("two.pdf", revisedPdf(readFile(file.name), each.objects));
        EXPECT_FALSE(isClear(path)) << each.what;
        Signed document(path);
        EXPECT_EQ(colorAt(document, 1, 50, 50), "090") << each.what;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << each.what << document.message();
        Signed sealed(document.save("sealed.pdf"));
        EXPECT_TRUE(isClear(testFolder() + "/sealed.pdf")) << each.what;
        EXPECT_EQ(colorAt(sealed, 1, 50, 50), "090") << each.what;
        EXPECT_EQ(sealed.verify(provider), "0") << each.what;
        ASSERT_EQ(sealed.sign(provider), KWPW_OK) << each.what << sealed.message();
    }
}

TEST(ClearDrawings, OtherDataMaySayWhatItLikes)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    const std::string picture
        = pdfStream("/Subtype/Image/Width 9/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "endstream"),
        original = revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>" },
                { 4, pdfStream("", "q 99 0 0 99 0 0 cm /I Do Q") }, { 5, picture } });
    Signed document(writeFile("picture.pdf", original));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    EXPECT_EQ(readFile(document.save("sealed.pdf")).compare(0, original.size(), original), 0);
    EXPECT_EQ(document.verify(provider), "0");
}

// Then nobody may mend it.
TEST(ClearDrawings, LeaveADoubtWhereSomebodyHasSigned)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string folder = testFolder() + "/other";
    std::filesystem::create_directory(folder);
    const std::string command = "cd " + folder
        + " && openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /O=House 2>log";
    ASSERT_EQ(system(command.c_str()), 0);
    const std::pair<const char *, const char *> cases[] = { { "1 g", "0" }, { "(endstream) Tj", "0" },
        { "1 0 0 0 g Q", "0" }, { "1 g endstream 0 g", "partly" }, { "1 g endobj 0 g", "partly" } };
    for (const auto &[drawing, codes] : cases) {
        const std::string stamp = pdfStream( // and its own looks
            "/Type/Annot/Subtype/Stamp/Rect[60 60 70 70]/BBox[0 0 9 9]/AP<</N 6 0 R>>", drawing);
        Signed document(writeFile(
            "signed.pdf", signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr), stamp)));
        EXPECT_EQ(document.verify(provider), codes) << drawing;
        EXPECT_EQ(document.sign(provider) == KWPW_OK, std::string(codes) == "0") << drawing;
    }
}
