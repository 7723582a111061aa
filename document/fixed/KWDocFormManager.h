/*
 * Declares the manager for form fields, which has at most one page's form open.
 */
#ifndef DOCUMENT_FIXED_KWDOCFORMMANAGER_H
#define DOCUMENT_FIXED_KWDOCFORMMANAGER_H

#include "document/IKWDocFormManager.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

// Holds the form of one page open; its fields are the engine's.
class KWDocFormManager : public IKWDocFormManager {
    Q_OBJECT
public:
    explicit KWDocFormManager(KWFixedDocument *document);

    bool create(int kind) override;
    bool loadTemplate(int page) override;
    int fieldCount() override;
    QString fieldContent(int index) override;
    bool changeField(int index, const QString &content) override;
    bool addField(const QString &content) override;
    bool deleteField(int index) override;
    void close() override;

private:
    bool setField(kwpw_field *field, const QString &content); // null adds one

    KWFixedDocument *m_document;
    // Null while no form is open. loadTemplate leaves it null when the engine opens none, and its
    // return value tells so.
    kwpw_template *m_form = nullptr;
};

#endif
