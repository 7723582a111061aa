// What others could draw otherwise is drawn anew before the first seal, and found where somebody has signed
// it.
#include "engine/pdf/plain.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/profiles.h"
#include "tests/engine/signed_document.h"

#include <cmath>

namespace {

using Objects = std::map<int, std::string>;

std::string bytes(const std::string &digits)
{
    std::string all;
    for (size_t i = 0; i < digits.size(); i += 2)
        all += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    return all;
}

// How many drawings aren't plain, and how many other things.
std::pair<int, int> countOdd(const std::string &path)
{
    const TestContext ctx;
    pdf_document *pdf = pdf_open_document(ctx, path.c_str());
    kw_pdf_oddities odd;
    kw_pdf_find_odd(ctx, pdf, &odd);
    pdf_drop_document(ctx, pdf);
    const long drawings = std::count_if(
        odd.begin(), odd.end(), [](const kw_pdf_odd &one) { return one.drawing; });
    return { int(drawings), int(odd.size()) - int(drawings) };
}

// Beside the seal.
std::string looksOf(kwpw_document *doc, bool on_paper = false)
{
    std::string all;
    for (int y = 5; y < 80; y += 9)
        for (int x = 5; x < 80; x += 9)
            all += (on_paper ? printedColorAt(doc, 1, x, y) : colorAt(doc, 1, x, y)) + (x < 77 ? " " : "\n");
    return all;
}

// A page of 210 by 297 mm, whose upper left corner counts.
std::string pageWith(const std::string &resources, const std::string &drawing, Objects objects = {},
    const std::string &entries = "", const std::string &catalog = "")
{
    static int count = 0;
    objects.emplace(
        3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>" + entries + ">>");
    objects.emplace(4, pdfStream("", drawing));
    return writeFile("page" + std::to_string(++count) + ".pdf",
        revisedPdf(readFile(PdfFile({ "1 g" }, 210, 297, catalog).name), objects));
}

const std::string box = " 0 620 220 222 re f ", function = "/FunctionType 2/Domain[0 1]/N 1",
                  image = "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8",
                  show = "220 0 0 222 0 620 cm /I Do",
                  letters = "<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/FirstChar "
                            "97/LastChar "
                            "97/Widths[9]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>";

} // namespace

TEST(Plain, PagesStandBelowOurSeals)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    std::string hairs = "0 w";
    for (int i = 0; i < 1100; ++i)
        hairs += " 0 " + std::to_string(620 + i / 10.) + " m 220 " + std::to_string(620 + i / 10.) + " l S";
    const std::string inks = "[/Separation/Black/DeviceGray<<" + function + "/C0[1]/C1[1]>>]",
                      jpeg = bytes("ffd8ffe000104a46494600010100000100010000ffdb004300"
                          + std::string(128, 'f')
                          + "ffc0000b080010000801011100ffc400150001010000000000000000000000000000"
                            "0003ffc40014100100000000000000000000000000000000ffda0008010100003f0098ffd9"),
                      chance = bytes(
                          "01000401000101010252000101010abe02a70f8bc012aa1100000000000022000201010211"
                          "0e0c17fa180c1816ef06fa180727060e");
    const struct {
        const char *what;
        std::string path;
        bool varies = false; // in this very window: nobody knows what was seen
    } cases[] = {
        { "a letter that is drawn by chance",
            pageWith("/Font<</F 5 0 R>>", "BT /F 200 Tf 9 640 Td (A) Tj ET",
                { { 5,
                      "<</Type/Font/Subtype/Type1/BaseFont/R/FirstChar 65/LastChar "
                      "65/Widths[1000]/FontDescriptor 6 0 R>>" },
                    { 6, "<</Type/FontDescriptor/FontName/R/Flags 32/FontFile3 7 0 R>>" },
                    { 7, pdfStream("/Subtype/Type1C", chance) } }),
            true },
        { "letters that draw with what their page has",
            pageWith("/Font<</F 5 0 R>>/ExtGState<</G<</ca .5>>>>", "BT /F 20 Tf 9 640 Td (a) Tj ET",
                { { 5, letters + ">>" }, { 6, pdfStream("", "9 0 d0 /G gs 0 0 9 9 re f") } }) },
        { "colours that stand for gray",
            pageWith(
                "/ColorSpace<</DefaultGray[/DeviceN[/Spot]/DeviceGray<<" + function + "/C0[1]/C1[0]>>]>>",
                "0 g" + box) },
        { "a colour between two of a list",
            pageWith("/ColorSpace<</C[/Indexed/DeviceGray 1<00ff>]>>", "/C cs .6 sc" + box) },
        { "a narrow colour within a gradient",
            pageWith("/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 220 "
                     "0]/Function<</FunctionType 3/Domain"
                     "[0 1]/Bounds[.5 .5001]/Encode[0 1 0 1 0 1]/Functions[<<"
                    + function + "/C0[1]/C1[1]>><<" + function + "/C0[0]/C1[0]>><<" + function
                    + "/C0[1]/C1[1]>>]>>>>>>",
                "0 620 220 222 re W n /S sh") },
        { "a stencil that turns what it says",
            pageWith("/XObject<</I 5 0 R>>", show,
                { { 5,
                    pdfStream("/Subtype/Image/ImageMask true/Width 8/Height 1/Decode[0 .4]", "\x0f") } }) },
        { "a photo of another size",
            pageWith("/XObject<</I 5 0 R>>", show,
                { { 5,
                    pdfStream("/Subtype/Image/ColorSpace/DeviceGray/BitsPerComponent 8/Width 8/Height "
                              "8/Filter/DCTDecode",
                        jpeg) } }) },
        { "a broken profile",
            pageWith("/ColorSpace<</C[/ICCBased 5 0 R]>>", "/C cs 0 sc" + box,
                { { 5, pdfStream("/N 1/Alternate/DeviceGray", "9") } }) },
        { "an odd white",
            pageWith("/ColorSpace<</C[/Lab<</WhitePoint[.2 1 .2]>>]>>", "/C cs 50 0 0 sc" + box) },
        { "black ink that is white here",
            pageWith("/ColorSpace<</C" + inks + ">>", "0 g" + box + "/C cs 1 sc 20 640 99 99 re f") },
        { "white that lets the ink below through",
            pageWith(
                "/ExtGState<</G<</op true/OPM 1>>>>", "0 g" + box + "/G gs 0 0 0 0 k 20 640 99 99 re f") },
        { "unseen letters that are drawings",
            pageWith("/Font<</F 5 0 R>>", "3 Tr BT /F 20 Tf 9 640 Td (a) Tj ET",
                { { 5, letters + "/Resources<<>>>>" }, { 6, pdfStream("", "9 0 d0 0 0 9 9 re f") } }) },
        { "letters beyond their box",
            pageWith("/Font<</F 5 0 R>>", "BT /F 5 Tf 9 640 Td (a) Tj ET",
                { { 5, letters + "/Resources<<>>>>" },
                    { 6, pdfStream("", "9 0 0 0 1 1 d1 0 0 40 40 re f") } }),
            true },
        { "a pattern with colours of its own",
            pageWith("/Pattern<</P 5 0 R>>/ColorSpace<</C[/Pattern/DeviceGray]>>", "/C cs 0 /P scn" + box,
                { { 5,
                    pdfStream("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep "
                              "99/Resources<<>>",
                        "1 0 0 rg 0 0 99 99 re f") } }) },
        { "lines without width", pageWith("", hairs) },
        { "a font that leads nowhere", pageWith("/Font<</F 9 0 R>>", "BT /F 99 Tf 9 640 Td (a) Tj ET") },
        { "a pattern whose resources lead nowhere",
            pageWith("/Pattern<</P 5 0 R>>/ExtGState<</G<</ca .5>>>>", "/Pattern cs /P scn" + box,
                { { 5,
                    pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep "
                              "99/Resources 9 0 R",
                        "/G gs 0 0 99 99 re f") } }),
            true },
        { "two fonts in one",
            pageWith("/Font<</F<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[5 0 "
                     "R 5 0 R]>>>>",
                "BT /F 99 Tf 9 640 Td <0041> Tj ET",
                { { 5,
                    "<</Type/Font/Subtype/CIDFontType2/BaseFont/Helvetica/CIDSystemInfo<</Registry(Adobe)/"
                    "Ordering(Identity)/Supplement 0>>>>" } }),
            true },
        { "a layer on the screen alone",
            pageWith("/Properties<</L 5 0 R>>", "/OC /L BDC 0 g" + box + "EMC",
                { { 5, "<</Type/OCG/Name(a)/Usage<</View<</ViewState/ON>>/Print<</PrintState/OFF>>>>>>" } },
                "",
                "/OCProperties<</OCGs[5 0 R]/D<</AS[<</Event/Print/Category[/Print]/OCGs[5 0 R]>>]>>>>") },
    };
    for (const auto &each : cases) {
        EXPECT_EQ(countOdd(each.path), std::make_pair(1, 0)) << each.what;
        Signed document(each.path);
        EXPECT_EQ(kwpw_find_two_faced_page(document), 0) << each.what;
        const kwpw_result result = document.sign(provider);
        EXPECT_EQ(result != KWPW_OK, each.varies) << each.what << document.message();
        if (result != KWPW_OK)
            continue;
        const std::string sealed = document.save("sealed.pdf");
        EXPECT_EQ(countOdd(sealed), std::make_pair(0, 0)) << each.what;
        EXPECT_EQ(document.verify(provider), "0") << each.what;
        EXPECT_EQ(looksOf(document), looksOf(Signed(each.path))) << each.what;
        EXPECT_EQ(looksOf(document, true), looksOf(document)) << each.what;
    }
}

TEST(Plain, ShowsByItselfWhatPagesShow)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    for (const std::string entry : { "/Collection<<>>", "/NeedsRendering true/AcroForm<</Fields[]/XFA[]>>",
             "/OpenAction<</S/ResetForm>>", "/OpenAction<</S/ImportData/F(a)>>",
             "/OpenAction<</S/GoTo/D[3 0 R/Fit]/Next<</S/GoToR/F(a)/D[0/Fit]>>>>",
             "/ViewerPreferences<</PrintArea/TrimBox>>" }) {
        Signed document(pageWith("", "0 g" + box, {}, "", entry));
        EXPECT_EQ(kwpw_find_two_faced_page(document), 1) << entry;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << entry;
        EXPECT_EQ(document.verify(provider), "partly") << entry;
    }
    Signed usual(pageWith("", "0 g" + box, {}, "",
        "/OpenAction[3 0 R/Fit]/ViewerPreferences<</PrintArea/CropBox/PrintScaling/None>>"));
    EXPECT_EQ(kwpw_find_two_faced_page(usual), 0);
}
