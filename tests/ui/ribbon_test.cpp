/*
 * Builds ribbon bars from XML, both the definitions in the resources and small ones written in the
 * tests, and checks what stands in them and how they behave. Fixture loads a definition into a
 * generator and records the signals of its controls as text, so a test works a widget and then
 * compares what arrived. Other tests use the generator directly where loading itself, skipped
 * elements or appended tabs matter. Controls are found by the id of their element, which becomes
 * their object name. Layout, focus and the application menu are tried on shown widgets, and a
 * popup menu is opened on its own.
 */
#include <gtest/gtest.h>

#include <QComboBox>
#include <QDomDocument>
#include <QFile>
#include <QLineEdit>
#include <QScreen>
#include <QSet>
#include <QTest>
#include <QToolButton>

#include "ui/ribbon/KWMenuItem.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/ribbon/KWRibbonMenu.h"

namespace {

// The colon leads into the resources built into the program, so no file on the disk is needed.
const QString folder = ":/resources/ribbon/";

// Goes through the tree level by level with open as the queue, and gives the elements that have an
// id. A text that is no XML fails the test and yields an empty list.
QList<QDomElement> elementsWithId(const QByteArray &xml)
{
    QDomDocument document;
    EXPECT_TRUE(document.setContent(xml));
    QList<QDomElement> found, open = { document.documentElement() };
    while (!open.isEmpty()) {
        // Taken from the front while children join at the back, which keeps siblings in their
        // order.
        const QDomElement element = open.takeFirst();
        if (element.hasAttribute("id"))
            found << element;
        for (QDomElement child = element.firstChildElement(); !child.isNull();
             child = child.nextSiblingElement())
            open << child;
    }
    return found;
}

// Takes a name inside folder. The check is EXPECT because ASSERT can only stand in a function
// without a result; a file that does not open gives an empty array.
QByteArray read(const QString &name)
{
    QFile file(folder + name);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << qPrintable(name);
    return file.readAll();
}

// A definition with one group that holds the given elements.
QByteArray withControls(const QByteArray &controls)
{
    // The ids t and g are taken by the tab and the group, so the given elements should use others.
    return "<KWRibbonBar imagePath=\"resources\\theme\\default\\ribbon\"><KWRibbonTabBar><KWRibbonTab "
           "id=\"t\">"
           "<KWRibbonGroup id=\"g\">"
        + controls + "</KWRibbonGroup></KWRibbonTab></KWRibbonTabBar></KWRibbonBar>";
}

// One signal as Fixture noted it: the object name of the control, the signature, and the first
// argument as text, empty if there is none.
struct Event {
    QString id, signal, argument;
};

// Loads the given definition and collects what its controls signal. owner is declared before
// generator, which gets its address, so it is built first and destroyed last.
struct Fixture {
    explicit Fixture(const QByteArray &xml)
        : generator(&owner)
    {
        // Connected before loading, so that a signal set off by the loading itself would show up
        // in the first comparison.
        QObject::connect(&generator, &KWRibbonGeneratorUI::controlSignal,
            [this](QObject *control, const QString &signal, const QList<void *> &arguments) {
                // The arguments come as untyped pointers, and the signature alone tells what they
                // point to: an int, a bool, or else a QString. They are read during the signal and
                // only the text is kept.
                QString text;
                if (signal.contains("int"))
                    text = QString::number(*static_cast<int *>(arguments.value(0)));
                else if (signal.contains("bool"))
                    text = *static_cast<bool *>(arguments.value(0)) ? "true" : "false";
                else if (!arguments.isEmpty())
                    text = *static_cast<QString *>(arguments.value(0));
                events << Event{ control->objectName(), signal, text };
            });
        // With an empty file name the definition is taken from the second argument.
        EXPECT_TRUE(generator.loadRibbon(QString(), xml));
    }

    // Null when the bar has no such control, which some tests check for.
    KWRibbonControl *control(const char *id)
    {
        return generator.ribbonBar()->findChild<KWRibbonControl *>(id);
    }

    QWidget owner;
    KWRibbonGeneratorUI generator;
    QList<Event> events;
};

} // namespace

