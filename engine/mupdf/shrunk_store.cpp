/*
 * Brings MuPDF's store down to a share of its present size in one pass. Under the allocation lock
 * it lists the items that nobody else holds and unlinks as many as the goal needs. Only after
 * unlocking does it drop their values and keys. The structs must match the library's layout, since
 * its pointer is cast to them.
 */
#include "engine/mupdf/shrunk_store.h"

#include <algorithm>
#include <vector>

namespace {

struct Item { // these two as store.c of MuPDF 1.21.1 has them
    void *key;
    fz_storable *value;
    size_t size;
    Item *next, *previous;
    fz_store *store;
    const fz_store_type *type;
};

struct Store {
    int refs;
    Item *head, *tail; // used last, and first
    fz_hash_table *hash;
    size_t max, size;
};

void takeOut(fz_context *ctx, Store *store, Item *item)
{
    (item->next ? item->next->previous : store->tail) = item->previous;
    (item->previous ? item->previous->next : store->head) = item->next;
    store->size -= item->size;
    fz_store_hash hash = {};
    hash.drop = item->value->drop;
    if (item->type->make_hash_key && item->type->make_hash_key(ctx, &hash, item->key))
        fz_hash_remove(ctx, store->hash, &hash);
    item->value->refs = 0;
}

} // namespace

void kw_shrink_store(fz_context *ctx, unsigned percent)
{
    Store *const store = reinterpret_cast<Store *>(ctx->store);
    std::vector<Item *> unused;
    ctx->locks.lock(ctx->locks.user, FZ_LOCK_ALLOC);
    for (Item *item = store->tail; item; item = item->previous)
        if (item->value->refs == 1) // the store's own
            unused.push_back(item);
    // The largest go first, so that few have to; among equals the one used longest ago stays in
    // front.
    std::stable_sort(unused.begin(), unused.end(), [](Item *a, Item *b) { return a->size > b->size; });
    // Dividing first keeps the product small: 1000 bytes at 50 percent give 10 * 50 = 500.
    const size_t goal = store->size / 100 * percent;
    size_t count = 0;
    while (count < unused.size() && store->size > goal)
        takeOut(ctx, store, unused[count++]);
    // fz_free takes this same lock, so the dropping has to wait until here.
    ctx->locks.unlock(ctx->locks.user, FZ_LOCK_ALLOC);

    fz_defer_reap_start(ctx); // what goes may have been the key of something else
    for (size_t i = 0; i < count; ++i) {
        unused[i]->value->drop(ctx, unused[i]->value);
        unused[i]->type->drop_key(ctx, unused[i]->key);
        fz_free(ctx, unused[i]);
    }
    fz_defer_reap_end(ctx);
}
