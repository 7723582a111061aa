// Picking and sorting pages.
#ifndef ENGINE_CONVERT_CHOOSE_PAGES_H
#define ENGINE_CONVERT_CHOOSE_PAGES_H

#include "engine/fitz/progress.h"

#include <algorithm>
#include <vector>

// Deletes all pages but these (from 1) and puts them into this order, with remove(page) and move(from, to);
// 0 or the code of the first step that fails, `stopped` when the user wants no more.
template <class Remove, class Move>
int kw_keep_pages(
    const std::vector<int> &pages, int count, int stopped, const Remove &remove, const Move &move)
{
    std::vector<int> left = pages; // as they stand
    std::sort(left.begin(), left.end());
    left.erase(std::unique(left.begin(), left.end()), left.end());
    for (int number = count; number > 0; --number) {
        if (!kw_may_go_on(0, 0))
            return stopped;
        if (std::binary_search(left.begin(), left.end(), number))
            continue;
        if (const int code = remove(number))
            return code;
    }
    auto place = left.begin();
    for (int page : pages) {
        const auto now = std::find(place, left.end(), page);
        if (now == left.end()) // named twice
            continue;
        if (now != place) {
            if (const int code = move(int(now - left.begin()) + 1, int(place - left.begin()) + 1))
                return code;
            std::rotate(place, now, now + 1);
        }
        ++place;
    }
    return 0;
}

#endif
