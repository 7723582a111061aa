// Big-endian numbers, as font files have them.
#ifndef ENGINE_FITZ_FONT_BYTES_H
#define ENGINE_FITZ_FONT_BYTES_H

#include <cstddef>
#include <string>

// Reading past the end gives zeros.
struct kw_font_bytes {
    const unsigned char *data = nullptr;
    size_t length = 0;

    kw_font_bytes() = default;
    kw_font_bytes(const unsigned char *bytes, size_t count)
        : data(bytes)
        , length(count)
    {
    }
    explicit kw_font_bytes(const std::string &bytes)
        : kw_font_bytes(reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size())
    {
    }
    // Shifts the bytes in from the highest down, so count may be 4 at most where unsigned has 32
    // bits. With the bytes 01 02, at(1, 2) reads 02 and one byte past the end, and gives 0x0200.
    unsigned at(size_t place, int count) const
    {
        unsigned value = 0;
        for (int i = 0; i < count; ++i)
            value = value << 8 | (place + size_t(i) < length ? data[place + size_t(i)] : 0);
        return value;
    }
};

// Overwrites bytes that must be there already. 0x1234 with count 2 becomes 12 34; higher bits of
// the value are dropped.
inline void kw_put_number(std::string *bytes, size_t place, unsigned value, int count)
{
    for (int i = 0; i < count; ++i)
        (*bytes)[place + size_t(i)] = char(value >> 8 * (count - 1 - i));
}

// The zeros make the room that kw_put_number needs.
inline void kw_add_number(std::string *bytes, unsigned value, int count)
{
    bytes->append(size_t(count), '\0');
    kw_put_number(bytes, bytes->size() - size_t(count), value, count);
}

#endif
