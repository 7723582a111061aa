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
// For who adds a signature: searches, and answers KWPW_OK or fails with the refusal.
kwpw_result kwpw_refuse_signing(kwpw_document *doc);
// What leaves a doubt about its signatures: the same whether anybody has seen its pages or not.
std::string kwpw_signed_damage(kwpw_document *doc);
// For who has put pages (from 1) into another file: KWPW_INCOMPLETE where they lack something, and the
// handle's last error says what. `copied`: parts of a package went there unread.
kwpw_result kwpw_tell_damage(kwpw_document *doc, const std::vector<int> &pages, bool copied = false);
// For who takes pages over into a document that can be sealed afterwards: KWPW_OK, or fails with what one of
// them lacks.
kwpw_result kwpw_refuse_pages(kwpw_document *from, const std::vector<int> &pages);
// To a copy that was written of it: that one is in order, but lacks the same.
void kwpw_hand_on_damage(kwpw_document *doc, kwpw_document *copy);
// For who has met more of it.
void kwpw_note_damage(kwpw_document *doc, const kw_loss &found);

#endif
