/*
 * Tests CJsonObject by parsing texts, building values with Add and comparing what comes out.
 * Reading what is not there gives an empty text, while Add, Get and Parse return false on failure.
 * A value becomes an object or an array with its first Add and then refuses the other kind.
 */
#include <gtest/gtest.h>

#include "base/CJsonObject.h"

using neb::CJsonObject;

TEST(CJsonObject, membersReadAsText)
{
    const CJsonObject json(
        R"({"Name":"岫云 \"章\"\n","n":-12,"u":18446744073709551615,"r":1.5,"small":0.0000001,
        "big":2e9,"zero":0.0,"yes":true,"no":false,"nothing":null,"list":[1],"object":{}})");
    // Keys are found regardless of case, as "N" finds "n". Integers keep all digits, even the
    // largest of 64 bits, while fractions get six places and an exponent if very small or large.
    // Null, lists, objects and missing keys all read as an empty text.
    const std::pair<const char *, const char *> cases[] = { { "name", "岫云 \"章\"\n" }, { "N", "-12" },
        { "u", "18446744073709551615" }, { "r", "1.500000" }, { "small", "1.000000e-07" },
        { "big", "2.000000e+09" }, { "zero", "0.000000" }, { "yes", "true" }, { "no", "false" },
        { "nothing", "" }, { "list", "" }, { "object", "" }, { "missing", "" } };
    for (const auto &[key, text] : cases)
        EXPECT_EQ(json(key), text) << key;
    EXPECT_EQ(CJsonObject("[1]")("0"), "");
}

TEST(CJsonObject, keepsOrderAndEscapesWhatItWrites)
{
    CJsonObject json, list;
    EXPECT_EQ(json.ToString(), "");
    EXPECT_TRUE(json.Add("z", "引\"号\\"));
    // Larger than a signed int can hold; taken as one it would be written as -294967296.
    EXPECT_TRUE(json.Add("a", 4000000000u));
    EXPECT_TRUE(json.Add("m", -1));
    EXPECT_TRUE(list.Add("一"));
    EXPECT_TRUE(list.Add(std::string("two")));
    EXPECT_TRUE(list.Add(-1));
    EXPECT_TRUE(list.Add(CJsonObject{ { "z", "1" }, { "a", "2" } }));
    EXPECT_TRUE(json.Add("list", list));
    EXPECT_EQ(json.ToString(),
        R"({"z":"引\"号\\","a":4000000000,"m":-1,"list":["一","two",-1,{"z":"1","a":"2"}]})");
    EXPECT_EQ(list[0].Text(), "一");
    EXPECT_EQ(list[3].Text(), R"({"z":"1","a":"2"})");
    EXPECT_TRUE(json.Add("bad", "\xff"));
    EXPECT_TRUE(CJsonObject().Parse(json.ToString())) << "bytes that are no UTF-8 do not spoil the text";

    // "a" is there already, and its case makes no difference here either.
    EXPECT_FALSE(json.Add("A", 1));
    EXPECT_EQ(json.GetErrMsg(), "key exists!");
    EXPECT_FALSE(list.Add("k", 1));
    EXPECT_EQ(list.GetErrMsg(), "not a json object! json array?");
    EXPECT_FALSE(json.Add("k", CJsonObject()));
    EXPECT_EQ(json.GetErrMsg(), "json data is null!");
    EXPECT_FALSE(json.Add("element"));
    EXPECT_EQ(json.GetErrMsg(), "not a json array! json object?");
}

TEST(CJsonObject, elementsAndCopies)
{
    CJsonObject json(R"({"data":[{"a":"1"},{"a":"2"}]})"), data;
    ASSERT_TRUE(json.Get("DATA", data));
    // Asks an array for a key and names the array itself as target. The failure must leave it as
    // it was, with two elements.
    EXPECT_FALSE(data.Get("a", data));
    ASSERT_EQ(data.GetArraySize(), 2);
    EXPECT_EQ(data[1]("a"), "2");
    // An index past the end, or on an object as in the next line, gives an empty value.
    EXPECT_EQ(data[2].ToString(), "");
    EXPECT_EQ(json[0].ToString(), "");
    // The source is a part of the target, so it has to be copied before the old content goes. The
    // same holds for Get into its own object below.
    data = data[1];
    EXPECT_EQ(data("a"), "2");
    EXPECT_FALSE(data.IsArray());
    EXPECT_TRUE(json.Get("data", json));
    EXPECT_EQ(json.GetArraySize(), 2);
}

TEST(CJsonObject, refusesWhatIsNoJson)
{
    CJsonObject json("{}");
    EXPECT_FALSE(json.Parse(R"({"a":1,,})"));
    // The first comma is accepted, so the rest that is reported begins at the second. The former
    // content is gone after the failure.
    EXPECT_EQ(json.GetErrMsg(), "prase json string error at ,}");
    EXPECT_EQ(json.ToString(), "");
    // Besides broken texts, a number beyond the range of double and nesting that is too deep: 65
    // levels are refused, and five million must not exhaust the stack.
    for (const std::string &text :
        { std::string(), std::string("{"), std::string("{'a':1}"), std::string("[1e999999]"),
            std::string(65, '[') + std::string(65, ']'), std::string(5000000, '[') })
        EXPECT_FALSE(json.Parse(text)) << text.substr(0, 20);
    // 64 levels are still allowed. The four brackets inside the string must not be counted, nor
    // may its escaped quote end it.
    EXPECT_TRUE(json.Parse(std::string(64, '[') + "\"[[[\\\"[\"" + std::string(64, ']')));
}
