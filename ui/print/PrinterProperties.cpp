/*
 * A dialog with the printer's name, model and place, and two lists for the direction of the paper
 * and the sides to print. The caller sets the choices first and reads them back afterwards;
 * nothing is stored here. The list of sides depends on what the printer can do, so its entries are
 * told apart by their data and not by their row.
 */
#include "ui/print/PrinterProperties.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>

#include "ui/print/Printers.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

enum Sides { OneSided, LongEdge, ShortEdge };

PrinterProperties::PrinterProperties(const PrinterFacts &printer, QWidget *parent)
    : KWDialog(parent)
    , m_direction(new QComboBox)
    , m_sides(new QComboBox)
{
    setWindowTitle(QStringLiteral("打印机属性"));
    m_direction->addItems({ QStringLiteral("纵向"), QStringLiteral("横向") });
    m_sides->addItem(QStringLiteral("单面"), OneSided);
    // With the short edge alone on offer, that entry is in row 1, where the long edge would be
    // otherwise.
    if (printer.turnsLongEdge)
        m_sides->addItem(QStringLiteral("双面，沿长边翻转"), LongEdge);
    if (printer.turnsShortEdge)
        m_sides->addItem(QStringLiteral("双面，沿短边翻转"), ShortEdge);

    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    form->setVerticalSpacing(dpiScaled(10));
    form->setHorizontalSpacing(dpiScaled(16));
    const auto add = [form](const QString &name, const QString &value) {
        // A printer without a model or location gets no empty row.
        if (value.isEmpty())
            return;
        auto *label = new QLabel(value);
        label->setTextFormat(Qt::PlainText); // printers in the network name themselves
        form->addRow(name, label);
    };
    add(QStringLiteral("名称"), printer.name);
    add(QStringLiteral("型号"), printer.model);
    add(QStringLiteral("位置"), printer.location);
    form->addRow(QStringLiteral("方向"), m_direction);
    form->addRow(QStringLiteral("双面打印"), m_sides);
    form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    setMinimumWidth(dpiScaled(380));
}

void PrinterProperties::setChoices(bool landscape, bool twoSided, bool shortEdge)
{
    // False and true are the rows 0 and 1, so the order in which the directions were added
    // matters.
    m_direction->setCurrentIndex(landscape);
    // findData() gives -1 for a way of turning that this printer lacks; the choice then falls back
    // to row 0, one side.
    m_sides->setCurrentIndex(qMax(0,
        m_sides->findData(!twoSided ? OneSided
                : shortEdge         ? ShortEdge
                                    : LongEdge)));
}

bool PrinterProperties::isLandscape() const { return m_direction->currentIndex() == 1; }

bool PrinterProperties::isTwoSided() const { return m_sides->currentData() != OneSided; }

bool PrinterProperties::turnsOnShortEdge() const { return m_sides->currentData() == ShortEdge; }
