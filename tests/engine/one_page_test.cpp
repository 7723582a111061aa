// Screen, paper and files show one page.
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/places.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/plain.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

#include <cmath>
#include <cstring>

namespace {

// Draws small pages, renders them through the engine and compares how dark they are, or the colour
// of single pixels, with worked-out figures. In the fixture, a test hands a content stream to
// draw(), which writes a PDF and opens it; darkness() or colour() then reads the document opened
// last, so the drawing has to come first. A few tests open packages or convert to them, and
// compare these with the PDF. Others go straight to MuPDF, where a display list, two documents in
// one context or the doubts about a page are the subject.
const std::string picture = "/Type/XObject/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray/Width "
                            "1/Height 1";

// Only draw() sets name, so it still leads back to the PDF after a test has opened a package with
// open().
class OnePage : public TableTest {
protected:
    // One of 10 by 10 mm, with what the resources name.
    void draw(const std::string &drawing, const std::string &resources = "",
        std::map<int, std::string> objects = {}, const std::string &catalog = "")
    {
        const PdfFile file({ "" }, 10, 10, catalog);
        // Objects 3 and 4, page and content, are set here and replace what a caller passes under
        // these numbers; callers number their own from 5. The new objects are laid over a blank
        // file by revisedPdf().
        objects[3] = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>>>";
        objects[4] = pdfStream("", drawing);
        name = writeFile("page.pdf", revisedPdf(readFile(file.name), objects));
        open(name);
    }
    // How much of the page is black, in hundredths; on paper for 600 dpi. -1: it cannot be read.
    int darkness(float zoom)
    {
        // The first of the four bytes of each pixel is added up. A mean of 255 gives 0 and one of
        // 127.5 gives 50. When rendering fails, count stays 0, which yields -1 and avoids dividing
        // by zero; the page is dropped either way.
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        int64_t light = 0, count = 0;
        if (ops->page_get_custom_pixmap(page, 0, 0, 37, 37, zoom, 0, &pixmap) == KWPW_OK) {
            const unsigned char *samples = ops->pixmap_get_samples(pixmap);
            count = int64_t(ops->pixmap_get_width(pixmap)) * ops->pixmap_get_height(pixmap);
            for (int64_t i = 0; i < count; ++i)
                light += samples[i * 4];
            ops->drop_pixmap(doc, pixmap);
        }
        ops->drop_page(page);
        return count ? int(std::lround(100 - double(light) / double(count) / 2.55)) : -1;
    }
    std::string name;
};

// Rows of 16 pixels as faxes pack them, bit by bit: white, and black.
const std::string white = "101010", black = "001101010000010111", mark = "000000000001";

std::string bytesOf(const std::string &bits)
{
    std::string bytes;
    // A short last group is filled with zeros on the right: "101" becomes 10100000, which is 160.
    // Seven zeros are enough, as the last group has at least one bit.
    for (size_t i = 0; i < bits.size(); i += 8)
        bytes += char(std::stoi((bits.substr(i, 8) + "0000000").substr(0, 8), nullptr, 2));
    return bytes;
}

// The last bits fill a byte.
std::string aligned(std::string bits, const std::string &next)
{
    // The zeros go before next, so that next itself ends on a byte boundary: an empty start and
    // the 12 bits of mark give 4 zeros, then the mark. With an empty next, the bits themselves are
    // filled up to whole bytes.
    while ((bits.size() + next.size()) % 8)
        bits += '0';
    return bits + next;
}

} // namespace

// Office scanners announce what they don't write, and write what they don't announce.
// As phones and scanners store papers: letters looked torn in the window, which draws the part that shows.
TEST_F(OnePage, MixesThePixelsOfTurnedPicturesInItsParts)
{
    const int side = 64;
    std::string pixels;
    // Adding the row makes a chessboard. As 64 is even, i % 2 alone would give every row the same
    // stripes.
    for (int i = 0; i < side * side; ++i)
        pixels += char((i + i / side) % 2 ? 255 : 0);
    draw("0 28 -28 0 28 0 cm /P Do", "/XObject<</P 5 0 R>>",
        { { 5,
            pdfStream(
                "/Type/XObject/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray/Width 64/Height 64",
                pixels) } });
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    // Only a part of the page is drawn. 64 pixels lie on 28 points, about 37 pixels of the screen,
    // so each of these has to mix several. The tolerance admits 38 to 218: a pixel that was merely
    // picked, 0 or 255, fails.
    ASSERT_EQ(ops->page_get_custom_pixmap(page, 2, 2, 32, 10, 1, 0, &pixmap), KWPW_OK);
    for (int i = 0; i < ops->pixmap_get_width(pixmap) * ops->pixmap_get_height(pixmap); ++i)
        ASSERT_NEAR(ops->pixmap_get_samples(pixmap)[i * 4], 128, 90) << i;
    ops->drop_pixmap(doc, pixmap);
    ops->drop_page(page);
}

