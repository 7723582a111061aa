/*
 * Checks the XML tree on its way from text to tree and back. A fixture parses a text, turning a
 * refusal into null plus a message, and writes a tree as text without its declaration, so that
 * tests compare whole documents as strings. Further tests change a parsed tree by attribute, by
 * element or by copying, and then look at what is written. The fixture keeps no tree, so a test
 * drops what it parsed. The end is about how numbers are printed.
 */
#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"
#include "engine/fitz/xml.h"
#include "engine/ofd/read/elements.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

namespace {

const std::string declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";

class Xml : public testing::Test {
protected:
    // Null, and the message, when the text is refused.
    ofd_xml *parse(const std::string &text)
    {
        ofd_xml *root = nullptr;
        // fz_try rests on setjmp, so a local that is assigned inside it and read after a throw
        // needs fz_var to keep its value.
        fz_var(root);
        fz_try(ctx) root = kw_parse_xml_tree(
            ctx, reinterpret_cast<const unsigned char *>(text.data()), text.size());
        fz_catch(ctx)
        {
            EXPECT_EQ(ofd_caught(ctx), OFD_ERROR_GENERIC);
            message = fz_caught_message(ctx);
        }
        return root;
    }
    std::string written(ofd_xml *root)
    {
        const std::string text = textOf(ctx, kw_xml_to_buffer(ctx, root));
        EXPECT_EQ(text.substr(0, declaration.size()), declaration);
        return text.substr(declaration.size());
    }

    TestContext ctx;
    std::string message;
};

} // namespace

TEST_F(Xml, IsWrittenInOneExactForm)
{
    // A line break follows each end tag but no start tag. White space between elements is lost,
    // while TextCode keeps its single blank. Entities from a DOCTYPE are not expanded, their
    // references stay as plain text. Surrogates are joined: d842 and 57271, which is dfb7, give
    // U+20BB7, and the lone one behind them is dropped. Where 中 is UTF-8 but declared as GBK, the
    // bytes win. The last text is UTF-16 with zero bytes in it, so it needs its length of 18.
    const struct {
        std::string read, written;
    } cases[] = {
        { "<ofd:Page xmlns:ofd='u' b=\"1\" a='2'>\n  <ofd:Area/>\n  <Own>x&amp;y</Own>\n</ofd:Page>",
            "<ofd:Page xmlns:ofd=\"u\" b=\"1\" "
            "a=\"2\"><ofd:Area></ofd:Area>\n<Own>x&amp;y</Own>\n</ofd:Page>\n" },
        { "<a t=\"&lt;&#34;&apos;\n\">&#20013;&gt;</a>", "<a t=\"&lt;&quot;&apos;\n\">中&gt;</a>\n" },
        { "<a t=\"\x0b\">one\x0ctwo</a>", "<a t=\"\">onetwo</a>\n" },
        { "<a> <TextCode> </TextCode><b>\n</b></a>", "<a><TextCode> </TextCode>\n<b></b>\n</a>\n" },
        { "<a>one <!-- cut --><![CDATA[<two>]]> three</a>", "<a>one &lt;two&gt; three</a>\n" },
        { "<!DOCTYPE a [<!ENTITY e 'boom'><!ENTITY f SYSTEM 'file:///etc/passwd'>]><a>&e;&f;</a>",
            "<a>&amp;e;&amp;f;</a>\n" },
        { "<?xml version='1.0' encoding='GBK'?><a>\xd6\xd0</a>", "<a>中</a>\n" },
        { "<a>&#xd842;&#57271;&#xd842;</a>", "<a>𠮷</a>\n" },
        { "<a>\xd6\xd0</a>", "<a>中</a>\n" },
        { "<?xml version='1.0' encoding='gb2312'?><a>\xe9\x46</a>", "<a>镕</a>\n" }, // only GBK has it
        { "<a>一二三四五六七八九十\xe4\xb8</a>", "<a>一二三四五六七八九十</a>\n" },  // cut short
        { "<a t=\"1\xef\xbf\xbe好😀\">&#xfffe;</a>", "<a t=\"1好😀\"></a>\n" },
        { "\xef\xbb\xbf<?xml version='1.0'?>\r\n<a>中</a>", "<a>中</a>\n" },
        { "<?xml version='1.0' encoding='GBK'?><a>中</a>", "<a>中</a>\n" },
        { std::string("\xff\xfe<\0a\0>\0-N<\0/\0a\0>\0", 18), "<a>中</a>\n" },
    };
    for (const auto &[read, expected] : cases) {
        ofd_xml *root = parse(read);
        EXPECT_EQ(written(root), expected) << message;
        kw_drop_xml_tree(ctx, root);
    }
}

