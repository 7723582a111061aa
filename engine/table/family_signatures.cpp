// What signatures are and say. Those of PDF documents have records like those of packages.
#include "crypto/certificate_fields.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/sign/seen_pages.h"
#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/verify.h"
#include "engine/pdf/sign_verify.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <atomic>
#include <cstring>

// Lists the signatures of a document, hands out their files, checks them and tells what they say
// and how they are drawn. A signature handle is the address of its record, so it is looked up in
// the document's list before the record is read. What differs between kinds of document goes
// through the functions of doc->kind. A check leaves its findings, verdict and flags in the
// record, where the getters find them later. Asking for the first or last signature reads the list
// anew; stepping to a neighbour takes the list as it stands.
static ofd_signature *recordOf(kwpw_sign *sign) { return reinterpret_cast<ofd_signature *>(sign); }
static kwpw_sign *handleOf(ofd_signature *signature) { return reinterpret_cast<kwpw_sign *>(signature); }

static const std::vector<ofd_signature *> &listOf(const kwpw_document *doc)
{
    // The function answers a reference, so the empty list must outlive the call; a local one would
    // be gone when the caller looks at it.
    static const std::vector<ofd_signature *> none;
    return kwpw_has(doc, &kwpw_kind::signatures) ? doc->kind->signatures(doc) : none;
}

// The handle's record while the document has it.
static ofd_signature *find(const kwpw_document *doc, kwpw_sign *sign)
{
    // The handle is only compared with the listed addresses, not followed, so one that the
    // document does not have ends as null instead of being read.
    if (!doc || !sign)
        return nullptr;
    const auto &all = listOf(doc);
    const auto found = std::find(all.begin(), all.end(), recordOf(sign));
    return found == all.end() ? nullptr : *found;
}

// KWPW_OK counts as false, which lets callers write "if (result) return result". It says nothing
// of whether a handle is still listed: that takes a find as well.
static kwpw_result whyNot(const kwpw_document *doc, const void *argument)
{
    return !doc || !argument                    ? KWPW_BAD_ARGUMENT
        : kwpw_has(doc, &kwpw_kind::signatures) ? KWPW_OK
                                                : KWPW_NOT_PROVIDED;
}

// For what only packages have.
static kwpw_result whyNotPackage(const kwpw_document *doc, const void *argument)
{
    const kwpw_result result = whyNot(doc, argument);
    // The zip export stands for all that packages alone can do: a kind without it is refused here,
    // even if it has signatures.
    return result || kwpw_has(doc, ofd_export_signature_zip) ? result : KWPW_NOT_PROVIDED;
}

// ---- the list ----

static kwpw_sign *neighbour(const kwpw_document *doc, kwpw_sign *sign, int step)
{
    // Without this a handle that is not listed would count as all.end(), and a step of -1 from
    // there would answer the last signature.
    if (!find(doc, sign))
        return nullptr;
    const auto &all = listOf(doc);
    const auto place = std::find(all.begin(), all.end(), recordOf(sign)) - all.begin() + step;
    // One step before the first gives -1 and one after the last gives all.size(); both end the
    // walk with null. The sign is tested first because -1 as a size_t would be huge.
    return place >= 0 && size_t(place) < all.size() ? handleOf(all[size_t(place)]) : nullptr;
}

kwpw_sign *kwpw_sign_get_next(kwpw_document *doc, kwpw_sign *sign) { return neighbour(doc, sign, 1); }
kwpw_sign *kwpw_sign_get_prev(kwpw_document *doc, kwpw_sign *sign) { return neighbour(doc, sign, -1); }

// Only for calls that start from the document as a whole. Those that already hold a handle go by
// the list as last read.
static void readAnew(kwpw_document *doc)
{
    if (kwpw_has(doc, &kwpw_kind::read_signatures))
        doc->kind->read_signatures(doc);
}

