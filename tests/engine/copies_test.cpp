// What leaves a document has what its pages show, and nothing else.
#include "engine/convert/read_back.h"
#include "engine/fitz/seen_picture.h"
#include "engine/pdf/make_pdf.h"
#include "tests/engine/file_content.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <array>
#include <functional>

namespace {

// The entry closes both dictionaries it opens, but not the /Resources it is put into, so whoever
// uses it adds that closing. The content streams then choose the font with "/F 9 Tf".
const std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// The last copy is cut where the length ends: "secret" at length 60 gives ten whole copies, at
// length 8 it would give "secretse". The word must not be empty, or the loop would not end.
std::string repeated(const std::string &word, size_t length)
{
    std::string all;
    while (all.size() < length)
        all += word;
    return all.substr(0, length);
}

// The tests share a pattern: build a document in the test folder, open() it so that doc stands for
// it, write copies through ops, then search the bytes of the copies. As open() changes what doc
// is, its place among the other calls matters.
class Copies : public TableTest {
protected:
    // There is one path per suffix, so a second copy of the same kind takes the place of the first
    // and must be read before that.
    std::string out(const char *suffix) const { return testFolder() + "/copy." + suffix; }
    // Puts page 1 of the source on a sheet of 400 by 400, 9 points from its corner. The side is in
    // points, while the part of the page to print is given at 96 to the inch: a side of 60 asks
    // for 0 to 80 on the page and for 9 to 69 on the sheet. Afterwards doc is the source, not the
    // sheet.
    void print(const std::string &source, const std::string &target, float side)
    {
        open(source);
        const float page[4] = { 0, 0, side * 96 / 72, side * 96 / 72 },
                    place[4] = { 9, 9, 9 + side, 9 + side };
        kwpw_sheets *sheets = ops->new_sheets(doc, target.c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 400, 400), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, 0x307, 96), KWPW_OK);
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
    }
};

} // namespace

// The left half of a picture, and a text beside it, stand beyond the edge: on another page, perhaps.
TEST_F(Copies, EndAtTheEdgeOfThePage)
{
    // One byte is one grey pixel, so the picture itself spells the words: each of its 60 rows has
    // 60 bytes of "secret" and then 60 of "public", which fits the width of 120 given below.
    std::string pixels;
    for (int row = 0; row < 60; ++row)
        pixels += repeated("secret", 60) + repeated("public", 60);
    // The page is 60 points wide. The picture is 120 wide and starts at -60, so its "secret" half
    // ends at x = 0, where the page begins. The first text starts at -50 and ends before 0; the
    // second starts at -50 + 55 = 5 and is seen. The stamp lies below the page, the field and the
    // link to its left, and the note to its right.
    const std::string source = writeFile("wide.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 60 60]/Contents 4 0 R/Annots[6 0 R 8 0 "
                  "R 9 0 R 10 0 R]/Resources<<"
                      + font + "/XObject<</I 5 0 R>>>>>>" },
                { 4,
                    pdfStream("",
                        "q 120 0 0 60 -60 0 cm /I Do Q BT /F 9 Tf -50 30 Td (secret) Tj 55 0 Td (seen) Tj "
                        "ET") },
                { 6, "<</Type/Annot/Subtype/Stamp/F 4/Rect[9 -40 50 -9]/AP<</N 7 0 R>>>>" },
                { 7,
                    pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 41 31]/Resources<<" + font + ">>",
                        "BT /F 9 Tf 9 9 Td (secret) Tj ET") },
                { 8, "<</Type/Annot/Subtype/Text/F 4/Rect[90 9 99 18]/Contents(remark)>>" },
                { 9, "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(secret)/F 4/Rect[-50 9 -9 20]>>" },
                { 10, "<</Type/Annot/Subtype/Link/Rect[-50 30 -9 40]/A<</S/URI/URI(http://secret)>>>>" },
                { 5,
                    pdfStream("/Subtype/Image/Width 120/Height 60/BitsPerComponent 8/ColorSpace/DeviceGray",
                        pixels) } }));
    open(source);
    kwpw_page *page = ops->load_page(doc, 1);
    // This point lies in the half of the picture that is seen. Its colour is compared with that of
    // the copy, as cutting the picture must not move or change what remains.
    const std::string before = colour(page, 5, 5);
    ops->drop_page(page);
    // Proves that contentOf() can find the word in such a file at all. Without this, the searches
    // below would also succeed if it could not read the streams.
    ASSERT_NE(contentOf(source).find("secret"), std::string::npos);
    const std::string pdf = out("pdf"), ofd = out("ofd"), back = testFolder() + "/back.pdf",
                      sheet = testFolder() + "/sheet.pdf";
    ASSERT_EQ(ops->document_convert(doc, pdf.c_str(), "pdf", 1), KWPW_OK);
    ASSERT_EQ(ops->document_convert(doc, ofd.c_str(), "ofd", 1), KWPW_OK);
    // The OFD copy is turned back into a PDF, so that one and the same search does for each of the
    // three files.
    ASSERT_EQ(ops->document_convert_file(ofd.c_str(), back.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    print(source, sheet, 60);
    for (const std::string &file : { pdf, back, sheet }) {
        const std::string content = contentOf(file);
        EXPECT_EQ(content.find("secret"), content.npos) << file;
        // The note is beyond the edge as well, but its remark is expected to stay in the PDF. The
        // conditions before || excuse the files to which a check does not apply.
        EXPECT_TRUE(file != pdf || content.find("remark") != content.npos);
        EXPECT_TRUE(file == back || content.find("publicpublic") != content.npos)
            << file; // it numbers colours
    }
    open(pdf);
    page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 5, 5), before);
    ops->drop_page(page);
}

