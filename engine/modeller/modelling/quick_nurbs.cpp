#include "engine/modeller/modelling/quick_nurbs.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cstdint>
#include <span>
#include <unordered_map>
#include <utility>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/reducing.h"

namespace {

// A point of a face, as the parts that its corners have in it.
using Parts = std::array<int, 3>;

struct Division {
    int steps; // along each edge
    std::span<const std::array<Parts, 3>> faces;
};

constexpr std::array<Parts, 3> fourFaces[] = {{{{2, 0, 0}, {1, 1, 0}, {1, 0, 1}}},
                                              {{{1, 1, 0}, {0, 2, 0}, {0, 1, 1}}},
                                              {{{0, 1, 1}, {0, 0, 2}, {1, 0, 1}}},
                                              {{{1, 1, 0}, {0, 1, 1}, {1, 0, 1}}}};
constexpr std::array<Parts, 3> nineFaces[] = {
    {{{3, 0, 0}, {2, 1, 0}, {2, 0, 1}}}, {{{2, 0, 1}, {2, 1, 0}, {1, 1, 1}}},
    {{{1, 1, 1}, {2, 1, 0}, {1, 2, 0}}}, {{{1, 1, 1}, {1, 2, 0}, {0, 2, 1}}},
    {{{0, 2, 1}, {1, 2, 0}, {0, 3, 0}}}, {{{2, 0, 1}, {1, 1, 1}, {1, 0, 2}}},
    {{{1, 0, 2}, {1, 1, 1}, {0, 1, 2}}}, {{{0, 1, 2}, {1, 1, 1}, {0, 2, 1}}},
    {{{0, 1, 2}, {0, 0, 3}, {1, 0, 2}}}};

// Gives each point of the divided faces its vertex. Faces that share an edge share its points.
class Divider {
public:
    Divider(const Object3D& source, Object3D& result, int steps)
        : source(source), result(result), steps(steps) {
        edgePoints.reserve(source.faces.size() * 2);
    }

    // The parts of a face come one after the other.
    int VertexAt(const ObjectFace& face, const Parts& parts) {
        const auto whole = std::ranges::find(parts, steps) - parts.begin();
        if (whole < 3) {
            return Corner(face, static_cast<int>(whole));
        }
        for (int corner = 0; corner < 3; corner++) {
            if (parts[corner] == 0) {
                const int next = (corner + 1) % 3, last = (corner + 2) % 3;
                return OnEdge(Corner(face, next), Corner(face, last), parts[next], parts[last]);
            }
        }
        if (std::exchange(dividedFace, &face) != &face) {
            middle = AddVertex(face.n0, [&](auto placeOf) {
                return (placeOf(face.n0) + placeOf(face.n1) + placeOf(face.n2)) * (1 / 3.0f);
            });
            const std::vector<ObjectVertex>& ends = source.vertices;
            BindToMean(result.vertices.back(),
                       std::array{&ends[face.n0], &ends[face.n1], &ends[face.n2]},
                       std::array{1 / 3.0f, 1 / 3.0f, 1 / 3.0f});
        }
        return middle;
    }

private:
    int OnEdge(int a, int b, int partOfA, int partOfB) {
        if (a > b) {
            std::swap(a, b);
            std::swap(partOfA, partOfB);
        }
        const uint64_t key = (static_cast<uint64_t>(a) << 32 | static_cast<uint32_t>(b)) * 2 +
                             (partOfA > partOfB ? 1 : 0);
        const auto [point, isNew] = edgePoints.try_emplace(key, VertexCount(result));
        if (isNew) {
            const float part = static_cast<float>(partOfB) / static_cast<float>(steps);
            AddVertex(partOfB > partOfA ? b : a,
                      [&](auto placeOf) { return placeOf(a) + (placeOf(b) - placeOf(a)) * part; });
            BindToMean(result.vertices.back(), std::array{&source.vertices[a], &source.vertices[b]},
                       std::array{1 - part, part});
        }
        return point->second;
    }

