/*
 * Checks how signature values are judged, first alone through kw_pdf_value_verify,
 * signature_verify and timestamp_verify, then inside whole PDF and OFD files through
 * Signed::verify. Values in the manner of other programs come from the openssl command line,
 * national messages and seals from the test helpers. Many cases come in pairs, where the signed
 * data gives one state and data with a changed letter another. The openssl commands share one
 * folder and overwrite files such as out, query, reply and cert.pem there, so a result has to be
 * read before the next command runs. Answers of the provider are set by replacing functions in its
 * table, and these reach outer values through static variables.
 */
#include "crypto/base64.h"
#include "crypto/digest.h"
#include "crypto/pdf_value.h"
#include "crypto/signed_data.h"
#include "engine/ofd/sign/signatures.h"
#include "tests/engine/pdf_file.h"
#include "tests/engine/signed_document.h"
#include "tests/engine/signed_pdf.h"

#include <chrono>
#include <thread>

#include <gtest/gtest.h>

// Runs openssl in a folder of its own with files "key.pem" and "cert.pem" of an RSA signer.
static std::string openssl(const std::string &arguments, const std::string &output)
{
    // The static keeps the name from the first call on, so the tests of one process share the keys
    // and whatever earlier commands left behind.
    static const std::string folder = testFolder() + "/openssl";
    const auto run = [](const std::string &command) {
        // The shell started by system() does the cd, so the working directory of the test process
        // stays as it is. The redirection of errors stands last, which lets the arguments carry
        // one of their own, as "version >/dev/null" does. The log collects the messages of all
        // commands and is quoted whole when one of them fails.
        const std::string line = "cd " + folder + " && openssl " + command + " 2>>log";
        if (system(line.c_str()) != 0)
            throw std::runtime_error(line + "\n" + readFile(folder + "/log"));
    };
    // The folder itself marks the setup as done, so the keys are made by the first call, whichever
    // test that is, and later calls go straight to their command.
    if (!std::filesystem::exists(folder)) {
        std::filesystem::create_directory(folder);
        // Eleven bytes without a line end, because the tests compare with the literal "signed
        // data" and one byte more would give another digest.
        std::ofstream(folder + "/data") << "signed data";
        std::ofstream(folder + "/tsa.cnf")
            << "[tsa]\ndefault_tsa=t\n[t]\nserial=serial\ndigests=sha256,sm3\nsigner_digest=sha256\n";
        run("req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /CN=Signer");
        // The clock's certificate holds the same key as the signer's and differs in name and
        // purpose. openssl ts accepts a signer only if stamping is its sole extended usage and
        // marked critical. Some tests below need the common key to swap one certificate for
        // another.
        run("req -x509 -key key.pem -out tsa.pem -subj /CN=Clock -addext "
            "extendedKeyUsage=critical,timeStamping");
        // The DER twins are what the verifiers take and what info.signer and info.authority are
        // compared with.
        for (const std::string name : { "cert", "tsa" })
            run("x509 -in " + name + ".pem -outform DER -out " + name + ".der");
    }
    run(arguments);
    // The file is read whether or not the command has written it. Callers who need nothing but the
    // folder therefore pass "version >/dev/null" with a file that exists by then, such as data or
    // log.
    return readFile(folder + "/" + output);
}

// Runs one value through kw_pdf_value_verify and returns its state, with the details in info. The
// signer's certificate is handed over in each call, although a message brings its own, because the
// bare values of adbe.x509.rsa_sha1 contain none and can be checked by this one alone.
static int check(
    const char *filter, const std::string &value, const std::string &data, kw_pdf_value_info *info)
{
    const std::string certificate = openssl("version >/dev/null", "cert.der");
    return kw_pdf_value_verify(
        filter, der_from(value), source_of(der_from(data)), der_from(certificate), info);
}

// Each value has to be valid for its data, bad for data of the same length that ends in another
// letter, and unsupported under an unknown filter, however good the value is.
TEST(SignatureValue, MessagesOfOtherProgramsAreUnderstood)
{
    // -binary keeps openssl from turning line ends into those of mail, which would change the
    // digest. Without -nodetach the data stays outside the message. The commands all write to out,
    // and openssl() returns its content before the next row overwrites it.
    const std::string sign = "-in data -binary -signer cert.pem -inkey key.pem -outform DER -out out";
    // adbe.pkcs7.sha1 signs in two steps: the message encloses the SHA-1 digest of the data, and
    // the signature covers that digest. The file "digest" holds these 20 raw bytes for the row
    // with -nodetach.
    const std::string sha1 = digest_of("SHA1", der_from("signed data"));
    // Makes sure that the folder exists when this test runs alone, since an ofstream creates files
    // but no folders.
    openssl("version >/dev/null", "data");
    std::ofstream(testFolder() + "/openssl/digest") << sha1;
    // A plain RSA signature without a message around it. It is made over SHA-256 although its
    // filter is called rsa_sha1, so the digest can't be taken from the filter's name. The last two
    // rows hold it as an OCTET STRING and with its bytes in reverse order, and both have to be
    // accepted.
    const std::string bare = openssl("dgst -sha256 -sign key.pem -out out data", "out");
    // The 50 zero bytes after the first value are like the unused rest of the room that a PDF
    // reserves, and must not count as part of the message. -stream gives lengths that are left
    // open, the PSS rows differ in the digest of their mask, and one row uses SHA-3.
    const struct {
        const char *filter;
        std::string value;
    } values[] = {
        { "adbe.pkcs7.detached", openssl("smime -sign " + sign, "out") + std::string(50, '\0') },
        { "adbe.pkcs7.detached", openssl("smime -sign -noattr -md sha384 " + sign, "out") },
        { "adbe.pkcs7.detached", openssl("cms -sign -stream " + sign, "out") }, // BER
        { "adbe.pkcs7.detached",
            openssl("cms -sign " + sign + " -md sha384 -keyopt rsa_padding_mode:pss", "out") },
        { "adbe.pkcs7.detached",
            openssl("cms -sign " + sign + " -md sha256 -keyopt rsa_padding_mode:pss -keyopt rsa_mgf1_md:sha1",
                "out") },
        { "adbe.pkcs7.detached", openssl("cms -sign " + sign + " -md sha3-256", "out") },
        { "ETSI.CAdES.detached", openssl("cms -sign -cades " + sign, "out") },
        { "adbe.pkcs7.sha1",
            openssl("smime -sign -nodetach -binary -in digest -signer cert.pem -inkey key.pem -outform DER "
                    "-out out",
                "out") },
        { "adbe.x509.rsa_sha1", derElement(4, bare) },
        { "adbe.x509.rsa_sha1", std::string(bare.rbegin(), bare.rend()) },
    };
    for (const auto &row : values) {
        kw_pdf_value_info info;
        EXPECT_EQ(check(row.filter, row.value, "signed data", &info), SES_VALID) << row.filter;
        EXPECT_EQ(info.signer, readFile(testFolder() + "/openssl/cert.der"));
        EXPECT_EQ(check(row.filter, row.value, "signed date", &info), SES_BAD_SIGNATURE) << row.filter;
        EXPECT_EQ(check("ETSI.other", row.value, "signed data", &info), SES_UNSUPPORTED);
    }
    // A certificate for the signer's own key that permits encipherment only. The signature made
    // with it is right by its numbers, so the answer has to be SES_UNTRUSTED and not
    // SES_BAD_SIGNATURE.
    openssl(
        "req -x509 -key key.pem -out cipher.pem -subj /CN=Signer -addext keyUsage=keyEncipherment", "log");
    const std::string cipher = openssl(
        "smime -sign -in data -binary -signer cipher.pem -inkey key.pem -outform DER -out out", "out");
    kw_pdf_value_info info;
    EXPECT_EQ(check("adbe.pkcs7.detached", cipher, "signed data", &info), SES_UNTRUSTED);
}

// Programs may name any of them.
TEST(SignatureValue, TwoSignersOfOneValueAreDoubtful)
{
    // Both certificates hold the same key and both signatures fit the data, so it is their number
    // alone that causes the doubt. With other data the value is plainly wrong, and that outweighs
    // the doubt.
    openssl("req -x509 -key key.pem -out other.pem -subj /CN=Other", "log");
    const std::string value = openssl("cms -sign -in data -binary -signer cert.pem -inkey key.pem -signer "
                                      "other.pem -inkey key.pem -outform DER -out out",
        "out");
    kw_pdf_value_info info;
    EXPECT_EQ(check("adbe.pkcs7.detached", value, "signed data", &info), SES_UNSUPPORTED);
    EXPECT_EQ(check("adbe.pkcs7.detached", value, "signed date", &info), SES_BAD_SIGNATURE);
}

