/*
 * Keeps a store as files below one folder: root and maker certificates at the top, trusted ones in
 * trust/, and a folder for each subject with its certificates, keys and seals. Ids become parts of
 * paths, which is why isPlainId stands before so many steps. create() comes first, then
 * writeSubject(), since the writers of a subject's certificates, keys and seals need its folders.
 * Whole files are replaced by way of QSaveFile, while the log and the count of wrong PINs grow by
 * append(). Only trust() keeps what it read, for the whole process. Trying a PIN is guarded by a
 * folder lock that SubjectKeys.cpp takes, not here.
 */
#include "platform/softseal/SoftStore.h"

#include <algorithm>
#include <memory>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QMutex>
#include <QSaveFile>

#include "base/CJsonObject.h"
#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "platform/softseal/Certificates.h"
#include "platform/softseal/SealRecord.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSealUnKnown.h"

// Decides in writeSeal() which kind of file a seal becomes; a nonzero standard counts as true.
bool SoftSealEntry::isGM() const { return seal_standard_of(sealDataType); }

bool isPlainId(const QByteArray &id)
{
    // The cast matters: isalnum is undefined for negative values, which bytes above 127 are where
    // char is signed.
    const auto plain = [](char c) { return isalnum(uchar(c)) || c == '-' || c == '_'; };
    // With neither dot nor slash an id cannot leave its folder: "a-1_b" passes, "../x" fails at
    // its first character.
    return !id.isEmpty() && id.size() <= 64 && std::all_of(id.begin(), id.end(), plain);
}

// The data comes separately, since it is DER for one kind of seal and the bare picture for the
// other. subjectId stays empty here; seals() fills it in.
static SoftSealEntry entryOf(const eSeal &seal, const QByteArray &data)
{
    SoftSealEntry entry;
    entry.esID = QByteArray::fromStdString(seal.getEsID());
    entry.name = QByteArray::fromStdString(seal.getName());
    entry.data = data;
    entry.picture = QByteArray::fromStdString(seal.getPictureData());
    entry.creator = QByteArray::fromStdString(seal.getSignerName());
    entry.made = seal.getCreateDate();
    entry.from = seal.getValidStart();
    entry.to = seal.getValidEnd();
    entry.sealDataType = seal.getSealDataType();
    entry.widthMM = seal.getPictureWidth();
    entry.heightMM = seal.getPictureHeight();
    return entry;
}

SoftSealEntry entryOfSeal(const QByteArray &der)
{
    // The entry keeps the bytes as they were given, not encoded anew, so a signature over them
    // still fits.
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(der));
    return seal ? entryOf(*seal, der) : SoftSealEntry();
}

QString SoftStore::defaultPath()
{
    // A variable that is set but empty counts as not set.
    const QString chosen = qEnvironmentVariable("SOFTSEAL_STORE");
    return chosen.isEmpty() ? getUserDataPath() + QStringLiteral("/softseal") : chosen;
}

SoftStore::SoftStore(const QString &path)
    : m_path(path)
{
    // A list of whom to trust may be shared; keys are not, also in a copy of a store.
    if (QFileInfo::exists(path + QStringLiteral("/subjects")))
        closeFolder(path);
}

// ---- reading ----

static QByteArray readFile(const QString &path) { return readSmallFile(path, 64 << 20); }

QString SoftStore::subjectPath(const QByteArray &subjectId) const
{
    // Checks nothing itself, so an id has to pass isPlainId before the path is used.
    return m_path + QStringLiteral("/subjects/") + QString::fromLatin1(subjectId);
}

static QStringList folders(const QString &path)
{
    return QDir(path).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
}

// The root certificate makes a store, not its folders: after create() this is still false, until
// writeAuthority("root") has succeeded.
bool SoftStore::exists() const { return QFile::exists(m_path + QStringLiteral("/root.pem")); }

