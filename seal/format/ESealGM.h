// Makes seals and seal signatures of their bytes, whatever standard they follow.
#ifndef SEAL_FORMAT_ESEALGM_H
#define SEAL_FORMAT_ESEALGM_H

#include <QByteArray>

#include "base/KWExport.h"

class eSeal;
class eSignature;

// Null when unreadable, else the caller deletes it.
namespace ESealGM {
KW_EXPORT eSeal *createSealByData(const QByteArray &der);
KW_EXPORT eSignature *createSignatureByData(const QByteArray &der);
KW_EXPORT int kindOfHandwriting(); // that the platform's settings ask for
} // namespace ESealGM

#endif
