/*
 * Opens documents through the table of operations that kwpw_load fills, loads and draws their
 * pages, and looks at sizes and single pixels. The fixture closes in TearDown what open()
 * collected, so many tests leave their pages undropped. Samples take four bytes a pixel, blue
 * first and red third, in rows without padding. Some later tests go to MuPDF directly under a time
 * limit, or open a budget around the operations, to check that endless or oversized content is
 * given up.
 */
#include "engine/table/library.h"
#include "engine/mupdf/time_limit.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

class Pages : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
    void TearDown() override
    {
        for (kwpw_document *doc : opened)
            ops->close_document(doc);
    }
    kwpw_document *open(const std::string &name)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &doc, 0), KWPW_OK);
        opened.push_back(doc);
        return doc;
    }
    // The colour in the middle of the page as "RRGGBB", or "" when it cannot be drawn.
    std::string colour(kwpw_page *page)
    {
        kwpw_pixmap *pixmap = nullptr;
        if (ops->get_page_pixmap(page, &pixmap) != KWPW_OK)
            return "";
        const int width = ops->pixmap_get_width(pixmap), height = ops->pixmap_get_height(pixmap);
        const unsigned char *at = ops->pixmap_get_samples(pixmap) + (height / 2 * width + width / 2) * 4;
        char text[8];
        snprintf(text, sizeof text, "%02x%02x%02x", at[2], at[1], at[0]);
        // The page is taken to belong to the document opened last, since drop_pixmap wants a
        // document.
        ops->drop_pixmap(opened.back(), pixmap);
        return text;
    }
    kwpw_ops *ops = nullptr;
    std::vector<kwpw_document *> opened;
};

const char red[] = "ff0000", green[] = "00ff00", blue[] = "0000ff", white[] = "ffffff";

} // namespace

TEST_F(Pages, HaveTheirSizeAndPictureInPixels)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 210, 297);
    kwpw_document *doc = open(file.name);
    ASSERT_EQ(ops->count_pages(doc), 2);
    int box[4];
    // At 96 pixels per inch 210 mm are 210 * 96 / 25.4 = 793.7 and 297 mm are 1122.5, which come
    // out as 794 and 1123.
    EXPECT_EQ(ops->get_page_box(doc, 1, 0, box), KWPW_OK);
    EXPECT_EQ(std::vector<int>(box, box + 4), std::vector<int>({ 0, 0, 794, 1123 }));
    kwpw_page *page = ops->load_page(doc, 2);
    EXPECT_EQ(colour(page), green);

    kwpw_pixmap *inch = nullptr;
    ASSERT_EQ(ops->page_get_custom_pixmap(page, 0, 0, 96, 96, 1, 0, &inch), KWPW_OK);
    EXPECT_EQ(ops->pixmap_get_width(inch), 96);
    EXPECT_EQ(ops->pixmap_get_height(inch), 96);
    ops->drop_pixmap(doc, inch);
}

TEST_F(Pages, TellTheirBoxesByKind)
{
    PackageBuilder package;
    package.page("").part("Doc_0/Pages/Page_0/Content.xml",
        PackageBuilder::root("Page")
            + "<ofd:Area><ofd:PhysicalBox>0 0 254 127</ofd:PhysicalBox><ofd:ContentBox>25.4 50.8 127 "
              "25.4</ofd:ContentBox></ofd:Area></ofd:Page>");
    kwpw_page *page = ops->load_page(open(package.file()), 1);
    int box[4];
    EXPECT_EQ(ops->page_get_box(page, 0, box), KWPW_OK);
    EXPECT_EQ(std::vector<int>(box, box + 4), std::vector<int>({ 0, 0, 960, 480 }));
    // Boxes come back as left, top, right and bottom, while the file gives a position and a size.
    // 25.4 and 127 mm are 96 and 480 pixels, so the right edge is 576; the lower edge is 192 + 96
    // = 288. Kind 0 is the PhysicalBox, kind 3 the ContentBox.
    EXPECT_EQ(ops->page_get_box(page, 3, box), KWPW_OK);
    EXPECT_EQ(std::vector<int>(box, box + 4), std::vector<int>({ 96, 192, 576, 288 }));
}

