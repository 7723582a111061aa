// Small files that would take for ever, or all memory: a few lines that lead to each other, or announce much.
#include "engine/fitz/tiff_file.h"
#include "engine/mupdf/time_limit.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

#include <ctime>
#include <functional>

namespace {

// Of this thread, in seconds.
double time()
{
    timespec now;
    // Counts only the processor time of this thread, so waiting and a busy machine do not upset
    // the limits in the tests.
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) + double(now.tv_nsec) / 1e9;
}

// Whether so much work came to its end.
bool work(double seconds)
{
    const double end = time() + seconds;
    // kw_spend throws std::bad_alloc when the budget is used up. Catching it here turns the end of
    // the budget into false, and a loop that reached its time into true.
    try {
        while (time() < end)
            kw_spend(100);
    } catch (const std::bad_alloc &) {
        return false;
    }
    return true;
}

// useAll() runs the calls of the engine on one file, and mostMemory() measures what they took at
// their peak.
class Budget : public TableTest {
protected:
    static int64_t mostMemory() // since it was asked last; in megabytes
    {
        std::ifstream status("/proc/self/status");
        std::string line;
        // Stops with the wanted line still in the variable. VmHWM is the largest resident memory
        // that the process has had, as Linux reports it.
        while (std::getline(status, line) && line.compare(0, 6, "VmHWM:") != 0) { }
        // Writing 5 sets that peak back to the present use, which is why each call reports only
        // what came since the one before.
        std::ofstream("/proc/self/clear_refs") << 5;
        // Skips the six characters of the label; atoll passes over the blanks and stops before the
        // unit. The value is in kB: 204800 >> 10 gives 200.
        return atoll(line.c_str() + 6) >> 10;
    }
    // All that a window and a script ask of a document. Names are made before: strings get no memory, either,
    // once the budget is used up.
    void useAll(const std::string &name, const std::string &other, const std::string &same)
    {
        kwpw_document *file = nullptr;
        if (ops->open_document(name.c_str(), &file, 0) != KWPW_OK)
            return;
        // From here on results are not asserted, since with little budget any call may fail. What
        // counts is that each comes back, and that whatever was handed out is dropped.
        ops->judge_seals(file, 1);
        ops->get_sign_list(file);
        ops->outline_first(file);
        if (kwpw_page *page = ops->load_page(file, 1)) {
            kwpw_pixmap *pixels = nullptr;
            if (ops->get_page_pixmap(page, &pixels) == KWPW_OK)
                ops->drop_pixmap(file, pixels);
            kwpw_text *text = nullptr;
            if (ops->page_load_text(page, &text) == KWPW_OK) {
                ops->search_drop_hits(file, ops->search_text(file, text, "xyz", 0, 0, 0));
                ops->page_drop_text(page, text);
            }
            ops->drop_page(page);
        }
        // The format is the last three characters of the path, "pdf" or "ofd", as a pointer into
        // the same string, so no new string is needed.
        ops->document_convert_range(file, other.c_str(), other.c_str() + other.size() - 3, 1, "", 0);
        ops->copy_pages_to(file, "1", 1);
        // Goes to a path of its own, so the file under test is not overwritten while it is open.
        ops->save_document_as(file, same.c_str());
        ops->close_document(file);
    }
};

