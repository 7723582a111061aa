// The managers, made on the first call.
#include "document/fixed/KWFixedDocument.h"

#include "document/fixed/KWDocActionManager.h"
#include "document/fixed/KWDocAnnotManager.h"
#include "document/fixed/KWDocAttachedManager.h"
#include "document/fixed/KWDocBookmarkManager.h"
#include "document/fixed/KWDocCustomTagManager.h"
#include "document/fixed/KWDocEncryptManager.h"
#include "document/fixed/KWDocFormManager.h"
#include "document/fixed/KWDocObjectManager.h"
#include "document/fixed/KWDocOutlineManager.h"
#include "document/fixed/KWDocSignatureManager.h"
#include "document/fixed/KWDocTextManager.h"
#include "document/fixed/KWDocWatermarkManager.h"

template <class Made, class Manager> static Manager *make(Manager *&kept, KWFixedDocument *document)
{
    if (!kept)
        kept = new Made(document);
    return kept;
}

IKWDocOutlineManager *KWFixedDocument::outlineManager()
{
    return make<KWDocOutlineManager>(m_outlineManager, this);
}

IKWDocCustomTagManager *KWFixedDocument::customTagManager()
{
    return make<KWDocCustomTagManager>(m_customTagManager, this);
}

IKWDocBookmarkManager *KWFixedDocument::bookmarkManager()
{
    return make<KWDocBookmarkManager>(m_bookmarkManager, this);
}

IKWDocSignatureManager *KWFixedDocument::signatureManager()
{
    if (!m_signatureManager)
        m_signatureManager = newSignatureManager();
    return m_signatureManager;
}

IKWDocTextManager *KWFixedDocument::textManager() { return make<KWDocTextManager>(m_textManager, this); }

IKWDocWatermarkManager *KWFixedDocument::watermarkManager()
{
    IKWDocWatermarkManager *manager = m_watermarkManager;
    return m_watermarkManager = make<KWDocWatermarkManager>(manager, this);
}

IKWDocAnnotManager *KWFixedDocument::annotManager() { return make<KWDocAnnotManager>(m_annotManager, this); }

IKWDocAttachedManager *KWFixedDocument::attachedManager()
{
    return make<KWDocAttachedManager>(m_attachedManager, this);
}

IKWDocFormManager *KWFixedDocument::formManager()
{
    return isOfdKind(docType()) ? make<KWDocFormManager>(m_formManager, this) : nullptr;
}

IKWDocActionManager *KWFixedDocument::actionManager()
{
    return make<KWDocActionManager>(m_actionManager, this);
}

IKWDocObjectManager *KWFixedDocument::objectManager()
{
    return isOfdKind(docType()) ? make<KWDocObjectManager>(m_objectManager, this) : nullptr;
}

IKWDocEncryptManager *KWFixedDocument::encryptManager()
{
    if (!m_encryptManager)
        m_encryptManager = newEncryptManager();
    return m_encryptManager;
}

IKWDocSignatureManager *KWFixedDocument::newSignatureManager() { return new KWDocSignatureManager(this); }

IKWDocEncryptManager *KWFixedDocument::newEncryptManager() { return new KWDocEncryptManager(this); }
