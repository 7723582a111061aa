// What somebody has covered stays covered on every road out of a document.
#include "tests/engine/file_content.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <functional>

namespace {

// Packages measure in millimetres, annotation rectangles and page pixmaps in pixels of 96 to the
// inch, so 50 mm are about 189 pixels. PDF content written in these tests counts points instead,
// of which 50 mm are about 142, and upwards from the bottom.
const float px = 96 / 25.4f; // of a millimetre

// One line of text in a box 40 mm wide and 10 mm high whose top is given in millimetres. The
// baseline lies 6 mm below that top, and "g 6 3" repeats an advance of 3 mm six times, so the
// letters of "secret" start at 5, 8, 11, 14, 17 and 20 mm. The text goes into the XML unescaped.
// What stands in `how` is put right behind the ID, so it has to begin with a space, as in "
// Fill=\"false\"".
std::string line(int id, int top, const std::string &text, const std::string &how = "")
{
    return "<ofd:TextObject ID=\"" + std::to_string(id) + "\"" + how + " Boundary=\"5 " + std::to_string(top)
        + " 40 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\" DeltaX=\"g 6 3\">" + text
        + "</ofd:TextCode></ofd:TextObject>";
}

// The tests share one pattern: openMasked puts a white mask over the top of a page of `doc`, a
// road such as conversion, saving or printing writes a new file, and the helpers then reopen that
// file to see what it still says or shows. Text, outline titles and dark pixels are asked for
// separately, because a word may be gone from sight and still be readable, or the other way round.
class Masks : public TableTest {
protected:
    // A page with "secret" and "public" below it, and a mask of that kind over the first.
    void openMasked(const std::string &name, int kind, int number = 1)
    {
        // From here on `doc` is the newly opened document, so a test that needs an unmasked one
        // has to open it again afterwards.
        open(name);
        kwpw_page *page = ops->load_page(doc, number);
        kwpw_annot *mask = ops->page_create_annot(page, kind);
        // The mask reaches from the corner of the page to 45 mm across and 15 mm down. A line
        // whose box starts at 5 mm ends at 15 and is covered; one that starts at 25 is not
        // touched. In a PDF page 142 points high the lower edge lies near y = 99, so text at y =
        // 120 is covered and text at y = 40 is free.
        const float white[] = { 1, 1, 1, 1 }, right = 45 * px, bottom = 15 * px;
        EXPECT_EQ(ops->annot_set_rect(mask, 0, 0, right, bottom), KWPW_OK);
        EXPECT_EQ(ops->annot_set_rectangle_path(mask, 0, 0, right, bottom), KWPW_OK);
        EXPECT_EQ(ops->annot_set_fill_color(mask, white, 4), KWPW_OK);
        // A mask for paper must not hide anything on the screen, where the tests expect the
        // covered word to be seen and read. The other kinds stay visible.
        if (kind == KWPW_ANNOT_PAPER_MASK) {
            EXPECT_EQ(ops->annot_set_invisible(mask), KWPW_OK);
        }
        EXPECT_EQ(ops->annot_notify(mask), KWPW_OK);
        // Only the handle of the page goes. The mask belongs to the document, and the tests load
        // the page again to find it there.
        ops->drop_page(page);
    }
    std::string plainPackage() const
    {
        // The file has a fixed name, so a second call gives the same path, and tests may compare a
        // source with it to learn which kind they are working on.
        PackageBuilder package;
        package.size = "0 0 50 50";
        package.page(line(8, 5, "secret") + line(9, 25, "public"));
        return package.file("plain.ofd");
    }
    std::string plainPdf()
    {
        // Made from the package on disk, so both kinds show the same two words at the same places
        // and no mask of `doc` gets in. A failure is reported with EXPECT, as ASSERT returns
        // without a value and cannot stand in a method that returns a string.
        const std::string pdf = testFolder() + "/plain.pdf";
        EXPECT_EQ(ops->document_convert_file(plainPackage().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0),
            KWPW_OK);
        return pdf;
    }
    // Of the outline, each behind the one that it lies below.
    std::string titles(kwpw_outline *entry)
    {
        std::string all;
        // Walks the entries of one level and goes into the children of each before its next
        // neighbour: "a" with a child "b", followed by "c", gives "a|b|c|". A null entry gives an
        // empty string, which ends the recursion. The inner parentheses make the first sum one of
        // a literal and a std::string; two plain character pointers could not be added.
        for (; entry; entry = ops->outline_next(entry))
            all += ops->outline_get_title(entry) + ("|" + titles(ops->outline_first_child(entry)));
        return all;
    }
    // What can be selected and found on a page.
    std::string text(kwpw_document *of, int number = 1)
    {
        std::string result;
        kwpw_page *page = ops->load_page(of, number);
        kwpw_text *text = nullptr;
        EXPECT_EQ(ops->page_load_text(page, &text), KWPW_OK);
        // The glyphs are joined in the order of the text page with nothing put between lines, so a
        // test may compare the result with the bare letters.
        for (int i = 0; i < ops->text_count_glyphs(page, text); ++i) {
            int code = 0;
            // Only the character code is wanted; the places for the geometry stay null.
            ops->text_glyph_geometry(
                page, ops->text_get_glyph(page, text, i), &code, nullptr, nullptr, nullptr, nullptr, nullptr);
            char letter[FZ_UTFMAX];
            // fz_runetochar writes the bytes of one letter in UTF-8 without a closing zero and
            // returns their number, so the length has to be passed on.
            result.append(letter, size_t(fz_runetochar(letter, code)));
        }
        // The text was loaded from the page and goes first, then the page, and only after that may
        // a caller close the document.
        ops->page_drop_text(page, text);
        ops->drop_page(page);
        return result;
    }
    std::string textOfFile(const std::string &name, int number = 1)
    {
        // Opened beside `doc`, which stays as it is, so a test can look into a finished file and
        // go on with the masked document.
        kwpw_document *file = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &file, 0), KWPW_OK);
        const std::string result = text(file, number);
        ops->close_document(file);
        return result;
    }
    std::string titlesOf(const std::string &name)
    {
        // Unlike textOfFile this replaces `doc`: whoever calls it in a loop has to open the masked
        // source anew for the next round.
        open(name);
        return titles(ops->outline_first(doc));
    }
    // Dark pixels between these heights.
    bool showsInk(kwpw_pixmap *pixmap, int top, int bottom)
    {
        // Bytes in a row, at four to a pixel. The rows are taken to follow each other without
        // padding.
        const int width = ops->pixmap_get_width(pixmap) * 4;
        const unsigned char *samples = ops->pixmap_get_samples(pixmap);
        // Heights are millimetres from the top: 5 to 14 are the rows 18 to 51. The lower height
        // must not go beyond the page, or the search runs past the samples. One byte under 99 is
        // enough, so black counts and so does pure red, whose green is 0, while a gray of 0.8,
        // about 204, is taken for paper. The usual 14 keeps a millimetre away from the edge of the
        // mask, where rounding could matter.
        return std::any_of(samples + int(float(top) * px) * width, samples + int(float(bottom) * px) * width,
            [](unsigned char value) { return value < 99; });
    }
    bool showsInk(const std::string &name, int top, int bottom, int number = 1)
    {
        // For page pixmaps of a finished file. They have to come at 96 dots per inch, since the
        // other overload turns millimetres into rows with `px`.
        kwpw_document *file = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &file, 0), KWPW_OK);
        kwpw_page *page = ops->load_page(file, number);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const bool ink = showsInk(pixmap, top, bottom);
        ops->drop_pixmap(file, pixmap);
        ops->drop_page(page);
        ops->close_document(file);
        return ink;
    }
};

// Letters may stand apart, each with its own tags.
bool has(const std::string &text, const char *word)
{
    std::string letters;
    bool tag = false;
    for (char c : text) {
        // A tag lasts from "<" up to its ">". On the ">" itself `tag` is already false again,
        // which is why that character is left out by name below. So "<b>s</b> e" becomes "se".
        // Line breaks are kept, and a word broken over two lines of a text file is not found.
        tag = c == '<' || (tag && c != '>');
        if (!tag && c != ' ' && c != '>')
            letters += c;
    }
    return letters.find(word) != std::string::npos;
}

} // namespace