    // `mix` makes its place of those of others, in the present shape and in each key.
    template <typename Mix>
    int AddVertex(int like, Mix mix) {
        SetPosition(result.vertices.emplace_back(source.vertices[like]),
                    mix([&](int vertex) { return Position(source.vertices[vertex]); }));
        for (int i = 0; i < KeyCount(source); i++) {
            const std::vector<KeyVertex>& key = source.keys[i].vertices;
            result.keys[i].vertices.push_back(
                {mix([&](int vertex) { return key[vertex].position; }), key[like].normal});
        }
        return VertexCount(result) - 1;
    }

    const Object3D& source;
    Object3D& result;
    int steps;
    std::unordered_map<uint64_t, int> edgePoints;
    const ObjectFace* dividedFace = nullptr; // whose middle point this is
    int middle = -1;
};

std::unique_ptr<Object3D> DivideFaces(const Object3D& source, const Division& division) {
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    result->vertices = source.vertices;
    result->keys = source.keys;
    result->faces.reserve(source.faces.size() * division.faces.size());
    Divider divider(source, *result, division.steps);
    for (const ObjectFace& face : source.faces) {
        for (const std::array<Parts, 3>& corners : division.faces) {
            ObjectFace& piece = result->faces.emplace_back(face);
            for (int i = 0; i < 3; i++) {
                Corner(piece, i) = divider.VertexAt(face, corners[i]);
                Vec2 map;
                for (int corner = 0; corner < 3; corner++) {
                    map += face.map[corner] * (static_cast<float>(corners[i][corner]) /
                                               static_cast<float>(division.steps));
                }
                piece.map[i] = map;
            }
        }
    }
    return result;
}

// The cotangent of the angle across the edge, so that it doesn't matter how flat sides are cut into
// triangles: the diagonal of a rectangle doesn't pull. Times the length, else the short edges of a
// thin board would pull its rim flat.
float WeightOfEdge(const Vec3& from, const Vec3& to, const Vec3& across) {
    constexpr float largest = 1000;
    const Vec3 a = from - across, b = to - across;
    const float dot = Vec3Dot(a, b), cross = Vec3Length(Cross(a, b));
    const float cotangent = !(dot > 0) ? 0 : dot < largest * cross ? dot / cross : largest;
    return cotangent * Vec3Length(to - from);
}

struct Neighbourhood {
    std::vector<char> isFixed; // 1: a vertex at an open edge
    // By 3 * face + corner: its vertex, and the weight of the edge that begins there.
    PackedArray<int> vertices;
    PackedArray<float> weights;
    GroupedNumbers corners; // by vertex
};

Neighbourhood FindNeighbours(Object3D& object, bool followsCurve) {
    BuildFaceNeighbours(object);
    const size_t cornerCount = object.faces.size() * 3;
    Neighbourhood around = {std::vector<char>(object.vertices.size()),
                            PackedArray<int>(cornerCount), PackedArray<float>(cornerCount)};
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const std::array<Vec3, 3> places = FaceCorners(object, object.faces[i]);
            for (int edge = 0; edge < 3; edge++) {
                const int next = (edge + 1) % 3, last = (edge + 2) % 3;
                around.vertices[3 * i + edge] = Corner(object.faces[i], edge);
                around.weights[3 * i + edge] =
                    followsCurve ? WeightOfEdge(places[edge], places[next], places[last]) : 1;
            }
        }
    });
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] < 0) {
                around.isFixed[Corner(face, edge)] = around.isFixed[Corner(face, (edge + 1) % 3)] =
                    1;
            }
        }
    }
    around.corners = GroupNumbers(around.vertices, VertexCount(object));
    return around;
}

