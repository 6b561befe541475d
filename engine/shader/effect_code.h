#pragma once

// Statements and expressions of the effect language. All texts point into the source.
//
// The language's own rules:
//   a - b + c        is (a - b) + c
//   a / b * c        is a / (b * c): whatever stands right of * / | ^ is worked out first
//   u | v   u ^ v    dot and cross product of three components
//   v *4 M  *3  *2   v through the matrix M; through its rotation alone; as a texture coordinate
//   sample.xy(0, c)  a function's variant, which some have

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/effect_state.h"
#include "engine/shader/effect_tokens.h"

enum class ExpressionKind : uint8_t {
    Number,
    Name,
    Index, // parts: the array, the index
    Call,
    Group, // parts: what stands in parentheses, when a selector follows it
    Negative,
    Sum, // of two parts or more
    Product,
    Quotient,
    Dot,
    Cross,
    Transform4,
    Transform3,
    Transform2,
    Compare, // name: the sign
    And,
    Or
};

struct Expression {
    ExpressionKind kind = ExpressionKind::Number;
    bool subtracted = false;   // a part of a sum that is taken away
    std::string_view name;     // number, name or function
    std::string_view variant;  // of a function
    std::string_view selector; // the components taken, without the point; empty: all
    std::string_view text;     // all of it
    std::vector<Expression> parts;
};

enum class StatementKind : uint8_t {
    Assign, // target, value
    If,     // value, body, otherwise
    Repeat, // count, body
    While,  // value, body
    Break,
    Continue,
    Discard,
    Result // value: what a function or macro gives
};

struct Statement {
    StatementKind kind = StatementKind::Assign;
    int line = 0;
    std::string_view text;
    Expression target;
    Expression value;
    int count = 0;
    std::vector<Statement> body;
    std::vector<Statement> otherwise;
};

struct FunctionParameter {
    std::string_view name;
    int width = 4;        // components
    bool changes = false; // the function writes to what it is given
};

// A function of the shader, or a macro, whose body takes the place of its call.
struct FunctionSource {
    std::string_view name;
    std::string_view header; // name and parameters
    int line = 0;
    int width = 4; // components of the result
    std::vector<FunctionParameter> parameters;
    std::vector<Statement> body;
};

// How code is read.
struct CodeReading {
    int vertexAnimMode = 0;
    std::vector<std::unique_ptr<std::string>> texts; // that stand in for calls such as GetPosition
    std::optional<EffectError> error;                // the first one
};

// Reads the code up to the next section head. An error is left in the reading.
std::vector<Statement> ReadStatements(EffectReader& reader, CodeReading& reading);
std::vector<FunctionSource> ReadFunctions(EffectReader& reader, CodeReading& reading);
std::vector<FunctionSource> ReadMacros(EffectReader& reader, CodeReading& reading);
