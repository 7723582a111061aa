/*
 * Tests the window helpers against live widgets, without a picture of the desktop. Where a helper
 * is installed for the whole program, a test calls prepareWindows first, then makes plain Qt
 * widgets and sends them keys, pastes or tool tips to see the changed behaviour. The other helpers
 * are called directly with values whose results are worked out here. A modal dialog blocks its
 * caller, so its answers come from a timer that fires inside the dialog's own event loop. Font and
 * environment belong to the process, so the tests that change them set them again at their end.
 */
#include <memory>

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QClipboard>
#include <QApplication>
#include <QDialog>
#include <QFileDialog>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <QToolTip>
#include <QWidget>

#include "tests/ui/view.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/NumberField.h"
#include "ui/widgets/PaperSizes.h"

namespace {

// An ASSERT returns from the function it stands in, so a failed open ends this helper but not the
// test that called it. The bytes are on the disk once the local QFile has gone out of scope,
// before the style sheet is loaded.
void write(const QString &path, const QByteArray &text)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(text);
}

} // namespace

TEST(Tools, AStyleSheetGetsTheThemesFolderAndScaledLengths)
{
    QTemporaryDir folder;
    const QString file = folder.filePath("a.qss");
    // Holds one length that is complete and one that lacks its closing bracket. The first becomes
    // the scaled number, the second must come through letter for letter instead of swallowing the
    // text behind it.
    write(file,
        "QLabel { image: url(resources_path/panel/annot.svg); width: KW_POINT[20]px; top: KW_POINT[3; }");
    QWidget widget;
    loadStyleSheet(nullptr, &widget, file);
    const QString expected = QString(
        "QLabel { image: url(:/resources/theme/default/panel/annot.svg); width: %1px; top: "
        "KW_POINT[3; }")
                                 .arg(dpiScaled(20));
    EXPECT_EQ(widget.styleSheet(), expected);
    // A sheet that cannot be read leaves the widget with the one it has, not with an empty one.
    loadStyleSheet(nullptr, &widget, folder.filePath("missing.qss"));
    EXPECT_EQ(widget.styleSheet(), expected);
}

// The question before overwriting must be about the file that is then written.
TEST(Tools, WindowsGrowWithTheDesktopsText)
{
    // Taken before the font is changed, so both later lengths are measured against the scale the
    // process runs with.
    const int usual = dpiScaled(100);
    const auto lengthAt = [](int points) {
        QApplication::setFont(QFont("Sans", points));
        prepareWindows();
        return dpiScaled(100);
    };
    // If 100 is 100 pixels as a rule, 18 points make it 150. Small text of 9 points does not
    // shrink it below 100. The small font comes last, which leaves the usual scale to the tests
    // that follow.
    EXPECT_EQ(lengthAt(18), usual * 3 / 2);
    EXPECT_EQ(lengthAt(9), usual);
}

TEST(Tools, NumbersAreReadAsTheyAreTyped)
{
    QLineEdit side;
    const std::unique_ptr<QLayout> row(pageSideRow(&side));
    NumberBox box;
    box.setRange(0, 10000);
    // A decimal comma, a decimal point, and full-width digits with an ideographic full stop, as a
    // Chinese input method types them.
    for (const char *typed : { "100,5", "100.5", "１００。５" }) {
        side.clear();
        side.insert(typed);
        EXPECT_EQ(side.text().toDouble(), 100.5) << typed;
        // The box cannot be emptied like the field; with its text selected, the insertion replaces
        // the old number.
        box.selectAll();
        box.findChild<QLineEdit *>()->insert(typed);
        EXPECT_EQ(box.value(), 100.5) << typed;
    }
}

TEST(Tools, PastedPasswordsLoseTheEndOfTheirLine)
{
    prepareWindows();
    QLineEdit password;
    password.setEchoMode(QLineEdit::Password);
    password.show();
    // The blank inside the password belongs to it and must stay. Only the line end, with or
    // without a carriage return, is cut off.
    for (const char *copied : { "开标 密码", "开标 密码\n", "开标 密码\r\n" }) {
        QGuiApplication::clipboard()->setText(copied);
        password.clear();
        password.paste();
        // Lets work that the paste has put off to the event loop finish before the text is
        // compared.
        QCoreApplication::processEvents();
        EXPECT_EQ(password.text(), "开标 密码");
    }
}

