#ifndef UI_PRINT_PRINTERPROPERTIES_H
#define UI_PRINT_PRINTERPROPERTIES_H

#include "ui/widgets/KWDialog.h"

class QComboBox;
struct PrinterFacts;

// What a printer is and where it stands, and how it lays and turns the paper.
class PrinterProperties : public KWDialog {
    Q_OBJECT
public:
    PrinterProperties(const PrinterFacts &printer, QWidget *parent);

    void setChoices(bool landscape, bool twoSided, bool shortEdge);
    bool isLandscape() const;
    bool isTwoSided() const;
    bool turnsOnShortEdge() const;

private:
    QComboBox *m_direction, *m_sides;
};

#endif
