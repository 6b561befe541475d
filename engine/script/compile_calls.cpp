#include <algorithm>
#include <utility>

#include "engine/script/function_compiler.h"
#include "engine/script/name_hints.h"
#include "engine/script/string_builtins.h"
#include "engine/script/structure_methods.h"

namespace {

struct MathName {
    std::string_view text;
    MathFunction function;
};

constexpr MathName mathNames[] = {
    {"sin", MathFunction::Sin},   {"sinq", MathFunction::Sinq}, {"sinp", MathFunction::Sinp},
    {"cos", MathFunction::Cos},   {"cosq", MathFunction::Cosq}, {"cosp", MathFunction::Cosp},
    {"tan", MathFunction::Tan},   {"atan", MathFunction::Atan}, {"asin", MathFunction::Asin},
    {"acos", MathFunction::Acos}, {"sqrt", MathFunction::Sqrt}, {"abs", MathFunction::Abs}};

std::vector<int> ArgumentNodes(const FunctionCompiler& c, int first) {
    std::vector<int> nodes;
    for (int node = first; node >= 0; node = c.syntax.nodes[node].next) {
        nodes.push_back(node);
    }
    return nodes;
}

// Of several api functions of one name, the one that takes so many arguments, else the first.
const ScriptFunction* FindCallee(const FunctionCompiler& c, std::string_view name,
                                 size_t arguments) {
    const auto own = c.program.functionIndices.find(name);
    if (own != c.program.functionIndices.end()) {
        return c.program.functions[own->second].get();
    }
    const ScriptApi& api = *c.compiler.api;
    const auto found = api.functionIndices.find(name);
    if (found == api.functionIndices.end()) {
        return nullptr;
    }
    for (int i = found->second; i >= 0; i = api.nextOfSameName[i]) {
        if (api.functions[i].parameters.size() == arguments) {
            return &api.functions[i];
        }
    }
    return &api.functions[found->second];
}

std::string StructName(const FunctionCompiler& c, int structIndex) {
    return c.program.structs[structIndex].name;
}

void ReportWrongStructure(FunctionCompiler& c, int node, const Place& place, int wanted) {
    const std::string name = NodeText(c, node);
    const std::string start = name + " must be a -" + StructName(c, wanted) + "- not ";
    if (place.kind == PlaceKind::Named) {
        ReportNode(c, "Parameter do not match",
                   name + " is a constant, you must set a -" + StructName(c, wanted) + "-");
    } else if (place.kind == PlaceKind::Structure) {
        ReportNode(c, "Parameter do not match", start + "a " + StructName(c, place.structIndex));
    } else if (place.kind == PlaceKind::Text) {
        ReportNode(c, "Parameter do not match", start + "a string");
    } else {
        ReportNode(c, "Parameter do not match",
                   start + (place.type == CellType::Float ? "a float" : "an int"));
    }
}

// The number of the texture that a pixel variable has loaded.
Place TextureOf(const Place& pixel) {
    Place place;
    place.kind = pixel.isParameter ? PlaceKind::Cell : PlaceKind::Memory;
    place.address = pixel.texture;
    return place;
}

void EmitStructureReference(FunctionCompiler& c, int cell, const Place& place, int structIndex) {
    if (place.isParameter && !place.isElement) {
        Emit(c, ScriptOp::CopyArgument, cell, place.address.cell);
        return;
    }
    EmitReference(c, cell, place.address,
                  {place.isElement ? sizeInCell : place.bytes, static_cast<int16_t>(structIndex),
                   ScriptKind::Structure, ScriptTextPlace::Bytes});
}

// A structure goes by its address. One of another type is an error when it is a whole variable;
// else it only has to be large enough, as a member may be the start of what is wanted.
void CompileStructureArgument(FunctionCompiler& c, int index, int cell, int structIndex,
                              int bytes) {
    const ExpressionNode& node = c.syntax.nodes[index];
    if (node.kind != ExpressionKind::Variable) {
        ReportNode(c, "Parameter invalid",
                   "a " + StructName(c, structIndex) + " can not be volatile");
        return;
    }
    const Place place = ResolvePlace(c, index);
    if (place.kind == PlaceKind::None) {
        return;
    }
    const bool isWhole = node.link < 0 && node.member.empty();
    const bool isMemory = place.kind == PlaceKind::Structure || place.kind == PlaceKind::Memory;
    if (!isMemory || place.bytes < bytes || (isWhole && place.structIndex != structIndex)) {
        ReportWrongStructure(c, index, place, structIndex);
        return;
    }
    EmitStructureReference(c, cell, place, structIndex);
}

void CompileDeclaredArgument(FunctionCompiler& c, int node, int cell,
                             const ScriptParameter& parameter, bool isWhole) {
    switch (parameter.kind) {
        case ScriptKind::Structure:
            CompileStructureArgument(c, node, cell, parameter.structIndex, parameter.byteSize);
            return;
        case ScriptKind::String:
            if (!CompileTextArgument(c, node, cell)) {
                const bool isMember = !c.syntax.nodes[node].member.empty();
                ReportNode(
                    c, "Parameter error",
                    isMember ? "Needs a string field." : "Needs a string or $name$ pointer.");
            }
            return;
        default:
            break;
    }
    if (isWhole && parameter.kind == ScriptKind::Int && DiffersAsWhole(c, node)) {
        MoveTo(c, CellType::Int, cell, CompileWhole(c, node));
        return;
    }
    const size_t errors = c.compiler.scriptCompileErrors.size();
    const ScriptOperand value = CompileValue(c, node);
    if (value.kind == ValueKind::Structure) {
        ReportNode(
            c, "Parameter does not match",
            NodeText(c, node) + " must be a value not a " + StructName(c, value.structIndex));
        return;
    }
    const CellType type = parameter.kind == ScriptKind::Float ? CellType::Float : CellType::Int;
    if (value.kind == ValueKind::Number) {
        MoveTo(c, type, cell, value.number);
    } else if (c.compiler.scriptCompileErrors.size() == errors) {
        MoveTo(c, type, cell, CompileNumber(c, node));
    }
}

// Without a declaration an argument is a text, a structure or a number. True: a number. As memory
// it may also be a structure, or a member of any kind.
bool CompileFreeArgument(FunctionCompiler& c, int index, int cell, bool asMemory, bool isWhole) {
    const ExpressionNode& node = c.syntax.nodes[index];
    if (node.kind == ExpressionKind::Text) {
        CompileTextArgument(c, index, cell);
        return false;
    }
    if (node.kind == ExpressionKind::Variable) {
        const int mark = c.freeCell;
        const Place place = ResolvePlace(c, index);
        const bool isMemory = place.kind == PlaceKind::Memory || place.kind == PlaceKind::Structure;
        if (asMemory && isMemory && place.bytes > 0) {
            EmitReference(c, cell, place.address,
                          {place.bytes, -1, ScriptKind::String, ScriptTextPlace::Bytes});
            return false;
        }
        if (place.kind != PlaceKind::Text && place.kind != PlaceKind::Structure) {
            if (place.kind != PlaceKind::None) {
                c.freeCell = mark;
                MoveTo(c, CellType::Number, cell, Load(c, place));
            }
            return true;
        }
        if (place.kind == PlaceKind::Text) {
            EmitTextReference(c, cell, place);
        } else {
            EmitStructureReference(c, cell, place, place.structIndex);
        }
        return false;
    }
    MoveTo(c, CellType::Number, cell, isWhole ? CompileWhole(c, index) : CompileNumber(c, index));
    return true;
}

// What calls more than sin and its like can't be computed twice.
bool HasCall(const FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const auto isCall = [&](int child) { return child >= 0 && HasCall(c, child); };
    const bool isMath = node.kind == ExpressionKind::Call &&
                        FindCallee(c, node.text, 1) == nullptr &&
                        FindStringBuiltin(node.text) == nullptr;
    return (node.kind == ExpressionKind::Call && !isMath) || node.kind == ExpressionKind::Method ||
           isCall(node.left) || isCall(node.right) || isCall(node.link) ||
           isCall(node.secondLink) || isCall(node.memberSubscript);
}

struct ArgumentRules {
    size_t memories = 0;  // of the first ones, that may be memory
    uint32_t wholes = 0;  // a bit for each that is an int for a function declared with "..."
    bool isMixed = false; // the second cell of a number holds the int
};

// Puts the arguments into cells from the next free one on and returns that.
int CompileArguments(FunctionCompiler& c, const std::vector<int>& nodes,
                     const ScriptFunction& callee, uint32_t& numbers, ArgumentRules rules = {}) {
    const int first = c.freeCell;
    // Functions that call themselves get ints that were computed as such.
    const bool isOwn = callee.program == c.function.program && callee.name == c.function.name;
    const bool isWhole = c.hasWholeArguments || isOwn;
    for (size_t i = 0; i < nodes.size(); i++) {
        const int cell = first + argumentCells * static_cast<int>(i);
        c.freeCell = cell;
        if (callee.isVariadic) {
            const size_t errors = c.compiler.scriptCompileErrors.size();
            numbers |= CompileFreeArgument(c, nodes[i], cell, i < rules.memories,
                                           (rules.wholes >> i & 1) != 0)
                           ? 1u << i
                           : 0;
            if (rules.isMixed && (numbers >> i & 1) != 0) {
                AllocateCells(c);
                if (c.compiler.scriptCompileErrors.size() == errors &&
                    DiffersAsWhole(c, nodes[i]) && !HasCall(c, nodes[i])) {
                    MoveTo(c, CellType::Number, cell + 1, CompileWhole(c, nodes[i]));
                } else {
                    Emit(c, MoveOp(CellType::Number, CellType::Number), cell + 1, cell);
                }
            }
        } else {
            CompileDeclaredArgument(c, nodes[i], cell, callee.parameters[i], isWhole);
        }
        c.freeCell = cell;
        AllocateCells(c, argumentCells);
    }
    c.freeCell = first;
    AllocateCells(c); // of the result
    return first;
}

NumberOperand EmitApiCall(FunctionCompiler& c, const ScriptFunction& callee, int first, int count,
                          uint32_t numbers) {
    const bool isFloat = callee.callMode == ScriptCallMode::Float;
    ScriptInstruction& call =
        Emit(c, isFloat ? ScriptOp::CallFloat : ScriptOp::CallInt, first, count, first);
    call.pointer = &callee;
    call.y = static_cast<int32_t>(numbers);
    c.needsCheck = c.needsCheck || callee.textOperation == TextOperation::None; // others can't fail
    return {isFloat ? CellType::Float : CellType::Int, first};
}

NumberOperand EmitScriptCall(FunctionCompiler& c, const ScriptFunction& callee, int first,
                             bool wantsWhole) {
    ScriptInstruction& call = Emit(c, ScriptOp::CallScript, first, wantsWhole ? 1 : 0);
    call.pointer = &callee;
    call.y = c.needsCheck;
    c.needsCheck = true;
    return {CellType::Number, first};
}

// Numbers that a function like sscanf leaves in its arguments go to the variables.
void StoreTargets(FunctionCompiler& c, const std::vector<int>& nodes, int first, int firstTarget,
                  uint32_t numbers) {
    for (size_t i = static_cast<size_t>(firstTarget); i < nodes.size(); i++) {
        if ((numbers >> i & 1) == 0 || c.syntax.nodes[nodes[i]].kind != ExpressionKind::Variable) {
            continue;
        }
        const int cell = first + argumentCells * static_cast<int>(i);
        c.freeCell = first + argumentCells * static_cast<int>(nodes.size());
        c.lastLabel = c.function.code.size(); // the cell stays as it is
        Store(c, ResolvePlace(c, nodes[i]), {CellType::Number, cell});
    }
}

// Of the arguments of sprintf: those that its format takes as ints.
uint32_t WholeArguments(const FunctionCompiler& c, const ExpressionNode& format) {
    const std::string letters = FormatLetters(TextOfNode(c, format));
    uint32_t wholes = 0;
    for (size_t i = 0; i < std::min<size_t>(letters.size(), maximumParameters); i++) {
        wholes |= letters[i] != 'f' ? 4u << i : 0;
    }
    return wholes;
}

NumberOperand CompileStringBuiltin(FunctionCompiler& c, const StringBuiltin& builtin,
                                   const std::vector<int>& nodes) {
    uint32_t numbers = 0;
    ArgumentRules rules = {builtin.function.name == "memcpy" ? size_t{2} : size_t{1}, ~0u};
    if (builtin.formats && nodes.size() > 1) {
        const ExpressionNode& format = c.syntax.nodes[nodes[1]];
        rules.isMixed = format.kind != ExpressionKind::Text;
        rules.wholes = rules.isMixed ? 0 : WholeArguments(c, format);
    }
    for (size_t i = 0; i < nodes.size(); i++) {
        if (i == 0 ? builtin.writes : builtin.firstTarget >= 0) {
            OwnParameter(c, c.syntax.nodes[nodes[i]].text);
        }
    }
    const bool outer = std::exchange(c.hasWholeArguments, true);
    const int first = CompileArguments(c, nodes, builtin.function, numbers, rules);
    c.hasWholeArguments = outer;
    const NumberOperand result =
        EmitApiCall(c, builtin.function, first, static_cast<int>(nodes.size()),
                    numbers | (rules.isMixed ? intsBesideNumbers : 0));
    if (builtin.firstTarget >= 0) {
        StoreTargets(c, nodes, first, builtin.firstTarget, numbers);
        c.freeCell = first + 1;
    }
    return result;
}

MathFunction ExactFormOf(MathFunction function) {
    switch (function) {
        case MathFunction::Sin:
        case MathFunction::Sinq:
            return MathFunction::Sinp;
        case MathFunction::Cos:
        case MathFunction::Cosq:
            return MathFunction::Cosp;
        default:
            return function;
    }
}

NumberOperand CompileMath(FunctionCompiler& c, const ExpressionNode& node, MathFunction function) {
    if (node.link >= 0 && IsPlain(c, node.link, CellType::Int)) {
        function = ExactFormOf(function);
    }
    const int mark = c.freeCell;
    NumberOperand value = node.link < 0 ? NumberOperand{} : CompileNumber(c, node.link);
    if (value.type == CellType::Constant) {
        value = {CellType::Number, CellOfType(c, CellType::Number, value)};
    }
    c.freeCell = mark;
    const int result = AllocateCells(c);
    const ScriptOp op = value.type == CellType::Int     ? ScriptOp::MathInt
                        : value.type == CellType::Float ? ScriptOp::MathFloat
                                                        : ScriptOp::MathNumber;
    Emit(c, op, result, value.cell).x = static_cast<int32_t>(function);
    return {CellType::Number, result};
}

NumberOperand ReportUnknown(FunctionCompiler& c, std::string_view name) {
    constexpr std::string_view message = "unknown use of function...";
    ReportNode(
        c, HasRoomForHints(c) ? FunctionNameHint(c.program, message, name) : std::string(message),
        name);
    return {};
}

// img.Load(n) keeps the texture's number; the other methods use it.
NumberOperand CompilePixelMethod(FunctionCompiler& c, const ExpressionNode& node,
                                 const Place& pixel, const std::vector<int>& nodes) {
    if (node.text == "Load") {
        Store(c, TextureOf(pixel), nodes.empty() ? NumberOperand{} : CompileWhole(c, nodes[0]));
        return {};
    }
    const int first = c.freeCell;
    MoveTo(c, CellType::Number, first, Load(c, TextureOf(pixel)));
    c.freeCell = first;
    AllocateCells(c, argumentCells);
    uint32_t numbers = 0;
    const bool outer = std::exchange(c.hasWholeArguments, true);
    CompileArguments(c, nodes, *FindPixelMethod(node.text), numbers, {0, ~0u});
    c.hasWholeArguments = outer;
    c.freeCell = first + 1;
    return EmitApiCall(c, *FindPixelMethod(node.text), first, static_cast<int>(nodes.size()) + 1,
                       numbers << 1 | 1);
}

} // namespace

