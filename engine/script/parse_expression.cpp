#include <algorithm>
#include <cmath>

#include "engine/script/arithmetic.h"
#include "engine/script/parser.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int maximumNesting = 200;
constexpr int maximumDepth = 500; // of a tree: a long sum is one
constexpr std::string_view tooLong = "The expression is too long.";
constexpr double largestInt = 2147483647.0;
constexpr double largestColour = 4294967295.0; // colours fill all 32 bits and are negative ints

struct OperatorName {
    std::string_view text;
    BinaryOperation operation;
};

constexpr OperatorName productOperators[] = {{"*", BinaryOperation::Multiply},
                                             {"/", BinaryOperation::Divide},
                                             {"%", BinaryOperation::Remainder},
                                             {"^", BinaryOperation::Cross},
                                             {"|", BinaryOperation::Dot}};
constexpr OperatorName sumOperators[] = {{"+", BinaryOperation::Add},
                                         {"-", BinaryOperation::Subtract}};
constexpr OperatorName shiftOperators[] = {{"<<", BinaryOperation::ShiftLeft},
                                           {">>", BinaryOperation::ShiftRight}};
constexpr OperatorName comparisonOperators[] = {
    {"==", BinaryOperation::Equal},  {"!=", BinaryOperation::NotEqual},
    {"<", BinaryOperation::Less},    {"<=", BinaryOperation::LessEqual},
    {">", BinaryOperation::Greater}, {">=", BinaryOperation::GreaterEqual}};
constexpr OperatorName logicalOperators[] = {{"&&", BinaryOperation::And},
                                             {"||", BinaryOperation::Or}};

std::optional<BinaryOperation> AcceptOperator(ScriptParser& parser,
                                              std::span<const OperatorName> names) {
    const ScriptToken& token = Current(parser);
    if (token.kind != ScriptTokenKind::Symbol) {
        return std::nullopt;
    }
    for (const OperatorName& name : names) {
        if (token.text == name.text) {
            parser.position++;
            return name.operation;
        }
    }
    return std::nullopt;
}

int AddBinary(ScriptParser& parser, BinaryOperation operation, int left, int right) {
    if (left < 0 || right < 0) {
        return -1;
    }
    ExpressionNode node;
    node.kind = ExpressionKind::Binary;
    node.operation = operation;
    node.left = left;
    node.right = right;
    node.firstToken = parser.syntax->nodes[left].firstToken;
    return AddNode(parser, node);
}

void ReportOperand(ScriptParser& parser, size_t start) {
    const size_t end = std::max(start + 1, parser.position);
    ReportHere(parser, "unknown operand or variable not defined...",
               TextOfTokens(parser.source, start, end));
}

int ParseNumber(ScriptParser& parser) {
    const std::string_view text = Current(parser).text;
    ExpressionNode node;
    node.firstToken = static_cast<int>(parser.position);
    parser.position++;
    node.isWhole = text.find('.') == std::string_view::npos;
    const bool isNumber = text.find_first_not_of("0123456789.") == std::string_view::npos &&
                          std::count(text.begin(), text.end(), '.') <= 1;
    node.value = ParseDouble(text);
    if (!isNumber) {
        ReportOperand(parser, node.firstToken);
        return -1;
    }
    if (!node.isWhole) {
        node.value = static_cast<float>(node.value);
    } else if (node.value > largestInt + 1 && node.value <= largestColour) {
        node.value -= largestColour + 1;
    }
    return AddNode(parser, node);
}

int ParseText(ScriptParser& parser) {
    ExpressionNode node;
    node.kind = ExpressionKind::Text;
    node.firstToken = static_cast<int>(parser.position);
    while (Current(parser).kind == ScriptTokenKind::Text) { // texts side by side are one
        parser.position++;
    }
    return AddNode(parser, node);
}

// The arguments' first node. No value: there was an error.
std::optional<int> ParseArguments(ScriptParser& parser) {
    int first = -1, last = -1;
    bool isSound = true;
    if (Accept(parser, ")")) {
        return first;
    }
    size_t start = parser.position;
    int argument = -1;
    do {
        argument = -1;
        start = parser.position;
        if (IsNext(parser, ",") || IsNext(parser, ")")) { // an empty one is 0
            ExpressionNode zero;
            zero.isWhole = true;
            zero.firstToken = static_cast<int>(parser.position);
            argument = AddNode(parser, zero);
        } else {
            argument = ParseExpression(parser);
        }
        if (argument < 0) {
            isSound = false;
        } else if (first < 0) {
            first = last = argument;
        } else {
            parser.syntax->nodes[last].next = argument;
            last = argument;
        }
    } while (Accept(parser, ","));
    TakeAssignment(parser, start, argument);
    if (!Accept(parser, ")")) {
        if (isSound) {
            ReportMissing(parser, "bracket missing ???");
        }
        return std::nullopt;
    }
    return isSound ? std::optional(first) : std::nullopt;
}

