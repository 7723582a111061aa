// Annotations in PDF documents, as other programs take them.
#include "engine/fitz/mupdf.h"
#include "tests/engine/seal_maker.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <ctime>
#include <functional>

using PdfAnnots = TableTest;

// Who changes the words of a text box draws it anew, by what it says of its looks.
TEST_F(PdfAnnots, TextKeepsItsLooksInOtherEditors)
{
    // The helper takes millimetres: 100 mm are about 283 points, or 378 pixels at 96 dpi. The
    // engine's coordinates are such pixels, counted from the top left, so a box from 100 to 300
    // stands at 75 to 225 points in the file.
    const PdfFile file({ "1 1 1 rg" }, 100, 100);
    open(file.name);
    kwpw_annot *annot = ops->page_create_annot(ops->load_page(doc, 1), KWPW_ANNOT_FREE_TEXT);
    const float red[4] = { 1, 0, 0, 1 };
    ASSERT_EQ(ops->annot_set_rect(annot, 100, 100, 300, 200), KWPW_OK);
    EXPECT_EQ(ops->annot_set_text(annot, "before"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_font_size(annot, 30), KWPW_OK);
    // In a text box this colour has to land on the letters and not on the ground behind them; the
    // counts at the end tell the two apart.
    EXPECT_EQ(ops->annot_set_fill_color(annot, red, 3), KWPW_OK);
    // The tests hold to one order: setters, then annot_notify, then a look at the page or a save.
    // Keep it when adding a setter.
    EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
    const std::string saved = testFolder() + "/text.pdf";
    ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);

    // A second MuPDF context, sharing nothing with the engine, plays the other program: it knows
    // the box just by what the saved file says. It goes last, since page, pixmap and document are
    // freed through it.
    fz_context *ctx = fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT);
    fz_register_document_handlers(ctx);
    pdf_document *pdf = pdf_open_document(ctx, saved.c_str());
    pdf_page *page = pdf_load_page(ctx, pdf, 0);
    // New contents mark the drawing as out of date, and pdf_update_page makes another from the
    // entries of the dictionary. Without these two steps the pixmap would show the drawing that
    // the engine stored, and the entries would go untested. The annotation is lent by its page, so
    // it is not dropped.
    pdf_set_annot_contents(ctx, pdf_first_annot(ctx, page), "HHHH");
    pdf_update_page(ctx, page);
    // 72 points and 96 pixels make an inch, so this scale gives the box the same coordinates as
    // above. No alpha is asked for, hence three bytes a pixel in the loop.
    fz_pixmap *seen = pdf_new_pixmap_from_page_with_usage(
        ctx, page, fz_scale(4 / 3.f, 4 / 3.f), fz_device_rgb(ctx), 0, "View");
    // The window stays 5 pixels inside the box: 90 rows of 190 pixels, 17100 in all. More than 342
    // must be red, which the letters reach, and fewer than 8550, which a red ground would pass.
    // Pale edges of red letters keep a full red channel and count in neither sum, while black
    // letters or a dark frame would count as others.
    int reds = 0, others = 0, all = 0;
    for (int y = 105; y < 195; ++y) {
        for (int x = 105; x < 295; ++x, ++all) {
            const unsigned char *at = seen->samples + y * seen->stride + x * 3;
            reds += at[0] > 200 && at[1] < 50;
            others += at[0] < 200;
        }
    }
    EXPECT_GT(reds, all / 50);
    EXPECT_LT(reds, all / 2) << "no red ground";
    EXPECT_EQ(others, 0);
    fz_drop_pixmap(ctx, seen);
    fz_drop_page(ctx, &page->super);
    pdf_drop_document(ctx, pdf);
    fz_drop_context(ctx);
}

