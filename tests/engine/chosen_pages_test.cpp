// Files with some pages of a document know nothing of the others.
#include "tests/engine/file_content.h"
#include "tests/engine/table_test.h"

namespace {

// The actions go in front of the text code, inside the object, and are left out by default.
// Callers pass the ID themselves, since other parts refer to objects by number, as Tag.xml does
// with 8.
std::string textObject(int id, const std::string &text, const std::string &actions = {})
{
    return "<ofd:TextObject ID=\"" + std::to_string(id) + "\" Boundary=\"5 5 40 10\" Size=\"5\">" + actions
        + "<ofd:TextCode X=\"0\" Y=\"6\">" + text + "</ofd:TextCode></ofd:TextObject>";
}

// The name serves both as title and as file name, so attachment("31", "own") needs a part
// Doc_0/own.txt beside the list.
std::string attachment(const std::string &id, const std::string &name)
{
    return "<ofd:Attachment ID=\"" + id + "\" Name=\"" + name + "\" Format=\"txt\"><ofd:FileLoc>" + name
        + ".txt</ofd:FileLoc></ofd:Attachment>";
}

// Pages with "hidden" and "shown", and all that names the first. The second leads to a file that "belongs" to
// it.
PackageBuilder twoPages()
{
    // The outline, bookmark, annotations and tag all point to page 100, the first one, and the tag
    // also to object 8 on it. Attachment 30 is named by no page, while 31 is reached by the click
    // action on "shown". The word "hidden" thus sits in every kind of place that has to be
    // emptied, and "belongs" in the one that has to stay.
    PackageBuilder package;
    package.size = "0 0 50 50";
    package.page(textObject(8, "hidden"))
        .page(textObject(9, "shown",
            "<ofd:Actions><ofd:Action Event=\"CLICK\"><ofd:GotoA "
            "AttachID=\"31\"/></ofd:Action></ofd:Actions>"));
    package.part("Doc_0/Attachments.xml",
        PackageBuilder::root("Attachments") + attachment("30", "hidden") + attachment("31", "own")
            + "</ofd:Attachments>");
    package.part("Doc_0/hidden.txt", "hidden").part("Doc_0/own.txt", "belongs");
    package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>"; // for a page that is gone already
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:MultiMedias><ofd:MultiMedia ID=\"40\" Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile>"
              "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
    package.part("Doc_0/a.png", "hidden");
    package.documentTail = "<ofd:Outlines><ofd:OutlineElem Title=\"hidden\"><ofd:Actions><ofd:Action "
                           "Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"Fit\" PageID=\"100\"/></ofd:Goto>"
                           "</ofd:Action></ofd:Actions></ofd:OutlineElem></ofd:Outlines><ofd:Annotations>"
                           "Annotations.xml</ofd:Annotations><ofd:Bookmarks><ofd:Bookmark "
                           "Name=\"hidden\"><ofd:Dest "
                           "Type=\"Fit\" PageID=\"100\"/></ofd:Bookmark></ofd:Bookmarks>"
                           "<ofd:Actions><ofd:Action Event=\"DO\"><ofd:URI URI=\"hidden\"/></ofd:Action>"
                           "</ofd:Actions><ofd:CustomTags>Tags.xml</ofd:CustomTags>"
                           "<ofd:Attachments>Attachments.xml</ofd:Attachments>"
                           "<ofd:Extensions>Extensions.xml</ofd:Extensions>";
    package.part("Doc_0/Tags.xml",
        PackageBuilder::root("CustomTags")
            + "<ofd:CustomTag><ofd:FileLoc>Tag.xml</ofd:FileLoc></ofd:CustomTag></ofd:CustomTags>");
    package.part("Doc_0/Tag.xml",
        "<t:a xmlns:t=\"http://h\" xmlns:ofd=\"http://www.ofdspec.org/2016\"><t:b v=\"hidden\">"
        "<ofd:ObjectRef PageRef=\"100\">8</ofd:ObjectRef></t:b></t:a>");
    package.part("Doc_0/Extensions.xml", PackageBuilder::root("Extensions") + "hidden</ofd:Extensions>");
    package.part("Doc_0/Old/Content.xml", "hidden"); // nobody names it
    package.part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Notes.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/Notes.xml",
        PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"20\" Type=\"Path\" Creator=\"a\" LastModDate=\"2024-05-06\"><ofd:Remark>hidden"
              "</ofd:Remark><ofd:Appearance Boundary=\"0 0 9 9\"/></ofd:Annot></ofd:PageAnnot>");
    return package;
}

