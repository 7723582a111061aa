// What pages about keys show while no key is there.
#ifndef PROGRAMS_YPLATFORMTOOLS_KEYWANTED_H
#define PROGRAMS_YPLATFORMTOOLS_KEYWANTED_H

#include <QWidget>

class KeyWanted : public QWidget {
    Q_OBJECT
public:
    explicit KeyWanted(const QString &purpose); // what the user gets for his key

signals:
    void refreshWanted();
};

#endif
