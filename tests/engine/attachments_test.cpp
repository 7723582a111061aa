/*
 * Drives the attachment calls of the ops table on packages and PDFs: adding, listing, hiding,
 * deleting, saving, converting, and opening through links. The input is built as text, opened into
 * the shared doc, changed through ops, then written and opened again, so that the checks see what
 * reached the disk. Most checks compare the one line that list() makes of order, visibility, names
 * and content together. Where that line cannot tell enough, MuPDF reads the written file directly.
 */
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

namespace {

// Works on the doc that open() sets, so a test opens a file before it calls list() or add().
// Opening another one changes what they work on.
class Attachments : public TableTest {
protected:
    // "name.format:content " for each, with "-" before a hidden one.
    std::string list()
    {
        std::string text;
        for (int i = 0; i < ops->document_count_attachments(doc); ++i) {
            kwpw_attachment *one = ops->document_get_attachment(doc, i);
            char *name = ops->attachment_get_name(doc, one), *format = ops->attachment_get_format(doc, one);
            void *data = nullptr;
            int length = 0;
            // The result is not asserted: if the call fails and leaves both variables alone, the
            // content appears as empty and the comparison of the whole line fails.
            ops->attachment_get_data(doc, one, &data, &length);
            text += ops->attachment_is_visible(doc, one) ? "" : "-";
            text += std::string(name ? name : "") + "." + (format ? format : "") + ":"
                + std::string(static_cast<char *>(data), size_t(length)) + " ";
            // Name, format and content are separate blocks that belong to the caller, and go back
            // through the table's own free. The handle is no such block and has its own release.
            for (void *block : { static_cast<void *>(name), static_cast<void *>(format), data })
                ops->free(block);
            ops->attachment_release(doc, one);
        }
        return text;
    }
    // Expects success even where mode 0 meets a name that is taken and nothing is added. The
    // length comes from strlen, so the content cannot hold a zero byte.
    void add(const char *name, int mode, const char *content)
    {
        EXPECT_EQ(ops->document_add_attachment_data(doc, name, mode, content, int(strlen(content))), KWPW_OK);
    }
    // Needs a document without attachments. It ends with doc opened from the copy and two entries
    // left, archive_1.tar.gz and 报告.txt, on which the test of packages builds.
    void addAndRemove()
    {
        EXPECT_EQ(list(), "");
        // The folder is dropped from the name: the list below shows archive.tar.gz alone.
        add("a/archive.tar.gz", 0, "one");
        // Mode 0 leaves an entry of the same name as it is and still reports success, so "ignored"
        // must not turn up in the list.
        add("archive.tar.gz", 0, "ignored");
        // Mode 2 keeps both. The number goes before the first dot, which gives archive_1.tar.gz
        // and leaves the double ending whole.
        add("archive.tar.gz", 2, "two");
        add("报告.txt", 0, "old");
        // Mode 1 puts the new content in place of the old under the same name.
        add("报告.txt", 1, "new");
        // Three entries stand at positions 0 to 2, so 7 must be refused, and the list after it
        // shows that nothing was lost.
        EXPECT_NE(ops->document_delete_attachment(doc, 7), KWPW_OK);
        EXPECT_EQ(list(), "archive.tar.gz:one archive_1.tar.gz:two 报告.txt:new ");
        // The entries behind the deleted one move up: archive_1.tar.gz is at position 0 from here
        // on.
        EXPECT_EQ(ops->document_delete_attachment(doc, 0), KWPW_OK);
        EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        open(copy);
        // Replaces an entry that was read from the file, where the one above replaced an entry
        // added in the same session.
        add("报告.txt", 1, "newer");
        EXPECT_EQ(list(), "archive_1.tar.gz:two 报告.txt:newer ");
    }
    // Has no ending, since the same path is written as a package in one step and as a PDF in
    // another. Tests that need several files append to it.
    const std::string copy = testFolder() + "/attachments";
};

} // namespace

TEST_F(Attachments, OfAPackageComeAndGoWithTheirFiles)
{
    PackageBuilder package;
    package.page("");
    open(package.file("attachments.ofd"));
    addAndRemove();
    kwpw_attachment *one = ops->document_get_attachment(doc, 1);
    EXPECT_EQ(ops->attachment_set_visible(doc, one, 0), KWPW_OK);
    ops->attachment_release(doc, one);
    EXPECT_EQ(list(), "archive_1.tar.gz:two -报告.txt:newer ");
    // The document is still open from this very path, where addAndRemove() saved it, so the
    // conversion replaces the file that it was read from.
    ASSERT_EQ(ops->document_convert(doc, copy.c_str(), "pdf", 0), KWPW_OK);
    open(copy);
    EXPECT_EQ(list(), "archive_1.tar.gz:two -报告.txt:newer ");
}

