#ifndef TESTS_PROVIDER_SCRIPTED_BRIDGE_H
#define TESTS_PROVIDER_SCRIPTED_BRIDGE_H

#include <deque>
#include <string>
#include <vector>

struct ScriptedBridge {
    std::deque<std::string> replies; // when they have run out, reading fails with 9
    std::vector<std::string> requests;
};

#endif
