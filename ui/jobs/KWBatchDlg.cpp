/*
 * Keeps a table of files and has a thread work through them. The table is the only record of the
 * list: path and state are item data in its first and last column, and what is seen there is made
 * from them. start() gets the work from tasks() and hands it to the thread; each report names its
 * source, by which taken() finds the row again. A timer refreshes the progress line meanwhile, and
 * onFinished() unlocks the choices and points to the first failure.
 */
#include "ui/jobs/KWBatchDlg.h"

#include <QComboBox>
#include <QDesktopServices>
#include <QFileInfo>
#include <QHeaderView>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QTableWidget>
#include <QUrl>
#include <QVBoxLayout>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/SourceFiles.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

static const int pathRole = Qt::UserRole, stateRole = Qt::UserRole + 1;

static QString lastFolder() { return kwGlobal() ? kwGlobal()->lastOpenFilePath() : QString(); }

static void rememberFolder(const QString &folder)
{
    if (kwGlobal())
        kwGlobal()->setLastOpenFilePath(folder);
}

static QTableWidget *newTable(const QStringList &columns)
{
    auto *table = new QTableWidget(0, columns.size());
    table->setObjectName(QStringLiteral("tableWidget"));
    table->setHorizontalHeaderLabels(columns);
    table->horizontalHeader()->setSectionsClickable(false);
    // The first column takes the width that the others leave, so long names have the most room.
    table->horizontalHeader()->setSectionResizeMode(0, QHeaderView::Stretch);
    table->horizontalHeader()->setHighlightSections(false);
    table->verticalHeader()->hide();
    table->verticalHeader()->setDefaultSectionSize(dpiScaled(32));
    table->setColumnWidth(columns.size() - 1, dpiScaled(190));
    table->setSelectionMode(QAbstractItemView::SingleSelection);
    table->setSelectionBehavior(QAbstractItemView::SelectRows);
    table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    table->setTextElideMode(Qt::ElideMiddle);
    table->setWordWrap(false);
    return table;
}

// newOutputRow() sets m_place and m_folder while the members are still being initialised, so
// neither may get an initialiser that runs after that of m_output.
KWBatchDlg::KWBatchDlg(QWidget *parent, const QString &title, const QString &verb, const QStringList &columns)
    : KWJobDialog(parent)
    , m_verb(verb)
    , m_thread(new KWBatchThread(this))
    , m_column(new QVBoxLayout)
    , m_tools(new QVBoxLayout)
    , m_table(newTable(columns))
    , m_output(newOutputRow())
    , m_progress(new QLabel)
    , m_start(new QPushButton(QStringLiteral("开始") + verb))
    , m_stop(new QPushButton(QStringLiteral("停止")))
{
    setWindowTitle(title);
    const auto newTool = [this](const char *name, const QString &text, void (KWBatchDlg::*slot)()) {
        auto *button = new QPushButton(text);
        button->setObjectName(QLatin1String(name));
        // Keeps Enter for the start button, which is the default one.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, slot);
        m_tools->addWidget(button);
    };
    newTool("addButton", QStringLiteral("添加"), &KWBatchDlg::askForFiles);
    newTool("deleteButton", QStringLiteral("删除"), &KWBatchDlg::removeRow);
    m_tools->addStretch();

    auto *content = new QWidget;
    m_column->setContentsMargins(dpiScaled(20), 0, dpiScaled(20), dpiScaled(16));
    m_column->setSpacing(dpiScaled(12));
    content->setLayout(m_column);
    auto *files = new QHBoxLayout;
    files->addWidget(m_table, 1);
    files->addLayout(m_tools);
    m_column->addLayout(files, 1);
    m_column->addWidget(m_output);
    m_column->addLayout(newButtons());
    setContentWidget(content);
    resize(dpiScaled(660), dpiScaled(520));

    connect(m_start, &QPushButton::clicked, this, &KWBatchDlg::start);
    connect(m_stop, &QPushButton::clicked, this, &KWBatchDlg::stopWork);
    connect(&m_timer, &QTimer::timeout, this, &KWBatchDlg::showProgress);
    // m_hasWritten stays true once a file is done, however the later ones end.
    connect(
        m_thread, &KWBatchThread::reported, this, [this](const QString &source, const BatchResult &result) {
            m_hasWritten = m_hasWritten || result.state == BatchState::Done;
            taken(source, result);
        });
    connect(m_thread, &QThread::finished, this, &KWBatchDlg::onFinished);
}

