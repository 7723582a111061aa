/*
 * Finds where words begin in the raw bytes of a drawing and where the data of a picture within it
 * end, so that a reader can go on behind them.
 */
#include "engine/pdf/drawing_words.h"

static bool isBlank(unsigned char byte)
{
    return byte <= ' ' && strchr(" \t\r\n\f", byte);
} // and the zero byte

size_t kw_pdf_next_word(const fz_buffer *drawing, size_t at)
{
    bool comment = false;
    for (; at < drawing->len; ++at) {
        const unsigned char byte = drawing->data[at];
        comment = comment ? byte != '\r' && byte != '\n' : byte == '%';
        if (!comment && !isBlank(byte))
            break;
    }
    return at;
}

size_t kw_pdf_end_of_picture(const fz_buffer *drawing, size_t at)
{
    const size_t telling = 12; // bytes that look like the words behind it
    for (++at; at + 2 < drawing->len; ++at) {
        const unsigned char *const end = drawing->data + at;
        if (!isBlank(end[0]) || end[1] != 'E' || end[2] != 'I')
            continue;
        // With the blank at 100 and EI behind it, the answer is 103. A byte soon after that is
        // neither blank nor printable ASCII shows that this EI belongs to the data.
        size_t i = at + 3;
        bool words = i >= drawing->len || isBlank(drawing->data[i]);
        for (; words && i < drawing->len && i < at + 3 + telling; ++i)
            words = isBlank(drawing->data[i]) || (drawing->data[i] > ' ' && drawing->data[i] < 0x7f);
        if (words)
            return at + 3;
    }
    return drawing->len;
}
