#include "ui/edit/KWPictureEditor.h"

#include "document/IKWDocObjectManager.h"
#include "document/IKWDocument.h"
#include "ui/edit/KWFixedDocEditScene.h"

bool KWPictureEditor::begin(int page, int index, QPoint)
{
    m_page = page;
    m_wasModified = scene()->docView()->document()->isModified();
    if (index >= 0)
        scene()->objects()->beginTrial(page);
    return index >= 0;
}

void KWPictureEditor::end(bool keep)
{
    setCropping(false);
    if (!scene()->objects())
        return;
    scene()->objects()->endTrial(m_page, keep);
    if (!keep)
        scene()->docView()->document()->changeDocStatus(m_wasModified);
}
