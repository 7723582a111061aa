// Packages protected with a password: their parts are stored SM4-encrypted under other names, and an entries
// map, itself encrypted, tells which stored part holds which part of the package.
#ifndef ENGINE_OFD_PROTECT_ENCRYPTION_H
#define ENGINE_OFD_PROTECT_ENCRYPTION_H

#include "engine/ofd/package.h"

// For reading and writing parts; none of these raises. The first gives the plain bytes of a part that the
// entries map lists, and where its encrypted form lies; null when it is not listed or cannot be decrypted.
fz_buffer *ofd_read_protected(
    fz_context *ctx, ofd_document *doc, const char *path, std::string *encrypted_path);
bool ofd_is_protected_part(ofd_document *doc, const char *path);
// Whatever its letter case; empty when there is none.
std::string ofd_find_protected_part(const ofd_document *doc, const std::string &path);
// For names of the archive: a stored encrypted form becomes the part that it holds.
void ofd_name_protected_parts(const ofd_document *doc, std::vector<std::string> *names);
// Another saving has written the archive that the document has now: learns where its parts are stored. False
// when the password no longer opens it, or the protection is being changed here; then nothing was learned.
bool ofd_read_protected_places(fz_context *ctx, ofd_document *doc);
// Round every writing of the package, be it protected or not. The first puts the stored forms of parts that
// are to be protected, or no longer, into the cache; plain forms that must not be written are ENTRY_DECRYPTED
// then, and a saver passes over those and leaves them in the cache. After an error nothing may be written.
// The second follows in any case: moved is true when the document now goes on with the written package (call
// it after the archive was reset), false after a failure or when the written package was a copy.
int ofd_encrypt_parts(fz_context *ctx, ofd_document *doc);
void ofd_encrypt_parts_done(fz_context *ctx, ofd_document *doc, bool moved);
void ofd_drop_encryption(fz_context *ctx, ofd_document *doc);
// Whether the page's content is protected and the package not opened yet.
bool ofd_is_page_locked(fz_context *ctx, ofd_document *doc, int number);
// The protected pages of a package that protects single pages. It names them by number, so whoever moves
// pages asks before and sets them anew.
std::vector<int> ofd_protected_page_ids(fz_context *ctx, ofd_document *doc);
void ofd_set_protected_page_ids(fz_context *ctx, ofd_document *doc, const std::vector<int> &ids);

// Operations for the user. They answer 0 or an error code, after which the document is as before.

int ofd_open_encrypt_document(fz_context *ctx, ofd_document *doc, const char *user, const char *password);
int ofd_document_pwd_encrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password);
// pages: numbers from 1
int ofd_document_pwd_encrypt_pages(
    fz_context *ctx, ofd_document *doc, const char *user, const char *password, const int *pages, int count);
int ofd_document_pwd_decrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password);
int ofd_document_change_pwd(
    fz_context *ctx, ofd_document *doc, const char *user, const char *old_password, const char *new_password);

std::string ofd_get_encrypt_user_list(fz_context *ctx, ofd_document *doc); // joined with ";"
std::string ofd_get_page_encrypt(fz_context *ctx, ofd_document *doc);      // page numbers joined with ","
std::string ofd_get_encrypt_case_id(fz_context *ctx, ofd_document *doc, const char *user); // "" unknown user
int ofd_set_maccode_bind_flag(fz_context *ctx, ofd_document *doc, const char *user, int flag);
int ofd_get_maccode_bind_flag(fz_context *ctx, ofd_document *doc, const char *user);
int ofd_get_cert_data(
    fz_context *ctx, ofd_document *doc, const char *user, std::vector<unsigned char> *certificate);

// The password that guards the document's permissions. A null password removes it.
int ofd_add_permissions_encrypt(fz_context *ctx, ofd_document *doc, const char *password);
int ofd_document_property_verify(fz_context *ctx, ofd_document *doc, const char *password);

#endif
