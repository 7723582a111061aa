// Changing a picture where it lies, with the mouse.
#include <QLabel>

#include "document/IKWDocObjectManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/ui/view.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/KWPictureEditor.h"

namespace {

// Shows a one-page OFD with the edit scene laid over it and the picture already added, so a test
// can go straight to the mouse. Positions are given in page pixels and turned into screen points
// by seenAt and handle, which lets the same numbers serve any zoom and rotation.
class PictureView : public View { // a picture of 100 x 60 px at (200, 300)
public:
    // The count of objects is read before the picture is added, so it is the index that the
    // picture then gets. The members depend on their order of declaration: editor takes scene, and
    // index asks objects.
    explicit PictureView(float zoom = 1, int rotation = 0)
        : View(ofdOf(pages(1)), "ofd")
        , scene(new KWFixedDocEditScene(this))
        , editor(new KWPictureEditor(scene))
        , objects(doc->objectManager())
        , index(objects->objectCount(1))
    {
        addLayer(scene);
        // The folder goes away with its file at the end of the constructor, so the picture has to
        // be added before that.
        QTemporaryDir folder;
        QImage picture(100, 60, QImage::Format_RGB32);
        picture.fill(Qt::blue);
        picture.save(folder.filePath("blue.png"));
        objects->addImage({ 200, 300 }, 1, folder.filePath("blue.png"), 100, 60);
        // Adding the picture counts as a change. The mark is cleared here so that isModified()
        // later speaks of the mouse alone.
        doc->changeDocStatus(false);
        setZoomMode(FreeZoom);
        doc->setScale(zoom);
        doc->setRotate(rotation);
        // (250, 330) is the middle of the picture: 200 + 100 / 2 and 300 + 60 / 2.
        const QPoint corner = pagePointToPixels(1, { 250, 330 }).toPoint();
        // Scrolls so that the middle stands 400 px from the left and 300 px from the top. Where it
        // lies nearer to the page's edge the scroll stays at 0: a corner.x() of 250 would give
        // -150.
        gotoPage(1, qMax(0, corner.x() - 400), qMax(0, corner.y() - 300));
        setMouseMode(EditObjectTool);
    }

    // For points given in page pixels; the result is where the mouse has to go at the present
    // zoom, rotation and scroll.
    QPoint seenAt(double x, double y) { return pagePointToViewport(1, { x, y }).toPoint(); }
    // In page pixels, read anew from the document at each call and rounded to whole ones.
    QRect rect() { return objects->objectRect(1, index).toRect(); }
    // At the middle of an edge or at a corner of the frame on the screen: -1, 0 or 1 for each way.
    QPoint handle(int x, int y)
    {
        // The frame is taken as it stands on the screen, so on a turned page (0, -1) is still the
        // upper edge. For a frame of 100 x 60 on the screen, (1, 0) lies 50 px to the right of the
        // middle and (1, 1) another 30 px down.
        const QRectF frame = scene->toViewport(1, objects->objectRect(1, index));
        return (frame.center() + QPointF(frame.width() * x, frame.height() * y) / 2).toPoint();
    }
    // The leading colons reach the free function; a plain drag would find this method itself,
    // which takes two arguments.
    void drag(QPoint from, QPoint to) { ::drag(this, from, to); }

    KWFixedDocEditScene *scene;
    KWPictureEditor *editor;
    IKWDocObjectManager *objects;
    int index;
};

// Mouse points are whole screen pixels, so a way there and back through zoom and rotation loses a
// little.
bool near(const QRect &one, const QRect &other)
{
    // Each of the two corners may be off by 3 px, x and y added up: a shift of (2, 1) passes, one
    // of (2, 2) does not.
    return (one.topLeft() - other.topLeft()).manhattanLength() <= 3
        && (one.bottomRight() - other.bottomRight()).manhattanLength() <= 3;
}

} // namespace

TEST(PictureFrame, MovesAndStretchesUnderTheMouseHoweverThePageIsShown)
{
    const struct {
        float zoom;
        int rotation;
    } cases[] = { { 1, 0 }, { 2.5f, 90 }, { 1, 180 } };
    // A new view for each case, so the picture starts from (200, 300) again.
    for (const auto &shown : cases) {
        PictureView view(shown.zoom, shown.rotation);
        // The mouse goes 30 to the right and 20 up in page pixels, so the corner comes from (200,
        // 300) to (230, 280).
        view.drag(view.seenAt(230, 320), view.seenAt(260, 300));
        EXPECT_TRUE(near(view.rect(), QRect(230, 280, 100, 60))) << shown.rotation;
        // After the move the lower right corner is at 230 + 100, 280 + 60. Pulling it by 50 and 30
        // makes 150 x 90 and leaves the upper left corner in place.
        view.drag(view.seenAt(330, 340), view.seenAt(380, 370)); // the corner
        EXPECT_TRUE(near(view.rect(), QRect(230, 280, 150, 90))) << shown.rotation;
        EXPECT_TRUE(view.doc->isModified());
    }
}

