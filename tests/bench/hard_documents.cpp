/*
 * Builds in memory the documents that strain a reader by size, nesting or number, writing OFD and
 * PDF markup out as text. For OFD, line() and its like give page content, and package() wraps it
 * with root() into the parts of a zip file. For PDF, lists of objects go to pdfOfObjects(), and
 * references count on an object's place in the list, from 1. hardDocuments() ties file names to
 * these functions, so that nothing is made before it is asked for. Random numbers start from a
 * fixed seed, which keeps runs comparable.
 */
#include "tests/bench/hard_documents.h"

#include <QBuffer>
#include <QFile>
#include <QImage>
#include <QPainter>
#include <QTemporaryDir>

#include "engine/table/kwpw_ops.h"
#include "tests/document/pdf_objects.h"
#include "tests/document/sample_files.h"
#include "tests/engine/seal_maker.h"

static QByteArray encoded(const QImage &image, const char *format, int quality = -1)
{
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    image.save(&file, format, quality);
    return file.data();
}

namespace {

using Parts = QList<QPair<QByteArray, QByteArray>>;

QByteArray number(int value) { return QByteArray::number(value); }

// The name comes without its prefix. The namespace is declared here, so the content may use ofd:
// freely.
QByteArray root(const QByteArray &name, const QByteArray &content)
{
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<ofd:" + name
        + " xmlns:ofd=\"http://www.ofdspec.org/2016\">" + content + "</ofd:" + name + ">";
}

// Page n has the ID n. The resources are those of all pages; Font 1 is there.
QByteArray package(const QList<QByteArray> &pages, const QByteArray &resources = "",
    const QByteArray &tail = "", const Parts &more = {})
{
    QByteArray list;
    Parts parts;
    for (int i = 1; i <= pages.size(); ++i) {
        list += "<ofd:Page ID=\"" + number(i) + "\" BaseLoc=\"Pages/" + number(i) + ".xml\"/>";
        parts.append({ "Doc_0/Pages/" + number(i) + ".xml",
            root("Page",
                "<ofd:Content><ofd:Layer ID=\"" + number(100000 + i) + "\">" + pages[i - 1]
                    + "</ofd:Layer></ofd:Content>") });
    }
    // From here on parts are put in front, so the last one added, OFD.xml, comes first in the
    // package.
    parts.prepend({ "Doc_0/Res.xml",
        root("Res", "<ofd:Fonts><ofd:Font ID=\"200001\" FontName=\"宋体\"/></ofd:Fonts>" + resources) });
    // MaxUnitID must stay above the IDs in use. Those of line() start at 1000001 and grow with
    // what was built before in the same run.
    parts.prepend({ "Doc_0/Document.xml",
        root("Document",
            "<ofd:CommonData><ofd:MaxUnitID>9000000</ofd:MaxUnitID><ofd:PageArea><ofd:PhysicalBox>0 0 210 297"
            "</ofd:PhysicalBox></ofd:PageArea><ofd:PublicRes>Res.xml</ofd:PublicRes></"
            "ofd:CommonData><ofd:Pages>"
                + list + "</ofd:Pages>" + tail) });
    parts.prepend({ "OFD.xml",
        root("OFD",
            "<ofd:DocBody><ofd:DocInfo><ofd:DocID>0123456789abcdef0123456789abcdef</ofd:DocID></ofd:DocInfo>"
            "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocBody>")
            .replace("<ofd:OFD ", "<ofd:OFD Version=\"1.0\" DocType=\"OFD\" ") });
    return zipOf(parts + more);
}

// Makes one text object, with its baseline one size below the top of a box two sizes high. DeltaX
// uses the short form for equal steps: the text "deep" at size 4 gives g 3 4, three steps of 4.
// The counter runs on from call to call, so that no two lines get the same ID.
QByteArray line(const QString &text, double x, double y, double size)
{
    static int id = 1000000;
    return "<ofd:TextObject ID=\"" + number(++id) + "\" Boundary=\"" + QByteArray::number(x) + " "
        + QByteArray::number(y) + " 190 " + QByteArray::number(2 * size) + "\" Font=\"200001\" Size=\""
        + QByteArray::number(size) + "\"><ofd:TextCode X=\"0\" Y=\"" + QByteArray::number(size)
        + "\" DeltaX=\"g " + number(text.size() - 1) + " " + QByteArray::number(size) + "\">" + text.toUtf8()
        + "</ofd:TextCode></ofd:TextObject>";
}

QList<QByteArray> textPages(int count)
{
    QList<QByteArray> pages;
    for (int page = 1; page <= count; ++page) {
        QByteArray lines;
        for (int i = 0; i < 30; ++i)
            lines += line(
                QStringLiteral("第%1页第%2行永和九年岁在癸丑暮春之初").arg(page).arg(i), 20, 20 + 8 * i, 4);
        pages.append(lines);
    }
    return pages;
}

QStringList latinPages(int count)
{
    QStringList pages;
    for (int page = 1; page <= count; ++page)
        pages << QStringLiteral("Page %1: the quick brown fox\njumps over the lazy dog near the bank")
                     .arg(page);
    return pages;
}

// Two plain pages follow the full one. The row grows by one after 350 objects, so the last lies at
// 99999 / 350 = 285 and, being 9 high, ends at 294 of 297.
QByteArray paths()
{
    QByteArray objects;
    for (int i = 0; i < 100000; ++i)
        objects += "<ofd:PathObject ID=\"" + number(1000000 + i) + "\" Boundary=\"" + number(i % 200) + " "
            + number(i / 350) + " 9 9\" LineWidth=\"0.3\" Fill=\"true\"><ofd:FillColor Value=\""
            + number(i % 256)
            + " 99 200\"/><ofd:AbbreviatedData>M 0 0 B 3 1 5 8 9 4 L 4 8 "
              "C</ofd:AbbreviatedData></ofd:PathObject>";
    return package(QList<QByteArray>{ objects } + textPages(2));
}

// Units that hold each other, ten of the next: ten thousand millions in all, and blocks nested 500 deep.
QByteArray nested()
{
    QByteArray units, blocks;
    // Unit 300000 holds ten of 300001, and so on down to 300009, which holds ten paths. One object
    // on the page thus stands for 10 to the power of 10 paths, while the units have only a hundred
    // elements.
    for (int level = 0; level < 10; ++level) {
        QByteArray content;
        for (int i = 0; i < 10; ++i)
            content += level == 9
                ? QByteArray("<ofd:PathObject Boundary=\"0 0 9 9\"><ofd:AbbreviatedData>M 0 0 L 9 9"
                             "</ofd:AbbreviatedData></ofd:PathObject>")
                : "<ofd:CompositeObject ID=\"" + number(400000 + 10 * level + i)
                    + "\" Boundary=\"0 0 99 99\" ResourceID=\"" + number(300001 + level) + "\"/>";
        units += "<ofd:CompositeGraphicUnit ID=\"" + number(300000 + level)
            + "\" Width=\"99\" Height=\"99\"><ofd:Content>" + content
            + "</ofd:Content></ofd:CompositeGraphicUnit>";
    }
    for (int i = 0; i < 500; ++i)
        blocks += "<ofd:PageBlock ID=\"" + number(500000 + i) + "\">";
    blocks += line("deep", 20, 20, 4);
    for (int i = 0; i < 500; ++i)
        blocks += "</ofd:PageBlock>";
    return package(
        QList<QByteArray>{
            "<ofd:CompositeObject ID=\"600000\" Boundary=\"0 0 99 99\" ResourceID=\"300000\"/>", blocks }
            + textPages(2),
        "<ofd:CompositeGraphicUnits>" + units + "</ofd:CompositeGraphicUnits>");
}

// The same with forms.
QByteArray repeated()
{
    // The forms begin at object 6, and the one of level n refers to object 7 + n. Level 9, object
    // 15, draws rectangles instead, so the chain ends there.
    QList<QByteArray> objects = { "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]/MediaBox[0 0 595 842]>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</F 6 0 R>>>>>>",
        pdfStream("", "/F Do"), "<</Type/Page/Parent 2 0 R>>" };
    for (int level = 0; level < 10; ++level)
        objects << pdfStream("/Type/XObject/Subtype/Form/BBox[0 0 595 842]"
                + (level < 9 ? "/Resources<</XObject<</F " + number(7 + level) + " 0 R>>>>" : QByteArray()),
            QByteArray(level < 9 ? "/F Do " : "9 9 99 99 re f ").repeated(10));
    return pdfOfObjects(objects);
}

// A faint gradient with noise, without which the JPEG would shrink to next to nothing. The top
// five bits of the random number give 0 to 31, so red stays between 200 and 231, and the other two
// channels stay below 255 as well.
QImage scan(int width, int height)
{
    QImage image(width, height, QImage::Format_RGB32);
    unsigned random = 1;
    for (int y = 0; y < height; ++y) {
        QRgb *row = reinterpret_cast<QRgb *>(image.scanLine(y));
        for (int x = 0; x < width; ++x) {
            random = random * 1103515245 + 12345;
            row[x] = qRgb(200 + int(random >> 27), 210 + x * 30 / width, 220 + y * 30 / height);
        }
    }
    return image;
}

// The picture is encoded once but stored again for each page under a number of its own, so the
// pages do not share it as one object. Page i is object 4 + 2i and its picture 5 + 2i; object 3 is
// the content that the pages have in common.
QByteArray scans(int count, int width, int height)
{
    const QByteArray picture = encoded(scan(width, height), "JPG", 85);
    const QByteArray head = "/Type/XObject/Subtype/Image/ColorSpace/DeviceRGB/BitsPerComponent "
                            "8/Filter/DCTDecode/Width "
        + number(width) + "/Height " + number(height);
    QList<QByteArray> objects = { "<</Type/Catalog/Pages 2 0 R>>", "",
        pdfStream("", "595 0 0 842 0 0 cm /P Do") };
    QByteArray kids;
    for (int i = 0; i < count; ++i) {
        kids += number(4 + 2 * i) + " 0 R ";
        objects << "<</Type/Page/Parent 2 0 R/Contents 3 0 R/Resources<</XObject<</P " + number(5 + 2 * i)
                + " 0 R>>>>>>"
                << pdfStream(head, picture);
    }
    // Object 2 was only a placeholder until the list of pages was complete.
    objects[1] = "<</Type/Pages/Count " + number(count) + "/Kids[" + kids + "]/MediaBox[0 0 595 842]>>";
    return pdfOfObjects(objects);
}

// The phrase has 27 characters, so 16 repeats give 432, cut to 400; 250 such lines make 100000.
// With a spacing of 1.1 the last line starts at 278.9, still on the page.
QByteArray characters()
{
    QByteArray lines;
    for (int i = 0; i < 250; ++i)
        lines += line(
            QStringLiteral("永和九年岁在癸丑暮春之初会于会稽山阴之兰亭修禊事也群贤").repeated(16).left(400),
            5, 5 + 1.1 * i, 0.48);
    return package(QList<QByteArray>{ lines } + textPages(2));
}

QByteArray manyCharacters()
{
    QByteArray content = "BT /F 2.6 Tf 10 830 Td 3.2 TL ";
    for (int i = 0; i < 250; ++i)
        content += "(" + QByteArray("the quick brown fox jumps over the lazy dog ").repeated(10).left(400)
            + ") Tj T* ";
    return pdfOfObjects(
        { "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 595 842]>>",
            "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>",
            pdfStream("", content + "ET"), "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" });
}

QByteArray annotations()
{
    QByteArray annots;
    for (int i = 0; i < 5000; ++i)
        annots += "<ofd:Annot ID=\"" + number(700000 + i)
            + "\" Type=\"Path\" Subtype=\"Rectangle\" Creator=\"张三\" "
              "LastModDate=\"2024-05-01\"><ofd:Appearance "
              "Boundary=\""
            + number(i % 50 * 4) + " " + number(i / 50 * 2) + " 3 2\"><ofd:PathObject ID=\""
            + number(710000 + i)
            + "\" Boundary=\"0 0 3 2\"><ofd:AbbreviatedData>M 0 0 L 3 0 L 3 2 L 0 2 C</ofd:AbbreviatedData>"
              "</ofd:PathObject></ofd:Appearance></ofd:Annot>";
    return package(textPages(3), "", "<ofd:Annotations>Annotations.xml</ofd:Annotations>",
        { { "Doc_0/Annotations.xml",
              root("Annotations",
                  "<ofd:Page PageID=\"1\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page>") },
            { "Doc_0/Annotation.xml", root("PageAnnot", annots) } });
}

// The annotations are the objects from 4 on, and page object 3, which lists them, is filled in
// last. The last square ends at (548, 798), inside 595 by 842.
QByteArray notes()
{
    QList<QByteArray> objects = { "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 595 842]>>", "" };
    QByteArray list;
    for (int i = 0; i < 5000; ++i) {
        const int x = i % 50 * 11, y = i / 50 * 8;
        list += number(4 + i) + " 0 R ";
        objects << "<</Type/Annot/Subtype/Square/C[1 0 0]/T(somebody)/Contents(note)/Rect[" + number(x) + " "
                + number(y) + " " + number(x + 9) + " " + number(y + 6) + "]>>";
    }
    objects[2] = "<</Type/Page/Parent 2 0 R/Annots[" + list + "]>>";
    return pdfOfObjects(objects);
}

// Lines, labels and a few filled fields, which lie on each other.
QByteArray plan()
{
    QByteArray objects;
    unsigned random = 1;
    // Gives 0 to most - 1. The upper bits are used, since the low ones of such a generator repeat
    // after short cycles.
    const auto upTo = [&random](int most) {
        random = random * 1103515245 + 12345;
        return number(int(random >> 16) % most);
    };
    for (int i = 0; i < 25000; ++i) {
        const QByteArray head = " ID=\"" + number(1000 + i) + "\" Boundary=\"" + upTo(200) + "." + upTo(99)
            + " " + upTo(290) + "." + upTo(99) + " 8 3\"";
        // Of 50 objects ten are labels, one is a filled field and 39 are lines, which makes 5000,
        // 500 and 19500 in all.
        if (i % 5 == 0)
            objects += "<ofd:TextObject" + head
                + " Font=\"200001\" Size=\"1\"><ofd:TextCode X=\"0\" Y=\"2\">R" + upTo(999)
                + "</ofd:TextCode></ofd:TextObject>";
        else if (i % 50 == 1)
            objects += "<ofd:PathObject" + head
                + " Fill=\"true\"><ofd:FillColor Value=\"230 230 200\"/>"
                  "<ofd:AbbreviatedData>M 0 0 L 8 0 L 8 3 L 0 3 C</ofd:AbbreviatedData></ofd:PathObject>";
        else
            objects += "<ofd:PathObject" + head + " LineWidth=\"0.1\"><ofd:AbbreviatedData>M 0 0 L " + upTo(8)
                + " 3</ofd:AbbreviatedData></ofd:PathObject>";
    }
    return package({ objects });
}

// Five on each of 4000 pages.
QByteArray comments()
{
    const int pages = 4000;
    QByteArray kids;
    QList<QByteArray> objects = { "<</Type/Catalog/Pages 2 0 R>>", "" };
    for (int page = 0; page < pages; ++page) {
        // A page takes six numbers, itself and five comments: page 0 is object 3 with 4 to 8, page
        // 1 is object 9. Its own place is filled once the list is known.
        const int first = 3 + 6 * page;
        QByteArray list;
        kids += number(first) + " 0 R ";
        objects << "";
        for (int i = 1; i <= 5; ++i) {
            list += number(first + i) + " 0 R ";
            objects << "<</Type/Annot/Subtype/Highlight/C[1 1 0]/T(somebody)/Contents(comment)/Rect[72 "
                    + number(100 * i) + " 300 " + number(100 * i + 20) + "]/QuadPoints[72 "
                    + number(100 * i + 20) + " 300 " + number(100 * i + 20) + " 72 " + number(100 * i)
                    + " 300 " + number(100 * i) + "]>>";
        }
        objects[first - 1] = "<</Type/Page/Parent 2 0 R/Annots[" + list + "]>>";
    }
    objects[1] = "<</Type/Pages/Count " + number(pages) + "/Kids[" + kids + "]/MediaBox[0 0 595 842]>>";
    return pdfOfObjects(objects);
}

QByteArray outline()
{
    QByteArray entries;
    // Entries nest in groups of ten: entry 0 stays open, 1 to 8 close themselves, and 9 closes
    // itself and then entry 0. That gives 300 top entries with nine below each, and the count must
    // be a multiple of ten. The target 1 + i % 100 stays within the 100 pages.
    for (int i = 0; i < 3000; ++i)
        entries += "<ofd:OutlineElem Title=\"第" + number(i)
            + "节\"><ofd:Actions><ofd:Action Event=\"CLICK\"><ofd:Goto>"
              "<ofd:Dest Type=\"XYZ\" PageID=\""
            + number(1 + i % 100) + "\" Left=\"0\" Top=\"50\"/></ofd:Goto></ofd:Action></ofd:Actions>"
            + (i % 10 == 9 ? "</ofd:OutlineElem>" : "") + (i % 10 == 0 ? "" : "</ofd:OutlineElem>");
    return package(textPages(100), "", "<ofd:Outlines>" + entries + "</ofd:Outlines>");
}

QByteArray bookmarks()
{
    QList<QByteArray> objects = { "<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 595 842]>>", "<</Type/Page/Parent 2 0 R>>",
        "<</Type/Outlines/First 5 0 R/Last 3004 0 R/Count 3000>>" };
    // Entry i is object 5 + i, so its neighbours are 4 + i and 6 + i. The first has no Prev and
    // the last, 3004, no Next. If the number changes, Last and Count above must change with it.
    for (int i = 0; i < 3000; ++i)
        objects << "<</Title(Section " + number(i) + ")/Parent 4 0 R/Dest[3 0 R/XYZ 0 99 0]"
                + (i > 0 ? "/Prev " + number(4 + i) + " 0 R" : QByteArray())
                + (i < 2999 ? "/Next " + number(6 + i) + " 0 R" : QByteArray()) + ">>";
    return pdfOfObjects(objects);
}

QByteArray contentOf(const QString &path)
{
    QFile file(path);
    file.open(QIODevice::ReadOnly);
    return file.readAll();
}

// The first pages, one after the other.
QByteArray sealed(const QByteArray &content, const char *name, int count)
{
    // The engine opens documents by path, so the content goes through a temporary file, which
    // vanishes with the folder on return. Pages 1 to count are signed in one open document, which
    // is saved once; count must not exceed the pages there are.
    QTemporaryDir folder;
    const QByteArray path = folder.filePath(name).toUtf8();
    QFile file(path);
    file.open(QIODevice::WriteOnly);
    file.write(content);
    file.close();
    TestProvider provider;
    kwpw_ops *engine = nullptr;
    kwpw_document *document = nullptr;
    kwpw_load(&engine);
    engine->open_document(path.constData(), &document, 0);
    for (int i = 0; i < count; ++i)
        if (engine->sign_page(document, provider, provider.seal.data(), int(provider.seal.size()), "1001", 4,
                0.5f, 0.5f, 40, 40, 1 + i)
            != KWPW_OK)
            qFatal("cannot sign");
    engine->save_document(document);
    engine->close_document(document);
    return contentOf(path);
}

// These 200 million pixels take 800 MB as an image before they are encoded.
QByteArray picture() { return encoded(scan(16000, 12500), "JPG", 80); }

} // namespace