// The first letter is filled with letters, the second is a red square in the lower right quarter.
TEST_F(OnePage, GoesOnBehindLettersThatAreFilledWithLetters)
{
    // Filling the H runs the pattern, which shows text of its own while the page is still within
    // its text. The square that follows is 36 points wide and starts at 36, so it covers pixels 48
    // to 96 both ways; the two places tested lie just inside opposite corners. It is red because a
    // glyph that starts with d1 takes the colour of the text.
    open(writeFile("filled.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
            { { 3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 72 72]/Contents 4 0 R/Resources 8 0 R>>" },
                { 4,
                    pdfStream("",
                        "BT /Pattern cs /P scn /H 40 Tf 1 0 0 1 2 40 Tm (H) Tj /S 36 Tf 1 0 0 1 36 0 Tm 1 0 "
                        "0 rg "
                        "(a) Tj ET") },
                { 5,
                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a 6 0 "
                    "R>>"
                    "/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[1]>>" },
                { 6, pdfStream("", "1 0 0 0 1 1 d1 0 0 1 1 re f") },
                { 7,
                    pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep "
                              "9/Resources 8 0 R",
                        "BT /S 5 Tf 3 3 Td (a) Tj ET") },
                { 8,
                    "<</Pattern<</P 7 0 R>>/Font<</S 5 0 "
                    "R/H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>" } })));
    kwpw_page *page = ops->load_page(doc, 1);
    for (const auto &[x, y] : { std::pair(50, 50), std::pair(94, 94) })
        EXPECT_EQ(colour(page, x, y), "ff0000") << x;
    ops->drop_page(page);
}

// Slides have bars that end there.
TEST_F(OnePage, HasShadingsUpToItsEdge)
{
    open(writeFile("slide.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 72.6 72]/Contents 4 0 R/Resources<</Shading<</S<<"
                  "/ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 72.5999 0]/Function<</FunctionType 2"
                  "/Domain[0 1]/C0[1 0 0]/C1[1 0 0]/N 1>>>>>>>>>>" },
                { 4, pdfStream("", "/S sh") } })));
    kwpw_page *page = ops->load_page(doc, 1);
    // The page is 72.6 points wide, or 96.8 pixels, so pixel 96 is covered only in part. The
    // shading ends a trifle before the edge and does not extend, yet this last pixel has to be
    // fully red.
    for (int x : { 0, 95, 96 })
        EXPECT_EQ(colour(page, x, 40), "ff0000") << x;
    ops->drop_page(page);
}

