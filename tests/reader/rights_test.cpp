// Every command that hosts send by name: known in the window where it belongs, and without effect on a
// document that forbids what it does.
#include <QDialog>
#include <QDir>
#include <QLabel>
#include <QLineEdit>

#include "tests/reader/document_window.h"
#include "ui/panel/KWPropertiesFeature.h"
#include "ui/window/KWFixedChildFrame.h"

namespace {

enum Where { Both, Packages, Pdf };

struct Row {
    const char *name;
    Where where;
    QVariantList args; // %1 becomes the folder
};

const QVector<Row> rows = {
    { "getDoc", Both, {} },
    { "getView", Both, {} },
    { "ribbonBar", Both, {} },
    { "getUILoad", Packages, {} },
    { "isOpen", Both, {} },
    { "save", Both, {} },
    { "saveAs", Both, { "%1/out/a.ofd" } },
    { "saveAs", Both, { "%1/out/a.pdf" } },
    { "saveFile", Both, {} },
    { "saveFile", Both, { "%1/out/b.ofd" } },
    { "saveFile", Both, { "%1/out/c.pdf", true } },
    { "saveAsGraySeal", Both, { "%1/out/d.ofd" } },
    { "saveFileWithDispMask", Pdf, { "%1/out/e.pdf" } },
    { "currentFileName", Both, {} },
    { "currentFile", Both, {} },
    { "GetFilePath", Both, {} },
    { "FileSize", Both, {} },
    { "getFileStream", Both, { false } },
    { "setSaveUrl", Both, { "" } },
    { "upLoadFile", Both, { "%1/out/f.ofd", "f" } },
    { "saveFileWithResponse", Both, { "", "" } },
    { "appendFileInOfd", Packages, { "%1/a.ofd", "1" } },
    { "exportFile", Both, { "%1/out/g.txt", 0, 96, "all", 0 } },
    { "exportFile", Both, { "%1/out/g.png", 0, 96, "all", 0 } },
    { "exportImgResource", Both, { "%1/out", "all" } },
    { "getExportStatus", Both, {} },
    { "DocumentModified", Both, {} },
    { "setDocProperty", Both, { "PermsEdit", true } },
    { "setDocProperty", Both, { "PermsPrint", "1,-1" } },
    { "setDocProperty", Both, { "PermsExport", true } },
    { "setDocProperty", Both, { "Title", "x" } },
    { "setDocProperty", Both, { "CustomDatas", QStringList{ "a,b" } } },
    { "getDocProperty", Both, { "PermsEdit" } },
    { "setMetaData", Both, { "a", "b" } },
    { "getMetaData", Both, { "a" } },
    { "setSaveRight", Both, { 1 } },
    { "setPrintRight", Both, { 1 } },
    { "SaveRight", Both, {} },
    { "PrintRight", Both, {} },
    { "setExportEnabled", Both, { true } },
    { "setImportEnabled", Both, { true } },
    { "loadRibbonBar", Both, {} },
    { "updateRibbons", Both, {} },
    { "updateControlProp", Both, { "ribb_btn_annot_pen", "x", true, "enabled" } },
    { "updateToolEnabled", Both, { "ribb_btn_annot_pen", true, {} } },
    { "EnableTools", Both, { "ribb_btn_annot_pen", 1 } },
    { "ribbonControlAction", Both, { "print" } },
    { "ribbonControlAction", Both, { "extractpage" } },
    { "ribbonControlAction", Both, { "clippage" } },
    { "ribbonControlAction", Both, { "antifake" } },
    { "ribbonControlAction", Both, { "watermark" } },
    { "ribbonControlAction", Both, { "clearwatermark" } },
    { "selectRibbinPage", Both, { "tab_page" } },
    { "setMenuBarVisible", Both, { true } },
    { "showNaviPanel", Both, { true } },
    { "getPageCount", Both, {} },
    { "getCurPageNo", Both, {} },
    { "jumpToPage", Both, { 1 } },
    { "GotoFirstPage", Both, {} },
    { "GotoLastPage", Both, {} },
    { "GotoPreviousPage", Both, {} },
    { "GotoNextPage", Both, {} },
    { "GotoPreviousScreen", Both, {} },
    { "GotoNextScreen", Both, {} },
    { "WebSetScrollBarPos", Both, { 0, 0 } },
    { "SetScrollBarPos", Both, { 0, 0 } },
    { "setZoomRadio", Both, { 100 } },
    { "getZoomRadio", Both, {} },
    { "setZoomMode", Both, { 1 } },
    { "setViewRotate", Both, { 0 } },
    { "getViewRotate", Both, {} },
    { "LockScreen", Both, {} },
    { "UnLockScreen", Both, {} },
    { "isLockScreen", Both, {} },
    { "GetCoordinate", Both, {} },
    { "SetCoordinate", Both, { "" } },
    { "GetPageSize", Both, { 1, 0 } },
    { "EnablePages", Both, { "9", true, "" } },
    { "getCasesensitive", Both, {} },
    { "setCasesensitive", Both, { false } },
    { "getWholeWord", Both, {} },
    { "setWholeWord", Both, { false } },
    { "search", Both, { "page", false, false } },
    { "GoToText", Both, { "page", false, false, false, false } },
    { "FindNext", Both, { false } },
    { "SearchText", Both, { "page" } },
    { "GetTextPosition", Both, { 1, "page", false, 0, false } },
    { "ContentText", Both, {} },
    { "GotoBookMark", Both, { "x" } },
    { "GetBookMarks", Packages, {} },
    { "SelectedBookMarkName", Packages, {} },
    { "getTaggedText", Both, { "a" } },
    { "getTaggedRect", Both, { "a" } },
    { "onMoveaction", Both, {} },
    { "SetSelectState", Both, { 4 } },
    { "CursorState", Both, {} },
    { "SetPostilPenWidth", Packages, { 2 } },
    { "addTextAnnot", Both, { 1, "x", "宋体", "12", 10, 10, "#ff0000" } },
    { "deleteAnnot", Both, { 1, 10, 10 } },
    { "insertHandWriting", Packages, { 1, 10, 10, 100, 100, 100, 100, 2, "1,1;50,50;-1,0;-1,-1" } },
    { "maskKeyWord", Both, { "page", 0 } },
    { "getOpeParam", Both, {} },
    { "setOpeParam", Both,
        { "{\"header\":\"AddAnnot_Point\",\"data\":{\"pageno\":\"1\",\"points\":[\"10,10\",\"90,90\"],"
          "\"annotparam\":{\"type\":1}}}" } },
    { "setSealId", Both, { "" } },
    { "autoVerifySign", Both, {} },
    { "GetDocSignsCount", Both, {} },
    { "GetDocDamage", Both, {} },
    { "ShowSignDlg", Both, { 0 } },
    { "ShowSignDlg", Both, { 1 } },
    { "CreateSignature", Both, { "", "0", "", 1, 1, "100*100", "" } },
    { "SeriesSignature", Both, { "", "0", "", 1, 1, 1, "100*100", "", 0 } },
    { "CreateStraddleSignature", Both, { 0, "", "100*100", 2, 1, "50", "" } },
    { "DeleteSignature", Both, { "", "" } },
    { "DestroySignature", Both, {} },
    { "SignatureItem", Both, { -1 } },
    { "SetDisplaySignName", Packages, { "" } },
    { "WebPrint", Both, { 1, "PDF", "all", false, 1, false } },
    { "Print", Both, { 1, "", "all", true, 1, false } },
    { "PrintOut", Both, { "", "all", -1, 1, "" } },
    { "addBarCode", Both, { "123", 1, 10, 10, 0, 0, 100, true, 0 } },
    { "AddWaterMark", Both, { 1, 1, "x", 50, 20, 0, false, 0, 0, "", "#ff0000", 0, 1.0 } },
    { "antiFake", Packages, { "x", "宋体", 20, 16, 45, 0 } },
    { "InsertImageExt", Both, { 1, 10, 10, 0, 0, "%1/a.png", true, 1.0, 0 } },
    { "clearTrackInfo", Both, {} },
    { "addTrackInfo", Both, { "<a/>" } },
    { "PrintWaterMark", Both, { "x", "宋体", 20, 0, 0, 0, 45 } },
    { "AuthSignature", Both, { 0, "x" } },
    { "CreateSignatureByImage", Both, { "", "", "%1/a.png", 100, 100, 1, 1, 1, "100*100", "" } },
    { "FindFirst", Both, {} },
    { "SetPostilPenColor", Both, {} },
    { "saveDialog", Both, {} },
    { "FullScreen", Both, {} },
    { "NormalScreen", Both, {} },
    { "switchFullScreenRead", Both, {} },
    { "switchFullScreenRead", Both, { 1 } },
    { "setDocumentReadOnly", Both, { false } },
    { "close", Both, {} },
};

class Rights : public DocumentWindow {
protected:
    QVariantList filled(const QVariantList &args)
    {
        QVariantList all;
        for (const QVariant &arg : args)
            all << (arg.type() == QVariant::String ? arg.toString().replace("%1", folder.path()) : arg);
        return all;
    }
};

} // namespace

