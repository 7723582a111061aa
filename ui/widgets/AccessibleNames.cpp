#include "ui/widgets/AccessibleNames.h"

#include <QAbstractButton>
#include <QAccessibleWidget>
#include <QComboBox>
#include <QLineEdit>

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
    void press() override { emit m_tab->pressed(); }

private:
    KWTitleBarTabItem *m_tab;
};

// The rest is Qt's, which lets the name go before everything else.
void nameByTip(QWidget *widget)
{
    const auto *button = qobject_cast<QAbstractButton *>(widget);
    if (widget->accessibleName().isEmpty() && !widget->toolTip().isEmpty()
        && (button ? button->text().isEmpty()
                   : qobject_cast<QLineEdit *>(widget) || qobject_cast<QComboBox *>(widget)))
        widget->setAccessibleName(widget->toolTip());
}

QAccessibleInterface *newInterface(const QString &, QObject *object)
{
    if (auto *button = qobject_cast<KWButton *>(object))
        return new PictureButton(button);
    if (auto *tab = qobject_cast<KWTitleBarTabItem *>(object))
        return new DocumentTab(tab);
    if (object->isWidgetType())
        nameByTip(static_cast<QWidget *>(object));
    return nullptr;
}

} // namespace

void installAccessibleNames() { QAccessible::installFactory(newInterface); }
