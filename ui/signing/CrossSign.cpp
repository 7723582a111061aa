#include "ui/signing/CrossSign.h"

#include <QFormLayout>
#include <QLabel>
#include <QRadioButton>

#include "ui/signing/CrossPageSettings.h"
#include "ui/widgets/KWTools.h"

CrossSign::CrossSign(bool chooseProvider, QWidget *parent)
    : SealPanel(chooseProvider, parent)
    , m_oneSeal(new QRadioButton(CrossPageSettings::wayText(true)))
    , m_pairs(new QRadioButton(CrossPageSettings::wayText(false)))
    , m_settings(new QLabel)
{
    m_oneSeal->setObjectName(QStringLiteral("oneSeal"));
    m_pairs->setObjectName(QStringLiteral("pairs"));
    m_oneSeal->setToolTip(QStringLiteral("把各页错开叠放，边缘上的部分拼成一个完整的印章"));
    m_pairs->setToolTip(QStringLiteral("每一页的右边和下一页的左边各有半个印章"));
    for (QRadioButton *way : { m_oneSeal, m_pairs })
        connect(way, &QRadioButton::clicked, this, [this, way] {
            CrossPageSettings::choose(way == m_oneSeal, this->pageCount());
            showSettings();
        });
    m_settings->setObjectName(QStringLiteral("MoreSetting"));
    connect(m_settings, &QLabel::linkActivated, this, [this] {
        changeCrossPageSettings(this, pageCount());
        showSettings();
    });
    auto *ways = new QHBoxLayout;
    ways->setSpacing(dpiScaled(18));
    ways->addWidget(m_oneSeal);
    ways->addWidget(m_pairs);
    ways->addStretch(1);
    ownRows()->addRow(QStringLiteral("骑缝方式:"), ways);
    ownRows()->addRow(QString(), m_settings);
    ready();
}

void CrossSign::setPageCount(int count)
{
    SealPanel::setPageCount(count);
    showSettings();
}

void CrossSign::showSettings()
{
    const CrossPageSettings settings = CrossPageSettings::read();
    (settings.oneSide != 0 ? m_oneSeal : m_pairs)->setChecked(true);
    m_settings->setText(QStringLiteral("%1　<a href=\"#\" style=\"color:#3B86F5\">更多设置  &gt;</a>")
                            .arg(CrossPageSettings::pagesText(settings.oddOrEven)));
}

QString CrossSign::objection()
{
    if (pageCount() < 2)
        return QStringLiteral("页数不能少于2页！");
    return crossPageSettingsFit(this, pageCount()) ? QString() : QStringLiteral("骑缝章策略与文档页码不匹配");
}

stSealData CrossSign::sealRecord() const
{
    stSealData record = SealPanel::sealRecord();
    CrossPageSettings::read().fill(&record);
    return record;
}