TEST_F(Rights, holdForEveryCommand)
{
    QImage(20, 20, QImage::Format_RGB32).save(folder.filePath("a.png"));
    QDir(folder.path()).mkdir("out");
    QTimer closer; // some say what else is missing, but none that the right is
    QObject::connect(&closer, &QTimer::timeout, &closer, [] {
        if (auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget())) {
            const QString title = dialog->windowTitle(); // two commands are there to open a dialog
            EXPECT_TRUE(qobject_cast<KWMessageBox *>(dialog) || title == "选择颜色" || title == "保存文件")
                << title.toStdString();
            for (const QLabel *label : dialog->findChildren<QLabel *>())
                EXPECT_NE(label->text(), "当前文档不允许编辑");
            dialog->reject();
        }
    });
    closer.start(5);
    for (const char *name : { "a.ofd", "b.pdf" }) {
        const bool pdf = QString(name).endsWith("pdf");
        auto *frame = static_cast<KWFixedChildFrame *>(openPages(2, name));
        IKWDocument *document = frame->getDoc();
        for (const char *right :
            { "PermsEdit", "PermsAnnot", "PermsExport", "PermsSignature", "PermsWatermark", "PrintScreen" })
            document->setDocProperty(right, false);
        document->setDocProperty("PermsPrint", "0,0");
        if (!pdf) { // whoever has set the password may lift what it protects
            ASSERT_TRUE(document->setDocPassword("secret") && document->save());
            const QPointer<IKWFixedChildFrame> gone(frame);
            frame->closeTab();
            ASSERT_TRUE(goes(gone));
            frame = static_cast<KWFixedChildFrame *>(open(folder.filePath(name)));
            document = frame->getDoc();
        }
        for (const QString &command : frame->commandNames())
            EXPECT_TRUE(
                std::any_of(rows.begin(), rows.end(), [&](const Row &row) { return row.name == command; }))
                << command.toStdString() << " has no row here";
        for (const Row &row : rows) {
            const bool belongs = row.where == Both || (row.where == Pdf) == pdf;
            EXPECT_EQ(frame->hasCommand(row.name), belongs) << name << " " << row.name;
            if (!belongs || (pdf && QString(row.args.value(0).toString()).startsWith("Perms")))
                continue;
            const QVariant answer = frame->invoke(row.name, filled(row.args));
            const bool isFile = row.name == QLatin1String("getFileStream"); // which keeps its rights
            EXPECT_TRUE(isFile || !answer.toString().contains("page 1")) << name << " " << row.name;
            EXPECT_FALSE(document->isModified()) << name << " " << row.name;
            EXPECT_TRUE(QDir(folder.filePath("out")).isEmpty()) << name << " " << row.name;
        }
        for (const char *right :
            { "PermsEdit", "PermsAnnot", "PermsExport", "PermsSignature", "PermsWatermark", "PermsPrint" })
            EXPECT_FALSE(document->getDocProperty(right).toBool()) << name << " " << right;
    }
}