// The room around it is no part of the square: one that is coloured elsewhere would grow.
TEST_F(PdfAnnots, SquaresTellWhereTheirLinesAreAndHowPale)
{
    const PdfFile file({ "1 1 1 rg" }, 100, 100);
    open(file.name);
    kwpw_annot *annot = ops->page_create_annot(ops->load_page(doc, 1), KWPW_ANNOT_RECTANGLE);
    // The rect is the outer box and the path is the square itself. They differ by 12 pixels at the
    // left and right and by 8 above and below; that is the room looked for in the file.
    ASSERT_EQ(ops->annot_set_rect(annot, 88, 92, 212, 168), KWPW_OK);
    ASSERT_EQ(ops->annot_set_rectangle_path(annot, 100, 100, 200, 160), KWPW_OK);
    ASSERT_EQ(ops->annot_set_alpha(annot, 0.4f), KWPW_OK);
    const float blue[4] = { 0, 0, 1, 1 };
    ASSERT_EQ(ops->annot_set_fill_color(annot, blue, 4), KWPW_OK);
    ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
    const std::string saved = testFolder() + "/square.pdf";
    ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);

    fz_context *ctx = fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT);
    pdf_document *pdf = pdf_open_document(ctx, saved.c_str());
    pdf_obj *square = pdf_array_get(
        ctx, pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Annots)), 0);
    // Opacity and colour must stand in the dictionary and not just in the drawing, or a program
    // that draws the square anew would lose them. Index 2 is the blue part, so swapped channels
    // would give 0.
    EXPECT_NEAR(pdf_dict_get_real(ctx, square, PDF_NAME(CA)), 0.4f, 0.01f);
    EXPECT_EQ(pdf_array_get_real(ctx, pdf_dict_get(ctx, square, PDF_NAME(IC)), 2), 1);
    // A pixel is 0.75 points, so the file must say 9, 6, 9, 6. Were the entry missing, MuPDF would
    // read each number as 0 and the four checks would fail.
    const float room[] = { 12, 8, 12, 8 }; // left, top, right, bottom; px
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(pdf_array_get_real(ctx, pdf_dict_gets(ctx, square, "RD"), i), room[i] * 0.75f, 0.1f) << i;
    pdf_drop_document(ctx, pdf);
    fz_drop_context(ctx);
}

