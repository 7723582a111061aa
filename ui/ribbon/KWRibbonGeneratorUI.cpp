/*
 * Turns an XML description into the widgets of a ribbon. loadRibbon and appendTab read a root
 * element; createElement finds the builder for its tag, calls it with the object built for the
 * parent element, and passes the result on as the parent of the children. Controls for groups and
 * boxes go through place(), which wraps them, connects their signals to controlSignal and
 * announces them with createControl. The inner builders use m_bar unchecked: loadRibbon accepts
 * only a bar as root, and appendTab asks for a bar first.
 */
#include "ui/ribbon/KWRibbonGeneratorUI.h"

#include <QComboBox>
#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QStyleOptionToolButton>
#include <QStylePainter>
#include <QToolButton>

#include "base/KWLog.h"
#include "ui/ribbon/KWMenuItem.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/ribbon/KWRibbonMenu.h"
#include "ui/ribbon/KWRibbonPage.h"
#include "ui/widgets/KWTools.h"

namespace {

// The id wins; the name serves only an element whose id is missing or empty.
QString nameOf(const QDomElement &element)
{
    const QString id = element.attribute(QStringLiteral("id"));
    return id.isEmpty() ? element.attribute(QStringLiteral("name")) : id;
}

// Case counts: TRUE or yes is text, so it gives false even where the fallback is true.
bool flag(const QDomElement &element, const char *name, bool fallback)
{
    const QString text = element.attribute(QLatin1String(name));
    return text.isEmpty() ? fallback : text == QLatin1String("true") || text == QLatin1String("1");
}

// A missing or unreadable number gives the fallback as it is, while a readable one is moved into
// the range: with limits of 1 and 64, 200 becomes 64 and 0 becomes 1.
int number(const QDomElement &element, const char *name, int fallback, int least, int most)
{
    bool ok = false;
    const int value = element.attribute(QLatin1String(name)).toInt(&ok);
    return ok ? qBound(least, value, most) : fallback;
}

// The limits apply to the numbers as written, before dpiScaled() changes them.
QSize pictureSize(const QDomElement &element, int side)
{
    return QSize(dpiScaled(number(element, "imageWidth", side, 1, 64)),
        dpiScaled(number(element, "imageHeight", side, 1, 64)));
}

Qt::Alignment alignment(const QDomElement &element)
{
    const bool centred = element.attribute(QStringLiteral("align")) == QLatin1String("center");
    return Qt::AlignVCenter | (centred ? Qt::AlignHCenter : Qt::AlignLeft);
}

// A tool button with some air between a small picture and the text beside it.
class RibbonButton : public QToolButton {
public:
    // Makes room for the space that paintEvent puts before the text; without it the text would not
    // fit the button.
    QSize sizeHint() const override
    {
        const bool gap = toolButtonStyle() == Qt::ToolButtonTextBesideIcon;
        return QToolButton::sizeHint() + QSize(gap ? fontMetrics().horizontalAdvance(' ') : 0, 0);
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QStylePainter painter(this);
        // The space goes into the option only, so text() still answers what was set.
        QStyleOptionToolButton option;
        initStyleOption(&option);
        if (toolButtonStyle() == Qt::ToolButtonTextBesideIcon)
            option.text.prepend(' ');
        painter.drawComplexControl(QStyle::CC_ToolButton, option);
    }
};

// Text passed in wins over the file, and the path then only names it in the log. A failure gives a
// null element, whose empty tag name fails the comparisons in loadRibbon and appendTab.
QDomElement readRoot(const QString &path, const QByteArray &xml)
{
    QByteArray text = xml;
    if (text.isEmpty()) {
        QFile file(path);
        if (!file.open(QIODevice::ReadOnly)) {
            KW_INFO(KWLogCommand, QStringLiteral("ribbon: cannot read %1").arg(path));
            return QDomElement();
        }
        text = file.readAll();
    }
    QDomDocument document;
    QString error;
    int line = 0;
    if (!document.setContent(text, &error, &line)) {
        KW_INFO(KWLogCommand, QStringLiteral("ribbon: %1, line %2: %3").arg(path).arg(line).arg(error));
        return QDomElement();
    }
    return document.documentElement();
}

} // namespace

KWRibbonGeneratorUI::KWRibbonGeneratorUI(QWidget *owner)
    : QObject(owner)
    , m_owner(owner)
{
}

KWRibbonBar *KWRibbonGeneratorUI::ribbonBar() const { return m_bar; }