// A page with this content and these resources, and more objects from number 5 on.
std::string pdfWith(const std::string &content, const std::string &resources,
    const std::vector<std::string> &objects, const std::string &entries = "", const std::string &root = "")
{
    // The objects are keyed by number and replace or extend those of a plain one-page PDF. Number
    // 2, the page tree, is not given and stays that of the plain file.
    std::map<int, std::string> all = { { 1, "<</Type/Catalog/Pages 2 0 R" + root + ">>" },
        { 3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>" + entries + ">>" },
        { 4, pdfStream("", content) } };
    // The first of the objects becomes number 5, the next 6. The texts of the callers refer to
    // each other by these numbers, so the order in the vector matters.
    for (size_t i = 0; i < objects.size(); ++i)
        all[int(i) + 5] = objects[i];
    return revisedPdf(readFile(PdfFile({ "1 g" }, 210, 297).name), all);
}

std::string repeated(const std::string &text, int count)
{
    std::string all;
    for (int i = 0; i < count; ++i)
        all += text;
    return all;
}

// Ten ways to each of the next ones, and so on.
std::vector<std::string> tree(
    const std::string &entry, const std::function<std::string(const std::string &)> &made)
{
    std::vector<std::string> objects;
    // Index i becomes object i + 5 in pdfWith and names object i + 6 ten times, so the tree has to
    // be first in the vector. Index 19, object 24, gets an empty entry and ends it.
    for (int i = 0; i < 20; ++i)
        objects.push_back(
            made(i < 19 ? "/" + entry + "[" + repeated(std::to_string(i + 6) + " 0 R ", 10) + "]" : ""));
    return objects;
}

// A scan in JBIG2 that is drawn anew again and again.
std::string repeatedScan(int count)
{
    // The lengths are given because the text contains zero bytes, at which a plain literal would
    // end.
    const std::string size("\0\0\x27\x10\0\0\x27\x10", 8), place(9, '\0'); // 10000 x 10000 pixels
    // Puts a head of 11 bytes before the data. The number has two bytes that vary, 5000 becoming
    // 0x13 0x88, so it may go up to 65535. The length has one, so the data must stay below 256
    // bytes; here they are 19 or 28.
    const auto segment = [](int number, char kind, const std::string &data) {
        return std::string{ 0, 0, char(number >> 8), char(number), kind, 0, 1, 0, 0, 0, char(data.size()) }
        + data;
    };
    std::string all = segment(0, 48, size + std::string(11, '\0'));
    // Each round adds 39 bytes, 11 of head and 28 of data, yet asks for a region of the full size.
    // 5000 of them are 195000 bytes in the file.
    for (int i = 1; i <= count; ++i)
        all += segment(i, 38, size + place + std::string("\0\x03\xff\xfd\xff\x02\xfe\xfe\xfe\xff\xac", 11));
    return all;
}

std::string patternPdf(const std::string &matrix, const std::string &step, const std::string &box)
{
    // The step is independent of the box. With a step of 0.05 and a box of 1000, neighbouring
    // cells overlap so much that 20000 x 20000 of them cover a single point.
    return pdfWith("/Pattern cs /P scn 0 0 600 900 re f", "/Pattern<</P 5 0 R>>",
        { pdfStream("/PatternType 1/PaintType 1/TilingType 1/Resources<<>>/BBox[0 0 " + box + "]/Matrix["
                + matrix + "]/XStep " + step + "/YStep " + step,
            "1 0 0 rg 0 0 1 1 re f") });
}

std::string patternPackage(const std::string &size, const std::string &matrix)
{
    // One cell has the given width and height, while the path to fill is 210 wide: a size of
    // 0.000001 makes 210 million cells in a row.
    return PackageBuilder()
        .page("<ofd:PathObject ID=\"5\" Boundary=\"0 0 210 297\" Fill=\"true\"><ofd:FillColor><ofd:Pattern "
              "Width=\""
            + size + "\" Height=\"" + size + "\" CTM=\"" + matrix
            + "\"><ofd:CellContent><ofd:PathObject ID=\"6\" Boundary=\"0 0 1 1\" Fill=\"true\">"
              "<ofd:AbbreviatedData>M 0 0 L 1 0 L 1 1 C</ofd:AbbreviatedData></ofd:PathObject>"
              "</ofd:CellContent></ofd:Pattern></ofd:FillColor><ofd:AbbreviatedData>M 0 0 L 210 0 L 210 297 C"
              "</ofd:AbbreviatedData></ofd:PathObject>")
        .bytes();
}

} // namespace

