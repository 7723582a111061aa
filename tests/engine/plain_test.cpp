// What others could draw otherwise is drawn anew before the first seal, and found where somebody has signed
// it.
#include "engine/fitz/picture_profile.h"
#include "engine/pdf/drawn_anew.h"
#include "engine/pdf/plain.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/signed_pdf.h"

#include <algorithm>
#include <filesystem>

namespace {

using Objects = std::map<int, std::string>;

// Writes PDF and OFD files, many of which hold something that readers may show differently, and
// follows them through finding, signing, saving and verifying. pageWith builds a PDF page around
// one drawing, countOdd counts what is found in a saved file, and looksOf with difference compare
// how a page looks at a hundred points. Signing may draw such a page anew, so the tests note its
// looks beforehand or open the untouched file again. Where a file already bears another's
// signature, or the doubt lies outside the drawings, the codes of verify tell what became of it.
std::string bytes(const std::string &digits)
{
    std::string all;
    // Takes two hex digits for a byte, so "ffd8" gives two bytes. An odd digit at the end would
    // become a byte by itself, and stoi throws where a pair doesn't begin with a digit.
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
    kwpw_page *page = kwpw_load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    if (on_paper)
        pixmap = kwpw_get_page_print_pixmap(doc, 1, 0, nullptr, 0x00f, 96, 96, 100, nullptr, 0);
    else
        EXPECT_EQ(kwpw_get_page_pixmap(page, &pixmap), KWPW_OK);
    const fz_pixmap *const pixels = kwpw_pixels(pixmap);
    std::string all;
    // Takes the first component of 10 by 10 pixels, at 20, 50 and so on to 290, so a case has to
    // differ in that component to count. The points stay within the 293 by 296 pixels that box
    // fills at 96 an inch.
    for (int y = 20; y < 300; y += 30)
        for (int x = 20; x < 300; x += 30)
            all += char(pixels->samples[y * pixels->stride + x * pixels->n]);
    kwpw_drop_pixmap(doc, pixmap);
    kwpw_drop_page(page);
    return all;
}

// Of the place where they differ most.
int difference(const std::string &a, const std::string &b)
{
    // 256 lies above the 255 that two bytes can differ by, so lists of unequal length fail at the
    // limits used here and skip the loop.
    int most = a.size() == b.size() ? 0 : 256;
    for (size_t i = 0; i < a.size() && most < 256; ++i)
        most = std::max(most, std::abs(int((unsigned char)a[i]) - int((unsigned char)b[i])));
    return most;
}

// A page of 210 by 297 mm, whose upper left corner counts.
std::string pageWith(const std::string &resources, const std::string &drawing, Objects objects = {},
    const std::string &entries = "", const std::string &catalog = "")
{
    // Numbers the files of a run, because the tables below build their pages before the first one
    // is opened; one name would leave them with the last.
    static int count = 0;
    // emplace keeps what is already there, so a caller that passes its own object 3 or 4 wins over
    // these. The page of NoTextGoesOnInTheNextPart comes that way; its resources then have to
    // stand in that object, as the argument goes unused.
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

// Each case goes the whole way: one odd drawing is found, the seal has it drawn anew, the saved
// file holds nothing odd any more, and it still looks as before, on the screen and on paper. Where
// nobody can tell what was seen, signing has to fail instead.
TEST(Plain, PagesStandBelowOurSeals)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // A width of 0 means the thinnest line a device has, so the shade depends on the device. 1100
    // lines a tenth of a point apart, from 620 to 729.9, put seven or eight of them on a row of
    // pixels, which is 0.75 points high.
    std::string hairs = "0 w";
    for (int i = 0; i < 1100; ++i)
        hairs += " 0 " + std::to_string(620 + i / 10.) + " m 220 " + std::to_string(620 + i / 10.) + " l S";
    // Sixty white lines of that width from 700 to 711.8, drawn over black: nearly four to a row of
    // pixels. Taken thin they tint the black, taken as full pixels they hide it.
    std::string whites = " 1 G 0 w";
    for (int i = 0; i < 60; ++i)
        whites += " 0 " + std::to_string(700 + i / 5.) + " m 220 " + std::to_string(700 + i / 5.) + " l S";
    // Both ends of the function are 1, so whatever the amount of black ink, the gray that stands
    // for it is white. A device that has the ink itself would print it.
    const std::string inks = "[/Separation/Black/DeviceGray<<" + function + "/C0[1]/C1[1]>>]",
                      jpeg = bytes("ffd8ffe000104a46494600010100000100010000ffdb004300"
                          + std::string(128, 'f')
                          + "ffc0000b080010000801011100ffc400150001010000000000000000000000000000"
                            "0003ffc40014100100000000000000000000000000000000ffda0008010100003f0098ffd9"),
                      chance = bytes(
                          "01000401000101010252000101010abe02a70f8bc012aa1100000000000022000201010211"
                          "0e0c17fa180c1816ef06fa180727060e");
    // Many cases lean on numbers that don't fit: codes 48 to 57 need ten widths and get one, a
    // list up to 3 needs four colours and gets one, .6 lies between the entries 0 and 1, cells of
    // 99 repeat after 70 and overlap by 29, and 815 is given the width 900 and then 100. In a case
    // that varies, two drawings by the same program needn't agree, so there is no look to keep.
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
        { "a gray photo that calls itself a coloured one",
            pageWith("/XObject<</I 5 0 R>>", show,
                { { 5,
                    pdfStream("/Subtype/Image/ColorSpace/DeviceRGB/BitsPerComponent 8/Width 8/Height "
                              "16/Filter/DCTDecode",
                        jpeg) } }) },
        { "a packed picture within the drawing",
            pageWith("", "220 0 0 222 0 620 cm BI /W 2/H 1/BPC 8/CS/G/F/AHx ID 10(1> EI") },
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
        { "colours that are mixed as inks elsewhere",
            pageWith("/ExtGState<</G<</BM/Screen>>>>", "0 g" + box + "/G gs .5 g 20 640 99 99 re f") },
        { "curves that have corners elsewhere",
            pageWith("", "100 i 20 640 m 20 840 200 840 200 640 c 200 600 20 600 20 640 c f") },
        { "unseen letters that are drawings",
            pageWith("/Font<</F 5 0 R>>", "3 Tr BT /F 20 Tf 9 640 Td (a) Tj ET",
                { { 5, letters + "/Resources<<>>>>" }, { 6, pdfStream("", "9 0 d0 0 0 9 9 re f") } }) },
        { "a zero that is named as a nine",
            pageWith("/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[48/"
                     "uni0039]>>>>>>",
                "BT /F 200 Tf 9 640 Td (0) Tj ET") },
        { "fewer widths than letters",
            pageWith("/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 48/LastChar 57/Widths"
                     "[900]>>>>",
                "BT /F 99 Tf 9 640 Td (10) Tj ET") },
        { "letters behind those that clip",
            pageWith("/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
                "BT /F 99 Tf 7 Tr 9 640 Td (1) Tj 0 Tr (9) Tj ET" + box) },
        { "letters beyond their box",
            pageWith("/Font<</F 5 0 R>>", "BT /F 5 Tf 9 640 Td (a) Tj ET",
                { { 5, letters + "/Resources<<>>>>" },
                    { 6, pdfStream("", "9 0 0 0 1 1 d1 0 0 40 40 re f") } }) },
        { "a pattern with colours of its own",
            pageWith("/Pattern<</P 5 0 R>>/ColorSpace<</C[/Pattern/DeviceGray]>>", "/C cs 0 /P scn" + box,
                { { 5,
                    pdfStream("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep "
                              "99/Resources<<>>",
                        "1 0 0 rg 0 0 99 99 re f") } }) },
        { "lines without width", pageWith("", hairs) },
        { "a few white ones over an amount", pageWith("", "0 g" + box + whites) },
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
                    "Ordering(Identity)/Supplement 0>>>>" } }) },
        { "dashes below nothing", pageWith("", "[-9 9] 0 d 99 w 0 700 m 220 700 l S") },
        { "dashes without length", pageWith("", "[0 0] 0 d 99 w 0 700 m 220 700 l S") },
        { "a short list of colours",
            pageWith("/ColorSpace<</C[/Indexed/DeviceGray 3<ff>]>>", "/C cs 3 sc" + box) },
        { "a name that means two colours", pageWith("/ColorSpace<</G/DeviceRGB>>", "0 g" + box) },
        { "a form whose letters may be unseen",
            pageWith("/XObject<</X 5 0 R>>", "3 Tr /X Do",
                { { 5, pdfStream("/Subtype/Form/BBox[0 0 600 900]", "0 g" + box) } }) },
        { "a stencil of eight bits",
            pageWith("/XObject<</I 5 0 R>>", show,
                { { 5,
                    pdfStream("/Subtype/Image/ImageMask true/Width 8/Height 1/BitsPerComponent 8",
                        std::string(8, '\x0f')) } }) },
        { "a mask in colours",
            pageWith("/XObject<</I 5 0 R>>", show,
                { { 5, pdfStream(image + "/ColorSpace/DeviceGray/SMask 6 0 R", "1") },
                    { 6, pdfStream(image + "/ColorSpace/DeviceRGB", "\xff\1\1") } }) },
        { "cells that lie above each other",
            pageWith("/Pattern<</P 5 0 R>>", "/Pattern cs /P scn" + box,
                { { 5,
                    pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 70/YStep "
                              "99/Resources<<>>",
                        "1 g 0 0 99 99 re f 0 g 0 0 70 99 re f") } }) },
        { "cells without a step",
            pageWith("/Pattern<</P 5 0 R>>", "/Pattern cs /P scn" + box,
                { { 5,
                    pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 0/YStep "
                              "99/Resources<<>>",
                        "0 g 0 0 50 99 re f") } }) },
        { "cells in whatever colour",
            pageWith("/XObject<</X 5 0 R>>", "1 g /X Do",
                { { 5,
                      pdfStream("/Subtype/Form/BBox[0 0 600 900]/Resources<</Pattern<</P 6 0 R>>>>",
                          "/Pattern cs /P scn" + box) },
                    { 6,
                        pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep "
                                  "99/Resources<<>>",
                            "0 0 50 99 re f") } }) },
        { "a gradient that lacks colours",
            pageWith("/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 220 0]/Function<<"
                    + function + "/C0[0 0]/C1[0 0]>>>>>>",
                "0 620 220 222 re W n /S sh") },
        { "a group where the last thing counts",
            pageWith("/XObject<</X 5 0 R>>", "/X Do",
                { { 5,
                    pdfStream("/Subtype/Form/BBox[0 0 600 900]/Group<</S/Transparency/K true>>",
                        "1 g" + box + "0 g" + box) } }) },
        { "pale ground beside a slip",
            pageWith("/XObject<</X 5 0 R>>/ExtGState<</G<</ca .4>>>>", "0 g 0 0 9 9 re f EX /G gs /X Do",
                { { 5,
                    pdfStream("/Subtype/Form/BBox[0 620 220 842]/Group<</S/Transparency>>",
                        ".7 .8 .1 rg" + box) } }) },
        { "letters by a list of the file's own",
            pageWith("/Font<</F<</Type/Font/Subtype/Type0/BaseFont/A/Encoding 6 0 R/DescendantFonts[5 0 "
                     "R]>>>>",
                "BT /F 99 Tf 9 640 Td <0041> Tj ET",
                { { 5,
                      "<</Type/Font/Subtype/CIDFontType2/BaseFont/Helvetica/CIDSystemInfo<</"
                      "Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>" },
                    { 6,
                        pdfStream("/Type/CMap/CMapName/A/WMode 1",
                            "begincmap 1 begincodespacerange <0000><ffff> endcodespacerange 1 begincidrange "
                            "<0000><ffff> 0 endcidrange endcmap") } }) },
        { "letters by the codes of another list",
            pageWith("/Font<</F<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/GBK-EUC-H/DescendantFonts[5 0 "
                     "R]>>>>",
                "BT /F 99 Tf 9 640 Td (10) Tj ET",
                { { 5,
                    "<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/"
                    "Ordering(Japan1)/Supplement 0>>>>" } }) },
        { "a letter of two widths",
            pageWith("/Font<</F<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/GBK-EUC-H/DescendantFonts[5 0 "
                     "R]>>>>",
                "BT /F 99 Tf 9 640 Td (10) Tj ET",
                { { 5,
                    "<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/"
                    "Ordering(GB1)/Supplement 0>>/W[814[500 900]815 815 100]>>" } }) },
        { "an ink that is calculated",
            pageWith("/ColorSpace<</S[/Separation/Spot/DeviceGray 5 0 R]>>", "/S cs 1 scn" + box,
                { { 5, pdfStream("/FunctionType 4/Domain[0 1]/Range[0 1]", "{3 mul cvi 2 idiv 1 sub}") } }) },
        { "gray by an odd white",
            pageWith("/ColorSpace<</G[/CalGray<</WhitePoint[.1 1 .1]>>]>>", "/G cs .5 sc" + box) },
        { "a gradient beyond its colours",
            pageWith("/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 220 0]/Domain[0 9]/"
                     "Function<</FunctionType 2/N 1/Domain[0 9]/C0[.5]/C1[.5]>>>>>>",
                "/S sh") },
        { "a picture beyond its colours",
            pageWith("/XObject<</I 5 0 R>>", "q 200 0 0 90 9 640 cm /I Do Q",
                { { 5,
                    pdfStream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 2/Decode[0 1]/ColorSpace"
                              "[/Indexed/DeviceGray 3<00ff00ff>]",
                        "0") } }) },
        { "a photo of another size behind much else",
            pageWith("/XObject<</I 5 0 R>>", "q 200 0 0 90 9 640 cm /I Do Q",
                { { 5,
                    pdfStream("/Subtype/Image/Width 8/Height 4/BitsPerComponent 8/ColorSpace/DeviceGray"
                              "/Filter/DCTDecode",
                        jpeg.substr(0, 2) + bytes("ffe5ffff") + std::string(65533, '0')
                            + jpeg.substr(2)) } }) },
        { "a layer by an expression",
            pageWith("/Properties<</L<</Type/OCMD/VE[/Not 5 0 R]>>>>", "/OC /L BDC 0 g" + box + "EMC",
                { { 5, "<</Type/OCG/Name(a)>>" } }, "", "/OCProperties<</OCGs[5 0 R]/D<<>>>>") },
        { "a layer by its use",
            pageWith("/Properties<</L 5 0 R>>", "/OC /L BDC 0 g" + box + "EMC",
                { { 5, "<</Type/OCG/Name(a)/Usage<</View<</ViewState/OFF>>/Print<</PrintState/OFF>>>>>>" } },
                "",
                "/OCProperties<</OCGs[5 0 R]/D<</AS[<</Event/View/Category[/View]/OCGs[5 0 R]>><</Event/Print"
                "/Category[/Print]/OCGs[5 0 R]>>]>>>>") },
        { "a layer on the screen alone",
            pageWith("/Properties<</L 5 0 R>>", "/OC /L BDC 0 g" + box + "EMC",
                { { 5, "<</Type/OCG/Name(a)/Usage<</View<</ViewState/ON>>/Print<</PrintState/OFF>>>>>>" } },
                "",
                "/OCProperties<</OCGs[5 0 R]/D<</AS[<</Event/Print/Category[/Print]/OCGs[5 0 R]>>]>>>>") },
    };
    for (const auto &each : cases) {
        // One finding and no other: a second one would mean that the rest of the page, or the
        // plain file below it, isn't plain either.
        EXPECT_EQ(countOdd(each.path), std::make_pair(1, 0)) << each.what;
        Signed document(each.path);
        EXPECT_EQ(kwpw_find_two_faced_page(document), 0) << each.what;
        const kwpw_result result = document.sign(provider);
        EXPECT_EQ(result != KWPW_OK, each.varies) << each.what << document.message();
        if (result != KWPW_OK) {
            EXPECT_NE(document.message().find("第 1 页"), std::string::npos) << document.message();
            continue;
        }
        const std::string sealed = document.save("sealed.pdf");
        EXPECT_EQ(countOdd(sealed), std::make_pair(0, 0)) << each.what;
        EXPECT_EQ(document.verify(provider), "0") << each.what;
        // Opens the untouched path again for comparison, as signing has changed the document in
        // memory. A sample may be off by 9 of 255, because the new drawing needn't hit the old
        // shades exactly.
        EXPECT_LE(difference(looksOf(document), looksOf(Signed(each.path))), 9) << each.what;
        // Paper against screen after sealing. For the layer that is on the screen alone this means
        // that what was seen at signing is printed from then on, though its file had turned
        // printing off.
        EXPECT_LE(difference(looksOf(document, true), looksOf(document)), 9) << each.what;
    }
}

