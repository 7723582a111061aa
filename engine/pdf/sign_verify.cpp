#include "engine/pdf/sign_verify.h"

#include "crypto/pdf_value.h"
#include "crypto/ses.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/places.h"
#include "engine/ofd/sign/verify.h"
#include "engine/pdf/beginning.h"
#include "engine/pdf/clear_drawings.h"
#include "engine/pdf/sign_looks.h"
#include "engine/pdf/sign_rights.h"
#include "engine/pdf/two_faces.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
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
        && checked->places.count_readers(range[1], range[2]) <= 1;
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

int checkAnew(fz_context *ctx, pdf_document *pdf, const kw_pdf_checked_values *checked,
    const kw_pdf_signature_value &value, kw_pdf_value_info *info)
{
    const byte_source data = [&](const byte_sink &sink) {
        std::vector<unsigned char> block(1 << 18);
        for (int part = 0; part < 4; part += 2)
            for (int64_t done = 0; done < value.range[part + 1];) {
                const int64_t left = value.range[part + 1] - done;
                const int64_t count = readFile(ctx, pdf, value.range[part] + done, block.data(),
                    size_t(std::min<int64_t>(left, int64_t(block.size()))));
                if (count <= 0)
                    return false;
                sink({ block.data(), size_t(count) });
                done += count;
            }
        return true;
    };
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

// Whoever signs later answers for his picture, but not for what it hides.
int findHiddenPage(
    fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, const std::vector<int> &later)
{
    for (ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        const auto known = checked->by_id.find(signature->id);
        if (known == checked->by_id.end()
            || std::find(later.begin(), later.end(), signature->id) == later.end())
            continue;
        if (known->second.hidden_page < 0)
            known->second.hidden_page = kw_pdf_hides_content(ctx, pdf, signature);
        if (known->second.hidden_page > 0)
            return known->second.hidden_page;
    }
    return 0;
}

// How far good signatures and timestamps reach, of which the last one is listed last. Those that show nothing
// don't count among the changes.
int64_t lastSignedEnd(fz_context *ctx, pdf_document *pdf, kw_pdf_checked_values *checked, int64_t end)
{
    const kw_pdf_signature_list &all = kw_pdf_listed_signatures(ctx, pdf);
    for (auto signature = all.rbegin(); signature != all.rend(); ++signature) {
        kw_pdf_signature_value value;
        kw_pdf_value_info info;
        if (!kw_pdf_read_signature_value(ctx, pdf, (*signature)->id, &value))
            continue;
        if (value.end() <= end)
            return end;
        if (checkValue(ctx, pdf, checked, (*signature)->id, value, &info) == 0)
            return value.end();
    }
    return end;
}

// Whoever signs a form that its author has opened to others knows that they go on filling it in.
bool isOpenForm(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, kw_pdf_checked_values *checked, int64_t end)
{
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        kw_pdf_signature_value value;
        kw_pdf_value_info info;
        bool opens = false;
        fz_var(opens);
        fz_try(ctx) opens = kw_pdf_opens_form(ctx, pdf, signature->id);
        fz_catch(ctx) fz_warn(ctx, "cannot read a signature's rights: %s", fz_caught_message(ctx));
        if (opens && kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.end() < end
            && checkValue(ctx, pdf, checked, signature->id, value, &info) == 0 && !info.weak_digest
            && provider->trusts(
                info.signer, info.carried, signing_time(info.time ? info.time : time(nullptr))))
            return true;
    }
    return false;
}

// What was done since, for the user; empty when it leaves no doubt.
std::string doubtAbout(int changes, bool strangers)
{
    const bool filled = (changes & PDF_FILLED_IN) && !(changes & PDF_CERTIFIED);
    if (strangers)
        return "签章有效，但之后有来源未知的签章，其图案可能遮盖文档内容。";
    if (changes & PDF_CHANGED_OTHERWISE)
        return "签章有效，但之后文档有其他改动，所显示的内容可能与签章时不同。";
    if (changes & PDF_COMMENTED)
        return "签章有效，但之后添加了批注，批注不受该签章保护，可能遮盖原文。"
            + std::string(filled ? "签章之后填写了表单。" : "");
    return filled ? "签章有效，但签章之后填写了表单，填写的内容不受该签章保护。" : "";
}

