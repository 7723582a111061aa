// The navigation panel and the properties of a document, by clicks and keys.
#include "tests/reader/document_window.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QMenu>
#include <QTreeWidget>

#include "document/IKWDocAttachedManager.h"
#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocComplianceCheck_Ofd.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "ui/panel/KWDocPropDecrypt.h"
#include "ui/panel/KWDocPropDialog.h"
#include "ui/panel/KWDocPropEncrypt.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/panel/KWPanelView.h"
#include "ui/panel/KWPropertiesFeature.h"
#include "ui/window/KWFixedChildFrame.h"

// Works on the panel as a user does, with mouse and keys on its visible buttons and tree rows. The
// click() for tree items hides the one for ribbon controls that the base offers, so these tests
// use press() for buttons.
class Panel : public DocumentWindow {
protected:
    // Hidden buttons are passed over, so a button of a view that is not shown does not count even
    // if its tip fits. A missing one is reported by its tip and gives null.
    template <class Button> Button *byTip(QWidget *parent, const QString &tip)
    {
        for (Button *button : parent->findChildren<Button *>())
            if (button->toolTip() == tip && button->isVisible())
                return button;
        ADD_FAILURE() << "no button " << tip.toStdString();
        return nullptr;
    }
    void press(QWidget *button) { QTest::mouseClick(button, Qt::LeftButton); }
    // Opens a view by its button and answers its tree.
    QTreeWidget *show(IKWFixedChildFrame *frame, const QString &tip)
    {
        // The button switches the view and the events let it appear. Then the one visible view is
        // searched for its tree. Null means that no view is shown or that it has no tree.
        press(byTip<QWidget>(frame->naviPanel(), tip));
        QCoreApplication::processEvents();
        for (KWPanelView *view : frame->naviPanel()->findChildren<KWPanelView *>())
            if (view->isVisible())
                return view->findChild<QTreeWidget *>();
        return nullptr;
    }
    void click(QTreeWidgetItem *item, bool twice = false)
    {
        QTreeWidget *tree = item->treeWidget();
        // The place comes from the item's row as it is laid out now, so the item must be visible
        // in the tree, with its parents unfolded.
        const QPoint place = tree->visualItemRect(item).center();
        QTest::mouseClick(tree->viewport(), Qt::LeftButton, {}, place);
        if (twice)
            QTest::mouseDClick(tree->viewport(), Qt::LeftButton, {}, place);
    }
    void choose(QTreeWidgetItem *item, const QString &entry) // of its context menu
    {
        QTreeWidget *tree = item->treeWidget();
        QTest::mouseClick(tree->viewport(), Qt::RightButton, {}, tree->visualItemRect(item).center());
        auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        // The menu is closed before its action is triggered, because the action may open a modal
        // dialog and block while the menu is still up. The comma does both in one return.
        for (QAction *action : menu->actions())
            if (action->text() == entry)
                return menu->close(), action->trigger();
        ADD_FAILURE() << entry.toStdString();
    }
    // Only the top level is listed, so children of outline entries or tags do not appear here.
    QStringList textsOf(QTreeWidget *tree)
    {
        QStringList texts;
        for (int i = 0; i < tree->topLevelItemCount(); ++i)
            texts << tree->topLevelItem(i)->text(0);
        return texts;
    }
    // Waits for a dialog of this title and does something with it.
    void inDialog(const QString &title, const std::function<void(QDialog *)> &act)
    {
        // Same waiting as for message boxes, but by the window title: it looks again after 5 ms
        // until a visible dialog with this title is active. Call it before the step that opens the
        // dialog, as that step blocks.
        QTimer::singleShot(5, window.get(), [=] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            if (dialog && dialog->isVisible() && dialog->windowTitle() == title)
                act(dialog);
            else
                inDialog(title, act);
        });
    }
    QPushButton *button(QWidget *parent, const QString &text)
    {
        for (QPushButton *button : parent->findChildren<QPushButton *>())
            if (button->text() == text)
                return button;
        return nullptr;
    }
};

