// Whether a part is XML by the letter, so that everybody who reads it reads the same. What the tree of
// xml_parse.cpp forgives, others refuse or take otherwise: a second attribute of one name, values from a
// document type.
#include "engine/fitz/xml.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

using text = std::string_view;

const size_t deepest = 250; // elements within each other; the tree has a few more

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

// By the character: whether a name (2.3) has it.
const auto isOfNames = [] {
    std::array<bool, 256> is = {};
    for (int c = 0; c < 256; ++c)
        is[size_t(c)] = c >= 0x80 || isalnum(c) || c == ':' || c == '_' || c == '-' || c == '.';
    return is;
}();

// 2.2
bool hasControls(text part)
{
    unsigned any = 0;
    for (const unsigned char c : part)
        any |= unsigned(c < 0x20) & unsigned(c != '\t') & unsigned(c != '\n') & unsigned(c != '\r');
    return any;
}

// "#20013;", "#x4e2d;" (4.1). Halves of a character are none, but some programs write rare names so, and
// nobody takes them for anything else.
bool isCharacter(text reference)
{
    const bool hex = reference.substr(1, 1) == "x";
    const size_t from = hex ? 2 : 1;
    const size_t end = reference.find_first_not_of(hex ? "0123456789abcdefABCDEF" : "0123456789", from);
    if (end == text::npos || end == from || end - from > 8 || reference[end] != ';')
        return false;
    const unsigned long code = strtoul(
        std::string(reference.substr(from, end - from)).c_str(), nullptr, hex ? 16 : 10);
    return code == '\t' || code == '\n' || code == '\r' || (code >= 0x20 && code <= 0x10ffff);
}

class Letter {
public:
    Letter(text part, text own, const kw_xml_schema &schema)
        : at(part.data())
        , end(at + part.size())
        , own(own)
        , schema(schema)
        , hasEntities(memchr(part.data(), '&', part.size()))
    {
    }

    int run()
    {
        while (end > at && !end[-1]) // some programs write the end of their string, too
            --end;
        if (hasControls({ at, size_t(end - at) }))
            return unread;
        at += text(at, size_t(end - at)).substr(0, 3) == "\xef\xbb\xbf" ? 3 : 0;
        const char *mark = find('<');
        while (mark) {
            const text words(at, size_t(mark - at));
            if (!isProperText(words))
                return unread;
            if (!open.empty())
                check(open.back().local, words);
            at = mark + 1;
            const char next = at < end ? *at : 0;
            const bool isTag = next != '?' && next != '!';
            mark = isTag ? find('<') : nullptr;
            if (!(next == '?'         ? passInstruction()
                        : next == '!' ? passMarked()
                        : next == '/' ? endTag()
                                      : startTag())
                || (mark && at > mark)) // no value has one (XML 1.0, 3.1)
                return unread;
            mark = isTag ? mark : find('<');
        }
        if (!open.empty() || !hasRoot || !isProperText({ at, size_t(end - at) }))
            return unread;
        return !ownNamespace.empty() ? found
                                     : found & ~(XML_FOREIGN | XML_UNKNOWN); // else nothing at all is its own
    }

private:
    static const int unread = XML_IMPROPER | XML_HAS_ANY;

    struct Element {
        text name, local = {};
        int type = 0;
        uint64_t seen = 0; // below it, of those that stand there once
    };
    struct Judged {
        text name, local;
        int parent = 0;
        bool own = false;
        kw_xml_place place;
    };
    struct Binding {
        text prefix;
        bool own;
        size_t depth;
    };
    const char *find(char c) const { return static_cast<const char *>(memchr(at, c, size_t(end - at))); }

    bool pass(text mark)
    {
        const size_t found = text(at, size_t(end - at)).find(mark);
        at += found == text::npos ? 0 : found + mark.size();
        return found != text::npos;
    }

    bool passInstruction()
    {
        ++at;
        return !readName().empty() && pass("?>");
    }

    // Comments and plain text. A document type puts in values and texts that the part's own bytes lack
    // (XML 1.0, 2.8); GB/T 33190 has none.
    bool passMarked()
    {
        const text rest(at, size_t(end - at));
        if (rest.substr(0, 3) == "!--")
            return at += 3, pass("--") && at < end && *at++ == '>'; // nor are there two lines within (2.5)
        return rest.substr(0, 8) == "![CDATA[" && !open.empty() && pass("]]>");
    }

    // Beside the root there is none (2.1), and nobody knows other entities than these (4.6).
    bool isProperText(text words) const
    {
        return open.empty() ? std::all_of(words.begin(), words.end(), isBlank) : hasPlainEntities(words);
    }

    bool hasPlainEntities(text words) const
    {
        for (size_t mark = hasEntities ? words.find('&') : text::npos; mark != text::npos;
             mark = words.find('&', mark + 1)) {
            const text name = words.substr(mark + 1, 16);
            const auto is = [&](text entity) { return name.substr(0, entity.size()) == entity; };
            if (is("#") ? !isCharacter(name)
                        : !is("lt;") && !is("gt;") && !is("amp;") && !is("quot;") && !is("apos;"))
                return false;
        }
        return true;
    }

    bool endTag()
    {
        const text name = open.empty() ? text() : open.back().name;
        const char *const close = at + 1 + name.size();
        if (name.empty() || close >= end || text(at + 1, name.size()) != name)
            return false;
        at = close;
        passBlanks();
        leave();
        return at < end && *at++ == '>';
    }

