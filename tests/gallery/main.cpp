// Shows the toolkit's windows and widgets, to be looked at. `ui-gallery` opens them all, `ui-gallery NAME`
// one of them, `ui-gallery FILE` a document, and `ui-gallery --shots FOLDER` writes a picture of each window
// and ends.
#include <QApplication>
#include <QDir>
#include <QFile>
#include <QTimer>
#include <QWidget>

#include <cstdio>

#include "tests/gallery/pages.h"
#include "ui/widgets/KWTools.h"

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    prepareWindows();

    const QStringList arguments = application.arguments().mid(1);
    const bool shots = arguments.value(0) == "--shots";
    if (arguments.size() == 1 && QFile::exists(arguments.first())) {
        QWidget *window = documentView(arguments.first());
        if (!window)
            return 1;
        window->show();
        return application.exec();
    }
    for (const GalleryPage &page : galleryPages()) {
        if (!shots && !arguments.isEmpty() && !arguments.contains(page.name))
            continue;
        QWidget *window = page.make();
        window->setObjectName(page.name);
        window->show();
    }
    if (shots) {
        QDir().mkpath(arguments.value(1));
        QTimer::singleShot(400, &application, [&] {
            for (QWidget *window : QApplication::topLevelWidgets()) {
                if (!window->isVisible() || window->objectName().isEmpty())
                    continue;
                QImage shot(window->size() * window->devicePixelRatioF(), QImage::Format_RGB32);
                shot.setDevicePixelRatio(window->devicePixelRatioF());
                shot.fill(QColor(0xD8, 0xDE, 0xE8));
                window->render(&shot);
                const QString file = arguments.value(1) + '/' + window->objectName() + ".png";
                printf("%s %s\n", shot.save(file) ? "saved" : "failed", qPrintable(file));
            }
            application.quit();
        });
    }
    return application.exec();
}