TEST_F(Masks, CoverTheTextInTheWindowAndInEveryFile)
{
    // Each kind of document is masked with each of two kinds of mask, and every pass opens the
    // source anew, so no mask is left from the pass before.
    for (const std::string &source : { plainPackage(), plainPdf() })
        for (int kind : { KWPW_ANNOT_SCREEN_MASK, KWPW_ANNOT_RECTANGLE_DS }) {
            openMasked(source, kind);
            // What the window itself offers for selection, before anything is written.
            const std::string seen = text(doc);
            EXPECT_FALSE(has(seen, "secret")) << source << seen;
            EXPECT_TRUE(has(seen, "public")) << source << seen;
            // Sources end in "ofd" or "pdf", so the last letter tells them apart: "f" stands for a
            // PDF, and the other kind is then a package.
            const std::string other = source.back() == 'f' ? "ofd" : "pdf";
            // c_str() gives all elements of the list the same type. `other` lives through the
            // loop, and each element is copied into `format`.
            for (const std::string format : { "txt", "html", "xhtml", "svg", other.c_str() }) {
                if (format == "ofd" && source == plainPackage())
                    continue;
                const std::string target = testFolder() + "/masked." + format;
                ASSERT_EQ(
                    ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, nullptr, 0), KWPW_OK)
                    << format;
                // Documents of the other kind have to be opened to get at their letters; the text
                // formats can be searched as they lie on disk.
                const std::string text = format == other ? textOfFile(target) : readFile(target);
                EXPECT_FALSE(has(text, "secret")) << source << " " << format;
                // In an svg not even the free word is expected as letters, so there only the
                // absence of the covered one is asked for.
                EXPECT_EQ(has(text, "public"), format != "svg") << source << " " << format;
                if (format == other) {
                    // Reading is not enough for a document: the covered strip must also look
                    // empty, and the free line must still be drawn.
                    EXPECT_FALSE(showsInk(target, 5, 14)) << source;
                    EXPECT_TRUE(showsInk(target, 25, 35)) << source;
                }
            }
        }
}

// On paper one for the screen covers nothing; in a picture that is made as for paper it does.
TEST_F(Masks, CoverWhatIsExportedAsPicture)
{
    for (const std::string &source : { plainPackage(), plainPdf() })
        for (const bool exported : { false, true }) {
            openMasked(source, KWPW_ANNOT_SCREEN_MASK);
            // The two sets of flags differ in 0x1000 alone. With it the mask for the screen covers
            // the word in the picture, without it the word is printed, as the expectations below
            // say.
            kwpw_pixmap *picture = ops->get_page_print_pixmap(
                doc, 1, 0, nullptr, exported ? 0x112f : 0x12f, 96, 96, 100, nullptr, 0);
            EXPECT_EQ(showsInk(picture, 5, 14), !exported) << source;
            EXPECT_TRUE(showsInk(picture, 25, 35)) << source;
            ops->drop_pixmap(doc, picture);
        }
}

// Who sees less of a page hands on no more in a file of another kind.
TEST_F(Masks, AreNotNeededWhereAPageWasCropped)
{
    // The page box begins 20 mm down and is 30 mm high, so it shows 20 to 50 mm. The word "secret"
    // and the shape with the link end above it, "public" at 25 to 35 mm lies inside. No mask is
    // set in this test: the edge of the page alone has to keep the rest back.
    PackageBuilder package;
    package.size = "0 20 50 30";
    package.page(line(8, 5, "secret") + line(9, 25, "public")
        + "<ofd:PathObject ID=\"10\" Boundary=\"5 5 9 9\"><ofd:Actions><ofd:Action Event=\"CLICK\"><ofd:URI "
          "URI=\"http://secret\"/></ofd:Action></ofd:Actions><ofd:AbbreviatedData>M 0 0 L 9 9"
          "</ofd:AbbreviatedData></ofd:PathObject>");
    // Each source with the kind it is turned into. In the PDF the crop box keeps the lower 80
    // points: "secret" stands at 120, and "public" 80 points below it at 40. The numbers given to
    // revisedPdf are those of the objects to be laid over the plain file, 3 being the page and 4
    // its content.
    const struct {
        std::string source, format;
    } roads[] = { { package.file("cropped.ofd"), "pdf" },
        { writeFile("cropped.pdf",
              revisedPdf(readFile(PdfFile({ "" }, 50, 50).name),
                  { { 3,
                        "<</Type/Page/Parent 2 0 R/CropBox[0 0 142 80]/Contents 4 0 R/Resources<</Font<</F 5 "
                        "0 "
                        "R>>>>>>" },
                      { 4, pdfStream("", "BT /F 10 Tf 9 120 Td (secret) Tj 0 -80 Td (public) Tj ET") },
                      { 5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" } })),
            "ofd" } };
    for (const auto &road : roads) {
        const std::string target = testFolder() + "/cropped." + road.format;
        ASSERT_EQ(ops->document_convert_file(
                      road.source.c_str(), target.c_str(), "", road.format.c_str(), 1, "1", 0),
            KWPW_OK);
        EXPECT_FALSE(has(textOfFile(target), "secret")) << road.format;
        EXPECT_TRUE(has(textOfFile(target), "public")) << road.format;
        // Nor what fonts and links tell of it, when the whole document is asked for.
        const std::string whole = testFolder() + "/whole.pdf";
        // The second road starts from an open document and gives no range of pages, and it leads
        // to a PDF from both sources, even from the one that is a PDF already.
        open(road.source);
        ASSERT_EQ(ops->document_convert(doc, whole.c_str(), "pdf", 1), KWPW_OK);
        const std::string content = contentOf(whole);
        // Looks into the table that leads from the codes of a font to letters. The two words share
        // a "c", so letters are chosen that only one of them has: "s" must be gone and "p", 0070,
        // must still be there.
        EXPECT_EQ(content.find("<0073>"), content.npos) << road.source; // an "s"
        EXPECT_NE(content.find("<0070>"), content.npos) << road.source;
        EXPECT_EQ(content.find("//secret"), content.npos) << road.source;
    }
}

// What shows beside them stays what it is: letters are none of a picture, and nothing is one without need.
TEST_F(Masks, LeaveLettersBesideThem)
{
    for (const std::string &source : { plainPackage(), plainPdf() })
        for (const std::string format : { "pdf", "ofd" }) {
            // Both targets are tried from both sources, so two of the four roads stay within their
            // own kind and must take the covered word out all the same.
            openMasked(source, KWPW_ANNOT_SCREEN_MASK);
            // Only the package gets a date. It is set to a year that can be searched for in the
            // copy.
            if (source.back() == 'd') { // what is covered may be that day
                EXPECT_EQ(ops->set_creation_date(doc, "2020-02-03"), KWPW_OK);
            }
            const std::string target = testFolder() + "/letters." + format;
            ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, "1", 0), KWPW_OK);
            const std::string content = contentOf(target);
            // Each kind of file has its own name for a picture, so both are looked for. Drawing
            // the whole page as one picture would hide the word as well, but it would fail here.
            EXPECT_EQ(content.find("/Subtype/Image"), content.npos) << source;
            EXPECT_EQ(content.find("ImageObject"), content.npos) << source;
            EXPECT_EQ(content.find("2020"), content.npos) << source;
            EXPECT_TRUE(showsInk(target, 25, 36)) << source << format;
        }
}

// What it covers is read on the screen, and missing on paper, wherever the page goes.
TEST_F(Masks, ForPaperGoAlongToOtherFiles)
{
    // The mask is made once and then has to survive four roads: saving, turning into a PDF,
    // joining, and the way back from that PDF into a package.
    openMasked(plainPackage(), KWPW_ANNOT_PAPER_MASK);
    const std::string source = testFolder() + "/paper.ofd", pdf = testFolder() + "/paper.pdf";
    ASSERT_EQ(ops->save_document_as(doc, source.c_str()), KWPW_OK);
    ASSERT_EQ(ops->document_convert(doc, pdf.c_str(), "pdf", 1), KWPW_OK);
    // The list of names is one block in which each name ends with a zero, and its size counts
    // those zeros. The zero is added as a character, since the literal "\0" would be taken for an
    // empty string and add nothing.
    const std::string joined = testFolder() + "/joined.ofd", names = source + '\0';
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "ofd", "", names.data(), int(names.size())), KWPW_OK);
    const std::string back = testFolder() + "/back.ofd";
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), back.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { source, pdf, joined, back }) {
        // On the screen the word has to be read and seen in each of the four files; only the print
        // below may lack it.
        EXPECT_TRUE(has(textOfFile(file), "secret")) << file;
        EXPECT_TRUE(showsInk(file, 5, 14)) << file;
        open(file);
        const std::string print = testFolder() + "/print.pdf";
        // The part of the page is given in pixels, the place on the sheet in points. Both are 50
        // mm wide, so the print has the size of the page and the same heights can be asked for in
        // it.
        const float page[4] = { 0, 0, 50 * px, 50 * px }, place[4] = { 0, 0, 142, 142 };
        kwpw_sheets *sheets = ops->new_sheets(doc, print.c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 142, 142), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, 0x307, 96), KWPW_OK);
        // The print is looked at only after the sheets have ended; before that the file need not
        // be complete.
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
        EXPECT_FALSE(showsInk(print, 5, 14)) << file;
        EXPECT_TRUE(showsInk(print, 25, 35)) << file;
        EXPECT_FALSE(has(textOfFile(print), "secret")) << file;
        EXPECT_TRUE(has(textOfFile(print), "public")) << file;
    }
}

