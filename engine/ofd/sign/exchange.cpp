#include "engine/ofd/sign/exchange.h"

#include "engine/fitz/zip_writer.h"
#include "engine/ofd/sign/signature_entry.h"

#include <cstring>

// The names under which the files travel, in their order.
static const char *const names[] = { "Signature.xml", "Seal.esl", "SignedValue.dat" };

struct Files {
    std::string bytes[3];
};

static int collect(fz_context *ctx, ofd_document *doc, const ofd_signature *signature, Files *files)
{
    ofd_signature_files found;
    const int code = ofd_read_signature_files(ctx, doc, signature->path, &found);
    if (code)
        return code;
    if (signature->plain || found.signed_value_path.empty())
        return OFD_ERROR_GENERIC;
    if (found.seal.empty() || found.signed_value.empty())
        return 1;
    files->bytes[0] = ofd_read_part(ctx, doc, signature->path);
    files->bytes[1] = found.seal;
    files->bytes[2] = found.signed_value;
    return 0;
}

static int add(fz_context *ctx, ofd_document *doc, const Files &files)
{
    for (const std::string &bytes : files.bytes)
        if (bytes.empty())
            return OFD_ERROR_ARGUMENT;
    ofd_signature_entry entry(ctx, doc, false);
    return entry.state() ? entry.state() : entry.commit(files.bytes[0], files.bytes[1], files.bytes[2]);
}

static std::string *fileNamed(Files *files, const std::string &name)
{
    for (int i = 0; i < 3; ++i)
        if (name == names[i])
            return &files->bytes[i];
    return nullptr;
}

// ---- records ----

static void addRecord(std::string *block, const std::string &bytes)
{
    for (int shift = 0; shift < 32; shift += 8)
        *block += char(bytes.size() >> shift);
    *block += bytes;
}

static bool takeRecord(der_bytes *block, std::string *bytes)
{
    if (block->size < 4)
        return false;
    const unsigned char *at = block->data;
    const size_t length = at[0] | at[1] << 8 | at[2] << 16 | size_t(at[3]) << 24;
    if (length > block->size - 4)
        return false;
    *bytes = der_bytes{ at + 4, length }.text();
    *block = { at + 4 + length, block->size - 4 - length };
    return true;
}

int ofd_export_signature_files(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *block)
{
    Files files;
    const int code = collect(ctx, doc, signature, &files);
    for (int i = 0; !code && i < 3; ++i) {
        addRecord(block, names[i]);
        addRecord(block, files.bytes[i]);
    }
    return code;
}

int ofd_import_signature_files(fz_context *ctx, ofd_document *doc, der_bytes block)
{
    Files files;
    while (block.size) {
        std::string name;
        std::string *file = takeRecord(&block, &name) ? fileNamed(&files, name) : nullptr;
        if (!file || !takeRecord(&block, file))
            return OFD_ERROR_ARGUMENT;
    }
    return add(ctx, doc, files);
}

// ---- zip files ----

static int writeZip(fz_context *ctx, fz_buffer *const parts[3], fz_buffer *zip)
{
    fz_output *out = nullptr;
    ofd_zip_writer *writer = nullptr;
    int code = 0;
    fz_var(out);
    fz_var(writer);
    fz_var(code);
    fz_try(ctx)
    {
        out = fz_new_output_with_buffer(ctx, zip);
        writer = ofd_new_zip_writer(ctx, out);
        for (int i = 0; i < 3; ++i)
            ofd_write_zip_entry(ctx, writer, names[i], parts[i]);
        ofd_close_zip_writer(ctx, writer, nullptr);
        fz_close_output(ctx, out);
    }
    fz_always(ctx)
    {
        ofd_drop_zip_writer(ctx, writer);
        fz_drop_output(ctx, out);
    }
    fz_catch(ctx) code = ofd_caught(ctx);
    return code;
}

int ofd_export_signature_zip(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *zip)
{
    Files files;
    int code = collect(ctx, doc, signature, &files);
    if (code)
        return code;
    fz_buffer *parts[3], *buffer = ofd_new_bytes(ctx, "");
    for (int i = 0; i < 3; ++i)
        parts[i] = ofd_new_bytes(ctx, files.bytes[i]);
    code = buffer && parts[0] && parts[1] && parts[2] ? writeZip(ctx, parts, buffer)
                                                      : int(OFD_ERROR_RESOURCE);
    for (fz_buffer *part : parts)
        fz_drop_buffer(ctx, part);
    const std::string written = ofd_take_content(ctx, buffer);
    if (!code)
        *zip = written;
    return code;
}

static fz_archive *openZip(fz_context *ctx, fz_buffer *bytes)
{
    fz_stream *stream = nullptr;
    fz_archive *archive = nullptr;
    fz_var(stream);
    fz_var(archive);
    fz_try(ctx)
    {
        stream = fz_open_buffer(ctx, bytes);
        archive = ofd_open_zip_archive_with_stream(ctx, stream);
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) archive = nullptr;
    return archive;
}

static fz_buffer *readFile(fz_context *ctx, fz_archive *archive, const char *name)
{
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx) bytes = fz_read_archive_entry(ctx, archive, name);
    fz_catch(ctx) bytes = nullptr;
    return bytes;
}

int ofd_import_signature_zip(fz_context *ctx, ofd_document *doc, der_bytes zip)
{
    fz_buffer *buffer = ofd_new_bytes(ctx, zip.text());
    fz_archive *archive = buffer ? openZip(ctx, buffer) : nullptr;
    Files files;
    bool known = archive != nullptr;
    const int count = archive ? fz_count_archive_entries(ctx, archive) : 0;
    for (int i = 0; known && i < count; ++i) {
        const ofd_zip_entry *entry = ofd_archive_entry_at(archive, i);
        std::string *file = entry ? fileNamed(&files, entry->name) : nullptr;
        if (file)
            *file = ofd_take_content(ctx, readFile(ctx, archive, entry->name.c_str()));
        known = file && !file->empty();
    }
    fz_drop_archive(ctx, archive);
    fz_drop_buffer(ctx, buffer);
    return known ? add(ctx, doc, files) : int(OFD_ERROR_ARGUMENT);
}
