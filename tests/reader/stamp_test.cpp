// Stamps and watermarks: kept by the user, chosen in dialogs, set down on pages.
#include <memory>

#include <QApplication>
#include <QCheckBox>
#include <QDir>
#include <QPainter>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocWatermarkManager.h"
#include "document/IKWDocument.h"
#include "document/KWWatermarkPainter.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/document/sample_files.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/stamp/AffixEntry.h"
#include "ui/stamp/KWStampFeature.h"
#include "ui/stamp/MarkForm.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWDialog.h"
#include "ui/window/KWFixedChildFrame.h"

static QPixmap picture(int width, int height)
{
    QPixmap picture(width, height);
    // A new QPixmap holds undefined pixels until it is filled.
    picture.fill(Qt::red);
    return picture;
}

TEST(NameStamps, FindTheFormOfADateAgain)
{
    const QStringList dates = dateTimeSamples(false);
    ASSERT_EQ(dates.size(), 9);
    // The format found for a sample must write today's date exactly as the sample shows it. The
    // first sample is left out of this comparison.
    for (int i = 1; i < dates.size(); ++i)
        EXPECT_EQ(QDate::currentDate().toString(dateFormatOfSample(dates[i])), dates[i]);
    // A date without a year gets 1900 when QDate parses it, and 1900 had no 29 February, so a
    // plain parse would reject this sample.
    EXPECT_EQ(dateFormatOfSample("02月29日"), "MM月dd日") << "whatever year this is";
    EXPECT_EQ(timeFormatOfSample("08:15:00.下午"), "hh:mm:ss.ap");
    EXPECT_EQ(timeFormatOfSample("08:15.pm"), "hh:mm.ap");
    // Text that fits no known form gives an empty format, not a guess.
    for (const char *sample : { "", "yesterday", "1.2.3" })
        EXPECT_EQ(dateFormatOfSample(sample), "") << sample;
}

