/*
 * Shows one certificate at a time, from a chosen, dropped or named file, and exports it. All ways
 * in end in showCertificate, which keeps the certificate's bytes in m_der and its rows in m_rows,
 * then fills both tabs. Selecting a table row looks up m_rows by the same index, and the export
 * writes m_der. On unreadable content the window goes back to its start page and hides the export
 * button.
 */
#include "programs/yCertView/CertificateWindow.h"

#include <QDragEnterEvent>
#include <QFormLayout>
#include <QHeaderView>
#include <QLabel>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStackedWidget>
#include <QTableWidget>
#include <QToolButton>

#include "base/KWFile.h"
#include "base/KWText.h"
#include "programs/common/CertificateFile.h"
#include "seal/format/yCertificate.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

static QLabel *newValue()
{
    auto *label = new QLabel;
    label->setTextFormat(Qt::PlainText); // what a certificate says is not ours
    label->setWordWrap(true);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

// The widgets that change later are made here, before the body runs, because newGeneralTab and
// newDetailsTab put them into their layouts, which give them a parent.
CertificateWindow::CertificateWindow()
    : m_pages(new QStackedWidget)
    , m_subject(newValue())
    , m_issuer(newValue())
    , m_validity(newValue())
    , m_table(new QTableWidget(0, 2))
    , m_detail(new QPlainTextEdit)
    , m_export(new QPushButton(QStringLiteral("导出证书")))
{
    setWindowFlag(Qt::WindowStaysOnTopHint, false);
    setWindowTitle(QStringLiteral("数字证书查看器"));
    setTitleFontSize(14);
    setAcceptDrops(true);
    setFixedSize(dpiScaled(490), dpiScaled(680));

    auto *tabs = new QTabWidget;
    tabs->addTab(newGeneralTab(), QStringLiteral("常规"));
    tabs->addTab(newDetailsTab(), QStringLiteral("详细信息"));
    // The window opens a certificate on the details; the general tab is one click away.
    tabs->setCurrentIndex(1);
    // The order matters: showCertificate uses 0 for the start page and 1 for the tabs.
    m_pages->addWidget(newStartPage());
    m_pages->addWidget(tabs);

    auto *close = new QPushButton(QStringLiteral("关闭"));
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(dpiScaled(10));
    buttons->addStretch(1);
    buttons->addWidget(m_export);
    buttons->addWidget(close);
    // In a dialog, Enter would otherwise press one of these buttons.
    for (QPushButton *button : { m_export, close })
        button->setAutoDefault(false);
    connect(m_export, &QPushButton::clicked, this, &CertificateWindow::exportCertificate);
    connect(close, &QPushButton::clicked, this, &QWidget::close);
    // There is nothing to export until a certificate has been read.
    m_export->hide();

    auto *content = new QWidget;
    auto *rows = new QVBoxLayout(content);
    rows->setContentsMargins(dpiScaled(10), 0, dpiScaled(10), dpiScaled(8));
    rows->setSpacing(dpiScaled(12));
    rows->addWidget(m_pages, 1);
    rows->addLayout(buttons);
    setContentWidget(content);
}

QWidget *CertificateWindow::newStartPage()
{
    auto *open = new QToolButton;
    open->setObjectName(QStringLiteral("openButton"));
    open->setText(QStringLiteral("打开证书"));
    open->setIcon(QIcon(themeFile(QStringLiteral("programs/open.svg"))));
    open->setIconSize(QSize(dpiScaled(56), dpiScaled(56)));
    open->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    open->setAutoRaise(true);
    open->setCursor(Qt::PointingHandCursor);
    open->setStyleSheet(QStringLiteral("color: #1F5FC4; border: none;"));
    connect(open, &QToolButton::clicked, this, &CertificateWindow::chooseFile);
    auto *page = new QWidget;
    (new QVBoxLayout(page))->addWidget(open, 0, Qt::AlignCenter);
    return page;
}

QWidget *CertificateWindow::newGeneralTab()
{
    auto *tab = new QWidget;
    auto *form = new QFormLayout(tab);
    form->setContentsMargins(dpiScaled(12), dpiScaled(20), dpiScaled(12), 0);
    form->setVerticalSpacing(dpiScaled(36));
    form->setLabelAlignment(Qt::AlignLeft | Qt::AlignTop);
    auto *title = new QLabel(QStringLiteral("证书信息"));
    title->setFont(themeFont(14, QFont::Bold));
    form->addRow(title);
    form->addRow(QStringLiteral("颁发给："), m_subject);
    form->addRow(QStringLiteral("颁发者："), m_issuer);
    form->addRow(QStringLiteral("有效期："), m_validity);
    return tab;
}

QWidget *CertificateWindow::newDetailsTab()
{
    m_table->setHorizontalHeaderLabels({ QStringLiteral("字段"), QStringLiteral("值") });
    // Row numbers must go on matching m_rows, so the header offers no clicks to sort by.
    m_table->horizontalHeader()->setSectionsClickable(false);
    m_table->horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    m_table->horizontalHeader()->setStretchLastSection(true);
    m_table->setColumnWidth(0, dpiScaled(148));
    m_table->verticalHeader()->hide();
    m_table->verticalHeader()->setDefaultSectionSize(dpiScaled(26));
    m_table->setShowGrid(false);
    m_table->setStyleSheet(QStringLiteral("QTableWidget::item { padding-left: 3px; }"));
    // Long values stay on one line and are cut off; m_detail below shows them in full.
    m_table->setWordWrap(false);
    m_table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    m_table->setSelectionBehavior(QAbstractItemView::SelectRows);
    m_table->setSelectionMode(QAbstractItemView::SingleSelection);
    // The signal also brings the column and the former cell; showDetail takes just the first
    // number, the new row.
    connect(m_table, &QTableWidget::currentCellChanged, this, &CertificateWindow::showDetail);
    m_detail->setReadOnly(true);

    auto *tab = new QWidget;
    auto *rows = new QVBoxLayout(tab);
    rows->setContentsMargins(0, dpiScaled(6), 0, 0);
    rows->setSpacing(dpiScaled(12));
    rows->addWidget(m_table, 3);
    rows->addWidget(m_detail, 2);
    return tab;
}

void CertificateWindow::openFile(const QString &path) { showCertificate(readSmallFile(path)); }

// Replaces whatever was shown before, also when the new content is unreadable.
void CertificateWindow::showCertificate(const QByteArray &content)
{
    yCertificate certificate;
    // Set before the check, so a failure also drops the former certificate: m_der is then empty,
    // in step with the hidden export button.
    m_der = certificateFrom(content);
    // Opened once more because certificateFrom hands back only bytes, not the object it tried them
    // with.
    const bool readable = certificate.open(m_der);
    // False becomes page 0, true page 1.
    m_pages->setCurrentIndex(readable);
    m_export->setVisible(readable);
    if (!readable) {
        KWMessageBox::showMessage(this, QStringLiteral("错误提示"), QStringLiteral("解析数字证书失败"),
            KWMessageBox::Ok, KWMessageBox::Error);
        return;
    }
    m_subject->setText(QString::fromStdString(certificate.getSubjectName()));
    m_issuer->setText(QString::fromStdString(certificate.getIssuerName()));
    m_validity->setText(timeToText(certificate.getNotBefore()) + QStringLiteral(" 到 ")
        + timeToText(certificate.getNotAfter()));
    // Renewed before the table, since changes to the table may call showDetail, which reads these
    // rows.
    m_rows = certificateRows(certificate, m_der);
    m_table->clearContents();
    m_table->setRowCount(m_rows.size());
    for (int row = 0; row < m_rows.size(); ++row) {
        m_table->setItem(row, 0, new QTableWidgetItem(m_rows[row].label));
        // Only the first line fits the row: "A\nB" shows as "A". The table owns the items from
        // here on.
        m_table->setItem(row, 1, new QTableWidgetItem(m_rows[row].value.section('\n', 0, 0)));
    }
    // Leaves no cell current. Otherwise a click on the cell that was current before would be no
    // change, send no signal and leave the detail pane empty.
    m_table->setCurrentCell(-1, -1);
    m_detail->clear();
}

void CertificateWindow::showDetail(int row)
{
    // The row is -1 when no cell is current, which empties the pane. The upper bound covers a row
    // number left from a longer certificate.
    m_detail->setPlainText(row >= 0 && row < m_rows.size() ? m_rows[row].whole : QString());
}

void CertificateWindow::chooseFile()
{
    const QString path = getOpenFileName(this, QStringLiteral("打开待查看证书"), QString(),
        QStringLiteral("CER Files (*.cer)\nAll Files (*)"));
    // The path is empty when the user cancels; the certificate on show then stays.
    if (!path.isEmpty())
        openFile(path);
}

// Writes DER whatever form was opened, so a PEM file comes out as DER.
void CertificateWindow::exportCertificate()
{
    const QString path = getSaveFileNameWithSuffix(
        this, QStringLiteral("导出证书"), QString(), QStringLiteral("CER Files (*.cer)"));
    QString error;
    // A cancelled dialog ends quietly; a failed write is reported with the reason that replaceFile
    // puts into error.
    if (!path.isEmpty() && !replaceFile(path, m_der, &error))
        KWMessageBox::showMessage(this, QStringLiteral("错误提示"), QStringLiteral("导出证书失败：") + error,
            KWMessageBox::Ok, KWMessageBox::Error);
}

void CertificateWindow::dragEnterEvent(QDragEnterEvent *event)
{
    // Qt delivers the drop only if the drag was accepted here. Whether the link is a local file is
    // left to dropEvent.
    if (event->mimeData()->hasUrls())
        event->acceptProposedAction();
}

void CertificateWindow::dropEvent(QDropEvent *event)
{
    // Of several files the first one counts. An empty list gives an empty URL, and one that isn't
    // a local file gives an empty path, so both are ignored.
    const QString path = event->mimeData()->urls().value(0).toLocalFile();
    if (!path.isEmpty())
        openFile(path);
}