// Which programs keep as they are wherever they can.
TEST_F(Copies, EndAtTheEdgeOfThePageInJpeg2000)
{
    const std::string digits = // 64 by 16 pixels, with a light left half and a dark right one
        "ff4fff510029000000000040000000100000000000000000000000400000001000000000000000000001070101ff52000c00"
        "000001000004040001ff5c00044040ff90000a0000000000ca0001ff93cfb6b914005cac9c67ec8626536bf633eac62fc880"
        "00000000c2425dc32800309097824d800061212f005a0000c2425e00b400018484bc0168000309097802d000061212f005a0"
        "000c2425fb7a98000018484bbd8600061212f049b0000c2425e00b400018484bc0168000309097802d000061212f005a0000"
        "c2425e00b400018484bc0168000309097802d000061212f005a0000c2425e00b400018484bc0168000309097802d00006121"
        "2f005a0000c2425e00b400018484bfff7fffd9";
    std::string picture;
    // Two digits make one byte, "4f" for instance 0x4f, so the number of digits has to be even.
    for (size_t i = 0; i < digits.size(); i += 2)
        picture += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    // Again the picture is 120 points wide and starts at -60. Its 64 pixels are thus 1.875 points
    // wide each, and pixel 32, the first of the dark half, starts just at the edge of the page.
    const std::string source = writeFile("wide.pdf",
        revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
            { { 3,
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 60 60]/Contents 4 0 R/Resources<<"
                  "/XObject<</I 5 0 R>>>>>>" },
                { 4, pdfStream("", "q 120 0 0 60 -60 0 cm /I Do Q") },
                { 5, pdfStream("/Subtype/Image/Width 64/Height 16/Filter/JPXDecode", picture) } }));
    const std::string copy = out("pdf");
    open(source);
    ASSERT_EQ(ops->document_convert(doc, copy.c_str(), "pdf", 1), KWPW_OK);
    const std::string bytes = readFile(copy);
    // A stream that was merely passed on would still have its filter's name, and with it the
    // hidden half of the picture. So the picture must have been packed anew.
    EXPECT_EQ(bytes.find("JPXDecode"), bytes.npos);
    open(copy);
    kwpw_page *const page = ops->load_page(doc, 1);
    // At 96 to the inch, 40 is 30 points. That is 90 points into the picture, or pixel 48 of 64,
    // well within the dark half.
    EXPECT_EQ(colour(page, 40, 40), "5a5a5a");
    ops->drop_page(page);
}

