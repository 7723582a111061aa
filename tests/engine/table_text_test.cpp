// The text operations of the table answer alike for OFD and PDF.
#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

namespace {

// Writes one A4 page whose content is given as PDF operators, with Courier under the name F. The
// path is the same at each call, so a later file replaces the earlier one.
std::string pdfOf(const std::string &content)
{
    const TestContext ctx;
    const std::string path = testFolder() + "/text.pdf";
    pdf_document *doc = pdf_create_document(ctx);
    fz_font *font = fz_new_base14_font(ctx, "Courier");
    pdf_obj *resources = pdf_new_dict(ctx, doc, 1),
            *fonts = pdf_dict_put_dict(ctx, resources, PDF_NAME(Font), 1);
    // The dictionary takes over the reference to the new font object, so that is not dropped
    // below.
    pdf_dict_puts_drop(ctx, fonts, "F", pdf_add_simple_font(ctx, doc, font, PDF_SIMPLE_ENCODING_LATIN));
    fz_buffer *text = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(content.data()), content.size());
    pdf_obj *page = pdf_add_page(ctx, doc, fz_make_rect(0, 0, 595.28f, 841.89f), 0, resources, text);
    // Adding a page only makes its object; it joins the document here, at the end because of -1.
    // The tree then holds its own reference, so ours can go.
    pdf_insert_page(ctx, doc, -1, page);
    pdf_drop_obj(ctx, page);
    pdf_save_document(ctx, doc, path.c_str(), nullptr);
    fz_drop_buffer(ctx, text);
    pdf_drop_obj(ctx, resources);
    fz_drop_font(ctx, font);
    pdf_drop_document(ctx, doc);
    return path;
}

// "Seal 12" and "END" in letters of 12 points, 10 mm from the left edge, on baselines at 20 and 30 mm.
std::string pdfFile() { return pdfOf("BT /F 12 Tf 28.35 785.2 Td (Seal 12) Tj 0 -28.35 Td (END) Tj ET"); }

// The box starts 5 mm above the baseline and the text lies 5 mm below its top, so y is the
// baseline. Size 4.233 mm is 12 points, and a step of 2.54 mm is 7.2 points, the width of a
// Courier letter at that size. So the letters stand where those of the PDF do. Nine steps are
// enough for up to ten letters.
std::string textLine(int id, int y, const std::string &text)
{
    return "<ofd:TextObject ID=\"" + std::to_string(id) + "\" Boundary=\"10 " + std::to_string(y - 5)
        + " 90 7\" Font=\"1\" Size=\"4.233\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"g 9 2.54\">" + text
        + "</ofd:TextCode></ofd:TextObject>";
}

std::string ofdFile()
{
    return PackageBuilder().page(textLine(5, 20, "Seal 12") + textLine(6, 30, "END")).file("text.ofd");
}

// The parameter is a function and not a path, so a file is written when its test starts and not
// while the tests are being registered.
class TableText : public ::testing::TestWithParam<std::string (*)()> {
protected:
    void SetUp() override
    {
        kwpw_load(&ops);
        ASSERT_EQ(ops->open_document(GetParam()().c_str(), &doc, 0), KWPW_OK);
        page = ops->load_page(doc, 1);
        ASSERT_EQ(ops->page_load_text(page, &text), KWPW_OK);
    }
    void TearDown() override
    {
        // Text, page and document are given back in the reverse of the order in which they were
        // obtained.
        ops->page_drop_text(page, text);
        ops->drop_page(page);
        ops->close_document(doc);
    }
    // The table measures in pixels at 96 dpi: 25.4 mm are 96.
    static float px(float mm) { return mm * 96 / 25.4f; }

    kwpw_ops *ops = nullptr;
    kwpw_document *doc = nullptr;
    kwpw_page *page = nullptr;
    kwpw_text *text = nullptr;
};

} // namespace

