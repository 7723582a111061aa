// Build tool: puts the theme together from our own files and the pictures listed in pictures.txt, renders
// those that are wanted as PNG, and writes the list for Qt's resource compiler.
//
// maketheme <resources> <icon set> <licence of the set> <output>
#include <QBuffer>
#include <QDataStream>
#include <QDir>
#include <QDirIterator>
#include <QGuiApplication>
#include <QImage>
#include <QMap>
#include <QPainter>
#include <QSvgRenderer>
#include <QTextStream>

#include <cstdio>
#include <cstdlib>

namespace {

// Ends the build step with a failure status. It does not return, so the helpers below need no
// error results and their callers check nothing.
[[noreturn]] void fail(const QString &text)
{
    fprintf(stderr, "maketheme: %s\n", qPrintable(text));
    exit(1);
}

QByteArray readFile(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        fail("cannot read " + path);
    return file.readAll();
}

void writeFile(const QString &path, const QByteArray &bytes)
{
    // Creates the folders on the way, so callers may name a path whose folder does not exist yet.
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size())
        fail("cannot write " + path);
}

// Capital letters as lines on a grid 2 wide and 4 high, so that no font is needed.
QString letterPath(QChar letter)
{
    static const QMap<QChar, QString> letters = {
        { 'B', "M0 0V4H1.5L2 3.5V2.5L1.5 2H0M0 0H1.5L2 .5V1.5L1.5 2" },
        { 'D', "M0 0V4H1.2L2 3.2V.8L1.2 0Z" },
        { 'F', "M2 0H0V4M0 2H1.6" },
        { 'G', "M2 0H.6L0 .6V3.4L.6 4H2V2.2H1.2" },
        { 'I', "M1 0V4M.3 0H1.7M.3 4H1.7" },
        { 'J', "M2 0V3.4L1.4 4H.6L0 3.4V3" },
        { 'M', "M0 4V0L1 1.6L2 0V4" },
        { 'N', "M0 4V0L2 4V0" },
        { 'O', "M.6 0H1.4L2 .6V3.4L1.4 4H.6L0 3.4V.6Z" },
        { 'P', "M0 4V0H1.4L2 .5V1.7L1.4 2.2H0" },
        { 'T', "M0 0H2M1 0V4" },
    };
    // A type name with another letter stops the run instead of leaving a gap on the label; it
    // needs an entry in the table first.
    if (!letters.contains(letter))
        fail(QString("no letter ") + letter);
    return letters.value(letter);
}

// A page with the name of a file type on a coloured label; `target` adds the arrow of a conversion.
QByteArray typePage(const QString &argument, bool target)
{
    // The argument is the name and the label's colour, joined by a comma.
    const QStringList parts = argument.split(',');
    QString text;
    // A letter is 2 * 1.5 = 3 wide and the step is 5.5, so three letters start at 9, 14.5 and 20
    // and end at 23. That centres them on the label, which reaches from 4 to 28; other lengths sit
    // off the centre.
    for (int i = 0; i < parts.value(0).size(); ++i)
        text += QString("<path transform=\"translate(%1 16)scale(1.5)\" d=\"%2\"/>")
                    .arg(9 + i * 5.5)
                    .arg(letterPath(parts[0][i]));
    const QString arrow = target
        ? "<path d=\"M14.5 27.5H27M23.5 24L27 27.5L23.5 31\" fill=\"none\" stroke=\"#1e8bcd\"/>"
        : "";
    // With an arrow the page ends at 26 instead of 29.5, which makes room for the line at 27.5.
    return QString("<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"0 0 32 32\">"
                   "<path d=\"M6.5 2.5H19.5L25.5 8.5V%3H6.5Z\" fill=\"#fafafa\" stroke=\"#3a3a38\"/>"
                   "<path d=\"M19.5 2.5V8.5H25.5\" fill=\"none\" stroke=\"#3a3a38\"/>"
                   "<rect x=\"4\" y=\"13\" width=\"24\" height=\"12\" rx=\"1\" fill=\"%1\"/>"
                   "<g fill=\"none\" stroke=\"#fff\" stroke-width=\"%5\">%2</g>%4</svg>")
        .arg(parts.value(1), text, target ? "26" : "29.5", arrow, ".85")
        .toUtf8();
}

// A picture of the set, with its violet parts in the blue of the others.
QByteArray readPicture(const QString &path)
{
    return readFile(path).replace("#922e9b", "#0063b1").replace("#d492d8", "#83beec");
}

QImage rendered(const QByteArray &svg, const QSize &size)
{
    QSvgRenderer renderer(svg);
    if (!renderer.isValid())
        fail("no picture: " + QString::fromUtf8(svg.left(80)));
    // By default the picture would be stretched to the square; this way it keeps its shape, with
    // transparent margins.
    renderer.setAspectRatioMode(Qt::KeepAspectRatio);
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    renderer.render(&painter);
    return image;
}

