#include "engine/text/call_graph.h"

#include <algorithm>
#include <array>
#include <unordered_map>
#include <utility>

#include "engine/text/text_words.h"

namespace {

using FunctionNumbers = std::unordered_map<std::string_view, int>;

bool IsCall(std::string_view code, size_t start, size_t end) {
    const size_t next = code.find_first_not_of(" \t", end);
    const bool isNamed =
        start > 0 && code[start - 1] == '$' && end < code.size() && code[end] == '$';
    return isNamed || (next != code.npos && code[next] == '(');
}

void FindCallsOf(CallGraphFunction& function, const CallGraphText& text,
                 const FunctionNumbers& numbers) {
    const TextDocument& document = text.document;
    const int first = function.entry.firstLine;
    bool isInComment = text.structure.lines[first].startsInComment;
    for (int line = first; line <= function.entry.lastLine; line++) {
        const std::string code = CodeOfLine(LineText(document, line), isInComment);
        size_t start = line == first ? code.find('{') : 0; // the header calls nothing
        while (start < code.size()) {
            size_t end = start;
            while (end < code.size() && IsWordCharacter(code[end])) {
                end++;
            }
            const auto found = numbers.find(std::string_view(code).substr(start, end - start));
            if (found != numbers.end() && IsCall(code, start, end) &&
                std::ranges::find(function.callees, found->second) == function.callees.end()) {
                function.callees.push_back(found->second);
            }
            start = std::max(end, start + 1);
        }
    }
}

struct Step {
    int function = 0;
    int previous = -1; // step
    int level = 0;
    bool isPreferred = false; // one of the functions before it is
};

} // namespace

void AddCallGraphText(CallGraph& graph, int source, std::string_view text) {
    CallGraphText& added = graph.texts.emplace_back();
    added.source = source;
    SetDocumentText(added.document, text);
    UpdateStructure(added.structure, added.document);
}

void FindCalls(CallGraph& graph) {
    constexpr const char* roots[callGraphRoots] = {"OPEN", "LOOP", "CLOSE"};
    graph.functions.clear();
    for (const char* root : roots) {
        graph.functions.push_back({-1, {.type = "void", .name = root, .parameters = "()"}, {}});
    }
    FunctionNumbers numbers;
    for (int i = 0; i < callGraphRoots; i++) {
        numbers.emplace(roots[i], i);
    }
    for (int text = 0; text < std::ssize(graph.texts); text++) {
        for (const FunctionEntry& entry : graph.texts[text].structure.functions) {
            const auto [found, isNew] =
                numbers.emplace(entry.name, static_cast<int>(graph.functions.size()));
            if (isNew) {
                graph.functions.push_back({text, entry, {}});
            } else if (graph.functions[found->second].text < 0) {
                graph.functions[found->second] = {text, entry, {}};
            }
        }
    }
    for (CallGraphFunction& function : graph.functions) {
        if (function.text >= 0) {
            FindCallsOf(function, graph.texts[function.text], numbers);
        }
    }
}

std::vector<int> FindCallPath(const CallGraph& graph, std::string_view target,
                              const std::vector<std::string>& preferred) {
    std::vector<std::array<bool, 2>> isSeen(graph.functions.size());
    std::vector<Step> steps;
    const auto go = [&](const Step& step) {
        if (!std::exchange(isSeen[step.function][step.isPreferred ? 1 : 0], true)) {
            steps.push_back(step);
        }
    };
    for (int root = 0; root < callGraphRoots; root++) {
        go({root});
    }
    int found = -1;
    for (int i = 0; i < std::ssize(steps); i++) {
        const Step step = steps[i];
        const CallGraphFunction& function = graph.functions[step.function];
        if (function.entry.name == target && (found < 0 || step.isPreferred)) {
            found = i;
            if (step.isPreferred) {
                break;
            }
        }
        const bool isPreferred =
            step.isPreferred ||
            std::ranges::find(preferred, function.entry.name) != preferred.end();
        for (const int callee : function.callees) {
            if (step.level < deepestCall) {
                go({callee, i, step.level + 1, isPreferred});
            }
        }
    }
    std::vector<int> path;
    for (int i = found; i >= 0; i = steps[i].previous) {
        path.insert(path.begin(), steps[i].function);
    }
    return path;
}
