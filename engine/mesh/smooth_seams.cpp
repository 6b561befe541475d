#include "engine/mesh/smooth_seams.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cstdint>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/shared_places.h"
#include "engine/mesh/vertex_places.h"

namespace {

// Cosines of angles between normals.
constexpr float oneNormal = 0.99999f; // no edge shows
constexpr float sameNormal = 0.9995f; // nor does one that anybody wanted
constexpr float sameWay = 0.9f;       // a surface whose faces were cut anew
constexpr float turnedOver = -0.5f;   // at larger angles: the two sides of a sheet

// Whether the angle between them is smaller than that of the cosine; (0, 0, 0) has none.
bool IsNear(const Vec3& a, const Vec3& b, float cosine) {
    return Vec3Dot(a, b) > cosine * Vec3Length(a) * Vec3Length(b);
}

// Edits of marks, textures and maps leave all of them.
bool HasNewNormals(const Object3D& object, const FormerSurface& former) {
    std::atomic<bool> found = false;
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !found.load(std::memory_order_relaxed); i++) {
            if (object.vertices[i].normal != former.normals[i]) {
                found = true;
            }
        }
    });
    return found;
}

// Whether each face had three vertices and one normal for itself, as in scans and files for
// printers: then it has only edges, however large it is.
bool WasFaceted(const Object3D& object, const FormerSurface& former) {
    return object.vertices.size() == 3 * object.faces.size() &&
           std::ranges::all_of(object.faces, [&](const ObjectFace& face) {
               return former.normals[face.n0] == former.normals[face.n1] &&
                      former.normals[face.n0] == former.normals[face.n2];
           });
}

// The vertices around which the faces don't close. No others lie on a seam.
std::vector<int> FindOpenVertices(const Object3D& object) {
    // In a closed ring each neighbour ends one face and begins the next one: what it adds to the
    // balance, it takes away.
    std::vector<uint32_t> balances(object.vertices.size());
    const auto scrambled = [](int vertex) {
        auto x = static_cast<uint32_t>(vertex) + 1;
        x = (x ^ x >> 16) * 0x7feb352du;
        x = (x ^ x >> 15) * 0x846ca68bu;
        return x ^ x >> 16;
    };
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            const uint32_t a = scrambled(face.n0), b = scrambled(face.n1), c = scrambled(face.n2);
            const auto add = [&](int vertex, uint32_t amount) {
                std::atomic_ref(balances[vertex]).fetch_add(amount, std::memory_order_relaxed);
            };
            add(face.n0, b - c);
            add(face.n1, c - a);
            add(face.n2, a - b);
        }
    });
    return SelectNumbers(VertexCount(object), [&](int i) { return balances[i] != 0; });
}

// The vertices on seams and borders, those at one place together.
GroupedNumbers FindOpenPlaces(const Object3D& object) {
    const std::vector<int> open = FindOpenVertices(object);
    Object3D points;
    points.vertices.resize(open.size());
    for (size_t i = 0; i < open.size(); i++) {
        SetPosition(points.vertices[i], Position(object.vertices[open[i]]));
    }
    return GroupItems(FindVertexPlaces(points), static_cast<int>(open.size()),
                      [&](int i) { return open[i]; });
}

// The places where an edge shows, in any shape of the object.
std::vector<int> FindEdges(const Object3D& object, const GroupedNumbers& places) {
    return SelectNumbers(places.GroupCount(), [&](int place) {
        const std::span<const int> here = places[place];
        const auto haveEdge = [&](const auto& vertices) {
            return std::ranges::any_of(here, [&](int vertex) {
                return !IsNear(vertices[vertex].normal, vertices[here.front()].normal, oneNormal);
            });
        };
        return haveEdge(object.vertices) ||
               std::ranges::any_of(object.keys,
                                   [&](const VertexKey& key) { return haveEdge(key.vertices); });
    });
}

// Gives each vertex at the places the normal there that was nearest to its new one; (0, 0, 0):
// none.
void FindFormerNormals(const Object3D& object, const GroupedNumbers& vertices,
                       const std::vector<int>& places, const FormerSurface& former,
                       std::span<Vec3> formerNormals) {
    const size_t placeCount = places.size();
    PackedArray<Vec3> positions(placeCount);
    for (size_t i = 0; i < placeCount; i++) {
        positions[i] = Position(object.vertices[vertices[places[i]].front()]);
    }
    positions.insert(positions.end(), former.positions.begin(), former.positions.end());
    const SharedPlaces shared = FindSharedPlaces(positions, std::vector<int>(positions.size()));
    const GroupedItems<Vec3> normals =
        GroupItems(std::span(shared.placeOf).subspan(placeCount), static_cast<int>(placeCount),
                   [&](int i) { return former.normals[i]; });
    ParallelFor(static_cast<int>(placeCount), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            for (const int vertex : vertices[places[i]]) {
                formerNormals[vertex] = {};
                float bestCosine = turnedOver;
                for (const Vec3& normal : normals[i]) {
                    const float cosine = Vec3Dot(normal, object.vertices[vertex].normal);
                    if (cosine > bestCosine) {
                        bestCosine = cosine;
                        formerNormals[vertex] = normal;
                    }
                }
            }
        }
    });
}

