#include "engine/shader/shader_translation.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "engine/shader/built_in_functions.h"
#include "engine/shader/operands.h"
#include "platform/basics/text_numbers.h"

namespace {

// Macros can call each other and themselves.
constexpr int maxMacroDepth = 32;
constexpr size_t maxProgramLines = 50000;

constexpr std::string_view componentLetters = "xyzw";

// A variable that the code makes by assigning to it.
struct Variable {
    Operand operand;
    const Statement* first = nullptr; // that assigns to it; null: none so far
    bool isParameter = false;
    bool isRead = false;
};

struct Scope {
    std::map<std::string_view, Variable> variables;
    Scope* outer = nullptr; // of a macro: where it is called
};

enum class RegisterUse : uint8_t { Free, Named, Temporary };

// One stage of a pass, with its functions.
struct StageTranslation {
    EffectCompilerState& state;
    const EffectPass& pass;
    const StageSource& source;
    StageProgram& program;
    ShaderNames names;
    ShaderNames functionNames;
    std::map<const FunctionSource*, bool> functions; // begun, and true when done
};

// The program itself or one of its functions.
struct Translation {
    StageTranslation& stage;
    const FunctionSource* function; // null: the program
    const ShaderNames& names;
    ShaderCode& code; // where lines go
    Scope* scope = nullptr;
    std::vector<RegisterUse> registers = {};
    const Statement* statement = nullptr;
    std::vector<std::string> loopCounters = {}; // of the open loops; empty: it has none
    int macroDepth = 0;
    std::optional<Operand> macroResult = std::nullopt;
};

// ---- Errors and lines ----

// Notes the first error. The translation goes on with whatever is there, and its text isn't used.
void Fail(Translation& t, EffectErrorKind kind, std::string_view detail = {}) {
    if (!t.stage.state.error) {
        t.stage.state.error = {kind, t.statement->line, WithoutBlanks(t.statement->text),
                               WithoutBlanks(detail)};
    }
}

void AddLine(Translation& t, std::string text) {
    if (t.code.lines.size() >= maxProgramLines) {
        Fail(t, EffectErrorKind::Syntax);
        return;
    }
    t.code.lines.push_back({std::move(text), t.statement->line});
}

// ---- Registers ----

constexpr const char* vectorRegister = "float4";
constexpr const char* numberRegister = "float";
constexpr const char* matrixRegister = "float4x4";

void UseRegister(Translation& t, size_t number, const char* type, RegisterUse use) {
    t.registers.resize(std::max(t.registers.size(), number + 1));
    t.code.registers.resize(t.registers.size());
    t.registers[number] = use;
    t.code.registers[number] = type;
}

Operand TakeRegister(Translation& t, const char* type, RegisterUse use) {
    size_t number = 0;
    const auto isFree = [&](size_t n) {
        return t.registers[n] == RegisterUse::Free &&
               (!t.code.registers[n] || t.code.registers[n] == type);
    };
    while (number < t.registers.size() && !isFree(number)) {
        number++;
    }
    UseRegister(t, number, type, use);
    Operand operand{"r" + std::to_string(number)};
    if (type == numberRegister) {
        operand = NumberOperand(operand.name);
    } else if (type == matrixRegister) {
        operand.form = OperandForm::Matrix;
    }
    return operand;
}

Operand TakeTemporary(Translation& t, int width = 4) {
    const Operand operand = TakeRegister(t, vectorRegister, RegisterUse::Temporary);
    return SizedOperand(operand, width);
}

// At the end of a statement, unless it belongs to a macro that another one uses.
void ReleaseTemporaries(Translation& t) {
    if (t.macroDepth == 0) {
        std::ranges::replace(t.registers, RegisterUse::Temporary, RegisterUse::Free);
    }
}

// The number of a register that the code names itself, "r0" to "r31"; -1: the name is none.
int RegisterNumber(std::string_view name) {
    const std::string_view digits = name.substr(std::min<size_t>(name.size(), 1));
    const bool isRegister = name.starts_with('r') && !digits.empty() && digits.size() <= 2 &&
                            digits.find_first_not_of("0123456789") == digits.npos;
    const int number = isRegister ? ParseInt(digits) : -1;
    return number < 32 ? number : -1;
}

// ---- Variables ----

Variable* FindVariable(Translation& t, std::string_view name) {
    for (Scope* scope = t.scope; scope; scope = scope->outer) {
        const auto found = scope->variables.find(name);
        if (found != scope->variables.end()) {
            return &found->second;
        }
    }
    return nullptr;
}

// How code uses a name.
struct NameUse {
    std::string_view name;
    const Expression* value = nullptr; // first one that is assigned to all of it
    bool isAssigned = false;
    bool hasSelector = false;
};

struct NameUses {
    std::vector<NameUse> list; // in the order of the code
    std::map<std::string_view, size_t> indices;
};

NameUse& UseOf(NameUses& uses, std::string_view name) {
    const auto [found, isNew] = uses.indices.try_emplace(name, uses.list.size());
    if (isNew) {
        uses.list.push_back({name});
    }
    return uses.list[found->second];
}

void CollectNames(const Expression& expression, NameUses& uses) {
    if (expression.kind == ExpressionKind::Name) {
        UseOf(uses, expression.name).hasSelector |= !expression.selector.empty();
    }
    for (const Expression& part : expression.parts) {
        CollectNames(part, uses);
    }
}

void CollectNames(const std::vector<Statement>& statements, NameUses& uses) {
    for (const Statement& statement : statements) {
        CollectNames(statement.value, uses);
        if (statement.kind == StatementKind::Assign) {
            CollectNames(statement.target, uses);
            NameUse& use = UseOf(uses, statement.target.name);
            use.isAssigned = true;
            if (!use.value && statement.target.selector.empty()) {
                use.value = &statement.value;
            }
        }
        CollectNames(statement.body, uses);
        CollectNames(statement.otherwise, uses);
    }
}

// A variable that first gets a number, and of which no components are taken, is a number itself.
const char* RegisterTypeFor(const Translation& t, const NameUse& use) {
    const Expression* value = use.value;
    if (!value || use.hasSelector) {
        return vectorRegister;
    }
    if (value->kind == ExpressionKind::Call) {
        const bool isMatrix =
            value->name == "mat4" || value->name == "matrix" || value->name == "matrix4";
        return isMatrix ? matrixRegister : value->name == "float" ? numberRegister : vectorRegister;
    }
    if (value->kind == ExpressionKind::Negative) {
        value = &value->parts[0];
    }
    const auto isNumber = [&](const FunctionParameter& parameter) {
        return parameter.name == value->name && parameter.width == 1;
    };
    return value->kind == ExpressionKind::Number ||
                   (t.function && std::ranges::any_of(t.function->parameters, isNumber))
               ? numberRegister
               : vectorRegister;
}

// Gives the variables of the code their registers, past those that the code names itself.
void DeclareVariables(Translation& t, const NameUses& uses, RegisterUse registerUse) {
    for (const NameUse& use : uses.list) {
        if (const int number = RegisterNumber(use.name); number >= 0) {
            UseRegister(t, number, vectorRegister, RegisterUse::Named);
        }
    }
    for (const NameUse& use : uses.list) {
        if (use.isAssigned && RegisterNumber(use.name) < 0 && !t.names.contains(use.name) &&
            !FindVariable(t, use.name)) {
            t.scope->variables[use.name].operand =
                TakeRegister(t, RegisterTypeFor(t, use), registerUse);
        }
    }
}

// ---- Operands ----

bool IsPlain(const Expression& expression) {
    return expression.kind == ExpressionKind::Number || expression.kind == ExpressionKind::Name ||
           expression.kind == ExpressionKind::Index ||
           (expression.kind == ExpressionKind::Negative && IsPlain(expression.parts[0]));
}

Operand ValueOf(Translation& t, const Expression& expression, int width = 4);

Operand SelectedBy(Translation& t, const Operand& operand, std::string_view letters) {
    if (letters.empty()) {
        return operand;
    }
    const std::string selector = NormalSelector(letters);
    const size_t width = OperandWidth(operand);
    const bool fits = std::ranges::all_of(
        selector, [&](char letter) { return width == 1 || componentLetters.find(letter) < width; });
    if (selector.empty() || !fits || operand.form == OperandForm::Matrix) {
        Fail(t, EffectErrorKind::Modifiers);
        return operand;
    }
    return SelectComponents(operand, selector);
}

void MarkConstant(Translation& t, const std::string& name) {
    const auto isCommon = [&](const EffectConstant& constant) { return constant.name == name; };
    std::vector<std::string>& used = t.stage.program.usedConstants;
    if (std::ranges::any_of(CommonConstants(), isCommon) &&
        std::ranges::find(used, name) == used.end()) {
        used.push_back(name);
    }
}

// What a name stands for when it is read; no value: nothing.
std::optional<Operand> FindNamed(Translation& t, std::string_view name) {
    if (Variable* variable = FindVariable(t, name)) {
        variable->isRead = true;
        return variable->operand;
    }
    if (const int number = RegisterNumber(name); number >= 0) {
        UseRegister(t, number, vectorRegister, RegisterUse::Named);
        return Operand{std::string(name)};
    }
    const auto found = t.names.find(name);
    if (found == t.names.end() || found->second.operand.name.empty()) {
        return std::nullopt;
    }
    t.stage.program.functionsReadInputs |= found->second.isCopy;
    MarkConstant(t, found->second.operand.name);
    return found->second.operand;
}

// An element of an array, or a row of a matrix.
Operand ElementOf(Translation& t, const Expression& expression) {
    const auto found = t.names.find(expression.name);
    if (found == t.names.end() || found->second.operand.name.empty()) {
        Fail(t, EffectErrorKind::UndefinedVariable, expression.name);
        return {};
    }
    const ShaderName& array = found->second;
    Operand element = array.operand;
    const Expression& index = expression.parts[0];
    if (index.kind == ExpressionKind::Number) {
        element.name += "[" + std::to_string(ParseInt(index.name)) + "]";
    } else {
        const Operand value = SizedOperand(ValueOf(t, index, 1), 1);
        element.name += "[int(" + OperandText(value) + ")]";
    }
    if (array.arrayLength == 0) {
        if (element.form != OperandForm::Matrix) {
            Fail(t, EffectErrorKind::Modifiers);
        }
        element.form = OperandForm::Vector;
    }
    return SelectedBy(t, element, expression.selector);
}

std::string NumberText(std::string_view number) {
    std::string text(number.substr(0, number.find('f')));
    if (text.find('.') == text.npos) {
        text += ".0";
    } else if (text.back() == '.') {
        text += "0";
    }
    return text + "f";
}

Operand PlainOperand(Translation& t, const Expression& expression) {
    switch (expression.kind) {
        case ExpressionKind::Number: {
            Operand literal = NumberOperand(NumberText(expression.name));
            literal.isLiteral = true;
            return literal;
        }
        case ExpressionKind::Index:
            return ElementOf(t, expression);
        case ExpressionKind::Negative: {
            Operand operand = PlainOperand(t, expression.parts[0]);
            operand.negative = !operand.negative;
            return operand;
        }
        default:
            break;
    }
    const Variable* variable = FindVariable(t, expression.name);
    if (variable && !variable->first && !variable->isParameter) {
        Fail(t, EffectErrorKind::NothingAssigned, expression.name);
    }
    const std::optional<Operand> operand = FindNamed(t, expression.name);
    if (!operand) {
        Fail(t, EffectErrorKind::UndefinedVariable, expression.text);
        return {};
    }
    return SelectedBy(t, *operand, expression.selector);
}

// ---- Writing ----

bool IsWhole(const Operand& destination) {
    return destination.selector.empty() && destination.components > 1;
}

// Writes a value of this many components and returns what was written: of a destination without
// selector only the named components, or as many as the value has.
Operand Write(Translation& t, const Operand& destination, std::string text, int width,
              std::string_view written = {}) {
    Operand target = destination;
    if (IsWhole(destination)) {
        if (static_cast<int>(written.size()) == width) {
            target = SelectComponents(destination, written);
        } else if (width > 1) {
            target = SizedOperand(destination, std::min(width, destination.components));
        }
    }
    const int targetWidth = OperandWidth(target);
    if (width == 1 && targetWidth > 1) {
        const Operand first = SelectComponents(target, "x");
        AddLine(t, OperandText(first) + " = " + text + ";");
        text = OperandText(SizedOperand(first, targetWidth));
    } else if (width > targetWidth) {
        text = "(" + text + ").";
        text += componentLetters.substr(0, targetWidth);
    } else if (width < targetWidth) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    AddLine(t, OperandText(target) + " = " + text + ";");
    return target;
}

// A value that is there already. More components than the destination has are a mistake.
Operand Move(Translation& t, const Operand& destination, const Operand& value) {
    const int width = OperandWidth(value);
    const bool isDepth = destination.name == "o.Depth";
    if (destination.form == OperandForm::Matrix || value.form == OperandForm::Matrix ||
        (width > OperandWidth(destination) && !isDepth)) {
        Fail(t, EffectErrorKind::Modifiers);
        return destination;
    }
    const int written = width == 1 || isDepth ? OperandWidth(destination) : width;
    return Write(t, destination, OperandText(SizedOperand(value, written)), written);
}

Operand Translate(Translation& t, const Expression& expression, const Operand& destination);

Operand ValueOf(Translation& t, const Expression& expression, int width) {
    return IsPlain(expression) ? PlainOperand(t, expression)
                               : Translate(t, expression, TakeTemporary(t, width));
}

// ---- Operators ----

// Numbers stay as they are: they go with vectors of any size.
std::string TermText(const Operand& operand, int width) {
    return OperandText(operand.form == OperandForm::Number ? operand
                                                           : SizedOperand(operand, width));
}

bool IsComponent(const Operand& operand) {
    return operand.form == OperandForm::Vector && OperandWidth(operand) == 1;
}

// Components that an operation on both gives, cut to what the destination takes.
int CommonWidth(int left, int right, const Operand& destination) {
    const int width = left == 1 || right == 1 ? std::max(left, right) : std::min(left, right);
    return IsWhole(destination) ? width : std::min(width, OperandWidth(destination));
}

// Terms must agree in size. The 1 of 1-x goes with all, and so does a first number when the next
// term is worked out.
Operand TranslateSum(Translation& t, const Expression& sum, const Operand& destination) {
    std::string text;
    std::vector<Operand> terms;
    int width = 0;
    for (const Expression& part : sum.parts) {
        terms.push_back(ValueOf(t, part, OperandWidth(destination)));
        const int termWidth = OperandWidth(terms.back());
        const bool isComplement = terms.size() == 2 && sum.parts[0].name == "1" && part.subtracted;
        if (width != 0 && width != termWidth && !isComplement && !(width == 1 && !IsPlain(part))) {
            Fail(t, EffectErrorKind::Modifiers);
        }
        width = std::max(width, termWidth);
    }
    width = CommonWidth(width, 1, destination);
    for (size_t i = 0; i < terms.size(); i++) {
        text += i == 0 ? "" : sum.parts[i].subtracted ? " - " : " + ";
        text += TermText(terms[i], width);
    }
    return Write(t, destination, text, width, std::ranges::any_of(terms, IsComponent) ? "x" : "");
}

bool IsWriteMask(std::string_view selector) {
    for (size_t i = 0; i < selector.size(); i++) {
        if (selector.find(selector[i], i + 1) != selector.npos) {
            return false;
        }
    }
    return true;
}

// What a product writes of a destination without selector: s.x * v.zw goes to its zw, 2.0 * s.x to
// its x.
std::string_view ProductMask(const Operand& left, const Operand& right) {
    if (left.isLiteral || right.isLiteral) {
        return "x";
    }
    if (IsComponent(left) == IsComponent(right)) {
        return {};
    }
    const std::string_view mask = (IsComponent(left) ? right : left).selector;
    return mask.size() < 4 && IsWriteMask(mask) ? mask : "";
}

Operand TranslateProduct(Translation& t, const Expression& product, const Operand& destination) {
    const Operand left = ValueOf(t, product.parts[0], OperandWidth(destination));
    const Operand right = ValueOf(t, product.parts[1], OperandWidth(destination));
    const int leftWidth = OperandWidth(left);
    const int rightWidth = OperandWidth(right);
    const int wider = std::max(leftWidth, rightWidth);
    if (leftWidth != rightWidth &&
        (std::min(leftWidth, rightWidth) > 1 ||
         (!IsWhole(destination) && wider != OperandWidth(destination)))) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    const int width = CommonWidth(leftWidth, rightWidth, destination);
    return Write(t, destination, TermText(left, width) + " * " + TermText(right, width), width,
                 ProductMask(left, right));
}

Operand TranslateQuotient(Translation& t, const Expression& quotient, const Operand& destination) {
    const Operand left = ValueOf(t, quotient.parts[0], OperandWidth(destination));
    const Operand right = ValueOf(t, quotient.parts[1], OperandWidth(destination));
    const int width = IsWhole(destination) && IsComponent(left)
                          ? 1
                          : CommonWidth(OperandWidth(left), OperandWidth(right), destination);
    const std::string divisor =
        TermText(SizedOperand(right, std::min(width, OperandWidth(right))), width);
    return Write(t, destination, TermText(left, width) + " / " + divisor, width,
                 IsComponent(left) ? "x" : "");
}

// A vector through a matrix: all of it, by the rotation alone, or as a texture coordinate.
Operand TranslateTransform(Translation& t, const Expression& transform,
                           const Operand& destination) {
    const Operand vector = ValueOf(t, transform.parts[0]);
    const Operand matrix = PlainOperand(t, transform.parts[1]);
    if (matrix.form != OperandForm::Matrix || vector.form == OperandForm::Matrix) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    const int width = OperandWidth(vector);
    const auto through = [&](const std::string& text) {
        return "mul(" + text + "," + OperandText(matrix) + ")";
    };
    if (transform.kind == ExpressionKind::Transform3) {
        const std::string rotated = OperandText(SizedOperand(vector, 3));
        return Write(t, destination,
                     "float4( " + through("float4( " + rotated + " , 0.0f)") + ".xyz , 0.0f )", 4);
    }
    if (transform.kind == ExpressionKind::Transform2) {
        const std::string moved = OperandText(SizedOperand(vector, 2));
        return Write(
            t, destination,
            "float4( " + through("float4( " + moved + " , 0.0f, 0.0f)") + ".xy , 0.0f, 0.0f )", 4);
    }
    std::string text = OperandText(width == 1 ? SizedOperand(vector, 4) : vector);
    if (width == 2 || width == 3) {
        text = "float4( " + text + (width == 2 ? " , 0.0f, 0.0f)" : " , 0.0f)");
    }
    return Write(t, destination, through(text), 4);
}

// ---- Functions of the language ----

// Those that have signs: u | v and u ^ v.
constexpr BuiltInFunction dotProduct{"|", 2, 1, "", "dot( %0 , %1 )"};
constexpr BuiltInFunction crossProduct{"^", 2, 4, "", "float4( cross( $0.xyz , $1.xyz ) , 0.0f )"};

struct BuiltInCall {
    const BuiltInFunction& function;
    const Expression& call;
    const Operand& destination;
    std::string variant;                 // letters that stand for @
    std::vector<Operand> arguments = {}; // empty ones: textures
    int width = 1;                       // of arguments that the text names without a selector
    std::map<char, Operand> temporaries = {};
};

// The argument that numbers a texture; -1: the function reads none.
int TextureArgument(const BuiltInFunction& function) {
    const size_t found = function.text.find("$s");
    return found == function.text.npos ? -1 : function.text[found + 2] - '0';
}

std::string TextureText(Translation& t, const BuiltInCall& call, const std::string& place) {
    const Expression& number = call.call.parts[TextureArgument(call.function)];
    const int index = ParseInt(number.name, -1);
    if (number.kind != ExpressionKind::Number || index < 0 || index >= renderStateTextures) {
        Fail(t, EffectErrorKind::Syntax);
        return {};
    }
    const RenderStateBlock& states = t.stage.pass.renderStates;
    const bool vertex = call.function.texture == TextureReading::VertexLevel0;
    const std::string& texture = (vertex ? states.vertexTextures : states.textures)[index];
    if (texture.empty()) {
        Fail(t, EffectErrorKind::Parameters,
             std::string("unknown : \"") + (vertex ? "TextureVS[" : "Texture[") +
                 std::to_string(index) + "]\"");
    }
    // Loops run differently for neighbouring pixels, so that their mip level can't be told there.
    const bool firstLevel = call.function.texture != TextureReading::Pixel ||
                            !t.loopCounters.empty() || states.slots[slotMip0 + index] == statePoint;
    const std::string sampler = vertex ? "smpvs" : "smp";
    return texture + (firstLevel ? ".SampleLevel(" : ".Sample(") + sampler + ", " + place +
           (firstLevel ? ",0)" : ")");
}

// The operand that a placeholder stands for; its mark is what follows the '$' or '%'.
Operand PlaceholderOperand(Translation& t, BuiltInCall& call, char mark) {
    if (mark >= '0' && mark <= '9') {
        return call.arguments[mark - '0'];
    }
    if (mark == 'd') {
        return call.destination;
    }
    const auto [found, isNew] = call.temporaries.try_emplace(mark);
    if (isNew) {
        found->second = TakeTemporary(t);
    }
    return found->second;
}

// Takes ".xyz" or ".@" off the front of the text.
std::string TakeSelector(std::string_view& text, const std::string& variant) {
    if (text.starts_with(".@")) {
        text.remove_prefix(2);
        return variant;
    }
    size_t length = 1;
    while (text.starts_with('.') && length < text.size() &&
           componentLetters.find(text[length]) != componentLetters.npos) {
        length++;
    }
    const std::string letters(text.substr(std::min<size_t>(1, text.size()), length - 1));
    text.remove_prefix(letters.empty() ? 0 : length);
    return letters;
}

std::string FillIn(Translation& t, BuiltInCall& call, std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const size_t plain = std::min(text.find_first_of("$%"), text.size());
        result += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty()) {
            break;
        }
        if (text.starts_with("$s")) {
            const size_t end = text.find('}');
            result += TextureText(t, call, FillIn(t, call, text.substr(4, end - 4)));
            text.remove_prefix(end + 1);
            const std::string channel = TakeSelector(text, call.variant);
            result += channel.empty() ? "" : "." + channel;
            continue;
        }
        Operand operand;
        const char mark = text[1];
        if (mark == '[') {
            const size_t end = text.find(']');
            const std::string_view name = text.substr(2, end - 2);
            if (const std::optional<Operand> named = FindNamed(t, name)) {
                operand = *named;
            } else {
                Fail(t, EffectErrorKind::UndefinedVariable, name);
            }
            text.remove_prefix(end + 1);
        } else {
            operand = PlaceholderOperand(t, call, mark);
            text.remove_prefix(2);
        }
        const std::string selector = TakeSelector(text, call.variant);
        const bool isSized =
            selector.empty() && mark >= '0' && mark <= '9' && operand.form != OperandForm::Matrix;
        result += OperandText(isSized ? SizedOperand(operand, call.width)
                                      : SelectedBy(t, operand, selector));
    }
    return result;
}

