// Files that keep the bytes they were opened with, whatever other programs write into them afterwards.
//
// A small file is read at once. For a larger one the system tells us when somebody is about to write into it,
// and makes him wait until we have a private copy; so opening costs nothing, and most files are never copied.
// Where the system cannot do that (files of other users, network shares), and on what can be pulled out, the
// copy is made behind the scenes.
#ifndef ENGINE_FITZ_STEADY_FILE_H
#define ENGINE_FITZ_STEADY_FILE_H

#include "engine/fitz/mupdf.h"

#include <cstdint>

fz_stream *kw_open_steady_file(fz_context *ctx, const char *path);

// A file without a name: on the disk where it is large, else in memory. -1 when there is no room.
int kw_new_private_file(int64_t size);
// Opens and takes over such a file, which vanishes with the stream.
fz_stream *kw_open_private_file(fz_context *ctx, int file);

// The same bytes with a place of its own, for another thread; only while the first stream is open. Null for
// other streams.
fz_stream *kw_open_second_reader(fz_context *ctx, const fz_stream *stream);

// The descriptor to copy the stream's bytes from as they stand in the file; -1 for other streams. It belongs
// to the stream and may differ at the next call.
int kw_steady_descriptor(const fz_stream *stream);
// False when another program wrote before the copy was complete: old and new bytes may stand side by side.
bool kw_is_steady(const fz_stream *stream);
// How often a part of it could not be read so far, as on a failing disk. Those who read are told that they
// may try later: that is no damage of the file, and no reason to leave anything out.
int kw_count_failures(const fz_stream *stream);

// Streams in it that were unpacked without a fault, by their places: they need not be unpacked again to know
// that they have none, and at least so many bytes. Of other streams nothing is remembered.
void kw_note_sound(const fz_stream *stream, int64_t place, int64_t length = 0);
bool kw_is_sound(const fz_stream *stream, int64_t place, int64_t length = 0);
// For a copy of the same bytes.
void kw_hand_on_sound(const fz_stream *from, const fz_stream *copy);

// Closes a descriptor. When that is the end of a large file, nobody waits until it is cleared away.
void kw_close_unnamed(int file);

#endif
