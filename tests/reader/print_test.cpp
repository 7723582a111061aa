// Printing, by every road that ends in a PDF file: what comes out is opened again and read.
#include <future>
#include <memory>
#include <thread>

#include <QComboBox>
#include <QElapsedTimer>
#include <QImage>
#include <QLineEdit>
#include <QRadioButton>
#include <QSignalSpy>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QTemporaryFile>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/document/sample_files.h"
#include "tests/ui/longest_event.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/print/KWPrintSet.h"
#include "ui/print/Printers.h"

namespace {

// Checks printing at three levels. The fixture's tests print small documents, whose pages carry
// the texts p1, p2 and so on, through a print dialog with KWPrintSet or through a window's
// commands, then reopen the PDF and compare its sheets as one string. The PrintLayout tests skip
// printers and files and ask directly which part of which page goes where on a sheet. The
// PrinterSheet tests do the same for the choice of paper, from facts filled in by hand. The last
// test talks to a print server that never answers.
IKWDocManager *documents() { return kwGlobal()->docManager(); }

// The pages' texts, a sheet a word: "p3 p2+p1" for two sheets.
std::string sheetsOf(const QString &path)
{
    // A file that cannot be opened yields a text that no expected value equals, so a failed print
    // is not mistaken for an empty sheet.
    IKWDocument *printed = documents()->open(path, nullptr);
    if (!printed)
        return "no document";
    QStringList sheets;
    for (int sheet = 1; sheet <= printed->pageCount(); ++sheet) {
        QString text;
        for (const stTextChar &character : printed->textManager()->getText(sheet))
            text += QChar(character.code);
        // Splitting at the letter p drops it and leaves the numbers: a sheet with "p2 p1" becomes
        // "2+1". A sheet without text adds an empty string, so blank sheets show up as extra
        // spaces in the joined result.
        sheets += text.simplified().remove(' ').split('p', Qt::SkipEmptyParts).join('+');
    }
    documents()->close(printed);
    return sheets.join(' ').toStdString();
}

} // namespace

class Printing : public testing::Test {
protected:
    // The file is closed when this returns, so its data is on disk before the caller opens the
    // path.
    QString write(const QString &name, const QByteArray &data)
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(data) == data.size());
        return file.fileName();
    }
    // Page i holds the text "p" and its number, which is what sheetsOf looks for. The field keeps
    // just the last document opened, so a test that opens several closes each one before the next.
    IKWDocument *open(int pages, const char *kind = "ofd")
    {
        QStringList texts;
        for (int i = 1; i <= pages; ++i)
            texts << QString("p%1").arg(i);
        const bool pdf = !qstrcmp(kind, "pdf");
        document = documents()->open(write(QString("a.") + kind, (pdf ? pdfOf : ofdOf)(texts)), nullptr);
        return document;
    }
    void TearDown() override
    {
        if (document)
            documents()->close(document);
    }

    // The folder is declared before the path because members are initialised in this order and the
    // path is derived from the folder.
    QTemporaryDir folder;
    const QString out = folder.filePath("out.pdf");
    IKWDocument *document = nullptr;
};

