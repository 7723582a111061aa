/*
 * Checks how the engine rewrites the drawings of a PDF so that others see what the signer saw. One
 * helper sends a single drawing through the clearing and returns what was written, which a table
 * compares word by word. Other tests build a file, look at a colour, sign, save and open the
 * result again. A drawing in doubt is mended before the first seal; a file that somebody has
 * signed keeps its doubt and takes no further signature. Where objects of a small PDF are replaced
 * by number, 3 is the page and 4 its drawing.
 */
#include "engine/pdf/clear_drawings.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/signed_pdf.h"

#include <filesystem>
#include <sstream>

// Splits the text at white space, line breaks included, and joins the words with one blank each.
// So an expected drawing fits on one line, however the engine breaks its own. Blanks within a
// string of the drawing shrink as well.
static std::string withoutBlanks(const std::string &text)
{
    std::istringstream words(text);
    std::string all;
    for (std::string word; words >> word;)
        all += (all.empty() ? "" : " ") + word;
    return all;
}

// What a page with this drawing says when it is sealed; it must look as before. Its form leaves a path open.
static std::string cleared(const std::string &drawing)
{
    const TestContext ctx;
    // The page offers two resources, the font F and the form X. Other names in the cases, such as
    // /C or /L, lead to nothing.
    const std::string page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font"
                             "/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</X 5 0 R>>>>>>",
                      form = pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 600 900]", "0 0 m 90 9 l W"),
                      path = writeFile("drawing.pdf",
                          revisedPdf(readFile(PdfFile({ "1 1 1 rg" }, 210, 297).name),
                              { { 3, page }, { 4, pdfStream("", drawing) }, { 5, form } })),
                      after = testFolder() + "/after.pdf";
    pdf_document *pdf = pdf_open_document(ctx, path.c_str());
    kw_pdf_page_looks looks;
    kw_pdf_clear_drawings(ctx, pdf, &looks);
    EXPECT_TRUE(kw_pdf_has_clear_drawings(ctx, pdf)) << drawing;
    fz_buffer *bytes = pdf_load_stream(
        ctx, pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Contents)));
    const std::string text(reinterpret_cast<char *>(bytes->data), bytes->len);
    fz_drop_buffer(ctx, bytes);
    pdf_save_document(ctx, pdf, after.c_str(), nullptr);
    pdf_drop_document(ctx, pdf);
    // The saved file is opened anew, so that the looks noted during the clearing are compared with
    // what a reader of the file gets, not with objects still in memory.
    pdf = pdf_open_document(ctx, after.c_str());
    EXPECT_EQ(looks.size(), 1U) << drawing; // for its form
    EXPECT_EQ(kw_pdf_find_changed_look(ctx, pdf, looks), 0) << drawing << "\n" << text;
    pdf_drop_document(ctx, pdf);
    // A drawing that came back byte for byte is returned as it is, since withoutBlanks would turn
    // the carriage return that ends a comment into a blank. What was rewritten is evened out
    // first.
    return text == drawing ? text : withoutBlanks(text);
}

