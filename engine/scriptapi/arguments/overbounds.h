#pragma once

#include <string>

#include "engine/script/call.h"

// Reports a number that isn't from 0 to count - 1, and gives -1. Arguments have CheckIndex.
inline int32_t FailOverbounds(const ScriptCall& call, int index, int64_t count) {
    return call.Fail("Overbounds (" + call.function.name + " in " + call.Caller().name + ") " +
                     std::to_string(index) + " of [0.." + std::to_string(count) + "]");
}