// As macOS, LibreOffice, Ghostscript and groff write them: nobody wants pictures in place of such pages.
TEST(Plain, PagesOfHonestProgramsKeepTheirDrawing)
{
    // Rises from 0 to 255 over 1365 samples: i = 682 gives 127, and the last, 1364, exactly 255.
    // About five neighbours share a value.
    std::string shades;
    for (int i = 0; i < 1365; ++i)
        shades += char(i * 255 / 1364);
    // Some of these are near enough to the odd cases above to be mistaken for them. A knockout
    // group with a single thing in it has nothing to knock out. In the string, \n and \12 both
    // mean 10 and \1 means 1, and <0 1 0A> holds 1 and 10 too; the codes 48, 50 and 110 that are
    // named as a nine are thus never shown. Reading the escapes as the letters n and 2, or the hex
    // digits one by one, would report them.
    const std::pair<const char *, std::string> cases[] = {
        { "a gradient with more samples than places",
            pageWith("/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 220 0]/Function 5 0 R"
                     ">>>>",
                "0 620 220 222 re W n /S sh",
                { { 5,
                    pdfStream(
                        "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[1365]/BitsPerSample 8", shades) } }) },
        { "a group that knocks out with one thing in it",
            pageWith("/XObject<</X 5 0 R>>/ExtGState<</G<</ca .4>>>>", "/G gs /X Do",
                { { 5,
                    pdfStream("/Subtype/Form/BBox[0 0 600 900]/Group<</S/Transparency/K true>>",
                        "0 g" + box) } }) },
        { "black that overprints",
            pageWith("/ExtGState<</G<</op true/OPM 1>>>>", "/G gs 0 0 0 1 k" + box + ".9 .9 0 rg" + box) },
        { "signs that others stand for",
            pageWith("/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[1/B 10/A"
                     " 48/uni0039 50/uni0039 110/uni0039]>>>>>>",
                "BT /F 99 Tf 9 640 Td (\\n\\12\\1B) Tj <0 1 0A> Tj ET") },
        { "names of dingbats",
            pageWith("/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats/Encoding<</Differences[48/"
                     "a202]>>>>>>",
                "BT /F 99 Tf 9 640 Td (0) Tj ET") },
    };
    for (const auto &[what, path] : cases)
        EXPECT_EQ(countOdd(path), std::make_pair(0, 0)) << what;
}

