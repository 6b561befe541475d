#include "engine/shader/effect_code.h"

#include <algorithm>
#include <utility>

#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

// Of parentheses, products and blocks within each other.
constexpr int maxNesting = 200;

struct CodeParser {
    const std::vector<EffectToken>& tokens;
    CodeReading& reading;
    size_t next = 0;
    size_t statementStart = 0;
    int nesting = 0;
    bool isComparing = false; // the right side of a comparison is read
};

const EffectToken& Peek(const CodeParser& parser, size_t ahead = 0) {
    return parser.tokens[std::min(parser.next + ahead, parser.tokens.size() - 1)];
}

bool IsName(const EffectToken& token) {
    return token.kind == EffectToken::Kind::Name;
}

bool AtEnd(const CodeParser& parser) {
    return Peek(parser).kind == EffectToken::Kind::End;
}

// From the start of one text to the end of another. After an error one may be missing.
std::string_view TextFromTo(std::string_view first, std::string_view last) {
    if (!first.data() || !last.data()) {
        return first;
    }
    return {first.data(), static_cast<size_t>(last.data() + last.size() - first.data())};
}

// From the token with this index to the last one that was taken.
std::string_view TextSince(const CodeParser& parser, size_t first) {
    if (parser.next <= first) {
        return {};
    }
    return TextFromTo(parser.tokens[first].text, parser.tokens[parser.next - 1].text);
}

// Notes the first error and ends the reading.
void Fail(CodeParser& parser, EffectErrorKind kind, int line, std::string_view text) {
    if (!parser.reading.error) {
        parser.reading.error = {kind, line, StripBlanks(text), {}};
    }
    parser.next = parser.tokens.size() - 1;
}

// The text of the error is the statement up to its end or its first brace.
void FailStatement(CodeParser& parser, EffectErrorKind kind = EffectErrorKind::Syntax) {
    if (parser.reading.error) { // what follows it isn't read
        parser.next = parser.tokens.size() - 1;
        return;
    }
    size_t last = parser.statementStart;
    const auto ends = [&](const EffectToken& token) {
        return token.kind == EffectToken::Kind::End || token == ";" || token == "{" || token == "}";
    };
    while (!ends(parser.tokens[last]) && !ends(parser.tokens[last + 1])) {
        last++;
    }
    const EffectToken& first = parser.tokens[parser.statementStart];
    Fail(parser, kind, first.line, TextFromTo(first.text, parser.tokens[last].text));
}

bool TakeIf(CodeParser& parser, std::string_view text) {
    if (AtEnd(parser) || Peek(parser) != text) {
        return false;
    }
    parser.next++;
    return true;
}

void Expect(CodeParser& parser, std::string_view text) {
    if (!TakeIf(parser, text)) {
        FailStatement(parser);
    }
}

std::string_view TakeName(CodeParser& parser) {
    if (!IsName(Peek(parser))) {
        FailStatement(parser);
        return {};
    }
    return parser.tokens[parser.next++].text;
}

// False when the code is nested too deeply.
bool Enter(CodeParser& parser) {
    if (++parser.nesting > maxNesting) {
        FailStatement(parser);
        return false;
    }
    return true;
}

// ---- Expressions ----

Expression ParseExpression(CodeParser& parser);
Expression ParseProduct(CodeParser& parser);

Expression Combine(ExpressionKind kind, Expression left, Expression right) {
    Expression result;
    result.kind = kind;
    result.text = TextFromTo(left.text, right.text);
    result.parts.push_back(std::move(left));
    result.parts.push_back(std::move(right));
    return result;
}

bool IsComparison(std::string_view sign) {
    constexpr std::string_view signs[] = {"<", ">", "<=", ">=", "==", "!="};
    return std::ranges::find(signs, sign) != std::end(signs);
}

bool IsCondition(const Expression& expression) {
    const ExpressionKind kind = expression.kind;
    return kind == ExpressionKind::Compare ||
           ((kind == ExpressionKind::And || kind == ExpressionKind::Or) &&
            std::ranges::all_of(expression.parts, IsCondition));
}

