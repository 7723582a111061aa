/*
 * Saves PDF documents in many states and checks what reaches the disk. A typical test writes a
 * small file, opens it through the function table in ops, changes it, saves it and then looks at
 * the raw bytes or opens the result again. Pages are filled with one flat colour, so the colour of
 * a single pixel tells which page stands where. Comparing the old bytes with the start of the new
 * ones tells an appended change from a file written anew, and searching for a marker such as
 * "secret" shows whether removed content is still there. The last tests call the PDF library
 * directly, for cases that the function table cannot bring about.
 */
#include "engine/fitz/replace_file.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/util.h"
#include "engine/mupdf/document_state.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/save.h"
#include "engine/pdf/sign.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/protected_pdf.h"
#include "tests/engine/signed_document.h"

#include <gtest/gtest.h>

#include <csignal>
#include <functional>
#include <sys/resource.h>
#include <unistd.h>

namespace {

// The fixture holds the function table and the helpers that need it. Google Test makes a new
// object of it for each test, so no document or table passes from one test to the next through it.
class SavePdf : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
    // The caller has to close what it gets. A failure is recorded with EXPECT, since ASSERT
    // returns without a value and cannot stand in a function that returns one; after a failed
    // opening the test goes on with whatever doc holds.
    kwpw_document *open(const std::string &name)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &doc, 0), KWPW_OK);
        return doc;
    }
    // Opens the file a second time on its own, so the count comes from what was written and not
    // from the state of a document that a test still has open.
    int pagesIn(const std::string &name)
    {
        kwpw_document *doc = open(name);
        const int count = ops->count_pages(doc);
        ops->close_document(doc);
        return count;
    }
    // The document with other objects behind its own; "@" in them is the number of the first.
    std::string withObjects(const PdfFile &file, const std::vector<std::string> &objects)
    {
        // The result is an incremental update: the old bytes stay as they are, and behind them
        // come the new objects, a table of just these, and a trailer whose /Prev leads to the old
        // table.
        std::string text = readFile(file.name);
        // Both numbers are read from the end of the file, where the newest trailer stands. The
        // added 6 and 10 skip the words "/Size " and "startxref" with its line break.
        const size_t size = text.rfind("/Size ") + 6, previous = text.rfind("startxref") + 10;
        // /Size is one more than the highest object number, so it is the first free one. A file of
        // three pages has /Size 9, and its first added object becomes number 9.
        const int first = atoi(text.c_str() + size);
        const std::string prev = std::to_string(atoi(text.c_str() + previous));
        std::string table;
        for (size_t i = 0; i < objects.size(); ++i) {
            std::string body = objects[i];
            int number = first + int(i);
            // "=4 <<...>>" gives number 4 and the body behind the first space. As the update is
            // read before the older table, this version hides the old object 4. "@" still stands
            // for the first free number in such a body.
            if (body[0] == '=') { // in place of an object that is there
                number = atoi(body.c_str() + 1);
                body.erase(0, body.find(' '));
            }
            // Ends because the digits put in place of "@" never contain another one.
            for (size_t at; (at = body.find('@')) != body.npos;)
                body.replace(at, 1, std::to_string(first));
            char line[40];
            // Each object gets a section of its own in the table, so the numbers need not follow
            // one another. The offset is the length of the text so far and must be taken before
            // the object is added in the next lines.
            snprintf(line, sizeof line, "%d 1\n%010zu 00000 n \n", number, text.size());
            table += line;
            text += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
        }
        const std::string start = std::to_string(text.size());
        // /Size is fixed at 30, so objects given here must have numbers below that. The root is
        // object 1, which a test may replace with "=1".
        text += "xref\n" + table + "trailer<</Root 1 0 R/Size 30/Prev " + prev + ">>\nstartxref\n" + start
            + "\n%%EOF\n";
        return writeFile("objects.pdf", text);
    }
    // Gives the pixel as six hex digits, red first: "ff0000" is pure red. Pages count from 1, and
    // x and y must lie within the picture, as they are not checked. The text stays empty when the
    // page or its picture cannot be had, so a comparison with a colour then fails.
    std::string colour(kwpw_document *doc, int number, int x, int y)
    {
        kwpw_page *page = ops->load_page(doc, number);
        kwpw_pixmap *pixmap = nullptr;
        char text[8] = "";
        if (page && ops->get_page_pixmap(page, &pixmap) == KWPW_OK) {
            // A pixel has four bytes and rows follow one another without padding, so the pixel at
            // x 5, y 2 of a picture 100 wide starts at byte (2 * 100 + 5) * 4 = 820. Its bytes are
            // in the order blue, green, red, hence the indices 2, 1, 0 below.
            const unsigned char *at = ops->pixmap_get_samples(pixmap)
                + (y * ops->pixmap_get_width(pixmap) + x) * 4;
            snprintf(text, sizeof text, "%02x%02x%02x", at[2], at[1], at[0]);
            ops->drop_pixmap(doc, pixmap);
        }
        ops->drop_page(page);
        return text;
    }
    kwpw_ops *ops = nullptr;
};

