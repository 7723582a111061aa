// Whom the platform believes: certificates and timestamps of others, genuine ones and those of forgers.
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "base/KWText.h"
#include "crypto/ses.h"
#include "crypto/signed_data.h"
#include "platform/softseal/Certificates.h"
#include "platform/softseal/ErrorText.h"
#include "platform/softseal/Identity.h"
#include "platform/softseal/SealMaker.h"
#include "platform/softseal/SignedValue.h"
#include "platform/softseal/SoftSeal.h"
#include "platform/softseal/SoftStore.h"
#include "tests/platform/provider.h"

// Makes keys, certificates, revocation lists, timestamps and signatures at run time and checks
// what is believed of them. make() turns a Wish into a Person, who can then issue the next one, so
// chains are built from the top down. The Trust fixture writes certificates as files into the
// trust folder below SOFTSEAL_STORE and removes them after each test; files that a test writes
// there by itself it must also remove by itself. Verdicts are mostly the provider's numeric codes;
// some tests ask the trust store directly.
static const QByteArray digest(32, 'd');

struct Person {
    KeyPtr key;
    // The binary form, which derOf() reads; files for the trust folder mostly get the text form
    // from certificateToPem().
    QByteArray certificate;
};

// What make() needs for one certificate. The pointers are only borrowed and read during the call.
struct Wish {
    const char *key; // "SM2", "RSA", or "short" for an RSA key of 512 bits
    // Null makes a certificate that is signed with its own key and names itself as issuer.
    const Person *issuer;
    // Both may lie in the past: from -20 to -5 describes a certificate that ran out five days ago.
    int from = -10, to = 10;       // days from now
    const char *digest = "SHA256"; // of an RSA issuer's signature
    // Pairs of an OpenSSL extension number and its value, written as in an OpenSSL configuration
    // file.
    std::vector<std::pair<int, const char *>> extensions = {};
    // Its subject name is taken over, which gives two certificates with one name but different
    // keys.
    const Person *namesake = nullptr;
};

static Person make(const Wish &wish)
{
    // Counts through the whole run, so no two certificates share a serial number, not even
    // namesakes. Revocation entries find their certificate by that number.
    static int number = 0;
    Person made;
    // The QByteArray makes this a comparison of text; two plain char pointers would be compared by
    // address.
    made.key = wish.key == QByteArray("SM2")
        ? newSm2Key()
        : KeyPtr(
            EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t(wish.key == QByteArray("short") ? 512 : 2048)),
            EVP_PKEY_free);
    const x509_ptr certificate(X509_new());
    // Without an issuer the bytes are empty and parent stays null, which later selects the
    // certificate's own name as issuer name.
    const x509_ptr parent = x509_read(derOf(wish.issuer ? wish.issuer->certificate : QByteArray()));
    // The field counts from zero, so 2 means version 3, the one that may carry extensions.
    X509_set_version(certificate.get(), 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), ++number);
    X509_time_adj_ex(X509_getm_notBefore(certificate.get()), wish.from, 0, nullptr);
    X509_time_adj_ex(X509_getm_notAfter(certificate.get()), wish.to, 0, nullptr);
    X509_NAME *name = X509_get_subject_name(certificate.get());
    const QByteArray text = "Person " + QByteArray::number(number);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8, bytesOf(text), -1, -1, 0);
    if (wish.namesake) {
        // Setting a name stores a copy and frees the old name object, so the pointer in name is
        // stale afterwards and has to be fetched again.
        X509_set_subject_name(
            certificate.get(), X509_get_subject_name(x509_read(derOf(wish.namesake->certificate)).get()));
        name = X509_get_subject_name(certificate.get());
    }
    X509_set_issuer_name(certificate.get(), parent ? X509_get_subject_name(parent.get()) : name);
    X509_set_pubkey(certificate.get(), made.key.get());
    // X509_add_ext() appends a copy, so the extension made here must still be freed in each round.
    for (const auto &[kind, value] : wish.extensions) {
        X509_EXTENSION *extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value);
        X509_add_ext(certificate.get(), extension, -1);
        X509_EXTENSION_free(extension);
    }
    // The issuer's key signs, or the new key itself if there is no issuer.
    EVP_PKEY *key = wish.issuer ? wish.issuer->key.get() : made.key.get();
    const Sm2Context signing(key);
    // The kind of the signing key decides, not that of the new one: an RSA certificate issued by
    // an SM2 authority is signed with SM3. In this branch wish.digest is never read, so the tests
    // may leave it empty for SM2 issuers.
    if (is_sm2_key(key)) {
        EXPECT_EQ(EVP_DigestSignInit(signing.digest, nullptr, EVP_sm3(), nullptr, key), 1);
        EXPECT_GT(X509_sign_ctx(certificate.get(), signing.digest), 0);
    } else
        EXPECT_GT(X509_sign(certificate.get(), key, EVP_get_digestbyname(wish.digest)), 0);
    made.certificate = QByteArray::fromStdString(x509_write(certificate.get()));
    return made;
}

