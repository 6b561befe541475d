#include "engine/modeller/dressing/relief_mesh.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <map>

#include "engine/mesh/face_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/modeller/mapping/region_mapping.h"

namespace {

constexpr int mostFaces = 2000, mostLinesOfEdge = 1000;
constexpr size_t mostVertices = 1'000'000;

// A height for each place of a tile that repeats.
struct HeightField {
    FaceTree tree;
    ObjectBounds box;
    float amplitude = 0, offset = 0;
};

float Wrapped(float value) {
    return value - std::floor(value);
}

float BankDetailHeight(const HeightField& field, Vec2 map) {
    constexpr float margin = 0.025f; // where tiles meet, the ground is level
    const float u = Wrapped(map.x), v = Wrapped(map.y);
    if (std::min(u, v) < margin || std::max(u, v) > 1 - margin) {
        return field.offset;
    }
    const auto& [min, max] = field.box;
    const float x = min.x + (max.x - min.x) * u, z = min.z + (max.z - min.z) * v;
    const FaceProbe probe = MakeFaceProbe({x, min.y - 1, z}, {x, max.y + 1, z});
    const FaceMeeting meeting = FindNearestFace(field.tree, probe);
    const float depth = meeting.face >= 0 ? max.y - (min.y - 1 + meeting.distance) : 0;
    const float height = max.y - min.y;
    return (height > 0 ? depth / height * field.amplitude : 0) + field.offset;
}

struct ReliefBuilder {
    const Object3D& target;
    const HeightField& field;
    float linesPerUnit = 1, outwards = 1;
    Object3D mesh;           // flat: the vertices rise when all are there
    std::vector<Vec3> lifts; // one for each vertex
    std::map<std::pair<int, int>, int> edgeUses;
    std::map<std::pair<int, int>, std::vector<int>> edgeLines; // vertices in the order of v
};

// Makes a vertex between two others. Those on open borders have no normal and don't rise.
int AddVertex(ReliefBuilder& builder, int from, int to, float t, const Vec3* normal) {
    const int added = AddVertexBetween(builder.mesh, from, to, t);
    const ObjectVertex& vertex = builder.mesh.vertices[added];
    const float height =
        normal != nullptr ? BankDetailHeight(builder.field, {vertex.u, vertex.v}) : 0;
    builder.lifts.push_back(normal != nullptr ? *normal * (builder.outwards * height) : Vec3());
    return added;
}

void RaiseVertices(ReliefBuilder& builder) {
    for (size_t i = 0; i < builder.lifts.size(); i++) {
        ObjectVertex& vertex = builder.mesh.vertices[i];
        SetPosition(vertex, Position(vertex) + builder.lifts[i]);
        for (VertexKey& key : builder.mesh.keys) {
            key.vertices[i].position += builder.lifts[i];
        }
    }
}

// The grid lines strictly between two values, which are in lines.
struct Lines {
    int first, end;
};
Lines LinesBetween(float low, float high) {
    constexpr float tolerance = 1e-4f;
    const int first = static_cast<int>(std::ceil(low + tolerance));
    return {first, std::max(first, static_cast<int>(std::floor(high - tolerance)) + 1)};
}

// Both faces at an edge use the same crossings.
const std::vector<int>& CrossingsOf(ReliefBuilder& builder, int a, int b, const Vec3& normal) {
    const std::pair<int, int> key = std::minmax(a, b);
    const auto [place, isNew] = builder.edgeLines.try_emplace(key);
    if (isNew) {
        const auto mapHeight = [&](int vertex) { return builder.mesh.vertices[vertex].v; };
        const auto [low, high] =
            mapHeight(key.first) <= mapHeight(key.second) ? key : std::pair(key.second, key.first);
        const bool isBorder = builder.edgeUses[key] < 2;
        const float from = mapHeight(low) * builder.linesPerUnit,
                    to = mapHeight(high) * builder.linesPerUnit;
        const Lines lines = LinesBetween(from, to);
        for (int k = lines.first; k < lines.end; k++) {
            const float t = (static_cast<float>(k) - from) / (to - from);
            place->second.push_back(AddVertex(builder, low, high, t, isBorder ? nullptr : &normal));
        }
    }
    return place->second;
}

using Row = std::vector<int>; // from the long side of the face to the side with two edges

Row MakeRow(ReliefBuilder& builder, int left, int right, const Vec3& normal) {
    Row row = {left};
    const float from = builder.mesh.vertices[left].u * builder.linesPerUnit,
                to = builder.mesh.vertices[right].u * builder.linesPerUnit;
    const Lines lines = LinesBetween(std::min(from, to), std::max(from, to));
    const int count = lines.end - lines.first;
    for (int i = 0; i < count; i++) {
        const int k = from < to ? lines.first + i : lines.end - 1 - i;
        const float t = (static_cast<float>(k) - from) / (to - from);
        row.push_back(AddVertex(builder, left, right, t, &normal));
    }
    row.push_back(right);
    return row;
}

void AddDetailTriangle(ReliefBuilder& builder, int a, int b, int c, const ObjectFace& from,
                       bool isMirrored) {
    const auto& vertices = builder.mesh.vertices;
    const auto isShort = [&](int one, int other) {
        return one == other ||
               !(Vec3Length(Position(vertices[one]) - Position(vertices[other])) > 1e-6f);
    };
    if (isShort(a, b) || isShort(b, c) || isShort(c, a)) {
        return;
    }
    ObjectFace face;
    face.nt = from.nt;
    face.nt2 = from.nt2;
    SetFaceIndices(face, a, isMirrored ? c : b, isMirrored ? b : c);
    builder.mesh.faces.push_back(face);
}

// Both rows run the same way. The one that is behind on the map goes on.
void StitchRows(ReliefBuilder& builder, const Row& lower, const Row& upper, const ObjectFace& from,
                bool isMirrored) {
    const size_t steps = lower.size() + upper.size() - 2;
    for (size_t i = 0, j = 0, step = 0; step < steps; step++) {
        const bool lowerGoes =
            j + 1 == upper.size() ||
            (i + 1 < lower.size() && (i + 1) * upper.size() <= (j + 1) * lower.size());
        if (lowerGoes) {
            AddDetailTriangle(builder, lower[i], lower[i + 1], upper[j], from, isMirrored);
            i++;
        } else {
            AddDetailTriangle(builder, lower[i], upper[j + 1], upper[j], from, isMirrored);
            j++;
        }
    }
}

void AddFace(ReliefBuilder& builder, const ObjectFace& face) {
    std::array<int, 3> corners = {face.n0, face.n1, face.n2};
    std::ranges::stable_sort(corners, {},
                             [&](int vertex) { return builder.target.vertices[vertex].v; });
    const auto [low, middle, high] = corners;
    // Whether low, middle, high run as the face does.
    const bool isMirrored =
        !((low == face.n0 && middle == face.n1) || (low == face.n1 && middle == face.n2) ||
          (low == face.n2 && middle == face.n0));
    const std::vector<int> longEdge = CrossingsOf(builder, low, high, face.normal);
    const std::vector<int> first = CrossingsOf(builder, low, middle, face.normal);
    const std::vector<int> second = CrossingsOf(builder, middle, high, face.normal);

    Row before = {low};
    size_t onFirst = 0, onSecond = 0;
    bool passedMiddle = false;
    for (size_t i = 0; i < longEdge.size(); i++) {
        int right = middle; // the line goes through the corner
        if (onFirst < first.size()) {
            right = first[onFirst++];
        } else if (second.size() - onSecond == longEdge.size() - i) {
            if (!passedMiddle) {
                passedMiddle = true;
                before.push_back(middle);
            }
            right = second[onSecond++];
        } else {
            passedMiddle = true;
        }
        Row row = MakeRow(builder, longEdge[i], right, face.normal);
        StitchRows(builder, before, row, face, isMirrored);
        before = std::move(row);
    }
    if (!passedMiddle) {
        before.push_back(middle);
    }
    StitchRows(builder, before, {high}, face, isMirrored);
}

// The geometric mean, without sides that a flat object lacks.
float MeanSide(const ObjectBounds& box) {
    float product = 1, count = 0;
    for (const float side : {box.max.x - box.min.x, box.max.y - box.min.y, box.max.z - box.min.z}) {
        if (side > SMALL_EPSILON) {
            product *= side;
            count++;
        }
    }
    return count > 0 ? std::pow(product, 1 / count) : 0;
}

// A surface of about this many lines each way; false: too fine.
bool IsWithinLimits(const Object3D& target, float linesPerUnit) {
    double vertices = 0;
    for (const ObjectFace& face : target.faces) {
        float longestU = 0, longestV = 0;
        for (int i = 0; i < 3; i++) {
            const ObjectVertex &a = target.vertices[Corner(face, i)],
                               &b = target.vertices[Corner(face, (i + 1) % 3)];
            longestU = std::max(longestU, std::abs(a.u - b.u) * linesPerUnit);
            longestV = std::max(longestV, std::abs(a.v - b.v) * linesPerUnit);
        }
        if (!(std::max(longestU, longestV) <= mostLinesOfEdge)) {
            return false;
        }
        vertices += double{longestU} * longestV / 2;
    }
    return vertices <= mostVertices;
}

} // namespace

