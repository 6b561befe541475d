#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/script/arithmetic.h"
#include "engine/script/parser.h"
#include "engine/script/text_evaluation.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int64_t maximumDataBytes = int64_t{1} << 28; // of all variables of a program
constexpr size_t longestMemberName = 1000;             // with the names of the structures around it
constexpr size_t maximumStructs = 1024;

struct TypeName {
    std::string_view text;
    ScriptKind kind;
    int structIndex;
};

constexpr TypeName typeNames[] = {
    {"int", ScriptKind::Int, -1},
    {"float", ScriptKind::Float, -1},
    {"string", ScriptKind::String, -1},
    {"char", ScriptKind::String, -1},
    {"vector", ScriptKind::Structure, vectorStruct},
    {"matrix", ScriptKind::Structure, matrixStruct},
    {"pixel", ScriptKind::Structure, pixelStruct},
    {"quaternion", ScriptKind::Structure, quaternionStruct},
    {"hash", ScriptKind::Hash, -1},
};

const TypeName* FindTypeName(std::string_view text) {
    const auto* found = std::find_if(std::begin(typeNames), std::end(typeNames),
                                     [&](const TypeName& type) { return type.text == text; });
    return found == std::end(typeNames) ? nullptr : found;
}

int FindStruct(const std::vector<ScriptStructDefinition>& structs, std::string_view name) {
    const auto found =
        std::find_if(structs.begin(), structs.end(),
                     [&](const ScriptStructDefinition& d) { return d.name == name; });
    return found == structs.end() ? -1 : static_cast<int>(found - structs.begin());
}

// Where a declaration puts its variables.
struct Scope {
    ScriptParser& parser;
    std::vector<ScriptVariable>& variables;
    ScriptData& data;
    std::vector<ScriptStatement>* statements; // null: outside of functions
};

// A scalar of a function lives in the frame of each call; all else has a place in the data.
bool Allocate(Scope& scope, ScriptVariable& variable) {
    if (IsFrameScalar(variable.kind) && scope.statements != nullptr) {
        return true;
    }
    const std::vector<ScriptStructDefinition>& structs = scope.parser.program.structs;
    const int64_t bytes =
        variable.kind == ScriptKind::String ? sizeof(ScriptCell) : VariableBytes(structs, variable);
    const bool hasTexture = variable.structIndex == pixelStruct;
    const int64_t cells = std::max<int64_t>(1, (bytes + 7) / 8) + (hasTexture ? 1 : 0);
    const int64_t texts =
        variable.kind == ScriptKind::String ? std::max(0, variable.elementCount) : 0;
    if (scope.parser.program.dataBytes + 8 * cells + texts > maximumDataBytes) {
        return false;
    }
    scope.parser.program.dataBytes += 8 * cells + texts;
    variable.place = static_cast<int>(scope.data.cells.size() * sizeof(ScriptCell));
    scope.data.cells.resize(scope.data.cells.size() + static_cast<size_t>(cells), ScriptCell{});
    variable.texturePlace = hasTexture ? variable.place + static_cast<int>(8 * (cells - 1)) : -1;
    return true;
}

bool CheckName(Scope& scope, std::string_view name) {
    ScriptParser& parser = scope.parser;
    if (scope.statements != nullptr && FindLocalVariableIndex(*parser.function, name) >= 0) {
        ReportHere(parser, "redefinition of variable", name);
        return false;
    }
    if (FindGlobalVariableIndex(parser.program, name) >= 0) {
        ReportHere(parser,
                   scope.statements == nullptr ? "redefinition of global variable"
                                               : "redefinition of variable (conflict)",
                   name);
        return false;
    }
    if (std::ssize(scope.variables) >= parser.compiler.variableCapacity) {
        ReportHere(parser, "Maximum number of variables.", name);
        return false;
    }
    return true;
}

struct ArraySize {
    int count = 1, columns = 0;
    bool isArray = false, isAuto = false;
};

