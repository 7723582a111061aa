/*
 * Signs OFD and PDF documents with a provider made for testing, saves them, often changes the
 * saved parts, and compares what verification says. Signed holds an open document; its verify
 * gives one answer for each signature, in order and parted by blanks: 0 for a good one, partly for
 * one that leaves something uncovered, another number from the engine or, after the word code, one
 * from the provider. Packages are taken apart with partsOf, changed through partOf, and put
 * together again with zipOf and writeFile. Setting provider.failure makes the provider's calls
 * fail until it is 0 again.
 */
#include "crypto/base64.h"
#include "crypto/digest.h"
#include "engine/ofd/sign/signatures.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"

#include <cstdio>
#include <thread>

// Gives what the command prints, without the newlines at its end. The exit status is dropped, so a
// command that fails shows only by output that does not match; its error text is seen only where
// the command has 2>&1.
static std::string run(const std::string &command)
{
    FILE *pipe = popen(command.c_str(), "r");
    std::string output;
    // An int, since EOF must differ from the byte 0xff, which binary output can hold.
    for (int c = 0; (c = fgetc(pipe)) != EOF;)
        output += char(c);
    pclose(pipe);
    while (!output.empty() && output.back() == '\n')
        output.pop_back();
    return output;
}

// The programs unzip and openssl stand for everybody else.
TEST(Sign, OthersFindTheSignatureRight)
{
    for (const int version : { 2, 4 }) {
        TestProvider provider(version);
        // Quotes and Chinese characters in the name must come out escaped in the DocName of the
        // signed property. In the unzip command the path stands in single quotes, which let the
        // double ones through.
        const std::string path = threePages().file("合同\"一\".ofd");
        Signed document(path);
        ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
        EXPECT_EQ(document.verify(provider), "0");
        ASSERT_EQ(kwpw_save_document(document), KWPW_OK);
        EXPECT_EQ(document.verify(provider), "0");
        // The key is spelled Docld, with a small L; NoChangedByteIsOverlooked looks for these
        // letters in the signed value.
        EXPECT_EQ(provider.property,
            R"({"Docld":"0123456789abcdef0123456789abcdef","DocName":"\u5408\u540c\"\u4e00\".ofd","Entry":"/Doc_0/Signs/Sign_0/Signature.xml"})");

        const std::string folder = testFolder() + "/unzipped" + std::to_string(version);
        run("unzip -q -o '" + path + "' -d " + folder);
        const std::string xml = readFile(folder + "/" + place + "Signature.xml");
        int references = 0;
        // Each round starts behind a FileRef=" of 9 characters and takes the next CheckValue> of
        // 11, which ends the opening tag in the same Reference. File names begin with a slash, so
        // folder and file can be joined directly.
        for (size_t at = 0; (at = xml.find("FileRef=\"", at)) != std::string::npos; ++references) {
            at += 9;
            const std::string file = xml.substr(at, xml.find('"', at) - at);
            const size_t value = xml.find("CheckValue>", at) + 11;
            EXPECT_EQ(xml.substr(value, xml.find('<', value) - value),
                run("openssl dgst -sm3 -binary '" + folder + file + "' | base64 -w0"))
                << file;
        }
        EXPECT_EQ(references, 7); // document, three pages, resources, picture, seal

        // The signed value is SEQUENCE { toSign, ... }; signature and digest stand where asn1parse says.
        const std::string value = folder + "/" + place + "SignedValue.dat", signature = folder + "/signature";
        // Offset 4 is right while the outer header has four bytes, 30 82 and two of length, as it
        // has for 256 to 65535 bytes of content.
        run("openssl asn1parse -inform DER -in " + value + " -strparse 4 -noout -out " + folder + "/toSign");
        // The signature is the last element in either version, but its offset varies. The last
        // line printed begins with that offset and a colon; strparse then unpacks the BIT STRING
        // into the bare signature.
        const std::string last = run("openssl asn1parse -inform DER -in " + value + " | tail -1");
        run("openssl asn1parse -inform DER -in " + value + " -strparse " + last.substr(0, last.find(':'))
            + " -noout -out " + signature);
        writeFile("signer.der", provider.signer.certificate);
        run("openssl x509 -inform DER -in " + testFolder() + "/signer.der -noout -pubkey > " + folder
            + "/key.pem");
        // In SM2 the signer's ID goes into the digest, so openssl has to be given the one that was
        // used in signing.
        EXPECT_EQ(
            run("openssl dgst -sm3 -verify " + folder + "/key.pem -sigopt distid:1234567812345678 -signature "
                + signature + " " + folder + "/toSign 2>&1"),
            "Verified OK");
        // Should the digest end in a byte 0x0a, run cuts it off; the search then finds the bytes
        // before it, so the test still holds.
        const std::string digest = run("openssl dgst -sm3 -binary " + folder + "/" + place + "Signature.xml");
        EXPECT_NE(readFile(folder + "/toSign").find(digest), std::string::npos);
    }
}

// One changed byte in any file of the package, and what is told about it.
TEST(Sign, NoChangedByteIsOverlooked)
{
    TestProvider provider;
    Signed original(threePages().file());
    ASSERT_EQ(original.sign(provider), KWPW_OK);
    const PackageParts parts = partsOf(original.save());
    const auto codesOf = [&](const PackageParts &changed) {
        return Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider);
    };
    EXPECT_EQ(codesOf(parts), "0");
    PackageParts changed = parts;
    // 101 stands where a file no longer fits its digest in Signature.xml, 311 where Signature.xml
    // does not fit the signed value, and 305 where the signed bytes themselves differ.
    // Replacements in the value keep their length, since the DER lengths around them would be
    // wrong otherwise. 18 0f is the head of a time of 15 characters; the literal is split because
    // its hex escape would swallow the digits that follow.
    const struct {
        std::string name, from, to, codes;
    } changes[] = {
        { "Doc_0/Pages/Page_0/Content.xml", "甲方", "乙方", "101" },
        { "Doc_0/Pages/Page_1/Content.xml", "Type=\"Body\"", "Type=\"Bodx\"", "101" },
        { "Doc_0/Document.xml", "100000", "100001", "101" },
        { "Doc_0/Res/a.png", "IHDR", "IHDS", "101" },
        { place + std::string("Seal.esl"), "1001", "1002", "101" },
        { place + std::string("Signature.xml"), "Boundary=\"", "Boundary=\"1", "code 311" },
        { place + std::string("Signature.xml"), "<ofd:SignatureDateTime>2", "<ofd:SignatureDateTime>3",
            "code 311" },
        { place + std::string("SignedValue.dat"), "Docld", "Dockd", "code 305" },
        { place + std::string("SignedValue.dat"),
            "\x18\x0f"
            "20",
            "\x18\x0f"
            "21",
            "code 305" },
    };
    for (const auto &change : changes) {
        changed = parts;
        std::string &bytes = partOf(changed, change.name);
        bytes = replaced(bytes, change.from, change.to);
        EXPECT_EQ(codesOf(changed), change.codes) << change.name << " " << change.to;
    }
    // The embedded seal, too: everything that is signed begins with it.
    for (const size_t at : { 60, 400, 900 }) {
        changed = parts;
        partOf(changed, place + std::string("SignedValue.dat"))[at] ^= 1;
        EXPECT_NE(codesOf(changed), "0") << at;
    }
}

