/*
 * Reads and edits the form fields of one page at a time through the engine's template calls.
 * loadTemplate opens the form that the field methods work on and close gives it up, with m_form as
 * the state they share. Accepted edits of fields mark the document as changed.
 */
#include "document/fixed/KWDocFormManager.h"

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

KWDocFormManager::KWDocFormManager(KWFixedDocument *document)
    : IKWDocFormManager(document)
    , m_document(document)
{
    // The form was opened from the document's content, so it must not outlast it.
    connect(document, &KWFixedDocument::contentEnds, this, &KWDocFormManager::close);
}

bool KWDocFormManager::create(int kind)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("create(%1)").arg(kind));
    return kwEngine()->document_prepare_forms(m_document->d->handle()) == KWPW_OK;
}

bool KWDocFormManager::loadTemplate(int page)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("loadTemplate(%1)").arg(page));
    // The form before is closed first, or its handle would be lost when m_form is overwritten.
    close();
    m_form = kwEngine()->template_open(m_document->d->handle(), page);
    return m_form != nullptr;
}

void KWDocFormManager::close()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("close()"));
    kwEngine()->template_close(m_form);
    // Keeps a second close, by loadTemplate or by the signal, from passing on a handle already
    // closed.
    m_form = nullptr;
}

int KWDocFormManager::fieldCount() { return kwEngine()->template_field_count(m_form); }

QString KWDocFormManager::fieldContent(int index)
{
    char *xml = nullptr;
    kwEngine()->template_get_field(m_form, index, &xml);
    return takeText(xml);
}

bool KWDocFormManager::setField(kwpw_field *field, const QString &content)
{
    if (!kwEngine()->template_set_field(m_form, field, content.toUtf8().constData()))
        return false;
    m_document->changeDocStatus(true);
    return true;
}

bool KWDocFormManager::changeField(int index, const QString &content)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("changeField(%1)").arg(index));
    // The null asks for no content, just the field. A missing field has to stop here, because
    // setField takes null as the order to add a new one.
    kwpw_field *field = kwEngine()->template_get_field(m_form, index, nullptr);
    return field && setField(field, content);
}

bool KWDocFormManager::addField(const QString &content)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addField()"));
    return setField(nullptr, content);
}

bool KWDocFormManager::deleteField(int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("deleteField(%1)").arg(index));
    kwpw_field *field = kwEngine()->template_get_field(m_form, index, nullptr);
    if (kwEngine()->template_remove_field(m_form, field) != KWPW_OK)
        return false;
    m_document->changeDocStatus(true);
    return true;
}
