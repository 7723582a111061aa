// Signing.
#include "crypto/base64.h"
#include "crypto/ses.h"
#include "crypto/sm4crypto.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/verify.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"
#include "engine/table/page_list.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <cstring>

// An operation of the provider as the table answers it, with its words for the user.
static kwpw_result answer(kwpw_document *doc, const ofd_provider &provider, int code)
{
    // Zero is the one success code: the drawings go because the page may look different now, and
    // last_error is left alone.
    if (code == 0) {
        kwpw_forget_drawings(doc);
        return KWPW_OK;
    }
    // A bad argument goes back as it is and leaves last_error untouched, unlike the failures
    // below.
    if (code == KWPW_BAD_ARGUMENT)
        return code;
    // The provider's own words win. The general text steps in only for a failure without words; a
    // cancelled signing without words leaves last_error empty, so the user is not told of a
    // failure.
    doc->last_error = provider.message.empty() && code != SIGN_CANCELLED ? "签章失败" : provider.message;
    return code == SIGN_CANCELLED ? KWPW_SIGN_REFUSED : KWPW_SIGN_FAILED;
}

// The one road to every signature that is made here.
static kwpw_result sign(kwpw_document *doc, ofd_provider *provider, const ofd_sign_request &request)
{
    // A refusal ends here, before the provider is asked for anything.
    if (const kwpw_result result = kwpw_refuse_signing(doc))
        return result;
    // answer() holds a reference to the provider, so it sees the message that the signing call
    // left in it.
    return answer(doc, *provider, doc->kind->sign(doc->ctx, doc, provider, request));
}

// Null data or a length below 1 gives an empty string. The length is explicit, so zero bytes
// inside a seal or an id do not end it early.
static std::string bytes(const void *data, int length)
{
    return { static_cast<const char *>(data), size_t(data && length > 0 ? length : 0) };
}

namespace {

// What all signing operations do before and after they have found their places.
struct SealOperation {
    // A constructor cannot return a code, so the verdict waits in result. Callers must look at it
    // before they use anything else here, since doc may be null.
    SealOperation(kwpw_document *doc, const ofd_sign_interface *provider, const void *seal, int seal_length,
        const void *seal_id, int seal_id_length, float width, float height)
        : doc(doc)
        , provider(provider)
    {
        request.seal = bytes(seal, seal_length);
        request.seal_id = bytes(seal_id, seal_id_length);
        place.width = width;
        place.height = height;
        // Asking for width > 0 inside the negation also turns NaN away. The document is asked
        // whether it can be signed only after the null checks, and one that cannot gives its own
        // reason. An empty seal passes here, an empty seal id does not.
        result = !doc || !provider || request.seal_id.empty() || !(width > 0 && height > 0) || width > 10000
                || height > 10000
            ? KWPW_BAD_ARGUMENT
            : kwpw_has(doc, &kwpw_kind::sign) ? KWPW_OK
                                              : kwpw_why_not_edit(doc);
    }
    // Fractions stay; px become mm.
    void at(float x, float y)
    {
        // Both numbers must lie strictly between 0 and 1 to count as fractions. 0.5 and 0.25 stay
        // as they are, but 0.5 and 20 are both taken as px, and so are 0 and 1.
        const bool fraction = x > 0 && x < 1 && y > 0 && y < 1;
        place.x = fraction || !doc ? x : kwpw_mm(doc, x);
        place.y = fraction || !doc ? y : kwpw_mm(doc, y);
    }
    // The pages come back ascending and each once, so 3, 1, 3 becomes 1, 3 and no page is stamped
    // twice. A negative page count is taken as 0.
    std::vector<int> pages(const char *text) const
    {
        std::vector<int> pages = kwpw_parse_pages(text, std::max(kwpw_count_pages(doc), 0));
        std::sort(pages.begin(), pages.end());
        // unique only drops equal neighbours, so the sorting has to come first.
        pages.erase(std::unique(pages.begin(), pages.end()), pages.end());
        return pages;
    }
    // Call at() before this: the stamps are worked out from place as it stands now.
    void placeOn(const std::vector<int> &pages)
    {
        request.stamps = ofd_place_on_pages(sheets(), place, pages);
    }
    // They notice a seal that its page cuts off, unless it has no room for one of the seal's own size. Parts
    // of one are as they should be.
    ofd_sheets sheets()
    {
        const float nearly = 0.9f, rounded = 1;
        // A seal counts as stretched when the wanted width exceeds its stated one by more than 1:
        // with 40 stated, 40.5 is still rounding and 42 is stretched. A seal that cannot be read
        // never counts as stretched.
        ses_seal stated;
        const bool isStretched = ses_read_seal(der_from(request.seal), &stated)
            && place.width > float(stated.width) + rounded;
        const ofd_sheets all = doc->kind->sheets(doc->ctx, doc);
        // The wrapper calls stamp of the untouched copy, else it would call itself. It also writes
        // to isCut through this, so the sheets must not outlive the operation.
        ofd_sheets noticing = all;
        noticing.stamp = [=](int page, const ofd_box &seal, bool own) {
            const ofd_box sheet = ofd_rect_box(all.box(page, own)),
                          part = ofd_rect_box(fz_intersect_rect(ofd_box_rect(seal), ofd_box_rect(sheet)));
            // The visible area is held against the largest one this sheet could show. A 40 x 40
            // seal half off a large sheet shows 800, less than 0.9 * 1600 = 1440, and is cut; with
            // 2 over the edge it shows 1520 and passes. On a 30 x 30 sheet 900 is all there can
            // be, so a seal that covers the sheet passes unless it is stretched. Once set, isCut
            // stays set for all later pages.
            isCut = isCut
                || (!own
                    && (part.w * part.h < nearly * std::min(seal.w, sheet.w) * std::min(seal.h, sheet.h)
                        || (isStretched && seal.w > sheet.w && seal.h > sheet.h)));
            // A cut seal is still stamped here; sign() decides whether that matters.
            return all.stamp(page, seal, own);
        };
        return noticing;
    }
    // Comes last, when the stamps are placed and isCut is final.
    kwpw_result sign()
    {
        // A provider may come without params; then neither of the two checks below applies.
        const oes_params *params = provider.table->params;
        if (params && params->closed_seal && !kwpw_has(doc, ofd_do_integrity)) {
            doc->last_error = "封闭章只能加盖在 OFD 文档上";
            return KWPW_SIGN_FAILED;
        }
        // Refused before the provider signs, so the document is unchanged. last_error is not set:
        // the code alone tells the caller why.
        if (params && params->sound_only && isCut)
            return KWPW_SEAL_UNSEEN;
        request.document_name = doc->file_name;
        // Without the :: this would name the method itself, which hides the function of the file.
        return ::sign(doc, &provider, request);
    }

