/*
 * Builds the window in which a signature is written and turns the drawing into a JSON reply with a
 * PNG, its size in millimetres and the data of the chosen seal. The style goes from the kept
 * settings into the fields and on to the view; a later change goes to the view and back to the
 * settings. The mode belongs to the view, whose signal makes showMode() follow. Sending, keeping
 * and loading a drawing start with DM_SELECT, because that ends an open text or stroke.
 */
#include "programs/yHandwriting/HandwritingWindow.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QFontDatabase>
#include <QKeyEvent>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>
#include <QWindow>

#include "base/CJsonObject.h"
#include "base/KWPaths.h"
#include "base/KWSecret.h"
#include "base/PictureFile.h"
#include "base/PlatformBridge.h"
#include "document/KWPng.h"
#include "programs/yHandwriting/ColorCombox.h"
#include "programs/yHandwriting/DrawingSettings.h"
#include "programs/yHandwriting/MyInputDialog.h"
#include "programs/yHandwriting/TemplateList.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

// The blank stands there for callers who cut it off.
static const char leftReply[] = R"( {"code":0,"ID":"","Password":"","Type":"","Operation":"Exit"})";
static const double density = 4; // of the picture, for the printer

// makeStyleFields() has to run before showStyle(), which fills the fields, and before newTools(),
// which puts them into its row.
HandwritingWindow::HandwritingWindow(bool withTemplates)
    : m_view(new yHandWritingView)
    , m_tools(new QButtonGroup(this))
    , m_color(new ColorCombox)
    , m_penWidth(new QComboBox)
    , m_fontFamily(new QComboBox)
    , m_fontSize(new QComboBox)
    , m_templates(new TemplateList(this))
{
    setWindowTitle(QStringLiteral("手写签名"));
    setTitleFontSize(15);
    makeStyleFields();
    showStyle();
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(20), dpiScaled(8), dpiScaled(20), dpiScaled(16));
    column->setSpacing(dpiScaled(10));
    auto *frame = new QFrame;
    frame->setFrameShape(QFrame::StyledPanel);
    auto *inFrame = new QVBoxLayout(frame);
    inFrame->setContentsMargins(1, 1, 1, 1);
    inFrame->addWidget(m_view);
    column->addLayout(newTools());
    column->addWidget(frame, 0, Qt::AlignCenter);
    column->addLayout(newButtons(withTemplates));
    setContentWidget(content);
    // Connected before the first SetDrawMode() below: showMode() checks the tool's button and
    // hides the fields that the mode has no use for.
    connect(m_view, &yHandWritingView::OnDrawModeChange, this, &HandwritingWindow::showMode);
    connect(m_templates, &TemplateList::chosen, this, &HandwritingWindow::loadTemplate);
    m_view->SetDrawMode(DM_HANDWRITE);
    m_view->setFocus();
}

// fill() without a size keeps the length and sets the characters to null, before the member itself
// is destroyed.
HandwritingWindow::~HandwritingWindow() { m_pin.fill(QChar()); }

// ---- the rows ----

