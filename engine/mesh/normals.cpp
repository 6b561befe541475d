#include "engine/mesh/normals.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/shared_places.h"
#include "engine/mesh/spatial_sort.h"
#include "platform/jobs/jobs.h"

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

// Normal by two edges that leave one corner; false: they are too short or too close to tell.
bool CornerNormal(const Vec3& first, const Vec3& second, Vec3& normal) {
    const float firstLength = Vec3Length(first);
    const float secondLength = Vec3Length(second);
    if (!(firstLength > TINY_EPSILON && secondLength > TINY_EPSILON)) {
        return false;
    }
    const Vec3 a = first * (1 / firstLength);
    const Vec3 b = second * (1 / secondLength);
    if (!(std::fabs(Vec3Dot(a, b)) < 1 - TINY_EPSILON)) {
        return false;
    }
    normal = Cross(b, a);
    Vec3Normalize(normal);
    return true;
}

// By the first corner that gives one, so that narrow faces have a sure normal or none.
Vec3 RobustNormal(const Vec3& p0, const Vec3& p1, const Vec3& p2) {
    Vec3 normal;
    if (CornerNormal(p1 - p0, p2 - p0, normal) || CornerNormal(p2 - p1, p0 - p1, normal) ||
        CornerNormal(p0 - p2, p1 - p2, normal)) {
        return normal;
    }
    return {};
}

// ---- Sums at vertices

struct NormalSum {
    Vec3 normal;
    int faceCount = 0;
};

// The faces that take part: which sums each adds its normal to, and the normal. -1: to none.
struct FaceNormals {
    std::vector<FaceVertices> targets;
    std::vector<Vec3> normals;
};

using NormalFunction = Vec3(const Vec3&, const Vec3&, const Vec3&);

// The normals of the faces over these positions; a tag other than -1 leaves the other faces out.
template <NormalFunction normalOf>
FaceNormals CollectFaceNormals(const Object3D& object, const std::vector<Vec3>& positions,
                               int tag = -1) {
    FaceNormals result;
    result.targets.resize(object.faces.size());
    result.normals.resize(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            if (tag != -1 && face.tag != tag) {
                result.targets[i] = {-1, -1, -1};
                continue;
            }
            result.targets[i] = {face.n0, face.n1, face.n2};
            result.normals[i] =
                normalOf(positions[face.n0], positions[face.n1], positions[face.n2]);
        }
    });
    return result;
}

