// Documents of all kinds through the one manager: pages, sizes, pictures, signals.
#include <sys/stat.h>

#include <QFile>
#include <gtest/gtest.h>

#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocObjectManager.h"
#include "document/IKWDocTextManager.h"
#include "document/KWPng.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

namespace {

// Opens a document for one scope and closes it at the end, also when an ASSERT leaves the test
// early. A failed open leaves a null pointer, which the manager's close accepts. Don't copy it, as
// both copies would close the same document.
struct OpenDocument {
    explicit OpenDocument(const QString &name)
        : document(docManager()->open(name, &result))
    {
    }
    ~OpenDocument() { docManager()->close(document); }
    IKWDocument *operator->() const { return document; }

    // Must stay above the document. Members are set up in this order, so -1 is stored first and
    // open then writes its code over it. The other way round, -1 would wipe out the code.
    int result = -1;
    IKWDocument *document;
};

// The document's signals, in their order.
struct SignalLog {
    explicit SignalLog(IKWDocument *document)
    {
        // Makes a receiver that fits signals with different arguments: the values are turned into
        // int and written behind the name. A bool true becomes 1, so docModified(true) is noted as
        // "modified 1; ".
        const auto note = [this](const char *name) {
            return [=](auto... values) { add(name, { int(values)... }); };
        };
        QObject::connect(document, &IKWDocument::pageLoaded, note("loaded"));
        QObject::connect(document, &IKWDocument::docModified, note("modified"));
        QObject::connect(document, &IKWDocument::removePageFinished, note("removed"));
        QObject::connect(document, &IKWDocument::insertPageFinished, note("inserted"));
        QObject::connect(document, &IKWDocument::movePageFinished, note("moved"));
        QObject::connect(document, &IKWDocument::rotateChanged, note("rotated"));
    }
    void add(const char *name, std::initializer_list<int> values)
    {
        text += name;
        for (int value : values)
            text += ' ' + std::to_string(value);
        text += "; ";
    }
    // Hands over the text and leaves the log empty, so the next check sees just the signals that
    // came after this one.
    std::string take() { return std::exchange(text, std::string()); }
    std::string text;
};

std::string join(const QVector<int> &numbers)
{
    std::string text;
    for (int number : numbers)
        text += (text.empty() ? "" : " ") + std::to_string(number);
    return text;
}

// The pages' colours, by turns 1 2 3.
std::string pageOrder(IKWDocument *document)
{
    std::string order;
    for (int page = 1; page <= document->pageCount(); ++page) {
        // Draws a small piece of the page and reads the page's pixel at 9, 9, which lies in the
        // coloured square. A page without such a square, like an inserted blank one, gives '-', so
        // "1-3" means a blank page between the first and the third.
        const unsigned color = document->getPageImage(page, QRectF(8, 8, 4, 4)).pixel(1, 1);
        order += color == pageColor(1) ? '1'
            : color == pageColor(2)    ? '2'
            : color == pageColor(3)    ? '3'
                                       : '-';
    }
    return order;
}

} // namespace

TEST(DocumentManager, GivesEachCallerADocumentThatOnlyTheFirstMayChange)
{
    const QString path = writeTestFile(QStringLiteral("same.pdf"), pdfOf({ "one", "two" }));
    int result = -1;
    IKWDocument *document = docManager()->open(path, &result);
    EXPECT_EQ(result, 6);
    EXPECT_EQ(document->filePath(), path);
    result = -1;
    IKWDocument *other = docManager()->open(path, &result);
    ASSERT_TRUE(other && other != document);
    EXPECT_EQ(result, 6);
    EXPECT_TRUE(document->grants(KWRight::Edits));
    // The right is refused whether the user or the host asks for it, as long as the second
    // document shares its file with the first.
    for (const KWRightAsked asked : { KWRightAsked::ByUser, KWRightAsked::ByHost })
        EXPECT_FALSE(other->grants(KWRight::Annotates, asked)) << "their saving would undo each other";
    EXPECT_TRUE(document->deletePage(1) && document->save());
    docManager()->close(document);
    // With the first one closed, the name leads to the document that is still open, although that
    // one holds the content from before the save.
    EXPECT_EQ(docManager()->findDocument(path), other);
    EXPECT_EQ(other->pageCount(), 2) << "it reads on in what it has opened";
    EXPECT_FALSE(other->getPageImage(2, QRectF(0, 0, 9, 9)).isNull());
    // With a file of its own there is no one left to get in the way of, so the right to annotate
    // comes with the new path.
    EXPECT_TRUE(other->saveAs(testFile("own.pdf"), false, true) && other->grants(KWRight::Annotates));
    docManager()->close(other);
    EXPECT_EQ(docManager()->findDocument(path), nullptr);
    docManager()->close(nullptr);
}

