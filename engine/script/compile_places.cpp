#include <algorithm>
#include <cstring>

#include "engine/script/function_compiler.h"
#include "engine/script/name_hints.h"
#include "platform/basics/convert.h"

namespace {

struct Symbol {
    const ScriptVariable* variable = nullptr;
    const ScriptParameter* parameter = nullptr;
    int named = -1; // of the engine
    bool isGlobal = false;
    int cell = 0; // of a parameter

    bool IsFound() const { return variable != nullptr || parameter != nullptr || named >= 0; }
};

Symbol FindSymbol(const FunctionCompiler& c, std::string_view name) {
    if (const int local = FindLocalVariableIndex(c.function, name); local >= 0) {
        return {&c.function.variables[local]};
    }
    const std::vector<ScriptParameter>& parameters = c.function.parameters;
    for (size_t i = 0; i < parameters.size(); i++) {
        if (parameters[i].name == name) {
            return {nullptr, &parameters[i], -1, false, argumentCells * static_cast<int>(i)};
        }
    }
    if (const int global = FindGlobalVariableIndex(c.program, name); global >= 0) {
        return {&c.program.globals[global], nullptr, -1, true};
    }
    const auto found = c.compiler.api->nameIndices.find(name);
    return found == c.compiler.api->nameIndices.end() ? Symbol{}
                                                      : Symbol{nullptr, nullptr, found->second};
}

Place ReportMisuse(FunctionCompiler& c, std::string_view message, std::string_view name) {
    ReportNode(c, message, name);
    return {};
}

Place ReportField(FunctionCompiler& c, const ExpressionNode& node) {
    const bool hasComputedIndex =
        node.link >= 0 && c.syntax.nodes[node.link].kind == ExpressionKind::Binary;
    if (hasComputedIndex && !node.member.empty()) {
        return ReportMisuse(c, "unknown field for structure...", node.member);
    }
    const std::string_view message = node.memberSubscript >= 0 ? "array misused as structure..."
                                                               : "variable misused as structure...";
    return ReportMisuse(c,
                        HasRoomForHints(c) ? StructVariableHint(c.function, message, node.text)
                                           : std::string(message),
                        node.text);
}

// The index in an int cell; that of a second dimension counts single elements.
int CompileIndex(FunctionCompiler& c, const ExpressionNode& node, int columns) {
    NumberOperand index = CompileInt(c, node.link);
    if (node.secondLink >= 0) {
        const int mark = c.freeCell;
        const int rowCell = CellOfType(c, CellType::Int, index);
        const int row = AllocateCells(c);
        Emit(c, IntArithmeticOp(IntArithmetic::Multiply, true), row, rowCell).x =
            std::max(1, columns);
        const int column = CellOfType(c, CellType::Int, CompileInt(c, node.secondLink));
        c.freeCell = std::max(mark, row + 1);
        Emit(c, IntArithmeticOp(IntArithmetic::Add, false), row, row, column);
        return row;
    }
    return CellOfType(c, CellType::Int, index);
}

Place ScalarPlace(FunctionCompiler& c, const ExpressionNode& node, const Symbol& symbol) {
    const ScriptKind kind = symbol.parameter != nullptr  ? symbol.parameter->kind
                            : symbol.variable != nullptr ? symbol.variable->kind
                                                         : c.compiler.api->names[symbol.named].kind;
    if (!node.member.empty()) {
        return ReportField(c, node);
    }
    if (node.link >= 0) {
        return ReportMisuse(c, "invalid expression...single used as an array", node.text);
    }
    Place place;
    place.type = kind == ScriptKind::Float ? CellType::Float : CellType::Int;
    if (symbol.named >= 0) {
        place.kind = PlaceKind::Named;
        place.pointer = c.compiler.names->places[symbol.named];
    } else if (symbol.isGlobal) {
        place.kind = PlaceKind::Memory;
        place.address = {c.function.globalsCell, symbol.variable->place};
    } else {
        place.kind = PlaceKind::Cell;
        place.address.cell = symbol.parameter != nullptr ? symbol.cell : symbol.variable->place;
    }
    return place;
}

Place TextPlace(FunctionCompiler& c, const ExpressionNode& node, const Symbol& symbol) {
    const int columns = symbol.variable == nullptr ? 0 : symbol.variable->columns;
    if (!node.member.empty() || (node.secondLink >= 0 && columns == 0)) {
        return ReportField(c, node);
    }
    Place place;
    place.isParameter = symbol.parameter != nullptr;
    place.count = -1;
    if (place.isParameter) {
        place.address.cell = symbol.cell;
    } else {
        place.address = {symbol.isGlobal ? c.function.globalsCell : c.function.dataCell,
                         symbol.variable->place};
    }
    place.kind = PlaceKind::Text;
    if (node.link >= 0) {
        place.kind = place.isParameter ? PlaceKind::ArgumentByte : PlaceKind::TextByte;
        place.indexCell = CompileIndex(c, node, columns);
    }
    return place;
}

Place ArrayPlace(FunctionCompiler& c, const ExpressionNode& node, const Symbol& symbol) {
    if (!node.member.empty()) {
        return ReportField(c, node);
    }
    if (node.link < 0) {
        return ReportMisuse(c, "invalid expression...array used as single", node.text);
    }
    Place place;
    place.kind = PlaceKind::Element;
    place.type = symbol.variable->kind == ScriptKind::FloatArray ? CellType::Float : CellType::Int;
    place.address = {symbol.isGlobal ? c.function.globalsCell : c.function.dataCell,
                     symbol.variable->place};
    place.count = symbol.variable->elementCount * std::max(1, symbol.variable->columns);
    place.indexCell = CompileIndex(c, node, symbol.variable->columns);
    return place;
}

// A member of the structure at the place.
Place MemberPlace(FunctionCompiler& c, const ExpressionNode& node, Place place) {
    const ScriptStructDefinition& definition = c.program.structs[place.structIndex];
    const int index = FindStructField(definition, node.member);
    if (index < 0) {
        return ReportField(c, node);
    }
    const ScriptField& field = definition.fields[index];
    place.address.offset += field.offset;
    place.bytes -= field.offset;
    place.structIndex = field.structIndex;
    place.texture = {-1};
    place.isElement = false;
    place.isParameter = false;
    switch (field.kind) {
        case ScriptKind::Structure:
            return place;
        case ScriptKind::String:
            place.kind = node.memberSubscript >= 0 ? PlaceKind::Element : PlaceKind::Text;
            place.type = CellType::Number;
            place.count = field.count;
            break;
        default:
            place.kind = node.memberSubscript >= 0 ? PlaceKind::Element : PlaceKind::Memory;
            place.type = field.kind == ScriptKind::Float || field.kind == ScriptKind::FloatArray
                             ? CellType::Float
                             : CellType::Int;
            place.count = field.count;
    }
    if (node.memberSubscript >= 0) {
        if (field.kind == ScriptKind::Int || field.kind == ScriptKind::Float) {
            return ReportMisuse(c, "invalid expression...single used as an array", node.text);
        }
        place.indexCell = CellOfType(c, CellType::Int, CompileInt(c, node.memberSubscript));
    }
    return place;
}

Place StructurePlace(FunctionCompiler& c, const ExpressionNode& node, const Symbol& symbol) {
    Place place;
    place.kind = PlaceKind::Structure;
    if (symbol.parameter != nullptr) {
        place.isParameter = true;
        place.structIndex = symbol.parameter->structIndex;
        place.address = {symbol.cell, 0};
        place.bytes = symbol.parameter->byteSize;
        if (place.structIndex == pixelStruct) {
            place.texture = {c.textureCells[symbol.cell / argumentCells]};
        }
    } else {
        place.structIndex = symbol.variable->structIndex;
        place.address = {symbol.isGlobal ? c.function.globalsCell : c.function.dataCell,
                         symbol.variable->place};
        place.bytes = VariableBytes(c.program.structs, *symbol.variable);
        if (place.structIndex == pixelStruct) {
            place.texture = {place.address.cell, symbol.variable->texturePlace};
        }
    }
    const int stride = c.program.structs[place.structIndex].byteSize;
    if (node.link >= 0) {
        if (symbol.variable != nullptr && !symbol.variable->isArray) {
            return ReportMisuse(c, "invalid expression...single struct used as an array",
                                node.text);
        }
        const int mark = c.freeCell;
        const int index =
            CompileIndex(c, node, symbol.variable == nullptr ? 0 : symbol.variable->columns);
        c.freeCell = mark;
        const int cell = AllocateCells(c, 2);
        if (symbol.parameter != nullptr) {
            Emit(c, ScriptOp::IndexArgument, cell, symbol.cell, index).offset = stride;
        } else {
            ScriptInstruction& instruction =
                Emit(c, ScriptOp::IndexAddress, cell, place.address.cell, index);
            instruction.offset = stride;
            instruction.x = place.address.offset;
            instruction.y = place.bytes / std::max(1, stride);
        }
        place.address = {cell, 0};
        place.bytes = stride;
        place.isElement = true;
    } else if (symbol.variable != nullptr && symbol.variable->isArray) {
        return ReportMisuse(c, "invalid expression...array used as single", node.text);
    }
    return node.member.empty() ? place : MemberPlace(c, node, place);
}

} // namespace

