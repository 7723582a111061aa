/*
 * Keeps the list of a PDF document's signatures in step with its pages and form, and answers what
 * each one holds, where it stands and what it hides. Reading goes through the widgets of the
 * pages, then through the form's field tree, and last sorts the records by where their signed
 * bytes end. One number names a signature throughout: the object number of its value or, failing
 * that, of its field. The list's address is hung on the document, so the list must stay where it
 * is for as long as the document may be asked for it.
 */
#include "engine/pdf/sign_records.h"

#include "crypto/ses.h"
#include "engine/fitz/covered.h"
#include "engine/mupdf/recording.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/revisions.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <utility>

namespace {

bool isSignature(fz_context *ctx, pdf_obj *field)
{
    // Type and value may be inherited, as a widget can be a mere kid of its field. A signature
    // field that is still empty has no dictionary as its value and doesn't count.
    return pdf_name_eq(ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(FT)), PDF_NAME(Sig))
        && pdf_is_dict(ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(V)));
}

// A later revision has taken the value away and left the picture: a signature that nothing proves.
bool hasLostValue(fz_context *ctx, pdf_document *pdf, int page, pdf_obj *field)
{
    // From cheap to dear: earlier states are asked about just for a signature field without a
    // value, and the page is drawn last. An object written directly into the array has number 0
    // and is left out.
    return pdf_name_eq(ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(FT)), PDF_NAME(Sig))
        && !isSignature(ctx, field) && pdf_to_num(ctx, field)
        && kw_pdf_was_so(ctx, pdf, [&] { return isSignature(ctx, field); })
        && kw_pdf_is_seen(ctx, pdf, page, field);
}

bool hadSignatures(fz_context *ctx, pdf_document *pdf)
{
    return kw_pdf_was_so(ctx, pdf, [&] {
        // The lowest bit of SigFlags says that the document holds signatures; a value of 3 has it
        // set, 2 hasn't.
        return pdf_to_int(ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/SigFlags")) & 1;
    });
}

int idOf(fz_context *ctx, pdf_obj *field)
{
    // Widgets that share a value get the same ID. A field 30 whose value is object 12 gives 12;
    // with the value written inside the field it gives 30.
    const int value = pdf_to_num(ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(V)));
    return value > 0 ? value : pdf_to_num(ctx, field);
}

// The value of the object that an ID names.
pdf_obj *valueOf(fz_context *ctx, pdf_obj *object)
{
    // The ID may name the field or the value itself. A signature's value can have a V too, but as
    // a version number, which the test for a dictionary passes over.
    pdf_obj *value = pdf_dict_get_inheritable(ctx, object, PDF_NAME(V));
    return pdf_is_dict(ctx, value) ? value : object;
}

ofd_signature *recordOf(
    fz_context *ctx, kw_pdf_signature_list *before, kw_pdf_signature_list *now, pdf_obj *field)
{
    const int id = idOf(ctx, field);
    const auto isIt = [id](const ofd_signature *signature) { return signature->id == id; };
    // A further widget of a signature already met in this reading gets the same record, so its
    // stamp joins the others.
    const auto found = std::find_if(now->begin(), now->end(), isIt);
    if (found != now->end())
        return *found;
    const auto known = std::find_if(before->begin(), before->end(), isIt);
    // A record from the last reading is moved over, not made anew: pointers to it stay good and it
    // keeps what else was found out about it. Taking it out of the old list saves it from being
    // dropped at the end.
    ofd_signature *signature = known == before->end() ? new ofd_signature : *known;
    if (known != before->end())
        before->erase(known);
    // Listed before its entries are read, so that the list owns the record even if one of them
    // raises.
    now->push_back(signature);
    signature->id = id;
    // Stamps are gathered afresh in each reading; kept ones would pile up.
    signature->stamps.clear();
    pdf_obj *value = pdf_dict_get_inheritable(ctx, field, PDF_NAME(V));
    signature->provider.company = pdf_to_name(ctx, pdf_dict_getp(ctx, value, "Prop_Build/App/Name"));
    signature->stated_reason = pdf_dict_get_text_string(ctx, value, PDF_NAME(Reason));
    const char *filter = pdf_to_name(ctx, pdf_dict_get(ctx, value, PDF_NAME(SubFilter)));
    signature->plain = !kw_pdf_is_seal_filter(filter);
    if (strcmp(filter, "ETSI.RFC3161") == 0)
        signature->seal.name = "文档时间戳";
    // A time that the record already has isn't overwritten by the one stated in the document.
    if (signature->time.empty()) {
        const int64_t time = pdf_dict_get_date(ctx, value, PDF_NAME(M));
        const char *written = pdf_dict_get_text_string(ctx, value, PDF_NAME(M));
        // strspn stops at the first character that can't belong to the bare date. A plus, a minus
        // or a Z there means that a zone follows; the end of the string means none.
        const bool zoned = written[strspn(written, "D:0123456789")]; // else MuPDF takes it for UTC
        signature->time = time <= 0 ? "" : zoned ? der_time_text(time) : der_time_text(time).substr(0, 14);
    }
    return signature;
}

