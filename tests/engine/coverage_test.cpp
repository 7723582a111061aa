// Seals of other programs, which cover more or less of a document than ours.
#include "crypto/base64.h"
#include "crypto/digest.h"
#include "tests/engine/signed_document.h"

#include <set>

using Names = std::vector<std::string>;

// Two pages with a picture, an annotation and an attached file that lies elsewhere.
static PackageParts invoice()
{
    PackageBuilder package = threePages();
    package.bodyTail = "<ofd:Signatures>/Doc_0/Signatures.xml</ofd:Signatures>";
    package.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>"
                           "<ofd:Attachments>Attachments.xml</ofd:Attachments>";
    package.part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Annots.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/Annots.xml", PackageBuilder::root("PageAnnot") + "</ofd:PageAnnot>");
    package.part("Doc_0/Attachments.xml",
        PackageBuilder::root("Attachments")
            + "<ofd:Attachment ID=\"1\" Name=\"original\" Format=\"xml\"><ofd:FileLoc>/Data/original.xml"
              "</ofd:FileLoc></ofd:Attachment></ofd:Attachments>");
    return package.part("Data/original.xml", "<sum>100</sum>").parts();
}

static Names namesOf(const PackageParts &parts, const std::set<std::string> &without)
{
    Names names;
    for (const auto &part : parts)
        if (part.first != "OFD.xml" && !without.count(part.first))
            names.push_back("/" + part.first);
    return names;
}

// The package with a seal over these parts, named as they are given.
static PackageParts sealed(const TestProvider &provider, PackageParts parts, const Names &references,
    const std::string &method = "SM3")
{
    std::string list;
    for (const std::string &name : references) {
        const std::string digest = digest_of("SM3", der_from(partOf(parts, name.substr(name[0] == '/'))));
        const auto bytes = reinterpret_cast<const unsigned char *>(digest.data());
        list += "<ofd:Reference FileRef=\"" + name + "\"><ofd:CheckValue>"
            + base64_standard_encode(bytes, digest.size()) + "</ofd:CheckValue></ofd:Reference>";
    }
    const std::string xml = PackageBuilder::root("Signature")
        + "<ofd:SignedInfo><ofd:Provider ProviderName=\"x\"/><ofd:SignatureMethod>1.2.156.10197.1.501"
          "</ofd:SignatureMethod><ofd:SignatureDateTime>20240101</ofd:SignatureDateTime><ofd:References "
          "CheckMethod=\""
        + method + "\">" + list
        + "</ofd:References><ofd:StampAnnot ID=\"1\" PageRef=\"100\" Boundary=\"10 10 30 30\"/>"
          "</ofd:SignedInfo><ofd:SignedValue>SignedValue.dat</ofd:SignedValue></ofd:Signature>";
    parts.emplace_back("Doc_0/Signatures.xml",
        PackageBuilder::root("Signatures")
            + "<ofd:Signature ID=\"1\" Type=\"Seal\" BaseLoc=\"Signs/Sign_0/Signature.xml\"/>"
              "</ofd:Signatures>");
    parts.emplace_back(place + std::string("Signature.xml"), xml);
    parts.emplace_back(place + std::string("SignedValue.dat"),
        signedValue(4, provider.seal, provider.signer, digest_of("SM3", der_from(xml)), ""));
    return parts;
}

// What is told of it: the answer, the open parts and the words; and what the page shows in the seal's middle.
static std::string verdictOf(const TestProvider &provider, const PackageParts &parts)
{
    Signed document(writeFile("sealed.ofd", zipOf(parts)));
    const std::string code = document.verify(provider);
    kwpw_sign *sign = kwpw_get_sign_list(document);
    const char *words = kwpw_sign_get_verdict(document, sign);
    return code + " " + std::to_string(kwpw_sign_get_open_parts(document, sign)) + " "
        + colorAt(document, 1, 25, 25) + " " + (words ? words : "");
}

TEST(Coverage, WhatASealLeavesOpenIsToldApart)
{
    const TestProvider provider;
    const std::string partly = "partly 0 090 "
                               "签章本身有效，但只保护了文档的一部分，当前显示的内容可能不是签章时的内容。",
                      annotations = "Doc_0/Annotations.xml", annots = "Doc_0/Annots.xml",
                      attachments = "Doc_0/Attachments.xml", page = "Doc_0/Pages/Page_";
    const struct {
        std::set<std::string> open;
        std::string verdict;
    } cases[] = {
        { {}, "0 0 090 " },
        { { annotations, annots }, "0 1 090 签章有效。批注不受该签章保护，可能是签章之后添加的。" },
        { { "Data/original.xml" }, "0 2 090 签章有效。附件不受该签章保护，可能是签章之后添加的。" },
        { { annots, attachments, "Data/original.xml" },
            "0 3 090 签章有效。批注和附件不受该签章保护，可能是签章之后添加的。" },
        { { "Doc_0/Document.xml" }, partly },
        { { page + "1/Content.xml" }, partly },
        { { "Doc_0/PublicRes.xml" }, partly },
        { { "Doc_0/Res/a.png" }, partly },
        { { page + "0/Content.xml", page + "1/Content.xml", page + "2/Content.xml" },
            "203 0 900 该签章保护的是另一份文档。" },
    };
    for (const auto &one : cases)
        EXPECT_EQ(verdictOf(provider, sealed(provider, invoice(), namesOf(invoice(), one.open))), one.verdict)
            << (one.open.empty() ? "" : *one.open.begin());

    // An older version that is covered, too, could be shown in place of this one.
    PackageParts parts = invoice();
    parts.emplace_back("Doc_0/Old.xml", partOf(parts, "Doc_0/Document.xml"));
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, namesOf(parts, {}))), partly);
    Names names = namesOf(parts, {});
    names.emplace_back("/OFD.xml");
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)), "0 0 090 ");
    partOf(parts, "OFD.xml") = replaced(partOf(parts, "OFD.xml"), "</ofd:DocBody>",
        "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" Current=\"true\" BaseLoc=\"V.xml\"/></ofd:Versions>"
        "</ofd:DocBody>");
    parts.emplace_back("V.xml",
        PackageBuilder::root("DocVersion")
            + "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocVersion>");
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)), partly);
    names.emplace_back("/V.xml");
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)), "0 0 090 ");
}