TEST_F(Panel, bookmarksAreAddedRenamedAndDeleted)
{
    IKWFixedChildFrame *frame = openPages(3);
    IKWDocBookmarkManager *bookmarks = frame->getDoc()->bookmarkManager();
    // The name is of the kind the panel gives to new bookmarks. The next one must therefore be
    // called 4, although only one bookmark exists.
    bookmarks->addBookmark(-1, 2, "无标题3", QPoint(0, 300));
    QTreeWidget *tree = show(frame, "书签");
    ASSERT_TRUE(tree);
    click(tree->topLevelItem(0));
    EXPECT_EQ(frame->getCurPageNo(), 2);
    EXPECT_EQ(frame->invoke("SelectedBookMarkName", {}), "无标题3");

    press(byTip<QPushButton>(frame->naviPanel(), "添加书签"));
    EXPECT_EQ(textsOf(tree), QStringList({ "无标题3", "无标题4" }));
    // A new bookmark is opened for renaming at once, so its editor is already in the tree.
    auto *editor = tree->findChild<QLineEdit *>();
    ASSERT_TRUE(editor);
    editor->setText("第一章");
    QTest::keyClick(editor, Qt::Key_Return);
    // The item view stores an edited text through a queued call after Return. Without processing
    // events the bookmark would still have its old name here.
    QCoreApplication::processEvents();
    ASSERT_TRUE(bookmarks->findBookmark("第一章"));
    EXPECT_EQ(bookmarks->findBookmark("第一章")->page(), 2);

    answerNext("OkBtn"); // the name is taken
    tree->editItem(tree->topLevelItem(1));
    // An editor that was closed may stay a child of the tree until it is deleted later. The last
    // one is the one just opened.
    editor = tree->findChildren<QLineEdit *>().last();
    editor->setText("无标题3");
    QTest::keyClick(editor, Qt::Key_Return);
    EXPECT_TRUE(answersCame(1));
    // After the refusal the row must show its old name again, not the one that was typed.
    EXPECT_EQ(tree->topLevelItem(1)->text(0), "第一章");

    // Deleting works on the chosen row, so the first one is clicked before the button is pressed.
    click(tree->topLevelItem(0));
    answerNext("YesBtn");
    press(byTip<QPushButton>(frame->naviPanel(), "删除书签"));
    EXPECT_EQ(textsOf(tree), QStringList("第一章"));
    EXPECT_EQ(bookmarks->bookmarkCount(), 1);
}

TEST_F(Panel, outlineEntriesAreAddedRenamedAndDeleted)
{
    IKWFixedChildFrame *frame = openPages(3);
    IKWDocOutline *root = frame->getDoc()->outlineManager()->root();
    // Only "a" leads somewhere, to page 3, which the click on its row must reach.
    root->addDown("a")->relocate(3, QPointF());
    root->addDown("b");
    QTreeWidget *tree = show(frame, "大纲");
    ASSERT_TRUE(tree);
    click(tree->topLevelItem(0));
    EXPECT_EQ(frame->getCurPageNo(), 3);

    // A new child asks for its name in a dialog, while renaming happens in the row itself. That is
    // why the two steps are answered in different ways.
    inDialog("节点名", [this](QDialog *dialog) {
        dialog->findChild<QLineEdit *>()->setText("a.1");
        press(dialog->findChild<QPushButton *>("dlgOK"));
    });
    choose(tree->topLevelItem(0), "添加子节点");
    ASSERT_EQ(root->child(0)->childCount(), 1);
    choose(tree->topLevelItem(1), "重命名");
    auto *editor = tree->findChild<QLineEdit *>();
    ASSERT_TRUE(editor);
    editor->setText("B");
    QTest::keyClick(editor, Qt::Key_Return);
    QCoreApplication::processEvents();
    EXPECT_EQ(root->child(1)->title(), "B");

    // "No" keeps both entries. "Yes" removes "a" together with the child that was added to it, and
    // "B" moves up.
    answerNext("NoBtn");
    choose(tree->topLevelItem(0), "删除节点");
    EXPECT_EQ(root->childCount(), 2);
    answerNext("YesBtn");
    choose(tree->topLevelItem(0), "删除节点");
    EXPECT_EQ(root->childCount(), 1);
    EXPECT_EQ(textsOf(tree), QStringList("B"));
}

