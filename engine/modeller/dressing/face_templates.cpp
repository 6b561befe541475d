#include "engine/modeller/dressing/face_templates.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>

#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/shapes/primitives.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

Mat4 TurnInto(const Vec3& x, const Vec3& y, const Vec3& z) {
    Mat4 turn;
    for (int i = 0; i < 3; i++) {
        turn[i] = AxisValue(x, i);
        turn[4 + i] = AxisValue(y, i);
        turn[8 + i] = AxisValue(z, i);
    }
    return turn;
}

// The number of selected faces lies between none and all.
bool HasSelectionAndRest(const Object3D& mesh) {
    const auto isMarked = [](const ObjectFace& face) { return face.mark != 0; };
    return std::ranges::any_of(mesh.faces, isMarked) && !std::ranges::all_of(mesh.faces, isMarked);
}

// Faces by their tags.
std::vector<std::vector<int>> FacesOfGroups(const Object3D& mesh, int end) {
    std::vector<std::vector<int>> groups(end);
    for (int i = 0; i < FaceCount(mesh); i++) {
        groups[mesh.faces[i].tag].push_back(i);
    }
    return groups;
}

// Each vertex once.
std::vector<int> VerticesOf(const Object3D& mesh, const std::vector<int>& faces) {
    std::vector<int> vertices;
    for (const int face : faces) {
        for (int i = 0; i < 3; i++) {
            vertices.push_back(Corner(mesh.faces[face], i));
        }
    }
    std::ranges::sort(vertices);
    const auto doubles = std::ranges::unique(vertices);
    vertices.erase(doubles.begin(), doubles.end());
    return vertices;
}

void TagFaces(Object3D& mesh, const std::vector<int>& faces, int tag) {
    for (const int face : faces) {
        mesh.faces[face].tag = tag;
    }
}

// The copy follows the bones that moved the group.
void AddCopy(MeshMerger& merger, const Object3D& shape, const Mat4& matrix,
             const ObjectVertex& skin) {
    assert(!shape.vertices.empty());
    const size_t before = merger.vertices.size();
    MeshMergerAddObjectTransformed(merger, shape, matrix);
    for (size_t i = before; i < merger.vertices.size(); i++) {
        merger.vertices[i].bones = skin.bones;
        merger.vertices[i].weights = skin.weights;
    }
}

void Select(Object3D& mesh, bool isSelected) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.tag = 0;
        vertex.keyFlag = isSelected ? 1 : 0;
    }
    for (ObjectFace& face : mesh.faces) {
        face.tag = 0;
        face.mark = isSelected ? 1 : 0;
    }
}

// The faces with the tag 0, and the copies.
Mesh Joined(const Object3D& target, const MeshMerger& copies, bool selectsCopies) {
    assert(IsSoundMesh(target));
    if (copies.faces.empty()) {
        return nullptr;
    }
    Mesh added = MeshMergerToObject(copies);
    Select(*added, selectsCopies);
    Mesh result = ExtractTaggedFaces(target, 0);
    if (result == nullptr) {
        result = std::move(added);
    } else {
        Select(*result, false);
        MergeObjectInto(*result, added.get());
    }
    ComputeVertexNormals(*result);
    result->changed = true;
    return result;
}

// ---- Places for whole groups

// Null: no axis is longer, or none is shorter, than both others.
std::optional<int> StandingAxis(const BoundingTreeNode& box, const Vec3& extents) {
    const bool isHigh = extents.y >= extents.x || extents.y >= extents.z;
    for (int axis = 0; axis < 3; axis++) {
        const float own = box.maxExtent[axis], next = box.maxExtent[(axis + 1) % 3],
                    last = box.maxExtent[(axis + 2) % 3];
        if (isHigh ? own > std::max(next, last) : own < std::min(next, last)) {
            return axis;
        }
    }
    return std::nullopt;
}

Mat4 PlaceInBox(const BoundingTreeNode& box) {
    const auto& [x, y, z] = box.axes;
    Mat4 place = TurnInto(x, y, Vec3Dot(Cross(x, y), z) < 0 ? -z : z);
    Mat4TranslateVec(place, box.centre);
    return place;
}

