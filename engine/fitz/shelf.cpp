/*
 * Lays finished bytes into one private file and hands them out as buffers that point into its
 * mapped memory. The file grows board by board: each is reserved on the disk, mapped for reading
 * and filled from its start through the descriptor. The mappings never move, so buffers stay valid
 * until the shelf is dropped. While the result is written, an output in between passes it on and
 * gives mapped pages back at intervals.
 */
#include "engine/fitz/shelf.h"

#include "engine/fitz/steady_file.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

namespace {

const size_t boardSize = 100 << 20;
const size_t readAtOnce = 8 << 20;

// A part of the file, as it is seen in memory.
struct shelf_board {
    unsigned char *data;
    size_t size, used;
};

struct shelf_output {
    kw_shelf *shelf;
    fz_output *out;
    size_t written; // since the memory was last given back
};

} // namespace

struct kw_shelf {
    int file = -1;
    off_t size = 0;
    std::vector<shelf_board> boards;
};

namespace {

// The disk has all of its room from the start: reading it later cannot fail for want of some.
bool addBoard(kw_shelf *shelf, size_t size)
{
    if (shelf->file < 0)
        shelf->file = kw_new_private_file(int64_t(size));
    if (shelf->file < 0 || posix_fallocate(shelf->file, shelf->size, off_t(size)) != 0)
        return false;
    // When this fails, `size` hasn't grown, so the next try takes the same place.
    void *const data = mmap(nullptr, size, PROT_READ, MAP_SHARED, shelf->file, shelf->size);
    if (data == MAP_FAILED)
        return false;
    shelf->boards.push_back({ static_cast<unsigned char *>(data), size, 0 });
    shelf->size += off_t(size);
    return true;
}

void passOn(fz_context *ctx, void *state, const void *data, size_t length)
{
    const auto output = static_cast<shelf_output *>(state);
    fz_write_data(ctx, output->out, data, length);
    output->written += length;
    if (output->written < readAtOnce)
        return;
    output->written = 0;
    // The pages only leave the memory of this process; a later read fetches them from the file
    // again.
    for (const shelf_board &board : output->shelf->boards)
        madvise(board.data, board.size, MADV_DONTNEED);
}

int64_t tell(fz_context *ctx, void *state)
{
    return fz_tell_output(ctx, static_cast<shelf_output *>(state)->out);
}

} // namespace

kw_shelf *kw_new_shelf() { return new kw_shelf; }

void kw_drop_shelf(kw_shelf *shelf)
{
    if (!shelf)
        return;
    for (const shelf_board &board : shelf->boards)
        munmap(board.data, board.size);
    if (shelf->file >= 0)
        kw_close_unnamed(shelf->file);
    delete shelf;
}

fz_buffer *kw_lay_on_shelf(fz_context *ctx, kw_shelf *shelf, const fz_buffer *bytes)
{
    const size_t page = size_t(sysconf(_SC_PAGESIZE));
    // What is left of a board that is too small stays unused. Sizes are whole pages, as the next
    // mapping must begin on one: with pages of 4096, 104857601 bytes get 104861696.
    if (shelf->boards.empty() || shelf->boards.back().size - shelf->boards.back().used < bytes->len)
        if (!addBoard(shelf, std::max(boardSize, (bytes->len + page - 1) / page * page)))
            return nullptr;
    shelf_board *const board = &shelf->boards.back();
    // The last board ends at `size`: with two of 100 MiB and 10 used in the second, 200 - 90 =
    // 110.
    const off_t offset = shelf->size - off_t(board->size - board->used);
    if (lseek(shelf->file, offset, SEEK_SET) < 0 || !kw_write_bytes(shelf->file, bytes->data, bytes->len))
        return nullptr;
    const unsigned char *const data = board->data + board->used;
    board->used += bytes->len;
    return fz_new_buffer_from_shared_data(ctx, data, bytes->len);
}

void kw_write_from_shelf(fz_context *ctx, kw_shelf *shelf, fz_output *out, kw_write_fn *write, void *user)
{
    shelf_output state = { shelf, out, 0 };
    fz_output *through = fz_new_output(ctx, 1 << 15, &state, passOn, nullptr, nullptr);
    through->tell = tell;
    fz_try(ctx)
    {
        write(ctx, through, user);
        // Pushes out what still waits in the buffer, which dropping doesn't do.
        fz_close_output(ctx, through);
    }
    fz_always(ctx) fz_drop_output(ctx, through);
    fz_catch(ctx) fz_rethrow(ctx);
}
