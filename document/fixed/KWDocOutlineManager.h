#ifndef DOCUMENT_FIXED_KWDOCOUTLINEMANAGER_H
#define DOCUMENT_FIXED_KWDOCOUTLINEMANAGER_H

#include "document/IKWDocOutlineManager.h"

class KWDocOutline;
class KWFixedDocument;

// Reads the outline when it is first asked for, and anew after the document showed another content.
class KWDocOutlineManager : public IKWDocOutlineManager {
    Q_OBJECT
public:
    explicit KWDocOutlineManager(KWFixedDocument *document);

    IKWDocOutline *root() override;
    void follow(); // after pages came, went or moved: some took entries with them

private:
    KWFixedDocument *m_document;
    KWDocOutline *m_root = nullptr;
};

#endif