TEST(Coverage, HabitsOfOtherProgramsAreNoFault)
{
    TestProvider provider;
    Names relative = namesOf(invoice(), {});
    for (std::string &name : relative)
        name.erase(0, 1);
    EXPECT_EQ(verdictOf(provider, sealed(provider, invoice(), relative)), "0 0 090 ");
    Names repeated = namesOf(invoice(), {});
    repeated.insert(repeated.end(), relative.begin(), relative.end());
    EXPECT_EQ(verdictOf(provider, sealed(provider, invoice(), repeated)), "0 0 090 ");

    PackageParts parts = sealed(provider, invoice(), relative);
    const std::string page = "Doc_0/Pages/Page_1/Content.xml";
    parts.emplace_back(page, partOf(parts, page));
    EXPECT_EQ(verdictOf(provider, parts), "0 0 090 ");
    parts.back().second += " ";
    EXPECT_EQ(verdictOf(provider, parts).substr(0, 9), "101 0 900");
}

// A small file must not keep the check busy for hours.
TEST(Coverage, EachPartIsDigestedOnce)
{
    static int calls;
    calls = 0;
    TestProvider provider;
    provider.table.OES_Digest = [](OES_IN(data), OES_IN(method), OES_OUT(digest)) {
        (void)method, (void)method_len;
        const std::string bytes = digest_of("SM3", { data, size_t(data_len) });
        if (digest) {
            ++calls;
            memcpy(digest, bytes.data(), bytes.size());
        }
        *digest_len = int(bytes.size());
        return 0;
    };
    const Names names = namesOf(invoice(), {});
    Names repeated;
    for (int i = 0; i < 50; ++i)
        repeated.insert(repeated.end(), names.begin(), names.end());
    Signed document(writeFile("repeated.ofd", zipOf(sealed(provider, invoice(), repeated, "1.2.3"))));
    EXPECT_EQ(document.verify(provider), "0");
    EXPECT_EQ(calls, int(names.size()) + 1); // and Signature.xml
}

TEST(Coverage, AnAttachedOriginalIsSealedWhereverItLies)
{
    TestProvider provider;
    PackageParts parts = invoice();
    partOf(parts, "OFD.xml") = replaced(
        partOf(parts, "OFD.xml"), "<ofd:Signatures>/Doc_0/Signatures.xml</ofd:Signatures>", "");
    Signed document(writeFile("invoice.ofd", zipOf(parts)));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    parts = partsOf(document.save());
    EXPECT_EQ(Signed(testFolder() + "/saved.ofd").verify(provider), "0");
    partOf(parts, "Data/original.xml") = "<sum>900</sum>";
    EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(parts))).verify(provider), "101");
}

TEST(Coverage, AnnotationsCanBeAddedWhereASealLeavesThemOpen)
{
    const TestProvider provider;
    const Names names = namesOf(invoice(), { "Doc_0/Annotations.xml", "Doc_0/Annots.xml" });
    std::string path = writeFile("open.ofd", zipOf(sealed(provider, invoice(), names)));
    std::set<int> ids;
    for (int round = 0; round < 2; ++round) {
        Signed document(path);
        for (int number : { 1, 2 }) {
            kwpw_annot *annot = kwpw_page_create_annot(kwpw_load_page(document, number), 4);
            ASSERT_TRUE(annot);
            EXPECT_EQ(kwpw_annot_set_rect(annot, 10, 10, 90, 90), KWPW_OK);
            EXPECT_EQ(kwpw_annot_set_rectangle_path(annot, 20, 20, 80, 80), KWPW_OK);
            EXPECT_TRUE(ids.insert(kwpw_annot_get_id(annot)).second) << "an ID is given once";
            annot = kwpw_page_create_annot(kwpw_load_page(document, number), 2);
            EXPECT_EQ(kwpw_annot_set_font(annot, "a font that the document lacks"), KWPW_OK);
            EXPECT_EQ(kwpw_annot_set_text(annot, "comment"), KWPW_OK);
        }
        path = document.save("annotated" + std::to_string(round) + ".ofd");
        EXPECT_EQ(Signed(path).verify(provider), "0");
    }
}

// What is checked once need not be read again, but every change must show.
TEST(Coverage, ChangesShowAfterEarlierChecks)
{
    TestProvider provider;
    Signed document(writeFile("sealed.ofd", zipOf(sealed(provider, invoice(), namesOf(invoice(), {})))));
    EXPECT_EQ(document.verify(provider), "0");
    ASSERT_EQ(kwpw_delete_page(document, 3), KWPW_OK);
    EXPECT_EQ(document.verify(provider), "101");
    document.save();
    EXPECT_EQ(document.verify(provider), "101");
    ASSERT_EQ(kwpw_save_document(document), KWPW_OK);
    EXPECT_EQ(document.verify(provider), "101");
}
