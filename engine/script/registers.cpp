#include "engine/script/registers.h"

#include <algorithm>

#include "engine/script/memory_areas.h"
#include "engine/script/program.h"
#include "engine/script/shared_globals.h"
#include "engine/script/whole_numbers.h"

namespace {

// How much an instruction counts: eight times as much in each loop around it.
int64_t Weight(int depth) {
    return int64_t{1} << (3 * std::min(depth, 10));
}

// How a region uses a cell as one class.
struct CellUse {
    int64_t reads = 0, all = 0; // weighted
    int64_t numberReads = 0;    // of a float: as a number
    bool isWritten = false;
    bool isCarried = false; // by a carried sum
};

struct PlaceUse {
    HeldPlace place;
    int64_t all = 0; // weighted
    bool isWritten = false;
};

struct MemoryChange {
    MemoryArea area;
    int64_t weight = 0;
};

struct RegionUses {
    std::vector<CellUse> uses; // by cell and class
    std::vector<int> used;     // the indices of those that aren't empty
    std::vector<PlaceUse> places;
    std::vector<MemoryChange> changes;
    int64_t calls = 0; // weighted
};

// What a temporary was last written by.
struct Temporary {
    int writer = -1;
    bool isRead = false;
    bool isInMemory = false; // it was written as memory
};

struct Planner {
    const ScriptFunction& function;
    const RegisterPool& pool;
    int firstTemporary;
    RegisterPlan plan = {};
    std::vector<int> earlierWriters = {}; // of each instruction: others that wrote the same value
    std::vector<Temporary> temporaries = {};
    std::vector<bool> staysInMemory = {}; // of each variable's cell
    MemoryAreas areas = MemoryAreas(function);
    RegionUses outside = {}, loop = {};
    int region = 0, lastCall = 0, lastTarget = 0; // of the instructions so far
};

// Variables that are used as memory and written in between need their cells.
void FindMemoryVariables(Planner& p) {
    const auto count = static_cast<size_t>(p.firstTemporary);
    std::vector<bool> readAsMemory(count), written(count);
    p.staysInMemory.assign(count, false);
    const auto mark = [&](std::vector<bool>& cells, const CellRange& range) {
        for (int cell = range.first; cell < std::min(range.first + range.count, p.firstTemporary);
             cell++) {
            cells[cell] = true;
        }
    };
    for (const DecodedInstruction& d : p.plan.instructions) {
        mark(readAsMemory, d.memoryRead);
        mark(p.staysInMemory, d.memoryWritten);
        if (d.result.cell >= 0) {
            mark(written, {d.result.cell, 1});
        }
    }
    for (size_t cell = 0; cell < count; cell++) {
        p.staysInMemory[cell] = p.staysInMemory[cell] || (readAsMemory[cell] && written[cell]);
    }
}

bool IsCarriedSum(const Planner& p, size_t i) {
    if (p.plan.loops.regions[i] == 0 || p.plan.loops.isTarget[i] != 0) {
        return false;
    }
    const DecodedInstruction &sum = p.plan.instructions[i], &product = p.plan.instructions[i - 1];
    if (sum.op != ScriptOp::Arithmetics || sum.operation > static_cast<int>(Arithmetic::Subtract) ||
        sum.result.type != CellClass::Float || sum.result.cell >= p.firstTemporary ||
        product.op != ScriptOp::Arithmetics || product.result.type != CellClass::Number ||
        product.operation != static_cast<int>(Arithmetic::Multiply)) {
        return false;
    }
    const bool isFirst = sum.left.cell == product.result.cell;
    const DecodedOperand& term = isFirst ? sum.right : sum.left;
    const int variable = sum.result.cell;
    return (isFirst || sum.right.cell == product.result.cell) &&
           IsFloat(term, p.function.code[i].number) && product.left.type == CellClass::Float &&
           IsFloat(product.right, p.function.code[i - 1].number) &&
           (term.cell == variable || product.left.cell == variable ||
            product.right.cell == variable);
}

// Whether the instruction widens floats before it works with them.
bool ReadsNumbers(const Planner& p, size_t instruction) {
    const DecodedInstruction& d = p.plan.instructions[instruction];
    return d.op == ScriptOp::MathFloat ||
           ((d.op == ScriptOp::Jumps || d.op == ScriptOp::Arithmetics) &&
            !WorksOnFloats(d, p.function.code[instruction].number));
}

void AddUse(Planner& p, size_t instruction, int cell, CellClass type, bool isWrite) {
    const bool isLoop = p.plan.loops.regions[instruction] != 0;
    if (cell < p.firstTemporary && (!isLoop || p.staysInMemory[cell])) {
        return;
    }
    RegionUses& region = isLoop ? p.loop : p.outside;
    const int index = cell * cellClasses + static_cast<int>(type);
    CellUse& use = region.uses[index];
    if (use.all == 0) {
        region.used.push_back(index);
    }
    const int64_t weight = Weight(p.plan.loops.depths[instruction]);
    use.all += weight;
    use.reads += isWrite ? 0 : weight;
    use.numberReads +=
        !isWrite && type == CellClass::Float && ReadsNumbers(p, instruction) ? weight : 0;
    use.isWritten = use.isWritten || isWrite;
    use.isCarried = use.isCarried || (isWrite && p.plan.isCarriedSum[instruction] != 0);
}

constexpr size_t maximumPlaces = 32; // that are looked at in one region

void AddPlaceUse(Planner& p, size_t instruction, const HeldPlace& place, bool isWrite) {
    const DecodedBase& base = place.place;
    const bool isGlobal = base.cell == p.function.globalsCell;
    const bool isShared =
        isGlobal &&
        (!p.function.isEntry || p.pool.sharedGlobals[GlobalAt(*p.function.program, base.offset)]);
    const bool canBeHeld =
        isGlobal ? !isShared || place.width == 1 : base.cell == p.function.dataCell;
    if (p.plan.loops.regions[instruction] == 0 || !canBeHeld) {
        return;
    }
    std::vector<PlaceUse>& places = p.loop.places;
    auto use = std::find_if(places.begin(), places.end(),
                            [&](const PlaceUse& one) { return IsSamePlace(one.place, place); });
    if (use == places.end() && places.size() < maximumPlaces) {
        use = places.insert(places.end(), {place});
        use->place.isShared = isShared;
    }
    if (use != places.end()) {
        use->all += Weight(p.plan.loops.depths[instruction]);
        use->isWritten = use->isWritten || isWrite;
    }
}

// What a register for the place saves: it is loaded again after each change from elsewhere.
int64_t GainOf(const Planner& p, const RegionUses& uses, const PlaceUse& use) {
    const HeldPlace& held = use.place;
    if (held.isShared && !use.isWritten) {
        return 0; // it is read from memory all the same
    }
    const MemoryArea area = {held.place.cell, held.place.offset, 4 * held.width};
    int64_t gain = use.all - uses.calls;
    for (const MemoryChange& change : uses.changes) {
        const bool isSame = change.area.base == area.base && change.area.offset == area.offset &&
                            change.area.bytes == area.bytes;
        gain -= !isSame && MayMeet(p.areas, area, change.area) ? change.weight : 0;
    }
    return gain;
}

// Gives the region's registers to what is used most.
void ChooseRegisters(Planner& p, RegionUses& uses, CodeRegion& region) {
    struct Candidate {
        int64_t gain = 0;
        int cell = -1;  // with its class, or
        int place = -1; // one of the places
    };
    std::vector<Candidate> candidates;
    for (const int index : uses.used) {
        const CellUse& use = uses.uses[index];
        // Around a call variables are stored and loaded again.
        const bool isVariable = index / cellClasses < p.firstTemporary;
        if (isVariable ? use.all > uses.calls : use.reads > 0) {
            candidates.push_back({use.all, index});
        }
    }
    for (size_t k = 0; k < uses.places.size(); k++) {
        const int64_t gain = GainOf(p, uses, uses.places[k]);
        if (gain > 0) {
            candidates.push_back({gain, -1, static_cast<int>(k)});
        }
    }
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.gain > b.gain; });

    size_t generalCount = 0, vectorCount = 0;
    const auto takeRegister = [&](CellClass type, uint8_t& number) {
        const bool isVector = type == CellClass::Float || type == CellClass::Number;
        const std::vector<uint8_t>& registers = isVector ? p.pool.vector : p.pool.general;
        size_t& count = isVector ? vectorCount : generalCount;
        number = count < registers.size() ? registers[count] : uint8_t{0};
        return count++ < registers.size();
    };
    for (const Candidate& candidate : candidates) {
        if (candidate.place >= 0) {
            HeldPlace held = uses.places[candidate.place].place;
            if (takeRegister(held.type, held.number)) {
                region.places.push_back(held);
            }
            continue;
        }
        HeldCell held;
        held.cell = candidate.cell / cellClasses;
        held.type = static_cast<CellClass>(candidate.cell % cellClasses);
        held.isVariable = held.cell < p.firstTemporary;
        const CellUse& use = uses.uses[candidate.cell];
        held.isWritten = use.isWritten;
        held.isWidened =
            held.isVariable && !use.isCarried && use.numberReads > use.all - use.numberReads;
        if (takeRegister(held.type, held.number)) {
            region.held.push_back(held);
        }
    }
    for (const int index : uses.used) {
        uses.uses[index] = {};
    }
    uses.used.clear();
    uses.places.clear();
    uses.changes.clear();
    uses.calls = 0;
}

