#include "engine/mesh/normals.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/shared_places.h"
#include "engine/mesh/spatial_sort.h"
#include "engine/mesh/vertex_places.h"

namespace {

// ---- Normals of single faces

// Twice the area long.
Vec3 AreaNormal(const Vec3& p0, const Vec3& p1, const Vec3& p2) {
    return Cross(p2 - p0, p1 - p0);
}

Vec3 PlainNormal(const Vec3& p0, const Vec3& p1, const Vec3& p2) {
    Vec3 normal = AreaNormal(p0, p1, p2);
    Vec3Normalize(normal);
    return normal;
}

// The normal once for each corner, as long as the angle there.
std::array<Vec3, 3> WeighByAngles(const Vec3& p0, const Vec3& p1, const Vec3& p2) {
    const Vec3 normal = RobustNormal(p0, p1, p2);
    const float area = Vec3Length(AreaNormal(p0, p1, p2));
    const auto weighed = [&](const Vec3& toNext, const Vec3& toLast) {
        return normal * std::atan2(area, Vec3Dot(toNext, toLast));
    };
    return {weighed(p1 - p0, p2 - p0), weighed(p2 - p1, p0 - p1), weighed(p0 - p2, p1 - p2)};
}

// ---- Sums at vertices

struct NormalSum {
    Vec3 normal;
    int faceCount = 0;
};

using NormalFunction = Vec3(const Vec3&, const Vec3&, const Vec3&);

// Sums the faces' normals over these positions. targetsOf(i) tells which sums face i adds to; -1:
// to none. Each sum adds up in the order of the faces, however many threads share the work. Faces
// that take part get their normal too when `store` is set.
template <NormalFunction normalOf, typename TargetsOf>
PackedArray<NormalSum> SumFaceNormals(std::vector<ObjectFace>& faces,
                                      std::span<const Vec3> positions, int sumCount, bool store,
                                      TargetsOf targetsOf) {
    // Blocks of faces, so that what is kept of them stays in the cache.
    const int faceCount = static_cast<int>(faces.size());
    const int workers =
        faceCount <= parallelGrain ? 1 : std::bit_floor(std::min(WorkerCount(), 64) + 0u);
    const int blockSize = workers * parallelGrain;
    PackedArray<FaceVertices> targets(std::min(faceCount, blockSize));
    PackedArray<Vec3> normals(targets.size());
    // Each thread has sums of its own: every so many runs of them. The faces of a group are mostly
    // neighbours and add to those of few threads, which have a bit each.
    constexpr int runBits = 10, groupSize = 64;
    const auto threadOf = [&](int target) { return target >> runBits & (workers - 1); };
    PackedArray<uint64_t> threadsOfGroup(targets.size() / groupSize + 1);
    PackedArray<NormalSum> sums(sumCount);
    ParallelFor(sumCount, parallelGrain, [&](int begin, int end) {
        std::fill(sums.begin() + begin, sums.begin() + end, NormalSum());
    });
    for (int blockBegin = 0; blockBegin < faceCount; blockBegin += blockSize) {
        const int blockFaces = std::min(blockSize, faceCount - blockBegin);
        ParallelFor(blockFaces, parallelGrain, [&](int begin, int end) {
            uint64_t threads = 0;
            for (int i = begin; i < end; i++) {
                ObjectFace& face = faces[blockBegin + i];
                targets[i] = targetsOf(blockBegin + i);
                if (targets[i][0] >= 0) {
                    normals[i] =
                        normalOf(positions[face.n0], positions[face.n1], positions[face.n2]);
                    if (store) {
                        face.normal = normals[i];
                    }
                    for (const int target : targets[i]) {
                        threads |= uint64_t{1} << threadOf(target);
                    }
                }
                if ((i + 1) % groupSize == 0 || i + 1 == end) {
                    threadsOfGroup[i / groupSize] = std::exchange(threads, 0);
                }
            }
        });
        ParallelFor(workers, 1, [&](int thread, int) {
            const auto add = [&](int target, const Vec3& normal) {
                if (target >= 0 && threadOf(target) == thread) {
                    sums[target].normal += normal;
                    sums[target].faceCount++;
                }
            };
            for (int group = 0; group * groupSize < blockFaces; group++) {
                if ((threadsOfGroup[group] >> thread & 1) == 0) {
                    continue;
                }
                const int end = std::min((group + 1) * groupSize, blockFaces);
                for (int i = group * groupSize; i < end; i++) {
                    const auto [a, b, c] = targets[i];
                    add(a, normals[i]);
                    if (b != a) {
                        add(b, normals[i]);
                    }
                    if (c != a && c != b) {
                        add(c, normals[i]);
                    }
                }
            }
        });
    }
    return sums;
}

// Which faces count for which vertices: those of the same scope. -1: takes no part.
struct NormalScopes {
    std::vector<int> ofFace, ofVertex;
};

NormalScopes OneScope(const Object3D& object) {
    return {std::vector<int>(object.faces.size()), std::vector<int>(object.vertices.size())};
}

// Places that lie a little apart take each other's faces too: their sums are made anew.
void SumNearPlaces(const std::vector<ObjectFace>& faces, std::span<const Vec3> positions,
                   std::span<const FaceVertices> targets, const GroupedNumbers& near,
                   std::span<NormalSum> sums) {
    for (int place = 0; place < near.GroupCount(); place++) {
        if (!near[place].empty()) {
            sums[place] = {};
        }
    }
    std::vector<int> lastFace(sums.size(), -1);
    for (int i = 0; i < static_cast<int>(faces.size()); i++) {
        const auto add = [&](int target) {
            if (lastFace[target] != i) {
                lastFace[target] = i;
                sums[target].normal += PlainNormal(positions[faces[i].n0], positions[faces[i].n1],
                                                   positions[faces[i].n2]);
                sums[target].faceCount++;
            }
        };
        for (const int target : targets[i]) {
            if (target >= 0 && !near[target].empty()) {
                add(target);
                std::for_each(near[target].begin(), near[target].end(), add);
            }
        }
    }
}

PackedArray<NormalSum> SumPlainNormals(Object3D& object, std::span<const Vec3> positions) {
    return SumFaceNormals<RobustNormal>(object.faces, positions, VertexCount(object), false,
                                        [&](int i) {
                                            const ObjectFace& face = object.faces[i];
                                            return FaceVertices{face.n0, face.n1, face.n2};
                                        });
}

// For every vertex in a scope, the sum over the faces that touch its place.
PackedArray<NormalSum> SumSharedNormals(Object3D& object, PackedArray<Vec3> positions,
                                        const NormalScopes& scopes, bool store) {
    // A vertex may stand at the corner of a face of another scope, which then counts for others at
    // that place: a point of its own stands for that corner.
    PackedArray<FaceVertices> targets = PackFaceVertices(object);
    std::vector<int> scopeOf = scopes.ofVertex;
    const std::vector<int> acrossScopes = SelectNumbers(FaceCount(object), [&](int i) {
        return std::any_of(targets[i].begin(), targets[i].end(),
                           [&](int vertex) { return scopeOf[vertex] != scopes.ofFace[i]; });
    });
    for (const int i : acrossScopes) {
        for (int& target : targets[i]) {
            if (scopes.ofFace[i] < 0) {
                target = -1;
            } else if (scopeOf[target] != scopes.ofFace[i]) {
                const Vec3 position = positions[target];
                target = static_cast<int>(positions.size());
                positions.push_back(position);
                scopeOf.push_back(scopes.ofFace[i]);
            }
        }
    }

    const SharedPlaces places = FindSharedPlaces(positions, scopeOf);
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            for (int& target : targets[i]) {
                target = target < 0 ? -1 : places.placeOf[target];
            }
        }
    });
    PackedArray<NormalSum> sums =
        SumFaceNormals<PlainNormal>(object.faces, positions, static_cast<int>(positions.size()),
                                    store, [&](int face) { return targets[face]; });
    if (!places.near.items.empty()) {
        SumNearPlaces(object.faces, positions, targets, places.near, sums);
    }
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (places.placeOf[i] >= 0 && places.placeOf[i] != i) {
                sums[i] = sums[places.placeOf[i]];
            }
        }
    });
    return sums;
}

