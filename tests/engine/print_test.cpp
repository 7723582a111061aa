/*
 * Draws pages through the engine's ops table and checks the results as pixmaps, as bands handed to
 * a printer callback and as new PDF files made of sheets. The fixture opens a small red page
 * before a test starts, and tests that need more write a revised PDF into the test folder and open
 * that instead. A sheet file takes a fixed order of calls: new_sheets, then sheets_begin and what
 * is added for a sheet, then sheets_end. Opening the finished file replaces the document under
 * test, so anything to be compared with the source has to be taken first.
 */
#include "tests/engine/file_content.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

namespace {

// Bits that are joined with | into the flags argument. They go to the engine as plain numbers, so
// a change here changes what the tests ask for.
enum { CONTENT = 0x001, ANNOTS = 0x002, GRAY = 0x010, AT_CORNER = 0x400 };

class Print : public TableTest {
protected:
    // The PDF is a member and thus written while the fixture is built, before SetUp runs.
    void SetUp() override { open(file.name); }
    // "width x height: RRGGBB" with the colour of one pixel; drops the pixmap.
    std::string describe(kwpw_pixmap *pixmap, int x, int y)
    {
        // A request can be answered with no pixmap at all, and that must end here, before the size
        // and samples are asked for.
        if (!pixmap)
            return "nothing";
        const int width = ops->pixmap_get_width(pixmap), components = ops->pixmap_get_components(pixmap);
        // Rows follow each other without padding. With 96 pixels of 4 bytes in a row, the pixel
        // (5, 100) starts at byte (100 * 96 + 5) * 4 = 38420.
        const unsigned char *at = ops->pixmap_get_samples(pixmap) + (y * width + x) * components;
        char text[64];
        // Four components are stored with blue first, so the bytes are printed backwards to read
        // as RRGGBB. For other counts the text says just "gray", which leaves the shade itself
        // unchecked.
        if (components == 4)
            snprintf(text, sizeof text, "%dx%d: %02x%02x%02x", width, ops->pixmap_get_height(pixmap), at[2],
                at[1], at[0]);
        else
            snprintf(text, sizeof text, "%dx%d: gray", width, ops->pixmap_get_height(pixmap));
        // The samples belong to the pixmap, so it may go only after the text has been written.
        ops->drop_pixmap(doc, pixmap);
        return text;
    }
    // Takes the whole of page 1 as raw bytes, so that two documents can be compared pixel for
    // pixel. It counts on a page of one by two inches, which gives 96 x 192 pixels at 96 dpi, and
    // on a pixmap that is not null.
    std::string pixels()
    {
        kwpw_pixmap *paper = ops->get_page_print_pixmap(
            doc, 1, 0, nullptr, CONTENT | ANNOTS, 96, 96, 0, nullptr, 0);
        // The length is given because the samples are full of zero bytes, at which a string made
        // from the bare pointer would stop.
        std::string samples(reinterpret_cast<const char *>(ops->pixmap_get_samples(paper)), 96 * 192 * 4);
        ops->drop_pixmap(doc, paper);
        return samples;
    }
    // One inch wide, two inches high.
    const PdfFile file{ { "1 0 0 rg" }, 25.4, 50.8 };
};

} // namespace

