/*
 * Puts seals on a copy of a PDF and signs it. Signing runs in two stages: `draft` writes a file
 * whose signature is a filler of known length, then `signFile` maps that file and overwrites the
 * filler in place, so that no offset moves. A `signing` job goes through the first stage and keeps
 * the reason for a refusal, since a raised error would lose it. Before anything is added,
 * `openCopy` settles which document is worked on: the written copy as it is, or one that `renew`
 * made plain. Withdrawing a signature starts from the same copy. `kw_pdf_sheets` tells whoever
 * places the seals the pages' sizes and text, in millimetres where the stamps are in points.
 */
#include "engine/pdf/sign.h"

#include "crypto/certificate.h"
#include "crypto/digest.h"
#include "crypto/pdf_value.h"
#include "crypto/ses.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/places.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/ofd/sign/verify.h"
#include "engine/pdf/copy_fields.h"
#include "engine/pdf/drawn_anew.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/save.h"
#include "engine/pdf/stated.h"
#include "engine/pdf/sign_records.h"
#include "engine/pdf/sign_changes.h"
#include "engine/pdf/text.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <ctime>
#include <openssl/rand.h>
#include <string_view>
#include <sys/mman.h>
#include <sys/stat.h>
#include <utility>

namespace {

// ---- where seals stand ----

const float points = 72 / 25.4f; // a millimetre

// Its top left corner is the origin. Empty for a page that there is not.
fz_rect shownPage(fz_context *ctx, pdf_document *pdf, int number)
{
    return kw_find_out(ctx, "the place on a page", fz_empty_rect, [=] {
        fz_rect box;
        fz_matrix matrix;
        // Pages count from 1 here and from 0 in MuPDF. An error from the lookup ends in the empty
        // rectangle given to kw_find_out.
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number - 1);
        pdf_page_obj_transform(ctx, page, &box, &matrix);
        // The matrix also applies the page's rotation: a page of 595 by 842 points with Rotate 90
        // comes out 842 wide and 595 high.
        return pdf_is_dict(ctx, page) ? fz_transform_rect(box, matrix) : fz_empty_rect;
    }).value;
}

kwpw_text *readText(fz_context *ctx, pdf_document *pdf, int number)
{
    kwpw_text *const none = nullptr;
    return kw_find_out(ctx, "what a page says", none, [=] {
        return kw_with(ctx, fz_load_page(ctx, &pdf->super, number - 1), fz_drop_page,
            [=](fz_page *page) { return kw_pdf_page_load_text(ctx, page); });
    }).value;
}

// The part that the stamp shows. `turned` is the page's own rotation: the seal stands upright in spite of it.
pdf_obj *newLooks(
    fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const ofd_page_signature *stamp, int turned)
{
    // The picture fills `box`, and `clip` is a part of it measured from the box's top left corner.
    // The form's own box is as large as the clip and so cuts off the rest.
    const ofd_box &box = stamp->box, &clip = stamp->clip;
    return kw_with(ctx, pdf_new_dict(ctx, pdf, 2), pdf_drop_obj, [&](pdf_obj *resources) {
        pdf_dict_putp(ctx, resources, "XObject/Seal", picture);
        pdf_dict_putp(
            ctx, resources, "ExtGState/Ink/BM", PDF_NAME(Multiply)); // the text below stays readable
        return kw_with(ctx, fz_new_buffer(ctx, 64), fz_drop_buffer, [&](fz_buffer *content) {
            // The unit square of the picture grows to the box's size and is shifted until the clip
            // lies at the origin. PDF counts upwards and the clip downwards: with a box 100 high
            // and a clip at y 20, 30 high, the shift is 20 + 30 - 100 = -50. The picture then
            // spans -50 to 50, and the form shows 0 to 30 of it, which is 20 to 50 from the top.
            fz_append_printf(ctx, content, "/Ink gs q %g 0 0 %g %g %g cm /Seal Do Q", box.w, box.h, -clip.x,
                clip.y + clip.h - box.h);
            return pdf_new_xobject(
                ctx, pdf, fz_make_rect(0, 0, clip.w, clip.h), fz_rotate(float(turned)), resources, content);
        });
    });
}