    kwpw_document *doc;
    ofd_provider provider;
    // Filled in stages: seal and id by the constructor, stamps by the placing step, the document's
    // name by sign().
    ofd_sign_request request;
    // Width and height are taken as given; only the position is converted, by at() or by the
    // caller.
    ofd_stamp_request place;
    // Holds the constructor's verdict only; placing and signing do not change it.
    kwpw_result result;
    // Set while stamps are placed through sheets(), so it stays false for places found in another
    // way.
    bool isCut = false;
};

} // namespace

kwpw_result kwpw_sign_page_with_annot(kwpw_document *doc, const ofd_sign_interface *provider,
    const void *seal, int seal_length, const void *seal_id, int seal_id_length, float x, float y, float width,
    float height, int page, kwpw_annot *annot)
{
    SealOperation operation(doc, provider, seal, seal_length, seal_id, seal_id_length, width, height);
    // An annotation of another document is a bad argument; null means that there is none.
    if (operation.result || (annot && kwpw_owner(annot) != doc))
        return operation.result ? operation.result : KWPW_BAD_ARGUMENT;
    operation.at(x, y);
    operation.request.annot = kwpw_record(annot);
    operation.placeOn({ page });
    return operation.sign();
}

kwpw_result kwpw_sign_page(kwpw_document *doc, const ofd_sign_interface *provider, const void *seal,
    int seal_length, const void *seal_id, int seal_id_length, float x, float y, float width, float height,
    int page)
{
    return kwpw_sign_page_with_annot(
        doc, provider, seal, seal_length, seal_id, seal_id_length, x, y, width, height, page, nullptr);
}

kwpw_result kwpw_sign_pages(kwpw_document *doc, const ofd_sign_interface *provider, const void *seal,
    int seal_length, const void *seal_id, int seal_id_length, float x, float y, float width, float height,
    const char *pages)
{
    SealOperation operation(doc, provider, seal, seal_length, seal_id, seal_id_length, width, height);
    if (operation.result || !pages)
        return operation.result ? operation.result : KWPW_BAD_ARGUMENT;
    operation.at(x, y);
    // One position serves all the pages, each converted only once by at() above.
    operation.placeOn(operation.pages(pages));
    return operation.sign();
}

