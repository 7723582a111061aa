/*
 * Puts form fields and whole parts into an open package and checks what is stored and what the
 * page then shows. Fields are handed over as XML, survive a save and a reopening, and come out
 * again as form data. Both tests work on a small page of 50 by 50 and look at one pixel to see
 * whether it is red.
 */
#include "tests/engine/file_content.h"
#include "tests/engine/table_test.h"

using Forms = TableTest;

TEST_F(Forms, TurnAPageIntoATemplateWithFields)
{
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.page(
        "<ofd:PathObject ID=\"9\" Boundary=\"0 0 50 50\" Fill=\"true\"><ofd:FillColor Value=\"255 0 0\"/>"
        "<ofd:AbbreviatedData>M 0 0 L 50 0 L 50 50 L 0 50 C</ofd:AbbreviatedData></ofd:PathObject>");
    open(package.file("forms.ofd"));
    kwpw_template *form = ops->template_open(doc, 1);
    ASSERT_TRUE(form);
    // The package has a single page, so there is nothing to open as page 2.
    EXPECT_EQ(ops->template_open(doc, 2), nullptr);
    EXPECT_EQ(ops->template_field_count(form), 0);
    // XML that is not closed is refused and adds no field.
    EXPECT_EQ(ops->template_set_field(form, nullptr, "<Field>"), nullptr);
    const char text[] = "<Field><TextBox DataRef=\"name\" Value=\"张三\"/></Field>";
    kwpw_field *field = ops->template_set_field(form, nullptr, "<Field/>");
    // With a field given, its content is replaced and the same pointer comes back; with null, a
    // new field is added.
    EXPECT_EQ(ops->template_set_field(form, field, text), field);
    kwpw_field *second = ops->template_set_field(form, nullptr, "<Field/>");
    // Leaves one field of two, which is the count expected after reopening.
    EXPECT_EQ(ops->template_remove_field(form, second), KWPW_OK);
    ops->template_close(form);
    EXPECT_EQ(ops->set_document_part(doc, "../../notes.txt", "abc", 3), KWPW_OK); // stays in the package
    EXPECT_EQ(ops->document_get_type(doc), KWPW_TYPE_OFD_TEMPLATE);               // a template
    reopen();
    EXPECT_EQ(ops->document_get_type(doc), KWPW_TYPE_OFD_TEMPLATE);
    form = ops->template_open(doc, 1);
    ASSERT_EQ(ops->template_field_count(form), 1);
    char *xml = nullptr;
    EXPECT_TRUE(ops->template_get_field(form, 0, &xml));
    EXPECT_NE(std::string(xml).find("张三"), std::string::npos) << xml;
    ops->free(xml);
    ops->template_close(form);
    const std::string saved = contentOf(testFolder() + "/reopened.ofd");
    // The fields were given without a prefix but must be stored with ofd:, and without a Form
    // element around them.
    EXPECT_EQ(saved.find("<ofd:Form"), std::string::npos) << saved;
    EXPECT_NE(saved.find("<ofd:Field><ofd:TextBox "), std::string::npos) << saved;
    int length = 0;
    EXPECT_EQ(ops->form_data_text(doc, &xml, &length), KWPW_OK);
    // DataRef becomes the element and Value its text: name and 张三 give <name>张三</name>. The next
    // call must accept the same text as input.
    EXPECT_NE(std::string(xml).find("<name>张三</name>"), std::string::npos) << xml;
    EXPECT_EQ(ops->generate_form_data(doc, xml), KWPW_OK);
    ops->free(xml);

    EXPECT_EQ(colour(ops->load_page(doc, 1), 90, 90), "ff0000"); // the page still looks the same
}

TEST_F(Forms, ShowAPartAsSoonAsItIsPutIn)
{
    PackageBuilder package;
    package.size = "0 0 50 50";
    // The page starts out empty, so red can only come from the part put in below.
    open(package.page("").file());
    const std::string red = PackageBuilder::root("Page")
        + "<ofd:Content><ofd:Layer><ofd:PathObject Boundary=\"0 0 50 50\" Fill=\"true\"><ofd:FillColor "
          "Value=\"255 0 0\"/><ofd:AbbreviatedData>M 0 0 L 50 0 L 50 50 L 0 50 C</ofd:AbbreviatedData>"
          "</ofd:PathObject></ofd:Layer></ofd:Content></ofd:Page>";
    // Page_0 is page 1. The page is loaded after this without saving or reopening in between.
    EXPECT_EQ(
        ops->set_document_part(doc, "Doc_0/Pages/Page_0/Content.xml", red.data(), int(red.size())), KWPW_OK);
    EXPECT_EQ(colour(ops->load_page(doc, 1), 90, 90), "ff0000");
}
