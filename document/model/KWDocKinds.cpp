/*
 * Tables that tell the kind of a file and what a document of that kind can do. A kind comes from
 * the suffix by docKindOfName(), while docSuffixOfBytes() turns the first bytes into a suffix that
 * can be looked up the same way.
 */
#include "document/KWDocKinds.h"

#include <algorithm>

#include <QFileInfo>

#include "document/model/KWDocument.h"

// Every kind of document has a row here, and OFD one more for packages that are neither a form nor made for
// archives.
bool KWDocument::can(KWDocAbility ability)
{
    using Can = KWDocAbility;
    // Rows may overlap, and a kind has the abilities of each row that covers it: OfdDocument has
    // those of the first two, while the kinds between it and PdfDocument have the first alone. The
    // ranges rest on the order of KWDocKind, so a new kind put in between gains abilities by its
    // place.
    static const struct {
        int first, last; // of KWDocKind
        QVector<KWDocAbility> abilities;
    } kinds[] = {
        { OfdDocument, PdfDocument - 1,
            { Can::SignWithoutSeal, Can::SealRemoteFile, Can::ChooseSealProvider, Can::VerifyOnline,
                Can::ReorganiseWhenSealed, Can::LinkToFiles, Can::WriteInTextBox, Can::Revise,
                Can::DescribeItself, Can::SetRights, Can::EmbedFonts, Can::ExportAsItself, Can::PrintAnyPart,
                Can::PrintBothSides } },
        { OfdDocument, OfdDocument, { Can::AnswerMetaData, Can::SwitchDocuments } },
        { PdfDocument, PdfDocument,
            { Can::HoldSealsOfStrangers, Can::PrintFieldsAlone, Can::TieNewEntries } },
        { PngPicture, TiffPicture, {} },
        { GifPicture, GifPicture, { Can::Play } },
    };
    const int own = docType();
    return std::any_of(std::begin(kinds), std::end(kinds), [&](const auto &kind) {
        return own >= kind.first && own <= kind.last && kind.abilities.contains(ability);
    });
}

static const KWDocFormat formats[] = {
    { OfdDocument, "OFD", "ofd", "版式文档(*.ofd)" },
    { PdfDocument, "PDF", "pdf", "版式文档(*.pdf)" },
    { PngPicture, "PNG", "png", "图片文件(*.png)" },
    { JpegPicture, "JPG", "jpg", "图片文件(*.jpg *.jpeg)" },
};

QVector<KWDocFormat> docFormats() { return { std::begin(formats), std::end(formats) }; }

const KWDocFormat &docFormat(int kind)
{
    const auto *found = std::find_if(
        std::begin(formats), std::end(formats), [kind](const auto &format) { return format.kind == kind; });
    // A kind without a row, such as GifPicture, gets the OFD row, so the reference is valid for
    // any number.
    return found == std::end(formats) ? formats[0] : *found;
}

int docKindOfName(const QString &fileName)
{
    static const struct {
        const char *suffix;
        int kind;
    } kinds[] = { { "ofd", OfdDocument }, { "ofdt", OfdDocument }, { "pdf", PdfDocument },
        { "jpg", JpegPicture }, { "jpeg", JpegPicture }, { "bmp", BmpPicture }, { "png", PngPicture },
        { "tif", TiffPicture }, { "tiff", TiffPicture }, { "gif", GifPicture } };
    // Only what follows the last dot counts, in lower case: "a.ofd.PDF" is a PDF. A name without a
    // dot has an empty suffix, which matches no row.
    const QString suffix = QFileInfo(fileName).suffix().toLower();
    for (const auto &known : kinds)
        if (suffix == QLatin1String(known.suffix))
            return known.kind;
    return UnknownDocument;
}

QString docSuffixOfBytes(const QByteArray &head)
{
    // A start that holds a zero byte needs its length: without the 4, "MM\0*" would end at the
    // zero and match whatever begins with "MM". No start is the beginning of another, so the order
    // of the rows is free.
    static const struct {
        const char *suffix;
        QByteArray start;
    } kinds[] = { { "pdf", "%PDF-" }, { "ofd", QByteArray("PK\3\4", 4) }, { "png", "\x89PNG" },
        { "jpg", "\xff\xd8\xff" }, { "gif", "GIF8" }, { "tif", QByteArray("II*\0", 4) },
        { "tif", QByteArray("MM\0*", 4) }, { "bmp", "BM" } };
    for (const auto &known : kinds)
        if (head.startsWith(known.start))
            return QLatin1String(known.suffix);
    return {};
}