NumberOperand EmitBuiltinCall(FunctionCompiler& c, const ScriptFunction& function, int arguments,
                              int count, uint32_t numbers) {
    return EmitApiCall(c, function, arguments, count, numbers);
}

NumberOperand CompileHasText(FunctionCompiler& c, int node) {
    const int first = c.freeCell;
    AllocateCells(c, argumentCells);
    CompileTextArgument(c, node, first);
    c.freeCell = first + 1;
    return EmitApiCall(c, HasTextBuiltin(), first, 1, 0);
}

bool IsQuickCall(const FunctionCompiler& c, const ExpressionNode& call) {
    const StringBuiltin* builtin = FindStringBuiltin(call.text);
    return FindCallee(c, call.text, 1) == nullptr &&
           (builtin == nullptr || builtin->function.textOperation != TextOperation::None);
}

bool GivesInt(const FunctionCompiler& c, const ExpressionNode& call) {
    const ScriptFunction* callee = FindCallee(c, call.text, ArgumentNodes(c, call.link).size());
    if (callee == nullptr) {
        return FindStringBuiltin(call.text) != nullptr;
    }
    return callee->callMode == ScriptCallMode::Script ? callee->signature == "int"
                                                      : callee->callMode != ScriptCallMode::Float;
}

NumberOperand CompileCall(FunctionCompiler& c, int index, bool wantsWhole) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const std::vector<int> nodes = ArgumentNodes(c, node.link);
    const ScriptFunction* callee = FindCallee(c, node.text, nodes.size());
    if (callee == nullptr) {
        if (const StringBuiltin* builtin = FindStringBuiltin(node.text);
            builtin != nullptr && nodes.size() <= maximumParameters) {
            return CompileStringBuiltin(c, *builtin, nodes);
        }
        const auto* math = std::find_if(std::begin(mathNames), std::end(mathNames),
                                        [&](const MathName& m) { return m.text == node.text; });
        return math == std::end(mathNames) ? ReportUnknown(c, node.text)
                                           : CompileMath(c, node, math->function);
    }
    const size_t expected = callee->isVariadic ? nodes.size() : callee->parameters.size();
    if (nodes.size() != expected || nodes.size() > maximumParameters) {
        ReportCompileErrorPlain(
            c.compiler, "invalid call of function, invalid number of parameters...", callee->name);
        return {};
    }
    uint32_t numbers = 0;
    const int first = CompileArguments(c, nodes, *callee, numbers);
    return callee->callMode == ScriptCallMode::Script
               ? EmitScriptCall(c, *callee, first, wantsWhole)
               : EmitApiCall(c, *callee, first, static_cast<int>(nodes.size()), numbers);
}