kwpw_result kwpw_sign_cross_page(kwpw_document *doc, const ofd_sign_interface *provider, const void *seal,
    int seal_length, const void *seal_id, int seal_id_length, float y, float width, float height, int side,
    int style, float first_ratio, int split_count, const char *page_ratios)
{
    SealOperation operation(doc, provider, seal, seal_length, seal_id, seal_id_length, width, height);
    // Both ends of each range are allowed, and a NaN ratio fails the comparison. Only style 5
    // cannot do without page_ratios.
    const bool sound = side >= 0 && side <= 2 && style >= 0 && style <= 5 && first_ratio >= 0
        && first_ratio <= 1 && (style != 5 || page_ratios);
    if (operation.result || !sound)
        return operation.result ? operation.result : KWPW_BAD_ARGUMENT;
    // at() does not fit here: it wants x to be a fraction too, and with no x given it would take a
    // y of 0.3 as px.
    operation.place.y = y > 0 && y < 1 ? y : kwpw_mm(doc, y);
    operation.request.clipped = true;
    // A std::string must not be made from a null pointer, so missing ratios become an empty one.
    const ofd_cross_page cross = { side, style, first_ratio, split_count,
        page_ratios ? page_ratios : std::string() };
    // These are the plain sheets of the document, not those of operation.sheets(): a seal shared
    // out over page edges is meant to be cut, and must not set isCut and be refused for it.
    if (!ofd_place_cross_page(
            doc->kind->sheets(doc->ctx, doc), operation.place, cross, &operation.request.stamps))
        return KWPW_BAD_ARGUMENT;
    return operation.sign();
}

kwpw_result kwpw_sign_keyword(kwpw_document *doc, const ofd_sign_interface *provider, const void *seal,
    int seal_length, const void *seal_id, int seal_id_length, float width, float height, const char *keyword,
    const char *pages, int first_only)
{
    SealOperation operation(doc, provider, seal, seal_length, seal_id, seal_id_length, width, height);
    if (operation.result || !keyword || !*keyword)
        return operation.result ? operation.result : KWPW_BAD_ARGUMENT;
    operation.request.clipped = true;
    const std::vector<int> list = operation.pages(pages);
    // The places come from the keyword, so at() is not needed. The sheets that notice are used, as
    // a word near the edge can push its seal off the page.
    operation.request.stamps = ofd_place_on_keyword(
        operation.sheets(), operation.place, keyword, list, first_only != 0);
    return operation.sign();
}

// ---- signatures without a seal ----

static kwpw_result whyNot(kwpw_document *doc, const void *provider, const char *cert_id, int length)
{
    if (!doc || !provider || !cert_id || length < 1)
        return KWPW_BAD_ARGUMENT;
    // Both signatures without a seal need a document that can do integrity, even the one that goes
    // through sign().
    return kwpw_has(doc, ofd_do_integrity) ? KWPW_OK : kwpw_why_not_edit(doc);
}

kwpw_result kwpw_sign_certificate(
    kwpw_document *doc, const ofd_sign_interface *provider, const char *cert_id, int length)
{
    if (const kwpw_result result = whyNot(doc, provider, cert_id, length))
        return result;
    ofd_provider signer(provider);
    ofd_sign_request request;
    // No seal and no stamps are set; the certificate's id travels in the field that otherwise
    // holds the seal's id.
    request.plain = true;
    request.seal_id = bytes(cert_id, length);
    request.document_name = doc->file_name;
    return sign(doc, &signer, request);
}

kwpw_result kwpw_do_integrity(
    kwpw_document *doc, const ofd_sign_interface *provider, const char *cert_id, int length)
{
    if (const kwpw_result result = whyNot(doc, provider, cert_id, length))
        return result;
    // This operation does not go through sign(), so it has to ask for the refusal itself.
    if (const kwpw_result result = kwpw_refuse_signing(doc))
        return result;
    ofd_provider signer(provider);
    const std::string certificate = bytes(cert_id, length);
    return answer(doc, signer, kwpw_ask(doc, __func__, -1, [&](fz_context *ctx, ofd_document *ofd) {
        return ofd_do_integrity(ctx, ofd, &signer, certificate);
    }));
}

kwpw_result kwpw_file_do_integrity(
    const char *src, const char *dst, const ofd_sign_interface *provider, const char *cert_id, int length)
{
    return kwpw_change_file(
        src, dst, [&](kwpw_document *doc) { return kwpw_do_integrity(doc, provider, cert_id, length); });
}

