// The document engine as its callers see it: one table of operations, handed out by kwpw_load.
// Knows neither MuPDF nor Qt.
#ifndef ENGINE_TABLE_KWPW_OPS_H
#define ENGINE_TABLE_KWPW_OPS_H

#include <cstddef>
#include <cstdint>

#define KWPW_EXPORT __attribute__((visibility("default")))

struct kwpw_ops;

// Makes the table on the first call and hands out the same one ever after. Always 0; table may be null.
extern "C" KWPW_EXPORT int kwpw_load(kwpw_ops **table);
// Frees the table for every caller of the process. Always 0.
extern "C" KWPW_EXPORT int kwpw_unload();

// Handles: callers only name them.
struct kwpw_document;
struct kwpw_page;
struct kwpw_annot;
struct kwpw_block;
struct kwpw_object;
struct kwpw_text;
struct kwpw_char;
struct kwpw_hit;
struct kwpw_pixmap;
struct kwpw_actions;
struct kwpw_attachment;
struct kwpw_highlight;
struct kwpw_image_entry;
struct kwpw_resource_list;
struct kwpw_template;
struct kwpw_field;
struct kwpw_zip;
struct kwpw_font;
struct kwpw_sign;
struct kwpw_stamp;
struct kwpw_sheets; // sheets of paper on their way into a PDF file
struct kwpw_outline;
typedef kwpw_outline kwpw_bookmark;
typedef kwpw_outline kwpw_customtag;
struct ofd_sign_interface;

typedef int kwpw_result;

const kwpw_result KWPW_OK = 0;
const kwpw_result KWPW_FAILED = kwpw_result(0x80000001);
const kwpw_result KWPW_NO_MEMORY = kwpw_result(0x80000002);
const kwpw_result KWPW_BAD_ARGUMENT = kwpw_result(0x80000003);
const kwpw_result KWPW_NOT_PROVIDED = kwpw_result(0x80000004);
const kwpw_result KWPW_NEEDS_REPAIR = kwpw_result(0x80000005);
const kwpw_result KWPW_OPEN_FAILED = kwpw_result(0x80001001);
const kwpw_result KWPW_NO_DOCUMENT = kwpw_result(0x80001002);
const kwpw_result KWPW_EMPTY_DOCUMENT = kwpw_result(0x80001003);
const kwpw_result KWPW_ENCRYPTED = kwpw_result(0x80001004);
const kwpw_result KWPW_NO_WRITER = kwpw_result(0x80001005);
const kwpw_result KWPW_CONVERT_FAILED = kwpw_result(0x80001006);
const kwpw_result KWPW_IN_USE = kwpw_result(0x80001007);
const kwpw_result KWPW_FILE_CHANGED = kwpw_result(0x80001010);    // by another program, while it was open
const kwpw_result KWPW_PAGE_UNREADABLE = kwpw_result(0x80001011); // error_message names the page
const kwpw_result KWPW_DAMAGED = kwpw_result(
    0x80001012); // saving would lose something; error_message says what
const kwpw_result KWPW_INCOMPLETE = kwpw_result(
    0x80001013); // the file was made of what a damaged source still has; error_message says what it lacks
const kwpw_result KWPW_TRY_LATER = kwpw_result(0x8000100b);
const kwpw_result KWPW_NO_PASSWORD = kwpw_result(0x8000100d);
const kwpw_result KWPW_WRONG_PASSWORD = kwpw_result(0x8000100e);
const kwpw_result KWPW_NO_VERIFY = kwpw_result(0x80002001);
const kwpw_result KWPW_SIGN_FAILED = kwpw_result(0x80002004);
const kwpw_result KWPW_SIGN_REFUSED = kwpw_result(0x80002005);
const kwpw_result KWPW_NO_SIGNED_VALUE = kwpw_result(0x80002006);
const kwpw_result KWPW_PARTLY_COVERED = kwpw_result(0x80002007);
const kwpw_result KWPW_UNKNOWN_SIGNER = kwpw_result(0x80002008); // all is well but for who that is
const kwpw_result KWPW_SEAL_UNSEEN = kwpw_result(0x80002009);    // the page has no room for it, or hides it
const kwpw_result KWPW_CLOSED = kwpw_result(0x8000200a);         // by a seal that allows no change
const kwpw_result KWPW_NAME_EXISTS = kwpw_result(0x80004002);