// Components of the arguments that the text names without a selector: those of the narrowest that
// has several.
int WidthOfArguments(const BuiltInCall& call) {
    int width = 1;
    const std::string_view text = call.function.text;
    for (size_t i = 0; i + 1 < text.size(); i++) {
        const char mark = text[i + 1];
        const bool isArgument = (text[i] == '$' || text[i] == '%') &&
                                (mark == 'd' || (mark >= '0' && mark <= '9')) &&
                                text.substr(i + 2, 1) != ".";
        if (!isArgument) {
            continue;
        }
        const Operand& argument = mark == 'd' ? call.destination : call.arguments[mark - '0'];
        int own = argument.form == OperandForm::Matrix ? 1 : OperandWidth(argument);
        if (text[i] == '%' && argument.selector.empty()) {
            own = std::min(own, 3);
        }
        width = width == 1 || own == 1 ? std::max(width, own) : std::min(width, own);
    }
    return width;
}

void FailArguments(Translation& t, const BuiltInFunction& function, const Expression& call) {
    const size_t wanted = function.arguments;
    if (function.check == ArgumentCheck::Parameters) {
        Fail(t, EffectErrorKind::Parameters);
    } else if (call.parts.size() < wanted) {
        Fail(t, EffectErrorKind::Syntax);
    } else { // all that stands behind the last comma that counts
        const char* start = call.parts[std::max<size_t>(wanted, 1) - 1].text.data();
        const std::string_view last = call.parts.back().text;
        Fail(t, EffectErrorKind::UndefinedParameters,
             {start, static_cast<size_t>(last.data() + last.size() - start)});
    }
}