TEST_F(Print, MakesThePicturesThatAPrinterNeeds)
{
    // Areas are left, top, right and bottom at 96 units an inch, so the whole page is 96 x 192 and
    // the first area is its upper inch. The second leaves its height open with -1.
    const float top[4] = { 0, 0, 96, 96 }, half[4] = { 0, 0, 48, -1 };
    // The second resolution is twice the first, yet the sizes expected below follow the first: one
    // by two inches at 300 make 300 x 600, not 300 x 1200.
    const auto print = [&](int turn, const float *area, unsigned flags, float dpi, float zoom,
                           const float *masks) {
        return ops->get_page_print_pixmap(
            doc, 1, turn, area, flags, dpi, 2 * dpi, zoom, masks, masks != nullptr);
    };
    EXPECT_EQ(describe(print(0, nullptr, CONTENT, 300, 0, nullptr), 5, 5), "300x600: ff0000");
    // A quarter turn swaps the sides.
    EXPECT_EQ(describe(print(-90, nullptr, CONTENT, 300, 0, nullptr), 5, 5), "600x300: ff0000");
    // A zoom other than 0 takes the place of the resolution: 96 units at 200 percent make 192
    // pixels, whatever the 300 says.
    EXPECT_EQ(describe(print(0, top, CONTENT, 300, 200, nullptr), 5, 5), "192x192: ff0000");
    // With the height left open the page keeps its proportions: 48 wide makes 96 high.
    EXPECT_EQ(describe(print(0, half, CONTENT, 300, 100, nullptr), 5, 5), "48x96: ff0000");
    // The mask covers the upper inch, rows 0 to 95. Row 5 is therefore white, and row 100 in the
    // next line still shows the page.
    EXPECT_EQ(describe(print(0, nullptr, CONTENT, 96, 0, top), 5, 5), "96x192: ffffff");
    EXPECT_EQ(describe(print(0, nullptr, CONTENT, 96, 0, top), 5, 100), "96x192: ff0000");
    // Without CONTENT there is still a sheet of the full size, but a white one.
    EXPECT_EQ(describe(print(0, nullptr, 0, 96, 0, nullptr), 5, 5), "96x192: ffffff");
    EXPECT_EQ(describe(print(0, nullptr, CONTENT | GRAY, 96, 0, nullptr), 5, 5), "96x192: gray");
    // A million dots an inch would be 1000000 x 2000000 pixels. Such a request has to come back as
    // null and not as a crash.
    EXPECT_EQ(describe(print(0, nullptr, CONTENT, 1e6f, 0, nullptr), 5, 5), "nothing");

    // The reverse of the mask: here just the given area is drawn. Row 95 is the last one inside it
    // and row 100 lies outside. The pixmap is asked for twice because describe drops it.
    kwpw_pixmap *regions = ops->get_page_regions_pixmap(doc, 1, 0, CONTENT, 96, 96, 0, top, 1);
    EXPECT_EQ(describe(regions, 5, 100), "96x192: ffffff");
    regions = ops->get_page_regions_pixmap(doc, 1, 0, CONTENT, 96, 96, 0, top, 1);
    EXPECT_EQ(describe(regions, 5, 95), "96x192: ff0000");
}

// A layer may be meant for paper or for the screen alone. A picture that leaves the document shows what the
// window does.
TEST_F(Print, HasTheLayersThatAreMeantForIt)
{
    // Marks a picture that is meant for a file, for which the layers' View settings count instead
    // of their Print settings.
    const unsigned toFile = 0x1000;
    const struct {
        const char *usage, *window, *paper;
    } cases[] = {
        { "/Print<</PrintState/OFF>>", "ff0000", "ffffff" },
        { "/View<</ViewState/OFF>>", "ffffff", "ff0000" },
    };
    for (const auto &example : cases) {
        // The BDC is left open, so the fill that follows belongs to layer L. The revision below
        // ties that name to object 5 and gives the layer its usage.
        const PdfFile layered({ "/OC /L BDC 1 0 0 rg" }, 25.4, 50.8, "/OCProperties<</OCGs[5 0 R]/D<<>>>>");
        open(writeFile("layers.pdf",
            revisedPdf(readFile(layered.name),
                { { 3, "<</Type/Page/Parent 2 0 R/Resources<</Properties<</L 5 0 R>>>>/Contents 4 0 R>>" },
                    { 5, std::string("<</Type/OCG/Name(a)/Usage<<") + example.usage + ">>>>" } })));
        // Cuts off "96x192: ", which is 8 characters, so that the bare colour can be compared with
        // the table.
        const auto print = [&](unsigned flags) {
            return describe(
                ops->get_page_print_pixmap(doc, 1, 0, nullptr, flags, 96, 192, 0, nullptr, 0), 5, 5)
                .substr(8);
        };
        // The page as the window draws it comes first, then the same page as a picture for a file,
        // which must agree, then the one for paper.
        kwpw_page *page = ops->load_page(doc, 1);
        EXPECT_EQ(colour(page, 5, 5), example.window) << example.usage;
        ops->drop_page(page);
        EXPECT_EQ(print(CONTENT | toFile), example.window) << example.usage;
        EXPECT_EQ(print(CONTENT), example.paper) << example.usage;
    }
}