// Hosts ask also while the user still reads that the document has ended.
TEST_F(Rights, endWithTheirPeriod)
{
    QDir(folder.path()).mkdir("out");
    QPointer<IKWFixedChildFrame> frame = openPages(2);
    frame->getDoc()->setValidPeriod({ QDate(2020, 1, 1), QDate(2020, 1, 31) });
    EXPECT_TRUE(frame->getDoc()->grants(KWRight::Exports)) << "to who prepares it";
    ASSERT_TRUE(frame->getDoc()->save());
    frame->closeTab();
    ASSERT_TRUE(goes(frame));
    ASSERT_TRUE(window->openFile(folder.filePath("a.ofd")));
    frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(frame && QTest::qWaitFor([] { return QApplication::activeModalWidget() != nullptr; }));
    ASSERT_TRUE(frame->getDoc());
    for (const Row &row : rows) {
        const QString name = row.name;
        if (!name.startsWith("export") && name != "ContentText")
            continue;
        EXPECT_FALSE(frame->invoke(name, filled(row.args)).toString().contains("page 1")) << row.name;
        EXPECT_TRUE(QDir(folder.filePath("out")).isEmpty()) << row.name;
    }
}

// What a host takes back must not stay in the file.
TEST_F(Rights, toCopyAreNotNeededToSave)
{
    for (const char *name : { "a.ofd", "b.pdf" }) {
        IKWFixedChildFrame *frame = openPages(2, name);
        frame->getDoc()->setDocProperty("PermsExport", false);
        frame->getDoc()->setRotate(90, "1");
        EXPECT_TRUE(frame->invoke("saveAs", { folder.filePath(name) }).toBool()) << name;
        EXPECT_FALSE(frame->getDoc()->isModified()) << name;
    }
}

