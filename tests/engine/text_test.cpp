#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/search.h"
#include "engine/ofd/run/text.h"
#include "engine/pdf/text.h"
#include "tests/engine/open_package.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/picture.h"

#include <gtest/gtest.h>

namespace {

std::string textObject(const std::string &attributes, const std::string &codes)
{
    return "<ofd:TextObject " + attributes + ">" + codes + "</ofd:TextObject>";
}

// A line at that height with its characters 5 mm apart.
std::string line(int id, int x, int y, const std::string &text, const std::string &more = "")
{
    return textObject("ID=\"" + std::to_string(id) + "\" Boundary=\"" + std::to_string(x) + " "
            + std::to_string(y) + " 100 6\" Font=\"3\" Size=\"5\" " + more,
        "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"g 99 5\">" + text + "</ofd:TextCode>");
}

const char *const fonts = "<ofd:Res xmlns:ofd=\"http://www.ofdspec.org/2016\" BaseLoc=\"Res\"><ofd:Fonts>"
                          "<ofd:Font ID=\"3\" FontName=\"宋体\"/><ofd:Font ID=\"4\" FontName=\"Arial\" "
                          "Bold=\"true\"/>"
                          "</ofd:Fonts></ofd:Res>";

// A package with these objects on its first page, opened.
class TextPage {
public:
    explicit TextPage(const std::string &objects, PackageBuilder builder = {})
        : package(prepared(builder, objects))
        , page(ofd_load_page(package.ctx, package, 0))
        , text(ofd_page_read_text(package.ctx, page))
    {
    }
    ~TextPage()
    {
        ofd_page_drop_text(text);
        fz_drop_page(package.ctx, &page->super);
    }
    std::string string() const
    {
        std::string result;
        for (const kwpw_char &character : text->chars) {
            char bytes[8] = {};
            fz_runetochar(bytes, character.code);
            result += bytes;
        }
        return result;
    }
    std::vector<std::string> find(const char *needle, bool words = false, bool exact = false) const
    {
        std::vector<std::string> found;
        for (const ofd_text_match &match : ofd_find_in_text(text, needle, words, exact))
            found.push_back(std::to_string(match.first) + "+" + std::to_string(match.count));
        return found;
    }

    const OpenPackage package;
    ofd_page *const page;
    kwpw_text *const text;

private:
    static PackageBuilder &prepared(PackageBuilder &builder, const std::string &objects)
    {
        builder.commonData += "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        return builder.page(objects).part("Doc_0/PublicRes.xml", fonts);
    }
};

using Strings = std::vector<std::string>;

} // namespace

TEST(TextDeltas, AreReadInAllForms)
{
    const struct {
        const char *text;
        size_t limit;
        std::vector<float> expected;
    } rows[] = {
        { "g 3 2.5", 9, { 2.5, 2.5, 2.5 } },
        { "1 G,2,3 4", 9, { 1, 3, 3, 4 } },
        { "g3 2", 2, { 2, 2 } },
        { "g 1000000000 1", 4, { 1, 1, 1, 1 } },
        { "  1.5   -2\n3", 9, { 1.5, -2, 3 } },
        { "g -5 1 2", 9, { 2 } },
        { "g 2", 9, {} },
        { "1 x 2", 9, { 1 } },
    };
    for (const auto &row : rows) {
        std::vector<float> found;
        ofd_parse_text_deltas(row.text, row.limit, found);
        EXPECT_EQ(found, row.expected) << row.text;
    }
}

TEST(PageText, HasABoxForEachCharacter)
{
    const TextPage page(textObject("ID=\"7\" Boundary=\"20 30 100 10\" Font=\"3\" Size=\"6\"",
        "<ofd:TextCode X=\"1\" Y=\"6\" DeltaX=\"g 3 2.5\">ab文字</ofd:TextCode>"
        "<ofd:TextCode X=\"50\">后</ofd:TextCode>"));
    ASSERT_EQ(page.string(), "ab文字后");
    const float left[] = { 21, 23.5, 26, 28.5, 70 };
    for (size_t i = 0; i < 5; ++i) {
        const kwpw_char &character = page.text->chars[i];
        EXPECT_FLOAT_EQ(character.box.x, left[i]);
        EXPECT_FLOAT_EQ(character.box.y, 31);
        EXPECT_FLOAT_EQ(character.box.h, 6);
        EXPECT_FLOAT_EQ(character.baseline.y, 36);
        EXPECT_EQ(character.object_id, 7);
        EXPECT_EQ(character.index, int(i));
    }
    EXPECT_FLOAT_EQ(page.text->chars[2].box.w, 6);
}

TEST(PageText, WithoutOffsetsFollowsTheWidthOfItsCharacters)
{
    const TextPage page(textObject("ID=\"7\" Boundary=\"0 0 100 10\" Font=\"3\" Size=\"6\"",
        "<ofd:TextCode X=\"1\" Y=\"6\">文字后</ofd:TextCode>"));
    EXPECT_FLOAT_EQ(page.text->chars[1].box.x, 7);
    EXPECT_FLOAT_EQ(page.text->chars[2].box.x, 13);
}

// As TeX draws it, a little higher than the line.
TEST(PageText, HasAnAccentThatIsAnObjectOfItsOwnOnItsLetter)
{
    const TextPage page(line(1, 10, 10, "ac")
        + textObject("ID=\"2\" Boundary=\"20 10 9 9\" Font=\"3\" Size=\"5\"",
            "<ofd:TextCode X=\"0\" Y=\"4.8\">˜</ofd:TextCode>")
        + line(3, 20, 10, "oes") + line(4, 10, 30, "˜") + line(5, 10, 50, "o"));
    EXPECT_EQ(page.string(), "acões˜o");
    EXPECT_EQ(page.find("acões"), Strings{ "0+5" });
}

// Letters of the font that stands in are wider, and would run out of the Boundary.
TEST(PageText, WithoutOffsetsGivesLettersTheRoomOfTheirMissingFont)
{
    const TextPage page(textObject("ID=\"7\" Boundary=\"0 0 100 10\" Font=\"3\" Size=\"6\"",
        "<ofd:TextCode X=\"1\" Y=\"6\">W后A</ofd:TextCode>"));
    EXPECT_FLOAT_EQ(page.text->chars[1].box.x, 4);
    EXPECT_FLOAT_EQ(page.text->chars[2].box.x, 10);
    EXPECT_NEAR(page.text->chars[2].box.w, 3, 0.01);
}

