// What a document lacks is told, and nobody seals it.
#include "engine/table/whole.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/protected_pdf.h"
#include "tests/engine/signed_document.h"

#include <algorithm>
#include <unistd.h>

namespace {

// Another sum of that part in the package's directory.
std::string withWrongSum(std::string package, const std::string &part)
{
    // In a ZIP directory entry the name follows 46 fixed bytes, and the CRC-32 starts at byte 16
    // of them. With the name at 1046 the entry starts at 1000 and byte 1016 is flipped. rfind is
    // needed because the name also stands in the entry before the data, and the directory comes
    // last. The part must be in the package, since a failed search is not checked here.
    char &sum = package[package.rfind(part) - 46 + 16];
    sum = char(sum ^ 1);
    return package;
}

// Takes its own copy, so the caller's parts stay whole for other cases. Every entry of that exact
// name goes, the rest keep their order, and an unknown name changes nothing.
PackageParts without(PackageParts parts, const std::string &name)
{
    parts.erase(
        std::remove_if(parts.begin(), parts.end(), [&](const auto &part) { return part.first == name; }),
        parts.end());
    return parts;
}

// A page with a form of these bytes, that another revision has added to two empty pages.
std::string pdfWith(const std::string &content, const std::string &entries = "/Filter/FlateDecode")
{
    // The revision writes object 3, the first page, anew and adds its drawing as 8 and a font as
    // 9. Object 3 stands alone in the numbering, so the revision's table begins with "xref\n3 1",
    // which the tests search for to cut or move that table. Damage to stream 8 is therefore told
    // of page 1, while page 2 stays as it was in the first revision.
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    return revisedPdf(readFile(file.name),
        { { 3, "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 9 0 R>>>>/Contents 8 0 R>>" },
            { 8, pdfStream(entries, content) },
            { 9, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" } });
}

} // namespace

TEST(Whole, WhatADocumentLacksIsToldAndNotSealed)
{
    TestProvider provider;
    // Answers 0 for every certificate, so that the outcome of signing here hangs on the document
    // alone.
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string drawing = packed("0 0 1 rg 0 0 99 99 re f"), pdf = pdfWith(drawing);
    const PackageParts parts = threePages().parts();
    PackageParts listed = parts;
    // The package now names a list of seals that it does not contain. This is told as damage, yet
    // does not keep anybody from sealing.
    partOf(listed, "OFD.xml") = replaced(partOf(listed, "OFD.xml"), "</ofd:DocBody>",
        "<ofd:Signatures>Doc_0/Signs/Signatures.xml</ofd:Signatures></ofd:DocBody>");
    const std::string ofd = zipOf(parts), second = "Doc_0/Pages/Page_1/Content.xml";
    PackageParts erased = parts;
    // The length of 600 bytes is kept by zeros instead of XML. The sum of this part is altered as
    // well, so the case expects the same words as a page with a wrong sum alone.
    partOf(erased, second).assign(600, '\0');
    // Each case gives the bytes, the damage to be told and whether sealing still succeeds. The two
    // do not always go together, as the list of seals shows. A packed stream ends with a four-byte
    // sum: changing its last byte is damage, but dropping all four is not, as the drawing itself
    // is still complete. Likewise odd numbers such as 0.0.1 or --2 pass in a plain drawing, while
    // 9y or the operator rm do not.
    const struct {
        const char *what, *name;
        std::string bytes, damage;
        bool sealed;
    } cases[] = {
        { "a whole package", "a.ofd", ofd, "", true },
        { "a page with a wrong sum", "a.ofd", withWrongSum(ofd, second), "第 2 页已损坏", false },
        { "a page of zeros", "a.ofd", withWrongSum(zipOf(erased), second), "第 2 页已损坏", false },
        { "a page too few", "a.ofd", zipOf(without(parts, second)), "第 2 页缺失", false },
        { "no directory", "a.ofd", ofd.substr(0, ofd.find("PK\1\2")), "文件末尾缺失，最后的内容可能已丢失",
            false },
        { "no list of seals", "a.ofd", zipOf(listed), "签章数据缺失，无法确定文件是否签过章", true },
        { "a whole PDF", "a.pdf", pdf, "", true },
        { "without its last word", "a.pdf", pdf.substr(0, pdf.size() - 6), "", true },
        { "without the last table", "a.pdf", pdf.substr(0, pdf.rfind("xref\n3 1")),
            "文件末尾缺失，最后保存的内容可能已丢失", false },
        { "half of it", "a.pdf", pdf.substr(0, pdf.find("6 0 obj")),
            "文件末尾缺失，最后保存的内容可能已丢失；第 2 页有内容缺失", false },
        { "a wrong sum", "a.pdf", pdfWith(drawing.substr(0, drawing.size() - 1) + "?"), "第 1 页有内容已损坏",
            false },
        { "slips in a drawing that is not packed", "a.pdf",
            pdfWith("0 0 99 99 re f 0 0.0.1 1,5 rg 1e-5 --2 9 9 re fQ nan", ""), "", true },
        { "a wrong bit in its numbers", "a.pdf", pdfWith("0 0 1 rg 0 0 99 9y re f", ""), "第 1 页有内容已损坏",
            false },
        { "one in its operators", "a.pdf", pdfWith("0 0 1 rg 0 0 99 99 rm f", ""), "第 1 页有内容已损坏", false },
        { "no sum", "a.pdf", pdfWith(drawing.substr(0, drawing.size() - 4)), "", true },
    };
    for (const auto &test : cases) {
        Signed document(writeFile(test.name, test.bytes));
        const kwpw_result result = document.sign(provider);
        EXPECT_EQ(result == KWPW_OK, test.sealed) << test.what << ": " << document.message();
        // Only a refusal puts the damage into the message, behind a fixed beginning. For sealed
        // cases the damage is compared below without it.
        if (!test.sealed) {
            EXPECT_EQ(document.message(), "文件已损坏，不能签章：" + test.damage) << test.what;
        }
        EXPECT_EQ(kwpw_damage(document), test.damage) << test.what;
    }
}

// Who reads such a page learns of it, before anybody seals it.
TEST(Whole, APageThatIsTornIsNotShown)
{
    const std::string ofd = threePages().bytes();
    Signed document(writeFile("torn.ofd", withWrongSum(ofd, "Doc_0/Pages/Page_0/Content.xml")));
    kwpw_page *page = kwpw_load_page(document, 1);
    kwpw_pixmap *pixmap = nullptr;
    // Drawing reports an error of its own instead of giving a blank page. The damage is asked for
    // afterwards, and the conversion to PNG has to fail with the same code.
    EXPECT_EQ(kwpw_get_page_pixmap(page, &pixmap), KWPW_PAGE_UNREADABLE);
    EXPECT_EQ(kwpw_damage(document), "第 1 页已损坏");
    EXPECT_EQ(kwpw_document_convert(document, (testFolder() + "/torn.png").c_str(), "png", 1),
        KWPW_PAGE_UNREADABLE);
}

TEST(Whole, ASealOnADamagedDocumentIsDoubtful)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    // Saved before the seals are cleared, because this sealed copy is taken apart and damaged
    // further down.
    const std::string saved = document.save();
    ASSERT_EQ(kwpw_clear_signs(document), KWPW_OK);
    document.save("cleared.ofd");
    EXPECT_EQ(kwpw_damage(document), "") << "its list of seals went with them";
    const PackageParts parts = partsOf(saved);
    PackageParts more = parts;
    more.emplace_back("Doc_0/notes.txt", "of no use");
    // Packing the same parts anew must not disturb the seal. Without this check, the "partly"
    // below could come from the packing and not from the wrong sum.
    EXPECT_EQ(Signed(writeFile("sealed.ofd", zipOf(parts))).verify(provider), "0");
    // The added text file and the wrong sum are both in this package. The sum belongs to OFD.xml,
    // the part that the message then names.
    Signed damaged(writeFile("sealed.ofd", withWrongSum(zipOf(more), "OFD.xml")));
    EXPECT_EQ(damaged.verify(provider), "partly");
    EXPECT_NE(damaged.message().find("文件已损坏：OFD.xml已损坏"), std::string::npos) << damaged.message();
}

// Who takes something out of a damaged document gets what is left, and hears of it.
TEST(Whole, WhatADamagedDocumentGivesIsNoPlainSuccess)
{
    const std::string drawing = packed("0 0 1 rg 0 0 99 99 re f"), target = testFolder() + "/made.";
    const std::string torn = writeFile("torn.pdf", pdfWith(drawing.substr(0, drawing.size() - 1) + "?")),
                      sound = writeFile("sound.pdf", pdfWith(drawing));
    const PackageParts parts = threePages().parts();
    const std::string lacking = writeFile("lacking.ofd", zipOf(without(parts, "Doc_0/PublicRes.xml")));
    // The last column is the message expected with KWPW_INCOMPLETE, and null stands for plain
    // success. Page 2 of the torn file converts with KWPW_OK because only page 1 is torn: what
    // counts is the pages asked for, and an empty choice of pages takes in the torn one too. The
    // files are held by reference, so the strings above must outlive the table.
    const struct {
        const std::string &file;
        const char *format, *pages, *lacks; // null: nothing of these pages
    } cases[] = {
        { torn, "txt", "1", "原文件已损坏：第 1 页有内容已损坏" },
        { torn, "pdf", "", "原文件已损坏：第 1 页有内容已损坏" },
        { torn, "pdf", "2", nullptr },
        { lacking, "ofd", "", "原文件已损坏：PublicRes.xml缺失" },
        { sound, "pdf", "", nullptr },
    };
    for (const auto &test : cases) {
        const std::string made = target + test.format;
        // Several cases write the same made.pdf. Were the earlier one left there, the check that a
        // file was made would pass even if this conversion wrote nothing.
        remove(made.c_str());
        Signed document(test.file);
        EXPECT_EQ(kwpw_document_convert_range(document, made.c_str(), test.format, 1, test.pages, 0),
            test.lacks ? KWPW_INCOMPLETE : KWPW_OK)
            << test.file << " " << test.pages;
        // An incomplete result still leaves a file to read, so the caller gets both the output and
        // the warning.
        EXPECT_EQ(access(made.c_str(), R_OK), 0) << test.file;
        if (test.lacks) {
            EXPECT_EQ(document.message(KWPW_INCOMPLETE), test.lacks);
        }
    }
    // Each name ends with a zero byte, the last one too. The length is passed along with the data,
    // since a plain C string would end after the first name.
    const std::string files = sound + '\0' + torn + '\0';
    EXPECT_EQ(
        kwpw_document_convert_files((target + "pdf").c_str(), "pdf", "", files.data(), int(files.size())),
        KWPW_INCOMPLETE);
    // No document is open here, so the failure is asked for with null. The text starts with the
    // name of the file concerned, as a list of several files would otherwise leave it open which
    // one was damaged.
    EXPECT_STREQ(kwpw_get_last_failure(nullptr), "torn.pdf：原文件已损坏：第 1 页有内容已损坏");

    // Inserted pages could be sealed afterwards.
    Signed other(sound);
    // Unlike a conversion, inserting refuses the torn page outright. The refusal concerns that
    // page only: page 2 of the same file goes in right after it.
    EXPECT_EQ(kwpw_insert_page_from_file(other, torn.c_str(), "1", 1), KWPW_DAMAGED);
    EXPECT_EQ(kwpw_insert_page_from_file(other, torn.c_str(), "2", 1), KWPW_OK);
}

// The mended file is in order, and the received one stays as it came.
TEST(Whole, ADamagedPdfIsMendedIntoAnotherFile)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string drawing = packed("0 0 1 rg 0 0 99 99 re f"), whole = pdfWith(drawing);
    // Two kinds of damage are mended: a drawing whose sum is wrong, and a last revision that has
    // lost its table and all behind it.
    for (const std::string &bytes :
        { pdfWith(drawing.substr(0, drawing.size() - 1) + "?"), whole.substr(0, whole.rfind("xref\n3 1")) }) {
        const std::string received = writeFile("received.pdf", bytes);
        Signed document(received);
        // Makes sure that the file really is refused before it is mended, or the checks after it
        // would prove nothing.
        ASSERT_NE(kwpw_seal_refusal(document, true), "");
        // The colour is taken before saving, since declarations in one statement are evaluated
        // from left to right. It records what the damaged document showed, to compare with the
        // mended file.
        const std::string shown = colorAt(document, 1, 5, 90), mended = document.save("mended.pdf");
        EXPECT_EQ(kwpw_damage(document), "");
        EXPECT_EQ(readFile(received), bytes);
        Signed again(mended);
        EXPECT_EQ(colorAt(again, 1, 5, 90), shown);
        // White would read 999. Two blank pages would also be equal, so the comparison above needs
        // this check beside it.
        EXPECT_NE(shown, "999");
        EXPECT_EQ(again.sign(provider), KWPW_OK) << again.message();
    }

    Signed twice(writeFile("twice.pdf", whole));
    ASSERT_EQ(twice.sign(provider), KWPW_OK) << twice.message();
    // The size with one seal marks where the second save begins to add its bytes.
    const size_t first = readFile(twice.save("first.pdf")).size();
    ASSERT_EQ(twice.sign(provider, 2), KWPW_OK) << twice.message();
    const std::string sealed = readFile(twice.save("second.pdf"));
    // Cuts halfway between the two sizes: with 10000 and 14000 bytes, 12000 are kept. The first
    // sealed state is then complete, and the revision with the second seal breaks off in its
    // middle.
    Signed cut(writeFile("cut.pdf", sealed.substr(0, (first + sealed.size()) / 2)));
    ASSERT_NE(kwpw_damage(cut), "");
    Signed kept(cut.save("kept.pdf"));
    EXPECT_EQ(kwpw_damage(kept), "");
    // Mending falls back to the last complete state and must leave its bytes as they were signed,
    // or the first seal would no longer verify.
    EXPECT_EQ(kept.verify(provider), "0") << "the state with the first seal";
}

// A flipped letter of a name in the directory: the part seems never to have been there.
TEST(Whole, APartUnderAnotherNameIsDamage)
{
    TestProvider provider;
    // The last place where the name occurs is in the directory. There the flipped bit turns the
    // letter a into a backquote, while the name in front of the part's data stays right, so the
    // two differ.
    std::string package = threePages().bytes();
    package[package.rfind("a.png")] ^= 1;
    Signed document(writeFile("misnamed.ofd", package));
    EXPECT_EQ(document.sign(provider), KWPW_SIGN_FAILED);
    EXPECT_NE(document.message().find("名称已损坏"), std::string::npos) << document.message();
    // The integrity call has to refuse the document just as signing does.
    EXPECT_EQ(kwpw_do_integrity(document, provider, "id", 2), KWPW_SIGN_FAILED);
}

// What disks and cables lose, and no sum tells.
TEST(Whole, AStreamThatEndsEarlyAndAnEmptySectorAreDamage)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string drawing = packed("0 0 1 rg 0 0 99 99 re f");
    std::string pdf = pdfWith(drawing),
                padded = replaced(pdf, "/BaseFont/", std::string(1500, ' ') + "/BaseFont/");
    // Half of the packed bytes, put into a stream object of their own, so that the packed data
    // ends before its own end mark.
    std::string early = pdfWith(drawing.substr(0, drawing.size() / 2));
    // Finds a sector, 512 bytes from a multiple of 512, that lies wholly within the 1500 spaces.
    // With /BaseFont/ at 3000, 1900 is rounded down to 1536, and one more sector gives 2048 to
    // 2560, inside the spaces from 1500 to 3000. Only padding is lost, so nothing but the zeros
    // can give the damage away.
    const size_t sector = (padded.rfind("/BaseFont/") - 1100) / 512 * 512 + 512;
    padded.replace(sector, 512, 512, '\0');
    // The percent sign makes the long run of ones a comment in the drawing, so losing some of them
    // changes no operator.
    std::string plain = pdfWith("0 0 99 99 re f %" + std::string(1500, '1'), ""); // has no sum
    // Here the start of the ones is rounded up: from 1000 to 1024, and the zeros reach 1536.
    // Rounding skips at most 511 bytes, so the sector always fits into the run of 1500.
    plain.replace((plain.find(std::string(1500, '1')) + 511) / 512 * 512, 512, 512, '\0');
    for (const std::string &bytes : { early, padded, plain }) {
        Signed document(writeFile("lost.pdf", bytes));
        EXPECT_EQ(document.sign(provider), KWPW_SIGN_FAILED);
        EXPECT_EQ(document.message().find("文件已损坏，不能签章"), 0U) << document.message();
        // Only the two files with a zeroed sector are told to have lost a piece. The stream that
        // ends early is refused in other words.
        EXPECT_EQ(document.message().find("有一段丢失") != std::string::npos, bytes != early);
    }
}

