#include "engine/fitz/pdf_names.h"

#include "engine/fitz/pdf_words.h"

#include <cctype>
#include <string>
#include <vector>

namespace {

const std::string_view names[] = {
#define PDF_MAKE_NAME(text, id) text,
#include <mupdf/pdf/name-table.h>
#undef PDF_MAKE_NAME
};

struct Spelling {
    uint64_t sum = 0; // 0: free
    kw_pdf_spelling is = KW_SPELT_WELL;
};

// Tens of thousands, for which the first file waits: so they stand in one piece of memory, each in the first
// free place from that which its sum names.
class Spellings {
public:
    Spellings()
    {
        const size_t shortest = 4; // people choose names for fonts and pictures, too
        const int otherCase = 5;
        for (const std::string_view name : names)
            for (size_t i = 0; i < name.size() && name.size() >= shortest; ++i)
                for (int bit = 0; bit < 8; ++bit) {
                    std::string wrong(name);
                    wrong[i] = char(wrong[i] ^ 1 << bit);
                    if (i && bit == otherCase && isalpha(name[i])) // programs write "SubType" and "Formtype"
                        continue;
                    add(wrong, i || bit != otherCase ? KW_WRONG_BIT : KW_OTHER_CASE);
                }
        for (const std::string_view name : names)
            add(name, KW_SPELT_WELL);
        add("Sect", KW_SPELT_WELL); // a structure that MuPDF has no name for
    }
    kw_pdf_spelling of(uint64_t sum) const { return all[placeOf(sum)].is; }

private:
    static const size_t places = 1 << 16;
    std::vector<Spelling> all = std::vector<Spelling>(places);

    size_t placeOf(uint64_t sum) const
    {
        size_t place = sum % places;
        while (all[place].sum && all[place].sum != sum)
            place = (place + 1) % places;
        return place;
    }
    void add(std::string_view name, kw_pdf_spelling is)
    {
        const uint64_t sum = kw_pdf_sum_of(KW_NAME, name);
        all[placeOf(sum)] = { sum, is };
    }
};

} // namespace

kw_pdf_spelling kw_pdf_spelling_of(uint64_t sum)
{
    static const Spellings spellings;
    return spellings.of(sum);
}
