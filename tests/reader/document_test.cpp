// The windows of documents, with the real plug-ins and documents.
#include <memory>

#include <QFileDialog>
#include <QApplication>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QProcess>
#include <QPushButton>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>
#include <QTextEdit>
#include <QTimer>
#include <QTreeWidget>
#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/IKWSetting.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocComplianceCheck_Ofd.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/reader/document_window.h"
#include "tests/reader/http_server.h"
#include "ui/frame/DocumentAddress.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWAbstractFrame.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWFramesManager.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/KWConvertDlg.h"
#include "ui/panel/KWDocPropDecrypt.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/ribbon/KWRibbonMenu.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/view/KWFindDialog.h"
#include "ui/view/KWTextFeature.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWListWidget.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/window/KWFixedChildFrame.h"

// Takes whole documents through the main window: opening, commands, search, saving, closing,
// export, ribbon, keys and panels. A test writes files into the fixture's folder, acts as a host
// through invoke or as a user through clicks and keys, and then looks at the document, the window
// or the files. Answers are laid ready by answerNext before the step that asks, and answersCame
// takes the total of the whole test so far. Tabs may close after closeTab has returned, so such
// frames are held in a QPointer and checked with goes.
TEST_F(DocumentWindow, eachPluginOpensItsOwnKinds)
{
    IKWFixedChildFrame *ofd = openPages(3, "a.ofd"), *pdf = openPages(2, "b.pdf");
    EXPECT_STREQ(ofd->metaObject()->className(), "OfdChildFrame");
    EXPECT_STREQ(pdf->metaObject()->className(), "PdfChildFrame");
    EXPECT_EQ(pdf->infoText(0), "b.pdf");
    EXPECT_EQ(window->windowTitle(), "b.pdf");
    EXPECT_EQ(kwGlobal()->recentFileManager()->recentFiles().first().path, folder.filePath("b.pdf"));
    for (const stFrameInfo &info : window->framesManager()->frames(window.get())) {
        EXPECT_EQ(info.version, "1.0");
        // Each kind is offered the document of the other and then none at all, and must give back
        // no frame both times.
        const bool forPdf = info.frame->supportedSuffixes().contains("pdf");
        EXPECT_FALSE(info.frame->createChildFrame(forPdf ? ofd->getDoc() : pdf->getDoc(), false));
        EXPECT_FALSE(info.frame->createChildFrame(nullptr, false));
    }
    EXPECT_EQ(window->titleBar()->navigationBar()->count(), 3);
}

TEST_F(DocumentWindow, severalFilesAreChosenAtOnce)
{
    const QStringList files{ write("a.ofd", ofdOf({ "a" })), write("b.pdf", pdfOf({ "b" })) };
    // The file dialog is modal and holds up openFiles until it closes, so the timer does its work
    // from within the dialog's own event loop.
    QTimer::singleShot(0, [&files] {
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        // Several names go into the field quoted and with spaces between, as in "/x/a.ofd"
        // "/x/b.pdf".
        dialog->findChild<QLineEdit *>("fileNameEdit")->setText('"' + files.join("\" \"") + '"');
        // accept is protected in QFileDialog, so it is called by name through the meta-object.
        QMetaObject::invokeMethod(dialog, "accept");
    });
    // An empty name among the files makes the window ask for them.
    window->openFiles({ QString() });
    EXPECT_TRUE(window->findChildFrame(files[0]) && window->findChildFrame(files[1]));
}

TEST_F(DocumentWindow, aRecentFileThatIsGoneMayLeaveTheList)
{
    const auto first = [] { return kwGlobal()->recentFileManager()->recentFiles().first().path; };
    openPages(1, "a.ofd");
    // Closed at once, but opened last, so it heads the list of recent files.
    openPages(1, "b.ofd")->closeTab();
    const QString gone = folder.filePath("b.ofd");
    ASSERT_TRUE(QFile::remove(gone) && first() == gone);
    auto *menu = window->currentChildFrame()->findChild<KWRibbonMenu *>();
    ASSERT_TRUE(menu);
    answerNext("YesBtn");
    // Emits what a click on the entry would. The file is gone, the question is answered with yes,
    // and the entry before it moves to the top.
    emit menu->recentFileClicked(menu->findChild<QListWidget *>("ribb_menu_recentFile"), gone);
    EXPECT_EQ(first(), folder.filePath("a.ofd"));
}

TEST_F(DocumentWindow, namesWithMarksAreNamesAndOnlyADocumentQueryIsCutOff)
{
    // In an address, # would begin a fragment, ? a query, and %41 would stand for A; in a file
    // name they must all stay as they are.
    IKWFixedChildFrame *frame = openPages(1, "a#b?c=%41.ofd");
    EXPECT_EQ(frame->infoText(2), "a#b?c=%41.ofd");
    EXPECT_EQ(frame->GetFilePath(), folder.filePath("a#b?c=%41.ofd"));
    EXPECT_EQ(withoutDocQuery("/x/a.ofd?docIndex=0&docVersion=3"), "/x/a.ofd");
    // The index counts from 0 and is shown from 1, so docIndex=0 reads as document 1, while the
    // version 3 is shown as it is.
    EXPECT_EQ(docSuffixText("/x/a.ofd?docIndex=0&docVersion=3"), "(文档:1)(版本:3)");
    // What is not about the document within the file stays, since the server needs its fileID to
    // find anything.
    EXPECT_EQ(withoutDocQuery("http://h/f?fileID=7&docIndex=1"), "http://h/f?fileID=7");
    EXPECT_EQ(docSuffixText("/x/a?b.ofd"), "");
    EXPECT_EQ(frame->infoText(5), "");
}

