// A small PDF file for a test: each page is filled with one colour. Gone with the object.
#ifndef TESTS_ENGINE_PDF_FILE_H
#define TESTS_ENGINE_PDF_FILE_H

#include "engine/table/kwpw_ops.h"

#include <cstdio>
#include <fstream>
#include <map>
#include <string>
#include <unistd.h>
#include <vector>
#include <zlib.h>

// The constructor builds the whole text in memory, noting where each object begins, and then
// writes it in one go. Object 1 is the catalog, 2 the list of pages, and each page takes two
// numbers: 3 and 4 for the first, 5 and 6 for the second.
struct PdfFile {
    // Pages as colour operators ("1 0 0 rg"), of that size in mm; `catalog` is added to its root object.
    PdfFile(
        const std::vector<std::string> &pages, double width, double height, const std::string &catalog = "")
        : name("/tmp/engine-test-XXXXXX.pdf")
    {
        // mkstemps fills in the six X before the 4 characters of ".pdf" and creates the file. Its
        // descriptor is closed at once, as the text is written by name below.
        close(mkstemps(&name[0], 4));
        std::string text = "%PDF-1.7\n", kids, places;
        std::vector<size_t> offsets;
        const auto object = [&](const std::string &body) {
            offsets.push_back(text.size());
            text += std::to_string(offsets.size()) + " 0 obj\n" + body + "\nendobj\n";
        };
        char box[64];
        snprintf(box, sizeof box, "[0 0 %.3f %.3f]", width * 72 / 25.4, height * 72 / 25.4);
        object("<</Type/Catalog/Pages 2 0 R" + catalog + ">>");
        for (size_t i = 0; i < pages.size(); ++i)
            kids += std::to_string(3 + 2 * i) + " 0 R ";
        object("<</Type/Pages/Count " + std::to_string(pages.size()) + "/Kids[" + kids + "]/MediaBox" + box
            + ">>");
        for (const std::string &page : pages) {
            const std::string content = page + " 0 0 9999 9999 re f";
            // The page itself isn't added yet: with 2 objects so far it becomes 3 and its content
            // 4.
            const std::string number = std::to_string(offsets.size() + 2);
            object("<</Type/Page/Parent 2 0 R/Resources<<>>/Contents " + number + " 0 R>>");
            object("<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream");
        }
        const size_t table = text.size();
        for (size_t offset : offsets) {
            char line[24];
            // An entry of the table has to be 20 bytes long, hence the padded numbers and the
            // space before the line break.
            snprintf(line, sizeof line, "%010zu 00000 n \n", offset);
            places += line;
        }
        // One more than there are objects, for the free entry 0.
        const std::string size = std::to_string(offsets.size() + 1);
        text += "xref\n0 " + size + "\n0000000000 65535 f \n" + places + "trailer<</Root 1 0 R/Size " + size
            + ">>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
        std::ofstream(name, std::ios::binary) << text;
    }
    ~PdfFile() { unlink(name.c_str()); }
    PdfFile(const PdfFile &) = delete;
    PdfFile &operator=(const PdfFile &) = delete;

    std::string name;
};

// The same file with a later revision, which has these objects by number.
inline std::string revisedPdf(const std::string &file, const std::map<int, std::string> &objects)
{
    std::string text = file, places;
    for (const auto &[number, body] : objects) {
        char place[24];
        snprintf(place, sizeof place, "%010zu 00000 n \n", text.size());
        places += std::to_string(number) + " 1\n" + place;
        text += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
    }
    // The digits after the last "startxref" say where the older table is. Prev leads there for the
    // objects that the new table doesn't list.
    const size_t before = file.rfind("startxref\n") + 10, table = text.size();
    return text + "xref\n" + places + "trailer<</Root 1 0 R/Size 99/Prev "
        + file.substr(before, file.find('\n', before) - before) + ">>\nstartxref\n" + std::to_string(table)
        + "\n%%EOF\n";
}

inline std::string pdfStream(const std::string &entries, const std::string &content)
{
    return "<<" + entries + "/Length " + std::to_string(content.size()) + ">>stream\n" + content
        + "\nendstream";
}

inline std::string packed(const std::string &text)
{
    // compressBound gives room for the worst case. compress then sets the length to what it really
    // used, and the string is cut to that.
    std::string bytes(compressBound(text.size()), 0);
    uLongf length = bytes.size();
    compress(reinterpret_cast<Bytef *>(&bytes[0]), &length, reinterpret_cast<const Bytef *>(text.data()),
        text.size());
    bytes.resize(length);
    return bytes;
}

// As the latest revision has it.
inline std::string pdfObject(const std::string &file, int number)
{
    // The line break in front keeps object 2 from being found in "12 0 obj".
    const std::string head = "\n" + std::to_string(number) + " 0 obj";
    const size_t begin = file.rfind(head) + head.size();
    return file.substr(begin, file.find("endobj", begin) - begin);
}

#endif