// These keys digest the data by themselves.
TEST(SignatureValue, Ed25519IsUnderstood)
{
    openssl("genpkey -algorithm ed25519 -out ed.pem", "ed.pem");
    const std::string certificate = openssl(
        "req -x509 -key ed.pem -subj /CN=Signer -outform DER -out ed.der", "ed.der");
    // -rawin hands pkeyutl the data itself. Ed25519 can't start from a finished digest, because it
    // hashes the data twice with different beginnings.
    const std::string value = openssl("pkeyutl -sign -rawin -inkey ed.pem -in data -out out", "out");
    const x509_ptr signer = x509_read(der_from(certificate));
    // The name of a digest is passed as for other keys, yet the value must be checked against the
    // data as it is. The expected result follows from the text: true for "signed data", false for
    // "signed date".
    for (const std::string data : { "signed data", "signed date" })
        EXPECT_EQ(signature_verify(signer.get(), "SHA512", source_of(der_from(data)), der_from(value)),
            data == "signed data");
}

// Nobody calls that false which he cannot check, as long as the message fits the data.
TEST(SignatureValue, UnknownKeysAndDigestsAreNoFault)
{
    const std::string sign = "-in data -binary -signer cert.pem -inkey key.pem -outform DER -out out";
    const std::string value = openssl("cms -sign -md sha256 " + sign, "out");
    // Exchanges one encoded identifier for another throughout the message. Both must have the same
    // length, otherwise the lengths of the elements around them no longer fit. The search goes on
    // at the same place after a replacement, which ends because the new text doesn't contain the
    // old one.
    const auto changed = [&value](const std::string &from, const std::string &to) {
        std::string other = value;
        for (size_t at = 0; (at = other.find(from, at)) != std::string::npos;)
            other.replace(at, from.size(), to);
        return other;
    };
    const std::string rsa = der_oid("1.2.840.113549.1.1.1"), sha256 = der_oid("2.16.840.1.101.3.4.2.1");
    const std::string pss = openssl("cms -sign " + sign + " -md sha256 -keyopt rsa_padding_mode:pss", "out");
    std::string otherMask = pss;
    // In the PSS parameters the identifier of the mask function is followed by a SEQUENCE, tag
    // 0x30, with the mask's digest in it. mgf1 covers the identifier and that tag, and the + 1
    // below steps over the length byte, so the replacement hits the digest of the mask and leaves
    // the digest of the message alone.
    const std::string mgf1 = der_oid("1.2.840.113549.1.1.8") + "\x30";
    otherMask.replace(
        otherMask.find(mgf1) + mgf1.size() + 1, sha256.size(), der_oid("2.16.840.1.101.3.4.2.99"));
    // With an unknown mask or key the digest stated in the message can still be compared, so other
    // data is found to be wrong. With an unknown digest there is nothing to compare, and both
    // kinds of data stay in doubt.
    const struct {
        const char *what;
        std::string value;
        int original, other;
    } cases[] = {
        { "mask", otherMask, SES_UNSUPPORTED, SES_BAD_SIGNATURE },
        { "key", changed(rsa, der_oid("1.2.840.113549.1.9.9")), SES_UNSUPPORTED, SES_BAD_SIGNATURE },
        { "digest", changed(sha256, der_oid("2.16.840.1.101.3.4.2.99")), SES_UNSUPPORTED, SES_UNSUPPORTED },
    };
    for (const auto &each : cases) {
        // One info serves both checks of a row, as only the returned state matters here.
        kw_pdf_value_info info;
        EXPECT_EQ(check("adbe.pkcs7.detached", each.value, "signed data", &info), each.original) << each.what;
        EXPECT_EQ(check("adbe.pkcs7.detached", each.value, "signed date", &info), each.other) << each.what;
    }
}

// As programs write it that begin before they know how long it gets.
static std::string berOf(der_bytes der)
{
    // Two zero bytes close an element whose length was left open with 0x80.
    const std::string end(2, '\0');
    std::string ber;
    for (const der_element &element : der_list(der)) {
        // This bit of a tag says that the content consists of further elements, and only there can
        // the function go deeper.
        const int constructed = 0x20;
        // An OCTET STRING turns into a constructed one, 0x24, with its content in two pieces: 32
        // bytes become 5 and 27. The reader has to join them before it compares. Each such string
        // needs at least 5 bytes, since substr(5) throws on a shorter one.
        if (element.tag == DER_OCTET_STRING)
            ber += "\x24\x80" + der_wrap(DER_OCTET_STRING, element.content.text().substr(0, 5))
                + der_wrap(DER_OCTET_STRING, element.content.text().substr(5)) + end;
        else if ((element.tag & constructed) && !x509_read(element.whole))
            ber += char(element.tag) + std::string("\x80") + berOf(element.content) + end;
        else
            ber += element.whole.text();
    }
    return ber;
}

// The 32 bytes of the digest are themselves the data that the message is checked against. The DER
// and the BER form must give the same answers, both when read directly with signed_message_read
// and through the filter of a PDF.
TEST(SignatureValue, NationalMessagesComeInBer)
{
    const std::string digest = digest_of("SM3", der_from("signed data")), other(32, 'x');
    const std::string message = plainSignature(newIdentity("张三"), digest);
    for (const std::string &value : { message, berOf(der_from(message)) }) {
        signed_message read;
        ASSERT_TRUE(signed_message_read(der_from(value), &read));
        EXPECT_TRUE(signed_message_fits(read, der_from(digest)));
        EXPECT_FALSE(signed_message_fits(read, der_from(other)));
        kw_pdf_value_info info;
        EXPECT_EQ(check("adbe.pkcs7.detached", value + std::string(9, '\0'), digest, &info), SES_VALID);
        EXPECT_EQ(check("adbe.pkcs7.detached", value, other, &info), SES_BAD_SIGNATURE);
    }
}

// With two, the signer could show one document to some programs and another to others.
TEST(SignatureValue, AMessageStatesOneDigestAndOneTime)
{
    // Builds the signed attribute that states the digest of the data. The lambda after the next
    // value does the same for the signing time, with a text of the caller's choice, so that it can
    // be unreadable too.
    const auto stating = [](const std::string &digest) {
        return derElement(DER_SEQUENCE,
            der_oid("1.2.840.113549.1.9.4") + derElement(DER_SET, derElement(DER_OCTET_STRING, digest)));
    };
    const TestIdentity signer = newIdentity("张三");
    const auto at = [](const std::string &time) {
        return derElement(DER_SEQUENCE,
            der_oid("1.2.840.113549.1.9.5") + derElement(DER_SET, derElement(DER_UTC_TIME, time)));
    };
    const std::string data = "signed data", digest = digest_of("SM3", der_from(data)), other(32, 'x'),
                      time = at("250102030405Z");
    kw_pdf_value_info info;
    // The signature covers the set of attributes, and these state the digest of the data. The loop
    // below also puts content into the message: it may repeat the digest, but other content makes
    // the value bad even though the attribute is right.
    std::string value = plainSignature(signer, derElement(DER_SET, stating(digest)), digest);
    EXPECT_EQ(check("adbe.pkcs7.detached", value, data, &info), SES_VALID);
    for (const std::string &within : { digest, other }) // some programs read what the message holds
        EXPECT_EQ(
            check("adbe.pkcs7.detached",
                plainSignature(signer, derElement(DER_SET, stating(digest)), digest, within), data, &info),
            within == digest ? SES_VALID : SES_BAD_SIGNATURE);
    // Two digests are bad in either order, so it doesn't help that one of them fits. One time is
    // fine, while two times or an unreadable one leave the value in doubt.
    const std::pair<std::string, int> cases[] = { { stating(digest) + stating(other), SES_BAD_SIGNATURE },
        { stating(other) + stating(digest), SES_BAD_SIGNATURE }, { stating(digest) + time, SES_VALID },
        { stating(digest) + time + at("260102030405Z"), SES_UNSUPPORTED },
        { stating(digest) + at("yesterday"), SES_UNSUPPORTED } };
    for (const auto &[both, code] : cases) {
        // The message is first made with one digest attribute as long as all the wanted ones
        // together, and this is then overwritten with them. Two digests take 49 bytes each, 98 in
        // all. An empty attribute takes 17, so 81 letters fill the rest. The signature was made
        // over the wanted set from the start, so it fits after the exchange.
        const std::string room(both.size() - stating("").size(), 'y');
        value = plainSignature(signer, derElement(DER_SET, both), room);
        // An attribute whose content passes 127 bytes needs longer length fields, and then the sum
        // above would no longer come out even.
        ASSERT_EQ(both.size(), stating(room).size());
        value.replace(value.find(stating(room)), both.size(), both);
        EXPECT_EQ(check("adbe.pkcs7.detached", value, data, &info), code);
    }
}

