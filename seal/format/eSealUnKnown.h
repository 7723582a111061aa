// A seal of the platform that is only a picture.
#ifndef SEAL_FORMAT_ESEALUNKNOWN_H
#define SEAL_FORMAT_ESEALUNKNOWN_H

#include "seal/format/eSeal.h"

class KW_EXPORT eSealUnKnown : public eSeal {
public:
    eSealUnKnown();
    // The platform's reply to GetSeal: {"data":[{"esID":…}]}. What it lacks stays as it is; always true.
    bool loadJson(const std::string &json);
};

#endif
