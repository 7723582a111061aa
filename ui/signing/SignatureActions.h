// What a user does with a signature that is there, from the page's menu and from the panel.
#ifndef UI_SIGNING_SIGNATUREACTIONS_H
#define UI_SIGNING_SIGNATUREACTIONS_H

#include <QVector>

#include "base/KWExport.h"

class IKWDocViewScene;
struct kwpw_sign;
struct stSignVerifyInfo;

// `provider`: the name of the one that made it.
KW_EXPORT void checkSignature(
    IKWDocViewScene *view, kwpw_sign *signature, const QString &provider, bool online = false);
KW_EXPORT void revokeSignature(IKWDocViewScene *view, kwpw_sign *signature, const QString &provider);

KW_EXPORT void showVerdicts(IKWDocViewScene *view, const QVector<stSignVerifyInfo> &reports);

#endif
