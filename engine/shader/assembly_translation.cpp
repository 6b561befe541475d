// Expressions as instructions, for hardware without a shading language: "m4x4 o.p0,i.v0,c.WORLD".
// Names are those of the HLSL programs; the writers put registers in their place.

#include <algorithm>

#include "engine/shader/assembly_functions.h"
#include "engine/shader/shader_emulator.h"
#include "engine/shader/translation.h"
#include "platform/basics/text_numbers.h"

namespace {

// A function's instructions, with what stands for their placeholders.
struct Filling {
    const Operand& destination;
    const std::vector<Operand>& arguments;
    std::map<char, Operand> temporaries = {};
    std::string written = {}; // components that the current line writes, if it goes by components
};

std::string AssemblyText(const Operand& operand) {
    return (operand.negative ? "-" : "") + operand.name +
           (operand.selector.empty() ? "" : "." + operand.selector);
}

// The components that a line for these may write; empty: none.
std::string WrittenComponents(const Operand& destination, std::string_view letters) {
    std::string written;
    for (const char letter : letters) {
        const bool isTaken =
            destination.selector.empty() || destination.selector.find(letter) != std::string::npos;
        written += isTaken ? std::string(1, letter) : "";
    }
    return written;
}

// Instructions take the y of an operand for the y that they write: "r0.zw = r1.xy" needs r1.xxxy.
std::string AlignedSelector(const std::string& selector, const std::string& written) {
    if (selector.size() < 2 || selector == componentLetters) {
        return selector.size() < 2 ? selector : "";
    }
    const std::string_view places = written.empty() ? componentLetters : written;
    std::string aligned(4, selector.back());
    for (size_t i = 0; i < places.size(); i++) {
        aligned[ComponentIndex(places[i])] = selector[std::min(i, selector.size() - 1)];
    }
    return aligned;
}

// Takes "$0.xyz" or "$[trigo_cst].z" off the front of the text.
std::string TakePlaceholder(Translation& t, std::string_view& text, Filling& filling) {
    Operand operand;
    const char mark = text[1];
    if (mark == '[') {
        const size_t end = text.find(']');
        operand = FindNamed(t, text.substr(2, end - 2)).value_or(Operand());
        text.remove_prefix(end + 1);
    } else {
        text.remove_prefix(2);
        if (mark == 'd') {
            operand = filling.destination;
        } else if (mark >= '0' && mark <= '9') {
            operand = filling.arguments[mark - '0'];
        } else {
            const auto [found, isNew] = filling.temporaries.try_emplace(mark);
            found->second = isNew ? TakeTemporary(t) : found->second;
            operand = found->second;
        }
    }
    if (text.starts_with('.')) {
        const size_t end = std::min(text.find_first_not_of(componentLetters, 1), text.size());
        const std::string_view letters = text.substr(1, end - 1);
        text.remove_prefix(end);
        if (mark == 'd') {
            operand.selector = WrittenComponents(operand, letters);
        } else if (operand.form != OperandForm::Number) {
            operand = SelectComponents(operand, letters);
        }
    }
    if (mark == 'd') {
        filling.written = operand.selector;
    } else {
        operand.selector = AlignedSelector(operand.selector, filling.written);
    }
    return AssemblyText(operand);
}

void AddInstructions(Translation& t, std::string_view text, const Operand& destination,
                     const std::vector<Operand>& arguments) {
    // What is read after the destination was begun can't be the destination.
    const bool isRead = text.find('\n') != text.npos || text.find("x4 ") != text.npos;
    if (isRead &&
        std::ranges::find(arguments, destination.name, &Operand::name) != arguments.end()) {
        const Operand temporary = TakeTemporary(t);
        AddInstructions(t, text, temporary, arguments);
        AddInstructions(t, "mov $d,$0", destination, {temporary});
        return;
    }
    Filling filling{destination, arguments};
    while (!text.empty()) {
        std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        if (t.stage.state.target == EffectTarget::Emulator &&
            EmulatorOpcode(line.substr(0, line.find(' '))) < 0) {
            Fail(t, EffectErrorKind::UndefinedFunction, t.statement->text);
            return;
        }
        const bool isProduct = line.starts_with("dp") || line.starts_with("m3x3");
        std::string result;
        while (!line.empty()) {
            filling.written = isProduct ? "" : filling.written;
            const size_t plain = std::min(line.find('$'), line.size());
            result += line.substr(0, plain);
            line.remove_prefix(plain);
            result += line.empty() ? "" : TakePlaceholder(t, line, filling);
        }
        if (result.find(".,") == result.npos) { // nothing of the destination to write
            AddLine(t, std::move(result));
        }
    }
}

Operand AddFunction(Translation& t, std::string_view name, const Expression& expression,
                    const Operand& destination) {
    const AssemblyFunction* function = FindAssemblyFunction(name);
    const BuiltInFunction* builtIn = FindBuiltInFunction(name, !expression.variant.empty());
    const size_t wanted = expression.kind != ExpressionKind::Call ? expression.parts.size()
                          : builtIn                               ? builtIn->arguments
                                                                  : 0;
    if (function && expression.parts.size() != wanted) {
        Fail(t, EffectErrorKind::Syntax);
        return destination;
    }
    if (!function) {
        Fail(t, EffectErrorKind::UndefinedFunction, expression.text);
        return destination;
    }
    std::vector<Operand> arguments;
    for (const Expression& part : expression.parts) {
        arguments.push_back(ValueOf(t, part));
    }
    const bool isEmulator = t.stage.state.target == EffectTarget::Emulator;
    AddInstructions(
        t, isEmulator && !function->emulatorText.empty() ? function->emulatorText : function->text,
        destination, arguments);
    return destination;
}

// Terms one after the other, in a register that none of them is.
Operand AddSum(Translation& t, const Expression& sum, const Operand& destination) {
    std::vector<Operand> terms;
    for (const Expression& part : sum.parts) {
        terms.push_back(ValueOf(t, part));
    }
    Operand result = terms[0];
    for (size_t i = 1; i < terms.size(); i++) {
        const Operand target = i + 1 < terms.size() ? TakeTemporary(t) : destination;
        AddInstructions(t, sum.parts[i].subtracted ? "sub $d,$0,$1" : "add $d,$0,$1", target,
                        {result, terms[i]});
        result = target;
    }
    return destination;
}

Operand AddSample(Translation& t, const Expression& call, const Operand& destination) {
    const int number = call.parts.size() == 2 ? ParseInt(call.parts[0].name, -1) : -1;
    if (number < 0 || number >= renderStateTextures) {
        Fail(t, EffectErrorKind::Syntax);
        return destination;
    }
    AddInstructions(t, "texld $d,$0,s" + std::to_string(number), destination,
                    {ValueOf(t, call.parts[1])});
    return destination;
}

// "vec3(a,b,c)"
Operand AddComponents(Translation& t, const Expression& call, const Operand& destination) {
    const Operand whole = TakeTemporary(t);
    for (size_t i = 0; i < call.parts.size() && i < componentLetters.size(); i++) {
        AddInstructions(t, "mov $d,$0.x", SelectComponents(whole, componentLetters.substr(i, 1)),
                        {ValueOf(t, call.parts[i])});
    }
    AddInstructions(t, "mov $d,$0", destination, {whole});
    return destination;
}

// 1 where the condition holds, otherwise 0. A register that stays until it is given back.
Operand AddCondition(Translation& t, const Expression& condition) {
    constexpr std::pair<std::string_view, std::string_view> signs[] = {
        {"<", "slt $d,$0,$1"},
        {">", "slt $d,$1,$0"},
        {"<=", "sge $d,$1,$0"},
        {">=", "sge $d,$0,$1"},
        {"==", "sge $t,$0,$1\nsge $u,$1,$0\nmul $d,$t,$u"},
        {"!=", "slt $t,$0,$1\nslt $u,$1,$0\nadd $d,$t,$u"},
    };
    const Operand result = TakeTemporary(t, 1);
    const bool isComparison = condition.kind == ExpressionKind::Compare;
    std::vector<Operand> parts;
    for (const Expression& part : condition.parts) {
        parts.push_back(isComparison ? ValueOf(t, part, 1) : AddCondition(t, part));
    }
    if (!isComparison) {
        AddInstructions(t, condition.kind == ExpressionKind::And ? "mul $d,$0,$1" : "max $d,$0,$1",
                        result, parts);
        return result;
    }
    const auto sign = std::ranges::find(signs, condition.name,
                                        &std::pair<std::string_view, std::string_view>::first);
    AddInstructions(t, sign->second, result, parts);
    return result;
}

} // namespace

