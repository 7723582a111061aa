#include "engine/fitz/font_subset.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/picture.h"

#include <gtest/gtest.h>

namespace {

class Convert : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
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
        const std::pair<int, std::string> result(ops->count_pages(doc), static_cast<char *>(text));
        ops->free(text);
        ops->close_document(doc);
        return result;
    }
    kwpw_ops *ops = nullptr;
    const std::string target = testFolder() + "/converted";
};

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
    EXPECT_LT(readFile(pdf).size(), 500000u);
}

// A blank page is a statement, too.
TEST_F(Convert, RefusesAPageThatCannotBeRead)
{
    PackageBuilder package;
    package.page("").page("").part("Doc_0/Pages/Page_1/Content.xml", "<ofd:Page><ofd:Content>");
    kwpw_document *doc = open(package.file("broken.ofd"));
    for (const std::string suffix : { "pdf", "png", "svg", "txt" }) {
        const std::string file = writeFile("target." + suffix, "old");
        EXPECT_EQ(ops->document_convert_range(doc, file.c_str(), suffix.c_str(), 1, "1,2", 0),
            KWPW_PAGE_UNREADABLE)
            << suffix;
        char *reason = ops->error_message(doc, KWPW_PAGE_UNREADABLE);
        EXPECT_STREQ(reason, "第2页无法读取");
        ops->free(reason);
        EXPECT_EQ(readFile(file), "old");
        EXPECT_EQ(ops->document_convert_range(doc, file.c_str(), suffix.c_str(), 1, "1", 0), KWPW_OK);
    }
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
    EXPECT_EQ(read(pdf).second.substr(0, 3), "abc");

    // Letters that are drawn as lines are found, too.
    PackageBuilder outlined;
    outlined.page(
        "<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Size=\"9\" Fill=\"false\" Stroke=\"true\">"
        "<ofd:StrokeColor Value=\"255 0 0\"/><ofd:TextCode X=\"0\" Y=\"9\">abc</ofd:TextCode>"
        "</ofd:TextObject>");
    ASSERT_EQ(
        ops->document_convert_file(outlined.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    EXPECT_EQ(read(pdf).second.substr(0, 3), "abc");
}

// What MuPDF's PDF device cannot draw itself looks the same nevertheless.
TEST_F(Convert, MakesAPdfThatLooksLikeThePackage)
{
    const auto path = [](const std::string &attributes, const std::string &children) {
        return "<ofd:PathObject ID=\"9\" Boundary=\"0 0 40 40\" " + attributes + ">" + children
            + "<ofd:AbbreviatedData>M 0 0 L 40 0 L 40 40 L 0 40 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    const std::string blueGround = path("Fill=\"true\"", "<ofd:FillColor Value=\"0 0 255\"/>");
    const std::string shading = "<ofd:AxialShd StartPoint=\"0 0\" EndPoint=\"40 0\"><ofd:Segment><ofd:Color "
                                "Value=\"255 0 0\"/></ofd:Segment><ofd:Segment><ofd:Color Value=\"255 0 0\"/>"
                                "</ofd:Segment></ofd:AxialShd>";
    const std::string clip = "<ofd:Clips><ofd:Clip><ofd:Area><ofd:Path Boundary=\"0 0 40 40\" "
                             "Stroke=\"true\" "
                             "LineWidth=\"8\"><ofd:AbbreviatedData>M 0 20 L 40 20</ofd:AbbreviatedData>"
                             "</ofd:Path></ofd:Area></ofd:Clip></ofd:Clips>";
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
                + "<ofd:ColorSpaces><ofd:ColorSpace ID=\"1\" Type=\"GRAY\"/></ofd:ColorSpaces></ofd:Res>");
        package.page(scene.objects);
        ASSERT_EQ(ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0),
            KWPW_OK);
        const Picture shown(pdf);
        EXPECT_EQ(shown.at(20, 2), scene.at_edge) << scene.name;
        EXPECT_EQ(shown.at(20, 20), scene.in_the_middle) << scene.name;
    }
}

