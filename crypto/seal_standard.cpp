/*
 * Holds the table of seal standards and finds rows in it, by the platform's number or by the
 * layout and version that a reader came upon. The rows must stay in rising order of version.
 */
#include "crypto/seal_standard.h"

#include "crypto/ses.h"

const std::vector<seal_standard> &seal_standards()
{
    // Never destroyed, as threads may ask while the program ends.
    static const auto &standards = *new std::vector<seal_standard>{
        { SEAL_GMT_0031, "GM/T 0031", "国密V2", 2, SEAL_SIGNER_WITHIN, DER_UTC_TIME, DER_BIT_STRING,
            SEAL_GMT_0031_RSA, true, SES_EXPIRED },
        { SEAL_GBT_38540, "GB/T 38540", "国密V4", 4, SEAL_SIGNER_BEHIND, DER_GENERALIZED_TIME,
            DER_GENERALIZED_TIME, 0, false, SES_OUTSIDE_PERIOD },
    };
    return standards;
}

const seal_standard *seal_standard_of(int kind)
{
    for (const seal_standard &standard : seal_standards())
        if (standard.kind == kind)
            return &standard;
    return nullptr;
}

const seal_standard &seal_standard_of(seal_layout layout, int version)
{
    const seal_standard *found = nullptr;
    // The last row that is not newer than the version wins, but the layout comes first: a signer
    // behind with version 1 still gets the row of version 4.
    for (const seal_standard &standard : seal_standards())
        if (standard.layout == layout && (!found || standard.version <= version))
            found = &standard;
    return *found;
}
