// Pages in the window of their document: the grid, its dialogs, export and new documents from files.
#include "tests/document/page_texts.h"
#include "tests/reader/document_window.h"

#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QRadioButton>
#include <QScrollBar>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "ui/jobs/Export.h"
#include "ui/jobs/KWExportFeature.h"
#include "ui/jobs/KWJobsFeature.h"
#include "ui/jobs/KWMergeDlg.h"
#include "ui/pages/ClipPageDlg.h"
#include "ui/pages/KWInsertEmptyPageDlg.h"
#include "ui/pages/KWPageEditFeature.h"
#include "ui/pages/KWSourceFileDlg.h"
#include "ui/pages/PageEditScene.h"
#include "ui/window/KWFixedChildFrame.h"

// Dialogs here are modal and block the call that opens them. What shall happen in them is
// therefore arranged first, with answerNext() for message boxes and onNext() for other dialogs,
// and the click or call comes after.
class PagesOfAWindow : public DocumentWindow {
protected:
    // Reduces the page texts to their numbers: "page 2 page 4" becomes "2 4", while texts of other
    // files, such as "y", stay as they are.
    std::string order(IKWDocument *document)
    {
        return QString::fromStdString(pageTexts(document)).remove("page ").toStdString();
    }
    // Switches to the page tab on each call, so it also serves to return to the grid after another
    // tab was shown.
    PageEditScene *grid(IKWFixedChildFrame *frame)
    {
        frame->invoke("selectRibbinPage", { "tab_page" });
        return qobject_cast<KWFixedChildFrame *>(frame)->feature<KWPageEditFeature>()->scene();
    }
    // Throws the name of a missing control instead of returning null. The test then fails with
    // that name and does not crash on the pointer.
    template <class Widget> static Widget *find(QWidget *dialog, const char *name)
    {
        auto *found = dialog->findChild<Widget *>(name);
        if (!found)
            throw std::runtime_error(name);
        return found;
    }
    // Waits for a dialog and works on it.
    template <class Dialog, class Steps> void onNext(Steps steps)
    {
        // The timer fires inside the event loop of the modal dialog and tries again after 5 ms
        // while another dialog, or none, is active. It keeps polling until a Dialog comes, so
        // arrange it only when one will. The steps are copied, but what they capture by reference
        // must live until then.
        QTimer::singleShot(5, window.get(), [this, steps] {
            if (auto *dialog = qobject_cast<Dialog *>(QApplication::activeModalWidget()))
                steps(dialog);
            else
                onNext<Dialog>(steps);
        });
    }
};

TEST_F(PagesOfAWindow, theirTabTurnsTheWindowIntoAGrid)
{
    IKWFixedChildFrame *frame = openPages(4);
    PageEditScene *pages = grid(frame);
    EXPECT_TRUE(pages->isVisible());
    EXPECT_FALSE(frame->getView()->isVisible());

    // Three deletions in turn: with no page chosen and with all four chosen a notice refuses, and
    // only two chosen pages lead to a question.
    answerNext("OkBtn");
    click(frame, "ribb_btn_page_deletepage");
    EXPECT_EQ(said, "请先选择需要删除的页面！");
    said.clear();
    answerNext("OkBtn");
    pages->selectPages({ 1, 2, 3, 4 });
    click(frame, "ribb_btn_page_deletepage");
    EXPECT_EQ(said, "不能删除全部页面！");
    said.clear();
    answerNext("YesBtn");
    // Chosen as 3, 1 but named as 1, 3 in the question: the order of choosing does not matter for
    // deleting.
    pages->selectPages({ 3, 1 });
    click(frame, "ribb_btn_page_deletepage");
    EXPECT_TRUE(said.startsWith("是否要删除页面 - 第1、3页?"));
    EXPECT_EQ(order(frame->getDoc()), "2 4");

    pages->selectPages({ 2 });
    click(frame, "ribb_btn_page_turnright_page");
    // An upright A4 page measures 794 x 1123 pixels at 96 DPI, so a quarter turn swaps the two
    // numbers.
    EXPECT_EQ(frame->getDoc()->pageSize(2), QSize(1123, 794));
    EXPECT_EQ(pages->selectedPages(), QList<int>{ 2 }) << "it may be turned again";

    const QString other = write("b.pdf", pdfOf({ "x", "y" }));
    // The range "2" takes only the second page of the other file, so "y" arrives without "x".
    EXPECT_EQ(frame->invoke("appendFileInOfd", { other, "2" }), true);
    EXPECT_EQ(order(frame->getDoc()), "2 4 y");

    frame->invoke("selectRibbinPage", { "tab_start" });
    EXPECT_TRUE(frame->getView()->isVisible());
    EXPECT_FALSE(pages->isVisible());
    frame->getDoc()->changeDocStatus(false);
}

