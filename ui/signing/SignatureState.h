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

const SignatureState &signatureState(int status);    // a SignatureStatus
QString verdictText(const stSignVerifyInfo &report); // for everybody; its message is that of whoever checked
QString signerOf(const stSignVerifyInfo &report);    // by his certificate; empty without one
inline bool isWrong(int status) { return status == SignatureInvalid || status == SignedContentChanged; }

#endif