TEST(Ribbon, EveryElementOfTheDefinitionsStandsInTheBarWithItsCaptionAndPicture)
{
    const QStringList files = { "ribbon_ofd.xml", "ribbon_ofd_all.xml", "ribbon_pdf.xml", "ribbon_img.xml",
        "ribbon_txtedit.xml", "ribbon_imageedit.xml" };
    for (const QString &file : files) {
        SCOPED_TRACE(qPrintable(file));
        const QByteArray xml = read(file);
        // The two files for editing hold no bar of their own but a tab, which needs a loaded bar
        // to go into.
        const bool tabFile = file.contains("edit.xml");
        QWidget owner;
        KWRibbonGeneratorUI generator(&owner);
        ASSERT_TRUE(generator.loadRibbon(folder + (tabFile ? "ribbon_ofd.xml" : file)));
        // appendTab runs only for a tab file; for the others the left side already decides.
        ASSERT_TRUE(!tabFile || generator.appendTab(folder + file));
        // The ids come from the file under test, so for a tab file they are those of the tab and
        // not of the bar beneath it.
        for (const QDomElement &element : elementsWithId(xml)) {
            const QString id = element.attribute("id");
            SCOPED_TRACE(qPrintable(id));
            if (element.tagName() == "Menu" || element.tagName() == "KWRibbonQuickAccessBar")
                continue; // parts of the bar itself
            QWidget *widget = generator.ribbonBar()->findChild<QWidget *>(id);
            ASSERT_TRUE(widget);
            // A KWRibbonControl is a shell; caption and icon belong to the widget inside it.
            if (auto *control = qobject_cast<KWRibbonControl *>(widget))
                widget = control->widget();
            // An element without a picture only has to exist.
            if (!element.hasAttribute("image"))
                continue;
            auto *button = qobject_cast<QAbstractButton *>(widget);
            ASSERT_TRUE(button);
            EXPECT_EQ(button->text(), element.attribute("text"));
            const QImage picture = button->icon().pixmap(button->iconSize()).toImage();
            // A picture that was not found gives an image without pixels, the loops do not run and
            // drawn stays false. One that is there but clear all over fails too, since a pixel
            // counts only with an alpha above 100 of 255.
            bool drawn = false;
            for (int y = 0; y < picture.height(); ++y)
                for (int x = 0; x < picture.width(); ++x)
                    drawn = drawn || qAlpha(picture.pixel(x, y)) > 100;
            EXPECT_TRUE(drawn);
        }
    }
}

// The ids that the windows answer; a control that a definition loses is a command that nobody can reach.
TEST(Ribbon, TheFullDefinitionHoldsEveryCommandOfTheOfdWindow)
{
    // The list is split at single blanks, so each piece must end with one, or two ids would run
    // together. A double blank would give an empty id.
    const QString expected
        = "move select nav zoomout zoom proportion zoomin actual height width wh first pre goto total next "
          "last "
          "page_single page_double page_continue page_right page_cover page_turnleft page_turnright textfind "
          "fullscreen movepage copypage exchange page_insertempty page_insertfile page_replacepage "
          "page_appendfile "
          "page_extractpage page_clippage page_deletepage page_turnleft_page page_turnright_page "
          "page_zoomout "
          "page_zoom page_zoomin page_actual page_width page_height page_wh annot_pen annot_range "
          "annot_circle "
          "annot_line annot_arrow annot_polygon annot_polyline annot_cloud annot_free_text annot_note_box "
          "annot_high_light annot_under_line annot_squiggly_line annot_strikeout_line annot_wacom annot_link "
          "annot_print_mask annot_display_mask annot_print_area annot_setting_line annot_setting_color "
          "stamp_sign "
          "stamp_cross_page_sign stamp_tlkey_sign stamp_tlscan_sign stamp_batch_verify "
          "stamp_handwriting_sign "
          "stamp_digital_sign stamp_cfg_set stamp_affix stamp_chapter stamp_preseal stamp_stamp "
          "stamp_encrypt review_showrevise "
          "review_prerevise review_nextrevise review_annotrevise review_deleterevise review_insertrevise "
          "review_replacerevise review_moverevise review_incspacerevise review_reducespacerevise "
          "review_moveforwardrevise review_movebackrevise review_clearrevise page_watermark "
          "page_watermark_mng "
          "handle_antifake modify_OFD2PDF modify_PDF2OFD modify_PDF2PNG modify_PNG2PDF modify_OFD2PNG "
          "modify_OFD2JPG "
          "modify_PDF2JPG modify_PNG2OFD modify_JPG2OFD modify_JPG2PDF modify_docmerge modify_docsplit "
          "insertText "
          "addImage";
    Fixture ribbon(read("ribbon_ofd_all.xml"));
    for (const QString &id : expected.split(' '))
        EXPECT_TRUE(ribbon.control(qPrintable("ribb_btn_" + id))) << qPrintable(id);
    // Stands apart because its prefix is not ribb_btn_.
    EXPECT_TRUE(ribbon.control("ribb_edit_edittxt"));
}

