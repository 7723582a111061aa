// Signed documents for tests: signing, saving and checking through the table, and changing their parts.
#ifndef TESTS_ENGINE_SIGNED_DOCUMENT_H
#define TESTS_ENGINE_SIGNED_DOCUMENT_H

#include "engine/table/kind.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/seal_maker.h"

#include <gtest/gtest.h>
#include <stdexcept>

// An open document of the table, closed at the end.
class Signed {
public:
    // A failed open is seen by the null pointer, not by the code the table returns. When this
    // throws, the destructor does not run, and there is nothing to close.
    explicit Signed(const std::string &path)
    {
        kwpw_open_document(path.c_str(), &doc, 0);
        if (!doc)
            throw std::runtime_error("cannot open " + path);
    }
    ~Signed() { kwpw_close_document(doc); }
    Signed(const Signed &) = delete;
    Signed &operator=(const Signed &) = delete;
    // The pointer stays owned here, so a temporary such as Signed(path) serves for the one full
    // expression it stands in.
    operator kwpw_document *() const { return doc; }

    // x and y are shares of the page and place the upper left corner of the seal, which is 40 mm
    // wide and high. On a page of 210 by 297 mm, 0.5 and 0.3 put its middle at 105 + 20 = 125 and
    // 89 + 20 = 109 mm.
    kwpw_result sign(TestProvider &provider, int page = 1, float x = 0.5f, float y = 0.5f)
    {
        const std::string &seal = provider.seal;
        return kwpw_sign_page(doc, provider, seal.data(), int(seal.size()), "1001", 4, x, y, 40, 40, page);
    }
    // As a program that takes documents with missing parts, too.
    kwpw_result signAnyhow(TestProvider &provider)
    {
        // Clearing comes first, as it would wipe what is filled in next. The record then holds the
        // present counts, marked as searched, before sign runs.
        doc->damage = {};
        doc->damage.searched = true;
        doc->damage.count = doc->kind->count_damage(doc);
        doc->damage.pages = kwpw_count_pages(doc);
        return sign(provider);
    }
    // "0 partly 101": the answers for all signatures.
    std::string verify(const TestProvider &provider)
    {
        // Without signatures the answer is an empty string. A failed one puts in its message
        // instead of a number.
        std::string codes;
        for (kwpw_sign *sign = kwpw_get_sign_list(doc); sign; sign = kwpw_sign_get_next(doc, sign)) {
            const kwpw_result code = kwpw_verify_signature(doc, provider, sign, 0);
            codes += (codes.empty() ? "" : " ")
                + (code == KWPW_SIGN_FAILED           ? message(code)
                        : code == KWPW_PARTLY_COVERED ? "partly"
                                                      : std::to_string(code));
        }
        return codes;
    }
    std::string message(kwpw_result code = KWPW_FAILED)
    {
        char *text = kwpw_error_message(doc, code);
        // The text belongs to the caller, so it is copied before it is freed.
        const std::string result = text;
        free(text);
        return result;
    }
    std::string save(const std::string &name = "saved.ofd")
    {
        const std::string path = testFolder() + "/" + name;
        EXPECT_EQ(kwpw_save_document_as(doc, path.c_str()), KWPW_OK);
        return path;
    }

private:
    kwpw_document *doc = nullptr;
};

inline PackageBuilder threePages()
{
    // Three glyphs need two steps: with DeltaX 5 5 they stand at 0, 5 and 10. Tests change the
    // first two characters to falsify a page.
    const std::string text = "<ofd:TextObject ID=\"10\" Boundary=\"20 20 50 10\" Font=\"3\" Size=\"5\">"
                             "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5 "
                             "5\">甲方章</ofd:TextCode></ofd:TextObject>";
    PackageBuilder package;
    package.page(text).page("").page(text);
    package.documentTail = "";
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res", " BaseLoc=\"Res\"")
            + "<ofd:Fonts><ofd:Font ID=\"3\" FontName=\"宋体\"/></ofd:Fonts><ofd:MultiMedias><ofd:MultiMedia "
              "ID=\"4\" "
              "Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></"
              "ofd:Res>");
    return package.part("Doc_0/Res/a.png", squarePicture(255, 0, 0));
}

inline PackageParts partsOf(const std::string &path)
{
    const TestContext ctx;
    fz_archive *archive = fz_open_archive(ctx, path.c_str());
    PackageParts parts;
    for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
        const std::string name = fz_list_archive_entry(ctx, archive, i);
        parts.emplace_back(name, textOf(ctx, fz_read_archive_entry(ctx, archive, name.c_str())));
    }
    fz_drop_archive(ctx, archive);
    return parts;
}

// The answer is a reference into the container: assigning to it changes the part in place.
template <class Parts> auto &partOf(Parts &parts, const std::string &name)
{
    for (auto &part : parts)
        if (part.first == name)
            return part.second;
    throw std::runtime_error("no part " + name);
}

// Changes the last occurrence, which in a file with later revisions is the newest. Throwing when
// there is none keeps a test from passing on unchanged text.
inline std::string replaced(std::string text, const std::string &from, const std::string &to)
{
    const size_t at = text.rfind(from);
    if (at == std::string::npos)
        throw std::runtime_error("no " + from);
    return text.replace(at, from.size(), to);
}

constexpr const char *place = "Doc_0/Signs/Sign_0/";

// "rgb" with a digit for each, at a place of the page in mm.
inline std::string colorIn(kwpw_document *doc, kwpw_pixmap *pixmap, int x, int y)
{
    const fz_pixmap *pixels = kwpw_pixels(pixmap);
    // The pixmap must have 96 dpi. In whole numbers 125 mm is 125 * 960 / 254 = 472 pixels. The
    // row is rounded before it is multiplied by the stride, or the pointer would not land at the
    // start of a row.
    const unsigned char *p = pixels->samples + y * 96 * 10 / 254 * pixels->stride
        + x * 96 * 10 / 254 * pixels->n;
    std::string color;
    // 255 gives (2295 + 127) / 255 = 9, 128 gives 5 and 0 gives 0, so pure red reads 900.
    for (int i = 0; i < 3; ++i)
        color += char('0' + (p[2 - i] * 9 + 127) / 255); // the table answers BGR
    // The pixmap is taken over: callers must not use or drop it afterwards.
    kwpw_drop_pixmap(doc, pixmap);
    return color;
}

inline std::string colorAt(kwpw_document *doc, int number, int x, int y)
{
    kwpw_page *page = kwpw_load_page(doc, number);
    kwpw_pixmap *pixmap = nullptr;
    EXPECT_EQ(kwpw_get_page_pixmap(page, &pixmap), KWPW_OK);
    const std::string color = colorIn(doc, pixmap, x, y);
    kwpw_drop_page(page);
    return color;
}

// On paper, with everything that can be printed, or without some of it.
constexpr unsigned withoutSeals = 0x00b;
// The default 0x00f without the bit 0x004 is withoutSeals. A missing pixmap gives a word that no
// colour can equal.
inline std::string printedColorAt(kwpw_document *doc, int number, int x, int y, unsigned parts = 0x00f)
{
    kwpw_pixmap *pixmap = kwpw_get_page_print_pixmap(doc, number, 0, nullptr, parts, 96, 96, 100, nullptr, 0);
    return pixmap ? colorIn(doc, pixmap, x, y) : "nothing";
}

#endif