// A walk starts here or at kwpw_get_last_sign and goes on with get_next or get_prev, which do not
// read again, so all its steps see one list.
kwpw_sign *kwpw_get_sign_list(kwpw_document *doc)
{
    readAnew(doc);
    return doc && !listOf(doc).empty() ? handleOf(listOf(doc).front()) : nullptr;
}
kwpw_sign *kwpw_get_sign_list_b(kwpw_document *doc) { return kwpw_get_sign_list(doc); }

kwpw_sign *kwpw_get_last_sign(kwpw_document *doc)
{
    readAnew(doc);
    return doc && !listOf(doc).empty() ? handleOf(listOf(doc).back()) : nullptr;
}

int kwpw_is_last_signature(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    // A signature that was found proves that doc is not null and that its kind has signatures. An
    // unlisted handle gives -1, so that it is not taken for a plain "no".
    return signature ? doc->kind->is_last_signature(doc, signature) : -1;
}

// Points and boxes of callers are px of the page as it is shown.
kwpw_sign *kwpw_find_signature_at(kwpw_document *doc, int page, int x, int y)
{
    if (!kwpw_has(doc, &kwpw_kind::signature_at))
        return nullptr;
    return handleOf(doc->kind->signature_at(doc, page, { float(x), float(y) }));
}

// ---- stamps ----

static const ofd_page_signature *stampOf(kwpw_stamp *stamp)
{
    return reinterpret_cast<ofd_page_signature *>(stamp);
}
static kwpw_stamp *handleOf(const ofd_page_signature *stamp)
{
    return reinterpret_cast<kwpw_stamp *>(const_cast<ofd_page_signature *>(stamp));
}

// The stamps are sought at this call, and the result of that is not looked at: what counts is
// whether the record has stamps afterwards. The answer points into the record's own stamps, so the
// caller has nothing to free.
kwpw_stamp *kwpw_sign_first_stamp(kwpw_document *doc, kwpw_sign *sign)
{
    ofd_signature *signature = find(doc, sign);
    if (signature)
        kwpw_run(doc, __func__, ofd_seek_annot, signature);
    return signature && !signature->stamps.empty() ? handleOf(&signature->stamps.front()) : nullptr;
}

kwpw_stamp *kwpw_sign_next_stamp(kwpw_document *, kwpw_stamp *stamp)
{
    return handleOf(ofd_next_stamp(stampOf(stamp)));
}

int kwpw_stamp_get_page_no(kwpw_document *doc, kwpw_stamp *stamp)
{
    // Any refusal by whyNot becomes -1, since a result code could be mistaken for a page number.
    return whyNot(doc, stamp) ? -1 : doc->kind->stamp_page(doc, stampOf(stamp));
}

kwpw_result kwpw_stamp_get_rect(kwpw_document *doc, kwpw_stamp *stamp, float rect[4])
{
    if (const kwpw_result result = whyNot(doc, stamp))
        return result;
    if (!rect)
        return KWPW_BAD_ARGUMENT;
    const ofd_box box = ofd_stamp_shown_box(stampOf(stamp));
    // The matrix belongs to the stamp's page, so the page number is asked for first. What comes
    // out are two corners, not a corner and a size: left, top, right and bottom.
    const fz_rect shown = fz_transform_rect(
        ofd_box_rect(box), doc->kind->stamp_to_pixels(doc, kwpw_stamp_get_page_no(doc, stamp)));
    rect[0] = shown.x0;
    rect[1] = shown.y0;
    rect[2] = shown.x1;
    rect[3] = shown.y1;
    return KWPW_OK;
}

kwpw_annot *kwpw_sign_get_annot(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    if (!signature || !kwpw_has(doc, ofd_load_page))
        return nullptr;
    // Only the pages now in doc->pages are searched, so null can also mean that the page with the
    // annotation is not among them.
    for (const kwpw_page *page : doc->pages)
        for (ofd_annot *annot : page->ofd->annots)
            if (ofd_is_named_by(signature, annot))
                return kwpw_handle(annot);
    return nullptr;
}

