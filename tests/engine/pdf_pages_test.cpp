// What belongs to pages of PDF documents and goes with them: their names and form fields.
#include "engine/pdf/pages.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

namespace {

// A file of that many pages; objects from 20 on and "/Annots[...]" of the pages may be added.
class Pdf {
public:
    // Takes the text of a PdfFile, adds to it and opens it under a name of its own. The additions
    // move what comes after them, so the table of offsets no longer fits and MuPDF has to find the
    // objects by itself.
    Pdf(const TestContext &context, size_t pages, const std::string &catalog,
        const std::vector<std::string> &annots = {}, const std::vector<std::string> &objects = {})
        : ctx(context)
    {
        const PdfFile file(std::vector<std::string>(pages, "1 1 1 rg"), 100, 100, catalog);
        std::string text = readFile(file.name), added;
        size_t at = 0;
        // List i goes to page i, and pages without a list stay as they are. The list is put before
        // the text that was found, so the search has to go on behind "endobj", or it would find
        // the same page again.
        for (const std::string &list : annots) {
            at = text.find("/Type/Page/Parent", at);
            text.insert(at, "/Annots[" + list + "]");
            at = text.find("endobj", at);
        }
        // With 8 pages the file itself uses the numbers up to 18; a ninth would reach 20 and
        // collide with these.
        for (size_t i = 0; i < objects.size(); ++i)
            added += std::to_string(20 + i) + " 0 obj\n<<" + objects[i] + ">>\nendobj\n";
        text.insert(text.find("xref\n"), added);
        static int number = 0; // several are open at a time
        const std::string name = "pages" + std::to_string(++number) + ".pdf";
        doc = pdf_open_document(ctx, writeFile(name, text).c_str());
    }
    ~Pdf() { pdf_drop_document(ctx, doc); }
    Pdf(const Pdf &) = delete;
    Pdf &operator=(const Pdf &) = delete;
    operator pdf_document *() const { return doc; }

    // Prefix, style and number of each page: "r1 r2 A-D1".
    std::string labels() const
    {
        // Reads only a flat list in the root, pairs of a first page and its label, and doesn't go
        // down into Kids. A document that starts with a nested tree has to be edited before this
        // can tell its names.
        pdf_obj *ranges = pdf_dict_getp(ctx, pdf_trailer(ctx, doc), "Root/PageLabels/Nums");
        std::string names;
        for (int page = 0, range = 0; page < pdf_count_pages(ctx, doc); ++page) {
            // One step for each page is enough, as ranges begin at different pages in rising
            // order.
            if (pdf_array_len(ctx, ranges) > range + 2 && pdf_array_get_int(ctx, ranges, range + 2) == page)
                range += 2;
            pdf_obj *label = pdf_array_get(ctx, ranges, range + 1), *start = pdf_dict_gets(ctx, label, "St");
            // The number is the start of the range, or 1, plus the distance from its first page.
            // If "A-" begins at page 2, then page 3 gives 1 + 3 - 2 = 2, so "A-D2".
            names += (page ? " " : "") + std::string(pdf_dict_get_text_string(ctx, label, PDF_NAME(P)))
                + pdf_dict_get_name(ctx, label, PDF_NAME(S))
                + std::to_string(
                    (start ? pdf_to_int(ctx, start) : 1) + page - pdf_array_get_int(ctx, ranges, range));
        }
        return names;
    }
    // "name=value" of those that are seen on the page.
    std::string fields(int number) const
    {
        std::string all;
        fz_page *page = fz_load_page(ctx, &doc->super, number);
        pdf_annot *field = pdf_first_widget(ctx, pdf_page_from_fz_page(ctx, page));
        // Goes by the widgets of this page, so a field with widgets on two pages is told for both.
        for (; field; field = pdf_next_widget(ctx, field)) {
            char *name = pdf_field_name(ctx, pdf_annot_obj(ctx, field));
            all += (all.empty() ? "" : " ") + std::string(name) + "=" + pdf_annot_field_value(ctx, field);
            fz_free(ctx, name);
        }
        fz_drop_page(ctx, page);
        return all;
    }

private:
    // Only a reference: the context has to be declared before the Pdf, so that it is still there
    // when the document is dropped.
    const TestContext &ctx;
    pdf_document *doc;
};

} // namespace