// The last letter has no step that tells its room, and its neighbour may be a narrow one.
TEST(PageText, EndsWithALetterAsWideAsTheOthers)
{
    PackageBuilder builder;
    builder.commonData += "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    builder
        .page(textObject("ID=\"1\" Boundary=\"0 0 60 30\" Font=\"3\" Size=\"20\"",
            "<ofd:TextCode X=\"0\" Y=\"20\" DeltaX=\"15 7\">olo</ofd:TextCode>"))
        .part("Doc_0/PublicRes.xml", fonts);
    const Picture picture(builder);
    std::vector<int> letters; // their widths
    bool inside = false;
    for (double x = 0; x < 50; x += 0.1) {
        bool ink = false;
        for (double y = 0; y < 25; y += 0.2)
            ink |= picture.at(x, y) != "999";
        if (ink && !inside)
            letters.push_back(0);
        if (ink)
            ++letters.back();
        inside = ink;
    }
    ASSERT_EQ(letters.size(), 3u);
    EXPECT_NEAR(letters[2], letters[0], 3);
}

// A "c" is half as wide as it is high in many fonts, and no reason to squeeze the "m" behind it.
TEST(PageText, GivesTheLastLetterItsRoomWhereTheOthersHaveTheirs)
{
    for (const auto &[steps, least, most] :
        { std::tuple{ "5.56 5.56 2.78 5", 7, 10 }, { "5 5 5 5", 5, 5 } }) {
        const TextPage page(textObject("ID=\"7\" Boundary=\"0 0 100 20\" Font=\"3\" Size=\"10\"",
            std::string("<ofd:TextCode X=\"0\" Y=\"9\" DeltaX=\"") + steps + "\">12 cm</ofd:TextCode>"));
        EXPECT_GE(page.text->chars.back().box.w, float(least) - 0.01f);
        EXPECT_LE(page.text->chars.back().box.w, float(most) + 0.01f);
    }
}

TEST(PageText, WithANegativeSizeIsTurnedRoundItsOrigin)
{
    const TextPage page(
        textObject("ID=\"7\" Boundary=\"10 10 100 10\" Font=\"3\" Size=\"-6\" CTM=\"-1 0 0 -1 0 0\"",
            "<ofd:TextCode X=\"0\" Y=\"-6\" DeltaX=\"-8\">文字</ofd:TextCode>"));
    ASSERT_EQ(page.string(), "文字");
    EXPECT_NEAR(page.text->chars[1].box.x, 18, 1e-4);
    EXPECT_NEAR(page.text->chars[1].box.y, 11, 1e-4);
}

TEST(PageText, LeavesOutTheIndentThatAFormatterPutBeforeIt)
{
    const TextPage page(textObject("ID=\"7\" Boundary=\"0 0 100 10\" Font=\"3\" Size=\"6\"",
        "<ofd:TextCode X=\"1\" Y=\"6\" DeltaX=\"8\">\n    文字</ofd:TextCode>"));
    EXPECT_EQ(page.string(), "文字");
    EXPECT_FLOAT_EQ(page.text->chars[0].box.x, 1);
}

TEST(PageText, LeavesOutWhatIsNotSeen)
{
    EXPECT_EQ(
        TextPage(line(1, 10, 20, "一") + line(2, 10, 30, "隐", "Visible=\"false\"") + line(3, -50, 40, "外")
            + textObject("ID=\"4\" Boundary=\"10 50 9 9\" Font=\"3\"", "<ofd:TextCode>无</ofd:TextCode>")
            + "<ofd:PageBlock ID=\"5\">" + line(6, 10, 60, "块") + "</ofd:PageBlock>")
            .string(),
        "一块");
}

TEST(PageText, HasTheTextOfTemplatesUnlessTheyAreHidden)
{
    const std::string root = PackageBuilder::root("Page"), layer = "<ofd:Content><ofd:Layer ID=\"61\">",
                      end = "</ofd:Layer></ofd:Content></ofd:Page>";
    PackageBuilder builder;
    builder.commonData = "<ofd:TemplatePage ID=\"60\" BaseLoc=\"Tpls/T.xml\"/>";
    builder.page("").part("Doc_0/Tpls/T.xml", root + layer + line(62, 10, 5, "模") + end);
    builder.part("Doc_0/Pages/Page_0/Content.xml",
        root + "<ofd:Template TemplateID=\"60\" ZOrder=\"Background\"/>" + layer + line(1, 10, 20, "文")
            + end);
    const OpenPackage package(builder);
    ofd_page *page = ofd_load_page(package.ctx, package, 0);
    for (const size_t characters : { 2, 1 }) {
        kwpw_text *text = ofd_page_read_text(package.ctx, page);
        EXPECT_EQ(text->chars.size(), characters);
        ofd_page_drop_text(text);
        ofd_set_template_hidden(package, 60, 1);
    }
    fz_drop_page(package.ctx, &page->super);
}

