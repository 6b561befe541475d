#include "engine/script/shared_globals.h"

#include <algorithm>

#include "engine/script/decode.h"
#include "engine/script/program.h"

std::vector<bool> FindSharedGlobals(const ScriptProgram& program) {
    std::vector<bool> shared(program.globals.size());
    for (const auto& function : program.functions) {
        if (function->globalsCell < 0) {
            continue;
        }
        for (const ScriptInstruction& instruction : function->code) {
            for (const DecodedBase& base : DecodeInstruction(instruction).bases) {
                if (base.cell == function->globalsCell) {
                    shared[GlobalAt(program, base.offset)] = true;
                }
            }
        }
    }
    return shared;
}

int GlobalAt(const ScriptProgram& program, int64_t offset) {
    const auto behind = std::upper_bound(
        program.globals.begin(), program.globals.end(), offset,
        [](int64_t place, const ScriptVariable& variable) { return place < variable.place; });
    return static_cast<int>(behind - program.globals.begin()) - 1;
}
