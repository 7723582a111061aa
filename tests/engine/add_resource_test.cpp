/*
 * Checks that pages, annotations, pictures, media and fonts added to a package get parts and
 * numbers of their own and leave what was there untouched. Each test builds its packages, opens
 * them, calls the engine's editing functions directly, and then reads parts back as text or looks
 * at the loaded pages. No state passes from one test to another. Buffers and pages that a test
 * obtains are dropped by it, while the package is still open.
 */
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/run/fonts.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

// Prepared documents, or other versions, may have parts where new ones usually go, in any letter case.
TEST(NewParts, TakeNoNameThatIsThere)
{
    // A text the engine would not write itself, so any overwriting shows in the comparison at the
    // end.
    const std::string kept = "<?xml version=\"1.0\"?>\n<kept/>";
    PackageBuilder builder;
    builder.page("");
    std::vector<std::string> names = { "/Doc_0/annotations.xml", "/Doc_0/publicres.XML",
        "/Doc_0/Attachments.xml", "/Doc_0/Pages/Page_0/Annotation.xml" };
    // Twenty numbers in a row with three names each, 60 parts besides the four above, so that
    // stepping on by a single number does not reach a free name.
    for (int id = 100000; id < 100020; ++id) { // the next ones
        const std::string number = std::to_string(id);
        for (const std::string &name :
            { "Res/" + number + ".PNG", "Pages/Page_Insert_" + number + "_1/Content.xml",
                "Pages/Page_Insert_" + number + "_2/content.xml" })
            names.push_back("/Doc_0/" + name);
    }
    // The builder takes names without the leading slash, while package.text below is asked with
    // it.
    for (const std::string &name : names)
        builder.part(name.substr(1), kept);
    const OpenPackage package(builder);
    fz_context *ctx = package.ctx;
    fz_buffer *picture = ofd_new_bytes(ctx, rgbPicture(1, 1, { 255, 0, 0 }));
    EXPECT_GT(ofd_add_image_resource(ctx, package, picture), 0);
    fz_drop_buffer(ctx, picture);
    EXPECT_EQ(ofd_insert_empty_page(ctx, package, 1, { 0, 0, 210, 297 }), 0);
    EXPECT_EQ(ofd_insert_empty_page(ctx, package, 2, { 0, 0, 210, 297 }), 0);
    ofd_page *page = ofd_load_page(ctx, package, 2);
    // Drawn on an inserted page, which has no annotations yet, so new parts are needed although
    // /Doc_0/annotations.xml is taken.
    EXPECT_NE(ofd_create_annot(ctx, page, KWPW_ANNOT_RECTANGLE), nullptr);
    fz_drop_page(ctx, &page->super);
    for (const std::string &name : names)
        EXPECT_EQ(package.text(name.c_str()), kept) << name;
    // One page from the builder and two inserted.
    EXPECT_EQ(package->pages.size(), 3u);
}

// Else whoever puts his written signature onto one page could find it on another.
TEST(NewParts, ShowNoPictureWhereAPlaceWasPrepared)
{
    PackageBuilder builder;
    builder.page("").page("<ofd:ImageObject ID=\"7\" Boundary=\"0 0 9 9\" ResourceID=\"100003\"/>");
    // &#52; is the XML character reference for 4, so this page refers to 100004. A search through
    // the raw text would miss it.
    builder.page("<ofd:ImageObject ID=\"8\" Boundary=\"0 0 9 9\" ResourceID=\"10000&#52;\"/>");
    builder.commonData = "<ofd:PublicRes>R.xml</ofd:PublicRes>";
    std::string media;
    // Neither file exists in the package: the numbers 100005 and 100006 appear only in these
    // entries, once without the Res folder and once in capitals.
    for (const char *file : { "Res/100005.png", "100006.PNG" })
        media += "<ofd:MultiMedia ID=\"9\" Type=\"Image\"><ofd:MediaFile>" + std::string(file)
            + "</ofd:MediaFile></ofd:MultiMedia>";
    // BaseLoc sets another folder for these files, and their numbers must count as taken all the
    // same.
    builder.part("Doc_0/R.xml",
        PackageBuilder::root("Res", " BaseLoc=\"Old\"") + "<ofd:MultiMedias>" + media
            + "</ofd:MultiMedias></ofd:Res>");
    const OpenPackage package(builder);
    fz_buffer *picture = ofd_new_bytes(package.ctx, rgbPicture(1, 1, { 255, 0, 0 }));
    const int id = ofd_add_image_resource(package.ctx, package, picture);
    fz_drop_buffer(package.ctx, picture);
    // 100003 and 100004 are taken by the pages and 100005 and 100006 by the media entries, which
    // leaves 100007 as the next.
    EXPECT_EQ(id, 100007);
    EXPECT_FALSE(package.text("/Doc_0/Res/100007.png").empty());
}

