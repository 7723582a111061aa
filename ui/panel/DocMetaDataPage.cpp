#include "ui/panel/DocMetaDataPage.h"

#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QPointer>
#include <QRegularExpression>
#include <QTableWidget>

#include "ui/widgets/KWInfoLabel.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"

static const QStringList &officialNames()
{
    static const QStringList names = { "公文标识", "文种", "份号", "密级和保密期限", "紧急程度",
        "发文机关标志", "发文字号", "签发人", "标题", "主送机关", "附件说明", "发文机关或签发人署名",
        "成文日期", "附注", "抄送机关", "印发机关", "印发日期", "发布层次" };
    return names;
}

static const QStringList &typeNames()
{
    static const QStringList names = { "纯文本", "日期(例:YYYY/MM/DD或YYYY-MM-DD)" };
    return names;
}

static bool isDate(const QString &text)
{
    static const QRegularExpression date(QStringLiteral("^\\d{4}[-/]\\d{2}[-/]\\d{2}$"));
    return date.match(text).hasMatch();
}

static KWPushButton *newButton(const QString &text)
{
    auto *button = new KWPushButton;
    button->setText(text);
    button->setThemeBorderWidth(1);
    button->setThemeBorderRadius(2);
    button->setThemeSize(60, 25);
    return button;
}

DocMetaDataPage::DocMetaDataPage(IKWFixedChildFrame *frame)
    : DocPropPage(frame)
    , m_name(new QComboBox)
    , m_type(new QComboBox)
    , m_value(new QLineEdit)
    , m_add(newButton(QStringLiteral("添加")))
    , m_table(new QTableWidget(0, 3))
{
    m_name->setEditable(true);
    m_name->addItems(officialNames());
    m_type->addItems(typeNames());
    auto *remove = newButton(QStringLiteral("删除"));
    remove->setAutoDefault(false);
    connect(m_add, &QPushButton::clicked, this, &DocMetaDataPage::slotAddDocMetaData);
    connect(remove, &QPushButton::clicked, this, &DocMetaDataPage::slotRemoveDocMetaData);

    auto *edit = new QGroupBox(QStringLiteral("编辑"));
    auto *form = new QFormLayout(edit);
    form->setHorizontalSpacing(dpiScaled(16));
    form->addRow(new KWInfoLabel(QStringLiteral("数据名称")), m_name);
    form->addRow(new KWInfoLabel(QStringLiteral("数据类型")), m_type);
    form->addRow(new KWInfoLabel(QStringLiteral("数据值")), m_value);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(dpiScaled(10));
    buttons->addStretch();
    buttons->addWidget(m_add);
    buttons->addWidget(remove);
    form->addRow(buttons);

    m_table->setHorizontalHeaderLabels(
        { QStringLiteral("名称"), QStringLiteral("内容"), QStringLiteral("类型") });
    m_table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    m_table->setSelectionBehavior(QAbstractItemView::SelectRows);
    m_table->setSelectionMode(QAbstractItemView::SingleSelection);
    m_table->verticalHeader()->hide();
    m_table->horizontalHeader()->setSectionResizeMode(1, QHeaderView::Stretch);
    m_table->setColumnWidth(0, dpiScaled(150));
    m_table->setColumnWidth(2, dpiScaled(80));
    m_table->setMinimumHeight(dpiScaled(160));

    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->addWidget(edit);
    column->addWidget(m_table, 1);
    setWidget(content);
}

void DocMetaDataPage::load()
{
    widget()->setEnabled(document()->grants(KWRight::Edits));
    m_table->setRowCount(document()->getDocumentMetaDataCount());
    for (int row = 0; row < m_table->rowCount(); ++row) {
        QString name, value;
        document()->getDocumentMetaDataByIndex(row, &name, &value);
        const QString type = typeNames()[isDate(value)].section(QLatin1Char('('), 0, 0);
        int column = 0;
        for (const QString &text : { name, value, type }) {
            auto *item = new QTableWidgetItem(text);
            item->setToolTip(text);
            m_table->setItem(row, column++, item);
        }
    }
}

void DocMetaDataPage::slotAddDocMetaData()
{
    const QString name = m_name->currentText().trimmed(), value = m_value->text();
    if (!document())
        return;
    if (name.isEmpty())
        return tell(QStringLiteral("数据名称不能为空"));
    if (value.isEmpty())
        return tell(QStringLiteral("数据值不能为空"));
    if (m_type->currentIndex() == 1 && !isDate(value))
        return tell(QStringLiteral("日期格式错误"));
    const QPointer<DocMetaDataPage> alive(this);
    if (!document()->getDocumentMetaData(name).isEmpty()) {
        KWMessageBox question(this, QStringLiteral("提示"), QStringLiteral("是否覆盖现有公文数据?"),
            KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question);
        question.setButtonText(KWMessageBox::Yes, QStringLiteral("覆盖"));
        question.setButtonText(KWMessageBox::No, QStringLiteral("取消"));
        if (question.exec() != KWMessageBox::Yes)
            return;
    }
    if (!alive || !mayWrite())
        return;
    document()->setDocumentMetaData(name, value);
    load();
}

void DocMetaDataPage::slotRemoveDocMetaData()
{
    const int row = m_table->currentRow();
    if (row < 0 || !mayWrite())
        return;
    document()->deleteDocumentMetaDataByIndex(row); // two may have one name
    load();
}

DocOfficialPage::DocOfficialPage(IKWFixedChildFrame *frame)
    : DocPropPage(frame)
{
    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setHorizontalSpacing(dpiScaled(16));
    for (const QString &name : officialNames()) {
        m_edits.append(newEdit([this, name] { return document()->getDocumentMetaData(name); },
            [this, name](const QString &text) { document()->setDocumentMetaData(name, text); }));
        form->addRow(new KWInfoLabel(name), m_edits.last());
    }
    setWidget(content);
}

void DocOfficialPage::load()
{
    widget()->setEnabled(document()->grants(KWRight::Edits));
    for (int i = 0; i < m_edits.size(); ++i)
        put(m_edits[i], document()->getDocumentMetaData(officialNames()[i]));
}
