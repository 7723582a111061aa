#include "programs/yPlatformTools/SubjectObj.h"

#include <map>
#include <memory>

SubjectObj::SubjectObj(const PlatformRecord &subject)
    : m_id(subject.value(QStringLiteral("subjectId")))
{
}

int SubjectObj::GetCertList(PlatformRecords *certificates) const
{
    return askPlatform("GetCertList", { m_id, 0 }, certificates);
}

int SubjectObj::GetSealList(PlatformRecords *seals, int count) const
{
    return askPlatform("GetSealList", { m_id, count }, seals);
}

int SubjectObj::GetSeal(const QString &esID, PlatformRecord *seal)
{
    for (const PlatformRecord &known : qAsConst(m_seals)) {
        if (known.value(QStringLiteral("esID")) == esID) {
            *seal = known;
            return 0;
        }
    }
    PlatformRecords found;
    const int code = askPlatform("GetSeal", { m_id, esID }, &found);
    *seal = found.value(0);
    if (code != 0 || found.isEmpty())
        return code != 0 ? code : 1;
    m_seals.append(*seal);
    return 0;
}

// In the order of the list, so that an index means the same seal to both. What was known is dropped: a seal
// may have been renewed.
int SubjectObj::RefreshSeals()
{
    PlatformRecords listed;
    PlatformRecord seal;
    m_seals.clear();
    const int code = GetSealList(&listed);
    for (const PlatformRecord &entry : qAsConst(listed))
        GetSeal(entry.value(QStringLiteral("esID")), &seal);
    return code;
}

int SubjectObj::GetSealAt(int index, PlatformRecord *seal) const
{
    *seal = m_seals.value(index);
    return index >= 0 && index < m_seals.size() ? 0 : 1;
}

int SubjectObj::SignData(
    const QString &esID, const QByteArray &data, int kind, PlatformRecord *signature) const
{
    PlatformRecords signatures;
    const QString base64 = QString::fromLatin1(data.toBase64());
    const int code = askPlatform("SignData", { m_id, esID, "", base64, kind, "", "" }, &signatures);
    *signature = signatures.value(0);
    return code;
}

int SubjectObj::CheckCertStatus(const QString &certB64, const QString &time) const
{
    return askPlatformWhether("CheckCertStatus", { m_id, certB64, time });
}

int SubjectObj::CheckSealStatus(const QString &esID) const
{
    return askPlatformWhether("CheckSealStatus", { m_id, esID, "" });
}

int SubjectObj::CancelSign(const QString &identification, const QString &pin, const QString &tag) const
{
    return askPlatformWhether("CancelSign", { m_id, identification, pin, tag });
}

int SubjectObj::GetTimeStamp(const QByteArray &data) const
{
    return askPlatformWhether("GetTimeStamp", { m_id, QString::fromLatin1(data.toBase64()) });
}

int SubjectObj::VerifyPin(const QString &pin) const { return askPlatformWhether("VerifyPin", { m_id, pin }); }

int SubjectObj::SaveStampLog(
    const QString &esID, const QString &documentId, const QString &documentName, const QString &kind) const
{
    return askPlatformWhether("SaveStampLog", { m_id, esID, documentId, documentName, kind });
}

SubjectObj *FindOrCreateSubject(const PlatformRecord &subject)
{
    static std::map<QString, std::unique_ptr<SubjectObj>> known;
    std::unique_ptr<SubjectObj> &found = known[subject.value(QStringLiteral("subjectId"))];
    if (!found)
        found = std::make_unique<SubjectObj>(subject);
    return found.get();
}
