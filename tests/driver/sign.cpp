// The commands that need a seal provider.
#include "engine/table/oes_entries.h"
#include "tests/driver/driver.h"

#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <future>
#include <iostream>
#include <memory>
#include <sstream>

#define BYTES(text) reinterpret_cast<const unsigned char *>((text).data()), int((text).size())

// The provider's entry table. The library stays loaded: it may hold threads.
class Provider {
public:
    Provider()
    {
        const char *home = getenv("OESV2_HOME");
        const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe").parent_path()
            / "../plugins/seal/liboes.so";
        const std::string path = home ? std::string(home) + "/liboes.so" : own.string();
        void *library = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
        if (!library)
            fail(dlerror());
#define OES_ENTRY(type, name, args) table.name = reinterpret_cast<type(*) args>(dlsym(library, #name));
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
        table.params = &params;
        if (table.OESV4_OpenSession)
            table.OESV4_OpenSession(&table.session);
    }
    operator const ofd_sign_interface *() const { return &table; }

    void check(int code) const
    {
        char text[1024] = "";
        int length = sizeof text - 1;
        if (code && table.OES_GetErrMessage)
            table.OES_GetErrMessage(unsigned(code), reinterpret_cast<unsigned char *>(text), &length);
        if (code)
            fail(*text ? text : "the provider refused");
    }
    void login(const std::string &id, const std::string &pin) const // for this seal or certificate
    {
        if (table.OES_LoginForSeal)
            check(table.OES_LoginForSeal(BYTES(id), BYTES(pin)));
        else if (table.OES_Login)
            check(table.OES_Login(BYTES(pin)));
    }
    std::string seal(const std::string &id) const
    {
        int length = 0;
        if (!table.OES_GetSeal)
            fail("the provider has no seals");
        check(table.OES_GetSeal(BYTES(id), nullptr, &length));
        std::string seal(size_t(length) + 1, '\0');
        check(table.OES_GetSeal(BYTES(id), reinterpret_cast<unsigned char *>(seal.data()), &length));
        seal.resize(size_t(length));
        return seal;
    }

    // Identifier 0 name 0 ...
    std::string sealList() const
    {
        int length = 0;
        if (!table.OES_GetSealList)
            fail("the provider has no seals");
        check(table.OES_GetSealList(nullptr, &length));
        std::string list(size_t(length) + 1, '\0');
        check(table.OES_GetSealList(reinterpret_cast<unsigned char *>(list.data()), &length));
        list.resize(size_t(length));
        return list;
    }

    oes_params params = {};
    ofd_sign_interface table = {};
};

// "--name value" pairs behind the files; "" for what is not there.
class Options {
public:
    explicit Options(const Arguments &arguments)
        : arguments(arguments)
    {
    }
    bool has(const std::string &name) const
    {
        return std::find(arguments.begin(), arguments.end(), name) != arguments.end();
    }
    std::string text(const std::string &name) const
    {
        const auto found = std::find(arguments.begin(), arguments.end(), name);
        return found == arguments.end() || found + 1 == arguments.end() ? "" : *(found + 1);
    }
    float number(const std::string &name, float otherwise, int place = 0) const // in "1.5,2"
    {
        std::string value = text(name);
        for (; place > 0; --place)
            value.erase(0, value.find(',') == std::string::npos ? value.size() : value.find(',') + 1);
        return value.empty() ? otherwise : strtof(value.c_str(), nullptr);
    }

private:
    const Arguments &arguments;
};

static kwpw_result signWithSeal(const Document &doc, const Provider &provider, const Options &options)
{
    const std::string id = options.text("--seal"), seal = provider.seal(id), pages = options.text("--pages"),
                      keyword = options.text("--keyword"), ratios = options.text("--ratios");
    const float width = options.number("--size", 40), height = options.number("--size", 40, 1);
    const int sealLength = int(seal.size()), idLength = int(id.size());
    if (options.has("--cross"))
        return ops->sign_cross_page(doc, provider, seal.data(), sealLength, id.data(), idLength,
            options.number("--at", 0.5f), width, height, int(options.number("--side", 0)),
            int(options.number("--cross", 2)), options.number("--first", 0.5f),
            int(options.number("--split", 0)), ratios.empty() ? nullptr : ratios.c_str());
    if (options.has("--keyword"))
        return ops->sign_keyword(doc, provider, seal.data(), sealLength, id.data(), idLength, width, height,
            keyword.c_str(), pages.c_str(), options.has("--only-first"));
    const float x = options.number("--at", 0.5f), y = options.number("--at", 0.5f, 1);
    if (!pages.empty() && pages.find_first_not_of("0123456789") == std::string::npos)
        return ops->sign_page(doc, provider, seal.data(), sealLength, id.data(), idLength, x, y, width,
            height, toNumber(pages));
    return ops->sign_pages(
        doc, provider, seal.data(), sealLength, id.data(), idLength, x, y, width, height, pages.c_str());
}

void sign(const Arguments &arguments)
{
    const Options options(arguments);
    const Document doc(arguments[0], &kwpw_ops::get_perm_signature);
    Provider provider;
    std::string pin;
    std::getline(std::cin, pin);
    const std::string certificate = options.text("--certificate");
    provider.login(certificate.empty() ? options.text("--seal") : certificate, pin);
    provider.params.closed_seal = options.has("--closed");
    doc.check(certificate.empty()
            ? signWithSeal(doc, provider, options)
            : ops->sign_certificate(doc, provider, certificate.data(), int(certificate.size())));
    doc.check(ops->save_document_as(doc, arguments[1].c_str()));
}

void verify(const Arguments &arguments)
{
    // A provider brings many libraries along: they are loaded while the document is opened.
    auto loading = std::async(std::launch::async, [] { return std::make_unique<const Provider>(); });
    const Document doc(arguments[0]);
    const std::unique_ptr<const Provider> loaded = loading.get();
    const Provider &provider = *loaded;
    Json list = Json::array();
    for (kwpw_sign *sign = ops->get_sign_list(doc); sign; sign = ops->sign_get_next(doc, sign)) {
        const kwpw_result code = ops->verify_signature(doc, provider, sign, 0);
        char *text = code ? ops->error_message(doc, code) : nullptr;
        const char *signer = ops->sign_get_signer_name(doc, sign),
                   *verdict = ops->sign_get_verdict(doc, sign), *found = ops->sign_get_findings(doc, sign);
        list.push_back({ { "index", list.size() }, { "code", unsigned(code) },
            { "text",
                verdict && *verdict ? verdict
                    : text          ? text
                                    : "有效" },
            { "signer", signer ? signer : "" }, { "findings", found ? found : "" } });
        ops->free(text);
    }
    print(list);
}

void useSealJudge()
{
    static std::unique_ptr<const Provider> provider;
    ops->set_seal_judge([](kwpw_document *doc, kwpw_sign *sign) {
        if (!provider)
            provider = std::make_unique<const Provider>();
        ops->verify_signature(doc, *provider, sign, 0);
    });
}

void seals(const Arguments &)
{
    std::istringstream list(Provider().sealList());
    Json found = Json::array();
    for (std::string id, name; std::getline(list, id, '\0') && !id.empty() && std::getline(list, name, '\0');)
        found.push_back({ { "id", id }, { "name", name } });
    print(found);
}
