// PDF documents and pictures as OFD packages.
#include "engine/fitz/font_list.h"
#include "engine/fitz/font_subset.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

#include <csignal>
#include <sys/resource.h>

namespace {

std::string object(int number, const std::string &body)
{
    return std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
}

// The length is taken from the string itself, so the content may hold any bytes, zeros included.
std::string stream(const std::string &head, const std::string &content)
{
    return "<<" + head + "/Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream";
}

// A PDF file of pages of 200 by 100 points that share their resources.
std::string pdfFile(const std::vector<std::string> &pages, const std::string &page = "")
{
    const std::string resources = "<</Font<</F 3 0 R/T 4 0 R>>/XObject<</I 6 0 R/S 8 0 R>>"
                                  "/ExtGState<</M<</BM/Multiply>>/S<</BM/Screen>>/H<</ca .5/CA .5>>>>"
                                  "/Pattern<</P 9 0 R>>/Shading<</A 10 0 R>>>>";
    // The file has no table of object positions, only a trailer, so readers must find the objects
    // by searching. This lets the tests replace text and insert objects before "trailer" without
    // correcting any offsets. Picture 6 has 50 light and 49 dark pixels in one row, and its mask 7
    // makes the first 30 opaque and the rest half transparent.
    std::string text = "%PDF-1.7\n" + object(1, "<</Type/Catalog/Pages 2 0 R/Outlines 20 0 R>>")
        + object(3, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>")
        + object(4,
            "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a 5 0 R>>"
            "/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[1]>>")
        + object(5, stream("", "1 0 0 0 1 1 d1 0 0 .8 .8 re f"))
        + object(6,
            stream("/Type/XObject/Subtype/Image/Width 99/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"
                   "/SMask 7 0 R",
                std::string(150, '\xf0') + std::string(147, '\x30')))
        + object(7,
            stream("/Type/XObject/Subtype/Image/Width 99/Height 1/BitsPerComponent 8/ColorSpace"
                   "/DeviceGray",
                std::string(30, '\xff') + std::string(69, '\x80')))
        + object(8, stream("/Type/XObject/Subtype/Image/ImageMask true/Width 8/Height 1", "\xf0"))
        + object(9,
            stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 3 3]/XStep 3/YStep 3/Resources<<>>",
                "1 0 0 rg 0 0 1.5 3 re f"))
        + object(10,
            "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 200 0]/Function<</FunctionType 2/Domain[0 1]"
            "/C0[1 0 0]/C1[0 0 1]/N 1>>>>")
        + object(20, "<</First 21 0 R/Last 21 0 R>>")
        + object(21, "<</Title(Chapter)/Parent 20 0 R/Dest[30 0 R/XYZ 0 80 0]>>");
    std::string kids;
    for (size_t i = 0; i < pages.size(); ++i) {
        // Page i is object 30 + 2i and its content the next one: the first page is 30 with content
        // 31, the second 32 with 33. Links and outlines in the tests name pages by these numbers,
        // and objects added as 40 and up must not meet them, which holds for up to five pages.
        const int number = 30 + 2 * int(i);
        kids += std::to_string(number) + " 0 R ";
        // The keys in page go to each page, and last: where they repeat a key, as a second
        // /Resources does for the fonts with a style, the tests count on the later one.
        text += object(number,
                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Resources" + resources + "/Contents "
                        + std::to_string(number + 1) + " 0 R" + page + ">>")
            + object(number + 1, stream("", pages[i]));
    }
    text += object(2, "<</Type/Pages/Count " + std::to_string(pages.size()) + "/Kids[" + kids + "]>>");
    // Each call writes the same made.pdf. Whoever compares two such files has to draw or read the
    // first before asking for the second.
    return writeFile("made.pdf", text + "trailer<</Root 1 0 R>>\n");
}

// Of those two squares that differ most.
int difference(const std::vector<int> &a, const std::vector<int> &b)
{
    // Pictures of different size count as 999, more than two values of a colour can differ, so a
    // check for a small difference fails and the loop does not start.
    int most = a.size() == b.size() ? 0 : 999;
    for (size_t i = 0; i < a.size() && most < 999; ++i)
        most = std::max(most, abs(a[i] - b[i]));
    return most;
}

