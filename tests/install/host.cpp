// A program of somebody else's, built against an installed reader: has it in its window by name, opens the
// document, and ends with 0 once one sees the document there.
#include <QApplication>
#include <QElapsedTimer>
#include <QScreen>

#include <automation/component/KWComponentLibrary.h>
#include <automation/control/CQuorelReaderCtrl.h>

// The first page of the manual is mostly blue.
static bool isShown()
{
    const QImage screen = QGuiApplication::primaryScreen()->grabWindow(0).toImage();
    int blue = 0, all = 0;
    for (int y = 0; y < screen.height(); y += 5) {
        for (int x = 0; x < screen.width(); x += 5, ++all) {
            const QColor colour = screen.pixelColor(x, y);
            blue += colour.blue() > colour.red() + 60;
        }
    }
    return blue > all / 10;
}

int main(int argc, char **argv)
{
    QApplication app(argc, argv);
    QWidget window;
    window.resize(1000, 800);
    QString error;
    auto *reader = qobject_cast<CQuorelReaderCtrl *>(
        kwLoadComponent("QuorelReaderCtrl64.API", &window, &error));
    if (!reader)
        qFatal("%s", qUtf8Printable(error));
    reader->resize(window.size());
    window.show();

    QVariant opened, pages;
    const QVariantList document{ argv[1] };
    QMetaObject::invokeMethod(reader, "call", Q_ARG(QString, "OpenLocalFile"), Q_ARG(QVariantList, document),
        Q_ARG(QVariant *, &opened));
    QMetaObject::invokeMethod(reader, "readProperty", Q_ARG(QString, "PageCount"), Q_ARG(QVariant *, &pages));
    if (!opened.toBool() || pages.toInt() < 2)
        qFatal("not opened");
    QElapsedTimer time;
    for (time.start(); time.elapsed() < 20000;) {
        app.processEvents(QEventLoop::AllEvents, 100);
        if (isShown())
            return 0;
    }
    qFatal("opened, but not shown");
}
