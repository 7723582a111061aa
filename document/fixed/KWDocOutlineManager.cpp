/*
 * Builds the outline tree on the first root() and has follow() bring it up to date. When the
 * content ends, the tree lets go of the engine's items and is forgotten, so a later root() builds
 * another.
 */
#include "document/fixed/KWDocOutlineManager.h"

#include "document/fixed/KWDocOutline.h"
#include "document/fixed/KWFixedDocument.h"

KWDocOutlineManager::KWDocOutlineManager(KWFixedDocument *document)
    : IKWDocOutlineManager(document)
    , m_document(document)
{
    connect(document, &KWFixedDocument::contentEnds, this, [this] {
        if (m_root)
            m_root->letGo();
        m_root = nullptr;
    });
}

IKWDocOutline *KWDocOutlineManager::root()
{
    if (!m_root && m_document->d->handle())
        m_root = new KWDocOutline(m_document, nullptr, this);
    return m_root;
}

void KWDocOutlineManager::follow()
{
    if (m_root && m_root->follow())
        emit entriesChanged();
}
