#include "engine/geometry/joined_parts.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <tuple>

#include "engine/geometry/boolean_operations.h"
#include "engine/geometry/box_tree.h"
#include "engine/geometry/face_pieces.h"
#include "engine/math/joined_items.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object_merge.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// Parts of a closed surface, each of them closed.
struct SurfaceParts {
    std::vector<int> partOf; // of each face; -1: it has collapsed
    GroupedNumbers faces;    // of each part

    int Count() const { return faces.GroupCount(); }
};

SurfaceParts FindParts(const Surface& surface) {
    struct Edge {
        int end;
        bool forward; // from the lower place to the higher one
        int face;
    };
    const auto edgeAt = [&](int i) {
        const FaceVertices& face = surface.faces[i / 3];
        return std::pair(face[i % 3], face[(i + 1) % 3]);
    };
    const int faceCount = static_cast<int>(surface.faces.size());
    std::vector<int> starts(3 * surface.faces.size());
    for (int i = 0; i < 3 * faceCount; i++) {
        const auto [a, b] = edgeAt(i);
        starts[i] = IsCollapsed(surface.faces[i / 3]) ? -1 : std::min(a, b);
    }
    const int placeCount = static_cast<int>(surface.positions.size());
    const GroupedItems<Edge> edges = GroupItems(starts, placeCount, [&](int i) {
        const auto [a, b] = edgeAt(i);
        return Edge{std::max(a, b), a < b, i / 3};
    });

    // Parts may share edges. The faces of merged objects follow each other, so the first one on one
    // side of an edge belongs to the first one on the other side.
    JoinedItems groups(faceCount);
    std::vector<Edge> here;
    const auto key = [](const Edge& edge) { return std::tuple(edge.end, edge.forward, edge.face); };
    for (int place = 0; place < placeCount; place++) {
        here.assign(edges[place].begin(), edges[place].end());
        std::ranges::sort(here, {}, key);
        for (size_t begin = 0, end = 0; begin < here.size(); begin = end) {
            while (end < here.size() && here[end].end == here[begin].end) {
                end++;
            }
            const size_t middle = begin + (end - begin) / 2;
            for (size_t i = 0; middle + i < end; i++) {
                groups.Join(here[begin + i].face, here[middle + i].face);
            }
        }
    }

    SurfaceParts parts;
    parts.partOf.assign(faceCount, -1);
    int partCount = 0;
    for (int face = 0; face < faceCount; face++) {
        if (!IsCollapsed(surface.faces[face])) {
            const int first = groups.FirstOf(face);
            parts.partOf[face] = first == face ? partCount++ : parts.partOf[first];
        }
    }
    parts.faces = GroupNumbers(parts.partOf, partCount);
    return parts;
}

// Six times as much.
double VolumeOf(const Surface& surface, std::span<const int> faces) {
    const Real3 origin(surface.positions[surface.faces[faces[0]][0]]);
    double volume = 0;
    for (const int face : faces) {
        const auto [a, b, c] = surface.faces[face];
        volume +=
            Dot(Real3(surface.positions[a]) - origin,
                Cross(Real3(surface.positions[b]) - origin, Real3(surface.positions[c]) - origin));
    }
    return volume;
}

// By the solid angles of the faces.
bool IsInside(const Vec3& point, const Surface& surface, std::span<const int> faces) {
    double angle = 0; // half of it
    for (const int face : faces) {
        std::array<Real3, 3> ways;
        for (int corner = 0; corner < 3; corner++) {
            ways[corner] =
                Unit(Real3(surface.positions[surface.faces[face][corner]]) - Real3(point));
        }
        const auto& [a, b, c] = ways;
        angle += std::atan2(Dot(a, Cross(b, c)), 1 + Dot(a, b) + Dot(b, c) + Dot(c, a));
    }
    return angle > std::numbers::pi;
}

// A part whose normals point outward, with the walls of its cavities.
struct Body {
    int part;
    PositionBox box;
    double volume;
};

// Of the parts near the box those that meet others.
std::vector<Body> FindMeetingBodies(const Surface& surface, const SurfaceParts& parts,
                                    const PositionBox& near) {
    std::vector<Body> bodies;
    for (int part = 0; part < parts.Count(); part++) {
        PositionBox box = BoundsOfFace(surface, parts.faces[part][0]);
        for (const int face : parts.faces[part]) {
            WidenBounds(box, BoundsOfFace(surface, face));
        }
        const double volume = VolumeOf(surface, parts.faces[part]);
        if (volume > 0 && BoxesOverlap(box.min, box.max, near.min, near.max)) {
            bodies.push_back({part, box, volume});
        }
    }
    std::vector<PositionBox> boxes;
    for (const Body& body : bodies) {
        boxes.push_back(body.box);
    }
    const BoxTree tree = BuildBoxTree(boxes);
    std::vector<Body> meeting;
    for (const Body& body : bodies) {
        int found = 0;
        ForEachFaceInBounds(tree, body.box, [&](int) { found++; });
        if (found > 1) { // itself
            meeting.push_back(body);
        }
    }
    return meeting;
}

