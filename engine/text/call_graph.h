#pragma once

// Which functions of a project's scripts call which, across all of its texts.

#include <string>
#include <string_view>
#include <vector>

#include "engine/text/script_structure.h"

constexpr int shownScriptSource = -1;
constexpr int firstSecondarySource = 1000; // 0 to 3 are the project's four texts

struct CallGraphText {
    int source = shownScriptSource;
    TextDocument document;
    ScriptStructure structure;
};

struct CallGraphFunction {
    int text = -1; // in CallGraph::texts; -1: there is no such function
    FunctionEntry entry;
    std::vector<int> callees; // once each, in the order of the calls
};

// Functions are named by their number. Of several with one name the first counts, so the texts come
// in the order in which they are meant.
struct CallGraph {
    std::vector<CallGraphText> texts;
    std::vector<CallGraphFunction> functions; // first OPEN, LOOP and CLOSE, which may not exist
};
constexpr int callGraphRoots = 3;

void AddCallGraphText(CallGraph& graph, int source, std::string_view text);
// When all texts are there. Names between two '$' count as calls, too.
void FindCalls(CallGraph& graph);

constexpr int deepestCall = 6;
// From one of the roots to the function, over a few calls: the shortest way through one of the
// functions of these names, else the shortest of all. Empty: nothing calls it.
std::vector<int> FindCallPath(const CallGraph& graph, std::string_view target,
                              const std::vector<std::string>& preferred);
