/*
 * Holds the process's manager in an atomic pointer, replacing it without deleting the old one.
 */
#include "base/IKWGlobalManager.h"

#include <atomic>

static std::atomic<IKWGlobalManager *> s_manager{ nullptr };

IKWGlobalManager *kwGlobal() { return s_manager; }

void setKwGlobal(IKWGlobalManager *manager) { s_manager = manager; }
