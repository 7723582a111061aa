// Speed of the document engine through its table. Build with -DKW_BENCH=ON in a release build.
#include "crypto/digest.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/seal_maker.h"

#include "engine/table/kwpw_ops.h"

#include <benchmark/benchmark.h>
#include <algorithm>
#include <chrono>
#include <fcntl.h>

namespace {

// Filled by kwpw_load in main before a benchmark runs; null until then.
kwpw_ops *ops;

// A page full of Chinese text over ruled lines.
std::string textPage(int lines = 60)
{
    // Line n gives a text with ID 1000 + 2n and a rule with ID 1001 + 2n, both at height 20 + 4n.
    // With 60 lines the last ones are 1118 and 1119 at height 256. "g 49 3" is the step 3 repeated
    // 49 times, which makes 147 of the 170 in width.
    std::string objects;
    for (int line = 0; line < lines; ++line) {
        const std::string top = std::to_string(20 + line * 4), id = std::to_string(1000 + 2 * line);
        objects += "<ofd:TextObject ID=\"" + id + "\" Boundary=\"20 " + top
            + " 170 5\" Font=\"1\" Size=\"3\"><ofd:TextCode X=\"0\" Y=\"3\" DeltaX=\"g 49 3\">"
              "永和九年岁在癸丑暮春之初会于会稽山阴之兰亭修禊事也群贤毕至少长咸集此地有崇山峻岭茂林修竹又有清"
              "流激"
              "</ofd:TextCode></ofd:TextObject><ofd:PathObject ID=\""
            + std::to_string(1001 + 2 * line) + "\" Boundary=\"20 " + top
            + " 170 5\" LineWidth=\"0.2\"><ofd:AbbreviatedData>M 0 4 L 170 "
              "4</ofd:AbbreviatedData></ofd:PathObject>";
    }
    return objects;
}

// Each page gets the same objects. The number of pages is part of the file name, so packages of
// different sizes don't overwrite each other. Font 1 is the one that textPage refers to.
std::string package(int pages)
{
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res")
            + "<ofd:Fonts><ofd:Font ID=\"1\" FontName=\"宋体\"/></ofd:Fonts></ofd:Res>");
    const std::string objects = textPage();
    for (int i = 0; i < pages; ++i)
        package.page(objects);
    return package.file("bench" + std::to_string(pages) + ".ofd");
}

// Ends the program on failure, since times taken without a document would mean nothing. The caller
// closes the document.
kwpw_document *open(const std::string &name)
{
    kwpw_document *doc = nullptr;
    if (ops->open_document(name.c_str(), &doc, 0) != KWPW_OK)
        abort();
    return doc;
}

// The pixmap is dropped at once, so repeated rounds don't pile up memory.
void draw(kwpw_document *doc, kwpw_page *page)
{
    kwpw_pixmap *pixmap = nullptr;
    if (ops->get_page_pixmap(page, &pixmap) != KWPW_OK)
        abort();
    ops->drop_pixmap(doc, pixmap);
}

// Everything that showing a new page costs: loading, reading its content, drawing.
void showNewPage(kwpw_document *doc)
{
    // Pages count from 1 in this table, but from 0 in MuPDF below.
    kwpw_page *page = ops->load_page(doc, 1);
    draw(doc, page);
    ops->drop_page(page);
}

// Opening and closing stay outside the loop and so outside the measured time.
void showNewPage(benchmark::State &state, const std::string &name)
{
    kwpw_document *doc = open(name);
    for (auto _ : state)
        showNewPage(doc);
    ops->close_document(doc);
}

// Needs at least one value and reorders the caller's list, as nth_element sorts only as far as
// necessary. An even count gives the upper of the two middle values: 4, 1, 3, 2 gives 3.
double median(std::vector<double> *values)
{
    const auto middle = values->begin() + ptrdiff_t(values->size() / 2);
    std::nth_element(values->begin(), middle, values->end());
    return *middle;
}

