// Places that no page needs, as 1234567890.5. Numbers are held with 24 binary digits here: what is drawn from
// such a place would stand a little elsewhere at each zoom, and elsewhere again for others.
#ifndef ENGINE_FITZ_FAR_PLACES_H
#define ENGINE_FITZ_FAR_PLACES_H

#include <string_view>

// Whether so many digits stand in a row, with those that the text before ended with: soon known, and nearly
// never so.
bool kw_may_name_far_places(std::string_view text, size_t *ending);

// What a drawing of a PDF document has read so far. Texts, names and the data of images name no places.
class kw_far_places {
public:
    // Whether one stands in there, or in what was read before.
    bool read(std::string_view drawing);

private:
    enum { PLAIN, NUMBER, WORD, TEXT, DIGITS, REMARK, IMAGE } state = PLAIN;
    int digits = 0, depth = 0;          // of the number, before its point; brackets that are open in the text
    char latest[3] = { ' ', ' ', ' ' }; // bytes
    bool found = false;
};

// Of a part of a package.
bool kw_xml_names_far_places(std::string_view part);

#endif