bool ParseIndex(ScriptParser& parser, int& index) {
    if (!Accept(parser, "[")) {
        return true;
    }
    index = ParseExpression(parser);
    if (index >= 0 && !Accept(parser, "]")) {
        ReportMissing(parser, "hooks missing ???");
        return false;
    }
    return index >= 0;
}

int ParseCall(ScriptParser& parser, ExpressionNode node) {
    parser.position++;
    const std::optional<int> arguments = ParseArguments(parser);
    if (!arguments) {
        return -1;
    }
    node.link = *arguments;
    return AddNode(parser, node);
}

int ParseSizeof(ScriptParser& parser, ExpressionNode node) {
    parser.position++;
    Accept(parser, "struct");
    node.kind = ExpressionKind::Sizeof;
    node.text = Current(parser).text;
    parser.position += IsAtEnd(parser) ? 0 : 1;
    if (!Accept(parser, ")")) {
        ReportMissing(parser, "bracket missing ???");
        return -1;
    }
    return AddNode(parser, node);
}

// ".pos.x", and the index behind it. The last name before an argument list is a method.
int ParseMembers(ScriptParser& parser, ExpressionNode node) {
    const size_t first = parser.position + 1;
    const auto nameMember = [&](size_t end) {
        if (end == first + 1) {
            node.member = parser.source.tokens[first].text;
        } else if (end > first) {
            parser.source.texts.push_back(TextOfTokens(parser.source, first, end));
            node.member = parser.source.texts.back();
        }
    };
    while (Accept(parser, ".")) {
        if (Current(parser).kind != ScriptTokenKind::Name) {
            ReportOperand(parser, node.firstToken);
            return -1;
        }
        if (Ahead(parser, 1).text == "(") {
            nameMember(parser.position - 1);
            ExpressionNode method;
            method.kind = ExpressionKind::Method;
            method.firstToken = node.firstToken;
            method.text = Current(parser).text;
            method.left = AddNode(parser, node);
            if (method.left < 0) {
                return -1;
            }
            parser.syntax->nodes[method.left].endToken--; // without the point
            parser.position++;
            return ParseCall(parser, method);
        }
        parser.position++;
    }
    nameMember(parser.position);
    return ParseIndex(parser, node.memberSubscript) ? AddNode(parser, node) : -1;
}

int ParseVariable(ScriptParser& parser) {
    ExpressionNode node;
    node.kind = ExpressionKind::Variable;
    node.firstToken = static_cast<int>(parser.position);
    node.text = Current(parser).text;
    parser.position++;
    if (IsNext(parser, "(")) {
        node.kind = ExpressionKind::Call;
        return node.text == "sizeof" ? ParseSizeof(parser, node) : ParseCall(parser, node);
    }
    if (!ParseIndex(parser, node.link) || !ParseIndex(parser, node.secondLink)) {
        return -1;
    }
    return IsNext(parser, ".") ? ParseMembers(parser, node) : AddNode(parser, node);
}

// "a = b + ;" and "if ()" count nothing as 0.
bool EndsExpression(const ScriptParser& parser) {
    return IsNext(parser, ";") || IsNext(parser, ")") || IsNext(parser, "]") || IsNext(parser, ",");
}

int AddZero(ScriptParser& parser) {
    RemarkHere(parser, "nothing stands here, which counts as 0.",
               TextOfTokens(parser.source, parser.position - 1, parser.position + 1));
    ExpressionNode zero;
    zero.isWhole = true;
    zero.firstToken = static_cast<int>(parser.position);
    return AddNode(parser, zero);
}

int ParseUnary(ScriptParser& parser) {
    while (Accept(parser, "+")) { // it says nothing
    }
    const size_t start = parser.position;
    if (!Accept(parser, "-")) {
        return EndsExpression(parser) ? AddZero(parser) : ParseOperand(parser);
    }
    if (++parser.nesting > maximumNesting) {
        StopParsing(parser, tooLong, StatementText(parser, start));
        return -1;
    }
    const int operand = ParseUnary(parser);
    parser.nesting--;
    if (operand < 0) {
        return -1;
    }
    ExpressionNode node;
    node.kind = ExpressionKind::Negate;
    node.left = operand;
    node.firstToken = static_cast<int>(start);
    return AddNode(parser, node);
}