TEST(PageText, OfFormsIsReadRowByRowAndOfColumnsOneAfterTheOther)
{
    const auto at = [](int id, int x, int y, const std::string &text, const char *more = "") {
        return textObject("ID=\"" + std::to_string(id) + "\" Boundary=\"" + std::to_string(x) + " "
                + std::to_string(y) + " 20 5\" Font=\"3\" Size=\"4\"" + more,
            "<ofd:TextCode X=\"0\" Y=\"4\" DeltaX=\"g 9 4\">" + text + "</ofd:TextCode>");
    };
    // labels in two columns first, then the values between them; one letter is slanted
    EXPECT_EQ(TextPage(at(1, 10, 10, "甲", " CTM=\"1 0 -0.3 1 0 0\"") + at(2, 60, 10, "乙")
                  + at(3, 10, 20, "丙") + at(4, 60, 20, "丁") + at(5, 30, 10, "1") + at(6, 80, 10, "2")
                  + at(7, 30, 20, "3") + at(8, 80, 20, "4"))
                  .string(),
        "甲1乙2丙3丁4");
    // from the right, where the page is read so
    EXPECT_EQ(TextPage(at(1, 80, 10, "ا") + at(2, 30, 10, "ب") + at(3, 80, 20, "د") + at(4, 30, 20, "ر")
                  + at(5, 60, 10, "1") + at(6, 10, 10, "2") + at(7, 60, 20, "3") + at(8, 10, 20, "4"))
                  .string(),
        "ا1ب2د3ر4");
    // or its row, on a page of Chinese
    EXPECT_EQ(TextPage(at(1, 80, 10, "ا") + at(2, 30, 10, "ب") + at(3, 80, 20, "د") + at(4, 30, 20, "ر")
                  + at(5, 60, 10, "1") + at(6, 10, 10, "2") + at(7, 60, 20, "3") + at(8, 10, 20, "4")
                  + at(9, 10, 30, "甲乙丙丁戊"))
                  .string(),
        "ا1ب2د3ر4甲乙丙丁戊");
    // what a font lacks, drawn before the rest of the line
    EXPECT_EQ(TextPage(at(1, 15, 10, ".") + at(2, 25, 10, ".")
                  + textObject("ID=\"3\" Boundary=\"10 10 30 6\" Font=\"3\" Size=\"5\"",
                      "<ofd:TextCode X=\"0\" Y=\"4\" DeltaX=\"5 5 5 5\">w c n</ofd:TextCode>"))
                  .string(),
        "w.c.n");
    EXPECT_EQ(TextPage(at(1, 10, 10, "左一") + at(2, 10, 20, "左二") + at(3, 60, 10, "右一")
                  + at(4, 60, 20, "右二"))
                  .string(),
        "左一左二右一右二");
    // the same labels of two blocks in turns, then their values
    std::string labels, values;
    for (int i = 0; i < 6; ++i) {
        const std::string number = std::to_string(i + 1);
        labels += at(10 + i, 10, 10 + 10 * i, "买" + number) + at(20 + i, 10, 110 + 10 * i, "卖" + number);
        values += at(30 + i, 60, 10 + 10 * i, "，");
    }
    EXPECT_EQ(TextPage(labels + values).string(), "买1，买2，买3，买4，买5，买6，卖1卖2卖3卖4卖5卖6");
    // clauses in two languages, each in a cell of its own
    std::string clauses, inTurns;
    for (int y = 10; y < 250; y += 30) {
        for (const int x : { 10, 60 })
            for (const int line : { 0, 6, 12 })
                clauses += at(1, x, y + line, x == 10 ? "甲" : "乙");
        inTurns += "甲甲甲乙乙乙";
    }
    EXPECT_EQ(TextPage(clauses).string(), inTurns);
    // and then a table, with more letters that are read from the right than others
    std::string page, read;
    for (int y = 10; y < 100; y += 30) {
        for (const int x : { 10, 60 })
            for (const int line : { 0, 6, 12 })
                page += at(1, x, y + line, x == 10 ? "甲" : "اب");
        read += "甲甲甲بابابا";
    }
    for (int y = 100; y < 160; y += 10) {
        page += at(1, 10, y, "甲") + at(2, 40, y, "اب") + at(3, 70, y, "乙") + at(4, 100, y, "1");
        read += "甲با乙1";
    }
    EXPECT_EQ(TextPage(page).string(), read);
    // a form whose values were written behind all labels
    EXPECT_EQ(TextPage(at(1, 10, 10, "姓名：") + at(2, 10, 20, "部门：") + at(3, 60, 10, "李明")
                  + at(4, 60, 20, "财务"))
                  .string(),
        "姓名：李明部门：财务");
    // a large text behind both columns changes nothing
    EXPECT_EQ(
        TextPage(at(1, 10, 10, "左一") + at(2, 10, 20, "左二") + at(3, 60, 10, "右一") + at(4, 60, 20, "右二")
            + textObject("ID=\"5\" Boundary=\"10 5 90 30\" Font=\"3\" Size=\"25\"",
                "<ofd:TextCode X=\"0\" Y=\"25\">底纹</ofd:TextCode>"))
            .string(),
        "左一左二右一右二底纹");
}

