/*
 * Replaces, restores and deletes a picture in an OFD package and counts the .png parts after each
 * save. Saving also reopens the document, so the page is loaded and its objects are looked up
 * again afterwards.
 */
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

// Whoever gets the file finds only what it shows.
TEST_F(TableTest, PicturesThatNoPageShowsAnyMoreLeaveThePackage)
{
    kwpw_page *page = nullptr;
    const auto show = [&](kwpw_object *object, int shade) {
        const std::string png = rgbPicture(2, 2, { shade });
        EXPECT_EQ(ops->object_set_image(object, png.data(), int(png.size()), 50, 50), KWPW_OK);
    };
    // Returns the bytes and not just the count, so that an old picture can be told from a new one.
    const auto pictures = [&] { // after saving
        const std::string path = testFolder() + "/pictures.ofd";
        EXPECT_EQ(ops->save_document_as(doc, path.c_str()), KWPW_OK);
        std::vector<std::string> found;
        for (const auto &[name, bytes] : partsOf(path))
            if (name.find(".png") != name.npos)
                found.push_back(bytes);
        open(path);
        page = ops->load_page(doc, 1);
        return found;
    };
    open(PackageBuilder().page("").file());
    page = ops->load_page(doc, 1);
    kwpw_object *first = ops->page_create_object(page, 2);
    ops->object_set_boundary(first, 10, 10, 60, 60);
    show(first, 0);
    const std::vector<std::string> before = pictures();
    ASSERT_EQ(before.size(), 1);

    // Looked up at each use, because handles from before a save belong to the document that was
    // replaced.
    const auto picture = [&] { return ops->object_first_child(ops->page_first_object(page)); };
    EXPECT_EQ(ops->page_keep_content(page), KWPW_OK);
    show(picture(), 99);
    EXPECT_EQ(ops->page_end_content(page, 1), KWPW_OK); // given up
    EXPECT_EQ(pictures(), before);

    // The same change without page_keep_content, so it stays: still one picture, but another.
    show(picture(), 99);
    const std::vector<std::string> after = pictures();
    EXPECT_EQ(after.size(), 1);
    EXPECT_NE(after, before);
    EXPECT_EQ(ops->object_delete(picture()), KWPW_OK);
    EXPECT_EQ(pictures().size(), 0);
}
