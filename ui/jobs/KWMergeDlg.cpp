/*
 * Joins the listed files, in the order of the rows, into one document. tasks() turns the whole
 * table into a single task, and merge() does it: it checks the sources, joins them and compares
 * page counts before it calls the result good. Results arrive in taken(), which shows them and, if
 * the target was given beforehand, closes the dialog and emits mergeSuccess. Changes to the files,
 * their order or the name make earlier results void through forgetResults().
 */
#include "ui/jobs/KWMergeDlg.h"

#include <algorithm>
#include <utility>

#include <QDate>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QHash>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableWidget>

#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/KWDocKinds.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

// All files or none: a document that lacks pages would look complete.
static BatchResult merge(
    KWBatchThread *thread, IKWDocManager *documents, const QStringList &sources, const QString &target)
{
    // The number of pages the joined file must have.
    int pages = 0;
    QHash<QString, QString> faults; // of files
    // The loop goes on after a fault so that each bad file gets a message of its own. A count of 0
    // or less spoils the sum, but with a fault noted the sum is not used.
    for (const QString &source : sources) {
        const int count = documents->filePageCount(source, true);
        if (count <= 0)
            faults[source] = QStringLiteral("无法读取或已加密");
        else if (!documents->mayExport(source, true))
            faults[source] = QStringLiteral("其中有文档不允许导出");
        pages += count;
    }
    QString damage;
    const auto join = [&](const QStringList &files) { // how many pages came along; -1: there is no file
        const bool joined = documents->docConvertFromMutilFile(target, QString(), files);
        // Read at once, before filePageCount() opens a file itself.
        damage = lastFileDamage();
        return joined ? documents->filePageCount(target) : -1;
    };
    if (faults.isEmpty()) {
        const int joined = join(sources);
        // Sources of 3 and 5 pages must give 8. With 7 some page was lost, and the search below
        // finds out whose; with -1 there is no file to compare.
        if (joined == pages) {
            // Where a source has a last day for reading and the target is a PDF, the message says
            // that the result has no such limit.
            const bool isEndless = docKindOfName(target) == PdfDocument
                && std::any_of(sources.begin(), sources.end(),
                    [=](const QString &source) { return documents->lastDayOf(source).isValid(); });
            BatchResult done = doneWith(
                isEndless ? QStringLiteral("合并成功，但没有阅读期限") : QStringLiteral("合并成功"), target,
                QStringLiteral("打开"), damage);
            // Ends up with the sources that forbid something, in table order. If the joined file
            // itself forbids nothing, the list is empty from the start and the plain success is
            // returned.
            QStringList strict = documents->forbiddenIn(target).isEmpty() ? QStringList() : sources;
            const auto forbidsNothing = [=](const QString &source) {
                return documents->forbiddenIn(source).isEmpty();
            };
            strict.erase(std::remove_if(strict.begin(), strict.end(), forbidsNothing), strict.end());
            if (strict.isEmpty())
                return done;
            // The result of the whole goes first, under an empty source. The strict files follow
            // from last to first, because taken() selects the row of each: the topmost one stays
            // selected at the end.
            emit thread->reported(QString(), done);
            for (int i = strict.size() - 1; i >= 0; --i) {
                done.text = QStringLiteral("合并后因它不能%1").arg(documents->forbiddenIn(strict[i]));
                emit thread->reported(strict[i], done);
            }
            // Everything has been reported, and taken() shows no result that has an empty text.
            return {};
        }
        // Kept for the case that each file alone comes through whole and none can be blamed. The
        // trials write over the target one after another. A stop is tested again after each join,
        // since a join cut short has too few pages without any fault of the file.
        const BatchResult failed = failedIn(QFileInfo(target).path(), QStringLiteral("合并失败"));
        // Whose pages are missing, only the same work with each file alone tells.
        for (int i = 0; joined >= 0 && i < sources.size() && !thread->isStopped(); ++i)
            if (join({ sources[i] }) != documents->filePageCount(sources[i], true) && !thread->isStopped())
                faults[sources[i]] = QStringLiteral("有的页无法读取");
        // By now it holds an incomplete document or the pages of just one source.
        QFile::remove(target);
        if (faults.isEmpty())
            return failed;
    }
    // Reached with at least one fault: the faulty files are marked as failed, the others as
    // waiting, since nothing was joined.
    for (const QString &source : sources)
        emit thread->reported(source,
            faults.contains(source) ? BatchResult{ BatchState::Failed, faults[source], {}, {} }
                                    : BatchResult{ BatchState::Waiting, QStringLiteral("未合并"), {}, {} });
    return {};
}

