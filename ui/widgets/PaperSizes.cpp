/*
 * Holds the paper sizes in millimetres and builds what dialogs show of them. paperSizes() is the
 * one table, documentSizes() picks from it, and sizeEntry() words an entry for the user.
 * pageSideRow() prepares a field for a side that is typed instead.
 */
#include "ui/widgets/PaperSizes.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>

#include "ui/widgets/KWTools.h"
#include "ui/widgets/NumberField.h"

const QVector<PaperSize> &paperSizes()
{
    static const QVector<PaperSize> sizes = { { "A4", 210, 297 }, { "B5", 176, 250 },
        { "Letter", 215.9, 279.4 }, { "Legal", 215.9, 355.6 }, { "Executive", 190.5, 254 },
        { "A0", 841, 1189 }, { "A1", 594, 841 }, { "A2", 420, 594 }, { "A3", 297, 420 }, { "A5", 148, 210 },
        { "A6", 105, 148 }, { "A7", 74, 105 }, { "A8", 52, 74 }, { "A9", 37, 52 }, { "B0", 1000, 1414 },
        { "B1", 707, 1000 }, { "B10", 31, 44 }, { "B2", 500, 707 }, { "B3", 353, 500 }, { "B4", 250, 353 },
        { "B6", 125, 176 }, { "B7", 88, 125 }, { "B8", 62, 88 }, { "B9", 33, 62 } };
    return sizes;
}

QVector<PaperSize> documentSizes()
{
    QVector<PaperSize> chosen;
    // This list sets the order, not the table: A1 comes first here, though the table begins with
    // A4.
    for (const char *name : { "A1", "A2", "A3", "A4", "A5", "A6", "B1", "B2", "B3", "B4", "B5", "B6" }) {
        for (const PaperSize &size : paperSizes()) {
            if (!qstrcmp(size.name, name))
                chosen.append(size);
        }
    }
    return chosen;
}

QString sizeEntry(const QString &name, QSizeF mm)
{
    return QStringLiteral("%1(%2x%3毫米)").arg(name).arg(mm.width()).arg(mm.height());
}

QLayout *pageSideRow(QLineEdit *edit)
{
    // The field owns its validator. The row has no parent yet and belongs to the caller until it
    // is put into a layout.
    edit->setValidator(new NumberValidator(1, 100000, 2, edit));
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(8));
    row->addWidget(edit, 1);
    row->addWidget(new QLabel(QStringLiteral("毫米")));
    return row;
}
