#include "engine/script/native_inlining.h"

#include <algorithm>
#include <cmath>

#include "engine/script/decode.h"
#include "engine/script/loops.h"
#include "engine/script/whole_numbers.h"

namespace {

constexpr size_t longestInlined = 40;      // instructions
constexpr size_t mostInstructions = 20000; // of a function with all that was put into it

constexpr int mostCells = 65000; // instructions number them in 16 bits

int ParameterCells(const ScriptFunction& function) {
    return argumentCells * static_cast<int>(function.parameters.size());
}

bool IsReturn(const ScriptInstruction& i) {
    const auto op = static_cast<ScriptOp>(i.op);
    return op >= ScriptOp::ReturnInt && op <= ScriptOp::ReturnConstant;
}

CellType ReturnedType(const ScriptInstruction& i) {
    return static_cast<CellType>(i.op - static_cast<int>(ScriptOp::ReturnInt));
}

// Whether the instruction does the same in another function: it neither fails nor loops, and works
// on its cells, texts and globals.
bool CanMove(const ScriptFunction& function, const ScriptInstruction& i) {
    const auto op = static_cast<ScriptOp>(i.op);
    const bool isGlobal = i.b == function.globalsCell;
    switch (op) {
        case ScriptOp::Jump:
            return i.x >= 0;
        case ScriptOp::CallInt:
        case ScriptOp::CallIntToFloat:
            return TextOperationOf(i) != TextOperation::None;
        case ScriptOp::CopyArgument:
            return function.parameters[i.b / argumentCells].kind == ScriptKind::String;
        case ScriptOp::Reference:
            return i.tag.kind == ScriptKind::String && isGlobal;
        case ScriptOp::LoadInt:
        case ScriptOp::LoadFloat:
            return isGlobal;
        case ScriptOp::ReferenceLiteral:
        case ScriptOp::LoadResultUse:
        case ScriptOp::LoadNamedInt:
        case ScriptOp::LoadNamedFloat:
        case ScriptOp::MathInt:
        case ScriptOp::MathFloat:
        case ScriptOp::MathNumber:
            return true;
        default:
            break;
    }
    const bool isStore = op >= ScriptOp::Stores && op < ScriptOp::NamedStores;
    const bool isElementStore = op >= ScriptOp::ElementStores && op < ScriptOp::IntArithmetics;
    const bool isJump = op >= ScriptOp::Jumps && op < ScriptOp::Elementwise;
    return IsReturn(i) || (op >= ScriptOp::Moves && op < ScriptOp::Elementwise && !isElementStore &&
                           (!isStore || isGlobal) && (!isJump || i.x >= 0));
}

// Its variables become temporaries, which nobody writes again once they were read, and whose last
// write no jump passes over.
bool WritesBeforeItReads(const ScriptFunction& function) {
    std::vector<bool> isRead(static_cast<size_t>(function.frameCells + argumentCells));
    const int firstTemporary =
        ParameterCells(function) + static_cast<int>(function.initialCells.size());
    int furthestTarget = 0; // of the jumps so far, which all go forwards
    for (int k = 0; k < static_cast<int>(function.code.size()); k++) {
        const ScriptInstruction& i = function.code[k];
        const DecodedInstruction d = DecodeInstruction(i);
        for (const int cell : {d.left.cell, d.right.cell}) {
            if (cell >= 0) {
                isRead[cell] = true;
            }
        }
        if (d.result.cell >= 0 && d.result.cell < firstTemporary &&
            (isRead[d.result.cell] || k < furthestTarget)) {
            return false;
        }
        if (IsJump(i)) {
            furthestTarget = std::max(furthestTarget, k + 1 + i.x);
        }
    }
    return true;
}

// Whether it asks if the result of the call goes to an int.
bool AsksForUse(const ScriptFunction& function, const ScriptInstruction& i) {
    const ScriptInstruction& first = function.code.front();
    return static_cast<ScriptOp>(first.op) == ScriptOp::LoadResultUse && IsJump(i) &&
           i.op == JumpOp(Comparison::Equal, CellType::Int, CellType::Constant, true) &&
           i.b == first.a;
}

// The instructions that this call can reach. All jumps go forwards.
std::vector<bool> FindReached(const ScriptFunction& callee, const ScriptInstruction& call) {
    std::vector<bool> isReached(callee.code.size());
    isReached[0] = true;
    for (size_t k = 0; k < callee.code.size(); k++) {
        const ScriptInstruction& i = callee.code[k];
        if (!isReached[k] || IsReturn(i)) {
            continue;
        }
        const bool goesToInt = call.b != 0;
        const bool isAnswered = AsksForUse(callee, i);
        if (IsJump(i) && !(isAnswered && goesToInt)) {
            isReached[k + 1 + static_cast<size_t>(i.x)] = true;
        }
        if (static_cast<ScriptOp>(i.op) != ScriptOp::Jump && !(isAnswered && !goesToInt)) {
            isReached[k + 1] = true;
        }
    }
    return isReached;
}

// The type that suits all that it returns.
CellType ResultType(const ScriptFunction& function, const std::vector<bool>& isReached) {
    bool areInts = true, areFloats = true;
    for (size_t i = 0; i < function.code.size(); i++) {
        if (!isReached[i] || !IsReturn(function.code[i])) {
            continue;
        }
        const CellType type = ReturnedType(function.code[i]);
        const double constant = function.code[i].number;
        const bool isConstant = type == CellType::Constant;
        const bool isZero = constant == 0 && std::signbit(constant);
        areInts &= type == CellType::Int || (isConstant && IsIntConstant(constant) && !isZero);
        areFloats &= type == CellType::Float || (isConstant && IsFloat({}, constant));
    }
    return areInts ? CellType::Int : areFloats ? CellType::Float : CellType::Number;
}

bool CanInline(const ScriptFunction& callee) {
    return callee.callMode == ScriptCallMode::Script && !callee.isEntry && !callee.isParallel &&
           !callee.code.empty() && callee.code.size() <= longestInlined && callee.dataCell < 0 &&
           !callee.ownsTexts && callee.keptArguments.empty() &&
           std::ranges::all_of(callee.code,
                               [&](const ScriptInstruction& i) { return CanMove(callee, i); }) &&
           WritesBeforeItReads(callee);
}

// Whether something that the same statement called before may have failed. The call would be
// skipped then.
bool MayBeSkipped(const ScriptFunction& function, const std::vector<bool>& isInlined, int call) {
    if (function.code[call].y == 0) {
        return false;
    }
    for (int i = call - 1; i >= 0; i--) {
        const ScriptInstruction& before = function.code[i];
        const auto op = static_cast<ScriptOp>(before.op);
        const bool isCall = op >= ScriptOp::CallScript && op <= ScriptOp::CallFloatToInt;
        if (op == ScriptOp::CheckError || IsReturn(before) || (isCall && before.x != 0)) {
            return false;
        }
        if (isCall && !isInlined[i] && TextOperationOf(before) == TextOperation::None) {
            return true;
        }
    }
    return false;
}

// Whether what the instruction refers to can be referred to later, too.
bool Lasts(const ScriptFunction& function, const ScriptInstruction& reference) {
    const auto op = static_cast<ScriptOp>(reference.op);
    return op == ScriptOp::ReferenceLiteral || reference.b < ParameterCells(function) ||
           (op == ScriptOp::Reference &&
            (reference.b == function.globalsCell || reference.b == function.dataCell ||
             reference.b == reference.a)); // an element's address, which nobody else changes
}

struct Inliner {
    const ScriptFunction& function;
    std::deque<ScriptInstruction>& textCalls;
    InlinedCode result = {};
};

ScriptInstruction& Add(Inliner& n, const ScriptInstruction& i, const ScriptInstruction& origin) {
    n.result.code.push_back(i);
    n.result.origins.push_back(&origin);
    return n.result.code.back();
}

ScriptInstruction& AddMove(Inliner& n, CellType to, int cell, CellType from,
                           const ScriptInstruction& value, int valueCell,
                           const ScriptInstruction& origin) {
    ScriptInstruction move;
    move.op = static_cast<uint16_t>(MoveOp(to, from));
    move.a = static_cast<uint16_t>(cell);
    move.b = static_cast<uint16_t>(valueCell);
    move.number = value.number;
    return Add(n, move, origin);
}

// A jump of the new code, and where it went in the old one.
struct MovedJump {
    size_t from = 0;
    int target = 0;
};

void SetJumps(Inliner& n, const std::vector<MovedJump>& jumps, const std::vector<int>& places) {
    for (const MovedJump& jump : jumps) {
        n.result.code[jump.from].x = places[jump.target] - static_cast<int>(jump.from) - 1;
    }
}

void InlineCall(Inliner& n, int position) {
    const ScriptInstruction& call = n.function.code[position];
    const auto& callee = *static_cast<const ScriptFunction*>(call.pointer);
    const std::vector<bool> isReached = FindReached(callee, call);
    const CellType type = ResultType(callee, isReached);
    const int count = static_cast<int>(callee.code.size());
    int last = count - 1;
    while (!isReached[last]) {
        last--;
    }
    const int resultCell = call.a + callee.frameCells;
    n.result.frameCells = std::max(n.result.frameCells, resultCell + 1);
    const auto cellOf = [&](int cell) {
        return static_cast<uint16_t>(cell == callee.globalsCell ? n.function.globalsCell
                                                                : cell + call.a);
    };

    for (const ScriptVariable& variable : callee.variables) {
        if (IsFrameScalar(variable.kind)) {
            const ScriptCell initial = callee.initialCells[variable.place - ParameterCells(callee)];
            const bool isFloat = variable.kind == ScriptKind::Float;
            ScriptInstruction value;
            value.number = isFloat ? initial.f : initial.i;
            AddMove(n, isFloat ? CellType::Float : CellType::Int, cellOf(variable.place),
                    CellType::Constant, value, 0, call);
        }
    }
    std::vector<int> places;
    std::vector<MovedJump> jumps;
    for (int k = 0; k < count; k++) {
        places.push_back(static_cast<int>(n.result.code.size()));
        const ScriptInstruction& i = callee.code[k];
        const auto op = static_cast<ScriptOp>(i.op);
        // What the call doesn't reach behind an answered question lies between it and its target.
        if (!isReached[k] || op == ScriptOp::LoadResultUse || AsksForUse(callee, i)) {
            continue;
        }
        if (IsReturn(i)) {
            AddMove(n, type, resultCell, ReturnedType(i), i, cellOf(i.a), call).x = 1;
            if (k < last) {
                jumps.push_back({n.result.code.size(), count});
                Add(n, {}, call).op = static_cast<uint16_t>(ScriptOp::Jump);
            }
            continue;
        }
        if (op == ScriptOp::CopyArgument) {
            const int reference = FindReference(n.function, position, i.b / argumentCells);
            Add(n, n.function.code[reference], call).a = cellOf(i.a);
            continue;
        }
        ScriptInstruction& moved = Add(n, i, call);
        moved.a = cellOf(i.a);
        moved.c = cellOf(i.c);
        if (TextOperationOf(i) != TextOperation::None) {
            moved.x = 0; // they don't fail
            n.result.origins.back() = &n.textCalls.emplace_back(moved);
            continue;
        }
        moved.b = cellOf(i.b);
        if (IsJump(i)) {
            jumps.push_back({n.result.code.size() - 1, k + 1 + i.x});
        }
    }
    places.push_back(static_cast<int>(n.result.code.size()));
    SetJumps(n, jumps, places);
    AddMove(n, CellType::Number, call.a, type, {}, resultCell, call);
}

} // namespace

