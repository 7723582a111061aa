# The MuPDF that the engine is made for, and the calls of MuPDF's that come to our functions instead
# (__wrap_<name>, in the files beside this one; each says when it can go). The linker redirects only calls from
# one file of a static library to another, and the functions know fields that the next version may use
# otherwise. Before you name another version here, read them, and NEXT_VERSION.md.
set(version 1.21.1)
set(redirected
    fz_load_html_font pdf_load_to_unicode pdf_lookup_cmap_full pdf_font_writing_supported fz_load_png
    fz_load_gif fz_load_bmp fz_load_tiff fz_load_tiff_info fz_load_tiff_subimage pdf_add_image pdf_load_image
    pdf_process_contents pdf_eval_function pdf_open_contents_stream fz_load_page pdf_lookup_page_obj
    pdf_load_page_tree pdf_drop_page_tree pdf_insert_page pdf_delete_page pdf_delete_page_range pdf_repair_xref
    pdf_annot_pop_local_xref FT_Load_Glyph pdf_resolve_link_dest pdf_load_annots fz_process_opened_pages
    pdf_repair_obj_stms pdf_is_ocg_hidden fz_open_directory pdf_annot_language pdf_lex FT_Get_Name_Index
    pdf_new_run_processor fz_begin_mask fz_end_mask fz_fill_path jpeg_read_header pdf_parse_ind_obj
    pdf_parse_stm_obj pdf_add_cjk_font fz_open_endstream_filter pdf_open_stream_with_offset
    fz_lookup_fast_color_converter fz_convert_fast_pixmap_samples fz_begin_group pdf_find_item fz_stroke_path
    fz_fill_text fz_stroke_text fz_fill_image fz_fill_image_mask fz_fill_shade pdf_load_shading opj_decode
    pdf_load_font pdf_load_function pdf_dict_gets pdf_xobject_knockout fz_get_pixmap_from_image
    fz_open_image_decomp_stream_from_buffer pdf_process_annot pdf_dict_get_int fz_new_image_from_buffer
    pdf_set_annot_appearance pdf_run_page_annots fz_convert_rasterizer fz_transform_path)

find_path(MUPDF_HEADERS mupdf/fitz/version.h REQUIRED)
file(STRINGS ${MUPDF_HEADERS}/mupdf/fitz/version.h found REGEX "define FZ_VERSION ")
if(NOT found MATCHES "\"${version}\"")
    string(REGEX REPLACE ".*\"(.*)\".*" "\\1" found "${found}")
    message(FATAL_ERROR "The engine needs MuPDF ${version}, as Debian 12 has it (libmupdf-dev); this one is "
        "${found}. What ties it to one version stands in engine/mupdf/.")
endif()
find_library(MUPDF_LIBRARY libmupdf.a)
if(NOT MUPDF_LIBRARY MATCHES "\\.a$")
    message(FATAL_ERROR "The engine needs MuPDF as a static library (libmupdf.a): calls within a shared one "
        "cannot be redirected (engine/mupdf/).")
endif()
list(TRANSFORM redirected PREPEND -Wl,--wrap= OUTPUT_VARIABLE MUPDF_REDIRECTIONS)
