#include "programs/yPlatformTools/DetailForm.h"

#include <QLabel>

#include "programs/yPlatformTools/PageParts.h"
#include "ui/widgets/KWTools.h"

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
    label->setStyleSheet(QStringLiteral("color: #666666;"));
    addRow(label, widget);
}

QLabel *DetailForm::addValue(const QString &caption)
{
    QLabel *value = newValue();
    value->setWordWrap(true);
    addWidget(caption, value);
    return value;
}
