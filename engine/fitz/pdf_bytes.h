// What the bytes of a PDF file's text are for: words, what stands between them, and what ends them by itself.
#ifndef ENGINE_FITZ_PDF_BYTES_H
#define ENGINE_FITZ_PDF_BYTES_H

#include <initializer_list>

enum kw_pdf_byte : char { KW_PDF_REGULAR, KW_PDF_BLANK, KW_PDF_DELIMITER };

struct kw_pdf_bytes {
    kw_pdf_byte kind[256] = {};
    constexpr kw_pdf_bytes()
    {
        for (const char byte : { '\0', '\t', '\n', '\f', '\r', ' ' })
            kind[int(byte)] = KW_PDF_BLANK;
        for (const char byte : { '(', ')', '<', '>', '[', ']', '{', '}', '/', '%' })
            kind[int(byte)] = KW_PDF_DELIMITER;
    }
};

inline kw_pdf_byte kw_pdf_kind_of(char byte)
{
    static constexpr kw_pdf_bytes all;
    return all.kind[(unsigned char)byte];
}

#endif
