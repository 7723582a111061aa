/*
 * Saves an encrypted copy of a PDF through MuPDF and returns the path of the copy. The path is the
 * same for all calls, so a second copy replaces the first; the default of ~0 sets every permission
 * bit.
 */
#ifndef TESTS_ENGINE_PROTECTED_PDF_H
#define TESTS_ENGINE_PROTECTED_PDF_H

#include "tests/engine/package_builder.h"

#include <cstring>

// The file protected with this password; its owner has another one.
inline std::string protectedPdf(const std::string &name, int permissions = ~0, const char *password = "right",
    int method = PDF_ENCRYPT_AES_128)
{
    const TestContext ctx;
    pdf_document *pdf = pdf_open_document(ctx, name.c_str());
    pdf_write_options options = pdf_default_write_options;
    options.do_encrypt = method;
    options.permissions = permissions;
    strcpy(options.upwd_utf8, password);
    strcpy(options.opwd_utf8, "owner");
    const std::string path = testFolder() + "/protected.pdf";
    pdf_save_document(ctx, pdf, path.c_str(), &options);
    pdf_drop_document(ctx, pdf);
    return path;
}

#endif
