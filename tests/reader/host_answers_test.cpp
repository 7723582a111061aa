// What hosts get for their commands, where the answer or the window could say something else than the
// document.
#include <QJsonDocument>
#include <QJsonObject>
#include <QPainter>

#include "base/IKWGlobalManager.h"
#include "base/ILog.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocWatermarkManager.h"
#include "tests/document/pdf_objects.h"
#include "tests/reader/document_window.h"

// Loading the ribbon again must carry over both kinds of state: what the document forbids and
// where the reader stands. Controls are looked up by id after the call, since pointers to the old
// ones may no longer hold.
TEST_F(DocumentWindow, aNewRibbonShowsWhatTheOldOneDid)
{
    IKWFixedChildFrame *frame = openPages(3);
    frame->invoke("setDocumentReadOnly", { true });
    ASSERT_FALSE(enabled(frame, "ribb_btn_annot_pen"));
    frame->invoke("loadRibbonBar", {});
    EXPECT_FALSE(enabled(frame, "ribb_btn_annot_pen")) << "the document forbids it still";
    EXPECT_FALSE(enabled(frame, "ribb_btn_pre")) << "this is the first page";
    const auto *page = frame->ribbonBar()->findChild<KWRibbonControl *>("ribb_btn_goto");
    EXPECT_EQ(page->controlProperty("text"), "1/3");
}

// Decoding once must give the raw bytes. Had the content been encoded twice, one decoding would
// leave Base64 text and the comparison would fail. The last check asks without JSON, where the
// same single encoding is due.
TEST_F(DocumentWindow, aFileComesEncodedOnceWhateverTheHostAsksFor)
{
    IKWFixedChildFrame *frame = openPages(1);
    const QByteArray content = frame->getDoc()->urlContent();
    for (const char *asked : { "true", "false" }) {
        const QByteArray request = R"({"interface":"getFileStream","params":[)" + QByteArray(asked) + "]}";
        const QJsonObject answer = QJsonDocument::fromJson(window->jsonCommand(request)).object();
        EXPECT_EQ(QByteArray::fromBase64(answer["ret_msg"].toString().toLatin1()), content) << asked;
    }
    EXPECT_EQ(frame->invoke("getFileStream", { true }).toByteArray(), content.toBase64());
}

// The code is 0 when the command ran and 2 when the number of arguments is wrong, be it too few or
// too many.
TEST_F(DocumentWindow, aCommandWithoutItsArgumentsIsNotSaidToHaveRun)
{
    openPages(3);
    const auto code = [this](const QByteArray &params) {
        const QByteArray request = R"({"interface":"jumpToPage","params":)" + params + "}";
        return QJsonDocument::fromJson(window->jsonCommand(request)).object()["ret_code"].toInt();
    };
    EXPECT_EQ(code("[2]"), 0);
    EXPECT_EQ(code("[]"), 2);
    EXPECT_EQ(code("[2, 3]"), 2);
}

TEST_F(DocumentWindow, aTraceIsReadWithOrWithoutAnElementAroundIt)
{
    IKWFixedChildFrame *frame = openPages(1);
    // Bare parameters have no common root and so are no XML document by themselves. The sample
    // also mixes what must not matter: a name in capitals, value before name, a line break between
    // elements and an escaped ampersand.
    const QString settings = "<parameter name=\"TEXT\" value=\"a &amp; b\"/>\n<parameter value=\"30\" "
                             "name=\"rotate\"/>"
                             "<parameter name=\"printable\" value=\"1\"/>";
    IKWDocWatermarkManager *marks = frame->getDoc()->watermarkManager();
    for (const QString &xml : { settings, "<trace>" + settings + "</trace>",
             "<?xml version=\"1.0\"?><trace>" + settings + "</trace>" }) {
        frame->invoke("addTrackInfo", { xml });
        ASSERT_EQ(marks->runtimeWatermarks().size(), 1) << qPrintable(xml);
        EXPECT_EQ(marks->runtimeWatermarks().first().text, "a & b") << qPrintable(xml);
        EXPECT_EQ(marks->runtimeWatermarks().first().rotation, 30) << qPrintable(xml);
        EXPECT_EQ(marks->printWatermarks().size(), 1) << qPrintable(xml);
        // Without this the traces would add up and the next round would find two instead of one.
        frame->invoke("clearTrackInfo", {});
    }
}

