#include "programs/ySealCrossPageSet/ySealCrossPageSetMainWnd.h"

#include <QButtonGroup>
#include <QGroupBox>
#include <QHeaderView>
#include <QIntValidator>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QTableWidget>
#include <QVBoxLayout>

#include "base/KWXmlConfig.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

static const int previewRows = 15; // fill the table

static const char *const fieldNames[sealNumberCount] = { "pEditTwoSideFirst", "pEditStrategy1First",
    "pEditStrategy3First", "pEditStrategy3Pages", "pEditStrategy4Pages" };

static int keptNumber(const char *key, int most)
{
    const int number = atoi(platformSettings().value(crossPageSection, key).c_str());
    return number >= 0 && number <= most ? number : 0;
}

static QRadioButton *newRadio(QButtonGroup *group, int id, const char *name, const char *text)
{
    auto *button = new QRadioButton(QString::fromUtf8(text));
    button->setObjectName(QString::fromLatin1(name));
    button->setCursor(Qt::PointingHandCursor);
    group->addButton(button, id);
    return button;
}

static QLabel *newText(const char *text) { return new QLabel(QString::fromUtf8(text)); }

static QHBoxLayout *newRow(std::initializer_list<QWidget *> parts, int indent = 0)
{
    auto *row = new QHBoxLayout;
    row->setContentsMargins(dpiScaled(indent), 0, 0, 0);
    row->setSpacing(dpiScaled(4));
    for (QWidget *part : parts)
        row->addWidget(part);
    row->addStretch(1);
    return row;
}

ySealCrossPageSetMainWnd::ySealCrossPageSetMainWnd(const QByteArray &request)
    : KWDialog(nullptr, Qt::Tool) // it belongs to the caller's window: no place of its own in the task bar
    , m_ranges(new QButtonGroup(this))
    , m_sides(new QButtonGroup(this))
    , m_strategies(new QButtonGroup(this))
    , m_table(new QTableWidget(previewRows, 2))
    , m_message(newErrorLine())
{
    readChoice(request);
    setWindowTitle(QStringLiteral("骑缝章参数设置"));
    setTitleFontSize(16);
    setFixedSize(dpiScaled(860), dpiScaled(660));
    m_table->setHorizontalHeaderLabels({ QStringLiteral("页面"), QStringLiteral("印章分配比例") });
    m_table->verticalHeader()->hide();
    m_table->horizontalHeader()->setStretchLastSection(true);
    m_table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    m_table->setSelectionMode(QAbstractItemView::NoSelection);
    m_table->setFocusPolicy(Qt::NoFocus);
    makeFields();

    auto *columns = new QGridLayout;
    columns->setHorizontalSpacing(dpiScaled(20));
    columns->setVerticalSpacing(dpiScaled(16));
    columns->addWidget(newRangeBox(), 0, 0);
    columns->addLayout(newWays(), 1, 0);
    columns->addWidget(m_table, 0, 1, 2, 1);
    columns->setRowStretch(1, 1);
    columns->setColumnStretch(0, 6);
    columns->setColumnStretch(1, 4);
    auto *content = new QWidget;
    content->setFont(themeFont(14));
    auto *rows = new QVBoxLayout(content);
    rows->setContentsMargins(dpiScaled(20), dpiScaled(8), dpiScaled(20), dpiScaled(14));
    rows->setSpacing(dpiScaled(12));
    rows->addLayout(columns, 1);
    rows->addWidget(m_message);
    rows->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    showChoice();
}

// What the caller says goes before what was kept.
void ySealCrossPageSetMainWnd::readChoice(const QByteArray &request)
{
    m_pageRange = keptNumber("OddOrEven", EvenPages);
    m_oneSide = keptNumber("OneSide", 1);
    m_strategy = keptNumber("OneSideStrategy", 3);
    const QVariantMap param = QJsonDocument::fromJson(request)
                                  .object()
                                  .value(QLatin1String("param"))
                                  .toObject()
                                  .toVariantMap();
    const auto take = [&param](const char *name, int *number) {
        bool isNumber = false;
        const int value = param.value(QLatin1String(name)).toString().toInt(&isNumber);
        if (isNumber)
            *number = value;
    };
    take("pageCount", &m_pageCount);
    take("pageRange", &m_pageRange);
    take("OneSide", &m_oneSide);
    if (m_pageRange != OddPages && m_pageRange != EvenPages)
        m_pageRange = AllPages;
}

