#include "programs/yPlatformTools/DetailForm.h"

#include <QLabel>

#include "programs/yPlatformTools/PageParts.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

DetailForm::DetailForm()
{
    setContentsMargins(0, 0, 0, 0);
    setHorizontalSpacing(dpiScaled(10));
    setVerticalSpacing(dpiScaled(12));
    setLabelAlignment(Qt::AlignLeft | Qt::AlignTop);
}

void DetailForm::addWidget(const QString &caption, QWidget *widget)
{
    auto *label = new QLabel(caption);
    setTextColour(label, quietText);
    addRow(label, widget);
}

QLabel *DetailForm::addValue(const QString &caption)
{
    QLabel *value = newValue();
    value->setWordWrap(true);
    addWidget(caption, value);
    return value;
}