TEST(StampLists, KeepWhatIsThereWhateverItIs)
{
    // The folder behind both lists below. The test counts exact records and files in it, so it has
    // to start out empty.
    const QDir folder(kwGlobal()->userConfigFile("stamp/kept"));
    // The name holds characters that XML must escape, and the empty image has to come back too,
    // since whole records are compared.
    const StampRecord first = { { "name", "甲 & <乙>" }, { "image", "" } }, second = { { "name", "b" } };
    // Two objects on one file know nothing of each other. If change() wrote back records read
    // earlier instead of reading the file anew, the second add would drop the first.
    const StampList one("kept/list.xml", "kept"), other("kept/list.xml", "kept");
    const auto add = [](const StampList &list, const StampRecord &record) {
        return list.change([&](QList<StampRecord> *records) { records->append(record); });
    };
    EXPECT_TRUE(add(one, first) && add(other, second));
    EXPECT_EQ(one.read(), QList<StampRecord>({ first, second })) << "two windows at once";

    const QByteArray damaged = "<kept><files><files name='all my work'";
    // The second round damages the list again, over the good one that the first round left. Its
    // broken copy needs a name of its own, or the count below would stay at 1.
    for (int times = 1; times <= 2; ++times) {
        QFile file(folder.filePath("list.xml"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(damaged) > 0);
        file.close();
        EXPECT_EQ(one.read().size(), 0);
        EXPECT_TRUE(add(one, first));
        EXPECT_EQ(one.read().size(), 1);
        // Either copy will do for the comparison below, as both rounds write the same bytes.
        const QStringList aside = folder.entryList({ "*.broken*" });
        ASSERT_EQ(aside.size(), times);
        QFile kept(folder.filePath(aside.last()));
        EXPECT_TRUE(kept.open(QIODevice::ReadOnly));
        EXPECT_EQ(kept.readAll(), damaged);
    }
}

TEST(StampLists, BeginWithWhatWasInstalled)
{
    // The installed folder has to be filled before stampFolder() is first called, because that
    // call brings the stamps over to the user's own folder.
    QDir installed(kwGlobal()->configFile("stamp/begun"));
    ASSERT_TRUE(installed.mkpath("."));
    QFile stamp(installed.filePath("a.png"));
    EXPECT_TRUE(stamp.open(QIODevice::WriteOnly) && stamp.write("a") == 1);
    // Closing flushes the byte to disk, so that the copy made next is complete.
    stamp.close();
    const QDir own(stampFolder("begun"));
    EXPECT_EQ(own.entryList(QDir::Files), QStringList("a.png"));
    EXPECT_TRUE(QFile::remove(own.filePath("a.png")));
    EXPECT_TRUE(QDir(stampFolder("begun")).isEmpty()) << "what the user deleted stays away";
    // This folder lies beside the real configuration, not in a temporary place, so the test has to
    // remove it itself.
    EXPECT_TRUE(installed.removeRecursively());
}

// Opens a two-page document in a visible main window, so that tests can click on its first page as
// a user would. Members are destroyed in reverse order: the window goes before the temporary
// folder that holds its open file.
class Stamping : public testing::Test {
protected:
    Stamping()
    {
        IKWMainWindow *made = nullptr;
        KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
        window.reset(made);
        window->resize(1200, 800);
        window->show();
        QFile file(folder.filePath("a.ofd"));
        // EXPECT and not ASSERT, because ASSERT returns from its function and a constructor does
        // not allow that. In open() it is allowed, but a failure there leaves only open(), and the
        // test itself runs on.
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(ofdOf({ "first", "second" })) > 0);
        file.close();
        open();
    }

    // Of the first page. A click that follows too soon belongs to the dialog before it.
    void click(QPointF place)
    {
        // The place is given in page coordinates and turned into a viewport pixel here, so tests
        // need not know zoom or scroll position. Pages count from 1.
        QTest::mouseClick(frame->getView()->viewport(), Qt::LeftButton, {},
            frame->getView()->pagePointToViewport(1, place).toPoint(),
            QApplication::doubleClickInterval() + 100);
    }
    // Also used after a save and close, to read back what really reached the file. It replaces
    // frame, whose old value must not be used once that window has been closed.
    void open()
    {
        window->openFile(folder.filePath("a.ofd"));
        QTest::qWait(200);
        frame = qobject_cast<KWFixedChildFrame *>(window->currentChildFrame());
        ASSERT_TRUE(frame && frame->getDoc());
    }

    // Clicks OK in the dialog that comes up.
    void confirm()
    {
        // Call confirm() before the step that opens the dialog: a modal dialog runs its own event
        // loop, and code after that step waits until it is closed. The timer fires once, so each
        // dialog needs its own call, and if no KWDialog is active after 100 ms nothing is clicked.
        QTimer::singleShot(100, [] {
            auto *dialog = qobject_cast<KWDialog *>(QApplication::activeModalWidget());
            auto *ok = dialog ? dialog->findChild<QPushButton *>("dlgOK") : nullptr;
            if (ok)
                QTest::mouseClick(ok, Qt::LeftButton);
        });
    }

    QTemporaryDir folder;
    std::unique_ptr<IKWMainWindow> window;
    KWFixedChildFrame *frame = nullptr;
};