TEST_F(DocumentWindow, commandsAnswerByTheirTable)
{
    IKWFixedChildFrame *frame = openPages(3);
    const QVariant none;
    // The rows run in this order on one document, and many build on the state that earlier ones
    // left. Turning by 450 gives 90, as 450 - 360 = 90, and 45 is no quarter turn and changes
    // nothing. The size 794 by 1123 is A4 in pixels at 96 dpi: 210 / 25.4 * 96 = 793.7.
    const struct {
        const char *name;
        QVariantList args;
        QVariant answer;
    } cases[] = {
        { "isOpen", {}, true },
        { "isOpen", { 1 }, none },
        { "isopen", {}, none },
        { "getPageCount", {}, 3 },
        { "getCurPageNo", {}, 1 },
        { "jumpToPage", { "2" }, true },
        { "getCurPageNo", {}, 2 },
        { "jumpToPage", { "x" }, true }, // no number is 0: the first page
        { "getCurPageNo", {}, 1 },
        { "jumpToPage", {}, none },
        { "jumpToPage", { 3, 3 }, none },
        { "getCurPageNo", {}, 1 },
        { "setZoomRadio", { 150.0 }, none },
        { "getZoomRadio", {}, 150.0 },
        { "setZoomRadio", { 0 }, none }, // would divide by it
        { "getZoomRadio", {}, 150.0 },
        { "GetFilePath", {}, folder.filePath("a.ofd") },
        { "currentFileName", {}, "a.ofd" },
        { "DocumentModified", {}, false },
        { "save", {}, false }, // nothing to save
        { "save", { "b" }, none },
        { "saveFile", { folder.filePath("copy.ofd") }, true },
        { "saveFile", { 1, 2, 3 }, none },
        { "currentFileName", {}, "copy.ofd" },
        { "SaveRight", {}, true },
        { "setSaveRight", { 0 }, none },
        { "SaveRight", {}, false },
        { "getDocProperty", { "PermsEdit" }, true },
        { "setDocumentReadOnly", { "true" }, none },
        { "getDocProperty", { "PermsEdit" }, false },
        { "getDocProperty", { "Encrypt" }, false },
        { "getCasesensitive", {}, false },
        { "setCasesensitive", { true }, none },
        { "getCasesensitive", {}, true },
        { "search", { "page 3", false, false }, true },
        { "getCurPageNo", {}, 3 },
        { "search", { "page 9", false, false }, false },
        { "GoToText", { "page 2", false, false, true, false }, 0 },
        { "GoToText", { "nowhere", false, false, false, false }, 1 },
        { "GoToText", { "page" }, none },
        { "LockScreen", {}, true },
        { "isLockScreen", {}, true },
        { "UnLockScreen", {}, true },
        { "isLockScreen", {}, false },
        { "getTaggedText", { "a/b" }, "" },
        { "exportFile", { folder.filePath("a.doc"), 0, 96, "all", 0 }, false },
        { "getExportStatus", {}, 3 },
        { "setOpeParam", { "no json" }, false },
        { "updateRibbons", {}, none },
        { "updateRibbons", { none }, none },
        { "upLoadFile", { "ftp://x" }, none },
        { "GotoLastPage", {}, 3 },
        { "GotoPreviousPage", {}, 2 },
        { "GotoFirstPage", { 1 }, none },
        { "GotoFirstPage", {}, 1 },
        { "setViewRotate", { 450 }, none },
        { "getViewRotate", {}, 90 },
        { "setViewRotate", { 45 }, none },
        { "getViewRotate", {}, 90 },
        { "GetPageSize", { 1, 0 }, 794 },
        { "GetPageSize", { 1, 1 }, 1123 },
        { "GetPageSize", { 1, 2 }, 90 },
        { "GetPageSize", { 9, 0 }, 0 },
        { "ContentText", {}, "page 1page 2page 3" },
        { "GetBookMarks", {}, "{\"BookMarks\":[]}" },
        { "GotoBookMark", { "none" }, 0 },
        { "SetScrollBarPos", { 0, -2 }, true },
        { "getFileStream", { false, 1 }, none },
    };
    for (const auto &test : cases) {
        const QVariant answer = frame->invoke(test.name, test.args);
        EXPECT_EQ(answer, test.answer) << test.name << " answered " << answer.toString().toStdString();
        // Comparing two QVariants can convert between their types, so 3 and "3" might pass as
        // equal; a host must get the very type.
        EXPECT_EQ(answer.userType(), test.answer.userType()) << test.name;
    }
    EXPECT_EQ(frame->invoke("getDoc", { 1, 2 }).value<void *>(), frame->getDoc());
    EXPECT_TRUE(frame->hasCommand("jumpToPage"));
    EXPECT_FALSE(frame->hasCommand("createsignature")) << "names are taken as they are written";
    EXPECT_FALSE(frame->invoke("CreateSignature", {}).isValid());
    EXPECT_FALSE(frame->invoke("addBarCode", { "123", 1, 10, 10, 0, 0, 100, true, 0 }).isValid());
    EXPECT_TRUE(
        frame->invoke("AddWaterMark", { 1, 1, "draft", 50, 20, 45, false, 0, 0, "", "#ff0000", 0, 1.0 })
            .toBool());
    EXPECT_TRUE(frame->invoke("PrintWaterMark", { "copy", "宋体", 20, 255, 0, 0, 45 }).toBool());
    // Differs from the call before in one number: 255 is accepted and 256 is turned down.
    EXPECT_FALSE(frame->invoke("PrintWaterMark", { "copy", "宋体", 20, 256, 0, 0, 45 }).toBool());
    EXPECT_TRUE(frame->invoke("antiFake", { "copy", "宋体", 20, 16, 45, 0 }).toBool());
    EXPECT_FALSE(frame->invoke("antiFake", { "copy", "宋体", 20, 300, 45, 0 }).toBool());
    EXPECT_TRUE(frame->invoke("clearTrackInfo", {}).isNull());
    // A host must learn what nothing stands behind yet.
    EXPECT_EQ(frame->invoke("ribbonControlAction", { "compareofd" }), false);
    EXPECT_EQ(frame->invoke("ribbonControlAction", { "textfind" }), none);

    const QVariant place = frame->invoke("GetTextPosition", { 1, "page", false, 1, false });
    EXPECT_TRUE(place.toString().startsWith("Page:1,X:")) << place.toString().toStdString();
    EXPECT_EQ(frame->invoke("GetTextPosition", { 1, "page", false, 1, false }), place) << "asked again";
    EXPECT_TRUE(frame->invoke("SearchText", { "page" }).toString().startsWith("1@"));
    EXPECT_EQ(frame->invoke("SearchText", { "nowhere" }), "");

    // Folds success and place into one number: the page of the hit, or 0 when the command found
    // nothing, which is free because pages count from 1.
    const auto pageAfter = [&](const char *command, const QVariantList &arguments) {
        return frame->invoke(command, arguments).toBool() ? frame->getCurPageNo() : 0;
    };
    frame->invoke("jumpToPage", { 1 });
    // The pages hold the word in small letters, so capitals find nothing where case counts.
    EXPECT_EQ(pageAfter("search", { "PAGE", false, true }), 0);
    EXPECT_EQ(pageAfter("search", { "page", false, true }), 1);
    EXPECT_EQ(pageAfter("search", { "page", false, true }), 2) << "the same again steps on";
    // With true the search goes backwards, from the hit on page 2 to that on page 1.
    EXPECT_EQ(pageAfter("FindNext", { true }), 1);
    EXPECT_EQ(pageAfter("FindNext", { true }), 0) << "there is nothing before";
    EXPECT_EQ(pageAfter("FindNext", { false }), 0) << "and the search has ended";
}

TEST_F(DocumentWindow, aWindowsOwnFeatureTakesThePlaceOfTheSharedOne)
{
    class OwnText : public KWTextFeature {
    public:
        using KWTextFeature::KWTextFeature;
        KWCommandTable commands() override
        {
            // Starts from the rows of the shared feature and replaces a single one, so that
            // search, which also belongs to it, goes on working below.
            KWCommandTable table = KWTextFeature::commands();
            replaceRows(table, { { "ContentText", command(KWRight::None, [] { return QString("own"); }) } });
            return table;
        }
    };
    auto *frame = qobject_cast<KWFixedChildFrame *>(openPages(2));
    auto *own = new OwnText(frame);
    frame->addFeature(own);
    EXPECT_EQ(frame->feature<KWTextFeature>(), own);
    EXPECT_EQ(frame->invoke("ContentText", {}), "own");
    EXPECT_EQ(frame->invoke("search", { "page 2", false, false }).toBool(), true);
    EXPECT_EQ(frame->invoke("getPageCount", {}), 2) << "the other features stay";
}

TEST_F(DocumentWindow, aHitIsSeenHoweverThePagesAreTurned)
{
    IKWFixedChildFrame *frame = openPages(3);
    IKWDocViewScene *view = frame->getView();
    // At this size a page is larger than the view, so a hit has to be scrolled to before it can be
    // seen.
    frame->invoke("setZoomRadio", { 400 });
    for (int rotation : { 0, 90, 180, 270 }) {
        frame->invoke("setViewRotate", { rotation });
        frame->invoke("search", { "page 1", false, false }); // else it steps on
        ASSERT_TRUE(frame->invoke("search", { "page 2", false, false }).toBool()) << rotation;
        const stTextChars hit = view->selectedText();
        // Joins the first and the last letter of the hit into one box on the second page; its
        // centre must lie within the view at every rotation.
        const QRectF seen = rectOnViewport(view, 2, hit.first().rect | hit.last().rect);
        EXPECT_TRUE(view->viewport()->rect().contains(seen.center().toPoint())) << rotation;
    }
}

TEST_F(DocumentWindow, aPlaceIsToldAndFoundAgain)
{
    IKWFixedChildFrame *frame = openPages(5);
    frame->invoke("setZoomRadio", { 250 });
    frame->getView()->gotoPage(3, 120, 400);
    const QString place = frame->invoke("GetCoordinate", {}).toString();
    EXPECT_TRUE(place.startsWith("Rotation=0\nZoomValue=2.5\nCurrPageNo=3\nShowMode=0\nX="))
        << place.toStdString();
    // Moves page and zoom away first, so that the place can come back only through SetCoordinate.
    frame->invoke("jumpToPage", { 1 });
    frame->invoke("setZoomRadio", { 80 });
    EXPECT_EQ(frame->invoke("SetCoordinate", { place }), true);
    EXPECT_EQ(frame->invoke("GetCoordinate", {}), place);
    // Parts 0 to 4 are the five lines from Rotation to X, so Y is missing here; in the next call
    // it is there but empty. Both are refused.
    EXPECT_EQ(frame->invoke("SetCoordinate", { place.section('\n', 0, 4) }), false);
    EXPECT_EQ(frame->invoke("SetCoordinate", { place.section('\n', 0, 4) + "\nY=" }), false);
    // A refused place must not have been applied in part either.
    EXPECT_EQ(frame->invoke("GetCoordinate", {}), place);

    // The quotation mark in the name has to be escaped in the JSON answer, while GotoBookMark
    // takes the name as it is.
    ASSERT_TRUE(frame->getDoc()->bookmarkManager()->addBookmark(-1, 4, "a\"b", QPoint(0, 0)));
    EXPECT_EQ(
        frame->invoke("GetBookMarks", {}), "{\"BookMarks\":[{\"Parent\":\"\",\"BookMark\":\"a\\\"b\"}]}");
    EXPECT_EQ(frame->invoke("GotoBookMark", { "a\"b" }), 1);
    EXPECT_EQ(frame->getCurPageNo(), 4);
}