void StoreVertexNormal(ObjectVertex& vertex, const NormalSum& sum) {
    vertex.normal = sum.normal;
    Vec3Normalize(vertex.normal);
}

void ComputeKeyNormals(Object3D& object, bool smooth) {
    assert(HasWholeKeys(object) && AllCornersExist(object));
    PackedArray<Vec3> positions(object.vertices.size());
    for (VertexKey& key : object.keys) {
        for (size_t i = 0; i < positions.size(); i++) {
            positions[i] = key.vertices[i].position;
        }
        const PackedArray<NormalSum> sums =
            smooth ? SumSharedNormals(object, positions, OneScope(object), false)
                   : SumPlainNormals(object, positions);
        for (size_t i = 0; i < positions.size(); i++) {
            key.vertices[i].normal = sums[i].normal;
            Vec3Normalize(key.vertices[i].normal);
        }
    }
}

void TakeShapeOfLastKey(Object3D& object) {
    if (!object.keys.empty()) {
        for (size_t i = 0; i < object.vertices.size(); i++) {
            SetPosition(object.vertices[i], object.keys.back().vertices[i].position);
        }
    }
}

// The tags of the faces in the order in which they first appear.
std::vector<int> ListFaceTags(const Object3D& object) {
    std::vector<int> tags;
    std::unordered_set<int> seen;
    for (size_t i = 0; i < object.faces.size(); i++) {
        const int tag = object.faces[i].tag;
        if ((i == 0 || tag != object.faces[i - 1].tag) && seen.insert(tag).second) {
            tags.push_back(tag);
        }
    }
    return tags;
}