// What a test puts into the store's list of authorities leaves it again.
class Trust : public testing::Test {
protected:
    // Adds one certificate to the trust folder. The number of files so far goes into the name, so
    // the first is 0-of-trust-test.pem, the next 1-of-trust-test.pem, and none overwrites another
    // within a test.
    void trust(const Person &person)
    {
        const QString path = qEnvironmentVariable("SOFTSEAL_STORE") + "/trust/"
            + QString::number(files.size()) + "-of-trust-test.pem";
        // Recorded before it is opened, so that TearDown() also removes a file whose writing
        // failed.
        files.push_back(std::make_unique<QFile>(path));
        EXPECT_TRUE(files.back()->open(QIODevice::WriteOnly));
        files.back()->write(certificateToPem(person.certificate));
        files.back()->close();
    }
    // Runs even if an ASSERT has ended the test early; authorities left in the folder would change
    // the verdicts of later tests.
    void TearDown() override
    {
        for (const auto &file : files)
            file->remove();
    }
    std::vector<std::unique_ptr<QFile>> files;
};

TEST_F(Trust, isForWhatATrustedAuthorityHasIssued)
{
    // All of these sign themselves. The stranger is the only one who is not put into the folder,
    // so what he issues must stay unknown.
    const Person stranger = make({ "SM2", nullptr }), rsa = make({ "RSA", nullptr }),
                 sm2 = make({ "SM2", nullptr }), brief = make({ "SM2", nullptr, -20, -5 }),
                 old = make({ "RSA", nullptr, -10, 10, "SHA1" }),
                 partner = make({ "SM2", nullptr, -10, 10, "", { { NID_basic_constraints, "CA:FALSE" } } }),
                 signer = make({ "SM2", nullptr, -10, 10, "", { { NID_key_usage, "digitalSignature" } } });
    for (const Person *person : { &rsa, &sm2, &brief, &old, &partner, &signer })
        trust(*person);
    const int unknown = 409, runOut = 410;
    // An authority's period is held against the start of what it issued, not against today. brief
    // was valid from day -20 to day -5: a certificate that starts on day -10 gets 0, those that
    // start on day -2 or day -30 get 409. A certificate that has itself run out gets 410 even if
    // its issuer is unknown. SHA-1 is refused below an authority but accepted in the
    // self-signature of one that lies in the folder, where the file and not the signature is the
    // reason for belief.
    const struct {
        const char *what;
        Person person;
        int code;
    } cases[] = {
        { "RSA by RSA", make({ "RSA", &rsa }), 0 },
        { "SM2 by RSA", make({ "SM2", &rsa }), 0 },
        { "RSA by SM2", make({ "RSA", &sm2 }), 0 },
        { "SM2 by a stranger", make({ "SM2", &stranger }), unknown },
        { "while the authority was valid", make({ "SM2", &brief, -10, 10 }), 0 },
        { "after its authority's end", make({ "SM2", &brief, -2, 10 }), unknown },
        { "before its authority began", make({ "SM2", &brief, -30, 10 }), unknown },
        { "run out, whoever has issued it", make({ "SM2", &stranger, -20, -5 }), runOut },
        { "with a critical extension that nobody knows here",
            make({ "SM2", &sm2, -10, 10, "", { { NID_netscape_comment, "critical,for toys" } } }), unknown },
        { "by one who is no authority", make({ "SM2", &partner }), unknown },
        { "with a key that is for signing documents", make({ "SM2", &signer }), unknown },
        { "the partner himself", partner, 0 },
        { "with MD5, which a forger can match", make({ "RSA", &rsa, -10, 10, "MD5" }), unknown },
        { "with a key that others can compute", make({ "short", &rsa }), unknown },
        { "with SHA-1", make({ "RSA", &rsa, -10, 10, "SHA1" }), unknown },
        { "an authority that signed itself with SHA-1", old, 0 },
    };
    const QByteArray now = timeToText(QDateTime::currentDateTime()).toLatin1();
    for (const auto &each : cases)
        EXPECT_EQ(
            provider().OES_CheckCertStatus(each.person.certificate.toBase64().constData(), now.constData()),
            each.code)
            << each.what;
}

