// Annotations: what the page shows, and what is found again after saving.
#include <memory>

#include <gtest/gtest.h>

#include <QDateTime>
#include <QFile>
#include <QFont>

#include "document/CopyName.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "document/KWPng.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

namespace {

// Runs a test on a freshly written file of three pages, once as OFD and once as PDF: the parameter
// is both the ending of the file name and the choice of the writer. `annots` comes from the open
// document and is fetched anew by open().
class Annotations : public testing::TestWithParam<const char *> {
protected:
    void SetUp() override
    {
        const QStringList pages = { "one line\nanother", "second page\nmore", "third" };
        const bool pdf = !strcmp(GetParam(), "pdf");
        path = writeTestFile("annots." + QString(GetParam()), pdf ? pdfOf(pages) : ofdOf(pages));
        open();
    }
    void TearDown() override { docManager()->close(document); }
    void open()
    {
        document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
        annots = document->annotManager();
        ASSERT_TRUE(annots);
        style.creator = "张三";
        // add() and the tests change `style` after this call and expect the manager to go by it.
        // That is why it is a member and not a local variable: it has to live as long as the
        // manager may look at it.
        annots->setAnnotStyle(&style);
    }
    // Handles from before this call belong to the closed document. Tests that go on with an
    // annotation fetch it again, for example by first().
    void saveAndOpenAgain()
    {
        ASSERT_TRUE(document->save()) << document->lastError().toStdString();
        docManager()->close(document);
        open();
    }
    bool add(int type, const QVector<QPointF> &points, int page = 1)
    {
        style.type = type;
        return annots->addAnnotation(points, page);
    }
    // Part of the place that is not white.
    double inked(const QRectF &place, int page = 1)
    {
        const QImage picture = document->getPageImage(page, place);
        int count = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                count += (picture.pixel(x, y) & 0xffffff) != 0xffffff;
        // A picture that could not be drawn gives -1, so that a check for 0 fails instead of
        // taking it for empty paper. Otherwise the result lies between 0 and 1.
        return picture.isNull() ? -1 : double(count) / (picture.width() * picture.height());
    }
    // Asks for a place of one unit and takes its first pixel, alpha included: white is 0xffffffff.
    QRgb pixel(int x, int y) { return document->getPageImage(1, QRectF(x, y, 1, 1)).pixel(0, 0); }
    kwpw_annot *first(int page = 1) { return annots->loadAnnot(page).value(0).handle; }

    QString path;
    IKWDocument *document = nullptr;
    IKWDocAnnotManager *annots = nullptr;
    stAnnotParam style;
};

using Numbers = QList<int>;

// What a signal of the manager says, call by call.
template <class Signal> std::shared_ptr<QList<Numbers>> heard(IKWDocAnnotManager *annots, Signal signal)
{
    // The list is shared with the connected function, so a test can read it even when the manager
    // has gone with its document. The branch goes by the signature of the signal: a page alone is
    // kept as { 1 }, a page with a type as { 1, type }.
    auto calls = std::make_shared<QList<Numbers>>();
    if constexpr (std::is_same_v<Signal, void (IKWDocAnnotManager::*)(int)>)
        QObject::connect(annots, signal, annots, [calls](int page) { calls->append({ page }); });
    else
        QObject::connect(annots, signal, annots, [calls](int page, int type) {
            calls->append({ page, type });
        });
    return calls;
}

QPixmap pictureOf(const QColor &color)
{
    // Twice as wide as high, so a picture that was turned can be told by its edges.
    QPixmap picture(64, 32);
    picture.fill(color);
    return picture;
}

} // namespace

TEST_P(Annotations, ThatAreDrawnStayWhereTheyWere)
{
    const QVector<QPointF> corners = { { 100, 300 }, { 200, 360 } };
    const QVector<QPointF> triangle = { { 100, 300 }, { 200, 300 }, { 150, 360 } };
    const struct {
        int type;
        QVector<QPointF> points;
    } cases[] = {
        { AnnotPen, { { 100, 300 }, { 150, 360 }, { 200, 300 } } },
        { AnnotRectangle, corners },
        { AnnotEllipse, corners },
        { AnnotLine, corners },
        { AnnotArrow, { { 100, 300 }, { 200, 360 }, { 185, 359 }, { 192, 347 } } },
        { AnnotTextBox, corners },
        { AnnotNoteBox,
            { { 100, 300 }, { 130, 310 }, { 200, 360 }, { 130, 320 }, { 105, 310 }, { 108, 303 },
                { 130, 330 } } },
        { AnnotPolygon, triangle },
        { AnnotPolyline, triangle },
        { AnnotCloud, triangle },
    };
    style.contents = QStringList{ "批注", "note" };
    for (const auto &one : cases) {
        // Connected anew in each round, since saveAndOpenAgain() replaces the manager.
        const auto added = heard(annots, &IKWDocAnnotManager::addAnnotSuccess);
        ASSERT_TRUE(add(one.type, one.points)) << one.type;
        EXPECT_EQ(added->value(0), Numbers({ 1, one.type }));
        // The points lie within 100 to 200 by 300 to 360; 10 more on each side take in what a
        // line's width or the bows of a cloud add. The same share has to be inked after saving,
        // and nothing farther down the page.
        const double shown = inked({ 90, 290, 120, 80 });
        EXPECT_GT(shown, 0.01) << one.type;
        saveAndOpenAgain();
        EXPECT_NEAR(inked({ 90, 290, 120, 80 }), shown, 0.01) << one.type;
        EXPECT_EQ(inked({ 300, 300, 300, 300 }), 0) << one.type;
        const stAnnotProp info = annots->loadAnnot(1).value(0);
        EXPECT_EQ(info.annotType, one.type);
        EXPECT_EQ(info.creator, "张三");
        EXPECT_LT(
            QDateTime::fromString(info.modified, "yyyy-MM-dd hh:mm:ss").secsTo(QDateTime::currentDateTime()),
            60);
        // The rectangle may be larger than the points but not smaller; one unit on each side is
        // left for rounding.
        EXPECT_TRUE(info.rect.contains(QRectF(101, 301, 98, 58)))
            << one.type << " " << info.rect.x() << " " << info.rect.y() << " " << info.rect.right() << " "
            << info.rect.bottom();
        EXPECT_TRUE(annots->deleteAnnot(info.handle));
        EXPECT_EQ(inked({ 90, 290, 120, 80 }), 0) << one.type;
    }
}