// Its cover is a picture of the first page.
std::string withCover()
{
    // The first part has to be the package's root entry, the one with DocInfo.
    PackageParts parts = twoPages().part("Doc_0/cover.png", "hidden").parts();
    // All goes in before the closing tag, so whatever DocInfo held before stays in front. If the
    // tag were not found, insert would throw for a position past the end.
    parts[0].second.insert(parts[0].second.find("</ofd:DocInfo>"),
        "<ofd:Title>hidden</ofd:Title><ofd:Cover>Doc_0/cover.png</ofd:Cover><ofd:CustomDatas><ofd:CustomData "
        "Name=\"a\">hidden</ofd:CustomData></ofd:CustomDatas>");
    return writeFile("cover.ofd", zipOf(parts));
}

// The same with a second document, or with an older version that has the first page, too.
std::string withDocument()
{
    PackageBuilder package = twoPages();
    package.part("Doc_1/Document.xml",
        PackageBuilder::root("Document")
            + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"1\" "
              "BaseLoc=\"P.xml\"/></ofd:Pages></ofd:Document>");
    package.part("Doc_1/P.xml",
        PackageBuilder::root("Page") + "<ofd:Content><ofd:Layer ID=\"2\">" + textObject(3, "hidden")
            + "</ofd:Layer></ofd:Content></ofd:Page>");
    PackageParts parts = package.parts();
    // The 10 is the length of "</ofd:OFD>". The new text ends with that tag again, so the second
    // body lands inside the root element.
    parts[0].second.replace(parts[0].second.find("</ofd:OFD>"), 10,
        "<ofd:DocBody><ofd:DocInfo/><ofd:DocRoot>Doc_1/Document.xml</ofd:DocRoot></ofd:DocBody></ofd:OFD>");
    return writeFile("documents.ofd", zipOf(parts));
}

std::string withVersion()
{
    // Both versions lead to the same Doc_0/Document.xml, and the second is marked as current. A
    // target that kept either of them as it is would bring the first page back.
    PackageBuilder package = twoPages();
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" BaseLoc=\"V1.xml\"/><ofd:Version "
                       "ID=\"2\" "
                       "Index=\"2\" Current=\"true\" BaseLoc=\"V2.xml\"/></ofd:Versions>";
    for (const char *name : { "V1.xml", "V2.xml" })
        package.part(name,
            PackageBuilder::root("DocVersion")
                + "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocVersion>");
    return package.file("versions.ofd");
}

