// Text, search and selection.
#include <gtest/gtest.h>

#include "document/IKWDocTextManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// Checks reading, searching and selecting text through the text manager, with every test run once
// on a PDF and once on an OFD built from the same lines. open() writes the generated file, opens
// it and fetches the text manager, so a test has to call it before anything else; TearDown()
// closes the document again. textOf() and place() turn the structures that come back into short
// strings that can be compared.
static std::string textOf(const stTextChars &characters)
{
    QString text;
    // Code 13 is shown as '|', so breaks stay visible in an expected string.
    for (const stTextChar &character : characters)
        text += character.code == 13 ? QLatin1Char('|') : QChar(character.code);
    return text.toStdString();
}

class Text : public testing::TestWithParam<const char *> {
protected:
    void open(const QStringList &pages)
    {
        const bool pdf = QLatin1String(GetParam()) == QLatin1String("pdf");
        // The parameter serves twice, as the file's suffix and as the choice of builder, so the
        // two runs write text.pdf and text.ofd.
        document = docManager()->open(
            writeTestFile(QStringLiteral("text.") + GetParam(), (pdf ? pdfOf : ofdOf)(pages)), nullptr);
        ASSERT_TRUE(document);
        text = document->textManager();
    }
    void TearDown() override { docManager()->close(document); }

    // "page:first character's place in the page", empty at the end.
    std::string search(const char *what, int page, bool backward = false)
    {
        return place(text->searchStart(what, page, false, false, backward));
    }
    // The rounded top tells hits on different lines of a page apart. Two hits on one line could
    // look alike, so the pages searched below have at most one to a line.
    static std::string place(const stTextChars &hit)
    {
        return hit.isEmpty()
            ? std::string()
            : std::to_string(hit.first().page) + ":" + std::to_string(qRound(hit.first().rect.top()));
    }

    IKWDocument *document = nullptr;
    IKWDocTextManager *text = nullptr;
};
INSTANTIATE_TEST_SUITE_P(, Text, testing::Values("pdf", "ofd"), [](const auto &kind) { return kind.param; });

TEST_P(Text, StandsWhereThePageShowsIt)
{
    open({ "abc\ndef", "", "ghi" });
    const stTextChars page = text->getText(1);
    EXPECT_EQ(textOf(page), "abcdef");
    for (const stTextChar &character : page) {
        // Something is drawn in the box of every character.
        const QImage image = document->getPageImage(1, character.rect);
        int dark = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                dark += qGray(image.pixel(x, y)) < 128;
        EXPECT_GT(dark, 3) << char(character.code);
    }
    // Characters 0 to 2 are the line "abc" and 3 is the "d" of the next, which is a text object of
    // its own.
    EXPECT_EQ(page[0].objectId, page[2].objectId);
    EXPECT_NE(page[2].objectId, page[3].objectId);
    EXPECT_EQ(textOf(text->getAllText()), "abcdef||ghi");
    EXPECT_TRUE(text->getText(4).isEmpty());
    // Three characters backward from the "b" give just "ab", since there are no more on that side,
    // and still in reading order.
    EXPECT_EQ(textOf(text->getText(1, page[1].rect.center().toPoint(), 3, true)), "ab");
    EXPECT_EQ(textOf(text->getText(1, page[1].rect.center().toPoint(), 2, false)), "bc");
    EXPECT_TRUE(text->getText(1, QPoint(700, 1000), 2, false).isEmpty());
}

TEST_P(Text, TheSameSearchStepsOnFromPageToPage)
{
    open({ "seal one\nseal two\nthe seal", "nothing", "a Seal\nsealed" });
    std::vector<std::string> hits;
    // The same call steps on by one hit. The limit of nine ends the loop should the search go
    // round in circles.
    for (std::string hit; !(hit = search("seal", 1)).empty() && hits.size() < 9;)
        hits.push_back(hit);
    ASSERT_EQ(hits.size(), 5u);
    EXPECT_EQ(hits[2][0], '1');
    EXPECT_EQ(hits[3][0], '3');
    EXPECT_EQ(search("seal", 1), hits[0]); // from the start again

    // The check before has left the search standing on the first hit; without this the backward
    // search would not begin afresh.
    text->searchEnd();
    std::vector<std::string> backward;
    for (std::string hit; !(hit = search("seal", 3, true)).empty() && backward.size() < 9;)
        backward.push_back(hit);
    EXPECT_EQ(std::vector<std::string>(backward.rbegin(), backward.rend()), hits);

    EXPECT_EQ(search("seal", 1), hits[0]);
    EXPECT_EQ(place(text->searchNext()), hits[1]);
    EXPECT_EQ(place(text->searchPrev()), hits[0]);
    EXPECT_EQ(place(text->searchPrev()), "");

    // Both counts are four for different reasons: where case matters "Seal" drops out, where whole
    // words are wanted "sealed" does.
    EXPECT_EQ(text->searchAllText("seal", false, true).size(), 4);
    EXPECT_EQ(text->searchAllText("seal", true, false).size(), 4);
    const QList<stTextChars> all = text->searchAllText("Seal", false, true);
    ASSERT_EQ(all.size(), 1);
    EXPECT_EQ(textOf(all[0]), "Seal");
    // The index counts from the start of the hit, not of the page.
    EXPECT_EQ(all[0].last().index, 3);
    EXPECT_TRUE(text->searchAllText("", false, false).isEmpty());

    search("seal", 1);
    EXPECT_TRUE(document->deletePage(1)); // with its hits
    // The former page 3 has moved up to be page 2.
    EXPECT_EQ(search("seal", 1)[0], '2');
}

TEST_P(Text, SelectsByLinesOrByRectangle)
{
    open({ "first line\nsecond line", "", "third line" });
    const stTextChars one = text->getText(1), three = text->getText(3);
    const auto middle = [](const stTextChar &character) { return character.rect.center().toPoint(); };
    // These are the "r" of "first", the "o" of "second" (ten characters of the first line come
    // before its line) and the "d" of "third".
    const QPoint onLine = middle(one[2]), onSecond = middle(one[13]),
                 onThird = three[4].rect.bottomRight().toPoint() - QPoint(1, 3);
    // Starts as true, so the first check shows that getText() has set it.
    bool box = true;
    const auto select = [&](int startPage, QPoint start, int endPage, QPoint end) {
        return textOf(text->getText(startPage, start, endPage, end, &box, {}));
    };
    const std::string lines = select(1, onLine, 1, onSecond);
    EXPECT_FALSE(box);
    // Compares the beginning alone, which leaves open whether the character under the end point
    // belongs to the selection.
    EXPECT_EQ(lines.find("rst linesec"), 0u) << lines;
    EXPECT_EQ(select(1, onSecond, 1, onLine), lines);
    EXPECT_EQ(select(1, onLine, 3, onThird), select(3, onThird, 1, onLine));
    const std::string all = select(1, onLine, 3, onThird);
    EXPECT_EQ(all.find("rst linesecond line|third"), 0u) << all;

    const QPoint beside(400, 400);
    // A start beside the text selects by rectangle, here up to just above and left of the first
    // character.
    EXPECT_EQ(select(1, beside, 1, one[0].rect.topLeft().toPoint() - QPoint(5, 5)), "first linesecond line");
    EXPECT_TRUE(box);
    EXPECT_EQ(select(1, beside, 1, QPoint(400, 0)), ""); // no width
    text->releaseTextCache();
}
