// engine-driver: tries the document engine from the command line, through its table alone.
// Answers 0 when done, else a code of its own for each kind of failure and one line on standard error.
#include "base/KWFile.h"
#include "tests/driver/driver.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <unistd.h>

// Carries out one command on a document through the engine's table, which this pointer leads to
// once main() has loaded it. run() looks the command up in commands[], checks the number of its
// arguments and calls it. The command opens a Document, which refuses what is locked, not valid
// today or not permitted, and then works on pages and their text. Whatever goes wrong travels as
// an exception to main(), closing pages and documents on its way, and a Failure brings the exit
// code with it.
kwpw_ops *ops;

// Finds a closer code for a plain Failed by looking for the system's own error texts in the
// reason. A reason that ends in strerror(EACCES), for example, exits with NoPlace. A code that the
// caller chose stays as it is.
void fail(const std::string &reason, ExitCode code)
{
    static const struct {
        int error;
        ExitCode code;
    } causes[] = { { ENOSPC, NoRoom }, { EDQUOT, NoRoom }, { EFBIG, NoRoom }, { ENOENT, NoPlace },
        { ENOTDIR, NoPlace }, { EISDIR, NoPlace }, { EACCES, NoPlace }, { EPERM, NoPlace },
        { EROFS, NoPlace } };
    for (const auto &cause : causes) {
        // After the first match the code is no longer Failed, so the later causes are passed over.
        if (code == Failed && reason.find(strerror(cause.error)) != std::string::npos)
            code = cause.code;
    }
    throw Failure(reason, code);
}

std::string message(kwpw_document *doc, kwpw_result code)
{
    char *text = ops->error_message(doc, code);
    char number[24];
    snprintf(number, sizeof number, " (0x%x)", unsigned(code));
    const std::string cause = ops->get_last_failure(nullptr);
    // When a file is in use and a cause is known, the engine's text gives way to "cannot save" and
    // the cause follows below.
    std::string result = (code == KWPW_IN_USE && !cause.empty() ? "cannot save"
                                 : text && *text                ? text
                                                                : "the engine refused")
        + std::string(number);
    // Added unless the text already has it. fail() depends on this: it finds a full disk by the
    // system's words in the message.
    if (!cause.empty() && result.find(cause) == std::string::npos)
        result += ": " + cause;
    // The text belongs to the caller and is freed through the table, after the result has copied
    // it.
    ops->free(text);
    return result;
}

// Year, month and day in this order and with fixed widths let dates be compared as strings.
static std::string today()
{
    const time_t now = time(nullptr);
    char text[16] = "";
    strftime(text, sizeof text, "%Y-%m-%d", localtime(&now));
    return text;
}

// The stamp is taken before the file is opened, so a change by another program from then on is
// noticed when saving. If the constructor throws, the destructor does not run; that is why the
// refusals below close the handle themselves.
Document::Document(const std::string &name, Right right, bool may_be_locked)
    : name(name)
    , version(fileStamp(QString::fromStdString(name)))
{
    const kwpw_result result = ops->open_document(name.c_str(), &handle, 0);
    if (result != KWPW_OK)
        fail(name + ": " + message(nullptr, result), Unreadable);
    const int protection = ops->document_encrypt_type(handle);
    // Locked means protected, or encrypted with no pages to count. An encrypted document whose
    // pages can be counted goes on to the checks of its rights.
    if (protection == KWPW_PROTECTED || (protection > 0 && ops->count_pages(handle) <= 0)) {
        // Returns before dates and rights are looked at, so those who pass true must cope with a
        // document that shows nothing.
        if (may_be_locked)
            return;
        ops->close_document(handle); // else it would seem to have neither text nor signatures
        fail(name + ": " + message(nullptr, KWPW_ENCRYPTED), Unreadable);
    }
    // The buffers start as zeros and one byte less than their size is offered, so the text stays
    // terminated.
    char first[30] = "", last[30] = "";
    ops->get_perm_valid_start(handle, first, sizeof first - 1);
    ops->get_perm_valid_end(handle, last, sizeof last - 1);
    const std::string day = today();
    // An empty date sets no limit, and both end days count as valid. The first ten characters are
    // the day; a time behind them must not take part, or the last day would compare differently.
    const bool holds = (!*first || std::string(first, 10) <= day) && (!*last || std::string(last, 10) >= day);
    // The right is a pointer to a member of the table, so the caller names the function and it is
    // looked up here.
    const auto permits = [this](Right asked) { return (ops->*asked)(handle) != 0; };
    // Who may not edit a package may not sign it either.
    const bool needsEdit = right == &kwpw_ops::get_perm_signature
        && ops->document_get_type(handle) != KWPW_TYPE_PDF;
    // The dates count even when no right is asked for.
    if (holds && (!right || permits(right)) && (!needsEdit || permits(&kwpw_ops::get_perm_edit)))
        return;
    ops->close_document(handle);
    fail(name + (holds ? ": the document does not permit this" : ": the document is not valid today"));
}