std::string VariantOf(const Expression& call) {
    return call.name == "gatherRed"     ? "x"
           : call.name == "gatherGreen" ? "y"
           : call.name == "gatherBlue"  ? "z"
                                        : NormalSelector(call.variant);
}

Operand TranslateBuiltIn(Translation& t, const BuiltInFunction& function, const Expression& call,
                         const Operand& destination) {
    const bool isOfStage = function.texture == TextureReading::None ||
                           (function.texture == TextureReading::VertexLevel0) ==
                               (t.stage.source.stage == EffectStage::Vertex);
    if (!isOfStage) {
        Fail(t, EffectErrorKind::UndefinedFunction, call.text);
        return destination;
    }
    if (call.parts.size() != static_cast<size_t>(function.arguments)) {
        FailArguments(t, function, call);
        return destination;
    }
    BuiltInCall filling{function, call, destination, VariantOf(call)};
    if (!call.variant.empty() && filling.variant.empty()) {
        Fail(t, EffectErrorKind::Modifiers);
        return destination;
    }
    const int texture = TextureArgument(function);
    for (int i = 0; i < function.arguments; i++) {
        const int width = function.width == 0 ? OperandWidth(destination) : 4;
        filling.arguments.push_back(i == texture ? Operand() : ValueOf(t, call.parts[i], width));
    }
    filling.width = function.width == 0 && !filling.variant.empty()
                        ? static_cast<int>(filling.variant.size())
                        : WidthOfArguments(filling);
    if (function.width == 0 && filling.width > 1) {
        filling.width = CommonWidth(filling.width, 1, destination);
    }
    t.stage.program.fsr = function.name == "fsrEASU"   ? FsrFunctions::Easu
                          : function.name == "fsrRCAS" ? FsrFunctions::Rcas
                                                       : t.stage.program.fsr;

    std::string_view text = function.text;
    for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
        AddLine(t, FillIn(t, filling, text.substr(0, end)));
    }
    if (text.empty()) {
        return destination;
    }
    const std::string value = FillIn(t, filling, text);
    return Write(t, destination, value, function.width == 0 ? filling.width : function.width,
                 function.written == "@" ? filling.variant : function.written);
}

