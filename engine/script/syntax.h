#pragma once

// A function between reading and compiling: statements and expressions as trees.

#include <optional>
#include <string_view>
#include <vector>

#include "engine/script/api.h"
#include "engine/script/program.h"
#include "engine/script/source_stream.h"

enum class ExpressionKind : uint8_t {
    Number,
    Text,
    Variable, // name[link][secondLink].member[memberSubscript]
    Call,     // text(link, ...): the arguments hang together by their next
    Method,   // left.text(link, ...)
    Negate,   // left
    Sizeof,   // text
    Binary,   // left operation right
};

enum class BinaryOperation : uint8_t {
    Add,
    Subtract,
    Multiply,
    Divide,
    Remainder,
    Cross,
    Dot,
    ShiftLeft,
    ShiftRight,
    Equal,
    NotEqual,
    Less,
    LessEqual,
    Greater,
    GreaterEqual,
    And,
    Or,
};

// Nodes refer to each other by their index; -1: none.
struct ExpressionNode {
    ExpressionKind kind = ExpressionKind::Number;
    BinaryOperation operation = BinaryOperation::Add;
    bool isWhole = false; // a number without a point
    int left = -1, right = -1;
    int link = -1, secondLink = -1, memberSubscript = -1;
    int next = -1;
    int depth = 1; // of the tree below it
    double value = 0;
    std::string_view text;   // name
    std::string_view member; // "pos.x" for a member of a member
    int firstToken = 0, endToken = 0;
};

enum class StatementKind : uint8_t {
    Assignment, // target operation value; without an operation: target = value
    Call,       // value
    If,         // condition, body, otherwise
    For,        // target = value; condition; step; body
    While,      // condition, body
    Switch,     // value, body
    Case,       // value
    Break,
    Return, // value, or -1
};

struct ScriptStatement {
    StatementKind kind = StatementKind::Assignment;
    int line = 0;
    int target = -1, value = -1, condition = -1;
    bool hasOperation = false;
    BinaryOperation operation = BinaryOperation::Add; // of += and its like
    std::vector<ScriptStatement> body;
    std::vector<ScriptStatement> otherwise; // of If; of For: its step, an assignment
};

struct ScriptFunctionSyntax {
    std::vector<ExpressionNode> nodes;
    std::vector<ScriptStatement> body;
};

// A number, or what + * / % make of numbers without a variable between them.
struct FoldedNumber {
    double value = 0;
    bool isWhole = false; // written without a point, or a remainder
};
std::optional<FoldedNumber> FoldNumbers(const std::vector<ExpressionNode>& nodes, int node);

// The value of an expression of numbers and constants. No value: it has others.
std::optional<double> EvaluateConstant(const std::vector<ExpressionNode>& nodes, int node,
                                       const ScriptApi* api);
