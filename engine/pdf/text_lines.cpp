/*
 * Copies a text into a new buffer and guesses each letter's width, to break before wide letters;
 * at a space past the limit it only counts a line.
 */
#include "engine/pdf/text_lines.h"

#include <cstring>

fz_buffer *kw_new_text_in_lines(fz_context *ctx, const char *text, float ems, int *lines)
{
    fz_buffer *all = fz_new_buffer(ctx, strlen(text) + 16);
    float used = 0;
    *lines = 1;
    while (*text) {
        int character = 0;
        text += fz_chartorune(&character, text);
        const bool wide = character > 0x2e7f, ends = character == '\n' || character == '\r';
        used += wide ? 1 : 0.55f;
        if (ends || (used > ems && (wide || character == ' '))) {
            if (wide)
                fz_append_byte(ctx, all, '\n');
            // The wide letter itself opens the new line, so that line starts at 1.
            used = wide ? 1 : 0;
            ++*lines;
        }
        fz_append_rune(ctx, all, character);
    }
    return all;
}
