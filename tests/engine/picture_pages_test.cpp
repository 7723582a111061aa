// Picture files as documents.
#include "engine/fitz/tiff_file.h"
#include "tests/engine/table_test.h"

#include <sys/resource.h>

namespace {

// Writes small TIFF, GIF and PNG files, some with sizes that lie, opens them as documents and
// compares the page's size and two of its colours with a short text. A test fills a Tiff, tiffFile
// turns it into a file, and describe renders page 1 and returns that text, or "nothing" where
// rendering fails. tiffFile writes to one fixed name, so a later call replaces the earlier
// picture. Cases fill Tiff by position, so the order of its fields matters.
struct Tiff {
    int bits = 8, colours = PHOTOMETRIC_RGB, tile = 0, predictor = 0, planes = PLANARCONFIG_CONTIG;
    float x = 96, y = 96;
    int unit = RESUNIT_INCH, turn = ORIENTATION_TOPLEFT;
};

// 96 x 48 pixels, the left half red, the right half blue; without colours black and white.
std::string tiffFile(const Tiff &with)
{
    const int width = 96, height = 48, samples = with.colours == PHOTOMETRIC_RGB ? 3 : 1;
    const std::string name = testFolder() + "/picture.tif";
    TIFF *file = TIFFOpen(name.c_str(), "w");
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, with.bits);
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, samples);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, with.colours);
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, with.planes);
    // Comes before the predictor, a tag that libtiff accepts only once a compression that knows it
    // has been chosen.
    TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
    TIFFSetField(file, TIFFTAG_XRESOLUTION, double(with.x));
    TIFFSetField(file, TIFFTAG_YRESOLUTION, double(with.y));
    TIFFSetField(file, TIFFTAG_RESOLUTIONUNIT, with.unit);
    TIFFSetField(file, TIFFTAG_ORIENTATION, with.turn);
    if (with.predictor)
        TIFFSetField(file, TIFFTAG_PREDICTOR, with.predictor);
    // libtiff reads 1 << bits entries from each table, 256 for the 8 bits used here. Index 0 is
    // red and 1 blue; 65000 cut to 8 bits is 253, hence the fd in the expected colours.
    std::vector<uint16_t> red(256), none(256), blue(256); // no multiples of 256 or 257
    red[0] = blue[1] = 65000;
    if (with.colours == PHOTOMETRIC_PALETTE)
        TIFFSetField(file, TIFFTAG_COLORMAP, red.data(), none.data(), blue.data());
    if (with.tile) {
        TIFFSetField(file, TIFFTAG_TILEWIDTH, with.tile);
        TIFFSetField(file, TIFFTAG_TILELENGTH, with.tile);
    } else {
        TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, 1);
    }
    const int side = with.tile ? with.tile : width,
              apart = with.planes == PLANARCONFIG_SEPARATE ? samples : 1;
    // One row from that pixel on, of all samples or of one.
    const auto row = [&](int left, int plane) {
        std::string bytes(size_t(side * samples / apart * with.bits / 8), 0);
        for (int i = 0; i < side * samples / apart; ++i) {
            const int sample = apart > 1 ? plane : i % samples;
            // Turns a sample's index into its pixel: with colours together, sample 144 is 144 * 1
            // / 3 = pixel 48, the first of the right half; with colours apart the index is the
            // pixel.
            const bool right = left + i * apart / samples >= width / 2;
            const bool on = samples == 1 ? right : sample == (right ? 2 : 0);
            if (with.bits == 1)
                bytes[size_t(i / 8)] = char(bytes[size_t(i / 8)] | on << (7 - i % 8));
            else
                for (int byte = 0; byte < with.bits / 8; ++byte)
                    bytes[size_t(i * with.bits / 8 + byte)] = char(!on ? 0 : samples == 1 ? 1 : 255);
        }
        return bytes;
    };
    for (int plane = 0; plane < apart; ++plane)
        for (int y = 0; y < height; y += with.tile ? with.tile : 1)
            for (int x = 0; x < width; x += side) {
                std::string bytes;
                // A tile wants its full number of rows, also where it reaches below the picture,
                // as the second row of 32 does in 48. They can be equal because the colour depends
                // on x alone.
                for (int i = 0; i < (with.tile ? with.tile : 1); ++i)
                    bytes += row(x, plane);
                with.tile ? TIFFWriteTile(file, bytes.data(), uint32_t(x), uint32_t(y), 0, uint16_t(plane))
                          : TIFFWriteScanline(file, bytes.data(), uint32_t(y), uint16_t(plane));
            }
    TIFFClose(file);
    return name;
}