TEST_F(Stamping, PreSealStandsInItsMillimetresAndStays)
{
    const StampList list("preseal/seallist.xml", "preseal");
    const QString image = list.keepPicture(picture(300, 100));
    // The first record names a picture that does not exist. OK is clicked without choosing
    // anything, so S1 on the page shows that the unusable record was passed over. The picture is
    // 3:1 but the record says 40.5 by 20 mm, so the size must come from the record.
    ASSERT_TRUE(list.change([&](QList<StampRecord> *records) {
        *records = { { { "name", "lost" }, { "id", "S0" }, { "image", "gone.png" } },
            { { "name", "公章" }, { "id", "S1" }, { "widthMM", "40.5" }, { "heightMM", "20" },
                { "image", image } } };
    }));
    confirm();
    frame->feature<KWStampFeature>()->triggeredPreSeal();
    ASSERT_EQ(frame->getView()->mouseMode(), PreSealTool);
    click({ 300, 200 });
    // One choice sets one stamp, then the hand is back.
    EXPECT_EQ(frame->getView()->mouseMode(), HandTool);

    // Saving, closing and opening again makes the checks below read the file, not what the view
    // still had in memory.
    ASSERT_TRUE(frame->save());
    EXPECT_TRUE(frame->close());
    QTest::qWait(50);
    open();
    IKWDocument *document = frame->getDoc();
    const QList<stAnnotProp> annots = document->annotManager()->loadAnnot(1);
    ASSERT_EQ(annots.size(), 1);
    // Reading "40.5" as an integer would fail and give 0; rounding gives 41.
    EXPECT_NEAR(document->pxConvertToMM(annots[0].rect.width()), 41, 0.5) << "rounded, not lost";
    EXPECT_NEAR(document->pxConvertToMM(annots[0].rect.height()), 20, 0.5);
    EXPECT_NEAR(annots[0].rect.center().x(), 300, 2);
    EXPECT_EQ(document->annotManager()->sealIdAt(300, 200, 1), "S1");
}

// A stamp that was to be signed is worth nothing without its signature, and would ask to be saved before the
// next try.
TEST_F(Stamping, GoesAgainWhenItIsNotSigned)
{
    // The box has to be ticked before accept(), which ends the dialog. The ASSERT leaves only this
    // lambda, not the test.
    QTimer::singleShot(100, [] {
        auto *dialog = qobject_cast<KWDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog && dialog->findChild<QCheckBox *>());
        dialog->findChild<QCheckBox *>()->setChecked(true);
        dialog->accept();
    });
    frame->feature<KWStampFeature>()->triggeredChapter();
    ASSERT_EQ(frame->getView()->mouseMode(), DateStampTool);
    bool asked = false;
    // Repeats every 100 ms, so it turns down one dialog after another if several come. It must run
    // before the click, which may not return while a dialog is open.
    QTimer giveUp; // whatever comes: seals to choose from, or the word that there are none
    QObject::connect(&giveUp, &QTimer::timeout, [&] {
        if (auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget())) {
            asked = true;
            dialog->reject();
        }
    });
    giveUp.start(100);
    click({ 300, 200 });
    // Without this check, an empty page could also mean that signing was never tried.
    EXPECT_TRUE(asked);
    EXPECT_EQ(frame->getDoc()->annotManager()->loadAnnot(1).size(), 0);
    EXPECT_FALSE(frame->getDoc()->isModified());
}

// Half a date would say another one.
TEST_F(Stamping, StandWholeOnTheirPageHoweverNearToTheEdge)
{
    const QSizeF page = frame->getDoc()->pageSize(1);
    // With the whole page in view, both corners can be clicked without scrolling.
    frame->getView()->setZoomMode(FitPage);
    // Three units from a corner, a stamp centred on the click would reach over the edge, so it has
    // to be moved inwards.
    for (QPointF place : { QPointF(3, 3), QPointF(page.width() - 3, page.height() - 3) }) {
        confirm();
        frame->feature<KWStampFeature>()->triggeredChapter();
        click(place);
    }
    const QList<stAnnotProp> annots = frame->getDoc()->annotManager()->loadAnnot(1);
    ASSERT_EQ(annots.size(), 2);
    for (const stAnnotProp &annot : annots)
        EXPECT_TRUE(QRectF({}, page).contains(annot.rect)) << annot.rect.x() << " " << annot.rect.y();
}