NumberOperand CompileMethod(FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const int mark = c.freeCell;
    const Place object = ResolvePlace(c, node.left);
    if (object.kind == PlaceKind::None) {
        return {};
    }
    if (object.kind != PlaceKind::Structure) {
        ReportNode(c, "float/int used as structure.", NodeText(c, node.left));
        return {};
    }
    const std::vector<int> nodes = ArgumentNodes(c, node.link);
    const bool hasTexture = object.structIndex == pixelStruct && object.texture.cell >= 0;
    if (hasTexture && nodes.size() < maximumParameters &&
        (node.text == "Load" || FindPixelMethod(node.text) != nullptr)) {
        return CompilePixelMethod(c, node, object, nodes);
    }
    const ScriptFunction* method = FindStructureMethod(object.structIndex, node.text);
    if (method == nullptr || nodes.size() >= maximumParameters) {
        return ReportUnknown(c, NodeText(c, index));
    }
    // The object's address may lie in a temporary, which the first argument takes over.
    const int first = object.isElement ? object.address.cell : mark;
    EmitReference(
        c, first, object.address,
        {c.program.structs[object.structIndex].byteSize, static_cast<int16_t>(object.structIndex),
         ScriptKind::Structure, ScriptTextPlace::Bytes});
    c.freeCell = first;
    AllocateCells(c, argumentCells);
    uint32_t numbers = 0;
    CompileArguments(c, nodes, *method, numbers);
    c.freeCell = first + 1;
    return EmitApiCall(c, *method, first, static_cast<int>(nodes.size()) + 1, numbers << 1);
}