// The same 16 rows are packed in three ways: with a mark before and after each row, with marks
// that end on a byte boundary, and with rows that start on one and have no marks. The cases pair
// these with parameters that fit or contradict them, and the picture has to come out alike. Rows
// 0, 4, 8 and 12 are black, about a quarter of it.
TEST_F(OnePage, ShowsFaxes)
{
    std::string marks = mark, whole, filled = aligned("", mark);
    for (int i = 0; i < 16; ++i) {
        const std::string &row = i % 4 ? white : black;
        marks += row + mark;
        filled = aligned(filled + row, mark);
        whole = aligned(whole + row, "");
    }
    std::string damaged = marks;
    // The first mark takes 12 bits, so this blanks the third to the eighth bit of row 0. One black
    // row of four is lost, hence the lower figure for this case; the rows behind it have to
    // survive.
    damaged.replace(mark.size() + 2, 6, "000000"); // in the first black row
    const struct {
        const char *what;
        std::string bits, announced;
        int dark;
    } cases[] = {
        { "marks", marks, "/EndOfLine true", 22 },
        { "marks that nobody announces", marks, "", 22 },
        { "marks, and bytes that are not filled", marks, "/EndOfLine true/EncodedByteAlign true", 22 },
        { "marks that end with a byte", filled, "/EndOfLine true/EncodedByteAlign true", 22 },
        { "marks that end with a byte, which nobody announces", filled, "/EncodedByteAlign true", 22 },
        { "whole bytes", whole, "/EncodedByteAlign true", 22 },
        { "whole bytes without marks", whole, "/EndOfLine true/EncodedByteAlign true", 22 },
        { "a damaged row", damaged, "/EndOfLine true", 17 },
        { "nothing that can be read", std::string(400, '0') + "1", "", -1 },
    };
    for (const auto &one : cases) {
        // Each case is drawn twice, as an object and as a picture within the content, where the
        // data has no object of its own to tell its length. For -1 the tolerance is 0, so that a
        // blank page does not pass as unreadable.
        draw("q 28.35 0 0 28.35 0 0 cm /I Do Q", "/XObject<</I 5 0 R>>",
            { { 5,
                pdfStream("/Type/XObject/Subtype/Image/Width 16/Height 16/BitsPerComponent 1/ColorSpace"
                          "/DeviceGray/Filter/CCITTFaxDecode/DecodeParms<</K 0/Columns 16/Rows 16"
                        + one.announced + ">>",
                    bytesOf(one.bits)) } });
        EXPECT_NEAR(darkness(1), one.dark, one.dark < 0 ? 0 : 2) << one.what;
        draw("q 28.35 0 0 28.35 0 0 cm BI/W 16/H 16/BPC 1/CS/G/F/CCF/DP<</K 0/Columns 16/Rows 16"
            + one.announced + ">>ID " + bytesOf(one.bits) + "\nEI Q");
        EXPECT_NEAR(darkness(1), one.dark, one.dark < 0 ? 0 : 2) << one.what << ", within the page";
    }
}

TEST_F(OnePage, PartsItsTextByLayers)
{
    // Which are hidden does not depend on other configurations.
    const std::string layers = "/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>/Configs[<<>>]>>";
    const struct {
        const char *text, *same;
    } cases[] = {
        { "(I) Tj /OC /L BDC (I) Tj EMC (I) Tj", "[(I) -278 (I)] TJ" },
        { "/OC /L BDC (I) Tj EMC (I) Tj", "[-278 (I)] TJ" },
        { "/T 20 Tf (a) Tj /OC /L BDC (a) Tj EMC", "/T 20 Tf (a) Tj" },
    };
    const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/T 6 0 "
                              "R>>/Properties<</L 5 0 R>>";
    const std::map<int, std::string> objects = { { 5, "<</Type/OCG/Name(L)>>" },
        { 6,
            "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a 7 0 R>>"
            "/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[.5]>>" },
        { 7, pdfStream("", ".5 0 d0 0 0 .4 .8 re f") } };
    for (const auto &one : cases) {
        std::vector<std::string> seen[2];
        for (const bool same : { false, true }) {
            draw("BT /F 20 Tf 2 6 Td " + std::string(same ? one.same : one.text) + " ET", fonts, objects,
                layers);
            kwpw_page *page = ops->load_page(doc, 1);
            // One row of pixels is enough, as it runs through the letters at half their height or
            // so; index 0 holds the layered text and 1 its counterpart.
            for (int x = 0; x < 37; ++x)
                seen[same].push_back(colour(page, x, 20));
            ops->drop_page(page);
        }
        EXPECT_EQ(seen[0], seen[1]) << one.text;
    }
}

// The glyph of font 5 shows text in font 6, whose glyph shows text in font 5 again, eight letters
// each time: without an end, the work would grow eightfold with every level. The outer letter
// fills half of its square, 14.5 of 28.35 points, which is the 51 expected. Inner letters fall on
// the same half or beyond the page.
TEST_F(OnePage, ShowsLettersThatDrawThemselvesOnce)
{
    const auto font = [](const std::string &letter, const std::string &other) {
        return "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a " + letter
            + " 0 R>>/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[1]/Resources<</Font<</T "
            + other + " 0 R>>>>>>";
    };
    const std::string letter = pdfStream("", "1 0 d0 0 0 .5 1 re f BT /T 1 Tf (aaaaaaaa) Tj ET");
    draw("BT /T 29 Tf (a) Tj ET", "/Font<</T 5 0 R>>",
        { { 5, font("7", "6") }, { 6, font("8", "5") }, { 7, letter }, { 8, letter } });
    EXPECT_NEAR(darkness(1), 51, 3);
}

