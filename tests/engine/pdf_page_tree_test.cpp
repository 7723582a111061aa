// Pages of a PDF document by their number, however its tree of pages is built.
#include "engine/mupdf/open_pages.h"
#include "engine/pdf/pages.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

#include <ctime>

namespace {

// Objects are numbered from 1. Pages are told apart by their width.
std::string pdfOf(const std::vector<std::string> &objects)
{
    std::string text = "%PDF-1.4\n";
    for (size_t i = 0; i < objects.size(); ++i)
        text += std::to_string(i + 1) + " 0 obj<<" + objects[i] + ">>endobj\n";
    return writeFile("tree.pdf", text + "trailer<</Root 1 0 R>>\n");
}

std::string page(int width)
{
    return "/Type/Page/Parent 2 0 R/MediaBox[0 0 " + std::to_string(width) + " 99]";
}

class Tree {
public:
    explicit Tree(const std::vector<std::string> &objects)
        : doc(fz_open_document(ctx, pdfOf(objects).c_str()))
    {
    }
    ~Tree() { fz_drop_document(ctx, doc); }

    std::vector<int> widths() // from the last page to the first
    {
        std::vector<int> widths;
        for (int i = fz_count_pages(ctx, doc) - 1; i >= 0; --i) {
            fz_page *page = fz_load_page(ctx, doc, i);
            widths.insert(widths.begin(), int(fz_bound_page(ctx, page).x1));
            EXPECT_EQ(pdf_lookup_page_number(ctx, pdf(), pdf_page_from_fz_page(ctx, page)->obj), i);
            fz_drop_page(ctx, page);
        }
        return widths;
    }
    pdf_document *pdf() { return pdf_document_from_fz_document(ctx, doc); }

    TestContext ctx;
    fz_document *doc;
};

} // namespace

TEST(PdfPageTree, FollowsEveryEdit)
{
    Tree tree({ "/Type/Catalog/Pages 2 0 R", "/Type/Pages/Count 4/Kids[4 0 R 3 0 R 7 0 R]",
        "/Type/Pages/Parent 2 0 R/Count 2/Kids[5 0 R 6 0 R]", page(10), page(20), page(30), page(40) });
    EXPECT_EQ(tree.widths(), std::vector<int>({ 10, 20, 30, 40 }));
    pdf_delete_page(tree.ctx, tree.pdf(), 1);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 10, 30, 40 }));
    pdf_obj *added = pdf_add_page(tree.ctx, tree.pdf(), { 0, 0, 50, 99 }, 0, nullptr, nullptr);
    pdf_insert_page(tree.ctx, tree.pdf(), 2, added);
    pdf_drop_obj(tree.ctx, added);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 10, 30, 50, 40 }));
    for (const int at : { 1, -1 }) { // into a branch, and behind all others
        added = pdf_add_page(tree.ctx, tree.pdf(), { 0, 0, 60, 99 }, 0, nullptr, nullptr);
        pdf_insert_page(tree.ctx, tree.pdf(), at, added);
        pdf_drop_obj(tree.ctx, added);
    }
    EXPECT_EQ(tree.widths(), std::vector<int>({ 10, 60, 30, 50, 40, 60 }));
    pdf_delete_page(tree.ctx, tree.pdf(), 5);
    pdf_delete_page(tree.ctx, tree.pdf(), 1);
    pdf_delete_page(tree.ctx, tree.pdf(), 0);
    pdf_delete_page(tree.ctx, tree.pdf(), 0);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 50, 40 }));
}

// The branch that a page comes to may turn and cut its own pages.
TEST(PdfPageTree, LeavesMovedPagesAsTheyWere)
{
    Tree tree({ "/Type/Catalog/Pages 2 0 R", "/Type/Pages/Count 2/Kids[5 0 R 3 0 R]",
        "/Type/Pages/Parent 2 0 R/Count 1/Rotate 90/CropBox[0 0 7 8]/Kids[4 0 R]",
        "/Type/Page/Parent 3 0 R/MediaBox[0 0 40 99]", page(10) });
    EXPECT_EQ(tree.widths(), std::vector<int>({ 10, 8 }));
    kw_pdf_move_page(tree.ctx, tree.pdf(), 0, 1);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 8, 10 }));
}