TEST(Plain, LettersOfOldFontsMayBeDrawnByChance)
{
    // The cipher of Type 1 fonts: a byte is combined with the key's upper half, and the byte that
    // results feeds the next key. The font needs it at two levels, with the key 4330 for a single
    // letter and 55665 for the whole private part around the letters.
    const auto locked = [](const std::string &words, uint16_t key) {
        std::string all;
        // Readers throw away the first four bytes after unlocking, so four zeros go ahead of the
        // words. With 55665 the first comes out as 0x30 ^ 0xd9 = 0xe9, no hex digit, which tells
        // readers that the part is binary.
        for (const char byte : "0000" + words) {
            all += char((unsigned char)byte ^ key >> 8);
            key = uint16_t(((unsigned char)all.back() + key) * 52845 + 22719);
        }
        return all;
    };
    // Writes an entry of the letters' table. The number counts the locked bytes with their four in
    // front: .notdef has 5 bytes of drawing and thus says 9. Exactly one blank may stand between
    // RD and the bytes.
    const auto part = [=](const std::string &name, const std::string &digits) {
        const std::string drawn = locked(bytes(digits), 4330);
        return "/" + name + " " + std::to_string(drawn.size()) + " RD " + drawn + " ND\n";
    };
    // The two fonts of the loop differ in this piece alone, so when one is reported and the other
    // isn't, it is the piece that counts and not the rest of a font made by hand.
    const std::string begins = "8bfa7c0d", chance = "ef8ba70c100c110c0c";
    for (const std::string &side : { std::string("ef"), chance }) {
        // The part up to eexec is readable, and what follows is locked. Letters are locked first
        // by part and then once more with what surrounds them, so the order of the calls matters.
        const std::string font = "%!PS-AdobeFont-1.0: R\n/FontName /R def\n/FontType 1 def\n"
                                 "/FontMatrix [.001 0 0 .001 0 0] def\n/Encoding StandardEncoding def\n"
                                 "/FontBBox {0 0 1000 1000} def\ncurrentfile eexec\n"
            + locked("dup /Private 2 dict dup begin\n/BlueValues [] def\n/password 5839 def\n"
                     "2 index /CharStrings 2 dict dup begin\n"
                    + part(".notdef", begins + "0e") + part("A", begins + "8b8b15" + side + "06ef07090e")
                    + "end\nend\nmark currentfile closefile\n",
                55665);
        const std::string path = pageWith("/Font<</F 5 0 R>>", "BT /F 200 Tf 9 640 Td (A) Tj ET",
            { { 5,
                  "<</Type/Font/Subtype/Type1/BaseFont/R/FirstChar 65/LastChar 65/Widths[1000]"
                  "/FontDescriptor 6 0 R>>" },
                { 6, "<</Type/FontDescriptor/FontName/R/Flags 32/FontFile 7 0 R>>" },
                { 7, pdfStream("", font) } });
        EXPECT_EQ(countOdd(path).first, side == chance) << side;
    }
}

