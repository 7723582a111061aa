// Documents printed for a parent process: into PDF files, which are read again.
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QLabel>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QtTest>

#include "document/IKWDocManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "programs/PagewellPrinter/PrintJob.h"
#include "programs/PagewellPrinter/PrintRequest.h"
#include "programs/PagewellPrinter/PrinterServices.h"
#include "tests/document/sample_files.h"
#include "tests/programs/store.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/print/PrintRun.h"
#include "ui/print/Printers.h"
#include "ui/widgets/KWProgressDialog.h"

namespace {

// Each use ends with KW_DestroyDocInstane(nullptr), so whatever is needed of a document, its text,
// bytes or page picture, is taken out before that call.
IKWDocManager *documents()
{
    void *manager = nullptr;
    KW_CreateDocInstane(&manager, nullptr);
    return static_cast<IKWDocManager *>(manager);
}

// The texts of its pages.
QString textOf(const QString &path)
{
    IKWDocument *document = documents()->open(path, nullptr);
    QString text;
    for (int page = 1; document && page <= document->pageCount(); ++page) {
        for (const stTextChar &character : document->textManager()->getText(page))
            text += QChar(character.code);
    }
    KW_DestroyDocInstane(nullptr);
    // Gaps between the characters depend on the layout, so blanks are dropped and the pages p1 and
    // p2 read p1p2.
    return text.simplified().remove(' ');
}

QByteArray withoutPrinting(const QByteArray &ofd)
{
    IKWDocument *document = documents()->openByStream("a.ofd", ofd, nullptr);
    document->setDocProperty("PermsPrint", "0,-1");
    const QByteArray changed = document->urlContent();
    KW_DestroyDocInstane(nullptr);
    return changed;
}

// Returns void because ASSERT_TRUE needs it; a failure ends only this function, and the test goes
// on.
void writeFile(const QString &path, const QByteArray &content)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
}

} // namespace

class PrintHelper : public testing::Test {
protected:
    // The global object is a member and dies with the fixture, so TearDown takes the pointer back
    // while it still lives.
    void SetUp() override { setKwGlobal(&global); }
    void TearDown() override { setKwGlobal(nullptr); }

    // Closes each window that opens, and notes the messages. The print dialog is handed to `use` before.
    PrintResult print(const QByteArray &document, const QByteArray &settings = "[]",
        const std::function<void(KWAbstractPrintDialog *)> &use = {})
    {
        said.clear();
        QTimer user;
        // The print blocks in the event loops of its windows. The timer goes on ticking in them
        // and plays the user, who notes a message and closes it.
        QObject::connect(&user, &QTimer::timeout, &user, [&] {
            QWidget *window = QApplication::activeModalWidget();
            if (qobject_cast<KWProgressDialog *>(window)) // closing it would stop the print
                return;
            auto *dialog = qobject_cast<KWAbstractPrintDialog *>(window);
            if (dialog && use)
                use(dialog);
            // The labels of the print dialog are no message, so the noted text stays empty when
            // only the dialog was open.
            if (!dialog && window) {
                for (const QLabel *label : window->findChildren<QLabel *>())
                    said += label->text();
            }
            // Closing the print dialog refuses the print, unless the callback has pressed OK
            // before.
            if (window)
                window->close();
        });
        user.start(10);
        return printForParent(
            readPrintRequest("{\"file\":\"" + document.toBase64() + "\",\"printset\":" + settings + "}"));
    }

    PrinterServices global;
    // Must stay above out and preset, as members are initialised in the order of their declaration
    // and both paths come from this folder.
    QTemporaryDir folder;
    const QString out = folder.filePath("out.pdf"), preset = folder.filePath("preset");
    QString said;
};