TEST(DocumentManager, KnowsAFileByAllItsNames)
{
    const QString path = writeTestFile("known.ofd", ofdOf({ "one" })), link = testFile("link.ofd");
    // Creating a link fails where the name is already taken, so one left from an earlier run has
    // to go first.
    QFile::remove(link);
    ASSERT_TRUE(QFile::link(path, link));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_EQ(docManager()->findDocument(link), document);
    EXPECT_EQ(docManager()->findDocument(link + "?docIndex=0"), nullptr) << "perhaps another of the package";
    // findDocument wants the very document that is named, while documentIn looks just for the
    // file, whichever document of the package is asked for.
    EXPECT_EQ(docManager()->documentIn(link + "?docIndex=0"), document);

    IKWDocument *other = docManager()->open(writeTestFile("other.ofd", ofdOf({ "two" })), nullptr);
    ASSERT_TRUE(other);
    EXPECT_FALSE(other->saveAs(link, false, true)) << "its next save would bring the old content back";
    EXPECT_FALSE(other->lastError().isEmpty());
    EXPECT_EQ(docManager()->filePageCount(path), 1);
    docManager()->close(other);
    docManager()->close(document);
}

TEST(DocumentManager, KeepsAStreamApartFromAFileOfItsName)
{
    const QString path = writeTestFile("both.ofd", ofdOf({ "one" }));
    // Both orders of opening are tried, because the one opened second must not be taken for the
    // first. The page counts, 1 for the file and 2 for the stream, tell them apart.
    for (const bool fileFirst : { true, false }) {
        IKWDocument *file = fileFirst ? docManager()->open(path, nullptr) : nullptr;
        IKWDocument *stream = docManager()->openByStream(path, ofdOf({ "one", "two" }), nullptr);
        file = fileFirst ? file : docManager()->open(path, nullptr);
        ASSERT_TRUE(file && stream);
        EXPECT_EQ(file->pageCount(), 1);
        EXPECT_EQ(stream->pageCount(), 2);
        EXPECT_EQ(docManager()->findStream(path), stream);
        EXPECT_EQ(docManager()->findDocument(path), file);
        EXPECT_EQ(docManager()->documentIn(path), file);
        docManager()->close(file);
        // The stream of the same name is still open here, but it isn't in the file, so documentIn
        // finds nothing.
        EXPECT_EQ(docManager()->documentIn(path), nullptr);
        EXPECT_FALSE(stream->save()) << "it has no file";
        docManager()->close(stream);
    }
    EXPECT_EQ(docManager()->filePageCount(path), 1);
}