// Three pages, described in one stream of objects, as are their notes. `plain`: behind the table that tells
// where, there is one for readers of old, which hides them all.
std::string packedPdf(bool plain = false)
{
    // The table starts with the entry of object 0, which is free. An entry has 14 hex digits for
    // the widths 1, 4 and 2 bytes given in /W: kind, place, and generation or index.
    std::string heads, bodies, text = "%PDF-1.7\n", table = "0000000000FFFF";
    // Entries are kept by object number because the objects are made in another order (3, 9, 6, 4,
    // 10, 7 and so on), while the table has to list them from 0 upwards.
    std::string kinds[14];
    const auto hex = [](size_t value, int digits) {
        char number[24];
        snprintf(number, sizeof number, "%0*zX", digits, value);
        return std::string(number);
    };
    int index = 0;
    // Adds an object to the packed stream, number 12. The heads collect pairs of number and offset
    // within the bodies, and the table entry has kind 02, the stream's number and the index in it.
    // Object 4 is the third one added, so its entry is 02 0000000C 0002.
    const auto member = [&](int number, const std::string &body) {
        heads += std::to_string(number) + " " + std::to_string(bodies.size()) + " ";
        bodies += body + "\n";
        kinds[number] = "02" + hex(12, 8) + hex(size_t(index++), 4);
    };
    // An object that stands by itself has kind 01 and its offset in the file, which must be noted
    // before the text grows.
    const auto object = [&](int number, const std::string &body) {
        kinds[number] = "01" + hex(text.size(), 8) + "0000";
        text += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
    };
    const auto stream = [&](int number, const std::string &head, const std::string &body) {
        object(number,
            "<<" + head + "/Length " + std::to_string(body.size()) + ">>stream\n" + body + "\nendstream");
    };
    object(1, "<</Type/Catalog/Pages 2 0 R>>");
    object(2, "<</Type/Pages/Count 3/Kids[3 0 R 4 0 R 5 0 R]/MediaBox[0 0 283 283]>>");
    const char *const colours[] = { "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" };
    // Page n, from 0, has object 3 + n for itself, 6 + n for its content and 9 + n for its note.
    // Page and note go into the packed stream; the content is a stream, and PDF does not allow a
    // stream inside another, so it stands by itself.
    for (int page = 0; page < 3; ++page) {
        const std::string content = std::to_string(6 + page), note = std::to_string(9 + page);
        member(3 + page, "<</Type/Page/Parent 2 0 R/Contents " + content + " 0 R/Annots[" + note + " 0 R]>>");
        member(9 + page,
            "<</Type/Annot/Subtype/Link/Rect[0 0 1 1]/Contents(of page " + std::to_string(page + 1) + ")>>");
        stream(6 + page, "", colours[page] + std::string(" 0 0 9999 9999 re f"));
    }
    // Has to come after the loop, when the number of members and the length of the heads are
    // known. /First is that length, because the bodies follow the heads directly.
    stream(12, "/Type/ObjStm/N " + std::to_string(index) + "/First " + std::to_string(heads.size()),
        heads + bodies);
    const std::string start = std::to_string(text.size());
    // The table is a stream object too and lists itself. Its entry must be set here, since the
    // call that writes object 13 sets it only after the table's text has been put together.
    kinds[13] = "01" + hex(text.size(), 8) + "0000";
    for (int number = 1; number < 14; ++number)
        table += kinds[number];
    // The ">" ends the hex data for the filter.
    stream(13, "/Type/XRef/Size 14/W[1 4 2]/Root 1 0 R/Filter/ASCIIHexDecode", table + ">");
    if (!plain)
        return text + "startxref\n" + start + "\n%%EOF\n";
    // The old kind of table calls all 14 numbers free. Only /XRefStm in its trailer leads to the
    // real places, so whoever skips that key finds no object at all. Each line has the 20 bytes
    // that the format demands.
    std::string free;
    for (int number = 0; number < 14; ++number)
        free += "0000000000 65535 f \n";
    return text + "xref\n0 14\n" + free + "trailer<</Size 14/Root 1 0 R/XRefStm " + start + ">>\nstartxref\n"
        + std::to_string(text.size()) + "\n%%EOF\n";
}

} // namespace

// Loading a page and dropping it again must not count as a change: the copy has to equal the
// source byte for byte.
TEST_F(SavePdf, KeepsTheBytesOfAnUnchangedDocument)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    const std::string before = readFile(file.name), copy = testFolder() + "/copy.pdf";
    kwpw_document *doc = open(file.name);
    ops->drop_page(ops->load_page(doc, 1));
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(readFile(copy), before);
}

// Else copies would be much larger than what they were made of. Changes go behind them like behind others.
TEST_F(SavePdf, CopiesOfPackedObjectsArePackedToo)
{
    const std::string source = writeFile("packed.pdf", packedPdf()), copy = testFolder() + "/copy.pdf";
    ASSERT_EQ(
        ops->document_convert_file(source.c_str(), copy.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    const std::string bytes = readFile(copy);
    EXPECT_NE(bytes.find("/ObjStm"), bytes.npos);
    // The source's packed stream has no filter, so "/Annots" can be read in its bytes. Where the
    // word cannot be found in the copy, the page objects are inside a compressed stream.
    EXPECT_EQ(bytes.find("/Annots"), bytes.npos) << "pages stand within";
    EXPECT_EQ(pagesIn(copy), 3);
    kwpw_document *const doc = open(copy);
    ASSERT_EQ(ops->delete_page(doc, 2), KWPW_OK);
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(pagesIn(copy), 2);
}

// Such as a page that was sealed.
TEST_F(SavePdf, AnUpdateOfPackedObjectsStaysWhenTheFileIsReadAnew)
{
    // Object 3 is page 1, which first stood in the packed stream with red content. The update
    // gives it content 8, which is blue, so "0000ff" shows that the newer version is used and
    // "ff0000" would mean the packed one came back.
    std::string pdf = revisedPdf(packedPdf(), { { 3, "<</Type/Page/Parent 2 0 R/Contents 8 0 R>>" } });
    for (const bool damaged : { false, true }) {
        if (damaged)
            pdf.replace(pdf.rfind("startxref\n") + 10, 1, "9");
        kwpw_document *const doc = open(writeFile("updated.pdf", pdf));
        EXPECT_EQ(colour(doc, 1, 5, 5), "0000ff") << damaged;
        ops->close_document(doc);
    }
}

// After saving under another name the document belongs to the new file. The second save therefore
// reaches the copy, which goes from two pages to one, while the source keeps its three.
TEST_F(SavePdf, WritesEveryEditAndGoesOnWithTheNewFile)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    const std::string copy = testFolder() + "/edited.pdf";
    kwpw_document *doc = open(file.name);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(pagesIn(file.name), 3);
    EXPECT_EQ(pagesIn(copy), 1);
}

TEST_F(SavePdf, PutsChangesBehindWhatWasSigned)
{
    const std::string signature = "<</FT/Sig/T(s)/V<</Type/Sig/ByteRange[0 1 2 3]/Contents<00>>>>>";
    const PdfFile file(
        { "1 0 0 rg", "0 1 0 rg" }, 100, 100, "/AcroForm<</SigFlags 3/Fields[" + signature + "]>>");
    const std::string before = readFile(file.name);
    kwpw_document *doc = open(file.name);
    // The second round appends to a file that already has an update behind it. In both rounds the
    // signed bytes must be found unchanged at the start, as a signature holds only for the exact
    // bytes it covers.
    for (int i = 0; i < 2; ++i) {
        ops->drop_page(ops->insert_default_page(doc, 1));
        ASSERT_EQ(ops->save_document(doc), KWPW_OK);
        EXPECT_EQ(readFile(file.name).compare(0, before.size(), before), 0);
    }
    ops->close_document(doc);
    EXPECT_EQ(pagesIn(file.name), 4);
}

TEST_F(SavePdf, LeavesTheOldFileWhenTheDiskIsFull)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    const std::string before = readFile(file.name);
    kwpw_document *doc = open(file.name);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);

    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // A limit of 100 bytes on the size of files stands in for a full disk. The hard limit is kept,
    // so that the soft one can be raised again afterwards.
    const rlimit tiny = { 100, limit.rlim_max };
    // Writing beyond the limit raises SIGXFSZ, which by default ends the process. Once it is
    // ignored, the write fails with an error that the saving code can report.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tiny);
    const kwpw_result result = ops->save_document(doc);
    // The limit holds for the whole process, so it is lifted before any check, which might itself
    // write to a file.
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, handler);

    EXPECT_EQ(result, KWPW_IN_USE);
    EXPECT_EQ(readFile(file.name), before);
    // The failed attempt must leave the document usable: the same change is saved once there is
    // room, and two pages remain.
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(pagesIn(file.name), 2);
}