// ---- the copy that is signed ----

// Stand in the signature's value until the file's length is known.
const int64_t unknownPlace = 1000000000;
// This must be exactly how the array of `fillValue` looks in the written file, or `signBytes`
// finds no place for the range. Its 34 characters are also the room for the real numbers.
const std::string_view unknownRange = "0 1000000000 1000000000 1000000000";

// What functions that may raise keep here is not lost.
struct signing {
    // The members down to `password` are filled by position in `kw_pdf_sign`, so their order
    // matters. The pointers are borrowed from the request and from local strings there, which have
    // to outlive the job.
    const ofd_page_signature *stamps;
    size_t stamp_count;
    const char *filter, *sub_filter, *program, *version;
    const unsigned char *picture;
    size_t picture_length;
    der_bytes contents; // stands for the signature: its first bytes do so nowhere else in the file
    const char *password;
    const char *refusal = nullptr; // for the user, when it is his document that is in the way
    std::string place = {};        // there, with the rule that it breaks
    kw_pdf_oddities odd = {};      // what isn't plain, and can be drawn anew
    kw_pdf_oddities drawn = {};    // and was
};

// The reason goes into the job before the error is raised, because `kw_pdf_sign` learns from the
// failed draft merely that there is no file.
void refuse(fz_context *ctx, signing *job, const char *reason)
{
    job->refusal = reason;
    ofd_throw(ctx, OFD_ERROR_RESOURCE, "the document cannot be signed as it is");
}

// Whether the file says one thing, today and later: what the check asks of it. `isFirst`: nobody has signed
// it yet.
bool isSound(fz_context *ctx, pdf_document *pdf, bool isFirst)
{
    // The order counts: kw_pdf_make_steady is reached only by a document that has passed the first
    // two questions.
    return kw_pdf_can_append(ctx, pdf) && kw_pdf_has_proper_pages(ctx, pdf)
        && kw_pdf_make_steady(ctx, pdf, isFirst);
}

// Takes over `file`: the stream is dropped here, and the caller keeps the document alone. The copy
// is opened with the password of the document it was written from.
pdf_document *openWritten(fz_context *ctx, fz_stream *file, const signing *job)
{
    return kw_with(ctx, file, fz_drop_stream,
        [=](fz_stream *written) { return kw_pdf_open_stream(ctx, written, job->password); });
}

// Replaces the list rather than adding to it, and keeps those entries that have `drawing` set,
// which are the ones `renew` can work on.
void findOdd(fz_context *ctx, pdf_document *pdf, kw_pdf_oddities *odd)
{
    odd->clear();
    kw_pdf_find_odd(ctx, pdf, odd);
    odd->erase(std::remove_if(odd->begin(), odd->end(), [](const kw_pdf_odd &one) { return !one.drawing; }),
        odd->end());
}

// Which thing on which page is in the way.
void name(signing *job)
{
    // The first entry stands for them all. With an empty list the place becomes empty too, so that
    // no earlier one is left behind the refusal.
    const kw_pdf_odd *const first = job->odd.empty() ? nullptr : &job->odd.front();
    job->place = first ? "（" + kw_page_place(first->page) + "：" + first->rule + "）" : "";
}