// Each conversion of these helpers writes the same target, so a package has to be read before the
// next one is made. Drawing a file or reading its text also opens it as doc, and many tests then
// go on with the pages of doc.
class MakeOfd : public TableTest {
protected:
    std::string convert(const std::string &source)
    {
        EXPECT_EQ(
            ops->document_convert_file(source.c_str(), target.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
        return target;
    }
    std::string makeTemplate(const std::string &form)
    {
        EXPECT_EQ(ops->pdf_form_to_ofd_template(form.c_str(), target.c_str(), nullptr), KWPW_OK);
        return target;
    }
    // The page in squares of 16 pixels, with the middle of the colours in each: what moves by part of a pixel
    // is still the same.
    std::vector<int> squares(const std::string &file, int number)
    {
        // This call also sets width, on which the next line depends. Pixels at the right and lower
        // edge that fill no whole square are left out.
        const std::vector<int> all = pixels(file, number);
        const int side = 16, across = width / side, down = int(all.size()) / 4 / width / side;
        std::vector<int> sums(size_t(across * down) * 4);
        // x counts bytes, four to a pixel. Byte 70 of row 20 is channel 2 of pixel 17, so it adds
        // to the second square of the second row. Each sum is later divided by the 256 pixels of a
        // square.
        for (int y = 0; y < down * side; ++y)
            for (int x = 0; x < across * side * 4; ++x)
                sums[size_t((y / side * across + x / 4 / side) * 4 + x % 4)] += all[size_t(
                    y * width * 4 + x)];
        for (int &sum : sums)
            sum /= side * side;
        return sums;
    }
    std::vector<int> pixels(const std::string &file, int number)
    {
        open(file);
        ops->set_show_params(doc, 2, 0);
        kwpw_page *page = ops->load_page(doc, number);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const unsigned char *samples = ops->pixmap_get_samples(pixmap);
        width = ops->pixmap_get_width(pixmap);
        const size_t count = size_t(width) * size_t(ops->pixmap_get_height(pixmap)) * 4;
        // Copies the samples, four to a pixel, before the pixmap that owns them is dropped.
        const std::vector<int> result(samples, samples + count);
        ops->drop_pixmap(doc, pixmap);
        ops->drop_page(page);
        return result;
    }
    // Gives the text of the whole document, in which each line ends with a line break. The file
    // stays open as doc.
    std::string text(const std::string &file)
    {
        open(file);
        void *bytes = nullptr;
        int length = 0;
        EXPECT_EQ(ops->document_convert_to_buffer(doc, &bytes, &length, "txt", 0, nullptr, 0), KWPW_OK);
        const std::string result(static_cast<char *>(bytes), size_t(length));
        ops->free(bytes);
        return result;
    }
    // Counts the entries whose path holds the name anywhere, so "Content.xml" finds those of pages
    // and of templates alike.
    int partsWith(const std::string &file, const std::string &name)
    {
        const TestContext ctx;
        fz_archive *zip = fz_open_archive(ctx, file.c_str());
        int count = 0;
        for (int i = 0; i < fz_count_archive_entries(ctx, zip); ++i)
            count += std::string(fz_list_archive_entry(ctx, zip, i)).find(name) != std::string::npos;
        fz_drop_archive(ctx, zip);
        return count;
    }
    int width = 0; // of the page drawn last
    const std::string target = testFolder() + "/made.ofd";
};

} // namespace

TEST_F(MakeOfd, LooksLikeTheSource)
{
    std::string longPath = "20 20 m "; // too long to stand with each object that it clips
    for (int i = 0; i < 120; ++i)
        longPath += std::to_string(20 + i % 60) + " " + std::to_string(20 + i / 2) + " l ";
    // Each page shows one way of drawing or a mixture that has to work together, such as drawn
    // letters between those of a font, or a pattern under a blend mode. A failure prints the
    // content of its page, so keep the pages apart rather than joining them.
    const std::vector<std::string> pages = {
        "BT /F 20 Tf 10 60 Td (Plain text) Tj .7 .7 -.7 .7 150 10 Tm (turned) Tj ET",
        "BT /F 40 Tf 2 Tr 1 0 0 RG 2 w 10 30 Td (Lined) Tj ET",
        "BT /T 20 Tf 0 0 1 rg 10 30 Td (aaa) Tj ET",
        "BT /F 40 Tf 9 50 Td (One) Tj /T 20 Tf (a) Tj /F 40 Tf (letter) Tj ET "
        "BT 2 Tr 1 0 0 RG 2 w /F 40 Tf 9 9 Td (lined) Tj /T 20 Tf (a) Tj ET",
        "0 0 1 rg 1 0 0 RG 8 w [20 8 4 8] 5 d 20 20 100 60 re B",
        "10 10 80 80 re " + longPath
            + "W* n 1 0 0 rg 0 0 99 99 re f 0 0 1 rg 50 0 99 50 re f 0 1 0 rg 9 9 9 80 re f "
              "BT /F 20 Tf 10 60 Td (Within) Tj ET",
        "3 0 0 1 0 0 cm 6 w 1 J 10 20 m 50 80 l S",
        "10 10 80 80 re W n 50 50 m 150 50 l 100 95 l h W n 0 1 0 rg 0 0 200 100 re f",
        "q 7 Tr BT /F 60 Tf 5 30 Td (Clip) Tj ET 1 0 0 rg 0 0 200 50 re f 0 0 1 rg 0 50 200 50 re f Q",
        "1 1 0 rg 0 0 200 100 re f q /H gs 100 0 0 80 10 10 cm /I Do Q 0 .5 0 rg q 80 0 0 20 115 40 cm /S Do "
        "Q",
        "0 0 0 rg 0 40 200 20 re f /M gs 1 1 0 rg 50 10 60 80 re f 1 0 0 rg 90 10 60 80 re f",
        "0 .5 0 rg 0 0 200 50 re f /S gs 1 0 0 rg 50 10 60 80 re f", // nothing blends with the paper
        "1 0 0 rg 0 50 200 50 re f /H gs 0 0 1 rg 0 1 0 RG 12 w 20 20 100 60 re B",
        "/Pattern cs /P scn 9 9 180 81 re f",
        "0 .5 0 rg 0 0 200 50 re f /M gs /Pattern cs /P scn 9 9 180 81 re f",
        "/Pattern cs /P scn BT /T 60 Tf 12 16 Td (aa) Tj ET",
        "20 20 160 60 re W n /A sh",
        "/Pattern CS /P SCN 3 0 0 1 0 0 cm 12 w 10 20 m 50 80 l S",
        "0 0 0 1 k 0 0 50 100 re f .2 .7 .1 0 k 50 0 50 100 re f .4 g 100 0 50 100 re f",
    };
    const std::string pdf = pdfFile(pages), ofd = convert(pdf);
    for (size_t i = 0; i < pages.size(); ++i) {
        const std::vector<int> expected = squares(pdf, int(i) + 1), made = squares(ofd, int(i) + 1);
        // A blank page has 255 in each square and would equal another blank one. A value below 200
        // shows that the source was drawn at all before the two are compared. Up to 15 of 255 may
        // then differ in a square's average.
        const int darkest = *std::min_element(expected.begin(), expected.end());
        EXPECT_LT(darkest, 200) << pages[i]; // something is there
        EXPECT_LT(difference(expected, made), 16) << pages[i];
    }
}

// Plans draw most lines so: as strong as they can be at any zoom. They had all but vanished.
TEST_F(MakeOfd, ShowsLinesOfNoWidth)
{
    // Both lines are level at 50 points. The second gets there through a scale of 9 by .1, since
    // 500 * .1 is 50, so a width that is derived from only one direction of the scale would show
    // here.
    const std::vector<std::string> pages = { "0 1 0 RG 0 w 0 50 m 200 50 l S",
        "0 1 0 RG 9 0 0 .1 0 0 cm 0 w 0 500 m 20 500 l S" };
    open(convert(pdfFile(pages)));
    for (size_t i = 0; i < pages.size(); ++i) {
        kwpw_page *page = ops->load_page(doc, int(i) + 1);
        std::string darkest = "ffffff";
        // 50 points are 66.7 pixels, so the rows from 60 to 74 surely hold the line. It is green
        // on white: "less than 800000" means that more than half of the red has gone, which a
        // faint line would not reach.
        for (int y = 60; y < 75; ++y)
            darkest = std::min(darkest, colour(page, 90, y));
        EXPECT_LT(darkest, "800000") << pages[i];
        ops->drop_page(page);
    }
}

TEST_F(MakeOfd, KeepsTextLinksAndOutline)
{
    const std::string link = "/Annots[<</Subtype/Link/Rect[10 10 60 30]/Dest[32 0 R/Fit]>>"
                             "<</Subtype/Link/Rect[80 10 99 30]/A<</S/URI/URI(http://a/?b&c)>>>>]";
    // The -400 moves the next word on by .4 of the font's size, 4.8 points, which must be read as
    // a blank. The signs <, & and > mean something in XML and have to come back as they are; the
    // address of the second link holds an &, too.
    const std::string words = "BT /F 12 Tf 10 60 Td [(Two)-400(words)] TJ 0 -20 Td (<&>) Tj ET";
    const std::string pdf = pdfFile({ words, words }, link), ofd = convert(pdf);
    EXPECT_EQ(text(ofd).substr(0, 13), "Two words\n<&>");
    EXPECT_EQ(partsWith(ofd, ".otf"), 1); // one font for both pages

    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_actions *actions = ops->page_get_click_actions(page);
    ASSERT_TRUE(actions);
    kwpw_actions *second = ops->actions_next(actions);
    ASSERT_TRUE(second);
    // Each page has just these two links: one to the second page, object 32, and one to the web.
    EXPECT_EQ(ops->actions_next(second), nullptr);
    ops->document_release_actions(actions);
    ops->drop_page(page);
    kwpw_outline *outline = ops->outline_first(doc);
    ASSERT_TRUE(outline);
    EXPECT_STREQ(ops->outline_get_title(outline), "Chapter");
}

// PDF counts from the bottom of the page.
TEST_F(MakeOfd, KeepsTheRectanglesThatLinksShow)
{
    const std::string pdf = pdfFile(
        { "" }, "/Annots[<</Subtype/Link/Rect[10 10 60 30]/Dest[30 0 R/FitR 15 60 90 90]>>]");
    // back has gone through a package and pages straight from PDF to PDF, so all ways are compared
    // with the source and the package.
    const std::string back = testFolder() + "/back.pdf", pages = testFolder() + "/pages.pdf";
    convert(pdf);
    ASSERT_EQ(ops->document_convert_file(target.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), pages.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { pdf, target, back, pages }) {
        open(file);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_actions *actions = ops->page_get_click_actions(page);
        int area[4] = {};
        ASSERT_EQ(ops->action_get_goto(actions, nullptr, nullptr, area, nullptr, nullptr), KWPW_OK) << file;
        // FitR gives left, bottom, right and top as 15 60 90 90. On a page of 100 points the top
        // is 100 - 90 = 10 points down and the bottom 40; times 96 / 72 this makes 20, 13.3, 120
        // and 53.3.
        const int expected[] = { 20, 13, 120, 53 }; // pixels from the top
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(area[i], expected[i], 1) << file;
        ops->document_release_actions(actions);
        ops->drop_page(page);
    }
}

// From PDF to OFD and back, and into a file of several documents.
TEST_F(MakeOfd, KeepsInformationOutlineAndAttachments)
{
    std::string bytes = readFile(pdfFile({ "", "" }));
    // Replaces the first place where the old text stands. If it is not there, replace() throws, so
    // a change to what pdfFile writes is noticed here. The order counts, since later calls search
    // what earlier ones wrote.
    const auto put = [&](const std::string &old, const std::string &text) {
        bytes.replace(bytes.find(old), old.size(), text);
    };
    // The attachment's bytes are object 31, simply the content of the first page.
    put("/Catalog",
        "/Catalog/PageMode/UseThumbs/Names<</EmbeddedFiles<</Names[(a)<</F(a.txt)/EF<</F 31 0 R>>>>]>>>>");
    put("<</First 21 0 R/Last 21 0 R>>", "<</First 21 0 R/Last 22 0 R>>");
    // Chapter loses its own place and becomes a closed heading, by its count of -1, with the entry
    // Page for page 2 below it. Address follows it and leads to the web. The checks at the end
    // look at just these three.
    put("/Parent 20 0 R/Dest[30 0 R/XYZ 0 80 0]>>",
        "/Parent 20 0 R/Next 22 0 R/Count -1/First 23 0 R/Last 23 0 R>>\nendobj\n"
        "22 0 obj\n<</Title(Address)/Parent 20 0 R/A<</S/URI/URI(http://a/)>>>>\nendobj\n"
        "23 0 obj\n<</Title(Page)/Parent 21 0 R/Dest[32 0 R/XYZ 0 80 0]>>");
    // The first odd key is 文号 in UTF-8, and its value must be kept. The second, the single byte
    // ff, is no valid UTF-8: the count of one entry below shows that it is left out.
    put("trailer<<",
        "24 0 obj\n<</Title(Tale)/Author(Li)/#E6#96#87#E5#8F#B7(No. "
        "7)/#ff(x)/CreationDate(D:20200304120000Z)>>\nendobj\n"
        "trailer<</Info 24 0 R");
    const std::string pdf = writeFile("rich.pdf", bytes), back = testFolder() + "/back.pdf";
    const std::string files = pdf + '\0' + pdf + '\0', joined = testFolder() + "/joined.";
    convert(pdf);
    ASSERT_EQ(ops->document_convert_file(target.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    for (const char *kind : { "ofd", "pdf" })
        ASSERT_EQ(
            ops->document_convert_files((joined + kind).c_str(), kind, "", files.data(), int(files.size())),
            KWPW_OK);
    for (const std::string &file : { target, back, joined + "ofd", joined + "pdf" }) {
        const std::string package = testFolder() + "/package.ofd";
        const bool isJoined = file.find("joined") != std::string::npos;
        // Each file is turned into a package once more, and its own entries and its page mode are
        // read there. Title, dates, attachments and outline are then read from the file itself.
        ASSERT_EQ(
            ops->document_convert_file(file.c_str(), package.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
        open(package);
        const char *number = nullptr;
        EXPECT_EQ(ops->get_custom_data(doc, "文号", &number), KWPW_OK);
        EXPECT_STREQ(number, "No. 7") << file;
        EXPECT_EQ(ops->get_custom_data_count(doc), 1) << file;
        EXPECT_EQ(ops->get_page_mode(doc) == 3, !isJoined)
            << "the window of many files is not as one of them wants it: " << file;
        open(file);
        EXPECT_STREQ(ops->get_title(doc), "Tale") << file;
        EXPECT_STREQ(ops->get_author(doc), "Li") << file;
        EXPECT_EQ(std::string(ops->get_creation_date(doc)).substr(0, 10), "2020-03-04") << file;
        EXPECT_EQ(ops->document_count_attachments(doc), isJoined ? 2 : 1) << file;
        // Asks for attachments by the IDs of the pages: none may be found, else a page and an
        // attachment would share an ID. In joined files, the parts of the second document could
        // clash with those of the first.
        for (int number = 1; number <= ops->count_pages(doc); ++number) // IDs are given once
            EXPECT_FALSE(ops->document_get_attachment_by_id(doc, ops->document_get_page_id(doc, number)))
                << file;
        kwpw_outline *heading = ops->outline_first(doc), *address = ops->outline_next(heading);
        ASSERT_TRUE(address) << file;
        int page = 0;
        ops->outline_get_dest(doc, heading, &page, nullptr, nullptr);
        // A heading without a place of its own gives no page, while the entry below it keeps page
        // 2.
        EXPECT_LT(page, 1) << file;
        EXPECT_FALSE(ops->outline_is_expanded(heading)) << file;
        ops->outline_get_dest(doc, ops->outline_first_child(heading), &page, nullptr, nullptr);
        EXPECT_EQ(page, 2) << file;
        kwpw_actions *actions = ops->outline_get_actions(doc, address);
        EXPECT_TRUE(actions) << file;
        ops->document_release_actions(actions);
    }
}

// By which other programs choose who stands in for the letters that the font lacks.
TEST_F(MakeOfd, TellsTheStyleOfItsFonts)
{
    for (const char *style : { "Bold", "Oblique" }) {
        // The second /Resources comes after the one that pdfFile writes and takes its place, so F
        // is the bold or the oblique font. An oblique font has to be called Italic in the package.
        open(convert(pdfFile({ "BT/F 20 Tf 9 50 Td(ab)Tj ET" },
            std::string("/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-") + style
                + ">>>>>>")));
        EXPECT_STREQ(ops->font_get_style(doc, ops->font_get_font(doc)), *style == 'B' ? "Bold" : "Italic");
    }
}

TEST_F(MakeOfd, FindsWordsWithLigatures)
{
    const std::string back = testFolder() + "/back.pdf";
    // PDF reads \256 in a string as an octal code, which is the ligature in the standard encoding
    // of this font. The text has to come back as the two letters f and i, though one letter was
    // drawn.
    convert(pdfFile({ "BT /F 20 Tf 10 60 Td (a \\256nd) Tj ET" })); // "fi" is one letter of the font
    ASSERT_EQ(ops->document_convert_file(target.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { target, back })
        EXPECT_EQ(text(file).substr(0, 6), "a find") << file;
    EXPECT_LT(difference(squares(target, 1), squares(back, 1)), 16);
}

// Has the instructions of each letter move a corner far up.
static void moveCorners(std::string *font)
{
    // Reads a number of the given bytes with the highest first, as font files store them.
    const auto number = [&](size_t at, size_t bytes) {
        size_t value = 0;
        for (size_t i = 0; i < bytes; ++i)
            value = value << 8 | (unsigned char)(*font)[at + i];
        return value;
    };
    // An entry of the font's table list has 4 bytes of name, 4 of checksum and then the table's
    // offset, so this reads 8 behind the name. It takes the first place where the name stands, as
    // the list is near the start of the file.
    const auto table = [&](const char *tag) { return number(font->find(tag) + 8, 4); };
    const std::string program("\x00\xb9\x00\x00\x7f\x00\x48", 7); // by y: PUSHW 0, 0x7f00; SCFS
    // The field at 50 in head tells how loca stores its offsets: as 4 bytes each, or as 2 bytes
    // that hold half the offset, which is why they are doubled below.
    const size_t glyphs = table("glyf"), places = table("loca"),
                 width = number(table("head") + 50, 2) ? 4 : 2;
    for (size_t i = 0, count = number(table("maxp") + 4, 2); i < count; ++i) {
        // A letter has 10 bytes of head, then 2 for each contour, then the length of its
        // instructions: with one contour this stands at 12, with three at 16. That place is found
        // from the contour count, the first number of the glyph.
        const size_t from = number(places + i * width, width), to = number(places + (i + 1) * width, width),
                     glyph = glyphs + from * (width == 2 ? 2 : 1), length = glyph + 10 + 2 * number(glyph, 2);
        // Letters without an outline have equal offsets and are passed over. The new program is
        // filled up with zeros to the old length, so the letter keeps its size and the offsets in
        // loca stay right.
        if (to > from && number(length, 2) > program.size())
            font->replace(length + 2, number(length, 2),
                program + std::string(number(length, 2) - program.size(), '\0'));
    }
}

// KEPT leaves the cut font as it is. GONE renames its table of shared functions, so the letters
// call functions that are not there. OTHER gives each letter instructions that bend it.
enum Hints { KEPT, GONE, OTHER };

// Shows three times a letter of an installed font that was cut down to S and I.
static std::string cutFontPage(char letter, bool byNumber, Hints hints, const char *size = "60")
{
    const TestContext ctx;
    kw_font_request request;
    request.name = "Liberation Sans";
    kw_font_match match;
    fz_font *font = kw_new_system_font(ctx, kw_lookup_font(request, &match), 0, false);
    EXPECT_EQ(match, FONT_INSTALLED);
    // The glyph is named either by its letter or as g and its number. The number is asked of the
    // whole font before cutting and is used with the cut one, so it only fits if cutting keeps the
    // numbers.
    const std::string name = byNumber ? "g" + std::to_string(fz_encode_character(ctx, font, letter))
                                      : std::string(1, letter);
    fz_buffer *cut = kw_subset_font(ctx, font->buffer, 0,
        { { fz_encode_character(ctx, font, 'S'), U"S" }, { fz_encode_character(ctx, font, 'I'), U"I" } });
    std::string file(reinterpret_cast<char *>(cut->data), cut->len);
    fz_drop_buffer(ctx, cut);
    fz_drop_font(ctx, font);
    // The name is replaced by one of the same length, so nothing in the file moves and the table
    // is merely not found.
    if (hints == GONE)
        file.replace(file.find("fpgm"), 4, "gone");
    else if (hints == OTHER)
        moveCorners(&file);

    // The page always writes the code of S. What it shows is decided by the encoding below, which
    // gives that code the asked glyph's name: cutFontPage('I', ...) shows three times an I. The
    // file is cut.pdf each time, so draw it before the next call.
    std::string bytes = readFile(pdfFile({ "BT /F " + std::string(size) + " Tf 20 30 Td (SSS) Tj ET" }));
    const std::string plain = "/Subtype/Type1/BaseFont/Helvetica>>";
    bytes.replace(bytes.find(plain), plain.size(),
        "/Subtype/TrueType/BaseFont/ABCDEF+Cut/FirstChar 83/LastChar 83/Widths[667]/Encoding<</BaseEncoding"
        "/WinAnsiEncoding/Differences[83/"
            + name + "]>>/FontDescriptor 40 0 R>>");
    bytes.insert(bytes.find("trailer"),
        object(40, "<</Type/FontDescriptor/FontName/ABCDEF+Cut/Flags 32/FontFile2 41 0 R>>")
            + object(41, stream("", file)));
    return writeFile("cut.pdf", bytes);
}

// Programs that cut fonts down forget what the hints of the letters call.
TEST_F(MakeOfd, ShowsLettersWhoseHintsAreBroken)
{
    const std::string pdf = cutFontPage('S', false, GONE);
    const std::vector<int> expected = squares(pdf, 1);
    // Comparing the package with its source is not enough, since both could lack the letters. They
    // have to be seen in the source first.
    EXPECT_LT(*std::min_element(expected.begin(), expected.end()), 200);
    EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16);
}

// They could make another letter of it.
TEST_F(MakeOfd, ShowsLargeLettersWithoutTheirHints)
{
    for (const char *size : { "60", "140" }) {
        // The page with sound hints is the measure. Drawn straight from PDF, the page with bending
        // hints may differ by 1 at most; through the package the usual 15 are allowed.
        const std::vector<int> expected = squares(cutFontPage('S', false, KEPT, size), 1);
        const std::string pdf = cutFontPage('S', false, OTHER, size);
        EXPECT_LT(difference(expected, squares(pdf, 1)), 2) << size;
        EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16) << size;
    }
}

TEST_F(MakeOfd, ShowsLettersThatAreNamedByTheirNumbers)
{
    const std::vector<int> expected = squares(cutFontPage('I', false, KEPT), 1);
    const std::string pdf = cutFontPage('I', true, KEPT);
    EXPECT_LT(difference(expected, squares(pdf, 1)), 16);
    EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16);
}

// Some programs only number the letters of a page, and one of them gets the number of a blank.
TEST_F(MakeOfd, ShowsLettersThatAreNamedAsBlanks)
{
    const std::string plain = "/Subtype/Type1/BaseFont/Helvetica>>";
    for (const char *name : { "space", "uni00AD" }) {
        // The code a gets a high shape under the name of a blank or of a soft hyphen, and b a low
        // one under its own name. If letters were left out by their names, the high shapes would
        // be missing in the package.
        std::string bytes = readFile(pdfFile({ "BT /F 20 Tf 10 30 Td [(baab) -500 (bab)] TJ ET" }));
        bytes.replace(bytes.find(plain), plain.size(),
            "/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</b 40 0 R/"
                + std::string(name) + " 41 0 R>>/Encoding<</Differences[97/" + name
                + "/b]>>/FirstChar 97/LastChar 98/Widths[1 1]>>");
        bytes.insert(bytes.find("trailer"),
            object(40, stream("", "1 0 0 0 1 1 d1 0 0 .8 .3 re f"))
                + object(41, stream("", "1 0 0 0 1 1 d1 0 .2 .8 .8 re f")));
        const std::string pdf = writeFile("numbered.pdf", bytes);
        EXPECT_LT(difference(squares(pdf, 1), squares(convert(pdf), 1)), 16) << name;
    }
}

// As browsers write words that are filled with a gradient.
TEST_F(MakeOfd, FollowsTheFunctionsOfMasks)
{
    // Turns a mask round: what it covers fully, 1, becomes 0, and what it leaves out becomes 1.
    const std::string turned = "/TR<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>";
    // same is a plain drawing that has to look like the masked page. The mask covers the left 96
    // points, so the page is red there, or on the other 104 points if a function turns it; a
    // function that gives 1 for all leaves the page wholly red. An opacity of .5 in state makes
    // the red half as strong, 1 .5 .5.
    const struct {
        std::string mask, same, state = "";
    } cases[] = { { "/S/Alpha", "0 0 96 100 re f" }, { "/S/Alpha" + turned, "96 0 104 100 re f" },
        { "/S/Luminosity", "1 .5 .5 rg 0 0 96 100 re f", "/ca .5" }, // it is not transparent itself
        { "/S/Luminosity" + turned, "96 0 104 100 re f" },
        { "/S/Alpha/TR<</FunctionType 2/Domain[0 1]/C0[1]/C1[1]/N 1>>", "0 0 200 100 re f" } };
    for (const auto &one : cases) {
        std::string bytes = readFile(pdfFile({ "/H gs 1 0 0 rg 0 0 200 100 re f" }));
        const std::string state = "/H<</ca .5/CA .5>>";
        // The mask's keys are closed by the first >>, those of the state H by the last. Half
        // opacity thus belongs to what is drawn and not to the mask. The page content stays the
        // same in each case.
        bytes.replace(
            bytes.find(state), state.size(), "/H<</SMask<</G 40 0 R" + one.mask + ">>" + one.state + ">>");
        bytes.insert(bytes.find("trailer"),
            object(40,
                stream("/Type/XObject/Subtype/Form/BBox[0 0 96 100]/Group<</S/Transparency/CS/DeviceGray>>"
                       "/Resources<<>>",
                    "1 g 0 0 96 100 re f")));
        const std::vector<int> expected = squares(pdfFile({ "1 0 0 rg " + one.same }), 1);
        const std::string pdf = writeFile("masked.pdf", bytes);
        EXPECT_LT(difference(expected, squares(pdf, 1)), 16) << one.mask;
        EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16) << one.mask;
    }
}

// Office programs fill each room of a plan with a gradient that has no end, within a clip: a hundred rooms
// became a hundred pictures of the whole plan.
TEST_F(MakeOfd, MakesPicturesOfGroupsNoLargerThanTheirClips)
{
    std::string bytes = readFile(pdfFile({ "/H gs /S Do" }));
    // The page still says /S Do, but S now names object 40, which is added before the trailer.
    // Several tests below put their own form or picture in the place of the stencil this way.
    bytes.replace(bytes.find("/S 8 0 R"), 8, "/S 40 0 R");
    bytes.insert(bytes.find("trailer"),
        object(40,
            stream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency>>/Resources<<>>",
                "q 24 24 48 48 re W n 1 0 0 rg 0 0 200 100 re f Q 0 0 1 rg 24 24 48 24 re f")));
    const std::string pdf = writeFile("room.pdf", bytes);
    EXPECT_LT(difference(squares(pdf, 1), squares(convert(pdf), 1)), 16);

    const TestContext ctx;
    fz_archive *package = fz_open_archive(ctx, target.c_str());
    const std::string written = textOf(
        ctx, fz_read_archive_entry(ctx, package, "Doc_0/Pages/Page_0/Content.xml"));
    fz_drop_archive(ctx, package);
    const size_t picture = written.find("<ofd:ImageObject");
    ASSERT_NE(picture, std::string::npos);
    const std::string boundary = "Boundary=\"";
    float x = 0, y = 0, width = 0, height = 0;
    sscanf(written.c_str() + written.find(boundary, picture) + boundary.size(), "%f %f %f %f", &x, &y, &width,
        &height);
    // The group's box is the whole page, 70.6 by 35.3 mm, but its clip is 48 points square, which
    // is 16.9 mm. The first picture of the page has to have the size of the clip.
    EXPECT_NEAR(width, 48 * 25.4 / 72, 1);
    EXPECT_NEAR(height, 48 * 25.4 / 72, 1);
}

// Maps clip each country to the same circle anew, and never end these clips: a page became 400 MB, which
// nobody could read.
TEST_F(MakeOfd, WritesAClipOnceHoweverOftenItIsSet)
{
    std::string shape = "20 20 m ", drawing;
    for (int i = 0; i < 120; ++i)
        shape += std::to_string(20 + i % 60) + " " + std::to_string(20 + i / 2) + " l ";
    // There is no q and Q around these, so each clip adds to those before it: rectangle i lies
    // within i + 1 of them. Writing them all out with each rectangle would take 5050 copies of the
    // shape, where the source has 100.
    for (int i = 0; i < 100; ++i)
        drawing += shape + "W n 1 0 0 rg " + std::to_string(i) + " 20 50 50 re f ";
    const std::string pdf = pdfFile({ drawing });
    EXPECT_LT(difference(squares(pdf, 1), squares(convert(pdf), 1)), 16);
    size_t written = 0;
    const TestContext ctx;
    fz_archive *package = fz_open_archive(ctx, target.c_str());
    for (const char *part : { "Content.xml", "PageRes.xml" })
        written += textOf(
            ctx, fz_read_archive_entry(ctx, package, ("Doc_0/Pages/Page_0/" + std::string(part)).c_str()))
                       .size();
    fz_drop_archive(ctx, package);
    // Clips may stand with the page or in its resources, so both parts are counted together. Three
    // times the source leaves room for the markup but not for clips that pile up.
    EXPECT_LT(written, 3 * drawing.size());
}

// Screen makes what lies below lighter, and nothing lies below in a group of its own.
TEST_F(MakeOfd, BlendsWithinAGroupAlone)
{
    for (const std::string isolated : { "true", "false" }) {
        // Blue is screened over red up to 60 points, which gives magenta in either case. Further
        // right, an isolated group has nothing below the blue, so it stays blue; otherwise the
        // yellow of the page lies below, and yellow and blue make white.
        std::string bytes = readFile(pdfFile({ "1 1 0 rg 0 0 200 100 re f /S Do 0 0 1 rg 9 9 20 20 re f" }));
        bytes.replace(bytes.find("/S 8 0 R"), 8, "/S 40 0 R");
        bytes.insert(bytes.find("trailer"),
            object(40,
                stream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency/I " + isolated
                        + ">>/Resources<</ExtGState<</S<</BM/Screen>>>>>>",
                    "1 0 0 rg 0 0 60 100 re f /S gs 0 0 1 rg 20 20 160 48 re f")));
        const std::string pdf = writeFile("group.pdf", bytes);
        EXPECT_LT(difference(squares(pdf, 1), squares(convert(pdf), 1)), 16) << isolated;
    }
}