// Sites of some kilometres are drawn in units of more than a 72th of an inch.
TEST_F(PdfAnnots, AreAsLargeOnPagesOfAnyUnit)
{
    // UserUnit 4 makes one unit of the page four points: the same 142 units are about 189 pixels
    // without it and 757 with it. Object 3 is the page. The engine's pixels have to mean the same
    // size in both rounds, so the numbers below do not depend on the unit.
    for (const std::string unit : { "", "/UserUnit 4" }) {
        open(writeFile("unit.pdf",
            revisedPdf(readFile(PdfFile({ "1 1 1 rg" }, 50, 50).name),
                { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/MediaBox[0 0 142 142]" + unit + ">>" } })));
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_annot *annot = ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
        ASSERT_EQ(ops->annot_set_rect(annot, 10, 10, 110, 110), KWPW_OK);
        ASSERT_EQ(ops->annot_set_rectangle_path(annot, 20, 20, 100, 100), KWPW_OK);
        const float red[4] = { 1, 0, 0, 1 };
        ASSERT_EQ(ops->annot_set_stroke_color(annot, red, 3), KWPW_OK);
        ASSERT_EQ(ops->annot_set_line_width(annot, 8), KWPW_OK);
        EXPECT_NEAR(ops->annot_get_line_width(annot), 8, 0.01) << unit;
        ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
        // A line of 8 on the path's left edge at 20 covers 16 to 24, so 22 is on it and 28 is
        // inside the unfilled square. With the unit forgotten the line would be 32 wide and reach
        // 36; with the unit divided out twice it would be 2 wide and end at 21.
        EXPECT_EQ(colour(page, 22, 60), "ff0000") << unit;
        EXPECT_EQ(colour(page, 28, 60), "ffffff") << unit;

        const std::string stamp = rgbPicture(2, 2, { 0, 0, 255 });
        annot = ops->page_create_annot(page, KWPW_ANNOT_STAMP);
        ASSERT_EQ(ops->annot_set_rect(annot, 40, 40, 80, 60), KWPW_OK);
        ASSERT_EQ(ops->annot_set_image(annot, stamp.data(), int(stamp.size()), 40, 20), KWPW_OK);
        ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
        // Both points lie 3 pixels inside opposite corners of the stamp's rect, so a stamp drawn
        // too small misses at least one of them.
        for (const auto &[x, y] : { std::pair(43, 43), std::pair(77, 57) })
            EXPECT_EQ(colour(page, x, y), "0000ff") << unit << ' ' << x;
        ops->drop_page(page);
    }
}

// The dictionary of a note is an object of its own or stands on its page, with looks or without. Other
// readers show its rich text, if it has one, and not its plain words.
TEST_F(PdfAnnots, OfAllFormsAreChangedAndDeletedInTheFile)
{
    const std::string saved = testFolder() + "/saved.pdf",
                      note = "<</Type/Annot/Subtype/Text/Rect[9 9 29 29]/Contents(old)/RC(<p>old</p>)";
    // The string note lacks its closing brackets, so that a form can still add a drawing to it.
    // Object 9 is written in each round, but the page refers to it in the first form alone.
    for (const std::string &form : { std::string("9 0 R"), note + ">>", note + "/AP<</N 10 0 R>>>>" }) {
        const PdfFile file({ "1 1 1 rg" }, 100, 100);
        std::string text = readFile(file.name);
        // The ten characters replaced are /Type/Page, so the rest of the page's dictionary follows
        // the new list. The cross-reference table is not rewritten for the longer text; MuPDF
        // finds objects 9 and 10 by scanning the file and building a table of its own.
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[" + form + "]");
        text.insert(text.find("xref\n"),
            "9 0 obj\n" + note
                + ">>\nendobj\n10 0 obj\n<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length "
                  "0>>stream\n\nendstream\nendobj\n");
        // Each round starts from the same text, as the result is saved under another name. Setting
        // the words that the note already has must leave its rich text alone; new words must
        // remove it, or other readers would go on showing the old ones.
        for (const std::string words : { "old", "new", "" }) { // none: it is deleted
            open(writeFile("notes.pdf", text));
            kwpw_annot *annot = ops->page_first_annot(ops->load_page(doc, 1));
            if (words.empty())
                ASSERT_EQ(ops->page_delete_annot(annot), KWPW_OK);
            else
                ASSERT_EQ(ops->annot_set_remark(annot, words.c_str()), KWPW_OK);
            // The first half of the condition keeps annot_notify away from an annotation that was
            // just deleted.
            ASSERT_TRUE(words.empty() || ops->annot_notify(annot) == KWPW_OK);
            ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
            fz_context *ctx = fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT);
            pdf_document *pdf = pdf_open_document(ctx, saved.c_str());
            pdf_obj *all = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Annots)),
                    *left = pdf_array_get(ctx, all, 0);
            // After a deletion the first entry is null. MuPDF reads a missing object as empty,
            // with length 0, text "" and no RC, so the same three checks serve the deleted note
            // too.
            EXPECT_EQ(pdf_array_len(ctx, all), words.empty() ? 0 : 1) << form;
            EXPECT_EQ(pdf_dict_get_text_string(ctx, left, PDF_NAME(Contents)), words) << form;
            EXPECT_EQ(pdf_dict_get(ctx, left, PDF_NAME(RC)) != nullptr, words == "old") << form;
            pdf_drop_document(ctx, pdf);
            fz_drop_context(ctx);
        }
    }
}

// Round the text, as the standard has it, or line by line, as most programs write them.
TEST_F(PdfAnnots, MarkTextWhoseCornersStandInAnyOrder)
{
    // The first entry goes line by line, upper corners before lower ones. The second goes round
    // from the lower left and the third round from the upper left. Joined in the wrong order, the
    // corners give a shape that crosses itself and leaves two sides of the rectangle unpainted.
    for (const std::string corners :
        { "20 80 80 80 20 60 80 60", "20 60 80 60 80 80 20 80", "20 80 80 80 80 60 20 60" }) {
        // 100 points are 35.28 mm, so the page measures 100 by 100 points and places can be read
        // straight off the corners.
        std::string text = readFile(PdfFile({ "1 1 1 rg" }, 100 / 72. * 25.4, 100 / 72. * 25.4).name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R 10 0 R]");
        const std::string place = "/Rect[20 60 80 80]/QuadPoints[" + corners + "]>>\nendobj\n";
        text.insert(text.find("xref\n"),
            "9 0 obj\n<</Type/Annot/Subtype/Highlight/C[1 1 0]" + place
                + "10 0 obj\n<</Type/Annot/Subtype/Underline/C[1 0 0]" + place);
        open(writeFile("marks.pdf", text));
        kwpw_page *page = ops->load_page(doc, 1);
        // Turns points from the foot of the page into pixels from its top: (50, 70) becomes (66,
        // 40).
        const auto at = [&](int x, int y) { return colour(page, x * 4 / 3, (100 - y) * 4 / 3); };
        // Nine points spread over the rectangle: a crossed shape would miss some, such as (50, 65)
        // or (25, 70), depending on which sides it leaves out.
        for (const int x : { 25, 50, 75 })
            for (const int y : { 65, 70, 75 })
                EXPECT_EQ(at(x, y), "ffff00") << corners << ": " << x << ' ' << y;
        EXPECT_EQ(at(50, 85), "ffffff") << corners;
        // Rows 58 to 63 lie on both sides of the foot at 60, as the exact place and thickness of
        // the line are left open. Cutting off the first two digits leaves the red part free; green
        // and blue have to be 0. A line drawn along the upper corners would stand near 80 and give
        // no reds.
        int reds = 0; // the line is at the foot of the text
        for (int y = 58; y < 64; ++y)
            reds += at(50, y).substr(2) == "0000";
        EXPECT_GT(reds, 0) << corners;
        ops->drop_page(page);
    }
}

// The sheet on which they are edited knows less of them.
TEST_F(PdfAnnots, OfOthersKeepAllThatTheUserLeaves)
{
    // These entries belong to the comment but not to the wanted dictionaries, so they are not
    // compared.
    const std::string rest = "/M(D:20260101000000Z)/T(A)/C[1 0 0]/AP<</N 10 0 R>>";
    // The move of 20 pixels is 15 points. Places on the page shift, in x alone: 25 45 75 75
    // becomes 40 45 90 75. RD and CO are distances and F holds flags, so they stay as they were.
    const struct {
        std::string before, moved; // by 15 points to the right
    } cases[] = {
        { "/Subtype/StrikeOut/F 132/Rect[20 40 80 80]/QuadPoints[20 40 80 40 80 80 20 80]",
            "/Subtype/StrikeOut/F 132/Rect[35 40 95 80]/QuadPoints[35 40 95 40 95 80 35 80]" },
        { "/Subtype/Text/F 30/Rect[20 40 40 60]", "/Subtype/Text/F 30/Rect[35 40 55 60]" },
        { "/Subtype/Square/F 36/Rect[20 40 80 80]/RD[5 5 5 5]",
            "/Subtype/Square/F 36/Rect[35 40 95 80]/RD[5 5 5 5]" },
        { "/Subtype/Line/F 4/Rect[20 40 80 80]/L[25 45 75 75]/CO[1 2]",
            "/Subtype/Line/F 4/Rect[35 40 95 80]/L[40 45 90 75]/CO[1 2]" },
        { "/Subtype/Ink/F 4/Rect[20 40 80 80]/InkList[[25 45 75 75][30 50 40 60]]",
            "/Subtype/Ink/F 4/Rect[35 40 95 80]/InkList[[40 45 90 75][45 50 55 60]]" },
    };
    for (const auto &[before, moved] : cases) {
        std::string text = readFile(PdfFile({ "1 1 1 rg" }, 100 / 72. * 25.4, 100 / 72. * 25.4).name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
        // Objects 11 and 12 hang on no page. They hold the wanted entries without and with the
        // move, so MuPDF parses them just as it parses the result.
        text.insert(text.find("xref\n"),
            "9 0 obj\n<</Type/Annot" + before + rest
                + ">>\nendobj\n10 0 obj\n<</Type/XObject/Subtype/Form/BBox[0 0 60 40]/Length "
                  "0>>stream\n\nendstream\nendobj\n11 0 obj\n<<"
                + before + ">>\nendobj\n12 0 obj\n<<" + moved + ">>\nendobj\n");
        const std::string source = writeFile("others.pdf", text), saved = testFolder() + "/saved.pdf";
        // The remark changes in both rounds, so the comment is written again even where it does
        // not move.
        for (const bool moves : { false, true }) {
            open(source);
            kwpw_annot *annot = ops->page_first_annot(ops->load_page(doc, 1));
            float at[4];
            ASSERT_EQ(ops->annot_get_rect(annot, at), KWPW_OK);
            ASSERT_TRUE(
                !moves || ops->annot_set_rect(annot, at[0] + 20, at[1], at[2] + 20, at[3]) == KWPW_OK);
            EXPECT_EQ(ops->annot_set_remark(annot, "new"), KWPW_OK);
            EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
            ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);

            fz_context *ctx = fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT);
            pdf_document *pdf = pdf_open_document(ctx, saved.c_str()),
                         *other = pdf_open_document(ctx, source.c_str());
            pdf_obj *now = pdf_array_get(
                        ctx, pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Annots)), 0),
                    *wanted = pdf_load_object(ctx, other, moves ? 12 : 11);
            EXPECT_STREQ(pdf_dict_get_text_string(ctx, now, PDF_NAME(Contents)), "new");
            // A lambda cannot call itself by an auto name, hence std::function. The structured
            // binding before cannot be captured in C++17, hence the copy in entry. A number has
            // array length 0 and is compared at once; InkList goes down two levels. Names and
            // arrays count as 0 in pdf_to_real, so the numbers decide.
            const std::function<void(pdf_obj *, pdf_obj *)> compare = [&, entry = before](
                                                                          pdf_obj *a, pdf_obj *b) {
                for (int i = 0; i < pdf_array_len(ctx, a); ++i)
                    compare(pdf_array_get(ctx, a, i), pdf_array_get(ctx, b, i));
                EXPECT_NEAR(pdf_to_real(ctx, a), pdf_to_real(ctx, b), 0.01) << entry;
            };
            // The walk goes over the wanted entries, so the saved comment may have more of them.
            // One that is missing reads as 0.
            for (int i = 0; i < pdf_dict_len(ctx, wanted); ++i)
                compare(pdf_dict_get_val(ctx, wanted, i),
                    pdf_dict_get(ctx, now, pdf_dict_get_key(ctx, wanted, i)));
            // pdf_load_object hands over a reference, which must be given back before its document
            // goes. The object now is lent by its document and is not dropped.
            pdf_drop_obj(ctx, wanted);
            pdf_drop_document(ctx, other);
            pdf_drop_document(ctx, pdf);
            fz_drop_context(ctx);
        }
    }
}

