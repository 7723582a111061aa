// A package opened for one test.
#ifndef TESTS_ENGINE_OPEN_PACKAGE_H
#define TESTS_ENGINE_OPEN_PACKAGE_H

#include "engine/ofd/read/document.h"
#include "engine/ofd/read/entry.h"
#include "tests/engine/package_builder.h"

#include <stdexcept>

class OpenPackage {
public:
    explicit OpenPackage(const PackageBuilder &package)
        : OpenPackage(package.bytes())
    {
    }
    explicit OpenPackage(const std::string &zip)
    {
        doc = open(ctx, zip);
        if (!doc)
            throw std::runtime_error(fz_caught_message(ctx));
    }
    ~OpenPackage() { fz_drop_document(ctx, &doc->super); }
    OpenPackage(const OpenPackage &) = delete;
    OpenPackage &operator=(const OpenPackage &) = delete;
    operator ofd_document *() const { return doc; }
    ofd_document *operator->() const { return doc; }
    // What saving would write for the part.
    std::string text(const char *path) const { return textOf(ctx, ofd_read_entry_buffer(ctx, doc, path)); }

    const TestContext ctx;

private:
    static ofd_document *open(fz_context *ctx, const std::string &zip)
    {
        ofd_document *doc = nullptr;
        fz_stream *stream = nullptr;
        fz_buffer *bytes = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(zip.data()), zip.size());
        fz_var(doc);
        fz_var(stream);
        fz_try(ctx)
        {
            stream = fz_open_buffer(ctx, bytes);
            doc = ofd_open_document_with_stream(ctx, stream, 0);
        }
        fz_always(ctx)
        {
            fz_drop_stream(ctx, stream);
            fz_drop_buffer(ctx, bytes);
        }
        fz_catch(ctx) doc = nullptr;
        return doc;
    }

    ofd_document *doc;
};

#endif