// The same document, written anew object by object, with plain pages that look as the `original`: what isn't
// plain is drawn anew, as pictures where lines and letters look otherwise.
pdf_document *renew(fz_context *ctx, pdf_document *original, pdf_document *copy, signing *job)
{
    // Set beforehand, so that an error raised by any step below is also reported with this reason.
    // Success clears it again.
    job->refusal = "文档中有不符合 PDF 标准的内容，签章后在其他程序中可能与现在显示的不同。"
                   "请用“处理”选项卡里的“PDF转OFD”转换，再在 OFD 文件上签章";
    // The first round draws the odd pages anew with their lines and letters. The second takes what
    // is left over from the first and draws it as pictures.
    for (const bool asPictures : { false, true }) {
        name(job);
        job->drawn = job->odd;
        if (!job->odd.empty())
            kw_pdf_draw_anew(ctx, original, copy, job->drawn, asPictures);
        // From here `odd` holds what is still odd after the drawing, and `judge` adds the pages
        // that no longer look like the original. Either kind sends the loop into its second round.
        findOdd(ctx, copy, &job->odd);
        const auto judge = [=](pdf_document *pdf) {
            fz_empty_store(ctx); // it finds a font without a number by its entries, in whatever document
            // The judged document is the one written and opened again, not the copy in memory. In
            // the round with pictures a page may also pass by the second comparison, the one with
            // `true` at its end.
            for (const kw_pdf_odd &one : job->drawn)
                if (!kw_pdf_looks_the_same(ctx, original, pdf, one.page)
                    && !(asPictures && kw_pdf_looks_the_same(ctx, original, pdf, one.page, true)))
                    job->odd.push_back(one);
            // An extra reference is taken because kw_with drops its own when `judge` returns. Null
            // means that this round has failed.
            return job->odd.empty() && isSound(ctx, pdf, true) ? pdf_keep_document(ctx, pdf) : nullptr;
        };
        if (pdf_document *const plain = kw_with(
                ctx, openWritten(ctx, kw_pdf_write_anew_to_stream(ctx, copy), job), pdf_drop_document, judge))
            return job->refusal = nullptr, plain;
        // Nothing is odd and yet the document is not sound, so drawing pages as pictures would not
        // change the outcome.
        if (job->odd.empty())
            break;
    }
    name(job);
    refuse(ctx, job, job->refusal);
    return nullptr;
}

pdf_document *openCopy(fz_context *ctx, pdf_document *pdf, signing *job)
{
    pdf_document *const written = openWritten(ctx, kw_pdf_write_to_stream(ctx, pdf), job);
    return kw_with(ctx, written, pdf_drop_document, [=](pdf_document *copy) {
        // A signature covers bytes of the file, so a document that has one can be extended but not
        // written anew. If it is unsound it is refused here. If it is sound, `odd` stays empty, as
        // it is filled for unsigned documents alone, and the document does not get to `renew`.
        const bool isFirst = !kw_pdf_is_signed(ctx, copy), sound = isSound(ctx, copy, isFirst);
        if (!sound && !isFirst)
            refuse(ctx, job, "文件已损坏，修复后才能签章，而修复会使已有的签章失效");
        if (isFirst) {
            kw_pdf_state_looks(ctx, pdf, copy);
            findOdd(ctx, copy, &job->odd);
        }
        if (!sound || !job->odd.empty())
            return renew(ctx, pdf, copy, job);
        return pdf_keep_document(ctx, copy);
    });
}

void fillValue(fz_context *ctx, pdf_obj *value, const signing *job)
{
    pdf_dict_put(ctx, value, PDF_NAME(Type), PDF_NAME(Sig));
    pdf_obj *range = pdf_dict_put_array(ctx, value, PDF_NAME(ByteRange), 4);
    // The zero and the three fillers come out as `unknownRange`. The range is put in before
    // Contents because `signBytes` searches for it backwards from the signature's bracket.
    pdf_array_push_int(ctx, range, 0);
    for (int i = 0; i < 3; ++i)
        pdf_array_push_int(ctx, range, unknownPlace);
    pdf_dict_put_string(ctx, value, PDF_NAME(Contents), reinterpret_cast<const char *>(job->contents.data),
        job->contents.size);
    pdf_dict_put_name(ctx, value, PDF_NAME(Filter), job->filter);
    pdf_dict_put_name(ctx, value, PDF_NAME(SubFilter), job->sub_filter);
    pdf_dict_put_date(ctx, value, PDF_NAME(M), time(nullptr));
    pdf_obj *build = pdf_dict_put_dict(ctx, value, PDF_NAME(Prop_Build), 1);
    pdf_obj *app = pdf_dict_put_dict(ctx, build, PDF_NAME(App), 2);
    pdf_dict_put_name(ctx, app, PDF_NAME(Name), job->program);
    pdf_dict_puts_drop(ctx, app, "REx", pdf_new_text_string(ctx, job->version));
}

