// PDF documents look as in other readers: colours, and the borders that MuPDF leaves out.
#include "tests/engine/pdf_file.h"
#include "tests/engine/picture.h"
#include "tests/engine/profiles.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

#include <tiffio.h>

namespace {

// A profile that takes red for blue and blue for red.
std::string turnedProfile()
{
    // The corners are given in the order red, green, blue, but the first has the place of the
    // usual blue and the last that of the usual red. A pixel ff0000 with this profile is therefore
    // shown as blue, which tells at once whether the profile was used.
    return screenProfile({ { 0.15, 0.06, 1 }, { 0.30, 0.60, 1 }, { 0.64, 0.33, 1 } }, 2.2);
}

// The middle of a blue page on which this is drawn with a colour space C and a picture I of one pixel in it.
std::string seen(const std::string &space, const std::string &drawing, const std::string &pixel = "\xff")
{
    const PdfFile file({ "" }, 10, 10);
    // The drawing finds the space as C, the picture as I, a group in that space as G and two
    // shadings as S and T. The form F names C without having it in its own resources, so it must
    // be found in those of the page. The space may bring further keys for the picture, such as
    // /BitsPerComponent 4/Mask[1 1]; 8 bits are added only if it does not state them. Page and
    // content are replaced by new objects of the same numbers, 3 and 4.
    const std::string text = revisedPdf(readFile(file.name),
        { { 3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ColorSpace<</C " + space
                  + ">>/XObject<</I 8 0 R/F 6 0 R/G 11 0 R>>/Shading<</S<</ShadingType 2/Coords[0 0 9 "
                    "0]/Background[1 0 0]"
                    "/ColorSpace/DeviceRGB/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[1 0 0]/N 1>>>>"
                    "/T<</ShadingType 2/Coords[0 0 9 0]/Extend[true true]/ColorSpace "
                  + space
                  + "/Function<</FunctionType 2/Domain[0 1]/C0[1]/C1[1]/N 1>>>>>>/ExtGState<</H<</ca .5>>>>"
                    "/Pattern<</M<</PatternType 2/Shading 10 0 R>>>>>>>>" },
            { 4, pdfStream("", "0 0 1 rg 0 0 99 99 re f " + drawing) },
            { 6,
                pdfStream(
                    "/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Resources<</ColorSpace<</X/DeviceRGB>>>>",
                    "0 g /C cs 1 scn 0 0 99 99 re f") },
            { 11,
                pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Resources<<>>/Group<</S/Transparency"
                          "/I true/CS "
                        + space + ">>",
                    "1 0 0 rg 0 0 99 99 re f") },
            { 7, pdfStream("/N 3", turnedProfile()) },
            { 9,
                pdfStream(
                    "/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]", "{pop true {1 0 0} {0 1 0} ifelse}") },
            { 8,
                pdfStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace " + space
                        + (space.find("/Bits") == std::string::npos ? "/BitsPerComponent 8" : ""),
                    pixel) },
            { 10, // a green triangle in the corner of a red ground
                pdfStream("/ShadingType 4/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8"
                          "/BitsPerFlag 8/Decode[0 3 0 3 0 1 0 1 0 1]/Background[1 0 0]",
                    std::string("\0\0\0\0\xff\0\0\xff\0\0\xff\0\0\0\xff\0\xff\0", 18)) } });
    std::ofstream(file.name, std::ios::binary) << text;
    return Picture(file.name).at(5, 5);
}

} // namespace

