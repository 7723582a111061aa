// What the platform tool asks the seal platform, and its local service, over the bridge.
#ifndef PROGRAMS_YPLATFORMTOOLS_PLATFORMCLIENT_H
#define PROGRAMS_YPLATFORMTOOLS_PLATFORMCLIENT_H

#include <QJsonArray>
#include <QMap>
#include <QString>
#include <QVector>

class QWidget;

using PlatformRecord = QMap<QString, QString>; // the values of an answer by their names; pictures are Base64
using PlatformRecords = QVector<PlatformRecord>;

// Questions answer 0, or a number that GetErrorString() explains; the records are then empty.
int askPlatform(const char *operation, const QJsonArray &parameters, PlatformRecords *records = nullptr);
// The same for operations whose answer is a verdict.
int askPlatformWhether(const char *operation, const QJsonArray &parameters);

// subjectId, name, orgName, type, Status. Type 1: keys, 2: accounts.
int GetSubjectList(PlatformRecords *subjects); // of the type that the installation is set to
int GetSubjectListV2(int type, PlatformRecords *subjects);
int ParseSeal(const QString &sealDataB64, const char *field, QStringList *certificates); // "cert", "certList"
int ParseCert(const QString &certB64, const char *fields, PlatformRecord *values); // "SubjectCN;notAfter"
QString commonName(const QString &certB64); // of its subject; "" of what is no certificate
int UpdatePin(const QString &subjectId, const QString &oldPin, const QString &newPin, int type);
int TestSealSvr(const QString &address);
int IsOfflineWork(); // 0: online
QString GetErrorString(int code);

// The local service of the platform.
bool isPlatformServiceRunning();
bool isPlatformPortTaken(); // by another user of this machine: only one service has it at a time
bool restartPlatformService(QWidget *window); // starts it in any case; false when it cannot be started

#endif