// One entry for revocationList(). A positive since is a revocation that begins only in the future.
struct Revoked {
    const Person *person;
    int since, reason; // days from now
};

// Builds a signed revocation list in binary form, dated made days from now. An empty vector gives
// a valid list without entries, which the tests use to say that a hold is over. The authority must
// have an SM2 key, because the list is signed with SM3 in any case. With of_others the list says
// of itself that it may hold entries of other issuers.
static QByteArray revocationList(
    const Person &authority, int made, const std::vector<Revoked> &all, bool of_others = false)
{
    const std::unique_ptr<X509_CRL, decltype(&X509_CRL_free)> list(X509_CRL_new(), X509_CRL_free);
    // The setters below copy the time, so the temporary may free it at the end of each statement.
    const auto day = [](int days) {
        return std::unique_ptr<ASN1_TIME, decltype(&ASN1_TIME_free)>(
            X509_time_adj_ex(nullptr, days, 0, nullptr), ASN1_TIME_free);
    };
    for (const Revoked &one : all) {
        X509_REVOKED *entry = X509_REVOKED_new();
        ASN1_ENUMERATED *why = ASN1_ENUMERATED_new();
        ASN1_ENUMERATED_set(why, one.reason);
        X509_REVOKED_set_serialNumber(
            entry, X509_get_serialNumber(x509_read(derOf(one.person->certificate)).get()));
        X509_REVOKED_set_revocationDate(entry, day(one.since).get());
        X509_REVOKED_add1_ext_i2d(entry, NID_crl_reason, why, 0, 0);
        // The list takes the entry over, so it is not freed here; the reason was copied into the
        // entry as encoded bytes and is freed.
        X509_CRL_add0_revoked(list.get(), entry);
        ASN1_ENUMERATED_free(why);
    }
    const std::unique_ptr<ISSUING_DIST_POINT, decltype(&ISSUING_DIST_POINT_free)> scope(
        ISSUING_DIST_POINT_new(), ISSUING_DIST_POINT_free);
    // 0xff is the encoding of true. The extension is attached only for of_others, and then as a
    // critical one, which a reader that does not understand it may not ignore.
    scope->indirectCRL = 0xff;
    if (of_others)
        X509_CRL_add1_ext_i2d(list.get(), NID_issuing_distribution_point, scope.get(), 1, 0);
    // Again counted from zero: version 2, needed for the extensions in the list and in its
    // entries.
    X509_CRL_set_version(list.get(), 1);
    X509_CRL_set_issuer_name(
        list.get(), X509_get_subject_name(x509_read(derOf(authority.certificate)).get()));
    X509_CRL_set1_lastUpdate(list.get(), day(made).get());
    const Sm2Context signing(authority.key.get());
    EXPECT_EQ(EVP_DigestSignInit(signing.digest, nullptr, EVP_sm3(), nullptr, authority.key.get()), 1);
    EXPECT_GT(X509_CRL_sign_ctx(list.get(), signing.digest), 0);
    unsigned char *bytes = nullptr;
    // With a null pointer OpenSSL allocates the buffer itself; it is copied into der and then has
    // to be given back with OPENSSL_free().
    const int length = i2d_X509_CRL(list.get(), &bytes);
    const QByteArray der(reinterpret_cast<char *>(bytes), length);
    OPENSSL_free(bytes);
    return der;
}