TEST_P(Annotations, ThatCannotBeDrawnLeaveNothing)
{
    // The lines have no points, one point, the same point twice, and points off the page; the next
    // asks for page 4 of 3. The arrow has three points, where the one drawn in the test above has
    // four. The tablet type is refused here because its ink comes in through addWacom().
    const struct {
        int type, page;
        QVector<QPointF> points;
    } cases[] = {
        { AnnotLine, 1, {} }, { AnnotLine, 1, { { 5, 5 } } }, { AnnotLine, 1, { { 5, 5 }, { 5, 5 } } },
        { AnnotLine, 1, { { -5, -5 }, { 0, -9 } } }, { AnnotLine, 4, { { 5, 5 }, { 50, 50 } } },
        { AnnotArrow, 1, { { 5, 5 }, { 50, 50 }, { 45, 40 } } },
        { AnnotTextBox, 1, { { 5, 5 }, { 50, 50 } } }, // without text
        { AnnotTablet, 1, { { 5, 5 }, { 50, 50 } } },
        { AnnotIncreaseSpace, 1, { { 400, 900 } } }, // beside the text
    };
    for (const auto &one : cases)
        EXPECT_FALSE(add(one.type, one.points, one.page)) << one.type;
    annots->setAnnotStyle(nullptr);
    EXPECT_FALSE(annots->addAnnotation({ { 5, 5 }, { 50, 50 } }, 1));
    EXPECT_TRUE(annots->loadAnnot(1).isEmpty());
    // A refused attempt must not count as a change, else the document would seem to need saving.
    EXPECT_FALSE(document->isModified());
}

TEST_P(Annotations, MarkTheLinesOfAText)
{
    stTextChars selection = document->textManager()->getText(1);
    selection += document->textManager()->getText(2);
    const QRectF line = selection.first().rect;
    // The loop goes over the numbers of the types, and marksText() sorts out those in between that
    // do not belong to a selection.
    for (int kind = AnnotHighlight; kind <= AnnotMovedOut; ++kind) {
        if (!marksText(kind))
            continue;
        auto *mark = annots->addHighLightAnnot(selection, kind);
        ASSERT_TRUE(mark) << kind;
        EXPECT_EQ(annots->loadAnnot(1).size(), 1);
        EXPECT_EQ(annots->loadAnnot(2).size(), isRevision(kind) ? 0 : 1) << "revisions keep to one page";
        const QRectF rect = annots->loadAnnot(1).first().rect;
        EXPECT_GT(rect.height(), line.height() * 1.5) << kind << ": both lines";
        EXPECT_LT(rect.width(), 300);
        EXPECT_TRUE(annots->deleteAnnot(mark));
        // The selection runs over two pages, and a highlight becomes one annotation on each.
        // deleteAnnot() takes the one whose handle was returned; that of page 2 is removed here,
        // so that the next kind starts with empty pages.
        annots->deleteAnnots(2);
    }
    annots->addHighLightAnnot(selection, AnnotHighlight);
    // One unit inside the corner of the first letter there is ground and no ink, so the pure
    // yellow shows.
    EXPECT_EQ(pixel(int(line.left()) + 1, int(line.top()) + 1), 0xffffff00);
    EXPECT_LT(inked(line), 1.01);
}

TEST_P(Annotations, MarkTextThatRunsDownThePage)
{
    document->setRotate(90, "1");
    stTextChars line = document->textManager()->getText(1).mid(0, 8);
    QRectF place;
    // On a page turned by 90 degrees the letters follow each other downwards. The union of their
    // places is therefore higher than wide, which the next check makes sure of before the strips
    // beside it are measured.
    for (const stTextChar &character : qAsConst(line))
        place |= character.rect;
    ASSERT_GT(place.height(), place.width());
    stTextChar end = line.last(); // as between the texts of two pages
    end.code = 13;
    end.page = 2;
    line.append(end);
    style.linewidth = 2;
    ASSERT_TRUE(annots->addHighLightAnnot(line, AnnotUnderline));
    EXPECT_TRUE(annots->loadAnnot(2).isEmpty());
    // The page was turned clockwise, so the underside of the letters is at the left. A strip 3
    // wide has to be inked there, and one on the right has to stay empty.
    EXPECT_GT(inked({ place.left() - 3, place.top(), 3, place.height() }), 0.3)
        << "one line under the letters";
    EXPECT_EQ(inked({ place.right() + 2, place.top(), 5, place.height() }), 0);
}

TEST_P(Annotations, UnderlineNumbersThatStandAsInArabic)
{
    stTextChars number; // read as 10-25, seen as 25-10
    // In reading order the characters stand at 130, 140, 120, 100 and 110; sorted by place they
    // show 25-10. Together they span 100 to 150, and the line has to run below their common bottom
    // edge at 420, whichever way the order jumps.
    for (const auto &[code, x] :
        { std::pair{ '1', 130 }, { '0', 140 }, { '-', 120 }, { '2', 100 }, { '5', 110 } }) {
        stTextChar character;
        character.page = 1;
        character.code = code;
        character.rect = QRectF(x, 400, 10, 20);
        number.append(character);
    }
    ASSERT_TRUE(annots->addHighLightAnnot(number, AnnotUnderline));
    EXPECT_GT(inked({ 100, 420, 50, 4 }), 0.1);
    EXPECT_EQ(inked({ 100, 390, 50, 15 }), 0);
}

TEST_P(Annotations, PointAtACharacterOfTheText)
{
    const QRectF character = document->textManager()->getText(1).at(2).rect;
    const QPoint inside = character.center().toPoint();
    for (int type : { AnnotIncreaseSpace, AnnotReduceSpace, AnnotMoveBack, AnnotMoveForward, AnnotInsertion })
        EXPECT_TRUE(add(type, { inside })) << type;
    auto *moved = annots->addHighLightAnnot(document->textManager()->getText(2), AnnotMovedOut);
    ASSERT_TRUE(moved);
    // (700, 900) hits no character, so nothing is added, and the next call can still use the same
    // mark.
    EXPECT_FALSE(annots->addMoveInRevise(moved, 700, 900, 1));
    EXPECT_TRUE(annots->addMoveInRevise(moved, inside.x(), inside.y(), 1));
    saveAndOpenAgain();
    const QList<stAnnotProp> marks = annots->loadAnnot(1);
    // Five marks from the loop, and the place that the text was moved to, make six.
    ASSERT_EQ(marks.size(), 6);
    moved = first(2);
    EXPECT_EQ(annots->getAnnotParam(moved, "index"), "0");
    EXPECT_EQ(annots->getAnnotParam(marks.last().handle, "index"), "1");
    // The two halves of a move know each other: `index` is 0 where the text was taken out and 1
    // where it goes in, and the ConnectID of the first is the id of the second.
    const int target = annots->getAnnotParam(moved, "ConnectID").toInt();
    EXPECT_EQ(annots->getAnnotInfoById(1, target).handle, marks.last().handle);

    EXPECT_TRUE(annots->deleteAnnot(moved)) << "with what it was moved to";
    EXPECT_EQ(annots->loadAnnot(1).size(), 5);
    EXPECT_TRUE(annots->loadAnnot(2).isEmpty());
    const bool ownWay = document->can(KWDocAbility::Revise);
    // Page 0 stands for the whole document. Where the document can revise, deleteAnnots() refuses
    // and deleteRevise() does the work; elsewhere it is the reverse. Either way one of the two
    // calls empties the page.
    EXPECT_EQ(annots->deleteAnnots(0), !ownWay);
    EXPECT_EQ(annots->deleteRevise(0), ownWay);
    EXPECT_TRUE(annots->loadAnnot(1).isEmpty());
}