TEST_P(TableText, GivesCharactersWithTheirBoxes)
{
    // Seven characters with the space, and three of the second line. The line break adds none.
    ASSERT_EQ(ops->text_count_glyphs(page, text), 10);
    std::string all;
    for (kwpw_char *at = ops->text_get_glyph(page, text, 0); at; at = ops->text_next_glyph(page, text, at)) {
        int code = 0;
        EXPECT_EQ(
            ops->text_glyph_geometry(page, at, &code, nullptr, nullptr, nullptr, nullptr, nullptr), KWPW_OK);
        all += char(code);
    }
    EXPECT_EQ(all, "Seal 12END");
    float left = 0, top = 0, width = 0, height = 0, baseline[2];
    kwpw_char *third = ops->text_get_glyph(page, text, 2);
    ops->text_glyph_geometry(page, third, nullptr, &left, &top, &width, &height, nullptr);
    ops->text_glyph_baseline(page, third, baseline);
    // Two letters of 2.54 mm come before the third, which starts at 10 + 5.08 = 15.08 mm.
    EXPECT_NEAR(left, px(15.08f), 1);
    EXPECT_NEAR(baseline[1], px(20), 1);
    // The box must reach more than 2.5 mm above the baseline and end below it, not just hug the
    // ink of the letter.
    EXPECT_LT(top, px(17.5f));
    EXPECT_GT(top + height, px(20));
}

TEST_P(TableText, IsSelectedBetweenTwoPoints)
{
    // At 13 mm both points lie in the left half of the second letter of their line, which spans
    // 12.54 to 15.08 mm. The selection therefore takes in the e (1) and stops before the N (8),
    // which leaves 1 to 7, seven characters.
    const float a[] = { px(13), px(19) }, b[] = { px(13), px(29) };
    int first = 0, last = 0;
    EXPECT_EQ(ops->text_select(page, text, a, b, &first, &last), 7);
    EXPECT_EQ(first, 1);
    EXPECT_EQ(last, 7);
    // The points may come in either order.
    EXPECT_EQ(ops->text_select(page, text, b, a, &first, &last), 7);
    EXPECT_EQ(first, 1);
    first = last = -1;
    // Without points the whole text is selected.
    EXPECT_EQ(ops->text_select(page, text, nullptr, nullptr, &first, &last), 10);
    EXPECT_EQ(ops->text_glyph_at(page, text, a), ops->text_get_glyph(page, text, 1));
    EXPECT_EQ(ops->text_point_on_text(page, text, b), 1);
    // The longest line ends at 10 + 7 * 2.54 = 27.78 mm, so this point is far from all letters.
    const float beside[] = { px(100), px(100) };
    EXPECT_EQ(ops->text_glyph_at(page, text, beside), nullptr);
    EXPECT_EQ(ops->text_point_on_text(page, text, beside), 0);
}

TEST_P(TableText, IsSearchedInBothDirections)
{
    // Case is ignored: "e" matches the e at 1 and the E at 7. This search starts with the later
    // hit, from which the walk goes back.
    kwpw_hit *hit = ops->search_text(doc, text, "e", 0, 0, 1);
    int start = 0, length = 0;
    ASSERT_EQ(ops->search_hit_range(hit, &start, &length), KWPW_OK);
    EXPECT_EQ(start, 7);
    EXPECT_EQ(ops->search_next_hit(hit), nullptr);
    hit = ops->search_prev_hit(hit);
    ops->search_hit_range(hit, &start, &length);
    EXPECT_EQ(start, 1);
    EXPECT_EQ(length, 1);
    EXPECT_EQ(ops->search_prev_hit(hit), nullptr);
    // The hits are given back once, through the one reached last.
    EXPECT_EQ(ops->search_drop_hits(doc, hit), KWPW_OK);
    EXPECT_EQ(ops->search_text(doc, text, "no", 0, 0, 0), nullptr);
}

