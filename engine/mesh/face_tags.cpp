#include "engine/mesh/face_tags.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/plane_index.h"
#include "engine/mesh/smooth_seams.h"

namespace {

constexpr float degenerateLengthSquared = 0.01f; // of a normal

// Visits faces depth first: the neighbour across edge 0 with all that lies behind it, then edge 1,
// then edge 2. enters(face, from) tells whether a face joins, and marks it so that it joins only
// once; next(face, edge) gives its neighbour or -1.
template <typename Enters, typename Next>
void Flood(const Object3D& object, int face, int from, Enters enters, Next next) {
    if (face < 0 || face >= FaceCount(object)) {
        return;
    }
    struct Step {
        int face, from;
    };
    std::vector<Step> open = {{face, from}};
    while (!open.empty()) {
        const Step step = open.back();
        open.pop_back();
        if (!enters(step.face, step.from)) {
            continue;
        }
        for (int edge = 2; edge >= 0; edge--) {
            const int neighbour = next(step.face, edge);
            if (neighbour >= 0) {
                open.push_back({neighbour, step.face});
            }
        }
    }
}

// Writes the value into faces that have none and pass the test.
template <typename Value, typename Test, typename Next>
void FloodField(Object3D& object, Value KeptFace::*field, int face, int from, int value, Test test,
                Next next) {
    const auto stored = static_cast<Value>(value);
    assert(stored == value); // the field can hold it
    if (stored == 0) {
        return; // would not show which faces are done
    }
    Flood(
        object, face, from,
        [&](int i, int previous) {
            ObjectFace& entered = object.faces[i];
            if (entered.*field != 0 || !test(entered, object.faces[previous])) {
                return false;
            }
            entered.*field = stored;
            return true;
        },
        next);
}

auto Slots(const Object3D& object) {
    return [&object](int face, int edge) { return object.faces[face].neighbour[edge]; };
}

bool IsDegenerate(const ObjectFace& face) {
    return Vec3LengthSquared(face.normal) < degenerateLengthSquared;
}

// Calls flood(next) over faces that share edges in opposite directions.
template <typename Function>
void WithFoundNeighbours(const Object3D& object, const FoundNeighbours* neighbours,
                         Function flood) {
    FoundNeighbours found;
    if (neighbours == nullptr) {
        found = FindNeighbourFaces(object);
        neighbours = &found;
    }
    assert(neighbours->size() == object.faces.size());
    flood([neighbours](int face, int edge) { return (*neighbours)[face][edge]; });
}

bool HasNormal(const ObjectFace& face) {
    return Vec3Length(face.normal) > 0.5f;
}

// Tests for faces in the plane of a reference face.
auto IsCoplanarTo(const ObjectFace& reference, float tolerance) {
    return [normal = reference.normal, lowest = 1 - tolerance](const ObjectFace& face,
                                                               const ObjectFace&) {
        return Vec3Dot(face.normal, normal) > lowest;
    };
}

auto IsCoplanarOrDegenerate(const ObjectFace& reference, float tolerance) {
    return [isCoplanar = IsCoplanarTo(reference, tolerance)](const ObjectFace& face,
                                                             const ObjectFace& from) {
        return isCoplanar(face, from) || IsDegenerate(face);
    };
}

Vec2 MapOf(const ObjectVertex& vertex) {
    return {vertex.u, vertex.v};
}

// True when the neighbour across the edge carries on the way in which the face is mapped: its far
// corner has the map coordinates that the face would give it.
bool ContinuesMap(const Object3D& object, const ObjectFace& face, int edge,
                  const ObjectFace& neighbour) {
    const int from = Corner(face, edge), to = Corner(face, (edge + 1) % 3);
    int far = neighbour.n0;
    for (int corner = 0; corner < 3; corner++) {
        if (Corner(neighbour, corner) == to && Corner(neighbour, (corner + 1) % 3) == from) {
            far = Corner(neighbour, (corner + 2) % 3);
        }
    }

    // The far corner as p0 + s * (p1 - p0) + t * (p2 - p0).
    const auto [p0, p1, p2] = FaceCorners(object, face);
    const Vec3 a = p1 - p0, b = p2 - p0, offset = Position(object.vertices[far]) - p0;
    const double aa = Vec3Dot(a, a), ab = Vec3Dot(a, b), bb = Vec3Dot(b, b);
    const double determinant = aa * bb - ab * ab;
    if (!(determinant > 0)) {
        return false;
    }
    const double along = Vec3Dot(offset, a), across = Vec3Dot(offset, b);
    const auto s = static_cast<float>((along * bb - across * ab) / determinant);
    const auto t = static_cast<float>((across * aa - along * ab) / determinant);
    const Vec2 m0 = MapOf(object.vertices[face.n0]);
    const Vec2 m1 = MapOf(object.vertices[face.n1]);
    const Vec2 m2 = MapOf(object.vertices[face.n2]);
    const Vec2 expected = m0 + (m1 - m0) * s + (m2 - m0) * t;
    return Vec2Length(expected - MapOf(object.vertices[far])) < COARSE_EPSILON;
}

void ClearFaceTags(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
}

int TagCoplanarRegions(Object3D& object) {
    ClearFaceTags(object);
    const FoundNeighbours neighbours = FindNeighbourFaces(object);
    return TagGroups(
        object, [&](int face, int tag) { FloodTagCoplanar(object, face, face, tag, &neighbours); });
}

// As TagFacesInPlane would for each plane, but quickly.
int TagPlanes(Object3D& object) {
    ClearFaceTags(object);
    const PlaneIndex planes(object, SMALL_EPSILON);
    std::vector<int> withoutNormal;
    for (int i = 0; i < FaceCount(object); i++) {
        if (!HasNormal(object.faces[i])) {
            withoutNormal.push_back(i);
        }
    }
    return TagGroups(object, [&](int seed, int tag) {
        planes.ForEachInPlane(seed, [&](int face) {
            if (object.faces[face].tag == 0) {
                object.faces[face].tag = tag;
            }
        });
        const Vec3 normal = object.faces[seed].normal;
        const float offset = PlaneOffset(object, object.faces[seed]);
        std::erase_if(withoutNormal, [&](int face) {
            ObjectFace& other = object.faces[face];
            const Vec3 position = Position(object.vertices[other.n0]);
            const bool joins = std::fabs(offset - Vec3Dot(normal, position)) < SMALL_EPSILON;
            if (joins && other.tag == 0) {
                other.tag = tag;
            }
            return joins;
        });
    });
}

int TagParts(Object3D& object, void (*buildNeighbours)(Object3D&)) {
    ClearFaceTags(object);
    ComputeNormalsKeepingSeams(object);
    buildNeighbours(object);

    constexpr int leftOut = -666;
    const bool onlyMarked = std::any_of(object.faces.begin(), object.faces.end(),
                                        [](const ObjectFace& face) { return face.mark != 0; });
    if (onlyMarked) {
        for (ObjectFace& face : object.faces) {
            face.tag = face.mark == 0 ? leftOut : 0;
        }
    }
    const int next =
        TagGroups(object, [&](int face, int tag) { TagFacesRecursive(object, face, face, tag); });
    if (onlyMarked) {
        for (ObjectFace& face : object.faces) {
            face.tag = face.mark == 0 ? 0 : face.tag;
        }
    }
    return next;
}

// A copy with the faces grouped by their tags, from 1 to regionCount. Regions share no vertices.
std::unique_ptr<Object3D> SplitRegions(const Object3D& source, int regionCount) {
    assert(IsSoundMesh(source));
    std::vector<int> regionOf(source.faces.size());
    for (size_t i = 0; i < regionOf.size(); i++) {
        regionOf[i] = source.faces[i].tag - 1;
    }
    const GroupedNumbers regions = GroupNumbers(regionOf, regionCount);
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    result->faces.reserve(source.faces.size());
    std::vector<int> vertices;                          // of the result, by their old numbers
    std::vector<int> newNumber(source.vertices.size()); // in the region at work
    std::vector<int> used;
    for (int region = 0; region < regionCount; region++) {
        used.clear();
        for (const int i : regions[region]) {
            const ObjectFace& face = source.faces[i];
            used.insert(used.end(), {face.n0, face.n1, face.n2});
        }
        std::sort(used.begin(), used.end());
        used.erase(std::unique(used.begin(), used.end()), used.end());
        for (const int vertex : used) {
            newNumber[vertex] = static_cast<int>(vertices.size());
            vertices.push_back(vertex);
        }
        for (const int i : regions[region]) {
            ObjectFace& face = result->faces.emplace_back(source.faces[i]);
            SetFaceIndices(face, newNumber[face.n0], newNumber[face.n1], newNumber[face.n2]);
            face.neighbour = {-1, -1, -1};
        }
    }
    CopyVertices(*result, source, vertices);
    ComputeVertexNormals(*result);
    return result;
}

} // namespace

