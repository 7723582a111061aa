// Signers whose authority is certified by a trusted one.
#include "crypto/trust.h"

#include <cstring>
#include <ctime>
#include <map>

#include <gtest/gtest.h>
#include <openssl/x509v3.h>

namespace {

struct Entity {
    std::shared_ptr<EVP_PKEY> key;
    std::string name, certificate;
};

// What a certificate shall say. The defaults make an authority that is valid from 100 days ago to
// 100 days ahead; a null text leaves that extension out. The cases below fill the fields by
// position.
struct Wish {
    const char *constraints = "critical,CA:TRUE", *uses = "critical,keyCertSign,cRLSign", *names = nullptr;
    int fromDay = -100, toDay = 100;
    const char *purposes = nullptr;
};

std::shared_ptr<EVP_PKEY> newKey(const std::string &kind)
{
    EVP_PKEY *key = kind == "RSA" ? EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t(2048))
        : kind == "EC"            ? EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256")
                                  : EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2");
    return { key, EVP_PKEY_free };
}

// A few do for all: making one takes long.
std::shared_ptr<EVP_PKEY> nextKey(const std::string &kind)
{
    // The pool holds seven keys of a kind, and the eighth call in a row gets the first one again.
    // `next` counts for the kinds together, so a kind need not begin at its first key.
    // Certificates with the same key still differ by serial number.
    static std::map<std::string, std::vector<std::shared_ptr<EVP_PKEY>>> keys;
    static size_t next = 0;
    std::vector<std::shared_ptr<EVP_PKEY>> &all = keys[kind];
    while (all.size() < 7)
        all.push_back(newKey(kind));
    return all[next++ % all.size()];
}

// A name with an @ becomes an emailAddress entry, any other a common name. The constraints on
// email in the cases below need such an entry to have something to check.
void setName(X509_NAME *name, const std::string &text)
{
    const auto bytes = reinterpret_cast<const unsigned char *>(text.c_str());
    const char *kind = text.find('@') == std::string::npos ? "CN" : "emailAddress";
    X509_NAME_add_entry_by_txt(name, kind, MBSTRING_UTF8, bytes, -1, -1, 0);
}

// Makes a certificate signed with the key of `issuer`, or with its own key when that is null.
// Names, dates and extensions have to be in place before X509_sign_ctx(), as the signature covers
// them.
Entity certify(const std::string &kind, const std::string &name, const Entity *issuer, const Wish &wish = {})
{
    static int serial = 0;
    Entity entity = { nextKey(kind), name, {} };
    const x509_ptr certificate(X509_new());
    // The field counts from zero, so 2 says version 3, the one that has extensions.
    X509_set_version(certificate.get(), 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), ++serial);
    X509_time_adj_ex(X509_getm_notBefore(certificate.get()), wish.fromDay, 0, nullptr);
    X509_time_adj_ex(X509_getm_notAfter(certificate.get()), wish.toDay, 0, nullptr);
    setName(X509_get_subject_name(certificate.get()), name);
    setName(X509_get_issuer_name(certificate.get()), issuer ? issuer->name : name);
    X509_set_pubkey(certificate.get(), entity.key.get());
    const std::pair<int, const char *> extensions[] = { { NID_basic_constraints, wish.constraints },
        { NID_key_usage, wish.uses }, { NID_name_constraints, wish.names },
        { NID_ext_key_usage, wish.purposes } };
    for (const auto &[id, value] : extensions) {
        X509_EXTENSION *extension = value ? X509V3_EXT_conf_nid(nullptr, nullptr, id, value) : nullptr;
        if (extension)
            X509_add_ext(certificate.get(), extension, -1);
        X509_EXTENSION_free(extension);
    }
    EVP_PKEY *key = issuer ? issuer->key.get() : entity.key.get();
    EVP_MD_CTX *context = EVP_MD_CTX_new();
    EVP_PKEY_CTX *keyContext = EVP_PKEY_CTX_new(key, nullptr);
    // An SM2 signature takes in the identity of the signer, and whoever checks it must use the
    // same one. It has to be set before EVP_DigestSignInit() starts the digest. The digest context
    // does not own keyContext, which is why that is freed separately and after it.
    if (is_sm2_key(key))
        EVP_PKEY_CTX_set1_id(keyContext, sm2_identity, strlen(sm2_identity));
    EVP_MD_CTX_set_pkey_ctx(context, keyContext);
    EVP_DigestSignInit(context, nullptr, is_sm2_key(key) ? EVP_sm3() : EVP_sha256(), nullptr, key);
    EXPECT_GT(X509_sign_ctx(certificate.get(), context), 0);
    EVP_MD_CTX_free(context);
    EVP_PKEY_CTX_free(keyContext);
    entity.certificate = x509_write(certificate.get());
    return entity;
}

const Wish person = { "CA:FALSE", "digitalSignature" };

bool isTrusted(const Entity &signer, const certificate_list &carried, const Entity &root)
{
    const signing_time now(time(nullptr));
    // The judge gets its answers from a world with one authority: good for a certificate that the
    // root issued, no authority for others. The root issued itself as well, so it is told apart by
    // comparing the bytes.
    return trust_judge(der_from(signer.certificate), carried, now, [&](const trust_question &question) {
        const der_bytes known = der_from(root.certificate);
        return !(question.certificate == known) && x509_is_issued_by(question.certificate, known)
            ? TRUST_GOOD
            : TRUST_NO_AUTHORITY;
    }) == TRUST_GOOD;
}

} // namespace