TEST_F(SavePdf, TellsWhyInWholeCharactersHoweverLongTheNameIs)
{
    const PdfFile file({ "1 0 0 rg" }, 20, 20);
    kwpw_document *doc = open(file.name);
    std::string name = "/no/";
    for (int i = 0; i < 90; ++i)
        name += "合";
    // The character has three bytes in UTF-8, so the name is 270 bytes long and more. One more "a"
    // in front in each round shifts the text by 0, 1 and 2 bytes; a message cut at a fixed length
    // is thus cut at each of the three places within a character.
    for (int i = 0; i < 3; ++i, name.insert(4, "a")) {
        const kwpw_result result = ops->save_document_as(doc, (name + ".pdf").c_str());
        EXPECT_NE(result, KWPW_OK);
        const std::string why = ops->get_last_failure(nullptr);
        // An empty or very short message would be valid UTF-8 as well, so the length is checked
        // too.
        EXPECT_GT(why.size(), 200u);
        EXPECT_TRUE(kw_is_utf8(why.data(), why.size())) << i;
    }
    ops->close_document(doc);
}

TEST_F(SavePdf, KeepsTheContentOfAProtectedDocument)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    const std::string name = protectedPdf(file.name);
    kwpw_document *doc = open(name);
    // Before any password was given, all four ways of changing the pages have to be refused.
    EXPECT_EQ(ops->copy_pages_to(doc, "1", 2), KWPW_ENCRYPTED);
    EXPECT_EQ(ops->move_page_to(doc, 1, 2), KWPW_ENCRYPTED);
    EXPECT_EQ(ops->delete_page(doc, 1), KWPW_ENCRYPTED);
    EXPECT_EQ(ops->insert_page_from_file(doc, file.name.c_str(), "1", 1), KWPW_ENCRYPTED);
    EXPECT_EQ(ops->authenticate_password(doc, "wrong"), 0);
    EXPECT_EQ(ops->authenticate_password(doc, "right"), 1);
    // What derived the key anew.
    EXPECT_EQ(ops->document_encrypt_type(doc), 1);
    // A wrong password after the right one must not spoil the key in use. The page is drawn only
    // afterwards, so its content still has to be decrypted correctly.
    EXPECT_EQ(ops->authenticate_password(doc, "wrong"), 0);
    EXPECT_EQ(colour(doc, 2, 5, 5), "00ff00");
    const std::string exported = testFolder() + "/exported.pdf";
    EXPECT_EQ(ops->document_convert(doc, exported.c_str(), "pdf", 1), KWPW_OK);
    ASSERT_EQ(ops->copy_pages_to(doc, "1", 1), KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);

    doc = open(name);
    EXPECT_EQ(ops->authenticate_password(doc, "right"), 1);
    // Page 1 was copied to stand behind itself, hence red, red, green. The file asks for the
    // password again, so it was saved with its protection.
    EXPECT_EQ(colour(doc, 1, 5, 5) + colour(doc, 2, 5, 5) + colour(doc, 3, 5, 5), "ff0000ff000000ff00");
    ops->close_document(doc);
}

// Everybody may open it, but for the password of its owner: a damaged one is saved so, too.
TEST_F(SavePdf, ARepairedDocumentAsksForNoNewPassword)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    for (const int method : { PDF_ENCRYPT_RC4_128, PDF_ENCRYPT_AES_128, PDF_ENCRYPT_AES_256 }) {
        std::string text = readFile(protectedPdf(file.name, ~0, "", method));
        // Takes the protection out of the trailer: "/Encrypt" has 8 letters, so the dictionary
        // starts at key + 8, and the last ">>" of the file closes the trailer around it. This
        // needs /Encrypt to be the last entry there.
        const size_t key = text.rfind("/Encrypt<<"), end = text.rfind(">>");
        const std::string protection = text.substr(key + 8, end - key - 8);
        // The dictionary moves to an object of its own, so a reader that rebuilds the table has to
        // find object 99 before it can decrypt anything. Both positions were measured in the
        // unchanged text, so this replacement must come before the insertion below.
        text.replace(key + 8, protection.size(), " 99 0 R");
        // The place of the table becomes wrong, which forces the repair.
        text.replace(text.rfind("startxref") + 10, 1, "7");
        text.insert(text.rfind("xref\n0 "), "99 0 obj\n" + protection + "\nendobj\n");
        const std::string name = writeFile("damaged.pdf", text), saved = testFolder() + "/mended.pdf";
        kwpw_document *doc = open(name);
        ASSERT_EQ(ops->count_pages(doc), 2);
        EXPECT_EQ(colour(doc, 1, 5, 5) + colour(doc, 2, 5, 5), "ff000000ff00");
        ASSERT_EQ(ops->copy_pages_to(doc, "1", 1), KWPW_OK);
        ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
        ops->close_document(doc);
        // The mended file is opened without any password, as the damaged one was. Three readable
        // pages show that the copied page and the old ones were encrypted under a key that the
        // empty password still leads to.
        doc = open(saved);
        EXPECT_EQ(ops->count_pages(doc), 3) << method;
        EXPECT_EQ(colour(doc, 1, 5, 5) + colour(doc, 2, 5, 5) + colour(doc, 3, 5, 5), "ff0000ff000000ff00");
        ops->close_document(doc);
    }
}