QHBoxLayout *KWBatchDlg::newButtons()
{
    m_start->setObjectName(QStringLiteral("dlgOK"));
    m_start->setDefault(true);
    m_stop->setObjectName(QStringLiteral("stopButton"));
    m_stop->setAutoDefault(false);
    m_stop->hide();
    auto *buttons = new QHBoxLayout;
    buttons->addWidget(m_progress, 1);
    buttons->addWidget(m_stop);
    buttons->addWidget(m_start);
    auto *cancel = new QPushButton(QStringLiteral("取消"));
    // onFinished() finds the button by this name to change its text.
    cancel->setObjectName(QStringLiteral("dlgClose"));
    cancel->setAutoDefault(false);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    buttons->addWidget(cancel);
    return buttons;
}

KWBatchDlg::~KWBatchDlg()
{
    // Reports that the thread still sends must not reach a dialog that is being destroyed. It is
    // deleted here because the QObject parent would do so only after the members of this class are
    // gone.
    m_thread->disconnect(this);
    delete m_thread;
}

QLabel *KWBatchDlg::newSealHint() const
{
    return new QLabel(
        QStringLiteral("%1后的文件不带签章：原有签章只留下图样，不受保护，也无法验证。").arg(m_verb));
}

IKWDocManager *KWBatchDlg::documents()
{
    void *manager = nullptr;
    KW_CreateDocInstane(&manager, kwGlobal());
    return static_cast<IKWDocManager *>(manager);
}

// The files.

QStringList KWBatchDlg::files() const
{
    QStringList paths;
    for (int row = 0; row < m_table->rowCount(); ++row)
        paths.append(m_table->item(row, 0)->data(pathRole).toString());
    return paths;
}

// Gives -1 for a path that is not in the table. Paths are compared as text, so two spellings of
// one file are two entries.
int KWBatchDlg::rowOf(const QString &path) const { return files().indexOf(path); }

BatchState KWBatchDlg::stateOf(int row) const
{
    // Data that was never set reads as 0, so a new row has the state of that value until
    // showState() stores one.
    return BatchState(m_table->item(row, m_table->columnCount() - 1)->data(stateRole).toInt());
}

// Failed files get another try at the next start; those done or refused do not.
bool KWBatchDlg::isPending(int row) const
{
    return stateOf(row) == BatchState::Waiting || stateOf(row) == BatchState::Failed;
}

void KWBatchDlg::addFiles(const QStringList &paths)
{
    QStringList known = files(), refused, partlyHidden;
    for (const QString &path : paths) {
        if (known.contains(path))
            continue;
        // Noted before the check, so that a path given twice in one call is added, or refused,
        // only once.
        known.append(path);
        if (!documents()->mayExport(path)) {
            // Only a document that documentIn() finds can show that hidden pages are the reason;
            // any other goes to the list whose message asks for the password.
            IKWDocument *open = documents()->documentIn(path);
            const bool hidden = open && !open->hiddenPages().isEmpty();
            (hidden ? partlyHidden : refused).append(QFileInfo(path).fileName());
            continue;
        }
        const int row = m_table->rowCount();
        m_table->insertRow(row);
        // Every cell needs an item: files() and stateOf() read the first and last one without a
        // test for null.
        for (int column = 0; column < m_table->columnCount(); ++column)
            m_table->setItem(row, column, new QTableWidgetItem);
        QTableWidgetItem *name = m_table->item(row, 0);
        name->setText(QFileInfo(path).fileName());
        name->setToolTip(path);
        name->setData(pathRole, path);
        // Comes after the path is set, so files() and rowOf() already know the new row.
        rowAdded(row);
    }
    m_table->selectRow(m_table->rowCount() - 1);
    QStringList reasons;
    if (!refused.isEmpty())
        reasons.append(QStringLiteral("以下文档不允许导出，请先打开文档，在“文档属性”中输入权限口令：\n%1")
                           .arg(refused.join(QLatin1Char('\n'))));
    if (!partlyHidden.isEmpty())
        reasons.append(QStringLiteral("以下文档有被隐藏的页面，不能用于%1：\n%2")
                           .arg(m_verb, partlyHidden.join(QLatin1Char('\n'))));
    // Told once after the loop, so many refused files cost the user a single dialog.
    if (!reasons.isEmpty())
        KWMessageBox::tell(this, reasons.join(QStringLiteral("\n\n")));
}

// A negative kind accepts a document of any format. Nothing happens unless the parent is a main
// window whose current tab shows a document.
void KWBatchDlg::addOpenDocument(int kind)
{
    auto *window = qobject_cast<IKWMainWindow *>(parentWidget());
    auto *frame = window ? qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame()) : nullptr;
    IKWDocument *document = frame ? frame->getDoc() : nullptr;
    // Made absolute because entries are compared as text and their folder may become the output
    // folder.
    const QString path = document ? QFileInfo(frame->GetFilePath()).absoluteFilePath() : QString();
    // The user has not asked for it: what may not be used is left out without a word.
    if (document && !document->isCloudFile() && !document->isTemporary()
        && (kind < 0 || document->format().kind == docFormat(kind).kind) && documents()->mayExport(path))
        addFiles({ path });
}

