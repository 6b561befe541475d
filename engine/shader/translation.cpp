#include "engine/shader/translation.h"

#include <algorithm>
#include <utility>

#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr int maxNesting = 400;

constexpr size_t maxRegisters = 4096;

// In bytes. Macros that call macros could fill any memory.
constexpr size_t maxProgramText = 1 << 20;

Operand TakeRegister(Translation& t, RegisterType type, RegisterUse use) {
    size_t number = 0;
    const auto isFree = [&](size_t n) {
        const RegisterType own = t.code.registers[n];
        return t.registers[n] == RegisterUse::Free && (own == RegisterType::Unused || own == type);
    };
    while (number < t.registers.size() && !isFree(number)) {
        number++;
    }
    if (number >= maxRegisters) {
        Fail(t, EffectErrorKind::Syntax);
        number = 0;
    }
    UseRegister(t, number, type, use);
    Operand operand{"r" + std::to_string(number)};
    if (type == RegisterType::Number) {
        return NumberOperand(operand.name);
    }
    operand.form = type == RegisterType::Matrix ? OperandForm::Matrix : OperandForm::Vector;
    return operand;
}

// "r0" to "r31"; -1: the name is no register.
int RegisterNumber(std::string_view name) {
    const std::string_view digits = name.substr(std::min<size_t>(name.size(), 1));
    const bool isRegister = name.starts_with('r') && !digits.empty() && digits.size() <= 2 &&
                            digits.find_first_not_of("0123456789") == digits.npos;
    const int number = isRegister ? ParseInt(digits) : -1;
    return number < 32 ? number : -1;
}

void CollectNames(const Expression& expression, NameUses& uses) {
    if (expression.kind == ExpressionKind::Name) {
        UseOf(uses, expression.name).hasSelector |= !expression.selector.empty();
    }
    for (const Expression& part : expression.parts) {
        CollectNames(part, uses);
    }
}

// A variable that first gets a number, and of which no components are taken, is a number itself.
RegisterType RegisterTypeFor(const Translation& t, const NameUse& use) {
    const Expression* value = use.value;
    if (!value || use.hasSelector || IsAssembly(t)) {
        return RegisterType::Vector;
    }
    if (value->kind == ExpressionKind::Call) {
        const std::string_view name = value->name;
        return name == "mat4" || name == "matrix" || name == "matrix4" ? RegisterType::Matrix
               : name == "float"                                       ? RegisterType::Number
                                                                       : RegisterType::Vector;
    }
    if (value->kind == ExpressionKind::Negative) {
        value = &value->parts[0];
    }
    const auto isNumber = [&](const FunctionParameter& parameter) {
        return parameter.name == value->name && parameter.width == 1;
    };
    const bool isParameter = t.function && std::ranges::any_of(t.function->parameters, isNumber);
    return value->kind == ExpressionKind::Number || isParameter ? RegisterType::Number
                                                                : RegisterType::Vector;
}

// "2" and "2." as "2.0f"
std::string NumberText(std::string_view number) {
    std::string text(number.substr(0, number.find('f')));
    if (text.find('.') == text.npos) {
        text += ".0";
    } else if (text.back() == '.') {
        text += "0";
    }
    return text + "f";
}

} // namespace

void Fail(Translation& t, EffectErrorKind kind, std::string_view detail) {
    if (!t.stage.state.error) {
        t.stage.state.error = {kind, t.statement->line, StripBlanks(t.statement->text),
                               std::string(detail)};
    }
}

void AddLine(Translation& t, std::string text) {
    t.stage.textSize += text.size() + sizeof(GeneratedLine);
    if (t.stage.textSize > maxProgramText) {
        Fail(t, EffectErrorKind::Syntax);
        return;
    }
    t.code.lines.push_back({std::move(text), t.statement->line});
}

Nesting::Nesting(Translation& t) : stage(t.stage) {
    if (++stage.nesting > maxNesting) {
        Fail(t, EffectErrorKind::Syntax);
    }
}