std::variant<std::unique_ptr<Object3D>, ReliefProblem> AddBankDetails(
    const Object3D& target, const Object3D& relief, const ReliefOptions& options) {
    assert(IsSoundMesh(target) && IsSoundMesh(relief));
    if (target.faces.size() > mostFaces) {
        return ReliefProblem::TooManyFaces;
    }
    constexpr int neutralScale = 500;
    constexpr float scaleStep = 0.02f, decalStep = 0.002f, gridStep = 0.01f, relativeHeight = 0.25f;
    const std::unique_ptr<Object3D> source = DuplicateObject3D(target);
    ComputeVertexNormals(*source);
    if (!options.keepsMapping) {
        MapPlanar(*source);
    }

    HeightField field = {.tree = BuildFaceTree(relief, FacePositions::Stored),
                         .box = VertexBounds(relief)};
    field.amplitude = MeanSide(VertexBounds(*source)) * relativeHeight *
                      static_cast<float>(options.scale - neutralScale) * scaleStep;
    field.offset = static_cast<float>(options.decal) * decalStep;
    const Vec3 tile = field.box.max - field.box.min;
    const float linesPerUnit =
        std::sqrt(tile.x * tile.z) / (static_cast<float>(std::max(options.grid, 1)) * gridStep);
    if (relief.faces.empty() || !(linesPerUnit > 0)) {
        return ReliefProblem::NoSurface;
    }
    if (!IsWithinLimits(*source, linesPerUnit)) {
        return ReliefProblem::TooFineGrid;
    }

    ReliefBuilder builder = {.target = *source,
                             .field = field,
                             .linesPerUnit = linesPerUnit,
                             .outwards = options.isInward ? -1.0f : 1.0f};
    builder.mesh.vertices = source->vertices;
    builder.mesh.keys = source->keys;
    builder.lifts.resize(source->vertices.size());
    for (const ObjectFace& face : source->faces) {
        for (int i = 0; i < 3; i++) {
            builder.edgeUses[std::minmax(Corner(face, i), Corner(face, (i + 1) % 3))]++;
        }
    }
    for (const ObjectFace& face : source->faces) {
        AddFace(builder, face);
    }
    RaiseVertices(builder);
    auto result = std::make_unique<Object3D>(std::move(builder.mesh));
    for (ObjectVertex& vertex : result->vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    RemoveUnusedVertices(*result);
    ComputeVertexNormals(*result);
    result->changed = true;
    return result;
}
