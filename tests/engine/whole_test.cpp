// What a document lacks is told, and nobody seals it.
#include "engine/table/whole.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/protected_pdf.h"
#include "tests/engine/signed_document.h"

#include <algorithm>

namespace {

// Another sum of that part in the package's directory.
std::string withWrongSum(std::string package, const std::string &part)
{
    char &sum = package[package.rfind(part) - 46 + 16];
    sum = char(sum ^ 1);
    return package;
}

PackageParts without(PackageParts parts, const std::string &name)
{
    parts.erase(
        std::remove_if(parts.begin(), parts.end(), [&](const auto &part) { return part.first == name; }),
        parts.end());
    return parts;
}

// A page with a form of these bytes, that another revision has added to two empty pages.
std::string pdfWith(const std::string &content)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    return revisedPdf(readFile(file.name),
        { { 3, "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 9 0 R>>>>/Contents 8 0 R>>" },
            { 8, pdfStream("/Filter/FlateDecode", content) },
            { 9, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" } });
}

} // namespace

TEST(Whole, WhatADocumentLacksIsToldAndNotSealed)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string drawing = packed("0 0 1 rg 0 0 99 99 re f"), pdf = pdfWith(drawing);
    const PackageParts parts = threePages().parts();
    PackageParts listed = parts;
    partOf(listed, "OFD.xml") = replaced(partOf(listed, "OFD.xml"), "</ofd:DocBody>",
        "<ofd:Signatures>Doc_0/Signs/Signatures.xml</ofd:Signatures></ofd:DocBody>");
    const std::string ofd = zipOf(parts), second = "Doc_0/Pages/Page_1/Content.xml";
    const struct {
        const char *what, *name;
        std::string bytes, damage;
        bool sealed;
    } cases[] = {
        { "a whole package", "a.ofd", ofd, "", true },
        { "a page with a wrong sum", "a.ofd", withWrongSum(ofd, second), "第 2 页已损坏", false },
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
        { "no sum", "a.pdf", pdfWith(drawing.substr(0, drawing.size() - 4)), "", true },
    };
    for (const auto &test : cases) {
        Signed document(writeFile(test.name, test.bytes));
        const kwpw_result result = document.sign(provider);
        EXPECT_EQ(result == KWPW_OK, test.sealed) << test.what << ": " << document.message();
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
    const std::string saved = document.save();
    ASSERT_EQ(kwpw_clear_signs(document), KWPW_OK);
    document.save("cleared.ofd");
    EXPECT_EQ(kwpw_damage(document), "") << "its list of seals went with them";
    const PackageParts parts = partsOf(saved);
    PackageParts more = parts;
    more.emplace_back("Doc_0/notes.txt", "of no use");
    EXPECT_EQ(Signed(writeFile("sealed.ofd", zipOf(parts))).verify(provider), "0");
    Signed damaged(writeFile("sealed.ofd", withWrongSum(zipOf(more), "OFD.xml")));
    EXPECT_EQ(damaged.verify(provider), "partly");
    EXPECT_NE(damaged.message().find("文件已损坏：OFD.xml已损坏"), std::string::npos) << damaged.message();
}

// A picture's palette stands in the head of its stream, which laying out the page has read.
TEST(Passwords, ADocumentLooksAsWithoutOne)
{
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
        kwpw_page *held = kwpw_load_page(document, 1);
        ASSERT_EQ(kwpw_authenticate_password(document, "right"), 1);
        EXPECT_EQ(colorAt(document, 1, 5, 5), "090") << method;
        EXPECT_EQ(kwpw_drop_page(held), KWPW_OK);
    }
}
