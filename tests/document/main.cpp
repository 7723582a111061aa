/*
 * Runs the tests, or, given -open-protected and two further arguments, calls openProtected
 * instead, and hands the result back as the exit code.
 */
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <QGuiApplication>
#include <gtest/gtest.h>

#include "document/IKWDocManager.h"

int openProtected(const QString &path, const QString &picture);

int main(int argc, char **argv)
{
    testing::InitGoogleTest(&argc, argv);
    QGuiApplication app(argc, argv);
    // Asked after QGuiApplication, which on Unix takes the locale over from the environment.
    if (getenv("LOCPATH") && *localeconv()->decimal_point != ',') {
        puts("the locale with a decimal comma is missing");
        return 1;
    }
    const int result = argc == 4 && strcmp(argv[1], "-open-protected") == 0
        ? openProtected(QString::fromLocal8Bit(argv[2]), QString::fromLocal8Bit(argv[3]))
        : RUN_ALL_TESTS();
    KW_DestroyDocInstane(nullptr);
    return result;
}
