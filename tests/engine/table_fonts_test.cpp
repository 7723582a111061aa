#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

#include <cstring>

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

class Fonts : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
    kwpw_document *open(const std::string &file)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(file.c_str(), &doc, 0), KWPW_OK) << file;
        return doc;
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
