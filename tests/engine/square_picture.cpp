/*
 * Gives pictures of eight by eight pixels in one colour.
 */
#include "tests/engine/package_builder.h"
#include "tests/engine/seal_maker.h"

std::string squarePicture(int red, int green, int blue) { return rgbPicture(8, 8, { red, green, blue }); }