TEST(PageText, FromTheRightIsReadAsItStandsHoweverItIsHeld)
{
    // As it is seen, from left to right, and as the page has it.
    const struct {
        const char *seen, *read;
    } rows[] = {
        { "םלוע םולש", "שלום עולם" }, { "(ב) 1,250 ריחמ", "מחיר 1,250 (ב)" },
        { "ףוס abc 12 הרוש", "שורה abc 12 סוף" }, { "a word םולש (or) so", "a word שלום (or) so" },
        { "ﻡﻼﺳ", "سلام" }, { "%5 12-10 عاس", "ساع 10-12 5%" }, // behind Arabic letters
        { "17% 12-10 העש", "שעה 12-10 17%" }, { "X םולשהו PDF", "PDF והשלום X" }, { "«םולש»", "«שלום»" },
        { "םולש:", "שלום:" }, // in a paragraph from the left
    };
    for (const auto &row : rows) {
        const TextPage page(line(7, 10, 20, row.seen));
        EXPECT_EQ(page.string(), row.read);
        EXPECT_EQ(page.find(row.read).size(), 1u) << row.read;
        for (const char *const turned : { "0 1 -1 0 100 0", "-1 0 0 -1 100 100", "0 -1 1 0 0 100" })
            EXPECT_EQ(TextPage(textObject("ID=\"7\" Boundary=\"10 20 100 100\" Font=\"3\" Size=\"5\" CTM=\""
                                       + std::string(turned) + "\"",
                                   "<ofd:TextCode X=\"0\" Y=\"50\" DeltaX=\"g 99 5\">" + std::string(row.seen)
                                       + "</ofd:TextCode>"))
                          .string(),
                row.read)
                << turned;
    }
    // So do upright letters below each other, and blanks between them.
    EXPECT_EQ(TextPage(line(1, 10, 10, "םולש")
                  + textObject("ID=\"7\" Boundary=\"50 20 10 100\" Font=\"3\" Size=\"5\"",
                      "<ofd:TextCode X=\"0\" Y=\"5\" DeltaY=\"5 5\">1 2</ofd:TextCode>"))
                  .string(),
        "שלום1 2");
    // Held as it is read: each letter stands to the left of the one before, a mark on its letter.
    const TextPage page(textObject("ID=\"7\" Boundary=\"10 20 100 6\" Font=\"3\" Size=\"5\"",
        "<ofd:TextCode X=\"50\" Y=\"5\" DeltaX=\"0.1 -5.1 -5 -5\">שָלום</ofd:TextCode>"));
    EXPECT_EQ(page.string(), "שָלום");
    // Behind Arabic letters, numbers that a hyphen joins are seen in the other order. Some write one as a
    // whole.
    const auto held = [](const char *places, const char *typed) {
        return TextPage(textObject("ID=\"7\" Boundary=\"10 20 100 6\" Font=\"3\" Size=\"5\"",
                            std::string("<ofd:TextCode X=\"50\" Y=\"5\" DeltaX=\"") + places + "\">" + typed
                                + "</ofd:TextCode>"))
            .string();
    };
    EXPECT_EQ(held("-5 -10 2.5 -5 -5 2.5", "ا 10-12"), "ا 10-12");
    EXPECT_EQ(held("-5 -15 2.5 2.5 2.5 2.5", "ا 10-12"), "ا 10-12");
    EXPECT_EQ(held("4 1 5", "مّدق"), "قدّم"); // a mark is drawn before its letter, and may stand beside it
    // Here brackets are held as they look: one line tells it of the other.
    EXPECT_EQ(TextPage(line(1, 10, 10, "(ב) ריחמ") + line(2, 10, 20, "ריחמ (1")).string(), "מחיר (ב)1) מחיר");
    // So it is where a number begins a line of their paragraph.
    EXPECT_EQ(TextPage(line(1, 10, 10, "ساع س12") + line(2, 10, 16, "ساع س12") + line(3, 10, 22, "ا 12-10"))
                  .string(),
        "12س عاس12س عاس10-12 ا");
    // Two cells of a table, which some programs draw in one go.
    const TextPage cells(textObject("ID=\"7\" Boundary=\"10 20 150 6\" Font=\"3\" Size=\"5\"",
        "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5 50 5 5 5\">合同םולש</ofd:TextCode>"));
    EXPECT_EQ(cells.string(), "合同שלום");
    // The second line of a paragraph ends with a name, on a page of Chinese.
    EXPECT_EQ(TextPage(line(1, 10, 10, "合同合同合同合同合同合同合同合同") + line(2, 10, 20, "םולש םולש")
                  + line(3, 20, 27, "李明 םולש"))
                  .string(),
        "合同合同合同合同合同合同合同合同שלום שלוםשלום 李明");
    // Its name goes on in the third line, on a page of Hebrew.
    EXPECT_EQ(TextPage(line(1, 10, 10, "合同。") + line(2, 10, 18, "李明 םולש") + line(3, 10, 26, "םולש 李明")
                  + line(4, 10, 90, "םולש םולש םולש"))
                  .string(),
        "合同。李明 שלוםשלום 李明שלום שלום שלום");
    // A Chinese line below a Hebrew letter: no line begins with a stop.
    EXPECT_EQ(TextPage(line(1, 10, 10, "םולש םולש") + line(2, 10, 60, "附（םול）。")).string(),
        "שלום שלום附（לום）。");
    // Nothing but marks for the direction of reading, which nobody sees.
    EXPECT_EQ(TextPage(line(1, 10, 10, "םולש") + line(2, 10, 60, "\u200e\u200f")).find("שלום").size(), 1u);
    // Vowels that were placed by themselves, higher than their letters.
    std::string vowels;
    for (int i = 0; i < 4; ++i)
        vowels += line(1 + i, 30 - 5 * i, 10, "س") + line(9, 31 - 5 * i, 9, "َ");
    EXPECT_EQ(TextPage(vowels).string(), "سَسَسَسَ");
    // A vowel that begins behind its letter, in the next cell.
    EXPECT_EQ(TextPage(line(1, 10, 20, "םולש")
                  + textObject("ID=\"7\" Boundary=\"30 20 100 6\" Font=\"3\" Size=\"5\"",
                      "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"4.5 0.5 5\">ཁུངས</ofd:TextCode>"))
                  .string(),
        "ཁུངསשלום");
}

// Its lines stand in no common rows, so only the file tells that they are cells. What it has last stands
// above.
TEST(PageText, ReadsCellsOfSeveralLinesOneAfterTheOther)
{
    std::string cells, read = "abcd";
    for (int y = 20; y < 100; y += 40)
        for (int cell = 0; cell < 7; ++cell)
            for (int i = 0; i < 3; ++i) {
                const std::string letter(1, char('a' + cell));
                cells += line(1, 10 + 20 * cell, y + i * (7 + cell % 2), letter);
                read += letter;
            }
    EXPECT_EQ(TextPage(cells + line(2, 10, 10, "abcd")).string(), read);
}

// Whichever script comes first, and whichever has more letters.
TEST(PageText, ReadsTablesOfTwoScriptsAsTheyWereWritten)
{
    const std::string latin = "name", hebrew = "םש", numbers = "12";
    for (const bool fromRight : { false, true }) {
        std::string table, read;
        for (int y = 10; y < 50; y += 10) {
            int x = fromRight ? 130 : 10;
            for (const std::string &cell : { latin, hebrew, numbers }) {
                table += line(1, x, y, cell);
                read += cell == hebrew ? "שם" : cell;
                x += fromRight ? -40 : 40;
            }
        }
        EXPECT_EQ(TextPage(table).string(), read);
    }
}

// On a page with more Hebrew than Chinese. Who writes a table begins with its first cell.
TEST(PageText, ReadsTheCellsOfChineseRowsFromTheLeft)
{
    std::string cells;
    for (int y = 10; y < 100; y += 10)
        for (int x = 0; x < 3; ++x)
            cells += line(1, 10 + 30 * x, y, std::string(&"甲乙丙"[3 * x], 3));
    const std::string read = TextPage(cells + line(2, 10, 110, "םולש םולש םולש")
        + line(3, 10, 120, "םולש םולש םולש") + line(4, 10, 130, "םולש םולש םולש"))
                                 .string();
    EXPECT_EQ(read.substr(0, 18), "甲乙丙甲乙丙");
}

