// Ways over points and links.

#include "engine/runtime/searching/point_graph.h"
#include "engine/scriptapi/arguments/handlers.h"

namespace {

// Stays from one game to the next: levels are often prepared by a game of their own.
struct AstarState {
    AstarGraph graph;
    std::array<AstarGraph, 64> banks;
};

AstarGraph& GraphOf(const ScriptCall& call) {
    return SessionShare<AstarState>(call).graph;
}

int32_t ClearPoints(ScriptCall& call) {
    GraphOf(call).astarPoints.clear();
    return 0;
}

int32_t ClearLinks(ScriptCall& call) {
    GraphOf(call).astarLinks.clear();
    return 0;
}

int32_t AddPoint(const ScriptCall& call, const Vec3& point) {
    std::vector<Vec3>& points = GraphOf(call).astarPoints;
    if (points.size() >= maximumAstarPoints) {
        return -1;
    }
    points.push_back(point);
    return 0;
}

int32_t AddPointByNumbers(ScriptCall& call) {
    return AddPoint(call, VectorFrom(call, 0));
}

int32_t AddPointByVector(ScriptCall& call) {
    return AddPoint(call, call.Vector(0));
}

// Its points may come later.
int32_t AddLink(ScriptCall& call) {
    std::vector<AstarLink>& links = GraphOf(call).astarLinks;
    if (links.size() >= maximumAstarLinks) {
        return -1;
    }
    links.push_back({call.Int(0), call.Int(1)});
    return 0;
}

int32_t CountPoints(ScriptCall& call) {
    return static_cast<int32_t>(GraphOf(call).astarPoints.size());
}

int32_t CountLinks(ScriptCall& call) {
    return static_cast<int32_t>(GraphOf(call).astarLinks.size());
}

int32_t GetPoint(ScriptCall& call) {
    const Vec3* point = ElementAt(call, 0, GraphOf(call).astarPoints);
    if (point == nullptr) {
        return -1;
    }
    call.SetVector(1, *point);
    return 0;
}

template <int AstarLink::*end>
int32_t GetLinkEnd(ScriptCall& call) {
    const AstarLink* link = ElementAt(call, 0, GraphOf(call).astarLinks);
    return link != nullptr ? link->*end : -1;
}

int32_t FindClosest(ScriptCall& call) {
    return ClosestAstarPoint(GraphOf(call), call.Vector(0));
}

int32_t DivideLinks(ScriptCall& call) {
    return SubdivideAstarLinks(GraphOf(call), 2) ? 0 : -1;
}

int32_t DivideLinksFiner(ScriptCall& call) {
    return SubdivideAstarLinks(GraphOf(call), 2.0 + call.Int(0)) ? 0 : -1;
}

int32_t StoreGraph(ScriptCall& call) {
    AstarGraph* bank = ElementAt(call, 0, SessionShare<AstarState>(call).banks);
    if (bank == nullptr) {
        return -1;
    }
    *bank = GraphOf(call);
    return 0;
}

int32_t RestoreGraph(ScriptCall& call) {
    const AstarGraph* bank = ElementAt(call, 0, SessionShare<AstarState>(call).banks);
    if (bank == nullptr) {
        return -1;
    }
    GraphOf(call) = *bank;
    return 0;
}

int32_t Solve(ScriptCall& call) {
    const AstarGraph& graph = GraphOf(call);
    return PathLinkSearch(graph, ClosestAstarPoint(graph, call.Vector(0)),
                          ClosestAstarPoint(graph, call.Vector(1)));
}

constexpr ScriptHandler handlers[] = {
    {"AstarClearPoints", ClearPoints},
    {"AstarClearLinks", ClearLinks},
    {"AstarRegisterPoint", AddPointByNumbers},
    {"AstarRegisterPointV", AddPointByVector},
    {"AstarRegisterLink", AddLink},
    {"AstarNbPoints", CountPoints},
    {"AstarNbLinks", CountLinks},
    {"AstarGetPoint", GetPoint},
    {"AstarLinkA", GetLinkEnd<&AstarLink::a>},
    {"AstarLinkB", GetLinkEnd<&AstarLink::b>},
    {"AstarClosest", FindClosest},
    {"AstarNormalize", DivideLinks},
    {"AstarNormalizeCoef", DivideLinksFiner},
    {"AstarPushBank", StoreGraph},
    {"AstarPopBank", RestoreGraph},
    {"AstarSolve", Solve},
};

} // namespace

void BindSearchingPointGraphFunctions(Session& session) {
    BindHandlers(session, handlers);
}
