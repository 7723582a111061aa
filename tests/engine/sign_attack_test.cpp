// Signed documents in the hands of somebody who wants them to show something else.
#include "crypto/digest.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/profiles.h"
#include "tests/engine/signed_document.h"

#include <functional>

// One edit of a package, which apply carries out.
struct Change {
    std::string part, from, to; // without from: the whole part
};

// Changes are made in order, so a later one finds what an earlier one wrote. Names are compared
// letter by letter, and "doc_0/Document.xml" is therefore another part than "Doc_0/Document.xml".
static void apply(PackageParts *parts, const std::vector<Change> &changes)
{
    for (const Change &change : changes) {
        const auto same = [&change](const auto &part) { return part.first == change.part; };
        const auto found = std::find_if(parts->begin(), parts->end(), same);
        // A name that is not there becomes a new part with the text of to, even if from is given.
        // A misspelt name thus adds a part and raises no error.
        if (found == parts->end())
            parts->emplace_back(change.part, change.to);
        else
            found->second = change.from.empty() ? change.to : replaced(found->second, change.from, change.to);
    }
}

// Each document is signed with a part that is idle or missing, which comes into play afterwards.
TEST(SignAttack, PreparedDocumentsCannotChangeAfterwards)
{
    TestProvider provider;
    const PackageParts original = threePages().parts();
    PackageParts copy = original;
    // The first page with another party's name, and a list of pages in which the third page's
    // content stands for the first.
    const std::string page = replaced(partOf(copy, "Doc_0/Pages/Page_0/Content.xml"), "甲方", "乙方"),
                      document = replaced(partOf(copy, "Doc_0/Document.xml"), "Page_0", "Page_2"),
                      red = squarePicture(255, 0, 0), blue = squarePicture(0, 0, 255),
                      media = "<ofd:MultiMedias><ofd:MultiMedia ID=\"77\" Type=\"Image\"><ofd:MediaFile>"
                              "/b.png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias>";
    // What stands in before is in the package when it is signed, and after is done to the saved
    // file. For b.png, which is signed with the rest, the verdict goes from "0" to "101" when its
    // bytes change. The page that is listed but missing gives "partly" at once, and it must not
    // become "0" when somebody supplies the page later.
    const struct {
        const char *what;
        std::vector<Change> before, after;
        std::string codes, first = "0"; // afterwards, and at once
    } attacks[] = {
        { "another document root", { { "Doc_0/Old.xml", "", document } },
            { { "OFD.xml", "Document.xml", "Old.xml" } }, "partly" },
        { "a missing page that is looked for in several places",
            { { "Doc_0/Document.xml", "</ofd:Pages>",
                "<ofd:Page ID=\"900\" BaseLoc=\"More/Content.xml\"/></ofd:Pages>" } },
            { { "More/Content.xml", "", page } }, "partly", "partly" },
        { "a picture whose name stands in another element",
            { { "Doc_0/PublicRes.xml", "<ofd:MediaFile>", "<ofd:File>/b.png</ofd:File><ofd:MediaFile>" },
                { "b.png", "", red } },
            { { "b.png", "", blue } }, "101" },
        { "a picture in Document.xml, which names itself as its resource file",
            { { "Doc_0/Document.xml", "<ofd:PublicRes>",
                  "<ofd:PublicRes>Document.xml</ofd:PublicRes><ofd:PublicRes>" },
                { "Doc_0/Document.xml", "</ofd:Document>", media + "</ofd:Document>" },
                { "b.png", "", red } },
            { { "b.png", "", blue } }, "101", "partly" },
        { "a picture in a page that names itself behind its content",
            { { "Doc_0/Pages/Page_0/Content.xml", "</ofd:Page>",
                  "<ofd:PageRes>Content.xml</ofd:PageRes>" + media + "</ofd:Page>" },
                { "b.png", "", red } },
            { { "b.png", "", blue } }, "101", "partly" },
        { "a missing picture whose folder is written twice",
            { { "Doc_0/PublicRes.xml", "a.png", "Res/b.png" } }, { { "Doc_0/Res/b.png", "", blue } },
            "partly" },
        { "a missing picture that is listed as a signature",
            { { "Doc_0/PublicRes.xml", "a.png", "Seal.esl" } },
            { { "Doc_0/Res/Seal.esl", "", blue },
                { "Doc_0/Signatures.xml", "</ofd:Signatures>",
                    "<ofd:Signature ID=\"7\" BaseLoc=\"Res/Signature.xml\"/></ofd:Signatures>" } },
            "partly 9" },
    };
    for (const auto &attack : attacks) {
        PackageParts parts = original;
        apply(&parts, attack.before);
        Signed prepared(writeFile("prepared.ofd", zipOf(parts)));
        // Some of these packages raise a doubt before they are signed, hence signAnyhow.
        ASSERT_EQ(prepared.signAnyhow(provider), KWPW_OK) << attack.what;
        // The parts are read back from the saved file, so that they include those which signing
        // added or changed.
        parts = partsOf(prepared.save());
        // The saved file is opened afresh, since the verdict has to come from what is on disk and
        // not from the document that signed it.
        EXPECT_EQ(Signed(testFolder() + "/saved.ofd").verify(provider), attack.first) << attack.what;
        apply(&parts, attack.after);
        EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(parts))).verify(provider), attack.codes)
            << attack.what;
    }
}

// The names in the zip file say that they are UTF-8.
static std::string marked(std::string zip)
{
    // The mark is bit 11 of a 16-bit field of flags, low byte first, so it is 8 in the high byte.
    // The field starts at byte 6 of a local header and at byte 8 of a directory entry, which makes
    // the offsets 7 and 9. Both headers get it, so that they agree.
    for (const auto &[header, flags] : { std::pair("PK\3\4", 7), std::pair("PK\1\2", 9) })
        for (size_t at = zip.find(header); at != zip.npos; at = zip.find(header, at + 4))
            zip[at + size_t(flags)] = char(zip[at + size_t(flags)] | 8);
    return zip;
}