void addToForm(fz_context *ctx, pdf_document *pdf, pdf_obj *field)
{
    pdf_array_push(ctx, kw_pdf_form_fields(ctx, pdf), field);
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm");
    const int signatures = 1, appendOnly = 2;
    // Flags that the form already has are kept: 0 becomes 3, and 1 becomes 3 as well.
    pdf_dict_put_int(ctx, form, PDF_NAME(SigFlags),
        pdf_dict_get_int(ctx, form, PDF_NAME(SigFlags)) | signatures | appendOnly);
}

// Only the first stamp is a field of the form: one signature, one field.
void addStamp(fz_context *ctx, pdf_document *pdf, const ofd_page_signature *stamp, pdf_obj *value,
    pdf_obj *picture, bool first)
{
    pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, stamp->page_id - 1);
    fz_rect box;
    fz_matrix toShown;
    pdf_page_obj_transform(ctx, page, &box, &toShown);
    // The clip is relative to the box: a box at x 100 with a clip at x 20 puts the visible part at
    // x 120. This is still in shown coordinates, with the origin at the top left.
    const ofd_box part = { stamp->box.x + stamp->clip.x, stamp->box.y + stamp->clip.y, stamp->clip.w,
        stamp->clip.h };
    const int turned = pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Rotate)));

    // Fields with the same full name count as one field in PDF, so each stamp gets 64 random bits
    // in its name. Even with the longest page number the name stays well below 64 characters.
    uint64_t random = 0;
    RAND_bytes(reinterpret_cast<unsigned char *>(&random), sizeof random);
    char name[64];
    fz_snprintf(name, sizeof name, "quorel_%d_%016lx", stamp->page_id, random);

    kw_with(ctx, pdf_add_new_dict(ctx, pdf, 12), pdf_drop_obj, [=](pdf_obj *widget) {
        // Flags of an annotation, 132 together: it is printed, and a viewer does not let the user
        // move or delete it.
        const int printed = 4, locked = 128;
        pdf_dict_put(ctx, widget, PDF_NAME(Type), PDF_NAME(Annot));
        pdf_dict_put(ctx, widget, PDF_NAME(Subtype), PDF_NAME(Widget));
        pdf_dict_put(ctx, widget, PDF_NAME(FT), PDF_NAME(Sig));
        pdf_dict_put_text_string(ctx, widget, PDF_NAME(T), name);
        // Each stamp's widget refers to the same value, which is an object of its own. The
        // signature thus stands in the file once, however many stamps there are.
        pdf_dict_put(ctx, widget, PDF_NAME(V), value);
        pdf_dict_put_int(ctx, widget, PDF_NAME(F), printed | locked);
        pdf_dict_put(ctx, widget, PDF_NAME(P), page);
        // Rect is in the page's own coordinates, so the matrix to the shown page is applied
        // backwards. On a turned page this also swaps width and height, which the rotation in
        // `newLooks` makes up for.
        pdf_dict_put_rect(
            ctx, widget, PDF_NAME(Rect), fz_transform_rect(ofd_box_rect(part), fz_invert_matrix(toShown)));
        pdf_obj *look = pdf_dict_put_dict(ctx, widget, PDF_NAME(MK), 1);
        if (turned)
            pdf_dict_put_int(ctx, look, PDF_NAME(R), turned);
        pdf_dict_put_drop(ctx, pdf_dict_put_dict(ctx, widget, PDF_NAME(AP), 1), PDF_NAME(N),
            newLooks(ctx, pdf, picture, stamp, turned));

        // A page shows what its Annots list, so each widget goes there, whether or not it is a
        // field of the form.
        pdf_array_push(ctx, kw_pdf_ensure_array(ctx, page, PDF_NAME(Annots)), widget);
        if (first)
            addToForm(ctx, pdf, widget);
    });
}

