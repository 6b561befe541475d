#include "engine/script/ranges.h"

#include <algorithm>

#include "engine/script/arithmetic.h"
#include "engine/script/program.h"
#include "engine/script/whole_numbers.h"

namespace {

// A variable that still grows after so many passes is taken to grow as far as it can. After the
// last one nothing is said about variables.
constexpr int exactPasses = 2, lastPass = 8;

struct CellRanges {
    ValueRange ever;    // all that it holds in a call
    ValueRange written; // by the writer
    int writer = -1;    // the last one so far
};

struct RangeFinder {
    const ScriptFunction& function;
    const CountedLoops& counted;
    std::vector<CellRanges> cells;
    int entry = 0; // from this instruction on there is one way to the current one
    int pass = 0;
    bool hasGrown = false;
};

ValueRange Only(int64_t value) {
    return {value, value};
}

ValueRange RangeOf(const RangeFinder& f, int at, const DecodedOperand& operand) {
    if (operand.cell < 0 || (operand.type != CellClass::Int && operand.type != CellClass::Whole)) {
        return {};
    }
    const CellRanges& cell = f.cells[operand.cell];
    if (operand.type == CellClass::Whole || cell.writer >= f.entry) {
        return cell.written;
    }
    for (int k = f.counted.innermost[at]; k >= 0; k = f.counted.loops[k].outer) {
        const CountedLoop& loop = f.counted.loops[k];
        if (loop.counter == operand.cell && loop.from < loop.to) {
            return {loop.from, loop.to - 1};
        }
    }
    return cell.ever;
}

// Whole numbers are chosen so that this has room in 64 bits.
ValueRange CalculateRange(IntArithmetic operation, const ValueRange& a, const ValueRange& b) {
    const bool isKnown = b.low == b.high;
    switch (operation) {
        case IntArithmetic::Add:
            return {a.low + b.low, a.high + b.high};
        case IntArithmetic::Subtract:
            return {a.low - b.high, a.high - b.low};
        case IntArithmetic::Multiply: {
            const auto [low, high] =
                std::minmax({a.low * b.low, a.low * b.high, a.high * b.low, a.high * b.high});
            return {low, high};
        }
        case IntArithmetic::Divide:
            return isKnown && b.low > 0 ? ValueRange{a.low / b.low, a.high / b.low} : ValueRange{};
        case IntArithmetic::Remainder: {
            const int64_t most = std::max({b.high, -b.low, int64_t{1}}) - 1;
            return {a.low < 0 ? -most : 0, a.high > 0 ? most : 0};
        }
        case IntArithmetic::ShiftLeft:
            return isKnown ? ValueRange{a.low << (b.low & 31), a.high << (b.low & 31)}
                           : ValueRange{};
        case IntArithmetic::ShiftRight:
            break;
    }
    return isKnown ? ValueRange{a.low >> (b.low & 31), a.high >> (b.low & 31)} : ValueRange{};
}

InstructionRanges RangesOf(const RangeFinder& f, int at, const DecodedInstruction& d) {
    const ScriptInstruction& instruction = f.function.code[at];
    InstructionRanges r = {RangeOf(f, at, d.left), RangeOf(f, at, d.right),
                           RangeOf(f, at, {CellClass::Int, d.index})};
    const auto setConstant = [&](int64_t value) {
        r.left = d.left.type == CellClass::Constant ? Only(value) : r.left;
        r.right = d.right.type == CellClass::Constant ? Only(value) : r.right;
    };
    switch (d.op) {
        case ScriptOp::Moves:
            setConstant(ToScriptInt(instruction.number));
            r.result = r.left;
            break;
        case ScriptOp::Arithmetics:
            if (IsWholeArithmetic(d, instruction.number)) {
                setConstant(ToScriptInt(instruction.number));
                r.result = CalculateRange(static_cast<IntArithmetic>(d.operation), r.left, r.right);
            }
            break;
        case ScriptOp::IntArithmetics:
            setConstant(instruction.x);
            r.result = CalculateRange(static_cast<IntArithmetic>(d.operation), r.left, r.right);
            break;
        case ScriptOp::CountLoop:
        case ScriptOp::CountLoopTo: {
            // Only what is below the limit is stored.
            setConstant(instruction.integer);
            const ValueRange sum = CalculateRange(IntArithmetic::Add, r.left, Only(instruction.y));
            if (FitsInt(sum)) {
                r.result = {sum.low, std::max(sum.low, r.right.high - 1)};
            }
            break;
        }
        case ScriptOp::LoadByteElement:
        case ScriptOp::LoadTextByte:
        case ScriptOp::LoadArgumentByte:
            r.result = {0, 255};
            break;
        default:
            break;
    }
    return r;
}

void NoteWrite(RangeFinder& f, int at, int number, const ValueRange& range) {
    CellRanges& cell = f.cells[number];
    cell.written = range;
    cell.writer = at;
    const ValueRange any, before = cell.ever;
    const bool isExact = f.pass < exactPasses;
    if (range.low < before.low) {
        cell.ever.low = isExact ? std::max(range.low, any.low) : any.low;
    }
    if (range.high > before.high) {
        cell.ever.high = isExact ? std::min(range.high, any.high) : any.high;
    }
    f.hasGrown = f.hasGrown || cell.ever != before;
}

// Variables begin with their initial values, unless handlers may write them.
void SetInitialRanges(RangeFinder& f) {
    const ScriptFunction& function = f.function;
    if (std::any_of(function.code.begin(), function.code.end(), LendsVariables)) {
        return;
    }
    const size_t first = argumentCells * function.parameters.size();
    for (const ScriptVariable& variable : function.variables) {
        if (variable.kind == ScriptKind::Int) {
            f.cells[variable.place].ever = Only(function.initialCells[variable.place - first].i);
        }
    }
}

} // namespace

std::vector<InstructionRanges> FindRanges(const ScriptFunction& function, const LoopMap& loops,
                                          const CountedLoops& counted,
                                          const std::vector<DecodedInstruction>& instructions) {
    RangeFinder f = {function, counted,
                     std::vector<CellRanges>(function.frameCells + argumentCells)};
    if (loops.regionCount > 1) { // else it isn't worth several passes
        SetInitialRanges(f);
    }
    std::vector<InstructionRanges> ranges(instructions.size());
    do {
        f.hasGrown = false;
        f.entry = 0;
        for (CellRanges& cell : f.cells) {
            cell = {f.pass < lastPass ? cell.ever : ValueRange{}};
        }
        for (int i = 0; i < static_cast<int>(instructions.size()); i++) {
            const DecodedInstruction& d = instructions[i];
            f.entry = loops.isTarget[i] != 0 ? i : f.entry;
            ranges[i] = RangesOf(f, i, d);
            for (int k = 0; k < d.memoryWritten.count; k++) {
                NoteWrite(f, i, d.memoryWritten.first + k, {});
            }
            if (d.result.cell >= 0) {
                const bool isKept = d.result.type == CellClass::Whole || FitsInt(ranges[i].result);
                NoteWrite(f, i, d.result.cell, isKept ? ranges[i].result : ValueRange{});
            }
            // A loop that ends doesn't store its last sum.
            if (d.op == ScriptOp::CountLoop || d.op == ScriptOp::CountLoopTo ||
                LendsVariables(function.code[i])) {
                f.entry = i + 1;
            }
        }
        f.pass++;
    } while (f.hasGrown);
    return ranges;
}