std::string NodeText(const FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    return TextOfTokens(*c.program.source, static_cast<size_t>(node.firstToken),
                        static_cast<size_t>(node.endToken));
}

void ReportNode(FunctionCompiler& c, std::string_view message, std::string_view text) {
    ReportCompileError(c.compiler, message, text);
}

bool HasRoomForHints(const FunctionCompiler& c) {
    return c.compiler.scriptCompileErrors.size() < 50;
}

bool HoldsInt(const FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const Symbol symbol = FindSymbol(c, node.text);
    if (symbol.named >= 0) {
        return c.compiler.api->names[symbol.named].kind != ScriptKind::Float;
    }
    if (!symbol.IsFound()) {
        return false;
    }
    ScriptKind kind = symbol.parameter != nullptr ? symbol.parameter->kind : symbol.variable->kind;
    if (kind == ScriptKind::Structure) {
        const ScriptStructDefinition& definition =
            c.program.structs[symbol.parameter != nullptr ? symbol.parameter->structIndex
                                                          : symbol.variable->structIndex];
        const int field = FindStructField(definition, node.member);
        kind = field < 0 ? ScriptKind::Structure : definition.fields[field].kind;
    }
    return kind != ScriptKind::Structure && kind != ScriptKind::Float &&
           kind != ScriptKind::FloatArray;
}

