/*
 * Opens one OFD file in two windows, saves from both in turn and checks that neither save undoes
 * the other. The fixture holds the table of operations, the path and the two windows; a test
 * writes the file, sets path and calls open with the query that picks each window's document or
 * version. What was saved is read by opening the file anew. document_is_overtaken tells whether
 * the other window's save touched something that this window has in use.
 */
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

// Two windows on one file, each with a document or a version of its own.
class SharedFile : public testing::Test {
protected:
    SharedFile() { kwpw_load(&ops); }
    ~SharedFile() override
    {
        for (kwpw_document *window : windows)
            ops->close_document(window);
    }

    // A test sets path first. ASSERT_EQ leaves this function alone and not the test that calls it.
    void open(const std::string &first, const std::string &second)
    {
        const std::string queries[] = { first, second };
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(ops->open_document((path + queries[i]).c_str(), &windows[i], 0), KWPW_OK);
    }
    // Opens the file once more, so that it tells what was saved and not what a window holds. It
    // stays at -1 if the call sets nothing.
    int rotation(const std::string &query)
    {
        kwpw_document *saved = nullptr;
        EXPECT_EQ(ops->open_document((path + query).c_str(), &saved, 0), KWPW_OK);
        int degrees = -1;
        EXPECT_EQ(ops->document_get_page_rotation(saved, 1, &degrees), KWPW_OK);
        ops->close_document(saved);
        return degrees;
    }

    kwpw_ops *ops = nullptr;
    kwpw_document *windows[2] = {};
    std::string path;
};

static PackageParts twoBodies()
{
    PackageBuilder package;
    package.page("").part("Doc_1/Document.xml",
        PackageBuilder::root("Document")
            + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"1\" "
              "BaseLoc=\"P.xml\"/></ofd:Pages></ofd:Document>");
    package.part("Doc_1/P.xml", PackageBuilder::root("Page") + "</ofd:Page>");
    PackageParts parts = package.parts();
    // The second body goes in before the closing tag, whose ten characters are replaced. This
    // relies on OFD.xml being the first part.
    parts[0].second.replace(parts[0].second.find("</ofd:OFD>"), 10,
        "<ofd:DocBody><ofd:DocInfo/><ofd:DocRoot>Doc_1/Document.xml</ofd:DocRoot></ofd:DocBody></ofd:OFD>");
    return parts;
}

TEST_F(SharedFile, KeepsWhatEachWindowSaved)
{
    for (const bool isProtected : { false, true }) {
        path = writeFile("shared.ofd", zipOf(twoBodies()));
        if (isProtected) {
            ASSERT_EQ(ops->file_pwd_encrypt(path.c_str(), path.c_str(), "admin", "1234"), KWPW_OK);
        }
        open("?docIndex=0", "?docIndex=1");
        const auto unlock = [&](kwpw_document *doc) {
            EXPECT_EQ(ops->open_encrypt_document(doc, "admin", "1234"), KWPW_OK);
        };
        for (kwpw_document *window : windows)
            unlock(window);
        // Each change adds a copy of the first page, sets a title and saves. The other window
        // edits another body, so it must not count as overtaken.
        const auto change = [&](int i, const char *title) {
            EXPECT_EQ(ops->copy_pages_to(windows[i], "1", 1), KWPW_OK);
            EXPECT_EQ(ops->set_title(windows[i], title), KWPW_OK);
            EXPECT_EQ(ops->save_document(windows[i]), KWPW_OK);
            EXPECT_EQ(ops->document_is_overtaken(windows[1 - i]), 0);
        };
        change(0, "first");
        change(1, "second");
        change(0, "first again");

        // The first window changed twice, 1 + 2 = 3 pages, and the second once, 1 + 1 = 2. Its
        // save in between must not take the first one's page away.
        const std::pair<int, std::string> expected[] = { { 3, "first again" }, { 2, "second" } };
        for (int i = 0; i < 2; ++i) {
            kwpw_document *saved = nullptr;
            ASSERT_EQ(
                ops->open_document((path + "?docIndex=" + std::to_string(i)).c_str(), &saved, 0), KWPW_OK);
            unlock(saved);
            EXPECT_EQ(
                std::make_pair(ops->count_pages(saved), std::string(ops->get_title(saved))), expected[i])
                << isProtected;
            ops->close_document(saved);
            ops->close_document(windows[i]);
            // The destructor closes what is left in windows, so a closed window must not stay
            // there.
            windows[i] = nullptr;
        }
    }
}

// The second version has a page of its own and one that it shares with the first.
TEST_F(SharedFile, MergesVersionsByTheirParts)
{
    const std::string old = "?docIndex=0&docVersion=4", newer = "?docIndex=0&docVersion=6";
    const auto version = [](const std::string &root) {
        return PackageBuilder::root("DocVersion") + "<ofd:DocRoot>" + root
            + "</ofd:DocRoot></ofd:DocVersion>";
    };
    PackageBuilder package;
    package.page("");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"4\" BaseLoc=\"V4.xml\"/>"
                       "<ofd:Version ID=\"2\" Index=\"6\" Current=\"true\" "
                       "BaseLoc=\"V6.xml\"/></ofd:Versions>";
    package.part("V4.xml", version("Doc_0/Document.xml"))
        .part("V6.xml", version("Doc_0/Newer.xml"))
        .part("Doc_0/Own.xml", PackageBuilder::root("Page") + "</ofd:Page>")
        .part("Doc_0/Newer.xml",
            PackageBuilder::root("Document")
                + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"7\" BaseLoc=\"Own.xml\"/><ofd:Page ID=\"100\" "
                  "BaseLoc=\"Pages/Page_0/Content.xml\"/></ofd:Pages></ofd:Document>");
    path = package.file("versions.ofd");
    open(old, newer);

    // The first page of the newer version is Own.xml, that of the old one is the shared page. The
    // windows thus turn different parts, and both angles have to survive.
    EXPECT_EQ(ops->document_set_page_rotation(windows[1], 1, 90), KWPW_OK);
    EXPECT_EQ(ops->save_document(windows[1]), KWPW_OK);
    EXPECT_EQ(ops->document_is_overtaken(windows[0]), 0);
    EXPECT_EQ(ops->document_set_page_rotation(windows[0], 1, 180), KWPW_OK);
    EXPECT_EQ(ops->save_document(windows[0]), KWPW_OK);
    EXPECT_EQ(rotation(old), 180);
    EXPECT_EQ(rotation(newer), 90);

    EXPECT_EQ(ops->document_is_overtaken(windows[1]), 0) << "the other one changed its own copy of the page";
    // The title belongs to the document that both versions are part of, so this save does overtake
    // the older window.
    EXPECT_EQ(ops->set_title(windows[1], "both have it"), KWPW_OK);
    EXPECT_EQ(ops->save_document(windows[1]), KWPW_OK);
    EXPECT_EQ(ops->document_is_overtaken(windows[0]), 1);
}
