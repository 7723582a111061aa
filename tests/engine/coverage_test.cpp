// Seals of other programs, which cover more or less of a document than ours.
#include "crypto/base64.h"
#include "crypto/digest.h"
#include "tests/engine/signed_document.h"

#include <set>

using Names = std::vector<std::string>;

// Two pages with a picture, an annotation and an attached file that lies elsewhere.
static PackageParts invoice()
{
    // The body names /Doc_0/Signatures.xml although invoice() adds no such part: sealed() appends
    // it later, together with the signature itself. A test that signs through the engine has to
    // take this entry out first.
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

// Turns the parts into absolute references in package order, "Doc_0/Annots.xml" into
// "/Doc_0/Annots.xml". The names in "without" are compared before the slash is added, so they must
// be given without it. OFD.xml is always left out; a test that wants it covered appends "/OFD.xml"
// by hand.
static Names namesOf(const PackageParts &parts, const std::set<std::string> &without)
{
    Names names;
    for (const auto &part : parts)
        if (part.first != "OFD.xml" && !without.count(part.first))
            names.push_back("/" + part.first);
    return names;
}

// Digests as the signing program would. An empty method counts as MD5, to match a reference list
// without CheckMethod, and a method that digest_of() has no answer for, such as "1.2.3", falls
// back to SM3.
static std::string digestBy(const std::string &method, const std::string &data)
{
    const std::string digest = digest_of(method.empty() ? "MD5" : method, der_from(data));
    return digest.empty() ? digest_of("SM3", der_from(data)) : digest;
}

// The package with a seal over these parts, named as they are given.
static PackageParts sealed(const TestProvider &provider, PackageParts parts, const Names &references,
    const std::string &method = "SM3",
    const std::string &stamps = "<ofd:StampAnnot ID=\"1\" PageRef=\"100\" Boundary=\"10 10 30 30\"/>")
{
    // The digests are taken from the parts as they are now, so whatever a seal is to cover must be
    // changed before this call, and whatever is to look tampered with after it. The parts come by
    // value, which leaves the caller's package as it was.
    std::string list;
    for (const std::string &name : references) {
        // The reference keeps the spelling it was given, and only the lookup is normalised. A name
        // that begins with a dot counts from the signature's folder, so
        // "../../../Data/original.xml" finds "Data/original.xml". Otherwise the comparison yields
        // 0 or 1, which drops one leading slash if there is one.
        const std::string part = name[0] == '.'
            ? (std::filesystem::path(place) / name).lexically_normal().string()
            : name.substr(name[0] == '/');
        const std::string digest = digestBy(method, partOf(parts, part));
        const auto bytes = reinterpret_cast<const unsigned char *>(digest.data());
        list += "<ofd:Reference FileRef=\"" + name + "\"><ofd:CheckValue>"
            + base64_standard_encode(bytes, digest.size()) + "</ofd:CheckValue></ofd:Reference>";
    }
    // An empty method leaves the CheckMethod attribute out altogether instead of writing it empty.
    // The signature method stays the same whatever digest the references use.
    const std::string xml = PackageBuilder::root("Signature")
        + "<ofd:SignedInfo><ofd:Provider ProviderName=\"x\"/><ofd:SignatureMethod>1.2.156.10197.1.501"
          "</ofd:SignatureMethod><ofd:SignatureDateTime>20240101</ofd:SignatureDateTime><ofd:References"
        + (method.empty() ? "" : " CheckMethod=\"" + method + "\"") + ">" + list + "</ofd:References>"
        + stamps + "</ofd:SignedInfo><ofd:SignedValue>SignedValue.dat</ofd:SignedValue></ofd:Signature>";
    // The signature's own three parts are added after the list of references is complete. They are
    // not covered themselves, so tests can rewrite the list of signatures without breaking a
    // digest.
    parts.emplace_back("Doc_0/Signatures.xml",
        PackageBuilder::root("Signatures")
            + "<ofd:Signature ID=\"1\" Type=\"Seal\" BaseLoc=\"Signs/Sign_0/Signature.xml\"/>"
              "</ofd:Signatures>");
    parts.emplace_back(place + std::string("Signature.xml"), xml);
    // The signed value carries the digest of exactly this XML text, by the same method as the
    // references. If a test edits Signature.xml afterwards, it has to make this part anew.
    parts.emplace_back(place + std::string("SignedValue.dat"),
        signedValue(4, provider.seal, provider.signer, digestBy(method, xml), ""));
    return parts;
}

// What is told of it: the answer, the open parts and the words; and what the page shows in the seal's middle.
static std::string verdictOf(const TestProvider &provider, const PackageParts &parts)
{
    Signed document(writeFile("sealed.ofd", zipOf(parts)));
    // The check runs first, because the verdict and the open parts read below are its results.
    const std::string code = document.verify(provider);
    kwpw_sign *sign = kwpw_get_sign_list(document);
    const char *words = kwpw_sign_get_verdict(document, sign);
    // The text is the code, the open parts, a colour and the words, with a blank between them.
    // Without words it therefore ends in a blank, as in "0 0 090 ". The stamp lies at 10 10 with a
    // size of 30 by 30, so its middle is at 10 + 30 / 2 = 25. The information bit is masked out
    // and thus never appears in the expected numbers.
    return code + " " + std::to_string(kwpw_sign_get_open_parts(document, sign) & ~KWPW_OPEN_INFORMATION)
        + " " + colorAt(document, 1, 25, 25) + " " + (words ? words : "");
}

TEST(Coverage, WhatASealLeavesOpenIsToldApart)
{
    const TestProvider provider;
    const std::string partly = "partly 0 090 "
                               "签章本身有效，但只保护了文档的一部分，当前显示的内容可能不是签章时的内容。",
                      annotations = "Doc_0/Annotations.xml", annots = "Doc_0/Annots.xml",
                      attachments = "Doc_0/Attachments.xml", page = "Doc_0/Pages/Page_";
    // Each case seals a fresh invoice without the parts in "open". Uncovered annotations count 1
    // and attachments 2, so both together give 3 and the code stays "0". A missing document, page,
    // resource or picture makes it "partly". When no page content is covered at all, the seal is
    // taken to belong to another document.
    const struct {
        std::set<std::string> open;
        std::string verdict;
    } cases[] = {
        { {}, "0 0 090 " },
        { { annotations, annots }, "0 1 090 签章有效。批注不受该签章保护，可能是签章之后添加的。" },
        { { "Data/original.xml" }, "0 2 090 签章有效。附件不受该签章保护，可能是签章之后添加的。" },
        { { annots, attachments, "Data/original.xml" },
            "0 3 090 签章有效。批注、附件不受该签章保护，可能是签章之后添加的。" },
        { { "Doc_0/Document.xml" }, partly },
        { { page + "1/Content.xml" }, partly },
        { { "Doc_0/PublicRes.xml" }, partly },
        { { "Doc_0/Res/a.png" }, partly },
        { { page + "0/Content.xml", page + "1/Content.xml", page + "2/Content.xml" },
            "203 0 900 该签章保护的是另一份文档。如果它也在文件中，可在“多文档”中打开它。" },
    };
    // The first open part names the failing case; the set of the first case is empty, so begin()
    // must not be dereferenced there.
    for (const auto &one : cases)
        EXPECT_EQ(verdictOf(provider, sealed(provider, invoice(), namesOf(invoice(), one.open))), one.verdict)
            << (one.open.empty() ? "" : *one.open.begin());

    // What accounting programs read of an invoice.
    PackageParts data = invoice();
    // OFD.xml is not among the names from namesOf(), so data that stands in it is open. The number
    // tells so, while the code remains "0" and no words are added.
    partOf(data, "OFD.xml") = replaced(partOf(data, "OFD.xml"), "</ofd:DocInfo>",
        "<ofd:CustomDatas><ofd:CustomData Name=\"sum\">100</ofd:CustomData></ofd:CustomDatas></ofd:DocInfo>");
    EXPECT_EQ(verdictOf(provider, sealed(provider, data, namesOf(data, {}))),
        "0 " + std::to_string(KWPW_OPEN_DATA) + " 090 ");

    // An older version that is covered, too, could be shown in place of this one.
    PackageParts parts = invoice();
    // Old.xml is covered just like Document.xml, and OFD.xml, which chooses between them, is not.
    // Once "/OFD.xml" joins the references, the choice is fixed and the same package is good.
    parts.emplace_back("Doc_0/Old.xml", partOf(parts, "Doc_0/Document.xml"));
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, namesOf(parts, {}))), partly);
    Names names = namesOf(parts, {});
    names.emplace_back("/OFD.xml");
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)), "0 0 090 ");
    // Now OFD.xml points to V.xml, which in turn names the document. Sealing takes fresh digests,
    // so the edit itself does no harm, but V.xml is not yet in the names and the choice is open
    // again until it is added.
    partOf(parts, "OFD.xml") = replaced(partOf(parts, "OFD.xml"), "</ofd:DocBody>",
        "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" Current=\"true\" BaseLoc=\"V.xml\"/></ofd:Versions>"
        "</ofd:DocBody>");
    parts.emplace_back("V.xml",
        PackageBuilder::root("DocVersion")
            + "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocVersion>");
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)), partly);
    names.emplace_back("/V.xml");
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)), "0 0 090 ");

    // What belongs to the older version alone says where that is found.
    partOf(parts, "OFD.xml") = replaced(partOf(parts, "OFD.xml"), "</ofd:Versions>",
        "<ofd:Version ID=\"2\" Index=\"2\" BaseLoc=\"W.xml\"/></ofd:Versions>");
    // The second version is a copy of V.xml that leads to Old.xml instead. It is not marked as
    // current, so Doc_0/Document.xml is still the one that is shown.
    parts.emplace_back("W.xml", replaced(partOf(parts, "V.xml"), "Document.xml", "Old.xml"));
    // The names are built anew, so V.xml, W.xml and Old.xml are covered, OFD.xml is not, and
    // neither are the contents of the three pages. The result is the same as for the last case of
    // the table above.
    names = namesOf(parts, { page + "0/Content.xml", page + "1/Content.xml", page + "2/Content.xml" });
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, names)),
        "203 0 900 该签章保护的是另一份文档。如果它也在文件中，可在“多文档”中打开它。");
}

