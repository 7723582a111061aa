// New objects and ink, drawn with the mouse and the pen of a tablet.
#include <QAccessible>
#include <QComboBox>
#include <QDir>
#include <QSignalSpy>
#include <QSlider>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocObjectManager.h"
#include "tests/ui/view.h"
#include "ui/annot/HWWacom.h"
#include "ui/edit/KWDocViewObject.h"
#include "ui/edit/KWSetTransDialog.h"

namespace {

// Drives a view of a two-page document with mouse, pen and key events, then asks the document's
// managers and its rendered pages what came of them. Places are given in page coordinates and
// turned into viewport pixels just before use, so the same numbers serve at different zooms and
// rotations. Ink takes a longer way than shapes: strokes are gathered first and become an
// annotation after a rest, at finishAnnotDrawing(), or when the tool, the page or the document
// changes. The style is handed over by its address, so tests change it by writing to the member.
class DrawingView : public View {
public:
    DrawingView()
        : View(ofdOf(pages(2)), "ofd")
        , ink(new HWWacom(this))
        , annots(doc->annotManager())
    {
        addLayer(ink);
        style.type = AnnotTablet;
        style.creator = "张三";
        annots->setAnnotStyle(&style);
    }

    // Zoom and rotation come first because the pixel place of (200, 300) depends on them. The page
    // is then scrolled so that this point has some 300 pixels to its left and 200 above it, as far
    // as the offsets do not fall below 0.
    void showPage(float zoom, int rotation)
    {
        setZoomMode(FreeZoom);
        doc->setScale(zoom);
        doc->setRotate(rotation);
        const QPoint corner = pagePointToPixels(1, { 200, 300 }).toPoint();
        gotoPage(1, qMax(0, corner.x() - 300), qMax(0, corner.y() - 200));
    }
    // The result holds for the view as it is now and must be asked again after scrolling, zooming
    // or turning.
    QPoint seenAt(double x, double y, int page = 1) { return pagePointToViewport(page, { x, y }).toPoint(); }
    QList<stAnnotProp> inkOn(int page) { return annots->loadAnnot(page); }
    // Renders one pixel of page 1, in page coordinates, so the zoom and rotation of the view do
    // not matter.
    QRgb pixel(int x, int y) { return doc->getPageImage(1, QRectF(x, y, 1, 1)).pixel(0, 0); }

    // sendEvent() returns when the event has been handled, so a test can look at the result at
    // once. A release reports no button as held, a press or a move the left one.
    void usePen(QEvent::Type type, QPoint place, double pressure)
    {
        const Qt::MouseButtons held = type == QEvent::TabletRelease ? Qt::NoButton : Qt::LeftButton;
        QTabletEvent event(type, place, viewport()->mapToGlobal(place), QTabletEvent::Stylus,
            QTabletEvent::Pen, pressure, 0, 0, 0, 0, 0, {}, 1, Qt::LeftButton, held);
        QApplication::sendEvent(viewport(), &event);
    }
    // Nineteen moves lie between press and release. Multiplying before dividing keeps the steps
    // even: 80 by 60 advances by 4 and 3 each time.
    void write(QPoint from, QPoint to)
    {
        usePen(QEvent::TabletPress, from, 1);
        for (int i = 1; i < 20; ++i)
            usePen(QEvent::TabletMove, from + (to - from) * i / 20, 1);
        usePen(QEvent::TabletRelease, to, 0);
    }

    HWWacom *ink;
    IKWDocAnnotManager *annots;
    stAnnotParam style;
};

} // namespace

