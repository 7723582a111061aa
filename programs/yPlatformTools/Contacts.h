// Whom the user can ask: what the installation's settings name.
#ifndef PROGRAMS_YPLATFORMTOOLS_CONTACTS_H
#define PROGRAMS_YPLATFORMTOOLS_CONTACTS_H

class QString;
class QWidget;

struct ContactCaptions {
    const char *website, *phone, *email;
};

QWidget *newContacts(const ContactCaptions &captions); // null when there is nobody
void openWebAddress(const QString &address);           // a bare name means https

#endif