// It may be a drawing; one that names a file gets none.
TEST_F(DocumentWindow, theDrawingOfATraceFollowsNoNames)
{
    IKWFixedChildFrame *frame = openPages(1);
    QImage red(8, 8, QImage::Format_RGB32);
    red.fill(Qt::red);
    ASSERT_TRUE(red.save(folder.filePath("red.png")));
    // The file does exist and is red, so a picture without red shows that the name was not
    // followed, not that nothing was there.
    QFile file(folder.filePath("red.png"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QString held = "data:image/png;base64," + file.readAll().toBase64();
    for (const QString &picture : { held, file.fileName() }) {
        const QString drawing = "<svg xmlns='http://www.w3.org/2000/svg' "
                                "xmlns:xlink='http://www.w3.org/1999/xlink' "
                                "width='8' height='8'><image width='8' height='8' xlink:href='%1'/></svg>";
        // The drawing is itself markup inside an attribute, so its quotes and angle brackets have
        // to be escaped.
        frame->invoke("addTrackInfo",
            { "<parameter name=\"img\" value=\"" + drawing.arg(picture).toHtmlEscaped() + "\"/>" });
        const QImage shown = frame->getDoc()->watermarkManager()->runtimeWatermarks().first().image.toImage();
        // Holds for both pictures: the drawing is still rendered, only the named image inside it
        // stays out.
        ASSERT_EQ(shown.size(), QSize(8, 8));
        EXPECT_EQ(shown.pixelColor(4, 4) == Qt::red, picture == held);
        frame->invoke("clearTrackInfo", {});
    }
}

// It tells who made a copy, and is not the user's to remove.
TEST_F(DocumentWindow, aTraceStaysAndGoesAlong)
{
    for (const char *name : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = openPages(3, name);
        IKWDocWatermarkManager *marks = frame->getDoc()->watermarkManager();
        frame->invoke("addTrackInfo",
            { "<parameter name=\"type\" value=\"0\"/><parameter name=\"text\" value=\"李雷\"/><parameter "
              "name=\"fontSize\" value=\"20\"/><parameter name=\"alpha\" value=\"100\"/><parameter "
              "name=\"scale\" value=\"100\"/><parameter name=\"color\" value=\"#ff0000\"/><parameter "
              "name=\"pages\" value=\"2\"/>" });
        // Where the ribbon offers the button for managing watermarks, it is pressed and its
        // question answered with yes; the trace has to survive that.
        if (frame->ribbonBar()->findChild<KWRibbonControl *>("ribb_btn_page_watermark_mng")) {
            answerNext("YesBtn");
            click(frame, "ribb_btn_page_watermark_mng");
        }
        EXPECT_TRUE(marks->hasRuntimeWatermarks()) << name;
        for (const char *copy : { "copy.pdf", "copy.ofd" }) {
            const QString path = folder.filePath(copy);
            // The trace is on page 2 only. Exporting "2-3" makes that page 1 of the copy and the
            // old page 3 its page 2, so red is due on the first and not on the second.
            ASSERT_TRUE(frame->getDoc()->exportToFile(path, "2-3")) << name << copy;
            IKWDocument *made = kwGlobal()->docManager()->open(path, nullptr);
            ASSERT_TRUE(made);
            const auto hasRed = [&](int page) {
                const QImage picture = made->getThumbnail(page, 1);
                // Walks the pixels row by row: in a picture 100 wide, i = 250 is x 50, y 2. Full
                // opacity and pure red let the colour be compared exactly.
                for (int i = 0; i < picture.width() * picture.height(); ++i)
                    if (picture.pixelColor(i % picture.width(), i / picture.width()) == Qt::red)
                        return true;
                return false;
            };
            EXPECT_TRUE(hasRed(1)) << name << copy;
            EXPECT_FALSE(hasRed(2)) << name << copy;
            // The test opened this copy itself, outside any tab, and has to close it before the
            // next round writes to the same name.
            kwGlobal()->docManager()->close(made);
        }
    }
}

TEST_F(DocumentWindow, anAnnotationThatCannotBeAddedIsNoSuccess)
{
    IKWFixedChildFrame *frame = openPages(1);
    const auto add = [&](const char *page, const char *points) {
        // Both values are put in by one arg call. With "9" and the two points the request names a
        // page the document does not have; with "1" and an empty string it has an empty list of
        // points.
        const QString request = QString(R"({"header":"AddAnnot_Point","data":{"pageno":"%1","points":[%2],)"
                                        R"("annotparam":{"type":1,"color":255,"linewidth":2}}})");
        return frame->invoke("setOpeParam", { request.arg(page, points) }).toBool();
    };
    EXPECT_TRUE(add("1", R"("100,200","300,400")"));
    EXPECT_FALSE(add("9", R"("100,200","300,400")"));
    EXPECT_FALSE(add("1", ""));
    frame->getDoc()->annotManager()->loadAllAnnot();
    // The answer alone is not enough: the two refused requests must also have left nothing behind,
    // so only the first stroke counts.
    EXPECT_EQ(frame->getDoc()->annotManager()->annotCount(), 1);
}

// Hosts fill in contracts with these.
TEST_F(DocumentWindow, noLogTellsWhatIsWrittenIntoADocument)
{
    IKWFixedChildFrame *frame = open(write("a.ofd", ofdOf({ "name" })));
    const QString salary = QStringLiteral("27517.00 yuan");
    // The same amount goes through four commands, each time at another place among the arguments,
    // the last time inside a JSON text whose header is just "x".
    EXPECT_TRUE(
        frame->invoke("AddWaterMark", { 1, 1, salary, 100, 14, 0, false, 0, 0, "", "#000000", 0, 1.0 })
            .toBool());
    frame->invoke("PrintWaterMark", { salary, "", 14, 0, 0, 0, 0 });
    frame->invoke("CreateSignature", { "", "0", "", 0, 0, salary, "" });
    frame->invoke("setOpeParam", { QString(R"({"header":"x","data":"%1"})").arg(salary) });
    QFile log(kwGlobal()->log()->filePath());
    ASSERT_TRUE(log.open(QFile::ReadOnly));
    const QByteArray said = log.readAll();
    // Finding the calls by name shows that they were logged at all; otherwise the check below
    // would pass on an empty log.
    for (const char *call : { "AddWaterMark", "PrintWaterMark", "CreateSignature", "setOpeParam" })
        EXPECT_TRUE(said.contains(call)) << call;
    // Looks for the digits alone, so a shortened or reformatted amount is caught too.
    EXPECT_FALSE(said.contains("27517"));
}

TEST_F(DocumentWindow, nothingOfAMaskedWordIsSeen)
{
    // All these letters reach below the baseline, so a mask that ends there would leave dark dots.
    IKWFixedChildFrame *frame = open(write("a.ofd", ofdOf({ "gypqj" })));
    const auto darkDots = [&] {
        const QImage page = frame->getDoc()->getPageImage(1, QRectF(60, 60, 300, 60), 4);
        int dark = 0;
        // Each comparison adds 1 or 0. Pixels darker than half grey count, so the mask itself must
        // not be dark either.
        for (int y = 0; y < page.height(); ++y)
            for (int x = 0; x < page.width(); ++x)
                dark += qGray(page.pixel(x, y)) < 128;
        return dark;
    };
    ASSERT_GT(darkDots(), 0);
    EXPECT_EQ(frame->invoke("maskKeyWord", { "gypqj", 0 }), true);
    EXPECT_EQ(darkDots(), 0);
}

// A row of a list: what others earn stands beside their number, in larger letters, and the next row is near.
// Wide lists are drawn sideways.
TEST_F(DocumentWindow, aMaskedLineHidesItsLargestLettersAndNoOtherLine)
{
    const QByteArray row = "BT /F 10 Tf 50 500 Td (key) Tj /F 26 Tf 100 -2 Td (Secret) Tj "
                           "/F 10 Tf 0 -18 Td (next) Tj ET";
    // The page is 600 high and PDF counts from the bottom, these rectangles from the top. "Secret"
    // has its baseline at 500 - 2 = 498, which is 102 down and inside 70 to 104; "next" is at 498
    // - 18 = 480, which is 120 down and inside 112 to 132.
    const QRectF secret(140, 70, 300, 34), next(140, 112, 300, 20); // in points, on a level page
    const struct {
        const char *name, *drawn;
        int view;
        // Moves a place on the level page to where the drawing's matrix puts it, counted from the
        // top. For "downwards", the start of "Secret" at (150, 102) becomes (600 - 102, 150) =
        // (498, 150). The matrix in the file gives (498, 450) from the bottom, the same point.
        // Change both together.
        QTransform toPage;
    } cases[] = {
        { "level", "1 0 0 1 0 0 cm ", 0, QTransform() },
        { "turned view", "1 0 0 1 0 0 cm ", 90, QTransform() },
        { "downwards", "0 -1 1 0 0 600 cm ", 0, QTransform(0, 1, -1, 0, 600, 0) },
        { "upwards, turned view", "0 1 -1 0 600 0 cm ", 270, QTransform(0, -1, 1, 0, 0, 600) },
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        IKWFixedChildFrame *frame = open(write(QString("%1.pdf").arg(one.name),
            pdfOfObjects({ "<</Type/Catalog/Pages 2 0 R>>",
                "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 600 600]>>",
                "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1"
                "/BaseFont/Helvetica>>>>>>>>",
                pdfStream("", one.drawn + row) })));
        const auto darkDots = [&](const QRectF &place) {
            const double px = 96 / 72.0;
            // Points become pixels at 96 per inch: 72 points are 96 pixels.
            const QRectF there = QTransform::fromScale(px, px).mapRect(one.toPage.mapRect(place));
            const QImage part = frame->getDoc()->getPageImage(1, there, 2);
            int dark = 0;
            for (int y = 0; y < part.height(); ++y)
                for (int x = 0; x < part.width(); ++x)
                    dark += qGray(part.pixel(x, y)) < 128;
            return dark;
        };
        // The turn of the view is not part of toPage: places are given on the page as it is
        // without that turn.
        frame->getDoc()->setRotate(one.view);
        // Counted before masking and compared exactly afterwards, so a mask that clips even a few
        // dots of the next line fails.
        const int before = darkDots(next);
        EXPECT_GT(before, 0);
        EXPECT_GT(darkDots(secret), 0);
        // Here 2 reaches further than the 0 used in other tests: "Secret" is not the word asked
        // for, yet it has to go.
        EXPECT_EQ(frame->invoke("maskKeyWord", { "key", 2 }), true);
        EXPECT_EQ(darkDots(secret), 0);
        EXPECT_EQ(darkDots(next), before);
    }
}

TEST_F(DocumentWindow, aMaskedWordInTwoLinesTakesNoOther)
{
    // The word is split as "de-" and "fault" over two lines, at the right end of one and the left
    // end of the next. One rectangle around both halves would also take in most of the other
    // words, which have to stay.
    IKWFixedChildFrame *frame = open(write("broken.pdf",
        pdfOfObjects(
            { "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 300 300]>>",
                "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1"
                "/BaseFont/Helvetica>>>>>>>>",
                pdfStream("",
                    "BT /F 12 Tf 40 200 Td (The usual layout is by de-) Tj 0 -15 Td (fault the first one) Tj "
                    "ET") })));
    EXPECT_EQ(frame->invoke("maskKeyWord", { "default", 0 }), true);
    QString left;
    // Reads the text that is left in the document rather than the picture, so letters that were
    // merely covered would still be found.
    for (const stTextChar &letter : frame->getDoc()->textManager()->getText(1))
        left += QChar(ushort(letter.code));
    EXPECT_TRUE(left.contains("usual layout") && left.contains("first one")) << left.toStdString();
    EXPECT_FALSE(left.contains("fault")) << left.toStdString();
}

// Programs that read scans put their text there about: here narrower than the ink, and lower.
TEST_F(DocumentWindow, nothingOfAMaskedWordIsSeenOnAScan)
{
    QImage scan(1000, 500, QImage::Format_Grayscale8);
    scan.fill(Qt::white);
    QPainter painter(&scan);
    QFont font(QStringLiteral("Liberation Sans"));
    font.setPixelSize(60);
    painter.setFont(font);
    painter.drawText(100, 200, QStringLiteral("Zimmer47  public"));
    // Measured with the font the painter really uses, so the end of the word is right even if
    // another font stands in for the named one.
    const int wordEnd = 100 + painter.fontMetrics().horizontalAdvance(QStringLiteral("Zimmer47"));
    // Ends the painting before the pixels are read below.
    painter.end();
    // A row of 1000 one-byte pixels is a multiple of four and so has no padding; the bytes can go
    // into the PDF as they are. Another width might need its rows copied one by one.
    const QByteArray pixels(reinterpret_cast<const char *>(scan.constBits()), int(scan.sizeInBytes()));
    // Two scan pixels make one point. The ink has its baseline 200 pixels down, which is 100
    // points from the top or 150 from the bottom; the text lies at 147, 3 points lower, and at 25
    // points is smaller than the ink's 60 pixels, or 30 points. "3 Tr" makes it invisible, so all
    // dark dots come from the scan.
    const QByteArray file = pdfOfObjects({ "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 500 250]>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>/Font<</F<</Type/Font"
        "/Subtype/Type1/BaseFont/Helvetica>>>>>>>>",
        pdfStream("",
            "q 500 0 0 250 0 0 cm /I Do Q BT 3 Tr /F 25 Tf 50 147 Td (Zimmer47) Tj 150 0 Td (public) Tj ET"),
        pdfStream("/Subtype/Image/Width 1000/Height 500/BitsPerComponent 8/ColorSpace/DeviceGray", pixels) });
    IKWFixedChildFrame *frame = open(write("scan.pdf", file));
    const auto darkDots = [&](int from, int to) { // pixels of the scan
        // Half a point per scan pixel, then 96 / 72 for the page's pixels: scan column 90 is at
        // 60. The strip from 90 to 190 covers scan rows 135 to 285, with room above and below the
        // ink.
        const double px = 0.5 * 96 / 72;
        const QImage part = frame->getDoc()->getPageImage(1, QRectF(from * px, 90, (to - from) * px, 100), 2);
        int dark = 0;
        for (int y = 0; y < part.height(); ++y)
            for (int x = 0; x < part.width(); ++x)
                dark += qGray(part.pixel(x, y)) < 128;
        return dark;
    };
    ASSERT_GT(darkDots(90, wordEnd + 5), 0);
    // Starts 15 pixels after the word, in the gap before "public", whose ink has to stay as it
    // was.
    const int beside = darkDots(wordEnd + 15, 990);
    EXPECT_EQ(frame->invoke("maskKeyWord", { "Zimmer47", 0 }), true);
    EXPECT_EQ(darkDots(90, wordEnd + 5), 0);
    EXPECT_EQ(darkDots(wordEnd + 15, 990), beside);
}

TEST_F(DocumentWindow, hostsForbidPrintingAndAllowItAgain)
{
    for (const char *file : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = openPages(1, file);
        // Sets the permission and reads it back in one go. The expected answers alternate, so each
        // call has to change what the one before left.
        const auto allowedAfter = [&](const QVariant &value) {
            frame->invoke("setDocProperty", { "PermsPrint", value });
            return frame->invoke("getDocProperty", { "PermsPrint" }).toBool();
        };
        EXPECT_FALSE(allowedAfter(false)) << file;
        EXPECT_TRUE(allowedAfter(true)) << file;
        EXPECT_FALSE(allowedAfter(0)) << file;
        // Text can carry a number of copies after the comma: "1,3" allows printing and, as the end
        // of this test shows, sets the count to 3.
        EXPECT_TRUE(allowedAfter("1,3")) << file;
        EXPECT_FALSE(allowedAfter("0")) << file;
        EXPECT_TRUE(allowedAfter("1")) << file;
    }
    openPages(1, "b.ofd")->invoke("setDocProperty", { "PermsPrint", "1,3" });
    auto *frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    // A plain true has no count in it, so the 3 set before has to remain.
    frame->invoke("setDocProperty", { "PermsPrint", true });
    EXPECT_EQ(frame->getDoc()->getDocProperty("PermsPrintCount"), 3) << "yes is no word about copies";
}

// A host's own loop may be all that runs while it asks.
TEST_F(DocumentWindow, anUploadThatFailsTellsTheUserAndEnds)
{
    IKWFixedChildFrame *frame = openPages(1);
    for (const char *file : { "", "a.ofd" }) {
        // Armed first, because the command may not return until the box is answered.
        answerNext("OkBtn");
        // Once without a path and once with the path of the open document; both have to end with
        // an empty answer.
        const QString path = *file ? folder.filePath(file) : QString();
        EXPECT_EQ(frame->invoke("saveFileWithResponse", { path, "http://127.0.0.1:1/x" }), "");
    }
    answerNext("OkBtn");
    EXPECT_FALSE(frame->invoke("upLoadFile", { "http://127.0.0.1:1/x", "name" }).toBool());
    // Two failed saves and one failed upload, each with one box. A failure that stayed silent
    // would leave the count short.
    EXPECT_EQ(answered, 3);
}
