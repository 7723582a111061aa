/*
 * Feeds documents to the engine in small slices, as a download would, and checks when they can be
 * opened, which pages can be had early and what bytes come back. The fixture makes one empty
 * document before a test; slices are appended to it, then open and, for packages, load are tried
 * again until pages appear. Packages are expected to show pages before their end, a PDF only once
 * it is complete.
 */
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <ctime>

namespace {

class Download : public TableTest {
protected:
    void SetUp() override { ASSERT_EQ(ops->document_url_new(&doc), KWPW_OK); }
    kwpw_result append(const std::string &bytes)
    {
        return ops->document_url_append(doc, bytes.data(), int(bytes.size()));
    }
    std::string content()
    {
        void *data = nullptr;
        const int length = ops->document_url_get_content(doc, &data);
        // The length comes from the engine, so zero bytes inside the file survive. The copy has to
        // be made before the buffer is given back.
        const std::string text(static_cast<char *>(data), size_t(length));
        ops->free(data);
        return text;
    }
};

} // namespace

TEST_F(Download, ShowsThePagesOfAPackageBeforeItsEnd)
{
    PackageBuilder package;
    package.page("").part("Doc_0/Res/late.bin", std::string(5000, 'x')).page("");
    const std::string bytes = package.bytes();

    // loaded keeps the offset of the slice that first gave page 1; zero means not yet. After that
    // load is no longer called.
    size_t sent = 0, loaded = 0;
    for (; sent < bytes.size(); sent += 64) {
        // substr shortens the last slice to what is left, so the size need not be a multiple of
        // 64.
        ASSERT_EQ(append(bytes.substr(sent, 64)), KWPW_OK);
        kwpw_result result = ops->document_url_open(doc, "a.ofd");
        if (result == KWPW_OK && !loaded)
            result = ops->document_url_load(doc);
        ASSERT_TRUE(result == KWPW_OK || result == KWPW_TRY_LATER) << result;
        if (result == KWPW_OK && !loaded && ops->count_pages(doc) == 2) {
            if (kwpw_page *page = ops->load_page(doc, 1)) {
                loaded = sent;
                ops->drop_page(page);
                // The page count is already 2, but page 2 lies behind 5000 bytes that have not
                // come.
                EXPECT_EQ(ops->load_page(doc, 2), nullptr);
            }
        }
    }
    kwpw_page *last = ops->load_page(doc, 2); // its bytes have come
    EXPECT_NE(last, nullptr);
    ops->drop_page(last);
    EXPECT_GT(loaded, 0u);
    // loaded + 64 is where that slice ended, so bytes were still missing then.
    EXPECT_LT(loaded + 64, bytes.size());
    EXPECT_EQ(ops->document_url_download_finished(doc), KWPW_OK);
    EXPECT_EQ(ops->count_pages(doc), 2);
    EXPECT_EQ(append("more"), KWPW_BAD_ARGUMENT);
}

TEST_F(Download, ShowsNoOlderVersionMeanwhile)
{
    PackageBuilder package;
    package.page("").page("");
    const std::string whole = package.parts()[1].second, last = "<ofd:Page ID=\"200\"";
    std::string older = whole;
    // The length is measured between both marks in the whole text, so page 200 goes and the
    // closing tag stays. The older version thus lists one page.
    older.erase(older.find(last), whole.find("</ofd:Pages>") - whole.find(last));
    package.part("Doc_0/Document.xml", older).part("Doc_0/New.xml", whole);
    package.part("Doc_0/V.xml",
        PackageBuilder::root("DocVersion") + "<ofd:DocRoot>/Doc_0/New.xml</ofd:DocRoot></ofd:DocVersion>");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" Current=\"true\" "
                       "BaseLoc=\"Doc_0/V.xml\"/></ofd:Versions>";
    const std::string sorted = testFolder() + "/sorted-versions.ofd";
    ASSERT_EQ(ops->document_export_sorted_ofd(package.file("versions.ofd").c_str(), sorted.c_str()), KWPW_OK);

    const std::string bytes = readFile(sorted);
    size_t shown = 0;
    for (size_t sent = 0; sent < bytes.size(); sent += 64) {
        ASSERT_EQ(append(bytes.substr(sent, 64)), KWPW_OK);
        if (ops->document_url_open(doc, "a.ofd") == KWPW_OK && ops->document_url_load(doc) == KWPW_OK
            && ops->count_pages(doc) > 0) {
            // A count of 1 would mean that the older document was shown before the current one was
            // known.
            EXPECT_EQ(ops->count_pages(doc), 2);
            shown = shown ? shown : sent;
        }
    }
    EXPECT_GT(shown, 0u);
    EXPECT_LT(shown + 500, bytes.size()) << "what tells the version comes early";
}