TEST_F(Convert, TakesTheChosenPagesInTheirOrder)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    kwpw_document *doc = open(file.name);
    const std::string pdf = target + ".pdf", png = target + ".png";
    EXPECT_EQ(ops->document_convert_range(doc, pdf.c_str(), ".pdf", 0, "3,1", 0), KWPW_OK);
    EXPECT_EQ(ops->document_convert_range(doc, png.c_str(), "png", 0, "2-3", 0), KWPW_OK);
    for (const std::string kind : { "pbm", "pkm" }) {
        const std::string dots = target + "." + kind;
        EXPECT_EQ(ops->document_convert_range(doc, dots.c_str(), kind.c_str(), 0, "2", 0), KWPW_OK);
        EXPECT_EQ(readFile(dots).substr(0, 2), kind == "pbm" ? "P4" : "P7");
    }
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
    ops->watch_progress([](void *, int, int) { return 1; }, nullptr);
    EXPECT_NE(ops->document_convert_range(doc, part.c_str(), "ofd", 0, "2", 0), KWPW_OK);
    ops->watch_progress(nullptr, nullptr);
    EXPECT_NE(access(part.c_str(), F_OK), 0);
    EXPECT_EQ(ops->document_convert_range(doc, part.c_str(), "ofd", 0, "2", 0), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(read(part).first, 1);
}

TEST_F(Convert, JoinsWhatCanBeRead)
{
    const PdfFile first({ "1 0 0 rg", "0 1 0 rg" }, 100, 100), second({ "0 0 1 rg" }, 50, 50);
    const std::string damaged = writeFile("damaged.pdf", "%PDF-1.7 nothing more");
    const std::string files = first.name + '\0' + damaged + '\0' + second.name + '\0', pdf = target + ".pdf";
    EXPECT_EQ(ops->document_convert_files(pdf.c_str(), "pdf", "", files.data(), int(files.size())), KWPW_OK);
    EXPECT_EQ(read(pdf).first, 3);
    EXPECT_EQ(ops->document_convert_files(pdf.c_str(), "pdf", "", damaged.c_str(), int(damaged.size())),
        KWPW_CONVERT_FAILED);
    EXPECT_EQ(read(pdf).first, 3);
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
    EXPECT_EQ(ops->split_document(ofd.c_str(), target.c_str(), "ofd", "2,4"), KWPW_OK);
    EXPECT_EQ(read(target).first, 2);
    EXPECT_EQ(ops->split_document(pdf.name.c_str(), target.c_str(), "pdf", "3"), KWPW_OK);
    EXPECT_EQ(read(target).first, 1);
    EXPECT_EQ(ops->split_document(pdf.name.c_str(), target.c_str(), "pdf", "9"), KWPW_BAD_ARGUMENT);

    // A signed document is only ever added to. A part of it is another document, without the other pages.
    const PdfFile sealed({ "0.125 0 0 rg", "0 1 0 rg" }, 100, 100, "/AcroForm<</Fields[<</FT/Sig/V<<>>>>]>>");
    EXPECT_EQ(ops->split_document(sealed.name.c_str(), target.c_str(), "pdf", "1-2"), KWPW_OK);
    EXPECT_NE(readFile(target).find("0.125 0 0 rg"), std::string::npos);
    EXPECT_EQ(ops->split_document(sealed.name.c_str(), target.c_str(), "pdf", "2"), KWPW_OK);
    EXPECT_EQ(readFile(target).find("0.125 0 0 rg"), std::string::npos);
}

TEST_F(Convert, CreatesDocumentsOfOnePage)
{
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

TEST(FontSubset, LetsGlyphNumbersBeTheIdsOfAFontWithIds)
{
    // Header, name, Top DICT (ROS, list of IDs at 30, glyphs at 37), the list 9 8 7, an INDEX of 4 glyphs.
    std::string table("\1\0\4\1"
                      "\0\1\1\1\2A"
                      "\0\1\1\1\x0b"
                      "\x8b\x8b\x8b\x0c\x1e\xa9\x0f\xb0\x11\x8b"
                      "\0\0\0\0\0"
                      "\0\0\x09\0\x08\0\x07"
                      "\0\4\1\1\1\1\1\1",
        45);
    const TestContext ctx;
    fz_buffer *buffer = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(table.data()), table.size());
    kw_number_cff_glyphs(ctx, buffer);
    const std::string changed = textOf(ctx, buffer);
    EXPECT_EQ(changed.substr(0, 30), table.substr(0, 30));
    EXPECT_EQ(changed.substr(30, 4), std::string("\1\0\1\2", 4)); // one range: 1 and two more
    EXPECT_EQ(changed.substr(37), table.substr(37));
}
