// Masks over the pages of a PDF window, and the copy for people who may not see what lies below.
#include <QDir>
#include <QMenu>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/reader/document_window.h"
#include "ui/jobs/SourceFiles.h"
#include "ui/panel/KWDocPropDialog.h"

// Drives the masks through the window as a user would and judges the result by the document's text
// and pixels. Places are in page coordinates, which also serve as pixel positions in a thumbnail
// of scale 1.
class Masks : public DocumentWindow {
protected:
    // Two pages with the word "secret" on them; the second one is cropped and turned.
    IKWFixedChildFrame *openSecrets(QByteArray file = pdfOf({ "public\nsecret", "public\nsecret" }))
    {
        // Only a page whose contents are object 7 is changed, so this relies on how pdfOf()
        // numbers its objects; without a match the bytes stay as they were. The crop box is 380
        // wide and 530 high, which the quarter turn shows as 530 by 380.
        file.replace("/Contents 7 0 R", "/Contents 7 0 R/Rotate 90/CropBox[20 300 400 830]");
        return open(write("a.pdf", file));
    }
    // With the mouse, from corner to corner.
    void mask(IKWFixedChildFrame *frame, int page, const QRectF &place)
    {
        click(frame, "ribb_btn_annot_display_mask");
        // The page has to be in view before its corners are converted, since viewport positions
        // depend on the scrolling.
        frame->invoke("jumpToPage", { page });
        QWidget *pages = frame->getView()->viewport();
        // The drag runs from the lower right to the upper left, so the tool must cope with a
        // rectangle drawn backwards.
        const QPoint from = frame->getView()->pagePointToViewport(page, place.bottomRight()).toPoint(),
                     to = frame->getView()->pagePointToViewport(page, place.topLeft()).toPoint();
        QTest::mousePress(pages, Qt::LeftButton, {}, from);
        // The event is built by hand to say that the left button is held while no button changes,
        // which is what a drag looks like to the widget.
        QMouseEvent move(QEvent::MouseMove, to, Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(pages, &move);
        QTest::mouseRelease(pages, Qt::LeftButton, {}, to);
    }
    static QRectF placeOf(IKWDocument *document, int page, const QString &word)
    {
        // Takes the first hit on the page and joins the boxes of its first and last characters,
        // which spans a word on one line. Without a hit the rectangle is null, and callers test
        // for that.
        for (const stTextChars &hit : document->textManager()->searchAllText(word, false, false))
            if (hit.first().page == page)
                return hit.first().rect | hit.last().rect;
        return QRectF();
    }
    static bool save(IKWFixedChildFrame *frame, const QString &path)
    {
        return frame->invoke("saveFileWithDispMask", { path }).toBool();
    }
};

TEST_F(Masks, areBurntIntoTheCopyAndNothingBelowThemIsInIt)
{
    IKWFixedChildFrame *frame = openSecrets();
    const QColor ink = frame->getDoc()->annotManager()->annotStyle()->color;
    frame->getDoc()->setRotate(90); // the view alone
    QRectF secrets[2];
    // Each mask reaches 2 units beyond the word on each side. The places are kept to look at the
    // same spots in the copies.
    for (int page : { 1, 2 }) {
        secrets[page - 1] = placeOf(frame->getDoc(), page, "secret").adjusted(-2, -2, 2, 2);
        mask(frame, page, secrets[page - 1]);
    }
    EXPECT_FALSE(frame->getDoc()->isModified());
    EXPECT_EQ(frame->getView()->mouseMode(), HandTool) << "the tool ends with the mask";
    IKWDocTextManager *text = frame->getDoc()->textManager();
    // In the open document, too, the masked word is out of reach of getText() and searchPage():
    // the 6 characters left are those of the other line.
    for (int page : { 1, 2 }) {
        EXPECT_EQ(text->getText(page).size(), 6) << "public";
        EXPECT_TRUE(text->searchPage(page, "secret", false, false).isEmpty());
    }

    for (const char *name : { "copy.pdf", "copy.ofd" }) {
        const QString path = folder.filePath(name);
        ASSERT_TRUE(save(frame, path)) << name;
        IKWDocument *copy = kwGlobal()->docManager()->open(path, nullptr);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->pageCount(), 2);
        for (int page : { 1, 2 }) {
            EXPECT_TRUE(placeOf(copy, page, "secret").isNull()) << name;
            EXPECT_FALSE(placeOf(copy, page, "public").isNull()) << name;
            const QSize size = copy->pageSize(page) - frame->getDoc()->pageSize(page);
            EXPECT_LE(qMax(qAbs(size.width()), qAbs(size.height())), 1);
            const QImage picture = copy->getThumbnail(page, 1);
            // Shrinking by the 2 added before leaves about the word itself: 98 to 142 becomes 100
            // to 140 again. The rim, where ink and paper may blend, is not compared.
            const QRect covered = secrets[page - 1].toRect().adjusted(2, 2, -2, -2);
            for (int x = covered.left(); x <= covered.right(); ++x)
                for (int y = covered.top(); y <= covered.bottom(); ++y)
                    ASSERT_EQ(picture.pixelColor(x, y), ink) << name << page << ' ' << x << ' ' << y;
        }
        EXPECT_EQ(copy->getThumbnail(1, 1).pixel(10, 10), pageColor(1));
        kwGlobal()->docManager()->close(copy);
    }
    // entryList() sorts by name, so this also shows that no working file stays behind in the
    // folder.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).join(' '), "a.pdf copy.ofd copy.pdf");
}