TEST_F(PagesOfAWindow, theGridShowsWhatThePagesShow)
{
    IKWFixedChildFrame *frame = openPages(2);
    PageEditScene *pages = grid(frame);
    // Takes one pixel of what is really painted, 10 pixels inside the cell of page 1. The cell's
    // place is used as a place in the viewport, which holds as long as the grid is not scrolled.
    const auto corner = [=] {
        return pages->viewport()->grab().toImage().pixelColor(
            pages->grid().cell(1).topLeft() + QPoint(10, 10));
    };
    // Pages may be painted later than the grid appears, so the colour is waited for and not read
    // once.
    EXPECT_TRUE(QTest::qWaitFor([=] { return corner() == Qt::red; }));
    frame->invoke("EnablePages", { "1", 0, "" });
    EXPECT_TRUE(QTest::qWaitFor([=] { return corner() == Qt::white; })) << "its host has hidden it";
}

TEST_F(PagesOfAWindow, theGridGoesWhereThePagesGo)
{
    IKWFixedChildFrame *frame = openPages(30);
    frame->invoke("jumpToPage", { 20 });
    PageEditScene *pages = grid(frame);
    // The visible part is a rectangle of the viewport's size, moved down by the scroll bar's
    // value. A page counts as shown when the middle of its cell lies in it, even if its edges are
    // cut off.
    const auto shows = [=](int page) {
        const QRect seen(QPoint(0, pages->verticalScrollBar()->value()), pages->viewport()->size());
        return seen.contains(pages->grid().cell(page).center());
    };
    EXPECT_TRUE(shows(20)) << "where the user was reading";
    frame->invoke("jumpToPage", { 5 }); // as the panels do
    EXPECT_TRUE(shows(5));

    frame->invoke("selectRibbinPage", { "tab_start" });
    frame->invoke("setZoomRadio", { 10 }); // the smallest for pages, not for the grid
    // The same button serves both views, so its state must follow the tab. In each round it is
    // enabled in the grid, which can still shrink, and disabled for the pages, which are at their
    // smallest.
    for (int i = 0; i < 3; ++i) {
        grid(frame);
        EXPECT_TRUE(enabled(frame, "ribb_btn_page_zoomout"));
        click(frame, "ribb_btn_page_zoomout");
        frame->invoke("selectRibbinPage", { "tab_start" });
        EXPECT_FALSE(enabled(frame, "ribb_btn_page_zoomout"));
    }
    // Qt fires a window's shortcuts only while that window is active, and a test window need not
    // be active by itself.
    QApplication::setActiveWindow(window.get());
    const QSize cell = grid(frame)->grid().cellSize();
    QTest::keyClick(pages, Qt::Key_Minus, Qt::ControlModifier);
    EXPECT_LT(pages->grid().cellSize().width(), cell.width());
    // With the three clicks in the loop above and the key, these make six steps, after which the
    // grid must be at its smallest too.
    for (int i = 0; i < 2; ++i)
        click(frame, "ribb_btn_page_zoomout");
    EXPECT_FALSE(enabled(frame, "ribb_btn_page_zoomout"));
}

