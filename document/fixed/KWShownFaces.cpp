#include "document/fixed/KWShownFaces.h"

#include <QCryptographicHash>
#include <QFontDatabase>
#include <QVector>

static const int mostFaces = 24; // the eldest go

QString KWShownFaces::familyOf(const QByteArray &font, const QString &text,
    const std::function<QByteArray(const QByteArray &name)> &make)
{
    struct Face {
        QByteArray name;
        int id;
    };
    static QVector<Face> faces;
    QCryptographicHash hash(QCryptographicHash::Md5);
    hash.addData(font);
    hash.addData(text.toUtf8());
    // No installed font has such a name, and two documents' fonts of one name stay apart.
    const QByteArray name = "KW" + hash.result().toHex();
    int place = 0;
    while (place < faces.size() && faces[place].name != name)
        ++place;
    if (place == faces.size()) {
        const QByteArray file = make(name);
        faces.append({ name, file.isEmpty() ? -1 : QFontDatabase::addApplicationFontFromData(file) });
    }
    const Face face = faces.takeAt(place);
    faces.append(face);
    if (faces.size() > mostFaces)
        QFontDatabase::removeApplicationFont(faces.takeFirst().id);
    return face.id < 0 ? QString() : QFontDatabase::applicationFontFamilies(face.id).value(0);
}
