// What the window of a PDF document answers to hosts, and what its ribbon holds.
#include "tests/reader/document_window.h"

#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "ui/window/KWFixedChildFrame.h"

// Drives document windows, PDF ones above all, the way a host does: a test opens a document in the
// fixture's window, calls commands by name through invoke or asks the view directly, and checks
// the answer or what the view and an exported picture then show. The documents are made on the
// spot, and two are altered as raw bytes to gain a signature field or a turned page. The rows of
// the large table run from top to bottom against one window and share its state: what one row
// selects, turns or scrolls to is what later rows read, so their order matters.
TEST_F(DocumentWindow, pdfWindowsAnswerTheirCommands)
{
    IKWFixedChildFrame *frame = openPages(12, "a.pdf");
    IKWDocOutline *chapter = frame->getDoc()->outlineManager()->root()->addDown("one");
    // The entry "two" lies one level down and leads to page 4, so GotoBookMark has to search below
    // the first level, and getCurPageNo then answers 4. No entry is called "three": that row
    // answers 0 and the page stays, as GotoNextPage shows by answering 5.
    ASSERT_TRUE(chapter && chapter->addDown("two") && chapter->child(0)->relocate(4, QPointF()));
    const QVariant none;
    // Angles are reduced to one turn: 450 is 360 and 90 more and reads back as 90, while 45 is no
    // quarter turn and leaves the 90 in place.
    const struct {
        const char *name;
        QVariantList args;
        QVariant answer;
    } cases[] = {
        { "SetSelectState", { 1 }, true },
        { "CursorState", {}, 1 },
        { "SetSelectState", { 13 }, true },
        { "CursorState", {}, 13 },
        { "SetSelectState", { 6 }, true }, // marks on text differ, though the mouse does the same
        { "SetSelectState", { 9 }, true },
        { "CursorState", {}, 9 },
        { "SetSelectState", {}, none },
        { "onMoveaction", {}, none },
        { "CursorState", {}, 0 },
        { "GotoBookMark", { "two" }, 1 },
        { "getCurPageNo", {}, 4 },
        { "GotoBookMark", { "three" }, 0 },
        { "GotoNextPage", {}, 5 },
        { "GotoPreviousPage", {}, 4 },
        { "GotoLastPage", {}, 12 },
        { "GotoFirstPage", {}, 1 },
        { "GotoNextScreen", {}, true },
        { "GotoPreviousScreen", {}, true },
        { "GetPageSize", { 1, 0 }, 794 },
        { "GetPageSize", { 1 }, none },
        { "SearchText", { "page 11" }, "11@" },
        { "SearchText", { "nowhere" }, "" },
        { "GetTextPosition", { 2, "page", false, 1, false }, "Page:2,X:" },
        { "ContentText", {}, "page 1page 2" },
        { "GetCoordinate", {}, "Rotation=0\nZoomValue=" },
        { "SetCoordinate", { "Rotation=0\nZoomValue=1\nCurrPageNo=3\nShowMode=0\nX=0\nY=0" }, true },
        { "SetCoordinate", { "X=0" }, false },
        { "getCurPageNo", {}, 3 },
        { "WebSetScrollBarPos", { 0, -1 }, true },
        { "setViewRotate", { 450 }, none },
        { "getViewRotate", {}, 90 },
        { "setViewRotate", { 45 }, none },
        { "getViewRotate", {}, 90 },
        { "EnableTools", { "ribb_btn_move;ribb_btn_select", 0 }, true },
        { "EnablePages", { "2", 0, "no" }, true },
        { "maskKeyWord", { "page 9", 2 }, true },
        { "maskKeyWord", { "page 9", 1 }, false },
        { "SignatureItem", { -1 },
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<Signature_PDF>\n</Signature_PDF>\n" },
        { "SignatureItem", {}, none },
        { "GetDocSignsCount", {}, 0 },
        { "ShowSignDlg", { 3 }, false },
        { "AuthSignature", { 1, "", "" }, none },
        { "CreateSignature", {}, none },
        { "CreateSignatureByImage", { 1 }, none },
        { "CreateStraddleSignature", { 1 }, none },
        { "SeriesSignature", { 1 }, none },
        { "DeleteSignature", { 1 }, none },
        { "WebPrint", { 1 }, none },
        { "PrintOut", { 1 }, none },
        { "AddWaterMark", { 1, 2, "draft", 50, 20, 45, false, 0, 0, "", "#ff0000", 0, 1.0 }, true },
        { "AddWaterMark", { 1, 2, "draft" }, none },
        { "PrintWaterMark", { "copy", "宋体", 20, 255, 0, 0, 45 }, true },
        { "ribbonControlAction", { "compareofd" }, false },
        { "selectRibbinPage", { "tab_stamp" }, none },
    };
    for (const auto &test : cases) {
        const QVariant answer = frame->invoke(test.name, test.args);
        // Comparing QVariants may convert between types, so true could pass for 1. The check of
        // the types also tells a command that answers nothing, an invalid QVariant, from one that
        // answers false or 0.
        EXPECT_EQ(answer.userType(), test.answer.userType()) << test.name;
        // An empty expected text goes to the exact comparison instead, because every string starts
        // with an empty one and the row that searches "nowhere" would prove nothing.
        if (answer.userType() == QMetaType::QString && !test.answer.toString().isEmpty()) // its beginning
            EXPECT_TRUE(answer.toString().startsWith(test.answer.toString()))
                << test.name << " answered " << answer.toString().toStdString();
        else
            EXPECT_EQ(answer, test.answer) << test.name;
    }
    // These are about packages.
    for (const char *name : { "getUILoad", "insertHandWriting", "SelectedBookMarkName", "SetPostilPenWidth",
             "GetBookMarks", "SetDisplaySignName", "antiFake", "appendFileInOfd" })
        EXPECT_FALSE(static_cast<KWFixedChildFrame *>(frame)->hasCommand(name)) << name;
}

TEST_F(DocumentWindow, hostsHearOfSignaturesWithoutASeal)
{
    QByteArray file = pdfOf({ "one" });
    file.replace("/Type/Catalog", "/Type/Catalog/AcroForm<</Fields[90 0 R]>>");
    // Object 90 is the field that the catalog now names, and its value is object 91, the
    // signature. The ranges cover bytes 0 to 8 and 20 to 28 only, and one byte of contents cannot
    // hold a PKCS#7 message, so verification has to fail while the item is still listed.
    file.insert(file.indexOf("1 0 obj"),
        "90 0 obj\n<</FT/Sig/T(a)/V 91 0 R>>\nendobj\n91 0 obj\n<</Type/Sig/Filter/Adobe.PPKLite"
        "/SubFilter/adbe.pkcs7.detached/ByteRange[0 9 20 9]/Contents<00>>>\nendobj\n");
    const QString items = open(write("a.pdf", file))->invoke("SignatureItem", { -1 }).toString();
    EXPECT_EQ(items.count("<SignatureVerify>False"), 1) << items.toStdString();
}

TEST_F(DocumentWindow, aPageFitsItsWindowAlsoBesideWiderOnes)
{
    QByteArray file = pdfOf({ "one", "two" });
    // Only the page whose contents are object 7 is turned, which makes the two pages differ in
    // width.
    file.replace("/Contents 7 0 R", "/Rotate 90/Contents 7 0 R");
    IKWFixedChildFrame *frame = open(write("a.pdf", file));
    frame->getView()->setZoomMode(1);
    for (const int width : { 900, 1300 }) {
        window->resize(width, 700);
        // The resize has to reach the view before the page's place is measured.
        QCoreApplication::processEvents();
        const int left = qRound(frame->getView()->pagePointToViewport(1, QPointF()).x());
        EXPECT_TRUE(left >= 0 && left < 20) << left << " at " << width;
    }
}

TEST_F(DocumentWindow, hostsMaskWhatTheyName)
{
    for (const char *name : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = openPages(1, name);
        // The file is asked for as x.png, but the picture of the first page is read from
        // 000001.png.
        const auto corner = [=] {
            EXPECT_TRUE(frame->invoke("exportFile", { folder.filePath("x.png"), 0, 72, "all", 0 }).toBool());
            return QImage(folder.filePath("000001.png")).pixel(5, 5);
        };
        // The corner must show the page's colour first, or the white found after masking would
        // prove nothing.
        EXPECT_EQ(corner(), pageColor(1));
        EXPECT_TRUE(frame->invoke("maskKeyWord", { "page", 3 }).toBool());
        EXPECT_EQ(corner(), 0xffffffff) << name;
    }
}
