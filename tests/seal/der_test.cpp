// Elements of DER: read, built, and refused.
#include <gtest/gtest.h>

#include "seal/format/ASN_BLOCK.h"
#include "seal/format/yAsn.h"

static QByteArray hex(const char *text) { return QByteArray::fromHex(text); }

// The first octet of an object identifier holds two numbers: 2A is 42, or 40 * 1 + 2, and so
// "1.2". Then 81 1C is 1 * 128 + 28 = 156. For a bit string the leading count of unused bits is
// not part of the text.
TEST(Der, readsValuesByTheirTag)
{
    const struct {
        // An empty text here means that the text is not checked.
        const char *der, *text;
        // Elements that are no integers must give 0.
        int number;
    } cases[] = {
        { "020105", "\x05", 5 },
        { "020200C8", "", 200 },
        { "0201C8", "\xC8", 200 }, // as some makers write it
        { "0203009C40", "", 40000 },
        { "06082A811CCF55018311", "1.2.156.10197.1.401", 0 },
        { "06092A864886F70D010105", "1.2.840.113549.1.1.5", 0 },
        { "1E046D4B8BD5", "测试", 0 },
        { "0C06E6B58BE8AF95", "测试", 0 },
        { "0303004142", "AB", 0 },
    };
    for (const auto &each : cases) {
        yAsn element;
        ASSERT_TRUE(element.open(hex(each.der))) << each.der;
        EXPECT_EQ(element.toInt(), each.number) << each.der;
        if (*each.text) {
            EXPECT_EQ(element.toString(), each.text) << each.der;
        }
    }
}

TEST(Der, readsTimes)
{
    // A two-digit 49 means 2049 and 60 means 1960. The prefix 031000 wraps the time in a bit
    // string, and a thirteenth month must give an invalid time, which prints as an empty text.
    const struct {
        const char *prefix, *time, *utc;
    } cases[] = {
        { "170D", "491231160000Z", "2049-12-31T16:00:00Z" },
        { "170D", "600101000000Z", "1960-01-01T00:00:00Z" },
        { "180F", "20240101120000Z", "2024-01-01T12:00:00Z" },
        { "031000", "20240101120000Z", "2024-01-01T12:00:00Z" },
        { "180F", "20241301120000Z", "" },
    };
    for (const auto &each : cases) {
        yAsn element;
        ASSERT_TRUE(element.open(hex(each.prefix) + each.time));
        EXPECT_EQ(element.toDateTime().toUTC().toString(Qt::ISODate), QString::fromLatin1(each.utc))
            << each.time;
        // The time is handed out as local time although the element holds UTC, so callers must
        // convert it before they compare its fields.
        EXPECT_EQ(element.toDateTime().timeSpec(), Qt::LocalTime);
    }
}

// isWhole() must agree with comparing the rebuilt bytes. The inputs include lengths written longer
// than needed and a byte left behind the end.
TEST(Der, keepsTheBytesThatItRead)
{
    for (const char *der : { "3000", "3081030201FF", "30820003040100", "300602010530010201" }) {
        yAsn element;
        ASSERT_TRUE(element.open(hex(der)));
        EXPECT_EQ(element.isWhole(hex(der)), element.build() == hex(der)) << der;
    }
    yAsn longForm;
    ASSERT_TRUE(longForm.open(hex("3081030201FF")));
    EXPECT_EQ(longForm.build(), hex("3081030201FF")) << "a signature may cover it";
}

TEST(Der, writesTheShortestLengths)
{
    // 127 is the last size that fits into one octet; 200 needs 81 and one more, 256 needs 82 and
    // two, 65536 needs 83 and three.
    for (const auto &[size, header] : std::initializer_list<std::pair<unsigned, const char *>>{
             { 127, "047F" }, { 200, "0481C8" }, { 256, "04820100" }, { 65536, "0483010000" } }) {
        const std::unique_ptr<ASN_BLOCK> node(ASNAddSample(AsnOctetString, nullptr));
        const std::vector<unsigned char> data(size);
        ASNSetData(node.get(), data.data(), size);
        // The update follows the data and precedes the size, which then sets how large the buffer
        // must be.
        ASNUpdate(node.get());
        QByteArray der(int(ASNGetSize(node.get())), '\0');
        auto *out = reinterpret_cast<unsigned char *>(der.data());
        // A buffer one byte too short gives 0, an exact one gives 1.
        EXPECT_EQ(ASNBuildData(node.get(), out, unsigned(der.size()) - 1), 0);
        EXPECT_EQ(ASNBuildData(node.get(), out, unsigned(der.size())), 1);
        EXPECT_TRUE(der.startsWith(hex(header))) << size;
    }
}

TEST(Der, refusesWhatIsBroken)
{
    for (const char *der : { "", "30", "0000", "3001", "3084FFFFFFFF", "308500000000010",
             "1F8101"
             "00",
             "0405"
             "01" })
        EXPECT_FALSE(yAsn().open(hex(der))) << der;
    yAsn openEnded;
    // The length 80 leaves the end open. Such an element opens but shows no children.
    ASSERT_TRUE(openEnded.open(hex("30800201050000")));
    EXPECT_EQ(openEnded.getChildCount(), 0);

    // Each round wraps the former bytes in four more, so 5000 rounds make 20000 bytes and two
    // length octets are enough.
    QByteArray nested;
    for (int i = 0; i < 5000; ++i) {
        const int size = nested.size();
        nested = QByteArray("\x30\x82", 2) + char(size >> 8) + char(size) + nested;
    }
    yAsn deep;
    ASSERT_TRUE(deep.open(nested));
    // Opening succeeds, but isWhole() must say that this was not read to its full depth.
    EXPECT_FALSE(deep.isWhole(nested));
}
