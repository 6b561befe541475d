#include "engine/geometry/shadow_splitting.h"

#include <algorithm>
#include <cassert>
#include <map>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "engine/geometry/face_cutting.h"
#include "engine/geometry/face_pieces.h"
#include "engine/geometry/seen_boxes.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"

namespace {

// Faces on a volume's surface lie inside it.
constexpr float surfaceInside = -1;

// The sides of the box around an object in the world, as a face set to cut.
FacePartitionTree MakeBoxSides(const Object3D& object) {
    const Vec3 position = StandingPosition(object);
    PositionBox box = {position, position};
    for (const ObjectVertex& vertex : object.vertices) {
        const Vec3& p = vertex.calcPosition;
        box.min = {std::min(box.min.x, p.x), std::min(box.min.y, p.y), std::min(box.min.z, p.z)};
        box.max = {std::max(box.max.x, p.x), std::max(box.max.y, p.y), std::max(box.max.z, p.z)};
    }
    FacePartitionTree sides;
    for (int i = 0; i < 8; i++) {
        sides.cutVertices.push_back({.calcPosition = {(i & 1) != 0 ? box.max.x : box.min.x,
                                                      (i & 2) != 0 ? box.max.y : box.min.y,
                                                      (i & 4) != 0 ? box.max.z : box.min.z}});
    }
    for (const auto& [across, up, along] : {std::array{1, 2, 4}, {2, 4, 1}, {4, 1, 2}}) {
        for (const int first : {0, along}) {
            const int last = first + across + up;
            sides.cutFaces.push_back({.vertices = {first, first + across, last}});
            sides.cutFaces.push_back({.vertices = {first, last, first + up}});
        }
    }
    return sides;
}

bool BoxReachesVolume(FacePartitionTree sides, const BspVolume& volume) {
    sides.nodes = volume;
    CutFacesByTree(sides, surfaceInside);
    return std::any_of(sides.cutFaces.begin(), sides.cutFaces.end(),
                       [](const CutFace& face) { return face.tag == cutFaceInside; });
}

// The pieces that the test takes, as an object.
template <typename Test>
Object3D ExtractPieces(const Object3D& object, const FacePartitionTree& tree, Test takes) {
    Object3D result;
    CopyObjectHeader(result, object);
    result.vertices.reserve(tree.cutVertices.size());
    for (const CutVertex& cut : tree.cutVertices) {
        ObjectVertex vertex = object.vertices[cut.source];
        SetPosition(vertex, cut.position);
        vertex.u = cut.map.x;
        vertex.v = cut.map.y;
        if (cut.from >= 0) {
            const Vec2 from = SecondMap(result.vertices[cut.from]);
            const Vec2 to = SecondMap(result.vertices[cut.to]);
            SetSecondMap(vertex, from + (to - from) * cut.along);
        }
        result.vertices.push_back(vertex);
    }
    std::vector<int> tags;
    for (const CutFace& piece : tree.cutFaces) {
        if (takes(piece)) {
            ObjectFace& face = result.faces.emplace_back(MakeFaceLike(object.faces[piece.source]));
            tags.push_back(piece.tag);
            SetFaceIndices(face, piece.vertices[0], piece.vertices[1], piece.vertices[2]);
        }
    }
    CompactObjectVertices(result); // clears the tags
    for (size_t i = 0; i < tags.size(); i++) {
        result.faces[i].tag = tags[i];
    }
    return result;
}

// Joins the pieces in each plane that look alike and that the same lights reach.
std::unique_ptr<Object3D> JoinPieces(Object3D& object) {
    std::map<std::tuple<int, int, int, int, int, int>, int> groups;
    std::vector<int> tags;
    for (ObjectFace& face : object.faces) {
        const auto [group, isNew] = groups.try_emplace(
            {face.tag, face.nt, face.nt2, face.ref, face.index, face.index2}, tags.size());
        if (isNew) {
            tags.push_back(face.tag);
        }
        face.tag = group->second;
    }
    constexpr float samePlace = 1e-10f;
    auto joined =
        MergeCutFaces(*WeldVerticesTwoMaps(object, samePlace), static_cast<int>(tags.size()));
    for (ObjectFace& face : joined->faces) {
        face.tag = tags[face.tag];
    }
    return joined;
}

void AppendObject(Object3D& object, const Object3D& added) {
    const int first = VertexCount(object);
    object.vertices.insert(object.vertices.end(), added.vertices.begin(), added.vertices.end());
    for (ObjectFace face : added.faces) {
        SetFaceIndices(face, first + face.n0, first + face.n1, first + face.n2);
        object.faces.push_back(face);
    }
}

// Some faces of an object and their vertices.
Object3D CopyFaces(const Object3D& object, const std::vector<int>& numbers) {
    Object3D copy;
    CopyObjectHeader(copy, object);
    std::unordered_map<int, int> newNumbers; // of the vertices
    for (const int number : numbers) {
        ObjectFace& face = copy.faces.emplace_back(object.faces[number]);
        for (int corner = 0; corner < 3; corner++) {
            int& vertex = Corner(face, corner);
            const auto [entry, isNew] = newNumbers.try_emplace(vertex, VertexCount(copy));
            if (isNew) {
                copy.vertices.push_back(object.vertices[vertex]);
            }
            vertex = entry->second;
        }
    }
    return copy;
}

// The faces of an object in the view of the light whose shadows it gets. Faces that were cut stay
// in their place, as others are known by their numbers; their pieces stand behind all others.
struct SeenFaces {
    std::vector<PositionBox> volumes; // empty: any volume may reach any face
    std::vector<PositionBox> faces;
    std::vector<char> isReplaced;
    BoxTree tree; // over the first faces
    int countInTree = 0;
};

void NoteNewFaces(SeenFaces& seen, const LightView& view, const Object3D& object) {
    constexpr int mostOutside = 1000; // of the tree, which are all looked at
    seen.isReplaced.resize(object.faces.size());
    if (seen.volumes.empty()) {
        return;
    }
    for (int i = static_cast<int>(seen.faces.size()); i < FaceCount(object); i++) {
        seen.faces.push_back(SeenBox(view, FaceCalcCorners(object, object.faces[i])));
    }
    if (FaceCount(object) > seen.countInTree + seen.countInTree / 4 + mostOutside) {
        seen.tree = BuildBoxTree(seen.faces);
        seen.countInTree = FaceCount(object);
    }
}

// In ascending order.
std::vector<int> FacesNearVolume(const SeenFaces& seen, int volume) {
    std::vector<int> near;
    const auto add = [&](int face) {
        if (seen.isReplaced[face] == 0) {
            near.push_back(face);
        }
    };
    const int count = static_cast<int>(seen.isReplaced.size());
    if (seen.volumes.empty()) {
        for (int i = 0; i < count; i++) {
            add(i);
        }
        return near;
    }
    const PositionBox& box = seen.volumes[volume];
    ForEachFaceInBounds(seen.tree, box, add);
    std::ranges::sort(near);
    for (int i = seen.countInTree; i < count; i++) {
        if (BoxesOverlap(seen.faces[i].min, seen.faces[i].max, box.min, box.max)) {
            add(i);
        }
    }
    return near;
}

// Takes the bit off the faces that are turned away from the light.
// facesLight(corners, normal) tells for a face in the world.
template <typename FacesLight>
void ShadeFacesTurnedAway(Object3D& object, int bit, const FacesLight& facesLight) {
    const float side = object.status != 0 ? -1.0f : 1.0f;
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ObjectFace& face = object.faces[i];
            const bool mayBeLit = Vec3LengthSquared(face.normal) < 0.01f ||
                                  facesLight(FaceCalcCorners(object, face), face.calcNormal * side);
            face.tag = mayBeLit ? face.tag : face.tag & ~bit;
        }
    });
}