// Whoever was revoked can write an earlier time into what he signs.
TEST_F(Trust, endsWithWhatAnAuthorityHasRevoked)
{
    const std::vector<std::pair<int, const char *>> issues = { { NID_basic_constraints,
        "critical,CA:TRUE" } };
    // between, renewed and forger carry the same name with three different keys. root issued the
    // first two, while forger signed himself and never gets into the folder.
    const Person root = make({ "SM2", nullptr, -90, 90 }),
                 between = make({ "SM2", &root, -80, 80, "", issues }),
                 renewed = make({ "SM2", &root, -20, 80, "", issues, &between }),
                 forger = make({ "SM2", nullptr, -80, 80, "", issues, &between }),
                 signer = make({ "SM2", &between }), other = make({ "SM2", &between });
    const int good = 0, doubt = 414, revoked = 412, unsure = 415, stolen = CRL_REASON_KEY_COMPROMISE,
              old = CRL_REASON_SUPERSEDED, hold = CRL_REASON_CERTIFICATE_HOLD;
    // earlier is the verdict on a signature dated three days ago, since on one dated yesterday.
    // With a revocation from day -2 the first gives 414, as its date is only the signer's word,
    // and the second 412. An entry that begins tomorrow changes nothing if the list is dated
    // yesterday, yet a list dated in the future raises doubt about both signatures. Files that
    // cannot be read as a list give 415. A later list without the entry ends a hold, but not any
    // other revocation.
    const struct {
        const char *what;
        std::vector<QByteArray> lists;
        int earlier, since;
    } cases[] = {
        { "no list", {}, good, good },
        { "another certificate", { revocationList(between, -2, { { &other, -2, old } }) }, good, good },
        { "revoked", { revocationList(between, -2, { { &other, -2, old }, { &signer, -2, old } }) }, doubt,
            revoked },
        { "a stolen key", { revocationList(between, -2, { { &signer, -2, stolen } }) }, doubt, revoked },
        { "the authority's own key", { revocationList(root, -2, { { &between, -2, stolen } }) }, doubt,
            revoked },
        { "by the authority's new key", { revocationList(renewed, -2, { { &signer, -2, old } }) }, doubt,
            revoked },
        { "by a list of tomorrow", { revocationList(between, 2, { { &signer, 1, old } }) }, doubt, doubt },
        { "in one that is none", { "?" }, unsure, unsure },
        { "from tomorrow on", { revocationList(between, -1, { { &signer, 1, old } }) }, good, good },
        { "cut off", { revocationList(between, -2, { { &signer, -2, old } }).chopped(9) }, unsure, unsure },
        { "whoever has signed it: it was put here", { revocationList(forger, -2, { { &signer, -2, old } }) },
            doubt, revoked },
        { "by somebody who keeps the lists of others",
            { revocationList(other, -2, { { &signer, -2, old } }, true) }, unsure, unsure },
        { "on hold", { revocationList(between, -2, { { &signer, -2, hold } }) }, doubt, revoked },
        { "no longer on hold",
            { revocationList(between, -1, {}), revocationList(between, -2, { { &signer, -2, hold } }) }, good,
            good },
        { "for good, though a later list is silent",
            { revocationList(between, -1, {}), revocationList(between, -2, { { &signer, -2, old } }) }, doubt,
            revoked },
    };
    trust(root);
    // The order matters: trust(between) lasts until TearDown(), so the round in which it only
    // comes along with the signature has to be first.
    for (const bool carried : { true, false }) { // the authorities lie here, or came along
        if (!carried)
            trust(between);
        trust(renewed);
        for (const auto &each : cases) {
            // The lists of one case lie in the folder as 0.crl, 1.crl and so on.
            std::vector<std::unique_ptr<QFile>> lists;
            for (const QByteArray &list : each.lists) {
                lists.push_back(std::make_unique<QFile>(qEnvironmentVariable("SOFTSEAL_STORE") + "/trust/"
                    + QString::number(lists.size()) + ".crl"));
                ASSERT_TRUE(lists.back()->open(QIODevice::WriteOnly) && lists.back()->write(list) > 0);
                lists.back()->close();
            }
            // Signs the digest with a signing time that many days from now and has the result
            // verified. The signer's certificate comes first in the chain; in the first round that
            // of between follows directly behind it.
            const auto verdict = [&](int days) {
                const QByteArray chain = signer.certificate + (carried ? between.certificate : QByteArray()),
                                 value = signPlainly({ chain, signer.key }, digest,
                                     QDateTime::currentDateTime().addDays(days));
                return provider().OESV4_Verify(nullptr, IN(digest), IN(value), 0);
            };
            EXPECT_EQ(verdict(-3), each.earlier) << each.what << carried;
            EXPECT_EQ(verdict(-1), each.since) << each.what << carried;
            // Otherwise the next case would be judged by these lists as well.
            for (const auto &file : lists)
                file->remove();
        }
    }
}