// The page of a poster has its number on the first of four sheets.
TEST_F(Printing, sheetsHoldTheChosenPagesInOrder)
{
    using Choices = QMap<QString, int>; // of the dialog's boxes, by name
    // In the second row the range gives 1, 3 and 5 to 12, cut at the 10 pages there are; the scope
    // then keeps the odd page numbers, hence 1 3 5 7 9. Reversing comes before grouping: three
    // pages, two to a sheet, give "3+2 1" and not "3 2+1".
    const struct {
        int pages;
        QString range;
        Choices choices;
        std::string sheets;
    } cases[] = {
        { 3, "", {}, "1 2 3" },
        { 10, "1,3,5-12", { { "scope", 1 } }, "1 3 5 7 9" },
        { 10, "2，2、1；－３,99,4", {}, "2 1 3" },
        { 3, "", { { "reverseprint", 1 } }, "3 2 1" },
        { 9, "", { { "printmethod", 2 }, { "pagenumber", 1 } }, "1+2+3+4 5+6+7+8 9" },
        { 3, "", { { "printmethod", 2 }, { "reverseprint", 1 } }, "3+2 1" },
        { 2, "2", { { "printmethod", 1 } }, "2   " },
    };
    for (const auto &expected : cases) {
        IKWDocument *opened = open(expected.pages);
        KWAbstractPrintDialog *dialog = newPrintDialog(opened, nullptr);
        KWPrintSet print(dialog, opened, nullptr, nullptr);
        ASSERT_TRUE(print.setPrinterName(out));
        print.setPageRange(expected.range);
        for (auto choice = expected.choices.begin(); choice != expected.choices.end(); ++choice) {
            // A name that belongs to no combo box must be that of a button, for which the value
            // means checked or not.
            if (auto *box = dialog->findChild<QComboBox *>(choice.key()))
                box->setCurrentIndex(choice.value());
            else
                dialog->findChild<QAbstractButton *>(choice.key())->setChecked(choice.value());
        }
        EXPECT_TRUE(print.printDocument());
        EXPECT_EQ(sheetsOf(out), expected.sheets) << expected.range.toStdString();
        // Clearing the field along with the closing keeps TearDown from closing the same document
        // twice.
        documents()->close(std::exchange(document, nullptr));
    }
}

// What comes out lies face down: the last paper first, each with the sides that it has otherwise.
TEST(PrintLayout, keepsTheTwoSidesOfAPaperTogether)
{
    // Five pages fill the papers 1 2, 3 4 and 5 with a blank back. With the last paper first that
    // is "5 - 3 4 1 2". With two pages on a sheet the papers are 1+2 with 3+4, and 5 with a blank.
    const struct {
        int method, pages;
        std::string sheets;
    } cases[] = { { PrintLayout::PageOnSheet, 4, "3 4 1 2" }, { PrintLayout::PageOnSheet, 5, "5 - 3 4 1 2" },
        { PrintLayout::PagesOnSheet, 5, "5 - 1+2 3+4" } };
    for (const auto &expected : cases) {
        PrintLayout layout;
        layout.method = expected.method;
        layout.sheet = { 595, 842 };
        layout.printable = QRectF(QPointF(), layout.sheet);
        layout.lastPaperFirst = true;
        for (int page = 1; page <= expected.pages; ++page)
            layout.pages.append(page);
        QStringList sheets;
        for (int sheet = 0; sheet < layout.sheetCount(); ++sheet) {
            QStringList pages;
            for (const PrintedPart &part : layout.partsOf(sheet, [](int) { return QSizeF(794, 1123); }))
                pages += QString::number(part.page);
            // The blank back counts as a sheet of its own. Without it, page 3 would land on the
            // back of page 5 and every later side would be shifted.
            sheets += pages.isEmpty() ? QString("-") : pages.join('+');
        }
        EXPECT_EQ(sheets.join(' ').toStdString(), expected.sheets);
    }
}

TEST(PrintLayout, knowsHowItsPaperIsRead)
{
    // Where turning is allowed the page decides, so an upright page on a wide sheet is not read
    // across. Without turning, a wide page on an upright sheet leaves the sheet upright.
    const QSizeF upright(595, 842), wide(842, 595);
    const struct {
        QSizeF sheet, page;
        bool turns, across;
    } cases[] = { { upright, upright, true, false }, { upright, wide, true, true },
        { upright, wide, false, false }, { wide, wide, true, true }, { wide, upright, true, false } };
    for (const auto &expected : cases) {
        PrintLayout layout;
        layout.pages = { 1 };
        layout.sheet = expected.sheet;
        layout.turns = expected.turns;
        EXPECT_EQ(layout.readsAcross([&](int) { return expected.page; }), expected.across);
    }
}

TEST(PrintLayout, givesScansTheirTrueSize)
{
    PrintLayout layout;
    layout.pages = { 1 };
    layout.sheet = QSizeF(595, 842);
    layout.printable = QRectF(QPointF(), layout.sheet);
    layout.scale = 1;
    // At 300 pixels to the inch, 600 by 900 pixels are 2 by 3 inches, which is 144 by 216 points.
    // The clip stays in the page's own units, so it still spans 600 by 900.
    layout.pixelsPerInch = [](int) { return 300; };
    const QVector<PrintedPart> parts = layout.partsOf(0, [](int) { return QSizeF(600, 900); });
    ASSERT_EQ(parts.size(), 1);
    EXPECT_EQ(parts[0].place.size(), QSizeF(144, 216));
    EXPECT_EQ(parts[0].clip.size(), QSizeF(600, 900));
}