// Whether the '|' that comes next joins two comparisons, as in "x<1|y<2", and is no dot product.
bool JoinsComparisons(const CodeParser& parser) {
    constexpr std::string_view ends[] = {"|", "&", "||", "&&", ",", ";", "{", "}"};
    int depth = 0;
    for (size_t i = parser.next + 1; i < parser.tokens.size(); i++) {
        const EffectToken& token = parser.tokens[i];
        depth += token == "(" ? 1 : token == ")" ? -1 : 0;
        if (depth < 0 || (depth == 0 && std::ranges::find(ends, token.text) != std::end(ends))) {
            return false;
        }
        if (IsComparison(token.text)) {
            return true;
        }
    }
    return false;
}

void ParseArguments(CodeParser& parser, Expression& call) {
    Expect(parser, "(");
    if (TakeIf(parser, ")")) {
        return;
    }
    do {
        call.parts.push_back(ParseExpression(parser));
    } while (TakeIf(parser, ","));
    Expect(parser, ")");
}

// A name, an element of an array or a call.
Expression ParseNamed(CodeParser& parser) {
    const size_t start = parser.next;
    Expression result;
    result.kind = ExpressionKind::Name;
    result.name = TakeName(parser);
    if (Peek(parser) == "." && IsName(Peek(parser, 1)) && Peek(parser, 2) == "(") {
        parser.next++;
        result.variant = TakeName(parser);
    }
    if (Peek(parser) == "(") {
        result.kind = ExpressionKind::Call;
        ParseArguments(parser, result);
    } else if (TakeIf(parser, "[")) {
        result.kind = ExpressionKind::Index;
        result.parts.push_back(ParseExpression(parser));
        Expect(parser, "]");
    }
    result.text = TextSince(parser, start);
    return result;
}

Expression ParsePrimary(CodeParser& parser) {
    const size_t start = parser.next;
    Expression result;
    if (Peek(parser).kind == EffectToken::Kind::Number) {
        result.name = parser.tokens[parser.next++].text;
        if (std::ranges::count(result.name, '.') > 1) {
            FailStatement(parser);
        }
    } else if (TakeIf(parser, "(")) {
        result = ParseExpression(parser);
        Expect(parser, ")");
    } else {
        result = ParseNamed(parser);
    }
    while (TakeIf(parser, ".")) {
        if (result.kind == ExpressionKind::Group) {
            FailStatement(parser);
            break;
        }
        const bool isNamed =
            result.kind == ExpressionKind::Name || result.kind == ExpressionKind::Index;
        if (!isNamed || !result.selector.empty()) {
            Expression group;
            group.kind = ExpressionKind::Group;
            group.parts.push_back(std::move(result));
            result = std::move(group);
        }
        result.selector = TakeName(parser);
    }
    result.text = TextSince(parser, start);
    return result;
}

Expression ParseUnary(CodeParser& parser) {
    const size_t start = parser.next;
    if (!TakeIf(parser, "-")) {
        return ParsePrimary(parser);
    }
    Expression result;
    result.kind = ExpressionKind::Negative;
    if (Enter(parser)) {
        result.parts.push_back(ParseUnary(parser));
    }
    parser.nesting--;
    result.text = TextSince(parser, start);
    return result;
}

// "*4", "*3" or "*2" in front of a matrix.
std::optional<ExpressionKind> TransformAhead(const CodeParser& parser) {
    if (Peek(parser) != "*" || !IsName(Peek(parser, 2))) {
        return std::nullopt;
    }
    const EffectToken& size = Peek(parser, 1);
    return size == "4"   ? std::optional(ExpressionKind::Transform4)
           : size == "3" ? std::optional(ExpressionKind::Transform3)
           : size == "2" ? std::optional(ExpressionKind::Transform2)
                         : std::nullopt;
}

