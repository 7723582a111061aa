/*
 * Makes the QApplication, which widgets need first, then runs the Google Tests.
 */
#include <QApplication>

#include <gtest/gtest.h>

#include "ui/widgets/Composed.h"

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    watchComposing();
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