TEST(ObjectTools, DrawWhereTheMouseIsHoweverThePageIsShown)
{
    const struct {
        float zoom;
        int rotation;
    } cases[] = { { 1, 0 }, { 2.5f, 90 }, { 1, 270 } };
    // The circle has its centre where the drag begins and the length of the drag as its radius: 80
    // across and 60 down give 100, hence a square of 200 from (100, 200).
    const struct {
        int tool;
        QRect place; // px
    } shapes[] = { { LineTool, { 200, 300, 80, 60 } }, { RectangleTool, { 200, 300, 80, 60 } },
        { CircleTool, { 100, 200, 200, 200 } } };
    for (const auto &shown : cases) {
        DrawingView view;
        view.showPage(shown.zoom, shown.rotation);
        IKWDocObjectManager *objects = view.doc->objectManager();
        // A new object comes last, so the count before it is its index. Clearing it after the
        // checks gives the next shape the same start.
        const int before = objects->objectCount(1);
        for (const auto &shape : shapes) {
            view.setMouseMode(shape.tool);
            drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
            ASSERT_EQ(objects->objectCount(1), before + 1);
            const QRect rect = objects->objectRect(1, before).toRect();
            EXPECT_LE((rect.center() - shape.place.center()).manhattanLength(), 4) << shape.tool;
            // The rectangle includes the stroke; from 4 less to 26 more than the bare shape is
            // accepted.
            EXPECT_LE(qAbs(rect.width() - shape.place.width() - 11), 15) << shape.tool; // with its line
            EXPECT_TRUE(objects->clearObject(1, before));
        }
        EXPECT_TRUE(view.doc->isModified());
    }
}

TEST(ObjectTools, StayOnThePageAndCanBeGivenUp)
{
    DrawingView view;
    view.showPage(1, 0);
    IKWDocObjectManager *objects = view.doc->objectManager();
    const int before = objects->objectCount(1);
    QSignalSpy ended(&view, &IKWDocViewScene::objectFinished);
    view.setMouseMode(CircleTool);
    // Neither a click without a drag nor a press given up with Escape may add an object or mark
    // the document as modified. The release after Escape must not complete the circle.
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 300));
    QTest::mousePress(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 300));
    QTest::keyClick(&view, Qt::Key_Escape);
    QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, view.seenAt(280, 300));
    EXPECT_EQ(view.mouseMode(), CircleTool);
    EXPECT_EQ(objects->objectCount(1), before);
    EXPECT_FALSE(view.doc->isModified());

    // The drag asks for a radius of 240, but the left edge of the page is 60 away. The radius
    // shrinks to 60 and the centre stays, so the circle runs from 0 to 120.
    drag(&view, view.seenAt(60, 300), view.seenAt(300, 300)); // 60 px of room
    ASSERT_EQ(objects->objectCount(1), before + 1);
    const QRect circle = objects->objectRect(1, before).toRect();
    EXPECT_NEAR(circle.width(), circle.height(), 1);
    EXPECT_NEAR(circle.center().x(), 60, 2);
    EXPECT_EQ(ended.size(), 0);
    // Drawing a shape has not emitted objectFinished; the right button does.
    QTest::mouseClick(view.viewport(), Qt::RightButton, {}, view.seenAt(200, 300));
    EXPECT_EQ(ended.size(), 1);
}

TEST(InsertedPictures, LieWhereTheClickWasAndKeepTheirBytes)
{
    QTemporaryDir folder;
    const QString path = folder.filePath("photo.jpg");
    QImage photo(120, 80, QImage::Format_RGB32);
    photo.fill(Qt::blue);
    ASSERT_TRUE(photo.save(path, "jpg", 80));

    DrawingView view;
    view.showPage(0.5, 90);
    QSignalSpy ended(&view, &IKWDocViewScene::objectFinished);
    view.layer<KWDocViewObject>()->setPicturePath(path);
    view.setMouseMode(InsertPictureTool);
    const QPoint beside(2, 2);
    // Makes sure that this place is on no page, without which the click there would show nothing.
    ASSERT_EQ(view.pageAt(beside), 0);
    QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 300)); // of a dialog's click
    // A click beside the page is ignored and leaves the tool waiting, so the next click still
    // inserts the picture.
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, beside);
    EXPECT_FALSE(view.doc->isModified());
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 300));
    EXPECT_EQ(ended.size(), 1);
    EXPECT_TRUE(view.doc->isModified());
    EXPECT_GT(qBlue(view.pixel(205, 305)), 200);
    EXPECT_GT(qBlue(view.pixel(315, 375)), 200);
    // 120 by 80 from (200, 300) ends at (320, 380), so 195 and 325 are just outside and must be
    // bare paper.
    EXPECT_EQ(view.pixel(195, 305), 0xffffffff);
    EXPECT_EQ(view.pixel(325, 375), 0xffffffff);

    const QString saved = folder.filePath("saved.ofd"), pictures = folder.filePath("pictures");
    // The export reads the saved file, so saving has to come first.
    ASSERT_TRUE(view.doc->saveAs(saved, false, false));
    ASSERT_TRUE(QDir().mkpath(pictures) && manager()->exportImageResources(saved, pictures, "1"));
    const auto bytes = [](const QString &name) {
        QFile file(name);
        file.open(QIODevice::ReadOnly);
        return file.readAll();
    };
    // The names of the exported files are not known here, so one that equals the photo is enough.
    // Equal bytes mean that the JPEG was stored as it was and not compressed again.
    bool kept = false;
    for (const QString &name : QDir(pictures).entryList(QDir::Files))
        kept |= bytes(pictures + '/' + name) == bytes(path);
    EXPECT_TRUE(kept);
}