void KWBatchDlg::askForFiles()
{
    const QStringList paths = getOpenFileNames(this, QStringLiteral("打开文件"), lastFolder(), filter());
    if (paths.isEmpty())
        return;
    rememberFolder(QFileInfo(paths.first()).path());
    addFiles(paths);
}

// Without a current row this is row -1, which the table ignores. During a run no task is taken
// from the thread; taken() then finds no row for that result.
void KWBatchDlg::removeRow() { m_table->removeRow(m_table->currentRow()); }

// Where the results go.

QWidget *KWBatchDlg::newOutputRow()
{
    auto *widget = new QWidget;
    auto *row = new QHBoxLayout(widget);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(captionGap());
    m_place = new QComboBox;
    m_place->setObjectName(QStringLiteral("comboBox"));
    m_place->addItems({ QStringLiteral("源文件同目录"), QStringLiteral("自定义目录") });
    m_folder = new QLabel;
    m_folder->setObjectName(QStringLiteral("outDirLabel"));
    m_folder->setTextFormat(Qt::PlainText);
    row->addWidget(newCaption(QStringLiteral("输出目录:")));
    row->addWidget(m_place);
    row->addWidget(m_folder, 1);
    // With activated the user can pick the second entry again to change the folder, and
    // setCurrentIndex() in chooseFolder() does not call it anew.
    connect(m_place, QOverload<int>::of(&QComboBox::activated), this, &KWBatchDlg::chooseFolder);
    return widget;
}

void KWBatchDlg::chooseFolder(int index)
{
    // Cancelling the folder dialog goes back to the folder of each source, even if another one had
    // been chosen before.
    const QString folder = index == 1 ? getFolder(this, QStringLiteral("选择目录"), lastFolder()) : QString();
    m_place->setCurrentIndex(folder.isEmpty() ? 0 : 1);
    // The tool tip holds the full path and is what folderFor() reads; the text may be shortened in
    // the middle to fit the label.
    m_folder->setToolTip(folder);
    m_folder->setText(m_folder->fontMetrics().elidedText(folder, Qt::ElideMiddle, m_folder->width()));
}

QString KWBatchDlg::folderFor(const QString &source) const
{
    return m_folder->toolTip().isEmpty() ? QFileInfo(source).absolutePath() : m_folder->toolTip();
}

// The run.

void KWBatchDlg::start()
{
    if (m_thread->isRunning()) {
        KWMessageBox::tell(this, QStringLiteral("正在%1中, 请稍候....").arg(m_verb));
        return;
    }
    bool pending = false;
    for (int row = 0; row < m_table->rowCount(); ++row)
        pending = pending || isPending(row);
    if (!pending)
        return showStatusTip(QStringLiteral("没有需要%1的文件").arg(m_verb), this);
    if (!offerToSave(qobject_cast<IKWMainWindow *>(parentWidget()), this, files(), m_verb))
        return;
    const QVector<KWBatchThread::Task> found = tasks();
    // Nothing has been locked or shown yet, so giving up here needs no undoing.
    if (found.isEmpty())
        return;
    // Looked up after the offer to save: a document that is still modified now makes
    // showProgress() say that the results lack its changes.
    m_lacksChanges = false;
    for (const QString &path : files()) {
        IKWDocument *document = documents()->documentIn(path);
        m_lacksChanges = m_lacksChanges || (document && document->isModified());
    }
    // stopWork() may have disabled it in an earlier run.
    m_stop->setEnabled(true);
    m_stop->show();
    // The page count is polled five times a second, until onFinished() stops the timer.
    m_timer.start(200);
    setLocked(true);
    m_thread->begin(found, QStringLiteral("%1中...").arg(m_verb));
}

void KWBatchDlg::lockWhileWorking(QWidget *choice) { m_choices.append(choice); }

void KWBatchDlg::setLocked(bool locked)
{
    // A choice that was deleted meanwhile has left a null pointer here.
    for (const QPointer<QWidget> &choice : qAsConst(m_choices))
        if (choice)
            choice->setDisabled(locked);
}

void KWBatchDlg::taken(const QString &source, const BatchResult &result)
{
    for (int row = 0; row < m_table->rowCount(); ++row) { // it may have gone, or moved
        // An empty source stands for all rows, so such a result is shown in each of them.
        if (source.isEmpty() || m_table->item(row, 0)->data(pathRole) == source)
            showState(row, result);
    }
    showProgress();
}

