#include <algorithm>

#include "engine/script/arithmetic.h"
#include "engine/script/function_compiler.h"
#include "engine/script/string_builtins.h"

namespace {

void CompileStatements(FunctionCompiler& c, const std::vector<ScriptStatement>& statements);

// The address of what Elementwise and its like compute is theirs to choose.
bool RedirectStructure(FunctionCompiler& c, const ScriptOperand& value, const Address& target) {
    if (c.function.code.empty() || c.lastLabel == c.function.code.size()) {
        return false;
    }
    ScriptInstruction& last = c.function.code.back();
    const auto op = static_cast<ScriptOp>(last.op);
    const bool makesStructure = op >= ScriptOp::Elementwise || op == ScriptOp::Cross ||
                                op == ScriptOp::TransformVector || op == ScriptOp::MultiplyMatrices;
    if (!makesStructure || last.a != value.address.cell || last.x != value.address.offset ||
        last.a != c.function.frameCell) {
        return false;
    }
    last.a = static_cast<uint16_t>(target.cell);
    last.x = target.offset;
    return true;
}

void StoreStructure(FunctionCompiler& c, const ScriptOperand& value, const Place& target) {
    if (RedirectStructure(c, value, target.address)) {
        return;
    }
    ScriptInstruction& copy = Emit(c, ScriptOp::CopyWords, target.address.cell, value.address.cell);
    copy.x = target.address.offset;
    copy.y = value.address.offset;
    copy.offset = c.program.structs[target.structIndex].byteSize / 4;
}

// "s = t" copies the text; "s = malloc(n)" gives the variable n bytes; "s = 0" takes its text away.
void AssignText(FunctionCompiler& c, const ScriptStatement& statement) {
    const ExpressionNode& target = c.syntax.nodes[statement.target];
    const ExpressionNode& value = c.syntax.nodes[statement.value];
    OwnParameter(c, target.text);
    const int first = c.freeCell;
    AllocateCells(c, 2 * argumentCells);
    CompileTextArgument(c, statement.target, first);
    const StringBuiltin* builtin =
        value.kind == ExpressionKind::Call ? FindStringBuiltin(value.text) : nullptr;
    const bool allocates =
        builtin != nullptr &&
        builtin->function.intHandler == FindStringBuiltin("malloc")->function.intHandler;
    if (allocates && value.link >= 0) {
        MoveTo(c, CellType::Number, first + argumentCells, CompileNumber(c, value.link));
        EmitBuiltinCall(c, builtin->function, first, 2, 2);
    } else if (value.kind == ExpressionKind::Number && value.value == 0) {
        EmitBuiltinCall(c, FindStringBuiltin("free")->function, first, 1, 0);
    } else if (statement.hasOperation ||
               !CompileTextArgument(c, statement.value, first + argumentCells)) {
        ReportNode(c, "Parameter error", "Needs a string or $name$ pointer.");
    } else {
        EmitBuiltinCall(c, AssignTextBuiltin(), first, 2, 0);
    }
}

// What a place holds, as a value.
ScriptOperand ValueOf(FunctionCompiler& c, const Place& place) {
    ScriptOperand value;
    value.kind = place.kind == PlaceKind::Structure ? ValueKind::Structure : ValueKind::Number;
    if (place.kind == PlaceKind::Structure) {
        value.structIndex = place.structIndex;
        value.address = place.address;
    } else {
        value.number = Load(c, place);
    }
    return value;
}

// An int in an array, or a character: "t[i] -= 0.5" drops the fraction first and changes nothing,
// while "i -= 0.5" makes one less of a variable or a member of a structure.
bool IsIntElement(const Place& place, const ExpressionNode& node) {
    const bool isCharacter = place.kind == PlaceKind::TextByte ||
                             place.kind == PlaceKind::ArgumentByte ||
                             (place.kind == PlaceKind::Element && place.type == CellType::Number);
    return isCharacter ||
           (place.kind == PlaceKind::Element && place.type == CellType::Int && node.member.empty());
}

// The value of "target += value" and its like.
ScriptOperand ChangedValue(FunctionCompiler& c, const ScriptStatement& statement,
                           const Place& target, const ScriptOperand& value) {
    const int mark = c.freeCell;
    ScriptOperand result = ValueOf(c, target);
    if (value.kind == ValueKind::Number && statement.operation <= BinaryOperation::Subtract &&
        IsIntElement(target, c.syntax.nodes[statement.target])) {
        result.number = EmitWholeArithmetic(c, static_cast<IntArithmetic>(statement.operation),
                                            result.number, value.number, mark);
        return result;
    }
    return CombineValues(c, statement.operation, result, value, mark, statement.target);
}

void Assign(FunctionCompiler& c, const ScriptStatement& statement) {
    if (c.syntax.nodes[statement.target].kind != ExpressionKind::Variable) {
        ReportNode(c, "unknown operand or variable not defined...", NodeText(c, statement.target));
        return;
    }
    if (IsTextVariable(c, statement.target)) {
        AssignText(c, statement);
        return;
    }
    ScriptOperand value = CompileValue(c, statement.value);
    if (value.kind == ValueKind::Text) {
        value.kind = ValueKind::Number;
        value.number = CompileNumber(c, statement.value);
    }
    const Place target = ResolvePlace(c, statement.target);
    if (value.kind == ValueKind::None || target.kind == PlaceKind::None) {
        return;
    }
    const bool isStructure = target.kind == PlaceKind::Structure;
    const ExpressionNode& change = c.syntax.nodes[statement.value];
    if (isStructure && change.firstToken == change.endToken) { // "v++"
        ReportNode(c, "invalid operator...structure used as numerical",
                   NodeText(c, statement.target));
        return;
    }
    if (statement.hasOperation) {
        value = ChangedValue(c, statement, target, value);
    }
    if (value.kind == ValueKind::None) {
        return;
    }
    if (change.kind == ExpressionKind::Number && change.isWhole && !statement.hasOperation &&
        target.type != CellType::Float) {
        value.number = CompileInt(c, statement.value); // it may be longer than an int
    }
    if (isStructure != (value.kind == ValueKind::Structure) ||
        target.structIndex != value.structIndex) {
        ReportNode(c, "unmatching structure type (vector matrix float)",
                   NodeText(c, statement.target));
    } else if (!isStructure) {
        Store(c, target, value.number);
    } else if (target.structIndex > pixelStruct) {
        ReportNode(c, "vector matrix pixel structures allowed", NodeText(c, statement.target));
    } else {
        StoreStructure(c, value, target);
    }
}

void CompileCallStatement(FunctionCompiler& c, const ScriptStatement& statement) {
    const ExpressionNode& node = c.syntax.nodes[statement.value];
    const auto found = c.program.functionIndices.find(node.text);
    const ScriptFunction* own = found == c.program.functionIndices.end()
                                    ? nullptr
                                    : c.program.functions[found->second].get();
    if (node.kind == ExpressionKind::Call && own != nullptr && own->isParallel) {
        Emit(c, ScriptOp::StartParallel).pointer = own;
        c.needsCheck = true;
    } else if (node.kind == ExpressionKind::Call) {
        CompileCall(c, statement.value);
    } else {
        CompileMethod(c, statement.value);
    }
}

void CompileIf(FunctionCompiler& c, const ScriptStatement& statement) {
    std::vector<size_t> jumps;
    CompileHeadCondition(c, statement.kind, statement.condition, false, jumps);
    CompileStatements(c, statement.body);
    if (statement.otherwise.empty()) {
        JumpHere(c, jumps);
        return;
    }
    const size_t end = c.function.code.size();
    Emit(c, ScriptOp::Jump);
    JumpHere(c, jumps);
    CompileStatements(c, statement.otherwise);
    JumpHere(c, end);
}

// Stops after the statement when something that it called failed.
void EndStatement(FunctionCompiler& c) {
    if (!c.needsCheck) {
        return;
    }
    ScriptInstruction& last = c.function.code.back();
    const auto op = static_cast<ScriptOp>(last.op);
    if (op >= ScriptOp::CallScript && op <= ScriptOp::CallFloatToInt) {
        last.x = 1;
        c.needsCheck = false;
    } else {
        EmitCheck(c);
    }
}

// Jump to the condition | body | step | condition: back to the body
void CompileLoop(FunctionCompiler& c, const ScriptStatement& statement) {
    const size_t entry = c.function.code.size();
    Emit(c, ScriptOp::Jump);
    const size_t start = c.function.code.size();
    c.lastLabel = start;
    std::vector<size_t> exits, rounds;
    c.breaks.push_back(&exits);
    CompileStatements(c, statement.body);
    c.breaks.pop_back();
    for (const ScriptStatement& step : statement.otherwise) {
        Assign(c, step);
        EndStatement(c);
    }
    JumpHere(c, entry);
    CompileHeadCondition(c, statement.kind, statement.condition, true, rounds);
    for (const size_t round : rounds) {
        JumpTo(c, round, start);
    }
    JumpHere(c, exits);
}

bool IsSameVariable(const ExpressionNode& a, const ExpressionNode& b) {
    return a.kind == b.kind && a.text == b.text && a.member == b.member && a.link < 0 && b.link < 0;
}

// for (i = ...; i < n; i += 2): such a loop leaves i at the last value that the body saw.
bool IsCountingLoop(FunctionCompiler& c, const ScriptStatement& statement) {
    const std::vector<ExpressionNode>& nodes = c.syntax.nodes;
    const ExpressionNode& condition = nodes[statement.condition];
    const ScriptStatement& step = statement.otherwise.front();
    return condition.kind == ExpressionKind::Binary &&
           condition.operation == BinaryOperation::Less &&
           IsSameVariable(nodes[condition.left], nodes[statement.target]) && step.hasOperation &&
           step.operation <= BinaryOperation::Subtract &&
           nodes[step.value].kind == ExpressionKind::Number && nodes[step.value].isWhole &&
           IsPlain(c, statement.target, CellType::Int) &&
           IsPlain(c, condition.right, CellType::Int);
}

void CompileCountingLoop(FunctionCompiler& c, const ScriptStatement& statement) {
    const std::vector<ExpressionNode>& nodes = c.syntax.nodes;
    const ScriptStatement& step = statement.otherwise.front();
    const int limitNode = nodes[statement.condition].right;
    const int32_t change = CalculateWrapped(static_cast<IntArithmetic>(step.operation), 0,
                                            ToScriptInt(nodes[step.value].value));
    const Place counter = ResolvePlace(c, statement.target);
    Store(c, counter, CompileInt(c, statement.value));
    EndStatement(c);

    // With a number as start the limit is taken once; else it is read again for each round.
    NumberOperand limit = CompileInt(c, limitNode);
    const ExpressionNode& value = nodes[statement.value];
    const bool isFixed =
        value.kind == ExpressionKind::Number ||
        (value.kind == ExpressionKind::Negate && nodes[value.left].kind == ExpressionKind::Number);
    if (isFixed && limit.type == CellType::Int && limit.cell < c.firstTemporary) {
        const int copy = AllocateCells(c);
        Emit(c, MoveOp(CellType::Int, CellType::Int), copy, limit.cell);
        limit.cell = copy;
    }
    const int mark = c.freeCell;
    const NumberOperand first = Load(c, counter);
    std::vector<size_t> exits = {c.function.code.size()};
    Emit(c, JumpOp(Comparison::Less, CellType::Int, limit.type, false), 0, first.cell, limit.cell)
        .number = limit.constant;
    c.freeCell = mark;

    const size_t start = c.function.code.size();
    c.lastLabel = start;
    c.breaks.push_back(&exits);
    CompileStatements(c, statement.body);
    c.breaks.pop_back();

    if (!isFixed && limit.type == CellType::Int && limit.cell >= c.firstTemporary) {
        limit = CompileInt(c, limitNode);
    }
    const size_t round = c.function.code.size();
    if (counter.kind == PlaceKind::Cell) {
        const bool isNumber = limit.type == CellType::Constant;
        ScriptInstruction& loop = Emit(c, isNumber ? ScriptOp::CountLoopTo : ScriptOp::CountLoop,
                                       counter.address.cell, limit.cell);
        loop.integer = ToScriptInt(limit.constant);
        loop.y = change;
        JumpTo(c, round, start);
    } else {
        const int next = AllocateCells(c);
        Emit(c, IntArithmeticOp(IntArithmetic::Add, true), next, Load(c, counter).cell).x = change;
        exits.push_back(c.function.code.size());
        Emit(c, JumpOp(Comparison::Less, CellType::Int, limit.type, false), 0, next, limit.cell)
            .number = limit.constant;
        Store(c, counter, {CellType::Int, next});
        const size_t back = c.function.code.size();
        Emit(c, ScriptOp::Loop);
        JumpTo(c, back, start);
    }
    JumpHere(c, exits);
}

void CompileFor(FunctionCompiler& c, const ScriptStatement& statement) {
    if (IsCountingLoop(c, statement)) {
        CompileCountingLoop(c, statement);
        return;
    }
    const Place counter = ResolvePlace(c, statement.target);
    Store(c, counter, CompileInt(c, statement.value)); // a float starts at a whole number, too
    EndStatement(c);
    CompileLoop(c, statement);
}

// The cases of a switch, also those in an if inside of it. A loop can't be entered in its middle.
void CollectCases(const std::vector<ScriptStatement>& statements,
                  std::vector<const ScriptStatement*>& cases) {
    for (const ScriptStatement& statement : statements) {
        if (statement.kind == StatementKind::Case) {
            cases.push_back(&statement);
        } else if (statement.kind == StatementKind::If) {
            CollectCases(statement.body, cases);
            CollectCases(statement.otherwise, cases);
        }
    }
}

void CompileSwitch(FunctionCompiler& c, const ScriptStatement& statement) {
    std::vector<const ScriptStatement*> cases;
    CollectCases(statement.body, cases);
    std::vector<std::optional<double>> values;
    for (const ScriptStatement* one : cases) {
        values.push_back(EvaluateConstant(c.syntax.nodes, one->value, nullptr));
    }
    const int value = CellOfType(c, CellType::Int, CompileInt(c, statement.value));
    EmitCheck(c);

    // Numbers go through a table, other values are compared in turn.
    ScriptJumpTable* table = nullptr;
    std::vector<size_t> jumps, exits;
    if (std::all_of(values.begin(), values.end(), [](const auto& v) { return v.has_value(); })) {
        table = &c.function.jumpTables.emplace_front();
        Emit(c, ScriptOp::Switch, value).pointer = table;
    } else {
        for (const ScriptStatement* one : cases) {
            const int mark = c.freeCell;
            const NumberOperand operand = CompileInt(c, one->value);
            jumps.push_back(c.function.code.size());
            Emit(c, JumpOp(Comparison::Equal, CellType::Int, operand.type, true), 0, value,
                 operand.cell)
                .number = operand.constant;
            c.freeCell = mark;
        }
        exits.push_back(c.function.code.size());
        Emit(c, ScriptOp::Jump);
    }

    const size_t firstCase = c.cases.size();
    c.breaks.push_back(&exits);
    CompileStatements(c, statement.body);
    c.breaks.pop_back();
    for (size_t i = 0; i < cases.size(); i++) {
        const auto found =
            std::find_if(c.cases.begin() + static_cast<ptrdiff_t>(firstCase), c.cases.end(),
                         [&](const auto& compiled) { return compiled.first == cases[i]; });
        if (table != nullptr) {
            table->cases.emplace_back(ToScriptInt(*values[i]), found->second);
        } else {
            JumpTo(c, jumps[i], found->second);
        }
    }
    if (table != nullptr) {
        table->otherwise = static_cast<int32_t>(c.function.code.size());
        c.lastLabel = c.function.code.size();
        std::stable_sort(table->cases.begin(), table->cases.end(),
                         [](const auto& a, const auto& b) { return a.first < b.first; });
    }
    JumpHere(c, exits);
}

void EmitReturn(FunctionCompiler& c, const NumberOperand& value) {
    if (!c.function.keptArguments.empty()) {
        EmitBuiltinCall(c, KeepArgumentsBuiltin(), AllocateCells(c), 0, 0);
    }
    Emit(c, Combine(ScriptOp::ReturnInt, static_cast<int>(value.type)), value.cell).number =
        value.constant;
    c.needsCheck = false; // the caller looks
}

// "return y / 16 * 20;" gives a float its fraction, but counts in ints for the index of an array.
void CompileReturn(FunctionCompiler& c, const ScriptStatement& statement) {
    if (statement.value >= 0 && c.resultUseCell >= 0 && DiffersAsWhole(c, statement.value)) {
        const std::vector<std::string>& errors = c.compiler.scriptCompileErrors;
        const size_t formerErrors = errors.size();
        const size_t jump = c.function.code.size();
        Emit(c, JumpOp(Comparison::Equal, CellType::Int, CellType::Constant, true), 0,
             c.resultUseCell);
        const int mark = c.freeCell;
        EmitReturn(c, CompileWhole(c, statement.value));
        c.freeCell = mark;
        JumpHere(c, jump);
        if (errors.size() != formerErrors) {
            return; // they would be told twice
        }
    }
    EmitReturn(c, statement.value < 0 ? NumberOperand{} : CompileNumber(c, statement.value));
}

void CompileStatement(FunctionCompiler& c, const ScriptStatement& statement) {
    c.compiler.compileLine = statement.line;
    ScriptLine& line = c.function.lines.emplace_back();
    line.firstInstruction = static_cast<int32_t>(c.function.code.size());
    line.line = ScriptLineOf(c.compiler, statement.line);
    if (const IncludedText* included = FindIncludedText(c.compiler, statement.line)) {
        line.includedText = static_cast<int32_t>(included - c.compiler.includedTexts.data());
        line.includedLine = statement.line - included->firstLine + 1;
    }
    const int mark = c.freeCell;
    switch (statement.kind) {
        case StatementKind::Assignment:
            Assign(c, statement);
            break;
        case StatementKind::Call:
            CompileCallStatement(c, statement);
            break;
        case StatementKind::If:
            CompileIf(c, statement);
            break;
        case StatementKind::For:
            CompileFor(c, statement);
            break;
        case StatementKind::While:
            CompileLoop(c, statement);
            break;
        case StatementKind::Switch:
            CompileSwitch(c, statement);
            break;
        case StatementKind::Case:
            c.cases.emplace_back(&statement, c.function.code.size());
            c.lastLabel = c.function.code.size();
            break;
        case StatementKind::Break:
            if (!c.breaks.empty()) {
                c.breaks.back()->push_back(c.function.code.size());
                Emit(c, ScriptOp::Jump);
            }
            break;
        case StatementKind::Return:
            CompileReturn(c, statement);
            break;
    }
    EndStatement(c);
    c.freeCell = mark;
}

void CompileStatements(FunctionCompiler& c, const std::vector<ScriptStatement>& statements) {
    for (const ScriptStatement& statement : statements) {
        CompileStatement(c, statement);
    }
}

bool ReturnsAny(const FunctionCompiler& c, const std::vector<ScriptStatement>& statements,
                bool (*isMeant)(const FunctionCompiler& c, int node)) {
    return std::ranges::any_of(statements, [&](const ScriptStatement& statement) {
        return (statement.kind == StatementKind::Return && statement.value >= 0 &&
                isMeant(c, statement.value)) ||
               ReturnsAny(c, statement.body, isMeant) ||
               ReturnsAny(c, statement.otherwise, isMeant);
    });
}

// The expression calls a function of the program.
bool CallsScript(const FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    return (node.kind == ExpressionKind::Call && c.program.functionIndices.contains(node.text)) ||
           (node.left >= 0 && CallsScript(c, node.left)) ||
           (node.right >= 0 && CallsScript(c, node.right));
}

// Gives the addresses and the scalar variables their cells.
void LayOutFrame(FunctionCompiler& c) {
    ScriptFunction& function = c.function;
    const int arguments = argumentCells * static_cast<int>(function.parameters.size());
    const auto addCell = [&](ScriptCell cell) {
        function.initialCells.push_back(cell);
        return arguments + static_cast<int>(function.initialCells.size()) - 1;
    };
    if (!function.data.cells.empty()) {
        function.dataCell = addCell({});
    }
    if (!c.program.data.cells.empty()) {
        ScriptCell globals = {};
        globals.pointer = c.program.data.cells.data();
        c.function.globalsCell = addCell(globals);
    }
    const auto isStructure = [](const auto& variable) { return variable.structIndex >= 0; };
    if (std::any_of(function.variables.begin(), function.variables.end(), isStructure) ||
        std::any_of(function.parameters.begin(), function.parameters.end(), isStructure) ||
        std::any_of(c.program.globals.begin(), c.program.globals.end(), isStructure)) {
        function.frameCell = addCell({}); // structures are computed in temporaries
    }
    if (ReturnsAny(c, c.syntax.body, DiffersAsWhole)) {
        c.resultUseCell = addCell({});
    }
    for (size_t i = 0; i < function.parameters.size(); i++) {
        if (function.parameters[i].structIndex == pixelStruct) {
            c.textureCells[i] = addCell({});
        }
    }
    for (ScriptVariable& variable : function.variables) {
        if (variable.kind == ScriptKind::String) {
            function.textCells.push_back(variable.place / static_cast<int>(sizeof(ScriptCell)));
        }
        if (!IsFrameScalar(variable.kind)) {
            continue;
        }
        ScriptCell initial = {};
        initial.i = variable.kind == ScriptKind::Hash ? -1 : 0;
        std::copy(variable.initialData.begin(), variable.initialData.end(),
                  reinterpret_cast<uint8_t*>(&initial));
        variable.place = addCell(initial);
    }
    c.firstTemporary = c.freeCell = c.highestCell =
        arguments + static_cast<int>(function.initialCells.size());
}

bool HasLoop(const std::vector<ScriptStatement>& statements) {
    return std::ranges::any_of(statements, [](const ScriptStatement& statement) {
        return statement.kind == StatementKind::For || statement.kind == StatementKind::While ||
               HasLoop(statement.body) || HasLoop(statement.otherwise);
    });
}

// Functions mostly write to a text only when it is empty or the like. They need no copy before,
// unless they hand it on or look behind its end, where a copy has more room.
bool CanOwnTextsLate(const FunctionCompiler& c) {
    const auto isHarmless = [&](const ExpressionNode& node) {
        if (node.kind == ExpressionKind::Call) {
            return IsQuickCall(c, node);
        }
        if (node.kind != ExpressionKind::Variable || node.link < 0) {
            return node.kind != ExpressionKind::Method;
        }
        const std::optional<FoldedNumber> index = FoldNumbers(c.syntax.nodes, node.link);
        return (index && index->value == 0) ||
               std::ranges::none_of(c.function.parameters, [&](const ScriptParameter& parameter) {
                   return parameter.kind == ScriptKind::String && parameter.name == node.text;
               });
    };
    return c.function.keptArguments.empty() && !HasLoop(c.syntax.body) &&
           std::ranges::all_of(c.syntax.nodes, isHarmless);
}

// String parameters that the function writes to get a copy of their own when they are literals.
void AddOwnTexts(FunctionCompiler& c) {
    std::vector<ScriptInstruction> copies;
    for (size_t i = 0; i < c.function.parameters.size(); i++) {
        if ((c.writtenTexts >> i & 1) != 0 && c.function.parameters[i].kind == ScriptKind::String) {
            ScriptInstruction copy;
            copy.op = static_cast<uint16_t>(ScriptOp::OwnText);
            copy.a = static_cast<uint16_t>(argumentCells * i);
            copy.x = c.ownsTextsLate;
            copies.push_back(copy);
        }
    }
    const auto count = static_cast<int32_t>(copies.size());
    c.function.ownsTexts = count > 0;
    c.function.code.insert(c.function.code.begin(), copies.begin(), copies.end());
    for (ScriptLine& line : c.function.lines) {
        line.firstInstruction += count;
    }
    for (ScriptJumpTable& table : c.function.jumpTables) {
        table.otherwise += count;
        for (auto& [value, instruction] : table.cases) {
            instruction += count;
        }
    }
}

bool GetsText(const FunctionCompiler& c, const std::vector<ScriptStatement>& statements,
              std::string_view name) {
    return std::any_of(statements.begin(), statements.end(), [&](const ScriptStatement& statement) {
        const bool isHere = statement.kind == StatementKind::Assignment &&
                            c.syntax.nodes[statement.target].text == name &&
                            c.syntax.nodes[statement.target].link < 0;
        return isHere || GetsText(c, statement.body, name) ||
               GetsText(c, statement.otherwise, name);
    });
}

void ReportEmptyTexts(FunctionCompiler& c) {
    for (const ScriptVariable& variable : c.function.variables) {
        if (variable.kind == ScriptKind::String && variable.elementCount < 0 &&
            !GetsText(c, c.syntax.body, variable.name)) {
            ReportNode(c, "pointer variable not initialized", variable.name);
        }
    }
}

} // namespace