Expression ParseProduct(CodeParser& parser) {
    constexpr std::pair<std::string_view, ExpressionKind> signs[] = {
        {"*", ExpressionKind::Product},
        {"/", ExpressionKind::Quotient},
        {"|", ExpressionKind::Dot},
        {"^", ExpressionKind::Cross},
    };
    Expression result = ParseUnary(parser);
    const int nesting = parser.nesting;
    while (const std::optional<ExpressionKind> transform = TransformAhead(parser)) {
        if (!Enter(parser)) {
            break;
        }
        parser.next += 2;
        result = Combine(*transform, std::move(result), ParsePrimary(parser));
    }
    parser.nesting = nesting;
    if (Peek(parser) == "|" &&
        (IsCondition(result) || (parser.isComparing && JoinsComparisons(parser)))) {
        return result;
    }
    for (const auto& [sign, kind] : signs) {
        if (TakeIf(parser, sign)) {
            if (Enter(parser)) {
                result = Combine(kind, std::move(result), ParseProduct(parser));
            }
            parser.nesting--;
            return result;
        }
    }
    return result;
}

Expression ParseSum(CodeParser& parser) {
    Expression result = ParseProduct(parser);
    if (Peek(parser) != "+" && Peek(parser) != "-") {
        return result;
    }
    Expression sum;
    sum.kind = ExpressionKind::Sum;
    sum.parts.push_back(std::move(result));
    while (Peek(parser) == "+" || Peek(parser) == "-") {
        const bool subtracted = parser.tokens[parser.next++] == "-";
        sum.parts.push_back(ParseProduct(parser));
        sum.parts.back().subtracted = subtracted;
    }
    sum.text = TextFromTo(sum.parts.front().text, sum.parts.back().text);
    return sum;
}

Expression ParseComparison(CodeParser& parser) {
    Expression result = ParseSum(parser);
    if (IsComparison(Peek(parser).text)) {
        const std::string_view sign = parser.tokens[parser.next++].text;
        const bool wasComparing = std::exchange(parser.isComparing, true);
        result = Combine(ExpressionKind::Compare, std::move(result), ParseSum(parser));
        parser.isComparing = wasComparing;
        result.name = sign;
    }
    return result;
}

// Comparisons with signs between them, from the one that binds least.
Expression ParseJoined(CodeParser& parser, size_t level = 0) {
    constexpr std::pair<std::string_view, ExpressionKind> signs[] = {
        {"||", ExpressionKind::Or},
        {"&&", ExpressionKind::And},
        {"|", ExpressionKind::Or},
        {"&", ExpressionKind::And},
    };
    if (level == std::size(signs)) {
        return ParseComparison(parser);
    }
    Expression result = ParseJoined(parser, level + 1);
    if (TakeIf(parser, signs[level].first)) {
        if (Enter(parser)) {
            result = Combine(signs[level].second, std::move(result), ParseJoined(parser, level));
        }
        parser.nesting--;
    }
    return result;
}

Expression ParseExpression(CodeParser& parser) {
    Expression result;
    const bool wasComparing = std::exchange(parser.isComparing, false);
    if (Enter(parser)) {
        result = ParseJoined(parser);
    }
    parser.nesting--;
    parser.isComparing = wasComparing;
    return result;
}

// ---- Statements ----

void ParseStatements(CodeParser& parser, std::vector<Statement>& statements);

// What a call stands for, by how the vertices are animated. %s is the first argument, %m the
// matrix, which bones replace.
struct PlacingCall {
    std::string_view name;
    bool hasMatrix;
    std::string_view plain;
    std::string_view morphing;
    std::string_view skinning;
};

constexpr std::string_view skinnedPosition =
    "%s = iWeights.xxxx*iPos*4PALETTE[iWIndices.x] + iWeights.yyyy*iPos*4PALETTE[iWIndices.y]"
    " + iWeights.zzzz*iPos*4PALETTE[iWIndices.z] + iWeights.wwww*iPos*4PALETTE[iWIndices.w];";
constexpr std::string_view skinnedNormal =
    "%s = iWeights.xxxx*iNorm*3PALETTE[iWIndices.x] + iWeights.yyyy*iNorm*3PALETTE[iWIndices.y]"
    " + iWeights.zzzz*iNorm*3PALETTE[iWIndices.z] + iWeights.wwww*iNorm*3PALETTE[iWIndices.w];"
    "%s = normalise(%s);";