// The file, with room for the signature.
fz_stream *draft(fz_context *ctx, pdf_document *pdf, signing *job)
{
    if (const char *refusal = kw_pdf_why_not_sign(ctx, pdf))
        refuse(ctx, job, refusal);
    return kw_with(ctx, openCopy(ctx, pdf, job), pdf_drop_document, [=](pdf_document *copy) {
        // Stands while the picture is read and added, so that an error there is blamed on the
        // picture. It is cleared right after, or later errors would be blamed on it too.
        job->refusal = "操作签章图片外观失败！";
        pdf_obj *const seal = kw_with(ctx, ofd_new_seal_picture(ctx, { job->picture, job->picture_length }),
            fz_drop_image, [=](fz_image *image) { return pdf_add_image(ctx, copy, image); });
        job->refusal = nullptr;
        // The picture and the value are each added once and shared by the stamps.
        return kw_with(ctx, seal, pdf_drop_obj, [=](pdf_obj *picture) {
            return kw_with(ctx, pdf_add_new_dict(ctx, copy, 10), pdf_drop_obj, [=](pdf_obj *value) {
                fillValue(ctx, value, job);
                for (size_t i = 0; i < job->stamp_count; ++i)
                    addStamp(ctx, copy, &job->stamps[i], value, picture, i == 0);
                return kw_pdf_write_to_stream(ctx, copy);
            });
        });
    });
}

// Where the brackets of the signature stand. False when there are none.
bool findContents(std::string_view file, const signing &job, size_t *begin, size_t *end)
{
    // The first 16 bytes of the filler are random, which gives a mark of 32 digits. It is looked
    // for from the end of the file, in small letters and then in capitals.
    std::string mark = kw_pdf_hexadecimal({ job.contents.data, 16 });
    size_t digits = file.rfind(mark);
    std::transform(mark.begin(), mark.end(), mark.begin(), toupper);
    digits = digits == file.npos ? file.rfind(mark) : digits;
    *begin = digits - 1;
    *end = digits + 2 * job.contents.size + 1;
    // The first test must stay first: without a mark, `begin` and `end` hold wrapped numbers.
    // Otherwise `begin` is the place of "<" and `end` the one after ">", so 6144 bytes of filler
    // give `end` = `begin` + 12290.
    return digits != file.npos && digits && *end <= file.size() && file[*begin] == '<'
        && file[*end - 1] == '>';
}

int digestAndSign(ofd_provider *provider, const ofd_sign_request &request, const byte_source &data, bool sm2,
    std::string *value)
{
    // These defaults suit SM2, where the digest is not asked for. For other keys the provider has
    // to name its digest, or signing ends here.
    std::string digestMethod = sm3_oid, signMethod = sm2_with_sm3, time;
    if (!sm2 && provider->digest_method(&digestMethod) != 0)
        return SIGN_PROVIDER_FAILED;
    provider->sign_method(&signMethod);
    // Without a time from the provider, this machine's clock is used.
    if (provider->sign_time(&time) != 0)
        time = der_time_text(::time(nullptr));
    message_digest digest(digestMethod);
    data([&](der_bytes piece) { digest.update(piece.data, piece.size); });
    return provider->sign(request.seal_id, ofd_signing_property("", request.document_name, ""),
        digest.finish(), signMethod, time, value);
}

// What the provider shows of the seal, or what the seal itself holds.
der_bytes pictureOf(const ofd_provider &provider, const ofd_sign_request &request)
{
    // The provider's picture goes first if it has any bytes. They are not copied but stay in the
    // provider's table. A seal that cannot be read gives empty bytes.
    const oes_params *params = provider.table ? provider.table->params : nullptr;
    der_bytes type, picture;
    if (params && params->picture && params->picture_len > 0)
        return { params->picture, size_t(params->picture_len) };
    return ses_read_picture(der_from(request.seal), &type, &picture) ? picture : der_bytes();
}

int refused(ofd_provider *provider, const std::string &reason)
{
    provider->message = reason;
    return OFD_ERROR_GENERIC;
}

