/*
 * Keeps the process's one soft seal: who is chosen, which keys are unlocked and which seals were
 * lately made, all under one mutex, while subjects and stored seals are read afresh from
 * SoftStore. Operations that need a key go through needKeys, which takes an unlocked one or has
 * login ask the user and unlock it. sign and rawSign then build the value with SignedValue's
 * functions and pass it through verify before they report success. Output arguments may be filled
 * even on failure, so callers must go by the code.
 */
#include "platform/softseal/SoftSeal.h"

#include <algorithm>

#include <openssl/rand.h>

#include "base/CJsonObject.h"
#include "base/KWSecret.h"
#include "base/KWXmlConfig.h"
#include "platform/softseal/Certificates.h"
#include "platform/softseal/Component.h"
#include "platform/softseal/SealMaker.h"
#include "platform/softseal/SignedValue.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"

static const QByteArray nobody = QByteArrayLiteral("?"); // no subject can have this id

SoftSeal &SoftSeal::instance()
{
    static auto *core = new SoftSeal; // callers' threads may outlive main()
    return *core;
}

QByteArray SoftSeal::errorText(unsigned int code)
{
    // The warning comes with 1 to 3 tries left: at 3 it is added, at 4 or 0 the plain text stands
    // alone.
    const int left = triesLeft(), few = 3;
    return code == SoftWrongPin && left > 0 && left <= few
        ? softErrorText(code) + "，再输错 " + QByteArray::number(left) + " 次，钥匙将被锁定"
        : softErrorText(code);
}

// ---- subjects and seals ----

QList<SoftSubject> SoftSeal::subjects(int type, const QByteArray &id)
{
    QList<SoftSubject> all = SoftStore().subjects();
    // Type 0 and an empty id each switch their own test off, so with both all subjects stay.
    const auto other = [&](const SoftSubject &subject) {
        return (type && subject.type != type) || (!id.isEmpty() && subject.id != id);
    };
    all.erase(std::remove_if(all.begin(), all.end(), other), all.end());
    return all;
}

QList<SoftSealEntry> SoftSeal::seals(const QByteArray &subjectId)
{
    const SoftStore store;
    const QByteArray wanted = subjectId.isEmpty() ? chosen() : subjectId;
    // After chooseNobody the chosen id is not empty but "?", so this looks up a subject that does
    // not exist and the list comes out empty, not filled with everybody's seals.
    if (!wanted.isEmpty())
        return store.seals(wanted);
    QList<SoftSealEntry> all;
    const bool isOnKeys = platformSource("SourceSeal") == FromKeys; // the server has everybody's
    for (const SoftSubject &subject : subjects(isOnKeys ? 1 : 0))
        all += store.seals(subject.id);
    return all;
}

QList<SoftSubject> SoftSeal::certificateHolders()
{
    QList<SoftSubject> all = subjects(0, chosen());
    const KWPlatformSource source = platformSource("SourceCert");
    const int preferred = source == FromKeys ? 1 : 2;
    // Stable, so that subjects keep their order within each group: with type 2 preferred, types 1,
    // 2, 1, 2 become 2, 2, 1, 1.
    if (source != FromAnywhere) // the others stay in the list: who has only an account finds himself there
        std::stable_partition(all.begin(), all.end(),
            [preferred](const SoftSubject &subject) { return subject.type == preferred; });
    return all;
}

bool SoftSeal::seal(const QByteArray &esID, SoftSealEntry *out)
{
    QList<SoftSealEntry> all;
    {
        // Copied under the mutex, so that the search and the reading of the store below hold up no
        // other thread.
        const QMutexLocker lock(&m_mutex);
        all = m_made;
    }
    const SoftStore store;
    const auto wanted = [&esID](const SoftSealEntry &entry) { return entry.esID == esID; };
    auto found = std::find_if(all.cbegin(), all.cend(), wanted);
    // A seal made in this process is found first, and then the store is not searched at all.
    for (const SoftSubject &subject : found == all.cend() ? store.subjects() : QList<SoftSubject>()) {
        all = store.seals(subject.id);
        // The new list has made the old iterator invalid, so it must be set again before it is
        // compared with the end.
        found = std::find_if(all.cbegin(), all.cend(), wanted);
        if (found != all.cend())
            break;
    }
    if (found == all.cend())
        return false;
    *out = *found;
    return true;
}

static QByteArray certificateHolder(const QByteArray &certId)
{
    const SoftStore store;
    for (const SoftSubject &subject : store.subjects()) {
        yCertificate certificate;
        // The id is compared in lower case, so callers may pass either case. An empty id is turned
        // away first, or it would fit a certificate that has no key id.
        if (!certId.isEmpty() && certificate.open(store.certificate(subject.id, "sign"))
            && certificate.getSubjectKeyId() == certId.toLower().toStdString())
            return subject.id;
    }
    return {};
}

