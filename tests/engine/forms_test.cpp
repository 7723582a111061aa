#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

TEST(Forms, TurnAPageIntoATemplateWithFields)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.page(
        "<ofd:PathObject ID=\"9\" Boundary=\"0 0 50 50\" Fill=\"true\"><ofd:FillColor Value=\"255 0 0\"/>"
        "<ofd:AbbreviatedData>M 0 0 L 50 0 L 50 50 L 0 50 C</ofd:AbbreviatedData></ofd:PathObject>");
    kwpw_document *doc = nullptr;
    const std::string copy = testFolder() + "/forms-copy.ofd";
    ASSERT_EQ(ops->open_document(package.file("forms.ofd").c_str(), &doc, 0), KWPW_OK);
    kwpw_template *form = ops->template_open(doc, 1);
    ASSERT_TRUE(form);
    EXPECT_EQ(ops->template_open(doc, 2), nullptr);
    EXPECT_EQ(ops->template_field_count(form), 0);
    EXPECT_EQ(ops->template_set_field(form, nullptr, "<Field>"), nullptr);
    const char text[] = "<Field><TextBox DataRef=\"name\" Value=\"张三\"/></Field>";
    kwpw_field *field = ops->template_set_field(form, nullptr, "<Field/>");
    EXPECT_EQ(ops->template_set_field(form, field, text), field);
    kwpw_field *second = ops->template_set_field(form, nullptr, "<Field/>");
    EXPECT_EQ(ops->template_remove_field(form, second), KWPW_OK);
    ops->template_close(form);
    EXPECT_EQ(ops->set_document_part(doc, "../../notes.txt", "abc", 3), KWPW_OK); // stays in the package
    ASSERT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    ops->close_document(doc);

    ASSERT_EQ(ops->open_document(copy.c_str(), &doc, 0), KWPW_OK);
    form = ops->template_open(doc, 1);
    ASSERT_EQ(ops->template_field_count(form), 1);
    char *xml = nullptr;
    EXPECT_TRUE(ops->template_get_field(form, 0, &xml));
    EXPECT_NE(std::string(xml).find("张三"), std::string::npos) << xml;
    ops->free(xml);
    ops->template_close(form);
    int length = 0;
    EXPECT_EQ(ops->form_data_text(doc, &xml, &length), KWPW_OK);
    EXPECT_NE(std::string(xml).find("<name>张三</name>"), std::string::npos) << xml;
    EXPECT_EQ(ops->generate_form_data(doc, xml), KWPW_OK);
    ops->free(xml);

    // The page still looks the same.
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    ASSERT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
    const unsigned char *at = ops->pixmap_get_samples(pixmap) + (90 * ops->pixmap_get_width(pixmap) + 90) * 4;
    EXPECT_EQ(at[2], 0xff);
    EXPECT_EQ(at[1], 0);
    ops->drop_pixmap(doc, pixmap);
    ops->close_document(doc);
}