TEST(Ribbon, APropertyIsTrueOnlyWhenNoReasonSpeaksAgainstIt)
{
    Fixture ribbon(withControls("<KWRibbonButton id=\"b\" text=\"B\"/>"));
    KWRibbonControl *control = ribbon.control("b");
    // The first name is the reason, the last one the property it speaks about. Each reason keeps
    // its own value, and the property is true when all of them are.
    control->setControlProperty("enabled_perms", false, "enabled");
    // The newer reason says true, but the one about permissions still says false.
    control->setControlProperty("enabled_orgin", true, "enabled");
    EXPECT_FALSE(control->widget()->isEnabled());
    control->setControlProperty("enabled", true); // holds until the next reason comes
    EXPECT_TRUE(control->widget()->isEnabled());
    // The same value as before, yet the reasons are counted again and the direct setting above is
    // lost.
    control->setControlProperty("enabled_orgin", true, "enabled");
    EXPECT_FALSE(control->widget()->isEnabled());
    control->setControlProperty("enabled_perms", true, "enabled");
    EXPECT_TRUE(control->widget()->isEnabled());

    control->setControlProperty("checked", true);
    EXPECT_TRUE(control->controlProperty("checked").toBool());
    control->setControlProperty("visible", false);
    EXPECT_TRUE(control->isHidden());
    // Two parents up from a control is its group, which hides with its last visible control and
    // comes back with it.
    EXPECT_TRUE(control->parentWidget()->parentWidget()->isHidden())
        << "a group without controls leaves no hole";
    control->setControlProperty("visible", true);
    EXPECT_FALSE(control->isHidden());
    EXPECT_FALSE(control->parentWidget()->parentWidget()->isHidden());
}

TEST(Ribbon, EventsArriveWithTheirArguments)
{
    Fixture ribbon(withControls("<KWRibbonButton id=\"plain\"/><KWRibbonButton id=\"check\" checkable=\"1\"/>"
                                "<KWRibbonComboBox id=\"combo\" editable=\"true\" items=\"10%,25%\"/>"
                                "<KWRibbonLineEdit id=\"line\"/>"));
    // Compares all that came since the last call and then empties the list, so each step is judged
    // on its own. Joined into one string, a difference shows whole in the message.
    const auto expectEvents = [&ribbon](const QStringList &expected) {
        QStringList found;
        for (const Event &event : qAsConst(ribbon.events))
            found << event.id + ' ' + event.signal + ' ' + event.argument;
        EXPECT_EQ(found.join('|').toStdString(), expected.join('|').toStdString());
        ribbon.events.clear();
    };
    qobject_cast<QToolButton *>(ribbon.control("plain")->widget())->click();
    expectEvents({ "plain clicked() " });
    qobject_cast<QToolButton *>(ribbon.control("check")->widget())->click();
    // A checkable button reports its click twice, without the state and then with it.
    expectEvents({ "check clicked() ", "check clicked(bool) true" });
    // Setting the state from code is not a user's doing and must give no event; otherwise an
    // update of the ribbon would set off commands.
    ribbon.control("check")->setControlProperty("checked", false);
    expectEvents({});
    auto *combo = qobject_cast<QComboBox *>(ribbon.control("combo")->widget());
    // Qt signals only a change, so the events also show that nothing was chosen before. The choice
    // is told twice, as index and as text.
    combo->setCurrentIndex(0);
    expectEvents({ "combo currentIndexChanged(int) 0", "combo currentIndexChanged(QString) 10%" });
    combo->setEditText("33%");
    // The signal is sent by hand, as leaving the field would do. It has no argument of its own, so
    // the text 33% was added on the way; changing the text alone gave no event.
    emit combo->lineEdit()->editingFinished();
    expectEvents({ "combo editingFinished() 33%" });
    auto *line = qobject_cast<QLineEdit *>(ribbon.control("line")->widget());
    line->setText("3/10");
    emit line->editingFinished();
    expectEvents({ "line editingFinished() 3/10" });
}