std::optional<Mat4> PlaceOnStrip(const Object3D& mesh, const std::vector<int>& faces) {
    constexpr float lowEdge = 0.05f, highEdge = 0.95f;
    Vec3 low, high;
    float lowCount = 0, highCount = 0;
    for (const int i : VerticesOf(mesh, faces)) {
        const ObjectVertex& vertex = mesh.vertices[i];
        if (vertex.v < lowEdge) {
            low += Position(vertex);
            lowCount++;
        } else if (vertex.v > highEdge) {
            high += Position(vertex);
            highCount++;
        }
    }
    if (lowCount == 0 || highCount == 0) {
        return std::nullopt;
    }
    low *= 1 / lowCount;
    Vec3 way = high * (1 / highCount) - low;
    if (Vec3Normalize(way) == 0) {
        return std::nullopt;
    }
    Mat4 place;
    Mat4OrientYAlong(place, low, way);
    return place;
}

// ---- Copies as large as their groups

// The template's y axis goes across the thinnest side, and its top looks out of the target.
struct FlatFrame {
    Vec3 x, y, z;
    float size = 0; // half the diagonal of the box
};

FlatFrame FrameOfGroup(const BoundingTreeNode& box, const Vec3& outside, bool upright) {
    int thin = 2;
    thin = box.maxExtent[1] < box.maxExtent[thin] ? 1 : thin;
    thin = box.maxExtent[0] < box.maxExtent[thin] ? 0 : thin;
    constexpr std::array<std::array<int, 2>, 3> others = {{{2, 1}, {0, 2}, {1, 0}}};
    FlatFrame frame = {box.axes[others[thin][0]], box.axes[thin], box.axes[others[thin][1]]};
    frame.size = std::hypot(box.maxExtent[0], box.maxExtent[1], box.maxExtent[2]);
    if (Vec3Dot(frame.y, outside) > 0) { // up is -y
        frame.y = -frame.y;
    }
    if (Vec3 level = {frame.y.z, 0, -frame.y.x}; upright && Vec3Normalize(level) > 0) {
        frame.z = level;
    }
    frame.x = Cross(frame.y, frame.z);
    return frame;
}

Mat4 FindSpin(const Object3D& shape, const Mat4& turn) {
    constexpr float hangingPart = 0.9f, stepDegrees = 45;
    constexpr int steps = 8;
    const auto spinBy = [](int step) {
        Mat4 spin;
        Mat4RotateEulerDegrees(spin, 0, stepDegrees * static_cast<float>(step), 0);
        return spin;
    };
    int best = 0;
    for (int step = 0; step < steps; step++) {
        Mat4 matrix;
        Mat4Multiply(matrix, spinBy(step), turn);
        const bool passes = std::ranges::all_of(shape.vertices, [&](const ObjectVertex& vertex) {
            return !(vertex.v > hangingPart) || Transformed(Position(vertex), matrix).y >= 0;
        });
        best = passes ? step : best;
    }
    return spinBy(best);
}

// ---- Quads

struct QuadCorner {
    Vec3 position;
    Vec2 map;
};
using Quad = std::array<QuadCorner, 4>;

struct MappedQuad {
    Quad corners; // the first two have the low v
    Vec2 tile;    // 0 or 1
};

// Round the two faces, in the direction of the first one. Nothing: they share no edge, or several,
// as the two sides of a triangle do.
std::optional<Quad> CornersAround(const Object3D& mesh, int first, int second) {
    const ObjectFace &face = mesh.faces[first], &other = mesh.faces[second];
    const auto shared = std::ranges::find(face.neighbour, second);
    if (std::ranges::count(face.neighbour, second) != 1) {
        return std::nullopt;
    }
    const auto edge = static_cast<int>(shared - face.neighbour.begin());
    const int a = Corner(face, edge), b = Corner(face, (edge + 1) % 3);
    for (int i = 0; i < 3; i++) {
        const int opposite = Corner(other, i);
        if (opposite == a || opposite == b) {
            continue;
        }
        std::vector<int> vertices = {face.n0, face.n1, face.n2};
        vertices.insert(vertices.begin() + edge + 1, opposite);
        Quad quad;
        std::ranges::transform(vertices, quad.begin(), [&](int vertex) {
            const ObjectVertex& corner = mesh.vertices[vertex];
            return QuadCorner{Position(corner), {corner.u, corner.v}};
        });
        return quad;
    }
    return std::nullopt;
}

