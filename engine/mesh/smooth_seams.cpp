#include "engine/mesh/smooth_seams.h"

#include <algorithm>
#include <atomic>
#include <bit>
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
constexpr float steep = 0.4f;         // faces that stand on a surface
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

// A vertex around which the faces don't close. No others lie on a seam.
struct OpenVertex {
    int vertex = 0;
    int faceCount = 0;
    Vec3 formerNormal; // (0, 0, 0): none
};

std::vector<OpenVertex> FindOpenVertices(const Object3D& object) {
    // For each vertex a number of its faces and, above it, a balance: in a closed ring each
    // neighbour ends one face and begins the next one, so what it adds, it takes away. Too many
    // faces make a vertex look open, which only costs time.
    constexpr int countBits = 8;
    std::vector<uint32_t> rings(object.vertices.size());
    struct RingPart {
        int vertex = 0;
        uint32_t ring = 0;
    };
    const auto store = [&](const RingPart& part) {
        if (part.ring >> countBits != 0) {
            std::atomic_ref(rings[part.vertex]).fetch_add(part.ring, std::memory_order_relaxed);
        }
    };
    const auto scrambled = [](int vertex) {
        const uint32_t x = static_cast<uint32_t>(vertex) * 0x9e3779b9u;
        return x ^ x >> 15;
    };
    const unsigned slots = std::bit_ceil(std::min(object.vertices.size(), size_t{parallelGrain}));
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        // Faces that follow each other are mostly neighbours: their rings close here, and only few
        // are stored where other threads store theirs. That takes half of the time.
        std::vector<RingPart> latest(slots);
        const auto add = [&](int vertex, uint32_t balance) {
            RingPart& part = latest[vertex & (slots - 1)];
            if (part.vertex != vertex) {
                store(part);
                part = {vertex};
            }
            part.ring += (balance << countBits) + 1;
        };
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            const uint32_t a = scrambled(face.n0), b = scrambled(face.n1), c = scrambled(face.n2);
            add(face.n0, b - c);
            add(face.n1, c - a);
            add(face.n2, a - b);
        }
        std::ranges::for_each(latest, store);
    });
    return CollectInOrder<OpenVertex>(
        VertexCount(object), parallelGrain, [&](int begin, int end, auto& found) {
            for (int i = begin; i < end; i++) {
                if (rings[i] >> countBits != 0) {
                    found.push_back({i, static_cast<int>(rings[i] % (1u << countBits))});
                }
            }
        });
}

// Those at one place together.
using OpenPlaces = GroupedItems<OpenVertex>;

std::span<OpenVertex> VerticesAt(OpenPlaces& places, int place) {
    return {places.items.data() + places.first[place], places[place].size()};
}

// The places where an edge shows, in any shape of the object.
std::vector<int> FindEdges(const Object3D& object, const OpenPlaces& places) {
    return SelectNumbers(places.GroupCount(), [&](int place) {
        const std::span<const OpenVertex> here = places[place];
        const auto haveEdge = [&](const auto& vertices) {
            return std::ranges::any_of(here, [&](const OpenVertex& open) {
                return !IsNear(vertices[open.vertex].normal, vertices[here.front().vertex].normal,
                               oneNormal);
            });
        };
        return haveEdge(object.vertices) ||
               std::ranges::any_of(object.keys,
                                   [&](const VertexKey& key) { return haveEdge(key.vertices); });
    });
}

// Gives each vertex at these places the normal there that was nearest to its new one.
void FindFormerNormals(const Object3D& object, const FormerSurface& former,
                       const std::vector<int>& placeNumbers, OpenPlaces& places) {
    const size_t placeCount = placeNumbers.size();
    PackedArray<Vec3> positions(placeCount);
    for (size_t i = 0; i < placeCount; i++) {
        positions[i] = Position(object.vertices[places[placeNumbers[i]].front().vertex]);
    }
    positions.insert(positions.end(), former.positions.begin(), former.positions.end());
    const SharedPlaces shared = FindSharedPlaces(positions, std::vector<int>(positions.size()));
    const GroupedItems<Vec3> normals =
        GroupItems(std::span(shared.placeOf).subspan(placeCount), static_cast<int>(placeCount),
                   [&](int i) { return former.normals[i]; });
    ParallelFor(static_cast<int>(placeCount), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            for (OpenVertex& open : VerticesAt(places, placeNumbers[i])) {
                open.formerNormal = {};
                float bestCosine = turnedOver;
                for (const Vec3& normal : normals[i]) {
                    const float cosine = Vec3Dot(normal, object.vertices[open.vertex].normal);
                    if (cosine > bestCosine) {
                        bestCosine = cosine;
                        open.formerNormal = normal;
                    }
                }
            }
        }
    });
}