void readPage(
    fz_context *ctx, pdf_document *pdf, int number, kw_pdf_signature_list *before, kw_pdf_signature_list *now)
{
    pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number);
    pdf_obj *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    // With the page tree loaded MuPDF answers the object itself, not a reference to it.
    const int reference = pdf_to_num(ctx, page),
              pageId = reference ? reference : pdf_obj_parent_num(ctx, page);
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
        pdf_obj *widget = pdf_array_get(ctx, annots, i);
        // A widget that lost its value is recorded as well; with no value object to name it, its
        // ID is the field's own number.
        if (!isSignature(ctx, widget) && !hasLostValue(ctx, pdf, number, widget))
            continue;
        ofd_signature *signature = recordOf(ctx, before, now, widget);
        const fz_rect box = pdf_dict_get_rect(ctx, widget, PDF_NAME(Rect));
        // A signature without a visible area is still recorded, just without a stamp. Boxes are in
        // the page's own PDF coordinates, with y upwards and the lower left corner as origin;
        // kw_pdf_shown_matrix leads from there to the page as shown.
        if (!fz_is_empty_rect(box))
            signature->stamps.push_back(
                { signature, pageId, { box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 },
                    { 0, 0, box.x1 - box.x0, box.y1 - box.y0 } });
    }
}

} // namespace

void kw_pdf_read_signatures(fz_context *ctx, pdf_document *pdf, kw_pdf_signature_list *signatures)
{
    kw_pdf_signature_list before, now, *lists[] = { &before, &now };
    // The caller's list is empty from here on and is filled again in the end, in order.
    before.swap(*signatures);
    pdf_obj *fields = nullptr;
    const int count = kw_find_out(ctx, "what the form holds", 0, [&] {
        fields = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields");
        // Most documents have no form, nor had they one.
        return fields || hadSignatures(ctx, pdf) ? pdf_count_pages(ctx, pdf) : 0;
    }).value;
    // Every page is tried on its own, so one that can't be read doesn't cost the signatures of the
    // others.
    for (int i = 0; i < count; ++i)
        kw_find_out(ctx, "who has signed on a page", 0, [&] { return readPage(ctx, pdf, i, &before, &now), 0; });
    // MuPDF takes a plain function here, so the lambda captures nothing and gets both lists
    // through the user pointer.
    const auto readField = [](fz_context *context, pdf_obj *field, void *user, pdf_obj **) {
        const auto lists = static_cast<kw_pdf_signature_list *const *>(user);
        if (isSignature(context, field))
            recordOf(context, lists[0], lists[1], field);
    };
    // Comes after the pages: recordOf finds the signatures met there, so this adds just those that
    // have no widget on a page.
    kw_find_out(ctx, "who has signed without a page", 0, [&] {
        return pdf_walk_tree(ctx, fields, PDF_NAME(Kids), readField, nullptr, lists, nullptr, nullptr), 0;
    });

    // Sorted by the end of the signed bytes; equal ends stay in the order in which they were
    // found. Ends of 9000, 5000 and 9000 give the second, the first and the third.
    std::multimap<int64_t, ofd_signature *> order;
    for (ofd_signature *signature : now) {
        kw_pdf_signature_value value;
        kw_pdf_read_signature_value(ctx, pdf, signature->id, &value);
        order.emplace(value.end(), signature);
    }
    for (const auto &[end, signature] : order)
        signatures->push_back(signature);
    // What is left here belongs to signatures that the document no longer has.
    kw_pdf_drop_signatures(ctx, &before);
    // No callback is wanted: the slot merely carries the list's address to
    // kw_pdf_listed_signatures. Setting another callback on this document would replace it.
    pdf_set_doc_event_callback(ctx, pdf, nullptr, nullptr, signatures);
}

