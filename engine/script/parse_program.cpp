#include <algorithm>

#include "engine/script/parser.h"

namespace {

constexpr int maximumBlockDepth = 100;
constexpr int maximumElseIfs = 1000;    // that don't count as blocks inside of each other
constexpr int maximumStatements = 8192; // of a function

bool ParseStatement(ScriptParser& parser, std::vector<ScriptStatement>& statements);

ScriptStatement NewStatement(const ScriptParser& parser, StatementKind kind) {
    ScriptStatement statement;
    statement.kind = kind;
    statement.line = Current(parser).line;
    return statement;
}

void AddStatement(ScriptParser& parser, std::vector<ScriptStatement>& statements,
                  ScriptStatement statement) {
    if (++parser.statementCount <= maximumStatements) {
        statements.push_back(std::move(statement));
    } else if (parser.statementCount == maximumStatements + 1) {
        ReportHere(parser, "Maximum number of lines in a function reached.", "");
    }
}

// A statement ends at a semicolon. One that is missing at the end of a line is reported, but what
// follows still makes sense.
void EndStatement(ScriptParser& parser, size_t start) {
    if (Accept(parser, ";") || parser.stopped) {
        return;
    }
    if (Current(parser).startsLine || IsNext(parser, "}")) {
        ReportMissingSemicolon(parser, TextOfTokens(parser.source, start, parser.position));
        return;
    }
    const std::string text = StatementText(parser, start);
    const bool isParenthesis = IsNext(parser, ")") || IsNext(parser, "]");
    ReportHere(parser,
               IsNext(parser, ")")   ? "bracket missing ???"
               : IsNext(parser, "]") ? "hooks missing ???"
                                     : "definition syntax error...",
               isParenthesis ? "" : text);
    SkipStatement(parser);
}

// Statements in braces, or a single one.
void ParseBlock(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    if (++parser.nesting > maximumBlockDepth) {
        StopParsing(parser, "Maximum number of blocks inside of each other reached.",
                    StatementText(parser, parser.position));
        return;
    }
    if (!Accept(parser, "{")) {
        ParseStatement(parser, statements);
    } else {
        while (!parser.stopped && !Accept(parser, "}")) {
            ParseStatement(parser, statements);
        }
    }
    parser.nesting--;
}

// "(value)". -1: an error that was reported.
int ParseHeader(ScriptParser& parser, size_t start) {
    if (!Accept(parser, "(")) {
        ReportHere(parser, "syntax error...", StatementText(parser, start));
        return -1;
    }
    const size_t first = parser.position;
    const int value = ParseExpression(parser);
    TakeAssignment(parser, first, value);
    if (value >= 0 && !Accept(parser, ")")) {
        ReportMissing(parser, "bracket missing ???");
        return -1;
    }
    return value;
}

struct AssignmentName {
    std::string_view text;
    bool hasOperation;
    BinaryOperation operation;
};

constexpr AssignmentName assignmentNames[] = {
    {"=", false, BinaryOperation::Add},      {"+=", true, BinaryOperation::Add},
    {"-=", true, BinaryOperation::Subtract}, {"*=", true, BinaryOperation::Multiply},
    {"/=", true, BinaryOperation::Divide},   {"++", true, BinaryOperation::Add},
    {"--", true, BinaryOperation::Subtract}};

const AssignmentName* FindAssignment(std::string_view text) {
    const auto* found = std::find_if(std::begin(assignmentNames), std::end(assignmentNames),
                                     [&](const AssignmentName& name) { return name.text == text; });
    return found == std::end(assignmentNames) ? nullptr : found;
}

bool IsStep(const AssignmentName& name) {
    return name.text == "++" || name.text == "--";
}

int AddOne(ScriptParser& parser) {
    ExpressionNode one;
    one.isWhole = true;
    one.value = 1;
    one.firstToken = static_cast<int>(parser.position);
    return AddNode(parser, one);
}

// "x = 1", "x++", "++x", "f(x)". False: there is no such thing here; nothing was reported.
bool ParseAction(ScriptParser& parser, ScriptStatement& statement) {
    const AssignmentName* name = FindAssignment(Current(parser).text);
    if (name != nullptr && IsStep(*name)) {
        parser.position++;
        statement.target = ParseOperand(parser);
        statement.value = AddOne(parser);
    } else {
        const int first = ParseOperand(parser);
        name = FindAssignment(Current(parser).text);
        if (name == nullptr) {
            const bool isCall =
                first >= 0 && (parser.syntax->nodes[first].kind == ExpressionKind::Call ||
                               parser.syntax->nodes[first].kind == ExpressionKind::Method);
            statement.kind = StatementKind::Call;
            statement.value = first;
            return isCall || first < 0;
        }
        parser.position++;
        statement.target = first;
        statement.value = IsStep(*name) ? AddOne(parser) : ParseExpression(parser);
    }
    statement.hasOperation = name->hasOperation;
    statement.operation = name->operation;
    return true;
}

void ParseIf(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    ScriptStatement statement = NewStatement(parser, StatementKind::If);
    const size_t start = parser.position++;
    statement.condition = ParseHeader(parser, start);
    if (statement.condition < 0) {
        SkipStatement(parser);
        return;
    }
    ParseBlock(parser, statement.body);
    size_t semicolons = 0;
    while (Ahead(parser, semicolons).text == ";") {
        semicolons++;
    }
    if (Ahead(parser, semicolons).text == "else") {
        parser.position += semicolons + 1;
        if (IsNext(parser, "if") && parser.elseIfs < maximumElseIfs) {
            parser.elseIfs++;
            ParseIf(parser, statement.otherwise);
            parser.elseIfs--;
        } else {
            ParseBlock(parser, statement.otherwise);
        }
    }
    AddStatement(parser, statements, std::move(statement));
}

void ParseWhile(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    ScriptStatement statement = NewStatement(parser, StatementKind::While);
    const size_t start = parser.position++;
    statement.condition = ParseHeader(parser, start);
    if (statement.condition < 0) {
        SkipStatement(parser);
        return;
    }
    ParseBlock(parser, statement.body);
    AddStatement(parser, statements, std::move(statement));
}

// "(i = 0; i < n; i++)". Whatever name stands in the last part of ++, --, += or -=, the step is
// that of the loop's variable.
bool ParseForHeader(ScriptParser& parser, ScriptStatement& statement) {
    if (!Accept(parser, "(")) {
        return false;
    }
    statement.target = ParseOperand(parser);
    if (statement.target < 0 || !Accept(parser, "=")) {
        return false;
    }
    statement.value = ParseExpression(parser);
    if (statement.value < 0 || !Accept(parser, ";")) {
        return false;
    }
    statement.condition = ParseExpression(parser);
    if (statement.condition < 0 || !Accept(parser, ";")) {
        return false;
    }
    ScriptStatement step = NewStatement(parser, StatementKind::Assignment);
    if (!ParseAction(parser, step) || step.kind != StatementKind::Assignment || step.value < 0) {
        return false;
    }
    if (step.hasOperation) {
        step.target = statement.target;
    } else if (step.target < 0) {
        return false;
    }
    statement.otherwise.push_back(std::move(step));
    return Accept(parser, ")");
}

void ParseFor(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    ScriptStatement statement = NewStatement(parser, StatementKind::For);
    const size_t start = parser.position++;
    const size_t errors = parser.compiler.scriptCompileErrors.size();
    if (!ParseForHeader(parser, statement)) {
        if (parser.compiler.scriptCompileErrors.size() == errors) {
            ReportHere(parser, "syntax error...", StatementText(parser, start));
        }
        while (!parser.stopped && !IsAtEnd(parser) && !IsNext(parser, "{") &&
               !IsNext(parser, "}") && !Current(parser).startsLine) {
            parser.position++;
        }
        return;
    }
    ParseBlock(parser, statement.body);
    AddStatement(parser, statements, std::move(statement));
}

void ParseSwitch(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    ScriptStatement statement = NewStatement(parser, StatementKind::Switch);
    const size_t start = parser.position++;
    statement.value = ParseHeader(parser, start);
    if (statement.value < 0 || !IsNext(parser, "{")) {
        if (statement.value >= 0) {
            ReportHere(parser, "bad argument...", StatementText(parser, start));
        }
        SkipStatement(parser);
        return;
    }
    ParseBlock(parser, statement.body);
    AddStatement(parser, statements, std::move(statement));
}

void ParseCase(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    ScriptStatement statement = NewStatement(parser, StatementKind::Case);
    const size_t start = parser.position++;
    statement.value = ParseExpression(parser);
    if (statement.value >= 0 && Accept(parser, ":")) {
        AddStatement(parser, statements, std::move(statement));
        return;
    }
    if (statement.value >= 0) {
        ReportHere(parser, "syntax error...", StatementText(parser, start));
    }
    SkipStatement(parser);
}

void ParseReturn(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    ScriptStatement statement = NewStatement(parser, StatementKind::Return);
    const size_t start = parser.position++;
    if (!IsNext(parser, ";") && !IsNext(parser, "}") && !Current(parser).startsLine) {
        if (parser.function->isParallel) {
            ReportHere(parser, "parallels can not return a value", StatementText(parser, start));
        }
        statement.value = ParseExpression(parser);
        if (statement.value < 0) {
            SkipStatement(parser);
            return;
        }
    }
    // Older scripts often have no semicolon here.
    if (!Current(parser).startsLine && !IsNext(parser, "}")) {
        EndStatement(parser, start);
    } else {
        Accept(parser, ";");
    }
    AddStatement(parser, statements, std::move(statement));
}

bool IsResultType(std::string_view word) {
    return word == "void" || word == "int" || word == "float" || word == "parallel";
}

// "int name(" inside a function: the brace that closes it is missing.
bool IsFunctionHeader(const ScriptParser& parser) {
    return IsResultType(Current(parser).text) && Ahead(parser, 1).kind == ScriptTokenKind::Name &&
           Ahead(parser, 2).text == "(";
}

void ParseActionStatement(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    const size_t start = parser.position;
    const size_t errors = parser.compiler.scriptCompileErrors.size();
    ScriptStatement statement = NewStatement(parser, StatementKind::Assignment);
    const bool isAction = ParseAction(parser, statement);
    if (parser.compiler.scriptCompileErrors.size() != errors) {
        SkipStatement(parser);
        return;
    }
    if (!isAction) {
        if (!IsNext(parser, "~")) { // an old hint to the compiler
            parser.position = start;
            ReportHerePlain(parser, "definition syntax error...", StatementText(parser, start));
        }
        SkipStatement(parser);
        return;
    }
    // The end of its line is enough for an assignment.
    if (statement.kind == StatementKind::Call || !Current(parser).startsLine) {
        EndStatement(parser, start);
    }
    AddStatement(parser, statements, std::move(statement));
}

bool ParseStatement(ScriptParser& parser, std::vector<ScriptStatement>& statements) {
    const ScriptToken& token = Current(parser);
    if (IsAtEnd(parser)) {
        StopParsing(parser, "syntax error...", "");
    } else if (Accept(parser, ";")) {
        return true;
    } else if (token.text == "{") {
        ParseBlock(parser, statements);
    } else if (token.text == "}") {
        // The statement of a block without braces is missing.
        ReportHere(parser, "syntax error...", "");
        return false;
    } else if (token.text == "if") {
        ParseIf(parser, statements);
    } else if (token.text == "while") {
        ParseWhile(parser, statements);
    } else if (token.text == "for") {
        ParseFor(parser, statements);
    } else if (token.text == "switch") {
        ParseSwitch(parser, statements);
    } else if (token.text == "case") {
        ParseCase(parser, statements);
    } else if (token.text == "return") {
        ParseReturn(parser, statements);
    } else if (token.text == "break" &&
               (Ahead(parser, 1).text == ";" || Ahead(parser, 1).startsLine)) {
        ScriptStatement statement = NewStatement(parser, StatementKind::Break);
        const size_t start = parser.position++;
        EndStatement(parser, start);
        AddStatement(parser, statements, std::move(statement));
    } else if (token.text == "else") {
        StopParsing(parser, "no if matching else...", "");
    } else if (IsFunctionHeader(parser)) {
        StopParsing(parser, "brace missing ???", StatementText(parser, parser.position));
    } else if (token.text == "struct" && Ahead(parser, 2).text == "{") {
        StopParsing(parser, "structure definition inside function...",
                    StatementText(parser, parser.position));
    } else if (IsDeclaration(parser)) {
        ParseDeclaration(parser, &statements);
    } else {
        ParseActionStatement(parser, statements);
    }
    return !parser.stopped;
}

// "int name(": the position of the name, or 0. "int a" and a header on the next line are two
// things.
size_t FindFunctionName(const ScriptParser& parser) {
    size_t count = 0;
    while ((Ahead(parser, count).kind == ScriptTokenKind::Name ||
            (count > 0 && Ahead(parser, count).text == "*")) &&
           (count == 0 || !Ahead(parser, count).startsLine ||
            IsResultType(Ahead(parser, count - 1).text))) {
        count++;
    }
    return Ahead(parser, count).text == "(" && count > 0 && Ahead(parser, count - 1).text != "*"
               ? parser.position + count - 1
               : 0;
}

bool IsEntryName(std::string_view name) {
    return name == "OPEN" || name == "LOOP" || name == "CLOSE";
}

void AddFunction(ScriptParser& parser, std::unique_ptr<ScriptFunction> function) {
    ScriptProgram& program = parser.program;
    function->program = &program;
    const std::string_view name = function->name;
    function->isEntry = IsEntryName(name);
    if (!function->isEntry) {
        program.functionIndices.try_emplace(name, static_cast<int>(program.functions.size()));
        program.functions.push_back(std::move(function));
    } else {
        (name == "OPEN"   ? program.OPEN
         : name == "LOOP" ? program.LOOP
                          : program.CLOSE) = std::move(function);
    }
}

void ParseFunction(ScriptParser& parser, size_t namePosition) {
    const size_t start = parser.position;
    bool hasType = false;
    auto function = std::make_unique<ScriptFunction>();
    for (size_t i = start; i < namePosition; i++) {
        const std::string_view word = parser.source.tokens[i].text;
        function->isParallel |= word == "parallel";
        hasType |= function->isParallel;
        constexpr std::string_view types[] = {"void", "int", "float"};
        const auto isIn = [&](std::string_view type) { return word.find(type) != word.npos; };
        if (const auto* type = std::ranges::find_if(types, isIn); type != std::end(types)) {
            function->signature = *type; // with the parameters it tells all of the header
            hasType = true;
        }
    }
    function->name = parser.source.tokens[namePosition].text;
    parser.position = namePosition + 2;
    if (!hasType) {
        ReportHere(parser, "error definition function...", StatementText(parser, start));
    }
    function->syntax = std::make_unique<ScriptFunctionSyntax>();
    if (IsEntryName(function->name)) { // they get no arguments, whatever stands there
        while (!IsAtEnd(parser) && !IsNext(parser, ")") && !IsNext(parser, "{")) {
            parser.position++;
        }
    }
    auto parameters =
        ParseParameterList(parser.source.tokens, parser.position, parser.program.structs);
    if (!parameters || !IsNext(parser, "{")) {
        parser.position = namePosition; // what follows may stand far below
        StopParsing(parser, "error defining function...", function->name);
        return;
    }
    if (parameters->size() > maximumParameters) {
        parser.position = namePosition;
        StopParsing(parser, "Maximum number of parameters of a function reached.", function->name);
        return;
    }
    function->parameters = std::move(*parameters);
    if (function->isParallel && !function->parameters.empty()) {
        ReportHerePlain(parser, "parallels can not have parameters...",
                        StatementText(parser, start));
    }
    parser.function = function.get();
    parser.compiler.compileFunctionName = function->name;
    AddFunction(parser, std::move(function));
    ParseFunctionBody(parser);
    parser.function = nullptr;
    parser.compiler.compileFunctionName = "main code";
}

// After a mistake outside of functions: what stands on its line, or a function's header and body.
void SkipDefinition(ScriptParser& parser) {
    const auto skipPair = [&](std::string_view open, std::string_view close) {
        int depth = 0;
        do {
            depth += IsNext(parser, open) ? 1 : IsNext(parser, close) ? -1 : 0;
            parser.position++;
        } while (depth > 0 && !IsAtEnd(parser));
    };
    const size_t start = parser.position;
    while (!IsAtEnd(parser) && !IsNext(parser, "}") && !Accept(parser, ";")) {
        if (IsNext(parser, "{")) {
            skipPair("{", "}");
            return;
        }
        if (Current(parser).startsLine && parser.position > start) {
            return;
        }
        if (IsNext(parser, "(")) {
            skipPair("(", ")");
        } else {
            parser.position++;
        }
    }
}

// A brace too many hides the functions below it. A program that is whole without them runs.
void ReportTextBehindProgram(ScriptParser& parser) {
    size_t behind = 1;
    while (Ahead(parser, behind).text == "}" || Ahead(parser, behind).text == ";") {
        behind++;
    }
    if (!IsNext(parser, "}") || Ahead(parser, behind).kind == ScriptTokenKind::End) {
        return;
    }
    const ScriptProgram& program = parser.program;
    if (program.OPEN != nullptr && program.LOOP != nullptr && program.CLOSE != nullptr) {
        RemarkHere(parser, "one brace too many: what stands below it is passed over.", "}");
    } else {
        ReportHerePlain(parser, "one brace too many...", "}");
    }
}

void ParseTopLevel(ScriptParser& parser, ScriptFunctionSyntax& syntax) {
    const size_t start = parser.position;
    parser.syntax = &syntax;
    if (const size_t name = FindFunctionName(parser); name > start) {
        ParseFunction(parser, name);
    } else if (name == start) {
        ReportHere(parser, "error definition function...", StatementText(parser, start));
        SkipDefinition(parser);
    } else if (IsNext(parser, "struct") && Ahead(parser, 2).text == "{") {
        ParseStructDefinition(parser);
    } else if (IsDeclaration(parser)) {
        ParseDeclaration(parser, nullptr);
    } else if (!Accept(parser, ";")) {
        ReportHerePlain(parser, "definition syntax error...", StatementText(parser, start));
        SkipDefinition(parser);
    }
    // Whatever happened, go on.
    if (parser.position == start && !IsNext(parser, "}")) {
        parser.position++;
    }
}

} // namespace