// For each vertex that gets one normal with others at its place the first of them; -1: it doesn't.
std::vector<int> FindJoints(const Object3D& object, const GroupedNumbers& vertices,
                            const std::vector<int>& places, std::span<const Vec3> formerNormals) {
    constexpr size_t maximumHere = 16; // a dense clump must not take long
    std::vector<int> jointOf(object.vertices.size(), -1);
    ParallelFor(static_cast<int>(places.size()), parallelGrain, [&](int begin, int end) {
        std::vector<int> firsts;
        for (int i = begin; i < end; i++) {
            firsts.clear();
            for (const int vertex : vertices[places[i]]) {
                const auto wereOne = [&](int first) {
                    return IsNear(formerNormals[first], formerNormals[vertex], sameNormal) &&
                           IsNear(object.vertices[first].normal, object.vertices[vertex].normal,
                                  turnedOver);
                };
                const auto first = std::ranges::find_if(firsts, wereOne);
                if (first != firsts.end()) {
                    jointOf[vertex] = jointOf[*first] = *first;
                } else if (firsts.size() < maximumHere) {
                    firsts.push_back(vertex);
                }
            }
        }
    });
    return jointOf;
}

// Gives the vertices of each joint the mean of the faces around it, in one shape of the object.
template <typename PositionOf, typename Store>
void JoinNormals(const Object3D& object, const std::vector<int>& faces,
                 const std::vector<int>& jointOf, PositionOf positionOf, Store store) {
    std::vector<Vec3> sums(object.vertices.size());
    for (const int i : faces) {
        const ObjectFace& face = object.faces[i];
        const Vec3 normal =
            RobustNormal(positionOf(face.n0), positionOf(face.n1), positionOf(face.n2));
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            if (jointOf[vertex] >= 0) {
                sums[jointOf[vertex]] += normal;
            }
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        if (jointOf[i] >= 0 && Vec3Normalize(sums[jointOf[i]]) > 0) {
            store(i, sums[jointOf[i]]);
        }
    }
}

// The same in all shapes, for vertices where fits(vertex, normal) takes the normal.
template <typename Fits>
void JoinVertices(Object3D& object, std::vector<int> jointOf, Fits fits) {
    const std::vector<int> faces = CollectInOrder<int>(
        FaceCount(object), parallelGrain, [&](int begin, int end, std::vector<int>& found) {
            for (int i = begin; i < end; i++) {
                const ObjectFace& face = object.faces[i];
                if (jointOf[face.n0] >= 0 || jointOf[face.n1] >= 0 || jointOf[face.n2] >= 0) {
                    found.push_back(i);
                }
            }
        });
    if (faces.empty()) {
        return;
    }
    JoinNormals(
        object, faces, jointOf, [&](int vertex) { return Position(object.vertices[vertex]); },
        [&](int vertex, const Vec3& normal) {
            if (fits(vertex, normal)) {
                object.vertices[vertex].normal = normal;
            } else {
                jointOf[vertex] = -1; // nor in the keys
            }
        });
    for (VertexKey& key : object.keys) {
        JoinNormals(
            object, faces, jointOf, [&](int vertex) { return key.vertices[vertex].position; },
            [&](int vertex, const Vec3& normal) { key.vertices[vertex].normal = normal; });
    }
}

} // namespace

FormerSurface RememberSurface(const Object3D& object) {
    FormerSurface surface = {PackPositions(object), PackedArray<Vec3>(object.vertices.size()),
                             FaceCount(object)};
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            surface.normals[i] = object.vertices[i].normal;
        }
    });
    return surface;
}

void KeepSeamsSmooth(Object3D& object, const FormerSurface& former) {
    assert(IsSoundMesh(object));
    if (former.faceCount == 0 || object.faces.empty()) {
        return;
    }
    const bool hasSameCounts =
        former.positions.size() == object.vertices.size() && former.faceCount == FaceCount(object);
    if (hasSameCounts && (!HasNewNormals(object, former) || WasFaceted(object, former))) {
        return;
    }
    const GroupedNumbers places = FindOpenPlaces(object);
    const std::vector<int> edges = FindEdges(object, places);
    if (edges.empty()) {
        return;
    }

    // Vertices that were at one place before, and are now, have only moved. Others are new ones, or
    // have new numbers.
    const float distance = WeldDistance(object);
    std::vector<int> newEdges;
    std::vector<char> isNew(object.vertices.size());
    for (const int place : edges) {
        const std::span<const int> here = places[place];
        const auto wasElsewhere = [&](int vertex) {
            return Vec3Length(former.positions[vertex] - former.positions[here.front()]) > distance;
        };
        if (!hasSameCounts || std::ranges::any_of(here, wasElsewhere)) {
            newEdges.push_back(place);
            for (const int vertex : here) {
                isNew[vertex] = 1;
            }
        }
    }
    PackedArray<Vec3> formerNormals = former.normals;
    formerNormals.resize(object.vertices.size());
    if (!newEdges.empty()) {
        FindFormerNormals(object, places, newEdges, former, formerNormals);
    }
    // New faces that stand on an old surface make an edge with it.
    const auto fits = [&](int vertex, const Vec3& normal) {
        return isNew[vertex] == 0 || IsNear(normal, formerNormals[vertex], sameWay);
    };
    JoinVertices(object, FindJoints(object, places, edges, formerNormals), fits);
}

void ComputeNormalsKeepingSeams(Object3D& object) {
    const FormerSurface former = RememberSurface(object);
    ComputeVertexNormals(object);
    KeepSeamsSmooth(object, former);
}