// The normals of the present shape, each vertex on its own. Vertices outside all scopes keep
// theirs; null: all faces count for all vertices.
template <NormalFunction normalOf>
void ComputePlainNormals(Object3D& object, const NormalScopes* scopes = nullptr) {
    assert(IsSoundMesh(object));
    const int spareSum = VertexCount(object); // for corners at vertices of other scopes
    const auto targetsOf = [&](int i) {
        const ObjectFace& face = object.faces[i];
        FaceVertices targets = {face.n0, face.n1, face.n2};
        if (scopes != nullptr) {
            const int scope = scopes->ofFace[i];
            for (int& target : targets) {
                target = scope < 0 ? -1 : scopes->ofVertex[target] == scope ? target : spareSum;
            }
        }
        return targets;
    };
    const PackedArray<NormalSum> sums = SumFaceNormals<normalOf>(
        object.faces, PackPositions(object), VertexCount(object) + 1, true, targetsOf);
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ObjectVertex& vertex = object.vertices[i];
            if (scopes != nullptr) {
                vertex.tag = scopes->ofVertex[i] < 0 ? -1 : 0;
            }
            if (scopes == nullptr || vertex.tag == 0) {
                StoreVertexNormal(vertex, sums[i]);
            }
        }
    });
}

// The normals of the present shape, shared at each place. Vertices outside all scopes keep theirs.
void ComputeSharedNormals(Object3D& object, const NormalScopes& scopes) {
    assert(IsSoundMesh(object) && scopes.ofFace.size() == object.faces.size() &&
           scopes.ofVertex.size() == object.vertices.size());
    const PackedArray<NormalSum> sums =
        SumSharedNormals(object, PackPositions(object), scopes, true);
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ObjectVertex& vertex = object.vertices[i];
            vertex.tag = scopes.ofVertex[i] < 0 ? -1 : sums[i].faceCount;
            if (scopes.ofVertex[i] >= 0) {
                StoreVertexNormal(vertex, sums[i]);
            }
        }
    });
}

// One scope for each of the tags. Vertices of several tags belong to the last one.
NormalScopes ScopesOfTags(const Object3D& object, std::span<const int> tags) {
    std::unordered_map<int, int> numberOfTag;
    for (const int tag : tags) {
        numberOfTag.emplace(tag, static_cast<int>(numberOfTag.size()));
    }
    NormalScopes scopes = {std::vector<int>(object.faces.size(), -1),
                           std::vector<int>(object.vertices.size(), -1)};
    for (size_t i = 0; i < object.faces.size(); i++) {
        const ObjectFace& face = object.faces[i];
        if (i > 0 && face.tag == object.faces[i - 1].tag) {
            scopes.ofFace[i] = scopes.ofFace[i - 1];
        } else if (const auto number = numberOfTag.find(face.tag); number != numberOfTag.end()) {
            scopes.ofFace[i] = number->second;
        }
        for (int corner = 0; corner < 3; corner++) {
            int& scope = scopes.ofVertex[Corner(face, corner)];
            scope = std::max(scope, scopes.ofFace[i]);
        }
    }
    return scopes;
}

// Calls compute(scopes) for the tags of the faces. The tag -1 stands for all faces, so what comes
// before it has no effect.
template <typename Compute>
void ComputeTagByTag(const Object3D& object, Compute compute) {
    const std::vector<int> tags = ListFaceTags(object);
    const auto all = std::find(tags.begin(), tags.end(), -1);
    if (all == tags.end()) {
        compute(ScopesOfTags(object, tags));
    } else {
        compute(OneScope(object));
        compute(ScopesOfTags(object, {all + 1, tags.end()}));
    }
}

} // namespace

void ComputeVertexNormals(Object3D& object, int tag) {
    if (object.faces.empty()) {
        return;
    }
    ComputeKeyNormals(object, tag == -2);
    if (tag == -1) {
        ComputePlainNormals<RobustNormal>(object);
    } else {
        const NormalScopes scopes = ScopesOfTags(object, {&tag, 1});
        ComputePlainNormals<RobustNormal>(object, &scopes);
    }
}