TEST(PictureFrame, NeverSkewsASlantedPicture)
{
    using namespace ObjectProperty;
    PictureView view;
    // This goes to the object manager directly and not through the scene, so the tool is put away
    // and taken up again afterwards.
    view.objects->setObjectProperty(view.objects->firstChild(1, view.index), Rotation, 30);
    view.setMouseMode(HandTool);
    view.setMouseMode(EditObjectTool);
    const QSize before = view.rect().size();
    // Pulling one edge alone would need different factors for the two directions, which a picture
    // at 30 degrees cannot take without being skewed. At this place the drag therefore moves it
    // and keeps its size.
    view.drag(view.handle(1, 0), view.handle(1, 0) + QPoint(60, 0));
    EXPECT_EQ(view.rect().size(), before) << "it was moved";
    // The handle is worked out anew, since the drag before has moved the frame. Pulling the corner
    // by the whole width and height doubles both, and one factor for both directions leaves the
    // angle at 30.
    view.drag(view.handle(1, 1), view.handle(1, 1) + QPoint(before.width(), before.height()));
    EXPECT_NEAR(view.rect().width(), 2 * before.width(), 3);
    EXPECT_NEAR(view.rect().height(), 2 * before.height(), 3);
    EXPECT_EQ(view.objects->objectProperty(view.objects->firstChild(1, view.index), Rotation).toInt(), 30);
}

TEST(PictureFrame, StretchesShapesAsWell)
{
    PictureView view;
    // As with the picture, the count before adding is the index of the new shape.
    const int shape = view.objects->objectCount(1);
    ASSERT_GT(view.objects->addShape({ { 400, 300 }, { 500, 350 } }, 1, RectangleTool), 0);
    const QRect before = view.objects->objectRect(1, shape).toRect();
    // Not bottomRight(), which in a QRect lies one pixel short: for 100 x 50 at (400, 300) it is
    // (499, 349).
    const QPoint corner = before.topLeft() + QPoint(before.width(), before.height());
    view.drag(view.seenAt(corner.x(), corner.y()),
        view.seenAt(corner.x() + before.width(), corner.y() + before.height()));
    EXPECT_TRUE(
        near(view.objects->objectRect(1, shape).toRect(), QRect(before.topLeft(), before.size() * 2)));
}

TEST(PictureFrame, StaysOverThePageAndChangesNothingWithoutADrag)
{
    PictureView view;
    // A press and release at one spot must leave the picture as it is.
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(230, 320));
    QTest::mousePress(view.viewport(), Qt::LeftButton, {}, view.seenAt(230, 320));
    // Built by hand to say that the left button is held during the move: no button caused the
    // event, but the left one is down.
    QMouseEvent move(QEvent::MouseMove, view.seenAt(400, 400), Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(view.viewport(), &move);
    // Escape comes while the button is still down and gives up the drag; the release that follows
    // must not carry it out after all.
    QTest::keyClick(&view, Qt::Key_Escape);
    QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, view.seenAt(400, 400));
    // Compared without tolerance, since nothing may have been written.
    EXPECT_EQ(view.rect(), QRect(200, 300, 100, 60));
    EXPECT_FALSE(view.doc->isModified());
    // The mouse goes 630 px to the left, which would put the edge at -430. The move stops at -95,
    // so 5 of the 100 px stay on the page to take hold of.
    view.drag(view.seenAt(230, 320), view.seenAt(-400, 320));
    EXPECT_TRUE(near(view.rect(), QRect(-95, 300, 100, 60)));
}