void TranslateConditionally(Translation& t, const Statement& statement) {
    const std::optional<Operand> outer = t.condition;
    Operand condition = AddCondition(t, statement.value);
    const int number = ParseInt(std::string_view(condition.name).substr(1));
    t.registers[number] = RegisterUse::Named; // statements give their own registers back
    if (outer) {
        AddInstructions(t, "mul $d,$0,$1", condition, {condition, *outer});
    }
    t.condition = condition;
    TranslateStatements(t, statement.body);
    if (!statement.otherwise.empty()) {
        t.statement = &statement;
        AddInstructions(t, "sub $d,$0,$1", condition,
                        {outer ? *outer : *FindNamed(t, "SCALAR_ONE"), condition});
        TranslateStatements(t, statement.otherwise);
    }
    t.condition = outer;
    t.registers[number] = RegisterUse::Free;
}

void LoadAddress(Translation& t, const Operand& index, bool isMatrix) {
    const char* text = isMatrix ? "add $t,$0.x,$0.x\nadd $t,$t,$t\nmov $d,$t.x" : "mov $d,$0.x";
    AddInstructions(t, text, {"a0", "x"}, {index});
}

void DiscardConditionally(Translation& t) {
    const Operand always = *FindNamed(t, "SCALAR_ONE");
    AddInstructions(t, FindAssemblyFunction("discard")->text, {}, {t.condition.value_or(always)});
}