TEST_F(Masks, leaveOtherPagesTheirText)
{
    IKWFixedChildFrame *frame = open(write("a.pdf", pdfOf({ "one", "secret", "three" })));
    mask(frame, 2, placeOf(frame->getDoc(), 2, "secret").adjusted(-2, -2, 2, 2));
    ASSERT_TRUE(save(frame, folder.filePath("copy.pdf")));
    IKWDocument *copy = kwGlobal()->docManager()->open(folder.filePath("copy.pdf"), nullptr);
    ASSERT_TRUE(copy);
    for (int page : { 1, 2, 3 }) {
        // The word was the only text of page 2, so there nothing is left, while pages 1 and 3 must
        // still yield text.
        EXPECT_EQ(copy->textManager()->getText(page).isEmpty(), page == 2);
        EXPECT_EQ(copy->getThumbnail(page, 1).pixel(10, 10), pageColor(page));
    }
    kwGlobal()->docManager()->close(copy);
}

TEST_F(Masks, areNoRedactionAndTheWindowSaysSo)
{
    QPointer<IKWFixedChildFrame> frame = openSecrets();
    mask(frame, 1, QRectF(50, 50, 100, 100));
    EXPECT_TRUE(window->findChild<QLabel *>("statusTip"));
    auto *save = frame->ribbonBar()->findChild<QAbstractButton *>("quick_access_save");
    answerNext("CancelBtn");
    save->click();
    EXPECT_TRUE(answersCame(1)) << "who has only masks to save learns how";
    said.clear();
    // With a change pending as well, CancelBtn must leave the document modified, while NoBtn goes
    // on without the masks and the flag is cleared.
    frame->getDoc()->changeDocStatus(true);
    answerNext("CancelBtn");
    save->click();
    EXPECT_TRUE(said.contains("不会写入文档")) << said.toStdString();
    EXPECT_TRUE(frame->getDoc()->isModified());
    answerNext("NoBtn");
    save->click();
    EXPECT_FALSE(frame->getDoc()->isModified());
}

TEST_F(Masks, areNotLostUnasked)
{
    IKWFixedChildFrame *frame = openSecrets();
    EXPECT_TRUE(frame->mayClose());
    mask(frame, 1, QRectF(50, 50, 100, 100));
    answerNext("CancelBtn");
    EXPECT_FALSE(frame->mayClose());
    answerNext("NoBtn");
    EXPECT_TRUE(frame->mayClose());
    EXPECT_TRUE(frame->close()) << "one answer is enough";
}