// Each file says the word in the way of its kind. Without it, the picture is the same.
TEST_F(Copies, SayNothingThatACameraHasWritten)
{
    // Writes each value with its lowest byte first: { 8, 4, 8, 2 } becomes 08 00 00 00 08 00. The
    // loop takes two numbers at a time, so a value without a size would lead it past the end.
    // Sizes go up to 4, as an unsigned has no more bytes to shift out.
    const auto little = [](std::initializer_list<unsigned> numbers) { // pairs of a value and its size
        std::string bytes;
        for (auto at = numbers.begin(); at != numbers.end(); at += 2)
            for (unsigned i = 0; i < at[1]; ++i)
                bytes += char(*at >> 8 * i);
        return bytes;
    };
    // The offsets in the table depend on the length of what precedes them. The header takes 8
    // bytes, the count of entries 2 and the eight entries 12 each, which makes 106. Four more
    // bytes lead to 110, where the text starts; with its final zero it takes 7, so the one pixel
    // is at 117. Whoever adds an entry must move both offsets by 12.
    std::string tiff = "II*" + std::string(1, '\0') + little({ 8, 4, 8, 2 });
    for (const auto &[tag, count, value] :
        std::initializer_list<std::array<unsigned, 3>>{ { 256, 1, 1 }, { 257, 1, 1 }, { 258, 1, 8 },
            { 259, 1, 1 }, { 262, 1, 1 }, { 270, 7, 110 }, { 273, 1, 117 }, { 279, 1, 1 } })
        tiff += little({ tag, 2, tag == 270 ? 2u : 4u, 2, count, 4, value, 4 });
    tiff += little({ 110, 4 }) + "secret" + std::string(1, '\0') + "\x96";
    // The 6 before the word is the length of the comment block and must change with the word. The
    // first colour of the table is 0x969696, so that this file, too, gives a pixel of 0x96.
    const std::string gif = "GIF89a" + little({ 1, 2, 1, 2, 0x80, 3, 0x969696, 3, 0, 3 }) + "!\xfe\6secret"
        + little({ 0, 1, 0x2c, 1, 0, 4, 1, 2, 1, 2, 0, 1, 2, 1, 2, 1, 0x0144, 2, 0, 1 }) + ";";
    const TestContext ctx;
    for (const std::string &file : { tiff, gif }) {
        fz_buffer *const bytes = fz_new_buffer_from_copied_data(
                             ctx, reinterpret_cast<const unsigned char *>(file.data()), file.size()),
                         *const plain = kw_new_plain_photo(ctx, bytes);
        ASSERT_TRUE(plain);
        // textOf() is handed a reference of its own, because the plain buffer is still needed to
        // decode the picture and is dropped at the end of the loop.
        EXPECT_EQ(textOf(ctx, fz_keep_buffer(ctx, plain)).find("secret"), std::string::npos);
        fz_image *const image = fz_new_image_from_buffer(ctx, plain);
        fz_pixmap *const pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
        // One check serves both files: the first sample is 0x96 whether the pixels are decoded as
        // grey or as three equal colours.
        EXPECT_EQ(pixels->samples[0], 0x96) << file.substr(0, 3);
        fz_drop_pixmap(ctx, pixels);
        fz_drop_image(ctx, image);
        fz_drop_buffer(ctx, plain);
        fz_drop_buffer(ctx, bytes);
    }
}