TEST(Colors, LookAsInOtherReaders)
{
    const std::string fill = " 0 0 99 99 re f", picture = "q 99 0 0 99 0 0 cm /I Do Q";
    const std::string red = "/DeviceRGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>]";
    const std::string lab = "[/Lab<</WhitePoint[.9642 1 .8249]/Range[-100 100 -100 100]>>]";
    // seen has one digit from 0 to 9 for red, green and blue. Spot at 1 gives the function's C1,
    // so "900"; None must paint nothing, so the blue ground stays as "009". A gray of .25 with
    // gamma 1 is light, not a code: it is shown as 0.54 of white, so "555". Of the pixel "\x0f"
    // only the first four bits count: colour 0 is red, while in "\x1f" colour 1 is masked and the
    // ground shows.
    const struct {
        std::string space, drawing, seen, pixel;
    } cases[] = {
        { "[/Separation/Spot" + red, "/C cs 1 scn" + fill, "900", "" },
        { "[/Separation/None" + red, "/C cs 1 scn" + fill, "009", "" },
        { "[/Separation/None" + red, "/C CS 1 SCN 50 w 0 14 m 99 14 l S", "009", "" },
        { "[/Separation/None" + red, picture, "009", "\xff" },
        { "[/DeviceN[/None]" + red, "/C cs 1 scn" + fill, "009", "" },
        { "[/Separation/All" + red, "/C cs 1 scn" + fill, "000", "" },
        { "[/Separation/All" + red, "/C cs .5 scn" + fill, "444", "" },
        { "/DeviceCMYK", "1 0 0 0 k" + fill, "068", "" },
        { "/DeviceCMYK", "0 0 0 1 k" + fill, "000", "" },
        { "/DeviceCMYK", picture, "068", std::string("\xff\0\0\0", 4) },
        { lab, "/C cs 50 0 0 scn" + fill, "444", "" },
        { lab, picture, "444", "\x80\x80\x80" },
        { lab, picture, "807", "\x80\xff\x40" },
        { "[/CalGray<</WhitePoint[.9505 1 1.089]/Gamma 1>>]", "/C cs .25 scn" + fill, "555", "" },
        { "[/ICCBased 7 0 R]", "/C cs 1 0 0 scn" + fill, "009", "" },
        { "[/ICCBased 7 0 R]", "/C cs 0 0 1 scn" + fill, "900", "" },
        { "[/ICCBased 7 0 R]", picture, "900", std::string("\0\0\xff", 3) },
        { "[/Indexed[/ICCBased 7 0 R]0<0000ff>]", picture, "900", std::string(1, 0) },
        { "[/Indexed/DeviceRGB 1<ff0000ffff00>]/BitsPerComponent 4/Mask[1 1]", picture, "900", "\x0f" },
        { "[/Indexed/DeviceRGB 1<ff0000ffff00>]/BitsPerComponent 4/Mask[1 1]", picture, "009", "\x1f" },
        { "/DeviceRGB", picture, "999", "" }, // whose data is lost
        { "/DeviceCMYK", picture, "999", "" },
        { "/DeviceRGB", "/S sh", "009", "" },
        { "/DeviceRGB", "/Pattern cs /M scn 5 5 99 99 re f", "900", "" },
        { "/DeviceRGB", "/H gs /Pattern cs /M scn" + fill, "405", "" },
        { "[/Separation/None" + red, "/T sh", "009", "" },
        { "[/Separation/Spot" + red, "/F Do", "900", "" },
        { "/DeviceCMYK", "/G Do", "900", "" },
        { "[/Separation/Spot/DeviceRGB 9 0 R]", "/C cs 1 scn" + fill, "900", "" },
    };
    for (const auto &one : cases)
        EXPECT_EQ(seen(one.space, one.drawing, one.pixel), one.seen) << one.space << one.drawing;
}

TEST(Colors, StayInGroupsWithinGroupsThatKnockOut)
{
    const std::string group = "/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Group<</S/Transparency/I true",
                      pixel = "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace";
    const PdfFile file({ "" }, 10, 10);
    // Each X is looked up in the resources of its own level: page to group 5, which knocks out, to
    // group 6, to the picture 7. This is blue with a mask of 0x80, so over white paper half of red
    // and green is left and blue is full: "449".
    const std::string text = revisedPdf(readFile(file.name),
        { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>>>" },
            { 4, pdfStream("", "/X Do") },
            { 5, pdfStream(group + "/K true>>/Resources<</XObject<</X 6 0 R>>>>", "/X Do") },
            { 6, pdfStream(group + ">>/Resources<</XObject<</X 7 0 R>>>>", "99 0 0 99 0 0 cm /X Do") },
            { 7, pdfStream(pixel + "/DeviceRGB/SMask 8 0 R", std::string("\0\0\xff", 3)) },
            { 8, pdfStream(pixel + "/DeviceGray", "\x80") } });
    std::ofstream(file.name, std::ios::binary) << text;
    EXPECT_EQ(Picture(file.name).at(5, 5), "449");
}