// Whoever is asked why a contract is doubtful reads it there.
TEST(Coverage, EveryFindingIsNamedWithItsPlace)
{
    const TestProvider provider;
    // Two things are wrong at once: the digest method is weak and one part is not covered. Both
    // must be listed, the method first.
    PackageParts parts = sealed(provider, invoice(), namesOf(invoice(), { "Doc_0/PublicRes.xml" }), "SHA-1");
    // The parts are captured by reference, so a later call sees the changes made below. The text
    // is copied into a string because the document it comes from ends with the lambda.
    const auto findings = [&] {
        Signed document(writeFile("sealed.ofd", zipOf(parts)));
        document.verify(provider);
        return std::string(kwpw_sign_get_findings(document, kwpw_get_sign_list(document)));
    };
    EXPECT_EQ(findings(),
        "签章本身有效，但它采用的摘要算法（MD5 或 SHA-1）已不安全，文档内容可能在签章之后被替换。\n"
        "/Doc_0/PublicRes.xml：不受该签章保护");
    // One blank is enough to change a digest. Page_0 is reported as page 1, since the findings
    // count pages from one. The two earlier findings give way to the changed pages.
    for (const char *page : { "0", "1" })
        partOf(parts, std::string("Doc_0/Pages/Page_") + page + "/Content.xml") += " ";
    EXPECT_EQ(findings(),
        "第 1 页：内容与签章时不同\n第 2 页：内容与签章时不同");
}

