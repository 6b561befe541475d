#include "engine/runtime/volumes/implicit_surface.h"

#include <cmath>
#include <map>

#include "engine/geometry/cell_tetrahedra.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/convert.h"

namespace {

using Node = std::array<int, 3>;

// The cells are cut slab by slab along x, and each node is sampled once.
struct Sweep {
    const ImplicitSurfaceBuilder& builder;
    Node first, last;
    std::array<std::vector<float>, 2> layers = {}; // of the nodes with an even and an odd x
    std::map<std::pair<Node, Node>, int> vertexOfEdge = {};
    std::unique_ptr<Object3D> object = std::make_unique<Object3D>();
    bool hasFailed = false;

    float Evaluate(const Vec3& point) {
        const auto value = hasFailed ? std::nullopt : builder.surfaceFunction(point);
        hasFailed = !value;
        return value.value_or(0);
    }
    Vec3 PlaceOf(const Node& node) const {
        const auto at = [&](int axis) { return static_cast<float>(node[axis]) * builder.cellSize; };
        return {at(0), at(1), at(2)};
    }
    float ValueOf(const Node& node) const {
        const int rowLength = last[2] - first[2] + 1;
        return layers[node[0] & 1][(node[1] - first[1]) * rowLength + node[2] - first[2]];
    }
};

Node CornerOf(const Node& cell, int corner) {
    const auto [x, y, z] = CornerOffset(corner);
    return {cell[0] + x, cell[1] + y, cell[2] + z};
}

void SampleLayer(Sweep& sweep, int x) {
    std::vector<float>& layer = sweep.layers[x & 1];
    layer.clear();
    for (int y = sweep.first[1]; y <= sweep.last[1]; y++) {
        for (int z = sweep.first[2]; z <= sweep.last[2]; z++) {
            layer.push_back(sweep.Evaluate(sweep.PlaceOf({x, y, z})));
        }
    }
}

// First where a straight line between the values at the ends meets the level, of which one that has
// stayed counts half; that takes a third of the calls that halving takes. Functions that jump need
// the halves.
Vec3 FindSurfacePointOnEdge(Sweep& sweep, const Node& lowNode, const Node& highNode) {
    constexpr int mostCuts = 8, mostSteps = 24;
    constexpr float smallestValue = 1e-6f, smallestStep = 1e-5f;
    const Vec3 from = sweep.PlaceOf(lowNode), way = sweep.PlaceOf(highNode) - from;
    float low = 0, high = 1, part = 0;
    float below = sweep.ValueOf(lowNode) - sweep.builder.isoLevel,
          above = sweep.ValueOf(highNode) - sweep.builder.isoLevel;
    // Beside a very large value the first cuts are small steps, too, wherever the surface is.
    const float nearSurface = std::min(std::abs(below), std::abs(above)) / 100;
    int stayed = 0; // -1: the lower end, 1: the higher one
    for (int i = 0; i < mostSteps && lowNode != highNode; i++) {
        const float before = part;
        const float cut = low + (high - low) * below / (below - above);
        part = i < mostCuts && cut > low && cut < high ? cut : (low + high) / 2;
        const float value = sweep.Evaluate(from + way * part) - sweep.builder.isoLevel;
        if (std::abs(value) <= smallestValue || high - low <= smallestStep ||
            (std::abs(part - before) <= smallestStep && std::abs(value) <= nearSurface)) {
            break;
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
    }
    return from + way * part;
}

// A node that lies on the surface is the one vertex of all its edges.
int VertexOnEdge(Sweep& sweep, const Node& cell, const CellEdge& edge) {
    const Node low = CornerOf(cell, edge.below);
    const Node high =
        sweep.ValueOf(low) == sweep.builder.isoLevel ? low : CornerOf(cell, edge.above);
    const auto [found, isNew] =
        sweep.vertexOfEdge.try_emplace({low, high}, VertexCount(*sweep.object));
    if (isNew) {
        const Vec3 point = FindSurfacePointOnEdge(sweep, low, high);
        SetPosition(sweep.object->vertices.emplace_back(), point);
    }
    return found->second;
}

void CutCell(Sweep& sweep, const Node& cell) {
    static const CellTable table = MakeCellTable();
    int cornersAbove = 0;
    for (int corner = 0; corner < 8; corner++) {
        cornersAbove |= (sweep.ValueOf(CornerOf(cell, corner)) > sweep.builder.isoLevel) << corner;
    }
    for (const CellPolygon& polygon : table[(cell[0] + cell[1] + cell[2]) & 1][cornersAbove]) {
        std::array<int, 4> vertices = {};
        for (int i = 0; i < polygon.corners; i++) {
            vertices[i] = VertexOnEdge(sweep, cell, polygon.edges[i]);
        }
        for (int i = 2; i < polygon.corners; i++) {
            const int a = vertices[0], b = vertices[i - 1], c = vertices[i];
            if (a != b && b != c && c != a) {
                SetFaceIndices(sweep.object->faces.emplace_back(), a, b, c);
            }
        }
    }
}

void FinishSurface(Object3D& object) {
    object.name = "Surfaces";
    CompactObjectVertices(object);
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
        SampleLayer(sweep, x);
        for (int y = sweep.first[1]; y < sweep.last[1] && x > sweep.first[0]; y++) {
            for (int z = sweep.first[2]; z < sweep.last[2]; z++) {
                CutCell(sweep, {x - 1, y, z});
            }
        }
        if (sweep.hasFailed || FaceCount(*sweep.object) > maximumImplicitFaces) {
            return nullptr;
        }
        // No later slab has the edges that begin before this one.
        auto& edges = sweep.vertexOfEdge;
        edges.erase(edges.begin(),
                    edges.lower_bound({{x, sweep.first[1], sweep.first[2] - 1}, {}}));
    }
    FinishSurface(*sweep.object);
    return std::move(sweep.object);
}
