/*
 * Drives the step history and the snapshots of an open OFD document and checks that taking a
 * change back restores the page list, the text of a part and the resource lookup. Steps lie
 * between a begin and an end call and are walked with undo and redo, while ofd_change_as_one and
 * the snapshot calls put a whole group of edits back. The tests start from two blank pages, and
 * pageIds turns the page list into one string, so that two states can be compared as a whole.
 */
#include "engine/ofd/edit/history.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/save.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

namespace {

const ofd_box box = { 0, 0, 50, 50 };

PackageBuilder twoPages()
{
    PackageBuilder package;
    return package.page("").page("");
}

// Writes ID, @, number and a blank for each page, so the untouched package gives "100@1 200@2 ". A
// wrong order, a new ID and a stale number all show in one comparison.
std::string pageIds(ofd_document *doc)
{
    std::string ids;
    for (const fixpage *page : doc->pages)
        ids += std::to_string(page->id) + "@" + std::to_string(page->number) + " ";
    return ids;
}

} // namespace

TEST(History, UndoesAndRepeatsSteps)
{
    OpenPackage package(twoPages());
    fz_context *ctx = package.ctx;
    ofd_document *doc = package;
    EXPECT_EQ(ofd_history_undo(ctx, doc), HISTORY_NOTHING_DONE);
    EXPECT_EQ(ofd_history_set_limit(doc, 0), OFD_ERROR_ARGUMENT);
    // Two is just enough for the two steps recorded below, which are later undone in a row.
    EXPECT_EQ(ofd_history_set_limit(doc, 2), 0);
    // Held open across the insertion, the deletion and both undos, to be compared with the page
    // list afterwards.
    ofd_page *page = ofd_load_page(ctx, doc, 1);

    const std::string first = pageIds(doc);
    EXPECT_EQ(ofd_history_begin_step(ctx, doc), 0);
    EXPECT_EQ(ofd_history_end_step(ctx, doc), 0);
    EXPECT_EQ(ofd_history_get_count(doc), 0); // nothing happened
    ofd_history_begin_step(ctx, doc);
    EXPECT_EQ(ofd_insert_empty_page(ctx, doc, 1, box), 0);
    ofd_history_end_step(ctx, doc);
    const std::string second = pageIds(doc);
    ofd_history_begin_step(ctx, doc);
    EXPECT_EQ(ofd_delete_page(ctx, doc, 2), 0);
    ofd_history_end_step(ctx, doc);
    const std::string third = pageIds(doc);

    EXPECT_EQ(ofd_history_undo(ctx, doc), 0);
    EXPECT_EQ(pageIds(doc), second);
    EXPECT_EQ(ofd_history_undo(ctx, doc), 0);
    EXPECT_EQ(pageIds(doc), first);
    EXPECT_EQ(page->fix, doc->pages[1]); // an open page stays that page
    EXPECT_EQ(ofd_history_redo(ctx, doc), 0);
    EXPECT_EQ(ofd_history_redo(ctx, doc), 0);
    EXPECT_EQ(pageIds(doc), third);
    EXPECT_EQ(ofd_history_redo(ctx, doc), HISTORY_NOTHING_DONE);

    // Saving gives the document another archive; what it held before comes back all the same.
    const std::string saved = testFolder() + "/undone.ofd";
    EXPECT_EQ(ofd_save_document_as(ctx, doc, saved.c_str()), 0);
    EXPECT_EQ(ofd_history_undo(ctx, doc), 0);
    EXPECT_EQ(ofd_save_document_as(ctx, doc, (saved + "2").c_str()), 0);
    EXPECT_EQ(pageIds(doc), second);
    fz_drop_page(ctx, &page->super);
    // Loading each page of the second file proves that the parts brought back by undo were written
    // too, and not just the list of pages.
    ofd_document *again = reinterpret_cast<ofd_document *>(ofd_open_document(ctx, (saved + "2").c_str()));
    for (size_t i = 0; i < again->pages.size(); ++i) {
        ofd_page *read = ofd_load_page(ctx, again, int(i));
        EXPECT_TRUE(read);
        fz_drop_page(ctx, &read->super);
    }
    EXPECT_EQ(pageIds(again), second);
    fz_drop_document(ctx, &again->super);
}

TEST(History, PutsAPackageBackAfterAFailure)
{
    OpenPackage package(twoPages());
    fz_context *ctx = package.ctx;
    ofd_document *doc = package;
    const std::string before = textOf(ctx, ofd_read_entry_buffer(ctx, doc, "/Doc_0/Document.xml"));
    const auto change = [=](bool raises) {
        int code = 0;
        // fz_try works with setjmp and longjmp, so a local that is set inside it and read after it
        // needs fz_var to keep its value.
        fz_var(code);
        fz_try(ctx) code = ofd_change_as_one(ctx, doc, [=] {
            ofd_insert_empty_page(ctx, doc, 9, box);
            ofd_delete_page(ctx, doc, 1);
            if (raises)
                ofd_throw(ctx, OFD_ERROR_RESOURCE, "the document asks for too much");
            return int(OFD_ERROR_RESOURCE);
        });
        fz_catch(ctx) code = ofd_caught(ctx);
        return code;
    };
    // The first round fails by returning a code, the second by throwing. The second starts from
    // what the first left behind, so it would also notice anything put back by halves.
    for (const bool raises : { false, true }) {
        EXPECT_EQ(change(raises), OFD_ERROR_RESOURCE);
        EXPECT_EQ(pageIds(doc), "100@1 200@2 ");
        EXPECT_EQ(textOf(ctx, ofd_read_entry_buffer(ctx, doc, "/Doc_0/Document.xml")), before);
        EXPECT_FALSE(doc->recording);
    }
}

TEST(History, FindsNoResourceOfAChangeThatWasPutBack)
{
    OpenPackage package(twoPages());
    fz_context *ctx = package.ctx;
    ofd_document *doc = package;
    ofd_add_font_resource(ctx, doc, "Kept", false, false);
    ofd_snapshot *snapshot = ofd_begin_snapshot(ctx, doc);
    // Only this font is added after the snapshot, and the lookup must find it first, or its
    // absence at the end would prove nothing.
    const std::string id = std::to_string(ofd_add_font_resource(ctx, doc, "Gone", false, false));
    EXPECT_TRUE(ofd_find_res(ctx, doc, nullptr, "Fonts", id.c_str()).element);
    ofd_end_snapshot(ctx, doc, snapshot, true);
    EXPECT_FALSE(ofd_find_res(ctx, doc, nullptr, "Fonts", id.c_str()).element);
}