TEST_F(Attachments, WithEndlessNamesAreToldApart)
{
    // With their last letter the two names are 621 characters long and differ in nothing else. If
    // they were compared by a shorter beginning, they would count as one and the test would see 1
    // instead of 2.
    const std::string name(620, 'a');
    const PdfFile file({ "1 g" }, 50, 50,
        "/Names<</KWHiddenFiles<</Names[(" + name + "b)<</F(b)>>(" + name + "c)<</F(c)>>]>>>>");
    open(file.name);
    EXPECT_EQ(ops->document_count_attachments(doc), 2);
}

TEST_F(Attachments, LeaveFilesThatOthersUse)
{
    PackageBuilder package;
    package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>";
    package.documentTail = "<ofd:Attachments>Attachments.xml</ofd:Attachments>";
    package.page("").part("Doc_0/a.png", "picture").part("Doc_0/b", "text").part("Doc_0/c", "alone");
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:MultiMedias><ofd:MultiMedia ID=\"7\" Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile>"
              "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
    // The entries share ID and name, so only their positions tell them apart: a.png at 0, b at 1
    // and 2, c at 3, the package's own OFD.xml at 4.
    std::string entries;
    for (const char *file : { "a.png", "b", "b", "c", "/OFD.xml" })
        entries += "<ofd:Attachment ID=\"1\" Name=\"x\"><ofd:FileLoc>" + std::string(file)
            + "</ofd:FileLoc></ofd:Attachment>";
    package.part(
        "Doc_0/Attachments.xml", PackageBuilder::root("Attachments") + entries + "</ofd:Attachments>");
    // Takes package by reference and makes the file anew at each call, so the second call starts
    // with all five entries again and with the versions added in between.
    const auto filesAfterDeleting = [&] {
        open(package.file("shared.ofd"));
        // Goes from the back, so that a deletion does not move the positions still to come. What
        // stays is position 2, the second entry for b.
        for (int position : { 4, 3, 1, 0 })
            EXPECT_EQ(ops->document_delete_attachment(doc, position), KWPW_OK);
        EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        const TestContext ctx;
        // Looks into the archive itself, since the list of attachments would not show whether the
        // file behind a deleted entry is still there.
        fz_archive *zip = fz_open_zip_archive(ctx, copy.c_str());
        std::string left;
        for (const char *file : { "OFD.xml", "Doc_0/a.png", "Doc_0/b", "Doc_0/c" })
            left += fz_has_archive_entry(ctx, zip, file) ? "+" : "-";
        fz_drop_archive(ctx, zip);
        return left;
    };
    // Only c goes. Res.xml still names a.png as a picture, the entry left over names b, and
    // without OFD.xml the package could not be opened.
    EXPECT_EQ(filesAfterDeleting(), "+++-");

    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" BaseLoc=\"V1.xml\"/>"
                       "<ofd:Version ID=\"2\" Index=\"2\" Current=\"true\" "
                       "BaseLoc=\"V2.xml\"/></ofd:Versions>";
    // Both versions lead to the same Document.xml, and now c must stay as well.
    for (const char *version : { "V1.xml", "V2.xml" })
        package.part(version,
            PackageBuilder::root("DocVersion")
                + "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocVersion>");
    EXPECT_EQ(filesAfterDeleting(), "++++") << "the older version may have it";
}

TEST_F(Attachments, GetTheirEndingOnceInAPdfAndANameWhereTheyHaveNone)
{
    PackageBuilder package;
    package.documentTail = "<ofd:Attachments>Attachments.xml</ofd:Attachments>";
    package.page("").part("Doc_0/a", "one");
    package.part("Doc_0/Attachments.xml",
        PackageBuilder::root("Attachments")
            + "<ofd:Attachment ID=\"9\" Name=\"合同.DOCX\" Format=\"docx\"><ofd:FileLoc>a</ofd:FileLoc>"
              "</ofd:Attachment><ofd:Attachment ID=\"8\"><ofd:FileLoc>a</ofd:FileLoc></ofd:Attachment>"
              "</ofd:Attachments>");
    open(package.file("attachments.ofd"));
    // Converts before the entry is replaced, so the PDF holds both attachments with the content
    // "one", which both read from the same file a.
    ASSERT_EQ(ops->document_convert(doc, copy.c_str(), "pdf", 0), KWPW_OK);
    // The stored name already ends in .DOCX and the format says docx. Mode 1 must still find this
    // entry by 合同.DOCX, or the list would have three entries. The replacement stands behind the
    // nameless one.
    add("合同.DOCX", 1, "two"); // users see the same name
    EXPECT_EQ(list(), ".:one 合同.DOCX:two ");
    open(copy);
    // The ending is not doubled to .DOCX.docx, although the case differs. The entry without a name
    // is called 附件 in the PDF and gets no ending.
    EXPECT_EQ(list(), "合同.DOCX:one 附件.:one ");
}