QByteArray SoftSeal::holder(const QByteArray &id)
{
    SoftSealEntry entry;
    // The id is tried as a seal's before it is tried as a certificate's.
    return seal(id, &entry) ? entry.subjectId : certificateHolder(id);
}

void SoftSeal::choose(const QByteArray &subjectId)
{
    const QMutexLocker lock(&m_mutex);
    m_chosen = subjectId;
}

void SoftSeal::chooseNobody() { choose(nobody); }

QByteArray SoftSeal::chosen()
{
    const QMutexLocker lock(&m_mutex);
    return m_chosen;
}

// ---- keys ----

int SoftSeal::unlock(const QByteArray &subjectId, const QByteArray &pin)
{
    SoftStore store;
    const QByteArray wanted = subjectId.isEmpty() ? chosen() : subjectId;
    QList<QByteArray> ids{ wanted };
    // With neither an id nor a choice, the PIN is tried on every subject of the store.
    if (wanted.isEmpty()) {
        ids.clear();
        for (const SoftSubject &subject : store.subjects())
            ids.append(subject.id);
    }
    QHash<QByteArray, SubjectKeys> opened;
    const int code = readKeys(&store, ids, pin, &opened);
    // Taken only after the PIN has been tried, so that other threads can go on working meanwhile.
    // Whatever was opened is kept without a look at the code, and replaces keys the subject had
    // here.
    const QMutexLocker lock(&m_mutex);
    for (auto each = opened.cbegin(); each != opened.cend(); ++each)
        m_keys.insert(each.key(), each.value());
    return code;
}

bool SoftSeal::isUnlocked(const QByteArray &subjectId)
{
    const QMutexLocker lock(&m_mutex);
    return m_keys.contains(subjectId);
}

void SoftSeal::lock()
{
    const QMutexLocker lock(&m_mutex);
    m_keys.clear();
}

int SoftSeal::changePin(const QByteArray &subjectId, const QByteArray &oldPin, const QByteArray &newPin)
{
    SoftStore store;
    // The colons reach the free function; without them the name would mean this method.
    return ::changePin(&store, subjectId, oldPin, newPin);
}

int SoftSeal::login(QByteArray *subjectId, bool removes)
{
    neb::CJsonObject request{ { "ymUnit", "yUserLogin" }, { "Model", "0" } };
    if (!subjectId->isEmpty()) { // nobody else's PIN would help
        // Checked before the dialog appears, so that nobody is asked for the PIN of a subject that
        // does not exist.
        if (subjects(0, *subjectId).isEmpty())
            return SoftNoCertificate;
        request.Add("ID", subjectId->toStdString());
        request.Add("Type", std::to_string(subjects(0, *subjectId).value(0).type));
    }
    if (removes)
        request.Add("Purpose", "CancelSeal");
    QByteArray reply;
    int code = runComponent("yUserLogin", QByteArray::fromStdString(request.ToString()), &reply);
    ComponentReply user;
    if (code == SoftOk)
        code = readReply(&reply, &user);
    // A reply without a subject counts as a wrong PIN. Otherwise the PIN is tried here again,
    // since only unlock puts the keys into m_keys.
    if (code == SoftOk)
        code = user.subjectId.isEmpty() ? int(SoftWrongPin) : unlock(user.subjectId, user.pin);
    // Reached on success and failure alike, so the PIN does not stay in memory; an early return
    // put above this line would have to wipe it too.
    wipeSecret(&user.pin);
    if (code == SoftOk)
        *subjectId = user.subjectId;
    return code;
}

// The subject's keys, or those of any unlocked one. Else the user is asked, with the mutex free.
int SoftSeal::needKeys(QByteArray *subjectId, SubjectKeys *keys, bool removes)
{
    // Fills an empty id with the chosen subject, or else with any unlocked one, in no particular
    // order. The id stays filled even if the key is locked, so login then asks for that subject
    // alone. A missing entry yields empty keys, which the last line tells as false.
    const auto take = [&] {
        const QMutexLocker lock(&m_mutex);
        if (subjectId->isEmpty())
            *subjectId = !m_chosen.isEmpty() ? m_chosen
                : m_keys.isEmpty()           ? QByteArray()
                                             : m_keys.constBegin().key();
        *keys = m_keys.value(*subjectId);
        return bool(keys->sign);
    };
    // With the key unlocked nobody is asked, so `removes` has no effect then.
    if (take())
        return SoftOk;
    // A copy, so that the caller's id is left alone when login fails.
    QByteArray user = *subjectId;
    const int code = login(&user, removes);
    if (code != SoftOk)
        return code;
    if (subjectId->isEmpty())
        *subjectId = user;
    return take() ? SoftOk : SoftWrongPin; // he may be another one
}

// ---- signing ----

