/*
 * Checks that loading the operation table twice gives one table without empty entries, and that
 * shared work hands an exception from either part to the caller.
 */
#include "engine/fitz/share_work.h"
#include "engine/table/kwpw_ops.h"

#include <stdexcept>

#include <gtest/gtest.h>

TEST(Table, IsOneForTheProcessAndFull)
{
    kwpw_ops *first = nullptr, *second = nullptr;
    EXPECT_EQ(kwpw_load(&first), 0);
    EXPECT_EQ(kwpw_load(&second), 0);
    EXPECT_EQ(first, second);
    // The struct is read as a row of pointers, so an empty entry is reported by its number.
    const auto slots = reinterpret_cast<void *const *>(first);
    for (size_t slot = 0; slot < sizeof *first / sizeof *slots; ++slot)
        EXPECT_NE(slots[slot], nullptr) << slot;
    EXPECT_EQ(first->gap_52(), KWPW_OK);
    EXPECT_EQ(first->gap_221(), KWPW_NOT_PROVIDED);
    EXPECT_EQ(kwpw_unload(), 0);
}

TEST(Table, HelpersHandBackWhatTheyThrow)
{
    const auto work = [] {};
    const auto fail = [] { throw std::out_of_range("broken"); };
    EXPECT_THROW(kw_share_work(2, fail, work), std::out_of_range);
    EXPECT_THROW(kw_share_work(2, work, fail), std::out_of_range);
}