// False: the size was reported.
bool ParseArraySize(ScriptParser& parser, ArraySize& size, bool isStruct, size_t start) {
    bool isOpen = false;
    const auto readOne = [&](int& count) {
        const size_t first = parser.position;
        const bool isSound = ParseExpression(parser) >= 0;
        const std::string text = TextOfTokens(parser.source, first, parser.position);
        count = isSound ? EvaluateIntText(text) : 0;
        isOpen = !Accept(parser, "]");
        return !isOpen && count > 0;
    };
    if (!Accept(parser, "[")) {
        return true;
    }
    size.isArray = true;
    if (Accept(parser, "auto")) {
        size.isAuto = true;
        isOpen = !Accept(parser, "]");
    } else {
        const bool isSound =
            readOne(size.count) && (!Accept(parser, "[") || readOne(size.columns)) &&
            static_cast<int64_t>(size.count) * std::max(1, size.columns) <= maximumDataBytes;
        if (!isSound && !isOpen) {
            ReportHerePlain(parser,
                            isStruct ? "error defining struct array..." : "error defining array...",
                            StatementText(parser, start));
            return false;
        }
    }
    if (isOpen) {
        ReportMissing(parser, "hooks missing ???");
    }
    return !isOpen;
}

bool IsPlainNumber(const std::vector<ExpressionNode>& nodes, int node) {
    return nodes[node].kind == ExpressionKind::Number ||
           (nodes[node].kind == ExpressionKind::Negate &&
            nodes[nodes[node].left].kind == ExpressionKind::Number);
}

// A function computes what is no plain number each time when it comes by. Outside of functions all
// values are constants.
std::optional<double> InitialValue(const Scope& scope, int node) {
    const ScriptParser& parser = scope.parser;
    if (scope.statements != nullptr && !IsPlainNumber(parser.syntax->nodes, node)) {
        return std::nullopt;
    }
    return EvaluateConstant(parser.syntax->nodes, node, parser.compiler.api);
}

void AddAssignment(Scope& scope, const ScriptVariable& variable, int element,
                   std::string_view member, int value) {
    ScriptParser& parser = scope.parser;
    ExpressionNode target;
    target.kind = ExpressionKind::Variable;
    target.firstToken = static_cast<int>(parser.position);
    parser.source.texts.push_back(variable.name);
    target.text = parser.source.texts.back();
    target.member = member;
    if (element >= 0) {
        ExpressionNode index;
        index.isWhole = true;
        index.value = element;
        target.link = AddNode(parser, index);
    }
    ScriptStatement statement;
    statement.line = Current(parser).line;
    statement.target = AddNode(parser, target);
    statement.value = value;
    scope.statements->push_back(std::move(statement));
}

bool HoldsFloats(ScriptKind kind) {
    return kind == ScriptKind::Float || kind == ScriptKind::FloatArray ||
           kind == ScriptKind::Structure;
}

// A number at the start of an initial value, as C writes it: 9.81f, 1e-3, 10000000000. Expressions
// allow less. An int takes the digits before all else.
int AddNumber(ScriptParser& parser, ScriptKind kind, std::string_view text, size_t tokenCount) {
    ExpressionNode number;
    number.firstToken = static_cast<int>(parser.position);
    number.value = HoldsFloats(kind) ? ParseDouble(text) : ParseInt(text);
    parser.position += tokenCount;
    return AddNode(parser, number);
}