// Many light lines of no width worth naming would hide what lies below on the screen, and not on paper.
TEST_F(OnePage, IsAsDarkAtEveryZoom)
{
    // All four start with a black ground, then switch to white. A line .02 wide every .1 points
    // covers a fifth, which leaves 80. The strips are .1 high and meet without gaps, so nothing
    // black may shine through between them.
    std::string lines = "0 g 0 0 99 99 re f 1 G 1 g ", bars = lines, pictures = lines, strips = lines;
    for (int i = 0; i < 300; ++i) {
        const std::string y = std::to_string(i * .1);
        lines += ".02 w 0 " + y + " m 99 " + y + " l S ";
        bars += "0 " + y + " 99 .02 re f ";
        pictures += "q 99 0 0 .02 0 " + y + " cm /I Do Q ";
        strips += "q 99 0 0 .1 0 " + y + " cm /I Do Q ";
    }
    const std::string cell = "/Pattern cs /P scn 0 0 99 99 re f";
    std::string letters = "BT /T 2 Tf 2 TL 0 28.5 Td ";
    for (int i = 0; i < 15; ++i)
        letters += "(aaaaaaaaaaaaaaa) ' ";
    std::string pale = "/Pale gs BT /H 35 Tf ";
    for (int i = 0; i < 99; ++i)
        pale += "1 0 0 1 0 0 Tm (M) Tj ";
    // Letters within one BT and ET count as a single shape by default. Mixed one by one, 99
    // letters at .03 would leave .97 to the power of 99, about .05 of the light; as one shape they
    // hardly darken the page. The long picture has two pixels of 400 points each and starts at
    // -386, so its edge lies at 14, the middle of the page, and must not be smeared across it.
    const struct {
        const char *what;
        std::string drawing, cell;
        int dark;
    } cases[] = {
        { "pale letters above each other", pale + "ET", "", 1 },
        { "the edge of a long pixel", "800 0 0 99 -386 0 cm BI/W 2/H 1/CS/G/BPC 8/F/AHx ID FF00> EI", "", 50 },
        { "lines", lines, "", 80 },
        { "thin rectangles", bars, "", 80 },
        { "flat pictures", pictures, "", 80 },
        { "a picture in strips", strips, "", 0 },
        { "letters that are pictures", letters + "ET", "", 50 },
        { "a pattern", cell, "0 0 1 1 re f", 100 },
        { "half a pattern", cell, "0 0 .5 1 re f", 50 },
        { "a pattern of lines", cell, ".25 w .5 0 m .5 1 l S", 22 },
    };
    for (const auto &one : cases) {
        draw(one.drawing,
            "/XObject<</I 5 0 R>>/Pattern<</P 6 0 R>>/ExtGState<</Pale<</ca .03>>>>/Font<</T 7 0 R"
            "/H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
            { { 5, pdfStream(picture, "\xff") },
                { 6,
                    pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 1 1]/XStep 1/YStep 1"
                              "/Matrix[.03 0 0 .03 0 0]/Resources<<>>",
                        one.cell) },
                { 7,
                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a 8 0 R"
                    ">>/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[1]>>" },
                { 8,
                    pdfStream(
                        "", "1 0 0 0 1 1 d1 .5 0 0 1 0 0 cm BI/IM true/W 8/H 1/BPC 1/F/AHx ID 00> EI") } });
        // The pattern cell is .03 points wide, far less than a pixel even at 6.25, so its share of
        // black has to be averaged and not sampled.
        for (const float zoom : { 0.5f, 1.f, 3.f, 6.25f })
            EXPECT_NEAR(darkness(zoom), one.dark, 10) << one.what << " " << zoom;
    }
}