// ---- files ----

// The first call of two asks for the length.
static kwpw_result handOut(const std::string &bytes, int *length, void *buffer)
{
    // Nothing to hand out counts as a failure, not as a length of 0. The upper limit keeps the
    // casts to int below from overflowing. The caller's length is read only if there is a buffer,
    // as the first call need not have set it.
    if (bytes.empty() || bytes.size() > INT32_MAX || (buffer && *length < 0))
        return KWPW_SIGN_FAILED;
    // The length goes in as the room in the buffer and comes out as the bytes written. Of 100
    // bytes, room for 40 gets the first 40 and a length of 40; room for 300 gets all and a length
    // of 100.
    if (buffer) {
        *length = int(std::min(size_t(*length), bytes.size()));
        memcpy(buffer, bytes.data(), size_t(*length));
    } else
        *length = int(bytes.size());
    return KWPW_OK;
}

static ofd_signature_files filesOf(kwpw_document *doc, const ofd_signature *signature)
{
    // An unlisted signature gives empty files, which handOut then turns into KWPW_SIGN_FAILED.
    return signature ? doc->kind->signature_files(doc->ctx, doc, signature) : ofd_signature_files();
}

kwpw_result kwpw_sign_get_seal_data(kwpw_document *doc, kwpw_sign *sign, int *length, void *buffer)
{
    // Passing null in place of sign when length is missing lets one call of whyNot refuse both.
    // The length is written by handOut, which does not test the pointer itself.
    const kwpw_result result = whyNot(doc, sign && length ? sign : nullptr);
    return result ? result : handOut(filesOf(doc, find(doc, sign)).seal, length, buffer);
}

kwpw_result kwpw_sign_get_signed_value(kwpw_document *doc, kwpw_sign *sign, int *length, void *buffer)
{
    const kwpw_result result = whyNot(doc, sign && length ? sign : nullptr);
    return result ? result : handOut(filesOf(doc, find(doc, sign)).signed_value, length, buffer);
}

kwpw_result kwpw_export_signature_files(kwpw_document *doc, kwpw_sign *sign, int *length, void *buffer)
{
    const kwpw_result result = whyNotPackage(doc, sign && length ? sign : nullptr);
    const ofd_signature *signature = find(doc, sign);
    std::string block;
    // If the export fails, the block stays empty and handOut refuses it, so the answer of kwpw_ask
    // is not needed here.
    if (signature)
        kwpw_ask(doc, __func__, 0, ofd_export_signature_files, signature, &block);
    // Unlike handOut alone, this refuses a buffer that is too small: room for 40 of 100 bytes is a
    // bad argument. The max makes a negative length 0, since as a size_t it would pass for plenty
    // of room.
    if (!result && buffer && size_t(std::max(*length, 0)) < block.size())
        return KWPW_BAD_ARGUMENT; // a part of it would be of no use
    return result ? result : handOut(block, length, buffer);
}

// Gives the caller a block with a copy of the bytes. Both answers are cleared first, so that they
// are defined however it ends.
static kwpw_result newBlock(kwpw_document *doc, const std::string &bytes, void **data, int *length)
{
    *data = nullptr;
    *length = 0;
    // No bytes are no error here: the caller gets null, a length of 0 and KWPW_OK, and has to look
    // at the length.
    if (bytes.empty())
        return KWPW_OK;
    fz_buffer *buffer = ofd_new_bytes(doc->ctx, bytes);
    // The copying runs under kwpw_guard, so that an error thrown in it comes back as a result and
    // the buffer below is still dropped.
    const kwpw_result result = buffer
        ? kwpw_guard(doc, __func__, [&](fz_context *ctx) { *length = kwpw_copy_bytes(ctx, buffer, data); })
        : KWPW_NO_MEMORY;
    fz_drop_buffer(doc->ctx, buffer);
    return result;
}