// Some programs change what a comment says and leave its date.
TEST_F(PdfAnnots, MadeHereSayWhatAnotherProgramHasWritten)
{
    const PdfFile file({ "1 1 1 rg" }, 100, 100);
    open(file.name);
    kwpw_annot *annot = ops->page_create_annot(ops->load_page(doc, 1), KWPW_ANNOT_RECTANGLE);
    ASSERT_EQ(ops->annot_set_rect(annot, 100, 100, 200, 160), KWPW_OK);
    ASSERT_EQ(ops->annot_set_remark(annot, "mine"), KWPW_OK);
    ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
    const std::string saved = testFolder() + "/mine.pdf", changed = testFolder() + "/theirs.pdf";
    ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);

    fz_context *ctx = fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT);
    pdf_document *pdf = pdf_open_document(ctx, saved.c_str());
    pdf_obj *all = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Annots));
    // The words go straight into the dictionary, so no other entry changes, the date included. A
    // reader that trusted the date to notice changes would still say "mine".
    pdf_dict_put_text_string(ctx, pdf_array_get(ctx, all, 0), PDF_NAME(Contents), "theirs");
    pdf_save_document(ctx, pdf, changed.c_str(), nullptr);
    pdf_drop_document(ctx, pdf);
    fz_drop_context(ctx);
    for (const auto &[name, words] : { std::pair(saved, "mine"), std::pair(changed, "theirs") }) {
        open(name);
        EXPECT_STREQ(ops->annot_get_remark(ops->page_first_annot(ops->load_page(doc, 1))), words);
    }
}