// Of a plan that is larger than the paper.
TEST(PrintLayout, printsAnAreaInItsTrueSizeWhereverItLies)
{
    // The plan is 4000 by 3000 units, at 0.75 points each 3000 by 2250 points, far more than the
    // sheet. An area of 200 by 100 needs just 150 by 75 points, or 75 by 150 when turned, and has
    // to arrive whole even at the plan's edge.
    const QRectF near(100, 100, 200, 100), far(3700, 2700, 200, 100), corner(0, 2900, 40, 100);
    const QList<QRectF> cases[] = { { near }, { far }, { corner }, { far, near } };
    for (const bool turns : { false, true })
        for (const QList<QRectF> &areas : cases) {
            PrintLayout layout;
            layout.pages = { 1 };
            layout.sheet = QSizeF(595, 842);
            layout.printable = QRectF(QPointF(), layout.sheet);
            layout.scale = 1;
            layout.turns = turns;
            layout.areas[1] = areas;
            const QVector<PrintedPart> parts = layout.partsOf(0, [](int) { return QSizeF(4000, 3000); });
            // With two areas chosen, the first sheet holds the first one alone.
            ASSERT_EQ(parts.size(), 1);
            EXPECT_EQ(parts[0].clip.toRect(), areas[0].toRect());
            const QSizeF size = areas[0].size() * 0.75;
            EXPECT_EQ(parts[0].place.size().toSize(), (turns ? size.transposed() : size).toSize());
            // One point of slack allows for rounding.
            EXPECT_TRUE(layout.printable.adjusted(-1, -1, 1, 1).contains(parts[0].place));
        }
}

TEST(PrintLayout, meetsFormsThatWerePrintedBefore)
{
    PrintLayout layout;
    layout.pages = { 1 };
    layout.sheet = QSizeF(600, 840);
    // The sheet is 600 by 840, so the margins are 10 at the sides, 20 above and 60 below.
    layout.printable = QRectF(10, 20, 580, 760); // more margin below than above
    layout.scale = 1;
    // A page of 800 by 1120 units is 600 by 840 points, exactly the sheet. Centring it within the
    // uneven margins would shift it off the preprinted form, so both settings must give the same
    // place, with the margins cut off the page instead.
    for (const bool centred : { true, false }) {
        layout.centred = centred;
        const PrintedPart upright = layout.partsOf(0, [](int) { return QSizeF(800, 1120); }).value(0);
        EXPECT_EQ(upright.place, layout.printable);
        EXPECT_EQ(upright.clip.topLeft() * 0.75, layout.printable.topLeft()) << "nothing has moved";
        const PrintedPart turned = layout.partsOf(0, [](int) { return QSizeF(1120, 800); }).value(0);
        EXPECT_EQ(turned.place, layout.printable);
        // The turned page has its top along the sheet's left edge and its right end at the sheet's
        // top. What is cut from those two sides must therefore match the left margin of 10 and the
        // top margin of 20.
        EXPECT_EQ(QPointF(turned.clip.top(), 1120 - turned.clip.right()) * 0.75, layout.printable.topLeft());
        EXPECT_EQ(layout.partsOf(0, [](int) { return QSizeF(10, 10); }).value(0).clip.size(), QSizeF(10, 10));
    }
}

// The margin at one end of the paper may come to lie on either side of a sheet that is read across.
TEST(PrintLayout, staysWithinTheMarginsHoweverASheetIsTurned)
{
    const QMarginsF margins(10, 20, 10, 60);
    EXPECT_EQ(printableArea({ 600, 800 }, QPageLayout::Portrait, margins), QRectF(10, 20, 580, 720));
    // Lying across, both ends take the larger margin of 60, leaving 800 - 60 - 60 = 680, and the
    // sides take 10 each, leaving 580.
    EXPECT_EQ(printableArea({ 800, 600 }, QPageLayout::Landscape, margins), QRectF(60, 10, 680, 580));
    // Two margins of 60 leave nothing of a width of 80, so the whole sheet is answered instead of
    // an empty area.
    EXPECT_EQ(printableArea({ 80, 60 }, QPageLayout::Landscape, margins), QRectF(0, 0, 80, 60));
}