TEST(Pictures, AreJpegsOnlyWherePhotosTakeLittleRoomThatWay)
{
    QImage photo(200, 200, QImage::Format_RGB32), stamp(photo);
    stamp.fill(Qt::red);
    // `noise` is unsigned and wraps around at 32 bits, which gives the same scattered values on
    // every run. Red varies by up to 12 and green by up to 15, which is little to the eye but hard
    // to pack without loss.
    for (quint32 at = 0, noise = 1; at < 40000; ++at, noise = noise * 1664525 + 1013904223)
        photo.setPixel(int(at % 200), int(at / 200),
            qRgb(int(120 + noise % 101 / 8), int(100 + (noise >> 24) / 16), 90));
    EXPECT_TRUE(kwPngOrPhoto(photo).startsWith("\xff\xd8"));
    EXPECT_TRUE(kwPngOrPhoto(stamp).startsWith("\x89PNG"));
    EXPECT_TRUE(kwPngOrPhoto(photo.convertToFormat(QImage::Format_ARGB32)).startsWith("\x89PNG"))
        << "the paper shows through";
}

TEST_P(Annotations, ShowPictures)
{
    const auto added = heard(annots, &IKWDocAnnotManager::addAnnotSuccess);
    EXPECT_TRUE(annots->addStampAnnot({ 100, 300 }, 1, pictureOf(Qt::red), 120, 80));
    EXPECT_TRUE(annots->addChapterAnnot({ 300, 300 }, 1, pictureOf(Qt::blue)));
    EXPECT_TRUE(annots->addAffixAnnot({ 100, 500 }, 1, pictureOf(Qt::green), 60, 60));
    PreSealPlacement seal;
    seal.widthMM = seal.heightMM = 13;
    seal.id = "seal-7";
    seal.name = "合同章";
    EXPECT_TRUE(annots->addPreSealAnnot({ 300, 500 }, 1, seal, 50, 50));
    ASSERT_EQ(added->size(), 4);
    EXPECT_EQ(added->at(1), Numbers({ 1, 17 }));
    EXPECT_FALSE(annots->addStampAnnot({ 100, 300 }, 1, QPixmap(), 120, 80));
    EXPECT_TRUE(annots->addHandwritingImage(pictureOf(Qt::blue), {}, 3));
    saveAndOpenAgain();
    EXPECT_EQ(annots->loadAnnot(1).size(), 4);
    const QSizeF size = document->pageSize(3);
    // The handwriting was given an empty place and lands in the middle of page 3. The strip of 50
    // by 20 fits inside its 64 by 32, so nearly all of it has to be inked.
    EXPECT_GT(inked({ size.width() / 2 - 25, size.height() / 2 - 10, 50, 20 }, 3), 0.9);
    // (160, 340) is the middle of the stamp, 120 by 80 from (100, 300), and 225 is just past its
    // right edge at 220. addChapterAnnot() was given no size: with the picture's own 64 by 32 the
    // middle is at (332, 316).
    EXPECT_EQ(pixel(160, 340), 0xffff0000);
    EXPECT_EQ(pixel(225, 340), 0xffffffff);
    EXPECT_EQ(pixel(332, 316), 0xff0000ff);
    EXPECT_EQ(pixel(130, 530), 0xff00ff00);
    EXPECT_EQ(annots->sealIdAt(320, 520, 1), "seal-7");
    EXPECT_TRUE(annots->sealIdAt(600, 900, 1).isEmpty());
    EXPECT_EQ(annots->loadAnnot(1).size(), 4);
}

// Nobody takes a kept place for the seal, and files that are joined know whose it is.
TEST_P(Annotations, KeepAPlaceForASeal)
{
    PreSealPlacement seal;
    seal.id = "seal-7";
    seal.name = "合同章";
    seal.widthMM = seal.heightMM = 40;
    // The picture is handed over in full red to show that it does not get onto the page: a seal
    // drawn from it would have a saturation of 255, while below a pale tint under 100 is the
    // limit.
    seal.seal = QPixmap(40, 40);
    seal.seal.fill(Qt::red);
    ASSERT_TRUE(annots->addPreSealAnnot({ 300, 500 }, 1, seal, 150, 150));
    const QImage seen = document->getPageImage(1, QRectF(300, 500, 150, 150));
    EXPECT_GT(QColor(seen.pixel(10, 140)).saturation(), 30) << "but a pale one";
    for (int y = 0; y < seen.height(); ++y) {
        for (int x = 0; x < seen.width(); ++x)
            ASSERT_LT(QColor(seen.pixel(x, y)).saturation(), 100) << "no red of a seal";
    }
    EXPECT_GT(inked({ 300, 500, 150, 150 }), 0.03);
    saveAndOpenAgain();
    const QString joined = writeTestFile("joined.ofd", QByteArray());
    ASSERT_TRUE(docManager()->docConvertFromMutilFile(joined, QString(), { path, path }));
    IKWDocument *both = docManager()->open(joined, nullptr);
    ASSERT_TRUE(both);
    // The file joins two copies of three pages, so page 4 is the first page of the second copy.
    // The id of the seal must have come along, also where the source was a PDF document.
    const auto found = both->annotManager()->loadAnnot(4);
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(both->annotManager()->getAnnotParam(found[0].handle, "sealID"), "seal-7");
    docManager()->close(both);
}

TEST_P(Annotations, TakeInkFromATablet)
{
    EXPECT_FALSE(annots->addWacom("", { 100, 300, 50, 50 }, 1));
    EXPECT_TRUE(annots->addWacom(
        "M 100 300 B 120 300 150 320 150 350 B 140 330 120 310 100 310 ", { 100, 300, 50, 50 }, 1));
    saveAndOpenAgain();
    EXPECT_GT(inked({ 100, 300, 50, 50 }), 0.02);
    EXPECT_EQ(annots->loadAnnot(1).first().annotType, AnnotTablet);
}