QHBoxLayout *HandwritingWindow::newTools()
{
    static const struct {
        DrawMode mode;
        const char *name, *icon;
    } tools[] = { { DM_SELECT, "选择", "ribbon/xuanze.svg" },
        { DM_HANDWRITE, "手写", "ribbon/handwrite.svg" }, { DM_TEXT, "文字", "ribbon/annot_free_text.svg" },
        { DM_SEAL, "印章", "ribbon/sign.svg" } };
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(6));
    for (const auto &tool : tools) {
        auto *button = new QToolButton;
        button->setText(QString::fromUtf8(tool.name));
        button->setIcon(QIcon(svgPixmap(themeFile(QLatin1String(tool.icon)), dpiScaled(24), dpiScaled(24))));
        button->setIconSize(QSize(dpiScaled(24), dpiScaled(24)));
        button->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
        button->setFixedSize(dpiScaled(52), dpiScaled(48));
        button->setCheckable(true);
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::TabFocus);
        // The mode is the button's id, by which showMode() finds the button and idClicked tells
        // what to switch to.
        m_tools->addButton(button, tool.mode);
        row->addWidget(button);
    }
    // The seal tool does not switch by itself: chooseSeal() goes to DM_SEAL only once it has a
    // picture to place.
    connect(m_tools, &QButtonGroup::idClicked, this,
        [this](int mode) { mode == DM_SEAL ? chooseSeal() : m_view->SetDrawMode(DrawMode(mode)); });
    row->addStretch(1);
    for (QWidget *field : std::initializer_list<QWidget *>{ m_color, m_penWidth, m_fontFamily, m_fontSize })
        row->addWidget(field, 0, Qt::AlignBottom);
    for (QToolButton *style : qAsConst(m_fontStyles))
        row->addWidget(style, 0, Qt::AlignBottom);
    return row;
}

static QPushButton *newButton(const char *text)
{
    auto *button = new QPushButton(QString::fromUtf8(text));
    // An auto-default button would take Enter while it has the focus; so Enter stays with the one
    // that newButtons() makes the default.
    button->setAutoDefault(false);
    return button;
}

QHBoxLayout *HandwritingWindow::newButtons(bool withTemplates)
{
    QPushButton *clear = newButton("清空"), *cancel = newButton("取消"), *ok = newButton("确定");
    ok->setObjectName(QStringLiteral("dlgOK"));
    ok->setDefault(true);
    cancel->setObjectName(QStringLiteral("dlgClose"));
    connect(clear, &QPushButton::clicked, m_view, &yHandWritingView::ClearAll);
    connect(cancel, &QPushButton::clicked, this, &HandwritingWindow::reject);
    connect(ok, &QPushButton::clicked, this, &HandwritingWindow::accept);
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(10));
    if (withTemplates) {
        QPushButton *keep = newButton("设为模板"), *templates = newButton("签名模板");
        connect(keep, &QPushButton::clicked, this, &HandwritingWindow::keepAsTemplate);
        connect(templates, &QPushButton::clicked, this, [=] { m_templates->openOver(templates); });
        row->addWidget(keep);
        row->addWidget(templates);
    }
    row->addStretch(1);
    for (QPushButton *button : { clear, cancel, ok })
        row->addWidget(button);
    return row;
}

static QIcon penSample(int width)
{
    QPixmap picture(dpiScaled(48), dpiScaled(16));
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setPen(QPen(Qt::black, width));
    painter.drawLine(0, picture.height() / 2, picture.width(), picture.height() / 2);
    return QIcon(picture);
}

void HandwritingWindow::makeStyleFields()
{
    m_penWidth->setIconSize(QSize(dpiScaled(48), dpiScaled(16)));
    m_penWidth->setToolTip(QStringLiteral("笔画粗细"));
    // The number goes along as item data, which showStyle() searches and useStyle() reads; the
    // text "3pt" is only for show.
    for (int width : { 1, 2, 3, 4, 5, 6, 8, 10, 12, 14 })
        m_penWidth->addItem(penSample(width), QStringLiteral("%1pt").arg(width), width);
    for (int size : { 8, 10, 12, 14, 16, 18, 20, 24, 28, 32, 36, 42 })
        m_fontSize->addItem(QStringLiteral("%1pt").arg(size), size);
    m_fontFamily->addItems(QFontDatabase().families(QFontDatabase::SimplifiedChinese));
    m_fontFamily->setFixedWidth(dpiScaled(150));
    const char *const styles[][2] = { { "粗", "粗体" }, { "斜", "斜体" }, { "划", "下划线" },
        { "删", "删除线" } };
    for (const auto &style : styles) {
        auto *button = new QToolButton;
        // The size before the append is the button's index: 0 bold, 1 italic, 2 underline, 3
        // strike-out. showStyle() and useStyle() count on this order.
        const int place = m_fontStyles.size();
        QFont font = themeFont(14);
        font.setBold(place == 0);
        font.setItalic(place == 1);
        font.setUnderline(place == 2);
        font.setStrikeOut(place == 3);
        button->setFont(font);
        button->setText(QString::fromUtf8(style[0]));
        button->setToolTip(QString::fromUtf8(style[1]));
        button->setCheckable(true);
        button->setFocusPolicy(Qt::TabFocus);
        // setChecked() does not emit clicked, so filling the buttons in showStyle() stores
        // nothing.
        connect(button, &QToolButton::clicked, this, &HandwritingWindow::changeStyle);
        m_fontStyles.append(button);
    }
}