void writePng(const QString &path, const QByteArray &svg, int side)
{
    for (int scale = 1; scale <= 2; ++scale) {
        const QString name = path + (scale == 2 ? "@2x.png" : ".png");
        QDir().mkpath(QFileInfo(name).path());
        if (!rendered(svg, QSize(side, side) * scale).save(name, "PNG"))
            fail("cannot write " + name);
    }
}

// The picture of a document type, as desktops show it on files.
void writeIco(const QString &path, const QByteArray &svg)
{
    const QList<int> sides = { 16, 32, 48, 256 };
    QByteArray entries, pictures, file;
    // Header, entries and pictures grow apart and are joined at the end, because each entry has to
    // state where its picture will lie.
    QDataStream header(&file, QIODevice::WriteOnly), entry(&entries, QIODevice::WriteOnly);
    // Icon files are little-endian, while QDataStream writes big-endian unless told otherwise.
    header.setByteOrder(QDataStream::LittleEndian);
    entry.setByteOrder(QDataStream::LittleEndian);
    header << quint16(0) << quint16(1) << quint16(sides.size());
    for (int side : sides) {
        QBuffer png;
        png.open(QIODevice::WriteOnly);
        if (!rendered(svg, QSize(side, side)).save(&png, "PNG"))
            fail("cannot write " + path);
        entry << quint8(side) << quint8(side) << quint16(0) << quint16(1)
              << quint16(32); // 256 is written as 0
        // Length and offset of the picture. The offset counts the 6 bytes of the header, 16 for
        // each entry and the pictures so far: with four sizes the first lies at 70. It must
        // therefore be written before the picture is appended.
        entry << quint32(png.data().size()) << quint32(6 + 16 * sides.size() + pictures.size());
        pictures += png.data();
    }
    writeFile(path, file + entries + pictures);
}

// A turning ring as animated GIF. Its codes are never compressed: a table that is cleared in time keeps every
// code one byte long.
void writeBusyGif(const QString &path)
{
    const int side = 48, frames = 12, colours = 128;
    // GIF numbers have the low byte first: 48 becomes 0x30 0x00.
    const auto word = [](int n) { return QByteArray(1, char(n & 255)) + char(n >> 8); };
    // The low three bits of 0xF6 are 6, which announces a table of 2 to the power of 7, or 128,
    // colours. It has to change together with `colours`.
    QByteArray gif = "GIF89a" + word(side) + word(side) + char(0xF6) + char(0) + char(0);
    for (int i = 0; i < colours; ++i) { // 0 is transparent, then from white to the accent colour
        const double share = double(i) / (colours - 1);
        gif += char(255 - share * (255 - 0x56));
        gif += char(255 - share * (255 - 0x8F));
        gif += char(255);
    }
    // Makes the animation repeat without end. The length is given because the block holds zero
    // bytes, which would end a plain string.
    gif += QByteArray("\x21\xFF\x0BNETSCAPE2.0\x03\x01\x00\x00\x00", 19);
    for (int frame = 0; frame < frames; ++frame) {
        QImage image(side, side, QImage::Format_Grayscale8);
        image.fill(0);
        QPainter painter(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        for (int dot = 0; dot < frames; ++dot) {
            // The dot whose number is the frame's gets 255, the one before it 237, and so on down
            // to 57, so the bright spot moves on by one dot a frame. Adding `frames` keeps the
            // remainder from being negative.
            const int light = 255 - (frame - dot + frames) % frames * 18;
            painter.save();
            painter.translate(side / 2.0, side / 2.0);
            painter.rotate(dot * 360.0 / frames);
            painter.setBrush(QColor(light, light, light));
            painter.drawEllipse(QPointF(0, -18), 3.2, 3.2);
            painter.restore();
        }
        // Painting has to be finished before the pixels are read below.
        painter.end();
        // Shows the frame for 8 hundredths of a second, so a turn of 12 frames takes 0.96 seconds.
        // The 0x09 marks colour 0 as transparent and has the frame cleared before the next;
        // otherwise old dots would show through.
        gif += QByteArray("\x21\xF9\x04\x09", 4) + word(8) + QByteArray("\x00\x00", 2);
        // The frame covers the whole picture. The closing 7 is the code size: codes start 8 bits
        // wide, 128 clears the table and 129 ends the data.
        gif += ',' + word(0) + word(0) + word(side) + word(side) + char(0) + char(7);
        QByteArray codes;
        for (int i = 0; i < side * side; ++i) {
            // A decoder adds an entry for each code after the first and widens its codes once the
            // table reaches 256. Entries start at 130, so 100 pixels take it to 228 at most, and
            // the codes stay one byte long.
            if (i % 100 == 0)
                codes += char(128);
            // Halving turns the grey of 0 to 255 into a colour number of 0 to 127, which cannot be
            // mistaken for the two special codes. The background stays 0, the brightest dot
            // becomes 127, the accent colour.
            codes += char(image.constScanLine(i / side)[i % side] / 2);
        }
        codes += char(129);
        // Data goes in blocks of at most 255 bytes, each after its length. The 2304 pixels with 24
        // clear codes and the end code make 2329 bytes, so nine full blocks and one of 34. The
        // empty block after the loop ends the frame.
        for (int at = 0; at < codes.size(); at += 255) {
            const QByteArray block = codes.mid(at, 255);
            gif += char(block.size()) + block;
        }
        gif += char(0);
    }
    writeFile(path, gif + ';');
}

} // namespace