TEST_F(DocumentWindow, closingAChangedDocumentDoesWhatTheAnswerSays)
{
    QPointer<IKWFixedChildFrame> frame = openPages(3);
    const QString path = folder.filePath("a.ofd");
    // Brings the third page to the front, which makes the document modified and can be recognised
    // later by where a text is found.
    const auto change = [&] {
        EXPECT_TRUE(frame->getDoc()->movePage(3, 1));
        EXPECT_TRUE(frame->getDoc()->isModified());
    };
    QSignalSpy closed(window.get(), &IKWMainWindow::OnClose);

    change();
    // closeTab returns false while its question is still open; the answer comes afterwards, so the
    // test waits for it.
    answerNext("CancelBtn");
    EXPECT_FALSE(frame->closeTab());
    EXPECT_TRUE(answersCame(1));
    ASSERT_TRUE(frame && frame->getDoc());
    EXPECT_TRUE(frame->getDoc()->isModified());
    EXPECT_EQ(said, "是否保存对文件\"a.ofd\"的修改?");

    // The return value is false here as well, although the tab closes once the answer has been
    // carried out.
    answerNext("YesBtn");
    EXPECT_FALSE(frame->closeTab());
    EXPECT_TRUE(goes(frame));
    EXPECT_EQ(closed.size(), 1);

    frame = open(path);
    EXPECT_TRUE(frame->invoke("search", { "page 3", false, false }).toBool());
    EXPECT_EQ(frame->getCurPageNo(), 1) << "the change was saved";
    // The pages now stand as 3, 1, 2. This change makes them 2, 3, 1, so "page 3" would be found
    // on page 2 had it been saved.
    change();
    answerNext("NoBtn");
    frame->closeTab();
    EXPECT_TRUE(goes(frame));
    frame = open(path);
    EXPECT_TRUE(frame->invoke("search", { "page 3", false, false }).toBool());
    EXPECT_EQ(frame->getCurPageNo(), 1) << "the second change was not";

    // No answer is laid ready, so the question stays open while the host saves, and the next
    // closeTab finds nothing to ask.
    change();
    EXPECT_FALSE(frame->closeTab());
    EXPECT_TRUE(frame->save()); // by a host, while the question waits
    frame->closeTab();
    EXPECT_TRUE(goes(frame)) << "nothing is left to be asked";

    frame = open(path);
    change();
    EXPECT_FALSE(frame->closeTab());
    frame->invoke("setSaveRight", { 0 }); // a host gives the changes up
    frame->closeTab();
    EXPECT_TRUE(goes(frame));
}

TEST_F(DocumentWindow, aCancelledExitClosesNothing)
{
    QPointer<IKWFixedChildFrame> first = openPages(2, "first.ofd"), unchanged = openPages(2, "unchanged.ofd"),
                                 last = openPages(2, "last.pdf");
    ASSERT_TRUE(first->getDoc()->movePage(2, 1) && last->getDoc()->movePage(2, 1));
    answerNext("NoBtn"); // the last tab is asked about first
    EXPECT_FALSE(window->close());
    EXPECT_TRUE(answersCame(1));
    answerNext("CancelBtn");
    EXPECT_TRUE(answersCame(2));
    QTest::qWait(20);
    EXPECT_TRUE(window->isVisible());
    for (const auto &frame : { first, unchanged, last }) {
        ASSERT_TRUE(frame && frame->getDoc());
        // The two changed documents still have their changes, even the one whose changes were
        // given up by the first answer, and the third has none.
        EXPECT_EQ(frame->getDoc()->isModified(), frame != unchanged);
    }

    // The second exit starts over from the last tab, so its changes are given up again and those
    // of the first document are saved: four answers in all.
    answerNext("NoBtn");
    EXPECT_FALSE(window->close());
    EXPECT_TRUE(answersCame(3)) << "what was given up for an exit that did not come is asked about again";
    answerNext("YesBtn");
    EXPECT_TRUE(answersCame(4));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window->isVisible() && !first && !unchanged && !last; }));
    window->show();
    // Tells where the text of the second page stands now: on page 1 if the move was saved, on page
    // 2 if it was not.
    const auto pageOfSecond = [this](const char *name) {
        IKWFixedChildFrame *frame = open(folder.filePath(name));
        EXPECT_TRUE(frame->invoke("search", { "page 2", false, false }).toBool());
        return frame->getCurPageNo();
    };
    EXPECT_EQ(pageOfSecond("first.ofd"), 1) << "saved";
    EXPECT_EQ(pageOfSecond("last.pdf"), 2) << "given up";
}

TEST_F(DocumentWindow, aFailedSaveKeepsTheWindowAndTheChanges)
{
    QDir(folder.path()).mkdir("sub");
    QPointer<IKWFixedChildFrame> frame = openPages(3, "sub/a.ofd");
    ASSERT_TRUE(frame->getDoc()->movePage(3, 1));
    QDir(folder.filePath("sub")).removeRecursively(); // as when a drive was taken away
    // Saving fails for want of the folder, and that leads to a second question, for which the next
    // answer is meant.
    answerNext("YesBtn");
    EXPECT_FALSE(frame->closeTab());
    answerNext("CancelBtn"); // it could be saved elsewhere
    EXPECT_TRUE(answersCame(2));
    ASSERT_TRUE(frame && frame->getDoc());
    EXPECT_TRUE(frame->getDoc()->isModified());

    // With this setting, closing saves without asking. The folder is still gone, so the save
    // fails, and after the offer to save elsewhere the user is asked about the changes: two more
    // answers.
    window->setting()->setValue("SaveDocBeforeClose", true);
    answerNext("CancelBtn");
    EXPECT_FALSE(window->close());
    answerNext("CancelBtn"); // what cannot be saved unasked is asked about
    EXPECT_TRUE(answersCame(4));
    ASSERT_TRUE(frame && frame->getDoc());
    // With the folder back, saving under another name succeeds and that file becomes the
    // document's own. The folder is then taken away again to run through the failure once more.
    QDir(folder.path()).mkdir("sub");
    EXPECT_TRUE(frame->saveFileAs(folder.filePath("sub/b.ofd"))) << "the changes can still go elsewhere";
    ASSERT_TRUE(frame->getDoc()->movePage(3, 1));
    QDir(folder.filePath("sub")).removeRecursively();
    answerNext("CancelBtn");
    EXPECT_FALSE(frame->closeTab());
    answerNext("NoBtn");
    EXPECT_TRUE(goes(frame)) << "or be given up";
    EXPECT_TRUE(window->close());
}

TEST_F(DocumentWindow, aNameDecidesTheFormatOfACopy)
{
    IKWFixedChildFrame *frame = openPages(2);
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    // The suffix is in capitals and must still choose PDF; the first five bytes of the copy show
    // what was written.
    EXPECT_TRUE(frame->saveFileAs(folder.filePath("copy.PDF")));
    QFile copy(folder.filePath("copy.PDF"));
    ASSERT_TRUE(copy.open(QIODevice::ReadOnly));
    EXPECT_TRUE(copy.read(5) == "%PDF-");
    // A copy in another format leaves the frame with its own file, whereas the copy in the same
    // format further down becomes the file of the frame.
    EXPECT_EQ(frame->infoText(0), "a.ofd");
    EXPECT_TRUE(frame->getDoc()->isModified()) << "its own file lacks the change still";

    EXPECT_TRUE(frame->saveFileAs(folder.filePath("b.ofd")));
    EXPECT_EQ(frame->infoText(0), "b.ofd");
    EXPECT_EQ(kwGlobal()->recentFileManager()->recentFiles().first().path, folder.filePath("b.ofd"));
}

TEST_F(DocumentWindow, tabsOfOneNameSayWhichFileIsWhich)
{
    KWNavigationBar *tabs = window->titleBar()->navigationBar();
    // The entry in the catalogue says that the title is to be shown instead of the file name; the
    // files converted from this one are expected to do so.
    const QString source = write("a.pdf",
        pdfOf({ "x" }).replace("/Type/Catalog", "/Type/Catalog/ViewerPreferences<</DisplayDocTitle true>>"));
    QVector<IKWFixedChildFrame *> frames;
    ASSERT_TRUE(QDir(folder.path()).mkpath("sent"));
    for (const char *name : { "first.ofd", "second.ofd", "sent/second.ofd" }) {
        const QString path = folder.filePath(name);
        ASSERT_EQ(kwGlobal()->docManager()->documentConvert(source, path, "pdf", "ofd", 1, "*", 0), 0);
        IKWFixedChildFrame *frame = open(path);
        frame->getDoc()->setDocProperty("Title", "Contract");
        // Emitted by hand, as a title that was set directly has to reach the tab.
        emit frame->OnModifyChange();
        frames.append(frame);
    }
    // All three have the title Contract. The name first.ofd is enough to tell the first one, but
    // two files are called second.ofd, so the folder tells the third.
    EXPECT_EQ(tabs->findItem(frames[0])->text(), "Contract（first.ofd）");
    EXPECT_EQ(tabs->findItem(frames[2])->text(), "Contract（sent）");
    EXPECT_EQ(window->windowTitle(), "Contract（sent）");
    EXPECT_EQ(tabs->itemAt(0)->text(), "首页");
}

TEST_F(DocumentWindow, whatAHostDoesUnseenLeavesTheUsersFoldersAndRecentFiles)
{
    IKWFixedChildFrame *frame = openPages(1);
    EXPECT_TRUE(frame->saveFileAs(folder.filePath("b.ofd")));
    EXPECT_EQ(kwGlobal()->lastSaveFilePath(), folder.path());
    // From here on the window counts as unseen. Neither the folder of c.ofd nor the opening of
    // d.ofd may show in what the user finds later.
    window->setAttribute(Qt::WA_DontShowOnScreen);
    ASSERT_TRUE(QDir(folder.path()).mkdir("batch"));
    EXPECT_TRUE(frame->saveFileAs(folder.filePath("batch/c.ofd")));
    openPages(1, "d.ofd");
    EXPECT_EQ(kwGlobal()->lastSaveFilePath(), folder.path());
    EXPECT_EQ(kwGlobal()->recentFileManager()->recentFiles().first().path, folder.filePath("b.ofd"));
}