// Compares the files themselves, so a link or another spelling of the path is recognised. A target
// that does not exist yet gives an error, and with it false.
static bool isSameFile(const std::string &one, const std::string &other)
{
    std::error_code ignored;
    return std::filesystem::equivalent(one, other, ignored);
}

// Called after the work is done: what could be saved is there, and the exit code tells that its
// source was damaged.
static void tellDamage(const std::string &damage)
{
    if (!damage.empty())
        fail("the source is damaged: " + damage, Incomplete);
}

// A std::string must not be made from a null pointer, so null becomes the empty string.
static std::string textOr(const char *text) { return text ? text : ""; }

void Document::checkWhole() const { tellDamage(textOr(ops->document_get_damage(handle))); }

void Document::saveAs(const std::string &path) const
{
    const std::string damage = textOr(ops->document_get_damage(handle)); // the new file has none
    // Another file can be written directly. The document's own goes through replaceVersion(),
    // which compares it with the stamp from its opening.
    if (!isSameFile(name, path)) {
        check(ops->save_document_as(handle, path.c_str()));
        return tellDamage(damage);
    }
    kwpw_result result = KWPW_FAILED;
    const QByteArray written = replaceVersion(
        QString::fromStdString(path), version, [&] { result = ops->save_document_as(handle, path.c_str()); });
    // Asked before the result is checked: when the file has changed, the result may still hold its
    // starting value, which would hide the real reason.
    if (written.isEmpty())
        fail(path + ": another program has changed the file", Overtaken);
    check(result);
    tellDamage(damage);
}

// Holds a loaded page for as long as its scope lasts. Declared after its Document it is dropped
// before that is closed, since locals go in reverse order.
class Page {
public:
    Page(const Document &doc, int number)
        : handle(ops->load_page(doc, number))
    {
        if (!handle)
            fail("page " + std::to_string(number) + " cannot be loaded: " + message(doc, KWPW_FAILED));
    }
    ~Page() { ops->drop_page(handle); }
    Page(const Page &) = delete;
    Page &operator=(const Page &) = delete;
    operator kwpw_page *() const { return handle; }

private:
    kwpw_page *handle;
};

// Takes whole decimal numbers up to a million either way, which fit an int. "3x" fails because end
// does not stand at the end of the text, and the empty text has to be refused separately, since
// strtol() makes 0 of it. What is too big for a long comes back as the largest one and is refused
// by the range.
int toNumber(const std::string &text)
{
    char *end = nullptr;
    const long number = strtol(text.c_str(), &end, 10);
    if (text.empty() || *end || number < -1000000 || number > 1000000)
        fail("not a number: " + text, BadUsage);
    return int(number);
}

void checkFolder(const std::string &file)
{
    if (file.empty())
        fail("a file has no name", BadUsage);
    // A bare "out.pdf" has no parent path until it is made absolute.
    const std::filesystem::path folder = std::filesystem::absolute(file).parent_path();
    // The system's words in the reason let fail() turn a missing or forbidden folder into NoPlace.
    if (access(folder.c_str(), W_OK) != 0)
        fail(folder.string() + ": " + strerror(errno));
}

// Returns when the list can be used and throws otherwise: BadUsage for a bad form, NoPlace for a
// page that is not there. With four pages "1,3-5" passes 1 and 3 and fails at 5. The ends of a
// range are checked one by one, not their order.
void checkPages(const std::string &text, int count)
{
    if (text == "all" || text == "odd" || text == "even" || text == "*")
        return;
    const char *at = text.c_str();
    const auto readPage = [&] { // a number, or N for the last one
        const char *const from = at;
        while (*at >= '0' && *at <= '9')
            ++at;
        const std::string number(from, at);
        // The pointer moves on here just when there were no digits, which steps over the N. After
        // digits it already stands behind the number.
        if (number.empty() && *at++ != 'N')
            fail("no list of pages such as 1,3-5: " + text, BadUsage);
        if (!number.empty() && (toNumber(number) < 1 || toNumber(number) > count))
            fail("there is no page " + number, NoPlace);
    };
    // Goes on while a separator has something after it. In "1," the step leads to the end of the
    // text, so a trailing separator is accepted; in "1x" the x is left over and refused below.
    do {
        readPage();
        if (*at == '-') {
            ++at;
            readPage();
        }
    } while ((*at == ',' || *at == ';') && *++at);
    if (*at)
        fail("no list of pages such as 1,3-5: " + text, BadUsage);
}

