/*
 * Gives screen readers a role, a name and an action for widgets that Qt would describe poorly, and
 * finds names for fields that carry none. Two paths lead here from installAccessibleNames(): Qt
 * asks newInterface() when it needs an object's interface, and an application-wide event filter
 * looks at fields and item views as they are shown. The filter takes names from what stands beside
 * or above a widget, so it depends on laid-out geometry. Both paths leave an accessible name that
 * is already set as it is.
 */
#include "ui/widgets/AccessibleNames.h"

#include <algorithm>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QAccessibleWidget>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QEvent>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSlider>
#include <QTextEdit>
#include <QToolButton>

#include "ui/widgets/KWButton.h"
#include "ui/widgets/KWTitleBarTabItem.h"

namespace {

// A widget that is a button to the user, but not to Qt.
class Pressable : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;

    QStringList actionNames() const override
    {
        return widget()->isEnabled() ? QStringList(pressAction()) : QStringList();
    }
    void doAction(const QString &action) override
    {
        // Checked again, because the widget may have been disabled since the reader asked for its
        // actions.
        if (action == pressAction() && widget()->isEnabled())
            press();
    }

protected:
    virtual void press() = 0;
};

class PictureButton : public Pressable {
public:
    explicit PictureButton(KWButton *button)
        : Pressable(button, QAccessible::Button)
        , m_button(button)
    {
    }
    QString text(QAccessible::Text kind) const override
    {
        // For the name, only the button's own text and then its tip count; the other kinds of text
        // come from Qt.
        const QString text = m_button->text();
        return kind != QAccessible::Name ? Pressable::text(kind)
            : text.isEmpty()             ? m_button->toolTip()
                                         : text;
    }
    QAccessible::State state() const override
    {
        QAccessible::State state = Pressable::state();
        state.checked = m_button->isChecked();
        return state;
    }

protected:
    void press() override { m_button->click(); }

private:
    KWButton *m_button;
};

// A tool or tab may stay down. Qt would let it look pressed then, and nothing else would happen.
class Tool : public Pressable {
public:
    explicit Tool(QAbstractButton *button)
        : Pressable(button, QAccessible::Button)
        , m_button(button)
    {
    }
    QAccessible::Role role() const override
    {
        // Worked out at each call, so a button that becomes checkable later changes its role too.
        // Checkable and auto-exclusive gives a radio button, checkable alone a check box.
        return !m_button->isCheckable() ? QAccessible::Button
            : m_button->autoExclusive() ? QAccessible::RadioButton
                                        : QAccessible::CheckBox;
    }
    QString text(QAccessible::Text kind) const override
    {
        const QString text = Pressable::text(kind);
        // A name that was set wins; else the text serves without its shortcut mark, so "&Open" is
        // read as "Open".
        return kind == QAccessible::Name && text.isEmpty() ? m_button->text().remove(QLatin1Char('&')) : text;
    }
    QAccessible::State state() const override
    {
        QAccessible::State state = Pressable::state();
        state.checkable = m_button->isCheckable();
        state.checked = m_button->isChecked();
        return state;
    }

protected:
    void press() override { m_button->click(); }

private:
    QAbstractButton *m_button;
};

class DocumentTab : public Pressable {
public:
    explicit DocumentTab(KWTitleBarTabItem *tab)
        : Pressable(tab, QAccessible::PageTab)
        , m_tab(tab)
    {
    }
    QString text(QAccessible::Text kind) const override
    {
        return kind == QAccessible::Name ? m_tab->text() : Pressable::text(kind);
    }
    QAccessible::State state() const override
    {
        QAccessible::State state = Pressable::state();
        state.selectable = true;
        state.selected = m_tab->isCurrent();
        return state;
    }

protected:
    // Only the signal goes out. Nothing here makes the tab current; state() asks the tab itself
    // each time.
    void press() override { emit m_tab->pressed(); }

private:
    KWTitleBarTabItem *m_tab;
};

// Qt goes by the class: the reader's window would be none, and each document in it one.
class Plain : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;
    QAccessible::Role role() const override
    {
        // A floating dock is a window too, but of type Qt::Tool, and so stays a client area.
        return widget()->isWindow() && widget()->windowType() == Qt::Window ? QAccessible::Window
                                                                            : QAccessible::Client;
    }
};

