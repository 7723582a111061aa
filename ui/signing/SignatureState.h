// How the states of a signature look: one table for pages, panel and dialogs.
#ifndef UI_SIGNING_SIGNATURESTATE_H
#define UI_SIGNING_SIGNATURESTATE_H

#include <QColor>
#include <QPixmap>
#include <QString>

#include "document/SealRecords.h"

struct SignatureState {
    const char *icon, *largeIcon; // of the theme
    const char *text;
    QRgb ground, colour;

    QPixmap pixmap(int size, bool large = false) const;
    QString name() const { return QString::fromUtf8(text); }
};

// A SignatureStatus, with the message of the check: it tells whether what is called invalid only could not be
// checked here.
const SignatureState &signatureState(int status, const QString &message = QString());
QString verdictText(const stSignVerifyInfo &report); // for everybody
QString reasonText(const stSignVerifyInfo &report);  // in the words of whoever checked
inline bool isWrong(int status) { return status == SignatureInvalid || status == SignedContentChanged; }

#endif