const kw_pdf_signature_list &kw_pdf_listed_signatures(fz_context *ctx, pdf_document *pdf)
{
    static const kw_pdf_signature_list none;
    const void *place = pdf_get_doc_event_callback_data(ctx, pdf);
    // Before the first reading there is no address; the static empty list keeps the returned
    // reference valid.
    return place ? *static_cast<const kw_pdf_signature_list *>(place) : none;
}

void kw_pdf_drop_signatures(fz_context *ctx, kw_pdf_signature_list *signatures)
{
    for (ofd_signature *signature : *signatures)
        ofd_drop_signature(ctx, signature);
    signatures->clear();
}

// ---- the value ----

int kw_pdf_signature_field_id(fz_context *ctx, pdf_obj *field)
{
    return isSignature(ctx, field) ? idOf(ctx, field) : 0;
}

bool kw_pdf_is_field_of(fz_context *ctx, pdf_obj *field, const ofd_signature *signature)
{
    // Unlike kw_pdf_signature_field_id this also fits a field whose value was taken away, by the
    // number that its record then bears.
    return signature->id == (isSignature(ctx, field) ? idOf(ctx, field) : pdf_to_num(ctx, field));
}

std::string kw_pdf_hexadecimal(der_bytes bytes)
{
    std::string text;
    for (size_t i = 0; i < bytes.size; ++i)
        for (const int digit : { bytes.data[i] >> 4, bytes.data[i] & 15 })
            text += "0123456789abcdef"[digit];
    return text;
}

bool kw_pdf_is_seal_filter(const std::string &sub_filter)
{
    return sub_filter == "GM.sm2seal" || sub_filter == "GM.sm2seal.detached"
        || sub_filter == "TG.Seal.Detached";
}

static void takeString(fz_context *ctx, pdf_obj *string, std::string *bytes)
{
    size_t length = 0;
    const char *const data = pdf_to_string(ctx, string, &length);
    // Taken with its length, as the bytes may hold zeros.
    bytes->assign(data, length);
}

bool kw_pdf_read_signature_value(fz_context *ctx, pdf_document *pdf, int id, kw_pdf_signature_value *value)
{
    // The answer is whether there are contents. Even when it is false, the members read up to then
    // are filled in.
    return kw_find_out(ctx, "what a signature's value is", false, [=] {
        return kw_with(ctx, pdf_load_object(ctx, pdf, id), pdf_drop_obj, [=](pdf_obj *object) {
            pdf_obj *const dict = valueOf(ctx, object),
                           *certificate = pdf_dict_get(ctx, dict, PDF_NAME(Cert)),
                           *const range = pdf_dict_get(ctx, dict, PDF_NAME(ByteRange));
            value->sub_filter = pdf_to_name(ctx, pdf_dict_get(ctx, dict, PDF_NAME(SubFilter)));
            value->stated_signer = pdf_dict_get_text_string(ctx, dict, PDF_NAME(Name));
            // An array holds a chain of certificates, with the signer's in front.
            if (pdf_is_array(ctx, certificate))
                certificate = pdf_array_get(ctx, certificate, 0);
            takeString(ctx, certificate, &value->certificate);
            // Two pairs of start and length, around the gap for the contents: 0, 1000, 3000, 500
            // signs the bytes up to 1000 and those from 3000 to 3500. Any other count of numbers
            // is no range.
            value->has_range = pdf_array_len(ctx, range) == 4;
            for (int i = 0; value->has_range && i < 4; ++i)
                value->range[i] = pdf_to_int64(ctx, pdf_array_get(ctx, range, i));
            // The one string of an encrypted document that is not encrypted.
            kw_with(ctx, pdf->crypt ? pdf_load_unencrypted_object(ctx, pdf, id) : nullptr, pdf_drop_obj,
                [=](pdf_obj *plain) {
                    // The plain copy is loaded anew by ID, so valueOf has to find the value in it
                    // again. Without encryption the dictionary from above serves.
                    takeString(ctx, pdf_dict_get(ctx, plain ? valueOf(ctx, plain) : dict, PDF_NAME(Contents)),
                        &value->contents);
                });
            return !value->contents.empty();
        });
    }).value;
}

