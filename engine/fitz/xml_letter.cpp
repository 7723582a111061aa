// Whether a part is XML by the letter, so that everybody who reads it reads the same. What the tree of
// xml_parse.cpp forgives, others refuse or take otherwise: a second attribute of one name, values from a
// document type.
#include "engine/fitz/xml.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <vector>

namespace {

using text = std::string_view;

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == '\0'; }

// By the character: whether it ends a name.
const auto endsName = [] {
    std::array<bool, 256> ends = {};
    for (const unsigned char c : { ' ', '\t', '\r', '\n', '\0', '=', '/', '>', '<' })
        ends[c] = true;
    return ends;
}();

class Letter {
public:
    Letter(text part, text own, int (*kindOf)(text name))
        : at(part.data())
        , end(at + part.size())
        , own(own)
        , kindOf(kindOf)
        , hasEntities(memchr(part.data(), '&', part.size()))
    {
    }

    int run()
    {
        at += text(at, size_t(end - at)).substr(0, 3) == "\xef\xbb\xbf" ? 3 : 0;
        const char *mark = find('<');
        while (mark) {
            if (!isProperText({ at, size_t(mark - at) }))
                return unread;
            at = mark + 1;
            const char next = at < end ? *at : 0;
            const bool isTag = next != '?' && next != '!';
            mark = isTag ? find('<') : nullptr;
            if (!(next == '?'         ? pass("?>")
                        : next == '!' ? passMarked()
                        : next == '/' ? endTag()
                                      : startTag())
                || (mark && at > mark)) // no value has one (XML 1.0, 3.1)
                return unread;
            mark = isTag ? mark : find('<');
        }
        if (!open.empty() || !hasRoot || !isProperText({ at, size_t(end - at) }))
            return unread;
        return hasOwn ? found : found & ~(XML_FOREIGN | XML_UNKNOWN); // else nothing at all is its own
    }

private:
    static const int unread = XML_IMPROPER | XML_HAS_ANY;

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

    // Comments and plain text. A document type puts in values and texts that the part's own bytes lack
    // (XML 1.0, 2.8); GB/T 33190 has none.
    bool passMarked()
    {
        const text rest(at, size_t(end - at));
        if (rest.substr(0, 3) == "!--")
            return at += 3, pass("-->");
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
            const text name = words.substr(mark + 1, 6);
            const auto is = [&](text entity) { return name.substr(0, entity.size()) == entity; };
            if (!is("#") && !is("lt;") && !is("gt;") && !is("amp;") && !is("quot;") && !is("apos;"))
                return false;
        }
        return true;
    }

    bool endTag()
    {
        const text name = open.empty() ? text() : open.back();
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
    void forget() { std::fill(std::begin(judged), std::end(judged), text()); }

    void passBlanks()
    {
        while (at < end && isBlank(*at))
            ++at;
    }

    text readName()
    {
        const char *const from = at;
        while (at < end && !endsName[(unsigned char)*at])
            ++at;
        return { from, size_t(at - from) };
    }

    bool startTag()
    {
        const text name = readName();
        if (name.empty() || (open.empty() && hasRoot))
            return false;
        hasRoot = true;
        open.push_back(name);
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
        attributes.push_back(name);
        const uint64_t trait = uint64_t(1) << ((name.size() * 7 + (unsigned char)name[0]) % 64);
        mayRepeat = mayRepeat || traits & trait;
        traits |= trait;
        if (name.substr(0, 5) == "xmlns" && (name.size() == 5 || name[5] == ':')) {
            const bool isOwn = value.substr(0, own.size()) == own;
            hasOwn = hasOwn || isOwn;
            bindings.push_back({ name.substr(std::min<size_t>(name.size(), 6)), isOwn, open.size() });
            forget();
        }
        return true;
    }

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
        text &known = judged[(name.size() * 31 + (unsigned char)name.back() * 7
                                 + (unsigned char)name[name.size() / 2])
            % std::size(judged)];
        if (known == name)
            return;
        known = name;
        const size_t colon = name.find(':');
        const text prefix = name.substr(0, colon == text::npos ? 0 : colon),
                   local = name.substr(colon == text::npos ? 0 : colon + 1);
        const auto binding = std::find_if(
            bindings.rbegin(), bindings.rend(), [&](const Binding &one) { return one.prefix == prefix; });
        const bool isOwn = binding != bindings.rend() && binding->own;
        const int kind = kindOf(local);
        found |= kind & XML_HAS_ANY;
        found |= isOwn && !kind ? XML_UNKNOWN : !isOwn && kind & XML_SHOWS ? XML_FOREIGN : 0;
    }

    const char *at, *const end;
    const text own;
    int (*const kindOf)(text name);
    const bool hasEntities;
    std::vector<text> open;
    std::vector<Binding> bindings;
    std::vector<text> attributes; // of the element that is being read
    uint64_t traits = 0;
    bool mayRepeat = false;
    text judged[64];
    bool hasRoot = false, hasOwn = false;
    int found = 0;
};

} // namespace

int kw_xml_by_the_letter(
    const unsigned char *data, size_t length, std::string_view own, int (*kindOf)(std::string_view name))
{
    std::string converted;
    if (!kw_xml_says_its_encoding(data, length, &converted))
        return XML_IMPROPER | XML_HAS_ANY;
    const std::string_view part = converted.empty()
        ? std::string_view(reinterpret_cast<const char *>(data), length)
        : converted;
    return Letter(part, own, kindOf).run();
}