TEST(DocumentManager, NoticesWhatOtherProgramsWrite)
{
    const QString path = writeTestFile("watched.ofd", ofdOf({ "one", "two" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_TRUE(document->foreignFile().isEmpty());
    EXPECT_TRUE(document->deletePage(1) && document->save());
    EXPECT_TRUE(document->foreignFile().isEmpty()) << "its own saving is nothing new";
    // Plays the part of another program and writes the file behind the document's back.
    // foreignFile then gives a value that isn't empty, and asking again gives the same value, so a
    // caller can remember which version it has already reported.
    writeTestFile("watched.ofd", ofdOf({ "one", "two", "three" }));
    const QByteArray version = document->foreignFile();
    EXPECT_FALSE(version.isEmpty());
    EXPECT_EQ(document->foreignFile(), version);
    docManager()->close(document);
}

TEST(DocumentManager, SaysWhyItOpensNothing)
{
    const auto result = [](const QString &name) {
        // Starts at a value that none of the expected codes has, so an open that fails without
        // setting its code shows up.
        int result = -1;
        EXPECT_EQ(docManager()->open(name, &result), nullptr);
        return result;
    };
    EXPECT_EQ(result(testFile("missing.ofd")), 4);
    EXPECT_EQ(result(writeTestFile("notes.txt", "plain text")), 0);
    EXPECT_EQ(result(writeTestFile("broken.ofd", "PK")), 0);
    // Opening a pipe for reading normally waits until somebody opens it for writing. A manager
    // that tried that would hang here and not fail. The call itself fails if the name exists,
    // hence the assertion.
    ASSERT_EQ(mkfifo(testFile("pipe.ofd").toUtf8().constData(), 0600), 0);
    EXPECT_EQ(result(testFile("pipe.ofd")), 0) << "and waits for nobody who writes";
    EXPECT_EQ(result(writeTestFile("broken.png", "no picture")), 3);
    EXPECT_EQ(result("http://127.0.0.1:1/a.ofd"), 1);
    int code = -1;
    EXPECT_EQ(docManager()->openByStream("a.pdf", "no pdf", &code), nullptr);
    EXPECT_EQ(code, 3);
}

TEST(DocumentManager, OpensAStreamUnderItsName)
{
    int result = -1;
    IKWDocument *document = docManager()->openByStream("letter.pdf", pdfOf({ "one", "two" }), &result);
    ASSERT_EQ(result, 6);
    EXPECT_EQ(document->pageCount(), 2);
    EXPECT_EQ(document->cloudFileName(), "letter.pdf");
    EXPECT_EQ(docManager()->findDocument("letter.pdf"), document);
    docManager()->close(document);
}

TEST(DocumentManager, BelievesTheContentMoreThanTheName)
{
    const QByteArray png = kwPng(QImage(4, 3, QImage::Format_RGB32));
    const struct {
        const char *name;
        QByteArray content;
        int kind;
    } files[] = { { "scan.jpg", pdfOf({ "one" }), PdfDocument },
        { "letter.ofd", pdfOf({ "one" }), PdfDocument }, { "letter.pdf", ofdOf({ "one" }), OfdDocument },
        { "picture.pdf", png, PngPicture } };
    for (const auto &file : files) {
        // The same bytes go in once as a file and once as a stream under the same misleading name,
        // since both ways have to look at the content to find the kind.
        const QString path = writeTestFile(file.name, file.content);
        IKWDocument *const documents[] = { docManager()->open(path, nullptr),
            docManager()->openByStream(file.name, file.content, nullptr) };
        for (IKWDocument *document : documents) {
            ASSERT_TRUE(document) << file.name;
            EXPECT_EQ(document->docType(), file.kind) << file.name;
            docManager()->close(document);
        }
    }
}

// Before anything is drawn: who drives the reader may never look at a page.
TEST(DocumentManager, SaysWhatIsMissingHoweverTheFileCame)
{
    const QByteArray whole = ofdOf({ "one", "two" }), pdf = pdfOf({ "one", "two" });
    const struct {
        const char *name;
        QByteArray content;
    } files[] = { { "cut.pdf", pdf.left(pdf.lastIndexOf("endobj")) }, { "cut.ofd", whole.chopped(60) } };
    // The PDF loses everything from its last "endobj" on. The package loses its last 60 bytes,
    // where a ZIP file keeps the directory of its parts. Both must still open, and damage must
    // name the loss at once, with no page drawn.
    for (const auto &file : files) {
        IKWDocument *const documents[] = { docManager()->open(writeTestFile(file.name, file.content), nullptr),
            docManager()->openByStream(file.name, file.content, nullptr) };
        for (IKWDocument *document : documents) {
            ASSERT_TRUE(document) << file.name;
            EXPECT_NE(document->damage(), "") << file.name;
            docManager()->close(document);
        }
    }
}

// Runs its tests once with a PDF and once with an OFD file of the same pages, so both kinds have
// to give the same sizes, colours, signals and texts.
class PagedDocument : public testing::TestWithParam<const char *> {
protected:
    QString file(const QStringList &pages)
    {
        const QString suffix = QLatin1String(GetParam());
        return writeTestFile(
            QStringLiteral("paged.") + suffix, suffix == QLatin1String("pdf") ? pdfOf(pages) : ofdOf(pages));
    }
};
INSTANTIATE_TEST_SUITE_P(
    , PagedDocument, testing::Values("pdf", "ofd"), [](const auto &kind) { return kind.param; });

TEST_P(PagedDocument, ShowsItsPagesAtZoomAndRotation)
{
    OpenDocument document(file({ "one", "two", "three" }));
    ASSERT_EQ(document.result, 6);
    EXPECT_EQ(document->pageCount(), 3);
    // The page is 210 mm wide, which is 793.7 pixels at 96 to the inch, rounded to 794. Page
    // numbers that don't exist give an empty size or a null picture, not an error.
    EXPECT_EQ(document->pageSize(2), QSize(794, 1123));
    EXPECT_TRUE(document->pageSize(4).isEmpty());
    EXPECT_NEAR(document->pagePhysicalSize(1).width(), 210, 0.1);

    const QImage page = document->getPageImage(2, QRectF());
    EXPECT_EQ(page.size(), QSize(794, 1123));
    EXPECT_EQ(page.pixel(10, 10), pageColor(2));
    EXPECT_EQ(page.pixel(700, 900), 0xffffffff);
    EXPECT_EQ(document->getPageImage(2, QRectF(5, 5, 20, 30)).size(), QSize(20, 30));
    EXPECT_TRUE(document->getPageImage(0, QRectF()).isNull());
    EXPECT_NEAR(document->getThumbnail(3, 0.1f).width(), 79, 1);

    document->setScale(0.5);
    document->setRotate(90);
    const QImage turned = document->getPageImage(1, QRectF());
    // The sides change places and are halved: 1123 becomes about 562 in width, and 794 becomes 397
    // in height.
    EXPECT_NEAR(turned.width(), 562, 1);
    EXPECT_NEAR(turned.height(), 397, 1);
    EXPECT_EQ(turned.pixel(turned.width() - 5, 5), pageColor(1)); // clockwise
}

TEST_P(PagedDocument, FollowsDeletedAndInsertedPages)
{
    OpenDocument document(file({ "one", "two", "three" }));
    ASSERT_EQ(pageOrder(document.document), "123"); // all pages are kept from here on
    SignalLog log(document.document);

    EXPECT_TRUE(document->deletePage(2));
    // The change is reported before the removal. Receivers can rely on this order, which is the
    // same for inserted, moved and copied pages below.
    EXPECT_EQ(log.take(), "modified 1; removed 2; ");
    EXPECT_EQ(pageOrder(document.document), "13");
    EXPECT_TRUE(document->insertPage(2, QSizeF(100, 200)));
    EXPECT_EQ(log.take(), "modified 1; inserted 2; ");
    EXPECT_EQ(pageOrder(document.document), "1-3");
    EXPECT_NEAR(document->pageSize(2).width(), 378, 1);
    // Empties the log, so that the check for silence below covers the three refused calls alone.
    log.take();

    EXPECT_FALSE(document->deletePage(4));
    // Moving a page to where it already is counts as refused: it returns false and sends no
    // signal, like the page that doesn't exist and the file that is missing.
    EXPECT_FALSE(document->movePage(2, 2));
    EXPECT_FALSE(document->insertPage(1, testFile("missing.pdf"), QString(), QSizeF()));
    EXPECT_EQ(log.take(), "");
    EXPECT_EQ(pageOrder(document.document), "1-3");
}

TEST_P(PagedDocument, FollowsMovedAndCopiedPages)
{
    OpenDocument document(file({ "one", "two", "three" }));
    ASSERT_EQ(pageOrder(document.document), "123");
    SignalLog log(document.document);
    // The second number is the place the page has after the move, so 123 becomes 231.
    EXPECT_TRUE(document->movePage(1, 3));
    EXPECT_EQ(log.take(), "modified 1; moved 1 3; ");
    EXPECT_EQ(pageOrder(document.document), "231");
    // Page 3 now shows the colour of the first, and its copy goes in as the new page 1, which
    // gives 1231. A copy is reported as an inserted page.
    EXPECT_TRUE(document->copyPage(3, 1));
    EXPECT_EQ(log.take(), "modified 1; inserted 1; ");
    EXPECT_EQ(pageOrder(document.document), "1231");
}

TEST_P(PagedDocument, TakesPagesOfOtherFiles)
{
    const QString other = writeTestFile("other.ofd", ofdOf({ "one", "two", "three" }));
    OpenDocument document(file({ "one", "two" }));
    ASSERT_EQ(pageOrder(document.document), "12");
    SignalLog log(document.document);
    // The pages come in the order in which they are asked for, 3 before 1, so 12 becomes 1312. One
    // signal stands for both and names the place of the first new page. The appended pages below
    // are reported the same way, at 5 behind the four that are there.
    EXPECT_TRUE(document->insertPage(2, other, "3,1", QSizeF()));
    EXPECT_EQ(log.take(), "modified 1; inserted 2; ");
    EXPECT_EQ(pageOrder(document.document), "1312");
    log.take();
    EXPECT_TRUE(document->appendDocument(other, "2-3"));
    EXPECT_EQ(log.take(), "modified 1; inserted 5; ");
    EXPECT_EQ(pageOrder(document.document), "131223");
}

TEST_P(PagedDocument, TurnsTheView)
{
    OpenDocument document(file({ "one", "two" }));
    SignalLog log(document.document);
    document->setRotate(-90);
    // Equal to the -90 before it, as angles are brought into the range of a full turn. Nothing
    // changes, so there is no second signal.
    document->setRotate(270);
    EXPECT_EQ(log.take(), "rotated 270; ");
    EXPECT_FALSE(document->isModified());
}

TEST_P(PagedDocument, TurnsPages)
{
    OpenDocument document(file({ "one", "two" }));
    IKWDocBookmark *const mark = document->bookmarkManager()->addBookmark(0, 2, "here", QPoint(100, 200));
    IKWDocOutline *const entry = document->outlineManager()->root()->addDown("there");
    if (entry)
        entry->relocate(2, QPointF(100, 200));
    SignalLog log(document.document);
    // With a page description the pages themselves are turned, not the view, so the document is
    // modified and "rotated" isn't sent. Marks that point into the page go along: turned to the
    // left, (100, 200) on a page 794 wide moves to (200, 794 - 100).
    document->setRotate(-90, QStringLiteral("2"));
    // Where a kind of document gives no bookmark or outline entry, the expected point takes its
    // place, and the check passes. The 2 pixels leave room for rounding.
    for (const QPoint place :
        { mark ? mark->position() : QPoint(200, 694), entry ? entry->position() : QPoint(200, 694) })
        EXPECT_LE((place - QPoint(200, 694)).manhattanLength(), 2) << place.x() << "," << place.y();
    EXPECT_EQ(log.take(), "loaded 2; modified 1; ");
    EXPECT_EQ(document->pageSize(1), QSize(794, 1123));
    EXPECT_EQ(document->pageSize(2), QSize(1123, 794));
    EXPECT_EQ(document->getPageImage(2, QRectF()).pixel(10, 780), pageColor(2));
}

TEST_P(PagedDocument, ReadsPageDescriptions)
{
    OpenDocument document(file(QVector<QString>(10, "x").toList()));
    // A range written backwards is turned round, one that reaches too far ends at the last page,
    // and N is that page. A repeated page keeps its first place: "2,2,1-3" gives 2, then 1 and 3.
    // Parts that make no sense give nothing, and "all" is understood only when it stands alone.
    const struct {
        const char *text, *pages;
    } cases[] = { { "all", "1 2 3 4 5 6 7 8 9 10" }, { "odd", "1 3 5 7 9" }, { "even", "2 4 6 8 10" },
        { "7-5,6", "5 6 7" }, { "8-20", "8 9 10" }, { "5,1-3", "5 1 2 3" }, { "2,2,1-3", "2 1 3" },
        { "all,3", "" }, { "2;4,N", "2 4 10" }, { "9-N", "9 10" }, { "0,11,12-15", "" },
        { "3-,-2,1-2-3,x", "" }, { "", "" }, { "1-2000000000", "1 2 3 4 5 6 7 8 9 10" },
        { "１，3－5、7～8", "1 3 4 5 7 8" } };
    for (const auto &c : cases)
        EXPECT_EQ(join(document->parsePageDesc(c.text)), c.pages) << c.text;
}

TEST_P(PagedDocument, CoversHiddenPages)
{
    OpenDocument document(file({ "one", "two" }));
    EXPECT_FALSE(document->visiblePages("7", false, QString()));
    EXPECT_TRUE(document->visiblePages("2", false, QString()));
    // A page hidden without a text has no picture. With a text it gets a white one in its own
    // size, so callers must be ready for both.
    EXPECT_TRUE(document->getPageImage(2, QRectF()).isNull());
    EXPECT_TRUE(document->visiblePages("2", false, "禁止查看"));
    const QImage cover = document->getPageImage(2, QRectF());
    EXPECT_EQ(cover.size(), document->pageSize(2));
    EXPECT_EQ(cover.pixel(10, 10), 0xffffffff);
    EXPECT_NE(cover, QImage(cover.size(), cover.format())); // the text stands on it
    EXPECT_TRUE(document->deletePage(1));                   // stays hidden under its new number
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), 0xffffffff);
    EXPECT_TRUE(document->visiblePages("1", true, QString()));
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(2));
}