TEST(Coverage, HabitsOfOtherProgramsAreNoFault)
{
    TestProvider provider;
    Names relative = namesOf(invoice(), {});
    // Without the first slash, the names count from the root of the package, like
    // "Doc_0/Document.xml".
    for (std::string &name : relative)
        name.erase(0, 1);
    EXPECT_EQ(verdictOf(provider, sealed(provider, invoice(), relative)), "0 0 090 ");
    // Each part is now listed twice, once with the slash and once without, and both references
    // hold the same digest.
    Names repeated = namesOf(invoice(), {});
    repeated.insert(repeated.end(), relative.begin(), relative.end());
    EXPECT_EQ(verdictOf(provider, sealed(provider, invoice(), repeated)), "0 0 090 ");

    Names own = { "../../../Data/original.xml" }; // from the signature's folder
    // Two steps up from the signature's folder is Doc_0, so "Doc_0/Annots.xml" becomes
    // "../../Annots.xml". The attached file lies outside Doc_0 and is therefore put in by hand
    // above, with three steps.
    for (const std::string &name : relative)
        if (name.rfind("Doc_0/", 0) == 0)
            own.push_back("../../" + name.substr(6));
    PackageParts parts = sealed(provider, invoice(), own);
    EXPECT_EQ(verdictOf(provider, parts), "0 0 090 ");
    std::string &list = partOf(parts, "OFD.xml");
    // The list moves into Doc_0/Signs, but its entry still reads "Signs/Sign_0/Signature.xml".
    // Counted from the list's own folder, that would lead to Doc_0/Signs/Signs and find nothing.
    // OFD.xml can be edited after sealing here because it is not among the references.
    list = replaced(list, "/Doc_0/Signatures.xml", "Signs/Signatures.xml");
    parts.emplace_back("Doc_0/Signs/Signatures.xml", partOf(parts, "Doc_0/Signatures.xml"));
    EXPECT_EQ(verdictOf(provider, parts), "0 0 090 ") << "both lists are named from the document's folder";

    parts = invoice();
    // namesOf() compares the exact spelling, so "Ofd.xml" is not skipped and ends up among the
    // references.
    parts.front().first = "Ofd.xml";
    EXPECT_EQ(verdictOf(provider, sealed(provider, parts, namesOf(parts, {}))), "0 0 090 ");

    parts = sealed(provider, invoice(), relative);
    const std::string page = "Doc_0/Pages/Page_1/Content.xml";
    // Two entries with one name are tolerated as long as they are equal. As soon as the second
    // differs by a blank, the answer must be 101, for programs may disagree on which of the two
    // they read.
    parts.emplace_back(page, partOf(parts, page));
    EXPECT_EQ(verdictOf(provider, parts), "0 0 090 ");
    parts.back().second += " ";
    // Nine characters hold the code, the open parts and the colour; the words are not compared.
    EXPECT_EQ(verdictOf(provider, parts).substr(0, 9), "101 0 900");
}