kwpw_result kwpw_export_signature_zip(kwpw_document *doc, kwpw_sign *sign, void **data, int *length)
{
    if (const kwpw_result result = whyNotPackage(doc, data && length ? sign : nullptr))
        return result;
    const ofd_signature *signature = find(doc, sign);
    std::string zip;
    *data = nullptr;
    *length = 0;
    // The -1 is what kwpw_ask answers when the export cannot be run, so that this, too, counts as
    // a failure and not as an empty zip.
    if (!signature || kwpw_ask(doc, __func__, -1, ofd_export_signature_zip, signature, &zip))
        return KWPW_SIGN_FAILED;
    return newBlock(doc, zip, data, length);
}

// Both imports go through here and differ only in `take`, which reads the bytes and answers 0 when
// it has taken them over.
static kwpw_result import(kwpw_document *doc, int length, const void *data,
    int (*take)(fz_context *ctx, ofd_document *doc, der_bytes bytes))
{
    // A length of 0 or less is treated like missing data. That also makes the cast to size_t below
    // harmless, as only positive lengths get there.
    if (const kwpw_result result = whyNotPackage(doc, length > 0 ? data : nullptr))
        return result;
    // Importing adds to what is signed, so a document that refuses signing refuses this as well,
    // before any byte is looked at.
    if (const kwpw_result result = kwpw_refuse_signing(doc))
        return result;
    const der_bytes bytes = { static_cast<const unsigned char *>(data), size_t(length) };
    // The code is nonzero both when the data was refused and when `take` could not be run at all.
    // If there is no text for the code, the general message stands in.
    if (const int code = kwpw_ask(doc, __func__, -1, take, bytes)) {
        const char *refusal = ofd_signing_refusal(code);
        doc->last_error = refusal ? refusal : "签名数据无效";
        return KWPW_SIGN_FAILED;
    }
    // Drawings made before do not show what was just imported. This comes only after success,
    // since a refused import has no need of it.
    kwpw_forget_drawings(doc);
    return KWPW_OK;
}

kwpw_result kwpw_import_signature_files(kwpw_document *doc, int length, const void *data)
{
    return import(doc, length, data, ofd_import_signature_files);
}

kwpw_result kwpw_import_signature_zip(kwpw_document *doc, int length, const void *data)
{
    return import(doc, length, data, ofd_import_signature_zip);
}

// ---- checking ----

// What is missing may be what was signed.
static int judgeDamage(kwpw_document *doc, ofd_signature *signature, int code)
{
    // Damage is asked for only if the check came to a judgement; one without an answer keeps its
    // code as it is.
    const std::string damage = signature->judged ? kwpw_signed_damage(doc) : std::string();
    if (damage.empty())
        return code;
    // The finding has to be in the list before ofd_conclude runs, as the code answered here is
    // drawn from the list with the damage in it.
    signature->findings.push_back({ FILE_DAMAGED, damage });
    return ofd_conclude(doc->ctx, signature);
}

// Verifies one signature and leaves the outcome in its record. The provider may be null:
// kwpw_judge_seals calls it so when no judge gave an answer.
static int check(kwpw_document *doc, const ofd_sign_interface *provider, ofd_signature *signature, int online)
{
    ofd_provider checker(provider);
    // Kept from before the check, which may change both. They serve twice: to put the marks back
    // if it is broken off, and to see whether the pages look different afterwards.
    const bool crossed = signature->crossed, doubtful = signature->doubtful;
    const int code = judgeDamage(
        doc, signature, doc->kind->verify(doc->ctx, doc, &checker, signature, online));
    if (!kw_may_go_on(0, 0)) { // broken off: what it has found so far says nothing
        // Values kept from an unfinished check must go as well, or a later one could build on
        // them. After that the record counts as not judged, with its earlier marks.
        kw_pdf_drop_checked_values(doc->ctx, &doc->checked_values);
        signature->crossed = crossed;
        signature->doubtful = doubtful;
        signature->judged = signature->coverage_known = false;
        signature->findings.clear();
        signature->verdict.clear();
        return SIGN_NO_ANSWER;
    }
    if (code)
        doc->last_error = signature->verdict;
    if (signature->crossed != crossed || signature->doubtful != doubtful) // else the pages look as before
        kwpw_forget_drawings(doc);
    return code;
}