void print(const Json &json)
{
    // Writes one line without indentation and leaves characters beyond ASCII as they are. Bytes
    // that are not valid UTF-8 are replaced; by default dump() would throw.
    printf("%s\n", json.dump(-1, ' ', false, Json::error_handler_t::replace).c_str());
}

// The document model's kind: 0 to 3 OFD, 4 PDF, 5 and up pictures, 10 unknown.
static int kindOf(const Document &doc)
{
    switch (ops->document_get_type(doc)) {
    case KWPW_TYPE_OFD:
        return 0;
    case KWPW_TYPE_OFD_FORM:
        return 1;
    case KWPW_TYPE_OFD_TEMPLATE:
        return 2;
    case KWPW_TYPE_OFD_A:
        return 3;
    case KWPW_TYPE_PDF:
        return 4;
    case KWPW_TYPE_IMAGE:
        return 5;
    default:
        return 10;
    }
}

static void info(const Arguments &arguments)
{
    // Takes locked documents too: the answer then tells that they are encrypted, and sizes stays
    // empty if no page can be counted.
    const Document doc(arguments[0], nullptr, true);
    Json sizes = Json::array();
    const int pages = ops->count_pages(doc);
    for (int page = 1; page <= pages; ++page) {
        int box[4] = {};
        doc.check(ops->get_page_box(doc, page, 0, box));
        sizes.push_back({ box[2], box[3] });
    }
    const int bodies = ops->count_doc_bodies(doc);
    // A count of bodies that is zero or negative is reported as one.
    print({ { "kind", kindOf(doc) }, { "bodies", bodies > 0 ? bodies : 1 }, { "pages", pages },
        { "encrypted", ops->document_encrypt_type(doc) > 0 }, { "sizes", sizes } });
}

static void png(const Arguments &arguments)
{
    const Document doc(arguments[0], &kwpw_ops::get_perm_export);
    const int dpi = arguments.size() > 3 ? toNumber(arguments[3]) : 96;
    useSealJudge();
    ops->judge_seals(doc, 1);
    // The scale is relative to 96 dots per inch, so 192 gives 2. It is set before the page is
    // loaded and drawn, as are the judgements on the seals.
    doc.check(ops->set_show_params(doc, dpi / 96.f, 0));
    const Page page(doc, toNumber(arguments[1]));
    kwpw_pixmap *pixmap = nullptr;
    doc.check(ops->get_page_pixmap(page, &pixmap));
    // The result is kept until the pixmap has been dropped, because check() may throw and would
    // leave it behind.
    const kwpw_result result = ops->pixmap_save_png(doc, pixmap, arguments[2].c_str());
    ops->drop_pixmap(doc, pixmap);
    doc.check(result);
    doc.checkWhole();
}

// The characters of a page, freed at the end.
class Text {
public:
    Text(const Document &doc, const Page &page)
        : page(page)
    {
        doc.check(ops->page_load_text(page, &handle));
    }
    ~Text() { ops->page_drop_text(page, handle); }
    Text(const Text &) = delete;
    Text &operator=(const Text &) = delete;
    operator kwpw_text *() const { return handle; }

    struct Glyph {
        int code, object;
        float left, top, width, height;
    };
    // The fields start as zeros, so they have a defined value even if the engine fills in none of
    // them. The index is not checked here.
    Glyph glyph(int index) const
    {
        Glyph glyph = {};
        ops->text_glyph_geometry(page, ops->text_get_glyph(page, handle, index), &glyph.code, &glyph.left,
            &glyph.top, &glyph.width, &glyph.height, &glyph.object);
        return glyph;
    }

private:
    // A reference, so the page must outlive the text. Declared after the page, the text is dropped
    // first.
    const Page &page;
    kwpw_text *handle = nullptr;
};