// Of what one sees from some way off: two libraries never draw the same edges.
static double difference(const QImage &first, const QImage &second)
{
    // Both images are brought to one small size, whatever they had, and smoothing averages fine
    // edges away. The result is the mean grey distance per pixel, from 0 to 255: if a tenth of the
    // pixels differ by 50, it is 5.
    const QImage a = first.scaled(100, 140, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    const QImage b = second.scaled(a.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    double sum = 0;
    for (int y = 0; y < a.height(); ++y) {
        for (int x = 0; x < a.width(); ++x)
            sum += qAbs(qGray(a.pixel(x, y)) - qGray(b.pixel(x, y)));
    }
    return sum / (a.width() * a.height());
}

// The preview draws what the page will show.
TEST_F(Stamping, WatermarksLookLikeTheirPreview)
{
    IKWDocument *document = frame->getDoc();
    for (int type : { 0, 1 }) {
        for (bool tiled : { false, true }) {
            KWWatermarkParam mark;
            mark.type = type;
            mark.tiled = tiled;
            mark.text = "严禁复制";
            mark.fontName = "宋体";
            mark.fontSize = 90;
            mark.color = Qt::black;
            mark.opacity = 1;
            mark.scale = 1;
            mark.rotation = -45;
            mark.pages = "1";
            // Only the upper left quarter becomes black, so a mirrored or wrongly turned picture
            // would not match.
            mark.image = QPixmap(200, 100);
            mark.image.fill(Qt::white);
            // The painter is a temporary that ends with this statement, which frees the pixmap for
            // use.
            QPainter(&mark.image).fillRect(0, 0, 100, 50, Qt::black);
            const QImage bare = document->getThumbnail(1, 0.5f).convertToFormat(QImage::Format_RGB32);
            QImage preview = bare;
            {
                QPainter painter(&preview);
                painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
                // Matches the 0.5 of the thumbnails, so drawWatermark() can work in page units.
                painter.scale(0.5, 0.5);
                drawWatermark(&painter, mark, document->pageSize(1));
            }
            ASSERT_TRUE(document->watermarkManager()->addWatermark(mark, 0));
            const QImage page = document->getThumbnail(1, 0.5f).convertToFormat(QImage::Format_RGB32);
            const double change = difference(bare, page);
            // The mark must visibly change the page, or the next comparison would prove nothing.
            EXPECT_GT(change, 0.2) << type << tiled;
            // A preview that drew nothing would differ from the page by the full change and fail.
            // With a change of 5, the preview has to come closer than 4.
            EXPECT_LT(difference(preview, page), 0.8 * change) << type << tiled;
            // The next round takes its bare page from this document again.
            EXPECT_TRUE(document->watermarkManager()->clearWatermark());
        }
    }
}

TEST_F(Stamping, ThePreviewTurnsItsMarkWithThePage)
{
    IKWDocument *document = frame->getDoc();
    document->setRotate(90);
    KWWatermarkParam mark;
    mark.type = 1;
    mark.opacity = mark.scale = 1;
    mark.rotation = 30;
    mark.pages = "all";
    // A long, flat shape makes a wrong angle show.
    mark.image = picture(500, 100);
    MarkPreview preview(document);
    preview.setMark(mark);
    preview.resize(416, 416);
    const QImage seen = preview.grab().toImage();

    const QImage bare = document->getThumbnail(1, 0.5f);
    ASSERT_TRUE(document->watermarkManager()->addWatermark(mark, 1)); // only shown
    const QImage page = document->getThumbnail(1, 0.5f);
    // Finds the page inside the preview: fitted into 400 by 400 and centred, which leaves 8 of the
    // 416 pixels on each side. A thumbnail of 560 by 400 becomes 400 by 285.
    QRect place(QPoint(), page.size().scaled(400, 400, Qt::KeepAspectRatio));
    place.moveCenter(preview.rect().center());
    EXPECT_LT(difference(seen.copy(place), page), 0.2 * difference(bare, page));
    document->watermarkManager()->clearRuntimeWatermarks();
}