TEST_P(Annotations, AreFoundChangedAndMoved)
{
    ASSERT_TRUE(add(AnnotRectangle, { { 100, 300 }, { 200, 360 } }));
    // Clears the change that adding made, so that isModified() further down tells of the
    // properties alone.
    document->changeDocStatus(false);
    stAnnotProp found;
    EXPECT_FALSE(annots->annotInfoAt(400, 330, 1, &found));
    ASSERT_TRUE(annots->annotInfoAt(100, 330, 1, &found));
    auto *annot = found.handle;
    QRectF rect;
    int type = 0;
    EXPECT_EQ(annots->annotAt(100, 330, 1, &rect, &type), annot);
    EXPECT_EQ(type, AnnotRectangle);
    // The points span 100 to 200 by 300 to 360, and the place has 11 more on each side: it begins
    // at 100 - 11 = 89 and 300 - 11 = 289, and is 100 + 22 = 122 wide and 60 + 22 = 82 high.
    EXPECT_EQ(rect.toRect(), QRect(89, 289, 122, 82));

    const QDateTime date = QDateTime::fromSecsSinceEpoch(1600000000);
    const struct {
        int property;
        QVariant value;
    } values[] = { { 0, 5.0f }, { 1, QColor(Qt::green) }, { 2, QColor(0, 0, 255) }, { 3, 128 }, { 6, "看看" },
        { 7, "李四" }, { 8, date } };
    const auto changed = heard(annots, &IKWDocAnnotManager::annotChanged);
    for (const auto &one : values)
        EXPECT_TRUE(annots->setAnnotProperty(annot, one.property, one.value)) << one.property;
    EXPECT_EQ(changed->size(), 7);
    EXPECT_TRUE(document->isModified());
    EXPECT_FALSE(annots->setAnnotProperty(annot, 9, 3));
    EXPECT_FALSE(annots->setAnnotProperty(annot, 13, "no box with text"));
    saveAndOpenAgain();
    annot = first();
    for (const auto &one : values) {
        const QVariant value = annots->getAnnotProperty(annot, one.property);
        // The width is a float and may come back from the file a little rounded; the other values
        // have to be the same.
        if (one.property == 0)
            EXPECT_NEAR(value.toFloat(), 5, 0.01);
        else
            EXPECT_EQ(value, one.value) << one.property;
    }

    // The new place has the old size: 411 - 289 = 122 and 571 - 489 = 82. With the margin of 11
    // its left edge is drawn at x = 300, which is why the point (300, 530) is asked about at the
    // end.
    EXPECT_TRUE(annots->modifyAnnotPos(annot, { { 289, 489 }, { 0, 0 }, { 411, 571 } }, 1));
    EXPECT_GT(annots->getAnnotProperty(annot, 8).toDateTime(), date) << "when it was changed last";
    EXPECT_EQ(inked({ 80, 280, 140, 100 }), 0);
    EXPECT_GT(inked({ 289, 489, 122, 82 }), 0.1);
    EXPECT_TRUE(annots->setAnnotVisable(annot, false));
    EXPECT_EQ(inked({ 289, 489, 122, 82 }), 0);
    EXPECT_FALSE(annots->loadAnnot(1).first().visible);
    saveAndOpenAgain();
    EXPECT_GT(inked({ 289, 489, 122, 82 }), 0.1) << "hiding is for the time being";
    annot = first();
    // Once this property is off, annotInfoAt() passes over the annotation, while annotAt() still
    // finds it. Callers of the two must not expect the same answer for what is hidden.
    EXPECT_TRUE(annots->setAnnotProperty(annot, 11, false));
    EXPECT_EQ(inked({ 289, 489, 122, 82 }), 0);
    EXPECT_FALSE(annots->annotInfoAt(300, 530, 1, nullptr));
    EXPECT_TRUE(annots->annotAt(300, 530, 1, nullptr, nullptr));
}

TEST_P(Annotations, NameEveryoneWhoWroteTheirWords)
{
    ASSERT_TRUE(add(AnnotRectangle, { { 100, 100 }, { 200, 200 } }));
    ASSERT_TRUE(annots->setAnnotRemark(first(), "张三的意见"));
    // 李四 writes twice, 张三 is there already, and the last writer has no name, so each name is kept
    // once, in the order of the first words. 王五 changes only a colour and is not added.
    for (const char *name : { "李四", "张三", "李四", "" }) {
        style.creator = name;
        ASSERT_TRUE(annots->setAnnotProperty(first(), 2, QColor(Qt::blue)));
        ASSERT_TRUE(annots->setAnnotRemark(first(), QString("改过：%1").arg(name)));
    }
    style.creator = "王五";
    ASSERT_TRUE(annots->setAnnotProperty(first(), 2, QColor(Qt::red)));
    saveAndOpenAgain();
    EXPECT_EQ(annots->loadAnnot(1).value(0).creator, "张三、李四") << "not who chose a colour";
}

TEST_P(Annotations, WithTextKeepItWhenItChanges)
{
    style.contents = QStringList{ "第一行", "", "third" };
    style.bold = true;
    // A box of 20 by 10 is too small for three lines, so it has to grow with its text.
    ASSERT_TRUE(add(AnnotTextBox, { { 100, 300 }, { 120, 310 } }));
    saveAndOpenAgain();
    auto *annot = first();
    EXPECT_EQ(annots->getAnnotProperty(annot, 13), "第一行\n\nthird");
    EXPECT_EQ(annots->getAnnotProperty(annot, 5).value<QColor>(), QColor(255, 0, 0));
    QFont font = annots->getAnnotProperty(annot, 4).value<QFont>();
    EXPECT_EQ(font.family(), "宋体");
    EXPECT_EQ(font.pointSize(), 10);
    EXPECT_TRUE(font.bold());
    font.setPointSize(20);
    EXPECT_TRUE(annots->setAnnotProperty(annot, 4, font));
    EXPECT_TRUE(annots->setAnnotProperty(annot, 13, "a\nb\nc\nd\ne"));
    saveAndOpenAgain();
    annot = first();
    EXPECT_EQ(annots->getAnnotProperty(annot, 13), "a\nb\nc\nd\ne");
    EXPECT_EQ(annots->getAnnotProperty(annot, 4).value<QFont>().pointSize(), 20);
    const QRectF box = annots->getAnnotProperty(annot, 10).toRectF();
    EXPECT_EQ(box.topLeft().toPoint(), QPoint(100, 300));
    // Five lines at 20 points go down from the corner that stays at (100, 300). The strip ends 5
    // above the bottom of the box, where the last line has to be if the box has grown far enough.
    EXPECT_GT(inked({ 100, box.bottom() - 35, 30, 30 }), 0.01) << "the last line is inside";
}

// What hangs over the edge of its page nobody reads.
TEST_P(Annotations, WithMoreTextThanThereIsRoomMoveUp)
{
    const QSize page = document->pageSize(1);
    const QRectF sheet({}, QSizeF(page));
    // The box starts 60 from the right edge and 20 from the bottom, and is 50 by 15. Five lines do
    // not fit below that corner, so it has to move and not only grow.
    const QPoint corner(page.width() - 60, page.height() - 20);
    style.contents = QStringList{ "one line that is longer than that", "two", "three", "four", "five" };
    ASSERT_TRUE(add(AnnotTextBox, { corner, corner + QPoint(50, 15) }));
    EXPECT_TRUE(sheet.contains(annots->getAnnotProperty(first(), 10).toRectF()));
    EXPECT_TRUE(annots->setAnnotProperty(first(), 13, QString("more\n").repeated(12)));
    const QRectF box = annots->getAnnotProperty(first(), 10).toRectF();
    EXPECT_TRUE(sheet.contains(box));
    EXPECT_GT(inked({ box.left(), box.top(), 40, 30 }), 0.01) << "the first line is there, too";
}