// Readers compare the rights with a copy of them under the document's key, and refuse a file where these
// differ.
TEST_F(SavePdf, RightsOfAWhollyRewrittenDocumentKeepTheirSeal)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    const std::string name = protectedPdf(file.name, ~PDF_PERM_COPY, "", PDF_ENCRYPT_AES_256);
    kwpw_document *doc = open(name);
    // The owner's password is needed because the rights forbid something. Deleting a page makes
    // the save write the file anew, and with it the protection.
    EXPECT_EQ(ops->authenticate_password(doc, "owner"), 1);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);

    fz_context *ctx = fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT);
    pdf_document *pdf = pdf_open_document(ctx, name.c_str());
    ASSERT_TRUE(pdf_authenticate_password(ctx, pdf, ""));
    pdf_obj *rights = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Encrypt/Perms");
    ASSERT_EQ(pdf_to_str_len(ctx, rights), 16u);
    unsigned char plain[16], start[16] = {};
    fz_aes aes;
    // /Perms is a single AES block under the file's key. The format encrypts it without chaining;
    // for one block, CBC with a start value of zeros gives the same result.
    fz_aes_setkey_dec(&aes, pdf_crypt_key(ctx, kw_pdf_crypt(pdf)), 256);
    fz_aes_crypt_cbc(&aes, FZ_AES_DECRYPT, 16, start,
        reinterpret_cast<const unsigned char *>(pdf_to_str_buf(ctx, rights)), plain);
    // The first four bytes are the rights with the lowest byte first. Rights of -17 are stored as
    // EF FF FF FF and come out as -17 again. The top byte is shifted as unsigned, since it reaches
    // the sign bit.
    const int granted = plain[0] | plain[1] << 8 | plain[2] << 16 | int(unsigned(plain[3]) << 24);
    EXPECT_EQ(
        granted, pdf_dict_get_int(ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Encrypt"), PDF_NAME(P)));
    // Byte 8 is "T" when the metadata is encrypted too, and the three letters behind it are fixed
    // by the format; they show that the block was decrypted with the right key.
    EXPECT_EQ(std::string(plain + 8, plain + 12), "Tadb");
    pdf_drop_document(ctx, pdf);
    fz_drop_context(ctx);
}

TEST_F(SavePdf, OnlyTheOwnerMayDoWhatHeForbids)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    const std::string name = protectedPdf(file.name, ~(PDF_PERM_MODIFY | PDF_PERM_COPY));
    const std::string exported = testFolder() + "/taken.pdf";
    // The same file is opened once with the user's password and once with the owner's. Printing is
    // not among the forbidden rights, so it is granted both times; editing and export depend on
    // the password.
    for (const bool owner : { false, true }) {
        kwpw_document *doc = open(name);
        EXPECT_EQ(ops->authenticate_password(doc, owner ? "owner" : "right"), 1);
        EXPECT_EQ(ops->get_perm_edit(doc), owner);
        EXPECT_EQ(ops->get_perm_export(doc), owner);
        EXPECT_EQ(ops->get_perm_print(doc), 1);
        EXPECT_EQ(ops->document_convert(doc, exported.c_str(), "pdf", 1), owner ? KWPW_OK : KWPW_ENCRYPTED);
        ops->close_document(doc);
    }
}

// Whoever protects a document can have the owner's password lead to a key of its own, and so to other pages.
TEST_F(SavePdf, AllPasswordsLeadToOneKey)
{
    TestProvider provider;
    // The check of a certificate's status is answered with 0 here, so the outcome of the
    // verification does not depend on it.
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 0 0 rg" }, 210, 297);
    std::string text = readFile(protectedPdf(file.name, ~0, "right", PDF_ENCRYPT_AES_256));
    const size_t key = text.find("/OE<");
    ASSERT_NE(key, std::string::npos);
    // /OE holds the file's key, encrypted under the owner's password. With one hex digit changed,
    // that password is still accepted as the owner's but yields another key than the user's
    // password does.
    text[key + 4] = text[key + 4] == '1' ? '2' : '1';
    const std::string name = writeFile("keys.pdf", text), signed_name = testFolder() + "/signed.pdf";
    {
        Signed document(name);
        ASSERT_EQ(kwpw_authenticate_password(document, "right"), 1);
        // While the document is open under the user's key, an owner's password that leads to
        // another key must be refused and must not replace the key in use. The page drawn next
        // proves that it did not.
        EXPECT_EQ(ops->document_property_verify(document, "owner"), KWPW_WRONG_PASSWORD);
        EXPECT_EQ(colorAt(document, 1, 5, 5), "900") << "the key is still the true one";
        ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
        ASSERT_EQ(kwpw_save_document_as(document, signed_name.c_str()), KWPW_OK);
    }
    // The signed file opens with either password, but the signature counts in full only under the
    // key it was made with. With the owner's password the result is "partly", and it stays so
    // after a later change of the title.
    for (const auto &[password, codes] : { std::pair("right", "0"), std::pair("owner", "partly") }) {
        Signed document(signed_name);
        ASSERT_EQ(kwpw_authenticate_password(document, password), 1);
        EXPECT_EQ(document.verify(provider), codes) << password;
        ASSERT_EQ(kwpw_set_title(document, "later"), KWPW_OK);
        EXPECT_EQ(document.verify(provider), codes) << password;
    }
}

// Who may not print a document does not get a copy that he may print.
TEST_F(SavePdf, APackageMadeOfItForbidsTheSame)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    const std::string name = protectedPdf(file.name, ~(PDF_PERM_MODIFY | PDF_PERM_PRINT), "");
    // The list of files is one string in which each name ends with a zero byte. These are added as
    // single characters, because a zero inside a literal would end it early.
    const std::string made = testFolder() + "/restricted.ofd", files = file.name + '\0' + name + '\0';
    const auto rights = [&] {
        kwpw_document *copy = open(made);
        // Four digits for editing, printing, annotating and export: "0011" means that the first
        // two are forbidden.
        const std::string all = std::to_string(ops->get_perm_edit(copy))
            + std::to_string(ops->get_perm_print(copy)) + std::to_string(ops->get_perm_annot(copy))
            + std::to_string(ops->get_perm_export(copy));
        ops->close_document(copy);
        return all;
    };
    for (const bool owner : { false, true }) {
        kwpw_document *doc = open(name);
        if (owner) {
            EXPECT_EQ(ops->document_property_verify(doc, "owner"), KWPW_OK);
        }
        EXPECT_EQ(ops->document_convert(doc, made.c_str(), "ofd", 1), KWPW_OK);
        ops->close_document(doc);
        // The package takes over the rights in force when it is made: those of an ordinary reader
        // at first, and full rights after the owner's password was given.
        EXPECT_EQ(rights(), owner ? "1111" : "0011");
    }
    // The first file has no restrictions and the second has some. The package made of both must
    // have the stricter rights, or joining files would be a way around them.
    ASSERT_EQ(ops->document_convert_files(made.c_str(), "ofd", "", files.data(), int(files.size())), KWPW_OK);
    EXPECT_EQ(rights(), "0011") << "of one among several";
}