// ---- Other calls ----

// "vec3(a,b,c)": a component may come from a variable, of which it takes the first.
Operand TranslateConstructor(Translation& t, const Expression& call, int width,
                             const Operand& destination) {
    if (call.parts.size() != static_cast<size_t>(width)) {
        Fail(t, EffectErrorKind::Syntax);
        return destination;
    }
    std::string text;
    for (const Expression& part : call.parts) {
        const Operand component = ValueOf(t, part, 1);
        if (component.selector.size() > 1 || component.form == OperandForm::Matrix) {
            Fail(t, EffectErrorKind::Modifiers);
        }
        text += (text.empty() ? " " : ", ") + OperandText(SizedOperand(component, 1));
    }
    return Write(t, destination,
                 width == 1 ? text.substr(1) : VectorType(width) + "(" + text + " )", width);
}

Operand TranslateMatrix(Translation& t, const Expression& call, const Operand& destination) {
    constexpr size_t elements = 16;
    if (destination.form != OperandForm::Matrix || call.parts.size() > elements) {
        Fail(t, EffectErrorKind::Modifiers);
        return destination;
    }
    std::string text = destination.name + " = float4x4(";
    for (size_t i = 0; i < elements; i++) {
        text += i == 0 ? " " : ", ";
        text += i < call.parts.size() ? OperandText(SizedOperand(ValueOf(t, call.parts[i], 1), 1))
                                      : "0.0f";
    }
    AddLine(t, text + " );");
    return destination;
}

