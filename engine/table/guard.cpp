/*
 * Turns errors raised by MuPDF and the OFD engine into the table's answers, and keeps their text
 * for the caller. An error caught by kwpw_guard goes to kwpw_caught, which reads code and message,
 * translates the code and passes both to kwpw_fail. That stores the text in the document and, with
 * the answer, in a record of the current thread, which outlasts the handle and so can explain a
 * failed opening. The remaining functions copy buffers into blocks that belong to the caller.
 */
#include "engine/table/guard.h"

#include "engine/fitz/util.h"
#include "engine/ofd/sign/provider.h"
#include "engine/ofd/sign/verify.h"
#include "engine/table/kwpw_functions.h"

#include <cstring>

kwpw_result kwpw_answer(const kwpw_document *doc, int code)
{
    switch (code) {
    case OFD_ERROR_TRY_LATER:
        // Trying later makes sense only for a document that is fed by a stream; for others the
        // bare code is answered.
        return doc && doc->stream ? KWPW_TRY_LATER : code;
    case OFD_ERROR_FILE_CHANGED:
        return KWPW_FILE_CHANGED;
    case OFD_ERROR_PAGE:
    case OFD_ERROR_SLOW_PAGE:
        return KWPW_PAGE_UNREADABLE;
    case OFD_ERROR_DAMAGED:
        return KWPW_DAMAGED;
    case OFD_ERROR_UNPACKED:
        return KWPW_NOT_PROVIDED;
    case SIGN_CANCELLED:
        return KWPW_SIGN_REFUSED;
    case OFD_ERROR_NO_PASSWORD:
        return KWPW_NO_PASSWORD;
    default:
        return kw_verdict_answer(code);
    }
}

// The handle of a file that nobody has opened ends with the operation, and takes its own record along.
static thread_local struct {
    std::string text;
    kwpw_result code;
} lastFailure;

const char *kwpw_get_last_failure(kwpw_result *code)
{
    if (code)
        *code = lastFailure.code;
    // The pointer lasts until this thread records or forgets a failure.
    return lastFailure.text.c_str();
}

void kwpw_forget_failure() { lastFailure = {}; }

kwpw_result kwpw_fail_to_open()
{
    // The record keeps its text, and keeps its code if memory ran out; the answer is
    // KWPW_OPEN_FAILED in both cases.
    if (lastFailure.code != KWPW_NO_MEMORY)
        lastFailure.code = KWPW_OPEN_FAILED;
    return KWPW_OPEN_FAILED;
}

// MuPDF cuts a longer message off, perhaps within a character, where scripts that read it would give up.
static std::string caughtText(fz_context *ctx)
{
    std::string text = fz_caught_message(ctx);
    size_t last = text.size();
    // Steps back over continuation bytes to the start of the last character. If two bytes of a
    // three-byte character are left, last stops at the first of them, the rest is not valid UTF-8,
    // and both are cut off.
    while (last > 0 && (text[--last] & 0xc0) == 0x80) { }
    if (!kw_is_utf8(text.data() + last, text.size() - last))
        text.resize(last);
    return text;
}

kwpw_result kwpw_caught(kwpw_document *doc, const char *operation)
{
    fz_context *ctx = doc->ctx;
    const int code = ofd_caught(ctx);
    // MuPDF's own codes say nothing to a caller; the engine's travel shifted, so they differ from what was
    // caught.
    const bool engineCode = code != fz_caught(ctx);
    doc->last_error = caughtText(ctx);
    fz_warn(ctx, "[KWPW][%s] ... catch! error code: %d, msg: %s", operation, code, doc->last_error.c_str());
    const kwpw_result result = engineCode ? kwpw_answer(doc, code)
        : code == FZ_ERROR_MEMORY         ? KWPW_NO_MEMORY
                                          : KWPW_FAILED;
    return kwpw_fail(doc, result, doc->last_error);
}

kwpw_result kwpw_fail(kwpw_document *doc, kwpw_result code, const std::string &text)
{
    doc->last_error = text;
    lastFailure = { text, code };
    return code;
}

int kwpw_written(kwpw_document *doc, int code)
{
    // Success clears the document's message but leaves the thread's record. The caller gets its
    // own code back, while the record holds the translated one.
    doc->last_error = code ? caughtText(doc->ctx) : "";
    if (code)
        lastFailure = { doc->last_error, kwpw_answer(doc, code) };
    return code;
}

int kwpw_copy_bytes(fz_context *ctx, fz_buffer *buffer, void **data)
{
    unsigned char *bytes = nullptr;
    const size_t length = fz_buffer_storage(ctx, buffer, &bytes);
    // The length is answered as an int, and the block needs one byte more than that.
    if (length >= INT32_MAX)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the result is too large to hand out");
    char *block = static_cast<char *>(fz_malloc(ctx, length + 1));
    memcpy(block, bytes, length);
    block[length] = 0;
    *data = block;
    return int(length);
}

int kwpw_hand_out(fz_context *ctx, fz_buffer *buffer, void **data)
{
    int length = 0;
    fz_try(ctx) length = kwpw_copy_bytes(ctx, buffer, data);
    // The buffer is dropped even when copying raises, so callers give up their reference in either
    // case.
    fz_always(ctx) fz_drop_buffer(ctx, buffer);
    fz_catch(ctx) fz_rethrow(ctx);
    return length;
}

int kwpw_hand_out(fz_context *ctx, fz_buffer *buffer, char **text)
{
    void *bytes = nullptr;
    const int length = kwpw_hand_out(ctx, buffer, &bytes);
    *text = static_cast<char *>(bytes);
    return length;
}
