#include "engine/script/name_hints.h"

#include <algorithm>
#include <cstdlib>

#include "engine/script/api.h"

namespace {

constexpr int noMatch = 10000;
constexpr size_t longestHint = 255; // comparing takes the square of the length

// The fewest letters that differ between the name and a piece of the candidate as long as it, or
// one letter longer with any letter left out.
int NameMismatchScore(std::string_view candidate, std::string_view name) {
    int best = noMatch;
    for (size_t start = 0; start + name.size() <= candidate.size(); start++) {
        // Letters that differ before position i, and behind it when one is left out there.
        int before = 0;
        int behind = 0;
        for (size_t i = 0; i < name.size(); i++) {
            before += candidate[start + i] != name[i];
            const size_t shifted = start + i + 1;
            behind += shifted >= candidate.size() || candidate[shifted] != name[i];
        }
        best = std::min(best, before);
        before = 0;
        for (size_t i = 0; i < name.size(); i++) {
            best = std::min(best, before + behind);
            before += candidate[start + i] != name[i];
            const size_t shifted = start + i + 1;
            behind -= shifted >= candidate.size() || candidate[shifted] != name[i];
        }
    }
    return best;
}

// True when a piece of the candidate differs from the text in two letters at most.
bool TextNearlyOccurs(std::string_view candidate, std::string_view text) {
    if (candidate.size() > longestHint) {
        return false;
    }
    for (size_t start = 0; start + text.size() <= candidate.size(); start++) {
        int differences = 0;
        for (size_t i = 0; i < text.size(); i++) {
            differences += candidate[start + i] != text[i];
        }
        if (differences <= 2) {
            return true;
        }
    }
    return false;
}

std::string Propose(std::string_view message, std::string_view proposal) {
    return std::string(message) + ", did you mean " + std::string(proposal) + " ?";
}

std::string Quote(std::string_view name) {
    return "'" + std::string(name) + "'";
}

} // namespace

std::string FunctionNameHint(const ScriptProgram& program, std::string_view message,
                             std::string_view name) {
    int best = noMatch;
    std::string_view nearest;
    const auto consider = [&](std::string_view candidate) {
        const auto difference = static_cast<int>(candidate.size()) - static_cast<int>(name.size());
        if (std::abs(difference) < 3 && candidate.size() <= longestHint) {
            const int score = NameMismatchScore(candidate, name);
            if (score <= best) {
                best = score;
                nearest = candidate;
            }
        }
    };
    for (const auto& function : program.functions) {
        consider(function->name);
    }
    for (const ScriptFunction& function : program.api->functions) {
        consider(function.name);
    }
    return nearest.empty() ? std::string(message) : Propose(message, Quote(nearest));
}

std::string VariableNameHint(const ScriptFunction& function, std::string_view message,
                             std::string_view name) {
    std::string result(message);
    const ScriptProgram& program = *function.program;
    for (const auto* variables : {&function.variables, &program.globals}) {
        for (const ScriptVariable& variable : *variables) {
            if (TextNearlyOccurs(variable.name, name)) {
                result = Propose(message, Quote(variable.name));
            }
        }
    }
    return result;
}

std::string StructVariableHint(const ScriptFunction& function, std::string_view message,
                               std::string_view name) {
    std::string result(message);
    const ScriptProgram& program = *function.program;
    for (const auto* variables : {&function.variables, &program.globals}) {
        for (const ScriptVariable& variable : *variables) {
            if (variable.structIndex >= 0 && TextNearlyOccurs(variable.name, name)) {
                const std::string& type = program.structs[variable.structIndex].name;
                result = Propose(message, "(" + type + ")" + Quote(variable.name));
            }
        }
    }
    return result;
}
