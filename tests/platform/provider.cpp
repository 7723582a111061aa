/*
 * Gives the platform tests two ways to the seal provider: a table of C entries taken straight from
 * the library, and the plug-in object that the host hands out. The table is filled on first use
 * and kept, and the helpers for seals, log-in, signing and verifying go through it. Those that
 * return bytes use ask(), which calls an entry once for the length and once for the data. Both
 * libraries are found through KW_INST, which must be set. OpenSSL is run as a separate program, as
 * a second opinion.
 */
#include "tests/platform/provider.h"

#include <dlfcn.h>

#include <QLibrary>
#include <QProcess>
#include <gtest/gtest.h>

#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"

const ofd_sign_interface &provider()
{
    static const ofd_sign_interface table = [] {
        ofd_sign_interface entries{};
        void *library = dlopen(
            (qgetenv("KW_INST") + "/plugins/seal/liboes.so").constData(), RTLD_NOW | RTLD_LOCAL);
        EXPECT_TRUE(library) << dlerror();
// Each row of the table definition becomes one lookup, with the entry's name used as the symbol's
// name too. A symbol that the library lacks leaves its entry null.
#define OES_ENTRY(type, name, args) entries.name = reinterpret_cast<type(*) args>(dlsym(library, #name));
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
        return entries;
    }();
    return table;
}

QByteArray sealOf(const QByteArray &id)
{
    return ask([&](unsigned char *out, int *length) { return provider().OES_GetSeal(IN(id), out, length); });
}

void logIn()
{
    const QByteArray pin = testPin;
    EXPECT_EQ(provider().OES_Login(IN(pin)), 0);
}

QByteArray signWith(
    const QByteArray &sealId, const QByteArray &digest, const QByteArray &property, const QByteArray &time)
{
    int code = 0;
    const QByteArray value = ask(
        [&](unsigned char *out, int *length) {
            return provider().OES_Sign(
                IN(sealId), IN(property), IN(digest), nullptr, 0, IN(time), out, length);
        },
        &code);
    EXPECT_EQ(code, 0);
    return value;
}

int verify(const QByteArray &seal, const QByteArray &digest, const QByteArray &signedValue)
{
    return provider().OES_Verify(
        IN(seal), nullptr, 0, IN(digest), nullptr, 0, nullptr, 0, IN(signedValue), 0);
}

QObject *oesPlugin(bool fresh)
{
    static QLibrary library(qEnvironmentVariable("KW_INST") + "/plugins/platform/libOESProvider.so");
    const auto call = [](const char *name) {
        const auto entry = reinterpret_cast<int (*)(PluginManager *)>(library.resolve(name));
        EXPECT_TRUE(entry && entry(getHost()) == 0) << qPrintable(library.errorString());
    };
    // Unloading first makes the LoadPlugin below start anew instead of meeting a plug-in that is
    // already loaded.
    if (fresh)
        call("UnloadPlugin");
    call("LoadPlugin");
    IPlugin *plugin = nullptr;
    getHost()->getPlugin("IOESProvider", &plugin);
    return plugin;
}

QByteArray openssl(const QByteArray &arguments, const QByteArray &input)
{
    QProcess process;
    // The arguments are split at each space, so no single argument, such as a path, may contain
    // one.
    process.start(QStringLiteral("openssl"), QString::fromUtf8(arguments).split(' '));
    process.write(input);
    process.closeWriteChannel();
    process.waitForFinished();
    const QByteArray output = process.readAllStandardOutput();
    return process.exitCode() == 0 ? output : "failed: " + output + process.readAllStandardError();
}
