/*
 * Drives conversions through the engine's table of functions and reads the results back as text,
 * as colours at chosen points or as raw bytes. The sources are packages put together from XML,
 * small PDF files and pictures, and each result is opened anew, so that a lost page, letter or
 * colour shows. Colours are three digits from 0 to 9 for red, green and blue: 900 is red, 999 is
 * white. Other tests join, split or stop the work and check which file is left. One test without
 * the fixture looks at the bytes of a font table.
 */
#include "engine/fitz/font_subset.h"
#include "tests/engine/file_content.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/picture.h"

#include <map>
#include <gtest/gtest.h>

namespace {

// Each test gets a new object, with ops loaded before its body runs. The target has no suffix:
// tests add one, or write to the bare name and rely on the engine to know the kind of file by its
// content.
class Convert : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
    // The caller has to close the document. A failure is noted with the name of the file but does
    // not end the test.
    kwpw_document *open(const std::string &name)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &doc, 0), KWPW_OK) << name;
        return doc;
    }
    // Number of pages and the text of the file.
    std::pair<int, std::string> read(const std::string &name)
    {
        kwpw_document *doc = open(name);
        void *text = nullptr;
        int length = 0;
        EXPECT_EQ(ops->document_convert_to_buffer(doc, &text, &length, "txt", 0, nullptr, 0), KWPW_OK);
        // Text and page count are taken while the document is open. The string is a copy, so the
        // engine's text can go back through its own free right after.
        const std::pair<int, std::string> result(ops->count_pages(doc), static_cast<char *>(text));
        ops->free(text);
        ops->close_document(doc);
        return result;
    }
    kwpw_ops *ops = nullptr;
    const std::string target = testFolder() + "/converted";
};

// The text of a file for word processors, without its blanks.
std::string wordsOf(const std::string &file)
{
    const TestContext ctx;
    fz_archive *archive = fz_open_archive(ctx, file.c_str());
    const std::string xml = textOf(ctx, fz_read_archive_entry(ctx, archive, "word/document.xml"));
    fz_drop_archive(ctx, archive);
    std::string words;
    // The flag goes up at < before the letter is judged, and down at > after it, so neither
    // bracket is kept. Entities are not decoded: a Tibetan letter stays as &#xf40; and the tests
    // expect it that way.
    bool tag = false;
    for (const char letter : xml) {
        tag = tag || letter == '<';
        if (!tag && letter > ' ')
            words += letter;
        tag = tag && letter != '>';
    }
    return words;
}

// On a page whose objects know it as 5.
void showPicture(PackageBuilder *package, const std::string &objects, const std::string &png)
{
    package->commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package->page(objects)
        .part("Doc_0/picture.png", png)
        .part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res")
                + "<ofd:MultiMedias><ofd:MultiMedia ID=\"5\" Type=\"Image\"><ofd:MediaFile>picture.png"
                  "</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
}

} // namespace

TEST_F(Convert, MakesAPdfThatKeepsChineseTextAndLittleOfItsFont)
{
    const std::string drawing = writeFile("text.svg",
        "<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"300\" height=\"99\">"
        "<text x=\"9\" y=\"40\" font-family=\"SimSun\">永和九年 abc</text></svg>");
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(ops->document_convert_file(drawing.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    const auto [pages, text] = read(pdf);
    EXPECT_EQ(pages, 1);
    EXPECT_NE(text.find("永和九年 abc"), std::string::npos) << text;
    // A whole Chinese font takes millions of bytes, so a file this small can hold no more than the
    // glyphs that are used.
    EXPECT_LT(readFile(pdf).size(), 60000u);
}

TEST_F(Convert, KeepsAnnotationsThatOtherProgramsCanEdit)
{
    // The two annotations differ in their attributes, place and colour, while author, date and
    // remark are the same. The square of 10 by 10 fills the boundary given as place.
    const auto annot = [](const std::string &attributes, const std::string &place, const std::string &fill) {
        return "<ofd:Annot ID=\"9\" " + attributes
            + " Creator=\"李\" LastModDate=\"2024-05-06 "
              "07:08:09\"><ofd:Remark>why</ofd:Remark><ofd:Appearance "
              "Boundary=\""
            + place
            + "\"><ofd:PathObject ID=\"8\" Boundary=\"0 0 10 10\" Fill=\"true\" "
              "Stroke=\"false\"><ofd:FillColor "
              "Value=\""
            + fill
            + "\"/><ofd:AbbreviatedData>M 0 0 L 10 0 L 10 10 L 0 10 C</ofd:AbbreviatedData></ofd:PathObject>"
              "</ofd:Appearance></ofd:Annot>";
    };
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    package.page("").part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page "
              "PageID=\"100\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/Annotation.xml",
        PackageBuilder::root("PageAnnot")
            + annot("Type=\"Highlight\" Subtype=\"Highlight\"", "5 5 10 10", "255 255 0")
            + annot("Type=\"Path\" Subtype=\"Rectangle\" Visible=\"false\"", "5 25 10 10", "255 0 0")
            + "</ofd:PageAnnot>");
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    const Picture shown(pdf);
    // The yellow mark has its middle at 10, 10, and the red one, which is invisible, at 10, 30. So
    // the first point gives 990 and the second the bare paper, 999.
    EXPECT_EQ(shown.at(10, 10) + shown.at(10, 30), "990999");

    const TestContext ctx;
    pdf_document *doc = pdf_open_document(ctx, pdf.c_str());
    pdf_page *page = pdf_load_page(ctx, doc, 0);
    pdf_annot *mark = pdf_first_annot(ctx, page);
    ASSERT_TRUE(mark);
    EXPECT_EQ(pdf_annot_type(ctx, mark), PDF_ANNOT_HIGHLIGHT);
    EXPECT_STREQ(pdf_annot_author(ctx, mark), "李");
    EXPECT_STREQ(pdf_annot_contents(ctx, mark), "why");
    int count = 0;
    float color[4] = {};
    // MuPDF fills as many of the four places as the colour has parts and says so in count. The 255
    // 255 0 of the package must arrive as three parts from 0 to 1.
    pdf_annot_color(ctx, mark, &count, color);
    EXPECT_EQ(std::vector<float>(color, color + count), std::vector<float>({ 1, 1, 0 }));
    tm date = {};
    // Years count from 1900 and months from 0, so 124 and 4 stand for May 2024. With -1, mktime
    // itself decides about summer time, as the date of the package is taken for local time.
    date.tm_year = 124;
    date.tm_mon = 4;
    date.tm_mday = 6;
    date.tm_hour = 7;
    date.tm_min = 8;
    date.tm_sec = 9;
    date.tm_isdst = -1;
    EXPECT_EQ(pdf_annot_modification_date(ctx, mark), mktime(&date));
    EXPECT_FALSE(pdf_next_annot(ctx, mark)) << "what nobody sees is left out";
    // The mark belongs to the page and must not be used from here on.
    fz_drop_page(ctx, &page->super);
    pdf_drop_document(ctx, doc);
}

// A page with a mask becomes a picture, which shows what the page does.
TEST_F(Convert, ShowsAllThatStandsBesideAMask)
{
    const std::string square = "<ofd:PathObject ID=\"9\" Boundary=\"5 5 10 10\" Fill=\"true\"><ofd:FillColor "
                               "Value=\"255 0 0\"/><ofd:AbbreviatedData>M 0 0 L 10 0 L 10 10 L 0 10 C"
                               "</ofd:AbbreviatedData></ofd:PathObject>";
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    package.page(square).part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page "
              "PageID=\"100\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/Annotation.xml",
        PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"8\" Type=\"Path\" Subtype=\"RectMask\"><ofd:Appearance Boundary=\"25 5 20 "
              "20\">"
            + square + "</ofd:Appearance></ofd:Annot></ofd:PageAnnot>");
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    const Picture shown(pdf);
    // The square in the annotation counts from the corner of its boundary at 25, 5. It covers 30
    // to 40 across and 10 to 20 down, so 35, 15 is its middle. The square of the page is met at
    // 10, 10, and 40, 40 is bare paper.
    EXPECT_EQ(shown.at(10, 10) + shown.at(35, 15) + shown.at(40, 40), "900900999");
}