TEST(Tools, EnterPressesTheButtonThatHasTheKeys)
{
    prepareWindows();
    QWidget window;
    KWBusyMark mark("", &window);
    // Counts the clicks that one Enter causes. Qt presses a focused button with the space bar;
    // outside a dialog, Enter does nothing to it by itself.
    const auto pressed = [](QAbstractButton *button) {
        int clicks = 0;
        QObject::connect(button, &QAbstractButton::clicked, button, [&clicks] { ++clicks; });
        QTest::keyClick(button, Qt::Key_Return);
        // The connected lambda refers to the local counter, so it must be cut off before this
        // function returns.
        button->disconnect();
        return clicks;
    };
    EXPECT_EQ(pressed(new QToolButton(&window)), 1);
    EXPECT_EQ(pressed(new QPushButton(&window)), 1);
    EXPECT_EQ(pressed(mark.findChild<QPushButton *>()), 0) << "a late Enter ends no work";
    QDialog dialog;
    // In a dialog Qt itself lets Enter press a push button. Exactly one click shows that the
    // program's own handling does not add a second.
    EXPECT_EQ(pressed(new QPushButton(&dialog)), 1);
}

TEST(Tools, ToolTipsShowNamesAsTheyAreWritten)
{
    prepareWindows();
    QToolTip::showText(QPoint(10, 10), "<img src='/etc/logo.png'>");
    // The label that shows a tip is a class inside Qt without a public header, so it is looked up
    // among the top-level windows by its class name.
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto tip = std::find_if(
        windows.begin(), windows.end(), [](QWidget *window) { return window->inherits("QTipLabel"); });
    ASSERT_NE(tip, windows.end());
    EXPECT_EQ(static_cast<QLabel *>(*tip)->textFormat(), Qt::PlainText);
    QToolTip::hideText();
}

TEST(Tools, ASavedFileGetsTheSuffixOfTheChosenFilterBeforeTheNameIsChecked)
{
    QTemporaryDir folder;
    QString filter;
    // The call below does not return until its dialog is closed. A timer of zero runs as soon as
    // that dialog's event loop turns.
    QTimer::singleShot(0, [&folder] {
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->selectNameFilter("PDF 文档(*.pdf)");
        // selectNameFilter changes the choice without the signal that a user's choice sends, so
        // the signal is sent by hand.
        emit dialog->filterSelected("PDF 文档(*.pdf)");
        dialog->findChild<QLineEdit *>()->setText("合同");
        // QFileDialog makes accept protected; the call by name reaches it all the same, and with
        // it the dialog's own check of the name.
        QMetaObject::invokeMethod(dialog, "accept");
    });
    const QString name = getSaveFileNameWithSuffix(
        nullptr, "另存为", folder.path(), "OFD 文档(*.ofd)\nPDF 文档(*.pdf)", &filter);
    EXPECT_EQ(name, folder.filePath("合同.pdf"));
    EXPECT_EQ(filter, "PDF 文档(*.pdf)");
}

TEST(Tools, AFileTypeIsTiedToTheProgramForThisUserOnly)
{
    QTemporaryDir folder;
    // Both folders are turned to a temporary one, so the associations of whoever runs the tests
    // stay as they are.
    const QByteArray before = qgetenv("XDG_DATA_HOME"), config = qgetenv("XDG_CONFIG_HOME");
    qputenv("XDG_DATA_HOME", folder.path().toUtf8());
    qputenv("XDG_CONFIG_HOME", folder.path().toUtf8());
    registerFileAssociation(
        ".ofd", "QuorelReader.OFDDoc", "/opt/a/ofdfile.ico", "/opt/50% \"a\"/QuorelReader");
    QFile entry(folder.filePath("applications/QuorelReader.OFDDoc.desktop"));
    ASSERT_TRUE(entry.open(QIODevice::ReadOnly));
    const QString text = QString::fromUtf8(entry.readAll());
    // Two layers of escaping meet here. A quote inside a quoted argument becomes \", and the
    // backslash is doubled again because the value is a string of the entry. A percent sign is
    // doubled, since a single one begins a field code such as %F.
    EXPECT_TRUE(text.contains("\nExec=\"/opt/50%% \\\\\"a\\\\\"/QuorelReader\" %F\n")) << qPrintable(text);
    EXPECT_TRUE(text.contains("\nMimeType=application/ofd;\n"));
    // A line break in a path would begin a new key in the entry, so the call has to report
    // failure.
    EXPECT_FALSE(registerFileAssociation(".ofd", "a", "/a\nExec=/bin/evil", "/opt/a/QuorelReader"));
    qputenv("XDG_DATA_HOME", before);
    qputenv("XDG_CONFIG_HOME", config);
}