// Processor time of the calling thread alone: waiting, other programs and work handed to other
// threads don't count.
double processorSeconds()
{
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

// By turns with MuPDF alone, which draws the same page from a PDF file: ours may take 1.1 times as long.
void showBesideMuPdf(benchmark::State &state, const std::string &name, const std::string &pdf, float dpi = 96)
{
    const TestContext ctx;
    fz_document *const theirs = fz_open_document(ctx, pdf.c_str());
    kwpw_document *const ours = open(name);
    // Scale 1 is 96 dpi here, while MuPDF's unit is 1/72 inch. At 300 dpi the factors are 3.125
    // and about 4.17, and both draw equally many pixels.
    ops->set_show_params(ours, dpi / 96, 0);
    std::vector<double> ratios;
    for (auto _ : state) {
        const double begin = processorSeconds();
        showNewPage(ours);
        const double middle = processorSeconds();
        fz_page *page = fz_load_page(ctx, theirs, 0);
        fz_drop_pixmap(
            ctx, fz_new_pixmap_from_page(ctx, page, fz_scale(dpi / 72, dpi / 72), fz_device_rgb(ctx), 0));
        fz_drop_page(ctx, page);
        // One ratio for each round: both halves ran right after each other, so a change in the
        // machine's speed touches them alike, and the median drops single outliers. The time that
        // the benchmark itself reports covers both halves.
        ratios.push_back((middle - begin) / (processorSeconds() - middle));
    }
    state.counters["times_mupdf"] = median(&ratios);
    ops->close_document(ours);
    fz_drop_document(ctx, theirs);
}

// Writes to the same file each time, so a later call replaces the PDF of an earlier one.
std::string pdfOf(const std::string &package)
{
    const std::string pdf = testFolder() + "/bench.pdf";
    if (ops->document_convert_file(package.c_str(), pdf.c_str(), "", "pdf", 1, "", 0) != KWPW_OK)
        abort();
    return pdf;
}

// Half-transparent groups, each over the whole page.
std::string groupsPdf()
{
    // The same form is drawn ten times, each time through the state G with an opacity of 0.5.
    std::string content;
    for (int i = 0; i < 10; ++i)
        content += "/G gs /F Do ";
    // Length counts the body alone; the line break before endstream doesn't belong to it.
    const auto stream = [](const std::string &head, const std::string &body) {
        return "<<" + head + "/Length " + std::to_string(body.size()) + ">>stream\n" + body
            + "\nendstream endobj\n";
    };
    return writeFile("groups.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
        "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 595 842]>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</F 5 0 R>>/ExtGState<</G<</ca "
        "0.5>>"
        ">>>>>>endobj\n4 0 obj"
            + stream("", content) + "5 0 obj"
            + stream("/Type/XObject/Subtype/Form/BBox[0 0 595 842]/Group<</S/Transparency/CS/DeviceRGB>>",
                "1 0 0 rg 9 9 400 600 re f 0 0 1 rg 90 90 400 600 re f")
            + "trailer<</Root 1 0 R>>\n");
}

// The page of a package, and what the engine makes of it as a PDF document.
void showBoth(benchmark::State &state, const std::string &objects, const std::string &picture = "")
{
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.page(objects).part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res")
            + "<ofd:Fonts><ofd:Font ID=\"1\" FontName=\"宋体\"/></ofd:Fonts><ofd:MultiMedias><ofd:MultiMedia "
              "ID=\"2\" "
              "Type=\"Image\"><ofd:MediaFile>a.png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias>"
              "</ofd:Res>");
    // The resource with ID 2 is declared in any case, but its file is added only when there is a
    // picture; pages without one don't refer to it.
    if (!picture.empty())
        package.part("Doc_0/a.png", picture);
    const std::string ofd = package.file("both.ofd"), pdf = pdfOf(ofd);
    // With 1 both sides draw the same PDF file. With 0 ours draws the package, and MuPDF the PDF
    // that the engine made from it.
    showBesideMuPdf(state, state.range(0) ? pdf : ofd, pdf);
}

