#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

TEST_F(TableTest, OutlineEntriesOfAPdfMayLeadOutOfIt)
{
    const PdfFile file({ "1 1 1 rg" }, 100, 100, "/Outlines 8 0 R");
    std::string text = readFile(file.name);
    text.insert(text.find("xref\n"),
        "8 0 obj\n<</First 9 0 R/Last 9 0 R>>\nendobj\n9 0 obj\n<</Title(web)/Parent 8 0 "
        "R/A<</S/URI/URI(http://h/a)>>>>\nendobj\n");
    open(writeFile("web.pdf", text));
    kwpw_outline *entry = ops->outline_first(doc);
    kwpw_actions *actions = ops->outline_get_actions(doc, entry);
    const char *uri = nullptr, *base = nullptr;
    EXPECT_EQ(ops->action_get_uri(actions, &uri, &base), KWPW_OK);
    EXPECT_STREQ(uri, "http://h/a");
    ops->document_release_actions(actions);
    EXPECT_EQ(ops->outline_relocate(doc, entry, 1, 0, 0), KWPW_OK);
    EXPECT_EQ(ops->outline_get_actions(doc, entry), nullptr);
}
