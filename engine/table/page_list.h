// The one syntax in which callers name pages, for every format and on both sides of the table.
#ifndef ENGINE_TABLE_PAGE_LIST_H
#define ENGINE_TABLE_PAGE_LIST_H

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

// Reads a page number at the place and steps over it; 0 when there is none.
inline int kwpw_read_page(const char **at, int page_count)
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
    return int(std::min(page, long(page_count) + 1));
}

// As input methods for Chinese write numbers, commas and dashes.
inline std::string kwpw_plain_pages(std::string list)
{
    static const struct {
        const char *typed, *plain;
    } signs[] = { { "，", "," }, { "、", "," }, { "；", "," }, { "－", "-" }, { "—", "-" }, { "–", "-" },
        { "～", "-" }, { "~", "-" }, { "０", "0" }, { "１", "1" }, { "２", "2" }, { "３", "3" },
        { "４", "4" }, { "５", "5" }, { "６", "6" }, { "７", "7" }, { "８", "8" }, { "９", "9" } };
    for (const auto &sign : signs)
        for (size_t at = list.find(sign.typed); at != list.npos; at = list.find(sign.typed, at))
            list.replace(at, strlen(sign.typed), sign.plain);
    for (size_t at = list.find("--"); at != list.npos; at = list.find("--", at)) // "——" is one sign
        list.erase(at, 1);
    return list;
}

// Page numbers from 1 in the order named. Null, "", "all" or a text beginning with "*" is every page; "odd",
// "even"; else numbers and ranges such as "1,3,5-8" between "," or ";", as in Chinese texts, too, "N" for the
// last page. A range may run backwards, but for `upwards`. What lies beyond the last page, or is no number or
// range, is skipped.
inline std::vector<int> kwpw_parse_pages(const char *pages, int page_count, bool upwards = false)
{
    std::vector<int> found;
    const bool odd = pages && !strcmp(pages, "odd"), even = pages && !strcmp(pages, "even");
    if (!pages || !*pages || *pages == '*' || !strcmp(pages, "all") || odd || even) {
        for (int page = 1 + even; page <= page_count; page += 1 + (odd || even))
            found.push_back(page);
        return found;
    }
    if (strstr(pages, "all") || strstr(pages, "odd") || strstr(pages, "even"))
        return found; // a word stands alone
    const std::string list = kwpw_plain_pages(pages);
    for (const char *at = list.c_str(); at; at = strpbrk(at, ",;") ? strpbrk(at, ",;") + 1 : nullptr) {
        int first = kwpw_read_page(&at, page_count);
        while (*at == ' ')
            ++at;
        int last = *at == '-' ? kwpw_read_page(&++at, page_count) : first;
        while (*at == ' ')
            ++at;
        if (first < 1 || last < 1 || (*at && *at != ',' && *at != ';'))
            continue;
        if (upwards && first > last)
            std::swap(first, last);
        for (int page = first;; page += first < last ? 1 : -1) {
            if (page <= page_count)
                found.push_back(page);
            if (page == last)
                break;
        }
    }
    return found;
}

#endif