void HandwritingWindow::showMode(DrawMode mode)
{
    // Checking a button from code does not emit idClicked, so this does not call SetDrawMode()
    // again.
    m_tools->button(mode)->setChecked(true);
    m_color->setVisible(mode == DM_HANDWRITE || mode == DM_TEXT);
    m_penWidth->setVisible(mode == DM_HANDWRITE);
    m_fontFamily->setVisible(mode == DM_TEXT);
    m_fontSize->setVisible(mode == DM_TEXT);
    for (QToolButton *style : qAsConst(m_fontStyles))
        style->setVisible(mode == DM_TEXT);
}

// As it was kept; from then on every change is.
void HandwritingWindow::showStyle()
{
    const DrawingStyle style = keptStyle();
    // A kept value that the list lacks falls back to the second entry: for a pen width of 7,
    // findData() gives -1 and the field shows 2pt.
    const auto show = [](QComboBox *field, int index) { field->setCurrentIndex(index < 0 ? 1 : index); };
    m_color->SetColor(style.color);
    show(m_penWidth, m_penWidth->findData(style.penWidth));
    show(m_fontSize, m_fontSize->findData(style.font.pointSize()));
    // The later match wins: the family named in the font if the list has it, else the one the
    // system puts in its place. If neither is found, the field stays as it is.
    for (const QString &family :
        { QFontInfo(style.font).family(), style.font.family() }) { // what replaces it
        const int index = m_fontFamily->findText(family, Qt::MatchFixedString);
        if (index >= 0)
            m_fontFamily->setCurrentIndex(index);
    }
    const bool styles[] = { style.font.bold(), style.font.italic(), style.font.underline(),
        style.font.strikeOut() };
    for (int i = 0; i < m_fontStyles.size(); ++i)
        m_fontStyles[i]->setChecked(styles[i]);
    // The view gets the style here, and the signals are connected only afterwards, so that nothing
    // SetColor() may emit stores half-filled fields.
    useStyle();
    connect(m_color, &ColorCombox::sigColorChanged, this, &HandwritingWindow::changeStyle);
    for (QComboBox *field : { m_penWidth, m_fontFamily, m_fontSize })
        connect(field, qOverload<int>(&QComboBox::activated), this, &HandwritingWindow::changeStyle);
}

// Reads the fields afresh and passes all they show to the view, which also gives colour and font
// to the selected shapes. Storing is left to changeStyle(), so that showStyle() can use this
// without writing back what it has just read.
DrawingStyle HandwritingWindow::useStyle()
{
    QFont font(m_fontFamily->currentText(), m_fontSize->currentData().toInt());
    font.setBold(m_fontStyles[0]->isChecked());
    font.setItalic(m_fontStyles[1]->isChecked());
    font.setUnderline(m_fontStyles[2]->isChecked());
    font.setStrikeOut(m_fontStyles[3]->isChecked());
    m_view->SetPenColor(m_color->GetColor());
    m_view->SetPenWidth(m_penWidth->currentData().toInt());
    m_view->SetTextFont(font);
    return { m_color->GetColor(), m_penWidth->currentData().toInt(), font };
}

