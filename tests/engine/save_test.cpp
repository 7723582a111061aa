#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"

#include <gtest/gtest.h>

#include <csignal>
#include <sys/resource.h>

namespace {

class SavePdf : public ::testing::Test {
protected:
    void SetUp() override { kwpw_load(&ops); }
    kwpw_document *open(const std::string &name)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &doc, 0), KWPW_OK);
        return doc;
    }
    int pagesIn(const std::string &name)
    {
        kwpw_document *doc = open(name);
        const int count = ops->count_pages(doc);
        ops->close_document(doc);
        return count;
    }
    kwpw_ops *ops = nullptr;
};

} // namespace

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
    const rlimit tiny = { 100, limit.rlim_max };
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tiny);
    const kwpw_result result = ops->save_document(doc);
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, handler);

    EXPECT_EQ(result, KWPW_IN_USE);
    EXPECT_EQ(readFile(file.name), before);
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(pagesIn(file.name), 2);
}