// "0990-8222560" in a narrow cell beside Hebrew: its hyphen stands at the end of the line.
TEST(PageText, FindsNumbersThatGoOnInTheNextLineBesideWordsFromTheRight)
{
    const TextPage page(line(1, 60, 10, "םולש םולש") + line(2, 10, 10, "0990-") + line(3, 10, 17, "8222560"));
    EXPECT_EQ(page.find("0990-8222560").size(), 1u) << page.string();
}

// Its labels have two lines, so that the next cell begins above the end of the latest one.
TEST(PageText, ReadsAFormOfTwoScriptsAsItsCellsGo)
{
    const std::string form = line(1, 10, 10, "甲") + line(2, 10, 17, "םולש") + line(3, 60, 10, "乙 םולש");
    EXPECT_EQ(TextPage(form).string(), "甲שלום乙 שלום");
}

TEST(PageText, OfTwoScriptsHasTheBlanksAndCellsThatItsPlacesTell)
{
    const struct {
        float lower; // the Hebrew letters, which are 10 high
        std::u32string read;
        size_t lines;
    } rows[] = { { 0, U"于8月ב א", 1 }, { 6, U"于8月ב א", 2 } };
    for (const auto &row : rows) {
        kwpw_text text;
        ofd_begin_text_line(&text, true);
        float x = 0;
        for (const int code : { 0x4e8e, 0x38, 0x6708, 0x5d0, 0x5d1 }) { // a quarter of their size apart
            const float y = code < 0x600 && code > 0x38 ? row.lower : 0;
            ofd_add_text_char(&text, code, 0, { x, y, x + 10, y + 10 }, { x, y + 10 });
            x += 12.5f;
        }
        ofd_finish_text(&text, true);
        std::u32string read;
        for (const kwpw_char &character : text.chars)
            read += char32_t(character.code);
        EXPECT_EQ(read, row.read);
        EXPECT_EQ(text.lines.size(), row.lines);
    }
}

// Some fonts leave room within words. Where a page draws its blanks, that is none.
TEST(PageText, FromTheRightHasTheBlanksThatWereDrawn)
{
    for (const std::u32string seen : { U"بر س", U"برس" }) {
        kwpw_text text;
        ofd_begin_text_line(&text, true);
        float x = 0;
        for (const char32_t code : seen) {
            const float end = x + (code == ' ' ? 3 : 10);
            ofd_add_text_char(&text, int(code), 0, { x, 0, end, 10 }, { x, 10 });
            x = end + (code == U'ب' ? 2 : 0);
        }
        ofd_finish_text(&text, true);
        std::u32string read;
        for (const kwpw_char &character : text.chars)
            read += char32_t(character.code);
        EXPECT_EQ(read, seen.size() > 3 ? U"س رب" : U"سر ب");
    }
}

// The row of a list of names: 甲 | اب | 1 | 2. All but the first cell were drawn in one go.
TEST(PageText, OfTwoScriptsHasItsCellsInTheirOrder)
{
    kwpw_text text;
    for (const std::u32string &line : { std::u32string(U"甲"), std::u32string(U"با12") }) {
        ofd_begin_text_line(&text, true);
        for (const char32_t code : line) {
            const float x = code == U'甲' ? 0 : code == U'ب' ? 40 : code == U'ا' ? 50 : code == '1' ? 67 : 84;
            ofd_add_text_char(&text, int(code), 0, { x, 0, x + 10, 10 }, { x, 10 });
        }
    }
    ofd_finish_text(&text, true);
    std::u32string read;
    for (const kwpw_char &character : text.chars)
        read += char32_t(character.code);
    EXPECT_EQ(read, U"甲اب12");
    EXPECT_EQ(ofd_find_in_text(&text, "甲 اب 12", false, false).size(), 1u); // as it is copied
}

// Blanks and vowel separators, which nobody sees, may have been drawn before all others, in another font.
TEST(PageText, HasWhatAnotherFontDrewInItsPlace)
{
    const struct {
        int code;
        float from, to;
    } lines[][5] = { { { ' ', 20, 24 }, { 0x180e, 34, 37 } },
        { { U'ᠨ', 0, 10 }, { U'ᠠ', 10, 20 }, { ' ', 20, 24 }, { U'ᠷ', 24, 34 }, { U'ᠠ', 34, 48 } } };
    for (const bool level : { true, false }) { // or turned, so that the line goes down
        kwpw_text text;
        int object = 0;
        for (const auto &line : lines) {
            ofd_begin_text_line(&text, level, { float(level), float(!level) });
            const fz_matrix matrix = fz_rotate(level ? 0 : 90);
            ++object;
            for (const auto &letter : line)
                if (letter.code)
                    ofd_add_text_char(&text, letter.code, object,
                        fz_transform_rect({ letter.from, 0, letter.to, 10 }, matrix),
                        fz_transform_point_xy(letter.from, 10, matrix));
        }
        ofd_finish_text(&text, true);
        std::u32string read;
        for (const kwpw_char &character : text.chars)
            read += char32_t(character.code);
        EXPECT_EQ(read, U"ᠨᠠ ᠷ\u180eᠠ");
        EXPECT_EQ(text.lines.at(0).direction.y, float(!level));
    }
}

// Office programs draw what a font lacks behind the rest of the line. Who edits objects needs each of them.
TEST(PageText, HasLettersOfAnotherFontInTheirWord)
{
    const struct {
        const char32_t *letters;
        float from;
    } objects[] = { { U"Ng", 0 }, { U"i nh", 40 }, { U"ườ", 20 } };
    for (const bool edits : { false, true }) {
        kwpw_text text;
        text.as_drawn = edits;
        int object = 0;
        for (const auto &[letters, from] : objects) {
            ofd_begin_text_line(&text, true);
            ++object;
            for (int i = 0; letters[i]; ++i) {
                const float x = from + 10 * float(i);
                ofd_add_text_char(&text, int(letters[i]), object, { x, 0, x + 10, 10 }, { x, 10 });
            }
        }
        ofd_finish_text(&text);
        std::u32string read;
        for (const kwpw_char &character : text.chars)
            read += char32_t(character.code);
        EXPECT_EQ(read, edits ? U"Ngi nhườ" : U"Người nh");
        EXPECT_EQ(text.lines.size(), edits ? 3u : 1u);
        EXPECT_EQ(text.chars.back().object_id, edits ? 3 : 2) << "it keeps its object";
    }
}