void HandwritingWindow::changeStyle() { keepStyle(useStyle()); }

// True only for Yes, which a plain message does not offer; its callers ignore the result.
bool HandwritingWindow::tell(const char *text, bool question)
{
    KWMessageBox box(this, QStringLiteral("提示信息"), QString::fromUtf8(text),
        question ? KWMessageBox::Yes | KWMessageBox::Cancel : KWMessageBox::Ok,
        question ? KWMessageBox::Question : KWMessageBox::Information);
    box.setButtonText(KWMessageBox::Yes, QStringLiteral("确定"));
    return box.exec() == KWMessageBox::Yes;
}

void HandwritingWindow::askForWriting(const char *text)
{
    tell(text);
    m_view->SetDrawMode(DM_HANDWRITE); // what comes next
}

// ---- a seal beside the signature ----

void HandwritingWindow::chooseSeal()
{
    const char request[] = R"({"ymUnit":"yUserLogin","Model":"1"})";
    // The click has already checked the seal button. This puts the check back on the selection
    // tool, where it stays if one of the returns below is taken.
    m_view->SetDrawMode(DM_SELECT);
    if (!GetPlatformBridgeApi())
        LoadPlatformBridge(getInstallPath() + QStringLiteral("/bin/yPlatformBridge"));
    const PlatformBridgeApi *bridge = GetPlatformBridgeApi();
    if (!bridge || !bridge->yRPCInvokeComponentV2)
        return void(tell("签章平台没有安装，无法选择印章。"));
    QByteArray reply;
    windowHandle()->setFlag(Qt::WindowStaysOnTopHint, false); // a click here would hide the login window
    // The work fills a local by reference, which is read right after: doLongWork() must not return
    // before the call is over.
    doLongWork(this, QStringLiteral("请在登录窗口中选择印章"),
        [&] { reply = bridge->yRPCInvokeComponentV2(request, 1, "bin\\yUserLogin.exe"); });
    // Set back before any return, or the window would stay without the flag after a cancelled
    // choice.
    windowHandle()->setFlag(Qt::WindowStaysOnTopHint);
    neb::CJsonObject seal;
    // A reply that does not parse or names another operation counts as no choice and ends without
    // a message.
    const bool chosen = seal.Parse(reply.toStdString()) && seal("Operation") == "Determine";
    // The reply may hold the PIN, so its bytes are wiped on both ways out; the values below come
    // from the parsed object.
    wipeSecret(&reply);
    if (!chosen)
        return;
    const auto text = [&](const char *key) { return QString::fromStdString(seal(key)); };
    const int largest = 1000;
    // In millimetres. toInt() gives 0 for what is no number, so "40" and "abc" make 40 by 0, which
    // isEmpty() turns away below.
    const QSizeF size(text("width").toInt(), text("height").toInt());
    const QImage picture = pictureOf(QByteArray::fromBase64(text("imageData").toLatin1()));
    if (picture.isNull() || size.isEmpty() || size.width() > largest || size.height() > largest)
        return void(tell("印章图片无法读取。"));
    // Taken over only after picture and size have passed, so that a failed choice leaves the
    // earlier seal and its data together.
    m_subject = text("SubjectID");
    m_pin = text("PIN");
    m_keyOrAccount = text("UKeyOrAccount");
    // The picture has to be there before the mode, since SetDrawMode() makes the mouse cursor from
    // it.
    m_view->SetSeal(picture, size);
    m_view->SetDrawMode(DM_SEAL);
}

// ---- templates ----