constexpr PlacingCall placingCalls[] = {
    {"GetPositionMatrix", true, "%s = iPos *4 %m;", "%s = interpolate(iPos,iPos2,Interpolant,%m);",
     skinnedPosition},
    {"GetNormalMatrix", true, "%s = iNorm *3 %m;",
     "%s = normal_interpolate(iNorm,iNorm2,Interpolant,%m);%s = normalise(%s);", skinnedNormal},
    {"GetPosition", false, "%s.xyz = iPos.xyz;%s.w=1.0;",
     "%s = interpolate_base(iPos,iPos2,Interpolant);", skinnedPosition},
    {"GetNormal", false, "%s.xyz = iNorm.xyz;%s.w=0.0;",
     "%s = normal_interpolate_base(iNorm,iNorm2,Interpolant);%s = normalise(%s);", skinnedNormal},
};

const PlacingCall* PlacingCallAhead(const CodeParser& parser) {
    const auto found = std::ranges::find(placingCalls, Peek(parser).text, &PlacingCall::name);
    return found != std::end(placingCalls) && Peek(parser, 1) == "(" ? found : nullptr;
}

std::string Replaced(std::string_view text, std::string_view placeholder, std::string_view value) {
    std::string result(text);
    for (size_t at = 0; (at = result.find(placeholder, at)) != std::string::npos;) {
        result.replace(at, placeholder.size(), value);
        at += value.size();
    }
    return result;
}

void ParsePlacingCall(CodeParser& parser, const PlacingCall& call,
                      std::vector<Statement>& statements) {
    const EffectToken& name = Peek(parser);
    Expression arguments;
    parser.next++;
    ParseArguments(parser, arguments);
    if (parser.reading.error) {
        return;
    }
    const auto isPlace = [](const Expression& argument) {
        return argument.kind == ExpressionKind::Name || argument.kind == ExpressionKind::Index;
    };
    if (arguments.parts.size() < (call.hasMatrix ? 2 : 1) ||
        !std::ranges::all_of(arguments.parts, isPlace)) {
        Fail(parser, EffectErrorKind::Syntax, name.line, {});
        parser.reading.error->text = "Illegal call of function.";
        return;
    }
    const std::string_view callText = TextSince(parser, parser.statementStart);
    TakeIf(parser, ";");

    const int mode = parser.reading.vertexAnimMode;
    std::string text(mode == 1 ? call.morphing : mode == 2 ? call.skinning : call.plain);
    text = Replaced(text, "%s", arguments.parts[0].text);
    if (call.hasMatrix) {
        text = Replaced(text, "%m", arguments.parts[1].text);
    }
    parser.reading.texts.push_back(std::make_unique<std::string>(std::move(text)));
    EffectReader reader{*parser.reading.texts.back()};
    std::vector<EffectToken> tokens = ReadEffectTokens(reader);
    for (EffectToken& token : tokens) {
        token.line = name.line;
    }
    CodeParser inner{tokens, parser.reading};
    const size_t first = statements.size();
    ParseStatements(inner, statements);
    for (size_t i = first; i < statements.size(); i++) {
        statements[i].text = callText;
    }
}

void ParseStatement(CodeParser& parser, std::vector<Statement>& statements);

// What an if or else applies to: a block or one statement.
void ParseBody(CodeParser& parser, std::vector<Statement>& body) {
    if (TakeIf(parser, "{")) {
        ParseStatements(parser, body);
        Expect(parser, "}");
    } else {
        ParseStatement(parser, body);
    }
}

bool HasComparison(const Expression& condition) {
    return condition.kind == ExpressionKind::Compare ||
           ((condition.kind == ExpressionKind::And || condition.kind == ExpressionKind::Or) &&
            std::ranges::any_of(condition.parts, HasComparison));
}

// A value alone holds where it isn't 0.
void CompareValues(Expression& condition) {
    if (condition.kind == ExpressionKind::And || condition.kind == ExpressionKind::Or) {
        std::ranges::for_each(condition.parts, CompareValues);
    } else if (condition.kind != ExpressionKind::Compare) {
        Expression zero;
        zero.name = "0";
        zero.text = condition.text;
        condition = Combine(ExpressionKind::Compare, std::move(condition), std::move(zero));
        condition.name = "!=";
    }
}

