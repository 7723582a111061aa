#include "engine/pdf/sign_verify.h"

#include "crypto/pdf_value.h"
#include "crypto/ses.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/places.h"
#include "engine/ofd/sign/verify.h"
#include "engine/pdf/beginning.h"
#include "engine/pdf/plain.h"
#include "engine/pdf/sign_looks.h"
#include "engine/pdf/sign_changes.h"
#include "engine/pdf/sign_rights.h"
#include "engine/records/find_out.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <system_error>
#include <thread>
#include <unistd.h>
#include <unordered_map>
#include <utility>

struct kw_pdf_checked_value {
    kw_pdf_signature_value value;
    kw_pdf_value_info info;
    int code;
    int hidden_page = -1; // kw_pdf_hides_content, once that was asked
    // How the document differs from what was signed, and the later signatures that show something; `edited`:
    // as it was changed here meanwhile.
    bool compared = false, edited = false;
    kw_finding<int> changes = { 0, "签章过多" };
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
    const char *untold; // why nobody can tell how others read the file; else null
    const char *unseen; // the same for what others see
    kw_findings pages;  // kw_pdf_doubt_pages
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
    int64_t count = -1;
    fz_var(count);
    fz_try(ctx)
    {
        fz_seek(ctx, pdf->file, offset, SEEK_SET);
        count = int64_t(fz_read(ctx, pdf->file, bytes, length));
    }
    fz_catch(ctx) fz_warn(ctx, "cannot read the signed file: %s", fz_caught_message(ctx));
    return count;
}

std::string fileBytes(fz_context *ctx, pdf_document *pdf, int64_t offset, int64_t length)
{
    std::string bytes(size_t(length), '\0');
    const int64_t count = readFile(
        ctx, pdf, offset, reinterpret_cast<unsigned char *>(bytes.data()), bytes.size());
    bytes.resize(size_t(std::max<int64_t>(count, 0)));
    return bytes;
}

int digitValue(char digit)
{
    return digit >= '0' && digit <= '9' ? digit - '0'
        : digit >= 'a' && digit <= 'f'  ? digit - 'a' + 10
        : digit >= 'A' && digit <= 'F'  ? digit - 'A' + 10
                                        : -1;
}

// Nothing but the Contents string may stand in the gap between the ranges: what is there is not signed.
bool isContents(const std::string &gap, const std::string &contents)
{
    if (gap.size() != 2 * contents.size() + 2 || gap.front() != '<' || gap.back() != '>')
        return false;
    for (size_t i = 0; i < contents.size(); ++i) {
        const int high = digitValue(gap[2 * i + 1]), low = digitValue(gap[2 * i + 2]);
        if (high < 0 || low < 0 || (unsigned char)contents[i] != high * 16 + low)
            return false;
    }
    return true;
}

// What stands in the gap is not signed: nothing but the value may be read from there.
bool coversFile(fz_context *ctx, pdf_document *pdf, const kw_pdf_checked_values *checked,
    const kw_pdf_signature_value &value)
{
    const int64_t *range = value.range, size = pdf->file_size;
    const int64_t longest = 1 << 26; // no signature fills that
    return value.has_range && range[0] == 0 && range[1] > 0 && range[2] > range[1] && range[3] > 0
        && range[2] <= size && range[3] <= size - range[2] && range[2] - range[1] < longest
        && isContents(fileBytes(ctx, pdf, range[1], range[2] - range[1]), value.contents)
        && checked->places.is_string(range[1], range[2]);
}

std::string methodName(const kw_pdf_value_info &info)
{
    const algorithm *method = algorithm_find(info.digest_method);
    const x509_ptr signer = x509_read(der_from(info.signer));
    const EVP_PKEY *key = signer ? X509_get0_pubkey(signer.get()) : nullptr;
    for (const char *own : { "ED25519", "ED448" })
        if (key && EVP_PKEY_is_a(key, own))
            return own;
    return !method || !method->digest     ? "unknow"
        : info.sm2                        ? method->digest + std::string("WithSM2")
        : key && EVP_PKEY_is_a(key, "EC") ? method->digest + std::string("WithECDSA")
                                          : method->digest + std::string("WithRSA");
}