// "iter(1)": the counter of the second loop around.
Operand TranslateLoopCounter(Translation& t, const Expression& call, const Operand& destination) {
    const size_t loop = call.parts.size() == 1 && call.parts[0].kind == ExpressionKind::Number
                            ? ParseInt(call.parts[0].name)
                            : t.loopCounters.size();
    if (loop >= t.loopCounters.size() || t.loopCounters[loop].empty()) {
        Fail(t, EffectErrorKind::Syntax);
        return destination;
    }
    return Write(t, destination, "float(" + t.loopCounters[loop] + ")", 1, "x");
}

void TranslateFunction(StageTranslation& stage, const FunctionSource& function);

Operand TranslateFunctionCall(Translation& t, const FunctionSource& function,
                              const Expression& call, const Operand& destination) {
    TranslateFunction(t.stage, function);
    if (!t.stage.functions[&function]) { // it calls itself
        Fail(t, EffectErrorKind::UndefinedFunction, call.text);
        return destination;
    }
    std::string text;
    for (size_t i = 0; i < function.parameters.size(); i++) {
        const FunctionParameter& parameter = function.parameters[i];
        const auto quoted = [](std::string_view name) { return "\"" + std::string(name) + "\""; };
        if (i >= call.parts.size()) {
            Fail(t, EffectErrorKind::Parameters, "forgetten : " + quoted(parameter.name));
            return destination;
        }
        const Expression& argument = call.parts[i];
        if (argument.kind == ExpressionKind::Name && !FindNamed(t, argument.name)) {
            Fail(t, EffectErrorKind::Parameters, "unknown : " + quoted(argument.text));
            return destination;
        }
        Operand value = ValueOf(t, argument, parameter.width);
        if (parameter.changes && (value.negative || value.form == OperandForm::Number)) {
            value = Move(t, TakeTemporary(t, parameter.width), value);
        }
        const int width = OperandWidth(value);
        if (value.form == OperandForm::Matrix || (width > 1 && width < parameter.width)) {
            Fail(t, EffectErrorKind::Modifiers);
        }
        text += (i == 0 ? "" : ",") + OperandText(SizedOperand(value, parameter.width));
    }
    return Write(t, destination, std::string(function.name) + "(" + text + ")", function.width,
                 "x");
}