TEST_F(Panel, attachmentsOpenAfterAQuestionAndProgramsNever)
{
    IKWFixedChildFrame *frame = openPages(1);
    IKWDocAttachedManager *files = frame->getDoc()->attachedManager();
    // The two names decide what happens on a double click: the script is refused with a notice,
    // the text file may be opened after a question.
    ASSERT_TRUE(files->addAttached(write("run.sh", "echo")) && files->addAttached(write("a.txt", "text")));
    QTreeWidget *tree = show(frame, "附件");
    ASSERT_TRUE(tree);
    ASSERT_EQ(textsOf(tree), QStringList({ "run.sh", "a.txt" }));
    answerNext("OkBtn");
    click(tree->topLevelItem(0), true);
    EXPECT_TRUE(said.contains("出于安全考虑")) << said.toStdString();
    said.clear();
    // "No" is also needed so that the test starts no other program.
    answerNext("NoBtn");
    click(tree->topLevelItem(1), true);
    EXPECT_TRUE(said.contains("是否打开以下文件")) << said.toStdString();
    said.clear();
    // Without the right to export, the question gives way to a refusal for the same file that
    // could be opened before.
    frame->getDoc()->setRight(KWRight::Exports, false); // the other program may store it
    answerNext("OkBtn");
    click(tree->topLevelItem(1), true);
    EXPECT_TRUE(said.contains("不允许导出")) << said.toStdString();
    frame->getDoc()->setRight(KWRight::Exports, true);

    // The tree still has two rows, while number 0 in the document is now a.txt. Deleting by the
    // row's number would remove the wrong file, so a.txt must survive even though "Yes" is ready
    // as an answer.
    ASSERT_TRUE(files->deleteAttached(0)); // not through the panel: its rows stand for others now
    click(tree->topLevelItem(0));
    answerNext("YesBtn");
    press(byTip<QPushButton>(frame->naviPanel(), "删除附件"));
    EXPECT_EQ(files->attachedCount(), 1);
    EXPECT_EQ(textsOf(tree), QStringList("a.txt"));
}

TEST_F(Panel, onlyAddressesOfTheWebOpenAndAfterAQuestion)
{
    IKWFixedChildFrame *frame = openPages(1);
    // Hands the address to the page view as a link in a document would and returns what the user
    // was told. The earlier text is cleared first, so each answer belongs to one address.
    const auto follow = [&](const QString &address, const char *answer) {
        said.clear();
        answerNext(answer);
        stActionInfo action;
        action.type = AddressAction;
        action.name = address;
        frame->getView()->performAction(action);
        return said;
    };
    EXPECT_TRUE(follow("https://h.example/a", "NoBtn").contains("是否打开以下链接？\nhttps://h.example/a"));
    EXPECT_TRUE(follow("www.h.example", "NoBtn").contains("是否打开以下链接？\nhttp://www.h.example"));
    // Other schemes are refused with a notice that has only "OK", so there is no way to go on.
    EXPECT_TRUE(follow("file:///etc/passwd", "OkBtn").contains("不支持打开该链接"));
}