bool IsTextVariable(const FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    if (node.kind != ExpressionKind::Variable) {
        return false;
    }
    const Symbol symbol = FindSymbol(c, node.text);
    const bool isParameter = symbol.parameter != nullptr;
    if (!isParameter && symbol.variable == nullptr) {
        return false;
    }
    const int structIndex =
        isParameter ? symbol.parameter->structIndex : symbol.variable->structIndex;
    if (node.member.empty() || structIndex < 0) {
        const ScriptKind kind = isParameter ? symbol.parameter->kind : symbol.variable->kind;
        return kind == ScriptKind::String && node.link < 0 && node.member.empty();
    }
    const ScriptStructDefinition& definition = c.program.structs[structIndex];
    const int field = FindStructField(definition, node.member);
    return field >= 0 && definition.fields[field].kind == ScriptKind::String &&
           node.memberSubscript < 0;
}

Place ResolvePlace(FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    // Some arguments are compiled twice, which doubles with each call around them.
    if (++c.resolvedPlaces > 64 * c.syntax.nodes.size()) {
        return ReportMisuse(c, "the expression is too deep...", node.text);
    }
    const Symbol symbol = FindSymbol(c, node.text);
    if (!symbol.IsFound()) {
        constexpr std::string_view message = "unknown operand or variable not defined...";
        const std::string text = NodeText(c, index);
        return ReportMisuse(
            c,
            HasRoomForHints(c) ? VariableNameHint(c.function, message, text) : std::string(message),
            text);
    }
    const ScriptKind kind = symbol.parameter != nullptr  ? symbol.parameter->kind
                            : symbol.variable != nullptr ? symbol.variable->kind
                                                         : ScriptKind::Int;
    switch (kind) {
        case ScriptKind::String:
            return TextPlace(c, node, symbol);
        case ScriptKind::IntArray:
        case ScriptKind::FloatArray:
            return ArrayPlace(c, node, symbol);
        case ScriptKind::Structure:
            return StructurePlace(c, node, symbol);
        case ScriptKind::None:
        case ScriptKind::Int:
        case ScriptKind::Float:
        case ScriptKind::Hash:
            break;
    }
    return ScalarPlace(c, node, symbol);
}