QString captionOf(const QWidget *widget)
{
    const auto *label = qobject_cast<const QLabel *>(widget);
    const auto *choice = qobject_cast<const QPushButton *>(widget)
        ? nullptr
        : qobject_cast<const QAbstractButton *>(widget);
    const QString text = label ? label->text() : choice ? choice->text() : QString();
    // Text without a single letter, such as "%" or "1 / 20", names nothing and counts as no
    // caption. Push buttons never count, as what they say is an action of their own.
    return std::any_of(text.begin(), text.end(), [](QChar each) { return each.isLetter(); }) ? text
                                                                                             : QString();
}

// What the user reads before it on the same line.
QWidget *captionBefore(const QWidget *widget)
{
    QWidget *found = nullptr;
    for (QWidget *each :
        widget->parentWidget()->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly)) {
        // One pixel high, at the middle of the widget: a sibling that crosses it stands on the
        // same line, even if their tops differ. All places are relative to the common parent, so
        // the widget must have one.
        const QRect place = each->geometry(),
                    line(place.x(), widget->geometry().center().y(), place.width(), 1);
        // The nearest caption wins: of two that end at 40 and 90 before a field at 100, the
        // second. isHidden() rather than !isVisible(), since siblings in a parent that is not yet
        // visible still count.
        if (!each->isHidden() && place.right() < widget->x() && place.intersects(line)
            && (!found || place.right() > found->geometry().right()) && !captionOf(each).isEmpty())
            found = each;
    }
    return found;
}

// What the user reads right above it, alone on its line: else it belongs to what stands beside it there.
QWidget *captionAbove(const QWidget *widget)
{
    QWidgetList above = widget->parentWidget()->findChildren<QWidget *>(
        QString(), Qt::FindDirectChildrenOnly);
    const auto isElsewhere = [widget](const QWidget *each) {
        return each->isHidden() || each->geometry().bottom() > widget->y();
    };
    above.erase(std::remove_if(above.begin(), above.end(), isElsewhere), above.end());
    std::sort(above.begin(), above.end(),
        [](const QWidget *a, const QWidget *b) { return a->geometry().bottom() > b->geometry().bottom(); });
    const QString text = above.isEmpty() ? QString() : captionOf(above[0]);
    // The next lowest sibling must end no lower than the middle of the nearest one. If that covers
    // 20 to 39, its middle is 29: a sibling that ends at 10 leaves it alone, one that ends at 35
    // shares its line.
    const bool alone = above.size() < 2 || above[1]->geometry().bottom() <= above[0]->geometry().center().y();
    // A Chinese comma or full stop marks an explanation, which would be too long for a name.
    const bool isSentence = text.contains(QStringLiteral("，")) || text.contains(QStringLiteral("。"));
    return text.isEmpty() || !alone || isSentence ? nullptr : above[0];
}

// A list or a table: what stands before or above it, or what the panel or window is called that it
// belongs to.
QString nameOfArea(const QWidget *area)
{
    // Climbs from the area towards its window and stops at the first level that offers a name. At
    // each level a caption goes before the group box's title or the parent's accessible name.
    for (const QWidget *part = area; !part->isWindow(); part = part->parentWidget()) {
        const QWidget *before = captionBefore(part), *caption = before ? before : captionAbove(part);
        const auto *box = qobject_cast<const QGroupBox *>(part->parentWidget());
        const QString title = box ? box->title() : part->parentWidget()->accessibleName();
        if (caption || !title.isEmpty())
            return caption ? captionOf(caption) : title;
    }
    // The list that drops down from a combo box lies in a window of its own, whose parent is the
    // combo box. It takes the name of the box's label, which may be the buddy that
    // FieldNames::name() has set, or else its tip.
    auto *const choice = qobject_cast<QComboBox *>(area->window()->parentWidget());
    if (!choice)
        return area->window()->windowTitle();
    const auto labels = QAccessible::queryAccessibleInterface(choice)->relations(QAccessible::Label);
    return labels.isEmpty() ? choice->toolTip() : labels[0].first->text(QAccessible::Name);
}