// The same person with a name in GBK, which the certificate calls UTF-8.
static TestIdentity renamed(const TestIdentity &person, const TestIdentity &issuer)
{
    // A certificate is a SEQUENCE of the signed part, the method and the signature. The first two
    // are taken over, the names in the signed part are changed, and the issuer signs the result
    // anew.
    der_element whole, names, method;
    der_reader(der_from(person.certificate)).next(&whole);
    der_reader parts(whole.content);
    parts.next(&names);
    parts.next(&method);
    std::string changed = names.whole.text();
    // Each name of four letters gives way to four bytes, two characters of GBK, so that the
    // lengths in the certificate stay right. ROOT may occur twice, as issuer and as subject of the
    // root itself, hence the loop.
    for (size_t at = 0; (at = changed.find("ROOT")) != std::string::npos;)
        changed.replace(at, 4, "\xb8\xf9\xb8\xf9");
    if (const size_t at = changed.find("USER"); at != std::string::npos)
        changed.replace(at, 4, "\xd5\xc5\xc8\xfd");
    // The key stays that of the person, so the private key still belongs to the changed
    // certificate.
    return { person.key,
        der_wrap(DER_SEQUENCE, changed + method.whole.text() + der_bits(sm2Sign(issuer, changed))) };
}

TEST(SignatureValue, NamesMayBeGbk)
{
    // The root signs itself with its old key. The signer's certificate is issued under the old
    // name first, and renamed() then brings its issuer in line with the renamed root.
    const TestIdentity authority = newIdentity("ROOT"), root = renamed(authority, authority),
                       signer = renamed(newIdentity("USER", &authority), authority);
    const der_bytes certificate = der_from(signer.certificate);
    // Reading and writing must give back the same bytes. If the names were converted on the way,
    // the signature over the certificate would no longer fit.
    EXPECT_EQ(x509_write(x509_read(certificate).get()), signer.certificate);
    EXPECT_TRUE(x509_is_issued_by(certificate, der_from(root.certificate)));
    std::string changed = signer.certificate;
    // One changed bit in the signer's name has to break the proof of issue.
    changed[changed.find("\xd5\xc5")] ^= 1;
    EXPECT_FALSE(x509_is_issued_by(der_from(changed), der_from(root.certificate)));

    std::string message = plainSignature(signer, "data");
    const std::string read = "\x14\x04\xb8\xf9"; // the issuer, as OpenSSL was made to read it
    // The tag 0x14 in front of the issuer's name is changed to that of the UTF-8 string, so that
    // the message names the issuer with the tag the certificate uses. The length byte and the text
    // stay. Changing the tag also keeps the next search from finding the same place.
    for (size_t at = 0; (at = message.find(read, at)) != std::string::npos;)
        message[at] = DER_UTF8_STRING;
    kw_pdf_value_info info;
    EXPECT_EQ(check("adbe.pkcs7.detached", message, "data", &info), SES_VALID);
    EXPECT_EQ(info.signer, signer.certificate);

    TestProvider provider;
    provider.signer = signer;
    // The seal is made anew for the changed signer, because it is bound to the signer's
    // certificate. In the end the name has to come out in UTF-8.
    provider.seal = TestSeal().bytes(provider.maker, signer);
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    document.verify(provider);
    EXPECT_STREQ(kwpw_sign_get_signer_name(document, kwpw_get_sign_list(document)), "张三");
}

// Their two numbers have up to 32 bytes, and may begin with a bit that makes them negative.
TEST(SignatureValue, Sm2ValuesHaveManyForms)
{
    const TestIdentity signer = newIdentity("张三");
    const x509_ptr certificate = x509_read(der_from(signer.certificate));
    const auto isGood = [&](const std::string &value, const char *data) {
        return signature_verify(certificate.get(), sm3_oid, source_of(der_from(data)), der_from(value));
    };
    // SM2 signatures contain a random number, so each round gives other values. Eight rounds with
    // two numbers each make it likely that some begin with a set bit, which happens for about
    // every second one.
    for (int round = 0; round < 8; ++round) {
        std::string numbers[2];
        const std::string value = sm2Sign(signer, "data");
        der_element pair;
        ASSERT_TRUE(der_reader(der_from(value)).next(&pair));
        for (int i = 0; i < 2; ++i) {
            // Brings each number to exactly 32 bytes. DER drops leading zeros and adds one before
            // a set top bit. With 32 zeros in front, 33 bytes become 65, of which the last 32
            // remain, and 31 bytes become 63, which leaves one zero in front.
            numbers[i] = std::string(32, '\0') + der_list(pair.content)[size_t(i)].content.text();
            numbers[i].erase(0, numbers[i].size() - 32);
        }
        // Writes both numbers without regard to the rules of DER. With nothing in front a set top
        // bit makes the INTEGER negative, and with a zero byte it may have one more than it needs.
        // The fourth form is the 64 bare bytes.
        const auto written = [&](const std::string &before) {
            return der_wrap(DER_SEQUENCE,
                der_wrap(DER_INTEGER, before + numbers[0]) + der_wrap(DER_INTEGER, before + numbers[1]));
        };
        for (const std::string &form :
            { value, numbers[0] + numbers[1], written(""), written(std::string(1, '\0')) }) {
            EXPECT_TRUE(isGood(form, "data"));
            EXPECT_FALSE(isGood(form, "date"));
            // A byte behind the value must be refused in each form, also in the bare one, which
            // has no length field to tell where it ends.
            EXPECT_FALSE(isGood(form + "x", "data"));
        }
    }
}

// Goes through the versions of seals with the method and the kind of text that go with each. Other
// data gives SES_OTHER_DATA here, not SES_BAD_SIGNATURE: what the signer signed includes the
// digest, so the signature stays right and only the digest doesn't fit the data.
TEST(SignatureValue, SealsSignPdfDataToo)
{
    const struct {
        int version;
        const char *method;
    } kinds[] = { { 1, "1.2.156.10197.1.501" }, { 2, "1.2.156.10197.1.301" }, { 3, "1.2.156.10197.1.501" },
        { 4, "1.2.156.10197.1.501" }, { 4, "1.2.156.10197.1.301.1" } };
    for (const auto &[version, method] : kinds) {
        const TestIdentity authority = newIdentity("根"), maker = newIdentity("制章者", &authority),
                           signer = newIdentity("李四", &authority);
        TestSeal seal;
        seal.version = version;
        seal.method = method;
        seal.textTag = version == 1 ? DER_PRINTABLE_STRING : version == 2 ? DER_UTF8_STRING : DER_IA5_STRING;
        const std::string value = signedValue(version, seal.bytes(maker, signer), signer,
                                      digest_of("SM3", der_from("signed data")), "property", time(nullptr),
                                      method)
            + std::string(9, '\0');
        kw_pdf_value_info info;
        EXPECT_EQ(check("GM.sm2seal", value, "signed data", &info), SES_VALID);
        EXPECT_EQ(info.timestamp_state, 1);
        // The check runs a little later than the signing, so a few seconds of difference are
        // allowed.
        EXPECT_NEAR(double(info.time), double(time(nullptr)), 5);
        EXPECT_EQ(check("GM.sm2seal", value, "signed date", &info), SES_OTHER_DATA);
        EXPECT_EQ(check("GM.sm2seal", "no seal", "signed data", &info), SES_MALFORMED);
    }
}