TEST(Chain, LeadsToATrustedAuthorityOrNowhere)
{
    const struct {
        const char *what;
        Wish wish;
        bool good;
    } cases[] = {
        { "an authority", {}, true },
        { "one of the last step", { "critical,CA:TRUE,pathlen:0" }, true },
        { "a person", { "CA:FALSE" }, false },
        { "one that does not say what it is", { nullptr, nullptr }, false },
        { "one that may not certify", { "critical,CA:TRUE", "digitalSignature" }, false },
        { "one that has ended", { "critical,CA:TRUE", "keyCertSign", nullptr, -100, -1 }, false },
        { "one that began later", { "critical,CA:TRUE", "keyCertSign", nullptr, -1 }, false },
        { "one for his company",
            { "critical,CA:TRUE", "keyCertSign", "critical,permitted;email:example.org" }, true },
        { "one for another company",
            { "critical,CA:TRUE", "keyCertSign", "critical,permitted;email:example.com" }, false },
        { "one for web servers", { "critical,CA:TRUE", "keyCertSign", nullptr, -100, 100, "serverAuth" },
            false },
        { "one for clocks", { "critical,CA:TRUE", "keyCertSign", nullptr, -100, 100, "timeStamping" },
            false },
        { "one for letters, too",
            { "critical,CA:TRUE", "keyCertSign", nullptr, -100, 100, "serverAuth,emailProtection" }, true },
    };
    for (const std::string kind : { "SM2", "RSA", "EC" }) {
        const Entity root = certify(kind, "root", nullptr), stranger = certify(kind, "root", nullptr);
        for (const auto &each : cases) {
            // The signer begins 50 days ago. An authority valid from 100 days ago until yesterday
            // had not ended then, so it vouches for the signer when it is trusted itself. One that
            // began only yesterday had not started, and the answer stays no.
            const Entity between = certify(kind, "between", &root, each.wish),
                         signer = certify(kind, "a@example.org", &between,
                             { "CA:FALSE", "digitalSignature", nullptr, -50 });
            EXPECT_EQ(isTrusted(signer, { signer.certificate, between.certificate }, root), each.good)
                << kind << ": " << each.what;
            EXPECT_FALSE(isTrusted(signer, {}, root));
            const bool ended = each.wish.toDay < 0; // what it issued before counts where it is trusted itself
            EXPECT_EQ(isTrusted(signer, {}, between), each.good || ended) << kind << ": " << each.what;
            // The stranger has the name of the root but another key; a name that fits must not be
            // enough.
            EXPECT_FALSE(isTrusted(signer, { between.certificate, stranger.certificate }, stranger));
            // Somebody else of the same name.
            const Entity other = certify(kind, "between", &root);
            EXPECT_FALSE(isTrusted(signer, { other.certificate }, root));
        }
    }
}

TEST(Chain, HasAnEnd)
{
    const Entity root = certify("SM2", "root", nullptr);
    std::vector<Entity> steps = { root };
    certificate_list carried;
    // Each step is certified by the one before it, and certify() is done with the pointer into
    // `steps` before push_back() can move them. With i = 4 the way is signer, step4, step3, step2,
    // step1, which the root issued; a fifth step is one too many.
    for (int i = 1; i <= 6; ++i) {
        steps.push_back(certify("SM2", "step" + std::to_string(i), &steps.back()));
        carried.push_back(steps.back().certificate);
        const Entity signer = certify("SM2", "signer", &steps.back(), person);
        EXPECT_EQ(isTrusted(signer, carried, root), i <= 4) << i;
    }
    // The first of them may certify people only.
    const Entity last = certify("SM2", "last", &root, { "critical,CA:TRUE,pathlen:0" }),
                 more = certify("SM2", "more", &last), signer = certify("SM2", "signer", &more, person);
    EXPECT_FALSE(isTrusted(signer, { last.certificate, more.certificate }, root));
    // This one has one more below it than it may.
    const Entity upper = certify("SM2", "upper", &root, { "critical,CA:TRUE,pathlen:1" }),
                 middle = certify("SM2", "middle", &upper), lower = certify("SM2", "lower", &middle);
    const certificate_list all = { upper.certificate, middle.certificate, lower.certificate };
    // pathlen:1 lets one authority stand below `upper`. That is `middle`, so its signer passes;
    // `lower` would be the second.
    EXPECT_TRUE(isTrusted(certify("SM2", "signer", &middle, person), all, root));
    EXPECT_FALSE(isTrusted(certify("SM2", "signer", &lower, person), all, root));
}

// Only a timestamp proves that somebody signed before he was revoked.
TEST(Chain, HoldsWhatWasSignedBeforeARevocation)
{
    const Entity root = certify("SM2", "root", nullptr), signer = certify("SM2", "signer", &root, person);
    const int64_t now = time(nullptr), day = 86400, revoked = now - 5 * day;
    const struct {
        int stated, proven; // days ago; 0: no timestamp
        trust_answer answer;
    } cases[] = { { 9, 0, TRUST_REVOKED_LATER }, { 9, 8, TRUST_GOOD }, { 9, 2, TRUST_REVOKED_LATER },
        { 2, 0, TRUST_REVOKED }, { 2, 1, TRUST_REVOKED } };
    for (const auto &each : cases) {
        const signing_time time(now - each.stated * day, each.proven ? now - each.proven * day : 0);
        // The callback answers by the time it is asked about, with the revocation 5 days ago.
        // Stated 9 days ago with a timestamp 8 days old, both times lie before it: good. With a
        // timestamp 2 days old, or none, nothing proves the earlier time, so the answer is
        // TRUST_REVOKED_LATER. Stated 2 days ago, it was too late by the signer's own word.
        EXPECT_EQ(trust_judge(der_from(signer.certificate), {}, time,
                      [&](const trust_question &question) {
                          return question.seconds < revoked ? TRUST_GOOD : TRUST_REVOKED;
                      }),
            each.answer)
            << each.stated << " " << each.proven;
    }
}