// What readers make up for themselves when there is too little, or it is packed by no letter.
TEST(Plain, PicturesHaveAllTheirSamples)
{
    TestProvider provider;
    // Left open for the number of the predictor and the closing brackets. Columns 2 is the
    // picture's width in samples of one byte, so a row unpacks to 2 bytes; from predictor 10 on,
    // one more stands in front and names the row's filter.
    const std::string rows = "/Filter/FlateDecode/DecodeParms<</Columns 2/Predictor ";
    // Two by two gray pixels need 4 bytes. Four as they are and five with a line end behind are
    // enough and stay; three are too few. With predictor 15 the 6 bytes are two rows of 3, which
    // leaves 4. 9 is no predictor that the standard knows, and x lies beyond u, the last digit of
    // ASCII85.
    const struct {
        std::string entries, samples;
        bool stays;
    } cases[] = { { "", std::string(4, '\x10'), true }, { "", std::string(3, '\x10'), false },
        { "/Filter/FlateDecode", packed("\x10\x10\x10\x10\n"), true },
        { "/Filter/FlateDecode", packed("\x10\x10\x10"), false },
        { rows + "15>>", packed("\1\x10\x10\2\x10\x10"), true },
        { rows + "9>>", packed("\1\x10\x10\1\x10\x10"), false },
        { "/Filter/ASCII85Decode", "&-)\\1x~>", false },
        // The same bytes for a reader that looks for a row's filters, and one that doesn't.
        { "/Filter[/FlateDecode]/DecodeParms<</Columns 2/Predictor 15>>", packed("\1\x10\x10\2\x10\x10"),
            false } };
    for (const auto &each : cases) {
        const std::string picture = pdfStream(
            "/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray" + each.entries,
            each.samples);
        Signed document(pageWith("/XObject<</I 5 0 R>>", show, { { 5, picture } }));
        const std::string before = looksOf(document);
        ASSERT_EQ(document.sign(provider), KWPW_OK) << each.entries << document.message();
        const std::string sealed = document.save("sealed.pdf");
        // The object in the saved file is compared byte for byte: a good picture must not be
        // touched, and the others must have been replaced.
        EXPECT_EQ(pdfObject(readFile(sealed), 5) == "\n" + picture + "\n", each.stays) << each.entries;
        EXPECT_LE(difference(looksOf(Signed(sealed)), before), 0) << each.entries;
    }
}

// These entries stand in the catalog, beside the pages, where drawing a page anew changes nothing.
// The document can be sealed all the same, but the doubt stays and verify answers "partly" instead
// of "0".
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
    // The usual forms of such entries: a jump within the file, the crop box as the area to print
    // and no scaling on paper. They must not raise the doubt.
    Signed usual(pageWith("", "0 g" + box, {}, "",
        "/OpenAction[3 0 R/Fit]/ViewerPreferences<</PrintArea/CropBox/PrintScaling/None>>"));
    EXPECT_EQ(kwpw_find_two_faced_page(usual), 0);
}

TEST(Plain, AnnotationsShowTheSameOnPaper)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // looks gives one appearance and states a set with the single name On, so a case decides with
    // AS which it picks: Off and Yes lead to nothing. Both point to object 6.
    const std::string looks = "/AP<</N 6 0 R>>", states = "/AP<</N<</On 6 0 R>>>>",
                      field = "/Subtype/Widget/T(a)/FT";
    // F is a sum of flags: 4 prints the annotation, 8 keeps its size at each zoom, 16 keeps it
    // from turning with the page, so 28 has the three together. Without 4 it is seen on the screen
    // and missing on paper. The first entry must stay the link with the red border, as the loop
    // below knows it by its place.
    const std::string cases[] = { "/Subtype/Link/Border[0 0 1]/C[1 0 0]",
        // The first seal puts these right.
        "/Subtype/Link/Border[0 0 1]/C[1 1 1]", "/Subtype/Link/BS<</W 80>>", "/Subtype/Stamp" + looks,
        "/Subtype/FileAttachment/F 4" + looks, "/Subtype/FreeText/DA(/Helv 99 Tf 0 g)/Contents(9)",
        "/Subtype/Stamp/F 28" + looks, "/Subtype/Stamp/F 4/BM/Multiply" + looks,
        "/Subtype/Watermark/F 4/FixedPrint<<>>" + looks, "/Subtype/Stamp/F 4/Name/Draft" + states,
        "/Subtype/Stamp/F 4/AS/On" + states, field + "/Btn" + states, field + "/Btn/F 4/AS/Off" + states,
        field + "/Btn/F 4/V/Yes/AS/Yes" + states, field + "/Btn/Ff 65536" + looks,
        field + "/Tx/V(9)/DA(/Helv 99 Tf 0 g)", field + "/Sig" + looks,
        // Others draw what they like, and nothing is seen here.
        field + "/Sig/F 4/MK<</BG[0]>>", "/Subtype/Stamp/F 4/AP 7" };
    for (const std::string &entries : cases) {
        Signed document(pageWith("", "0 g 0 620 220 9 re f",
            { { 5, "<</Type/Annot/Rect[9 640 99 740]" + entries + ">>" },
                { 6, pdfStream("/Subtype/Form/BBox[0 0 9 9]", "0 g 0 0 9 7 re f") } },
            "/Rotate 90/Annots[5 0 R]"));
        const std::string before = looksOf(document);
        EXPECT_EQ(kwpw_find_two_faced_page(document), 0) << entries;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << entries << document.message();
        EXPECT_EQ(document.verify(provider), "0") << entries;
        Signed sealed(document.save("sealed.pdf"));
        EXPECT_LE(difference(looksOf(sealed), before), 9) << entries;
        // For the first link the paper isn't compared; 0 takes the place of the difference. The
        // others must print what the screen showed before signing.
        const bool isForClicks = entries == cases[0];
        EXPECT_LE(isForClicks ? 0 : difference(looksOf(sealed, true), before), 9) << entries;
    }
}