// Another document with the same MD5 digest differs from it in the highest bit of six octets.
static const unsigned char twin[] = { 0xd1, 0x31, 0xdd, 0x02, 0xc5, 0xe6, 0xee, 0xc4, 0x69, 0x3d, 0x9a, 0x06,
    0x98, 0xaf, 0xf9, 0x5c, 0x2f, 0xca, 0xb5, 0x87, 0x12, 0x46, 0x7e, 0xab, 0x40, 0x04, 0x58, 0x3e, 0xb8,
    0xfb, 0x7f, 0x89, 0x55, 0xad, 0x34, 0x06, 0x09, 0xf4, 0xb3, 0x02, 0x83, 0xe4, 0x88, 0x83, 0x25, 0x71,
    0x41, 0x5a, 0x08, 0x51, 0x25, 0xe8, 0xf7, 0xcd, 0xc9, 0x9f, 0xd9, 0x1d, 0xbd, 0xf2, 0x80, 0x37, 0x3c,
    0x5b, 0xd8, 0x82, 0x3e, 0x31, 0x56, 0x34, 0x8f, 0x5b, 0xae, 0x6d, 0xac, 0xd4, 0x36, 0xc9, 0x19, 0xc6,
    0xdd, 0x53, 0xe2, 0xb4, 0x87, 0xda, 0x03, 0xfd, 0x02, 0x39, 0x63, 0x06, 0xd2, 0x48, 0xcd, 0xa0, 0xe9,
    0x9f, 0x33, 0x42, 0x0f, 0x57, 0x7e, 0xe8, 0xce, 0x54, 0xb6, 0x70, 0x80, 0xa8, 0x0d, 0x1e, 0xc6, 0x98,
    0x21, 0xbc, 0xb6, 0xa8, 0x83, 0x93, 0x96, 0xf9, 0x65, 0x2b, 0x6f, 0xf7, 0x2a, 0x70 };

// What was signed can have a twin, which nobody but its maker has seen.
TEST(Coverage, ExchangedContentOfTheSameDigestIsNotCalledGood)
{
    const TestProvider provider;
    // The attached file is replaced before sealing, so the references hold the digest of the first
    // twin.
    const auto signedWith = [&](const std::string &method) {
        PackageParts parts = invoice();
        partOf(parts, "Data/original.xml") = std::string(std::begin(twin), std::end(twin));
        return sealed(provider, parts, namesOf(parts, {}), method);
    };
    const std::string doubt = "partly 0 090 签章本身有效，但它采用的摘要算法（MD5 或 "
                              "SHA-1）已不安全，文档内容可能在签章之后被替换。";
    // MD5 can be named in three ways: by its name, by leaving the attribute out, or by its object
    // identifier. All three must raise the same doubt.
    for (const char *method : { "MD5", "", "1.2.840.113549.2.5" }) {
        PackageParts parts = signedWith(method);
        std::string &original = partOf(parts, "Data/original.xml");
        const std::string before = original;
        // The places are 19, 45 and 59, and the same three plus 64 in the second block of MD5.
        // Flipping the highest bit turns 0x87 at place 19 into 0x07. Within this loop "place" is
        // an index and hides the folder of that name.
        for (const int place : { 19, 45, 59, 83, 109, 123 })
            original[size_t(place)] = char(original[size_t(place)] ^ 0x80);
        // If the digests differed, the check below would judge ordinary tampering and not an
        // exchange it cannot notice.
        ASSERT_EQ(digest_of("MD5", der_from(original)), digest_of("MD5", der_from(before)));
        EXPECT_EQ(verdictOf(provider, parts), doubt) << method;
        // Only the exchanged file gets the blank, so its digest no longer matches the sealed one
        // and the answer turns from a doubt into a clear 101.
        original += " ";
        EXPECT_EQ(verdictOf(provider, parts).substr(0, 9), "101 0 900");
    }
    // Nothing was exchanged here: the method alone is enough for the doubt, and SHA-256 shows that
    // the file itself is not the cause.
    EXPECT_EQ(verdictOf(provider, signedWith("SHA-1")), doubt);
    EXPECT_EQ(verdictOf(provider, signedWith("SHA-256")), "0 0 090 ");

    // The same holds for the seal, which its maker may have signed by SHA-1.
    TestProvider old(2);
    TestSeal seal;
    seal.version = 2;
    seal.method = "1.2.840.113549.1.1.5";
    // The seal must be replaced before sealed() is called, since that puts it into the signed
    // value.
    old.seal = seal.bytes(old.maker, old.signer);
    // The provider accepts whatever it is given, and the references use SM3. What is left to cause
    // the doubt is the method of the seal.
    old.table.OES_Verify = [](auto...) { return 0; };
    EXPECT_EQ(verdictOf(old, sealed(old, invoice(), namesOf(invoice(), {}))), doubt);
}