TEST_F(Budget, NoSmallFileTakesLongOrMuchMemory)
{
    std::vector<std::string> forms, options;
    // Objects 5 to 24 each draw the next one ten times. The last names object 25, which does not
    // exist, so the chain ends there.
    for (int i = 5; i < 25; ++i)
        forms.push_back(pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 600 900]/Resources<</XObject<</X "
                + std::to_string(i + 1) + " 0 R>>>>",
            repeated("/X Do ", 10)));
    std::string choices;
    // The factor makes the choices differ from each other. The largest, 29999 * 7919 = 237562081,
    // still fits into an int.
    for (int i = 0; i < 30000; ++i)
        choices += "(" + std::to_string(i * 7919) + ")";
    // The length keeps the zero bytes of the head. Filled up with zeros to 153 bytes, the file
    // still announces 900 million pixels.
    std::string bitmap("BM\x99\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x30\x75\0\0\x30\x75\0\0\1\0\x18\0", 30);
    bitmap.resize(153); // 30000 x 30000 pixels

    // Each file is costly in its own way: references that multiply, sizes that are only announced,
    // steps or cells of nearly no extent, or long lists. In picture.pdf, for example, 1000 packed
    // bytes stand for 200000 x 200000 pixels of four bytes, which would be 160 GB.
    const struct {
        const char *name;
        std::string bytes;
    } files[] = {
        { "forms.pdf", pdfWith("/X Do", "/XObject<</X 5 0 R>>", forms) },
        { "fields.pdf",
            pdfWith("", "",
                tree("Kids", [](const std::string &kids) { return "<</FT/Tx/T(a)" + kids + ">>"; }), "",
                "/AcroForm<</Fields[5 0 R]>>") },
        { "names.pdf",
            pdfWith("", "", tree("Kids", [](const std::string &kids) { return "<<" + kids + ">>"; }), "",
                "/Names<</Dests 5 0 R/EmbeddedFiles 5 0 R>>/PageLabels 5 0 R/StructTreeRoot 5 0 R") },
        { "choices.pdf",
            pdfWith("", "",
                { "<</Type/Annot/Subtype/Widget/FT/Ch/T(l)/Rect[50 50 300 800]/F 4/DA(/Helv 10 Tf 0 g)/Opt["
                    + choices + "]>>" },
                "/Annots[5 0 R]", "/AcroForm<</Fields[5 0 R]/DR<<>>>>") },
        { "shades.pdf",
            pdfWith(repeated("/S sh ", 3000),
                "/Shading<</S<</ShadingType 1/ColorSpace/DeviceRGB/Domain[0 600 0 900]/Function 5 0 R>>>>",
                { pdfStream("/FunctionType 4/Domain[0 600 0 900]/Range[0 1 0 1 0 1]", "{ 0 }") }) },
        { "picture.pdf",
            pdfWith("600 0 0 900 0 0 cm /I Do", "/XObject<</I 5 0 R>>",
                { pdfStream(
                    "/Subtype/Image/Width 200000/Height 200000/ColorSpace/DeviceCMYK/BitsPerComponent 8"
                    "/Filter/FlateDecode",
                    packed(std::string(1000, '\0'))) }) },
        { "fonts.pdf",
            pdfWith("BT /F 9 Tf 9 400 Td <0001> Tj ET", "/Font<</F 5 0 R>>",
                { "<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[6 0 R]>>",
                    "<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)"
                    "/Ordering(GB1)/Supplement 0>>/W["
                        + repeated("0 65535 9 ", 60000) + "]>>" }) },
        { "fax.pdf",
            pdfWith("600 0 0 900 0 0 cm /I Do", "/XObject<</I 5 0 R>>",
                { pdfStream(
                    "/Subtype/Image/Width 60000/Height 900000/ColorSpace/DeviceGray/BitsPerComponent 1"
                    "/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 60000/Rows 900000>>",
                    std::string(900000, '\xff')) }) },
        { "scan.pdf",
            pdfWith("600 0 0 900 0 0 cm /I Do", "/XObject<</I 5 0 R>>",
                { pdfStream("/Subtype/Image/Width 10000/Height 10000/ColorSpace/DeviceGray/BitsPerComponent 1"
                            "/Filter/JBIG2Decode",
                    repeatedScan(5000)) }) },
        { "hairs.pdf", patternPdf("0.00001 .1 0 1 0 0", "2", "2 2") },
        { "steps.pdf", patternPdf("1 0 0 1 0 0", "0.05", "1000 1000") },
        { "line.ofd", // from the right, with words from the left that stand in the file the other way round
            PackageBuilder()
                .page("<ofd:TextObject ID=\"5\" Boundary=\"0 0 210 297\" Font=\"1\" "
                      "Size=\"0.001\"><ofd:TextCode "
                      "X=\"200\" Y=\"50\" DeltaX=\"g 200002 -0.001\">א"
                    + repeated("a ", 100000) + "א</ofd:TextCode></ofd:TextObject>")
                .bytes() },
        { "cells.ofd", patternPackage("0.000001", "1 0 0 1 0 0") },
        { "shear.ofd", patternPackage("5", "0.00001 0.1 0 1 0 0") },
        { "bitmap.bmp", bitmap },
    };
    for (const auto &file : files) {
        // Keeps the inputs below 1048576 bytes, so that the limits below are about small files.
        // The 900000 bytes of fax.pdf come nearest.
        ASSERT_LT(file.bytes.size(), size_t(1) << 20);
        const std::string name = writeFile(file.name, file.bytes);
        // Among the names above only those of packages end in d. A package is converted to a PDF,
        // everything else to a package.
        const bool package = name.back() == 'd';
        const std::string other = testFolder() + (package ? "/other.pdf" : "/other.ofd"),
                          same = testFolder() + (package ? "/same.ofd" : "/same.pdf");
        // The first call only sets the peak back. The second then gives the present use as the
        // base, so that the files before do not count.
        mostMemory();
        const int64_t memory = mostMemory();
        const double begin = time();
        // Opened after the paths are made, because strings get no memory either when it is used
        // up. What it returns is handed back on closing.
        const kw_budget before = kw_open_budget(nullptr, nullptr, 0.2);
        useAll(name, other, same);
        // Closed before the checks, whose messages need memory of their own.
        kw_close_budget(before);
        // More than the budget itself, since it can end work only at the places that spend from
        // it.
        EXPECT_LT(time() - begin, 2) << file.name;
        EXPECT_LT(mostMemory() - memory, 1000) << file.name;
    }
}