TEST_F(Pages, ColouredToTheBorderHaveNoWhiteEdge)
{
    PackageBuilder package;
    package.size = "0 0 210 297"; // 793.7 x 1122.5 px
    package.page(
        "<ofd:PathObject ID=\"10\" Boundary=\"0 0 210 297\" Fill=\"true\" Stroke=\"false\">"
        "<ofd:FillColor Value=\"255 0 0\"/>"
        "<ofd:AbbreviatedData>M 0 0 L 210 0 L 210 297 L 0 297 C</ofd:AbbreviatedData></ofd:PathObject>");
    kwpw_page *page = ops->load_page(open(package.file("full.ofd")), 1);
    for (const float zoom : { 0.25f, 1.f, 1.572f }) {
        kwpw_pixmap *pixmap = nullptr;
        ASSERT_EQ(ops->page_get_custom_pixmap(page, 0, 0, 794, 1123, zoom, 0, &pixmap), KWPW_OK);
        const int count = ops->pixmap_get_width(pixmap) * ops->pixmap_get_height(pixmap);
        // At zoom 1 the page covers 0.7 of the last pixel's width and 0.52 of its height. Plain
        // blending would make it 36 percent red and leave blue near 162, so a value below 128
        // shows that the colour reaches the border.
        const unsigned char *corner = ops->pixmap_get_samples(pixmap) + 4 * (count - 1);
        EXPECT_LT(corner[0], 128) << zoom; // less white than red
        ops->drop_pixmap(opened.back(), pixmap);
    }
}

TEST_F(Pages, StayThemselvesWhenOthersComeAndGo)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    kwpw_document *doc = open(file.name);
    kwpw_page *second = ops->load_page(doc, 2), *third = ops->load_page(doc, 3);
    EXPECT_EQ(ops->delete_page(doc, 4), KWPW_FAILED);
    ASSERT_EQ(ops->delete_page(doc, 2), KWPW_OK);
    // A page that is held follows its content: blue goes from 3 to 2 when green is deleted, and
    // back to 3 when a blank page comes in at 1. The deleted page can still be dropped.
    EXPECT_EQ(ops->page_get_number(third), 2);
    EXPECT_EQ(colour(ops->load_page(doc, 2)), blue);

    kwpw_page *inserted = ops->insert_default_page(doc, 1);
    ASSERT_TRUE(inserted);
    EXPECT_EQ(ops->count_pages(doc), 3);
    EXPECT_EQ(colour(inserted), white);
    EXPECT_EQ(colour(ops->load_page(doc, 2)), red);
    EXPECT_EQ(ops->page_get_number(third), 3);
    EXPECT_EQ(colour(third), blue);
    EXPECT_EQ(ops->drop_page(second), KWPW_OK);
}

TEST_F(Pages, RefuseAPictureThatNoMemoryHolds)
{
    const PdfFile file({ "1 0 0 rg" }, 210, 297);
    kwpw_document *doc = open(file.name);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    EXPECT_NE(ops->page_get_custom_pixmap(page, 0, 0, 1e9f, 1e9f, 64, 0, &pixmap), KWPW_OK);
    EXPECT_EQ(pixmap, nullptr);
    // At zoom 64 the page would be 50816 by 71872 pixels, over 14 GB at four bytes each. The
    // refusal must not spoil the document, which draws again at zoom 1.
    ops->set_show_params(doc, 64, 0);
    EXPECT_NE(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
    ops->set_show_params(doc, 1, 90);
    EXPECT_EQ(colour(page), red);
}

TEST_F(Pages, AreDrawnByTwoThreadsAtOnce)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    kwpw_document *doc = open(file.name);
    // The threads share the document but draw different pages, so a mix-up shows as a wrong
    // colour. Loading and dropping in each round lets these overlap with the other thread's
    // drawing. Nothing may be added to opened meanwhile, because colour() reads it.
    const auto draw = [&](int number, const char *expected) {
        for (int i = 0; i < 50; ++i) {
            kwpw_page *page = ops->load_page(doc, number);
            EXPECT_EQ(colour(page), expected);
            ops->drop_page(page);
        }
    };
    std::thread first(draw, 1, red), second(draw, 2, green);
    first.join();
    second.join();
}