// False when they cannot all be read.
bool passOnSignedBytes(const kw_pdf_signature_value &value, const byte_sink &sink, const kw_pdf_read &read)
{
    std::vector<unsigned char> block(1 << 16);
    for (int part = 0; part < 4; part += 2)
        for (int64_t done = 0, count = 0; done < value.range[part + 1]; done += count) {
            const int64_t left = value.range[part + 1] - done;
            count = read(value.range[part] + done, block.data(),
                size_t(std::min<int64_t>(left, int64_t(block.size()))));
            if (count <= 0)
                return false;
            sink({ block.data(), size_t(count) });
        }
    return true;
}

int checkAnew(fz_context *ctx, pdf_document *pdf, const kw_pdf_checked_values *checked,
    const kw_pdf_signature_value &value, kw_pdf_value_info *info)
{
    const kw_pdf_read read = [=](int64_t place, unsigned char *bytes, size_t length) {
        return readFile(ctx, pdf, place, bytes, length);
    };
    const byte_source data = [&](const byte_sink &sink) { return passOnSignedBytes(value, sink, read); };
    return coversFile(ctx, pdf, checked, value) ? kw_pdf_value_verify(
               value.sub_filter, der_from(value.contents), data, der_from(value.certificate), info)
                                                : int(SES_BAD_SIGNATURE);
}

bool isSame(const kw_pdf_signature_value &a, const kw_pdf_signature_value &b)
{
    return a.has_range == b.has_range && std::equal(a.range, a.range + 4, b.range) && a.contents == b.contents
        && a.sub_filter == b.sub_filter && a.certificate == b.certificate;
}

int checkValue(fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, int id,
    const kw_pdf_signature_value &value, kw_pdf_value_info *info)
{
    const auto known = checked->by_id.find(id);
    if (known == checked->by_id.end() || !isSame(known->second.value, value)) {
        const int code = checkAnew(ctx, pdf, checked, value, info);
        checked->by_id[id] = { value, *info, code };
        return code;
    }
    *info = known->second.info;
    return known->second.code;
}

// Whoever signs later answers for his picture, but not for what it hides. Of these signatures, which are in
// order.
kw_finding<int> findHiddenPage(
    fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, const std::vector<int> &later)
{
    for (ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        const auto known = checked->by_id.find(signature->id);
        if (known == checked->by_id.end() || !std::binary_search(later.begin(), later.end(), signature->id))
            continue;
        if (known->second.hidden_page < 0) {
            const kw_finding<int> page = kw_pdf_hides_content(ctx, pdf, signature);
            if (page.untold)
                return page;
            known->second.hidden_page = page.value;
        }
        if (known->second.hidden_page > 0)
            return { known->second.hidden_page, nullptr };
    }
    return { 0, nullptr };
}

bool isForeign(int code) { return code == SES_UNSUPPORTED || code == SES_UNUSABLE_KEY; }

// Later signatures are asked for what they have found themselves.
void compareWithSigned(fz_context *ctx, pdf_document *pdf, const char *password,
    kw_pdf_checked_values *checked, int id, kw_pdf_checked_value *own)
{
    const char *untold = nullptr;
    own->later.clear();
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
        [&] { return kw_pdf_changed_since(ctx, pdf, password, id, own->value.end(), judge); });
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
        kw_pdf_value_info info;
        if ((edited || !checked->by_id.count(signature->id))
            && kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.end() >= from)
            checkValue(ctx, pdf, checked, signature->id, value, &info);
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
    kw_pdf_value_info info;
    return opens && kw_pdf_read_signature_value(ctx, pdf, first, &value) && value.end() < end
        && checkValue(ctx, pdf, checked, first, value, &info) == 0
        && !isStranger(checked->by_id[first], provider);
}

