#include "ui/jobs/KWConvertDlg.h"

#include <QComboBox>
#include <QFileInfo>
#include <QLabel>
#include <QTableWidget>
#include <QVBoxLayout>

#include "base/KWFile.h"
#include "document/DocumentRecords.h"
#include "document/IKWDocManager.h"
#include "ui/jobs/FreeName.h"
#include "ui/widgets/KWTools.h"

namespace {

struct Format {
    int kind;
    const char *name, *suffix, *files; // the suffix is of the files made
    bool isPicture;
};

const Format formats[] = { { OfdDocument, "OFD", "ofd", "版式文档(*.ofd)", false },
    { PdfDocument, "PDF", "pdf", "版式文档(*.pdf)", false },
    { PngPicture, "PNG", "png", "图片文件(*.png)", true },
    { JpegPicture, "JPG", "jpg", "图片文件(*.jpg *.jpeg)", true } };

const struct Conversion {
    const Format *from, *to;
} conversions[] = { { formats, formats + 1 }, { formats, formats + 2 }, { formats, formats + 3 },
    { formats + 1, formats }, { formats + 1, formats + 2 }, { formats + 1, formats + 3 },
    { formats + 2, formats }, { formats + 2, formats + 1 }, { formats + 3, formats },
    { formats + 3, formats + 1 } };

bool isOf(const Format *format, const QString &path)
{
    const QString suffix = QFileInfo(path).suffix().toLower();
    return suffix == QLatin1String(format->suffix)
        || (format->kind == JpegPicture && suffix == QLatin1String("jpeg"));
}

BatchResult convert(IKWDocManager *documents, const QString &source, const QString &folder, const Format *to)
{
    const QFileInfo file(source);
    const QString wanted = QStringLiteral("%1/%2.%3")
                               .arg(folder, file.completeBaseName(), QLatin1String(to->suffix));
    const QString target = to->isPicture ? freeSeries(wanted) : freeFile(wanted);
    const int code = documents->documentConvert(
        source, target, file.suffix(), QLatin1String(to->suffix), 1, QStringLiteral("*"), 0);
    if (code == 0)
        return { BatchState::Done, QStringLiteral("转换成功"), to->isPicture ? folder : target,
            QStringLiteral("打开") };
    if (to->isPicture)
        removeSeries(target); // the pages that went well
    if (code == 2)
        return { BatchState::Refused, QStringLiteral("转换失败：文档已加密"), {}, {} };
    return { BatchState::Failed, QStringLiteral("转换失败"), {}, {} };
}

} // namespace

KWConvertDlg::KWConvertDlg(QWidget *parent, int sourceKind, int targetKind)
    : KWBatchDlg(parent, QStringLiteral("文档转换"), QStringLiteral("转换"),
        { QStringLiteral("文件"), QStringLiteral("状态") })
    , m_kind(new QComboBox)
    , m_hint(new QLabel(QStringLiteral("转换后的文件不带签章：原有签章只留下图样，不受保护，也无法验证。")))
{
    m_kind->setObjectName(QStringLiteral("convertTypeCombo"));
    for (const Conversion &one : conversions) {
        m_kind->addItem(QStringLiteral("%1 转 %2").arg(one.from->name, one.to->name));
        if (one.from->kind == sourceKind && one.to->kind == targetKind)
            m_kind->setCurrentIndex(m_kind->count() - 1);
    }
    auto *row = new QHBoxLayout;
    row->addWidget(new QLabel(QStringLiteral("转换类型:")));
    row->addWidget(m_kind);
    row->addStretch();
    column()->insertLayout(0, row);
    column()->insertWidget(1, m_hint);
    connect(m_kind, QOverload<int>::of(&QComboBox::currentIndexChanged), this, &KWConvertDlg::keepSources);
    addOpenDocument(sourceKind);
    m_hint->setVisible(!conversions[m_kind->currentIndex()].from->isPicture);
}

QString KWConvertDlg::filter() const
{
    return QString::fromUtf8(conversions[m_kind->currentIndex()].from->files);
}

// What was converted otherwise waits again.
void KWConvertDlg::keepSources()
{
    m_hint->setVisible(!conversions[m_kind->currentIndex()].from->isPicture);
    QStringList kept;
    for (const QString &path : files()) {
        if (isOf(conversions[m_kind->currentIndex()].from, path))
            kept.append(path);
    }
    table()->setRowCount(0);
    addFiles(kept);
}

QVector<KWBatchThread::Task> KWConvertDlg::tasks()
{
    QVector<KWBatchThread::Task> found;
    IKWDocManager *manager = documents();
    const Format *to = conversions[m_kind->currentIndex()].to;
    const QStringList paths = files();
    for (int row = 0; row < paths.size(); ++row) {
        const QString source = paths[row], folder = folderFor(source);
        if (isPending(row))
            found.append({ source, [=](KWBatchThread *) { return convert(manager, source, folder, to); } });
    }
    return found;
}