// An initial value that is only a number may be written as in C. Outside of functions nothing can
// be computed from variables: what is no constant counts as the number that it begins with, or 0.
int ParseInitialValue(const Scope& scope, ScriptKind kind) {
    ScriptParser& parser = scope.parser;
    const auto endsValue = [&](size_t count) {
        const std::string_view text = Ahead(parser, count).text;
        return text == ";" || text == "," || text == "}" ||
               Ahead(parser, count).kind == ScriptTokenKind::End;
    };
    constexpr size_t longestNumber = 4; // tokens: - 1e - 3
    size_t count = 0;
    while (count <= longestNumber &&
           (Ahead(parser, count).kind == ScriptTokenKind::Number ||
            Ahead(parser, count).text == "+" || Ahead(parser, count).text == "-")) {
        count++;
    }
    const std::string text = TextOfTokens(parser.source, parser.position, parser.position + count);
    std::string_view rest = text;
    const bool isNumber = TakeDouble(rest) && (rest == "" || rest == "f" || rest == "F");
    if (isNumber && endsValue(count) &&
        (HoldsFloats(kind) || text.find_first_of("+eEfF") != text.npos)) {
        return AddNumber(parser, kind, text, count);
    }
    if (scope.statements != nullptr || kind == ScriptKind::String) {
        return ParseExpression(parser);
    }
    const size_t start = parser.position;
    std::vector<std::string>& errors = parser.compiler.scriptCompileErrors;
    const size_t errorCount = errors.size(), harmlessCount = parser.harmlessErrors;
    const int value = ParseExpression(parser);
    if (value >= 0 && endsValue(0) &&
        EvaluateConstant(parser.syntax->nodes, value, parser.compiler.api)) {
        return value;
    }
    const size_t end = std::exchange(parser.position, start);
    size_t length = 0;
    while (!endsValue(length) && (length == 0 || !Ahead(parser, length).startsLine)) {
        length++;
    }
    if (parser.stopped || !endsValue(length)) {
        parser.position = end;
        return value;
    }
    errors.resize(std::min(errors.size(), errorCount));
    parser.harmlessErrors = harmlessCount;
    const std::string written = TextOfTokens(parser.source, start, start + length);
    RemarkHere(parser, "only the number at the start of this initial value counts, or 0.", written);
    return AddNumber(parser, kind, written, length);
}

void StoreInitial(ScriptVariable& variable, size_t index, double value) {
    std::vector<uint8_t>& data = variable.initialData;
    if (variable.kind == ScriptKind::String) {
        data[index] = static_cast<uint8_t>(ToScriptInt(value));
        return;
    }
    ScriptCell cell = {};
    if (HoldsFloats(variable.kind)) {
        cell.f = static_cast<float>(value);
    } else {
        cell.i = ToScriptInt(value);
    }
    std::memcpy(&data[4 * index], &cell, 4);
}

// The nodes between the braces; rows in braces of their own follow each other. No value: there was
// an error.
std::optional<std::vector<int>> ParseItems(const Scope& scope, ScriptKind kind,
                                           const std::string& declaration) {
    ScriptParser& parser = scope.parser;
    std::vector<int> items;
    int depth = 1;
    while (depth > 0) {
        if (Accept(parser, "{")) {
            depth++;
            continue;
        }
        if (!IsNext(parser, "}")) {
            const int item = ParseInitialValue(scope, kind);
            if (item < 0) {
                return std::nullopt;
            }
            items.push_back(item);
        }
        while (depth > 0 && Accept(parser, "}")) {
            depth--;
        }
        if (depth > 0 && !Accept(parser, ",")) {
            break;
        }
    }
    if (depth > 0) {
        ReportHere(parser, "missing semi-colon or erronous array content definition", declaration);
        return std::nullopt;
    }
    return items;
}

// Gives an array, a structure or a text the values between braces.
void InitialiseItems(Scope& scope, ScriptVariable& variable, std::vector<int> items,
                     const std::string& text) {
    ScriptParser& parser = scope.parser;
    const bool isStruct = variable.kind == ScriptKind::Structure;
    const std::vector<ScriptStructDefinition>& structs = parser.program.structs;
    if (variable.structIndex > quaternionStruct) { // its members may be of any kind
        ReportHere(parser, "impossible initialisation of variable", text);
        return;
    }
    const auto bytes = static_cast<size_t>(VariableBytes(structs, variable));
    const size_t room = variable.kind == ScriptKind::String ? bytes : bytes / 4;
    if (isStruct && items.size() > room) { // a vector takes the first three
        items.resize(room);
    }
    if (items.size() > room) {
        ReportHerePlain(parser, "wrong sized array", text);
        return;
    }
    if (scope.statements != nullptr && !isStruct && items.size() != room) {
        ReportHere(parser, "number of data do not match definition...", text);
        return;
    }
    variable.initialData.assign(bytes, 0);
    variable.initialised = true;
    for (size_t i = 0; i < items.size(); i++) {
        if (const std::optional<double> value = InitialValue(scope, items[i])) {
            StoreInitial(variable, i, *value);
        } else if (scope.statements == nullptr) {
            ReportHere(parser, "impossible initialisation of variable", text);
            return;
        } else if (isStruct) {
            const std::vector<ScriptField>& fields = structs[variable.structIndex].fields;
            const int element = variable.isArray ? static_cast<int>(i / fields.size()) : -1;
            AddAssignment(scope, variable, element, fields[i % fields.size()].name, items[i]);
        } else {
            AddAssignment(scope, variable, static_cast<int>(i), {}, items[i]);
        }
    }
}

