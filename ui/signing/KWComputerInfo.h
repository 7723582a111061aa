// What tells this computer from all others: documents can be bound to it.
#ifndef UI_SIGNING_KWCOMPUTERINFO_H
#define UI_SIGNING_KWCOMPUTERINFO_H

#include <QString>

#include "base/KWExport.h"

class KW_EXPORT KWComputerInfo {
public:
    static KWComputerInfo *instance();

    // Both have 16 hexadecimal digits, or none on a computer that cannot be told from others.
    QString rawMachineId() const { return m_identity; } // to be shown
    QString machineCode() const; // the secret of a document that is bound to this computer

private:
    KWComputerInfo();

    QString m_identity;
};

#endif
