/*
 * Takes pictures, media lists, PDF files, sorted copies and turned pages out of open documents.
 * The fixture builds a package of three pages whose page 2 alone shows a picture, and the tests
 * choose pages by range strings such as "2,4". Tests that need a fourth page add it to the same
 * builder and open the result under a new name. Lists and buffers that come back belong to the
 * caller and are released through ops.
 */
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <filesystem>

namespace {

class Export : public TableTest {
protected:
    // The resource file sets BaseLoc to Res, so a.png is found as Doc_0/Res/a.png. Medium 8 is
    // only declared: no part is added for b.mp3, which is enough for listing it.
    void SetUp() override
    {
        // A picture on page 2 of 3, and one that nobody shows.
        picture = rgbPicture(3, 2, { 0x40 });
        package.commonData = "<ofd:DocumentRes>DocumentRes.xml</ofd:DocumentRes>";
        package.part("Doc_0/DocumentRes.xml",
            PackageBuilder::root("Res", " BaseLoc=\"Res\"")
                + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" "
                  "Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile>"
                  "</ofd:MultiMedia><ofd:MultiMedia ID=\"8\" "
                  "Type=\"Audio\"><ofd:MediaFile>b.mp3</ofd:MediaFile>"
                  "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
        package.part("Doc_0/Res/a.png", picture);
        package.part("Doc_0/Res/unused.png", picture);
        package.page("").page(
            "<ofd:ImageObject ID=\"50\" Boundary=\"0 0 9 9\" CTM=\"9 0 0 9 0 0\" ResourceID=\"7\"/>");
        package.page("");
        name = package.file("export.ofd");
        open(name);
    }

    // Kept after SetUp so that a test can add page 4 to the three and write another file.
    PackageBuilder package;
    std::string picture, name;
};

} // namespace

TEST_F(Export, HandsOutThePicturesThatPagesShow)
{
    kwpw_image_entry *list = nullptr;
    ASSERT_EQ(ops->export_images(doc, "*", &list), KWPW_OK);
    ASSERT_TRUE(list);
    char *data = nullptr, *format = nullptr;
    int length = 0, formatLength = 0;
    EXPECT_EQ(ops->document_buffer_extract(doc, list, &length, &data, &format, &formatLength), nullptr);
    // A PNG has zero bytes inside, so the string needs the length; the format is compared as a C
    // string.
    EXPECT_EQ(std::string(data, size_t(length)), picture);
    EXPECT_STREQ(format, "png");
    ops->free(data);
    ops->free(format);
    ops->docment_free_bufferlist(doc, list);

    // Pages without pictures are no error: the call succeeds with a null list. Page 7 lies beyond
    // the last page and fails, so the result has to be checked as well as the list.
    EXPECT_EQ(ops->export_images(doc, "1,3", &list), KWPW_OK);
    EXPECT_EQ(list, nullptr);
    EXPECT_EQ(ops->export_images(doc, "7", &list), KWPW_FAILED);

    void *zip = nullptr;
    EXPECT_EQ(ops->export_images_zip(doc, "1-N", &length, &zip), KWPW_OK);
    // Only a lower bound, since a zip adds its own headers to the picture.
    EXPECT_GT(length, int(picture.size()));
    ops->free(zip);
}

TEST_F(Export, WritesPicturesIntoAFolder)
{
    const std::string folder = testFolder() + "/pictures";
    // The folder has to exist beforehand: the same call fails here and succeeds once it has been
    // created.
    EXPECT_EQ(ops->export_page_images(name.c_str(), folder.c_str(), "ofd", "2"), KWPW_FAILED);
    std::filesystem::create_directory(folder);
    EXPECT_EQ(ops->export_page_images(name.c_str(), folder.c_str(), "ofd", "2"), KWPW_OK);
    int files = 0;
    // Neither the names nor the order of the files matter: each must equal the picture, and the
    // count shows that there is just one.
    for (const auto &file : std::filesystem::directory_iterator(folder)) {
        EXPECT_EQ(readFile(file.path()), picture);
        ++files;
    }
    EXPECT_EQ(files, 1);
}

// Two pages may show parts of one picture.
TEST_F(Export, HandsOutNoPictureThatAMaskTouches)
{
    package.page("<ofd:ImageObject ID=\"51\" Boundary=\"0 0 9 9\" CTM=\"9 0 0 9 0 0\" ResourceID=\"7\"/>");
    name = package.file("masked.ofd");
    open(name);
    // The mask goes on the new page 4, while the export below asks for page 2, where nothing was
    // masked. Both show medium 7, and handing it out whole for page 2 would reveal what is hidden
    // on page 4. So the list stays null although the call succeeds.
    kwpw_page *page = ops->load_page(doc, 4);
    kwpw_annot *mask = ops->page_create_annot(page, KWPW_ANNOT_SCREEN_MASK);
    const float white[] = { 1, 1, 1, 1 };
    EXPECT_EQ(ops->annot_set_rect(mask, 0, 0, 9, 9), KWPW_OK);
    EXPECT_EQ(ops->annot_set_rectangle_path(mask, 0, 0, 9, 9), KWPW_OK);
    EXPECT_EQ(ops->annot_set_fill_color(mask, white, 4), KWPW_OK);
    EXPECT_EQ(ops->annot_notify(mask), KWPW_OK);
    ops->drop_page(page);
    kwpw_image_entry *list = nullptr;
    EXPECT_EQ(ops->export_images(doc, "2", &list), KWPW_OK);
    EXPECT_EQ(list, nullptr);
}

// The pictures of the others would pass for all there are.
TEST_F(Export, HandsOutNoPicturesWhereAPageCannotBeRead)
{
    package.page("").part("Doc_0/Pages/Page_3/Content.xml", "<ofd:Page><ofd:Content>");
    // Folders count from 0, so Page_3 is page 4. Its content breaks off after two opening tags.
    name = package.file("unreadable.ofd");
    open(name);
    kwpw_image_entry *list = nullptr;
    // Page 2 alone would give a picture, but with page 4 in the range the whole call fails and no
    // partial list comes back.
    EXPECT_EQ(ops->export_images(doc, "2,4", &list), KWPW_FAILED);
    EXPECT_EQ(list, nullptr);
    int length = 0;
    void *zip = nullptr;
    EXPECT_EQ(ops->export_images_zip(doc, "2,4", &length, &zip), KWPW_FAILED);
    EXPECT_EQ(ops->export_page_images(name.c_str(), testFolder().c_str(), "ofd", "2,4"), KWPW_FAILED);
    // The unreadable page is no hindrance as long as the range leaves it out.
    EXPECT_EQ(ops->export_images(doc, "2", &list), KWPW_OK);
    EXPECT_TRUE(list);
    ops->docment_free_bufferlist(doc, list);
}

TEST_F(Export, KeepsAPictureOnceInAPdfWhereSeveralPagesShowIt)
{
    const std::string file = testFolder() + "/shared.pdf";
    // The range repeats page 2, which makes a PDF of three pages with the same picture.
    ASSERT_EQ(ops->document_convert_range(doc, file.c_str(), "pdf", 0, "2,2,2", 0), KWPW_OK);
    const std::string pdf = readFile(file);
    // The raw bytes can be searched for this: an image is a stream, and PDF does not allow streams
    // inside object streams, so its dictionary is not packed.
    const size_t first = pdf.find("/Subtype/Image");
    EXPECT_NE(first, std::string::npos);
    EXPECT_EQ(pdf.find("/Subtype/Image", first + 1), std::string::npos);

    kwpw_document *written = nullptr;
    ASSERT_EQ(ops->open_document(file.c_str(), &written, 0), KWPW_OK);
    kwpw_image_entry *list = nullptr;
    // The last of the three pages must still reach the one shared picture.
    EXPECT_EQ(ops->export_images(written, "3", &list), KWPW_OK);
    EXPECT_TRUE(list);
    ops->docment_free_bufferlist(written, list);
    ops->close_document(written);
}

TEST_F(Export, ListsTheMedia)
{
    std::string all;
    kwpw_resource_list *const list = ops->document_get_resource_list(doc);
    // Walks with a second pointer, because the release below needs the head of the list.
    for (kwpw_resource_list *at = list; at; at = ops->resource_list_next(at)) {
        int id = 0, kind = 0;
        const char *path = nullptr;
        ops->resource_list_get(at, &id, &kind, &path);
        all += std::to_string(id) + " " + std::to_string(kind) + " " + path + "\n";
    }
    ops->document_release_resource_list(doc, list);
    // Paths are given from the root of the package: Doc_0, then BaseLoc Res, then the file's name.
    EXPECT_EQ(all, "7 1 /Doc_0/Res/a.png\n8 2 /Doc_0/Res/b.mp3\n");
}

TEST_F(Export, SortedCopiesAnnounceThemselvesToADownload)
{
    const std::string sorted = testFolder() + "/sorted.ofd";
    ASSERT_EQ(ops->document_export_sorted_ofd(name.c_str(), sorted.c_str()), KWPW_OK);
    kwpw_document *download = nullptr;
    ASSERT_EQ(ops->document_url_new(&download), KWPW_OK);
    const std::string bytes = readFile(sorted);
    // The first 15 bytes must be enough to tell, long before the download is complete.
    EXPECT_EQ(ops->document_url_append(download, bytes.data(), 15), KWPW_OK);
    EXPECT_EQ(ops->document_url_is_linear(download), KWPW_OK);
    ops->close_document(download);
}

TEST_F(Export, TurnsPages)
{
    const PdfFile pdf({ "1 0 0 rg" }, 210, 297);
    kwpw_document *other = nullptr;
    ASSERT_EQ(ops->open_document(pdf.name.c_str(), &other, 0), KWPW_OK);
    for (kwpw_document *each : { doc, other }) {
        int degrees = 0, box[4] = {};
        EXPECT_EQ(ops->document_set_page_rotation(each, 1, 90), KWPW_OK);
        EXPECT_EQ(ops->document_get_page_rotation(each, 1, &degrees), KWPW_OK);
        EXPECT_EQ(degrees, 90);
        EXPECT_EQ(ops->get_page_box(each, 1, 0, box), KWPW_OK);
        // Taken as millimetres at 96 dots an inch, 297 / 25.4 * 96 is 1122.5 and 210 / 25.4 * 96
        // is 793.7. The turn by 90 degrees makes the long side the width, so the box is 1123 by
        // 794 in both formats.
        EXPECT_EQ(box[2], 1123);
        EXPECT_EQ(box[3], 794);
    }
    EXPECT_EQ(ops->document_get_page_number(doc, ops->document_get_page_id(doc, 2)), 2);
    ops->close_document(other);
}
