#include "ui/signing/SealProviders.h"

#include "base/IKWGlobalManager.h"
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

void showSeals(stOESInfo *provider, KWPictureStrip *strip)
{
    strip->clear();
    for (int i = 0; provider && i < provider->seals.size(); ++i) {
        stSealData seal;
        takeSeal(i, &seal, provider);
        const QImage picture = QImage::fromData(seal.sealImage);
        const QSizeF size(double(seal.widthMM), double(seal.heightMM));
        strip->add(
            picture, size.isEmpty() ? picture.size() : size, QString::fromUtf8(provider->seals[i].second));
    }
    strip->setCurrent(0);
}
