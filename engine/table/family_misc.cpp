// Small operations: kind of the document, Base64, colour order.
#include "engine/fitz/progress.h"
#include "engine/ofd/edit/forms.h"
#include "engine/table/kind.h"

#include <cstring>
#include <mutex>

// Gives the type of a document, where a plain OFD document is also asked for its form kind, and a
// nonzero one replaces the type. An OFD type of 0 counts as KWPW_TYPE_OFD. The calls below stand
// alone, except that the Base64 pair shares one alphabet for the whole process.
int kwpw_document_get_type(kwpw_document *doc)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, int(doc->type), [](fz_context *ctx, ofd_document *ofd) {
        const int type = ofd->type ? ofd->type : int(KWPW_TYPE_OFD);
        const int form = type == KWPW_TYPE_OFD ? ofd_form_kind(ctx, ofd) : 0;
        return form ? form : type;
    });
}

kwpw_result kwpw_document_set_rgb(kwpw_document *doc, int rgb)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    doc->rgb = rgb;
    return KWPW_OK;
}

// Conversions, splitting and pages from other files tell it after each page.
kwpw_result kwpw_watch_progress(int (*step)(void *user, int done, int total), void *user)
{
    kw_watch_progress(step, user);
    return KWPW_OK;
}

static const char standardAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
static std::mutex alphabetMutex;
static char alphabet[66];

const char *kwpw_set_base64_alphabet(const char *given)
{
    std::lock_guard<std::mutex> guard(alphabetMutex);
    // 64 digits and the padding sign make 65; a shorter text changes nothing but is still
    // returned. Null brings back the standard alphabet. The last byte of the array stays 0.
    if (!given || strlen(given) >= 65)
        memcpy(alphabet, given ? given : standardAlphabet, 65);
    return given;
}

char *kwpw_base64_encode(kwpw_document *doc, const void *data, int length)
{
    if (!doc || !data || length <= 0)
        return nullptr;
    // Held to the end, so that the alphabet cannot change in the middle of a text.
    std::lock_guard<std::mutex> guard(alphabetMutex);
    const char *digits = alphabet[0] ? alphabet : standardAlphabet;
    const auto bytes = static_cast<const unsigned char *>(data);
    // Each group of three bytes, even a partial one, takes four characters: 4 bytes need 6 / 3 * 4
    // + 1 = 9 with the closing 0.
    char *text = static_cast<char *>(malloc((size_t(length) + 2) / 3 * 4 + 1));
    char *out = text;
    for (int i = 0; text && i < length; i += 3) {
        const int left = length - i;
        const unsigned group = bytes[i] << 16 | (left > 1 ? bytes[i + 1] << 8 : 0)
            | (left > 2 ? bytes[i + 2] : 0);
        *out++ = digits[group >> 18];
        *out++ = digits[group >> 12 & 63];
        *out++ = digits[left > 1 ? group >> 6 & 63 : 64];
        *out++ = digits[left > 2 ? group & 63 : 64];
    }
    if (text)
        *out = 0;
    return text;
}