// A photo that becomes a page, whatever road it takes.
TEST_F(Copies, OfPhotosSayNothingThatACameraHasWritten)
{
    // The photo is made by the engine itself from a small red picture, and gets its camera data
    // afterwards.
    const std::string png = writeFile("photo.png", rgbPicture(8, 8, { 150, 0, 0 })),
                      photo = testFolder() + "/photo.jpg", made = out("pdf"),
                      joined = testFolder() + "/joined.pdf";
    ASSERT_EQ(ops->document_convert_file(png.c_str(), photo.c_str(), "", "jpg", 1, nullptr, 0), KWPW_OK);
    std::string bytes = readFile(photo);
    // The segment goes behind the two bytes with which each JPEG starts. Its length 0x0e counts
    // itself and what follows: 2 + 6 for "Exif" with two zeros + 6 for the word = 14. The size 16
    // adds the marker and has to be given, since the zeros would otherwise end the string. The
    // literal is in two parts because the E of "Exif" would be read as a further digit of \x0e.
    bytes.insert(2,
        std::string("\xff\xe1\0\x0e"
                    "Exif\0\0secret",
            16));
    writeFile("photo.jpg", bytes);
    ASSERT_EQ(ops->document_convert_file(photo.c_str(), made.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    open(PdfFile({ "" }, 25.4, 25.4).name);
    ASSERT_EQ(ops->insert_page_from_file(doc, photo.c_str(), nullptr, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, joined.c_str()), KWPW_OK);
    std::string digits; // some programs pack a photo once more
    // The byte has to be unsigned here: with a signed char, 0xff >> 4 would be negative and no
    // index into the digits.
    for (const unsigned char byte : bytes) {
        digits += "0123456789abcdef"[byte >> 4];
        digits += "0123456789abcdef"[byte & 15];
    }
    // The filters apply in the order of their list, first the digits and then the photo. The ">"
    // marks the end of the digits.
    const std::string packed
        = writeFile("packed.pdf",
            revisedPdf(readFile(PdfFile({ "" }, 25.4, 25.4).name),
                { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>" },
                    { 4, pdfStream("", "72 0 0 72 0 0 cm /I Do") },
                    { 5,
                        pdfStream("/Subtype/Image/Width 8/Height 8/BitsPerComponent 8/ColorSpace"
                                  "/DeviceRGB/Filter[/ASCIIHexDecode/DCTDecode]",
                            digits + ">") } })),
        inserted = testFolder() + "/inserted.pdf";
    // Starts from a fresh blank document, since doc still has the page inserted above.
    open(PdfFile({ "" }, 25.4, 25.4).name);
    ASSERT_EQ(ops->insert_page_from_file(doc, packed.c_str(), nullptr, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, inserted.c_str()), KWPW_OK);
    // This belongs to the search below. As digits, the word would be written 736563726574, and a
    // search for "secret" would miss it.
    EXPECT_EQ(readFile(inserted).find("ASCIIHex"), std::string::npos);
    // The files are searched as they are stored, since a photo's segments stand in its stream as
    // plain bytes. That it is still a JPEG also shows that its pixels were not packed anew.
    for (const std::string &file : { made, joined, inserted }) {
        const std::string stored = readFile(file);
        EXPECT_NE(stored.find("DCTDecode"), stored.npos) << file; // still a photo
        EXPECT_EQ(stored.find("secret"), stored.npos) << file;
    }
}

// The second page shows no mask, and hides the word in a field, a list, a stamp and on a layer.
TEST_F(Copies, WithMasksHideNothingElsewhere)
{
    // Objects 3 and 4 are the first page and its content, 5 and 6 the second. The mask 23 spans 5
    // to 60 by 95 to 115 and so covers the word drawn at 9, 100. On the second page, the flag /F 2
    // hides the field 21 and the stamp 24, the list 22 displays "open" while "secret" is merely
    // one of its choices, and the layer 20 is off.
    open(writeFile("hides.pdf",
        revisedPdf(readFile(PdfFile({ "", "" }, 50, 50,
                       "/OCProperties<</OCGs[20 0 R]/D<</OFF[20 0 R]>>>>/AcroForm<</Fields[21 0 R 22 0 R]>>")
                                .name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[23 0 R]/Resources<<" + font + ">>>>" },
                { 4, pdfStream("", "BT /F 9 Tf 9 100 Td (secret) Tj ET") },
                { 5,
                    "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Annots[21 0 R 22 0 R 24 0 R]/Resources<<" + font
                        + "/Properties<</L 20 0 R>>>>>>" },
                { 6,
                    pdfStream("",
                        "BT /F 9 Tf 9 100 Td (shown) Tj /OC/L BDC (secret) Tj EMC 0 -30 Td (behind) Tj ET") },
                { 20, "<</Type/OCG/Name(Notes)>>" },
                { 21, "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(secret)/F 2/Rect[9 9 50 20]>>" },
                { 22,
                    "<</Type/Annot/Subtype/Widget/FT/Ch/Ff 131072/T(b)/V(open)/Opt[(open)(secret)]/F 4"
                    "/Rect[60 9 99 20]/DA(/F 9 Tf)>>" },
                { 24, "<</Type/Annot/Subtype/Stamp/F 2/Rect[9 30 99 50]/AP<</N 25 0 R>>>>" },
                { 25,
                    pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 90 20]/Resources<<" + font + ">>",
                        "BT /F 9 Tf 9 9 Td (secret) Tj ET") },
                { 23,
                    "<</Type/Annot/Subtype/Square/Rect[5 95 60 115]/F 4/KWAnnot(RectMask)/IC[1 1 1]>>" } })));
    for (const char *pages : { "2", "1,2" }) { // also without the page that has the mask
        ASSERT_EQ(ops->document_convert_range(doc, out("pdf").c_str(), "pdf", 1, pages, 0), KWPW_OK);
        const std::string content = contentOf(out("pdf"));
        EXPECT_EQ(content.find("secret"), content.npos) << pages;
        EXPECT_NE(content.find("open"), content.npos) << pages;
    }
    // The PDF is now the one from the last round, with both pages. "behind" follows the hidden
    // word in the same text object, so it shows that taking a piece out leaves the rest in place.
    ASSERT_EQ(ops->document_convert_file(out("pdf").c_str(), out("txt").c_str(), "", "txt", 1, nullptr, 0),
        KWPW_OK);
    for (const char *word : { "shown", "behind" })
        EXPECT_NE(readFile(out("txt")).find(word), std::string::npos) << word;
}

