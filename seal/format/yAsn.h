// Reads DER: seals, seal signatures and certificates.
#ifndef SEAL_FORMAT_YASN_H
#define SEAL_FORMAT_YASN_H

#include <memory>
#include <string>
#include <vector>

#include <QByteArray>
#include <QDateTime>

#include "base/KWExport.h"

struct ASN_BLOCK;

enum yAsnTag {
    AsnInteger = 0x02,
    AsnBitString = 0x03,
    AsnOctetString = 0x04,
    AsnOid = 0x06,
    AsnUtf8String = 0x0c,
    AsnPrintableString = 0x13,
    AsnIa5String = 0x16,
    AsnUtcTime = 0x17,
    AsnGeneralizedTime = 0x18,
    AsnBmpString = 0x1e,
    AsnSequence = 0x30,
    AsnSet = 0x31,
    AsnContext0 = 0xa0, // constructed; [1] and so on follow
};

// An element; empty answers for another type. It belongs to the yAsn that it was read with.
class KW_EXPORT yAsnBlock {
public:
    virtual ~yAsnBlock();
    yAsnBlock(const yAsnBlock &) = delete;
    yAsnBlock &operator=(const yAsnBlock &) = delete;

    int type() const; // its tag; 0 without an element
    int getChildCount() const;
    yAsnBlock *getChild(int index, int tag = 0) const; // null when there is none, or another tag; 0: any
    int toInt() const;
    std::string toString() const;   // texts as UTF-8; an OID as dotted text
    QByteArray toByteArray() const; // content; of a BIT STRING without its first octet
    QByteArray toOctets() const;    // of a BIT STRING; empty when the last one is cut
    QDateTime toDateTime() const;   // local
    QByteArray build() const;       // the whole DER, as it was read

protected:
    yAsnBlock();
    void view(ASN_BLOCK *node);

    ASN_BLOCK *m_node = nullptr;

private:
    std::vector<std::unique_ptr<yAsnBlock>> m_children;
};

// The root element.
class KW_EXPORT yAsn : public yAsnBlock {
public:
    yAsn();
    ~yAsn() override;
    bool open(const QByteArray &der);
    bool isWhole(const QByteArray &der) const; // what was opened: nothing else stands in it or behind it
};

// "YYMMDDhhmmssZ" or "YYYYMMDDhhmmssZ" in UTC as local time. Two digits below the pivot are in the years
// from 2000.
QDateTime asnTime(const std::string &text, int pivot);

#endif