// Fixed vertices keep their value.
Vec3 MeanOfNeighbours(const Neighbourhood& around, const std::vector<Vec3>& values, int vertex) {
    Vec3 sum;
    float weight = 0;
    for (const int corner : around.corners[vertex]) {
        const int first = corner / 3 * 3;
        const int next = first + (corner + 1) % 3, last = first + (corner + 2) % 3;
        const float toNext = around.weights[corner], toLast = around.weights[last];
        sum += values[around.vertices[next]] * toNext + values[around.vertices[last]] * toLast;
        weight += toNext + toLast;
    }
    return around.isFixed[vertex] == 0 && weight > 0 ? sum * (1 / weight) : values[vertex];
}

std::vector<Vec3> MeansOfNeighbours(const Neighbourhood& around, const std::vector<Vec3>& values) {
    std::vector<Vec3> means(values.size());
    ParallelFor(static_cast<int>(values.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            means[i] = MeanOfNeighbours(around, values, i);
        }
    });
    return means;
}

// Means alone would shrink the body: each vertex goes back as far as its neighbours went.
std::vector<Vec3> SmoothPlaces(const Neighbourhood& around, const std::vector<Vec3>& places) {
    const std::vector<Vec3> once = MeansOfNeighbours(around, places);
    std::vector<Vec3> smooth = MeansOfNeighbours(around, once), ways = smooth;
    for (size_t i = 0; i < places.size(); i++) {
        ways[i] -= places[i];
    }
    ways = MeansOfNeighbours(around, ways);
    for (size_t i = 0; i < places.size(); i++) {
        smooth[i] -= ways[i];
    }
    return smooth;
}

// Each vertex takes the means of those before it into account.
std::vector<Vec3> PullTogether(const Neighbourhood& around, const std::vector<Vec3>& formerPlaces) {
    constexpr int passes = 2;
    std::vector<Vec3> places = formerPlaces;
    for (int pass = 0; pass < passes; pass++) {
        for (int i = 0; i < static_cast<int>(places.size()); i++) {
            places[i] = MeanOfNeighbours(around, places, i);
        }
    }
    return places;
}

// Moves the vertices towards their neighbours, also in the keys.
void SmoothInnerVertices(Object3D& object, bool followsCurve) {
    assert(HasWholeKeys(object));
    const Neighbourhood around = FindNeighbours(object, followsCurve);
    const auto smooth = followsCurve ? SmoothPlaces : PullTogether;
    std::vector<Vec3> places(object.vertices.size());
    for (VertexKey& key : object.keys) {
        std::ranges::transform(key.vertices, places.begin(), &KeyVertex::position);
        places = smooth(around, places);
        for (size_t i = 0; i < places.size(); i++) {
            key.vertices[i].position = places[i];
        }
    }
    std::ranges::transform(object.vertices, places.begin(), Position);
    places = smooth(around, places);
    for (size_t i = 0; i < places.size(); i++) {
        SetPosition(object.vertices[i], places[i]);
        object.vertices[i].keyFlag = around.isFixed[i] != 0 ? 0 : 1;
    }
}

} // namespace

std::unique_ptr<Object3D> QuickNurbsSmooth(const Object3D& source, NurbsDivision division,
                                           bool followsCurve) {
    constexpr float anyMapDistance = 100;
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    for (ObjectFace& face : copy->faces) {
        face.mark = 0;
    }
    CopyVertexMapsToFaces(*copy);
    const std::unique_ptr<Object3D> welded =
        MergeCloseVertices(*copy, WeldDistance(*copy), anyMapDistance, true);
    if (welded == nullptr) {
        return nullptr;
    }
    std::unique_ptr<Object3D> result = DivideFaces(
        *welded, division == NurbsDivision::Four ? Division{2, fourFaces} : Division{3, nineFaces});
    SmoothInnerVertices(*result, followsCurve);
    for (ObjectFace& face : result->faces) {
        face.tag = face.mark = 0;
    }
    ComputeVertexNormals(*result);
    const FormerSurface round = RememberSurface(*result);
    SplitVerticesByFaceMaps(*result);
    RebuildAddedObjectMesh(*result);
    KeepSeamsSmooth(*result, round);
    return result;
}
