/*
 * Cuts each listed file into smaller documents. rowAdded() gives a row its settings and page span,
 * parts() turns them into page lists, and tasks() makes one task for each pending row. The task
 * runs split(), which names the files and lets a Cutter write them one after another; if one fails
 * or the user stops, those already made are removed. The widgets are read while the tasks are
 * built, so the work itself needs only copied values.
 */
#include "ui/jobs/KWSplitDlg.h"

#include <QComboBox>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QTableWidget>
#include <QTemporaryDir>

#include "base/ProcessFolder.h"
#include "document/IKWDocManager.h"
#include "document/KWDocKinds.h"
#include "ui/jobs/FreeName.h"
#include "ui/widgets/KWTools.h"

namespace {

// The state column has no name here; it is reached as the last one of the table.
enum Column { FileColumn, CountColumn, SpanColumn };

// What a row of the table is asked for.
class SplitSettings : public QWidget {
public:
    SplitSettings(const QString &path, int pageCount)
        : m_kind(new QComboBox)
        , m_each(new QLineEdit(QStringLiteral("1")))
        , m_range(new QLineEdit)
    {
        const int edge = dpiScaled(6);
        auto *column = new QVBoxLayout(this);
        column->setContentsMargins(edge, edge, edge, edge);
        column->setSpacing(dpiScaled(4));
        auto *name = new QLabel;
        // A file name with something like "<b>" in it is shown as it is and not read as markup.
        name->setTextFormat(Qt::PlainText);
        name->setText(QFileInfo(path).fileName());
        name->setToolTip(path);
        // A long name may be cut off instead of widening the column; the tooltip has the full
        // path.
        name->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        column->addWidget(name);

        m_kind->addItems({ QStringLiteral("最大页数"), QStringLiteral("页面范围") });
        // The upper bound is at least 1, so the validator keeps a proper range even for a file
        // without readable pages.
        m_each->setValidator(new QIntValidator(1, qMax(1, pageCount), m_each));
        m_each->setFixedWidth(dpiScaled(60));
        m_range->setPlaceholderText(QStringLiteral("如:1,3,5-12"));
        auto *row = new QHBoxLayout;
        auto *every = new QLabel(QStringLiteral("每隔")),
             *pages = new QLabel(QStringLiteral("页保存为一份文档"));
        for (QWidget *part : { static_cast<QWidget *>(new QLabel(QStringLiteral("拆分方式"))),
                 static_cast<QWidget *>(m_kind), static_cast<QWidget *>(every),
                 static_cast<QWidget *>(m_each), static_cast<QWidget *>(pages) })
            row->addWidget(part);
        row->addWidget(m_range, 1);
        row->addStretch();
        column->addLayout(row);
        // Index 0 shows the field for pages per part, index 1 the one for a page range. It is
        // called once by hand, as the signal comes only with a change.
        const auto showFields = [=](int kind) {
            for (QWidget *part : { static_cast<QWidget *>(every), static_cast<QWidget *>(m_each),
                     static_cast<QWidget *>(pages) })
                part->setVisible(kind == 0);
            m_range->setVisible(kind == 1);
        };
        showFields(0);
        connect(m_kind, QOverload<int>::of(&QComboBox::currentIndexChanged), this, showFields);
    }

