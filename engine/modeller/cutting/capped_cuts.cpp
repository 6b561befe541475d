#include "engine/modeller/cutting/capped_cuts.h"

#include <cassert>

#include "engine/geometry/filled_holes.h"
#include "engine/geometry/surface.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

namespace {

bool PointsInward(const Object3D& object) {
    const auto filled = WithFilledHoles(object);
    const Surface surface = MakeSurface(filled ? *filled : object);
    return surface.isClosed && EnclosedVolume(surface) < 0;
}

} // namespace

CutPieces SplitObjectAtPoint(const Object3D& source, const Vec3& point, const Vec3& direction,
                             float scale, const JobControl* control) {
    assert(IsSoundMesh(source));
    const bool isInward = PointsInward(source);
    const auto outward = isInward ? DuplicateObjectFlipped(source) : DuplicateObject3D(source);
    CutPieces pieces = SplitPlacedObject(*outward, point, direction, scale, control);
    for (std::unique_ptr<Object3D>& piece : pieces) {
        if (piece == nullptr) {
            continue;
        }
        const Vec3 place = {piece->x, piece->y, piece->z};
        static_cast<ObjectBasics&>(*piece) = source;
        piece->x = place.x;
        piece->y = place.y;
        piece->z = place.z;
        piece->rx = piece->ry = piece->rz = 0;
        if (isInward) {
            InvertFaceOrientationAndNormals(*piece);
        }
    }
    return pieces;
}

CutPieces SliceObjectAtPoint(const Object3D& source, const Vec3& point, const Vec3& direction,
                             float scale) {
    CutPieces pieces = SplitObjectAtPoint(source, point, direction, scale);
    for (std::unique_ptr<Object3D>& piece : pieces) {
        if (piece != nullptr) {
            BakeObjectTransform(*piece);
            piece->x = piece->y = piece->z = 0;
        }
    }
    return pieces;
}

CutPieces BreakObjectAtFace(const Object3D& source, const FaceBreak& options,
                            const JobControl* control) {
    constexpr float raisedPart = 0.2f;
    const std::unique_ptr<Object3D> placed = DuplicateObject3D(source);
    BakeObjectTransform(*placed);
    const auto [low, high] = VertexBounds(*placed);
    const Vec3 centre = (low + high) * 0.5f;
    const auto extent = [](float length) { return length > TINY_EPSILON ? length : 1; };
    const Vec3 size = {extent(high.x - low.x), extent(high.y - low.y), extent(high.z - low.z)};

    // The way is that of the object as a cube of the size 1.
    Vec3 way;
    if (options.face >= 0 && options.face < FaceCount(*placed)) {
        for (const Vec3& corner : FaceCorners(*placed, placed->faces[options.face])) {
            way += corner - centre;
        }
    }
    way = {way.x / size.x, way.y / size.y, way.z / size.z};
    if (Vec3Length(way) < TINY_EPSILON) {
        way = {1, 0, 0}; // the face lies in the middle
    }
    Mat4 turn;
    Mat4RotateEulerDegrees(turn, options.turnDegrees.x, options.turnDegrees.y,
                           options.turnDegrees.z);
    way = Transformed(way, turn);
    const Vec3 normal = {way.x / size.x, way.y / size.y, way.z / size.z};

    const Vec3 raise = {0, options.raises ? raisedPart * size.y : 0, 0};
    CutPieces pieces = SplitObjectAtPoint(source, centre - raise, normal,
                                          options.sign > 0 ? -1.0f : 1.0f, control);
    for (std::unique_ptr<Object3D>& piece : pieces) {
        if (piece != nullptr) {
            piece->y += raise.y;
        }
    }
    return pieces;
}