// A small file must not keep the check busy for hours.
TEST(Coverage, ATornPackageIsDoubtfulUntilItIsWrittenAnew)
{
    const TestProvider provider;
    const PackageParts parts = invoice();
    Names all = namesOf(parts, {});
    // With OFD.xml covered as well, nothing is open, so "partly" can come only from the damage.
    all.push_back("/OFD.xml");
    const std::string whole = zipOf(sealed(provider, parts, all));
    // "PK\1\2" begins a record of the ZIP directory, which follows the contents. The cut comes 100
    // octets into it, so the contents are all there but the directory is incomplete and its end
    // record is gone.
    Signed torn(writeFile("torn.ofd", whole.substr(0, whole.find("PK\1\2") + 100)));
    EXPECT_TRUE(kwpw_document_is_damaged(torn));
    EXPECT_EQ(torn.verify(provider), "partly");
    EXPECT_EQ(Signed(writeFile("whole.ofd", whole)).verify(provider), "0");
    Signed saved(torn.save());
    EXPECT_FALSE(kwpw_document_is_damaged(saved));
    // Saving also clears the mark on the document that is already open, so this has to be asked
    // after save().
    EXPECT_FALSE(kwpw_document_is_damaged(torn));
}

TEST(Coverage, EachPartIsDigestedOnce)
{
    // A lambda can be stored as a plain function pointer only if it captures nothing, so the
    // counter is static. It is set to zero separately because a static outlives a single run of
    // the test.
    static int calls;
    calls = 0;
    TestProvider provider;
    provider.table.OES_Digest = [](OES_IN(data), OES_IN(method), OES_OUT(digest)) {
        (void)method, (void)method_len;
        const std::string bytes = digest_of("SM3", { data, size_t(data_len) });
        // Without a buffer, the call merely asks for the length. Counting these calls too would
        // count one digest twice.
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
    // digest_of() does not know "1.2.3", so digestBy() seals with SM3, which is also what the
    // provider above answers. The digests therefore match, and the check has to go through the
    // counted function.
    Signed document(writeFile("repeated.ofd", zipOf(sealed(provider, invoice(), repeated, "1.2.3"))));
    EXPECT_EQ(document.verify(provider), "0");
    EXPECT_EQ(calls, int(names.size()) + 1); // and Signature.xml
}

TEST(Coverage, WhatProgramsReadIsSealedWhereverItLies)
{
    TestProvider provider;
    PackageParts parts = invoice();
    // The document names Tags.xml, which names Tag.xml relative to its own folder. The signer has
    // to follow both steps to find out that Data/Tag.xml belongs to the document.
    partOf(parts, "Doc_0/Document.xml") = replaced(partOf(parts, "Doc_0/Document.xml"), "</ofd:Document>",
        "<ofd:CustomTags>/Data/Tags.xml</ofd:CustomTags></ofd:Document>");
    parts.emplace_back("Data/Tags.xml",
        PackageBuilder::root("CustomTags")
            + "<ofd:CustomTag "
              "TypeID=\"1\"><ofd:FileLoc>Tag.xml</ofd:FileLoc></ofd:CustomTag></ofd:CustomTags>");
    parts.emplace_back("Data/Tag.xml", "<sum>100</sum>");
    // Here the engine signs by itself, so the entry for a list of signatures that does not exist
    // must go.
    partOf(parts, "OFD.xml") = replaced(
        partOf(parts, "OFD.xml"), "<ofd:Signatures>/Doc_0/Signatures.xml</ofd:Signatures>", "");
    Signed document(writeFile("invoice.ofd", zipOf(parts)));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    parts = partsOf(document.save());
    EXPECT_EQ(Signed(testFolder() + "/saved.ofd").verify(provider), "0");
    for (const char *name : { "Data/original.xml", "Data/Tag.xml" }) {
        // Each round starts from the signed package again, so that a 101 can be traced to this one
        // part.
        PackageParts changed = parts;
        partOf(changed, name) = "<sum>900</sum>";
        EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider), "101") << name;
    }
}

