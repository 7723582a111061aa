// What the reader writes into a package keeps to the standard's schema.
#include <memory>

#include <gtest/gtest.h>

#include <QDate>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocAttachedManager.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocComplianceCheck_Ofd.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocObjectManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocWatermarkManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"
#include "tests/engine/seal_maker.h"

// Opens the file anew for each call, so it judges what has reached the disk and not what an open
// document holds. Each finding becomes a line such as "part:line element: text", and an empty
// result means that the schema is kept.
static std::string faultsOf(const QString &path)
{
    std::unique_ptr<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    EXPECT_TRUE(package->openPackage(path));
    std::string faults;
    package->checkSchema(
        [&](const QString &part, const QString &, const QString &element, const QString &text, int line) {
            faults += QStringLiteral("%1:%2 %3: %4\n").arg(part).arg(line).arg(element, text).toStdString();
        },
        0);
    return faults;
}

// Puts nearly every kind of annotation on page 1, so that a file saved afterwards contains each
// form in which they are written. Page 1 needs a text of at least three characters, because the
// revisions aim at the third; "one line" and "four" of the callers have them.
static void annotate(IKWDocument *document)
{
    IKWDocAnnotManager *annots = document->annotManager();
    stAnnotParam style;
    style.creator = "张三";
    style.contents = QStringList{ "批注", "note" };
    // addAnnotation is not told a type: the loop below changes it in this style, whose address the
    // manager has been given. So the address must be taken back before the function returns.
    annots->setAnnotStyle(&style);
    const stTextChars text = document->textManager()->getText(1);
    const QList<int> others = { AnnotTablet, AnnotLink, AnnotMovedIn, AnnotPreSeal, AnnotKeywordMask,
        AnnotPrintArea }; // are made by functions of their own
    // Numbers are tried instead of listed, so a type that is added below 100 is tested without a
    // change here. Stamps and the types in others are skipped and follow after the loop where a
    // function makes them.
    for (int type = 0; type < 100; ++type) {
        if (!hasAnnotRecord(type) || annotHas(type, AnnotTrait::Stamp) || others.contains(type))
            continue;
        style.type = type;
        // Types that mark text take their place from its characters and not from points.
        if (marksText(type)) {
            EXPECT_TRUE(annots->addHighLightAnnot(text, type)) << type;
            continue;
        }
        // One list of points serves for all remaining shapes. A revision needs a single place in
        // the text. An arrow gets the first four: a line from (100, 300) to (200, 360) and two
        // points close to its end.
        QVector<QPointF> points = { { 100, 300 }, { 200, 360 }, { 185, 359 }, { 192, 347 }, { 105, 310 },
            { 108, 303 }, { 130, 330 } };
        if (isRevision(type))
            points = { text[2].rect.center() };
        else if (type == AnnotArrow)
            points.resize(4);
        EXPECT_TRUE(annots->addAnnotation(points, 1)) << type << " draws nothing";
    }
    QPixmap picture(20, 20);
    picture.fill(Qt::red);
    // A seal that is to be placed later has a size in millimetres and an ID of its own, so it is
    // not made from a picture as the others are.
    PreSealPlacement seal;
    seal.widthMM = seal.heightMM = 13;
    seal.id = "seal-7";
    EXPECT_TRUE(annots->addStampAnnot({ 100, 300 }, 1, picture, 120, 80));
    EXPECT_TRUE(annots->addChapterAnnot({ 300, 300 }, 1, picture));
    EXPECT_TRUE(annots->addAffixAnnot({ 100, 500 }, 1, picture, 60, 60));
    EXPECT_TRUE(annots->addPreSealAnnot({ 300, 500 }, 1, seal, 50, 50));
    EXPECT_TRUE(annots->addHandwritingImage(picture, {}, 1));
    EXPECT_TRUE(annots->addWacom("M 100 300 B 120 300 150 320 150 350 ", { 100, 300, 50, 50 }, 1));
    EXPECT_TRUE(annots->addMasks({ { 1, QRectF(10, 10, 50, 50) } }, AnnotKeywordMask));
    EXPECT_TRUE(annots->addLinkAnnot({ { 10, 10 }, { 50, 50 } }, 1, 1, "http://a.example", QString()));
    // Changing what has just been made writes the colours by another way than creating them. The
    // result is not checked, because some of these annotations cannot take a line colour.
    for (const stAnnotProp &each : annots->loadAnnot(1)) // pictures have no lines
        annots->setAnnotProperty(each.handle, AnnotProperty::StrokeColor, QColor(Qt::green));
    // style is a local variable, and the manager must not go on using its address.
    annots->setAnnotStyle(nullptr);
}