void TagFacesRecursive(Object3D& object, int face, int /*start*/, int tag) {
    assert(object.hasNeighbours);
    FloodField(
        object, &ObjectFace::tag, face, face, tag,
        [](const ObjectFace&, const ObjectFace&) { return true; }, Slots(object));
}

int PropagateTagRings(Object3D& object) {
    assert(object.hasNeighbours && IsSoundMesh(object));
    std::vector<int> ring, next;
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].tag == 1) {
            ring.push_back(i);
        }
    }
    int number = 2;
    while (true) {
        for (const int face : ring) {
            for (const int neighbour : object.faces[face].neighbour) {
                if (neighbour >= 0 && object.faces[neighbour].tag == 0) {
                    object.faces[neighbour].tag = number;
                    next.push_back(neighbour);
                }
            }
        }
        if (next.empty()) {
            return number;
        }
        number++;
        ring.swap(next);
        next.clear();
    }
}

void TagCoplanarFaces(Object3D& object, int face, int reference, int tag) {
    assert(object.hasNeighbours);
    FloodField(object, &ObjectFace::tag, face, face, tag,
               IsCoplanarOrDegenerate(object.faces[reference], SMALL_EPSILON), Slots(object));
}

void FloodTagSmooth(Object3D& object, int face, int from, int tag) {
    assert(object.hasNeighbours);
    FloodField(
        object, &ObjectFace::tag, face, from, tag,
        [](const ObjectFace& entered, const ObjectFace& previous) {
            return Vec3Dot(entered.normal, previous.normal) > 0.75f || IsDegenerate(entered);
        },
        Slots(object));
}

