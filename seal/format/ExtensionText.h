// The extensions of a certificate as texts to be shown.
#ifndef SEAL_FORMAT_EXTENSIONTEXT_H
#define SEAL_FORMAT_EXTENSIONTEXT_H

#include "crypto/der.h"

// False when the extension has no text of its own.
bool formatExtension(const std::string &oid, der_bytes value, std::string *text);
std::string lastText(der_bytes value); // the last value in it

std::string shownText(const der_element &element); // for users, in UTF-8; an OID as dotted text
std::string derHex(der_bytes bytes);               // lower-case

#endif