// For each part the position of its body; -1: it belongs to none.
std::vector<int> FindBodyOfParts(const Surface& surface, const SurfaceParts& parts,
                                 const std::vector<Body>& bodies) {
    std::vector<int> bodyOf(parts.Count(), -1);
    for (size_t i = 0; i < bodies.size(); i++) {
        bodyOf[bodies[i].part] = static_cast<int>(i);
    }
    for (int part = 0; part < parts.Count(); part++) {
        if (bodyOf[part] >= 0 || VolumeOf(surface, parts.faces[part]) >= 0) {
            continue;
        }
        // A cavity belongs to the smallest body around it.
        const Vec3& point = surface.positions[surface.faces[parts.faces[part][0]][0]];
        for (size_t i = 0; i < bodies.size(); i++) {
            const Body& body = bodies[i];
            if (BoxesOverlap(body.box.min, body.box.max, point, point) &&
                (bodyOf[part] < 0 || body.volume < bodies[bodyOf[part]].volume) &&
                IsInside(point, surface, parts.faces[body.part])) {
                bodyOf[part] = static_cast<int>(i);
            }
        }
    }
    return bodyOf;
}

// One object for each number. They stand at the origin, where no position is rounded.
std::vector<Mesh> TakeApart(const Object3D& object, const std::vector<int>& numberOf, int count) {
    const GroupedNumbers faces = GroupNumbers(numberOf, count);
    std::vector<int> newNumbers(object.vertices.size(), -1), vertices;
    std::vector<Mesh> taken;
    for (int number = 0; number < count; number++) {
        Object3D& part = *taken.emplace_back(std::make_unique<Object3D>());
        vertices.clear();
        for (const int i : faces[number]) {
            ObjectFace& face = part.faces.emplace_back(MakeFaceLike(object.faces[i]));
            for (int corner = 0; corner < 3; corner++) {
                const int vertex = Corner(object.faces[i], corner);
                if (newNumbers[vertex] < 0) {
                    newNumbers[vertex] = static_cast<int>(vertices.size());
                    vertices.push_back(vertex);
                }
                Corner(face, corner) = newNumbers[vertex];
            }
        }
        CopyVertices(part, object, vertices);
        for (const int vertex : vertices) {
            newNumbers[vertex] = -1;
        }
    }
    return taken;
}

// Null: rounding left the result open.
Mesh JoinTwo(Mesh a, Mesh b) {
    assert(MakeSurface(*a).isClosed && MakeSurface(*b).isClosed);
    const ObjectBounds boundsA = VertexBounds(*a), boundsB = VertexBounds(*b);
    if (!BoxesOverlap(boundsA.min, boundsA.max, boundsB.min, boundsB.max)) {
        MergeObjectInto(*a, b.get());
        return a;
    }
    constexpr int inFront = 2;
    FacePartitionTree tree;
    Mesh joined = BooleanMergeObjects(tree, *a, *b, inFront, 1, 1, false).object;
    const Mesh other = BooleanMergeObjects(tree, *b, *a, inFront, 1, -1, false).object;
    if (joined == nullptr) {
        joined = std::make_unique<Object3D>();
    }
    MergeObjectInto(*joined, other.get());
    return MakeSurface(*joined).isClosed ? std::move(joined) : nullptr;
}

// By halves, so that large results take part in few steps.
Mesh JoinAll(std::span<Mesh> bodies, JobControl* control) {
    if (bodies.size() == 1) {
        return std::move(bodies[0]);
    }
    const size_t half = bodies.size() / 2;
    Mesh first = JoinAll(bodies.first(half), control);
    Mesh second = first != nullptr ? JoinAll(bodies.subspan(half), control) : nullptr;
    return second != nullptr && !IsCancelled(control) ? JoinTwo(std::move(first), std::move(second))
                                                      : nullptr;
}

} // namespace

std::unique_ptr<Object3D> WithJoinedParts(const Object3D& object, const PositionBox& near,
                                          JobControl* control) {
    assert(IsSoundMesh(object));
    const Surface surface = MakeSurface(object);
    if (!surface.isClosed) {
        return nullptr;
    }
    const SurfaceParts parts = FindParts(surface);
    const std::vector<Body> bodies =
        parts.Count() > 1 ? FindMeetingBodies(surface, parts, near) : std::vector<Body>();
    if (bodies.empty()) {
        return nullptr;
    }
    const std::vector<int> bodyOf = FindBodyOfParts(surface, parts, bodies);
    const int rest = static_cast<int>(bodies.size());
    std::vector<int> numberOf(object.faces.size(), -1);
    for (size_t i = 0; i < numberOf.size(); i++) {
        if (const int part = parts.partOf[i]; part >= 0) {
            numberOf[i] = bodyOf[part] >= 0 ? bodyOf[part] : rest;
        }
    }
    std::vector<Mesh> pieces = TakeApart(object, numberOf, rest + 1);
    Mesh joined = JoinAll(std::span(pieces).first(rest), control);
    if (joined == nullptr) {
        return nullptr;
    }
    MergeObjectInto(*joined, pieces.back().get());
    Mesh result = DuplicateObject3D(object);
    TakeGeometry(*result, std::move(*joined));
    assert(IsSoundMesh(*result));
    return result;
}
