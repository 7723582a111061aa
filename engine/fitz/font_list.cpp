/*
 * Gathers the fonts that Fontconfig knows into one list for the process and picks a face from it
 * for a name, a kind of font or a character. The first call that needs the list has readList fill
 * it; addFonts turns the patterns of Fontconfig into faces and files them under the keys of their
 * names. The lookups go from the font itself to its kind and then to the defaults, and
 * kw_new_system_font makes a MuPDF font of the chosen face from the mapped file. The shared state
 * is guarded by one mutex, which the helpers in the unnamed namespace expect to be held. Faces are
 * added but not removed, so a pointer to one may be used after the lock is gone.
 */
#include "engine/fitz/font_list.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/util.h"

#include <cstring>
#include <fcntl.h>
#include <fontconfig/fontconfig.h>
#include <memory>
#include <mutex>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>
#include <unordered_set>

namespace {

// Null data means that the file is not mapped, or could not be.
struct SharedFile {
    const unsigned char *data = nullptr;
    size_t size = 0;
};

// Guards the configuration, the faces, both indexes and the mapped files. It cannot be taken twice
// by one thread, so nothing called under a ListLock may make another.
std::mutex listMutex;
// The list serves all documents: who reads it first reads it whole, even if his page is not wanted any more.
struct ListLock {
    // The guard is a member, so the mutex is already held when this body runs, and it is let go
    // only after the body of the destructor.
    ListLock() { kw_hold_lock(1); }
    ~ListLock() { kw_hold_lock(-1); }
    const std::lock_guard<std::mutex> guard{ listMutex };
};
// Null means that the list is still to be read, or read again.
std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> config{ nullptr,
    FcConfigDestroy }; // as the list was read
// Each face has its own allocation, so its address stays the same when the vector grows; the index
// by name and the callers keep such addresses.
std::vector<std::unique_ptr<kw_font_face>> faces;
std::unordered_map<std::string, std::vector<const kw_font_face *>> facesByName;
std::unordered_set<std::string> knownFaces; // path and index
std::unordered_map<std::string, SharedFile> files;

bool hasFontSuffix(const char *path)
{
    const char *dot = strrchr(path, '.');
    return dot && (!strcasecmp(dot, ".ttf") || !strcasecmp(dot, ".otf") || !strcasecmp(dot, ".ttc"));
}

void addName(const kw_font_face *face, const std::string &name)
{
    // The names of one face are added one after the other, so a look at the last entry is enough
    // to keep it from standing twice under a key.
    auto &found = facesByName[kw_font_key(name)];
    if (found.empty() || found.back() != face)
        found.push_back(face);
}

int addFonts(FcFontSet *set)
{
    int added = 0;
    for (int i = 0; set && i < set->nfont; ++i) {
        FcPattern *pattern = set->fonts[i];
        FcChar8 *text = nullptr;
        FcBool variable = FcFalse;
        FcPatternGetBool(pattern, FC_VARIABLE, 0, &variable);
        // Variable fonts, patterns without a file and other file types are left out.
        if (variable || FcPatternGetString(pattern, FC_FILE, 0, &text) != FcResultMatch
            || !hasFontSuffix(reinterpret_cast<char *>(text)))
            continue;
        auto face = std::make_unique<kw_font_face>();
        face->path = reinterpret_cast<char *>(text);
        FcPatternGetInteger(pattern, FC_INDEX, 0, &face->index);
        // A face met before is skipped: this lets the list be read again without doubling it, and
        // faces already handed out stay as they are.
        if (!knownFaces.insert(face->path + '#' + std::to_string(face->index)).second)
            continue;
        for (int n = 0; FcPatternGetString(pattern, FC_FAMILY, n, &text) == FcResultMatch; ++n)
            face->families.push_back(reinterpret_cast<char *>(text));
        // Without a PostScript name the first family serves as the name.
        if (FcPatternGetString(pattern, FC_POSTSCRIPT_NAME, 0, &text) == FcResultMatch)
            face->name = reinterpret_cast<char *>(text);
        else if (!face->families.empty())
            face->name = face->families[0];
        int number = 0;
        // Fontconfig has its own scale, on which bold is 200; converted it is 700, as the rest of
        // the code counts. Without a weight the face keeps 400.
        if (FcPatternGetInteger(pattern, FC_WEIGHT, 0, &number) == FcResultMatch)
            face->weight = FcWeightToOpenType(number);
        // Oblique faces count as italic too.
        if (FcPatternGetInteger(pattern, FC_SLANT, 0, &number) == FcResultMatch)
            face->italic = number != FC_SLANT_ROMAN;
        FcCharSet *characters = nullptr;
        // The copy takes a reference of its own. Without it the set would go with the
        // configuration, which is destroyed while the face lives on.
        if (FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters) == FcResultMatch)
            face->characters = FcCharSetCopy(characters);
        addName(face.get(), face->name);
        for (const std::string &family : face->families)
            addName(face.get(), family);
        for (int n = 0; FcPatternGetString(pattern, FC_FULLNAME, n, &text) == FcResultMatch; ++n)
            addName(face.get(), reinterpret_cast<char *>(text));
        // Only the pointer moves, so the address that addName has filed stays right.
        faces.push_back(std::move(face));
        ++added;
    }
    return added;
}