kwpw_result kwpw_verify_signature(
    kwpw_document *doc, const ofd_sign_interface *provider, kwpw_sign *sign, int online)
{
    // Looking the signature up also covers a null doc, so that check can rely on all its pointers.
    ofd_signature *signature = find(doc, sign);
    return signature && provider ? kwpw_answer(doc, check(doc, provider, signature, online))
                                 : KWPW_BAD_ARGUMENT;
}

// In place of verify_signature, when nothing but masks came since: what that has found, and that there are
// some.
kwpw_result kwpw_verdict_below_masks(kwpw_document *doc, kwpw_sign *sign)
{
    ofd_signature *signature = find(doc, sign);
    // Only a judged signature has findings to build on. One that is listed but not judged gets
    // KWPW_TRY_LATER, which tells the caller to verify it first.
    if (!signature || !signature->judged)
        return signature ? KWPW_TRY_LATER : KWPW_BAD_ARGUMENT;
    kw_findings *found = &signature->findings;
    // The masks are noted only where nothing worse was found, and once: a second call finds MASKED
    // in the list and adds nothing.
    if (!kw_any_wrong(*found)
        && std::none_of(found->begin(), found->end(), [](const kw_found &one) { return one.code == MASKED; }))
        found->push_back({ MASKED });
    // Concluding again is needed even if nothing was added, since the code to be answered is not
    // kept in the record.
    const int code = ofd_conclude(doc->ctx, signature);
    if (code)
        doc->last_error = signature->verdict;
    return kwpw_answer(doc, code);
}

// Before verify_signature, for a large file: others may use the document while it is digested.
kwpw_result kwpw_sign_digest_ahead(kwpw_document *doc, kwpw_sign *sign)
{
    if (!kwpw_has(doc, &kwpw_kind::digest_ahead))
        return KWPW_NOT_PROVIDED;
    // The lock is taken before the list is searched and is then handed on, so that digest_ahead
    // can let others in meanwhile. The signature goes along as its id, which does not depend on
    // where the record lies.
    kwpw_lock lock(doc);
    const ofd_signature *signature = find(doc, sign);
    return signature ? doc->kind->digest_ahead(doc, signature->id, &lock) : KWPW_BAD_ARGUMENT;
}

// One judge for all documents. It is atomic because it may be set on one thread while seals are
// judged on another.
static std::atomic<void (*)(kwpw_document *, kwpw_sign *)> sealJudge{ nullptr };

// It has each seal checked by the provider that knows whom to trust: with verify_signature.
kwpw_result kwpw_set_seal_judge(void (*judge)(kwpw_document *doc, kwpw_sign *sign))
{
    sealJudge = judge;
    return KWPW_OK;
}

// Before pages are drawn for others: there nobody sees more of a verdict than its mark. `anew`: the document
// may have changed since its seals were judged.
kwpw_result kwpw_judge_seals(kwpw_document *doc, int anew)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    readAnew(doc);
    // Loaded once, so that all seals of this round go to the same judge even if another is set
    // meanwhile.
    const auto judge = sealJudge.load();
    // The loop runs over a copy of the list, because a judge is free to call functions that read
    // the signatures anew, and a changing vector would break the iteration.
    for (ofd_signature *signature : std::vector<ofd_signature *>(listOf(doc))) {
        if (signature->judged && !anew)
            continue;
        // Cleared before the judge is called, so that the test below tells whether it has answered
        // just now and not at some earlier time.
        signature->judged = false;
        if (judge)
            judge(doc, handleOf(signature));
        if (signature->judged)
            continue;
        // With no answer from a judge, the check runs offline and without a provider, which still
        // sets the marks that the pages are drawn with.
        check(doc, nullptr, signature, 0);
        signature->judged = false; // who has no answer now may have one for the next page
    }
    return KWPW_OK;
}