TEST_F(Attachments, ThatNobodyCouldTakeOutAgainAreRefused)
{
    PackageBuilder package;
    package.page("");
    open(package.file("attachments.ofd"));
    const std::string large = writeFile("large.bin", "");
    // 3 << 30 is 3221225472 bytes, beyond an int, hence the cast. Truncating upwards writes no
    // data, so on file systems with sparse files the disk hardly fills. attachment_get_data gives
    // lengths as int, which ends at 2147483647: such a file could not be handed back.
    ASSERT_EQ(truncate(large.c_str(), int64_t(3) << 30), 0);
    const kwpw_result result = ops->document_add_attachment(doc, large.c_str(), 0);
    char *reason = ops->error_message(doc, result);
    EXPECT_STREQ(reason, "附件不能超过 2 GB");
    ops->free(reason);
    // Removed by hand, so that a file of this apparent size does not stay behind.
    unlink(large.c_str());
}

// The standard's IDs of attachments are words; a link must not open another file.
TEST_F(Attachments, AreFoundByWordsToo)
{
    PackageBuilder package;
    package.documentTail = "<ofd:Attachments>Attachments.xml</ofd:Attachments>";
    package.page("<ofd:PathObject ID=\"10\" Boundary=\"0 0 9 9\"><ofd:Actions><ofd:Action Event=\"CLICK\">"
                 "<ofd:GotoA AttachID=\"att2\"/></ofd:Action></ofd:Actions>"
                 "<ofd:AbbreviatedData>M 0 0 L 9 9</ofd:AbbreviatedData></ofd:PathObject>");
    package.part("Doc_0/a", "one").part("Doc_0/b", "two");
    package.part("Doc_0/Attachments.xml",
        PackageBuilder::root("Attachments")
            + "<ofd:Attachment ID=\"att1\" Name=\"a\"><ofd:FileLoc>a</ofd:FileLoc></ofd:Attachment>"
              "<ofd:Attachment ID=\"att2\" Name=\"b\"><ofd:FileLoc>b</ofd:FileLoc></ofd:Attachment>"
              "</ofd:Attachments>");
    open(package.file("words.ofd"));
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_annot *link = ops->page_create_annot(page, KWPW_ANNOT_LINK);
    ASSERT_EQ(ops->annot_set_rect(link, 200, 200, 300, 300), KWPW_OK);
    // The link is given "0" and must lead to the first attachment, a, while the path on the page
    // names att2, which is b.
    ASSERT_EQ(ops->annot_set_link_action(link, KWPW_ACTION_GOTOA, KWPW_EVENT_CLICK, "0"), KWPW_OK);
    std::string names;
    kwpw_actions *actions = ops->page_get_click_actions(page);
    // actions_next takes the list and not the action just seen: the list keeps the place itself.
    // For the same reason only the list is released after the loop.
    for (kwpw_actions *action = actions; action; action = ops->actions_next(actions)) {
        // The IDs in the file are words but the interface has an int, so the number is good only
        // for asking the same document with document_get_attachment_by_id.
        int id = 0;
        EXPECT_EQ(ops->action_get_gotoa(action, &id, nullptr), KWPW_OK);
        kwpw_attachment *one = ops->document_get_attachment_by_id(doc, id);
        // An ID that leads nowhere adds "-" instead of ending the loop, so the comparison shows
        // which of the links failed.
        char *name = one ? ops->attachment_get_name(doc, one) : nullptr;
        names += name ? name : "-";
        ops->free(name);
        ops->attachment_release(doc, one);
    }
    ops->document_release_actions(actions);
    ops->drop_page(page);
    // First the path's own action, then the link annotation that was added.
    EXPECT_EQ(names, "ba");
}