// An if needs a comparison, a loop can go on as long as a value isn't 0.
Expression ParseCondition(CodeParser& parser, bool needsComparison) {
    Expect(parser, "(");
    Expression condition = ParseExpression(parser);
    const bool isClosed = !parser.reading.error && TakeIf(parser, ")");
    if (!isClosed) {
        parser.reading.error.reset();
        FailStatement(parser, EffectErrorKind::Condition);
    } else if (needsComparison && !HasComparison(condition)) {
        Fail(parser, EffectErrorKind::Condition, parser.tokens[parser.statementStart].line,
             TextSince(parser, parser.statementStart));
    }
    CompareValues(condition);
    return condition;
}

void ParseIf(CodeParser& parser, Statement& statement) {
    statement.kind = StatementKind::If;
    parser.next++;
    statement.value = ParseCondition(parser, true);
    statement.text = TextSince(parser, parser.statementStart);
    ParseBody(parser, statement.body);
    if (TakeIf(parser, "else")) {
        ParseBody(parser, statement.otherwise);
    }
}

void ParseLoop(CodeParser& parser, Statement& statement) {
    statement.kind =
        parser.tokens[parser.next++] == "rep" ? StatementKind::Repeat : StatementKind::While;
    if (statement.kind == StatementKind::While) {
        statement.value = ParseCondition(parser, false);
    } else {
        Expect(parser, "(");
        const std::string_view count = Peek(parser).text;
        if (Peek(parser).kind != EffectToken::Kind::Number || count.size() > 9 ||
            count.find_first_not_of("0123456789") != count.npos) {
            FailStatement(parser);
        } else {
            statement.count = ParseInt(count);
            parser.next++;
            Expect(parser, ")");
        }
    }
    statement.text = TextSince(parser, parser.statementStart);
    TakeIf(parser, ";");
    ParseStatements(parser, statement.body);
    if (!TakeIf(parser, "endrep") && !TakeIf(parser, "endwhile")) {
        Fail(parser, EffectErrorKind::Loop, statement.line, statement.text);
    }
    Expect(parser, ";");
}

// True when the statement is the word alone.
bool ParseWord(CodeParser& parser, Statement& statement) {
    constexpr std::pair<std::string_view, StatementKind> words[] = {
        {"break", StatementKind::Break},
        {"continue", StatementKind::Continue},
        {"discard", StatementKind::Discard},
    };
    for (const auto& [word, kind] : words) {
        if (Peek(parser) == word && Peek(parser, 1) == ";") {
            statement.kind = kind;
            statement.text = word;
            parser.next += 2;
            return true;
        }
    }
    return false;
}

void ParseAssignment(CodeParser& parser, Statement& statement) {
    constexpr std::pair<std::string_view, ExpressionKind> signs[] = {
        {"=", ExpressionKind::Number}, // the value as it stands
        {"+=", ExpressionKind::Sum},     {"-=", ExpressionKind::Sum},
        {"*=", ExpressionKind::Product}, {"/=", ExpressionKind::Quotient},
    };
    statement.value = ParseExpression(parser);
    statement.kind = StatementKind::Result;
    for (const auto& [sign, kind] : signs) {
        if (!TakeIf(parser, sign)) {
            continue;
        }
        statement.kind = StatementKind::Assign;
        statement.target = std::move(statement.value);
        statement.value = ParseExpression(parser);
        if (kind != ExpressionKind::Number) {
            statement.value = Combine(kind, statement.target, std::move(statement.value));
            statement.value.parts[1].subtracted = sign == "-=";
        }
        if (statement.target.kind != ExpressionKind::Name &&
            statement.target.kind != ExpressionKind::Index) {
            FailStatement(parser);
        }
        break;
    }
    statement.text = TextSince(parser, parser.statementStart);
    const bool endsBody = statement.kind == StatementKind::Result && Peek(parser) == "}";
    if (!endsBody) {
        Expect(parser, ";");
    }
}

void ParseStatement(CodeParser& parser, std::vector<Statement>& statements) {
    const size_t outerStart = std::exchange(parser.statementStart, parser.next);
    Statement statement;
    statement.line = Peek(parser).line;
    if (!Enter(parser)) {
        return;
    }
    if (const PlacingCall* call = PlacingCallAhead(parser)) {
        ParsePlacingCall(parser, *call, statements);
    } else {
        if (Peek(parser) == "if" && Peek(parser, 1) == "(") {
            ParseIf(parser, statement);
        } else if ((Peek(parser) == "rep" || Peek(parser) == "while") && Peek(parser, 1) == "(") {
            ParseLoop(parser, statement);
        } else if (!ParseWord(parser, statement)) {
            ParseAssignment(parser, statement);
        }
        statements.push_back(std::move(statement));
    }
    parser.nesting--;
    parser.statementStart = outerStart;
}