// Every sum adds up in the order of the faces, however many threads share the work: each looks
// through all faces for those that touch its own sums.
std::vector<NormalSum> SumFaceNormals(const FaceNormals& faces, int sumCount) {
    std::vector<NormalSum> sums(sumCount);
    const size_t faceCount = faces.targets.size();
    const int ranges = faceCount < parallelGrain ? 1 : WorkerCount();
    ParallelFor(ranges, 1, [&](int range, int) {
        const auto begin = static_cast<uint32_t>(int64_t{sumCount} * range / ranges);
        const auto end = static_cast<uint32_t>(int64_t{sumCount} * (range + 1) / ranges);
        for (size_t i = 0; i < faceCount; i++) {
            const auto [a, b, c] = faces.targets[i];
            const auto add = [&](int target) {
                if (static_cast<uint32_t>(target) - begin < end - begin) {
                    sums[target].normal += faces.normals[i];
                    sums[target].faceCount++;
                }
            };
            add(a);
            if (b != a) {
                add(b);
            }
            if (c != a && c != b) {
                add(c);
            }
        }
    });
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
void SumNearPlaces(const FaceNormals& faces, const std::vector<std::pair<int, int>>& near,
                   std::vector<NormalSum>& sums) {
    constexpr int noPartners = -1;
    std::vector<int> firstPair(sums.size(), noPartners);
    for (size_t i = near.size(); i-- > 0;) {
        firstPair[near[i].first] = static_cast<int>(i);
        sums[near[i].first] = {};
    }
    std::vector<int> lastFace(sums.size(), -1);
    for (int i = 0; i < static_cast<int>(faces.targets.size()); i++) {
        const auto add = [&](int target) {
            if (lastFace[target] != i) {
                lastFace[target] = i;
                sums[target].normal += faces.normals[i];
                sums[target].faceCount++;
            }
        };
        for (const int target : faces.targets[i]) {
            if (target < 0 || firstPair[target] == noPartners) {
                continue;
            }
            add(target);
            for (size_t pair = firstPair[target]; pair < near.size() && near[pair].first == target;
                 pair++) {
                add(near[pair].second);
            }
        }
    }
}

// The sums of all vertices over the faces that touch their places.
std::vector<NormalSum> SumSharedNormals(std::vector<Vec3> positions, FaceNormals faces,
                                        const NormalScopes& scopes) {
    // A vertex may stand at the corner of a face of another scope, which then counts for others at
    // that place: a point of its own stands for that corner.
    const size_t vertexCount = positions.size();
    std::vector<int> scopeOf = scopes.ofVertex;
    for (size_t i = 0; i < faces.targets.size(); i++) {
        for (int& target : faces.targets[i]) {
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
    for (FaceVertices& targets : faces.targets) {
        for (int& target : targets) {
            target = target < 0 ? -1 : places.placeOf[target];
        }
    }
    std::vector<NormalSum> sums = SumFaceNormals(faces, static_cast<int>(positions.size()));
    if (!places.near.empty()) {
        SumNearPlaces(faces, places.near, sums);
    }

    std::vector<NormalSum> result(vertexCount);
    for (size_t i = 0; i < vertexCount; i++) {
        if (places.placeOf[i] >= 0) {
            result[i] = sums[places.placeOf[i]];
        }
    }
    return result;
}

// ---- From and to the object

std::vector<NormalSum> SumPlainNormals(const Object3D& object, const std::vector<Vec3>& positions) {
    return SumFaceNormals(CollectFaceNormals<RobustNormal>(object, positions), VertexCount(object));
}

std::vector<NormalSum> SumSmoothNormals(const Object3D& object,
                                        const std::vector<Vec3>& positions) {
    return SumSharedNormals(positions, CollectFaceNormals<PlainNormal>(object, positions),
                            OneScope(object));
}

// Stores the normals of the faces that take part.
void StoreFaceNormals(Object3D& object, const FaceNormals& faces) {
    for (size_t i = 0; i < object.faces.size(); i++) {
        if (faces.targets[i][0] >= 0) {
            object.faces[i].normal = faces.normals[i];
        }
    }
}

void StoreVertexNormal(ObjectVertex& vertex, const NormalSum& sum) {
    vertex.normal = sum.normal;
    Vec3Normalize(vertex.normal);
}

void ComputeKeyNormals(Object3D& object, bool smooth) {
    std::vector<Vec3> positions(object.vertices.size());
    for (VertexKey& key : object.keys) {
        for (size_t i = 0; i < positions.size(); i++) {
            positions[i] = key.vertices[i].position;
        }
        const std::vector<NormalSum> sums =
            smooth ? SumSmoothNormals(object, positions) : SumPlainNormals(object, positions);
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

// The normals of the present shape, each vertex on its own. A tag other than -1 restricts the work.
template <NormalFunction normalOf>
void ComputePlainNormals(Object3D& object, int tag = -1) {
    const FaceNormals faces = CollectFaceNormals<normalOf>(object, PackPositions(object), tag);
    StoreFaceNormals(object, faces);
    const std::vector<NormalSum> sums = SumFaceNormals(faces, VertexCount(object));
    for (size_t i = 0; i < object.vertices.size(); i++) {
        ObjectVertex& vertex = object.vertices[i];
        if (tag != -1) {
            vertex.tag = sums[i].faceCount > 0 ? 0 : -1;
        }
        if (tag == -1 || vertex.tag == 0) {
            StoreVertexNormal(vertex, sums[i]);
        }
    }
}

// The normals of the present shape, shared at each place. Vertices outside all scopes keep theirs.
void ComputeSharedNormals(Object3D& object, const NormalScopes& scopes) {
    std::vector<Vec3> positions = PackPositions(object);
    FaceNormals faces = CollectFaceNormals<PlainNormal>(object, positions);
    for (size_t i = 0; i < object.faces.size(); i++) {
        if (scopes.ofFace[i] >= 0) {
            object.faces[i].normal = faces.normals[i];
        }
    }
    const std::vector<NormalSum> sums =
        SumSharedNormals(std::move(positions), std::move(faces), scopes);
    for (size_t i = 0; i < object.vertices.size(); i++) {
        ObjectVertex& vertex = object.vertices[i];
        vertex.tag = scopes.ofVertex[i] < 0 ? -1 : sums[i].faceCount;
        if (scopes.ofVertex[i] >= 0) {
            StoreVertexNormal(vertex, sums[i]);
        }
    }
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

} // namespace

void ComputeVertexNormals(Object3D& object, int tag) {
    if (!object.faces.empty()) {
        ComputeKeyNormals(object, tag == -2);
        ComputePlainNormals<RobustNormal>(object, tag);
    }
}

void ComputeSmoothVertexNormals(Object3D& object) {
    ComputeKeyNormals(object, true);
    TakeShapeOfLastKey(object);
    ComputeSmoothVertexNormalsNoKeys(object);
}

void ComputeKeyNormalsAndTagList(Object3D& object) {
    object.sortWindow = SortVerticesAlongLongestAxis(object);
    ComputeKeyNormals(object, true);
    TakeShapeOfLastKey(object);

    // The tag -1 stands for all faces, so what comes before it has no effect.
    const std::vector<int> tags = ListFaceTags(object);
    const auto all = std::find(tags.begin(), tags.end(), -1);
    if (all == tags.end()) {
        ComputeSharedNormals(object, ScopesOfTags(object, tags));
    } else {
        ComputeSmoothVertexNormalsNoKeys(object);
        ComputeSharedNormals(object, ScopesOfTags(object, {all + 1, tags.end()}));
    }
}

void ComputeKeyNormalsAndTagListPlain(Object3D& object) {
    ComputeKeyNormals(object, true);
    TakeShapeOfLastKey(object);
    for (const int tag : ListFaceTags(object)) {
        ComputeVertexNormals(object, tag);
    }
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

void ComputeFaceNormal(ObjectFace& face, const Object3D& object) {
    const auto [p0, p1, p2] = FaceCorners(object, face);
    face.normal = PlainNormal(p0, p1, p2);
}

void ComputeFaceCalcNormal(ObjectFace& face, const Object3D& object) {
    face.calcNormal =
        PlainNormal(object.vertices[face.n0].calcPosition, object.vertices[face.n1].calcPosition,
                    object.vertices[face.n2].calcPosition);
}