// Nor does what its drawing says beside what it shows: remarks, statements, and names of resources and inks.
TEST_F(Copies, WithMasksNameNothingInTheirDrawings)
{
    // Turns an amount of ink into a colour: 0 gives white and 1 gives red, which is why the square
    // drawn with "1 scn" is expected to be red below.
    const std::string function = "<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>";
    // The first page makes "secret" a covered word. The second draws nothing of it, but has it in
    // remarks, in a replacement text, as a key, and as the names of a colour space, an ink and a
    // form.
    open(writeFile("names.pdf",
        revisedPdf(readFile(PdfFile({ "", "" }, 50, 50).name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[23 0 R]/Resources<<" + font + ">>>>" },
                { 4, pdfStream("", "BT /F 9 Tf 9 100 Td (secret) Tj ET") },
                { 5,
                    "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + font
                        + "/ColorSpace<</secretInk[/Separation/secretPaint/DeviceRGB" + function
                        + "]>>/XObject<</secretForm 7 0 R>>>>>>" },
                { 6,
                    pdfStream("",
                        "% secret\nBT /F 9 Tf 9 100 Td /Span<</Lang(en)/ActualText(secret)>>BDC (shown) Tj "
                        "EMC "
                        "/Span<</ActualText(behind)/secretKey(secret)>>BDC 0 -30 Td (behind) Tj EMC ET "
                        "/secretInk cs 1 scn 0 0 20 20 re f /secretForm Do") },
                { 7,
                    pdfStream(
                        "/Type/XObject/Subtype/Form/BBox[0 0 99 99]", "%secret\n0 0 1 rg 30 0 20 20 re f") },
                { 23,
                    "<</Type/Annot/Subtype/Square/Rect[5 95 60 115]/F 4/KWAnnot(RectMask)/IC[1 1 1]>>" } })));
    ASSERT_EQ(ops->document_convert(doc, out("pdf").c_str(), "pdf", 1), KWPW_OK);
    const std::string content = contentOf(out("pdf"));
    const size_t at = content.find("secret");
    // The excerpt is built only if the check fails, when the position is a real one; with npos,
    // substr() would throw. It starts up to 99 bytes before the word, to show where it was left.
    EXPECT_EQ(at, content.npos) << content.substr(at < 99 ? 0 : at - 99, 199);
    open(out("pdf"));
    kwpw_page *page = ops->load_page(doc, 2);
    // The ink and the form must still work after losing their names. The page is about 189 pixels
    // high, so 180 is some 7 points above its lower edge; 10 and 50 across are 7.5 and 37.5
    // points, inside the red square and the blue one.
    EXPECT_EQ(colour(page, 10, 180), "ff0000");
    EXPECT_EQ(colour(page, 50, 180), "0000ff");
    ops->drop_page(page);
    ASSERT_EQ(ops->document_convert_file(out("pdf").c_str(), out("txt").c_str(), "", "txt", 1, nullptr, 0),
        KWPW_OK);
    for (const char *word : { "shown", "behind" })
        EXPECT_NE(readFile(out("txt")).find(word), std::string::npos) << word;
}