// Older standards leave the form of the time open.
TEST(SignatureValue, TimesOfSealsAreReadOrInDoubt)
{
    const TestIdentity authority = newIdentity("根"), maker = newIdentity("制章者", &authority),
                       signer = newIdentity("李四", &authority);
    TestSeal seal;
    seal.version = 1;
    const time_t now = time(nullptr);
    const std::string digest = digest_of("SM3", der_from("signed data")), stated = der_time_text(now);
    // The first byte of a BIT STRING counts its unused bits, here 0. The third row needs
    // std::string(1, '\0'), as '\0' + "noon" would add a number to a pointer. The time may stand
    // there as plain text or as an element of its own, and what can't be read as a time leaves the
    // seal in doubt.
    const std::pair<std::string, int> times[] = { { derElement(DER_BIT_STRING, '\0' + stated), SES_VALID },
        { derElement(DER_BIT_STRING, '\0' + derElement(DER_GENERALIZED_TIME, stated)), SES_VALID },
        { derElement(DER_BIT_STRING, std::string(1, '\0') + "noon"), SES_UNSUPPORTED },
        { derElement(DER_OCTET_STRING, "noon"), SES_UNSUPPORTED } };
    for (const auto &[time, code] : times) {
        const std::string value = signedValue(
            1, seal.bytes(maker, signer), signer, digest, "property", now, "1.2.156.10197.1.501", time);
        kw_pdf_value_info info;
        EXPECT_EQ(check("GM.sm2seal", value, "signed data", &info), code);
        // SES_VALID is zero, so an expected state other than that also expects no time. The name
        // time means the row's element within this loop and hides the function, which is why now
        // was taken before it.
        EXPECT_EQ(info.time, code ? 0 : now);
        EXPECT_EQ(check("GM.sm2seal", value, "signed date", &info), SES_OTHER_DATA);
    }
}

TEST(SignatureValue, CertificatesWithoutReadableDatesAreNeverValid)
{
    const std::string certificate = newIdentity("张三").certificate;
    EXPECT_TRUE(x509_valid_at(x509_read(der_from(certificate)).get(), time(nullptr)));
    // 0x17 0x0d is a UTCTime of 13 characters. The first one in the certificate begins its
    // validity. Adding 15, for two bytes of head and 13 of text, leads past it to the second,
    // which ends it.
    const size_t from = certificate.find("\x17\x0d"), to = certificate.find("\x17\x0d", from + 15);
    for (const size_t date : { from, to }) {
        std::string changed = certificate;
        changed.replace(date + 2, 2, "??");
        // The certificate must still be readable, so that the refusal comes from the date and not
        // from a failed reading.
        const x509_ptr read = x509_read(der_from(changed));
        ASSERT_TRUE(read);
        EXPECT_FALSE(x509_valid_at(read.get(), time(nullptr)));
    }
}

// Answers the request in the file query, which a caller has to make first. As it stands the
// command writes a whole reply with a status around the token; with " -token_out" added, the token
// alone.
static const std::string reply = "ts -reply -queryfile query -config tsa.cnf -section t -signer tsa.pem "
                                 "-inkey "
                                 "key.pem -tspolicy 1.2.3.4 -out reply";

// A timestamp counts for one signature value only.
TEST(SignatureValue, TimestampsBelongToTheirSignature)
{
    // -cert asks the authority to put its certificate into the token. Without it the check can't
    // reach SES_VALID, as a later test shows.
    openssl("ts -query -data data -sha256 -cert -out query", "query");
    // Both forms, the whole reply and the token alone, have to be understood. Both commands write
    // the same file, but the list holds copies of its content.
    for (const std::string &token : { openssl(reply, "reply"), openssl(reply + " -token_out", "reply") }) {
        timestamp_info info;
        EXPECT_EQ(timestamp_verify(der_from(token), der_from("signed data"), &info), SES_VALID);
        EXPECT_NEAR(double(info.time), double(time(nullptr)), 5);
        EXPECT_EQ(info.authority, readFile(testFolder() + "/openssl/tsa.der"));
        kw_pdf_value_info document; // which may be stamped itself
        EXPECT_EQ(check("ETSI.RFC3161", token, "signed data", &document), SES_VALID);
        EXPECT_EQ(document.time, info.time);
        EXPECT_EQ(check("ETSI.RFC3161", token, "other data", &document), SES_BAD_TIMESTAMP);
        EXPECT_EQ(timestamp_verify(der_from(token), der_from("other data"), &info), SES_BAD_TIMESTAMP);
        std::string changed = token;
        // The time of the stamp is a GeneralizedTime of 15 characters. Changing the century from
        // 20 to 21 keeps the length but breaks the signature over it. The literals are split
        // because the digits would otherwise be read as part of the escape \x0f.
        changed.replace(changed.find("\x18\x0f"
                                     "20"),
            4,
            "\x18\x0f"
            "21");
        EXPECT_EQ(timestamp_verify(der_from(changed), der_from("signed data"), &info), SES_BAD_TIMESTAMP);
        // The last argument is the time of the signature. A stamp made an hour before that can't
        // have been given for it.
        EXPECT_EQ(timestamp_verify(der_from(token), der_from("signed data"), &info, time(nullptr) + 3600),
            SES_BAD_TIMESTAMP)
            << "older than the signature";
    }
    // A token that doesn't say which certificate is its authority's, with others of the same key.
    openssl(reply + " -token_out", "reply");
    // Takes the stamped statement out of the token. -noverify skips the check of the certificate
    // and leaves the one of the signature.
    openssl("cms -verify -noverify -inform DER -in reply -out content", "content");
    // Signs the same statement again as a plain CMS message with the content type of a timestamp.
    // As -cades is not given, no attribute names the certificate, and one with the same key can
    // take its place.
    const auto signedBy = [](const std::string &method) {
        return openssl("cms -sign -nodetach -binary -econtent_type 1.2.840.113549.1.9.16.1.4 -in content "
                       "-signer tsa.pem -inkey key.pem -outform DER -out out -md "
                + method,
            "out");
    };
    // SHA-1 doesn't make the stamp invalid. It is reported in weak_digest, and the caller can
    // judge by that.
    for (const auto &[method, isWeak] : { std::pair("sha256", false), std::pair("sha1", true) }) {
        kw_pdf_value_info document; // another one may have the same digest
        EXPECT_EQ(check("ETSI.RFC3161", signedBy(method), "signed data", &document), SES_VALID);
        EXPECT_EQ(document.weak_digest, isWeak);
    }
    const std::string token = signedBy("sha256");
    const std::string purpose = "\x2b\x06\x01\x05\x05\x07\x03\x08"; // to stamp; with a 4 mail
    std::string forMail = token, later = token;
    // Both changes are made in the certificate that the token carries. The signature of the token
    // doesn't cover it and the key is the same, so the numbers still fit. What remains to refuse
    // is the purpose, or the validity, which begins in 2049 as two digits up to 49 belong to this
    // century.
    forMail[token.find(purpose) + purpose.size() - 1] = 4;
    later.replace(token.find("\x17\x0d") + 2, 2, "49");
    timestamp_info info;
    EXPECT_EQ(timestamp_verify(der_from(token), der_from("signed data"), &info), SES_VALID);
    EXPECT_EQ(timestamp_verify(der_from(forMail), der_from("signed data"), &info), SES_UNTRUSTED);
    EXPECT_EQ(timestamp_verify(der_from(later), der_from("signed data"), &info), SES_UNTRUSTED);
}

// Some have several certificates of one key, perhaps with other names.
TEST(SignatureValue, NobodyExchangesACertificateThatTheSignerHasNamed)
{
    // With -cades the signed attributes hold a digest of the signer's certificate. Without it the
    // message names the certificate by issuer and serial number only.
    for (const bool named : { false, true }) {
        std::string value = openssl(
            std::string("cms -sign -md sha256 -in data -binary -signer cert.pem -inkey "
                        "key.pem -outform DER -out out")
                + (named ? " -cades" : ""),
            "out");
        kw_pdf_value_info info;
        EXPECT_EQ(check("ETSI.CAdES.detached", value, "signed data", &info), SES_VALID);
        const std::string name = "Signer";
        // Finds the subject of the certificate and not its issuer, which has the same name. The
        // first date belongs to the validity, the next 0x30 0x82 after it begins the public key,
        // and the last "Signer" before that is the subject. The issuer, the serial number and the
        // key stay, so only the digest of the certificate can reveal the change.
        value.replace(
            value.rfind(name, value.find("\x30\x82", value.find("\x17\x0d"))), name.size(), "Sinner");
        EXPECT_EQ(check("ETSI.CAdES.detached", value, "signed data", &info) == SES_VALID, !named);
    }
}

