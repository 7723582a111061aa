#include "ui/signing/CrossSign.h"

#include <QFormLayout>
#include <QLabel>

#include "ui/signing/CrossPageSettings.h"

CrossSign::CrossSign(bool chooseProvider, QWidget *parent)
    : SealPanel(chooseProvider, parent)
    , m_settings(new QLabel)
{
    m_settings->setObjectName(QStringLiteral("MoreSetting"));
    connect(m_settings, &QLabel::linkActivated, this, [this] {
        changeCrossPageSettings(this, pageCount());
        showSettings();
    });
    ownRows()->addRow(QStringLiteral("骑缝方式:"), m_settings);
    ready();
}

void CrossSign::setPageCount(int count)
{
    SealPanel::setPageCount(count);
    showSettings();
}

void CrossSign::showSettings()
{
    m_settings->setText(QStringLiteral("%1　<a href=\"#\" style=\"color:#3B86F5\">更多设置  &gt;</a>")
                            .arg(CrossPageSettings::read().describe()));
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