void InitialiseText(ScriptVariable& variable, const std::string& text) {
    const size_t size =
        variable.elementCount < 0 ? text.size() + 1 : static_cast<size_t>(variable.elementCount);
    variable.elementCount = static_cast<int>(size);
    variable.initialData.assign(size, 0);
    std::copy_n(text.begin(), std::min(text.size(), size - 1), variable.initialData.begin());
    variable.initialised = true;
}

// What stands behind the '='.
void ParseInitialiser(Scope& scope, ScriptVariable& variable, bool isArray,
                      const std::string& text) {
    ScriptParser& parser = scope.parser;
    if (Accept(parser, "{")) {
        if (const std::optional<std::vector<int>> items = ParseItems(scope, variable.kind, text)) {
            InitialiseItems(scope, variable, *items, text);
        }
        return;
    }
    const int value = ParseInitialValue(scope, variable.kind);
    if (value < 0) {
        return;
    }
    const ExpressionNode& node = parser.syntax->nodes[value];
    if (variable.kind == ScriptKind::String && node.kind == ExpressionKind::Text) {
        std::string content;
        for (int i = node.firstToken; i < node.endToken; i++) {
            content += DecodeScriptText(parser.source.tokens[i].text);
        }
        InitialiseText(variable, content);
        return;
    }
    const bool isScalar = variable.kind == ScriptKind::Int || variable.kind == ScriptKind::Float;
    if (isScalar && !isArray) {
        if (const std::optional<double> initial = InitialValue(scope, value)) {
            variable.initialData.assign(4, 0);
            StoreInitial(variable, 0, *initial);
            variable.initialised = true;
            return;
        }
    }
    if (scope.statements == nullptr || isArray) {
        ReportHere(parser,
                   variable.kind == ScriptKind::String ? "problem in initialisation..."
                                                       : "impossible initialisation of variable",
                   text);
        return;
    }
    AddAssignment(scope, variable, -1, {}, value);
}