// One wrong bit in an object leaves other letters or none. Slips of programs look otherwise, and are none.
TEST(Whole, AWordThatNoProgramWritesIsDamage)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string pdf = pdfWith(packed("0 0 1 rg 0 0 99 99 re f"));
    // The first text is replaced by the second in an otherwise sound file. Unknown keys such as
    // /title, a name with a space and numbers like -30.-1 pass. Altered known words, control
    // characters within a name, a stray sign in a hex string and a matrix of five numbers do not.
    const struct {
        const char *written, *read;
        bool sealed;
    } cases[] = {
        { "/BaseFont/Helvetica", "/BaseFgnt/Helvetica", false },
        { "/Subtype/Type1", "/Subtype/Vype1", false },
        { "/Font<</F 9 0 R>>", "/Font<</F 9 0 P>>", false },
        { "/Font<</F 9 0 R>>", "/Font<</F 9 0 R|>", false },
        { "/Font<</F 9 0 R>>", "/Font<</F 9\b0 R>>", false },
        { "/Filter/FlateDecode", "/Filter/FlateDecodg", false },
        { "/FlateDecode/Length ", "/FlateDecode/Length%", false },
        { "/BaseFont/Helvetica", "/BaseFont/Arial Bold", true },
        { "/BaseFont/Helvetica", "/BaseFont/Helvetica/Missing -30.-1", true },
        { "/BaseFont/Helvetica", "/baseFont/Helvetica", false },
        { "/Type/Font", "/Type'Font", false },
        { "/Font<</F 9 0 R>>", "/Font<</F 9 0 R/title(a)>>", true },
        { "/Font<</F 9 0 R>>", "/Font<</F 9 0 R/ 9 0 R/Sect/P/Formtype 1>>", true },
        { "/BaseFont/Helvetica", "/BaseFont/Helvetica/FontBBox[0 0 9 9]/Matrix[1 0 0 1  0]", false },
        { "/BaseFont/Helvetica", "/BaseFont/Helvet\x0bica", false },
        { "/BaseFont/Helvetica", "/BaseFont/Helvetica/Z<00&0>", false },
    };
    for (const auto &test : cases) {
        std::string bytes = pdf;
        // Both places are looked up before the change, so the table's position is still the old
        // one when the new one is reckoned from it.
        const size_t at = bytes.rfind(test.written), table = bytes.rfind("xref\n3 1");
        const bool fits = strlen(test.written) == strlen(test.read);
        bytes.replace(at, strlen(test.written), test.read);
        // The number behind the last startxref has to follow the table, or that alone would be
        // damage. Adding /title(a) makes nine bytes more, so a table at 2000 is written as 2009.
        // The 10 skips the word and its line break.
        if (!fits) // the table stands further on
            bytes.replace(bytes.rfind("startxref\n") + 10, std::to_string(table).size(),
                std::to_string(table + strlen(test.read) - strlen(test.written)));
        Signed document(writeFile("torn.pdf", bytes));
        EXPECT_EQ(document.sign(provider) == KWPW_OK, test.sealed) << test.read << document.message();
        // Saving after the seal must not bring in anything that the same checks would take for
        // damage when the file is opened again.
        EXPECT_EQ(test.sealed ? kwpw_damage(Signed(document.save())) : "", "") << test.read;
    }
}

