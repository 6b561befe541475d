#include "engine/runtime/sculpting/plane_cuts.h"

#include <algorithm>
#include <cmath>

#include "engine/geometry/boolean_operations.h"
#include "engine/geometry/filled_holes.h"
#include "engine/geometry/followed_surface.h"
#include "engine/geometry/surface.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_reduction.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/shapes/primitives.h"
#include "platform/jobs/jobs.h"

namespace {

void Place(Object3D& object, const Vec3& position) {
    object.x = position.x;
    object.y = position.y;
    object.z = position.z;
}

void ClearPlacement(Object3D& object) {
    Place(object, {});
    object.rx = object.ry = object.rz = 0;
}

// A pyramid that holds all of the object that lies in front of the plane. Its first face lies in
// the plane, and looks back.
Object3D MakeCutter(const Object3D& object, const Vec3& centre, const Vec3& normal) {
    constexpr float mapSize = 1.732f * 1.322f; // of the object's radius
    constexpr float wider = 4, deeper = 4;
    const float radius = ObjectRadius(object) * mapSize * wider;
    Object3D cutter;
    CreateTriangleMesh(cutter, radius);
    for (ObjectVertex& vertex : cutter.vertices) {
        vertex.u = 0.5f + (vertex.u - 0.5f) * wider;
        vertex.v = 0.5f + (vertex.v - 0.5f) * wider;
    }
    SetPosition(cutter.vertices.emplace_back(), {0, radius * deeper, 0});
    Mat4 place;
    Mat4OrientYAlong(place, centre, normal);
    BakeMatricesIntoObject(cutter, place, place);
    const ObjectFace& look = object.faces.back();
    const int index = std::ranges::max(object.faces, {}, &ObjectFace::index).index + 1;
    cutter.faces.resize(4, cutter.faces[0]);
    SetFaceIndices(cutter.faces[0], 0, 2, 1);
    for (int side = 0; side < 3; side++) {
        SetFaceIndices(cutter.faces[1 + side], side, (side + 1) % 3, 3);
    }
    for (ObjectFace& face : cutter.faces) {
        face.nt = look.nt;
        face.nt2 = look.nt2;
        face.ref = look.ref;
        face.index = index;
    }
    CopyVertexMapsToFaces(cutter);
    ComputeVertexNormals(cutter);
    TransformObjectVertices(cutter);
    return cutter;
}

// Else what nearly meets would part when it is enlarged.
void UnitePlaces(Object3D& object) {
    const std::vector<int> places = FindVertexPlaces(object);
    for (size_t i = 0; i < places.size(); i++) {
        SetPosition(object.vertices[i], Position(object.vertices[places[i]]));
    }
}

// An open sheet has no inside that could be closed: the cut runs on beyond it.
bool ReachesBeyond(const Object3D& cap, const Object3D& object) {
    constexpr float tolerance = 0.01f;
    const auto [low, high] = VertexBounds(object);
    const auto [capLow, capHigh] = VertexBounds(cap);
    const float margin = tolerance * Vec3Length(high - low);
    const Vec3 below = low - capLow, above = capHigh - high;
    return std::max({below.x, below.y, below.z, above.x, above.y, above.z}) > margin;
}

// Its origin moves to its mean vertex, which the placement takes into the world.
void FinishPiece(std::unique_ptr<Object3D>& piece, const Mat4& placement) {
    if (piece->faces.empty()) {
        piece.reset();
        return;
    }
    Vec3 centre;
    Place(*piece, Transformed(CenterObjectOnCentroid(*piece, centre), placement));
    for (ObjectFace& face : piece->faces) {
        face.tag = 0;
    }
}

} // namespace