TEST(Ribbon, ASubclassSkipsAnElementWithAllItHolds)
{
    // Leaves out the elements whose id is in skipped by giving null for them; the rest goes to the
    // base class.
    class Generator : public KWRibbonGeneratorUI {
    public:
        using KWRibbonGeneratorUI::KWRibbonGeneratorUI;
        QObject *createElement(const QDomElement &element, QObject *parent) override
        {
            return skipped.contains(element.attribute("id"))
                ? nullptr
                : KWRibbonGeneratorUI::createElement(element, parent);
        }
        QSet<QString> skipped;
    };
    QWidget owner;
    Generator generator(&owner);
    // One button, one whole tab and one menu entry. The set must be filled before loadRibbon,
    // which asks createElement for each element.
    generator.skipped = { "ribb_btn_move", "ribb_tab_stamp", "ribb_menu_print" };
    ASSERT_TRUE(generator.loadRibbon(folder + "ribbon_ofd.xml"));
    EXPECT_FALSE(generator.ribbonBar()->findChild<QWidget *>("ribb_btn_move"));
    // Not in the set itself, but inside the skipped tab.
    EXPECT_FALSE(generator.ribbonBar()->findChild<QWidget *>("ribb_btn_stamp_sign"));
    EXPECT_FALSE(generator.ribbonBar()->applicationMenu()->findChild<QWidget *>("ribb_menu_print"));
    // What stands beside a skipped entry is still built.
    EXPECT_TRUE(generator.ribbonBar()->applicationMenu()->findChild<QWidget *>("ribb_menu_open"));
    EXPECT_TRUE(generator.ribbonBar()->quickAccessBar()->findChild<QWidget *>("quick_access_open"));
}

TEST(Ribbon, ShortOfRoomTextsGoBeforeButtons)
{
    Fixture ribbon(read("ribbon_ofd_all.xml"));
    KWRibbonBar *bar = ribbon.generator.ribbonBar();
    const KWRibbonControl *last = ribbon.control("ribb_btn_fullscreen");
    const auto *single = qobject_cast<QToolButton *>(ribbon.control("ribb_btn_page_single")->widget());
    // The right edge of the last button, measured in the bar; it shows how much width the page
    // takes.
    const auto end = [&] { return last->mapTo(bar, last->rect().bottomRight()).x(); };
    // The layout follows in events, so they are handled before anything is measured.
    const auto resize = [&](int width) {
        bar->resize(width, bar->height());
        QCoreApplication::processEvents();
    };
    ribbon.owner.show();
    resize(2000);
    // Taken with ample room, where buttons show their texts; the widths below are chosen from it.
    const int needed = end();
    EXPECT_EQ(single->toolButtonStyle(), Qt::ToolButtonTextBesideIcon);
    // 100 px too narrow: the texts go and the icons remain, which makes the page fit again.
    resize(needed - 100);
    EXPECT_LT(end(), needed - 100);
    EXPECT_EQ(single->toolButtonStyle(), Qt::ToolButtonIconOnly);
    // Too narrow even for the icons, so the last button lies beyond the edge until the focus
    // brings it into view.
    resize(500);
    EXPECT_GT(end(), 500);
    last->widget()->setFocus();
    EXPECT_LE(end(), 500) << "nobody presses what he cannot see";
    // With room again the bar must return to just the state it had, texts included.
    resize(2000);
    EXPECT_EQ(end(), needed);
    EXPECT_EQ(single->toolButtonStyle(), Qt::ToolButtonTextBesideIcon);
}

TEST(Ribbon, ArrowKeysLeadThroughTheMenu)
{
    Fixture ribbon(read("ribbon_ofd_all.xml"));
    ribbon.owner.show();
    QWidget *menu = ribbon.generator.ribbonBar()->applicationMenu();
    menu->show();
    menu->setFocus();
    menu->findChild<QWidget *>("ribb_menu_close")->setEnabled(false);
    // Each step starts where the one before ended, so the order matters. Right enters a submenu at
    // its first entry and Left returns to the entry it belongs to. The last step goes up from the
    // first entry and comes round to the end.
    const struct {
        Qt::Key key;
        const char *reached;
    } steps[] = {
        { Qt::Key_Down, "ribb_menu_popup_new" },
        { Qt::Key_Right, "ribb_menu_popup_new_blankfile" },
        { Qt::Key_Down, "ribb_menu_popup_new_fromfile" },
        { Qt::Key_Left, "ribb_menu_popup_new" },
        { Qt::Key_Down, "ribb_menu_open" },
        { Qt::Key_Down, "ribb_menu_popup_open" },
        { Qt::Key_Down, "ribb_menu_save" }, // not the one that is disabled
        { Qt::Key_Up, "ribb_menu_popup_open" },
        { Qt::Key_Up, "ribb_menu_open" },
        { Qt::Key_Up, "ribb_menu_popup_new" },
        { Qt::Key_Up, "ribb_menu_exit" },
    };
    for (const auto &step : steps) {
        // The key goes to the entry that has the focus, as a typed one would, and to the menu
        // while there is none.
        QTest::keyClick(menu->focusWidget() ? menu->focusWidget() : menu, step.key);
        ASSERT_TRUE(menu->focusWidget());
        EXPECT_EQ(menu->focusWidget()->objectName(), step.reached);
    }
}