// Each white row takes one bit. Programs also write fewer rows than the picture has, and bytes behind the mark
// that ends them: such a picture is drawn anew below a seal.
TEST(Whole, AFaxThatBreaksOffIsDamaged)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // The end mark of the fax data is three bytes. 90 bytes of ones are 720 white rows, the whole
    // /Height given below, and 45 bytes are half of them.
    const std::string end = { 0, 0x10, 1 }, rows(90, '\xff'), half(45, '\xff');
    // The flag stays tells whether the saved file still holds the fax bytes unchanged. The third
    // case puts a byte 2 after 360 rows and fills up to 90 bytes again, so it has the full length
    // and its end mark but a broken code in the middle. It is refused, and its bytes are left
    // alone.
    const struct {
        std::string fax;
        const char *damage;
        bool stays;
    } cases[] = {
        { rows + end, "", true },
        { half + end + std::string(40, 'x'), "", false },
        { half + "\2" + rows.substr(46) + end, "第 1 页有内容已损坏", true },
    };
    const std::string picture = "/Type/XObject/Subtype/Image/Width 16/Height 720/BitsPerComponent 1/ColorSpace"
                                "/DeviceGray/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 16>>";
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    for (const auto &test : cases) {
        Signed document(writeFile("fax.pdf",
            revisedPdf(readFile(file.name),
                { { 3, "<</Type/Page/Parent 2 0 R/Resources<</XObject<</I 9 0 R>>>>/Contents 8 0 R>>" },
                    { 8, pdfStream("", "99 0 0 99 0 0 cm /I Do") }, { 9, pdfStream(picture, test.fax) } })));
        EXPECT_EQ(document.sign(provider) == KWPW_OK, !*test.damage) << document.message();
        EXPECT_EQ(kwpw_damage(document), test.damage);
        const std::string kept = pdfObject(readFile(document.save()), 9);
        EXPECT_EQ(kept.find(test.fax) != kept.npos, test.stays);
    }
}