void HandwritingWindow::keepAsTemplate()
{
    CHandWritingModel *model = m_view->GetModel();
    m_view->SetDrawMode(DM_SELECT);
    if (model->HasSeal() && !tell("模板将不包含印章,是否继续", true))
        return;
    // A template goes without the seal, so a board with nothing but a seal counts as empty here,
    // though accept() would send it.
    if (model->UnitedRectIn(m_view->area(), false).isEmpty())
        return askForWriting("白板为空");
    // The dialog refuses these names, so that a new template does not share its name with a kept
    // one.
    QStringList taken;
    for (const DrawingTemplate &each : keptTemplates())
        taken.append(each.name);
    MyInputDialog question(taken, this);
    if (question.exec() != QDialog::Accepted)
        return;
    // toAlignedRect() rounds outwards, so 30.4 to 50.2 becomes 30 to 51 and no edge of the ink is
    // lost; what lies outside the area is cut off.
    const QRect drawn = model->UnitedRectIn(m_view->area(), false).toAlignedRect() & m_view->area();
    if (!keepTemplate({ question.getText(), model->picture(drawn, 1, false) }, model->SaveShapes()))
        tell("模板无法保存。");
}

void HandwritingWindow::loadTemplate(const QString &name)
{
    // The view points at the text or ink being worked on and must let go of it before the model's
    // shapes change.
    m_view->SetDrawMode(DM_SELECT);
    if (!m_view->GetModel()->LoadShapes(templateShapes(name)))
        tell("模板无法读取。");
    m_view->update();
}

// ---- the reply ----

// One key must not throw a signature away.
void HandwritingWindow::keyPressEvent(QKeyEvent *event)
{
    // On an empty board Escape goes on to the dialog. While a text is being typed it does not get
    // here: the view's event filter takes it to end the text.
    if (event->key() == Qt::Key_Escape && !m_view->GetModel()->GetShapes().empty())
        m_view->SetDrawMode(DM_SELECT);
    else
        KWDialog::keyPressEvent(event);
}

void HandwritingWindow::accept()
{
    const int rim = dpiScaled(5);
    // Comes before the shapes are counted: it removes a text left blank, which would otherwise
    // pass for a signature.
    m_view->SetDrawMode(DM_SELECT);
    const CHandWritingModel *model = m_view->GetModel();
    const QRectF drawn = model->UnitedRectIn(m_view->area(), true);
    // No shapes at all and shapes that lie wholly outside the area are told apart, as only the
    // first calls for writing.
    if (model->GetShapes().empty())
        return askForWriting("请先写下您的签名。");
    if (drawn.isEmpty())
        return void(tell("没有对象在可视区域"));
    // The rim is cut at the area's edge: unscaled, ink that begins at x = 23 would start the
    // picture at 18, but the area begins at 21.
    const QRect part = drawn.toAlignedRect().adjusted(-rim, -rim, rim, rim) & m_view->area();
    const QByteArray png = kwPng(model->picture(part, density));
    if (png.isEmpty())
        return void(tell("签名图片无法生成。"));
    neb::CJsonObject reply; // its members keep their order
    reply.Add("code", 0);
    // The size comes from the part on the screen, not from the denser picture: 192 pixels at 96
    // dpi are 50.8 mm and go out as 50. Subject, PIN and key are what the last accepted choice of
    // a seal left, and empty before one.
    const QPair<const char *, QString> texts[] = { { "imageData", QString::fromLatin1(png.toBase64()) },
        { "width", QString::number(int(part.width() * 25.4 / logicalDpiX())) },
        { "height", QString::number(int(part.height() * 25.4 / logicalDpiY())) }, { "SubjectID", m_subject },
        { "PIN", m_pin }, { "UKeyOrAccount", m_keyOrAccount }, { "Operation", "Determine" } };
    for (const auto &text : texts)
        reply.Add(text.first, text.second.toStdString());
    // The text lives only until this method returns, so a receiver has to use the bytes during the
    // signal. Closing the window is left to the receiver too, as KWDialog::accept() is not called.
    const KWSecret text(QByteArray::fromStdString(reply.ToString()));
    emit written(text.bytes());
}

QByteArray HandwritingWindow::exitReply() { return leftReply; }
