// What XML allows (XML 1.0, 2.2 and 2.3): who writes something else makes the whole part unreadable for
// others.
#ifndef ENGINE_FITZ_XML_CHARACTERS_H
#define ENGINE_FITZ_XML_CHARACTERS_H

#include <algorithm>
#include <cstddef>

struct kw_character_range {
    int first, last;
};

template <size_t Count> bool kw_is_among(int character, const kw_character_range (&ranges)[Count])
{
    return std::any_of(ranges, ranges + Count, [character](const kw_character_range &range) {
        return character >= range.first && character <= range.last;
    });
}

// In text. The control characters from U+007F on are allowed, but nobody means them.
inline bool kw_xml_allows(int character)
{
    const kw_character_range text[] = { { '\t', '\n' }, { '\r', '\r' }, { ' ', '~' }, { 0xa0, 0xd7ff },
        { 0xe000, 0xfffd }, { 0x10000, 0x10ffff } };
    return kw_is_among(character, text);
}

// In the name of an element, or as its first character.
inline bool kw_xml_allows_in_name(int character, bool first)
{
    const kw_character_range letters[] = { { 'A', 'Z' }, { '_', '_' }, { 'a', 'z' }, { 0xc0, 0xd6 },
        { 0xd8, 0xf6 }, { 0xf8, 0x2ff }, { 0x370, 0x37d }, { 0x37f, 0x1fff }, { 0x200c, 0x200d },
        { 0x2070, 0x218f }, { 0x2c00, 0x2fef }, { 0x3001, 0xd7ff }, { 0xf900, 0xfdcf }, { 0xfdf0, 0xfffd },
        { 0x10000, 0xeffff } };
    const kw_character_range others[] = { { '-', '.' }, { '0', '9' }, { 0xb7, 0xb7 }, { 0x300, 0x36f },
        { 0x203f, 0x2040 } };
    return kw_is_among(character, letters) || (!first && kw_is_among(character, others));
}

#endif