TEST_F(PrintHelper, aPresetPrintsOnceWithoutAsking)
{
    writeFile(global.userConfigFile("deflautCfg.ini"), "[DefSysCfg]\nprintCfgPath=" + preset.toUtf8() + "\n");
    for (const QByteArray &document : { ofdOf({ "p1", "p2", "p3" }), pdfOf({ "p1", "p2", "p3" }) }) {
        QFile::remove(out);
        // Of two printName lines the last counts, and neither blanks round the equals sign nor
        // Windows line ends matter. With nobody as the printer nothing would reach the file.
        writeFile(preset, "printName=nobody\r\n copyNum = 2\r\nprintName=" + out.toUtf8() + "\r\n");
        EXPECT_EQ(print(document), Printed);
        EXPECT_EQ(textOf(out), "p1p2p3p1p2p3") << "two copies";
        // A preset is used up by the print it served, so the next one asks again.
        EXPECT_FALSE(QFile::exists(preset));
        EXPECT_EQ(print(document), NotPrinted) << "the dialog was closed";
    }
    writeFile(preset, "printName=nobody\n");
    EXPECT_EQ(print(pdfOf({ "p1" })), NotPrinted);
    EXPECT_EQ(said, "");
    QFile::remove(global.userConfigFile("deflautCfg.ini"));
}

// As in the reader: a stranger's seal has a small mark.
TEST_F(PrintHelper, sealsAreJudgedBeforeTheyArePrinted)
{
    IKWOESManager *providers = global.oesManager();
    ASSERT_TRUE(providers->loginProvider(storePin) && providers->loadSealList());
    const stOESInfo *provider = providers->currentProvider();
    KWOESSealData seal;
    ASSERT_TRUE(providers->getSealDataById(provider->seals.value(0).first, &seal));
    stSealData record;
    record.oesEntries = provider->oesEntries;
    record.sealData = seal.sealData;
    record.sealId = seal.sealId;
    record.widthMM = record.heightMM = 40;
    IKWDocument *document = documents()->openByStream("a.ofd", ofdOf({ "p1" }), nullptr);
    ASSERT_TRUE(document && document->signatureManager()->addSignature(1, 300, 400, record, 0));
    // The sealed bytes are kept, so that the same document can be judged twice, against different
    // stores.
    const QByteArray sealed = document->urlContent();
    KW_DestroyDocInstane(nullptr);

    writeFile(global.userConfigFile("deflautCfg.ini"), "[DefSysCfg]\nprintCfgPath=" + preset.toUtf8() + "\n");
    const auto ochre = [&] { // that of the mark
        // Written anew for each call, since the print before removed it.
        writeFile(preset, "printName=" + out.toUtf8() + "\n");
        EXPECT_EQ(print(sealed), Printed);
        IKWDocument *printed = documents()->open(out, nullptr);
        const QImage page = printed ? printed->getPageImage(1, QRectF()) : QImage();
        KW_DestroyDocInstane(nullptr);
        int count = 0;
        // White, black, grey and pure red all have equal green and blue, so the margin of 40
        // counts just the yellowish pixels of the mark.
        for (int y = 0; y < page.height(); ++y)
            for (int x = 0; x < page.width(); ++x)
                count += qGreen(page.pixel(x, y)) > qBlue(page.pixel(x, y)) + 40;
        return count;
    };
    EXPECT_EQ(ochre(), 0);
    const QByteArray store = qgetenv("SOFTSEAL_STORE");
    // Against an empty store the same seal is a stranger's. The variable belongs to the whole
    // process and is put back, as later tests need the filled store.
    qputenv("SOFTSEAL_STORE", folder.filePath("empty").toUtf8());
    EXPECT_GT(ochre(), 20);
    qputenv("SOFTSEAL_STORE", store);
    QFile::remove(global.userConfigFile("deflautCfg.ini"));
}

TEST_F(PrintHelper, saysWhatCannotBePrinted)
{
    // The picture is only the signature of a PNG file, which is neither OFD nor PDF.
    const QByteArray ofd = ofdOf({ "p1" }), picture = "\x89PNG\r\n\x1a\n";
    const struct {
        QByteArray document, settings;
        PrintResult result;
        const char *message;
    } cases[] = {
        { "", "[]", NoDocument, "文档内容不能为空" },
        { picture, "[]", NotPrinted, "不支持打开该格式的文件!" },
        { ofd.left(100), "[]", NotPrinted, "不支持打开该格式的文件!" },
        { withoutPrinting(ofd), "[]", NotPrinted, "当前文档不允许打印" },
        { ofd, R"([{"name":"Name","value":"nobody|:|/tmp/a.pdf","enable":"true"}])", NotPrinted,
            "打印机不存在" },
        { ofd, R"({"name":"name"})", NotPrinted, "" },
    };
    for (const auto &row : cases) {
        EXPECT_EQ(print(row.document, row.settings), row.result) << row.message;
        EXPECT_EQ(said, row.message);
    }
}

