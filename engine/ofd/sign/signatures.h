// The signatures of the active document, as its Signatures.xml lists them, and what they say of themselves.
// Everything in sign/ is plain C++: nothing raises. Functions that can fail answer 0 or an error code.
#ifndef ENGINE_OFD_SIGN_SIGNATURES_H
#define ENGINE_OFD_SIGN_SIGNATURES_H

#include "crypto/der.h"
#include "engine/fitz/util.h"
#include "engine/ofd/package.h"
#include "engine/ofd/sign/provider.h"

#include <unordered_set>

// Where a signature shows its seal on a page. Millimetres.
struct ofd_page_signature {
    const ofd_signature *owner;
    int page_id;
    ofd_box box;    // of the whole seal, on the page
    ofd_box clip;   // the part of it that shows, relative to the box
    int turned = 0; // its picture within the box, clockwise: by quarters, as only a whole seal is
};

enum ofd_seal_printing { SEAL_NOT_PRINTED, SEAL_PRINTED, SEAL_PRINTED_GRAY }; // the table's numbers

struct ofd_stated_digest {
    std::string method, value;
};
using ofd_stated_digests = std::unordered_map<std::string, ofd_stated_digest>; // by ofd_part_name

struct ofd_signature {
    int id = 0;
    std::string path;   // of its Signature.xml
    bool plain = false; // no seal
    int printing = SEAL_PRINTED;
    bool crossed = false;  // it is wrong, as a check has found or its own value says: it is drawn struck out
    bool doubtful = false; // it could not tell whether it is good: a small mark says so there
    bool judged = false;   // a check has come to its end
    std::string antifake;  // picture drawn over the stamps
    std::vector<ofd_page_signature> stamps;
    mutable ofd_stated_digests stated; // once somebody has asked what it covers
    bool by_annot = false; // an annotation shows it: the stamp only tells where
    bool annot_sought = false;
    fz_image *picture = nullptr; // of the seal, once it was drawn
    bool picture_read = false;

    // Of the last check: what it found, what that means, in words for the user, and kwpw_open_parts.
    kw_findings findings;
    std::string verdict;
    int open_parts = 0;
    bool coverage_known = false; // all that it covers is as it was, and its value is good
    bool by_stranger = false;    // the value of somebody whom nobody here knows
    std::unordered_set<std::string> open_annotations; // the files of annotations among them, by ofd_part_name

    // Filled by a check or by ofd_sign_load_info.
    std::string time;          // "%Y%m%d%H%M%SZ", UTC
    std::string signer;        // certificate
    std::string stated_signer; // as a PDF document names him, where there is no certificate to do it
    std::string stated_reason; // to sign, the same
    int timestamp_state = -1;  // of sign_get_timestamp_state
    std::string timestamp_authority;
    int64_t timestamp_time = 0;
    ofd_seal_info seal;
    ofd_provider_info provider;
};

void ofd_drop_signature(fz_context *ctx, ofd_signature *signature);
// A file has the box of a turned seal as if it stood upright about the same centre, for who knows no turn.
ofd_box ofd_turned_box(const ofd_box &box, int turned);
bool ofd_is_named_by(const ofd_signature *signature, const ofd_annot *annot); // which may show its seal
// Signature.xml of an element of that list.
std::string ofd_listed_signature(
    fz_context *ctx, ofd_document *doc, const pagewell *body, const ofd_entry *list, ofd_xml *node);
// Of all elements.
std::vector<std::string> ofd_list_signatures(fz_context *ctx, ofd_document *doc, const pagewell *body);
// What a Reference in that Signature.xml names. Most programs write it from the package's root, with or
// without its "/", others from their own folder.
std::string ofd_referenced_part(
    fz_context *ctx, ofd_document *doc, const std::string &signature_path, const char *file);
// The number in an ID such as "3" or "s003"; 0 without one.
int ofd_signature_number(const char *id);
// Of a Signature.xml.
void ofd_read_stamps(ofd_xml *signature_xml, ofd_signature *signature);
int ofd_stamp_page(ofd_document *doc, const ofd_page_signature *stamp); // number, 0 when the page is gone
ofd_box ofd_stamp_shown_box(const ofd_page_signature *stamp);
const ofd_page_signature *ofd_next_stamp(const ofd_page_signature *stamp);
// The latest signature with a stamp at that point of the page (mm of the page itself), or null.
ofd_signature *ofd_find_signature_at(ofd_document *doc, int page, float x, float y);
bool ofd_is_last_signature(const ofd_document *doc, const ofd_signature *signature);

// The files of a signature. Without data when a file is missing.
struct ofd_signature_files {
    std::string seal, signed_value;
    std::string seal_path, signed_value_path; // "" when Signature.xml names none
    std::string date_time, sign_method;       // as they are written there
    std::string check_method;                 // of all digests, also that of Signature.xml
};
std::string ofd_check_method(ofd_xml *references);
// 0, or OFD_ERROR_NO_PART without Signature.xml.
int ofd_read_signature_files(
    fz_context *ctx, ofd_document *doc, const std::string &path, ofd_signature_files *files);

// Name, company and version of the provider that signed, as Signature.xml has them.
const ofd_provider_info &ofd_sign_provider(fz_context *ctx, ofd_document *doc, ofd_signature *signature);

std::string ofd_read_part(fz_context *ctx, ofd_document *doc, const std::string &path); // "" when missing
std::string ofd_take_content(fz_context *ctx, fz_buffer *buffer); // drops the buffer; "" for null

#endif
