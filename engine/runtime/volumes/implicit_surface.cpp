#include "engine/runtime/volumes/implicit_surface.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "engine/geometry/cell_tetrahedra.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/convert.h"

namespace {

using Node = std::array<int, 3>;

// An edge of the lattice that the surface crosses, and the part of it that is known to have the
// surface. It gets one vertex.
struct Crossing {
    Vec3 from, way;     // from the end that isn't above the level to the one that is
    float below, above; // the values there, without the level
    float low = 0, high = 1, part = 0;
    int steps = 0;
    int stayed = 0;        // -1: the lower end, 1: the higher one
    float nearSurface = 0; // a value so small that a small step tells the end of the search
};

struct Layer {
    std::vector<float> values;
    std::vector<uint8_t> above;                           // 1: the node lies above the level
    std::vector<std::array<int, edgeKinds>> vertexOfEdge; // of the nodes' own edges; -1: none
    std::vector<int> vertexAtNode;                        // that lies on the surface; -1: none
};

// The cells are cut slab by slab along x, and each node is sampled once.
struct Sweep {
    const ImplicitSurfaceBuilder& builder;
    Node first, last;
    std::array<Layer, 2> layers = {}; // of the nodes with an even and an odd x
    std::vector<Crossing> crossings = {};
    std::vector<std::array<int, 3>> triangles = {};
    bool hasLostFaces = false; // that had no area: their vertices may have no other face

    Vec3 PlaceOf(const Node& node) const {
        const auto at = [&](int axis) { return static_cast<float>(node[axis]) * builder.cellSize; };
        return {at(0), at(1), at(2)};
    }
    int IndexInLayer(const Node& node) const {
        return (node[1] - first[1]) * (last[2] - first[2] + 1) + node[2] - first[2];
    }
    float ValueOf(const Node& node) const { return layers[node[0] & 1].values[IndexInLayer(node)]; }
};

Node CornerOf(const Node& cell, int corner) {
    const auto [x, y, z] = CornerOffset(corner);
    return {cell[0] + x, cell[1] + y, cell[2] + z};
}

bool SampleLayer(Sweep& sweep, int x) {
    std::vector<Vec3> points;
    for (int y = sweep.first[1]; y <= sweep.last[1]; y++) {
        for (int z = sweep.first[2]; z <= sweep.last[2]; z++) {
            points.push_back(sweep.PlaceOf({x, y, z}));
        }
    }
    Layer& layer = sweep.layers[x & 1];
    layer.values.resize(points.size());
    std::array<int, edgeKinds> none;
    none.fill(-1);
    layer.vertexOfEdge.assign(points.size(), none);
    layer.vertexAtNode.assign(points.size(), -1);
    if (!sweep.builder.surfaceFunction(points, layer.values)) {
        return false;
    }
    layer.above.resize(points.size());
    std::ranges::transform(
        layer.values, layer.above.begin(),
        [level = sweep.builder.isoLevel](float value) { return value > level ? 1 : 0; });
    return true;
}

// A node that lies on the surface is the one vertex of all its edges.
int VertexOnEdge(Sweep& sweep, const Node& cell, const CellEdge& edge) {
    const float level = sweep.builder.isoLevel;
    const Node low = CornerOf(cell, edge.below), high = CornerOf(cell, edge.above);
    const Node owner = {cell[0] + edge.x, cell[1] + edge.y, cell[2] + edge.z};
    const bool isAtNode = sweep.ValueOf(low) == level;
    int& vertex =
        isAtNode ? sweep.layers[low[0] & 1].vertexAtNode[sweep.IndexInLayer(low)]
                 : sweep.layers[owner[0] & 1].vertexOfEdge[sweep.IndexInLayer(owner)][edge.kind];
    if (vertex < 0) {
        vertex = static_cast<int>(sweep.crossings.size());
        const Vec3 from = sweep.PlaceOf(low);
        Crossing& crossing = sweep.crossings.emplace_back(
            Crossing{.from = from,
                     .way = isAtNode ? Vec3() : sweep.PlaceOf(high) - from,
                     .below = sweep.ValueOf(low) - level,
                     .above = sweep.ValueOf(high) - level});
        // Beside a very large value the first cuts are small steps, too, wherever the surface is.
        crossing.nearSurface = std::min(std::abs(crossing.below), std::abs(crossing.above)) / 100;
    }
    return vertex;
}

void CutCell(Sweep& sweep, const Node& cell, int cornersAbove) {
    static const CellTable table = MakeCellTable();
    for (const CellPolygon& polygon : table[(cell[0] + cell[1] + cell[2]) & 1][cornersAbove]) {
        std::array<int, 4> vertices = {};
        for (int i = 0; i < polygon.corners; i++) {
            vertices[i] = VertexOnEdge(sweep, cell, polygon.edges[i]);
        }
        for (int i = 2; i < polygon.corners; i++) {
            const int a = vertices[0], b = vertices[i - 1], c = vertices[i];
            if (a != b && b != c && c != a) {
                sweep.triangles.push_back({a, b, c});
            } else {
                sweep.hasLostFaces = true;
            }
        }
    }
}

// The cells before a layer.
void CutSlab(Sweep& sweep, int x) {
    constexpr int allCorners = 255;
    const Layer &before = sweep.layers[(x - 1) & 1], &after = sweep.layers[x & 1];
    const int row = sweep.last[2] - sweep.first[2] + 1;
    for (int y = sweep.first[1]; y < sweep.last[1]; y++) {
        const int start = sweep.IndexInLayer({x, y, sweep.first[2]});
        const auto cornersAt = [&](int i) { // the four nodes with the same z
            return before.above[i] | after.above[i] << 1 | before.above[i + row] << 2 |
                   after.above[i + row] << 3;
        };
        int corners = cornersAt(start);
        for (int z = sweep.first[2]; z < sweep.last[2]; z++) {
            const int next = cornersAt(start + z + 1 - sweep.first[2]);
            corners |= next << 4;
            if (corners != 0 && corners != allCorners) {
                CutCell(sweep, {x - 1, y, z}, corners);
            }
            corners = next;
        }
    }
}

// Regula falsi: the next point is where a straight line between the values at the ends meets the
// level, of which one that has stayed counts half; that takes a third of the calls that halving
// takes. Functions that jump need the halves.
float NextPart(const Crossing& crossing) {
    constexpr int mostCuts = 8;
    const auto& [low, high] = std::pair(crossing.low, crossing.high);
    const float cut = low + (high - low) * crossing.below / (crossing.below - crossing.above);
    return crossing.steps < mostCuts && cut > low && cut < high ? cut : (low + high) / 2;
}

// Takes the value at the crossing's part, which was another one before. True: that is the surface.
bool TakeValue(Crossing& crossing, float value, float before) {
    constexpr int mostSteps = 24;
    constexpr float smallestValue = 1e-6f, smallestStep = 1e-5f;
    auto& [from, way, below, above, low, high, part, steps, stayed, nearSurface] = crossing;
    steps++;
    if (std::abs(value) <= smallestValue || high - low <= smallestStep ||
        (std::abs(part - before) <= smallestStep && std::abs(value) <= nearSurface)) {
        return true;
    }
    if (value >= 0) {
        high = part;
        above = value;
        below = stayed == -1 ? below / 2 : below;
        stayed = -1;
    } else {
        low = part;
        below = value;
        above = stayed == 1 ? above / 2 : above;
        stayed = 1;
    }
    return steps == mostSteps;
}

// All vertices take their steps together, so that many values are asked for at once.
bool FindSurfacePointsOnEdges(Sweep& sweep) {
    std::vector<int> searching;
    for (size_t i = 0; i < sweep.crossings.size(); i++) {
        if (sweep.crossings[i].way != Vec3()) {
            searching.push_back(static_cast<int>(i));
        }
    }
    std::vector<Vec3> points;
    std::vector<float> values, before;
    while (!searching.empty()) {
        points.clear();
        before.clear();
        for (const int i : searching) {
            Crossing& crossing = sweep.crossings[i];
            before.push_back(crossing.part);
            crossing.part = NextPart(crossing);
            points.push_back(crossing.from + crossing.way * crossing.part);
        }
        values.resize(points.size());
        if (!sweep.builder.surfaceFunction(points, values)) {
            return false;
        }
        size_t left = 0;
        for (size_t i = 0; i < searching.size(); i++) {
            if (!TakeValue(sweep.crossings[searching[i]], values[i] - sweep.builder.isoLevel,
                           before[i])) {
                searching[left++] = searching[i];
            }
        }
        searching.resize(left);
    }
    return true;
}

void FinishSurface(Object3D& object) {
    object.name = "Surfaces";
    Vec3 centre;
    CenterObjectOnCentroid(object, centre);
    object.x = centre.x;
    object.y = centre.y;
    object.z = centre.z;
    ComputeVertexNormals(object);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.u = (vertex.normal.x + 1) / 2;
        vertex.v = vertex.normal.y / 2;
    }
}

} // namespace