// All who may have written the temporary's value also write its cell.
void NeedInMemory(Planner& p, int cell) {
    for (int writer = p.temporaries[cell].writer; writer >= 0; writer = p.earlierWriters[writer]) {
        p.plan.writesToMemory[writer] = 1;
    }
}

void NoteWrite(Planner& p, int instruction, int cell, bool isMemory) {
    Temporary& temporary = p.temporaries[cell];
    if (!isMemory && !temporary.isRead && !temporary.isInMemory) {
        p.earlierWriters[instruction] = temporary.writer;
    }
    temporary = {instruction, false, isMemory};
}

// Whether the value is no longer in the register that the writer left it in.
bool IsLost(const Planner& p, const Temporary& temporary, int reader) {
    return temporary.isInMemory || temporary.writer < p.lastCall ||
           p.plan.loops.regions[temporary.writer] != p.plan.loops.regions[reader];
}

void PlanRead(Planner& p, int i, int read, const CellRead& value) {
    if (value.cell >= p.firstTemporary) {
        Temporary& temporary = p.temporaries[value.cell];
        temporary.isRead = true;
        if (IsLost(p, temporary, i)) {
            p.plan.readsFromMemory[i] |= static_cast<uint8_t>(1 << read);
            NeedInMemory(p, value.cell);
            return;
        }
    }
    AddUse(p, i, value.cell, value.type, false);
}

