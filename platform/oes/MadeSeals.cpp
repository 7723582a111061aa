// Seals that are made while the reader runs.
#include <algorithm>

#include <QHash>
#include <QMutex>

#include "base/KWSecret.h"
#include "platform/oes/Exports.h"
#include "platform/softseal/Component.h"
#include "platform/softseal/CustomFields.h"
#include "platform/softseal/SealRecord.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"

// The thirteen outputs of an entry.
struct SealOutputs {
    std::array<char *, sealTextCount> buffers;
    std::array<int *, sealTextCount> lengths;

    bool asksForLengths() const
    {
        return std::all_of(buffers.begin(), buffers.end(), [](const char *buffer) { return !buffer; });
    }
    int give(const SoftSealEntry &seal) const
    {
        const auto texts = sealTexts(seal);
        int code = SoftOk;
        for (size_t i = 0; i < texts.size() && code == SoftOk; ++i)
            code = ::give(texts[i], buffers[i], lengths[i]);
        return code;
    }
};

#define SEAL_OUTPUTS                                                                                         \
    {                                                                                                        \
        { es_id, name, type, image_data, image_type, width, height, create_date, creator, valid_begin,       \
            valid_end, seal_data_type, seal_data_b64 },                                                      \
        {                                                                                                    \
            es_id_len, name_len, type_len, image_data_len, image_type_len, width_len, height_len,            \
                create_date_len, creator_len, valid_begin_len, valid_end_len, seal_data_type_len,            \
                seal_data_b64_len                                                                            \
        }                                                                                                    \
    }

static int makeHandwrittenSeal(SoftSealEntry *seal)
{
    QByteArray reply;
    ComponentReply drawing;
    // At another program's counter the next customer writes at the same desk.
    const bool isHosted = customField("SoftType") == "04";
    int code = runComponent("yHandwriting", isHosted ? R"({"Templates":"0"})" : "{}", &reply);
    if (code != SoftOk)
        return code == SoftCancelled ? SoftCancelled : SoftNoWindow;
    code = readReply(&reply, &drawing);
    if (code == SoftOk && !drawing.subjectId.isEmpty())
        code = core().unlock(drawing.subjectId, drawing.pin);
    wipeSecret(&drawing.pin);
    if (code != SoftOk)
        return code;
    return core().makeSeal(drawing.subjectId, ESealGM::kindOfHandwriting(), "手写签名", drawing.picture,
        drawing.widthMM, drawing.heightMM, seal);
}

int OES_HandWrite(OES_SEAL_TEXTS)
{
    static thread_local SoftSealEntry made; // between this thread's two calls
    const SealOutputs outputs = SEAL_OUTPUTS;
    if (outputs.asksForLengths()) {
        const int code = makeHandwrittenSeal(&made);
        if (code != SoftOk)
            return code;
    }
    return made.esID.isEmpty() ? int(SoftBadArgument) : outputs.give(made);
}

int OES_CommonSeal2GMSeal(const char *seal_id, OES_SEAL_TEXTS)
{
    static QMutex mutex;
    static QHash<QByteArray, SoftSealEntry> converted;
    const SealOutputs outputs = SEAL_OUTPUTS;
    SoftSealEntry picture, seal;
    if (!core().seal(seal_id, &picture))
        return SoftNoSeal;
    const QDateTime now = QDateTime::currentDateTime();
    if (picture.isGM() || now < picture.from || now > picture.to)
        return SoftBadSeal;
    {
        const QMutexLocker lock(&mutex);
        seal = converted.value(seal_id);
    }
    if (seal.esID.isEmpty() || !core().seal(seal.esID, &seal)) {
        const int code = core().makeSeal(picture.subjectId, seal_standards().back().kind, picture.name,
            picture.picture, picture.widthMM, picture.heightMM, &seal);
        if (code != SoftOk)
            return code;
        const QMutexLocker lock(&mutex);
        converted.insert(seal_id, seal);
    }
    return outputs.give(seal);
}

int OES_MakeSealData(const char *name, OES_IN(picture), int width_mm, int height_mm, const char *type,
    OES_OUT(seal), OES_OUT(seal_id))
{
    static thread_local SoftSealEntry made; // between this thread's two calls
    (void)type;                             // the picture tells it
    if (!seal && !seal_id) {
        const int code = core().makeSeal(
            {}, seal_standards().back().kind, name, TAKE(picture), width_mm, height_mm, &made);
        if (code != SoftOk)
            return code;
    }
    return made.esID.isEmpty() ? int(SoftBadArgument)
                               : firstOf({ GIVE(seal, made.data), GIVE(seal_id, made.esID) });
}