TEST(Plain, LettersMayFillTheirBox)
{
    // The letter declares a box from -1 to 1. A width of 2 ends exactly on its edge and passes; 9
    // reaches to 8, where some readers cut the letter off at the box and others draw it whole.
    for (const int size : { 2, 9 }) {
        const std::string path = pageWith("/Font<</F 5 0 R>>", "BT /F 5 Tf 9 640 Td (a) Tj ET",
            { { 5, letters + "/Resources<<>>>>" },
                { 6, pdfStream("", "9 0 -1 -1 1 1 d1 -1 -1 " + std::to_string(size) + " 2 re f") } });
        EXPECT_EQ(countOdd(path).first, size > 2);
    }
}

// Some readers see the gap between the parts as a blank, others as nothing.
TEST(Plain, NoTextGoesOnInTheNextPart)
{
    TestProvider provider;
    // Ends inside an open string. In the first round the same part closes it and the next holds
    // only ET; in the second the string runs on into object 5.
    const std::string begin = "BT /F 99 Tf 9 640 Td (1",
                      font = "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>";
    for (const bool whole : { true, false }) {
        Signed document(pageWith("", begin + (whole ? "0) Tj " : ""),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents[4 0 R 5 0 R]/Resources" + font + ">>" },
                { 5, pdfStream("", whole ? "ET" : "0) Tj ET") } }));
        ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
        const std::string sealed = readFile(document.save("sealed.pdf"));
        // A split between words leaves the drawing as it was; a split within the string has it
        // drawn anew, so its beginning is gone.
        EXPECT_EQ(sealed.find(begin) != sealed.npos, whole);
    }
}

TEST(Plain, PagesThatNothingIsLeftOfHaveTheSizeThatIsShown)
{
    TestProvider provider;
    // The first box has no area, the second lies beyond the page of 595 by 842 points, so neither
    // leaves anything of it. The name hides the box that is drawn elsewhere in these tests.
    for (const std::string box : { "[50 50 50 50]", "[5000 5000 6000 6000]" }) {
        Signed document(pageWith("", "0 g 0 620 220 99 re f", {}, "/CropBox" + box));
        const std::string before = looksOf(document);
        ASSERT_EQ(document.sign(provider), KWPW_OK) << box << document.message();
        const std::string sealed = document.save("sealed.pdf");
        // The page object must not keep the box, since a reader could make something else of it
        // than the size that was shown.
        EXPECT_EQ(pdfObject(readFile(sealed), 3).find(box), std::string::npos) << box;
        EXPECT_LE(difference(looksOf(Signed(sealed)), before), 0) << box;
    }
}

// Others give a pixel to what is hardly there.
TEST(Plain, LittleIsDrawnWhereNothingHasAWidth)
{
    // The matrices add up, so a row stands higher than the one before it: the last of the 40 is at
    // 12 points for 0.3 and at 200 for 5.
    const auto rows = [](float apart, const std::string &row) {
        std::string all;
        for (int i = 0; i < 40; ++i)
            all += " 1 0 0 1 0 " + std::to_string(apart) + " cm " + row;
        return all;
    };
    // At 0.3 points apart two or three rows fall on one pixel of 0.75. Thin areas that close
    // become solid where each gets a full pixel, and so do white lines over what lies below. Five
    // points apart they stay separate, rows one point high cover the ground anyway, and thin black
    // lines are accepted.
    const std::pair<std::string, bool> cases[] = {
        { rows(0.3f, "0 0 99 .01 re f"), false },
        { rows(5, "0 0 99 .01 re f"), true },
        { rows(0.3f, "0 0 99 1 re f"), true },
        { "1 G .01 w" + rows(0.3f, "0 0 m 99 0 l S 9 9 m n"), false },
        { ".01 w" + rows(0.3f, "0 0 m 99 0 l S"), true },
    };
    for (const auto &[drawing, plain] : cases)
        EXPECT_EQ(countOdd(pageWith("", drawing)).first, !plain) << drawing.substr(0, 60);
}