void FloodTagMapConnected(Object3D& object, int face, int /*start*/, int tag) {
    assert(object.hasNeighbours);
    FloodField(
        object, &ObjectFace::tag, face, face, tag,
        [](const ObjectFace&, const ObjectFace&) { return true; },
        [&](int i, int edge) {
            const ObjectFace& entered = object.faces[i];
            const int neighbour = entered.neighbour[edge];
            const Vec2 from = MapOf(object.vertices[Corner(entered, edge)]);
            const Vec2 to = MapOf(object.vertices[Corner(entered, (edge + 1) % 3)]);
            return neighbour >= 0 && MapEdgeContinuous(object, neighbour, from, to) ? neighbour
                                                                                    : -1;
        });
}

void FloodMarkCoplanarRegion(Object3D& object, int face, int reference, int mark, int tag,
                             FaceRange& reached) {
    assert(object.hasNeighbours && reached.low <= reached.high);
    const auto isCoplanar =
        IsCoplanarTo(object.faces[reference], coplanarToleranceScale * TINY_EPSILON);
    FloodField(
        object, &ObjectFace::mark, face, face, mark,
        [&](const ObjectFace& entered, const ObjectFace& from) {
            if (entered.tag != tag ||
                !(isCoplanar(entered, from) || entered.faceRadius < degenerateLengthSquared)) {
                return false;
            }
            const int number = static_cast<int>(&entered - object.faces.data());
            reached = {std::min(reached.low, number), std::max(reached.high, number)};
            return true;
        },
        Slots(object));
}

void FloodTagCoplanar(Object3D& object, int face, int reference, int tag,
                      const FoundNeighbours* neighbours) {
    WithFoundNeighbours(object, neighbours, [&](auto next) {
        FloodField(object, &ObjectFace::tag, face, face, tag,
                   IsCoplanarOrDegenerate(object.faces[reference], SMALL_EPSILON), next);
    });
}

void FloodTagCoplanarStrict(Object3D& object, int face, int reference, int tag,
                            const FoundNeighbours* neighbours) {
    WithFoundNeighbours(object, neighbours, [&](auto next) {
        FloodField(object, &ObjectFace::tag, face, face, tag,
                   IsCoplanarOrDegenerate(object.faces[reference], TINY_EPSILON), next);
    });
}

void FloodTagCoplanarSameMaterial(Object3D& object, int face, int reference, int tag,
                                  const FoundNeighbours* neighbours) {
    const ObjectFace& model = object.faces[reference];
    const auto isCoplanar = IsCoplanarTo(model, 0.1f * SMALL_EPSILON);
    WithFoundNeighbours(object, neighbours, [&](auto next) {
        FloodField(
            object, &ObjectFace::tag, face, face, tag,
            [&](const ObjectFace& entered, const ObjectFace& from) {
                return entered.nt == model.nt && entered.index == model.index &&
                       entered.closing == model.closing && isCoplanar(entered, from);
            },
            next);
    });
}