// A blank page is a statement, too.
TEST_F(Convert, RefusesAPageThatCannotBeRead)
{
    // The content of the second page breaks off within its tags, while the first page is sound.
    PackageBuilder package;
    package.page("").page("").part("Doc_0/Pages/Page_1/Content.xml", "<ofd:Page><ofd:Content>");
    kwpw_document *doc = open(package.file("broken.ofd"));
    // Pages 1 and 2 together must fail as a whole: the old file stays as it was, and the reason
    // names page 2. Then page 1 alone succeeds under the same name, which shows that the failure
    // did not spoil the open document.
    for (const std::string suffix : { "pdf", "png", "svg", "txt" }) {
        const std::string file = writeFile("target." + suffix, "old");
        EXPECT_EQ(
            ops->document_convert_range(doc, file.c_str(), suffix.c_str(), 1, "1,2", 0), KWPW_PAGE_UNREADABLE)
            << suffix;
        char *reason = ops->error_message(doc, KWPW_PAGE_UNREADABLE);
        EXPECT_STREQ(reason, "第2页无法读取");
        ops->free(reason);
        EXPECT_EQ(readFile(file), "old");
        EXPECT_EQ(ops->document_convert_range(doc, file.c_str(), suffix.c_str(), 1, "1", 0), KWPW_OK);
    }
    // Pictures of several pages are written to one numbered file each. Page 1 could be read, yet
    // its file must not be there either.
    EXPECT_NE(access((testFolder() + "/target_1.png").c_str(), F_OK), 0) << "nor is a part of them written";
    ops->close_document(doc);
}

TEST_F(Convert, KeepsTheUnseenTextOfScannedPages)
{
    PackageBuilder package;
    package.page(
        "<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Size=\"9\" Alpha=\"0\"><ofd:TextCode X=\"0\" "
        "Y=\"9\">abc</ofd:TextCode></ofd:TextObject>");
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    // Alpha 0 hides the letters on the page, but they must still be written to the PDF as text
    // that can be read.
    EXPECT_EQ(read(pdf).second.substr(0, 3), "abc");
}

// Their shapes would make a file a hundred times as large.
TEST_F(Convert, WritesLettersWithLinesAsText)
{
    const std::string line = "<ofd:StrokeColor Value=\"255 0 0\"/>";
    // Text is filled unless it says otherwise. So Stroke alone asks for fill and line together,
    // mode 2, and with Fill set to false the line stands alone, mode 1.
    const struct {
        const char *attributes, *mode;
    } cases[] = {
        { "Stroke=\"true\" Fill=\"false\"", "1 Tr" },
        { "Stroke=\"true\"", "2 Tr" },
    };
    for (const auto &one : cases) {
        PackageBuilder package;
        package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        package
            .part("Doc_0/PublicRes.xml",
                PackageBuilder::root("Res")
                    + "<ofd:Fonts><ofd:Font ID=\"3\" FontName=\"宋体\"/></ofd:Fonts></ofd:Res>")
            .page("<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Size=\"9\" Font=\"3\" "
                + std::string(one.attributes) + ">" + line
                + "<ofd:TextCode X=\"0\" Y=\"9\">abc</ofd:TextCode></ofd:TextObject>");
        const std::string pdf = target + ".pdf";
        ASSERT_EQ(ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0),
            KWPW_OK);
        const std::string content = contentOf(pdf), text = read(pdf).second;
        EXPECT_NE(content.find(one.mode), content.npos) << one.attributes;
        // Curves are written with the operator c at the end of a line, so a content without it
        // holds no outlines of these letters.
        EXPECT_EQ(content.find(" c\n"), content.npos) << one.attributes;
        EXPECT_EQ(text.substr(0, 3), "abc") << one.attributes;
        // Filling and line must come from one text. If they were written as two, the same letters
        // would be found again behind the first three.
        EXPECT_EQ(text.find("abc", 3), text.npos) << one.attributes;
    }
}

// Other programs take a gap between letters for a blank.
TEST_F(Convert, LeavesNoGapsInUnseenTextOfAMissingFont)
{
    // Five letters take four distances. The 8.8 behind the T, at a letter size of 10, suits the
    // font that is missing. If the T of another font is narrower, a gap is left that could be read
    // as a blank.
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package
        .part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res")
                + "<ofd:Fonts><ofd:Font ID=\"3\" FontName=\"Nobody Has It\"/></ofd:Fonts></ofd:Res>")
        .page("<ofd:TextObject ID=\"9\" Boundary=\"0 0 99 20\" Font=\"3\" Size=\"10\" Fill=\"false\">"
              "<ofd:TextCode X=\"5\" Y=\"9\" DeltaX=\"8.8 5 3 5\">Tel11</ofd:TextCode></ofd:TextObject>");
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    EXPECT_EQ(read(pdf).second.substr(0, 5), "Tel11");
}