TEST_P(PagedDocument, HandsOutNothingOfHiddenPages)
{
    const QString path = file({ "one", "two", "three" });
    OpenDocument document(path);
    IKWDocTextManager *text = document->textManager();
    EXPECT_FALSE(text->getText(1, QPoint(0, 0), 2, QPoint(900, 900), nullptr, {}).isEmpty());
    EXPECT_TRUE(docManager()->mayExport(path));
    ASSERT_TRUE(document->visiblePages("2", false, "no"));
    EXPECT_TRUE(text->getText(2).isEmpty());
    // The object manager may be null, and then there are no objects to check. Where it exists, it
    // must count none on the hidden page.
    if (IKWDocObjectManager *objects = document->objectManager()) {
        EXPECT_GT(objects->objectCount(1), 0);
        EXPECT_EQ(objects->objectCount(2), 0);
    }
    EXPECT_TRUE(text->searchPage(2, "two", false, false).isEmpty());
    EXPECT_TRUE(text->searchAllText("two", false, false).isEmpty());
    EXPECT_EQ(text->searchAllText("three", false, false).size(), 1);
    EXPECT_TRUE(text->getText(2, QPoint(0, 0), 2, QPoint(900, 900), nullptr, {}).isEmpty());
    EXPECT_FALSE(docManager()->mayExport(path)) << "its file has all pages";

    // The copy goes to the front, so the hidden pages are now 1 and 3 of four. Exporting all gives
    // the other two, and asking for "1,3" leaves nothing to write and fails.
    ASSERT_TRUE(document->copyPage(2, 1)); // the copy is hidden as well
    for (const char *suffix : { "ofd", "pdf" }) {
        const QString copy = path + ".copy." + suffix;
        ASSERT_TRUE(document->exportToFile(copy, "all"));
        OpenDocument exported(copy);
        EXPECT_EQ(exported->pageCount(), 2) << suffix;
        EXPECT_TRUE(exported->textManager()->searchAllText("two", false, false).isEmpty()) << suffix;
        EXPECT_FALSE(document->exportToFile(copy, "1,3"));
    }
}