TEST_F(Xml, RefusesWhatIsBrokenOrNestedWithoutEnd)
{
    for (const std::string text : { "", "no xml", "<a><b></a>", "<a>" }) {
        EXPECT_EQ(parse(text), nullptr) << text;
        EXPECT_NE(message, "");
    }
    // Opens all levels first and then closes them. The limit on depth lies somewhere between 200,
    // which must pass, and a million, which must end in a refusal and not in a stack overflow.
    const auto nested = [](int levels) {
        std::string text;
        for (int i = 0; i < levels; ++i)
            text += "<a>";
        for (int i = 0; i < levels; ++i)
            text += "</a>";
        return text;
    };
    EXPECT_EQ(parse(nested(1000000)), nullptr);
    ofd_xml *root = parse(nested(200));
    EXPECT_NE(root, nullptr);
    kw_drop_xml_tree(ctx, root);
}

// A few kilobytes of a package unpack to this.
TEST_F(Xml, RefusesPartsWhoseTreeWouldFillTheMemory)
{
    // Adds copies until the text has the given size. The size is looked at before each copy, so
    // the path of 11 MB below goes in twice and makes 22 MB.
    const auto isRead = [&](const std::string &element, size_t megabytes) {
        std::string text = "<all>";
        while (text.size() < megabytes << 20)
            text += element;
        text += "</all>";
        ofd_xml *root = parse(text);
        kw_drop_xml_tree(ctx, root);
        // The check by the letter must agree with the parser on the same bytes: XML_IMPROPER is
        // set exactly when no tree came out.
        const int letter = kw_xml_by_the_letter(
            reinterpret_cast<const unsigned char *>(text.data()), text.size(), "", ofd_schema);
        EXPECT_EQ(!(letter & XML_IMPROPER), root != nullptr) << "others may show it";
        return root != nullptr;
    };
    // 50 MB of four-byte elements are about 13.1 million nodes, while 15 MB at 213 bytes each are
    // about 74,000.
    EXPECT_FALSE(isRead("<a/>", 50));
    EXPECT_TRUE(isRead("<a Value=\"" + std::string(200, '1') + "\"/>", 15)) << "a large drawing";
    EXPECT_TRUE(isRead("<a>" + std::string(11 << 20, '1') + "</a>", 15)) << "all of it one path";
}

TEST_F(Xml, AttributesAreReplacedInAnyCaseAndReadExactly)
{
    ofd_xml *root = parse("<a ID=\"1\" b=\"2\"/>");
    kw_xml_set_attribute(ctx, root, "id", "7");
    // Setting finds the attribute in any case and keeps its spelling, but fz_xml_att compares
    // exactly, so a lookup of id finds nothing.
    EXPECT_EQ(fz_xml_att(root, "id"), nullptr);
    EXPECT_STREQ(fz_xml_att(root, "ID"), "7");
    // The new value is the string that the attribute itself holds, so it must stay readable while
    // the old value is being replaced.
    kw_xml_set_attribute(ctx, root, "ID", fz_xml_att(root, "ID"));
    // The 2 counts pairs of name and value. Here the new spelling is taken over, so ID becomes Id.
    kw_xml_add_attributes(ctx, root, kw_xml_new_attribute_list(ctx, 2, "Id", "8", "c", "3"));
    kw_xml_remove_attribute(ctx, root, "b");
    EXPECT_EQ(written(root), "<a Id=\"8\" c=\"3\"></a>\n");
    kw_drop_xml_tree(ctx, root);
}

