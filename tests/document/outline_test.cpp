// Outline and bookmarks: trees and lists that stay with their pages and survive saving.
#include <QPointer>
#include <gtest/gtest.h>

#include "document/IKWDocActionManager.h"
#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// Each test runs twice, as /pdf and as /ofd: the parameter is the file's suffix and also chooses
// the function that makes its three pages.
class Places : public testing::TestWithParam<const char *> {
protected:
    void SetUp() override
    {
        const bool pdf = QLatin1String(GetParam()) == QLatin1String("pdf");
        path = writeTestFile(
            QStringLiteral("places.") + GetParam(), (pdf ? pdfOf : ofdOf)({ "one", "two", "three" }));
        document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
    }
    void TearDown() override { docManager()->close(document); }
    // Entries and bookmarks fetched before belong to the closed document, so the tests fetch them
    // anew.
    void saveAndOpenAgain()
    {
        ASSERT_TRUE(document->save()) << document->lastError().toStdString();
        docManager()->close(document);
        document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
    }

    QString path;
    IKWDocument *document = nullptr;
};
INSTANTIATE_TEST_SUITE_P(
    , Places, testing::Values("pdf", "ofd"), [](const auto &kind) { return kind.param; });

// "title(child child)", and each entry knows its place.
static std::string show(IKWDocOutline *entry)
{
    // The root has no title, so its text starts with the bracket. The first child opens it, later
    // ones follow a blank, and it is closed if there were children.
    std::string text = entry->title().toStdString();
    for (int i = 0; i < entry->childCount(); ++i) {
        EXPECT_EQ(entry->child(i)->indexInParent(), i);
        EXPECT_EQ(entry->child(i)->parentOutline(), entry);
        text += (i ? " " : "(") + show(entry->child(i));
    }
    return entry->childCount() ? text + ")" : text;
}

TEST_P(Places, OutlineEntriesAreAddedMovedAndRemoved)
{
    IKWDocOutline *root = document->outlineManager()->root();
    ASSERT_TRUE(root);
    EXPECT_EQ(show(root), "");
    EXPECT_EQ(root->indexInParent(), -1);
    // The root has no neighbours and cannot be removed, and a title must not be empty. Refused
    // calls leave the document unmodified.
    EXPECT_EQ(root->addNext("x"), nullptr);
    EXPECT_EQ(root->addDown(QString()), nullptr);
    EXPECT_FALSE(root->remove());
    EXPECT_FALSE(document->isModified());

    IKWDocOutline *chapter = root->addDown("第一章");
    ASSERT_TRUE(chapter);
    EXPECT_TRUE(chapter->addDown("1.1"));
    // c goes behind the chapter, then b before c, and a before the chapter.
    EXPECT_TRUE(chapter->addNext("c")->addPrev("b"));
    EXPECT_TRUE(chapter->addPrev("a"));
    EXPECT_TRUE(chapter->relocate(3, QPointF(10.7, 20.2)));
    EXPECT_EQ(show(root), "(a 第一章(1.1) b c)");
    EXPECT_TRUE(root->child(2)->rename("B"));
    EXPECT_FALSE(root->child(2)->rename(QString()));
    EXPECT_TRUE(root->child(3)->moveTo(chapter, 0));
    // The index counts without the moved entry: once a is out, two entries are left and 2 is the
    // place behind them.
    EXPECT_TRUE(root->child(0)->moveTo(root, 2)) << "to the end";
    // Such a move would cut the whole branch off from the root.
    EXPECT_FALSE(chapter->moveTo(chapter->child(0), 0)) << "below itself";
    EXPECT_EQ(show(root), "(第一章(c 1.1) B a)");
    saveAndOpenAgain();

    root = document->outlineManager()->root();
    EXPECT_EQ(show(root), "(第一章(c 1.1) B a)");
    EXPECT_TRUE(root->child(0)->child(0)->moveTo(root, 2));
    EXPECT_TRUE(root->child(3)->moveTo(root, 0));
    EXPECT_EQ(show(root), "(a 第一章(1.1) B c)");
    chapter = root->child(1);
    EXPECT_EQ(chapter->page(), 3);
    // A tolerance of 1 lets the file drop the fractions of 10.7 and 20.2.
    EXPECT_NEAR(chapter->position().x(), 10, 1);
    EXPECT_NEAR(chapter->position().y(), 20, 1);
    const QList<stActionInfo> actions = document->actionManager()->getOulineAction(chapter);
    ASSERT_EQ(actions.size(), 1);
    EXPECT_EQ(actions[0].type, 0);
    EXPECT_EQ(actions[0].page, 3);
    EXPECT_TRUE(document->deletePage(1));
    EXPECT_EQ(chapter->page(), 2); // the same page under its new number

    // remove takes the entry and its children out of the tree at once, but the object is deleted
    // later. Until waitFor it can still be called and refuses; after that chapter dangles.
    const QPointer<IKWDocOutline> removed(chapter);
    EXPECT_TRUE(chapter->remove());
    EXPECT_EQ(show(root), "(a B c)");
    EXPECT_FALSE(chapter->relocate(1, QPointF()));
    EXPECT_TRUE(waitFor([&] { return !removed; }));
    saveAndOpenAgain();
    EXPECT_EQ(show(document->outlineManager()->root()), "(a B c)");
}

