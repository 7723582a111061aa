// A test that works on one document through the operation table.
#ifndef TESTS_ENGINE_TABLE_TEST_H
#define TESTS_ENGINE_TABLE_TEST_H

#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

class TableTest : public ::testing::Test {
protected:
    TableTest() { kwpw_load(&ops); }
    ~TableTest() override { ops->close_document(doc); }

    virtual void open(const std::string &name)
    {
        ops->close_document(doc);
        ASSERT_EQ(ops->open_document(name.c_str(), &doc, 0), KWPW_OK) << name;
    }
    // Goes on with what saving wrote.
    void reopen()
    {
        const std::string copy = testFolder() + "/reopened.ofd";
        ASSERT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
        open(copy);
    }
    // "rrggbb" of one pixel of the page, or "" when it cannot be drawn.
    std::string colour(kwpw_page *page, int x, int y)
    {
        kwpw_pixmap *pixmap = nullptr;
        if (ops->get_page_pixmap(page, &pixmap) != KWPW_OK)
            return "";
        const unsigned char *at = ops->pixmap_get_samples(pixmap)
            + (y * ops->pixmap_get_width(pixmap) + x) * 4;
        char text[8];
        snprintf(text, sizeof text, "%02x%02x%02x", at[2], at[1], at[0]);
        ops->drop_pixmap(doc, pixmap);
        return text;
    }

    kwpw_ops *ops = nullptr;
    kwpw_document *doc = nullptr;
};

#endif