// As authorities answer who does not ask for it.
TEST(SignatureValue, TimestampsWithoutACertificateAreNotFalse)
{
    openssl("ts -query -data data -sha256 -out query", "query");
    std::string token = openssl(reply + " -token_out", "reply");
    timestamp_info info;
    // Without the certificate nobody can check the signature, so the state is in doubt, but the
    // time is still reported. A digest of other data or a changed statement can be recognised
    // without any key, and those are bad.
    EXPECT_EQ(timestamp_verify(der_from(token), der_from("signed data"), &info), SES_UNSUPPORTED);
    EXPECT_NEAR(double(info.time), double(time(nullptr)), 5);
    EXPECT_EQ(timestamp_verify(der_from(token), der_from("other data"), &info), SES_BAD_TIMESTAMP);
    token.replace(token.find("\x18\x0f") + 2, 2, "21"); // another century
    EXPECT_EQ(timestamp_verify(der_from(token), der_from("signed data"), &info), SES_BAD_TIMESTAMP);
}

TEST(SignatureValue, SealsMayTellTheirTimeByATimestamp)
{
    // The stamp is made over the file data, the same text that the seal signs.
    openssl("ts -query -data data -sha256 -cert -out query", "query");
    const std::string token = openssl(reply + " -token_out", "reply"), data = "signed data";
    const TestIdentity maker = newIdentity("制章者"), signer = newIdentity("李四");
    TestSeal seal;
    seal.version = 2;
    // The signed part of a seal's value in version 2, where the token takes the place of a plain
    // time. The order counts: version, seal, time, digest, property, certificate, method. The
    // signature is made over this whole SEQUENCE, so the token can't be exchanged later.
    const std::string toSign = der_wrap(DER_SEQUENCE,
        der_number(2) + seal.bytes(maker, signer) + der_bits(token)
            + der_bits(digest_of("SM3", der_from(data))) + der_wrap(DER_IA5_STRING, "property")
            + der_wrap(DER_OCTET_STRING, signer.certificate) + der_oid(sm2_with_sm3));
    const std::string value = der_wrap(DER_SEQUENCE, toSign + der_bits(sm2Sign(signer, toSign)));
    kw_pdf_value_info info;
    EXPECT_EQ(check("GM.sm2seal", value, data, &info), SES_VALID);
    EXPECT_NEAR(double(info.time), double(time(nullptr)), 60);
}

TEST(SignatureValue, OnlyTrustedAuthoritiesStamp)
{
    TestProvider provider;
    Signed document(threePages().file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    PackageParts parts = partsOf(document.save());
    // A reference into the parts, so the new value assigned below lands in the package that zipOf
    // writes.
    std::string &value = partOf(parts, std::string(place) + "SignedValue.dat");
    ses_signature signature;
    ASSERT_TRUE(ses_read_signature(der_from(value), &signature));
    openssl("version >/dev/null", "data");
    // The timestamp of a signature is made over the bytes of the signature, not over the document.
    std::ofstream(testFolder() + "/openssl/value") << signature.signature.text();
    openssl("ts -query -data value -sha256 -cert -out query", "query");
    const std::string token = openssl(reply + " -token_out", "reply");
    der_element whole;
    ASSERT_TRUE(der_reader(der_from(value)).next(&whole));
    // The token goes behind the existing elements within the outer SEQUENCE. The signed part keeps
    // its bytes, and so the signature remains valid.
    value = der_wrap(DER_SEQUENCE, whole.content.text() + der_wrap(DER_CONTEXT, der_bits(token)));

    Signed stamped(writeFile("stamped.ofd", zipOf(parts)));
    // Each call verifies anew with the provider's present table. The signature itself stays "0"
    // throughout, whatever is found about the authority of the timestamp.
    const auto state = [&] {
        EXPECT_EQ(stamped.verify(provider), "0");
        return kwpw_sign_get_timestamp_state(stamped, kwpw_get_sign_list(stamped));
    };
    EXPECT_EQ(state(), KWPW_TIMESTAMP_UNCONFIRMED);
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 409; };
    EXPECT_EQ(state(), SES_UNTRUSTED);
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    EXPECT_EQ(state(), SES_VALID);
}

TEST(SignatureValue, PdfIsNoBetterThanItsDigestAndItsTime)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    const std::string doubt = "partly 签章本身有效，但它采用的摘要算法（MD5 或 SHA-1）已不安全，"
                              "文档内容可能在签章之后被替换。";
    const std::string good = "0 签章有效，文档未被修改。签章证书由可信任的颁发机构签发。";
    // The days are added to the present time that the file states. The last two rows use -noattr,
    // since openssl would otherwise write a time of its own into the message. One day ahead of the
    // clock is enough for doubt.
    const struct {
        const char *arguments, *sub_filter;
        int days;
        std::string verdict;
    } cases[] = {
        { "-md sha256", "adbe.pkcs7.detached", 0, good },
        { "-md sha1", "adbe.pkcs7.detached", 0, doubt },
        { "-md md5", "adbe.pkcs7.detached", 0, doubt },
        { "-md sha256 -nodetach", "adbe.pkcs7.sha1", 0, doubt },
        { "-md sha256 -noattr", "adbe.pkcs7.detached", 0, good },
        { "-md sha256 -noattr", "adbe.pkcs7.detached", 1, "partly 签章时间晚于本机时间，请检查系统日期" },
    };
    for (const auto &each : cases) {
        openssl("version >/dev/null", "log");
        Signed document(writeFile("signed.pdf",
            signedPdf(testFolder() + "/openssl", each.arguments, each.sub_filter,
                time(nullptr) + each.days * 86400)));
        const std::string code = document.verify(provider);
        // The verdict may be null, and a string can't be joined with that.
        const char *words = kwpw_sign_get_verdict(document, kwpw_get_sign_list(document));
        EXPECT_EQ(code + " " + (words ? words : ""), each.verdict) << each.arguments;
    }
}

// Without a timestamp anybody could have signed with a revoked certificate, and have written an earlier date.
TEST(SignatureValue, PdfIsDoubtfulBeforeARevocationAndWrongAfterIt)
{
    static std::string revoked; // as providers read times
    const auto daysAgo = [](int days) { return time(nullptr) - days * 86400; };
    char text[32] = "";
    // The certificate counts as revoked five days ago. The text runs from year to second with
    // fixed widths, so comparing two of them as text also compares the times.
    const time_t when = daysAgo(5);
    strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", localtime(&when));
    revoked = text;
    TestProvider provider;
    // Functions in the table are plain pointers, to which a lambda converts only without captures.
    // This is why revoked is static.
    provider.table.OES_CheckCertStatus = [](const char *, const char *date) {
        return date < revoked ? 0 : 412;
    };
    // The length is set even when there is no buffer, so a caller can ask for the size first and
    // fetch the text in a second call. No zero is written behind the text. The number before the
    // underscore tells the kind of refusal and isn't part of the words shown.
    provider.table.OES_GetErrMessage = [](unsigned long, unsigned char *out, int *length) {
        const std::string words = "12052_证书已被吊销";
        *length = int(words.size());
        if (out)
            memcpy(out, words.data(), words.size());
        return 0;
    };
    openssl("req -x509 -key key.pem -out cert.pem -days 90 -subj /CN=Signer", "log");
    // A signature from nine days ago lies before the revocation, but only the signer says so,
    // which leaves it in doubt. One from two days ago lies after it even by the signer's own
    // account, and gets the provider's words.
    const std::pair<int, const char *> cases[] = {
        { 9, "partly 证书已被吊销。签章者声明的时间早于吊销，但没有可信的时间戳能证明。" },
        { 2, "证书已被吊销 证书已被吊销" }
    };
    for (const auto &[days, verdict] : cases) {
        Signed document(writeFile("revoked.pdf",
            signedPdf(
                testFolder() + "/openssl", "-md sha256 -noattr", "adbe.pkcs7.detached", daysAgo(days))));
        const std::string code = document.verify(provider);
        EXPECT_EQ(code + " " + kwpw_sign_get_verdict(document, kwpw_get_sign_list(document)), verdict)
            << days;
    }
}

