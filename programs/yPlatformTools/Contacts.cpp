#include "programs/yPlatformTools/Contacts.h"

#include <QDesktopServices>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QUrl>

#include "base/KWText.h"
#include "programs/yPlatformTools/DetailForm.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "ui/widgets/KWTools.h"

void openWebAddress(const QString &address)
{
    QDesktopServices::openUrl(QUrl(isWebUrl(address) ? address : QStringLiteral("https://") + address));
}

static void addCode(QHBoxLayout *row, const char *setting, const QString &caption)
{
    const QPixmap code = installedPicture("ContactUS", setting);
    if (code.isNull())
        return;
    auto *picture = new QLabel;
    picture->setFixedSize(dpiScaled(100), dpiScaled(100));
    picture->setScaledContents(true);
    picture->setPixmap(code);
    auto *column = new QVBoxLayout;
    column->addWidget(picture);
    column->addWidget(new QLabel(caption), 0, Qt::AlignHCenter);
    row->addLayout(column);
}

// What the installation doesn't name has no row.
static DetailForm *newAddresses()
{
    auto *form = new DetailForm;
    const QString site = installedSetting("ContactUS", "Website");
    if (!site.isEmpty()) {
        QPushButton *link = newLink(site);
        link->setObjectName(QStringLiteral("WebSite2"));
        QObject::connect(link, &QPushButton::clicked, link, [site] { openWebAddress(site); });
        form->addWidget(QStringLiteral("公司网址："), link);
    }
    const struct {
        const char *setting;
        QString caption;
    } texts[] = { { "Landline", QStringLiteral("联系电话：") }, { "Email", QStringLiteral("服务邮箱：") } };
    for (const auto &each : texts) {
        const QString text = installedSetting("ContactUS", each.setting);
        if (!text.isEmpty())
            form->addValue(each.caption)->setText(text);
    }
    return form;
}

QWidget *newContacts()
{
    auto *widget = new QWidget;
    auto *row = new QHBoxLayout(widget);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(dpiScaled(24));
    addCode(row, "OFACQRcode", QStringLiteral("墨川公众号"));
    addCode(row, "WxQRcode", QStringLiteral("企业微信"));
    row->addLayout(newAddresses(), 1);
    return widget;
}
