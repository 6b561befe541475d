#include "engine/script/loops.h"

#include <algorithm>

#include "engine/script/program.h"

namespace {

bool IsJump(const ScriptInstruction& i) {
    const auto op = static_cast<ScriptOp>(i.op);
    return op <= ScriptOp::CountLoopTo || (op >= ScriptOp::Jumps && op < ScriptOp::Elementwise);
}

} // namespace

LoopMap FindLoops(const ScriptFunction& function) {
    const std::vector<ScriptInstruction>& code = function.code;
    const int count = static_cast<int>(code.size());
    LoopMap map;
    map.isTarget.assign(code.size(), 0);
    std::vector<int> lastOfLoop(code.size(), -1); // of the loop that begins here
    for (int i = 0; i < count; i++) {
        if (static_cast<ScriptOp>(code[i].op) == ScriptOp::Switch) {
            const auto& table = *static_cast<const ScriptJumpTable*>(code[i].pointer);
            map.isTarget[table.otherwise] = 1;
            for (const auto& [value, instruction] : table.cases) {
                map.isTarget[instruction] = 1;
            }
        } else if (IsJump(code[i])) {
            const int target = i + 1 + code[i].x;
            map.isTarget[target] = 1;
            if (target <= i) {
                lastOfLoop[target] = i;
            }
        }
    }

    std::vector<int> ends; // of the loops around
    int regionEnd = -1;
    for (int i = 0; i < count; i++) {
        std::erase_if(ends, [&](int end) { return end < i; });
        if (lastOfLoop[i] >= 0) {
            map.regionCount += i > regionEnd ? 1 : 0;
            regionEnd = std::max(regionEnd, lastOfLoop[i]);
            ends.push_back(lastOfLoop[i]);
        }
        map.depths.push_back(static_cast<int>(ends.size()));
        map.regions.push_back(i > regionEnd ? 0 : static_cast<uint16_t>(map.regionCount - 1));
    }
    return map;
}