const ScriptToken& Ahead(const ScriptParser& parser, size_t count) {
    return parser.source.tokens[std::min(parser.position + count, parser.source.tokens.size() - 1)];
}

bool IsNext(const ScriptParser& parser, std::string_view text) {
    const ScriptToken& token = Current(parser);
    return token.kind != ScriptTokenKind::Text && token.text == text;
}

bool Accept(ScriptParser& parser, std::string_view text) {
    const bool isNext = IsNext(parser, text);
    parser.position += isNext ? 1 : 0;
    return isNext;
}

bool IsAtEnd(const ScriptParser& parser) {
    return Current(parser).kind == ScriptTokenKind::End;
}

void ReportHere(ScriptParser& parser, std::string_view message, std::string_view text) {
    // Behind the text stand the program's closing brace and the end, in lines that nobody sees.
    const std::vector<ScriptToken>& tokens = parser.source.tokens;
    const size_t behindText = std::min<size_t>(IsAtEnd(parser) ? 2 : 0, parser.position);
    parser.compiler.compileLine = tokens[parser.position - behindText].line;
    ReportCompileError(parser.compiler, message, text);
}

void ReportHerePlain(ScriptParser& parser, std::string_view message, std::string_view text) {
    parser.compiler.compileLine = Current(parser).line;
    ReportCompileErrorPlain(parser.compiler, message, text);
}