TEST_F(Printing, aDocumentKeepsItsWordOnHowOftenItIsPrinted)
{
    const auto print = [&](int copies, const QString &printer) {
        // Each call makes a new set, so the count of prints used up has to live with the document.
        KWPrintSet set(newPrintDialog(document, nullptr), document, nullptr, nullptr);
        QSignalSpy started(&set, &KWPrintSet::startPrint), ended(&set, &KWPrintSet::endPrint);
        set.setCopies(copies);
        set.setPrinterName(printer);
        const bool printed = set.printDocument();
        // Refused prints are included: whoever hears of a start also hears of an end.
        EXPECT_EQ(started.size(), ended.size());
        return printed;
    };
    open(1);
    // Two prints are granted. The two that fail at their target use up none, the first good one
    // leaves one, two copies are then too many and cost nothing, and a single copy takes the last.
    document->setDocProperty("PermsPrint", "1,2");
    EXPECT_FALSE(print(1, "no such printer"));
    EXPECT_FALSE(print(1, "/no such folder/out.pdf"));
    EXPECT_TRUE(print(1, out));
    EXPECT_FALSE(print(2, out));
    EXPECT_TRUE(print(1, out));
    EXPECT_FALSE(print(1, out));
    document->setDocProperty("PermsPrint", "0,-1");
    EXPECT_FALSE(print(1, out));
}

// Such a file would be a free copy.
TEST_F(Printing, whatMustNotBeExportedIsPrintedIntoNoFile)
{
    for (const char *kind : { "ofd", "pdf" }) {
        ASSERT_TRUE(open(1, kind));
        for (bool exports : { false, true }) {
            document->setRight(KWRight::Exports, exports);
            KWAbstractPrintDialog *dialog = newPrintDialog(document, nullptr);
            KWPrintSet set(dialog, document, nullptr, nullptr);
            // The entry for PDF files must be missing from the list, yet a name can also be set
            // past the list, so printDocument has to refuse by itself.
            EXPECT_EQ(dialog->findChild<QComboBox *>("printer")->findText(pdfFilePrinter()) >= 0, exports);
            set.setPrinterName(out);
            EXPECT_EQ(set.printDocument(), exports) << kind;
            // Removing succeeds only if a file was there. It thus proves that a refused print left
            // nothing behind, and clears the path for the next round.
            EXPECT_EQ(QFile::remove(out), exports) << kind;
        }
        documents()->close(std::exchange(document, nullptr));
    }
}