// ---- Registers and variables ----

void UseRegister(Translation& t, size_t number, RegisterType type, RegisterUse use) {
    t.registers.resize(std::max(t.registers.size(), number + 1));
    t.code.registers.resize(t.registers.size());
    t.registers[number] = use;
    t.code.registers[number] = type;
}

Operand TakeTemporary(Translation& t, int width) {
    return SizedOperand(TakeRegister(t, RegisterType::Vector, RegisterUse::Temporary), width);
}

void ReleaseTemporaries(Translation& t) {
    if (t.macroDepth == 0) {
        std::ranges::replace(t.registers, RegisterUse::Temporary, RegisterUse::Free);
    }
}

Variable* FindVariable(Translation& t, std::string_view name) {
    for (Scope* scope = t.scope; scope; scope = scope->outer) {
        const auto found = scope->variables.find(name);
        if (found != scope->variables.end()) {
            return &found->second;
        }
    }
    return nullptr;
}

NameUse& UseOf(NameUses& uses, std::string_view name) {
    const auto [found, isNew] = uses.indices.try_emplace(name, uses.list.size());
    if (isNew) {
        uses.list.push_back({name});
    }
    return uses.list[found->second];
}

void CollectNames(const std::vector<Statement>& statements, NameUses& uses) {
    for (const Statement& statement : statements) {
        CollectNames(statement.value, uses);
        if (statement.kind == StatementKind::Assign) {
            CollectNames(statement.target, uses);
            NameUse& use = UseOf(uses, statement.target.name);
            use.first = use.first ? use.first : &statement;
            if (!use.value && statement.target.selector.empty()) {
                use.value = &statement.value;
            }
        }
        CollectNames(statement.body, uses);
        CollectNames(statement.otherwise, uses);
    }
}

std::bitset<32> NamedRegisters(const NameUses& uses) {
    std::bitset<32> registers;
    for (const NameUse& use : uses.list) {
        if (const int number = RegisterNumber(use.name); number >= 0) {
            registers.set(number);
        }
    }
    return registers;
}

void DeclareVariables(Translation& t, const NameUses& uses, RegisterUse registerUse) {
    for (const NameUse& use : uses.list) {
        if (use.first && !t.stage.state.error && RegisterNumber(use.name) < 0 &&
            !t.names.contains(use.name) && !FindVariable(t, use.name)) {
            t.statement = use.first;
            t.scope->variables[use.name].operand =
                TakeRegister(t, RegisterTypeFor(t, use), registerUse);
        }
    }
}

// ---- Values ----

bool IsPlain(const Expression& expression) {
    return expression.kind == ExpressionKind::Number || expression.kind == ExpressionKind::Name ||
           expression.kind == ExpressionKind::Index ||
           (expression.kind == ExpressionKind::Negative && IsPlain(expression.parts[0]));
}

std::optional<Operand> FindNamed(Translation& t, std::string_view name) {
    if (Variable* variable = FindVariable(t, name)) {
        variable->isRead = true;
        return variable->operand;
    }
    if (const int number = RegisterNumber(name); number >= 0) {
        UseRegister(t, number, RegisterType::Vector, RegisterUse::Named);
        return Operand{std::string(name)};
    }
    const auto found = t.names.find(name);
    if (found == t.names.end() || found->second.operand.name.empty()) {
        return std::nullopt;
    }
    const Operand& operand = found->second.operand;
    t.stage.program.functionsReadInputs |= found->second.isCopy;
    std::vector<std::string>& used = t.stage.program.usedConstants;
    if (found->second.isCommon && std::ranges::find(used, operand.name) == used.end()) {
        used.push_back(operand.name);
    }
    return operand;
}

