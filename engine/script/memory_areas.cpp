#include "engine/script/memory_areas.h"

#include <limits>

#include "engine/script/program.h"

namespace {

bool Overlap(const MemoryArea& a, const MemoryArea& b) {
    return a.offset < b.offset + b.bytes && b.offset < a.offset + a.bytes;
}

const MemoryArea& ArrayOf(const MemoryAreas& areas, const MemoryArea& area) {
    const MemoryArea& array = areas.arrays[area.base];
    return array.base < 0 ? area : array;
}

} // namespace

MemoryAreas::MemoryAreas(const ScriptFunction& function)
    : function(function), arrays(static_cast<size_t>(function.frameCells + argumentCells)) {}

void NoteElementAddress(MemoryAreas& areas, const ScriptInstruction& i,
                        const DecodedInstruction& d) {
    if (d.op == ScriptOp::IndexAddress) {
        areas.arrays[i.a] = ArrayOf(areas, {i.b, i.x, i.offset * i.y});
    } else if (d.op == ScriptOp::IndexArgument) {
        areas.arrays[i.a] = {i.b, 0, std::numeric_limits<int32_t>::max()};
    }
}

bool MayMeet(const MemoryAreas& areas, const MemoryArea& a, const MemoryArea& b) {
    if (a.base == b.base) {
        return Overlap(a, b);
    }
    // The temporaries in the frame have no other address. Those of parameters may lead anywhere.
    const ScriptFunction& f = areas.function;
    if (a.base == f.frameCell || b.base == f.frameCell) {
        return false;
    }
    const MemoryArea &first = ArrayOf(areas, a), &second = ArrayOf(areas, b);
    if (first.base == second.base) {
        return Overlap(first, second);
    }
    const auto isOwn = [&](int base) { return base == f.dataCell || base == f.globalsCell; };
    return !isOwn(first.base) || !isOwn(second.base);
}