TEST(InsertedPictures, StayCroppedHoweverTheyAreTurned)
{
    using namespace ObjectProperty;
    QTemporaryDir folder;
    QImage picture(100, 60, QImage::Format_RGB32);
    picture.fill(Qt::red);
    // The temporary painter ends with this statement, so painting is over before the picture is
    // saved.
    QPainter(&picture).fillRect(0, 0, 50, 60, Qt::blue);
    ASSERT_TRUE(picture.save(folder.filePath("two.png")));
    DrawingView view;
    IKWDocObjectManager *objects = view.doc->objectManager();
    const int index = objects->objectCount(1);
    ASSERT_TRUE(objects->addImage({ 200, 300 }, 1, folder.filePath("two.png"), 100, 60));
    const auto rect = [&] { return objects->objectRect(1, index).toRect(); };
    // Properties and crops go to the first child of the object, while rect() asks the object
    // itself.
    const auto change = [&](int property, const QVariant &value) {
        return objects->setObjectProperty(objects->firstChild(1, index), property, value);
    };
    const QRgb blue = 0xff0000ff, white = 0xffffffff;

    // A crop is given by two corners. The picture ends at x = 300, so one that starts at 400
    // misses it and is refused.
    EXPECT_FALSE(objects->addCoverRect(objects->firstChild(1, index), 400, 300, 450, 360));
    ASSERT_TRUE(objects->addCoverRect(objects->firstChild(1, index), 200, 300, 250, 360));
    EXPECT_EQ(rect(), QRect(200, 300, 50, 60));
    EXPECT_EQ(view.pixel(240, 330), blue);
    EXPECT_EQ(view.pixel(260, 330), white);
    // Turns about the centre (225, 330): 50 by 60 becomes 60 by 50, which begins at 225 - 30 = 195
    // and 330 - 25 = 305.
    EXPECT_TRUE(change(Rotation, 90));
    EXPECT_EQ(rect(), QRect(195, 305, 60, 50));
    EXPECT_EQ(view.pixel(250, 330), blue);
    EXPECT_EQ(view.pixel(225, 302), white);
    // Rotation adds to the present angle. Turned by 30 degrees, 60 by 50 needs a box of about 77
    // by 73; a rectangle taken from that box would stay too large after turning back.
    EXPECT_TRUE(change(Rotation, 30) && change(Rotation, -30));
    EXPECT_EQ(rect(), QRect(195, 305, 60, 50)) << "it has not grown";
    // The cropped half is stretched over the new bounds. Blue in two opposite corners shows that
    // neither mirroring nor scaling has brought back the red half.
    EXPECT_TRUE(objects->mirrorObject(1, index, 1) && change(Bounds, QRectF(100, 300, 200, 100)));
    for (QPoint place : { QPoint(103, 303), QPoint(297, 397) })
        EXPECT_EQ(view.pixel(place.x(), place.y()), blue);
    EXPECT_EQ(view.pixel(303, 350), white);
}