// 0, KWPW_PAGES_CHANGED, or PARTLY_COVERED when others have changed something since that the signer does not
// answer for, or have signed in a way that is not understood here: what they show on the pages could be
// anything. -1 when it cannot be told. The verdict has the words for doubts.
int changesSince(fz_context *ctx, pdf_document *pdf, const char *password, ofd_provider *provider,
    kw_pdf_checked_values *checked, ofd_signature *signature, int64_t end, std::vector<int> *later)
{
    bool strangers = false;
    const kw_pdf_value_judge judge = [&](int other) -> int64_t {
        kw_pdf_signature_value value;
        kw_pdf_value_info info;
        // A value that ends no later is none of a later signature; that saves its digest.
        if (!kw_pdf_read_signature_value(ctx, pdf, other, &value) || value.end() <= end)
            return 0;
        const int code = checkValue(ctx, pdf, checked, other, value, &info);
        const bool foreign = code == SES_UNSUPPORTED || code == SES_UNUSABLE_KEY;
        if (code && !foreign)
            return 0;
        strangers = strangers || foreign || info.weak_digest
            || !provider->trusts(
                info.signer, info.carried, signing_time(info.time ? info.time : time(nullptr)));
        later->push_back(other);
        return value.end();
    };
    int changes = -1;
    fz_var(changes);
    fz_try(ctx) changes = kw_pdf_changed_since(ctx, pdf, password, signature->id, end, judge);
    fz_catch(ctx) fz_warn(ctx, "cannot compare with the signed state: %s", fz_caught_message(ctx));
    signature->open_parts = lastSignedEnd(ctx, pdf, checked, end) < pdf->file_size ? KWPW_OPEN_LATER_STATE
                                                                                   : 0;
    if (changes < 0) {
        signature->verdict = "无法确定签章之后文档是否被修改";
        return -1;
    }
    if (changes & PDF_PAGES_CHANGED)
        return KWPW_PAGES_CHANGED;
    // Who repairs a file in his own way may find other objects in what nobody has signed.
    if (pdf->repair_attempted && signature->open_parts)
        changes |= PDF_CHANGED_OTHERWISE;
    if (changes & PDF_FILLED_IN) {
        signature->open_parts |= KWPW_OPEN_FORM;
        changes |= isOpenForm(ctx, pdf, provider, checked, end) ? PDF_CERTIFIED : 0;
    }
    signature->verdict = doubtAbout(changes, strangers);
    return signature->verdict.empty() ? 0 : int(PARTLY_COVERED);
}

bool hasTwoFaces(fz_context *ctx, pdf_document *pdf)
{
    int page = 0;
    fz_var(page);
    fz_try(ctx) page = kw_pdf_find_two_faced_page(ctx, pdf);
    fz_catch(ctx) fz_warn(ctx, "cannot tell what is printed: %s", fz_caught_message(ctx));
    return page > 0;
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

// Whether the pages say what a signature with a good value has signed. The verdict has the words for doubts.
int judgePages(fz_context *ctx, pdf_document *pdf, const char *password, ofd_provider *provider,
    kw_pdf_checked_values *checked, ofd_signature *signature, int64_t end)
{
    std::vector<int> later;
    const int changed = changesSince(ctx, pdf, password, provider, checked, signature, end, &later);
    if (changed)
        return changed < 0 ? int(SES_BAD_SIGNATURE) : changed;
    if (const int hidden = findHiddenPage(ctx, pdf, checked, later))
        signature->verdict = "签章有效，但之后的签章图案遮盖了第 " + std::to_string(hidden) + " 页的内容。";
    else if (checked->places.ambiguous)
        signature->verdict = ofd_verify_text(OTHER_READING);
    else if (hasTwoFaces(ctx, pdf))
        signature->verdict = ofd_verify_text(TWO_FACED);
    else
        return 0;
    return PARTLY_COVERED;
}

// When a timestamp of the whole document, which came later, proves that the signature was there; 0 without a
// trusted one.
int64_t stampedSince(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, kw_pdf_checked_values *checked, int64_t end)
{
    int64_t first = 0;
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        kw_pdf_signature_value value;
        kw_pdf_value_info info;
        if (kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.end() > end
            && value.sub_filter == "ETSI.RFC3161"
            && checkValue(ctx, pdf, checked, signature->id, value, &info) == 0
            && ofd_judge_timestamp(provider, info.timestamp_state, info.timestamp) == 0)
            first = first ? std::min(first, info.time) : info.time;
    }
    return first;
}

