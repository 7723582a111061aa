/*
 * Fetches seals through the program's one seal manager and turns them into records and into
 * entries of a picture strip. Both ways of naming a seal end in the takeSeal() that goes by
 * identifier; the one by place only looks the identifier up first. showSeals() takes a provider's
 * seals that way and adds the owner and the last day, read from the seal's own data. whyNotToday()
 * reads the same data for a single record.
 */
#include "ui/signing/SealProviders.h"

#include <memory>

#include "base/IKWGlobalManager.h"
#include "base/KWText.h"
#include "base/PictureFile.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"
#include "ui/widgets/KWPictureStrip.h"

IKWOESManager *sealProviders() { return kwGlobal() ? kwGlobal()->oesManager() : nullptr; }

stSealData providerRecord(const stOESInfo *provider)
{
    stSealData record;
    record.oesEntries = provider->oesEntries;
    record.providerName = provider->name;
    return record;
}

bool takeSeal(int index, stSealData *record, stOESInfo *provider)
{
    IKWOESManager *manager = sealProviders();
    // A provider that was passed wins; the manager's current one stands in only for null. With
    // neither provider nor manager the holder is null and the answer is false.
    const stOESInfo *holder = provider || !manager ? provider : manager->currentProvider();
    if (!holder || index < 0 || index >= holder->seals.size())
        return false;
    record->sealIndex = index;
    return takeSeal(holder->seals[index].first, record, provider);
}

bool takeSeal(const QByteArray &id, stSealData *record, stOESInfo *provider)
{
    IKWOESManager *manager = sealProviders();
    const stOESInfo *holder = provider || !manager ? provider : manager->currentProvider();
    KWOESSealData seal;
    if (!holder || !manager->getSealDataById(id, &seal, provider))
        return false;
    // sealIndex is left alone here: an identifier does not tell the place in the list.
    record->oesEntries = holder->oesEntries;
    record->providerName = holder->name;
    record->sealData = seal.sealData;
    record->sealId = seal.sealId;
    record->sealImage = seal.sealImage;
    record->widthMM = seal.widthMM;
    record->heightMM = seal.heightMM;
    record->sealIdText = QString::fromUtf8(seal.sealId);
    record->sealName = QString::fromUtf8(seal.sealName);
    return true;
}

static QString dayText(const QDateTime &time) { return timeToText(time, "yyyy-MM-dd"); }

// The company, or a person's name. Seals that list only digests of their signers don't tell.
static QString ownerOf(const eSeal &seal)
{
    yCertificate signer;
    if (seal.getCertList().isEmpty() || !signer.open(QByteArray::fromStdString(seal.getCertList().first())))
        return QString();
    const std::string company = signer.getSubjectO();
    return QString::fromStdString(company.empty() ? signer.getSubjectCN() : company);
}

static QStringList factsOf(const stSealData &record)
{
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(record.sealData));
    if (!seal || !seal->getValidEnd().isValid())
        return {};
    const bool isOver = seal->getValidEnd() < QDateTime::currentDateTime();
    return { ownerOf(*seal),
        (isOver ? QStringLiteral("%1 已过期") : QStringLiteral("至 %1")).arg(dayText(seal->getValidEnd())) };
}

QString whyNotToday(const stSealData &record)
{
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(record.sealData));
    // A seal that cannot be read, or that has no end date, raises no objection here.
    if (!seal || !seal->getValidEnd().isValid() || seal->isValidAt(QDateTime::currentDateTime()))
        return QString();
    return seal->getValidEnd() < QDateTime::currentDateTime()
        ? QStringLiteral("该印章已于 %1 过期，不能盖章").arg(dayText(seal->getValidEnd()))
        : QStringLiteral("该印章从 %1 起才有效，现在不能盖章").arg(dayText(seal->getValidStart()));
}

void showSeals(stOESInfo *provider, KWPictureStrip *strip)
{
    strip->clear();
    for (int i = 0; provider && i < provider->seals.size(); ++i) {
        stSealData seal;
        // The entry is added even if the seal could not be fetched, so that place i in the strip
        // stays seal i of the provider.
        takeSeal(i, &seal, provider);
        const QImage picture = pictureOf(seal.sealImage);
        const QSizeF size(double(seal.widthMM), double(seal.heightMM));
        // Without a width or a height in millimetres the picture's size in pixels stands in.
        strip->add(picture, size.isEmpty() ? picture.size() : size,
            QString::fromUtf8(provider->seals[i].second), factsOf(seal));
    }
    strip->setCurrent(0);
}
