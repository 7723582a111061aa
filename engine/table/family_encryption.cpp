// Packages and pages protected with a password, and the password that guards permissions.
#include "engine/ofd/protect/encryption.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"
#include "engine/table/page_list.h"

#include <cstring>

static const char *userOr(const char *user) { return user ? user : "admin"; }

// Runs the operation on the package; small codes go to the caller as they are.
template <class Operation> static kwpw_result onPackage(kwpw_document *doc, const Operation &operation)
{
    return doc ? kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, operation) : KWPW_BAD_ARGUMENT;
}

kwpw_result kwpw_document_pwd_encrypt(kwpw_document *doc, const char *user, const char *password)
{
    if (!password)
        return KWPW_BAD_ARGUMENT;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        return ofd_document_pwd_encrypt(ctx, ofd, userOr(user), password);
    });
}

kwpw_result kwpw_file_pwd_encrypt(const char *src, const char *dst, const char *user, const char *password)
{
    return kwpw_change_file(
        src, dst, [&](kwpw_document *doc) { return kwpw_document_pwd_encrypt(doc, user, password); });
}

kwpw_result kwpw_document_pwd_decrypt(kwpw_document *doc, const char *user, const char *password)
{
    if (!password)
        return KWPW_BAD_ARGUMENT;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        return ofd_document_pwd_decrypt(ctx, ofd, userOr(user), password);
    });
}

kwpw_result kwpw_file_pwd_decrypt(const char *src, const char *dst, const char *user, const char *password)
{
    return kwpw_change_file(
        src, dst, [&](kwpw_document *doc) { return kwpw_document_pwd_decrypt(doc, user, password); });
}

int kwpw_document_encrypt_type(kwpw_document *doc)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, int(doc->needs_password),
        [](const ofd_document *ofd) { return ofd->encryption_state; });
}

kwpw_result kwpw_document_get_encrypt_user_list(kwpw_document *doc, char **users)
{
    if (!users)
        return KWPW_BAD_ARGUMENT;
    *users = nullptr;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        *users = kwpw_new_text(ofd_get_encrypt_user_list(ctx, ofd));
        return 0;
    });
}

kwpw_result kwpw_document_get_encrypt_case_id(kwpw_document *doc, const char *user, char **case_id)
{
    if (!case_id)
        return KWPW_BAD_ARGUMENT;
    *case_id = nullptr;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        *case_id = kwpw_new_text(ofd_get_encrypt_case_id(ctx, ofd, userOr(user)));
        return *case_id ? 0 : int(OFD_ERROR_NO_NODE);
    });
}

kwpw_result kwpw_document_set_maccode_bind_flag(kwpw_document *doc, const char *user, int flag)
{
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        return ofd_set_maccode_bind_flag(ctx, ofd, userOr(user), flag);
    });
}

int kwpw_document_get_maccode_bind_flag(kwpw_document *doc, const char *user)
{
    return kwpw_ask(doc, __func__, 0, ofd_get_maccode_bind_flag, userOr(user));
}

kwpw_result kwpw_open_encrypt_document(kwpw_document *doc, const char *user, const char *password)
{
    if (!password)
        return KWPW_BAD_ARGUMENT;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        const bool unread = ofd->bodies.empty();
        const int code = ofd_open_encrypt_document(ctx, ofd, userOr(user), password);
        if (!code) { // what seemed to be missing was locked
            doc->damage = {};
            ofd->lacking.clear();
        }
        return !code && unread && !ofd->bodies.empty() ? kwpw_activate_body(doc) : code;
    });
}

kwpw_result kwpw_document_change_pwd(
    kwpw_document *doc, const char *user, const char *old_password, const char *new_password)
{
    if (!old_password || !new_password)
        return KWPW_BAD_ARGUMENT;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        return ofd_document_change_pwd(ctx, ofd, userOr(user), old_password, new_password);
    });
}

