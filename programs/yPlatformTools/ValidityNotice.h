// How long a certificate can still be used, as the user is told.
#ifndef PROGRAMS_YPLATFORMTOOLS_VALIDITYNOTICE_H
#define PROGRAMS_YPLATFORMTOOLS_VALIDITYNOTICE_H

#include <QDateTime>

struct ValidityRules {
    int warnedDays;         // so long before its end the user is asked to renew it
    QString renewalAddress; // where; he isn't asked without one
};

// Such a certificate needs no warning.
bool isValidForLong(
    const QDateTime &from, const QDateTime &to, const QDateTime &now, const ValidityRules &rules);

// Rich text; the address is its link.
QString validityNotice(
    const QDateTime &from, const QDateTime &to, const QDateTime &now, const ValidityRules &rules);

#endif