class Photos : public TableTest { };
class ThinLines : public TableTest { };

TEST_F(Photos, BringTheirProfileIntoDocuments)
{
    const std::string png = writeFile("photo.png", rgbPicture(64, 64, { 255, 0, 0 })),
                      photo = testFolder() + "/photo.jpg", profile = turnedProfile();
    ASSERT_EQ(ops->document_convert_file(png.c_str(), photo.c_str(), "", "jpg", 1, nullptr, 0), KWPW_OK);
    // A JPEG segment counts its own two length bytes, then the 14 bytes of the name, its zero and
    // the part numbers 1 of 1, then the profile. It is inserted at 2, right behind the two bytes
    // that open the file. Two bytes hold the length, so a profile of more than 65519 bytes would
    // need several segments.
    const size_t length = profile.size() + 16;
    std::string bytes = readFile(photo);
    bytes.insert(2,
        std::string{ '\xff', '\xe2', char(length >> 8), char(length) } + std::string("ICC_PROFILE\0\1\1", 14)
            + profile);
    writeFile("photo.jpg", bytes);
    EXPECT_EQ(Picture(photo).at(5, 5), "009");
    for (const char *kind : { "pdf", "ofd" }) {
        const std::string made = testFolder() + "/photo." + kind;
        ASSERT_EQ(ops->document_convert_file(photo.c_str(), made.c_str(), "", kind, 1, nullptr, 0), KWPW_OK);
        open(made);
        kwpw_page *page = ops->load_page(doc, 1);
        EXPECT_EQ(colour(page, 20, 20), "0000fe") << kind;
        ops->drop_page(page);
        // The photo has to go into the document byte for byte, with its profile, and not be
        // encoded anew. In a PDF file its bytes are looked for anywhere; in a package each part is
        // compared as a whole, since the archive may have packed it.
        bool kept = readFile(made).find(bytes) != std::string::npos;
        if (!strcmp(kind, "ofd"))
            for (const auto &[name, content] : partsOf(made))
                kept |= content == bytes;
        EXPECT_TRUE(kept) << kind;
    }
}

