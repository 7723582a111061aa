// What somebody has covered stays covered on every road out of a document.
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

namespace {

const float px = 96 / 25.4f; // of a millimetre

std::string line(int id, int top, const std::string &text)
{
    return "<ofd:TextObject ID=\"" + std::to_string(id) + "\" Boundary=\"5 " + std::to_string(top)
        + " 40 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"6\" DeltaX=\"g 6 3\">" + text
        + "</ofd:TextCode></ofd:TextObject>";
}

class Masks : public TableTest {
protected:
    // A page with "secret" and "public" below it, and a mask of that kind over the first.
    void openMasked(const std::string &name, int kind)
    {
        open(name);
        kwpw_page *page = ops->load_page(doc, 1);
        kwpw_annot *mask = ops->page_create_annot(page, kind);
        const float white[] = { 1, 1, 1, 1 }, right = 45 * px, bottom = 15 * px;
        EXPECT_EQ(ops->annot_set_rect(mask, 0, 0, right, bottom), KWPW_OK);
        EXPECT_EQ(ops->annot_set_rectangle_path(mask, 0, 0, right, bottom), KWPW_OK);
        EXPECT_EQ(ops->annot_set_fill_color(mask, white, 4), KWPW_OK);
        if (kind == KWPW_ANNOT_PAPER_MASK) {
            EXPECT_EQ(ops->annot_set_invisible(mask), KWPW_OK);
        }
        EXPECT_EQ(ops->annot_notify(mask), KWPW_OK);
        ops->drop_page(page);
    }
    std::string plainPackage() const
    {
        PackageBuilder package;
        package.size = "0 0 50 50";
        package.page(line(8, 5, "secret") + line(9, 25, "public"));
        return package.file("plain.ofd");
    }
    std::string plainPdf()
    {
        const std::string pdf = testFolder() + "/plain.pdf";
        EXPECT_EQ(ops->document_convert_file(plainPackage().c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0),
            KWPW_OK);
        return pdf;
    }
    // What can be selected and found on the first page.
    std::string text(kwpw_document *of)
    {
        std::string result;
        kwpw_page *page = ops->load_page(of, 1);
        kwpw_text *text = nullptr;
        EXPECT_EQ(ops->page_load_text(page, &text), KWPW_OK);
        for (int i = 0; i < ops->text_count_glyphs(page, text); ++i) {
            int code = 0;
            ops->text_glyph_geometry(
                page, ops->text_get_glyph(page, text, i), &code, nullptr, nullptr, nullptr, nullptr, nullptr);
            result += char(code);
        }
        ops->page_drop_text(page, text);
        ops->drop_page(page);
        return result;
    }
    std::string textOfFile(const std::string &name)
    {
        kwpw_document *file = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &file, 0), KWPW_OK);
        const std::string result = text(file);
        ops->close_document(file);
        return result;
    }
    // Dark pixels of the first page between these heights.
    bool showsInk(const std::string &name, int top, int bottom)
    {
        kwpw_document *file = nullptr;
        EXPECT_EQ(ops->open_document(name.c_str(), &file, 0), KWPW_OK);
        kwpw_page *page = ops->load_page(file, 1);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const int width = ops->pixmap_get_width(pixmap) * 4;
        const unsigned char *samples = ops->pixmap_get_samples(pixmap);
        const bool ink = std::any_of(samples + int(float(top) * px) * width,
            samples + int(float(bottom) * px) * width, [](unsigned char value) { return value < 99; });
        ops->drop_pixmap(file, pixmap);
        ops->drop_page(page);
        ops->close_document(file);
        return ink;
    }
};

// Letters may stand apart, each with its own tags.
bool has(const std::string &text, const char *word)
{
    std::string letters;
    bool tag = false;
    for (char c : text) {
        tag = c == '<' || (tag && c != '>');
        if (!tag && c != ' ' && c != '>')
            letters += c;
    }
    return letters.find(word) != std::string::npos;
}

} // namespace

TEST_F(Masks, CoverTheTextInTheWindowAndInEveryFile)
{
    for (const std::string &source : { plainPackage(), plainPdf() })
        for (int kind : { KWPW_ANNOT_SCREEN_MASK, KWPW_ANNOT_RECTANGLE_DS }) {
            openMasked(source, kind);
            const std::string seen = text(doc);
            EXPECT_FALSE(has(seen, "secret")) << source << seen;
            EXPECT_TRUE(has(seen, "public")) << source << seen;
            const std::string other = source.back() == 'f' ? "ofd" : "pdf";
            for (const std::string format : { "txt", "html", "xhtml", "svg", other.c_str() }) {
                if (format == "ofd" && source == plainPackage())
                    continue;
                const std::string target = testFolder() + "/masked." + format;
                ASSERT_EQ(
                    ops->document_convert_range(doc, target.c_str(), format.c_str(), 1, nullptr, 0), KWPW_OK)
                    << format;
                const std::string text = format == other ? textOfFile(target) : readFile(target);
                EXPECT_FALSE(has(text, "secret")) << source << " " << format;
                EXPECT_EQ(has(text, "public"), format != "svg") << source << " " << format;
                if (format == other) {
                    EXPECT_FALSE(showsInk(target, 5, 14)) << source;
                    EXPECT_TRUE(showsInk(target, 25, 35)) << source;
                }
            }
        }
}

