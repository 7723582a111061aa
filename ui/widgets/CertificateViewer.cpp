/*
 * Finds a separate viewer program and starts it detached with the certificate after "-b"; an empty
 * path or a failed start ends in a message.
 */
#include "ui/widgets/CertificateViewer.h"

#include <QProcess>

#include "base/KWPaths.h"
#include "ui/widgets/KWMessageBox.h"

void openCertViewer(QWidget *parent, const QString &certificate)
{
    const QString viewer = getProgramPath(QStringLiteral("yCertView"));
    if (viewer.isEmpty() || !QProcess::startDetached(viewer, { QStringLiteral("-b"), certificate }))
        KWMessageBox::tell(parent, QStringLiteral("证书查看程序没有安装或无法启动。"));
}
