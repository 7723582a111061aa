#include "programs/yPlatformTools/ChildFrame.h"

ChildFrame::ChildFrame(const QString &label, const QString &name, QWidget *parent)
    : QFrame(parent)
    , m_label(label)
    , m_name(name)
{
    setObjectName(name);
    OnResize();
    hide();
}

bool ChildFrame::Active(bool on)
{
    m_active = on;
    OnResize();
    setVisible(on);
    return on;
}

void ChildFrame::OnResize()
{
    if (parentWidget())
        setFixedSize(parentWidget()->size());
}