TEST(ClearDrawings, SayWhatWasSeen)
{
    // The palette in the case for this picture is <ff000040ff00>. Its pixel has index 1, the
    // second colour, so 40ff00 itself must be written as the data.
    const std::string box = " 0 0 99 99 re f", begin = "BT 1 0 0 1 0 0 Tm ",
                      picture = "BI /W 1 /H 1 /BPC 8 /CS/RGB /D[0 1 0 1 0 1] /F/AHx ID 40ff00> EI";
    // An empty second text asks for the drawing back as it was. Surplus operands lose their first
    // ones, so 0 1 0 0 rg becomes 1 0 0 rg, and missing ones become zeros, so 1 RG becomes 1 0 0
    // RG. Values are brought into their range: 9 J becomes 2 J, 1.5 Tr becomes 1 Tr, and a width
    // of -9 becomes 9. In <6x1> the x counts as 0, and so does the missing last digit, which gives
    // <6010>.
    const struct {
        std::string drawing, written; // the same when it is proper
    } cases[] = {
        { "q 1 0 0 RG .5 -2. m 9 9 l S BT /F 9 Tf (endstream \\) (Q)) Tj [(a) -1 <6 2>] TJ ET % x\rQ", "" },
        { "/P <</MCID 0/A[1 (b)]/B<</C/D>>/E 5 0 R>> BDC /P /N DP /C gs [1 2]0 d EMC n", "" },
        { "BI /W 9/H 1/BPC 8/CS/G ID endstream EI BX 1 foo EX 9 9 m 1 g 99 9 l S", "" },
        { "1 g endstream 0 g" + box, "1 g" },
        { "1 g 9 endobj 0 g ] } 1 true .5 g" + box, "1 g 0 g .5 g" + box },
        { "0 1 0 0 rg 1 RG" + box, "1 0 0 rg 1 0 0 RG" + box }, // what stands right before it
        { "--1 0.0-3 m 9 9 l S 1.2.3 0 g", "-1 0 m 9 9 l S 0 g" },
        { "/DeviceRGB cs 1 sc" + box + " .5 .5 .5 .5 sc", "/DeviceRGB cs 1 0 0 scn" + box + " .5 .5 .5 scn" },
        { "/F 9 Tf BT (a) (b) Tj <6x1> Tj", "/F 9 Tf " + begin + "(b) Tj <6010> Tj ET" },
        { "/F 9 Tf BT [(a) --1 Tc <62> /F 9 Tf [(c)] null (d)] TJ ET",
            "/F 9 Tf " + begin + "[(a)-1(b)9(d)] TJ ET" },
        { "/F 9 Tf BT 9 9 Td q (a) Tj Q 9 0 Td (b) Tj ET ET",
            "/F 9 Tf q BT 1 0 0 1 9 9 Tm (a) Tj ET Q BT 1 0 0 1 18 9 Tm (b) Tj ET" },
        { "Q W n 9 9 30 30 re Q W 1 g n" + box, "1 g 9 9 30 30 re W n" + box },
        { "W 9 9 30 30 re n" + box, "" },
        { "9 9 m 1 0 0 1 5 5 cm 40 9 l S 5 5 m 0 g", "1 0 0 1 5 5 cm 9 9 m 40 9 l S 0 g 5 5 m n" },
        { "-9 w 1.5 Tr 9 J 9 9 m 99 99 l S", "9 w 1 Tr 2 J 9 9 m 99 99 l S" },
        { "/X Do 50 9 m 50 99 l S /X Do" + box, "" }, // its path goes on nowhere
        { "BI /W 1/H 1/BPC 8/CS[/I/RGB 1<ff000040ff00>]ID \1 EI 9", picture },
        { "BI /W 1/H 1/BPC 8/CS/G ID \1 EI/OC /L BDC 9 w", "" },
        { "EX 1 foo" + box, "0 0 99 99 re f" },
        { "BX 0 g endstream 1 g", "0 g" },
    };
    // A q within BT splits the text into blocks of their own. Q does not bring back the text
    // position, so 9 0 Td after 9 9 Td leads to 18 9. A cm amid a path moves before it, as it
    // holds for the whole path once that is painted. A bare endstream ends the drawing, while
    // endobj goes alone and what follows it stays.
    for (const auto &each : cases)
        EXPECT_EQ(cleared(each.drawing), each.written.empty() ? each.drawing : each.written) << each.drawing;
    std::string thousand = "1 g";
    for (int i = 0; i < 1000; ++i)
        thousand += " x";
    EXPECT_EQ(cleared(thousand + " 0 g"), "1 g") << "MuPDF shows no more of it";
}

// The page paints red once it has drawn something that leaves its own path behind.
TEST(ClearDrawings, EndWithTheirPaths)
{
    // The letter a, number 97, is a drawing of its own in object 6. So the same path is left
    // behind once by a form and once by a letter.
    const std::string font
        = "<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/FirstChar 97"
          "/LastChar 97/Widths[9]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>>",
        page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>/Font<</F "
               "7 0 R>>>>>>",
        original = readFile(PdfFile({ "1 1 1 rg" }, 210, 297).name);
    // The point 50, 50 lies outside of the small square and inside the large one. If the large
    // path stayed behind, the red fill of the small one would take it along, and the point would
    // not be white. After a W left behind, the large square must still be painted whole.
    for (const std::string drawn : { "/X Do", "BT /F 1 Tf (a) Tj ET" })
        for (const auto &[left, painted, color] : { std::tuple{ "0 0 600 900 re", "0 0 9 9 re f", "999" },
                 { "0 0 9 9 re W", "0 0 600 900 re f", "900" }, { "W", "0 0 600 900 re f", "900" } }) {
            Signed document(writeFile("left.pdf",
                revisedPdf(original,
                    { { 3, page }, { 4, pdfStream("", drawn + " 1 0 0 rg " + painted) },
                        { 5, pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 600 900]", left) },
                        { 6, pdfStream("", std::string("9 0 d0 ") + left) }, { 7, font } })));
            EXPECT_EQ(colorAt(document, 1, 50, 50), color) << drawn << ": " << left;
        }
}

