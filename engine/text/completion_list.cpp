#include "engine/text/completion_list.h"

#include <algorithm>

#include "engine/script/api.h"
#include "engine/text/script_colouring.h"
#include "engine/text/text_words.h"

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