std::optional<MappedQuad> QuadCorners(Quad quad, bool isInward) {
    if (!isInward) {
        std::ranges::reverse(quad);
    }
    Vec2 mean;
    for (const QuadCorner& corner : quad) {
        mean += corner.map * 0.25f;
    }
    const Vec2 tile = {mean.x > 1 ? 1.0f : 0.0f, mean.y > 1 ? 1.0f : 0.0f};
    constexpr float half = 0.5f;
    for (int turn = 0; turn < 4; turn++) {
        const auto v = [&](int corner) { return quad[corner].map.y - tile.y; };
        if (v(0) < half && v(1) < half && v(2) > half && v(3) > half) {
            return MappedQuad{quad, tile};
        }
        std::ranges::rotate(quad, quad.begin() + 1);
    }
    return std::nullopt;
}

void MoveOntoQuad(Object3D& copy, const MappedQuad& quad) {
    Vec3 place;
    place.y = quad.corners[0].position.y;
    for (const QuadCorner& corner : quad.corners) {
        place.x += corner.position.x / 4;
        place.z += corner.position.z / 4;
        place.y = std::max(place.y, corner.position.y);
    }
    for (ObjectVertex& vertex : copy.vertices) {
        SetPosition(vertex, Position(vertex) + place);
    }
}

void StretchOverQuad(Object3D& copy, const ObjectBounds& box, const MappedQuad& quad) {
    const auto fraction = [](float value, float from, float to) {
        return to > from ? (value - from) / (to - from) : 0.5f;
    };
    const Vec3 q0 = quad.corners[0].position, q1 = quad.corners[1].position,
               q2 = quad.corners[2].position, q3 = quad.corners[3].position;
    Vec3 inwards = Cross(q2 - q3, q1 - q3);
    Vec3Normalize(inwards);
    for (ObjectVertex& vertex : copy.vertices) {
        const float s = fraction(vertex.x, box.min.x, box.max.x);
        const float t = fraction(vertex.z, box.min.z, box.max.z);
        const Vec3 a = q3 + (q0 - q3) * t, b = q2 + (q1 - q2) * t;
        SetPosition(vertex, a + (b - a) * s + inwards * vertex.y);
        vertex.u += quad.tile.x;
        vertex.v += quad.tile.y;
    }
    InvertFaceOrientationAndNormals(copy); // x and z run round the other way on the quad
}

// Numbers the connected parts that have a selected face, from 1, and returns the next number.
int TagPartsWithSelection(Object3D& mesh) {
    BuildFaceNeighbours(mesh);
    for (ObjectFace& face : mesh.faces) {
        face.tag = 0;
    }
    int next = 1;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].mark != 0 && mesh.faces[i].tag == 0) {
            TagFacesRecursive(mesh, i, i, next++);
        }
    }
    return next;
}

} // namespace

Mesh ReplaceSelectionOnOrientedBox(const Object3D& target, const Object3D& shape) {
    if (!HasSelectionAndRest(target) || shape.vertices.empty()) {
        return nullptr;
    }
    const Mesh copy = DuplicateObject3D(target);
    const ObjectFace* last = nullptr;
    for (ObjectFace& face : copy->faces) {
        face.tag = face.mark != 0 ? 1 : 0;
        last = face.tag == 1 ? &face : last;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*copy, 1);
    const ObjectBounds bounds = VertexBounds(shape);
    Vec3 up = box->axes[StandingAxis(*box, bounds.max - bounds.min).value_or(LongestAxis(*box))];
    if (Vec3Dot(up, box->centre) > 0) {
        up = -up;
    }
    Mat4 place;
    Mat4OrientYAlong(place, box->centre, up);
    MeshMerger merger;
    AddCopy(merger, shape, place, copy->vertices[last->n0]);
    return Joined(*copy, merger, true);
}

Mesh ReplaceFaceGroupsWithTemplate(const Object3D& target, const Object3D& shape, GroupFit fit) {
    if (!HasSelectionAndRest(target)) {
        return nullptr;
    }
    const Mesh copy = DuplicateObject3D(target);
    const int end = TagConnectedPartsWelded(*copy);
    const std::vector<std::vector<int>> groups = FacesOfGroups(*copy, end);
    const std::vector<BoundingTreeNode> boxes = PrincipalBoxesOfGroups(*copy, end);
    MeshMerger merger;
    for (int i = 1; i < end; i++) {
        const std::optional<Mat4> place =
            fit == GroupFit::Box ? PlaceInBox(boxes[i]) : PlaceOnStrip(*copy, groups[i]);
        if (place) {
            const ObjectFace& last = copy->faces[groups[i].back()];
            AddCopy(merger, shape, *place, copy->vertices[last.n0]);
        } else {
            TagFaces(*copy, groups[i], 0);
        }
    }
    return Joined(*copy, merger, true);
}

