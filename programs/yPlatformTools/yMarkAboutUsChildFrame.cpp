#include "programs/yPlatformTools/yMarkAboutUsChildFrame.h"

#include <QLabel>
#include <QVBoxLayout>

#include "programs/yPlatformTools/Contacts.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "ui/widgets/KWTools.h"

yMarkAboutUsChildFrame::yMarkAboutUsChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
{
    auto *product = new QLabel(QStringLiteral("签章客户端软件"));
    product->setFont(themeFont(18));
    auto *rows = new QVBoxLayout(this);
    rows->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(20), dpiScaled(10));
    rows->setSpacing(dpiScaled(14));
    rows->addWidget(newHeading(QStringLiteral("关于我们")));
    rows->addSpacing(dpiScaled(10));
    rows->addWidget(product);
    rows->addWidget(newValue(QStringLiteral("版本: V") + installedSetting("Global", "Version")));
    rows->addWidget(new QLabel(QStringLiteral("本程序是自由软件，按 GNU AGPL 第 3 版授权使用")));
    rows->addSpacing(dpiScaled(30));
    if (QWidget *contacts = newContacts({ "网址：", "座机号码：", "邮箱：" })) {
        rows->addWidget(newHeading(QStringLiteral("联系我们")));
        rows->addWidget(contacts);
    }
    rows->addStretch(1);
}