// The page shows one of two pictures that are both signed. Another name or order of the parts, which nobody
// has signed, must not choose the other one in silence.
TEST(SignAttack, NoOtherReadingOfThePackageIsCalledGood)
{
    TestProvider provider;
    PackageParts original = threePages().parts();
    const std::string red = squarePicture(255, 0, 0), blue = squarePicture(0, 0, 255);
    // The second page gets an image that draws resource 4, the one whose file name each case below
    // sets anew.
    apply(&original,
        { { "Doc_0/Pages/Page_1/Content.xml", "</ofd:Layer>",
            "<ofd:ImageObject ID=\"20\" Boundary=\"10 10 30 30\" ResourceID=\"4\"/></ofd:Layer>" } });
    // The names change places together with their pictures. From red PIC.png and blue Pic.png come
    // blue Pic.png and red PIC.png: the same two parts with the same bytes, in the other order.
    const auto swapParts = [&](PackageParts &parts) { // read by MuPDF, which takes the first for both
        for (auto &part : parts)
            if (part.first == "Doc_0/Res/PIC.png")
                part = { "Doc_0/Res/Pic.png", blue };
            else if (part.first == "Doc_0/Res/Pic.png")
                part = { "Doc_0/Res/PIC.png", red };
    };
    // A colour has one digit for each of red, green and blue, from 0 to 9, so "900" is red and
    // "009" blue. In the second case the page shows Res/PIC.png until a second name that differs
    // in case only makes the match ambiguous. It then shows the blue picture, and the verdict has
    // to tell of it with "partly". Where two names fit from the start, nothing is drawn and the
    // verdict is "partly" before and after.
    const struct {
        const char *what, *name;
        PackageParts pictures;
        std::function<void(PackageParts &)> change;
        std::string before, after; // codes, and what the page shows
    } attacks[] = {
        { "the first of two that differ in letter case", "pic.png",
            { { "Doc_0/Res/PIC.png", red }, { "Doc_0/Res/Pic.png", blue } }, swapParts, "partly lost",
            "partly lost" },
        { "a second one beside the one that fits", "pic.png",
            { { "Doc_0/Res/PIC.png", red }, { "Doc_0/pic.png", blue } },
            [&](PackageParts &parts) { parts.emplace_back("Doc_0/Res/Pic.png", red); }, "0 900",
            "partly 009" },
        { "é.png read as 茅.png", "茅.png", { { "Doc_0/Res/é.png", blue }, { "Doc_0/茅.png", red } },
            [](PackageParts &) {}, "0 900", "partly 009" },
    };
    for (const auto &attack : attacks) {
        PackageParts parts = original;
        apply(&parts, { { "Doc_0/PublicRes.xml", "a.png", attack.name } });
        parts.insert(parts.end(), attack.pictures.begin(), attack.pictures.end());
        // Gives the verdict and the colour of one spot on the second page as one string, or "lost"
        // where the page cannot be drawn.
        const auto seen = [&](const std::string &path) {
            Signed document(path);
            const std::string codes = document.verify(provider);
            kwpw_page *page = kwpw_load_page(document, 2);
            kwpw_pixmap *pixmap = nullptr;
            const bool shown = kwpw_get_page_pixmap(page, &pixmap) == KWPW_OK;
            kwpw_drop_page(page);
            return codes + " " + (shown ? colorIn(document, pixmap, 20, 20) : "lost");
        };
        // The names are marked as UTF-8 here but not in the file written after the change. That is
        // all the third case needs, with its empty change: the UTF-8 bytes of é, C3 A9, are 茅 in
        // GBK, so without the mark the blue picture takes the name that the page asks for.
        Signed prepared(writeFile("prepared.ofd", marked(zipOf(parts))));
        ASSERT_EQ(prepared.signAnyhow(provider), KWPW_OK) << attack.what;
        const std::string saved = prepared.save();
        EXPECT_EQ(seen(saved), attack.before) << attack.what;
        parts = partsOf(saved);
        attack.change(parts);
        EXPECT_EQ(seen(writeFile("changed.ofd", zipOf(parts))), attack.after) << attack.what;
    }
}

// The list of signatures is not covered: it can call a seal a plain signature, which shows nothing.
TEST(SignAttack, TheListHidesNoSeal)
{
    TestProvider provider;
    Signed document(threePages().file());
    // The two shares place the seal's upper left corner: 0.5 of 210 is 105 and 0.3 of 297 is 89.1.
    // With its 40 by 40 the seal covers the point 120, 100 that is looked at below.
    ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
    PackageParts parts = partsOf(document.save());
    EXPECT_EQ(colorAt(Signed(testFolder() + "/saved.ofd"), 1, 120, 100), "090");
    // Signatures.xml changes alone, and the seal has to stay visible as before.
    apply(&parts, { { "Doc_0/Signatures.xml", "Type=\"Seal\"", "Type=\"Sign\"" } });
    EXPECT_EQ(colorAt(Signed(writeFile("changed.ofd", zipOf(parts))), 1, 120, 100), "090");
}

// A list entry without a signed value, or with one made for something else, beside the true seal.
TEST(SignAttack, ASealTakenOutOfTheListIsFound)
{
    TestProvider provider;
    std::string path;
    {
        Signed doc(threePages().file());
        ASSERT_EQ(doc.sign(provider), KWPW_OK);
        path = doc.save();
        // Three states that must not be reported: a listed seal, one that was just revoked in the
        // open document, and the same after saving. The revoked file gets a name of its own, so
        // that path still leads to the sealed one.
        EXPECT_EQ(kwpw_count_unlisted_signatures(doc), 0);
        ASSERT_EQ(kwpw_clear_signs(doc), KWPW_OK);
        EXPECT_EQ(kwpw_count_unlisted_signatures(doc), 0) << "revoked";
        Signed revoked(doc.save("revoked.ofd"));
        EXPECT_EQ(kwpw_count_unlisted_signatures(revoked), 0);
    }
    const PackageParts parts = partsOf(path);
    // Two ways to lose the list. In unnamed OFD.xml no longer mentions it; in unlisted OFD.xml
    // still does, but the part is gone.
    PackageParts unnamed = parts, unlisted = parts;
    std::string &root = partOf(unnamed, "OFD.xml");
    const size_t from = root.find("<ofd:Signatures>"), to = root.find("</ofd:Signatures>");
    ASSERT_NE(to, std::string::npos) << root;
    // The closing tag goes as well, hence its length on top of the distance.
    root.erase(from, to + strlen("</ofd:Signatures>") - from);
    unlisted.erase(std::find_if(unlisted.begin(), unlisted.end(),
        [](const auto &part) { return part.first.find("Signatures.xml") != std::string::npos; }));
    for (const PackageParts &changed : { unnamed, unlisted }) {
        Signed doc(writeFile("unlisted.ofd", zipOf(changed)));
        // The list of signatures is empty in both cases, so the seal has to be found by its own
        // parts in the package.
        EXPECT_EQ(kwpw_get_sign_list(doc), nullptr);
        EXPECT_EQ(kwpw_count_unlisted_signatures(doc), 1);
    }
}