    bool isRange() const { return m_kind->currentIndex() == 1; }
    QString range() const { return m_range->text().trimmed(); }
    // Empty text gives 0, for which splitPages() returns no parts.
    int pagesEach() const { return m_each->text().toInt(); }

private:
    QComboBox *m_kind;
    QLineEdit *m_each, *m_range;
};

// The first and the last page of those that are cut.
class PageSpan : public QWidget {
public:
    explicit PageSpan(int pageCount)
    {
        auto *row = new QHBoxLayout(this);
        row->setContentsMargins(dpiScaled(6), 0, dpiScaled(6), 0);
        // Ten pages give 1 and 10. With a count of 0 both fields show 0, and splitPages() makes
        // nothing of a first page of 0.
        for (QLineEdit **edit : { &m_first, &m_last }) {
            *edit = new QLineEdit(QString::number(edit == &m_first ? qMin(1, pageCount) : pageCount));
            (*edit)->setValidator(new QIntValidator(1, qMax(1, pageCount), *edit));
            row->addWidget(*edit);
            if (edit == &m_first)
                row->addWidget(new QLabel(QStringLiteral("-")));
        }
    }
    int first() const { return m_first->text().toInt(); }
    int last() const { return m_last->text().toInt(); }

private:
    QLineEdit *m_first, *m_last;
};

// "5-8" counted from page 5 on: "1-4".
QString countedFrom(int page, const QString &range)
{
    // Section 0 is the first page and section 1 the last: 5 - 5 + 1 = 1 and 8 - 5 + 1 = 4. Both
    // ends must be there; Cutter comes here only with more than 60 parts, and such lists come from
    // splitPages(), which writes both.
    const auto number = [&](int end) { return range.section(QLatin1Char('-'), end, end).toInt() - page + 1; };
    return QStringLiteral("%1-%2").arg(number(0)).arg(number(1));
}

// Each part is cut out of all of its source. Where there are many, they are cut out of larger pieces.
class Cutter {
public:
    Cutter(IKWDocManager *documents, const QString &source, const QStringList &parts)
        : m_documents(documents)
        , m_source(source)
        , m_parts(parts)
    {
    }
    // Must be called with rising indexes from 0 on, since a new piece is cut only at each multiple
    // of 30 and serves the calls that follow. A piece spans from the first page of its first part
    // to the last page of its last, so the parts must be in order.
    bool cut(int index, const QString &target)
    {
        // Up to 60 parts are cut straight from the source; an extra piece is made only beyond
        // that.
        if (m_parts.size() <= 2 * each)
            return write(m_source, target, m_parts[index]);
        // With 100 parts of 2 pages, index 30 cuts a piece from "61-62" up to part 59, "119-120",
        // thus pages 61-120. Part 31, "63-64", is then pages "3-4" of that piece. For the last,
        // shorter group qMin() keeps the index within the list.
        if (index % each == 0) {
            const QString last = m_parts[qMin(index + each, m_parts.size()) - 1];
            m_first = m_parts[index].section(QLatin1Char('-'), 0, 0).toInt();
            // Each piece takes the place of the one before, so there is at most one on disk. It
            // keeps the source's suffix, which write() passes on as the format.
            m_piece = m_folder.filePath(QStringLiteral("piece.") + QFileInfo(m_source).suffix());
            if (!write(m_source, m_piece,
                    QStringLiteral("%1-%2").arg(m_first).arg(last.section(QLatin1Char('-'), 1, 1))))
                return false;
        }
        return write(m_piece, target, countedFrom(m_first, m_parts[index]));
    }
    QString damage() const { return m_damage; } // of the source, as far as it was read

private:
    bool write(const QString &source, const QString &target, const QString &pages)
    {
        const bool done = m_documents->documentSplit(source, target, QFileInfo(source).suffix(), pages);
        // The first damage found is kept; later cuts do not replace it.
        if (m_damage.isEmpty())
            m_damage = lastFileDamage();
        return done;
    }

    static const int each = 30; // parts of a piece
    IKWDocManager *m_documents;
    const QString m_source;
    const QStringList m_parts;
    // Removed together with the piece when the Cutter is destroyed.
    QTemporaryDir m_folder{ processPath() };
    QString m_piece, m_damage;
    // The page of the source at which the current piece begins.
    int m_first = 1;
};

BatchResult split(KWBatchThread *thread, IKWDocManager *documents, const QString &source,
    const QString &folder, const QStringList &parts)
{
    const QFileInfo file(source);
    const QString plain = QStringLiteral("%1/%2.%3").arg(folder, file.baseName(), file.suffix());
    // The parts are called stem_1, stem_2 and so on; freeSeries() settles the stem for the whole
    // series before the first is written.
    const QString stem = QFileInfo(freeSeries(plain, false)).completeBaseName();
    QStringList made;
    Cutter cutter(documents, source, parts);
    // The number of files made is also the index of the next part, so it serves for the file name,
    // the progress and the cut. A stop or a failed cut leaves the list shorter than `parts`, which
    // is how the result is told below.
    while (made.size() < parts.size()) {
        const QString target = QStringLiteral("%1/%2_%3.%4")
                                   .arg(folder, stem)
                                   .arg(made.size() + 1)
                                   .arg(file.suffix());
        thread->setProgress(made.size(), parts.size());
        if (thread->isStopped() || !cutter.cut(made.size(), target))
            break;
        made.append(target);
    }
    // No parts at all, as with an empty page range, counts as a failure too.
    if (made.size() == parts.size() && !made.isEmpty())
        return doneWith(QStringLiteral("成功"), folder, QStringLiteral("目录"), cutter.damage());
    for (const QString &part : made) // some of them would look like all
        QFile::remove(part);
    return failedIn(folder, QStringLiteral("失败"), documents, source);
}

} // namespace