QList<SoftSubject> SoftStore::subjects() const
{
    QList<SoftSubject> all;
    for (const QString &name : folders(m_path + QStringLiteral("/subjects"))) {
        neb::CJsonObject json;
        SoftSubject subject;
        subject.id = name.toLatin1();
        // A folder with a foreign name or without a readable subject.json is passed over, and the
        // others are still listed.
        if (!isPlainId(subject.id)
            || !json.Parse(readFile(subjectPath(subject.id) + QStringLiteral("/subject.json")).toStdString()))
            continue;
        subject.name = QByteArray::fromStdString(json("name"));
        subject.orgName = QByteArray::fromStdString(json("orgName"));
        // The type is text in the file, as writeSubject() puts it there. Whatever is not "2" is
        // read as 1, also a missing type.
        subject.type = json("type") == "2" ? 2 : 1;
        all.append(subject);
    }
    return all;
}

// A picture-only seal is kept as the platform's record of it.
static SoftSealEntry entryOfRecord(const QByteArray &json)
{
    eSealUnKnown seal;
    // loadJson is given a list under "data", so the single record is wrapped as a list of one.
    seal.loadJson("{\"data\":[" + json.toStdString() + "]}");
    // The picture serves as the data too, so a record without a picture is dropped by seals().
    return entryOf(seal, QByteArray::fromStdString(seal.getPictureData()));
}

QList<SoftSealEntry> SoftStore::seals(const QByteArray &subjectId) const
{
    QList<SoftSealEntry> all;
    if (!isPlainId(subjectId))
        return all;
    const QDir folder(subjectPath(subjectId) + QStringLiteral("/seals"));
    for (const QString &name : folder.entryList(QDir::Files, QDir::Name)) {
        const QByteArray content = readFile(folder.filePath(name));
        // The ending chooses the reader, as writeSeal() chose it. Any other file gives an empty
        // entry, which the next check drops.
        SoftSealEntry entry = name.endsWith(QStringLiteral(".esl")) ? entryOfSeal(content)
            : name.endsWith(QStringLiteral(".json"))                ? entryOfRecord(content)
                                                                    : SoftSealEntry();
        if (entry.esID.isEmpty() || entry.data.isEmpty())
            continue;
        entry.subjectId = subjectId;
        all.append(entry);
    }
    return all;
}

QByteArray SoftStore::makerCertificate() const
{
    return certificateFromPem(readFile(m_path + QStringLiteral("/maker.pem")));
}

QByteArray SoftStore::certificate(const QByteArray &subjectId, const char *name) const
{
    return isPlainId(subjectId) ? certificateFromPem(
               readFile(subjectPath(subjectId) + QStringLiteral("/%1.pem").arg(QLatin1String(name))))
                                : QByteArray();
}

// All in one file, so that they never have different PINs. Older stores have a file for each.
static const QString keyFile = QStringLiteral("/keys.pem");
// The same order as in SubjectKeys.cpp, where the keys are told apart only by their place: sign,
// encrypt, maker.
static const QString oldKeyFiles[] = { QStringLiteral("/sign.key"), QStringLiteral("/encrypt.key"),
    QStringLiteral("/maker.key") };

QByteArray SoftStore::keys(const QByteArray &subjectId) const
{
    if (!isPlainId(subjectId))
        return {};
    const QString folder = subjectPath(subjectId);
    const QByteArray pem = readFile(folder + keyFile);
    // keys.pem wins when it has content, so old files left beside it by an interrupted writeKeys()
    // do no harm to the order or number of keys.
    return !pem.isEmpty() ? pem
                          : readFile(folder + oldKeyFiles[0]) + readFile(folder + oldKeyFiles[1])
            + readFile(folder + oldKeyFiles[2]);
}

static AuthorityFile readFolder(const QString &first, const QDir &folder)
{
    AuthorityFile all;
    readAuthorities(readFile(first), &all);
    // Only files are listed, so trust() does not take the certificates in the subfolder
    // trust/makers for authorities.
    for (const QString &name : folder.entryList(QDir::Files, QDir::Name)) {
        const size_t before = all.lists.size();
        readAuthorities(readFile(folder.filePath(name)), &all);
        // A .crl file that gave no list leaves an empty one, so that it differs from a file that
        // was never there.
        if (all.lists.size() == before && name.endsWith(QStringLiteral(".crl"), Qt::CaseInsensitive))
            all.lists.push_back(std::make_shared<revocation_list>());
    }
    return all;
}

