// Lists of seals and certificates, and what stands in seals.
#include <atomic>
#include <memory>

#include "platform/oes/Exports.h"
#include "platform/softseal/Neighbour.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"

// Written by OES_SetFileType and read whenever a list is made; atomic, since callers may do both
// from different threads.
static std::atomic<int> fileType{ 0 }; // what the seals are for

// Takes any number without a check. Only 4 makes a difference to sealList, and it acts on the next
// list that is asked for.
int OES_SetFileType(int kind)
{
    fileType = kind;
    return SoftOk;
}

// ---- lists: id 0 name 0 … 0 ----

static QByteArray sealList()
{
    const int pdf = 4; // which alone takes a mere picture
    QByteArray list;
    for (const SoftSealEntry &seal : core().seals()) {
        // A seal that isn't GM is listed only while the file type is 4; GM seals are listed for
        // every type.
        if (seal.isGM() || fileType == pdf)
            list += seal.esID + '\0' + seal.name + '\0';
    }
    // The extra zero ends the list. One seal with id 1001 and name ab gives 1001, 0, ab, 0, 0,
    // which is nine bytes; no seals at all give a single zero.
    return list + '\0';
}

int OES_GetSealList(OES_OUT(list)) { return GIVE(list, sealList()); }
int OESV4_GetSealList(void *, OES_OUT(list)) { return GIVE(list, sealList()); }
int OES_PlatformGetSealList(OES_TEXT(list)) { return GIVE(list, sealList()); }

// Reads the sign and then the encrypt certificate of each holder and hands over those that open;
// the others are skipped without an error. Both arguments of use live only for that call, so a
// callback has to copy what it keeps.
template <typename Use> static void forEachCertificate(const QList<SoftSubject> &holders, const Use &use)
{
    const SoftStore store;
    for (const SoftSubject &subject : holders) {
        for (const char *name : { "sign", "encrypt" }) {
            const QByteArray der = store.certificate(subject.id, name);
            yCertificate certificate;
            if (certificate.open(der))
                use(certificate, der);
        }
    }
}

int OESV4_GetCertList(void *, OES_OUT(list))
{
    // Pairs of key identifier and subject name, laid out like the list of seals. A holder can give
    // two pairs, one for each of his certificates.
    QByteArray certificates;
    forEachCertificate(
        core().certificateHolders(), [&certificates](const yCertificate &certificate, const QByteArray &) {
            certificates += QByteArray::fromStdString(certificate.getSubjectKeyId()) + '\0'
                + QByteArray::fromStdString(certificate.getSubjectName()) + '\0';
        });
    return GIVE(list, certificates + '\0');
}

int OESV4_GetCertById(void *, OES_IN(cert_id), OES_OUT(cert))
{
    // Lower-cased so that a caller may write the identifier in capitals. The comparison below is
    // exact, so it counts on getSubjectKeyId giving small letters.
    const std::string wanted = TAKE(cert_id).toLower().toStdString();
    QByteArray found;
    forEachCertificate(
        core().subjects(0, core().chosen()), [&](const yCertificate &certificate, const QByteArray &der) {
            // Without the check for empty, a certificate that has no identifier would match a call
            // that names none. The walk doesn't stop at a match, so the last one would win.
            if (!wanted.empty() && certificate.getSubjectKeyId() == wanted)
                found = der;
        });
    return found.isEmpty() ? int(SoftNoCertificate) : GIVE(cert, found);
}

// ---- one seal ----

int OES_GetSeal(OES_IN(seal_id), OES_OUT(seal))
{
    SoftSealEntry entry;
    return core().seal(TAKE(seal_id), &entry) ? GIVE(seal, entry.data) : int(SoftNoSeal);
}

static bool measure(const QByteArray &png, int *width, int *height)
{
    using Measure = bool (*)(const QByteArray &, int *, int *);
    // Looked up once, and the result is kept for the life of the process, even a null one; then
    // every measurement fails. The type has to agree with sizeOfPng in SealPicture.h, because the
    // compiler can't compare a function found by name.
    static const auto sizeOfPng = neighbourFunction<Measure>("libSealPictures.so", "sizeOfPng");
    return sizeOfPng && sizeOfPng(png, width, height);
}

// A seal, or the PNG that stands for one that is a mere picture.
static int giveImage(const QByteArray &seal, OES_OUT(picture), OES_OUT(type), int *width_mm, int *height_mm)
{
    // Null means that the data is no seal in a known format; it may still be a mere picture, which
    // the rest of the function looks into.
    const std::unique_ptr<eSeal> parsed(ESealGM::createSealByData(seal));
    if (parsed) {
        giveSize(parsed->getPictureWidth(), width_mm);
        giveSize(parsed->getPictureHeight(), height_mm);
        return firstOf({ GIVE(picture, QByteArray::fromStdString(parsed->getPictureData())),
            GIVE(type, QByteArray::fromStdString(parsed->getPictureType()).toLower()) });
    }
    // The store goes first because it records the size the seal was given: a PNG entered there as
    // 30 by 20 mm is reported so, whatever resolution the file itself states.
    for (const SoftSubject &holder : core().subjects(0)) { // whether it is listed or not
        for (const SoftSealEntry &entry : core().seals(holder.id)) {
            if (entry.data == seal) {
                giveSize(entry.widthMM, width_mm);
                giveSize(entry.heightMM, height_mm);
                return firstOf({ GIVE(picture, seal), GIVE(type, "png") });
            }
        }
    }
    // A picture that isn't in the store has only its own resolution to go by. When it can't be
    // measured either, the data is neither seal nor picture.
    int width = 0, height = 0;
    if (!measure(seal, &width, &height))
        return SoftBadSeal;
    giveSize(width, width_mm);
    giveSize(height, height_mm);
    return firstOf({ GIVE(picture, seal), GIVE(type, "png") });
}