TEST_F(SavePdf, TheOwnersPasswordOpensWhatHeForbidsInAnOpenDocument)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    // With the empty password anyone can open the file, and "right" is then no password of it at
    // all. With "right" as the user's password it is a true one, but it must be refused here as
    // well, since it grants no further rights.
    for (const char *password : { "", "right" }) {
        kwpw_document *doc = open(protectedPdf(file.name, ~(PDF_PERM_MODIFY | PDF_PERM_COPY), password));
        EXPECT_EQ(ops->authenticate_password(doc, password), 1);
        EXPECT_EQ(ops->document_property_verify(doc, ""), KWPW_WRONG_PASSWORD) << "there is one";
        EXPECT_EQ(ops->document_property_verify(doc, "wrong"), KWPW_WRONG_PASSWORD);
        EXPECT_EQ(ops->document_property_verify(doc, "right"), KWPW_WRONG_PASSWORD)
            << "which opens no rights";
        EXPECT_EQ(ops->get_perm_edit(doc), 0);
        EXPECT_EQ(colour(doc, 1, 5, 5), "ff0000");
        EXPECT_EQ(ops->document_property_verify(doc, "owner"), KWPW_OK);
        EXPECT_EQ(ops->get_perm_edit(doc), 1);
        EXPECT_EQ(ops->get_perm_export(doc), 1);
        EXPECT_EQ(colour(doc, 1, 5, 5), "ff0000");
        // Once the owner's rights are in force, the empty password gets the same answer as in a
        // document without protection, which is tested at the end.
        EXPECT_EQ(ops->document_property_verify(doc, ""), KWPW_NO_PASSWORD);
        ops->close_document(doc);
    }
    kwpw_document *doc = open(file.name);
    EXPECT_EQ(ops->document_property_verify(doc, ""), KWPW_NO_PASSWORD);
    ops->close_document(doc);
}

TEST_F(SavePdf, CopiedPagesShowTheirFieldsAndHideTheirLayers)
{
    const PdfFile file({ "1 1 1 rg", "0 1 0 rg" }, 100, 100);
    // A ticked box on page 1; page 2 is a hidden layer.
    const std::string name = withObjects(file,
        { "<</Type/Annot/Subtype/Widget/FT/Btn/T(a)/F 4/Rect[0 180 100 290]/AS/On/AP<</N<</On 26 0 R>>>>>>",
            "=1 <</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[@ 0 R]>>/OCProperties<</OCGs[25 0 "
            "R]/D<</OFF[25 0 "
            "R]>>>>>>",
            "=3 <</Type/Page/Parent 2 0 R/Resources<<>>/Contents 4 0 R/Annots[@ 0 R]>>",
            "=5 <</Type/Page/Parent 2 0 R/Resources<</Properties<</L 25 0 R>>>>/Contents 24 0 R>>",
            "=24 <</Length 44>>stream\n/OC /L BDC 0 1 0 rg 0 0 999 999 re f EMC    \nendstream",
            "=25 <</Type/OCG/Name(layer)>>",
            "=26 <</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length 22>>stream\n0 0 1 rg 0 0 9 9 re f "
            "\nendstream" });
    kwpw_document *doc = open(name);
    ASSERT_EQ(colour(doc, 1, 9, 9) + colour(doc, 2, 9, 9), "0000ffffffff");
    // The copy of page 1 becomes page 3 and has to show its box in blue.
    EXPECT_EQ(ops->copy_pages_to(doc, "1", 3), KWPW_OK);
    EXPECT_EQ(colour(doc, 3, 9, 9), "0000ff");
    ops->close_document(doc);

    doc = open(file.name);
    // Here the pages go to a document that knows neither the field nor the layer. If the layer's
    // state were lost, page 2 would turn green; if the field were, page 1 would lose its blue. The
    // same is checked again after saving and opening anew.
    EXPECT_EQ(ops->insert_page_from_file(doc, name.c_str(), "1-2", 1), KWPW_OK);
    EXPECT_EQ(colour(doc, 1, 9, 9) + colour(doc, 2, 9, 9), "0000ffffffff");
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    doc = open(file.name);
    EXPECT_EQ(colour(doc, 1, 9, 9) + colour(doc, 2, 9, 9), "0000ffffffff");
    ops->close_document(doc);
}

TEST_F(SavePdf, AppendsChangesButLeavesNothingOfADeletedPage)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    // Office programs name the text there from which they made the pages.
    std::string before = readFile(file.name);
    // Object 4 is the content of page 1. Named in the trailer, it stays reachable even when the
    // page is gone, so following references alone would keep it. The trailer stands behind the
    // objects and the table, so the insertion moves none of the offsets.
    before.insert(before.find("trailer<<") + 9, "/AdditionalStreams[4 0 R]");
    std::ofstream(file.name, std::ios::binary) << before;
    kwpw_document *doc = open(file.name);
    kwpw_outline *item = nullptr;
    ASSERT_EQ(ops->outline_add(doc, "entry", &item), KWPW_OK);
    ASSERT_EQ(ops->outline_relocate(doc, item, 1, 0, 0), KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    // A new entry in the outline removes nothing, so the save appends and the old bytes remain in
    // front. The deletion below must instead drop the old content.
    EXPECT_EQ(readFile(file.name).compare(0, before.size(), before), 0);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);

    const TestContext ctx;
    pdf_document *pdf = pdf_open_document(ctx, file.name.c_str());
    std::string streams;
    // Streams are decoded before the search, because a compressed one would hide its text in the
    // raw bytes. Going through all the numbers also finds streams that no page refers to any more.
    for (int i = 1; i < pdf_xref_len(ctx, pdf); ++i)
        if (pdf_obj_num_is_stream(ctx, pdf, i))
            streams += textOf(ctx, pdf_load_stream_number(ctx, pdf, i));
    EXPECT_EQ(streams.find("1 0 0 rg"), std::string::npos);
    EXPECT_NE(streams.find("0 1 0 rg"), std::string::npos);
    pdf_drop_document(ctx, pdf);
}