// Enter begins and ends what the mouse draws with its button down; arrows are its way.
TEST(Drawing, NeedsNoMouse)
{
    DrawingView view;
    view.showPage(1, 0);
    IKWDocObjectManager *objects = view.doc->objectManager();
    const int before = objects->objectCount(1);
    const auto press = [&](int key, int times = 1) {
        while (times--)
            QTest::keyClick(&view, Qt::Key(key));
    };
    // Drawing by keys starts at the mouse cursor, so that is placed first. An arrow moves by 10
    // pixels: 8 and 5 of them give 80 by 50, and no object exists before the second Enter.
    QCursor::setPos(view.viewport()->mapToGlobal(view.seenAt(200, 300)));
    view.setMouseMode(RectangleTool);
    press(Qt::Key_Return);
    press(Qt::Key_Right, 8);
    press(Qt::Key_Down, 5);
    EXPECT_EQ(objects->objectCount(1), before);
    press(Qt::Key_Return);
    ASSERT_EQ(objects->objectCount(1), before + 1);
    // Bounds the rectangle from both sides: it reaches at least from 202 to 278, but not as far as
    // 300.
    EXPECT_TRUE(objects->objectRect(1, before).contains(QRectF(202, 302, 76, 46)));
    EXPECT_FALSE(objects->objectRect(1, before).contains(QPointF(300, 300)));

    press(Qt::Key_Return);
    press(Qt::Key_Right, 3);
    press(Qt::Key_Escape);
    // An arrow after Escape must not take up the abandoned shape again.
    press(Qt::Key_Left);
    EXPECT_EQ(objects->objectCount(1), before + 1) << "given up";
}

TEST(PageMenu, OpensByItsKey)
{
    DrawingView view;
    QContextMenuEvent key(QContextMenuEvent::Keyboard, QPoint(5, 5));
    // The menu must open without blocking, since it is looked for after this call has returned.
    QApplication::sendEvent(&view, &key);
    const QWidget *menu = QApplication::activePopupWidget();
    ASSERT_TRUE(menu);
    EXPECT_TRUE(QRect(view.mapToGlobal({ 0, 0 }), view.size()).contains(menu->pos()));
    // An open popup takes mouse and keyboard input, so it must not outlive the test.
    QApplication::activePopupWidget()->close();
}

TEST(ScreenReader, HearsThePage)
{
    DrawingView view;
    // Name and text are those of the page being shown, so the view leaves page 1 before they are
    // asked for.
    view.gotoPage(2);
    QAccessibleInterface *heard = QAccessible::queryAccessibleInterface(&view);
    ASSERT_TRUE(heard && heard->textInterface());
    EXPECT_EQ(heard->text(QAccessible::Name), "第 2 页，共 2 页");
    const QString text = heard->textInterface()->text(0, heard->textInterface()->characterCount());
    EXPECT_TRUE(text.startsWith("first line of 2\nsecond line of 2")) << text.toStdString();
}

TEST(Ink, BecomesOneAnnotationWhenThePenRests)
{
    DrawingView view;
    view.showPage(2.5f, 90);
    view.setMouseMode(AnnotTool);
    // A click without a move is no stroke: even after the wait there is no annotation and no
    // change to the document.
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 300));
    QTest::qWait(1100);
    EXPECT_EQ(view.inkOn(1).size(), 0);
    EXPECT_FALSE(view.doc->isModified());

    // Two strokes in quick succession share one annotation. They cross at (240, 315), which is
    // also the centre expected below.
    drag(&view, view.seenAt(200, 300), view.seenAt(280, 330));
    drag(&view, view.seenAt(200, 330), view.seenAt(280, 300));
    EXPECT_EQ(view.inkOn(1).size(), 0) << "more may follow";
    // Runs the event loop while it waits, so that the rest after the last stroke can run out.
    QTRY_COMPARE(view.inkOn(1).size(), 1);
    const stAnnotProp ink = view.inkOn(1).first();
    EXPECT_EQ(ink.annotType, AnnotTablet);
    EXPECT_EQ(ink.creator, "张三");
    EXPECT_NEAR(ink.rect.center().x(), 240, 4);
    EXPECT_NEAR(ink.rect.center().y(), 315, 4);
}