TEST(Coverage, AnnotationsCanBeAddedWhereASealLeavesThemOpen)
{
    TestProvider provider;
    // The functions are kept so that they can be put back after the check with an unknown sealer.
    const ofd_sign_interface known = provider.table;
    const Names names = namesOf(invoice(), { "Doc_0/Annotations.xml", "Doc_0/Annots.xml" });
    std::string path = writeFile("open.ofd", zipOf(sealed(provider, invoice(), names)));
    // The set outlives the rounds: the second one opens the file saved by the first, and its new
    // IDs must not repeat those already in it.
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
        Signed annotated(path);
        EXPECT_EQ(annotated.verify(provider), "0");
        int *pages = nullptr; // where a sheet with other text could lie over what was signed
        // The call returns the number of pages and hands over an array that the caller must free.
        // Pages 1 and 2 are expected in this order: 1 * 10 + 2 = 12.
        ASSERT_EQ(kwpw_list_open_annot_pages(annotated, &pages), 2);
        EXPECT_EQ(pages[0] * 10 + pages[1], 12);
        free(pages);
        provider.table.OES_Verify = [](auto...) { return 771; }; // the same when nobody here knows the sealer
        // Like the digest, the message is asked for twice, first without a buffer for its length.
        // The ten octets have no closing zero, so the length alone says where the text ends.
        provider.table.OES_GetErrMessage = [](unsigned long, unsigned char *text, int *length) {
            if (text)
                memcpy(text, "12051_who?", 10);
            *length = 10;
            return 0;
        };
        EXPECT_EQ(annotated.verify(provider), std::to_string(KWPW_UNKNOWN_SIGNER));
        EXPECT_EQ(kwpw_list_open_annot_pages(annotated, &pages), 2);
        free(pages);
        provider.table.OES_Verify = known.OES_Verify;
        provider.table.OES_GetErrMessage = known.OES_GetErrMessage;
        EXPECT_EQ(annotated.verify(provider), "0");
        // Nor does a signature protect anything that is not good itself.
        PackageParts parts = partsOf(path);
        // The second entry leads to a copy of the good Signature.xml in a folder without a signed
        // value. verify() answers with one code for each signature, in order, hence "0 9".
        std::string &list = partOf(parts, "Doc_0/Signatures.xml");
        list = replaced(list, "</ofd:Signatures>",
            "<ofd:Signature ID=\"7\" Type=\"Seal\" BaseLoc=\"Signs/No/Signature.xml\"/></ofd:Signatures>");
        parts.emplace_back(
            "Doc_0/Signs/No/Signature.xml", partOf(parts, place + std::string("Signature.xml")));
        Signed pretended(writeFile("pretended.ofd", zipOf(parts)));
        EXPECT_EQ(pretended.verify(provider), "0 9");
        EXPECT_EQ(kwpw_list_open_annot_pages(pretended, &pages), 2);
        free(pages);
        // Another's seal over all of it leaves none open.
        ASSERT_EQ(annotated.sign(provider), KWPW_OK);
        EXPECT_EQ(annotated.verify(provider), "0 0");
        EXPECT_EQ(kwpw_list_open_annot_pages(annotated, &pages), 0);
    }
}

TEST(Coverage, ASheetThatIsLaidOverThePageAfterACheckIsNoticedByTheNext)
{
    const TestProvider provider;
    Signed document(writeFile("checked.ofd",
        zipOf(sealed(
            provider, invoice(), namesOf(invoice(), { "Doc_0/Annotations.xml", "Doc_0/Annots.xml" })))));
    EXPECT_EQ(document.verify(provider), "0");
    EXPECT_EQ(document.verify(provider), "0");
    kwpw_page *page = kwpw_load_page(document, 1);
    kwpw_annot *sheet = kwpw_page_create_annot(page, KWPW_ANNOT_RECTANGLE);
    // The annotation calls count in 96ths of an inch, while a page is laid out in millimetres: 15
    // mm become 15 * 96 / 25.4, about 56.7.
    const float white[] = { 1, 1, 1, 1 }, px = 96 / 25.4f;
    EXPECT_EQ(kwpw_annot_set_rect(sheet, 15 * px, 15 * px, 75 * px, 35 * px), KWPW_OK);
    EXPECT_EQ(kwpw_annot_set_rectangle_path(sheet, 15 * px, 15 * px, 75 * px, 35 * px), KWPW_OK);
    EXPECT_EQ(kwpw_annot_set_fill_color(sheet, white, 4), KWPW_OK);
    kwpw_drop_page(page);
    // The page has been dropped by now and the file was not saved. The sheet must still count, and
    // the answer "0" from the two earlier checks must not be reused.
    EXPECT_EQ(document.verify(provider), "partly");
}

