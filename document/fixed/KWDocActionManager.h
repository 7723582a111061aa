/*
 * Declares the class that callers ask what a click, an opening or an outline entry of a fixed
 * document leads to, and that writes out the file which such a record carries.
 */
#ifndef DOCUMENT_FIXED_KWDOCACTIONMANAGER_H
#define DOCUMENT_FIXED_KWDOCACTIONMANAGER_H

#include "document/IKWDocActionManager.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

// Reads the engine's action lists into records; keeps nothing between the calls.
class KWDocActionManager : public IKWDocActionManager {
    Q_OBJECT
public:
    explicit KWDocActionManager(KWFixedDocument *document);

    bool hasAction(double x, double y, int page) override;
    QList<stActionInfo> getAction(double x, double y, int page) override;
    QList<stActionInfo> getDocOpenAction() override;
    QList<stActionInfo> getPageOpenAction(int page) override;
    QVector<stPageLink> pageLinks(int page) override;
    QList<stActionInfo> getOulineAction(IKWDocOutline *outline) override;
    QString extractFile(const stActionInfo &action) override;

private:
    // A null point takes the list as a whole; otherwise an action must cover the point.
    QList<stActionInfo> readAll(kwpw_actions *actions, const QPointF *point); // drops the list
    stActionInfo read(kwpw_actions *action);
    void readAttachment(kwpw_actions *action, stActionInfo *info);

    // Set by the constructor; used for the engine's handles and pages.
    KWFixedDocument *m_document;
};

#endif