// Programs that read a package from its first byte on find a page there that its directory does not name.
TEST(SignAttack, APageBesideTheDirectoryLeavesADoubt)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string path = document.save(), page = "Doc_0/Pages/Page_0/Content.xml";
    const PackageParts parts = partsOf(path);
    // A package with nothing but the changed page. Cut off before its first directory entry, it
    // leaves the bare record of that page with its local header.
    const std::string other = zipOf({ { page, replaced(partOf(parts, page), "甲方", "乙方") } });
    const std::string record = other.substr(0, other.find("PK\1\2"));
    // The record goes behind the end of the signed file, so every signed byte stays in its place
    // and the directory does not know of the addition.
    EXPECT_EQ(Signed(writeFile("changed.ofd", readFile(path) + record)).verify(provider), "partly");
}

// Nothing of these parts shows here, but other programs forgive more, or put in what a document type says.
TEST(SignAttack, WhatOnlyOthersReadInAPackageLeavesADoubt)
{
    TestProvider provider;
    const std::string page = "Doc_0/Pages/Page_0/Content.xml", root = "Doc_0/Document.xml";
    // Empty annotations are put in because one of the cases below cuts the end off their list.
    const PackageParts original = threePages().annotations("").parts();
    // Adds a grey picture as a resource that no page uses, with a colour profile of the given
    // gamma. Grey 99 is 99 / 255 = 0.39. With gamma 1 it stays there; with 0.05 it becomes 0.39 to
    // the power of 0.05, about 0.95 and nearly white.
    const auto picture = [](double gamma) -> std::vector<Change> {
        const std::string profile = screenProfile(
            { { 0.64, 0.33, 1 }, { 0.30, 0.60, 1 }, { 0.15, 0.06, 1 } }, gamma);
        return { { "Doc_0/PublicRes.xml", "</ofd:MultiMedias>",
                     "<ofd:MultiMedia ID=\"44\"><ofd:MediaFile>/Doc_0/new.png</ofd:MediaFile>"
                     "</ofd:MultiMedia></ofd:MultiMedias>" },
            { "Doc_0/new.png", "", pngWithProfile(squarePicture(99, 99, 99), profile) } };
    };
    // Puts a path in front of the first text, so that a case needs to give the path data only.
    const auto line = [&](const std::string &path) -> std::vector<Change> {
        return { { page, "<ofd:TextObject",
            "<ofd:PathObject ID=\"77\" Boundary=\"0 0 9 9\"><ofd:AbbreviatedData>" + path
                + "</ofd:AbbreviatedData></ofd:PathObject><ofd:TextObject" } };
    };
    // "0" is for what others show in the same way, "partly" for what they may show differently. An
    // Alpha of 2e2 is 200 for one reader and 2 for another that stops at the letter. The number
    // 4294967345 is 2^32 + 49, so a reader that keeps 32 bits gets 49, the digit 1, where others
    // see an error. A new case needs a from that occurs in the part as the earlier changes of that
    // case left it.
    const struct {
        const char *what;
        std::vector<Change> changes;
        std::string codes;
    } cases[] = {
        { "nothing", {}, "0" },
        { "a picture of a scanner", picture(1), "0" },
        { "a picture that its profile turns into paper", picture(0.05), "partly" },
        { "a document type with attributes",
            { { page, "<ofd:Page", "<!DOCTYPE a [<!ATTLIST ofd:Layer Visible CDATA 'false'>]><ofd:Page" } },
            "partly" },
        { "a text that belongs to somebody else",
            { { page, "<ofd:TextObject", "<x:TextObject xmlns:x=\"urn:x\"" },
                { page, "</ofd:TextObject", "</x:TextObject" } },
            "partly" },
        { "names of others that draw nothing",
            { { page, "<ofd:Page", "<ofd:Page xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"" } },
            "0" },
        { "an attribute that is given twice", { { page, "<ofd:Layer", "<ofd:Layer Type=\"Body\"" } },
            "partly" },
        { "a line by the letter", line("M 0 0\nL 1e0,9 C"), "0" },
        { "a line to which some go on", line("M 0 0 T 9 9"), "partly" },
        { "a page of hexadecimal width", { { page, "Boundary=\"", "Boundary=\"0x" } }, "partly" },
        { "a text that only some see through",
            { { page, "<ofd:TextObject", "<ofd:TextObject Alpha=\"2e2\"" } }, "partly" },
        { "a text that is more than opaque", { { page, "<ofd:TextObject", "<ofd:TextObject Alpha=\"300\"" } },
            "partly" },
        { "a white that is black here",
            { { page, "<ofd:TextCode", "<ofd:FillColor Value=\"300 300 300\"/><ofd:TextCode" } }, "partly" },
        { "a colour that is partly hexadecimal",
            { { page, "<ofd:TextCode", "<ofd:FillColor Value=\"#a0 0 0\"/><ofd:TextCode" } }, "0" },
        { "a page that is cut, for those who read it so",
            { { root, "<ofd:PhysicalBox>", "<ofd:PhysicalBox><![CDATA[0 0 10 10]]>" } }, "partly" },
        { "a page that is cut for those who read up to a comment",
            { { root, "<ofd:PhysicalBox>", "<ofd:PhysicalBox>0 0 10 10<!-- -->" } }, "partly" },
        { "an invisible layer, for those who take it as that",
            { { page, "<ofd:Layer", "<ofd:Layer Visible=\"False\"" } }, "partly" },
        { "a visible one", { { page, "<ofd:Layer", "<ofd:Layer Visible=\"True\"" } }, "0" },
        { "a later standard's element", { { page, "</ofd:Layer>", "<ofd:Note>x</ofd:Note></ofd:Layer>" } },
            "partly" },
        { "other letters by the stated encoding", { { page, "UTF-8", "GBK" }, { page, "甲方章", "甲方" } },
            "partly" },
        { "the same behind many blanks",
            { { page, "encoding=\"UTF-8\"", std::string(300, ' ') + "encoding=\"ISO-8859-1\"" } }, "partly" },
        { "the same behind the mark of UTF-8",
            { { page, "<?xml", "\xef\xbb\xbf<?xml" }, { page, "UTF-8", "ISO-8859-1" } }, "partly" },
        { "the mark of UTF-8 and a true encoding", { { page, "<?xml", "\xef\xbb\xbf<?xml" } }, "0" },
        { "a name that is written in halves of its letters", { { page, "甲方", "\xed\xa1\x82\xed\xbe\xb7" } },
            "0" },
        { "letters that XML has not", { { page, "甲方", "\xc1\xb1" } }, "partly" },
        { "an instruction without a name, at which the page ends here", { { page, "甲方", "<?>" } },
            "partly" },
        { "a number that is no letter", { { page, "甲方", "&#4294967345;" } }, "partly" },
        { "a text of another edition of the standard",
            { { page, "<ofd:TextObject", "<x:TextObject xmlns:x=\"http://www.ofdspec.org/2099\"" },
                { page, "</ofd:TextObject", "</x:TextObject" } },
            "partly" },
        { "a text that ends, for some, where somebody else's element begins",
            { { page, "甲方", "甲<x:a xmlns:x=\"urn:x\"/>方" } }, "partly" },
        { "a layer that only some lay behind the others", { { page, "\"Body\"", "\"background\"" } },
            "partly" },
        { "a font that only some find", { { page, "Font=\"", "Font=\"+" } }, "partly" },
        { "a page that takes another one's place where letter case counts for nothing",
            { { "doc_0/Document.xml", "", "<ofd:Document/>" } }, "partly" },
        { "a text within a text, where nothing draws it",
            { { page, "</ofd:TextObject>", "<ofd:TextObject ID=\"55\"/></ofd:TextObject>" } }, "partly" },
        { "a text beside all layers", { { page, "</ofd:Layer>", "</ofd:Layer><ofd:TextObject ID=\"55\"/>" } },
            "partly" },
        { "a second list of what follows a click",
            { { page, "</ofd:Page>", "<ofd:Actions/><ofd:Actions/></ofd:Page>" } }, "0" },
        { "a second list of pages", { { root, "</ofd:Pages>", "</ofd:Pages><ofd:Pages/>" } }, "partly" },
        { "a second root, of which nobody says which one counts",
            { { "OFD.xml", "</ofd:DocRoot>", "</ofd:DocRoot><ofd:DocRoot>/Old.xml</ofd:DocRoot>" } },
            "partly" },
        { "two current versions",
            { { "OFD.xml", "</ofd:DocRoot>",
                "</ofd:DocRoot><ofd:Versions><ofd:Version ID=\"1\" Current=\"true\" BaseLoc=\"a\"/>"
                "<ofd:Version ID=\"2\" Current=\"true\" BaseLoc=\"b\"/></ofd:Versions>" } },
            "partly" },
        { "a page's own picture under the number of another",
            { { page, "<ofd:Content>", "<ofd:PageRes>Res.xml</ofd:PageRes><ofd:Content>" },
                { "Doc_0/Pages/Page_0/Res.xml", "",
                    PackageBuilder::root("Res")
                        + "<ofd:MultiMedias><ofd:MultiMedia ID=\"4\"><ofd:MediaFile>b.png</ofd:MediaFile>"
                          "</ofd:MultiMedia></ofd:MultiMedias></ofd:Res>" } },
            "partly" },
        { "a colour as the standard's schema spells it",
            { { page, "<ofd:TextCode",
                "<ofd:FillColor><ofd:LaGourandShd VerticesPerRow=\"2\"/></ofd:FillColor><ofd:TextCode" } },
            "0" },
        { "an attached page with a document type",
            { { "Doc_0/a.xml", "", "<!DOCTYPE html><html/>" },
                { root, "</ofd:Document>", "<ofd:Attachments>At.xml</ofd:Attachments></ofd:Document>" },
                { "Doc_0/At.xml", "",
                    PackageBuilder::root("Attachments")
                        + "<ofd:Attachment ID=\"1\" "
                          "Name=\"a\"><ofd:FileLoc>a.xml</ofd:FileLoc></ofd:Attachment>"
                          "</ofd:Attachments>" } },
            "0" },
        { "an open list of annotations", { { "Doc_0/Annotations.xml", "</ofd:Annotations>", "" } },
            "partly" },
        { "two pictures of one ID",
            { { "Doc_0/PublicRes.xml", "</ofd:MultiMedias>",
                "<ofd:MultiMedia ID=\"4\"><ofd:MediaFile>b.png</ofd:MediaFile></ofd:MultiMedia>"
                "</ofd:MultiMedias>" } },
            "partly" },
        { "the same, where one ID is written otherwise",
            { { "Doc_0/PublicRes.xml", "</ofd:MultiMedias>",
                "<ofd:MultiMedia ID=\"04\"><ofd:MediaFile>b.png</ofd:MediaFile></ofd:MultiMedia>"
                "</ofd:MultiMedias>" } },
            "partly" },
        { "a template with another ending",
            { { root, "<ofd:PublicRes>", "<ofd:TemplatePage ID=\"9\" BaseLoc=\"T.dat\"/><ofd:PublicRes>" },
                { "Doc_0/T.dat", "", "<ofd:Page/>" } },
            "partly" },
    };
    for (const auto &each : cases) {
        PackageParts parts = original;
        apply(&parts, each.changes);
        Signed document(writeFile("odd.ofd", zipOf(parts)));
        // The doubt has to be told before sealing and has to agree with the verdict afterwards, so
        // that a signer learns of it in time.
        EXPECT_EQ(kwpw_get_sealing_doubt(document) ? "partly" : "0", each.codes)
            << "told before, " << each.what;
        const bool drawn = each.codes == "0"; // else perhaps not, and only others seal it
        // Where no doubt is expected the plain sign has to do, which also shows that it does not
        // refuse a good package.
        ASSERT_EQ(drawn ? document.sign(provider) : document.signAnyhow(provider), KWPW_OK) << each.what;
        // The verdict is taken from the saved file, after signing has added its own parts.
        EXPECT_EQ(Signed(document.save()).verify(provider), each.codes) << each.what;
    }
}

// Who has no password reads a part of that name, too.
TEST(SignAttack, AProtectedPartLiesInOnePlace)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string path = document.save(), locked = testFolder() + "/locked.ofd";
    // The signed file is protected as a whole. plain keeps the parts as they were before, to take
    // one from.
    ASSERT_EQ(kwpw_file_pwd_encrypt(path.c_str(), locked.c_str(), nullptr, "secret"), KWPW_OK);
    const PackageParts plain = partsOf(path);
    PackageParts parts = partsOf(locked);
    // The first round opens the protected file as it is. At its end an open copy of a.png is added
    // under the name that the protected content has too, and the second round must notice it
    // although the bytes are the true ones.
    for (const char *codes : { "0", "partly" }) {
        Signed opened(writeFile("opened.ofd", zipOf(parts)));
        ASSERT_EQ(kwpw_open_encrypt_document(opened, nullptr, "secret"), KWPW_OK);
        EXPECT_EQ(opened.verify(provider), codes);
        parts.emplace_back("Doc_0/Res/a.png", partOf(plain, "Doc_0/Res/a.png"));
    }
}

// A later revision takes away what tells of the signature, and leaves its picture on another page.
TEST(SignAttack, APdfSealIsMissedWhereItsSignatureIsTakenAway)
{
    TestProvider provider;
    // The provider's own table leaves this entry empty; here it answers 0 for any certificate.
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    Signed document(file.name);
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string sealed = readFile(document.save("sealed.pdf"));
    EXPECT_EQ(kwpw_count_unlisted_signatures(document), 0);
    // Appends a later revision with one object rewritten. The changes are pairs of old and new
    // text here, not names of parts. Object 98, an empty form, is added every time, but only the
    // last case refers to it.
    const auto revised = [&](const std::string &object, const PackageParts &changes) {
        std::string text = pdfObject(sealed, std::stoi(object));
        for (const auto &[from, to] : changes)
            text = replaced(text, from, to);
        const std::string blank = pdfStream("/Subtype/Form/BBox[0 0 9 9]", "% nothing");
        return writeFile("revised.pdf", revisedPdf(sealed, { { std::stoi(object), text }, { 98, blank } }));
    };
    // The field's object number is found from the text: the last "/FT/Sig", back to the " 0 obj"
    // before it, and from there to the start of that line. This needs the object header to begin a
    // line.
    const size_t field = sealed.rfind("/FT/Sig");
    const size_t begin = sealed.rfind(" 0 obj", field), number = sealed.rfind('\n', begin) + 1;
    const std::string widget = sealed.substr(number, begin - number);
    // Without the form in the catalog the signature is still found from the page. With /V renamed
    // the field has no value: 301, and the seal is red. As a button it is no signature any more,
    // but its picture remains, so one is counted as unlisted. With an empty picture as well
    // nothing is left on the page, and nothing is counted.
    const struct {
        std::string object;
        PackageParts changes;
        std::string codes;
        int unlisted;
        std::string color;
    } cases[] = {
        { "1", { { "/AcroForm", "/Extensions" } }, "0", 0, "090" }, // it is still on the page
        { widget, { { "/V ", "/W " } }, "301", 0, "900" },
        { widget, { { "/FT/Sig", "/FT/Btn" } }, "", 1, "090" },
        { widget, { { "/V ", "/W " }, { "/AP<<", "/AP<</N 98 0 R>>/Old<<" } }, "", 0, "999" }, // emptied
    };
    for (const auto &each : cases) {
        Signed changed(revised(each.object, each.changes));
        EXPECT_EQ(changed.verify(provider), each.codes) << each.color;
        EXPECT_EQ(kwpw_count_unlisted_signatures(changed), each.unlisted) << each.color;
        // The seal's corner is at half the width and height, 105 and 148.5, so this point is its
        // middle.
        EXPECT_EQ(colorAt(changed, 1, 125, 168), each.color) << each.changes.back().second;
    }
    // Taking the seal back in the regular way must not look like one of the cases above.
    ASSERT_EQ(kwpw_sign_delete(document, provider, kwpw_get_sign_list(document)), KWPW_OK);
    Signed revoked(document.save("revoked.pdf"));
    EXPECT_EQ(kwpw_count_unlisted_signatures(revoked), 0) << "its picture has gone, too";
}

// A file within the file looks like a page to programs that find no use in a later table, and look for
// objects.
TEST(SignAttack, APdfTableThatOthersGiveUpLeavesADoubt)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    // The text of a complete object 4, which paints the page red. It is stored as the content of
    // stream 5, so it counts for nothing unless a program ignores the tables and searches the file
    // for "4 0 obj".
    const std::string page = "\n4 0 obj\n" + pdfStream("", "1 0 0 rg 0 0 999 999 re f") + "\nendobj\n";
    // The first case is a plain revision and stays good. The others give a reader cause to give up
    // the table: an object stream that claims to hold object 4, a size of 0, an encryption object
    // that is not there, and an entry that is too short. An entry has 20 bytes, 10 + 1 + 5 + 1 + 1
    // and two for the line end, so "f \n" fits and "f\n" makes 19.
    const struct {
        std::string trailer, table, codes, added = "<<>>";
    } cases[] = { { "/Size 99", "f \n", "0" },
        { "/Size 99", "f \n", "partly", pdfStream("/Type/ObjStm/N 1/First 4", "4 0 <<>>") },
        { "/Size 0", "f \n", "partly" }, { "/Size 99/Encrypt 97 0 R", "f \n", "partly" },
        { "/Size 99", "f\n", "partly" } };
    for (const auto &each : cases) {
        Signed document(
            writeFile("attached.pdf", revisedPdf(readFile(file.name), { { 5, pdfStream("", page) } })));
        ASSERT_EQ(document.sign(provider), KWPW_OK);
        // The revision adds object 98, so its table begins with "98" and its size is 99. The inner
        // call rewrites the size, the outer one puts a section for object 0 in front.
        const std::string sealed = readFile(document.save("sealed.pdf")),
                          changed = replaced(
                              replaced(revisedPdf(sealed, { { 98, each.added } }), "/Size 99", each.trailer),
                              "\nxref\n98", "\nxref\n0 1\n0000000000 65535 " + each.table + "98");
        EXPECT_EQ(Signed(writeFile("changed.pdf", changed)).verify(provider), each.codes)
            << each.trailer << each.table << each.added;
    }
}

