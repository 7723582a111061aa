#include "engine/table/kwpw_ops.h"

#include <gtest/gtest.h>

TEST(Table, IsOneForTheProcessAndFull)
{
    kwpw_ops *first = nullptr, *second = nullptr;
    EXPECT_EQ(kwpw_load(&first), 0);
    EXPECT_EQ(kwpw_load(&second), 0);
    EXPECT_EQ(first, second);
    const auto slots = reinterpret_cast<void *const *>(first);
    for (int slot = 0; slot < 621; ++slot)
        EXPECT_NE(slots[slot], nullptr) << slot;
    EXPECT_EQ(first->gap_52(), KWPW_OK);
    EXPECT_EQ(first->gap_221(), KWPW_NOT_PROVIDED);
    EXPECT_EQ(kwpw_unload(), 0);
}
