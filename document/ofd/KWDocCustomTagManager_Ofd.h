#ifndef DOCUMENT_OFD_KWDOCCUSTOMTAGMANAGER_OFD_H
#define DOCUMENT_OFD_KWDOCCUSTOMTAGMANAGER_OFD_H

#include "document/IKWDocCustomTagManager.h"

class KWDocCustomTag_Ofd;
class KWDocument;

// Reads the tags when they are first asked for, and anew after the document showed another content.
class KWDocCustomTagManager_Ofd : public IKWDocCustomTagManager {
    Q_OBJECT
public:
    explicit KWDocCustomTagManager_Ofd(KWDocument *document);

    IKWDocCustomTag *root() override;
    bool exportCustomTagToXml(const QString &path) override;
    bool importCustomTagFromXml(const QString &path) override;

private:
    void refresh(int firstPage); // tags of objects there or behind: the pages have other numbers
    void letGo();

    KWDocument *m_document;
    KWDocCustomTag_Ofd *m_root = nullptr;
};

#endif
