/*
 * Builds the two dialogs about the program: one with product name, version and web site, one
 * listing the libraries it uses with their licences. Both constructors take a column from
 * newContent, fill it from top to bottom, close it with a row holding only OK and set a size
 * scaled to the screen. Nothing is kept in members; the widgets live in the dialog's layouts.
 */
#include "reader/mainframe/KWAboutDlg.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QTextBrowser>
#include <QVBoxLayout>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

// The layout is installed on the content widget, so whatever is added to it gets that widget as
// its parent; that is why the labels are created without one.
static QVBoxLayout *newContent(KWDialog *dialog)
{
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(24), dpiScaled(8), dpiScaled(24), dpiScaled(12));
    column->setSpacing(dpiScaled(8));
    dialog->setContentWidget(content);
    return column;
}

KWAboutDlg::KWAboutDlg(QWidget *parent, IKWGlobalManager *manager, const QString &version)
    : KWDialog(parent)
{
    setWindowTitle(QStringLiteral("关于"));
    const QString product = QStringLiteral("Product");
    // The name has a text to fall back on, the address has not: without one its row is left out
    // below.
    const QString name = manager->configManager()->value(
        product, QStringLiteral("Name"), QStringLiteral("岫云办公套件"));
    const QString site = manager->configManager()->value(product, QStringLiteral("WebSite"));

    QVBoxLayout *column = newContent(this);
    auto *top = new QHBoxLayout;
    top->setSpacing(dpiScaled(16));
    auto *picture = new QLabel;
    picture->setPixmap(
        svgPixmap(themeFile(QStringLiteral("home/product.svg")), dpiScaled(56), dpiScaled(56)));
    top->addWidget(picture);
    auto *texts = new QVBoxLayout;
    auto *title = new QLabel(name);
    title->setFont(themeFont(18, QFont::DemiBold));
    texts->addWidget(title);
    texts->addWidget(new QLabel(QStringLiteral("版本 %1").arg(version)));
    // The stretch gives the spare width to the texts, so the picture keeps to the left.
    top->addLayout(texts, 1);
    column->addLayout(top);
    column->addSpacing(dpiScaled(8));
    column->addWidget(new QLabel(QStringLiteral("版式文档阅读、编辑与电子签章")));
    column->addWidget(new QLabel(QStringLiteral("本程序是自由软件，按 GNU AGPL 第 3 版授权使用")));
    if (!site.isEmpty()) {
        // The address stands in an attribute and in the text, so it is escaped for both:
        // "?a=1&b=2" becomes "?a=1&amp;b=2", and a quotation mark cannot end the attribute.
        auto *link = new QLabel(QStringLiteral("<a href=\"%1\">%1</a>").arg(site.toHtmlEscaped()));
        // Without this a QLabel only emits linkActivated on a click.
        link->setOpenExternalLinks(true);
        column->addWidget(link);
    }
    // Takes up the height that is left, which holds the buttons at the bottom.
    column->addStretch(1);
    column->addLayout(newDialogButtons(this, false));
    resize(dpiScaled(420), dpiScaled(280));
}

KWThanksDlg::KWThanksDlg(QWidget *parent)
    : KWDialog(parent)
{
    setWindowTitle(QStringLiteral("致谢"));
    // These texts go into the HTML below unescaped, so an entry with "<" or "&" has to be written
    // as markup.
    static const char *const works[][2] = {
        { "Qt", "LGPL-3.0" },
        { "MuPDF", "AGPL-3.0" },
        { "OpenSSL", "Apache-2.0" },
        { "FreeType", "FTL" },
        { "HarfBuzz", "MIT" },
        { "OpenJPEG", "BSD-2-Clause" },
        { "jbig2dec", "AGPL-3.0" },
        { "libjpeg-turbo", "IJG, BSD-3-Clause" },
        { "pugixml", "MIT" },
        { "nlohmann/json", "MIT" },
        { "libcurl", "curl" },
        { "libdeflate", "MIT" },
        { "zlib", "Zlib" },
        { "LibreOffice Colibre", "CC0-1.0" },
    };
    QString rows;
    for (const auto &work : works)
        rows += QStringLiteral("<tr><td width=\"200\">%1</td><td>%2</td></tr>").arg(work[0], work[1]);

    QVBoxLayout *column = newContent(this);
    column->addWidget(new QLabel(QStringLiteral("本程序使用了以下自由软件，感谢它们的作者：")));
    auto *list = new QTextBrowser;
    list->setFrameShape(QFrame::NoFrame);
    list->setFocusPolicy(Qt::NoFocus);
    list->setHtml(QStringLiteral("<table cellpadding=\"4\">%1</table>").arg(rows));
    // The list takes the spare height, and scrolls when the rows need more.
    column->addWidget(list, 1);
    column->addLayout(newDialogButtons(this, false));
    resize(dpiScaled(440), dpiScaled(420));
}
