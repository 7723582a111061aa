#include "engine/fitz/pdf_names.h"

#include "engine/fitz/pdf_words.h"

#include <string>
#include <unordered_map>

namespace {

const std::string_view names[] = {
#define PDF_MAKE_NAME(text, id) text,
#include <mupdf/pdf/name-table.h>
#undef PDF_MAKE_NAME
};

std::unordered_map<uint64_t, kw_pdf_spelling> findNeighbours()
{
    const size_t shortest = 4; // people choose names for fonts and pictures, too
    const int otherCase = 5;
    std::unordered_map<uint64_t, kw_pdf_spelling> sums;
    for (const std::string_view name : names)
        for (size_t i = 0; i < name.size() && name.size() >= shortest; ++i)
            for (int bit = 0; bit < 8; ++bit) {
                std::string wrong(name);
                wrong[i] = char(wrong[i] ^ 1 << bit);
                sums[kw_pdf_sum_of(KW_NAME, wrong)] = i || bit != otherCase ? KW_WRONG_BIT : KW_OTHER_CASE;
            }
    for (const std::string_view name : names)
        sums.erase(kw_pdf_sum_of(KW_NAME, name));
    return sums;
}

} // namespace

kw_pdf_spelling kw_pdf_spelling_of(uint64_t sum)
{
    static const std::unordered_map<uint64_t, kw_pdf_spelling> neighbours = findNeighbours();
    const auto found = neighbours.find(sum);
    return found == neighbours.end() ? KW_SPELT_WELL : found->second;
}
