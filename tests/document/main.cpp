#include <QApplication>
#include <gtest/gtest.h>

#include "document/IKWDocManager.h"

int main(int argc, char **argv)
{
    testing::InitGoogleTest(&argc, argv);
    QApplication app(argc, argv);
    const int result = RUN_ALL_TESTS();
    KW_DestroyDocInstane(nullptr);
    return result;
}
