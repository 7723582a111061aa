/*
 * Checks watermarks in PDF files by what can be seen: a test changes the text of a PdfFile, opens
 * it, adds a watermark, and compares pixels of the loaded page with expected colours. Most of them
 * save and open the copy first, so that the written file is judged and not the document in memory.
 * Places are worked out in mm and turned into pixels at 96 to the inch.
 */
#include "tests/engine/pdf_file.h"
#include "tests/engine/picture.h"
#include "tests/engine/table_test.h"

// A turned and cropped page, of which 50 x 30 mm are seen.
TEST_F(TableTest, WatermarksOfAPdfStandOnThePageAsItIsShown)
{
    const PdfFile file({ "1 1 1 rg" }, 100, 100);
    std::string text = readFile(file.name);
    // The box is 85.04 x 141.73 points, which is 30 x 50 mm, and the quarter turn makes it 50 x
    // 30. Only the 10 characters of "/Type/Page" are replaced, so "/Parent" stays.
    text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Rotate 90/CropBox[85 85 170.04 226.73]");
    open(writeFile("turned.pdf", text));
    const float px = 96 / 25.4f;
    const std::string png = rgbPicture(2, 2, { 0 }), copy = testFolder() + "/marked.pdf";
    EXPECT_EQ(ops->add_picture_watermark(doc, 28, png.data(), int(png.size()), int(10 * px), int(10 * px), 7,
                  0, 0, 1, 1, 0, "all", nullptr, "me", 0),
        KWPW_OK);
    EXPECT_EQ(ops->add_text_watermark(
                  doc, 27, "█", nullptr, 30, 0, 0, 0, 1, 1, 0, "#FFFF0000", "1", nullptr, "me", 0),
        KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    open(copy);
    kwpw_page *page = ops->load_page(doc, 1);
    // The picture covers the 10 mm square in the upper right corner as shown, with its middle at
    // 45, 5. The upper left stays white, and the red block is in the middle of the page at 25, 15.
    EXPECT_EQ(colour(page, int(45 * px), int(5 * px)), "000000");
    EXPECT_EQ(colour(page, int(5 * px), int(5 * px)), "ffffff");
    EXPECT_EQ(colour(page, int(25 * px), int(15 * px)), "ff0000");
    EXPECT_EQ(ops->annot_get_kind(ops->page_first_annot(page)), 28);
}

TEST_F(TableTest, AListThatThePdfOnlyPromisesIsAnEmptyOne)
{
    // There is no object 99, and a reference to a missing object counts as null. The engine has to
    // make new lists instead of adding to these.
    const PdfFile file({ "1 1 1 rg" }, 100, 100, "/AcroForm 99 0 R/Outlines 99 0 R/Names 99 0 R");
    std::string text = readFile(file.name);
    text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots 99 0 R");
    open(writeFile("missing.pdf", text));
    EXPECT_EQ(ops->add_text_watermark(
                  doc, 27, "█", nullptr, 30, 0, 0, 0, 1, 1, 0, "#FFFF0000", "1", nullptr, "me", 0),
        KWPW_OK);
    kwpw_outline *item = nullptr;
    EXPECT_EQ(ops->outline_add(doc, "first", &item), KWPW_OK);
    const std::string copy = testFolder() + "/lists.pdf";
    ASSERT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    open(copy);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(ops->annot_get_kind(ops->page_first_annot(page)), 27);
    ops->drop_page(page);
}

// Each tile and each page used to bring its own picture.
TEST_F(TableTest, AWatermarkStandsOnceInAPdf)
{
    const PdfFile file(std::vector<std::string>(20, "1 1 1 rg"), 100, 100);
    std::vector<int> noise(3 * 64 * 64);
    // The product reaches about 4.7 thousand million at the last i, too much for an int, so it is
    // reduced before the cast.
    for (size_t i = 0; i < noise.size(); ++i)
        noise[i] = int(i * i * 31 % 251);
    const std::string png = rgbPicture(64, 64, noise), copy = testFolder() + "/tiled.pdf";
    for (int kind : { KWPW_ANNOT_PICTURE_WATERMARK, KWPW_ANNOT_TILED_WATERMARK }) {
        // Opened afresh for each kind, or the second copy would hold both watermarks.
        open(file.name);
        ASSERT_EQ(ops->add_picture_watermark(doc, kind, png.data(), int(png.size()), 64, 64, 0, 0, 0, 1, 1, 0,
                      "all", nullptr, "me", 0),
            KWPW_OK);
        ASSERT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        // Allows two pictures in all, however many pages there are, and 1500 bytes for each of the
        // 20 pages.
        EXPECT_LT(readFile(copy).size(), readFile(file.name).size() + 2 * png.size() + 20 * 1500) << kind;
        open(copy);
        // The last page has to show the picture too. Pixel 189 is at 50 mm, the middle of the
        // page.
        kwpw_page *page = ops->load_page(doc, 20);
        EXPECT_NE(colour(page, 189, 189), "ffffff") << kind;
        ops->drop_page(page);
    }
}

// Programs fill in forms by writing on the page. Most fields have a white ground.
TEST_F(TableTest, WhatIsWrittenOnAFieldStandsAboveIt)
{
    // The PdfFile is gone at the end of this statement, but its text has been read by then.
    std::string text = readFile(PdfFile({ "0 1 0 rg" }, 50, 50).name);
    text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
    // Field 9 draws itself through form 10, a white ground on the green page.
    text.insert(text.find("xref\n"),
        "9 0 obj<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/Rect[20 20 120 120]/AP<</N 10 0 R>>>>endobj\n"
        "10 0 obj"
            + pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 100 100]", "1 g 0 0 100 100 re f") + "endobj\n");
    open(writeFile("form.pdf", text));
    EXPECT_EQ(ops->add_text_watermark(
                  doc, 27, "█", nullptr, 30, 0, 0, 0, 1, 1, 0, "#FFFF0000", "1", nullptr, "me", 0),
        KWPW_OK);
    // The page is 50 mm wide: 189 pixels, or 141.7 points, which are rounded up to 142 for the
    // sheet.
    const float mm = 96 / 25.4f, whole[4] = { 0, 0, 50 * mm, 50 * mm }, place[4] = { 0, 0, 142, 142 };
    std::vector<std::string> files = { testFolder() + "/filled.pdf" };
    ASSERT_EQ(ops->save_document_as(doc, files[0].c_str()), KWPW_OK);
    // Prints the page twice, the second time with 0x800 added to the flags. Both results have to
    // look like the saved copy.
    for (const unsigned asPicture : { 0u, 0x800u }) {
        files.push_back(testFolder() + "/paper" + std::to_string(asPicture) + ".pdf");
        kwpw_sheets *sheets = ops->new_sheets(doc, files.back().c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 142, 142), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, whole, place, 0x30f | asPicture, 96), KWPW_OK);
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    }
    for (const std::string &file : files) {
        open(file);
        kwpw_page *page = ops->load_page(doc, 1);
        // Three points on the diagonal: the red block in the middle, the white field around it at
        // 10 mm, and the green page outside the field at 2 mm.
        EXPECT_EQ(colour(page, int(25 * mm), int(25 * mm)), "ff0000") << file;
        EXPECT_EQ(colour(page, int(10 * mm), int(10 * mm)), "ffffff") << file;
        EXPECT_EQ(colour(page, int(2 * mm), int(2 * mm)), "00ff00") << file;
        ops->drop_page(page);
    }
}

// A name would look like a shorter one.
TEST_F(TableTest, ASignThatNoFontHasLeavesABox)
{
    // The first two are not assigned in Unicode, the third is for private use.
    for (const char *sign : { "\U0003FFFD", "\u0378", "\uE123" }) {
        open(PdfFile({ "1 1 1 rg" }, 50, 50).name);
        EXPECT_EQ(ops->add_text_watermark(
                      doc, 27, sign, nullptr, 60, 0, 0, 0, 1, 1, 0, "#FFFF0000", "1", nullptr, "me", 0),
            KWPW_OK);
        kwpw_page *page = ops->load_page(doc, 1);
        const int middle = int(25 * 96 / 25.4f);
        int edges = 0;
        // Counts the steps from white to another colour along the middle row. An empty box has
        // two, its left and right side; a blank page would give 0, a filled block 1, and written
        // letters usually more.
        for (int x = 1; x < 2 * middle; ++x)
            edges += colour(page, x, middle) != "ffffff" && colour(page, x - 1, middle) == "ffffff";
        EXPECT_EQ(edges, 2) << sign;
        ops->drop_page(page);
    }
}