TEST_F(PagesOfAWindow, dialogsTellThePlaceThatWasChosen)
{
    openPages(10);
    // Side 0 puts the new pages before the place and side 1 behind it: offered 4 gives 4 or 5.
    // Offered 0 stands for the end, which with ten pages gives 10 before the last page and 11
    // behind it. The first radio button gives 1 or 2. The tail and an offered 0 begin with
    // "behind", the others with "before".
    const struct {
        int offered;
        const char *choice; // null: as offered
        int side;           // -1: as offered
        int position;
    } cases[] = { { 4, nullptr, -1, 4 }, { 4, nullptr, 1, 5 }, { 0, nullptr, -1, 11 }, { 0, nullptr, 0, 10 },
        { 4, "insertHead", -1, 1 }, { 4, "insertHead", 1, 2 }, { 4, "insertTail", -1, 11 } };
    for (const auto &test : cases) {
        // Both dialogs go through the same steps and must agree on the position, though one
        // inserts an empty page and the other a file.
        KWInsertEmptyPageDlg blank(test.offered, window.get());
        KWInsertFileDlg file(test.offered, "/x/a.ofd", window.get());
        for (QWidget *dialog : { static_cast<QWidget *>(&blank), static_cast<QWidget *>(&file) }) {
            if (test.choice)
                find<QRadioButton>(dialog, test.choice)->click();
            if (test.side >= 0)
                find<QComboBox>(dialog, "location")->setCurrentIndex(test.side);
        }
        EXPECT_EQ(blank.insertPosition(), test.position);
        EXPECT_EQ(file.insertPosition(), test.position);
    }

    KWInsertEmptyPageDlg blank(4, window.get());
    EXPECT_EQ(blank.pageSize(), QSizeF(210, 297));
    auto *sizes = find<QComboBox>(&blank, "sizeCombo");
    sizes->setCurrentIndex(sizes->findText("B5 (176x250毫米)"));
    // Setting the index from code does not emit activated(), which Qt keeps for choices of the
    // user, so the test emits it.
    emit sizes->activated(sizes->currentIndex());
    EXPECT_EQ(blank.pageSize(), QSizeF(176, 250));
    // The 5 is typed behind the 176 that is there, which makes 1765. A size typed by hand must
    // turn the list to its custom entry.
    QTest::keyClicks(find<QLineEdit>(&blank, "width"), "5");
    EXPECT_EQ(sizes->currentText(), "自定义(1765x250毫米)");

    // The ending is in capitals and must still be taken for a document that has pages to choose
    // from.
    KWAppendFileDlg part("/x/a.OFD", window.get());
    find<QRadioButton>(&part, "partPage")->click();
    part.accept();
    // Zero is also the result of a dialog that has not ended, so accept() has refused to close it
    // here.
    EXPECT_EQ(part.result(), 0) << "no page was named";
    find<QLineEdit>(&part, "pageDesc")->setText("1,3");
    EXPECT_EQ(part.pageRange(), "1,3");
    // A picture has no pages to choose from, so the range falls back to "all" although "1,3" is
    // still in the field.
    find<QLineEdit>(&part, "file")->setText("/x/a.png");
    EXPECT_EQ(part.pageRange(), "all");
}