// What whoever has `doc` found of its seals holds for a copy of it, too, whatever masks that gets. It may be
// the same.
void kwpw_take_verdicts(kwpw_document *doc, kwpw_document *copy)
{
    if (doc != copy)
        readAnew(copy);
    // For one and the same document the loop gets an empty list, as there is nothing to carry
    // over. Otherwise signatures are matched by id, since the records of two documents lie at
    // different addresses.
    for (ofd_signature *own : doc != copy ? listOf(copy) : std::vector<ofd_signature *>())
        for (const ofd_signature *judged : listOf(doc))
            if (judged->id == own->id) {
                own->crossed = judged->crossed;
                own->doubtful = judged->doubtful;
                own->judged = judged->judged;
                own->verdict = judged->verdict;
            }
    // Keeps kwpw_judge_seals_for_others from judging the copy again, which would replace what was
    // just taken over.
    copy->verdicts_stand = true;
}

void kwpw_judge_seals_for_others(kwpw_document *doc)
{
    if (!doc->verdicts_stand)
        kwpw_judge_seals(doc, true);
}

kwpw_result kwpw_sign_load_info(kwpw_document *doc, const ofd_sign_interface *provider, kwpw_sign *sign)
{
    // A missing provider is refused together with a missing sign, by passing null for either.
    if (const kwpw_result result = whyNot(doc, provider ? sign : nullptr))
        return result;
    ofd_signature *signature = find(doc, sign);
    ofd_provider reader(provider);
    if (signature && doc->kind->describe(doc->ctx, doc, &reader, signature) == 0)
        return KWPW_OK;
    // The provider's own message is kept for the caller. An unlisted signature ends here, too,
    // without describe being called.
    doc->last_error = reader.message;
    return KWPW_SIGN_FAILED;
}

kwpw_result kwpw_sign_set_verify_status(kwpw_document *doc, kwpw_sign *sign, int status)
{
    ofd_signature *signature = find(doc, sign);
    // Status 0 crosses the seal out, 2 marks it as doubtful, and any other value takes both marks
    // away. Where the kind takes no verdicts, nothing changes.
    if (signature && doc->kind->takes_verdicts) {
        signature->crossed = status == 0;
        signature->doubtful = status == 2;
        kwpw_forget_drawings(doc);
    }
    return whyNot(doc, sign);
}

// ---- what it says ----

static const char *textOrNull(const std::string &text) { return text.empty() ? nullptr : text.c_str(); }

static const ofd_provider_info &providerOf(kwpw_document *doc, ofd_signature *signature)
{
    return doc->kind->signature_provider(doc->ctx, doc, signature);
}

// The expression is evaluated only once the signature was found, so it may use the record freely.
// What is answered points into a string kept elsewhere, not into a copy: callers must not free it
// and should not keep it.
#define TEXT(name, expression)                                                                               \
    const char *kwpw_sign_get_##name(kwpw_document *doc, kwpw_sign *sign)                                    \
    {                                                                                                        \
        ofd_signature *signature = find(doc, sign);                                                          \
        return signature ? textOrNull(expression) : nullptr;                                                 \
    }
TEXT(verdict, signature->verdict) // null before a check, and where there is nothing to add to "valid"
TEXT(date_time, signature->time)
TEXT(seal_name, signature->seal.name)
TEXT(company, providerOf(doc, signature).company)
TEXT(provider_version, providerOf(doc, signature).version)
TEXT(seal_version, signature->seal.version)
TEXT(seal_id, signature->seal.id)
TEXT(valid_start, signature->seal.from)
TEXT(valid_end, signature->seal.to)
TEXT(signed_date, signature->seal.made)
TEXT(method, signature->seal.method)
#undef TEXT