// A transfer that takes bytes for text moves all places, and changes how long the streams are.
TEST(Whole, APdfThatWasSentAsTextIsDamaged)
{
    const std::string picture = "/Type/XObject/Subtype/Image/Width 4/Height 2/BitsPerComponent 8/ColorSpace"
                                "/DeviceGray";
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    // The picture needs 4 times 2 bytes, and both streams are sent with eight. Turning line ends
    // into single ones leaves four, and doubling them makes sixteen, so the recorded length is
    // wrong either way.
    for (const auto &[sent, arrived] : { std::pair{ "\r\n\r\n\r\n\r\n", "\n\n\n\n" },
             { "\n\n\n\n\n\n\n\n", "\r\n\r\n\r\n\r\n\r\n\r\n\r\n\r\n" } }) {
        // Object 9 stands behind the stream, so its place moves with the change. No page shows the
        // picture, and the damage is told of the file and not of a page.
        const std::string pdf = revisedPdf(
            readFile(file.name), { { 8, pdfStream(picture, sent) }, { 9, "<</A 8 0 R>>" } });
        std::string changed = pdf;
        // The search starts at the picture's colour space, so that line breaks earlier in the file
        // are left alone.
        changed.replace(changed.find(sent, changed.find("Gray")), strlen(sent), arrived);
        // The unchanged file is the control: a stream of nothing but line ends is no damage in
        // itself.
        EXPECT_EQ(kwpw_damage(Signed(writeFile("sent.pdf", pdf))), "");
        EXPECT_EQ(kwpw_damage(Signed(writeFile("sent.pdf", changed))),
            "文件内容的长度与记载不符，可能在传输中被改动");
    }
}