TEST_F(Rights, ofADocumentDoNotBindOtherFiles)
{
    for (const char *name : { "a.ofd", "b.pdf" }) {
        IKWFixedChildFrame *frame = openPages(1, name);
        frame->getDoc()->setDocProperty("PermsExport", false);
        frame->updateRibbons(Controls::Rights);
        QStringList ids{ "OFD2PDF", "PDF2OFD", "PNG2PDF" };
        if (!QString(name).endsWith("pdf"))
            ids << "docmerge"
                << "docsplit";
        for (const QString &id : ids)
            EXPECT_TRUE(enabled(frame, qPrintable("ribb_btn_modify_" + id))) << name << " " << qPrintable(id);
        frame->getDoc()->changeDocStatus(false);
    }
}

TEST_F(Rights, propertiesGoWithTheirWindow)
{
    QPointer<IKWFixedChildFrame> frame = openPages(2);
    const std::function<void()> closeIt = [&] {
        auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        if (!dialog)
            return QTimer::singleShot(5, window.get(), closeIt);
        for (QLineEdit *edit : dialog->findChildren<QLineEdit *>())
            if (edit->isVisible()) {
                edit->setFocus();
                QTest::keyClicks(edit, "abc");
                break;
            }
        frame->invoke("close", {});
    };
    QTimer::singleShot(5, window.get(), closeIt);
    static_cast<KWFixedChildFrame *>(frame.data())
        ->feature<KWPropertiesFeature>()
        ->on_appmenu_docproperty_clicked();
    EXPECT_TRUE(goes(frame));
}
