// What games ask in a frame: the next step on the largest graph that scripts can make, beside
// Boost Graph, and what a drawing says.

#include <benchmark/benchmark.h>

#include <vector>

#include "engine/runtime/recognition/stroke_samples.h"
#include "engine/runtime/recognition/stroke_text.h"
#include "engine/runtime/searching/point_graph.h"

#ifdef HAVE_HEADERS
#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/dijkstra_shortest_paths.hpp>
#endif

namespace {

// 16 x 17 crossings with all links between them that there is room for.
AstarGraph MakeStreets() {
    constexpr int width = 16, height = 17;
    AstarGraph graph;
    for (int i = 0; i < width * height; i++) {
        const auto x = static_cast<float>(i % width), z = static_cast<float>(i / width);
        graph.astarPoints.push_back({x + 0.3f * std::sin(7 * z), 0, z + 0.3f * std::sin(5 * x)});
    }
    for (int i = 0; i < width * height; i++) {
        if (i % width + 1 < width) {
            graph.astarLinks.push_back({i, i + 1});
        }
        if (i + width < width * height) {
            graph.astarLinks.push_back({i, i + width});
        }
    }
    graph.astarLinks.resize(std::min<size_t>(graph.astarLinks.size(), maximumAstarLinks));
    return graph;
}

void SolveStreets(benchmark::State& state) {
    const AstarGraph graph = MakeStreets();
    const int last = static_cast<int>(graph.astarPoints.size()) - 1;
    for (auto _ : state) {
        benchmark::DoNotOptimize(PathLinkSearch(graph, 0, last));
    }
}
BENCHMARK(SolveStreets)->Name("AstarSolve, 512 links/Brackfen");

// A chain that is as long as a way may be, its links in the worst order.
void SolveChain(benchmark::State& state) {
    AstarGraph graph;
    for (int i = 0; i < maximumAstarPoints; i++) {
        graph.astarPoints.push_back({static_cast<float>(i), 0, 0});
        graph.astarLinks.push_back({i, (i + 1) % maximumAstarPoints});
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(PathLinkSearch(graph, 0, 127));
    }
}
BENCHMARK(SolveChain)->Name("AstarSolve, longest way/Brackfen");

#ifdef HAVE_HEADERS
void SolveStreetsBoost(benchmark::State& state) {
    using Weight = boost::property<boost::edge_weight_t, double>;
    using Graph = boost::adjacency_list<boost::vecS, boost::vecS, boost::undirectedS,
                                        boost::no_property, Weight>;
    const AstarGraph streets = MakeStreets();
    Graph graph(streets.astarPoints.size());
    for (const AstarLink& link : streets.astarLinks) {
        boost::add_edge(link.a, link.b, AstarLinkLength(streets, link), graph);
    }
    std::vector<size_t> next(streets.astarPoints.size());
    const size_t goal = streets.astarPoints.size() - 1;
    for (auto _ : state) {
        boost::dijkstra_shortest_paths(graph, goal, boost::predecessor_map(next.data()));
        benchmark::DoNotOptimize(next[0]);
    }
}
BENCHMARK(SolveStreetsBoost)->Name("AstarSolve, 512 links/Boost Graph");
#endif

void BuildSamples(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(BuildSymbolTemplates(defaultPatternProbes));
    }
}
BENCHMARK(BuildSamples)
    ->Name("First handwritten text, all processors/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void ReadSymbol(benchmark::State& state) {
    const SymbolTemplates samples = BuildSymbolTemplates(defaultPatternProbes);
    const std::vector<StrokeLine> drawing = WriteSymbol('R', 1000, 20);
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            RecogniseStrokeText(drawing, samples.templates, samples.signatures, {"AZ"}));
    }
}
BENCHMARK(ReadSymbol)->Name("Handwritten letter/Brackfen");

} // namespace