TEST_F(Attachments, OfAPdfComeAndGo)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    open(file.name);
    // The same expectations as for a package, so both formats have to agree on names, modes and
    // positions.
    addAndRemove();
}

// Whoever looks at the list waits for none of the content, whatever it grows to.
TEST_F(Attachments, AreListedWithoutTheirContent)
{
    // The stream holds one byte, so the size can come only from Params: 20480 / 1024 = 20. There
    // is no cross-reference table either; MuPDF finds the objects by searching the file.
    open(writeFile("lost.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a) 4 0 R]>>>>>>endobj\n"
        "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 9 9]>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R>>endobj\n"
        "4 0 obj<</Type/Filespec/F(film.mp4)/EF<</F 5 0 R>>>>endobj\n"
        "5 0 obj<</Type/EmbeddedFile/Params<</Size 20480>>/Filter/Crypt/Length 1>>stream\nx\nendstream "
        "endobj\n"
        "trailer<</Root 1 0 R>>\n"));
    kwpw_attachment *film = ops->document_get_attachment(doc, 0);
    ASSERT_TRUE(film);
    char *size = ops->attachment_get_size(doc, film);
    EXPECT_STREQ(size, "20");
    ops->free(size);
    ops->attachment_release(doc, film);
}

TEST_F(Attachments, GoAlongAlsoFromPagesAndBehindOneThatLiesElsewhere)
{
    // Entry (a) is only an address without embedded content, (b) is a real file behind it, and
    // two.txt hangs on the page's annotation without being in the list of names.
    const std::string pdf = writeFile("address.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a) 4 0 R(b) 5 0 "
        "R]>>>>>>endobj\n"
        "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 9 9]>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R/Annots[<</Subtype/FileAttachment/Rect[0 0 9 9]/FS 7 0 "
        "R>>]>>endobj\n"
        "4 0 obj<</Type/Filespec/FS/URL/F(http://a/b)>>endobj\n"
        "5 0 obj<</Type/Filespec/F(one.txt)/EF<</F 6 0 R>>>>endobj\n"
        "6 0 obj<</Type/EmbeddedFile/Length 3>>stream\none\nendstream endobj\n"
        "7 0 obj<</Type/Filespec/F(two.txt)/EF<</F 8 0 R>>>>endobj\n"
        "8 0 obj<</Type/EmbeddedFile/Length 3>>stream\ntwo\nendstream endobj\n"
        "trailer<</Root 1 0 R>>\n");
    const std::string target = testFolder() + "/address.ofd";
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), target.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    open(target);
    // The address is left out but must not stop the walk before one.txt. The file from the page
    // comes first.
    EXPECT_EQ(list(), "two.txt:two one.txt:one ");
}

TEST_F(Attachments, StayHiddenInOtherFormats)
{
    PackageBuilder package;
    package.page("");
    // The list of paths is one string in which a zero byte ends each path. It is handed over with
    // its size, because as a C string it would end after the first.
    const std::string source = package.file("hidden.ofd"), secret = writeFile("secret.txt", "s"),
                      plain = writeFile("plain.txt", "p"), files = source + '\0' + source + '\0';
    // The last argument is the visibility: 0 hides secret.txt, 1 shows plain.txt.
    ASSERT_EQ(ops->file_add_attachment(source.c_str(), secret.c_str(), 0, 0), KWPW_OK);
    ASSERT_EQ(ops->file_add_attachment(source.c_str(), plain.c_str(), 0, 1), KWPW_OK);
    const std::string pdf = copy + ".pdf", joined = copy + "-joined.pdf", back = copy + "-back.ofd";
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), back.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "pdf", "", files.data(), int(files.size())), KWPW_OK);
    open(back);
    // secret.txt was added first, but after the way through a PDF the visible files stand before
    // the hidden ones.
    EXPECT_EQ(list(), "plain.txt:p -secret.txt:s ");
    open(joined);
    // The same source joined twice makes each name clash with itself, and visible and hidden files
    // are numbered alike.
    EXPECT_EQ(list(), "plain.txt:p plain_1.txt:p -secret.txt:s -secret_1.txt:s ");
    open(pdf);
    EXPECT_EQ(list(), "plain.txt:p -secret.txt:s ");
    add("z.txt", 0, "z"); // the others are written anew
    // Position 0 is plain.txt, because z.txt comes after it. The hidden file must survive both the
    // deletion and the saving.
    EXPECT_EQ(ops->document_delete_attachment(doc, 0), KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    open(pdf);
    EXPECT_EQ(list(), "z.txt:z -secret.txt:s ");

    const TestContext ctx; // as other programs list them
    pdf_document *document = pdf_open_document(ctx, pdf.c_str());
    // The array holds pairs of name and file, so 2 means one file, z.txt. The hidden one must not
    // be in this list, which any PDF program reads.
    EXPECT_EQ(
        pdf_array_len(ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, document), "Root/Names/EmbeddedFiles/Names")),
        2);
    pdf_drop_document(ctx, document);
}

