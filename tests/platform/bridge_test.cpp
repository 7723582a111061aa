/*
 * Runs bridge.py in a Python process of its own, with KW_INST as its argument, and passes when the
 * script ends with 0 within two minutes. In a build with the address sanitizer the child's
 * environment is first changed so that the sanitizer's library is preloaded.
 */
#include <gtest/gtest.h>

#include <QProcess>

#ifdef __SANITIZE_ADDRESS__
#include <dlfcn.h>
extern "C" void __asan_init();

// The sanitizer must be there before the program whose libraries need it.
static void preloadSanitizer(QProcessEnvironment *environment)
{
    Dl_info sanitizer;
    // The address of one of its functions tells which file the sanitizer was loaded from.
    dladdr(reinterpret_cast<void *>(&__asan_init), &sanitizer);
    environment->insert("LD_PRELOAD", QString::fromUtf8(sanitizer.dli_fname) + ":libstdc++.so.6");
    environment->insert("ASAN_OPTIONS", "detect_leaks=0"); // Python's
}
#else
static void preloadSanitizer(QProcessEnvironment *) { }
#endif

TEST(PlatformBridge, servesAForeignCaller)
{
    QProcess python;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    preloadSanitizer(&environment);
    python.setProcessEnvironment(environment);
    python.setProcessChannelMode(QProcess::MergedChannels);
    python.start("python3",
        { qEnvironmentVariable("KW_SOURCE") + "/tests/platform/bridge.py", qEnvironmentVariable("KW_INST") });
    ASSERT_TRUE(python.waitForFinished(120000));
    EXPECT_EQ(python.exitCode(), 0) << python.readAll().constData();
}