int OES_GetSealImage(OES_IN(seal), int, OES_OUT(picture), int *width_mm, int *height_mm)
{
    // The type isn't wanted here: with a null length, give() writes nothing and returns SoftOk.
    return giveImage(TAKE(seal), picture, picture_len, nullptr, nullptr, width_mm, height_mm);
}

int OESV4_GetSealImage(void *, OES_IN(seal), const unsigned char *, int, OES_OUT(picture), OES_OUT(type),
    int *width_mm, int *height_mm)
{
    return giveImage(TAKE(seal), picture, picture_len, type, type_len, width_mm, height_mm);
}

int OESV4_GetSealImageById(
    void *, OES_IN(seal_id), OES_OUT(picture), OES_OUT(type), int *width_mm, int *height_mm)
{
    SoftSealEntry entry;
    // The entry's data takes the same path as data from a caller, so a mere picture can be fetched
    // by its id too.
    return core().seal(TAKE(seal_id), &entry)
        ? giveImage(entry.data, picture, picture_len, type, type_len, width_mm, height_mm)
        : int(SoftNoSeal);
}

static QByteArray firstSigner(const eSeal &seal)
{
    const QList<std::string> &list = seal.getCertList();
    return list.isEmpty() ? QByteArray() : QByteArray::fromStdString(list.first());
}

int OES_GetSealInfo(OES_IN(seal), OES_OUT(seal_id), OES_OUT(version), OES_OUT(vender_id), OES_OUT(seal_type),
    OES_OUT(seal_name), OES_OUT(cert_info), OES_OUT(valid_start), OES_OUT(valid_end), OES_OUT(signed_date),
    OES_OUT(signer_name), OES_OUT(sign_method))
{
    const std::unique_ptr<eSeal> parsed(ESealGM::createSealByData(TAKE(seal)));
    if (!parsed)
        return SoftBadSeal;
    // The braces have every GIVE run, in this order, before firstOf gets the codes. One short
    // buffer therefore doesn't keep the later values from being handed out. The signer_name field
    // is filled from getCert().
    return firstOf({ GIVE(seal_id, QByteArray::fromStdString(parsed->getEsID())),
        GIVE(version, QByteArray::number(parsed->getVersion())),
        GIVE(vender_id, QByteArray::fromStdString(parsed->getVid())),
        GIVE(seal_type, QByteArray::number(parsed->getType())),
        GIVE(seal_name, QByteArray::fromStdString(parsed->getName())), GIVE(cert_info, firstSigner(*parsed)),
        GIVE(valid_start, timeBytes(parsed->getValidStart())),
        GIVE(valid_end, timeBytes(parsed->getValidEnd())),
        GIVE(signed_date, timeBytes(parsed->getCreateDate())),
        GIVE(signer_name, QByteArray::fromStdString(parsed->getCert())),
        GIVE(sign_method, QByteArray::fromStdString(parsed->getSignatureAlgorithm())) });
}

int OESV4_GetSealInfoById(void *, OES_IN(seal_id), OES_OUT(version), OES_OUT(vender_id), OES_OUT(seal_type),
    OES_OUT(seal_name), OES_OUT(cert_list), OES_OUT(signed_date), OES_OUT(valid_start), OES_OUT(valid_end),
    OES_OUT(signer_name), OES_OUT(sign_method), OES_OUT(signature))
{
    SoftSealEntry entry;
    if (!core().seal(TAKE(seal_id), &entry))
        return SoftUnknownSeal;
    const std::unique_ptr<eSeal> parsed(ESealGM::createSealByData(entry.data));
    if (!parsed)
        return SoftBadSeal;
    // OES_GetSealInfo has no place for the signature, so it is given first; if its buffer is too
    // short, the other fields are left untouched.
    const int code = GIVE(signature, QByteArray::fromStdString(parsed->getSignature()));
    // The two functions order their dates differently: signed_date stands before valid_start here
    // and after valid_end there. Match the arguments by name when changing either. The id is
    // passed as null because the caller already has it.
    return code ? code
                : OES_GetSealInfo(reinterpret_cast<const unsigned char *>(entry.data.constData()),
                    entry.data.size(), nullptr, nullptr, version, version_len, vender_id, vender_id_len,
                    seal_type, seal_type_len, seal_name, seal_name_len, cert_list, cert_list_len, valid_start,
                    valid_start_len, valid_end, valid_end_len, signed_date, signed_date_len, signer_name,
                    signer_name_len, sign_method, sign_method_len);
}