// The signer has not seen what stands in a hidden layer. A copy of that layer is none of those that are
// hidden.
TEST(SignAttack, NoLayerComesToLightInAPdf)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    const std::string layer = "<</Type/OCG/Name(a)>>";
    // The page draws a red square in layer 5, which the catalog lists as off. Whoever signs this
    // page sees it white.
    Signed document(writeFile("layers.pdf",
        revisedPdf(readFile(file.name),
            { { 1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>>" },
                { 3, "<</Type/Page/Parent 2 0 R/Resources 6 0 R/Contents 4 0 R>>" },
                { 4, pdfStream("", "/OC /L BDC 1 0 0 rg 0 0 99 99 re f EMC") }, { 5, layer },
                { 6, "<</Properties<</L 5 0 R>>>>" } })));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string sealed = readFile(document.save("sealed.pdf"));
    // The list of hidden layers names "5 0 R". Another generation of that number, or object 90
    // with the same text, is not in the list, so the square appears, and the verdict has to be
    // "2". The first case rewrites the object as it was and stays good.
    const struct {
        std::string reference, codes, color;
    } cases[] = { { "5 0 R", "0", "999" }, { "5 1 R", "2", "900" }, { "90 0 R", "2", "900" } };
    for (const auto &each : cases) {
        Signed changed(writeFile("changed.pdf",
            revisedPdf(sealed, { { 6, "<</Properties<</L " + each.reference + ">>>>" }, { 90, layer } })));
        EXPECT_EQ(changed.verify(provider), each.codes) << each.reference;
        // The square is 99 points wide, about 35 mm, and stands in the lower left corner. 285 mm
        // from the top is 12 mm above the lower edge of a page of 297.
        EXPECT_EQ(colorAt(changed, 1, 10, 285), each.color) << each.reference;
    }
}