// What was done since, for the user; empty when it leaves no doubt.
std::string doubtAbout(int changes, bool strangers)
{
    const bool filled = (changes & PDF_FILLED_IN) && !(changes & PDF_CERTIFIED);
    if (strangers)
        return "签章有效，但之后有来源无法确认的签章，其图案可能遮盖文档内容。";
    if (changes & PDF_CHANGED_OTHERWISE)
        return "签章有效，但之后文档有其他改动，所显示的内容可能与签章时不同。";
    if (changes & PDF_ATTACHED)
        return "签章有效，但之后添加了附件，附件不受该签章保护。"
            + std::string(changes & PDF_COMMENTED ? "签章之后还添加了批注，批注可能遮盖原文。" : "")
            + (filled ? "签章之后填写了表单。" : "");
    if (changes & PDF_COMMENTED)
        return "签章有效，但之后添加了批注，批注不受该签章保护，可能遮盖原文。"
            + std::string(filled ? "签章之后填写了表单。" : "");
    return filled ? "签章有效，但签章之后填写了表单，填写的内容不受该签章保护。" : "";
}

// 0, KWPW_PAGES_CHANGED, or PARTLY_COVERED when others have changed something since that the signer does not
// answer for, or nobody can tell. The verdict has the words for that.
int judgeChanges(fz_context *ctx, pdf_document *pdf, ofd_provider *provider, kw_pdf_checked_values *checked,
    ofd_signature *signature)
{
    const kw_pdf_checked_value &own = checked->by_id[signature->id];
    int changes = own.changes.value;
    signature->open_parts = signedEnd(checked) < pdf->file_size ? KWPW_OPEN_LATER_STATE : 0;
    if (changes & PDF_PAGES_CHANGED) {
        if (changes & PDF_ATTACHED)
            signature->verdict = "签章之后文档的附件被更换或删除。";
        return KWPW_PAGES_CHANGED;
    }
    if (own.changes.untold) {
        signature->verdict = kw_untold_text(own.changes.untold, "签章之后文档是否被修改");
        return PARTLY_COVERED;
    }
    // Who repairs a file in his own way may find other objects in what nobody has signed.
    if (pdf->repair_attempted && signature->open_parts)
        changes |= PDF_CHANGED_OTHERWISE;
    if (changes & PDF_FILLED_IN) {
        signature->open_parts |= KWPW_OPEN_FORM;
        changes |= isOpenForm(ctx, pdf, provider, checked, own.value.end()) ? PDF_CERTIFIED : 0;
    }
    const bool strangers = std::any_of(own.later.begin(), own.later.end(),
        [&](int other) { return isStranger(checked->by_id[other], provider); });
    signature->verdict = doubtAbout(changes, strangers);
    return signature->verdict.empty() ? 0 : int(PARTLY_COVERED);
}

// Anybody can make a seal that fits its own value. Who may make seals is for the provider to say. It does not
// know of `since`, which proves that the seal was there before its maker or signer was revoked.
int checkMaker(ofd_provider *provider, const std::string &contents, int64_t since)
{
    der_element value;
    ses_signature signature;
    ses_seal seal;
    if (!provider->table || !der_reader(der_from(contents)).next(&value)
        || !ses_read_signature(value.whole, &signature) || !ses_read_seal(signature.seal, &seal))
        return 0; // no provider, or no seal: then the certificate alone is judged
    const int code = provider->verify(signature.seal.text(), signature.property.text(), signature.hash.text(),
        signature.method.text(), der_time_text(signature.time), value.whole.text(), 0);
    return code == SIGN_IN_DOUBT && since
            && provider->trusts(seal.maker.text(), {}, signing_time(seal.made, since))
        ? 0
        : code;
}

void keepValue(const kw_pdf_signature_value &value, const kw_pdf_value_info &info, ofd_signature *signature)
{
    if (info.time)
        signature->time = der_time_as_known(info.time, info.zoned);
    signature->signer = info.signer;
    signature->stated_signer = info.signer.empty() ? value.stated_signer : "";
    signature->timestamp_state = info.timestamp_state;
    signature->timestamp_authority = info.timestamp.authority;
    signature->timestamp_time = info.timestamp.time;
    signature->seal.method = methodName(info);
}

