/*
 * Builds a store of users, keys, certificates and seals from a JSON description. makeStore has
 * Maker write everything into a folder beside the target, copies the existing trust files over,
 * and only then renames the folder into place, so a failed run doesn't leave a half-made store
 * under the final name. Inside, the authorities come first because they sign what follows, then
 * each user, then his seals. Any step that fails throws a Refusal, which makeStore turns into an
 * error text.
 */
#include "platform/pictures/StoreMaker.h"

#include <cstdio>

#include <QBuffer>
#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QSet>

#include "base/CJsonObject.h"
#include "base/KWText.h"
#include "base/PictureFile.h"
#include "platform/softseal/Certificates.h"
#include "platform/softseal/SealMaker.h"
#include "platform/pictures/SealPicture.h"
#include "platform/softseal/SubjectKeys.h"
#include "seal/format/eSeal.h"

// Used when the request brings no description of its own.
static const char standard[] = R"({"subjects":[
 {"id":"UK00000001","name":"测试用户","orgName":"测试单位","type":"1","seals":[
  {"esID":"1001","name":"测试单位公章","sealDataType":"3"},
  {"esID":"1002","name":"测试单位合同专用章","sealDataType":"2"}]},
 {"id":"ceshi","name":"测试账号","orgName":"测试单位","type":"2","seals":[
  {"esID":"2001","name":"测试单位财务专用章","sealDataType":"3"}]}]})";

namespace {

// Thrown by must() and caught in makeStore, which hands the reason to its caller.
struct Refusal {
    QString reason;
};

class Maker {
public:
    Maker(const StoreRequest &request, const QString &folder)
        : m_request(request)
        , m_store(folder)
    {
    }
    QStringList make();

private:
    void makeAuthorities();
    void makeSubject(const neb::CJsonObject &description);
    void makeSeal(const neb::CJsonObject &description, const SoftSubject &subject, const QByteArray &signer);
    QByteArray picture(const neb::CJsonObject &description, const QString &name) const;

    // A reference, so the request has to outlive the Maker.
    const StoreRequest &m_request;
    SoftStore m_store;
    Issuer m_root;
    QByteArray m_maker;
    KeyPtr m_makerKey;
    // User ids and seal ids share this set. Seals go in with "seal " before them, and the space,
    // which no id may contain, keeps user 1001 and seal 1001 apart.
    QSet<QByteArray> m_ids;
    QStringList m_lines;
};

} // namespace

static void must(bool done, const char *reason)
{
    if (!done)
        throw Refusal{ QString::fromUtf8(reason) };
}

static const char noDisk[] = "无法写入印章库", noCrypto[] = "无法生成密钥或证书";

// A missing key is no error here: the result of Get isn't looked at, and callers go by the size of
// the list.
static neb::CJsonObject listOf(const neb::CJsonObject &description, const char *key)
{
    neb::CJsonObject list;
    description.Get(key, list);
    return list;
}

void Maker::makeAuthorities()
{
    const KeyPtr rootKey = newSm2Key();
    const CertificateRequest root{ "软印章根证书", "软印章平台", "critical,keyCertSign,cRLSign", true };
    // The root signs itself: its issuer has no certificate yet, only the same key. m_root then
    // serves as issuer for the maker and for all users.
    m_root = { makeCertificate(root, rootKey, { {}, rootKey }), rootKey };
    m_makerKey = newSm2Key();
    m_maker = makeCertificate(
        { "软印章制章中心", "软印章平台", "critical,digitalSignature,nonRepudiation" }, m_makerKey, m_root);
    must(!m_root.certificate.isEmpty() && !m_maker.isEmpty(), noCrypto);
    // Just the certificates are written at this point. The root key stays in memory, while the
    // maker's key is stored along with each user's keys.
    must(m_store.writeAuthority("root", m_root.certificate) && m_store.writeAuthority("maker", m_maker),
        noDisk);
}

