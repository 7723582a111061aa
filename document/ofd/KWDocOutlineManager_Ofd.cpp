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
        m_root = nullptr;
    });
    connect(document, &IKWDocument::removePageFinished, this, [this](int page) { refresh(page, INT_MAX); });
    connect(document, &IKWDocument::insertPageFinished, this, [this](int page) { refresh(page, INT_MAX); });
    connect(document, &IKWDocument::movePageFinished, this,
        [this](int from, int to) { refresh(qMin(from, to), qMax(from, to)); });
}

IKWDocOutline *KWDocOutlineManager_Ofd::root()
{
    if (!m_root && m_document->d->handle())
        m_root = new KWDocOutline_Ofd(m_document, nullptr, this);
    return m_root;
}

void KWDocOutlineManager_Ofd::refresh(int firstPage, int lastPage)
{
    if (m_root)
        m_root->refresh(firstPage, lastPage);
}
