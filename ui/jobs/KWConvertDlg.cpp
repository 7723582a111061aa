/*
 * Offers the allowed pairs of formats in a combo box and makes one task for each pending file,
 * which converts it through the document manager. The index of the box is also the index into
 * conversions(), and that is how filter(), keepSources() and tasks() find the chosen pair.
 * convert() runs later on the batch thread, so it gets all it needs as arguments and touches no
 * widget.
 */
#include "ui/jobs/KWConvertDlg.h"

#include <QComboBox>
#include <QDate>
#include <QFileInfo>
#include <QLabel>
#include <QTableWidget>
#include <QVBoxLayout>

#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/KWDocKinds.h"
#include "ui/jobs/FreeName.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

namespace {

struct Conversion {
    KWDocFormat from, to;
};

// Every format becomes every other one, but a picture no other picture.
QVector<Conversion> conversions()
{
    QVector<Conversion> found;
    for (const KWDocFormat &from : docFormats())
        for (const KWDocFormat &to : docFormats())
            if (from.kind != to.kind && !(isPictureKind(from.kind) && isPictureKind(to.kind)))
                found.append({ from, to });
    return found;
}

bool isOf(const KWDocFormat &format, const QString &path)
{
    // Lower case first, so that SCAN.JPEG passes as a JPEG picture too.
    const QString suffix = QFileInfo(path).suffix().toLower();
    return suffix == QLatin1String(format.suffix)
        || (format.kind == JpegPicture && suffix == QLatin1String("jpeg"));
}

BatchResult convert(
    IKWDocManager *documents, const QString &source, const QString &folder, const KWDocFormat &to)
{
    const QFileInfo file(source);
    const bool isPicture = isPictureKind(to.kind);
    // Only the last suffix is replaced: a.b.ofd with the target suffix pdf becomes a.b.pdf.
    const QString wanted = QStringLiteral("%1/%2.%3")
                               .arg(folder, file.completeBaseName(), QLatin1String(to.suffix));
    // A picture target stands for a series of files, so a free name is sought for the whole
    // series, and the result links to the folder instead of one file.
    const QString target = isPicture ? freeSeries(wanted) : freeFile(wanted);
    const int code = documents->documentConvert(
        source, target, file.suffix(), QLatin1String(to.suffix), 1, QStringLiteral("*"), 0);
    const bool isEndless = code == 0 && to.kind == PdfDocument && documents->lastDayOf(source).isValid();
    if (code == 0)
        return doneWith(isEndless ? QStringLiteral("转换成功，但没有阅读期限") : QStringLiteral("转换成功"),
            isPicture ? folder : target, QStringLiteral("打开"));
    if (isPicture)
        removeSeries(target); // the pages that went well
    // Refused and not Failed, because another try at an encrypted file would end the same way.
    if (code == 2)
        return { BatchState::Refused, QStringLiteral("转换失败：文档已加密"), {}, {} };
    return failedIn(folder, QStringLiteral("转换失败"), documents, source);
}

} // namespace

KWConvertDlg::KWConvertDlg(QWidget *parent, int sourceKind, int targetKind)
    : KWBatchDlg(parent, QStringLiteral("文档转换"), QStringLiteral("转换"),
        { QStringLiteral("文件"), QStringLiteral("状态") })
    , m_kind(new QComboBox)
    , m_hint(newSealHint())
{
    m_kind->setObjectName(QStringLiteral("convertTypeCombo"));
    for (const Conversion &one : conversions()) {
        m_kind->addItem(
            QStringLiteral("%1 转 %2").arg(QLatin1String(one.from.name), QLatin1String(one.to.name)));
        // Without a match the box stays at its first entry.
        if (one.from.kind == sourceKind && one.to.kind == targetKind)
            m_kind->setCurrentIndex(m_kind->count() - 1);
    }
    auto *row = new QHBoxLayout;
    row->setSpacing(captionGap());
    row->addWidget(newCaption(QStringLiteral("转换类型:")));
    row->addWidget(m_kind);
    row->addStretch();
    column()->insertLayout(0, row);
    column()->insertWidget(1, m_hint);
    lockWhileWorking(m_kind);
    // Connected after the box is filled, so that neither addItem() nor setCurrentIndex() runs
    // keepSources() on a half-built dialog. The hint is therefore set by hand below.
    connect(m_kind, QOverload<int>::of(&QComboBox::currentIndexChanged), this, &KWConvertDlg::keepSources);
    addOpenDocument(sourceKind);
    m_hint->setVisible(!isPictureKind(sourceKind));
}

QString KWConvertDlg::filter() const
{
    return QString::fromUtf8(conversions().at(m_kind->currentIndex()).from.files);
}

// What was converted otherwise waits again.
void KWConvertDlg::keepSources()
{
    const KWDocFormat from = conversions().at(m_kind->currentIndex()).from;
    m_hint->setVisible(!isPictureKind(from.kind));
    QStringList kept;
    for (const QString &path : files()) {
        if (isOf(from, path))
            kept.append(path);
    }
    // This drops the old rows with their results, so the paths had to be collected before it.
    table()->setRowCount(0);
    addFiles(kept);
}

QVector<KWBatchThread::Task> KWConvertDlg::tasks()
{
    QVector<KWBatchThread::Task> found;
    IKWDocManager *manager = documents();
    const KWDocFormat to = conversions().at(m_kind->currentIndex()).to;
    const QStringList paths = files();
    for (int row = 0; row < paths.size(); ++row) {
        const QString source = paths[row], folder = folderFor(source);
        // Captured by value, because the locals are gone when the batch thread calls this. The
        // manager is a bare pointer and has to outlive the run.
        if (isPending(row))
            found.append({ source, [=](KWBatchThread *) { return convert(manager, source, folder, to); } });
    }
    return found;
}
