/*
 * Checks how fonts of OFD packages and PDF files are listed, drawn, embedded on saving and carried
 * into other formats. Small files are put together in code, opened through the operation table
 * that the fixture loads, and judged by what comes back: font flags, letter positions, extracted
 * text or the raw pixels of page 1. Saving and converting are checked by opening the result as a
 * new document. HarfBuzz makes a font without a character map, so that glyph numbers can be tried
 * apart from characters.
 */
#include "engine/fitz/font_list.h"
#include "engine/fitz/two_shapes.h"
#include "engine/fitz/util.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/file_content.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <hb-subset.h>

namespace {

// The tests count on number 3 having no installed font of its name and on number 4 having one, so
// their results depend on the fonts of the machine.
const char *const resources = "<ofd:Res xmlns:ofd=\"http://www.ofdspec.org/2016\" BaseLoc=\"Res\"><ofd:Fonts>"
                              "<ofd:Font ID=\"3\" FontName=\"宋体\"/><ofd:Font ID=\"4\" "
                              "FontName=\"Liberation Sans\" FamilyName=\"Arial\"/>"
                              "</ofd:Fonts></ofd:Res>";

// Two characters need one step, so DeltaX holds a single 15, which equals the size: the second
// character starts where a full-width first one ends.
std::string textPage()
{
    return "<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Font=\"3\" Size=\"15\"><ofd:TextCode X=\"0\" "
           "Y=\"15\" "
           "DeltaX=\"15\">公文</ofd:TextCode></ofd:TextObject>";
}

// Hands back the builder and not a file, so that each test picks its own file name. The path in
// commonData is relative to Doc_0, where the part is added.
PackageBuilder document()
{
    PackageBuilder builder;
    builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    return builder.page(textPage()).part("Doc_0/PublicRes.xml", resources);
}

// Needs Liberation Sans to be installed, since the path is taken straight from what the lookup
// returns.
std::string sansFile()
{
    kw_font_request request;
    request.name = "Liberation Sans";
    kw_font_match match = FONT_NONE;
    return readFile(kw_lookup_font(request, &match)->path);
}

std::string withoutCharacterMap(const std::string &font)
{
    // READONLY makes HarfBuzz use the bytes of the string in place, so the string has to outlive
    // the blob. It does, as the blob is destroyed before the return.
    hb_blob_t *blob = hb_blob_create(
        font.data(), unsigned(font.size()), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t *whole = hb_face_create(blob, 0);
    hb_subset_input_t *input = hb_subset_input_create_or_fail();
    // Glyphs keep their numbers. Otherwise the subset would be numbered anew from 0, and lists
    // such as "54 72 68 79" would point at other shapes.
    hb_subset_input_set_flags(input, HB_SUBSET_FLAGS_RETAIN_GIDS);
    // The range covers the glyph numbers that the tests write: 3, 54, 68, 72 and 79.
    hb_set_add_range(hb_subset_input_glyph_set(input), 1, 200);
    // Without cmap no character leads to a glyph. The names in post could still tell which letter
    // a glyph is, so that table goes too.
    for (const char *table : { "cmap", "name", "post", "OS/2" })
        hb_set_add(hb_subset_input_set(input, HB_SUBSET_SETS_DROP_TABLE_TAG), hb_tag_from_string(table, -1));
    hb_face_t *part = hb_subset_or_fail(whole, input);
    hb_blob_t *result = hb_face_reference_blob(part);
    unsigned length = 0;
    const char *bytes = hb_blob_get_data(result, &length);
    // The bytes belong to the blob, so they are copied before it is destroyed.
    const std::string copy(bytes, length);
    hb_blob_destroy(result);
    hb_face_destroy(part);
    hb_subset_input_destroy(input);
    hb_face_destroy(whole);
    hb_blob_destroy(blob);
    return copy;
}

// "Seal" in an embedded font. With glyphs, the characters mean nothing.
std::string embedded(const std::string &font, const std::string &glyphs)
{
    // The text is four letters in steps of 12 mm. A list of glyphs takes the place of all four
    // codes from position 0 on, and GlyphCount stays 4 even if the list is shorter, as with "54
    // 72". A second, empty page follows, so page 1 is not the whole package.
    PackageBuilder builder;
    builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    std::string list;
    if (!glyphs.empty())
        list = "<ofd:CGTransform CodePosition=\"0\" CodeCount=\"4\" GlyphCount=\"4\"><ofd:Glyphs>" + glyphs
            + "</ofd:Glyphs></ofd:CGTransform>";
    return builder
        .page("<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Font=\"3\" Size=\"15\">" + list
            + "<ofd:TextCode X=\"0\" Y=\"15\" DeltaX=\"g 3 12\">" + (glyphs.empty() ? "Seal" : "????")
            + "</ofd:TextCode></ofd:TextObject>")
        .page("")
        .part("Doc_0/PublicRes.xml",
            "<ofd:Res xmlns:ofd=\"http://www.ofdspec.org/2016\"><ofd:Fonts><ofd:Font ID=\"3\" "
            "FontName=\"F\"><ofd:FontFile>f.ttf</ofd:FontFile></ofd:Font></ofd:Fonts></ofd:Res>")
        .part("Doc_0/f.ttf", font)
        .file("embedded-font.ofd");
}

class Fonts : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
    // A failed open is recorded but does not stop the test. The caller has to close what it gets.
    kwpw_document *open(const std::string &file)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(file.c_str(), &doc, 0), KWPW_OK) << file;
        return doc;
    }
    std::string picture(const std::string &file)
    {
        kwpw_document *doc = open(file);
        const std::string result = picture(doc);
        ops->close_document(doc);
        return result;
    }
    // Leaves the document open, so that a test can take a picture, change the page and take
    // another. The result holds only pixels and no size, four bytes each with no gap between rows.
    std::string picture(kwpw_document *doc)
    {
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        // The samples belong to the pixmap, so they are copied before it is dropped.
        const std::string samples(reinterpret_cast<const char *>(ops->pixmap_get_samples(pixmap)),
            size_t(ops->pixmap_get_width(pixmap)) * size_t(ops->pixmap_get_height(pixmap)) * 4);
        ops->drop_pixmap(doc, pixmap);
        ops->drop_page(page);
        return samples;
    }
    kwpw_ops *ops = nullptr;
};

} // namespace