// Each page has some time of its own, but those of a small file not for ever.
TEST_F(Budget, GrowsWithWhatThereIs)
{
    const auto pages = [](int most) { // how many take their time
        int done = 0;
        // Each round begins a new part and then works for 5 ms in it. The first part that is cut
        // off ends the count and is not included.
        for (kw_begin_part(); done < most && work(0.005); kw_begin_part())
            ++done;
        return done;
    };
    const kw_budget before = kw_open_budget(nullptr, nullptr, 0.05);
    // 60 parts of 5 ms are 0.3 seconds, far beyond the 0.05 of the budget, so the parts must have
    // got time of their own.
    EXPECT_EQ(pages(60), 60);
    // All 600 would take 3 seconds; the total has to run out before half of them are done.
    EXPECT_LT(pages(600), 300);
    // Reports 2 MB of file as read. That must renew what the small budget had used up: 60 parts
    // pass again, and then half a second in one go.
    kw_read_file_of(2 << 20);
    EXPECT_EQ(pages(60), 60);
    EXPECT_TRUE(work(0.5));
    kw_close_budget(before);
}

// A page that can be read stays so, whatever was asked before; who asks the same again hears it sooner.
TEST_F(Budget, IsLessOnlyForWhatHasUsedItUp)
{
    // Outlives the single budgets and carries over what each question has cost. It starts at zero,
    // with nothing asked.
    kw_costs document = {};
    // Each call opens a new budget of 0.3 seconds on the same costs, so differences between equal
    // calls come from what was remembered.
    const auto ask = [&](uint64_t question, double seconds) {
        document.asked = question;
        const kw_budget before = kw_open_budget(&document, nullptr, 0.3);
        const bool done = work(seconds);
        kw_close_budget(before);
        return done;
    };
    // Wants 1 second of 0.3 and is cut off, which marks question 1 as costly.
    EXPECT_FALSE(ask(1, 1));
    // Another question still has its full share, of which 0.2 is within the limit.
    EXPECT_TRUE(ask(2, 0.2));
    // The same 0.2 seconds that question 2 was granted are now too much for question 1.
    EXPECT_FALSE(ask(1, 0.2));
    // Less does not mean nothing: a short answer still gets through.
    EXPECT_TRUE(ask(1, 0.01));
}

