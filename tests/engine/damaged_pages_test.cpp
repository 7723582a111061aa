// A page that cannot be read passes for a blank one nowhere, and takes no other page with it.
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

namespace {

using Objects = std::vector<std::string>; // their bodies, numbered from 1

// Without a table of places, so that it is repaired on opening; or with one.
std::string pdfOf(const Objects &objects, bool table)
{
    // The entry for object 0, which heads the list of free objects. Each entry has to be 20 bytes
    // long, since readers compute where to find the one they want.
    std::string text = "%PDF-1.7\n", places = "0000000000 65535 f \n";
    for (size_t i = 0; i < objects.size(); ++i) {
        char place[24];
        // An empty body makes a lost object: it keeps its number, is listed as free and gets no
        // text. The size of the text so far is where the next object starts, so the first one is
        // at 9, right behind the header line.
        snprintf(place, sizeof place, "%010zu 00000 %c \n", text.size(), objects[i].empty() ? 'f' : 'n');
        places += place;
        if (!objects[i].empty())
            text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    // Size counts object 0 as well. Without a table, startxref names place 7, which is the last
    // digit of "%PDF-1.7", so no table can be read there and the repair has to search for the
    // objects.
    const std::string size = std::to_string(objects.size() + 1), start = std::to_string(text.size());
    return text + (table ? "xref\n0 " + size + "\n" + places : "") + "trailer<</Root 1 0 R/Size " + size
        + ">>\nstartxref\n" + (table ? start : "7") + "\n%%EOF\n";
}

// Length is true here. A case that needs a wrong one writes its dictionary itself. An empty head
// means that the bytes are stored as they are.
std::string stream(const std::string &bytes, const std::string &head = "/Filter/FlateDecode")
{
    return "<<" + head + "/Length " + std::to_string(bytes.size()) + ">>stream\n" + bytes + "\nendstream";
}

// Three pages, each filled with one colour. Objects 4 to 6 are the pages, 7 to 9 their contents.
Objects threePages()
{
    // Object n is at index n - 1, so page 2 is objects[4] and its content objects[7]. Object 3 is
    // spare, and tests put their trouble there. The size of the pages comes from their parent.
    Objects objects = { "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count 3/Kids[4 0 R 5 0 R 6 0 R]/MediaBox[0 0 99 99]>>", "null" };
    for (const char *content : { "7", "8", "9" })
        objects.push_back(
            "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents " + std::string(content) + " 0 R>>");
    for (const char *colour : { "1 0 0", "0 1 0", "0 0 1" })
        objects.push_back(stream(colour + std::string(" rg 0 0 999 999 re f"), ""));
    return objects;
}

class DamagedPages : public TableTest {
protected:
    // One entry a page, so the undamaged document gives "rgb". The letter b stands for whatever is
    // none of the colours named before it, not just for blue.
    std::string colours() // of all pages; "-" for one that cannot be read
    {
        std::string all;
        for (int number = 1; number <= ops->count_pages(doc); ++number) {
            kwpw_page *page = ops->load_page(doc, number);
            const std::string one = page ? colour(page, 5, 5) : "";
            ops->drop_page(page);
            all += one.empty()    ? "-"
                : one == "ffffff" ? "white"
                : one == "ff0000" ? "r"
                : one == "00ff00" ? "g"
                                  : "b";
        }
        return all;
    }
    // Changes page 1, which adds something new to the document. Tests call it before saving, to
    // see that new objects do not take the numbers of lost ones.
    int comment()
    {
        kwpw_page *page = ops->load_page(doc, 1);
        const int result = ops->annot_notify(ops->page_create_annot(page, 4));
        ops->drop_page(page);
        return result;
    }
    // From here on doc is the saved file. A failed ASSERT leaves only this function, not the test
    // that called it.
    void saveAndOpen()
    {
        const std::string saved = testFolder() + "/saved.pdf";
        ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
        open(saved);
    }
    void openBytes(const std::string &name, const std::string &bytes) { open(writeFile(name, bytes)); }
    // The text belongs to the engine and goes back through its own free, so it is copied first. No
    // text gives an empty string.
    std::string reason(kwpw_result code)
    {
        char *text = ops->error_message(doc, code);
        const std::string copy = text ? text : "";
        ops->free(text);
        return copy;
    }
    // That no road out takes page 2, and none touches its target.
    void expectRefused(const std::string &what, const std::vector<const char *> &formats)
    {
        // Goes through text, printing, sheets and conversion in turn. With an empty list of
        // formats the last part is left out.
        kwpw_page *page = ops->load_page(doc, 2);
        kwpw_text *text = nullptr;
        EXPECT_NE(ops->page_load_text(page, &text), KWPW_OK) << what;
        ops->drop_page(page);
        EXPECT_EQ(ops->get_page_print_pixmap(doc, 2, 0, nullptr, 0x10f, 96, 96, 0, nullptr, 0), nullptr)
            << what;
        const float area[] = { 0, 0, 132, 132 };
        kwpw_sheets *sheets = ops->new_sheets(doc, (testFolder() + "/sheets.pdf").c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 99, 99), KWPW_OK);
        // Page 1 goes onto the same sheets first, so that the refusal of page 2 is due to that
        // page and not to the sheets or the measures.
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, area, area, 0x10f, 300), KWPW_OK) << what;
        EXPECT_NE(ops->sheets_add_page(sheets, 2, 0, area, area, 0x10f, 300), KWPW_OK) << what;
        ops->sheets_end(sheets, 0);
        // Page 1 is readable and is asked for too, but the conversion must be all or nothing: the
        // old bytes of the target survive, and the message names page 2, not just that something
        // failed.
        for (const std::string format : formats) {
            const std::string file = writeFile("target." + format, "old");
            const kwpw_result result = ops->document_convert_range(
                doc, file.c_str(), format.c_str(), 1, "1,2", 0);
            EXPECT_EQ(result, KWPW_PAGE_UNREADABLE) << what << " as " << format;
            EXPECT_EQ(reason(result), "第2页无法读取") << what << " as " << format;
            EXPECT_EQ(readFile(file), "old");
        }
    }
};

} // namespace