// Slips of honest programs, and what readers take in several ways.
TEST(Plain, WordsAreThoseOfTheStandard)
{
    const std::string box = " 0 0 99 99 re f";
    // Pairs show where the line runs. foo is fine between BX and EX, but not after an EX that
    // nothing opened. A backslash before a line end joins the lines, while two are one backslash
    // and leave a bare line end in the string. A single point that is closed and stroked passes
    // until 1 J gives it round ends. Width beside W names the same thing twice. endstream counts
    // if something is drawn after it, but not within a string.
    const struct {
        std::string drawing;
        bool plain;
    } cases[] = {
        { "q 1 0 0 RG .5 -2. m 9 9 l S BT /F 9 Tf (endstream \\) (Q)) Tj [(a) -1 <6 2>] TJ ET % x\rQ", true },
        { "/P <</MCID 0/A[1 (b)]/B<</C/D>>/E 5 0 R>> BDC /P /N DP EMC [1 2]0 d 0 0 m n", true },
        { "BI /W 9/H 1/BPC 8/CS/G ID endstream EI BX 1 foo EX 9 9 m 1 g 99 9 l S", true },
        { "[1 2] -1 d 9 9 m 99 9 l S W 9 9 30 30 re n" + box, true },
        { "1 g endstream 0 g" + box, false },
        { "1 g 9 endobj 0 g ] } 1 true .5 g" + box, false },
        { "0 1 0 0 rg 1 RG" + box, false },
        { "1 1 1 1 1 1 1 g" + box, false },
        { ",5 g" + box + " <", false },
        { "--1 0.0-3 m 9 9 l S 1.2.3 0 g", false },
        { "/DeviceRGB cs 1 sc" + box + " .5 .5 .5 .5 sc", false },
        { "/F 9 Tf BT (a) (b) Tj <6x1> Tj", false },
        { "/F 9 Tf BT [(a) --1 Tc <62> /F 9 Tf [(c)] null (d)] TJ ET", false },
        { "/F 9 Tf BT 9 9 Td q (a) Tj Q 9 0 Td (b) Tj ET ET", false },
        { "Q W n 9 9 30 30 re Q W 1 g n" + box, false },
        { "9 9 m 1 0 0 1 5 5 cm 40 9 l S 5 5 m 0 g", false },
        { "-9 w 1.5 Tr 9 J 9 9 m 99 99 l S", false },
        { "BI /W 1/H 1/BPC 8/CS/G ID \1 EI/OC /L BDC 9 w", true },
        { "EX 1 foo" + box, false },
        { "EX BT /F 9 Tf 0 Tz 9 9 Td (a) Tj ET", false },
        { "BX 0 g endstream 1 g", true },
        { "9 w 9 9 m h S", true },
        { "/F 9 Tf BT (a\\\rb) Tj (a\\\\) Tj ET", true },
        { "/F 9 Tf BT (a\\\\\rb) Tj ET", false },
        { "9 w 1 J 9 9 m h S", false },
        { "BI /W 1/H 1/BPC 8/CS/G/Width 2 ID \1 EI", false },
        { "/OC <</Type/OCMD>> BDC" + box + " EMC", false },
    };
    const TestContext ctx;
    for (const auto &each : cases) {
        const std::string path = pageWith(
            "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>", each.drawing);
        EXPECT_EQ(countOdd(path).first, !each.plain) << each.drawing;
        // Opened twice from one file: pdf is drawn anew while before stays as it was, and the two
        // are then compared on page 1.
        pdf_document *before = pdf_open_document(ctx, path.c_str()),
                     *pdf = pdf_open_document(ctx, path.c_str());
        kw_pdf_oddities odd;
        kw_pdf_find_odd(ctx, pdf, &odd);
        kw_pdf_draw_anew(ctx, before, pdf, odd, false);
        EXPECT_TRUE(kw_pdf_looks_the_same(ctx, before, pdf, 1)) << each.drawing;
        // Emptied so that the second search starts from nothing; whatever it finds was left or
        // made by drawing anew.
        odd.clear();
        kw_pdf_find_odd(ctx, pdf, &odd);
        EXPECT_TRUE(odd.empty()) << each.drawing;
        pdf_drop_document(ctx, pdf);
        pdf_drop_document(ctx, before);
    }
}

// MuPDF knows 127 bytes of a name.
TEST(Plain, PagesHaveTheNamesOfTheirResources)
{
    TestProvider provider;
    // A slash and 130 letters, 3 more than those 127. A reader that cuts names off and one that
    // doesn't would look for different names, so the long one must be gone from the sealed file.
    // The form must still be found, which red at (9, 9) shows.
    const std::string name = "/" + std::string(127, 'n') + "ame",
                      form = pdfStream(
                          "/Type/XObject/Subtype/Form/BBox[0 0 600 900]", "1 0 0 rg 0 0 600 900 re f");
    Signed document(pageWith("/XObject<<" + name + " 5 0 R>>", name + " Do", { { 5, form } }));
    ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
    EXPECT_EQ(readFile(document.save("sealed.pdf")).find(name), std::string::npos);
    EXPECT_EQ(colorAt(document, 1, 9, 9), "900");
}

// Wherever it is drawn: some programs end it at that word, and show green.
TEST(Plain, DrawingsAreMendedBeforeTheFirstSeal)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // Green first, then the word, then red over the same area. Readers that stop at the word show
    // green, those that pass over it red. The first 36 characters end with the word and its blank,
    // so the page in two parts is cut between the fills.
    const std::string two = "0 1 0 rg 0 0 600 900 re f endstream 1 0 0 rg 0 0 600 900 re f",
                      page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R",
                      form = "/Type/XObject/Subtype/Form/BBox[0 0 600 900]",
                      picture = "/Subtype/Image/Width 9/Height 9/BitsPerComponent 8/ColorSpace/DeviceGray"
                                "/BBox[0 0 600 900]";
    // The objects go over those of a plain file, so a case lists what it changes. Three streams
    // carry Subtype Image although a font, an annotation or a pattern runs them as drawings: the
    // search has to go by how a stream is used, not by what it says of itself.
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
        { "a letter that calls itself a picture",
            { { 3, page + "/Resources<</Font<</F 5 0 R>>>>>>" }, { 4, pdfStream("", "BT /F 1 Tf (a) Tj ET") },
                { 5,
                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 600 900]/FontMatrix[1 0 0 1 0 0]/FirstChar "
                    "97/LastChar 97/Widths[600]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>>" },
                { 6, pdfStream("/Subtype/Image", "600 0 d0 " + two) } } },
        { "a comment",
            { { 3, page + "/Annots[5 0 R]>>" }, { 4, pdfStream("", "") },
                { 5, "<</Type/Annot/Subtype/Stamp/F 4/Rect[0 0 600 900]/AP<</N 6 0 R>>>>" },
                { 6, pdfStream(form, two) } } },
        { "a comment that calls itself a picture",
            { { 3, page + "/Annots[5 0 R]>>" }, { 4, pdfStream("", "") },
                { 5, "<</Type/Annot/Subtype/Stamp/F 4/Rect[0 0 600 900]/AP<</N 6 0 R>>>>" },
                { 6, pdfStream(picture, two) } } },
        { "a pattern that calls itself a picture",
            { { 3, page + "/Resources<</Pattern<</P 5 0 R>>>>>>" },
                { 4, pdfStream("", "/Pattern cs /P scn 0 0 600 900 re f") },
                { 5,
                    pdfStream(picture
                            + "/PatternType 1/PaintType 1/TilingType 1"
                              "/XStep 600/YStep 900/Resources<<>>",
                        two) } } },
    };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    for (const auto &each : cases) {
        const std::string path = writeFile("two.pdf", revisedPdf(readFile(file.name), each.objects));
        EXPECT_EQ(countOdd(path).first, 1) << each.what;
        Signed document(path);
        // The letter is the case in which green is seen here. Whatever the first look was, the
        // sealed file must keep it, even if it is the green one. count comes first because at
        // throws where a case has no object 5, as the first hasn't.
        const char *const seen = each.objects.count(5)
                && each.objects.at(5).find("Type3") != std::string::npos
            ? "090"
            : "900";
        EXPECT_EQ(colorAt(document, 1, 50, 50), seen) << each.what;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << each.what << document.message();
        Signed sealed(document.save("sealed.pdf"));
        EXPECT_EQ(countOdd(testFolder() + "/sealed.pdf").first, 0) << each.what;
        EXPECT_EQ(colorAt(sealed, 1, 50, 50), seen) << each.what;
        EXPECT_EQ(sealed.verify(provider), "0") << each.what;
        // A second seal on the sealed file: nothing may be mended any more, so this shows that the
        // first one left nothing behind.
        ASSERT_EQ(sealed.sign(provider), KWPW_OK) << each.what << sealed.message();
    }
}