// The second page draws the word where nobody sees it, in the last case below an annotation: that is no
// reason to leave it in the title.
TEST_F(Copies, ShowNoWordThatNobodySees)
{
    // The resources also close the dictionary of the page. The square is left open on purpose:
    // with /KWAnnot added it is the mask of the first page, without it an ordinary black
    // annotation on the second.
    const std::string drawn = "BT /F 9 Tf 9 100 Td (secret) Tj ET",
                      resources = "/Resources<<" + font + ">>>>",
                      square = "<</Type/Annot/Subtype/Square/Rect[5 95 60 115]/F 4/C[0 0 0]/IC[0 0 0]";
    // In turn, the word is white on white, painted over, clipped away, drawn in the invisible mode
    // 3, given merely as a replacement for "other", and covered by an annotation. The added
    // std::string() is there for the type, as the items of such a list must share one.
    for (const std::string &unseen : { "1 g " + drawn, drawn + " 5 95 60 20 re f",
             "q 0 0 1 1 re W n " + drawn + " Q", "BT 3 Tr" + drawn.substr(2),
             "/Span<</ActualText(secret)>>BDC BT /F 9 Tf 9 100 Td (other) Tj ET EMC" + std::string(),
             drawn }) {
        // The last case draws just what the first page draws, and this comparison recognises it by
        // that. Any other case equal to it would get the annotation as well.
        const std::string annots = unseen == drawn ? "/Annots[24 0 R]" : "";
        // The title points to the second page. The text after the unseen part sets its own colour
        // and mode, because "1 g" and "3 Tr" outlast the ET and would make "seen" invisible, too.
        open(writeFile("unseen.pdf",
            revisedPdf(readFile(PdfFile({ "", "" }, 50, 50, "/Outlines 7 0 R").name),
                { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[23 0 R]" + resources },
                    { 4, pdfStream("", drawn) },
                    { 5, "<</Type/Page/Parent 2 0 R/Contents 6 0 R" + annots + resources },
                    { 6, pdfStream("", unseen + " BT 0 g 0 Tr /F 9 Tf 9 50 Td (seen) Tj ET") },
                    { 7, "<</First 8 0 R/Last 8 0 R/Count 1>>" },
                    { 8, "<</Title(On secret)/Parent 7 0 R/Dest[5 0 R/Fit]>>" },
                    { 23, square + "/KWAnnot(RectMask)>>" }, { 24, square + ">>" } })));
        kwpw_sheets *sheets = ops->new_sheets(doc, out("sheet.pdf").c_str());
        // 50 mm are about 189 at 96 to the inch and about 142 points, so the page fills the sheet.
        const float page[4] = { 0, 0, 189, 189 }, place[4] = { 0, 0, 142, 142 };
        EXPECT_EQ(ops->sheets_begin(sheets, 142, 142), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, 2, 0, page, place, 0x307, 96), KWPW_OK);
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
        EXPECT_EQ(contentOf(out("sheet.pdf")).find("secret"), std::string::npos) << unseen;
        for (const char *format : { "pdf", "ofd", "txt", "html" }) {
            // Skipping the first letter leaves "df" and "fd" for the two kinds with pages. Those
            // are searched through contentOf(); text and HTML are read as they are and must also
            // have "seen", so that an empty file does not pass.
            const bool hasPages = !strcmp(format + 1, "df") || !strcmp(format + 1, "fd");
            const std::string target = out(format);
            ASSERT_EQ(ops->document_convert(doc, target.c_str(), format, 1), KWPW_OK) << unseen << format;
            const std::string content = hasPages ? contentOf(target) : readFile(target);
            EXPECT_EQ(content.find("secret"), content.npos) << unseen << format;
            EXPECT_TRUE(hasPages || content.find("seen") != content.npos) << unseen << format;
        }
    }
}

// Names have letters beyond the first 65536, too.
TEST_F(Copies, OfSomePagesCanBeSearched)
{
    // The first letter is U+20BB7, which takes two units in UTF-16, D842 and DFB7. It has to
    // survive the way into the PDF and out again as text, and a copy of page 1 alone is enough to
    // show that.
    PackageBuilder package;
    package.page("<ofd:TextObject ID=\"9\" Boundary=\"5 5 40 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\">"
                 "𠮷田</ofd:TextCode></ofd:TextObject>");
    package.page("");
    const std::string source = package.file("names.ofd");
    ASSERT_EQ(ops->document_convert_file(source.c_str(), out("pdf").c_str(), "", "pdf", 1, "1", 0), KWPW_OK);
    ASSERT_EQ(ops->document_convert_file(out("pdf").c_str(), out("txt").c_str(), "", "txt", 1, nullptr, 0),
        KWPW_OK);
    EXPECT_NE(readFile(out("txt")).find("𠮷田"), std::string::npos) << readFile(out("txt"));
}

