// PDF documents that somebody prepares before another one signs them in good faith, and what others may do
// with them afterwards.
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/signed_pdf.h"

#include "engine/fitz/pdf_walk.h"

#include <algorithm>
#include <cstring>

namespace {

using Objects = std::map<int, std::string>;

// The page has no MediaBox of its own, so its size comes from object 2, the parent that is written
// in here. `entries` follows "R" without a blank and must therefore begin with a slash, as in
// "/Resources<<>>".
std::string page(const std::string &entries) { return "<</Type/Page/Parent 2 0 R" + entries + ">>"; }
// Makes a form XObject to be drawn by Do or used as an annotation's look. Without a Resources
// entry in `entries` it has none of its own, which the rows about fonts on the page and about
// missing resources depend on.
std::string picture(const std::string &operators, const std::string &entries = "")
{
    // The box of 600 by 900 is a little larger than the page of 595 by 842 points, so green and
    // red, which fill just that area, cover the page to its edges.
    return pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 600 900]" + entries, operators);
}
// black leaves a square from 100 to 300 in both directions, so a white sheet above it changes what
// is seen. ownPage names content 6, the second page's own. longName is a slash and 127 letters; a
// row adds "a" or "b", and the two names then differ in nothing but their 128th letter.
const std::string green = "0 1 0 rg 0 0 600 900 re f", red = "1 0 0 rg 0 0 600 900 re f",
                  black = "0 g 100 100 200 200 re f", white = "1 g 0 0 600 900 re f",
                  font = "<</Type/Font/Subtype/Type1/BaseFont/Symbol>>",
                  ownPage = "/Resources<<>>/Contents 6 0 R", longName = "/" + std::string(127, 'a');

} // namespace