// Shapes that were recorded take no memory: nothing else asks for the time.
TEST_F(OnePage, EndsWithItsTime)
{
    const TestContext ctx;
    const float black = 0;
    fz_display_list *list = fz_new_display_list(ctx, { 0, 0, 50, 50 });
    fz_device *recorder = fz_new_list_device(ctx, list);
    // The list keeps its own packed form of a path, so each can be dropped once it is recorded.
    for (int i = 0; i < 1000; ++i) {
        fz_path *path = fz_new_path(ctx);
        fz_rectto(ctx, path, 1, 1, 9, 9);
        fz_fill_path(
            ctx, recorder, path, 0, fz_identity, fz_device_gray(ctx), &black, 1, fz_default_color_params);
        fz_drop_path(ctx, path);
    }
    fz_close_device(ctx, recorder);
    fz_drop_device(ctx, recorder);

    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_gray(ctx), 50, 50, nullptr, 0);
    fz_device *device = fz_new_draw_device(ctx, fz_identity, pixels);
    fz_cookie cookie = {};
    // With -1 the time is over before the drawing starts. The run may go on for a while until the
    // clock is looked at, but has to stop before half of the 1000 shapes.
    kwpw_begin_time_limit(&cookie, -1);
    fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, &cookie);
    EXPECT_TRUE(kwpw_end_time_limit());
    EXPECT_LT(cookie.progress, 500);
    fz_close_device(ctx, device);
    fz_drop_device(ctx, device);
    fz_drop_pixmap(ctx, pixels);
    fz_drop_display_list(ctx, list);
}

// The low frequencies say white, and the pixels gray: the others are cut off at white.
TEST_F(OnePage, SaysWhatThePixelsOfAPhotoSay)
{
    const auto part = [](const std::string &mark, const std::string &content) {
        // The length counts its own two bytes, high byte first, so 64 bytes of content give 66.
        // The braces matter: they make a string of these two characters, while parentheses would
        // mean no copies of the second. The high byte is fixed at 0, so content may have 253 bytes
        // at most.
        return "\xff" + mark + std::string{ 0, char(content.size() + 2) } + content;
    };
    const std::string zeros(14, '\0');
    std::string bits = "0100"
                       "0111110";
    // 1024 pixels each way are 128 blocks of 8, and the first block is written above, so the count
    // starts at 1. No more than five ones ever follow each other, so no byte becomes ff, which
    // would need a zero stuffed behind it.
    for (int i = 1; i < 128 * 128; ++i)
        bits += "10"
                "0111110";
    const std::string photo = "\xff\xd8" + part("\xdb", std::string(1, '\0') + std::string(64, '\xff'))
        + part("\xc0", std::string("\x08\4\0\4\0\x01\x01\x11\0", 9))
        + part("\xc4", std::string("\0\x01\x01", 3) + zeros + std::string("\x03\0", 2))
        + part("\xc4", std::string("\x10\x01\x01", 3) + zeros + std::string("\x04\0", 2))
        + part("\xda", std::string("\x01\x01\0\0\x3f\0", 6)) + bytesOf(bits) + "\xff\xd9";
    draw("28.35 0 0 28.35 0 0 cm /I Do", "/XObject<</I 5 0 R>>",
        { { 5,
            pdfStream("/Subtype/Image/Width 1024/Height 1024/BitsPerComponent "
                      "8/ColorSpace/DeviceGray/Filter/DCTDecode",
                photo) } });
    // Here about 27 pixels of the photo fall on one of the screen, which invites decoding from the
    // low frequencies alone; that would come out white, near 0. The small size goes first, since a
    // full decoding that was kept would hide this.
    EXPECT_NEAR(darkness(1), 44, 5); // MuPDF keeps what it has decoded for larger sizes
    EXPECT_NEAR(darkness(8), 44, 5);
}

TEST_F(OnePage, HasDashesThatBeginBeforeTheirLine)
{
    draw("29 w [7 7] -7 d 0 14 m 28 14 l S");
    EXPECT_NEAR(darkness(4), 50, 3);
    open(PackageBuilder()
             .page("<ofd:PathObject ID=\"9\" Boundary=\"0 0 10 10\" LineWidth=\"30\" DashPattern=\"2.5 2.5\" "
                   "DashOffset=\"-2.5\"><ofd:AbbreviatedData>M 0 5 L 10 "
                   "5</ofd:AbbreviatedData></ofd:PathObject>")
             .file("dashes.ofd"));
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 5, 10) + colour(page, 14, 10), "ffffff000000");
    ops->drop_page(page);
}

