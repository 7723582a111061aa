// The characters of a page with their boxes: what selecting, copying and searching work on.
#ifndef ENGINE_RECORDS_TEXT_H
#define ENGINE_RECORDS_TEXT_H

#include "engine/records/box.h"

#include <atomic>
#include <vector>

struct kwpw_text;

// Millimetres of the page as it is shown, from its top left corner.
struct kwpw_char {
    kwpw_text *text;
    int index; // in the page's text
    int code;  // Unicode
    int object_id;
    ofd_box box;
    fz_point baseline;
    bool shaped = false; // its font has put it there, by what it means: a bracket is held as what it does
};

struct ofd_text_line {
    int first, count; // of its characters, at least one
    fz_rect box;
    fz_point
        direction; // of reading: one of its parts is 1 or -1, the other 0. While it is filled: of its letters
    bool level;    // neither turned nor slanted
    int turn;      // how it stands: quarters of a circle, clockwise; -1: slanted
    fz_rect field; // that it was filled into; empty: none
    bool label;    // ends with a colon
};

struct kwpw_text {
    std::vector<kwpw_char> chars; // in reading order
    std::vector<ofd_text_line> lines;
    std::atomic<int> holders{ 1 };
    bool shaped = false;   // so are those that are added next
    bool as_drawn = false; // for who edits the letters: accents stand by themselves where they were drawn so
};

void ofd_page_drop_text(kwpw_text *text);

const size_t ofd_most_letters = 1 << 20; // a page that has more is no page

// How far the box of a letter reaches above and below the baseline, by its size.
const float ofd_letter_top = 5 / 6.0f, ofd_letter_bottom = -1 / 6.0f;

// Two letters that are further apart, by their size, belong to two words. `usual`: how far those of their
// line are.
float ofd_word_gap(int letter, int next, float usual);
// Titles have room between all of their letters, and so have lines that fill a column. Changes the order of
// the gaps, which must be numbers.
float ofd_usual_gap(std::vector<float> &gaps);
// Whether two neighbours tell how far the letters of their line are apart: the dots before a page number are
// set by a measure of their own.
bool ofd_tells_gap(int letter, int next);
const float ofd_least_word_gap = 0.149f; // typesetters leave 0.15, or 0.25 where letters stand 0.1 apart

// For those who fill a record: adds a character to the line that was begun last. `direction`: in which its
// letters stand.
void ofd_begin_text_line(
    kwpw_text *text, bool level, fz_point direction = { 1, 0 }, fz_rect field = fz_empty_rect);
void ofd_add_text_char(kwpw_text *text, int code, int object_id, fz_rect box, fz_point baseline);
// Whether it may stand above or below a letter. An accent over one is part of it.
bool ofd_is_accent(int code);
// The room of a letter within a sign of the latest line that shows more than one, which are read from the
// right.
fz_rect ofd_part_of_sign(const kwpw_text *text, fz_rect sign, int part, int parts);
// Whether vertical text that a program places letter by letter goes on there. `upright`: both ends are
// letters.
bool ofd_goes_on_below(fz_rect column, fz_rect next, bool upright);
bool ofd_is_covered(const std::vector<fz_rect> &masks, fz_point point);
// Ends the filling: drops empty lines, orders and numbers the rest. `room`: between words and letters it
// counts for more than the order and the blanks that were drawn, as in PDF files (lines.h).
void ofd_finish_text(kwpw_text *text, bool room = false);

// What parts two lines that follow each other: a blank, a new line or nothing.
const char *ofd_line_gap(const kwpw_text *text, const ofd_text_line &line, const ofd_text_line &next);
// Its lines as people read them, those of one row beside each other.
void ofd_write_text(fz_context *ctx, fz_output *out, const kwpw_text *text);

// What the user points at, in the record's millimetres. Boxes are met up to 1.059 mm beside them.
const kwpw_char *ofd_text_char_at(const kwpw_text *text, fz_point point);
bool ofd_is_point_on_text(const kwpw_text *text, fz_point point);
// How the line stands that the character is read in: quarters of a circle, clockwise.
int ofd_text_turn(const kwpw_char *character);
// The place between two characters that is nearest to a point: 0 to the number of characters.
int ofd_text_position(const kwpw_text *text, fz_point point);
// The characters from one point to the other: the first one, and that behind the last.
std::pair<int, int> ofd_text_between(const kwpw_text *text, fz_point from, fz_point to);

#endif