void KWBatchDlg::showState(int row, const BatchResult &result)
{
    const int last = m_table->columnCount() - 1;
    // The text is joined with markup for the link, so a "<" in it must not be read as the start of
    // a tag.
    QString text = result.text.toHtmlEscaped();
    // Full encoding turns spaces and quotes in the path into percent signs and digits, so they
    // cannot end the attribute early.
    if (!result.link.isEmpty())
        text += QStringLiteral(" (<a href=\"%1\">%2</a>)")
                    .arg(QUrl::fromLocalFile(result.link).toString(QUrl::FullyEncoded), result.linkText);
    auto *label = new QLabel(text);
    label->setAlignment(Qt::AlignCenter);
    label->setToolTip(result.text);
    if (!result.link.isEmpty())
        label->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    connect(label, &QLabel::linkActivated, this, &KWBatchDlg::openLink);
    // The state goes to the item below the label, where stateOf() reads it. Setting the new label
    // also disposes of the one for the previous state.
    m_table->item(row, last)->setData(stateRole, int(result.state));
    m_table->setCellWidget(row, last, label);
    // Keeps the file that is being worked on in view in a long list.
    if (result.state == BatchState::Running)
        m_table->scrollToItem(m_table->item(row, 0));
}

void KWBatchDlg::forgetResult(int row)
{
    // A row that was done or refused becomes pending again for the next start. The one at work is
    // left alone, and -1 from rowOf() does no harm.
    if (row >= 0 && stateOf(row) != BatchState::Running)
        showState(row, { BatchState::Waiting, {}, {}, {} });
}

void KWBatchDlg::showProgress()
{
    // Between the request to stop and the end of the thread the counts give way to this message.
    if (m_thread->isRunning() && m_thread->isStopped())
        return m_progress->setText(QStringLiteral("正在停止……"));
    int done = 0, failed = 0;
    for (int row = 0; row < m_table->rowCount(); ++row) {
        const BatchState state = stateOf(row);
        // The comparisons add 1 or 0. With 3 files done, 1 failed and 1 refused the line reads 3/5
        // with 2 failures.
        done += state == BatchState::Done;
        failed += state == BatchState::Failed || state == BatchState::Refused;
    }
    QString text = QStringLiteral("已完成 %1/%2").arg(done).arg(m_table->rowCount());
    if (failed > 0)
        text += QStringLiteral("，失败 %1").arg(failed);
    const KWProgress &pages = m_thread->progress();
    // pages.done counts finished pages: 2 of 10 done is shown as working on page 3. A total of one
    // page is not worth showing.
    if (m_thread->isRunning() && pages.total > 1)
        text += QStringLiteral("，正在处理第 %1/%2 页").arg(pages.done + 1).arg(pages.total);
    // Said only once there is a result to which it applies.
    if (done > 0 && m_lacksChanges)
        text += QStringLiteral("。结果不含打开的文档中尚未保存的修改");
    m_progress->setText(text);
}

void KWBatchDlg::onFinished()
{
    m_timer.stop();
    m_stop->hide();
    findChild<QPushButton *>(QStringLiteral("dlgClose"))
        ->setText(QStringLiteral("关闭")); // it takes nothing back
    setLocked(false);
    // Called again since the thread no longer counts as running, so the message about stopping or
    // the current page disappears.
    showProgress();
    for (int row = 0; row < m_table->rowCount(); ++row) {
        if (stateOf(row) != BatchState::Failed && stateOf(row) != BatchState::Refused)
            continue;
        m_table->selectRow(row); // among 200 files nobody finds it
        break;
    }
    closeIfAsked();
}

QString KWBatchDlg::stopQuestion() const
{
    return QStringLiteral("正在%1，是否停止并关闭？\n已完成的文件会保留。").arg(m_verb);
}

// Only asks the thread to stop. The run is over when its finished signal reaches onFinished(),
// which hides the button disabled here.
void KWBatchDlg::stopWork()
{
    m_thread->stop();
    m_stop->setEnabled(false);
    showProgress();
}

void KWBatchDlg::openLink(const QString &link)
{
    const QString path = QUrl(link).toLocalFile();
    // A folder, or a file that is gone by now, is left to the system; an existing file is opened
    // in the main window.
    if (!QFileInfo(path).isFile()) {
        QDesktopServices::openUrl(QUrl(link));
        return;
    }
    // Only noted here, since the dialog has to close first; exec() then opens it.
    m_toOpen = path;
    accept();
}

int KWBatchDlg::exec()
{
    const int answer = KWJobDialog::exec();
    // Runs after the modal loop has ended, so the new tab does not open behind a dialog that
    // blocks it. Under a parent that is no main window nothing is opened.
    if (auto *window = qobject_cast<IKWMainWindow *>(parentWidget()); window && !m_toOpen.isEmpty())
        window->openFiles({ m_toOpen });
    return answer;
}