// Some programs write a comment into the list of its page, where it has no number.
TEST_F(PdfAnnots, WithoutNumberOrLooksStayWhatTheyAre)
{
    // Both squares are written out inside the list, with no reference that could tell one from the
    // other. The point (60, 300) looked at below is 45 points from the left and 58 from the foot,
    // inside the red one.
    open(writeFile("unnumbered.pdf",
        revisedPdf(readFile(PdfFile({ "1 1 1 rg" }, 100, 100).name),
            { { 3,
                "<</Type/Page/Parent 2 0 R/Annots[<</Type/Annot/Subtype/Square/Rect[9 9 60 99]/IC[1 0 0]/F "
                "4>>"
                "<</Type/Annot/Subtype/Square/Rect[70 9 99 99]/IC[0 0 1]/F 4/KWAnnot(RectMask)>>]>>" } })));
    const std::string target = testFolder() + "/masked.pdf";
    // The conversion runs on the open document before the page is first looked at, so the red seen
    // afterwards also shows that converting left the square in place.
    EXPECT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1", 0), KWPW_OK);
    kwpw_page *const page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 60, 300), "ff0000");
    // The new rectangle lies away from the point looked at. Adding it must not cost the square
    // without number its looks.
    kwpw_annot *const added = ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
    EXPECT_EQ(ops->annot_set_rect(added, 200, 100, 300, 200), KWPW_OK);
    EXPECT_EQ(ops->annot_set_rectangle_path(added, 200, 100, 300, 200), KWPW_OK);
    EXPECT_EQ(ops->annot_notify(added), KWPW_OK);
    EXPECT_EQ(colour(page, 60, 300), "ff0000");
}

