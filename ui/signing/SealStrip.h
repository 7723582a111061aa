// The seals of a provider as pictures in a row, to choose one.
#ifndef UI_SIGNING_SEALSTRIP_H
#define UI_SIGNING_SEALSTRIP_H

#include <QWidget>

#include "base/KWExport.h"

class QListWidget;
class QToolButton;
struct stOESInfo;

class KW_EXPORT SealStrip : public QWidget {
    Q_OBJECT
public:
    explicit SealStrip(QWidget *parent = nullptr);

    void showSeals(stOESInfo *provider); // null: none
    int count() const;
    int current() const; // -1 without seals
    void setCurrent(int index);

signals:
    void confirmed(); // by a double click or the enter key

private:
    void scroll(int seals);
    void updateArrows();

    QListWidget *m_list;
    QToolButton *m_left, *m_right;
};

#endif
