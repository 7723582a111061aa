#include "engine/pdf/sign_verify.h"

#include "crypto/pdf_value.h"
#include "crypto/ses.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/share_work.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/places.h"
#include "engine/ofd/sign/verify.h"
#include "engine/pdf/beginning.h"
#include "engine/pdf/plain.h"
#include "engine/pdf/sign_records.h"
#include "engine/pdf/sign_changes.h"
#include "engine/records/find_out.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <cstring>
#include <unistd.h>
#include <unordered_map>
#include <utility>

struct kw_pdf_checked_value {
    kw_pdf_signature_value value;
    kw_pdf_value_info info;
    int code = 0;
    kw_finding<int> hidden_page = { -1, nullptr }; // kw_pdf_hides_content, once that was asked
    // How the document differs from what was signed, and the later signatures that show something; `edited`:
    // as it was changed here meanwhile.
    bool compared = false, edited = false;
    kw_finding<int> changes = { 0, "签章过多" };
    std::vector<int> changed_pages = {}; // of them, from 1
    std::vector<int> later = {};
};

struct kw_pdf_digesting {
    int id;
    fz_stream *file; // a reference
    kw_pdf_checked_value result;
    bool done;
};

struct kw_pdf_checked_values {
    fz_stream *file; // a reference, so that no other file takes its place in memory
    kw_pdf_places places;
    kw_findings readings; // how others may read the file, and see its pages
    std::unordered_map<int, kw_pdf_checked_value> by_id;
};

void kw_pdf_drop_checked_values(fz_context *ctx, kw_pdf_checked_values **values)
{
    if (*values)
        fz_drop_stream(ctx, (*values)->file);
    delete std::exchange(*values, nullptr);
}

