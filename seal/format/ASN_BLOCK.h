// DER elements as a tree, to be read, changed and written.
#ifndef SEAL_FORMAT_ASN_BLOCK_H
#define SEAL_FORMAT_ASN_BLOCK_H

#include <memory>
#include <vector>

#include <QByteArray>

#include "base/KWExport.h"

struct ASN_BLOCK {
    unsigned char tag = 0;                            // also [0] and the like; never one of several octets
    std::vector<unsigned char> value;                 // of a primitive element
    std::vector<std::unique_ptr<ASN_BLOCK>> children; // of a constructed one
    std::vector<unsigned char> length;                // the length field, and
    unsigned size = 0; // the size of the whole element: both as of the last ASNUpdate
};

// A node belongs to its parent, which may be null. 1 is success.

// The first element of the data; null when there is none. A child that cannot be read ends its parent's list.
KW_EXPORT ASN_BLOCK *ASNParseData(ASN_BLOCK *parent, const unsigned char *data, unsigned length);
KW_EXPORT ASN_BLOCK *ASNAddStruct(unsigned char tag, ASN_BLOCK *parent); // constructed
KW_EXPORT ASN_BLOCK *ASNAddSample(unsigned char tag, ASN_BLOCK *parent); // primitive
KW_EXPORT int ASNSetData(ASN_BLOCK *node, const unsigned char *data, unsigned length);
KW_EXPORT int ASNSetBitString(
    ASN_BLOCK *node, const unsigned char *data, unsigned length, unsigned char unusedBits);
// Capacity in, length out.
KW_EXPORT bool ASNOidFromText(const char *text, unsigned char *out, unsigned *length);
KW_EXPORT bool ASNOidToText(const unsigned char *data, unsigned length, char *out, unsigned *textLength);
// Before the next two. A length field that still holds stays as it was read, so that what nobody changed is
// written with the bytes that were signed.
KW_EXPORT int ASNUpdate(ASN_BLOCK *root);
KW_EXPORT unsigned ASNGetSize(ASN_BLOCK *root);
KW_EXPORT int ASNBuildData(ASN_BLOCK *root, unsigned char *out, unsigned capacity);
KW_EXPORT void ASNFree(ASN_BLOCK *root);

// In fewer words. A BIT STRING is made of whole octets; a number is not negative.
using ASNTree = std::unique_ptr<ASN_BLOCK>;
KW_EXPORT void ASNAddValue(ASN_BLOCK *parent, int tag, const QByteArray &content);
KW_EXPORT void ASNAddNumber(ASN_BLOCK *parent, unsigned char number);
KW_EXPORT bool ASNAddOid(ASN_BLOCK *parent, const char *text);
KW_EXPORT bool ASNAddDer(ASN_BLOCK *parent, const QByteArray &der);
KW_EXPORT QByteArray ASNToDer(ASN_BLOCK *root);

#endif