TEST_F(Panel, documentsOfAPackageHaveTabsOfTheirOwn)
{
    // In a URL "#" begins a fragment, and "%1" is a placeholder for QString::arg(). The path has
    // to come through as plain text when the second document is opened from it.
    const QString path = write("a#%1.ofd", ofdOf({ "one", "two" }));
    void *made = nullptr;
    KW_CreateDocInstane(&made, nullptr);
    std::unique_ptr<IKWDocComplianceCheck_Ofd> package(
        static_cast<IKWDocManager *>(made)->createComplianceCheck(nullptr));
    ASSERT_TRUE(package->openPackage(path));
    QByteArray bodies = package->readEntry("OFD.xml"), pages = package->readEntry("Doc_0/Document.xml");
    // A package with two documents is built from one with a single document. The entry in OFD.xml
    // is copied, and the copy points to Second.xml, which is the old description without its first
    // page.
    const int begin = bodies.indexOf("<ofd:DocBody>"), end = bodies.indexOf("</ofd:OFD>");
    const QByteArray second = bodies.mid(begin, end - begin).replace("Document.xml", "Second.xml");
    // The space behind the name keeps the search from finding "<ofd:Pages". The text from the
    // first page up to the start of the second is cut out, so one page is left.
    const int first = pages.indexOf("<ofd:Page ");
    pages.remove(first, pages.indexOf("<ofd:Page ", first + 1) - first);
    // The position was found before the insertion and still fits, because the replacement was made
    // in a copy.
    ASSERT_TRUE(package->writeEntry("OFD.xml", bodies.insert(end, second)));
    ASSERT_TRUE(package->writeEntry("Doc_0/Second.xml", pages) && package->savePackage());

    IKWFixedChildFrame *frame = open(path);
    QTreeWidget *tree = show(frame, "多文档");
    ASSERT_TRUE(tree);
    ASSERT_EQ(textsOf(tree), QStringList({ "文档1(Test)", "文档2(Test)" }));
    EXPECT_EQ(tree->currentItem(), tree->topLevelItem(0));
    click(tree->topLevelItem(1), true);
    auto *other = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_NE(other, frame);
    QCoreApplication::processEvents();
    // The double click made the second row current in the first window's tree. It has to go back,
    // since that window still shows the first document.
    EXPECT_EQ(tree->currentItem(), tree->topLevelItem(0)) << "its window shows the first as before";
    // The new tab exists before its document is in the view, so pages can be counted only after
    // this wait.
    ASSERT_TRUE(QTest::qWaitFor([=] { return other->getView()->document() != nullptr; }));
    EXPECT_EQ(other->getPageCount(), 1);
    tree = show(other, "多文档");
    ASSERT_EQ(tree->currentItem(), tree->topLevelItem(1));
    // The first document is open already: its tab must come forward, and no third one may be made.
    click(tree->topLevelItem(0), true);
    EXPECT_EQ(window->currentChildFrame(), frame);
}

TEST_F(Panel, tagsBeginFromATemplateAndFollowTheSelection)
{
    IKWFixedChildFrame *frame = openPages(2);
    QTreeWidget *tree = show(frame, "语义");
    ASSERT_TRUE(tree);
    inDialog("导入语义模板", [](QDialog *dialog) { dialog->accept(); });
    press(byTip<QPushButton>(frame->naviPanel(), "导入语义"));
    EXPECT_EQ(textsOf(tree), QStringList({ "版头", "主体", "版记" }));

    // A selection is built by hand from one character of object 203 on page 2. Linking it to the
    // tag stores the place that the later steps look for.
    stTextChar character;
    character.page = 2;
    character.objectId = 203;
    frame->getView()->selectText({ character }, 2);
    choose(tree->topLevelItem(1)->child(0), "关联");
    // Page and selection are moved away first. Otherwise the click on the tag would have nothing
    // to bring back, and the checks below would pass without it.
    frame->invoke("jumpToPage", { 1 });
    frame->getView()->selectText({}, 0);
    click(tree->topLevelItem(1)->child(0));
    EXPECT_EQ(frame->getCurPageNo(), 2);
    EXPECT_EQ(frame->getView()->selectedText().value(0).objectId, 203);
    // The tag is named by its path in the tree, parent and child with a slash between them.
    EXPECT_EQ(frame->invoke("getTaggedText", { "主体/标题" }), "page 2");
    frame->getDoc()->setDocProperty("PermsExport", false);
    EXPECT_EQ(frame->invoke("getTaggedText", { "主体/标题" }), "") << "as all that leaves the document";
    frame->getDoc()->setDocProperty("PermsExport", true);
    answerNext("YesBtn");
    choose(tree->topLevelItem(1)->child(0), "删除节点");
    // With the first child gone, the next one of the template takes its place.
    EXPECT_EQ(tree->topLevelItem(1)->child(0)->text(0), "主送机关");
}

