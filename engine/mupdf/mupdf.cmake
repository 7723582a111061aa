# The MuPDF that the engine is made for. The functions that take the place of its own (redirections.txt) know fields
# that the next version may use otherwise: before you name another one here, read them, and NEXT_VERSION.md.
set(version 1.21.1)
set(table ${CMAKE_CURRENT_LIST_DIR}/redirections.txt)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${table})
file(STRINGS ${table} rows REGEX "^[^#]")
list(TRANSFORM rows REPLACE " *[|].*" "")
string(REPLACE " " ";" redirected "${rows}")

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
