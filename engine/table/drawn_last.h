// Decoded pictures stay in memory so that the next part of a page is drawn quickly. Only the document that
// was drawn last keeps many of them.
#ifndef ENGINE_TABLE_DRAWN_LAST_H
#define ENGINE_TABLE_DRAWN_LAST_H

struct kwpw_document;

void kwpw_note_drawing(kwpw_document *doc);       // under its lock
void kwpw_forget_drawn(const kwpw_document *doc); // before it goes

#endif