// Whatever the file is: a title, a part of a package, or the order of a font's letters.
TEST_F(Copies, AreReadBack)
{
    const TestContext ctx;
    // The words are given in small letters and without spaces or signs. The cases below expect
    // them to be found in whatever case, and with signs between their parts.
    const kw_secrets secrets = { U"王建国", U"zimmermannkarl", U"price" };
    // Any error thrown while reading counts as a refusal, so a broken test file would look like a
    // find. The cases that expect no refusal guard against that. The flag is set in fz_catch and
    // read after it, hence fz_var(); the buffer and the stream are made before fz_try, so they can
    // be dropped on either way out.
    const auto isRefused = [&](const std::string &file) {
        const std::string bytes = readFile(file);
        fz_buffer *const buffer = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size());
        fz_stream *const stream = fz_open_buffer(ctx, buffer);
        bool refused = false;
        fz_var(refused);
        fz_try(ctx) kw_read_back(ctx, stream, secrets);
        fz_catch(ctx) refused = true;
        fz_drop_stream(ctx, stream);
        fz_drop_buffer(ctx, buffer);
        return refused;
    };
    // Each call writes the same file, so it must be checked before the next call. The title goes
    // in unescaped, which lets a case end the element and begin another.
    const auto titled = [](const std::string &title) {
        PackageBuilder package;
        package.page(
            "<ofd:TextObject ID=\"9\" Boundary=\"5 5 40 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\">"
            + title + "</ofd:TextCode></ofd:TextObject>");
        return package.file("titled.ofd");
    };
    // The title is unescaped here as well: ")/Zimmermann.Karl(" ends the string, so the name
    // becomes a key of the dictionary instead of text.
    const auto named = [](const std::string &title) {
        return writeFile("named.pdf",
            revisedPdf(readFile(PdfFile({ "1 g" }, 9, 9).name), { { 9, "<</Title(" + title + ")>>" } }));
    };
    // The word is split between two elements, and must be found across them.
    EXPECT_TRUE(isRefused(titled("王建</ofd:TextCode><ofd:TextCode X=\"9\" Y=\"6\">国")));
    EXPECT_TRUE(isRefused(titled("Zimmermann, Karl")));
    // The same letters in another order are not the word.
    EXPECT_FALSE(isRefused(titled("国王")));
    EXPECT_TRUE(isRefused(named("To Zimmermann (Karl)")));
    EXPECT_FALSE(isRefused(named("To Karl")));
    EXPECT_TRUE(isRefused(named(")/Zimmermann.Karl(")));
    // "price" counts when it stands by itself, but not as a part of "Priceless" or "unpriced".
    EXPECT_TRUE(isRefused(named("Our price: 9")) && isRefused(titled("our price")));
    EXPECT_FALSE(isRefused(named("Priceless")) || isRefused(titled("unpriced")));
    // A package within a package: the word is in the inner one, so the reading has to go down into
    // it.
    PackageBuilder package;
    package.page("");
    package.part("Doc_0/Attachs/a.ofd", readFile(titled("王建国")));
    EXPECT_TRUE(isRefused(package.file("attached.ofd")));
    // Here the attachment does not start as a package does, so its bare bytes have to be searched.
    // Both rounds replace the same part.
    for (const std::string &words :
        { std::string("\x8b\x73\xfa\x5e\xfd\x56"), // in two bytes each, or as in China
            std::string("\xcd\xf5\xbd\xa8\xb9\xfa") }) {
        package.part("Doc_0/Attachs/a.ofd", "\xd0\xcf\x11 " + words);
        EXPECT_TRUE(isRefused(package.file("old.ofd"))) << words;
    }
    EXPECT_TRUE(isRefused(writeFile("plain.txt", "一 王建国")));
}

