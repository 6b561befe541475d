#include "engine/modeller/cutting/local_cuts.h"

#include <algorithm>
#include <array>
#include <cassert>

#include "engine/geometry/close_faces.h"
#include "engine/geometry/touching_faces.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

float DistanceToFace(const Object3D& object, int face, const Vec3& point) {
    const ObjectFace& plane = object.faces[face];
    return Vec3Dot(plane.calcNormal, point - object.vertices[plane.n0].calcPosition);
}

Mesh CopyInPlace(const Object3D& object) {
    Mesh copy = DuplicateObject3D(object);
    ComputeVertexNormals(*copy);
    TransformObjectVertices(*copy);
    return copy;
}

// Pairs of a face and one that its edges pass through, in the order of both.
std::vector<FacePair> FindPiercedPairs(const Object3D& object, const Object3D& pierced) {
    const Surface surface = MakeSurface(object), other = MakeSurface(pierced);
    std::vector<FacePair> pairs = FindClosePairs(surface, other, TINY_EPSILON);
    std::erase_if(pairs, [&](const FacePair& pair) {
        return pair.face >= FaceCount(object) || pair.cutterFace >= FaceCount(pierced) ||
               !FaceEdgesPierceFace(FaceCalcCorners(object, object.faces[pair.face]),
                                    FaceCalcCorners(pierced, pierced.faces[pair.cutterFace]));
    });
    std::ranges::sort(pairs, {},
                      [](const FacePair& pair) { return std::pair(pair.face, pair.cutterFace); });
    return pairs;
}

Mesh TakeTagged(const Object3D& mesh) {
    Mesh taken = ExtractTaggedFaces(mesh, 1);
    if (taken != nullptr) {
        for (ObjectFace& face : taken->faces) {
            face.tag = 0;
        }
        ComputeVertexNormals(*taken);
        taken->changed = true;
    }
    return taken;
}

} // namespace

bool SplitFaceByPlane(Object3D& object, int faceNumber, const Object3D& other, int otherFace,
                      float tolerance) {
    assert(HasWholeKeys(object));
    const ObjectFace face = object.faces[faceNumber];
    const float least = TINY_EPSILON * tolerance;
    std::array<float, 3> distances;
    int inFront = 0;
    for (int i = 0; i < 3; i++) {
        distances[i] =
            DistanceToFace(other, otherFace, object.vertices[Corner(face, i)].calcPosition);
        inFront += distances[i] > least ? 1 : 0;
    }
    if (inFront != 1 && inFront != 2) {
        return false;
    }
    int lone = 0;
    while ((distances[lone] > least) != (inFront == 1)) {
        lone++;
    }
    const int next = (lone + 1) % 3, last = (lone + 2) % 3;
    const int a = Corner(face, lone), b = Corner(face, next), c = Corner(face, last);
    const auto along = [&](int corner) {
        return std::clamp(distances[lone] / (distances[lone] - distances[corner]), 0.0f, 1.0f);
    };
    const int ab = AddVertexBetween(object, a, b, along(next));
    const int ac = AddVertexBetween(object, a, c, along(last));
    const Vec2 mapAB = face.map[lone] + (face.map[next] - face.map[lone]) * along(next);
    const Vec2 mapAC = face.map[lone] + (face.map[last] - face.map[lone]) * along(last);

    object.faces[faceNumber].tag = 0;
    const auto addPiece = [&](std::array<int, 3> corners, std::array<Vec2, 3> map) {
        ObjectFace& piece = object.faces.emplace_back(face);
        SetFaceIndices(piece, corners[0], corners[1], corners[2]);
        piece.map = map;
        piece.tag = 1;
    };
    addPiece({a, ab, ac}, {face.map[lone], mapAB, mapAC});
    addPiece({ac, ab, b}, {mapAC, mapAB, face.map[next]});
    addPiece({ac, b, c}, {mapAC, face.map[next], face.map[last]});
    return true;
}

Mesh CutObjectLocally(const Object3D& object, const Object3D& cutter, const JobControl* control) {
    assert(IsSoundMesh(object) && IsSoundMesh(cutter));
    const Mesh cut = CopyInPlace(object), planes = CopyInPlace(cutter);
    BuildFaceNeighboursWelded(*planes);
    std::vector<FacePair> pairs = FindPiercedPairs(*cut, *planes);
    std::erase_if(pairs, [&](const FacePair& pair) {
        return std::ranges::count(planes->faces[pair.cutterFace].neighbour, -1) > 0;
    });
    for (ObjectFace& face : cut->faces) {
        face.tag = 1;
    }

    // What lies in front of any of the planes stays, and isn't divided further.
    constexpr int gone = 0, open = 1, kept = 2;
    for (size_t begin = 0, end; begin < pairs.size(); begin = end) {
        const int face = pairs[begin].face, firstPiece = FaceCount(*cut);
        for (end = begin; end < pairs.size() && pairs[end].face == face; end++) {
            if (IsCancelled(control)) {
                return nullptr;
            }
            const int plane = pairs[end].cutterFace;
            const auto keepIfInFront = [&](int piece) {
                const bool isInFront = std::ranges::all_of(
                    FaceCalcCorners(*cut, cut->faces[piece]), [&](const Vec3& corner) {
                        return DistanceToFace(*planes, plane, corner) > -2 * TINY_EPSILON;
                    });
                cut->faces[piece].tag = isInFront ? kept : open;
                return isInFront;
            };
            const auto split = [&](int piece) {
                const int firstNew = FaceCount(*cut);
                if (cut->faces[piece].tag == open && !keepIfInFront(piece) &&
                    SplitFaceByPlane(*cut, piece, *planes, plane, -1)) {
                    for (int part = firstNew; part < FaceCount(*cut); part++) {
                        keepIfInFront(part);
                    }
                }
            };
            const int pieceEnd = FaceCount(*cut);
            split(face);
            for (int piece = firstPiece; piece < pieceEnd; piece++) {
                split(piece);
            }
        }
        cut->faces[face].tag = cut->faces[face].tag == gone ? 0 : 1;
        for (int piece = firstPiece; piece < FaceCount(*cut); piece++) {
            cut->faces[piece].tag = cut->faces[piece].tag == kept ? 1 : 0;
        }
    }
    return TakeTagged(*cut);
}

Mesh RemoveCrossedFaces(const Object3D& object) {
    const Mesh copy = CopyInPlace(object);
    const Surface surface = MakeSurface(*copy);
    assert(surface.faces.size() >= copy->faces.size());
    for (ObjectFace& face : copy->faces) {
        face.tag = 1;
    }
    const auto touch = [&](int a, int b) {
        return std::ranges::any_of(surface.faces[a], [&](int place) {
            return std::ranges::find(surface.faces[b], place) != surface.faces[b].end();
        });
    };
    for (const FacePair& pair : FindPiercedPairs(*copy, *copy)) {
        if (pair.face != pair.cutterFace && copy->faces[pair.face].tag == 1 &&
            copy->faces[pair.cutterFace].tag == 1 && !touch(pair.face, pair.cutterFace)) {
            copy->faces[std::max(pair.face, pair.cutterFace)].tag = 0;
        }
    }
    return TakeTagged(*copy);
}