std::string manyPaths()
{
    std::string objects;
    for (int i = 0; i < 5000; ++i) {
        // A grid of 100 columns and 50 rows whose boxes overlap. The integer division comes first:
        // 250 stands at x = 250 % 100 * 2 = 100 and y = 250 / 100 * 5 = 10.
        const std::string x = std::to_string(i % 100 * 2), y = std::to_string(i / 100 * 5),
                          id = std::to_string(1000 + i);
        objects += "<ofd:PathObject ID=\"" + id + "\" Boundary=\"" + x + " " + y
            + " 9 9\" LineWidth=\"0.3\" Fill=\"true\"><ofd:FillColor Value=\"" + std::to_string(i % 256)
            + " 99 200\"/><ofd:AbbreviatedData>M 0 0 B 3 1 5 8 9 4 L 4 8 "
              "C</ofd:AbbreviatedData></ofd:PathObject>";
    }
    return objects;
}

// On a page of 210 by 297 mm, 1654 by 2339 pixels are 200 dpi. Noise keeps the picture from
// compressing to almost nothing.
std::string scan()
{
    std::vector<int> noise(99991);
    for (int &value : noise)
        value = rand() & 0xff;
    return rgbPicture(1654, 2339, noise);
}

void showText(benchmark::State &state) { showBoth(state, textPage()); }
void showPaths(benchmark::State &state) { showBoth(state, manyPaths()); }
void showScan(benchmark::State &state)
{
    // The matrix stretches the picture's unit square over the whole page.
    showBoth(state,
        "<ofd:ImageObject ID=\"10\" Boundary=\"0 0 210 297\" CTM=\"210 0 0 297 0 0\" ResourceID=\"2\"/>",
        scan());
}
// Large pictures at 300 dpi, again and again: the second time on, only what must be done anew counts.
void showPicturesAgain(benchmark::State &state)
{
    std::vector<int> noise(99991);
    for (int &value : noise)
        value = rand() & 0xff;
    PackageBuilder package;
    std::string objects, files;
    for (int i = 0; i < 6; ++i) {
        // Pictures are resources 2 to 7 and objects 10 to 15. They start 49 apart and are 99 high,
        // so each covers about half of the one before.
        const std::string id = std::to_string(i + 2), top = std::to_string(i * 49);
        objects += "<ofd:ImageObject ID=\"" + std::to_string(i + 10) + "\" Boundary=\"0 " + top
            + " 210 99\" CTM=\"210 0 0 99 0 0\" ResourceID=\"" + id + "\"/>";
        files += "<ofd:MultiMedia ID=\"" + id + "\" Type=\"Image\"><ofd:MediaFile>" + id
            + ".png</ofd:MediaFile></ofd:MultiMedia>";
        package.part("Doc_0/" + id + ".png", rgbPicture(4000, 2000, noise));
    }
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.page(objects).part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res") + "<ofd:MultiMedias>" + files + "</ofd:MultiMedias></ofd:Res>");
    // Both arguments name the same file: the second conversion replaces the first with the same
    // content before the drawing begins.
    showBesideMuPdf(state, pdfOf(package.file("pictures.ofd")), pdfOf(package.file("pictures.ofd")), 300);
}
void showGroups(benchmark::State &state) { showBesideMuPdf(state, groupsPdf(), groupsPdf()); }

// Every object of the page is a composite unit of its own.
void showUnits(benchmark::State &state)
{
    std::string units, objects;
    for (int i = 0; i < state.range(0); ++i) {
        // Units count from 1000 and objects from 50000, so with 16000 of them the IDs still don't
        // meet: the last unit is 16999.
        const std::string id = std::to_string(1000 + i);
        units += "<ofd:CompositeGraphicUnit ID=\"" + id
            + "\" Width=\"9\" Height=\"9\"><ofd:Content><ofd:PathObject Boundary=\"0 0 9 "
              "9\"><ofd:AbbreviatedData>"
              "M 0 0 L 9 9</ofd:AbbreviatedData></ofd:PathObject></ofd:Content></ofd:CompositeGraphicUnit>";
        objects += "<ofd:CompositeObject ID=\"" + std::to_string(50000 + i) + "\" Boundary=\""
            + std::to_string(i % 200) + " " + std::to_string(i / 100) + " 9 9\" ResourceID=\"" + id + "\"/>";
    }
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.page(objects).part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res") + "<ofd:CompositeGraphicUnits>" + units
            + "</ofd:CompositeGraphicUnits></ofd:Res>");
    showNewPage(state, package.file("units.ofd"));
}

