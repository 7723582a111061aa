// JPEG files, for pictures that have lost their fine detail to such a format before.
#include "engine/fitz/errors.h"
#include "engine/ofd/write/picture_file.h"

#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <jpeglib.h>

namespace {

// The error handler casts the library's pointer back to Packer, so state must stay the first
// member. The object lives on the heap, not among the locals of pack, so its fields keep their
// values across the jump.
struct Packer {
    jpeg_compress_struct state;
    jpeg_error_mgr errors;
    jmp_buf failed;
    unsigned char *bytes; // of malloc
    unsigned long length;
};

// Nothing in here raises an engine error, for the packer leaves by a jump of its own.
bool pack(Packer *packer, const fz_pixmap *pixels)
{
    jpeg_compress_struct *state = &packer->state;
    state->err = jpeg_std_error(&packer->errors);
    packer->errors.error_exit = [](j_common_ptr common) {
        longjmp(reinterpret_cast<Packer *>(common)->failed, 1);
    };
    packer->errors.output_message = [](j_common_ptr) {};
    // The jump target has to be set before the first call that can fail, jpeg_create_compress
    // included. setjmp gives 0 at first and 1 when error_exit jumps back here.
    if (setjmp(packer->failed)) {
        jpeg_destroy_compress(state);
        return false;
    }
    jpeg_create_compress(state);
    // bytes is null and length 0 here, so the library allocates the buffer itself; both are final
    // only after jpeg_finish_compress.
    jpeg_mem_dest(state, &packer->bytes, &packer->length);
    state->image_width = JDIMENSION(pixels->w);
    state->image_height = JDIMENSION(pixels->h);
    state->input_components = pixels->n;
    state->in_color_space = pixels->n == 1 ? JCS_GRAYSCALE : JCS_RGB;
    // The defaults depend on in_color_space and overwrite quality and density, so this call must
    // stand between them.
    jpeg_set_defaults(state);
    jpeg_set_quality(state, 90, TRUE);
    state->density_unit = 1; // dots an inch
    state->X_density = UINT16(pixels->xres);
    state->Y_density = UINT16(pixels->yres);
    jpeg_start_compress(state, TRUE);
    while (state->next_scanline < state->image_height) {
        JSAMPROW row = pixels->samples + ptrdiff_t(state->next_scanline) * pixels->stride;
        jpeg_write_scanlines(state, &row, 1);
    }
    jpeg_finish_compress(state);
    jpeg_destroy_compress(state);
    return true;
}

} // namespace

fz_buffer *ofd_new_jpeg(fz_context *ctx, const fz_pixmap *pixels)
{
    Packer *packer = fz_malloc_struct(ctx, Packer);
    fz_buffer *file = nullptr;
    fz_var(file);
    fz_try(ctx)
    {
        if (!pack(packer, pixels))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "a picture cannot be packed");
        // The engine's buffer gets a copy, since the packed bytes come from malloc and need free.
        file = fz_new_buffer_from_copied_data(ctx, packer->bytes, packer->length);
    }
    fz_always(ctx)
    {
        free(packer->bytes);
        fz_free(ctx, packer);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return file;
}