// Programs give photos another height than they have.
TEST_F(MakeOfd, ShowsPhotosByTheirOwnSize)
{
    const std::string png = writeFile("photo.png", rgbPicture(64, 64, { 200, 30, 30 }));
    const std::string jpeg = testFolder() + "/photo.jpg";
    ASSERT_EQ(ops->document_convert_file(png.c_str(), jpeg.c_str(), "", "jpg", 1, nullptr, 0), KWPW_OK);
    std::string bytes = readFile(pdfFile({ "q 200 0 0 100 0 0 cm /S Do Q" }));
    bytes.replace(bytes.find("/S 8 0 R"), 8, "/S 40 0 R");
    // The picture has 64 rows, but the document says 256. The colour 200 30 30 divided by 255 is
    // .784 .118 .118, so the page must look like one plain rectangle, without missing rows at the
    // bottom.
    bytes.insert(bytes.find("trailer"),
        object(40,
            stream("/Type/XObject/Subtype/Image/Width 64/Height 256/BitsPerComponent 8/ColorSpace/DeviceRGB"
                   "/Filter/DCTDecode",
                readFile(jpeg))));
    const std::vector<int> expected = squares(pdfFile({ ".784 .118 .118 rg 0 0 200 100 re f" }), 1);
    EXPECT_LT(difference(expected, squares(writeFile("photo.pdf", bytes), 1)), 16);
}