// What pages share is missing on each of them, whichever others stand between.
TEST(Whole, ChosenPagesLackWhatTheyShow)
{
    // Objects 5 and 7 are the second and third page, and both draw the torn stream 20. Choosing 1
    // and 4 avoids it. Choosing 1 and 3 must name page 3, although page 2 uses the stream first
    // and is not among the chosen.
    const std::string bad = packed("0 0 1 rg 0 0 99 99 re f"), torn = bad.substr(0, bad.size() - 1) + "?";
    const PdfFile file({ "1 0 0 rg", "1 0 0 rg", "1 0 0 rg", "1 0 0 rg" }, 100, 100);
    const std::string page = "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 20 0 R>>";
    Signed document(writeFile("shared.pdf",
        revisedPdf(readFile(file.name),
            { { 5, page }, { 7, page }, { 20, pdfStream("/Filter/FlateDecode", torn) } })));
    EXPECT_EQ(kwpw_document_check_pages(document, "1,4"), KWPW_OK);
    EXPECT_EQ(kwpw_document_check_pages(document, "1,3"), KWPW_INCOMPLETE);
    EXPECT_EQ(document.message(KWPW_INCOMPLETE), "原文件已损坏：第 3 页有内容已损坏");
}

// Half a scan is sharp and gray below; as a page it would pass for a whole one.
TEST(Whole, HalfAPhotoIsTold)
{
    TestProvider provider;
    const std::string png = writeFile("scan.png", rgbPicture(1000, 1000, { 200, 30, 30 })),
                      jpeg = testFolder() + "/scan.jpg", made = testFolder() + "/scan.ofd";
    ASSERT_EQ(kwpw_document_convert_file(png.c_str(), jpeg.c_str(), "", "jpg", 1, "", 0), KWPW_OK);
    const std::string whole = readFile(jpeg);
    // The length 30 is given because the literal is full of zero bytes. It holds the head of a
    // bitmap: pixels from byte 54, 100 by 100, 24 bits each.
    std::string bitmap("BM\0\0\0\0\0\0\0\0\66\0\0\0\50\0\0\0\144\0\0\0\144\0\0\0\1\0\30\0", 30),
        wrong = readFile(png);
    // A row takes 300 bytes, a multiple of four, so no padding is needed between rows. The zeros
    // also fill the rest of the 54-byte head.
    bitmap.resize(54 + 300 * 100, '\0');
    // A PNG closes with an end chunk of 12 bytes, so the thirteenth byte from the end is the last
    // one of the sum before it.
    wrong[wrong.size() - 13] ^= 1; // the sum behind its pixels
    const struct {
        std::string bytes;
        kwpw_result result;
    } others[] = { { bitmap, KWPW_OK }, { bitmap.substr(0, bitmap.size() / 2), KWPW_INCOMPLETE },
        { wrong, KWPW_INCOMPLETE } };
    for (const auto &[bytes, result] : others) // their decoders tell nothing
        EXPECT_EQ(kwpw_document_convert_file(
                      writeFile("other.bmp", bytes).c_str(), made.c_str(), "", "ofd", 1, "", 0),
            result);
    // The whole photo goes first, to show that the route from JPEG to a sealed OFD works. The
    // other round keeps two thirds of the bytes under the same name, which is why the JPEG was
    // read into memory before.
    for (const bool half : { false, true }) {
        writeFile("scan.jpg", half ? whole.substr(0, whole.size() * 2 / 3) : whole);
        EXPECT_EQ(kwpw_document_convert_file(jpeg.c_str(), made.c_str(), "", "ofd", 1, "", 0),
            half ? KWPW_INCOMPLETE : KWPW_OK);
        Signed document(made);
        // The new OFD is a sound package in itself, but must still be refused a seal when its
        // photo was cut short.
        EXPECT_EQ(document.sign(provider) == KWPW_OK, !half) << document.message();
    }
}