// Pages 1 to 10 by 4 give "1-4", "5-8" and "9-10"; qMin() shortens the last one. A first page
// beyond the last gives an empty list, and so do values of 0, which also keeps the loop from
// standing still.
QStringList splitPages(int first, int last, int pagesEach)
{
    QStringList parts;
    for (int page = first; page > 0 && pagesEach > 0 && page <= last; page += pagesEach)
        parts.append(QStringLiteral("%1-%2").arg(page).arg(qMin(page + pagesEach - 1, last)));
    return parts;
}

// The kind only decides which files the dialog offers to open.
KWSplitDlg::KWSplitDlg(QWidget *parent, int sourceKind)
    : KWBatchDlg(parent, QStringLiteral("文档拆分"), QStringLiteral("拆分"),
        { QStringLiteral("文件"), QStringLiteral("页数"), QStringLiteral("输出范围"),
            QStringLiteral("状态") })
    , m_sourceKind(sourceKind)
{
    column()->insertWidget(0, newSealHint());
    table()->verticalHeader()->setDefaultSectionSize(dpiScaled(76));
    table()->setColumnWidth(CountColumn, dpiScaled(60));
    table()->setColumnWidth(SpanColumn, dpiScaled(130));
    table()->setColumnWidth(table()->columnCount() - 1, dpiScaled(160));
    resize(dpiScaled(860), dpiScaled(550));
    // Done here because a base constructor cannot reach overrides of this class such as
    // rowAdded().
    addOpenDocument(-1);
}

QString KWSplitDlg::filter() const { return QString::fromUtf8(docFormat(m_sourceKind).files); }

void KWSplitDlg::rowAdded(int row)
{
    const QString path = files().at(row);
    const int count = documents()->filePageCount(path);
    // The settings widget shows the name itself, so the item beneath it is emptied.
    table()->item(row, FileColumn)->setText(QString());
    table()->item(row, CountColumn)->setText(QString::number(count));
    table()->item(row, CountColumn)->setTextAlignment(Qt::AlignCenter);
    auto *settings = new SplitSettings(path, count);
    auto *span = new PageSpan(count);
    // The table owns both widgets from here on and deletes them with the row.
    table()->setCellWidget(row, FileColumn, settings);
    table()->setCellWidget(row, SpanColumn, span);

    lockWhileWorking(settings);
    lockWhileWorking(span);
    // Holds the path, not the row number, which changes when a row above is removed.
    const auto forget = [this, path] { forgetResult(rowOf(path)); };
    for (QLineEdit *edit : settings->findChildren<QLineEdit *>() + span->findChildren<QLineEdit *>())
        connect(edit, &QLineEdit::textEdited, this, forget);
    // Switching between the two ways also makes the row's result void, just as typing in a field
    // does.
    connect(
        settings->findChild<QComboBox *>(), QOverload<int>::of(&QComboBox::currentIndexChanged), this, [=] {
            for (QLineEdit *end : span->findChildren<QLineEdit *>())
                end->setDisabled(settings->isRange()); // which names its pages itself
            forget();
        });
}

// The casts rely on rowAdded() having put exactly these classes into the cells. A range such as
// "1,3,5-12" is passed on unchanged as a single part, so it gives one document with all those
// pages.
QStringList KWSplitDlg::parts(int row) const
{
    const auto *settings = static_cast<SplitSettings *>(table()->cellWidget(row, FileColumn));
    const auto *span = static_cast<PageSpan *>(table()->cellWidget(row, SpanColumn));
    if (!settings->isRange())
        return splitPages(span->first(), span->last(), settings->pagesEach());
    return settings->range().isEmpty() ? QStringList() : QStringList(settings->range());
}

QVector<KWBatchThread::Task> KWSplitDlg::tasks()
{
    QVector<KWBatchThread::Task> found;
    IKWDocManager *manager = documents();
    const QStringList paths = files();
    for (int row = 0; row < paths.size(); ++row) {
        const QString source = paths[row], folder = folderFor(source);
        // Read here and copied into the task, which therefore works with the settings as they were
        // at the start.
        const QStringList pages = parts(row);
        // Other rows get no task, so their files are not cut again.
        if (isPending(row))
            found.append({ source,
                [=](KWBatchThread *thread) { return split(thread, manager, source, folder, pages); } });
    }
    return found;
}