TEST_F(Pages, ShowThinLinesCrispAndAlikeAtEveryZoom)
{
    // Ten lines from left to right, every second one a filled rectangle; one on the lower edge of its
    // Boundary.
    std::string objects;
    for (int i = 0; i < 10; ++i) {
        // 4.7 mm are 17.76 pixels at zoom 1, so the lines start at different fractions of a pixel.
        // The strokes run along the right edge of their Boundary, with half their width outside
        // it.
        const std::string left = std::to_string(5 + i * 4.7), id = std::to_string(10 + i);
        objects += "<ofd:PathObject ID=\"" + id + "\" Boundary=\"" + left + " 0 1 50\" "
            + (i % 2 ? "Fill=\"true\" Stroke=\"false\"><ofd:FillColor Value=\"0 0 0\"/><ofd:AbbreviatedData>"
                       "M 0 0 L 0.05 0 L 0.05 50 L 0 50 C"
                     : "LineWidth=\"0.05\"><ofd:AbbreviatedData>M 1 0 L 1 50")
            + "</ofd:AbbreviatedData></ofd:PathObject>";
    }
    PackageBuilder package;
    package.size = "0 0 60 50";
    kwpw_document *doc = open(package.page(objects).file("lines.ofd"));
    kwpw_page *page = ops->load_page(doc, 1);
    for (const float zoom : { 0.5f, 1.0f, 1.3f, 3.0f }) {
        kwpw_pixmap *pixmap = nullptr;
        ASSERT_EQ(ops->page_get_custom_pixmap(page, 0, 0, 226, 100, zoom, 0, &pixmap), KWPW_OK);
        const unsigned char *row = ops->pixmap_get_samples(pixmap) + 20 * ops->pixmap_get_width(pixmap) * 4;
        // 0.05 mm are 0.19 pixel at zoom 1 and 0.57 at zoom 3, which plain blending would show as
        // gray. Ten lines must give ten black pixels, whether stroked or filled.
        int black = 0, gray = 0;
        for (int x = 0; x < ops->pixmap_get_width(pixmap); ++x) {
            black += row[x * 4] < 10;
            gray += row[x * 4] >= 10 && row[x * 4] < 250;
        }
        EXPECT_EQ(black, 10) << zoom;
        EXPECT_EQ(gray, 0) << zoom;
        ops->drop_pixmap(doc, pixmap);
    }
    ops->drop_page(page);
}

TEST_F(Pages, ShowNoSeamsBetweenRectanglesThatTouch)
{
    std::string objects;
    // A strip is 1.17 pixels high at zoom 1, so borders fall inside pixels. Two strips that each
    // cover half a pixel, blended one after the other, would leave a quarter of the white as a
    // seam.
    for (int i = 0; i < 100; ++i)
        objects += "<ofd:PathObject ID=\"" + std::to_string(10 + i) + "\" Boundary=\"0 "
            + std::to_string(i * 0.31)
            + " 50 0.31\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor "
              "Value=\"0 0 0\"/><ofd:AbbreviatedData>M 0 0 L 50 0 L 50 0.31 L 0 0.31 C</ofd:AbbreviatedData>"
              "</ofd:PathObject>";
    PackageBuilder package;
    package.size = "0 0 50 31";
    kwpw_document *doc = open(package.page(objects).file("strips.ofd"));
    kwpw_page *page = ops->load_page(doc, 1);
    for (const float zoom : { 0.5f, 1.0f, 1.3f, 3.0f }) {
        kwpw_pixmap *pixmap = nullptr;
        // The area is smaller than the page's 189 by 117 pixels, so the page's edge cannot excuse
        // a pixel that is not black.
        ASSERT_EQ(ops->page_get_custom_pixmap(page, 0, 0, 180, 110, zoom, 0, &pixmap), KWPW_OK);
        const int pixels = ops->pixmap_get_width(pixmap) * ops->pixmap_get_height(pixmap);
        int black = 0;
        for (int i = 0; i < pixels; ++i)
            black += ops->pixmap_get_samples(pixmap)[i * 4] == 0;
        EXPECT_EQ(black, pixels) << zoom;
        ops->drop_pixmap(doc, pixmap);
    }
    ops->drop_page(page);
}

// Codes are drawn so: pairs of lines that touch, and as much room between the pairs.
TEST_F(Pages, LeaveLinesThatTouchWhereTheyAre)
{
    const float thickness = 0.36f;
    std::string objects;
    for (int i = 0; i < 100; ++i)
        if (i % 4 < 2)
            objects += "<ofd:PathObject ID=\"" + std::to_string(10 + i)
                + "\" Boundary=\"0 0 50 40\" LineWidth=\"0.36\"><ofd:AbbreviatedData>M 5 "
                + std::to_string((float(i) + 0.5f) * thickness) + " L 45 "
                + std::to_string((float(i) + 0.5f) * thickness) + "</ofd:AbbreviatedData></ofd:PathObject>";
    PackageBuilder package;
    package.size = "0 0 50 40";
    kwpw_document *doc = open(package.page(objects).file("code.ofd"));
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    ASSERT_EQ(ops->page_get_custom_pixmap(page, 0, 0, 180, 150, 1, 0, &pixmap), KWPW_OK);
    const int width = ops->pixmap_get_width(pixmap);
    for (int band = 2; band < 50; ++band) { // the first line is moved: nothing touches it yet
        const int middle = int(float(2 * band + 1) * thickness * 96 / 25.4f);
        const int value = ops->pixmap_get_samples(pixmap)[(middle * width + width / 2) * 4];
        EXPECT_EQ(value < 128, band % 2 == 0) << band << ": " << value;
    }
    ops->drop_pixmap(doc, pixmap);
    ops->drop_page(page);
}

