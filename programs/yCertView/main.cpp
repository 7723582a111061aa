// yCertView: `yCertView -p FILE` and `yCertView -b BASE64` show a certificate; without one the user chooses
// it.
#include "programs/common/ProgramStart.h"
#include "programs/yCertView/CertificateWindow.h"
#include "ui/widgets/KWApplication.h"

int main(int argc, char **argv)
{
    KWApplication app(argc, argv);
    prepareProgram();
    const QStringList arguments = app.arguments().mid(1);
    const bool isFile = arguments.value(0) == QLatin1String("-p");
    if (!arguments.isEmpty() && !isFile && arguments[0] != QLatin1String("-b")) {
        qWarning("error command");
        return 0;
    }
    CertificateWindow window;
    window.show();
    if (arguments.size() == 2 && isFile)
        window.openFile(arguments[1]);
    else if (arguments.size() == 2)
        window.showCertificate(arguments[1].toLatin1());
    return app.exec();
}
