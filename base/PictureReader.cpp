#include "base/PictureReader.h"

#include <atomic>

static std::atomic<PictureReader> s_reader{ nullptr };

PictureReader pictureReader() { return s_reader; }
void setPictureReader(PictureReader reader) { s_reader = reader; }