static void appendUtf8(std::string *text, int code)
{
    if (code < 0x80) {
        *text += char(code);
        return;
    }
    // The number of bytes that follow the first. For 0x4e2d it is 2: the first byte is 0xe0 with
    // the top bits 4, so 0xe4, and then come six bits each, as 0xb8 and 0xad.
    const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    *text += char((0xff00 >> (more + 1) & 0xff) | code >> 6 * more);
    for (int i = more - 1; i >= 0; --i)
        *text += char(0x80 | (code >> 6 * i & 0x3f));
}

static void text(const Arguments &arguments)
{
    const Document doc(arguments[0], &kwpw_ops::get_perm_export);
    const int only = arguments.size() > 1 ? toNumber(arguments[1]) : 0;
    // 0 stands for the whole document, as when no page is given; another number makes the loop run
    // once. It is not compared with the count here, but Page fails if it cannot be loaded.
    for (int number = only ? only : 1; number <= (only ? only : ops->count_pages(doc)); ++number) {
        const Page page(doc, number);
        const Text text(doc, page);
        std::string line;
        int latest = 0;
        for (kwpw_char *glyph = ops->text_get_glyph(page, text, 0); glyph;
             glyph = ops->text_next_glyph(page, text, glyph)) {
            int code = 0, object = 0;
            ops->text_glyph_geometry(page, glyph, &code, nullptr, nullptr, nullptr, nullptr, &object);
            // A new text object begins a new line, except at the start of the page.
            if (!line.empty() && object != latest)
                line += '\n';
            latest = object;
            appendUtf8(&line, code);
        }
        // A page without text prints nothing, not even an empty line.
        printf("%s%s", line.c_str(), line.empty() ? "" : "\n");
    }
    doc.checkWhole();
}

bool holds(const Document &doc, const std::string &words)
{
    for (int number = 1; number <= ops->count_pages(doc); ++number) {
        const Page page(doc, number);
        const Text text(doc, page);
        kwpw_hit *const first = ops->search_text(doc, text, words.c_str(), 0, 0, 0);
        // The hits are freed before the answer is used, so there is one place for it. Afterwards
        // the pointer is just compared with null and not followed.
        ops->search_drop_hits(doc, first);
        if (first)
            return true;
    }
    return false;
}

// [{"page":1,"boxes":[[x0,y0,x1,y1]]}], a box for each text object that a hit touches.
static void find(const Arguments &arguments)
{
    // Asks for no right, so places can be found even in a document whose text may not be exported.
    const Document doc(arguments[0]);
    Json hits = Json::array();
    for (int number = 1; number <= ops->count_pages(doc); ++number) {
        const Page page(doc, number);
        const Text text(doc, page);
        kwpw_hit *const first = ops->search_text(doc, text, arguments[1].c_str(), 0, 0, 0);
        for (kwpw_hit *hit = first; hit; hit = ops->search_next_hit(hit)) {
            int start = 0, length = 0, object = -1;
            ops->search_hit_range(hit, &start, &length);
            std::vector<std::vector<float>> boxes;
            for (int i = start; i < start + length; ++i) {
                const Text::Glyph glyph = text.glyph(i);
                const float right = glyph.left + glyph.width, bottom = glyph.top + glyph.height;
                // A hit that runs from one text object into the next gets a second box here, so a
                // hit over two lines is not framed by one large box.
                if (boxes.empty() || glyph.object != object) {
                    boxes.push_back({ glyph.left, glyph.top, right, bottom });
                    object = glyph.object;
                }
                std::vector<float> &box = boxes.back();
                // Widens the box to take in the glyph: [10,5,16,15] and a glyph at [16,4,22,15]
                // give [10,4,22,15].
                box = { std::min(box[0], glyph.left), std::min(box[1], glyph.top), std::max(box[2], right),
                    std::max(box[3], bottom) };
            }
            hits.push_back({ { "page", number }, { "boxes", boxes } });
        }
        ops->search_drop_hits(doc, first);
    }
    print(hits);
}

