// Builds small OFD packages for tests from a few lines of XML.
//
//     PackageBuilder package;
//     package.page("<ofd:PathObject ID=\"10\" Boundary=\"0 0 9 9\"><ofd:AbbreviatedData>M 0 0 L 9 9</...>");
//     package.part("Doc_0/PublicRes.xml", "...");   // adds a part or replaces a generated one
//     std::string path = package.file();            // or package.bytes()
#ifndef TESTS_ENGINE_PACKAGE_BUILDER_H
#define TESTS_ENGINE_PACKAGE_BUILDER_H

#include "engine/fitz/mupdf.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <unistd.h>
#include <utility>
#include <vector>

// A MuPDF context for one test; converts to fz_context *.
class TestContext {
public:
    TestContext()
        : ctx(fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT))
    {
        fz_register_document_handlers(ctx);
    }
    ~TestContext() { fz_drop_context(ctx); }
    TestContext(const TestContext &) = delete;
    TestContext &operator=(const TestContext &) = delete;
    operator fz_context *() const { return ctx; }

private:
    fz_context *ctx;
};

// A folder of this test program, removed when it ends.
inline const std::string &testFolder()
{
    static const struct Folder {
        std::string path = (std::filesystem::temp_directory_path() / "engine-test-XXXXXX").string();
        const pid_t owner = getpid();
        Folder() { path = mkdtemp(path.data()); }
        ~Folder()
        {
            std::error_code ignored;
            if (owner == getpid())
                std::filesystem::remove_all(path, ignored);
        }
    } folder;
    return folder.path;
}

inline std::string readFile(const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    return { std::istreambuf_iterator<char>(file), {} };
}

inline std::string writeFile(const std::string &name, const std::string &bytes)
{
    const std::string path = testFolder() + "/" + name;
    std::ofstream(path, std::ios::binary) << bytes;
    return path;
}

inline std::string textOf(fz_context *ctx, fz_buffer *buffer) // takes the buffer over
{
    unsigned char *data = nullptr;
    const size_t length = buffer ? fz_buffer_storage(ctx, buffer, &data) : 0;
    const std::string text(reinterpret_cast<char *>(data), length);
    fz_drop_buffer(ctx, buffer);
    return text;
}

// A PNG whose pixels have these values in turn: red, green and blue.
inline std::string rgbPicture(int width, int height, const std::vector<int> &values)
{
    const TestContext ctx;
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), width, height, nullptr, 0);
    for (size_t i = 0; i < size_t(width) * height * 3; ++i)
        pixels->samples[i] = (unsigned char)values[i % values.size()];
    fz_buffer *png = fz_new_buffer_from_pixmap_as_png(ctx, pixels, fz_default_color_params);
    fz_drop_pixmap(ctx, pixels);
    return textOf(ctx, png);
}

using PackageParts = std::vector<std::pair<std::string, std::string>>; // names and bytes, in order

// The parts as a zip file. It is MuPDF's writer on purpose: not the one under test.
inline std::string zipOf(const PackageParts &parts)
{
    const TestContext ctx;
    fz_buffer *zip = fz_new_buffer(ctx, 4096);
    fz_zip_writer *writer = fz_new_zip_writer_with_output(ctx, fz_new_output_with_buffer(ctx, zip));
    for (const auto &[name, bytes] : parts) {
        fz_buffer *data = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size());
        fz_write_zip_entry(ctx, writer, name.c_str(), data, 1);
        fz_drop_buffer(ctx, data);
    }
    fz_close_zip_writer(ctx, writer);
    fz_drop_zip_writer(ctx, writer);
    return textOf(ctx, zip);
}

class PackageBuilder {
public:
    // A page with one layer that holds these objects. Page n has the ID 100 * n, its layer 100 * n + 1.
    PackageBuilder &page(const std::string &objects)
    {
        const std::string id = std::to_string((pageCount + 1) * 100);
        const std::string layer = std::to_string((pageCount + 1) * 100 + 1);
        return part("Doc_0/Pages/Page_" + std::to_string(pageCount++) + "/Content.xml",
            root("Page") + "<ofd:Content><ofd:Layer ID=\"" + layer + "\" Type=\"Body\">" + objects
                + "</ofd:Layer></ofd:Content></ofd:Page>",
            id);
    }

    PackageBuilder &part(const std::string &name, const std::string &bytes) { return part(name, bytes, {}); }

    // Of the first page.
    PackageBuilder &annotations(const std::string &annots)
    {
        documentTail += "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
        part("Doc_0/Annotations.xml",
            root("Annotations")
                + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page>"
                  "</ofd:Annotations>");
        return part("Doc_0/Annotation.xml", root("PageAnnot") + annots + "</ofd:PageAnnot>");
    }

    // More children of Document.xml (after Pages), of its CommonData, of the DocBody in OFD.xml.
    std::string documentTail, commonData, bodyTail;
    std::string size = "0 0 210 297";

    PackageParts parts() const
    {
        std::string pages;
        for (const Part &part : added)
            if (!part.pageId.empty())
                pages += "<ofd:Page ID=\"" + part.pageId + "\" BaseLoc=\"" + part.name.substr(6) + "\"/>";
        PackageParts all = {
            { "OFD.xml",
                root("OFD", " Version=\"1.0\" DocType=\"OFD\"")
                    + "<ofd:DocBody><ofd:DocInfo><ofd:DocID>0123456789abcdef0123456789abcdef</ofd:DocID>"
                      "<ofd:Title>Test</ofd:Title></ofd:DocInfo><ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot>"
                    + bodyTail + "</ofd:DocBody></ofd:OFD>" },
            { "Doc_0/Document.xml",
                root("Document") + "<ofd:CommonData><ofd:MaxUnitID>100000</ofd:MaxUnitID><ofd:PageArea>"
                    + "<ofd:PhysicalBox>" + size + "</ofd:PhysicalBox></ofd:PageArea>" + commonData
                    + "</ofd:CommonData><ofd:Pages>" + pages + "</ofd:Pages>" + documentTail
                    + "</ofd:Document>" },
        };
        for (const Part &part : added) {
            const auto same = [&part](const auto &other) { return other.first == part.name; };
            const auto found = std::find_if(all.begin(), all.end(), same);
            if (found != all.end())
                found->second = part.bytes;
            else
                all.emplace_back(part.name, part.bytes);
        }
        return all;
    }

    std::string bytes() const { return zipOf(parts()); }
    std::string file(const std::string &name = "test.ofd") const { return writeFile(name, bytes()); }

    // The start tag of a part's root element, after the declaration.
    static std::string root(const std::string &name, const std::string &attributes = {})
    {
        return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<ofd:" + name
            + " xmlns:ofd=\"http://www.ofdspec.org/2016\"" + attributes + ">";
    }

private:
    struct Part {
        std::string name, bytes, pageId;
    };
    PackageBuilder &part(const std::string &name, const std::string &bytes, const std::string &pageId)
    {
        added.push_back({ name, bytes, pageId });
        return *this;
    }

    std::vector<Part> added;
    int pageCount = 0;
};

#endif