void AssignConditionally(Translation& t, const Expression& value, const Operand& destination) {
    const Operand changed = Translate(t, value, TakeTemporary(t));
    AddInstructions(t, "sub $t,$0,$1\nmul $t,$t,$2\nadd $d,$1,$t", destination,
                    {changed, destination, *t.condition});
}

void KeepReadOutputs(Translation& t) {
    // Where an operand is an output, "o.p0", from this position on.
    const auto findOutput = [](const std::string& line, size_t from) {
        size_t at = line.find("o.", from);
        while (at != line.npos && std::string_view(" ,-").find(line[at - 1]) == line.npos) {
            at = line.find("o.", at + 1);
        }
        return at;
    };
    std::vector<GeneratedLine>& lines = t.code.lines;
    for (size_t i = 0; i < lines.size(); i++) {
        const size_t read = findOutput(lines[i].text, lines[i].text.find(','));
        if (read == std::string::npos) {
            continue;
        }
        const std::string output = lines[i].text.substr(read, 4);
        const Operand own = TakeTemporary(t);
        for (GeneratedLine& line : lines) {
            for (size_t at = 1; (at = findOutput(line.text, at)) != line.text.npos; at++) {
                if (line.text.compare(at, output.size(), output) == 0) {
                    line.text.replace(at, output.size(), own.name);
                }
            }
        }
        AddLine(t, "mov " + output + "," + own.name);
    }
}

bool IsAssembly(const Translation& t) {
    return IsAssemblyTarget(t.stage.state.target);
}

Operand MoveInstruction(Translation& t, const Operand& destination, const Operand& value) {
    AddInstructions(t, "mov $d,$0", destination, {value});
    return destination;
}

Operand TranslateInstructions(Translation& t, const Expression& expression,
                              const Operand& destination) {
    constexpr std::pair<ExpressionKind, std::string_view> operators[] = {
        {ExpressionKind::Product, "mul"},   {ExpressionKind::Dot, "dot"},
        {ExpressionKind::Cross, "^"},       {ExpressionKind::Transform4, "*4"},
        {ExpressionKind::Transform3, "*3"}, {ExpressionKind::Quotient, "/"},
    };
    for (const auto& [kind, function] : operators) {
        if (expression.kind == kind) {
            return AddFunction(t, function, expression, destination);
        }
    }
    if (IsPlain(expression)) {
        return MoveInstruction(t, destination, PlainOperand(t, expression));
    }
    if (expression.kind == ExpressionKind::Sum) {
        return AddSum(t, expression, destination);
    }
    if (expression.kind == ExpressionKind::Negative || expression.kind == ExpressionKind::Group) {
        Operand value = ValueOf(t, expression.parts[0]);
        value.negative ^= expression.kind == ExpressionKind::Negative;
        return MoveInstruction(t, destination, SelectedBy(t, value, expression.selector));
    }
    const std::string_view name = expression.name;
    if (expression.kind != ExpressionKind::Call) {
        Fail(t, EffectErrorKind::Syntax);
        return destination;
    }
    if (name == "sample" || name == "sampleVS") {
        return AddSample(t, expression, destination);
    }
    return name.starts_with("vec") || name == "float"
               ? AddComponents(t, expression, destination)
               : AddFunction(t, name, expression, destination);
}