TEST(Schema, HoldsForAllThatWeWrite)
{
    const QString path = writeTestFile("all.ofd", ofdOf({ "one line", "two" }));
    // Without this a deviation in the sample would look like one of the writer.
    ASSERT_EQ(faultsOf(path), "") << "the sample itself";
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    annotate(document);
    // The outline gets two levels, and its chapter a target on the second page, so nested entries
    // and places are both written.
    IKWDocOutline *chapter = document->outlineManager()->root()->addDown("1");
    ASSERT_TRUE(chapter && chapter->addDown("1.1") && chapter->relocate(2, QPointF(10, 20)));
    EXPECT_TRUE(document->bookmarkManager()->addBookmark(-1, 2, "b", QPoint(30, 40)));
    EXPECT_TRUE(document->attachedManager()->addAttached(writeTestFile("a.txt", "text")));
    // The tags come from a file of their own with a namespace other than that of the package.
    EXPECT_TRUE(document->customTagManager()->importCustomTagFromXml(writeTestFile("tags.xml",
        "<od:电子公文 xmlns:od=\"http://www.ofdspec.org/2016/officialdoc\"><od:主体/></od:电子公文>")));
    KWWatermarkParam mark;
    mark.text = "内部";
    mark.fontSize = 40;
    mark.opacity = mark.scale = 1;
    mark.pages = "1";
    EXPECT_TRUE(document->watermarkManager()->addWatermark(mark, 0));
    // From here on the document's own data is changed: free entries, keywords, permissions with
    // their period, and a password. Text, lists, a bool and dates all have to be written in the
    // form that the schema wants.
    document->setDocumentMetaData("签发人", "李四");
    document->setDocProperty("Keywords", "a,b");
    document->setDocProperty("PermsPrint", "0,3");
    document->setDocProperty("PermsEdit", false);
    document->setDocProperty("PermsValidPriodStart", QDate(2024, 5, 1));
    document->setDocProperty("PermsValidPriodEnd", QDate(2034, 5, 1));
    EXPECT_TRUE(document->setDocPassword("owner"));
    // Page 2 is turned and cut, so its own area is written, too, while page 1 carries the
    // annotations.
    document->setRotate(90, "2");
    EXPECT_TRUE(document->clipPage(2, QRectF(10, 10, 20, 20), QSizeF()));
    ASSERT_TRUE(document->save());
    // The document is closed first, so that the check reads a file that nobody holds open.
    docManager()->close(document);
    EXPECT_EQ(faultsOf(path), "");
}

TEST(Schema, HoldsForDocumentsWithoutResources)
{
    const QString path = writeTestFile("bare.ofd", ofdOf({ "one line" }));
    std::unique_ptr<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    ASSERT_TRUE(package->openPackage(path));
    const QByteArray before = package->readEntry("Doc_0/Document.xml");
    // Takes out the reference and leaves the part itself in the package. The document then names
    // no resources, and annotate has to work without a list that it could extend.
    const QByteArray after = QByteArray(before).replace("<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>", "");
    // The comparison makes sure that the reference was found. The steps stop at the first that
    // does not succeed, so a package is not saved without the change.
    ASSERT_TRUE(
        after != before && package->writeEntry("Doc_0/Document.xml", after) && package->savePackage());
    package.reset();
    // Opened after the package object has been given up, so that two owners do not work on the
    // same file.
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    annotate(document);
    ASSERT_TRUE(document->save());
    docManager()->close(document);
    EXPECT_EQ(faultsOf(path), "");
}