class PicturePages : public TableTest {
protected:
    // "width x height: " of the page on the screen, and the colours in two of its corners.
    std::string describe(const std::string &file)
    {
        open(file);
        kwpw_page *const page = ops->load_page(doc, 1);
        kwpw_pixmap *pixmap = nullptr;
        if (ops->get_page_pixmap(page, &pixmap) != KWPW_OK)
            return "nothing";
        const int width = ops->pixmap_get_width(pixmap), height = ops->pixmap_get_height(pixmap);
        ops->drop_pixmap(doc, pixmap);
        const std::string text = std::to_string(width) + "x" + std::to_string(height) + ": "
            + colour(page, 5, 5) + " " + colour(page, width - 5, height - 5);
        ops->drop_page(page);
        return text;
    }
};

} // namespace

TEST_F(PicturePages, ShowWhatOtherProgramsStore)
{
    const int palette = PHOTOMETRIC_PALETTE, black = PHOTOMETRIC_MINISBLACK, apart = PLANARCONFIG_SEPARATE;
    // With 96 pixels an inch the page has one screen pixel for each stored one, so the sizes stay
    // 96x48.
    const struct {
        const char *name;
        Tiff tiff;
        const char *seen;
    } cases[] = {
        { "plain", {}, "96x48: ff0000 0000ff" },
        { "tiles of differences", { 8, PHOTOMETRIC_RGB, 32, 2 }, "96x48: ff0000 0000ff" },
        { "differences of 16 bits", { 16, PHOTOMETRIC_RGB, 0, 2 }, "96x48: ff0000 0000ff" },
        { "tiled differences of 16 bits", { 16, PHOTOMETRIC_RGB, 32, 2 }, "96x48: ff0000 0000ff" },
        { "colours apart", { 8, PHOTOMETRIC_RGB, 0, 0, apart }, "96x48: ff0000 0000ff" },
        { "palette", { 8, palette }, "96x48: fd0000 0000fd" },
        { "tiles of bits", { 1, black, 32 }, "96x48: 000000 ffffff" },
    };
    for (const auto &example : cases)
        EXPECT_EQ(describe(tiffFile(example.tiff)), example.seen) << example.name;
}

TEST_F(PicturePages, TakeNoMoreMemoryThanTheirFilesFill)
{
    std::string bytes = readFile(tiffFile({}));
    const std::string sizes("\x17\x01\x03\0", 4); // those of its strips
    const size_t entry = bytes.find(sizes);
    ASSERT_NE(entry, std::string::npos);
    // Overwrites the count within the entry, behind two bytes of tag and two of type, without
    // moving what follows, since TIFF finds its parts by offsets.
    bytes.replace(entry + 4, 4, "\xff\xff\xff\x1f");                         // would be two gigabytes
    const std::string gif("GIF89a\x20\x4e\xe8\xfd\x80\0\0\0\0\0\xff\xff\xff" // 20000 x 65000
                          ",\0\0\0\0\1\0\1\0\0\2\2\x4c\1\0;",
        35);
    std::string large = readFile(tiffFile({})), wide = rgbPicture(2, 2, { 255, 0, 0 });
    // Width and height differ in the first byte of their tags. The search expects numbers with the
    // low byte first, and 16000 = 0x3e80 is written that way too.
    for (const char side : { '\0', '\1' }) { // 16000 x 16000
        const size_t place = large.find(std::string({ side, 1, 3, 0, 1, 0, 0, 0 }));
        ASSERT_NE(place, std::string::npos);
        large.replace(place + 8, 2, "\x80\x3e");
    }
    // The highest byte of the PNG's width: 8 bytes of signature, 4 of length and 4 of type precede
    // it.
    wide[16] = '\x80'; // more than an int
    for (const std::string &file : { writeFile("greedy.tiff", bytes), writeFile("greedy.gif", gif),
             writeFile("large.tiff", large), writeFile("wide.png", wide) }) {
        // The system reports a peak that never falls, so the difference is what this file added to
        // it; 1 << 19 kilobytes are 512 megabytes.
        rusage before, after;
        getrusage(RUSAGE_SELF, &before);
        EXPECT_EQ(describe(file), "nothing") << file;
        getrusage(RUSAGE_SELF, &after);
        EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 1 << 19) << file; // kilobytes
    }
}