void ComputeSmoothVertexNormals(Object3D& object) {
    ComputeKeyNormals(object, true);
    ComputeSmoothVertexNormalsNoKeys(object);
}

void ComputeKeyNormalsAndTagList(Object3D& object) {
    object.sortWindow = SortVerticesAlongLongestAxis(object);
    TakeShapeOfLastKey(object);
    ComputeSmoothNormalsByTag(object);
}

void ComputeSmoothNormalsByTag(Object3D& object) {
    ComputeKeyNormals(object, true);
    ComputeTagByTag(object,
                    [&](const NormalScopes& scopes) { ComputeSharedNormals(object, scopes); });
}

void ComputeKeyNormalsAndTagListPlain(Object3D& object) {
    ComputeKeyNormals(object, false);
    TakeShapeOfLastKey(object);
    ComputeTagByTag(object, [&](const NormalScopes& scopes) {
        ComputePlainNormals<RobustNormal>(object, &scopes);
    });
}

void ComputeTagSmoothVertexNormals(Object3D& object, int tag) {
    if (tag == -1) {
        ComputeSmoothVertexNormalsNoKeys(object);
    } else {
        ComputeSharedNormals(object, ScopesOfTags(object, {&tag, 1}));
    }
}

void ComputeVertexNormalsNoKeys(Object3D& object) {
    ComputePlainNormals<RobustNormal>(object);
}

void ComputeSmoothVertexNormalsNoKeys(Object3D& object) {
    ComputeSharedNormals(object, OneScope(object));
}

void ComputeAreaWeightedNormals(Object3D& object) {
    ComputePlainNormals<AreaNormal>(object);
}

void ComputeAngleWeightedNormals(Object3D& object) {
    assert(IsSoundMesh(object));
    constexpr float opposed = 1e-3f;
    const std::vector<int> placeOf = FindVertexPlaces(object);
    PackedArray<std::array<Vec3, 3>> parts(object.faces.size()); // of each face, by its corners
    const auto compute = [&](auto positionOf, auto normalOf) {
        ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const ObjectFace& face = object.faces[i];
                parts[i] =
                    WeighByAngles(positionOf(face.n0), positionOf(face.n1), positionOf(face.n2));
            }
        });
        std::vector<Vec3> sums(object.vertices.size()), firsts = sums;
        for (int i = 0; i < FaceCount(object); i++) {
            for (int corner = 0; corner < 3; corner++) {
                const int place = placeOf[Corner(object.faces[i], corner)];
                sums[place] += parts[i][corner];
                firsts[place] = firsts[place] == Vec3() ? parts[i][corner] : firsts[place];
            }
        }
        for (int i = 0; i < VertexCount(object); i++) {
            const Vec3 &sum = sums[placeOf[i]], &first = firsts[placeOf[i]];
            normalOf(i) = Vec3Length(sum) > opposed * Vec3Length(first) ? sum : first;
            Vec3Normalize(normalOf(i));
        }
    };
    compute([&](int i) { return Position(object.vertices[i]); },
            [&](int i) -> Vec3& { return object.vertices[i].normal; });
    for (VertexKey& key : object.keys) {
        compute([&](int i) { return key.vertices[i].position; },
                [&](int i) -> Vec3& { return key.vertices[i].normal; });
    }
}

Vec3 RobustNormal(const Vec3& p0, const Vec3& p1, const Vec3& p2) {
    const std::array<Vec3, 3> edges = {p1 - p0, p2 - p1, p0 - p2};
    const double shortest =
        double{TINY_EPSILON} * TINY_EPSILON * std::min(1.0f, Vec3LengthSquared(p0));
    const double narrowest = (1 - double{TINY_EPSILON}) * (1 - double{TINY_EPSILON});
    for (int corner = 0; corner < 3; corner++) {
        const Vec3& next = edges[corner];
        const Vec3& previous = edges[(corner + 2) % 3];
        const double a = Vec3LengthSquared(next);
        const double b = Vec3LengthSquared(previous);
        const double dot = Vec3Dot(next, previous);
        if (a > shortest && b > shortest && dot * dot < narrowest * a * b) {
            Vec3 normal = Cross(next, previous);
            Vec3Normalize(normal);
            return normal;
        }
    }
    return {};
}

void ComputeFaceNormal(ObjectFace& face, const Object3D& object) {
    const auto [p0, p1, p2] = FaceCorners(object, face);
    face.normal = PlainNormal(p0, p1, p2);
}

void ComputeFaceCalcNormal(ObjectFace& face, const Object3D& object) {
    face.calcNormal =
        PlainNormal(object.vertices[face.n0].calcPosition, object.vertices[face.n1].calcPosition,
                    object.vertices[face.n2].calcPosition);
}