kwpw_result kwpw_verify_integrity(kwpw_document *doc, const ofd_sign_interface *provider)
{
    if (!doc || !provider)
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, ofd_verify_integrity))
        return KWPW_NOT_PROVIDED;
    ofd_provider checker(provider);
    const int code = kwpw_ask(doc, __func__, -1, ofd_verify_integrity, &checker);
    // Verifying changes nothing, so this does not go through answer() and the drawings stay. The
    // provider's words come first here too, then the text for the verdict.
    if (code)
        doc->last_error = checker.message.empty() ? kw_verdict_text(code) : checker.message;
    return kwpw_answer(doc, code);
}

kwpw_result kwpw_file_verify_integrity(const char *path, const ofd_sign_interface *provider)
{
    return kwpw_with_file(path, [&](kwpw_document *doc) { return kwpw_verify_integrity(doc, provider); });
}

// ---- removing ----

kwpw_result kwpw_sign_delete(kwpw_document *doc, const ofd_sign_interface *provider, kwpw_sign *sign)
{
    if (!doc || !sign)
        return KWPW_BAD_ARGUMENT;
    ofd_provider canceller(provider);
    // The handle is the signature's own address under another type, so nothing is looked up or
    // converted.
    const auto signature = reinterpret_cast<ofd_signature *>(sign);
    if (!kwpw_has(doc, &kwpw_kind::cancel_signature))
        return KWPW_NO_VERIFY;
    return answer(doc, canceller, doc->kind->cancel_signature(doc->ctx, doc, &canceller, signature));
}

kwpw_result kwpw_clear_signs(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [doc](fz_context *ctx, ofd_document *ofd) {
        // Forgotten before the removal, so no old drawing is left even if that fails halfway.
        kwpw_forget_drawings(doc);
        return ofd_clear_signatures(ctx, ofd);
    });
}

// ---- copies whose seals are gray ----

kwpw_result kwpw_save_as_gray_seal(kwpw_document *doc, const char *path)
{
    if (!doc || !path || !*path)
        return KWPW_BAD_ARGUMENT;
    kwpw_judge_seals(doc, true);
    const kwpw_result result = kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        return kwpw_written(doc, ofd_save_with_gray_seals(ctx, ofd, path));
    });
    // Damage is looked for on all pages, but only once the copy is written; a failed save keeps
    // its own code.
    return result == KWPW_OK ? kwpw_tell_damage(doc, kwpw_parse_pages("all", kwpw_count_pages(doc)), true)
                             : result;
}

kwpw_result kwpw_convert_to_gray_seal(const char *src, const char *dst)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    return kwpw_with_file(src, [&](kwpw_document *doc) { return kwpw_save_as_gray_seal(doc, dst); });
}

// ---- self-tests ----

// The key that this password must give, and a text that must survive Base64.
int kwpw_run_self_test()
{
    // Each stage has its own negative code, so the result tells where it stopped; 0 means that all
    // of them passed.
    static const unsigned char key[16] = { 0xad, 0x1f, 0xde, 0x0a, 0x7b, 0xf8, 0xad, 0x2f, 0xb2, 0xb2, 0xd2,
        0x49, 0x04, 0xc9, 0xbe, 0x34 };
    sm4_bytes derived, decoded;
    if (!sm4crypto_kdf("20230718", 8, sizeof key, &derived) || memcmp(derived.data(), key, sizeof key) != 0)
        return -1;
    const std::string text = base64_standard_encode(key, sizeof key);
    if (!base64_standard_decode(text.c_str(), &decoded))
        return -2;
    // derived equals key since the first check, so this compares the decoded bytes with what was
    // encoded.
    if (decoded != derived)
        return -3;
    sm4crypto crypto, other;
    std::string iv, wrapped;
    sm4_bytes secret, plain;
    // The text is encrypted before the password changes. The second object gets only the IV, the
    // rewrapped key and the new password, so it can decrypt only if rewrapping kept the working
    // key. The chain stops at the first step that fails.
    const bool done = sm4crypto_get_iv(&crypto, &iv) && sm4crypto_get_encryptwk(&crypto, &wrapped, "123456")
        && sm4crypto_encrypt(&crypto, key, sizeof key, &secret)
        && sm4crypto_rewrap_encryptwk(&crypto, &wrapped, "654321") && sm4crypto_set_iv(&other, iv.c_str())
        && sm4crypto_set_encryptwk(&other, wrapped.c_str(), "654321")
        && sm4crypto_decrypt(&other, secret.data(), secret.size(), &plain);
    // -4 means that a step failed, -5 that all steps ran but gave another text back.
    return !done ? -4 : plain == derived ? 0 : -5;
}

int kwpw_sm4_cert_self_test(const ofd_sign_interface *, const char *, const char *) { return -1; }
