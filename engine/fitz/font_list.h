// The fonts installed on this machine: one list for the process, and the choice of a face for a name that a
// document asks for. Fonts themselves belong to a context; only the bytes of font files are shared.
#ifndef ENGINE_FITZ_FONT_LIST_H
#define ENGINE_FITZ_FONT_LIST_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <vector>

// One face of an installed font file. Lives as long as the process.
struct kw_font_face {
    std::string name;                  // PostScript name
    std::vector<std::string> families; // in all languages of the file
    std::string path;
    int index = 0; // within a collection
    int weight = 400;
    bool italic = false;
    const void *characters = nullptr; // what it can show
};

// What a document says about the font it wants. Null texts are unknown.
struct kw_font_request {
    const char *name = nullptr;
    const char *family = nullptr;
    int weight = 0; // 0: as the name says
    bool italic = false, serif = false;
    int script = -1; // FZ_ADOBE_CNS to FZ_ADOBE_KOREA, -1 for any
};

enum kw_font_match {
    FONT_NONE,      // nothing is installed
    FONT_DEFAULT,   // the name says nothing: the last resort
    FONT_KIND,      // another face of the same kind
    FONT_INSTALLED, // the font itself
};

// The list is made by the first call; each answers the number of faces (that were added).
int kw_load_system_font_list();
int kw_add_font_folder(const char *folder);
void kw_look_for_new_fonts(); // that were installed since

const kw_font_face *kw_lookup_font(const kw_font_request &request, kw_font_match *match);
// A face that has the character, of the kind that the request asks for if there is one; null when none has
// it.
const kw_font_face *kw_lookup_font_for_character(const kw_font_request &request, int unicode);
bool kw_face_has_character(const kw_font_face *face, int unicode);

// A new font of this context, made bold and slanted where the face itself is not. Raises when the file is
// damaged.
fz_font *kw_new_system_font(fz_context *ctx, const kw_font_face *face, int weight, bool italic);
bool kw_is_system_font(const fz_font *font); // made by that function

// Lets MuPDF find the installed fonts. To be called once for every context (engine/mupdf/system_fonts.cpp).
void kw_install_system_fonts(fz_context *ctx);

#endif