// What MuPDF's PDF device cannot draw itself looks the same nevertheless.
TEST_F(Convert, MakesAPdfThatLooksLikeThePackage)
{
    // Each path is a square of 40 by 40 at the corner of the page. What makes a scene special
    // comes in through the attributes and children.
    const auto path = [](const std::string &attributes, const std::string &children) {
        return "<ofd:PathObject ID=\"9\" Boundary=\"0 0 40 40\" " + attributes + ">" + children
            + "<ofd:AbbreviatedData>M 0 0 L 40 0 L 40 40 L 0 40 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    const std::string blueGround = path("Fill=\"true\"", "<ofd:FillColor Value=\"0 0 255\"/>");
    const std::string shading = "<ofd:AxialShd StartPoint=\"0 0\" EndPoint=\"40 0\"><ofd:Segment><ofd:Color "
                                "Value=\"255 0 0\"/></ofd:Segment><ofd:Segment><ofd:Color Value=\"255 0 0\"/>"
                                "</ofd:Segment></ofd:AxialShd>";
    // This clip is no area but a line of width 2 at the height of 20, so a strip from 19 to 21 is
    // all that it leaves of a square.
    const std::string clip = "<ofd:Clips><ofd:Clip><ofd:Area><ofd:Path Boundary=\"0 0 40 40\" "
                             "Stroke=\"true\" "
                             "LineWidth=\"2\"><ofd:AbbreviatedData>M 0 20 L 40 20</ofd:AbbreviatedData>"
                             "</ofd:Path></ofd:Area></ofd:Clip></ofd:Clips>";
    // Two areas that end where their boundaries do; their object is turned.
    const std::string area = "<ofd:Area><ofd:Path Boundary=\"0 0 40 20\"><ofd:AbbreviatedData>M 0 0 L 40 0 L "
                             "40 "
                             "40 L 0 40 C</ofd:AbbreviatedData></ofd:Path></ofd:Area>",
                      areas = "<ofd:Clips><ofd:Clip>" + area + area + "</ofd:Clip></ofd:Clips>";
    const auto picture = [](const char *place, const char *attributes) {
        return "<ofd:ImageObject ID=\"9\" Boundary=\"" + std::string(place) + "\" ResourceID=\"5\" "
            + attributes + "/>";
    };
    // Each scene is looked at near its upper edge, at 20, 2, and in its middle, at 20, 20. The
    // line of width 8 reaches 4 inward and so covers just the first. In the turned object, 20, 20
    // lies 0.6 * 20 + 0.8 * 20 = 28 down by its own measure, beyond the 20 of the boundary, and
    // stays blue although the path goes on to 40. The edge point lies 0.6 * 20 + 0.8 * 2 = 13.6
    // down and is red.
    const struct {
        const char *name;
        std::string objects;
        const char *at_edge, *in_the_middle; // colours
    } scenes[] = {
        { "white of a gray colour space comes first",
            path("Fill=\"true\" Stroke=\"false\"", "<ofd:FillColor ColorSpace=\"1\" Value=\"255\"/>"), "999",
            "999" },
        { "a line with a gradient",
            blueGround + path("LineWidth=\"8\"", "<ofd:StrokeColor>" + shading + "</ofd:StrokeColor>"), "900",
            "009" },
        { "a region of two areas",
            blueGround
                + path("CTM=\"0.8 -0.6 0.6 0.8 0 0\" Fill=\"true\"",
                    "<ofd:FillColor Value=\"255 0 0\"/>" + areas),
            "900", "009" },
        { "a seal behind a pale picture",
            picture("0 25 40 15", "Alpha=\"90\"") + picture("0 0 40 25", "BlendMode=\"Multiply\""), "900",
            "900" },
        { "a region that is a line",
            blueGround + path("Fill=\"true\"", "<ofd:FillColor Value=\"255 0 0\"/>" + clip), "009", "900" },
    };
    const std::string pdf = target + ".pdf";
    for (const auto &scene : scenes) {
        PackageBuilder package;
        package.size = "0 0 50 50";
        package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        package.part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res")
                + "<ofd:ColorSpaces><ofd:ColorSpace ID=\"1\" "
                  "Type=\"GRAY\"/></ofd:ColorSpaces><ofd:MultiMedias>"
                  "<ofd:MultiMedia ID=\"5\" Type=\"Image\"><ofd:MediaFile>/Doc_0/red.png</ofd:MediaFile>"
                  "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
        package.part("Doc_0/red.png", rgbPicture(1, 1, { 255, 0, 0 }));
        package.page(scene.objects);
        ASSERT_EQ(ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0),
            KWPW_OK);
        const Picture shown(pdf);
        EXPECT_EQ(shown.at(20, 2), scene.at_edge) << scene.name;
        EXPECT_EQ(shown.at(20, 20), scene.in_the_middle) << scene.name;
    }
    // What only a picture can show there is a picture of the line, not of the page.
    const std::string bytes = readFile(pdf);
    // Gives the number behind the first place where the name stands, or 0 without one. The file
    // still holds the last scene, whose region is a line.
    const auto side = [&bytes](const char *name) {
        const size_t found = bytes.find(name);
        return found == std::string::npos ? 0 : atoi(bytes.c_str() + found + strlen(name));
    };
    // A missing picture would give 0 and pass the next check as a very flat one.
    EXPECT_GT(side("/Height "), 0);
    // A strip of 40 by 2 is far wider than high, while a picture of the page of 50 by 50 would be
    // square.
    EXPECT_LT(side("/Height "), side("/Width ") / 2);
}

// Half of it lies outside of the annotation.
TEST_F(Convert, KeepsTheWholeLineOfAnAnnotation)
{
    PackageBuilder package;
    package.size = "0 0 50 50";
    const PdfFile blank({ "1 1 1 rg" }, 50, 50);
    const std::string pdf = target + "-line.pdf";
    // The same steps run on a package and on a PDF, as the line must come out whole from either.
    for (const std::string &source : { package.page("").file(), blank.name }) {
        kwpw_document *doc = open(source);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_annot *annot = ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
        // These are pixels, 96 to the inch, so 48 is 12.7 mm. The line of 12 pixels is 3.2 mm wide
        // and reaches 1.6 to either side, from 11.1 to 14.3. So 11.4 and 14 are red and 15 is
        // white. If the line were cut off at the rectangle, 11.4 would be white, too.
        EXPECT_EQ(ops->annot_set_rect(annot, 48, 48, 144, 144), KWPW_OK);
        EXPECT_EQ(ops->annot_set_rectangle_path(annot, 48, 48, 144, 144), KWPW_OK);
        EXPECT_EQ(ops->annot_set_line_width(annot, 12), KWPW_OK);
        const float red[] = { 1, 0, 0, 1 };
        EXPECT_EQ(ops->annot_set_stroke_color(annot, red, 3), KWPW_OK);
        EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
        ops->drop_page(page);
        EXPECT_EQ(ops->document_convert(doc, pdf.c_str(), "pdf", 1), KWPW_OK);
        ops->close_document(doc);
        const Picture shown(pdf);
        EXPECT_EQ(shown.at(11.4, 25), "900") << source;
        EXPECT_EQ(shown.at(14, 25), "900") << source;
        EXPECT_EQ(shown.at(15, 25), "999") << source;
    }
}

// A font has one sign for letters that stand above each other, and another for their vowel.
TEST_F(Convert, KeepsTibetanVowelsAsTheyAre)
{
    PackageBuilder package;
    const std::string pdf = target + "-vowels.pdf", words = "འགྲོ་དགོས",
                      source = package
                                   .page("<ofd:TextObject ID=\"7\" Boundary=\"0 0 90 20\" Font=\"3\" "
                                         "Size=\"5\">"
                                         "<ofd:TextCode X=\"5\" Y=\"9\">"
                                       + words + "</ofd:TextCode></ofd:TextObject>")
                                   .file();
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    // The whole text is compared, so a vowel that is lost, doubled or moved to another place
    // fails. The line break at the end comes from the text writer.
    EXPECT_EQ(read(pdf).second, words + "\n");
}

