/*
 * Supplies the PDF versions of the signature and encryption managers, each constructed with this
 * document as its argument.
 */
#include "document/pdf/KWDocument_Pdf.h"

#include "document/pdf/KWDocEncryptManager_Pdf.h"
#include "document/pdf/KWDocSignatureManager_Pdf.h"

IKWDocSignatureManager *KWDocument_Pdf::newSignatureManager() { return new KWDocSignatureManager_Pdf(this); }
IKWDocEncryptManager *KWDocument_Pdf::newEncryptManager() { return new KWDocEncryptManager_Pdf(this); }
