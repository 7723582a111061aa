// The password that guards the document's permissions: a PermissionsEncrypt element in Document.xml.
#include "crypto/base64.h"
#include "crypto/sm4crypto.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"

#include <cstring>

// checkLock compares only the length of what it decrypts with this text, so a text of another
// length would make it refuse the locks already written.
static const char checkText[] = "Quorel18"; // 8 bytes, found again with the right password

// Everything is computed before the tree is touched, so a failure of the cipher leaves the
// document as it was. The iv, the wrapped key and the encrypted text go into the children that
// checkLock reads.
static bool writeLock(fz_context *ctx, ofd_xml *root, const char *password)
{
    sm4crypto key;
    std::string iv, wrapped;
    sm4_bytes code;
    if (!sm4crypto_get_iv(&key, &iv) || !sm4crypto_get_encryptwk(&key, &wrapped, password)
        || !sm4crypto_encrypt(
            &key, reinterpret_cast<const unsigned char *>(checkText), strlen(checkText), &code))
        return false;
    ofd_xml *node = kw_xml_append_child(ctx, root, "PermissionsEncrypt", nullptr);
    if (ofd_set_child_text(ctx, node, "iv", iv.c_str())
        && ofd_set_child_text(ctx, node, "wk", wrapped.c_str())
        && ofd_set_child_text(ctx, node, "code", base64_standard_encode(code.data(), code.size()).c_str()))
        return true;
    // A half-filled element must not stay: it would be taken for an existing lock the next time
    // one is added.
    if (node)
        kw_xml_remove(ctx, node);
    return false;
}

// Null takes the lock away, a password adds one. Taking away a lock that isn't there succeeds and
// changes nothing, while a second lock is refused.
int ofd_add_permissions_encrypt(fz_context *ctx, ofd_document *doc, const char *password)
{
    ofd_entry *entry = ofd_read_document_xml(ctx, doc);
    if (!entry)
        return OFD_ERROR_NO_NODE;
    ofd_xml *node = fz_xml_find_down(entry->xml, "PermissionsEncrypt");
    int code = 0;
    if (!password && node) {
        kw_xml_remove(ctx, node);
    } else if (password && node) {
        fz_warn(ctx, "already has PermissionsEncrypt, need to clear it first");
        code = OFD_ERROR_GENERIC;
    } else if (password && !writeLock(ctx, entry->xml, password)) {
        code = OFD_ERROR_GENERIC;
    }
    // Only a tree that did change is marked; null without an element leaves the entry's state
    // alone.
    if (!code && (password || node))
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    return code;
}

static int checkLock(ofd_xml *node, const char *password)
{
    const char *iv = kw_xml_get_text(fz_xml_find_down(node, "iv"));
    const char *wrapped = kw_xml_get_text(fz_xml_find_down(node, "wk"));
    const char *text = kw_xml_get_text(fz_xml_find_down(node, "code"));
    sm4crypto key;
    sm4_bytes code, plain;
    // The iv has to be in the key before the wrapped key is opened below. A lock with unusable
    // fields is a general error, so that it isn't reported as a wrong password.
    if (!sm4crypto_set_iv(&key, iv) || !wrapped || !base64_standard_decode(text, &code))
        return OFD_ERROR_GENERIC;
    // The key already tells a wrong password; other programs check with a text of their own.
    const bool right = sm4crypto_set_encryptwk(&key, wrapped, password)
        && sm4crypto_decrypt(&key, code.data(), code.size(), &plain) && plain.size() == strlen(checkText);
    return right ? 0 : int(OFD_ERROR_WRONG_PASSWORD);
}

// 0 means that the password fits. A document without a lock answers OFD_ERROR_NO_PASSWORD, and one
// whose Document.xml cannot be had OFD_ERROR_NO_NODE.
int ofd_document_property_verify(fz_context *ctx, ofd_document *doc, const char *password)
{
    if (!doc || !password)
        return OFD_ERROR_ARGUMENT;
    ofd_entry *entry = ofd_read_document_xml(ctx, doc);
    ofd_xml *node = entry ? fz_xml_find_down(entry->xml, "PermissionsEncrypt") : nullptr;
    const int code = !entry ? int(OFD_ERROR_NO_NODE)
        : node              ? checkLock(node, password)
                            : int(OFD_ERROR_NO_PASSWORD);
    ofd_drop_entry(ctx, entry);
    return code;
}