namespace {

// Up to `length` bytes of the document's own file; -1 when it cannot be read.
int64_t readFile(fz_context *ctx, pdf_document *pdf, int64_t offset, unsigned char *bytes, size_t length)
{
    return kw_find_out(ctx, "what was signed", int64_t(-1), [=] {
        fz_seek(ctx, pdf->file, offset, SEEK_SET);
        return int64_t(fz_read(ctx, pdf->file, bytes, length));
    }).value;
}

// What stands in the gap is not signed: nothing but the value may be read from there.
bool coversFile(fz_context *ctx, pdf_document *pdf, const kw_pdf_checked_values *checked,
    const kw_pdf_signature_value &value)
{
    const int64_t *range = value.range, size = pdf->file_size;
    const int64_t longest = 1 << 26; // no signature fills that
    const auto isContents = [&](std::string gap) {
        return readFile(ctx, pdf, range[1], reinterpret_cast<unsigned char *>(gap.data()), gap.size())
            == int64_t(gap.size())
            && kw_ascii_lower(gap) == "<" + kw_pdf_hexadecimal(der_from(value.contents)) + ">";
    };
    return value.has_range && range[0] == 0 && range[1] > 0 && range[2] > range[1] && range[3] > 0
        && range[2] <= size && range[3] <= size - range[2] && range[2] - range[1] < longest
        && isContents(std::string(size_t(range[2] - range[1]), '\0'))
        && checked->places.is_string(range[1], range[2]);
}

std::string methodName(const kw_pdf_value_info &info)
{
    const algorithm *method = algorithm_find(info.digest_method);
    const x509_ptr signer = x509_read(der_from(info.signer));
    const EVP_PKEY *const key = signer ? X509_get0_pubkey(signer.get()) : nullptr;
    const std::string kind = key ? EVP_PKEY_get0_type_name(key) : "RSA";
    return kind == "ED25519" || kind == "ED448" ? kind
        : !method || !method->digest            ? "unknow"
        : method->digest + std::string(info.sm2 ? "WithSM2" : kind == "EC" ? "WithECDSA" : "WithRSA");
}

// Whether the signer has signed these bytes. False when they cannot all be read.
bool verifyValue(kw_pdf_checked_value *one, const kw_pdf_read &read)
{
    const kw_pdf_signature_value &value = one->value;
    bool whole = true;
    const byte_source data = [&](const byte_sink &sink) {
        std::vector<unsigned char> block(1 << 16);
        for (int part = 0; part < 4; part += 2)
            for (int64_t done = 0, count = 0; done < value.range[part + 1]; done += count) {
                const int64_t left = value.range[part + 1] - done;
                count = read(value.range[part] + done, block.data(),
                    size_t(std::min<int64_t>(left, int64_t(block.size()))));
                if (count <= 0)
                    return whole = false;
                sink({ block.data(), size_t(count) });
            }
        return true;
    };
    one->code = kw_pdf_value_verify(
        value.sub_filter, der_from(value.contents), data, der_from(value.certificate), &one->info);
    return whole;
}

bool isSame(const kw_pdf_signature_value &a, const kw_pdf_signature_value &b)
{
    return a.has_range == b.has_range && std::equal(a.range, a.range + 4, b.range) && a.contents == b.contents
        && a.sub_filter == b.sub_filter && a.certificate == b.certificate;
}

kw_pdf_checked_value &checkValue(fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, int id,
    const kw_pdf_signature_value &value)
{
    kw_pdf_checked_value &one = checked->by_id[id];
    if (isSame(one.value, value))
        return one;
    one = { value, {}, SES_BAD_SIGNATURE };
    if (coversFile(ctx, pdf, checked, value))
        verifyValue(&one, [=](int64_t place, unsigned char *bytes, size_t length) {
            return readFile(ctx, pdf, place, bytes, length);
        });
    return one;
}

bool isForeign(int code) { return code == SES_UNSUPPORTED || code == SES_UNUSABLE_KEY; }

// Later signatures are asked for what they have found themselves.
void compareWithSigned(fz_context *ctx, pdf_document *pdf, const char *password,
    kw_pdf_checked_values *checked, int id, kw_pdf_checked_value *own)
{
    const char *untold = nullptr;
    own->later.clear();
    own->changed_pages.clear();
    const kw_pdf_value_judge judge = [&](int other) -> int64_t {
        const auto known = checked->by_id.find(other);
        if (known == checked->by_id.end() || !known->second.compared
            || (known->second.changes.value & PDF_PAGES_CHANGED))
            return 0;
        untold = untold ? untold : known->second.changes.untold;
        own->later.push_back(other);
        return known->second.value.end();
    };
    own->changes = kw_find_out(ctx, "what was changed since a signature", 0,
        [&] { return kw_pdf_changed_since(
                ctx, pdf, password, id, own->value.end(), judge, &own->changed_pages); });
    own->changes.untold = own->changes.untold ? own->changes.untold : untold;
    own->compared = true;
    std::sort(own->later.begin(), own->later.end());
}

// Compares the signature and those after it, the latest first: each is asked by all before it.
void compareFrom(fz_context *ctx, pdf_document *pdf, const char *password, kw_pdf_checked_values *checked,
    int id, int64_t from)
{
    const bool edited = pdf_has_unsaved_changes(ctx, pdf);
    std::vector<std::pair<int64_t, int>> ends;
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        kw_pdf_signature_value value;
        if ((edited || !checked->by_id.count(signature->id))
            && kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.end() >= from)
            checkValue(ctx, pdf, checked, signature->id, value);
        const auto known = checked->by_id.find(signature->id);
        if (known != checked->by_id.end() && known->second.value.end() >= from
            && (known->second.code == 0 || isForeign(known->second.code)))
            ends.emplace_back(known->second.value.end(), signature->id);
    }
    // MuPDF looks for each object of the document in one revision after the other.
    const int64_t objects = std::max(pdf_xref_len(ctx, pdf), 1),
                  most = std::clamp<int64_t>(40000000 / (objects * pdf->num_xref_sections), 4, 200);
    std::sort(ends.rbegin(), ends.rend());
    ends.resize(std::min(ends.size(), size_t(most)));
    for (const auto &[end, other] : ends) {
        kw_pdf_checked_value &one = checked->by_id[other];
        if (one.compared && !one.edited && !(edited && other == id))
            continue;
        compareWithSigned(ctx, pdf, password, checked, other, &one);
        one.edited = edited;
    }
}

// How far good signatures and timestamps reach.
int64_t signedEnd(const kw_pdf_checked_values *checked)
{
    int64_t end = 0;
    for (const auto &each : checked->by_id)
        end = each.second.code == 0 ? std::max(end, each.second.value.end()) : end;
    return end;
}

// Somebody whom nobody here knows, or who has signed in a way that is not understood here: what he shows on
// the pages could be anything. So could the picture of a timestamp: its maker gives one to everybody, and has
// seen no page.
bool isStranger(const kw_pdf_checked_value &signature, ofd_provider *provider)
{
    const kw_pdf_value_info &info = signature.info;
    return isForeign(signature.code) || info.weak_digest || info.is_timestamp
        || !provider->trusts(info.signer, info.carried, signing_time(info.time ? info.time : time(nullptr)));
}