// A sheet with other text over what is signed is no comment.
TEST(Coverage, OpenAnnotationsMustNotHideWhatIsSigned)
{
    const TestProvider provider;
    const PackageParts parts = sealed(
        provider, invoice(), namesOf(invoice(), { "Doc_0/Annotations.xml", "Doc_0/Annots.xml" }));
    const struct {
        // "place" becomes the boundary of the appearance and "attributes" go to the path object.
        // "visible" goes to the annotation element and can carry its type as well.
        const char *what, *place, *attributes, *color, *visible;
        std::string code;
    } cases[] = {
        { "a sheet over the text", "15 15 60 20", "", "255 255 255", "", "partly" },
        { "a coloured one", "15 15 60 20", "", "0 0 255", "", "partly" },
        { "one that comes out on paper only", "15 15 60 20", "", "255 255 255",
            " Subtype=\"RectMask\" Visible=\"false\"", "partly" },
        { "a white watermark, which shines through here alone", "15 15 60 20", "", "255 255 255",
            " Type=\"Watermark\"", "partly" },
        { "a sheet beside the text", "15 60 60 20", "", "255 255 255", "", "0" },
        { "a marker", "15 15 60 20", " Alpha=\"90\"", "255 255 0", "", "0" },
        { "a line through the text", "15 22 60 0.8", "", "255 0 0", "", "0" },
    };
    for (const auto &each : cases) {
        PackageParts changed = parts;
        const std::string box = std::string(" Boundary=\"") + each.place + "\"";
        // An attribute must not occur twice, so the default type is left out when the case brings
        // its own. Searching for " Type=" with the blank and the capital does not match
        // "Subtype=". The path is always 60 by 20; the thin line comes from an appearance only 0.8
        // high.
        partOf(changed, "Doc_0/Annots.xml") = PackageBuilder::root("PageAnnot") + "<ofd:Annot ID=\"50\""
            + (strstr(each.visible, " Type=") ? "" : " Type=\"Path\"") + each.visible + "><ofd:Appearance"
            + box + "><ofd:PathObject ID=\"51\" Boundary=\"0 0 60 20\" Fill=\"true\" Stroke=\"false\""
            + each.attributes + "><ofd:FillColor Value=\"" + each.color
            + "\"/><ofd:AbbreviatedData>M 0 0 L 60 0 L 60 20 L 0 20 C</ofd:AbbreviatedData></ofd:PathObject>"
              "</ofd:Appearance></ofd:Annot></ofd:PageAnnot>";
        EXPECT_EQ(Signed(writeFile("sheet.ofd", zipOf(changed))).verify(provider), each.code) << each.what;
    }
}

// White letters that lie exactly on signed ones make room for others.
TEST(Coverage, NobodyWritesOverSignedWords)
{
    const TestProvider provider;
    PackageParts parts = sealed(
        provider, invoice(), namesOf(invoice(), { "Doc_0/Annotations.xml", "Doc_0/Annots.xml" }));
    // Between the calls only the colour differs. The annotations are not covered, so rewriting
    // them breaks no digest and the answer depends on what is drawn.
    const auto codeWith = [&](const std::string &color) {
        partOf(parts, "Doc_0/Annots.xml") = PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"50\" Type=\"Stamp\" Subtype=\"None\"><ofd:Appearance Boundary=\"20 20 50 10\">"
              "<ofd:TextObject ID=\"51\" Boundary=\"0 0 50 10\" Font=\"3\" Size=\"5\"><ofd:FillColor Value=\""
            + color
            + "\"/><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5 5\">甲方章</ofd:TextCode></ofd:TextObject>"
              "</ofd:Appearance></ofd:Annot></ofd:PageAnnot>";
        return Signed(writeFile("letters.ofd", zipOf(parts))).verify(provider);
    };
    // White letters make the signed ones vanish, whereas red ones in the same place leave the same
    // words to read.
    EXPECT_EQ(codeWith("255 255 255"), "partly");
    EXPECT_EQ(codeWith("255 0 0"), "0");
}

// The signed value has the method and the time, too.
TEST(Coverage, NothingNeedsToBeSaidTwice)
{
    const TestProvider provider;
    PackageParts parts = sealed(provider, invoice(), namesOf(invoice(), {}));
    std::string &xml = partOf(parts, place + std::string("Signature.xml"));
    // Between these two places stand the signature method and the time, and both are cut out.
    const size_t from = xml.find("<ofd:SignatureMethod>"), to = xml.find("<ofd:References");
    xml.erase(from, to - from);
    // The text has changed, so its old digest in the signed value no longer fits and has to be
    // replaced.
    partOf(parts, place + std::string("SignedValue.dat")) = signedValue(
        4, provider.seal, provider.signer, digest_of("SM3", der_from(xml)), "");
    EXPECT_EQ(verdictOf(provider, parts), "0 0 090 ");
}