// Packages made to look signed.
TEST(Sign, WhatIsNotSignedIsNotGood)
{
    TestProvider provider;
    Signed original(threePages().file());
    ASSERT_EQ(original.sign(provider), KWPW_OK);
    const PackageParts parts = partsOf(original.save());
    const std::string signature = place + std::string("Signature.xml"),
                      value = place + std::string("SignedValue.dat");
    // Signed anew by a careless signer: the value fits the changed description.
    const auto codesOf = [&](PackageParts changed) {
        std::string &xml = partOf(changed, signature);
        // Signature.xml must have its final text here, as its digest goes into the value. The
        // parts are a copy, so the caller's keep the old value.
        partOf(changed, value) = signedValue(
            4, provider.seal, provider.signer, digest_of("SM3", der_from(xml)), "careless");
        return Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider);
    };
    EXPECT_EQ(codesOf(parts), "0");

    const auto without = [&](const std::string &file) { // its Reference
        PackageParts changed = parts;
        std::string &xml = partOf(changed, signature);
        const size_t begin = xml.find("<ofd:Reference FileRef=\"" + file),
                     end = xml.find("</ofd:Reference>", begin);
        // 16 is the length of the closing tag, which is cut out as well.
        xml.erase(begin, end + 16 - begin);
        return changed;
    };
    // A page, the document, its resources and the picture: none of them may stay out of the
    // references unnoticed. The answer is partly and not 101, as each digest that is still listed
    // fits.
    for (const char *file : { "/Doc_0/Pages/Page_1/Content.xml", "/Doc_0/Document.xml",
             "/Doc_0/PublicRes.xml", "/Doc_0/Res/a.png" })
        EXPECT_EQ(codesOf(without(file)), "partly") << file;

    PackageParts changed = parts;
    std::string &xml = partOf(changed, signature);
    // The blank behind Reference keeps the search from stopping at the References element around
    // it, which stays and is empty.
    const size_t begin = xml.find("<ofd:Reference "), end = xml.find("</ofd:References>");
    xml.erase(begin, end - begin);
    EXPECT_EQ(codesOf(changed), "8");

    changed = parts;
    // Two entries have this name now, and the first still fits its digest. A reader might take
    // either, so the package counts as changed.
    changed.push_back({ "Doc_0/Pages/Page_1/Content.xml", "<evil/>" });
    EXPECT_EQ(codesOf(changed), "101");
    changed = parts;
    // A file that is named but does not exist has a code of its own, apart from one that was
    // changed.
    partOf(changed, signature) = replaced(partOf(changed, signature), "/Doc_0/Res/a.png", "/Doc_0/Res/b.png");
    EXPECT_EQ(codesOf(changed), "9");
    changed = parts;
    // The path climbs above the root of the package and must not be taken for the file it would
    // end at.
    partOf(changed, signature) = replaced(
        partOf(changed, signature), "/Doc_0/Res/a.png", "/../Doc_0/Res/a.png");
    EXPECT_EQ(codesOf(changed), "101");
    // This document names a list of annotations that nobody has written yet: it is sealed as an empty one.
    PackageBuilder open = threePages();
    open.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    Signed annotated(open.file());
    ASSERT_EQ(annotated.sign(provider), KWPW_OK);
    EXPECT_TRUE(kwpw_annots_are_sealed(annotated));
    Signed closed(threePages().file());
    ASSERT_EQ(closed.sign(provider), KWPW_OK);
    EXPECT_TRUE(kwpw_annots_are_sealed(closed)) << "it would have to name the list";
    // codesOf gets a copy, so changed keeps the value of the first signing. The check after the
    // next change needs no new one, because Signature.xml is not touched.
    changed = partsOf(annotated.save());
    EXPECT_EQ(codesOf(changed), "0");
    partOf(changed, "Doc_0/Annotations.xml") = PackageBuilder::root("Annotations")
        + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Annots.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>";
    EXPECT_EQ(Signed(writeFile("later.ofd", zipOf(changed))).verify(provider), "101");
    // The list of documents is not covered: it must not lead to another one.
    changed = parts;
    // The copy differs in one number, and OFD.xml is made to lead to it. The references still fit,
    // as Doc_0 is unchanged, so another code than 101 has to tell of it.
    changed.push_back(
        { "Doc_1/Document.xml", replaced(partOf(changed, "Doc_0/Document.xml"), "100000", "100001") });
    partOf(changed, "OFD.xml") = replaced(
        partOf(changed, "OFD.xml"), "Doc_0/Document.xml", "Doc_1/Document.xml");
    EXPECT_EQ(codesOf(changed), "203");
    changed = parts;
    partOf(changed, signature) = replaced(
        partOf(changed, signature), "<ofd:SignedValue>SignedValue.dat</ofd:SignedValue>", "");
    EXPECT_EQ(codesOf(changed), std::to_string(KWPW_NO_SIGNED_VALUE));
    changed = parts; // whoever does not know the digest cannot call the document changed
    partOf(changed, signature) = replaced(partOf(changed, signature), "1.2.156.10197.1.401", "1.2.3");
    EXPECT_EQ(codesOf(changed), std::to_string(KWPW_UNKNOWN_FORMAT));
    // codesOf left this file behind. The three digits are red, green and blue from 0 to 9: 090 is
    // the green of the seal's picture, 999 is white paper. An unknown digest does not keep the
    // picture from being shown.
    EXPECT_EQ(colorAt(Signed(testFolder() + "/changed.ofd"), 1, 110, 155), "090") << "the seal's picture";
    // The digest is 32 bytes of x, as long as a real one but fitting nothing, and the maker has
    // signed in place of the signer; then the page stays bare.
    partOf(changed, value) = signedValue(4, provider.seal, provider.maker, std::string(32, 'x'), "forged");
    EXPECT_EQ(colorAt(Signed(writeFile("forged.ofd", zipOf(changed))), 1, 110, 155), "999");
}

// Each call that fails is made on the same document, so the last comparison covers what all of
// them might have left in it.
TEST(Sign, AFailedSigningChangesNothing)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string before = readFile(document.save());
    provider.failure = 0x0D003014;
    EXPECT_EQ(document.sign(provider), KWPW_SIGN_FAILED);
    EXPECT_EQ(document.message(), "code " + std::to_string(0x0D003014));
    provider.failure = 0x0D003021; // the user broke off
    EXPECT_EQ(document.sign(provider), KWPW_SIGN_REFUSED);
    EXPECT_EQ(kwpw_sign_certificate(document, provider, "id", 2), KWPW_SIGN_REFUSED);
    EXPECT_EQ(kwpw_sign_delete(document, provider, kwpw_get_sign_list(document)), KWPW_SIGN_REFUSED);
    EXPECT_EQ(kwpw_do_integrity(document, provider, "id", 2), KWPW_SIGN_REFUSED);
    provider.failure = 0;
    EXPECT_EQ(kwpw_sign_keyword(document, provider, provider.seal.data(), int(provider.seal.size()), "1001",
                  4, 40, 40, "乙方", nullptr, 0),
        KWPW_SIGN_FAILED);
    EXPECT_EQ(document.message(), "没有找到可签章页");
    // Byte for byte the same, so no page, ID or part was left over by the attempts.
    EXPECT_EQ(readFile(document.save("again.ofd")), before);
}

// The document is encrypted with two signatures in it, and decrypting has to give back each signed
// byte.
TEST(Sign, ProtectionKeepsSignaturesButTakesNone)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    ASSERT_EQ(kwpw_sign_certificate(document, provider, "id", 2), KWPW_OK); // over all parts
    const std::string path = document.save(), locked = testFolder() + "/locked.ofd";
    ASSERT_EQ(kwpw_file_pwd_encrypt(path.c_str(), locked.c_str(), nullptr, "secret"), KWPW_OK);
    const std::string before = readFile(locked);
    Signed opened(locked);
    EXPECT_EQ(opened.sign(provider), KWPW_SIGN_FAILED);
    ASSERT_EQ(kwpw_open_encrypt_document(opened, nullptr, "secret"), KWPW_OK);
    EXPECT_EQ(opened.verify(provider), "0 0");
    EXPECT_EQ(opened.sign(provider), KWPW_SIGN_FAILED);
    EXPECT_EQ(opened.message(), "文档已加密");
    // Tells the reason without an attempt to sign, in the same words as the message of the failed
    // one.
    EXPECT_STREQ(kwpw_get_signing_refusal(opened), "文档已加密");
    EXPECT_EQ(readFile(locked), before);
    // Without a second name the result replaces the file, which is opened from the same path next.
    ASSERT_EQ(kwpw_file_pwd_decrypt(locked.c_str(), nullptr, nullptr, "secret"), KWPW_OK);
    EXPECT_EQ(Signed(locked).verify(provider), "0 0");
}