// In its document, in one of another kind, and where its page is copied into another of its own.
TEST_F(Masks, CoverFormFields)
{
    // "1 g" sets a colour and draws nothing, so whatever ink turns up comes from the fields. The
    // last argument puts the form with its two fields into the catalog.
    std::string bytes = readFile(PdfFile({ "1 g" }, 50, 50, "/AcroForm<</Fields[31 0 R 32 0 R]>>").name);
    // The page must name the fields, too, so their list is slipped in before its resources;
    // "/Resources" has the 10 characters that are replaced. The text has to occur in the file:
    // with npos both replace and insert would throw.
    bytes.replace(bytes.find("/Resources"), 10, "/Annots[31 0 R 32 0 R]/Resources");
    // The objects are set before the table of offsets, which does not list them, so the reader has
    // to find them by itself. The first field spans y 108 to 130, about 4 to 12 mm from the top
    // and under the mask; the second spans 40 to 62, about 28 to 36 mm, which are the heights
    // looked at below.
    bytes.insert(bytes.find("xref"),
        "31 0 obj<</Subtype/Widget/FT/Tx/T(a)/V(secret)/F 4/Rect[9 108 130 130]>>endobj\n"
        "32 0 obj<</Subtype/Widget/FT/Tx/T(b)/V(public)/F 4/Rect[9 40 130 62]>>endobj\n");
    openMasked(writeFile("form.pdf", bytes), KWPW_ANNOT_SCREEN_MASK);
    EXPECT_FALSE(has(text(doc), "secret"));
    EXPECT_TRUE(has(text(doc), "public"));
    const std::string own = testFolder() + "/own.pdf", other = testFolder() + "/other.ofd",
                      copied = testFolder() + "/copied.pdf";
    // Saved in its own kind the document keeps the fields together with the mask. That file is
    // then the source of the page that is copied further down.
    ASSERT_EQ(ops->save_document_as(doc, own.c_str()), KWPW_OK);
    ASSERT_EQ(ops->document_convert(doc, other.c_str(), "ofd", 1), KWPW_OK);
    EXPECT_FALSE(has(textOfFile(other), "secret"));
    EXPECT_TRUE(has(textOfFile(other), "public"));
    open(plainPdf());
    // Place 1 puts the masked page before the one that is there. The check of `copied` looks at
    // page 1, where the page of plainPdf would show ink.
    ASSERT_EQ(ops->insert_page_from_file(doc, own.c_str(), nullptr, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, copied.c_str()), KWPW_OK);
    for (const std::string &file : { own, other, copied }) {
        EXPECT_FALSE(showsInk(file, 2, 14)) << file;
        EXPECT_TRUE(showsInk(file, 28, 36)) << file;
    }
}

// Whoever prints a form onto paper that has its lines already chooses the fields alone.
TEST_F(Masks, CoverWhateverIsChosenForPaper)
{
    // The same way of adding a field as in the test before, here with a single one and under the
    // mask.
    std::string bytes = readFile(PdfFile({ "1 g" }, 50, 50, "/AcroForm<</Fields[31 0 R]>>").name);
    bytes.replace(bytes.find("/Resources"), 10, "/Annots[31 0 R]/Resources");
    bytes.insert(bytes.find("xref"),
        "31 0 obj<</Subtype/Widget/FT/Tx/T(a)/V(secret)/F 4/Rect[9 108 130 130]>>endobj\n");
    const std::string print = testFolder() + "/print.pdf";
    for (const std::string &source : { plainPdf(), writeFile("form.pdf", bytes), plainPackage() })
        for (const int kind : { KWPW_ANNOT_PAPER_MASK, KWPW_ANNOT_RECTANGLE_DS })
            for (const unsigned chosen : { 0x1u, 0x8u, 0xfu, 0x201u }) {
                // Of these choices only 0x201 has the bit 0x200, so a package is printed just once
                // for each kind of mask.
                if (source == plainPackage() && !(chosen & 0x200))
                    continue; // there masks are a choice of their own
                openMasked(source, kind);
                const float page[4] = { 0, 0, 50 * px, 50 * px }, place[4] = { 0, 0, 142, 142 };
                kwpw_sheets *sheets = ops->new_sheets(doc, print.c_str());
                EXPECT_EQ(ops->sheets_begin(sheets, 142, 142), KWPW_OK);
                EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, chosen, 96), KWPW_OK);
                EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
                // Asks from 2 mm down, since the field begins higher than the letters of the other
                // sources.
                EXPECT_FALSE(showsInk(print, 2, 14)) << source << kind << ' ' << chosen;
            }
}

TEST_F(Masks, LeaveTheAnnotationsBesideThem)
{
    const float red[] = { 1, 0, 0, 1 };
    for (const std::string &source : { plainPackage(), plainPdf() }) {
        openMasked(source, KWPW_ANNOT_SCREEN_MASK);
        kwpw_page *page = ops->load_page(doc, 1);
        // Each square is 20 pixels high, a little over 5 mm. The first spans 12 to 17 mm and so
        // crosses the edge of the mask at 15, the second 30 to 35 mm. Its height serves as its
        // remark, so the one that is left can be told.
        for (const int top : { 12, 30 }) { // the first reaches under the mask
            kwpw_annot *annot = ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
            const float left = 5 * px, right = 20 * px, y = float(top) * px;
            EXPECT_EQ(ops->annot_set_rect(annot, left, y, right, y + 20), KWPW_OK);
            EXPECT_EQ(ops->annot_set_rectangle_path(annot, left, y, right, y + 20), KWPW_OK);
            EXPECT_EQ(ops->annot_set_fill_color(annot, red, 4), KWPW_OK);
            EXPECT_EQ(ops->annot_set_remark(annot, std::to_string(top).c_str()), KWPW_OK);
            EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
        }
        ops->drop_page(page);
        const std::string format = source.back() == 'f' ? "ofd" : "pdf",
                          target = testFolder() + "/." + format;
        ASSERT_EQ(ops->document_convert(doc, target.c_str(), format.c_str(), 1), KWPW_OK);
        open(target);
        page = ops->load_page(doc, 1);
        // One of three is left: the mask does not go along as an annotation, and a square that is
        // covered only in part is left out whole.
        ASSERT_EQ(ops->page_count_annots(page), 1) << source;
        EXPECT_STREQ(ops->annot_get_remark(ops->page_first_annot(page)), "30");
        ops->drop_page(page);
    }
}