// A PDF document whose first page is named by its outline, a tag and a name.
std::string pdf()
{
    // The three closing pairs end the font F, the font list and the resources. The page's own
    // dictionary is closed where this is appended.
    const std::string font = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>";
    // Objects get their numbers from their place in this list, starting at 1, so an entry put in
    // the middle would shift every reference after it. Pages are 3 and 4, their contents 5 and 6.
    // File 15 with "belongs" is listed in the catalog and also used by annotation 17 on the second
    // page. Both content streams are padded with spaces to the 39 bytes that they declare.
    const std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R/Outlines 7 0 R/OCProperties<</OCGs[20 0 R]/D<<>>>>/StructTreeRoot 9 0 "
        "R/Names<</Dests<</Names[(hidden)[3 0 "
        "R/Fit]]>>/EmbeddedFiles<</Names[(a)13 0 R(b)15 0 R]>>>>"
        "/AcroForm<</Fields[11 0 R]/CO[11 0 R]/XFA 19 0 R>>>>",
        "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 142 142]>>",
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R/StructParents 0/Annots[11 0 R 12 0 R]" + font + ">>",
        "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Annots[17 0 R]" + font + ">>",
        "<</Length 39>>stream\nBT /F 10 Tf 9 120 Td (hidden) Tj ET    \nendstream",
        "<</Length 39>>stream\nBT /F 10 Tf 9 120 Td (shown) Tj ET     \nendstream",
        "<</Type/Outlines/First 8 0 R/Last 8 0 R/Count 1>>",
        "<</Title(hidden)/Parent 7 0 R/Dest[3 0 R/Fit]>>",
        "<</Type/StructTreeRoot/K[10 0 R 18 0 R]/ParentTree<</Nums[0[10 0 R]]>>>>",
        "<</S/Span/P 9 0 R/Pg 3 0 R/K 0/ActualText(hidden)>>",
        "<</Type/Annot/Subtype/Widget/FT/Tx/T(hidden)/V(hidden)/F 4/Rect[40 110 58 120]>>",
        "<</Type/Annot/Subtype/Text/Rect[90 110 100 120]/Contents(hidden)>>",
        "<</Type/Filespec/F(hidden.txt)/EF<</F 14 0 R>>>>",
        "<</Type/EmbeddedFile/Length 6>>stream\nhidden\nendstream",
        "<</Type/Filespec/F(own.txt)/EF<</F 16 0 R>>>>",
        "<</Type/EmbeddedFile/Length 7>>stream\nbelongs\nendstream",
        "<</Type/Annot/Subtype/FileAttachment/FS 15 0 R/Rect[90 110 100 120]>>",
        "<</S/Figure/P 9 0 R/Pg 3 0 R/Alt(hidden)>>",
        "<</Length 6>>stream\nhidden\nendstream",
        "<</Type/OCG/Name(hidden)>>",
    };
    std::string text = "%PDF-1.7\n";
    for (size_t i = 0; i < objects.size(); ++i)
        text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    // No cross-reference table is written, so a reader has to find the objects by their "n 0 obj"
    // lines. Size is 21 for 20 objects, because number 0 counts too. The file's own name has
    // "hidden" in it, so a target that took over the name of its source would be noticed as well.
    return writeFile(
        "hidden.pdf", text + "trailer<</Root 1 0 R/Size 21/Info<</Title(hidden)/a(hidden)>>>>\n%%EOF\n");
}

} // namespace

using ChosenPages = TableTest;

TEST_F(ChosenPages, LeaveTheOthersBehind)
{
    // Each source goes to both formats by conversion, and to its own format by splitting, too.
    // That makes 4 times 2 conversions and 4 splits, 12 runs in all.
    for (const std::string &source : { withCover(), withDocument(), withVersion(), pdf() })
        for (const std::string kind : { "ofd", "pdf" })
            for (const bool split : { false, true }) {
                SCOPED_TRACE(source + " " + kind + (split ? " split" : ""));
                const std::string target = testFolder() + "/chosen." + kind;
                // Splitting takes no format, so it is tried only where the last three letters of
                // the source's name are the wanted kind: "cover.ofd" is split to "ofd" but skipped
                // for "pdf".
                if (split && kind != source.substr(source.size() - 3))
                    continue;
                open(source);
                // Page "2" is the one with "shown". Splitting reads the source by its path, the
                // conversion takes the document that was just opened.
                ASSERT_EQ(split ? ops->split_document(source.c_str(), target.c_str(), "", "2")
                                : ops->document_convert_range(doc, target.c_str(), kind.c_str(), 1, "2", 0),
                    KWPW_OK);
                const std::string content = contentOf(target);
                // The message shows up to 200 characters before the word and 200 from it on: found
                // at 1000 it starts at 800, found at 50 it starts at 0. It is put together only on
                // failure. With nothing found, the start would lie past the end and substr would
                // throw.
                EXPECT_EQ(content.find("hidden"), std::string::npos)
                    << content.substr(std::max<size_t>(content.find("hidden"), 200) - 200, 400);
                // Without this, a target that lost everything would pass the check above.
                EXPECT_NE(content.find("belongs"), std::string::npos);
                open(target);
                EXPECT_EQ(ops->count_pages(doc), 1);
                // For a PDF both sides are the same call, so only OFD is held to one body. That
                // matters most for the source with two documents.
                EXPECT_EQ(ops->count_doc_bodies(doc), kind == "ofd" ? 1 : ops->count_doc_bodies(doc));
            }
}