bool IsPlain(FunctionCompiler& c, int index, CellType type) {
    const ExpressionNode& node = c.syntax.nodes[index];
    if (const std::optional<FoldedNumber> number = FoldNumbers(c.syntax.nodes, index)) {
        return type == CellType::Float ? !number->isWhole
                                       : number->isWhole && node.kind != ExpressionKind::Binary;
    }
    if (node.kind != ExpressionKind::Variable || node.link >= 0 || node.memberSubscript >= 0 ||
        IsTextVariable(c, index)) {
        return false;
    }
    const size_t errors = c.compiler.scriptCompileErrors.size();
    const Place place = ResolvePlace(c, index);
    c.compiler.scriptCompileErrors.resize(errors); // whoever compiles the node reports them
    const bool isMemory =
        place.kind == PlaceKind::Memory &&
        (place.address.cell == c.function.globalsCell || place.address.cell == c.function.dataCell);
    return (place.kind == PlaceKind::Cell || place.kind == PlaceKind::Named || isMemory) &&
           place.type == type;
}

NumberOperand Load(FunctionCompiler& c, const Place& place) {
    const int base = place.address.cell;
    const bool isFloat = place.type == CellType::Float;
    if (place.kind == PlaceKind::Cell) {
        return {place.type, base};
    }
    const int result = AllocateCells(c);
    switch (place.kind) {
        case PlaceKind::Memory:
            Emit(c, isFloat ? ScriptOp::LoadFloat : ScriptOp::LoadInt, result, base).x =
                place.address.offset;
            break;
        case PlaceKind::Named:
            Emit(c, isFloat ? ScriptOp::LoadNamedFloat : ScriptOp::LoadNamedInt, result).pointer =
                place.pointer;
            break;
        case PlaceKind::Element: {
            const ScriptOp op = place.type == CellType::Number ? ScriptOp::LoadByteElement
                                : isFloat                      ? ScriptOp::LoadFloatElement
                                                               : ScriptOp::LoadIntElement;
            ScriptInstruction& load = Emit(c, op, result, base, place.indexCell);
            load.x = place.address.offset;
            load.y = place.count;
            break;
        }
        case PlaceKind::TextByte:
            Emit(c, ScriptOp::LoadTextByte, result, base, place.indexCell).x = place.address.offset;
            break;
        default:
            Emit(c, ScriptOp::LoadArgumentByte, result, base, place.indexCell);
            break;
    }
    return {isFloat ? CellType::Float : CellType::Int, result};
}