int SoftSeal::sign(const QByteArray &esID, const QByteArray &property, const QByteArray &digest,
    const QDateTime &time, QByteArray *signedValue)
{
    const int digestLength = 32;
    SoftSealEntry entry;
    if (!seal(esID, &entry))
        return SoftUnknownSeal;
    // Seals not of a GM type get no parser here and are refused.
    const std::unique_ptr<eSeal> parsed(entry.isGM() ? ESealGM::createSealByData(entry.data) : nullptr);
    if (!parsed)
        return SoftBadSeal;
    // The seal and the digest are checked before the key is asked for, so that the user does not
    // type a PIN for a signature that cannot be made.
    if (const int code = parsed->verify())
        return code;
    if (digest.size() != digestLength)
        return SoftBadArgument;
    SubjectKeys keys;
    // The id comes from the seal and not from the choice, so only the keys of the seal's own
    // subject will do.
    const int code = needKeys(&entry.subjectId, &keys);
    if (code != SoftOk)
        return code;
    const Signer signer{ SoftStore().certificate(entry.subjectId, "sign"), keys.sign };
    if (signer.certificate.isEmpty())
        return SoftNoCertificate;
    *signedValue = signWithSeal(
        entry, signer, property, digest, time.isValid() ? time : QDateTime::currentDateTime());
    return verify(digest, *signedValue); // what nobody would accept is no signature
}

int SoftSeal::signData(const QByteArray &subjectId, const QByteArray &data, QByteArray *signature)
{
    QByteArray id = subjectId;
    SubjectKeys keys;
    const int code = needKeys(&id, &keys);
    if (code != SoftOk)
        return code;
    *signature = sm2Sign(keys.sign, data);
    // The data itself goes to sm2Sign, not a digest of it. An empty signature means that signing
    // was refused.
    return signature->isEmpty() ? int(SoftBadArgument) : int(SoftOk);
}

int SoftSeal::rawSign(const QByteArray &certId, const QByteArray &digest, QByteArray *signedValue)
{
    QByteArray id = certificateHolder(certId);
    if (id.isEmpty())
        return SoftNoCertificate;
    // Unlike sign, this takes a digest of any length but zero.
    if (digest.isEmpty())
        return SoftBadArgument;
    SubjectKeys keys;
    const int code = needKeys(&id, &keys);
    if (code != SoftOk)
        return code;
    *signedValue = signPlainly(
        { SoftStore().certificate(id, "sign"), keys.sign }, digest, QDateTime::currentDateTime());
    return verify(digest, *signedValue);
}

int SoftSeal::makeSeal(const QByteArray &subjectId, int sealDataType, const QByteArray &name,
    const QByteArray &png, int widthMM, int heightMM, SoftSealEntry *out)
{
    const int years = 10;
    const QDateTime now = QDateTime::currentDateTime();
    // Eight random bytes become an id of 16 hexadecimal digits.
    unsigned char number[8];
    SoftSealEntry entry;
    entry.subjectId = subjectId;
    SubjectKeys keys;
    const int code = needKeys(&entry.subjectId, &keys);
    if (code != SoftOk)
        return code;
    // Looks at the first four bytes of the picture only, and fills the id's bytes in the same
    // condition.
    if (!png.startsWith("\x89PNG") || RAND_bytes(number, sizeof number) != 1)
        return SoftBadArgument;
    entry.esID = QByteArray(reinterpret_cast<char *>(number), sizeof number).toHex();
    entry.name = name;
    entry.picture = png;
    entry.sealDataType = sealDataType;
    entry.widthMM = widthMM;
    entry.heightMM = heightMM;
    entry.from = now;
    entry.to = now.addYears(years);
    const SoftStore store;
    const std::vector<std::string> makers = store.makers();
    // The maker is the listed certificate whose public key belongs to the maker key unlocked with
    // the subject's.
    const auto maker = std::find_if(makers.begin(), makers.end(), [&keys](const std::string &one) {
        return EVP_PKEY_eq(certificateKey(QByteArray::fromStdString(one)).get(), keys.maker.get()) == 1;
    });
    if (maker == makers.end()) // the key has come from another store without its maker's certificate
        return eSeal::MakerRefused;
    // Comes after the fields above are set, since it works on the entry itself.
    if (!buildSeal(store.certificate(entry.subjectId, "sign"), QByteArray::fromStdString(*maker), keys.maker,
            &entry))
        return SoftBadArgument;
    const int kept = 100; // a counter makes one for every customer, and none is used for long
    const QMutexLocker lock(&m_mutex);
    // Makes room before adding, so the list never holds more than 100: the 101st seal drives out
    // the oldest, which seal() then finds only if the store has it.
    while (m_made.size() >= kept)
        m_made.removeFirst();
    m_made.append(entry);
    *out = entry;
    return SoftOk;
}
