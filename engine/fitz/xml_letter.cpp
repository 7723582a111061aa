// Whether a part is XML by the letter, so that everybody who reads it reads the same. What the tree of
// xml_parse.cpp forgives, others refuse or take otherwise: a second attribute of one name, values from a
// document type. libxml2 is strict about that.
#include "engine/fitz/xml.h"

#include <algorithm>
#include <vector>

#include <libxml/SAX2.h>
#include <libxml/parser.h>

namespace {

using text = std::string_view;

const size_t deepest = 250; // elements within each other; the tree has a few more

text textOf(const xmlChar *from) { return from ? reinterpret_cast<const char *>(from) : text(); }

struct Letter {
    const text own;
    const kw_xml_schema &schema;
    struct Element {
        text name;
        int type;
        uint64_t seen;   // below it, of those that stand there once
        bool holds_text; // which others read on behind an element, or up to that
    };
    xmlParserCtxtPtr parser = nullptr;
    std::vector<Element> open = {};
    std::string words = {}; // since the latest tag
    size_t cut = 0, pieces = 0; // where the latest piece of them begins, and how many say something
    kw_xml_values values = {};
    text ownNamespace = {}; // one for the part: who knows one edition of the standard passes over the others
    bool isProper = true, hasRoot = false;
    int found = 0;

    static Letter &of(void *letter) { return *static_cast<Letter *>(letter); }
    void add(const xmlChar *some, int length)
    {
        words.append(reinterpret_cast<const char *>(some), size_t(length));
    }

    int run(text part)
    {
        while (!part.empty() && !part.back()) // some programs write the end of their string, too
            part.remove_suffix(1);
        xmlSAXHandler handler = {};
        handler.initialized = XML_SAX2_MAGIC;
        handler.internalSubset = [](void *letter, auto...) { of(letter).fail(); };
        handler.serror = [](void *letter, xmlErrorPtr error) { of(letter).judge(*error); };
        handler.characters = [](void *letter, const xmlChar *some, int length) {
            of(letter).add(some, length);
        };
        handler.comment = [](void *letter, const xmlChar *) { of(letter).split(); };
        handler.cdataBlock = [](void *letter, const xmlChar *some, int length) {
            of(letter).split();
            of(letter).add(some, length);
            of(letter).split();
        };
        handler.startElementNs = [](void *letter, const xmlChar *name, const xmlChar *, const xmlChar *uri,
                                     int bindings, const xmlChar **bound, int attributes, int,
                                     const xmlChar **all) {
            of(letter).begin(textOf(name), textOf(uri), bindings, bound, attributes, all);
        };
        handler.endElementNs = [](void *letter, auto...) { of(letter).end(); };
        static const bool ready = (xmlInitParser(), true); // before several threads are there
        parser = ready ? xmlNewParserCtxt() : nullptr;
        if (!parser)
            return unread;
        *parser->sax = handler;
        parser->userData = this;
        xmlCtxtReadMemory(parser, part.data(), int(part.size()), nullptr, nullptr,
            XML_PARSE_NONET | XML_PARSE_RECOVER | XML_PARSE_IGNORE_ENC | XML_PARSE_HUGE);
        xmlFreeParserCtxt(parser);
        if (!isProper || !hasRoot)
            return unread;
        return ownNamespace.empty() ? found & ~(XML_FOREIGN | XML_UNKNOWN) : found; // else all belongs to it
    }

    static const int unread = XML_IMPROPER | XML_HAS_ANY;
    void fail()
    {
        isProper = false;
        xmlStopParser(parser);
    }

    // Halves of a character are none, but some programs write rare names so ("&#xd842;"), and nobody takes
    // them for anything else. Whom an element belongs to is judged below.
    void judge(const xmlError &error)
    {
        const bool isHalf = error.code == XML_ERR_INVALID_CHAR && error.int1 >= 0xd800 && error.int1 < 0xe000;
        if (error.level != XML_ERR_WARNING && error.domain != XML_FROM_NAMESPACE && !isHalf)
            fail();
    }

    void split() // some programs take the first piece of a text for all of it
    {
        pieces += words.find_first_not_of(" \t\r\n", cut) != words.npos;
        cut = words.size();
    }
    void checkWords()
    {
        split();
        if (!open.empty()
            && ((pieces > 1 && open.back().holds_text)
                || !schema.has_values(open.back().name, { { open.back().name, words } })))
            found |= XML_MISWRITTEN;
        words.clear();
        cut = pieces = 0;
    }

    void begin(text name, text uri, int bindings, const xmlChar **bound, int attributes, const xmlChar **all)
    {
        checkWords();
        for (int i = 0; i < bindings && ownNamespace.empty(); ++i)
            if (const text binding = textOf(bound[2 * i + 1]); binding.substr(0, own.size()) == own)
                ownNamespace = binding;
        values.clear();
        for (int i = 0; i < attributes; ++i, all += 5) // with prefix, namespace, and the ends of its value
            if (!all[1])
                values.push_back(
                    { textOf(all[0]), { reinterpret_cast<const char *>(all[3]), size_t(all[4] - all[3]) } });
        found |= schema.has_values(name, values) ? 0 : XML_MISWRITTEN;

        Element *const parent = open.empty() ? nullptr : &open.back();
        const kw_xml_place place = schema.place(parent ? parent->type : -1, name);
        const bool isOwn = ownNamespace.empty() || uri == ownNamespace, shows = place.kind & XML_SHOWS;
        const uint64_t once = parent && isOwn && place.once ? uint64_t(1) << place.once : 0;
        found |= place.kind & XML_HAS_ANY;
        found |= isOwn && !place.kind                                   ? XML_UNKNOWN
            : !isOwn && shows                                           ? XML_FOREIGN
            : (parent && parent->holds_text) || (shows && (!place.fits || (parent && parent->seen & once)))
            ? XML_MISPLACED
                                                                        : 0;
        if (parent)
            parent->seen |= once;
        open.push_back({ name, place.type, 0, isOwn && shows && !place.type });
        hasRoot = true;
        if (open.size() > deepest)
            fail();
    }

    void end()
    {
        checkWords();
        open.resize(std::max<size_t>(open.size(), 1) - 1);
    }
};

} // namespace

int kw_xml_by_the_letter(
    const unsigned char *data, size_t length, std::string_view own, const kw_xml_schema &schema)
{
    std::string converted;
    // What nobody reads here others may show.
    if (kw_is_xml_too_large(data, length) || !kw_xml_says_its_encoding(data, length, &converted))
        return XML_IMPROPER | XML_HAS_ANY;
    return Letter{ own, schema }.run(
        converted.empty() ? text(reinterpret_cast<const char *>(data), length) : text(converted));
}