// These group to the right: 100/10*5 is 100/(10*5).
int ParseProduct(ScriptParser& parser) {
    const int left = ParseUnary(parser);
    if (left < 0) {
        return -1;
    }
    const std::optional<BinaryOperation> operation = AcceptOperator(parser, productOperators);
    if (!operation) {
        return left;
    }
    if (++parser.nesting > maximumNesting) {
        StopParsing(parser, tooLong, StatementText(parser, parser.position));
        return -1;
    }
    const int right = ParseProduct(parser);
    parser.nesting--;
    return AddBinary(parser, *operation, left, right);
}

int ParseSum(ScriptParser& parser) {
    int left = ParseProduct(parser);
    while (left >= 0) {
        std::optional<BinaryOperation> operation = AcceptOperator(parser, sumOperators);
        const ScriptTokenKind behind = Ahead(parser, 1).kind;
        const bool isOperand = behind == ScriptTokenKind::Name ||
                               behind == ScriptTokenKind::Number || Ahead(parser, 1).text == "(";
        // a--b is a - -b, but a line that starts with -- is a statement of its own.
        if (!operation && isOperand && !Current(parser).startsLine && Accept(parser, "--")) {
            operation = BinaryOperation::Add;
        }
        if (!operation) {
            break;
        }
        left = AddBinary(parser, *operation, left, ParseProduct(parser));
    }
    return left;
}

int ParseShift(ScriptParser& parser) {
    int left = ParseSum(parser);
    while (left >= 0) {
        const std::optional<BinaryOperation> operation = AcceptOperator(parser, shiftOperators);
        if (!operation) {
            break;
        }
        left = AddBinary(parser, *operation, left, ParseSum(parser));
    }
    return left;
}

int ParseComparison(ScriptParser& parser) {
    const int left = ParseShift(parser);
    if (left < 0) {
        return -1;
    }
    const std::optional<BinaryOperation> operation = AcceptOperator(parser, comparisonOperators);
    return operation ? AddBinary(parser, *operation, left, ParseShift(parser)) : left;
}

} // namespace

void TakeAssignment(ScriptParser& parser, size_t start, int value) {
    if (value < 0 || !IsNext(parser, "=")) {
        return;
    }
    for (int depth = 0; !IsAtEnd(parser); parser.position++) {
        if (IsNext(parser, ";") || IsNext(parser, "{") || IsNext(parser, "}") ||
            (IsNext(parser, ")") && depth == 0)) {
            break;
        }
        depth += IsNext(parser, "(") ? 1 : IsNext(parser, ")") ? -1 : 0;
    }
    const std::vector<std::string>& errors = parser.compiler.scriptCompileErrors;
    const size_t former = errors.size();
    ReportOperand(parser, start);
    parser.harmlessErrors += errors.size() - former; // none when the list is full
    ExpressionNode zero;
    zero.isWhole = true;
    zero.firstToken = static_cast<int>(start);
    zero.endToken = static_cast<int>(parser.position);
    parser.syntax->nodes[value] = zero;
}

int AddNode(ScriptParser& parser, const ExpressionNode& node) {
    std::vector<ExpressionNode>& nodes = parser.syntax->nodes;
    int depth = 0;
    for (const int child : {node.left, node.right, node.secondLink, node.memberSubscript}) {
        depth = std::max(depth, child < 0 ? 0 : nodes[child].depth);
    }
    for (int child = node.link; child >= 0; child = nodes[child].next) {
        depth = std::max(depth, nodes[child].depth);
    }
    if (depth >= maximumDepth) {
        StopParsing(parser, tooLong, StatementText(parser, parser.position));
        return -1;
    }
    nodes.push_back(node);
    nodes.back().depth = depth + 1;
    nodes.back().endToken = static_cast<int>(parser.position);
    return static_cast<int>(nodes.size()) - 1;
}

int ParseOperand(ScriptParser& parser) {
    const size_t start = parser.position;
    if (Accept(parser, "(")) {
        const int inside = ParseExpression(parser);
        TakeAssignment(parser, start + 1, inside);
        if (inside >= 0 && !Accept(parser, ")")) {
            ReportMissing(parser, "bracket missing ???");
            return -1;
        }
        return inside;
    }
    switch (Current(parser).kind) {
        case ScriptTokenKind::Number:
            return ParseNumber(parser);
        case ScriptTokenKind::Text:
            return ParseText(parser);
        case ScriptTokenKind::Name:
            return ParseVariable(parser);
        case ScriptTokenKind::Symbol:
        case ScriptTokenKind::End:
            break;
    }
    if (IsNext(parser, "!")) {
        ReportHere(parser, "there is no '!', write 'a == 0' for 'not a'...",
                   TextOfTokens(parser.source, start, start + 2));
        return -1;
    }
    ReportOperand(parser, start);
    return -1;
}