// Many lists may be missing, but not be empty.
TEST(Schema, HoldsWhenTheLastEntryIsGone)
{
    const QString path = writeTestFile("emptied.ofd", ofdOf({ "one", "two" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    // Entries vanish in two ways: first they are removed one by one, then they go together with
    // the page that they point to. Either way the list that held them must disappear with the last
    // one.
    IKWDocOutline *outline = document->outlineManager()->root();
    IKWDocBookmarkManager *bookmarks = document->bookmarkManager();
    ASSERT_TRUE(outline->addDown("1") && bookmarks->addBookmark(-1, 1, "b", QPoint(30, 40)));
    document->setDocumentMetaData("签发人", "李四");
    document->setDocProperty("Keywords", "a,b");
    // Saved once with the entries, so that the lists exist in the file and the second save has to
    // take them out again.
    ASSERT_TRUE(document->save());
    EXPECT_TRUE(outline->child(0)->remove() && bookmarks->deleteBookmark(0));
    document->deleteDocumentMateData("签发人");
    document->setDocProperty("Keywords", "");
    ASSERT_TRUE(document->save());
    EXPECT_EQ(faultsOf(path), "") << "by hand";
    // The root is fetched again after the saves. The new chapter and the bookmark both point to
    // page 1, and deleting that page takes away their target.
    outline = document->outlineManager()->root()->addDown("1");
    ASSERT_TRUE(outline && outline->relocate(1, QPointF()) && bookmarks->addBookmark(-1, 1, "b", QPoint()));
    ASSERT_TRUE(document->deletePage(1) && document->save());
    docManager()->close(document);
    EXPECT_EQ(faultsOf(path), "") << "with its page";
}

TEST(Schema, HoldsForPicturesThatCameAndWent)
{
    QImage picture(20, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    const QString path = writeTestFile("pictures.ofd", ofdOf({ "one" })), png = testFile("red.png");
    ASSERT_TRUE(picture.save(png));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocObjectManager *objects = document->objectManager();
    ASSERT_TRUE(objects->addImage({ 100, 100 }, 1, png, 50, 50));
    // The point (110, 110) lies inside the picture, which starts at (100, 100) and is 50 wide and
    // high. Covering a part of it makes the writer store a picture that is cropped.
    EXPECT_TRUE(objects->addCoverRect(objects->objectAt(1, 110, 110), 100, 100, 120, 140));
    ASSERT_TRUE(document->save());
    EXPECT_EQ(faultsOf(path), "") << "cropped";
    // The picture is looked up by its place again, and after this save the page must be in order
    // without it.
    EXPECT_TRUE(objects->deleteObject(objects->objectAt(1, 110, 110)));
    ASSERT_TRUE(document->save());
    docManager()->close(document);
    EXPECT_EQ(faultsOf(path), "") << "deleted";
}

// What comes of other files, and what signing and protecting adds.
TEST(Schema, HoldsForWhatIsMadeFromOtherFiles)
{
    IKWDocManager *manager = docManager();
    // a, b and pdf are the sources; made is the target of one operation after the other, and each
    // is checked before the next one replaces it.
    const QString a = writeTestFile("from_a.ofd", ofdOf({ "one", "two" })),
                  b = writeTestFile("from_b.ofd", ofdOf({ "three" })),
                  pdf = writeTestFile("from.pdf", pdfOf({ "four", "five" })), made = testFile("made.ofd");
    IKWDocument *document = manager->open(pdf, nullptr);
    ASSERT_TRUE(document);
    // The PDF gets annotations, an outline and an attachment first, so that the conversion has
    // more than plain pages to carry over. It reads the file, so the document is saved and closed
    // before.
    annotate(document);
    IKWDocOutline *chapter = document->outlineManager()->root()->addDown("1");
    ASSERT_TRUE(chapter && chapter->relocate(2, QPointF(10, 20)));
    EXPECT_TRUE(document->attachedManager()->addAttached(writeTestFile(".hidden", "text")));
    ASSERT_TRUE(document->save());
    manager->close(document);

    EXPECT_TRUE(manager->convertToOfd(pdf, made, QString()));
    EXPECT_EQ(faultsOf(made), "") << "converted";
    // Merging takes the pages of a and b together, and splitting takes the second page out of a
    // again.
    EXPECT_TRUE(manager->docConvertFromMutilFile(made, "ofd", { a, b }));
    EXPECT_EQ(faultsOf(made), "") << "merged";
    EXPECT_TRUE(manager->documentSplit(a, made, "ofd", "2"));
    EXPECT_EQ(faultsOf(made), "") << "split";

    // A document that never was a file: it gets the pages of a and one of another size, and is on
    // the disk for the first time with saveAs. The last argument makes later saves go to the same
    // file.
    document = manager->newDocument(OfdDocument, QSizeF(210, 297));
    ASSERT_TRUE(
        document && document->appendDocument(a, QString()) && document->insertPage(1, QSizeF(99, 99)));
    ASSERT_TRUE(document->saveAs(made, true, true));
    EXPECT_EQ(faultsOf(made), "") << "new, with other pages and fonts";
    TestProvider provider;
    stSealData seal;
    // The seal points to the provider's table, so the provider has to live until the signature is
    // made.
    seal.oesEntries = &provider.table;
    seal.sealData = QByteArray::fromStdString(provider.seal);
    seal.sealId = "1001";
    seal.widthMM = seal.heightMM = 40;
    EXPECT_TRUE(document->signatureManager()->addSignature(1, 10, 10, seal, 0));
    ASSERT_TRUE(document->save());
    EXPECT_EQ(faultsOf(made), "") << "signed";
    manager->close(document);
    const QString part = testFile("part.ofd");
    // The split is made from the signed file. Its first page carries the seal, so the part has to
    // bring the picture along.
    ASSERT_TRUE(manager->documentSplit(made, part, "ofd", "1"));
    EXPECT_EQ(faultsOf(part), "") << "a part, with the seal's picture";
}

TEST(Schema, FindsFaults)
{
    // Shows that the check can find something at all; without it the empty results above would
    // prove little. Each row spoils one text in one part: a box with three numbers, an unknown
    // element, attributes with other names. The last row changes an opening tag alone, so its
    // closing tag no longer matches.
    const struct {
        const char *from, *to, *part;
    } faults[] = {
        { "<ofd:PhysicalBox>0 0 210 297<", "<ofd:PhysicalBox>0 0 210<", "Document.xml" },
        { "<ofd:PhysicalBox>", "<ofd:CropBox/><ofd:PhysicalBox>", "Document.xml" },
        { "<ofd:Page ID=", "<ofd:Page Id=", "Document.xml" },
        { "Boundary=", "Bounds=", "Content.xml" },
        { "<ofd:DocID>", "<ofd:DocId>", "OFD.xml" },
    };
    for (const auto &fault : faults) {
        // Every round starts with a new file, so the rows do not add up.
        const QString path = writeTestFile("fault.ofd", ofdOf({ "one" }));
        std::unique_ptr<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
        ASSERT_TRUE(package->openPackage(path));
        bool changed = false;
        for (const char *part : { "OFD.xml", "Doc_0/Document.xml", "Doc_0/Pages/Page_0/Content.xml" }) {
            const QByteArray before = package->readEntry(part);
            // The row gives the end of the part's name: "Content.xml" fits
            // "Doc_0/Pages/Page_0/Content.xml".
            if (!QByteArray(part).endsWith(fault.part) || !before.contains(fault.from))
                continue;
            changed = package->writeEntry(part, QByteArray(before).replace(fault.from, fault.to));
        }
        // A text that the sample no longer contains stops the test here, and does not look like a
        // finding that the check has missed.
        ASSERT_TRUE(changed && package->savePackage()) << fault.from;
        // The finding has to name the part that was changed; one about some other part does not
        // count.
        EXPECT_NE(faultsOf(path).find(fault.part), std::string::npos) << fault.to;
    }
}

TEST(ModificationDate, IsRenewedOnSavingAChange)
{
    for (const char *name : { "date.ofd", "date.pdf" }) {
        const bool pdf = QString(name).endsWith("pdf");
        const QString path = writeTestFile(name, (pdf ? pdfOf : ofdOf)({ "one" }));
        IKWDocument *document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
        const QString today = QDate::currentDate().toString(Qt::ISODate);
        EXPECT_FALSE(document->getDocProperty("ModDate").toString().startsWith(today)) << name;
        ASSERT_TRUE(document->save());
        // A save without an edit must leave the date as it was. The check works because the
        // sample's date, if it has one, is not today's.
        EXPECT_FALSE(document->getDocProperty("ModDate").toString().startsWith(today)) << "no change";
        document->setDocProperty("Title", "new");
        ASSERT_TRUE(document->save());
        docManager()->close(document);
        // Opened again, so that the date comes from the file and not from what the document
        // remembers.
        document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
        EXPECT_TRUE(document->getDocProperty("ModDate").toString().startsWith(today)) << name;
        docManager()->close(document);
    }
}