// Up to what ends a block or loop.
void ParseStatements(CodeParser& parser, std::vector<Statement>& statements) {
    while (!AtEnd(parser) && Peek(parser) != "}" && Peek(parser) != "endrep" &&
           Peek(parser) != "endwhile") {
        if (!TakeIf(parser, ";")) {
            ParseStatement(parser, statements);
        }
    }
}

// ---- Functions ----

// Components of a type word such as "vec3"; 0: it is none. One that begins with "io" lets the
// function change what it is given.
int TypeWidth(std::string_view word) {
    if (word.starts_with("io")) {
        word.remove_prefix(2);
    }
    if (word == "float") {
        return 1;
    }
    const bool isVector = word.starts_with("float") || word.starts_with("vec");
    const std::string_view name = word.substr(0, word.size() - isVector);
    const int width = isVector ? word.back() - '0' : 0;
    return (name == "float" || name == "vec" || name == "vector") && width >= 2 && width <= 4
               ? width
               : 0;
}

// The type word in front of a name; without one there are four components.
int TakeType(CodeParser& parser) {
    if (!IsName(Peek(parser, 1))) {
        return 4;
    }
    const int width = TypeWidth(TakeName(parser));
    if (width == 0) {
        FailStatement(parser);
    }
    return width;
}

FunctionSource ParseFunction(CodeParser& parser) {
    FunctionSource function;
    parser.statementStart = parser.next;
    function.line = Peek(parser).line;
    function.width = TakeType(parser);
    const size_t nameAt = parser.next;
    function.name = TakeName(parser);
    Expect(parser, "(");
    while (!TakeIf(parser, ")") && !AtEnd(parser)) {
        FunctionParameter parameter;
        parameter.changes = IsName(Peek(parser, 1)) && Peek(parser).text.starts_with("io");
        parameter.width = TakeType(parser);
        parameter.name = TakeName(parser);
        function.parameters.push_back(parameter);
        if (Peek(parser) != ")") {
            Expect(parser, ",");
        }
    }
    function.header = TextSince(parser, nameAt);
    Expect(parser, "{");
    ParseStatements(parser, function.body);
    Expect(parser, "}");
    return function;
}

void EndReading(CodeParser& parser) {
    if (!AtEnd(parser)) { // a brace or the end of a loop that nothing began
        parser.statementStart = parser.next;
        FailStatement(parser,
                      Peek(parser) == "}" ? EffectErrorKind::Syntax : EffectErrorKind::Loop);
    }
}

} // namespace

std::vector<Statement> ReadStatements(EffectReader& reader, CodeReading& reading) {
    const std::vector<EffectToken> tokens = ReadEffectTokens(reader);
    CodeParser parser{tokens, reading};
    std::vector<Statement> statements;
    ParseStatements(parser, statements);
    EndReading(parser);
    return statements;
}

std::vector<FunctionSource> ReadFunctions(EffectReader& reader, CodeReading& reading) {
    const std::vector<EffectToken> tokens = ReadEffectTokens(reader);
    CodeParser parser{tokens, reading};
    std::vector<FunctionSource> functions;
    while (!AtEnd(parser)) {
        functions.push_back(ParseFunction(parser));
        if (!reading.error && !TakeIf(parser, ";")) {
            const FunctionSource& function = functions.back();
            Fail(parser, EffectErrorKind::SemicolonInBraces, function.line, function.header);
        }
    }
    return functions;
}

std::vector<FunctionSource> ReadMacros(EffectReader& reader, CodeReading& reading) {
    const std::vector<EffectToken> tokens = ReadEffectTokens(reader);
    CodeParser parser{tokens, reading};
    std::vector<FunctionSource> macros;
    while (!AtEnd(parser)) {
        if (!TakeIf(parser, ";")) {
            macros.push_back(ParseFunction(parser));
        }
    }
    return macros;
}