// As LaTeX does it: no list of files names them.
TEST_F(Attachments, ThatArePinnedToAPageAreListedAndOpen)
{
    // Both annotations are on page 2 and share one stream. The second has the flag /F 2, which
    // hides an annotation in PDF, and no.txt must not be listed.
    open(writeFile("pinned.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
        "2 0 obj<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 90 90]>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R>>endobj\n4 0 obj<</Type/Page/Parent 2 0 R/Annots[5 0 R 7 0 "
        "R]>>endobj\n"
        "5 0 obj<</Subtype/FileAttachment/Rect[0 0 9 9]/FS<</Type/Filespec/F(two.txt)/EF<</F 6 0 "
        "R>>>>>>endobj\n"
        "6 0 obj<</Type/EmbeddedFile/Length 3>>stream\ntwo\nendstream endobj\n"
        "7 0 obj<</Subtype/FileAttachment/Rect[0 0 9 9]/F 2/FS<</Type/Filespec/F(no.txt)/EF<</F 6 0 "
        "R>>>>>>endobj\n"
        "trailer<</Root 1 0 R>>\n"));
    EXPECT_EQ(list(), "two.txt:two ");
    // A pinned file cannot be deleted through the list. The message has to name the page where it
    // hangs, here the second.
    const kwpw_result result = ops->document_delete_attachment(doc, 0);
    char *const reason = ops->error_message(doc, result);
    EXPECT_NE(std::string(reason).find("第 2 页"), std::string::npos) << reason;
    ops->free(reason);
    kwpw_page *page = ops->load_page(doc, 2);
    kwpw_actions *actions = ops->page_get_click_actions(page);
    int id = 0;
    // The ID from the click must lead to the pinned file, even though no list of names has it.
    ASSERT_EQ(ops->action_get_gotoa(actions, &id, nullptr), KWPW_OK);
    kwpw_attachment *one = ops->document_get_attachment_by_id(doc, id);
    EXPECT_NE(one, nullptr);
    ops->attachment_release(doc, one);
    ops->document_release_actions(actions);
    ops->drop_page(page);
    add("one.txt", 0, "1");
    EXPECT_EQ(list(), "one.txt:1 two.txt:two ");
    // Files of the list come before pinned ones, so position 0 is now one.txt and the deletion
    // that failed above succeeds.
    EXPECT_EQ(ops->document_delete_attachment(doc, 0), KWPW_OK);
    EXPECT_EQ(list(), "two.txt:two ");
}

// A link to an attachment becomes a file that is pinned to the page, which opens as well.
TEST_F(Attachments, OpenFromPagesAlsoInAPdf)
{
    PackageBuilder package;
    package.page("<ofd:PathObject ID=\"9\" Boundary=\"10 10 20 20\"><ofd:Actions><ofd:Action "
                 "Event=\"CLICK\"><ofd:GotoA AttachID=\"7\"/></ofd:Action></ofd:Actions>"
                 "<ofd:AbbreviatedData>M 0 0 L 20 20</ofd:AbbreviatedData></ofd:PathObject>");
    package.documentTail = "<ofd:Attachments>Attachments.xml</ofd:Attachments>";
    package.part("Doc_0/Attachments.xml",
        PackageBuilder::root("Attachments")
            + "<ofd:Attachment ID=\"7\" Name=\"one\" Format=\"txt\"><ofd:FileLoc>one.txt</ofd:FileLoc>"
              "</ofd:Attachment></ofd:Attachments>");
    package.part("Doc_0/one.txt", "1");
    const std::string source = package.file("linked.ofd"), pdf = copy + "-linked.pdf",
                      back = copy + "-linked.ofd";
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    // The package has a link to the attachment, the PDF a pinned file; the same questions must get
    // the same answers from both.
    for (const std::string &file : { source, pdf }) {
        open(file);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_actions *actions = ops->page_get_click_actions(page);
        ASSERT_TRUE(actions) << file;
        int id = 0, area[4] = {};
        EXPECT_EQ(ops->action_get_gotoa(actions, &id, nullptr), KWPW_OK) << file;
        ops->action_get_rect(actions, area);
        // Holds for both files, so the place to click on has not moved by more than the rounding.
        EXPECT_NEAR(area[0], 37, 1) << file;
        kwpw_attachment *one = ops->document_get_attachment_by_id(doc, id);
        char *name = ops->attachment_get_name(doc, one);
        EXPECT_STREQ(name, "one") << file;
        ops->free(name);
        ops->attachment_release(doc, one);
        ops->document_release_actions(actions);
        ops->drop_page(page);
    }
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), back.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    open(back);
    EXPECT_EQ(list(), "one.txt:1 ") << "once, though it is pinned, too";
}

