// The password that guards the document's permissions. The standard knows none, so it stands among the
// document's extensions; other programs, and we ourselves until lately, put a PermissionsEncrypt element into
// Document.xml.
#include "crypto/base64.h"
#include "crypto/sm4crypto.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"

#include <cstring>

static const char checkText[] = "Quorel18"; // 8 bytes, found again with the right password
static const char lockName[] = "PermissionsEncrypt";

namespace {

// Document.xml and its list of extensions, for one operation.
struct Places {
    Places(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
        , document(ctx, doc)
    {
        const char *location = fz_xml_get_text(fz_xml_find_down(document.root(), "Extensions"));
        if (location)
            list = ofd_read_entry_push(
                ctx, doc, nullptr, ofd_part_path(ctx, doc, doc->active->folder, location).c_str());
    }
    ~Places() { ofd_drop_entry(ctx, list); }
    Places(const Places &) = delete;
    Places &operator=(const Places &) = delete;

    ofd_xml *extension() const
    {
        return fz_xml_find_child_by_attribute(list ? list->xml : nullptr, "AppName", lockName);
    }
    ofd_xml *element() const { return fz_xml_find_down(document.root(), lockName); }

    bool makeList()
    {
        const std::string name = "Extensions.xml";
        if (!list)
            list = ofd_put_xml_entry(
                ctx, doc, nullptr, (doc->active->folder + name).c_str(), ofd_new_root(ctx, "Extensions"));
        else
            return true;
        document.changed();
        return list && ofd_set_child_text(ctx, document.root(), "Extensions", name.c_str());
    }

    void remove()
    {
        if (ofd_xml *old = element()) {
            fz_xml_remove(ctx, old);
            document.changed();
        }
        if (ofd_xml *old = extension()) {
            fz_xml_remove(ctx, old);
            ofd_set_entry_state(list, ENTRY_CHANGED);
        }
    }

    fz_context *ctx;
    ofd_document *doc;
    ofd_document_part document;
    ofd_entry *list = nullptr;
};

// One of the lock's three texts.
const char *textOf(const Places &places, const char *name)
{
    if (ofd_xml *extension = places.extension())
        return fz_xml_get_text(fz_xml_find_child_by_attribute(extension, "Name", name));
    return fz_xml_get_text(fz_xml_find_down(places.element(), name));
}

} // namespace

static bool writeLock(Places *places, const char *password)
{
    fz_context *ctx = places->ctx;
    sm4crypto key;
    std::string iv, wrapped;
    sm4_bytes code;
    if (!sm4crypto_get_iv(&key, &iv) || !sm4crypto_get_encryptwk(&key, &wrapped, password)
        || !sm4crypto_encrypt(
            &key, reinterpret_cast<const unsigned char *>(checkText), strlen(checkText), &code)
        || !places->makeList())
        return false;
    const std::string page = std::to_string(ofd_page_id_from_number(places->doc, 1)); // must name something
    ofd_xml *extension = fz_xml_append_child(ctx, places->list->xml, "Extension",
        fz_xml_new_attribute_list(ctx, 2, "AppName", lockName, "RefId", page.c_str()));
    const std::string encoded = base64_standard_encode(code.data(), code.size());
    const struct {
        const char *name;
        const std::string &text;
    } texts[] = { { "iv", iv }, { "wk", wrapped }, { "code", encoded } };
    bool written = extension != nullptr;
    for (const auto &each : texts)
        written = written
            && !fz_xml_set_text(ctx,
                fz_xml_append_child(ctx, extension, "Property", fz_xml_new_attribute(ctx, "Name", each.name)),
                each.text.c_str());
    ofd_set_entry_state(places->list, ENTRY_CHANGED);
    if (!written)
        places->remove();
    return written;
}

int ofd_add_permissions_encrypt(fz_context *ctx, ofd_document *doc, const char *password)
{
    Places places(ctx, doc);
    if (!places.document.root())
        return OFD_ERROR_NO_NODE;
    if (!password) {
        places.remove();
        return 0;
    }
    if (places.extension() || places.element()) {
        fz_warn(ctx, "already has PermissionsEncrypt, need to clear it first");
        return OFD_ERROR_GENERIC;
    }
    return writeLock(&places, password) ? 0 : int(OFD_ERROR_GENERIC);
}

int ofd_document_property_verify(fz_context *ctx, ofd_document *doc, const char *password)
{
    if (!doc || !password)
        return OFD_ERROR_ARGUMENT;
    const Places places(ctx, doc);
    if (!places.document.root())
        return OFD_ERROR_NO_NODE;
    if (!places.extension() && !places.element())
        return OFD_ERROR_NO_PASSWORD;
    const char *iv = textOf(places, "iv"), *wrapped = textOf(places, "wk"), *text = textOf(places, "code");
    sm4crypto key;
    sm4_bytes code, plain;
    if (!sm4crypto_set_iv(&key, iv) || !wrapped || !base64_standard_decode(text, &code))
        return OFD_ERROR_GENERIC;
    // The key already tells a wrong password; other programs check with a text of their own.
    const bool right = sm4crypto_set_encryptwk(&key, wrapped, password)
        && sm4crypto_decrypt(&key, code.data(), code.size(), &plain) && plain.size() == strlen(checkText);
    return right ? 0 : int(OFD_ERROR_WRONG_PASSWORD);
}