// MuPDF goes from node to node upwards when pages come and go.
TEST(PdfPageTree, NoNodeIsItsOwnParent)
{
    Tree tree({ "/Type/Catalog/Pages 2 0 R", "/Type/Pages/Parent 3 0 R/Count 3/Kids[3 0 R 6 0 R]",
        "/Type/Pages/Parent 3 0 R/Count 2/Kids[4 0 R 5 0 R]", "/Type/Page/Parent 3 0 R/MediaBox[0 0 10 99]",
        "/Type/Page/Parent 3 0 R/MediaBox[0 0 20 99]", page(30) });
    pdf_delete_page(tree.ctx, tree.pdf(), 0);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 20, 30 }));
    pdf_obj *added = pdf_add_page(tree.ctx, tree.pdf(), { 0, 0, 50, 99 }, 0, nullptr, nullptr);
    pdf_insert_page(tree.ctx, tree.pdf(), 0, added);
    pdf_drop_obj(tree.ctx, added);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 50, 20, 30 }));
}

// A page that a tree names twice, or that leads in a circle, must not be taken for another one.
TEST(PdfPageTree, ThatLiesAboutItselfIsWalked)
{
    Tree counts({ "/Type/Catalog/Pages 2 0 R", "/Type/Pages/Count 3/Kids[3 0 R 4 0 R 7 0 R]",
        "/Type/Pages/Parent 2 0 R/Count 1/Kids[5 0 R 6 0 R]", page(10), page(20), page(30), page(40) });
    const auto widthOf = [&](int number) {
        return pdf_to_int(counts.ctx,
            pdf_array_get(counts.ctx,
                pdf_dict_get(
                    counts.ctx, pdf_lookup_page_obj(counts.ctx, counts.pdf(), number), PDF_NAME(MediaBox)),
                2));
    };
    EXPECT_EQ(widthOf(1), 10); // behind the one page that the node admits
    EXPECT_EQ(widthOf(2), 40);
    EXPECT_EQ(widthOf(3), 0) << "there is none";

    Tree circle({ "/Type/Catalog/Pages 2 0 R", "/Type/Pages/Count 3/Kids[4 0 R 3 0 R]",
        "/Type/Pages/Parent 2 0 R/Count 2/Kids[2 0 R]", page(10) });
    fz_page *first = fz_load_page(circle.ctx, circle.doc, 0);
    fz_drop_page(circle.ctx, first);
    bool refused = false;
    fz_var(refused);
    fz_try(circle.ctx) fz_drop_page(circle.ctx, fz_load_page(circle.ctx, circle.doc, 2));
    fz_catch(circle.ctx) refused = true;
    EXPECT_TRUE(refused);
}

// MuPDF gives up the outline of a document whose pages don't say that they are pages.
TEST(PdfPageTree, LeadsTheOutlineToAnyPage)
{
    Tree tree({ "/Type/Catalog/Pages 2 0 R/Outlines<</First 5 0 R>>", "/Type/Pages/Count 2/Kids[3 0 R 4 0 R]",
        "/MediaBox[0 0 10 99]", "/MediaBox[0 0 20 99]", "/Title(a)/Dest[4 0 R/Fit]" });
    fz_outline *outline = fz_load_outline(tree.ctx, tree.doc);
    EXPECT_EQ(outline->page.page, 1);
    fz_drop_outline(tree.ctx, outline);
    EXPECT_EQ(tree.widths(), std::vector<int>({ 10, 20 }));
}

// The first page shows at once, wherever its table of contents leads.
TEST(PdfPageTree, ManyLinksLeadToManyPages)
{
    const int count = 20000;
    std::string kids, links;
    std::vector<std::string> objects{ "/Type/Catalog/Pages 2 0 R", "" };
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(i + 3) + " 0 R";
        kids += number + " ";
        links += i % 10 ? "" : "<</Subtype/Link/Rect[0 0 9 9]/Dest[" + number + "/Fit]>>";
        objects.push_back(page(10));
    }
    objects[1] = "/Type/Pages/Count " + std::to_string(count) + "/Kids[" + kids + "]";
    objects[2] += "/Annots[" + links + "]";
    Tree tree(objects);
    const clock_t start = clock();
    fz_page *first = fz_load_page(tree.ctx, tree.doc, 0);
    fz_link *leads = kw_pdf_load_links(tree.ctx, pdf_page_from_fz_page(tree.ctx, first));
    EXPECT_LT(double(clock() - start) / CLOCKS_PER_SEC, 0.2);
    fz_drop_link(tree.ctx, leads);
    fz_drop_page(tree.ctx, first);
}