// Two pages, of which the first has a text, a form, a picture, a square, a comment, a field and a link with
// "secret" at its top, and the word again where nobody sees it: in the colour of the paper, cut off, hidden,
// as an author and an address; of both pages in their names, in those of their layers, and in what programs
// keep for themselves.
static std::string secretPdf(const std::string &page = "")
{
    // The length counts the content alone, without the line break before "endstream".
    const auto stream = [](const std::string &entries, const std::string &content) {
        return "<<" + entries + "/Length " + std::to_string(content.size()) + ">>stream\n" + content
            + "\nendstream";
    };
    const std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
    // A gray picture of 20 by 30 has 600 bytes, and the word fits in exactly 100 times. Its data
    // can thus be found by the same search for "secret" as everything else.
    std::string pixels;
    while (pixels.size() < 600)
        pixels += "secret";
    // Objects refer to each other by their place in this list, counted from 1, so a new one
    // belongs at the end. Both pages use object 11 as content: "second" is covered on the first
    // page and must be read on the second, so taking it out of the shared stream in place would
    // spoil the other page. Object 8 lies under the mask, while its answer 12 and its popup 13 lie
    // beside it.
    const std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[10 0 R 18 0 R 24 0 R]>>/Outlines 14 0 R"
        "/PageLabels<</Nums[0<</P(a secret )/S/D>>]>>/OCProperties<</OCGs[20 0 R 21 0 R]/D<<>>>>>>",
        "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 142 142]>>",
        "<</Type/Page/Parent 2 0 R" + page + "/Contents[5 0 R 11 0 R]/Resources<<" + font
            + "/XObject<</X 6 0 R/Y 7 0 R>>>>/Annots[8 0 R 9 0 R 10 0 R 12 0 R 13 0 R 17 0 R 18 0 R 19 0 R "
              "24 0 "
              "R]/Thumb 7 0 R>>",
        "<</Type/Page/Parent 2 0 R/Contents 11 0 R/Resources<<" + font
            + "/XObject<</Z 22 0 R>>/Properties<</L 20 0 R>>>>>>",
        stream("",
            "0.8 g 0 0 142 142 re f 0 g BT /F 10 Tf 9 120 Td "
            "/Span<</ActualText(secret public)/Alt(secret)>>BDC (secret) Tj 0 -80 Td (public) Tj EMC "
            "/Span<</ActualText(joined)>>BDC (j) Tj EMC ET /X Do q 20 0 0 20 60 115 cm /Y Do Q "
            "101.77 122 9 9 re f q 0.8 g BT /F 10 Tf 9 70 Td (secret) Tj ET 90 40 2 2 re W n 0 g "
            "BT /F 10 Tf 70 40 Td (secret) Tj ET Q"),
        stream(
            "/Type/XObject/Subtype/Form/BBox[0 0 142 142]/PieceInfo<</A(secret)>>/Resources<<" + font + ">>",
            "BT /F 10 Tf 9 110 Td (secret) Tj 0 -60 Td (drawn) Tj ET"),
        stream("/Type/XObject/Subtype/Image/Width 20/Height 30/BitsPerComponent 8/ColorSpace/DeviceGray",
            pixels),
        "<</Type/Annot/Subtype/Text/Rect[90 110 100 120]/Contents(secret)/F 4/Popup 13 0 R>>",
        "<</Type/Annot/Subtype/Link/Rect[9 110 30 120]/A<</S/URI/URI(http://secret)>>>>",
        "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(secret)/F 4/Rect[40 110 58 120]>>",
        stream("", "/OC/L BDC BT /F 10 Tf 9 120 Td (second) Tj ET EMC /Z Do"),
        "<</Type/Annot/Subtype/Text/Rect[90 20 100 30]/Contents(answer)/T(secret)/F 4/IRT 8 0 R>>",
        "<</Type/Annot/Subtype/Popup/Rect[20 20 50 50]/Contents(secret)/Parent 8 0 R>>",
        "<</Type/Outlines/First 15 0 R/Last 15 0 R/Count 1>>",
        "<</Title(a secret)/Parent 14 0 R/Dest[3 0 R/Fit]>>",
        "<</Title(secret)>>",
        "<</Type/Annot/Subtype/Link/Rect[9 30 30 40]/A<</S/URI/URI(http://secret)>>>>",
        "<</Type/Annot/Subtype/Widget/FT/Tx/T(b)/V(secret)/F 2/Rect[40 10 58 20]>>",
        "<</Type/Annot/Subtype/Text/Rect[110 20 120 30]/Contents(secret)/F 2>>",
        "<</Type/OCG/Name(secret)/Usage<</User<</Type/Ind/Name(secret)>>>>>>",
        "<</Type/OCG/Name(secret)>>",
        stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]/PTEX.FileName(secret.pdf)/PieceInfo<</A(secret)>>"
               "/AF[23 0 R]",
            ""),
        "<</Type/Filespec/F(secret)>>",
        "<</Type/Annot/Subtype/Widget/FT/Tx/T(secret)/TU(secret)/V(c)/DV(secret)/F 4/Rect[90 40 99 50]>>",
    };
    std::string text = "%PDF-1.7\n";
    for (size_t i = 0; i < objects.size(); ++i)
        text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    // The file has no table of offsets, so a reader must gather the objects itself. Size is one
    // more than the 24 objects, as number 0 counts, and has to grow with the list.
    return writeFile("secret.pdf", text + "trailer<</Root 1 0 R/Info 16 0 R/Size 25>>\n%%EOF\n");
}

// The same with a text, a picture and a comment.
static std::string secretPackage(const std::string &picture)
{
    // Pages are numbered 100, 200 and so on by the builder, which is how the outline, the bookmark
    // and the annotation refer to the first. The picture lies at 30 to 35 mm across and 5 to 10 mm
    // down, fully under the mask. The annotation at 40 mm is free, but its creator, its remark and
    // its parameter hold the word.
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>";
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile>"
              "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
    package.part("Doc_0/a.png", picture);
    package.documentTail = "<ofd:Outlines><ofd:OutlineElem Title=\"a secret\"><ofd:Actions><ofd:Action "
                           "Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"Fit\" PageID=\"100\"/></ofd:Goto>"
                           "</ofd:Action></ofd:Actions></ofd:OutlineElem></ofd:Outlines><ofd:Bookmarks>"
                           "<ofd:Bookmark Name=\"secret\"><ofd:Dest Type=\"Fit\" "
                           "PageID=\"100\"/></ofd:Bookmark>"
                           "</ofd:Bookmarks><ofd:Annotations>Annots.xml</ofd:Annotations>";
    package.part("Doc_0/Annots.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"100\"><ofd:FileLoc>A.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/A.xml",
        PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"20\" Type=\"Path\" Subtype=\"Rect\" Creator=\"secret\"><ofd:Remark>secret"
              "</ofd:Remark><ofd:Parameters><ofd:Parameter Name=\"a\">secret</ofd:Parameter></ofd:Parameters>"
              "<ofd:Appearance Boundary=\"5 40 9 9\"><ofd:PathObject ID=\"21\" Boundary=\"0 0 9 9\">"
              "<ofd:AbbreviatedData>M 0 0 L 9 9</ofd:AbbreviatedData></ofd:PathObject></ofd:Appearance>"
              "</ofd:Annot></ofd:PageAnnot>");
    package.page(line(8, 5, "secret") + line(9, 25, "public")
        + "<ofd:ImageObject ID=\"10\" Boundary=\"30 5 5 5\" CTM=\"5 0 0 5 0 0\" ResourceID=\"7\"/>");
    package.page(line(11, 5, "second"));
    return package.file("secret.ofd");
}

