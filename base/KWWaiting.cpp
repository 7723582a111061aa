#include "base/KWWaiting.h"

static int s_waiting = 0; // of the window's thread alone

bool waitsForWork() { return s_waiting > 0; }
KWWaiting::KWWaiting() { ++s_waiting; }
KWWaiting::~KWWaiting() { --s_waiting; }
