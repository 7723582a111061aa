// Fields for lengths and other numbers that may have a fraction.
#ifndef UI_WIDGETS_NUMBERFIELD_H
#define UI_WIDGETS_NUMBERFIELD_H

#include <QDoubleSpinBox>
#include <QDoubleValidator>

#include "base/KWExport.h"

// "100,5", and what Chinese keyboards make of it, as "100.5": as long as it was.
KW_EXPORT QString plainNumber(QString typed);

// Both turn what is typed into a plain number at once, so the user sees how it is read.
class KW_EXPORT NumberValidator : public QDoubleValidator {
public:
    NumberValidator(double least, double most, int decimals, QObject *parent);
    State validate(QString &input, int &cursor) const override;
};

class KW_EXPORT NumberBox : public QDoubleSpinBox {
public:
    NumberBox();

protected:
    QValidator::State validate(QString &input, int &cursor) const override;
};

#endif