// Takes the bit off the faces that a volume shades whole, and returns those that its planes cross.
std::vector<int> ShadeWholeFaces(const BspVolume& volume, Object3D& object, int bit,
                                 const std::vector<int>& near) {
    return CollectInOrder<int>(
        static_cast<int>(near.size()), parallelGrain,
        [&](int begin, int end, std::vector<int>& crossed) {
            for (const int i : std::span(near).subspan(begin, end - begin)) {
                ObjectFace& face = object.faces[i];
                const bool mayBeLit =
                    Vec3LengthSquared(face.normal) < 0.01f || (face.tag & bit) != 0;
                const int place =
                    mayBeLit ? FindLeafOfFace(volume, FaceCalcCorners(object, face), surfaceInside)
                             : insideLeaf;
                if (place >= 0) {
                    crossed.push_back(i);
                } else if (place == insideLeaf) {
                    face.tag &= ~bit;
                }
            }
        });
}

// Takes the bit off all that a volume shades, and cuts the faces that the border of the shadow
// crosses. Returns whether it cut any. Calculated positions have to be up to date, and stay so.
bool CastShadow(const BspVolume& volume, Object3D& object, int bit, const std::vector<int>& near,
                std::vector<char>& isReplaced) {
    const std::vector<int> crossed = ShadeWholeFaces(volume, object, bit, near);
    if (crossed.empty()) {
        return false;
    }
    const Object3D whole = CopyFaces(object, crossed);
    FacePartitionTree tree;
    tree.nodes = volume;
    LoadCutFaces(tree, whole, [](const ObjectFace&) { return true; });
    CutFacesByTree(tree, surfaceInside);

    struct Parts {
        bool lit = false, shaded = false;
    };
    std::vector<Parts> partsOf(crossed.size());
    for (CutFace& piece : tree.cutFaces) {
        Parts& parts = partsOf[piece.source];
        const bool isShaded = piece.tag == cutFaceInside;
        (isShaded ? parts.shaded : parts.lit) = true;
        const int tag = whole.faces[piece.source].tag;
        piece.tag = isShaded ? tag & ~bit : tag;
    }
    const auto isOnBorder = [&](size_t i) { return partsOf[i].lit && partsOf[i].shaded; };
    bool isCut = false;
    for (size_t i = 0; i < crossed.size(); i++) {
        if (isOnBorder(i)) {
            isReplaced[crossed[i]] = 1;
            isCut = true;
        } else if (partsOf[i].shaded) {
            object.faces[crossed[i]].tag &= ~bit;
        }
    }
    if (!isCut) {
        return false;
    }

    object.keys.clear();
    Object3D pieces =
        ExtractPieces(whole, tree, [&](const CutFace& piece) { return isOnBorder(piece.source); });
    const std::unique_ptr<Object3D> joined = JoinPieces(pieces);
    CopyObjectHeader(*joined, object);
    TransformObjectVertices(*joined);
    AppendObject(object, *joined);
    return true;
}

