/* The table of a seal provider's entry points, in plain C: the reader fills it from a provider's library,
   the engine signs and verifies through it, and our own provider exports the same entries. */
#ifndef ENGINE_TABLE_OES_ENTRIES_H
#define ENGINE_TABLE_OES_ENTRIES_H

/* Stands for the answer of a provider that gave none: it hangs, or the user has given it up. */
#define OES_NO_ANSWER 0x0D0030FF
#define OES_NO_ANSWER_TEXT "签章插件没有响应。请检查钥匙是否插好，然后重试。"

#define OES_IN(n) const unsigned char *n, int n##_len
#define OES_OUT(n) unsigned char *n, int *n##_len
#define OES_TEXT(n) char *n, int *n##_len
#define OES_SEAL_TEXTS                                                                                       \
    OES_TEXT(es_id), OES_TEXT(name), OES_TEXT(type), OES_TEXT(image_data), OES_TEXT(image_type),             \
        OES_TEXT(width), OES_TEXT(height), OES_TEXT(create_date), OES_TEXT(creator), OES_TEXT(valid_begin),  \
        OES_TEXT(valid_end), OES_TEXT(seal_data_type), OES_TEXT(seal_data_b64)

typedef struct oes_params { /* what the provider may read while it signs */
    void *saved;            /* the provider's; a caller saves it before a signing and restores it after */
    const unsigned char *picture; /* PNG of the seal */
    int picture_len;
    const unsigned char *extra_data; /* stSealData::extraData */
    int closed_seal;                 /* 1: the signature covers every file of the package */
    int sound_only;                  /* 1: where the page would cut the seal: KWPW_SEAL_UNSEEN */
} oes_params;

typedef struct ofd_sign_interface {
#define OES_ENTRY(type, name, args) type(*name) args;
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
    oes_params *params; /* never null */
    void *session;      /* from OESV4_OpenSession, else null */
} ofd_sign_interface;

#endif