TEST_F(Masks, areToldOfOnEveryRoadThatSaves)
{
    const struct {
        const char *name;
        std::function<void(IKWFixedChildFrame *)> save;
    } roads[] = {
        { "button",
            [](IKWFixedChildFrame *frame) {
                frame->ribbonBar()->findChild<QAbstractButton *>("quick_access_save")->click();
            } },
        { "sealing", // which saves when the seal is placed
            [this](IKWFixedChildFrame *frame) { click(frame, "ribb_btn_stamp_sign"); } },
        { "properties",
            [this](IKWFixedChildFrame *frame) {
                KWDocPropDialog dialog(frame);
                dialog.show();
                dialog.findChild<QPushButton *>("dlgOK")->click();
            } },
        { "closing",
            [this](IKWFixedChildFrame *frame) {
                frame->mayClose();
                QPushButton *yes = nullptr;
                for (KWMessageBox *box : window->findChildren<KWMessageBox *>())
                    yes = yes ? yes : box->findChild<QPushButton *>("YesBtn");
                ASSERT_TRUE(yes);
                yes->click();
            } },
    };
    // Names the files and also counts the answers: the total grows by one for each road, so the
    // third road expects 3.
    int number = 0;
    for (const auto &road : roads) {
        IKWFixedChildFrame *frame = open(write(QString("%1.pdf").arg(++number), pdfOf({ "public\nsecret" })));
        mask(frame, 1, QRectF(50, 50, 100, 100));
        frame->getDoc()->changeDocStatus(true);
        said.clear();
        answerNext("CancelBtn");
        road.save(frame);
        EXPECT_TRUE(answersCame(number)) << road.name;
        EXPECT_TRUE(said.contains("不会写入文档")) << road.name << said.toStdString();
        EXPECT_TRUE(frame->getDoc()->isModified()) << road.name;
    }
    IKWFixedChildFrame *frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    EXPECT_TRUE(frame->invoke("saveFile", { QString() }).toBool()) << "hosts are asked nothing";
}

// Splitting, merging and inserting read the stored file.
TEST_F(Masks, areToldOfWhenTheFileWithoutThemIsRead)
{
    mask(openSecrets(), 1, QRectF(50, 50, 100, 100));
    IKWFixedChildFrame *package = open(write("a.ofd", ofdOf({ "secret", "public" })));
    ASSERT_TRUE(package->invoke("maskKeyWord", { "secret", 0 }).toBool());
    // Prepares the answer first, since offerToSave() asks while it runs, and returns whether the
    // reading may go ahead.
    const auto mayRead = [&](const char *file, const char *answer) {
        said.clear();
        answerNext(answer);
        return offerToSave(window.get(), window.get(), { folder.filePath(file) }, QStringLiteral("拆分"));
    };
    EXPECT_FALSE(mayRead("a.pdf", "CancelBtn"));
    EXPECT_TRUE(said.contains("仍能看到")) << said.toStdString();

    answerNext("NoBtn"); // the masks are among what is not saved, which is a second question
    EXPECT_TRUE(mayRead("a.ofd", "NoBtn"));
    EXPECT_TRUE(said.contains("仍能看到")) << said.toStdString();

    package->invoke("saveFile", { QString() });
    // No answer is prepared for this call: once the masks are in the file, there is no unsaved
    // change to ask about.
    EXPECT_TRUE(offerToSave(window.get(), window.get(), { folder.filePath("a.ofd") }, QStringLiteral("拆分")))
        << "stored masks go along";
}

// There they are part of the document, and can be taken off again.
TEST_F(Masks, areToldOfInPackagesToo)
{
    IKWFixedChildFrame *frame = open(write("a.ofd", ofdOf({ "secret", "public" })));
    ASSERT_TRUE(frame->invoke("maskKeyWord", { "secret", 0 }).toBool());
    for (const char *way : { "quick_access_save", "quick_access_print" }) {
        said.clear();
        answerNext("CancelBtn");
        frame->ribbonBar()->findChild<QAbstractButton *>(way)->click();
        EXPECT_TRUE(said.contains("仍能看到")) << way << said.toStdString();
    }
    EXPECT_TRUE(frame->getDoc()->isModified());
    answerNext("NoBtn");
    frame->ribbonBar()->findChild<QAbstractButton *>("quick_access_save")->click();
    EXPECT_FALSE(frame->getDoc()->isModified());

    // Whoever gets the file next may not know that they are there.
    ASSERT_TRUE(QFile::copy(folder.filePath("a.ofd"), folder.filePath("b.ofd")));
    // The new window has not set these masks itself, so the question must come from what the file
    // holds.
    frame = open(folder.filePath("b.ofd"));
    const auto saveChanged = [&] {
        frame->getDoc()->changeDocStatus(true);
        frame->ribbonBar()->findChild<QAbstractButton *>("quick_access_save")->click();
    };
    said.clear();
    answerNext("CancelBtn");
    saveChanged();
    EXPECT_TRUE(said.contains("仍能看到")) << said.toStdString();
    EXPECT_TRUE(frame->getDoc()->isModified());
    IKWDocAnnotManager *annots = frame->getDoc()->annotManager();
    // With the annotations of page 1 deleted, the second saveChanged() has no answer prepared and
    // must clear the flag by itself.
    for (const stAnnotProp &annot : annots->loadAnnot(1))
        EXPECT_TRUE(annots->deleteAnnot(annot.handle));
    saveChanged();
    EXPECT_FALSE(frame->getDoc()->isModified()) << "there is nothing left to ask";
}

