// The seal provider as the engine calls it: its entry table behind functions that answer texts and codes.
#ifndef ENGINE_OFD_SIGN_PROVIDER_H
#define ENGINE_OFD_SIGN_PROVIDER_H

#include "crypto/certificate_fields.h"
#include "crypto/trust.h"
#include "engine/records/findings.h"
#include "engine/table/oes_entries.h"

#include <cstdint>
#include <string>

enum { SIGN_CANCELLED = 14 }; // the user broke off at the provider; further codes: verdicts.def

struct ofd_provider_info {
    std::string name, company, version;
};

// In the order of OES_GetSealInfo.
struct ofd_seal_info {
    std::string id, version, vendor, type, name, certificate, from, to, made, maker, method;
};

std::string ofd_name_text(const certificate_attribute &entry); // of a certificate's name, in UTF-8

struct ofd_provider {
    explicit ofd_provider(const ofd_sign_interface *entries)
        : table(entries)
    {
    }
    const ofd_sign_interface *table; // may be null: every function fails then
    std::string message;             // why the last operation failed, for the user
    long status = -1;                // what their words began with
    bool refuses_signer() const;     // his certificate, whatever he has signed

    // These answer 0 or one of the codes above.
    int info(ofd_provider_info *info);
    int seal_info(const std::string &seal, ofd_seal_info *info);
    int digest_method(std::string *oid);
    int sign_method(std::string *oid);
    int sign_time(std::string *time);
    int digest(const std::string &method, const std::string &data, std::string *digest);
    int sign(const std::string &seal_id, const std::string &property, const std::string &digest,
        const std::string &method, const std::string &time, std::string *signed_value);
    int raw_sign(const std::string &certificate_id, const std::string &property, const std::string &digest,
        std::string *signed_value);
    // These also SIGN_UNKNOWN_SIGNER, when nothing speaks against the value, but nobody here knows its maker,
    // and SES_UNSUPPORTED, when the provider cannot check it.
    int verify(const std::string &seal, const std::string &property, const std::string &digest,
        const std::string &method, const std::string &time, const std::string &signed_value, int online);
    int verify_plain(const std::string &digest, const std::string &signed_value);
    int cancel(const std::string &signed_value);
    // Whom to trust, as one finding. Authorities between him and those that the provider knows may have come
    // along.
    kw_found judge_certificate(
        const std::string &certificate, const certificate_list &carried, signing_time time);
    bool trusts(const std::string &certificate, const certificate_list &carried, signing_time time)
    {
        return judge_certificate(certificate, carried, time).code == SIGNER_TRUSTED;
    }
    // Adds what that check finds of whoever signed at the stated time.
    void judge_signer(const std::string &certificate, const certificate_list &carried, signing_time time,
        int64_t stated, kw_findings *found);
    // What holds whoever has judged the signer: nobody signs in the future, or under a name that cannot be
    // seen as it is.
    void look_again(const std::string &certificate, int64_t stated, kw_findings *found);

private:
    template <class Entry, class... Inputs>
    int ask(std::string *answer, Entry entry, const Inputs &...inputs);
    trust_answer ask_status(const trust_question &question, std::string *words);
    long explain(int code, std::string *words);   // its own, and what they begin with
    int failed(int code);                         // fetches its words
    int refused(int code);
    int missing(); // it has no such entry
    int cannot_verify();
};

#endif
