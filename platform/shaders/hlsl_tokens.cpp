#include "platform/shaders/hlsl_tokens.h"

#include <algorithm>

namespace {

// glslang calls itself for each level; a thread's usual 8 MB of stack hold ten times as much. The
// validator takes seconds for several hundred.
constexpr size_t maximumNesting = 100; // brackets in brackets and if ... else if ... else if ...
constexpr size_t maximumStatementTokens = 1000;
// Each level of { { 1, 2 }, { 3, 4 } } doubles the time that glslang takes.
constexpr size_t maximumValueNesting = 8;

bool IsDigit(char letter) {
    return letter >= '0' && letter <= '9';
}

bool IsWordLetter(char letter) {
    return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') || letter == '_' ||
           IsDigit(letter);
}

// The offset behind the blank, comment or preprocessor line that starts here, or start itself.
size_t SkipSpace(std::string_view source, size_t start) {
    const std::string_view rest = source.substr(start);
    size_t length = 0;
    if (rest.starts_with("/*")) {
        length = std::min(rest.find("*/", 2), rest.size() - 2) + 2;
    } else if (rest.starts_with("//")) {
        length = rest.find('\n');
    } else if (rest.starts_with('#')) {
        length = rest.find('\n');
        while (length != std::string_view::npos && rest[length - 1] == '\\') {
            length = rest.find('\n', length + 1);
        }
    } else {
        length = rest.find_first_not_of(" \t\r\n");
    }
    return start + std::min(length, rest.size());
}

} // namespace

bool IsHlslWord(std::string_view token) {
    return IsWordLetter(token[0]) && !IsDigit(token[0]);
}

std::vector<HlslToken> ReadHlslTokens(std::string_view source) {
    std::vector<HlslToken> tokens;
    size_t at = 0;
    while (at < source.size()) {
        const size_t next = SkipSpace(source, at);
        if (next > at) {
            at = next;
            continue;
        }
        size_t end = at + 1;
        const bool isNumber = IsDigit(source[at]);
        while (IsWordLetter(source[at]) && end < source.size() &&
               (IsWordLetter(source[end]) || (isNumber && source[end] == '.'))) {
            ++end;
        }
        tokens.push_back({source.substr(at, end - at), at});
        at = end;
    }
    return tokens;
}

std::optional<HlslProblem> PairHlslBrackets(std::vector<HlslToken>& tokens) {
    struct Level {
        size_t bracket = 0;      // index of its token
        size_t valueNesting = 0; // braces of values from here outwards
        size_t elseCount = 0;    // in the statement that is being read
    };
    std::vector<Level> levels(1); // the first one is outside of all brackets
    size_t elseCount = 0;         // of all levels
    size_t statementTokens = 0;
    for (size_t k = 0; k < tokens.size(); ++k) {
        const std::string_view token = tokens[k].text;
        if (token == "(" || token == "[" || token == "{") {
            const size_t around = levels.back().valueNesting;
            const bool isValue = around > 0 || (k > 0 && tokens[k - 1].text == "=");
            levels.push_back({k, token == "{" && isValue ? around + 1 : around, 0});
        } else if (token == ")" || token == "]" || token == "}") {
            const size_t opening = levels.back().bracket;
            const std::string_view expected = token == ")" ? "(" : token == "]" ? "[" : "{";
            if (levels.size() == 1 || tokens[opening].text != expected) {
                return HlslProblem{tokens[k].offset, "'" + std::string(token) + "' : unexpected"};
            }
            tokens[k].partner = opening;
            tokens[opening].partner = k;
            elseCount -= levels.back().elseCount;
            levels.pop_back();
        } else if (token == "else") {
            ++levels.back().elseCount;
            ++elseCount;
        }
        ++statementTokens;
        if (levels.size() + elseCount > maximumNesting ||
            statementTokens > maximumStatementTokens ||
            levels.back().valueNesting > maximumValueNesting) {
            return HlslProblem{tokens[k].offset, "the program is nested too deeply"};
        }

        const bool inBrackets = levels.size() > 1 && tokens[levels.back().bracket].text != "{";
        if (!inBrackets && (token == ";" || token == "{" || token == "}")) {
            statementTokens = 0;
            if (token != "{" && (k + 1 == tokens.size() || tokens[k + 1].text != "else")) {
                elseCount -= levels.back().elseCount;
                levels.back().elseCount = 0;
            }
        }
    }
    if (levels.size() > 1) {
        const HlslToken& token = tokens[levels.back().bracket];
        return HlslProblem{token.offset, "'" + std::string(token.text) + "' : never closed"};
    }
    return std::nullopt;
}

std::string HlslMessage(std::string_view source, const HlslProblem& problem) {
    const std::string_view before = source.substr(0, problem.offset);
    const auto line = std::count(before.begin(), before.end(), '\n') + 1;
    const size_t column = before.size() - (before.rfind('\n') + 1) + 1;
    return "(" + std::to_string(line) + "," + std::to_string(column) + "): " + problem.text;
}