// What breaks the seals of the document is done only when asked to.
static void pages(const Arguments &given)
{
    Arguments arguments = given;
    // The option is recognised at the end alone and taken off before the arguments are counted.
    // run() has made sure that there are at least four, so back() is allowed.
    const bool breaks = arguments.back() == "--break-seals";
    if (breaks)
        arguments.pop_back();
    const std::string &action = arguments.size() > 2 ? arguments[2] : given[0];
    // The least and the most arguments, counted with FILE, OUT and the action itself: "move" has
    // five, and "insert" a fifth if it names a file.
    static const std::map<std::string, std::pair<size_t, size_t>> actions = { { "move", { 5, 5 } },
        { "copy", { 5, 5 } }, { "delete", { 4, 4 } }, { "insert", { 4, 5 } } };
    const auto known = actions.find(action);
    if (known == actions.end() || arguments.size() < known->second.first
        || arguments.size() > known->second.second)
        fail("neither move FROM TO, copy PAGES TO, delete PAGE nor insert PAGE [FILE]", BadUsage);
    const Document doc(arguments[0], &kwpw_ops::get_perm_edit);
    const int count = ops->count_pages(doc);
    // The caller sets the upper limit. It is the count for a page that must exist, and one more
    // for a place to insert at, so that a page can go behind the last.
    const auto number = [&](size_t index, int most) {
        const int page = toNumber(arguments[index]);
        if (page < 1 || page > most)
            fail("there is no page " + arguments[index], NoPlace);
        return page;
    };
    // Asked before anything is changed. A list that is not null means that there are signatures.
    if (!breaks && ops->get_sign_list(doc))
        fail(arguments[0] + ": this would break its seals; --break-seals does it all the same",
            WouldBreakSeals);
    if (action == "move") {
        doc.check(ops->move_page_to(doc, number(3, count), number(4, count)));
    } else if (action == "copy") {
        checkPages(arguments[3], count);
        doc.check(ops->copy_pages_to(doc, arguments[3].c_str(), number(4, count + 1)));
    } else if (action == "delete") {
        doc.check(ops->delete_page(doc, number(3, count)));
    } else if (arguments.size() > 4) {
        // Opened to see that this file can be read and permits export; the engine itself is given
        // the name and not this handle.
        const Document source(arguments[4], &kwpw_ops::get_perm_export);
        useSealJudge();
        doc.check(ops->insert_page_from_file(doc, arguments[4].c_str(), nullptr, number(3, count + 1)));
    } else {
        kwpw_page *page = ops->insert_default_page(doc, number(3, count + 1));
        doc.check(page ? KWPW_OK : KWPW_FAILED);
        // The new page comes back loaded and has to be dropped by the caller; the document keeps
        // its content.
        ops->drop_page(page);
    }
    // The file is written at this point and not before, so a step that failed above has left OUT
    // as it was.
    doc.saveAs(arguments[1]);
}

static void save(const Arguments &arguments)
{
    // A locked document passes without its rights being checked, so it can be saved without its
    // password.
    const Document doc(arguments[0], &kwpw_ops::get_perm_export, true);
    doc.saveAs(arguments[1]);
}

static void convert(const Arguments &arguments)
{
    const Document doc(arguments[0], &kwpw_ops::get_perm_export);
    const std::string &target = arguments[1];
    // Without a dot rfind() gives npos, which min() turns into the length, so the suffix is empty;
    // substr(npos) would throw.
    const std::string suffix = target.substr(std::min(target.size(), target.rfind('.')));
    if (arguments.size() > 2)
        checkPages(arguments[2], ops->count_pages(doc));
    useSealJudge();
    // A copy of a whole package keeps what masks cover, one of its pages doesn't.
    const std::string all = ops->document_has_screen_masks(doc) ? "1-" + std::to_string(ops->count_pages(doc))
                                                                : "";
    // PAGES goes ahead of the range made above. Without either the engine gets an empty list,
    // which means the whole document.
    const kwpw_result result = ops->document_convert_range(
        doc, target.c_str(), suffix.c_str(), 1, arguments.size() > 2 ? arguments[2].c_str() : all.c_str(), 0);
    // These two come before check(), which would turn them into the general code Failed.
    if (result == KWPW_NO_WRITER)
        fail(target + ": nothing is written with this ending", BadUsage);
    if (result == KWPW_EMPTY_DOCUMENT) // hardly ever on purpose
        fail(arguments[0] + ": 没有可以读取的页，文件可能已损坏", Unreadable);
    doc.check(result);
}

// Gives a command that returns nothing the form that the table wants. Its failures leave as
// exceptions, so coming back means Done; verify() has several answers and stands in the table
// directly.
template <void (*run)(const Arguments &)> static ExitCode done(const Arguments &arguments)
{
    run(arguments);
    return Done;
}