// As the blank and the mark within Mongolian words, which one sign draws. Fonts say one of them.
TEST_F(Convert, KeepsLettersThatShareASign)
{
    // Glyph 40 stands for two letters in each file: a and b in the first, d and a in the second. A
    // table that holds one letter for each glyph would read abc as aac, and joining both files
    // into one PDF brings in a third meaning.
    const auto signs = [](const std::string &letters) {
        PackageBuilder package;
        return package
            .page("<ofd:TextObject ID=\"7\" Boundary=\"0 0 90 20\" Font=\"3\" Size=\"5\"><ofd:CGTransform "
                  "CodePosition=\"0\" CodeCount=\"3\" GlyphCount=\"3\"><ofd:Glyphs>40 40 41</ofd:Glyphs>"
                  "</ofd:CGTransform><ofd:TextCode X=\"5\" Y=\"9\" DeltaX=\"4 4\">"
                + letters + "</ofd:TextCode></ofd:TextObject>")
            .file(letters + ".ofd");
    };
    // A list of files is one run of bytes in which each name is closed by a zero byte. Its size
    // has to be passed along, since the first zero does not end it.
    const std::string files = signs("abc") + '\0' + signs("das") + '\0', pdf = target + "-signs.pdf";
    ASSERT_EQ(ops->document_convert_files(pdf.c_str(), "pdf", "", files.data(), int(files.size())), KWPW_OK);
    EXPECT_EQ(read(pdf).second, "abc\ndas\n");
}

// Of a form in Mongolian, or at the edge of an exam paper.
TEST_F(Convert, KeepsTheCellsOfATurnedTableApart)
{
    // Each entry holds the corner of a cell in its first five characters, then a blank, and its
    // text from the seventh on.
    std::string cells;
    for (const char *cell : { "20 10 name", "20 40 Li", "40 10 age", "40 40 35" }) {
        const std::string place(cell, 5);
        // The length of the text so far serves as the ID. It grows with every cell, so no ID comes
        // twice.
        cells += "<ofd:TextObject ID=\"" + std::to_string(cells.size()) + "\" Boundary=\"" + place
            + " 8 28\" CTM=\"0 1 -1 0 8 0\" Font=\"3\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\">" + (cell + 6)
            + "</ofd:TextCode></ofd:TextObject>";
    }
    PackageBuilder package;
    const std::string source = package.page(cells).file(), document = target + ".docx";
    // The CTM turns the letters by a quarter, so they run down the page. Cells of one line share
    // their x and differ in y: at 20 stand name and Li, at 40 age and 35. Sorted as if upright,
    // name and age would form a line.
    EXPECT_EQ(read(source).second, "name Li\nage 35\n");
    ASSERT_EQ(
        ops->document_convert_file(source.c_str(), document.c_str(), "", "docx", 1, nullptr, 0), KWPW_OK);
    EXPECT_EQ(wordsOf(document), "nameLiage35");
}

// Full pages of a script that joins its letters, and cells that hold a dash.
TEST_F(Convert, WordProcessorsGetTheWholePage)
{
    const std::string document = target + ".docx";
    // The first text is the letter in the package, the second what the word processor's file has
    // for it. The Tibetan one is written there as an entity.
    for (const auto &[letter, written] :
        std::map<std::string, std::string>{ { "ཀ", "&#xf40;" }, { "a", "a" } }) {
        std::string cells, all;
        for (int row = 1; row < 60; ++row) {
            const std::string number = std::to_string(row);
            cells += "<ofd:TextObject ID=\"" + number + "\" Boundary=\"20 " + std::to_string(row * 4)
                + " 50 4\" Font=\"3\" Size=\"3\"><ofd:TextCode X=\"0\" Y=\"3\">"
                + (row % 7 ? letter + number : "-") + "</ofd:TextCode></ofd:TextObject>";
            // Every seventh of the 59 rows holds just a dash. Among Tibetan rows the file has a
            // space without width, 200b, behind it, and among Latin ones nothing.
            all += row % 7 ? written + number : letter == "a" ? "-" : "-&#x200b;";
        }
        PackageBuilder package;
        const std::string source = package.page(cells).file();
        ASSERT_EQ(
            ops->document_convert_file(source.c_str(), document.c_str(), "", "docx", 1, nullptr, 0), KWPW_OK);
        // The words are compared as a whole and in order, so a row that is lost, doubled or moved
        // fails.
        EXPECT_EQ(wordsOf(document), all);
    }
}

TEST_F(Convert, WordProcessorsGetThePicturesOfAllPages)
{
    // A picture of a single grey pixel, drawn 40 points wide and high. Two pages differ in the
    // value of that pixel alone, so their pictures must not be taken for one. The third page has
    // none.
    const std::string picture = "40 0 0 40 9 9 cm BI /W 1/H 1/CS/G/BPC 8 ID ", end = " EI";
    const std::string source = PdfFile({ picture + "\x20" + end, picture + "\x40" + end, "1 g" }, 50, 50).name,
                      document = target + ".docx";
    ASSERT_EQ(
        ops->document_convert_file(source.c_str(), document.c_str(), "", "docx", 1, nullptr, 0), KWPW_OK);
    const TestContext ctx;
    fz_archive *archive = fz_open_archive(ctx, document.c_str());
    int pictures = 0;
    for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
        const std::string name = fz_list_archive_entry(ctx, archive, i);
        // Entries of 50 bytes or fewer do not count, so an empty file in the media folder does not
        // pass for a picture.
        if (name.find("media/") != name.npos)
            pictures += textOf(ctx, fz_read_archive_entry(ctx, archive, name.c_str())).size() > 50;
    }
    const std::string words = textOf(ctx, fz_read_archive_entry(ctx, archive, "word/document.xml"));
    fz_drop_archive(ctx, archive);
    EXPECT_EQ(pictures, 2);
    // A point is 12700 units in this format, so 40 points make 508000.
    const std::string place = "<wp:extent cx=\"508000\" cy=\"508000\"/>"; // 40 points
    const size_t found = words.find(place);
    EXPECT_NE(found, words.npos);
    // The search goes on behind the first find, so the size has to stand there for the second
    // picture as well.
    EXPECT_NE(words.find(place, found + 1), words.npos);
}