std::string moduleFontFolder()
{
    char path[4096];
    // readlink writes no closing zero, so the text is made with the length it returns.
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path - 1);
    if (length <= 0)
        return {};
    const std::string program(path, size_t(length));
    // A program "/usr/bin/viewer" gives "/usr/bin/fonts".
    return program.substr(0, program.rfind('/')) + "/fonts";
}

// The cached list of the system is read in a few milliseconds; the folder beside the program is added.
int readList()
{
    if (config)
        return int(faces.size());
    config.reset(FcInitLoadConfigAndFonts());
    // The configuration stays null, so the next call tries again.
    if (!config)
        return 0;
    addFonts(FcConfigGetFonts(config.get(), FcSetSystem));
    const std::string folder = moduleFontFolder();
    // The fonts of this folder form the application set, apart from the system set, so the first
    // set is not gone through twice.
    if (access(folder.c_str(), R_OK) == 0
        && FcConfigAppFontAddDir(config.get(), reinterpret_cast<const FcChar8 *>(folder.c_str())))
        addFonts(FcConfigGetFonts(config.get(), FcSetApplication));
    return int(faces.size());
}

// Font names in PDF files of Chinese programs are often GBK.
std::string toUtf8(const char *name) { return kw_utf8_or_gbk(name ? name : ""); }

// The face of that name whose style is nearest.
const kw_font_face *nearest(const std::string &key, int weight, bool italic)
{
    const auto found = facesByName.find(key);
    if (found == facesByName.end())
        return nullptr;
    const kw_font_face *best = nullptr;
    int bestDistance = 0;
    for (const kw_font_face *face : found->second) {
        // A wrong slant costs 1000, more than weights from 100 to 900 can differ. For 700 upright,
        // a face of 400 upright is 300 away and a face of 700 italic 1000, so the first is taken.
        const int distance = abs(face->weight - weight) + (face->italic != italic ? 1000 : 0);
        // At equal distance the face added first stays.
        if (!best || distance < bestDistance) {
            best = face;
            bestDistance = distance;
        }
    }
    return best;
}

// The first installed family of a kind, or the first that has the character.
const kw_font_face *faceOfKind(const kw_font_kind *kind, int weight, bool italic, int unicode)
{
    const std::string families = kind->families;
    for (size_t start = 0; start <= families.size();) {
        // Behind the last family find gives npos, which becomes the length of the text; start then
        // lies past it and the loop ends.
        const size_t end = std::min(families.find('|', start), families.size());
        const std::string key = kw_font_key(families.substr(start, end - start));
        // A family named with its own weight is meant for the normal text of the kind.
        const kw_font_face *face = nearest(key, kind->weight > weight ? kind->weight : weight, italic);
        // A character of 0 means that none is asked for.
        if (face && (!unicode || kw_face_has_character(face, unicode)))
            return face;
        start = end + 1;
    }
    return nullptr;
}

