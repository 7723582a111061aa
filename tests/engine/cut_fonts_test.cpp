/*
 * Puts one font of a chosen kind into a small PDF, lets the engine cut the font, and compares page
 * 1 before and after. newFont makes the font, with type1Font writing the Type 1 kind by hand.
 * twoPages saves it with its two pages as font.pdf in the test folder, and firstPage reads back
 * the pixels, the text and the number of glyphs that draw something. Files keep fixed names there,
 * so what is needed of an old state has to be read before the next step writes over it.
 */
#include "engine/fitz/cut_font.h"
#include "engine/fitz/font_list.h"
#include "engine/pdf/cut_fonts.h"
#include "tests/engine/file_content.h"
#include "tests/engine/table_test.h"

namespace {

// The cipher of Type 1 fonts, where the key moves on with each encrypted byte, not with the plain
// one. With key 4330 the first '1' (0x31) is combined with 4330 >> 8 = 16 and gives 0x21, and the
// next key is (33 + 4330) * 52845 + 22719, cut to 16 bits: 29806. The cut keeps key >> 8 within
// one byte.
std::string encrypted(const std::string &text, unsigned key)
{
    std::string result;
    for (const char byte : text) {
        result += char((unsigned char)byte ^ key >> 8);
        key = (((unsigned char)result.back() + key) * 52845 + 22719) & 0xffff;
    }
    return result;
}

// Bars of different widths. The letter B has the accent that it is made of.
std::string type1Font()
{
    // A number from -107 to 107 is stored as the byte 139 + number, so width must not exceed 107.
    // Width 20 gives 159 to go right and 119 to go back, and \xef is 100, both the advance and the
    // height. The four characters in front are skipped by the reader after decryption. The length
    // has to count them too, because RD reads exactly that many bytes, whatever they are.
    const auto bar = [](const char *name, int width) {
        const std::string right(1, char(139 + width)), left(1, char(139 - width));
        const std::string outline = encrypted(
            "1234\x8b\xef\x0d\x8b\x8b\x15" + right + "\x06\xef\x07" + left + "\x06\x09\x0e", 4330);
        return '/' + std::string(name) + ' ' + std::to_string(outline.size()) + " RD " + outline + " ND\n";
    };
    // Operator 12 6 composes a letter from two others, named by their codes in the standard
    // encoding, not in that of the font. \xcc is 204 - 139 = 65, the A. The accent needs two
    // bytes, as 194 is above 107: \xf7\x56 is 86 + 108 = 194.
    const std::string parts = encrypted(
        "1234\x8b\xef\x0d\x8b\x8b\x8b\xcc\xf7\x56\x0c\x06\x0e", 4330); // A, acute
    return "%!PS-AdobeFont-1.0: Bars\n/FontName /Bars def\n/FontType 1 def\n/PaintType 0 def\n"
           "/FontMatrix [0.01 0 0 0.01 0 0] readonly def\n/FontBBox {0 0 100 100} readonly def\n"
           "/Encoding 256 array\n0 1 255 {1 index exch /.notdef put} for\ndup 65 /A put\ndup 66 /B put\n"
           "dup 81 /Q put\nreadonly def\ncurrentfile eexec\n"
        + encrypted("1234dup /Private 8 dict dup begin\n/RD {string currentfile exch readstring pop} def\n"
                    "/ND {def} def\n/password 5839 def\n/CharStrings 9 dict dup begin\n"
                + bar(".notdef", 1) + bar("Q", 30) + bar("A", 20) + bar("acute", 40) + "/B "
                + std::to_string(parts.size()) + " RD " + parts
                + " ND\nend end\nmark currentfile closefile\n",
            55665)
        + "\n" + std::string(512, '0') + "\ncleartomark\n";
}

enum Kind { TRUE_TYPE, CFF, TYPE1 };

// The caller owns the result and has to drop it. The Type 1 bytes are copied into a buffer because
// the string ends with this function, and the font holds on to that buffer after it is dropped
// here.
fz_font *newFont(fz_context *ctx, Kind kind)
{
    if (kind == CFF) {
        int length = 0;
        const unsigned char *const file = fz_lookup_base14_font(ctx, "Times-Roman", &length);
        return fz_new_font_from_memory(ctx, "Own", file, length, 0, 0);
    }
    if (kind == TRUE_TYPE) {
        kw_font_request request;
        request.name = "Liberation Sans";
        kw_font_match match;
        return kw_new_system_font(ctx, kw_lookup_font(request, &match), 0, false);
    }
    const std::string file = type1Font();
    fz_buffer *bytes = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(file.data()), file.size());
    fz_font *font = fz_new_font_from_buffer(ctx, "Bars", bytes, 0, 0);
    fz_drop_buffer(ctx, bytes);
    return font;
}

