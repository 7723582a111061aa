// What is gone from a package is gone from its fonts, too, however it is saved.
#include "engine/fitz/font_list.h"
#include "engine/fitz/util.h"
#include "engine/ofd/write/font_file.h"
#include "tests/engine/file_content.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

#include <functional>
#include <ft2build.h>
#include FT_FREETYPE_H

namespace {

// A font whose letters are numbered from 1 as they stand here: office programs count them as a text has them.
std::string fontThatSpells(const std::u32string &text)
{
    const TestContext ctx;
    kw_font_request request;
    request.name = "宋体";
    kw_font_match match = FONT_NONE;
    fz_font *const whole = kw_new_system_font(ctx, kw_lookup_font(request, &match), 0, false);
    ofd_font_plan plan;
    // The glyph is added before its number is taken, so numbers start at 1 and 0 stays free for
    // the missing glyph. 龚翀甲丙乙 gives 龚 1, 翀 2, 甲 3, 丙 4 and 乙 5, which are the numbers that the
    // glyph lists on page 2 use.
    for (const char32_t letter : text) {
        plan.glyphs.push_back(fz_encode_character(ctx, whole, int(letter)));
        plan.characters[int(letter)] = int(plan.glyphs.size());
    }
    const std::string file = textOf(ctx, ofd_new_font_file(ctx, whole, "F", plan));
    fz_drop_font(ctx, whole);
    return file;
}

// The letters of the package's font by their numbers.
std::u32string spelledIn(const std::string &package)
{
    const TestContext ctx;
    fz_archive *const archive = fz_open_zip_archive(ctx, package.c_str());
    fz_font *const font = fz_new_font_from_buffer(
        ctx, nullptr, fz_read_archive_entry(ctx, archive, "Doc_0/f.otf"), 0, 0);
    // A glyph that no character leads to stays '-', so a comparison also fails when a shape was
    // left in the font and only its code was taken out.
    std::u32string letters(size_t(font->glyph_count), U'-');
    const auto face = static_cast<FT_Face>(font->ft_face);
    FT_UInt glyph = 0;
    // FreeType reports the end of the characters by setting the glyph to 0.
    for (FT_ULong code = FT_Get_First_Char(face, &glyph); glyph; code = FT_Get_Next_Char(face, code, &glyph))
        letters[glyph] = char32_t(code);
    // Gives back the reference that came with reading the entry; the font holds one of its own. It
    // must come before the font is dropped, as the pointer is taken from the font.
    fz_drop_buffer(ctx, font->buffer);
    fz_drop_font(ctx, font);
    fz_drop_archive(ctx, archive);
    // Leaves out number 0, the missing glyph, so the first letter returned is number 1.
    return letters.substr(1);
}

std::string text(int id, int y, const std::string &letters, const std::string &glyphs)
{
    // Counts three bytes for a letter, which holds for the Chinese letters used here: 龚翀甲 has 9
    // bytes and gives 3. With an empty glyph list the text names its letters by character alone.
    const std::string count = std::to_string(letters.size() / 3);
    return "<ofd:TextObject ID=\"" + std::to_string(id) + "\" Boundary=\"5 " + std::to_string(y)
        + " 40 10\" Font=\"2\" Size=\"5\">"
        + (glyphs.empty() ? ""
                          : "<ofd:CGTransform CodePosition=\"0\" CodeCount=\"" + count + "\" GlyphCount=\""
                    + count + "\"><ofd:Glyphs>" + glyphs + "</ofd:Glyphs></ofd:CGTransform>")
        + "<ofd:TextCode X=\"0\" Y=\"6\" DeltaX=\"g 9 5\">" + letters + "</ofd:TextCode></ofd:TextObject>";
}

class GoneLetters : public TableTest {
protected:
    // Page 1 finds its letters by character and page 2 by glyph number, so a font that is numbered
    // anew would spoil page 2 unless its glyph lists change along with it. Page 2 has four
    // objects: two lines, a text whose font 77 is declared nowhere, and a picture. 龚 and 翀 stand
    // only on page 1, 乙 only on page 2.
    GoneLetters()
    {
        PackageBuilder package;
        package.size = "0 0 50 50";
        package.commonData = "<ofd:PublicRes>Res.xml</ofd:PublicRes>";
        package.part("Doc_0/Res.xml",
            PackageBuilder::root("Res")
                + "<ofd:Fonts><ofd:Font ID=\"2\" FontName=\"F\"><ofd:FontFile>f.otf</ofd:FontFile></ofd:Font>"
                  "</ofd:Fonts><ofd:MultiMedias><ofd:MultiMedia ID=\"3\" Type=\"Image\"><ofd:MediaFile>p.png"
                  "</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
        package.part("Doc_0/p.png", rgbPicture(2, 2, { 250, 9, 90 }));
        package.part("Doc_0/f.otf", fontThatSpells(U"龚翀甲丙乙"));
        package.page(text(8, 5, "龚翀甲", ""))
            .page(text(9, 5, "丙甲", "4 3") + text(10, 25, "乙丙", "5 4")
                + "<ofd:TextObject ID=\"12\" Boundary=\"5 40 9 9\" Font=\"77\" Size=\"5\"><ofd:TextCode "
                  "X=\"0\" "
                  "Y=\"6\">x</ofd:TextCode></ofd:TextObject>" // nobody has that font
                + "<ofd:ImageObject ID=\"11\" Boundary=\"30 30 9 9\" CTM=\"9 0 0 9 0 0\" ResourceID=\"3\"/>");
        file = package.file("letters.ofd");
        open(file);
    }

    // Returns the raw samples of a page, four bytes a pixel, copied before the pixmap is dropped.
    // Callers compare them inside EXPECT_TRUE, so a failure does not print them.
    std::string look(int number)
    {
        kwpw_page *const page = ops->load_page(doc, number);
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        const std::string pixels(reinterpret_cast<const char *>(ops->pixmap_get_samples(pixmap)),
            size_t(ops->pixmap_get_width(pixmap)) * ops->pixmap_get_height(pixmap) * 4);
        ops->drop_pixmap(doc, pixmap);
        ops->drop_page(page);
        return pixels;
    }
    // Whoever goes on sees what was written.
    void expectSameWhenReopened(const std::string &path)
    {
        // All pages have to be drawn before open replaces the document. Afterwards doc is the
        // reopened one.
        std::vector<std::string> looks;
        for (int page = 1; page <= ops->count_pages(doc); ++page)
            looks.push_back(look(page));
        open(path);
        for (size_t page = 1; page <= looks.size(); ++page)
            EXPECT_TRUE(look(int(page)) == looks[page - 1]) << page;
    }

    // The path of the package, which the tests overwrite when they save in place.
    std::string file;
};

} // namespace

TEST_F(GoneLetters, LeaveTheFontWithTheirPageOrWord)
{
    // The last case captures this by reference, so it has to live as long as the table.
    const float baseline[2] = { 0, 20 };
    // What is left is given in the order of glyph numbers. A font that is written anew has its
    // letters by code point: 丙 4E19, 乙 4E59, 甲 7532, 翀 7FC0, 龚 9F9A. With nothing changed the old
    // order stays.
    const struct {
        const char *what;
        std::function<int(kwpw_page *second)> change;
        std::u32string left;
    } cases[] = {
        { "nothing", [](kwpw_page *) { return 0; }, U"龚翀甲丙乙" },
        { "a page", [this](kwpw_page *) { return ops->delete_page(doc, 1); }, U"丙乙甲" },
        { "a text",
            [this](kwpw_page *page) {
                // Deletes 丙甲, the first line of page 2. The other texts still use both letters, so
                // all five stay and only their numbers change.
                return ops->object_delete(ops->object_first_child(ops->page_first_object(page)));
            },
            U"丙乙甲翀龚" },
        { "a word",
            [&](kwpw_page *page) {
                // The second line goes from 乙丙 to 丙. No other text has 乙, so that letter leaves
                // the font.
                kwpw_block *const line = ops->object_next(ops->page_first_object(page));
                return ops->object_set_text(ops->object_first_child(line), "丙", "", 0, baseline);
            },
            U"丙甲翀龚" },
    };
    // Read once at the start, because saving in place overwrites the file and each round needs the
    // full font again.
    const std::string original = readFile(file);
    // Runs each change twice, saved over its own file and saved under another name.
    for (const auto &each : cases)
        for (const bool inPlace : { true, false }) {
            SCOPED_TRACE(each.what);
            open(writeFile("letters.ofd", original));
            kwpw_page *const page = ops->load_page(doc, 2);
            ASSERT_EQ(each.change(page), KWPW_OK);
            ops->drop_page(page);
            const std::string saved = inPlace ? file : testFolder() + "/other.ofd";
            ASSERT_EQ(inPlace ? ops->save_document(doc) : ops->save_document_as(doc, saved.c_str()), KWPW_OK);
            EXPECT_TRUE(spelledIn(saved) == each.left);
            // The open document must agree with the font just written: a second save that still
            // counted by the old numbers would pick the wrong letters.
            ASSERT_EQ(ops->save_document(doc), KWPW_OK); // once more, from what is open
            EXPECT_TRUE(spelledIn(saved) == each.left);
            expectSameWhenReopened(saved);
        }
}

// Whoever goes on with the document can take back what he did, also after it was saved.
TEST_F(GoneLetters, ComeBackWithWhatIsTakenBack)
{
    // Taken before the first change, to compare with the page once all is taken back.
    const std::string before = look(2);
    kwpw_page *const page = ops->load_page(doc, 2);
    for (int objects = 4; objects > 0; --objects) {
        // Each deletion gets a step of its own, so the loop further down can take the four back
        // one at a time.
        ASSERT_EQ(ops->page_keep_content(page), KWPW_OK);
        ASSERT_EQ(ops->object_delete(ops->object_first_child(ops->page_first_object(page))), KWPW_OK);
    }
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    // Only the letters of page 1 are left, by code point.
    EXPECT_TRUE(spelledIn(file) == U"甲翀龚");
    // The name must be gone from the zip directory as well as from the resource file, and
    // contentOf covers both.
    EXPECT_EQ(contentOf(file).find("p.png"), std::string::npos);
    for (int objects = 4; objects > 0; --objects) {
        ASSERT_EQ(ops->page_end_content(page, 1), KWPW_OK);
        // Saves after each step, so the font also has to grow again from packages that were
        // already reduced.
        ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    }
    EXPECT_NE(contentOf(file).find("p.png"), std::string::npos);
    // Letters and numbers are as at the start, not by code point, so the glyph lists 4 3 and 5 4
    // of page 2 fit again.
    EXPECT_TRUE(spelledIn(file) == U"龚翀甲丙乙") << "nothing is gone";
    EXPECT_TRUE(look(2) == before);
    ops->drop_page(page);
    expectSameWhenReopened(file);
}

TEST_F(GoneLetters, AreGoneBehindAPasswordAndASeal)
{
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    for (const char *password : { "one", "two" }) {
        ASSERT_EQ(ops->document_pwd_encrypt(doc, "admin", password), KWPW_OK);
        ASSERT_EQ(ops->save_document(doc), KWPW_OK);
        // Follows the save, so the file stays encrypted while the open document is ready for the
        // next password.
        ASSERT_EQ(ops->document_pwd_decrypt(doc, "admin", password), KWPW_OK);
        // The font cannot be read from the encrypted file directly. A second document opens it
        // with the password, takes the encryption off and saves a plain copy, which is then looked
        // into.
        Signed other(file);
        EXPECT_EQ(ops->open_encrypt_document(other, "admin", password), KWPW_OK);
        ASSERT_EQ(ops->document_pwd_decrypt(other, "admin", password), KWPW_OK);
        EXPECT_TRUE(spelledIn(other.save()) == U"丙乙甲");
    }
    // Writes the file without a password, so that it can be read directly.
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    EXPECT_TRUE(spelledIn(file) == U"丙乙甲");

    TestProvider provider;
    ASSERT_EQ(kwpw_sign_page(doc, provider, provider.seal.data(), int(provider.seal.size()), "1001", 4, 0.7f,
                  0.7f, 40, 40, 1),
        KWPW_OK);
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    EXPECT_TRUE(spelledIn(file) == U"丙乙甲");
    // The font was reduced before the seal was set, and saving afterwards must not touch it again,
    // or the seal would no longer fit.
    EXPECT_EQ(Signed(file).verify(provider), "0");
    expectSameWhenReopened(file);
}

// A signature holds the letters for as long as it can be good.
TEST_F(GoneLetters, AreGoneFromASealThatIsBrokenAnyway)
{
    TestProvider provider;
    Signed sealed(file);
    ASSERT_EQ(sealed.sign(provider), KWPW_OK);
    open(sealed.save());
    ASSERT_EQ(ops->save_document(doc), KWPW_OK);
    // Nothing was deleted yet, so the signed package keeps its font as it was, with the letters in
    // their first order.
    EXPECT_TRUE(spelledIn(sealed.save()) == U"龚翀甲丙乙");
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, file.c_str()), KWPW_OK);
    // Deleting page 1 has broken the seal, so there is nothing left to preserve: 龚 and 翀 go, and
    // the rest is numbered anew.
    EXPECT_TRUE(spelledIn(file) == U"丙乙甲");
}