TEST_F(Xml, ElementsAreAddedMovedAndRemoved)
{
    ofd_xml *root = parse("<ofd:a><ofd:b>old</ofd:b></ofd:a>"), *other = parse("<x><y>1</y><y>2</y></x>");
    ofd_xml *b = fz_xml_find_down(root, "b");
    kw_xml_set_text(ctx, b, "new");
    // A new sibling takes the prefix of the element it is put next to, so this one is written as
    // ofd:first.
    kw_xml_set_text(ctx, kw_xml_insert_before(ctx, b, "first", nullptr), "1<2");
    kw_xml_insert_after(ctx, b, "last", kw_xml_new_attribute(ctx, "n", "3"));
    ofd_xml *moved = fz_xml_down(other);
    // Detaching takes the element out of the other tree, so that dropping that tree leaves it
    // alone and root owns it from then on.
    kw_xml_detach(ctx, moved);
    kw_xml_attach(ctx, root, moved);
    EXPECT_EQ(written(other), "<x><y>2</y>\n</x>\n");
    kw_drop_xml_tree(ctx, other); // what was moved away lives on
    EXPECT_EQ(written(root),
        "<ofd:a><ofd:first>1&lt;2</ofd:first>\n<ofd:b>new</ofd:b>\n<ofd:last n=\"3\"></ofd:last>\n<y>1</y>\n"
        "</ofd:a>\n");
    EXPECT_EQ(kw_xml_count_children(root), 4);
    // Taking out the first and the last child must mend the links on both sides: b then has no
    // previous sibling, and ofd:last follows it.
    kw_xml_remove(ctx, fz_xml_down(root));
    kw_xml_remove(ctx, moved);
    EXPECT_EQ(fz_xml_down(root), b);
    EXPECT_EQ(fz_xml_prev(b), nullptr);
    EXPECT_TRUE(fz_xml_is_tag(fz_xml_next(b), "last"));
    kw_xml_append_child(ctx, root, "end", nullptr);
    EXPECT_EQ(written(root),
        "<ofd:a><ofd:b>new</ofd:b>\n<ofd:last n=\"3\"></ofd:last>\n<ofd:end></ofd:end>\n</ofd:a>\n");
    kw_drop_xml_tree(ctx, root);
}

TEST_F(Xml, CopiesTakeNewIdsAndTheSourceKeepsItsOwn)
{
    // The text is already in the written form, so the source can be compared with it after the
    // copy was made and changed.
    const std::string text = "<ofd:a ID=\"1\"><ofd:b ID=\"2\">t</ofd:b>\n<v:c id=\"3\"></v:c>\n</ofd:a>\n";
    ofd_xml *source = parse(text), *target = parse("<p><q/></p>");
    int counter = 10;
    // The counter holds the next number to give: 10, 11 and 12 are used and 13 is left. An
    // attribute spelled id is renumbered as well. In the copy the ofd prefix is gone, while v
    // stays.
    ofd_xml *copy = kw_xml_copy_renumbered(ctx, fz_xml_down(target), source, &counter, XML_BEFORE);
    EXPECT_EQ(counter, 13);
    EXPECT_EQ(written(source), text);
    kw_xml_set_text(ctx, fz_xml_find_down(copy, "b"), "changed");
    EXPECT_EQ(written(target),
        "<p><a ID=\"10\"><b ID=\"11\">changed</b>\n<v:c id=\"12\"></v:c>\n</a>\n<q></q>\n</p>\n");
    EXPECT_EQ(kw_xml_find_child_by_attribute(copy, "ID", "11"), kw_xml_find_deep(target, "b", 0));
    kw_drop_xml_tree(ctx, source);
    kw_drop_xml_tree(ctx, target);
}

TEST(Numbers, HaveTheDecimalsTheyNeed)
{
    const TestContext ctx;
    char text[64];
    EXPECT_EQ(kw_snprintf_float(ctx, text, sizeof(text), "%f %f", 210.0, 297.5), 9);
    EXPECT_STREQ(text, "210 297.5");
    kw_snprintf_float(ctx, text, sizeof(text), "%f,%f,%f,%f", 0.1234567, -12.25, 0.29, 1e7);
    EXPECT_STREQ(text, "0.123457,-12.25,0.29,10000000");
    // As with snprintf, the result is the length of the full text, 6, while four bytes hold three
    // digits and the final zero.
    EXPECT_EQ(kw_snprintf_float(ctx, text, 4, "%f", 123456.0), 6);
    EXPECT_STREQ(text, "123");
}