int main(int argc, char **argv)
{
    // Qt takes its own options, such as -platform, out of the arguments here, so they do not count
    // in the check that follows.
    QGuiApplication application(argc, argv);
    if (argc != 5)
        fail("usage: maketheme <resources> <icon set> <licence> <output>");
    const QString source = argv[1], set = argv[2], output = argv[4];
    const QString theme = output + "/theme/default/";

    // Our own files go first, since an entry with "." in pictures.txt reads its picture from the
    // output folder.
    for (const char *folder : { "theme", "ribbon" }) {
        QDirIterator files(source + '/' + folder, QDir::Files, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            const QString file = files.next();
            writeFile(output + file.mid(source.size()), readFile(file));
        }
    }
    writeFile(theme + "picture-licence.txt", readFile(argv[3]));
    writeBusyGif(theme + "LoadingSeal.gif");

    QTextStream list(readFile(source + "/pictures.txt"));
    while (!list.atEnd()) {
        // A remark starts with "# ", and the space matters: a colour such as #1e8bcd in an entry
        // is kept. Runs of spaces shrink to one, so the sections below count right.
        const QString line = list.readLine().section("# ", 0, 0).simplified();
        if (line.isEmpty() || line == "#")
            continue;
        // An entry is the name, the source and, if PNGs are wanted, their sizes.
        const QString name = line.section(' ', 0, 0), from = line.section(' ', 1, 1);
        const QString target = theme + name + ".svg";
        QByteArray svg;
        if (from == ".") {
            svg = readFile(target);
        } else {
            if (from.startsWith("page:") || from.startsWith("to:"))
                svg = typePage(from.section(':', 1), from.startsWith("to:"));
            else if (from.startsWith("16:"))
                svg = readPicture(set + "/cmd/sc_" + from.mid(3) + ".svg");
            else if (from.startsWith("24:"))
                svg = readPicture(set + "/cmd/lc_" + from.mid(3) + ".svg");
            else if (from.contains('/'))
                svg = readPicture(set + '/' + from + ".svg");
            else {
                // A bare name takes the picture for 32 pixels. If the set has a small one too, it
                // goes into a folder "16" beside it: edit/copy also gives edit/16/copy.svg.
                svg = readPicture(set + "/cmd/32/" + from + ".svg");
                const QString small = set + "/cmd/sc_" + from + ".svg";
                if (QFile::exists(small))
                    writeFile(theme + name.section('/', 0, -2) + "/16/" + name.section('/', -1) + ".svg",
                        readPicture(small));
            }
            writeFile(target, svg);
        }
        const QString sizes = line.section(' ', 2, 2);
        // The first size gets the plain name and the others a suffix: "24,32" gives name.png and
        // name-32.png, each with its @2x twin. Without sizes the SVG alone is written.
        for (const QString &size : sizes.split(',', Qt::SkipEmptyParts))
            writePng(theme + name + (size == sizes.section(',', 0, 0) ? "" : '-' + size), svg, size.toInt());
    }

    // Has to follow the loop, as both pictures may be made by it. A run without them ends in
    // failure.
    writeIco(output + "/ofdfile.ico", readFile(theme + "ofd.svg"));
    writeIco(output + "/pdffile.ico", readFile(theme + "pdf.svg"));

    // Lists what lies in the two output folders, so it comes after the last picture is written.
    // Paths are relative to the output folder, where the list itself lies, and with the prefix
    // they become the ":/resources/theme/..." that KWThemeManager loads. The two icons lie outside
    // these folders and are not listed.
    QByteArray qrc = "<RCC><qresource prefix=\"/resources\">\n";
    for (const char *folder : { "theme", "ribbon" }) {
        QDirIterator files(output + '/' + folder, QDir::Files, QDirIterator::Subdirectories);
        while (files.hasNext())
            qrc += "<file>" + files.next().mid(output.size() + 1).toUtf8() + "</file>\n";
    }
    writeFile(output + "/resources.qrc", qrc + "</qresource></RCC>\n");
    return 0;
}