TEST_F(Panel, layersAreShownAndHidden)
{
    IKWFixedChildFrame *frame = openPages(2);
    QTreeWidget *tree = show(frame, "图层");
    ASSERT_TRUE(tree);
    // This pointer is used again after the page has changed. The tree must therefore fill the rows
    // it has with the values of the new page and not build new ones.
    QTreeWidgetItem *body = tree->topLevelItem(0)->child(0);
    // Layers are hidden for one page: the body of page 1 disappears, while page 2 still shows its
    // own and has its box ticked.
    body->setCheckState(0, Qt::Unchecked);
    EXPECT_FALSE(frame->getDoc()->getBodyVisible(1));
    frame->invoke("jumpToPage", { 2 });
    EXPECT_EQ(tree->topLevelItem(0)->text(0), "第2页");
    EXPECT_EQ(body->checkState(0), Qt::Checked);
    EXPECT_TRUE(frame->getDoc()->getBodyVisible(2));
}

TEST_F(Panel, hostsAppendPagesOfAnotherFile)
{
    IKWFixedChildFrame *frame = openPages(2);
    const QString other = write("b.ofd", ofdOf({ "x", "y", "z" }));
    // The range "2-3" brings two of the three pages, which makes 2 + 2 = 4.
    EXPECT_TRUE(frame->invoke("appendFileInOfd", { other, "2-3" }).toBool());
    EXPECT_EQ(frame->getPageCount(), 4);
    EXPECT_FALSE(frame->invoke("appendFileInOfd", { "missing.ofd", "" }).toBool());
}

TEST_F(Panel, propertiesAreWrittenAndSaved)
{
    for (const char *name : { "a.ofd", "b.pdf" }) {
        auto *frame = static_cast<KWFixedChildFrame *>(openPages(1, name));
        // The title is taken to be the first visible line edit of the dialog. The "&" in its new
        // value has a meaning of its own in XML and in Qt's labels, so it must be neither lost nor
        // doubled.
        inDialog("文档属性", [](QDialog *dialog) {
            QLineEdit *title = nullptr;
            for (QLineEdit *edit : dialog->findChildren<QLineEdit *>())
                if (edit->isVisible() && !title)
                    title = edit;
            title->setFocus();
            title->setText("合同 & Co");
            QTest::keyClick(title, Qt::Key_Return); // saves, too
        });
        frame->feature<KWPropertiesFeature>()->on_appmenu_docproperty_clicked();
        EXPECT_FALSE(frame->getDoc()->isModified()) << name;
        // The pointer becomes null when the frame is deleted. Waiting for that before opening the
        // file again makes sure that the title comes from the file and not from the old document.
        const QPointer<IKWFixedChildFrame> gone(frame);
        frame->closeTab();
        ASSERT_TRUE(goes(gone));
        frame = static_cast<KWFixedChildFrame *>(open(folder.filePath(name)));
        EXPECT_EQ(frame->getDoc()->getDocProperty("Title").toString(), "合同 & Co") << name;
    }
}

TEST_F(Panel, aPasswordThatIsUntickedIsTakenAway)
{
    IKWDocument *document = openPages(1)->getDoc();
    // The answer 2 to an empty password means that the document has none.
    const auto hasPassword = [&] { return document->checkDocPassword("") != 2; };
    // Opens the dialog anew, sets the tick and fills the password fields in both cases, so that
    // the tick alone decides. False means that the dialog was not accepted.
    const auto confirm = [&](bool protect) {
        KWDocPropEncrypt dialog(nullptr, document);
        auto *box = dialog.findChild<QCheckBox *>();
        EXPECT_TRUE(box->isChecked()) << "who opens this wants a password";
        box->setChecked(protect);
        for (QLineEdit *edit : dialog.findChildren<QLineEdit *>())
            if (edit->echoMode() == QLineEdit::Password)
                edit->setText("secret");
        press(dialog.findChild<QPushButton *>("dlgOK"));
        return dialog.result() == QDialog::Accepted;
    };
    {
        KWDocPropEncrypt dialog(nullptr, document);
        const QList<QCheckBox *> boxes = dialog.findChildren<QCheckBox *>();
        QMap<QString, QCheckBox *> named;
        for (QCheckBox *box : boxes)
            named[box->text()] = box;
        // Choosing all ticks the rights, such as printing and exporting, but leaves the period of
        // validity alone.
        named["全选"]->click();
        EXPECT_TRUE(named["打印"]->isChecked() && named["导出"]->isChecked());
        EXPECT_FALSE(named["有效期"]->isChecked()) << "nobody locks himself out by the way";
    }
    // No answer is prepared here, so this must pass without a question.
    EXPECT_TRUE(confirm(false)) << "there is nothing to take away";
    EXPECT_TRUE(confirm(true));
    EXPECT_TRUE(hasPassword());
    document->checkDocPassword("secret");
    // Taking a password away needs a "Yes". After "No" the dialog is not accepted and the password
    // stays.
    answerNext("NoBtn");
    EXPECT_FALSE(confirm(false));
    EXPECT_TRUE(hasPassword());
    answerNext("YesBtn");
    EXPECT_TRUE(confirm(false));
    EXPECT_FALSE(hasPassword());
    // When the password goes, the rights are there again as well.
    EXPECT_TRUE(document->getDocProperty("PermsSignature").toBool());
}