// In black and white, of A0: what is written is read again as it was, or is a failure.
TEST_F(Budget, LargePlansCanBeReadAfterTheirConversion)
{
    // One bit for each pixel makes rows of 16000 / 8 = 2000 bytes, together 45.2 million before
    // packing. Zero bits are black in DeviceGray, which the colour below expects.
    open(writeFile("plan.pdf",
        pdfWith("600 0 0 900 0 0 cm /I Do", "/XObject<</I 5 0 R>>",
            { pdfStream("/Subtype/Image/Width 16000/Height 22600/ColorSpace/DeviceGray/BitsPerComponent 1"
                        "/Filter/FlateDecode",
                packed(std::string(2000 * 22600, '\0'))) })));
    const std::string plan = testFolder() + "/plan.ofd";
    ASSERT_EQ(ops->document_convert_range(doc, plan.c_str(), "ofd", 1, "", 0), KWPW_OK);
    open(plan);
    kwpw_page *page = ops->load_page(doc, 1);
    EXPECT_EQ(colour(page, 400, 500), "000000");
    ops->drop_page(page);
}

// Two small files that become one take no longer than to read their bits.
TEST_F(Budget, LargeFaxesAreJoinedAtOnce)
{
    const int width = 20000, height = 8000;
    // Writes the same picture as one strip of 8000 rows and as 100 strips of 80 rows, so that both
    // layouts are joined.
    for (const int strips : { 1, 100 }) {
        const std::string scan = testFolder() + "/scan.tif";
        TIFF *file = TIFFOpen(scan.c_str(), "w");
        const std::pair<uint32_t, int> fields[] = { { TIFFTAG_IMAGEWIDTH, width },
            { TIFFTAG_IMAGELENGTH, height }, { TIFFTAG_ROWSPERSTRIP, height / strips },
            { TIFFTAG_BITSPERSAMPLE, 1 }, { TIFFTAG_SAMPLESPERPIXEL, 1 },
            { TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE }, { TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4 } };
        for (const auto &[field, value] : fields)
            TIFFSetField(file, field, value);
        const size_t row = width / 8;
        // Holds one strip: 2500 * 8000 = 20 million bytes for a single one, 200000 for each of
        // 100. As all rows are alike, the same bits serve every strip.
        std::string bits(row * height / strips, '\0');
        // A row has 2500 bytes, of which the first 1250 are set. With MINISWHITE set bits are
        // black.
        for (size_t i = 0; i < bits.size(); ++i)
            bits[i] = i % row < row / 2 ? '\xff' : '\0'; // the left half is black
        for (int i = 0; i < strips; ++i)
            TIFFWriteEncodedStrip(file, uint32_t(i), bits.data(), tmsize_t(bits.size()));
        // Must come before the conversion, since closing writes the directory without which the
        // file cannot be read.
        TIFFClose(file);
        for (const char *format : { "pdf", "ofd" }) {
            const std::string both = testFolder() + "/both." + format, names = scan + '\0' + scan + '\0';
            const double start = time();
            ASSERT_EQ(ops->document_convert_files(both.c_str(), format, "", names.data(), int(names.size())),
                KWPW_OK)
                << strips << format;
            EXPECT_LT(time() - start, 1) << strips << format;
            open(both);
            // Page 2 comes from the second of the two names, so the joining itself is looked at
            // and not just the first file.
            kwpw_page *page = ops->load_page(doc, 2);
            // One point left of the middle and one right of it: black and white together also show
            // that the picture is neither inverted nor mirrored.
            EXPECT_EQ(colour(page, 100, 200) + colour(page, 900, 200), "000000ffffff") << strips << format;
            ops->drop_page(page);
        }
    }
}