// Fonts have one sign for the blank and for what nobody sees, such as stands within Persian and Mongolian
// words.
TEST_F(Convert, KeepsTheBlanksBetweenWords)
{
    const TestContext ctx;
    int length = 0;
    // These bytes are built into MuPDF. They are lent, not given, so nothing frees them.
    const unsigned char *const font = fz_lookup_base14_font(ctx, "Courier", &length);
    // Binds one letter, named by its place in the text, to glyph 1.
    const auto sign = [](const char *place) {
        return "<ofd:CGTransform CodePosition=\"" + std::string(place)
            + "\" CodeCount=\"1\" GlyphCount=\"1\"><ofd:Glyphs>1</ofd:Glyphs></ofd:CGTransform>";
    };
    // The text is a, the unseen letter, b, a blank and c, at the places 0 to 4. Places 1 and 3 get
    // the same glyph, and the 0 in DeltaX gives the unseen letter no width. If the PDF remembered
    // just the first meaning of the glyph, the blank between b and c would come back as the unseen
    // letter.
    for (const std::string unseen : { "\u200c", "\u180e" }) {
        PackageBuilder package;
        package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        package.part("Doc_0/f.otf", std::string(reinterpret_cast<const char *>(font), size_t(length)))
            .part("Doc_0/PublicRes.xml",
                PackageBuilder::root("Res")
                    + "<ofd:Fonts><ofd:Font ID=\"3\" FontName=\"F\"><ofd:FontFile>f.otf</ofd:FontFile>"
                      "</ofd:Font></ofd:Fonts></ofd:Res>")
            .page("<ofd:TextObject ID=\"7\" Boundary=\"0 0 90 20\" Font=\"3\" Size=\"5\">" + sign("1")
                + sign("3") + "<ofd:TextCode X=\"5\" Y=\"9\" DeltaX=\"3 0 3 3\">a" + unseen
                + "b c</ofd:TextCode></ofd:TextObject>");
        const std::string pdf = target + "-blanks.pdf";
        ASSERT_EQ(ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0),
            KWPW_OK);
        EXPECT_NE(read(pdf).second.find("b c"), std::string::npos) << read(pdf).second;
    }
}

// Shapes that the screen is helped with, or a device without fonts of its own, are no different in a file.
TEST_F(Convert, DrawsNothingThickerOrTwice)
{
    const std::string code = "<ofd:TextCode X=\"0\" Y=\"20\" "
                             "DeltaX=\"20\">永永</ofd:TextCode></ofd:TextObject>";
    const struct {
        const char *name;
        std::string object;
    } scenes[] = {
        { "slanted and bold at once",
            "<ofd:TextObject ID=\"9\" Boundary=\"2 2 46 30\" Font=\"1\" Size=\"20\" Italic=\"true\" "
            "Weight=\"700\">"
                + code },
        { "a thin line round letters",
            "<ofd:TextObject ID=\"9\" Boundary=\"2 2 46 30\" Font=\"1\" Size=\"20\" Fill=\"false\" "
            "Stroke=\"true\" LineWidth=\"0.15\"><ofd:StrokeColor Value=\"0 0 0\"/>"
                + code },
        { "a filled shape without height",
            "<ofd:PathObject ID=\"9\" Boundary=\"2 9 46 1\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor "
            "Value=\"0 0 0\"/><ofd:AbbreviatedData>M 0 0 L 46 0 C</ofd:AbbreviatedData></ofd:PathObject>" },
        { "the frame of a turned picture",
            "<ofd:ImageObject ID=\"9\" Boundary=\"5 5 30 30\" CTM=\"15 10 -10 15 10 0\" "
            "ResourceID=\"2\"><ofd:Border LineWidth=\"2\"/></ofd:ImageObject>" },
    };
    // Adds up how dark the first page is, in units of one black pixel. The few bytes of the
    // picture's header are counted, too, which does not matter within the tolerance used below.
    // The cast is needed where char is signed, as light greys would turn negative there.
    const auto ink = [&](const std::string &file) {
        const std::string picture = target + "-ink.pgm";
        EXPECT_EQ(ops->document_convert_file(file.c_str(), picture.c_str(), "", "pgm", 1, "1", 254), KWPW_OK);
        double dark = 0;
        for (const char grey : readFile(picture))
            dark += 255 - (unsigned char)grey;
        return dark / 255;
    };
    for (const auto &scene : scenes) {
        PackageBuilder package;
        package.size = "0 0 50 50";
        package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        package.part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res")
                + "<ofd:Fonts><ofd:Font ID=\"1\" "
                  "FontName=\"楷体\"/></ofd:Fonts><ofd:MultiMedias><ofd:MultiMedia "
                  "ID=\"2\" "
                  "Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias>"
                  "</ofd:Res>");
        package.part("Doc_0/a.png", rgbPicture(8, 8, { 0, 0, 255 }));
        package.page(scene.object);
        // The file is joined with itself to have it written anew as either kind. The ink is taken
        // from the first page alone, so it needs no halving.
        const std::string source = package.file(), twice = source + '\0' + source + '\0';
        const double expected = ink(source);
        // A page that shows nothing would make the comparison below meaningless, and its ink is
        // the divisor there.
        EXPECT_GT(expected, 500) << scene.name;
        for (const char *kind : { "ofd", "pdf" }) {
            const std::string joined = target + "-same." + kind;
            ASSERT_EQ(ops->document_convert_files(joined.c_str(), kind, "", twice.data(), int(twice.size())),
                KWPW_OK);
            // A shape that is drawn a second time or with a thicker line adds ink. The 0.15 leaves
            // room for edges that are smoothed in another way.
            EXPECT_NEAR(ink(joined) / expected, 1, 0.15) << scene.name << " in " << kind;
        }
    }
}

// Scans have two colours, drawings few. The rows end within a byte.
TEST_F(Convert, KeepsTheColoursOfPicturesThatHaveFew)
{
    // With one bit for each pixel, 203 pixels fill 25 bytes and 3 bits of another, so a row that
    // is not filled up to a whole byte would shift the next ones.
    const int width = 203, height = 96, cell = 16;
    for (const int colors : { 2, 3, 12, 70, 300 }) {
        std::vector<int> pixels;
        // The picture has 13 squares across and 6 down. The factor 13 lets the count run on from
        // row to row, so the second row starts with 13 and the last square has 77. These 78
        // squares cannot give more than 256 colours, so the noise splits each into up to 7 shades
        // when 300 are asked for.
        for (int i = 0; i < width * height; ++i) {
            const int color = (i % width / cell + i / width / cell * 13) % colors;
            const int noise = colors > 256 ? i % 7 : 0;
            for (const int part : { color * 255 / (colors - 1), color % 2 * 255, color % 3 * 110 + noise })
                pixels.push_back(part);
        }
        const std::string png = writeFile("few.png", rgbPicture(width, height, pixels)),
                          pdf = target + ".pdf";
        ASSERT_EQ(ops->document_convert_file(png.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
        const Picture drawn(png), made(pdf);
        // One step is one square: 16 pixels at 96 to the inch are 4.2 mm. Starting from 2, about
        // 7.6 pixels, the points stay near the middle of the squares and away from their edges.
        for (double y = 2; y < 25; y += cell * 25.4 / 96)
            for (double x = 2; x < 53; x += cell * 25.4 / 96)
                EXPECT_EQ(made.at(x, y), drawn.at(x, y)) << colors << " colours, " << x << ", " << y;
        // A palette holds 256 colours at most, so the picture made for 300 must be written without
        // one, and the others must have it.
        EXPECT_EQ(readFile(pdf).find("/Indexed") != std::string::npos, colors < 256) << colors;
    }
}

// Readers that show it smaller mix the colours of pixels that nobody sees into it.
TEST_F(Convert, LeavesNoBlackBesideTheColoursOfAPicture)
{
    const int size = 400;
    std::string png;
    {
        const TestContext ctx;
        // The 1 at the end asks for an alpha part, so each pixel has four bytes.
        fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), size, size, nullptr, 1);
        // Parts 0 and 3 are red and alpha. Odd columns have both in full, and even ones stay black
        // but wholly transparent. As the width is even, the parity of i is that of the column.
        for (int i = 0; i < size * size; ++i) // every second column is red
            for (const int part : { 0, 1, 2, 3 })
                pixels->samples[i * 4 + part] = i % 2 && part % 3 == 0 ? 255 : 0;
        fz_buffer *file = fz_new_buffer_from_pixmap_as_png(ctx, pixels, fz_default_color_params);
        fz_drop_pixmap(ctx, pixels);
        png = textOf(ctx, file);
    }
    PackageBuilder package;
    showPicture(
        &package, "<ofd:ImageObject Boundary=\"0 0 9 9\" CTM=\"9 0 0 9 0 0\" ResourceID=\"5\"/>", png);
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    // Half red and half white paper gives full red with half of green and blue, 955. If the unseen
    // black were mixed in apart from the alpha, red would fall to 0.5 * 0.5 + 0.5 = 0.75, and the
    // first digit would no longer be 9.
    EXPECT_EQ(Picture(package).at(5, 5), "955");
    EXPECT_EQ(Picture(pdf).at(5, 5), "955");
}

