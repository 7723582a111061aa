// What the user keeps of stamps from one day to the next: a list file, and the pictures beside it.
#ifndef UI_STAMP_STAMPLIST_H
#define UI_STAMP_STAMPLIST_H

#include <functional>

#include <QList>
#include <QMap>
#include <QPixmap>

#include "base/KWExport.h"

using StampRecord = QMap<QString, QString>; // the attributes of one stamp

class KW_EXPORT StampList {
public:
    // file: below the user's settings; root: the list file's outermost element.
    StampList(const QString &file, const QString &root);

    QList<StampRecord> read() const; // none when the file is missing or damaged
    // Changes what stands there now: another window may have written meanwhile. A damaged file is kept under
    // another name. False: nothing was written.
    bool change(const std::function<void(QList<StampRecord> *)> &edit) const;

    bool hasPicture(const QString &name) const;
    QPixmap picture(const QString &name) const;
    QString keepPicture(const QPixmap &picture) const; // its name; empty when it could not be saved
    void removePicture(const QString &name) const;

private:
    bool parse(QList<StampRecord> *records) const;

    QString m_file, m_root;
};

KW_EXPORT QString stampFolder(const QString &name); // of the user; begins with the installed stamps
KW_EXPORT QString savePictureIn(const QString &folder, const QPixmap &picture); // as StampList::keepPicture

#endif
