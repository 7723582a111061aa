// The words of a PDF file's objects (ISO 32000-2, 7.2 and 7.3), many millions in a second. No word raises,
// and none is kept: equal names have the same sum.
#ifndef ENGINE_FITZ_PDF_WORDS_H
#define ENGINE_FITZ_PDF_WORDS_H

#include "engine/fitz/pdf_bytes.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <string_view>

inline bool kw_pdf_is_blank(int byte) { return byte != EOF && kw_pdf_kind_of(char(byte)) == KW_PDF_BLANK; }
inline bool kw_pdf_is_regular(int byte)
{
    return byte != EOF && kw_pdf_kind_of(char(byte)) == KW_PDF_REGULAR;
}

// Reads up to that many bytes from a place of the file; -1 when they cannot be read.
using kw_pdf_read = std::function<int64_t(int64_t place, unsigned char *bytes, size_t length)>;

class kw_pdf_text {
public:
    // A part of one that stands in memory.
    kw_pdf_text(std::string_view text, size_t from, size_t to)
        : begin(reinterpret_cast<const unsigned char *>(text.data()) + from)
        , at(begin)
        , end(begin + (to - from))
        , limit(begin + (text.size() - from))
    {
    }
    kw_pdf_text(const kw_pdf_read &reader, int64_t length)
        : size(length)
        , read(&reader)
        , room(new unsigned char[most])
        , begin(room.get())
        , at(begin)
        , end(begin)
        , limit(begin + most)
    {
    }

    int next() { return at != end || refill() ? *at++ : EOF; }
    int peek() { return at != end || refill() ? *at : EOF; }
    int64_t place() const { return start + (at - begin); }
    void go(int64_t place)
    {
        if (place < start || place > start + (end - begin)) {
            start = place & ~int64_t(block - 1); // what stands before is often asked for next
            at = end = begin;
            piece = block;
            refill();
        }
        at = std::min(begin + (place - start), end);
    }
    // As many in one piece; fewer at the end.
    std::string_view ahead(size_t count)
    {
        gather(count);
        return { reinterpret_cast<const char *>(at), std::min(size_t(end - at), count) };
    }
    // Null when memory ends before that; what lies behind the end of the text is none.
    const unsigned char *wideAhead(size_t count)
    {
        gather(count);
        return size_t(limit - at) >= count ? at : nullptr;
    }
    size_t left() const { return size_t(end - at); } // at hand
    void gather(size_t count)
    {
        if (size_t(end - at) < count && read) {
            const size_t left = size_t(end - at);
            start = place();
            memmove(room.get(), at, left);
            at = begin;
            end = begin + left;
            fill(left);
        }
    }
    void skip(size_t count) { at += count; }
    // Goes to the next such byte. False when there is none.
    template <class Is> bool pass(const Is &is)
    {
        do
            while (at != end && !is(*at))
                ++at;
        while (at == end && refill());
        return at != end;
    }
    // Goes behind the next such word. False when there is none.
    bool find(std::string_view word)
    {
        for (;;) {
            const std::string_view seen = ahead(word.size());
            if (seen.size() < word.size())
                return false;
            const std::string_view all(seen.data(), size_t(end - at));
            const size_t found = all.find(word);
            if (found != all.npos) {
                at += found + word.size();
                return true;
            }
            at = end - (word.size() - 1);
            if (!read)
                return false;
        }
    }
    bool hasFailed() const { return failed; }

private:
    bool refill()
    {
        if (!read)
            return false;
        start += end - begin;
        at = end = begin;
        return fill(0);
    }
    bool fill(size_t kept)
    {
        const int64_t place = start + int64_t(kept);
        const size_t wanted = size_t(std::clamp<int64_t>(size - place, 0, int64_t(piece)));
        const int64_t count = wanted && !failed ? (*read)(place, room.get() + kept, wanted) : 0;
        failed = failed || count < 0 || (wanted && !count);
        end += std::max<int64_t>(count, 0);
        piece = std::min(2 * piece, most / 2);
        return count > 0;
    }

    static const size_t block = 1 << 12, most = 1 << 17;
    int64_t size = 0, start = 0; // of the file; where this piece of it begins
    const kw_pdf_read *read = nullptr;
    std::unique_ptr<unsigned char[]> room;
    const unsigned char *begin, *at, *end, *limit;
    size_t piece = block;
    bool failed = false;
};

enum kw_pdf_word_kind {
    KW_NO_WORD,
    KW_PLAIN_WORD,
    KW_NAME,
    KW_STRING,
    KW_DIGITS,
    KW_OPEN_DICT,
    KW_CLOSE_DICT,
    KW_OPEN_LIST,
    KW_CLOSE_LIST,
    KW_STRAY
};

struct kw_pdf_token {
    kw_pdf_word_kind kind = KW_NO_WORD;
    int64_t place = 0;
    int64_t number = -1;             // when it is a whole one without a sign
    double value = 0;                // of any number
    uint64_t sum = 0, beginning = 0; // of all its bytes, and of those of the longest name; none of a string
    size_t length = 0;
    bool is_number = false;   // it begins like one, but
    bool is_odd = false;      // is none (7.3.3) or needs more than 32 bits
    bool has_letters = false; // it is a word, and no number however carelessly written
    bool has_strays = false;  // a name or digits with a byte that no program writes there
};

const size_t kw_pdf_longest_name = 127; // bytes that MuPDF reads of one

// False behind the last word.
bool kw_pdf_read_word(kw_pdf_text &text, kw_pdf_token *token);
// Comments, too, but for the word that ends a file where `to_end` is set.
void kw_pdf_skip_blanks(kw_pdf_text &text, bool to_end = false);
const std::string_view kw_pdf_file_end = "%%EOF";

// Nobody can arrange for two equal sums who does not know a number that each process chooses.
uint64_t kw_pdf_new_sum_key();
inline const uint64_t kw_pdf_sum_key = kw_pdf_new_sum_key();
inline uint64_t kw_pdf_add_sum(uint64_t sum, uint64_t word)
{
    const unsigned __int128 product = (unsigned __int128)(sum ^ word) * kw_pdf_sum_key;
    return uint64_t(product >> 64) ^ uint64_t(product) ^ kw_pdf_sum_key;
}
uint64_t kw_pdf_sum_of(kw_pdf_word_kind kind, std::string_view word);

#endif