TEST_F(Convert, MakesPdfFilesNoLargerThanTheirContent)
{
    std::vector<int> pixels; // smooth, as in a photo
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 100; ++x)
            for (const int part : { x * 7 + y * 13, x * y / 16, x * x / 8 + y })
                pixels.push_back(part & 255);
    std::string objects;
    // All objects show the same resource.
    for (int i = 0; i < 1100; ++i) // each takes a number, and all become one
        objects += "<ofd:ImageObject Boundary=\"0 0 9 9\" ResourceID=\"5\"/>";
    PackageBuilder package;
    showPicture(&package, objects, rgbPicture(100, 100, pixels));
    const std::string pdf = target + ".pdf";
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    // Sharing and packing must not change what is seen, so the colour is compared with that of the
    // package itself.
    EXPECT_EQ(Picture(pdf).at(5, 5), Picture(package).at(5, 5));
    EXPECT_LT(readFile(pdf).size(), 25000u); // unfiltered 30000 for the picture alone
    const TestContext ctx;
    pdf_document *made = pdf_open_document(ctx, pdf.c_str());
    // One object for each use would bring the table of objects to more than 1100 entries. Below
    // 20, the uses must share what they have in common.
    EXPECT_LT(pdf_xref_len(ctx, made), 20);
    pdf_drop_document(ctx, made);
}

TEST_F(Convert, TakesTheChosenPagesInTheirOrder)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    kwpw_document *doc = open(file.name);
    const std::string pdf = target + ".pdf", png = target + ".png";
    // The kind may be given with a dot before it or, as in the next call, without.
    EXPECT_EQ(ops->document_convert_range(doc, pdf.c_str(), ".pdf", 0, "3,1", 0), KWPW_OK);
    // A picture holds one page, so each gets a file of its own, numbered as in the source: pages 2
    // and 3 become _2 and _3 and not _1 and _2.
    EXPECT_EQ(ops->document_convert_range(doc, png.c_str(), "png", 0, "2-3", 0), KWPW_OK);
    for (const std::string kind : { "pbm", "pkm" }) {
        const std::string dots = target + "." + kind;
        EXPECT_EQ(ops->document_convert_range(doc, dots.c_str(), kind.c_str(), 0, "2", 0), KWPW_OK);
        EXPECT_EQ(readFile(dots).substr(0, 2), kind == "pbm" ? "P4" : "P7");
    }
    // There is no page 7. This try has the same target as the first call, and the two pages read
    // at the end show that it left the earlier file in place.
    EXPECT_EQ(ops->document_convert_range(doc, pdf.c_str(), "pdf", 0, "7", 0), KWPW_CONVERT_FAILED);
    EXPECT_EQ(ops->document_convert_range(doc, png.c_str(), "unheard", 0, "", 0), KWPW_NO_WRITER);
    ops->close_document(doc);
    EXPECT_EQ(read(pdf).first, 2);
    EXPECT_EQ(read(target + "_2.png").first, 1);
    EXPECT_EQ(read(target + "_3.png").first, 1);
}