TEST(Ribbon, ADefinitionThatCannotBeReadLeavesNoBar)
{
    QWidget owner;
    KWRibbonGeneratorUI generator(&owner);
    // A good bar comes first, so the failures below also have to take an existing one away.
    ASSERT_TRUE(generator.loadRibbon(folder + "ribbon_ofd.xml"));
    // The first is not closed and so no XML at all, the second is sound XML with the wrong root.
    for (const QByteArray &xml : { QByteArray("<KWRibbonBar>"), QByteArray("<Other/>") }) {
        // The file named here could be loaded; the failure shows that a given text goes before the
        // file.
        EXPECT_FALSE(generator.loadRibbon(folder + "ribbon_ofd.xml", xml));
        EXPECT_FALSE(generator.ribbonBar());
    }
    // Elements in a wrong place are skipped, the rest stays.
    EXPECT_TRUE(generator.loadRibbon(QString(),
        withControls("<Menu id=\"m\"/><KWRibbonTab id=\"u\"/><Unknown><KWRibbonButton id=\"x\"/></Unknown>"
                     "<KWRibbonButton id=\"b\"/>")));
    EXPECT_TRUE(generator.ribbonBar()->findChild<KWRibbonControl *>("b"));
    // A button inside an unknown element goes with it, though the button alone would be fine.
    EXPECT_FALSE(generator.ribbonBar()->findChild<KWRibbonControl *>("x"));
    // The tab inside the group was not taken for a second one.
    EXPECT_EQ(generator.ribbonBar()->tabCount(), 1);
}

TEST(Ribbon, EditingTabsComeAndGo)
{
    Fixture ribbon(read("ribbon_ofd.xml"));
    KWRibbonBar *bar = ribbon.generator.ribbonBar();
    EXPECT_TRUE(ribbon.generator.appendTab(folder + "ribbon_txtedit.xml"));
    // Appending the tab again succeeds but adds nothing: two tabs of the definition and one for
    // editing make 3.
    EXPECT_TRUE(ribbon.generator.appendTab(folder + "ribbon_txtedit.xml"));
    EXPECT_EQ(bar->tabCount(), 3);
    QStringList pages;
    // After a removal there may be no tab at the index, so an empty name is noted then.
    QObject::connect(bar, &KWRibbonBar::pageIndexChanged,
        [&](int index) { pages << (bar->tabAt(index) ? bar->tabAt(index)->objectName() : QString()); });
    // Gives the first of the two signals. The unknown name changes nothing and stays silent, and
    // removing the current tab gives the second.
    bar->setCurrentTab("ribb_tab_txtedittab");
    bar->setCurrentTab("unknown");
    bar->removeTab("ribb_tab_txtedittab");
    EXPECT_EQ(bar->tabCount(), 2);
    EXPECT_FALSE(ribbon.control("ribb_txtedit_bold"));
    EXPECT_EQ(pages.value(0), "ribb_tab_txtedittab");
    EXPECT_EQ(pages.size(), 2);
}

TEST(RibbonMenu, ShowsAllEntriesOnALowScreen)
{
    QToolButton button;
    button.show();
    KWRibbonMenu menu(&button);
    // Entries higher than 25 px, which these are meant to be, do not fit below each other in this
    // number: a room of 1000 px gets 40 of them.
    const int room = button.screen()->availableGeometry().height(), count = room / 25;
    for (int i = 0; i < count; ++i)
        menu.addItem(new KWMenuItem("导出图片资源", QIcon(), QSize(16, 16)));
    menu.popupBelow(&button);
    EXPECT_LE(menu.height(), room);
    for (const KWMenuItem *item : menu.findChildren<KWMenuItem *>()) {
        // Keeping the menu low must not cut anything: each entry ends inside it and is as wide as
        // it asks to be.
        EXPECT_LE(item->geometry().bottom(), menu.height());
        EXPECT_GE(item->width(), item->sizeHint().width());
    }
}
