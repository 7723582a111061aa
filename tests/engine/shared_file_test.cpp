#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/write/save.h"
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

    const TestContext ctx;
    ofd_document *windows[2];
    for (int i = 0; i < 2; ++i) {
        windows[i] = ofd_open_document(ctx, path.c_str());
        set_active_doc(ctx, windows[i], i);
    }
    const auto change = [&](int i, const char *title) {
        EXPECT_EQ(ofd_copy_page_to(ctx, windows[i], 1, 1), 0);
        EXPECT_EQ(ofd_set_doc_info(ctx, windows[i], "Title", title), 0);
        EXPECT_EQ(ofd_save_document(ctx, windows[i]), 0);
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
        fz_drop_document(ctx, &windows[i]->super);
    }
}