TEST_F(SavePdf, LeavesNothingOfWhatWasTakenOut)
{
    const auto putFile = [this](kwpw_document *doc, const char *text) {
        return ops->document_add_attachment_data(doc, "a.txt", 1, text, int(strlen(text)));
    };
    // Changes the first annotation if there is one and makes one otherwise, so the first call puts
    // the text in and a later call replaces it.
    const auto comment = [this](kwpw_document *doc, const char *text) {
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_annot *annot = ops->page_first_annot(page);
        annot = annot ? annot : ops->page_create_annot(page, 4);
        ops->annot_set_remark(annot, text);
        return ops->annot_notify(annot);
    };
    // Each case has one step that brings "secret" into the file and one that deletes or replaces
    // it. The two run in separate sessions, so the text has really been part of a saved file in
    // between.
    const struct {
        const char *what;
        std::function<kwpw_result(kwpw_document *)> put, take;
    } all[] = {
        { "annotation",
            [this](kwpw_document *doc) {
                kwpw_annot *annot = ops->page_create_annot(ops->load_page(doc, 1), 4);
                ops->annot_set_remark(annot, "secret");
                return ops->annot_notify(annot);
            },
            [this](kwpw_document *doc) {
                return ops->page_delete_annot(ops->page_first_annot(ops->load_page(doc, 1)));
            } },
        { "entry of the outline",
            [this](kwpw_document *doc) { return ops->outline_add(doc, "secret", nullptr); },
            [this](kwpw_document *doc) { return ops->outline_delete(doc, ops->outline_first(doc)); } },
        { "replaced attachment", [&](kwpw_document *doc) { return putFile(doc, "secret"); },
            [&](kwpw_document *doc) { return putFile(doc, "other"); } },
        { "comment", [&](kwpw_document *doc) { return comment(doc, "secret"); },
            [&](kwpw_document *doc) { return comment(doc, "other"); } },
        { "renamed entry of the outline",
            [this](kwpw_document *doc) { return ops->outline_add(doc, "secret", nullptr); },
            [this](
                kwpw_document *doc) { return ops->outline_rename(doc, "other", ops->outline_first(doc)); } },
    };
    for (const auto &one : all) {
        SCOPED_TRACE(one.what);
        const PdfFile file({ "1 0 0 rg" }, 100, 100);
        kwpw_document *doc = open(file.name);
        EXPECT_EQ(one.put(doc), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        ops->close_document(doc);
        // Makes sure that the word can be read in the raw bytes; otherwise its absence at the end
        // would prove nothing.
        EXPECT_NE(readFile(file.name).find("secret"), std::string::npos);
        doc = open(file.name);
        EXPECT_EQ(one.take(doc), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        ops->close_document(doc);
        EXPECT_EQ(readFile(file.name).find("secret"), std::string::npos);
    }
}

// Another program's comment says it in several places, and another comment answers it.
TEST_F(SavePdf, LeavesNothingOfACommentThatOthersName)
{
    const PdfFile file({ "0 1 0 rg" }, 100, 100);
    const std::string name = writeFile("answered.pdf",
        readFile(withObjects(file,
            { "<</Type/Annot/Subtype/Text/Rect[0 0 9 9]/Contents(secret)/RC(<p>secret</p>)/Popup 21 0 "
              "R/AP<</N "
              "23 0 R>>>>",
                "=3 <</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[@ 0 R 21 0 R 22 0 R 24 0 R]>>",
                "=21 <</Type/Annot/Subtype/Popup/Rect[9 9 50 50]/Parent @ 0 R/Contents(secret)>>",
                "=22 <</Type/Annot/Subtype/Text/Rect[0 0 9 9]/Contents(answer)/F 30/IRT @ 0 R>>",
                "=23 <</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length 8>>stream\n(secret)\nendstream",
                "=24 <</Type/Annot/Subtype/Text/Rect[0 0 9 9]/F 14/IRT @ 0 R/StateModel(Review)"
                "/State(Accepted)>>" })));
    for (const bool deleted : { false, true }) {
        const std::string copy = writeFile("left.pdf", readFile(name));
        kwpw_document *doc = open(copy);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_annot *annot = ops->page_first_annot(page);
        if (deleted) {
            EXPECT_EQ(ops->page_delete_annot(annot), KWPW_OK);
            // With the comment gone, the first annotation is the answer, so the text set below
            // goes to that one. Searching for "(answer" without the closing bracket finds both
            // "answer" and "answered".
            annot = ops->page_first_annot(page);
        }
        EXPECT_EQ(ops->annot_set_remark(annot, deleted ? "answered" : "other"), KWPW_OK);
        EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        ops->close_document(doc);
        const std::string left = readFile(copy);
        EXPECT_EQ(left.find("/Contents(secret)"), std::string::npos) << left;
        EXPECT_EQ(left.find("<p>secret"), std::string::npos) << left;
        // A comment whose text changed keeps its drawn look, which still contains the word; a
        // deleted one must take its look with it.
        EXPECT_EQ(left.find("(secret)") == std::string::npos, deleted) << "it still looks as it was drawn";
        EXPECT_NE(left.find("(answer"), std::string::npos);
        // When the comment it belongs to is gone, the hidden answer has to become visible, so its
        // flags change. The review state keeps its own flags and stays hidden.
        EXPECT_EQ(left.find("/F 30") == std::string::npos, deleted) << "nobody would see that it is there";
        EXPECT_NE(left.find("/F 14"), std::string::npos) << "nobody asks what was accepted";
        doc = open(copy);
        page = ops->load_page(doc, 1);
        EXPECT_EQ(ops->page_count_annots(page), deleted ? 2 : 3);
        ops->close_document(doc);
    }
}

// Of a comment that was red for a while, and of one that was moved, which says what it said.
TEST_F(SavePdf, AppendsOnlyWhatIsSeen)
{
    const PdfFile file({ "0 1 0 rg" }, 100, 100);
    // Draws or changes a single rectangle 50 wide and saves at once. A red of 1 gives pure red and
    // a red of 0 pure blue, over a green page.
    const auto paint = [this](kwpw_document *doc, float red, float left) {
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_annot *annot = ops->page_first_annot(page);
        annot = annot ? annot : ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
        const float color[] = { red, 0, 1 - red, 1 };
        ops->annot_set_rect(annot, left, 0, left + 50, 50);
        ops->annot_set_rectangle_path(annot, left, 0, left + 50, 50);
        ops->annot_set_fill_color(annot, color, 4);
        ops->annot_set_remark(annot, "words");
        EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    };
    kwpw_document *doc = open(file.name);
    paint(doc, 1, 0);
    EXPECT_NE(readFile(file.name).find("1 0 0 rg"), std::string::npos);
    paint(doc, 0, 0);
    // The same document is saved twice; the red look has been replaced, so the second save must
    // not leave it in the file.
    EXPECT_EQ(readFile(file.name).find("1 0 0 rg"), std::string::npos);
    ops->close_document(doc);
    const std::string before = readFile(file.name);
    doc = open(file.name);
    paint(doc, 0, 60);
    ops->close_document(doc);
    // Moving the comment takes none of its words away, so here the change is appended and the old
    // bytes stay.
    EXPECT_EQ(readFile(file.name).compare(0, before.size(), before), 0);
    doc = open(file.name);
    // The rectangle now reaches from 60 to 110 instead of from 0 to 50: x 90 is blue, and x 20
    // shows the green page again.
    EXPECT_EQ(colour(doc, 1, 90, 20) + colour(doc, 1, 20, 20), "0000ff00ff00");
    ops->close_document(doc);
}

// Page 1 has the words "secret" and a note, page 2 a word; they share another one.
TEST_F(SavePdf, TagsKeepNothingOfADeletedPage)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    const std::string name = writeFile("tagged.pdf",
        readFile(withObjects(file,
            { "<</Type/StructTreeRoot/K[20 0 R 21 0 R 22 0 R 23 0 R]/ParentTree<</Nums[0[20 0 R 22 0 R]1[21 "
              "0 R "
              "22 0 R]2 23 0 R]>>>>",
                "=1 <</Type/Catalog/Pages 2 0 R/StructTreeRoot @ 0 R>>",
                "=3 <</Type/Page/Parent 2 0 R/StructParents 0/Contents 4 0 R/Annots[24 0 R]>>",
                "=5 <</Type/Page/Parent 2 0 R/StructParents 1/Contents 6 0 R>>",
                "=20 <</S/Span/Pg 3 0 R/K 0/ActualText(secret)/Alt(secret)>>",
                "=21 <</S/Span/Pg 5 0 R/K 0/ActualText(second)>>",
                "=22 <</S/Span/Pg 3 0 R/K[1<</Type/MCR/Pg 5 0 R/MCID 1>>]/ActualText(shared)>>",
                "=23 <</S/Annot/Pg 3 0 R/K[<</Type/OBJR/Obj 24 0 R>>]>>",
                "=24 <</Type/Annot/Subtype/Text/Rect[0 0 9 9]/StructParent 2/Contents(secret)>>" })));
    // Without the note, page 1 and the tag with its words stay, so just the note's own "secret"
    // must go. Without the page, its tag must go as well, while the shared one survives because
    // page 2 still uses it.
    for (const bool note : { true, false }) {
        const std::string copy = writeFile("left.pdf", readFile(name));
        kwpw_document *doc = open(copy);
        EXPECT_EQ(note ? ops->page_delete_annot(ops->page_first_annot(ops->load_page(doc, 1)))
                       : ops->delete_page(doc, 1),
            KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        ops->close_document(doc);
        const std::string left = readFile(copy);
        EXPECT_EQ(left.find("/Contents(secret)"), std::string::npos);
        EXPECT_EQ(left.find("(secret)") != std::string::npos, note);
        EXPECT_NE(left.find("(second)"), std::string::npos);
        EXPECT_NE(left.find("(shared)"), std::string::npos);
    }
}

TEST_F(SavePdf, CopiesWhatStaysAndNothingElse)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg", "0 0 1 rg" }, 100, 100);
    // The length of each stream is in an object of its own, number 9 as the first added one. Its
    // value 27 is the 8 characters of a colour such as "1 0 0 rg" and the 19 of the rectangle
    // behind it.
    const std::string held = "<</Length @ 0 R>>stream\n", fill = " 0 0 9999 9999 re f\nendstream";
    const std::string lengths = readFile(withObjects(file,
        { "27", "=4 " + held + "1 0 0 rg" + fill, "=6 " + held + "0 1 0 rg" + fill,
            "=8 " + held + "0 0 1 rg" + fill }));
    std::string wrong = lengths; // the place of the object that holds the lengths
    // Finds the section for object 9 in the added table and changes the last digit of its offset.
    // Counting pages does not need this object, so opening goes well; the streams cannot be
    // measured without it.
    char &digit = wrong[wrong.find(" 00000 n", wrong.find("\n9 1\n")) - 1];
    digit = digit == '1' ? '2' : '1';
    const struct {
        const char *what;
        std::string bytes;
        bool copied; // else all is packed anew
    } files[] = { { "plain", readFile(file.name), true }, { "packed", packedPdf(), true },
        { "lengths elsewhere", lengths, true },
        { "wrong place, which comes to light only when it is saved", wrong, false } };
    for (const auto &one : files) {
        SCOPED_TRACE(one.what);
        const std::string name = writeFile("left.pdf", one.bytes);
        kwpw_document *doc = open(name);
        ASSERT_EQ(ops->count_pages(doc), 3);
        ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
        ASSERT_EQ(ops->save_document(doc), KWPW_OK);
        EXPECT_EQ(readFile(name).find("1 0 0 rg"), std::string::npos);
        EXPECT_EQ(readFile(name).find("(of page 1)"), std::string::npos);
        // Content that was copied as it stood can still be read in the raw bytes. Where the file
        // had to be packed anew it is compressed, and the search finds nothing although the page
        // is there.
        EXPECT_EQ(readFile(name).find("0 1 0 rg") != std::string::npos, one.copied);
        ops->close_document(doc);

        doc = open(name);
        EXPECT_EQ(ops->count_pages(doc), 2);
        EXPECT_EQ(colour(doc, 1, 5, 5) + colour(doc, 2, 5, 5), "00ff000000ff");
        // An appended change followed by a deletion: the page's content must also disappear from a
        // file that has had an update put behind it.
        EXPECT_EQ(ops->set_title(doc, "appended"), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        EXPECT_EQ(ops->delete_page(doc, 1), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        EXPECT_EQ(readFile(name).find("0 1 0 rg"), std::string::npos);
        ops->close_document(doc);
        doc = open(name);
        EXPECT_EQ(ops->count_pages(doc), 1);
        EXPECT_EQ(colour(doc, 1, 5, 5), "0000ff");
        ops->close_document(doc);
    }
}

// What it was written to before says nothing about the file that it was opened from.
TEST_F(SavePdf, KeepsAllPagesAfterItWasWrittenAnew)
{
    const std::string name = writeFile("anew.pdf", packedPdf());
    // The content begins with 2 MiB of spaces, so the file with these pages is far larger than the
    // packed one that the document was opened from.
    const PdfFile large({ std::string(2 << 20, ' ') + "1 1 0 rg" }, 100, 100);
    kwpw_document *doc = open(name);
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(ops->insert_page_from_file(doc, large.name.c_str(), nullptr, 1), KWPW_OK);
    // Each round takes out one of the two large pages and saves. The second save works on a file
    // that the first one wrote, and the three original pages must come through both.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
        ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    }
    ops->close_document(doc);
    doc = open(name);
    EXPECT_EQ(ops->count_pages(doc), 3);
    EXPECT_EQ(colour(doc, 1, 5, 5) + colour(doc, 3, 5, 5), "ff00000000ff");
    ops->close_document(doc);
}

// As word processors write them.
TEST_F(SavePdf, FilesWithTablesForOldAndNewReadersTakeChangesAndSeals)
{
    const std::string file = packedPdf(true), name = writeFile("both.pdf", file);
    // The page objects are packed and can be found only through /XRefStm. Each page is turned in a
    // session of its own, so three updates lie one behind the other, and the last must still lead
    // to the older ones.
    for (const int page : { 1, 2, 3 }) {
        kwpw_document *doc = open(name);
        EXPECT_EQ(ops->document_set_page_rotation(doc, page, 90), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        ops->close_document(doc);
    }
    EXPECT_EQ(readFile(name).compare(0, file.size(), file), 0);
    kwpw_document *doc = open(name);
    for (const int page : { 1, 2, 3 }) {
        int degrees = 0;
        EXPECT_EQ(ops->document_get_page_rotation(doc, page, &degrees), KWPW_OK);
        EXPECT_EQ(degrees, 90) << page;
    }
    ops->close_document(doc);

    TestProvider provider;
    Signed unchanged(writeFile("both.pdf", file));
    EXPECT_EQ(unchanged.sign(provider), KWPW_OK);
}

// Then the library reads the file anew, and would forget the change, also one that was saved before.
TEST_F(SavePdf, NoChangeIsLostWhenALaterPageShowsThatTheFileIsDamaged)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    std::string text = readFile(file.name);
    char &digit = text[text.rfind(" 00000 n") - 1]; // the last object: the content of page 2
    digit = digit == '1' ? '2' : '1';
    const std::string name = writeFile("late.pdf", text);
    kwpw_document *doc = open(name);
    EXPECT_EQ(ops->set_title(doc, "changed"), KWPW_OK);
    // The document is saved before the content of page 2 has been needed, so the wrong offset has
    // not been noticed yet.
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    const std::string saved = readFile(name);
    EXPECT_NE(saved.find("(changed)"), std::string::npos);
    // Drawing page 2 runs into the wrong offset and makes the library rebuild its view of the
    // file. The page must appear, and the title must still be there in the next save.
    EXPECT_EQ(colour(doc, 2, 5, 5), "00ff00");
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    EXPECT_NE(readFile(name).find("(changed)"), std::string::npos);
    ops->close_document(doc);

    doc = open(name); // the damage is found before the change
    EXPECT_EQ(colour(doc, 2, 5, 5), "00ff00");
    EXPECT_EQ(ops->set_title(doc, "again"), KWPW_OK);
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    EXPECT_NE(readFile(name).find("(again)"), std::string::npos);
    ops->close_document(doc);
}

TEST_F(SavePdf, CountsPagesWhereTheFileCannotBeBelieved)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    for (const char *claim : { "/Count 100000000", "/Count -5" }) {
        std::string text = readFile(file.name);
        // The claims are longer than what they replace, by 8 characters and by 1, so the place
        // given for the table is no longer right either. The pages have to be counted from the
        // tree itself.
        text.replace(text.find("/Count 2"), 8, claim);
        kwpw_document *doc = open(writeFile("many.pdf", text));
        EXPECT_EQ(ops->count_pages(doc), 2) << claim;
        EXPECT_EQ(colour(doc, 2, 5, 5), "00ff00") << claim;
        ops->close_document(doc);
    }
}

// The older table of a file beyond 2 GB: who does not find it has lost the document.
TEST_F(SavePdf, NamesTablesWhereverTheyStand)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    const TestContext ctx;
    fz_document *doc = fz_open_document(ctx, file.name.c_str());
    pdf_document *pdf = pdf_document_from_fz_document(ctx, doc);
    // Turning the page gives the update something to write.
    pdf_dict_put_int(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Rotate), 90);
    const auto write = [](fz_context *context, fz_output *out, void *changed) {
        // The position is passed in as a number, so no file of that size is needed. 3000000000 is
        // above 2147483647, the largest value of a signed 32-bit integer, and must appear in /Prev
        // in full.
        kw_pdf_append_changes(context, static_cast<pdf_document *>(changed), out, 3000000000, nullptr);
    };
    const std::string tail = textOf(ctx, kw_written_bytes(ctx, write, pdf));
    EXPECT_NE(tail.find("/Prev 3000000000"), std::string::npos) << tail;
    EXPECT_NE(tail.find("/Rotate 90"), std::string::npos) << tail;
    fz_drop_document(ctx, doc);
}

