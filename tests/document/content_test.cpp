// What a document says of itself, and what it asks for when it opens or is clicked.
#include <QDir>
#include <QFile>
#include <algorithm>
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <thread>

#include "document/IKWDocActionManager.h"
#include "document/IKWDocAttachedManager.h"
#include "document/IKWDocComplianceCheck_Ofd.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocFormManager.h"
#include "document/IKWDocWatermarkManager.h"
#include "tests/document/page_texts.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// A package with other parts in place of those that ofdOf makes.
static QString changedPackage(const QString &name, const QList<QPair<QByteArray, QByteArray>> &changes)
{
    const QString path = writeTestFile(name, ofdOf({ "one", "two" }));
    QScopedPointer<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    EXPECT_TRUE(package->openPackage(path));
    for (const auto &change : changes) {
        // The key holds the part's name, a bar, and the text to look for:
        // "Doc_0/PublicRes.xml|2016" is the text 2016 in Doc_0/PublicRes.xml. The bar is needed
        // even with nothing after it. Without one, indexOf gives -1, and left(-1) and mid(0) both
        // return the whole key, so the name itself would be searched for.
        QByteArray part = package->readEntry(change.first.left(change.first.indexOf('|')));
        const QByteArray before = change.first.mid(change.first.indexOf('|') + 1);
        // Catches a change that no longer fits what ofdOf writes, since replace would then quietly
        // change nothing. An empty text counts as contained in whatever array it is looked for, so
        // a change that brings a new part passes here.
        EXPECT_TRUE(part.contains(before)) << before.toStdString();
        // With no text to look for, the new content becomes the whole part, which is how parts
        // such as Doc_0/Files.xml come into the package. Otherwise replace changes each place
        // where the text stands, not just the first.
        EXPECT_TRUE(package->writeEntry(change.first.left(change.first.indexOf('|')),
            before.isEmpty() ? change.second : part.replace(before, change.second)));
    }
    EXPECT_TRUE(package->savePackage());
    return path;
}