// The present bar goes first, even if the new definition then turns out to be unreadable. On
// failure whatever was built is deleted too, so no half-built bar stays behind.
bool KWRibbonGeneratorUI::loadRibbon(const QString &path, const QByteArray &xml)
{
    delete m_bar;
    const QDomElement root = readRoot(path, xml);
    if (root.tagName() == QLatin1String("KWRibbonBar") && createElement(root, m_owner))
        return true;
    delete m_bar;
    return false;
}

// Needs a loaded bar. A tab whose name is already there counts as success and is not built again,
// so a second call with the same file changes nothing.
bool KWRibbonGeneratorUI::appendTab(const QString &path)
{
    const QDomElement root = readRoot(path, QByteArray());
    if (!m_bar || root.tagName() != QLatin1String("KWRibbonTab"))
        return false;
    for (int i = 0; i < m_bar->tabCount(); ++i) {
        if (m_bar->tabAt(i)->objectName() == nameOf(root))
            return true;
    }
    return createElement(root, m_bar->tabRow());
}

QObject *KWRibbonGeneratorUI::createElement(const QDomElement &element, QObject *parent)
{
    // A tag that is not in the table gives a null builder, which is then handled like an element
    // in the wrong place.
    const Builder build = builders().value(element.tagName());
    QObject *object = build ? (this->*build)(element, parent) : nullptr;
    if (!object) {
        // buildForeign answers null on purpose, so its elements are not logged as skipped.
        if (build != &KWRibbonGeneratorUI::buildForeign)
            KW_INFO(KWLogCommand,
                QStringLiteral("ribbon: skipped <%1 id=\"%2\">").arg(element.tagName(), nameOf(element)));
        return nullptr;
    }
    // Reached only when the element was built: a refused one takes everything inside it along. The
    // order in the XML is the order in which tabs, groups and items are added.
    for (QDomElement child = element.firstChildElement(); !child.isNull(); child = child.nextSiblingElement())
        createElement(child, object);
    return object;
}

const QHash<QString, KWRibbonGeneratorUI::Builder> &KWRibbonGeneratorUI::builders()
{
    using G = KWRibbonGeneratorUI;
    // Made once and shared by the generators; tags must match in exact spelling and case.
    static const QHash<QString, Builder> table = {
        { "KWRibbonBar", &G::buildBar },
        { "KWRibbonTabBar", &G::buildTabBar },
        { "Menu", &G::buildMenu },
        { "KWRibbonMenuItem", &G::buildMenuItem },
        { "KWRibbonMenuPopup", &G::buildMenuPopup },
        { "KWRibbonMenuHistFileList", &G::buildRecentFiles },
        { "KWRibbonQuickAccessBar", &G::buildQuickAccess },
        { "QuickAccessItem", &G::buildQuickItem },
        { "KWRibbonTab", &G::buildTab },
        { "KWRibbonGroup", &G::buildGroup },
        { "KWRibbonBox", &G::buildBox },
        { "KWRibbonButton", &G::buildButton },
        { "KWRibbonComboBox", &G::buildComboBox },
        { "KWRibbonLineEdit", &G::buildLineEdit },
        { "KWRibbonLabel", &G::buildLabel },
        { "WKRibbonControlButton", &G::buildForeign },
    };
    return table;
}

// The builders answer null when the element does not belong where it stands.

QObject *KWRibbonGeneratorUI::buildBar(const QDomElement &element, QObject *parent)
{
    // Only the root is built with the owner as its parent, so a bar nested in another element is
    // refused.
    if (parent != m_owner || m_bar)
        return nullptr;
    m_bar = new KWRibbonBar(m_owner);
    m_bar->setObjectName(nameOf(element));
    // Kept for picture(), which looks there for the pictures of tabs appended later as well.
    m_imagePath = element.attribute(QStringLiteral("imagePath")).replace('\\', '/');
    return m_bar;
}

// Creates nothing: the row already belongs to the bar and is handed on, so that the menu, the
// quick items and the tabs inside the element get it as their parent.
QObject *KWRibbonGeneratorUI::buildTabBar(const QDomElement &, QObject *parent)
{
    return parent == m_bar ? m_bar->tabRow() : nullptr;
}

QObject *KWRibbonGeneratorUI::buildMenu(const QDomElement &element, QObject *parent)
{
    if (parent != m_bar->tabRow())
        return nullptr;
    const QSize size = pictureSize(element, 16);
    KWRibbonMenu *menu = m_bar->setMenu(
        element.attribute(QStringLiteral("text")), picture(element, size), size);
    // controlSignal carries pointers to locals such as this path, which are gone after the emit. A
    // receiver must read them at once, so a queued connection cannot be used.
    connect(menu, &KWRibbonMenu::recentFileClicked, this, [this](QWidget *list, QString path) {
        emit controlSignal(list, QStringLiteral("clicked()"), { &path });
    });
    return menu;
}