// Also one that is see-through in places, as pictures of screens are, and one whose head says nothing of it.
TEST_F(Photos, KeepTheirColorsInDocumentsAndOnPaper)
{
    const std::string profile = turnedProfile(), tiff = testFolder() + "/screen.tif";
    std::string png = pngWithProfile(rgbPicture(64, 64, { 255, 0, 0 }), profile);
    // A PNG file starts with 8 bytes of signature and 25 of the head part, so 33 is the first
    // place behind the head. The part names one colour as see-through that no pixel of this red
    // picture has, so the colour expected below stays full.
    png.insert(33, pngPart("tRNS\1\1\1\1\1\1"));

    TIFF *file = TIFFOpen(tiff.c_str(), "w");
    for (const auto &[tag, value] : { std::pair<uint32_t, int>{ TIFFTAG_IMAGEWIDTH, 64 },
             { TIFFTAG_IMAGELENGTH, 64 }, { TIFFTAG_BITSPERSAMPLE, 8 }, { TIFFTAG_SAMPLESPERPIXEL, 3 },
             { TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB } })
        TIFFSetField(file, tag, value);
    // The function takes a variable number of arguments, so nothing converts the count for it: it
    // must be passed as exactly the 32 bits that this tag reads.
    TIFFSetField(file, TIFFTAG_ICCPROFILE, uint32_t(profile.size()), profile.data());
    std::string row;
    for (int i = 0; i < 64; ++i)
        row += std::string("\xff\0\0", 3);
    for (uint32_t y = 0; y < 64; ++y)
        TIFFWriteScanline(file, &row[0], y, 0);
    TIFFClose(file);

    for (const std::string &picture : { writeFile("screen.png", png), tiff }) {
        for (const char *kind : { "pdf", "ofd" }) {
            const std::string made = testFolder() + "/screen." + kind;
            ASSERT_EQ(
                ops->document_convert_file(picture.c_str(), made.c_str(), "", kind, 1, nullptr, 0), KWPW_OK)
                << picture;
            open(made);
            kwpw_page *page = ops->load_page(doc, 1);
            EXPECT_EQ(colour(page, 20, 20), "0000ff") << picture << kind;
            ops->drop_page(page);
        }
        // The same picture also goes the way of print sheets, which get the bytes and not a file's
        // name. The sheet is 72 points or 25.4 mm wide and the picture fills it, so 20 mm lies
        // within.
        const std::string paper = testFolder() + "/paper.pdf", bytes = readFile(picture);
        const float place[4] = { 0, 0, 72, 72 };
        kwpw_sheets *sheets = ops->new_sheets(nullptr, paper.c_str());
        ops->sheets_begin(sheets, 72, 72);
        EXPECT_EQ(ops->sheets_add_picture(sheets, bytes.data(), int(bytes.size()), place), KWPW_OK);
        EXPECT_EQ(ops->sheets_end(sheets, 1), KWPW_OK);
        EXPECT_EQ(Picture(paper).at(20, 20), "009") << picture;
    }
}

// Whose bytes are alike, and whose profiles are not.
TEST_F(Photos, StayTwoInPackages)
{
    const PdfFile file({ "" }, 10, 10);
    const std::string head = "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace",
                      red("\xff\0\0", 3);
    // Both pictures have the one pixel ff0000. I, on the left, has the turned profile and shows
    // blue; J, from 14 points on, has a space whose red corner is the usual green. A package that
    // stored pictures by their bytes alone would give both the same colour. Pixel 5 lies in I, and
    // pixel 30, at 22.5 points, in J.
    writeFile("two.pdf",
        revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R/J 6 0 R>>>>>>" },
                { 4, pdfStream("", "q 14 0 0 28 0 0 cm /I Do Q q 14 0 0 28 14 0 cm /J Do Q") },
                { 5, pdfStream(head + "[/ICCBased 7 0 R]", red) }, { 7, pdfStream("/N 3", turnedProfile()) },
                { 6,
                    pdfStream(head
                            + "[/CalRGB<</WhitePoint[.95 1 1.09]/Matrix[.36 .72 .12 .41 .21 .02 .18 .07 "
                              ".95]>>]",
                        red) } }));
    const std::string made = testFolder() + "/two.ofd";
    ASSERT_EQ(ops->document_convert_file(
                  (testFolder() + "/two.pdf").c_str(), made.c_str(), "", "ofd", 1, nullptr, 0),
        KWPW_OK);
    open(made);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 5, 5), "0000ff");
    EXPECT_EQ(colour(page, 30, 5), "04ff00");
    ops->drop_page(page);
}

TEST_F(ThinLines, ArePaleInDrawingsAndBlackInTables)
{
    for (const bool drawing : { false, true }) {
        const PdfFile file({ "" }, 10, 10);
        const std::string line = std::string(".1 w 0 14 m 99 ") + (drawing ? "34" : "14") + " l S";
        open(writeFile("line.pdf", revisedPdf(readFile(file.name), { { 4, pdfStream("", line) } })));
        kwpw_page *page = ops->load_page(doc, 1);
        // Colours are six hex digits, so the smaller string is the darker gray. The whole column
        // at x = 18 is searched, since the sloping line crosses it at another height than the
        // level one. The level line must come out fully black, the sloping one paler, but with
        // less than c0 of red.
        std::string darkest = "ffffff";
        for (int y = 0; y < 37; ++y)
            darkest = std::min(darkest, colour(page, 18, y));
        ops->drop_page(page);
        EXPECT_EQ(darkest == "000000", !drawing) << darkest;
        EXPECT_LT(darkest, "c0") << "but it is seen";
    }
}