// Two pages start out with one annotation file between them, and adding to either must give them
// separate files.
TEST(NewParts, StayOnTheirPage)
{
    const std::string list = "Doc_0/Annotations.xml",
                      more = "<ofd:Page PageID=\"200\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page>",
                      end = "</ofd:Annotations>";
    // First the list gets an entry that sends page 200 to the same file; then the second page has
    // its ID changed to 100, so that one entry fits both.
    for (const bool sameId : { false, true }) {
        PackageBuilder builder;
        builder.page("").page("").annotations("<ofd:Annot ID=\"50\" Type=\"Path\"/>");
        PackageParts parts = builder.parts();
        for (auto &[name, bytes] : parts)
            if (name == list && !sameId)
                bytes.insert(bytes.find(end), more);
            else if (name == "Doc_0/Document.xml" && sameId)
                bytes.replace(bytes.find("\"200\""), 5, "\"100\"");
        const OpenPackage package(zipOf(parts));
        fz_context *ctx = package.ctx;
        // Both are loaded before anything is added, so the first page still holds the old state
        // when the second one changes.
        ofd_page *pages[] = { ofd_load_page(ctx, package, 0), ofd_load_page(ctx, package, 1) };
        for (const size_t i : { 1, 0 }) {
            ASSERT_NE(ofd_create_annot(ctx, pages[i], KWPW_ANNOT_RECTANGLE), nullptr);
            // The old annotation and the new one; a third would have come from the other page.
            EXPECT_EQ(pages[i]->annots.size(), 2u);
            EXPECT_STREQ(fz_xml_att(pages[i]->annots.front()->element, "ID"), "50");
        }
        EXPECT_NE(pages[0]->annotation_path, pages[1]->annotation_path);
        for (ofd_page *page : pages) {
            const std::string text = package.text(page->annotation_path.c_str());
            // First and last occurrence coincide, so the file has no second date, which the other
            // page's new annotation would bring.
            EXPECT_EQ(text.find("LastModDate"), text.rfind("LastModDate")) << "one that is new";
            // The package must lead to the same file as the loaded page, or the annotation would
            // be lost on the next load.
            EXPECT_EQ(ofd_page_get_annot_path(ctx, package, page->fix), page->annotation_path);
            fz_drop_page(ctx, &page->super);
        }
    }
}

TEST(AddResource, StoresFilesOnceAndGivesFontsTheirOwn)
{
    PackageBuilder builder;
    const OpenPackage package(builder.page(""));
    fz_context *ctx = package.ctx;
    fz_buffer *sound = ofd_new_bytes(ctx, "sound");
    const int id = ofd_add_media_resource(ctx, package, sound, "Audio", "mp3");
    EXPECT_GT(id, 0);
    // The same bytes again must give the first number, not a second file.
    EXPECT_EQ(ofd_add_media_resource(ctx, package, sound, "Audio", "mp3"), id);
    EXPECT_EQ(package.text(("/Doc_0/Res/" + std::to_string(id) + ".mp3").c_str()), "sound");

    int length = 0;
    // MuPDF's built-in Courier supplies real font data. The pointer stays with the library, so
    // only the buffer made from it is dropped.
    const unsigned char *data = fz_lookup_base14_font(ctx, "Courier", &length);
    fz_buffer *file = ofd_new_bytes(ctx, data, size_t(length));
    // The slash in the name would split a path if it went into a file name unchanged.
    const int font = ofd_add_font_resource(ctx, package, "a/b", false, false);
    EXPECT_EQ(ofd_embedded_font_file(ctx, package, font, file), 0);
    // This number belongs to the sound, and a resource that is no font must be refused.
    EXPECT_EQ(ofd_embedded_font_file(ctx, package, id, file), OFD_ERROR_GENERIC);
    EXPECT_TRUE(ofd_load_font_res(ctx, package, nullptr, std::to_string(font).c_str())->embedded);
    fz_drop_buffer(ctx, file);
    fz_drop_buffer(ctx, sound);
}