// What a later revision changes beside the pages, and shows all the same.
TEST(SignAttack, APdfFormAndItsColoursStayAsTheyWereSigned)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/", catalog = "/Type/Catalog",
                      list = "/Annots[";
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    // A form with one text field that has a value and a font but no drawing of its own, so what it
    // shows hangs on the form and the font.
    Signed document(writeFile("form.pdf",
        revisedPdf(readFile(file.name),
            { { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm 5 0 R>>" },
                { 3, "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 4 0 R/Annots[6 0 R]>>" },
                { 5, "<</Fields[6 0 R]/DR<</Font<</A 7 0 R>>>>>>" },
                { 6,
                    "<</Type/Annot/Subtype/Widget/FT/Tx/T(sum)/V(12)/DA(/A 20 Tf 0 g)/F 4/Rect[9 9 99 "
                    "40]>>" },
                { 7, font + "Helvetica>>" } })));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    // The objects are read from the sealed file, because signing may have rewritten them. The
    // cases add to these texts and so keep what the signature put there.
    const std::string sealed = readFile(document.save("sealed.pdf")), root = pdfObject(sealed, 1),
                      page = pdfObject(sealed, 3), form = pdfObject(sealed, 5);
    // Each case replaces whole objects in a later revision. "0" is for what leaves the signed view
    // alone, "2" for what can put something else in place of the pages or their colours, and
    // "partly" for comments laid over them. A white square without a name of its own counts as a
    // comment as well, though it covers the field: its box runs from 9 to 140 in height, the field
    // from 9 to 40. The flags 36 are 32 + 4: hidden on the screen, but printed.
    const struct {
        const char *what;
        std::map<int, std::string> objects;
        std::string codes;
    } cases[] = {
        { "a font more", { { 5, replaced(form, "/Font<<", "/Font<</B 7 0 R") } }, "0" },
        { "another font for what is filled in later", { { 7, font + "Symbol>>" } }, "0" },
        { "other colours",
            { { 1, replaced(root, catalog, catalog + "/OutputIntents[<</DestOutputProfile 90 0 R>>]") },
                { 90, pdfStream("/N 4", "") } },
            "2" },
        { "another form in place of the pages", { { 5, replaced(form, "/Fields", "/XFA(x)/Fields") } }, "2" },
        { "an attachment in place of the pages",
            { { 1, replaced(root, catalog, catalog + "/Collection<</View/H>>") } }, "2" },
        { "a comment",
            { { 3, replaced(page, list, list + "90 0 R ") },
                { 90, "<</Type/Annot/Subtype/Square/C[1 0 0]/Rect[9 99 99 140]>>" } },
            "partly" },
        { "a comment on paper alone",
            { { 3, replaced(page, list, list + "90 0 R ") },
                { 90, "<</Type/Annot/Subtype/Square/F 36/C[1 0 0]/Rect[9 99 99 140]>>" } },
            "partly" },
        { "a comment with a sheet that comes on paper",
            { { 3, replaced(page, list, list + "90 0 R ") },
                { 90, "<</Type/Annot/Subtype/Stamp/F 4/Rect[9 99 99 140]/AP<</N 91 0 R>>>>" },
                { 91,
                    pdfStream("/Subtype/Form/BBox[0 0 9 9]/Resources<</Properties<</P 92 0 R>>>>",
                        "/OC /P BDC 1 g 0 0 9 9 re f EMC") },
                { 92, "<</Type/OCG/Name()/Usage<</View<</ViewState/OFF>>>>>>" } },
            "partly" },
        { "a sheet that calls itself one",
            { { 3, replaced(page, list, list + "90 0 R ") },
                { 90, "<</Type/Annot/Subtype/Square/C[1 1 1]/IC[1 1 1]/Rect[9 9 99 140]>>" } },
            "partly" },
        { "a field",
            { { 3, replaced(page, list, list + "90 0 R ") },
                { 90, "<</Type/Annot/Subtype/Widget/FT/Tx/T(b)/V(3)/Rect[9 99 99 140]>>" } },
            "2" },
    };
    for (const auto &each : cases)
        EXPECT_EQ(
            Signed(writeFile("changed.pdf", revisedPdf(sealed, each.objects))).verify(provider), each.codes)
            << each.what;
}