TEST_P(Annotations, OfOthersStayWhenAllAreDeleted)
{
    ASSERT_TRUE(add(AnnotRectangle, { { 100, 300 }, { 200, 360 } }));
    ASSERT_TRUE(add(AnnotLine, { { 100, 400 }, { 200, 460 } }));
    ASSERT_TRUE(add(AnnotLine, { { 100, 400 }, { 200, 460 } }, 3));
    EXPECT_TRUE(annots->setAnnotParam(first(), "SignRef", "1")); // the picture of a signature
    annots->loadAllAnnot();
    EXPECT_EQ(annots->annotCount(), 3);
    // The indexes start at 0 and go on over the pages: 0 and 1 are on page 1, 2 is the line on
    // page 3. 3 is beyond the end and gives an entry without a handle.
    EXPECT_EQ(annots->annotInfo(2).page, 3);
    EXPECT_FALSE(annots->annotInfo(3).handle);
    const auto deleted = heard(annots, &IKWDocAnnotManager::deleteAnnotSuccess);
    // Two lines are deleted and the answer is 1: it says that it was done, not how many. The
    // signal names their pages, 1 and 3. The rectangle with a SignRef stays, though it can still
    // be deleted by its place.
    EXPECT_EQ(annots->deleteAnnots(0), 1);
    EXPECT_EQ(*deleted, QList<Numbers>({ { 1 }, { 3 } }));
    EXPECT_EQ(annots->loadAnnot(1).size(), 1);
    EXPECT_TRUE(annots->deleteAnnot(100, 330, 1));
    EXPECT_FALSE(annots->deleteAnnot(100, 330, 1));
}

TEST_P(Annotations, HideOnPaperOrOnTheScreen)
{
    EXPECT_FALSE(annots->addMasks({ { 1, QRectF(100, 300, 50, 50) } }, AnnotRectangle));
    // A mask for print leaves the screen as it is, so the pixel keeps the colour of the page. The
    // mask for display further down paints the same place white.
    EXPECT_TRUE(annots->addMasks({ { 1, QRectF(0, 0, 30, 30) } }, AnnotPrintMask));
    EXPECT_EQ(pixel(10, 10), pageColor(1));
    stAnnotProp found;
    EXPECT_TRUE(annots->annotInfoAt(0, 15, 1, &found)) << "it can be selected though it is not shown";
    EXPECT_EQ(found.annotType, AnnotPrintMask);
    EXPECT_EQ(copyName(document, "欧阳的合同"), "欧阳的合同");
    EXPECT_EQ(copyName(document, "欧阳的合同", true), maskedCopyName()) << "paper does not tell the name either";
    EXPECT_TRUE(annots->addMasks({ { 1, QRectF(0, 0, 30, 30) } }, AnnotDisplayMask));
    EXPECT_EQ(pixel(10, 10), 0xffffffff);
}

TEST_P(Annotations, KnowPrintAreas)
{
    annots->addPrintArea(2, { 0, 0, 50, 50 });
    annots->addPrintArea(1, { 20, 20, 50, 50 });
    annots->addPrintArea(1, { 0, 0, 50, 50 });
    // An index counts the areas of all pages in the order in which they were added: 0 is on page
    // 2, 1 and 2 are on page 1. (30, 30) lies in both of page 1, and the earlier one answers.
    // Removing 1 therefore leaves { 0, 0, 50, 50 } there, and removing 7, which does not exist,
    // changes nothing.
    EXPECT_EQ(annots->printAreaAt(1, { 30, 30 }), 1);
    EXPECT_EQ(annots->printAreaAt(1, { 90, 90 }), -1);
    annots->removePrintArea(7);
    annots->removePrintArea(1);
    EXPECT_EQ(annots->printAreas(1), QList<QRectF>({ { 0, 0, 50, 50 } }));
    EXPECT_EQ(annots->allPrintAreas().keys(), QList<int>({ 1, 2 }));
    EXPECT_FALSE(document->isModified());
}

// Else another page would be printed.
TEST_P(Annotations, PrintAreasGoWithTheirPages)
{
    // The width tells from which page an area came: 10, 20 or 30.
    for (int page = 1; page <= 3; ++page)
        annots->addPrintArea(page, { 0, 0, 10.0 * page, 50 });
    const auto widths = [&] {
        QList<Numbers> found;
        const QMap<int, QList<QRectF>> areas = annots->allPrintAreas();
        for (auto page = areas.begin(); page != areas.end(); ++page)
            for (const QRectF &area : page.value())
                found.append({ page.key(), qRound(area.width()) });
        return found;
    };
    ASSERT_TRUE(document->insertPage(1, QSizeF(100, 100)));
    EXPECT_EQ(widths(), QList<Numbers>({ { 2, 10 }, { 3, 20 }, { 4, 30 } }));
    // Page 4 goes to the front and pages 1 to 3 move one back. The area of width 30 is now on page
    // 1, and the inserted page, which has none, is page 2.
    ASSERT_TRUE(document->movePage(4, 1));
    EXPECT_EQ(widths(), QList<Numbers>({ { 1, 30 }, { 3, 10 }, { 4, 20 } }));
    ASSERT_TRUE(document->deletePage(3));
    EXPECT_EQ(widths(), QList<Numbers>({ { 1, 30 }, { 3, 20 } }));
    document->setRotate(90, "1");
    // The area was 30 wide and 50 high in the upper left corner. After a quarter turn clockwise it
    // is 50 by 30 in the upper right one.
    EXPECT_EQ(annots->printAreas(1).value(0).toRect(), QRect(document->pageSize(1).width() - 50, 0, 50, 30));
}

TEST_P(Annotations, LieWhereTheyWereDrawnOnATurnedPage)
{
    ASSERT_TRUE(add(AnnotLine, { { 100, 300 }, { 200, 300 } }));
    document->setRotate(90, "1");
    // A quarter turn clockwise brings (x, y) to (width - y, x). The line at height 300 thus stands
    // upright at width - 300, from 100 to 200, and the strip takes 5 on each side of it.
    const int width = document->pageSize(1).width();
    const QRectF turned(width - 305, 100, 10, 100);
    EXPECT_GT(inked(turned), 0.1);
    ASSERT_TRUE(annots->annotInfoAt(turned.center().x(), 150, 1, nullptr));
    style.contents = QStringList("批注");
    ASSERT_TRUE(add(AnnotTextBox, { { 500, 300 }, { 600, 350 } }));
    ASSERT_TRUE(add(AnnotRectangle, { { 300, 500 }, { 400, 600 } }));
    ASSERT_TRUE(annots->addStampAnnot({ 500, 500 }, 1, pictureOf(Qt::green), 64, 32));
    for (int i = 0; i < 2; ++i) {
        EXPECT_GT(inked({ 500, 300, 30, 25 }), 0.05) << "upright, from the left";
        EXPECT_EQ(inked({ 500, 325, 100, 100 }), 0);
        EXPECT_GT(inked({ 295, 495, 10, 110 }), 0.1);
        // The stamp was added after the turn and has to stand upright, 64 by 32 from (500, 500).
        // Had it turned with the page, it would be 32 by 64 and cover (520, 540) instead of (560,
        // 528).
        EXPECT_EQ(pixel(560, 528), 0xff00ff00);
        EXPECT_EQ(pixel(520, 540), 0xffffffff);
        saveAndOpenAgain();
    }
}

