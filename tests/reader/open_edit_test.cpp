// Objects of a page that are being changed in the real window, and what else happens meanwhile.
#include <QGraphicsView>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocObjectManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/reader/document_window.h"
#include "ui/frame/EditGate.h"
#include "ui/widgets/Attendance.h"

// Text is typed into page 1 through the real ribbon and mouse, and pictures are made in the
// temporary folder. The editor stays open after type(), so a test can let something else touch the
// document meanwhile.
class OpenEdit : public DocumentWindow {
protected:
    // The first graphics view below the page view that can take the focus counts as the text
    // editor. Null means that nothing is being typed, which tests use as proof that the editor has
    // closed.
    QGraphicsView *editor(IKWFixedChildFrame *frame)
    {
        for (auto *view : frame->getView()->findChildren<QGraphicsView *>())
            if (view->focusPolicy() != Qt::NoFocus)
                return view;
        return nullptr;
    }
    QPoint place(IKWFixedChildFrame *frame, QPointF px)
    {
        return frame->getView()->pagePointToViewport(1, px).toPoint();
    }
    // Needs text on page 1, as it double-clicks the middle of the first piece. ASSERT_TRUE leaves
    // only this helper, so the test itself runs on when no editor came.
    void type(IKWFixedChildFrame *frame, const QString &text)
    {
        click(frame, "ribb_edit_edittxt");
        const QPointF letter = frame->getDoc()->textManager()->getText(1).first().rect.center();
        QTest::mouseDClick(frame->getView()->viewport(), Qt::LeftButton, {}, place(frame, letter));
        ASSERT_TRUE(editor(frame));
        QTest::keyClick(editor(frame), Qt::Key_End);
        QTest::keyClicks(editor(frame), text);
    }
    QString text(IKWFixedChildFrame *frame) { return frame->invoke("ContentText", {}).toString().trimmed(); }
    QString picture(const char *name)
    {
        QImage image(120, 60, QImage::Format_RGB32);
        image.fill(Qt::blue);
        EXPECT_TRUE(image.save(folder.filePath(name)));
        return folder.filePath(name);
    }
    QString photo() // that says of itself: held upright, turn it to the right
    {
        QFile file(picture("a.jpg"));
        EXPECT_TRUE(file.open(QIODevice::ReadWrite));
        QByteArray bytes = file.readAll();
        // Offset 2 lies behind the two-byte marker that begins a JPEG file, where further segments
        // may follow. The new content is longer than the old, so writing it from position 0 leaves
        // no old bytes at the end.
        bytes.insert(2,
            QByteArray::fromHex("ffe1002245786966000049492a0008000000010012010300010000000600000000000000"));
        file.seek(0);
        file.write(bytes);
        return file.fileName();
    }
};

TEST_F(OpenEdit, HostsWriteInkAndPlacePicturesWithoutAQuestion)
{
    IKWFixedChildFrame *frame = openPages(1);
    // The calls below come from the host and must still succeed on a document that is read-only
    // for its user.
    frame->invoke("setDocumentReadOnly", { "true" }); // for the user
    const auto inkCount = [=] {
        frame->getDoc()->annotManager()->loadAllAnnot();
        return frame->getDoc()->annotManager()->annotCount();
    };
    const auto write = [=](int page, const char *points) {
        return frame->invoke("insertHandWriting", { page, 99, 99, 0, 0, 0, 0, 4, points });
    };
    const int before = inkCount();
    // Refused are a list whose second point has a single number, and page 7 of a document with one
    // page. Neither may leave an annotation behind.
    EXPECT_EQ(write(1, "10,10;20"), false);
    EXPECT_EQ(write(7, "10,10,50;20,20,50;30,10,50"), false);
    EXPECT_EQ(inkCount(), before);
    EXPECT_EQ(write(1, "10,10,50;20,20,50;30,10,50"), true);
    EXPECT_EQ(inkCount(), before + 1);

    const auto place = [=](int page, const QString &path) {
        return frame->invoke("InsertImageExt", { page, 10, 10, 200, 0, path, true, 1.0, 0 });
    };
    EXPECT_EQ(place(1, folder.filePath("missing.png")), false);
    QFile drawing(folder.filePath("a.svg"));
    ASSERT_TRUE(drawing.open(QIODevice::WriteOnly) && drawing.write("<svg/>"));
    // Closing flushes the file, so the refusal is about its kind and not about an empty file.
    drawing.close();
    EXPECT_EQ(place(1, drawing.fileName()), false);
    EXPECT_TRUE(lastUnheard(window.get()).contains("只支持 PNG"));
    EXPECT_EQ(place(1, picture("a.png")), true);
}

// Pages and objects get other numbers, so what is typed goes into the document before.
TEST_F(OpenEdit, IsKeptBeforeOthersChangeTheDocument)
{
    IKWFixedChildFrame *frame = openPages(3);
    type(frame, "!");
    // The open editor has to be gone after this call and its "!" stored on page 1. That page then
    // moves to the end and takes the "!" along.
    ASSERT_TRUE(mayEdit(window.get(), frame->getDoc()));
    EXPECT_FALSE(editor(frame));
    EXPECT_TRUE(frame->getDoc()->movePage(1, 3));
    EXPECT_EQ(text(frame), "page 2page 3page 1!");
}

TEST_F(OpenEdit, APhotoStandsUprightAgain)
{
    IKWFixedChildFrame *frame = openPages(1);
    IKWDocObjectManager *objects = frame->getDoc()->objectManager();
    using namespace ObjectProperty;
    ASSERT_TRUE(objects->addImage({ 200, 300 }, 1, photo(), 60, 120));
    // The middle of the picture: 200 + 60 / 2 and 300 + 120 / 2. The file is 120 wide and 60 high,
    // so a quarter turn fits it into the upright frame.
    auto *placed = objects->objectAt(1, 230, 360);
    ASSERT_TRUE(placed);
    EXPECT_EQ(objects->objectProperty(placed, Rotation).toInt(), 90);
    EXPECT_EQ(objects->objectProperty(placed, Upright).toInt(), 90);
}