TEST(Sign, LaterSignaturesLeaveEarlierOnesValid)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    EXPECT_EQ(kwpw_get_signing_refusal(document), nullptr);
    EXPECT_EQ(kwpw_sign_is_closing(document, kwpw_get_sign_list(document)), 0);
    ASSERT_EQ(document.sign(provider, 2), KWPW_OK); // unsaved
    EXPECT_EQ(document.verify(provider), "0 0");
    {
        Signed saved(document.save());
        ASSERT_EQ(saved.sign(provider, 3), KWPW_OK);
        EXPECT_EQ(saved.verify(provider), "0 0 0");
        kwpw_sign *last = kwpw_get_last_sign(saved);
        EXPECT_EQ(kwpw_is_last_signature(saved, last), 1);
        // Deleting asks the provider first. When that fails the signature stays, so last can still
        // be used for the second attempt.
        provider.failure = 2502;
        EXPECT_EQ(kwpw_sign_delete(saved, provider, last), KWPW_SIGN_FAILED);
        provider.failure = 0;
        ASSERT_EQ(kwpw_sign_delete(saved, provider, last), KWPW_OK);
        PackageParts parts = partsOf(saved.save("deleted.ofd"));
        // The highest ID given stays 3 after its signature is gone, so that the number is not used
        // again.
        EXPECT_NE(partOf(parts, "Doc_0/Signatures.xml").find("<ofd:MaxSignId>3<"), std::string::npos);
        EXPECT_EQ(Signed(testFolder() + "/deleted.ofd").verify(provider), "0 0");
        EXPECT_EQ(kwpw_clear_signs(saved), KWPW_OK);
        parts = partsOf(saved.save("cleared.ofd"));
        EXPECT_EQ(partOf(parts, "OFD.xml").find("Signatures"), std::string::npos);
        // OFD.xml, Document.xml, PublicRes.xml, the picture and three pages: what the package had
        // before it was signed.
        EXPECT_EQ(parts.size(), 7u);
        ASSERT_EQ(saved.sign(provider), KWPW_OK);
        EXPECT_EQ(Signed(saved.save("anew.ofd")).verify(provider), "0");
    }
    // A change on purpose shows.
    Signed changed(testFolder() + "/saved.ofd");
    // saved.ofd still holds the two signatures written before the inner block, whose own files had
    // other names. Both cover page 3, so both report the change.
    ASSERT_EQ(kwpw_delete_page(changed, 3), KWPW_OK);
    EXPECT_EQ(changed.verify(provider), "101 101");
    ASSERT_EQ(changed.sign(provider), KWPW_OK); // before the change is saved
    // The new signature is about the document without the page, so it is good beside two broken
    // ones.
    EXPECT_EQ(Signed(changed.save()).verify(provider), "101 101 0");
}

// A signature with a certificate alone, and seals that close the document, cover all files.
TEST(Sign, WholePackagesAreCovered)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(kwpw_sign_certificate(document, provider, "id", 2), KWPW_OK) << document.message();
    Signed plain(document.save());
    EXPECT_EQ(plain.verify(provider), "0");
    EXPECT_STREQ(kwpw_sign_get_type(plain, kwpw_get_sign_list(plain)), "Sign");
    EXPECT_STREQ(kwpw_sign_get_signer_name(plain, kwpw_get_sign_list(plain)), "张三");
    EXPECT_NE(kwpw_sign_get_date_time(plain, kwpw_get_sign_list(plain)), nullptr);

    provider.params.closed_seal = 1;
    Signed closed(threePages().file());
    ASSERT_EQ(closed.sign(provider), KWPW_OK);
    EXPECT_EQ(Signed(closed.save()).verify(provider), "0");
    // Taken back, so that the refusals below can only come from the signature that the documents
    // already have.
    provider.params.closed_seal = 0;
    for (Signed *covered : { &closed, &plain }) { // unsaved and saved
        EXPECT_STREQ(kwpw_get_signing_refusal(*covered), "文档已有封闭签章，不能再签章");
        EXPECT_EQ(kwpw_sign_is_closing(*covered, kwpw_get_sign_list(*covered)), 1);
        EXPECT_EQ(covered->sign(provider), KWPW_SIGN_FAILED);
        EXPECT_EQ(covered->message(), "文档已有封闭签章，不能再签章");
        EXPECT_EQ(covered->verify(provider), "0");
    }
    // With all files covered, even a new title breaks the signature.
    ASSERT_EQ(kwpw_set_title(plain, "Other"), KWPW_OK);
    EXPECT_EQ(plain.verify(provider), "101");

    Signed listed(threePages().file());
    ASSERT_EQ(kwpw_do_integrity(listed, provider, "id", 2), KWPW_OK);
    const std::string path = listed.save();
    EXPECT_EQ(kwpw_file_verify_integrity(path.c_str(), provider), KWPW_OK);
    PackageParts parts = partsOf(path);
    // One name is there twice then, the other is new. Neither changes the bytes of a listed file,
    // so the check has to look at the entries of the package, too.
    for (const char *added : { "Doc_0/Document.xml", "Doc_0/more.xml" }) {
        PackageParts more = parts;
        more.push_back({ added, "<a/>" });
        EXPECT_EQ(kwpw_file_verify_integrity(writeFile("more.ofd", zipOf(more)).c_str(), provider), 2);
    }
}

// é.png can also be read as 茅.png. Nobody has looked at the picture when the document is signed.
TEST(Sign, ASealIsNoPictureToBeTakenAlong)
{
    TestProvider provider;
    const std::string picture = squarePicture(0, 0, 255);
    // params holds only a pointer, so picture has to live until the document is signed.
    provider.params.picture = reinterpret_cast<const unsigned char *>(picture.data());
    provider.params.picture_len = int(picture.size());
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    kwpw_image_entry *pictures = nullptr;
    EXPECT_EQ(kwpw_export_images(document, "*", &pictures), KWPW_OK);
    // No list, and yet success: the seal's picture is not counted among the document's pictures.
    EXPECT_FALSE(pictures);
    kwpw_docment_free_bufferlist(document, pictures);
}

TEST(Sign, APartWithTwoNamesKeepsTheOneThatTheDocumentUses)
{
    TestProvider provider;
    PackageParts parts = threePages().parts();
    std::string &resources = partOf(parts, "Doc_0/PublicRes.xml");
    resources = replaced(resources, "a.png", "é.png");
    // The name has a character that a ZIP reader can take for another if it assumes the wrong
    // encoding. Resources and package use the same name, and the part must come out under it
    // again.
    parts.emplace_back("Doc_0/Res/é.png", squarePicture(0, 255, 0));
    const std::string path = writeFile("twoNames.ofd", zipOf(parts));
    for (const bool isSigned : { false, true }) {
        Signed document(path);
        ASSERT_TRUE(!isSigned || document.sign(provider) == KWPW_OK);
        const std::string saved = document.save();
        EXPECT_EQ(Signed(saved).verify(provider), isSigned ? "0" : "");
        const PackageParts written = partsOf(saved);
        EXPECT_EQ(partOf(written, "Doc_0/Res/é.png"), squarePicture(0, 255, 0));
    }
}

// A fault of the seal or its people, and the text it is refused with. The seal's bytes are sound in each.
TEST(Sign, EveryWrongSealIsRefusedForItsOwnReason)
{
    const auto digestOf = [](const std::string &part) { // as Signature.xml has it
        const std::string digest = digest_of(sm3_oid, der_from(part));
        return base64_standard_encode(reinterpret_cast<const unsigned char *>(digest.data()), digest.size());
    };
    for (const int version : { 2, 4 }) {
        TestProvider provider(version);
        // No authority has vouched for the stranger. For late one has, but his certificate ran
        // from ten days ago until yesterday.
        const TestIdentity stranger = newIdentity("外人"),
                           late = newIdentity("过期", &provider.authority, -10, -1);
        Signed document(threePages().file());
        ASSERT_EQ(document.sign(provider), KWPW_OK);
        const PackageParts sound = partsOf(document.save());
        // Makes a package with one chosen fault: signer signs the value, listed is the one the
        // seal allows, and to is the day, counted from now, on which the seal ends.
        const auto sealed = [&](const TestIdentity &signer, const TestIdentity &listed, int to) {
            TestSeal seal;
            seal.version = version;
            seal.toDay = to;
            PackageParts parts = sound;
            std::string &its = partOf(parts, std::string(place) + "Seal.esl"),
                        &xml = partOf(parts, std::string(place) + "Signature.xml");
            // The order matters: the old digest must be taken before the seal is replaced, and the
            // new one must be in Signature.xml before the value is signed. Otherwise a digest that
            // does not fit would hide the fault that is meant.
            const std::string before = digestOf(its);
            its = seal.bytes(provider.maker, listed);
            xml = replaced(xml, before, digestOf(its));
            partOf(parts, std::string(place) + "SignedValue.dat") = signedValue(
                version, its, signer, digest_of(sm3_oid, der_from(xml)), provider.property);
            return Signed(writeFile("wrong.ofd", zipOf(parts))).verify(provider);
        };
        const TestIdentity signer = provider.signer;
        // With nothing wrong the rebuilt package is good, so the codes below come from the faults
        // and not from the rebuilding.
        EXPECT_EQ(sealed(signer, signer, 5), "0");
        // The seal ended yesterday. The two versions report this with different codes, and version
        // 2 uses the same one as for an expired certificate.
        EXPECT_EQ(sealed(signer, signer, -1), version == 2 ? "code 307" : "code 310");
        EXPECT_EQ(sealed(late, late, 5), "code 307");
        EXPECT_EQ(sealed(signer, stranger, 5), "code 308");
        // The seal lists him, so only the lack of an authority is left to object to.
        EXPECT_EQ(sealed(stranger, stranger, 5), "code 304");
        TestIdentity forger = provider.maker; // has the maker's certificate, not the key
        forger.key = stranger.key;
        provider.maker = forger;
        EXPECT_EQ(sealed(signer, signer, 5), "code 309");
    }
}

