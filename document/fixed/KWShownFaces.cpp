#include "document/fixed/KWShownFaces.h"

#include <QCryptographicHash>
#include <QFontDatabase>
#include <QVector>

static const int mostBytes = 100 << 20; // that stay while nobody types

namespace {

struct Face {
    QByteArray name;
    int id, size;
};
QVector<Face> faces; // those that were used last stand behind

} // namespace

QString KWShownFaces::familyOf(const QByteArray &font, const QString &text,
    const std::function<QByteArray(const QByteArray &name)> &make)
{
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
        faces.append(
            { name, file.isEmpty() ? -1 : QFontDatabase::addApplicationFontFromData(file), file.size() });
    }
    const Face face = faces.takeAt(place);
    faces.append(face);
    return face.id < 0 ? QString() : QFontDatabase::applicationFontFamilies(face.id).value(0);
}

void KWShownFaces::forgetEldest()
{
    qint64 bytes = 0;
    for (const Face &face : qAsConst(faces))
        bytes += face.size;
    while (bytes > mostBytes) {
        const Face eldest = faces.takeFirst();
        QFontDatabase::removeApplicationFont(eldest.id);
        bytes -= eldest.size;
    }
}
