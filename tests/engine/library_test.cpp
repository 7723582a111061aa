/*
 * Checks what the function table does besides editing: the version, log lines and error texts, the
 * note left by a crash, the drawings kept for pages and the ending of a drawing under way. The log
 * callback is set on the table and not on a document, so the first test puts the earlier one back.
 */
#include "engine/table/handles.h"
#include "tests/engine/package_builder.h"
#include "tests/engine/pdf_file.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdarg>
#include <sys/wait.h>
#include <thread>

namespace {

std::string lastLine;

// Keeps only the latest line, cut to 1023 characters if it is longer.
void keepLine(const char *format, ...)
{
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    lastLine = line;
}

// The text belongs to the caller, so it is copied and then given back through the table's own
// free.
std::string message(kwpw_ops *ops, kwpw_document *doc, kwpw_result code)
{
    char *text = ops->error_message(doc, code);
    const std::string result = text;
    ops->free(text);
    return result;
}

} // namespace

TEST(Library, TellsItsVersionAndWhatWentWrong)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    const kwpw_log_fn before = ops->get_log_callback();
    ops->set_log_callback(keepLine);
    // Before library_init there is no library to get and options are refused.
    EXPECT_EQ(ops->library_get(), nullptr);
    EXPECT_EQ(ops->library_set_option_a(2), KWPW_BAD_ARGUMENT);
    ops->library_init(0, 0);
    EXPECT_STREQ(ops->library_get()->version, "2.1.0.12_20231109");
    EXPECT_EQ(ops->library_set_option_a(2), KWPW_OK);

    kwpw_document *doc = nullptr;
    const PdfFile file({ "1 0 0 rg" }, 100, 100);
    EXPECT_EQ(ops->open_document("/no/such/file.ofd", &doc, 0), KWPW_OPEN_FAILED);
    EXPECT_NE(lastLine.find("/no/such/file.ofd"), std::string::npos) << lastLine;
    EXPECT_EQ(message(ops, nullptr, KWPW_NO_DOCUMENT), "文档不存在");
    ASSERT_EQ(ops->open_document(file.name.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(ops->load_page(doc, 5), nullptr);
    // The file has one page. The text is that of the failed load_page on this document, not a
    // general one for the code.
    EXPECT_EQ(message(ops, doc, KWPW_FAILED), "there is no page 5");
    ops->close_document(doc);

    EXPECT_EQ(ops->library_release(), KWPW_OK);
    EXPECT_EQ(ops->library_release(), KWPW_BAD_ARGUMENT);
    ops->set_log_callback(before);
}

TEST(Library, LeavesANoteWhenTheProcessCrashes)
{
    const std::string folder = testFolder() + "/crashes";
    // The crash happens in a child, so the test itself lives on. _exit is reached only if the
    // signal does not end the child, and its 0 then fails the check of the status.
    const pid_t child = fork();
    if (child == 0) {
        kwpw_ops *ops = nullptr;
        kwpw_load(&ops);
        ops->set_crash_dump_folder(folder.c_str());
        ops->library_init(0, 0);
        raise(SIGSEGV);
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_NE(status, 0); // a sanitizer turns the signal into an exit code
    std::string note;
    for (const auto &file : std::filesystem::directory_iterator(folder))
        note += readFile(file.path());
    EXPECT_EQ(note.find("signal 11\n"), 0u) << note;
    EXPECT_NE(note.find("test_engine"), std::string::npos) << note;
}

TEST(Library, KeepsTheDrawingsOfTheLastTenPages)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    const PdfFile file(std::vector<std::string>(12, "1 0 0 rg"), 50, 50);
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(file.name.c_str(), &doc, 0), KWPW_OK);
    std::vector<kwpw_page *> pages;
    const auto draw = [&](kwpw_page *page) {
        kwpw_pixmap *pixmap = nullptr;
        EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        ops->drop_pixmap(doc, pixmap);
    };
    for (int number = 1; number <= 12; ++number) {
        pages.push_back(ops->load_page(doc, number));
        draw(pages.back());
        // Drawing the first page again each time keeps it among the latest. Pages 2 and 3 are
        // pushed out by the 11th and 12th, which leaves the first and the nine from 4 to 12.
        draw(pages[0]);
    }
    EXPECT_TRUE(pages[0]->list); // it was on the screen all the time
    EXPECT_FALSE(pages[1]->list);
    EXPECT_EQ(
        std::count_if(pages.begin(), pages.end(), [](const kwpw_page *page) { return page->list; }), 10);
    ops->close_document(doc);
}

TEST(Library, EndsADrawingThatNobodyNeedsAnyMore)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    // So many rectangles make the drawing last long enough to be ended midway.
    std::string heavy;
    for (int i = 0; i < 30000; ++i)
        heavy += "0 0 99 99 re f ";
    const PdfFile file({ heavy }, 200, 200);
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(file.name.c_str(), &doc, 0), KWPW_OK);
    kwpw_page *page = ops->load_page(doc, 1);
    kwpw_pixmap *pixmap = nullptr;
    std::atomic<bool> ended{ false };
    std::thread drawing([&] {
        EXPECT_NE(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
        ended = true;
    });
    // Asked again and again, since a single request could come before the drawing has begun.
    while (!ended)
        ops->page_set_cookie(page, 1, 0, 0, 0, 0);
    drawing.join();
    EXPECT_EQ(pixmap, nullptr);
    // The request must not stick to the page: the next drawing runs to its end.
    EXPECT_EQ(ops->get_page_pixmap(page, &pixmap), KWPW_OK);
    ops->drop_pixmap(doc, pixmap);
    ops->close_document(doc);
}