TEST(Sign, WhatNoCheckWouldAcceptIsNoSeal)
{
    TestProvider provider;
    provider.signer = newIdentity("外人", &provider.authority); // the seal is not his
    Signed document(threePages().file());
    // The value is checked before it is kept: the provider has signed, but the seal lists somebody
    // else.
    EXPECT_EQ(document.sign(provider), KWPW_SIGN_FAILED);
    EXPECT_EQ(document.message(), "签章组件返回的签名值无效");
    provider.table.OES_Sign = [](const unsigned char *, int, const unsigned char *, int,
                                  const unsigned char *, int, const unsigned char *, int,
                                  const unsigned char *, int, unsigned char *value, int *length) {
        // The call may come with a null value to ask for the length alone. What it fills in, 100
        // bytes of x, is no signed value at all.
        if (value)
            memset(value, 'x', 100);
        *length = 100;
        return 0;
    };
    EXPECT_EQ(document.sign(provider), KWPW_SIGN_FAILED);
    EXPECT_EQ(document.verify(provider), "") << "nothing of it stays";
}

// One text for each stamp of the newest signature: page, then left and top of the whole seal in
// mm, then where its visible part begins within the seal and how wide that is. There must be at
// least one signature, as back() needs one.
static std::vector<std::string> stampsOf(kwpw_document *doc)
{
    std::vector<std::string> stamps;
    for (const ofd_page_signature &stamp : doc->ofd->signatures.back()->stamps) {
        char text[100];
        snprintf(text, sizeof text, "%d: %.4g %.4g, %.4g %.4g", ofd_stamp_page(doc->ofd, &stamp),
            double(stamp.box.x), double(stamp.box.y), double(stamp.clip.x), double(stamp.clip.w));
        stamps.emplace_back(text);
    }
    return stamps;
}

// Pages of 210 by 297 mm, seals of 40 by 40.
TEST(Sign, SealsLieWhereTheyWereAskedFor)
{
    using Stamps = std::vector<std::string>;
    TestProvider provider;
    const std::string &seal = provider.seal;
    const std::string column = "<ofd:TextObject ID=\"20\" Boundary=\"100 20 10 50\" Font=\"3\" Size=\"5\">"
                               "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"0 0 0\" DeltaY=\"5 5 5\">乙方公章"
                               "</ofd:TextCode></ofd:TextObject>";
    // Page 4 is empty and page 5 holds the column of text, which makes five pages in all.
    Signed document(threePages().page("").page(column).file());
    // The height is 0.5 of 297 mm for the seal's middle, so each stamp has y = 148.5 - 20 = 128.5.
    // A call that fails gives its result code in place of stamps.
    const auto cross = [&](int side, int style, float first, int split, const char *ratios) {
        const kwpw_result result = kwpw_sign_cross_page(document, provider, seal.data(), int(seal.size()),
            "1001", 4, 0.5f, 40, 40, side, style, first, split, ratios);
        return result == KWPW_OK ? stampsOf(document) : Stamps{ std::to_string(result) };
    };
    // These numbers are parts of the page: 0.5 * 210 = 105 and 0.5 * 297 = 148.5 for the seal's
    // upper left corner.
    document.sign(provider, 1, 0.5f, 0.5f);
    EXPECT_EQ(stampsOf(document), Stamps{ "1: 105 148.5, 0 40" });
    // Larger numbers are pixels, 96 to the inch: 96 gives 25.4 mm and 192 gives 50.8.
    document.sign(provider, 2, 96, 192);
    EXPECT_EQ(stampsOf(document), Stamps{ "2: 25.4 50.8, 0 40" });
    // Moved back onto the page: at most 210 - 40 = 170 from the left, at least 0 from the top.
    document.sign(provider, 2, 5000, -20);
    EXPECT_EQ(stampsOf(document), Stamps{ "2: 170 0, 0 40" });
    // The order in the list does not matter, and page 9 is passed over, as there are only five.
    EXPECT_EQ(kwpw_sign_pages(
                  document, provider, seal.data(), int(seal.size()), "1001", 4, 0.1f, 0.1f, 40, 40, "3,1,9"),
        KWPW_OK);
    EXPECT_EQ(stampsOf(document), (Stamps{ "1: 21 29.7, 0 40", "3: 21 29.7, 0 40" }));

    // One seal over each gap; a wide first part; equal parts; new seals every few pages; parts as told.
    EXPECT_EQ(cross(1, 0, 0.25f, 0, nullptr),
        (Stamps{ "1: 200 128.5, 0 10", "3: -10 128.5, 10 30", "3: 200 128.5, 0 10", "5: -10 128.5, 10 30" }));
    // Only odd pages take part. The first shows 0.5 * 40 = 20 mm, and the other 20 are shared by
    // pages 3 and 5, 10 each. The whole seal is moved so that the visible part ends at the page's
    // edge: on page 3, 180 + 20 + 10 = 210.
    EXPECT_EQ(cross(1, 1, 0.5f, 0, nullptr),
        (Stamps{ "1: 190 128.5, 0 20", "3: 180 128.5, 20 10", "5: 170 128.5, 30 10" }));
    EXPECT_EQ(cross(2, 2, 0, 0, nullptr), (Stamps{ "2: 190 128.5, 0 20", "4: 170 128.5, 20 20" }));
    // Page 2 takes the rest of the first seal, and a new one begins on page 3. A page left alone
    // at the end gets no seal of its own: page 5 joins pages 3 and 4, which show 20 and 10 mm and
    // leave it the last 10.
    EXPECT_EQ(cross(0, 3, 0.5f, 1, nullptr),
        (Stamps{ "1: 190 128.5, 0 20", "2: 170 128.5, 20 20", "3: 190 128.5, 0 20", "4: 180 128.5, 20 10",
            "5: 170 128.5, 30 10" }));
    EXPECT_EQ(cross(0, 4, 0, 2, nullptr).size(), 5u);
    // Pairs of page and share, parted by commas, with one more allowed at the end. A minus in
    // front of the page is refused.
    EXPECT_EQ(cross(0, 5, 0, 0, "1-0.5,3-0.5,"), (Stamps{ "1: 190 128.5, 0 20", "3: 170 128.5, 20 20" }));
    EXPECT_EQ(cross(0, 5, 0, 0, "-1-0.5"), Stamps{ std::to_string(KWPW_BAD_ARGUMENT) });

    const auto keyword = [&](const char *word, int first, float x, float y) {
        // The seal is centred on the word, hence half of its 40 mm is added to the corner before
        // comparing. The number of stamps tells how many places were found.
        EXPECT_EQ(kwpw_sign_keyword(document, provider, seal.data(), int(seal.size()), "1001", 4, 40, 40,
                      word, "all", first),
            KWPW_OK);
        const auto &stamps = document.operator kwpw_document *()->ofd->signatures.back()->stamps;
        EXPECT_NEAR(stamps[0].box.x + 20, x, 1);
        EXPECT_NEAR(stamps[0].box.y + 20, y, 2);
        return stamps.size();
    };
    EXPECT_EQ(keyword("乙方公章", 0, 102.5f, 31), 1u); // four characters of 5 mm below each other
    EXPECT_EQ(keyword("甲方", 0, 25, 23), 2u);         // two beside each other, from 20 mm on
    EXPECT_EQ(keyword("甲方", 1, 25, 23), 1u);
    // Positions are pixels here: 25 mm are 94 and 23 mm are 86, inside the seal just set on the
    // word.
    EXPECT_NE(kwpw_find_signature_at(document, 1, int(25 * 96 / 25.4), int(23 * 96 / 25.4)), nullptr);
    EXPECT_EQ(kwpw_find_signature_at(document, 4, 10, 10), nullptr);
    // Thirteen signatures: three with sign, one over several pages, six across pages and three by
    // keyword. The refused call has left none.
    EXPECT_EQ(Signed(document.save()).verify(provider), "0 0 0 0 0 0 0 0 0 0 0 0 0");
}

