/*
 * Builds the pieces that dialogs share: a button row, captions and an error label. The object name
 * dlgOK is more than a style hook: KWDialog::fitInto() looks for it to find the row that stays in
 * view when the content has to scroll.
 */
#include "ui/widgets/DialogButtons.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>

#include "ui/widgets/KWDialog.h"
#include "ui/widgets/KWTools.h"

QHBoxLayout *newDialogButtons(KWDialog *dialog, bool withCancel, const char *okText)
{
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(10));
    row->addStretch(1);
    auto *ok = new QPushButton(QString::fromUtf8(okText));
    ok->setObjectName(QStringLiteral("dlgOK"));
    ok->setDefault(true);
    QObject::connect(ok, &QPushButton::clicked, dialog, &QDialog::accept);
    row->addWidget(ok);
    if (withCancel) {
        auto *cancel = new QPushButton(QStringLiteral("取消"));
        cancel->setObjectName(QStringLiteral("dlgClose"));
        // An auto-default button takes Enter while it has the focus; without that, Enter still
        // goes to OK.
        cancel->setAutoDefault(false);
        QObject::connect(cancel, &QPushButton::clicked, dialog, &QDialog::reject);
        row->addWidget(cancel);
    }
    return row;
}

QLabel *newCaption(const QString &text)
{
    auto *label = new QLabel(text);
    // A lower limit only: a caption wider than the sample still gets its room, but then its field
    // no longer lines up.
    label->setMinimumWidth(label->fontMetrics().horizontalAdvance(QStringLiteral("五个汉字宽")));
    return label;
}

int captionGap() { return dpiScaled(10); }

QLabel *newErrorLine()
{
    auto *line = new QLabel;
    line->setTextFormat(Qt::PlainText); // it may name files and people
    line->setStyleSheet(QStringLiteral("color: #D93025;"));
    return line;
}