void showPageAgain(benchmark::State &state)
{
    kwpw_document *doc = open(package(1));
    kwpw_page *page = ops->load_page(doc, 1);
    // The first drawing is left out of the measurement; the loop shows what drawing a page costs
    // once it has been drawn.
    draw(doc, page);
    for (auto _ : state)
        draw(doc, page);
    ops->drop_page(page);
    ops->close_document(doc);
}

// Ten times the pages may take ten times as long.
void loadAllPdfPages(benchmark::State &state)
{
    // The pages hold nothing but a colour, so what is measured is finding and loading them.
    const PdfFile file(std::vector<std::string>(size_t(state.range(0)), "1 0 0 rg"), 210, 297);
    for (auto _ : state) {
        kwpw_document *doc = open(file.name);
        for (int page = 1; page <= state.range(0); ++page)
            ops->drop_page(ops->load_page(doc, page));
        ops->close_document(doc);
    }
}

void openPackage(benchmark::State &state)
{
    // Built before the loop; only opening and closing are timed.
    const std::string name = package(int(state.range(0)));
    for (auto _ : state)
        ops->close_document(open(name));
}

// What a user waits for.
void openToFirstPage(benchmark::State &state)
{
    // The two sizes show whether the first page has to wait for the number of pages behind it.
    const std::string name = package(int(state.range(0)));
    for (auto _ : state) {
        kwpw_document *doc = open(name);
        kwpw_page *page = ops->load_page(doc, 1);
        draw(doc, page);
        ops->drop_page(page);
        ops->close_document(doc);
    }
}

// Saving after a bookmark, by turns with copying the same file to the disk: 10,000 small parts, or few large
// ones. It may take 1.2 times as long.
std::string packageOfParts(int count)
{
    PackageBuilder package;
    package.page("");
    // About 100 MB in all, whatever the count: 10 parts of 10 MB, or 10000 of 10485 bytes.
    const size_t size = (size_t(100) << 20) / size_t(count);
    std::string bytes(size, ' ');
    unsigned random = 1;
    // A simple generator whose unsigned overflow just wraps round. Its low bits repeat after a few
    // steps, so the byte is taken from bit 16 upwards. The fixed start gives the same bytes in
    // each run.
    for (char &byte : bytes)
        byte = char((random = random * 1103515245 + 12345) >> 16);
    for (int i = 0; i < count; ++i)
        package.part("Doc_0/Res/" + std::to_string(i) + ".png", bytes);
    return package.file("parts" + std::to_string(count) + ".ofd");
}

// Time on the wall, unlike processorSeconds, because saving also waits for the disk. This clock
// never jumps back.
double seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void copyToDisk(const std::string &name, const std::string &copy)
{
    // copy_file fails by default when the target exists, and the round before has left one.
    std::filesystem::remove(copy);
    std::filesystem::copy_file(name, copy);
    // The colons are needed: without them the name would mean the function above that opens a
    // document.
    const int file = ::open(copy.c_str(), O_RDONLY);
    // Without this the copy might end in the system's cache and look faster than a write that
    // reaches the disk.
    fsync(file);
    close(file);
}

// The document stays open over all rounds, so the changes add up. Each round changes it, saves it
// under its own name and then copies the file just saved, so both halves deal with the same size.
template <class Change> void saveBesideCopy(benchmark::State &state, const std::string &name, Change change)
{
    kwpw_document *doc = open(name);
    std::vector<double> ratios;
    for (auto _ : state) {
        const double begin = seconds();
        change(doc);
        if (ops->save_document(doc) != KWPW_OK)
            abort();
        const double middle = seconds();
        copyToDisk(name, name + ".copy");
        ratios.push_back((middle - begin) / (seconds() - middle));
    }
    state.counters["times_copy"] = median(&ratios);
    std::filesystem::remove(name + ".copy");
    ops->close_document(doc);
}