// Also what is slightly wrong shows as in every other program.
TEST_F(DamagedPages, OfPdfDocumentsAreToldFromBlankOnes)
{
    // The green comes first, so a reader that gives up at a later damage has already painted it.
    // The 300 lines after it are neither filled nor stroked and change no pixel. Their scattered
    // numbers (919, 676 and so on) keep the packed stream long enough to be damaged in several
    // places.
    std::string text = "0 1 0 rg 0 0 999 999 re f";
    for (int i = 0; i < 300; ++i)
        text += " " + std::to_string(i * i * 7919 % 1000) + " 5 m 7 7 l";
    const std::string whole = packed(text);
    // Inverting makes sure that each of the nine bytes really changes, whatever it was.
    std::string broken = whole;
    for (size_t i = whole.size() / 2; i < whole.size() / 2 + 9; ++i)
        broken[i] = char(~broken[i]);
    const std::string form = "/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Filter/FlateDecode";
    // A letter or "white" is what page 2 must show, with a conversion that reports nothing. "told"
    // is green as well, but the conversion says that something is missing. "-" is refused
    // everywhere, and "copied" everywhere except in PDF. What counts is whether content was lost:
    // a reference to the null object 3 is harmless beside a good stream, while one to object 77,
    // which does not exist, or to a broken stream makes the page unreadable.
    const struct {
        const char *what, *shown;
        std::string contents, stream; // of page 2; object 8
    } cases[] = {
        { "whole", "g", "8 0 R", stream(whole) },
        { "without its checksum", "g", "8 0 R", stream(whole.substr(0, whole.size() - 4)) },
        { "with a wrong checksum", "told", "8 0 R", stream(whole.substr(0, whole.size() - 4) + "abcd") },
        { "without its last bytes", "told", "8 0 R", stream(whole.substr(0, whole.size() - 20)) },
        { "with a wrong length", "g", "8 0 R",
            "<</Filter/FlateDecode/Length 5>>stream\n" + whole + "\nendstream" },
        { "ending within an operator", "g", "8 0 R", stream(packed(text + " BT (abc")) },
        { "blank, with an unknown word", "white", "8 0 R", stream("q xyz Q", "") },
        { "blank, with nothing packed", "white", "8 0 R", stream(packed("")) },
        { "beside one that somebody took away", "g", "[8 0 R 3 0 R]", stream(whole) },
        { "behind a picture without a size", "g", "10 0 R", stream("", "/Subtype/Image/Width 0/Height 9") },
        { "with a form that has no content", "b", "9 0 R", "<</Type/XObject/Subtype/Form/BBox[0 0 99 99]>>" },
        { "behind a picture that cannot be loaded", "g", "10 0 R",
            stream("no picture", "/Subtype/Image/Width 9/Height 9/Filter/JPXDecode") },
        { "broken in the middle", "-", "8 0 R", stream(broken) },
        { "overwritten with zeros", "-", "8 0 R", stream(std::string(whole.size(), 0)) },
        { "with the wrong filter", "-", "8 0 R", stream(whole, "/Filter/DCTDecode") },
        { "without its filter", "copied", "8 0 R", stream(whole, "") },
        { "cut off before anything can be read", "-", "8 0 R", stream(whole.substr(0, 40)) },
        { "missing", "-", "77 0 R", stream(whole) },
        { "with a missing picture and nothing else", "copied", "8 0 R", stream("/Picture Do", "") },
        { "with a broken part", "-", "[9 0 R 8 0 R]", stream(broken) },
        { "with a broken form", "copied", "9 0 R", stream(broken, form) },
    };
    for (const auto &test : cases) {
        // Object 8 has two roles: it is the content of page 2 where the case says "8 0 R", and the
        // resource /Form where the content is in object 9 or 10.
        Objects objects = threePages();
        objects[4] = "<</Type/Page/Parent 2 0 R/Resources<</XObject<</Form 8 0 R>>>>/Contents "
            + test.contents + ">>";
        objects[7] = test.stream;
        // Object 9 is the content of page 3 too, and that page has no resource named Form. It has
        // to stay blue all the same, since it has painted something before the name that leads
        // nowhere.
        if (objects[7].find("/Form/") != std::string::npos)
            objects[8] = stream("0 0 1 rg 0 0 999 999 re f /Form Do", "");
        // Becomes object 10, for pictures: it draws object 8 first and the green after it, so
        // green proves that reading went on behind the picture.
        objects.push_back(stream("/Form Do " + text, ""));
        openBytes("content.pdf", pdfOf(objects, true));
        const bool told = !strcmp(test.shown, "told");
        const std::string shown = told ? "g" : test.shown;
        const bool copied = shown == "copied"; // into other PDF files, where it is as unreadable
        EXPECT_EQ(colours(), "r" + (copied ? "-" : shown) + "b") << test.what;
        if (copied)
            expectRefused(test.what, { "ofd", "png", "txt" });
        else if (shown == "-")
            expectRefused(test.what, { "pdf", "ofd", "png", "txt" });
        else
            EXPECT_EQ(ops->document_convert(doc, (testFolder() + "/good.ofd").c_str(), "ofd", 1),
                told ? KWPW_INCOMPLETE : KWPW_OK)
                << test.what;
    }
}

