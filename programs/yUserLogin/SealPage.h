// Shows the seals of who logged in, to choose one.
#ifndef PROGRAMS_YUSERLOGIN_SEALPAGE_H
#define PROGRAMS_YUSERLOGIN_SEALPAGE_H

#include <QWidget>

#include "programs/yUserLogin/LoginPlatform.h"

class KWPictureStrip;
class QLabel;

class SealPage : public QWidget {
    Q_OBJECT
public:
    SealPage();

    void showSeals(const QString &userName, const QVector<SealEntry> &seals);

signals:
    // Comes only for a seal that has an id and no problem.
    void chosen(const SealEntry &seal);
    void cancelled();
    void otherUserWanted();

private:
    void choose();

    // In the order of the strip, whose position is the index here; keeps the id and the problem of
    // each picture.
    QVector<SealEntry> m_seals;
    QLabel *m_user, *m_error;
    KWPictureStrip *m_strip;
};

#endif
