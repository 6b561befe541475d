#include "engine/text/completion_list.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/script/api.h"
#include "engine/script/program.h"
#include "engine/text/script_colouring.h"
#include "engine/text/text_words.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_scan.h"

namespace {

int OrderOf(char character) {
    constexpr std::string_view order =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_";
    const size_t place = order.find(character);
    return place == order.npos ? -1 : static_cast<int>(place);
}

// Parameters are shown without the mark of those that take names.
std::string ShownSignature(std::string_view signature) {
    std::string shown(signature);
    const size_t parameters = std::min(shown.find('('), shown.size());
    shown.erase(std::remove(shown.begin() + parameters, shown.end(), '_'), shown.end());
    return shown;
}

const char* ParameterType(const ScriptParameter& parameter) {
    constexpr std::array structures = {"vector", "matrix", "pixel", "quaternion"};
    switch (parameter.kind) {
        case ScriptKind::Int:
            return "int";
        case ScriptKind::Float:
            return "float";
        case ScriptKind::String:
            return "char*";
        case ScriptKind::Structure:
            return parameter.structIndex >= 0 && parameter.structIndex < std::ssize(structures)
                       ? structures[parameter.structIndex]
                       : "...";
        default:
            return "...";
    }
}

struct DescriptionRow {
    std::vector<std::string_view> signatures;
    std::string description;
};

// "| `int a(int x)`, `int b()` | What they do. |"; without signatures: it is no such row.
DescriptionRow ReadDescriptionRow(std::string_view line) {
    DescriptionRow row;
    size_t i = 1;
    while (i < line.size() && line[i] != '|') {
        const size_t end = line[i] == '`' ? line.find('`', i + 1) : line.npos;
        if (end != line.npos) {
            row.signatures.push_back(line.substr(i + 1, end - i - 1));
            i = end;
        }
        i++;
    }
    const size_t last = line.rfind('|');
    const size_t start = line.find_first_not_of(" |", i);
    if (last != line.npos && start < last) {
        row.description = line.substr(start, line.find_last_not_of(' ', last - 1) + 1 - start);
        std::erase(row.description, '`');
    }
    return row;
}

} // namespace

bool IdentifierLess(std::string_view a, std::string_view b) {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                        [](char x, char y) { return OrderOf(x) < OrderOf(y); });
}

CompletionList BuildCompletionList(const ScriptApi& api) {
    CompletionList list;
    for (const ScriptNameEntry& name : api.names) {
        list.entries.push_back({std::string(name.name), std::string(name.name)});
    }
    for (const ScriptFunction& function : api.functions) {
        list.entries.push_back({ShownSignature(function.signature), function.name});
    }
    for (const auto& signatures : {MethodSignatures(), IntrinsicSignatures()}) {
        for (const std::string_view signature : signatures) {
            list.entries.push_back(
                {std::string(signature), std::string(NameOfSignature(signature))});
        }
    }
    std::stable_sort(list.entries.begin(), list.entries.end(),
                     [](const CompletionEntry& a, const CompletionEntry& b) {
                         return IdentifierLess(a.name, b.name);
                     });
    list.completionBaseCount = list.entries.size();
    return list;
}

void AddDescriptions(CompletionList& list, std::string_view page) {
    const auto end = list.entries.begin() + static_cast<ptrdiff_t>(list.completionBaseCount);
    size_t position = 0;
    while (const auto line = NextTextLine(page, position)) {
        if (!line->starts_with("| `")) {
            continue;
        }
        const DescriptionRow row = ReadDescriptionRow(*line);
        for (const std::string_view signature : row.signatures) {
            const std::string_view name = NameOfSignature(signature);
            auto entry = std::lower_bound(list.entries.begin(), end, name,
                                          [](const CompletionEntry& a, std::string_view b) {
                                              return IdentifierLess(a.name, b);
                                          });
            for (; entry != end && entry->name == name; ++entry) {
                entry->description = row.description;
            }
        }
    }
}

std::string ScriptFunctionSignature(const ScriptFunction& function) {
    const std::string_view type = function.isParallel ? "parallel" : function.signature;
    std::string text = Joined(type, " ", function.name, "(");
    for (const char* comma = ""; const ScriptParameter& parameter : function.parameters) {
        text += Joined(std::exchange(comma, ","), ParameterType(parameter), " ", parameter.name);
    }
    return text + ")";
}

void ClearUserCompletions(CompletionList& list) {
    list.entries.resize(list.completionBaseCount);
}

void AddUserCompletion(CompletionList& list, std::string_view signature, CompletionKind kind) {
    const auto isThis = [&](const CompletionEntry& entry) { return entry.signature == signature; };
    const auto first = list.entries.begin() + static_cast<ptrdiff_t>(list.completionBaseCount);
    if (std::none_of(first, list.entries.end(), isThis)) {
        list.entries.push_back(
            {std::string(signature), std::string(NameOfSignature(signature)), "", kind});
    }
}

std::vector<const CompletionEntry*> FindCompletions(const CompletionList& list,
                                                    std::string_view word) {
    std::vector<const CompletionEntry*> found;
    for (const CompletionEntry& entry : list.entries) {
        if (entry.kind == CompletionKind::BuiltIn ? ContainsWord(word, entry.name)
                                                  : FuzzyContains(word, entry.name)) {
            found.push_back(&entry);
        }
    }
    return found;
}

bool IsUserFunctionWord(const CompletionList& list, std::string_view text, std::string_view word) {
    for (const CompletionEntry& entry : list.entries) {
        if (entry.kind != CompletionKind::MainScript && entry.name == word) {
            return false;
        }
    }
    for (size_t i = text.find(word); i != text.npos; i = text.find(word, i + 1)) {
        if (i > 0 && text[i - 1] != '$') {
            return true;
        }
    }
    return false;
}