void FloodMarkCoplanar(Object3D& object, int face, int reference, int mark,
                       const FoundNeighbours* neighbours) {
    WithFoundNeighbours(object, neighbours, [&](auto next) {
        FloodField(object, &ObjectFace::mark, face, face, mark,
                   IsCoplanarTo(object.faces[reference], SMALL_EPSILON), next);
    });
}

void FloodTagPlanarMapContinuous(Object3D& object, int face, int reference, int tag,
                                 const FoundNeighbours* neighbours) {
    WithFoundNeighbours(object, neighbours, [&](auto next) {
        FloodField(
            object, &ObjectFace::tag, face, face, tag,
            IsCoplanarOrDegenerate(object.faces[reference], TINY_EPSILON), [&](int i, int edge) {
                const int neighbour = next(i, edge);
                return neighbour >= 0 &&
                               ContinuesMap(object, object.faces[i], edge, object.faces[neighbour])
                           ? neighbour
                           : -1;
            });
    });
}

void TagFacesInPlane(Object3D& object, int face, int tag) {
    const auto heightOf = [&](const ObjectFace& other, const Vec3& normal) {
        return Vec3Dot(normal, Position(object.vertices[other.n0]));
    };
    const Vec3 normal = object.faces[face].normal;
    const float height = heightOf(object.faces[face], normal);
    for (ObjectFace& other : object.faces) {
        if (other.tag != 0) {
            continue;
        }
        const bool hasNormal = HasNormal(other);
        if (hasNormal && !(Vec3Dot(other.normal, normal) > 1 - TINY_EPSILON)) {
            continue;
        }
        if (std::fabs(height - heightOf(other, hasNormal ? other.normal : normal)) <
            SMALL_EPSILON) {
            other.tag = tag;
        }
    }
    object.faces[face].tag = tag;
}

int TagConnectedParts(Object3D& object) {
    return TagParts(object, BuildFaceNeighbours);
}

int TagConnectedPartsWelded(Object3D& object) {
    return TagParts(object, BuildFaceNeighboursWelded);
}

std::unique_ptr<Object3D> SplitPlanarMapRegions(Object3D& source) {
    ClearFaceTags(source);
    const FoundNeighbours neighbours = FindNeighbourFaces(source);
    const auto tagRegion = [&](int face, int tag) {
        FloodTagPlanarMapContinuous(source, face, face, tag, &neighbours);
    };
    return SplitRegions(source, TagGroups(source, tagRegion) - 1);
}

std::unique_ptr<Object3D> SplitCoplanarRegions(Object3D& source) {
    for (ObjectFace& face : source.faces) {
        face.tag = 0;
        face.mark = 0;
    }
    BuildFaceNeighbours(source);
    const auto tagRegion = [&](int face, int tag) { TagCoplanarFaces(source, face, face, tag); };
    return SplitRegions(source, TagGroups(source, tagRegion) - 1);
}

void ResetFaceMarks(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.ref = face.ref > 2 ? 0 : face.ref;
        face.tag = 0;
        face.mark = 0;
    }
}

void ClearObjectTags(Object3D& object) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
    }
    for (ObjectFace& face : object.faces) {
        face.ref = 0;
        face.tag = 0;
        face.mark = 0;
        face.nt = 0;
        face.nt2 = 0;
        face.index = 0;
        face.index2 = 0;
    }
}

int TagObjectFaces(Object3D& object, int mode) {
    const int value = mode & 0xffffff;
    for (ObjectFace& face : object.faces) {
        face.tag = (mode & tagFaces) != 0 ? value : face.tag;
        face.ref = (mode & tagFaceRefs) != 0 ? static_cast<uint8_t>(mode) : face.ref;
        face.mark = (mode & tagFaceMarks) != 0 ? static_cast<int16_t>(mode) : face.mark;
    }
    if ((mode & tagVertices) != 0) {
        for (ObjectVertex& vertex : object.vertices) {
            vertex.tag = value;
        }
    }
    int next = 0;
    if ((mode & tagFacesCoplanar) != 0) {
        next = TagCoplanarRegions(object);
    }
    if ((mode & tagFacesByPlane) != 0) {
        next = TagPlanes(object);
    }
    return next;
}

void SetAllFaceTextures(Object3D& object, int16_t texture) {
    for (ObjectFace& face : object.faces) {
        face.nt = texture;
    }
}