// Fonts that come along have no letters of other pages.
TEST_F(ChosenPages, BringTheirOwnLetters)
{
    // Gives the summed size of all font files in the package that the chosen pages are written to.
    // Both calls use the same two file names, so only the returned length outlives a call. A
    // function that returns a value cannot use ASSERT, hence the EXPECT inside.
    const auto fontsOf = [this](const PackageBuilder &package, const char *pages) {
        const std::string target = testFolder() + "/letters.ofd";
        open(package.file("source.ofd"));
        EXPECT_EQ(ops->document_convert_range(doc, target.c_str(), "ofd", 1, pages, 0), KWPW_OK);
        const TestContext ctx;
        fz_archive *zip = fz_open_zip_archive(ctx, target.c_str());
        size_t length = 0;
        for (int i = 0; i < fz_count_archive_entries(ctx, zip); ++i) {
            const std::string name = fz_list_archive_entry(ctx, zip, i);
            // With no such entry the sum stays 0, which the caller checks for, as two packages
            // without fonts would otherwise compare equal.
            if (name.find("font_") != name.npos)
                length += textOf(ctx, fz_read_archive_entry(ctx, zip, name.c_str())).size();
        }
        fz_drop_archive(ctx, zip);
        return length;
    };
    const auto page = [](const char *text) {
        return "<ofd:TextObject ID=\"9\" Boundary=\"5 5 40 10\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
               "Y=\"6\">"
            + std::string(text) + "</ofd:TextCode></ofd:TextObject>";
    };
    PackageBuilder both, one;
    // The font is given by name only, without a file, so the letters have to come from outside the
    // package.
    for (PackageBuilder *package : { &both, &one }) {
        package->commonData = "<ofd:PublicRes>Res.xml</ofd:PublicRes>";
        package->part("Doc_0/Res.xml",
            PackageBuilder::root("Res")
                + "<ofd:Fonts><ofd:Font ID=\"2\" FontName=\"宋体\"/></ofd:Fonts></ofd:Res>");
    }
    // The second page of one package is the same as the only page of the other. If any of the
    // eight letters on the first page came along, the fonts would be larger than those of the
    // short package.
    both.page(page("诸葛文博欧阳静雯")).page(page("甲"));
    one.page(page("甲"));
    const size_t length = fontsOf(one, "1");
    EXPECT_GT(length, 0u);
    EXPECT_EQ(fontsOf(both, "2"), length);
}

