#include "engine/fitz/font_list.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

#include <cstring>
#include <hb-subset.h>

namespace {

const char *const resources = "<ofd:Res xmlns:ofd=\"http://www.ofdspec.org/2016\" BaseLoc=\"Res\"><ofd:Fonts>"
                              "<ofd:Font ID=\"3\" FontName=\"宋体\"/><ofd:Font ID=\"4\" "
                              "FontName=\"Liberation Sans\" FamilyName=\"Arial\"/>"
                              "</ofd:Fonts></ofd:Res>";

std::string textPage()
{
    return "<ofd:TextObject ID=\"9\" Boundary=\"10 10 90 20\" Font=\"3\" Size=\"15\"><ofd:TextCode X=\"0\" "
           "Y=\"15\" "
           "DeltaX=\"15\">公文</ofd:TextCode></ofd:TextObject>";
}

PackageBuilder document()
{
    PackageBuilder builder;
    builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    return builder.page(textPage()).part("Doc_0/PublicRes.xml", resources);
}

std::string sansFile()
{
    fz_font_request request;
    request.name = "Liberation Sans";
    fz_font_match match = FONT_NONE;
    return readFile(fz_lookup_font(request, &match)->path);
}

std::string withoutCharacterMap(const std::string &font)
{
    hb_blob_t *blob = hb_blob_create(
        font.data(), unsigned(font.size()), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t *whole = hb_face_create(blob, 0);
    hb_subset_input_t *input = hb_subset_input_create_or_fail();
    hb_subset_input_set_flags(input, HB_SUBSET_FLAGS_RETAIN_GIDS);
    hb_set_add_range(hb_subset_input_glyph_set(input), 1, 200);
    for (const char *table : { "cmap", "name", "post", "OS/2" })
        hb_set_add(hb_subset_input_set(input, HB_SUBSET_SETS_DROP_TABLE_TAG), hb_tag_from_string(table, -1));
    hb_face_t *part = hb_subset_or_fail(whole, input);
    hb_blob_t *result = hb_face_reference_blob(part);
    unsigned length = 0;
    const char *bytes = hb_blob_get_data(result, &length);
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
        .part("Doc_0/PublicRes.xml",
            "<ofd:Res xmlns:ofd=\"http://www.ofdspec.org/2016\"><ofd:Fonts><ofd:Font ID=\"3\" "
            "FontName=\"F\"><ofd:FontFile>f.ttf</ofd:FontFile></ofd:Font></ofd:Fonts></ofd:Res>")
        .part("Doc_0/f.ttf", font)
        .file("embedded-font.ofd");
}

class Fonts : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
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
    std::string picture(kwpw_document *doc)
    {
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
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
    kwpw_font *song = ops->font_get_font(doc), *sans = ops->font_next(doc, song);
    ASSERT_NE(sans, nullptr);
    EXPECT_EQ(ops->font_next(doc, sans), nullptr);
    EXPECT_STREQ(ops->font_get_family(doc, song), "宋体");
    EXPECT_EQ(ops->font_is_missing(doc, song), 1);
    EXPECT_EQ(ops->font_is_missing(doc, sans), 0);
    EXPECT_EQ(ops->font_is_system(doc, sans), 1);
    const void *data = nullptr;
    int length = 0;
    EXPECT_EQ(ops->font_get_data(doc, sans, &data, &length), KWPW_OK);
    EXPECT_GT(length, 100000);
    char *xml = nullptr;
    EXPECT_EQ(ops->get_doc_font_info(doc, &xml, &length), KWPW_OK);
    EXPECT_EQ(strncmp(xml, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n", 39), 0) << xml;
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
    EXPECT_NE(before, std::string(before.size(), '\xff')); // it shows something
    EXPECT_EQ(ops->document_ofd_embedded_font_saveas(doc, "/no/such/folder/a.ofd"), KWPW_IN_USE);
    ASSERT_EQ(ops->document_ofd_embedded_font_saveas(doc, target.c_str()), KWPW_OK);
    ops->close_document(doc);
    EXPECT_LT(readFile(target).size(), 200000u);

    doc = open(target);
    kwpw_font *song = ops->font_get_font(doc);
    EXPECT_EQ(ops->font_is_system(doc, song), 0);
    EXPECT_EQ(ops->font_is_missing(doc, song), 0);
    EXPECT_EQ(picture(doc), before);
    ops->close_document(doc);
}

TEST_F(Fonts, OfAPackageShowGlyphsByNumberWithoutACharacterMap)
{
    const std::string sans = sansFile(), blank = picture(embedded(sans, "3 3 3 3"));
    const std::string byCharacter = picture(embedded(sans, ""));
    EXPECT_NE(byCharacter, blank);
    EXPECT_EQ(picture(embedded(withoutCharacterMap(sans), "54 72 68 79")), byCharacter);
    // A font file that cannot be used gives way to an installed font.
    EXPECT_NE(picture(embedded("no font", "")), blank);
    EXPECT_NE(picture(embedded(withoutCharacterMap(sans), "")), blank);
}

TEST_F(Fonts, WithoutACharacterMapKeepTheirTextInPdfFiles)
{
    const std::string pdf = testFolder() + "/font.pdf";
    const std::string ofd = embedded(withoutCharacterMap(sansFile()), "54 72 68 79");
    ASSERT_EQ(ops->document_convert_file(ofd.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    kwpw_document *doc = open(pdf);
    void *text = nullptr;
    int length = 0;
    EXPECT_EQ(ops->document_convert_to_buffer(doc, &text, &length, "txt", 0, nullptr, 0), KWPW_OK);
    EXPECT_EQ(std::string(static_cast<char *>(text)).substr(0, 2), "??");
    ops->free(text);
    ops->close_document(doc);
}