void TranslateStatements(Translation& t, const std::vector<Statement>& statements);

// The macro's statements take the place of the call. Its parameters are its own; other names are
// those of the caller, if it has them.
Operand TranslateMacroCall(Translation& t, const FunctionSource& macro, const Expression& call,
                           const Operand& destination) {
    if (t.macroDepth >= maxMacroDepth || call.parts.size() < macro.parameters.size()) {
        Fail(t,
             t.macroDepth >= maxMacroDepth ? EffectErrorKind::Syntax : EffectErrorKind::Parameters);
        return destination;
    }
    NameUses uses;
    CollectNames(macro.body, uses);
    Scope scope;
    for (size_t i = 0; i < macro.parameters.size(); i++) {
        const std::string_view name = macro.parameters[i].name;
        Operand value = ValueOf(t, call.parts[i]);
        if (UseOf(uses, name).isAssigned) {
            value = Move(t, TakeTemporary(t), value);
        }
        scope.variables[name] = {value, nullptr, true};
    }
    scope.outer = std::exchange(t.scope, &scope);
    DeclareVariables(t, uses, RegisterUse::Temporary);

    const Statement* caller = t.statement;
    const std::optional<Operand> outerResult = std::exchange(t.macroResult, std::nullopt);
    t.macroDepth++;
    TranslateStatements(t, macro.body);
    t.macroDepth--;
    t.statement = caller;
    t.scope = scope.outer;
    const std::optional<Operand> result = std::exchange(t.macroResult, outerResult);
    if (!result) {
        Fail(t, EffectErrorKind::Syntax);
        return destination;
    }
    return Move(t, destination, *result);
}

const FunctionSource* FindFunction(const Translation& t, std::string_view name) {
    const StageSource& source = t.stage.source;
    for (const auto* functions : {&source.functions, &source.earlierFunctions}) {
        const auto found = std::ranges::find(*functions, name, &FunctionSource::name);
        if (found != functions->end()) {
            return *found;
        }
    }
    return nullptr;
}