// Layer 5 is shown, 6 is not.
TEST_F(Print, ShowsWhatTheRulesOfLayersSay)
{
    // Without /P one visible layer is enough. A null in the list is passed over, and an empty list
    // hides nothing. A layer named outside an array decides by itself: 5 is on, so AllOff does not
    // hide it. /VE goes before /OCGs, and its third sample reads as on and (off or not off), which
    // is true.
    const struct {
        const char *rule;
        bool shown;
    } cases[] = {
        { "/OCGs[5 0 R 6 0 R]", true }, { "/OCGs[6 0 R]", false }, { "/OCGs[6 0 R]/P/AllOn", false },
        { "/OCGs[5 0 R]/P/AllOn", true }, { "/OCGs[5 0 R 6 0 R]/P/AllOn", false },
        { "/OCGs[5 0 R 6 0 R]/P/AnyOff", true }, { "/OCGs[5 0 R]/P/AnyOff", false },
        { "/OCGs[5 0 R 6 0 R]/P/AllOff", false }, { "/OCGs[6 0 R null]/P/AllOff", true },
        { "/OCGs[]/P/AnyOff", true }, { "/OCGs 5 0 R/P/AllOff", true },
        { "/OCGs[5 0 R]/VE[/Not 5 0 R]", false }, { "/VE[/And 5 0 R[/Or 6 0 R[/Not 6 0 R]]]", true },
        { "/VE[/Or 6 0 R[/And 5 0 R 6 0 R]]", false }, { "/VE 8 0 R", true }, // names itself for ever
    };
    const PdfFile layered(
        { "/OC /L BDC 1 0 0 rg" }, 25.4, 50.8, "/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]>>>>");
    for (const auto &example : cases) {
        // Both layers bear the name 1, so they can be told apart by their object numbers alone.
        // Object 8 lists itself twice; followed without a limit, it would double the work at each
        // level and not come to an end.
        open(writeFile("rules.pdf",
            revisedPdf(readFile(layered.name),
                { { 3, "<</Type/Page/Parent 2 0 R/Resources<</Properties<</L 7 0 R>>>>/Contents 4 0 R>>" },
                    { 5, "<</Type/OCG/Name(1)>>" }, { 6, "<</Type/OCG/Name(1)>>" },
                    { 7, std::string("<</Type/OCMD") + example.rule + ">>" }, { 8, "[/Or 8 0 R 8 0 R]" } })));
        kwpw_page *page = ops->load_page(doc, 1);
        EXPECT_EQ(colour(page, 5, 5), example.shown ? "ff0000" : "ffffff") << example.rule;
        ops->drop_page(page);
    }
}