// The file with a timestamp of its whole content behind it, as archives add one.
static std::string stampedPdf(std::string text)
{
    // Takes a complete PDF and appends a revision to it, with the token in room for 8192 bytes, or
    // 16384 hex digits. The place behind the last startxref gives the former table, to which the
    // new trailer points with /Prev, so objects that aren't repeated are still found.
    const size_t room = 8192, before = text.rfind("startxref\n") + strlen("startxref\n");
    const std::pair<int, std::string> objects[] = {
        { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 7 0 R]/SigFlags 3>>>>" },
        { 7, "<</FT/Sig/T(t)/V 8 0 R>>" },
        { 8,
            "<</Type/DocTimeStamp/Filter/Adobe.PPKLite/SubFilter/ETSI.RFC3161/ByteRange[0 11111 22222 33333]"
            "/Contents<"
                + std::string(2 * room, '0') + ">>>" },
    };
    const std::string former = text.substr(before, text.find('\n', before) - before);
    char number[32];
    std::string places = "xref\n";
    // Each object gets a section of its own in the table, since the numbers 1, 7 and 8 don't
    // follow each other. An entry must have exactly 20 bytes, hence the space before the line end.
    // Its offset is the length of the text before the object is added.
    for (const auto &[id, object] : objects) {
        snprintf(number, sizeof number, "%d 1\n%010zu 00000 n \n", id, text.size());
        places += number;
        text += std::to_string(id) + " 0 obj\n" + object + "\nendobj\n";
    }
    // contents is the place of the opening bracket, and end lies behind the closing one: 16384
    // digits and two brackets. The token thus covers the file except for the brackets and what is
    // between them.
    const size_t table = text.size(), contents = text.rfind("<000"), end = contents + 2 * room + 2;
    text += places + "trailer<</Root 1 0 R/Size 9/Prev " + former + ">>\nstartxref\n" + std::to_string(table)
        + "\n%%EOF\n";
    // The numbers are padded to five places, so they take exactly the 17 characters of 11111 22222
    // 33333 and nothing behind them moves. This holds for files below 100000 bytes. They have to
    // be in place before the digest is taken, because the ranges include them.
    snprintf(number, sizeof number, "%5zu %5zu %5zu", contents, end, text.size() - end);
    text.replace(text.rfind("11111 2"), strlen(number), number);
    std::ofstream(testFolder() + "/openssl/ranges") << text.substr(0, contents) + text.substr(end);
    openssl("ts -query -data ranges -sha256 -cert -out query", "query");
    const std::string token = openssl(reply + " -token_out", "reply");
    // Writes the token as hex digits over the zeros and leaves the rest of them. A token of more
    // than 8192 bytes would overwrite what follows.
    for (size_t i = 0; i < token.size(); ++i) {
        snprintf(number, sizeof number, "%02x", (unsigned char)token[i]);
        text.replace(contents + 1 + 2 * i, 2, number, 2);
    }
    return text;
}

// The timestamp's own authority may be one that nobody here knows.
TEST(SignatureValue, ADocumentTimestampProvesThatAPdfIsOlderThanARevocation)
{
    static std::string revoked, clock; // as providers read times and certificates
    static bool isClockKnown;
    TestProvider provider;
    // Tells the authority of the timestamp from the signer by the certificate in base64. The
    // authority is known or not as isClockKnown says, while the signer is good for dates before
    // the revocation.
    provider.table.OES_CheckCertStatus = [](const char *certificate, const char *date) {
        const int unknown = 409, gone = 412;
        return certificate == clock ? (isClockKnown ? 0 : unknown) : date < revoked ? 0 : gone;
    };
    provider.table.OES_GetErrMessage = [](unsigned long code, unsigned char *out, int *length) {
        const std::string words = code == 409 ? "12051_unknown" : "12052_revoked";
        *length = int(words.size());
        if (out)
            memcpy(out, words.data(), words.size());
        return 0;
    };
    openssl("req -x509 -key key.pem -out cert.pem -days 90 -subj /CN=Signer", "log");
    const std::string der = readFile(testFolder() + "/openssl/tsa.der");
    clock = base64_standard_encode(der_from(der).data, der.size());
    const std::string folder = testFolder() + "/openssl",
                      plain = signedPdf(folder, "-md sha256 -noattr", "adbe.pkcs7.detached", time(nullptr)),
                      stamped = stampedPdf(plain);
    // A seal that came after the timestamp gets no proof from it.
    revoked = "9";
    // With "9" as its date the revocation lies behind all others, as these begin with a 2, so
    // sealing succeeds. The result is kept as text, because the files are written again under the
    // same names.
    Signed toSeal(writeFile("stamped.pdf", stamped));
    ASSERT_EQ(toSeal.sign(provider), KWPW_OK) << toSeal.message();
    const std::string sealed = readFile(toSeal.save("sealed.pdf"));
    // The revocation is set one second ahead, after the stamp and the seal, and the loop waits
    // until it has passed. From then on a date of today is too late, and only a trusted time from
    // before can help the signature.
    const time_t then = time(nullptr) + 1;
    char text[32] = "";
    strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", localtime(&then));
    revoked = text;
    while (time(nullptr) <= then)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    const struct {
        const std::string &file;
        bool known;
        const char *code;
    } cases[] = { { plain, true, "partly" }, { stamped, false, "partly" }, { stamped, true, "0" } };
    // Without a stamp the signature is in doubt, and so it is with a stamp of an unknown
    // authority. Only a known one makes it good.
    for (const auto &each : cases) {
        isClockKnown = each.known;
        Signed document(writeFile("stamped.pdf", each.file));
        const std::string codes = document.verify(provider); // that of the signature comes first
        EXPECT_EQ(codes.substr(0, codes.find(' ')), each.code)
            << kwpw_sign_get_verdict(document, kwpw_get_sign_list(document));
    }
    // The seal is the last signature here and lies behind the timestamp. It has to be told that it
    // has no trusted time, although the file contains one.
    Signed document(writeFile("sealed.pdf", sealed));
    document.verify(provider);
    EXPECT_TRUE(strstr(kwpw_sign_get_findings(document, kwpw_get_last_sign(document)), "没有可信的时间戳"));
}

TEST(SignatureValue, AnAuthorCanForbidFurtherSignatures)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    openssl("version >/dev/null", "log");
    // The permissions of a certified PDF: 1 forbids any change, 2 allows filling in forms and
    // signing, 3 also allows comments.
    for (const int permission : { 1, 2, 3 }) {
        // signedPdf writes this behind /SubFilter, so further entries of the signature can ride
        // along with the name.
        const std::string filter = "adbe.pkcs7.detached/Reference[<</TransformMethod/DocMDP/"
                                   "TransformParams<</P "
            + std::to_string(permission) + ">>>>]/Reason(Approved)";
        const std::string file = signedPdf(testFolder() + "/openssl", "-md sha256", filter, time(nullptr));
        const std::string comment = "<</Type/Annot/Subtype/Square/C[1 0 0]/Rect[9 60 40 90]>>";
        // The comment is object 90, and the page gets it by a new version of object 3 that lists
        // it beside the signature field.
        Signed commented(writeFile("commented.pdf",
            revisedPdf(
                file, { { 3, replaced(pdfObject(file, 3), "4 0 R", "4 0 R 90 0 R") }, { 90, comment } })));
        EXPECT_EQ(commented.verify(provider), permission == 3 ? "partly" : "2");
        Signed document(writeFile("certified.pdf", file));
        EXPECT_EQ(document.verify(provider), "0");
        EXPECT_STREQ(kwpw_sign_get_reason(document, kwpw_get_sign_list(document)), "Approved");
        const char *refusal = permission == 1 ? "文档已有封闭签章，不能再签章" : nullptr;
        // EXPECT_STREQ takes two null pointers as equal, so no refusal is expected as null. When
        // signing is refused the document must stay as it was, with one good signature instead of
        // two.
        EXPECT_STREQ(kwpw_get_signing_refusal(document), refusal);
        EXPECT_EQ(document.sign(provider), refusal ? KWPW_SIGN_FAILED : KWPW_OK);
        EXPECT_EQ(document.verify(provider), refusal ? "0" : "0 0");
    }
    // A lock on all fields with permission 1 closes the document just as the author's own first
    // permission does.
    const std::string lock = "/Reference[<</TransformMethod/FieldMDP/TransformParams<</Action/All/P 1>>>>]";
    const Signed locked(writeFile("locked.pdf",
        signedPdf(testFolder() + "/openssl", "-md sha256", "adbe.pkcs7.detached" + lock, time(nullptr))));
    EXPECT_STREQ(kwpw_get_signing_refusal(locked), "文档已有封闭签章，不能再签章");
}