QObject *KWRibbonGeneratorUI::buildMenuItem(const QDomElement &element, QObject *parent)
{
    // The cast to the menu comes first, since a menu is a widget too. Any other parent must be a
    // widget named menuPane, and the item then goes into that pane of the bar's menu; a null pane
    // stands for the menu itself.
    auto *menu = qobject_cast<KWRibbonMenu *>(parent);
    QWidget *pane = menu ? nullptr : qobject_cast<QWidget *>(parent);
    if (pane)
        menu = qobject_cast<KWRibbonMenu *>(m_bar->applicationMenu());
    if (!menu || (pane && pane->objectName() != QLatin1String("menuPane")))
        return nullptr;
    const QSize size = pictureSize(element, 16);
    auto *item = new KWMenuItem(element.attribute(QStringLiteral("text")), picture(element, size), size);
    item->setObjectName(nameOf(element));
    menu->addItem(item, pane);
    reportClicks(item, item);
    emit createControl(item->objectName(), element.tagName());
    return item;
}

// The entry itself is neither connected nor announced here. The object from addPopup becomes the
// parent of the items inside the element, which buildMenuItem then checks.
QObject *KWRibbonGeneratorUI::buildMenuPopup(const QDomElement &element, QObject *parent)
{
    auto *menu = qobject_cast<KWRibbonMenu *>(parent);
    if (!menu)
        return nullptr;
    const QSize size = pictureSize(element, 16);
    auto *item = new KWMenuItem(element.attribute(QStringLiteral("text")), picture(element, size), size);
    item->setObjectName(nameOf(element));
    return menu->addPopup(item);
}

QObject *KWRibbonGeneratorUI::buildRecentFiles(const QDomElement &element, QObject *parent)
{
    auto *menu = qobject_cast<KWRibbonMenu *>(parent);
    if (!menu)
        return nullptr;
    QObject *list = menu->addRecentFiles(nameOf(element), element.attribute(QStringLiteral("text")));
    // Announced only when the menu gave a list; otherwise createElement logs the element as
    // skipped.
    if (list)
        emit createControl(nameOf(element), element.tagName());
    return list;
}

QObject *KWRibbonGeneratorUI::buildQuickAccess(const QDomElement &, QObject *parent)
{
    return parent == m_bar->tabRow() ? m_bar->quickAccessBar() : nullptr;
}

QObject *KWRibbonGeneratorUI::buildQuickItem(const QDomElement &element, QObject *parent)
{
    if (parent != m_bar->quickAccessBar())
        return nullptr;
    auto *button = new QToolButton(m_bar->quickAccessBar());
    const QSize size = pictureSize(element, 16);
    button->setObjectName(nameOf(element));
    button->setText(element.attribute(QStringLiteral("text")));
    // The text stands in only when the attribute is absent; an empty one leaves the button without
    // a tool tip.
    button->setToolTip(element.attribute(QStringLiteral("tips"), button->text()));
    button->setIcon(picture(element, size));
    button->setIconSize(size);
    button->setFixedSize(dpiScaled(24), dpiScaled(24));
    button->setFocusPolicy(Qt::TabFocus);
    button->setVisible(flag(element, "visible", true));
    m_bar->quickAccessBar()->layout()->addWidget(button);
    // Quick items have no KWRibbonControl around them, so the button reports itself as the
    // control.
    reportClicks(button, button);
    emit createControl(button->objectName(), element.tagName());
    return button;
}

QObject *KWRibbonGeneratorUI::buildTab(const QDomElement &element, QObject *parent)
{
    if (parent != m_bar->tabRow())
        return nullptr;
    return m_bar->addTab(nameOf(element), element.attribute(QStringLiteral("text")));
}

// Tabs, groups and boxes hold the controls, and no createControl is sent for them.
QObject *KWRibbonGeneratorUI::buildGroup(const QDomElement &element, QObject *parent)
{
    auto *page = qobject_cast<KWRibbonPage *>(parent);
    if (!page)
        return nullptr;
    KWRibbonGroup *group = page->addGroup(element.attribute(QStringLiteral("text")));
    group->setObjectName(nameOf(element));
    return group;
}