// Two pages with the same font, which show A and B, and Q below a mask. Each has a long line of them besides
// that is too small to be seen.
std::string twoPages(Kind kind)
{
    const TestContext ctx;
    const std::string path = testFolder() + "/font.pdf";
    pdf_document *pdf = pdf_create_document(ctx);
    fz_font *font = newFont(ctx, kind);
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 1),
            *fonts = pdf_dict_put_dict(ctx, resources, PDF_NAME(Font), 1);
    pdf_dict_puts_drop(ctx, fonts, "F",
        kind == TRUE_TYPE ? pdf_add_cid_font(ctx, pdf, font)
                          : pdf_add_simple_font(ctx, pdf, font, PDF_SIMPLE_ENCODING_LATIN));
    for (const std::string letters : { "AB", "Q" }) {
        std::string codes;
        for (const char letter : letters) {
            char code[8];
            // The CID font is addressed by glyph number in four hex digits, the simple ones by
            // character code in two, so "AB" becomes 4142 there.
            snprintf(code, sizeof code, kind == TRUE_TYPE ? "%04x" : "%02x",
                kind == TRUE_TYPE ? fz_encode_character(ctx, font, letter) : letter);
            codes += code;
        }
        std::string line;
        for (int i = 0; i < 300; ++i)
            line += codes;
        // Render mode 3 neither fills nor strokes, so the 300 repetitions are text for a reader
        // but leave no ink.
        const std::string content = "BT /F 60 Tf 20 30 Td <" + codes + "> Tj /F 0.1 Tf 3 Tr <" + line
            + "> Tj ET";
        fz_buffer *text = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(content.data()), content.size());
        pdf_obj *page = pdf_add_page(ctx, pdf, { 0, 0, 200, 100 }, 0, resources, text);
        if (letters == "Q") {
            pdf_obj *mask = pdf_new_dict(ctx, pdf, 4),
                    *annots = pdf_dict_put_array(ctx, page, PDF_NAME(Annots), 1);
            pdf_dict_put(ctx, mask, PDF_NAME(Subtype), PDF_NAME(Square));
            pdf_dict_put_rect(ctx, mask, PDF_NAME(Rect), { 5, 5, 195, 95 });
            pdf_dict_puts_drop(ctx, mask, "KWAnnot", pdf_new_text_string(ctx, "RectMask"));
            pdf_array_push_drop(ctx, annots, pdf_add_object_drop(ctx, pdf, mask));
        }
        // Position -1 appends, which makes AB page 1 and Q page 2.
        pdf_insert_page(ctx, pdf, -1, page);
        pdf_drop_obj(ctx, page);
        fz_drop_buffer(ctx, text);
    }
    pdf_save_document(ctx, pdf, path.c_str(), nullptr);
    pdf_drop_obj(ctx, resources);
    fz_drop_font(ctx, font);
    pdf_drop_document(ctx, pdf);
    return path;
}

struct Page {
    std::string pixels, text;
    int outlines = 0; // in the font
};

// A font path that starts with 'A' is looked up in the catalogue, for AcroForm, and any other in
// page 1. Without scaling, a point is a pixel, and grey without alpha takes one byte for each. The
// PDF view belongs to the opened file, so only the file is dropped.
Page firstPage(const std::string &path, const char *fontName = "Resources/Font/F")
{
    const TestContext ctx;
    Page page;
    fz_document *file = fz_open_document(ctx, path.c_str());
    fz_pixmap *pixels = fz_new_pixmap_from_page_number(ctx, file, 0, fz_identity, fz_device_gray(ctx), 0);
    page.pixels.assign(reinterpret_cast<char *>(pixels->samples), size_t(pixels->h * pixels->stride));
    fz_drop_pixmap(ctx, pixels);
    page.text = textOf(ctx, fz_new_buffer_from_page_number(ctx, file, 0, nullptr));
    pdf_document *pdf = pdf_document_from_fz_document(ctx, file);
    pdf_obj *own = *fontName == 'A'
        ? pdf_dict_getp(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)), fontName)
        : pdf_dict_getp(ctx, pdf_lookup_page_obj(ctx, pdf, 0), fontName);
    pdf_font_desc *font = pdf_load_font(ctx, pdf, nullptr, own);
    EXPECT_TRUE(font->is_embedded);
    // Glyph 0 is the one for missing characters and does not count. Neither does a glyph that
    // exists but draws nothing, such as a space.
    for (int glyph = 1; glyph < font->font->glyph_count; ++glyph) {
        fz_path *outline = fz_outline_glyph(ctx, font->font, glyph, fz_identity);
        page.outlines += outline && !fz_is_empty_rect(fz_bound_path(ctx, outline, nullptr, fz_identity));
        fz_drop_path(ctx, outline);
    }
    pdf_drop_font(ctx, font);
    fz_drop_document(ctx, file);
    return page;
}

} // namespace

