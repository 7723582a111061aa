# Helpers with which every folder describes what it builds. A target's place below inst/ is its place in
# the installed tree, below the prefix's folder ${KW_ROOT}, and it finds its neighbours from there. What a
# folder builds after set(KW_NOT_INSTALLED ON) is for the build tree alone.
set(KW_ROOT lib/quorel/reader) # its last two names are those of the user's folder, too

# All sources and headers below the given folders; new files are noticed by the next build.
function(kw_sources OUT)
    set(patterns)
    foreach(folder ${ARGN})
        list(APPEND patterns ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/*.h)
    endforeach()
    file(GLOB_RECURSE found CONFIGURE_DEPENDS ${patterns})
    set(${OUT} ${found} PARENT_SCOPE)
endfunction()

# kw_place(target folder): puts the target into inst/<folder>, also when installed.
function(kw_place TARGET FOLDER)
    file(RELATIVE_PATH up "${KW_INST}/${FOLDER}" "${KW_INST}")
    string(REGEX REPLACE "/$" "" up "${up}")
    if(up STREQUAL "")
        set(up ".")
    endif()
    set(rpath "$ORIGIN;$ORIGIN/${up}/quorelreader;$ORIGIN/${up}/bin")
    set_target_properties(${TARGET} PROPERTIES
        LIBRARY_OUTPUT_DIRECTORY ${KW_INST}/${FOLDER}
        RUNTIME_OUTPUT_DIRECTORY ${KW_INST}/${FOLDER}
        BUILD_RPATH "${rpath}"
        BUILD_WITH_INSTALL_RPATH ON
        INSTALL_RPATH "${rpath}")
    # Without this a new header with Q_OBJECT does not make moc run again.
    file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${TARGET}_autogen/timestamp)
    if(NOT KW_NOT_INSTALLED)
        install(TARGETS ${TARGET} DESTINATION ${KW_ROOT}/${FOLDER})
    endif()
endfunction()

# Those for fuzzers miss what clang gives to programs alone.
set(complete $<$<NOT:$<BOOL:${KW_FUZZ}>>:-Wl,--no-undefined>)

# kw_library(target folder-in-inst sources...): a shared library that other libraries link.
function(kw_library TARGET FOLDER)
    add_library(${TARGET} SHARED ${ARGN})
    kw_place(${TARGET} ${FOLDER})
    target_link_options(${TARGET} PRIVATE ${complete})
endfunction()

# kw_plugin(target folder-in-inst sources...): a library found at run time.
function(kw_plugin TARGET FOLDER)
    add_library(${TARGET} MODULE ${ARGN})
    kw_place(${TARGET} ${FOLDER})
    target_link_options(${TARGET} PRIVATE ${complete})
endfunction()

# kw_program(target folder-in-inst sources...)
function(kw_program TARGET FOLDER)
    add_executable(${TARGET} ${ARGN})
    kw_place(${TARGET} ${FOLDER})
endfunction()