// A list of offsets would part such letters, so what is typed has none: their font places them.
TEST(PageText, WithoutOffsetsRunsAsItsScriptDoes)
{
    for (const char *typed : { "سلام", "同意 سلام 同意", "རིགས་རྒྱུད", "ᠮᠣᠩᠭᠣᠯ" }) {
        const TextPage page(textObject("ID=\"7\" Boundary=\"10 20 100 6\" Font=\"3\" Size=\"5\"",
            std::string("<ofd:TextCode X=\"0\" Y=\"5\">") + typed + "</ofd:TextCode>"));
        EXPECT_EQ(page.string(), typed);
    }
    const TextPage page(textObject("ID=\"7\" Boundary=\"10 20 100 6\" Font=\"3\" Size=\"5\"",
        "<ofd:TextCode X=\"0\" Y=\"5\">سم</ofd:TextCode>"));
    EXPECT_GT(page.text->chars[0].box.x, page.text->chars[1].box.x);
}

TEST(PageText, OfVerticalLinesGoesOnInTurnedNumbers)
{
    std::string columns;
    for (int x = 60; x > 0; x -= 20) {
        const std::string left = std::to_string(x);
        const std::string aside = x == 20 ? "18.75" : left; // as the letters of some fonts stand
        columns += textObject("ID=\"1\" Boundary=\"" + left + " 10 5 5\" Font=\"3\" Size=\"5\"",
                       "<ofd:TextCode X=\"0\" Y=\"4\">年</ofd:TextCode>")
            + textObject(
                "ID=\"2\" Boundary=\"" + aside + " 15 5 6\" CTM=\"0 1 -1 0 5 0\" Font=\"3\" Size=\"5\"",
                "<ofd:TextCode X=\"0\" Y=\"4\" DeltaX=\"2.5\">12</ofd:TextCode>")
            + textObject("ID=\"3\" Boundary=\"" + left + " 20.5 5 5\" Font=\"3\" Size=\"5\"",
                "<ofd:TextCode X=\"0\" Y=\"4\">月</ofd:TextCode>");
    }
    const char *const upright[] = { "年", "1", "2", "月" };
    for (int i = 0; i < 12; ++i)
        columns += line(4 + i, 120 - 10 * (i / 4), 10 + 5 * (i % 4), upright[i % 4]);
    EXPECT_EQ(TextPage(columns).find("年12月").size(), 6u);
}

TEST(PageText, OfMongolianJoinsItsLettersInVerticalLinesToo)
{
    const auto boxOf = [](const std::string &directions) {
        const TextPage page(textObject("ID=\"7\" Boundary=\"10 10 80 80\" Font=\"3\" Size=\"5\"" + directions,
            "<ofd:TextCode X=\"9\" Y=\"9\">ᠮᠣᠩᠭᠣᠯ\u202fᠤᠨ</ofd:TextCode>"));
        return page.text->lines.at(0).box;
    };
    const fz_rect level = boxOf(""), turned = boxOf(" ReadDirection=\"90\" CharDirection=\"90\"");
    EXPECT_NEAR(turned.y1 - turned.y0, level.x1 - level.x0, 0.01);
    EXPECT_NEAR(turned.x1 - turned.x0, level.y1 - level.y0, 0.01);
}

TEST(PageText, IsReadWithoutTheShapesOfItsLetters)
{
    const TestContext ctx;
    const PdfFile file({ "BT /F1 9 Tf 20 20 Td (a) Tj ET 1 g" }, 100, 100);
    std::string bytes = readFile(file.name);
    bytes.insert(
        bytes.find("/Resources<<") + 12, "/Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>");
    fz_document *doc = fz_open_document(ctx, writeFile("text.pdf", bytes).c_str());
    fz_page *page = fz_load_page(ctx, doc, 0);
    kwpw_text *text = kw_pdf_page_load_text(ctx, page);
    pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
    pdf_obj *const fonts = pdf_dict_get(ctx, pdf_page_resources(ctx, pdf), PDF_NAME(Font));
    pdf_font_desc *font = pdf_load_font(ctx, pdf->doc, nullptr, pdf_dict_gets(ctx, fonts, "F1"));
    EXPECT_EQ(text->chars.size(), 1u);
    EXPECT_FALSE(font->font->bbox_table);
    EXPECT_LT(fz_bound_glyph(ctx, font->font, 68, fz_identity).x1, 2); // who draws them gets them
    EXPECT_TRUE(font->font->bbox_table);
    pdf_drop_font(ctx, font);
    ofd_page_drop_text(text);
    fz_drop_page(ctx, page);
    fz_drop_document(ctx, doc);
}

TEST(GlyphLists, ReplaceCharactersAndKeepTheirText)
{
    const auto layoutOf = [](const std::string &lists, const std::string &code) {
        TextPage page(textObject("ID=\"7\" Boundary=\"0 0 100 10\" Font=\"4\" Size=\"5\"", lists + code));
        std::string result;
        for (const kwpw_char &character : page.text->chars)
            result += std::string(1, char(character.code)) + std::to_string(int(character.box.x)) + " ";
        return result;
    };
    const std::string ligature = "<ofd:CGTransform CodePosition=\"1\" CodeCount=\"2\" GlyphCount=\"1\">"
                                 "<ofd:Glyphs>9</ofd:Glyphs></ofd:CGTransform>";
    // offsets for each character, then for each glyph
    EXPECT_EQ(layoutOf(ligature, "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"10 10 10\">afib</ofd:TextCode>"),
        "a0 f10 i20 b30 ");
    EXPECT_EQ(layoutOf(ligature, "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"10 10\">afib</ofd:TextCode>"),
        "a0 f10 i15 b20 ");
    const std::string split = "<ofd:CGTransform CodePosition=\"0\" CodeCount=\"1\" GlyphCount=\"2\">"
                              "<ofd:Glyphs>9 10</ofd:Glyphs></ofd:CGTransform>";
    EXPECT_EQ(layoutOf(split, "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"10 10\">ab</ofd:TextCode>"), "a0 b20 ");
}