TEST(Ink, CanBeSavedAtOnceAndKeepsTheColourItWasWrittenIn)
{
    DrawingView view;
    view.showPage(1, 0);
    view.setMouseMode(AnnotTool);
    view.write(view.seenAt(200, 300), view.seenAt(280, 360));
    // The document counts as modified while the stroke is still waiting to become an annotation.
    EXPECT_TRUE(view.doc->isModified());
    // The first stroke is still waiting. The new colour must not reach back to it, and strokes of
    // two colours do not share an annotation, hence two.
    view.style.color = Qt::blue;
    view.write(view.seenAt(200, 400), view.seenAt(280, 460));
    view.finishAnnotDrawing(); // before saving
    ASSERT_EQ(view.inkOn(1).size(), 2);
    // Looks at the middle of each stroke: 240 across, and 330 or 430 down.
    for (const auto &[y, color] : { std::make_pair(330, Qt::red), std::make_pair(430, Qt::blue) })
        EXPECT_EQ(view.pixel(240, y), QColor(color).rgb()) << y;
}

TEST(Ink, FollowsAQuickHandRoundCorners)
{
    DrawingView view;
    view.showPage(1, 0);
    view.setMouseMode(AnnotTool);
    view.style.linewidth = 6;
    const QPoint corners[] = { { 200, 300 }, { 260, 300 }, { 260, 360 }, { 200, 360 } };
    view.usePen(QEvent::TabletPress, view.seenAt(200, 300), 1);
    for (int i = 1; i < 5; ++i) // two places a side
        for (const int part : { 1, 2 }) {
            // The remainder closes the square: its fourth side runs back to (200, 300).
            const QPoint from = corners[i - 1], to = corners[i % 4], at = from + (to - from) * part / 2;
            view.usePen(QEvent::TabletMove, view.seenAt(at.x(), at.y()), 1);
        }
    view.usePen(QEvent::TabletRelease, view.seenAt(200, 300), 1);
    view.finishAnnotDrawing();
    // These places are two pixels inside the corners. A curve from (230, 300) to (260, 330) that
    // merely bent towards (260, 300) would pass through (252.5, 307.5), almost 8 pixels from (258,
    // 302).
    for (const QPoint corner : { QPoint(258, 302), QPoint(258, 358), QPoint(202, 358) })
        EXPECT_NE(view.pixel(corner.x(), corner.y()), 0xffffffff) << corner.x() << ' ' << corner.y();
}

TEST(Ink, ComesFromATabletAndIsKeptBeforeAnythingElseHappens)
{
    DrawingView view;
    view.showPage(1, 0);
    view.setMouseMode(AnnotTool);
    view.write(view.seenAt(200, 300), view.seenAt(280, 360));
    drag(&view, view.seenAt(200, 400), view.seenAt(280, 400)); // the hand that holds the pen
    view.finishAnnotDrawing();                                 // before saving
    ASSERT_EQ(view.inkOn(1).size(), 1);
    // The pen went down to 360 and the mouse drew at 400, so the lower edge tells which of them
    // was kept.
    EXPECT_LT(view.inkOn(1).first().rect.bottom(), 390);

    view.write(view.seenAt(200, 300), view.seenAt(280, 360));
    // Leaving the tool stores the waiting ink at once, without finishAnnotDrawing().
    view.setMouseMode(HandTool);
    EXPECT_EQ(view.inkOn(1).size(), 2);

    view.setMouseMode(AnnotTool);
    view.gotoPage(2);
    // Scrolls back so that the foot of page 1 and the head of page 2 can both be written on.
    view.verticalScrollBar()->setValue(view.verticalScrollBar()->value() - 300);
    view.write(view.seenAt(200, 1000), view.seenAt(280, 1060));
    // An annotation belongs to one page: writing on page 2 stores what waits on page 1, as its
    // third.
    view.write(view.seenAt(200, 100, 2), view.seenAt(280, 160, 2));
    EXPECT_EQ(view.inkOn(1).size(), 3);
    // This stroke lies between 200 and 210 and the one before it ends at 160, so a lower edge
    // above 190 shows that Escape took the right one.
    view.usePen(QEvent::TabletPress, view.seenAt(200, 200, 2), 1);
    view.usePen(QEvent::TabletMove, view.seenAt(250, 210, 2), 1);
    view.usePen(QEvent::TabletMove, view.seenAt(300, 200, 2), 1);
    QTest::keyClick(&view, Qt::Key_Escape); // gives up this stroke alone
    view.finishAnnotDrawing();
    ASSERT_EQ(view.inkOn(2).size(), 1);
    EXPECT_LT(view.inkOn(2).first().rect.bottom(), 190);
}