void Maker::makeSubject(const neb::CJsonObject &description)
{
    SoftSubject subject;
    subject.id = QByteArray::fromStdString(description("id"));
    subject.name = QByteArray::fromStdString(description("name"));
    subject.orgName = QByteArray::fromStdString(description("orgName"));
    // Any text but 2, also a missing one, makes type 1.
    subject.type = description("type") == "2" ? 2 : 1;
    must(isPlainId(subject.id) && !m_ids.contains(subject.id) && !subject.name.isEmpty(),
        "每个用户需要不重复的 id（字母、数字、- 和 _）和 name");
    m_ids.insert(subject.id);

    // Signing and encryption get separate keys, matching the separate uses named in the two
    // certificates below.
    const SubjectKeys keys{ newSm2Key(), newSm2Key(), m_makerKey };
    const QByteArray signer = makeCertificate(
        { subject.name, subject.orgName, "critical,digitalSignature,nonRepudiation" }, keys.sign, m_root);
    const QByteArray encryption = makeCertificate(
        { subject.name, subject.orgName, "critical,keyEncipherment,dataEncipherment" }, keys.encrypt, m_root);
    // Both are checked before anything of this user is written.
    must(!signer.isEmpty() && !encryption.isEmpty(), "无法生成证书，请检查用户和单位的名称（最多 64 个字）");
    must(m_store.writeSubject(subject) && m_store.writeCertificate(subject.id, "sign", signer)
            && m_store.writeCertificate(subject.id, "encrypt", encryption)
            && writeKeys(&m_store, subject.id, m_request.pin, keys),
        noDisk);
    m_lines.append(QString::fromUtf8(subject.id + ' ' + subject.name));

    neb::CJsonObject seals = listOf(description, "seals");
    // The user is already in the store, and his signing certificate goes into each seal that is
    // built.
    for (int i = 0; i < seals.GetArraySize(); ++i)
        makeSeal(seals[unsigned(i)], subject, signer);
}

QByteArray Maker::picture(const neb::CJsonObject &description, const QString &name) const
{
    const std::string file = description("image");
    // Without an image the seal is drawn from its name. A relative file name is looked up in the
    // request's folder of pictures; an absolute one is taken as it is.
    const QImage image = file.empty()
        ? drawSeal(name)
        : pictureInFile(QDir(m_request.pictures).filePath(QString::fromStdString(file)));
    QBuffer png;
    png.open(QIODevice::WriteOnly);
    // Saved anew, so the store holds PNG whatever format the file had.
    must(!image.isNull() && image.save(&png, "PNG"), "无法读取印章图片");
    return png.data();
}

void Maker::makeSeal(
    const neb::CJsonObject &description, const SoftSubject &subject, const QByteArray &signer)
{
    const auto time = [&description](const char *key, const QDateTime &otherwise) {
        const std::string text = description(key);
        // Text that can't be read as a time gives an invalid one, which the check of the validity
        // period below refuses.
        return text.empty() ? otherwise : timeFromText(QString::fromStdString(text));
    };
    const auto number = [&description](const char *key, int otherwise) {
        const std::string text = description(key);
        // The default applies to a missing value only; text that is no number becomes 0.
        return text.empty() ? otherwise : QByteArray::fromStdString(text).toInt();
    };
    const int years = 10, usualMM = 40;
    const QDateTime now = QDateTime::currentDateTime();
    SoftSealEntry seal;
    seal.esID = QByteArray::fromStdString(description("esID"));
    seal.name = QByteArray::fromStdString(description("name"));
    seal.subjectId = subject.id;
    seal.sealDataType = number("sealDataType", seal_standards().back().kind);
    seal.widthMM = number("width", usualMM);
    seal.heightMM = number("height", usualMM);
    seal.made = now;
    seal.from = time("from", now);
    seal.to = time("to", now.addYears(years));
    // Unique across all users, not just within one, because seals are looked up by their id alone.
    must(isPlainId(seal.esID) && !m_ids.contains("seal " + seal.esID) && !seal.name.isEmpty(),
        "每个印章需要不重复的 esID（字母、数字、- 和 _）和 name");
    // Equal times are refused too: a seal has to be valid for some time.
    must(seal.from.isValid() && seal.to.isValid() && seal.from < seal.to, "印章有效期不正确");
    must(seal.isGM() || seal.sealDataType == 0 || seal.sealDataType == SEAL_PICTURE,
        "印章类型 sealDataType 不正确");
    m_ids.insert("seal " + seal.esID);
    seal.picture = picture(description, QString::fromUtf8(seal.name));
    // For a mere picture this is already the whole seal. Only a GM seal goes on to buildSeal, with
    // the signer's certificate and the maker's key.
    seal.data = seal.picture;
    must(!seal.isGM() || buildSeal(signer, m_maker, m_makerKey, &seal),
        "无法制作印章，请检查印章尺寸（1 至 255 毫米）");
    must(m_store.writeSeal(seal), noDisk);
    m_lines.append(QString::fromUtf8("  " + seal.esID + ' ' + seal.name));
}