// Behind a hyphen a letter is enough, behind a blank it belongs to the family: "OCR B".
int weightInName(const std::string &name)
{
    const size_t mark = name.find_last_of("-, ");
    // In "Arial Bold" five characters are left from the blank on, which is enough, and the weight
    // is 700. In "OCR B" there are two, so the name tells nothing.
    const bool tells = mark != std::string::npos && (name[mark] != ' ' || name.size() - mark > 3);
    return tells ? ofd_font_weight_from_name(name.c_str() + mark) : 0;
}

// A name that tells the weight means that face; only a bolder one can be asked for besides.
int weightOf(const kw_font_request &request, const std::string &name, bool bold)
{
    const int named = bold ? 700 : weightInName(name);
    if (!named)
        return request.weight ? request.weight : 400;
    // A name that says 300 gives 700 when 700 is requested, but stays at 300 when 500 is. A name
    // that says 700 is not made lighter by a request for 400.
    return request.weight >= 600 ? std::max(named, request.weight) : named;
}

} // namespace

int kw_load_system_font_list()
{
    const ListLock lock;
    return readList();
}

void kw_look_for_new_fonts()
{
    const ListLock lock;
    if (config && !FcConfigUptoDate(config.get())) {
        // Only the configuration is dropped. The faces stay, and readList adds those whose path
        // and index are not known yet; a font that was uninstalled remains in the list.
        config.reset();
        readList();
    }
}

int kw_add_font_folder(const char *folder)
{
    if (!folder || !*folder)
        return 0;
    const ListLock lock;
    // The installed fonts come first, so at equal distance they win over those of the folder.
    readList();
    // A configuration that holds nothing but this folder keeps its fonts apart from those of the
    // main one. It can be destroyed at once, since addFonts copies the texts and holds its own
    // reference to the characters.
    FcConfig *own = FcConfigCreate();
    if (!own)
        return 0;
    int added = 0;
    if (FcConfigAppFontAddDir(own, reinterpret_cast<const FcChar8 *>(folder)))
        added = addFonts(FcConfigGetFonts(own, FcSetApplication));
    FcConfigDestroy(own);
    return added;
}

// Takes no lock, because faceOfKind calls it while the lock is held. A face without a known set of
// characters has none.
bool kw_face_has_character(const kw_font_face *face, int unicode)
{
    return face && face->characters
        && FcCharSetHasChar(static_cast<const FcCharSet *>(face->characters), FcChar32(unicode));
}

const kw_font_face *kw_lookup_font(const kw_font_request &request, kw_font_match *match)
{
    const ListLock lock;
    readList();
    const std::string names[] = { toUtf8(request.name), toUtf8(request.family) };
    for (const std::string &name : names) {
        const std::string key = kw_font_key(name);
        // A null or empty text gives an empty key and is passed over.
        if (key.empty())
            continue;
        bool bold = false, italic = request.italic;
        const std::string family = kw_font_key_family(key, &bold, &italic);
        const int weight = weightOf(request, name, bold);
        // The full key goes first, as a face may be filed under its full name. "SimSun,Bold"
        // becomes "simsunbold"; if that is not found, "simsun" is looked up with weight 700.
        const kw_font_face *face = nearest(key, weight, italic);
        if (!face)
            face = nearest(family, weight, italic);
        if (face) {
            *match = FONT_INSTALLED;
            return face;
        }
    }
    // Kinds are tried only when neither text names an installed font, so a family that is there
    // wins over a substitute for the name.
    for (const std::string &name : names) {
        const std::string key = kw_font_key(name);
        const kw_font_kind *kind = key.empty() ? nullptr : kw_font_kind_of(key);
        bool bold = false, italic = request.italic;
        // Called for the two flags alone; the kind is found by the whole key.
        kw_font_key_family(key, &bold, &italic);
        const kw_font_face *face = kind ? faceOfKind(kind, weightOf(request, name, bold), italic, 0)
                                        : nullptr;
        if (face) {
            *match = FONT_KIND;
            return face;
        }
    }
    // When the script is unknown the serif row is taken, whatever the request says about serifs.
    const kw_font_kind *kind = kw_font_kind_default(request.serif || request.script < 0, request.script);
    const kw_font_face *face = faceOfKind(kind, weightOf(request, names[0], false), request.italic, 0);
    *match = face ? FONT_DEFAULT : FONT_NONE;
    return face;
}

