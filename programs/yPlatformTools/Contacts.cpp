#include "programs/yPlatformTools/Contacts.h"

#include <memory>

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
    column->setSpacing(dpiScaled(6));
    column->addWidget(picture);
    column->addWidget(new QLabel(caption), 0, Qt::AlignHCenter);
    column->addStretch(1);
    row->addLayout(column);
}

// What the installation doesn't name has no row.
static DetailForm *newAddresses(const ContactCaptions &captions)
{
    auto *form = new DetailForm;
    const QString site = installedSetting("ContactUS", "Website");
    if (!site.isEmpty()) {
        QPushButton *link = newLink(site);
        link->setObjectName(QStringLiteral("WebSite2"));
        QObject::connect(link, &QPushButton::clicked, link, [site] { openWebAddress(site); });
        form->addWidget(QString::fromUtf8(captions.website), link);
    }
    const struct {
        const char *setting, *caption;
    } texts[] = { { "Landline", captions.phone }, { "Email", captions.email } };
    for (const auto &each : texts) {
        const QString text = installedSetting("ContactUS", each.setting);
        if (!text.isEmpty())
            form->addValue(QString::fromUtf8(each.caption))->setText(text);
    }
    return form;
}

QWidget *newContacts(const ContactCaptions &captions)
{
    auto widget = std::make_unique<QWidget>();
    auto *row = new QHBoxLayout(widget.get());
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(dpiScaled(24));
    addCode(row, "OFACQRcode", QStringLiteral("墨川公众号"));
    addCode(row, "WxQRcode", QStringLiteral("企业微信"));
    DetailForm *addresses = newAddresses(captions);
    row->addLayout(addresses, 1);
    return row->count() > 1 || addresses->count() > 0 ? widget.release() : nullptr;
}
