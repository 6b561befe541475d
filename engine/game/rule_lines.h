#pragma once

// Rules that a game reads out of the tag text of an added object: lines of conditions, a colon, and
// actions, such as "OPEN KEY: GO".

#include <optional>
#include <string>
#include <string_view>
#include <vector>

constexpr int maximumRuleWords = 32; // conditions, and actions

struct RuleAction {
    std::string word;
    int value = 0;
};

// A share of the session: scripts empty the words themselves.
struct RuleLines {
    std::vector<std::string> conditions; // that hold
    std::vector<RuleAction> actions;
    int scriptAdded = -1;                   // the added object with the lines; -1: none
    int currentLineNumber = -1;             // -1: none
    std::optional<std::string> currentLine; // with blanks for tabs, and without its end
};

void SetCurrentRuleLine(RuleLines& rules, int number, std::string_view line);

// The first line with the label in square brackets becomes the current one; without one there is
// none. Returns how many lines stand before it.
int GotoLabel(RuleLines& rules, std::string_view text, std::string_view label);

// Of the current line. -1: it is no rule; 0: one of its conditions doesn't hold. Else the value of
// the last action that it does not name, or 1.
int TestCase(const RuleLines& rules);
// The same for a line with INIT among its conditions, and -1 in all other cases.
int TestInit(const RuleLines& rules);