// One name of a declaration with what belongs to it. False: the rest makes no sense.
bool ParseVariable(Scope& scope, const TypeName& type, size_t start) {
    ScriptParser& parser = scope.parser;
    const bool isPointer = Accept(parser, "*");
    if (isPointer && type.kind != ScriptKind::String) {
        const std::string text = StatementText(parser, start);
        const bool isFloat = type.kind == ScriptKind::Float;
        ReportHere(parser, isFloat ? "'float' pointer unsupported" : "'int' pointer unsupported",
                   text);
        return false;
    }
    if (Current(parser).kind != ScriptTokenKind::Name) {
        ReportHere(parser, "error in definition...", StatementText(parser, start));
        return false;
    }
    ScriptVariable variable;
    variable.name = Current(parser).text;
    variable.kind = type.kind;
    variable.structIndex = type.structIndex;
    variable.declarationLine = Current(parser).line;
    const std::string text = StatementText(parser, start);
    if (!CheckName(scope, variable.name)) {
        return false;
    }
    parser.position++;

    ArraySize size;
    if (!ParseArraySize(parser, size, type.kind == ScriptKind::Structure, start)) {
        return false;
    }
    if (size.isAuto) {
        if (!IsNext(parser, "=") || Ahead(parser, 1).text != "{") {
            ReportHerePlain(parser, "error defining array, 'auto' needs values...", text);
            return false;
        }
        const size_t values = parser.position;
        parser.position += 2;
        const std::optional<std::vector<int>> items = ParseItems(scope, variable.kind, text);
        if (!items) {
            return false;
        }
        size.count = std::max(1, static_cast<int>(items->size()));
        parser.position = values;
    }
    variable.elementCount = size.count;
    variable.columns = size.columns;
    variable.isArray = size.isArray;
    if (type.kind == ScriptKind::String) { // rows of characters are one text
        variable.elementCount = size.isArray ? size.count * std::max(1, size.columns) : -1;
    } else if (size.isArray && type.kind == ScriptKind::Int) {
        variable.kind = ScriptKind::IntArray;
    } else if (size.isArray && type.kind == ScriptKind::Float) {
        variable.kind = ScriptKind::FloatArray;
    }

    // Before the initial values take as much, and before an int has to hold the number.
    const int64_t elementBytes = type.structIndex >= 0
                                     ? parser.program.structs[type.structIndex].byteSize
                                 : type.kind == ScriptKind::String ? 1
                                                                   : 4;
    if (elementBytes * size.count * std::max(1, size.columns) > maximumDataBytes) {
        ReportHerePlain(parser, "error defining array...", text);
        return false;
    }
    if (Accept(parser, "=")) {
        ParseInitialiser(scope, variable, size.isArray, text);
    }
    if (!Allocate(scope, variable)) {
        ReportHerePlain(parser, "error defining array...", text);
        return false;
    }
    scope.variables.push_back(std::move(variable));
    return true;
}

// Words before a type, like static, const or unsigned, say nothing to us. One that stands alone on
// its line is a mistake.
size_t CountWordsBeforeType(const std::vector<ScriptToken>& tokens, size_t start) {
    for (size_t i = start; tokens[i].kind == ScriptTokenKind::Name; i++) {
        if (i > start && tokens[i].startsLine) {
            return 0;
        }
        if (FindTypeName(tokens[i].text) != nullptr || tokens[i].text == "struct") {
            return i - start;
        }
    }
    return 0;
}

size_t FindType(const ScriptParser& parser) {
    return CountWordsBeforeType(parser.source.tokens, parser.position);
}

bool UsesSizeof(const ScriptParser& parser) {
    size_t i = 0;
    while (Ahead(parser, i).kind != ScriptTokenKind::End && Ahead(parser, i).text != ";" &&
           Ahead(parser, i).text != "sizeof") {
        i++;
    }
    return Ahead(parser, i).text == "sizeof";
}

// Adds a member, and behind a structure the members of that one. Returns what is wrong, or nothing.
std::string_view AddField(ScriptStructDefinition& definition, const ScriptField& field,
                          const std::vector<ScriptStructDefinition>& structs) {
    const int offset = definition.byteSize;
    definition.fields.push_back(field);
    definition.fields.back().offset = offset;
    if (field.structIndex < 0) {
        definition.byteSize += field.kind == ScriptKind::String ? field.count : 4 * field.count;
        return {};
    }
    for (const ScriptField& inner : structs[field.structIndex].fields) {
        if (inner.kind == ScriptKind::String) {
            return "char Strings can not be subclassed...";
        }
        if (inner.kind == ScriptKind::IntArray || inner.kind == ScriptKind::FloatArray) {
            return "arrays can not be subclassed...";
        }
        if (field.name.size() + inner.name.size() >= longestMemberName) {
            return "the name is too long...";
        }
        definition.fields.push_back(inner);
        definition.fields.back().name = field.name + "." + inner.name;
        definition.fields.back().offset += offset;
    }
    definition.byteSize += structs[field.structIndex].byteSize;
    return {};
}