// MuPDF knows 127 bytes of a name: so many stand in the drawing, and in the resources.
TEST(ClearDrawings, HaveTheNamesOfTheirResources)
{
    TestProvider provider;
    const std::string known = "/" + std::string(127, 'n'), name = known + "ame",
                      page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<<" + name
        + " 5 0 R>>>>>>";
    Signed document(writeFile("names.pdf",
        revisedPdf(readFile(PdfFile({ "1 1 1 rg" }, 210, 297).name),
            { { 3, page }, { 4, pdfStream("", name + " Do") },
                { 5,
                    pdfStream(
                        "/Type/XObject/Subtype/Form/BBox[0 0 600 900]", "1 0 0 rg 0 0 600 900 re f") } })));
    ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
    const TestContext ctx;
    const std::string sealed = document.save("sealed.pdf");
    pdf_document *pdf = pdf_open_document(ctx, sealed.c_str());
    const std::string drawing = textOf(
        ctx, pdf_load_stream(ctx, pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, 0), PDF_NAME(Contents))));
    pdf_drop_document(ctx, pdf);
    EXPECT_EQ(withoutBlanks(drawing), known + " Do");
    EXPECT_NE(readFile(sealed).find(known + " 5 0 R"), std::string::npos);
    // The long name is gone from the whole file, so signing wrote the file anew here and did not
    // just put the change behind the old bytes.
    EXPECT_EQ(readFile(sealed).find(name), std::string::npos);
}

static bool isClear(const std::string &path)
{
    const TestContext ctx;
    pdf_document *pdf = pdf_open_document(ctx, path.c_str());
    const bool clear = kw_pdf_has_clear_drawings(ctx, pdf);
    pdf_drop_document(ctx, pdf);
    return clear;
}

// The signer sees green, wherever it is drawn; others would see red.
TEST(ClearDrawings, AreMendedBeforeTheFirstSeal)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // Green comes first, then endstream, then red over the same area. The first 36 characters end
    // right behind endstream and its blank, so the case of two parts has the word in one stream
    // and the red in the other. The text for the page lacks its closing >>, which the cases add
    // after entries of their own.
    const std::string two = "0 1 0 rg 0 0 600 900 re f endstream 1 0 0 rg 0 0 600 900 re f",
                      page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R",
                      form = "/Type/XObject/Subtype/Form/BBox[0 0 600 900]",
                      picture = "/Subtype/Image/Width 9/Height 9/BitsPerComponent 8/ColorSpace/DeviceGray"
                                "/BBox[0 0 600 900]";
    // Some of these streams say that they are images, yet are used as a letter, a comment or a
    // pattern. What counts is the use: taken at their word, they would be passed over as mere
    // data.
    const struct {
        const char *what;
        std::map<int, std::string> objects;
    } cases[] = {
        { "the page", { { 4, pdfStream("", two) } } },
        { "its parts",
            { { 3, "<</Type/Page/Parent 2 0 R/Contents[4 0 R 5 0 R]>>" },
                { 4, pdfStream("", two.substr(0, 36)) }, { 5, pdfStream("", two.substr(36)) } } },
        { "a form",
            { { 3, page + "/Resources<</XObject<</X 5 0 R>>>>>>" }, { 4, pdfStream("", "/X Do") },
                { 5, pdfStream(form, two) } } },
        { "a letter that calls itself a picture",
            { { 3, page + "/Resources<</Font<</F 5 0 R>>>>>>" }, { 4, pdfStream("", "BT /F 1 Tf (a) Tj ET") },
                { 5,
                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 600 900]/FontMatrix[1 0 0 1 0 0]/FirstChar "
                    "97/LastChar 97/Widths[600]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>>" },
                { 6, pdfStream("/Subtype/Image", "600 0 d0 " + two) } } },
        { "a comment",
            { { 3, page + "/Annots[5 0 R]>>" }, { 4, pdfStream("", "") },
                { 5, "<</Type/Annot/Subtype/Stamp/F 4/Rect[0 0 600 900]/AP<</N 6 0 R>>>>" },
                { 6, pdfStream(form, two) } } },
        { "a comment that calls itself a picture",
            { { 3, page + "/Annots[5 0 R]>>" }, { 4, pdfStream("", "") },
                { 5, "<</Type/Annot/Subtype/Stamp/F 4/Rect[0 0 600 900]/AP<</N 6 0 R>>>>" },
                { 6, pdfStream(picture, two) } } },
        { "a pattern that calls itself a picture",
            { { 3, page + "/Resources<</Pattern<</P 5 0 R>>>>>>" },
                { 4, pdfStream("", "/Pattern cs /P scn 0 0 600 900 re f") },
                { 5,
                    pdfStream(picture
                            + "/PatternType 1/PaintType 1/TilingType 1"
                              "/XStep 600/YStep 900/Resources<<>>",
                        two) } } },
    };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    // The file is in doubt but shows green before anybody signs, so green in the sealed file is
    // what the signer saw. The second signature at the end shows that the sealed file raises no
    // doubt itself.
    for (const auto &each : cases) {
        const std::string path = writeFile("two.pdf", revisedPdf(readFile(file.name), each.objects));
        EXPECT_FALSE(isClear(path)) << each.what;
        Signed document(path);
        EXPECT_EQ(colorAt(document, 1, 50, 50), "090") << each.what;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << each.what << document.message();
        Signed sealed(document.save("sealed.pdf"));
        EXPECT_TRUE(isClear(testFolder() + "/sealed.pdf")) << each.what;
        EXPECT_EQ(colorAt(sealed, 1, 50, 50), "090") << each.what;
        EXPECT_EQ(sealed.verify(provider), "0") << each.what;
        ASSERT_EQ(sealed.sign(provider), KWPW_OK) << each.what << sealed.message();
    }
}

