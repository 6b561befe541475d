#pragma once

// Shared by the files that read the source: program, declarations, statements and expressions.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/script/compiler.h"
#include "engine/script/syntax.h"

struct ScriptParser {
    ScriptCompiler& compiler;
    ScriptProgram& program;
    ScriptSource& source;
    size_t position = 0;
    ScriptFunction* function = nullptr;     // null: outside of functions
    ScriptFunctionSyntax* syntax = nullptr; // takes the expressions
    int nesting = 0;
    int elseIfs = 0;           // around the statement
    int statementCount = 0;    // of the function
    size_t harmlessErrors = 0; // after which the trees are whole
    bool stopped = false;      // after an error that leaves no sense in the rest
};

inline const ScriptToken& Current(const ScriptParser& parser) {
    return parser.source.tokens[parser.position];
}
const ScriptToken& Ahead(const ScriptParser& parser, size_t count);

bool IsNext(const ScriptParser& parser, std::string_view text);
// Steps over the token if it is next.
bool Accept(ScriptParser& parser, std::string_view text);
bool IsAtEnd(const ScriptParser& parser);

// The token's line counts for the message. The plain form leaves out the function.
void ReportHere(ScriptParser& parser, std::string_view message, std::string_view text);
void ReportHerePlain(ScriptParser& parser, std::string_view message, std::string_view text);
// The same where something is missing behind the last token, whose line counts then.
void ReportMissing(ScriptParser& parser, std::string_view message);
void ReportMissingSemicolon(ScriptParser& parser, std::string_view statement);
// For what compiles, but hardly as it was meant: a line in the log.
void RemarkHere(ScriptParser& parser, std::string_view remark, std::string_view text);
// Reports the error and gives up on the rest of the source.
void StopParsing(ScriptParser& parser, std::string_view message, std::string_view text);

// The statement from the token at the start to the next semicolon, for messages.
std::string StatementText(const ScriptParser& parser, size_t start);
// Goes behind the next semicolon, but not out of the block.
void SkipStatement(ScriptParser& parser);

// "a = 3" inside of parentheses is no condition: reports it when it comes from the start on, and
// makes the value's node a 0, so that the rest still makes sense.
void TakeAssignment(ScriptParser& parser, size_t start, int value);
// An expression's node, or -1 after an error that was reported.
int ParseExpression(ScriptParser& parser);
// One operand: a variable, a call, a number.
int ParseOperand(ScriptParser& parser);
int AddNode(ScriptParser& parser, const ExpressionNode& node);

bool IsDeclaration(const ScriptParser& parser);
// Reads one declaration. Values that are no plain numbers become statements of the function.
void ParseDeclaration(ScriptParser& parser, std::vector<ScriptStatement>* statements);
void ParseStructDefinition(ScriptParser& parser);
// From behind the opening to behind the closing parenthesis. No value: it is no list of parameters.
std::optional<std::vector<ScriptParameter>> ParseParameterList(
    const std::vector<ScriptToken>& tokens, size_t& position,
    const std::vector<ScriptStructDefinition>& structs);

// The statements up to the function's closing brace.
void ParseFunctionBody(ScriptParser& parser);