// Words before the type of a member say nothing, as elsewhere. No value: the line has no type that
// a member can have.
std::optional<size_t> FindFieldType(const ScriptParser& parser) {
    for (size_t i = 0;
         Ahead(parser, i).kind == ScriptTokenKind::Name && (i == 0 || !Ahead(parser, i).startsLine);
         i++) {
        const std::string_view word = Ahead(parser, i).text;
        const TypeName* type = FindTypeName(word);
        const bool isType = type != nullptr ? type->kind != ScriptKind::Hash && word != "string"
                                            : FindStruct(parser.program.structs, word) >= 0;
        if (isType) {
            return i;
        }
    }
    return std::nullopt;
}

// One line of a structure: a type and its names. Returns what is wrong, or nothing.
std::string_view ParseFields(ScriptParser& parser, ScriptStructDefinition& definition) {
    const std::vector<ScriptStructDefinition>& structs = parser.program.structs;
    const std::optional<size_t> typePosition = FindFieldType(parser);
    if (!typePosition) {
        const size_t start = parser.position;
        RemarkHere(parser, "this is no member of a known type and is passed over.",
                   StatementText(parser, start));
        do {
            parser.position++;
        } while (!IsAtEnd(parser) && !IsNext(parser, ";") && !IsNext(parser, "}") &&
                 !Current(parser).startsLine);
        Accept(parser, ";");
        return {};
    }
    parser.position += *typePosition;
    const TypeName* type = FindTypeName(Current(parser).text);
    ScriptField field;
    field.structIndex = FindStruct(structs, Current(parser).text);
    field.kind = field.structIndex >= 0 ? ScriptKind::Structure
                 : type != nullptr      ? type->kind
                                        : ScriptKind::None;
    parser.position++;
    do {
        while (IsNext(parser, "*") ||
               (Current(parser).kind == ScriptTokenKind::Name &&
                Ahead(parser, 1).kind == ScriptTokenKind::Name && !Ahead(parser, 1).startsLine)) {
            parser.position++; // the name is the last word
        }
        if (Current(parser).kind != ScriptTokenKind::Name) {
            return "field syntax error...";
        }
        ScriptField added = field;
        added.name = Current(parser).text;
        parser.position++;
        if (IsNext(parser, "[") && field.structIndex >= 0) {
            return "structure arrays not allowed...";
        }
        ArraySize size;
        if (!ParseArraySize(parser, size, false, parser.position) || size.isAuto) {
            return "field syntax error...";
        }
        added.count = size.count * std::max(1, size.columns);
        if (field.kind == ScriptKind::String) {
            if (!size.isArray) {
                return "field syntax error only static chars allowed...";
            }
            added.count = (added.count + 3) / 4 * 4;
        } else if (size.isArray) {
            added.kind =
                field.kind == ScriptKind::Int ? ScriptKind::IntArray : ScriptKind::FloatArray;
        }
        if (const std::string_view problem = AddField(definition, added, structs);
            !problem.empty()) {
            return problem;
        }
        if (definition.fields.size() >= maximumStructFields ||
            definition.byteSize > maximumDataBytes) {
            return "structures are limited to 256 fields and derivates...";
        }
    } while (Accept(parser, ","));
    return Accept(parser, ";") ? "" : "field syntax error...";
}

} // namespace

bool IsDeclaration(const ScriptParser& parser) {
    const size_t type = FindType(parser);
    const std::string_view behind = Ahead(parser, type + 1).text;
    return Ahead(parser, type).text == "struct" ||
           (FindTypeName(Ahead(parser, type).text) != nullptr &&
            (behind == "*" || Ahead(parser, type + 1).kind == ScriptTokenKind::Name));
}