TEST(Sign, ASignatureTravelsToAnotherCopy)
{
    TestProvider provider;
    const std::string path = threePages().file();
    Signed document(path);
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    kwpw_sign *sign = kwpw_get_sign_list(document);
    // Asked without a buffer, the call only tells the length.
    int length = 0;
    ASSERT_EQ(kwpw_export_signature_files(document, sign, &length, nullptr), KWPW_OK);
    std::string block(size_t(length), '\0');
    ASSERT_EQ(kwpw_export_signature_files(document, sign, &length, block.data()), KWPW_OK);
    void *zip = nullptr;
    int zipLength = 0;
    // This one allocates the block itself; it belongs to the caller, who frees it at the end.
    ASSERT_EQ(kwpw_export_signature_zip(document, sign, &zip, &zipLength), KWPW_OK);

    // document was never saved, so the file at path is still unsigned and gives two copies without
    // the signature.
    Signed first(path), second(path);
    EXPECT_EQ(kwpw_import_signature_files(first, length - 1, block.data()), KWPW_SIGN_FAILED);
    EXPECT_EQ(kwpw_get_sign_list(first), nullptr);
    EXPECT_EQ(kwpw_import_signature_files(first, length, block.data()), KWPW_OK);
    EXPECT_EQ(Signed(first.save()).verify(provider), "0");
    EXPECT_EQ(kwpw_import_signature_zip(second, zipLength, zip), KWPW_OK);
    EXPECT_EQ(Signed(second.save()).verify(provider), "0");
    free(zip);
}

TEST(Sign, WorksInEveryThreadAndTimeZone)
{
    // The zone belongs to the whole process, so it is set before the thread starts and taken back
    // only after it has ended.
    setenv("TZ", "Asia/Shanghai", 1);
    tzset();
    const auto work = [](const std::string &name) {
        TestProvider provider;
        for (int i = 0; i < 3; ++i) {
            // The file names carry the thread's own name, as both threads write into one folder.
            Signed document(threePages().file(name + ".ofd"));
            EXPECT_EQ(document.sign(provider), KWPW_OK);
            Signed saved(document.save(name + "-签.ofd"));
            EXPECT_EQ(saved.verify(provider), "0");
            const std::string time = kwpw_sign_get_date_time(saved, kwpw_get_sign_list(saved));
            int64_t seconds = 0;
            EXPECT_TRUE(der_parse_time(time, &seconds));
            // A time written in the wrong zone would be off by 8 hours, or 28800 seconds.
            EXPECT_NEAR(double(seconds), double(::time(nullptr)), 5);
        }
    };
    std::thread other(work, "甲");
    work("乙");
    other.join();
    unsetenv("TZ");
    tzset();
}

TEST(Sign, PagesShowTheirSealsAndCrossOutWrongOnes)
{
    TestProvider provider;
    const std::string &seal = provider.seal;
    Signed document(threePages().file());
    EXPECT_EQ(colorAt(document, 1, 120, 120), "999");
    ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK); // from 105, 89 mm on
    // 60 mm wide in three equal parts, so each page shows 20 mm, from 190 to 210. The middle is at
    // 0.8 * 297 = 238 mm.
    ASSERT_EQ(kwpw_sign_cross_page(document, provider, seal.data(), int(seal.size()), "1001", 4, 0.8f, 60, 40,
                  0, 2, 0, 0, nullptr),
        KWPW_OK);
    EXPECT_EQ(colorAt(document, 1, 120, 100), "090");
    EXPECT_EQ(colorAt(document, 1, 150, 100), "999");
    for (const int page : { 1, 2, 3 }) { // 20 of 60 mm on each
        EXPECT_EQ(colorAt(document, page, 200, 240), "090") << page;
        EXPECT_EQ(colorAt(document, page, 188, 240), "999") << page;
    }
    EXPECT_EQ(document.verify(provider), "0 0");
    EXPECT_EQ(colorAt(document, 1, 125, 109), "090");
    ASSERT_EQ(kwpw_delete_page(document, 2), KWPW_OK);
    EXPECT_EQ(document.verify(provider), "101 101");
    EXPECT_EQ(colorAt(document, 1, 125, 109), "900"); // the middle of the cross
    EXPECT_EQ(colorAt(document, 1, 106, 90), "090");
    provider.table.OES_Verify = [](auto...) { return 1; }; // a stranger's seal: he, too, has put it there
    EXPECT_EQ(document.verify(provider), "101 101");
    EXPECT_EQ(colorAt(document, 1, 125, 109), "900");
    EXPECT_EQ(colorAt(document, 1, 110, 95), "090");
}

