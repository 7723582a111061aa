// A package opened for one test.
#ifndef TESTS_ENGINE_OPEN_PACKAGE_H
#define TESTS_ENGINE_OPEN_PACKAGE_H

#include "engine/fitz/util.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "tests/engine/package_builder.h"

#include <stdexcept>

// Opens a package from a builder or from its bytes, in a context of its own, and drops the
// document at the end. It can't be copied, as two owners would drop the same document. If opening
// fails, the constructor throws and the destructor does not run, so doc is never null there.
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

    // Stands before doc and outlives the destructor's body, which still needs it.
    const TestContext ctx;

private:
    static ofd_document *open(fz_context *ctx, const std::string &zip)
    {
        ofd_document *doc = nullptr;
        fz_buffer *bytes = ofd_new_bytes(ctx, zip);
        // Keeps the value of doc reliable when an error jumps out of fz_try.
        fz_var(doc);
        fz_try(ctx) doc = ofd_open_document_with_buffer(ctx, bytes);
        fz_always(ctx) fz_drop_buffer(ctx, bytes);
        fz_catch(ctx) doc = nullptr;
        return doc;
    }

    ofd_document *doc;
};

#endif
