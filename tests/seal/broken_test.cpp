// Broken certificates, seals and signed values are read without harm.
#include <memory>
#include <random>

#include <gtest/gtest.h>

#include "seal/format/ESealGM.h"
#include "seal/format/SESeal.h"
#include "seal/format/eSignature.h"
#include "seal/format/yCertificate.h"

// The length takes two octets behind 0x82 however short the content is: "abcd" becomes the tag, 82
// 00 04 and the four letters. Content of up to 65535 bytes fits; beyond that the casts would drop
// the upper bits and the length would be too small.
static QByteArray element(char tag, const QByteArray &content)
{
    return QByteArray(1, tag) + char(0x82) + char(content.size() >> 8) + char(content.size()) + content;
}

// The first octet of a bit string's content counts its unused bits, so the zero-filled contents
// below begin with a valid count of 0.
static const char sequence = '\x30', bits = '\x03';

// A certificate with every extension that has a text.
static QByteArray certificate()
{
    static const QByteArray oid = QByteArray::fromHex("06082A811CCF55018375");
    const QByteArray name = element(sequence,
        element('\x31', element(sequence, QByteArray::fromHex("0603550403") + element('\x0c', "甲"))));
    const QByteArray time = element('\x17', "260101000000Z");
    QByteArray extensions;
    for (const char *type : { "0603551D0E", "0603551D0F", "0603551D11", "0603551D13", "0603551D1F",
             "0603551D20", "0603551D23", "0603551D25", "06082B06010505070101", "06096086480186F8420101" }) {
        // The ten types share this one value. It mixes shapes of several extensions, so the code
        // for one type also meets parts that belong to another.
        const QByteArray value = element(sequence,
            element('\xa0', element('\xa0', element('\xa4', name)))
                + element(sequence, oid + element('\x86', "http://a")) + element('\x87', "abcd")
                + element('\xa1', name));
        extensions += element(sequence, QByteArray::fromHex(type) + element('\x04', value));
    }
    // The order is that of X.509. The version counts from zero, so the 2 inside the first element
    // means version 3.
    return element(sequence,
        element(sequence,
            element('\xa0', QByteArray::fromHex("020102")) + QByteArray::fromHex("020107")
                + element(sequence, oid) + name + element(sequence, time + time) + name
                + element(sequence, element(sequence, oid + oid) + element(bits, QByteArray(66, '\0')))
                + element('\xa3', element(sequence, extensions)))
            + element(sequence, oid) + element(bits, QByteArray(70, '\0')));
}

static QByteArray seal(SESeal &&built)
{
    stSealBuildData data;
    data.esID = "1";
    data.name = "公章";
    // Version 2 takes times with a two-digit year, the other one times with four digits.
    data.createDate = data.validStart = data.validEnd = built.getVersion() == 2 ? "260101000000Z"
                                                                                : "20260101000000Z";
    data.certList = { certificate().toStdString() };
    data.cert = data.certList[0];
    data.pictureData = "picture";
    data.signatureAlgorithm = "1.2.156.10197.1.501";
    data.signedValue = std::string(70, 's');
    // The ASSERT macros of GoogleTest need a function that returns void, so a failure here is
    // noted and the building goes on.
    EXPECT_EQ(built.BuildPreSealData(&data), 0);
    EXPECT_EQ(built.BuildSealData(&data), 0);
    return QByteArray::fromStdString(built.getData());
}

static size_t readEverything(const QByteArray &der)
{
    // The sum depends on what was read, so a result above 0 shows that at least one of the three
    // readers took the bytes. A null pointer or a false open() adds nothing.
    size_t size = 0;
    yCertificate read;
    if (read.open(der))
        size += read.getSubjectText().size() + read.getAuthorityKeyId().size() + read.getKeyUsage().size();
    if (const std::unique_ptr<eSeal> made{ ESealGM::createSealByData(der) })
        size += made->getName().size() + size_t(made->verify());
    if (const std::unique_ptr<eSignature> made{ ESealGM::createSignatureByData(der) })
        size += made->getDataHash().size() + size_t(made->verify());
    return size;
}

TEST(BrokenData, doesNoHarm)
{
    const QByteArray older = seal(eSealGMv2()), newer = seal(eSealGMv4());
    const QByteArray value = element(sequence,
        element(sequence,
            QByteArray::fromHex("020104") + newer + element('\x18', "20260101000000Z")
                + element(bits, QByteArray(33, '\0')) + element('\x16', "{}"))
            + element('\x04', certificate()) + QByteArray::fromHex("06082A811CCF55018375")
            + element(bits, QByteArray(71, '\0')));
    // With a fixed seed the same damage is done in each run, so a failure can be repeated.
    std::mt19937 random(7);
    // The limit must be above 0, as it divides.
    const auto below = [&random](int limit) { return int(random() % unsigned(limit)); };
    for (const QByteArray &whole : { certificate(), older, newer, value }) {
        // If the whole data could not be read, the broken copies would prove nothing.
        EXPECT_GT(readEverything(whole), 0u);
        for (int round = 0; round < 1500; ++round) {
            QByteArray broken = whole;
            // Counting down from 0 to 3 through 0 changes one to four bytes.
            for (int i = below(4); i >= 0; --i) {
                static const char nasty[] = { '\0', '\x7f', '\x80', '\x84', '\xff', '\x30', '\x1f', '\x02' };
                broken[below(broken.size())] = nasty[below(sizeof nasty)];
            }
            // About a third of the copies are cut as well, after the bytes are set, because the
            // cut may leave none to choose from.
            if (below(3) == 0)
                broken.truncate(below(broken.size()));
            readEverything(broken);
        }
    }
}