// The second page is sealed for good. Then a second signature is put in by hand that claims a
// larger seal on the first page, where it must not show its picture.
TEST(SignAttack, NobodyPaintsOverASignedPage)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider, 2), KWPW_OK);
    const PackageParts parts = partsOf(document.save());
    const std::string folder = "Doc_0/Signs/Ink/";
    // The true description, turned to the page with the ID 100 and to a box from 10 to 70 in both
    // directions.
    const std::string xml = replaced(
        replaced(partOf(parts, place + std::string("Signature.xml")), "\"200\"", "\"100\""),
        "Boundary=\"105 148.5 40 40\"", "Boundary=\"10 10 60 60\"");
    // This identity shows the signer's certificate but signs with a foreign key.
    TestIdentity thief = provider.signer;
    thief.key = newIdentity("外人").key;
    // Three values to go with the claim: none, the true one of the other seal, and one that fits
    // the new description but was signed with the wrong key.
    const std::string values[] = { "", partOf(parts, place + std::string("SignedValue.dat")),
        signedValue(4, provider.seal, thief, digest_of("SM3", der_from(xml)), "") };
    for (const std::string &value : values) {
        PackageParts changed = parts;
        apply(&changed,
            { { "Doc_0/Signatures.xml", "</ofd:Signatures>",
                  "<ofd:Signature ID=\"7\" Type=\"Seal\" "
                  "BaseLoc=\"Signs/Ink/Signature.xml\"/></ofd:Signatures>" },
                { folder + "Signature.xml", "", xml }, { folder + "Seal.esl", "", provider.seal } });
        if (!value.empty())
            apply(&changed, { { folder + "SignedValue.dat", "", value } });
        Signed inked(writeFile("inked.ofd", zipOf(changed)));
        // Inside the claimed box but off its middle, so the green picture would be seen here if it
        // were drawn.
        EXPECT_EQ(colorAt(inked, 1, 40, 15), "999");
        // The middle of the box, (10 + 70) / 2 = 40, where the strokes meet.
        EXPECT_EQ(colorAt(inked, 1, 40, 40), "900"); // the cross
        EXPECT_EQ(colorAt(inked, 2, 120, 160), "090");
        // The verdicts come in the order of the list, so the true seal is first and has to stay
        // good.
        EXPECT_EQ(inked.verify(provider).substr(0, 2), "0 ");
        const char *signer = kwpw_sign_get_signer_name(inked, kwpw_get_last_sign(inked));
        // A name can be read from a value even if the value is wrong; without a value there is
        // none.
        EXPECT_EQ(signer == nullptr, value.empty());
    }
}