// Whoever signs a form that its author has opened to others knows that they go on filling it in. Only the
// first signature is an author's (12.8.2.2).
bool isOpenForm(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, kw_pdf_checked_values *checked, int64_t end)
{
    const kw_pdf_signature_list &all = kw_pdf_listed_signatures(ctx, pdf);
    const int first = all.empty() ? 0 : all.front()->id;
    const bool opens = first && kw_find_out(ctx, "a signature's rights", false, [&] {
        return kw_pdf_opens_form(ctx, pdf, first);
    }).value;
    kw_pdf_signature_value value;
    return opens && kw_pdf_read_signature_value(ctx, pdf, first, &value) && value.end() < end
        && checkValue(ctx, pdf, checked, first, value).code == 0
        && !isStranger(checked->by_id[first], provider);
}

// What others have changed since, and the signer does not answer for.
void judgeChanges(fz_context *ctx, pdf_document *pdf, ofd_provider *provider, kw_pdf_checked_values *checked,
    ofd_signature *signature)
{
    const kw_pdf_checked_value &own = checked->by_id[signature->id];
    kw_findings *found = &signature->findings;
    const int changes = own.changes.value;
    const auto add = [&](int change, int code) {
        if (changes & change)
            found->push_back({ code });
    };
    signature->open_parts = signedEnd(checked) < pdf->file_size ? KWPW_OPEN_LATER_STATE : 0;
    if (changes & PDF_PAGES_CHANGED) {
        found->push_back({ KWPW_PAGES_CHANGED, {}, kw_pages_place(own.changed_pages) });
        return;
    }
    if (own.changes.untold)
        found->push_back(kw_untold(own.changes.untold, "签章之后文档是否被修改"));
    // Who repairs a file in his own way may find other objects in what nobody has signed.
    if ((changes & PDF_CHANGED_OTHERWISE) || (pdf->repair_attempted && signature->open_parts))
        found->push_back({ CHANGED_LATER });
    add(PDF_ATTACHED, ATTACHED_LATER);
    if (changes & PDF_COMMENTED)
        found->push_back({ COMMENTED_LATER, {}, kw_pages_place(own.changed_pages) });
    add(PDF_MASKED, MASKED);
    if (!own.later.empty())
        found->push_back({ SEALED_LATER, "之后又加盖了签章，其图案不受该签章保护" });
    if (signature->open_parts)
        found->push_back({ SAVED_LATER, "签章之后文件又保存过新的版本，页面内容没有改变" });
    if (changes & PDF_FILLED_IN)
        signature->open_parts |= KWPW_OPEN_FORM;
    add(PDF_FILLED_IN,
        (changes & PDF_CERTIFIED) || isOpenForm(ctx, pdf, provider, checked, own.value.end())
            ? FILLED_IN
            : FILLED_IN_LATER);
    if (std::any_of(own.later.begin(), own.later.end(),
            [&](int other) { return isStranger(checked->by_id[other], provider); }))
        found->push_back({ SEALED_BY_STRANGER });
}

// Anybody can make a seal that fits its own value. Who may make seals is for the provider to say. It does not
// know of `since`, which proves that the seal was there before its maker or signer was revoked.
void judgeMaker(ofd_provider *provider, const std::string &contents, int64_t since, kw_findings *found)
{
    der_element value;
    ses_signature signature;
    ses_seal seal;
    if (!provider->table || !der_reader(der_from(contents)).next(&value)
        || !ses_read_signature(value.whole, &signature) || !ses_read_seal(signature.seal, &seal))
        return; // no provider, or no seal: then the certificate alone is judged
    const int code = provider->verify(signature.seal.text(), signature.property.text(), signature.hash.text(),
        signature.method.text(), der_time_text(signature.time), value.whole.text(), 0);
    const std::string words = provider->message;
    if (code
        && !(code == SIGN_IN_DOUBT && since
            && provider->trusts(seal.maker.text(), {}, signing_time(seal.made, since))))
        found->push_back({ code, words });
}

// What the signature says of itself.
void describe(fz_context *ctx, pdf_document *pdf, ofd_provider *provider, const kw_pdf_signature_value &value,
    const kw_pdf_value_info &info, ofd_signature *signature)
{
    const std::string seal = kw_pdf_signature_files(ctx, pdf, signature->id).seal;
    if (signature->seal.id.empty() && !seal.empty())
        provider->seal_info(seal, &signature->seal);
    ofd_keep_value(provider, info, signature);
    signature->stated_signer = info.signer.empty() ? value.stated_signer : "";
    signature->seal.method = methodName(info);
}

