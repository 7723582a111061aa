#include "programs/yPlatformTools/ySealChildFrame.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QStackedWidget>
#include <QTimer>
#include <QToolButton>

#include "programs/yPlatformTools/KeyDetails.h"
#include "programs/yPlatformTools/KeyWanted.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/SealDetails.h"
#include "programs/yPlatformTools/SubjectObj.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

ySealChildFrame::ySealChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
    , m_tree(new KWTreeWidget)
    , m_details(new QStackedWidget)
    , m_key(new KeyDetails)
    , m_seal(new SealDetails)
    , m_keyWanted(new KeyWanted(QStringLiteral("获取印章信息")))
{
    m_details->addWidget(m_keyWanted);
    m_details->addWidget(m_key);
    m_details->addWidget(m_seal);
    connect(m_keyWanted, &KeyWanted::refreshWanted, this, &ySealChildFrame::OnReadUKey);

    auto *columns = new QHBoxLayout(this);
    columns->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(16), dpiScaled(10));
    columns->setSpacing(dpiScaled(16));
    columns->addWidget(newSealList());
    columns->addWidget(newColumnLine());
    columns->addWidget(m_details, 1);
}

QWidget *ySealChildFrame::newSealList()
{
    QToolButton *refresh = newRefreshButton(QStringLiteral("重新读取UKey"));
    refresh->setObjectName(QStringLiteral("SealListRefreshButton"));
    connect(refresh, &QToolButton::clicked, this, &ySealChildFrame::OnReadUKey);
    m_tree->setObjectName(QStringLiteral("treeWidget"));
    m_tree->setHeaderHidden(true);
    m_tree->setIndentation(dpiScaled(14));
    connect(m_tree, &QTreeWidget::currentItemChanged, this, &ySealChildFrame::showItem);

    auto *list = new QWidget;
    list->setFixedWidth(dpiScaled(176));
    auto *title = new QHBoxLayout;
    title->addWidget(newHeading(QStringLiteral("印章列表")), 1);
    title->addWidget(refresh);
    auto *rows = new QVBoxLayout(list);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->addLayout(title);
    rows->addWidget(m_tree, 1);
    return list;
}

bool ySealChildFrame::Active(bool on)
{
    const int pageShownMs = 100; // before the keys are read, which may take a while
    if (on)
        QTimer::singleShot(pageShownMs, this, &ySealChildFrame::OnReadUKey);
    return ChildFrame::Active(on);
}

void ySealChildFrame::OnReadUKey()
{
    GetSubjectListV2(1, &m_subjects);
    QTreeWidgetItem *shown = nullptr; // the first seal, else the last key
    {
        const QSignalBlocker quiet(m_tree);
        m_tree->clear();
        for (const PlatformRecord &subject : qAsConst(m_subjects)) {
            QTreeWidgetItem *item = addKey(subject);
            if (!shown || !shown->parent())
                shown = item;
        }
        m_tree->expandAll();
        m_tree->setCurrentItem(shown);
    }
    showItem(shown);
}

QTreeWidgetItem *ySealChildFrame::addKey(const PlatformRecord &subject)
{
    const auto newItem = [](auto *parent, const QString &text, const char *picture) {
        auto *item = new QTreeWidgetItem(parent, { text });
        item->setIcon(0, QIcon(themeFile(QString::fromLatin1(picture))));
        item->setToolTip(0, text);
        return item;
    };
    QTreeWidgetItem *key = newItem(m_tree, subject["subjectId"], "programs/ukey_small.svg");
    SubjectObj *proxy = FindOrCreateSubject(subject);
    proxy->RefreshSeals();
    PlatformRecord seal;
    for (int i = 0; proxy->GetSealAt(i, &seal) == 0; ++i)
        newItem(key, seal["name"], "ribbon/sign.svg");
    return key->childCount() > 0 ? key->child(0) : key;
}

void ySealChildFrame::showItem(QTreeWidgetItem *item)
{
    if (!item)
        return m_details->setCurrentWidget(m_keyWanted);
    QTreeWidgetItem *key = item->parent() ? item->parent() : item;
    const PlatformRecord subject = m_subjects.value(m_tree->indexOfTopLevelItem(key));
    if (item == key) {
        m_key->showKey(subject);
        return m_details->setCurrentWidget(m_key);
    }
    PlatformRecord seal;
    FindOrCreateSubject(subject)->GetSealAt(key->indexOfChild(item), &seal);
    m_seal->showSeal(seal);
    m_details->setCurrentWidget(m_seal);
}
