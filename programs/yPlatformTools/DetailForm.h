// Captions with their values, one below the other.
#ifndef PROGRAMS_YPLATFORMTOOLS_DETAILFORM_H
#define PROGRAMS_YPLATFORMTOOLS_DETAILFORM_H

#include <QFormLayout>

class QLabel;

class DetailForm : public QFormLayout {
public:
    DetailForm();

    QLabel *addValue(const QString &caption);
    void addWidget(const QString &caption, QWidget *widget);
};

#endif
