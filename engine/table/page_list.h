// The one syntax in which callers name pages.
#ifndef ENGINE_TABLE_PAGE_LIST_H
#define ENGINE_TABLE_PAGE_LIST_H

#include <vector>

// Page numbers from 1 in the order named. Null, "", "all" or a text beginning with "*" is every page; "odd",
// "even"; else numbers and ranges such as "1,3,5-8" between "," or ";", "N" for the last page. A range may
// run backwards. What lies beyond the last page, or is no number, is skipped.
std::vector<int> kwpw_parse_pages(const char *pages, int page_count);

#endif