QStringList Maker::make()
{
    neb::CJsonObject description;
    must(description.Parse(m_request.description.isEmpty() ? standard : m_request.description.toStdString()),
        "印章库描述不是有效的 JSON");
    neb::CJsonObject subjects = listOf(description, "subjects");
    must(subjects.GetArraySize() > 0, "印章库描述中没有用户");
    // Comes after the checks of the description, so a faulty one is refused before the store is
    // created, and before the authorities, which are the first to be written.
    must(m_store.create(), noDisk);
    makeAuthorities();
    for (int i = 0; i < subjects.GetArraySize(); ++i)
        makeSubject(subjects[unsigned(i)]);
    return m_lines;
}

// Somebody has trusted others before he has keys of his own.
static bool holdsOnlyTrust(const QString &store)
{
    // True only for exactly one entry of that name, hidden ones counted. An empty or missing
    // folder gives false.
    return QDir(store).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)
        == QStringList(QStringLiteral("trust"));
}

static void copyFiles(const QString &from, const QString &to)
{
    // Finds nothing when the folder doesn't exist, so a target without trust files needs no case
    // of its own.
    QDirIterator files(from, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const QString target = to + QLatin1Char('/') + QDir(from).relativeFilePath(files.next());
        // The folders between are made first, since copy makes none: a/b.cer needs a in the
        // target. It also refuses to overwrite a file.
        must(QDir().mkpath(QFileInfo(target).path()) && QFile::copy(files.filePath(), target), noDisk);
    }
}

// In the place of an empty folder, or of one whose files it has.
static bool putInPlace(const QString &unfinished, const QString &path)
{
    const QByteArray from = QFile::encodeName(unfinished), to = QFile::encodeName(path), aside = to + ".old";
    // rename puts the folder in place if the target is missing or an empty folder, and fails if
    // that holds anything.
    if (rename(from.constData(), to.constData()) == 0)
        return true;
    // A folder with trust in it is moved aside first. Both helper names lie next to the target, as
    // in store.new and store.old, so no rename leaves the parent folder.
    if (!holdsOnlyTrust(path) || rename(to.constData(), aside.constData()) != 0)
        return false;
    if (rename(from.constData(), to.constData()) != 0) {
        // Puts the old folder back, so that its trust files aren't lost under the other name.
        rename(aside.constData(), to.constData());
        return false;
    }
    // Can go now, because makeStore copied its trust files into the new folder beforehand.
    QDir(QFile::decodeName(aside)).removeRecursively();
    return true;
}

bool makeStore(const StoreRequest &request, QStringList *lines, QString *error)
{
    const QFileInfo target(request.store);
    const QString path = target.absoluteFilePath(), unfinished = path + QStringLiteral(".new");
    // Nothing but an empty folder or one that holds just trust may be replaced; a file or a
    // finished store is refused unchanged.
    if (target.exists() && (!target.isDir() || !(QDir(path).isEmpty() || holdsOnlyTrust(path)))) {
        *error = QStringLiteral("%1 已存在，未作改动").arg(path);
        return false;
    }
    // Checked before the leftovers of an earlier run are cleared and before any key is made.
    if (!isUsablePin(request.pin)) {
        *error = QStringLiteral("钥匙密码应为 6 至 63 个字节");
        return false;
    }
    try {
        QDir(unfinished).removeRecursively(); // of a run that was cut off
        *lines = Maker(request, unfinished).make();
        const QString trust = QStringLiteral("/trust");
        // Has to come before putInPlace, which deletes the old folder once the new one stands.
        copyFiles(path + trust, unfinished + trust);
        must(putInPlace(unfinished, path), noDisk);
    } catch (const Refusal &refusal) {
        // Removes what was written so far; the target itself hasn't been replaced at this point.
        QDir(unfinished).removeRecursively();
        *error = refusal.reason;
        return false;
    }
    return true;
}