TEST(HiddenKeyword, ShowsAsStarsAlsoAcrossTextObjects)
{
    const OpenPackage package(PackageBuilder().page(
        line(1, 10, 10, "张三和张") + line(2, 10, 20, "三，张") + line(3, 10, 30, "四")));
    package->hidden_keyword = "张三";
    ofd_page *page = ofd_load_page(package.ctx, package, 0);
    kwpw_text *text = ofd_page_read_text(package.ctx, page);
    std::string shown;
    for (const kwpw_char &character : text->chars)
        shown += character.code == '*' ? "*" : "x";
    EXPECT_EQ(shown, "**x**xxx");
    ofd_page_drop_text(text);
    fz_drop_page(package.ctx, &page->super);
}

TEST(PageSearch, CrossesTextObjects)
{
    const TextPage page(
        line(1, 10, 10, "合同编") + line(2, 10, 20, "号 Seal") + line(3, 10, 30, "number SEAL"));
    EXPECT_EQ(page.find("编号"), (Strings{ "2+2" }));
    EXPECT_EQ(page.find("seal"), (Strings{ "5+4", "16+4" }));
    EXPECT_EQ(page.find("Seal", false, true), (Strings{ "5+4" }));
    EXPECT_EQ(page.find("seal number"), (Strings{ "5+10" })); // no blank is written between the lines
    EXPECT_EQ(page.find("号seal"), Strings());
    EXPECT_EQ(page.find("SEA", true), Strings());
    EXPECT_EQ(page.find("合", true), (Strings{ "0+1" }));
    EXPECT_EQ(page.find(" "), Strings());
}

TEST(PageSearch, AsksForNoWidthUnlessItIsExact)
{
    const TextPage page(line(1, 10, 10, "２０２７年ＡＢ，c"));
    EXPECT_EQ(page.find("2027年ab,Ｃ"), (Strings{ "0+9" }));
    EXPECT_EQ(page.find("2027", false, true), Strings());
}

// Formulas have letters of their own, and one sign may hold many.
TEST(PageSearch, FindsLettersThatMeanTheSame)
{
    const TextPage page(line(1, 10, 10, "µϕϵ 𝐹(𝑠) m² ㎡ é") + line(2, 10, 20, "Straße"));
    const struct {
        const char *typed, *found;
    } rows[] = { { "μφε", "0+3" }, { "f(s)", "4+4" }, { "F(s) M2", "4+7" }, { "2 e\u0301", "12+3" },
        { "STRASSE", "15+6" } };
    for (const auto &row : rows)
        EXPECT_EQ(page.find(row.typed), (Strings{ row.found })) << row.typed;
    EXPECT_EQ(page.find("F(s)", false, true), (Strings{ "4+4" }));
    EXPECT_EQ(page.find("f(s)", false, true), Strings());
    EXPECT_EQ(page.find("m2"), (Strings{ "9+2", "12+1" }));
    EXPECT_EQ(page.find("e"), Strings{ "20+1" });
}

TEST(PageSearch, FindsWordsThatGoOnInTheNextLine)
{
    const TextPage page(line(1, 10, 10, "an imple-") + line(2, 10, 20, "menta\u00ad\u200btion of 20-")
        + line(3, 10, 30, "27甲A"));
    EXPECT_EQ(page.find("implementation"), (Strings{ "3+17" }));
    EXPECT_EQ(page.find("imple-m\u00adenta"), (Strings{ "3+11" }));
    EXPECT_EQ(page.find("2027"), Strings());
    EXPECT_EQ(page.find("甲 a").size(), 1u); // programs show such a blank and don't write it
}

// As programs write them that read scans.
TEST(PageSearch, PassesOverBlanksBetweenChineseSigns)
{
    const TextPage page(line(1, 10, 10, "欧 阳静 ") + line(2, 10, 20, " 雯 A B"));
    EXPECT_EQ(page.find("欧阳静雯"), (Strings{ "0+7" }));
    EXPECT_EQ(page.find("欧阳 静雯"), Strings());
    EXPECT_EQ(page.find("静雯", true), Strings());
    EXPECT_EQ(page.find("ab"), Strings());
}

// Signs that choose a letter's shape or direction: typed here, lacking there.
TEST(PageSearch, PassesOverWhatNobodySees)
{
    EXPECT_EQ(TextPage(line(1, 10, 10, "تەـــم")).find("مەت"), (Strings{ "0+6" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "يّدُم")).find("مدی"), (Strings{ "0+5" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "يدم")).find("\ufee1\ufea9\ufef1"), (Strings{ "0+3" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "رب\u0674")).find("\u0621بر"), (Strings{ "0+3" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "٢/١")).find("۲/1"), (Strings{ "0+3" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "༢༠༢༦དང༌།")).find("2026དང་།"), (Strings{ "0+8" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "᠒ᠪᠠᠲᠤ")).find("2ᠪᠠᠳᠣ"), (Strings{ "0+5" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "ᠨᠡᠷᠡ")).find("\u200fᠨᠡᠷ\u180eᠡ"), (Strings{ "0+4" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "ᠨᠡᠷ\u180eᠡ")).find("ᠨᠡᠷᠡ"), (Strings{ "0+5" }));
}

// Behind Arabic letters, a page shows 10-12 as 12-10. People type the one or the other.
TEST(PageSearch, FindsNumbersAsTheyAreSeenAndAsTheyAreRead)
{
    const TextPage page(line(1, 10, 10, "12:30-10:00 عاس"));
    EXPECT_EQ(page.find("10:00-12:30"), (Strings{ "4+11" }));
    EXPECT_EQ(page.find("12:30-10:00"), (Strings{ "4+11" }));
    EXPECT_EQ(TextPage(line(1, 10, 10, "10:00-12:30")).find("12:30-10:00"), Strings());
}

TEST(PageSearch, TakesRadicalsForTheLettersThatLookTheSame)
{
    const TextPage page(line(1, 10, 10, "甲⽅⼈⺠币"));
    EXPECT_EQ(page.string(), "甲方人民币");
    EXPECT_EQ(page.find("方人"), (Strings{ "1+2" }));
    EXPECT_EQ(page.find("⽅⼈"), (Strings{ "1+2" })); // copied out of another program
}