TEST_P(Places, OutlineEntriesComeAndGoWithTheirPages)
{
    IKWDocOutline *root = document->outlineManager()->root();
    for (const char *title : { "a", "b" }) {
        IKWDocOutline *added = root->addDown(title);
        // childCount already includes the new entry, so a gets page 1 and b page 2.
        ASSERT_TRUE(added->relocate(root->childCount(), QPointF()));
    }
    // insertPage reads pages from this file further down, so the entries must be in it by then.
    ASSERT_TRUE(document->save());
    const QPointer<IKWDocOutline> first(root->child(0)), second(root->child(1));
    int changes = 0;
    QObject::connect(
        document->outlineManager(), &IKWDocOutlineManager::entriesChanged, [&changes] { ++changes; });
    // a goes with its page, while b stays the same object and its page becomes 1.
    ASSERT_TRUE(document->deletePage(1));
    EXPECT_EQ(show(root), "(b)");
    EXPECT_EQ(root->child(0), second);
    EXPECT_EQ(second->page(), 1);
    EXPECT_TRUE(waitFor([&] { return !first; }));
    // Moving a page leaves the tree as it is, so no signal is sent.
    ASSERT_TRUE(document->movePage(1, 2));
    EXPECT_EQ(changes, 1);
    // The two pages come in front and bring their entries along, announced by one signal for both.
    // The old b, on page 2 since the move, is now on 4.
    ASSERT_TRUE(document->insertPage(1, path, "1-2", QSizeF()));
    EXPECT_EQ(show(root), "(a b b)");
    EXPECT_EQ(second->page(), 4);
    EXPECT_EQ(changes, 2);
    document->changeDocStatus(false);
}

TEST_P(Places, BookmarksKeepTheirNamesApart)
{
    IKWDocBookmarkManager *bookmarks = document->bookmarkManager();
    ASSERT_EQ(bookmarks->bookmarkCount(), 0);
    if (document->docType() == 4) { // its outline is all that PDF has
        EXPECT_EQ(bookmarks->addBookmark(-1, 2, "封面", QPoint(30, 40)), nullptr);
        EXPECT_FALSE(document->isModified());
        return;
    }
    ASSERT_TRUE(bookmarks->addBookmark(-1, 2, "封面", QPoint(30, 40)));
    // Added at 0, "end" comes before the first one, and its name is then taken, whatever the page.
    ASSERT_TRUE(bookmarks->addBookmark(0, 3, "end", QPoint(0, 0)));
    EXPECT_EQ(bookmarks->addBookmark(-1, 1, "end", QPoint(0, 0)), nullptr);
    EXPECT_EQ(bookmarks->bookmark(0)->name(), "end");
    EXPECT_EQ(bookmarks->bookmark(2), nullptr);
    EXPECT_FALSE(bookmarks->bookmark(0)->rename("封面"));
    EXPECT_FALSE(bookmarks->bookmark(0)->rename(QString()));
    EXPECT_TRUE(bookmarks->bookmark(0)->rename("last"));
    EXPECT_FALSE(bookmarks->bookmark(0)->relocate(0, 1, 1));
    saveAndOpenAgain();

    bookmarks = document->bookmarkManager();
    EXPECT_EQ(bookmarks->bookmarkCount(), 2);
    IKWDocBookmark *cover = bookmarks->findBookmark("封面");
    ASSERT_TRUE(cover);
    EXPECT_EQ(cover->page(), 2);
    EXPECT_NEAR(cover->position().x(), 30, 1);
    // Page 1 goes behind the other two, so the cover moves from page 2 to page 1.
    EXPECT_TRUE(document->movePage(1, 3));
    EXPECT_EQ(cover->page(), 1);
    EXPECT_FALSE(bookmarks->deleteBookmark(2));
    ASSERT_TRUE(bookmarks->addBookmark(-1, 3, "gone", QPoint(0, 0)));
    EXPECT_TRUE(document->deletePage(3));
    EXPECT_FALSE(bookmarks->findBookmark("gone"));
    EXPECT_TRUE(bookmarks->addBookmark(-1, 1, "gone", QPoint(0, 0))) << "its name is free again";
    EXPECT_TRUE(bookmarks->deleteBookmark(0));
    // Two were left after the page went, "gone" made three, and one was deleted.
    EXPECT_EQ(bookmarks->bookmarkCount(), 2);
}
