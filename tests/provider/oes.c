/* A seal provider with one key, two seals and the PIN "123456", for the tests of the provider manager. */
#include <string.h>

#include "engine/table/oes_entries.h"

/* Answers the seal calls from fixed data in memory, so that results can be compared with known
   values. Entries that hand out data go through give, which settles length and copying, while the
   others return plain codes with 0 for success. The one thing that changes between calls is the
   field AppKey, which is set and read by name. */
#define EXPORT __attribute__((visibility("default")))

static const unsigned char bmp[] = "BM\x3a\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x01\0\0\0\x01\0\0\0\x01\0\x18\0"
                                   "\0\0\0\0\x04\0\0\0"
                                   "\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\xff\0";
static char app_key[64];

/* The answer of every entry that hands out data: the length first, then as many bytes. */
static int give(const void *data, int length, void *out, int *out_length)
{
    /* A call without a buffer learns the length and copies nothing, so a caller can ask first and
       allocate then. A buffer that is too short gets the error and keeps its length as it was. */
    if (out_length && out && *out_length < length)
        return 0x0D003004;
    if (out)
        memcpy(out, data, (size_t)length);
    if (out_length)
        *out_length = length;
    return 0;
}

EXPORT int OES_GetProviderInfo(OES_OUT(name), OES_OUT(company), OES_OUT(version), OES_OUT(extend))
{
    give("ymarkcloud", 10, name, name_len);
    give("test", 4, company, company_len);
    give("4.0", 3, version, version_len);
    return give("", 0, extend, extend_len);
}

EXPORT int OES_GetSealList(OES_OUT(list))
{
    /* Split into two literals because "\01002" would be read as the octal escape \010 and "02". */
    static const char seals[] = "1001\0公章\0"
                                "1002\0合同章\0";
    /* sizeof counts the terminator of the literal too, which gives the list a closing zero after
       that of its last name. */
    return give(seals, sizeof seals, list, list_len);
}

EXPORT int OES_GetSeal(OES_IN(seal_id), OES_OUT(seal))
{
    if (seal_id_len != 4 || memcmp(seal_id, "100", 3) != 0)
        return 0x0D003008;
    return give("seal data", 9, seal, seal_len);
}

EXPORT int OES_GetSealImage(OES_IN(seal), int render, OES_OUT(picture), int *width_mm, int *height_mm)
{
    (void)seal, (void)seal_len, (void)render;
    *width_mm = 40;
    *height_mm = 30;
    return give(bmp, sizeof bmp - 1, picture, picture_len);
}

EXPORT int OES_Login(OES_IN(pin)) { return pin_len == 6 && memcmp(pin, "123456", 6) == 0 ? 0 : 0x0D003014; }

EXPORT int OES_GetErrMessage(unsigned long code, OES_OUT(message))
{
    static const char text[] = "密码错误";
    return code == 0x0D003014 ? give(text, sizeof text - 1, message, message_len) : 1;
}

EXPORT int OES_GetUKeyList(int type, OES_TEXT(list))
{
    static const char keys[] = "UK1\0UK2\0";
    return type == 1 ? give(keys, sizeof keys, list, list_len) : 1;
}

EXPORT int OES_SetCustomField(const char *name, const char *value)
{
    /* At most 63 bytes are copied, so the last byte of the static array stays zero and strlen in
       the getter finds an end. */
    if (strcmp(name, "AppKey") == 0)
        strncpy(app_key, value, sizeof app_key - 1);
    return 0;
}

EXPORT int OES_GetCustomField(const char *name, OES_TEXT(value))
{
    return strcmp(name, "AppKey") == 0 ? give(app_key, (int)strlen(app_key), value, value_len) : 1;
}