// Tells whether one of them was changed, exchanged, added or removed.
static QByteArray stateOf(const QString &first, const QDir &folder)
{
    // The path goes in first, because the kept state is shared by all SoftStore objects: two
    // stores without any files must still differ.
    QByteArray state = first.toUtf8();
    const auto add = [&state](const QString &path) {
        // A file that cannot be found adds nothing, so its later appearance changes the state.
        struct stat file = {};
        if (stat(QFile::encodeName(path).constData(), &file) != 0)
            return;
        state += '\n' + path.toUtf8();
        // A replaced file shows by its inode, and one changed in place by size or times. The ctime
        // also moves when somebody sets the mtime back.
        for (const qint64 number : { qint64(file.st_ino), qint64(file.st_size), qint64(file.st_mtim.tv_sec),
                 qint64(file.st_mtim.tv_nsec), qint64(file.st_ctim.tv_sec), qint64(file.st_ctim.tv_nsec) })
            state += ' ' + QByteArray::number(number);
    };
    add(first);
    for (const QString &name : folder.entryList(QDir::Files, QDir::Name))
        add(folder.filePath(name));
    return state;
}

std::shared_ptr<const trust_store> SoftStore::trust() const
{
    static QMutex mutex; // who comes second waits for the first one's reading
    static QByteArray keptState;
    static std::shared_ptr<const trust_store> kept;
    const QString root = m_path + QStringLiteral("/root.pem");
    const QDir folder(m_path + QStringLiteral("/trust"));
    const QMutexLocker lock(&mutex);
    // Taken before reading: if a file changes meanwhile, the kept state is already out of date and
    // the next call reads again. The other way round, the change would go unnoticed.
    const QByteArray state = stateOf(root, folder);
    if (!kept || state != keptState) {
        AuthorityFile all = readFolder(root, folder);
        // A new object instead of a changed one, so callers that still hold the former store can
        // go on using it.
        kept = std::make_shared<trust_store>(all.certificates, std::move(all.lists));
        keptState = state;
    }
    return kept;
}

std::vector<std::string> SoftStore::makers() const
{
    // Read anew at each call, and only the certificates are used; revocation lists found there are
    // dropped.
    return readFolder(m_path + QStringLiteral("/maker.pem"), QDir(m_path + QStringLiteral("/trust/makers")))
        .certificates;
}

// ---- writing ----

static bool makeFolder(const QString &path)
{
    // A folder that is already there is fine, so writeSubject() can be repeated. mkdir makes one
    // level only: the parent must exist.
    return mkdir(QFile::encodeName(path).constData(), 0700) == 0 || QFileInfo(path).isDir();
}

static bool prepare(QSaveFile *file, const QByteArray &content)
{
    // Permissions are narrowed before the content is written, so that keys are at no moment
    // readable by others in the temporary file.
    return file->open(QIODevice::WriteOnly) && file->setPermissions(QFile::ReadOwner | QFile::WriteOwner)
        && file->write(content) == content.size();
}

static bool writeFile(const QString &path, const QByteArray &content)
{
    QSaveFile file(path);
    // Empty content is refused, or it would replace a good file with nothing. When prepare() fails
    // there is no commit, and QSaveFile leaves the old file as it was.
    return !content.isEmpty() && prepare(&file, content) && commitWhole(&file);
}

bool SoftStore::create()
{
    const QDir folder(m_path);
    if (folder.exists() && !folder.isEmpty())
        return false;
    // An empty folder that already exists is accepted, and mkdir's mode does not touch it; hence
    // the chmod. Parents get the usual permissions.
    return QDir().mkpath(QFileInfo(m_path).path()) && makeFolder(m_path)
        && chmod(QFile::encodeName(m_path).constData(), 0700) == 0
        && makeFolder(m_path + QStringLiteral("/trust"))
        && makeFolder(m_path + QStringLiteral("/trust/makers"))
        && makeFolder(m_path + QStringLiteral("/subjects"));
}

