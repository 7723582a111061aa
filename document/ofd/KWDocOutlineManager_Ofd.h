#ifndef DOCUMENT_OFD_KWDOCOUTLINEMANAGER_OFD_H
#define DOCUMENT_OFD_KWDOCOUTLINEMANAGER_OFD_H

#include "document/IKWDocOutlineManager.h"

class KWDocOutline_Ofd;
class KWDocument;

// Reads the outline when it is first asked for, and anew after the document showed another content.
class KWDocOutlineManager_Ofd : public IKWDocOutlineManager {
    Q_OBJECT
public:
    explicit KWDocOutlineManager_Ofd(KWDocument *document);

    IKWDocOutline *root() override;
    void follow(); // after pages came, went or moved: some took entries with them

private:
    KWDocument *m_document;
    KWDocOutline_Ofd *m_root = nullptr;
};

#endif