// Follows one document through all edits, so each expected string builds on the one before. Move,
// remove, insert and copy count pages from 0, while the lists of pages to import count from 1.
TEST(PdfPages, KeepTheirNames)
{
    const TestContext ctx;
    // The names are r1 r2 A-D1 A-D2, kept in two branches that the first move has to bring
    // together.
    const Pdf doc(ctx, 4, "/PageLabels<</Kids[<</Nums[0<</S/r>>]>><</Nums[2<</S/D/P(A-)>>]>>]>>");
    kw_pdf_move_page(ctx, doc, 0, 3);
    EXPECT_EQ(doc.labels(), "r2 A-D1 A-D2 r1");
    kw_pdf_move_page(ctx, doc, 3, 1);
    EXPECT_EQ(doc.labels(), "r2 r1 A-D1 A-D2");
    kw_pdf_remove_page(ctx, doc, 2);
    EXPECT_EQ(doc.labels(), "r2 r1 A-D2");
    // A new page is named by its place: index 1 gives D2, even though r2 stands before it.
    kw_pdf_insert_empty_page(ctx, doc, 1, { 0, 0, 9, 9 });
    EXPECT_EQ(doc.labels(), "r2 D2 r1 A-D2");
    kw_pdf_copy_page(ctx, doc, 3, 4);
    EXPECT_EQ(doc.labels(), "r2 D2 r1 A-D2 A-D2");

    const Pdf plain(ctx, 2, "");
    kw_pdf_import_pages(ctx, doc, 0, plain, { 1, 2 });
    EXPECT_EQ(doc.labels(), "D1 D2 r2 D2 r1 A-D2 A-D2");
    // Pages 3 and 6 are r2 and A-D2. The second page of the plain document had no label, yet it is
    // still called D2 when it stands fourth.
    kw_pdf_import_pages(ctx, plain, 1, doc, { 3, 6 });
    EXPECT_EQ(plain.labels(), "D1 r2 A-D2 D2");
}

TEST(PdfPages, BringTheirFieldsAlong)
{
    const TestContext ctx;
    const std::string widget = "/Type/Annot/Subtype/Widget/Rect[9 9 50 50]";
    // These become objects 20 to 23: 20 is field and widget in one, 21 is a field with a value but
    // no place of its own, 22 and 23 are its two widgets.
    const std::vector<std::string> objects = { widget + "/FT/Tx/T(a)/V(one)",
        "/FT/Tx/T(group)/V(two)/Kids[22 0 R 23 0 R]", widget + "/Parent 21 0 R", widget + "/Parent 21 0 R" };
    const std::string form = "/AcroForm<</Fields[20 0 R 21 0 R]/DA(/Helv 9 Tf 0 g)>>";
    const Pdf source(ctx, 2, form, { "20 0 R 22 0 R", "23 0 R" }, objects);
    const Pdf doc(ctx, 1, "/AcroForm<</Fields[20 0 R]>>", { "20 0 R" }, { widget + "/FT/Tx/T(a)/V(own)" });
    ASSERT_EQ(source.fields(0), "a=one group=two");
    // Both documents have a field "a", so the one that comes in is renamed and each keeps its
    // value.
    kw_pdf_import_pages(ctx, doc, 0, source, { 1, 2 });
    EXPECT_EQ(doc.fields(0), "a_2=one group=two");
    EXPECT_EQ(doc.fields(1), "group=two");
    EXPECT_EQ(doc.fields(2), "a=own");
    pdf_obj *fields = pdf_dict_getp(ctx, pdf_trailer(ctx, doc), "Root/AcroForm/Fields");
    // The three are the target's own "a", then "a_2" and "group", which came with two widgets but
    // counts once.
    EXPECT_EQ(pdf_array_len(ctx, fields), 3) << "both places show one field";
    // The first removal takes "a_2" and one place of "group", the second its last place. The own
    // "a" is left.
    kw_pdf_remove_page(ctx, doc, 0);
    kw_pdf_remove_page(ctx, doc, 0);
    EXPECT_EQ(pdf_array_len(ctx, fields), 1);
}

