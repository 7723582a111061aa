// What a document lacks of what it was written with: kw_found::rule says what, `where` on which page or in
// which part, and `code` is one of these.
#ifndef ENGINE_RECORDS_DAMAGE_H
#define ENGINE_RECORDS_DAMAGE_H

#include "engine/records/findings.h"

enum kw_damage {
    KW_PAGES_LACK, // pages are not, or may not be, what they were: nobody may seal them
    KW_SEEN_LACK,  // the same, but only who has drawn them knows
    KW_REST_LACKS, // only what stands beside them
};
// How much is read to find it.
enum kw_damage_search {
    KW_AT_HAND, // next to nothing
    KW_STORED,  // what a check of signatures reads anyway
    KW_ALL,
};

inline std::string kw_page_name(int number) { return "第" + std::to_string(number) + "页"; }

#endif
