// Operators and calls.

#include <algorithm>
#include <functional>
#include <utility>

#include "engine/shader/translation.h"
#include "platform/basics/text_numbers.h"

namespace {

// ---- Operators ----

Operand TermOf(Translation& t, const Expression& expression, const Operand& destination) {
    Operand term = ValueOf(t, expression, OperandWidth(destination));
    if (term.form == OperandForm::Matrix) { // that takes "*4"
        Fail(t, EffectErrorKind::Modifiers);
    }
    return term;
}

// Numbers stay as they are: they go with vectors of any size.
std::string TermText(const Operand& operand, int width) {
    return OperandText(operand.form == OperandForm::Number ? operand
                                                           : SizedOperand(operand, width));
}

bool IsComponent(const Operand& operand) {
    return operand.form == OperandForm::Vector && OperandWidth(operand) == 1;
}

// Terms must agree in size. The 1 of 1-x goes with all, and so does a first number when the next
// term is worked out. A number that went to all components, such as x.x*y.x, goes with numbers.
Operand TranslateSum(Translation& t, const Expression& sum, const Operand& destination) {
    std::string text;
    std::vector<Operand> terms;
    int width = 0;
    bool isNumber = true; // all terms so far
    for (const Expression& part : sum.parts) {
        terms.push_back(TermOf(t, part, destination));
        const int termWidth = OperandWidth(terms.back());
        const bool isComplement = terms.size() == 2 && sum.parts[0].name == "1" && part.subtracted;
        isNumber &= termWidth == 1 || terms.back().isSpread;
        if (width != 0 && width != termWidth && !isComplement && !isNumber &&
            !(width == 1 && !IsPlain(part))) {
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
    const bool isInOrder = std::ranges::adjacent_find(mask, std::ranges::greater_equal(),
                                                      ComponentIndex) == mask.end();
    return isInOrder ? mask : "";
}

Operand TranslateProduct(Translation& t, const Expression& product, const Operand& destination) {
    const Operand left = TermOf(t, product.parts[0], destination);
    const Operand right = TermOf(t, product.parts[1], destination);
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
    const Operand left = TermOf(t, quotient.parts[0], destination);
    const Operand right = TermOf(t, quotient.parts[1], destination);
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

// ---- Calls ----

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

std::string CopyName(size_t number) {
    return "copy" + std::to_string(number);
}

// References can't lead to a part of a vector: the function changes copies, whose values go back.
Operand CallWithCopies(Translation& t, const FunctionSource& function, const std::string& text,
                       const std::vector<Operand>& changed, const Operand& destination) {
    AddLine(t, "{");
    for (size_t i = 0; i < changed.size(); i++) {
        AddLine(t, VectorType(OperandWidth(changed[i])) + " " + CopyName(i) + " = " +
                       OperandText(changed[i]) + ";");
    }
    const Operand result = Write(t, TakeTemporary(t, function.width), text, function.width, "x");
    for (size_t i = 0; i < changed.size(); i++) {
        AddLine(t, OperandText(changed[i]) + " = " + CopyName(i) + ";");
    }
    AddLine(t, "}");
    return Move(t, destination, result);
}

Operand TranslateFunctionCall(Translation& t, const FunctionSource& function,
                              const Expression& call, const Operand& destination) {
    TranslateFunction(t.stage, function);
    if (!t.stage.functions[&function]) { // it calls itself
        Fail(t, EffectErrorKind::UndefinedFunction, call.text);
        return destination;
    }
    std::string text;
    std::vector<Operand> changed; // what stands for copy0, copy1, ...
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
        if (parameter.changes && !CanBeChanged(t, argument, SizedOperand(value, parameter.width))) {
            value = Move(t, TakeTemporary(t, parameter.width), value);
        }
        const int width = OperandWidth(value);
        if (value.form == OperandForm::Matrix || (width > 1 && width < parameter.width)) {
            Fail(t, EffectErrorKind::Modifiers);
        }
        value = SizedOperand(value, parameter.width);
        const bool isCopied = parameter.changes && t.stage.state.target == EffectTarget::Metal;
        text += i == 0 ? "" : ",";
        text += isCopied ? CopyName(changed.size()) : OperandText(value);
        if (isCopied) {
            changed.push_back(value);
        }
    }
    text = std::string(function.name) + "(" + text + ")";
    return changed.empty() ? Write(t, destination, text, function.width, "x")
                           : CallWithCopies(t, function, text, changed, destination);
}

// The macro's statements take the place of the call. Its parameters are its own; other names are
// those of the caller, if it has them.
Operand TranslateMacroCall(Translation& t, const FunctionSource& macro, const Expression& call,
                           const Operand& destination) {
    if (call.parts.size() < macro.parameters.size()) {
        Fail(t, EffectErrorKind::Parameters);
        return destination;
    }
    NameUses uses;
    CollectNames(macro.body, uses);
    Scope scope;
    for (size_t i = 0; i < macro.parameters.size(); i++) {
        const std::string_view name = macro.parameters[i].name;
        Operand value = ValueOf(t, call.parts[i]);
        if (UseOf(uses, name).first && !macro.parameters[i].changes) {
            value = Move(t, TakeTemporary(t), value);
        }
        scope.variables[name] = {value, nullptr, true};
    }
    const Statement* caller = t.statement;
    scope.outer = std::exchange(t.scope, &scope);
    DeclareVariables(t, uses, RegisterUse::Temporary);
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
    const int width = std::min(OperandWidth(*result), OperandWidth(destination));
    return Move(t, destination, SizedOperand(*result, width));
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
        return IsAssembly(t) ? TranslateMacroCall(t, *function, call, destination)
                             : TranslateFunctionCall(t, *function, call, destination);
    }
    if (IsAssembly(t)) {
        return TranslateInstructions(t, call, destination);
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

} // namespace

Operand Translate(Translation& t, const Expression& expression, const Operand& destination) {
    const Nesting nesting(t);
    if (t.stage.state.error) { // what follows is not used
        return destination;
    }
    if (IsAssembly(t) && expression.kind != ExpressionKind::Call) {
        return TranslateInstructions(t, expression, destination);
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
            return TranslateBuiltIn(t, *FindBuiltInFunction("dot", false), expression, destination);
        case ExpressionKind::Cross:
            return TranslateBuiltIn(t, *FindBuiltInFunction("^", false), expression, destination);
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