// The page of 96 x 192 is fitted into what is left of 2000 x 4400 after margins of 100 and 200 on
// both sides, that is 1800 x 4000. The width decides: 1800 makes 3600 high. Half of the remaining
// 400 goes above, so the picture starts at 200 + 200 = 400 and ends at 4000.
TEST_F(Print, FillsTheSheetInBandsWithoutGaps)
{
    // What the callback notes of the bands it is given. The callback is a plain function pointer
    // and can capture nothing, so this reaches it through the user pointer.
    struct Sheet {
        int left = -1, top = -1, right = 0, bottom = 0, bands = 0;
    } sheet;
    kwpw_print_device device = { 2400, 2400, 2000, 4400, 100, 200, &sheet,
        [](void *user, int x, int y, int width, int height, int, const unsigned char *) {
            Sheet &sheet = *static_cast<Sheet *>(user);
            // The first band sets the corner. Its y is also taken as the bottom so far, which lets
            // the check below hold for it too.
            if (!sheet.bands++) {
                sheet.left = x;
                sheet.top = sheet.bottom = y;
            }
            // A band has to start exactly where the one before ended; a larger y would be a gap, a
            // smaller one an overlap.
            EXPECT_EQ(y, sheet.bottom);
            sheet.right = x + width;
            sheet.bottom = y + height;
            return 0;
        } };
    const int page[4] = { 0, 0, 96, 192 };
    EXPECT_EQ(ops->print_page_dc(doc, 1, &device, 0, page, CONTENT), KWPW_OK);
    // With a single band the check for gaps would say nothing.
    EXPECT_GT(sheet.bands, 1);
    EXPECT_EQ(sheet.left, 100);
    EXPECT_EQ(sheet.top, 400); // 1800 x 3600 in the middle of 1800 x 4000
    EXPECT_EQ(sheet.right, 1900);
    EXPECT_EQ(sheet.bottom, 4000);

    // Anything but 0 from the callback means that the printer failed, and print_page_dc has to
    // pass that on instead of reporting success.
    device.draw_image = [](void *, int, int, int, int, int, const unsigned char *) { return 1; };
    EXPECT_NE(ops->print_page_dc(doc, 1, &device, 0, page, CONTENT | AT_CORNER), KWPW_OK);
}

// An empty sheet is a statement: a page that cannot be read must not come out as one.
TEST_F(Print, RefusesAPageThatCannotBeRead)
{
    PackageBuilder package;
    package.page("");
    // The area is in units of 96 an inch, its place on the sheet in points of 72 an inch, so both
    // are one square inch and the page keeps its size.
    const float page[4] = { 0, 0, 96, 96 }, place[4] = { 0, 0, 72, 72 };
    for (const bool broken : { false, true }) {
        // The second pass puts XML in place of the page whose elements are not closed.
        if (broken)
            package.part("Doc_0/Pages/Page_0/Content.xml", "<ofd:Page><ofd:Content>");
        open(package.file());
        kwpw_sheets *sheets = ops->new_sheets(doc, (testFolder() + "/sheets.pdf").c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
        // Compares failure with broken, so the readable page has to succeed just as the broken one
        // has to fail.
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, CONTENT, 96) != KWPW_OK, broken);
        // A page that was refused does not spoil the file: it can still be finished.
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    }
}

// A large plan comes out on many sheets that are glued together: it is read once, and stands once in the
// file.
TEST_F(Print, ReadsAPageOnceForAllItsPieces)
{
    // The first page is red in its upper inch and blue in its lower one, since PDF counts from the
    // bottom. The second page is green, which would show if a later piece were read from the wrong
    // page.
    const std::string source = writeFile("plan.pdf",
        revisedPdf(readFile(PdfFile({ "", "0 1 0 rg" }, 25.4, 50.8).name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern 9 0 R>>>>" },
                { 4, pdfStream("", "1 0 0 rg 0 72 72 72 re f 0 0 1 rg 0 0 72 72 re f") },
                { 9, "null" } })); // typesetters name lists that they never write
    const std::string path = testFolder() + "/pieces.pdf";
    const float place[4] = { 0, 0, 72, 72 };
    // The bit 0x800 asks for the page as a picture, and then no form may be in the file.
    for (const unsigned asPicture : { 0u, 0x800u }) {
        // Opened afresh in each pass, because the first page is deleted from the document on the
        // way.
        open(source);
        kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
        for (const float top : { 0.f, 96.f }) {
            const float piece[4] = { 0, top, 96, top + 96 };
            EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
            EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, piece, place, CONTENT | asPicture, 96), KWPW_OK);
            // After this page 1 is the green one, so the second piece can come out blue only from
            // what was read for the first.
            if (top == 0) { // whoever changes the page meanwhile: the pieces fit
                EXPECT_EQ(ops->delete_page(doc, 1), KWPW_OK);
            }
        }
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
        const std::string file = readFile(path);
        const size_t form = file.find("/Subtype/Form");
        // A drawing stands in the file as one form that both sheets use. If there is none, form is
        // npos and form + 1 wraps round to 0, so the next line searches the whole file again and
        // still finds nothing.
        EXPECT_EQ(form == file.npos, asPicture != 0);
        EXPECT_EQ(file.find("/Subtype/Form", form + 1), file.npos);
        open(path);
        for (const int sheet : { 1, 2 }) {
            kwpw_page *page = ops->load_page(doc, sheet);
            EXPECT_EQ(colour(page, 40, 40), sheet == 1 ? "ff0000" : "0000ff") << asPicture;
            ops->drop_page(page);
        }
    }
}