// Who may see page 2 must not find the others where a failure left them.
TEST_F(Convert, LeavesNoFileWithAllPagesWhenItIsStopped)
{
    PackageBuilder package;
    package.page("").page("").page("");
    kwpw_document *doc = open(package.file());
    const std::string part = target + "-part.ofd";
    // A watcher that returns 1 stops the work at its first call.
    ops->watch_progress([](void *, int, int) { return 1; }, nullptr);
    EXPECT_NE(ops->document_convert_range(doc, part.c_str(), "ofd", 0, "2", 0), KWPW_OK);
    // The watcher is set for the table and not for one document, so it has to be taken away before
    // the next conversion, which must succeed.
    ops->watch_progress(nullptr, nullptr);
    EXPECT_NE(access(part.c_str(), F_OK), 0);
    EXPECT_EQ(ops->document_convert_range(doc, part.c_str(), "ofd", 0, "2", 0), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(read(part).first, 1);
}

// Of the sanitizers, when they are there.
extern "C" __attribute__((weak)) void __lsan_disable();
// Both are weak, so without the sanitizer the program still links and their addresses are null.
// That is why the test asks for each before it calls it.
extern "C" __attribute__((weak)) void __lsan_enable();

// Callers of the table know no exceptions: one would end their program with all that nobody has saved. What
// the engine held meanwhile is lost with it.
TEST_F(Convert, AnExceptionIsAFailureAndTheDocumentGoesOn)
{
    PackageBuilder package;
    package.page("").page("").page("");
    kwpw_document *doc = open(package.file());
    const std::string part = target + "-part.ofd";
    // The exception starts in the caller's own function and passes through the engine. It must
    // come out as the return code for missing memory.
    ops->watch_progress([](void *, int, int) -> int { throw std::bad_alloc(); }, nullptr);
    // What the engine held at each throw is not given back, so the leak check is told to overlook
    // whatever is allocated until it is switched on again.
    if (__lsan_disable)
        __lsan_disable();
    for (int i = 0; i < 300; ++i) // it cannot have so many tries open at once
        EXPECT_EQ(ops->document_convert_range(doc, part.c_str(), "ofd", 0, "2", 0), KWPW_NO_MEMORY);
    if (__lsan_enable)
        __lsan_enable();
    ops->watch_progress(nullptr, nullptr);
    // The same document, never closed in between, must still give the page once the watcher is
    // gone.
    EXPECT_EQ(ops->document_convert_range(doc, part.c_str(), "ofd", 0, "2", 0), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(read(part).first, 1);
}

TEST_F(Convert, JoinsWhatCanBeRead)
{
    const PdfFile first({ "1 0 0 rg", "0 1 0 rg" }, 100, 100), second({ "0 0 1 rg" }, 50, 50);
    const std::string damaged = writeFile("damaged.pdf", "%PDF-1.7 nothing more");
    const std::string files = first.name + '\0' + damaged + '\0' + second.name + '\0', pdf = target + ".pdf";
    // The damaged file in the middle is passed over. The pages of the other two are written, 2 +
    // 1, and the code tells the caller that something is missing.
    EXPECT_EQ(ops->document_convert_files(pdf.c_str(), "pdf", "", files.data(), int(files.size())),
        KWPW_INCOMPLETE);
    EXPECT_EQ(read(pdf).first, 3);
    // The size leaves out the closing zero byte, so the last name of a list can do without it.
    // With no readable file at all the call fails, and the three pages of the earlier result stay.
    EXPECT_EQ(ops->document_convert_files(pdf.c_str(), "pdf", "", damaged.c_str(), int(damaged.size())),
        KWPW_CONVERT_FAILED);
    EXPECT_EQ(read(pdf).first, 3);
}

TEST_F(Convert, KeepsBookmarksWithTheirViews)
{
    PackageBuilder package;
    package.page("").page("");
    package.documentTail = "<ofd:Bookmarks>"
                           "<ofd:Bookmark Name=\"a\"><ofd:Dest Type=\"XYZ\" PageID=\"200\" Left=\"10\" "
                           "Top=\"20\" Zoom=\"1.5\"/></ofd:Bookmark>"
                           "<ofd:Bookmark Name=\"b\"><ofd:Dest Type=\"FitR\" PageID=\"100\" Left=\"10\" "
                           "Top=\"20\" Right=\"30\" Bottom=\"40\"/></ofd:Bookmark></ofd:Bookmarks>";
    // The same package is listed twice, so every bookmark meets one of its own name when the files
    // are joined.
    const std::string source = package.file("marks.ofd"), files = source + '\0' + source + '\0',
                      ofd = target + "-marks.ofd", pdf = target + "-marks.pdf";
    ASSERT_EQ(ops->document_convert_files(ofd.c_str(), "ofd", "", files.data(), int(files.size())), KWPW_OK);
    kwpw_document *doc = open(ofd);
    ASSERT_EQ(ops->document_count_bookmarks(doc), 4);
    std::string marks;
    for (int i = 0; i < 4; ++i) {
        kwpw_bookmark *mark = ops->document_get_bookmark(doc, i);
        int page = 0, left = 0, top = 0, right = 0, bottom = 0;
        float zoom = 0;
        // Both texts come from the engine and go back through its free at the end of each round.
        char *name = ops->bookmark_get_name(doc, mark), *type = ops->bookmark_get_dest_type(doc, mark);
        ops->bookmark_get_dest(doc, mark, &page, &left, &top);
        ops->bookmark_get_dest_extent(doc, mark, &zoom, &right, &bottom);
        char text[99];
        snprintf(text, sizeof text, "%s %s %d: %d %d %d %d %g\n", name, type, page, left, top, right, bottom,
            double(zoom));
        marks += text;
        ops->free(name);
        ops->free(type);
    }
    ops->close_document(doc);
    // Places in millimetres come back as whole pixels of 96 to the inch: 10 is 37.8 and is cut to
    // 37, and 20, 30 and 40 become 75, 113 and 151. In the second copy the pages go up by the 2 of
    // the first, and the names get _2. What a view does not have is 0: XYZ has no right or bottom,
    // FitR has no zoom.
    EXPECT_EQ(marks,
        "a XYZ 2: 37 75 0 0 1.5\nb FitR 1: 37 75 113 151 0\n"
        "a_2 XYZ 4: 37 75 0 0 1.5\nb_2 FitR 3: 37 75 113 151 0\n");

    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    const TestContext ctx;
    pdf_document *made = pdf_open_document(ctx, pdf.c_str());
    // The PDF puts a heading above the bookmarks, so the first of them is a child of that heading
    // and not of the root.
    pdf_obj *heading = pdf_dict_getp(ctx, pdf_trailer(ctx, made), "Root/Outlines/First");
    EXPECT_STREQ(pdf_dict_get_text_string(ctx, heading, PDF_NAME(Title)), "书签");
    pdf_obj *first = pdf_dict_get(ctx, heading, PDF_NAME(First)), *go = pdf_dict_getp(ctx, first, "A/D");
    EXPECT_STREQ(pdf_dict_get_text_string(ctx, first, PDF_NAME(Title)), "a");
    // A destination is a list of page, kind, left, top and zoom. Pages count from 0 here, so 1 is
    // the second page, the one with the ID 200, and the zoom stands at index 4.
    EXPECT_EQ(pdf_lookup_page_number(ctx, made, pdf_array_get(ctx, go, 0)), 1);
    EXPECT_EQ(pdf_array_get_real(ctx, go, 4), 1.5f);
    EXPECT_STREQ(pdf_to_name(ctx, pdf_array_get(ctx, pdf_dict_getp(ctx, first, "Next/A/D"), 1)), "FitR");
    pdf_drop_document(ctx, made);
}

TEST_F(Convert, TakesAllDocumentsOfAPackage)
{
    // The tail closes the first DocBody and opens a second one, whose end is left to what the
    // builder writes behind it.
    PackageBuilder package;
    package.bodyTail = "</ofd:DocBody><ofd:DocBody><ofd:DocInfo><ofd:DocID>1</ofd:DocID></ofd:DocInfo>"
                       "<ofd:DocRoot>Doc_1/Document.xml</ofd:DocRoot>";
    package.page("").page("");
    PackageParts parts = package.parts();
    // The count is taken before the loop, as the copies for the second document go to the end of
    // the same list while it is read.
    for (size_t i = 0, count = parts.size(); i < count; ++i)
        if (parts[i].first.substr(0, 5) == "Doc_0")
            parts.emplace_back("Doc_1" + parts[i].first.substr(5), parts[i].second);
    const std::string source = writeFile("two.ofd", zipOf(parts)), twice = source + '\0' + source + '\0';
    const std::string pdf = target + "-all.pdf";
    // Two documents of two pages make four, and they are numbered through. Page 4 is thus the
    // second page of the second document, as the name of the picture below shows.
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, "", 0), KWPW_OK);
    EXPECT_EQ(read(pdf).first, 4);
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, "2", 0), KWPW_OK);
    EXPECT_EQ(read(pdf).first, 1);
    const std::string picture = target + "-all.png";
    ASSERT_EQ(ops->document_convert_file(source.c_str(), picture.c_str(), "", "png", 1, "", 0), KWPW_OK);
    EXPECT_EQ(read(target + "-all_4.png").first, 1);
    for (const char *kind : { "ofd", "pdf" }) {
        const std::string joined = target + "-all." + kind;
        ASSERT_EQ(
            ops->document_convert_files(joined.c_str(), kind, "", twice.data(), int(twice.size())), KWPW_OK);
        // The package is listed twice, and both documents count each time: 2 * 4 pages.
        EXPECT_EQ(read(joined).first, 8) << kind;
    }
}

