// What the installation settles for updates. Users' own settings cannot change whom it trusts.
#ifndef PROGRAMS_YPLATFORMUPDATE_UPDATESETTINGS_H
#define PROGRAMS_YPLATFORMUPDATE_UPDATESETTINGS_H

#include <QString>

struct UpdateSettings {
    QString defaultServer;
    QByteArray requestKey; // shared with the servers; without its 16 bytes nobody is asked
    QByteArray signers;    // certificates in PEM: whose packages may run
};

UpdateSettings installedUpdateSettings();

#endif