KWMergeDlg::KWMergeDlg(QWidget *parent, int docKind, const QString &targetPath)
    : KWBatchDlg(parent, QStringLiteral("文档合并"), QStringLiteral("合并"),
        { QStringLiteral("文件"), QStringLiteral("状态") })
    , m_target(targetPath)
    , m_name(new QLineEdit(QStringLiteral("合并OFD")))
{
    // The buttons go to places 0 and 1, ahead of the tools that are there already. Without
    // autoDefault they do not take the Enter key from the start button.
    const auto newTool = [this](const char *name, const QString &text, int by) {
        auto *button = new QPushButton(text);
        button->setObjectName(QLatin1String(name));
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, by] { moveRow(by); });
        tools()->insertWidget(by < 0 ? 0 : 1, button);
    };
    newTool("moveup", QStringLiteral("上移"), -1);
    newTool("movedown", QStringLiteral("下移"), 1);
    QWidget *before = table(); // Tab goes down the column
    // std::exchange() hands over the previous widget and remembers this one, which chains table,
    // up, down and so on. Items without a widget, such as stretches, are left out of the chain.
    for (int tool = 0; tool < tools()->count(); ++tool) {
        QWidget *button = tools()->itemAt(tool)->widget();
        lockWhileWorking(button);
        if (button)
            setTabOrder(std::exchange(before, button), button);
    }
    lockWhileWorking(m_name);
    m_name->setObjectName(QStringLiteral("filename"));
    // textEdited comes only from the user's typing, not from setText().
    connect(m_name, &QLineEdit::textEdited, this, &KWMergeDlg::forgetResults);
    connect(table()->model(), &QAbstractItemModel::rowsRemoved, this, &KWMergeDlg::forgetResults);
    column()->insertWidget(0, newSealHint());
    startButton()->setText(targetPath.isEmpty() ? QStringLiteral("合并") : QStringLiteral("创建"));
    // With a fixed target there is neither a name nor a folder to choose, and the open document is
    // not put into the list.
    if (!targetPath.isEmpty()) {
        outputRow()->hide();
        return;
    }
    auto *row = new QHBoxLayout;
    row->setSpacing(captionGap());
    row->addWidget(newCaption(QStringLiteral("输出名称:")));
    row->addWidget(m_name);
    row->addWidget(new QLabel(QStringLiteral(".ofd")));
    row->addStretch();
    column()->insertLayout(column()->indexOf(outputRow()), row);
    setTabOrder(before, m_name);
    addOpenDocument(docKind);
}

QString KWMergeDlg::filter() const { return QStringLiteral("文件(*.ofd *.pdf)"); }

// Swaps the item with its neighbour, above for -1 and below for 1. With no current row, or at
// either end of the table, nothing happens. Only the first column moves; the results beside it are
// cleared instead.
void KWMergeDlg::moveRow(int by)
{
    const int from = table()->currentRow(), to = from + by;
    if (from < 0 || to < 0 || to >= table()->rowCount())
        return;
    // Both items are taken out before either is put back: takeItem() gives up ownership, whereas
    // setItem() on a filled cell deletes the item in it.
    QTableWidgetItem *moved = table()->takeItem(from, 0), *other = table()->takeItem(to, 0);
    table()->setItem(from, 0, other);
    table()->setItem(to, 0, moved);
    table()->selectRow(to);
    forgetResults();
}

// Other files, in another order or under another name, are another document.
void KWMergeDlg::forgetResults()
{
    for (int row = 0; row < table()->rowCount(); ++row)
        forgetResult(row);
}

// Returns one task for all rows, or none when the name is empty. When the user names the file
// there must be at least one source, as the first one decides the folder.
QVector<KWBatchThread::Task> KWMergeDlg::tasks()
{
    const QStringList sources = files();
    // A name is one: it chooses no folder.
    QString name = m_name->text().trimmed().replace(QLatin1Char('/'), QLatin1Char('_'));
    // "a/b.ofd" has become "a_b.ofd" above and is cut to "a_b", so the suffix added below does not
    // appear twice.
    if (name.endsWith(QLatin1String(".ofd"), Qt::CaseInsensitive)) // which stands behind the field
        name.chop(4);
    if (name.isEmpty()) {
        showStatusTip(QStringLiteral("请输入输出名称"), this);
        return {};
    }
    const QString target = !m_target.isEmpty()
        ? m_target
        : freeFile(QStringLiteral("%1/%2.ofd").arg(folderFor(sources.first()), name));
    IKWDocManager *manager = documents();
    // The empty source marks the task as one for the whole table. The lambda copies the list, the
    // path and the manager's pointer and does not capture the dialog, so no widget is touched by
    // the work.
    return { { QString(), [=](KWBatchThread *thread) { return merge(thread, manager, sources, target); } } };
}

void KWMergeDlg::taken(const QString &source, const BatchResult &result)
{
    if (!result.text.isEmpty()) // else each file has its own already
        KWBatchDlg::taken(source, result);
    if (result.state != BatchState::Done)
        return;
    if (!source.isEmpty()) { // among 200 files nobody finds it
        table()->selectRow(rowOf(source));
    } else if (!m_target.isEmpty()) {
        // accept() only asks exec() to end, so the signal still reaches its receiver before exec()
        // returns; createFromFiles() reads the path right after that.
        accept();
        emit mergeSuccess(m_target);
    }
}
