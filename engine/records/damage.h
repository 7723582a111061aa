// What a document lacks of what it was written with.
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

struct kw_loss {
    kw_damage kind;
    std::string rule;  // what is wrong, in words for the user
    std::string where; // page or part
};
using kw_losses = std::vector<kw_loss>;

#endif