TEST_F(Masks, LeaveNothingOfWhatTheyCoverInOtherFiles)
{
    using Road = std::function<kwpw_result(const std::string &source, const std::string &target)>;
    // For roads that bring pages into a document that is open: it opens an empty one of the kind
    // of the target, lets the operation work on `doc` and saves it. If the operation fails, its
    // result is returned and nothing is saved. The kind of operation is left open with auto, as
    // each caller passes a lambda of its own.
    const auto insert = [this](const std::string &source, const std::string &target, auto operation) {
        const PdfFile empty({ "1 g" }, 50, 50);
        open(target.back() == 'f' ? empty.name : PackageBuilder().page("").file("empty.ofd"));
        const kwpw_result result = operation(source.c_str());
        return result == KWPW_OK ? ops->save_document_as(doc, target.c_str()) : result;
    };
    // Each road takes a masked file and writes a target. `changesKind` tells whether the two may
    // differ in kind, and `page` where the first masked page ends up: it is 2 after appending,
    // because the empty page stays in front.
    const struct {
        const char *name;
        bool changesKind;
        int page; // that the first one becomes
        Road go;
    } roads[] = {
        { "conversion", true, 1,
            [this](const std::string &source, const std::string &target) {
                // The last three letters of the target name its format; the pointer goes into
                // `target`, which outlives the call.
                return ops->document_convert_file(
                    source.c_str(), target.c_str(), "", target.c_str() + target.size() - 3, 1, "1-2", 0);
            } },
        { "split", false, 1,
            [this](const std::string &source, const std::string &target) {
                return ops->split_document(source.c_str(), target.c_str(), "", "1,2");
            } },
        { "joining", true, 1,
            [this](const std::string &source, const std::string &target) {
                // The same file twice, so the joined one has both pages two times. The searches
                // through the whole content cover the second copy as well, while text and ink are
                // read from the first.
                const std::string names = source + '\0' + source + '\0';
                return ops->document_convert_files(
                    target.c_str(), target.c_str() + target.size() - 3, "", names.data(), int(names.size()));
            } },
        { "insertion", true, 1,
            [&](const std::string &source, const std::string &target) {
                return insert(source, target,
                    [this](const char *file) { return ops->insert_page_from_file(doc, file, "1-2", 1); });
            } },
        { "appending", true, 2,
            [&](const std::string &source, const std::string &target) {
                return insert(
                    source, target, [this](const char *file) { return ops->append_ofd(doc, file, "1-2"); });
            } },
    };
    const std::string picture = rgbPicture(9, 9, { 1, 2, 3, 4, 5, 6, 7 });
    for (const std::string &source : { secretPdf(), secretPackage(picture) }) {
        openMasked(source, KWPW_ANNOT_SCREEN_MASK);
        const std::string masked = testFolder() + "/masked." + source.substr(source.size() - 3);
        ASSERT_EQ(ops->save_document_as(doc, masked.c_str()), KWPW_OK);
        // Saved in its own kind the document must still hold the word under the mask. This also
        // shows that contentOf can find it, without which its absence further down would mean
        // nothing.
        EXPECT_NE(contentOf(masked).find("secret"), std::string::npos) << "masks can be taken off";
        for (const auto &road : roads)
            for (const std::string kind : { "pdf", "ofd" }) {
                // Splitting keeps the kind of its source, so the other target is left out.
                if (!road.changesKind && kind != masked.substr(masked.size() - 3))
                    continue;
                SCOPED_TRACE(source + " " + road.name + " " + kind);
                const std::string target = testFolder() + "/out." + kind;
                ASSERT_EQ(road.go(masked, target), KWPW_OK);
                const std::string content = contentOf(target);
                // On failure up to 600 characters around the word are shown. The larger of 300 and
                // its position is taken before 300 are subtracted, because the unsigned difference
                // would wrap otherwise: a hit at 100 shows from 0, one at 1000 from 700.
                EXPECT_EQ(content.find("secret"), std::string::npos)
                    << content.substr(content.find("secret") == std::string::npos
                               ? 0
                               : std::max<size_t>(300, content.find("secret")) - 300,
                           600);
                // The bytes of the picture file must not be packed along either. This concerns the
                // package, as the picture in the PDF is made of the word itself.
                EXPECT_EQ(content.find(picture), std::string::npos);
                const std::string seen = textOfFile(target, road.page);
                EXPECT_FALSE(has(seen, "secret")) << seen;
                EXPECT_TRUE(has(seen, "public")) << seen;
                // On the first page of the PDF "second" is drawn under the mask, so it may be read
                // only on the page after it, which is asked next.
                EXPECT_FALSE(has(seen, "second")) << seen;
                EXPECT_TRUE(has(textOfFile(target, road.page + 1), "second"));
                // The left edge of the square that secretPdf draws under the mask, a number odd
                // enough to be recognised in the content of a copy.
                EXPECT_EQ(content.find("101.77"), std::string::npos) << "a drawing";
                EXPECT_FALSE(showsInk(target, 5, 14, road.page));
                EXPECT_TRUE(showsInk(target, 25, 36, road.page));
            }
    }
}

// Who read a scan knew its lines, but not where each letter stands.
TEST_F(Masks, CoverWholeLinesOfUnseenText)
{
    // `stays` is for the "7" at the end of the covered line, `beside` for the line below it. Seen
    // text loses only covered letters. Text under a scan loses its whole line, however it is
    // drawn, and keeps the other line. Unseen text without a scan goes altogether, even beside the
    // mask.
    const struct {
        const char *how;
        bool scan, stays, beside;
    } texts[] = { { "", false, true, true }, { "", true, false, true },
        { " Fill=\"false\"", true, false, true }, { " Fill=\"false\"", false, false, false },
        { " Alpha=\"0\"", false, false, false } };
    for (const auto &text : texts) {
        SCOPED_TRACE(std::string(text.how) + (text.scan ? " below a scan" : ""));
        // The letters stand 9 mm apart from 5 mm on, so the "t" starts at 50 and the "7" at 59,
        // both beyond the mask that ends at 45. The scan follows the text on the page and
        // therefore lies over it.
        PackageBuilder package;
        package.size = "0 0 90 50";
        package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>";
        package.part("Doc_0/Res.xml",
            PackageBuilder::root("Res")
                + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" Type=\"Image\"><ofd:MediaFile>a.png"
                  "</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
        package.part("Doc_0/a.png", rgbPicture(90, 50, { 1, 222, 3, 99 }));
        package.documentTail = "<ofd:Outlines><ofd:OutlineElem Title=\"person\"/></ofd:Outlines>";
        package.page(std::string("<ofd:TextObject ID=\"8\" Boundary=\"5 5 80 10\" Size=\"5\"") + text.how
            + "><ofd:TextCode X=\"0\" Y=\"6\" DeltaX=\"g 6 9\">secret7</ofd:TextCode></ofd:TextObject>"
            + line(9, 25, "public", text.how)
            + (text.scan ? "<ofd:ImageObject ID=\"10\" Boundary=\"0 0 90 50\" CTM=\"90 0 0 50 0 0\" "
                           "ResourceID=\"7\"/>"
                         : ""));
        openMasked(package.file("read.ofd"), KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/out.ofd";
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "ofd", 1, "1", 0), KWPW_OK);
        EXPECT_EQ(has(textOfFile(target), "7"), text.stays);
        EXPECT_EQ(has(textOfFile(target), "public"), text.beside) << "it may repeat what is covered";
        // The title "person" is nowhere in the text. Without a scan it is known not to be covered
        // and stays; with one the covered part of the picture might say it.
        EXPECT_EQ(contentOf(target).find("person") != std::string::npos, !text.scan)
            << "may stand on the scan";
    }
}