InlinedCode InlineCalls(const ScriptFunction& function, std::deque<ScriptInstruction>& textCalls) {
    const int count = static_cast<int>(function.code.size());
    std::vector<bool> isInlined(function.code.size()), isLeftOut(function.code.size());
    size_t length = function.code.size();
    for (int i = 0; i < count; i++) {
        if (static_cast<ScriptOp>(function.code[i].op) != ScriptOp::CallScript) {
            continue;
        }
        const auto& callee = *static_cast<const ScriptFunction*>(function.code[i].pointer);
        if (&callee == &function || !CanInline(callee) || MayBeSkipped(function, isInlined, i)) {
            continue;
        }
        std::vector<int> references;
        bool isKnown = true; // what each text parameter gets
        for (size_t k = 0; k < callee.parameters.size(); k++) {
            if (callee.parameters[k].kind == ScriptKind::String) {
                references.push_back(FindReference(function, i, static_cast<int>(k)));
                isKnown = isKnown && references.back() >= 0 &&
                          Lasts(function, function.code[references.back()]);
            }
        }
        length += 2 * callee.code.size();
        if (isKnown && length < mostInstructions &&
            function.frameCells + callee.frameCells < mostCells) {
            isInlined[i] = true;
            for (const int reference : references) {
                isLeftOut[reference] = true;
            }
        }
    }

    Inliner n = {function, textCalls};
    n.result.frameCells = function.frameCells;
    std::vector<int> places;
    std::vector<MovedJump> jumps;
    for (int i = 0; i < count; i++) {
        places.push_back(static_cast<int>(n.result.code.size()));
        const ScriptInstruction& instruction = function.code[i];
        if (isInlined[i]) {
            InlineCall(n, i);
        } else if (!isLeftOut[i]) {
            Add(n, instruction, instruction);
            if (IsJump(instruction)) {
                jumps.push_back({n.result.code.size() - 1, i + 1 + instruction.x});
            }
        }
    }
    SetJumps(n, jumps, places);
    for (ScriptInstruction& instruction : n.result.code) {
        if (static_cast<ScriptOp>(instruction.op) == ScriptOp::Switch) {
            ScriptJumpTable& table = n.result.jumpTables.emplace_front(
                *static_cast<const ScriptJumpTable*>(instruction.pointer));
            table.otherwise = places[table.otherwise];
            for (auto& [value, target] : table.cases) {
                target = places[target];
            }
            instruction.pointer = &table;
        }
    }
    return std::move(n.result);
}
