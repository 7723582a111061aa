// The commands that need a seal provider.
#include "engine/table/oes_entries.h"
#include "tests/driver/driver.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <future>
#include <iostream>
#include <map>
#include <memory>
#include <sstream>

// Expands to two arguments, pointer and length, so one BYTES(id) fills two parameters. The text is
// evaluated twice and must outlive the call.
#define BYTES(text) reinterpret_cast<const unsigned char *>((text).data()), int((text).size())

// The provider's entry table. The library stays loaded: it may hold threads.
class Provider {
public:
    // Fills the table by symbol name and then opens the session, because the session call is
    // itself a table entry.
    Provider()
    {
        const char *home = getenv("OESV2_HOME");
        // Starting from the executable's own folder makes the default independent of the working
        // directory: /opt/t/bin/driver leads to /opt/t/bin/../plugins/seal/liboes.so.
        const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe").parent_path()
            / "../plugins/seal/liboes.so";
        const std::string path = home ? std::string(home) + "/liboes.so" : own.string();
        void *library = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
        if (!library)
            fail(dlerror());
// Every OES_ENTRY line of the .def file becomes one assignment here, with the name serving as both
// field and symbol. dlsym gives null for a symbol the library lacks, which is why entries are
// tested before optional use.
#define OES_ENTRY(type, name, args) table.name = reinterpret_cast<type(*) args>(dlsym(library, #name));
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
        // The table points into this very object. A copied or moved Provider would still point at
        // the params of the old one, so keep it in place or behind a pointer.
        table.params = &params;
        if (table.OESV4_OpenSession)
            table.OESV4_OpenSession(&table.session);
    }
    operator const ofd_sign_interface *() const { return &table; }

    // Zero is success. Any other code ends in fail with the provider's own message if it gives
    // one; callers rely on not getting control back then.
    void check(int code, ExitCode otherwise = Failed) const
    {
        char text[1024] = "";
        // One byte less than the buffer is offered, so a message that fills it still ends in one
        // of the zeros set above.
        int length = sizeof text - 1;
        if (code && table.OES_GetErrMessage)
            table.OES_GetErrMessage(unsigned(code), reinterpret_cast<unsigned char *>(text), &length);
        if (code)
            fail(*text ? text : "the provider refused", otherwise);
    }
    // Prefers the entry that takes the identifier, falls back to the one that takes only the PIN,
    // and counts as successful if the provider has neither.
    void login(const std::string &id, const std::string &pin) const // for this seal or certificate
    {
        const int code = table.OES_LoginForSeal ? table.OES_LoginForSeal(BYTES(id), BYTES(pin))
            : table.OES_Login                   ? table.OES_Login(BYTES(pin))
                                                : 0;
        // The lists are fetched only after a refusal, to tell an identifier the provider does not
        // know (NoPlace) from a PIN it did not accept.
        check(code, code && !isListed(id) ? NoPlace : PinRefused);
    }
    std::string seal(const std::string &id) const
    {
        int length = 0;
        if (!table.OES_GetSeal)
            fail("the provider has no seals");
        // With a null buffer the first call only reports the size; the second one below fetches
        // the bytes.
        check(table.OES_GetSeal(BYTES(id), nullptr, &length));
        std::string seal(size_t(length) + 1, '\0');
        check(table.OES_GetSeal(BYTES(id), reinterpret_cast<unsigned char *>(seal.data()), &length));
        // The second call may report fewer bytes than the first, so its length decides. The result
        // is binary and can contain zeros: use size(), not strlen.
        seal.resize(size_t(length));
        return seal;
    }

    // Identifier 0 name 0 ...
    std::string sealList() const
    {
        if (!table.OES_GetSealList)
            fail("the provider has no seals");
        return listBy(table.OES_GetSealList);
    }
    // Compares whole fields by searching for the identifier between two zeros. The zero put in
    // front lets the first entry match too: in "0 A1 0 Stamp 0" the search finds A1, but not A.
    bool isListed(const std::string &id) const
    {
        std::string list = table.OES_GetSealList ? listBy(table.OES_GetSealList) : "";
        // Certificates are appended to the seals, so one search serves both kinds of login. The
        // lambda supplies the session that this entry wants in addition.
        if (table.OESV4_GetCertList)
            list += listBy([this](unsigned char *out, int *length) {
                return table.OESV4_GetCertList(table.session, out, length);
            });
        return ('\0' + list).find('\0' + id + '\0') != std::string::npos;
    }