void ySealCrossPageSetMainWnd::makeFields()
{
    for (int field = 0; field < sealNumberCount; ++field) {
        auto *edit = m_fields[size_t(field)] = new QLineEdit;
        edit->setObjectName(QString::fromLatin1(fieldNames[field]));
        edit->setFixedWidth(dpiScaled(60));
        const bool isPercent = sealNumbers[field].part == &SealPlan::first;
        edit->setValidator(new QIntValidator(isPercent ? 1 : 2, isPercent ? 100 : 99999, edit));
    }
}

QWidget *ySealCrossPageSetMainWnd::newRangeBox()
{
    auto *box = new QGroupBox(QStringLiteral("页面范围 (共%1页)").arg(m_pageCount));
    auto *row = new QHBoxLayout(box);
    row->addWidget(newRadio(m_ranges, AllPages, "pRadioRangeAll", "全部页"));
    row->addWidget(newRadio(m_ranges, OddPages, "pRadioRangeOdd", "奇数页"));
    row->addWidget(newRadio(m_ranges, EvenPages, "pRadioRangeEven", "偶数页"));
    return box;
}

QLayout *ySealCrossPageSetMainWnd::newWays()
{
    const auto strategy = [this](int id, const char *name, const char *text) {
        return newRadio(m_strategies, id, name, text);
    };
    auto *rows = new QVBoxLayout;
    rows->setSpacing(dpiScaled(14));
    rows->addWidget(newRadio(m_sides, 0, "pRadioTwoSide", "双侧骑缝章"));
    rows->addLayout(newRow({ newText("首页占印章比例"), m_fields[TwoSideFirst], newText("%。") }, 20));
    rows->addSpacing(dpiScaled(8));
    rows->addWidget(newRadio(m_sides, 1, "pRadioOneSide", "单侧骑缝章"));
    rows->addLayout(newRow({ strategy(0, "pRadioStrategy1", "首页占印章比例"), m_fields[Strategy1First],
                               newText("%，其余页面平分印章。") },
        20));
    rows->addLayout(newRow({ strategy(1, "pRadioStrategy2", "所有页面平分印章。") }, 20));
    rows->addLayout(newRow(
        { strategy(2, "pRadioStrategy3", "首页占印章比例"), m_fields[Strategy3First], newText("%，") }, 20));
    rows->addLayout(
        newRow({ newText("每"), m_fields[Strategy3Pages], newText("页平分剩余印章，循环分配。") }, 45));
    rows->addLayout(newRow(
        { strategy(3, "pRadioStrategy4", "每"), m_fields[Strategy4Pages], newText("页平分印章，循环分配。") },
        20));
    rows->addStretch(1);
    return rows;
}

void ySealCrossPageSetMainWnd::showChoice()
{
    KWXmlConfig settings = platformSettings();
    for (int field = 0; field < sealNumberCount; ++field)
        m_fields[size_t(field)]->setText(
            QString::fromStdString(settings.value(crossPageSection, sealNumbers[field].key)));
    m_ranges->button(m_pageRange)->setChecked(true);
    if (QAbstractButton *side = m_sides->button(m_oneSide))
        side->setChecked(true);
    showStrategy();
    updateShares();
    for (int field = 0; field < sealNumberCount; ++field) {
        QLineEdit *edit = m_fields[size_t(field)];
        if (sealNumbers[field].way == way() && edit->text().isEmpty())
            m_message->clear(); // there is nothing wrong yet
        connect(edit, &QLineEdit::textEdited, this, [this, field] {
            choose(sealNumbers[field].way);
            updateShares();
        });
    }

    const auto update = [this](int, bool checked) {
        if (checked)
            updateShares();
    };
    connect(m_ranges, &QButtonGroup::idToggled, this, update);
    connect(m_sides, &QButtonGroup::idToggled, this, &ySealCrossPageSetMainWnd::showStrategy);
    connect(m_sides, &QButtonGroup::idToggled, this, update);
    connect(m_strategies, &QButtonGroup::idToggled, this, update);
    connect(m_strategies, &QButtonGroup::idClicked, this, [this](int id) { choose(id + FirstThenEven); });
    for (QButtonGroup *group : { m_sides, m_strategies })
        connect(group, &QButtonGroup::idClicked, this, [this] {
            for (int field = sealNumberCount - 1; field >= 0; --field) { // the way's first one, in the end
                if (sealNumbers[field].way == way())
                    m_fields[size_t(field)]->setFocus();
            }
        });
}