Operand TranslateCall(Translation& t, const Expression& call, const Operand& destination) {
    const std::string_view name = call.name;
    const auto macro = std::ranges::find(*t.stage.source.macros, name, &FunctionSource::name);
    if (macro != t.stage.source.macros->end()) {
        return TranslateMacroCall(t, *macro, call, destination);
    }
    if (const FunctionSource* function = FindFunction(t, name)) {
        return TranslateFunctionCall(t, *function, call, destination);
    }
    if (name == "float") {
        return TranslateConstructor(t, call, 1, destination);
    }
    if ((name.starts_with("vec") && name.size() == 4) ||
        (name.starts_with("vector") && name.size() == 7)) {
        const int width = name.back() - '0';
        if (width >= 2 && width <= 4) {
            return TranslateConstructor(t, call, width, destination);
        }
    }
    if (name == "mat4" || name == "matrix" || name == "matrix4") {
        return TranslateMatrix(t, call, destination);
    }
    if (name == "iter") {
        return TranslateLoopCounter(t, call, destination);
    }
    if (const BuiltInFunction* function = FindBuiltInFunction(name, !call.variant.empty())) {
        return TranslateBuiltIn(t, *function, call, destination);
    }
    Fail(t, EffectErrorKind::UndefinedFunction, call.text);
    return destination;
}

Operand Translate(Translation& t, const Expression& expression, const Operand& destination) {
    if (t.stage.state.error) { // what follows is not used
        return destination;
    }
    switch (expression.kind) {
        case ExpressionKind::Number:
        case ExpressionKind::Name:
        case ExpressionKind::Index:
            return Move(t, destination, PlainOperand(t, expression));
        case ExpressionKind::Negative: {
            Operand value = ValueOf(t, expression.parts[0], OperandWidth(destination));
            value.negative = !value.negative;
            return Move(t, destination, value);
        }
        case ExpressionKind::Group:
            return Move(t, destination,
                        SelectedBy(t, ValueOf(t, expression.parts[0]), expression.selector));
        case ExpressionKind::Call:
            return TranslateCall(t, expression, destination);
        case ExpressionKind::Sum:
            return TranslateSum(t, expression, destination);
        case ExpressionKind::Product:
            return TranslateProduct(t, expression, destination);
        case ExpressionKind::Quotient:
            return TranslateQuotient(t, expression, destination);
        case ExpressionKind::Dot:
            return TranslateBuiltIn(t, dotProduct, expression, destination);
        case ExpressionKind::Cross:
            return TranslateBuiltIn(t, crossProduct, expression, destination);
        case ExpressionKind::Transform4:
        case ExpressionKind::Transform3:
        case ExpressionKind::Transform2:
            return TranslateTransform(t, expression, destination);
        case ExpressionKind::Compare:
        case ExpressionKind::And:
        case ExpressionKind::Or:
            Fail(t, EffectErrorKind::Condition);
            break;
    }
    return destination;
}

// ---- Statements ----

std::string ConditionText(Translation& t, const Expression& condition) {
    const bool isComparison = condition.kind == ExpressionKind::Compare;
    std::string texts[2];
    for (int i = 0; i < 2; i++) {
        if (!isComparison) {
            texts[i] = "(" + ConditionText(t, condition.parts[i]) + ")";
            continue;
        }
        const Operand value = ValueOf(t, condition.parts[i], 1);
        if (value.selector.size() > 1 || value.form == OperandForm::Matrix) {
            Fail(t, EffectErrorKind::Condition);
        }
        texts[i] = OperandText(SizedOperand(value, 1));
    }
    const std::string_view sign = isComparison                            ? condition.name
                                  : condition.kind == ExpressionKind::And ? "&&"
                                                                          : "||";
    return texts[0] + std::string(sign) + texts[1];
}

void TranslateAssignment(Translation& t, const Statement& statement) {
    const Expression& target = statement.target;
    Variable* variable = FindVariable(t, target.name);
    Operand destination;
    if (target.kind == ExpressionKind::Index) {
        destination = ElementOf(t, target);
    } else {
        const bool isRead = variable && variable->isRead;
        const std::optional<Operand> named = FindNamed(t, target.name);
        if (!named) {
            Fail(t, EffectErrorKind::UndefinedVariable, target.text);
            return;
        }
        if (variable) {
            variable->isRead = isRead;
        }
        destination = SelectedBy(t, *named, target.selector);
    }
    if (!IsWriteMask(destination.selector)) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    Translate(t, statement.value, destination);
    if (variable && !variable->first) {
        variable->first = &statement;
    }
}

void TranslateBlock(Translation& t, const std::vector<Statement>& statements) {
    AddLine(t, "{");
    TranslateStatements(t, statements);
    AddLine(t, "}");
}

void TranslateIf(Translation& t, const Statement& statement) {
    AddLine(t, "if (" + ConditionText(t, statement.value) + ")");
    TranslateBlock(t, statement.body);
    if (!statement.otherwise.empty()) {
        AddLine(t, "else");
        TranslateBlock(t, statement.otherwise);
    }
}

void TranslateRepeat(Translation& t, const Statement& statement) {
    const size_t depth = t.loopCounters.size();
    const std::string counter = static_cast<char>('a' + depth % 26) + std::to_string(depth);
    AddLine(t, "[loop] for (int " + counter + "=0;" + counter + "<" +
                   std::to_string(statement.count) + ";" + counter + "++)");
    t.loopCounters.push_back(counter);
    TranslateBlock(t, statement.body);
    t.loopCounters.pop_back();
}