TEST_F(Panel, withoutAPasswordUsersAndHostsLiftRestrictionsAlike)
{
    auto *frame = static_cast<KWFixedChildFrame *>(openPages(1));
    for (const char *right : { "PermsEdit", "PermsExport" })
        frame->invoke("setDocProperty", { right, false });
    // The restrictions are saved and read back, so the rest of the test meets them as they come
    // from the file.
    ASSERT_TRUE(frame->save());
    const QPointer<IKWFixedChildFrame> gone(frame);
    frame->closeTab();
    ASSERT_TRUE(goes(gone));
    frame = static_cast<KWFixedChildFrame *>(open(folder.filePath("a.ofd")));
    EXPECT_FALSE(frame->getDoc()->getDocProperty("PermsExport").toBool());

    KWDocPropDialog properties(frame);
    bool opened = false;
    // The right box is known by one of its entries, since the dialog has several. The signal is
    // emitted by hand because only a user's choice would send it.
    for (QComboBox *kind : properties.findChildren<QComboBox *>()) {
        if (kind->findText("口令安全设置") < 0)
            continue;
        // The password dialog blocks the signal below until it is closed. The timer notes its type
        // from inside and rejects it, so no password is set.
        QTimer::singleShot(50, window.get(), [&opened] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            opened = qobject_cast<KWDocPropEncrypt *>(dialog);
            dialog->reject();
        });
        emit kind->activated(1);
    }
    EXPECT_TRUE(opened) << "its user may set them";
    // No password protects the document, so a host may give back the right that was taken.
    frame->invoke("setDocProperty", { "PermsExport", true });
    EXPECT_TRUE(frame->getDoc()->getDocProperty("PermsExport").toBool());
}

