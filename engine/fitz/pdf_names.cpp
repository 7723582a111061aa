#include "engine/fitz/pdf_names.h"

#include "engine/fitz/pdf_words.h"

#include <string>
#include <unordered_set>

namespace {

const std::string_view names[] = {
#define PDF_MAKE_NAME(text, id) text,
#include <mupdf/pdf/name-table.h>
#undef PDF_MAKE_NAME
};

std::unordered_set<uint64_t> findNeighbours()
{
    const size_t shortest = 4; // people choose names for fonts and pictures, too
    const int otherCase = 5;   // "title" is a slip
    std::unordered_set<uint64_t> sums;
    for (const std::string_view name : names)
        for (size_t i = 0; i < name.size() && name.size() >= shortest; ++i)
            for (int bit = 0; bit < 8; ++bit) {
                std::string wrong(name);
                wrong[i] = char(wrong[i] ^ 1 << bit);
                if (i || bit != otherCase)
                    sums.insert(kw_pdf_sum_of(KW_NAME, wrong));
            }
    for (const std::string_view name : names)
        sums.erase(kw_pdf_sum_of(KW_NAME, name));
    return sums;
}

} // namespace

bool kw_pdf_is_misspelt(uint64_t sum)
{
    static const std::unordered_set<uint64_t> neighbours = findNeighbours();
    return neighbours.count(sum) != 0;
}