// In JPEG 2000: white paper is white, and the second of two colours is this one.
TEST_F(MakeOfd, ShowsScansOfOneBit)
{
    const std::string scan
        = "ff4fff51002900000000000200000002000000000000000000000002000000020000000000000000"
          "0001000101ff52000c00000001000004040001ff5c00044008ff90000a00000000000f0001ff9380ffd9>";
    std::string bytes = readFile(pdfFile({ "q 200 0 0 100 0 0 cm /S Do Q" }));
    bytes.replace(bytes.find("/S 8 0 R"), 8, "/S 40 0 R");
    // Works on a copy, so each call adds its own object 40. The plain picture "ffff>" has one byte
    // for each of its two rows, with all bits set: white as gray, and the second colour, blue,
    // from the table. The JPEG 2000 picture must look the same through both spaces.
    const auto shown = [&](const std::string &colors, const std::string &filter, const std::string &picture) {
        std::string pdf = bytes;
        pdf.insert(pdf.find("trailer"),
            object(40,
                stream("/Type/XObject/Subtype/Image/Width 2/Height 2/BitsPerComponent 1/ColorSpace" + colors
                        + "/Filter[/ASCIIHexDecode" + filter + "]",
                    picture)));
        return squares(writeFile("scan.pdf", pdf), 1);
    };
    for (const char *colors : { "/DeviceGray", "[/Indexed/DeviceRGB 1<ff00000000ff>]" })
        EXPECT_LT(difference(shown(colors, "", "ffff>"), shown(colors, "/JPXDecode", scan)), 16) << colors;
}

TEST_F(MakeOfd, KeepsTheSquaresOfSmallPictures)
{
    std::string bytes = readFile(pdfFile({ "q 200 0 0 100 0 0 cm /S Do Q" }));
    bytes.replace(bytes.find("/S 8 0 R"), 8, "/S 40 0 R");
    // One black and one white pixel fill a page of 200 points, so each is 100 points wide. They
    // have to stay two even halves, not run into each other as enlarged photos may.
    bytes.insert(bytes.find("trailer"),
        object(40,
            stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray",
                std::string("\0\xff", 2))));
    const std::string pdf = writeFile("squares.pdf", bytes);
    EXPECT_LT(difference(squares(pdf, 1), squares(convert(pdf), 1)), 40);
}

// As browsers write most Chinese fonts, and old typesetters all: each letter is a drawing or a picture, and a
// line takes them from several fonts.
TEST_F(MakeOfd, TakesDrawnLettersForText)
{
    const std::string plain = "/Subtype/Type1/BaseFont/Helvetica>>", shape = "0 0 .8 .8 re f";
    const std::string picture = ".8 0 0 .8 0 0 cm BI/IM true/W 4/H 4/BPC 1/F/AHx ID 5f8f0faf> EI";
    // The unit times the size is 20 in each case, as in 5 * 4 and 100 * .2, so all cases show
    // letters of 20 points. The last ones lie within a clip of their own as well.
    const struct {
        std::string letter, unit, size; // the unit of the letters: an em, or a pixel
    } cases[] = { { shape, "1", "20" }, { picture, "1", "20" }, { shape, "5", "4" },
        { "0 0 .8 .8 re W n " + picture, "100", ".2" } };
    for (const auto &one : cases) {
        std::string bytes = readFile(
            pdfFile({ "BT /T " + one.size + " Tf 10 30 Td (aa) Tj /F " + one.size + " Tf (b) Tj ET" }));
        // F becomes a second drawn font, whose b is the same object 5 as the a of T. The line
        // "aab" thus takes its letters from two fonts and still has to become one text.
        bytes.replace(bytes.find(plain), plain.size(),
            "/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<</b 5 0 R>>/Encoding"
            "<</Differences[98/b]>>/FirstChar 98/LastChar 98/Widths[1]>>");
        const std::string old = object(5, stream("", "1 0 0 0 1 1 d1 " + shape)), width = "/Widths[1]";
        bytes.replace(bytes.find(old), old.size(),
            object(5,
                stream("",
                    one.unit + " 0 0 0 " + one.unit + " " + one.unit + " d1 " + one.unit + " 0 0 " + one.unit
                        + " 0 0 cm " + one.letter)));
        // Both fonts have this width. Going on from at + 1 is needed for the unit 1, where the new
        // text equals the old: the search would find the same place for ever.
        for (size_t at = 0; (at = bytes.find(width, at)) != std::string::npos; ++at)
            bytes.replace(at, width.size(), "/Widths[" + one.unit + "]");
        const std::string pdf = writeFile("drawn.pdf", bytes), files = pdf + '\0' + pdf + '\0';
        ASSERT_EQ(
            ops->document_convert_files(target.c_str(), "ofd", "", files.data(), int(files.size())), KWPW_OK);
        EXPECT_EQ(partsWith(target, ".otf"), 2) << "one for each document";
        int lines = 0;
        for (const auto &[name, content] : partsOf(target)) {
            EXPECT_EQ(content.find("PathObject"), std::string::npos) << name;
            EXPECT_EQ(content.find("ImageObject"), std::string::npos) << name;
            // Each of the two documents has to give one text with all three letters, though the
            // source draws them in two steps. Neither paths nor pictures may be left in any part.
            lines += content.find(">aab</ofd:TextCode>") != std::string::npos;
            const size_t size = content.find(" Size=\"");
            if (size != std::string::npos) { // some programs leave out text that is smaller than its letters
                EXPECT_GT(atof(content.c_str() + size + 7), 4) << one.unit;
            }
        }
        EXPECT_EQ(lines, 2);
        // Page 2 is the page of the second document, whose font must not be mixed up with that of
        // the first.
        EXPECT_LT(difference(squares(pdf, 1), squares(target, 2)), 16) << one.letter << one.unit;
    }
}

// Some libraries break off outlines with so many corners.
TEST_F(MakeOfd, KeepsDottedLettersInPagesThatLeave)
{
    std::string bytes = readFile(pdfFile({ "BT /T 80 Tf 10 10 Td (a) Tj ET", "" }));
    const std::string shape = "0 0 .8 .8 re f";
    std::string dots;
    // Makes a grid of 40 by 40 squares, .02 apart and .016 wide, so one letter has 6400 corners
    // and reaches to .8 of its size.
    for (int i = 0; i < 1600; ++i)
        dots += std::to_string(i % 40 / 50.) + ' ' + std::to_string(i / 40 / 50.) + " .016 .016 re ";
    const std::string before = object(5, stream("", "1 0 0 0 1 1 d1 " + shape));
    bytes.replace(bytes.find(before), before.size(), object(5, stream("", "1 0 0 0 1 1 d1 " + dots + "f")));
    // Here the package is the measure, not the PDF file. It is then the source from which page 1
    // of 2 is taken out, as a package and as a PDF document.
    const std::vector<int> expected = squares(convert(writeFile("dotted.pdf", bytes)), 1);
    EXPECT_LT(*std::min_element(expected.begin(), expected.end()), 200);
    for (const char *suffix : { "ofd", "pdf" }) {
        const std::string part = testFolder() + "/part." + suffix;
        ASSERT_EQ(ops->document_convert_file(target.c_str(), part.c_str(), "", suffix, 1, "1", 0), KWPW_OK);
        EXPECT_LT(difference(expected, squares(part, 1)), 16) << suffix;
    }
}

// As letters are that fit the room of a missing font's.
TEST_F(MakeOfd, TakesALineWhoseLettersAreNarrowedOneByOneForOneText)
{
    // Tz stays set until it is changed, so it spans several letters where it is not given anew.
    // The last line is in mode 3, which draws nothing, and its word still has to be one text in
    // the package. The narrowed letters must keep their places, which the last comparison checks.
    const std::string pdf = pdfFile(
        { "BT /F 20 Tf 10 60 Td (t) Tj 70 Tz (e) Tj 60 Tz (m) Tj 100 Tz (p) Tj ET "
          "BT /F 20 Tf 10 30 Td 80 Tz (ne) Tj 80.5 Tz (ar) Tj ET "
          "BT /F 20 Tf 3 Tr 10 5 Td (un) Tj 50 Tz (se) Tj 140 Tz (en) Tj ET" });
    convert(pdf);
    std::string content;
    for (const auto &[name, bytes] : partsOf(target))
        content += bytes;
    for (const char *line : { ">temp<", ">near<", ">unseen<" })
        EXPECT_NE(content.find(line), std::string::npos) << line;
    EXPECT_LT(difference(squares(pdf, 1), squares(target, 1)), 16);
}