QObject *KWRibbonGeneratorUI::buildBox(const QDomElement &element, QObject *parent)
{
    auto *group = qobject_cast<KWRibbonGroup *>(parent);
    return group ? group->addBox(number(element, "columns", 1, 1, 32)) : nullptr;
}

QObject *KWRibbonGeneratorUI::buildButton(const QDomElement &element, QObject *parent)
{
    // btnStyle is Qt's own number: 0 picture only, 1 text only, 2 text beside the picture, 3 text
    // under it, which is also the default. Directly in a group, 3 makes a big button with a
    // picture of 32 and a size of at least 48 by 66. In a box, 3 turns into 2 and the picture is
    // 16.
    auto style = Qt::ToolButtonStyle(number(element, "btnStyle", Qt::ToolButtonTextUnderIcon, 0, 3));
    const bool big = style == Qt::ToolButtonTextUnderIcon && !qobject_cast<KWRibbonBox *>(parent);
    if (!big && style == Qt::ToolButtonTextUnderIcon)
        style = Qt::ToolButtonTextBesideIcon; // a box holds small controls only
    auto *button = new RibbonButton;
    const QSize size = pictureSize(element, big ? 32 : 16);
    button->setText(element.attribute(QStringLiteral("text")));
    button->setToolTip(element.attribute(QStringLiteral("tips"), button->text()));
    button->setIcon(picture(element, size));
    button->setIconSize(size);
    button->setToolButtonStyle(style);
    button->setProperty("big", big); // for the style sheet
    button->setFocusPolicy(Qt::TabFocus);
    // Must come before setChecked(), which Qt ignores on a button that is not checkable; for the
    // same reason checked has no effect without checkable.
    button->setCheckable(flag(element, "checkable", false));
    button->setChecked(flag(element, "checked", false));
    if (big)
        button->setMinimumSize(dpiScaled(48), dpiScaled(66));
    return place(element, parent, button, big);
}

QObject *KWRibbonGeneratorUI::buildComboBox(const QDomElement &element, QObject *parent)
{
    auto *combo = new QComboBox;
    // Empty parts are dropped, so "A,,B" gives two items.
    combo->addItems(element.attribute(QStringLiteral("items")).split(',', Qt::SkipEmptyParts));
    combo->setToolTip(element.attribute(QStringLiteral("text")));
    combo->setMinimumWidth(dpiScaled(number(element, "width", 80, 20, 400)));
    combo->setSizeAdjustPolicy(
        QComboBox::AdjustToMinimumContentsLengthWithIcon); // long font names widen nothing
    combo->setMaxVisibleItems(16);
    if (flag(element, "editable", false)) {
        combo->setEditable(true);
        combo->setInsertPolicy(QComboBox::NoInsert);
        combo->setCompleter(nullptr); // would turn a typed 1 into the first item that begins so
        combo->lineEdit()->setAlignment(alignment(element));
        combo->setCurrentIndex(-1); // so that choosing the first item is a change too
    }
    // The signals are connected only in place(), so filling the list and setting the first index
    // are not reported as choices.
    return place(element, parent, combo);
}

QObject *KWRibbonGeneratorUI::buildLineEdit(const QDomElement &element, QObject *parent)
{
    auto *edit = new QLineEdit(element.attribute(QStringLiteral("text")));
    edit->setToolTip(element.attribute(QStringLiteral("tips")));
    edit->setAlignment(alignment(element));
    edit->setMinimumWidth(dpiScaled(number(element, "width", 76, 20, 400)));
    // With both limits equal the field keeps its width, however much room the layout has.
    edit->setMaximumWidth(edit->minimumWidth());
    return place(element, parent, edit);
}

QObject *KWRibbonGeneratorUI::buildLabel(const QDomElement &element, QObject *parent)
{
    auto *label = new QLabel(element.attribute(QStringLiteral("text")));
    // Otherwise QLabel would guess, and show a text that looks like HTML as markup.
    label->setTextFormat(Qt::PlainText);
    label->setAlignment(alignment(element));
    return place(element, parent, label);
}

// Makes no widget and leaves the rest to whoever hears createControl. Elements inside this one are
// not built, since there is no parent to give them.
QObject *KWRibbonGeneratorUI::buildForeign(const QDomElement &element, QObject *)
{
    emit createControl(nameOf(element), element.tagName());
    return nullptr;
}

