/*
 * These tests write small PDF files by hand, each with form fields or text boxes whose drawings
 * are missing, empty or ready made, and check what the engine makes of them. A field's dictionary
 * is put into the text of a one-page file, which is then opened through the function table or, in
 * one test, with MuPDF directly. Results are judged by black in the rendered page, by single
 * pixels, or by the text that conversion, search and signing find. Most boxes stand at the upper
 * left, since the measure of darkness covers just the top rows. Where a file is saved again after
 * viewing, it must equal its source byte for byte.
 */
#include "engine/pdf/fields.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

#include <algorithm>

namespace {

class PdfFields : public TableTest {
protected:
    // Whether the upper part of the page shows something large.
    bool isDark(kwpw_page *page) { return darkness(page) > 1000; }
    // Counts the bytes that are 0 in the top 120 rows, at four bytes a pixel and with no gaps
    // between rows. An opaque black pixel gives 3, so the 1000 of isDark are some 334 black
    // pixels; grey edges give nothing. The page must be at least 120 rows high; those of 100 mm
    // have about 378.
    long darkness(kwpw_page *page)
    {
        kwpw_pixmap *pixmap = nullptr;
        // EXPECT and not ASSERT, as an ASSERT of GoogleTest returns without a value and does not
        // compile in a function that gives one back.
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const unsigned char *at = ops->pixmap_get_samples(pixmap);
        const long dark = std::count(at, at + ops->pixmap_get_width(pixmap) * 120 * 4, 0);
        ops->drop_pixmap(doc, pixmap);
        return dark;
    }
};

} // namespace