// Ten thousand million million ways lead to the last of twenty.
TEST_F(Budget, FieldsAreReadOnceHoweverManyWaysLeadThere)
{
    open(writeFile("fields.pdf",
        pdfWith("", "", tree("Kids", [](const std::string &kids) { return "<</FT/Tx/T(a)" + kids + ">>"; }),
            "", "/AcroForm<</Fields[5 0 R]>>")));
    const double start = time();
    // Opens no budget here, so the walk through the fields has to be short by itself and not
    // because it is cut off. Seals and conversion both have to succeed within the one second.
    EXPECT_EQ(ops->judge_seals(doc, 1), KWPW_OK);
    const std::string copy = testFolder() + "/copy.ofd";
    EXPECT_EQ(ops->document_convert(doc, copy.c_str(), "ofd", 1), KWPW_OK);
    EXPECT_LT(time() - start, 1);
}

// Also where nobody handed the drawing a limit of its own.
TEST_F(Budget, ADrawingEndsWithIt)
{
    const TestContext ctx;
    const float red[] = { 1, 0, 0 };
    const fz_rect page = { 0, 0, 2000, 2000 };
    fz_display_list *list = fz_new_display_list(ctx, page);
    fz_device *recorder = fz_new_list_device(ctx, list);
    // Records 3000 half-transparent rectangles of nearly 2000 x 2000 pixels. Each has to be
    // blended with what is below it, about 12000 million pixels in all.
    for (int i = 0; i < 3000; ++i) {
        fz_path *path = fz_new_path(ctx);
        fz_rectto(ctx, path, 1, 1, 1999, 1998);
        fz_fill_path(
            ctx, recorder, path, 0, fz_identity, fz_device_rgb(ctx), red, 0.5f, fz_default_color_params);
        fz_drop_path(ctx, path);
    }
    // Closing comes before dropping, as MuPDF asks for with every device: it finishes what is
    // still pending in the list.
    fz_close_device(ctx, recorder);
    fz_drop_device(ctx, recorder);
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), 2000, 2000, nullptr, 0);
    fz_device *device = fz_new_draw_device(ctx, fz_identity, pixels);
    bool raised = false;
    // fz_try rests on setjmp, and a local that changes between there and the catch could otherwise
    // lose its value.
    fz_var(raised);
    // Gets the context, unlike the budgets above, because here MuPDF is called directly and not
    // through ops.
    const kw_budget before = kw_open_budget(nullptr, ctx, 0.05);
    const double begin = time();
    // The last argument is the cookie by which a caller could stop the drawing. It is null, so the
    // end has to come from the budget as a MuPDF error.
    fz_try(ctx) fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
    fz_catch(ctx) raised = true;
    // Taken before anything else, so that closing and checking do not count.
    const double taken = time() - begin;
    kw_close_budget(before);
    EXPECT_TRUE(raised);
    EXPECT_LT(taken, 0.5);
    fz_close_device(ctx, device);
    fz_drop_device(ctx, device);
    fz_drop_pixmap(ctx, pixels);
    fz_drop_display_list(ctx, list);
}

TEST_F(Budget, ErrorsOfCppDestroyWhatTheyPass)
{
    const TestContext ctx;
    std::string order;
    struct Note {
        std::string *order;
        // Leaves its mark when it is destroyed. A longjmp out of the function would skip this, and
        // the word would be missing from the order.
        ~Note() { *order += "destroyed "; }
    };
    // With 0 seconds the spending below has to fail early.
    const kw_budget before = kw_open_budget(nullptr, ctx, 0);
    fz_try(ctx)
    {
        const auto ask = [&]() __attribute__((noinline))
        { // its objects are its own
            const Note note = { &order };
            // The bound is only there so that the loop would end at some time if the budget never
            // stopped it.
            for (int i = 0; i < 1000000000; ++i)
                kw_spend();
        };
        ask();
        // Must not be reached: the error leaves ask() and goes straight to the parts below.
        order += "went on ";
    }
    fz_always(ctx) order += "put right ";
    fz_catch(ctx) order += "caught";
    kw_close_budget(before);
    // The order matters as much as the words: first the C++ objects go, then fz_always runs, then
    // fz_catch.
    EXPECT_EQ(order, "destroyed put right caught");
}