// All that the last check has found, the heaviest first, one to a line: "第 3 页：…".
const char *kwpw_sign_get_findings(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    if (!signature)
        return nullptr;
    // The text is stored with the document, under a name such as "findings3" for id 3, so that the
    // pointer outlives this call. The next call for the same signature overwrites it.
    std::string &list = doc->texts["findings" + std::to_string(signature->id)];
    list = kw_list_findings(signature->findings);
    return textOrNull(list);
}

const char *kwpw_sign_get_type(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    return !signature ? nullptr : signature->plain ? "Sign" : "Seal";
}

const char *kwpw_get_signing_refusal(kwpw_document *doc)
{
    const char *none = nullptr;
    // The reason given by the kind of document goes first; only if it has none is the seals'
    // refusal looked up. That one is a local string and is stored in doc->texts before its pointer
    // is answered.
    if (const char *reason = kwpw_ask(doc, __func__, none, &kwpw_kind::why_not_sign))
        return reason;
    const std::string refusal = kwpw_seal_refusal(doc, false);
    return refusal.empty() ? none : (doc->texts["refusal"] = refusal).c_str();
}

int kwpw_sign_is_closing(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    return signature && kwpw_ask(doc, __func__, false, ofd_closes_document, signature);
}

int kwpw_annots_are_sealed(kwpw_document *doc)
{
    // If the question cannot be asked, the answer is true: the annotations then count as sealed.
    return kwpw_ask(doc, __func__, true, ofd_are_annots_sealed);
}

int kwpw_count_unlisted_signatures(kwpw_document *doc)
{
    // Reading first makes the count agree with the signatures that the document has now.
    if (doc)
        readAnew(doc);
    return kwpw_ask(doc, __func__, 0, &kwpw_kind::count_unlisted_signatures);
}

const char *kwpw_get_sealing_doubt(kwpw_document *doc)
{
    const char *none = nullptr;
    return kwpw_ask(doc, __func__, none, &kwpw_kind::sealing_doubt);
}

int kwpw_find_two_faced_page(kwpw_document *doc)
{
    // Tells two cases apart: -1 if the kind can look for such a page but got no answer, and 0 if
    // it has no such search.
    const int untold = kwpw_has(doc, &kwpw_kind::find_two_faced_page) ? -1 : 0; // the check will say so, too
    return kwpw_ask(doc, __func__, untold, &kwpw_kind::find_two_faced_page);
}

int kwpw_sign_get_open_parts(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    return signature ? signature->open_parts : 0;
}

// Pages with annotations that no signature covers, as far as these were checked; answers their number.
int kwpw_list_open_annot_pages(kwpw_document *doc, int **pages)
{
    if (pages)
        *pages = nullptr;
    std::vector<int> found;
    // Without a place for the answer nothing is searched. The list then stays empty and the
    // function returns before it writes through `pages`.
    if (pages)
        kwpw_ask(doc, __func__, 0, ofd_list_open_annots, &found);
    if (found.empty())
        return 0;
    *pages = static_cast<int *>(malloc(found.size() * sizeof(int)));
    // The array comes from malloc and belongs to the caller. If there is no memory, the answer is
    // 0 and *pages is null, just as if no page had been found.
    if (*pages)
        std::copy(found.begin(), found.end(), *pages);
    return *pages ? int(found.size()) : 0;
}

int kwpw_sign_has_value(kwpw_document *doc, kwpw_sign *sign)
{
    if (const kwpw_result result = whyNot(doc, sign))
        return result;
    if (!kwpw_has(doc, &kwpw_kind::has_signed_value))
        return KWPW_NOT_PROVIDED;
    const ofd_signature *signature = find(doc, sign);
    return signature && doc->kind->has_signed_value(doc->ctx, doc, signature);
}

// The value's own certificate once it was read. Before that the one that the seal lists; but nobody has
// signed what a check found to be without a signer.
static const std::string &certificateOf(const ofd_signature *signature)
{
    // If the signer is empty and the signature is crossed out, the empty signer is answered, so
    // that kwpw_sign_get_cert hands out null with a length of 0.
    return signature->signer.empty() && !signature->crossed ? signature->seal.certificate : signature->signer;
}