// Browsers state what their signs stand for, where these say nothing or another letter.
TEST(PageText, HasTheLettersThatADrawingStates)
{
    // The statement covers what is drawn up to EMC. The text goes into a literal string, or
    // replaces its opening bracket as it stands, so it must not hold a lone bracket.
    const auto stated = [](const std::string &text, const std::string &drawn) {
        return "/Span<</ActualText(" + text + ")>>BDC " + drawn + " EMC ";
    };
    // A statement replaces what is drawn inside it, whether it has more letters ("xyz" for b), as
    // many ("xbz" for abc) or fewer ("x" for ab). It lasts across ET and BT and across an inner
    // BMC and EMC. A sentence far longer than the six letters drawn is not taken, and "theend"
    // remains.
    const struct {
        std::string drawn, read;
    } pages[] = {
        { "(a) Tj " + stated("xyz", "(b) Tj") + "(c) Tj", "axyzc" },
        { "/Span<</ActualText<feff1828180e1821>>>BDC (abc) Tj EMC", "ᠨ\u180eᠡ" }, // it is no blank
        { "(a) Tj " + stated("x", "ET BT /F 9 Tf 50 50 Td (b) Tj ET BT") + "/F 9 Tf 70 50 Td (c) Tj", "axc" },
        { stated("xbz", "(a) Tj (b) Tj (c) Tj"), "xbz" },
        { stated("x", "(a) Tj (b) Tj") + "(c) Tj", "xc" },
        { stated("x", "/P BMC (a) Tj EMC (b) Tj") + stated("y", "(c) Tj"), "xy" },
        { stated("x", "/F 9 Tf (a) Tj") + "(b) Tj", "xb" },
        { stated("the whole paragraph, which goes on elsewhere", "(the) Tj ET BT /F 9 Tf 9 9 Td (end) Tj"),
            "theend" },
    };
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    // Gives the text as UTF-8 and adds the left edge of each character to places.
    const auto readFile = [ops](const std::string &file, std::vector<float> *places) {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(file.c_str(), &doc, 0), KWPW_OK);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_text *text = nullptr;
        EXPECT_EQ(ops->page_load_text(page, &text), KWPW_OK);
        std::string read;
        for (kwpw_char *at = ops->text_get_glyph(page, text, 0); at;
             at = ops->text_next_glyph(page, text, at)) {
            int code = 0;
            // The entry has to exist before the call that writes into it.
            places->push_back(0);
            ops->text_glyph_geometry(page, at, &code, &places->back(), nullptr, nullptr, nullptr, nullptr);
            char character[8] = {};
            read.append(character, size_t(fz_runetochar(character, code)));
        }
        ops->page_drop_text(page, text);
        ops->drop_page(page);
        ops->close_document(doc);
        return read;
    };
    for (const auto &page : pages) {
        std::vector<float> drawn, converted;
        // Both files are used up within the round, as the next one writes to the same paths.
        const std::string pdf = pdfOf("BT /F 10 Tf 20 50 Td " + page.drawn + " ET"), ofd = pdf + ".ofd";
        EXPECT_EQ(readFile(pdf, &drawn), page.read) << page.drawn;
        ASSERT_EQ(ops->document_convert_file(pdf.c_str(), ofd.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
        EXPECT_EQ(readFile(ofd, &converted), page.read) << page.drawn;
        // Stated text of another length must not push what follows aside: the last letter stays
        // within a pixel of its place in the PDF.
        EXPECT_NEAR(drawn.back(), converted.back(), 1) << page.drawn;
    }
}

// Its tallest letters are nearly three times as high as the others.
TEST(TableTextOfChineseFonts, StaysInItsLine)
{
    // The text lines ask for font 1, which is declared here as the Chinese font.
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>Fonts.xml</ofd:PublicRes>";
    package.part("Doc_0/Fonts.xml",
        PackageBuilder::root("Res")
            + "<ofd:Fonts><ofd:Font ID=\"1\" FontName=\"Noto Sans CJK SC\"/></ofd:Fonts></ofd:Res>");
    // The baselines are only 5 mm apart, about 19 pixels. Boxes as high as the tallest letters of
    // the font would reach into the next line.
    const std::string ofd = package.page(textLine(5, 20, "合同") + textLine(6, 25, "编号"))
                                .file("chinese.ofd");
    const std::string pdf = testFolder() + "/chinese.pdf";
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    ASSERT_EQ(ops->document_convert_file(ofd.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { ofd, pdf }) {
        kwpw_document *doc = nullptr;
        ASSERT_EQ(ops->open_document(file.c_str(), &doc, 0), KWPW_OK);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_text *text = nullptr;
        ASSERT_EQ(ops->page_load_text(page, &text), KWPW_OK);
        float top = 0, height = 0;
        kwpw_char *letter = ops->text_get_glyph(page, text, 0);
        ops->text_glyph_geometry(page, letter, nullptr, nullptr, &top, nullptr, &height, nullptr);
        // The box is as high as the letters' size, 4.233 mm or 16 pixels, with five sixths above
        // the baseline. That is at 75.6 pixels, so the top is near 75.6 - 13.3 = 62.3.
        EXPECT_NEAR(top, 20 * 96 / 25.4 - height * 5 / 6, 0.5) << file;
        EXPECT_NEAR(height, 16, 0.5) << file;
        ops->page_drop_text(page, text);
        ops->drop_page(page);
        ops->close_document(doc);
    }
}

// The name of a test tells PDF from everything else. A third kind of file needs a name of its own
// here, since names within a suite must differ.
INSTANTIATE_TEST_SUITE_P(Kinds, TableText, ::testing::Values(pdfFile, ofdFile),
    [](const auto &kind) { return kind.param == pdfFile ? "Pdf" : "Ofd"; });