TEST(Theme, HoldsEveryPictureThatTheCodeAsksForByName)
{
    // The list is split at single blanks, so each piece of the literal but the last must end with
    // one, or two names would run together.
    QStringList names = QString(
        "client-shadow.png dlg_close.png tab_close.png LoadingSeal.gif annot_mouse.png rotate.png "
        "noBg.png refresh.png notverified.svg effective.svg waring.svg invalid.svg sign_right.svg "
        "sign_warning.svg sign_error.svg jpg.png jpeg.png png.png bmp.png tif.png tiff.png gif.png "
        "ofd.png pdf.png dialog/docprop/docprop.svg dialog/docprop/safe.svg dialog/docprop/font.svg "
        "dialog/docprop/metadata.svg dialog/docprop/official_metadata.png appmenu/encrypt.png "
        "panel/bookmark_ico.png panel/colorpalette.png SignDialog/refresh.png SignDialog/refresh2.png "
        "ribbon/diyiye.png ribbon/shangyiye.png ribbon/xiayiye.png ribbon/zuihouyiye.png")
                            .split(' ');
    // Crosses a list of names with patterns: "1 2 3 4" with one pattern gives four files, and
    // seven names with two patterns give fourteen.
    const auto add = [&names](const QString &list, const QStringList &forms) {
        for (const QString &name : list.split(' '))
            for (const QString &form : forms)
                names << form.arg(name);
    };
    add("information warning error question", { "MessageBox/%1.png" });
    add("outline thumbnail bookmark customtag annot maplayer signature multiDoc modify attached nav_add "
        "nav_delete "
        "nav_export nav_import",
        { "panel/%1.svg" });
    add("1 2 3 4", { "SignDialog/downarrow%1.png" });
    add("appmenu/dakai1 appmenu/close_N appmenu/baocun1 appmenu/lingcun1 appmenu/dayin1 appmenu/tuichu-1 "
        "home/about",
        { "%1.svg", "%1.png" });
    for (const QString &name : qAsConst(names)) {
        // Loading says more than existence: an image is also null if its file cannot be decoded,
        // for instance when the SVG plugin is absent.
        const QImage picture(themeFile(name));
        EXPECT_FALSE(picture.isNull()) << qPrintable(name);
    }
    for (const char *sheet :
        { "dialog/dialog.qss", "qss/qtreewidget.qss", "qss/qlistwidget.qss", "qss/qscrollbar.qss",
            "qss/qscrollbar_common.qss", "qss/qtmenu.qss", "annotplugin/style.qss", "theme.xml" })
        EXPECT_TRUE(QFile::exists(themeFile(sheet))) << sheet;
}

// A photograph of 4000 x 3000 pixels would be a metre wide.
TEST(Tools, AStampKeepsItsShapeWhateverItsSize)
{
    const View view(pdfOf({ "a" }));
    StampSize size(view.doc);
    auto *box = size.findChild<QCheckBox *>();
    auto *width = size.findChild<QLineEdit *>();
    box->setChecked(true);
    for (const QSize pixels : { QSize(4000, 3000), QSize(3000, 4000), QSize(41, 23), QSize(400, 4000) }) {
        size.setPicture(QPixmap(pixels));
        // The empty entry keeps the size that setPicture proposes; the others are typed over it. A
        // width of 200 for a picture of 3000 x 4000 would ask for a height of 267, so both sides
        // must shrink together.
        for (const char *typed : { "", "7", "200" }) {
            if (*typed) {
                width->selectAll();
                QTest::keyClicks(width, typed);
            }
            const QSizeF made = size.millimetres();
            // The tolerance leaves no room for whole millimetres: 41 x 23 has the ratio 0.561, but
            // 7 x 4 would have 0.571.
            EXPECT_NEAR(made.height() / made.width(), double(pixels.height()) / pixels.width(), 0.001)
                << pixels.width() << ' ' << typed;
            EXPECT_LE(qMax(made.width(), made.height()), 209.5) << pixels.width() << ' ' << typed;
        }
    }
}