// The second frame paints the right half blue.
TEST_F(PicturePages, OfAnAnimationShowItsFirstFrame)
{
    // Stops just before the two bytes of the first frame's delay, so that the test can put 0x32,
    // half a second, or 0 between the pieces.
    const std::string before("GIF89a"
                             "\020\000\020\000\360\000\000\377\000\000\000\000\000\041\371\004\004",
        23);
    const std::string after(
        "\000\000\054\000\000\000\000\020\000\020\000\000\002\016\204\217\251\313\355\017\243\234\264\332"
        "\213\263\076\005\000\041\371\004\005\062\000\001\000\054\000\000\000\000\020\000\020\000\200\000"
        "\000\377\000\000\000\002\037\214\157\240\253\210\314\334\201\113\046\012\154\300\331\162\375\171"
        "\030\070\212\024\171\232\020\272\252\221\133\301\112\001\000\073",
        88);
    const std::pair<std::string, const char *> delays[] = { { std::string("\x32\0", 2), "ff0000 ff0000" },
        { std::string(2, '\0'), "ff0000 0000ff" } }; // parts of one picture
    for (const auto &[delay, seen] : delays)
        EXPECT_EQ(describe(writeFile("two.gif", before + delay + after)), std::string("16x16: ") + seen);
    // The 29 bytes reach to the end of the first frame's data, so the frame itself is whole.
    const std::string alone = before + std::string(2, '\0')
        + after.substr(0, 29); // without the mark of its end
    for (const char *head : { "GIF89a", "GIF87a" })
        EXPECT_EQ(describe(writeFile("one.gif", head + alone.substr(6))), "16x16: ff0000 ff0000");
}

TEST_F(PicturePages, AreAsLargeAsOnPaperAndStandUpright)
{
    const auto with = [](float x, float y, int unit, int turn) {
        Tiff tiff;
        tiff.x = x;
        tiff.y = y;
        tiff.unit = unit;
        tiff.turn = turn;
        return tiffFile(tiff);
    };
    const int inch = RESUNIT_INCH, centimetre = RESUNIT_CENTIMETER;
    // 96 pixels at 192 an inch are half an inch, 48 on a screen of 96; 20 a centimetre make 4.8 cm
    // or 181.4 pixels, rounded up to 182. A quarter turn swaps the sides after scaling: 48 rows at
    // 192 become the width of 24.
    EXPECT_EQ(describe(with(192, 96, inch, ORIENTATION_TOPLEFT)), "48x48: ff0000 0000ff") << "a fax";
    EXPECT_EQ(describe(with(20, 20, centimetre, ORIENTATION_TOPLEFT)), "182x91: ff0000 0000ff");
    EXPECT_EQ(describe(with(96, 96, inch, ORIENTATION_BOTRIGHT)), "96x48: 0000ff ff0000");
    EXPECT_EQ(describe(with(96, 192, inch, ORIENTATION_RIGHTTOP)), "24x96: ff0000 0000ff");
    EXPECT_EQ(describe(with(96, 192, inch, ORIENTATION_LEFTBOT)), "24x96: 0000ff ff0000");

    // A photo of 2000 x 1000 pixels says 72 an inch; it becomes a page as long as a usual sheet.
    const std::string photo = writeFile("photo.png", rgbPicture(2000, 1000, { 255, 0, 0 }));
    // At 72 an inch it would be 27.8 inches long; 297 mm are 1122.5 pixels, rounded up to 1123.
    EXPECT_EQ(describe(photo), "1123x562: ff0000 ff0000");
}