class CutFonts : public TableTest { };

// A page that leaves its document looks and reads as before, and its font has no letter that others show, or
// that a mask covers.
TEST_F(CutFonts, LeaveThePageAsItIs)
{
    // A blank page or a font with nothing to spare would pass the comparisons below without
    // proving anything, so both are ruled out first. Two outlines are A and B. In the Type 1 font,
    // B must then bring its accent within its own outline, as a separate accent would be a third.
    for (const auto &[kind, outlines] : { std::pair(TRUE_TYPE, 2), { CFF, 2 }, { TYPE1, 2 } }) {
        const std::string source = twoPages(kind), part = testFolder() + "/part.pdf";
        const Page before = firstPage(source);
        EXPECT_NE(before.pixels.find_first_not_of('\xff'), std::string::npos) << kind;
        EXPECT_GT(before.outlines, outlines) << kind;
        for (const char *pages : { "1", "1-2" }) {
            ASSERT_EQ(
                ops->document_convert_file(source.c_str(), part.c_str(), "", "pdf", 1, pages, 0), KWPW_OK);
            const Page after = firstPage(part);
            EXPECT_EQ(after.pixels, before.pixels) << kind;
            EXPECT_EQ(after.text, before.text) << kind;
            EXPECT_EQ(after.outlines, outlines) << kind << ' ' << pages;
            const std::string content = contentOf(part); // where A and B have the first numbers now
            // The length 6 is given because the text contains zero bytes. In the simple fonts the
            // new codes are 33 and 34, '!' and '"'.
            EXPECT_NE(content.find(kind == TRUE_TYPE ? std::string("(\0\1\0\2)", 6) : "(!\")"), content.npos)
                << kind;
            EXPECT_EQ(content.find("/Q put"), std::string::npos) << kind;
        }
        const std::string sheet = testFolder() + "/sheet.pdf"; // the first page alone
        const float page[4] = { 0, 0, 266, 133 }, place[4] = { 0, 0, 200, 100 };
        open(source);
        kwpw_sheets *sheets = ops->new_sheets(doc, sheet.c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 200, 100), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, 0x307, 96), KWPW_OK);
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
        EXPECT_NE(contentOf(sheet).find(kind == TRUE_TYPE ? std::string("(\0\1\0\2)", 6) : "(!\")"),
            std::string::npos)
            << kind;
    }
}

// The header promises 0xffff tables, whose list alone would take 12 + 65535 * 16 = 1048572 bytes,
// but the file has 36.
TEST_F(CutFonts, ReadNoTableBehindTheEndOfTheirFile)
{
    EXPECT_EQ(kw_find_cff(std::string("OTTO\xff\xff", 6) + std::string(30, '\0')).second, size_t(0));
}

// Two fonts may share a file: one that pages draw with, and one for what is filled in. Nobody can fill in
// anything with a part of a font, whether its name tells that or not.
TEST_F(CutFonts, KeepEveryLetterForForms)
{
    for (const auto &[kind, whole] : { std::pair(CFF, true), { TYPE1, false } }) {
        const TestContext ctx;
        const std::string path = twoPages(kind);
        const int before = firstPage(path).outlines;
        fz_document *file = fz_open_document(ctx, path.c_str());
        pdf_document *pdf = pdf_document_from_fz_document(ctx, file);
        // Either the form gets a dictionary of its own that leads to the same font file, or it
        // shares the very object of the page. In the first case cutting must not touch what the
        // form uses, in the second both see the same cut font. The reference is kept because
        // storing it gives one away, and own is only borrowed.
        pdf_obj *own = pdf_dict_getp(ctx, pdf_lookup_page_obj(ctx, pdf, 0), "Resources/Font/F"),
                *form = pdf_dict_put_dict(
                    ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)), PDF_NAME(AcroForm), 1);
        pdf_dict_putp_drop(ctx, form, "DR/Font/Fill",
            whole ? pdf_add_object_drop(ctx, pdf, pdf_copy_dict(ctx, own)) : pdf_keep_obj(ctx, own));
        kw_pdf_cut_fonts(ctx, pdf, 0, 1);
        pdf_save_document(ctx, pdf, path.c_str(), nullptr);
        fz_drop_document(ctx, file);
        EXPECT_EQ(firstPage(path, "AcroForm/DR/Font/Fill").outlines, whole ? before : 2);
        EXPECT_EQ(firstPage(path).outlines, 2) << "what the page shows needs no more for that";
    }
}