    // Reached by the engine through table.params, so values set after construction, as sign does,
    // still count.
    oes_params params = {};
    ofd_sign_interface table = {};

private:
    // Get is either a table entry or a lambda around one; both must take a buffer and a length,
    // and return 0 on success.
    template <class Get> std::string listBy(const Get &get) const // the length first
    {
        int length = 0;
        check(get(nullptr, &length));
        std::string list(size_t(length) + 1, '\0');
        check(get(reinterpret_cast<unsigned char *>(list.data()), &length));
        list.resize(size_t(length));
        return list;
    }
};

namespace {

// Each value is a bit of its own, so that Option::ways can hold several of them.
enum Way { AtPoint = 1, AtText = 2, AcrossPages = 4, WithoutSeal = 8 };

// What stands behind the files.
const struct Option {
    const char *name;
    // The name alone does not identify a row: --at takes two numbers at a point but one across
    // pages, and the way chosen selects between them.
    int ways;    // of signing that know it
    int numbers; // behind it; -1: a text, 0: nothing
    // Both bounds are allowed values and apply to each number of the option separately. They are
    // not looked at for texts and flags.
    float least, most;
} options[] = {
    { "--seal", AtPoint | AtText | AcrossPages, -1, 0, 0 },
    { "--size", AtPoint | AtText | AcrossPages, 2, 1, 1000 },
    { "--closed", AtPoint | AtText | AcrossPages, 0, 0, 0 },
    { "--pages", AtPoint | AtText, -1, 0, 0 },
    { "--at", AtPoint, 2, 0, 100000 },
    { "--at", AcrossPages, 1, 0, 100000 },
    { "--keyword", AtText, -1, 0, 0 },
    { "--only-first", AtText, 0, 0, 0 },
    { "--cross", AcrossPages, 1, 0, 5 },
    { "--side", AcrossPages, 1, 0, 2 },
    { "--first", AcrossPages, 1, 0, 1 },
    { "--split", AcrossPages, 1, 0, 1000 },
    { "--ratios", AcrossPages, -1, 0, 0 },
    { "--certificate", WithoutSeal, -1, 0, 0 },
};

// What is unknown, missing or no number is refused: a seal in another place cannot be taken back.
class Options {
public:
    // Settles the way of signing from all the words first, since it decides which options are
    // known, then reads them in order, and last looks for missing ones.
    Options(Arguments::const_iterator at, Arguments::const_iterator end)
    {
        const auto named = [&](const char *name) { return std::find(at, end, name) != end; };
        // The first match wins, and the loser is refused later: with --cross and --keyword the way
        // is AcrossPages (4), the row of --keyword allows only AtText (2), and 4 & 2 is 0.
        way = named("--certificate") ? WithoutSeal
            : named("--cross")       ? AcrossPages
            : named("--keyword")     ? AtText
                                     : AtPoint;
        while (at != end) {
            const std::string name = *at++;
            const Option *option = std::find_if(std::begin(options), std::end(options),
                [&](const Option &each) { return name == each.name && (each.ways & way); });
            if (option == std::end(options))
                fail("unknown here: " + name, BadUsage);
            if (values.count(name) || (option->numbers && at == end))
                fail(name + (values.count(name) ? " stands there twice" : " needs a value"), BadUsage);
            // A flag is stored with an empty text, so has() must go by the key and not by the
            // value.
            values[name] = option->numbers ? *at++ : "";
            if (option->numbers > 0)
                readNumbers(*option);
        }
        // A seal is needed in every way but WithoutSeal; --pages and --at are needed only at a
        // point, as the other ways do without them or have a default.
        for (const char *name : { "--seal", "--pages", "--at" }) {
            if (way != WithoutSeal && !values.count(name) && (way == AtPoint || !strcmp(name, "--seal")))
                fail(std::string(name) + " is missing", BadUsage);
        }
    }
    bool has(const std::string &name) const { return values.count(name); }
    std::string text(const std::string &name) const { return has(name) ? values.at(name) : ""; }
    // The place needs no check as long as it is below the count in the option's row, because
    // readNumbers refuses any other count. Ask only for options that take numbers.
    float number(const std::string &name, float otherwise, size_t place = 0) const
    {
        return has(name) ? numbers.at(name)[place] : otherwise;
    }

    Way way;

private:
    // Reads numbers separated by commas: for "40,30" strtof stops at the comma, reading goes on at
    // the 3, and two numbers are found. An empty text yields none and fails at the count.
    void readNumbers(const Option &option)
    {
        const std::string &text = values[option.name];
        std::vector<float> &found = numbers[option.name];
        for (const char *at = text.c_str(); *at;) {
            char *end = nullptr;
            found.push_back(strtof(at, &end));
            // Refuses text that is no number, a stray character and a comma at the end. The lower
            // bound is tested with a negation because strtof accepts "nan", which fails every
            // comparison.
            if (end == at || (*end && (*end != ',' || !end[1])) || !(found.back() >= option.least)
                || found.back() > option.most)
                fail(std::string(option.name) + ": no such value: " + text, BadUsage);
            at = *end ? end + 1 : end;
        }
        if (int(found.size()) != option.numbers)
            fail(std::string(option.name) + " takes " + std::to_string(option.numbers) + " numbers, not "
                    + text,
                BadUsage);
    }

