/*
 * Finds the provider that can check a signature and puts questions to it through the manager,
 * doing without one where there is none. judgeSeal lists the providers, chooses one by the
 * signature's company and has the engine verify inside askBriefly. askProviders instead runs a
 * question as the document's work, with a way to give up. signingTimeText stands apart and only
 * converts times.
 */
#include "document/fixed/SignatureProvider.h"

#include <QDateTime>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "base/KWProgress.h"
#include "base/KWText.h"
#include "document/InstalledProviders.h"
#include "document/model/KWDocument.h"
#include "document/model/KWEngine.h"

static IKWOESManager *manager() { return kwGlobal() ? kwGlobal()->oesManager() : nullptr; }

stOESRefs providerRefs()
{
    stOESRefs refs;
    IKWOESManager *oes = manager();
    if (!oes || oes->loadProviders() != 0)
        return refs;
    const stOESInfo *current = oes->currentProvider();
    for (const stOESInfo *provider : oes->providers()) {
        const stOESRef ref = { provider->oesEntries, provider->name };
        // The current provider goes to the front, because checkingProvider falls back on the
        // first.
        provider == current ? refs.prepend(ref) : refs.append(ref);
    }
    return refs;
}

void askBriefly(const std::function<void()> &operation)
{
    manager() ? manager()->askBriefly(operation) : operation();
}

void askProviders(KWDocument *document, const QString &text, const std::function<void()> &operation,
    std::atomic<bool> *stopped)
{
    KWProgress waiting;
    waiting.giveUp = [&waiting, stopped] {
        // Without `stopped`, the progress isn't marked as stopped either, and only the manager
        // hears of it.
        if (stopped)
            waiting.stopped = *stopped = true; // the engine asks, too
        if (manager())
            manager()->giveUp();
    };
    document->work(text, operation, &waiting);
}

void judgeSeal(kwpw_document *document, kwpw_sign *signature)
{
    const QString company = QString::fromUtf8(kwEngine()->sign_get_company(document, signature));
    const stOESRef provider = checkingProvider(providerRefs(), company, QString());
    // With no providers at all the reference has no entries, and the seal stays unjudged.
    if (provider.oesEntries)
        askBriefly([&] { kwEngine()->verify_signature(document, provider.oesEntries, signature, 0); });
}

QString signingTimeText(const char *time, QString *zone)
{
    QString text = QString::fromLatin1(time);
    const bool zoned = text.endsWith(QLatin1Char('Z'));
    text.chop(zoned ? 1 : 0);
    QDateTime when = QDateTime::fromString(text, QStringLiteral("yyyyMMddhhmmss"));
    if (zoned) {
        // Keeps the digits and only declares them UTC; the next step moves them. Eight hours east,
        // 083000 becomes 163000.
        when.setTimeSpec(Qt::UTC);
        when = when.toLocalTime();
    }
    if (zone)
        *zone = zoned && when.isValid() ? zoneOf(when) : QString();
    return when.isValid() ? timeToText(when) : QString();
}