// Forms that call forms: ten billion of them in a few lines.
TEST_F(Pages, ThatWouldTakeForEverAreGivenUp)
{
    std::string file = "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
                       "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 9 9]>>endobj\n"
                       "3 0 obj<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</XObject<</F 5 0 "
                       "R>>>>>>endobj\n";
    // Objects 5 to 15 each draw the next one ten times, so every level multiplies the work by ten.
    // The file has no cross-reference table, so MuPDF finds the objects by scanning it.
    for (int i = 5; i < 16; ++i)
        file += std::to_string(i)
            + " 0 obj<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</F "
            + std::to_string(i + 1)
            + " 0 R>>>>/Length 60>>stream\n"
              "/F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do \nendstream endobj\n";
    const std::string name = writeFile("endless.pdf", file + "trailer<</Root 1 0 R>>\n");
    fz_context *ctx = kwpw_new_context();
    fz_document *doc = fz_open_document(ctx, name.c_str());
    fz_page *page = fz_load_page(ctx, doc, 0);
    fz_cookie cookie = {};
    fz_display_list *list = fz_new_display_list(ctx, fz_infinite_rect);
    fz_device *device = fz_new_list_device(ctx, list);
    // A limit of -1 is over from the start, which spares the test any waiting. The run may end by
    // an exception or a return; what counts is the reported limit and the cookie's abort.
    kwpw_begin_time_limit(&cookie, -1);
    fz_try(ctx) fz_run_page(ctx, page, device, fz_identity, &cookie);
    fz_catch(ctx) { }
    EXPECT_TRUE(kwpw_end_time_limit());
    EXPECT_EQ(cookie.abort, 1);
    fz_drop_device(ctx, device);
    fz_drop_display_list(ctx, list);
    fz_drop_page(ctx, page);
    fz_drop_document(ctx, doc);
    fz_drop_context(ctx);
}

// Blanks, which ask for no memory. 30 KB may hold more of them than anybody can read.
TEST_F(Pages, ThatWouldUnpackForEverAreGivenUp)
{
    // These 4 MiB pack into a few kilobytes. fz_open_memory does not copy its input, so bytes has
    // to outlive the streams.
    const std::string bytes = packed(std::string(1 << 22, ' '));
    fz_context *ctx = kwpw_new_context();
    fz_stream *file = fz_open_memory(
                  ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size()),
              *content = fz_open_flated(ctx, file, 15);
    fz_cookie cookie = {};
    kwpw_begin_time_limit(&cookie, -1);
    // fz_skip returns how far it came. No fz_try stands around it, so the limit has to show as an
    // early end of the data, before 1 MiB of the 4.
    EXPECT_LT(fz_skip(ctx, content, SIZE_MAX), size_t(1) << 20);
    EXPECT_TRUE(kwpw_end_time_limit());
    fz_drop_stream(ctx, content);
    fz_drop_stream(ctx, file);
    fz_drop_context(ctx);
}

TEST_F(Pages, GetNoMoreMemoryThanAnyPageNeeds)
{
    const size_t much = size_t(1) << 30; // nobody writes there
    fz_context *ctx = kwpw_new_context();
    fz_cookie cookie = {};
    // Time is ample here, so it is memory that ends the work: one GiB is granted and a second
    // refused, which puts the bound between the two. The refusal sets abort just as lost time
    // does.
    kwpw_begin_time_limit(&cookie, 100);
    void *first = fz_malloc_no_throw(ctx, much);
    EXPECT_NE(first, nullptr);
    EXPECT_EQ(fz_malloc_no_throw(ctx, much), nullptr);
    EXPECT_EQ(cookie.abort, 1);
    EXPECT_TRUE(kwpw_end_time_limit());
    fz_free(ctx, first);
    kwpw_begin_time_limit(&cookie, 100);
    first = fz_malloc_no_throw(ctx, much);
    EXPECT_NE(first, nullptr); // what was given back counts no more
    EXPECT_FALSE(kwpw_end_time_limit());
    fz_free(ctx, first);
    fz_drop_context(ctx);
}