// A dash and its gap take 6 points, so the long line has 1.5 billion dashes and the shorter one
// 1.5 million, nearly all of them off the page. The first has to fail as a whole, the second has
// to be drawn. Conversion has to report the failure, too, and not write a package with a line cut
// short.
TEST_F(OnePage, EndsWithItsDashes)
{
    draw("[3] 0 d 5 w 0 5 m 9000000000 5 l S");
    EXPECT_EQ(darkness(1), -1) << "nobody sees a part of it only";
    draw("[3] 0 d 5 w 0 5 m 9000000 5 l S");
    EXPECT_GT(darkness(1), 5);
    // A package has a picture of what lies below and is mixed with it.
    draw("0 9 99 9 re f /M gs [3] 0 d 5 w 0 5 m 9000000000 5 l S", "/ExtGState<</M<</BM/Multiply>>>>");
    EXPECT_NE(ops->document_convert(doc, (testFolder() + "/dashes.ofd").c_str(), "ofd", 1), KWPW_OK);
}

// Browsers write them so. Pictures cover whole pixels.
TEST_F(OnePage, LeavesNoLineRoundWhatAMaskTakesAway)
{
    // The function turns the mask round: where the group paints, 1 becomes 0 and the picture
    // vanishes. Both cover the same square, whose edges fall within pixels. Softening the edge of
    // the mask while the picture fills whole pixels would leave a dark rim.
    draw("/H gs 20.3 0 0 20.3 3.4 3.4 cm /P Do",
        "/XObject<</P 5 0 R>>/ExtGState<</H<</SMask<</S/Alpha/G 6 0 R/TR<</FunctionType 2/Domain[0 1]/C0[1]"
        "/C1[0]/N 1>>>>>>>>",
        { { 5, pdfStream(picture, std::string(1, 0)) },
            { 6,
                pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Group<</S/Transparency>>",
                    "3.4 3.4 20.3 20.3 re f") } });
    EXPECT_EQ(darkness(1), 0);
}

// The length claims 99 bytes, but the stream is empty. If it were believed, the only pixel would
// take its grey from the line break behind it: 10 of 255, a darkness of 96.
TEST_F(OnePage, ShowsNothingThatStandsBehindTheEndOfAStream)
{
    draw("99 0 0 99 0 0 cm /P Do", "/XObject<</P 5 0 R>>",
        { { 5, "<<" + picture + "/Length 99>>stream\n\nendstream" } });
    EXPECT_EQ(darkness(1), 0);
}

TEST_F(OnePage, HasHatchingAsLightInPackages)
{
    draw("/Pattern cs /P scn 0 0 99 99 re f", "/Pattern<</P 5 0 R>>",
        { { 5,
            pdfStream(
                "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 .8 .8]/XStep .8/YStep .8/Resources<<>>",
                ".1 w .4 0 m .4 1 l S") } });
    const std::string package = testFolder() + "/hatching.ofd";
    ASSERT_EQ(ops->document_convert(doc, package.c_str(), "ofd", 1), KWPW_OK);
    for (const float zoom : { 0.5f, 1.f, 3.f }) {
        // draw() left its file in name, and opening the package did not change that, so both are
        // opened in turn for each zoom.
        open(name);
        const int dark = darkness(zoom);
        open(package);
        EXPECT_NEAR(darkness(zoom), dark, 5) << zoom;
    }
}

// Some programs mean the thinnest line there is: it was nowhere to be seen, but in a package.
TEST_F(OnePage, ShowsLinesOfNextToNoWidth)
{
    std::string lines = ".001 w ";
    for (int y = 0; y < 30; y += 3)
        lines += "0 " + std::to_string(y) + ".5 m 99 " + std::to_string(y) + ".5 l S ";
    draw(lines);
    // A line that is kept one pixel wide covers a smaller share of the page as the zoom grows, so
    // the bound falls with it: 4 at half size, 0.5 at four times.
    for (const float zoom : { 0.5f, 1.f, 2.f, 4.f })
        EXPECT_GT(darkness(zoom), 2 / zoom) << zoom;
}

// Whether it is written as one or as many.
TEST_F(OnePage, IsCoveredByAThinLineThatWindsOverIt)
{
    // It is one path of 1000 strokes that cross the page in turn, each .03 higher, up to 30
    // points. At a width of .1 neighbours overlap, so hardly any white may remain.
    std::string lines = ".1 w 0 0 m ";
    for (int i = 0; i < 1000; ++i)
        lines += (i % 2 ? "0 " : "99 ") + std::to_string(i * 0.03) + " l ";
    draw(lines + "S");
    EXPECT_GT(darkness(1), 90);
}