static std::string pdfWithWords(const std::string &content, const std::string &characters)
{
    std::string bytes = readFile(pdfFile({ content }));
    // Gives the Helvetica font a table that says which character each code stands for. The table
    // announces three entries, so characters must hold exactly three pairs, even where a test
    // needs fewer.
    bytes.replace(bytes.find("Helvetica>>"), 11, "Helvetica/ToUnicode 40 0 R>>");
    bytes.insert(bytes.find("trailer"),
        object(40,
            stream("",
                "1 begincodespacerange <00> <ff> endcodespacerange 3 beginbfchar " + characters
                    + " endbfchar")));
    return writeFile("words.pdf", bytes);
}

// The font has one glyph for the letter and for the radical, and the file names the wrong one.
TEST_F(MakeOfd, FindsLettersThatStandAsRadicals)
{
    // The codes b and c are said to be 2F45 and 2F3E, signs for radicals that look like 方 and 户.
    // The text must hold the common characters, or a search for the word would fail. Three of them
    // are 9 bytes in UTF-8.
    const std::string pdf = pdfWithWords(
        "BT /F 20 Tf 10 60 Td (abc) Tj ET", "<61> <7532> <62> <2F45> <63> <2F3E>");
    for (const std::string &file : { pdf, convert(pdf) })
        EXPECT_EQ(text(file).substr(0, 9), "甲方户") << file;
}

// Else a converted plan would be paler where its lines were joined.
TEST_F(MakeOfd, ShowsHatchingAlikeHoweverItsLinesAreWritten)
{
    // Both files hold the same 300 curves, .2 points apart and .1 wide. One strokes each curve by
    // itself, the other all of them as one path. Where the lines run close together, the two must
    // be equally dark, to within 2.
    std::string lines = "1 0 1 RG .1 w\n", path = lines;
    for (int i = 0; i < 300; ++i) {
        const std::string x = std::to_string(i * 0.2);
        const std::string line = x + " 20 m " + x + " 0 0 20 100 80 c ";
        lines += line + "S\n";
        path += line;
    }
    EXPECT_LT(difference(squares(pdfFile({ lines }), 1), squares(pdfFile({ path + "S" }), 1)), 3);
}

// A plan that draws a million lines made a page of 700 MB, which nobody could open.
TEST_F(MakeOfd, JoinsTheLinesOfLargePlans)
{
    const int lines = 160000;
    std::string content = "1 0 0 RG 2 w\n";
    // All 160000 lines lie on just 100 heights, from 20 to 119 points, and cover each other again
    // and again. Only the blue and the black line are different, and they come last.
    for (int i = 0; i < lines; ++i) {
        const std::string y = std::to_string(i % 100 + 20);
        content += "10 " + y + " m 90 " + y + " l S\n";
    }
    content += "0 0 1 RG 20 10 m 20 130 l S 0 0 0 RG 40 10 m 40 130 l S";
    const std::string source = writeFile(
        "plan.pdf", revisedPdf(readFile(PdfFile({ "" }, 50, 50).name), { { 4, pdfStream("", content) } }));
    open(convert(source));
    kwpw_page *page = ops->load_page(doc, 1);
    // The three places are 75, 20 and 40 points from the left, the last two on the upright lines.
    // These cross the red ones and were drawn after them, so joining must not bring red on top.
    EXPECT_EQ(colour(page, 100, 100), "ff0000");
    EXPECT_EQ(colour(page, 26, 100), "0000ff");
    EXPECT_EQ(colour(page, 53, 100), "000000");
    ops->drop_page(page);

    const TestContext ctx;
    fz_archive *package = fz_open_archive(ctx, target.c_str());
    const std::string written = textOf(
        ctx, fz_read_archive_entry(ctx, package, "Doc_0/Pages/Page_0/Content.xml"));
    fz_drop_archive(ctx, package);
    // 20 MB for 160000 lines are 131 bytes for each, which is less than an object of its own would
    // take.
    EXPECT_LT(written.size(), size_t(20 << 20));
}

// Other programs leave them out, too: operators within a line, whatever stands behind a value.
TEST_F(MakeOfd, ReadsPastWordsThatBelongNowhere)
{
    const struct {
        const char *line, *read;
    } lines[] = {
        { "[(a) 0 Tc (b)] TJ (a) Tj", "甲乙甲" },
        { "[(a) -9 Tw /F 9 Tf 1 0 0 rg [(c)] <</X(c)>> null (b)] TJ", "甲乙" },
        { "[(c) (b) TJ (a) Tj", "甲" }, // a list without an end: the rest of the page stays
        { "/P <</A[/B/C(c)]>> BDC [(a)] TJ EMC", "甲" },
    };
    const std::string letters = "<61> <7532> <62> <4E59> <63> <4E19>";
    for (const auto &line : lines) {
        // A second text stands behind each odd line. It must be read in all cases, so an error may
        // cost its own line but not the rest of the page.
        const std::string content = std::string("BT /F 20 Tf 10 60 Td ") + line.line
            + " ET BT /F 20 Tf 10 20 Td (b) Tj ET";
        const std::string pdf = pdfWithWords(content, letters);
        for (const std::string &file : { pdf, convert(pdf) })
            EXPECT_EQ(text(file), std::string(line.read) + "\n乙\n") << line.line;
    }
    const std::string pdf = readFile(pdfWithWords("BT /F 20 Tf 10 60 Td (ab) Tj ET", letters));
    // Replaces the font's name by one with blanks in it. PDF ends a name at a blank, so the rest
    // stands as stray words between the keys, and the table of characters behind them must still
    // be found.
    for (const char *name : { "/Arial Bold", "/Neue 45 Light", "/Song (GB) 2" }) {
        std::string bytes = pdf;
        bytes.replace(bytes.find("/Helvetica/ToUnicode"), 10, name);
        EXPECT_EQ(text(writeFile("names.pdf", bytes)), "甲乙\n") << name;
    }
    std::string bytes = pdf; // a stream has to be an object of its own
    // The slash at the end of the search keeps it from finding /Type/Pages. The annotation's
    // picture stands as a stream within the dictionary, and the page has to open with the
    // annotation counted all the same.
    bytes.replace(bytes.find("/Type/Page/"), 10,
        "/Annots[<</Subtype/Text/Rect[0 0 9 9]/AP<</N<</Length 2>>stream\nq Q\nendstream>>/F 4>>]/Type/Page");
    open(writeFile("annots.pdf", bytes));
    kwpw_page *page = ops->load_page(doc, 1);
    ASSERT_TRUE(page);
    EXPECT_EQ(ops->page_count_annots(page), 1);
    ops->drop_page(page);
}

TEST_F(MakeOfd, ReadsLettersByTheirNames)
{
    // A name tells its letters: u with a number is one character, uni takes four digits for each,
    // as 0041 0042 0043 for ABC, an underscore joins two, and what follows a dot is left out, so
    // T_h.alt is Th. ZapfDingbats has its own encoding, in which a and b are flowers.
    for (const auto &[font, read] :
        { std::pair{ "ZapfDingbats", "❁❂\n" }, { "Helvetica/Encoding<</Differences[97/u20BB7/A]>>", "𠮷A\n" },
            { "Helvetica/Encoding<</Differences[97/T_h.alt/uni004100420043]>>", "ThABC\n" } }) {
        std::string bytes = readFile(pdfFile({ "BT /F 20 Tf 10 60 Td (ab) Tj ET" }));
        bytes.replace(bytes.find("Helvetica>>"), 9, font);
        EXPECT_EQ(text(writeFile("names.pdf", bytes)), read);
    }
}

// Old typesetters draw their letters and number them in their own way.
TEST_F(MakeOfd, ReadsDrawnLettersByTheirCodes)
{
    // Octal 366 is 246, which is ö in Latin-1. The glyph is called GU here, which names no letter,
    // so only the code can tell what to read. Name, encoding and code range are changed together,
    // since each has to fit the others.
    std::string bytes = readFile(pdfFile({ "BT /T 9 Tf 10 60 Td (\366) Tj ET" }));
    const size_t font = bytes.find("/Subtype/Type3"), end = bytes.find("endobj", font);
    std::string drawn = bytes.substr(font, end - font);
    drawn.replace(drawn.find("<</a "), 5, "<</GU ");
    const size_t names = drawn.find("/Differences["), last = drawn.find(']', names);
    drawn.replace(names, last - names, "/Differences[246/GU");
    const size_t codes = drawn.find("/FirstChar "), behind = drawn.find("/Widths", codes);
    drawn.replace(codes, behind - codes, "/FirstChar 246/LastChar 246");
    bytes.replace(font, end - font, drawn);
    EXPECT_EQ(text(writeFile("drawn.pdf", bytes)), "ö\n");
}