// The page lies on its side in the file. A seal of 40 x 20 mm, red on the left and blue on the right, stands
// upright at the edge of what is shown.
TEST(Sign, SealsStandUprightOnTurnedPages)
{
    PackageBuilder drawing;
    drawing.size = "0 0 40 20";
    const auto half = [](int id, const char *x, const char *color) {
        return "<ofd:PathObject ID=\"" + std::to_string(id) + "\" Boundary=\"" + x
            + " 0 20 20\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor Value=\"" + color
            + "\"/><ofd:AbbreviatedData>M 0 0 L 20 0 L 20 20 L 0 20 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    drawing.page(half(10, "0", "255 0 0") + half(11, "20", "0 0 255"));
    TestProvider provider;
    TestSeal made;
    made.pictureType = "ofd";
    made.picture = drawing.bytes();
    provider.seal = made.bytes(provider.maker, provider.signer);
    const std::string &seal = provider.seal;
    for (const int turned : { 90, 180, 270 }) {
        PackageBuilder package;
        package.page("").part("Doc_0/Pages/Page_0/Content.xml",
            PackageBuilder::root("Page")
                + "<ofd:Area><ofd:PhysicalBox>0 0 100 60</ofd:PhysicalBox><ofd:Rotate>"
                + std::to_string(turned) + "</ofd:Rotate></ofd:Area></ofd:Page>");
        Signed document(package.file());
        ASSERT_EQ(
            kwpw_sign_page(document, provider, seal.data(), int(seal.size()), "1001", 4, 0, 0, 40, 20, 1),
            KWPW_OK);
        const std::string path = document.save();
        Signed again(path);
        for (kwpw_document *shown :
            { document.operator kwpw_document *(), again.operator kwpw_document *() }) {
            // Two points in each half and one just below the seal: a picture turned by 180 degrees
            // would swap the colours, and one turned by 90 would reach below 20 mm.
            EXPECT_EQ(colorAt(shown, 1, 2, 2), "900") << turned;
            EXPECT_EQ(colorAt(shown, 1, 18, 18), "900") << turned;
            EXPECT_EQ(colorAt(shown, 1, 22, 2), "009") << turned;
            EXPECT_EQ(colorAt(shown, 1, 38, 18), "009") << turned;
            EXPECT_EQ(colorAt(shown, 1, 20, 23), "999") << turned;
        }
        EXPECT_EQ(again.verify(provider), "0") << turned;
    }
}

// Of half the seal's size, blue; the rest lets the page through.
static std::string transparentPicture()
{
    PackageBuilder drawing;
    drawing.size = "0 0 40 40";
    drawing.page(
        "<ofd:PathObject ID=\"10\" Boundary=\"0 0 20 40\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor "
        "Value=\"0 0 255\"/><ofd:AbbreviatedData>M 0 0 L 20 0 L 20 40 L 0 40 "
        "C</ofd:AbbreviatedData></ofd:PathObject>");
    return drawing.bytes();
}

// The three digits must be equal and below 9, so white paper does not count as grey.
static bool isGray(const std::string &color)
{
    return color[0] == color[1] && color[1] == color[2] && color[0] < '9';
}

// A seal's picture may be a document of its own.
TEST(Sign, SealsDrawnFromDocuments)
{
    TestProvider provider;
    TestSeal seal;
    seal.pictureType = "ofd";
    seal.picture = transparentPicture();
    provider.seal = seal.bytes(provider.maker, provider.signer);
    const PdfFile pdf({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    for (const std::string &file : { threePages().file(), pdf.name }) {
        Signed document(file);
        ASSERT_EQ(document.sign(provider, 2, 0.1f, 0.1f), KWPW_OK) << file; // from 21, 30 mm on
        // Blue reaches from 21 to 41 mm; from there to 61 the seal is empty.
        EXPECT_EQ(colorAt(document, 2, 30, 50), "009") << file;
        EXPECT_EQ(colorAt(document, 2, 50, 50), "999") << file;
    }
}

// Most seals let the paper through.
TEST(Sign, TransparentSealsBecomeGrayInCopiesAndPrint)
{
    TestProvider provider;
    TestSeal seal;
    seal.pictureType = "ofd";
    seal.picture = transparentPicture();
    provider.seal = seal.bytes(provider.maker, provider.signer);
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider, 2, 0.1f, 0.1f), KWPW_OK); // from 21, 30 mm on
    const std::string path = testFolder() + "/gray.ofd";
    ASSERT_EQ(kwpw_save_as_gray_seal(document, path.c_str()), KWPW_OK);
    Signed gray(path);
    EXPECT_TRUE(isGray(colorAt(gray, 2, 30, 50))) << colorAt(gray, 2, 30, 50);
    EXPECT_EQ(colorAt(gray, 2, 50, 50), "999");

    const int printedGray = 2;
    ASSERT_EQ(kwpw_sign_set_print_status(document, kwpw_get_sign_list(document), printedGray), KWPW_OK);
    EXPECT_EQ(colorAt(document, 2, 30, 50), "009");
    EXPECT_TRUE(isGray(printedColorAt(document, 2, 30, 50))) << printedColorAt(document, 2, 30, 50);
    EXPECT_EQ(printedColorAt(document, 2, 50, 50), "999");

    // The signature covers this page, so the seal is wrong from here on. The next copy is written
    // over the earlier one.
    ASSERT_EQ(kwpw_delete_page(document, 3), KWPW_OK);
    EXPECT_NE(document.verify(provider), "0");
    ASSERT_EQ(kwpw_save_as_gray_seal(document, path.c_str()), KWPW_OK);
    // 41, 50 is the middle of the seal, 21 + 20 and 30 + 20, where the strokes of the cross meet.
    EXPECT_EQ(colorAt(Signed(path), 2, 41, 50), "900") << "a wrong seal is struck out in the copy, too";

    // Signing does not depend on a picture that can be drawn, so it succeeds below; only the copy
    // fails.
    seal.picture = "no document";
    provider.seal = seal.bytes(provider.maker, provider.signer);
    Signed unreadable(threePages().file());
    ASSERT_EQ(unreadable.sign(provider, 2, 0.1f, 0.1f), KWPW_OK);
    const std::string none = testFolder() + "/none.ofd";
    EXPECT_NE(kwpw_save_as_gray_seal(unreadable, none.c_str()), KWPW_OK) << "the copy would lack the seal";
    EXPECT_NE(access(none.c_str(), F_OK), 0);
}

TEST(Sign, CopiesWithGraySealsKeepThePictureOnly)
{
    TestProvider provider;
    PackageParts parts = threePages().parts();
    // The page has no Content element at all, so the copy has to make a place for the seal's
    // picture.
    partOf(parts, "Doc_0/Pages/Page_1/Content.xml") = PackageBuilder::root("Page") + "</ofd:Page>";
    Signed document(writeFile("empty_page.ofd", zipOf(parts)));
    ASSERT_EQ(document.sign(provider, 2, 0.1f, 0.1f), KWPW_OK);
    const std::string path = testFolder() + "/gray.ofd";
    ASSERT_EQ(kwpw_save_as_gray_seal(document, path.c_str()), KWPW_OK);
    EXPECT_EQ(colorAt(document, 2, 30, 50), "090");
    EXPECT_EQ(document.verify(provider), "0");
    Signed gray(path);
    EXPECT_EQ(kwpw_get_sign_list(gray), nullptr);
    const std::string color = colorAt(gray, 2, 30, 50);
    EXPECT_TRUE(color[0] == color[1] && color[1] == color[2] && color[0] > '2' && color[0] < '9') << color;
    EXPECT_EQ(colorAt(gray, 1, 30, 50), "999");
}

TEST(Sign, AnAnnotationCanShowTheSignature)
{
    TestProvider provider;
    PackageBuilder package = threePages();
    package.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    package.part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Annots.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/Annots.xml",
        PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"50\" Type=\"Stamp\"><ofd:Appearance Boundary=\"1 1 9 9\"><ofd:ImageObject "
              "ID=\"51\" Boundary=\"0 0 9 9\" "
              "ResourceID=\"4\"/></ofd:Appearance></ofd:Annot></ofd:PageAnnot>");
    package.part("Doc_0/Res/a.png", squarePicture(0, 255, 0)); // the seal's picture
    Signed document(package.file());
    kwpw_page *page = kwpw_load_page(document, 1);
    kwpw_annot *annot = kwpw_page_first_annot(page);
    const auto sign = [&] {
        return kwpw_sign_page_with_annot(document, provider, provider.seal.data(), int(provider.seal.size()),
            "1001", 4, 0.5f, 0.5f, 40, 40, 1, annot);
    };
    const std::string before = readFile(document.save());
    provider.failure = 1;
    EXPECT_EQ(sign(), KWPW_SIGN_FAILED);
    EXPECT_EQ(readFile(document.save()), before);
    provider.failure = 0;
    ASSERT_EQ(sign(), KWPW_OK);
    EXPECT_EQ(kwpw_sign_get_annot(document, kwpw_get_sign_list(document)), annot);
    EXPECT_EQ(colorAt(document, 1, 120, 160), "999"); // no picture but the annotation's
    // annot comes from this page, so the page is dropped only after its last use.
    kwpw_drop_page(page);

    Signed again(document.save());
    EXPECT_EQ(again.verify(provider), "0");
    // 5, 5 lies within the annotation, which reaches from 1 to 10 mm. Printed without seals it has
    // to vanish with them, though it is an annotation of the document.
    EXPECT_EQ(printedColorAt(again, 1, 5, 5), "090");
    EXPECT_EQ(printedColorAt(again, 1, 5, 5, withoutSeals), "999");
    PackageParts parts = partsOf(document.save());
    // A blank behind the last tag does not change how the page looks, but it does change the
    // digest.
    partOf(parts, "Doc_0/Pages/Page_1/Content.xml") += " ";
    Signed wrong(writeFile("wrong.ofd", zipOf(parts)));
    EXPECT_EQ(wrong.verify(provider), "101");
    EXPECT_EQ(printedColorAt(wrong, 1, 5, 5), "900");
    EXPECT_EQ(printedColorAt(wrong, 1, 5, 5, withoutSeals), "999");
    for (kwpw_document *shown : std::initializer_list<kwpw_document *>{ document, again }) {
        kwpw_sign *signature = kwpw_get_sign_list(shown);
        EXPECT_EQ(kwpw_stamp_get_page_no(shown, kwpw_sign_first_stamp(shown, signature)), 1);
        // Pixels again: 20 are 5.3 mm, inside the annotation; 50 are 13.2 mm, to the right of it.
        EXPECT_EQ(kwpw_find_signature_at(shown, 1, 20, 20), signature);
        EXPECT_EQ(kwpw_find_signature_at(shown, 1, 50, 20), nullptr);
    }
}

TEST(Sign, NationalAlgorithmsGiveTheKnownAnswers)
{
    EXPECT_EQ(kwpw_run_self_test(), 0);
    // The first four bytes of the digest that the SM3 standard gives for abc.
    EXPECT_EQ(digest_of("SM3", der_from("abc")).substr(0, 4), "\x66\xc7\xf0\xf4");
}