// The table is built at the first call and holds functions, not contents. The first entry should
// stay small, as events_bench opens it beside the others. The suffix matters too: names ending in
// pdf skip the acts for objects and the page grid.
const QVector<HardDocument> &hardDocuments()
{
    static const QVector<HardDocument> documents = {
        { "small.ofd", [] { return package(textPages(3)); } }, // what a window takes in any case
        { "small.pdf", [] { return pdfOf(latinPages(3)); } },
        { "100000-paths.ofd", paths },
        { "nested.ofd", nested },
        { "repeated.pdf", repeated },
        { "10000-pages.ofd", [] { return package(textPages(10000)); } },
        { "10000-pages.pdf", [] { return pdfOf(latinPages(10000)); } },
        { "80-scans.pdf", [] { return scans(80, 2480, 3508); } },
        { "huge-pictures.pdf", [] { return scans(3, 12000, 9000); } },
        { "100000-characters.ofd", characters },
        { "100000-characters.pdf", manyCharacters },
        { "5000-annotations.ofd", annotations },
        { "5000-annotations.pdf", notes },
        { "3000-outline-entries.ofd", outline },
        { "3000-outline-entries.pdf", bookmarks },
        { "30-signatures.ofd", [] { return sealed(package(textPages(1000)), "a.ofd", 30); } },
        { "10-signatures.pdf", [] { return sealed(scans(80, 2480, 3508), "a.pdf", 10); } },
        { "25000-objects.ofd", plan },
        { "20000-comments.pdf", comments },
        { "200-megapixels.jpg", picture },
    };
    return documents;
}