std::unique_ptr<Object3D> BuildImplicitSurface(const ImplicitSurfaceBuilder& builder) {
    const auto nodeAt = [size = builder.cellSize](const Vec3& point) {
        return Node{TruncateToInt(point.x / size), TruncateToInt(point.y / size),
                    TruncateToInt(point.z / size)};
    };
    Sweep sweep = {builder, nodeAt(builder.lowerCorner), nodeAt(builder.upperCorner)};
    for (int x = sweep.first[0]; x <= sweep.last[0]; x++) {
        if (!SampleLayer(sweep, x)) {
            return nullptr;
        }
        if (x > sweep.first[0]) {
            CutSlab(sweep, x);
        }
        if (sweep.triangles.size() > maximumImplicitFaces) {
            return nullptr;
        }
    }
    if (!FindSurfacePointsOnEdges(sweep)) {
        return nullptr;
    }
    auto object = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*object, static_cast<int>(sweep.crossings.size()),
                             static_cast<int>(sweep.triangles.size()));
    for (size_t i = 0; i < sweep.crossings.size(); i++) {
        const Crossing& crossing = sweep.crossings[i];
        SetPosition(object->vertices[i], crossing.from + crossing.way * crossing.part);
    }
    for (size_t i = 0; i < sweep.triangles.size(); i++) {
        const auto [a, b, c] = sweep.triangles[i];
        SetFaceIndices(object->faces[i], a, b, c);
    }
    if (sweep.hasLostFaces) {
        CompactObjectVertices(*object);
    }
    FinishSurface(*object);
    return object;
}