TEST_F(Download, OpensAPdfWhenItIsCompleteAndHandsOutItsEdits)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    const std::string bytes = readFile(file.name);
    EXPECT_EQ(append(bytes.substr(0, 14)), KWPW_OK);
    EXPECT_EQ(ops->document_url_is_linear(doc), KWPW_FAILED);
    EXPECT_EQ(ops->document_url_open(doc, "a.pdf"), KWPW_TRY_LATER);
    EXPECT_EQ(append(bytes.substr(14)), KWPW_OK);
    ASSERT_EQ(ops->document_url_download_finished(doc), KWPW_OK);
    EXPECT_EQ(content(), bytes);
    // From here content() must carry the edit, so its bytes are saved and opened anew: two pages
    // less one.
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);

    const std::string edited = writeFile("downloaded.pdf", content());
    kwpw_document *again = nullptr;
    ASSERT_EQ(ops->open_document(edited.c_str(), &again, 0), KWPW_OK);
    EXPECT_EQ(ops->count_pages(again), 1);
    ops->close_document(again);
}

// A part that does not say how long it is: its end is looked for, once.
TEST_F(Download, ALongPartTakesNoLongerInSmallPieces)
{
    PackageBuilder package;
    package.page("").part("Doc_0/Res/film.bin", std::string(24 << 20, 'P'));
    const std::string sorted = testFolder() + "/sorted-film.ofd";
    ASSERT_EQ(ops->document_export_sorted_ofd(package.file("film.ofd").c_str(), sorted.c_str()), KWPW_OK);
    std::string bytes = readFile(sorted).substr(0, 2000);
    const std::string header("PK\x03\x04\x14\0\x08\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x01\0\0\0x", 31);
    // Searching from 4 passes the first entry's own mark and stops at the second, which the
    // endless part replaces.
    bytes = bytes.substr(0, bytes.find("PK\x03\x04", 4)) + header + std::string(24 << 20, 'P');
    const clock_t start = clock();
    // These are over 6144 slices. Searching everything again for each would read about 72 GiB.
    for (size_t sent = 0; sent < bytes.size(); sent += 4096) {
        ASSERT_EQ(append(bytes.substr(sent, 4096)), KWPW_OK);
        ASSERT_EQ(ops->document_url_is_linear(doc), KWPW_OK);
        if (ops->document_url_open(doc, "a.ofd") == KWPW_OK)
            ops->document_url_load(doc);
    }
    EXPECT_LT((clock() - start) / CLOCKS_PER_SEC, 5);
}

TEST_F(Download, StaysUsableAfterRubbish)
{
    EXPECT_EQ(append(std::string(3000, '?')), KWPW_OK);
    EXPECT_EQ(ops->document_url_open(doc, "a.ofd"), KWPW_OPEN_FAILED);
    EXPECT_EQ(ops->document_url_download_finished(doc), KWPW_OPEN_FAILED);
    // After a failed open there is nothing to load, and content() is empty although bytes were
    // accepted.
    EXPECT_EQ(ops->document_url_load(doc), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(content(), "");
}