// What is drawn in one piece has fonts of its own, which the next sheet may need.
TEST_F(Print, KeepsTheFontsOfDrawingsWithinDrawings)
{
    // Both pages are the same. The opacity of .5 is applied to a form that is a transparency
    // group, so the form has to be painted as one piece, and its font is named in the form's own
    // resources and not in those of the page.
    const std::string page = "<</Type/Page/Parent 2 0 R/Contents 9 0 R/Resources<</XObject<</X 8 0 "
                             "R>>/ExtGState<</G"
                             "<</ca .5>>>>>>>>";
    open(writeFile("groups.pdf",
        revisedPdf(readFile(PdfFile({ "", "" }, 25.4, 25.4, "/OCProperties<</OCGs[7 0 R]/D<<>>>>").name),
            { { 3, page }, { 5, page }, { 7, "<</Type/OCG/Name(Walls)>>" },
                { 8,
                    pdfStream("/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency>>/Resources<</Font<</F "
                              "10 0 R>>>>",
                        "BT /F 20 Tf 9 9 Td (seen) Tj ET") },
                { 9, pdfStream("", "/G gs /X Do") },
                { 10, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" } })));
    const std::string path = testFolder() + "/groups-sheet.pdf";
    const float area[4] = { 0, 0, 96, 96 }, place[4] = { 0, 0, 72, 72 };
    kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
    // Both pages pass through the same kwpw_sheets, so the second needs the font after the group
    // of the first has been finished.
    for (const int number : { 1, 2 }) {
        EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, number, 0, area, place, CONTENT, 96), KWPW_OK);
    }
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
}

// Plans have layers. What these hide, in forms that the page draws, too, is neither on paper nor in the file;
// what comes after it stands where it stood.
TEST_F(Print, LeavesHiddenLayersBehind)
{
    // BT, the font and the position are set inside the hidden part, while "Beside" and ET come
    // after it, so leaving out the whole part would break the text. The ten hidden letters in
    // Courier move the pen by 10 * 5 * 0.6 = 30 points, so "Beside" has to start at 9 + 30 = 39.
    // The form draws the green half and hides a rectangle of its own, and its resources are the
    // very list that names it.
    const std::string source = writeFile("layered.pdf",
        revisedPdf(
            readFile(
                PdfFile({ "" }, 25.4, 50.8, "/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]>>>>").name),
            { { 3, "<</Type/Page/Parent 2 0 R/Resources 7 0 R/Contents 4 0 R/Annots[11 0 R]>>" },
                { 4,
                    pdfStream("",
                        "/OC /On BDC 1 0 0 rg 0 0 36 72 re f EMC /OC /Off BDC 0 0 1 rg 0 0 77 77 re f "
                        "/Span<</ActualText(SecretWord)>>BDC BT /F 5 Tf 9 80 Td (SecretText) Tj EMC EMC "
                        "(Beside) Tj ET /Hidden Do /Form Do") },
                { 5, "<</Type/OCG/Name(Walls)>>" }, { 6, "<</Type/OCG/Name(SecretLayer)>>" },
                { 7,
                    "<</Properties<</On 5 0 R/Off 6 0 R>>/XObject<</Form 8 0 R/Hidden 9 0 R>>"
                    "/Font<</F 10 0 R>>>>" },
                { 8,
                    pdfStream("/Subtype/Form/BBox[0 0 99 99]/Resources 7 0 R",
                        "/OC /Off BDC 77 0 77 77 re f EMC 0 1 0 rg 36 0 36 72 re f") },
                { 9, pdfStream("/Subtype/Form/BBox[0 0 99 99]/OC 6 0 R/Secret true", "0 0 77 77 re f") },
                { 10, "<</Type/Font/Subtype/Type1/BaseFont/Courier>>" },
                { 11, "<</Type/Annot/Subtype/Stamp/F 4/OC 6 0 R/Rect[0 0 72 72]/AP<</N 12 0 R>>>>" },
                { 12, pdfStream("/Subtype/Form/BBox[0 0 9 9]/Secret true", "0 0 9 9 re f") } }));
    open(source);
    const std::string path = testFolder() + "/layered-sheet.pdf";
    const float page[4] = { 0, 0, 96, 192 }, place[4] = { 0, 0, 72, 144 };
    kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
    EXPECT_EQ(ops->sheets_begin(sheets, 72, 144), KWPW_OK);
    EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, CONTENT | ANNOTS, 96), KWPW_OK);
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    // Taken from the source while it is still open, as the measure for the sheet.
    const std::string shown = pixels();
    // Four bytes of a red pixel, blue first, and three of the green one beside it. They meet at 36
    // points, column 48. Finding them shows that the comparison below is not between two empty
    // pages. The length keeps the zero bytes in.
    EXPECT_NE(shown.find(std::string("\0\0\xff\xff\0\xff\0", 7)), shown.npos); // the two halves of the page
    open(path);
    EXPECT_EQ(pixels(), shown);
    // The word marks all that is hidden: the text, its ActualText, the name of the layer, the form
    // and the look of the stamp.
    EXPECT_EQ(contentOf(path).find("Secret"), std::string::npos);
    kwpw_page *sheet = ops->load_page(doc, 1);
    kwpw_text *text = nullptr;
    EXPECT_EQ(ops->page_load_text(sheet, &text), KWPW_OK);
    EXPECT_EQ(ops->text_count_glyphs(sheet, text), 6); // "Beside"
    // The text was loaded from the page and is given back before it.
    ops->page_drop_text(sheet, text);
    ops->drop_page(sheet);
}

// Comments share their pictures and fonts. Looks need not say that they are a form; others on a sheet do.
TEST_F(Print, PutsTheLooksOfCommentsOnSheetsOnce)
{
    // Two stamps fill the left and the right half with the same look, object 7, which has no
    // /Subtype. It draws one picture of a single pixel, whose name /Shared makes its copies in the
    // file countable.
    const std::string stamp = "<</Type/Annot/Subtype/Stamp/F 4/AP<</N 7 0 R>>/Rect";
    open(writeFile("stamps.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
            { { 3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 72 72]/Annots[5 0 R 6 0 R]>>" },
                { 5, stamp + "[0 0 36 72]>>" }, { 6, stamp + "[36 0 72 72]>>" },
                { 7, pdfStream("/BBox[0 0 9 9]/Resources<</XObject<</P 8 0 R>>>>", "9 0 0 9 0 0 cm /P Do") },
                { 8,
                    pdfStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
                              "/Name/Shared",
                        "a") } })));
    const std::string path = testFolder() + "/stamps-sheet.pdf";
    const float page[4] = { 0, 0, 96, 96 }, place[4] = { 0, 0, 72, 72 };
    kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
    EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
    EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, CONTENT | ANNOTS, 96), KWPW_OK);
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    const std::string file = readFile(path);
    const size_t picture = file.find("/Shared");
    EXPECT_NE(picture, file.npos);
    // A second hit would mean that the picture was copied once for each stamp.
    EXPECT_EQ(file.find("/Shared", picture + 1), file.npos);
    open(path);
    kwpw_page *sheet = ops->load_page(doc, 1);
    // The pixel is the letter a, 0x61 in gray, and one point is looked at in each half.
    EXPECT_EQ(colour(sheet, 20, 50), "616161");
    EXPECT_EQ(colour(sheet, 70, 50), "616161");
    ops->drop_page(sheet);
}

