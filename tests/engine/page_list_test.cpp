/*
 * Runs one table of page lists through kwpw_parse_pages for a document of five pages and compares
 * the page numbers, in order.
 */
#include "engine/table/page_list.h"

#include <gtest/gtest.h>

TEST(PageList, NamesPagesAsUsersWriteThem)
{
    const std::vector<int> all = { 1, 2, 3, 4, 5 };
    // N is the last page, a range may run downwards and is cut at page 5, and a malformed entry
    // drops out without spoiling its neighbours.
    const struct {
        const char *text;
        std::vector<int> pages;
    } cases[] = {
        { nullptr, all },
        { "", all },
        { "all", all },
        { "*", all },
        { "1-N", all },
        { "odd", { 1, 3, 5 } },
        { "even", { 2, 4 } },
        { "1,3;4-5", { 1, 3, 4, 5 } },
        { " 4 - 2 , 1", { 4, 3, 2, 1 } },
        { "1，3、5；2-4", { 1, 3, 5, 2, 3, 4 } },
        { "2,4——5", { 2, 4, 5 } }, // one key of an input method
        { "N", { 5 } },
        { "4-99999999999999999999", { 4, 5 } },
        { "7,9-12", {} },
        { "0,x,-3,2-,1-2-3,4x,,5", { 5 } },
    };
    for (const auto &one : cases)
        EXPECT_EQ(kwpw_parse_pages(one.text, 5), one.pages) << (one.text ? one.text : "null");
}
