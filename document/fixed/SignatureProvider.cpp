#include "document/fixed/SignatureProvider.h"

#include <QDateTime>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "base/KWProgress.h"
#include "base/KWText.h"
#include "document/model/KWDocument.h"

static IKWOESManager *manager() { return kwGlobal() ? kwGlobal()->oesManager() : nullptr; }

void askBriefly(const std::function<void()> &operation)
{
    manager() ? manager()->askBriefly(operation) : operation();
}

void askProviders(KWDocument *document, const QString &text, const std::function<void()> &operation)
{
    KWProgress waiting;
    waiting.giveUp = [] {
        if (manager())
            manager()->giveUp();
    };
    document->work(text, operation, &waiting);
}

QString signingTimeText(const char *time)
{
    QDateTime utc = QDateTime::fromString(QString::fromLatin1(time), QStringLiteral("yyyyMMddhhmmss'Z'"));
    utc.setTimeSpec(Qt::UTC);
    return utc.isValid() ? timeToText(utc.toLocalTime()) : QString();
}
