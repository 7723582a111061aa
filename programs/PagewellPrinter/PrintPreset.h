// A file by which other software has the next document printed without a dialog.
#ifndef PROGRAMS_PAGEWELLPRINTER_PRINTPRESET_H
#define PROGRAMS_PAGEWELLPRINTER_PRINTPRESET_H

#include <optional>

#include <QString>

struct PrintPreset {
    QString printer;
    int copies = 1;
};

// The preset serves once: its file is removed.
std::optional<PrintPreset> takePrintPreset();

#endif