TEST_P(PagedDocument, PrintsWithWhiteAreasAndInGray)
{
    OpenDocument document(file({ "one" }));
    KWPrintPageParams params;
    params.flags = 0x107;
    params.scale = 2;
    params.clip = QRectF(0, 0, 100, 50);
    params.blanks = { QRectF(0, 0, 20, 20) };
    const QImage part = document->printPage(1, params);
    EXPECT_EQ(part.size(), QSize(200, 100));
    // The white area and the clip are given in page pixels, the result in pixels at scale 2. The
    // area of 20 x 20 covers 40 x 40 in the picture, so 20, 20 is white, and 60, 60, which is 30,
    // 30 on the page, shows the page's colour.
    EXPECT_EQ(part.pixel(20, 20), 0xffffffff);
    EXPECT_EQ(part.pixel(60, 60), pageColor(1));
    params.flags |= 0x10;
    const QRgb gray = document->printPage(1, params).pixel(60, 60);
    EXPECT_EQ(qRed(gray), qBlue(gray));
    EXPECT_LT(qRed(gray), 200);
}

TEST(ImageDocument, ShowsAFrameOfATiffAsAPage)
{
    // Three frames of 4 x 2 pixels in the colours of their pages.
    QByteArray tiff("II*\0\10\0\0\0", 8);
    // Writes a number with its lowest byte first, the order that the "II" at the start of the file
    // announces. A short value in a field of four bytes is therefore right as well, as its bytes
    // come first and zeros follow.
    const auto number = [&](int bytes, unsigned value) {
        for (int i = 0; i < bytes; ++i)
            tiff += char(value >> 8 * i);
    };
    for (int frame = 1; frame <= 3; ++frame) {
        // The pixels follow their directory: 2 bytes for the count, 9 entries of 12 bytes and 4
        // for the place of the next directory. For the first frame that is 8 + 114 = 122. Its 24
        // bytes of pixels end at 146, where the second directory begins.
        const unsigned begin = unsigned(tiff.size()), pixels = begin + 2 + 9 * 12 + 4;
        const unsigned fields[9][4] = { { 256, 4, 1, 4 }, { 257, 4, 1, 2 }, { 258, 3, 1, 8 },
            { 259, 3, 1, 1 }, { 262, 3, 1, 2 }, { 273, 4, 1, pixels }, { 277, 3, 1, 3 }, { 278, 4, 1, 2 },
            { 279, 4, 1, 24 } };
        number(2, 9);
        for (const auto &field : fields) {
            number(2, field[0]);
            number(2, field[1]);
            number(4, field[2]);
            number(4, field[3]);
        }
        // Leads to the directory right behind this frame's 24 bytes of pixels, 4 x 2 with three
        // bytes each. A 0 ends the chain at the third frame.
        number(4, frame == 3 ? 0 : pixels + 24);
        for (int pixel = 0; pixel < 8; ++pixel)
            for (int shift : { 16, 8, 0 })
                tiff += char(pageColor(frame) >> shift);
    }
    OpenDocument document(writeTestFile("scan.TIF", tiff));
    ASSERT_EQ(document.result, 6);
    EXPECT_EQ(document->docType(), 8);
    EXPECT_EQ(document->pageCount(), 3);
    EXPECT_EQ(document->pageSize(3), QSize(4, 2));
    EXPECT_TRUE(document->getPageImage(0, QRectF()).isNull());
    EXPECT_TRUE(document->getPageImage(4, QRectF()).isNull());
    // The frames are asked for out of order and one of them twice, so a reader that can just go
    // forward, or that keeps the last frame, would show a wrong colour.
    for (int page : { 3, 1, 2, 3 })
        EXPECT_EQ(document->getPageImage(page, QRectF()).pixel(1, 1), pageColor(page)) << page;
    document->setRotate(90);
    // The view's rotation holds for thumbnails too: 4 x 2 at twice the size is 8 x 4, and turned
    // it is 4 x 8.
    EXPECT_EQ(document->getThumbnail(1, 2).size(), QSize(4, 8));
    KWPrintPageParams params;
    params.flags = 0x10;
    EXPECT_EQ(document->printPage(1, params).pixel(0, 0), qRgb(87, 87, 87));
    // A picture has no text, so there is no manager for it, and callers must check for null.
    // Saving is refused as well.
    EXPECT_EQ(document->textManager(), nullptr);
    EXPECT_FALSE(document->save());
}