// Other programs show the pages behind a lost one, too, and the lost one does not become a blank one.
TEST_F(DamagedPages, AreNoneWhoseStampIsBroken)
{
    // Only the appearance of the stamp, object 11, cannot be unpacked. The page below it is sound,
    // so it is shown and converted, and the result merely says that something is missing.
    Objects objects = threePages();
    objects[4] = "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 8 0 R/Annots[10 0 R]>>";
    objects.push_back("<</Type/Annot/Subtype/Stamp/Rect[50 50 90 90]/F 4/AP<</N 11 0 R>>>>");
    objects.push_back(
        stream("nothing packed", "/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Filter/FlateDecode"));
    openBytes("stamp.pdf", pdfOf(objects, true));
    EXPECT_EQ(colours(), "rgb");
    const std::string file = testFolder() + "/stamp.ofd";
    EXPECT_EQ(ops->document_convert_range(doc, file.c_str(), "ofd", 1, "1-3", 0), KWPW_INCOMPLETE);
}

// Some programs let pages name the catalogue as their parent. All others find them from above.
TEST_F(DamagedPages, AreNoneWhoseParentIsWrong)
{
    // Page 1 carries its own MediaBox because the catalogue, which it names as parent, has none to
    // inherit. The list of kids still leads to it.
    Objects objects = threePages();
    objects[3] = "<</Type/Page/Parent 1 0 R/MediaBox[0 0 99 99]/Resources<<>>/Contents 7 0 R/Annots["
                 "<</Subtype/Link/Rect[5 5 9 9]/A<</S/URI/URI(http://a.cn)>>>>]>>";
    openBytes("parent.pdf", pdfOf(objects, true));
    for (const char *format : { "ofd", "pdf" }) {
        const std::string file = testFolder() + "/parent." + format;
        EXPECT_EQ(ops->document_convert_range(doc, file.c_str(), format, 1, "1", 0), KWPW_OK) << format;
    }
    EXPECT_EQ(colours(), "rgb");
}