// All else is as it was signed, or in doubt: that must not hide a fault. `maker`: what the provider
// leaves open of the seal, and its words for that.
int checkSigner(ofd_provider *provider, const certificate_list &carried, signing_time when, int doubt,
    const std::pair<int, std::string> &maker, ofd_signature *signature)
{
    std::string words;
    int code = provider->check_certificate(signature->signer, carried, when, &words);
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
    return doubt && !ofd_is_wrong(code) ? doubt : code;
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

// Where the first signature ends: what follows may be anybody's.
int64_t firstSignedEnd(fz_context *ctx, pdf_document *pdf)
{
    int64_t first = pdf->file_size;
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf)) {
        kw_pdf_signature_value value;
        if (kw_pdf_read_signature_value(ctx, pdf, signature->id, &value) && value.has_range)
            first = std::min(first, value.end());
    }
    return first;
}

bool hidesObjects(fz_context *ctx, pdf_document *pdf, const std::string &password)
{
    const int64_t first = firstSignedEnd(ctx, pdf);
    if (first >= pdf->file_size || pdf->repair_attempted)
        return false;
    pdf_document *other = nullptr;
    bool hides = true; // as long as nobody knows
    fz_var(other);
    fz_var(hides);
    fz_try(ctx)
    {
        other = kw_pdf_open_beginning(ctx, pdf->file, pdf->file_size, password.c_str());
        hides = kw_pdf_hides_objects(ctx, pdf, other, first);
    }
    fz_always(ctx) pdf_drop_document(ctx, other);
    fz_catch(ctx) fz_warn(ctx, "cannot read the file anew: %s", fz_caught_message(ctx));
    return hides;
}

bool endsEarly(fz_context *ctx, pdf_document *pdf)
{
    bool ends = true; // as long as nobody knows
    fz_var(ends);
    fz_try(ctx) ends = kw_pdf_ends_drawings_early(ctx, pdf);
    fz_catch(ctx) fz_warn(ctx, "cannot read the drawings: %s", fz_caught_message(ctx));
    return ends;
}

// Where nothing is known of a file, no signature in it is good.
kw_pdf_checked_values *newValues(fz_context *ctx, pdf_document *pdf, const std::string &password)
{
    const auto checked = new kw_pdf_checked_values{ fz_keep_stream(ctx, pdf->file), {}, {} };
    fz_try(ctx)
    {
        if (pdf->file)
            kw_pdf_settle(ctx, pdf, &checked->places);
        checked->places.ambiguous = checked->places.ambiguous || hidesObjects(ctx, pdf, password)
            || endsEarly(ctx, pdf);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot read the file's objects: %s", fz_caught_message(ctx));
        checked->places.stretches.assign(2, { 0, INT64_MAX });
    }
    return checked;
}

