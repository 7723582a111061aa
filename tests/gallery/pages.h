// The windows of the gallery by name.
#ifndef TESTS_GALLERY_PAGES_H
#define TESTS_GALLERY_PAGES_H

#include <QList>
#include <QString>

#include <functional>

class QWidget;

struct GalleryPage {
    QString name;
    std::function<QWidget *()> make;
};

QList<GalleryPage> galleryPages();
QWidget *documentView(const QString &path); // null when it cannot be opened

#endif