static const struct {
    const char *name;
    // run() enforces these counts, so a command may use as many arguments as its least without
    // looking. They must be kept in step with what the command reads.
    size_t least, most; // arguments
    const char *usage;
    ExitCode (*run)(const Arguments &arguments);
} commands[] = {
    { "info", 1, 1, "FILE", done<info> },
    { "text", 1, 2, "FILE [PAGE]", done<text> },
    { "find", 2, 2, "FILE TEXT", done<find> },
    { "pages", 4, 6,
        "FILE OUT move FROM TO | copy PAGES TO | delete PAGE | insert PAGE [FILE]  [--break-seals]",
        done<pages> },
    { "convert", 2, 3, "FILE OUT [PAGES]", done<convert> },
    { "save", 2, 2, "FILE OUT", done<save> },
    { "seals", 0, 0, "", done<seals> },
    { "sign", 4, 30,
        "FILE OUT --seal ID [--size W,H] [--closed]\n"
        "              --pages 1,3 --at X,Y\n"
        "            | --keyword TEXT [--pages 1,3] [--only-first]\n"
        "            | --cross STYLE [--side N] [--first RATIO] [--split N] [--ratios 1-0.5,2-0.5] [--at Y]\n"
        "       engine-driver sign FILE OUT --certificate ID\n"
        "         The PIN is the first line of standard input. --size is in mm. --at is the seal's top left\n"
        "         corner, with --cross its middle: in pixels of 96 to the inch from the page's top left "
        "corner,\n"
        "         or in parts of the page (0.5,0.9).",
        done<sign> },
    { "verify", 1, 1, "FILE", verify },
    { "png", 3, 4, "FILE PAGE OUT.png [DPI]", done<png> },
};

static std::string usage()
{
    std::string text = "usage:";
    for (const auto &command : commands)
        text += "\n       engine-driver " + std::string(command.name) + " " + command.usage;
    return text + R"(
exit codes:
        0 done; verify: all signatures are good
        1 failed for another reason than these
        2 unknown command, option or value: nothing was done
        3 verify: a signature is doubtful, and none wrong
        4 verify: a signature is wrong
        5 verify: there is no signature
        6 the file cannot be read: it is missing, damaged or needs a password
        7 the PIN was refused. Stop here: ten wrong ones in a row lock the key
        8 the disk is full
        9 there is no such folder, page, text or seal, or no room for the seal
       10 another program has changed the file meanwhile: nothing was written
       11 the change would break the document's seals: nothing was written
       12 the source is damaged: it was done with what is left of it)";
}

// Keeps the engine's log away from the output, where scripts expect the answer or one reason.
static void ignoreLog(const char *, ...) { }

// Else the first files that are opened get the numbers: a document would be read as the PIN, and written as
// the answer.
static void fillStandardFiles()
{
    // open() takes the lowest free number, so going up from 0 puts each replacement in the place
    // of the file that is missing.
    for (const int file : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO }) {
        // Standard output is opened for reading, so that writing to it fails and run() reports the
        // lost answer instead of success.
        if (fcntl(file, F_GETFD) < 0)
            open("/dev/null", file == STDOUT_FILENO ? O_RDONLY : O_RDWR); // what is written there is lost
    }
}

static ExitCode run(const std::string &name, const Arguments &arguments)
{
    for (const auto &command : commands) {
        if (name != command.name)
            continue;
        if (arguments.size() < command.least || arguments.size() > command.most)
            fail("usage: engine-driver " + name + " " + command.usage, BadUsage);
        const ExitCode code = command.run(arguments);
        // Output is buffered, so a full disk may not show before the flush. Without this the
        // command would count as done although its answer was cut short.
        if (fflush(stdout) != 0 || ferror(stdout))
            fail("the answer cannot be written", NoRoom);
        return code;
    }
    fail(usage(), BadUsage);
}

int main(int count, char **values)
{
    fillStandardFiles();
    // Has to come first: the calls below and the destructors of documents and pages go through
    // this table.
    kwpw_load(&ops);
    ops->set_log_callback(ignoreLog);
    ops->library_init(0, 0); // fonts are listed when a page asks for one
    ops->library_set_option_a(2);

    int code = Failed;
    try {
        // Without a command both ends of the range are values + count, so the arguments are empty,
        // and the empty name leads to the usage.
        code = run(count > 1 ? values[1] : "", Arguments(values + (count > 1 ? 2 : count), values + count));
    } catch (const Failure &failure) {
        fprintf(stderr, "%s\n", failure.what());
        code = failure.code;
    } catch (const std::exception &error) {
        // Other exceptions, such as those of the standard library, have no code of their own and
        // leave it at Failed.
        fprintf(stderr, "%s\n", error.what());
    }
    // By now the exception or the return has destroyed the documents and pages of the command,
    // which still needed the library to be closed.
    ops->library_release();
    kwpw_unload();
    return code;
}
