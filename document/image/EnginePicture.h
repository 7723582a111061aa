// A picture file as the engine reads it. Numbers count from 1.
#ifndef DOCUMENT_IMAGE_ENGINEPICTURE_H
#define DOCUMENT_IMAGE_ENGINEPICTURE_H

#include <QImage>

#include "base/PictureReader.h"
#include "document/model/KWEngine.h"

class EnginePicture {
public:
    EnginePicture() = default;
    ~EnginePicture() { close(); }
    EnginePicture(const EnginePicture &) = delete;
    EnginePicture &operator=(const EnginePicture &) = delete;

    bool openFile(const QString &path);
    bool openBytes(const QByteArray &file);
    void close();

    int count() const;      // 0: none is open
    QString damage() const; // of what was read
    // Empty, or null, where it cannot be read. `upright`: turned as its camera noted.
    PictureLook look(int number, bool upright = true) const;
    QImage read(int number, bool upright = true) const;

private:
    kwpw_document *m_file = nullptr;
};

void readEnginePicture(const QByteArray &file, bool upright, PictureLook *look, QImage *image);

#endif