void FindWholeResults(ScriptCompiler& compiler, std::span<ScriptFunction* const> functions) {
    const auto find = [&](ScriptFunction& function) {
        const FunctionCompiler c = {compiler, *function.program, function, *function.syntax};
        const bool isNew =
            !function.hasWholeResult && ReturnsAny(c, c.syntax.body, MayHaveFraction);
        function.hasWholeResult |= isNew;
        return isNew;
    };
    std::vector<ScriptFunction*> callers; // that return what others do, and so may change later
    for (ScriptFunction* function : functions) {
        const FunctionCompiler c = {compiler, *function->program, *function, *function->syntax};
        if (!find(*function) && ReturnsAny(c, c.syntax.body, CallsScript)) {
            callers.push_back(function);
        }
    }
    for (bool isNew = true; isNew;) { // from both ends, as they often stand in a row
        isNew = false;
        for (ScriptFunction* caller : callers) {
            isNew |= find(*caller);
        }
        std::reverse(callers.begin(), callers.end());
    }
}

void FindKeptArguments(ScriptProgram& program, std::span<ScriptFunction* const> functions) {
    const auto keep = [](ScriptFunction& function, size_t given) {
        if (function.parameters.size() > given) {
            function.keptArguments.assign(argumentCells * function.parameters.size(), {});
        }
    };
    for (const ScriptFunction* caller : functions) {
        const std::vector<ExpressionNode>& nodes = caller->syntax->nodes;
        for (const ExpressionNode& node : nodes) {
            if (node.kind != ExpressionKind::Call || node.text != "executeFunction" ||
                node.link < 0) {
                continue;
            }
            size_t given = 0;
            for (int argument = nodes[node.link].next; argument >= 0;
                 argument = nodes[argument].next) {
                given++;
            }
            const ExpressionNode& name = nodes[node.link];
            const std::string_view text =
                name.kind == ExpressionKind::Text
                    ? program.source->tokens[static_cast<size_t>(name.firstToken)].text
                    : std::string_view();
            for (const auto& function : program.functions) {
                if (text.empty() || text.substr(1, text.size() - 2) == function->name) {
                    keep(*function, given);
                }
            }
        }
    }
}

void CompileScriptFunction(ScriptCompiler& compiler, ScriptFunction& function) {
    FunctionCompiler c = {compiler, *function.program, function, *function.syntax};
    LayOutFrame(c);
    c.ownsTextsLate = CanOwnTextsLate(c);
    if (c.resultUseCell >= 0) {
        Emit(c, ScriptOp::LoadResultUse, c.resultUseCell);
    }
    CompileStatements(c, function.syntax->body);
    EmitReturn(c, {});
    AddOwnTexts(c);
    if (compiler.debugMode) {
        ReportEmptyTexts(c);
    }
    function.frameCells = c.highestCell;
    function.isErrorLogged.assign(function.code.size(), 0);
}
