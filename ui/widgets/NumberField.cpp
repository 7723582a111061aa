/*
 * Reads numbers as Chinese keyboards give them. Both validate() methods pass the text through
 * plainNumber() before Qt judges it, and as the input is a reference, the field takes over the
 * plain form.
 */
#include "ui/widgets/NumberField.h"

QString plainNumber(QString typed)
{
    const ushort wideFirst = 0xff01, wideLast = 0xff5e, wideBy = 0xfee0;
    for (QChar &letter : typed) {
        if (letter.unicode() >= wideFirst && letter.unicode() <= wideLast)
            letter = QChar(letter.unicode() - wideBy);
        // After the shift, so that a wide comma counts too: 0xff0c less 0xfee0 is 0x2c, a comma,
        // and becomes a point.
        if (letter == QLatin1Char(',') || letter == QChar(0x3002)) // the stop of Chinese sentences
            letter = QLatin1Char('.');
    }
    return typed;
}

NumberValidator::NumberValidator(double least, double most, int decimals, QObject *parent)
    : QDoubleValidator(least, most, decimals, parent)
{
    setNotation(StandardNotation);
    setLocale(QLocale::c());
}

QValidator::State NumberValidator::validate(QString &input, int &cursor) const
{
    input = plainNumber(input);
    return QDoubleValidator::validate(input, cursor);
}

NumberBox::NumberBox() { setLocale(QLocale::c()); }

QValidator::State NumberBox::validate(QString &input, int &cursor) const
{
    input = plainNumber(input);
    return QDoubleSpinBox::validate(input, cursor);
}