// Digests the signed bytes of a small file while the calling thread reads its objects.
class DigestBeside {
public:
    DigestBeside(fz_context *ctx, pdf_document *pdf, int id)
    {
        const int64_t least = 1 << 20,
                      most = 16 << 20; // for a larger one nobody waits with the document locked
        kw_pdf_signature_value value;
        if (!pdf->file || pdf->file_size < least || pdf->file_size > most
            || kw_steady_descriptor(pdf->file) < 0 || !kw_pdf_read_signature_value(ctx, pdf, id, &value)
            || !value.has_range)
            return;
        work = { id, pdf->file, { value, {}, 0 }, false };
        try {
            helper = std::thread(kw_pdf_digest, &work);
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

void fitValues(
    fz_context *ctx, pdf_document *pdf, const std::string &password, int id, kw_pdf_checked_values **checked)
{
    if (*checked && (*checked)->file != pdf->file)
        kw_pdf_drop_checked_values(ctx, checked);
    if (*checked)
        return;
    DigestBeside digest(ctx, pdf, id);
    *checked = newValues(ctx, pdf, password);
    digest.keep(ctx, pdf, *checked);
}

} // namespace

kw_pdf_digesting *kw_pdf_begin_digesting(
    fz_context *ctx, pdf_document *pdf, const std::string &password, int id, kw_pdf_checked_values **checked)
{
    kw_pdf_signature_value value;
    if (kw_steady_descriptor(pdf->file) < 0 || !kw_pdf_read_signature_value(ctx, pdf, id, &value))
        return nullptr;
    fitValues(ctx, pdf, password, id, checked);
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
    const byte_source data = [&](const byte_sink &sink) {
        std::vector<unsigned char> block(1 << 20);
        for (int part = 0; part < 4; part += 2)
            for (int64_t done = 0; done < value.range[part + 1] && whole;) {
                const int64_t left = value.range[part + 1] - done;
                const ssize_t count = pread(kw_steady_descriptor(work->file), block.data(),
                    size_t(std::min<int64_t>(left, int64_t(block.size()))), value.range[part] + done);
                whole = count > 0 && kw_may_go_on(0, 0);
                if (whole)
                    sink({ block.data(), size_t(count) });
                done += count;
            }
        return whole;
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
    fitValues(ctx, pdf, password, signature->id, checked);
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
    const int64_t since = code == 0 ? stampedSince(ctx, pdf, provider, *checked, value.end()) : 0;
    const int maker = code == 0 ? checkMaker(provider, value.contents, since) : 0;
    const std::string against = provider->message;
    signature->timestamp_state = ofd_judge_timestamp(provider, signature->timestamp_state, info.timestamp);
    if (code == SES_UNSUPPORTED
        && coversFile(ctx, pdf, *checked, value)) { // what was added since shows all the same
        std::vector<int> later;
        const int changed = changesSince(
            ctx, pdf, password.c_str(), provider, *checked, signature, value.end(), &later);
        code = changed == KWPW_PAGES_CHANGED ? changed : code;
        signature->verdict.clear();
    }
    if (code == 0)
        code = judgePages(ctx, pdf, password.c_str(), provider, *checked, signature, value.end());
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
    if (code == 0 || code == PARTLY_COVERED || code == WEAK_DIGEST) {
        const int64_t stamped = signature->timestamp_state == 0 ? signature->timestamp_time : 0;
        code = checkSigner(provider, info.carried,
            stamped ? signing_time(stamped, stamped) : signing_time(stated, since), code,
            { isOpen ? maker : 0, against }, signature);
        if (ofd_is_wrong(code) && trust_ended_between(der_from(info.signer), stated, stamped))
            signature->verdict += std::string("。") + trust_stamped_later;
    }
    if (const int open = provider->look_again(code, info.signer, stated); open != code) {
        signature->verdict = provider->message;
        code = open;
    }
    if (code == 0 && info.is_timestamp)
        signature->verdict = "文档时间戳有效，此后文档未被修改。";
    if (code && signature->verdict.empty())
        signature->verdict = ofd_verify_text(code);
    const ofd_signature_files files = kw_pdf_signature_files(ctx, pdf, signature->id);
    if (!ofd_is_wrong(code) && !kw_pdf_shows_seal(ctx, pdf, signature, files.seal)) {
        const std::string words = signature->verdict;
        signature->verdict = ofd_verify_text(OTHER_PICTURE);
        if (code == SIGN_UNKNOWN_SIGNER || code == SIGN_IN_DOUBT)
            signature->verdict += ofd_signer_doubt_too(code, words);
        code = OTHER_PICTURE;
    }
    ofd_keep_answer(signature, code);
    readSeal(provider, files, signature);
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