// Prefixes, line ends, names and IDs as other programs write them, zeros behind the value, and no seal file.
TEST(Sign, DocumentsOfOtherProgramsVerifyAndTakeFurtherSignatures)
{
    for (const int version : { 2, 4 }) {
        TestProvider provider(version);
        PackageBuilder package = threePages();
        package.bodyTail = "<ofd:Signatures>Doc_0/Signs/Signatures.xml</ofd:Signatures>";
        PackageParts parts = package.parts();
        std::string references;
        for (const auto &[name, bytes] : parts) {
            const std::string digest = digest_of("SM3", der_from(bytes));
            // 32 bytes give 44 characters, and EVP_EncodeBlock writes a zero behind them, hence 45
            // and the cut afterwards.
            std::string value(45, '\0');
            EVP_EncodeBlock(reinterpret_cast<unsigned char *>(value.data()),
                reinterpret_cast<const unsigned char *>(digest.data()), int(digest.size()));
            value.resize(44);
            if (name != "OFD.xml")
                references += "\r\n  <Reference FileRef=\"/" + name + "\">\r\n    <CheckValue>"
                    + value.insert(20, "\r\n") + "</CheckValue>\r\n  </Reference>";
        }
        // The byte order mark, the comment and the CR LF line ends are part of what is signed: the
        // digest is taken of the file as it stands, not of the parsed XML.
        const std::string xml
            = "\xef\xbb\xbf<?xml version=\"1.0\"?>\r\n<!-- signed -->\r\n<Signature "
              "xmlns=\"http://www.ofdspec.org/2016\">\r\n<SignedInfo><Provider ProviderName='x'/>"
              "<SignatureMethod>1.2.156.10197.1.501</SignatureMethod><SignatureDateTime>20240101"
              "</SignatureDateTime><References CheckMethod=\"1.2.156.10197.1.401.1\">"
            + references
            + "</References><StampAnnot ID=\"s1\" PageRef=\"100\" Boundary=\"10,10 30 30\"/></SignedInfo>\r\n"
              "<SignedValue>/Doc_0/Signs/Sign_1/SignedValue.dat</SignedValue></Signature>";
        // An ID with letters cannot simply be counted up; signing again must still find a new one.
        parts.push_back({ "Doc_0/Signs/Signatures.xml",
            "<Signatures xmlns=\"http://www.ofdspec.org/2016\"><MaxSignId>s001</MaxSignId><Signature "
            "ID=\"s001\" "
            "BaseLoc=\"Sign_1/Signature.xml\"/></Signatures>" });
        parts.push_back({ "Doc_0/Signs/Sign_1/Signature.xml", xml });
        parts.push_back({ "Doc_0/Signs/Sign_1/SignedValue.dat",
            signedValue(version, provider.seal, provider.signer, digest_of("SM3", der_from(xml)), "文档")
                + std::string(9, '\0') });
        Signed document(writeFile("foreign.ofd", zipOf(parts)));
        EXPECT_EQ(document.verify(provider), "0");
        // Inside the stamp, whose Boundary of 10,10 30 30 has a comma where the other tests have a
        // blank.
        EXPECT_EQ(colorAt(document, 1, 20, 35), "090");
        ASSERT_EQ(document.sign(provider), KWPW_OK);
        Signed saved(document.save());
        EXPECT_EQ(saved.verify(provider), "0 0");
        kwpw_sign *last = kwpw_get_last_sign(saved);
        EXPECT_EQ(kwpw_is_last_signature(saved, last), 1);
        EXPECT_EQ(kwpw_sign_delete(saved, provider, last), KWPW_OK);
        EXPECT_EQ(Signed(saved.save()).verify(provider), "0");
    }
}

// The provider with the entries of the later generation alone.
static ofd_sign_interface newerEntriesOf(const TestProvider &provider)
{
    // The lambdas become plain function pointers and cannot capture anything, so they reach the
    // old entries through this static. Each call overwrites it, also for tables returned earlier.
    static ofd_sign_interface older;
    // The OES_ entries stay null, so a caller can only use the OESV4_ ones.
    ofd_sign_interface newer = {};
    older = provider.table;
    newer.params = older.params;
    newer.OESV4_GetProviderInfo = older.OES_GetProviderInfo;
    newer.OESV4_GetErrMessage = [](void *, unsigned long code, OES_OUT(text)) {
        return older.OES_GetErrMessage(code, text, text_len);
    };
    newer.OESV4_GetDigestMethod = [](void *, OES_OUT(method)) {
        return older.OES_GetDigestMethod(method, method_len);
    };
    newer.OESV4_Sign = [](void *, OES_IN(seal), OES_IN(property), OES_IN(digest), OES_OUT(value)) {
        return older.OES_Sign(seal, seal_len, property, property_len, digest, digest_len, nullptr, 0, nullptr,
            0, value, value_len);
    };
    newer.OESV4_CancelSeal = [](void *, OES_IN(value)) { return older.OES_CancelSeal(value, value_len); };
    return newer;
}

TEST(Sign, PdfWithEitherGenerationOfEntries)
{
    const PdfFile file({ "0 1 0 rg" }, 100, 100);
    const std::string picture = squarePicture(255, 0, 0);
    TestProvider provider;
    provider.params.picture = reinterpret_cast<const unsigned char *>(picture.data());
    provider.params.picture_len = int(picture.size());
    // Both end in the same functions, so provider.failure acts on either table.
    const ofd_sign_interface &older = provider.table, newer = newerEntriesOf(provider);
    for (const ofd_sign_interface *entries : { &older, &newer }) {
        // Newer providers may keep the seal's bytes to themselves.
        const int length = entries == &newer ? 0 : int(provider.seal.size());
        Signed document(file.name);
        ASSERT_EQ(
            kwpw_sign_page(document, entries, provider.seal.data(), length, "1001", 4, 0.5f, 0.5f, 40, 40, 1),
            KWPW_OK)
            << document.message();
        kwpw_sign *signature = kwpw_get_sign_list(document);
        ASSERT_TRUE(signature);
        provider.failure = 2502;
        EXPECT_EQ(kwpw_sign_delete(document, entries, signature), KWPW_SIGN_FAILED);
        EXPECT_EQ(document.message(), "code 2502");
        provider.failure = 0;
        EXPECT_EQ(kwpw_sign_delete(document, entries, signature), KWPW_OK);
        EXPECT_FALSE(kwpw_get_sign_list(document));
    }
}

// While a large file is digested others use the document; the answer is that of a check without it.
TEST(Sign, APdfMayBeDigestedAhead)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    TestProvider provider;
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    Signed document(file.name);
    ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
    std::string sealed = readFile(document.save("sealed.pdf")), verdicts[2];
    for (std::string &verdict : verdicts) {
        // Only in the second round. Both texts have 8 characters, so no offset in the file moves
        // and only the page's colour differs.
        if (&verdict != verdicts)
            sealed.replace(sealed.find("1 0 0 rg"), 8, "0 0 1 rg");
        const std::string name = writeFile("checked.pdf", sealed);
        Signed plain(name), ahead(name);
        verdict = plain.verify(provider);
        EXPECT_EQ(ops->sign_digest_ahead(ahead, kwpw_get_sign_list(ahead)), KWPW_OK);
        EXPECT_EQ(ahead.verify(provider), verdict);
    }
    EXPECT_NE(verdicts[0], verdicts[1]) << "a changed page";
}

// What was corrected when the document was opened is so for the signed file, too.
TEST(Sign, CountsThePagesOfASignedPdfAnew)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    // Two pages in Kids, but a count of 90000000, added as a later revision of object 2.
    const std::string pages = "<</Type/Pages/Count 90000000/Kids[3 0 R 5 0 R]/MediaBox[0 0 283 283]>>";
    Signed document(writeFile("many.pdf", revisedPdf(readFile(file.name), { { 2, pages } })));
    TestProvider provider;
    ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
    EXPECT_EQ(kwpw_count_pages(document), 2);
}

// Of a page's picture. A seal that is broken anyhow keeps nothing in the file, and one that follows covers
// what is saved.
TEST(Sign, KeepsNoPictureThatWasTakenOut)
{
    PackageBuilder package = threePages();
    package.page(
        "<ofd:ImageObject ID=\"40\" Boundary=\"10 10 50 50\" CTM=\"50 0 0 50 0 0\" ResourceID=\"4\"/>");
    const std::string file = package.file("pictured.ofd");
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    TestProvider provider;
    const struct {
        const char *what;
        bool before, after; // when it is signed
        const char *verdicts;
    } cases[] = { { "not signed", false, false, "" }, { "before it is signed", false, true, "0" },
        { "after it was signed", true, false, "101" } };
    for (const auto &one : cases)
        for (const bool page : { false, true }) {
            SCOPED_TRACE(one.what);
            Signed document(file);
            if (one.before) {
                ASSERT_EQ(document.sign(provider), KWPW_OK);
            }
            kwpw_page *last = kwpw_load_page(document, 4);
            // 100 pixels are 26 mm, inside the picture, which covers 10 to 60 mm.
            kwpw_object *picture = ops->page_object_at(last, 100, 100);
            ASSERT_TRUE(picture);
            EXPECT_EQ(page ? kwpw_delete_page(document, 4) : ops->object_delete(picture), KWPW_OK);
            // picture was found on this page, so the page is dropped only after the deletion.
            kwpw_drop_page(last);
            if (one.after) {
                ASSERT_EQ(document.sign(provider), KWPW_OK);
            }
            const std::string saved = document.save();
            EXPECT_EQ(Signed(saved).verify(provider), one.verdicts);
            // The part itself must be gone, even where a signature had listed it, as in the last
            // case.
            for (const auto &part : partsOf(saved))
                EXPECT_NE(part.first, "Doc_0/Res/a.png");
        }
}