TEST_F(Panel, onlyThePasswordLiftsRestrictions)
{
    auto *frame = static_cast<KWFixedChildFrame *>(openPages(1));
    // Fills the line edits in the order in which they are found and confirms. The same dialog can
    // be filled again after a refusal.
    const auto fill = [this](QDialog *dialog, const QStringList &passwords) {
        const QList<QLineEdit *> edits = dialog->findChildren<QLineEdit *>();
        for (int i = 0; i < passwords.size(); ++i)
            edits[i]->setText(passwords[i]);
        press(dialog->findChild<QPushButton *>("dlgOK"));
    };
    {
        KWDocPropEncrypt dialog(frame, frame->getDoc());
        dialog.findChildren<QCheckBox *>().value(0)->setChecked(true);
        answerNext("OkBtn");
        fill(&dialog, { "secret", "other" });
        // Two different entries must change nothing: the document has no password afterwards, and
        // the dialog can be used once more.
        EXPECT_EQ(said, "两次密码不一致");
        EXPECT_EQ(frame->getDoc()->checkDocPassword(""), 2);
        fill(&dialog, { "secret", "secret" });
        EXPECT_EQ(dialog.result(), QDialog::Accepted);
    }
    ASSERT_TRUE(frame->save());
    const QPointer<IKWFixedChildFrame> gone(frame);
    frame->closeTab();
    ASSERT_TRUE(goes(gone));
    // The file is opened without giving its password, so what follows is done by somebody who does
    // not know it.
    frame = static_cast<KWFixedChildFrame *>(open(folder.filePath("a.ofd")));
    IKWDocument *document = frame->getDoc();
    EXPECT_FALSE(document->getDocProperty("PermsEdit").toBool());
    // Three ways round the password are tried: the host's interface, the document itself and an
    // empty new password. The last one says no, and the right to edit stays away after them.
    frame->invoke("setDocProperty", { "PermsEdit", true });
    document->setDocProperty("PermsEdit", true);
    EXPECT_FALSE(document->setDocPassword(""));
    EXPECT_FALSE(document->getDocProperty("PermsEdit").toBool()) << "a host lifts nothing";

    document->setDocProperty("PermsExport", false); // whoever knows no password may still take rights
    const int before = document->pageCount();
    const QString copy = folder.filePath("copy.pdf");
    // Calls of the host that would change the document, store it or start such work. Each has
    // complete arguments, so a refusal comes from the missing rights and not from a malformed
    // call.
    const QList<QPair<QString, QVariantList>> refused = {
        { "setDocProperty", { "Title", "x" } },
        { "setMetaData", { "签发人", "x" } },
        { "appendFileInOfd", { folder.filePath("a.ofd"), "" } },
        { "AddWaterMark", { 1, 1, "x", 50, 20, 0, false, 0, 0, "", "#ff0000", 0, 1.0 } },
        { "antiFake", { "x", "宋体", 20, 16, 45, 0 } },
        { "addBarCode", { "123", 1, 10, 10, 0, 0, 100, true, 0 } },
        { "addTextAnnot", { 1, "x", "宋体", "12", 10, 10, "#ff0000" } },
        { "maskKeyWord", { "page", 0 } },
        { "CreateSignature", { "", "0", "", 1, 1, "100*100", "" } },
        { "saveAs", { copy } },
        { "saveFile", { copy } },
        { "saveAsGraySeal", { copy } },
        { "ribbonControlAction", { "watermark" } },
        { "ribbonControlAction", { "extractpage" } },
    };
    // Saving clears the mark of a changed document. After this, a mark in the loop can come only
    // from the call just made.
    ASSERT_TRUE(frame->save());
    int messages = 0;
    // A message box blocks invoke(), so it has to be closed from within its own event loop. The
    // timer presses "OK" and counts the boxes.
    QTimer closer; // the three that save tell why; for the others the answer is enough
    QObject::connect(&closer, &QTimer::timeout, &closer, [&] {
        auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
        if (auto *ok = box ? box->findChild<QPushButton *>("OkBtn") : nullptr) {
            ++messages;
            ok->click();
        }
    });
    closer.start(1);
    for (const auto &[name, args] : refused) {
        const QVariant answer = frame->invoke(name, args);
        // Methods refuse in different ways: with no value, with false or with -1. Any of them will
        // do.
        EXPECT_TRUE(!answer.isValid() || answer == false || answer == -1) << name.toStdString();
        EXPECT_FALSE(document->isModified()) << name.toStdString();
    }
    closer.stop();
    EXPECT_EQ(messages, 3);
    // Reading out is refused like writing: there is no export and the text comes back empty. The
    // path of the copy was offered to four calls, and none may have made the file.
    EXPECT_FALSE(frame->invoke("exportFile", { copy, 0, 96, "all", 0 }).toBool());
    EXPECT_EQ(frame->invoke("ContentText", {}).toString(), "");
    EXPECT_FALSE(QFile::exists(copy));
    EXPECT_EQ(document->pageCount(), before);

    KWDocPropDecrypt dialog(frame, document);
    // A wrong password leaves the rights as they are and the dialog open to another try. The right
    // one brings back editing for this document.
    fill(&dialog, { "wrong" });
    EXPECT_EQ(dialog.result(), QDialog::Rejected);
    fill(&dialog, { "secret" });
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
    EXPECT_TRUE(document->getDocProperty("PermsEdit").toBool());
    // Once the password is known it can be removed, which was refused before. From then on a host
    // may set the rights again.
    EXPECT_TRUE(document->setDocPassword(""));
    frame->invoke("setDocProperty", { "PermsEdit", true });
    EXPECT_TRUE(document->getDocProperty("PermsEdit", -1, false).toBool());
}