Mesh FillFaceGroupsWithTemplate(const Object3D& target, const Object3D& shape,
                                const FillOptions& options, RandomCursor& random) {
    const ObjectBounds bounds = VertexBounds(shape);
    const float diagonal = Vec3Length(bounds.max - bounds.min);
    if (shape.faces.empty() || !(diagonal > 0)) {
        return nullptr;
    }
    const Mesh copy = DuplicateObject3D(target);
    if (!HasSelectionAndRest(*copy)) {
        for (ObjectFace& face : copy->faces) {
            face.mark = 0; // all parts count then
        }
    }
    const int end = TagConnectedPartsWelded(*copy);
    const std::vector<std::vector<int>> groups = FacesOfGroups(*copy, end);
    const std::vector<BoundingTreeNode> boxes = PrincipalBoxesOfGroups(*copy, end);
    MeshMerger merger;
    for (int i = 1; i < end; i++) {
        Vec3 outside, centre;
        for (const int face : groups[i]) {
            const auto [a, b, c] = FaceCorners(*copy, copy->faces[face]);
            outside += Cross(c - a, b - a) * (options.isInward ? -1.0f : 1.0f);
        }
        const FlatFrame frame = FrameOfGroup(boxes[i], outside, options.upright);
        const std::vector<int> vertices = VerticesOf(*copy, groups[i]);
        for (const int vertex : vertices) {
            centre += Position(copy->vertices[vertex]) * (1 / static_cast<float>(vertices.size()));
        }
        constexpr int sizes = 1000;
        constexpr float sizeStep = 0.0005f, smallest = 0.5f;
        const float factor =
            options.randomSize
                ? static_cast<float>(NextTableRandom(random) % sizes) * sizeStep + smallest
                : 1;
        const Mat4 turn = TurnInto(frame.x, frame.y, frame.z);
        Mat4 place = options.spinSearch ? FindSpin(shape, turn) : Mat4();
        const float scale = 2 * factor * frame.size / diagonal;
        Mat4Scale(place, scale, scale, scale);
        Mat4PostMultiply(place, turn);
        Mat4TranslateVec(place, centre);
        AddCopy(merger, shape, place, copy->vertices[vertices.back()]);
    }
    return Joined(*copy, merger, false);
}

Mesh FillFaceGroupsWithQuads(const Object3D& target, FillOptions options, RandomCursor& random) {
    Object3D quad;
    CreateQuadMesh(quad, {-1, 0, -1}, {1, 0, -1}, {1, 0, 1}, {-1, 0, 1});
    ComputeVertexNormals(quad);
    const bool looksUp = quad.faces.front().normal.y < 0;
    if (looksUp == options.isInward) {
        InvertFaceOrientationAndNormals(quad);
    }
    options.spinSearch = true;
    return FillFaceGroupsWithTemplate(target, quad, options, random);
}

Mesh ReplaceQuadsWithTemplate(const Object3D& target, const Object3D& shape,
                              const QuadOptions& options) {
    const Mesh copy = DuplicateObject3D(target);
    const int end = TagPartsWithSelection(*copy);
    const std::vector<std::vector<int>> groups = FacesOfGroups(*copy, end);
    const ObjectBounds box = VertexBounds(shape);
    MeshMerger merger;
    for (int i = 1; i < end; i++) {
        const std::optional<Quad> corners =
            groups[i].size() == 2 ? CornersAround(*copy, groups[i][0], groups[i][1]) : std::nullopt;
        const std::optional<MappedQuad> quad =
            corners ? QuadCorners(*corners, options.isInward) : std::nullopt;
        if (!quad) {
            TagFaces(*copy, groups[i], 0);
            continue;
        }
        const Mesh piece = DuplicateObject3D(shape);
        if (options.moveOnly) {
            MoveOntoQuad(*piece, *quad);
        } else {
            StretchOverQuad(*piece, box, *quad);
        }
        AddCopy(merger, *piece, {}, copy->vertices[copy->faces[groups[i][0]].n0]);
    }
    // The quads that stay are still selected.
    std::vector<int16_t> marks;
    for (const ObjectFace& face : copy->faces) {
        if (face.tag == 0) {
            marks.push_back(face.mark);
        }
    }
    Mesh result = Joined(*copy, merger, false);
    for (size_t i = 0; result != nullptr && i < marks.size(); i++) {
        result->faces[i].mark = marks[i];
    }
    return result;
}
