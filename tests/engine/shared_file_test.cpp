#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

// Two windows on one file, each with a document of its own.
TEST(SharedFile, KeepsWhatEachWindowSaved)
{
    PackageBuilder package;
    package.page("").part("Doc_1/Document.xml",
        PackageBuilder::root("Document")
            + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"1\" "
              "BaseLoc=\"P.xml\"/></ofd:Pages></ofd:Document>");
    package.part("Doc_1/P.xml", PackageBuilder::root("Page") + "</ofd:Page>");
    PackageParts parts = package.parts();
    parts[0].second.replace(parts[0].second.find("</ofd:OFD>"), 10,
        "<ofd:DocBody><ofd:DocInfo/><ofd:DocRoot>Doc_1/Document.xml</ofd:DocRoot></ofd:DocBody></ofd:OFD>");
    const std::string path = writeFile("shared.ofd", zipOf(parts));

    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    kwpw_document *windows[2];
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(
            ops->open_document((path + "?docIndex=" + std::to_string(i)).c_str(), &windows[i], 0), KWPW_OK);
    const auto change = [&](int i, const char *title) {
        EXPECT_EQ(ops->copy_pages_to(windows[i], "1", 1), KWPW_OK);
        EXPECT_EQ(ops->set_title(windows[i], title), KWPW_OK);
        EXPECT_EQ(ops->save_document(windows[i]), KWPW_OK);
    };
    change(0, "first");
    change(1, "second");
    change(0, "first again");

    OpenPackage saved(readFile(path));
    const std::pair<int, std::string> expected[] = { { 3, "first again" }, { 2, "second" } };
    for (int i = 0; i < 2; ++i) {
        set_active_doc(saved.ctx, saved, i);
        std::string title;
        ofd_get_doc_info(saved.ctx, saved, "Title", &title);
        EXPECT_EQ(std::make_pair(ofd_count_pages(saved.ctx, saved), title), expected[i]);
        ops->close_document(windows[i]);
    }
}