void ParseDeclaration(ScriptParser& parser, std::vector<ScriptStatement>* statements) {
    const size_t start = parser.position;
    const std::string text = StatementText(parser, start);
    if (UsesSizeof(parser)) {
        ReportHerePlain(parser, "you can not use 'sizeof' here...", text);
        SkipStatement(parser);
        return;
    }
    const bool isLocal = statements != nullptr;
    Scope scope = {parser, isLocal ? parser.function->variables : parser.program.globals,
                   isLocal ? parser.function->data : parser.program.data, statements};
    TypeName type = {};
    parser.position += FindType(parser);
    if (Accept(parser, "struct")) {
        type = {Current(parser).text, ScriptKind::Structure,
                FindStruct(parser.program.structs, Current(parser).text)};
        if (type.structIndex < 0) {
            ReportHerePlain(parser, "definition syntax error...", text);
            SkipStatement(parser);
            return;
        }
    } else {
        type = *FindTypeName(Current(parser).text);
    }
    parser.position++;
    do {
        if (!ParseVariable(scope, type, start)) {
            SkipStatement(parser);
            return;
        }
    } while (Accept(parser, ","));
    if (!Accept(parser, ";")) {
        ReportMissingSemicolon(parser, text);
        if (!Current(parser).startsLine) {
            SkipStatement(parser);
        }
    }
}

void ParseStructDefinition(ScriptParser& parser) {
    const size_t start = parser.position;
    ScriptStructDefinition definition;
    if (parser.program.structs.size() >= maximumStructs) {
        StopParsing(parser, "Maximum number of structures.", StatementText(parser, start));
        return;
    }
    parser.position++;
    definition.name = Current(parser).text;
    parser.position += 2; // the name and the brace
    while (!Accept(parser, "}")) {
        const size_t line = parser.position;
        const std::string_view problem =
            IsAtEnd(parser) ? "field syntax error..." : ParseFields(parser, definition);
        if (!problem.empty()) {
            parser.position = std::max(parser.position, line);
            ReportHerePlain(parser, problem, StatementText(parser, IsAtEnd(parser) ? start : line));
            while (!IsAtEnd(parser) && !Accept(parser, "}")) {
                parser.position++;
            }
            return;
        }
    }
    Accept(parser, ";");
    parser.program.structs.push_back(std::move(definition));
}

std::optional<std::vector<ScriptParameter>> ParseParameterList(
    const std::vector<ScriptToken>& tokens, size_t& position,
    const std::vector<ScriptStructDefinition>& structs) {
    std::vector<ScriptParameter> parameters;
    if (tokens[position].text == ")") {
        position++;
        return parameters;
    }
    for (;;) {
        ScriptParameter parameter;
        position += CountWordsBeforeType(tokens, position);
        const bool isStruct = tokens[position].text == "struct";
        position += isStruct ? 1 : 0;
        const TypeName* type = FindTypeName(tokens[position].text);
        if (isStruct) {
            parameter.kind = ScriptKind::Structure;
            parameter.structIndex = FindStruct(structs, tokens[position].text);
        } else if (type != nullptr) {
            parameter.kind = type->kind;
            parameter.structIndex = type->structIndex;
        }
        const bool isKnown = isStruct ? parameter.structIndex >= 0
                                      : type != nullptr && type->kind != ScriptKind::Hash;
        if (!isKnown) {
            return std::nullopt;
        }
        if (parameter.structIndex >= 0) {
            parameter.byteSize = structs[parameter.structIndex].byteSize;
        }
        position++;
        // The name is the last word: "vector *v", "int const n".
        while (tokens[position].text == "*" ||
               (tokens[position].kind == ScriptTokenKind::Name &&
                tokens[position + 1].kind == ScriptTokenKind::Name)) {
            position++;
        }
        if (tokens[position].kind != ScriptTokenKind::Name) {
            return std::nullopt;
        }
        parameter.name = tokens[position].text;
        position++;
        if (tokens[position].text == "[") { // there are no arrays: nobody can use such a name
            while (tokens[position].kind != ScriptTokenKind::End && tokens[position].text != ")" &&
                   tokens[position].text != ",") {
                parameter.name += tokens[position++].text;
            }
        }
        parameters.push_back(std::move(parameter));
        const std::string_view behind = tokens[position].text;
        if (behind != ")" && behind != ",") {
            return std::nullopt;
        }
        position++;
        if (behind == ")") {
            return parameters;
        }
    }
}