// It was not there until one had zoomed in: each such line has a pixel at any zoom.
TEST_F(OnePage, ShowsHatchingOfLinesWithoutWidth)
{
    draw("/Pattern cs /P scn 0 0 99 99 re f", "/Pattern<</P 5 0 R>>",
        { { 5,
            pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 3 3]/XStep 3/YStep 3/Resources<<>>",
                "0 w 1.5 0 m 1.5 3 l S") } });
    // A line every 3 points is one every 4 pixels at zoom 1: a pixel for each gives 25, above the
    // bound of 20. At zoom 4 it is one in 16, or 6.25, against 5.
    for (const float zoom : { 0.5f, 1.f, 2.f, 4.f })
        EXPECT_GT(darkness(zoom), 20 / zoom) << zoom;
}

// By which it says what a wall is made of: at first sight of a large plan all of it was level.
TEST_F(OnePage, KeepsTheDirectionOfHatching)
{
    // The cell holds a level line, and the matrix turns it. Level lines change the shade only down
    // the page, upright ones only across, slanted ones both ways. An even grey would fail all
    // three.
    const struct {
        const char *matrix;
        bool across, down; // where the shade changes
    } cases[] = { { "1 0 0 1", false, true }, { "0 1 -1 0", true, false }, { ".7 .7 -.7 .7", true, true } };
    for (const auto &one : cases) {
        draw("/Pattern cs /P scn 0 0 99 99 re f", "/Pattern<</P 5 0 R>>",
            { { 5,
                pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 4 4]/XStep 4/YStep 4/Matrix["
                        + std::string(one.matrix) + " 0 0]/Resources<<>>",
                    "1 w 0 2 m 4 2 l S") } });
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        ASSERT_EQ(ops->page_get_custom_pixmap(page, 0, 0, 37, 37, 1, 0, &pixmap), KWPW_OK);
        const unsigned char *samples = ops->pixmap_get_samples(pixmap);
        const int width = ops->pixmap_get_width(pixmap);
        // Walks ten pixels from column 10, row 10: a step of 1 goes along the row, a step of width
        // goes down. Lines are 4 points apart, about 5.3 pixels, so ten pixels take in more than
        // one whole period.
        const auto changes = [&](int step) {
            int darkest = 255, lightest = 0;
            for (int i = 0; i < 10; ++i) {
                const int light = samples[(10 * width + 10 + i * step) * 4];
                darkest = std::min(darkest, light);
                lightest = std::max(lightest, light);
            }
            return lightest - darkest > 40;
        };
        EXPECT_EQ(changes(1), one.across) << one.matrix;
        EXPECT_EQ(changes(width), one.down) << one.matrix;
        ops->drop_pixmap(doc, pixmap);
        ops->drop_page(page);
    }
}

// What is painted with a pattern clips what follows, too.
TEST_F(OnePage, KeepsAClipThatAPatternFills)
{
    const std::string pattern = pdfStream(
        "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 3 3]/XStep 3/YStep 3/Resources<<>>",
        "1 g 0 0 1 1 re f");
    // The pattern is white, so what is dark comes from the black fill behind it, which the clip
    // holds to 14 of about 28 points. With "n" nothing is painted and the clip alone is tested.
    for (const char *paint : { "f", "B", "n" }) {
        draw("/Pattern cs /P scn 0 0 14 30 re W " + std::string(paint) + " 0 g 0 0 99 99 re f",
            "/Pattern<</P 5 0 R>>", { { 5, pattern } });
        EXPECT_NEAR(darkness(1), 50, 3) << paint;
    }
}