// A printer has others than this machine.
TEST_F(Print, BringsTheFontsThatAPageOnlyNames)
{
    open(writeFile("named.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 72 72]/Contents 4 0 R/Resources<</Font<</F 5 0 "
                  "R>>>>"
                  ">>" },
                { 4, pdfStream("", "BT /F 20 Tf 5 30 Td (Ham) Tj ET") },
                { 5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" } })));
    const std::string path = testFolder() + "/named-sheet.pdf";
    const float page[4] = { 0, 0, 96, 96 }, place[4] = { 0, 0, 72, 72 };
    kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
    EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
    EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, CONTENT, 96), KWPW_OK);
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    // The source names Helvetica without bringing it. The search also finds /FontFile2 and
    // /FontFile3, so the kind of font does not matter.
    EXPECT_NE(readFile(path).find("/FontFile"), std::string::npos);
}

// MuPDF takes what unpacks to more than 100 MB for an attack; engineers draw it.
TEST_F(Print, LeavesTheLargestPlanADrawing)
{
    const TestContext ctx;
    // 101 << 20 is 105906176 bytes, just above the limit. Spaces mean nothing in a content stream
    // and pack to very little, so the file stays small and the one fill at the end shows whether
    // the stream was read through.
    const std::string drawing = std::string(101 << 20, ' ') + "1 0 0 rg 0 0 72 144 re f";
    size_t length = 0;
    unsigned char *packed = fz_new_deflated_data(ctx, &length,
        reinterpret_cast<const unsigned char *>(drawing.data()), drawing.size(), FZ_DEFLATE_BEST_SPEED);
    const std::string content(reinterpret_cast<const char *>(packed), length);
    // The packed data belongs to the caller, and content already holds a copy.
    fz_free(ctx, packed);
    open(writeFile(
        "large.pdf", revisedPdf(readFile(file.name), { { 4, pdfStream("/Filter/FlateDecode", content) } })));
    const std::string path = testFolder() + "/large-sheet.pdf";
    const float page[4] = { 0, 0, 96, 192 }, place[4] = { 0, 0, 72, 144 };
    kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
    EXPECT_EQ(ops->sheets_begin(sheets, 72, 144), KWPW_OK);
    EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, CONTENT, 96), KWPW_OK);
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    // A form means that the page stayed a drawing; as a picture it would have none, as the test of
    // the pieces shows.
    EXPECT_NE(readFile(path).find("/Subtype/Form"), std::string::npos);
}

