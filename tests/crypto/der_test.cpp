// Elements of DER: read, written, and refused.
#include "crypto/certificate_fields.h"
#include "crypto/ses.h"

#include <cstring>

#include <gtest/gtest.h>

// Two digits make a byte, so the text needs an even number of them: the loop steps by two and ends
// only at the terminator.
static std::string hex(const char *text)
{
    std::string bytes;
    for (; *text; text += 2)
        bytes += char(std::stoi(std::string(text, 2), nullptr, 16));
    return bytes;
}

static der_element read(const std::string &der)
{
    der_element element;
    return der_reader(der_from(der)).next(&element) ? element : der_element();
}

TEST(Der, ReadsTimesOfEveryForm)
{
    // The prefix is tag and length. Tag 17 has two digits for the year, where 49 means 2049 and 60
    // means 1960; tag 18 has four. 16:30 at +0800 is 08:30 in UTC. The bit string, 03, has a byte
    // for its unused bits before the time. A text, 0C, and a month 13 are refused.
    const struct {
        const char *prefix, *time, *utc;
    } cases[] = {
        { "170D", "491231160000Z", "20491231160000Z" },
        { "170D", "600101000000Z", "19600101000000Z" },
        { "180F", "20240301083000Z", "20240301083000Z" },
        { "1813", "20240301163000+0800", "20240301083000Z" },
        { "031000", "20240301083000Z", "20240301083000Z" },
        { "0C0F", "20240301083000Z", "" },
        { "180F", "20241301083000Z", "" },
    };
    for (const auto &each : cases) {
        const std::string der = hex(each.prefix) + each.time;
        int64_t seconds = 0;
        EXPECT_EQ(der_get_time(read(der), &seconds) ? der_time_text(seconds) : "", each.utc) << each.time;
    }
}

// What has no zone shows as it is written.
TEST(Der, KeepsTimesWithoutZoneAsTheyAre)
{
    const char *const zone = getenv("TZ");
    // The text is copied because setenv() may take away what getenv() points to; afterwards `zone`
    // is only checked for null.
    const std::string before = zone ? zone : "";
    // Shanghai is 8 hours ahead: 08:30 without a zone is local time there, and so 00:30 in UTC.
    setenv("TZ", "Asia/Shanghai", 1);
    for (const std::string text : { "20240301083000", "20240301083000Z" }) {
        int64_t seconds = 0;
        bool zoned = false;
        EXPECT_TRUE(der_parse_time(text, &seconds, &zoned));
        EXPECT_EQ(der_time_as_known(seconds, zoned), text);
        EXPECT_EQ(der_time_text(seconds), zoned ? "20240301083000Z" : "20240301003000Z");
    }
    zone ? setenv("TZ", before.c_str(), 1) : unsetenv("TZ");
    tzset();
}

TEST(Names, ShowWhatNobodySees)
{
    const std::pair<const char *, const char *> cases[] = { { "某某市人民政府 (1)", "某某市人民政府 (1)" },
        { "某\u202e人", "某[U+202E]人" }, { "某人\n\n\n印", "某人[U+000A][U+000A][U+000A]印" },
        { "某\u200b人", "某[U+200B]人" }, { "\xc4\xb3", "\xc4\xb3" }, { "\xb3\xc2", "\xb3\xc2" } };
    for (const auto &[name, seen] : cases)
        EXPECT_EQ(text_as_seen(name), seen);
}

TEST(Der, WritesWhatItReads)
{
    EXPECT_EQ(der_oid("1.2.156.10197.1.401"), hex("06082A811CCF55018311"));
    EXPECT_EQ(der_oid_text(read(der_oid("2.5.29.0")).content), "2.5.29.0");
    EXPECT_EQ(der_oid("none"), "");
    // 128 and 200 have the top bit of their byte set, which is the sign in DER; a zero byte has to
    // go before them, or they would come back negative.
    for (const int number : { 0, 127, 128, 200, 65536, 0x7fffffff }) {
        int value = -1;
        EXPECT_TRUE(der_get_int(read(der_number(unsigned(number))).content, &value));
        EXPECT_EQ(value, number);
    }
    for (const auto &[size, header] : std::initializer_list<std::pair<size_t, const char *>>{
             { 127, "047F" }, { 200, "0481C8" }, { 256, "04820100" }, { 65536, "0483010000" } }) {
        const std::string der = der_wrap(DER_OCTET_STRING, std::string(size, 'x'));
        EXPECT_EQ(der.substr(0, strlen(header) / 2), hex(header));
        EXPECT_EQ(read(der).content.size, size);
    }
}

TEST(Der, RefusesWhatIsBroken)
{
    // In order: nothing, no length, content cut off, a length beyond the data, a length of five
    // bytes, a tag of several bytes, and a length left open, which DER does not have.
    for (const char *der :
        { "", "30", "3001", "3084FFFFFFFF", "30850000000001", "1F810100", "30800201050000" })
        EXPECT_EQ(read(hex(der)).tag, -1) << der;
}

TEST(Der, IsMadeOfBer)
{
    const struct {
        const char *ber, *der;
    } cases[] = {
        { "3080020105A080040107000000000000", "3008020105A003040107" }, // and zeros behind it
        { "30072480040107000000", "3003040107" },
        { "3009248004010704010800", "3009248004010704010800" }, // broken inside: as it is
        { "300A24800401070401080000", "300404020708" },
        { "3006240404000400", "30020400" },
        { "308103020105", "308103020105" }, // signed so
        { "3080020105", "" },
        { "308002010500", "" },
        { "", "" },
    };
    for (const auto &each : cases)
        EXPECT_EQ(der_from_ber(der_from(hex(each.ber))), hex(each.der)) << each.ber;
    std::string nested;
    // Each 30 80 opens a sequence without a stated length, and none is closed. A function that
    // called itself for each of the 100000 levels could run out of stack.
    for (int i = 0; i < 100000; ++i)
        nested += "\x30\x80";
    EXPECT_EQ(der_from_ber(der_from(nested)), "");
}

TEST(Der, TellsOfDocumentsInAscii)
{
    // 合 becomes one escape, the emoji beyond 16 bits a pair of them, and the byte ff, which is not
    // UTF-8, the replacement character.
    EXPECT_EQ(ses_property("{\"DocName\":\"合 \\\"a\\\" 😀\xff\"}"),
        R"({"DocName":"\u5408 \"a\" \ud83d\ude00\ufffd"})");
}