// A vector in temporaries mostly is read once, right after it was computed.
void PlanVectorRead(Planner& p, int i, const DecodedBase& place, int width) {
    if (place.cell != p.function.frameCell) {
        AddPlaceUse(p, i, {place, CellClass::Float, width}, false);
        return;
    }
    const int cell = static_cast<int>(place.offset / static_cast<int64_t>(sizeof(ScriptCell)));
    Temporary& temporary = p.temporaries[cell];
    if (temporary.isRead || IsLost(p, temporary, i) || temporary.writer < p.lastTarget) {
        NeedInMemory(p, cell);
    }
    temporary.isRead = true;
}

void PlanInstruction(Planner& p, int i, const DecodedInstruction& d) {
    const std::array<CellRead, maximumReads> reads = ReadsOf(d);
    for (int k = 0; k < maximumReads; k++) {
        if (reads[k].cell >= 0) {
            PlanRead(p, i, k, reads[k]);
        }
    }
    for (const int base : {1, 2}) {
        if (const DecodedBase place = VectorOperand(d, base); place.cell >= 0) {
            PlanVectorRead(p, i, place, d.width);
        }
    }
    if (const HeldPlace scalar = ScalarPlace(d); scalar.place.cell >= 0) {
        AddPlaceUse(p, i, scalar, d.op == ScriptOp::Stores);
    }
    for (int cell = std::max(d.memoryRead.first, p.firstTemporary);
         cell < d.memoryRead.first + d.memoryRead.count; cell++) {
        NeedInMemory(p, cell);
    }
    RegionUses& uses = p.plan.loops.regions[i] != 0 ? p.loop : p.outside;
    if (CallsOtherCode(p.function.code[i])) {
        p.lastCall = i;
        uses.calls += Weight(p.plan.loops.depths[i]);
    }
    if (d.writtenBytes > 0 && d.bases[0].cell != p.function.frameCell) {
        uses.changes.push_back(
            {{d.bases[0].cell, d.bases[0].offset, d.writtenBytes}, Weight(p.plan.loops.depths[i])});
    }
    NoteElementAddress(p.areas, p.function.code[i], d);

    for (int k = 0; k < d.memoryWritten.count; k++) {
        if (d.memoryWritten.first + k >= p.firstTemporary) {
            NoteWrite(p, i, d.memoryWritten.first + k, true);
        }
    }
    const DecodedBase place = VectorOperand(d, 0);
    if (place.cell >= 0 && place.cell == p.function.frameCell) {
        NoteWrite(p, i, static_cast<int>(place.offset / static_cast<int64_t>(sizeof(ScriptCell))),
                  false);
    } else if (place.cell >= 0) {
        AddPlaceUse(p, i, {place, CellClass::Float, d.width}, true);
    }
    const int written = d.address >= 0 ? d.address : d.result.cell;
    if (written >= 0) {
        if (written >= p.firstTemporary) {
            NoteWrite(p, i, written, false);
        }
        AddUse(p, i, written, d.address >= 0 ? CellClass::Address : d.result.type, true);
    }
}

} // namespace