// Smoothing mixes the colour of what cannot be seen into the edge.
TEST_F(Print, PutsPicturesOnSheetsWithoutADarkOutline)
{
    const TestContext ctx;
    fz_pixmap *square = fz_new_pixmap(ctx, fz_device_rgb(ctx), 30, 30, nullptr, 1);
    // Sets all to transparent black, the colour that must not get into the edge.
    fz_clear_pixmap(ctx, square);
    for (int i = 0; i < 30 * 30; ++i)
        if (i % 30 >= 7 && i % 30 < 22 && i / 30 >= 7 && i / 30 < 22)
            square->samples[4 * i] = square->samples[4 * i + 3] = 255;
    const std::string png = textOf(
        ctx, fz_new_buffer_from_pixmap_as_png(ctx, square, fz_default_color_params));
    fz_drop_pixmap(ctx, square);

    const std::string path = testFolder() + "/square.pdf";
    // 30 pixels on 40 points make 4/3 of a point each. The square from pixel 7 to 22 thus lies
    // between about 19.3 and 39.3 points, or 25.8 and 52.4 at 96 pixels an inch: 40 is inside it
    // and 15 in the clear border.
    const float place[4] = { 10, 10, 50, 50 };
    kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
    EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
    EXPECT_EQ(ops->sheets_add_picture(sheets, png.data(), int(png.size()), place), KWPW_OK);
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    open(path);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 40, 40), "ff0000");
    EXPECT_EQ(colour(page, 15, 15), "ffffff");
    // This row runs from the white paper over the border into the square. White and red both have
    // ff as their red part, and so has any mixture of them; a lower value means that black came
    // in.
    for (int x = 13; x < 40; ++x)
        EXPECT_EQ(colour(page, x, 40).substr(0, 2), "ff") << x;
}