    void leave()
    {
        while (!bindings.empty() && bindings.back().depth == open.size()) {
            bindings.pop_back();
            forget();
        }
        open.pop_back();
    }
    void forget() { std::fill(std::begin(judged), std::end(judged), Judged()); }

    void passBlanks()
    {
        while (at < end && isBlank(*at))
            ++at;
    }

    text readName()
    {
        const char *const from = at;
        while (at < end && isOfNames[(unsigned char)*at])
            ++at;
        const bool begins = at > from && !isdigit((unsigned char)*from) && *from != '-' && *from != '.';
        return { from, begins ? size_t(at - from) : 0 };
    }

    bool startTag()
    {
        const text name = readName();
        if (name.empty() || (open.empty() && hasRoot) || open.size() > deepest)
            return false;
        hasRoot = true;
        open.push_back({ name });
        attributes.clear();
        traits = 0;
        mayRepeat = false;
        for (;;) {
            const char *const before = at;
            passBlanks();
            if (at == end)
                return false;
            if (*at == '>' || *at == '/')
                break;
            if (at == before || !readAttribute())
                return false;
        }
        if (!areDifferent() || bindings.size() > 64) // honest parts have a few
            return false;
        judge(name);
        if (*at == '/') {
            leave();
            ++at;
        }
        return at < end && *at++ == '>';
    }

    bool readAttribute()
    {
        const text name = readName();
        passBlanks();
        if (name.empty() || at == end || *at++ != '=')
            return false;
        passBlanks();
        const char quote = at == end ? 0 : *at++;
        const char *const close = quote == '"' || quote == '\'' ? find(quote) : nullptr;
        if (!close)
            return false;
        const text value(at, size_t(close - at));
        at = close + 1;
        if (!hasPlainEntities(value))
            return false;
        check(name, value);
        attributes.push_back(name);
        const uint64_t trait = uint64_t(1) << ((name.size() * 7 + (unsigned char)name[0]) % 64);
        mayRepeat = mayRepeat || traits & trait;
        traits |= trait;
        if (name.substr(0, 5) == "xmlns" && (name.size() == 5 || name[5] == ':')) {
            if (ownNamespace.empty() && value.substr(0, own.size()) == own)
                ownNamespace = value;
            const bool isOwn = !value.empty() && value == ownNamespace;
            bindings.push_back({ name.substr(std::min<size_t>(name.size(), 6)), isOwn, open.size() });
            forget();
        }
        return true;
    }

    void check(text name, text value) { found |= schema.has_value(name, value) ? 0 : XML_MISWRITTEN; }

    // XML 1.0, 3.1. Most differ by their length or their first letter.
    bool areDifferent()
    {
        if (!mayRepeat)
            return true;
        std::sort(attributes.begin(), attributes.end());
        return std::adjacent_find(attributes.begin(), attributes.end()) == attributes.end();
    }

    // Nearly all elements have one of a few names.
    void judge(text name)
    {
        Element *const parent = open.size() > 1 ? &open[open.size() - 2] : nullptr;
        const int type = parent ? parent->type : -1;
        Judged &known = judged[(name.size() * 31 + (unsigned char)name.back() * 7
                                   + (unsigned char)name[name.size() / 2])
            % std::size(judged)];
        if (known.name != name || known.parent != type)
            known = judgeAnew(name, type);
        open.back().type = known.place.type;
        open.back().local = known.local;
        const uint64_t once = parent && known.own && known.place.once ? uint64_t(1) << known.place.once : 0;
        if (!once)
            return;
        found |= parent->seen & once && known.place.kind & XML_SHOWS ? XML_MISPLACED : 0;
        parent->seen |= once;
    }

    Judged judgeAnew(text name, int parent)
    {
        const size_t colon = name.find(':');
        const text prefix = name.substr(0, colon == text::npos ? 0 : colon),
                   local = name.substr(colon == text::npos ? 0 : colon + 1);
        const auto binding = std::find_if(
            bindings.rbegin(), bindings.rend(), [&](const Binding &one) { return one.prefix == prefix; });
        const bool isPlain = ownNamespace.empty(); // nothing at all has one
        const bool isOwn = isPlain || (binding != bindings.rend() && binding->own);
        const kw_xml_place place = schema.place(parent, local);
        isBare = isBare || isPlain;
        found |= place.kind & XML_HAS_ANY;
        found |= isOwn && !place.kind               ? XML_UNKNOWN
            : !isOwn && place.kind & XML_SHOWS      ? XML_FOREIGN
            : !place.fits && place.kind & XML_SHOWS ? XML_MISPLACED
                                                    : 0;
        return { name, local, parent, isOwn, place };
    }

    const char *at, *end;
    const text own;
    const kw_xml_schema &schema;
    const bool hasEntities;
    std::vector<Element> open;
    std::vector<Binding> bindings;
    std::vector<text> attributes; // of the element that is being read
    uint64_t traits = 0;
    bool mayRepeat = false;
    Judged judged[64];
    bool hasRoot = false, isBare = false;
    text ownNamespace; // one for the part: who knows one edition of the standard passes over the others
    int found = 0;
};

} // namespace

int kw_xml_by_the_letter(
    const unsigned char *data, size_t length, std::string_view own, const kw_xml_schema &schema)
{
    std::string converted;
    // What nobody reads here others may show.
    if (kw_is_xml_too_large(data, length) || !kw_xml_says_its_encoding(data, length, &converted))
        return XML_IMPROPER | XML_HAS_ANY;
    const std::string_view part = converted.empty()
        ? std::string_view(reinterpret_cast<const char *>(data), length)
        : converted;
    return Letter(part, own, schema).run();
}