TEST_F(DamagedPages, AreAllThatIsMissingWhenTheDocumentIsSaved)
{
    // Losing object 8 loses the content of page 2, losing 9 that of page 3. Object 9 is also the
    // highest number, the one that a new object would most easily get if numbers were counted from
    // what was found.
    const struct {
        const char *what, *shown;
        int lost; // object
    } cases[] = { { "page", "r-b", 5 }, { "content", "r-b", 8 }, { "last object", "rg-", 9 } };
    for (const auto &test : cases)
        for (const bool table : { false, true }) {
            Objects objects = threePages();
            objects[size_t(test.lost) - 1].clear();
            openBytes("lost.pdf", pdfOf(objects, table));
            ASSERT_EQ(colours(), test.shown) << test.what;
            // The new comment must get a number of its own. Were it given the lost one, the page
            // would point to it and turn from "-" into a blank page.
            EXPECT_EQ(comment(), KWPW_OK);
            EXPECT_EQ(colours(), test.shown) << test.what << ": a new object is taken for the lost one";
            saveAndOpen();
            EXPECT_EQ(colours(), test.shown) << test.what;
            if (!table) { // then it was written anew
                EXPECT_EQ(readFile(testFolder() + "/saved.pdf").find("null"), std::string::npos)
                    << "most programs stop there";
            }
        }
}

// A repaired document is written anew, and goes on being used.
TEST_F(DamagedPages, AreAllThatIsMissingAfterTheSecondSave)
{
    // Filters are undone in the order of their list, so the packed bytes are written as hex
    // digits, and ">" ends them. The parameters may be absent, fewer than the filters or null for
    // each, and all three mean the same.
    std::string digits;
    // As unsigned char, a byte such as 0x9c prints as "9c". A negative char would be widened to
    // ffffff9c, of which only "ff" fits.
    for (const unsigned char byte : packed("0 1 0 rg 0 0 999 999 re f")) {
        char two[3];
        snprintf(two, sizeof two, "%02x", byte);
        digits += two;
    }
    for (const std::string parameters : { "", "/DecodeParms[]", "/DecodeParms[null null]" }) {
        Objects objects = threePages();
        objects[7] = stream(digits + ">", "/Filter[/ASCIIHexDecode/FlateDecode]" + parameters);
        openBytes("digits.pdf", pdfOf(objects, false));
        // The document is not opened again between the saves, so the second one works with what
        // the first has left in memory.
        for (int save = 0; save < 2; ++save) {
            EXPECT_EQ(comment(), KWPW_OK);
            ASSERT_EQ(ops->save_document_as(doc, (testFolder() + "/kept.pdf").c_str()), KWPW_OK)
                << parameters;
            EXPECT_EQ(colours(), "rgb") << parameters;
        }
    }
}

