// A document that was changed under its seal, and every road on which its pages leave the program.
#include "crypto/digest.h"
#include "engine/ofd/sign/signatures.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"

#include <fstream>
#include <functional>
#include <sstream>

namespace {

const float point = 25.4f / 72; // in mm

std::string bytesOf(const std::string &path)
{
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

// The same file with a later revision, in which the first page has another colour.
std::string repainted(const std::string &file)
{
    // Fills the lowest 100 points of the page, about 35 mm, far below the seal, so a changed
    // colour at the seal's middle cannot come from this paint.
    return revisedPdf(file, { { 4, pdfStream("", "0 1 1 rg 0 0 9999 100 re f") } });
}

// Sealed on its first page, with the middle at 125, 109 mm.
std::string falsified(const std::string &kind)
{
    TestProvider provider;
    const PdfFile pdf({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    Signed document(kind == "ofd" ? threePages().file() : pdf.name);
    EXPECT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
    // The honest file stays in the test folder as good.ofd or good.pdf. Tests below read it, so
    // they must call this function first.
    const std::string path = document.save("good." + kind);
    if (kind == "pdf")
        return writeFile("false.pdf", repainted(bytesOf(path)));
    PackageParts parts = partsOf(path);
    std::string &page = partOf(parts, "Doc_0/Pages/Page_0/Content.xml");
    // The signature is left as it was, so it no longer fits the page.
    page = replaced(page, "甲方", "乙方");
    return writeFile("false.ofd", zipOf(parts));
}

// Opens the file afresh. 900, red, is a seal struck out; 090, green, is the seal as it was made;
// 999 is bare paper.
std::string middle(const std::string &path, int page = 1) { return colorAt(Signed(path), page, 125, 109); }

} // namespace

// Each lambda takes the false document out on another road and gives the colour at the seal's
// middle in what arrives, so all roads are held to the same answer.
TEST(StruckSeals, LeaveTheProgramStruckOut)
{
    const unsigned forPaper = 0x10f;
    const std::string out = testFolder() + "/out.";
    const PdfFile empty({ "1 1 1 rg" }, 210, 297);
    for (const std::string kind : { "ofd", "pdf" }) {
        const std::string source = falsified(kind), other = kind == "ofd" ? "pdf" : "ofd";
        const auto convert = [&](const std::string &to, const char *pages) {
            EXPECT_EQ(
                kwpw_document_convert_file(source.c_str(), (out + to).c_str(), "", to.c_str(), 1, pages, 0),
                KWPW_OK);
            return middle(out + to);
        };
        const auto join = [&](const std::string &to) {
            // The length counts the null that ends the one name in the list.
            EXPECT_EQ(kwpw_document_convert_files(
                          (out + to).c_str(), to.c_str(), "", source.c_str(), int(source.size() + 1)),
                KWPW_OK);
            return middle(out + to);
        };
        // The page is looked at in the open target, without saving it.
        const auto insert = [&](const std::string &into) {
            Signed target(into);
            EXPECT_EQ(kwpw_insert_page_from_file(target, source.c_str(), "1", 1), KWPW_OK);
            return colorAt(target, 1, 125, 109);
        };
        const auto print = [&] {
            Signed document(source);
            // The seals are judged first, since the pixmap is made from this open document as it
            // then stands.
            EXPECT_EQ(kwpw_judge_seals(document, false), KWPW_OK);
            kwpw_pixmap *pixels = kwpw_get_page_print_pixmap(
                document, 1, 0, nullptr, forPaper, 96, 96, 100, nullptr, 0);
            EXPECT_EQ(kwpw_pixmap_save_png(document, pixels, (out + "png").c_str()), KWPW_OK);
            kwpw_drop_pixmap(document, pixels);
            return middle(out + "png");
        };
        const auto sheet = [&] {
            Signed document(source);
            EXPECT_EQ(kwpw_judge_seals(document, false), KWPW_OK);
            // The page is measured in pixels at 96 dpi, 210 mm being 794, and the place on the
            // sheet in points, 210 / point = 595.
            const float page[4] = { 0, 0, 794, 1123 }, place[4] = { 0, 0, 210 / point, 297 / point };
            kwpw_sheets *sheets = kwpw_new_sheets(document, (out + "pdf").c_str());
            EXPECT_EQ(kwpw_sheets_begin(sheets, place[2], place[3]), KWPW_OK);
            EXPECT_EQ(kwpw_sheets_add_page(sheets, 1, 0, page, place, forPaper, 300), KWPW_OK);
            EXPECT_EQ(kwpw_sheets_end(sheets, true), KWPW_OK);
            return middle(out + "pdf");
        };
        const auto split = [&](const char *pages) {
            EXPECT_EQ(kwpw_split_document(source.c_str(), (out + kind).c_str(), "", pages), KWPW_OK);
            Signed document(out + kind);
            EXPECT_EQ(kwpw_judge_seals(document, false), KWPW_OK); // where the signature is still there
            return colorAt(document, 1, 125, 109);
        };
        EXPECT_EQ(split("1"), "900") << kind;
        EXPECT_EQ(split("all"), "900") << kind;
        EXPECT_EQ(convert(other, "1"), "900") << kind;
        EXPECT_EQ(convert("png", "1"), "900") << kind;
        EXPECT_EQ(join("pdf"), "900") << kind;
        EXPECT_EQ(join("ofd"), "900") << kind;
        EXPECT_EQ(insert(empty.name), "900") << kind;
        EXPECT_EQ(insert(threePages().file()), "900") << kind;
        EXPECT_EQ(print(), "900") << kind;
        EXPECT_EQ(sheet(), "900") << kind;

        // What is good stays so.
        EXPECT_EQ(kwpw_document_convert_file((testFolder() + "/good." + kind).c_str(), (out + other).c_str(),
                      "", other.c_str(), 1, "1", 0),
            KWPW_OK);
        // Shows that the red above comes from the change and not from converting.
        EXPECT_EQ(middle(out + other), "090") << kind;
    }
}

// Whoever cannot read the signature sees what was changed since.
TEST(StruckSeals, AnUnknownFormatHidesNoChange)
{
    // falsified also leaves good.pdf, which the last check reads.
    const std::string out = testFolder() + "/unknown.ofd", source = falsified("pdf");
    const auto shown = [&](const std::string &file) {
        // Both names have the same length, so no offset in the file moves.
        const std::string path = writeFile("unknown.pdf", replaced(file, "/GM.sm2seal", "/GM.sm2what"));
        EXPECT_EQ(kwpw_document_convert_file(path.c_str(), out.c_str(), "", "ofd", 1, "1", 0), KWPW_OK);
        return middle(out);
    };
    // The change behind the signature tells the two files apart: with it the seal is struck out,
    // without it the seal stays as it is.
    EXPECT_EQ(shown(bytesOf(source)), "900");
    EXPECT_EQ(shown(bytesOf(testFolder() + "/good.pdf")), "090");
}

// Nothing is left there that its signature fits.
TEST(StruckSeals, PartsOfASignedPackageHaveNoSignature)
{
    const std::string part = testFolder() + "/part.ofd";
    // Called for the good.ofd it leaves; the false one is not used.
    falsified("ofd");
    ASSERT_EQ(kwpw_split_document((testFolder() + "/good.ofd").c_str(), part.c_str(), "", "1-2"), KWPW_OK);
    const Signed document(part);
    EXPECT_EQ(kwpw_get_sign_list(document), nullptr);
    EXPECT_EQ(kwpw_count_unlisted_signatures(document), 0);
    // The seal is still painted, though nothing signs it any more. Page 2 is empty at that place.
    EXPECT_EQ(colorAt(document, 1, 125, 109), "090");
    EXPECT_EQ(colorAt(document, 2, 125, 109), "999");
}

TEST(StruckSeals, StayStruckOutInGray)
{
    const std::string source = falsified("ofd"), out = testFolder() + "/gray.ofd";
    ASSERT_EQ(kwpw_convert_to_gray_seal(source.c_str(), out.c_str()), KWPW_OK);
    // A seal in gray would have three equal digits, so 900 shows that the strike kept its red.
    // Both ways are tried, from file to file and from an open document.
    EXPECT_EQ(middle(out), "900");
    ASSERT_EQ(kwpw_save_as_gray_seal(Signed(source), out.c_str()), KWPW_OK);
    EXPECT_EQ(middle(out), "900");

    // Nobody signs the list of seals: it may give a wrong one the number of a good one.
    TestProvider provider;
    Signed twice(source);
    // The false seal is number 1 and this good one 2. After the change below both are 1, and
    // looking up a verdict by number could hit the good one.
    ASSERT_EQ(twice.sign(provider, 2), KWPW_OK);
    PackageParts parts = partsOf(twice.save());
    std::string &list = partOf(parts, "Doc_0/Signatures.xml");
    list = replaced(list, "ID=\"2\"", "ID=\"1\"");
    ASSERT_EQ(kwpw_save_as_gray_seal(Signed(writeFile("twice.ofd", zipOf(parts))), out.c_str()), KWPW_OK);
    EXPECT_EQ(middle(out), "900");
}

TEST(SealPrinting, LeavesPdfSealsAwayOrMakesThemGray)
{
    TestProvider provider;
    const PdfFile pdf({ "1 1 1 rg" }, 210, 297);
    Signed document(pdf.name);
    ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
    const std::string out = testFolder() + "/sheet.pdf";
    const auto printed = [&](int status) { // as pixels, and on a sheet
        // The status is set anew on the same open document, so the last check below also shows
        // that gray and absence do not stick.
        EXPECT_EQ(kwpw_sign_set_print_status(document, kwpw_get_sign_list(document), status), KWPW_OK);
        const float page[4] = { 0, 0, 794, 1123 }, place[4] = { 0, 0, 210 / point, 297 / point };
        kwpw_sheets *sheets = kwpw_new_sheets(document, out.c_str());
        EXPECT_EQ(kwpw_sheets_begin(sheets, place[2], place[3]), KWPW_OK);
        EXPECT_EQ(kwpw_sheets_add_page(sheets, 1, 0, page, place, 0x10f, 300), KWPW_OK);
        EXPECT_EQ(kwpw_sheets_end(sheets, true), KWPW_OK);
        const std::string color = printedColorAt(document, 1, 125, 109);
        // Paper as pixels and paper as PDF must agree.
        EXPECT_EQ(middle(out), color) << status;
        return color;
    };
    EXPECT_EQ(printed(SEAL_NOT_PRINTED), "999");
    const std::string gray = printed(SEAL_PRINTED_GRAY);
    // Equal parts make a gray, and less than 9 rules out white, where the seal would be gone.
    EXPECT_TRUE(gray[0] == gray[1] && gray[1] == gray[2] && gray[0] < '9') << gray;
    EXPECT_EQ(printed(SEAL_PRINTED), "090");
}

// Nobody here knows the signer: that is no fault, but paper must not look better than the window.
TEST(StruckSeals, DoubtGoesAlongAsASmallMark)
{
    // Static, because the judge is handed over as a plain function pointer and its lambda can
    // capture nothing.
    static TestProvider *known;
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const auto isMarked = [](kwpw_document *document) { // in one of its lower corners
        // The seal runs from 105 to 145 mm across and from 89 to 129 mm down, so these two points
        // lie in its lower corners. A seal without a mark has the same colour in both; a mark in
        // one makes them differ.
        return printedColorAt(document, 1, 144, 125) != printedColorAt(document, 1, 106, 125);
    };
    const auto judge = [](kwpw_document *document, kwpw_sign *sign) {
        kwpw_verify_signature(document, *known, sign, 0);
    };
    const PdfFile pdf({ "1 1 1 rg" }, 210, 297);
    for (const std::string kind : { "ofd", "pdf" }) {
        Signed document(kind == "ofd" ? threePages().file() : pdf.name);
        ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
        const std::string source = document.save("unknown." + kind), out = testFolder() + "/doubt.";
        for (const bool isKnown : { false, true }) {
            known = &provider;
            // The + turns the lambda into a pointer, without which ?: finds no common type with
            // nullptr. With no judge set, the seal remains in doubt.
            kwpw_set_seal_judge(isKnown ? +judge : nullptr);
            for (const std::string to : { "ofd", "pdf", "png" }) {
                if (to == kind)
                    continue;
                EXPECT_EQ(
                    kwpw_document_convert_file(source.c_str(), (out + to).c_str(), "", to.c_str(), 1, "1", 0),
                    KWPW_OK);
                EXPECT_EQ(middle(out + to), "090") << kind << to;
                EXPECT_EQ(isMarked(Signed(out + to)), !isKnown) << kind << to;
            }
            Signed printed(source);
            EXPECT_EQ(kwpw_judge_seals(printed, true), KWPW_OK);
            EXPECT_EQ(isMarked(printed), !isKnown) << kind;
        }
        // The mark grows no darker, and goes with the doubt.
        Signed open(source);
        kwpw_set_seal_judge(nullptr);
        ASSERT_EQ(kwpw_judge_seals(open, true), KWPW_OK);
        const std::string once = colorAt(open, 1, 144, 125);
        EXPECT_NE(once, "090") << kind;
        // Rendering twice must not paint the mark twice.
        EXPECT_EQ(colorAt(open, 1, 144, 125), once) << kind;
        kwpw_set_seal_judge(+judge);
        // Judging again on the same open document takes the mark away once the signer is known.
        ASSERT_EQ(kwpw_judge_seals(open, true), KWPW_OK);
        EXPECT_EQ(colorAt(open, 1, 144, 125), "090") << kind;
        // The judge stays set beyond this scope and must not be called when provider is gone; the
        // next kind also starts without it.
        kwpw_set_seal_judge(nullptr);
        if (kind == "ofd") {
            // No judge is set here, so the doubt has to go along into the gray copy.
            ASSERT_EQ(kwpw_convert_to_gray_seal(source.c_str(), (out + kind).c_str()), KWPW_OK);
            EXPECT_TRUE(isMarked(Signed(out + kind)));
        }
    }
}

// As other programs seal: annotations may come later.
static void leaveAnnotationsOpen(const TestProvider &provider, const std::string &path)
{
    PackageParts parts = partsOf(path);
    std::string &xml = partOf(parts, place + std::string("Signature.xml"));
    // Without that reference erase throws, because begin is npos.
    const size_t begin = xml.find("<ofd:Reference FileRef=\"/Doc_0/Annotations.xml"),
                 end = xml.find("</ofd:Reference>", begin);
    // 16 is the length of the closing tag, which goes too.
    xml.erase(begin, end + 16 - begin);
    // The digest is taken after the cut: the value must fit the shortened Signature.xml, or the
    // seal would be false for another reason than the one under test.
    partOf(parts, place + std::string("SignedValue.dat")) = signedValue(
        4, provider.seal, provider.signer, digest_of("SM3", der_from(xml)), "");
    // writeFile takes the name without its folder, so the file has to lie in the test folder to be
    // replaced.
    writeFile(path.substr(path.rfind('/') + 1), zipOf(parts));
}

// Whoever has masked a sealed document and saved it hears of the masks, and copies show the seal as it is.
// What calls itself a mask and paints something is a change like any other.
TEST(StruckSeals, MasksLeaveHonestSealsAsTheyAre)
{
    static TestProvider *known;
    TestProvider provider;
    known = &provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    kwpw_set_seal_judge(
        [](kwpw_document *document, kwpw_sign *sign) { kwpw_verify_signature(document, *known, sign, 0); });
    const PdfFile pdf({ "1 1 1 rg" }, 210, 297);
    // Names Annotations.xml before the sealing, so that the signature has the reference that
    // leaveAnnotationsOpen cuts out.
    PackageBuilder package = threePages();
    package.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    for (const std::string kind : { "ofd", "pdf" })
        for (const int mask : { KWPW_ANNOT_SCREEN_MASK, KWPW_ANNOT_PAPER_MASK, KWPW_ANNOT_RECTANGLE_DS })
            for (const bool says : { false, true }) {
                const std::string name = kind + std::to_string(mask) + (says ? " says" : ""),
                                  out = testFolder() + "/copy." + (kind == "ofd" ? "pdf" : "ofd");
                Signed document(kind == "ofd" ? package.file() : pdf.name);
                ASSERT_EQ(document.sign(provider, 1, 0.5f, 0.3f), KWPW_OK);
                const std::string sealed = document.save("sealed." + kind);
                if (kind == "ofd")
                    leaveAnnotationsOpen(provider, sealed);
                Signed open(sealed);
                kwpw_page *page = kwpw_load_page(open, 1);
                kwpw_annot *annot = kwpw_page_create_annot(page, mask);
                // says picks black ink, so that the mask paints something; white leaves the white
                // page as it looks.
                const float side = 260, ink = says ? 0 : 1, colour[] = { ink, ink, ink, 1 };
                EXPECT_EQ(kwpw_annot_set_rect(annot, 0, 0, side, side), KWPW_OK);
                EXPECT_EQ(kwpw_annot_set_rectangle_path(annot, 0, 0, side, side), KWPW_OK);
                EXPECT_EQ(kwpw_annot_set_fill_color(annot, colour, 4), KWPW_OK);
                if (mask == KWPW_ANNOT_PAPER_MASK) {
                    EXPECT_EQ(kwpw_annot_set_invisible(annot), KWPW_OK);
                }
                EXPECT_EQ(kwpw_annot_notify(annot), KWPW_OK);
                kwpw_drop_page(page);
                Signed saved(open.save("masked." + kind));
                // The masks are reported whether honest or not. The verdict below then tells them
                // apart: white ones count as masked, black ones get another text.
                EXPECT_NE(saved.verify(provider), "0") << name;
                const std::string verdict = kwpw_sign_get_verdict(saved, kwpw_get_sign_list(saved));
                EXPECT_EQ(verdict == kw_verdict_text(MASKED), !says) << name << verdict;
                // The last three letters of out are the format.
                ASSERT_EQ(kwpw_document_convert_range(
                              saved, out.c_str(), out.substr(out.size() - 3).c_str(), 1, "1", 0),
                    KWPW_OK);
                Signed copy(out);
                // Corner and middle in one string: 090090 means neither a doubt mark nor a strike.
                // The + binds before the ==.
                EXPECT_EQ(colorAt(copy, 1, 144, 125) + colorAt(copy, 1, 125, 109) == "090090", !says) << name;
            }
    // The judge refers to provider, which ends here.
    kwpw_set_seal_judge(nullptr);
}