void Store(FunctionCompiler& c, const Place& place, const NumberOperand& number) {
    const int base = place.address.cell;
    NumberOperand value = number;
    if (place.kind != PlaceKind::Cell) {
        ComputeAs(c, place.type == CellType::Float ? CellType::Float : CellType::Int, value);
    }
    switch (place.kind) {
        case PlaceKind::Cell:
            MoveTo(c, place.type, base, value);
            break;
        case PlaceKind::Memory: {
            ScriptInstruction& store = Emit(c, StoreOp(place.type, value.type), value.cell, base);
            store.number = value.constant;
            store.x = place.address.offset;
            break;
        }
        case PlaceKind::Named:
            if (value.type == CellType::Constant) {
                const int cell = CellOfType(c, place.type, value);
                Emit(c, NamedStoreOp(place.type, place.type), cell).pointer = place.pointer;
            } else {
                Emit(c, NamedStoreOp(place.type, value.type), value.cell).pointer = place.pointer;
            }
            break;
        case PlaceKind::Element: {
            ScriptInstruction& store =
                Emit(c, ElementStoreOp(place.type, value.type), value.cell, base, place.indexCell);
            store.number = value.constant;
            store.x = place.address.offset;
            store.y = place.count;
            break;
        }
        case PlaceKind::TextByte:
            Emit(c, ScriptOp::StoreTextByte, CellOfType(c, CellType::Int, value), base,
                 place.indexCell)
                .x = place.address.offset;
            break;
        case PlaceKind::ArgumentByte: {
            const int cell = CellOfType(c, CellType::Int, value);
            OwnParameter(c, static_cast<size_t>(base / argumentCells));
            Emit(c, ScriptOp::StoreArgumentByte, cell, base, place.indexCell);
            break;
        }
        case PlaceKind::None:
        case PlaceKind::Structure:
        case PlaceKind::Text:
            break;
    }
}

void OwnParameter(FunctionCompiler& c, size_t parameter) {
    c.writtenTexts |= 1u << parameter;
    if (c.ownsTextsLate && c.function.parameters[parameter].kind == ScriptKind::String) {
        Emit(c, ScriptOp::OwnText, argumentCells * static_cast<int>(parameter));
    }
}

void OwnParameter(FunctionCompiler& c, std::string_view name) {
    for (size_t i = 0; i < c.function.parameters.size(); i++) {
        if (c.function.parameters[i].name == name) {
            OwnParameter(c, i);
        }
    }
}

void EmitReference(FunctionCompiler& c, int argument, const Address& address, ScriptTag tag) {
    ScriptInstruction& reference = Emit(c, ScriptOp::Reference, argument, address.cell);
    reference.tag = tag;
    reference.x = address.offset;
}

bool EmitTextReference(FunctionCompiler& c, int argument, const Place& place) {
    if (place.kind == PlaceKind::Text && place.isParameter) {
        Emit(c, ScriptOp::CopyArgument, argument, place.address.cell);
    } else if (place.kind == PlaceKind::Text && place.count < 0) {
        EmitReference(c, argument, place.address,
                      {0, -1, ScriptKind::String, ScriptTextPlace::Variable});
    } else if (place.kind == PlaceKind::Text || place.kind == PlaceKind::Structure) {
        const int32_t bytes = place.kind == PlaceKind::Text ? place.count : place.bytes;
        EmitReference(c, argument, place.address,
                      {bytes, -1, ScriptKind::String, ScriptTextPlace::Bytes});
    } else {
        return place.kind == PlaceKind::None; // it was reported
    }
    return true;
}

std::string TextOfNode(const FunctionCompiler& c, const ExpressionNode& node) {
    std::string text;
    for (int i = node.firstToken; i < node.endToken; i++) {
        text += DecodeScriptText(c.program.source->tokens[i].text);
    }
    return text;
}

bool CompileTextArgument(FunctionCompiler& c, int index, int argument) {
    const ExpressionNode& node = c.syntax.nodes[index];
    if (node.kind == ExpressionKind::Text) {
        std::string text = TextOfNode(c, node);
        const auto size = static_cast<int32_t>(text.size()) + 1;
        text.append(textPadding, '\0');
        c.function.texts.push_front(std::move(text));
        ScriptInstruction& reference = Emit(c, ScriptOp::ReferenceLiteral, argument);
        reference.pointer = c.function.texts.front().c_str();
        reference.x = size;
        return true;
    }
    if (node.kind != ExpressionKind::Variable) {
        return false;
    }
    return EmitTextReference(c, argument, ResolvePlace(c, index));
}