TEST(Plain, OtherDataMaySayWhatItLikes)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    // The word has 9 letters, as many as the picture's 9 by 1 pixels need, so here it is gray
    // values and ends nothing.
    const std::string picture
        = pdfStream("/Subtype/Image/Width 9/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "endstream"),
        original = revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>" },
                { 4, pdfStream("", "q 99 0 0 99 0 0 cm /I Do Q") }, { 5, picture } });
    Signed document(writeFile("picture.pdf", original));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    // The saved file begins with the original bytes, unchanged: the seal was appended and no
    // object overwritten in place.
    EXPECT_EQ(readFile(document.save("sealed.pdf")).compare(0, original.size(), original), 0);
    EXPECT_EQ(document.verify(provider), "0");
}

// Then nobody may mend them.
TEST(Plain, SlipsInDrawingsLeaveNoDoubtWhereSomebodyHasSigned)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string folder = testFolder() + "/other";
    std::filesystem::create_directory(folder);
    const std::string command = "cd " + folder
        + " && openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /O=House 2>log";
    ASSERT_EQ(system(command.c_str()), 0);
    const std::pair<const char *, const char *> cases[] = { { "1 g", "0" }, { "(endstream) Tj", "0" },
        { "1 0 0 0 g Q", "0" }, { "1 g endstream 0 g", "0" }, { "1 g endobj 0 g", "0" } };
    for (const auto &[drawing, codes] : cases) {
        // One object is both the annotation and the stream that draws it: AP points to object 6,
        // which has to be the number signedPdf gives this object.
        const std::string stamp = pdfStream( // and its own looks
            "/Type/Annot/Subtype/Stamp/Rect[60 60 70 70]/BBox[0 0 9 9]/AP<</N 6 0 R>>", drawing);
        Signed document(writeFile(
            "signed.pdf", signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr), stamp)));
        EXPECT_EQ(document.verify(provider), codes) << drawing;
        EXPECT_EQ(document.sign(provider) == KWPW_OK, std::string(codes) == "0") << drawing;
    }
    // What stands on the screen alone, or elsewhere at each zoom. The signs of notes say nothing.
    const std::pair<const char *, const char *> annots[] = { { "/FreeText/F 4", "0" },
        { "/FreeText", "partly" }, { "/FreeText/F 12", "partly" }, { "/Text", "0" } };
    // The flags again: 4 prints, 12 prints and keeps its size at each zoom. Without a flag the
    // note stays off the paper.
    for (const auto &[annot, codes] : annots) {
        const std::string note = std::string("<</Type/Annot/Subtype") + annot
            + "/Rect[60 60 90 90]/Contents(9)/DA(/Helv 9 Tf 0 g)>>";
        Signed document(writeFile(
            "signed.pdf", signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr), note)));
        EXPECT_EQ(document.verify(provider), codes) << annot;
    }
    // What asks for a name that is cut off elsewhere finds nothing any more.
    for (const size_t length : { 127, 128 }) {
        // 127 bytes are the longest name that MuPDF keeps whole, so at 128 it is cut. Both files
        // verify, but the longer name makes signing fail, as nobody may rename it below another's
        // signature.
        Signed document(writeFile("signed.pdf",
            signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr),
                "<</" + std::string(length, 'a') + " 1>>")));
        EXPECT_EQ(document.verify(provider), "0");
        EXPECT_EQ(document.sign(provider) == KWPW_OK, length == 127);
    }
}