void saveAfterBookmark(benchmark::State &state)
{
    int number = 0;
    saveBesideCopy(state, packageOfParts(int(state.range(0))), [&](kwpw_document *doc) {
        // The rising number gives each bookmark a name of its own.
        ops->document_add_bookmark(doc, 1, 0, 0, std::to_string(number++).c_str(), nullptr);
    });
}

// PDF documents of so many pages with so many bytes each: a new entry of the outline is appended, a deleted
// page leaves the file. It may take 1.5 times as long.
void savePdf(benchmark::State &state)
{
    std::string content(size_t(state.range(1)), ' ');
    for (char &byte : content)
        byte = "0123456789"[rand() % 10];
    // The percent sign makes the digits one long comment in the page's content. It takes up space
    // in the file but leaves a single operator to run.
    const PdfFile file(
        std::vector<std::string>(size_t(state.range(0)), "%" + content + "\n1 0 0 rg"), 210, 297);
    int number = 0;
    saveBesideCopy(state, file.name, [&](kwpw_document *doc) {
        // The third argument chooses the change. Deleting takes away what is page 2 at that
        // moment, so the document gets shorter by one page each round.
        if (state.range(2))
            ops->delete_page(doc, 2);
        else
            ops->outline_add(doc, std::to_string(number++).c_str(), nullptr);
    });
}

// Six runs: 1000 and 10000 pages of 2000 bytes, then 100 pages of 2 MB, each with adding and with
// deleting. Real time is used because processor time would leave out the waiting for the disk.
BENCHMARK(savePdf)
    ->ArgsProduct({ { 1000, 10000 }, { 2000 }, { 0, 1 } })
    ->ArgsProduct({ { 100 }, { 2000000 }, { 0, 1 } })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(saveAfterBookmark)->Arg(10)->Arg(10000)->Unit(benchmark::kMillisecond)->UseRealTime();
// Checking all signatures of a package that was just opened, next to the pure digests of its parts.
void verify(benchmark::State &state, PackageBuilder package, int signatures)
{
    // Signing and saving happen once, before the loop. A round opens the signed file, checks each
    // signature in the list and closes it again.
    TestProvider provider;
    // Taken before signing, so the digests cover the package's own parts and not what the
    // signatures add.
    const PackageParts parts = package.parts();
    const std::string name = testFolder() + "/signed.ofd", &seal = provider.seal;
    kwpw_document *doc = open(package.file("unsigned.ofd"));
    // sign_page answers 0 on success.
    for (int i = 0; i < signatures; ++i)
        if (ops->sign_page(doc, provider, seal.data(), int(seal.size()), "1001", 4, 0.5f, 0.5f, 40, 40, 1))
            abort();
    if (ops->save_document_as(doc, name.c_str()) != KWPW_OK)
        abort();
    ops->close_document(doc);

    using Clock = std::chrono::steady_clock;
    Clock::duration checking = {}, digesting = {};
    for (auto _ : state) {
        const Clock::time_point begin = Clock::now();
        doc = open(name);
        for (kwpw_sign *sign = ops->get_sign_list(doc); sign; sign = ops->sign_get_next(doc, sign))
            if (ops->verify_signature(doc, provider, sign, 0) != KWPW_OK)
                abort();
        ops->close_document(doc);
        const Clock::time_point end = Clock::now();
        // The digests are kept out of the reported time but measured by the clock for the ratio.
        // DoNotOptimize keeps the compiler from dropping results that nobody reads.
        state.PauseTiming();
        for (const auto &part : parts)
            benchmark::DoNotOptimize(digest_of("SM3", der_from(part.second)));
        checking += end - begin;
        digesting += Clock::now() - end;
        state.ResumeTiming();
    }
    // Sums of all rounds are divided here, not a median of single ratios.
    state.counters["times_sm3"] = double(checking.count()) / double(digesting.count());
}

PackageBuilder pages(int count, const std::string &objects)
{
    PackageBuilder package;
    for (int i = 0; i < count; ++i)
        package.page(objects);
    return package;
}