// With a seal on two sides none is marked, or it would look like the one that counts.
void ySealCrossPageSetMainWnd::showStrategy()
{
    const int side = m_sides->checkedId();
    if (side == 1 && !m_strategies->checkedButton()) {
        m_strategies->button(m_strategy)->setChecked(true);
    } else if (side == 0 && m_strategies->checkedButton()) {
        m_strategy = m_strategies->checkedId();
        m_strategies->setExclusive(false);
        m_strategies->checkedButton()->setChecked(false);
        m_strategies->setExclusive(true);
    }
}

void ySealCrossPageSetMainWnd::choose(int way)
{
    if (way != TwoSides)
        m_strategies->button(way - FirstThenEven)->setChecked(true);
    m_sides->button(way == TwoSides ? 0 : 1)->setChecked(true);
}

int ySealCrossPageSetMainWnd::way() const
{
    const int side = m_sides->checkedId();
    return side <= 0 ? side : FirstThenEven + m_strategies->checkedId();
}

int ySealCrossPageSetMainWnd::number(int field) const { return m_fields[size_t(field)]->text().toInt(); }

void ySealCrossPageSetMainWnd::updateShares()
{
    SealPlan plan = { m_pageCount, m_ranges->checkedId(), SealWay(way()), 0, 0 };
    for (int field = 0; field < sealNumberCount; ++field) {
        if (sealNumbers[field].way == plan.way)
            plan.*sealNumbers[field].part = number(field);
    }
    m_split = way() < 0 ? SealSplit() : splitSeal(plan);
    m_message->setText(m_split.error);
    fillShareTable();
}

void ySealCrossPageSetMainWnd::fillShareTable()
{
    const QVector<PageShare> &shares = m_split.shares;
    m_table->clearContents();
    m_table->setRowCount(qMax(previewRows, shares.size()));
    const auto fill = [this](int row, const QString &page, const QString &part) {
        m_table->setItem(row, 0, new QTableWidgetItem(page));
        m_table->setItem(row, 1, new QTableWidgetItem(part));
    };
    if (way() == TwoSides && !shares.isEmpty()) {
        const QString right = QStringLiteral("右侧：%1%").arg(shares[0].percent),
                      left = QStringLiteral("左侧：%1%").arg(shares[1].percent);
        fill(0, QStringLiteral("首页"), right);
        fill(1, QStringLiteral("中间页"), left + QStringLiteral("，") + right);
        fill(2, QStringLiteral("尾页"), left);
        return;
    }
    for (int i = 0; i < shares.size(); ++i)
        fill(i, QStringLiteral("第%1页").arg(shares[i].page),
            QStringLiteral("右侧：%1%").arg(shares[i].percent));
    m_table->scrollToTop();
}

void ySealCrossPageSetMainWnd::accept()
{
    if (m_split.shares.isEmpty()) {
        KWMessageBox::showMessage(this, QStringLiteral("提示"),
            QStringLiteral("当前策略无效，请确保每页占比应大于3%且小于97%，请重新选择策略。"),
            KWMessageBox::Ok, KWMessageBox::Error);
        return;
    }
    m_pageRange = m_ranges->checkedId();
    m_oneSide = m_sides->checkedId();
    if (m_strategies->checkedButton())
        m_strategy = m_strategies->checkedId();
    KWXmlConfig settings = platformSettings();
    for (const auto &choice : { std::make_pair("OddOrEven", m_pageRange),
             std::make_pair("OneSide", m_oneSide), std::make_pair("OneSideStrategy", m_strategy) })
        settings.setValue(crossPageSection, choice.first, std::to_string(choice.second));
    for (int field = 0; field < sealNumberCount; ++field)
        settings.setValue(crossPageSection, sealNumbers[field].key,
            m_fields[size_t(field)]->text().trimmed().toStdString());
    KWDialog::accept();
}

QByteArray ySealCrossPageSetMainWnd::reply() const
{
    if (result() != Accepted)
        return R"({"ret":1})";
    return R"({"ret":0,"data":{"pageRange":)" + QByteArray::number(m_pageRange) + R"(,"OneSide":)"
        + QByteArray::number(m_oneSide) + R"(,"FirstSideScale":)" + QByteArray::number(number(TwoSideFirst))
        + R"(,"OneSideSplit":")" + splitText(m_split) + R"("}})";
}
