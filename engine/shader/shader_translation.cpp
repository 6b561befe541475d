#include "engine/shader/shader_translation.h"

#include <algorithm>
#include <utility>

#include "engine/shader/translation.h"

namespace {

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
    if (t.condition) {
        AssignConditionally(t, statement.value, destination);
    } else {
        Translate(t, statement.value, destination);
    }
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
    std::string counter = static_cast<char>('a' + depth % 26) + std::to_string(depth);
    while (t.names.contains(counter) || FindVariable(t, counter)) { // the effect's own "a0"
        counter += "_";
    }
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

// Instructions have no jumps. True: that is all of the statement.
bool TranslateWithoutJumps(Translation& t, const Statement& statement) {
    if (statement.kind == StatementKind::Assign || statement.kind == StatementKind::Result) {
        return false;
    }
    if (statement.kind == StatementKind::If) {
        TranslateConditionally(t, statement);
    } else if (statement.kind == StatementKind::Discard &&
               t.stage.source.stage == EffectStage::Pixel) {
        DiscardConditionally(t);
    } else {
        Fail(t, EffectErrorKind::Syntax);
    }
    return true;
}

void TranslateStatement(Translation& t, const Statement& statement) {
    const Nesting nesting(t);
    t.statement = &statement;
    if (IsAssembly(t) && TranslateWithoutJumps(t, statement)) {
        return;
    }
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

// ---- Functions and programs ----

void CheckUnusedVariables(Translation& t, const Scope& scope) {
    const Variable* unused = nullptr; // the first one in the text
    std::string_view unusedName;
    for (const auto& [name, variable] : scope.variables) {
        const bool isUnused =
            !variable.isRead && variable.first && variable.operand.form == OperandForm::Vector;
        if (isUnused && (!unused || variable.first->line < unused->first->line)) {
            unused = &variable;
            unusedName = name;
        }
    }
    if (unused) {
        t.statement = unused->first;
        Fail(t, EffectErrorKind::UnusedVariable, unusedName);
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
    }
    const std::bitset<32> named = NamedRegisters(uses) | t.stage.macroRegisters;
    for (size_t number = 0; number < named.size(); number++) {
        if (named[number]) { // no variable gets it, but it is only declared when it is used
            UseRegister(t, number, RegisterType::Unused, RegisterUse::Named);
        }
    }
    if (!t.function && t.stage.source.stage == EffectStage::Pixel) {
        UseRegister(t, 0, RegisterType::Vector, RegisterUse::Named); // the result
    }
    DeclareVariables(t, uses, RegisterUse::Named);
    for (const std::vector<Statement>* statements : sections) {
        TranslateStatements(t, *statements);
    }
    if (t.stage.state.strictEffectCheck) {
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

} // namespace

void TranslateStatements(Translation& t, const std::vector<Statement>& statements) {
    for (const Statement& statement : statements) {
        if (t.stage.state.error) {
            return;
        }
        TranslateStatement(t, statement);
        ReleaseTemporaries(t);
    }
}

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

void TranslateStage(EffectCompilerState& state, EffectPass& pass, const StageSource& source) {
    StageProgram& program = source.stage == EffectStage::Vertex ? pass.vertex : pass.pixel;
    StageTranslation stage{state,
                           pass,
                           source,
                           program,
                           NamesOfStage(state, source.stage, pass.outputs, false),
                           NamesOfStage(state, source.stage, pass.outputs, true),
                           {}};
    for (const FunctionSource& macro : *source.macros) {
        NameUses uses;
        CollectNames(macro.body, uses);
        stage.macroRegisters |= NamedRegisters(uses);
    }
    Translation t{stage, nullptr, stage.names, program.main};
    for (const FunctionSource* function : source.functions) {
        if (!IsAssembly(t)) { // there they take the place of their calls
            TranslateFunction(stage, *function);
        }
    }
    TranslateCode(t, source.sections);
    if (IsAssembly(t) && !state.error) {
        KeepReadOutputs(t);
    }
}