// && and || have the same rank and group to the right: a && b || c is a && (b || c).
int ParseExpression(ScriptParser& parser) {
    if (++parser.nesting > maximumNesting) {
        StopParsing(parser, tooLong, StatementText(parser, parser.position));
        return -1;
    }
    int result = ParseComparison(parser);
    if (result >= 0) {
        if (const auto operation = AcceptOperator(parser, logicalOperators)) {
            result = AddBinary(parser, *operation, result, ParseExpression(parser));
        }
    }
    parser.nesting--;
    return result;
}

std::optional<FoldedNumber> FoldNumbers(const std::vector<ExpressionNode>& nodes, int index) {
    const ExpressionNode& node = nodes[index];
    if (node.kind == ExpressionKind::Number) {
        return FoldedNumber{node.value, node.isWhole && std::fabs(node.value) <= largestInt + 1};
    }
    if (node.kind == ExpressionKind::Negate && nodes[node.left].kind == ExpressionKind::Number) {
        const std::optional<FoldedNumber> number = FoldNumbers(nodes, node.left);
        return FoldedNumber{-number->value, number->isWhole};
    }
    if (node.kind != ExpressionKind::Binary || node.operation == BinaryOperation::Subtract ||
        node.operation > BinaryOperation::Remainder) {
        return std::nullopt;
    }
    const std::optional<FoldedNumber> left = FoldNumbers(nodes, node.left);
    const std::optional<FoldedNumber> right = left ? FoldNumbers(nodes, node.right) : std::nullopt;
    if (!right) {
        return std::nullopt;
    }
    const bool areWhole = left->isWhole && right->isWhole;
    const bool isRemainder = node.operation == BinaryOperation::Remainder;
    if (isRemainder || (areWhole && node.operation != BinaryOperation::Divide)) {
        const auto operation =
            isRemainder ? IntArithmetic::Remainder : static_cast<IntArithmetic>(node.operation);
        return FoldedNumber{static_cast<double>(CalculateWrapped(
                                operation, ToScriptInt(left->value), ToScriptInt(right->value))),
                            isRemainder};
    }
    return FoldedNumber{
        Calculate(static_cast<Arithmetic>(node.operation), left->value, right->value), false};
}

std::optional<double> EvaluateConstant(const std::vector<ExpressionNode>& nodes, int index,
                                       const ScriptApi* api) {
    const ExpressionNode& node = nodes[index];
    switch (node.kind) {
        case ExpressionKind::Number:
            return node.value;
        case ExpressionKind::Negate: {
            const std::optional<double> value = EvaluateConstant(nodes, node.left, api);
            return value ? std::optional(-*value) : std::nullopt;
        }
        case ExpressionKind::Variable: {
            if (api == nullptr || node.link >= 0 || !node.member.empty()) {
                return std::nullopt;
            }
            const auto found = api->nameIndices.find(node.text);
            if (found == api->nameIndices.end() || !api->names[found->second].isConstant) {
                return std::nullopt;
            }
            return api->names[found->second].value;
        }
        case ExpressionKind::Call: {
            struct Name {
                std::string_view text;
                MathFunction function;
            };
            constexpr Name names[] = {{"cos", MathFunction::Cosp},  {"sin", MathFunction::Sinp},
                                      {"tan", MathFunction::Tan},   {"atn", MathFunction::Atan},
                                      {"atan", MathFunction::Atan}, {"abs", MathFunction::Abs},
                                      {"sqrt", MathFunction::Sqrt}};
            const auto* name = std::find_if(std::begin(names), std::end(names),
                                            [&](const Name& n) { return n.text == node.text; });
            if (name == std::end(names) || node.link < 0) {
                return std::nullopt;
            }
            const std::optional<double> value = EvaluateConstant(nodes, node.link, api);
            return value ? std::optional(CalculateMath(name->function, *value)) : std::nullopt;
        }
        case ExpressionKind::Binary: {
            if (const std::optional<FoldedNumber> folded = FoldNumbers(nodes, index)) {
                return folded->value;
            }
            const std::optional<double> left = EvaluateConstant(nodes, node.left, api);
            const std::optional<double> right = EvaluateConstant(nodes, node.right, api);
            if (!left || !right) {
                return std::nullopt;
            }
            if (node.operation <= BinaryOperation::Divide) {
                return Calculate(static_cast<Arithmetic>(node.operation), *left, *right);
            }
            if (node.operation == BinaryOperation::Remainder) {
                return CalculateWrapped(IntArithmetic::Remainder, ToScriptInt(*left),
                                        ToScriptInt(*right));
            }
            return std::nullopt;
        }
        case ExpressionKind::Text:
        case ExpressionKind::Method:
        case ExpressionKind::Sizeof:
            break;
    }
    return std::nullopt;
}