// Minutes count, too, on the day on which somebody is revoked. Only a list from the future says that the clock
// here is slow.
TEST_F(Trust, doubtsWhatWasSignedJustBeforeARevocation)
{
    const Person root = make({ "SM2", nullptr, -90, 90 }), signer = make({ "SM2", &root });
    trust(root);
    // In the first case list and revocation are of this moment and the signature claims ten
    // minutes before: 414. In the second the revocation begins tomorrow by the clock here, but the
    // list is dated a day later still, so the signature counts as one made after the revocation:
    // 412.
    const struct {
        int made, since, verdict;
    } cases[] = { { 0, 0, 414 }, { 2, 1, 412 } };
    for (const auto &each : cases) {
        QFile list(qEnvironmentVariable("SOFTSEAL_STORE") + "/trust/0.crl");
        ASSERT_TRUE(list.open(QIODevice::WriteOnly)
            && list.write(revocationList(root, each.made, { { &signer, each.since, CRL_REASON_SUPERSEDED } }))
                > 0);
        list.close();
        const QByteArray value = signPlainly(
            { signer.certificate, signer.key }, digest, QDateTime::currentDateTime().addSecs(-600));
        EXPECT_EQ(provider().OESV4_Verify(nullptr, IN(digest), IN(value), 0), each.verdict) << each.made;
    }
}

// As authorities hand them out: single ones, several in a file, and bundles.
TEST_F(Trust, isForEveryCertificateOfEveryFile)
{
    const Person first = make({ "SM2", nullptr }), second = make({ "RSA", nullptr });
    // The line of text in front must be skipped by whoever reads the file.
    const QByteArray pem = "the second one is below\n" + certificateToPem(first.certificate)
        + certificateToPem(second.certificate);
    const QString folder = qEnvironmentVariable("SOFTSEAL_STORE") + "/trust/";
    // Serves only as input for openssl, which makes the bundles from it.
    QFile all(folder + "all.txt");
    ASSERT_TRUE(all.open(QIODevice::WriteOnly) && all.write(pem) > 0);
    all.close();
    const QByteArray list = QFile::encodeName(all.fileName());
    const auto bundle = [&list](const char *form) {
        return openssl("crl2pkcs7 -nocrl -certfile " + list + " -outform " + form);
    };
    const struct {
        const char *name;
        QByteArray content;
        int trusted;
    } cases[] = { { "both.pem", pem, 2 }, { "one.cer", second.certificate, 1 },
        { "bundle.p7b", bundle("DER"), 2 }, { "bundle.pem", bundle("PEM"), 2 }, { "none.txt", "none", 0 } };
    // Must come after the table, whose bundles are made from this file, and before the loop: left
    // in the folder, it would make both certificates count in every case.
    ASSERT_TRUE(all.remove());
    for (const auto &each : cases) {
        QFile file(folder + each.name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(each.content) > 0);
        file.close();
        int trusted = 0;
        for (const Person *person : { &first, &second }) {
            revocation why;
            const trust_question question = { derOf(person->certificate), time(nullptr) };
            // The comparison binds more tightly than +=, so each person adds 1 or 0 and the sum
            // runs from 0 to 2.
            trusted += SoftStore().trust()->judge(question, &why) == TRUST_GOOD;
        }
        EXPECT_EQ(trusted, each.trusted) << each.name;
        file.remove();
    }
}

TEST_F(Trust, isNotInCertificatesForMachines)
{
    // A server's purpose alone rules out signing, also with clientAuth beside it, but a purpose
    // such as emailProtection makes up for it. timeStamping alone makes a clock; with a further
    // purpose beside it the certificate signs and no longer stamps.
    const struct {
        const char *uses;
        bool signs, stamps = false; // nobody does both: he would be his own clock
    } cases[] = { { "critical,serverAuth", false }, { "critical,serverAuth,clientAuth", false },
        { "critical,timeStamping", false, true }, { "critical,clientAuth", true }, { "serverAuth", false },
        { "serverAuth,msSGC,nsSGC", false }, { "critical,serverAuth,emailProtection", true },
        { "critical,timeStamping,1.3.6.1.5.5.7.3.36", true } };
    for (const auto &each : cases) {
        const Person person = make({ "SM2", nullptr, -10, 10, "", { { NID_ext_key_usage, each.uses } } });
        const x509_ptr read = x509_read(derOf(person.certificate));
        EXPECT_EQ(x509_is_for_signing(read.get()), each.signs) << each.uses;
        EXPECT_EQ(x509_is_for_timestamps(read.get()), each.stamps) << each.uses;
    }
}