// Room is a blank between words, but not between the letters of a title, nor beside Chinese.
TEST_F(MakeOfd, ReadsWordsAsPeopleSeeThem)
{
    const std::string chinese = "<61> <7532> <62> <4E59> <63> <0041>",
                      hebrew = "<61> <05D0> <62> <05D1> <63> <05D2>",
                      latin = "<61> <0061> <62> <0062> <63> <0063>";
    // Numbers in a list are thousandths of the font's size, here 20, and a negative one moves on:
    // -250 is 5 points. 4 Tc sets letters 4 points apart, which is no blank, while 4 + 5 is one.
    // 556 is the width of a, so it goes back by one letter and the next lies on top, for a bold
    // look. In "-850 (b)] TJ 14 0 Td (c)", b starts at 28 points and c at 14, so c is read between
    // them.
    const struct {
        std::string letters;
        const char *content, *read;
    } lines[] = {
        { latin, "[(ab) -250 (ca)] TJ", "ab ca" },
        { latin, "4 Tc [(ab) -250 (abba)] TJ", "ab abba" },
        { latin, "[(aab) -160 (cab) -160 (ba)] TJ", "aab cab ba" }, // a full line
        { latin, "[(ab) -200 (c)] TJ", "ab c" },
        { "<61> <0061> <20> <0009>", "(a a) Tj", "a a" },
        { "<61> <0061> <62> <0062> <63> <002E>", // in a list of contents
            "[(aab) -200 (bba) -200 (c) -200 (c) -200 (c) -200 (c) -200 (c)] TJ", "aab bba . . . . ." },
        { chinese, "[(a) -200 (b) -200 (a) -200 (b) -200 (a) 111 (ccc)] TJ", "甲乙甲乙甲AAA" }, // likewise
        { chinese, "10 Tc (abab) Tj", "甲乙甲乙" },
        { chinese, "[(a) -250 (c) -250 (b)] TJ", "甲A乙" },
        { hebrew, "[(cb) -250 (a)] TJ", "א בג" },
        { chinese, "(ab) Tj .4 0 Td (ab) Tj", "甲乙" },                     // bold
        { chinese, "[(a) -850 (b)] TJ 14 0 Td (c) Tj", "甲A乙" },           // the letter that a font lacked
        { latin, "[(a) 556 (a) (b) 556 (b) -250 (c) 500 (c)] TJ", "ab c" }, // bold letter by letter
        { "<61> <004900490049> <62> <7532>", "(ba) Tj .4 0 Td (ba) Tj", "甲III" },         // one sign
        { chinese, "1 0 1.5 1 10 60 Tm (ab) Tj 1 0 0 1 32.24 60 Tm (ab) Tj", "甲乙甲乙" }, // slanted
        { chinese, "[(a) -600 (b)] TJ 12 0 Td (c) Tj", "甲A乙" },
        { "<61> <0F62> <69> <0F72> <63> <0F42>", "[(a) 556 (i) -334 (c)] TJ", "རིག" }, // a mark has no room
        { "<61> <06440627> <62> <0644> <63> <0628>", "(abc) Tj", "بللا" }, // one sign, read from the right
        { "<61> <0644> <62> <0645> <63> <0628>", "(a_b-c) Tj", "ب-مل" },   // stretched to fill a line
        { "<61> <00A8> <62> <006F> <63> <0063>", "[(c) -170 (a) 726 (bc)] TJ",
            "cöc" },                                                                 // an accent, drawn first
        { "<61> <00B8> <62> <0063> <63> <0061>", "[(cb) 556 (a) 0 (c)] TJ", "aça" }, // or last
        { "<61> <02C6> <62> <0045> <63> <00B4>", "4 Ts [(c) 333 (a) 556] TJ 0 Ts (b) Tj", "Ế" },
        { "<61> <0060> <62> <0061> <63> <0063>", "(bac) Tj", "a`c" }, // beside the letter
        // Browsers draw a mark before its letter and state it behind that. Some fonts leave room within
        // words.
        { "<61> <064E> <62> <0628> <63> <0645>",
            "/Span<</ActualText<FEFF0628064E>>>BDC [(a) 556 (b)] TJ EMC (c) Tj", "مبَ" },
        { "<61> <0061> <62> <0062> <20> <0020>", "(  ) Tj ET BT /F 20 Tf 10 60 Td (a b) Tj",
            "  a b" },                           // a form
        { "<61> <0061> <62> <0062> <63> <002E>", // letters that a font lacked, drawn first
            "11 0 Td (c) Tj 21 0 Td (c) Tj -32 0 Td [(a) -500 (b) -500 (a)] TJ", "a.b.a" },
    };
    for (const auto &line : lines) {
        // The text starts anew at 10 60 for each line, and the reading is checked twice: from the
        // PDF file and from the package made of it. Letters that were drawn twice, or out of
        // order, must give the same words in both.
        const std::string pdf = pdfWithWords(
            "BT /F 20 Tf 10 60 Td " + std::string(line.content) + " ET", line.letters);
        EXPECT_EQ(text(pdf), std::string(line.read) + "\n") << line.content;
        EXPECT_EQ(text(convert(pdf)), std::string(line.read) + "\n") << line.content;
    }
}

// Old printers' files hold the letters of a page as pictures, whose dots they count from top to bottom.
TEST_F(MakeOfd, ReadsLettersThatAreCountedInDots)
{
    // The letters are .2 points in size and 100 units wide, so 20 points. They start at 10, 31 and
    // 66: after the first there is 1 point of room, after the second 15, which gives "aa a". The
    // text is turned over and the font's matrix turns it back, so the letters stand upright.
    std::string bytes = readFile(
        pdfFile({ "BT /T .2 Tf 1 0 0 -1 10 60 Tm (a) Tj 21 0 Td (a) Tj 35 0 Td (a) Tj ET" }));
    for (const auto &[old, dots] :
        { std::pair{ "Matrix[1 0 0 1", "Matrix[1 0 0 -1" }, { "/Widths[1]", "/Widths[100]" } })
        bytes.replace(bytes.find(old), strlen(old), dots);
    EXPECT_EQ(text(writeFile("dots.pdf", bytes)), "aa a\n");
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_text *read = nullptr;
    ASSERT_EQ(ops->page_load_text(page, &read), KWPW_OK);
    float top = 0, height = 0;
    ops->text_glyph_geometry(
        page, ops->text_get_glyph(page, read, 0), nullptr, nullptr, &top, nullptr, &height, nullptr);
    ops->page_drop_text(page, read);
    ops->drop_page(page);
    // The text stands at 60 points on a page of 100, so 40 from the top, or 53.3 pixels. The
    // letter's box has to rise from this line by more than 20 pixels; a box that followed the
    // turned matrix of the text alone would hang below it.
    const float baseline = 40 * 96 / 72.0f;
    EXPECT_LT(top, baseline - 20);
    EXPECT_GT(top + height, baseline);
}

// Two lines from top to bottom beside each other; the bracket has its form for them.
TEST_F(MakeOfd, ReadsVerticalLinesOfSingleLetters)
{
    // The right line, at 100 points, reads 甲（方 downwards, and the left one, at 75, 方（甲. The right
    // one has to come first. The bracket has a form of its own for such lines, FE35, and must be
    // read as the common one.
    const std::string pdf = pdfWithWords("BT /F 20 Tf 100 75 Td (a) Tj 0 -20 Td (b) Tj 0 -20 Td (c) Tj ET "
                                         "BT /F 20 Tf 75 75 Td (c) Tj 0 -20 Td (b) Tj 0 -20 Td (a) Tj ET",
        "<61> <7532> <62> <FE35> <63> <65B9>");
    open(pdf);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_text *read = nullptr;
    ASSERT_EQ(ops->page_load_text(page, &read), KWPW_OK);
    std::string words;
    for (kwpw_char *at = ops->text_get_glyph(page, read, 0); at; at = ops->text_next_glyph(page, read, at)) {
        int code = 0;
        ops->text_glyph_geometry(page, at, &code, nullptr, nullptr, nullptr, nullptr, nullptr);
        // A character takes at most four bytes, and the others stay zero, so the buffer is always
        // a string that ends.
        char bytes[8] = {};
        fz_runetochar(bytes, code);
        words += bytes;
    }
    ops->page_drop_text(page, read);
    ops->drop_page(page);
    EXPECT_NE(words.find("甲（方"), std::string::npos) << words;
    EXPECT_NE(words.find("方（甲"), std::string::npos) << words;
    EXPECT_EQ(text(pdf), "甲（方\n方（甲\n");
}

TEST_F(MakeOfd, KeepsAnnotations)
{
    // One lets the page shine through, the other hides what it covers.
    const std::string pdf = pdfFile({ "0 g 0 40 200 20 re f" },
        "/Annots[<</Subtype/Highlight/Rect[20 20 100 80]/QuadPoints[20 80 100 80 20 20 100 20]/C[1 1 "
        "0]/T(Li)/F 4>>"
        "<</Subtype/FreeText/Rect[120 20 180 80]/C[1 1 1]/DA(/Helv 9 Tf 0 g)/Contents(Box)/F 4>>"
        "<</Subtype/Link/Rect[0 0 9 9]/F 4/A<</S/URI/URI(http://a)>>>>]");
    const std::vector<int> expected = squares(pdf, 1);
    EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_annot *annot = ops->page_first_annot(page);
    ASSERT_TRUE(annot);
    EXPECT_EQ(ops->annot_get_kind(annot), 8);
    // The page has three annotations in the source, but the link is not counted among them: it
    // becomes an action of the page.
    EXPECT_EQ(ops->page_count_annots(page), 2);
    ops->drop_page(page);
}