TEST_F(Convert, KeepsTheOldFileWhenJoiningIsStopped)
{
    const PdfFile first({ "1 0 0 rg", "0 1 0 rg" }, 100, 100), second({ "0 0 1 rg" }, 50, 50);
    const std::string files = first.name + '\0' + second.name + '\0';
    for (const char *format : { "pdf", "ofd" }) {
        const std::string joined = target + "-joined." + format;
        const auto join = [&] {
            return ops->document_convert_files(joined.c_str(), format, "", files.data(), int(files.size()));
        };
        EXPECT_EQ(join(), KWPW_OK);
        // The watcher is a plain function and cannot capture, so the count reaches it through the
        // user pointer. A total of 0 is what it counts. The first file goes through, and the
        // second is stopped when a part of the result has been made already.
        int asked = 0; // before each file
        ops->watch_progress(
            [](void *user, int, int total) {
                int &count = *static_cast<int *>(user);
                count += total == 0;
                return int(count > 1);
            },
            &asked);
        EXPECT_EQ(join(), KWPW_CONVERT_FAILED) << format;
        ops->watch_progress(nullptr, nullptr);
        // The three pages of the first, complete join must still be there, not the two that were
        // ready when the work stopped.
        EXPECT_EQ(read(joined).first, 3) << format;
    }
}

TEST_F(Convert, SplitsPackagesAndPdfFiles)
{
    PackageBuilder package;
    for (int i = 0; i < 5; ++i)
        package.page("");
    const PdfFile pdf({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    const std::string ofd = package.file("split.ofd");
    // Every split here writes to the same name, so each one that succeeds has to replace the
    // result before it.
    EXPECT_EQ(ops->split_document(ofd.c_str(), target.c_str(), "ofd", "2,4"), KWPW_OK);
    EXPECT_EQ(read(target).first, 2);
    EXPECT_EQ(ops->split_document(pdf.name.c_str(), target.c_str(), "pdf", "3"), KWPW_OK);
    EXPECT_EQ(read(target).first, 1);
    EXPECT_EQ(ops->split_document(pdf.name.c_str(), target.c_str(), "pdf", "9"), KWPW_BAD_ARGUMENT);

    // A signed document is only ever added to. A part of it is another document, without the other pages.
    const PdfFile sealed({ "0.125 0 0 rg", "0 1 0 rg" }, 100, 100, "/AcroForm<</Fields[<</FT/Sig/V<<>>>>]>>");
    // The number 0.125 stands in the drawing of the first page alone and marks it in the bytes.
    // With both pages it must be found. With page 2 alone it must be gone, even from objects that
    // no page uses any more.
    EXPECT_EQ(ops->split_document(sealed.name.c_str(), target.c_str(), "pdf", "1-2"), KWPW_OK);
    EXPECT_NE(readFile(target).find("0.125 0 0 rg"), std::string::npos);
    EXPECT_EQ(ops->split_document(sealed.name.c_str(), target.c_str(), "pdf", "2"), KWPW_OK);
    EXPECT_EQ(readFile(target).find("0.125 0 0 rg"), std::string::npos);
}

TEST_F(Convert, CreatesDocumentsOfOnePage)
{
    // The kinds 0 and 1 can be made. For 2 the call fails and must leave the pointer null, so that
    // the caller has nothing to close.
    for (int type = 0; type < 2; ++type) {
        kwpw_document *doc = nullptr;
        ASSERT_EQ(ops->create_document(&doc, type, 0, 0, 210, 297), KWPW_OK);
        EXPECT_EQ(ops->count_pages(doc), 1);
        EXPECT_EQ(ops->save_document_as(doc, target.c_str()), KWPW_OK);
        ops->close_document(doc);
        EXPECT_EQ(read(target).first, 1);
    }
    kwpw_document *doc = nullptr;
    EXPECT_EQ(ops->create_document(&doc, 2, 0, 0, 210, 297), KWPW_OPEN_FAILED);
    EXPECT_EQ(doc, nullptr);
}

TEST(FontSubset, GivesGlyphsTheirIds)
{
    // Header, name, Top DICT (ROS, the place of the IDs), an empty INDEX of strings.
    const std::string table("\1\0\4\1"
                            "\0\1\1\1\2A"
                            "\0\1\1\1\x0c"
                            "\x8b\x8b\x8b\x0c\x1e\x1d\0\0\0\x09\x0f"
                            "\0\0",
        28);
    const TestContext ctx;
    fz_buffer *buffer = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(table.data()), table.size());
    // The table is 28 bytes long and the list of IDs goes to its end, so the place in bytes 21 to
    // 24 changes from 9 to 28, which is 0x1c. The list is a zero byte and then two bytes for each
    // ID, the high one first: 00 09 and 12 34. The ID 0 of the first glyph is not written.
    EXPECT_TRUE(kw_set_cff_ids(ctx, buffer, { 0, 9, 0x1234 }));
    EXPECT_EQ(textOf(ctx, buffer),
        table.substr(0, 21) + std::string("\0\0\0\x1c\x0f\0\0", 7) + std::string("\0\0\x09\x12\x34", 5));
}

// They begin with a picture, and what can be read lies unseen over it.
TEST_F(Convert, ScannedPagesBecomeTextThatOthersRead)
{
    // The file has no table that says where its objects stand, so MuPDF has to search for them.
    // The picture covers the whole page of 90 by 90, and the letters in mode 3 are neither filled
    // nor drawn.
    const std::string scan = writeFile("scan.pdf",
        "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Count 1/Kids[3 0 "
        "R]>>endobj "
        "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 90]/Contents 4 0 R/Resources<</Font<</F<<"
        "/Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>endobj 4 0 obj"
            + pdfStream(
                "", "q 90 0 0 90 0 0 cm BI /W 1/H 1/BPC 8/CS/G ID x EI Q BT /F 9 Tf 3 Tr 9 9 Td(abc)Tj ET")
            + "endobj trailer<</Root 1 0 R>>");
    const std::string package = target + ".ofd";
    ASSERT_EQ(ops->document_convert_file(scan.c_str(), package.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    // The package was made from the scan, so its round shows that the unseen text outlasts two
    // conversions in a row.
    for (const std::string &source : { scan, package })
        for (const std::string suffix : { "txt", "html", "docx" }) {
            const std::string file = target + "." + suffix;
            ASSERT_EQ(
                ops->document_convert_file(source.c_str(), file.c_str(), "", suffix.c_str(), 1, nullptr, 0),
                KWPW_OK);
            const std::string text = suffix == "docx" ? wordsOf(file) : readFile(file);
            EXPECT_NE(text.find("abc"), std::string::npos) << source << " as " << suffix;
        }
}
