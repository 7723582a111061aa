// Places that no page needs, as 1234567890.5. Numbers are held with 24 binary digits here: what is drawn from
// such a place would stand a little elsewhere at each zoom, and elsewhere again for others.
#ifndef ENGINE_FITZ_FAR_PLACES_H
#define ENGINE_FITZ_FAR_PLACES_H

#include <string_view>

// Of a drawing of a PDF document. Its texts, its names and the data of its images name no places.
bool kw_pdf_names_far_places(std::string_view drawing);

// Of a part of a package.
bool kw_xml_names_far_places(std::string_view part);

#endif