// What a valid signature leaves open, as bits: somebody may have changed it since.
enum kwpw_open_parts {
    KWPW_OPEN_ANNOTATIONS = 1,
    KWPW_OPEN_ATTACHMENTS = 2,
    KWPW_OPEN_LATER_STATE = 4,  // a PDF file was written again since; the pages show the same
    KWPW_OPEN_FORM = 8,         // but for fields that were filled in since
    KWPW_OPEN_TAGS = 16,        // what programs read of a package beside its pages
    KWPW_OPEN_INFORMATION = 32, // title, author and the like; of a package nearly always
    KWPW_OPEN_DATA = 64,        // what its maker has written beside them, as the numbers of an invoice
};

// Of document_get_type. An OFD package says itself which of its kinds it is.
enum kwpw_document_type {
    KWPW_TYPE_UNKNOWN = 0,
    KWPW_TYPE_OFD = 1,
    KWPW_TYPE_OFD_FORM = 2,     // its form fields were filled in
    KWPW_TYPE_OFD_TEMPLATE = 3, // with form fields to fill in
    KWPW_TYPE_OFD_A = 4,
    KWPW_TYPE_PDF = 5,
    KWPW_TYPE_IMAGE = 7,
    KWPW_TYPE_OTHER = 8,
};

// Of document_encrypt_type.
enum kwpw_protection {
    KWPW_UNPROTECTED = 0,
    KWPW_PROTECTED = 1, // it shows nothing before it is opened
    KWPW_PAGES_PROTECTED = 2,
};

// What else verify_signature answers; every other number says that the signature is bad.
enum kwpw_verdict {
    KWPW_PAGES_CHANGED = 2, // of a PDF document, since it was signed
    KWPW_PART_CHANGED = 101,
    KWPW_UNKNOWN_FORMAT = 306, // nobody here can check it
    KWPW_OTHER_DATA = 311,     // it belongs to another document
};

// Whether that answer leaves a doubt: nothing speaks against the signature, but not all could be found out.
constexpr bool kwpw_is_doubt(kwpw_result answer)
{
    return answer == KWPW_NO_SIGNED_VALUE || answer == KWPW_PARTLY_COVERED || answer == KWPW_UNKNOWN_FORMAT
        || answer == KWPW_UNKNOWN_SIGNER || answer == KWPW_FAILED || answer == KWPW_NO_MEMORY;
}

// Of sign_get_timestamp_state, beside 0 for a good one, -1 and 1 for none. All else is bad.
enum { KWPW_TIMESTAMP_UNCONFIRMED = 2 }; // a sound one, of an authority that nobody here knows

// Of annot_get_kind and page_create_annot.
enum kwpw_annot_kind {
    KWPW_ANNOT_UNKNOWN = -1,
    KWPW_ANNOT_LINK = 1,
    KWPW_ANNOT_FREE_TEXT = 2,
    KWPW_ANNOT_LINE = 3,
    KWPW_ANNOT_RECTANGLE = 4,
    KWPW_ANNOT_ELLIPSE = 5,
    KWPW_ANNOT_POLYGON = 6,
    KWPW_ANNOT_POLY_LINE = 7,
    KWPW_ANNOT_HIGHLIGHT = 8,
    KWPW_ANNOT_UNDERLINE = 9,
    KWPW_ANNOT_SQUIGGLY = 10,
    KWPW_ANNOT_STRIKE_OUT = 11,
    KWPW_ANNOT_STAMP = 12,
    KWPW_ANNOT_PENCIL = 14,
    KWPW_ANNOT_FILE = 16, // this and the next two: what others attach to a page
    KWPW_ANNOT_SOUND = 17,
    KWPW_ANNOT_FILM = 18,
    KWPW_ANNOT_OTHER_WATERMARK = 23, // of a kind that no other name fits
    KWPW_ANNOT_TEXT_WATERMARK = 27,
    KWPW_ANNOT_PICTURE_WATERMARK = 28,
    KWPW_ANNOT_TILED_WATERMARK = 29,
    KWPW_ANNOT_ARROW = 30,
    KWPW_ANNOT_NOTE_BOX = 31,
    KWPW_ANNOT_TABLET = 32,
    KWPW_ANNOT_PAPER_MASK = 33, // a mask that shows on paper only
    KWPW_ANNOT_SCREEN_MASK = 34,
    KWPW_ANNOT_CLOUD = 35,
    KWPW_ANNOT_INCREASE_SPACE = 36,
    KWPW_ANNOT_REDUCE_SPACE = 37,
    KWPW_ANNOT_MOVE_BACK = 38,
    KWPW_ANNOT_MOVE_FORWARD = 39,
    KWPW_ANNOT_ADD_REVISION = 40,
    KWPW_ANNOT_DELETE_REVISION = 41,
    KWPW_ANNOT_INSERT_LINE = 42,
    KWPW_ANNOT_REPLACE = 43,
    KWPW_ANNOT_MOVED_OUT = 44,
    KWPW_ANNOT_MOVED_IN = 45,
    KWPW_ANNOT_CHAPTER = 46,
    KWPW_ANNOT_PRE_SEAL = 47,
    KWPW_ANNOT_AFFIX = 48,
    KWPW_ANNOT_RECTANGLE_DS = 49,
    KWPW_ANNOT_PICTURE_DS = 50,
};

