/*
 * Puts a bar above the pages that says what the document reports as damaged, and gives hosts the
 * same text by command; tell() fills the bar when the document is shown and again at each
 * damageFound.
 */
#include "ui/window/KWDamageFeature.h"

#include <QBoxLayout>

#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/signing/VerdictBar.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"

KWCommandTable KWDamageFeature::commands()
{
    return { { "GetDocDamage",
        command(KWRight::None, [this] { return document() ? document()->damage() : QString(); }) } };
}

void KWDamageFeature::partsMade()
{
    m_bar = new VerdictBar;
    m_bar->setObjectName(QStringLiteral("damageBar"));
    // createParts() has already put the view into this column, so index 0 is what places the bar
    // above it.
    if (auto *column = qobject_cast<QBoxLayout *>(frame()->centralWidget()->layout()))
        column->insertWidget(0, m_bar);
    connect(m_bar, &VerdictBar::leftWithKeys, view(), qOverload<>(&QWidget::setFocus));
    connect(m_bar, &VerdictBar::detailsWanted, this, [this] { frame()->saveFileAs(QString()); });
    connect(document(), &IKWDocument::damageFound, this, &KWDamageFeature::tell);
}

void KWDamageFeature::documentShown()
{
    tell();
    // isHidden() asks for the bar's own state, so the host is told even while the window is not on
    // screen.
    if (!m_bar->isHidden())
        tellHost(frame(), m_bar->accessibleName());
}

void KWDamageFeature::tell()
{
    m_bar->showDamage(document() ? document()->damage() : QString(), QStringLiteral("修复并另存为..."));
}

void KWDamageFeature::documentEnds()
{
    // Else a late damageFound would fill the bar again after the document has ended here.
    if (document())
        disconnect(document(), nullptr, this, nullptr);
    m_bar->hide();
}