// A field in a dialog is called what stands before it.
class FieldNames : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // Waits for Show because captions are found by their place, which means little before the
        // layout has run. The event comes again whenever the field is shown again; name() then
        // keeps a name it finds.
        if (event->type() == QEvent::Show
            && (qobject_cast<QLineEdit *>(watched) || qobject_cast<QComboBox *>(watched)
                || qobject_cast<QAbstractSpinBox *>(watched) || qobject_cast<QTextEdit *>(watched)
                || qobject_cast<QSlider *>(watched)))
            name(static_cast<QWidget *>(watched));
        if (event->type() == QEvent::Show && qobject_cast<QAbstractItemView *>(watched)) {
            auto *area = static_cast<QWidget *>(watched);
            if (area->accessibleName().isEmpty())
                area->setAccessibleName(nameOfArea(area));
        }
        return false;
    }

private:
    static void name(QWidget *field)
    {
        if (!qobject_cast<QDialog *>(field->window()) || !field->accessibleName().isEmpty())
            return;
        // The nearest level with a caption decides, so a field wrapped in a container can be named
        // by what stands before the container.
        for (QWidget *part = field; !part->isWindow(); part = part->parentWidget()) {
            QWidget *caption = captionBefore(part);
            if (!caption)
                continue;
            const QString text = captionOf(caption);
            auto *label = qobject_cast<QLabel *>(caption);
            // Only a free label right beside the field becomes its buddy. With a buddy, QLabel
            // takes "&" for a shortcut mark: "R&D" would lose the sign on screen, so such text is
            // set as a name instead.
            if (label && part == field && !label->buddy() && !text.contains(QLatin1Char('&')))
                label->setBuddy(field); // the only name that a list of choices can have
            else if (!label || label->buddy() != field)
                field->setAccessibleName(text);
            return;
        }
        if (qobject_cast<QLineEdit *>(field)) // the only thing that its dialog asks for
            field->setAccessibleName(field->window()->windowTitle());
    }
};

// The rest is Qt's, which lets the name go before everything else.
void nameByTip(QWidget *widget)
{
    const auto *button = qobject_cast<QAbstractButton *>(widget);
    // A button that shows text is left out, since an accessible name would be read in place of
    // that text. Once the tip has become the name, later changes of the tip do not reach it.
    if (widget->accessibleName().isEmpty() && !widget->toolTip().isEmpty()
        && (button ? button->text().isEmpty()
                   : qobject_cast<QLineEdit *>(widget) || qobject_cast<QComboBox *>(widget)))
        widget->setAccessibleName(widget->toolTip());
}

// Qt calls this with the object's class names, from the most derived upwards, until an interface
// comes back; null passes the class on to the other factories. Hence the casts match at the first
// name, while the comparisons with `name` wait for their class and also catch subclasses that
// nobody described before. Qt owns what is returned.
QAccessibleInterface *newInterface(const QString &name, QObject *object)
{
    if (auto *button = qobject_cast<KWButton *>(object))
        return new PictureButton(button);
    if (auto *tab = qobject_cast<KWTitleBarTabItem *>(object))
        return new DocumentTab(tab);
    // Objects that are no widgets arrive here as well; the cast below must not see them.
    if (!object->isWidgetType())
        return nullptr;
    auto *widget = static_cast<QWidget *>(object);
    nameByTip(widget);
    const auto *tool = qobject_cast<QToolButton *>(widget);
    // Tool buttons that only open a menu stay with Qt. KWTabCaption is known by name alone, so the
    // cast holds only as long as that class derives from QAbstractButton.
    if ((tool && tool->popupMode() != QToolButton::InstantPopup) || name == QLatin1String("KWTabCaption"))
        return new Tool(static_cast<QAbstractButton *>(widget));
    if (widget->property("speaksUp").toBool())
        return new QAccessibleWidget(widget, QAccessible::Notification);
    static const QStringList plain = { "QWidget", "QMainWindow", "QDockWidget" };
    // Reached for any widget whose more derived classes found no factory, as the name "QWidget"
    // comes up last.
    return plain.contains(name) ? new Plain(widget) : nullptr;
}

} // namespace

void installAccessibleNames()
{
    QAccessible::installFactory(newInterface);
    // The application must exist by now: as the filter's target it passes on the events of all its
    // widgets, and as its parent it deletes it.
    qApp->installEventFilter(new FieldNames(qApp));
}