// Anybody can write any name into the field.
TEST(SignatureValue, TheCertificateNamesTheSigner)
{
    const TestProvider provider;
    // A folder of its own, because key.pem and cert.pem of the shared one must not be replaced.
    // The subject has an organisation but no common name, so the name of the signer has to come
    // from that.
    const std::string folder = testFolder() + "/house";
    std::filesystem::create_directory(folder);
    const std::string command = "cd " + folder
        + " && openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /O=House 2>log";
    ASSERT_EQ(system(command.c_str()), 0);
    Signed document(writeFile(
        "named.pdf", signedPdf(folder, "-md sha256", "adbe.pkcs7.detached/Name(Mayor)", time(nullptr))));
    kwpw_sign *sign = kwpw_get_sign_list(document);
    // The name is null until the value has been read, and the name that the field claims must not
    // fill the gap.
    EXPECT_EQ(kwpw_sign_get_signer_name(document, sign), nullptr) << "not read yet";
    EXPECT_EQ(kwpw_sign_load_info(document, provider, sign), KWPW_OK);
    EXPECT_STREQ(kwpw_sign_get_signer_name(document, sign), "House");
}

// Nobody else can have done that in good faith but where a field is locked.
TEST(SignatureValue, AFormMayBeFilledInAfterwards)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    openssl("version >/dev/null", "log");
    const std::string filled = "签章之后填写了表单",
                      field = "<</Type/Annot/Subtype/Widget/F 4/FT/Tx/T(sum)/DA(/Helv 9 Tf 0 g)/Rect[9 60 90 "
                              "90]";
    const auto author = [](int permission) {
        return "<</TransformMethod/DocMDP/TransformParams<</P " + std::to_string(permission) + ">>>>";
    };
    const auto lock = [](const char *fields) {
        return "<</TransformMethod/FieldMDP/TransformParams<</Action/Include/Fields[(" + std::string(fields)
            + ")]>>>>";
    };
    // Without any rule filling in is in doubt, and the author's permission 2 or 3 makes it fine. A
    // lock forbids it for the fields it names, even where the author allows it. The row with "su"
    // shows that names are compared whole, so the field "sum" is not locked by it.
    const struct {
        std::string reference, codes;
    } cases[] = { { "", "partly" }, { author(1), "2" }, { author(2), "0" }, { author(3), "0" },
        { lock("sum"), "2" }, { lock("su"), "partly" }, { author(2) + lock("sum"), "2" } };
    for (const auto &each : cases) {
        const std::string file = signedPdf(testFolder() + "/openssl", "-md sha256",
            "adbe.pkcs7.detached/Reference[" + each.reference + "]", time(nullptr), field + ">>");
        // Some programs round the place, and leave it to others to draw the value.
        const std::string root = replaced(pdfObject(file, 1), "/SigFlags", "/NeedAppearances true/SigFlags"),
                          value = replaced(field, "9 60", "9.004 60") + "/V(12)>>";
        Signed document(writeFile("filled.pdf", revisedPdf(file, { { 1, root }, { 6, value } })));
        EXPECT_EQ(document.verify(provider), each.codes) << each.reference;
        const char *verdict = kwpw_sign_get_verdict(document, kwpw_get_sign_list(document));
        // The remark about the filled form belongs to each verdict except the one that calls the
        // document changed. A null verdict counts as having no remark.
        EXPECT_EQ(verdict && strstr(verdict, filled.c_str()), each.codes != "2") << each.reference;
        // Changes the lower edge from 60 to 6, which is no matter of rounding. A field that has
        // moved is wrong under each of the rules, even where filling in is allowed.
        Signed moved(
            writeFile("moved.pdf", revisedPdf(file, { { 6, replaced(field, "9 60", "9 6") + ">>" } })));
        EXPECT_EQ(moved.verify(provider), "2") << each.reference;
    }
    // What the author shows, and what his form calculates.
    for (const std::string calculates : { "", "/AA<</C<</S/JavaScript/JS(a)>>>>" }) {
        // /Ff 1 makes the field read-only, so nobody can have typed the new value. It is accepted
        // only if the field has a script that calculates it. A new background isn't a calculated
        // value and stays in doubt with the script too.
        const std::string fixed = field + "/Ff 1" + calculates,
                          file = signedPdf(testFolder() + "/openssl", "-md sha256",
                              "adbe.pkcs7.detached/Reference[" + author(2) + "]", time(nullptr),
                              fixed + ">>");
        Signed document(writeFile("fixed.pdf", revisedPdf(file, { { 6, fixed + "/V(12)>>" } })));
        EXPECT_EQ(document.verify(provider), calculates.empty() ? "partly" : "0");
        Signed coloured(
            writeFile("coloured.pdf", revisedPdf(file, { { 6, fixed + "/V(12)/MK<</BG[0]>>>>" } })));
        EXPECT_EQ(coloured.verify(provider), "partly");
    }
}

// The bytes of the value are the only ones that are not signed. A stream whose length is wrong ends with its
// last word here, but where it claims other objects, some programs go on to read these.
TEST(SignatureValue, NothingElseIsReadFromItsPlace)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    openssl("version >/dev/null", "log");
    // The stream has nine bytes before its last line end, so 9 is right, 3 too short and the
    // others too long. Before the signature a length that reaches far beyond the stream causes
    // doubt, while at the end of the file the same claim does not.
    const struct {
        std::string length;
        place_of_annot at;
        const char *codes;
    } cases[] = { { "9", BEFORE_SIGNATURE, "0" }, { "3", BEFORE_SIGNATURE, "0" },
        { "999", BEFORE_SIGNATURE, "partly" }, { "99999", BEFORE_SIGNATURE, "partly" }, { "12", AT_END, "0" },
        { "150", AT_END, "0" }, { "99999", AT_END, "0" } };
    for (const auto &each : cases) {
        Signed document(writeFile("gap.pdf",
            signedPdf(testFolder() + "/openssl", "-md sha256", "adbe.pkcs7.detached", time(nullptr),
                "<</Subtype/Image/Length " + each.length + ">>stream\n123456789\nendstream", each.at)));
        EXPECT_EQ(document.verify(provider), each.codes) << each.length << each.at;
    }
}

TEST(SignatureValue, NothingGoesOnInWhatIsAppended)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    openssl("version >/dev/null", "log");
    const std::string folder = testFolder() + "/openssl";
    // In the second round the signed part ends with a bare 9, and what is appended begins with 0
    // endobj, so a reader sees the number 90 where only 9 was signed. In the first round the
    // object is closed within the signed part and nothing can continue it.
    for (const bool open : { false, true }) {
        const std::string file = signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr),
                              open ? "9" : "9 endobj\n", LEFT_OPEN),
                          rest = open ? "0 endobj\n" : "";
        Signed document(writeFile("longer.pdf", revisedPdf(file + rest, { { 90, "<<>>" } })));
        EXPECT_EQ(document.verify(provider), open ? "partly" : "0");
    }
}

// Everybody gets one for whatever he sends. Its maker has not seen the page.
TEST(SignatureValue, ATimestampAnswersForNoPicture)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    openssl("version >/dev/null", "log");
    const std::string folder = testFolder() + "/openssl",
                      file = signedPdf(folder, "-md sha256", "adbe.pkcs7.detached", time(nullptr)),
                      look = pdfStream("/Subtype/Form/BBox[0 0 9 9]", "1 0 0 rg 0 0 9 9 re f");
    // The same field is invisible with an empty rectangle and visible with 30 by 30 units. As the
    // picture is identical, the place alone decides whether the first signature falls into doubt.
    // The timestamp itself is good both times.
    const std::pair<const char *, const char *> cases[] = { { "0 0 0 0", "0 0" },
        { "60 60 90 90", "partly 0" } };
    for (const auto &[place, codes] : cases) {
        // The field of the timestamp has an appearance that paints a red square, and /P ties it to
        // the page.
        const std::string field = std::string(
                                      "<</Type/Annot/Subtype/Widget/FT/Sig/T(b)/F 4/P 3 0 R/V 91 0 R/Rect[")
            + place + "]/AP<</N 92 0 R>>>>";
        // The field must be listed both in the form and on the page, so objects 1 and 3 get new
        // versions. The command at the end stamps the file ranges and leaves the token in the file
        // value.
        const std::string stamped = signPdf(
            revisedPdf(file,
                { { 1, replaced(pdfObject(file, 1), "4 0 R", "4 0 R 90 0 R") },
                    { 3, replaced(pdfObject(file, 3), "4 0 R", "4 0 R 90 0 R") }, { 90, field },
                    { 91, unsignedValue("ETSI.RFC3161") + ">>" }, { 92, look } }),
            folder,
            "openssl ts -query -data ranges -sha256 -cert -out query 2>>log && openssl " + reply
                + " -token_out 2>>log && cp reply value");
        EXPECT_EQ(Signed(writeFile("stamped.pdf", stamped)).verify(provider), codes) << place;
    }
}