// The mean of the faces around these vertices, in one shape of the object; (0, 0, 0): none.
template <typename Vertex>
Vec3 MeanNormal(const std::vector<Vertex>& vertices, std::span<const OpenVertex> joint) {
    Vec3 mean;
    for (const OpenVertex& open : joint) {
        mean += vertices[open.vertex].normal * static_cast<float>(open.faceCount);
    }
    Vec3Normalize(mean);
    return mean;
}

template <typename Vertex>
void GiveNormal(std::vector<Vertex>& vertices, std::span<const OpenVertex> joint,
                const Vec3& normal) {
    for (const OpenVertex& open : joint) {
        if (normal != Vec3()) {
            vertices[open.vertex].normal = normal;
        }
    }
}

// Gives vertices at one place one normal, in all shapes.
void JoinNormals(Object3D& object, std::span<OpenVertex> joint, bool isNew) {
    if (isNew) {
        // Where the old surface is still whole, steep faces stand on it and make an edge with it.
        const auto liesFlat = [&](const OpenVertex& open) {
            return IsNear(object.vertices[open.vertex].normal, open.formerNormal, steep);
        };
        const auto others = std::partition(joint.begin(), joint.end(), liesFlat);
        const std::span<OpenVertex> old = {joint.begin(), others};
        if (!old.empty() &&
            IsNear(MeanNormal(object.vertices, old), old.front().formerNormal, sameNormal)) {
            joint = old;
        }
    }
    const Vec3 mean = MeanNormal(object.vertices, joint);
    if (isNew) {
        const auto fits = [&](const OpenVertex& open) {
            return IsNear(mean, open.formerNormal, sameWay);
        };
        joint = {joint.begin(), std::partition(joint.begin(), joint.end(), fits)};
    }
    GiveNormal(object.vertices, joint, mean);
    for (VertexKey& key : object.keys) {
        GiveNormal(key.vertices, joint, MeanNormal(key.vertices, joint));
    }
}

// The same for those of the vertices at one place that had one normal.
void JoinFormerNormals(Object3D& object, std::span<OpenVertex> here, bool isNew) {
    constexpr int maximumNormals = 16; // a dense clump must not take long
    for (int i = 0; i < maximumNormals && here.size() > 1; i++) {
        const OpenVertex first = here.front();
        const auto wereOne = [&](const OpenVertex& open) {
            return IsNear(first.formerNormal, open.formerNormal, sameNormal) &&
                   IsNear(object.vertices[first.vertex].normal, object.vertices[open.vertex].normal,
                          turnedOver);
        };
        const auto others = std::partition(here.begin() + 1, here.end(), wereOne);
        if (others - here.begin() > 1) {
            JoinNormals(object, {here.begin(), others}, isNew);
        }
        here = {others, here.end()};
    }
}

} // namespace

FormerSurface RememberSurface(const Object3D& object) {
    const size_t count = object.vertices.size();
    FormerSurface surface = {PackedArray<Vec3>(count), PackedArray<Vec3>(count), FaceCount(object)};
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            surface.positions[i] = Position(object.vertices[i]);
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
    const std::vector<OpenVertex> open = FindOpenVertices(object);
    Object3D points;
    points.vertices.resize(open.size());
    for (size_t i = 0; i < open.size(); i++) {
        SetPosition(points.vertices[i], Position(object.vertices[open[i].vertex]));
    }
    OpenPlaces places =
        GroupItems(FindVertexPlaces(points), VertexCount(points), [&](int i) { return open[i]; });
    const std::vector<int> edges = FindEdges(object, places);

    // Vertices that were at one place before, and are now, have only moved. Others are new ones, or
    // have new numbers.
    const float distance = WeldDistance(points);
    std::vector<int> newEdges;
    std::vector<char> isNew(places.GroupCount());
    for (const int place : edges) {
        const std::span<OpenVertex> here = VerticesAt(places, place);
        const auto wasElsewhere = [&](const OpenVertex& vertex) {
            return Vec3Length(former.positions[vertex.vertex] -
                              former.positions[here.front().vertex]) > distance;
        };
        if (!hasSameCounts || std::ranges::any_of(here, wasElsewhere)) {
            newEdges.push_back(place);
            isNew[place] = 1;
            continue;
        }
        for (OpenVertex& vertex : here) {
            vertex.formerNormal = former.normals[vertex.vertex];
        }
    }
    if (!newEdges.empty()) {
        FindFormerNormals(object, former, newEdges, places);
    }
    for (const int place : edges) {
        JoinFormerNormals(object, VerticesAt(places, place), isNew[place] != 0);
    }
}

void ComputeNormalsKeepingSeams(Object3D& object) {
    const FormerSurface former = RememberSurface(object);
    ComputeVertexNormals(object);
    KeepSeamsSmooth(object, former);
}
