/*
 * Checks what becomes of outline entries when they are relocated or when their page is deleted.
 * Each test takes a PdfFile, puts outline objects into its text, opens the result and goes through
 * the ops table.
 */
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
    const char *uri = nullptr;
    EXPECT_EQ(ops->action_get_uri(actions, &uri), KWPW_OK);
    EXPECT_STREQ(uri, "http://h/a");
    ops->document_release_actions(actions);
    EXPECT_EQ(ops->outline_relocate(doc, entry, 1, 0, 0), KWPW_OK);
    EXPECT_EQ(ops->outline_get_actions(doc, entry), nullptr);
}

// Both places show the same page.
TEST_F(TableTest, APageThatIsListedTwiceKeepsItsOutlineEntry)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100, "/Outlines 20 0 R");
    std::string text = readFile(file.name);
    // Both strings have 11 characters. The list is now 3, 3, 7: red, red, blue.
    text.replace(text.find("3 0 R 5 0 R"), 11, "3 0 R 3 0 R");
    text.insert(text.find("xref\n"),
        "20 0 obj\n<</First 21 0 R/Last 21 0 R>>\nendobj\n"
        "21 0 obj\n<</Title(red)/Parent 20 0 R/Dest[3 0 R/Fit]>>\nendobj\n");
    open(writeFile("twice.pdf", text));
    // Takes the second of the red places; the first one still keeps the entry alive.
    EXPECT_EQ(ops->delete_page(doc, 2), KWPW_OK);
    EXPECT_NE(ops->outline_first(doc), nullptr);
    // Now the last red place goes, and the entry with it.
    EXPECT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    EXPECT_EQ(ops->outline_first(doc), nullptr);
}