kwpw_result kwpw_document_pwd_encrypt_page(
    kwpw_document *doc, const char *user, const char *password, const char *pages)
{
    if (!password)
        return KWPW_BAD_ARGUMENT;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        const std::vector<int> numbers = kwpw_parse_pages(pages, int(ofd->pages.size()));
        return ofd_document_pwd_encrypt_pages(
            ctx, ofd, userOr(user), password, numbers.data(), int(numbers.size()));
    });
}

kwpw_result kwpw_file_pwd_encrypt_page(
    const char *src, const char *dst, const char *user, const char *password, const char *pages)
{
    return kwpw_change_file(src, dst,
        [&](kwpw_document *doc) { return kwpw_document_pwd_encrypt_page(doc, user, password, pages); });
}

kwpw_result kwpw_document_get_page_encrypt(kwpw_document *doc, const char *, char **pages)
{
    if (!pages)
        return KWPW_BAD_ARGUMENT;
    *pages = nullptr;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) {
        if (ofd->encryption_state == KWPW_PAGES_PROTECTED)
            *pages = kwpw_new_text(ofd_get_page_encrypt(ctx, ofd));
        return 0;
    });
}

kwpw_result kwpw_document_get_cert_data(kwpw_document *doc, const char *user, void **data, int *length)
{
    if (!data || !length)
        return KWPW_BAD_ARGUMENT;
    *data = nullptr;
    *length = 0;
    return onPackage(doc, [&](fz_context *ctx, ofd_document *ofd) -> int {
        std::vector<unsigned char> certificate;
        const int code = ofd_get_cert_data(ctx, ofd, userOr(user), &certificate);
        if (code)
            return code;
        *length = int(certificate.size());
        certificate.push_back(0);
        *data = malloc(certificate.size());
        if (!*data)
            return KWPW_NO_MEMORY;
        memcpy(*data, certificate.data(), certificate.size());
        return 0;
    });
}

// ---- the permission password ----

kwpw_result kwpw_document_add_permissions_encrypt(kwpw_document *doc, const char *password)
{
    return onPackage(doc,
        [&](fz_context *ctx, ofd_document *ofd) { return ofd_add_permissions_encrypt(ctx, ofd, password); });
}

kwpw_result kwpw_document_property_verify(kwpw_document *doc, const char *password)
{
    if (!password)
        return KWPW_BAD_ARGUMENT;
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, &kwpw_kind::open_rights, password);
}

// ---- by certificate: no certificate wraps a key here ----

static kwpw_result noWrapping(const kwpw_document *doc) { return doc ? KWPW_FAILED : KWPW_BAD_ARGUMENT; }

kwpw_result kwpw_document_cert_encrypt(kwpw_document *doc, const char *, const ofd_sign_interface *)
{
    return noWrapping(doc);
}
kwpw_result kwpw_document_cert_encrypt_b(kwpw_document *doc, const char *, const ofd_sign_interface *)
{
    return noWrapping(doc);
}
kwpw_result kwpw_document_cert_decrypt(kwpw_document *doc, const char *, const ofd_sign_interface *)
{
    return noWrapping(doc);
}

kwpw_result kwpw_open_encrypt_document_by(
    kwpw_document *doc, const char *user, const char *password, const ofd_sign_interface *)
{
    return password ? kwpw_open_encrypt_document(doc, user, password) : noWrapping(doc);
}

kwpw_result kwpw_document_change_pwd_by(kwpw_document *doc, const char *user, const char *old_password,
    const char *new_password, int by_certificate, const ofd_sign_interface *)
{
    return by_certificate ? noWrapping(doc) : kwpw_document_change_pwd(doc, user, old_password, new_password);
}

kwpw_result kwpw_document_pwd_encrypt_page_by(kwpw_document *doc, const char *user, const char *password,
    const char *pages, int by_certificate, const ofd_sign_interface *)
{
    return by_certificate ? noWrapping(doc) : kwpw_document_pwd_encrypt_page(doc, user, password, pages);
}

kwpw_result kwpw_document_pwd_encrypt_page_b(
    kwpw_document *doc, const char *user, const char *password, const char *pages)
{
    return kwpw_document_pwd_encrypt_page(doc, user, password, pages);
}