// Else it is valid again in a file that is cut at an earlier end.
TEST(Sign, NothingStaysOfWhatWasTakenBack)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const auto count = [](const std::string &text, const std::string &word) {
        int found = 0;
        for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1))
            ++found;
        return found;
    };
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    Signed document(file.name);
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string one = readFile(document.save("one.pdf"));
    // Comes behind the signed bytes: object 5, the second page, gets a note with a word that can
    // be searched for.
    const std::string commented = revisedPdf(one,
        { { 5, "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 6 0 R/Annots[90 0 R]>>" },
            { 90, "<</Type/Annot/Subtype/Text/F 4/Rect[9 9 40 40]/Contents(secret)>>" } });

    Signed both(testFolder() + "/one.pdf");
    ASSERT_EQ(both.sign(provider, 2), KWPW_OK);
    ASSERT_EQ(kwpw_sign_delete(both, provider, kwpw_get_last_sign(both)), KWPW_OK);
    EXPECT_TRUE(readFile(both.save("same.pdf")) == one);

    Signed noted(writeFile("commented.pdf", commented));
    EXPECT_EQ(noted.verify(provider), "partly");
    EXPECT_TRUE(strstr(kwpw_sign_get_findings(noted, kwpw_get_sign_list(noted)), "第 2 页："));
    kwpw_page *page = kwpw_load_page(noted, 2);
    ASSERT_EQ(kwpw_page_delete_annot(kwpw_page_first_annot(page)), KWPW_OK);
    kwpw_drop_page(page);
    const std::string left = readFile(noted.save("left.pdf"));
    // The signed revision must stay as it is at the beginning; the note behind it must be gone,
    // not just unused.
    EXPECT_EQ(left.compare(0, one.size(), one), 0);
    EXPECT_EQ(count(left, "secret"), 0);
    EXPECT_EQ(Signed(testFolder() + "/left.pdf").verify(provider), "0");

    Signed twice(writeFile("commented.pdf", commented));
    ASSERT_EQ(twice.sign(provider, 2), KWPW_OK);
    EXPECT_EQ(count(readFile(twice.save("two.pdf")), "/ByteRange"), 2);
    // Takes back the second signature only. The note was in the file before it and does not belong
    // to it.
    ASSERT_EQ(kwpw_sign_delete(twice, provider, kwpw_get_last_sign(twice)), KWPW_OK);
    const std::string again = readFile(twice.save("again.pdf"));
    EXPECT_EQ(again.compare(0, one.size(), one), 0);
    EXPECT_EQ(count(again, "/ByteRange"), 1);
    EXPECT_EQ(count(again, "secret"), 1) << "what somebody else has added stays";
    EXPECT_EQ(Signed(testFolder() + "/again.pdf").verify(provider), "partly");

    ASSERT_EQ(kwpw_sign_delete(twice, provider, kwpw_get_last_sign(twice)), KWPW_OK);
    const std::string none = readFile(twice.save("none.pdf"));
    EXPECT_EQ(count(none, "/ByteRange") + count(none, "/FT/Sig"), 0);
    Signed plain(testFolder() + "/none.pdf");
    EXPECT_EQ(plain.verify(provider), "");
    EXPECT_EQ(colorAt(plain, 2, 100, 100), "999");
}

// Its signatures are broken then, and hold no old bytes any more.
TEST(Sign, APageThatIsDeletedFromASignedFileIsNotInIt)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // A colour that serves as a mark: its text can be searched for in the bytes of the file.
    const std::string salary = "0.11 0.22 0.33 rg";
    const PdfFile file({ "1 1 1 rg", salary, "1 1 1 rg" }, 210, 297);
    Signed document(file.name);
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string sealed = document.save("sealed.pdf");
    // Must be found first, or its absence later would prove nothing.
    ASSERT_NE(readFile(sealed).find(salary), std::string::npos);

    Signed changed(sealed);
    ASSERT_EQ(kwpw_delete_page(changed, 2), KWPW_OK);
    EXPECT_NE(changed.verify(provider), "0");
    const std::string left = changed.save("left.pdf");
    EXPECT_EQ(readFile(left).find(salary), std::string::npos);
    Signed anew(left);
    const std::string broken = anew.verify(provider);
    EXPECT_NE(broken, "0");
    EXPECT_NE(broken, "");
    ASSERT_EQ(anew.sign(provider, 2), KWPW_OK);
    EXPECT_EQ(Signed(anew.save("anew.pdf")).verify(provider), broken + " 0");

    Signed longer(sealed);
    kwpw_drop_page(kwpw_insert_default_page(longer, 4));
    Signed shorter(longer.save("longer.pdf"));
    EXPECT_NE(shorter.verify(provider), "0");
    ASSERT_EQ(kwpw_delete_page(shorter, 4), KWPW_OK);
    EXPECT_EQ(Signed(shorter.save("shorter.pdf")).verify(provider), "0") << "it was never signed";
}

// A seal holds the pages that were there, and speaks of the version that had no others.
TEST(Sign, AppendedPagesMakeAVersionOfTheirOwn)
{
    TestProvider provider;
    PackageBuilder more;
    const std::string other = more.page("").file("more.ofd");
    Signed document(threePages().file("contract.ofd"));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string sealed = document.save("sealed.ofd");
    EXPECT_EQ(kwpw_append_ofd(document, "/no/such.ofd", "1"), KWPW_FAILED);
    EXPECT_EQ(document.verify(provider), "0") << "nothing has changed";
    EXPECT_EQ(kwpw_append_ofd(document, other.c_str(), "1"), KWPW_OK);
    const std::string longer = document.save("longer.ofd");

    PackageParts parts = partsOf(longer);
    // Appending may add parts and change OFD.xml; the other parts that the sealed file had must
    // keep their bytes.
    for (const auto &[name, content] : partsOf(sealed))
        EXPECT_TRUE(partOf(parts, name) == content || name == "OFD.xml") << name;

    Signed shown(longer);
    EXPECT_EQ(kwpw_count_pages(shown), 4);
    EXPECT_EQ(shown.verify(provider), "partly");
    const std::string verdict = kwpw_sign_get_verdict(shown, kwpw_get_sign_list(shown));
    EXPECT_NE(verdict.find("另一个版本"), std::string::npos) << verdict;
    EXPECT_EQ(shown.sign(provider, 4), KWPW_OK);
    const std::string both = shown.save("both.ofd");
    // Each seal speaks of its own version: seen from the new one, the first is partly and the
    // second is good. Below, the older version is opened, and it is the other way round.
    EXPECT_EQ(Signed(both).verify(provider), "partly 0");
    EXPECT_EQ(kwpw_append_ofd(shown, other.c_str(), "1"), KWPW_OK);
    // The second appending yields Document_2.xml after Document_1.xml, so the number counts on and
    // does not pile up behind the name.
    PackageParts third = partsOf(shown.save("third.ofd"));
    EXPECT_FALSE(partOf(third, "Doc_0/Document_2.xml").empty()) << "names don't grow with every version";
    // The query behind the path picks the version; 1 is the one with three pages.
    Signed first(both + "?docIndex=0&docVersion=1");
    EXPECT_EQ(kwpw_count_pages(first), 3);
    EXPECT_EQ(first.verify(provider), "0 partly");
    const std::string later = kwpw_sign_get_verdict(first, kwpw_get_last_sign(first));
    EXPECT_NE(later.find("另一个版本"), std::string::npos) << later;

    // Whoever puts his own page in the place of the one that shows the seal adds none.
    std::string &list = partOf(parts, "Doc_0/Document_1.xml");
    // last begins with the BaseLoc of the last page in the list. The first page's attribute is
    // overwritten with it up to the closing quote, so the appended page stands in place of the
    // first one.
    const std::string own = "BaseLoc=\"Pages/", last = list.substr(list.rfind(own));
    list.replace(list.find(own), list.find('"', list.find(own) + own.size()) + 1 - list.find(own),
        last.substr(0, last.find('"', own.size()) + 1));
    EXPECT_EQ(Signed(writeFile("forged.ofd", zipOf(parts))).verify(provider), "203");

    provider.params.closed_seal = 1;
    Signed closed(threePages().file("closed.ofd"));
    ASSERT_EQ(closed.sign(provider), KWPW_OK);
    EXPECT_EQ(kwpw_append_ofd(closed, other.c_str(), "1"), KWPW_CLOSED);
    EXPECT_EQ(closed.verify(provider), "0");
}