// What the condition needs to be worked out is worked out anew in each round.
void TranslateWhile(Translation& t, const Statement& statement) {
    std::vector<GeneratedLine>& lines = t.code.lines;
    const size_t start = lines.size();
    const std::string condition = ConditionText(t, statement.value);
    const std::vector<GeneratedLine> work(lines.begin() + start, lines.end());
    lines.resize(start);
    t.loopCounters.emplace_back();
    if (work.empty()) {
        AddLine(t, "[loop] while (" + condition + ")");
        TranslateBlock(t, statement.body);
    } else {
        AddLine(t, "[loop] while (true)");
        AddLine(t, "{");
        lines.insert(lines.end(), work.begin(), work.end());
        AddLine(t, "if (!(" + condition + ")) break;");
        TranslateStatements(t, statement.body);
        AddLine(t, "}");
    }
    t.loopCounters.pop_back();
}

// The result of a function has to be there already: an operand without sign.
void TranslateResult(Translation& t, const Statement& statement) {
    if (t.macroDepth > 0) {
        t.macroResult = ValueOf(t, statement.value);
        return;
    }
    if (!t.function || !IsPlain(statement.value) ||
        statement.value.kind == ExpressionKind::Negative) {
        Fail(t, EffectErrorKind::Syntax);
        return;
    }
    const Operand value = PlainOperand(t, statement.value);
    const int width = OperandWidth(value);
    if (value.form == OperandForm::Matrix || (width > 1 && width < t.function->width)) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    AddLine(t, "return " + OperandText(SizedOperand(value, t.function->width)) + ";");
}

void TranslateStatement(Translation& t, const Statement& statement) {
    t.statement = &statement;
    switch (statement.kind) {
        case StatementKind::Assign:
            TranslateAssignment(t, statement);
            break;
        case StatementKind::If:
            TranslateIf(t, statement);
            break;
        case StatementKind::Repeat:
            TranslateRepeat(t, statement);
            break;
        case StatementKind::While:
            TranslateWhile(t, statement);
            break;
        case StatementKind::Result:
            TranslateResult(t, statement);
            break;
        case StatementKind::Break:
        case StatementKind::Continue:
        case StatementKind::Discard: {
            const bool fits = statement.kind == StatementKind::Discard
                                  ? t.stage.source.stage == EffectStage::Pixel
                                  : !t.loopCounters.empty();
            if (!fits) {
                Fail(t, EffectErrorKind::Syntax);
            }
            AddLine(t, std::string(statement.text) + ";");
            break;
        }
    }
}

void TranslateStatements(Translation& t, const std::vector<Statement>& statements) {
    for (const Statement& statement : statements) {
        if (t.stage.state.error) {
            return;
        }
        TranslateStatement(t, statement);
        ReleaseTemporaries(t);
    }
}

// ---- Functions and programs ----

void CheckUnusedVariables(Translation& t, const Scope& scope) {
    for (const auto& [name, variable] : scope.variables) {
        if (t.stage.state.strictEffectCheck && !variable.isRead && !variable.isParameter &&
            variable.operand.form == OperandForm::Vector && variable.first) {
            t.statement = variable.first;
            Fail(t, EffectErrorKind::UnusedVariable, name);
        }
    }
}

void TranslateCode(Translation& t, const std::vector<const std::vector<Statement>*>& sections) {
    Scope scope;
    t.scope = &scope;
    NameUses uses;
    for (const std::vector<Statement>* statements : sections) {
        CollectNames(*statements, uses);
    }
    if (t.function) {
        for (const FunctionParameter& parameter : t.function->parameters) {
            Operand operand{std::string(parameter.name)};
            operand.components = operand.stored = parameter.width;
            scope.variables[parameter.name] = {
                parameter.width == 1 ? NumberOperand(operand.name) : operand, nullptr, true};
        }
    } else if (t.stage.source.stage == EffectStage::Pixel) {
        UseRegister(t, 0, vectorRegister, RegisterUse::Named); // the result
    }
    DeclareVariables(t, uses, RegisterUse::Named);
    for (const std::vector<Statement>* statements : sections) {
        TranslateStatements(t, *statements);
    }
    if (!t.stage.state.error) {
        CheckUnusedVariables(t, scope);
    }
}

// "float4 f(inout float4 a,float b)"
std::string FunctionHeader(const FunctionSource& function) {
    std::string header = VectorType(function.width) + " " + std::string(function.name) + "(";
    for (const FunctionParameter& parameter : function.parameters) {
        header += &parameter == function.parameters.data() ? "" : ",";
        header += parameter.changes ? "inout " : "";
        header += VectorType(parameter.width) + " " + std::string(parameter.name);
    }
    return header + ")";
}

// Once. Functions that it calls come before it.
void TranslateFunction(StageTranslation& stage, const FunctionSource& function) {
    if (!stage.functions.try_emplace(&function, false).second) {
        return;
    }
    TranslatedFunction translated{{FunctionHeader(function), function.line}, {}};
    Translation t{stage, &function, stage.functionNames, translated.code};
    Statement head;
    head.line = function.line;
    head.text = function.header;
    t.statement = &head;
    if (function.body.empty() || function.body.back().kind != StatementKind::Result) {
        Fail(t, EffectErrorKind::Syntax);
    }
    TranslateCode(t, {&function.body});
    stage.functions[&function] = true;
    stage.program.functions.push_back(std::move(translated));
}

} // namespace

void TranslateStage(EffectCompilerState& state, EffectPass& pass, const StageSource& source) {
    StageProgram& program = source.stage == EffectStage::Vertex ? pass.vertex : pass.pixel;
    StageTranslation stage{state,
                           pass,
                           source,
                           program,
                           NamesOfStage(state, source.stage, pass.outputs, false),
                           NamesOfStage(state, source.stage, pass.outputs, true),
                           {}};
    for (const FunctionSource* function : source.functions) {
        TranslateFunction(stage, *function);
    }
    Translation t{stage, nullptr, stage.names, program.main};
    TranslateCode(t, source.sections);
}
