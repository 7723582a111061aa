#include "ui/widgets/Attendance.h"

#include <algorithm>

#include <QApplication>
#include <QVariant>

#include "base/KWLog.h"

static const char unheard[] = "unheard"; // a property of the object's window

static QPointer<QWidget> &calledObject()
{
    static QPointer<QWidget> object;
    return object;
}

static const QWidget *rootOf(const QWidget *widget)
{
    while (widget && widget->parentWidget())
        widget = widget->parentWidget();
    return widget;
}

bool isUnattended(const QWidget *widget)
{
    const QWidget *root = rootOf(widget);
    return root && root->testAttribute(Qt::WA_DontShowOnScreen);
}

bool goesUnheard(const QWidget *asker, const QString &text)
{
    if (!isUnattended(asker))
        return false;
    KW_INFO(KWLogCommand, QStringLiteral("nobody was there to read: %1").arg(text));
    const_cast<QWidget *>(rootOf(asker))->setProperty(unheard, text);
    return true;
}

QString lastUnheard(const QWidget *object) { return object->property(unheard).toString(); }

HostCall::HostCall(QWidget *object)
    : m_before(calledObject())
{
    calledObject() = object;
    object->setProperty(unheard, QVariant());
}

HostCall::~HostCall() { calledObject() = m_before; }

QWidget *windowInFront()
{
    if (calledObject())
        return calledObject();
    if (QWidget *modal = QApplication::activeModalWidget())
        return modal;
    if (QWidget *active = QApplication::activeWindow())
        return active;
    // The user may look at another program meanwhile.
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto shown = std::find_if(windows.begin(), windows.end(),
        [](const QWidget *window) { return window->isVisible() && window->windowType() == Qt::Window; });
    return shown != windows.end() ? *shown : nullptr;
}