CutPieces SplitObjectByPlane(const Object3D& object, const Vec3& point, const Vec3& normal,
                             float sign, const JobControl* control) {
    Vec3 front = sign < 0 ? -normal : normal;
    Vec3Normalize(front);
    const float distance = Vec3Dot(point, front);
    if (object.faces.empty() || !(Vec3Length(front) > 0.5f) ||
        !(std::abs(distance) < ObjectRadius(object))) {
        return {DuplicateObject3D(object), nullptr};
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    ClearPlacement(*copy);
    LabelConnectedFaceGroups(*copy);
    TransformObjectVertices(*copy);
    const Object3D cutter = MakeCutter(*copy, front * distance, front);

    // The cap and the pieces ask for the same crossing, so they have the same corners.
    FacePartitionTree tree;
    const auto filled = WithFilledHoles(*copy);
    const Object3D& solid = filled ? *filled : *copy;
    const std::unique_ptr<Object3D> plane = DuplicateObject3D(cutter);
    if (!MakeSurface(solid).isClosed) {
        plane->faces.resize(1); // the other sides would count as inside it
    }
    if (IsCancelled(control)) {
        return {};
    }
    const auto cap = BooleanMergeObjects(tree, *plane, solid, 1, 1, 1, false).object;
    if (IsCancelled(control)) {
        return {};
    }
    if (cap == nullptr) {
        return {DuplicateObject3D(object), nullptr};
    }
    ClearFacePartitionTree(tree);
    const bool isOpen = ReachesBeyond(*cap, *copy);
    CutPieces pieces;
    SplitObjectByObject(tree, *copy, cutter, 1, 1, -1, pieces[1], pieces[0]);
    if (const auto& beside = pieces[pieces[0] == nullptr ? 1 : 0]) {
        FollowBones(*cap, *beside);
        FollowKeys(*cap, *beside);
    }
    for (int side = 0; side < 2; side++) {
        if (std::unique_ptr<Object3D>& piece = pieces[side]) {
            const auto join = side == 0 ? JoinTwoObjectsFlipFirst : JoinTwoObjects;
            piece = ReduceObjectUntilStable(isOpen ? *piece : *join(*cap, *piece), control);
            static_cast<ObjectBasics&>(*piece) = object;
        }
    }
    return IsCancelled(control) ? CutPieces() : std::move(pieces);
}

CutPieces SplitObjectInTwo(const Object3D& object, const Vec3& direction) {
    CutPieces pieces = SplitObjectByPlane(object, {}, direction, 1);
    if (pieces[0] != nullptr && pieces[1] != nullptr) {
        for (std::unique_ptr<Object3D>& piece : pieces) {
            piece = ReduceAndWeldObject(*piece);
            FinishPiece(piece, StandingPlacement(object));
        }
    }
    return pieces;
}

CutPieces SplitPlacedObject(const Object3D& object, const Vec3& point, const Vec3& normal,
                            float sign, const JobControl* control) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    BakeObjectTransform(*copy);
    ClearPlacement(*copy);

    // It is cut as a cube of the size 1, where the tolerances fit whatever its shape.
    const auto [low, high] = VertexBounds(*copy);
    const auto extent = [](float length) { return length > TINY_EPSILON ? length : 1; };
    const Vec3 size = {extent(high.x - low.x), extent(high.y - low.y), extent(high.z - low.z)};
    const Vec3 centre = (low + high) * 0.5f;
    Mat4 toCube, fromCube;
    Mat4TranslateVec(toCube, -centre);
    Mat4Scale(toCube, 1 / size.x, 1 / size.y, 1 / size.z);
    Mat4ScaleVec(fromCube, size);
    BakeMatricesIntoObject(*copy, toCube, {});
    LabelConnectedFaceGroups(*copy);
    CutPieces pieces =
        SplitObjectByPlane(*ReduceObjectUntilStable(*copy, control), Transformed(point, toCube),
                           Transformed(normal, fromCube), sign, control);

    Mat4 toWorld;
    Mat4TranslateVec(toWorld, centre);
    for (std::unique_ptr<Object3D>& piece : pieces) {
        if (piece != nullptr) {
            piece = ReduceAndWeldObject(*piece, control);
            UnitePlaces(*piece);
            BakeMatricesIntoObject(*piece, fromCube, {});
            ComputeVertexNormals(*piece);
            piece->status = 0;
            piece->status2 = ObjectBasics().status2;
            FinishPiece(piece, toWorld);
        }
    }
    return pieces;
}

std::unique_ptr<Object3D> JoinTwoObjects(const Object3D& a, const Object3D& b) {
    std::unique_ptr<Object3D> joined = DuplicateObject3D(a);
    MergeObjectInto(*joined, &b);
    return joined;
}

std::unique_ptr<Object3D> JoinTwoObjectsFlipFirst(const Object3D& a, const Object3D& b) {
    std::unique_ptr<Object3D> joined = DuplicateObject3D(a);
    for (ObjectFace& face : joined->faces) {
        std::swap(face.n1, face.n2);
        face.normal = -face.normal;
    }
    for (ObjectVertex& vertex : joined->vertices) {
        vertex.normal = -vertex.normal;
    }
    MergeObjectInto(*joined, &b);
    return joined;
}
