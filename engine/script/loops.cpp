#include "engine/script/loops.h"

#include <algorithm>
#include <limits>

#include "engine/script/arithmetic.h"
#include "engine/script/program.h"

namespace {

constexpr int maximumRounds = 1 << 16; // of a loop that is counted as a whole

// Whether something in the loop but its end may change the counter, or jumps in from elsewhere.
bool IsDisturbed(const ScriptFunction& function, const LoopMap& map,
                 const std::vector<DecodedInstruction>& instructions, const CountedLoop& loop) {
    for (int i = loop.first; i <= loop.last; i++) {
        const DecodedInstruction& d = instructions[i];
        const int firstWritten = d.memoryWritten.first;
        const bool isWritten =
            (i != loop.last && d.result.cell == loop.counter) ||
            (loop.counter >= firstWritten && loop.counter < firstWritten + d.memoryWritten.count);
        const bool isEntered = map.firstSources[i] < loop.first || map.lastSources[i] > loop.last;
        if (isWritten || LendsVariables(function.code[i]) || (isEntered && map.isTarget[i] != 0)) {
            return true;
        }
    }
    return map.firstSources[loop.first] != loop.last;
}

// The start, the first comparison, the body and the end, as the compiler writes them.
bool ReadCountedLoop(const ScriptFunction& function, const LoopMap& map,
                     const std::vector<DecodedInstruction>& instructions, int end,
                     CountedLoop& loop) {
    const ScriptInstruction& count = function.code[end];
    loop.first = end + 1 + count.x;
    loop.last = end;
    loop.counter = count.a;
    if (count.x >= 0 || loop.first < 2 || count.y <= 0 || map.isTarget[loop.first - 1] != 0) {
        return false;
    }
    const DecodedInstruction& start = instructions[loop.first - 2];
    const DecodedInstruction& comparison = instructions[loop.first - 1];
    const double from = function.code[loop.first - 2].number;
    const double limit = function.code[loop.first - 1].number;
    const bool isKnown =
        start.op == ScriptOp::Moves && start.result.type == CellClass::Int &&
        start.result.cell == loop.counter && start.left.type == CellClass::Constant &&
        comparison.op == ScriptOp::Jumps && !comparison.when &&
        comparison.operation == static_cast<int>(Comparison::Less) &&
        comparison.left.cell == loop.counter && comparison.left.type == CellClass::Int &&
        comparison.right.type == CellClass::Constant && limit == static_cast<double>(count.integer);
    loop.from = ToScriptInt(from);
    loop.to = ToScriptInt(limit);
    // The counter must not wrap around when it is counted for the last time.
    const int64_t last = int64_t{loop.to} + count.y;
    const int64_t rounds = (int64_t{loop.to} - loop.from) / count.y + 1;
    loop.rounds = static_cast<int>(std::clamp<int64_t>(rounds, 1, maximumRounds + 1));
    return isKnown && last <= std::numeric_limits<int32_t>::max();
}

} // namespace

bool IsJump(const ScriptInstruction& i) {
    const auto op = static_cast<ScriptOp>(i.op);
    return op <= ScriptOp::CountLoopTo || (op >= ScriptOp::Jumps && op < ScriptOp::Elementwise);
}

LoopMap FindLoops(const ScriptFunction& function) {
    const std::vector<ScriptInstruction>& code = function.code;
    const int count = static_cast<int>(code.size());
    LoopMap map;
    map.isTarget.assign(code.size(), 0);
    map.firstSources.assign(code.size(), count);
    map.lastSources.assign(code.size(), -1);
    const auto noteJump = [&](int from, int to) {
        map.isTarget[to] = 1;
        map.firstSources[to] = std::min(map.firstSources[to], from);
        map.lastSources[to] = std::max(map.lastSources[to], from);
    };
    std::vector<int> lastOfLoop(code.size(), -1); // of the loop that begins here
    for (int i = 0; i < count; i++) {
        if (static_cast<ScriptOp>(code[i].op) == ScriptOp::Switch) {
            const auto& table = *static_cast<const ScriptJumpTable*>(code[i].pointer);
            noteJump(i, table.otherwise);
            for (const auto& [value, instruction] : table.cases) {
                noteJump(i, instruction);
            }
        } else if (IsJump(code[i])) {
            const int target = i + 1 + code[i].x;
            noteJump(i, target);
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

CountedLoops FindCountedLoops(const ScriptFunction& function, const LoopMap& map,
                              const std::vector<DecodedInstruction>& instructions) {
    CountedLoops counted;
    counted.innermost.assign(function.code.size(), -1);
    // Loops end from the inside outwards.
    for (int end = 0; end < static_cast<int>(function.code.size()); end++) {
        CountedLoop loop;
        if (instructions[end].op != ScriptOp::CountLoopTo ||
            !ReadCountedLoop(function, map, instructions, end, loop) ||
            IsDisturbed(function, map, instructions, loop)) {
            continue;
        }
        const int number = static_cast<int>(counted.loops.size());
        loop.isInnermost = loop.rounds <= maximumRounds;
        for (int i = loop.first; i <= loop.last; i++) {
            int& innermost = counted.innermost[i];
            if (innermost < 0) {
                innermost = number;
            } else if (counted.loops[innermost].outer < 0 && innermost != number) {
                counted.loops[innermost].outer = number;
            }
            const bool isOther = i != loop.first && map.isTarget[i] != 0 && map.lastSources[i] >= i;
            loop.isInnermost = loop.isInnermost && !isOther && !CallsOtherCode(function.code[i]);
        }
        counted.loops.push_back(loop);
    }
    return counted;
}