// A signature of another program that leaves its seal file open, and a provider that says yes to everything.
TEST(SignAttack, ACarelessProviderIsNotBelieved)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    PackageParts parts = partsOf(document.save());
    const std::string folder = place;
    std::string &xml = partOf(parts, folder + "Signature.xml");
    const size_t begin = xml.find("<ofd:Reference FileRef=\"/" + folder + "Seal.esl"),
                 end = xml.find("</ofd:Reference>", begin);
    // 16 is the length of "</ofd:Reference>". Without this entry the description no longer covers
    // the seal file.
    xml.erase(begin, end + 16 - begin);
    // The value has to be made anew, and after the cut, since it holds the digest of the
    // description.
    partOf(parts, folder + "SignedValue.dat") = signedValue(
        4, provider.seal, provider.signer, digest_of("SM3", der_from(xml)), "{}");
    EXPECT_EQ(Signed(writeFile("open.ofd", zipOf(parts))).verify(provider), "0");

    // From here on the provider agrees to everything, so the codes that follow come from the
    // engine's own checks.
    provider.table.OES_Verify = [](auto...) { return 0; };
    TestSeal other;
    other.picture = squarePicture(0, 0, 255);
    PackageParts changed = parts;
    apply(&changed, { { folder + "Seal.esl", "", other.bytes(provider.maker, provider.signer) } });
    // The value still holds the first seal, so a different one in the open file has to be noticed
    // by comparing them.
    EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider), "309");
    changed = parts;
    // A digit in front of the first number moves the seal and changes the digest of the
    // description, which the value does not follow.
    apply(&changed, { { folder + "Signature.xml", "Boundary=\"", "Boundary=\"1" } });
    EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider), "311");
    // A byte behind the value must not turn a wrong digest into something unreadable that the
    // provider's word then decides.
    partOf(changed, folder + "SignedValue.dat") += '\0'; // many readers pass over what follows
    EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider), "311");

    provider.table.OESV4_Verify = [](auto...) { return 0; };
    Signed plain(threePages().file());
    ASSERT_EQ(kwpw_sign_certificate(plain, provider, "1", 1), KWPW_OK);
    changed = partsOf(plain.save());
    EXPECT_EQ(plain.verify(provider), "0");
    // The digest of this document's description, and one of something else.
    const std::string own = digest_of("SM3", der_from(partOf(changed, folder + "Signature.xml"))),
                      foreign = digest_of("SM3", der_from("another document"));
    // The first holds the foreign digest. The second holds the right one, but its attributes state
    // the foreign one as the digest of the content. The third states the digest of what it holds,
    // and is accepted.
    const std::pair<std::string, const char *> values[] = { { plainSignature(provider.signer, foreign),
                                                                "311" },
        { plainSignature(provider.signer, own, foreign, own),
            "311" }, // taken from there, the rest put beside
        { plainSignature(provider.signer, own, digest_of("SM3", der_from(own)), own), "0" } };
    for (const auto &[value, answer] : values) {
        partOf(changed, folder + "SignedValue.dat") = value;
        EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider), answer);
    }
}

// Pages strike such a seal out by themselves. Neither a provider that says yes to everything nor a digest
// that nobody knows may make the verdict milder than that.
TEST(SignAttack, ASealThatIsWrongInItselfIsCalledWrong)
{
    TestProvider provider;
    provider.table.OES_Verify = [](auto...) { return 0; };
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
    const PackageParts parts = partsOf(document.save());
    const std::string folder = place, value = partOf(parts, folder + "SignedValue.dat");
    std::string broken = value;
    // The value ends with the signature, so a flipped last bit spoils that and leaves the
    // structure around it readable.
    broken.back() ^= 1;
    // A 9 in front of the method's name makes it one that nobody knows, and it also changes the
    // description that was signed.
    const Change unknown = { folder + "Signature.xml", "CheckMethod=\"", "CheckMethod=\"9" };
    // 305 has to win over everything the provider or the unknown method leaves open. A description
    // that names no value has a code of its own and shows white in the middle.
    const struct {
        const char *what;
        std::vector<Change> changes;
        std::string codes, color;
    } cases[] = {
        { "good", {}, "0", "090" },
        { "not the signer's", { { folder + "SignedValue.dat", "", broken } }, "305", "900" },
        { "an unknown digest, so that the value may be anybody's", { unknown }, "305", "900" },
        { "that, and not the signer's", { unknown, { folder + "SignedValue.dat", "", broken } }, "305",
            "900" },
        { "no value at all",
            { { folder + "Signature.xml", "<ofd:SignedValue>SignedValue.dat</ofd:SignedValue>", "" } },
            std::to_string(KWPW_NO_SIGNED_VALUE), "999" },
        { "that, and no value", { unknown, { folder + "SignedValue.dat", "", "-" } }, "305", "900" },
    };
    for (const auto &each : cases) { // struck out in the middle, or marked in a corner
        PackageParts changed = parts;
        apply(&changed, each.changes);
        Signed doc(writeFile("changed.ofd", zipOf(changed)));
        EXPECT_EQ(doc.verify(provider), each.codes) << each.what;
        // The middle of the seal: 105 + 20 = 125, and 89.1 + 20 is about 109.
        EXPECT_EQ(colorAt(doc, 1, 125, 109), each.color) << each.what;
    }
}