// To a repair, a stream without its end goes on to the end of the next one.
TEST_F(DamagedPages, AreNotLostWithAStreamBeforeThem)
{
    // Object 5 is a stream that no page uses, and right behind it come the page tree (6) and the
    // content of all pages (7). Whoever takes the stream to reach up to the next "endstream" loses
    // both.
    std::string bytes = pdfOf(
        { "<</Type/Catalog/Pages 6 0 R>>", "<</Type/Page/Parent 6 0 R/Contents 7 0 R>>",
            "<</Type/Page/Parent 6 0 R/Contents 7 0 R>>",
            "<</Type/Page/Parent 6 0 R/Contents 7 0 R/Resources 8 0 R>>", stream("nobody shows this", ""),
            "<</Type/Pages/Count 3/Kids[2 0 R 3 0 R 4 0 R]/MediaBox[0 0 99 99]>>",
            stream("0 1 0 rg 0 0 999 999 re f", ""), "<<>>" },
        true);
    // Blanks of the same length replace the word, so the places in the table stay right and the
    // document opens without a repair. Only the missing head of object 8 starts one, after pages 1
    // and 2 have been shown already.
    bytes.replace(bytes.find("endstream"), 9, 9, ' ');
    bytes.replace(bytes.find("8 0 obj"), 7, 7, ' '); // found when page 3 is shown
    openBytes("swallowed.pdf", bytes);
    EXPECT_EQ(colours(), "ggg");
    EXPECT_EQ(comment(), KWPW_OK);
    saveAndOpen();
    EXPECT_EQ(colours(), "ggg");
}

// The table of the last update names itself in place of the one before it, or no place at all.
TEST_F(DamagedPages, AreFoundWithoutTheTableThatListsThem)
{
    // The update brings a new object 7, which makes page 1 blue instead of red. It starts where
    // the old file ended, and its table, right behind it, lists this one object and depends on the
    // older table for all others.
    const std::string old = pdfOf(threePages(), true), content = stream("0 0 1 rg 0 0 999 999 re f", "");
    char place[24];
    snprintf(place, sizeof place, "%010zu 00000 n \n", old.size());
    const std::string updated = old + "7 0 obj\n" + content + "\nendobj\n",
                      start = std::to_string(updated.size());
    // Prev is first the place of this very table, which would be followed in a circle, then an
    // array where a number belongs. The newer object 7 has to win over the older one in both
    // cases.
    for (const std::string &before : { start, "[" + start + "]" }) {
        openBytes("circle.pdf",
            updated + "xref\n7 1\n" + place + "trailer<</Root 1 0 R/Size 10/Prev " + before
                + ">>\nstartxref\n" + start + "\n%%EOF\n");
        EXPECT_EQ(colours(), "bgb") << before; // the first was red
        saveAndOpen();
        EXPECT_EQ(colours(), "bgb") << before;
    }
}

// To a repair, such an object goes on to the end of the file.
TEST_F(DamagedPages, StandBehindAnObjectWithoutEnd)
{
    // The first text opens two brackets and closes one, and the second leaves its array open.
    // Object 3 is used by nobody, but the pages and their contents come after it in the file.
    for (const char *endless : { "<</Title(Draft (2)/A 1>>", "<</A[1 2>>" }) {
        Objects objects = threePages();
        objects[2] = endless;
        openBytes("endless.pdf", pdfOf(objects, false));
        EXPECT_EQ(colours(), "rgb") << endless;
        saveAndOpen();
        EXPECT_EQ(colours(), "rgb") << endless;
    }
}

