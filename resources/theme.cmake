# Builds the theme into the caller's library, whose sources are in the variable `sources`: our own drawings and
# style sheets, and the pictures that pictures.txt takes from the icon set of the package
# libreoffice-style-colibre (CC0; its copyright file goes into the theme).
set(theme_source ${CMAKE_SOURCE_DIR}/resources)
set(theme_build ${CMAKE_BINARY_DIR}/theme) # emptied before it is built
set(picture_set /usr/share/libreoffice/share/config/images_colibre_svg.zip)
set(picture_licence /usr/share/doc/libreoffice-style-colibre/copyright)
if(NOT EXISTS ${picture_set})
    message(FATAL_ERROR "The icon set is missing: install the packages in tools/packages")
endif()

add_executable(maketheme ${theme_source}/maketheme.cpp)
target_link_libraries(maketheme PRIVATE Qt5::Gui Qt5::Svg)

set(file_icons ${theme_build}/ofdfile.ico ${theme_build}/pdffile.ico)
install(FILES ${file_icons} DESTINATION ${KW_ROOT}/quorelreader)

file(GLOB_RECURSE theme_files CONFIGURE_DEPENDS ${theme_source}/theme/* ${theme_source}/ribbon/*)
add_custom_command(
    OUTPUT ${theme_build}/resources.cpp
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${theme_build}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${theme_build}/set
    COMMAND ${CMAKE_COMMAND} -E chdir ${theme_build}/set ${CMAKE_COMMAND} -E tar xf ${picture_set}
    COMMAND ${CMAKE_COMMAND} -E env QT_QPA_PLATFORM=offscreen ASAN_OPTIONS=detect_leaks=0 $<TARGET_FILE:maketheme>
            ${theme_source} ${theme_build}/set ${picture_licence} ${theme_build}
    COMMAND Qt5::rcc --name kwtheme --output ${theme_build}/resources.cpp ${theme_build}/resources.qrc
    COMMAND ${CMAKE_COMMAND} -E make_directory ${KW_INST}/quorelreader
    COMMAND ${CMAKE_COMMAND} -E copy ${file_icons} ${KW_INST}/quorelreader
    DEPENDS maketheme ${theme_source}/pictures.txt ${theme_files}
    COMMENT "Building the theme"
    VERBATIM)
set_source_files_properties(${theme_build}/resources.cpp PROPERTIES SKIP_AUTOMOC ON)
list(APPEND sources ${theme_build}/resources.cpp)