// Text shows through a pale picture, and below one that was sent there.
TEST(PictureFrame, IsMeantWhereItHidesTheText)
{
    // movesPicture tells whom the drag takes where both lie under the mouse: the picture when it
    // hides the text, else not the picture.
    const struct {
        QColor colour;
        bool sentBack, movesPicture;
    } cases[] = { { Qt::blue, false, true }, { QColor(0, 0, 255, 100), false, false },
        { Qt::blue, true, false } };
    for (const auto &shown : cases) {
        PictureView view;
        const QPoint place = view.doc->textManager()->getText(1).at(0).rect.center().toPoint();
        QTemporaryDir folder;
        // With an alpha channel, or the pale colour would be saved as a full one.
        QImage picture(200, 200, QImage::Format_ARGB32);
        picture.fill(shown.colour);
        picture.save(folder.filePath("cover.png"));
        // The cover starts 50 px left of and above the middle of the text, so the mouse meets it
        // well inside and away from its corners and edges.
        ASSERT_TRUE(
            view.objects->addImage(place - QPoint(50, 50), 1, folder.filePath("cover.png"), 200, 200));
        view.setMouseMode(HandTool);
        // Looked up anew by its width of 200, because a change of stacking may change the index.
        // The picture of PictureView is 100 wide and is not mistaken for it.
        const auto cover = [&] {
            for (const stPageObject &object : view.objects->pageObjects(1))
                if (object.rect.toRect().width() == 200)
                    return object;
            return stPageObject();
        };
        // Each pass sends the cover one step down. It takes two, as the picture of PictureView was
        // added after the text and before the cover.
        for (int steps = 0; shown.sentBack && steps < 2; ++steps)
            view.objects->setObjectProperty(
                view.objects->firstChild(1, cover().index), ObjectProperty::Stacking, 1);
        view.setMouseMode(EditObjectTool);
        const QRectF before = cover().rect;
        view.drag(view.seenAt(place.x(), place.y()), view.seenAt(place.x() + 60, place.y() + 40));
        EXPECT_EQ(cover().rect != before, shown.movesPicture) << shown.colour.alpha() << shown.sentBack;
        EXPECT_TRUE(view.doc->isModified());
    }
}

TEST(PictureFrame, AFilledShapeHidesTextToo)
{
    // Tells whether a drag at the middle of the text moves the text. The path follows the text in
    // the page, so it is drawn over it, and its box of 100 x 40 at (40, 40) encloses the text's 40
    // x 10 at (50, 50).
    const auto movesText = [](const QByteArray &fill) {
        View view(ofdOfObjects("<ofd:TextObject ID=\"10\" Boundary=\"50 50 40 10\" Font=\"2\" Size=\"8\">"
                               "<ofd:TextCode X=\"0\" Y=\"8\">secret</ofd:TextCode></ofd:TextObject>"
                               "<ofd:PathObject ID=\"11\" Boundary=\"40 40 100 40\" Fill=\"true\">"
                      + fill
                      + "<ofd:AbbreviatedData>M 0 0 L 100 0 L 100 40 L 0 40 C</ofd:AbbreviatedData>"
                        "</ofd:PathObject>"),
            "ofd");
        view.addLayer(new KWFixedDocEditScene(&view));
        view.setMouseMode(EditObjectTool);
        // The text is the object of type 0; without one the result is an empty rectangle.
        const auto placeOfText = [&] {
            for (const stPageObject &object : view.doc->objectManager()->pageObjects(1))
                if (object.type == 0)
                    return object.rect;
            return QRectF();
        };
        const QRectF before = placeOfText();
        const QPoint place = view.pagePointToViewport(1, before.center()).toPoint();
        drag(&view, place, place + QPoint(50, 30));
        // Something was moved in either case, so an unmoved text means that the shape was taken.
        EXPECT_TRUE(view.doc->isModified());
        return placeOfText() != before;
    };
    // A colour without Alpha covers fully; with 80 of 255 the text is still seen and is taken.
    EXPECT_FALSE(movesText("<ofd:FillColor Value=\"255 255 255\"/>"));
    EXPECT_TRUE(movesText("<ofd:FillColor Value=\"255 255 0\" Alpha=\"80\"/>")) << "it is seen";
}

TEST(PictureFrame, TurnsAndCrops)
{
    using namespace ObjectProperty;
    PictureView view(1, 90);
    // Both points are read before the turn, which changes the frame.
    const QPoint centre = view.handle(0, 0), top = view.handle(0, -1);
    // From above the middle to the right of it is a quarter turn clockwise.
    view.drag(top, centre + QPoint(60, 0)); // to the right of the screen
    EXPECT_EQ(view.objects->objectProperty(view.objects->firstChild(1, view.index), Rotation).toInt(), 90);
    // The middle stays at (250, 330) while width and height change places: 250 - 60 / 2 = 220 and
    // 330 - 100 / 2 = 280.
    EXPECT_TRUE(near(view.rect(), QRect(220, 280, 60, 100)));

    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, centre);
    ASSERT_EQ(view.scene->openEditor(), view.editor);
    view.editor->setCropping(true);
    // In cropping mode the drag marks what is kept, here 40 x 40 inside the picture. The mode ends
    // with this one drag.
    view.drag(view.seenAt(230, 290), view.seenAt(270, 330));
    EXPECT_TRUE(near(view.rect(), QRect(230, 290, 40, 40)));
    EXPECT_FALSE(view.editor->isCropping());
    EXPECT_EQ(view.scene->openEditor(), view.editor) << "more may follow";
    view.setMouseMode(HandTool);
    EXPECT_FALSE(view.scene->openEditor());
}