// The repair ends at a text in an object without "endobj", and knows no page then.
TEST_F(DamagedPages, DoNotKeepOthersFromBeingShownAndSaved)
{
    // Page 3 needs object 3, whose head is wiped out below, so the repair starts only when that
    // page is loaded. It then meets object 10, whose text never ends. The pages must still be
    // found from what was known before.
    Objects objects = threePages();
    objects[5] = "<</Type/Page/Parent 2 0 R/Resources 3 0 R/Contents 9 0 R>>";
    objects.push_back("<</A[(");
    std::string bytes = pdfOf(objects, true);
    bytes.replace(bytes.rfind("endobj"), 6, 6, ' ');
    bytes.replace(bytes.find("3 0 obj"), 7, 7, ' '); // found when page 3 is shown
    openBytes("hopeless.pdf", bytes);
    EXPECT_EQ(comment(), KWPW_OK);
    EXPECT_EQ(colours(), "rgb");
    saveAndOpen();
    EXPECT_EQ(colours(), "rgb");
    // The comment was made before the repair failed, and it has to be in the saved file as well.
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(ops->page_count_annots(page), 1);
    ops->drop_page(page);
}

TEST_F(DamagedPages, AreNotMadeOfWhatSomebodyTookAway)
{
    // The empty body adds object 10 as a free entry, which the second page still names beside its
    // real content. That is what remains of something removed, so the page is whole, before and
    // after saving.
    Objects objects = threePages();
    objects[4] = "<</Type/Page/Parent 2 0 R/Contents[8 0 R 10 0 R]>>";
    objects.emplace_back();
    openBytes("watermark.pdf", pdfOf(objects, true));
    EXPECT_EQ(colours(), "rgb");
    EXPECT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    saveAndOpen();
    EXPECT_EQ(colours(), "gb");
}

TEST_F(DamagedPages, CanBeDeleted)
{
    // The list of kids still names the lost page 2. Deleting has to remove that entry without the
    // page itself being readable.
    for (const bool table : { false, true }) {
        Objects objects = threePages();
        objects[4].clear();
        openBytes("lost.pdf", pdfOf(objects, table));
        EXPECT_EQ(ops->delete_page(doc, 2), KWPW_OK);
        EXPECT_EQ(colours(), "rb");
        saveAndOpen();
        EXPECT_EQ(colours(), "rb");
    }
}