void ReportMissing(ScriptParser& parser, std::string_view message) {
    parser.compiler.compileLine = parser.source.tokens[parser.position - 1].line;
    ReportCompileError(parser.compiler, message, "");
}

void ReportMissingSemicolon(ScriptParser& parser, std::string_view statement) {
    parser.compiler.compileLine = parser.source.tokens[parser.position - 1].line;
    ReportCompileErrorPlain(parser.compiler, "missing semicolon...", statement);
}

void RemarkHere(ScriptParser& parser, std::string_view remark, std::string_view text) {
    // The program's opening brace stands on a line of its own before the text.
    PrintScriptDebug(parser.program.state,
                     "In line " +
                         std::to_string(ScriptLineOf(parser.compiler, Current(parser).line) - 1) +
                         ", \"" + std::string(text) + "\": " + std::string(remark));
}

void StopParsing(ScriptParser& parser, std::string_view message, std::string_view text) {
    if (!parser.stopped) {
        ReportHere(parser, message, text);
    }
    parser.stopped = true;
    parser.position = parser.source.tokens.size() - 1;
}

std::string StatementText(const ScriptParser& parser, size_t start) {
    const std::vector<ScriptToken>& tokens = parser.source.tokens;
    size_t end = start;
    while (tokens[end].kind != ScriptTokenKind::End && tokens[end].text != ";" &&
           tokens[end].text != "{" && tokens[end].text != "}" &&
           (end == start || !tokens[end].startsLine)) {
        end++;
    }
    return TextOfTokens(parser.source, start, end);
}

