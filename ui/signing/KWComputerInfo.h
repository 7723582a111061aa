// What tells this computer from all others: documents can be bound to it.
#ifndef UI_SIGNING_KWCOMPUTERINFO_H
#define UI_SIGNING_KWCOMPUTERINFO_H

#include <QStringList>

#include "base/KWExport.h"

class KW_EXPORT KWComputerInfo {
public:
    static KWComputerInfo *instance();

    // Both have 16 hexadecimal digits, or none on a computer that cannot be told from others.
    QString rawMachineId() const { return m_identities.value(0); } // to be shown
    QString machineCode() const; // the secret of a document that is bound to this computer
    // That one, and those by which documents may have been bound to it before.
    QStringList machineCodes() const;

    // Of the disks that are built in, in the order of their places.
    static QStringList diskSerials(const QString &blockDevices = QStringLiteral("/sys/block"));

private:
    KWComputerInfo();

    QStringList m_identities;
};

#endif