// One list of resources for a whole document names the pictures of all its pages. So may that of a form.
TEST_F(Print, TakesOnlyWhatThePageDrawsAsAllRoadsDo)
{
    // Ends in the key /Intent, so that the name put after it serves as a mark to search the file
    // for.
    const std::string picture = "/Subtype/Image/Width 1/Height 1/BitsPerComponent "
                                "8/ColorSpace/DeviceGray/Intent";
    // Page 1 reaches its picture by a detour: it draws Form, which draws Bare, which has no
    // resources and draws First. Whoever strips the shared list has to follow all of that, through
    // names that Bare does not explain itself, and still drop Second.
    const std::string source = writeFile("shared.pdf",
        revisedPdf(readFile(PdfFile({ "", "" }, 50, 50).name),
            { { 2, "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]/MediaBox[0 0 99 99]/Resources 20 0 R>>" },
                { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>" }, { 4, pdfStream("", "/Form Do") },
                { 5, "<</Type/Page/Parent 2 0 R/Contents 6 0 R>>" }, { 6, pdfStream("", "/Second Do") },
                { 20, "<</XObject<</First 21 0 R/Second 22 0 R/Form 23 0 R/Bare 24 0 R>>>>" },
                { 21, pdfStream(picture + "/OfPageOne", "a") },
                { 22, pdfStream(picture + "/OfPageTwo", "b") },
                { 23, pdfStream("/Subtype/Form/BBox[0 0 99 99]/Resources 20 0 R", "/Bare Do") },
                { 24, pdfStream("/Subtype/Form/BBox[0 0 99 99]", "/First Do") } }));
    const std::string path = testFolder() + "/alone.pdf";
    // Each road leaves page 1 alone in the file at path, overwriting the one before.
    const struct {
        const char *name;
        std::function<void()> take;
    } roads[] = {
        { "export",
            [&] { EXPECT_EQ(ops->document_convert_range(doc, path.c_str(), "pdf", 1, "1", 0), KWPW_OK); } },
        { "deletion of the other",
            [&] {
                EXPECT_EQ(ops->delete_page(doc, 2), KWPW_OK);
                EXPECT_EQ(ops->save_document_as(doc, path.c_str()), KWPW_OK);
            } },
        { "print",
            [&] {
                const float page[4] = { 0, 0, 96, 96 }, place[4] = { 0, 0, 72, 72 };
                kwpw_sheets *sheets = ops->new_sheets(doc, path.c_str());
                EXPECT_EQ(ops->sheets_begin(sheets, 72, 72), KWPW_OK);
                EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, CONTENT, 96), KWPW_OK);
                EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
            } },
    };
    for (const auto &road : roads) {
        // The deletion changes the open document, so each road starts from the source again.
        open(source);
        road.take();
        const std::string alone = readFile(path);
        // The picture that is needed has to be there as well; an empty file would pass the second
        // check.
        EXPECT_NE(alone.find("OfPageOne"), alone.npos) << road.name;
        EXPECT_EQ(alone.find("OfPageTwo"), alone.npos) << road.name;
    }
}