// Whether the pages say what a signature with a good value has signed.
void judgePages(fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, ofd_signature *signature)
{
    kw_findings *found = &signature->findings;
    const std::vector<int> &later = checked->by_id[signature->id].later;
    kw_pdf_drawn_page drawn;
    // Whoever signs later answers for his picture, but not for what it hides.
    for (ofd_signature *other : kw_pdf_listed_signatures(ctx, pdf)) {
        if (!std::binary_search(later.begin(), later.end(), other->id))
            continue;
        kw_finding<int> &hidden = checked->by_id[other->id].hidden_page;
        if (hidden.value < 0 || hidden.untold)
            hidden = kw_pdf_hides_content(ctx, pdf, other, &drawn);
        if (hidden.untold)
            found->push_back(kw_untold(hidden.untold, "之后的签章是否遮盖文档内容"));
        else if (hidden.value)
            found->push_back(
                { SEAL_COVERS, "之后的签章图案遮盖了" + kw_page_place(hidden.value) + "的内容" });
    }
    fz_drop_display_list(ctx, drawn.content);
    found->insert(found->end(), checked->readings.begin(), checked->readings.end());
}

// When a timestamp of the whole document, which came later, proves that the signature was there; 0 without a
// trusted one. All later ones were checked.
int64_t stampedSince(ofd_provider *provider, const kw_pdf_checked_values *checked, int64_t end)
{
    int64_t first = 0;
    for (const auto &[id, one] : checked->by_id)
        if (one.code == 0 && one.value.end() > end && one.value.sub_filter == "ETSI.RFC3161"
            && ofd_judge_timestamp(provider, one.info.timestamp_state, one.info.timestamp) == 0)
            first = first ? std::min(first, one.info.time) : one.info.time;
    return first;
}

// Whoever protects a document can have each password lead to a key of its own, and so to other pages. The
// rights are kept under the true one (ISO 32000-2, 7.6.4.4.12).
bool hasOtherKeys(fz_context *ctx, pdf_document *pdf)
{
    pdf_crypt *crypt = kw_pdf_crypt(pdf);
    if (!crypt || pdf_crypt_revision(ctx, crypt) < 5)
        return false;
    pdf_obj *protection = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Encrypt)), *own = nullptr;
    if (const int number = pdf_to_num(ctx, protection)) // its strings are not encrypted
        own = pdf_load_unencrypted_object(ctx, pdf, number);
    protection = own ? own : protection; // packed ones never are
    size_t length = 0;
    const char *sealed = pdf_to_string(ctx, pdf_dict_get(ctx, protection, PDF_NAME(Perms)), &length);
    unsigned char plain[16] = {}, start[16] = {};
    fz_aes aes;
    if (length >= sizeof plain && !fz_aes_setkey_dec(&aes, pdf_crypt_key(ctx, crypt), 256))
        fz_aes_crypt_cbc(&aes, FZ_AES_DECRYPT, sizeof plain, start,
            reinterpret_cast<const unsigned char *>(sealed), plain);
    pdf_drop_obj(ctx, own);
    const unsigned rights = plain[0] | plain[1] << 8 | plain[2] << 16 | unsigned(plain[3]) << 24;
    return memcmp(plain + 9, "adb", 3) != 0 || rights != unsigned(pdf_crypt_permissions(ctx, crypt));
}

kw_pdf_checked_values *newValues(fz_context *ctx, pdf_document *pdf)
{
    const auto checked = new kw_pdf_checked_values{ fz_keep_stream(ctx, pdf->file), {}, {}, {} };
    kw_findings *found = &checked->readings;
    kw_find_out(ctx, found, "文件是否只有一种读法", [&] {
        kw_pdf_places &places = checked->places;
        for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf))
            if (kw_pdf_signature_value value;
                kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.has_range)
                places.signed_ends.push_back(value.end());
        std::sort(places.signed_ends.begin(), places.signed_ends.end()); // what follows may be anybody's
        if (pdf->file)
            kw_pdf_settle(ctx, pdf, &places);
        for (const auto &[rule, object] : places.doubts)
            found->push_back({ OTHER_READING, rule, object ? "对象 " + std::to_string(object) : "" });
        if (hasOtherKeys(ctx, pdf))
            found->push_back({ OTHER_READING, "不同的口令打开不同的内容" });
        if (!kw_pdf_has_proper_pages(ctx, pdf))
            found->push_back({ OTHER_READING, "页面列表不符合 PDF 标准" });
    });
    kw_find_out(
        ctx, found, "其他程序显示和打印的内容是否相同", [&] { kw_pdf_doubt_pages(ctx, pdf, true, found); });
    return checked;
}

