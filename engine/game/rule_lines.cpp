#include "engine/game/rule_lines.h"

#include <algorithm>

#include "platform/basics/text_scan.h"

namespace {

struct Rule {
    std::string_view conditions, actions;
};

std::optional<Rule> CurrentRule(const RuleLines& rules) {
    const size_t colon = rules.currentLine ? rules.currentLine->find(':') : std::string::npos;
    if (colon == std::string::npos) {
        return std::nullopt;
    }
    const std::string_view line = *rules.currentLine;
    return Rule{line.substr(0, colon), line.substr(colon + 1)};
}

int LastMissingAction(const RuleLines& rules, const Rule& rule, int valueIfNone) {
    int value = valueIfNone;
    for (const RuleAction& action : rules.actions) {
        if (rule.actions.find(action.word) == std::string_view::npos) {
            value = action.value;
        }
    }
    return value;
}

} // namespace

void SetCurrentRuleLine(RuleLines& rules, int number, std::string_view line) {
    std::string text(line);
    std::ranges::replace(text, '\t', ' ');
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
    rules.currentLineNumber = number;
    rules.currentLine = std::move(text);
}

int GotoLabel(RuleLines& rules, std::string_view text, std::string_view label) {
    const std::string pattern = "[" + std::string(label) + "]";
    rules.currentLineNumber = -1;
    rules.currentLine.reset();
    int number = 0;
    size_t position = 0;
    while (const std::optional<std::string_view> line = NextTextLine(text, position)) {
        if (line->find(pattern) != std::string_view::npos) {
            SetCurrentRuleLine(rules, number, *line);
            break;
        }
        number++;
    }
    return number;
}

int TestCase(const RuleLines& rules) {
    const std::optional<Rule> rule = CurrentRule(rules);
    if (!rule) {
        return -1;
    }
    for (std::string_view rest = rule->conditions; !rest.empty();) {
        const std::string_view word = rest.substr(0, rest.find(' '));
        if (!word.empty() && std::ranges::count(rules.conditions, word) == 0) {
            return 0;
        }
        rest.remove_prefix(std::min(word.size() + 1, rest.size()));
    }
    return LastMissingAction(rules, *rule, 1);
}

int TestInit(const RuleLines& rules) {
    const std::optional<Rule> rule = CurrentRule(rules);
    const bool isInit = rule && rule->conditions.find("INIT") != std::string_view::npos;
    return isInit ? LastMissingAction(rules, *rule, -1) : -1;
}