// Written by another program: a blue form as the looks of a square, a line without looks, and a note.
static QByteArray annotatedPdf()
{
    QByteArray pdf = pdfOf({ "text" });
    pdf.replace("/Contents 5 0 R", "/Contents 5 0 R/Annots[20 0 R 21 0 R 22 0 R]");
    // Of the flags, 4 prints, 68 adds 64 for read-only, and 28 adds 8 and 16 against zooming and
    // turning. A point is 4/3 of a unit of the page picture: the left edge at 75 becomes 100, and
    // the top, on a page 841.89 high, (841.89 - 616.89) * 4 / 3 = 300.
    pdf.insert(pdf.indexOf("xref"),
        "20 0 obj\n<</Type/Annot/Subtype/Square/Rect[75 541.89 150 616.89]/T(Ann)/Contents(look)/F 4"
        "/AP<</N 23 0 R>>>>\nendobj\n"
        "21 0 obj\n<</Type/Annot/Subtype/Line/Rect[300 540 400 560]/L[300 550 400 550]/C[0 1 0]/F "
        "68>>\nendobj\n"
        "22 0 obj\n<</Type/Annot/Subtype/Text/Rect[300 300 320 320]/Contents(a note)/F 28>>\nendobj\n"
        "23 0 obj\n<</Type/XObject/Subtype/Form/BBox[0 0 10 10]/Length 25>>stream\n"
        "0 0 1 rg 0 0 10 10 re f  \nendstream\nendobj\n");
    return pdf; // its table is wrong now, as in many files
}