// MuPDF makes up the looks that comments lack, and forgets those of all open pages with every change.
TEST_F(PdfAnnots, WithoutLooksShowOnThousandsOfOpenPages)
{
    const int count = 5000;
    const PdfFile file(std::vector<std::string>(count, "1 1 1 rg"), 100, 100);
    std::string text = readFile(file.name), comments;
    const std::string head = "/Type/Page/Parent";
    // Pages and their contents take two numbers each after the first two, so the last one used is
    // 10002 and the first comment becomes 10003.
    int number = 2 * count + 2;
    for (size_t at = text.find(head); at != std::string::npos; at = text.find(head, at + 20)) {
        const std::string comment = std::to_string(++number) + " 0 ";
        // Goes in right behind /Type/Page, which parts it from /Parent, so the search does not
        // find the same page twice. The string "10003 0 " serves both the reference and the
        // object's head.
        text.insert(at + 10, "/Annots[" + comment + "R]");
        comments += comment + "obj<</Type/Annot/Subtype/Square/Rect[9 9 99 99]/IC[1 0 0]>>endobj\n";
    }
    text.insert(text.find("xref\n"), comments);
    open(writeFile("comments.pdf", text));
    const clock_t start = clock();
    std::vector<kwpw_page *> pages;
    // The pages stay open on purpose. If loading one touched those already open, 5000 pages would
    // make about 12.5 million visits; the limit of 4 seconds leaves 0.8 ms a page.
    for (int i = 1; i <= count; ++i)
        pages.push_back(ops->load_page(doc, i));
    EXPECT_LT(double(clock() - start) / CLOCKS_PER_SEC, 4);
    EXPECT_EQ(colour(pages.back(), 60, 300), "ff0000");
    kwpw_annot *annot = ops->page_create_annot(pages.front(), KWPW_ANNOT_FREE_TEXT);
    EXPECT_EQ(ops->annot_set_rect(annot, 200, 100, 300, 200), KWPW_OK);
    EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
    // The change was made on the first page; its own square, its neighbour's and the last one's
    // must still be drawn.
    for (kwpw_page *page : { pages[0], pages[1], pages.back() })
        EXPECT_EQ(colour(page, 60, 300), "ff0000") << ops->page_get_number(page);
}