// Neither do those that the package has already.
TEST_F(ChosenPages, CutTheFontsOfTheirPackage)
{
    const auto withText = [](const char *text) {
        return "<ofd:TextObject ID=\"9\" Boundary=\"5 5 40 10\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
               "Y=\"6\">"
            + std::string(text) + "</ofd:TextCode></ofd:TextObject>";
    };
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>Res.xml</ofd:PublicRes>";
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:Fonts><ofd:Font ID=\"2\" FontName=\"宋体\"/></ofd:Fonts></ofd:Res>");
    package.page(withText("甲乙")).page(withText("龚翀"));
    const std::string pdf = testFolder() + "/fonts.pdf", whole = testFolder() + "/whole.ofd",
                      part = testFolder() + "/part.ofd";
    // The way through a PDF yields a package that has font files of its own, unlike the one built
    // above, which only names its font. Then the first page alone is taken from that package, so
    // its fonts have to be cut and not made from scratch.
    ASSERT_EQ(
        ops->document_convert_file(package.file().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), whole.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    ASSERT_EQ(ops->document_convert_file(whole.c_str(), part.c_str(), "", "ofd", 1, "1", 0), KWPW_OK);
    // Tells whether any font file in the package has a glyph for the character. It asks the font
    // itself, because a search in the bytes would not find a letter.
    const auto has = [](const std::string &file, int character) {
        const TestContext ctx;
        bool found = false;
        fz_archive *archive = fz_open_zip_archive(ctx, file.c_str());
        for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
            const std::string name = fz_list_archive_entry(ctx, archive, i);
            // The search starts two characters before the end, so only names that end in "tf"
            // match, such as those of ttf and otf files. For a name of one letter the start wraps
            // round to a huge number, nothing is found and the entry is skipped.
            if (name.find("tf", name.size() - 2) == name.npos)
                continue;
            fz_buffer *bytes = fz_read_archive_entry(ctx, archive, name.c_str());
            fz_font *font = fz_new_font_from_buffer(ctx, nullptr, bytes, 0, 0);
            // Glyph 0 stands for a missing character, so only a number above it counts.
            found |= fz_encode_character(ctx, font, character) > 0;
            // The font holds its own reference to the bytes, so both have to be dropped.
            fz_drop_font(ctx, font);
            fz_drop_buffer(ctx, bytes);
        }
        fz_drop_archive(ctx, archive);
        return found;
    };
    // 0x9f9a is 龚 from the second page and 0x7532 is 甲 from the first. The whole package must have
    // the former, or its absence from the part would prove nothing.
    EXPECT_TRUE(has(whole, 0x9f9a));
    EXPECT_TRUE(has(part, 0x7532));
    EXPECT_FALSE(has(part, 0x9f9a));
    // The others stay in no file when they are deleted. What is hidden keeps its letters, and what is written
    // afterwards still finds some.
    open(whole);
    ASSERT_EQ(ops->delete_page(doc, 2), KWPW_OK);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_block *line = ops->page_first_object(page);
    // A hidden object is still on the page and can be shown again, so the save below must count
    // its letters as used.
    EXPECT_EQ(ops->object_set_visible(line, 0), KWPW_OK);
    EXPECT_EQ(ops->save_document_as(doc, part.c_str()), KWPW_OK);
    EXPECT_TRUE(has(part, 0x7532));
    EXPECT_FALSE(has(part, 0x9f9a));
    const float baseline[2] = { 0, 20 };
    // The save before has just cut this letter from the fonts in the file, so the text can't rely
    // on what was left there.
    EXPECT_EQ(ops->object_set_text(ops->object_first_child(line), "龚", "", 0, baseline), KWPW_OK);
    // This writes to the file of the last save_document_as, which is why the part is looked at
    // again.
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    EXPECT_TRUE(has(part, 0x9f9a));
    ops->drop_page(page);

    // Nor do words that were revised away, once no mark asks for a change any more.
    open(whole);
    page = ops->load_page(doc, 2);
    line = ops->page_first_object(page);
    // 龚 stood only on this page, so from here on no text uses it. Just the two marks made next can
    // keep it in the file.
    EXPECT_EQ(ops->object_set_text(ops->object_first_child(line), "甲", "", 0, baseline), KWPW_OK);
    kwpw_annot *const marks[] = { ops->page_create_annot(page, KWPW_ANNOT_REPLACE),
        ops->page_create_annot(page, KWPW_ANNOT_INSERT_LINE) };
    // Marks go one at a time, with a save after each. After the first is deleted the second is
    // still there and the letter has to stay. After the second none is left and it has to be gone,
    // so the expected value is true only for marks[0].
    for (kwpw_annot *mark : marks) {
        EXPECT_EQ(ops->page_delete_annot(mark), KWPW_OK);
        EXPECT_EQ(ops->save_document_as(doc, part.c_str()), KWPW_OK);
        EXPECT_EQ(has(part, 0x9f9a), mark == marks[0]);
    }
    ops->drop_page(page);
}

namespace {

// The length is counted from the bytes, so they may hold zeros. stream("", "/Outer Do") begins
// with "<</Length 9>>".
std::string stream(const std::string &head, const std::string &bytes)
{
    return "<<" + head + "/Length " + std::to_string(bytes.size()) + ">>stream\n" + bytes + "\nendstream";
}

// As in pdf(), an object's number is its place in the list plus one, and the first has to be the
// catalog. The file name is fixed, so each call writes over the file of the one before.
std::string pdfOf(const std::vector<std::string> &objects)
{
    std::string text = "%PDF-1.7\n";
    for (size_t i = 0; i < objects.size(); ++i)
        text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    return writeFile("source.pdf",
        text + "trailer<</Root 1 0 R/Size " + std::to_string(objects.size() + 1) + ">>\n%%EOF\n");
}

// Takes the pages 2 and 3 out in each way that keeps them as they are.
std::vector<std::string> takenOut(const kwpw_ops *ops, kwpw_document *doc)
{
    // Both files end up with two pages, so page 3 of the source is page 2 in each of them.
    const std::string chosen = testFolder() + "/chosen.pdf", printed = testFolder() + "/printed.pdf";
    EXPECT_EQ(ops->document_convert_range(doc, chosen.c_str(), "pdf", 1, "2-3", 0), KWPW_OK);
    kwpw_sheets *sheets = ops->new_sheets(doc, printed.c_str());
    const float area[4] = { 0, 0, 120, 120 }, place[4] = { 0, 0, 90, 90 };
    for (const int page : { 2, 3 }) {
        // Each page gets a sheet of its own: begin, then add, and one end after the last. An area
        // of 120 by 120 goes into a place of 90 by 90, a scale of 0.75, and fills the sheet.
        EXPECT_EQ(ops->sheets_begin(sheets, 90, 90), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, page, 0, area, place, 0x10f, 96), KWPW_OK);
    }
    EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    return { chosen, printed };
}

} // namespace