// While the file is read for the first time, the signature is digested.
void fitValues(fz_context *ctx, pdf_document *pdf, int id, kw_pdf_checked_values **checked)
{
    if (*checked && (*checked)->file != pdf->file)
        kw_pdf_drop_checked_values(ctx, checked);
    if (*checked)
        return;
    const int64_t least = 1 << 17, most = 16 << 20; // for a larger one nobody waits with the document locked
    kw_pdf_signature_value value;
    const bool beside = pdf->file && pdf->file_size >= least && pdf->file_size <= most
        && kw_steady_descriptor(pdf->file) >= 0 && kw_pdf_read_signature_value(ctx, pdf, id, &value)
        && value.has_range;
    kw_pdf_digesting work = { id, pdf->file, { value, {}, 0 }, false };
    kw_share_work(
        beside, [&] { kw_pdf_digest(&work); }, [&] { *checked = newValues(ctx, pdf); });
    if (work.done && coversFile(ctx, pdf, *checked, value))
        (*checked)->by_id[id] = work.result;
}

} // namespace

kw_pdf_digesting *kw_pdf_begin_digesting(
    fz_context *ctx, pdf_document *pdf, int id, kw_pdf_checked_values **checked)
{
    kw_pdf_signature_value value;
    if (kw_steady_descriptor(pdf->file) < 0 || !kw_pdf_read_signature_value(ctx, pdf, id, &value))
        return nullptr;
    fitValues(ctx, pdf, id, checked);
    const auto known = (*checked)->by_id.find(id);
    if ((known != (*checked)->by_id.end() && isSame(known->second.value, value))
        || !coversFile(ctx, pdf, *checked, value))
        return nullptr;
    return new kw_pdf_digesting{ id, fz_keep_stream(ctx, pdf->file), { value, {}, 0 }, false };
}

void kw_pdf_digest(kw_pdf_digesting *work)
{
    work->done = verifyValue(&work->result,
                     [=](int64_t place, unsigned char *bytes, size_t length) -> int64_t {
                         return kw_may_go_on(0, 0)
                             ? pread(kw_steady_descriptor(work->file), bytes, length, place)
                             : -1;
                     })
        && kw_is_steady(work->file);
}

void kw_pdf_end_digesting(fz_context *ctx, kw_pdf_digesting *work, kw_pdf_checked_values *checked)
{
    if (work->done && checked && checked->file == work->file)
        checked->by_id[work->id] = work->result;
    fz_drop_stream(ctx, work->file);
    delete work;
}

int kw_pdf_verify_signature(fz_context *ctx, pdf_document *pdf, const std::string &password,
    ofd_provider *provider, ofd_signature *signature, kw_pdf_checked_values **checked)
{
    fitValues(ctx, pdf, signature->id, checked);
    kw_findings *found = &signature->findings;
    found->clear();
    signature->open_parts = 0;
    signature->timestamp_state = -1;
    kw_pdf_signature_value value;
    const bool isRead = pdf->file && kw_pdf_read_signature_value(ctx, pdf, signature->id, &value);
    const kw_pdf_checked_value own = isRead ? checkValue(ctx, pdf, *checked, signature->id, value)
                                            : kw_pdf_checked_value{ {}, {}, VALUE_REMOVED };
    const kw_pdf_value_info &info = own.info;
    const int code = own.code == SES_UNUSABLE_KEY ? int(SES_UNSUPPORTED) : own.code; // else changed pages
    if (isRead)
        describe(ctx, pdf, provider, value, info, signature);
    if (code)
        found->push_back({ code });
    if (!kw_is_wrong(code)) {
        compareFrom(ctx, pdf, password.c_str(), *checked, signature->id, value.end());
        judgeChanges(ctx, pdf, provider, *checked, signature);
    }
    if (!code) {
        const int64_t since = stampedSince(provider, *checked, value.end());
        judgeMaker(provider, value.contents, since, found);
        ofd_judge_signer(provider, info, since, signature);
        if (info.weak_digest)
            found->push_back({ WEAK_DIGEST });
    }
    if (!code && !kw_any_wrong(*found))
        judgePages(ctx, pdf, *checked, signature);
    return ofd_conclude(ctx, signature);
}

void kw_pdf_describe_signature(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, ofd_signature *signature)
{
    kw_pdf_signature_value value;
    kw_pdf_value_info info;
    if (kw_pdf_read_signature_value(ctx, pdf, signature->id, &value)) {
        kw_pdf_value_verify(value.sub_filter, der_from(value.contents), source_of(der_bytes()),
            der_from(value.certificate), &info);
        describe(ctx, pdf, provider, value, info, signature);
    }
}