// Some annotations are only for the screen or for paper, and printers get pictures of their own.
TEST(Coverage, PaperSaysWhatTheScreenSays)
{
    const TestProvider provider;
    const std::string doubt = "签章有效，但有的内容打印出来或在其他程序中与屏幕上显示的不同。";
    // Everything is put in before sealing and all parts but OFD.xml are covered. A doubt can thus
    // come only from a difference in what is shown, not from an open or changed part.
    const auto wordsWith = [&](const std::string &annotation, const std::string &object) {
        PackageParts parts = invoice();
        partOf(parts, "Doc_0/Annots.xml") = PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"50\" Type=\"Path\"" + annotation
            + "><ofd:Appearance Boundary=\"15 60 9 9\"><ofd:PathObject ID=\"51\" Boundary=\"0 0 9 9\" "
              "Fill=\"true\"><ofd:AbbreviatedData>M 0 0 L 9 0 L 9 9 C</ofd:AbbreviatedData></ofd:PathObject>"
              "</ofd:Appearance></ofd:Annot></ofd:PageAnnot>";
        std::string &page = partOf(parts, "Doc_0/Pages/Page_1/Content.xml");
        // The object goes to the end of the layer and is therefore painted over what stands before
        // it.
        page = replaced(page, "</ofd:Layer>", object + "</ofd:Layer>");
        std::string &resources = partOf(parts, "Doc_0/PublicRes.xml");
        for (const char *name : { "fine", "other" })
            resources = replaced(resources, "</ofd:MultiMedias>",
                std::string("<ofd:MultiMedia ID=\"") + name + "\" Type=\"Image\"><ofd:MediaFile>" + name
                    + ".png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias>");
        parts.emplace_back("Doc_0/Res/fine.png", rgbPicture(100, 100, { 255, 0, 0 }));
        parts.emplace_back("Doc_0/Res/other.png", squarePicture(0, 0, 255));
        return verdictOf(provider, sealed(provider, parts, namesOf(parts, {})));
    };
    // Substitution names the picture that is meant for printing in place of the one in ResourceID.
    // With "4" both are the same, so that the substitution itself cannot cause the doubt in the
    // later cases.
    const auto picture = [](const std::string &fine) {
        return "<ofd:ImageObject ID=\"20\" Boundary=\"10 10 30 30\" ResourceID=\"4\" Substitution=\"" + fine
            + "\"/>";
    };
    EXPECT_EQ(wordsWith("", picture("fine")), "0 0 090 ");
    EXPECT_EQ(wordsWith("", picture("other")), "partly 0 090 " + doubt);
    EXPECT_EQ(wordsWith(" Print=\"false\"", ""), "partly 0 090 " + doubt);
    // Programs that know the standard alone draw the block, and let nothing shine through the picture.
    EXPECT_EQ(wordsWith("", "<ofd:PageBlock ID=\"20\" TQMask=\"true\">" + picture("4") + "</ofd:PageBlock>"),
        "partly 0 090 " + doubt);
    // Multiplied with the black below it, the picture turns dark there; a program that ignores
    // BlendMode paints the picture over the black and shows none of it.
    EXPECT_EQ(wordsWith("",
                  "<ofd:PathObject ID=\"21\" Boundary=\"10 10 9 9\" Fill=\"true\"><ofd:FillColor Value=\"0 0 "
                  "0\"/><ofd:AbbreviatedData>M 0 0 L 9 0 L 9 9 C</ofd:AbbreviatedData></ofd:PathObject>"
                      + replaced(picture("4"), "/>", " BlendMode=\"Multiply\"/>")),
        "partly 0 090 " + doubt);
    // The opposite of the case with Print: this annotation is hidden on the screen but may come
    // out on paper.
    EXPECT_EQ(wordsWith(" Subtype=\"RectMask\" Visible=\"false\"", ""), "partly 0 090 " + doubt);
}

// What is checked once need not be read again, but every change must show.
TEST(Coverage, ChangesShowAfterEarlierChecks)
{
    TestProvider provider;
    Signed document(writeFile("sealed.ofd", zipOf(sealed(provider, invoice(), namesOf(invoice(), {})))));
    EXPECT_EQ(document.verify(provider), "0");
    // The good answer has been found already, so a result that is kept must be dropped when a page
    // goes.
    ASSERT_EQ(kwpw_delete_page(document, 3), KWPW_OK);
    EXPECT_EQ(document.verify(provider), "101");
    // Neither way of saving may bring back the earlier "0": the deleted page was signed, and
    // writing the document anew does not restore it.
    document.save();
    EXPECT_EQ(document.verify(provider), "101");
    ASSERT_EQ(kwpw_save_document(document), KWPW_OK);
    EXPECT_EQ(document.verify(provider), "101");
}