ofd_signature_files kw_pdf_signature_files(fz_context *ctx, pdf_document *pdf, int id)
{
    ofd_signature_files files;
    kw_pdf_signature_value value;
    if (!kw_pdf_read_signature_value(ctx, pdf, id, &value))
        return files;
    der_element whole;
    const der_bytes contents = der_from(value.contents);
    // The room kept for the contents is often larger than the value and filled up with zeros. An
    // element of 300 bytes in 4096 is cut to its 300; contents that don't start with a readable
    // element are handed on whole.
    files.signed_value = der_reader(contents).next(&whole) ? whole.whole.text() : value.contents;
    if (kw_pdf_is_seal_filter(value.sub_filter))
        files.seal = ses_find_seal(der_from(files.signed_value)).text();
    return files;
}

// ---- where it shows ----

int kw_pdf_stamp_page(fz_context *ctx, pdf_document *pdf, const ofd_page_signature *stamp)
{
    // MuPDF counts from 0, so a failure's -1 becomes 0, no page, and the first page becomes 1.
    return kw_find_out(ctx, "where a seal stands", -1,
               [=] {
                   return kw_with(ctx, pdf_new_indirect(ctx, pdf, stamp->page_id, 0), pdf_drop_obj,
                       [=](pdf_obj *page) { return pdf_lookup_page_number(ctx, pdf, page); });
               })
               .value
        + 1;
}

fz_matrix kw_pdf_shown_matrix(fz_context *ctx, pdf_document *pdf, int page)
{
    return kw_find_out(ctx, "how a page is shown", fz_identity, [=] {
        fz_rect box;
        fz_matrix matrix;
        pdf_page_obj_transform(ctx, pdf_lookup_page_obj(ctx, pdf, page - 1), &box, &matrix);
        return matrix;
    }).value;
}

// ---- removing ----

static void removeFrom(fz_context *ctx, pdf_obj *list, int id)
{
    // From the end, since deleting moves the later entries down and a forward loop would step over
    // the next one.
    for (int i = pdf_array_len(ctx, list) - 1; i >= 0; --i) {
        pdf_obj *field = pdf_array_get(ctx, list, i);
        if (isSignature(ctx, field) && idOf(ctx, field) == id)
            pdf_array_delete(ctx, list, i);
    }
}

void kw_pdf_remove_signature(fz_context *ctx, pdf_document *pdf, int id)
{
    const int count = pdf_count_pages(ctx, pdf);
    for (int i = 0; i < count; ++i) {
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i), *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
        const int before = pdf_array_len(ctx, annots);
        removeFrom(ctx, annots, id);
        // A page whose list was empty beforehand keeps it; just one emptied here loses the entry.
        if (before && !pdf_array_len(ctx, annots)) // as it was before the seal
            pdf_dict_del(ctx, page, PDF_NAME(Annots));
    }
    removeFrom(ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields"), id);
}

// ---- what they show, and what lies over a page ----

