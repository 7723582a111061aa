#ifndef DOCUMENT_FIXED_KWDOCCUSTOMTAG_H
#define DOCUMENT_FIXED_KWDOCCUSTOMTAG_H

#include <QList>

#include "document/IKWDocCustomTag.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

// A tag over the engine's item; the root has none. The parent tag, or the manager, owns it.
class KWDocCustomTag : public IKWDocCustomTag {
    Q_OBJECT
public:
    KWDocCustomTag(
        KWFixedDocument *document, kwpw_customtag *item, QObject *parent); // with its whole subtree

    void loadTag() override;
    IKWDocCustomTag *addPrev(const QString &name) override;
    IKWDocCustomTag *addNext(const QString &name) override;
    IKWDocCustomTag *addDown(const QString &name) override;
    IKWDocCustomTag *child(int index) override { return m_children.value(index); }
    IKWDocCustomTag *parentTag() override { return parentItem(); }
    QPoint position() override { return m_position; }
    int page() override { return m_page; }
    bool relocate(int page, int objectId, bool append) override;
    bool remove() override;
    stTextChars objectReferences() override { return m_references; }
    QString name() override { return m_name; }
    QRect objectRect() override;
    QString text() override { return m_text; }
    int indexInParent() override;
    int childCount() override { return m_children.size(); }
    void deleteChild(int index) override;

    void refresh(int firstPage); // tags of objects there or behind, below this one too
    void letGo();                // the engine's items end; this tag and its subtree go with deleteLater

private:
    KWDocCustomTag *parentItem() { return qobject_cast<KWDocCustomTag *>(parent()); }
    void read();
    IKWDocCustomTag *adopt(kwpw_result result, kwpw_customtag *item, int index); // a new child

    KWFixedDocument *m_document;
    kwpw_customtag *m_item;
    int m_depth = 0;
    QList<KWDocCustomTag *> m_children;
    QString m_name, m_text;
    QPoint m_position;
    int m_page = 0;
    stTextChars m_references;
};

#endif
