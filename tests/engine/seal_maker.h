// Makes certificates, seals and signed values from nothing but OpenSSL, and a seal provider that uses them.
#ifndef TESTS_ENGINE_SEAL_MAKER_H
#define TESTS_ENGINE_SEAL_MAKER_H

#include "engine/table/oes_entries.h"

#include <ctime>
#include <memory>
#include <openssl/evp.h>
#include <string>

struct TestIdentity {
    std::shared_ptr<EVP_PKEY> key;
    std::string certificate; // DER
};

// An SM2 certificate, certified by the issuer or by itself. Times are days from now.
TestIdentity newIdentity(
    const std::string &name, const TestIdentity *issuer = nullptr, int fromDay = -10, int toDay = 10);
std::string sm2Sign(const TestIdentity &identity, const std::string &message); // DER
std::string derElement(int tag, const std::string &content);

struct TestSeal {
    int version = 4; // or from 1
    std::string method = "1.2.156.10197.1.501";
    int fromDay = -5, toDay = 5;
    std::string picture; // PNG
    std::string pictureType = "png";
    int textTag = 0x16; // IA5String
    std::string bytes(const TestIdentity &maker, const TestIdentity &signer) const;
};

std::string signedValue(int version, const std::string &seal, const TestIdentity &signer,
    const std::string &digest, const std::string &property, time_t when = time(nullptr),
    const std::string &method = "1.2.156.10197.1.501",
    const std::string &time = ""); // the element in another form
// A message in the form of GB/T 35275 that holds the digest; or its attributes state one, and it holds what
// is put beside them.
std::string plainSignature(const TestIdentity &signer, const std::string &digest,
    const std::string &stated = "", const std::string &beside = "");

// A PNG of 8 by 8 pixels. Each test program that makes seals draws it with what it links.
std::string squarePicture(int red, int green, int blue);

// One signer with one seal, as a provider for the engine. Only one of them is in use at a time in a thread.
class TestProvider {
public:
    explicit TestProvider(int version = 4);
    ~TestProvider();
    TestProvider(const TestProvider &) = delete;
    TestProvider &operator=(const TestProvider &) = delete;
    operator const ofd_sign_interface *() const { return &table; }

    TestIdentity authority, maker, signer;
    std::string seal;
    int version;
    int failure = 0;      // what signing and cancelling answer
    time_t when = 0;      // signing time; 0: now
    std::string property; // that the last signing was told
    oes_params params = {};
    ofd_sign_interface table = {};
};

#endif
