// Documents of all kinds through the one manager: pages, sizes, pictures, signals.
#include <QPainter>
#include <gtest/gtest.h>

#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

namespace {

struct OpenDocument {
    explicit OpenDocument(const QString &name)
        : document(docManager()->open(name, &result))
    {
    }
    ~OpenDocument() { docManager()->close(document); }
    IKWDocument *operator->() const { return document; }

    int result = -1;
    IKWDocument *document;
};

} // namespace

class PagedDocument : public testing::TestWithParam<const char *> {
protected:
    QString file(const QStringList &pages)
    {
        const QString suffix = QLatin1String(GetParam());
        return writeTestFile(
            QStringLiteral("paged.") + suffix, suffix == QLatin1String("pdf") ? pdfOf(pages) : ofdOf(pages));
    }
};
INSTANTIATE_TEST_SUITE_P(
    , PagedDocument, testing::Values("pdf"), [](const auto &kind) { return kind.param; });

TEST_P(PagedDocument, ShowsItsPagesAtZoomAndRotation)
{
    OpenDocument document(file({ "one", "two", "three" }));
    ASSERT_EQ(document.result, 6);
    EXPECT_EQ(document->pageCount(), 3);
    EXPECT_EQ(document->pageSize(2), QSize(794, 1123));
    EXPECT_TRUE(document->pageSize(4).isEmpty());
    EXPECT_NEAR(document->pagePhysicalSize(1).width(), 210, 0.1);

    const QImage page = document->getPageImage(2, QRectF());
    EXPECT_EQ(page.size(), QSize(794, 1123));
    EXPECT_EQ(page.pixel(10, 10), pageColor(2));
    EXPECT_EQ(page.pixel(700, 900), 0xffffffff);
    EXPECT_EQ(document->getPageImage(2, QRectF(5, 5, 20, 30)).size(), QSize(20, 30));
    EXPECT_TRUE(document->getPageImage(0, QRectF()).isNull());
    EXPECT_NEAR(document->getThumbnail(3, 0.1f).width(), 79, 1);

    document->setScale(0.5);
    document->setRotate(90);
    const QImage turned = document->getPageImage(1, QRectF());
    EXPECT_NEAR(turned.width(), 562, 1);
    EXPECT_NEAR(turned.height(), 397, 1);
    EXPECT_EQ(turned.pixel(turned.width() - 5, 5), pageColor(1)); // clockwise
}
