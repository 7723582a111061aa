/*
 * Holds the root of the tag tree, builds it on demand, and writes or reads the tags as XML.
 * Changes of page numbers refresh the tags that may be affected, while the end of the content or
 * an import discards the whole tree. After that, callers must fetch root() again.
 */
#include "document/fixed/KWDocCustomTagManager.h"

#include <QFile>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "document/fixed/KWDocCustomTag.h"
#include "document/fixed/KWFixedDocument.h"

KWDocCustomTagManager::KWDocCustomTagManager(KWFixedDocument *document)
    : IKWDocCustomTagManager(document)
    , m_document(document)
{
    connect(document, &KWFixedDocument::contentEnds, this, &KWDocCustomTagManager::letGo);
    connect(document, &IKWDocument::removePageFinished, this, &KWDocCustomTagManager::refresh);
    connect(document, &IKWDocument::insertPageFinished, this, &KWDocCustomTagManager::refresh);
    // A move renumbers the pages between both ends, so reading starts at the lower one: from 8 to
    // 3 and from 3 to 8 both refresh from page 3.
    connect(document, &IKWDocument::movePageFinished, this,
        [this](int from, int to) { refresh(qMin(from, to)); });
}

void KWDocCustomTagManager::refresh(int firstPage)
{
    if (m_root)
        m_root->refresh(firstPage);
}

void KWDocCustomTagManager::letGo()
{
    if (m_root)
        m_root->letGo();
    m_root = nullptr;
}

IKWDocCustomTag *KWDocCustomTagManager::root()
{
    // Stays null while no document is open, and a later call tries again.
    if (!m_root && m_document->d->handle())
        m_root = new KWDocCustomTag(m_document, nullptr, this);
    return m_root;
}

bool KWDocCustomTagManager::exportCustomTagToXml(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("exportCustomTagToXml(%1)").arg(path));
    if (!m_document->mayLeave())
        return false;
    char *text = nullptr;
    int length = 0;
    kwEngine()->customtag_export_xml(m_document->d->handle(), &text, &length);
    const QByteArray xml = takeBytes(text, length);
    // With no XML from the engine the file at the path is left alone.
    return !xml.isEmpty() && replaceFile(path, xml);
}

bool KWDocCustomTagManager::importCustomTagFromXml(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("importCustomTagFromXml(%1)").arg(path));
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    const QByteArray xml = file.readAll();
    if (kwEngine()->customtag_import_xml(m_document->d->handle(), xml.constData(), xml.size()) != KWPW_OK)
        return false;
    // Only a successful import drops the tree; the next root() then reads the imported tags. After
    // a failure the present objects remain in use.
    letGo();
    m_document->contentChanged();
    return true;
}