TEST_F(Printing, hostsPrintFromTheWindowsOfAllKinds)
{
    IKWMainWindow *made = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
    const std::unique_ptr<IKWMainWindow> window(made);
    window->show();
    QImage picture(400, 200, QImage::Format_RGB32);
    picture.fill(0xff204080);
    picture.save(folder.filePath("c.png"));
    write("a.ofd", ofdOf({ "p1", "p2" }));
    write("b.pdf", pdfOf({ "p1", "p2" }));
    for (const char *name : { "a.ofd", "b.pdf", "c.png" }) {
        ASSERT_TRUE(window->openFile(folder.filePath(name)));
        IKWChildFrame *frame = window->currentChildFrame();
        QSignalSpy shown(frame, &IKWChildFrame::OnOpen), ended(frame, &IKWChildFrame::OnPrintEnd);
        ASSERT_TRUE(shown.size() || shown.wait());
        for (const bool exports : { false, true }) { // by the user, as the host allows
            window->setCompositeEnable("f_export", exports);
            bool seen = false;
            // Without a printer's name PrintOut shows a dialog, and invoke may not return before
            // it closes. The timer is started beforehand so that it can look for the dialog from
            // within the event loop and reject it.
            QTimer look;
            QObject::connect(&look, &QTimer::timeout, frame, [&] {
                auto *dialog = window->findChild<KWAbstractPrintDialog *>();
                const auto *printer = dialog ? dialog->findChild<QComboBox *>("printer") : nullptr;
                if (!printer || !dialog->isVisible()) // it still asks the print server
                    return;
                look.stop();
                seen = true;
                EXPECT_EQ(printer->findText(pdfFilePrinter()) >= 0, exports) << name;
                dialog->reject();
            });
            look.start(0);
            frame->invoke("PrintOut", { "", "", -1, 1, "" });
            EXPECT_TRUE(QTest::qWaitFor([&] { return seen; }));
            // A dialog waiting for its deferred deletion would otherwise still be a child of the
            // window, and the next round could find it instead of the new one.
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        // Whatever the rejected dialogs signalled must not count below.
        ended.clear();
        EXPECT_TRUE(frame->invoke("PrintOut", { out, "", -1, 2, "" }).toBool()) << name;
        EXPECT_EQ(ended.size(), 1);
        const bool isPicture = !qstrcmp(name, "c.png");
        // A picture has no text, so its two copies are two empty strings joined by one space.
        // Copies of a document come as whole sets, not as 1 1 2 2.
        EXPECT_EQ(sheetsOf(out), isPicture ? " " : "1 2 1 2") << name << ", two copies";
        // The next print has to make the file anew, or its check could read this one.
        QFile::remove(out);
        if (isPicture)
            continue;
        EXPECT_TRUE(frame->invoke("Print", { 1, out, "2", false, 1, true }).toBool()) << name;
        EXPECT_EQ(sheetsOf(out), "2") << name;
        EXPECT_FALSE(frame->invoke("WebPrint", { 1, "no such printer", "", false, 1, false }).toBool());
        EXPECT_FALSE(frame->invoke("PrintOut", { folder.filePath(name), "", -1, 1, "" }).toBool())
            << "over the open document";
        frame->invoke("setPrintRight", { 0 });
        EXPECT_FALSE(frame->invoke("WebPrint", { 1, out, "", false, 1, false }).toBool());
        // Only the successful PrintOut and Print have signalled an end; the three refused calls
        // add none.
        EXPECT_EQ(ended.size(), 2);
    }
}

TEST(PrinterSheet, isOneThatThePrinterTakes)
{
    const QPageSize a4(QPageSize::A4), label(QSizeF(283, 425), QPageSize::Point),
        small(QSizeF(200, 300), QPageSize::Point);
    PrinterFacts printer;
    const auto sheet = [&](const QPageSize &paper, QPageLayout::Orientation lies = QPageLayout::Portrait) {
        return sheetOf(printer, QPageLayout(paper, lies, QMarginsF()));
    };
    EXPECT_EQ(sheet(a4).printable, QRectF(QPointF(), sheet(a4).size)) << "who says nothing takes all";
    // A4 is not among these papers, so the usual label takes its place. Turned, it measures 425 by
    // 283, and its margins of 10 at the ends and 5 at the sides leave 405 by 273.
    printer.papers = { { small, {} }, { label, QMarginsF(5, 10, 5, 10) } };
    printer.usual = label;
    EXPECT_EQ(sheet(a4).size, QSizeF(283, 425));
    EXPECT_EQ(sheet(a4, QPageLayout::Landscape).printable, QRectF(10, 5, 405, 273));
    EXPECT_EQ(sheet(small).size, QSizeF(200, 300));
    // A printer that names a largest size also takes sizes it does not list. A4 then keeps its own
    // size and gets the printer's general margins.
    printer.most = QSizeF(2000, 2000);
    printer.margins = QMarginsF(1, 1, 1, 1);
    EXPECT_EQ(sheet(a4).size, a4.size(QPageSize::Point)) << "by its size";
    EXPECT_EQ(sheet(a4).printable.topLeft(), QPointF(1, 1));
}

TEST(PrinterSheet, isTheLabelOrRollThatThePageWasMadeFor)
{
    const auto paper = [](double width, double height) {
        return PrinterPaper{ QPageSize(QSizeF(width, height), QPageSize::Point), {} };
    };
    PrinterFacts labels, rolls;
    labels.papers = { paper(595, 842), paper(142, 87), paper(144, 90), paper(300, 540) };
    labels.usual = labels.papers[2].size;
    PrinterFacts office = labels;
    office.usual = office.papers[0].size;
    rolls.papers = { paper(227, 842) };
    rolls.usual = rolls.papers[0].size;
    rolls.least = QSizeF(100, 30);
    rolls.most = QSizeF(227, 9290);
    rolls.margins = QMarginsF(11, 5, 11, 5);
    // The table refers to the printers and does not copy them, so their facts must be complete
    // before it and stay alive through the loop.
    const struct {
        const PrinterFacts &printer;
        PrintedPage page;
        QSizeF sheet;
    } cases[] = { { labels, { { 142, 85 } }, { 144, 90 } }, { labels, { { 85, 142 } }, { 144, 90 } },
        { labels, { { 300, 540 } }, { 300, 540 } }, { labels, { { 595, 842 } }, { 595, 842 } },
        { labels, {}, { 595, 842 } }, { office, { { 300, 540 } }, { 595, 842 } },
        { rolls, { { 227, 8504 }, false }, { 227, 8514 } }, { rolls, { { 205, 8200 } }, { 227, 8210 } },
        { rolls, { { 227, 400 } }, { 227, 842 } }, { rolls, { { 595, 8504 } }, { 227, 842 } },
        { rolls, { { 227, 20000 } }, { 227, 842 } } };
    // A page of 142 by 85, either way round, gets the usual label of 144 by 90 although 142 by 87
    // is closer. A printer that usually holds A4 keeps the chosen A4. A roll is cut to the page's
    // length plus its margins, 8200 + 5 + 5 = 8210, and a page of 205 fits since 227 - 11 - 11 =
    // 205. Pages that are too wide, longer than 9290 or shorter than the usual 842 get the usual
    // paper.
    for (const auto &expected : cases) {
        const QPageLayout chosen(QPageSize(QPageSize::A4), QPageLayout::Portrait, QMarginsF());
        EXPECT_EQ(sheetOf(expected.printer, chosen, expected.page).size, expected.sheet)
            << expected.page.size.width() << " x " << expected.page.size.height();
    }
}

// The print server may take the connection and say nothing.
TEST_F(Printing, aSilentPrintServerHasNoPrinters)
{
    // Listening is enough for the system to complete a connection; nothing here ever accepts it or
    // replies.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    // The port is picked by the system, so the variable can be set only after listening, and it
    // must be set before the first question.
    qputenv("CUPS_SERVER", "127.0.0.1:" + QByteArray::number(silent.serverPort()));
    LongestEvent longest;
    EXPECT_EQ(printerNames(), QStringList(pdfFilePrinter()));
    EXPECT_LT(longest.milliseconds(), 100) << "the window goes on";
    QElapsedTimer again;
    again.start();
    EXPECT_EQ(usualPrinter(), pdfFilePrinter());
    EXPECT_LT(again.elapsed(), 1000) << "nobody waits twice";
    EXPECT_TRUE(askPrinter("that was there a moment ago", nullptr).name.isEmpty());
    EXPECT_LT(longest.milliseconds(), 100) << "nor for a printer's papers";

    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    PrinterJob job;
    job.printer = "printer";
    std::atomic<bool> stopped{ false };
    // The job, the flag and the file are shared by reference with the other thread, so they are
    // declared before the future, whose destructor waits for that thread.
    auto sent = std::async(std::launch::async, [&] { return sendToPrinter(file.fileName(), job, stopped); });
    // The pause gives the sender time to get stuck waiting for an answer, so that the flag
    // interrupts a wait and not the start.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    stopped = true;
    EXPECT_EQ(sent.wait_for(std::chrono::seconds(10)), std::future_status::ready) << "who stops it is free";
    // A job that was stopped must not look sent: the text that comes back is not empty.
    EXPECT_FALSE(sent.get().isEmpty());
    // Later tests in this process would otherwise ask the silent server too.
    qunsetenv("CUPS_SERVER");
}