bool SoftStore::writeAuthority(const char *name, const QByteArray &der)
{
    return writeFile(m_path + QStringLiteral("/%1.pem").arg(QLatin1String(name)), certificateToPem(der));
}

bool SoftStore::writeSubject(const SoftSubject &subject)
{
    neb::CJsonObject json;
    json.Add("name", subject.name.toStdString());
    json.Add("orgName", subject.orgName.toStdString());
    json.Add("type", std::to_string(subject.type));
    const QString path = subjectPath(subject.id);
    // The id is checked before anything is made. subject.json comes last, so subjects() does not
    // list a subject whose folders are missing.
    return isPlainId(subject.id) && makeFolder(path) && makeFolder(path + QStringLiteral("/seals"))
        && writeFile(path + QStringLiteral("/subject.json"), QByteArray::fromStdString(json.ToString()));
}

bool SoftStore::writeCertificate(const QByteArray &subjectId, const char *name, const QByteArray &der)
{
    return writeFile(
        subjectPath(subjectId) + QStringLiteral("/%1.pem").arg(QLatin1String(name)), certificateToPem(der));
}

// They still open with the PIN that they had.
static void removeOldKeys(const QString &folder)
{
    for (const QString &file : oldKeyFiles)
        QFile::remove(folder + file);
}

bool SoftStore::writeKeys(const QByteArray &subjectId, const QByteArray &pem)
{
    const QString folder = subjectPath(subjectId);
    // The old files go only after the new one is in place. If the program ends in between, keys()
    // already prefers keys.pem, and countPin() clears up at the next right PIN.
    const bool done = isPlainId(subjectId) && writeFile(folder + keyFile, pem);
    if (done)
        removeOldKeys(folder);
    return done;
}

bool SoftStore::writeSeal(const SoftSealEntry &seal)
{
    const QString path = subjectPath(seal.subjectId) + QStringLiteral("/seals/")
        + QString::fromLatin1(seal.esID);
    if (!isPlainId(seal.esID))
        return false;
    // An existing file of the same kind and esID is replaced.
    if (seal.isGM())
        return writeFile(path + QStringLiteral(".esl"), seal.data);
    return writeFile(path + QStringLiteral(".json"), sealRecord(seal));
}

// Several programs may do so at once.
static bool append(const QString &path, const QByteArray &bytes)
{
    // O_APPEND puts each write at the end of the file as it is then, so programs do not overwrite
    // each other's bytes. The mode counts only when the file is made.
    const int file = open(
        QFile::encodeName(path).constData(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    const bool done = file >= 0 && write(file, bytes.constData(), size_t(bytes.size())) == bytes.size();
    if (file >= 0)
        close(file);
    return done;
}

bool SoftStore::appendLog(const QByteArray &line)
{
    // The line and its end go out in one write, so that another program's line does not come
    // between them.
    return append(m_path + QStringLiteral("/stamps.log"), line + '\n');
}

// ---- wrong PINs: one character in the file for each ----

static const QString wrongPins = QStringLiteral("/wrong-pins");

int SoftStore::triesLeft(const QByteArray &subjectId) const
{
    const qint64 most = 10;
    // The file's size is the count: 3 bytes leave 7 tries, 10 or more leave 0, and no file leaves
    // all 10. At 0 tryPin() does not even try the PIN.
    return isPlainId(subjectId) ? int(qMax(0LL, most - QFileInfo(subjectPath(subjectId) + wrongPins).size()))
                                : int(most);
}

void SoftStore::countPin(const QByteArray &subjectId, bool right)
{
    const QString folder = subjectPath(subjectId);
    if (!isPlainId(subjectId))
        return;
    // A right PIN sets the count back to none, so only wrong ones in a row add up.
    right ? void(QFile::remove(folder + wrongPins)) : void(append(folder + wrongPins, "x"));
    // Without keys.pem the old files are the only keys, so they must stay.
    if (right && QFile::exists(folder + keyFile)) // a change of the PIN may have been cut off
        removeOldKeys(folder);
}
