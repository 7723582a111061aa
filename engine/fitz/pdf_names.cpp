#include "engine/fitz/pdf_names.h"

#include "engine/fitz/pdf_words.h"

#include <string>
#include <unordered_set>
#include <vector>

namespace {

const std::string_view names[] = {
#define PDF_MAKE_NAME(text, id) text,
#include <mupdf/pdf/name-table.h>
#undef PDF_MAKE_NAME
};

using Sums = std::unordered_set<uint64_t>;

Sums findNames()
{
    Sums sums;
    for (const std::string_view name : names)
        sums.insert(kw_pdf_sum_of(KW_NAME, name));
    return sums;
}

// Tens of thousands, for which the first file waits: so they stand in one piece of memory, each in the first
// free place from that which it names.
const size_t places = 1 << 16;

size_t placeOf(const std::vector<uint64_t> &sums, uint64_t sum)
{
    size_t place = sum % places;
    while (sums[place] && sums[place] != sum)
        place = (place + 1) % places;
    return place;
}

std::vector<uint64_t> findNeighbours()
{
    const size_t shortest = 4; // people choose names for fonts and pictures, too
    const int otherCase = 5;   // "title" is a slip
    std::vector<uint64_t> sums(places);
    for (const std::string_view name : names)
        for (size_t i = 0; i < name.size() && name.size() >= shortest; ++i)
            for (int bit = 0; bit < 8; ++bit) {
                std::string wrong(name);
                wrong[i] = char(wrong[i] ^ 1 << bit);
                const uint64_t sum = kw_pdf_sum_of(KW_NAME, wrong);
                if (i || bit != otherCase)
                    sums[placeOf(sums, sum)] = sum;
            }
    return sums;
}

} // namespace

bool kw_pdf_is_misspelt(uint64_t sum)
{
    static const Sums known = findNames();
    if (known.count(sum))
        return false;
    static const std::vector<uint64_t> neighbours = findNeighbours();
    return neighbours[placeOf(neighbours, sum)] != 0;
}