// What a page names for other reasons moves nothing.
TEST(Plain, PackagesDrawWithValuesThatAllReadAlike)
{
    const auto path = [](const std::string &attributes, const std::string &data) {
        return "<ofd:PathObject ID=\"10\" " + attributes + "><ofd:AbbreviatedData>" + data
            + "</ofd:AbbreviatedData></ofd:PathObject>";
    };
    const auto text = [](const std::string &attributes, const std::string &code) {
        return "<ofd:TextObject ID=\"10\" Boundary=\"9 9 90 9\" Font=\"3\" Size=\"5\" " + attributes
            + "><ofd:TextCode X=\"0\" Y=\"5\" " + code + "</ofd:TextCode></ofd:TextObject>";
    };
    const auto color = [](const std::string &value) {
        return "<ofd:PathObject ID=\"10\" Boundary=\"9 9 9 9\" Fill=\"true\"><ofd:FillColor " + value
            + "/><ofd:AbbreviatedData>M 0 0 L 9 0 L 9 9 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    // What counts is whether the place on the page can still be told exactly, not how large a
    // number is. Times .00001 the 900000 becomes 9 and does no harm. -1234567890 + 1234567900 is
    // 10, but floats near that size lie 128 apart, so a reader that rounds first lands elsewhere.
    // In the matrix 99999 * 99999 - 99999 * 99999 is 0 after two products of ten digits. The
    // palette in the resources has the entries 0 and 1, so the index 2 is missing.
    const struct {
        const char *what;
        std::string object;
        bool doubtful;
    } cases[] = {
        { "a link with a long number",
            "<ofd:PathObject ID=\"10\" Boundary=\"9 9 9 9\"><ofd:Actions><ofd:Action "
            "Event=\"CLICK\"><ofd:URI "
            "URI=\"http://a/?t=20240101123456\"/></ofd:Action></ofd:Actions><ofd:AbbreviatedData>M 0 0 L 9 9"
            "</ofd:AbbreviatedData></ofd:PathObject>",
            false },
        { "a small number with an exponent",
            path("Boundary=\"9 9 9 9\" LineWidth=\"1.0E-4\"", "M 0 1.0E-4 L 9 9"), false },
        { "a line that ends far away", path("Boundary=\"9 9 9 9\"", "M 0 0 L 123456789 9"), true },
        { "large units", path("Boundary=\"9 9 9 9\" CTM=\".00001 0 0 .00001 0 0\"", "M 0 0 L 900000 900000"),
            false },
        { "a place that cancels out", path("Boundary=\"-1234567890 9 9 9\"", "M 1234567900 0 L 1234567909 9"),
            true },
        { "the same by a matrix",
            path("Boundary=\"9 9 9 9\" CTM=\"99999 99998 -99999 -99998 0 0\"", "M 99999 99999 L 99998 99998"),
            true },
        { "offsets as programs write them",
            text("HScale=\".8\" CharDirection=\"90\"", "DeltaX=\"G3,2.5 g 2 1\">900"), false },
        { "letters without width", text("HScale=\"0\"", "DeltaX=\"3\">90"), true },
        { "letters that lean", text("CharDirection=\"45\"", "DeltaX=\"3\">90"), true },
        { "a number of offsets below 0", text("", "DeltaX=\"g -1 3 3\">900"), true },
        { "a text in two pieces", text("", "DeltaX=\"3 3\">9<!-- -->00"), true },
        { "a text that is marked as such", text("", "DeltaX=\"3 3\"><![CDATA[900]]>"), false },
        { "a command with more numbers", path("Boundary=\"9 9 9 9\"", "M 0 0 L 5 5 9 9"), true },
        { "a command that lacks one", path("Boundary=\"9 9 9 9\"", "M 0 0 L 5 L 9 9"), true },
        { "a path that begins nowhere", path("Boundary=\"9 9 9 9\"", "L 5 5 L 9 9"), true },
        { "an end of lines that nobody knows", path("Boundary=\"9 9 9 9\" Cap=\"round\"", "M 0 0 L 9 9"),
            true },
        { "a block that is not shown",
            "<ofd:PageBlock ID=\"9\" Visible=\"false\">" + path("Boundary=\"9 9 9 9\"", "M 0 0 L 9 9")
                + "</ofd:PageBlock>",
            true },
        { "red", color("Value=\"255 0 0\""), false },
        { "one number for a colour", color("Value=\"0\""), true },
        { "a colour of a palette", color("ColorSpace=\"6\" Index=\"1\""), false },
        { "one that it lacks", color("ColorSpace=\"6\" Index=\"2\""), true },
        { "two colours for one", color("ColorSpace=\"6\" Index=\"1\" Value=\"255 0 0\""), true },
        { "a colour space that is not there", color("ColorSpace=\"7\" Value=\"255 0 0\""), true },
    };
    TestProvider provider;
    for (const auto &each : cases) {
        PackageBuilder package;
        package.commonData = "<ofd:PublicRes>Res.xml</ofd:PublicRes>";
        package.part("Doc_0/Res.xml",
            PackageBuilder::root("Res")
                + "<ofd:ColorSpaces><ofd:ColorSpace ID=\"6\" Type=\"GRAY\"><ofd:Palette><ofd:CV>0</ofd:CV>"
                  "<ofd:CV>99</ofd:CV></ofd:Palette></ofd:ColorSpace></ofd:ColorSpaces><ofd:Fonts><ofd:Font "
                  "ID=\"3\" FontName=\"宋体\"/></ofd:Fonts></ofd:Res>");
        Signed document(package.page(each.object).file("far.ofd"));
        // Asked before signing. The doubt doesn't stop the seal, it lowers what verify says of it
        // from 0 to partly.
        EXPECT_EQ(kwpw_get_sealing_doubt(document) != nullptr, each.doubtful) << each.what;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << each.what;
        EXPECT_EQ(document.verify(provider), each.doubtful ? "partly" : "0") << each.what;
    }
}

TEST(Plain, AnnotationsKeepTheirSizeOnThePage)
{
    // Left open behind the last attribute, so that a flag can follow; looks closes the tag.
    const std::string annot = "<ofd:Annot ID=\"30\" Type=\"Stamp\" Creator=\"a\" LastModDate=\"2024-01-01\"";
    const std::string looks = "><ofd:Appearance Boundary=\"9 9 9 9\"><ofd:PathObject ID=\"31\" Boundary=\"0 "
                              "0 9 9\">"
                              "<ofd:AbbreviatedData>M 0 0 L 9 "
                              "9</ofd:AbbreviatedData></ofd:PathObject></ofd:Appearance></ofd:Annot>";
    TestProvider provider;
    // A flag that is missing and one that says false mean the same; true makes the size or the
    // angle depend on how the page is shown.
    for (const std::string flag : { "", " NoZoom=\"false\"", " NoZoom=\"true\"", " NoRotate=\"true\"" }) {
        PackageBuilder package;
        package.annotations(annot + flag + looks);
        Signed document(package.page("").file("annot.ofd"));
        ASSERT_EQ(document.sign(provider), KWPW_OK) << flag;
        EXPECT_EQ(document.verify(provider), flag.find("true") != std::string::npos ? "partly" : "0") << flag;
    }
}

// Browsers show later pictures, and darker ones, where a printer gets the first.
TEST(Plain, PicturesOfPackagesStandStill)
{
    const TestContext ctx;
    // Both checks have to agree: the second is asked only about files that the first lets through,
    // so a picture that the first turns down would never count as moving.
    const auto moves = [&](const std::string &bytes) {
        fz_buffer *file = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size());
        const bool found = kw_may_bring_profile(ctx, file) && kw_picture_moves(ctx, file);
        fz_drop_buffer(ctx, file);
        return found;
    };
    const std::string png = squarePicture(255, 0, 0);
    // 33 bytes are the signature of 8 and the header chunk of 25, so the part goes right behind
    // that header. The letters sum. fill the four bytes of checksum that a chunk ends with.
    const auto with = [&](const std::string &part) { return std::string(png).insert(33, part + "sum."); };
    EXPECT_FALSE(moves(png));
    // acTL announces an animation, here of two frames. The length 16 is given because of the zeros
    // inside: 4 bytes of size, 4 of name and 8 of data.
    EXPECT_TRUE(moves(with(std::string("\0\0\0\10acTL\0\0\0\2\0\0\0\0", 16))));
    // gAMA holds 100000 times the exponent: 0xb18f is 45455, the usual 1 / 2.2.
    EXPECT_FALSE(moves(with(std::string("\0\0\0\4gAMA\0\0\xb1\x8f", 12))));
    // 0x07d0 is 2000, an exponent of .02, which readers that follow it show quite differently from
    // those that don't.
    EXPECT_TRUE(moves(with(std::string("\0\0\0\4gAMA\0\0\7\xd0", 12))));
    const std::string head = std::string("GIF89a\1\0\1\0\x80\0\0", 13) + "blackw",
                      picture = std::string(",\0\0\0\0\1\0\1\0\0\2\2D\1\0", 15);
    // The zeros behind the end mark don't count as another picture; a second picture before it
    // does, even without a delay.
    EXPECT_FALSE(moves(head + picture + ";" + std::string(12, '\0')));
    EXPECT_TRUE(moves(head + picture + picture + ";" + std::string(12, '\0')));
}
