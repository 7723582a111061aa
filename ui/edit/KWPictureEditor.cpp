/*
 * Makes a picture edit reversible by counting the steps the scene announces through stepBegins():
 * takeBackStep() undoes one, and end(false) undoes all that are left.
 */
#include "ui/edit/KWPictureEditor.h"

#include "document/IKWDocObjectManager.h"
#include "document/IKWDocument.h"
#include "ui/edit/KWFixedDocEditScene.h"

bool KWPictureEditor::begin(int page, int index, QPoint)
{
    m_page = page;
    m_wasModified = scene()->docView()->document()->isModified();
    m_steps = 0;
    return index >= 0;
}

void KWPictureEditor::stepBegins()
{
    scene()->objects()->beginStep(m_page);
    ++m_steps;
}

bool KWPictureEditor::takeBackStep()
{
    if (m_steps == 0)
        return false;
    scene()->objects()->takeBackStep(m_page);
    // With the last step gone, the document gets back the modified state it had at begin().
    if (--m_steps == 0)
        scene()->docView()->document()->changeDocStatus(m_wasModified);
    return true;
}

void KWPictureEditor::end(bool keep)
{
    setCropping(false);
    if (!scene()->objects())
        return;
    while (!keep && takeBackStep()) { }
    scene()->objects()->keepSteps(m_page);
}