TEST(DocumentSearch, GoesFromPageToPageWithTheBoxesOfEachHit)
{
    PackageBuilder builder;
    builder.page(line(1, 10, 10, "甲方与乙方"))
        .page(line(2, 10, 10, "无"))
        .page(line(3, 10, 10, "请乙") + line(4, 10, 20, "方"));
    const OpenPackage package(builder);
    EXPECT_EQ(ofd_document_search(package.ctx, package, "丙方", false, false), nullptr);
    ofd_search *search = ofd_document_search(package.ctx, package, "乙方", false, false);
    ASSERT_NE(search, nullptr);
    EXPECT_EQ(search->page, 1);
    EXPECT_TRUE(ofd_search_next(package.ctx, search));
    EXPECT_FALSE(ofd_search_next(package.ctx, search));
    ASSERT_EQ(search->hits.size(), 2u);
    const ofd_highlight &first = search->hits[0], &second = search->hits[search->current];
    ASSERT_EQ(first.boxes.size(), 1u);
    EXPECT_FLOAT_EQ(first.boxes[0].x, 25);
    EXPECT_FLOAT_EQ(first.boxes[0].w, 10);
    EXPECT_EQ(second.page, 3);
    EXPECT_EQ(second.boxes.size(), 2u);
    ofd_drop_search(search);
}

TEST(PageSelection, IsTheSameForwardAndBackward)
{
    const TextPage page(line(1, 10, 10, "一二三四五") + line(2, 10, 20, "六七八九十"));
    const auto position = [&page](float x, float y) { return ofd_text_position(page.text, { x, y }); };
    EXPECT_EQ(position(10, 5), 0);   // above all text
    EXPECT_EQ(position(9, 13), 0);   // before the line
    EXPECT_EQ(position(16, 13), 1);  // left half of the second character
    EXPECT_EQ(position(19, 13), 2);  // its right half
    EXPECT_EQ(position(190, 13), 5); // behind the line
    EXPECT_EQ(position(16, 23), 6);
    EXPECT_EQ(position(12, 290), 10); // below all text
}

TEST(PageSelection, LeavesVowelsWithTheirLetters)
{
    const TextPage page(line(1, 10, 10, "བོད་ཡི"));
    for (const auto &[x, position] : { std::pair{ 11.f, 0 }, { 14.f, 2 }, { 21.f, 2 }, { 34.f, 6 } })
        EXPECT_EQ(ofd_text_position(page.text, { x, 13 }), position) << x;
}

TEST(PageSelection, FollowsWordsThatAreReadFromTheRight)
{
    // Between which characters a point lies, 5 mm apart from 10 on.
    const struct {
        const char *seen, *read;
        std::vector<std::pair<float, int>> places;
    } rows[] = {
        { "abcd גבא", "abcd אבג", { { 9, 0 }, { 16, 1 }, { 41, 7 }, { 44, 6 }, { 47, 5 }, { 60, 8 } } },
        { "ab גבא וה", "הו אבג ab", { { 60, 0 }, { 51, 1 }, { 16, 8 }, { 19, 7 }, { 11, 7 }, { 9, 9 } } },
    };
    for (const auto &row : rows) {
        const TextPage page(line(1, 10, 10, row.seen));
        ASSERT_EQ(page.string(), row.read);
        for (const auto &[x, position] : row.places)
            EXPECT_EQ(ofd_text_position(page.text, { x, 13 }), position) << row.seen << " at " << x;
    }
}

TEST(PageSelection, TakesTheWholeNumberThatThePointerPasses)
{
    const TextPage page(line(1, 10, 10, "12-10 عاس") + line(2, 10, 20, "ab"));
    ASSERT_EQ(page.string(), "ساع 10-12ab");
    const auto between = [&page](float from, float to, float y = 13) {
        return ofd_text_between(page.text, { from, 13 }, { to, y });
    };
    EXPECT_EQ(between(35.5, 9), std::pair(4, 9));
    EXPECT_EQ(between(9, 35.5), std::pair(4, 9));
    EXPECT_EQ(between(60, 9), std::pair(0, 9));
    EXPECT_EQ(between(13, 14).second - between(13, 14).first, 0);
    EXPECT_EQ(between(60, 15, 23), std::pair(0, 10)); // into the next line
}

TEST(PageSelection, GoesDownColumns)
{
    for (const char *const letters : { "0", "90" }) { // upright, or turned with the line
        const TextPage page(
            textObject("ID=\"7\" Boundary=\"10 10 20 60\" Font=\"3\" Size=\"5\" ReadDirection=\"90\""
                       " CharDirection=\""
                    + std::string(letters) + "\"",
                "<ofd:TextCode X=\"5\" Y=\"5\" DeltaY=\"5 5 5 5\">一二三四五</ofd:TextCode>"));
        const ofd_box &from = page.text->chars[1].box, &to = page.text->chars[3].box;
        const float x = from.x + from.w / 2;
        EXPECT_EQ(ofd_text_between(page.text, { x, from.y + 1 }, { x, to.y + 4 }), std::pair(1, 4));
    }
}

// Not the rows above the one where it began.
TEST(PageSelection, EndsWithATurnedLine)
{
    const TextPage page(line(1, 50, 10, "一二") + line(2, 50, 20, "三四")
        + textObject("ID=\"7\" Boundary=\"10 60 10 100\" Font=\"3\" Size=\"5\" CTM=\"0 -1 1 0 0 100\"",
            "<ofd:TextCode X=\"50\" Y=\"5\" DeltaX=\"5 5\">五六七</ofd:TextCode>")
        + line(8, 50, 250, "八九"));
    ASSERT_EQ(page.string(), "一二三四五六七八九");
    EXPECT_EQ(ofd_text_between(page.text, { 13, 104 }, { 13, 2 }), std::pair(5, 7));
    EXPECT_EQ(ofd_text_between(page.text, { 13, 104 }, { 13, 290 }), std::pair(4, 5));
}

TEST(PageSelection, MeetsCharactersUpToAMillimetreBesideThem)
{
    const TextPage page(line(1, 10, 10, "一二"));
    const auto at = [&page](float x) { return ofd_text_char_at(page.text, { x, 13 }); };
    EXPECT_EQ(at(9), &page.text->chars[0]);
    EXPECT_EQ(at(8.9f), nullptr);
    EXPECT_EQ(at(15.5f), &page.text->chars[1]);
    EXPECT_TRUE(ofd_is_point_on_text(page.text, { 21, 13 }));
    EXPECT_FALSE(ofd_is_point_on_text(page.text, { 21.1f, 13 }));
}