    std::map<std::string, std::string> values;
    std::map<std::string, std::vector<float>> numbers;
};

} // namespace

// The engine moves what lies off the page to its nearest edge.
static void checkPlace(const Document &doc, int page, float x, float y)
{
    // Strictly between 0 and 1 is a part of the page; 0 and 1 themselves count as pixels. So
    // 0.5,0.5 passes and 0.5,200 is refused, as is 0,0.5.
    const auto isPart = [](float value) { return value > 0 && value < 1; };
    if (isPart(x) != isPart(y))
        fail("--at takes two parts of the page, or two numbers of pixels", BadUsage);
    int box[4] = {};
    doc.check(ops->get_page_box(doc, page, 0, box));
    // Parts are below 1 and pass on any page of at least one pixel. Negative numbers were already
    // refused by the bounds in the options table.
    if (x > float(box[2]) || y > float(box[3]))
        fail("--at lies off the page", NoPlace);
}

// Needs a provider that is logged in, and hands the engine's result back unchecked for sign to
// judge.
static kwpw_result signWithSeal(const Document &doc, const Provider &provider, const Options &options)
{
    const std::string id = options.text("--seal"), seal = provider.seal(id), pages = options.text("--pages"),
                      keyword = options.text("--keyword"), ratios = options.text("--ratios");
    const float width = options.number("--size", 40), height = options.number("--size", 40, 1);
    const int sealLength = int(seal.size()), idLength = int(id.size());
    // Only the height matters here, so x is given as 1, which counts as pixels. Parts must skip
    // this check: 0.5 together with that 1 would be refused as a mixture.
    if (options.way == AcrossPages && options.number("--at", 0.5f) >= 1)
        checkPlace(doc, 1, 1, options.number("--at", 0.5f));
    // Numbers are kept as floats, and the casts drop any fraction. Without --ratios the engine
    // gets null, not an empty text.
    if (options.way == AcrossPages)
        return ops->sign_cross_page(doc, provider, seal.data(), sealLength, id.data(), idLength,
            options.number("--at", 0.5f), width, height, int(options.number("--side", 0)),
            int(options.number("--cross", 2)), options.number("--first", 0.5f),
            int(options.number("--split", 0)), ratios.empty() ? nullptr : ratios.c_str());
    if (options.way == AtText) {
        const kwpw_result result = ops->sign_keyword(doc, provider, seal.data(), sealLength, id.data(),
            idLength, width, height, keyword.c_str(), pages.c_str(), options.has("--only-first"));
        // Searched only after a failure, to name a missing keyword as the reason. If the document
        // does contain it, the engine's code goes back unchanged.
        if (result != KWPW_OK && !holds(doc, keyword))
            fail("the document does not say " + keyword, NoPlace);
        return result;
    }
    const float x = options.number("--at", 0), y = options.number("--at", 0, 1);
    // atoi reads just the leading number, so "3,5" is checked against page 3. A text that begins
    // with no digit gives 0, which is raised to page 1.
    checkPlace(doc, std::max(atoi(pages.c_str()), 1), x, y);
    // Digits alone mean one page; anything else goes to the engine as a text.
    if (pages.find_first_not_of("0123456789") == std::string::npos)
        return ops->sign_page(doc, provider, seal.data(), sealLength, id.data(), idLength, x, y, width,
            height, toNumber(pages));
    return ops->sign_pages(
        doc, provider, seal.data(), sealLength, id.data(), idLength, x, y, width, height, pages.c_str());
}