TEST(Content, KeepsPropertiesAndCustomData)
{
    const QString path = writeTestFile("properties.ofd", ofdOf({ "one" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_EQ(document->getDocProperty("Title").toString(), "Test");
    EXPECT_EQ(document->getDocProperty("Title", 0).toString(), "Test");
    // Setting the value that is already there must not count as a change. The next line would
    // otherwise report a document as modified that nobody has touched.
    document->setDocProperty("Title", "Test");
    EXPECT_FALSE(document->isModified()); // nothing new
    document->setDocProperty("Title", "合同");
    document->setDocProperty("Creator", "nobody"); // read only
    EXPECT_TRUE(document->isModified());
    document->setDocProperty("CustomDatas", QStringList({ "a,1", "b,2,3", "c,4" }));
    // The second list takes the place of the first. From a=1, b="2,3", c=4 it makes a=5 and
    // b="2,3", and c is gone because the list doesn't name it. After saving, a still comes before
    // b, although this call names b first.
    document->setDocProperty("CustomDatas", QStringList({ "b,2,3", "a,5" }));
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_EQ(document->getDocProperty("Title").toString(), "合同");
    EXPECT_NE(document->getDocProperty("Creator").toString(), "nobody");
    EXPECT_EQ(document->getDocProperty("CustomDatas").toStringList(), QStringList({ "a,5", "b,2,3" }));
    // An entry is split at its first comma alone, so "b,2,3" is the name b with the value "2,3".
    EXPECT_EQ(document->getDocumentMetaData("b"), "2,3");
    // Index 0 is "a,5" in the order checked above, so b is left for the deletion by name that
    // follows.
    document->deleteDocumentMetaDataByIndex(0);
    EXPECT_EQ(document->getDocProperty("CustomDatas").toStringList(), QStringList("b,2,3"));
    document->deleteDocumentMateData("b");
    EXPECT_EQ(document->getDocumentMetaDataCount(), 0);
    EXPECT_FALSE(document->getDocProperty("Nonsense").isValid());
    docManager()->close(document);
}

TEST(Content, ShowsEachDocumentOfAPackage)
{
    // The second document has the second page alone.
    const QString path = writeTestFile("bodies.ofd", ofdOf({ "one", "two" }));
    QScopedPointer<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    ASSERT_TRUE(package->openPackage(path));
    const QByteArray bodies = package->readEntry("OFD.xml");
    // From the first DocBody up to the closing tag of the root is the piece to double. It goes
    // back in just before that closing tag, with another document part and another title, so the
    // package lists two documents.
    const int begin = bodies.indexOf("<ofd:DocBody>"), end = bodies.indexOf("</ofd:OFD>");
    QByteArray second = bodies.mid(begin, end - begin);
    second.replace("Document.xml", "Second.xml").replace("Test", "Annex");
    ASSERT_TRUE(package->writeEntry("OFD.xml", bodies.left(end) + second + bodies.mid(end)));
    QByteArray pages = package->readEntry("Doc_0/Document.xml");
    const int first = pages.indexOf("<ofd:Page ");
    // Cuts from the first page element up to the start of the second one. What remains still
    // points to the second page's own content, which is why pageColor(2) is expected after the
    // switch below.
    pages.remove(first, pages.indexOf("<ofd:Page ", first + 1) - first);
    // The ban on export stands in the second document alone. The checks below rely on that: a
    // request for the first document passes, and one that takes in the second is refused.
    pages.replace(
        "</ofd:Pages>", "</ofd:Pages><ofd:Permissions><ofd:Export>false</ofd:Export></ofd:Permissions>");
    ASSERT_TRUE(package->writeEntry("Doc_0/Second.xml", pages));
    ASSERT_TRUE(package->savePackage());
    EXPECT_TRUE(docManager()->mayExport(path));
    // The ending "?docIndex=1" on a file name picks a document of the package, counted from 0, so
    // this is the annex.
    const QString annexName = path + "?docIndex=1", taken = testFile("taken.pdf");
    // documentConvert gives 0 for success and another number for failure, so the comparison turns
    // its answer into a plain yes or no.
    const auto convert = [&](const QString &name, const char *pages) {
        return docManager()->documentConvert(name, taken, "ofd", "pdf", 1, pages, 0) == 0;
    };
    EXPECT_FALSE(docManager()->docConvertFromMutilFile(testFile("merged.ofd"), QString(), { path }))
        << "which takes all documents";
    EXPECT_FALSE(convert(path, "*")) << "so does this";
    // A page range stays within the first document, which has two pages and doesn't forbid export.
    // The "*" above reaches the annex too and fails on its permissions.
    EXPECT_TRUE(convert(path, "1-2"));

    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_FALSE(convert(path, "*"));
    EXPECT_FALSE(convert(annexName, "*")) << "an open document speaks for itself alone";
    IKWDocument *open = docManager()->open(annexName, nullptr);
    EXPECT_TRUE(docManager()->mayExport(path));
    EXPECT_FALSE(docManager()->mayExport(annexName));
    docManager()->close(open);
    EXPECT_EQ(document->documentCount(), 2);
    EXPECT_EQ(document->getDocProperty("Title", 1).toString(), "Annex");
    EXPECT_EQ(document->pageCount(), 2);
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(1));
    // Pages are counted from 1, so 0 means that no signal has come. The refused switch must leave
    // it at 0, and the good one reports page 1 of the new document.
    int loaded = 0;
    QObject::connect(document, &IKWDocument::pageLoaded, [&](int page) { loaded = page; });
    // There are two documents, with the indices 0 and 1, so 2 is the first index out of range.
    EXPECT_FALSE(document->switchDoc(2));
    EXPECT_EQ(loaded, 0);
    EXPECT_TRUE(document->switchDoc(1));
    EXPECT_EQ(loaded, 1);
    EXPECT_EQ(document->pageCount(), 1);
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(2));
    EXPECT_FALSE(document->exportToFile(taken, "all")) << "which the first one permits";
    // After the switch the annex's own permissions count, and they forbid export. Granting the
    // right here lets the exports below run, so that they can show which pages they write.
    document->setRight(KWRight::Exports, true);

    for (const QString &name : { QStringLiteral("annex.pdf"), QStringLiteral("annex.ofd") }) {
        const QString copy = QFileInfo(path).dir().filePath(name);
        bool exported = false; // beside the window, as its dialog does it
        // The join comes before the result is read, so the plain bool needs no lock. The document
        // is used from a thread other than the one that opened it, but not from both at once.
        std::thread([&] { exported = document->exportToFile(copy, "all"); }).join();
        ASSERT_TRUE(exported);
        IKWDocument *annex = docManager()->open(copy, nullptr);
        ASSERT_TRUE(annex);
        // The bound is at most one, so a copy of a kind that reports no count of documents passes
        // as well.
        EXPECT_LE(annex->documentCount(), 1);
        EXPECT_EQ(annex->pageCount(), 1);
        EXPECT_EQ(annex->getPageImage(1, QRectF()).pixel(10, 10), pageColor(2)) << name.toStdString();
        docManager()->close(annex);
    }

    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const TestServer server(file.readAll(), "bodies.ofd");
    // The document opened first has itself moved on to index 1 by now. Opening that index by name,
    // from the disk or from the server, must still give an object of its own, which can be closed
    // without harm to the first.
    for (const QString &name : { path, server.address() }) { // beside the first one, by its own name
        IKWDocument *annex = docManager()->open(name + "?docIndex=1", nullptr);
        ASSERT_TRUE(annex);
        EXPECT_NE(annex, document);
        EXPECT_EQ(annex->pageCount(), 1) << name.toStdString();
        docManager()->close(annex);
    }
    docManager()->close(document);
}

TEST(Content, ReadsActionsAndWritesFilesOnlyWhenAsked)
{
    // Three actions on one click, one for each kind of target: an address made of Base and URI, a
    // place on the page with ID 200, and an attachment named by its ID. getAction must give them
    // back in this order.
    const QByteArray click
        = "<ofd:Actions>"
          "<ofd:Action Event=\"CLICK\"><ofd:URI URI=\"a.html\" Base=\"http://h\"/></ofd:Action>"
          "<ofd:Action Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"XYZ\" PageID=\"200\" Left=\"10\""
          " Top=\"20\" Right=\"0\" Bottom=\"0\" Zoom=\"2\"/></ofd:Goto></ofd:Action>"
          "<ofd:Action Event=\"CLICK\"><ofd:GotoA AttachID=\"file-b\"/></ofd:Action></ofd:Actions>";
    // The first change puts the actions right behind an object's opening tag, so they become its
    // children. The two attachments share one file and differ in ID and name, so the answer
    // "b.xml" below proves that the ID was followed and that the name was joined with the format.
    const QString path = changedPackage("actions.ofd",
        { { "Doc_0/Pages/Page_0/Content.xml|Stroke=\"false\">", "Stroke=\"false\">" + click },
            { "Doc_0/Document.xml|</ofd:Pages>",
                "</ofd:Pages><ofd:Actions><ofd:Action Event=\"DO\"><ofd:Goto><ofd:Bookmark Name=\"start\"/>"
                "</ofd:Goto></ofd:Action></ofd:Actions><ofd:Attachments>Files.xml</ofd:Attachments>" },
            { "Doc_0/Files.xml|",
                "<ofd:Attachments xmlns:ofd=\"http://www.ofdspec.org/2016\">"
                "<ofd:Attachment ID=\"file-a\" Name=\"a\" Format=\"xml\"><ofd:FileLoc>/OFD.xml</ofd:FileLoc>"
                "</ofd:Attachment><ofd:Attachment ID=\"file-b\" Name=\"b\" "
                "Format=\"xml\"><ofd:FileLoc>/OFD.xml"
                "</ofd:FileLoc></ofd:Attachment></ofd:Attachments>" } });
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocActionManager *actions = document->actionManager();
    const QList<stActionInfo> open = actions->getDocOpenAction();
    ASSERT_EQ(open.size(), 1);
    EXPECT_EQ(open[0].type, 1);
    EXPECT_EQ(open[0].name, "start");

    EXPECT_TRUE(actions->hasAction(10, 10, 1));
    EXPECT_FALSE(actions->hasAction(100, 100, 1));
    // Page numbers start at 1, so page 0 has no actions, even at a point that has some on page 1.
    EXPECT_FALSE(actions->hasAction(10, 10, 0));
    const QList<stActionInfo> clicked = actions->getAction(10, 10, 1);
    ASSERT_EQ(clicked.size(), 3);
    EXPECT_EQ(clicked[2].name, "b.xml");
    EXPECT_EQ(clicked[0].type, 3);
    EXPECT_EQ(clicked[0].name, "http://h/a.html");
    EXPECT_EQ(clicked[1].type, 0);
    EXPECT_EQ(clicked[1].page, 2);
    EXPECT_EQ(clicked[1].destType, "XYZ");
    // The destination is given in millimetres and comes back in pixels at 96 to the inch, with the
    // fraction dropped: 10 mm are 37.8 pixels and give 37, and 20 mm are 75.6 and give 75.
    EXPECT_EQ(clicked[1].rect.topLeft(), QPointF(37, 75));
    EXPECT_TRUE(actions->getAction(100, 100, 1).isEmpty());

    // Names from documents lead nowhere, and what is opened stays the user's own.
    stActionInfo sound;
    sound.type = 4;
    sound.name = "../../.profile";
    sound.data = "first";
    const QFileInfo first(actions->extractFile(sound)), around(first.path());
    const QString folder = first.path();
    // The folders in the name and the dot at its front are dropped, so "../../.profile" becomes
    // "profile" in the folder that extractFile chose.
    EXPECT_EQ(first.fileName(), "profile");
    // The mask keeps Qt's bits for the user, the group and others and leaves out the separate
    // owner bits. Equality then means that the folder is open to its user and closed to the group
    // and to others.
    EXPECT_EQ(around.permissions() & 0xfff, QFile::ReadUser | QFile::WriteUser | QFile::ExeUser);
    EXPECT_TRUE(folder.startsWith(QDir::tempPath()));
    sound.name = "a.mp3";
    // The same name with the same content leads to the same file, however often it is asked for.
    // Other content under that name gets a number, as "a(1).mp3" below, so a file that may be open
    // in a player isn't overwritten.
    EXPECT_EQ(actions->extractFile(sound), folder + "/a.mp3");
    EXPECT_EQ(actions->extractFile(sound), folder + "/a.mp3");
    sound.data = "second";
    EXPECT_EQ(actions->extractFile(sound), folder + "/a(1).mp3");
    EXPECT_EQ(actions->extractFile(stActionInfo()), "");
    docManager()->close(document);
}

TEST(Content, RemovesWatermarksOfOtherMakersToo)
{
    const QString path = writeTestFile("watermark.ofd", ofdOf({ "one" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    KWWatermarkParam mark;
    mark.text = "内部";
    mark.fontSize = 40;
    mark.opacity = mark.scale = 1;
    mark.pages = "1";
    // With 0 as the last argument the mark becomes part of the document, and after saving it is
    // found in the page's annotation part. The values 1 and 2, used in the next test, leave the
    // document unmodified.
    ASSERT_TRUE(document->watermarkManager()->addWatermark(mark, 0));
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    QScopedPointer<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    ASSERT_TRUE(package->openPackage(path));
    const QString part = "Doc_0/Pages/Page_0/Annotation.xml";
    QByteArray annots = package->readEntry(part);
    // Makes sure there is something to take away. If the attribute were written differently, the
    // replace below would do nothing, and the test would pass without having tried a mark that
    // lacks it.
    ASSERT_TRUE(annots.contains(" Subtype=\"FreeText\"")) << annots.toStdString();
    ASSERT_TRUE(package->writeEntry(part, annots.replace(" Subtype=\"FreeText\"", "")));
    ASSERT_TRUE(package->savePackage());

    document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_TRUE(document->watermarkManager()->clearWatermark());
    // clearWatermark tells whether it removed something. The second call therefore also proves
    // that the first one left no mark behind.
    EXPECT_FALSE(document->watermarkManager()->clearWatermark()) << "none is left";
    docManager()->close(document);

    document = docManager()->open(writeTestFile("watermark.pdf", pdfOf({ "one", "two" })), nullptr);
    ASSERT_TRUE(document);
    EXPECT_FALSE(document->watermarkManager()->clearWatermark());
    // The mark stands on the second page while the first has none, so clearing must not stop at a
    // page without marks.
    mark.pages = "2";
    ASSERT_TRUE(document->watermarkManager()->addWatermark(mark, 0));
    EXPECT_TRUE(document->watermarkManager()->clearWatermark());
    EXPECT_FALSE(document->watermarkManager()->clearWatermark());
    docManager()->close(document);
}

TEST(Content, DrawsWatermarksThatAreOnlyShownOrPrinted)
{
    IKWDocument *document = docManager()->open(writeTestFile("marks.pdf", pdfOf({ "one", "two" })), nullptr);
    ASSERT_TRUE(document);
    KWWatermarkParam mark;
    mark.type = PictureMark;
    mark.alignment = 8; // bottom right
    mark.offsetX = -10;
    mark.opacity = 1;
    mark.scale = 2;
    mark.pages = "2";
    mark.image = QPixmap(20, 10);
    mark.image.fill(Qt::blue);
    EXPECT_TRUE(document->watermarkManager()->addWatermark(mark, 1));
    // The picture of 20 x 10 is drawn at twice its size, 40 x 20, and moved 10 pixels to the left.
    // On a page of 794 x 1123 it covers x from 744 to 784 and y from 1103 to 1123. This point, 764
    // and 1113, is its middle, and x = 790 further down lies in the gap beside it.
    const QPoint inside(794 - 10 - 20, 1123 - 10);
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(inside), 0xffffffff);
    EXPECT_EQ(document->getPageImage(2, QRectF()).pixel(inside), 0xff0000ff);
    EXPECT_EQ(document->getPageImage(2, QRectF()).pixel(790, 1115), 0xffffffff);
    document->setRotate(90);
    // Turned clockwise, the old x becomes the new y, and the distance from the bottom becomes the
    // new x. The middle of the mark moves from (764, 1113) to about (10, 764), so the mark turns
    // with its page.
    EXPECT_EQ(document->getPageImage(2, QRectF()).pixel(10, 794 - 30), 0xff0000ff);
    KWPrintPageParams params;
    params.flags = 0x101;
    // The mark added with 1 is on the screen alone, so the paper stays white here until the same
    // mark is added with 2. The point is the unturned one, because the view's rotation doesn't
    // reach the printed page.
    EXPECT_EQ(document->printPage(2, params).pixel(inside), 0xffffffff);
    EXPECT_TRUE(document->watermarkManager()->addWatermark(mark, 2));
    EXPECT_EQ(document->printPage(2, params).pixel(inside), 0xff0000ff);
    EXPECT_FALSE(document->isModified());
    docManager()->close(document);
}

TEST(Content, StartsNewDocumentsAndConvertsFiles)
{
    for (int kind : { 0, 4 }) {
        IKWDocument *document = docManager()->newDocument(kind, QSizeF(100, 50));
        ASSERT_TRUE(document) << kind;
        EXPECT_EQ(document->docType(), kind);
        EXPECT_TRUE(document->isTemporary());
        EXPECT_EQ(document->pageCount(), 1);
        // The size is given in millimetres: at 96 pixels to the inch, 100 mm are 377.95 and 50 mm
        // are 188.98, rounded to 378 and 189.
        EXPECT_EQ(document->pageSize(1), QSize(378, 189));
        EXPECT_EQ(docManager()->findDocument(document->filePath()), document);
        const QString path = testFile(kind ? "new.pdf" : "new.ofd");
        EXPECT_FALSE(document->save()); // nowhere yet
        // From here on the document belongs to the new file. It is no longer temporary, and the
        // plain save that failed a moment ago works.
        EXPECT_TRUE(document->saveAs(path, false, true)) << document->lastError().toStdString();
        EXPECT_FALSE(document->isTemporary());
        EXPECT_TRUE(document->save());
        docManager()->close(document);
        EXPECT_EQ(docManager()->filePageCount(path), 1);
    }
    EXPECT_EQ(docManager()->newDocument(7, QSizeF(100, 50)), nullptr);

    const QString source = writeTestFile("convert.ofd", ofdOf({ "one", "two", "three" }));
    EXPECT_TRUE(docManager()->OFD2PDF(source, testFile("converted.pdf"), 1, "1,3", 0));
    EXPECT_EQ(docManager()->filePageCount(testFile("converted.pdf")), 2);
    EXPECT_EQ(
        docManager()->documentConvert(testFile("missing.ofd"), testFile("x.pdf"), "ofd", "pdf", 1, "", 0), 1);
    EXPECT_TRUE(docManager()->engineVersion().startsWith("2.1.0.12"));
}

TEST(Content, ChecksThePartsOfAPackage)
{
    // Four faults in four parts: a missing end tag, a wrong namespace, an element in the wrong
    // place and a word where a number belongs. As no two share a part, the list of faulty parts
    // shows which faults were found.
    const QString path = changedPackage("faulty.ofd",
        { { "Doc_0/Pages/Page_1/Content.xml|</ofd:Page>", "" }, { "Doc_0/PublicRes.xml|2016", "2015" },
            { "Doc_0/Document.xml|</ofd:CommonData>", "<ofd:MaxUnitID>9</ofd:MaxUnitID></ofd:CommonData>" },
            { "Doc_0/Pages/Page_0/Content.xml|Size=\"4\"", "Size=\"big\"" } });
    QScopedPointer<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    ASSERT_TRUE(package->openPackage(path));
    QStringList faulty;
    package->checkSchema(
        [&](const QString &part, const QString &, const QString &, const QString &, int line) {
            // One fault can lead to several messages, so a part is noted once. Messages without a
            // line number are left out. The sorting below makes the result independent of the
            // order in which parts are checked.
            if (!faulty.contains(part) && line > 0)
                faulty.append(part);
        },
        0);
    faulty.sort();
    EXPECT_EQ(faulty,
        QStringList({ "Doc_0/Document.xml", "Doc_0/Pages/Page_0/Content.xml",
            "Doc_0/Pages/Page_1/Content.xml", "Doc_0/PublicRes.xml" }));
    EXPECT_TRUE(package->closePackage());
    // A second close has nothing to close and says so, and reading from a closed package gives
    // empty content. The same object can then open a package again.
    EXPECT_FALSE(package->closePackage());
    EXPECT_TRUE(package->readEntry("OFD.xml").isEmpty());
    EXPECT_TRUE(package->openPackage(path)); // the same path again
    EXPECT_FALSE(package->openPackage(writeTestFile("no.zip", "text")));
}

TEST(Content, MakesPagesFormsWithFields)
{
    const QString path = writeTestFile("form.ofd", ofdOf({ "one", "two" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocFormManager *form = document->formManager();
    EXPECT_FALSE(form->addField("<Field/>")); // no form is open
    EXPECT_FALSE(form->loadTemplate(3));
    EXPECT_FALSE(document->isModified());
    EXPECT_TRUE(form->create(0));
    ASSERT_TRUE(form->loadTemplate(1));
    EXPECT_FALSE(form->addField("<Field"));
    EXPECT_TRUE(form->addField("<Field/>"));
    EXPECT_TRUE(form->addField("<Field/>"));
    // Fields are counted from 0, so the two just added are 0 and 1, and 2 on the next line is out
    // of range.
    EXPECT_TRUE(form->changeField(1, "<Field><TextBox Value=\"张三\"/></Field>"));
    EXPECT_FALSE(form->changeField(2, "<Field/>"));
    // The changed field moves up from 1 to 0, so deleting index 1 fails afterwards. The field with
    // the name in it is the one that is saved and found again at index 0.
    EXPECT_TRUE(form->deleteField(0));
    EXPECT_FALSE(form->deleteField(1));
    ASSERT_TRUE(document->save());
    docManager()->close(document); // with its form open

    document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    form = document->formManager();
    ASSERT_TRUE(form->loadTemplate(1));
    ASSERT_EQ(form->fieldCount(), 1);
    EXPECT_TRUE(form->fieldContent(0).contains("张三"));
    EXPECT_EQ(form->fieldContent(1), "");
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(1));
    docManager()->close(document);
}

TEST(Content, CarriesAttachments)
{
    const QString path = writeTestFile("attached.ofd", ofdOf({ "one" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocAttachedManager *attached = document->attachedManager();
    EXPECT_EQ(attached->attachedCount(), 0);
    EXPECT_TRUE(attached->getAttachInfo(0).name.isEmpty());
    EXPECT_TRUE(attached->addAttached(writeTestFile("合同.txt", "the first text")));
    EXPECT_TRUE(attached->addAttached(writeTestFile("big.bin", QByteArray(5000, 'x'))));
    // An attachment is known by its file name. This third call brings new content for a name that
    // is already there, so the count after reopening is 2, and the export gives "another text".
    EXPECT_TRUE(attached->addAttached(writeTestFile("合同.txt", "another text"))); // replaces the first
    EXPECT_FALSE(attached->addAttached(testFile("missing.txt")));
    EXPECT_FALSE(attached->lastError().isEmpty());
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    attached = document->attachedManager();
    ASSERT_EQ(attached->attachedCount(), 2);
    // The order after reopening is left open. The comparison gives 1 if the big file comes first
    // and 0 if not, which is the index of the text file either way, and 1 - text is that of the
    // other.
    const int text = attached->getAttachInfo(0).name == "big.bin";
    EXPECT_EQ(attached->getAttachInfo(text).name, "合同.txt");
    EXPECT_EQ(attached->getAttachInfo(text).sizeText, "<1KB");
    EXPECT_TRUE(attached->getAttachInfo(1 - text).sizeText.endsWith(" KB"));
    const QString target = testFile("exported.txt");
    EXPECT_TRUE(attached->exportAttached(text, target));
    QFile file(target);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), "another text");
    EXPECT_FALSE(attached->exportAttached(5, target));
    ASSERT_TRUE(attached->addAttached(writeTestFile("nothing.txt", "")));
    // The target still holds the 12 bytes of the export before. A size of 0 shows that exporting
    // an empty attachment also clears what was in the file.
    EXPECT_TRUE(attached->exportAttached(2, target));
    EXPECT_EQ(QFileInfo(target).size(), 0);
    EXPECT_TRUE(attached->deleteAttached(2));
    // The target is a file, so nothing can be created below it, and the export has to report the
    // failure.
    EXPECT_FALSE(attached->exportAttached(text, target + "/below.txt"));
    EXPECT_FALSE(attached->deleteAttached(5));
    EXPECT_TRUE(attached->deleteAttached(text));
    EXPECT_EQ(attached->attachedCount(), 1);
    docManager()->close(document);
}

TEST(Content, TagsObjectsOfItsPages)
{
    const QString path = writeTestFile("tagged.ofd", ofdOf({ "one\nmore", "two", "three" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocCustomTagManager *tags = document->customTagManager();
    IKWDocCustomTag *root = tags->root();
    ASSERT_TRUE(root);
    EXPECT_EQ(root->childCount(), 0);
    EXPECT_FALSE(tags->exportCustomTagToXml(testFile("none.xml")));
    EXPECT_FALSE(QFile::exists(testFile("none.xml")));
    IKWDocCustomTag *heading = root->addDown("Heading");
    ASSERT_TRUE(heading);
    // The root has no parent, so nothing can stand beside it. For the heading the same kind of
    // call works, and the new tag before it moves it from index 0 to 1.
    EXPECT_EQ(root->addNext("x"), nullptr);
    EXPECT_TRUE(heading->addPrev("Number"));
    EXPECT_EQ(heading->indexInParent(), 1);
    EXPECT_TRUE(heading->relocate(3, 303, false));
    // With true the object is added to those the tag already has, so the tag now covers 303 on
    // page 3 and 104 on page 1. Page 1 comes first in the list, although it was added last.
    EXPECT_TRUE(heading->relocate(1, 104, true));
    EXPECT_EQ(heading->page(), 1);
    EXPECT_EQ(heading->objectReferences().size(), 2);
    EXPECT_EQ(heading->objectReferences().first().page, 1) << "where a click leads";
    EXPECT_TRUE(heading->text().contains("three") && heading->text().contains("more"));
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    tags = document->customTagManager();
    root = tags->root();
    ASSERT_EQ(root->childCount(), 2);
    heading = root->child(1);
    EXPECT_EQ(heading->name(), "Heading");
    const QString file = testFile("tags.xml");
    // Written while both tags are still there. The import at the end can therefore bring back the
    // heading that is removed in between.
    EXPECT_TRUE(tags->exportCustomTagToXml(file));
    EXPECT_TRUE(heading->remove());
    EXPECT_EQ(root->childCount(), 1);
    EXPECT_FALSE(tags->importCustomTagFromXml(writeTestFile("bad.xml", "<a>")));
    // A file that can't be read as XML leaves the tags as they were, down to the same root object.
    // After the good import the root is asked for anew, not taken from the old pointer.
    EXPECT_EQ(tags->root(), root);
    EXPECT_TRUE(tags->importCustomTagFromXml(file));
    EXPECT_EQ(tags->root()->childCount(), 2);
    docManager()->close(document);
}

// What the user hides on the screen is on no paper and in nothing that is made of the pages. Saving keeps it.
TEST(Content, HidesLayersOnEveryRoad)
{
    const QByteArray letter = "<ofd:Page xmlns:ofd=\"http://www.ofdspec.org/2016\"><ofd:Content><ofd:Layer "
                              "ID=\"901\"><ofd:PathObject ID=\"902\" Boundary=\"20 0 12 12\" Fill=\"true\" "
                              "Stroke=\"false\"><ofd:FillColor Value=\"0 0 255\"/><ofd:AbbreviatedData>M 0 0 "
                              "L 12 0 L 12 12 L 0 12 C</ofd:AbbreviatedData></ofd:PathObject><ofd:TextObject "
                              "ID=\"903\" Boundary=\"20 50 170 6\" Font=\"2\" Size=\"4\"><ofd:TextCode "
                              "X=\"0\" "
                              "Y=\"4\" DeltaX=\"g 3 4\">head</ofd:TextCode></ofd:TextObject></ofd:Layer>"
                              "</ofd:Content></ofd:Page>";
    const QString path = changedPackage("layers.ofd",
        { { "Doc_0/Document.xml|</ofd:CommonData>",
              "<ofd:TemplatePage ID=\"900\" BaseLoc=\"T.xml\"/></ofd:CommonData>" },
            { "Doc_0/Pages/Page_0/Content.xml|<ofd:Content>",
                "<ofd:Template TemplateID=\"900\"/><ofd:Content>" },
            { "Doc_0/T.xml|", letter } });
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    ASSERT_EQ(document->getBackgroundTemplateCount(), 1);

    // At 96 pixels to the inch, x = 100 is about 26 mm, inside the template's square, which goes
    // from 20 to 32 mm. The answers use the words that stand in the text of the body and the
    // template, so one comparison serves pictures and texts alike.
    const auto colours = [](const QImage &picture) { // of the body's square and the template's
        return std::string(picture.pixel(20, 20) == pageColor(1) ? "one" : "")
            + (picture.pixel(100, 20) == 0xff0000ff ? "head" : "");
    };
    const auto print = [&](quint32 flags) {
        KWPrintPageParams params;
        params.flags = flags;
        return colours(document->printPage(1, params));
    };
    // Cutting at the last "two" removes the second page, whose text would otherwise count as
    // found. Where "two" is missing, rfind gives npos, and substr keeps the whole text.
    const auto textIn = [](const QString &file) {
        IKWDocument *made = docManager()->open(file, nullptr);
        std::string text = pageTexts(made);
        docManager()->close(made);
        text.erase(std::remove(text.begin(), text.end(), ' '), text.end()); // the letters stand wide
        return text.substr(0, text.rfind("two"));
    };
    const auto exported = [&](bool byThread) {
        const QString file = testFile("layers.pdf");
        // Starts at -1, which is neither yes nor no, so an export that never stored its answer
        // fails the check for 1.
        std::atomic<int> done{ -1 };
        const auto run = [&] { done = document->exportToFile(file, "1-2"); };
        if (byThread)
            std::thread(run).join();
        else
            run();
        EXPECT_EQ(done, 1);
        return textIn(file);
    };
    // The functions are called anew for each combination and hold references to the document, so
    // they see what is visible at that moment and not what was visible when the table was made.
    const struct {
        const char *name;
        std::function<std::string()> shown;
    } roads[] = {
        { "window", [&] { return colours(document->getPageImage(1, QRectF())); } },
        { "paper", [&] { return print(PrintEverything); } },
        { "picture", [&] { return print(PrintEverything | PrintHiddenBlank); } },
        { "text", [&] { return pageTexts(document); } },
        { "search",
            [&] {
                std::string found;
                for (const char *word : { "one", "head" })
                    found += document->textManager()->searchAllText(word, false, false).isEmpty() ? "" : word;
                return found;
            } },
        { "export", [&] { return exported(false); } },
        { "export beside the window", [&] { return exported(true); } },
    };
    // Runs through the four combinations and ends with body and template both hidden. The copy
    // saved after the loop is made in that state and must still hold both.
    for (const bool body : { true, false })
        for (const bool head : { true, false }) {
            EXPECT_TRUE(document->setBodyVisible(1, body));
            EXPECT_TRUE(document->setTemplateVisible(0, head, true));
            for (const auto &road : roads) {
                const std::string shown = road.shown();
                EXPECT_EQ(shown.find("one") != std::string::npos, body) << road.name << ": " << shown;
                EXPECT_EQ(shown.find("head") != std::string::npos, head) << road.name;
            }
        }
    const QString copy = testFile("layers-copy.ofd");
    EXPECT_TRUE(document->saveAs(copy, false, false));
    EXPECT_NE(textIn(copy).find("one"), std::string::npos);
    EXPECT_NE(textIn(copy).find("head"), std::string::npos);
    docManager()->close(document);
}
