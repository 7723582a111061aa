#include "programs/yPlatformTools/CertificateViewer.h"

#include <QProcess>

#include "base/KWPaths.h"
#include "programs/yPlatformTools/PlatformClient.h"

QString commonName(const QString &certificate)
{
    PlatformRecord values;
    ParseCert(certificate, "SubjectCN", &values);
    return values["SubjectCN"];
}

void openCertViewer(const QString &certificate)
{
    const QString viewer = getProgramPath(QStringLiteral("yCertView"));
    if (!certificate.isEmpty() && !QProcess::startDetached(viewer, { QStringLiteral("-b"), certificate }))
        qWarning("the certificate viewer does not start");
}
