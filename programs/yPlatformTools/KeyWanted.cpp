#include "programs/yPlatformTools/KeyWanted.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QToolButton>

#include "programs/yPlatformTools/PageParts.h"
#include "ui/widgets/KWTools.h"

KeyWanted::KeyWanted(const QString &purpose)
{
    auto *picture = new QLabel;
    picture->setPixmap(
        svgPixmap(themeFile(QStringLiteral("programs/ukey.svg")), dpiScaled(144), dpiScaled(60)));
    QToolButton *refresh = newRefreshButton(purpose);
    refresh->setObjectName(QStringLiteral("UkeyListRefreshBtn2"));
    connect(refresh, &QToolButton::clicked, this, &KeyWanted::refreshWanted);
    auto *line = new QHBoxLayout;
    line->addStretch(1);
    line->addWidget(new QLabel(QStringLiteral("请插入Ukey，点击")));
    line->addWidget(refresh);
    line->addWidget(new QLabel(purpose));
    line->addStretch(1);
    auto *rows = new QVBoxLayout(this);
    rows->setSpacing(dpiScaled(16));
    rows->addStretch(2);
    rows->addWidget(picture, 0, Qt::AlignCenter);
    rows->addLayout(line);
    rows->addStretch(3);
}