template <typename FacesLight>
std::unique_ptr<Object3D> ApplyShadows(const BspSolid& solid, const Object3D& object, int bit,
                                       const FacesLight& facesLight, JobControl* control) {
    assert(IsSoundMesh(object) && std::has_single_bit(static_cast<unsigned>(bit)));
    std::unique_ptr<Object3D> result = DuplicateObject3D(object);
    CopyObjectHeader(*result, object);
    for (ObjectFace& face : result->faces) {
        face.tag = bit == 1 ? 1 : face.tag | bit;
    }
    TransformObjectVertices(*result);
    const FacePartitionTree sides = MakeBoxSides(*result);
    PackedArray<Vec3> corners;
    for (const CutVertex& vertex : sides.cutVertices) {
        corners.push_back(vertex.calcPosition);
    }
    const std::vector<int> near = FindBspVolumesNear(solid, corners);
    SeenFaces seen = {.volumes = SeenBoxesOfVolumes(solid)};
    bool isReached = false, isCut = false;
    float done = 0;
    for (const int number : near) {
        const BspVolume& volume = solid.volumes[number];
        if (BoxReachesVolume(sides, volume)) {
            if (!std::exchange(isReached, true)) {
                ShadeFacesTurnedAway(*result, bit, facesLight);
                NoteNewFaces(seen, solid.view, *result);
            }
            if (CastShadow(volume, *result, bit, FacesNearVolume(seen, number), seen.isReplaced)) {
                NoteNewFaces(seen, solid.view, *result);
                isCut = true;
            }
        }
        if (IsCancelled(control)) {
            return nullptr;
        }
        done++;
        ReportProgress(control, done / static_cast<float>(near.size()));
    }
    if (isCut) {
        size_t kept = 0;
        for (size_t i = 0; i < seen.isReplaced.size(); i++) {
            if (seen.isReplaced[i] == 0) {
                result->faces[kept++] = result->faces[i];
            }
        }
        result->faces.resize(kept);
        result->hasNeighbours = false;
        result = JoinPieces(*result);
        CopyObjectHeader(*result, object);
    }
    return result;
}

} // namespace

std::unique_ptr<Object3D> ApplyPointLightShadows(const BspSolid& solid, const Object3D& object,
                                                 int bit, const Vec3& lightPosition,
                                                 JobControl* control) {
    const auto facesLight = [&](const std::array<Vec3, 3>& corners, const Vec3& normal) {
        const Vec3 middle = (corners[0] + corners[1] + corners[2]) * 0.33333334f;
        return Vec3Dot(lightPosition - middle, normal) > 0;
    };
    return ApplyShadows(solid, object, bit, facesLight, control);
}

std::unique_ptr<Object3D> ApplyDirectionalLightShadows(const BspSolid& solid,
                                                       const Object3D& object, int bit,
                                                       const Vec3& lightDirection,
                                                       JobControl* control) {
    const auto facesLight = [&](const std::array<Vec3, 3>&, const Vec3& normal) {
        return Vec3Dot(normal, lightDirection) < 0;
    };
    return ApplyShadows(solid, object, bit, facesLight, control);
}