const kw_font_face *kw_lookup_font_for_character(const kw_font_request &request, int unicode)
{
    const ListLock lock;
    readList();
    const int weight = request.weight ? request.weight : 400;
    const std::string names[] = { toUtf8(request.name), toUtf8(request.family) };
    for (const std::string &name : names)
        if (const kw_font_kind *kind = kw_font_kind_of(kw_font_key(name)))
            if (const kw_font_face *face = faceOfKind(kind, weight, request.italic, unicode))
                return face;
    // The serif default is tried first even for a font without serifs, and the other one only if
    // no face there has the character.
    for (const bool serif : { true, false })
        if (const kw_font_face *face = faceOfKind(
                kw_font_kind_default(serif, request.script), weight, request.italic, unicode))
            return face;
    // The last resort goes through the whole list in the order of reading, but takes upright faces
    // of 400 to 500 only, so that a stray character does not stand out.
    for (const auto &face : faces)
        if (!face->italic && face->weight >= 400 && face->weight <= 500
            && kw_face_has_character(face.get(), unicode))
            return face.get();
    return nullptr;
}

// A mapped file stays for the life of the process: every context that shows the font reads the same bytes.
static SharedFile mappedFile(const std::string &path)
{
    const ListLock lock;
    // This makes an entry even if the file cannot be read. Its data stays null, so the next call
    // tries once more.
    SharedFile &file = files[path];
    if (!file.data) {
        const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        struct stat status;
        // An empty file cannot be mapped, and the size must fit the int that kw_new_system_font
        // passes on.
        if (fd >= 0 && fstat(fd, &status) == 0 && status.st_size > 0 && status.st_size < 0x7fffffff) {
            void *data = mmap(nullptr, size_t(status.st_size), PROT_READ, MAP_PRIVATE, fd, 0);
            if (data != MAP_FAILED) {
                file.data = static_cast<const unsigned char *>(data);
                file.size = size_t(status.st_size);
            }
        }
        // The mapping outlasts the descriptor.
        if (fd >= 0)
            close(fd);
    }
    return file;
}

bool kw_is_system_font(const fz_font *font)
{
    const ListLock lock;
    // The font is known by the address of its bytes: one made from a mapped file points straight
    // into that mapping.
    for (const auto &[path, file] : files)
        if (file.data && font->buffer && font->buffer->data == file.data)
            return true;
    return false;
}

fz_font *kw_new_system_font(fz_context *ctx, const kw_font_face *face, int weight, bool italic)
{
    const SharedFile file = mappedFile(face->path);
    if (!file.data)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "cannot read font file '%s'", face->path.c_str());
    // MuPDF does not copy these bytes, so the mapping must outlive the font.
    fz_font *font = fz_new_font_from_memory(
        ctx, face->name.c_str(), file.data, int(file.size), face->index, 0);
    fz_font_flags_t *flags = fz_font_flags(font);
    // Strokes are thickened only if the face is not bold itself: 700 on a face of 400 is, 700 on a
    // face of 600 is not.
    flags->fake_bold = weight >= 600 && face->weight < 600;
    flags->fake_italic = italic && !face->italic;
    return font;
}
