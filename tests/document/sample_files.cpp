/*
 * Builds small PDF and OFD documents in memory. PDF texts become a list of objects whose places in
 * the list are their object numbers, handed to pdfOfObjects. OFD texts become page XML in
 * objectsOf, which packageOf surrounds with the other parts of a package and zipOf stores as an
 * archive. Both ways take the colour of a page from colorOperands, which has to agree with
 * pageColor in the header, because tests compare drawn pixels with that.
 */
#include "tests/document/sample_files.h"

#include <QtEndian>

#include "tests/document/pdf_objects.h"

// Pages count from 1 here, so callers with an index from 0 pass i + 1. Page 4 is red again, since
// 4 % 3 == 1.
static QByteArray colorOperands(int page)
{
    return page % 3 == 1 ? "1 0 0" : page % 3 == 2 ? "0 1 0" : "0 0 1";
}

QByteArray pdfOf(const QStringList &pages) { return turnedPdfOf(pages, 0); }

QByteArray turnedPdfOf(const QStringList &pages, int degrees)
{
    // Objects 1 to 3 are the catalog, the page tree and the font, so page i has object 4 + 2i and
    // its content 5 + 2i. Three pages give "4 0 R 6 0 R 8 0 R ".
    QByteArray kids;
    for (int i = 0; i < pages.size(); ++i)
        kids += QByteArray::number(4 + 2 * i) + " 0 R ";
    // Rotation, page size and font stand in the page tree, from which the pages inherit them. A
    // page that gets Resources of its own must name the font again.
    QList<QByteArray> objects = { "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count " + QByteArray::number(pages.size()) + "/Kids[" + kids + "]/Rotate "
            + QByteArray::number(degrees) + "/MediaBox[0 0 595.276 841.89]/Resources<</Font<</F 3 0 R>>>>>>",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>" };
    for (int i = 0; i < pages.size(); ++i) {
        // PDF measures upwards from the bottom: 841.89 - 34 is about 807.87, which puts the square
        // at the top edge. The first baseline is 20 mm and the 12 points of the letters below that
        // edge: 841.89 - 56.69 - 12 = 773.2.
        QByteArray content = colorOperands(i + 1)
            + " rg 0 807.87 34 34 re f 0 g BT /F 12 Tf 56.69 773.2 Td 20 TL ";
        // The text is not escaped, so it must be Latin-1 without backslashes or unpaired
        // parentheses. T* moves down by the 20 points that TL has set.
        for (const QString &line : pages[i].split(QLatin1Char('\n')))
            content += "(" + line.toLatin1() + ") Tj T* ";
        // Page and content are added as a pair, which keeps the numbering that kids relies on.
        objects << "<</Type/Page/Parent 2 0 R/Contents " + QByteArray::number(5 + 2 * i) + " 0 R>>"
                << pdfStream("", content + "ET");
    }
    return pdfOfObjects(objects);
}

static quint32 crc32(const QByteArray &data)
{
    // Starting with all ones and inverting at the end is what the ZIP checksum asks for; empty
    // data gives 0.
    quint32 crc = ~0u;
    for (char byte : data) {
        // Where char is signed, a byte from 0x80 on would be extended with ones and spoil the
        // upper 24 bits without the cast.
        crc ^= quint8(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
    }
    return ~crc;
}

// Little-endian numbers of 2 or 4 bytes.
static QByteArray numbers(const QList<QPair<int, quint32>> &fields)
{
    QByteArray bytes;
    // A field of 2 bytes keeps the low 16 bits: { 2, 0x21 } becomes the bytes 21 00.
    for (const auto &field : fields)
        for (int i = 0; i < field.first; ++i)
            bytes += char(field.second >> 8 * i);
    return bytes;
}

QByteArray zipOf(const QList<QPair<QByteArray, QByteArray>> &parts)
{
    // The archive and its directory grow side by side and are joined at the end, because the
    // directory must follow the data of the last part.
    QByteArray zip, directory;
    for (const auto &part : parts) {
        const quint32 size = quint32(part.second.size());
        // These fields come in the same order in the header before the data and in the directory.
        // The data is not compressed, so both sizes are equal.
        const QByteArray common = numbers(
            { { 2, 20 }, { 2, 0 }, { 2, 0 }, { 2, 0 }, { 2, 0x21 }, { 4, crc32(part.second) }, { 4, size },
                { 4, size }, { 2, quint32(part.first.size()) }, { 2, 0 } });
        // This has to come before the part is added to zip, whose size is still the offset of the
        // part's header. A header takes 30 bytes, so after a part named "a" with 2 bytes the next
        // offset is 33.
        directory += "PK\1\2" + numbers({ { 2, 20 } }) + common
            + numbers({ { 2, 0 }, { 2, 0 }, { 2, 0 }, { 4, 0 }, { 4, quint32(zip.size()) } }) + part.first;
        zip += "PK\3\4" + common + part.first + part.second;
    }
    const quint32 count = quint32(parts.size());
    return zip + directory + "PK\5\6"
        + numbers({ { 2, 0 }, { 2, 0 }, { 2, count }, { 2, count }, { 4, quint32(directory.size()) },
            { 4, quint32(zip.size()) }, { 2, 0 } });
}

// Callers add attributes to the root element by replacing its opening, such as "<ofd:Res ", in the
// result. That needs the space that follows the name here.
static QByteArray part(const QByteArray &name, const QByteArray &content)
{
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<ofd:" + name
        + " xmlns:ofd=\"http://www.ofdspec.org/2016\">" + content + "</ofd:" + name + ">";
}

static QList<QByteArray> objectsOf(const QStringList &pages)
{
    QList<QByteArray> list;
    for (int i = 0; i < pages.size(); ++i) {
        // IDs must be unique in a document, so each page has a hundred: the second page is 200,
        // its layer 201, this square 202 and its lines start at 203. Colours go up to 255 here, so
        // "0 1 0" becomes "0 255 0".
        QByteArray objects = "<ofd:PathObject ID=\"" + QByteArray::number(100 * (i + 1) + 2)
            + "\" Boundary=\"0 0 12 12\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor Value=\""
            + colorOperands(i + 1).replace("1", "255")
            + "\"/><ofd:AbbreviatedData>M 0 0 L 12 0 L 12 12 L 0 12 C</ofd:AbbreviatedData></ofd:PathObject>";
        int line = 0;
        for (const QString &text : pages[i].split(QLatin1Char('\n'))) {
            // A line of n characters has n - 1 gaps of 4 mm: "three" gets "g 4 4". The count stays
            // at 1 for shorter texts. The text goes in as it is and must not contain characters
            // that XML reserves.
            objects += "<ofd:TextObject ID=\"" + QByteArray::number(100 * (i + 1) + 3 + line)
                + "\" Boundary=\"20 " + QByteArray::number(20 + 7 * line)
                + " 170 6\" Font=\"2\" Size=\"4\"><ofd:TextCode X=\"0\" Y=\"4\"" + " DeltaX=\"g "
                + QByteArray::number(qMax(1, text.size() - 1)) + " 4\">" + text.toUtf8()
                + "</ofd:TextCode></ofd:TextObject>";
            ++line;
        }
        list.append(objects);
    }
    return list;
}

static QByteArray packageOf(const QList<QByteArray> &pages, bool isSigned, const QByteArray &cover = {},
    const QByteArray &annots = {}, const QByteArray &units = {})
{
    QList<QPair<QByteArray, QByteArray>> parts;
    QByteArray list;
    for (int i = 0; i < pages.size(); ++i) {
        const QByteArray id = QByteArray::number(100 * (i + 1)), number = QByteArray::number(i);
        list += "<ofd:Page ID=\"" + id + "\" BaseLoc=\"Pages/Page_" + number + "/Content.xml\"/>";
        parts.append({ "Doc_0/Pages/Page_" + number + "/Content.xml",
            part("Page",
                "<ofd:Content><ofd:Layer ID=\"" + QByteArray::number(100 * (i + 1) + 1) + "\" Type=\"Body\">"
                    + pages[i] + "</ofd:Layer></ofd:Content>") });
    }
    // Parts are put in front from here on, in reverse: the finished package starts with OFD.xml,
    // then Document.xml, these resources and the pages.
    parts.prepend({ "Doc_0/PublicRes.xml",
        part("Res", "<ofd:Fonts><ofd:Font ID=\"2\" FontName=\"宋体\"/></ofd:Fonts>" + units)
            .replace("<ofd:Res ", "<ofd:Res BaseLoc=\"Res\" ") });
    parts.prepend({ "Doc_0/Document.xml",
        part("Document",
            "<ofd:CommonData><ofd:MaxUnitID>100000</ofd:MaxUnitID><ofd:PageArea><ofd:PhysicalBox>0 0 210 297"
            "</ofd:PhysicalBox></ofd:PageArea><ofd:PublicRes>PublicRes.xml</ofd:PublicRes></ofd:CommonData>"
            "<ofd:Pages>"
                + list + "</ofd:Pages>"
                + (annots.isEmpty() ? "" : "<ofd:Annotations>Annotations.xml</ofd:Annotations>")) });
    // PageID 100 is the first page, so annotations can stand on no other.
    if (!annots.isEmpty()) {
        parts.append({ "Doc_0/Annotations.xml",
            part("Annotations",
                "<ofd:Page PageID=\"100\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page>") });
        parts.append({ "Doc_0/Annotation.xml", part("PageAnnot", annots) });
    }
    if (isSigned) {
        parts.append({ "Doc_0/Signs/Signatures.xml",
            part("Signatures", "<ofd:Signature ID=\"1\" Type=\"Seal\" BaseLoc=\"Signature.xml\"/>") });
        parts.append({ "Doc_0/Signs/Signature.xml", part("Signature", "<ofd:SignedInfo/>") });
    }
    if (!cover.isEmpty())
        parts.append({ "Doc_0/cover.png", cover });
    const QByteArray signatures = "<ofd:Signatures>Doc_0/Signs/Signatures.xml</ofd:Signatures>";
    parts.prepend({ "OFD.xml",
        part("OFD",
            "<ofd:DocBody><ofd:DocInfo><ofd:DocID>0123456789abcdef0123456789abcdef</ofd:DocID><ofd:Title>Test"
            "</ofd:Title>"
                + QByteArray(cover.isEmpty() ? "" : "<ofd:Cover>Doc_0/cover.png</ofd:Cover>")
                + "</ofd:DocInfo><ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot>"
                + (isSigned ? signatures : QByteArray()) + "</ofd:DocBody>")
            .replace("<ofd:OFD ", "<ofd:OFD Version=\"1.0\" DocType=\"OFD\" ") });
    return zipOf(parts);
}

QByteArray ofdOf(const QStringList &pages) { return packageOf(objectsOf(pages), false); }
QByteArray unitOfdOf(const QString &page)
{
    // The page holds a mere reference to unit 8, and the objects with the text lie in the
    // resources. IDs 8 and 9 stay clear of font 2 and of the hundreds that pages use.
    return packageOf({ "<ofd:CompositeObject ID=\"9\" Boundary=\"0 0 210 297\" ResourceID=\"8\"/>" }, false,
        {}, {},
        "<ofd:CompositeGraphicUnits><ofd:CompositeGraphicUnit ID=\"8\" Width=\"210\" "
        "Height=\"297\"><ofd:Content>"
            + objectsOf({ page }).first()
            + "</ofd:Content></ofd:CompositeGraphicUnit></ofd:CompositeGraphicUnits>");
}
QByteArray coveredOfdOf(const QStringList &pages, const QByteArray &png)
{
    return packageOf(objectsOf(pages), false, png);
}
QByteArray signedOfdOf(const QStringList &pages) { return packageOf(objectsOf(pages), true); }
QByteArray ofdOfObjects(const QByteArray &objects, const QByteArray &annots)
{
    return packageOf({ objects }, false, {}, annots);
}

// The signature, version, flags and method of the first header take 10 bytes, so time and date are
// bytes 10 to 13. Four bytes replace four, which leaves all offsets valid.
QByteArray forStreaming(QByteArray package)
{
    // Known by the time and date of the first entry.
    return package.replace(10, 4, "\x07\x93\x58\x56");
}