// Or a line beside them: then the mask takes another name, and the copy would keep the covered one.
TEST_F(Masks, TrustNoUnseenTextBesideItsScan)
{
    const std::string words[] = { "unus", "secret", "duo et tres", "quattuor", "quinque sex", "septem octo" };
    // With 0 the unseen words lie on those of the picture. With 14, the distance of two lines,
    // each lies one line too high: "secret" is drawn at 116 but written unseen at 130, and what is
    // written at 116 is "duo et tres".
    for (const int shift : { 0, 14 }) {
        std::string seen = "BT /F 9 Tf 9 130 Td 14 TL ",
                    unseen = "BT 3 Tr /F 9 Tf 9 " + std::to_string(130 + shift) + " Td 14 TL ";
        // Both texts get the same words, font and steps; only "3 Tr", which draws nothing, and the
        // shift make the difference.
        for (const std::string &word : words) {
            seen += "(" + word + ") Tj T* ";
            unseen += "(" + word + ") Tj T* ";
        }
        const std::string font = "/Resources<</Font<</F 5 0 R>>/XObject<</S 6 0 R>>>>",
                          plain = readFile(PdfFile({ "" }, 50, 50).name);
        // Used twice: first for a page with the words drawn and no scan, then for one with the
        // scan and the unseen words. Object 4 is the content, object 6 the picture.
        const auto page = [&](const std::string &name, const std::string &content, const std::string &scan) {
            return writeFile(name,
                revisedPdf(plain,
                    { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + font + ">>" },
                        { 4, pdfStream("", content) },
                        { 5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" }, { 6, scan } }));
        };
        open(page("drawn.pdf", seen + "ET", "null"));
        kwpw_page *drawn = ops->load_page(doc, 1);
        kwpw_pixmap *pixels = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(drawn, &pixels), KWPW_OK);
        const int width = ops->pixmap_get_width(pixels), height = ops->pixmap_get_height(pixels);
        std::string gray;
        // The page just drawn becomes the scan. Black letters on white have equal colours, so the
        // first of the four bytes of a pixel serves as its gray, and the picture gets the width
        // and height of the pixmap.
        for (int i = 0; i < width * height; ++i)
            gray += char(ops->pixmap_get_samples(pixels)[4 * i]);
        ops->drop_pixmap(doc, pixels);
        ops->drop_page(drawn);
        // The mask of these tests covers the first two lines.
        openMasked(page("scan.pdf", "q 142 0 0 142 0 0 cm /S Do Q " + unseen + "ET",
                       pdfStream("/Subtype/Image/ColorSpace/DeviceGray/BitsPerComponent 8/Width "
                               + std::to_string(width) + "/Height " + std::to_string(height),
                           gray)),
            KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/scan_out.pdf";
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1", 0), KWPW_OK);
        // "quinque" lies below the mask with either shift. It is kept only where the unseen text
        // agrees with what the scan shows; once they disagree, even lines far from the mask are no
        // longer believed.
        EXPECT_EQ(has(textOfFile(target), "quinque"), !shift);
        EXPECT_FALSE(has(textOfFile(target), "secret"));
    }
}

// Letters below each other are read in their order, here and by programs that look for lines.
TEST_F(Masks, LeaveUprightTextInOnePiece)
{
    // Two columns of four letters, the right one first, starting at y = 95 and running down. The
    // mask ends near 99, so none of them is covered and all eight have to come through. The
    // encoding ending in V makes the font write downwards.
    openMasked(writeFile("upright.pdf",
                   revisedPdf(readFile(PdfFile({ "" }, 50, 50).name),
                       { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>" },
                           { 4,
                               pdfStream("",
                                   "BT /F 10 Tf 120 95 Td <767d65e54f9d5c71> Tj -30 0 Td <9ec46cb351656d77> "
                                   "Tj ET") },
                           { 5,
                               "<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UTF16-V"
                               "/DescendantFonts[6 0 R]>>" },
                           { 6,
                               "<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo"
                               "<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>/FontDescriptor 7 0 R>>" },
                           { 7,
                               "<</Type/FontDescriptor/FontName/STSong-Light/Flags 4/FontBBox[0 -200 1000 "
                               "900]/ItalicAngle 0/Ascent 900/Descent -200/CapHeight 700/StemV 80>>" } })),
        KWPW_ANNOT_SCREEN_MASK);
    const std::string target = testFolder() + "/upright_out.pdf";
    ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1", 0), KWPW_OK);
    EXPECT_EQ(textOfFile(target), "白日依山黄河入海");
    // Each column has to be found as one string: feff, the mark for UTF-16, and then the codes of
    // its four letters. If the copy wrote them letter by letter, neither would be there.
    for (const char *column : { "<feff767d65e54f9d5c71>", "<feff9ec46cb351656d77>" })
        EXPECT_NE(contentOf(target).find(column), std::string::npos) << column;
}

// Some put all that a scan says into its margin, where a copy must not repeat what is covered.
TEST_F(Masks, TakeTheGrainOfAScanForNoLetters)
{
    // Light grays between 180 and 229, far from black. They are computed from a fixed start with
    // unsigned numbers that may wrap, so the picture is the same in every run.
    std::vector<int> grays; // of paper
    for (unsigned i = 0, next = 7; i < 997; ++i, next = next * 1103515245 + 12345)
        grays.insert(grays.end(), 3, 180 + int(next >> 16) % 50);
    // Both words lie under the scan and below the mask, which covers nothing but grain. At
    // "public" a dark bar from 40 to 42 mm crosses the height of its letters, whose baseline is at
    // 43, so something is to be seen there. At "secret" there is only grain.
    PackageBuilder package;
    package.size = "0 0 90 50";
    package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>";
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" Type=\"Image\"><ofd:MediaFile>a.png"
              "</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
    package.part("Doc_0/a.png", rgbPicture(180, 100, grays));
    package.page(line(8, 25, "secret") + line(9, 37, "public")
        + "<ofd:ImageObject ID=\"10\" Boundary=\"0 0 90 50\" CTM=\"90 0 0 50 0 0\" ResourceID=\"7\"/>"
          "<ofd:PathObject ID=\"11\" Boundary=\"0 40 90 2\" Fill=\"true\"><ofd:AbbreviatedData>"
          "M 0 0 L 90 0 L 90 2 L 0 2 C</ofd:AbbreviatedData></ofd:PathObject>");
    openMasked(package.file("grain.ofd"), KWPW_ANNOT_SCREEN_MASK);
    const std::string target = testFolder() + "/grain.ofd";
    ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "ofd", 1, "1", 0), KWPW_OK);
    const std::string text = textOfFile(target);
    // The unseen word with nothing but grain in its place may repeat what is covered and goes; the
    // one that has something drawn in its place stays.
    EXPECT_TRUE(has(text, "public") && !has(text, "secret")) << text;
}

// A font of all Chinese letters has some that reach far. The mask may graze the second text.
TEST_F(Masks, LeaveTheNextLineOfALargeFont)
{
    // The mask ends at 15 mm. A box that starts at 16 is clear of it; one that starts at 13
    // reaches 2 mm under it, though its baseline at 19 leaves the letters almost entirely free.
    // Both have to be kept.
    for (const int top : { 16, 13 }) {
        PackageBuilder package;
        package.size = "0 0 50 50";
        package.page(line(8, 5, "secret") + line(9, top, "公开"));
        openMasked(package.file("chinese.ofd"), KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/chinese.pdf", words = testFolder() + "/chinese.txt";
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1", 0), KWPW_OK);
        EXPECT_EQ(textOfFile(target), "公开") << top;
        ASSERT_EQ(ops->document_convert_range(doc, words.c_str(), "txt", 1, "1", 0), KWPW_OK);
        // The text file is compared as a whole, so nothing may be left of the covered line, not
        // even an empty one.
        EXPECT_EQ(readFile(words), "公开\n") << top;
    }
}

// What a masked copy says of a page whose letters have this font. `map`: of its codes, behind their range.
class MaskedFont : public Masks {
protected:
    // Builds a page with `drawing` in the font, masks it and reads the text of the copy. The
    // drawing begins at y = 120, under the mask, and has to step down by 80 to get clear of it.
    // `font` holds the entries behind "/Type/Font", and object 7 is a glyph procedure, a plain
    // box, for fonts whose letters are drawings.
    std::string textOfCopy(const std::string &drawing, const std::string &font, const std::string &map)
    {
        const std::string codes = "1 begincodespacerange<00><ff>endcodespacerange ";
        const std::string source = writeFile("font.pdf",
            revisedPdf(readFile(PdfFile({ "" }, 142, 142).name),
                { { 3,
                      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 142 142]/Contents 4 0 R"
                      "/Resources<</Font<</F 5 0 R>>>>>>" },
                    { 4, pdfStream("", "BT /F 10 Tf 9 120 Td " + drawing + " ET") },
                    { 5, "<</Type/Font" + font + "/ToUnicode 6 0 R>>" },
                    { 6, pdfStream("", codes + map + " endcmap") },
                    { 7, pdfStream("", "1 0 0 0 1 1 d1 0 0 .9 .7 re f") } }));
        openMasked(source, KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/copy.pdf";
        // EXPECT because the method returns a string, which ASSERT does not allow. After a failure
        // the checks of the caller go on with what can be read.
        EXPECT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1", 0), KWPW_OK);
        return textOfFile(target);
    }
};

// Programs that read scans write all letters with one glyph that nobody sees.
TEST_F(MaskedFont, KeepsLettersApartThatShareAGlyph)
{
    // All 26 codes from 97 on get the one glyph name "x", so only the map to letters tells them
    // apart.
    std::string names;
    for (char letter = 'a'; letter <= 'z'; ++letter)
        names += "/x";
    // The map leads codes a to y to themselves and z to fb03, the ligature of "ffi". So "ozce"
    // reads as o, ffi, c and e, which is "office". A copy that went by the glyphs could tell
    // neither word.
    const std::string text = textOfCopy("(secret) Tj 0 -80 Td (public ozce) Tj",
        "/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[97" + names + "]>>",
        "2 beginbfrange<61><79><0061><7a><7a><fb03>endbfrange");
    EXPECT_TRUE(has(text, "public") && has(text, "office")) << text;
    EXPECT_FALSE(has(text, "secret")) << text;
}

// Browsers draw bold letters so that the font has none of.
TEST_F(MaskedFont, KeepsTheLettersThatADrawingStandsFor)
{
    // All three codes draw the same glyph, but stand for two Arabic letters, two Tibetan ones and
    // the ligature "ffi". The "c" is drawn twice, once under the mask and once below it at y = 20,
    // and the free one has to keep its meaning.
    const std::string text = textOfCopy("(c) Tj 0 -80 Td (a) Tj 0 -20 Td (bc) Tj",
        "/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 99/Widths[1 1 1]"
        "/Encoding<</Differences[97/a/a/a]>>/CharProcs<</a 7 0 R>>",
        "3 beginbfchar<61><06440627><62><0f660f92><63><fb03>endbfchar");
    EXPECT_TRUE(has(text, "\u0644\u0627") && has(text, "\u0f66\u0f92") && has(text, "ffi")) << text;
}

// Where a picture is covered nobody knows what it says: of titles and remarks only what can be read beside
// the masks goes along, and no attachment.
TEST_F(Masks, LeaveTheTitlesThatStandBesideThem)
{
    // A single light pixel is stretched over the page as its scan. The page says "Find ings" with
    // a gap, which still has to be taken for the title "Findings". The word "person" stands in a
    // title, a remark and an attached file, but nowhere in the readable text.
    const std::string source = writeFile("titled.pdf",
        revisedPdf(
            readFile(
                PdfFile({ "" }, 50, 50, "/Outlines 7 0 R/Names<</EmbeddedFiles<</Names[(a)11 0 R]>>>>").name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/Contents 4 0 R"
                  "/Resources<</Font<</F 5 0 R>>/XObject<</X 6 0 R>>>>/Annots[10 0 R]>>" },
                { 4,
                    pdfStream("",
                        "q 142 0 0 142 0 0 cm /X Do Q "
                        "BT /F 10 Tf 9 120 Td (secret) Tj 0 -80 Td (Find ings) Tj ET") },
                { 5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" },
                { 6,
                    pdfStream(
                        "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\xee") },
                { 7, "<</Type/Outlines/First 8 0 R/Last 9 0 R/Count 2>>" },
                { 8, "<</Title(Findings)/Parent 7 0 R/Next 9 0 R/Dest[3 0 R/Fit]>>" },
                { 9, "<</Title(person)/Parent 7 0 R/Prev 8 0 R/Dest[3 0 R/Fit]>>" },
                { 10, "<</Type/Annot/Subtype/Text/Rect[90 20 100 30]/Contents(person)/F 4>>" },
                { 11, "<</Type/Filespec/F(a.txt)/UF(a.txt)/EF<</F 12 0 R>>>>" },
                { 12, pdfStream("/Type/EmbeddedFile", "person") } }));
    for (const std::string format : { "pdf", "ofd" }) {
        openMasked(source, KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/titles." + format;
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, "1", 0), KWPW_OK);
        const std::string content = contentOf(target);
        // The first search makes sure that titles go along at all, so that the missing "person" is
        // not just an outline left out.
        EXPECT_NE(content.find("Findings"), std::string::npos) << format;
        EXPECT_EQ(content.find("person"), std::string::npos) << format;
    }
}

// Two parts of an outline, the first with a masked line, as text or on a scan. Who covers words that others
// write, too, must not empty their remarks.
TEST_F(Masks, TakeNoMoreFromRemarksThanTheyCover)
{
    // Expected remarks and titles of both pages. With text alone only the covered word is starred,
    // one star for each letter and whatever its case: "ask Secret first" becomes "ask ******
    // first". With a picture on the first page nobody knows what is covered, so every word of its
    // remark and title goes. The second page has no mask and keeps "12 pages, public" and "Part
    // 12", although "pages" and "12" stand in the covered line.
    const struct {
        const char *picture, *remarks, *titles;
    } documents[] = { { "", "ask ****** first|12 pages, public|", "a ******|Part 12|" },
        { "/X Do ", "*** ****** *****|12 pages, public|", "* ******|Part 12|" } };
    for (const auto &document : documents) {
        const std::string font = "/Resources<</Font<</F 7 0 R>>/XObject<</X 8 0 R>>>>/Contents ";
        const auto remark = [](const char *text) {
            return std::string("<</Type/Annot/Subtype/Text/Rect[90 20 100 30]/F 4/Contents(") + text + ")>>";
        };
        const std::string source = writeFile("remarks.pdf",
            revisedPdf(readFile(PdfFile({ "", "" }, 50, 50, "/Outlines 9 0 R").name),
                { { 3, "<</Type/Page/Parent 2 0 R" + font + "4 0 R/Annots[12 0 R]>>" },
                    { 4,
                        pdfStream("",
                            "q 142 0 0 142 0 0 cm " + std::string(document.picture)
                                + "Q BT /F 10 Tf 9 120 Td (pages: secret, 12) Tj ET") },
                    { 5, "<</Type/Page/Parent 2 0 R" + font + "6 0 R/Annots[13 0 R]>>" },
                    { 6, pdfStream("", "BT /F 10 Tf 9 40 Td (public pages) Tj ET") },
                    { 7, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" },
                    { 8,
                        pdfStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray",
                            "\xee") },
                    { 9, "<</Type/Outlines/First 10 0 R/Last 11 0 R/Count 2>>" },
                    { 10, "<</Title(a secret)/Parent 9 0 R/Next 11 0 R/Dest[3 0 R/Fit]>>" },
                    { 11, "<</Title(Part 12)/Parent 9 0 R/Prev 10 0 R/Dest[5 0 R/Fit]>>" },
                    { 12, remark("ask Secret first") }, { 13, remark("12 pages, public") } }));
        for (const std::string format : { "pdf", "ofd" }) {
            // format is a std::string, so the sum is one too, although `picture` is a plain
            // pointer.
            SCOPED_TRACE(document.picture + format);
            openMasked(source, KWPW_ANNOT_SCREEN_MASK);
            const std::string target = testFolder() + "/out." + format;
            ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, "1-2", 0), KWPW_OK);
            open(target);
            std::string remarks;
            for (int number : { 1, 2 }) {
                kwpw_page *page = ops->load_page(doc, number);
                for (kwpw_annot *annot = ops->page_first_annot(page); annot; annot = ops->annot_next(annot))
                    if (const char *remark = ops->annot_get_remark(annot))
                        remarks += *remark ? remark + std::string("|") : ""; // the mask says nothing
                ops->drop_page(page);
            }
            EXPECT_EQ(remarks, document.remarks);
            EXPECT_EQ(titlesOf(target), document.titles);
        }
    }
}