void verify200MB(benchmark::State &state)
{
    PackageBuilder package = pages(1, "");
    // 2 << 20 is 2 MB, and 100 parts make 200 MB. The noise is drawn anew for each part, so no two
    // parts are alike in practice.
    std::string noise(2 << 20, '\0');
    for (int i = 0; i < 100; ++i) {
        for (char &c : noise)
            c = char(rand());
        package.part("Doc_0/Res/" + std::to_string(i) + ".png", noise);
    }
    verify(state, package, 1);
}
void verify10000Parts(benchmark::State &state) { verify(state, pages(10000, textPage(8)), 1); }
void verify30Signatures(benchmark::State &state) { verify(state, pages(1000, textPage()), 30); }

// From opening to the saved file, beside the digest of all its bytes. It may take 1.5 times as long.
void sign10000Parts(benchmark::State &state)
{
    TestProvider provider;
    const std::string name = testFolder() + "/unsigned.ofd", copy = testFolder() + "/signed.ofd";
    // The builder's package passes through the engine once before the timing, so the loop opens a
    // file that the engine itself has saved.
    kwpw_document *made = open(pages(10000, textPage(8)).file("made.ofd"));
    ops->document_add_bookmark(made, 1, 0, 0, "one", nullptr);
    if (ops->save_document_as(made, name.c_str()) != KWPW_OK)
        abort();
    ops->close_document(made);
    const std::string bytes = readFile(name), &seal = provider.seal;
    std::vector<double> ratios;
    for (auto _ : state) {
        const double begin = seconds();
        kwpw_document *doc = open(name);
        // The second call runs only if signing answered 0; a failure of either ends the program.
        if (ops->sign_page(doc, provider, seal.data(), int(seal.size()), "1001", 4, 0.5f, 0.5f, 40, 40, 1)
            || ops->save_document_as(doc, copy.c_str()) != KWPW_OK)
            abort();
        ops->close_document(doc);
        const double middle = seconds();
        // The digest runs over the bytes of the whole saved file as it lies on the disk, not over
        // its single parts.
        benchmark::DoNotOptimize(digest_of("SM3", der_from(bytes)));
        ratios.push_back((middle - begin) / (seconds() - middle));
    }
    state.counters["times_sm3"] = median(&ratios);
}

// These lines only register the functions, before main begins and while the table is still null.
// The functions run from main.
BENCHMARK(sign10000Parts)->Unit(benchmark::kMillisecond);
BENCHMARK(verify200MB)->Unit(benchmark::kMillisecond);
BENCHMARK(verify10000Parts)->Unit(benchmark::kMillisecond);
BENCHMARK(verify30Signatures)->Unit(benchmark::kMillisecond);
// With 0 from the package, with 1 from the PDF document.
BENCHMARK(showText)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
BENCHMARK(showPaths)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
BENCHMARK(showScan)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
BENCHMARK(showPicturesAgain)->Unit(benchmark::kMillisecond);
BENCHMARK(showGroups)->Unit(benchmark::kMicrosecond);
// Sixteen times the units: a search through all of them for each object would show as far more
// than sixteen times the time.
BENCHMARK(showUnits)->Arg(1000)->Arg(16000)->Unit(benchmark::kMicrosecond);
BENCHMARK(showPageAgain)->Unit(benchmark::kMicrosecond);
BENCHMARK(loadAllPdfPages)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK(openPackage)->Arg(10)->Arg(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(openToFirstPage)->Arg(10)->Arg(1000)->Unit(benchmark::kMicrosecond);

// Takes the engine's messages and drops them, so they neither mix with the results nor cost time
// for printing.
void ignoreLog(const char *, ...) { }

} // namespace

int main(int count, char **values)
{
    // Has to come first, as the calls below go through the table. The log is silenced before the
    // library starts, and the library is released only after the last benchmark has closed its
    // documents.
    kwpw_load(&ops);
    ops->set_log_callback(ignoreLog);
    ops->library_init(1, 0);
    benchmark::Initialize(&count, values);
    benchmark::RunSpecifiedBenchmarks();
    ops->library_release();
    return 0;
}