// ... and whoever reads its number as a smaller one, too.
TEST_F(SavePdf, ReadsLargeNumbers)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100, "/Far[3000000000 -3000000000 12]");
    const TestContext ctx;
    fz_document *doc = fz_open_document(ctx, file.name.c_str());
    pdf_obj *far = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf_document_from_fz_document(ctx, doc)), "Root/Far");
    // Cut down to 32 bits, this number would come out as -1294967296. The small one at the end of
    // the list makes sure that ordinary numbers are still read properly.
    EXPECT_EQ(pdf_to_int64(ctx, pdf_array_get(ctx, far, 0)), 3000000000);
    EXPECT_EQ(pdf_to_int64(ctx, pdf_array_get(ctx, far, 1)), -3000000000);
    EXPECT_EQ(pdf_to_int64(ctx, pdf_array_get(ctx, far, 2)), 12);
    fz_drop_document(ctx, doc);
}

// Empty when the document can be saved.
static std::string whyNotSaved(fz_context *ctx, pdf_document *pdf)
{
    fz_buffer *saved = nullptr;
    // The variable changes inside fz_try and is read after a possible longjmp; without fz_var its
    // value could be lost there. The buffer is dropped on both paths before the message or the
    // empty text is returned.
    fz_var(saved);
    fz_try(ctx) saved = kw_pdf_write_to_buffer(ctx, pdf);
    fz_always(ctx) fz_drop_buffer(ctx, saved);
    fz_catch(ctx) return fz_caught_message(ctx);
    return "";
}

