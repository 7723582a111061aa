#ifndef DOCUMENT_FIXED_KWDOCCUSTOMTAGMANAGER_H
#define DOCUMENT_FIXED_KWDOCCUSTOMTAGMANAGER_H

#include "document/IKWDocCustomTagManager.h"

class KWDocCustomTag;
class KWFixedDocument;

// Reads the tags when they are first asked for, and anew after the document showed another content.
class KWDocCustomTagManager : public IKWDocCustomTagManager {
    Q_OBJECT
public:
    explicit KWDocCustomTagManager(KWFixedDocument *document);

    IKWDocCustomTag *root() override;
    bool exportCustomTagToXml(const QString &path) override;
    bool importCustomTagFromXml(const QString &path) override;

private:
    void refresh(int firstPage); // tags of objects there or behind: the pages have other numbers
    void letGo();

    KWFixedDocument *m_document;
    KWDocCustomTag *m_root = nullptr;
};

#endif