TEST(Passwords, ALockedPageIsNotMissing)
{
    const std::string locked = testFolder() + "/locked.ofd";
    ASSERT_EQ(kwpw_file_pwd_encrypt_page(threePages().file().c_str(), locked.c_str(), nullptr, "secret", "2"),
        KWPW_OK);
    Signed document(locked);
    kwpw_page *page = kwpw_load_page(document, 2);
    kwpw_pixmap *pixmap = nullptr;
    // Drawing is tried before the password is given, and its result is left open. What matters is
    // that the attempt does not mark the page as damaged.
    kwpw_get_page_pixmap(page, &pixmap);
    kwpw_drop_pixmap(document, pixmap);
    kwpw_drop_page(page);
    EXPECT_EQ(kwpw_damage(document), "");
    ASSERT_EQ(kwpw_open_encrypt_document(document, nullptr, "secret"), KWPW_OK);
    // With the password the locked page is checked like the others, and nothing may be left over
    // from the first attempt.
    EXPECT_EQ(kwpw_document_check_pages(document, "all"), KWPW_OK);
}

// A picture's palette stands in the head of its stream, which laying out the page has read.
TEST(Passwords, ADocumentLooksAsWithoutOne)
{
    // The one pixel has the value 0 and picks the first palette entry, 00ff00, which reads as 090.
    // The picture is scaled far beyond the page, so the point looked at lies inside it.
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    const std::string plain = writeFile("plain.pdf",
        revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Resources<</XObject<</I 8 0 R>>>>/Contents 9 0 R>>" },
                { 8,
                    pdfStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                              "/ColorSpace[/Indexed/DeviceRGB 1<00ff00ff0000>]",
                        std::string(1, '\0')) },
                { 9, pdfStream("", "999 0 0 999 0 0 cm /I Do") } }));
    for (const int method :
        { PDF_ENCRYPT_RC4_40, PDF_ENCRYPT_RC4_128, PDF_ENCRYPT_AES_128, PDF_ENCRYPT_AES_256 }) {
        Signed document(protectedPdf(plain, ~0, "right", method));
        int box[4];
        kwpw_get_page_box(document, 1, 0, box);
        // The page is loaded before the password and held until the end, so that whatever was read
        // without the key is still around when the password arrives. A palette kept from then
        // would give a wrong colour below.
        kwpw_page *held = kwpw_load_page(document, 1);
        ASSERT_EQ(kwpw_authenticate_password(document, "right"), 1);
        EXPECT_EQ(colorAt(document, 1, 5, 5), "090") << method;
        EXPECT_EQ(kwpw_damage(document), "") << method;
        EXPECT_EQ(kwpw_drop_page(held), KWPW_OK);
    }
}