TEST_F(Fonts, AreListedWithWhatTheyAreDrawnWith)
{
    kwpw_document *doc = open(document().file("fonts.ofd"));
    EXPECT_EQ(ops->font_get_font_count(doc), 2);
    // Fonts come in the order of the resources: 3, then 4, then null.
    kwpw_font *song = ops->font_get_font(doc), *sans = ops->font_next(doc, song);
    ASSERT_NE(sans, nullptr);
    EXPECT_EQ(ops->font_next(doc, sans), nullptr);
    EXPECT_STREQ(ops->font_get_family(doc, song), "宋体");
    EXPECT_EQ(ops->font_is_missing(doc, song), 1);
    EXPECT_EQ(ops->font_is_missing(doc, sans), 0);
    EXPECT_EQ(ops->font_is_system(doc, sans), 1);
    const void *data = nullptr;
    int length = 0;
    // The data is not freed here, unlike the XML below, which the caller has to give back with the
    // table's own free.
    EXPECT_EQ(ops->font_get_data(doc, sans, &data, &length), KWPW_OK);
    EXPECT_GT(length, 100000);
    char *xml = nullptr;
    EXPECT_EQ(ops->get_doc_font_info(doc, &xml, &length), KWPW_OK);
    // The declaration is 38 characters long and the line break is the 39th, so all of it is
    // compared.
    EXPECT_EQ(strncmp(xml, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n", 39), 0) << xml;
    // The family is the FamilyName of the resources, while the font name appears without its
    // space.
    EXPECT_NE(strstr(xml,
                  "font_family=\"Arial\" font_name=\"LiberationSans\" font_type=\"TrueType\" "
                  "font_charset=\"unicode\" font_missing=\"0\" font_system=\"1\""),
        nullptr)
        << xml;
    ops->free(xml);
    ops->close_document(doc);
}

TEST_F(Fonts, AreSavedAsSmallPartsThatLookTheSame)
{
    kwpw_document *doc = open(document().file("plain.ofd"));
    const std::string before = picture(doc), target = testFolder() + "/embedded.ofd";
    // A string of 0xff bytes is a white page. If nothing were drawn, the comparison at the end
    // would hold for two empty pages and prove nothing.
    EXPECT_NE(before, std::string(before.size(), '\xff')); // it shows something
    // A target that cannot be written is answered with an error, and the document must still be
    // fit for the save that follows.
    EXPECT_EQ(ops->document_ofd_embedded_font_saveas(doc, "/no/such/folder/a.ofd"), KWPW_IN_USE);
    ASSERT_EQ(ops->document_ofd_embedded_font_saveas(doc, target.c_str()), KWPW_OK);
    ops->close_document(doc);
    // The limit shows that only the needed glyphs went in, as a whole Chinese font usually takes
    // several megabytes.
    EXPECT_LT(readFile(target).size(), 200000u);

    doc = open(target);
    kwpw_font *song = ops->font_get_font(doc);
    // The font that was missing before now comes from the package: neither taken from the system
    // nor missing.
    EXPECT_EQ(ops->font_is_system(doc, song), 0);
    EXPECT_EQ(ops->font_is_missing(doc, song), 0);
    EXPECT_EQ(picture(doc), before);
    ops->close_document(doc);
}

// Those of the stand-in are wider, and would cover each other in a copy for others.
TEST_F(Fonts, AreSavedWithLettersAsWideAsTheirTextsHaveThem)
{
    // Gives "left+width" in whole pixels for each letter that is not a space. It closes the
    // document it is given, so callers can pass the result of open directly.
    const auto widths = [this](kwpw_document *doc) {
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_text *text = nullptr;
        EXPECT_EQ(ops->page_load_text(page, &text), KWPW_OK);
        std::string all;
        for (kwpw_char *at = ops->text_get_glyph(page, text, 0); at;
             at = ops->text_next_glyph(page, text, at)) {
            float left = 0, width = 0;
            int code = 0;
            ops->text_glyph_geometry(page, at, &code, &left, nullptr, &width, nullptr, nullptr);
            if (code != ' ')
                all += std::to_string(std::lround(left)) + "+" + std::to_string(std::lround(width)) + " ";
        }
        ops->page_drop_text(page, text);
        ops->drop_page(page);
        ops->close_document(doc);
        return all;
    };
    // Without DeltaX the places follow from the widths of the font. With "g 7 5 10" the nine
    // characters of "amount 金额" take eight steps, seven of 5 mm and a last one of 10 mm, so
    // letters of size 10 stand closer than many are wide.
    for (const char *const steps : { "", " DeltaX=\"g 7 5 10\"" }) {
        PackageBuilder builder;
        builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        builder
            .page("<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Font=\"3\" Size=\"10\"><ofd:TextCode "
                  "X=\"0\" "
                  "Y=\"9\""
                + std::string(steps) + ">amount 金额</ofd:TextCode></ofd:TextObject>")
            .part("Doc_0/PublicRes.xml", resources);
        const std::string target = testFolder() + "/fitted.ofd", source = builder.file("fitted-before.ofd");
        kwpw_document *doc = open(source);
        ASSERT_EQ(ops->document_ofd_embedded_font_saveas(doc, target.c_str()), KWPW_OK);
        ops->close_document(doc);
        // Both files are opened afresh, and each call closes its own, so the order in which the
        // two arguments are worked out does not matter.
        EXPECT_EQ(widths(open(target)), widths(open(source)));
    }
}

// A heading in the bold style of the text's font keeps all its letters in one font.
TEST_F(Fonts, AreSavedWithTheCharactersOfEveryStyle)
{
    const auto text = [](const char *attributes, const char *letters) {
        return std::string("<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Font=\"3\" Size=\"9\" ")
            + attributes + "><ofd:TextCode X=\"0\" Y=\"9\">" + letters + "</ofd:TextCode></ofd:TextObject>";
    };
    const std::string heading = text("Weight=\"700\"", "标"), target = testFolder() + "/styles.ofd";
    // The bold heading is tried alone and then after plain text in the same font number. In the
    // second case the characters of both styles have to end up under number 3.
    for (const std::string &page : { heading, text("", "公") + heading }) {
        PackageBuilder builder;
        builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        builder.page(page).part("Doc_0/PublicRes.xml", resources);
        kwpw_document *doc = open(builder.file("styles-before.ofd"));
        ASSERT_EQ(ops->document_ofd_embedded_font_saveas(doc, target.c_str()), KWPW_OK);
        ops->close_document(doc);
        doc = open(target);
        const void *data = nullptr;
        int length = 0;
        kwpw_font *song = ops->font_get_font(doc);
        EXPECT_EQ(ops->font_is_system(doc, song), 0);
        ASSERT_EQ(ops->font_get_data(doc, song, &data, &length), KWPW_OK);
        // HarfBuzz reads the document's own bytes without a copy, so its objects are destroyed
        // before the document is closed.
        hb_blob_t *blob = hb_blob_create(
            static_cast<const char *>(data), unsigned(length), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
        hb_face_t *face = hb_face_create(blob, 0);
        hb_font_t *font = hb_font_create(face);
        hb_codepoint_t glyph = 0;
        // 0x6807 is 标, the letter of the heading. It is looked up through the character map of the
        // embedded font, so both the map and the glyph must have been kept.
        EXPECT_TRUE(hb_font_get_nominal_glyph(font, 0x6807, &glyph));
        hb_font_destroy(font);
        hb_face_destroy(face);
        hb_blob_destroy(blob);
        ops->close_document(doc);
    }
}

// Number 3 occurs twice and 4294967295 is the largest value of 32 bits. The list counts neither
// the second 3 nor that largest number, which leaves 3 and 4.
TEST_F(Fonts, TheListEndsWhateverNumbersTheyHave)
{
    PackageBuilder builder;
    builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    builder.page(textPage())
        .part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res")
                + "<ofd:Fonts><ofd:Font ID=\"3\" FontName=\"宋体\"/><ofd:Font ID=\"4\" FontName=\"黑体\"/>"
                  "<ofd:Font ID=\"3\" FontName=\"楷体\"/><ofd:Font ID=\"4294967295\" FontName=\"楷体\"/>"
                  "</ofd:Fonts></ofd:Res>");
    kwpw_document *doc = open(builder.file("doubled-fonts.ofd"));
    EXPECT_EQ(ops->font_get_font_count(doc), 2);
    int count = 0;
    // A walk that goes from the second 3 back to the first would never end. The limit of 9 turns
    // that into a failed count instead of a hanging test.
    for (kwpw_font *font = ops->font_get_font(doc); font && count < 9; font = ops->font_next(doc, font))
        ++count;
    EXPECT_EQ(count, 2);
    ops->close_document(doc);
}

TEST_F(Fonts, OfAPdfAreListedWithItsTitle)
{
    // The file has no cross-reference table, so the reader must find the objects by itself. F and
    // G name the same object, which has to be listed once. The title is UTF-16 with a byte order
    // mark: 54 08 is 合 and 54 0c is 同.
    const std::string name = writeFile("fonts.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
        "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/Resources<</Font<</F 4 0 R/G 4 0 R>>>>>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>endobj\n"
        "4 0 obj<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+Helvetica>>endobj\n"
        "5 0 obj<</Title(\xfe\xff\x54\x08\x54\x0c)/CreationDate(D:20240301093000Z)>>endobj\n"
        "trailer<</Root 1 0 R/Info 5 0 R>>\n");
    kwpw_document *doc = open(name);
    EXPECT_STREQ(ops->get_title(doc), "合同");
    // Eight characters reach to the dash after the month, so day and time are left open.
    EXPECT_EQ(std::string(ops->get_creation_date(doc)).substr(0, 8), "2024-03-");
    // An entry that the file does not have gives null and not an empty string.
    EXPECT_EQ(ops->get_author(doc), nullptr);
    kwpw_font *font = ops->font_get_font(doc);
    ASSERT_NE(font, nullptr);
    // The six letters and the plus sign mark a subset in PDF and are not part of the family name.
    EXPECT_STREQ(ops->font_get_family(doc, font), "Helvetica");
    EXPECT_EQ(ops->font_next(doc, font), nullptr);
    EXPECT_EQ(ops->font_get_font_count(doc), 1);
    ops->close_document(doc);
}

TEST_F(Fonts, OfAPackageShowGlyphsByNumberWithoutACharacterMap)
{
    // Glyph 3 is the space of this font, so four of them give the picture of a page without
    // visible text.
    const std::string sans = sansFile(), blank = picture(embedded(sans, "3 3 3 3"));
    const std::string byCharacter = picture(embedded(sans, ""));
    EXPECT_NE(byCharacter, blank);
    // In this font the number of these letters is their ASCII code less 29: S is 83 - 29 = 54, e
    // is 72, a is 68 and l is 79. The same picture must come out whether the glyphs are found by
    // character or by number.
    EXPECT_EQ(picture(embedded(withoutCharacterMap(sans), "54 72 68 79")), byCharacter);
    // A font file that cannot be used gives way to an installed font.
    EXPECT_NE(picture(embedded("no font", "")), blank);
    // Here there are neither glyph numbers nor a map to find them with, and the letters must still
    // show.
    EXPECT_NE(picture(embedded(withoutCharacterMap(sans), "")), blank);
}

// Programs often don't say which characters they are, or have one glyph for several.
TEST_F(Fonts, ShowTextThatIsWrittenAnewWithTheSameGlyphs)
{
    // The second list has two glyphs for four characters, so characters and glyphs do not pair off
    // one to one.
    for (const char *glyphs : { "54 72 68 79", "54 72" }) {
        kwpw_document *doc = open(embedded(withoutCharacterMap(sansFile()), glyphs));
        const std::string before = picture(doc);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_object *text = ops->object_first_child(ops->page_first_object(page));
        ASSERT_TRUE(text);
        // Pairs of x and y in pixels at 96 dpi: four letter origins and a fifth point where the
        // text ends. In millimetres x runs 10, 22, 34, 46, 58, and y is 25, the 10 of the boundary
        // plus the 15 of the text. So origins[8] is the x of the end.
        std::vector<float> origins;
        for (int i = 0; i < 5; ++i)
            origins.insert(origins.end(), { float(10 + 12 * i) * 96 / 25.4f, 25 * 96 / 25.4f });
        // Null means that no character is lacking, although the font itself has no character map
        // to ask.
        EXPECT_EQ(ops->object_lacks(text, "????"), nullptr) << glyphs;
        // Whoever writes it guesses how far its letters reach.
        EXPECT_EQ(
            ops->object_set_boundary(text, origins[0], origins[1] - 10, origins[8], origins[1]), KWPW_OK);
        EXPECT_EQ(ops->object_set_glyphs(text, "????", origins.data()), KWPW_OK);
        // The new boundary and the rewritten letters must leave every pixel as it was.
        EXPECT_EQ(picture(doc), before) << glyphs;
        ops->drop_page(page);
        ops->close_document(doc);
    }
}

TEST_F(Fonts, WithoutACharacterMapKeepTheirTextInPdfFiles)
{
    const std::string pdf = testFolder() + "/font.pdf";
    const std::string ofd = embedded(withoutCharacterMap(sansFile()), "54 72 68 79");
    // The PDF has to carry the characters of the text itself, since the font cannot say what its
    // glyphs stand for.
    ASSERT_EQ(ops->document_convert_file(ofd.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    kwpw_document *doc = open(pdf);
    void *text = nullptr;
    int length = 0;
    EXPECT_EQ(ops->document_convert_to_buffer(doc, &text, &length, "txt", 0, nullptr, 0), KWPW_OK);
    EXPECT_EQ(std::string(static_cast<char *>(text)).substr(0, 2), "??");
    ops->free(text);
    ops->close_document(doc);
}

// The table for old programs gives the shape of another digit: a signature would be good for both.
// The old numbers follow the text of all pages, read or hidden.
TEST_F(Fonts, OfAPackageCountTheirLettersAnewWhereItIsPrintedInPart)
{
    const std::string sheet = testFolder() + "/sheet.pdf";
    // 300 pixels at 96 dpi are 225 points, so the page goes onto the sheet in its natural size.
    const float page[4] = { 0, 0, 300, 300 }, place[4] = { 0, 0, 225, 225 };
    kwpw_document *doc = open(embedded(sansFile(), ""));
    kwpw_sheets *sheets = ops->new_sheets(doc, sheet.c_str());
    EXPECT_EQ(ops->sheets_begin(sheets, 225, 225), KWPW_OK);
    EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, 0x307, 96), KWPW_OK);
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    ops->close_document(doc);
    const std::string content = contentOf(sheet);
    // Glyphs are numbered from 1 in the printed file. S has number 54 in the package's font, which
    // is 0036 in hexadecimal, so that code would show that the old numbers were kept.
    EXPECT_NE(content.find("<0001>"), content.npos);
    EXPECT_EQ(content.find("<0036>"), content.npos) << "S in the font of the package";
}

TEST_F(Fonts, HaveOneShapeForALetterInAllTheirTables)
{
    std::string font = sansFile();
    // Reads a big-endian number, as font files store them. The cast keeps bytes above 127 from
    // turning negative.
    const auto number = [&](size_t at, int bytes) {
        size_t value = 0;
        for (int i = 0; i < bytes; ++i)
            value = value << 8 | (unsigned char)font[at + size_t(i)];
        return value;
    };
    // Wraps the current bytes anew at each call, so the second call sees the swapped digits.
    const auto isOdd = [&] {
        const TestContext ctx;
        fz_buffer *file = ofd_new_bytes(ctx, font);
        const bool odd = kw_has_two_shapes(ctx, file);
        fz_drop_buffer(ctx, file);
        return odd;
    };
    // The font as installed must pass, so that the swap below is what makes the difference.
    EXPECT_FALSE(isOdd());
    // The first "cmap" is the entry in the table directory: tag and checksum take 8 bytes, then
    // comes the offset of the table. Its subtables are counted at offset 2 and listed from offset
    // 4 in rows of 8 bytes.
    const size_t letters = number(font.find("cmap") + 8, 4), count = number(letters + 2, 2);
    for (size_t row = letters + 4; row < letters + 4 + 8 * count; row += 8)
        if (number(row, 2) == 1) { // a list of shapes that begins with some letter
            // Glyph numbers start at byte 10, two bytes each, for the letter given at byte 6.
            // Taking that letter off first lets a character code serve as index: with a first
            // letter of 32, '1' (49) is at 10 - 64 + 98 = 44, the 18th entry.
            const size_t table = letters + number(row + 4, 4), first = table + 10 - 2 * number(table + 6, 2);
            // The layout used for the swap holds for format 6 only.
            ASSERT_EQ(number(table, 2), 6u);
            std::swap_ranges(&font[first + 2 * '1'], &font[first + 2 * '1' + 2], &font[first + 2 * '9']);
        }
    EXPECT_TRUE(isOdd());
}