TEST(ClearDrawings, OtherDataMaySayWhatItLikes)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    // Nine grey pixels of one byte each take exactly the nine letters of endstream, so here the
    // word is proper picture data.
    const std::string picture
        = pdfStream("/Subtype/Image/Width 9/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "endstream"),
        original = revisedPdf(readFile(file.name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>" },
                { 4, pdfStream("", "q 99 0 0 99 0 0 cm /I Do Q") }, { 5, picture } });
    Signed document(writeFile("picture.pdf", original));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    // The sealed file must begin with all bytes of the original: nothing was mended, and the
    // signature was only added behind them.
    EXPECT_EQ(readFile(document.save("sealed.pdf")).compare(0, original.size(), original), 0);
    EXPECT_EQ(document.verify(provider), "0");
}

// Then nobody may mend it.
TEST(ClearDrawings, LeaveADoubtWhereSomebodyHasSigned)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string folder = testFolder() + "/other";
    std::filesystem::create_directory(folder);
    const std::string command = "cd " + folder
        + " && openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /O=House 2>log";
    ASSERT_EQ(system(command.c_str()), 0);
    // Of these, just the bare endstream leaves a doubt. Within a string it is text, and surplus
    // operands, a Q without its q or a stray endobj do not change the verdict.
    const std::pair<const char *, const char *> cases[] = { { "1 g", "0" }, { "(endstream) Tj", "0" },
        { "1 0 0 0 g Q", "0" }, { "1 g endstream 0 g", "partly" }, { "1 g endobj 0 g", "0" } };
    for (const auto &[drawing, codes] : cases) {
        const std::string stamp = pdfStream( // and its own looks
            "/Type/Annot/Subtype/Stamp/Rect[60 60 70 70]/BBox[0 0 9 9]/AP<</N 6 0 R>>", drawing);
        Signed document(writeFile(
            "signed.pdf", signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr), stamp)));
        EXPECT_EQ(document.verify(provider), codes) << drawing;
        // Signing must work exactly where the verdict is 0.
        EXPECT_EQ(document.sign(provider) == KWPW_OK, std::string(codes) == "0") << drawing;
    }
    // What asks for a name that is cut off elsewhere finds nothing any more.
    for (const size_t length : { 127, 128 }) {
        Signed document(writeFile("signed.pdf",
            signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr),
                "<</" + std::string(length, 'a') + " 1>>")));
        EXPECT_EQ(document.verify(provider), "0");
        // Both files still verify, but a name of 128 letters is one longer than MuPDF knows, and
        // the next signature is refused.
        EXPECT_EQ(document.sign(provider) == KWPW_OK, length == 127);
    }
}
