#include "programs/yPlatformTools/yMarkAboutUsChildFrame.h"

#include <QFormLayout>
#include <QLabel>
#include <QPushButton>

#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "ui/widgets/KWTools.h"

yMarkAboutUsChildFrame::yMarkAboutUsChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
{
    auto *product = new QLabel(QStringLiteral("签章客户端软件"));
    product->setFont(themeFont(18));
    auto *rows = new QVBoxLayout(this);
    rows->setContentsMargins(dpiScaled(15), dpiScaled(10), dpiScaled(15), dpiScaled(10));
    rows->setSpacing(dpiScaled(14));
    rows->addWidget(newHeading(QStringLiteral("关于我们")));
    rows->addSpacing(dpiScaled(10));
    rows->addWidget(product);
    rows->addWidget(newValue(QStringLiteral("版本: V") + installedSetting("Global", "Version")));
    rows->addWidget(new QLabel(QStringLiteral("本程序是自由软件，按 GNU AGPL 第 3 版授权使用")));
    rows->addSpacing(dpiScaled(30));
    addContacts(rows);
    rows->addStretch(1);
}

// What the installation names; without any there is nobody to contact.
void yMarkAboutUsChildFrame::addContacts(QVBoxLayout *rows)
{
    const QString website = installedSetting("ContactUS", "Website"),
                  phone = installedSetting("ContactUS", "Landline"),
                  email = installedSetting("ContactUS", "Email");
    const QPixmap code = installedPicture("ContactUS", "WxQRcode");
    if (website.isEmpty() && phone.isEmpty() && email.isEmpty() && code.isNull())
        return;
    auto *details = new QFormLayout;
    details->setVerticalSpacing(dpiScaled(14));
    if (!website.isEmpty()) {
        QPushButton *link = newLink(website);
        connect(link, &QPushButton::clicked, this, [website] { openWebAddress(website); });
        details->addRow(QStringLiteral("网址："), link);
    }
    if (!phone.isEmpty())
        details->addRow(QStringLiteral("座机号码："), newValue(phone));
    if (!email.isEmpty())
        details->addRow(QStringLiteral("邮箱："), newValue(email));

    auto *contacts = new QHBoxLayout;
    contacts->setSpacing(dpiScaled(20));
    if (!code.isNull()) {
        auto *picture = new QLabel;
        picture->setPixmap(code);
        picture->setScaledContents(true);
        picture->setFixedSize(dpiScaled(95), dpiScaled(95));
        contacts->addWidget(picture);
    }
    contacts->addLayout(details, 1);
    rows->addWidget(newHeading(QStringLiteral("联系我们")));
    rows->addLayout(contacts);
}