// Its line shines through on its ground, which OFD says by a picture. Readers leave out a polygon without
// points.
TEST_F(MakeOfd, BringsBackPolygonsThatOtherReadersShow)
{
    const std::string back = testFolder() + "/back.pdf";
    convert(pdfFile({ "" },
        "/Annots[<</Subtype/Polygon/Rect[20 20 100 80]/Vertices[30 30 90 30 60 70]/C[1 0 0]/IC[1 1 0]/CA .4"
        "/BS<</W 6>>/F 4>>]"));
    ASSERT_EQ(ops->document_convert_file(target.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    const std::string bytes = readFile(back);
    // Both have to be there or neither: a polygon with its points is fine, and so is another kind
    // of annotation in its place, but not a polygon that lacks them.
    EXPECT_EQ(bytes.find("/Polygon") != std::string::npos, bytes.find("/Vertices") != std::string::npos);
}

TEST_F(MakeOfd, KeepsFieldsAboveTheShapesThatTheyStandOn)
{
    // The yellow square comes first and the blue field lies on it, at 64 to 128 points. In the
    // package, shapes and fields may go different ways, and the field must still end up on top.
    std::string bytes = readFile(pdfFile({ "" },
        "/Annots[<</Subtype/Square/Rect[16 16 184 84]/IC[1 1 0]/F 4>>"
        "<</Subtype/Widget/FT/Tx/T(a)/Rect[64 32 128 64]/F 4/AP<</N 40 0 R>>>>]"));
    bytes.insert(bytes.find("trailer"),
        object(40,
            stream("/Type/XObject/Subtype/Form/BBox[0 0 64 32]/Resources<<>>", "0 0 1 rg 0 0 64 32 re f")));
    const std::string pdf = writeFile("ground.pdf", bytes);
    const std::vector<int> shown = squares(pdf, 1);
    EXPECT_LT(difference(shown, squares(convert(pdf), 1)), 16);
    // Without the field there is yellow where the blue was, so squares wholly within it differ by
    // 255. More than 200 shows that the comparison above did not pass merely because the field was
    // missing both times.
    EXPECT_GT(difference(shown,
                  squares(pdfFile({ "" },
                              "/Annots[<</Subtype/Square/Rect[16 16 184 84]"
                              "/IC[1 1 0]/F 4>>]"),
                      1)),
        200)
        << "the field is seen at all";
}

// There and back, also where stamps become content.
TEST_F(MakeOfd, KeepsWhatNotesSay)
{
    // The second note in line is an independent one, while 41 answers 40 and the last one answers
    // 41. Answers are written into the remark of the note where they begin, each with its writer
    // before it: "A：Why?" and then "B：Yes".
    std::string bytes = readFile(pdfFile({ "" },
        "/Annots[40 0 R<</Subtype/Caret/Rect[50 70 70 90]/Contents(Second)/F 4/M(D:20240506070809Z)>>"
        "41 0 R<</Subtype/Text/Rect[9 70 29 90]/T(B)/Contents(Yes)/F 30/IRT 41 0 R>>]"));
    bytes.insert(bytes.find("trailer"),
        object(40, "<</Subtype/Text/Rect[9 70 29 90]/Contents(First\\rline)/F 4/M(D:20240506070809Z)>>")
            + object(41, "<</Subtype/Text/Rect[9 70 29 90]/T(A)/Contents(Why?)/F 30/IRT 40 0 R>>"));
    const std::string pdf = writeFile("notes.pdf", bytes);
    const std::string back = testFolder() + "/back.pdf";
    // The option that turns stamps into content is set for both conversions, and the notes must
    // come through as notes. It belongs to the library and not to a document, so it is released
    // before the results are read.
    ASSERT_EQ(ops->library_init(0, 0), 0);
    ops->library_set_option_a(2);
    convert(pdf);
    EXPECT_EQ(ops->document_convert_file(target.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    ops->library_release();
    for (const std::string &file : { target, back }) {
        open(file);
        kwpw_page *page = ops->load_page(doc, 1);
        std::string notes;
        for (kwpw_annot *note = ops->page_first_annot(page); note; note = ops->annot_next(note))
            notes += ops->annot_get_remark(note) + std::string(" ")
                + std::to_string(ops->annot_get_last_mod_date(note)) + " ";
        // 1714979289 is 7:08:09 on 6 May 2024 in seconds since 1970, the date that both notes
        // have. The line break that PDF writes as \r comes back as a common one.
        EXPECT_EQ(notes, "First\nline\nA：Why?\nB：Yes 1714979289 Second 1714979289 ") << file;
        ops->drop_page(page);
    }
    EXPECT_NE(readFile(back).find("/Subtype/Text"), std::string::npos) << "a sign, no box for text";
}

TEST_F(MakeOfd, TakesStampsForContentWhenTheOptionsSaySo)
{
    const std::string pdf = pdfFile({ "" }, "/Annots[<</Subtype/Stamp/Name/Draft/F 4/Rect[9 9 190 90]>>]");
    const std::vector<int> expected = squares(pdf, 1);
    ASSERT_EQ(ops->library_init(0, 0), 0);
    for (const int option : { 0, 2 }) {
        ops->library_set_option_a(option);
        EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16) << option;
        kwpw_page *page = ops->load_page(doc, 1);
        // The page looks the same either way. Only the count tells whether the stamp is still an
        // annotation, 1, or has become a part of the page, 0.
        EXPECT_EQ(ops->page_count_annots(page), option ? 0 : 1);
        ops->drop_page(page);
    }
    ops->library_release();
}

TEST_F(MakeOfd, StoresAPictureOnceWithItsOwnBytes)
{
    const TestContext ctx;
    const std::string png = writeFile("picture.png", rgbPicture(40, 20, { 200, 30, 30, 10, 90, 200 }));
    const std::string files = png + '\0' + png + '\0';
    ASSERT_EQ(
        ops->document_convert_files(target.c_str(), "ofd", "", files.data(), int(files.size())), KWPW_OK);
    open(target);
    EXPECT_EQ(ops->count_pages(doc), 2);
    EXPECT_EQ(partsWith(target, ".png"), 1);
    // The pixels have to be equal, without the usual tolerance, since the picture was stored with
    // its own bytes. The second page shows that it uses the same stored picture as the first.
    EXPECT_EQ(pixels(png, 1), pixels(target, 2));
}

TEST_F(MakeOfd, KeepsTheBytesOfJpeg2000)
{
    const std::string digits = // of 4 by 4 red pixels
        "ff4fff51002f000000000004000000040000000000000000000000040000000400000000000000000003070101"
        "070101070101ff52000c00000001000004040001ff5c00044040ff90000a0000000000340001ff93cfb4241400"
        "515c0841816a08cfb428115053b13f200005f89fc7d4141150495c08423ee5343fffd9";
    std::string picture;
    for (size_t i = 0; i < digits.size(); i += 2)
        picture += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    std::string bytes = readFile(pdfFile({ "200 0 0 100 0 0 cm /J Do" }));
    bytes.replace(bytes.find("/XObject<<"), 10, "/XObject<</J 50 0 R");
    bytes.insert(bytes.find("trailer"),
        object(50, stream("/Type/XObject/Subtype/Image/Width 4/Height 4/Filter/JPXDecode", picture)));
    convert(writeFile("jpx.pdf", bytes));
    open(target);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 50, 50), "c81e5a");
    ops->drop_page(page);
    const TestContext ctx;
    fz_archive *zip = fz_open_archive(ctx, target.c_str());
    bool found = false;
    // Searches all parts of the package for one that equals the picture byte for byte: decoding it
    // and storing the pixels would show the same colour but fail here.
    for (int i = 0; i < fz_count_archive_entries(ctx, zip); ++i)
        found |= textOf(ctx, fz_read_archive_entry(ctx, zip, fz_list_archive_entry(ctx, zip, i))) == picture;
    fz_drop_archive(ctx, zip);
    EXPECT_TRUE(found);
}

// Which a PDF document has to ask for. Who shows the picture again finds it decoded.
TEST_F(MakeOfd, LeavesOutTheOpacityOfJpeg2000)
{
    const std::string digits = // red that nobody sees
        "0000000c6a5020200d0a870a00000014667479706a703220000000006a7032200000002d6a70326800000016696864720000"
        "00"
        "01000000010004070700000000000f636f6c7201000000000010000000726a703263ff4fff51003200000000000100000001"
        "00"
        "00000000000000000000010000000100000000000000000004070101070101070101070101ff52000c000000010000040400"
        "01"
        "ff5c00044040ff90000a00000000001e0001ff93cfb40400df800807df800807df800807ffd9";
    std::string picture;
    for (size_t i = 0; i < digits.size(); i += 2)
        picture += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    // The second cm counts in units of the first, so moving by 1 is 100 points: the same picture
    // fills the left and the right half of the page. It is shown twice so that the second time,
    // when it is already decoded, is compared as well.
    std::string bytes = readFile(pdfFile({ "100 0 0 100 0 0 cm /J Do 1 0 0 1 1 0 cm /J Do" }));
    bytes.replace(bytes.find("/XObject<<"), 10, "/XObject<</J 50 0 R");
    bytes.insert(bytes.find("trailer"),
        object(50, stream("/Type/XObject/Subtype/Image/Width 1/Height 1/Filter/JPXDecode", picture)));
    const std::string pdf = writeFile("opacity.pdf", bytes);
    EXPECT_LT(difference(squares(pdf, 1), squares(convert(pdf), 1)), 16);
}

TEST_F(MakeOfd, GivesItsPagesToAnOpenPackage)
{
    PackageBuilder package;
    package.page("");
    const std::string pdf = pdfFile({ "1 0 0 rg 0 0 200 100 re f" });
    open(package.file("into.ofd"));
    // No range of pages is given, so the whole file comes in, here its one red page, and it goes
    // before the empty page that the package had.
    ASSERT_EQ(ops->insert_page_from_file(doc, pdf.c_str(), nullptr, 1), KWPW_OK);
    reopen();
    EXPECT_EQ(ops->count_pages(doc), 2);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 20, 20), "ff0000");
    ops->drop_page(page);
}

TEST_F(MakeOfd, LeavesTheOldFileWhenThereIsNoRoom)
{
    // The points have to be many, so that the package is larger than the limit below even when it
    // is packed.
    std::string noise;
    for (int i = 0; i < 30000; ++i)
        noise += std::to_string(i * 79 % 199) + " " + std::to_string(i * 31 % 97) + " l\n";
    const std::string pdf = pdfFile({ "0 0 m " + noise + "S" });
    writeFile("made.ofd", "old");
    rlimit limit = {};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit is lowered. The hard one stays, else the process could not raise its
    // limit again afterwards.
    const rlimit tiny = { 2000, limit.rlim_max };
    // Writing past the limit sends this signal, which would end the whole program by default. When
    // it is ignored, the write fails with an error, and that is what the conversion has to report.
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tiny);
    const kwpw_result result = ops->document_convert_file(
        pdf.c_str(), target.c_str(), "", "ofd", 1, nullptr, 0);
    // The limit is lifted before anything is checked, since it holds for all files of the process.
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(result, KWPW_CONVERT_FAILED);
    EXPECT_TRUE(readFile(target) == "old");
}

TEST_F(MakeOfd, TurnsAFormIntoATemplateThatDataFills)
{
    const std::string fields = "/Annots[<</Subtype/Widget/FT/Tx/T(full name)/V(old)/DA(/F 12 Tf 0 g)/Rect[10 "
                               "10 190 40]>>"
                               "<</Subtype/Widget/FT/Btn/T(yes)/AS/Off/Rect[10 50 40 80]/MK<</BG[1 1 0]>>>>]";
    std::string bytes = readFile(pdfFile({ "" }, fields));
    // The fields are written straight into the page's annotations and have no object numbers, so
    // the form's list names object 30, the page. The tests with such a list count on the fields
    // being found on the page.
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[30 0 R]>>");
    const std::string pdf = writeFile("form.pdf", bytes);
    open(makeTemplate(pdf));
    EXPECT_EQ(ops->document_get_type(doc), KWPW_TYPE_OFD_TEMPLATE);
    char *data = nullptr;
    int length = 0;
    ASSERT_EQ(ops->form_data_text(doc, &data, &length), KWPW_OK);
    std::string filled = data;
    ops->free(data);
    ASSERT_NE(filled.find("<full_name_0>old<"), std::string::npos) << filled;
    filled.replace(filled.find("old"), 3, "new");
    filled.replace(filled.find("false"), 5, "true");
    // Data with another root must be refused and leave the template usable, since the next line
    // fills the same document. The field "full name" has become full_name_0, as XML allows no
    // blank in a name.
    EXPECT_NE(ops->generate_designer_doc(doc, "data", "<other/>"), KWPW_OK);
    ASSERT_EQ(ops->generate_designer_doc(doc, "data", filled.c_str()), KWPW_OK);
    reopen();
    // Filling makes a form out of the template, and this kind must also be kept when the document
    // is saved and opened again.
    EXPECT_EQ(ops->document_get_type(doc), KWPW_TYPE_OFD_FORM);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 15, 30), "ffff00"); // the frame
    ops->drop_page(page);
    EXPECT_EQ(text(testFolder() + "/reopened.ofd").substr(0, 3), "new");
}

// The picture of a field may say more than its value.
TEST_F(MakeOfd, DrawsFormFieldsAsTheyLook)
{
    const std::string fields = "/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(1234.5)/DA(/F 12 Tf 0 g)/Rect[10 50 "
                               "190 "
                               "90]/AP<</N 41 0 R>>>>"
                               "<</Subtype/Widget/FT/Btn/Ff 65536/T(b)/Rect[10 5 190 45]/AP<</N 42 0 R>>>>]";
    std::string bytes = readFile(pdfFile({ "" }, fields));
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[30 0 R]>>");
    const std::string look = "/Type/XObject/Subtype/Form/BBox[0 0 180 40]/Resources<</Font<</F 3 0 R>>>>";
    // The first field has the value 1234.5, but its picture says RMB 1,234.50 and has a red part
    // that no value could tell. A plain conversion has to take the picture; the template takes the
    // value, because that is what will be changed.
    bytes.insert(bytes.find("trailer"),
        object(41, stream(look, "BT /F 12 Tf 2 9 Td (RMB 1,234.50) Tj ET 1 0 0 rg 120 0 60 40 re f"))
            + object(42, stream(look, ".8 g 0 0 180 40 re f 0 g BT /F 30 Tf 2 9 Td (Send) Tj ET")));
    const std::string pdf = writeFile("form.pdf", bytes);
    const std::vector<int> expected = squares(pdf, 1);
    EXPECT_LT(difference(expected, squares(convert(pdf), 1)), 16);
    EXPECT_EQ(text(target), "RMB 1,234.50\nSend\n");
    EXPECT_EQ(ops->document_get_type(doc), KWPW_TYPE_OFD);
    makeTemplate(pdf); // which has the value to be changed, and what nobody fills in
    EXPECT_EQ(text(target), "Send\n1234.5\n");
}