// Programs that fill in forms often leave the old looks, or none, and ask the reader to draw the value.
TEST_F(PdfFields, ShowTheirValues)
{
    const std::string form = "/AcroForm<</NeedAppearances true/Fields[9 0 R]/DA(/Helv 0 Tf 0 g)>>";
    // No drawing, an empty one, and an empty one with a format script. Object 10 draws nothing, so
    // black on the page can come from the value alone. The box is 100 points, or 133 pixels, high
    // and its one letter has size 90, which falls well within the rows that are counted.
    for (const char *looks : { "", "/AP<</N 10 0 R>>", "/AP<</N 10 0 R>>/AA<</F<</S/JavaScript/JS()>>>>" }) {
        const PdfFile file({ "1 1 1 rg" }, 100, 100, form);
        std::string text = readFile(file.name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
        text.insert(text.find("xref\n"),
            "9 0 obj\n<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/V<FEFF5F20>/Rect[0 183 100 283]"
            "/DA(/Helv 90 Tf 0 g)"
                + std::string(looks)
                + ">>\nendobj\n10 0 obj\n<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length 0>>stream\n\n"
                  "endstream\nendobj\n");
        const std::string name = writeFile("form.pdf", text), copy = testFolder() + "/same.pdf";
        open(name);
        kwpw_page *page = ops->load_page(doc, 1);
        const bool formatted = strstr(looks, "/AA"); // by a script: that stays
        EXPECT_EQ(isDark(page), !formatted) << looks;
        // The copy is saved after rendering and before the annotation is made: drawings made up
        // for viewing must not get into the file.
        EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        EXPECT_EQ(readFile(copy), text) << "looking changes nothing";
        // A change elsewhere on the page must neither lose the value drawn for the field nor draw
        // one where the script has the say.
        kwpw_annot *annot = ops->page_create_annot(page, 4);
        EXPECT_EQ(ops->annot_set_rect(annot, 1, 1, 5, 5), KWPW_OK);
        EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
        EXPECT_EQ(isDark(page), !formatted) << looks << " after a change";
    }
}

// Uyghur letters join, and are read from the right. In text boxes, too.
TEST_F(PdfFields, ShapeTheirLetters)
{
    for (const char *kind : { "/Subtype/Widget/FT/Tx/T(a)/V", "/Subtype/FreeText/Contents" }) {
        const PdfFile file({ "1 g" }, 100, 100, "/AcroForm<</NeedAppearances true/Fields[9 0 R]>>");
        std::string text = readFile(file.name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
        // The value holds its letters in the order they are spoken, then a space and the digits 7
        // and 6. The text read back must have that order and those letters again, though they are
        // drawn joined and from the right; the number stays 76.
        text.insert(text.find("xref\n"),
            "9 0 obj<</Type/Annot" + std::string(kind)
                + "<FEFF062806440627002F06D5002000370036>/F 4/Rect[0 183 100 283]/DA(/Helv 30 Tf 0 "
                  "g)>>endobj\n");
        open(writeFile("shaped.pdf", text));
        const std::string read = testFolder() + "/shaped.txt", copy = testFolder() + "/same.pdf";
        ASSERT_EQ(ops->document_convert(doc, read.c_str(), "txt", 0), KWPW_OK);
        EXPECT_EQ(readFile(read), "بلا/ە 76\n") << kind;
        EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        EXPECT_EQ(readFile(copy), text) << "looking changes nothing";
    }
}

// And text boxes that come without looks.
TEST_F(PdfFields, BreakChineseLines)
{
    // Ff 4096 makes the field one of several lines; the text box needs no flag for that.
    for (const char *kind : { "/Subtype/Widget/FT/Tx/Ff 4096/T(a)/V", "/Subtype/FreeText/Contents" }) {
        long dark[2];
        // At size 20, three letters take 60 of the 70 points and fit on one line; nine take 180
        // and need three. Unbroken, the box would show little more than three of them, so more
        // than twice the black proves the break. There are no spaces to break at. The border has
        // width 0, as it would add the same black to both sums.
        for (const bool isLong : { false, true }) {
            const PdfFile file({ "1 1 1 rg" }, 100, 100, "/AcroForm<</Fields[9 0 R]/DA(/Helv 0 Tf 0 g)>>");
            std::string text = readFile(file.name), value;
            for (int i = 0; i < (isLong ? 9 : 3); ++i)
                value += "5DE5";
            text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
            text.insert(text.find("xref\n"),
                "9 0 obj\n<</Type/Annot" + std::string(kind) + "<FEFF" + value
                    + ">/F 4/Rect[0 183 70 283]/BS<</W 0>>/DA(/Helv 20 Tf 0 g)>>\nendobj\n");
            open(writeFile("form.pdf", text));
            kwpw_page *page = ops->load_page(doc, 1);
            dark[isLong] = darkness(page);
            ops->drop_page(page);
        }
        EXPECT_GT(dark[0], 100) << kind;
        EXPECT_GT(dark[1], 2 * dark[0]) << kind;
    }
}

TEST_F(PdfFields, MarkWhatIsChosenInAList)
{
    const PdfFile file({ "1 1 1 rg" }, 100, 100, "/AcroForm<</Fields[9 0 R]/DA(/Helv 0 Tf 0 g)>>");
    std::string text = readFile(file.name), options;
    text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
    for (int i = 0; i < 20; ++i)
        options += i == 1
            ? "(an option that has so many words in it that it needs two lines of this narrow box)"
            : "(aaa" + std::to_string(i) + ")";
    const struct {
        std::string value;
        std::vector<const char *> lines; // as far as the box shows them
    } cases[] = {
        { "(aaa0)", { "99bfdd", "ffffff", "ffffff", "ffffff" } },
        { "[(aaa2)(aaa0)]", { "99bfdd", "ffffff", "ffffff", "99bfdd" } },
        { "(aaa19)", { "99bfdd", "ffffff" } }, // moved into the box
    };
    for (const auto &example : cases) {
        std::string form = text;
        form.insert(form.find("xref\n"),
            "9 0 obj\n<</Type/Annot/Subtype/Widget/T(a)/F 4/Rect[0 183 240 283]/DA(/Helv 9 Tf 0 g)/FT/Ch/Opt["
                + options + "]/V" + example.value + ">>\nendobj\n");
        open(writeFile("form.pdf", form));
        kwpw_page *page = ops->load_page(doc, 1);
        // Column 315 is near the right edge of the box at 320, clear of the short options'
        // letters. Lines are about 13.4 pixels high, so the rows looked at are 11, 24, 37 and 51.
        for (size_t i = 0; i < example.lines.size(); ++i)
            EXPECT_EQ(colour(page, 315, 11 + int(13.4 * double(i))), example.lines[i]) << example.value << i;
        ops->drop_page(page);
    }
}

TEST_F(PdfFields, HideSecretsAndTellWhatIsChosen)
{
    // Ff 8192 is a password, shown as one star a letter. 131072 is a drop-down box, which shows
    // its choice alone; 2097152 allows several choices in a list, which shows its options whether
    // chosen or not. In pairs such as (b)(two) the value names the first part and the second is
    // shown.
    const struct {
        const char *field, *shown;
    } cases[] = {
        { "/FT/Tx/Ff 8192/V(secret)", "******" },
        { "/FT/Ch/Opt[(one)(two)(three)]/V(two)", "one two three" },
        { "/FT/Ch/Ff 131072/Opt[[(a)(one)][(b)(two)]]/V(b)", "two" },
        { "/FT/Ch/Ff 2097152/Opt[[(a)(one)][(b)(two)][(c)(three)]]/V[(a)(c)]", "one two three" },
        { "/FT/Ch/Opt[(one)(two)]", "one two" },
        { "/FT/Ch/Ff 131072/Opt[(one)(two)]/V(two)", "two" },
    };
    const TestContext ctx;
    for (const auto &example : cases) {
        const PdfFile file({ "1 1 1 rg" }, 100, 100, "/AcroForm<</Fields[9 0 R]/DA(/Helv 0 Tf 0 g)>>");
        std::string text = readFile(file.name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
        text.insert(text.find("xref\n"),
            "9 0 obj\n<</Type/Annot/Subtype/Widget/T(a)/F 4/Rect[0 183 200 283]/DA(/Helv 9 Tf 0 g)"
                + std::string(example.field) + ">>\nendobj\n");
        fz_document *form = fz_open_document(ctx, writeFile("form.pdf", text).c_str());
        fz_page *page = kw_pdf_load_filled_page(ctx, form, 0);
        fz_stext_page *shown = fz_new_stext_page(ctx, fz_bound_page(ctx, page));
        fz_device *device = fz_new_stext_device(ctx, shown, nullptr);
        fz_run_page(ctx, page, device, fz_identity, nullptr);
        // Closing the device finishes the text it has gathered, so this comes before the blocks
        // are read.
        fz_close_device(ctx, device);
        std::string words;
        // No options were given to the device, so it keeps no pictures and the blocks can be read
        // as text. Lines are joined by one space; the cast to char does for these plain letters.
        for (fz_stext_block *block = shown->first_block; block; block = block->next)
            for (fz_stext_line *line = block->u.t.first_line; line; line = line->next) {
                words += words.empty() ? "" : " ";
                for (fz_stext_char *letter = line->first_char; letter; letter = letter->next)
                    words += char(letter->c);
            }
        EXPECT_EQ(words, example.shown) << example.field;
        fz_drop_device(ctx, device);
        fz_drop_stext_page(ctx, shown);
        fz_drop_page(ctx, page);
        fz_drop_document(ctx, form);
    }
}

// Programs name its looks, and leave it to the reader to draw them.
TEST_F(PdfFields, ShowWhatWasTicked)
{
    for (const bool ticked : { true, false }) {
        const PdfFile file({ "1 g" }, 100, 100, "/AcroForm<</Fields[9 0 R]>>");
        std::string text = readFile(file.name);
        text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[9 0 R]");
        // Both states are empty dictionaries without a stream, so there is nothing to draw from.
        // AS names the state, and a tick must be made up for Yes and for nothing else.
        text.insert(text.find("xref\n"),
            "9 0 obj<</Subtype/Widget/FT/Btn/T(a)/F 4/Rect[0 183 100 283]/AP<</N<</Yes<<>>/Off<<>>>>>>/AS/"
                + std::string(ticked ? "Yes" : "Off") + ">>endobj\n");
        open(writeFile("ticked.pdf", text));
        kwpw_page *page = ops->load_page(doc, 1);
        EXPECT_EQ(isDark(page), ticked);
        ops->drop_page(page);
        const std::string copy = testFolder() + "/ticked.txt";
        ASSERT_EQ(ops->document_convert(doc, copy.c_str(), "txt", 0), KWPW_OK);
        EXPECT_EQ(readFile(copy), ticked ? "✓\n" : "");
    }
}

// What is seen in a field is read behind its label: by who searches, copies or takes the text along.
TEST_F(PdfFields, AreReadWhereTheyStand)
{
    const PdfFile file({ "BT /H 9 Tf 9 250 Td (Name:) Tj 0 -50 Td (Address:) Tj 0 -50 Td (End) Tj ET 1 g" },
        100, 100,
        "/AcroForm<</DA(/Helv 9 Tf 0 g)/Fields[21 0 R 22 0 R 23 0 R 24 0 R 26 0 R]>>"
        "/OCProperties<</OCGs[31 0 R]/D<</OFF[31 0 R]>>>>");
    std::string text = readFile(file.name);
    // The list runs against the order on the page, from the lowest field to the highest, so the
    // text comes out right just if it is sorted by place.
    text.replace(text.find("/Type/Page/Parent"), 10, "/Type/Page/Annots[26 0 R 24 0 R 23 0 R 22 0 R 21 0 R]");
    const std::string field = " 0 obj<</Type/Annot/Subtype/Widget/FT/Tx/P 3 0 R", looks = "/AP<</N 25 0 R>>";
    // Field b has no value, so its words come from its drawing: "cut off" stands at -4, below the
    // BBox. Fields c and d share the line of "End" but are hidden, one by its flag and one by its
    // layer, and must add nothing there. Field e spreads its eight digits over nine cells and
    // still has to be read as one word.
    text.insert(text.find("xref\n"),
        "21" + field
            + "/T(a)/F 4/Rect[60 245 200 265]/V<FEFF00320030003200375E74>>>endobj\n"
              "22"
            + field + "/T(b)/F 4/Rect[60 180 200 210]" + looks
            + ">>endobj\n"
              "23"
            + field
            + "/T(c)/F 2/Rect[60 140 200 160]/V(hidden)>>endobj\n"
              "24"
            + field
            + "/T(d)/F 4/Rect[60 140 200 160]/V(layer)/OC 31 0 R>>endobj\n"
              "25 0 obj"
            + pdfStream("/Subtype/Form/BBox[0 0 140 30]",
                "BT /H 9 Tf 2 20 Td (Long Street) Tj 0 -12 Td (Big Town) Tj 0 -12 Td (cut off) Tj ET")
            + "endobj\n"
              "26"
            + field
            + "/T(e)/F 4/Rect[60 90 200 110]/Ff 16777216/MaxLen 9/V(24681357)>>endobj\n"
              "31 0 obj<</Type/OCG/Name(off)>>endobj\n");
    open(writeFile("read.pdf", text));
    const std::string copy = testFolder() + "/read.txt";
    ASSERT_EQ(ops->document_convert(doc, copy.c_str(), "txt", 0), KWPW_OK);
    EXPECT_EQ(readFile(copy), "Name: 2027年\nAddress: Long Street\nBig Town\nEnd\n24681357\n");
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_text *read = nullptr;
    ASSERT_EQ(ops->page_load_text(page, &read), KWPW_OK);
    for (const char *word : { "2027年", "Big Town", "cut off", "hidden", "layer" }) {
        kwpw_hit *hit = ops->search_text(doc, read, word, 0, 0, 0);
        // The first letter tells what is wanted: words that begin with a small one are not seen on
        // the page and must not be found.
        EXPECT_EQ(hit != nullptr, !islower(*word)) << word;
        ops->search_drop_hits(doc, hit);
    }
    ops->page_drop_text(page, read);
    ops->drop_page(page);

    TestProvider provider;
    Signed sealed(testFolder() + "/read.pdf");
    const std::string &seal = provider.seal;
    // The hidden word comes first, so a failed search for a place to sign must leave the document
    // fit to be signed at "Town", which stands just in the drawing of a field.
    for (const char *word : { "hidden", "Town" })
        EXPECT_EQ(kwpw_sign_keyword(
                      sealed, provider, seal.data(), int(seal.size()), "1001", 4, 9, 9, word, "all", 0),
            isupper(*word) ? KWPW_OK : KWPW_SIGN_FAILED)
            << word;
    EXPECT_EQ(Signed(sealed.save("sealed.pdf")).verify(provider), std::to_string(KWPW_UNKNOWN_SIGNER));
}