TEST_F(PagesOfAWindow, croppingLooksAtEveryPageFirst)
{
    IKWFixedChildFrame *frame = openPages(2);
    IKWDocument *document = frame->getDoc();
    // The sizes are in millimetres. Together with the two A4 pages this gives one page that is
    // larger than A4 and one that is smaller.
    document->insertPage(3, QSizeF(297, 420));
    document->insertPage(4, QSizeF(148, 210));
    // An empty size leaves the page size setting alone and crops by the left margin only. The
    // answer is true when the dialog accepted the values and closed.
    const auto crop = [&](const char *range, const char *size, double left) {
        ClipPageDlg dialog(frame);
        dialog.setPageRange(range);
        if (*size) {
            find<QAbstractButton>(&dialog, "pageSizeSetting")->click();
            auto *sizes = find<QComboBox>(&dialog, "sizeComboBox");
            sizes->setCurrentIndex(sizes->findText(size));
        }
        find<QDoubleSpinBox>(&dialog, "leftMargin")->setValue(left);
        dialog.accept();
        return dialog.result() == QDialog::Accepted;
    };
    // Page 1 would fit in both refused cases. That it keeps its size shows that the range is
    // checked as a whole before the first page changes.
    EXPECT_FALSE(crop("1,3", "A4", 0)) << "the third one is larger";
    // The last page is 148 mm wide, so a margin of 150 mm is more than its width.
    EXPECT_FALSE(crop("1,4", "", 150)) << "nothing would be left of the last one";
    EXPECT_EQ(document->pageSize(1), QSize(794, 1123));
    // A page may also grow: the small one gets the size of A4.
    EXPECT_TRUE(crop("4", "A4", 0));
    EXPECT_EQ(document->pageSize(4), QSize(794, 1123));
    EXPECT_TRUE(crop("1", "", 10));
    // 210 mm less the margin of 10 mm leaves 200 mm. One pixel of rounding is allowed.
    EXPECT_NEAR(document->pageSize(1).width(), document->mmConvertToPx(200), 1);

    const QSize cropped = document->pageSize(1), other = document->pageSize(2);
    ClipPageDlg again(frame);
    // A new dialog starts with the margin that page 1 already has. Naming page 3 loads the values
    // of that page, which has no margin and is 297 mm wide.
    EXPECT_EQ(find<QDoubleSpinBox>(&again, "leftMargin")->value(), 10);
    again.setPageRange("3");
    EXPECT_EQ(find<QDoubleSpinBox>(&again, "leftMargin")->value(), 0);
    EXPECT_NEAR(find<QDoubleSpinBox>(&again, "customW")->value(), 297, 1);
    again.setPageRange("");
    again.accept();
    EXPECT_EQ(document->pageSize(1), cropped) << "what was cut off stays away unless somebody wants it";
    EXPECT_EQ(document->pageSize(2), other);
    // A margin of 0 that was asked for brings the full width back, so cropping must not destroy
    // what it hides.
    EXPECT_TRUE(crop("1", "", 0));
    EXPECT_EQ(document->pageSize(1), QSize(794, 1123));
    document->changeDocStatus(false);
}

TEST_F(PagesOfAWindow, pagesOfAnOpenDocumentComeAsItsUserKnowsThem)
{
    IKWFixedChildFrame *source = openPages(3, "b.ofd");
    // The deletion is not saved: the file still has three pages while its window shows two.
    ASSERT_TRUE(source->getDoc()->deletePage(1));
    IKWFixedChildFrame *frame = openPages(1);
    const QString path = folder.filePath("b.ofd");
    for (const char *answer : { "CancelBtn", "YesBtn" }) {
        const bool goesOn = !qstrcmp(answer, "YesBtn");
        // The question and the page dialog come after the file dialog, so they are arranged from
        // inside it. After "Cancel" no page dialog appears, and waiting for one would never end.
        onNext<QFileDialog>([=](QFileDialog *dialog) {
            answerNext(answer);
            if (goesOn)
                onNext<KWAppendFileDlg>([](KWAppendFileDlg *pages) { pages->accept(); });
            dialog->selectFile(path);
            // QFileDialog makes accept() protected, while QDialog has it public. The call is
            // virtual and still reaches the file dialog's own version.
            static_cast<QDialog *>(dialog)->accept();
        });
        grid(frame)->appendFile();
        // The result "1 2 3" is the window's own page 1 and the two pages left in the other
        // window. Read from the disk it would have been "1 1 2 3".
        EXPECT_EQ(order(frame->getDoc()), goesOn ? "1 2 3" : "1");
    }
    // The text of the questions is not cleared between the rounds, so the name appears once for
    // each.
    EXPECT_EQ(said.count("b.ofd"), 2);
    frame->getDoc()->changeDocStatus(false);
}