TEST_F(DamagedPages, OfPackagesAreToldFromBlankOnes)
{
    // These pieces are joined into the pages of the cases below. The template (50) and the picture
    // (7) are referred to by number only, so either can be declared and yet be absent from the
    // package.
    const std::string square = "<ofd:PathObject ID=\"9\" Boundary=\"0 0 99 99\" Fill=\"true\"><ofd:FillColor "
                               "Value=\"0 255 0\"/><ofd:AbbreviatedData>M 0 0 L 99 0 L 99 99 L 0 99 C"
                               "</ofd:AbbreviatedData></ofd:PathObject>";
    const std::string picture = "<ofd:ImageObject ID=\"8\" Boundary=\"0 0 99 99\" CTM=\"99 0 0 99 0 0\" "
                                "ResourceID=\"7\"/>";
    const std::string head = PackageBuilder::root("Page"), middle = "<ofd:Template TemplateID=\"50\"/>";
    const std::string body = "<ofd:Content><ofd:Layer ID=\"201\">",
                      end = "</ofd:Layer></ofd:Content></ofd:Page>";
    // The first 33 bytes of a PNG, its signature and the chunk with its size, stay whole, as do
    // the last 12, the end chunk. The picture can thus be recognised, and fails only when its
    // pixels are unpacked.
    std::string damaged = rgbPicture(9, 9, { 0, 255, 0 });
    std::fill(damaged.begin() + 45, damaged.end() - 12, 'x');
    // The words mean the same as for PDF files, except that "copied" now concerns other packages.
    // A lost template makes the page unreadable even if it has a square of its own, while a lost
    // picture beside a square is only reported. A blank in a box without width is nothing and
    // leaves the page white, but a letter there is content that cannot be shown.
    const struct {
        const char *what, *shown;
        std::string page, templatePage, picture;
    } cases[] = {
        { "template", "g", head + middle + body + end, head + body + square + end, "" },
        { "lost template", "-", head + middle + body + square + end, "", "" },
        { "broken template", "-", head + middle + body + square + end, "<ofd:Page><ofd:Con", "" },
        { "picture", "g", head + body + picture + end, "", rgbPicture(9, 9, { 0, 255, 0 }) },
        { "lost picture", "copied", head + body + picture + end, "", "" },
        { "damaged picture", "copied", head + body + picture + end, "", damaged },
        { "lost picture beside others", "told", head + body + picture + square + end, "", "" },
        { "no page", "-", "<a/>", "", "" },
        { "nothing but an empty paragraph", "white",
            head + body
                + "<ofd:TextObject ID=\"9\" Boundary=\"9 9 0 5\" Font=\"3\" Size=\"5\"><ofd:TextCode X=\"0\" "
                  "Y=\"4\"> </ofd:TextCode></ofd:TextObject>"
                + end,
            "", "" },
        { "nothing but a path without data", "white",
            head + body
                + "<ofd:PathObject ID=\"9\" Boundary=\"0 0 99 99\"/><ofd:PathObject ID=\"8\" Boundary=\"0 0 "
                  "0 "
                  "0\"><ofd:AbbreviatedData>M 0 0 C</ofd:AbbreviatedData></ofd:PathObject>"
                + end,
            "", "" },
        { "nothing but a hidden picture that is lost", "white",
            head + body
                + "<ofd:ImageObject ID=\"8\" Boundary=\"0 0 0 9\" ResourceID=\"7\" Visible=\"false\"/>" + end,
            "", "" },
        { "a letter without room", "copied",
            head + body
                + "<ofd:TextObject ID=\"9\" Boundary=\"9 9 0 5\" Font=\"3\" Size=\"5\"><ofd:TextCode X=\"0\" "
                  "Y=\"4\">a</ofd:TextCode></ofd:TextObject>"
                + end,
            "", "" },
    };
    for (const auto &test : cases) {
        // Both pages start out empty. The XML of the case then takes the place of the second one,
        // whose folder is Page_1 as they are numbered from 0.
        PackageBuilder package;
        package.commonData = "<ofd:DocumentRes>DocumentRes.xml</ofd:DocumentRes><ofd:TemplatePage ID=\"50\" "
                             "BaseLoc=\"Template.xml\"/>";
        package.part("Doc_0/DocumentRes.xml",
            PackageBuilder::root("Res")
                + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" Type=\"Image\"><ofd:MediaFile>a.png"
                  "</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
        package.page("").page("").part("Doc_0/Pages/Page_1/Content.xml", test.page);
        // The template is left out only where a page refers to it and the case gives none. The
        // other cases get an empty one, because the package declares it in any case.
        if (!test.templatePage.empty() || test.page.find(middle) == std::string::npos)
            package.part(
                "Doc_0/Template.xml", test.templatePage.empty() ? head + body + end : test.templatePage);
        if (!test.picture.empty())
            package.part("Doc_0/a.png", test.picture);
        open(package.file("damaged.ofd"));
        const bool told = !strcmp(test.shown, "told");
        const std::string shown = told ? "g" : test.shown;
        const bool copied = shown == "copied"; // into other packages, where it is as unreadable
        EXPECT_EQ(colours(), "white" + (copied ? "-" : shown)) << test.what;
        const std::string target = testFolder() + "/taken.";
        // Page 2 is taken alone, so the result is about the damage and not about its neighbour.
        const auto take = [&](const char *format) {
            return ops->document_convert_range(doc, (target + format).c_str(), format, 1, "2", 0);
        };
        // A copy into a package may carry the damage along, but has to say so. For "copied", PDF
        // is refused instead, as nothing of the page could be drawn there.
        const kwpw_result taken = told || copied ? KWPW_INCOMPLETE : KWPW_OK;
        EXPECT_EQ(take("ofd"), shown == "-" ? KWPW_PAGE_UNREADABLE : taken) << test.what;
        EXPECT_EQ(take("pdf"), shown == "-" || copied ? KWPW_PAGE_UNREADABLE : taken) << test.what;
    }
}

// Windows show a lock there.
TEST_F(DamagedPages, AreAlsoThoseWhosePasswordIsNotKnown)
{
    // Only page 2 is encrypted, so page 1 can still go onto the sheets in expectRefused.
    PackageBuilder package;
    for (int page = 0; page < 3; ++page)
        package.page("");
    const std::string plain = package.file("plain.ofd"), locked = testFolder() + "/locked.ofd";
    ASSERT_EQ(ops->file_pwd_encrypt_page(plain.c_str(), locked.c_str(), "admin", "secret", "2"), KWPW_OK);
    open(locked);
    expectRefused("locked", {});
    ASSERT_EQ(ops->open_encrypt_document(doc, "admin", "secret"), KWPW_OK);
    // The same call gave nothing before the password was known, so what made the difference is the
    // password.
    kwpw_pixmap *printed = ops->get_page_print_pixmap(doc, 2, 0, nullptr, 0x10f, 96, 96, 0, nullptr, 0);
    EXPECT_NE(printed, nullptr);
    ops->drop_pixmap(doc, printed);
}

// The other document's page stays out, and the user learns which one is to blame.
TEST_F(DamagedPages, AreNotTakenOver)
{
    // Page 2 of both sources is unreadable, each in its own way: the PDF has content that is not
    // packed although it says so, the package declares a template that it does not contain.
    Objects objects = threePages();
    objects[7] = stream("no packed bytes at all, but more than nothing takes");
    const std::string pdf = writeFile("source.pdf", pdfOf(objects, true));
    PackageBuilder source;
    source.commonData = "<ofd:TemplatePage ID=\"50\" BaseLoc=\"Template.xml\"/>";
    source.page("").page("").part("Doc_0/Pages/Page_1/Content.xml",
        PackageBuilder::root("Page") + "<ofd:Template TemplateID=\"50\"/></ofd:Page>");
    const std::string ofd = source.file("source.ofd");
    for (const int type : { 0, 1 })
        for (const std::string &file : { pdf, ofd }) {
            // The old document is closed first, as the call below puts the new one into the same
            // pointer.
            ops->close_document(doc);
            ASSERT_EQ(ops->create_document(&doc, type, 0, 0, 50, 50), KWPW_OK);
            const int before = ops->count_pages(doc);
            // Page 1 could be taken, but a partial insertion would leave the user with half of
            // what was asked for, so the count must not change. Inserting page 1 alone afterwards
            // shows that the failed attempt has left the document usable.
            EXPECT_EQ(ops->insert_page_from_file(doc, file.c_str(), "1,2", 1), KWPW_PAGE_UNREADABLE) << file;
            EXPECT_EQ(reason(KWPW_PAGE_UNREADABLE), "第2页无法读取");
            EXPECT_EQ(ops->count_pages(doc), before);
            EXPECT_EQ(ops->insert_page_from_file(doc, file.c_str(), "1", 1), KWPW_OK) << file;
        }
}