// Two documents may have other patterns under one number, as one that was signed and its copy.
TEST(Patterns, BelongToTheirDocument)
{
    const TestContext ctx;
    const PdfFile blank({ "" }, 10, 10);
    // All three files use number 5 for the pattern and share one context, and so its store. A tile
    // kept under the number alone would show black in the second file, or white in the third.
    for (const char *grey : { "0", "1", "0" }) {
        const std::string file = writeFile("pattern.pdf",
            revisedPdf(readFile(blank.name),
                { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 5 0 R>>>>>>" },
                    { 4, pdfStream("", "/Pattern cs /P scn 0 0 99 99 re f") },
                    { 5,
                        pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 3 3]/XStep 3/YStep 3"
                                  "/Resources<<>>",
                            std::string(grey) + " g 0 0 3 3 re f") } }));
        fz_document *document = fz_open_document(ctx, file.c_str());
        fz_pixmap *pixels = fz_new_pixmap_from_page_number(
            ctx, document, 0, fz_identity, fz_device_gray(ctx), 0);
        EXPECT_EQ(pixels->samples[pixels->stride * 9 + 9], *grey == '0' ? 0 : 255);
        fz_drop_pixmap(ctx, pixels);
        fz_drop_document(ctx, document);
    }
}

// A large number is no proof by itself: it may be scaled down to a near place, stand in a string
// or a comment, or just end a long line. The cases that count shift the page by a huge amount and
// draw as far out to make up for it. In the second, the picture data is an open bracket, which
// must not be read as the start of a string that swallows the rest.
TEST_F(OnePage, NamesNoPlacesThatAreFarAway)
{
    const struct {
        const char *drawing;
        bool far;
    } cases[] = {
        { "1 0 0 1 -1234567890 0 cm 1234567900 5 m 1234567910 9 l S", true },
        { "BI /W 1/H 1/BPC 8/CS/G ID ( EI 1 0 0 1 -1234567890 0 cm 1234567900 5 m 1234567910 9 l S", true },
        { ".0001 0 0 .0001 0 0 cm 12345678 5 m 12345679 9 l S", false }, // as spreadsheets write them
        { "0 0 m 1234567890 5 l S", false },
        { "BT (1234567890) Tj <1234567890> Tj ET % 1234567890", false },
    };
    const TestContext ctx;
    for (const auto &one : cases) {
        draw(one.drawing);
        std::string rows; // of one byte each, behind the way in which it was predicted
        for (const char *letter = one.drawing; *letter; ++letter)
            rows += { '\0', *letter };
        // The same content is packed with a predictor and takes the place of object 4, so each
        // drawing is judged both plain and compressed, with the same result.
        const std::string predicted = writeFile("predicted.pdf",
            revisedPdf(readFile(name),
                { { 4, pdfStream("/Filter/FlateDecode/DP<</Predictor 12/Columns 1>>", packed(rows)) } }));
        for (const std::string &each : { name, predicted }) {
            fz_stream *file = kw_open_steady_file(ctx, each.c_str());
            pdf_document *pdf = pdf_open_document_with_stream(ctx, file);
            kw_findings found;
            EXPECT_EQ(kw_pdf_doubt_pages(ctx, pdf, true, &found), one.far) << one.drawing;
            pdf_drop_document(ctx, pdf);
            fz_drop_stream(ctx, file);
        }
    }
}

// The page paints red once it has drawn something that leaves its own path behind.
TEST(OneDrawing, EndsWithItsPath)
{
    const std::string font
        = "<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/FirstChar 97"
          "/LastChar 97/Widths[9]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>>",
        page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>/Font<</F "
               "7 0 R>>>>>>",
        original = readFile(PdfFile({ "1 1 1 rg" }, 210, 297).name);
    // The form, or the glyph, ends with a path it never painted, a clip it never applied, or both.
    // A path left over would be filled red along with the small square in the corner; a clip left
    // over would cut the large red fill down to that corner, or to nothing.
    for (const std::string drawn : { "/X Do", "BT /F 1 Tf (a) Tj ET" })
        for (const auto &[left, painted, color] : { std::tuple{ "0 0 600 900 re", "0 0 9 9 re f", "999" },
                 { "0 0 9 9 re W", "0 0 600 900 re f", "900" }, { "W", "0 0 600 900 re f", "900" } }) {
            Signed document(writeFile("left.pdf",
                revisedPdf(original,
                    { { 3, page }, { 4, pdfStream("", drawn + " 1 0 0 rg " + painted) },
                        { 5, pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 600 900]", left) },
                        { 6, pdfStream("", std::string("9 0 d0 ") + left) }, { 7, font } })));
            // The place lies outside the 9 by 9 corner, so "999", white, shows that the old path
            // is gone, and "900", red, that no clip remained.
            EXPECT_EQ(colorAt(document, 1, 50, 50), color) << drawn << ": " << left;
        }
}