// Puts the signature into its place in the file's bytes.
int signBytes(char *bytes, size_t size, const signing &job, ofd_provider *provider,
    const ofd_sign_request &request, bool sm2)
{
    const std::string_view file(bytes, size);
    size_t begin = 0, end = 0;
    const size_t place = findContents(file, job, &begin, &end) ? file.rfind(unknownRange, begin) : file.npos;
    if (place == file.npos)
        return refused(provider, "签名失败！");
    // In a file of 60000 bytes with brackets from 40000 to 52290 this is "0 40000 52290 7710",
    // where 7710 is the rest after the signature.
    std::string range = "0 " + std::to_string(begin) + " " + std::to_string(end) + " "
        + std::to_string(size - end);
    // Padded with spaces to the filler's length, which PDF ignores inside an array, so that
    // nothing behind it moves.
    range.resize(unknownRange.size(), ' ');
    // The range lies in the signed part and so must be written before the digest is taken.
    range.copy(bytes + place, range.size());
    // Hands out the file without the signature and its brackets. It is read twice, for signing and
    // for the check below, and the bytes it covers must not change in between.
    const byte_source data = [&](const byte_sink &sink) {
        const auto first = reinterpret_cast<const unsigned char *>(bytes);
        sink({ first, begin });
        sink({ first + end, size - end });
        return true;
    };

    std::string value;
    if (const int code = digestAndSign(provider, request, data, sm2, &value))
        return code;
    // More bytes than the filler has would overwrite the closing bracket and what follows it.
    if (value.size() > job.contents.size)
        return refused(provider, "签章数据过长，签名失败！");
    // The provider's answer is checked against the same bytes before it goes into the file, so a
    // bad value becomes an error now and not in a reader later.
    kw_pdf_value_info info;
    if (const int code = kw_pdf_value_verify(job.sub_filter, der_from(value), data, {}, &info))
        return refused(provider, std::string("签章组件返回的签名值无效：") + kw_verdict_text(code));
    // Zeros fill up the room, replacing every digit of the filler: 3000 bytes in a room of 6144
    // get 3144 zeros. The value states its own length in DER, so a reader can tell where it ends.
    value.resize(job.contents.size, '\0');
    const std::string digits = kw_pdf_hexadecimal(der_from(value));
    digits.copy(bytes + begin + 1, digits.size());
    return 0;
}

int signFile(const fz_stream *file, const signing &job, ofd_provider *provider,
    const ofd_sign_request &request, bool sm2)
{
    const int descriptor = kw_steady_descriptor(file);
    struct stat info = {};
    // An empty file cannot be mapped and is turned away beforehand. MAP_SHARED makes the changes
    // land in the file itself, which the stream given to the caller reads.
    void *const bytes = fstat(descriptor, &info) || !info.st_size
        ? MAP_FAILED
        : mmap(nullptr, size_t(info.st_size), PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (bytes == MAP_FAILED)
        return refused(provider, "签名失败！");
    const int code = signBytes(
        static_cast<char *>(bytes), size_t(info.st_size), job, provider, request, sm2);
    munmap(bytes, size_t(info.st_size));
    return code;
}

} // namespace

ofd_sheets kw_pdf_sheets(fz_context *ctx, pdf_document *pdf)
{
    // The functions stored below keep the bare `ctx` and `pdf`, so both must live as long as the
    // sheets are used. A document whose pages cannot be counted has 0.
    ofd_sheets sheets;
    sheets.count = kw_find_out(ctx, "how many pages there are", 0, [=] {
        return pdf_count_pages(ctx, pdf);
    }).value;
    sheets.box = [=](int page, bool) {
        // From points to millimetres: 595 points become about 210.
        return fz_transform_rect(shownPage(ctx, pdf, page), fz_scale(1 / points, 1 / points));
    };
    sheets.stamp = [](int page, const ofd_box &place, bool) -> ofd_page_signature {
        // The way back, from millimetres to points: 25.4 become 72. The clip covers the whole box,
        // so the seal is shown uncut.
        const float width = place.w * points, height = place.h * points;
        return { nullptr, page, { place.x * points, place.y * points, width, height },
            { 0, 0, width, height } };
    };
    sheets.text = [=](int page) { return readText(ctx, pdf, page); };
    return sheets;
}