std::array<CellRead, maximumReads> ReadsOf(const DecodedInstruction& d) {
    return {{{d.left.cell, d.left.type},
             {d.right.cell, d.right.type},
             {d.index, CellClass::Int},
             {d.bases[0].cell, CellClass::Address},
             {d.bases[1].cell, CellClass::Address},
             {d.bases[2].cell, CellClass::Address}}};
}

HeldPlace ScalarPlace(const DecodedInstruction& d) {
    const bool isLoad = d.op == ScriptOp::LoadInt || d.op == ScriptOp::LoadFloat;
    if (!isLoad && d.op != ScriptOp::Stores) {
        return {};
    }
    return {d.bases[isLoad ? 1 : 0], d.result.type};
}

bool IsSamePlace(const HeldPlace& a, const HeldPlace& b) {
    return a.place.cell == b.place.cell && a.place.offset == b.place.offset && a.type == b.type &&
           a.width == b.width;
}

DecodedBase VectorOperand(const DecodedInstruction& d, int base) {
    const bool isMatrix = d.width > 3 || (d.op == ScriptOp::TransformVector && base == 2);
    return d.width == 0 || isMatrix ? DecodedBase{} : d.bases[base];
}

RegisterPlan PlanRegisters(const ScriptFunction& function, const RegisterPool& pool) {
    Planner p = {function, pool,
                 argumentCells * static_cast<int>(function.parameters.size()) +
                     static_cast<int>(function.initialCells.size())};
    const size_t count = function.code.size();
    p.plan.loops = FindLoops(function);
    p.plan.regions.resize(static_cast<size_t>(p.plan.loops.regionCount));
    p.plan.instructions.reserve(count);
    for (const ScriptInstruction& instruction : function.code) {
        p.plan.instructions.push_back(DecodeInstruction(instruction));
    }
    FindWholeNumbers(function, p.firstTemporary, p.plan.instructions);
    FindMemoryVariables(p);
    p.plan.counted = FindCountedLoops(function, p.plan.loops, p.plan.instructions);
    p.plan.ranges = FindRanges(function, p.plan.loops, p.plan.counted, p.plan.instructions);
    p.plan.isCarriedSum.assign(count, 0);
    for (size_t i = 1; i < count && pool.hasFma; i++) {
        p.plan.isCarriedSum[i] = IsCarriedSum(p, i);
    }

    p.plan.readsFromMemory.assign(count, 0);
    p.plan.writesToMemory.assign(count, 0);
    p.earlierWriters.assign(count, -1);
    p.temporaries.resize(static_cast<size_t>(function.frameCells) + argumentCells);
    p.outside.uses.resize(p.temporaries.size() * cellClasses);
    p.loop.uses.resize(p.temporaries.size() * cellClasses);
    for (int i = 0; i < static_cast<int>(count); i++) {
        if (p.plan.loops.regions[i] != p.region) {
            if (p.region != 0) {
                ChooseRegisters(p, p.loop, p.plan.regions[p.region]);
            }
            p.region = p.plan.loops.regions[i];
            p.lastCall = i;
        }
        p.lastTarget = p.plan.loops.isTarget[i] != 0 ? i : p.lastTarget;
        PlanInstruction(p, i, p.plan.instructions[i]);
    }
    ChooseRegisters(p, p.outside, p.plan.regions.front());
    return std::move(p.plan);
}