// A name stands among other words, and a title says something else of it. What can be read beside the masks
// is no secret, but it has to be all of the name or number. Often one letter of a name is covered, no more.
TEST_F(Masks, CoverEachWordOfTheirLine)
{
    // The line with "8123" starts at -1 so that it lies under the mask as well. The letter 赵
    // starts at 40 mm and 敏 at 45, where the mask ends; in "Jonas" only the "s" starts at 45. The
    // last line, at 25, is free and holds parts of the covered names, but none of them whole.
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.page(line(8, 5, "姓名王小明Li Mei病历") + line(10, -1, "8123")
        + "<ofd:TextObject ID=\"11\" Boundary=\"40 5 10 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\" "
          "DeltaX=\"5\">赵敏</ofd:TextCode></ofd:TextObject>"
          "<ofd:TextObject ID=\"12\" Boundary=\"25 5 25 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\" "
          "DeltaX=\"g 4 5\">Jonas</ofd:TextCode></ofd:TextObject>"
        + line(9, 25, "出院病历 张小明 王小红 48123"));
    // The entries are collected first and wrapped in their element afterwards.
    for (const char *title :
        { "王小明出院小结", "LI ＭＥＩ", "病历目录", "13981234567", "赵敏", "赵州", "Jonas" })
        package.documentTail += std::string("<ofd:OutlineElem Title=\"") + title + "\"/>";
    package.documentTail = "<ofd:Outlines>" + package.documentTail + "</ofd:Outlines>";
    for (const std::string format : { "pdf", "ofd" }) {
        openMasked(package.file("named.ofd"), KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/named." + format;
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, "1", 0), KWPW_OK);
        // 王小明 goes although 张小明 and 王小红 can be read, as neither is the whole name. Case and full
        // width make no difference for "LI ＭＥＩ". 病历 is free in the last line and stays. 8123 is
        // starred within the longer number, since the free 48123 is another one. A half covered
        // name loses just its covered letters, giving *敏 and ****s, while 赵州 merely shares one
        // letter and stays.
        EXPECT_EQ(titlesOf(target), "***出院小结|** ***|病历目录|139****4567|*敏|赵州|****s|") << format;
    }
}