// Whether the pages say what a signature with a good value has signed: 0, or a doubt in the words of the
// verdict.
int judgePages(fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, ofd_signature *signature)
{
    const kw_finding<int> hidden = findHiddenPage(ctx, pdf, checked, checked->by_id[signature->id].later);
    if (hidden.value)
        signature->verdict = "签章有效，但之后的签章图案遮盖了第 " + std::to_string(hidden.value)
            + " 页的内容。";
    else if (hidden.untold)
        signature->verdict = kw_untold_text(hidden.untold, "之后的签章是否遮盖文档内容");
    else if (checked->places.ambiguous)
        signature->verdict = ofd_verify_text(OTHER_READING);
    else if (checked->untold)
        signature->verdict = kw_untold_text(checked->untold, "文件是否只有一种读法");
    else
        signature->verdict = !checked->pages.empty() ? ofd_verify_text(TWO_FACED)
            : checked->unseen ? kw_untold_text(checked->unseen, "打印的内容与屏幕上显示的是否相同")
                              : "";
    return signature->verdict.empty() ? 0 : int(PARTLY_COVERED);
}

// What else the file says beside a value that is good, or that nobody understands here.
int judgeContent(fz_context *ctx, pdf_document *pdf, ofd_provider *provider, kw_pdf_checked_values *checked,
    ofd_signature *signature, int value)
{
    if (value != 0 && value != SES_UNSUPPORTED)
        return value;
    const int changed = judgeChanges(ctx, pdf, provider, checked, signature);
    if (value == 0)
        return changed ? changed : judgePages(ctx, pdf, checked, signature);
    if (changed == KWPW_PAGES_CHANGED) // what was added since shows all the same
        return changed;
    signature->verdict.clear();
    return value;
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

// All else is as it was signed, or in doubt: that must not hide a fault. `maker`: what the provider
// leaves open of the seal, and its words for that. `since`: when the signature was there, whatever it states.
int checkSigner(ofd_provider *provider, const kw_pdf_value_info &info, int64_t stated, int64_t since,
    int doubt, const std::pair<int, std::string> &maker, ofd_signature *signature)
{
    const int64_t stamped = signature->timestamp_state == 0 ? signature->timestamp_time : 0;
    std::string words;
    int code = provider->check_certificate(signature->signer, info.carried,
        stamped ? signing_time(stamped, stamped) : signing_time(stated, since), &words);
    if (maker.first && !ofd_is_wrong(code)) {
        code = maker.first;
        words = maker.second;
    }
    if (!doubt || ofd_is_wrong(code))
        signature->verdict = words;
    else if (code)
        signature->verdict += ofd_signer_doubt_too(code, words);
    const bool filled = signature->open_parts & KWPW_OPEN_FORM;
    if (!code && !doubt && filled)
        signature->verdict = "签章有效，签章之后填写了表单，其余内容未被修改。";
    else if (!ofd_is_wrong(code) && doubt != PARTLY_COVERED && filled)
        signature->verdict += "（签章之后填写了表单。）";
    else if (!ofd_is_wrong(code) && doubt != PARTLY_COVERED
        && (signature->open_parts & KWPW_OPEN_LATER_STATE))
        signature->verdict += "（签章之后文件又保存过新的版本，页面内容没有改变。）";
    if (ofd_is_wrong(code) && trust_ended_between(der_from(info.signer), stated, stamped))
        signature->verdict += std::string("。") + trust_stamped_later;
    return doubt && !ofd_is_wrong(code) ? doubt : code;
}

// Whether the page shows the seal's picture counts for more than any other doubt.
int judgePicture(const kw_finding<bool> &shown, int code, ofd_signature *signature)
{
    if (shown.value)
        return code;
    const std::string words = signature->verdict;
    signature->verdict = shown.untold ? kw_untold_text(shown.untold, "页面上的图案是否为这枚印章的图样")
                                      : ofd_verify_text(OTHER_PICTURE);
    if (code == SIGN_UNKNOWN_SIGNER || code == SIGN_IN_DOUBT)
        signature->verdict += ofd_signer_doubt_too(code, words);
    return OTHER_PICTURE;
}

// Its method stays that of the signature.
void readSeal(ofd_provider *provider, const ofd_signature_files &files, ofd_signature *signature)
{
    const std::string method = signature->seal.method, message = provider->message;
    if (signature->seal.id.empty() && !files.seal.empty())
        provider->seal_info(files.seal, &signature->seal);
    signature->seal.method = method;
    provider->message = message;
}

// What follows the first one may be anybody's.
void readSignedEnds(fz_context *ctx, pdf_document *pdf, std::vector<int64_t> *ends)
{
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        kw_pdf_signature_value value;
        if (kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.has_range)
            ends->push_back(value.end());
    }
    std::sort(ends->begin(), ends->end());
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

kw_pdf_checked_values *newValues(fz_context *ctx, pdf_document *pdf, const std::function<void()> *meanwhile)
{
    const auto checked = new kw_pdf_checked_values{ fz_keep_stream(ctx, pdf->file), {}, nullptr, nullptr, {}, {} };
    const kw_finding<bool> found = kw_find_out(ctx, "how others read the file", false, [&] {
        std::vector<int64_t> &ends = checked->places.signed_ends;
        readSignedEnds(ctx, pdf, &ends);
        if (pdf->file)
            kw_pdf_settle(ctx, pdf, &checked->places, meanwhile);
        return hasOtherKeys(ctx, pdf) || checked->places.ambiguous || !kw_pdf_has_proper_pages(ctx, pdf)
            || (!ends.empty() && checked->places.passed_over > ends.front());
    });
    const kw_finding<int> pages = kw_find_out(ctx, "what others see", 0, [&] {
        kw_pdf_doubt_pages(ctx, pdf, true, &checked->pages, &checked->places.streams);
        return 0;
    });
    checked->places.streams = std::vector<kw_pdf_stored_stream>();
    checked->places.ambiguous = found.value;
    checked->untold = found.untold;
    checked->unseen = pages.untold;
    return checked;
}

// Digests the signed bytes of a small file while the calling thread reads its objects.
class DigestBeside {
public:
    DigestBeside(fz_context *ctx, pdf_document *pdf, int id)
    {
        const int64_t least = 1 << 17,
                      most = 16 << 20; // for a larger one nobody waits with the document locked
        kw_pdf_signature_value value;
        if (!pdf->file || pdf->file_size < least || pdf->file_size > most
            || kw_steady_descriptor(pdf->file) < 0 || !kw_pdf_read_signature_value(ctx, pdf, id, &value)
            || !value.has_range)
            return;
        work = { id, pdf->file, { value, {}, 0 }, false };
        try {
            helper = std::thread([this] {
                try {
                    kw_pdf_digest(&work);
                } catch (const std::bad_alloc &) { // it is not done
                }
            });
        } catch (const std::system_error &) { // there are no more threads
        }
    }
    ~DigestBeside()
    {
        if (helper.joinable())
            helper.join();
    }
    DigestBeside(const DigestBeside &) = delete;
    DigestBeside &operator=(const DigestBeside &) = delete;

    void keep(fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked)
    {
        if (!helper.joinable())
            return;
        helper.join();
        if (work.done && coversFile(ctx, pdf, checked, work.result.value))
            checked->by_id[work.id] = work.result;
    }

private:
    kw_pdf_digesting work = {};
    std::thread helper;
};

// `meanwhile` runs while the signature is digested and the file is read, if this is the first check.
void fitValues(fz_context *ctx, pdf_document *pdf, int id, kw_pdf_checked_values **checked,
    const std::function<void()> *meanwhile = nullptr)
{
    if (*checked && (*checked)->file != pdf->file)
        kw_pdf_drop_checked_values(ctx, checked);
    if (*checked)
        return;
    DigestBeside digest(ctx, pdf, id);
    *checked = newValues(ctx, pdf, meanwhile);
    digest.keep(ctx, pdf, *checked);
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
    const kw_pdf_signature_value &value = work->result.value;
    bool whole = true;
    const kw_pdf_read read = [&](int64_t place, unsigned char *bytes, size_t length) -> int64_t {
        return kw_may_go_on(0, 0) ? pread(kw_steady_descriptor(work->file), bytes, length, place) : -1;
    };
    const byte_source data = [&](const byte_sink &sink) {
        return whole = passOnSignedBytes(value, sink, read);
    };
    work->result.code = kw_pdf_value_verify(
        value.sub_filter, der_from(value.contents), data, der_from(value.certificate), &work->result.info);
    work->done = whole && kw_is_steady(work->file);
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
    std::optional<kw_finding<bool>> shown;
    const std::function<void()> lookAtSeal = [&] {
        const std::string seal = kw_pdf_signature_files(ctx, pdf, signature->id).seal;
        shown = kw_pdf_shows_seal(ctx, pdf, signature, seal);
    };
    fitValues(ctx, pdf, signature->id, checked, &lookAtSeal);
    signature->verdict.clear();
    signature->open_parts = 0;
    signature->timestamp_state = -1;
    kw_pdf_signature_value value;
    int code = SES_MALFORMED;
    kw_pdf_value_info info;
    if (pdf->file && kw_pdf_read_signature_value(ctx, pdf, signature->id, &value)) {
        code = checkValue(ctx, pdf, *checked, signature->id, value, &info);
        if (code == SES_UNUSABLE_KEY) // its number means changed pages here
            code = SES_UNSUPPORTED;
        keepValue(value, info, signature);
    } else {
        signature->verdict = "签名值已被删除，无法证明文档内容未被修改。";
    }
    if (code == 0 || code == SES_UNSUPPORTED)
        compareFrom(ctx, pdf, password.c_str(), *checked, signature->id, value.end());
    const int64_t since = code == 0 ? stampedSince(provider, *checked, value.end()) : 0;
    const int maker = code == 0 ? checkMaker(provider, value.contents, since) : 0;
    const std::string against = provider->message;
    signature->timestamp_state = ofd_judge_timestamp(provider, signature->timestamp_state, info.timestamp);
    code = judgeContent(ctx, pdf, provider, *checked, signature, code);
    const bool isOpen = maker == SIGN_UNKNOWN_SIGNER || maker == SIGN_IN_DOUBT;
    if (maker && !isOpen
        && !ofd_is_wrong(code)) { // a change of the document counts for more, whoever sealed it
        code = maker;
        signature->verdict = against;
    }
    if ((code == 0 || code == PARTLY_COVERED) && info.weak_digest) {
        code = WEAK_DIGEST;
        signature->verdict = ofd_verify_text(code);
    }
    int64_t stated = info.time;
    if (!stated && !der_parse_time(signature->time, &stated)) // that of the field, which is signed, too
        stated = time(nullptr);
    if (code == 0 || code == PARTLY_COVERED || code == WEAK_DIGEST)
        code = checkSigner(provider, info, stated, since, code, { isOpen ? maker : 0, against }, signature);
    if (const int open = provider->look_again(code, info.signer, stated); open != code) {
        signature->verdict = provider->message;
        code = open;
    }
    if (code == 0 && info.is_timestamp)
        signature->verdict = "文档时间戳有效，此后文档未被修改。";
    if (code == SIGN_UNKNOWN_SIGNER && info.is_timestamp) { // that says nothing of who signed
        signature->verdict = "文档时间戳之后文档未被修改，但本机不认识签发该时间戳的机构，无法确认其时间。";
        code = PARTLY_COVERED;
    }
    if (code && signature->verdict.empty())
        signature->verdict = ofd_verify_text(code);
    if (!ofd_is_wrong(code) && !shown)
        lookAtSeal();
    if (!ofd_is_wrong(code))
        code = judgePicture(*shown, code, signature);
    ofd_keep_answer(signature, code);
    readSeal(provider, kw_pdf_signature_files(ctx, pdf, signature->id), signature);
    return code;
}

void kw_pdf_describe_signature(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, ofd_signature *signature)
{
    ofd_signature_files files = kw_pdf_signature_files(ctx, pdf, signature->id);
    files.date_time = signature->time;
    ofd_describe_signature(provider, files, signature);
    kw_pdf_signature_value value;
    if (signature->signer.empty() && kw_pdf_read_signature_value(ctx, pdf, signature->id, &value))
        signature->stated_signer = value.stated_signer;
    readSeal(provider, files, signature);
}
