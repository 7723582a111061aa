#ifndef DOCUMENT_FIXED_KWDOCOUTLINE_H
#define DOCUMENT_FIXED_KWDOCOUTLINE_H

#include <QList>

#include "document/IKWDocOutline.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

// An entry over the engine's item; the root has none. The parent entry, or the manager, owns it.
class KWDocOutline : public IKWDocOutline {
    Q_OBJECT
public:
    KWDocOutline(KWFixedDocument *document, kwpw_outline *item, QObject *parent); // with its whole subtree

    IKWDocOutline *addPrev(const QString &title) override;
    IKWDocOutline *addNext(const QString &title) override;
    IKWDocOutline *addDown(const QString &title) override;
    bool rename(const QString &title) override;
    bool moveTo(IKWDocOutline *parent, int index) override;
    bool relocate(int page, QPointF point) override;
    bool remove() override;
    IKWDocOutline *child(int index) override { return m_children.value(index); }
    IKWDocOutline *parentOutline() override { return parentEntry(); }
    QPoint position() override { return update(), m_position; }
    int page() override { return update(), m_page; }
    QString title() override { return m_title; }
    int indexInParent() override;
    int childCount() override { return m_children.size(); }
    bool isExpanded() override { return m_expanded; }

    kwpw_outline *item() const { return m_item; }
    bool follow(); // the engine's tree as it is now; whether entries came or went
    void letGo();  // the engine's items end; this entry and its subtree go with deleteLater

private:
    KWDocOutline *parentEntry() { return qobject_cast<KWDocOutline *>(parent()); }
    void update(); // where it leads: pages have other numbers
    IKWDocOutline *adopt(kwpw_result result, kwpw_outline *item, int index); // a new child

    KWFixedDocument *m_document;
    kwpw_outline *m_item;
    int m_depth = 0;
    QList<KWDocOutline *> m_children;
    QString m_title;
    QPoint m_position;
    int m_page = 0;
    bool m_expanded = true, m_stale = true;
};

#endif
