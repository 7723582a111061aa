// What this program's documents ask for besides folders and settings.
#ifndef PROGRAMS_PAGEWELLPRINTER_PRINTERSERVICES_H
#define PROGRAMS_PAGEWELLPRINTER_PRINTERSERVICES_H

#include "base/KWPlainGlobalManager.h"
#include "ui/providers/KWOESManager.h"

// The seal providers judge the seals before they are printed, as they do in the reader.
class PrinterServices : public KWPlainGlobalManager {
public:
    IKWOESManager *oesManager() override { return &m_providers; }

private:
    KWOESManager m_providers;
};

#endif
