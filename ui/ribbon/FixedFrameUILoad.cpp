/*
 * Looks up each element's id in the host's settings before the base class builds it, and answers
 * null for those left out.
 */
#include "ui/ribbon/FixedFrameUILoad.h"

#include "base/IKWSetting.h"
#include "ui/frame/IKWMainWindow.h"

FixedFrameUILoad::FixedFrameUILoad(IKWMainWindow *window, QWidget *frame)
    : KWRibbonGeneratorUI(frame)
    , m_window(window)
{
}

QObject *FixedFrameUILoad::createElement(const QDomElement &element, QObject *parent)
{
    const QString id = element.attribute(QStringLiteral("id"));
    const QVariantMap tools = m_window->setting()->value(QStringLiteral("ToolEnabled")).toMap();
    // Without an entry for the id or "all" this is 0, and the element is built.
    const int state = tools.value(tools.contains(id) ? id : QStringLiteral("all")).toInt();
    return state == 2 && !id.isEmpty() ? nullptr : KWRibbonGeneratorUI::createElement(element, parent);
}