// Of comments without a picture of their own, and of links.
TEST(Borders, LookAsInOtherReaders)
{
    const std::string line = "/Subtype/Line/Rect[0 10 28 18]/L[0 14 28 14]/C[0 0 1]",
                      box = "/Rect[6 6 22 22]/C[0 0 1]";
    // 1.2 mm is 3.4 points, within the first dash of 7, and 3.7 mm is 10.5 points, within the gap
    // behind it; style S is solid, so its D must not count. The left edge of the box is at 6
    // points, or 2.1 mm, and 2.5 mm lies within a border of 4 points inside it. A link's style U
    // has a line at the bottom only, so its left edge stays white.
    const struct {
        std::string annot;
        double x; // mm, in the middle of the page's height
        std::string seen;
    } cases[] = {
        { line + "/BS<</W 6/S/D/D[7 7]>>", 1.2, "009" },
        { line + "/BS<</W 6/S/D/D[7 7]>>", 3.7, "999" },
        { line + "/Border[0 0 6[7 7]]", 3.7, "999" },
        { line + "/BS<</W 6/S/S/D[7 7]>>", 3.7, "009" },
        { "/Subtype/Square" + box + "/BS<</W 0>>", 2.1, "999" },
        { "/Subtype/Square" + box + "/BS<</W 4>>/F 1", 2.5, "009" },
        { "/Subtype/Link" + box + "/BS<</W 4>>", 2.1, "009" },
        { "/Subtype/Link" + box + "/Border[0 0 4]", 2.1, "009" },
        { "/Subtype/Link" + box + "/Border[0 0 0]", 2.1, "999" },
        { "/Subtype/Link" + box + "/Border[0]", 2.1, "999" },
        { "/Subtype/Link" + box + "/BS<</W 4/S/U>>", 2.1, "999" },
        { "/Subtype/Link" + box + "/Border[0 0 4]/F 2", 2.1, "999" },
    };
    for (const auto &one : cases) {
        const PdfFile file({ "1 g" }, 10, 10);
        const std::string text = revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Annots[<</Type/Annot" + one.annot + ">>]>>" } });
        std::ofstream(file.name, std::ios::binary) << text;
        EXPECT_EQ(Picture(file.name).at(one.x, 5), one.seen) << one.annot;
    }
}

TEST(ChineseFonts, NeedNoDescriptor)
{
    // Index 0 is the page whose font lacks a descriptor, index 1 the one that has it. Each is read
    // at 50 by 50 points of the page. The search for black comes before the comparison, because
    // two empty pages would be alike, too.
    std::string seen[2];
    for (const bool described : { false, true }) {
        const PdfFile file({ "" }, 10, 10);
        const std::string font = "<</Type/Font/Subtype/CIDFontType2/BaseFont/SimSun/CIDSystemInfo"
                                 "<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>"
            + std::string(described ? "/FontDescriptor<</Type/FontDescriptor>>" : "") + ">>";
        const std::string text = revisedPdf(readFile(file.name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type0"
                  "/BaseFont/SimSun/Encoding/UniGB-UCS2-H/DescendantFonts["
                      + font + "]>>>>>>>>" },
                { 4, pdfStream("", "BT /F 20 Tf 4 6 Td <7532> Tj ET") } });
        std::ofstream(file.name, std::ios::binary) << text;
        const Picture picture(file.name);
        for (double y = 0.1; y < 10; y += 0.2)
            for (double x = 0.1; x < 10; x += 0.2)
                seen[described] += picture.at(x, y);
    }
    EXPECT_NE(seen[1].find("000"), std::string::npos);
    EXPECT_EQ(seen[0], seen[1]);
}