// Two pages, of which the first gets the seal.
TEST(PreparedPdf, ShowsForEverWhatWasSealed)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // This file has six objects: 1 is the catalog, 2 the page tree, 3 and 4 the first page with
    // its content, 5 and 6 the second. The rows replace them by number. The size is in millimetres
    // and gives 595.276 by 841.890 points.
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    // `kids` is left open on purpose: each row that uses it adds its own Kids array and the
    // closing brackets. Its MediaBox has to be there, because the pages that page() makes carry no
    // size.
    const std::string original = readFile(file.name), kids = "<</Type/Pages/Count 2/MediaBox[0 0 595 842]";
    // The form's template is object 7 and its data object 8. Two rows begin with the same three
    // objects, and then one changes the data and the other the template, so each part is tested by
    // itself.
    const std::string otherForm = "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[]/XFA[(template)7 0 R"
                                  "(datasets)8 0 R]>>>>";
    // A row is the life of a document in two steps: `before` is written over the plain file and
    // sealed, then `after` is written over the sealed file. Most tricks sit in object 5 or 6, the
    // second page, while the seal goes on the first. A new row needs both answers, that at once
    // and that after the change.
    const struct {
        const char *what;
        // New objects here have the numbers 7 to 9, and those that come after the seal have 90 and
        // 91, so nothing that signing adds in between is likely to meet them. An empty list leaves
        // the plain file's objects as they are.
        Objects before;
        std::string sealed; // the answer at once
        Objects after;      // as a rule; "+" adds entries to what the object has by then
        // There is one answer for each signature, with blanks between them. "305 partly" has two
        // because that row's later revision fills the field of object 7 with a signature of its
        // own, beside the seal.
        std::string codes;
    } cases[] = {
        { "a page that is another one's resources",
            { { 3, page("/Resources<<>>/Contents 4 0 R/XObject<</X 7 0 R>>") },
                { 5, page("/Resources 3 0 R/Contents 6 0 R") }, { 6, pdfStream("", "/X Do") },
                { 7, picture(green) }, { 8, picture(red) } },
            "0", { { 3, "+/XObject<</X 8 0 R>>" } }, "2" },
        { "a page without a number",
            { { 2, kids + "/Kids[3 0 R " + page(ownPage) + "]>>" }, { 7, pdfStream("", red) } }, "0",
            { { 2, kids + "/Kids[3 0 R " + page("/Resources<<>>/Contents 7 0 R") + "]>>" } }, "2" },
        { "a place for a signature that lies over text",
            { { 5, page(ownPage + "/Annots[7 0 R]") }, { 6, pdfStream("", black) },
                { 7, "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/F 4/Rect[0 0 595 842]/AP<</N 8 0 R>>>>" },
                { 8, picture(white) } },
            "0",
            { { 7, "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/F 4/Rect[0 0 0 0]/V 90 0 R>>" },
                { 90, "<</Type/Sig/SubFilter/none/Contents<30>>>" } },
            "305 partly" },
        { "what a page does not inherit",
            { { 2, kids + "/Contents 7 0 R/Kids[3 0 R 5 0 R]>>" }, { 5, page("/Resources<<>>") },
                { 7, pdfStream("", red) } },
            "0", { { 5, page("/Resources<<>>/Contents 7 0 R") } }, "2" },
        { "content that only some programs find", {}, "0", { { 5, page("/Resources<<>>/Contents 6 7 R") } },
            "partly" },
        { "a font that a drawing waits for",
            { { 5, page("/Resources<</Font 7 0 R>>/Contents 6 0 R") }, { 7, "<</A 8 0 R>>" }, { 8, font },
                { 6, pdfStream("", "BT /#42 99 Tf 99 99 Td (9) Tj ET") } },
            "0", { { 7, "<</A 8 0 R/B 8 0 R>>" } }, "0" }, // it was drawn anew, without it
        { "a letter that a text waits for",
            { { 5, page("/Resources<</Font<</A 7 0 R>>>>/Contents 6 0 R") },
                { 6, pdfStream("", "BT /A 99 Tf 99 99 Td (ab) Tj ET") },
                { 7,
                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97"
                    "/LastChar 98/Widths[1 1]/Encoding<</Differences[97/a/b]>>/CharProcs 8 0 R>>" },
                { 8, "<</a 9 0 R>>" }, { 9, pdfStream("", "1 0 d0 0 0 1 1 re f") } },
            "0", { { 8, "<</a 9 0 R/b 9 0 R>>" } }, "2" },
        { "a picture that a field waits for",
            { { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[7 0 R]>>>>" },
                { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/Rect[9 9 99 99]/AP<</N 8 0 R>>>>" },
                { 8, picture("/New Do", "/Resources 9 0 R") }, { 9, "<<>>" } },
            "0", { { 9, "<</XObject<</New 90 0 R>>>>" }, { 90, picture(red) } }, "0" },
        { "a flag with a fraction, which hides the stamp elsewhere",
            { { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/Stamp/F 4/Rect[9 9 99 99]/AP<</N 8 0 R>>>>" },
                { 8, picture(green) } },
            "0", { { 7, "<</Type/Annot/Subtype/Stamp/F 4.4/Rect[9 9 99 99]/AP<</N 8 0 R>>>>" } }, "2" },
        { "a box that is far away by 32 bits, and so at its place for whom counts no further",
            { { 5, page("/Resources<</XObject<</X 7 0 R>>>>/Contents 6 0 R") }, { 6, pdfStream("", "/X Do") },
                { 7, picture(green) } },
            "0", { { 7, pdfStream("/Type/XObject/Subtype/Form/BBox[4294967296 0 4294967896 900]", green) } },
            "2" },
        { "a number that others take for none",
            { { 5, page("/Resources<</XObject<</X 7 0 R>>>>/Contents 6 0 R") }, { 6, pdfStream("", "/X Do") },
                { 7, picture(green) } },
            "0", { { 7, pdfStream("/Type/XObject/Subtype/Form/BBox[0- 0 600 900]", green) } }, "partly" },
        { "a font for others",
            { { 5, page("/Resources<</Font 7 0 R>>/Contents 6 0 R") }, { 7, "<</A 8 0 R>>" }, { 8, font },
                { 6, pdfStream("", "BT /A 99 Tf 99 99 Td (9) Tj ET") } },
            "0", { { 7, "<</A 8 0 R/B 8 0 R>>" } }, "0" },
        { "a picture for others", { { 5, page("/Resources 7 0 R/Contents 6 0 R") }, { 7, "<<>>" } }, "0",
            { { 7, "<</XObject<</New 90 0 R>>>>" }, { 90, picture(red) } }, "0" },
        { "a picture that a drawing waits for",
            { { 5, page("/Resources 7 0 R/Contents 6 0 R") }, { 6, pdfStream("", "/New Do") },
                { 7, "<<>>" } },
            "0", { { 7, "<</XObject<</New 90 0 R>>>>" }, { 90, picture(red) } }, "0" },
        { "a picture under a name that is no code",
            { { 5, page("/Resources 7 0 R/Contents 6 0 R") }, { 6, pdfStream("", "0 0 9 9 re f /A#4G Do") },
                { 7, "<<>>" } },
            "0", { { 7, "<</XObject<</A#4G 90 0 R>>>>" }, { 90, picture(red) } },
            "0" }, // no page asks for it any more
        { "a place for a signature that has a ground", {}, "0",
            { { 5, page("/Resources<<>>/Contents 6 0 R/Annots[90 0 R]") },
                { 90, "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/F 4/Rect[0 0 595 842]/MK<</BG[1]>>>>" } },
            "partly" },
        { "a picture whose long name ends otherwise",
            { { 5, page("/Resources 7 0 R/Contents 6 0 R") }, { 6, pdfStream("", longName + "b Do") },
                { 7, "<</XObject<<" + longName + "a 8 0 R>>>>" }, { 8, picture(green) } },
            "0",
            { { 7, "<</XObject<<" + longName + "b 90 0 R" + longName + "a 8 0 R>>>>" },
                { 90, picture(red) } },
            "partly" },
        { "a drawing that finds no font on its page any more",
            { { 5, page("/Resources<</XObject<</X 7 0 R>>/Font<</A 8 0 R>>>>/Contents 6 0 R") },
                { 6, pdfStream("", "/X Do") }, { 7, picture("BT /A 99 Tf 99 99 Td (9) Tj ET") },
                { 8, font } },
            "0", { { 7, picture("BT /A 99 Tf 99 99 Td (9) Tj ET", "/Resources<<>>") } }, "2" },
        { "other colours", { { 5, page("/Resources 7 0 R/Contents 6 0 R") }, { 7, "<<>>" } }, "0",
            { { 7, "<</ColorSpace<</DefaultRGB[/CalRGB<</WhitePoint[1 1 1]/Gamma[9 9 9]>>]>>>>" } }, "2" },
        { "colours that a picture waits for",
            { { 5, page("/Resources 7 0 R/Contents 6 0 R") }, { 6, pdfStream("", "99 0 0 99 0 0 cm /I Do") },
                { 7, "<</XObject<</I 8 0 R>>>>" },
                { 8, pdfStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/Own", "9") } },
            "0", { { 7, "<</XObject<</I 8 0 R>>/ColorSpace<</Own/DeviceGray>>>>" } }, "0" },
        { "the font by which others would have drawn a note",
            { { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[]/DR<</Font<</H 8 0 R>>>>>>>>" },
                { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/FreeText/F 4/Rect[9 9 99 99]/Contents(1)/DA(/H 9 Tf)>>" },
                { 8, font } },
            "0", { { 8, "<</Type/Font/Subtype/Type1/BaseFont/Courier>>" } }, "0" },
        { "a field without its group's name",
            { { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[7 0 R]>>>>" },
                { 5, page(ownPage + "/Annots[8 0 R]") },
                { 7, "<</T(a)/FT/Tx/V(9)/DA(/Helv 9 Tf)/Kids[8 0 R]>>" },
                { 8, "<</Type/Annot/Subtype/Widget/F 4/Rect[9 9 99 99]/Parent 7 0 R>>" } },
            "0", { { 7, "<</FT/Tx/V(9)/DA(/Helv 9 Tf)/Kids[8 0 R]>>" } }, "2" },
        { "a size that is nothing, and so inherited", {}, "0", { { 5, page(ownPage + "/MediaBox null") } },
            "0" },
        { "more pages than there are", {}, "0",
            { { 2, replaced(pdfObject(original, 2), "Count 2", "Count 99") } }, "partly" },
        { "a name of a name", {}, "0", { { 1, "+/Lang 90 0 R" }, { 90, "91 0 R" }, { 91, "(zh)" } },
            "partly" },
        { "what describes the document", {}, "0",
            { { 1, "+/Lang(zh)/Version/2.0/Metadata 90 0 R/Outlines<</Count 0>>/Names<</Dests<<>>>>" },
                { 90, pdfStream("/Type/Metadata", "<x/>") } },
            "0" },
        { "what programs note for themselves and for the window", {}, "0",
            { { 1,
                  "+/PieceInfo<<>>/PageMode/UseOutlines/PageLayout/SinglePage/ViewerPreferences<</"
                  "HideMenubar "
                  "true>>" },
                { 5, "+/PieceInfo<<>>/Tabs/S" } },
            "0" },
        { "another part of each page for the window", {}, "0",
            { { 1, "+/ViewerPreferences<</ViewClip/MediaBox>>" } }, "partly" },
        { "a file", {}, "0",
            { { 1, "+/Names<</EmbeddedFiles<</Names[(a)<</F(a)/EF<</F 90 0 R>>>>]>>>>" },
                { 90, pdfStream("", "a") } },
            "partly" },
        { "a file in place of another one",
            { { 1,
                  "<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a)<</F(a)/EF<</F 7 0 "
                  "R>>>>]>>>>>>" },
                { 7, pdfStream("", "a") } },
            "0", { { 7, pdfStream("", "b") } }, "partly" },
        { "a note on the text, and one that nobody sees", { { 6, pdfStream("", black) } }, "0",
            { { 5, page("/Resources<<>>/Contents 6 0 R/Annots[90 0 R 91 0 R]") },
                { 90, "<</Type/Annot/Subtype/Text/F 28/Rect[110 110 130 130]/Contents(a)>>" },
                { 91, "<</Type/Annot/Subtype/Text/F 32/Rect[9 9 29 29]/Contents(a)>>" } },
            "partly" },
        { "a sheet that calls itself a note", { { 6, pdfStream("", black) } }, "0",
            { { 5, page("/Resources<<>>/Contents 6 0 R/Annots[90 0 R]") },
                { 90, "<</Type/Annot/Subtype/Text/F 4/Rect[0 0 595 842]/AP<</N 91 0 R>>>>" },
                { 91, picture(white) } },
            "partly" },
        { "an outline that shows a layer when it is clicked",
            { { 1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 R]/D<<>>>>>>" },
                { 7, "<</Type/OCG/Name(a)>>" } },
            "0",
            { { 1, "+/Outlines<</First 90 0 R>>" },
                { 90, "<</Title(a)/A<</S/SetOCGState/State[/ON 7 0 R]>>>>" } },
            "partly" },
        { "the values of a form for other programs",
            { { 1, otherForm }, { 7, pdfStream("", "<form/>") }, { 8, pdfStream("", "<data/>") } }, "0",
            { { 8, pdfStream("", "<data>9</data>") } }, "partly" },
        { "the form for other programs",
            { { 1, otherForm }, { 7, pdfStream("", "<form/>") }, { 8, pdfStream("", "<data/>") } }, "0",
            { { 7, pdfStream("", "<form>9</form>") } }, "partly" },
        { "an entry that stands there twice", {}, "0",
            { { 5, page("/Resources<<>>/Contents 90 0 R/#43ontents 6 0 R") }, { 90, pdfStream("", red) } },
            "partly" },
        { "an entry that stands there twice and says the same", {}, "0",
            { { 5, page("/Resources<<>>/Rotate 0/Contents 6 0 R/Rotate 0/CropBox[0 0 595.276 841.890]") } },
            "0" },
        { "what leads back to itself", {}, "0", { { 1, "+/AA 90 0 R" }, { 90, "<</O 90 0 R>>" } }, "0" },
        { "fonts that lead back to themselves",
            { { 5, page("/Resources<</Font 7 0 R>>/Contents 6 0 R") },
                { 7, "<</A<</N 7 0 R/Resources<</Font 7 0 R>>>>>>" } },
            "0", {}, "0" },
        { "what nobody knows", {}, "0", { { 1, "+/OpenAction<</S/JavaScript/JS(a)>>" } }, "partly" },
        { "a comment on paper alone",
            { { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/Stamp/F 36/Rect[0 0 99 99]/AP<</N 8 0 R>>>>" },
                { 8, picture(red) } },
            "partly", {}, "partly" },
        { "a sheet over the text that no printer got",
            { { 5, page(ownPage + "/Annots[7 0 R]") }, { 6, pdfStream("", black) },
                { 7, "<</Type/Annot/Subtype/Stamp/Rect[0 0 595 842]/AP<</N 8 0 R>>>>" },
                { 8, picture(white) } },
            "0", {}, "0" },
        { "a link that others draw",
            { { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/Link/F 4/Rect[0 0 99 99]/AP<</N 8 0 R>>>>" },
                { 8, picture(red) } },
            "partly", {}, "partly" },
        { "a link with an empty picture",
            { { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/Link/F 4/Rect[0 0 99 99]/AP<</N 8 0 R>>>>" },
                { 8, picture("q Q") } },
            "0", {}, "0" },
        { "a stamp that only MuPDF takes for invisible",
            { { 5, page(ownPage + "/Annots[7 0 R]") },
                { 7, "<</Type/Annot/Subtype/Stamp/F 5/Rect[0 0 99 99]/AP<</N 8 0 R>>>>" },
                { 8, picture(red) } },
            "partly", {}, "partly" },
        { "a drawing without a size",
            { { 5, page("/Resources<</XObject<</X 7 0 R>>>>/Contents 6 0 R") }, { 6, pdfStream("", "/X Do") },
                { 7, pdfStream("/Subtype/Form", red) } },
            "0", {}, "0" },
        { "a mask that only hides here",
            { { 5, page("/Resources<</ExtGState<</G<</SMask<</S/Luminosity/G 7 0 R>>>>>>>>/Contents 6 0 R") },
                { 6, pdfStream("", "/G gs " + black) }, { 7, picture("") } },
            "0", {}, "0" },
        { "a picture whose mask is none",
            { { 5, page("/Resources<</XObject<</I 7 0 R>>>>/Contents 6 0 R") },
                { 6, pdfStream("", "99 0 0 99 0 0 cm /I Do") },
                { 7,
                    pdfStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
                              "/SMask<<>>",
                        "9") } },
            "0", {}, "0" },
        { "colours that others change",
            { { 5, page("/Resources<</ExtGState<</G<</TR<</FunctionType 2/Domain[0 1]/N 1/C0[1]>>>>>>>>") } },
            "0", {}, "0" },
        { "grays that only a profile turns into paper",
            { { 5, page("/Resources<</ColorSpace<</C[/CalGray<</WhitePoint[1 1 1]/Gamma .1>>]>>>>") } }, "0",
            {}, "0" },
        { "grays of a scanner",
            { { 5, page("/Resources<</ColorSpace<</C[/CalGray<</WhitePoint[1 1 1]/Gamma 1>>]>>>>") } }, "0",
            {}, "0" },
        { "a layer for those who look closely",
            { { 1,
                  "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 "
                  "R]/D<</AS[<</Event/View/Category[/Zoom]"
                  "/OCGs[7 0 R]>>]>>>>>>" },
                { 5, page("/Resources<</Properties<</L 7 0 R>>>>/Contents 6 0 R") },
                { 6, pdfStream("", "/OC /L BDC " + red + " EMC") },
                { 7, "<</Type/OCG/Name(a)/Usage<</Zoom<</min 2>>>>>>" } },
            "0", {}, "0" },
        { "a page that hides something when it opens",
            { { 5, page(ownPage + "/AA<</O<</S/GoTo/D[5 0 R/Fit]/Next[<</S/Hide/T(a)>>]>>>>") } }, "partly",
            {}, "partly" },
        { "actions that follow themselves",
            { { 5, page(ownPage + "/AA<</O 7 0 R>>") }, { 7, "<</S/GoTo/D[5 0 R/Fit]/Next[7 0 R 7 0 R]>>" } },
            "0", {}, "0" },
        { "a picture that printers get in place of another",
            { { 5, page("/Resources<</XObject<</I 7 0 R>>>>/Contents 6 0 R") }, { 6, pdfStream("", "/I Do") },
                { 7,
                    pdfStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
                              "/Alternates[<</DefaultForPrinting true/Image 8 0 R>>]",
                        "9") },
                { 8,
                    pdfStream(
                        "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "0") } },
            "0", {}, "0" },
        { "a note in a layer on paper alone",
            { { 1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 R]/D<</OFF[7 0 R]>>>>>>" },
                { 5, page(ownPage + "/Annots[8 0 R]") },
                { 7, "<</Type/OCG/Name(a)/Usage<</Print<</PrintState/ON>>>>>>" },
                { 8,
                    "<</Type/Annot/Subtype/FreeText/F 4/OC 7 0 R/Rect[9 9 99 99]/Contents(1)/DA(/Helv 9 "
                    "Tf)>>" } },
            "partly", {}, "partly" },
        { "a layer on paper alone",
            { { 1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 R]/D<<>>>>>>" },
                { 5, page("/Resources<</Properties<</L 7 0 R>>>>/Contents 6 0 R") },
                { 6, pdfStream("", "/OC /L BDC " + red + " EMC") },
                { 7, "<</Type/OCG/Name(a)/Usage<</View<</ViewState/OFF>>/Print<</PrintState/ON>>>>>>" } },
            "0", {}, "0" },
    };
    // The rows share the names prepared.pdf, sealed.pdf and after.pdf, so each one writes over the
    // files of the row before it.
    for (const auto &each : cases) {
        Signed document(writeFile("prepared.pdf", revisedPdf(original, each.before)));
        // The search gives the number of a page, or 0 if it finds none. In the rows that are not
        // "0" at once the odd entry belongs to object 5, which is page 2, hence the fixed number.
        // A row with its trick on another page would need its own.
        EXPECT_EQ(kwpw_find_two_faced_page(document), each.sealed == "0" ? 0 : 2) << each.what;
        // Rows with a two-faced page must get their seal too, or there would be nothing to verify
        // in the second step. A failure here ends the whole test, so the rows behind it are not
        // tried.
        ASSERT_EQ(document.signAnyhow(provider), KWPW_OK) << each.what << document.message();
        const std::string sealed = readFile(document.save("sealed.pdf"));
        // This asks the document that is still open after signing. The answer further down comes
        // from a file that is opened anew.
        EXPECT_EQ(document.verify(provider), each.sealed) << each.what;
        // The rows are constant, so the bodies that begin with "+" are completed in a copy.
        Objects after = each.after;
        // With "+/Lang 90 0 R" the sign is cut off and the rest goes in ahead of closing brackets
        // of object 1. The object is taken from the sealed file and not from the plain one:
        // whatever signing has put into the catalog or the page has to stay, or the row would test
        // its loss instead.
        for (auto &[number, body] : after)
            if (body[0] == '+')
                body = replaced(pdfObject(sealed, number), ">>", body.substr(1) + ">>");
        // Without later objects the sealed bytes are used as they are, with no empty revision
        // behind them. Such rows are about what is noticed at the time of sealing, and their two
        // answers are the same.
        const std::string later = after.empty() ? sealed : revisedPdf(sealed, after);
        EXPECT_EQ(Signed(writeFile("after.pdf", later)).verify(provider), each.codes) << each.what;
    }
}

// Nobody else clips a page by a path that was never drawn, or takes the first of too many numbers.
TEST(PreparedPdf, ShowsWhatOtherProgramsShow)
{
    // The contents set a colour, and PdfFile fills the page with it. A clip by an empty path would
    // leave white. The fourth text has five numbers before rg: the last three, 1 0 0, give red,
    // the first three would give blue. In the fifth the last six of eleven numbers are 1 0 0 1 0
    // 0, which moves nothing. The answer has one digit from 0 to 9 for each of red, green and
    // blue.
    for (const char *content : { "W n 1 0 0 rg", "0 0 9 9 re f W* n 1 0 0 rg", "0 0 m 9 0 l S W n 1 0 0 rg",
             "0 0 1 0 0 rg", "1 0 0 rg 9 9 9 0 0 1 0 0 1 0 0 cm" })
        EXPECT_EQ(colorAt(Signed(PdfFile({ content }, 210, 297).name), 1, 99, 99), "900") << content;
    // The counterpart, without which a program that ignores W altogether would pass. Here a path
    // is there to clip by: a corner of 9 by 9 points, also when W stands before the rectangle, or
    // a single point that leaves nothing. The place 99, 99 lies outside and stays white.
    for (const char *content :
        { "0 0 9 9 re W n 1 0 0 rg", "W 0 0 9 9 re n 1 0 0 rg", "W* 0 0 m n 1 0 0 rg" })
        EXPECT_EQ(colorAt(Signed(PdfFile({ content }, 210, 297).name), 1, 99, 99), "999") << content;
}

// An object whose entries have two values each, or bytes of two objects.
TEST(PreparedPdf, PackedObjectsHaveOneReading)
{
    // Objects 1 and 2 lie in pack 9, at places 0 and 1. Object 3 lies in no pack and has
    // generation 3, so "3 3 R" leads to it and "3 0 R" is in doubt. A packed object has generation
    // 0, which is why "2 1 R" is in doubt as well.
    const kw_pdf_listed first = { 1, 9, 0 }, second = { 1, 9, 1 }, aged = { 1, 0, 3 };
    // The list goes by object number, so an empty entry must fill place 0. Number 7 is beyond its
    // end: "7 7 R" leads nowhere for everybody, and an object 7 in the pack is not one that the
    // tables look for there.
    const kw_pdf_tables tables = { { {}, first, second, aged }, {}, 0, false, { 1 } };
    // A name counts as an entry only where a key may stand, not in an array or a string. In (\)/A
    // 2\\) the first bracket is escaped and A 2 is text; (\\) ends at once, and A 2 behind it is a
    // second value. #41 is the letter A, so /#41 1 beside /A 1 repeats the key, which is harmless
    // while the values are equal.
    const struct {
        // `heads` holds pairs of an object number and its distance from the first object. In "1 0
        // 2 8 " object 2 begins at 8, since "<</A 1>>" is eight bytes long; in "1 0 2 14" the word
        // endobj adds six. A wrong distance would make a row test something else.
        const char *heads, *text;
        bool ambiguous;
    } cases[] = {
        { "1 0", "<</A 1/B<</A 2>>/C[/A/A]/D/A>>", false },
        { "1 0", "<</A 1/B(\\)/A 2\\\\)/C</A>>>", false },
        { "1 0", "<</A 1/B<</C 2/C 3>>>>", true },
        { "1 0", "<</A 1/B(\\\\)/A 2>>", true },
        { "1 0", "<</A 1/#41 2>>", true },
        { "1 0", "<</A 1/#41 1>>", false },
        { "1 0", "<</A[<</B 1/C 2>>]/A [<</B 1/C 2>>]>>", false },
        { "1 0", "<</A 1%>>\n/A 2>>", true },
        { "1 0", "<</A/A/A/B>>", true },
        { "1 0", "<</A 2 0 R/B[3 3 R 7 7 R]>>", false },
        { "1 0", "<</A 2 1 R>>", true },
        { "1 0", "<</A[-1 +2.5 .5 4. 2147483647]/P 4294967295>>", false },
        { "1 0", "[0-]", true },
        { "1 0", "[2147483648]", true },
        { "1 0", "[-4294967296]", true },
        { "1 0", "[1.2.3]", true },
        { "1 0", "[1e5]", true },
        { "1 0", "[-.]", true },
        { "1 0", "2 0 R", true },
        { "1 0", "<</A[2 1/Q 2 1/P 2 1/S]>>", false }, // none of which is an R
        { "1 0", "[3 0 R]", true },
        { "1 0 2 8 ", "<</A 1>>[2 0 R]", false },
        { "2 0 1 8 ", "<</A 1>>[2 0 R]", true }, // some go by the place in this list
        { "1 0 2 1 ", "[[2 0 R]]", true },
        { "1 0 1 8 ", "<</A 1>><</A 1>>", true },
        { "1 0 7 8 ", "<</A 1>><</A 1/A 2>>", false }, // which stands elsewhere
        { "1 0 2 14", "<</A 1>>endobj<</A 1/A 2>>", true },
    };
    // Each row gets findings of its own, so a doubt from one cannot pass for a doubt of the next.
    for (const auto &each : cases) {
        const std::string heads = each.heads;
        kw_pdf_findings found;
        // The three numbers are the pack's own, the count of its objects and where the first
        // begins. "1 0" has one blank, so (1 + 1) / 2 is 1; "1 0 2 8 " has four, and 5 / 2 is 2,
        // so a blank at the end does no harm. The objects begin one byte behind `heads`, after the
        // blank added here.
        kw_pdf_walk_pack(heads + " " + each.text,
            { 9, int64_t(std::count(heads.begin(), heads.end(), ' ') + 1) / 2, int64_t(heads.size()) + 1 },
            tables, &found);
        // Only whether there is a doubt is compared, not which one or how many.
        EXPECT_EQ(!found.doubts.empty(), each.ambiguous) << each.text;
    }
}

// The texts stop inside a string, a dictionary, a stream or a table, or repeat "obj" where
// something else belongs. One table announces 9999999999 rows and has none, so a loop that trusted
// that count would hardly end. The walk has to come back with true for each of them.
TEST(PreparedPdf, AFileThatBreaksOffAnywhereIsWalkedThroughOnce)
{
    for (const std::string text :
        { "1 0 obj obj", "1 0 obj<</Length 1>>stream\n1\nendstream obj 4 0 obj", "1 0 obj<</A(",
            "1 0 obj<</A<", "1 0 obj stream", "xref\n0 9999999999", "xref\n1 1\n1", "startxref" }) {
        // Gives as many bytes as are left, and 0 exactly at the end. For a place behind the end
        // std::string::copy throws std::out_of_range, so the test also fails if the walk asks for
        // bytes beyond the size it was told.
        const kw_pdf_read read = [&](int64_t place, unsigned char *bytes, size_t length) {
            return int64_t(text.copy(reinterpret_cast<char *>(bytes), length, size_t(place)));
        };
        // The tables passed along are empty: the walk gets no help about where objects lie and has
        // to manage with the text alone.
        kw_pdf_findings found;
        EXPECT_TRUE(kw_pdf_walk_file(read, int64_t(text.size()), {}, &found)) << text;
    }
}

// A later revision that packs object 5 into that one, as the last one there.
static std::string packed(
    const std::string &file, const std::string &entries, const std::string &objects, char into = 8)
{
    // Ten is the length of "startxref\n", so `before` is where the digits of the file's last table
    // begin. The pack is appended right behind the file, and so the old size is its place.
    const size_t before = file.rfind("startxref\n") + 10, place = file.size();
    // `into` is a number kept in a char, not a letter: 8 becomes the text "8" here and goes into
    // the table's row below as the byte 8.
    const std::string pack = std::to_string(into);
    std::string text = file + pack + " 0 obj\n" + pdfStream("/Type/ObjStm" + entries, objects) + "\nendobj\n";
    // `entries` must begin with "/N ", followed by a single digit. "/N 2" gives '2' - '1', which
    // is 1, the place of the last of two objects counted from 0; "/N 1" gives 0.
    const char last = char(entries[3] - '1'); // "/N 2"
    // W[1 2 2] makes rows of five bytes. The first says that object 5 is packed (2) in object
    // `into` at place `last`; the second that the pack itself lies in the open (1) at `place` with
    // generation 0. A place of 1000 is written as the bytes 3 and 232. Two bytes reach to 65535,
    // so the file must not be longer.
    const std::string table = std::to_string(text.size()),
                      rows = { 2, 0, into, 0, last, 1, char(place >> 8), char(place), 0, 0 };
    // The table is an object too and takes the number behind the pack's, 9 for a pack 8. It lists
    // nothing but object 5 and the pack; for the rest, Prev leads to the former table, whose place
    // is copied from the digits behind the last startxref. Without it the catalog and the other
    // pages would be lost.
    return text + std::to_string(into + 1) + " 0 obj\n"
        + pdfStream("/Type/XRef/W[1 2 2]/Index[5 1 " + pack + " 1]/Size 20/Root 1 0 R/Prev "
                + file.substr(before, file.find('\n', before) - before),
            rows)
        + "\nendobj\nstartxref\n" + table + "\n%%EOF\n";
}

// Some programs take the first one of the second page, some the other, which shows nothing.
static std::string packedTwice(const std::string &file)
{
    // Both objects in the pack are called 5, and the second begins where `one` ends. The table
    // made by packed() names the last place, so by the table `other` is meant.
    const std::string one = page(ownPage), other = page("/Resources<<>>/Contents 4 0 R"),
                      head = "5 0 5 " + std::to_string(one.size()) + " ";
    // First must be the length of the heads, which depends on how many digits the size of `one`
    // has, so it is measured and not written down.
    return packed(file, "/N 2/First " + std::to_string(head.size()), head + one + other);
}

// Where the objects of a pack begin may be said elsewhere. Such a pack does not outlive the first seal.
TEST(PreparedPdf, PackedObjectsStayAsTheyWereSealed)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    // `head` is four bytes long and object 7 says 4, so the pack begins with `one`, which shows
    // the content of the first page. `other`, with the red content 6, lies behind it and is in no
    // list of the pack.
    const std::string one = page("/Resources<<>>/Contents 4 0 R"),
                      other = page("/Resources<<>>/Contents 6 0 R"), head = "5 0 ",
                      original = revisedPdf(readFile(file.name), { { 6, pdfStream("", red) }, { 7, "4" } });
    // First is a reference to object 7 and not a number. This lets a later revision move the
    // beginning without touching the pack itself.
    Signed document(writeFile("packed.pdf", packed(original, "/N 1/First 7 0 R", head + one + other)));
    ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
    const std::string sealed = readFile(document.save("sealed.pdf"));
    EXPECT_EQ(document.verify(provider), "0");
    // For comparison, a revision that adds an object which nothing refers to. It shows that the
    // appending alone does not change the answer.
    EXPECT_EQ(Signed(writeFile("same.pdf", revisedPdf(sealed, { { 90, "4" } }))).verify(provider), "0");
    // With this number in object 7, the distance 0 would lead to `other`, and page 2 would turn
    // red if the sealed file still took its page from the pack. The answer stays "0" because it no
    // longer does.
    const std::string begin = std::to_string(head.size() + one.size());
    EXPECT_EQ(Signed(writeFile("after.pdf", revisedPdf(sealed, { { 7, begin } }))).verify(provider), "0");
}

// As ConTeXt writes objects that hold nothing.
TEST(PreparedPdf, AWordForNothingCostsNoObjectPackedWithIt)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    const std::string original = revisedPdf(readFile(file.name), { { 6, pdfStream("", green) } });
    // The heads "15 0 5 4 " are nine bytes, hence First 9. Object 15 is the word nil, which PDF
    // does not know, and the page begins four bytes on, behind "nil ". A reader that gives up the
    // pack at that word loses the page.
    Signed document(writeFile("nil.pdf", packed(original, "/N 2/First 9", "15 0 5 4 nil " + page(ownPage))));
    // Green must show before signing, or the rest would merely prove that a page already lost
    // stays lost.
    EXPECT_EQ(colorAt(document, 2, 50, 50), "090");
    ASSERT_EQ(document.sign(provider), KWPW_OK) << document.message();
    EXPECT_EQ(Signed(document.save("sealed.pdf")).verify(provider), "0");
}

// The page names one that holds nothing, and then the colours that it draws with.
TEST(PreparedPdf, WhatIsPackedWithNothingOutlivesASave)
{
    // Object 5 is nil and object 6, four bytes further, holds the resources. Their colour space C
    // has a palette of one entry, 00FF00, so "/C cs 0 sc" paints green. If object 6 is lost, the
    // name C means nothing and the green is gone.
    const std::string objects = "5 0 6 4 nil <</ColorSpace<</C[/Indexed/DeviceRGB 0<00FF00>]>>>>";
    // There is neither a table nor a startxref in this file, just a trailer, so its objects have
    // to be found by searching through it. The eight bytes "5 0 6 4 " make First 8.
    Signed document(writeFile("nothing.pdf",
        "%PDF-1.5\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources 6 0 R/Other 5 0 R>>endobj\n"
        "4 0 obj\n"
            + pdfStream("", "/C cs 0 sc 0 0 99 99 re f") + "\nendobj\n8 0 obj\n"
            + pdfStream("/Type/ObjStm/N 2/First 8", objects) + "\nendobj\ntrailer<</Size 9/Root 1 0 R>>\n"));
    EXPECT_EQ(colorAt(document, 1, 9, 9), "090");
    // The title is beside the point: the change gives the save something to write. The file is
    // then opened anew, because the open document could still show what the written one lacks.
    ASSERT_EQ(kwpw_set_title(document, "changed"), KWPW_OK);
    EXPECT_EQ(colorAt(Signed(document.save("saved.pdf")), 1, 9, 9), "090");
}

// Whatever is wrong with the file: what its tables list is shown, and nothing else that lies in it.
TEST(PreparedPdf, ADamagedFileShowsNothingNew)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    // The good state, which every row must go on showing: page 2 is green, and the catalog has an
    // outline in object 7. `hidden` is a second object 6 in red that no table lists. `one` and
    // `other` are page 5 as the only object of a pack, the first with the wrong content and the
    // second with the green one.
    const std::string original = revisedPdf(readFile(file.name),
                          { { 1, "<</Type/Catalog/Pages 2 0 R/Outlines 7 0 R>>" },
                              { 6, pdfStream("", green) }, { 7, "<</Count 0>>" } }),
                      hidden = "6 0 obj\n" + pdfStream("", red) + "\nendobj\n",
                      one = "5 0 " + page("/Resources<<>>/Contents 4 0 R"), other = "5 0 " + page(ownPage);
    // Two rows cut the file here, before its last startxref: one to point to a useless place, the
    // other to slip the red object in between the trailer and these last lines.
    const size_t end = original.rfind("startxref");
    const struct {
        const char *what;
        std::string file;
    } cases[] = {
        { "no table", original.substr(0, end) + "startxref\n7\n%%EOF\n" },
        { "bookmarks that stand elsewhere",
            replaced(original.substr(0, end), "7 0 obj", "8 0 obj") + hidden + original.substr(end) },
        { "a stream without end", revisedPdf(original, { { 8, "<</Length 9999>>stream\n" } }) },
        { "a page that is packed twice", packedTwice(original) },
        { "a page that was packed into a later object before",
            replaced(packed(packed(original, "/N 1/First 4", one, 10), "/N 1/First 4", other), "7 0 obj",
                "9 0 obj") },
        { "a packed page with a word too much",
            packed(original, "/N 1/First 4", "5 0 " + page(ownPage + "/Tabs/S Row")) },
        { "a stream that ends earlier for some",
            revisedPdf(original,
                { { 6,
                    "<</Length " + std::to_string(green.size()) + ">>stream\n" + green + " % endstream\n"
                        + red + "\nendstream" } }) },
        { "a stream that is its own length",
            revisedPdf(original,
                { { 6, "<</Length 6 0 R>>stream\n" + green + "\nendstream" },
                    { 8, "<</Length 9999>>stream\n" } }) },
        { "a page with two contents",
            revisedPdf(original, { { 5, page("/Resources<<>>/Contents 4 0 R/Contents 6 0 R") } }) },
    };
    // Each row is looked at four times: when opened, after the outline was asked for, after
    // sealing, and after a second seal.
    for (const auto &each : cases) {
        Signed document(writeFile("damaged.pdf", each.file));
        EXPECT_EQ(colorAt(document, 2, 50, 50), "090") << each.what;
        // The outline is object 7, and in one row the table leads to a place where "8 0 obj"
        // stands instead. Asking for it may set off a search through the file in the middle of the
        // work, which would come across the red object 6. So the colour is compared once more
        // afterwards.
        kwpw_outline_first(document);
        EXPECT_EQ(colorAt(document, 2, 50, 50), "090") << each.what;
        ASSERT_EQ(document.sign(provider), KWPW_OK) << each.what << document.message();
        Signed sealed(document.save("sealed.pdf"));
        EXPECT_EQ(sealed.verify(provider), "0") << each.what;
        EXPECT_EQ(colorAt(sealed, 2, 50, 50), "090") << each.what;
        // The bytes themselves are read here, since a leftover object that MuPDF does not show
        // could still be shown by another program.
        const std::string written = readFile(testFolder() + "/sealed.pdf");
        EXPECT_EQ(written.find(hidden), std::string::npos) << each.what;
        // The sealed file must not begin with the damaged one. Appending to it would leave the
        // damage in place, and others may read that in their own way; so the document has to be
        // written anew before its seal.
        EXPECT_NE(written.compare(0, each.file.size(), each.file), 0) << each.what;
        // The second seal goes on a file that is already in order. "0 0" says that it has left the
        // first one intact.
        ASSERT_EQ(sealed.sign(provider, 2), KWPW_OK) << each.what << sealed.message();
        EXPECT_EQ(sealed.verify(provider), "0 0") << each.what;
    }
}

// The number is right, the generation is not; there are more pages than the tree says, or one
// names a parent that it doesn't hang from.
TEST(PreparedPdf, PagesThatOnlySomeProgramsFindAreNotSealed)
{
    TestProvider provider;
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    const std::string original = readFile(file.name), copy = testFolder() + "/copy.pdf";
    // Both changes replace one digit by another, "5 0" by "5 7" and "Count 2" by "Count 1". The
    // length stays the same, the places in the table remain right, and the refusal can come from
    // nothing but the pages.
    for (const std::string &text :
        { replaced(original, "[3 0 R 5 0 R", "[3 0 R 5 7 R"), replaced(original, "/Count 2", "/Count 1") }) {
        Signed document(writeFile("other.pdf", text));
        EXPECT_NE(document.sign(provider), KWPW_OK);
        // Converting to PDF writes the document as it is understood here into a new file. That it
        // can be sealed shows the way out for a user whose file was refused.
        ASSERT_EQ(kwpw_document_convert(document, copy.c_str(), "pdf", 0), KWPW_OK);
        EXPECT_EQ(Signed(copy).sign(provider), KWPW_OK) << "all programs read the copy alike";
    }
}

// Other programs may show what stands before the lost part.
TEST(PreparedPdf, APageThatNobodyHasSeenIsNotSealed)
{
    TestProvider provider;
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    // The second page has its content in two parts: object 6 paints it red, and object 7 claims to
    // be compressed but is 99 times the letter x, which cannot be unpacked.
    Signed document(writeFile("lost.pdf",
        revisedPdf(readFile(file.name),
            { { 5, page("/Resources<<>>/Contents[6 0 R 7 0 R]") }, { 6, pdfStream("", red) },
                { 7, pdfStream("/Filter/FlateDecode", std::string(99, 'x')) } })));
    kwpw_page *page = kwpw_load_page(document, 2);
    kwpw_pixmap *pixmap = nullptr;
    // Drawing the page has to fail openly. A pixmap with just the red part would look like a
    // complete page to whoever is about to sign it.
    EXPECT_NE(kwpw_get_page_pixmap(page, &pixmap), KWPW_OK);
    kwpw_drop_page(page);
    EXPECT_NE(document.sign(provider), KWPW_OK);
}

// Here a picture whose entry leads nowhere has one colour. Elsewhere, and in a file that is written anew, it
// has all of them.
TEST(PreparedPdf, WhatLeadsNowhereShowsNothingNew)
{
    TestProvider provider;
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297);
    // Object 0 is by definition no object, and 8 is a number that this file does not use. Both
    // lead nowhere, but a reader may treat them differently.
    for (const char *nowhere : { "0 0 R", "8 0 R" }) {
        // Two gray pixels, 0 and 255, are stretched over the page, so each takes about 300 points
        // in width. The length must be given with the bytes, as the string would otherwise end at
        // the zero in front.
        const std::string image = pdfStream(
                              "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
                              "/Decode "
                                  + std::string(nowhere),
                              std::string("\0\xff", 2)),
                          original = revisedPdf(readFile(file.name),
                              { { 5, page("/Resources<</XObject<</I 7 0 R>>>>/Contents 6 0 R") },
                                  { 6, pdfStream("", "600 0 0 900 0 0 cm /I Do") }, { 7, image } });
        // The digit 1 before a table's place makes, say, 1234 into 11234, which does not lead to
        // the table. The file can then not simply be continued and has to be written anew, which
        // is where the colours could change.
        Signed document(writeFile("nowhere.pdf", replaced(original, "startxref\n", "startxref\n1")));
        // The place at 200 lies in the left half, in the pixel with the value 0.
        const std::string seen = colorAt(document, 2, 200, 99);
        const bool sealed = document.sign(provider) == KWPW_OK;
        // Refusing to sign is as good as a seal here: without one, `seen` is compared with itself.
        // What must not happen is a sealed file that shows another colour than the one seen
        // before.
        EXPECT_EQ(sealed ? colorAt(Signed(document.save("sealed.pdf")), 2, 200, 99) : seen, seen) << nowhere;
    }
}

// Each stream says that its length is 0, but no endstream follows. A reader that looks for that
// word from every stream to the end of the file goes through 2.6 million bytes up to 20000 times,
// some 26 thousand million in all.
TEST(PreparedPdf, ThousandsOfStreamsWithoutEndAreSoonRead)
{
    TestProvider provider;
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    std::string text = readFile(file.name), places;
    // The objects have the numbers 10 to 20009, so Size is 20010. A change of either number has to
    // be carried over to the texts "xref\n10 " and "/Size 20010" below.
    const int count = 20000, first = 10;
    for (int i = 0; i < count; ++i) { // the last one stands first
        char place[24];
        // A row of such a table is exactly 20 bytes, with a blank before the line end; 24 leave
        // room for the closing zero.
        snprintf(place, sizeof place, "%010zu 00000 n \n", text.size());
        // The numbers fall while the text grows, from 20009 to 10, and a table wants them rising.
        // So each new row goes in front of the others.
        places.insert(0, place);
        text += std::to_string(first + count - 1 - i) + " 0 obj<</Length 0>>stream\n" + std::string(100, ' ');
    }
    // The new table begins where the text ends. `before` is the place of the first table, one
    // behind the line end that was searched for with it, and Prev leads there to the catalog and
    // the page.
    const std::string table = std::to_string(text.size()), before = std::to_string(text.find("\nxref\n") + 1);
    Signed document(writeFile("endless.pdf",
        text + "xref\n10 " + std::to_string(count) + "\n" + places + "trailer<</Root 1 0 R/Size 20010/Prev "
            + before + ">>\nstartxref\n" + table + "\n%%EOF\n"));
    // The time is taken for signing alone; building the text and opening the document are done by
    // now.
    const clock_t start = clock();
    EXPECT_EQ(document.sign(provider), KWPW_OK) << document.message();
    EXPECT_LT(double(clock() - start) / CLOCKS_PER_SEC, 5);
}

// A program that does not go by the file's last table, or finds it damaged, takes the last object of a
// number.
TEST(PreparedPdf, NothingIsAppendedThatOthersMayShow)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    // For the web, says its first object: once it is that long, some programs take the table behind that.
    const size_t length = 90000;
    const PdfFile file({ "1 1 1 rg", "1 1 1 rg" }, 210, 297, "/Linearized 1/L " + std::to_string(length));
    Signed document(file.name);
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    // `table` is the sealed file's end from the last startxref on. Put behind other bytes, it
    // leads a program that goes by the last table back to the sealed state, while the bytes in
    // between stay in the file.
    const std::string sealed = readFile(document.save("sealed.pdf")),
                      table = sealed.substr(sealed.rfind("startxref")),
                      comment = "<</Type/Annot/Subtype/Text/Rect[9 9 20 20]/Contents(a)>>";
    // row(6) gives the right place of object 6, and row(4) claims that object 4's place is that of
    // object 6. With both in one table, what page 2 shows depends on whether a program takes the
    // first or the second row.
    const auto row = [&](int number) { // of a table, for object 6
        char text[32];
        // The search runs from the end, so it finds the latest copy of the object; one is added to
        // step over the line end before its number.
        const size_t place = sealed.rfind("\n" + std::to_string(number) + " 0 obj") + 1;
        snprintf(text, sizeof text, "6 1\n%010zu 00000 n \n", place);
        return std::string(text);
    };
    // A note on page 2, written as a revision. One row takes it away again and marks object 90 as
    // free, and then nothing remains that a reader could show, which is why its answer is "0".
    const std::string commented = revisedPdf(
        sealed, { { 5, page("/Resources<<>>/Contents 6 0 R/Annots[90 0 R]") }, { 90, comment } });
    const struct {
        const char *what;
        std::string file, codes;
    } cases[] = {
        { "another table at the end", revisedPdf(sealed, { { 6, pdfStream("", red) } }) + table, "partly" },
        { "an object that no table lists", sealed + "90 0 obj\n" + pdfStream("", red) + "\nendobj\n" + table,
            "partly" },
        { "copies behind the last table",
            revisedPdf(sealed, { { 6, pdfStream("", red) } }) + "6 0 obj" + pdfObject(sealed, 6) + "endobj\n"
                + std::string(3000, ' '),
            "partly" },
        { "a table that lists an object twice",
            replaced(revisedPdf(sealed, {}), "xref\ntrailer", "xref\n" + row(6) + row(4) + "trailer"),
            "partly" },
        { "as many blanks as somebody waits for",
            sealed + std::string(length - sealed.size() - table.size(), ' ') + table, "partly" },
        { "blanks", sealed + std::string(99, '\n'), "0" },
        { "two programs that have written it",
            replaced(revisedPdf(sealed, { { 90, "<</Producer(a)/Producer(b)>>" } }), "/Size 99",
                "/Size 99/Info 90 0 R"),
            "0" },
        { "a comment that was taken away again",
            replaced(revisedPdf(commented, { { 5, page("/Resources<<>>/Contents 6 0 R") } }), "trailer",
                "90 1\n0000000000 00001 f \ntrailer"),
            "0" },
    };
    // The rows are built from the same sealed bytes and do not depend on each other. 99 line ends
    // are allowed, but blanks that bring the file to exactly 90000 bytes are not: then the length
    // given in the first object comes true.
    for (const auto &each : cases)
        EXPECT_EQ(Signed(writeFile("after.pdf", each.file)).verify(provider), each.codes) << each.what;
}

// Some readers draw the fields of such a form themselves, and leave out seals.
TEST(PreparedPdf, FieldsGetTheirLooksBeforeTheSeal)
{
    TestProvider provider;
    const PdfFile file({ "1 1 1 rg" }, 210, 297);
    // With a single page, objects 1 to 4 are taken and 5 is free for the field. It has a value and
    // a font for it, but no AP, so until now each reader would have to draw it by itself.
    Signed document(writeFile("form.pdf",
        revisedPdf(readFile(file.name),
            { { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[5 0 R]>>>>" },
                { 3, page("/Resources<<>>/Contents 4 0 R/Annots[5 0 R]") },
                { 5,
                    "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(sum)/DA(/Helv 9 Tf 0 g)/Rect[9 9 99 "
                    "40]>>" } })));
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    const std::string sealed = readFile(document.save("sealed.pdf"));
    // The form is written directly into the catalog, so looking at object 1 is enough. The flag
    // has to go, since it asks readers to draw the fields anew, after the seal as well.
    EXPECT_EQ(pdfObject(sealed, 1).find("NeedAppearances"), std::string::npos);
    // In exchange the field must have its look in the file. Taking away the flag alone would leave
    // the value "sum" without any picture.
    EXPECT_NE(pdfObject(sealed, 5).find("/AP<</N "), std::string::npos);
}