// Where a form's own resources lack something, it takes what the page has.
TEST_F(ChosenPages, KeepWhatTheirFormsFindOnThem)
{
    // All three pages draw Outer, which draws Inner. Outer's own resources have only Other, so
    // Inner is found just in those that the pages inherit from their parent. Other is named
    // everywhere but never drawn, so it has to stay behind. It also names itself, so following the
    // references leads in a circle.
    const std::string page = "<</Type/Page/Parent 2 0 R/Contents 6 0 R>>",
                      form = "/Type/XObject/Subtype/Form/BBox[0 0 90 90]/Resources<</XObject<</Other 9 0 "
                             "R>>>>";
    open(pdfOf({ "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count 3/Kids[3 0 R 4 0 R 5 0 R]/MediaBox[0 0 90 90]"
        "/Resources<</XObject<</Outer 7 0 R/Inner 8 0 R/Other 9 0 R>>>>>>",
        page, page, page, stream("", "/Outer Do"), stream(form, "/Inner Do"),
        stream(form, "/shown BMC 9 9 9 9 re f EMC"), stream(form, "/hidden BMC EMC") }));
    for (const std::string &name : takenOut(ops, doc)) {
        const std::string content = contentOf(name);
        EXPECT_NE(content.find("9 9 "), std::string::npos) << name; // it is drawn anew for paper
        EXPECT_EQ(content.find("hidden"), std::string::npos) << name;
    }
}

// Programs list what each code of a font stands for as it comes in the text.
TEST_F(ChosenPages, LeaveTheWordsOfSharedFontsBehind)
{
    // Codes 61 to 64 are the letters a to d, used on the first page. 77 and 78 are w and x on the
    // second, 79 and 7a are y and z on the third. The entry for a, 8bf8, must therefore vanish,
    // while y and z must still read as 静雯.
    const std::string letters = "begincmap 1 begincodespacerange <00> <ff> endcodespacerange 8 beginbfchar "
                                "<61> <8bf8> <62> <845b> <63> <6587> <64> <535a> <77> <6b27> <78> <9633> "
                                "<79> "
                                "<9759> <7a> <96ef> endbfchar endcmap";
    const std::string page = "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 3 0 R>>>>/Contents ";
    open(pdfOf({ "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count 3/Kids[5 0 R 6 0 R 7 0 R]/MediaBox[0 0 90 90]>>",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 4 0 R>>", stream("", letters),
        page + "8 0 R>>", page + "9 0 R>>", page + "10 0 R>>", stream("", "BT /F 9 Tf 9 9 Td (abcd) Tj ET"),
        stream("", "BT /F 9 Tf 9 9 Td (wx) Tj ET"), stream("", "BT /F 9 Tf 9 9 Td (yz) Tj ET") }));
    // The list is made once, before the first pass, so opening a result inside the loop does not
    // change the document that the pages are taken from.
    for (const std::string &name : takenOut(ops, doc)) {
        const std::string content = contentOf(name);
        // Hex digits may be written in either case, so both spellings are looked for.
        EXPECT_EQ(content.find("8BF8"), std::string::npos) << name;
        EXPECT_EQ(content.find("8bf8"), std::string::npos) << name;
        open(name);
        kwpw_page *shown = ops->load_page(doc, 2);
        kwpw_text *text = nullptr;
        EXPECT_EQ(ops->page_load_text(shown, &text), KWPW_OK);
        // A hit shows that the entries for y and z survived: without them the page would read as
        // other characters.
        kwpw_hit *hit = ops->search_text(doc, text, "静雯", 0, 0, 0);
        EXPECT_NE(hit, nullptr) << name;
        ops->search_drop_hits(doc, hit);
        ops->page_drop_text(shown, text);
        ops->drop_page(shown);
    }
}

