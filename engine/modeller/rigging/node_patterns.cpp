#include "engine/modeller/rigging/node_patterns.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cstdlib>
#include <limits>
#include <span>

#include "engine/math/axes.h"
#include "engine/mesh/edge_lists.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/temporary_nodes.h"

namespace {

struct Link {
    int parent, child;
};

struct Cell {
    int u, v;
};

int AddPlace(std::unique_ptr<Skeleton>& nodes, const Vec3& place) {
    AddNode(nodes, place);
    return CountBones(*nodes) - 1;
}

void LinkNodes(Skeleton& nodes, std::span<const Link> links) {
    for (const Link& link : links) {
        AddChildBone(nodes.bones[link.parent], link.child);
    }
}

// ---- Patterns in a plane

struct PatternPlane {
    Vec3 centre, u, v; // from the centre to the outermost nodes

    Vec3 At(float along, float across) const { return centre + u * along + v * across; }
};

PatternPlane PlaneOf(const ObjectBounds& bounds, int u, int v) {
    constexpr float reach = 0.4f; // of the object's size
    PatternPlane plane = {(bounds.min + bounds.max) * 0.5f, {}, {}};
    const Vec3 size = bounds.max - bounds.min;
    AxisValue(plane.u, u) = AxisValue(size, u) * reach;
    AxisValue(plane.v, v) = AxisValue(size, v) * reach;
    return plane;
}

PatternPlane PlaneAcrossThinSide(const ObjectBounds& bounds) {
    const Vec3 size = bounds.max - bounds.min;
    if (size.y < size.x && size.y < size.z) {
        return PlaneOf(bounds, 0, 2);
    }
    return size.z < size.x && size.z < size.y ? PlaneOf(bounds, 0, 1) : PlaneOf(bounds, 1, 2);
}

std::unique_ptr<Skeleton> MakeCells(const PatternPlane& plane, std::span<const Cell> cells,
                                    std::span<const Link> links) {
    std::unique_ptr<Skeleton> nodes;
    for (const Cell& cell : cells) {
        AddPlace(nodes, plane.At(static_cast<float>(cell.u), static_cast<float>(cell.v)));
    }
    LinkNodes(*nodes, links);
    return nodes;
}

// The middle is node 0; links lead outwards from it.
std::unique_ptr<Skeleton> MakeGrid(const PatternPlane& plane, int n) {
    std::unique_ptr<Skeleton> nodes;
    const int side = 2 * n + 1;
    std::vector<int> ids(static_cast<size_t>(side) * side);
    const auto id = [&](int u, int v) -> int& { return ids[(v + n) * side + u + n]; };
    const auto add = [&](int u, int v) {
        const auto steps = static_cast<float>(n);
        id(u, v) =
            AddPlace(nodes, plane.At(static_cast<float>(u) / steps, static_cast<float>(v) / steps));
    };
    add(0, 0);
    for (int v = -n; v <= n; v++) {
        for (int u = -n; u <= n; u++) {
            if (u != 0 || v != 0) {
                add(u, v);
            }
        }
    }
    const auto link = [&](int parent, int child) { AddChildBone(nodes->bones[parent], child); };
    for (int ring = 0; ring < n; ring++) {
        for (const Cell& way : {Cell{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
            link(id(way.u * ring, way.v * ring), id(way.u * (ring + 1), way.v * (ring + 1)));
        }
    }
    for (int u = -n; u <= n; u++) {
        for (int v = -n; v <= n; v++) {
            if (u != 0 && v != 0) {
                link(id(u - u / std::abs(u), v), id(u, v));
                link(id(u, v - v / std::abs(v)), id(u, v));
            }
        }
    }
    return nodes;
}

std::unique_ptr<Skeleton> MakePlanePattern(const ObjectBounds& bounds, NodePattern pattern) {
    const PatternPlane plane = PlaneAcrossThinSide(bounds);
    constexpr std::array<Link, 4> star = {{{0, 1}, {0, 2}, {0, 3}, {0, 4}}};
    switch (pattern) {
        case NodePattern::Quad: {
            constexpr std::array<Cell, 8> cells = {
                {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}}};
            constexpr std::array<Link, 8> links = {
                {{1, 2}, {2, 4}, {4, 7}, {7, 6}, {6, 5}, {5, 3}, {3, 0}, {0, 1}}};
            return MakeCells(plane, cells, links);
        }
        case NodePattern::Grid:
            return MakeGrid(plane, 1);
        case NodePattern::FineGrid:
            return MakeGrid(plane, 2);
        case NodePattern::Crux: {
            constexpr std::array<Cell, 5> cells = {{{0, 0}, {-1, -1}, {-1, 1}, {1, 1}, {1, -1}}};
            return MakeCells(plane, cells, star);
        }
        case NodePattern::Plus: {
            constexpr std::array<Cell, 5> cells = {{{0, 0}, {-1, 0}, {0, 1}, {1, 0}, {0, -1}}};
            return MakeCells(plane, cells, star);
        }
        default: {
            constexpr std::array<Cell, 9> cells = {
                {{0, -1}, {-1, -1}, {1, -1}, {-1, 0}, {0, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}}};
            constexpr std::array<Link, 8> links = {
                {{0, 1}, {0, 2}, {1, 3}, {3, 6}, {0, 4}, {4, 7}, {2, 5}, {5, 8}}};
            const Vec3 size = bounds.max - bounds.min;
            return MakeCells(PlaneOf(bounds, size.z > size.x ? 2 : 0, 1), cells, links);
        }
    }
}

// ---- Chains

std::unique_ptr<Skeleton> MakeChain(Object3D& object, const ObjectBounds& bounds,
                                    NodePattern pattern, int segments) {
    assert(segments > 0);
    const Vec3 size = bounds.max - bounds.min;
    int axis = 1;
    if (pattern == NodePattern::Linic) {
        axis = size.x > size.y && size.x > size.z ? 0 : size.z > size.x && size.z > size.y ? 2 : 1;
    }
    const bool fromSmallest = pattern == NodePattern::Down;
    const float start = AxisValue(fromSmallest ? bounds.min : bounds.max, axis);
    const float length = AxisValue(size, axis) * (fromSmallest ? 1.0f : -1.0f);
    const auto parts = static_cast<float>(segments);

    std::unique_ptr<Skeleton> nodes;
    for (int i = 0; i <= segments; i++) {
        Vec3 place = (bounds.min + bounds.max) * 0.5f;
        AxisValue(place, axis) = start + length * static_cast<float>(i) / parts;
        const int node = AddPlace(nodes, place);
        if (node > 0) {
            AddChildBone(nodes->bones[node - 1], node);
        }
    }
    for (ObjectVertex& vertex : object.vertices) {
        const float way =
            length == 0 ? 0 : (AxisValue(Position(vertex), axis) - start) / length * parts;
        BindVertexToBone(vertex, std::clamp(static_cast<int>(way), 0, segments));
    }
    return nodes;
}

// ---- Drawings

// The edges around each flat part, one part after the other.
std::vector<Link> FindOutlines(Object3D& drawing) {
    std::vector<Link> outlines;
    for (ObjectFace& face : drawing.faces) {
        face.tag = 0;
    }
    ComputeVertexNormals(drawing);
    const FoundNeighbours neighbours = FindNeighbourFaces(drawing);
    const int end = TagGroups(drawing, [&](int face, int tag) {
        FloodTagCoplanar(drawing, face, face, tag, &neighbours);
    });
    std::vector<EdgeToggleList> edges(end);
    for (const ObjectFace& face : drawing.faces) {
        EdgeToggle(edges[face.tag], face.n0, face.n1);
        EdgeToggle(edges[face.tag], face.n1, face.n2);
        EdgeToggle(edges[face.tag], face.n2, face.n0);
    }
    for (const EdgeToggleList& list : edges) {
        for (const MeshEdge& edge : list.entries) {
            if (!edge.removed) {
                outlines.push_back({edge.a, edge.b});
            }
        }
    }
    return outlines;
}

bool LinkByOutlines(Skeleton& nodes, const std::vector<Link>& outlines,
                    const std::vector<int>& nodeOf) {
    std::vector<std::vector<int>> ends(nodes.bones.size());
    for (const Link& outline : outlines) {
        ends[nodeOf[outline.parent]].push_back(nodeOf[outline.child]);
    }
    bool hasSeveralParents = false;
    for (int node = 0; node < CountBones(nodes); node++) {
        for (const int end : ends[node]) {
            if (FindChildBoneIndex(nodes.bones[node], end) != -1) {
                continue;
            }
            hasSeveralParents |= nodes.bones[end].parent >= 0;
            if (FindChildBoneIndex(nodes.bones[end], node) == -1 &&
                AddChildBone(nodes.bones[node], end)) {
                nodes.bones[end].parent = node;
            }
        }
    }
    return hasSeveralParents;
}

} // namespace

void BindToNearestNodes(Object3D& object, const Skeleton& nodes) {
    for (ObjectVertex& vertex : object.vertices) {
        float best = std::numeric_limits<float>::max();
        int nearest = 0;
        for (int i = 0; i < CountBones(nodes); i++) {
            const float distance = Vec3LengthSquared(nodes.bones[i].pivot - Position(vertex));
            if (distance < best) {
                best = distance;
                nearest = i;
            }
        }
        BindVertexToBone(vertex, nearest);
    }
    object.changed = true;
}

std::unique_ptr<Skeleton> MakeNodePattern(Object3D& object, NodePattern pattern, int segments) {
    assert(!IsLeftAsleep(object));
    const ObjectBounds bounds = object.vertices.empty() ? ObjectBounds{} : VertexBounds(object);
    object.changed = true;
    if (pattern >= NodePattern::Vertical) {
        return MakeChain(object, bounds, pattern, segments);
    }
    std::unique_ptr<Skeleton> nodes = MakePlanePattern(bounds, pattern);
    BindToNearestNodes(object, *nodes);
    return nodes;
}

DrawnNodes MakeNodesOfDrawing(Object3D& object, const Object3D& drawing, bool fitted) {
    constexpr float joined = 1e-5f, anyMap = 100;
    const std::unique_ptr<Object3D> welded = MergeCloseVerticesWith(drawing, joined, anyMap);
    if (welded == nullptr || object.vertices.empty()) {
        return {};
    }
    CompactObjectVertices(*welded);
    if (VertexCount(*welded) > maximumNodes) {
        return {};
    }
    const ObjectBounds from = VertexBounds(*welded), to = VertexBounds(object);
    DrawnNodes drawn;
    std::vector<int> nodeOf;
    for (const ObjectVertex& vertex : welded->vertices) {
        Vec3 place = Position(vertex);
        for (int axis = 0; axis < 3 && fitted; axis++) {
            const float size = AxisValue(from.max, axis) - AxisValue(from.min, axis);
            // A flat drawing lies in the middle.
            const float share =
                size > 0 ? (AxisValue(place, axis) - AxisValue(from.min, axis)) / size : 0.5f;
            AxisValue(place, axis) =
                AxisValue(to.min, axis) * (1 - share) + AxisValue(to.max, axis) * share;
        }
        nodeOf.push_back(AddPlace(drawn.nodes, place));
    }
    drawn.hasSeveralParents = LinkByOutlines(*drawn.nodes, FindOutlines(*welded), nodeOf);
    BindToNearestNodes(object, *drawn.nodes);
    return drawn;
}