namespace {

auto lookOf(fz_context *ctx, pdf_annot *annot)
{
    return [=](fz_device *device, fz_matrix matrix) { pdf_run_annot(ctx, annot, device, matrix, nullptr); };
}

void drawContent(fz_context *ctx, pdf_page *page, int number, kw_pdf_drawn_page *drawn)
{
    // One page is kept at a time, so signatures that follow each other on it share the recording.
    // The number alone names the page: the same kw_pdf_drawn_page must not serve two documents.
    if (drawn->number == number)
        return;
    fz_drop_display_list(ctx, std::exchange(drawn->content, nullptr));
    // Set before recording: if that fails, the content stays null for this page, isn't tried again
    // for the next signature, and hidesContent draws the page directly.
    drawn->number = number;
    fz_try(ctx) drawn->content = kw_record(ctx, pdf_bound_page(ctx, page),
        [=](fz_device *device) { pdf_run_page_contents(ctx, page, device, fz_identity, nullptr); });
    fz_catch(ctx) ofd_caught(ctx); // it may be too large to be kept
}

bool hidesContent(fz_context *ctx, pdf_page *page, int signature, const kw_pdf_drawn_page *drawn)
{
    const int fewest = 4; // pixels: a decimal point changes a sum
    for (pdf_annot *one = pdf_first_widget(ctx, page); one; one = pdf_next_widget(ctx, one))
        if (kw_pdf_signature_field_id(ctx, pdf_annot_obj(ctx, one)) == signature
            && !fz_is_empty_rect(pdf_bound_widget(ctx, one))
            && kw_judge_above(
                ctx, pdf_bound_widget(ctx, one), 4,
                [&](fz_device *device, fz_matrix matrix) {
                    // Replays just what lies under the widget, with a margin of 1 around it,
                    // instead of the whole page.
                    const fz_rect below = fz_expand_rect(pdf_bound_widget(ctx, one), 1);
                    if (drawn->content)
                        fz_run_display_list(ctx, drawn->content, device, matrix,
                            fz_transform_rect(below, matrix), nullptr);
                    else
                        pdf_run_page_contents(ctx, page, device, matrix, nullptr);
                },
                lookOf(ctx, one),
                [](const fz_pixmap *before, const fz_pixmap *after, fz_matrix) {
                    return kw_count_hidden(before, after) >= fewest;
                }))
            return true;
    return false;
}

} // namespace

kw_finding<int> kw_pdf_hides_content(
    fz_context *ctx, pdf_document *pdf, ofd_signature *signature, kw_pdf_drawn_page *drawn)
{
    return kw_find_out(ctx, "what a signature hides", 0, [&] {
        return ofd_unmarked(ctx, signature, [&] {
            int last = 0; // all that it shows on a page was looked at
            for (const ofd_page_signature &stamp : signature->stamps) {
                // The same page needn't be loaded twice in a row, as hidesContent goes through all
                // widgets of the signature there.
                const int number = stamp.page_id == last ? 0 : kw_pdf_stamp_page(ctx, pdf, &stamp);
                last = stamp.page_id;
                if (number > 0
                    && kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, number - 1), fz_drop_page,
                        [&](fz_page *page) {
                            pdf_page *const shown = pdf_page_from_fz_page(ctx, page);
                            drawContent(ctx, shown, number, drawn);
                            return hidesContent(ctx, shown, signature->id, drawn);
                        }))
                    return number;
            }
            return 0;
        });
    });
}

bool kw_pdf_is_seen(fz_context *ctx, pdf_document *pdf, int page, pdf_obj *annotation)
{
    if (!pdf_dict_getp(ctx, annotation, "AP/N"))
        return false;
    return kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [=](fz_page *loaded) {
        pdf_page *const shown = pdf_page_from_fz_page(ctx, loaded);
        // Annotations and widgets are separate chains in MuPDF; pdf_next_annot follows either one.
        // The first entry with the right number decides, and none at all means not seen.
        for (pdf_annot *one : { pdf_first_annot(ctx, shown), pdf_first_widget(ctx, shown) })
            for (; one; one = pdf_next_annot(ctx, one))
                if (pdf_to_num(ctx, pdf_annot_obj(ctx, one)) == pdf_to_num(ctx, annotation))
                    return !fz_is_empty_rect(kw_drawn_box(ctx, fz_infinite_rect, lookOf(ctx, one)));
        return false;
    });
}
