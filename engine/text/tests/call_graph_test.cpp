#include "engine/text/call_graph.h"

#include <gtest/gtest.h>

namespace {

std::string Names(const CallGraph& graph, const std::vector<int>& functions) {
    std::string names;
    for (const int function : functions) {
        names += graph.functions[function].entry.name + ' ';
    }
    return names;
}

TEST(CallGraph, FollowsCallsThroughAllTexts) {
    CallGraph graph;
    AddCallGraphText(graph, shownScriptSource,
                     "void move(int a) { turn(1); }\n"
                     "void steer()\n{\n  move(2); // stop(1)\n}\n"
                     "void LOOP()\n{\n  if (turn (look(1))) { steer(); turn(2); }\n"
                     "  every(\"far()\", $far$);\n}\n");
    AddCallGraphText(graph, 2,
                     "void turn(int a)\n{\n turn(3);\n}\nvoid far()\n{\n}\nint look() { }");
    FindCalls(graph);
    EXPECT_EQ(graph.functions[0].text, -1) << "there is no OPEN";
    EXPECT_EQ(Names(graph, graph.functions[1].callees), "turn look steer far ");

    EXPECT_EQ(Names(graph, FindCallPath(graph, "turn", {})), "LOOP turn ");
    EXPECT_EQ(Names(graph, FindCallPath(graph, "turn", {"move"})), "LOOP steer move turn ");
    EXPECT_TRUE(FindCallPath(graph, "nobody", {}).empty());
}

} // namespace
