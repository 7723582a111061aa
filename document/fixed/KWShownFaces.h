// The fonts that documents bring with them, for Qt to show text in while it is edited.
#ifndef DOCUMENT_FIXED_KWSHOWNFACES_H
#define DOCUMENT_FIXED_KWSHOWNFACES_H

#include <functional>

#include <QByteArray>
#include <QString>

namespace KWShownFaces {
// The family under which Qt has the font of these bytes, with the characters of that text. `make` writes its
// file under a given name, when it isn't there yet. Empty: Qt cannot use it.
QString familyOf(const QByteArray &font, const QString &text,
    const std::function<QByteArray(const QByteArray &name)> &make);
// Where they take much memory, and while nobody types: after that Qt measures letters less exactly.
void forgetEldest();
} // namespace KWShownFaces

#endif