// Each node of the name tree holds the next one twice: there are 2^40 ways through them.
TEST_F(Attachments, OfATangledPdfAreFoundAtOnce)
{
    std::string file = "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles 4 0 R>>>>endobj\n"
                       "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 9 9]>>endobj\n"
                       "3 0 obj<</Type/Page/Parent 2 0 R>>endobj\n";
    // Objects 4 to 43 each name their successor twice, and 44 is the only one with a name.
    // Visiting each object once takes 41 steps.
    for (int i = 4; i < 44; ++i) {
        const std::string next = std::to_string(i + 1) + " 0 R ";
        file += std::to_string(i) + " 0 obj<</Kids[" + next + next + "]>>endobj\n";
    }
    open(writeFile("tangled.pdf", file + "44 0 obj<</Names[(a) 3 0 R]>>endobj\ntrailer<</Root 1 0 R>>\n"));
    EXPECT_EQ(ops->document_count_attachments(doc), 1);
}

// Lists of names often stand in the document's root, which MuPDF reads before it has the key.
TEST_F(Attachments, OfAProtectedPdfStay)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100,
        "/Names<</EmbeddedFiles<</Names[(first.txt)<</Type/Filespec/F(first.txt)/EF<<>>>>]>>>>"
        "/PageLabels<</Nums[0<</P(A-)/S/D>>]>>");
    const std::string path = testFolder() + "/protected.pdf";
    {
        // Writes the protected copy with MuPDF alone. The block ends before the engine opens it,
        // so context and document are gone by then.
        const TestContext ctx;
        pdf_document *pdf = pdf_open_document(ctx, file.name.c_str());
        pdf_write_options options = pdf_default_write_options;
        options.do_encrypt = PDF_ENCRYPT_AES_256;
        strcpy(options.upwd_utf8, "right");
        strcpy(options.opwd_utf8, "owner");
        pdf_save_document(ctx, pdf, path.c_str(), &options);
        pdf_drop_document(ctx, pdf);
    }
    // Hides the fixture's doc, so this one is closed by hand, before MuPDF reads the saved file.
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(path.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(ops->authenticate_password(doc, "wrong"), 0);
    // Counting the pages goes through the root while the key is still missing. Strings read at
    // that point are not decrypted, and must not be what is saved later.
    ops->count_pages(doc);
    ASSERT_EQ(ops->authenticate_password(doc, "right"), 1);
    ASSERT_EQ(ops->document_add_attachment_data(doc, "second.txt", 0, "2", 1), KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    const TestContext ctx;
    pdf_document *pdf = pdf_open_document(ctx, path.c_str());
    EXPECT_TRUE(pdf_authenticate_password(ctx, pdf, "right"));
    // Throws away what was read before the password, so that the root below is read again with the
    // key.
    pdf_clear_xref(ctx, pdf);
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    // Nums holds pairs of page index and label, so the label is at 1. Its prefix shows that
    // strings in the root survived, not just the attachments.
    EXPECT_STREQ(pdf_dict_get_text_string(
                     ctx, pdf_array_get(ctx, pdf_dict_getp(ctx, root, "PageLabels/Nums"), 1), PDF_NAME(P)),
        "A-");
    // The tree comes as a new dictionary with the names as keys, which has to be dropped. Both the
    // old entry and the added one must be in it, and the old name must be readable.
    pdf_obj *names = pdf_load_name_tree(ctx, pdf, PDF_NAME(EmbeddedFiles));
    EXPECT_EQ(pdf_dict_len(ctx, names), 2);
    EXPECT_STREQ(pdf_to_name(ctx, pdf_dict_get_key(ctx, names, 0)), "first.txt");
    pdf_drop_obj(ctx, names);
    pdf_drop_document(ctx, pdf);
}