// As conversion leaves it: the page's own places, and a line in pieces.
TEST(ForeignOfdAnnotations, ATextBoxTakesAnotherLetter)
{
    const auto text = [](const QByteArray &attributes, const QByteArray &code, const QByteArray &letters) {
        return "<ofd:TextObject ID=\"9\" Boundary=\"-20 -20 210 297\" Font=\"2\" " + attributes
            + "><ofd:FillColor Value=\"0 0 255\"/><ofd:TextCode " + code + ">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    // The objects start at -20, -20 in a box at 20, 20, so their coordinates are those of the
    // page. The second is scaled by 5: 6 and 5 become 30 and 25, which puts 签 right after 甲 at 20
    // and 方 at 25, on the same line. Y = 32 begins the next one.
    const QByteArray box = "<ofd:Annot ID=\"8\" Type=\"Stamp\" Subtype=\"FreeText\"><ofd:Appearance "
                           "Boundary=\"20 20 60 20\">"
        + text("Size=\"5\"", "X=\"20\" Y=\"25\" DeltaX=\"5\"", "甲方")
        + text("Size=\"1\" CTM=\"5 0 0 5 0 0\"", "X=\"6\" Y=\"5\"", "签")
        + text("Size=\"5\"", "X=\"20\" Y=\"32\"", "日") + "</ofd:Appearance></ofd:Annot>";
    IKWDocument *document = docManager()->open(writeTestFile("box.ofd", ofdOfObjects({}, box)), nullptr);
    ASSERT_TRUE(document);
    IKWDocAnnotManager *annots = document->annotManager();
    kwpw_annot *annot = annots->loadAnnot(1).value(0).handle;
    const auto property = [&](int number) { return annots->getAnnotProperty(annot, number); };
    ASSERT_EQ(property(AnnotProperty::Text).toString(), "甲方签\n日");
    EXPECT_EQ(property(AnnotProperty::TextColor).value<QColor>(), QColor(Qt::blue));
    const QRectF before = property(AnnotProperty::Rect).toRectF();
    const QPointF middle = before.center(); // it does not say that it may be changed
    EXPECT_FALSE(annots->annotInfoAt(middle.x(), middle.y(), 1, nullptr));
    EXPECT_TRUE(annots->annotInfoAt(middle.x(), middle.y(), 1, nullptr, true)) << "but it can be read";
    EXPECT_TRUE(annots->setAnnotProperty(annot, AnnotProperty::Text, "甲方签字\n日"));
    EXPECT_EQ(property(AnnotProperty::Text).toString(), "甲方签字\n日");
    EXPECT_EQ(property(AnnotProperty::Rect).toRectF().topLeft().toPoint(), before.topLeft().toPoint());
    const QImage picture = document->getPageImage(1, before);
    // The picture is looked at in two halves, and each has to hold ink of its line. Red below 100
    // tells the blue letters from the paper, where it is high.
    for (int line = 0; line < 2; ++line) {
        bool blue = false;
        for (int y = line * picture.height() / 2; y < (line + 1) * picture.height() / 2; ++y)
            for (int x = 0; x < picture.width(); ++x)
                blue = blue || qRed(picture.pixel(x, y)) < 100;
        EXPECT_TRUE(blue) << line;
    }
    docManager()->close(document);
}

// As browsers write vertical Chinese.
TEST(MarksOnText, RunDownAColumnThatWasDrawnLetterByLetter)
{
    QByteArray letters;
    for (const char *letter : { "各", "旗", "县" }) {
        // Counts the letters written so far: the places come to 20, 25 and 30, and the same
        // numbers serve as IDs.
        const QByteArray place = QByteArray::number(20 + 5 * letters.count("</ofd:TextObject"));
        letters += "<ofd:TextObject ID=\"" + place + "\" Boundary=\"20 " + place
            + " 5 5\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"4.3\">" + letter
            + "</ofd:TextCode></ofd:TextObject>";
    }
    IKWDocument *document = docManager()->open(writeTestFile("column.ofd", ofdOfObjects(letters)), nullptr);
    ASSERT_TRUE(document);
    const stTextChars column = document->textManager()->getText(1);
    ASSERT_EQ(column.size(), 3);
    stAnnotParam style;
    style.linewidth = 2;
    document->annotManager()->setAnnotStyle(&style);
    ASSERT_TRUE(document->annotManager()->addHighLightAnnot(column, AnnotUnderline));
    const QRectF mark = document->annotManager()->loadAnnot(1).first().rect;
    EXPECT_NEAR(mark.height(), column.last().rect.bottom() - column.first().rect.top(), 3);
    // The column counts as text that runs down, so its mark is one line on the left over the whole
    // height and not a short one under each letter.
    EXPECT_LT(mark.left(), column.first().rect.left() - 2);
    EXPECT_LE(mark.bottom(), column.last().rect.bottom() + 1) << "no line below the letters";
    docManager()->close(document);
}

TEST(ForeignPdfAnnotations, KeepTheirLooksWhenTheyMove)
{
    const QString path = writeTestFile("foreign.pdf", annotatedPdf());
    const auto colorAt = [](IKWDocument *document, int x, int y) {
        return document->getPageImage(1, QRectF(x, y, 1, 1)).pixel(0, 0);
    };
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocAnnotManager *annots = document->annotManager();
    QList<stAnnotProp> all = annots->loadAnnot(1);
    ASSERT_EQ(all.size(), 3);
    EXPECT_EQ(all[0].annotType, AnnotRectangle);
    EXPECT_EQ(all[0].creator, "Ann");
    EXPECT_EQ(all[0].remark, "look");
    EXPECT_EQ(all[0].rect.toRect(), QRect(100, 300, 100, 100));
    EXPECT_EQ(annots->getAnnotProperty(all[1].handle, 2).value<QColor>(), QColor(Qt::green));
    EXPECT_EQ(all[2].remark, "a note");
    // The note takes 20 by 20 points from (300, 300), which is seen at about 400 to 427 by 696 to
    // 723; the point is near the middle.
    EXPECT_TRUE(annots->annotInfoAt(413, 710, 1, nullptr)) << "the note is found where it is seen";
    EXPECT_EQ(colorAt(document, 150, 350), 0xff0000ff);
    EXPECT_TRUE(annots->modifyAnnotPos(all[0].handle, { { 100, 600 }, { 200, 700 } }, 1));
    EXPECT_TRUE(annots->setAnnotRemark(all[0].handle, "moved"));
    EXPECT_TRUE(annots->setAnnotProperty(all[1].handle, 2, QColor(Qt::red)));
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    document = docManager()->open(path, nullptr);
    annots = document->annotManager();
    all = annots->loadAnnot(1);
    ASSERT_EQ(all.size(), 3);
    EXPECT_EQ(all[0].remark, "moved");
    EXPECT_EQ(colorAt(document, 150, 350), 0xffffffff);
    EXPECT_EQ(colorAt(document, 150, 650), 0xff0000ff);
    // The line lies at (841.89 - 550) * 4 / 3 = 389. Green tells enough: it is 255 in the old
    // colour and in white paper, and 0 in red.
    EXPECT_EQ(qGreen(colorAt(document, 450, 389)), 0);
    EXPECT_EQ(annots->deleteAnnots(0), 1);
    EXPECT_EQ(annots->loadAnnot(1).size(), 1) << "the line is read-only";
    EXPECT_EQ(colorAt(document, 150, 650), 0xffffffff);
    docManager()->close(document);
}

TEST(ForeignPdfAnnotations, MarksOnTextTakeAnotherColour)
{
    for (const QByteArray type : { "Highlight", "Underline", "StrikeOut" }) {
        QByteArray pdf = pdfOf({ "text" });
        pdf.replace("/Contents 5 0 R", "/Contents 5 0 R/Annots[20 0 R]");
        pdf.insert(pdf.indexOf("xref"),
            "20 0 obj\n<</Type/Annot/Subtype/" + type
                + "/Rect[75 540 150 616]/QuadPoints[75 616 150 616 75 541 150 541]/C[1 1 0]/CA .5/F 4"
                  ">>\nendobj\n");
        IKWDocument *document = docManager()->open(writeTestFile("marks.pdf", pdf), nullptr);
        ASSERT_TRUE(document);
        IKWDocAnnotManager *annots = document->annotManager();
        kwpw_annot *mark = annots->loadAnnot(1).value(0).handle;
        const auto blues = [&] {
            const QImage seen = document->getPageImage(1, { 100, 301, 100, 110 });
            int count = 0;
            // The picture has 100 by 110 pixels, walked in one loop: i % 100 is the column and i /
            // 100 the row. Yellow over white never has more blue than red, so the count starts at
            // 0. A line one pixel thick across the mark already gives about 100.
            for (int i = 0; i < 11000; ++i) {
                const QColor pixel = seen.pixelColor(i % 100, i / 100);
                count += pixel.blue() > pixel.red() + 60;
            }
            return count;
        };
        EXPECT_EQ(annots->getAnnotProperty(mark, 2).value<QColor>(), QColor(Qt::yellow)) << type.data();
        EXPECT_EQ(annots->getAnnotProperty(mark, 3), 128) << type.data();
        EXPECT_EQ(blues(), 0);
        for (int colour : { 1, 2 })
            EXPECT_TRUE(annots->setAnnotProperty(mark, colour, QColor(Qt::blue)));
        EXPECT_GT(blues(), 90) << type.data();
        docManager()->close(document);
    }
}

// The reader draws them anew when one of their properties changes.
TEST(ForeignPdfAnnotations, KeepTheirGroundAndTheirArrow)
{
    QByteArray pdf = pdfOf({ "text" });
    pdf.replace("/Contents 5 0 R", "/Contents 5 0 R/Annots[20 0 R 21 0 R]");
    pdf.insert(pdf.indexOf("xref"),
        "20 0 obj\n<</Type/Annot/Subtype/Square/Rect[75 541 150 616]/C[0 0 0]/IC[0 0 1]/F 4>>\nendobj\n"
        "21 0 obj\n<</Type/Annot/Subtype/Line/Rect[295 540 405 560]/L[300 550 400 550]/C[0 0 0]/F 4"
        "/LE[/None/OpenArrow]>>\nendobj\n");
    IKWDocument *document = docManager()->open(writeTestFile("filled.pdf", pdf), nullptr);
    ASSERT_TRUE(document);
    IKWDocAnnotManager *annots = document->annotManager();
    const auto dark = [&](const QRectF &place) {
        const QImage seen = document->getPageImage(1, place);
        int count = 0;
        for (int i = 0; i < seen.width() * seen.height(); ++i)
            count += qGray(seen.pixel(i % seen.width(), i / seen.width())) < 128;
        return count;
    };
    const QRectF ground(110, 310, 20, 20), barb(521, 382, 8, 5);
    // The first round sees the annotations as they were opened, the second what is drawn after
    // their width was changed. The ground of 20 by 20 has 400 pixels, and pure blue, with a gray
    // of 39, counts as dark.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(dark(ground), 400) << i;
        EXPECT_GT(dark(barb), 3) << i;
        for (const stAnnotProp &annot : annots->loadAnnot(1))
            EXPECT_TRUE(annots->setAnnotProperty(annot.handle, 0, 2.5f));
    }
    docManager()->close(document);
}