// Files hold letters as they look, and in the order in which they are drawn.
TEST_F(Masks, CoverNamesThatAreReadFromTheRight)
{
    // The seven codes a to g give shapes of Arabic letters in the order of drawing, from the left.
    // Read from the right they are the eight letters that the first title begins with, as fefc is
    // one shape for two of them. 2f06 and 2f4a are radicals that look like 二 and 木, which the
    // third title writes with their ordinary codes.
    const std::string map
        = "1 begincodespacerange<00><ff>endcodespacerange 10 beginbfchar<61><fefc><62><fedf><63><fbd8><64>"
          "<feaa><65><fe91><66><fe8e><67><fe8b><68><738b><69><2f06><6a><2f4a>endbfchar endcmap",
        entry = "/Parent 7 0 R/Dest[3 0 R/Fit]>>";
    const std::string source = writeFile("right.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 142, 142, "/Outlines 7 0 R").name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 142 142]/Contents 4 0 R/Resources<</Font<</F 5 0 "
                  "R>>>>>>" },
                { 4, pdfStream("", "BT /F 10 Tf 9 120 Td (abcdefg hij) Tj ET") },
                { 5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R>>" },
                { 6, pdfStream("", map) }, { 7, "<</Type/Outlines/First 8 0 R/Last 11 0 R/Count 4>>" },
                { 8,
                    "<</Title<feff062606270628062f06c7064406440627002006420627063306490645>/Next 9 0 R"
                        + entry },
                { 9, "<</Title<feff06c7064406440627>/Next 10 0 R" + entry },
                { 10, "<</Title<feff738b4e8c67285c0f7ed3>/Next 11 0 R" + entry },
                { 11, "<</Title(public)" + entry } }));
    for (const std::string format : { "pdf", "ofd" }) {
        openMasked(source, KWPW_ANNOT_SCREEN_MASK);
        const std::string target = testFolder() + "/right_out." + format;
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, "1", 0), KWPW_OK);
        // The second title is only the end of the covered word and is starred, too. 王二木 is
        // recognised despite the radicals. The second word of the first title, 小结 and "public" are
        // not on the page under the mask and stay.
        EXPECT_EQ(titlesOf(target), "******** قاسىم|****|***小结|public|") << format;
    }
}

// Nobody knows what a mask on a scan covers: it may be what the titles say that stand for its page.
TEST_F(Masks, LeaveTheTitlesOfOtherScans)
{
    // One entry that leads to a page, with its children inside it. Pages have the numbers 100, 200
    // and so on in their order.
    const auto entry = [](const std::string &title, int page, const std::string &below = "") {
        return "<ofd:OutlineElem Title=\"" + title
            + "\"><ofd:Actions><ofd:Action Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"Fit\" PageID=\""
            + std::to_string(page) + "\"/></ofd:Goto></ofd:Action></ofd:Actions>" + below
            + "</ofd:OutlineElem>";
    };
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>";
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile>"
              "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
    package.part("Doc_0/a.png", rgbPicture(50, 50, { 1, 222, 3, 99 }));
    // All five pages are scans. Only the third also has unseen text, the word "read" at 25 mm and
    // so beside the mask.
    for (int page = 0; page < 5; ++page)
        package.page((page == 2 ? line(20, 25, "read", " Fill=\"false\"") : "") + "<ofd:ImageObject ID=\""
            + std::to_string(10 + page)
            + "\" Boundary=\"0 0 50 50\" CTM=\"50 0 0 50 0 0\" ResourceID=\"7\"/>");
    package.documentTail = "<ofd:Outlines>"
        + entry(
            "archive", 100, entry("one", 100) + entry("two", 200, entry("read", 300)) + entry("three", 400))
        + entry("index", 500) + "</ofd:Outlines>";
    // The mask lies on the third page, number 300.
    openMasked(package.file("scans.ofd"), KWPW_ANNOT_SCREEN_MASK, 3);
    const std::string target = testFolder() + "/scans.pdf";
    ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1-5", 0), KWPW_OK);
    // An entry stands for the pages from its own up to the next entry that is not below it.
    // "archive" reaches from page 1 to "index" on 5, and "two" from page 2 to "three" on 4; both
    // include the masked page 3 and are starred. "one" ends before it, "three" and "index" begin
    // after it. "read" leads to page 3 itself, but the word can be read beside the mask.
    EXPECT_EQ(titlesOf(target), "*******|one|***|read|three|index|");
}

// However it lies.
TEST_F(Masks, LeaveTheirPageAsItLooked)
{
    // Copies the samples, since they go with the pixmap. The copies can then be compared although
    // the documents are opened one after the other.
    const auto pixels = [this](kwpw_document *of) {
        kwpw_page *page = ops->load_page(of, 1);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const unsigned char *samples = ops->pixmap_get_samples(pixmap);
        const size_t size = size_t(ops->pixmap_get_width(pixmap) * ops->pixmap_get_height(pixmap) * 4);
        const std::string copy(samples, samples + size);
        ops->drop_pixmap(of, pixmap);
        ops->drop_page(page);
        return copy;
    };
    // One font of this machine stands in for two that the file lacks, each with letters of its own width.
    const auto font = [](const char *name, int width) {
        std::string widths;
        // 95 widths for the codes 32 to 126, all the same, as FirstChar and LastChar demand.
        for (int i = 0; i < 95; ++i)
            widths += std::to_string(width) + " ";
        return std::string("<</Type/Font/Subtype/TrueType/FirstChar 32/LastChar 126/BaseFont/") + name
            + "/Widths[" + widths
            + "]/FontDescriptor<</Type/FontDescriptor/Flags 32/FontBBox[0 -200 999 900]/FontName/" + name
            + ">>>>";
    };
    const std::string others = writeFile("others.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 50, 50).name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R/G 6 0 R>>>>>>" },
                { 4,
                    pdfStream(
                        "", "BT /F 9 Tf 5 60 Td (minimal words) Tj /G 9 Tf 0 -30 Td (minimal words) Tj ET") },
                { 5, font("Narrower", 400) }, { 6, font("Broader", 700) } }));
    // The entries go into the dictionary of the first page and turn, crop or enlarge it; "fonts"
    // is no entry but picks the file with the two fonts.
    for (const std::string page : { "", "/Rotate 90", "/CropBox[20 30 140 142]", "/UserUnit 2", "fonts" }) {
        SCOPED_TRACE(page);
        openMasked(page == "fonts" ? others : secretPdf(page), KWPW_ANNOT_SCREEN_MASK);
        // The masked page has to be drawn before the copy is opened, as that replaces `doc`.
        const std::string target = testFolder() + "/cut.pdf", before = pixels(doc);
        ASSERT_EQ(ops->document_convert_range(doc, target.c_str(), "pdf", 1, "1", 0), KWPW_OK);
        open(target);
        const std::string after = pixels(doc);
        // The copy must have the same number of samples first, or the loop below would compare
        // different places or read past the end.
        ASSERT_EQ(after.size(), before.size());
        // Here a count of samples that differ clearly, not the file of the same name above. The
        // casts matter, as char may be signed: 127 and 128 would then seem 255 apart.
        size_t others = 0;
        for (size_t i = 0; i < after.size(); ++i)
            others += std::abs(int((unsigned char)after[i]) - int((unsigned char)before[i])) > 99;
        // For a page of 189 by 189 pixels this allows about 71 of 142884 samples, fewer than 20
        // pixels, so slight differences in smoothing pass.
        EXPECT_LT(others, after.size() / 2000); // a letter that was cut off would show
    }
}
