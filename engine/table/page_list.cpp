/*
 * Turns a text that names pages into a list of page numbers. Null, empty and whole-document words
 * are answered at once; other text is walked piece by piece between commas and semicolons, with
 * readPage moving the place past each number.
 */
#include "engine/table/page_list.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// Reads a page number at the place and steps over it; 0 when there is none.
static int readPage(const char **at, int page_count)
{
    while (**at == ' ')
        ++*at;
    if (**at == 'N' || **at == 'n') {
        ++*at;
        return page_count;
    }
    if (**at < '0' || **at > '9')
        return 0;
    char *end;
    const long page = strtol(*at, &end, 10);
    *at = end;
    // A number past the end becomes page_count + 1, so with 10 pages "5-9999" counts from 5 to 11
    // and keeps 5 to 10.
    return int(std::min(page, long(page_count) + 1));
}

std::vector<int> kwpw_parse_pages(const char *pages, int page_count)
{
    std::vector<int> found;
    const bool odd = pages && !strcmp(pages, "odd"), even = pages && !strcmp(pages, "even");
    if (!pages || !*pages || *pages == '*' || !strcmp(pages, "all") || odd || even) {
        // The bools count as 1: "even" gives 2, 4, 6 and "odd" 1, 3, 5.
        for (int page = 1 + even; page <= page_count; page += 1 + (odd || even))
            found.push_back(page);
        return found;
    }
    for (const char *at = pages; at; at = strpbrk(at, ",;") ? strpbrk(at, ",;") + 1 : nullptr) {
        const int first = readPage(&at, page_count);
        while (*at == ' ')
            ++at;
        const int last = *at == '-' ? readPage(&++at, page_count) : first;
        if (first < 1 || last < 1)
            continue;
        for (int page = first;; page += first < last ? 1 : -1) {
            if (page <= page_count)
                found.push_back(page);
            if (page == last)
                break;
        }
    }
    return found;
}