// Such a program may be of any length, and a shading runs it for thousands of places.
TEST_F(Pages, AskNoFunctionsOnceTheirTimeIsOver)
{
    fz_context *ctx = kwpw_new_context();
    pdf_document *pdf = pdf_create_document(ctx);
    // With N at 1 and the default end values 0 and 1 this function returns its input, so a call
    // costs next to nothing and only the limit can stop the loop early. domain belongs to dict and
    // needs no drop of its own.
    pdf_obj *dict = pdf_new_dict(ctx, pdf, 3), *domain = pdf_dict_put_array(ctx, dict, PDF_NAME(Domain), 2);
    pdf_dict_put_int(ctx, dict, PDF_NAME(FunctionType), 2);
    pdf_dict_put_int(ctx, dict, PDF_NAME(N), 1);
    pdf_array_push_int(ctx, domain, 0);
    pdf_array_push_int(ctx, domain, 1);
    pdf_function *function = pdf_load_function(ctx, dict, 1, 1);
    fz_cookie cookie = {};
    kwpw_begin_time_limit(&cookie, -1);
    int asked = 0;
    // asked changes inside fz_try and is read after it; without fz_var its value could be lost
    // when an error jumps out.
    fz_var(asked);
    fz_try(ctx) for (float in = 0.5f, out = 0; asked < 100; ++asked)
        pdf_eval_function(ctx, function, &in, 1, &out, 1);
    fz_catch(ctx) { }
    EXPECT_LT(asked, 10);
    EXPECT_TRUE(kwpw_end_time_limit());
    pdf_drop_function(ctx, function);
    pdf_drop_obj(ctx, dict);
    pdf_drop_document(ctx, pdf);
    fz_drop_context(ctx);
}

// Also within a single path.
TEST_F(Pages, EndWithTheirTimeWhateverTheyDraw)
{
    std::string lines = "0 0 m", few;
    // few keeps the first 201 strokes of the same zigzag, so the two files differ in the length of
    // their single path alone.
    for (int i = 0; i < 60000; ++i) {
        lines += i % 2 ? " 900 0 l" : " 0 900 l";
        few = i == 200 ? lines : few;
    }
    for (const bool isLong : { false, true }) {
        const PdfFile file({ (isLong ? lines : few) + " S" }, 300, 300);
        kwpw_document *doc = open(file.name);
        // The budget is opened before loading and closed after both the screen and the print
        // picture. The short path must succeed under it, which shows that the long one fails for
        // its length. kw_close_budget needs the value returned here.
        const kw_budget before = kw_open_budget(nullptr, nullptr, 0.3);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap) == KWPW_OK, !isLong);
        ops->drop_pixmap(doc, pixmap);
        pixmap = ops->get_page_print_pixmap(doc, 1, 0, nullptr, 0xf, 96, 96, 100, nullptr, 0);
        EXPECT_EQ(pixmap != nullptr, !isLong);
        ops->drop_pixmap(doc, pixmap);
        ops->drop_page(page);
        kw_close_budget(before);
    }
}

// A pattern that begins anew a million times within each pixel.
TEST_F(Pages, DrawPatternsOfAnyStep)
{
    // The red cell is 1 by 1 but repeats every 0.001, so a page of 9 by 9 has 9000 * 9000 = 81
    // million of them. They overlap completely, and the page must come out plain red.
    const std::string name = writeFile("tiles.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
        "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 9 9]>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 5 0 R>>>>>>endobj\n"
        "4 0 obj<</Length 36>>stream\n/Pattern cs /P scn 0 0 9 9 re f     \nendstream endobj\n"
        "5 0 obj<</PatternType 1/PaintType 1/TilingType 1/BBox[0 0 1 1]/XStep 0.001/YStep 0.001"
        "/Resources<<>>/Length 22>>stream\n1 0 0 rg 0 0 1 1 re f \nendstream endobj\n"
        "trailer<</Root 1 0 R>>\n");
    kwpw_document *doc = open(name);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    ASSERT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
    const unsigned char *middle = ops->pixmap_get_samples(pixmap)
        + (ops->pixmap_get_width(pixmap) * 5 + 5) * 4;
    EXPECT_EQ(middle[2], 255);
    EXPECT_EQ(middle[0], 0);
    ops->drop_pixmap(doc, pixmap);
    ops->drop_page(page);
}
