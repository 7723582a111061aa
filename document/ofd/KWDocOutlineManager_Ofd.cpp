/*
 * Makes the root of the outline on demand and drops it when the document's content ends, so that
 * the next root() makes another.
 */
#include "document/ofd/KWDocOutlineManager_Ofd.h"

#include "document/model/KWDocument.h"
#include "document/ofd/KWDocOutline_Ofd.h"
#include "document/ofd/KWDocumentPrivate_Ofd.h"

KWDocOutlineManager_Ofd::KWDocOutlineManager_Ofd(KWDocument *document)
    : IKWDocOutlineManager(document)
    , m_document(document)
{
    connect(document, &KWDocument::contentEnds, this, [this] {
        if (m_root)
            m_root->letGo();
        // The old root is not deleted here, only let go, so callers must ask root() again.
        m_root = nullptr;
    });
}

IKWDocOutline *KWDocOutlineManager_Ofd::root()
{
    // Without a handle the answer is null, and the next call tries again.
    if (!m_root && m_document->d->handle())
        m_root = new KWDocOutline_Ofd(m_document, nullptr, this);
    return m_root;
}

void KWDocOutlineManager_Ofd::follow()
{
    if (m_root && m_root->follow())
        emit entriesChanged();
}