TEST_F(DocumentWindow, hostsLearnWhichPagesTheTextLacks)
{
    QByteArray bytes = pdfOf({ "one", "two", "three" });
    // The second occurrence belongs to the second page.
    const int second = bytes.indexOf("/Contents", bytes.indexOf("/Contents") + 1);
    // Ten characters are "/Contents" and its space, so a 9 is put before the object number: 7
    // would become 97.
    bytes.replace(second, 10, "/Contents 9"); // there is no such object
    IKWFixedChildFrame *frame = open(write("damaged.pdf", bytes));
    EXPECT_EQ(frame->invoke("ContentText", {}), "onethree");
    EXPECT_EQ(lastUnheard(window.get()), "第2页无法读取，文字不完整");
}

TEST_F(DocumentWindow, whatOtherProgramsWroteIsNotReplacedUnasked)
{
    IKWFixedChildFrame *frame = openPages(2);
    const QString path = folder.filePath("a.ofd");
    // Goes through the button, as a user would; the commands of a host are tried separately below.
    const auto save = [&] { frame->ribbonBar()->findChild<QAbstractButton *>("quick_access_save")->click(); };
    // Puts a file of four pages in the place of the document of two, so the page count tells whose
    // file lies there.
    const auto replace = [&] {
        QFile::remove(path);
        write("a.ofd", ofdOf({ "1", "2", "3", "4" }));
    };
    const auto pages = [&] { return kwGlobal()->docManager()->filePageCount(path); };
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    replace();
    answerNext("CancelBtn");
    // The file has changed since it was read, so the button asks first; cancelling leaves the four
    // pages.
    save();
    EXPECT_TRUE(answersCame(1));
    EXPECT_EQ(pages(), 4);
    for (const char *command : { "saveFile", "saveAs" }) { // nor does a host replace it
        answerNext("CancelBtn");
        EXPECT_FALSE(frame->invoke(command, { path }).toBool());
    }
    EXPECT_TRUE(answersCame(3));
    EXPECT_EQ(pages(), 4);
    // Here NoBtn means to write over the other program's file, and the two pages are back.
    answerNext("NoBtn");
    save();
    EXPECT_TRUE(answersCame(4));
    EXPECT_EQ(pages(), 2);

    replace();
    frame->invoke("setZoomRadio", { 130.0 });
    frame->invoke("jumpToPage", { 2 });
    QPointer<IKWFixedChildFrame> before = frame;
    answerNext("YesBtn");
    // Coming back to the window is what makes it look at the file; the event is sent by hand so
    // that it does not depend on the desktop.
    QEvent activate(QEvent::WindowActivate);
    QCoreApplication::sendEvent(window.get(), &activate);
    // Reading the file again replaces the whole frame, so the old one goes and the current one is
    // fetched anew.
    EXPECT_TRUE(answersCame(5) && goes(before));
    frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(frame && frame->getDoc());
    EXPECT_EQ(frame->getPageCount(), 4) << "the user had it read again";
    EXPECT_TRUE(QTest::qWaitFor([=] { return frame->getCurPageNo() == 2; })) << "where he was";
    EXPECT_NEAR(double(frame->getDoc()->scale()), 1.3, 0.01);

    QFile::remove(path);
    write("a.ofd", ofdOf({ "another" }));
    // Declining keeps the four pages on view. They exist in no file now, so the document must
    // count as modified.
    answerNext("NoBtn");
    QCoreApplication::sendEvent(window.get(), &activate);
    EXPECT_TRUE(answersCame(6));
    EXPECT_EQ(frame->getPageCount(), 4);
    EXPECT_TRUE(QTest::qWaitFor([=] { return frame->getDoc()->isModified(); })) << "no file has it any more";
}

// Else the proof is gone that it was sealed, and damaged on its way.
TEST_F(DocumentWindow, whoOnlyReadsADamagedDocumentLeavesItsFileAsItCame)
{
    // With this setting a document that wrongly counted as modified would be written without a
    // question when the tab closes.
    window->setting()->setValue("SaveDocBeforeClose", true);
    // An OFD file is a ZIP package whose directory ends with a record of at least 22 bytes, so
    // cutting off 30 damages the directory and leaves the pages before it.
    const QByteArray whole = ofdOf({ "one", "two" }), torn = whole.left(whole.size() - 30);
    const QString path = write("torn.ofd", torn);
    const auto content = [&] {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    };
    QPointer<IKWFixedChildFrame> frame = open(path);
    const auto *bar = frame->findChild<QWidget *>("damageBar");
    EXPECT_TRUE(bar && bar->isVisible());
    EXPECT_TRUE(frame->invoke("GetDocDamage", {}).toString().startsWith("文件末尾缺失"));
    // The export answers false because something is missing, but it still writes what could be
    // read.
    for (const char *name : { "left.pdf", "left.txt" }) {
        EXPECT_FALSE(frame->invoke("exportFile", { folder.filePath(name), 0, 96, "all", 0 }).toBool())
            << name;
        EXPECT_TRUE(QFile::exists(folder.filePath(name))) << "what is left";
    }
    EXPECT_FALSE(frame->getDoc()->isModified());
    frame->closeTab();
    EXPECT_TRUE(goes(frame));
    EXPECT_EQ(content(), torn);

    frame = open(path);
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    // Saving a change would mend the package and so replace the damaged bytes, hence the question;
    // cancelling leaves the file byte for byte.
    answerNext("CancelBtn");
    EXPECT_FALSE(frame->save());
    EXPECT_TRUE(answersCame(1));
    EXPECT_TRUE(said.startsWith("文件已损坏：文件末尾缺失")) << qPrintable(said);
    EXPECT_EQ(content(), torn);
    answerNext("NoBtn"); // he wants it mended there
    EXPECT_TRUE(frame->save());
    // Once mended, the file differs, no damage is reported any more, and the next save asks
    // nothing.
    EXPECT_NE(content(), torn);
    EXPECT_EQ(frame->getDoc()->damage(), "");
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    EXPECT_TRUE(frame->save()) << "asked once";
    window->setting()->setValue("SaveDocBeforeClose", false);
}

// As half of a file that a server has sent: the copy is in order, and what is lost stays lost.
TEST_F(DocumentWindow, hostsHearWhatASavedCopyLacks)
{
    const QByteArray whole = ofdOf({ "one", "two" });
    IKWFixedChildFrame *frame = open(write("half.ofd", whole.left(whole.size() - 30)));
    ASSERT_TRUE(frame);
    // The save itself succeeds, so the command answers true, and what the copy lacks is told
    // separately.
    EXPECT_TRUE(frame->invoke("saveFile", { folder.filePath("copy.ofd") }).toBool());
    EXPECT_TRUE(lastUnheard(window.get()).contains("文件末尾缺失"));
}

// What other pages lack is nothing to who takes these.
TEST_F(DocumentWindow, chosenPagesAreExportedFromADamagedDocument)
{
    QByteArray torn = ofdOf({ "one", "two" });
    // The last occurrence of the name lies in the directory of the ZIP package, where 46 fixed
    // bytes come before it and the checksum begins at the 16th. Page_1 is the second page, as the
    // folders count from 0.
    const int sum = torn.lastIndexOf("Doc_0/Pages/Page_1/Content.xml") - 46 + 16;
    // One flipped bit is enough to make the checksum disagree with the content.
    torn[sum] = char(torn[sum] ^ 1);
    IKWFixedChildFrame *frame = open(write("torn.ofd", torn));
    ASSERT_TRUE(frame);
    // Drawing the second page makes the document read it, and so the damage gets known before the
    // export.
    frame->getDoc()->getThumbnail(2, 1);
    EXPECT_NE(frame->getDoc()->damage(), "");
    // Page 1 must be exported and page 2 refused, as text and as a picture.
    for (const char *name : { "left.txt", "left.png" })
        for (const int page : { 1, 2 })
            EXPECT_EQ(frame->invoke("exportFile", { folder.filePath(name), 0, 96, QString::number(page), 0 })
                          .toBool(),
                page == 1)
                << name << page;
}

TEST_F(DocumentWindow, aChangedDocumentIsSavedBeforeItIsConverted)
{
    IKWFixedChildFrame *frame = openPages(2);
    ASSERT_TRUE(frame->getDoc()->deletePage(1));
    KWConvertDlg dialog(window.get(), OfdDocument, PdfDocument);
    dialog.show();
    // Meant for the question whether to save first; with yes, the file on the disk has the one
    // page that is left.
    answerNext("YesBtn");
    dialog.findChild<QPushButton *>("dlgOK")->click();
    EXPECT_EQ(answered, 1);
    EXPECT_FALSE(frame->getDoc()->isModified());
    const QString made = folder.filePath("a.pdf");
    // The conversion goes on after the click has returned, so its result is waited for. One page
    // in it proves that the saved state was converted and not the old file.
    EXPECT_TRUE(QTest::qWaitFor([&] { return kwGlobal()->docManager()->filePageCount(made) == 1; }));
}