Operand ElementOf(Translation& t, const Expression& expression) {
    const auto found = t.names.find(expression.name);
    Variable* variable = FindVariable(t, expression.name);
    if (!variable && (found == t.names.end() || found->second.operand.name.empty())) {
        Fail(t, EffectErrorKind::UndefinedVariable, expression.name);
        return {};
    }
    if (variable) {
        variable->isRead = true;
    }
    Operand element = variable ? variable->operand : found->second.operand;
    if (variable || found->second.arrayLength == 0) { // a row of a matrix
        if (element.form != OperandForm::Matrix) {
            Fail(t, EffectErrorKind::Modifiers);
        }
        element.form = OperandForm::Vector;
    }
    const Expression& index = expression.parts[0];
    if (index.kind == ExpressionKind::Number) {
        element.name += "[" + std::to_string(ParseInt(index.name)) + "]";
    } else if (IsAssembly(t)) {
        LoadAddress(t, ValueOf(t, index), element.form == OperandForm::Matrix);
        element.name += "[a0.x]";
    } else {
        element.name += "[int(" + OperandText(SizedOperand(ValueOf(t, index, 1), 1)) + ")]";
    }
    return SelectedBy(t, element, expression.selector);
}

Operand PlainOperand(Translation& t, const Expression& expression) {
    if (expression.kind == ExpressionKind::Number) {
        Operand literal = NumberOperand(NumberText(expression.name));
        literal.isLiteral = true;
        return literal;
    }
    if (expression.kind == ExpressionKind::Index) {
        return ElementOf(t, expression);
    }
    if (expression.kind == ExpressionKind::Negative) {
        Operand operand = PlainOperand(t, expression.parts[0]);
        operand.negative = !operand.negative;
        return operand;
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

Operand SelectedBy(Translation& t, const Operand& operand, std::string_view letters) {
    if (letters.empty()) {
        return operand;
    }
    const std::string selector = NormalSelector(letters);
    const size_t width = OperandWidth(operand);
    const auto fits = [&](char letter) { return width == 1 || ComponentIndex(letter) < width; };
    if (selector.empty() || !std::ranges::all_of(selector, fits) ||
        operand.form == OperandForm::Matrix) {
        Fail(t, EffectErrorKind::Modifiers);
        return operand;
    }
    return SelectComponents(operand, selector);
}

bool CanBeChanged(const Translation& t, const Expression& argument, const Operand& value) {
    const auto named = t.names.find(argument.name);
    const bool isPlace = named == t.names.end() || named->second.operand.name.starts_with("o.") ||
                         argument.name == "Out";
    return isPlace && !value.negative && !value.isLiteral && IsWriteMask(value.selector) &&
           value.name.find('(') == std::string::npos;
}

Operand ValueOf(Translation& t, const Expression& expression, int width) {
    return IsPlain(expression) ? PlainOperand(t, expression)
                               : Translate(t, expression, TakeTemporary(t, width));
}

// ---- Writing ----

bool IsWhole(const Operand& destination) {
    return destination.selector.empty() && destination.components > 1;
}

bool IsWriteMask(std::string_view selector) {
    for (size_t i = 0; i < selector.size(); i++) {
        if (selector.find(selector[i], i + 1) != selector.npos) {
            return false;
        }
    }
    return true;
}

int CommonWidth(int left, int right, const Operand& destination) {
    const int width = left == 1 || right == 1 ? std::max(left, right) : std::min(left, right);
    return IsWhole(destination) ? width : std::min(width, OperandWidth(destination));
}

Operand Write(Translation& t, const Operand& destination, std::string text, int width,
              std::string_view written) {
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
        target.isSpread = true;
    } else if (width > targetWidth) {
        text = "(" + text + ").";
        text += componentLetters.substr(0, targetWidth);
    } else if (width < targetWidth) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    AddLine(t, OperandText(target) + " = " + text + ";");
    return target;
}

Operand Move(Translation& t, const Operand& destination, const Operand& value) {
    if (IsAssembly(t)) {
        return MoveInstruction(t, destination, value);
    }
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