TEST_F(MakeOfd, LetsNobodyFillInWhatWasSealed)
{
    for (const bool sealed : { false, true }) {
        // The signature field has a value only when it was sealed. Then the result is a plain
        // document and no template, but the text of the other field still has to be there.
        std::string bytes = readFile(pdfFile(
            { "" }, "/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(agreed)/DA(/F 12 Tf 0 g)/Rect[10 10 190 40]>>]"));
        bytes.replace(bytes.find("/Catalog"), 8,
            std::string("/Catalog/AcroForm<</Fields[30 0 R<</FT/Sig/T(s)") + (sealed ? "/V<<>>" : "")
                + ">>]>>");
        EXPECT_EQ(text(makeTemplate(writeFile("form.pdf", bytes))).substr(0, 6), "agreed");
        EXPECT_EQ(ops->document_get_type(doc), sealed ? KWPW_TYPE_OFD : KWPW_TYPE_OFD_TEMPLATE);
    }
}

TEST_F(MakeOfd, KeepsTheLookOfFormFields)
{
    const std::string fields
        = "/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(bold)/DA(/B 12 Tf 1 0 0 rg)/Rect[9 70 90 "
          "90]/DR<</Font<</B<</Type/Font/BaseFont/ABCDEF+Song-BoldItalic>>>>>>>>"
          "<</Subtype/Widget/FT/Ch/T(b)/V(y)/Opt[[(x)(Ex)][(y)(Why)]]/Rect[9 9 90 60]>>"
          "<</Subtype/Widget/FT/Ch/Ff 131072/T(c)/V(n)/Opt[[(n)(Nay)]]/Rect[99 9 190 60]>>"
          "<</Subtype/Widget/FT/Ch/Ff 131072/T(d)/V(y)/Opt[(No)[(y)(Yes)]]/Rect[99 70 190 90]>>]";
    std::string bytes = readFile(pdfFile({ "" }, fields));
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</NeedAppearances true/Fields[30 0 R]>>");
    const std::string pdf = writeFile("form.pdf", bytes);
    // Choices are written as pairs of stored and shown word, and the page shows the second: "Why"
    // for y. The list b shows all its options, the other two only the chosen one.
    EXPECT_EQ(text(makeTemplate(pdf)), "bold\nEx\nWhy Nay\nYes\n");
    kwpw_template *form = ops->template_open(doc, 1);
    ASSERT_EQ(ops->template_field_count(form), 4);
    // The name ABCDEF+Song-BoldItalic is taken apart into family, weight and slant. Fields b and c
    // keep the stored words y and n. In d the option No is a single word and not a pair, and the
    // field is kept by its shown words, so y becomes Yes.
    const std::vector<const char *> expected[] = {
        { "FontName=\"Song\"", "Italic=\"true\"", "Weight=\"700\"", "Mono=\"false\"",
            "FontColor=\"255 0 0\"" },
        { "Value=\"y\"", ">x</value>", ">y</value>" },
        { "Value=\"n\"", ">n</value>" },
        { "Value=\"Yes\"", ">No</value>", ">Yes</value>" },
    };
    for (int i = 0; i < 4; ++i) {
        char *xml = nullptr;
        EXPECT_TRUE(ops->template_get_field(form, i, &xml));
        for (const char *part : expected[i])
            EXPECT_TRUE(strstr(xml, part)) << part << " in " << xml;
        ops->free(xml);
    }
    ops->template_close(form);
}

// What was a form is one again, whatever it was in between.
TEST_F(MakeOfd, GivesFormFieldsBack)
{
    const std::string look = "/AP<</N<</on 8 0 R/Off 8 0 R>>>>";
    const std::string fields = "/Annots[<</Subtype/Widget/FT/Tx/T(a.b)/V(one\\rtwo)/Ff 4096/DA(/F 12 Tf 1 0 "
                               "0 "
                               "rg)/Rect[9 50 90 90]>>"
                               "<</Subtype/Widget/FT/Ch/T(c)/V(y)/Opt[[(x)(Ex)][(y)(Why)]]/Rect[9 9 90 40]>>"
                               "<</Subtype/Widget/FT/Btn/T(d)/V/on/AS/on/Rect[100 60 120 80]"
        + look + ">>" + "41 0 R 42 0 R]";
    std::string bytes = readFile(pdfFile({ "" }, fields));
    const std::string button = "<</Subtype/Widget/Parent 40 0 R/MK<</BC[0]>>" + look;
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[40 0 R]>>");
    // Object 40 is one field with two buttons, of which the first is on. Both are made from the
    // same keys and differ only in state and place.
    bytes.insert(bytes.find("trailer"),
        object(40, "<</FT/Btn/Ff 49152/T(e)/V/on/Kids[41 0 R 42 0 R]>>")
            + object(41, button + "/AS/on/Rect[100 10 130 40]>>")
            + object(42, button + "/AS/Off/Rect[150 10 180 40]>>"));
    const std::string pdf = testFolder() + "/form-again.pdf";
    makeTemplate(writeFile("form.pdf", bytes));
    // The comma makes sure that the package is open before its page is loaded, since doc changes
    // with it. The buttons have their middles at 115 and 165 points, so at 153 and 220 pixels.
    kwpw_page *page = (open(target), ops->load_page(doc, 1));
    EXPECT_EQ(colour(page, 153, 100), "000000");
    EXPECT_EQ(colour(page, 220, 100), "ffffff") << "the button that is off has a frame and nothing else";
    ops->drop_page(page);
    ASSERT_EQ(ops->document_convert_file(target.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    EXPECT_LT(difference(squares(target, 1), squares(pdf, 1)), 16);

    const TestContext ctx;
    pdf_document *made = pdf_open_document(ctx, pdf.c_str());
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, made), "Root/AcroForm/Fields");
    std::string found;
    for (int i = 0; i < pdf_array_len(ctx, form); ++i) {
        pdf_obj *field = pdf_array_get(ctx, form, i), *value = pdf_dict_get(ctx, field, PDF_NAME(V));
        // Writes name, kind, value and number of buttons for each field. The dot in a.b would mean
        // a field within a field, so the name comes back as a_b. The two buttons have to come back
        // as one field, "e Btn on 2", else choosing one would not switch off the other.
        found += std::string(pdf_dict_get_text_string(ctx, field, PDF_NAME(T))) + " "
            + pdf_to_name(ctx, pdf_dict_get(ctx, field, PDF_NAME(FT))) + " "
            + (pdf_is_name(ctx, value) ? "on" : pdf_to_text_string(ctx, value)) + " "
            + std::to_string(pdf_array_len(ctx, pdf_dict_get(ctx, field, PDF_NAME(Kids)))) + "\n";
    }
    EXPECT_EQ(found, "a_b Tx one\ntwo 0\nc Ch y 0\nd Btn on 0\ne Btn on 2\n");
    fz_drop_document(ctx, &made->super);

    EXPECT_NE(readFile(pdf).find("AcroForm"), std::string::npos);

    // Under a seal nobody fills in anything.
    TestProvider provider;
    // Signs the package that was a form a moment ago and converts it again. Its look stays, but
    // the PDF document must have no form at all.
    Signed filled(target);
    ASSERT_EQ(filled.sign(provider), KWPW_OK);
    const std::string sealed = filled.save();
    ASSERT_EQ(ops->document_convert_file(sealed.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    EXPECT_EQ(readFile(pdf).find("AcroForm"), std::string::npos);
}

// Fields of packages know only upright text; all other stays as it is.
TEST_F(MakeOfd, KeepsTheTextOfFieldsOnTurnedPages)
{
    for (const bool upright : { false, true }) {
        // The page is turned by 90 degrees. A field that is turned as well reads upright and
        // becomes one that can be filled in; the other would stand sideways, so it is only drawn.
        const std::string field = "/Rotate 90/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(Wide)/DA(/F 40 Tf 0 "
                                  "g)/Rect["
            + std::string(upright ? "20 5 70 95]/MK<</R 90>>" : "20 20 180 70]") + ">>]";
        std::string bytes = readFile(pdfFile({ "" }, field));
        bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[30 0 R]>>");
        const std::string pdf = writeFile("form.pdf", bytes);
        const std::vector<int> expected = squares(pdf, 1);
        EXPECT_LT(*std::min_element(expected.begin(), expected.end()), 200);
        const int changed = difference(expected, squares(makeTemplate(pdf), 1));
        // The look is compared just for the field that stays a drawing. An upright one is drawn
        // anew from its value, so only its Form.xml is asked for.
        EXPECT_TRUE(upright || changed < 16) << changed;
        EXPECT_EQ(partsWith(target, "Form.xml"), upright ? 1 : 0);
    }
}

TEST_F(MakeOfd, LeavesHiddenFormFieldsOut)
{
    const std::string fields = "/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(hidden)/F 2/Rect[9 70 90 "
                               "90]/MK<</BG[0]>>>>"
                               "<</Subtype/Widget/FT/Tx/T(b)/V(shown)/Rect[9 9 90 40]>>]";
    std::string bytes = readFile(pdfFile({ "" }, fields));
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[30 0 R]>>");
    const std::string pdf = writeFile("form.pdf", bytes);
    EXPECT_EQ(text(makeTemplate(pdf)), "shown\n");
    kwpw_page *page = ops->load_page(doc, 1);
    // The hidden field reaches from 70 to 90 points in height and has a black ground. Pixel 30, 25
    // is 22.5 points from the left and 81 from the bottom, so it would be black if the field were
    // drawn.
    EXPECT_EQ(colour(page, 30, 25), "ffffff"); // nor its frame
    ops->drop_page(page);
}

TEST_F(MakeOfd, LeavesNothingOfADeletedFormPage)
{
    std::string bytes = readFile(
        pdfFile({ "", "" }, "/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(b)/Rect[9 9 90 40]>>]"));
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[30 0 R]>>");
    const std::string pdf = writeFile("form.pdf", bytes);
    open(makeTemplate(pdf));
    // Each of the two pages has a form part of its own. Deleting page 1 must remove its part from
    // the saved package and not just its entry in the list of pages.
    EXPECT_EQ(partsWith(target, "Form.xml"), 2);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    reopen();
    const std::string left = testFolder() + "/reopened.ofd";
    EXPECT_EQ(partsWith(left, "Form.xml"), 1);
    EXPECT_EQ(partsWith(left, "Content.xml"), 2) << "the page and its template";
}

// MuPDF draws such fields by itself, aside from the document.
TEST_F(MakeOfd, LetsFieldsWithoutAPictureComeIntoOtherPdfDocuments)
{
    std::string bytes = readFile(pdfFile(
        { "", "" }, "/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(filled)/DA(/F 12 Tf 0 g)/Rect[9 9 90 40]>>]"));
    bytes.replace(bytes.find("/Catalog"), 8, "/Catalog/AcroForm<</NeedAppearances true/Fields[30 0 R]>>");
    const std::string form = writeFile("form.pdf", bytes), joined = testFolder() + "/joined.pdf";
    const std::string files = form + '\0' + form + '\0';
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "pdf", "", files.data(), int(files.size())), KWPW_OK);
    open(joined);
    ASSERT_EQ(ops->count_pages(doc), 4);
    // Pages 1 and 4 are the first of the first copy and the last of the second, so both copies are
    // covered. Their pixels have to equal those of the source exactly.
    for (const int page : { 1, 4 })
        EXPECT_EQ(pixels(form, 1), pixels(joined, page));
}
