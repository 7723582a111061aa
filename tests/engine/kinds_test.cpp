// What a kind of document lacks, the table answers by itself.
#include "tests/engine/file_content.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/seal_maker.h"
#include "tests/engine/table_test.h"

using DocumentKinds = TableTest;

TEST_F(DocumentKinds, AnswerNotProvidedWhereTheyLackAnOperation)
{
    // The rows run in order on the same open document, so each must succeed on a document with one
    // page and leave it fit for the rows after it. The lambdas capture nothing, which lets them
    // turn into plain function pointers.
    const struct {
        const char *name;
        kwpw_result (*run)(const kwpw_ops *ops, kwpw_document *doc);
        bool ofd, pdf; // whether it has the operation; a picture has none
    } operations[] = {
        { "title", [](auto *ops, auto *doc) { return ops->set_title(doc, "title"); }, true, true },
        { "mod date", [](auto *ops, auto *doc) { return ops->set_mod_date(doc, "2020-01-01"); }, true,
            false },
        { "custom data", [](auto *ops, auto *doc) { return ops->set_custom_data(doc, "a", "b"); }, true,
            false },
        { "outline", [](auto *ops, auto *doc) { return ops->outline_add(doc, "one", nullptr); }, true, true },
        { "bookmark",
            [](auto *ops, auto *doc) { return ops->document_add_bookmark(doc, 1, 0, 0, "one", nullptr); },
            true, false },
        { "attachment",
            [](auto *ops, auto *doc) { return ops->document_add_attachment_data(doc, "a.txt", 0, "a", 1); },
            true, true },
        { "page", [](auto *ops, auto *doc) { return ops->copy_pages_to(doc, "1", 1); }, true, true },
        { "rotation", [](auto *ops, auto *doc) { return ops->document_set_page_rotation(doc, 1, 90); }, true,
            true },
        { "password", [](auto *ops, auto *doc) { return ops->document_pwd_encrypt(doc, nullptr, "a"); }, true,
            false },
    };
    const PdfFile pdf({ "1 0 0 rg" }, 100, 100);
    PackageBuilder package;
    package.page("");
    const std::string picture = writeFile("picture.png", squarePicture(255, 0, 0));
    for (const std::string &file : { package.file(), pdf.name, picture }) {
        open(file);
        for (const auto &one : operations) {
            const bool has = file == picture ? false : file == pdf.name ? one.pdf : one.ofd;
            EXPECT_EQ(one.run(ops, doc), has ? KWPW_OK : KWPW_NOT_PROVIDED) << one.name << " of " << file;
        }
        // These return a plain int, in which a picture's answer is the result code for a missing
        // operation and not a 0 that would read as a refusal.
        for (auto right : { ops->get_perm_edit, ops->get_perm_annot, ops->get_perm_signature })
            EXPECT_EQ(right(doc), file == picture ? int(KWPW_NOT_PROVIDED) : 1) << file;
        EXPECT_EQ(ops->get_perm_export(doc), 1) << "a picture is only shown, and may be converted";
    }
}

TEST_F(DocumentKinds, AWebPageGetsNoFilesOfThisMachine)
{
    const std::string picture = writeFile("red.png", squarePicture(255, 0, 0));
    // Climbs up to the root, where further steps up change nothing, and then follows the full path
    // of the picture. The relative name therefore leads to a file that really exists, as long as
    // the test folder does not lie deeper than the steps reach.
    const std::string up = "../../../../../../../..", pdf = testFolder() + "/page.pdf";
    const std::string page = writeFile("page.html", "<p>text</p><img src=\"" + up + picture + "\"/>");
    ASSERT_EQ(ops->document_convert_file(page.c_str(), pdf.c_str(), nullptr, "pdf", 0, nullptr, 0), KWPW_OK);
    // The text must have arrived, or a PDF without pictures could simply be an empty one.
    EXPECT_NE(contentOf(pdf).find("Font"), std::string::npos);
    EXPECT_EQ(contentOf(pdf).find("/Image"), std::string::npos);
}

TEST_F(DocumentKinds, BooksHaveBoldChineseLetters)
{
    // Counts the white pixels, with the plain text at index 0 and the bold one at index 1. The
    // integer division gives 1 for a sample of 255 and 0 for anything darker, so 254 adds nothing.
    // Bold strokes cover more paper and leave fewer white pixels; the margin of 100 keeps a chance
    // difference of a few pixels from passing as bold.
    int light[2] = {};
    for (const bool bold : { false, true }) {
        const std::string word = bold ? "<b>公文公文公文</b>" : "公文公文公文";
        open(writeFile("book.html", "<p style=\"font-size:40pt\">" + word + "</p>"));
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        ASSERT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        for (int i = 0; i < ops->pixmap_get_width(pixmap) * ops->pixmap_get_height(pixmap); ++i)
            light[bold] += ops->pixmap_get_samples(pixmap)[i * 4] / 255;
        ops->drop_pixmap(doc, pixmap);
        ops->drop_page(page);
    }
    EXPECT_LT(light[true], light[false] - 100);
}

TEST_F(DocumentKinds, APackageIsNotThePdfFileAttachedToIt)
{
    PackageParts parts = PackageBuilder().page("").parts();
    // A ZIP file stores the name of its first entry uncompressed, 30 bytes from the start. This
    // empty entry therefore puts the mark of a PDF near the top of the package, where a look at
    // the first bytes alone could take the package for a PDF.
    parts.emplace(parts.begin(), "%PDF-1.7", "");
    open(writeFile("package.ofd", zipOf(parts)));
    EXPECT_EQ(ops->document_get_type(doc), KWPW_TYPE_OFD);
}