TEST(Ink, EndsWithItsDocumentInTheMiddleOfAStroke)
{
    DrawingView view;
    view.setMouseMode(AnnotTool);
    view.usePen(QEvent::TabletPress, view.seenAt(200, 300), 1);
    for (int i = 1; i < 5; ++i)
        view.usePen(QEvent::TabletMove, view.seenAt(200 + i * 20, 300), 1);
    // Taking the document away stores the unfinished stroke. The move, the release and the wait
    // that follow must not add a second annotation.
    view.setDocument(nullptr);
    view.usePen(QEvent::TabletMove, QPoint(300, 300), 1);
    view.usePen(QEvent::TabletRelease, QPoint(320, 300), 0);
    QTest::qWait(1100);
    // The annotation manager was fetched in the constructor, so it can still be asked although the
    // view has no document.
    EXPECT_EQ(view.inkOn(1).size(), 1);
}

TEST(Ink, IsWrittenByHosts)
{
    // Points are parted by semicolons and have three numbers each; an incomplete point or just two
    // points write nothing. The 30 of the last point is added to the left edge of 100 and gives
    // 130. A width of 200 for a source of 100 doubles it, which gives 160; a source width of 0
    // means no scaling.
    const struct {
        int width, sourceWidth;
        const char *points;
        double right; // px; 0: nothing is written
    } cases[] = { { 0, 0, "10,10,50;20,20,50;30,10,50", 130 },
        { 200, 100, "10,10,50;20,20,50;30,10,50", 160 }, { 200, 0, "10,10,50;20,20,50;30,10,50", 130 },
        { 0, 0, "10,10;20", 0 }, { 0, 0, "", 0 }, { 0, 0, "10,10,50;20,20,50", 0 } };
    for (const auto &one : cases) {
        DrawingView view;
        view.showPage(2.5f, 0); // the place does not depend on it
        const bool written = view.ink->insertHandWriting(
            1, 100, 200, one.width, 0, one.sourceWidth, 0, 4, one.points);
        EXPECT_EQ(written, one.right > 0) << one.points;
        ASSERT_EQ(view.inkOn(1).size(), one.right > 0) << one.points;
        if (one.right > 0) {
            // The rectangle of the annotation reaches about 11 pixels beyond the last point.
            EXPECT_NEAR(view.inkOn(1).first().rect.right(), one.right + 11, 2) << one.width;
        }
        // The document has two pages, so page 3 is refused.
        EXPECT_FALSE(view.ink->insertHandWriting(3, 0, 0, 0, 0, 0, 0, 4, "10,10,50;20,20,50;30,10,50"));
    }
}

TEST(TransparencyDialog, StepsByTensAndKeepsWhatIsNotTouched)
{
    // A value of -1 leaves that control alone. The opacity is 1 less the transparency in
    // hundredths.
    const auto opacity = [](int transparency, int moved, int chosen) {
        KWSetTransDialog dialog(nullptr, transparency);
        if (moved >= 0)
            dialog.findChild<QSlider *>()->setValue(moved);
        if (chosen >= 0)
            dialog.findChild<QComboBox *>()->setCurrentIndex(chosen);
        return dialog.opacity();
    };
    // 35 is no multiple of ten and is kept as long as nothing is moved. The slider turns 57 into
    // 50, and the entries of the list count in tens: 10 is fully transparent, 0 is opaque.
    EXPECT_FLOAT_EQ(opacity(35, -1, -1), 0.65f);
    EXPECT_FLOAT_EQ(opacity(0, 57, -1), 0.5f);
    EXPECT_FLOAT_EQ(opacity(0, -1, 10), 0);
    EXPECT_FLOAT_EQ(opacity(50, -1, 0), 1);
}
