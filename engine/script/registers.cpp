#include "engine/script/registers.h"

#include <algorithm>

#include "engine/script/program.h"

namespace {

// How much an instruction counts: eight times as much in each loop around it.
int64_t Weight(int depth) {
    return int64_t{1} << (3 * std::min(depth, 10));
}

bool IsJump(const ScriptInstruction& i) {
    const auto op = static_cast<ScriptOp>(i.op);
    return op <= ScriptOp::CountLoopTo || (op >= ScriptOp::Jumps && op < ScriptOp::Elementwise);
}

// How a region uses a cell as one class.
struct CellUse {
    int64_t reads = 0, all = 0; // weighted
    bool isWritten = false;
};

struct RegionUses {
    std::vector<CellUse> uses; // by cell and class
    std::vector<int> used;     // the indices of those that aren't empty
    int64_t calls = 0;         // weighted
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
    std::vector<int> depths = {};         // of each instruction: loops around it
    std::vector<int> earlierWriters = {}; // of each instruction: others that wrote the same value
    std::vector<Temporary> temporaries = {};
    std::vector<bool> staysInMemory = {}; // of each variable's cell
    RegionUses outside = {}, loop = {};
};

// Finds the loops, which are where a jump goes back.
void FindRegions(Planner& p) {
    const std::vector<ScriptInstruction>& code = p.function.code;
    const size_t count = code.size();
    p.plan.isTarget.assign(count, 0);
    std::vector<int> lastOfLoop(count, -1); // of the loop that begins here
    for (size_t i = 0; i < count; i++) {
        if (static_cast<ScriptOp>(code[i].op) == ScriptOp::Switch) {
            const auto& table = *static_cast<const ScriptJumpTable*>(code[i].pointer);
            p.plan.isTarget[table.otherwise] = 1;
            for (const auto& [value, instruction] : table.cases) {
                p.plan.isTarget[instruction] = 1;
            }
        } else if (IsJump(code[i])) {
            const size_t target = i + 1 + static_cast<size_t>(static_cast<int64_t>(code[i].x));
            p.plan.isTarget[target] = 1;
            if (target <= i) {
                lastOfLoop[target] = static_cast<int>(i);
            }
        }
    }
    p.depths.assign(count, 0);
    p.plan.regionOf.assign(count, 0);
    p.plan.regions.resize(1);
    std::vector<int> ends; // of the loops around
    int regionEnd = -1;
    for (int i = 0; i < static_cast<int>(count); i++) {
        std::erase_if(ends, [&](int end) { return end < i; });
        if (lastOfLoop[i] >= 0) {
            if (i > regionEnd) {
                p.plan.regions.push_back({{}, true});
            }
            ends.push_back(lastOfLoop[i]);
            regionEnd = std::max(regionEnd, lastOfLoop[i]);
        }
        p.depths[i] = static_cast<int>(ends.size());
        p.plan.regionOf[i] = i > regionEnd ? 0 : static_cast<uint16_t>(p.plan.regions.size() - 1);
    }
}

// Variables that are used as memory and written in between need their cells.
void FindMemoryVariables(Planner& p, const std::vector<DecodedInstruction>& decoded) {
    const auto count = static_cast<size_t>(p.firstTemporary);
    std::vector<bool> readAsMemory(count), written(count);
    p.staysInMemory.assign(count, false);
    const auto mark = [&](std::vector<bool>& cells, const CellRange& range) {
        for (int cell = range.first; cell < std::min(range.first + range.count, p.firstTemporary);
             cell++) {
            cells[cell] = true;
        }
    };
    for (const DecodedInstruction& d : decoded) {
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

void AddUse(Planner& p, size_t instruction, int cell, CellClass type, bool isWrite) {
    const bool isLoop = p.plan.regionOf[instruction] != 0;
    if (cell < p.firstTemporary && (!isLoop || p.staysInMemory[cell])) {
        return;
    }
    RegionUses& region = isLoop ? p.loop : p.outside;
    const int index = cell * cellClasses + static_cast<int>(type);
    CellUse& use = region.uses[index];
    if (use.all == 0) {
        region.used.push_back(index);
    }
    const int64_t weight = Weight(p.depths[instruction]);
    use.all += weight;
    use.reads += isWrite ? 0 : weight;
    use.isWritten = use.isWritten || isWrite;
}

// Gives the region's registers to the cells that are used most.
void ChooseRegisters(Planner& p, RegionUses& uses, CodeRegion& region) {
    std::vector<int>& used = uses.used;
    std::stable_sort(used.begin(), used.end(),
                     [&](int a, int b) { return uses.uses[a].all > uses.uses[b].all; });
    size_t generalCount = 0, vectorCount = 0;
    for (const int index : used) {
        const CellUse& use = uses.uses[index];
        HeldCell held;
        held.cell = index / cellClasses;
        held.type = static_cast<CellClass>(index % cellClasses);
        held.isVariable = held.cell < p.firstTemporary;
        held.isWritten = use.isWritten;
        const bool isVector = held.type == CellClass::Float || held.type == CellClass::Number;
        const std::vector<uint8_t>& registers = isVector ? p.pool.vector : p.pool.general;
        size_t& count = isVector ? vectorCount : generalCount;
        // Around a call variables are stored and loaded again.
        const bool isWorthIt = held.isVariable ? use.all > uses.calls : use.reads > 0;
        if (isWorthIt && count < registers.size()) {
            held.number = registers[count++];
            region.held.push_back(held);
        }
    }
    for (const int index : used) {
        uses.uses[index] = {};
    }
    used.clear();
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

void PlanInstruction(Planner& p, int i, const DecodedInstruction& d, int& lastCall) {
    const auto needRange = [&](const CellRange& range) {
        for (int cell = std::max(range.first, p.firstTemporary); cell < range.first + range.count;
             cell++) {
            NeedInMemory(p, cell);
        }
    };
    const std::array<CellRead, maximumReads> reads = ReadsOf(d);
    for (int k = 0; k < maximumReads; k++) {
        const CellRead& read = reads[k];
        if (read.cell < 0) {
            continue;
        }
        if (read.cell >= p.firstTemporary) {
            Temporary& temporary = p.temporaries[read.cell];
            temporary.isRead = true;
            if (temporary.isInMemory || temporary.writer < lastCall ||
                p.plan.regionOf[temporary.writer] != p.plan.regionOf[i]) {
                p.plan.readsFromMemory[i] |= static_cast<uint8_t>(1 << k);
                NeedInMemory(p, read.cell);
                continue;
            }
        }
        AddUse(p, i, read.cell, read.type, false);
    }
    needRange(d.memoryRead);
    if (IsNativeCall(p.function.code[i])) {
        lastCall = i;
        (p.plan.regionOf[i] != 0 ? p.loop : p.outside).calls += Weight(p.depths[i]);
    }
    for (int k = 0; k < d.memoryWritten.count; k++) {
        if (d.memoryWritten.first + k >= p.firstTemporary) {
            NoteWrite(p, i, d.memoryWritten.first + k, true);
        }
    }
    const int written = d.address >= 0 ? d.address : d.result.cell;
    if (written >= 0) {
        if (written >= p.firstTemporary) {
            NoteWrite(p, i, written, false);
        }
        AddUse(p, i, written,
               d.address >= 0 ? CellClass::Address : static_cast<CellClass>(d.result.type), true);
    }
}

} // namespace

std::array<CellRead, maximumReads> ReadsOf(const DecodedInstruction& d) {
    return {{{d.left.cell, static_cast<CellClass>(d.left.type)},
             {d.right.cell, static_cast<CellClass>(d.right.type)},
             {d.index, CellClass::Int},
             {d.bases[0], CellClass::Address},
             {d.bases[1], CellClass::Address},
             {d.bases[2], CellClass::Address}}};
}

bool IsNativeCall(const ScriptInstruction& instruction) {
    const auto op = static_cast<ScriptOp>(instruction.op);
    if (op >= ScriptOp::MathInt && op <= ScriptOp::MathNumber) {
        switch (static_cast<MathFunction>(instruction.x)) {
            case MathFunction::Sin:
            case MathFunction::Sinq:
            case MathFunction::Cos:
            case MathFunction::Cosq:
            case MathFunction::Sqrt:
            case MathFunction::Abs:
                return false;
            default:
                return true;
        }
    }
    return (op >= ScriptOp::CallScript && op <= ScriptOp::CallFloatToInt) ||
           op == ScriptOp::OwnText;
}

RegisterPlan PlanRegisters(const ScriptFunction& function, const RegisterPool& pool) {
    Planner p = {function, pool,
                 argumentCells * static_cast<int>(function.parameters.size()) +
                     static_cast<int>(function.initialCells.size())};
    const size_t count = function.code.size();
    FindRegions(p);
    std::vector<DecodedInstruction> decoded;
    decoded.reserve(count);
    for (const ScriptInstruction& instruction : function.code) {
        decoded.push_back(DecodeInstruction(instruction));
    }
    FindMemoryVariables(p, decoded);

    p.plan.readsFromMemory.assign(count, 0);
    p.plan.writesToMemory.assign(count, 0);
    p.earlierWriters.assign(count, -1);
    p.temporaries.resize(static_cast<size_t>(function.frameCells) + argumentCells);
    p.outside.uses.resize(p.temporaries.size() * cellClasses);
    p.loop.uses.resize(p.temporaries.size() * cellClasses);
    int lastCall = 0, region = 0;
    for (int i = 0; i < static_cast<int>(count); i++) {
        if (p.plan.regionOf[i] != region) {
            if (region != 0) {
                ChooseRegisters(p, p.loop, p.plan.regions[region]);
            }
            region = p.plan.regionOf[i];
            lastCall = i;
        }
        PlanInstruction(p, i, decoded[i], lastCall);
    }
    ChooseRegisters(p, p.outside, p.plan.regions.front());
    return std::move(p.plan);
}