void SkipStatement(ScriptParser& parser) {
    while (!IsAtEnd(parser) && !IsNext(parser, "{") && !IsNext(parser, "}")) {
        if (Accept(parser, ";")) {
            return;
        }
        parser.position++;
    }
}

void ParseFunctionBody(ScriptParser& parser) {
    parser.syntax = parser.function->syntax.get();
    parser.statementCount = 0;
    parser.nesting = 0;
    ParseBlock(parser, parser.syntax->body);
}

bool ParseScriptSource(ScriptCompiler& compiler, ScriptProgram& program,
                       ScriptSourceStream& stream) {
    program.source = stream.source;
    if (stream.source->isBroken) {
        return false;
    }
    ScriptParser parser = {compiler, program, *stream.source, stream.position};
    ScriptFunctionSyntax syntax;
    // The program is what stands in the first pair of braces.
    while (!IsAtEnd(parser) && !IsNext(parser, "{")) {
        parser.position++;
    }
    if (Accept(parser, "{")) {
        while (!IsAtEnd(parser) && !IsNext(parser, "}")) {
            ParseTopLevel(parser, syntax);
        }
        ReportTextBehindProgram(parser);
    }
    stream.position = parser.position;
    return !parser.stopped && compiler.scriptCompileErrors.size() <= parser.harmlessErrors;
}

void ParseFunctionText(ScriptCompiler& compiler, ScriptFunction& function,
                       ScriptSourceStream& stream) {
    ScriptParser parser = {compiler, *function.program, *stream.source, stream.position};
    function.syntax = std::make_unique<ScriptFunctionSyntax>();
    parser.function = &function;
    compiler.compileFunctionName = function.name;
    while (!IsAtEnd(parser) && !IsNext(parser, "{") && !Accept(parser, "(")) {
        parser.position++;
    }
    if (!function.isEntry && !IsNext(parser, "{")) {
        // Callers were compiled for the old parameters, so only their names can change.
        auto parameters =
            ParseParameterList(parser.source.tokens, parser.position, parser.program.structs);
        const auto isSameType = [](const ScriptParameter& a, const ScriptParameter& b) {
            return a.kind == b.kind && a.structIndex == b.structIndex;
        };
        if (!parameters || !std::ranges::equal(*parameters, function.parameters, isSameType)) {
            StopParsing(parser, "error defining function...", function.name);
            return;
        }
        function.parameters = std::move(*parameters);
    }
    while (!IsAtEnd(parser) && !IsNext(parser, "{")) {
        parser.position++;
    }
    ParseFunctionBody(parser);
    stream.position = parser.position;
}