// Of action_get_type and annot_set_link_action.
enum kwpw_action_kind {
    KWPW_ACTION_NONE = 0,
    KWPW_ACTION_GOTO = 1,
    KWPW_ACTION_GOTOA = 2,
    KWPW_ACTION_URI = 3,
    KWPW_ACTION_SOUND = 4,
    KWPW_ACTION_MOVIE = 5,
    KWPW_ACTION_VECTOR3D = 6,
    KWPW_ACTION_MISSING = 7, // no action at all
};
enum kwpw_action_event { // what makes it happen: something else, opening the document or the page, a click
    KWPW_EVENT_OTHER = 0,
    KWPW_EVENT_DO = 1,
    KWPW_EVENT_PO = 2,
    KWPW_EVENT_CLICK = 3,
};

// Of object_kind.
enum kwpw_object_kind {
    KWPW_OBJECT_TEXT = 1,
    KWPW_OBJECT_IMAGE = 2,
    KWPW_OBJECT_PATH = 3,
    KWPW_OBJECT_CLIP = 4, // the path of a clip area; in no block
    KWPW_OBJECT_VIDEO = 5,
    KWPW_OBJECT_AUDIO = 6,
    KWPW_OBJECT_3D = 7,
};

typedef void (*kwpw_log_fn)(const char *format, ...);
// One XML entry of a package; root is its root element's name when that is an OFD one, else null.
// An answer above 0 means that the entry fails.
typedef int (*kwpw_schema_fn)(const char *data, int length, const char *root, const char *entry, void *user);

struct kwpw_library {
    char version[100]; // callers read no other field
    char font_folder[260];
    int spare;
    void *context;
    int option_a, option_b, option_c;
    void *lock_array;
    char subset_tool[260];
    char temp_folder[260];
    void *locks;
    void *crash_handler;
};

struct kwpw_print_device { // filled by the caller over its printer
    int xdpi, ydpi;
    int sheet_width, sheet_height; // whole sheet, device dots
    int offset_x, offset_y;        // edge that cannot be printed on
    void *user;
    // pixels as pixmap_get_components and pixmap_get_samples give them, top left corner at x, y of the
    // sheet; 0 done
    int (*draw_image)(
        void *user, int x, int y, int width, int height, int components, const unsigned char *samples);
};

// A line of text or another object of the page itself; `index` counts those of its templates, too.
struct kwpw_listed_object {
    kwpw_object *first;
    int index, kind;
    int vertical; // the pieces of one vertical line have the same number
    float rect[4], rotation;
};

// How a picture is to be seen. Its pixels come as their rows are stored.
struct kwpw_picture_look {
    int across, down;    // pixels once it stands upright, as wide as they are high
    float width, height; // px, as large as it is on paper
    float turn[4];       // from the rows to there: x' = 0 x + 2 y, y' = 1 x + 3 y
};

struct kwpw_ops {
#define KWPW_OP(slot, name, result, arguments) result(*name) arguments;
#define KWPW_GAP(slot, answer) kwpw_result (*gap_##slot)();
#include "engine/table/kwpw_ops.def"
#undef KWPW_OP
#undef KWPW_GAP
};

#define KWPW_OP(slot, name, result, arguments)                                                               \
    static_assert(offsetof(kwpw_ops, name) == (slot) * sizeof(void *), #name " is in the wrong slot");
#define KWPW_GAP(slot, answer) KWPW_OP(slot, gap_##slot, , )
#include "engine/table/kwpw_ops.def"
#undef KWPW_OP
#undef KWPW_GAP

#endif