// Signing puts the signed file in the place of the open one.
TEST_F(PdfAnnots, AreChangedAfterTheDocumentWasSigned)
{
    TestProvider provider;
    const PdfFile file({ "1 1 1 rg" }, 100, 100);
    open(file.name);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_annot *annot = ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
    ops->annot_set_rect(annot, 10, 10, 50, 50);
    ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
    const std::string &seal = provider.seal;
    // The page and the annotation were fetched before this call and are used after it, so both
    // handles have to outlive the change of file.
    ASSERT_EQ(ops->sign_page(doc, provider, seal.data(), int(seal.size()), "1001", 4, 0.5f, 0.5f, 20, 20, 1),
        KWPW_OK);
    ops->annot_set_rect(annot, 100, 100, 200, 200);
    ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
    ops->drop_page(page);

    const std::string saved = testFolder() + "/signed-and-changed.pdf";
    ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
    open(saved);
    page = ops->load_page(doc, 1);
    // One comment: the changed rectangle must take the place of the signed one, not join it, and
    // the seal must not be counted.
    EXPECT_EQ(ops->page_count_annots(page), 1);
    float rect[4] = {};
    ops->annot_get_rect(ops->page_first_annot(page), rect);
    // A left edge still at 10 would mean that the second change went to the file from before the
    // signing. The 2 pixels leave room for the border.
    EXPECT_NEAR(rect[0], 100, 2);
    ops->drop_page(page);
}

// Comments of other programs.
TEST_F(PdfAnnots, KeepTheirDashesAndStayOpenInAnotherColour)
{
    const PdfFile file({ "1 1 1 rg" }, 100, 100);
    open(writeFile("dashed.pdf",
        revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>" },
                { 5,
                    "<</Type/Annot/Subtype/PolyLine/Rect[0 0 283 283]/Vertices[0 110 283 110 283 250]/C[1 0 "
                    "0]"
                    "/IC[1 1 0]/F 4/BS<</W 20/S/D/D[70]>>>>" } })));
    kwpw_page *page = ops->load_page(doc, 1);
    const float blue[4] = { 0, 0, 1, 1 };
    // The first round sees the file's own red and then sets blue; the second sees the blue and
    // must find the same gaps.
    for (const char *dash : { "ff0000", "0000ff" }) {
        // The line lies 110 points above the foot, at row 231. A dash of 70 points is followed by
        // a gap as long: pixel 40 is at 30 points, in the first dash, and 140 is at 105, in the
        // gap. The point (250, 190) lies between the two legs, where a reader that closed and
        // filled the line would show yellow.
        EXPECT_EQ(colour(page, 40, 231), dash);
        EXPECT_EQ(colour(page, 140, 231), "ffffff") << dash;
        EXPECT_EQ(colour(page, 250, 190), "ffffff") << dash;
        kwpw_annot *annot = ops->page_first_annot(page);
        ASSERT_EQ(ops->annot_set_stroke_color(annot, blue, 3), KWPW_OK);
        ASSERT_EQ(ops->annot_notify(annot), KWPW_OK);
    }
    const std::string saved = testFolder() + "/recoloured.pdf";
    ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
    EXPECT_NE(readFile(saved).find("/S/D"), std::string::npos);
}