// Takes the source, the target and then options. All that can be refused without the provider is
// refused before it is loaded and the PIN is read, and saving comes last, so a refusal writes no
// target.
void sign(const Arguments &arguments)
{
    // Needs at least two arguments, or the start would lie past the end.
    const Options options(arguments.begin() + 2, arguments.end());
    const Document doc(arguments[0], &kwpw_ops::get_perm_signature);
    if (options.has("--pages"))
        checkPages(options.text("--pages"), ops->count_pages(doc));
    checkFolder(arguments[1]);
    if (ops->document_is_damaged(doc)) // nobody would know what else stood there
        fail(arguments[0] + ": the file is damaged", Unreadable);
    Provider provider;
    std::string pin;
    // An empty line is passed on as an empty PIN; only a missing line is refused.
    if (!std::getline(std::cin, pin))
        fail("no PIN on standard input", BadUsage);
    // getline removes just the line feed. The carriage return of a CR LF line would otherwise be
    // sent as part of the PIN.
    if (!pin.empty() && pin.back() == '\r')
        pin.pop_back();
    const std::string certificate = options.text("--certificate");
    provider.login(certificate.empty() ? options.text("--seal") : certificate, pin);
    provider.params.closed_seal = options.has("--closed");
    provider.params.sound_only = 1;
    const kwpw_result result = certificate.empty()
        ? signWithSeal(doc, provider, options)
        : ops->sign_certificate(doc, provider, certificate.data(), int(certificate.size()));
    if (result == KWPW_SEAL_UNSEEN) // nobody is asked here
        fail("the page would not show the whole seal there, which leaves it in doubt: nothing was done",
            NoPlace);
    doc.check(result);
    doc.saveAs(arguments[1]);
}

// Returns the worst state found. std::max relies on ExitCode ranking Done, Doubtful and Wrong in
// that order.
ExitCode verify(const Arguments &arguments)
{
    // A provider brings many libraries along: they are loaded while the document is opened.
    auto loading = std::async(std::launch::async, [] { return std::make_unique<const Provider>(); });
    const Document doc(arguments[0]);
    // Waits for the other thread, and rethrows here whatever exception the constructor threw
    // there.
    const std::unique_ptr<const Provider> loaded = loading.get();
    const Provider &provider = *loaded;
    static const std::map<ExitCode, const char *> words = { { Done, "good" }, { Doubtful, "doubtful" },
        { Wrong, "wrong" } };
    ExitCode worst = Done;
    Json list = Json::array();
    for (kwpw_sign *sign = ops->get_sign_list(doc); sign; sign = ops->sign_get_next(doc, sign)) {
        const kwpw_result code = ops->verify_signature(doc, provider, sign, 0);
        const ExitCode state = code == KWPW_OK ? Done : kwpw_is_doubt(code) ? Doubtful : Wrong;
        worst = std::max(worst, state);
        // This text belongs to the caller and is freed below, once the list holds its copy.
        char *text = code ? ops->error_message(doc, code) : nullptr;
        const char *signer = ops->sign_get_signer_name(doc, sign),
                   *verdict = ops->sign_get_verdict(doc, sign), *found = ops->sign_get_findings(doc, sign);
        // The index counts from 0, as the size is taken before the entry is added. Null names and
        // findings become empty texts, since no string can be made from null.
        list.push_back({ { "index", list.size() }, { "verdict", words.at(state) }, { "code", unsigned(code) },
            { "text",
                verdict && *verdict ? verdict
                    : text          ? text
                                    : "有效" },
            { "signer", signer ? signer : "" }, { "findings", found ? found : "" } });
        ops->free(text);
    }
    // Without this, a damaged document whose signatures could not be found would pass for an
    // unsigned one.
    if (list.empty() && ops->document_is_damaged(doc))
        fail(arguments[0] + ": the file is damaged", Unreadable);
    print(list);
    // One unlisted signature turns Done into Doubtful, while Wrong stays Wrong. This comes before
    // the test for an empty list, which would answer Unsigned.
    if (const int unlisted = ops->count_unlisted_signatures(doc); unlisted > 0) {
        fprintf(stderr, "%d signatures are not listed, and were not checked\n", unlisted);
        return std::max(worst, Doubtful);
    }
    return list.empty() ? Unsigned : worst;
}

void useSealJudge()
{
    // Static, so that the callback reaches it without a capture and the provider, loaded at the
    // first signature to be judged, serves the later ones too.
    static std::unique_ptr<const Provider> provider;
    ops->set_seal_judge([](kwpw_document *doc, kwpw_sign *sign) {
        if (!provider)
            provider = std::make_unique<const Provider>();
        ops->verify_signature(doc, *provider, sign, 0);
    });
}

void seals(const Arguments &)
{
    // The temporary Provider is gone after this statement, but the list is a string of its own,
    // with its zeros kept.
    std::istringstream list(Provider().sealList());
    Json found = Json::array();
    // Reads in pairs: "A1 0 Stamp 0" gives one entry. An empty identifier ends the list, and an
    // identifier with no name after it is dropped.
    for (std::string id, name; std::getline(list, id, '\0') && !id.empty() && std::getline(list, name, '\0');)
        found.push_back({ { "id", id }, { "name", name } });
    print(found);
}
