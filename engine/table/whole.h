// The one answer to "is this document whole?": who opens, shows, seals, checks, converts, prints or saves one
// asks here. What reading has shown stays with the document.
#ifndef ENGINE_TABLE_WHOLE_H
#define ENGINE_TABLE_WHOLE_H

#include "engine/table/handles.h"

// What it lacks as far as anybody knows, in words for the user; "" while nothing is missing.
std::string kwpw_damage(kwpw_document *doc);
// Why nobody may seal it, in words for the user: its pages cannot be read as they were written. `searches`
// reads all of it, once.
std::string kwpw_seal_refusal(kwpw_document *doc, bool searches);
// What leaves a doubt about its signatures: the same whether anybody has seen its pages or not.
std::string kwpw_signed_damage(kwpw_document *doc);
// For who has met more of it.
void kwpw_note_damage(kwpw_document *doc, const kw_loss &found);

#endif
