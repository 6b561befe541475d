#include "engine/modeller/deforming/cylindrical_warp.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr int arcSteps = 32;

struct ArcPlace {
    Mat4 matrix;
    Vec3 up;
};

// Places along the arc; the object is bent from each to the next one.
std::array<ArcPlace, arcSteps + 1> LayArc(float angleDegrees, float start, float length,
                                          float radius, bool alongX) {
    std::array<ArcPlace, arcSteps + 1> arc;
    for (int i = 0; i <= arcSteps; i++) {
        ArcPlace& place = arc[i];
        const auto step = static_cast<float>(i);
        const float offset = -(length * step / arcSteps + start);
        const float turn = step * angleDegrees / arcSteps;
        const float angle = (step + 1) * angleDegrees / arcSteps * degreesToRadians;
        const float c = std::cos(angle), s = std::sin(angle);
        place.up = alongX ? Vec3{c, s, 0} : Vec3{0, s, c};
        Mat4TranslateVec(place.matrix, alongX ? Vec3{offset, 0, 0} : Vec3{0, 0, offset});
        Mat4RotateEulerDegreesVec(place.matrix, alongX ? Vec3{0, 0, -turn} : Vec3{turn, 0, 0});
        Mat4TranslateVec(place.matrix, place.up * radius);
    }
    return arc;
}

} // namespace

bool CylindricalWarp(Object3D& object, const WarpOptions& options) {
    const Vec3 size = object.vertices.empty() ? Vec3() : [&] {
        const ObjectBounds box = VertexBounds(object);
        return box.max - box.min;
    }();
    const bool alongX = options.alongShorterSide ? size.x < size.z : size.x > size.z;
    const float length = alongX ? size.x : size.z;
    if (!(length > 0)) {
        return false;
    }

    constexpr float quarter = 89; // less of a circle is no bend
    DivideCoarseFaces(object, alongX ? Vec3{1, 0, 0} : Vec3{0, 0, 1}, options.angleDegrees,
                      quarter);
    const Mat4 placement = StandingPlacement(object);
    Vec3 centre;
    CenterObjectOnBounds(object, centre);
    const Vec3 place = Transformed(centre, placement);
    PutObjectWhere(object, object); // by its position and rotation
    object.x = place.x;
    object.y = place.y;
    object.z = place.z;
    if (object.placedByMatrix) { // a script has scaled it
        Mat4 shift;
        Mat4TranslateVec(shift, centre);
        Mat4Multiply(object.placementMatrix, shift, placement);
    }

    const Vec3 low = VertexBounds(object).min;
    const float start = alongX ? low.x : low.z;
    // What reached beyond the axis would fold through itself: high objects get a wider arc, and
    // stand upright on it. Flat ones lean by their height.
    constexpr float radiusOfHeight = 1.25f;
    const bool isHigh = size.y > length / 3;
    const float radius = isHigh ? size.y * radiusOfHeight : length / 3;
    const auto arc = LayArc(options.angleDegrees, start, length, radius, alongX);
    const auto bend = [&](const Vec3& p) {
        const Vec3 foot = {p.x, isHigh ? 0 : p.y, p.z};
        const float way = ((alongX ? p.x : p.z) - start) * arcSteps / length;
        const int step = std::clamp(static_cast<int>(way), 0, arcSteps - 1);
        const float part = way - static_cast<float>(step);
        const ArcPlace &from = arc[step], &to = arc[step + 1];
        return Transformed(foot, from.matrix) * (1 - part) + Transformed(foot, to.matrix) * part -
               (from.up * (1 - part) + to.up * part) * (p.y - low.y);
    };
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, bend(Position(vertex)));
    }
    for (VertexKey& key : object.keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = bend(vertex.position);
        }
    }
    ComputeNormalsKeepingSeams(object);
    object.changed = true;
    return true;
}