TEST_F(DocumentWindow, aDocumentWithHiddenPagesIsNotConvertedAndTheUserLearnsWhy)
{
    IKWFixedChildFrame *frame = openPages(2);
    // With false the named page is hidden, here the second.
    ASSERT_TRUE(frame->getDoc()->visiblePages("2", false, QString()));
    KWConvertDlg dialog(window.get(), OfdDocument, PdfDocument);
    // The dialog leaves out the current document when it is made; the reason is told when somebody
    // adds the file on purpose.
    EXPECT_EQ(dialog.files(), QStringList()) << "and nobody is asked before the dialog shows";
    answerNext("OkBtn");
    dialog.addFiles({ frame->GetFilePath() });
    EXPECT_EQ(answered, 1);
    EXPECT_TRUE(said.contains("被隐藏的页面")) << said.toStdString();
}

TEST_F(DocumentWindow, thePagesOfATabHaveTheKeysWhenItIsSeenAgain)
{
    IKWFixedChildFrame *first = openPages(2);
    // A child of the first frame that has the keys when the other tab opens in front.
    QTextEdit field(first); // of something that is open on the page
    field.show();
    field.setFocus();
    IKWFixedChildFrame *second = open(write("b.ofd", ofdOf({ "other" })));
    EXPECT_TRUE(second->isAncestorOf(window->focusWidget()));
    // Hidden while its tab is in the background, so it cannot take the keys back, and the frame
    // must find a visible widget for them.
    field.hide();
    window->nextTab();
    ASSERT_EQ(window->currentChildFrame(), first);
    ASSERT_TRUE(window->focusWidget());
    EXPECT_TRUE(window->focusWidget()->isVisible() && first->isAncestorOf(window->focusWidget()));
}

TEST_F(DocumentWindow, thePagesOfTheNextDocumentHaveTheKeysWhenATabCloses)
{
    auto *next = qobject_cast<IKWFixedChildFrame *>(openPages(2));
    open(write("b.ofd", ofdOf({ "other" })))->closeTab();
    ASSERT_EQ(window->currentChildFrame(), next);
    // The view itself must have the keys, not just some widget within the frame.
    EXPECT_EQ(window->focusWidget(), next->getView());
}

TEST_F(DocumentWindow, theFirstChangeOfASignedDocumentIsTheUsersDecision)
{
    IKWFixedChildFrame *frame = open(write("s.ofd", signedOfdOf({ "one", "two" })));
    IKWDocument *document = frame->getDoc();
    // Choosing the print area must leave this answer unused; the first mayEdit takes it.
    answerNext("CancelBtn");
    click(frame, "ribb_btn_annot_print_area");
    EXPECT_EQ(frame->getView()->mouseMode(), AnnotTool) << "what is printed changes nothing";
    EXPECT_EQ(answered, 0);
    EXPECT_FALSE(mayEdit(window.get(), document));
    // NoBtn is the answer that allows the change in spite of the signature; it holds for the
    // document from then on.
    answerNext("NoBtn");
    EXPECT_TRUE(mayEdit(window.get(), document));
    EXPECT_TRUE(mayEdit(window.get(), document)) << "asked once";
    EXPECT_EQ(answered, 2);
    EXPECT_TRUE(said.contains("文档已签章，修改后签章失效"));
    // A missing permission weighs more than the consent given before: the user is told so and the
    // change is refused.
    document->setDocProperty("PermsEdit", false);
    answerNext("OkBtn");
    EXPECT_FALSE(mayEdit(window.get(), document));
    EXPECT_EQ(answered, 3);
}

TEST_F(DocumentWindow, noWindowClosesUnderItsSaving)
{
    QPointer<IKWFixedChildFrame> frame = openPages(2);
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    // Both start with the value that fails the test, so it passes only if the attempt really took
    // place and was refused.
    bool closed = true, tried = false;
    // The signal comes as the save begins, and the timer then fires as soon as the save lets
    // events run, so closeTab falls into the middle of it.
    QObject::connect(frame->getDoc(), &IKWDocument::documentSaveBefore, window.get(), [&] {
        QTimer::singleShot(0, window.get(), [&] { // as a host's command that comes meanwhile
            tried = true;
            closed = frame->closeTab();
        });
    });
    EXPECT_TRUE(frame->save());
    ASSERT_TRUE(tried);
    EXPECT_FALSE(closed);
    ASSERT_TRUE(frame && frame->getDoc());
    EXPECT_FALSE(frame->getDoc()->isModified());
}

TEST_F(DocumentWindow, whatShowsBeforeItsEndCanBeChangedWhenItIsComplete)
{
    QProcess server;
    const QString host = startServer(&server, folder.path());
    ASSERT_FALSE(host.isEmpty());
    write("streamed.ofd", forStreaming(ofdOf({ "one", "two", "three", "four" })));
    IKWFixedChildFrame *frame = open(host + "/streamed.ofd");
    // The pages that have come can be read, but tools that change the document stay disabled until
    // the end is there.
    EXPECT_TRUE(frame->getDoc()->isArriving());
    EXPECT_FALSE(enabled(frame, "ribb_btn_annot_range"));
    // The empty file is the sign for the server, which was given this folder, to send the rest.
    write("go", "");
    EXPECT_TRUE(QTest::qWaitFor([=] { return enabled(frame, "ribb_btn_annot_range"); }));
    // Closing its input ends the server, and waiting for it keeps the process from outliving the
    // test.
    server.closeWriteChannel();
    server.waitForFinished();
}

TEST_F(DocumentWindow, aDocumentMayBeginWithVeryFewBytes)
{
    QProcess server;
    const QString host = startServer(&server, folder.path());
    write("drops", ofdOf({ "one", "two" }));
    // The address has no suffix that would tell the kind of document.
    EXPECT_EQ(open(host + "/drops")->getPageCount(), 2);
    server.closeWriteChannel();
    server.waitForFinished();
}

TEST_F(DocumentWindow, aDocumentFromAnAddressIsSavedToTheOneThatTheHostHasSet)
{
    QProcess server;
    const QString host = startServer(&server, folder.path());
    ASSERT_FALSE(host.isEmpty());

    // The bytes come with the call; the address gives the tab its name, with docIndex=0 shown as
    // document 1.
    ASSERT_TRUE(window->openFileByStream(host + "/a.ofd?fileID=7&docIndex=0", ofdOf({ "one", "two" }), 1));
    auto *frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(frame && QTest::qWaitFor([=] { return frame->getView()->document() != nullptr; }));
    EXPECT_EQ(frame->infoText(0), "a.ofd(文档:1)");
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    // Records failed uploads as well as good ones; the first argument tells which it was.
    QSignalSpy uploaded(window.get(), &IKWMainWindow::OnFileUploadFinished);
    // Nothing is expected to listen there, so the upload fails, and the changes must stay marked
    // as unsaved.
    frame->invoke("setSaveUrl", { "http://127.0.0.1:1/closed" });
    answerNext("OkBtn");
    EXPECT_FALSE(frame->save());
    EXPECT_EQ(said, "文件上传失败：无法连接服务器");
    EXPECT_TRUE(frame->getDoc()->isModified());
    frame->invoke("setSaveUrl", { host + "/upload" });
    EXPECT_TRUE(frame->save());
    EXPECT_FALSE(frame->getDoc()->isModified());
    ASSERT_EQ(uploaded.size(), 2);
    EXPECT_FALSE(uploaded[0][0].toBool());
    EXPECT_TRUE(uploaded[1][0].toBool());
    frame->invoke("setSaveUrl", { host + "/thinking" });
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    // Fires while save waits for the server. The upload holds the state from before this move, so
    // the document has to remain modified although save succeeds.
    QTimer::singleShot(300, frame, [frame] { EXPECT_TRUE(frame->getDoc()->movePage(2, 1)); });
    EXPECT_TRUE(frame->save());
    EXPECT_TRUE(frame->getDoc()->isModified()) << "by what a host did while the server was getting it";
    // Drops the record of that upload, so that the two before it are followed by the next one as
    // number 3.
    uploaded.removeLast();

    // Where no host has said so, its user saves it in a file, and is asked once about the address.
    ASSERT_TRUE(window->openFileByStream(host + "/b.ofd?docIndex=0", ofdOf({ "one", "two" }), 1));
    frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(frame && QTest::qWaitFor([=] { return frame->getView()->document() != nullptr; }));
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    const QString own = folder.filePath("own.ofd");
    // Without an address for saving, save opens a modal file dialog; the timer fills it in from
    // within.
    QTimer::singleShot(100, [&own] {
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit *>("fileNameEdit")->setText(own);
        QMetaObject::invokeMethod(dialog, "accept");
    });
    said.clear();
    // Answers the question whether the document shall go back to its address too, which the text
    // names at its end.
    answerNext("YesBtn");
    EXPECT_TRUE(frame->save());
    EXPECT_TRUE(said.endsWith(host + "/b.ofd")) << qPrintable(said);
    EXPECT_TRUE(QTest::qWaitFor([&] { return uploaded.size() == 3; }) && uploaded[2][0].toBool());
    EXPECT_EQ(frame->getDoc()->filePath(), own);
    ASSERT_TRUE(frame->getDoc()->movePage(2, 1));
    // Both places are settled now: the file is written again and the count of uploads goes from 3
    // to 4.
    EXPECT_TRUE(frame->save()) << "into the file and to the server, without a question";
    EXPECT_EQ(uploaded.size(), 4);
    server.closeWriteChannel();
    server.waitForFinished();
}