TEST_F(PagesOfAWindow, anExportHasTheChosenPagesAndReplacesNothing)
{
    IKWFixedChildFrame *frame = openPages(3);
    // The export may end after accept() has returned, so events are processed for up to 20 seconds
    // until the dialog is done. The folder stays the same for each run, which lets later ones meet
    // earlier files.
    const auto run = [&](const char *type, const char *range) {
        Export dialog(frame);
        dialog.setPageRange(range);
        find<QComboBox>(&dialog, "typeCombo")->setCurrentText(type);
        find<QComboBox>(&dialog, "DPICombo")->setCurrentText("144");
        find<QLineEdit>(&dialog, "savePath")->setText(folder.path());
        dialog.accept();
        EXPECT_TRUE(QTest::qWaitFor([&] { return dialog.result() == QDialog::Accepted; }, 20000));
        return frame->invoke("getExportStatus", {}).toInt();
    };
    EXPECT_EQ(run("JPG", "1,3"), 1);
    // Pictures are numbered in the order of export and not by page, so page 3 is the second file.
    EXPECT_EQ(QDir(folder.path()).entryList({ "*.jpg" }).join(' '), "000001.jpg 000002.jpg");
    const QImage third(folder.filePath("000002.jpg"));
    // 794 pixels at 96 DPI become 1191 at 144.
    EXPECT_NEAR(third.width(), 1191, 1);
    EXPECT_GT(qBlue(third.pixel(5, 5)), 200) << "the colour of page 3";

    // One picture of the earlier export is left. That alone must bring the question, and after
    // "No" the removed one must not come back.
    ASSERT_TRUE(QFile::remove(folder.filePath("000001.jpg")));
    answerNext("NoBtn");
    {
        Export dialog(frame);
        find<QComboBox>(&dialog, "typeCombo")->setCurrentText("JPG");
        find<QLineEdit>(&dialog, "savePath")->setText(folder.path());
        dialog.accept();
    }
    EXPECT_EQ(said, "文件夹中已有导出的图片，是否覆盖？");
    EXPECT_FALSE(QFile::exists(folder.filePath("000001.jpg")));

    // The range keeps its order, so page 3 comes first. The name of the new file carries the
    // range, since a.ofd lies in the same folder and must keep its three pages.
    EXPECT_EQ(run("OFD", "3,1"), 1);
    IKWDocument *made = kwGlobal()->docManager()->open(folder.filePath("a 第3,1页.ofd"), nullptr);
    ASSERT_TRUE(made) << "a part bears no name of the whole";
    EXPECT_EQ(order(made), "3 1");
    kwGlobal()->docManager()->close(made);
    EXPECT_EQ(kwGlobal()->docManager()->filePageCount(folder.filePath("a.ofd")), 3);
}

TEST_F(PagesOfAWindow, anExportNamesThePageThatIsTooLargeForAPicture)
{
    // Both texts have 14 characters. A PDF file finds its objects by byte offsets, which a longer
    // or shorter size would shift.
    const QByteArray road = pdfOf({ "road" }).replace("595.276 841.89", "14400.0 14400.");
    auto *exports = qobject_cast<KWFixedChildFrame *>(open(write("a.pdf", road)))->feature<KWExportFeature>();
    // 14400 points are 200 inches, so at 300 DPI the picture would be 60000 pixels wide and as
    // high.
    EXPECT_FALSE(exports->exportFile(folder.filePath("a.png"), 300, "all"));
    EXPECT_EQ(exports->failure(), "文档导出失败：第1页太大，请减小DPI");
}

