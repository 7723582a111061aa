/*
 * Declares the bookmark object handed to callers, a cached view of an item that belongs to the
 * engine.
 */
#ifndef DOCUMENT_FIXED_KWDOCBOOKMARK_H
#define DOCUMENT_FIXED_KWDOCBOOKMARK_H

#include "document/IKWDocBookmark.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

class KWDocBookmark : public IKWDocBookmark {
    Q_OBJECT
public:
    KWDocBookmark(KWFixedDocument *document, kwpw_bookmark *item, QObject *parent);

    bool rename(const QString &name) override;
    bool relocate(int page, int x, int y) override;
    QString name() override { return m_name; }
    int page() override { return m_page; }
    QPoint position() override { return m_position; }
    QString destType() override { return m_destType; }
    QPoint destCorner() override { return m_destCorner; }
    float zoom() override { return m_zoom; }
    bool removeFromDocument() override;

    // Lets the manager match this object with the items the engine still has.
    kwpw_bookmark *item() const { return m_item; }
    void read();                       // all from the engine, which keeps destinations right when pages move
    void letGo() { m_item = nullptr; } // the engine's bookmark ends

private:
    KWFixedDocument *m_document;
    // Null once the engine's bookmark has ended; rename(), relocate() and removeFromDocument()
    // test it before they call the engine.
    kwpw_bookmark *m_item;
    QString m_name, m_destType;
    QPoint m_position, m_destCorner;
    // The value that stays if the engine reports no destination.
    int m_page = 1;
    float m_zoom = 0;
};

#endif