TEST_F(Masks, stayOnWhatTheyCoverWhenPagesAreEdited)
{
    IKWFixedChildFrame *frame = open(write("a.pdf", pdfOf({ "one", "secret", "three" })));
    IKWDocument *document = frame->getDoc();
    const auto placeOfSecret = [=](int page) { return placeOf(document, page, "secret"); };
    mask(frame, 2, placeOfSecret(2).adjusted(-2, -2, 2, 2));
    const QColor ink = document->annotManager()->annotStyle()->color;
    // The edits build on each other, so their order matters. From one, secret, three: moving 2 to
    // 3 and then 3 to 1 puts the secret first; two pages inserted in front make it 3; deleting
    // page 2 makes it 2; moving page 1 to the end makes it 1.
    const struct {
        const char *name;
        std::function<void()> edit;
        int page; // where the secret is then
    } cases[] = {
        { "turned", [=] { document->setRotate(90, "2"); }, 2 },
        { "turned over", [=] { document->setRotate(180, "all"); }, 2 },
        { "turned back", [=] { document->setRotate(-180, "2"); }, 2 },
        { "moved back", [=] { document->movePage(2, 3); }, 3 },
        { "moved to the front", [=] { document->movePage(3, 1); }, 1 },
        { "behind others",
            [=] {
                document->insertPage(1, write("b.pdf", pdfOf({ "x", "y" })), "all", {});
            },
            3 },
        { "behind one less", [=] { document->deletePage(2); }, 2 },
        { "behind one that went away", [=] { document->movePage(1, 4); }, 1 },
    };
    IKWDocViewScene *view = frame->getView();
    // The whole page must be visible, as the pixel is read from a picture of the viewport.
    view->setZoomMode(FitPage);
    // Looks the word up anew after each edit and compares the pixel at its centre with the ink. A
    // null place counts as uncovered, so searchAllText() still has to find the word below the
    // mask.
    const auto isCovered = [=](int page) {
        frame->invoke("jumpToPage", { page });
        const QPointF secret = placeOfSecret(page).center();
        return !secret.isNull()
            && view->viewport()->grab().toImage().pixelColor(
                   view->pagePointToViewport(page, secret).toPoint())
            == ink;
    };
    for (const auto &example : cases) {
        example.edit();
        EXPECT_TRUE(isCovered(example.page)) << example.name;
    }
    document->deletePage(1);
    // Puts the same word on a new first page; a mask kept by page number instead of by page would
    // cover it.
    document->insertPage(1, write("c.pdf", pdfOf({ "secret" })), "all", {});
    EXPECT_FALSE(isCovered(1)) << "the mask went with its page";
}

TEST_F(Masks, areBurntIntoCopiesAlone)
{
    IKWFixedChildFrame *frame = openPages(2, "a.pdf");
    // A neighbour of 9 bytes; its size at the end shows that the refused saves left it alone.
    write("copy.pdf", "was there");
    EXPECT_FALSE(save(frame, folder.filePath("a.pdf"))) << "the document itself";
    EXPECT_FALSE(save(frame, folder.filePath("copy.png")));
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).join(' '), "a.pdf copy.pdf");
    EXPECT_EQ(QFileInfo(folder.filePath("copy.pdf")).size(), 9);
}

TEST_F(Masks, goByTheirMenu)
{
    IKWFixedChildFrame *frame = openSecrets();
    IKWDocViewScene *view = frame->getView();
    const QRectF place(200, 300, 60, 40);
    // The centre of the place, 230 and 320 on the page, is converted once, so the view must not
    // move between the checks.
    const QPoint middle = view->pagePointToViewport(1, place.center()).toPoint();
    const auto seen = [=] { return view->viewport()->grab().toImage().pixelColor(middle); };
    mask(frame, 1, place);
    EXPECT_EQ(seen(), frame->getDoc()->annotManager()->annotStyle()->color);
    QTest::mousePress(view->viewport(), Qt::RightButton, {}, middle);
    auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    ASSERT_EQ(menu->actions().size(), 1);
    menu->actions().first()->trigger();
    menu->close();
    // The removal shows with the next repaint, which needs the event loop, hence the wait instead
    // of a single look.
    EXPECT_TRUE(QTest::qWaitFor([=] { return seen() == Qt::white; }));
}