// Nobody but the reader draws the line, and a change elsewhere must not take it away.
TEST(ForeignPdfAnnotations, WithoutLooksAreSeenAfterOthersAreAdded)
{
    IKWDocument *document = docManager()->open(writeTestFile("plain.pdf", annotatedPdf()), nullptr);
    ASSERT_TRUE(document);
    // Red is 0 in the green line and 255 in white paper, so a line that has gone is noticed.
    const auto lineColor = [&] { return document->getPageImage(1, { 450, 389, 1, 1 }).pixel(0, 0); };
    ASSERT_EQ(qRed(lineColor()), 0);
    stAnnotParam style;
    style.type = AnnotRectangle;
    document->annotManager()->setAnnotStyle(&style);
    ASSERT_TRUE(document->annotManager()->addAnnotation({ { 100, 800 }, { 200, 900 } }, 1));
    EXPECT_EQ(qRed(lineColor()), 0);
    docManager()->close(document);
}

// The picture of the box, here a blue one, shows the words it had before.
TEST(ForeignPdfAnnotations, TextBoxesShowTheirNewWords)
{
    QByteArray pdf = annotatedPdf();
    pdf.replace("/Subtype/Square", "/Subtype/FreeText/DA(/Helv 24 Tf 1 0 0 rg)/RC(<body>look</body>)");
    const QString path = writeTestFile("box.pdf", pdf);
    // The file is saved in each round, so the next one starts from the words of the one before.
    // The first round sets what the box says already.
    for (const char *words : { "look", "HHHH", "甲方应当付款" }) {
        IKWDocument *document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
        const stAnnotProp box = document->annotManager()->loadAnnot(1).value(0);
        EXPECT_TRUE(document->annotManager()->setAnnotRemark(box.handle, words));
        ASSERT_TRUE(document->save());
        docManager()->close(document);

        document = docManager()->open(path, nullptr);
        const QImage seen = document->getPageImage(1, { 100, 300, 100, 100 });
        int reds = 0, blues = 0, second = 0;
        for (int i = 0; i < 10000; ++i) {
            const QRgb pixel = seen.pixel(i % 100, i / 100);
            const bool red = qRed(pixel) > 200 && qBlue(pixel) < 100;
            reds += red;
            // Roughly rows 42 to 79 and columns 5 to 94, where a second line falls. Letters of 24
            // points are 32 units high, so six Chinese ones need about 192 in a box 100 wide,
            // while HHHH fits on one line. strlen() below counts bytes: 18 for the six, 4 for
            // HHHH.
            second += red && i > 4200 && i < 8000 && i % 100 > 4 && i % 100 < 95;
            blues += qBlue(pixel) > 200 && qRed(pixel) < 100;
        }
        EXPECT_EQ(blues, *words == 'l' ? 10000 : 0) << words << " keeps its picture while it says the same";
        EXPECT_EQ(reds > 100, *words != 'l') << words;
        EXPECT_EQ(second > 100, strlen(words) > 4) << words << " need two lines";
        EXPECT_EQ(document->annotManager()->loadAnnot(1).value(0).remark, words);
        docManager()->close(document);
    }
}

TEST(ForeignPdfAnnotations, HaveNames)
{
    for (const auto &[type, name] : std::initializer_list<std::pair<const char *, const char *>>{
             { "FileAttachment", "附件批注" }, { "Sound", "声音批注" }, { "Movie", "视频批注" },
             { "RichMedia", "视频批注" }, { "Screen", "视频批注" }, { "Caret", "未知类型" } }) {
        QByteArray pdf = annotatedPdf();
        // Only the subtype is exchanged; the other entries of the square stay. Three of the kinds
        // share the name for video, and Caret gets the one for types that are not known.
        pdf.replace("/Subtype/Square", QByteArray("/Subtype/") + type);
        IKWDocument *document = docManager()->open(writeTestFile("named.pdf", pdf), nullptr);
        ASSERT_TRUE(document);
        EXPECT_EQ(document->annotManager()->loadAnnot(1).value(0).typeName, name) << type;
        docManager()->close(document);
    }
}

// Japanese fonts lack it.
TEST(ForeignPdfAnnotations, ATextBoxWithoutLooksShowsSimplifiedCharacters)
{
    QByteArray pdf = pdfOf({ "text" });
    pdf.replace("/Contents 5 0 R", "/Contents 5 0 R/Annots[20 0 R]");
    pdf.insert(pdf.indexOf("xref"),
        "20 0 obj\n<</Type/Annot/Subtype/FreeText/Rect[75 541.89 225 616.89]/F 4/Contents<FEFF7ED3>"
        "/DA(/Helv 40 Tf 0 0 1 rg)>>\nendobj\n");
    IKWDocument *document = docManager()->open(writeTestFile("text-box.pdf", pdf), nullptr);
    ASSERT_TRUE(document);
    // The box covers 100 to 300 by 300 to 400. 6 on each side are left out, so that a frame would
    // not be taken for the letter.
    const QImage inside = document->getPageImage(1, { 106, 306, 188, 88 });
    int blue = 0;
    for (int y = 0; y < inside.height(); ++y)
        for (int x = 0; x < inside.width(); ++x)
            blue += qRed(inside.pixel(x, y)) < 100;
    EXPECT_GT(blue, 50);
    docManager()->close(document);
}

INSTANTIATE_TEST_SUITE_P(Of, Annotations, testing::Values("ofd", "pdf"));

// Its letters are shapes in a PDF document.
TEST(TextBoxes, OfAPdfDocumentKeepTheirTextInAPackage)
{
    const QString texts = "memory of WWW\n合同 warm text", pdf = writeTestFile("box.pdf", pdfOf({ "one" }));
    IKWDocument *document = docManager()->open(pdf, nullptr);
    ASSERT_TRUE(document);
    stAnnotParam style;
    style.type = AnnotTextBox;
    style.contents = texts.split('\n');
    document->annotManager()->setAnnotStyle(&style);
    ASSERT_TRUE(document->annotManager()->addAnnotation({ { 100, 300 }, { 300, 360 } }, 1));
    document->annotManager()->setAnnotStyle(nullptr);
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    QFile file(pdf);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    QByteArray bytes = file.readAll();
    // The first round takes the saved file as it is. The second puts ">money!" for ">memory",
    // which is just as long, so the places in the file's table still hold. The kept words then
    // differ from the letters that are drawn, and the package must come without a text rather than
    // with a wrong one.
    for (const bool honest : { true, false }) {
        if (!honest) { // shows other words than it has
            ASSERT_TRUE(bytes.contains(">memory"));
            bytes.replace(">memory", ">money!");
        }
        const QString source = writeTestFile("source.pdf", bytes), package = testFile("box.ofd");
        ASSERT_EQ(docManager()->documentConvert(source, package, "pdf", "ofd", 1, "", 0), 0);
        document = docManager()->open(package, nullptr);
        ASSERT_TRUE(document);
        IKWDocAnnotManager *annots = document->annotManager();
        const QString text = annots
                                 ->getAnnotProperty(annots->loadAnnot(1).value(0).handle, AnnotProperty::Text)
                                 .toString();
        EXPECT_EQ(text.toStdString(), honest ? texts.toStdString() : "");
        docManager()->close(document);
    }
}