// A token of today for the signature value.
static std::string stamp(const Person &authority, der_bytes signature)
{
    // Has openssl act as the timestamp service. Key, certificate, query and settings are files in
    // this folder, which goes away on return.
    const QTemporaryDir folder;
    const auto path = [&folder](const char *name) { return folder.filePath(name).toUtf8(); };
    const auto write = [&](const char *name, const QByteArray &content) {
        QFile file(path(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
    };
    const std::unique_ptr<BIO, decltype(&BIO_free)> pem(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_PrivateKey(pem.get(), authority.key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    char *key = nullptr;
    // key now points into the memory of the BIO, so the bytes must be copied while pem lives.
    const long length = BIO_get_mem_data(pem.get(), &key);
    write("key", QByteArray(key, int(length)));
    write("certificate", certificateToPem(authority.certificate));
    // The token covers the bytes of the signature, not the document, and so proves that this
    // signature existed at that time.
    write("value", QByteArray::fromStdString(signature.text()));
    write("settings",
        "[t]\nserial=" + path("serial") + "\ndigests=sha256\nsigner_digest=sha256\ndefault_policy=1.2.3.4\n");
    // -cert asks for the authority's certificate inside the token, where a verifier can find it.
    openssl("ts -query -sha256 -cert -data " + path("value") + " -out " + path("query"));
    // -token_out gives the bare token instead of the whole reply around it, which is the form that
    // gets embedded.
    return openssl("ts -reply -token_out -section t -config " + path("settings") + " -queryfile "
        + path("query") + " -signer " + path("certificate") + " -inkey " + path("key"))
        .toStdString();
}

static QByteArray stamped(const QByteArray &value, const Person &authority)
{
    // Appends the token to a seal signature as a last, tagged element. The outer sequence is
    // wrapped anew because its length changes; the parts that were signed stay byte for byte the
    // same.
    ses_signature parts;
    der_element whole;
    EXPECT_TRUE(ses_read_signature(derOf(value), &parts) && der_reader(derOf(value)).next(&whole));
    return QByteArray::fromStdString(der_wrap(DER_SEQUENCE,
        whole.content.text() + der_wrap(DER_CONTEXT, der_bits(stamp(authority, parts.signature)))));
}

// The element with more behind its last part, that one's last part, and so on.
static std::string appended(der_bytes bytes, int depth, const std::string &more)
{
    der_element whole;
    EXPECT_TRUE(der_reader(bytes).next(&whole));
    const std::string content = whole.content.text();
    // The place is reached: the addition goes behind the last part of this element.
    if (depth == 0)
        return der_wrap(whole.tag, content + more);
    // Only the last part is rewritten and what stands before it is copied. Each level is wrapped
    // again on the way back, so all enclosing lengths fit. With depth 1 and a sequence of A and B,
    // A stays and B gets the addition at its end.
    const der_bytes last = der_list(whole.content).back().whole;
    return der_wrap(
        whole.tag, content.substr(0, content.size() - last.size) + appended(last, depth - 1, more));
}

static QByteArray stampedMessage(const QByteArray &value, const Person &authority)
{
    signed_message message;
    EXPECT_TRUE(signed_message_read(derOf(value), &message));
    const std::string token = stamp(authority, message.signers.front().signature),
                      attribute = der_wrap(
                          DER_SEQUENCE, der_oid("1.2.840.113549.1.9.16.2.14") + der_wrap(DER_SET, token));
    // Four steps down along the last parts: the content wrapper, the signed data, the set of
    // signers, the one signer. The attribute goes behind his signature with tag 1, the place for
    // unsigned attributes, so the signature still holds. This needs a message whose signer has no
    // such attributes yet.
    return QByteArray::fromStdString(appended(derOf(value), 4, der_wrap(DER_CONTEXT + 1, attribute)));
}

// Whoever has an expired key can write any time into what he signs.
TEST_F(Trust, isInTheTimestampNotInTheSignersClock)
{
    const Person root = make({ "SM2", nullptr, -100, 100 }), maker = make({ "SM2", &root, -100, 100 }),
                 valid = make({ "SM2", &root, -50, 50 }), expired = make({ "SM2", &root, -50, -5 }),
                 clock = make({ "RSA", nullptr, -10, 10, "SHA256",
                     { { NID_ext_key_usage, "critical,timeStamping" } } }),
                 ownClock = make({ "RSA", nullptr, -10, 10, "SHA256",
                     { { NID_ext_key_usage, "critical,timeStamping" } } });
    trust(root);
    trust(clock);
    // The makers of seals have a folder of their own below trust, which trust() does not write to.
    QFile makers(qEnvironmentVariable("SOFTSEAL_STORE") + "/trust/makers/trust-test.pem");
    ASSERT_TRUE(makers.open(QIODevice::WriteOnly));
    makers.write(certificateToPem(maker.certificate));
    makers.close();
    const QDateTime now = QDateTime::currentDateTime();
    const int runOut = 410, outsidePeriod = 0x0D003017;
    for (const int kind : { 2, 3 }) {
        // Makes a seal and a signature dated ten days ago, then returns three verdicts: without a
        // timestamp, with one from the clock in the folder, and with one from a clock that nobody
        // here knows.
        const auto codes = [&](const Person &signer, int sealEnds) {
            SoftSealEntry seal;
            seal.esID = "8";
            seal.name = "公章";
            seal.picture = "\x89PNG";
            seal.sealDataType = kind;
            seal.widthMM = seal.heightMM = 40;
            seal.from = now.addDays(-40);
            seal.to = now.addDays(sealEnds);
            EXPECT_TRUE(buildSeal(signer.certificate, maker.certificate, maker.key, &seal));
            const QByteArray value = signWithSeal(
                seal, { signer.certificate, signer.key }, "{}", digest, now.addDays(-10));
            return std::vector<int>{ verify(seal.data, digest, value),
                verify(seal.data, digest, stamped(value, clock)),
                verify(seal.data, digest, stamped(value, ownClock)) };
        };
        EXPECT_EQ(codes(valid, 40), std::vector<int>({ 0, 0, 0 }));
        // The certificate ended on day -5. The claimed day -10 lies before that, so the bare
        // signature passes; the token says today, which gives 410. The unknown clock's token is
        // not believed, so the claimed day counts again.
        EXPECT_EQ(codes(expired, 40), std::vector<int>({ 0, runOut, 0 }));
        // The same with the seal's period, which ended on day -5, while the certificate is still
        // valid.
        EXPECT_EQ(codes(valid, -5), std::vector<int>({ 0, outsidePeriod, 0 }));
    }
    for (const Person *signer : { &valid, &expired }) {
        const QByteArray value = signPlainly({ signer->certificate, signer->key }, digest, now.addDays(-10)),
                         withTime = stampedMessage(value, clock);
        EXPECT_EQ(provider().OESV4_Verify(nullptr, IN(digest), IN(value), 0), 0);
        EXPECT_EQ(
            provider().OESV4_Verify(nullptr, IN(digest), IN(withTime), 0), signer == &valid ? 0 : runOut);
    }
    // TearDown() knows only the files of trust().
    makers.remove();
}

// Programs abroad sign with other keys than SM2.
TEST_F(Trust, isAlsoForPlainSignaturesWithRsa)
{
    const Person signer = make({ "RSA", nullptr });
    const QTemporaryDir folder;
    const QByteArray path = QFile::encodeName(folder.path()) + '/';
    const std::unique_ptr<BIO, decltype(&BIO_free)> pem(
        BIO_new_file((path + "key").constData(), "w"), BIO_free);
    PEM_write_bio_PrivateKey(pem.get(), signer.key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    // The file is still open here, and openssl reads it by name; without the flush the key might
    // not be on the disk yet.
    BIO_flush(pem.get());
    QFile certificate(path + "certificate");
    ASSERT_TRUE(certificate.open(QIODevice::WriteOnly));
    certificate.write(certificateToPem(signer.certificate));
    certificate.close();
    // -nodetach puts the signed bytes into the message, so a comparison with other data is
    // possible from the message itself.
    const QByteArray value = openssl("cms -sign -binary -nodetach -md sha256 -outform DER -signer " + path
                             + "certificate -inkey " + path + "key",
                         digest),
                     other(32, 'x');
    const auto code = [](const QByteArray &data, const QByteArray &signedValue) {
        return provider().OESV4_Verify(nullptr, IN(data), IN(signedValue), 0);
    };
    EXPECT_EQ(code(digest, value), SoftUntrusted);
    EXPECT_TRUE(
        SoftSeal::instance().errorText(SoftUntrusted).contains(SoftStore::defaultPath().toUtf8() + "/trust"))
        << "where its certificate belongs";
    trust(signer);
    EXPECT_EQ(code(digest, value), SoftOk);
    EXPECT_EQ(code(other, value), SoftOtherData);
    // Both identifiers take the same number of bytes, so the swap leaves all lengths in the
    // message right and only the kind of key becomes unknown.
    QByteArray unknown = value; // a kind of key that nobody has heard of
    const std::string rsa = der_oid("1.2.840.113549.1.1.1"), none = der_oid("1.2.840.113549.1.9.9");
    unknown.replace(QByteArray::fromStdString(rsa), QByteArray::fromStdString(none));
    EXPECT_EQ(code(digest, unknown), SoftUnsupported);
    EXPECT_EQ(code(other, unknown), SoftBadSeal);
}

// Whoever has an authority's key can certify whom he likes, also a clock.
TEST_F(Trust, endsWithAnAuthoritysKey)
{
    using Extensions = std::vector<std::pair<int, const char *>>;
    const Extensions issues = { { NID_basic_constraints, "critical,CA:TRUE" } },
                     stamps = { { NID_ext_key_usage, "critical,timeStamping" } },
                     outside = { { NID_subject_alt_name, "email:a@example.org" } };
    // An authority that may certify only for one mail domain.
    Extensions narrow = issues;
    narrow.emplace_back(NID_name_constraints, "critical,permitted;email:example.com");
    // evading carries no limit in its own certificate, and the address of stranger lies outside
    // the one set for company. He is refused only if the limit is inherited through the whole
    // chain.
    const Person root = make({ "SM2", nullptr, -90, 90, "", issues }),
                 between = make({ "SM2", &root, -80, 80, "", issues }),
                 clock = make({ "SM2", &between, -70, 70, "", stamps }),
                 company = make({ "SM2", &root, -80, 80, "", narrow }),
                 evading = make({ "SM2", &company, -70, 70, "", issues }),
                 member = make({ "SM2", &company, -60, 60 }),
                 stranger = make({ "SM2", &evading, -60, 60, "", outside });
    const auto list = [&](int reason) {
        return revocation_list::read(revocationList(root, -1, { { &between, -5, reason } }).toStdString());
    };
    const int stolen = CRL_REASON_KEY_COMPROMISE, old = CRL_REASON_SUPERSEDED;
    // known is what the store holds, carried what came with the signature. Reason 0 stands for no
    // list at all.
    const struct {
        const char *what;
        const Person &who;
        std::vector<const Person *> carried, known;
        int reason;
        bool good;
    } cases[] = {
        { "a clock", clock, {}, { &root, &between }, 0, true },
        { "by a stolen key", clock, {}, { &root, &between }, stolen, false },
        { "by a stolen key that came along", clock, { &between }, { &root }, stolen, false },
        { "by a key of former times", clock, {}, { &root, &between }, old, true },
        { "a company's member", member, {}, { &company }, 0, true },
        { "somebody else, by way of an authority of its own", stranger, { &evading }, { &company }, 0,
            false },
    };
    for (const auto &each : cases) {
        std::vector<std::string> known;
        certificate_list carried;
        for (const Person *one : each.known)
            known.push_back(one->certificate.toStdString());
        for (const Person *one : each.carried)
            carried.push_back(one->certificate.toStdString());
        // Built in memory, so this test neither reads nor writes the trust folder.
        const trust_store store(
            known, each.reason ? revocation_lists{ list(each.reason) } : revocation_lists());
        // Fifty days ago everybody in the table was within his period, and between's key was
        // revoked only on day -5. A key that was merely replaced therefore still vouches for that
        // time; a stolen one does not, as its holder can choose any date.
        const int64_t then = time(nullptr) - 50 * 24 * 3600;
        revocation why;
        const trust_answer answer = trust_judge(derOf(each.who.certificate), carried,
            signing_time(then, then),
            [&](const trust_question &question) { return store.judge(question, &why); });
        EXPECT_EQ(answer == TRUST_GOOD, each.good) << each.what << ": " << answer;
    }
}
