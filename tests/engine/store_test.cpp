/*
 * Checks what MuPDF's store gives up when it is shrunk and what it keeps when allocations fail
 * after a time limit. Things count themselves up when made and down when freed, so a test reads
 * from its counters how many are alive. A thing whose maker has dropped it after storing lives by
 * the store's reference alone.
 */
#include "engine/mupdf/shrunk_store.h"
#include "engine/mupdf/time_limit.h"
#include "tests/engine/table_test.h"

namespace {

struct Thing {
    // Must be the first member: drop casts its pointer back to the Thing.
    fz_storable storable;
    int *left;
};

void drop(fz_context *ctx, fz_storable *thing)
{
    --*reinterpret_cast<Thing *>(thing)->left;
    fz_free(ctx, thing);
}

Thing *newThing(fz_context *ctx, int *left)
{
    Thing *thing = static_cast<Thing *>(fz_calloc(ctx, 1, sizeof(Thing)));
    FZ_INIT_STORABLE(thing, 1, drop);
    thing->left = left;
    ++*left;
    return thing;
}

fz_store_type typeOfThings()
{
    fz_store_type type = {};
    type.name = "thing";
    type.keep_key = [](fz_context *, void *key) { return key; };
    type.drop_key = [](fz_context *, void *) {};
    return type;
}

} // namespace

// Maps have that many patterns.
TEST(Store, LosesWhatIsLargeAndUnused)
{
    const TestContext ctx;
    const fz_store_type type = typeOfThings();
    int small = 0, large = 0, used = 0;
    Thing *const held = newThing(ctx, &used);
    fz_store_item(ctx, nullptr, held, 5000, &type);
    for (int i = 0; i < 100000; ++i) {
        Thing *const thing = newThing(ctx, i % 2 ? &small : &large);
        fz_store_item(ctx, nullptr, thing, i % 2 ? 10 : 90, &type);
        fz_drop_storable(ctx, &thing->storable);
    }
    // The 50 000 small things weigh 500 000, about a tenth of all that is stored. The held one
    // takes 5000 of that, so a few hundred small ones may go.
    kw_shrink_store(ctx, 10);
    EXPECT_EQ(large, 0);
    EXPECT_GT(small, 49000);
    kw_shrink_store(ctx, 0);
    EXPECT_EQ(small, 0);
    EXPECT_EQ(used, 1);
    fz_drop_storable(ctx, &held->storable);
}

TEST(Store, KeepsEverythingWhenAPageIsBrokenOff)
{
    fz_context *const ctx = fz_new_context(&kwpw_allocator, nullptr, FZ_STORE_DEFAULT);
    const fz_store_type type = typeOfThings();
    int left = 0;
    Thing *const thing = newThing(ctx, &left);
    fz_store_item(ctx, nullptr, thing, 10, &type);
    fz_drop_storable(ctx, &thing->storable);
    fz_cookie cookie = {};
    // The limit is over before it begins.
    kwpw_begin_time_limit(&cookie, -1);
    void *memory = &cookie;
    for (int i = 0; memory && i < 1000; ++i) { // the clock is not read each time
        // MuPDF answers a failed allocation by clearing out the store; here the thing has to stay.
        memory = fz_malloc_no_throw(ctx, 10);
        fz_free(ctx, memory);
    }
    EXPECT_TRUE(kwpw_end_time_limit());
    EXPECT_FALSE(memory);
    EXPECT_EQ(left, 1);
    fz_drop_context(ctx);
    EXPECT_EQ(left, 0);
}