// Importing into another file and copying within the same one have to give the same result, so the
// loop checks page 1 of both.
TEST(PdfPages, KeepAnswersWithWhatTheyAnswer)
{
    const TestContext ctx;
    const Pdf target(ctx, 1, ""),
        source(ctx, 1, "", { "20 0 R 21 0 R<</Subtype/Text/Rect[9 9 29 29]/Contents(answered)/IRT 20 0 R>>" },
            { "/Subtype/Text/Rect[9 9 29 29]/Contents(asked)/Popup 21 0 R",
                "/Subtype/Popup/Rect[9 9 99 99]/Parent 20 0 R" }); // some stand on the page itself
    kw_pdf_import_pages(ctx, target, 1, source, { 1 });
    kw_pdf_copy_page(ctx, source, 0, 1);
    for (const Pdf *pdf : { &target, &source }) {
        pdf_obj *notes = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, *pdf, 1), PDF_NAME(Annots));
        ASSERT_EQ(pdf_array_len(ctx, notes), 3);
        pdf_obj *first = pdf_array_get(ctx, notes, 0), *popup = pdf_array_get(ctx, notes, 1);
        // References are compared by object number, so equal content isn't enough: a copy that
        // still answers the note on the original page fails here.
        EXPECT_EQ(pdf_objcmp(ctx, pdf_dict_get(ctx, pdf_array_get(ctx, notes, 2), PDF_NAME(IRT)), first), 0);
        EXPECT_EQ(pdf_objcmp(ctx, pdf_dict_get(ctx, first, PDF_NAME(Popup)), popup), 0);
        EXPECT_EQ(pdf_objcmp(ctx, pdf_dict_get(ctx, popup, PDF_NAME(Parent)), first), 0);
    }
}

TEST(PdfPages, MixTheirColoursAsBefore)
{
    const TestContext ctx;
    const Pdf source(ctx, 1, ""), target(ctx, 1, "");
    pdf_obj *page = pdf_lookup_page_obj(ctx, source, 0);
    // The Group of a page names the colour space in which its transparent parts are blended;
    // without it the page may look different in the target.
    pdf_dict_put(ctx, pdf_dict_put_dict(ctx, page, PDF_NAME(Group), 1), PDF_NAME(CS), PDF_NAME(DeviceCMYK));
    kw_pdf_import_pages(ctx, target, 0, source, { 1 });
    pdf_obj *space = pdf_dict_getp(ctx, pdf_lookup_page_obj(ctx, target, 0), "Group/CS");
    EXPECT_STREQ(pdf_to_name(ctx, space), "DeviceCMYK");
}

// The user has given up the insertion: what he saves next is what he had.
TEST(PdfPages, LeaveNothingBehindWhenTheirInsertionIsStopped)
{
    // An unusual colour, so that finding it in the saved bytes shows that something of the source
    // is left.
    const char *const secret = "0.123 0.456 0.789 rg";
    const PdfFile target({ "1 0 0 rg" }, 100, 100), source({ secret, secret, secret }, 100, 100);
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(target.name.c_str(), &doc, 0), KWPW_OK);
    int steps = 0;
    // Counts the calls that know a total, and asks to stop by returning 1 when two are done.
    ops->watch_progress(
        [](void *user, int done, int total) {
            *static_cast<int *>(user) += total > 0;
            return int(done == 2);
        },
        &steps);
    EXPECT_NE(ops->insert_page_from_file(doc, source.name.c_str(), "1-3", 1), KWPW_OK);
    // Without this the watcher would stop the second insertion below as well.
    ops->watch_progress(nullptr, nullptr);
    EXPECT_GE(steps, 3);
    EXPECT_EQ(ops->count_pages(doc), 1);
    EXPECT_EQ(ops->set_title(doc, "changed"), KWPW_OK);
    const std::string saved = testFolder() + "/stopped.pdf";
    EXPECT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
    EXPECT_EQ(readFile(saved).find(secret), std::string::npos);
    // Shows that colours can be read in the saved file at all; otherwise the search for the secret
    // one would prove nothing.
    EXPECT_NE(readFile(saved).find("1 0 0 rg"), std::string::npos);

    // The same pages, when they are wanted.
    EXPECT_EQ(ops->insert_page_from_file(doc, source.name.c_str(), "1-3", 1), KWPW_OK);
    EXPECT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
    ops->close_document(doc);
    ASSERT_EQ(ops->open_document(saved.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(ops->count_pages(doc), 4);
    ops->close_document(doc);
}

// A link may lead to a page that somebody has deleted.
TEST(PdfPages, LeaveDeadLinksBehind)
{
    const TestContext ctx;
    // Object 21 says it is a page, but the list of pages doesn't name it. That makes it a deleted
    // one.
    Pdf source(ctx, 1, "", { "20 0 R" },
        { "/Type/Annot/Subtype/Link/Rect[0 0 9 9]/Dest[21 0 R/Fit]", "/Type/Page/Parent 2 0 R" });
    Pdf target(ctx, 1, "");
    kw_pdf_import_pages(ctx, target, 1, source, { 1 });
    pdf_obj *page = pdf_lookup_page_obj(ctx, target, 1);
    // This is 0 for an empty list and also if the page has no list.
    EXPECT_EQ(pdf_array_len(ctx, pdf_dict_get(ctx, page, PDF_NAME(Annots))), 0);
}