// A mask may cover more than one.
TEST_F(Copies, LackEachWordThatIsCovered)
{
    // The mask reaches from 5 to 250 and covers the whole line. The name must then count by
    // itself, for on the second page it stands without its neighbours.
    const std::string drawn = "BT /F 9 Tf 9 100 Td (Mr Koenigsmarck pays) Tj ET";
    // Both annotations of the second page show the form 7, which says "free". The name is in what
    // lies behind that: the contents and style of the one, the caption of the other, and the name
    // of a font in the form's resources.
    open(writeFile("words.pdf",
        revisedPdf(
            readFile(PdfFile({ "", "" }, 90, 50, "/AcroForm<</Fields[]/DR<</Font<</Koenigsmarck 8 0 R>>>>>>")
                         .name),
            { { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[23 0 R]/Resources<<" + font + ">>>>" },
                { 4, pdfStream("", drawn) },
                { 5,
                    "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Annots[24 0 R 25 0 R]/Resources<<" + font
                        + ">>>>" },
                { 6, pdfStream("", "BT /F 9 Tf 9 100 Td (shown) Tj ET") },
                { 7,
                    pdfStream("/Subtype/Form/BBox[0 0 40 20]/Resources<<" + font + ">>",
                        "BT /F 9 Tf (free) Tj ET") },
                { 8, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" },
                { 23, "<</Type/Annot/Subtype/Square/Rect[5 95 250 115]/F 4/KWAnnot(RectMask)/IC[1 1 1]>>" },
                { 24,
                    "<</Type/Annot/Subtype/FreeText/Rect[9 9 49 29]/F 4/DA(/F 9 Tf)/Contents(to "
                    "Koenigsmarck)/DS(x "
                    "Koenigsmarck)/AP<</N 7 0 R>>>>" },
                { 25,
                    "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/Rect[60 9 99 "
                    "29]/MK<</CA(Koenigsmarck)>>/AP<</N 7 0 "
                    "R>>>>" } })));
    for (const char *format : { "pdf", "ofd" }) {
        ASSERT_EQ(ops->document_convert(doc, out(format).c_str(), format, 1), KWPW_OK) << format;
        const std::string content = contentOf(out(format));
        EXPECT_EQ(content.find("Koenigsmarck"), content.npos) << format;
    }
}

// Bans pass from a file to whatever is made with its pages, by joining, inserting or converting.
TEST_F(Copies, KeepTheirBansAndTheirPeriod)
{
    const std::string source = testFolder() + "/strict.ofd", joined = testFolder() + "/joined.ofd";
    PackageBuilder package;
    package.page("");
    open(package.file("open.ofd"));
    const std::string own = testFolder() + "/own.ofd";
    // Saved before the bans are set, so that own.ofd has none. What the joined and the grown file
    // have can then come from strict.ofd alone.
    ASSERT_EQ(ops->save_document_as(doc, own.c_str()), KWPW_OK);
    EXPECT_EQ(ops->set_perm_print(doc, 0, 0), KWPW_OK);
    EXPECT_EQ(ops->set_perm_valid_end(doc, "2099-12-31", 1), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, source.c_str()), KWPW_OK);
    // Each path ends with a zero, the last one too, and the size is passed along because the list
    // has zeros inside. The strict file comes second, so the bans of the first file are not
    // enough.
    const std::string files = own + '\0' + source + '\0';
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "ofd", "", files.data(), int(files.size())), KWPW_OK);
    ASSERT_EQ(
        ops->document_convert_file(source.c_str(), out("pdf").c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    // Back to the free file, as doc has the bans by now and would prove nothing.
    open(own);
    ASSERT_EQ(ops->insert_page_from_file(doc, source.c_str(), nullptr, 1), KWPW_OK);
    const std::string grown = testFolder() + "/grown.ofd";
    ASSERT_EQ(ops->save_document_as(doc, grown.c_str()), KWPW_OK);
    for (const std::string &file : { joined, grown, out("pdf") }) {
        open(file);
        EXPECT_EQ(ops->get_perm_print(doc), 0) << file;
        // The array is zeroed and one byte less than its size is offered, so the text ends with a
        // zero in any case. The PDF is expected to keep the ban on printing but to give no end.
        char end[32] = "";
        ops->get_perm_valid_end(doc, end, sizeof end - 1);
        EXPECT_STREQ(end, file == out("pdf") ? "" : "2099-12-31") << file;
    }
    // The loop has left doc on the PDF, its last file.
    kwpw_page *page = ops->load_page(doc, 1); // it only forbids
    EXPECT_NE(colour(page, 5, 5), "");
    ops->drop_page(page);
}
