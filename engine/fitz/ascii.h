#ifndef ENGINE_FITZ_ASCII_H
#define ENGINE_FITZ_ASCII_H

// Whether char has a sign depends on the processor.
inline bool kw_is_ascii(const char *text)
{
    while (*text && static_cast<unsigned char>(*text) < 0x80)
        ++text;
    return !*text;
}

#endif