// Who places a seal over the edge hides no mark.
TEST(SignAttack, TheMarkStandsWhereThePageShowsTheSeal)
{
    TestProvider provider;
    PackageBuilder package;
    package.page("").size = "0 0 20 20";
    // The same small page as a PDF, as the two formats are drawn in different ways.
    const PdfFile pdf({ "1 1 1 rg" }, 20, 20);
    for (const std::string &file : { package.file("label.ofd"), pdf.name }) {
        Signed document(file);
        ASSERT_EQ(document.sign(provider), KWPW_OK) << file; // from -20, -20 mm on
        Signed saved(document.save());
        // The seal is refused from here on, so that the page has to show the mark.
        provider.table.OES_Verify = [](auto...) { return 1; };
        EXPECT_NE(saved.verify(provider), "0") << file;
        // The seal reaches from -20 to 20, so its own middle is the corner of the page. The mark
        // has to cross in the middle of the visible part, at 10, 10.
        EXPECT_EQ(colorAt(saved, 1, 10, 10), "900") << file;
        // A second point on the rising stroke, as 13 + 7 = 20. A cross drawn over the whole seal
        // would pass through 10, 10 with its other stroke but would miss this point.
        EXPECT_EQ(colorAt(saved, 1, 13, 7), "900") << file;
    }
}

// Whoever seals the first page has not put his seal onto another one that bears its ID.
TEST(SignAttack, ASealStandsOnOnePage)
{
    TestProvider provider;
    PackageParts parts = threePages().parts();
    // "0100" and "100" are the same number, so the third page now bears the ID of the first.
    apply(&parts, { { "Doc_0/Document.xml", "ID=\"300\"", "ID=\"0100\"" } });
    const std::string path = writeFile("shared.ofd", zipOf(parts));
    // Sealed on either of the two, the seal has to show there and leave the other page white.
    for (const int number : { 1, 3 }) {
        Signed document(path);
        ASSERT_EQ(document.sign(provider, number, 0.5f, 0.3f), KWPW_OK);
        Signed saved(document.save());
        EXPECT_EQ(saved.verify(provider), "0");
        for (const int page : { 1, 3 })
            EXPECT_EQ(colorAt(saved, page, 125, 109), page == number ? "090" : "999") << number << page;
        // After the loop these are the parts of the last round, with the seal on the third page.
        parts = partsOf(testFolder() + "/saved.ofd");
    }
    // The list of pages is sealed, so that it stays as it is.
    apply(&parts, { { "Doc_0/Document.xml", "ID=\"1", "ID=\"100\" Old=\"1" } });
    // Once the list of pages has been changed, the seal is no longer drawn on the page where it
    // stood.
    EXPECT_EQ(colorAt(Signed(writeFile("other.ofd", zipOf(parts))), 3, 125, 109), "999");
}

// The second page names what does not exist yet.
TEST(SignAttack, ASealStandsOnOnePageOfAPdf)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    // The second page paints a small square, then scales by 600 and draws the objects 7 to 19,
    // which the file does not have. If signing gave one of these numbers to the seal's picture, it
    // would cover the page, as 600 points are more than the width of 210 mm.
    std::string names, drawing = "1 0 0 rg 0 0 9 9 re f 600 0 0 600 0 0 cm";
    for (int number = 7; number < 20; ++number) {
        names += "/X" + std::to_string(number) + " " + std::to_string(number) + " 0 R";
        drawing += " /X" + std::to_string(number) + " Do";
    }
    // Two rounds also name an object with a very high number, and signing has to succeed there
    // too.
    for (const char *far : { "", "/Y 8000000 0 R", "/Y 99999999 0 R" }) {
        Signed document(writeFile("named.pdf",
            revisedPdf(readFile(file.name),
                { { 5,
                      "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<</XObject<<" + names + far
                          + ">>>>>>" },
                    { 6, pdfStream("", drawing) } })));
        // The same document is signed twice, first on one page and then on the other, hence the
        // two verdicts at the end.
        for (const int page : { 1, 2 }) {
            ASSERT_EQ(document.sign(provider, page, 0.2f, 0.2f), KWPW_OK) << far << document.message();
            const Signed sealed(document.save("sealed.pdf"));
            // The seal itself begins at 0.2 of the page, at 42 and 59.4, and ends at 82 and 99.4.
            // This point is outside of it, so any colour here comes from the names.
            EXPECT_EQ(colorAt(sealed, 2, 125, 168), "999") << far << page;
        }
        EXPECT_EQ(document.verify(provider), "0 0") << far;
    }
}

// OFD.xml is open to those who sign later, so it can name another document, which gives its own page the
// number of the sealed one.
TEST(SignAttack, NoSealStandsOnAPageThatItDoesNotProtect)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
    PackageParts parts = partsOf(document.save());
    std::string root = partOf(parts, "Doc_0/Document.xml");
    const std::string page = partOf(parts, "Doc_0/Pages/Page_0/Content.xml");
    // The first entry keeps its ID and gets another file, so the page that the signature refers to
    // by number is now a different one. The sealed file is still listed, as page 900 at the end.
    root = replaced(root, "Pages/Page_0/Content.xml", "/Other/Page.xml");
    root = replaced(root, "</ofd:Pages>",
        "<ofd:Page ID=\"900\" BaseLoc=\"/Doc_0/Pages/Page_0/Content.xml\"/></ofd:Pages>");
    // The new list lies in another folder, so the relative names of what it shares with the old
    // one are made absolute.
    root = replaced(root, "Pages/Page_1", "/Doc_0/Pages/Page_1");
    root = replaced(root, "Pages/Page_2", "/Doc_0/Pages/Page_2");
    root = replaced(root, ">PublicRes.xml", ">/Doc_0/PublicRes.xml");
    apply(&parts,
        { { "Other/Document.xml", "", root }, { "Other/Page.xml", "", replaced(page, "甲方", "乙方") },
            { "OFD.xml", "Doc_0/Document.xml", "Other/Document.xml" } });
    Signed changed(writeFile("other.ofd", zipOf(parts)));
    EXPECT_EQ(changed.verify(provider), "203");
    // The middle of the seal on the new first page, where the mark has to stand in place of the
    // picture.
    EXPECT_EQ(colorAt(changed, 1, 125, 109), "900");
}