pdf_document *kw_pdf_open_stream(fz_context *ctx, fz_stream *stream, const char *password)
{
    return kw_with(
        ctx, kw_pdf_open_with_password(ctx, stream, password), pdf_drop_document, [=](pdf_document *pdf) {
            // Mended before anyone else gets the document, so users of this function do not see it
            // as it was read.
            kw_pdf_mend_opened(ctx, pdf);
            return pdf_keep_document(ctx, pdf);
        });
}

// Returns 0 and a stream that the caller must drop, or an error code and a null `signed_file`.
int kw_pdf_sign(fz_context *ctx, pdf_document *pdf, const std::string &password, ofd_provider *provider,
    const ofd_sign_request &request, fz_stream **signed_file)
{
    *signed_file = nullptr;
    if (request.stamps.empty())
        return refused(provider, "没有找到可签章页");
    ofd_provider_info maker;
    ofd_seal_info seal;
    provider->info(&maker);
    // What is no national seal is the picture of an RSA key.
    const bool sm2 = !provider->table || !provider->table->OES_GetSealInfo
        || provider->seal_info(request.seal, &seal) == 0;
    const std::string subFilter = sm2 ? "GM.sm2seal" : "adbe.pkcs7.detached";
    const std::string program = maker.company.empty() ? "ymarkcloud" : maker.company;
    const der_bytes picture = pictureOf(*provider, request);
    const size_t mostForCertificates = 6144, besidesSeal = 3072, besidesPicture = 5120;
    // The room is fixed before the signature is known, as its length is part of the file's layout.
    // It grows with the seal: 10000 bytes of seal give 13072 bytes, or 26144 digits.
    const size_t room = !sm2   ? mostForCertificates
        : request.seal.empty() ? picture.size + besidesPicture
                               : request.seal.size() + besidesSeal;
    std::string contents(room, '\xff'); // cannot be shown: MuPDF then writes it in hexadecimal
    // As many random bytes as `findContents` searches for; the two numbers belong together.
    RAND_bytes(reinterpret_cast<unsigned char *>(&contents[0]), 16);
    signing job = { request.stamps.data(), request.stamps.size(), sm2 ? "GM.PkiLite" : "Adobe.PPKLite",
        subFilter.c_str(), program.c_str(), maker.version.c_str(), picture.data, picture.size,
        der_from(contents), password.c_str() };

    // The job is passed by reference, so a refusal noted before an error is still there when
    // `file` comes back null.
    fz_stream *const none = nullptr, *const file = kw_find_out(ctx, "what to sign", none, [&] {
        return draft(ctx, pdf, &job);
    }).value;
    const int code = file
        ? signFile(file, job, provider, request, sm2)
        : refused(provider, job.refusal ? std::string(job.refusal) + job.place : "签名失败！");
    // After a failure the file may be half changed or may not exist at all; fz_drop_stream accepts
    // null.
    if (code)
        fz_drop_stream(ctx, file);
    else
        *signed_file = file;
    return code;
}

int kw_pdf_withdraw_signature(
    fz_context *ctx, pdf_document *pdf, const std::string &password, int id, fz_stream **file)
{
    *file = nullptr;
    // The password is all that `openCopy` needs from the job; stamps, picture and filler stay
    // empty.
    signing job = {};
    job.password = password.c_str();
    fz_try(ctx) *file = kw_with(ctx, openCopy(ctx, pdf, &job), pdf_drop_document, [=](pdf_document *copy) {
        kw_pdf_remove_signature(ctx, copy, id);
        if (kw_pdf_delete_for_good(ctx, copy)) // no other signature needs the old bytes
            pdf_dict_del(
                ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, copy), "Root/AcroForm"), PDF_NAME(SigFlags));
        return kw_pdf_write_to_stream(ctx, copy);
    });
    // The error ends here as a warning. `*file` is then still null, and that is what makes the
    // result an error code.
    fz_catch(ctx) fz_warn(ctx, "cannot withdraw the signature: %s", fz_caught_message(ctx));
    return *file ? 0 : int(OFD_ERROR_GENERIC);
}