// Puts the widget into a control of the group or box, and connects what it reports.
QObject *KWRibbonGeneratorUI::place(const QDomElement &element, QObject *parent, QWidget *inner, bool big)
{
    // Takes over the inner widget: under a wrong parent it is deleted here, so the builders can
    // return the result without a check of their own.
    auto *group = qobject_cast<KWRibbonGroup *>(parent);
    auto *box = qobject_cast<KWRibbonBox *>(parent);
    if (!group && !box) {
        delete inner;
        return nullptr;
    }
    auto *control = new KWRibbonControl(inner);
    control->setObjectName(nameOf(element));
    // A row or column of -1 means that the definition gives none.
    const KWRibbonPlace place = { number(element, "row", -1, -1, 31), number(element, "column", -1, -1, 31),
        number(element, "colSpan", 1, 1, 32) };
    if (group)
        group->addControl(control, big, place);
    else
        box->addControl(control, place);

    const auto reportText = [this, control](QString text) {
        emit controlSignal(control, QStringLiteral("editingFinished()"), { &text });
    };
    if (auto *button = qobject_cast<QToolButton *>(inner)) {
        reportClicks(control, button);
    } else if (auto *combo = qobject_cast<QComboBox *>(inner)) {
        connect(combo, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
            [this, control, combo](int index) {
                // Read before the first emit, whose receiver may change the items; index -1 gives
                // an empty text. Qt also sends this signal when code sets the index, so such a
                // change is reported just like a user's choice.
                QString text = combo->itemText(index);
                emit controlSignal(control, QStringLiteral("currentIndexChanged(int)"), { &index });
                emit controlSignal(control, QStringLiteral("currentIndexChanged(QString)"), { &text });
            });
        // Only an editable box has a line edit. editingFinished comes on Enter and on loss of
        // focus, so a report does not prove that the text has changed.
        if (combo->lineEdit())
            connect(combo->lineEdit(), &QLineEdit::editingFinished, this,
                [=] { reportText(combo->currentText()); });
    } else if (auto *edit = qobject_cast<QLineEdit *>(inner)) {
        connect(edit, &QLineEdit::editingFinished, this, [=] { reportText(edit->text()); });
    }
    // Hides the widget inside; the control's event filter then hides the control around it.
    if (!flag(element, "visible", true))
        control->setControlProperty(QStringLiteral("visible"), false);
    // Sent last, so that a listener finds the control placed, connected and in its starting state.
    emit createControl(control->objectName(), element.tagName());
    return control;
}

void KWRibbonGeneratorUI::reportClicks(QObject *control, QAbstractButton *button)
{
    // A click sends clicked() and then, for a checkable button, clicked(bool) with the new state.
    // Qt does not emit clicked for setChecked(), so showing a state from code does not set off the
    // command.
    connect(button, &QAbstractButton::clicked, this,
        [this, control, button = QPointer<QAbstractButton>(button)](bool on) {
            emit controlSignal(control, QStringLiteral("clicked()"), {});
            if (button && button->isCheckable()) // the answer may have removed it
                emit controlSignal(control, QStringLiteral("clicked(bool)"), { &on });
        });
}

// A drawing beside the named picture is preferred, since it is sharp at every scale; small pictures have
// drawings of their own in the folder 16/.
QIcon KWRibbonGeneratorUI::picture(const QDomElement &element, const QSize &size) const
{
    const QString image = element.attribute(QStringLiteral("image")).replace('\\', '/');
    if (image.isEmpty())
        return QIcon();
    // With the imagePath "images", "open.png" at size 16 is looked for as :/images/16/open.svg,
    // then :/images/open.svg, then :/images/open.png, and the first that exists is taken. The size
    // is already scaled, so the limit of 20 is scaled too; a larger picture gets an empty first
    // choice, which matches no file.
    const QFileInfo file(QDir::cleanPath(":/" + m_imagePath + '/' + image));
    const QString drawing = file.completeBaseName() + ".svg";
    const QStringList choices = { size.width() <= dpiScaled(20) ? file.path() + "/16/" + drawing : QString(),
        file.path() + '/' + drawing, file.filePath() };
    // Only pictures that were found are kept, so a missing one is looked for again at each
    // request. No lock guards the table: it is for the GUI thread.
    static QHash<QString, QIcon>
        known; // each window has the same ones, and drawings are parsed when an icon is made
    for (const QString &choice : choices) {
        if (!known.contains(choice) && QFile::exists(choice))
            known.insert(choice, QIcon(choice));
        if (known.contains(choice))
            return known[choice];
    }
    // A missing picture costs a line in the log, and the control is still built, without an icon.
    KW_INFO(KWLogCommand, QStringLiteral("ribbon: no picture %1").arg(file.filePath()));
    return QIcon();
}