TEST_F(DocumentWindow, theTabOfAPictureFromAnAddressKeepsItsSecret)
{
    QImage picture(9, 9, QImage::Format_RGB32);
    picture.fill(Qt::red);
    const QString file = folder.filePath("p.png");
    ASSERT_TRUE(picture.save(file));
    QFile data(file);
    ASSERT_TRUE(data.open(QIODevice::ReadOnly));
    // The picture comes with the call as bytes. Its address has a query that must show neither in
    // the caption nor in the tooltip.
    ASSERT_TRUE(window->openFileByStream("http://127.0.0.1:1/p.png?token=secret", data.readAll(), 1));
    IKWChildFrame *frame = window->currentChildFrame();
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->infoText(TabCaption), "p.png");
    EXPECT_FALSE(frame->infoText(TabTip).contains("secret"));
}

TEST_F(DocumentWindow, theRibbonFollowsTheDocument)
{
    IKWFixedChildFrame *frame = openPages(3);
    EXPECT_FALSE(enabled(frame, "ribb_btn_pre"));
    EXPECT_TRUE(enabled(frame, "ribb_btn_next"));
    click(frame, "ribb_btn_last");
    EXPECT_EQ(frame->getCurPageNo(), 3);
    EXPECT_FALSE(enabled(frame, "ribb_btn_next"));
    EXPECT_EQ(
        frame->ribbonBar()->findChild<KWRibbonControl *>("ribb_btn_goto")->controlProperty("text"), "3/3");

    // Three pages make the pairs 1-2 and 3, so going back from 3 leads to 1, and going on from
    // there leads to 3, the end.
    click(frame, "ribb_btn_page_double");
    EXPECT_EQ(frame->getView()->pageLayout(), 2);
    click(frame, "ribb_btn_pre");
    EXPECT_EQ(frame->getCurPageNo(), 1) << "two pages at a time";
    click(frame, "ribb_btn_next");
    EXPECT_EQ(frame->getCurPageNo(), 3);
    EXPECT_FALSE(enabled(frame, "ribb_btn_next"));
    click(frame, "ribb_btn_page_continue");
    EXPECT_EQ(frame->getView()->pageLayout(), 3);
    click(frame, "ribb_btn_page_single");
    EXPECT_EQ(frame->getView()->pageLayout(), 1);

    auto *zoom = qobject_cast<QComboBox *>(
        frame->ribbonBar()->findChild<KWRibbonControl *>("ribb_btn_zoom")->widget());
    // The chosen entry is shown again with one decimal, and a click on the button then adds ten
    // points: 200 becomes 210.
    zoom->setCurrentIndex(zoom->findText("200%"));
    EXPECT_EQ(frame->invoke("getZoomRadio", {}).toDouble(), 200);
    EXPECT_EQ(zoom->currentText(), "200.0%");
    click(frame, "ribb_btn_zoomin");
    EXPECT_EQ(zoom->currentText(), "210.0%");
    frame->invoke("setZoomRadio", { 1200 });
    EXPECT_TRUE(enabled(frame, "ribb_btn_zoomin")) << "6400 % is the limit";

    EXPECT_FALSE(enabled(frame, "quick_access_save"));
    frame->getDoc()->movePage(1, 2);
    EXPECT_TRUE(enabled(frame, "quick_access_save"));
    // Without the right to save, the button goes off although the document has changes.
    frame->invoke("setSaveRight", { 0 });
    EXPECT_FALSE(enabled(frame, "quick_access_save"));
}

TEST_F(DocumentWindow, keysBelongToThePagesOnceABoxHasItsValue)
{
    IKWFixedChildFrame *frame = openPages(3);
    QApplication::setActiveWindow(window.get());
    auto *zoom = qobject_cast<QComboBox *>(
        frame->ribbonBar()->findChild<KWRibbonControl *>("ribb_btn_zoom")->widget());
    // Return takes over the 150 that was typed, while Escape throws the 300 away, so both rounds
    // end with a zoom of 150.
    for (const auto &keys : { Qt::Key_Return, Qt::Key_Escape }) {
        zoom->setFocus();
        zoom->lineEdit()->selectAll();
        QTest::keyClicks(QApplication::focusWidget(), keys == Qt::Key_Return ? "150" : "300");
        QTest::keyClick(QApplication::focusWidget(), keys);
        EXPECT_EQ(frame->invoke("getZoomRadio", {}).toDouble(), 150);
        EXPECT_EQ(QApplication::focusWidget(), frame->getView()) << "page down would change the zoom";
    }
    EXPECT_EQ(zoom->currentText(), "150.0%");
}

TEST_F(DocumentWindow, aZoomThatAHostSetsStaysWhenTheWindowIsResized)
{
    IKWFixedChildFrame *frame = openPages(1);
    // A zoom mode chosen earlier must give way to the number from the host, or the resize could
    // replace the 130.
    frame->getView()->setZoomMode(1);
    frame->invoke("setZoomRadio", { 130 });
    window->resize(900, 700);
    QCoreApplication::processEvents();
    EXPECT_EQ(qRound(frame->invoke("getZoomRadio", {}).toDouble()), 130);
}

TEST_F(DocumentWindow, theUsualKeysDoTheUsualThings)
{
    IKWFixedChildFrame *first = openPages(3, "a.ofd"), *frame = openPages(3, "b.pdf");
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::ControlModifier) {
        QTest::keyClick(frame->getView(), key, modifiers);
    };
    press(Qt::Key_0);
    EXPECT_EQ(frame->invoke("getZoomRadio", {}).toDouble(), 100);
    // Depending on the keyboard, plus comes with Shift or from the keypad. Both must count: 100
    // becomes 110 and then 120.
    press(Qt::Key_Plus, Qt::ControlModifier | Qt::ShiftModifier);
    press(Qt::Key_Plus, Qt::ControlModifier | Qt::KeypadModifier);
    EXPECT_EQ(qRound(frame->invoke("getZoomRadio", {}).toDouble()), 120);
    press(Qt::Key_Minus);
    EXPECT_EQ(qRound(frame->invoke("getZoomRadio", {}).toDouble()), 110);

    press(Qt::Key_F);
    // Typed right after the shortcut and sent to the view, these letters still have to arrive in
    // the dialog.
    QTest::keyClicks(frame->getView(), "page"); // the new window doesn't have the keys yet
    auto *dialog = window->findChild<KWFindDialog *>();
    // Activates the dialog once and then the main window again; after that the view keeps its
    // letters, and the x below does not get into the search field.
    for (QWidget *next : { static_cast<QWidget *>(dialog), static_cast<QWidget *>(window.get()) }) {
        next->activateWindow();
        EXPECT_TRUE(QTest::qWaitFor([=] { return next->isActiveWindow(); }));
    }
    auto *word = dialog->findChild<QLineEdit *>();
    QTest::keyClicks(frame->getView(), "x");
    EXPECT_EQ(word->text(), "page");
    // The shortcut works from the field and from the pages. The selection is removed after each
    // round, so the second one has to make it anew.
    for (QWidget *from : { static_cast<QWidget *>(word), static_cast<QWidget *>(frame->getView()) }) {
        QTest::keyClick(from, Qt::Key_F, Qt::ControlModifier);
        EXPECT_EQ(word->selectedText(), "page") << "the next word takes its place";
        word->deselect();
    }
    dialog->close();
    // F3 works on with the closed dialog's word and finds it on one page after another; with Shift
    // it goes back.
    for (const int page : { 1, 2, 3 }) {
        press(Qt::Key_F3, Qt::NoModifier);
        EXPECT_EQ(frame->getCurPageNo(), page);
    }
    press(Qt::Key_F3, Qt::ShiftModifier);
    EXPECT_EQ(frame->getCurPageNo(), 2);

    press(Qt::Key_Tab, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(window->currentChildFrame(), first);
    EXPECT_EQ(window->findChildren<KWFindDialog *>().size(), 1) << "one for all documents";
}

TEST_F(DocumentWindow, textIsFoundInFullScreenToo)
{
    IKWFixedChildFrame *frame = openPages(3);
    // Counts down with each round, so the second search has to move to another page to pass.
    int page = 3;
    // In full screen the dialog has to be a child of the view, and afterwards one of the window.
    for (QWidget *below :
        { static_cast<QWidget *>(frame->getView()), static_cast<QWidget *>(window.get()) }) {
        frame->invoke("switchFullScreenRead", { 0 }); // on, then off
        QTest::keyClick(frame->getView(), Qt::Key_F, Qt::ControlModifier);
        // Only direct children are looked at, since the view lies within the window and a dialog
        // left there would otherwise be found in the second round.
        auto *dialog = below->findChild<KWFindDialog *>(QString(), Qt::FindDirectChildrenOnly);
        ASSERT_TRUE(dialog && dialog->isVisible()) << "else the view covers it";
        dialog->findChild<QLineEdit *>()->setText(QString("page %1").arg(page));
        dialog->findChild<QPushButton *>("nextBtn")->click();
        EXPECT_EQ(frame->getCurPageNo(), page--);
        dialog->close();
    }
}