TEST_F(PagesOfAWindow, exportingBeginsWithThePagesThatAreChosenInTheGrid)
{
    IKWFixedChildFrame *frame = openPages(4);
    PageEditScene *pages = grid(frame);
    // Opens the dialog from the application menu, reads the range it proposes and rejects it, so
    // nothing is exported. Capturing by reference works because the click returns only after the
    // dialog has closed.
    const auto offered = [&](const char *control) {
        QString range;
        onNext<KWExportDlg>([&](KWExportDlg *dialog) {
            range = find<QRadioButton>(dialog, "allPage")->isChecked()
                ? "all"
                : find<QLineEdit>(dialog, "pageDesc")->text();
            dialog->reject();
        });
        find<QAbstractButton>(frame->ribbonBar()->applicationMenu(), control)->click();
        return range.toStdString();
    };
    for (const char *control : { "ribb_menu_export", "ribb_menu_exportImg" }) {
        pages->selectPages({});
        EXPECT_EQ(offered(control), "all") << control;
        pages->selectPages({ 2, 4 });
        EXPECT_EQ(offered(control), "2,4") << control;
    }
    // Pages 2 and 4 were the last choice in the grid. It must not limit an export once the grid is
    // out of sight.
    frame->invoke("selectRibbinPage", { "tab_start" });
    EXPECT_EQ(offered("ribb_menu_export"), "all") << "nobody sees what was chosen there";
}

TEST_F(PagesOfAWindow, picturesAreThoseOfThePagesAsTheyAreNow)
{
    QStringList pictures;
    for (const QColor colour : { Qt::red, Qt::blue }) {
        QImage picture(40, 40, QImage::Format_RGB32);
        picture.fill(colour);
        // The file is named after its colour without the "#", such as ff0000.png for red.
        pictures << folder.filePath(colour.name().mid(1) + ".png");
        ASSERT_TRUE(picture.save(pictures.last()));
    }
    for (const char *name : { "a.ofd", "a.pdf" }) {
        const QString path = folder.filePath(name);
        ASSERT_TRUE(kwGlobal()->docManager()->docConvertFromMutilFile(path, "png", pictures));
        IKWFixedChildFrame *frame = open(path);
        // Red was page 1 and blue page 2. After the deletion blue is page 1, while the file on the
        // disk still begins with red, so a reader of the file would bring the wrong picture.
        ASSERT_TRUE(frame->getDoc()->deletePage(1));
        // A new folder for each format makes the count of files exact.
        const QTemporaryDir out;
        EXPECT_TRUE(frame->invoke("exportImgResource", { out.path(), "1" }).toBool()) << name;
        const QFileInfoList made = QDir(out.path()).entryInfoList(QDir::Files);
        ASSERT_EQ(made.size(), 1) << name;
        EXPECT_EQ(QImage(made.first().filePath()).pixelColor(5, 5), QColor(Qt::blue)) << name;
        frame->getDoc()->changeDocStatus(false);
    }
}

TEST_F(PagesOfAWindow, aNewDocumentIsMadeOfSeveralFiles)
{
    IKWFixedChildFrame *frame = openPages(2);
    // One source is a file that no window shows, the other is the document of the current window.
    // Their order decides the order of the pages.
    const QStringList sources = { write("b.pdf", pdfOf({ "x", "y" })), folder.filePath("a.ofd") };
    onNext<KWMergeDlg>([=](KWMergeDlg *dialog) {
        dialog->addFiles(sources);
        dialog->start();
    });
    // Returns after the dialog has ended. The new document then has a tab of its own, which is the
    // current one.
    EXPECT_TRUE(frame->feature<KWJobsFeature>()->createFromFiles());
    auto *made = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(made && made != frame);
    EXPECT_EQ(made->infoText(0), "无标题.ofd");
    EXPECT_EQ(order(made->getDoc()), "x y 1 2");
    // It has no name of its own yet and counts as changed, so closing it must not pass for closing
    // a stored document.
    EXPECT_TRUE(made->getDoc()->isModified());
    made->getDoc()->changeDocStatus(false);

    // Giving up in the dialog must come back as false.
    onNext<KWMergeDlg>([](KWMergeDlg *dialog) { dialog->reject(); });
    EXPECT_FALSE(frame->feature<KWJobsFeature>()->createFromFiles());
}