TEST(PictureFrame, ACropToNothingLeavesThePictureAsItWas)
{
    // Notes whether a paint event came by and lets each event through to the widget.
    struct Watch : QObject {
        bool painted = false;
        bool eventFilter(QObject *, QEvent *event) override
        {
            painted = painted || event->type() == QEvent::Paint;
            return false;
        }
    } watch;
    PictureView view;
    view.show();
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(230, 320));
    view.editor->setCropping(true);
    // The two points share their x, so the marked area is 30 high and has no width.
    const QPoint from = view.seenAt(250, 310), to = view.seenAt(250, 340);
    QTest::mousePress(view.viewport(), Qt::LeftButton, {}, from);
    QMouseEvent move(QEvent::MouseMove, to, Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(view.viewport(), &move);
    // Lets the painting caused by the press and the move run its course before the watch begins,
    // or it would pass for the painting after the release.
    QTest::qWait(50);
    view.viewport()->installEventFilter(&watch);
    QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, to);
    QTest::qWait(50);
    EXPECT_TRUE(watch.painted) << "what is cut off stays dark";
    EXPECT_TRUE(near(view.rect(), QRect(200, 300, 100, 60)));
}

TEST(PictureFrame, EscapeTakesBackOneStepAfterTheOther)
{
    using namespace ObjectProperty;
    PictureView view;
    // Kept to show at the end that undoing each step brings back the very same content.
    const QByteArray before = view.doc->urlContent();
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(230, 320));
    ASSERT_EQ(view.scene->openEditor(), view.editor);
    view.drag(view.seenAt(230, 320), view.seenAt(260, 360));
    // With the drag before them these make three steps on the open picture: move, turn, opacity.
    // They go through the scene, so that Escape can take them back.
    for (const auto &change : { std::make_pair(Rotation, 90.0), { Opacity, 0.5 } })
        EXPECT_TRUE(view.scene->change(1, [&](IKWDocObjectManager *objects) {
            return objects->setObjectProperty(
                objects->firstChild(1, view.index), change.first, change.second);
        }));
    const auto escape = [&] { QTest::keyClick(&view, Qt::Key_Escape); };
    const auto property = [&](int which) {
        return view.objects->objectProperty(view.objects->firstChild(1, view.index), which).toDouble();
    };
    // The last step goes first: the opacity is 1 again while the turn stays.
    escape();
    EXPECT_EQ(property(Opacity), 1);
    EXPECT_EQ(property(Rotation), 90);
    escape();
    EXPECT_EQ(property(Rotation), 0);
    // The turn is undone but the move is not: 200 + 30 and 300 + 40.
    EXPECT_TRUE(near(view.rect(), QRect(230, 340, 100, 60)));
    EXPECT_TRUE(view.doc->isModified());
    escape();
    EXPECT_EQ(view.rect(), QRect(200, 300, 100, 60));
    EXPECT_TRUE(view.scene->openEditor());
    // No step is left, so this Escape closes the editor; the tool stays until the next one.
    escape();
    EXPECT_FALSE(view.scene->openEditor());
    EXPECT_FALSE(view.doc->isModified());
    EXPECT_EQ(view.doc->urlContent(), before);
    EXPECT_EQ(view.mouseMode(), EditObjectTool);
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_EQ(view.mouseMode(), HandTool);
}

TEST(PictureFrame, StaysOpenWhenItsDocumentIsSaved)
{
    PictureView view;
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(230, 320));
    view.drag(view.seenAt(230, 320), view.seenAt(260, 20)); // above the text
    // The first call gives back a callable, which is run at once. After both the editor has to be
    // open on the picture as before.
    view.finishAnnotDrawing()();
    ASSERT_EQ(view.scene->openEditor(), view.editor);
    EXPECT_EQ(view.objects->objectType(1, view.scene->editIndex()), 1);
    QTest::keyClick(&view, Qt::Key_Escape);
    // The move before the save, by 30 and -300, is no longer a step that Escape takes back.
    EXPECT_TRUE(near(view.objects->objectRect(1, view.index).toRect(), QRect(230, 0, 100, 60)))
        << "what was saved stays";
}

TEST(PictureFrame, TellsWhenTheDocumentTakesNoChange)
{
    PictureView view;
    const auto isTold = [&] { return view.findChild<QLabel *>("statusTip") != nullptr; };
    const auto mirror = [&](int index) {
        // change() passes on whether the given function succeeded.
        return view.scene->change(
            1, [=](IKWDocObjectManager *objects) { return objects->mirrorObject(1, index, 0); });
    };
    EXPECT_TRUE(mirror(view.index));
    // Checked before the failure too, or a tip that was there from the start would go unnoticed.
    EXPECT_FALSE(isTold());
    // The picture was added last, so the index after it is past the end.
    EXPECT_FALSE(mirror(view.index + 1)) << "there is no such object";
    EXPECT_TRUE(isTold());
}