// As when a stick is pulled: the tables are known, but not all of the objects can be read any more.
TEST_F(SavePdf, WhatCannotBeReadNowIsNotLeftOut)
{
    const TestContext ctx;
    // Makes each page's content about 200 kB, so that half of the file ends in the middle of the
    // second page and not in the tables.
    const std::string room(200000, ' ');
    const PdfFile pages({ "1 0 0 rg" + room, "0 1 0 rg" + room, "0 0 1 rg" + room }, 100, 100);
    const std::string text = readFile(pages.name);
    for (const bool pulled : { false, true }) {
        const int file = kw_new_private_file(int64_t(text.size()));
        ASSERT_EQ(write(file, text.data(), text.size()), ssize_t(text.size()));
        fz_stream *stream = kw_open_private_file(ctx, file);
        pdf_document *pdf = kw_pdf_open_stream(ctx, stream, "");
        kw_pdf_remove_page(ctx, pdf, 0);
        // The removed page must not stay in the file, so saving has to write it anew and read the
        // content of the remaining pages.
        kw_pdf_delete_for_good(ctx, pdf);
        // The file shrinks only after the document was opened, when its tables are already known.
        // In the other round it is set to the size it has, which changes nothing, so both rounds
        // take the same steps.
        ASSERT_EQ(ftruncate(file, off_t(text.size() / (pulled ? 2 : 1))), 0);
        const std::string reason = whyNotSaved(ctx, pdf);
        // Saving must fail with a message that something cannot be read. If it succeeded, the new
        // file would silently lack the content of a page.
        EXPECT_EQ(reason.find("无法读取") != reason.npos, pulled) << reason;
        EXPECT_EQ(reason.empty(), !pulled) << reason;
        pdf_drop_document(ctx, pdf);
        fz_drop_stream(ctx, stream);
    }
}