// The provider knows the highest authority; the signature brings the one that has certified the signer.
TEST(SignatureValue, AuthoritiesInBetweenComeAlong)
{
    static std::string root;
    openssl("version >/dev/null", "log");
    const std::string folder = testFolder() + "/chain", log = " 2>>log";
    std::filesystem::create_directory(folder);
    // A failed ASSERT leaves only this lambda, which is possible because it returns nothing. The
    // test itself goes on with the next command.
    const auto run = [&](const std::string &command) {
        ASSERT_EQ(system(("cd " + folder + " && openssl " + command + log).c_str()), 0) << command;
    };
    run("req -x509 -newkey rsa:2048 -nodes -keyout root.key -out root.pem -subj /CN=Root");
    run("x509 -in root.pem -outform DER -out root.der");
    // Makes a key and a request and has the issuer sign it. The issuer's .pem and .key must exist
    // already, so the chain has to be built from the top. The extension decides whether the new
    // certificate may issue others itself.
    const auto certify = [&](const std::string &name, const std::string &issuer, const char *extension) {
        std::ofstream(folder + "/extension") << extension;
        run("req -newkey rsa:2048 -nodes -keyout " + name + ".key -out request -subj /CN=" + name);
        run("x509 -req -in request -CA " + issuer + ".pem -CAkey " + issuer + ".key -CAcreateserial -out "
            + name + ".pem -days 9 -extfile extension");
    };
    certify("between", "root", "basicConstraints=critical,CA:TRUE");
    certify("cert", "between", "basicConstraints=CA:FALSE");
    // signedPdf looks for the names key.pem and cert.pem. The certificate has the right name
    // already, the key doesn't.
    std::filesystem::rename(folder + "/cert.key", folder + "/key.pem");
    root = readFile(folder + "/root.der");

    TestProvider provider;
    // Knows those certificates alone that the root has issued directly. The signer's own comes
    // from the one in between and gets 409, so a good result requires the step from the signer to
    // its issuer.
    provider.table.OES_CheckCertStatus = [](const char *certificate, const char *) {
        std::vector<unsigned char> bytes;
        return base64_standard_decode(certificate, &bytes)
                && x509_is_issued_by({ bytes.data(), bytes.size() }, der_from(root))
            ? 0
            : 409;
    };
    provider.table.OES_GetErrMessage = [](unsigned long, unsigned char *text, int *length) {
        const std::string words = "12051_unknown";
        *length = int(words.size());
        if (text)
            memcpy(text, words.data(), words.size());
        return 0;
    };
    // -certfile adds the certificate in between to the message. Without it nothing leads from the
    // signer to the root, and the signer is unknown rather than wrong.
    for (const bool complete : { true, false }) {
        Signed document(writeFile("chained.pdf",
            signedPdf(folder, complete ? "-md sha256 -certfile between.pem" : "-md sha256",
                "adbe.pkcs7.detached", time(nullptr))));
        EXPECT_EQ(document.verify(provider), complete ? "0" : std::to_string(KWPW_UNKNOWN_SIGNER));
    }
}

// Providers say by a number whether something speaks against a seal, or they only don't know its maker.
TEST(SignatureValue, AnUnknownMakerIsDoubtfulAndAFalseOneWrong)
{
    static std::string words;
    const std::string unknown = std::to_string(KWPW_UNKNOWN_SIGNER);
    TestProvider provider;
    // Signs a new document of the wanted kind and returns the saved file. It needs a provider that
    // still accepts its seals, which is why the callers put the original function back first and
    // call refuse() afterwards.
    const auto sign = [&](const std::string &kind) {
        const PdfFile pdf({ "1 1 1 rg" }, 210, 297);
        Signed document(kind == "ofd" ? threePages().file() : pdf.name);
        EXPECT_EQ(document.sign(provider), KWPW_OK);
        return document.save("stranger." + kind);
    };
    const auto refuse = [&] {
        // A lambda with auto... converts to a function pointer with any parameters, so the long
        // list of this function needn't be repeated.
        provider.table.OES_Verify = [](auto...) { return 771; };
        provider.table.OES_GetErrMessage = [](unsigned long, unsigned char *text, int *length) {
            *length = int(words.size());
            if (text)
                memcpy(text, words.data(), words.size());
            return 0;
        };
    };
    // The number before the underscore decides: one makes the maker unknown, another leaves doubt,
    // and the third passes on the words as the answer. Words without a number count as a refusal
    // too.
    const struct {
        const char *words;
        std::string answer;
    } cases[] = { { "12051_no such maker", unknown }, { "12053_nobody was asked", "partly" },
        { "12052_revoked", "revoked" }, { "revoked", "revoked" } };
    const auto verify = provider.table.OES_Verify;
    for (const std::string kind : { "ofd", "pdf" }) {
        provider.table.OES_Verify = verify;
        Signed document(sign(kind));
        refuse();
        for (const auto &each : cases) {
            words = each.words;
            EXPECT_EQ(document.verify(provider), each.answer) << kind << each.words;
            // If there is no underscore, find returns npos, and adding 1 gives 0, so the words are
            // expected whole.
            EXPECT_EQ(kwpw_sign_get_verdict(document, kwpw_get_sign_list(document)),
                words.substr(words.find('_') + 1))
                << kind;
        }
    }
    // Nor does it speak against a seal that its provider checks none.
    const auto verifyPlain = provider.table.OESV4_Verify;
    for (const std::string kind : { "ofd", "pdf" }) {
        provider.table.OES_Verify = verify;
        Signed document(sign(kind));
        // With neither function for checking seals the provider can say nothing, and the answer is
        // that it isn't supported, not that the seal is wrong.
        provider.table.OES_Verify = nullptr;
        provider.table.OESV4_Verify = nullptr;
        EXPECT_EQ(document.verify(provider), std::to_string(SES_UNSUPPORTED)) << kind;
        provider.table.OESV4_Verify = verifyPlain;
    }
    // Nobody vouches for a maker whose certificate had run out.
    provider.table.OES_Verify = verify;
    // The maker's certificate has ended before now, and the seal has to be made again with it. The
    // provider then calls the maker unknown as in the first case, but the expired certificate is
    // the graver finding and must be the answer.
    provider.maker = newIdentity("old", &provider.authority, -20, -8);
    provider.seal = TestSeal().bytes(provider.maker, provider.signer);
    Signed document(sign("ofd"));
    refuse();
    words = cases[0].words;
    EXPECT_EQ(document.verify(provider), std::to_string(SES_EXPIRED));
}

// The provider is told the file's digest alone, and in a way that is not that of the signature.
TEST(SignatureValue, PlainSignaturesOfOthersSignTheFileItself)
{
    TestProvider provider;
    provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    Signed document(threePages().file());
    // Signs with a certificate and without a seal, which gives a package whose SignedValue.dat can
    // be replaced by a message from openssl.
    ASSERT_EQ(kwpw_sign_certificate(document, provider, "1", 1), KWPW_OK);
    PackageParts parts = partsOf(document.save());
    const std::string folder = place, file = partOf(parts, folder + "Signature.xml");
    // The first message signs Signature.xml with one more space, so it doesn't fit the file in the
    // package. The second signs the exact bytes. The right one has to come last, because the check
    // at the end uses the package that the last round has written.
    const struct {
        std::string data, answer;
    } cases[] = { { file + " ", "code 311" }, { file, "0" } };
    for (const auto &each : cases) {
        openssl("version >/dev/null", "data");
        std::ofstream(testFolder() + "/openssl/plain") << each.data;
        partOf(parts, folder + "SignedValue.dat") = openssl(
            "cms -sign -md sha256 -in plain -binary -signer cert.pem -inkey key.pem -outform DER -out out",
            "out");
        EXPECT_EQ(Signed(writeFile("plain.ofd", zipOf(parts))).verify(provider), each.answer);
    }
    // Whose data it is says nothing of a certificate that the provider refuses.
    provider.table.OES_GetErrMessage = [](unsigned long, unsigned char *text, int *length) {
        const char words[] = "12052_revoked";
        *length = sizeof words - 1;
        if (text)
            memcpy(text, words, sizeof words - 1);
        return 0;
    };
    // The package is the good one from the last round, and only the provider's words have changed
    // since. They now tell of a revocation, and this counts although the signature fits the file.
    EXPECT_EQ(Signed(testFolder() + "/plain.ofd").verify(provider), "revoked");
}