TEST_F(DocumentWindow, controlsWithoutAnActionAreDisabledAndStaySo)
{
    // A ribbon with two buttons whose ids are known and a button and a menu item whose ids are
    // not.
    window->setRibbonXml("ofd",
        "<KWRibbonBar><KWRibbonTabBar>"
        "<Menu id='menu' name='menu' text='m'><KWRibbonMenuItem id='item_without_row' text='i'/></Menu>"
        "<KWRibbonTab id='tab' name='tab' text='t'><KWRibbonGroup>"
        "<KWRibbonButton id='ribb_btn_move' text='a'/><KWRibbonButton id='ribb_btn_select' text='b'/>"
        "<KWRibbonButton id='button_without_row' text='c'/>"
        "</KWRibbonGroup></KWRibbonTab></KWRibbonTabBar></KWRibbonBar>");
    IKWFixedChildFrame *frame = openPages(1);
    for (const char *id : { "button_without_row", "item_without_row" }) {
        EXPECT_FALSE(enabled(frame, id)) << id;
        // Two ways by which a host switches tools on; neither may enable a control that would do
        // nothing when clicked.
        frame->invoke("EnableTools", { id, 1 });
        frame->invoke("updateToolEnabled", { id, true, QVariant() });
        EXPECT_FALSE(enabled(frame, id)) << id;
    }
    EXPECT_TRUE(enabled(frame, "ribb_btn_move"));
    // Several ids are given in one text with semicolons between, and each can be switched alone
    // afterwards.
    frame->invoke("EnableTools", { "ribb_btn_move;ribb_btn_select", 0 });
    EXPECT_FALSE(enabled(frame, "ribb_btn_move"));
    frame->invoke("EnableTools", { "ribb_btn_move", 1 });
    EXPECT_TRUE(enabled(frame, "ribb_btn_move"));
    EXPECT_FALSE(enabled(frame, "ribb_btn_select"));
}

TEST_F(DocumentWindow, hostsChooseWhatTheRibbonHolds)
{
    // The value 2 leaves the control out of the ribbon, while 0 keeps it there disabled.
    window->setting()->setValue("ToolEnabled", QVariantMap{ { "ribb_btn_nav", 2 }, { "ribb_btn_move", 0 } });
    IKWFixedChildFrame *frame = openPages(1);
    EXPECT_FALSE(frame->ribbonBar()->findChild<QWidget *>("ribb_btn_nav"));
    EXPECT_FALSE(enabled(frame, "ribb_btn_move"));
    // Set for one kind of document; frames opened after this get the new ribbon.
    window->setRibbonXml("pdf", "<KWRibbonBar><KWRibbonTabBar/></KWRibbonBar>");
    EXPECT_FALSE(openPages(1, "b.pdf")->ribbonBar()->findChild<QWidget *>("ribb_btn_select"));
    window->setRibbonXml("pdf", "<broken");
    EXPECT_EQ(openPages(1, "c.pdf")->getPageCount(), 1) << "a window works without a ribbon";
}

TEST_F(DocumentWindow, pagesAreExportedWithNumbersInTheOrderAskedFor)
{
    IKWFixedChildFrame *frame = openPages(3);
    // Before any export the status is -1; it becomes 1 after a good one and 3 after a failed one.
    EXPECT_EQ(frame->invoke("getExportStatus", {}).toInt(), -1);
    // The files are numbered by the order of the list, not by page: 000001.png holds page 3 and
    // 000002.png page 1. Their names replace the given p.png.
    EXPECT_TRUE(frame->invoke("exportFile", { folder.filePath("p.png"), 0, 50, "3,1", 0 }).toBool());
    EXPECT_EQ(frame->invoke("getExportStatus", {}).toInt(), 1);
    const QImage first(folder.filePath("000001.png")), second(folder.filePath("000002.png"));
    // The 50 dpi asked for are raised to 72, where an A4 page of 595 points is as many pixels
    // wide.
    EXPECT_NEAR(first.width(), 595, 1) << "72 dpi at least";
    EXPECT_EQ(first.pixel(5, 5), pageColor(3));
    EXPECT_EQ(second.pixel(5, 5), pageColor(1));
    EXPECT_FALSE(QFile::exists(folder.filePath("000003.png")));

    EXPECT_TRUE(frame->invoke("exportFile", { folder.filePath("t.txt"), 0, 0, "2", 0 }).toBool());
    QFile text(folder.filePath("t.txt"));
    EXPECT_TRUE(text.open(QIODevice::ReadOnly) && text.readAll().contains("page 2"));
    // The folder does not exist, so nothing can be written there.
    EXPECT_FALSE(frame->invoke("exportFile", { folder.filePath("none/p.png"), 0, 72, "1", 0 }).toBool());
    EXPECT_EQ(frame->invoke("getExportStatus", {}).toInt(), 3) << "no picture was written";
}

TEST_F(DocumentWindow, aDocumentOutsideItsPeriodIsNotShown)
{
    QPointer<IKWFixedChildFrame> frame = openPages(1);
    // A period that ended long ago, so the document is outside it on any day the test runs.
    frame->getDoc()->setDocProperty("PermsValidPriodStart", QDate(2001, 2, 3));
    frame->getDoc()->setDocProperty("PermsValidPriodEnd", QDate(2001, 12, 31));
    ASSERT_TRUE(frame->save());
    frame->closeTab();
    EXPECT_TRUE(goes(frame));
    answerNext("YesBtn");
    EXPECT_TRUE(window->openFile(folder.filePath("a.ofd")));
    frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    // openFile has already returned true by then; the frame goes away once the message has been
    // answered.
    EXPECT_TRUE(QTest::qWaitFor([&] { return window->currentChildFrame() == nullptr; }));
    EXPECT_EQ(said, "请在有效期内(2001-02-03~2001-12-31)阅读此文件！");
}

// Its owner is among those who come too late.
TEST_F(DocumentWindow, outsideItsPeriodADocumentOpensByItsPermissionPassword)
{
    QPointer<IKWFixedChildFrame> frame = openPages(1);
    ASSERT_TRUE(frame->getDoc()->setDocPassword("secret"));
    frame->getDoc()->setValidPeriod({ QDate(2001, 2, 3), QDate(2001, 12, 31) });
    ASSERT_TRUE(frame->save());
    frame->closeTab();
    EXPECT_TRUE(goes(frame));
    // This answer to the message about the period leads on to the question for the password.
    answerNext("NoBtn");
    // Fires again and again, because the dialog appears some time after openFile and has to be
    // filled in twice. Rounds without a dialog do nothing.
    QTimer typing;
    QObject::connect(&typing, &QTimer::timeout, window.get(), [&] {
        auto *dialog = qobject_cast<KWDocPropDecrypt *>(QApplication::activeModalWidget());
        QLineEdit *password = dialog ? dialog->findChild<QLineEdit *>() : nullptr;
        if (!password)
            return;
        // An empty field gets the wrong word first. It still stands there when the dialog has
        // refused it, and so the next round types the right one.
        password->setText(password->text().isEmpty() ? "wrong" : "secret");
        dialog->accept();
    });
    typing.start(20);
    EXPECT_TRUE(window->openFile(folder.filePath("a.ofd")));
    frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(frame);
    EXPECT_TRUE(QTest::qWaitFor([&] { return frame && frame->getView()->document(); }));
    ASSERT_TRUE(frame);
    // The password opens the document with the rights of its owner, editing and export included.
    EXPECT_TRUE(frame->getDoc()->grants(KWRight::Edits));
    EXPECT_TRUE(kwGlobal()->docManager()->mayExport(folder.filePath("a.ofd")));
}

TEST_F(DocumentWindow, aDocumentMayOpenWithoutItsPanel)
{
    // Ends with the closing tag it replaces, so the preferences land as the last child of the
    // document element.
    const char view[] = "<ofd:VPreferences><ofd:PageMode>UseThumbs</ofd:PageMode>%1</ofd:VPreferences></"
                        "ofd:Document>";
    const char hidden[] = "<ofd:HideWindowUI>true</ofd:HideWindowUI>";
    // The panel stays away in one case of four: the document wishes it and nobody has chosen. A
    // choice of 0 outweighs that wish.
    const struct {
        const char *wish;
        int chosen; // by the user or a host; -2 leaves it to the document
        bool shown;
    } cases[] = { { "", -2, true }, { hidden, -2, false }, { "", 0, true }, { hidden, 0, false } };
    for (const auto &c : cases) {
        // Written anew for each case, so that no wish from the case before is left in it.
        const QString path = write("a.ofd", ofdOf({ "one" }));
        QScopedPointer<IKWDocComplianceCheck_Ofd> package(
            kwGlobal()->docManager()->createComplianceCheck(nullptr));
        ASSERT_TRUE(package->openPackage(path));
        QByteArray document = package->readEntry("Doc_0/Document.xml");
        document.replace("</ofd:Document>", QString(view).arg(c.wish).toUtf8());
        ASSERT_TRUE(package->writeEntry("Doc_0/Document.xml", document) && package->savePackage());
        window->setting()->setValue("DefaultNaviIndex", c.chosen);
        QPointer<IKWFixedChildFrame> frame = open(path);
        auto *panel = frame->findChild<KWNaviPanel *>();
        EXPECT_EQ(panel->isVisible(), c.shown) << c.wish << c.chosen;
        frame->invoke("showNaviPanel", { true });
        EXPECT_TRUE(panel->isVisible()) << "who asks for it gets it";
        frame->closeTab();
        EXPECT_TRUE(goes(frame));
    }
}