// What it covers is read on the screen, and missing on paper, wherever the page goes.
TEST_F(Masks, ForPaperGoAlongToOtherFiles)
{
    openMasked(plainPackage(), KWPW_ANNOT_PAPER_MASK);
    const std::string source = testFolder() + "/paper.ofd", pdf = testFolder() + "/paper.pdf";
    ASSERT_EQ(ops->save_document_as(doc, source.c_str()), KWPW_OK);
    ASSERT_EQ(ops->document_convert(doc, pdf.c_str(), "pdf", 1), KWPW_OK);
    const std::string joined = testFolder() + "/joined.ofd", names = source + '\0';
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "ofd", "", names.data(), int(names.size())), KWPW_OK);
    const std::string back = testFolder() + "/back.ofd";
    ASSERT_EQ(ops->document_convert_file(pdf.c_str(), back.c_str(), "", "ofd", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { source, pdf, joined, back }) {
        EXPECT_TRUE(has(textOfFile(file), "secret")) << file;
        EXPECT_TRUE(showsInk(file, 5, 14)) << file;
        open(file);
        const std::string print = testFolder() + "/print.pdf";
        const float page[4] = { 0, 0, 50 * px, 50 * px }, place[4] = { 0, 0, 142, 142 };
        kwpw_sheets *sheets = ops->new_sheets(doc, print.c_str());
        EXPECT_EQ(ops->sheets_begin(sheets, 142, 142), KWPW_OK);
        EXPECT_EQ(ops->sheets_add_page(sheets, 1, 0, page, place, 0x307, 96), KWPW_OK);
        EXPECT_EQ(ops->sheets_end(sheets, true), KWPW_OK);
        EXPECT_FALSE(showsInk(print, 5, 14)) << file;
        EXPECT_TRUE(showsInk(print, 25, 35)) << file;
    }
}

// In its document, in one of another kind, and where its page is copied into another of its own.
TEST_F(Masks, CoverFormFields)
{
    std::string bytes = readFile(PdfFile({ "1 g" }, 50, 50, "/AcroForm<</Fields[31 0 R 32 0 R]>>").name);
    bytes.replace(bytes.find("/Resources"), 10, "/Annots[31 0 R 32 0 R]/Resources");
    bytes.insert(bytes.find("xref"),
        "31 0 obj<</Subtype/Widget/FT/Tx/T(a)/V(secret)/F 4/Rect[9 108 130 130]>>endobj\n"
        "32 0 obj<</Subtype/Widget/FT/Tx/T(b)/V(public)/F 4/Rect[9 40 130 62]>>endobj\n");
    openMasked(writeFile("form.pdf", bytes), KWPW_ANNOT_SCREEN_MASK);
    const std::string own = testFolder() + "/own.pdf", other = testFolder() + "/other.ofd",
                      copied = testFolder() + "/copied.pdf";
    ASSERT_EQ(ops->save_document_as(doc, own.c_str()), KWPW_OK);
    ASSERT_EQ(ops->document_convert(doc, other.c_str(), "ofd", 1), KWPW_OK);
    EXPECT_FALSE(has(textOfFile(other), "secret"));
    EXPECT_TRUE(has(textOfFile(other), "public"));
    open(plainPdf());
    ASSERT_EQ(ops->insert_page_from_file(doc, own.c_str(), nullptr, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, copied.c_str()), KWPW_OK);
    for (const std::string &file : { own, other, copied }) {
        EXPECT_FALSE(showsInk(file, 2, 14)) << file;
        EXPECT_TRUE(showsInk(file, 28, 36)) << file;
    }
}

TEST_F(Masks, LeaveTheAnnotationsBesideThem)
{
    const float red[] = { 1, 0, 0, 1 };
    for (const std::string &source : { plainPackage(), plainPdf() }) {
        openMasked(source, KWPW_ANNOT_SCREEN_MASK);
        kwpw_page *page = ops->load_page(doc, 1);
        for (const int top : { 12, 30 }) { // the first reaches under the mask
            kwpw_annot *annot = ops->page_create_annot(page, KWPW_ANNOT_RECTANGLE);
            const float left = 5 * px, right = 20 * px, y = float(top) * px;
            EXPECT_EQ(ops->annot_set_rect(annot, left, y, right, y + 20), KWPW_OK);
            EXPECT_EQ(ops->annot_set_rectangle_path(annot, left, y, right, y + 20), KWPW_OK);
            EXPECT_EQ(ops->annot_set_fill_color(annot, red, 4), KWPW_OK);
            EXPECT_EQ(ops->annot_set_remark(annot, std::to_string(top).c_str()), KWPW_OK);
            EXPECT_EQ(ops->annot_notify(annot), KWPW_OK);
        }
        ops->drop_page(page);
        const std::string format = source.back() == 'f' ? "ofd" : "pdf",
                          target = testFolder() + "/." + format;
        ASSERT_EQ(ops->document_convert(doc, target.c_str(), format.c_str(), 1), KWPW_OK);
        open(target);
        page = ops->load_page(doc, 1);
        ASSERT_EQ(ops->page_count_annots(page), 1) << source;
        EXPECT_STREQ(ops->annot_get_remark(ops->page_first_annot(page)), "30");
        ops->drop_page(page);
    }
}
