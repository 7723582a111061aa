// Packages protected with a password: their parts are stored SM4-encrypted under other names, and an entries
// map, itself encrypted, tells which stored part holds which part of the package.
#ifndef ENGINE_OFD_READ_ENCRYPTION_H
#define ENGINE_OFD_READ_ENCRYPTION_H

#include "engine/ofd/document.h"

// For reading and writing parts; none of these raises. Reading itself is ofd_read_protected (read/entry.h).
bool ofd_is_protected_part(fz_context *ctx, ofd_document *doc, const char *path);
// Call it before a package is written. It puts the encrypted form of new and changed parts into the cache;
// their plain entries become ENTRY_DECRYPTED, which no saver writes. After an error nothing may be written.
int ofd_encrypt_parts(fz_context *ctx, ofd_document *doc);
// For those who create or delete a part; nothing happens in an unprotected package.
void ofd_entries_map_add(fz_context *ctx, ofd_document *doc, const char *path);
void ofd_entries_map_remove(fz_context *ctx, ofd_document *doc, const char *path);

void ofd_drop_encryption(fz_context *ctx, ofd_document *doc);
// Whether the page's content is protected and the package not opened yet.
bool ofd_is_page_locked(fz_context *ctx, ofd_document *doc, int number);

// Operations for the user. They answer 0 or an error code, after which the document is as before. Texts and
// bytes handed out are new (fz_malloc).

int ofd_is_encrypted(fz_context *ctx, ofd_document *doc);
int ofd_open_encrypt_document(fz_context *ctx, ofd_document *doc, const char *user, const char *password);
int ofd_document_pwd_encrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password);
// pages: numbers from 1
int ofd_document_pwd_encrypt_pages(
    fz_context *ctx, ofd_document *doc, const char *user, const char *password, const int *pages, int count);
int ofd_document_pwd_decrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password);
int ofd_document_change_pwd(
    fz_context *ctx, ofd_document *doc, const char *user, const char *old_password, const char *new_password);
int ofd_get_encrypt_user_list(fz_context *ctx, ofd_document *doc, char **users); // joined with ";"
int ofd_get_encrypt_case_id(fz_context *ctx, ofd_document *doc, const char *user, char **id);
int ofd_set_maccode_bind_flag(fz_context *ctx, ofd_document *doc, const char *user, int flag);
int ofd_get_maccode_bind_flag(fz_context *ctx, ofd_document *doc, const char *user);
int ofd_get_cert_data(fz_context *ctx, ofd_document *doc, const char *user, void **data, int *length);
int ofd_get_page_encrypt(fz_context *ctx, ofd_document *doc, char **pages);

// The password that guards the document's permissions. A null password removes it.
int ofd_add_permissions_encrypt(fz_context *ctx, ofd_document *doc, const char *password);
int ofd_document_property_verify(fz_context *ctx, ofd_document *doc, const char *password);

#endif