namespace {

// Three black scans for each list of signs, which says what it would show.
std::string scansWith(const std::vector<std::string> &lists)
{
    // The length is given because the text starts with a zero byte, at which a plain C string
    // would end.
    const std::string scan("\0\0\0\1\x30\0\1\0\0\0\x13\0\0\0\x08\0\0\0\x08\0\0\0\0\0\0\0\0\4\0\0", 30);
    std::vector<std::string> objects = { "<</Type/Catalog/Pages 2 0 R>>", "",
        stream("", "q 90 0 0 90 0 0 cm /I Do Q") };
    std::string pages;
    // Names the object that will be added next, so it has to be called before its push_back. With
    // three objects in the list it gives "4 0 R".
    const auto next = [&] { return std::to_string(objects.size() + 1) + " 0 R"; };
    for (const std::string &words : lists) {
        const std::string signs = next();
        // The bytes in front of the words are fixed and do not follow their length. Both texts
        // used here have six letters, and another one should have as many.
        objects.push_back(stream(
            "", std::string("\0\0\0\0\x3e\0\0\0\0\0\x0e\x20\0\0\0a\0", 17) + words + std::string(2, 0)));
        for (int page = 0; page < 3; ++page) {
            const std::string picture = next();
            objects.push_back(stream("/Type/XObject/Subtype/Image/Width 8/Height 8/BitsPerComponent 1"
                                     "/ColorSpace/DeviceGray/Filter/JBIG2Decode/DecodeParms<</JBIG2Globals "
                    + signs + ">>",
                scan));
            // A picture and its page take turns. For a single list the signs are object 4, the
            // pictures 5, 7 and 9, and the pages 6, 8 and 10.
            pages += next() + " ";
            objects.push_back(
                "<</Type/Page/Parent 2 0 R/Contents 3 0 R/Resources<</XObject<</I " + picture + ">>>>>>");
        }
    }
    objects[1] = "<</Type/Pages/Count " + std::to_string(3 * lists.size()) + "/Kids[" + pages
        + "]/MediaBox[0 0 90 90]>>";
    return pdfOf(objects);
}

size_t count(const std::string &text, const std::string &part)
{
    size_t found = 0;
    // The search goes on one character after each find, so overlapping ones count as well: "aa" is
    // twice in "aaa".
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++found;
    return found;
}

} // namespace

// Scans share one list of the signs that stand on them.
TEST_F(ChosenPages, LeaveTheSignsOfOtherScansBehind)
{
    const std::string source = scansWith({ "hidden" });
    open(source);
    EXPECT_EQ(count(contentOf(source), "hidden"), 2u); // in the file, and unpacked
    for (const std::string &name : takenOut(ops, doc)) {
        const std::string content = contentOf(name);
        EXPECT_EQ(count(content, "hidden"), 0u) << name;
        // The content starts with the file as it is, so cutting off its size leaves the unpacked
        // part, where each of the two pictures is counted once.
        EXPECT_EQ(count(content.substr(readFile(name).size()), "/Width 8/"), 2u) << name;
        open(name);
        EXPECT_EQ(ops->count_pages(doc), 2);
    }
}

// Only those that shared theirs with a deleted page are written anew: a long document has many lists.
TEST_F(ChosenPages, ThatStayKeepTheSignsOfNoDeletedScan)
{
    // Pages 1 to 3 use the list with "hidden", 4 to 6 the one with "shared". Deleting page 1
    // affects only the first list, which pages 2 and 3 still need.
    open(scansWith({ "hidden", "shared" }));
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    const std::string saved = testFolder() + "/saved.pdf";
    ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
    const std::string content = contentOf(saved);
    EXPECT_EQ(count(content, "hidden"), 0u);
    EXPECT_GT(count(content, "shared"), 0u);
    // The three scans with "shared" keep their filter, and the two left from the first group have
    // lost it. A count of 5 would mean that none was written anew, 0 that all were.
    EXPECT_EQ(count(content.substr(readFile(saved).size()), "JBIG2Decode"), 3u);
    open(saved);
    // Page 1 is the old page 2, which was written anew, and page 3 is the old page 4, which was
    // left alone. Both still have to show a black scan.
    for (const int number : { 1, 3 }) {
        kwpw_page *page = ops->load_page(doc, number);
        EXPECT_EQ(colour(page, 60, 60), "000000") << number;
        ops->drop_page(page);
    }
}
