#include "engine/modeller/deforming/curve_warp.h"

#include <algorithm>
#include <cassert>
#include <limits>
#include <vector>

#include "engine/math/axes.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"

namespace {

struct CurvePiece {
    Vec3 start;
    float end = 0;    // of the whole length
    float before = 0; // the same where it begins
    Vec3 along, up, across;
};

std::vector<CurvePiece> DivideCurve(std::span<const Vec3> points) {
    std::vector<CurvePiece> pieces;
    float length = 0;
    for (size_t i = 0; i < points.size(); i++) {
        CurvePiece piece = {.start = points[i], .before = length};
        piece.along = points[(i + 1) % points.size()] - points[i];
        length += Vec3NormalizeReturnLength(piece.along);
        piece.end = length;
        Vec3PerpendicularBasis(piece.up, piece.along, 0);
        Vec3PerpendicularBasis(piece.across, piece.along, 1);
        pieces.push_back(piece);
    }
    for (CurvePiece& piece : pieces) {
        piece.before /= length;
        piece.end /= length;
    }
    return length > 0 ? pieces : std::vector<CurvePiece>();
}

} // namespace

bool WarpAlongCurve(Object3D& object, std::span<const Vec3> points, int axis) {
    assert(axis >= 0 && axis <= 2 && IsSoundMesh(object));
    const std::vector<CurvePiece> pieces = DivideCurve(points);
    if (pieces.empty() || object.vertices.empty()) {
        return false;
    }
    Vec3 mean;
    for (const Vec3& point : points) {
        mean += point * (1 / static_cast<float>(points.size()));
    }
    float low = std::numeric_limits<float>::infinity(), high = -low;
    for (const ObjectVertex& vertex : object.vertices) {
        low = std::min(low, AxisValue(Position(vertex), axis));
        high = std::max(high, AxisValue(Position(vertex), axis));
    }
    low -= COARSE_EPSILON;
    const float range = high + COARSE_EPSILON - low;

    const auto warped = [&](const Vec3& point) {
        const float part = (AxisValue(point, axis) - low) / range;
        const auto found = std::ranges::find_if(
            pieces, [part](const CurvePiece& piece) { return piece.end > part; });
        const CurvePiece& piece = found != pieces.end() ? *found : pieces.back();
        const float along = AxisValue(point, axis) - (piece.before * range + low);
        const float across = AxisValue(point, (axis + 2) % 3),
                    up = AxisValue(point, (axis + 1) % 3);
        return piece.start - mean + piece.along * along + piece.across * across + piece.up * up;
    };
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, warped(Position(vertex)));
    }
    for (VertexKey& key : object.keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = warped(vertex.position);
        }
    }
    ComputeNormalsKeepingSeams(object);
    object.changed = true;
    return true;
}