static std::string subjectEntry(const certificate_fields &fields, const char *oid)
{
    std::string text;
    // The loop does not stop at a match, so of several attributes with the same oid the last one
    // counts. Without a match the text is empty.
    for (const certificate_attribute &attribute : fields.subject)
        if (attribute.oid == oid)
            text = ofd_name_text(attribute);
    return text;
}

const char *kwpw_sign_get_signer_name(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    if (!signature)
        return nullptr;
    std::string &name = doc->texts["signer" + std::to_string(signature->id)];
    certificate_fields certificate;
    certificate_read_fields(der_from(certificateOf(signature)), &certificate);
    name.clear();
    for (const char *entry : { "2.5.4.3", "2.5.4.10", "2.5.4.11" }) // the person, else the house
        if (name.empty())
            name = subjectEntry(certificate, entry);
    // Tests the subject and not the name: the stated signer is used only if no subject could be
    // read. A certificate that has one, but none of the three entries, gives null and not an
    // unproven name.
    if (certificate.subject.empty())
        name = signature->stated_signer;
    name = text_as_seen(name);
    return textOrNull(name);
}

const char *kwpw_sign_get_reason(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    return signature ? textOrNull(signature->stated_reason) : nullptr;
}

kwpw_result kwpw_sign_get_cert(kwpw_document *doc, kwpw_sign *sign, void **data, int *length)
{
    const ofd_signature *signature = find(doc, sign);
    return signature && data && length ? newBlock(doc, certificateOf(signature), data, length) : KWPW_FAILED;
}

int kwpw_sign_get_timestamp_state(kwpw_document *doc, kwpw_sign *sign)
{
    const ofd_signature *signature = find(doc, sign);
    return signature ? signature->timestamp_state : -1;
}

kwpw_result kwpw_sign_get_timestamp(kwpw_document *doc, kwpw_sign *sign, void **data, int *length)
{
    const ofd_signature *signature = find(doc, sign);
    // A signature without this certificate gives KWPW_OK, null and a length of 0, so callers have
    // to look at the length.
    return signature && data && length ? newBlock(doc, signature->timestamp_authority, data, length)
                                       : KWPW_BAD_ARGUMENT;
}

kwpw_result kwpw_sign_get_timestamp_time(kwpw_document *doc, kwpw_sign *sign, int64_t *seconds)
{
    const ofd_signature *signature = find(doc, sign);
    if (!signature || !seconds)
        return KWPW_BAD_ARGUMENT;
    *seconds = signature->timestamp_time;
    return KWPW_OK;
}

// ---- how it is drawn ----

kwpw_result kwpw_sign_set_print_status(kwpw_document *doc, kwpw_sign *sign, int status)
{
    if (const kwpw_result result = whyNot(doc, sign))
        return result;
    ofd_signature *signature = find(doc, sign);
    // A status outside this range leaves the setting as it was, and the answer is KWPW_OK all the
    // same.
    if (signature && status >= SEAL_NOT_PRINTED && status <= SEAL_PRINTED_GRAY)
        signature->printing = status;
    return KWPW_OK;
}

kwpw_result kwpw_sign_set_antifake(kwpw_document *doc, kwpw_sign *sign, const void *data, int length)
{
    if (const kwpw_result result = whyNotPackage(doc, sign))
        return result;
    ofd_signature *signature = find(doc, sign);
    // Null data is allowed and clears the text, whatever the length. Data with a length below 1 is
    // refused, as it would turn into a huge size_t.
    if (!signature || (data && length < 1))
        return KWPW_BAD_ARGUMENT;
    signature->antifake.assign(static_cast<const char *>(data), size_t(data ? length : 0));
    kwpw_forget_drawings(doc);
    return KWPW_OK;
}