TEST_F(DocumentWindow, outlineEntriesLeadToTheirPlaces)
{
    IKWFixedChildFrame *frame = openPages(5);
    IKWDocOutline *chapter = frame->getDoc()->outlineManager()->root()->addDown("one");
    // The upper entry leads to page 2 and the one below it to page 4, so the page tells which of
    // them was followed.
    ASSERT_TRUE(chapter && chapter->relocate(2, QPointF(0, 0)));
    ASSERT_TRUE(chapter->addDown("two") && chapter->child(0)->relocate(4, QPointF(0, 0)));
    frame->invoke("showNaviPanel", { true });
    auto *tree = frame->naviPanel()->findChild<QTreeWidget *>();
    ASSERT_TRUE(tree && tree->topLevelItemCount() == 1);
    emit tree->itemClicked(tree->topLevelItem(0)->child(0), 0);
    EXPECT_EQ(frame->getCurPageNo(), 4);
    // Now without the mouse: Return follows the entry that is current in the tree.
    tree->setCurrentItem(tree->topLevelItem(0));
    QTest::keyClick(tree, Qt::Key_Return);
    EXPECT_EQ(frame->getCurPageNo(), 2);
}

TEST_F(DocumentWindow, thumbnailsShowTheirPagesAndFollowTheView)
{
    IKWFixedChildFrame *frame = openPages(30);
    frame->naviPanel()->setCurrentIndex(1);
    frame->invoke("showNaviPanel", { true });
    auto *list = frame->naviPanel()->findChild<KWListWidget *>();
    ASSERT_TRUE(list);
    EXPECT_EQ(list->count(), 30);
    // The pictures are made after the list is filled, so the first one is waited for.
    EXPECT_TRUE(QTest::qWaitFor([=] { return !list->item(0)->icon().isNull(); }));
    const QImage picture = list->item(0)->icon().pixmap(400).toImage();
    EXPECT_EQ(picture.pixel(3, 3), pageColor(1));
    EXPECT_TRUE(list->item(29)->icon().isNull()) << "only what is seen is drawn";
    frame->invoke("jumpToPage", { 30 });
    EXPECT_TRUE(
        QTest::qWaitFor([=] { return list->currentRow() == 29 && !list->item(29)->icon().isNull(); }));
    // The frame in a thumbnail marks the part of the page that the view shows; a page out of view
    // has an empty one.
    EXPECT_FALSE(list->item(29)->data(KWListWidget::FrameRole).toRect().isEmpty());
    EXPECT_TRUE(list->item(0)->data(KWListWidget::FrameRole).toRect().isEmpty());

    QApplication::setActiveWindow(window.get());
    // Row 28 is page 29, as rows count from 0.
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->visualItemRect(list->item(28)).center());
    EXPECT_EQ(frame->getCurPageNo(), 29);
    EXPECT_EQ(QApplication::focusWidget(), frame->getView()) << "page down goes on from there";
}

TEST_F(DocumentWindow, thumbnailsOfRollsShowWhereTheViewStands)
{
    for (const char *size : { "80.0000 3000.0", "8.0000 30000.0" }) { // as many letters as that of the sample
        // Puts a strip of 80 by 3000 points, then one of 8 by 30000, in the place of the A4 size.
        // An equal number of letters keeps the positions noted within the PDF file right.
        IKWFixedChildFrame *frame
            = open(write(QString(size) + ".pdf", pdfOf({ "page" }).replace("595.276 841.89", size)));
        frame->naviPanel()->setCurrentIndex(1);
        frame->invoke("showNaviPanel", { true });
        auto *list = frame->naviPanel()->findChild<KWListWidget *>();
        QScrollBar *bar = frame->getView()->verticalScrollBar();
        bar->setValue(bar->maximum());
        // The lower edge of the frame; with the view at the end of the roll it must come within 4
        // pixels of the end of the thumbnail.
        const auto end = [list] { return list->item(0)->data(KWListWidget::FrameRole).toRect().bottom(); };
        EXPECT_TRUE(QTest::qWaitFor([&] { return qAbs(end() - list->thumbSize(0).height()) < 4; }))
            << size << ": " << end() << " of " << list->thumbSize(0).height();
        // At 8 to 30000 a picture 300 pixels high would be 0.08 pixels wide, which must not be
        // rounded to nothing.
        EXPECT_FALSE(list->thumbSize(0).isEmpty()) << size;
    }
}

// A host's work would wait for it, for minutes where a page is a plan.
TEST_F(DocumentWindow, whatNobodySeesIsNotDrawnBeforeItShows)
{
    QImage picture(2000, 2000, QImage::Format_RGB32);
    picture.fill(Qt::green);
    ASSERT_TRUE(picture.save(folder.filePath("p.png")));
    // Hides the window before it changes the attribute, so that the new value is in force when it
    // is shown again.
    const auto show = [this](bool seen) {
        window->hide();
        window->setAttribute(Qt::WA_DontShowOnScreen, !seen);
        window->show();
    };
    show(false);
    ASSERT_TRUE(window->openFile(folder.filePath("p.png")));
    auto *view = window->currentChildFrame()->findChild<IKWDocViewScene *>();
    const auto isGreen = [=] {
        return view->viewport()->grab().toImage().pixelColor(view->viewport()->rect().center()) == Qt::green;
    };
    // Waits out the 300 ms to see that nothing is drawn in that time; once the window can be seen,
    // the same check has to succeed.
    EXPECT_FALSE(QTest::qWaitFor(isGreen, 300));
    show(true);
    EXPECT_TRUE(QTest::qWaitFor(isGreen));
}

TEST_F(DocumentWindow, picturesHaveAWindowOfTheirOwn)
{
    QImage picture(400, 200, QImage::Format_RGB32);
    picture.fill(Qt::green);
    ASSERT_TRUE(picture.save(folder.filePath("p.png")));
    EXPECT_TRUE(window->openFile(folder.filePath("p.png")));
    IKWChildFrame *frame = window->currentChildFrame();
    ASSERT_STREQ(frame->metaObject()->className(), "ImageChildFrame");
    auto *view = frame->findChild<IKWDocViewScene *>();
    EXPECT_TRUE(QTest::qWaitFor([=] { return view->document() != nullptr; }));
    frame->invoke("setZoomMode", { 0 });
    EXPECT_EQ(view->document()->scale(), 1);
    // Takes a picture of the view and looks at its middle pixel, which the picture covers when it
    // has been drawn.
    const auto isGreen = [=] {
        return view->viewport()->grab().toImage().pixelColor(view->viewport()->rect().center()) == Qt::green;
    };
    EXPECT_TRUE(QTest::qWaitFor(isGreen));
    KWNavigationBar *tabs = window->titleBar()->navigationBar();
    // Goes to the home page and back; no waiting follows, so the picture has to be there at once.
    tabs->setCurrentItem(tabs->findItem(window->homePage()));
    tabs->setCurrentItem(tabs->findItem(frame));
    EXPECT_TRUE(isGreen()) << "behind another tab and back";
    frame->invoke("setZoomMode", { 1, 1 });
    EXPECT_EQ(view->zoomMode(), 0) << "the wrong number of arguments does nothing";

    QApplication::setActiveWindow(window.get());
    auto *zoom = qobject_cast<QComboBox *>(frame->findChild<KWRibbonControl *>("ribb_btn_zoom")->widget());
    zoom->setFocus();
    zoom->lineEdit()->selectAll();
    // The return at the end takes over the value. Were the box to keep the keys, Down would choose
    // another zoom and the 1.5 below would fail.
    QTest::keyClicks(QApplication::focusWidget(), "150\r");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down);
    EXPECT_EQ(view->document()->scale(), 1.5f) << "the key belongs to the page";
    EXPECT_EQ(frame->invoke("GetFilePath", {}), folder.filePath("p.png"));

    const auto button = [=](const char *id) { return frame->findChild<KWRibbonControl *>(id)->widget(); };
    // Switches off and on again in three ways: by the name of a group, by the id of a control, and
    // for the ribbon as a whole.
    for (const bool on : { false, true }) { // by the host
        window->setCompositeEnable("f_print", on);
        window->EnableTools("ribb_btn_page_turnleft", on);
        window->setCompositeVisible("w_tool", on);
        EXPECT_EQ(button("ribb_btn_print")->isEnabled(), on);
        EXPECT_EQ(button("ribb_btn_page_turnleft")->isEnabled(), on);
        EXPECT_EQ(frame->findChild<KWRibbonBar *>()->isVisible(), on);
    }
    EXPECT_TRUE(frame->closeTab());
}
