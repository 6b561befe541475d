#include "platform/jobs/inherited_values.h"

#include <algorithm>
#include <cassert>

namespace {

// Written before main only. No vector: it is in use from before the first constructor until after
// the last destructor.
std::array<FindThreadVariable, sizeof(InheritedValues)> variables = {};
size_t variableCount = 0;
size_t byteCount = 0;

} // namespace

bool InheritInJobs(FindThreadVariable find) {
    byteCount += find().size();
    assert(byteCount <= sizeof(InheritedValues));
    variables[variableCount++] = find;
    return true;
}

InheritedValues ValuesOfThisThread() {
    InheritedValues values;
    std::byte* next = values.bytes.data();
    for (size_t i = 0; i < variableCount; i++) {
        next = std::ranges::copy(variables[i](), next).out;
    }
    return values;
}

void SetValuesOfThisThread(const InheritedValues& values) {
    const std::byte* next = values.bytes.data();
    for (size_t i = 0; i < variableCount; i++) {
        const std::span<std::byte> variable = variables[i]();
        std::copy_n(next, variable.size(), variable.begin());
        next += variable.size();
    }
}