TEST_F(PrintHelper, theDialogOffersWhatTheParentAllows)
{
    // The printers are a list divided by |:|, of which the dialog shows the one that exists. A
    // false enable locks the field, 150 copies are cut to 99, and an entry without a value is
    // passed over.
    const QByteArray settings = R"([{"name":"name","value":"nobody|:|)" + pdfFilePrinter().toUtf8()
        + R"(","enable":"false"},{"name":"COPY","value":"150","enable":"True"},{"name":"else"}])";
    const PrintResult result = print(
        ofdOf({ "p1", "p2", "p3", "p4", "p5" }), settings, [this](KWAbstractPrintDialog *dialog) {
            auto *printer = dialog->findChild<QComboBox *>("printer");
            EXPECT_EQ(printer->count(), 1);
            EXPECT_FALSE(printer->isEnabled());
            EXPECT_EQ(dialog->findChild<QSpinBox *>("printnumber")->value(), 99);
            // Index 1 chooses the odd pages: 1, 3 and 5 of the five, hence 1 / 3.
            dialog->findChild<QComboBox *>("scope")->setCurrentIndex(1);
            EXPECT_EQ(dialog->findChild<QLabel *>("pageDesc")->text(), "1 / 3");
            dialog->setPrinters({ out }, false); // so that no file dialog opens
            dialog->findChild<QAbstractButton *>("dlgOK")->click();
        });
    EXPECT_EQ(result, Printed);
    EXPECT_EQ(textOf(out), "p1p3p5");
}

TEST_F(PrintHelper, aPageThatCannotBeReadIsNoEmptySheet)
{
    // The object is broken XML, yet the document itself opens; the error comes only when the page
    // is printed.
    IKWDocument *document = documents()->openByStream("a.ofd", ofdOfObjects("<ofd:Broken"), nullptr);
    ASSERT_TRUE(document);
    PrintOrder order;
    order.layout.pages = { 1 };
    order.layout.sheet = QSizeF(595, 842);
    order.layout.printable = QRectF(QPointF(), order.layout.sheet);
    order.flags = PrintBody;
    order.pdfFile = folder.filePath("old.pdf");
    writeFile(order.pdfFile, "old");
    {
        // The inner block ends the run before the document it prints is destroyed.
        PrintRun run(document, order, nullptr);
        QSignalSpy finished(&run, &PrintRun::finished);
        run.start();
        EXPECT_TRUE(finished.wait(60000));
        EXPECT_FALSE(run.isComplete());
        EXPECT_EQ(run.error(), "第1页的内容无法打印");
    }
    KW_DestroyDocInstane(nullptr);
    // Three bytes are the old content: a print that fails leaves the file that was there.
    EXPECT_EQ(QFileInfo(order.pdfFile).size(), 3);
}

TEST_F(PrintHelper, twoPrintsThatEndTogetherBothStay)
{
    const QByteArray home = qgetenv("HOME");
    // The name is chosen under HOME, so this keeps the test out of the user's own documents.
    qputenv("HOME", QFile::encodeName(folder.path()));
    IKWDocument *document = documents()->openByStream("合同.ofd", ofdOf({ "p1" }), nullptr);
    document->setTemporaryName("合同", QString());
    PrintOrder order;
    order.layout.pages = { 1 };
    order.layout.sheet = QSizeF(595, 842);
    order.layout.printable = QRectF(QPointF(), order.layout.sheet);
    order.pdfFile = pdfFileFor(document);
    order.isNewFile = true;
    // The name has been chosen, and another print takes it before this one writes. As isNewFile is
    // set, the run must leave those 16 bytes alone and go to the next name, the one with (2).
    writeFile(order.pdfFile, "of another print");
    {
        PrintRun run(document, order, nullptr);
        QSignalSpy finished(&run, &PrintRun::finished);
        run.start();
        EXPECT_TRUE(finished.wait(60000));
        EXPECT_TRUE(run.isComplete());
    }
    KW_DestroyDocInstane(nullptr);
    EXPECT_EQ(QFileInfo(order.pdfFile).size(), 16);
    EXPECT_GT(QFileInfo(folder.filePath("Documents/合同(2).pdf")).size(), 16);
    qputenv("HOME", home);
}
