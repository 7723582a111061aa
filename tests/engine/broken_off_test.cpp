// Operations whose budget ends anywhere: each fails, or has done all of its work, and what it leaves can be
// used.
#include "engine/mupdf/cpp_errors.h"
#include "engine/mupdf/time_limit.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

namespace {

// A document is judged by looks() alone: after success it must equal that of the run without a
// limit, after failure it must not be empty.
class BrokenOff : public TableTest {
protected:
    // All that its pages show, and what it lacks.
    std::string looks()
    {
        std::string all;
        for (int number = 1; number <= ops->count_pages(doc); ++number) {
            kwpw_page *page = ops->load_page(doc, number);
            kwpw_pixmap *pixmap = nullptr;
            all += "page";
            if (ops->get_page_pixmap(page, &pixmap) == KWPW_OK) {
                // Four bytes for each pixel. The cast comes first so that the product is not
                // computed as an int.
                const size_t size = size_t(ops->pixmap_get_width(pixmap)) * ops->pixmap_get_height(pixmap)
                    * 4;
                all.append(reinterpret_cast<const char *>(ops->pixmap_get_samples(pixmap)), size);
                ops->drop_pixmap(doc, pixmap);
            }
            ops->drop_page(page);
        }
        // Damage counts as a difference, too: a copy that shows the same pixels but reports
        // something lost does not equal the whole one.
        const char *damage = ops->document_get_damage(doc);
        return all + (damage ? damage : "");
    }
};

} // namespace

TEST_F(BrokenOff, FailsOrIsDone)
{
    // The page gets text, a form and an annotation. Form 7 is drawn by the content and is also the
    // annotation's appearance, so a copy meets one object on two ways.
    const std::string pdf = writeFile("source.pdf",
        revisedPdf(readFile(PdfFile({ "1 g", "0 1 0 rg" }, 50, 50).name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1"
                  "/BaseFont/Helvetica>>>>/XObject<</X 7 0 R>>>>/Annots[8 0 R]>>" },
                { 4, pdfStream("/Filter/FlateDecode", packed("BT /F 20 Tf 9 20 Td (word) Tj ET /X Do")) },
                { 7, pdfStream("/Subtype/Form/BBox[0 0 99 99]", "1 0 0 rg 50 50 40 40 re f") },
                { 8, "<</Type/Annot/Subtype/Square/Rect[5 60 30 90]/C[0 0 1]/F 4/AP<</N 7 0 R>>>>" } }));
    const std::string ofd = threePages().file("source.ofd");
    const std::string toPdf = testFolder() + "/to.pdf", toOfd = testFolder() + "/to.ofd";

    // The paths are held by reference, so the strings above must outlive the table.
    const struct {
        const char *name;
        const std::string &file, &other;
        kwpw_result (*work)(kwpw_ops *ops, kwpw_document *doc, const char *other);
        bool writes = false; // the other file, else it changes the document
    } operations[] = {
        { "a PDF page into a PDF file", pdf, pdf,
            [](kwpw_ops *ops, kwpw_document *doc, const char *other) {
                // Later entries take this function from operations[0], which works because the
                // elements of an array are initialised in order.
                return ops->insert_page_from_file(doc, other, "", 1);
            } },
        { "a package into a PDF file", pdf, ofd, operations[0].work },
        { "a PDF page into a package", ofd, pdf, operations[0].work },
        { "a package into another", ofd, ofd, operations[0].work },
        { "a copy in a PDF file", pdf, pdf,
            [](kwpw_ops *ops, kwpw_document *doc, const char *) { return ops->copy_pages_to(doc, "1", 1); } },
        { "to a package", pdf, toOfd,
            [](kwpw_ops *ops, kwpw_document *doc, const char *other) {
                return ops->document_convert_range(doc, other, "ofd", 1, "", 0);
            },
            true },
        { "to a PDF file", ofd, toPdf,
            [](kwpw_ops *ops, kwpw_document *doc, const char *other) {
                return ops->document_convert_range(doc, other, "pdf", 1, "", 0);
            },
            true },
        { "saved as", pdf, toPdf,
            [](kwpw_ops *ops, kwpw_document *doc, const char *other) {
                return ops->save_document_as(doc, other);
            },
            true },
    };
    for (const auto &operation : operations) {
        const int64_t unlimited = int64_t(1) << 40;
        const int places = 30;
        int64_t steps = 0;
        std::string whole;
        int failed = 0;
        for (int i = 0; i <= places; ++i) {
            // Opened anew for each round, since the one before may have changed the document
            // halfway.
            open(operation.file);
            // Round 0 measures, the others stop at even distances: with 310 steps, round 1 ends
            // after 11 and round 30 after 301.
            kw_end_budget_after(i ? 1 + steps * i / (places + 1) : unlimited);
            const kwpw_result result = operation.work(ops, doc, operation.other.c_str());
            // Must come before open() and looks(), which would otherwise spend from the same
            // limit.
            const int64_t left = kw_end_budget_after(0);
            // Only a success is judged by the written file. After a failure the source document is
            // looked at, which must still be usable.
            if (operation.writes && result == KWPW_OK)
                open(operation.other);
            if (!i) {
                ASSERT_EQ(result, KWPW_OK) << operation.name;
                steps = unlimited - left;
                whole = looks();
            } else if (result == KWPW_OK) {
                // Compares with == inside EXPECT_TRUE, so that a failure does not print whole
                // pages of pixels.
                EXPECT_TRUE(looks() == whole) << operation.name << " after " << i << " parts";
            } else {
                ++failed;
                EXPECT_NE(looks(), "") << operation.name;
            }
        }
        // Without any failure the limits would not have taken hold and the test would have shown
        // nothing.
        EXPECT_GT(failed, 0) << operation.name;
    }
}
