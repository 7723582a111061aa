#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <algorithm>

// Programs that fill in forms often leave the old looks, or none, and ask the reader to draw the value.
TEST_F(TableTest, FieldsOfAPdfShowTheirValues)
{
    const std::string form = "/AcroForm<</NeedAppearances true/Fields[9 0 R]/DA(/Helv 0 Tf 0 g)>>";
    for (const char *looks : { "", "/AP<</N 10 0 R>>", "/AP<</N 10 0 R>>/AA<</F<</S/JavaScript/JS()>>>>" }) {
        const PdfFile file({ "1 1 1 rg" }, 100, 100, form);
        std::string text = readFile(file.name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
        text.insert(text.find("xref\n"),
            "9 0 obj\n<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/V<FEFF5F20>/Rect[0 183 100 283]"
            "/DA(/Helv 90 Tf 0 g)"
                + std::string(looks)
                + ">>\nendobj\n10 0 obj\n<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length 0>>stream\n\n"
                  "endstream\nendobj\n");
        const std::string name = writeFile("form.pdf", text), copy = testFolder() + "/same.pdf";
        open(name);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        ASSERT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const unsigned char *at = ops->pixmap_get_samples(pixmap);
        const long dark = std::count(at, at + ops->pixmap_get_width(pixmap) * 120 * 4, 0);
        EXPECT_EQ(dark > 500, !strstr(looks, "/AA")) << looks << dark << ": what a script formats stays";
        ops->drop_pixmap(doc, pixmap);
        EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        EXPECT_EQ(readFile(copy), text) << "looking changes nothing";
    }
}
